/*
 * Remembers places in recorded commands and constants whose words depend on what is known only
 * later: whether a bucket renders directly, which view it draws, how a bin is scaled. The
 * PelkPatch functions append records, with the values of that moment, to one of three lists of the
 * bucket being recorded. The Hw functions later walk a bucket's lists and write new words over the
 * old ones, by the CPU where a record has a pointer for the first view, and else by packets in the
 * main stream. GPU writes need waits behind them before the patched words are used.
 */
#include "pelk/tiling/pelkpatchpoints.h"

#include <algorithm>
#include <array>
#include <bit>
#include <memory>

#include "blt/bltrequests.h"
#include "pelk/context/pelkcontext.h"
#include "pelk/object/pelkframebuffer.h"
#include "pelk/packet/pelkdrawfields.h"
#include "pelk/packet/pelkfields.h"
#include "pelk/state/pelkstate.h"
#include "pelk/tiling/pelktiling.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxflushengine.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxthreads.h"

namespace {

using Point = UlxFramebufferAttachmentType;
constexpr UlxCmdBufType kMain = UlxCmdBufType::Main;
constexpr u32 kPitchUnit = 64;  // bytes

// The value is an index into sparePatchPoints, which has a list for each type, so Count must match
// its size.
enum class PatchType : u32 {
    RenderTarget,
    DepthStencil,
    Fetch,
    Words,
    ViewIndex,
    LrzBuffer,
    Foveation,
    Count
};
static_assert(u32(PatchType::Count) == UlxBuckets::kPatchPointTypes);

// Takes a used record of the same type if there is one, and constructs it anew so that its
// defaults are back. Without memory the commands count as lost and the result is null, which
// callers have to check.
template <class Record>
Record* Add(PelkContext* context, UlxPatchList UlxPatchLists::* list) {
    UlxPatchList& spares = context->buckets->sparePatchPoints[u32(Record::kType)];
    Record* record = spares.Count() != 0 ? std::construct_at(static_cast<Record*>(spares.TakeFirst()))
                                         : new (std::nothrow) Record;
    if (!record) {
        context->cmdMgr->LoseCommands();
        return nullptr;
    }
    record->spares = &spares;
    record->renderRecord = context->cmdMgr->RenderRecord();
    (context->buckets->params.patchPoints.*list).Append(record);
    return record;
}

// Adds to the whole 64-bit address, so that a carry gets into the high word: high 1, low
// 0xFFFFF000 and 0x2000 bytes give high 2, low 0x1000.
Pm4Address Moved(u32 low, u32 high, u64 bytes) {
    return Pm4RegisterAddress((u64(high) << 32 | low) + bytes);
}

// Has the GPU overwrite recorded words with those of `write(Pm4Writer&)`, when it gets to this point. They
// may be of a visibility pass that the bucket does without, so that nothing else keeps their memory.
template <class Write>
void WriteByGpu(PelkContext* context, u64 address, const Write& write) {
    context->cmdMgr->ReferenceStreams();
    Pm4EmitPacket(context->cmdMgr, kMain, Pm4Op::MemWrite, [&](Pm4Writer& out) {
        out.Words(Pm4Address{address});
        write(out);
    });
}

// --- Direct rendering and multiview

// The CPU rewrites the words for the first view. The later views run in the same submission, so that the GPU
// has to do it for them.
struct ViewPatch : UlxPatchPoint {
    // Only a failure to get memory is one.
    virtual UlxStatus Prepare(PelkContext*, UlxRenderBucket*) { return UlxStatus::Ok; }
    // Starts from the values recorded for the first view and doesn't change the record, so that no
    // view builds on the one before. What it writes must take the same room as the words at the
    // place, or it would run into what is behind them.
    virtual void Write(Pm4Writer& out, u32 view) const = 0;

    // The first view goes through the CPU pointer if there is one, otherwise through the GPU
    // address. Later views need the GPU address, and are skipped where the words don't change with
    // the view. A place that has neither is left alone.
    void Apply(PelkContext* context, u32 view) const {
        if (view == 0 && place.words) {
            Pm4Writer out(place.words);
            Write(out, view);
        } else if ((view == 0 || perView) && place.gpuAddress) {
            WriteByGpu(context, place.gpuAddress, [&](Pm4Writer& out) { Write(out, view); });
        }
    }

