#pragma once

#include "ulx/util/ulxtypes.h"

class UlxDevice;

// Hardware faults that the driver works around, by the bit in a chip's errata word.
enum class PelkErratum : u32 {
    SampleFieldsMustAgree = 0,  // the sample count in all multisample registers, also where unused
    FullGmemForColorCache = 1,  // the colour cache can't be made smaller
    CallStackAddress = 2,       // a shader's call stack needs twice the room
    TexturePerfCounters = 3,
    RenderBackendPerfCounters = 4,
    GenericShaderSlot = 5,           // has to be off
    LrzEnableBeforeFlush = 6,        // the LRZ buffer is flushed only while it is enabled
    ShaderWriteCode = 7,             // in descriptors of buffers that shaders write: has to be 0
    FullCacheInvalidate = 8,         // invalidating a range isn't reliable
    IntegerBlend = 9,                // blending has to be off for integer formats
    InvalidTextureNeedsMemory = 10,  // and a format that can be sampled
    SmallPrimitiveMode = 11,         // has to be off
    RasterRotation = 12,
    BurstLength = 13,     // at most 4
    VaryingPacking = 14,  // has to be off
    LinearSurfacePadding = 15,
    RenderBackendClockGating = 16,  // has to be off
    BlitterBank = 17,
    DepthFunctionChange = 18,  // needs an event while depth is tested early and late
    EarlyDepthWithShaderDepth = 19,
    WaitBeforeStateChange = 20,
};

// What is wrong with the chip at hand.
class PelkWorkarounds {
public:
    // The settings can turn single workarounds on or off. Failed for an unknown revision of a known chip.
    UlxStatus Init(const UlxDevice& device);

    bool Has(PelkErratum erratum) const { return errata >> u32(erratum) & 1; }
    u32 Errata() const { return errata; }

private:
    u32 errata = 0;
};
