#pragma once

#include "include/gles.h"
#include "ulx/format/ulxcolor.h"
#include "ulx/format/ulxformat.h"

class UlxGfxMem;
class UlxResource;

// What the GL commands that render pass on, once their arguments are checked.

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
    // Of an indirect draw the counts are 0 as long as only the GPU knows them.
    u32 count = 0;  // vertices or indices, of whole primitives
    UlxPrimType primType = UlxPrimType::Points;
    u32 first = 0;  // vertex, or what is added to each index; 0 of an indirect draw
    u32 instanceCount = 0;
    bool indexed = false;
    bool indirect = false;
};

// The indices of an indexed draw.
struct UlxIndexData {
    UlxResource* resource = nullptr;  // of the bound buffer; null if they come from the application's memory
    UlxGfxMem* clientIndexMem = nullptr;  // with a copy of those, and a reference
    u32 size = 0;                         // bytes of the buffer or the copy
    u32 offset = 0;                       // bytes to the first index
    const UlxFormat* format = nullptr;
    u64 gpuAddress = 0;                // of the buffer or the copy; 0 without storage
    const void* cpuAddress = nullptr;  // of the copy
};

struct UlxClearValues {
    UlxColor color;
    float depth = 1.0f;
    i32 stencil = 0;
};