    PelkPatchPlace place = {};
    bool perView = true;
};

struct RenderTargetPatch : ViewPatch {
    static constexpr PatchType kType = PatchType::RenderTarget;
    void Write(Pm4Writer& out, u32 view) const override {
        for (u32 i = 0; i < count; ++i) {
            const PelkRenderTargetRegs& target = targets[i];
            const PelkColorFlagBufferRegs& flags = flagBuffers[i];
            // Both layer pitches count units of 64 bytes, and the one of the flag buffer is a
            // field within its register. An arrayPitch of 1024 moves the address for view 2 by
            // 1024 * 64 * 2 = 131072 bytes.
            const u64 flagLayer = u64(PelkTargetBuffer::kFlagLayerPitch.Get(flags.layerStride)) * kPitchUnit;
            out.Regs(
                PelkReg::TargetBuffer + PelkReg::kTargetStride * i, target.info, target.pitch,
                target.arrayPitch,
                Moved(target.addressLow, target.addressHigh, u64(target.arrayPitch) * kPitchUnit * view));
            out.Regs(PelkReg::TargetFlagBuffer + PelkReg::kTargetFlagStride * i,
                     Moved(flags.addressLow, flags.addressHigh, flagLayer * view), flags.pitch,
                     flags.layerStride);
        }
    }

    u32 count = 0;
    PelkRenderTargetRegs targets[kUlxColorAttachments];
    PelkColorFlagBufferRegs flagBuffers[kUlxColorAttachments];
};

struct DepthStencilPatch : ViewPatch {
    static constexpr PatchType kType = PatchType::DepthStencil;
    // An image that is gone was never used, and leaves the buffer turned off.
    UlxStatus Prepare(PelkContext* context, UlxRenderBucket* bucket) override {
        // The exchange makes this a one-time step: later views find `deferred` false and write the
        // registers found for the first one.
        if (!std::exchange(deferred, false) || !bucket->framebuffer) return UlxStatus::Ok;
        // The depth buffer may have the image of the stencil point.
        const Point image = bucket->renderingLayout->DepthSurface() == kUlxNoSurface ? Point::Stencil : point;
        const UlxStatus status =
            UlxFlushEngine::AllocateAndUpdateDeferredDepthStencil(context, image, bucket);
        // BadData is the image that is gone: `regs` keeps its zeros and is written like that.
        // Other failures make HwPatchForDirectRendering pass over the rest.
        if (status != UlxStatus::Ok) return status == UlxStatus::BadData ? UlxStatus::Ok : status;
        const auto* framebuffer = static_cast<const PelkFramebufferObject*>(bucket->framebuffer);
        const UlxMutexLock lock(context->shareGroup->mutex);
        if (point == Point::Depth) {
            framebuffer->GetDepthBufInfo(bucket->renderingLayout, UlxRenderMode::Direct, &regs);
            framebuffer->GetDepthFlagBufferInfo(bucket->renderingLayout, UlxRenderMode::Direct, &flags);
        } else {
            framebuffer->GetStencilBufInfo(bucket->renderingLayout, UlxRenderMode::Direct, &regs);
        }
        return UlxStatus::Ok;
    }

    void Write(Pm4Writer& out, u32 view) const override {
        const PelkDepthStencilBufferRegs::Buffer& buffer = point == Point::Depth ? regs.depth : regs.stencil;
        // A stencil buffer that isn't separate has just its info register at the place; more would
        // overwrite what follows.
        if (point == Point::Stencil && !separate) return out.Regs(PelkReg::StencilBuffer, buffer.info);
        out.Regs(point == Point::Depth ? PelkReg::DepthBuffer : PelkReg::StencilBuffer, buffer.info,
                 Moved(buffer.addressLow, buffer.addressHigh, u64(buffer.arrayPitch) * kPitchUnit * view),
                 buffer.pitch, buffer.arrayPitch);
        if (point == Point::Stencil) return;
        const u64 flagLayer = u64(PelkDepthBuffer::kFlagLayerPitch.Get(flags.pitches)) * kPitchUnit;
        out.Regs(PelkReg::RasterDepthFormat, regs.depthFormat);
        out.Regs(PelkReg::DepthFlagBuffer, Moved(flags.addressLow, flags.addressHigh, flagLayer * view),
                 flags.pitches);
    }

