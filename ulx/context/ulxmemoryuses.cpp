/*
 * Finds out whether the current GL state touches memory that a caller cares about. Each of the
 * three functions at the end builds a Uses object, which holds the share group's mutex while the
 * lists are walked. Every path narrows down to Memory, which hands one piece of memory to the
 * caller's test, and the first use that counts ends the walk. Draws and dispatches follow what
 * their programs refer to, whereas ByBindings goes through the binding points themselves, as
 * picked by the barrier bits.
 */
#include "ulx/context/ulxmemoryuses.h"

#include <algorithm>
#include <span>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxframebuffer.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/object/ulxtransformfeedback.h"
#include "ulx/object/ulxvertexdata.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/util/ulxthreads.h"

namespace {

using Target = UlxBufferTargetName;

// The barriers that concern the buffer of a generic binding point.
constexpr GLbitfield BarriersOf(Target target) {
    // Updates and client mappings can reach a buffer through whichever point it is bound to, so
    // these two bits go with every target. The indexed binding points have bits of their own,
    // which ByBindings tests separately.
    constexpr GLbitfield kOfAll = GL_BUFFER_UPDATE_BARRIER_BIT | GL_CLIENT_MAPPED_BUFFER_BARRIER_BIT_EXT;
    switch (target) {
        case Target::Array:
            return kOfAll | GL_VERTEX_ATTRIB_ARRAY_BARRIER_BIT;
        case Target::ElementArray:
            return kOfAll | GL_ELEMENT_ARRAY_BARRIER_BIT;
        case Target::PixelPack:
        case Target::PixelUnpack:
            return kOfAll | GL_PIXEL_BUFFER_BARRIER_BIT;
        case Target::DrawIndirect:
        case Target::DispatchIndirect:
            return kOfAll | GL_COMMAND_BARRIER_BIT;
        case Target::TransformFeedback:
            return kOfAll | GL_TRANSFORM_FEEDBACK_BARRIER_BIT;
        default:
            return kOfAll;
    }
}

// Each function returns whether a use counts.
class Uses {
public:
    Uses(UlxContext* context, UlxMemoryUseTest counts)
        : api(context->api), counts(counts), lock(context->shareGroup->mutex) {}

    // A program's tables say which units and binding points it refers to, so an object bound
    // elsewhere doesn't count for a draw or dispatch.
    bool ByPrograms(bool isCompute) const {
        return std::ranges::any_of(api.pipeline->ProgramsOf(isCompute),
                                   [this](const UlxLinkedProgram* program) { return ByProgram(*program); });
    }

    bool AsArguments(Target target) const { return Buffer(api.Buffer(target), false); }

    // Neither the kind of draw nor the attributes are looked at here: the index buffer counts for
    // a draw without indices too. The answer can thus be true for a buffer that the draw doesn't
    // read.
    bool AsVertices() const {
        const UlxVertexArrayObject& array = *api.vertexArray;
        return std::ranges::any_of(
                   array.bindings,
                   [this](const UlxVertexBufferBinding& binding) { return Buffer(binding.buffer, false); }) ||
               Buffer(array.indexBuffer, false);
    }

    // Each capture goes on where the one before it has stopped, as the object's filled sizes tell.
    bool ByFeedback() const {
        // IsWriting has to come first, as filledSizes is dereferenced without a null check. The
        // filled sizes are written along with the captured data, so they count as a written use of
        // their own.
        const UlxTransformFeedbackObject& feedback = *api.transformFeedback;
        return feedback.IsWriting() && (Memory(*feedback.filledSizes, 0, true) ||
                                        std::ranges::any_of(feedback.bindings, [this](const auto& binding) {
                                            return Buffer(binding.buffer, true);
                                        }));
    }

