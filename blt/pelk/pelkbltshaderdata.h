#pragma once

#include <span>

#include "ulx/util/ulxtypes.h"

// The prebuilt programs with which the 3D pipe does blits.

enum class PelkBltShaderProgram : u32 {
    Fill,
    Copy,  // also stores bins, resolves and upsamples
    CopyToSr8,
    CopySint,
    CopyUint,
    CopyTwoSlices,
    ResolveDepth,
    ResolveSint,
    ResolveUint,
    ColorKey,
    GdiAlphaBlend,
    RgbToYuv,
    FullRangeYuvToRgb,
    NarrowRangeYuvToRgb,
    ClearTypeWithGamma,
    ClearType,
    CopySamples,  // also loads bins
    LensCorrection,
    Unpremultiply,
    UnpremultiplyBlend,
    CopySamplesToSr8,
    // These read or write a misaligned buffer as a storage image.
    ReadBuffer,
    ReadStencilBuffer,
    WriteBuffer,
    WriteUintBuffer,
    WriteSintBuffer,
    WriteDepthStencilBuffer,
    Count,
};

// Constants that a shader brings along, and the vector at which they are loaded.
struct BltShaderConstants {
    std::span<const u32> words;
    u32 firstVector = 0;
};

struct BltVsData {
    struct Output {
        u32 location;
        u32 reg;
        u32 componentMask;
        u32 extraComponents;
    };

    u32 fullRegisters;
    u32 halfRegisters;
    u32 positionLocation;
    u32 vertexIdRegister;
    u32 constantBase;  // the vectors that receive the vertices
    u32 constantLength;
    std::span<const u32> instructions;
    std::span<const Output> outputs;
    BltShaderConstants constants;
};

struct BltPsData {
    struct Varying {
        u32 location;
        u32 componentMask;
        u32 interpolation;
    };
    struct Output {
        bool half;
        u32 reg;
        u32 target;
        u32 setupMask;
    };
    static constexpr u32 kSystemInputs = 12;  // the first six are barycentric coordinates

    bool implicitLod;
    bool derivatives;
    u32 fullRegisters;
    u32 halfRegisters;
    u32 systemInputMask;
    u8 systemInputRegisters[kSystemInputs];
    u8 depthRegister;  // kPelkNoRegister: it isn't written
    u8 sampleMaskRegister;
    u32 constantVector;  // where blits load the program's parameters
    std::span<const u32> instructions;
    std::span<const Varying> varyings;
    std::span<const Output> outputs;
    BltShaderConstants constants;
};

struct PelkBltShaderData {
    const BltVsData* vs;
    BltPsData ps;
};

const PelkBltShaderData& PelkBltShaderDataOf(PelkBltShaderProgram);