    Point point = Point::Depth;
    bool deferred = false;
    bool separate = false;  // all of the stencil buffer's registers are at the place, even if it is gone
    PelkDepthStencilBufferRegs regs = {};
    PelkDepthFlagBufferRegs flags = {};
};

// The descriptor of an attachment that the fragment shader reads.
struct FetchPatch : ViewPatch {
    static constexpr PatchType kType = PatchType::Fetch;
    void Write(Pm4Writer& out, u32 view) const override {
        using namespace PelkTextureDesc;
        PelkRegTpTexMemObjDesc layer = descriptor;
        const u64 first =
            u64(kAddressHigh.Get(descriptor.addressHighAndLayers)) << 32 | descriptor.addressLow;
        const u64 address = first + u64(kSliceSize.Get(descriptor.sliceSize)) * kSliceUnit * view;
        layer.addressLow = u32(address);
        // The upper address bits share a word with the layers, so just their field is replaced.
        kAddressHigh.Set(layer.addressHighAndLayers, u32(address >> 32));
        out.Words(std::bit_cast<std::array<u32, sizeof layer / sizeof(u32)>>(layer));
    }

    PelkRegTpTexMemObjDesc descriptor = {};
};

// Words that are the same for all views.
struct WordsPatch : ViewPatch {
    static constexpr PatchType kType = PatchType::Words;
    static constexpr u32 kMostWords = 8;
    void Write(Pm4Writer& out, u32) const override { out.Words(std::span(words, count)); }

    u32 count = 0;
    u32 words[kMostWords];
};

struct ViewIndexPatch : ViewPatch {
    static constexpr PatchType kType = PatchType::ViewIndex;
    void Write(Pm4Writer& out, u32 view) const override { out.Words(view); }
};

struct LrzBufferPatch : ViewPatch {
    static constexpr PatchType kType = PatchType::LrzBuffer;
    void Write(Pm4Writer& out, u32 view) const override {
        // The second address has a fixed layer size of its own. layerStride is in bytes already,
        // and so isn't multiplied by kPitchUnit.
        constexpr u32 kFastClearLayerBytes = 512;
        out.Regs(PelkReg::LrzBuffer, Moved(regs[0], regs[1], u64(layerStride) * view), regs[2],
                 Moved(regs[3], regs[4], u64(kFastClearLayerBytes) * view));
    }

    u32 regs[5];
    u32 layerStride = 0;
};

// Null also where it would never be applied.
template <class Patch>
Patch* AddForDirectRendering(PelkContext* context, PelkPatchPlace place) {
    // A context that already renders directly has recorded the right words for its first view, so
    // with a single view there is nothing to rewrite. With more views the record is needed even
    // then.
    const UlxFramebufferObject* framebuffer = context->api.drawFramebuffer;
    if (context->renderModes.standard == UlxRenderMode::Direct && framebuffer->NumViews() == 1)
        return nullptr;
    Patch* patch = Add<Patch>(context, &UlxPatchLists::directRender);
    if (patch) patch->place = place;
    return patch;
}

template <class Write>
void AddWordsPatch(PelkContext* context, PelkPatchPlace place, const Write& write) {
    WordsPatch* patch = AddForDirectRendering<WordsPatch>(context, place);
    if (!patch) return;
    Pm4Writer out(patch->words);
    write(out);
    patch->count = out.Size();
    // Once written for the first view the words stay valid, so Apply leaves out the later ones.
    patch->perView = false;
}

// --- Foveation

enum class FoveationKind { Viewport, BinSize, ScreenScissor, LrzControl, Constant };

// `kind` says which fields matter: `viewport` and `words` for a viewport, `words` for a scissor or
// the LRZ control, `constant` for a constant, and none of these for a bin size.
struct FoveationPatch : UlxPatchPoint {
    static constexpr PatchType kType = PatchType::Foveation;
    FoveationKind kind;
    PelkFoveationConstant constant;
    u64 gpuAddress;
    u32 viewport[6];
    u32 words[2];  // a scissor, or the LRZ control
};

FoveationPatch* AddFoveationPatch(PelkContext* context, FoveationKind kind, u64 gpuAddress, u32 first = 0,
                                  u32 second = 0) {
    FoveationPatch* patch = Add<FoveationPatch>(context, &UlxPatchLists::foveation);
    if (!patch) return nullptr;
    patch->kind = kind;
    patch->gpuAddress = gpuAddress;
    patch->words[0] = first;
    patch->words[1] = second;
    return patch;
}

// The words of a scaled bin. It keeps its origin, towards which its contents shrink.
class ScaledBin {
public:
    // (x + shiftX) / scale equals left + (x - left) / scale, which keeps the origin in place. A
    // bin at left 128 with scale 2 has shiftX 128, and x = 192 goes to (192 + 128) / 2 = 160.
    // Scale 1 gives shift 0 and so the recorded values, which is how a bin of the full size gets
    // them back after a scaled one.
    explicit ScaledBin(const UlxBinVisit& visit)
        : bin(visit.bin),
          framebuffer(visit.bucket->framebuffer),
          shiftX((bin.scaleX - 1) * u32(bin.rect.left)),
          shiftY((bin.scaleY - 1) * u32(bin.rect.top)),
          scaleX(float(bin.scaleX)),
          scaleY(float(bin.scaleY)) {}