    // A generic binding doesn't tell what a later command will do with the buffer, so it counts as
    // written. With GL_ELEMENT_ARRAY_BARRIER_BIT alone, only the ElementArray point passes the
    // mask in the loop; with GL_BUFFER_UPDATE_BARRIER_BIT, all points do.
    bool ByBindings(GLbitfield barriers) const {
        for (u32 target = 0; target < u32(Target::Count); ++target) {
            if ((barriers & BarriersOf(Target(target))) && Buffer(api.buffers[target], true)) return true;
        }
        // The two masks overlap on purpose of the tests below: GL_TEXTURE_FETCH_BARRIER_BIT leads
        // to both AnyTexture and AnyImage, and GL_FRAMEBUFFER_BARRIER_BIT to both AnyImage and
        // AsAttachments.
        constexpr GLbitfield kOfTextures = GL_TEXTURE_FETCH_BARRIER_BIT | GL_TEXTURE_UPDATE_BARRIER_BIT;
        constexpr GLbitfield kOfImages =
            GL_TEXTURE_FETCH_BARRIER_BIT | GL_SHADER_IMAGE_ACCESS_BARRIER_BIT | GL_FRAMEBUFFER_BARRIER_BIT;
        return ((barriers & GL_VERTEX_ATTRIB_ARRAY_BARRIER_BIT) && AsVertices()) ||
               ((barriers & GL_UNIFORM_BARRIER_BIT) && Buffers(api.uniformBuffers, false)) ||
               ((barriers & GL_ATOMIC_COUNTER_BARRIER_BIT) && Buffers(api.atomicCounterBuffers, true)) ||
               ((barriers & GL_SHADER_STORAGE_BARRIER_BIT) && Buffers(api.storageBuffers, true)) ||
               ((barriers & kOfTextures) && AnyTexture()) || ((barriers & kOfImages) && AnyImage()) ||
               ((barriers & GL_FRAMEBUFFER_BARRIER_BIT) && AsAttachments());
    }

private:
    // A slot without memory is no use, and the test never gets a null pointer.
    bool Memory(const UlxResource& resource, u32 slot, bool writes, bool isImage = false) const {
        const UlxGfxMem* memory = resource.GfxMem(slot);
        return memory && counts({memory, writes, isImage});
    }
    // An empty binding point holds null and is no use. A buffer's memory is that of slot 0 of its
    // resource.
    bool Buffer(const UlxBufferObject* buffer, bool writes) const {
        return buffer && Memory(*buffer->resource, 0, writes);
    }
    template <u32 Count>
    bool Buffers(const UlxIndexedBufferBindings<Count>& bindings, bool writes) const {
        // Points from `used` on are not looked at, so that count has to stay above the highest
        // point with a buffer, or a use would be missed.
        return std::ranges::any_of(std::span(bindings.points, bindings.used),
                                   [&](const auto& binding) { return Buffer(binding.buffer, writes); });
    }
    bool Levels(const UlxResource* resource, u32 first, u32 last, bool writes) const {
        // The callback returns false at a use that counts, which ends the walk, and the negation
        // in front turns that into true for the caller.
        return resource && !resource->ForEachSlot(resource->Levels(first, last), [&](u32 slot) {
            return !Memory(*resource, slot, writes, true);
        });
    }
    // Sampling only reads. A texture without a resource has no levels to ask about.
    bool Texture(const UlxTextureObject& texture) const {
        return texture.resource &&
               Levels(texture.resource, texture.BaseLevel(), texture.MaxRequiredLevel(), false);
    }
    // An image unit gives access to a single level, so it is both first and last. GL_WRITE_ONLY
    // and GL_READ_WRITE both count as writes.
    bool Image(const UlxImageUnit& unit) const {
        return unit.texture &&
               Levels(unit.texture->resource, unit.level, unit.level, unit.access != GL_READ_ONLY);
    }

