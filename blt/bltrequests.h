#pragma once

#include <span>

#include "blt/bltblend.h"
#include "blt/bltsurface.h"
#include "ulx/util/ulxenums.h"
#include "ulx/util/ulxrect.h"

class BltPregeneratedBase;

// What a client asks of a BltDevice, a record for each operation. Rectangles are in the row order of their
// surface (see bltrects.h); a clip rectangle alone never has its top and bottom exchanged.

// Command space that the client has reserved. An operation that succeeds moves it behind what it wrote; one
// that fails leaves it as it was.
struct BltCmdBufDesc {
    u32* cursor = nullptr;
    u64 gpuAddress = 0;  // of the word at the cursor; 0: unknown
    u64 remaining = 0;   // words

    void Advance(u32 words) {
        cursor += words;
        remaining -= words;
        if (gpuAddress) gpuAddress += u64(words) * sizeof(u32);
    }
};

// A bit for each group of registers that blits have overwritten, and that the client has to write again
// before it draws. Bit n is bit n % 32 of word n / 32.
struct BltDirtyState {
    static constexpr u32 kWords = 7;
    u32 words[kWords] = {};

    constexpr void Set(u32 bit) { words[bit / 32] |= 1u << bit % 32; }
    constexpr bool Intersects(const BltDirtyState& other) const {
        for (u32 i = 0; i < kWords; ++i) {
            if (words[i] & other.words[i]) return true;
        }
        return false;
    }
};

// The state that all blits build on, once in a stream.
struct BltStaticSetup {
    bool skipCacheRegister = false;  // the chip-dependent one
    bool skipStaticRegisters = false;
    BltCmdBufDesc* cmdBuf = nullptr;
};

// An engine query can hand back a ready-made command template, whose words the client patches itself.
struct BltTemplateRequest {
    bool wanted = false;
    bool privateCopy = false;                     // which the client deletes
    BltPregeneratedBase* pregenerated = nullptr;  // the answer; null when none fits
};

// --- Fills

constexpr u32 kBltAllChannels = 0xF;  // a bit each, red lowest
constexpr u8 kBltAllStencilBits = 0xFF;

struct BltSetupColorFill {
    BltLibEngine engine = BltLibEngine::Pipe3D;
    BltCmdBufDesc* cmdBuf = nullptr;
};

struct BltExecColorFill {
    bool wholeSurface = false;   // the destination-size registers stay as they are; true of all GMEM fills
    bool mayLeaveEdges = false;  // the rectangle of a whole-surface fill needn't cover the surface
    bool ropEnabled = false;
    bool dither = false;  // the two modes of the colour buffer; only the 3D pipe dithers
    bool plain = false;

    UlxColor color;
    u32 colorMask = kBltAllChannels;
    BltRopCode ropCode = BltRopCode::Copy;
    BltSurface dstSurface;
    BltSurface gmemSurface;  // the target, if it is inTileMemory
    std::span<const UlxRect> rects;

    BltLibEngine engine = BltLibEngine::Pipe3D;
    BltCmdBufDesc* cmdBuf = nullptr;
    BltTemplateRequest templateRequest;

    const BltSurface& Target() const { return gmemSurface.inTileMemory ? gmemSurface : dstSurface; }
};

struct BltSetupDepthFill {
    BltLibEngine engine = BltLibEngine::Pipe3D;
    BltCmdBufDesc* cmdBuf = nullptr;
};

struct BltExecDepthFill {
    bool wholeSurface = false;  // as BltExecColorFill::wholeSurface
    bool mayLeaveEdges = false;
    bool clearDepth = false;
    bool clearStencil = false;
    bool separateStencil = false;  // the stencil has surfaces of its own

    float depth = 0;
    u8 stencil = 0;
    u8 stencilMask = kBltAllStencilBits;
    BltSurface depthSurface;
    BltSurface stencilSurface;
    BltSurface gmemDepthSurface;  // the targets, if the first is inTileMemory
    BltSurface gmemStencilSurface;
    std::span<const UlxRect> rects;

    BltLibEngine engine = BltLibEngine::Pipe3D;
    BltCmdBufDesc* cmdBuf = nullptr;
    BltTemplateRequest templateRequest;
};