    void Write(Pm4Writer& out, const FoveationPatch& patch) const {
        switch (patch.kind) {
            case FoveationKind::Viewport: {
                const auto viewport = std::bit_cast<std::array<float, 6>>(patch.viewport);
                // Offsets are shifted and divided, scales just divided, and the last two values
                // aren't touched. The scissor's registers must follow directly at the place, since
                // one write covers both.
                out.Regs(PelkReg::Viewport, (viewport[0] + float(shiftX)) / scaleX, viewport[1] / scaleX,
                         (viewport[2] + float(shiftY)) / scaleY, viewport[3] / scaleY, viewport[4],
                         viewport[5]);
                return WriteScissor(out, PelkReg::ViewportScissor, patch);
            }
            case FoveationKind::ScreenScissor:
                return WriteScissor(out, PelkReg::ScreenScissor, patch);
            case FoveationKind::BinSize:
                return out.Words(PelkTextureDesc::kWidth(u32(bin.rect.Width()) / bin.scaleX) |
                                 PelkTextureDesc::kHeight(u32(bin.rect.Height()) / bin.scaleY));
            // Pixels of a scaled bin no longer line up with the LRZ buffer, so the test is turned
            // off there. The recorded word comes back with the next bin of the full size.
            case FoveationKind::LrzControl:
                // The LRZ buffer is one of the full size.
                return out.Regs(PelkReg::LrzControl, bin.IsScaled()
                                                         ? patch.words[0] & ~PelkLrzControl::kTest.Mask()
                                                         : patch.words[0]);
            case FoveationKind::Constant:
                return WriteConstant(out, patch.constant);
        }
    }

private:
    void WriteScissor(Pm4Writer& out, u32 reg, const FoveationPatch& patch) const {
        auto scaled = [&](u32 corner) {
            // Corners are inclusive. In a bin at left 128 with scale 2, right 255 gives (255 +
            // 128) / 2 = 191, so that columns 128 to 255 become 128 to 191.
            PelkCorner::kX.Set(corner, (PelkCorner::kX.Get(corner) + shiftX) / bin.scaleX);
            PelkCorner::kY.Set(corner, (PelkCorner::kY.Get(corner) + shiftY) / bin.scaleY);
            return corner;
        };
        // An empty one stays empty.
        const bool empty = PelkCorner::kX.Get(patch.words[0]) > PelkCorner::kX.Get(patch.words[1]) ||
                           PelkCorner::kY.Get(patch.words[0]) > PelkCorner::kY.Get(patch.words[1]);
        // Scaling could turn an empty scissor into one with pixels: with left 1 and right 0 at
        // scale 2 from origin 0, both become 0, which covers column 0.
        out.Regs(reg, empty ? patch.words[0] : scaled(patch.words[0]),
                 empty ? patch.words[1] : scaled(patch.words[1]));
    }

    // Writes four words, two or one, depending on the constant. FocalPoint and Parameters don't
    // get here, as the caller keeps them out by IsForShaders.
    void WriteConstant(Pm4Writer& out, PelkFoveationConstant constant) const {
        if (constant == PelkFoveationConstant::FragCoordMatrix) {
            float matrix[4] = {};
            framebuffer->RotationMatrix(matrix, framebuffer->RotationAngle(), scaleX, scaleY);
            out.Words(matrix);
        } else if (constant == PelkFoveationConstant::FragCoordOrigin) {
            float origin[2] = {};
            framebuffer->BottomLeftFragCoord(origin);
            framebuffer->CalculateFoveatedBottomLeftFragCoord(i32(shiftX), i32(shiftY), origin);
            out.Words(origin);
        } else {
            out.Words(1 / std::max(scaleX, scaleY));
        }
    }

