/*
 * Answers questions about the compiler's record of a shader where reading a field isn't enough:
 * arrays may be absent, and enum values must be brought into the range that the hardware takes.
 * The methods only read the copy that each metadata object holds, so they can be called in any
 * order.
 */
#include "pelk/shader/pelkhwmetadata.h"

#include "pelk/packet/pelkdrawfields.h"

PelkShaderOutput PelkClipCullOutput(const VOSK_CLIP_DATA& clip, u32 slot) {
    // Each of the three arrays may be missing by itself; its field then says that there is no
    // register, component or location.
    return {
        .reg = clip.regs ? clip.regs[slot] : kPelkNoRegister,
        .componentMask = clip.componentMasks ? clip.componentMasks[slot] : 0,
        .location = clip.locations ? clip.locations[slot] : kVoskNoLocation,
    };
}

bool PelkVsHwMetadata::OutputIsHalfPrecision(u32 location) const {
    return std::ranges::any_of(Outputs(), [&](const VOSK_IO_SYMBOL& output) {
        return output.location == location && output.halfPrecision == 1;
    });
}

std::span<const VOSK_IO_SYMBOL> PelkGsHwMetadata::Outputs() const {
    const VOSK_GEOMETRY_STREAM* stream = Stage().streams;
    if (!stream) return {};
    return UlxCompilerArray(stream->outputs, stream->outputCount);
}

VOSK_GEOMETRY_SYSTEM_OUTPUTS PelkGsHwMetadata::SystemOutputs() const {
    if (Stage().systemOutputCount == 0 || !Stage().systemOutputs) return {};
    return *Stage().systemOutputs;
}

u32 PelkFsHwMetadata::InterpMode(const VOSK_IO_SYMBOL& input) {
    u32 mode = u32(input.interpolation);
    // Values beyond One don't fit the two bits and are treated as Smooth.
    return mode <= u32(VoskInterpolation::One) ? mode : u32(VoskInterpolation::Smooth);
}

u32 PelkFsHwMetadata::FragCoordInterpMode() const {
    VoskInterpolation mode = Stage().coordInterpolation;
    return mode == VoskInterpolation::Default ? 0 : std::min(u32(mode), 3u);
}

bool PelkFsHwMetadata::ColorOutIsHalfPrecision(u32 target) const {
    // `target` must be below kVoskMaxColorOutputs; ColorSrcFormat makes that test itself.
    VoskColorFormat format = Stage().colorFormats[target];
    return format != VoskColorFormat::Float32 && format != VoskColorFormat::Int32;
}

bool PelkFsHwMetadata::ColorSrcFormat(u32 target) const {
    if (target >= kVoskMaxColorOutputs) return false;
    const VoskColorFormat format = Stage().colorFormats[target];
    return format == VoskColorFormat::Int32 || format == VoskColorFormat::Int16;
}

bool PelkCsHwMetadata::AreKernelDimensionsLinear() const {
    const u32 dimensions = Stage().dimensionCount;
    if (dimensions < 1 || dimensions > 3) return false;
    // At most one size may differ from 1: 64x1x1 and 1x1x1 are linear, 8x8x1 isn't.
    return std::count_if(Stage().localSize, Stage().localSize + dimensions,
                         [](u32 size) { return size != 1; }) <= 1;
}
