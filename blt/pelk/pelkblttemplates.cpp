/*
 * Keeps one prerecorded command sequence for each kind of simple clear, load and store, and fills
 * in the details of a blit by overwriting single words. The constructor records the packets with
 * zeros where values are still open. When a request fits, HandOut patches rectangle, formats and
 * pitches and gives the request the shared sequence or a copy of it. Colours, clear values and
 * addresses follow in BltWriteToCmdBuf, just before the words are copied to the command buffer. A
 * request that doesn't fit is left as it was.
 */
#include "blt/pelk/pelkblttemplates.h"

#include "blt/pelk/pelkbltk2d.h"
#include "blt/pelk/pelkbltlimits.h"

using namespace PelkBltValue;
using namespace PelkReg;
using enum PelkPregeneratedBlt::Kind;

namespace {

constexpr u32 kAllCleared = PelkResolveControl::kClearedChannels(kBltAllChannels);
constexpr u32 kClearOnly = PelkResolveControl::kClearOnly(true);

template <size_t count>
constexpr std::array<u32, count> kZeros = {};

// The K2D fill ends with its rectangle and the packet that leaves the engine.
constexpr u32 kK2dCornersFromEnd = 4;

bool HasPlainColors(_ZEBPIXELFORMAT format) {
    return !PelkIsVideo(format) && !PelkIsInteger(format) && format != ZEB_PIXELFORMAT_R9G9B9E5_SHAREDEXP;
}

// A sequence describes a single colour buffer, so formats with several planes and depths are
// turned away.
bool IsOneColorPlane(_ZEBPIXELFORMAT format) {
    return !PelkIsDepthClass(format) && PelkPlaneCount(format) == 1;
}

bool IsTopDown(const BltSurface& surface) {
    return surface.origin == BltSurfaceOrigin::TopDown;
}

}  // namespace

PelkPregeneratedBlt* PelkPregeneratedBlt::Create(BltSysMem* sysMem, const BltHwInfo& hw, Kind kind) {
    return new (sysMem) PelkPregeneratedBlt(sysMem, hw, kind);
}

// The kind fixes the engine, and the packets are recorded at once. `words` has a fixed size and
// must have room for the longest kind.
PelkPregeneratedBlt::PelkPregeneratedBlt(BltSysMem* sysMem, const BltHwInfo& hw, Kind kind)
    : BltPregeneratedBase(sysMem, kind == SysmemClear2DBlt ? BltLibEngine::K2D : BltLibEngine::Resolve),
      hw(hw),
      kind(kind) {
    Pm4Writer out(words);
    Init(out);
    size = out.Size();
    ULX_ASSERT(size <= std::size(words));
}