    // Refers into the UlxBinVisit, which has to outlive this object.
    const UlxBinData& bin;
    UlxFramebufferObject* const framebuffer;
    const u32 shiftX, shiftY;
    const float scaleX, scaleY;
};

// Whether the shaders do the foveation themselves by this constant, in bins that aren't scaled.
bool IsForShaders(const FoveationPatch& patch) {
    return patch.kind == FoveationKind::Constant && (patch.constant == PelkFoveationConstant::FocalPoint ||
                                                     patch.constant == PelkFoveationConstant::Parameters);
}

// The kinds whose words include shiftX and shiftY, and so can differ from one scaled bin to the
// next even at the same scale.
bool DependsOnOrigin(const FoveationPatch& patch) {
    return patch.kind == FoveationKind::Viewport || patch.kind == FoveationKind::ScreenScissor ||
           (patch.kind == FoveationKind::Constant &&
            patch.constant == PelkFoveationConstant::FragCoordOrigin);
}

// Both constants are four words, and depend on the bucket or the settings rather than on a bin, so
// that writing them on the first visit is enough.
void WriteShaderFoveation(PelkContext* context, const UlxRenderBucket& bucket, const FoveationPatch& patch) {
    const UlxFoveationState::FocalPoint& focus = bucket.foveation.layers[0][0];
    const UlxSettings& settings = *context->settings;
    WriteByGpu(context, patch.gpuAddress, [&](Pm4Writer& out) {
        if (patch.constant == PelkFoveationConstant::FocalPoint) {
            out.Words(focus.x, focus.y, focus.gainX, 0);
        } else {
            out.Words(settings.foveationConstantA, settings.foveationConstantB, 0, 0);
        }
    });
}

}  // namespace

// --- Recording

