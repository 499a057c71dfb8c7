#pragma once

#include "include/gles.h"
#include "ulx/context/ulxstateconversion.h"

class UlxContext;

// What the index of an indexed state counts.
enum class UlxStateIndex : u32 {
    None,
    StorageBuffer,
    AtomicCounterBuffer,
    ComputeDimension,
    SampleMaskWord,
    ImageUnit,
    UniformBuffer,
    FeedbackBuffer,
    DrawBuffer,
    VertexBinding,
    VertexAttribute,
};

// The answers of the glGet family and of glIsEnabled. Every name is a row of ulxstate.def, which also tells
// the validating layer what each getter accepts.
namespace UlxStateQuery {

constexpr u32 kNoIndex = ~0u;

// Writes all values of the state, converted. For an unknown name, or an index beyond its range, it writes
// nothing and records no error.
void GetApiState(UlxContext* context, GLenum name, void* values, UlxGetType type, u32 index = kNoIndex);

// Whether the getters without an index accept the name.
bool IsStateName(GLenum name);
// None for a name that has no indexed form.
UlxStateIndex IndexOf(GLenum name);
u32 IndexCount(const UlxContext* context, UlxStateIndex index);

// Whether glEnable takes the name, with every extension on.
constexpr bool IsCapability(GLenum name) {
    switch (name) {
#define CAPABILITY(name, member, dirtyBits) case name:
#include "ulx/context/ulxcapabilities.def"
        case GL_BLEND:
        case GL_FRAMEBUFFER_FETCH_NONCOHERENT_TOVN:
        case GL_CLIP_DISTANCE0_EXT ... GL_CLIP_DISTANCE7_EXT:
        // Accepted, and without effect.
        case 0x8880 ... 0x8883:
        case 0x8FBC:
            return true;
        default:
            return false;
    }
}

}  // namespace UlxStateQuery