// Every register that is patched later has to be written here, even if only with 0, because Patch
// changes words that exist and adds none. The order of the packets is the order in which they are
// replayed.
void PelkPregeneratedBlt::Init(Pm4Writer& words) const {
    BltDirtyState unused;
    PelkBltWriter out(words, hw, &unused);
    // Each pair is a first register and a count of at most 5, the length of the array of zeros.
    const auto zeros = [&](std::initializer_list<std::array<u32, 2>> writes) {
        for (auto [reg, count] : writes) out.Regs(reg, std::span(kZeros<5>).first(count));
    };
    // Clears in memory end with this. SetDimensions fills in the framebuffer size, while the bin
    // size stays as written because a clear has no second surface.
    const auto endClearInMemory = [&] {
        out.Regs(FramebufferSize, 0, 0);
        out.Regs(BinSize, PelkBinSize::kDirect(true));
    };
    // Relies on the enum, where stores and loads come last. Without the option there is no such
    // word, and the later patch of BinSize has no effect.
    if (kind >= ResolveColorStoreBlt && hw.devOptions.writeBinSize) out.Regs(BinSize, 0);

    switch (kind) {
        case ResolveSysmemClearBlt:
            zeros({{TargetBuffer, 5},
                   {TargetFlagBuffer, 4},
                   {RenderControl, 1},
                   {RenderDstSamples, 1},
                   {ResolveBufferId, 3}});
            // The fifth value goes to the register behind the four words of the clear value, which
            // is the control word.
            out.Regs(ResolveClearValue, kZeros<4>, kAllCleared | kClearOnly);
            endClearInMemory();
            break;
        case ResolveGmemClearBlt:
            zeros({{TargetBuffer, 5}, {RenderControl, 1}, {RenderDstSamples, 1}, {ResolveBufferId, 1}});
            out.Regs(ResolveClearValue, kZeros<4>, kAllCleared | kClearOnly);
            break;
        case SysmemClear2DBlt: {
            PelkK2dWriter k2d(out);
            k2d.Begin(PelkRegK2dMode::Fill);
            zeros({{K2dControl, 5}, {K2dRasterControl, 1}});
            k2d.PelkWriteGrasK2dPartitionCntl0(PelkRegK2dMode::Fill, nullptr, {}, 0);
            zeros({{K2dDstBuffer, 4}, {K2dRasterDstInfo, 1}, {K2dDstFlagBuffer, 3}});
            // The single empty rectangle holds the place of the two corners that SetRect fills in.
            k2d.BeginRects(PelkRegK2dMode::Fill, 1);
            k2d.AddRect({});
            // Returns here because the K2D engine needs no resolve event, and because SetRect
            // counts from the end: nothing may follow the packet that leaves the engine.
            return k2d.End();
        }
        case ResolveSysmemDepthClearBlt:
            zeros({{RasterDepthFormat, 1},
                   {DepthBuffer, 5},
                   {DepthFlagBuffer, 3},
                   {RenderControl, 1},
                   {RenderDstSamples, 1}});
            // Both are replaced as a whole by SetClearValue, which chooses the channels from what
            // is to be cleared.
            zeros({{ResolveClearValue, 1}, {ResolveControl, 1}});
            out.Regs(ResolveBufferId, kBltDepthBuffer, 0, 0);
            endClearInMemory();
            break;
        case ResolveSysmemStencilClearBlt:
            out.Regs(StencilBuffer, PelkStencilBuffer::kSeparate(true), kZeros<4>);
            zeros({{RenderControl, 1}, {RenderDstSamples, 1}, {ResolveClearValue, 1}, {ResolveControl, 1}});
            out.Regs(ResolveBufferId, kBltStencilBuffer, 0, 0);
            endClearInMemory();
            break;
        case ResolveGmemDepthClearBlt:
            zeros({{DepthBuffer, 5}, {RasterDepthFormat, 1}, {RenderControl, 1}, {RenderDstSamples, 1}});
            out.Regs(ResolveBufferId, kBltDepthBuffer);
            zeros({{ResolveClearValue, 1}, {ResolveControl, 1}});
            break;
        case ResolveColorStoreBlt:
            zeros({{TargetBuffer, 5}, {ResolveBuffer, 5}, {ResolveFlagBuffer, 4}, {RenderDstSamples, 1}});
            // Has no clear-only bit, since this kind copies. SetBufferInfo adds the averaging of
            // samples.
            out.Regs(ResolveControl, kAllCleared);
            out.Regs(ResolveBufferId, 0);
            break;
        case ResolveClearOnStoreBlt:
            zeros({{TargetBuffer, 5}, {ResolveBuffer, 5}, {ResolveFlagBuffer, 4}, {RenderDstSamples, 1}});
            // Stores first and clears afterwards in the same event, so the word carries the clear
            // channels as well.
            out.Regs(ResolveClearValue, kZeros<4>, kAllCleared | PelkResolveControl::kClearAfterwards(true));
            out.Regs(ResolveBufferId, 0);
            break;
        default:
            zeros({{TargetBuffer, 5}, {TargetFlagBuffer, 4}, {ResolveBuffer, 5}, {RenderDstSamples, 1}});
            out.Regs(ResolveControl, kAllCleared);
            zeros({{ResolveBufferId, 1}, {RenderControl, 1}});
            break;
    }
    // The event starts the work, so it has to come after all registers.
    out.WriteEvent(Pm4Event::Resolve);
}

// Walks from header to header and returns the word that holds the value of `reg`, or null if the
// sequence doesn't write it. If several packets write it, the first one is found.
u32* PelkPregeneratedBlt::WordOf(u32 reg) {
    constexpr Pm4Field kType{28, 4}, kFirstReg{8, 19};
    for (u32* header = words; header < words + size;) {
        const bool isRegs = kType.Get(*header) == kPm4RegsType;
        // The length field depends on the type of packet. `index` is unsigned, so a register below
        // the first one wraps to a huge number and fails the same comparison: in a packet of 5
        // from register 100, 103 gives 3 and 99 gives 0xFFFFFFFF.
        const u32 count = *header & (isRegs ? kPm4MaxRegs : kPm4MaxPayload),
                  index = reg - kFirstReg.Get(*header);
        if (isRegs && index < count) return header + 1 + index;
        // Skips the header and its payload. A wrong count here would make the walk take data for a
        // header.
        header += 1 + count;
    }
    return nullptr;
}