namespace PelkPatch {

// `flagBuffers` needs an entry for each target, as Write reads both by the same index, and neither
// may have more than kUlxColorAttachments.
void AddPelkRtPivoPatchPoint(PelkContext* context, PelkPatchPlace place,
                             std::span<const PelkRenderTargetRegs> targets,
                             std::span<const PelkColorFlagBufferRegs> flagBuffers) {
    auto* patch = AddForDirectRendering<RenderTargetPatch>(context, place);
    if (!patch) return;
    patch->count = u32(targets.size());
    std::ranges::copy(targets, patch->targets);
    std::ranges::copy(flagBuffers, patch->flagBuffers);
}

// A null `depth` means that the registers aren't known yet; Prepare gets them if the bucket turns
// out to render directly.
void AddDepthPivoPatchPoint(PelkContext* context, PelkPatchPlace place,
                            const PelkDepthStencilBufferRegs* depth,
                            const PelkDepthFlagBufferRegs* flagBuffer) {
    auto* patch = AddForDirectRendering<DepthStencilPatch>(context, place);
    if (!patch) return;
    patch->deferred = !depth;
    if (depth) patch->regs = *depth;
    if (flagBuffer) patch->flags = *flagBuffer;
}

void AddStencilPivoPatchPoint(PelkContext* context, PelkPatchPlace place,
                              const PelkDepthStencilBufferRegs& stencil, bool deferred) {
    auto* patch = AddForDirectRendering<DepthStencilPatch>(context, place);
    if (!patch) return;
    patch->point = Point::Stencil;
    patch->deferred = deferred;
    // Kept even when deferred, because it tells how many registers were recorded at the place, and
    // so how many Write may replace.
    patch->separate = PelkStencilBuffer::kSeparate.Get(stencil.stencil.info);
    if (!deferred) patch->regs = stencil;
}

void AddFetchDescriptorPivoPatchPoint(PelkContext* context, PelkPatchPlace place,
                                      const PelkRegTpTexMemObjDesc& descriptor) {
    if (auto* patch = AddForDirectRendering<FetchPatch>(context, place)) patch->descriptor = descriptor;
}

void AddConstantPivoPatchPoint(PelkContext* context, u64 gpuAddress, std::span<const u32> words) {
    ULX_ASSERT(words.size() <= WordsPatch::kMostWords);
    AddWordsPatch(context, {nullptr, gpuAddress}, [&](Pm4Writer& out) { out.Words(words); });
}

void AddPelkPreemptEnableLocalPivoPatchPoint(PelkContext* context, u32* packet) {
    AddWordsPatch(context, {packet}, [](Pm4Writer& out) { out.Packet(Pm4Op::PreemptEnableLocal, 1); });
}

// Both registers get the same mode and keep their other fields. The words are worked out now, so
// that later changes of state don't reach the record.
void AddPelkDisableConservativeZPivoPatchPoint(PelkContext* context, u32* packets, u32 rasterizerZMode,
                                               u32 backendZMode, bool lateFragmentShader) {
    const PelkZMode mode = lateFragmentShader ? PelkZMode::LateConservative : PelkZMode::Late;
    PelkDepthMode::kMode.Set(rasterizerZMode, u32(mode));
    PelkDepthMode::kMode.Set(backendZMode, u32(mode));
    AddWordsPatch(context, {packets}, [&](Pm4Writer& out) {
        out.Regs(PelkReg::RasterDepthMode, rasterizerZMode);
        out.Regs(PelkReg::DepthMode, backendZMode);
    });
}

void AddViewIndexPatchPoint(PelkContext* context, u64 gpuAddress) {
    if (auto* patch = Add<ViewIndexPatch>(context, &UlxPatchLists::multiview))
        patch->place = {nullptr, gpuAddress};
}

void AddLrzBufferPatchPoint(PelkContext* context, PelkPatchPlace place, std::span<const u32, 5> registers,
                            u32 layerStride) {
    auto* patch = Add<LrzBufferPatch>(context, &UlxPatchLists::multiview);
    if (!patch) return;
    patch->place = place;
    std::ranges::copy(registers, patch->regs);
    patch->layerStride = layerStride;
}

void AddFoveationViewportPatchPoint(PelkContext* context, u64 gpuAddress, std::span<const u32, 6> viewport,
                                    u32 topLeft, u32 bottomRight) {
    FoveationPatch* patch =
        AddFoveationPatch(context, FoveationKind::Viewport, gpuAddress, topLeft, bottomRight);
    if (patch) std::ranges::copy(viewport, patch->viewport);
}

void AddFoveationScreenScissorPatchPoint(PelkContext* context, u64 gpuAddress, u32 topLeft, u32 bottomRight) {
    AddFoveationPatch(context, FoveationKind::ScreenScissor, gpuAddress, topLeft, bottomRight);
}

void AddFoveationLrzCntlPatchPoint(PelkContext* context, u64 gpuAddress, u32 lrzControl) {
    AddFoveationPatch(context, FoveationKind::LrzControl, gpuAddress, lrzControl);
}

void AddFoveationConstantPatchPoint(PelkContext* context, u64 gpuAddress, PelkFoveationConstant constant) {
    FoveationPatch* patch = AddFoveationPatch(context, FoveationKind::Constant, gpuAddress);
    if (patch) patch->constant = constant;
}

}  // namespace PelkPatch

UlxStatus PelkContext::HwSetupStorePatchPoints(UlxRenderBucket* bucket, BltLibEngine engine,
                                               BltPatchData* data) {
    // For another engine, or without scaled bins, `data` stays as it came in.
    if (engine != BltLibEngine::Pipe3D || !bucket->foveation.scaledBins) return UlxStatus::Ok;
    data->entries = UlxCallocArray<BltPatchData::Entry>(1, UlxMemType::GL);
    data->capacity = data->entries ? 1 : 0;
    return data->entries ? UlxStatus::Ok : UlxStatus::OutOfMemory;
}

void PelkContext::HwProcessStorePatchPoints(UlxRenderBucket* bucket, BltPatchData* data, UlxCmdBuf* stream) {
    for (const BltPatchData::Entry& entry : std::span(data->entries, data->count)) {
        // Not by way of Add, which would put it on the list of the bucket being recorded instead
        // of on this bucket's.
        auto* patch = new (std::nothrow) FoveationPatch();
        if (!patch) {
            // The stores do for bins of the full size as they are.
            bucket->foveation.scaledBins = false;
            break;
        }
        patch->kind = FoveationKind::BinSize;
        patch->gpuAddress = stream->GpuAddress(entry.location);
        bucket->patchPoints.foveation.Append(patch);
    }
    // Done on the failure path too. Clearing `data` keeps the freed pointer from being used again.
    UlxFree(data->entries);
    *data = {};
}

