/*
 * Combines the framebuffer's colour target registers with the context's dither and sRGB switches,
 * and emits them. The framebuffer is validated first, then its info words are copied and adjusted,
 * and last the registers are written for a given number of targets. Writing also records a patch
 * point with the values for direct rendering, and references the memory of the colour images.
 */
#include "pelk/state/pelkrendertargetstate.h"

#include "pelk/context/pelkcontext.h"
#include "pelk/object/pelkframebuffer.h"
#include "pelk/tiling/pelkpatchpoints.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/util/ulxthreads.h"

namespace {
// The fields that follow the context's switches.
constexpr u32 kContextFields =
    PelkTargetBuffer::kDither.Mask() | PelkTargetBuffer::kPlain.Mask() | PelkTargetBuffer::kSrgb.Mask();
}  // namespace

void PelkRenderTargetState::ValidateFboState() {
    // Images may have been decompressed while the framebuffer wasn't bound; rendering compresses them again.
    Framebuffer().MarkAttachmentsDirty();
    // The sample count is read after this, when the framebuffer is up to date.
    Framebuffer().Validate();
    samples = Framebuffer().GetGlSamples();
}

void PelkRenderTargetState::ValidateRenderTargetState() {
    using namespace PelkTargetBuffer;
    framebufferCount = Framebuffer().HwNumMrtRegistersRequired();
    for (u32 target = 0; target < kUlxColorAttachments; ++target) {
        // The reference points to this object's copy, so the switches never change the
        // framebuffer's own word.
        u32& word = info[target] = Framebuffer().renderTargets[target].info;
        // A word of 0 must stay 0; setting the dither or plain field would make an unused target
        // look used.
        if (word == 0) continue;
        // The switch can only take sRGB away. Whether the field was set to begin with is up to the
        // framebuffer.
        if (!api.framebufferSrgb) kSrgb.Set(word, false);
        kDither.Set(word, api.dither);
        kPlain.Set(word, !api.dither);
    }
}

u32 PelkRenderTargetState::CalcNumMrtsToWrite(u32 shaderTargets) {
    const u32 needed = std::clamp(std::max(shaderTargets, framebufferCount), 1u, kUlxColorAttachments);
    // Calls that need 4, 1 and 1 targets return 4, 4 and 1, so the three surplus ones are written
    // once more. As each call replaces the remembered count, it should be made once for each
    // write.
    return std::max(std::exchange(lastCount, needed), needed);
}

void PelkRenderTargetState::WriteRenderTargetState(UlxCmdBufType type, u32 count, bool asGroup) {
    const PelkFramebufferObject& framebuffer = Framebuffer();
    const auto group = asGroup ? PelkSetDrawStateGroupId::RenderTargets : kPelkNoGroup;
    const PelkStateSpace space = context.EmitState(type, group, [&](Pm4Writer& out) {
        // The count may exceed what the framebuffer uses. Surplus targets whose framebuffer word
        // is 0 are written with info 0.
        for (u32 i = 0; i < count; ++i) {
            const PelkRenderTargetRegs& target = framebuffer.renderTargets[i];
            const PelkColorFlagBufferRegs& flags = framebuffer.colorFlagBuffers[i];
            out.Regs(PelkReg::TargetBuffer + i * PelkReg::kTargetStride, info[i], target.pitch,
                     target.arrayPitch, target.addressLow, target.addressHigh & kPelkAddressHighMask);
            out.Regs(PelkReg::TargetFlagBuffer + i * PelkReg::kTargetFlagStride, flags.addressLow,
                     flags.addressHigh, flags.pitch, flags.layerStride);
        }
    });
    if (framebuffer.Colors() == 0) return;
    const UlxMutexLock lock(context.shareGroup->mutex);  // another context may be moving the images
    // Held to the end of the method, as both the patch point and the memory references depend on
    // where the images are.
    AddPelkRtPivoPatchPoint(space, count);

    for (u32 i : UlxAttachmentPoints(framebuffer.Colors())) {
        const UlxFramebufferAttachment& attachment = framebuffer.attachments[i];
        const UlxAccessType access = framebuffer.FramebufferFetchAccessType(i);
        attachment.resource->UpdateGfxMemReference(context.cmdMgr, attachment.slot, access);
        // The multisampled image is separate from the attached one, so its memory needs a
        // reference of its own.
        if (UlxResource* multisampled = framebuffer.MultisampledImage(i)) {
            multisampled->UpdateGfxMemReference(context.cmdMgr, 0, access);
        }
    }
}

void PelkRenderTargetState::AddPelkRtPivoPatchPoint(const PelkStateSpace& space, u32 count) {
    const PelkFramebufferObject& framebuffer = Framebuffer();
    // Starts at zero, so targets that aren't drawn to are zero in the patch as well.
    PelkRenderTargetRegs targets[kUlxColorAttachments] = {};
    PelkColorFlagBufferRegs flags[kUlxColorAttachments] = {};
    for (u32 i : UlxAttachmentPoints(framebuffer.DrawnColors())) {
        framebuffer.GetColorFlagBufferInfo(UlxRenderMode::Direct, i, &flags[i]);
        // One image may take several consecutive targets. The limit keeps them inside the arrays:
        // with 8 targets, three planes starting at 6 would fill only 6 and 7.
        const u32 planes =
            std::min(PelkFramebufferObject::TargetsOf(framebuffer.attachments[i]), kUlxColorAttachments - i);
        for (u32 plane = 0; plane < planes; ++plane) {
            PelkRenderTargetRegs& target = targets[i + plane];
            framebuffer.GetColorBufInfo(UlxRenderMode::Direct, i, plane, &target);
            // The framebuffer knows nothing of the context's switches, so their fields come from
            // the validated words; otherwise patching would undo them.
            target.info = (target.info & ~kContextFields) | (info[i + plane] & kContextFields);
        }
    }
    PelkPatch::AddPelkRtPivoPatchPoint(&context, {space.words, space.gpuAddress}, {targets, count},
                                       {flags, count});
}
