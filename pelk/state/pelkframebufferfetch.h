#pragma once

#include <utility>

#include "pelk/object/pelktextureobject.h"
#include "pelk/state/pelkstatetopic.h"
#include "ulx/program/ulxsymbols.h"

// A fragment shader that reads the framebuffer, for its own use or for an advanced blend equation, samples
// the attachments as textures: in GMEM while bins are rendered. Where it reads what the same draw writes, the
// GPU has to finish one primitive before it begins the next.
class PelkFramebufferFetch : public PelkStateTopic {
public:
    using PelkStateTopic::PelkStateTopic;

    // Whether the fragment shader reads an attachment.
    bool IsUsed() const;
    // Puts the descriptors into the fragment stage's texture table. Both return whether the single-primitive
    // mode has changed.
    bool ValidateFramebufferFetchTexSamplers();
    bool DisableSinglePrimRenderMode();  // for a shader that reads none
    bool IsSinglePrimitive() const { return singlePrimitive; }
    // Whether that draw has read stencil which may be compressed again when the next one reads it.
    bool HasReadPackedStencil(u32 draw) const { return stencilFetchedBy == draw; }
    // That draw has read none, and has written neither depth nor stencil.
    void PassOnPackedStencil(u32 draw) {
        if (stencilFetchedBy + 1 == draw) stencilFetchedBy = draw;
    }

    // The texture slots with attachments, a bit each, and their descriptors for direct rendering.
    u32 Slots() const { return slots; }
    const PelkRegTpTexMemObjDesc& DirectDescriptor(u32 slot) const { return directDescriptors[slot]; }

    // The constants with which a shader takes its window coordinates modulo the size of what it samples.
    struct Constants {
        u32 shifts[2];
        i32 factors[4];
    };
    static Constants CalculateFbFetchConstants(u32 width, u32 height);

private:
    bool SetSinglePrimRenderMode(bool on) { return std::exchange(singlePrimitive, on) != on; }
    bool DrawWrites(u32 attachment) const;
    void ValidateFbFetchMemObjsForTexLocation(u32 slot, u32 attachment);
    UlxStatus PrepareImage(UlxResource* resource, u32 slot, bool asStencil);
    bool DescribeAttachment(u32 attachment, PelkRegTpTexMemObjDesc* descriptor);
    void PointAtGmem(u32 attachment, PelkRegTpTexMemObjDesc* descriptor);

    u32 slots = 0;
    PelkRegTpTexMemObjDesc directDescriptors[kUlxTextureSlots];
    bool singlePrimitive = false;
    // The last draw that has read packed stencil, or has left it as that reader did.
    u32 stencilFetchedBy = ~0u;
};
