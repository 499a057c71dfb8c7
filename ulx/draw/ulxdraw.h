#pragma once

#include "include/gles.h"
#include "ulx/draw/ulxframeuse.h"
#include "ulx/format/ulxcolor.h"
#include "ulx/format/ulxformat.h"
#include "ulx/tiling/ulxrecorded.h"

class UlxBufferObject;
class UlxContext;
class UlxGfxMem;
enum class UlxCmdBufType : u32;

// Draws and dispatches, once the arguments of their GL commands are checked. Each validates the state that
// has changed, has the hardware layer record its commands, and tells the render bucket what they do. One that
// can't be carried out is skipped; only a lack of memory is an error.

// The modes of GL, but for patches: their type tells the number of vertices.
enum class UlxPrimType : u32 {
    Points = GL_POINTS,
    Lines = GL_LINES,
    LineLoop = GL_LINE_LOOP,
    LineStrip = GL_LINE_STRIP,
    Triangles = GL_TRIANGLES,
    TriangleStrip = GL_TRIANGLE_STRIP,
    TriangleFan = GL_TRIANGLE_FAN,
    LinesAdjacency = GL_LINES_ADJACENCY,
    LineStripAdjacency = GL_LINE_STRIP_ADJACENCY,
    TrianglesAdjacency = GL_TRIANGLES_ADJACENCY,
    TriangleStripAdjacency = GL_TRIANGLE_STRIP_ADJACENCY,
    Patches1 = GL_PATCHES,
    Patches32 = Patches1 + 31,
};
constexpr UlxPrimType UlxPrimTypeOf(GLenum mode, u32 patchVertices) {
    return UlxPrimType(mode == GL_PATCHES ? u32(UlxPrimType::Patches1) + patchVertices - 1 : mode);
}

struct UlxDrawDescriptor {
    // In an indirect draw the counts are 0 as long as only the GPU knows them.
    u32 count = 0;  // vertices or indices, of whole primitives
    UlxPrimType primType = UlxPrimType::Points;
    u32 first = 0;  // vertex, or what is added to each index; 0 of an indirect draw
    u32 instanceCount = 0;
    bool indexed = false;
    bool indirect = false;
};

// The indices of an indexed draw.
struct UlxIndexData {
    UlxGfxMem* memory = nullptr;  // of the bound buffer or of a copy; null when there are none
    u64 gpuAddress = 0;           // of the first index, a multiple of their size
    u32 count = 0;                // from there to the end of the buffer or the copy
    u32 indexSize = 0;            // bytes

    // Where they come from, for those who look at their values.
    UlxBufferObject* buffer = nullptr;
    u32 offset = 0;                    // bytes into the buffer
    const void* cpuAddress = nullptr;  // without a buffer: the application's array
};

// What all draws do to their render bucket as long as the state stays the same.
struct UlxDrawEffects {
    UlxRecordedFlags recorded;
    UlxFrameUseFlags frame;
    UlxPuntFlags puntFlags;
    UlxBucketContents contents;
    u32 written = 0;  // the attachments whose invalidation they end
    u32 active = 0;   // the attachments that they use
    u32 vertexTextureLookups = 0;
    u32 fragmentTextureLookups = 0;
    u32 fragmentLookupsInLoops = 0;
};

// What a context remembers from one draw or dispatch to the next.
struct UlxDrawState {
    u32 drawCallCount = 0;          // draws, dispatches and clears, also those that were skipped
    u32 issuedDrawCount = 0;        // draws that were recorded
    u32 vertexBase = 0;             // what vertex shaders add to the vertex id
    u32 workGroups[3] = {};         // of the last dispatch
    bool validatedCompute = false;  // the last validation was that of a dispatch
    u32 programLinks = 0;           // of the program in use, when the context last took notice of it
    UlxDrawEffects effects;
};

struct UlxClearValues {
    UlxColor color;
    float depth = 1.0f;
    i32 stencil = 0;
};

namespace UlxDraw {

void DrawArraysInstanced(UlxContext* context, UlxPrimType primType, i32 first, u32 count, u32 instanceCount);
// `indices` is an offset into the element array buffer, or without one the application's array.
void DrawElementsInstanced(UlxContext* context, UlxPrimType primType, u32 count, UlxPixType type,
                           const void* indices, u32 instanceCount, i32 baseVertex);
// `indirect` and `offset` lead into the buffer that is bound for the arguments.
void DrawArraysIndirect(UlxContext* context, UlxPrimType primType, const void* indirect);
void DrawElementsIndirect(UlxContext* context, UlxPrimType primType, UlxPixType type, const void* indirect);
void Dispatch(UlxContext* context, u32 x, u32 y, u32 z);
void DispatchIndirect(UlxContext* context, u64 offset);

// The programs in use have changed: they, and all units that they use, are validated again.
void DirtyPrograms(UlxContext* context);
// Another context may have set uniforms, units or block bindings of the programs in use.
void DirtyProgramValues(UlxContext* context);
// A query has written commands, which the draw framebuffer's bucket is to take.
void SetQueryIssued(UlxContext* context);

// Where the dispatch that is being recorded goes.
UlxCmdBufType DispatchStream(const UlxContext* context);
// Whether something is drawn in this submission, and the last work that was recorded isn't a dispatch.
bool FollowsDraw(const UlxContext* context);

// Leaves out the vertices of an incomplete last line or triangle.
constexpr u32 ClampNumVertices(UlxPrimType primType, u32 count) {
    if (primType == UlxPrimType::Triangles) return count - count % 3;
    return primType == UlxPrimType::Lines ? count - count % 2 : count;
}

}  // namespace UlxDraw
