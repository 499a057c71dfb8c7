#pragma once

#include <algorithm>
#include <cstring>

#include "ulx/program/ulxprogramhwmetadata.h"

// What the hardware layer asks of the compiler's record of a shader, a class for each stage. Each keeps a
// copy of the record; the arrays that it points to are those of the link result, which outlives the shaders
// made from it.

// Something that a stage passes on: the components of a register, and the varying component of the first.
struct PelkShaderOutput {
    u32 reg;
    u32 componentMask;
    u32 location;
};

// The first `count` components of a vector.
constexpr u32 PelkComponentMask(u32 count) {
    return (1u << std::min(count, 4u)) - 1;
}
// The output of a slot with clip or cull distances, below clip.slotCount.
PelkShaderOutput PelkClipCullOutput(const VOSK_CLIP_DATA& clip, u32 slot);

template <class Data>
class PelkHwMetadata : public UlxProgramHwMetadata {
public:
    explicit PelkHwMetadata(const UlxProgramHwMetadata& holder) : UlxProgramHwMetadata(&copy) {
        // The compiler's record ends with the data of its own stage.
        std::memcpy(&copy, holder.HwMetadata(), offsetof(VOSK_METADATA_HWSHADER, vertex) + sizeof(Data));
    }
    PelkHwMetadata(const PelkHwMetadata&) = delete;
    PelkHwMetadata& operator=(const PelkHwMetadata&) = delete;

protected:
    VOSK_METADATA_HWSHADER copy = {};
};

class PelkVsHwMetadata : public PelkHwMetadata<VOSK_VERTEX_DATA> {
public:
    using PelkHwMetadata::PelkHwMetadata;
    const VOSK_VERTEX_DATA& Stage() const { return copy.vertex; }

    bool IsBinningVariant() const { return copy.variant & kVoskBinningVariant; }
    std::span<const VOSK_IO_SYMBOL> Outputs() const {
        return UlxCompilerArray(Stage().outputs, Stage().outputCount);
    }
    bool OutputIsHalfPrecision(u32 location) const;
};

class PelkTCsHwMetadata : public PelkHwMetadata<VOSK_TESS_CONTROL_DATA> {
public:
    using PelkHwMetadata::PelkHwMetadata;
    const VOSK_TESS_CONTROL_DATA& Stage() const { return copy.tessControl; }
};

class PelkTEsHwMetadata : public PelkHwMetadata<VOSK_TESS_EVALUATION_DATA> {
public:
    using PelkHwMetadata::PelkHwMetadata;
    const VOSK_TESS_EVALUATION_DATA& Stage() const { return copy.tessEvaluation; }

    std::span<const VOSK_IO_SYMBOL> Outputs() const {
        return UlxCompilerArray(Stage().outputs, Stage().outputCount);
    }
};

class PelkGsHwMetadata : public PelkHwMetadata<VOSK_GEOMETRY_DATA> {
public:
    using PelkHwMetadata::PelkHwMetadata;
    const VOSK_GEOMETRY_DATA& Stage() const { return copy.geometry; }

    // Those of the stream that is rasterized.
    std::span<const VOSK_IO_SYMBOL> Outputs() const;
    // Without flags when the shader has none.
    VOSK_GEOMETRY_SYSTEM_OUTPUTS SystemOutputs() const;
    bool OutputsPosition() const { return Stage().position && (Stage().position->written & 1); }
};

class PelkFsHwMetadata : public PelkHwMetadata<VOSK_FRAGMENT_DATA> {
public:
    using PelkHwMetadata::PelkHwMetadata;
    const VOSK_FRAGMENT_DATA& Stage() const { return copy.fragment; }

    std::span<const VOSK_IO_SYMBOL> Inputs() const {
        return UlxCompilerArray(Stage().inputs, Stage().inputCount);
    }
    std::span<const VOSK_IO_SYMBOL> ColorOutputs() const {
        return UlxCompilerArray(Stage().colorOutputs, Stage().colorOutputCount);
    }
    // The two bits with which the hardware interpolates an input.
    static u32 InterpMode(const VOSK_IO_SYMBOL& input);
    u32 FragCoordInterpMode() const;

    // Whether the shader reads all of these kVoskFragmentReads... inputs.
    bool Reads(u32 inputFlags) const { return (Stage().inputFlags & inputFlags) == inputFlags; }
    bool NeedsFragCoordZ() const { return Reads(kVoskFragmentReadsCoordZW | kVoskFragmentReadsCoordZ); }
    bool NeedsFragCoordW() const { return Reads(kVoskFragmentReadsCoordZW | kVoskFragmentReadsCoordW); }
    bool NeedsIj(VoskBarycentric kind) const { return Stage().barycentricMask >> u32(kind) & 1; }
    // Also of a kind that the shader has room for but doesn't need.
    u32 IjRegId(VoskBarycentric kind) const {
        return Stage().barycentricRegs ? Stage().barycentricRegs[u32(kind)] : kVoskNoRegister;
    }

    u32 PointCoordVpcLocation() const { return 4 * Stage().pointCoordVector + Stage().pointCoordComponent; }
    u32 PointCoordMask() const { return Stage().inputFlags >> kVoskFragmentPointCoordMaskShift & 3; }

    bool ColorOutIsHalfPrecision(u32 target) const;
    // Whether the shader writes integers to the target.
    bool ColorSrcFormat(u32 target) const;
    // A shader without registers does nothing.
    bool HasRegisters() const { return copy.fullRegisters != 0 || copy.halfRegisters != 0; }
    bool MayDiscard() const { return copy.mayDiscard & 1; }
};

class PelkCsHwMetadata : public PelkHwMetadata<VOSK_COMPUTE_DATA> {
public:
    using PelkHwMetadata::PelkHwMetadata;
    const VOSK_COMPUTE_DATA& Stage() const { return copy.compute; }

    // Whether a work group extends in one direction only.
    bool AreKernelDimensionsLinear() const;
};