template <class... Values>
void PelkPregeneratedBlt::Patch(u32 reg, const Values&... values) {
    // Does nothing if this kind doesn't write the register, so callers can patch for all kinds
    // without asking which one it is. Only the first register is looked up; further values go into
    // the words behind it and must belong to the same packet.
    if (u32* word = WordOf(reg)) Pm4Writer(word).Words(values...);
}

// Patches the words of every engine and relies on Patch to skip those that this kind lacks.
void PelkPregeneratedBlt::SetBufferInfo(const BltSurface& first, const BltSurface* second) {
    const bool alternate = hw.devOptions.rgb10UintAltFormat;
    const PelkDepthFormat depthFormat = PelkDepthFormatOf(first.format);
    Patch(TargetBuffer,
          TargetInfo({.surface = &first, .withoutSwap = kind == ResolveGmemClearBlt}, alternate));
    Patch(DepthBuffer, depthFormat);
    Patch(RasterDepthFormat, depthFormat);
    // Writes 0 as well, because a shared sequence still holds the value of the blit before.
    Patch(RenderControl,
          first.HasFenkOption() ? ResolveFenkControl(first, depthFormat != PelkDepthFormat::None) : 0);
    Patch(RenderDstSamples, DstSamples(first.numSamples));
    for (u32 reg : {K2dDstBuffer, K2dRasterDstInfo}) Patch(reg, PelkK2dWriter::BufferInfo(first, alternate));
    if (!second) return;

    // A surface in tile memory needs no more than its tile mode here.
    Patch(ResolveBuffer, second->inTileMemory ? u32(PelkTileMode::Gmem) : ResolveInfo(*second));
    // The kinds with a second surface all write ResolveControl, so the word exists. Samples are
    // averaged only on the way to fewer of them: 4 to 1 sets the bit, while 4 to 4 and 1 to 4
    // clear it.
    PelkResolveControl::kAverageSamples.Set(*WordOf(ResolveControl), first.numSamples > second->numSamples);
}

// The offsets differ between the buffers: the target has its pitches at word 1 and its address at
// 3, while depth, stencil and resolve buffers have the address at 1 and the pitches at 3.
// SetGpuAddr has to agree with this.
void PelkPregeneratedBlt::SetDimensions(const BltSurface& first, const BltSurface* second) {
    const auto patchPitches = [&](u32 reg, Pm4Field pitch, u64 bytes, Pm4Field layerPitch, u64 layerBytes) {
        Patch(reg, Pitch(pitch, bytes), Pitch(layerPitch, layerBytes));
    };
    const BltSurfacePlane& plane = first.plane[0];
    patchPitches(TargetBuffer + 1, PelkTargetBuffer::kPitch, plane.pitch, PelkTargetBuffer::kLayerPitch,
                 plane.slicePitch);
    patchPitches(TargetFlagBuffer + 2, PelkTargetBuffer::kFlagPitch, plane.flagPitch,
                 PelkTargetBuffer::kFlagLayerPitch, plane.flagSlicePitch);
    patchPitches(DepthBuffer + 3, PelkDepthBuffer::kPitch, plane.pitch, PelkDepthBuffer::kLayerPitch,
                 plane.slicePitch);
    patchPitches(StencilBuffer + 3, PelkStencilBuffer::kPitch, plane.pitch, PelkStencilBuffer::kLayerPitch,
                 plane.slicePitch);
    Patch(DepthFlagBuffer + 2, DepthFlagPitches(plane));
    Patch(K2dDstBuffer + 3, PelkK2dWriter::PitchAndHeight(first));
    Patch(K2dDstFlagBuffer + 2, PelkK2dWriter::FlagPitch(first));
    Patch(FramebufferSize, SizeWord(first));
    if (!second) return;

    using namespace PelkResolveBuffer;
    const BltSurfacePlane& to = second->plane[0];
    // A store reads from tile memory and a load writes to it, so the bin size comes from whichever
    // surface lies there.
    const BltSurface& gmem = first.inTileMemory ? first : *second;
    patchPitches(ResolveBuffer + 3, kPitch, to.pitch, kLayerPitch, to.slicePitch);
    patchPitches(ResolveFlagBuffer + 2, kFlagPitch, to.flagPitch, kFlagLayerPitch, to.flagSlicePitch);
    Patch(BinSize,
          PelkBinSize::Of(gmem.width, gmem.height) | PelkBinSize::kDirect(kind == ResolveColorLoadBlt));
}