    bool ByProgram(const UlxLinkedProgram& program) const {
        const UlxProgramTables& tables = *program.tables;
        const UlxSymbolInfo& symbols = program.result->symbols;
        // A unit has one texture for each dimension, and the sampler's dimension picks among them.
        // The pointer is dereferenced unchecked, so every entry must point to an object, if only
        // one without a resource.
        for (const UlxSamplerDesc& sampler : std::span(tables.samplers.descs, tables.samplers.count)) {
            if (Texture(*api.textureUnits[sampler.unit].textures[u32(sampler.dimension)])) return true;
        }
        for (const UlxImageDesc& image : std::span(tables.images.descs, tables.images.count)) {
            if (Image(api.imageUnits[image.unit])) return true;
        }
        // The binding of a uniform block comes from the program's tables, but the number of blocks
        // from its symbols, so the two must describe the same link.
        for (u32 binding : std::span(tables.uniformBlockBindings, symbols.uniformBlocks.count)) {
            if (Buffer(api.uniformBuffers.points[binding].buffer, false)) return true;
        }
        // The compiler tells of an image whether a shader only reads it, but not of a storage block.
        for (const UlxBufferBlockSymbol& block : symbols.storageBlocks) {
            if (Buffer(api.storageBuffers.points[block.binding].buffer, true)) return true;
        }
        // A binding without counters in this program is skipped, even if a buffer is bound there.
        // Counters count as written.
        for (u32 i = 0; i < kUlxAtomicCounterBindings; ++i) {
            if (symbols.atomicCounters.buffers[i].counterCount != 0 &&
                Buffer(api.atomicCounterBuffers.points[i].buffer, true))
                return true;
        }
        return false;
    }

    bool AnyTexture() const {
        for (const UlxTextureUnit& unit : std::span(api.textureUnits, api.textureUnitsUsed)) {
            for (const UlxTextureObject* texture : unit.textures) {
                if (Texture(*texture)) return true;
            }
        }
        return false;
    }
    bool AnyImage() const {
        return std::ranges::any_of(std::span(api.imageUnits, api.imageUnitsUsed),
                                   [this](const UlxImageUnit& unit) { return Image(unit); });
    }
    bool AsAttachments() const {
        const UlxFramebufferObject& framebuffer = *api.drawFramebuffer;
        // Color attachments that the draw buffers leave out are not written. With colors 0 and 1
        // and depth attached, and only color 0 drawn, color 0 and depth remain.
        const UlxFramebufferAttachmentsMask unused = framebuffer.Colors() & ~framebuffer.DrawnColors();
        for (u32 point : UlxAttachmentPoints(framebuffer.attached & ~unused)) {
            const UlxFramebufferAttachment& attachment = framebuffer.attachments[point];
            // Attachments count as written whatever the write masks say, and isImage stays false
            // because shaders don't access them as textures or images.
            if (attachment.resource && Memory(*attachment.resource, attachment.slot, true)) return true;
        }
        return false;
    }

    const UlxApiState& api;
    const UlxMemoryUseTest counts;
    // Held for as long as the Uses object lives. The initializers before it only bind a reference
    // and copy the test, so no shared object is read without the mutex.
    const UlxMutexLock lock;
};

}  // namespace

bool UlxDrawUses(UlxContext* context, bool indirect, UlxMemoryUseTest counts) {
    const Uses uses(context, counts);
    // The indirect point may still hold a buffer during a direct draw, which doesn't read it,
    // hence the check of `indirect`.
    return (indirect && uses.AsArguments(Target::DrawIndirect)) || uses.ByPrograms(false) ||
           uses.AsVertices() || uses.ByFeedback();
}

bool UlxDispatchUses(UlxContext* context, bool indirect, UlxMemoryUseTest counts) {
    const Uses uses(context, counts);
    return (indirect && uses.AsArguments(Target::DispatchIndirect)) || uses.ByPrograms(true);
}

bool UlxBindingsUse(UlxContext* context, GLbitfield barriers, UlxMemoryUseTest counts) {
    // The temporary lives to the end of the full expression, so the mutex is held throughout
    // ByBindings.
    return Uses(context, counts).ByBindings(barriers);
}