// A colour fill and a depth fill in one go. Either may be null.
struct BltExecFill {
    const BltExecColorFill* color = nullptr;
    const BltExecDepthFill* depth = nullptr;
    BltCmdBufDesc* cmdBuf = nullptr;
};

// --- Copies

// The part of depth-stencil pixels that a copy moves.
enum class BltCopyComponent : u32 { All, Depth, Stencil };

// Why no engine takes a copy.
enum class BltUnsupportedOp : u32 {
    None = 0,
    RawIntoCompressed = 2,     // between different formats, or one that has to be exact
    CompressedIntoBuffer = 3,  // of a format that the 3D pipe can't read compressed
    RawFromCompressed = 4,     // which would change some bits
};

// How pixels are copied. Setup and execution of a copy get the same options, so that they choose the same
// program.
struct BltCopyOptions {
    bool flipY = false;
    bool blend = false;
    bool raw = false;  // the bits move, whatever they mean
    bool linearFilter = false;
    bool ropEnabled = false;
    bool colorKey = false;
    bool gdiAlphaBlend = false;
    bool constantAlpha = false;  // gdiAlphaBlend uses the alpha of the blend state's constant colour
    bool perPixelAlpha = false;  // gdiAlphaBlend uses the alpha of the source

    // For the GPU only.
    bool exact = false;  // of a raw copy: no bit may change, even if the value stays
    bool forceUnpremultiply = false;
    bool unpremultiplyBlend = false;
    bool withoutRectRegisters = false;  // of the resolve engine
    bool yuvToRgb = false;              // in the program
    bool rgbToYuv = false;
    bool twoSlices = false;    // the program has a second texture, a slice further on, and takes the mean
    bool srcIsBuffer = false;  // its address or pitch may be misaligned
    bool dstIsBuffer = false;
};

// What copies on the GPU and on the CPU have in common.
struct BltCopy {
    BltCopyOptions options;
    BltBlendState blendState;
    BltRopCode rop = BltRopCode::Copy;
    const BltSurface* srcSurface = nullptr;
    const BltSurface* dstSurface = nullptr;
    ZEBROTATION rotation = ZEBROTATION_0;
    std::span<const UlxRect> srcRects;
    std::span<const UlxRect> dstRects;  // as many as srcRects
    const UlxRect* clipRect = nullptr;  // of the destination
    BltCopyComponent depthStencilSelect = BltCopyComponent::All;
    UlxColor colorKey;  // source pixels of this colour are left out
    bool colorKeyIgnoresAlpha = false;
};

struct BltSetupCopy {
    BltCopyOptions options;
    const BltSurface* srcSurface = nullptr;
    const BltSurface* dstSurface = nullptr;
    BltLibEngine engine = BltLibEngine::Pipe3D;
    BltCmdBufDesc* cmdBuf = nullptr;
};

struct BltExecHwCopy : BltCopy {
    u32 unpreParams[4] = {};  // constants of the un-premultiplying programs
    u32 unpreBlendParam = 0;
    BltLibEngine engine = BltLibEngine::Pipe3D;
    BltCmdBufDesc* cmdBuf = nullptr;
};

struct BltExecSwCopy : BltCopy {
    // A large copy may be cut into bands of rows, which worker threads take.
    bool mtEnable = false;
    u32 mtMaxThreads = 1;
    u32 mtNumBands = 1;
    u32 mtMinBytes = 0;  // of the source surface
};

struct BltExecDecompress {
    const BltSurface* srcSurface = nullptr;
    const BltSurface* dstSurface = nullptr;  // may be the same memory
    BltLibEngine engine = BltLibEngine::Pipe3D;
    BltCmdBufDesc* cmdBuf = nullptr;
};

// --- Between memory and GMEM

// The buffer that a bin load or store moves: 0 to 7 are the colour slots.
constexpr u32 kBltDepthBuffer = 8;
constexpr u32 kBltStencilBuffer = 9;

struct BltSetupLoad {
    u32 numSamples = 1;  // in memory
    BltLibEngine engine = BltLibEngine::Pipe3D;
    BltCmdBufDesc* cmdBuf = nullptr;
};

struct BltExecLoad {
    BltSurface srcSurface;
    BltSurface dstSurface;  // in GMEM, as large as a bin
    u32 bufferKind = 0;
    const UlxRect* rect = nullptr;  // of the source; null: all of it
    BltLibEngine engine = BltLibEngine::Pipe3D;
    BltCmdBufDesc* cmdBuf = nullptr;
    BltTemplateRequest templateRequest;
};