// Uses plane 0 alone, which is enough because formats with several colour planes are refused and a
// separate stencil comes as a surface of its own.
void PelkPregeneratedBlt::SetGpuAddr(const BltSurface& first, const BltSurface* second) {
    const BltSurfacePlane& plane = first.plane[0];
    Patch(TargetBuffer + 3, Pm4RegisterAddress(plane.gpuAddress));
    for (u32 buffer : {DepthBuffer, StencilBuffer, K2dDstBuffer})
        Patch(buffer + 1, AlignedAddress(plane.gpuAddress));
    for (u32 flags : {TargetFlagBuffer, DepthFlagBuffer, K2dDstFlagBuffer})
        Patch(flags, AlignedAddress(plane.flagAddress));
    if (!second) return;
    Patch(ResolveBuffer + 1, AlignedAddress(second->plane[0].gpuAddress));
    Patch(ResolveFlagBuffer, AlignedAddress(second->plane[0].flagAddress));
}

// False means that the rectangle can't be done, and the words are unchanged then.
bool PelkPregeneratedBlt::SetRect(const UlxRect& rect) {
    if (rect.IsEmpty()) return false;
    if (kind == SysmemClear2DBlt) {
        // The corners are found from the end of the sequence, not by register.
        Pm4Writer(words + size - kK2dCornersFromEnd).Words(Corners(rect));
    } else if (WordOf(ResolveScissor)) {
        // The alignment matters only to kinds that have a scissor; the others take any rectangle
        // that isn't empty.
        if (!PelkRectAligned(rect)) return false;
        Patch(ResolveScissor, Corners(rect));
    }
    return true;
}

void PelkPregeneratedBlt::SetClearColor(const UlxColor& color, _ZEBPIXELFORMAT format) {
    Patch(kind == SysmemClear2DBlt ? K2dFillColor : ResolveClearValue,
          PelkGenerateResolveColorFillValue(color, format));
}

void PelkPregeneratedBlt::SetClearValue(_ZEBPIXELFORMAT format, const BltPregeneratedArgs& args) {
    // In a separate stencil buffer there is no depth to clear, whatever the arguments ask for.
    const bool isSeparate = kind == ResolveSysmemStencilClearBlt, clearDepth = args.clearDepth && !isSeparate;
    Patch(ResolveClearValue, PelkGenerateDepthFillResolveValue(format, clearDepth, args.depth, args.stencil));
    // Replaces the whole control word, so the clear-only bit has to be given again.
    Patch(ResolveControl, kClearOnly | DepthClearChannels(clearDepth, args.clearStencil, isSeparate));
}

// Relies on the order of the enum: kinds up to SysmemClear2DBlt take a colour, those up to
// ResolveGmemDepthClearBlt a depth or stencil value, and the rest just addresses, except the store
// that clears. `args.first` must be set. The buffer needs room for `size` words, and the result
// points behind them.
u32* PelkPregeneratedBlt::BltWriteToCmdBuf(const BltPregeneratedArgs& args, u32* cursor) {
    if (kind <= SysmemClear2DBlt || kind == ResolveClearOnStoreBlt) {
        SetClearColor(args.color, args.first->format);
    } else if (kind <= ResolveGmemDepthClearBlt) {
        SetClearValue(args.first->format, args);
    }
    SetGpuAddr(*args.first, args.second);
    return std::copy_n(words, size, cursor);
}

// Deletes the shared sequences only; private copies were handed to their requests.
PelkBltTemplates::~PelkBltTemplates() {
    for (PelkPregeneratedBlt* blt : shared) delete blt;
}

// Keeps a pointer to `hwInfo`, which has to outlive this object. After false some slots aren't
// filled, and HandOut uses them without a test, so no sequence may be requested then.
bool PelkBltTemplates::Init(BltSysMem* sysMem, const BltHwInfo& hwInfo) {
    hw = &hwInfo;
    for (u32 kind = 0; kind < std::size(shared); ++kind) {
        shared[kind] = PelkPregeneratedBlt::Create(sysMem, hwInfo, Kind(kind));
        if (!shared[kind]) return false;
    }
    return true;
}

