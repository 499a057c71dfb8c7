#pragma once

#include "pelk/packet/pelkregs.h"
#include "ulx/object/ulxframebuffer.h"

enum class UlxRenderMode : u32;

// Tells the GPU where the images of a framebuffer are: in memory for direct rendering, in GMEM while bins are
// rendered. HwValidate works the register values out for the context's current render mode; the Get...Info
// operations give them for any mode, as a pass that was recorded binned may yet be rendered directly.
class PelkFramebufferObject final : public UlxFramebufferObject {
public:
    u32 HwNumMrtRegistersRequired() const override;
    void HwValidate() override;
    void HwGetSampleLocation(u32 samples, u32 sample, float* xy) const override;
    // In place of HwValidate when only other contexts may have done something to the images. False when one
    // of them is elsewhere now.
    bool KeepImages();

    // Writes the depth, stencil and layer registers, and references the memory they name. With
    // `asStateGroup` they become a draw-state group if the settings allow that.
    void Write(UlxCmdBufType type, bool asStateGroup);

    // Where attachments are rendered. The caller has the lock of the share group, as other contexts may be
    // giving the images other memory. These two are of colour attachment `index`.
    void GetColorBufInfo(UlxRenderMode mode, u32 index, u32 plane, PelkRenderTargetRegs* regs) const;
    void GetColorFlagBufferInfo(UlxRenderMode mode, u32 index, PelkColorFlagBufferRegs* regs) const;
    // The first fills `depth` and `depthFormat` of the block, the second `stencil`.
    void GetDepthBufInfo(const UlxRenderingLayout* layout, UlxRenderMode mode,
                         PelkDepthStencilBufferRegs* regs) const;
    void GetStencilBufInfo(const UlxRenderingLayout* layout, UlxRenderMode mode,
                           PelkDepthStencilBufferRegs* regs) const;
    void GetDepthFlagBufferInfo(const UlxRenderingLayout* layout, UlxRenderMode mode,
                                PelkDepthFlagBufferRegs* regs) const;
    // How the coming draw uses an attachment: it also reads one that its shader fetches.
    UlxAccessType FramebufferFetchAccessType(u32 point) const;

    // The further planes of a YUV attachment take the render targets behind its own.
    PelkRenderTargetRegs renderTargets[kUlxColorAttachments] = {};
    PelkColorFlagBufferRegs colorFlagBuffers[kUlxColorAttachments] = {};
    PelkDepthStencilBufferRegs depthStencil = {};
    PelkDepthFlagBufferRegs depthFlagBuffer = {};

    // The render targets that a colour attachment takes: a YUV image has one for each plane.
    static u32 TargetsOf(const UlxFramebufferAttachment& color);

private:
    void PrepareImages(u32 point);
    void SetImagesCompressed(u32 point);
    void ValidateColors(UlxRenderMode mode);
    void ValidateDepthStencil(UlxRenderMode mode);
    void ReferenceDepthStencil();
    // For the packets that Write has put at `words`; those of the stencil buffer begin at `stencilStart`.
    void AddPivoPatchPoints(u32* words, u64 gpuAddress, u32 stencilStart) const;
};