// Words of a store that the client rewrites for each bin. The device notes them as far as there is room.
struct BltPatchData {
    static constexpr u32 kTextureSize = 1;  // a kind: the word of a texture descriptor that has its size
    struct Entry {
        u32* location;
        u32 kind;
    };
    Entry* entries = nullptr;  // the client's
    u32 capacity = 0;
    u32 count = 0;
};

struct BltSetupStore {
    u32 srcSamples = 1;
    u32 dstSamples = 1;
    _ZEBPIXELFORMAT format = ZEB_PIXELFORMAT_NONE;  // in memory
    BltLibEngine engine = BltLibEngine::Pipe3D;
    BltCmdBufDesc* cmdBuf = nullptr;
};

struct BltExecStore {
    bool clearOnStore = false;  // the store also clears the bin for the next one, by these:
    const BltExecColorFill* colorClear = nullptr;
    const BltExecDepthFill* depthClear = nullptr;

    BltSurface dstSurface;
    BltSurface srcSurface;  // in GMEM, as large as a bin
    u32 bufferKind = 0;
    const UlxRect* rect = nullptr;  // of the destination; null: all of its plane
    BltLibEngine engine = BltLibEngine::Pipe3D;
    BltCmdBufDesc* cmdBuf = nullptr;
    BltPatchData* patchData = nullptr;
    BltTemplateRequest templateRequest;
};

// --- Multisampling

struct BltSetupResolve {
    _ZEBPIXELFORMAT format = ZEB_PIXELFORMAT_NONE;  // of the source
    BltLibEngine engine = BltLibEngine::Pipe3D;
    BltCmdBufDesc* cmdBuf = nullptr;
};

struct BltExecResolve {
    BltSurface srcSurface;
    BltSurface dstSurface;
    std::span<const UlxRect> srcRects;  // none: the whole image
    std::span<const UlxRect> dstRects;
    BltLibEngine engine = BltLibEngine::Pipe3D;
    BltCmdBufDesc* cmdBuf = nullptr;
};

struct BltSetupMsaaUpsample {
    const BltSurface* dstSurface = nullptr;
    BltCmdBufDesc* cmdBuf = nullptr;
};

struct BltExecMsaaUpsample {
    const BltSurface* srcSurface = nullptr;
    const BltSurface* dstSurface = nullptr;
    BltLibEngine engine = BltLibEngine::Pipe3D;
    BltCmdBufDesc* cmdBuf = nullptr;
};

// --- Text, lenses, comparison

struct BltSetupClearType {
    bool useGamma = false;
    const BltSurface* dstSurface = nullptr;
    BltCmdBufDesc* cmdBuf = nullptr;
};

// Blends text into the destination by the coverage of its sub-pixels.
struct BltExecClearType {
    bool useGamma = false;
    u32 gammaLevel = 0;  // 0 to 15
    bool flipY = false;
    const BltSurface* srcSurface = nullptr;  // the coverage
    const BltSurface* dstSurface = nullptr;
    // For each level two tables of 256 alphas: to linear values, and back.
    const BltSurface* gammaSurface = nullptr;
    ZEBROTATION rotation = ZEBROTATION_0;
    std::span<const UlxRect> srcRects;
    std::span<const UlxRect> dstRects;
    const UlxRect* clipRect = nullptr;
    float foregroundColor[4] = {};         // linear
    float writtenForegroundColor[3] = {};  // as the destination holds it
    BltCmdBufDesc* cmdBuf = nullptr;
};

struct BltExecLensCorrection {
    bool linearFilter = false;
    const BltSurface* srcSurface = nullptr;
    const BltSurface* dstSurface = nullptr;
    const UlxRect* clipRect = nullptr;
    UlxRect srcRect = {};
    UlxRect dstRect = {};
    float lensParams[12] = {};  // three constant vectors of the program
    BltCmdBufDesc* cmdBuf = nullptr;
};

struct BltExecCompare {
    const BltSurface* surfaceA = nullptr;
    const BltSurface* surfaceB = nullptr;
    float tolerance = 0;  // by which a channel may differ
    bool match = false;   // the result
};