void PelkBltTemplates::HandOut(Kind kind, const BltSurface& first, const BltSurface* second,
                               const UlxRect* rect, BltTemplateRequest* request) {
    PelkPregeneratedBlt& blt = *shared[u32(kind)];
    // In tile memory the rectangle is ignored. Loads and stores pass none.
    if (rect && !first.inTileMemory) {
        UlxRect cleared = *rect;
        // Applied to the copy of the rectangle, so the request keeps its own.
        if (blt.Engine() == BltLibEngine::Resolve) ExpandFullSurfaceRectToIncludePadding(&cleared, first);
        // Returns before the request is touched, so a sequence that was chosen earlier stays in
        // place.
        if (!blt.SetRect(cleared)) return;
    }
    blt.SetBufferInfo(first, second);
    blt.SetDimensions(first, second);

    // The query may have chosen one for a better engine before.
    if (request->privateCopy && request->pregenerated) request->pregenerated->BltDestroy();
    // The copy is made after patching and keeps these values. Without one the request points to
    // the shared sequence, which the next blit of the same kind overwrites, so it has to be
    // written out before that.
    request->pregenerated = request->privateCopy ? blt.Duplicate() : &blt;
}

void PelkBltTemplates::PelkGetPregeneratedColorFillBlt(BltExecColorFill& fill, BltLibEngine engine) {
    const BltSurface& target = fill.Target();
    // The sequence clears all channels of one rectangle, so a colour mask or a list of rectangles
    // can't be expressed.
    if (!HasPlainColors(target.format) || fill.colorMask != kBltAllChannels || fill.rects.size() != 1) return;
    // The rectangle is used in the rows of the memory as it is, which holds for top-down surfaces.
    // In tile memory it isn't used, so a clear of the whole surface works in either order.
    if (!IsTopDown(target) && !(target.inTileMemory && fill.wholeSurface)) return;

    Kind kind = target.inTileMemory ? ResolveGmemClearBlt : ResolveSysmemClearBlt;
    if (engine == BltLibEngine::K2D) {
        // The recorded fill has one rectangle, so a fill that must be split into bands is left
        // alone.
        if (PelkK2dBands::OfFill(target, fill.rects[0], *hw).Count() > 1) return;
        kind = SysmemClear2DBlt;
    }
    HandOut(kind, target, nullptr, &fill.rects[0], &fill.templateRequest);
}

// A stencil that shares its words with the depth is cleared as a part of the depth buffer.
void PelkBltTemplates::PelkGetPregeneratedDepthFillBlt(BltExecDepthFill& fill) {
    // One sequence addresses either memory or tile memory, so depth and stencil have to lie in the
    // same one.
    const bool inGmem = fill.gmemDepthSurface.inTileMemory;
    if (fill.rects.size() != 1 || inGmem != fill.gmemStencilSurface.inTileMemory) return;
    const BltSurface& depth = inGmem ? fill.gmemDepthSurface : fill.depthSurface;
    if (!IsTopDown(depth) && !(inGmem && fill.wholeSurface)) return;

    // For a separate stencil there is a sequence in memory but none in tile memory, where the
    // request stays without one. The other branch needs a format with depth, and for a planar one
    // also that the depth itself is cleared.
    if (fill.separateStencil && fill.clearStencil) {
        if (!inGmem)
            HandOut(ResolveSysmemStencilClearBlt, fill.stencilSurface, nullptr, &fill.rects[0],
                    &fill.templateRequest);
    } else if (UlxPixelInfo(depth.format).HasDepth() &&
               (fill.clearDepth || !BltIsPlanarDepth(depth.format))) {
        HandOut(inGmem ? ResolveGmemDepthClearBlt : ResolveSysmemDepthClearBlt, depth, nullptr,
                &fill.rects[0], &fill.templateRequest);
    }
}

void PelkBltTemplates::PelkGetPregeneratedLoadBlt(BltExecLoad& load) {
    // Tests the source alone and passes no rectangle.
    if (!IsOneColorPlane(load.srcSurface.format)) return;
    HandOut(ResolveColorLoadBlt, load.srcSurface, &load.dstSurface, nullptr, &load.templateRequest);
}

void PelkBltTemplates::PelkGetPregeneratedStoreBlt(BltExecStore& store) {
    const _ZEBPIXELFORMAT format = store.dstSurface.format;
    // `colorClear` may be null, which counts as no mask.
    const bool isMasked = store.colorClear && store.colorClear->colorMask != kBltAllChannels;
    // Integers and masks matter only if the store also clears, because that sequence has all
    // channels fixed in its control word. A plain store of integers is accepted.
    if (!IsOneColorPlane(format) || (store.clearOnStore && (PelkIsInteger(format) || isMasked))) return;
    HandOut(store.clearOnStore ? ResolveClearOnStoreBlt : ResolveColorStoreBlt, store.srcSurface,
            &store.dstSurface, nullptr, &store.templateRequest);
}