// --- Patching

// The prefetch must not have read the streams before.
static void AwaitPatches(PelkContext* context) {
    // The order counts: the writes have to land in memory before the prefetch is let go on.
    context->HwWaitMemWrites(kMain);
    Pm4Emit(context->cmdMgr, kMain, Pm4Op::WaitForMe);
}

UlxStatus PelkContext::HwPatchForDirectRendering(UlxRenderBucket* bucket, u32 viewPass) {
    const UlxPatchList& patches = bucket->patchPoints.directRender;
    if (patches.Count() == 0) return UlxStatus::Ok;
    binLog.DriverFlow("Num direct render patch points = %d", patches.Count());
    UlxStatus status = UlxStatus::Ok;
    patches.ForEach<ViewPatch>([&](ViewPatch& patch) {
        // The walk can't be ended early, so after a failure the remaining patches are passed over.
        // Prepare comes first because Apply writes the registers that it finds.
        if (status == UlxStatus::Ok) status = patch.Prepare(this, bucket);
        if (status == UlxStatus::Ok) patch.Apply(this, viewPass);
    });
    AwaitPatches(this);
    return status;
}

void PelkContext::HwPatchForMultiview(UlxRenderBucket* bucket, u32 viewPass) {
    const UlxPatchList& patches = bucket->patchPoints.multiview;
    if (patches.Count() == 0) return;
    binLog.DriverFlow("Num multiview patch points = %d", patches.Count());
    // The last view may still read the constants.
    HwInsertWaitForIdle(kMain);
    patches.ForEach<ViewPatch>([&](const ViewPatch& patch) { patch.Apply(this, viewPass); });
    AwaitPatches(this);
    // Shaders could otherwise still get the previous view's constants out of the caches.
    HwInsertCacheInvalidate(kMain, 0, 0);
}

void PelkContext::HwPatchRenderPassAndStoreForFoveatedRendering(const UlxBinVisit& visit) {
    const UlxRenderBucket& bucket = *visit.bucket;
    const bool scales = bucket.foveation.scaledBins;
    // The scale and view that words were last written for, kept between visits to tell what has to
    // be written again.
    auto& last = tiling->patchedScale;
    const bool changed =
        visit.bin.scaleX != last.scaleX || visit.bin.scaleY != last.scaleY || visit.viewPass != last.viewPass;
    // With scaled bins, a bin is skipped if it has the full size and nothing changed. Take scales
    // 1, 1, 2, 2, 1 within a view, with 1 as the last patched scale: the first two bins are
    // skipped, the third has its patches rewritten, the fourth just those that depend on the
    // origin, and the fifth gets the full size back. Without scaled bins, the first visit writes
    // the shaders' constants and later ones do nothing.
    if (scales ? !changed && !visit.bin.IsScaled() : !visit.first) return;
    last = {visit.bin.scaleX, visit.bin.scaleY, visit.viewPass};

    const ScaledBin bin(visit);
    bool lrz = false;
    // The last bin may still read the constants.
    HwInsertWaitForIdle(kMain);
    bucket.patchPoints.foveation.ForEach<FoveationPatch>([&](const FoveationPatch& patch) {
        if (!scales && IsForShaders(patch)) WriteShaderFoveation(this, bucket, patch);
        if (!scales || IsForShaders(patch) || !(changed || DependsOnOrigin(patch))) return;
        WriteByGpu(this, patch.gpuAddress, [&](Pm4Writer& out) { bin.Write(out, patch); });
        lrz |= patch.kind == FoveationKind::LrzControl;
    });
    // Goes behind the writes: first the waits, then an LRZ flush if its control register was among
    // the words rewritten.
    Pm4EmitAll(cmdMgr, kMain, [&](Pm4Writer& out) {
        out.Packet(Pm4Op::WaitMemWrites);
        out.Packet(Pm4Op::WaitForMe);
        if (lrz) tiling->WriteLrzFlush(out, state->lrz.Control(PelkPass::Render));
        if (changed || !scales) WriteCacheInvalidate(out);
    });
}
