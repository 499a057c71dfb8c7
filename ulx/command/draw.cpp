/*
 * Turns the GL draw and dispatch commands into calls of UlxDraw. The simpler draw commands fill in
 * defaults, one instance and base vertex 0, and pass through to the instanced forms, where the
 * arguments are checked once and converted. A direct draw goes ahead only if its mode is known and
 * it has enough vertices for one primitive. An indirect draw can have only its mode checked, as
 * its counts lie in a buffer.
 */
#include "ulx/context/ulxrefusal.h"
#include "ulx/draw/ulxdraw.h"

// The commands that draw and dispatch.

namespace {

struct Minimum {
    i32 vertices;
    const char* message;  // null: no draw mode
};

// Gives the fewest vertices that make one primitive of the mode, with the text to report if there
// are fewer. An unknown mode returns an empty Minimum, whose null message the caller tests for.
Minimum MinimumOf(const UlxApiState& api, GLenum mode) {
    switch (mode) {
        case GL_POINTS:
            return {1, "unable to generate a point primitive because there is less than 1 vertex"};
        // Case ranges are a GNU extension. They work here because GL numbers the line modes 1 to 3
        // and the triangle modes 4 to 6 without gaps.
        case GL_LINES ... GL_LINE_STRIP:
            return {2, "unable to generate a line primitive because there are less than 2 vertices"};
        case GL_TRIANGLES ... GL_TRIANGLE_FAN:
            return {3, "unable to generate a triangle primitive because there are less than 3 vertices"};
        case GL_LINES_ADJACENCY:
        case GL_LINE_STRIP_ADJACENCY:
            return {4,
                    "unable to generate a line adjacency primitive because there are less than 4 vertices, 2 "
                    "for a line and 2 adjacent"};
        case GL_TRIANGLES_ADJACENCY:
        case GL_TRIANGLE_STRIP_ADJACENCY:
            return {
                6,
                "unable to generate a triangle adjacency primitive because there are less than 6 vertices, 3 "
                "for a triangle and 3 adjacent"};
        case GL_PATCHES:
            // The size of a patch is state that the application sets, so this minimum must be read
            // at each draw.
            return {api.patchVertices,
                    "unable to generate a patch primitive because there are less than the number of vertices "
                    "required for a patch"};
        default:
            return {};
    }
}

// The count of an indirect draw, which only the GPU will know.
constexpr GLsizei kEnough = 0x7FFFFFFF;

// Whether the draw can make a primitive. Too few vertices are no GL error.
bool CheckDrawCallsValidParams(UlxContext* context, GLenum mode, GLsizei count) {
    const Minimum minimum = MinimumOf(context->api, mode);
    // An unknown mode has to be caught first, since its minimum of 0 would let any count from 0 up
    // pass the next test.
    if (!minimum.message) {
        ULX_REPORT(InvalidEnum, "draw mode %d is unknown", mode);
    } else if (count < minimum.vertices) {
        context->ReportIgnoredCall("%s", minimum.message);
    }
    // For GL_TRIANGLES, count 2 is below 3 and the draw is dropped, while 3 goes ahead. Zero and
    // negative counts fail too, as long as a patch has at least one vertex; the callers rely on
    // that when they convert the count to unsigned.
    return minimum.message && count >= minimum.vertices;
}

UlxPrimType PrimTypeOf(const UlxContext* context, GLenum mode) {
    // The patch size goes along because GL_PATCHES alone doesn't say how many vertices make a
    // primitive.
    return UlxPrimTypeOf(mode, u32(context->api.patchVertices));
}

}  // namespace

void UlxContext::GlDrawArrays(GLenum mode, GLint first, GLsizei count) {
    GlDrawArraysInstanced(mode, first, count, 1);
}

void UlxContext::GlDrawArraysInstanced(GLenum mode, GLint first, GLsizei count, GLsizei instances) {
    // The mode and the count are checked first, so their reports appear even if the number of
    // instances is negative. A negative number must stop here, or it would become a huge unsigned
    // one below; zero is passed on.
    if (!CheckDrawCallsValidParams(this, mode, count) || instances < 0) return;
    UlxDraw::DrawArraysInstanced(this, PrimTypeOf(this, mode), first, u32(count), u32(instances));
}

void UlxContext::GlDrawElements(GLenum mode, GLsizei count, GLenum type, const void* indices) {
    GlDrawElementsInstancedBaseVertex(mode, count, type, indices, 1, 0);
}

void UlxContext::GlDrawElementsBaseVertex(GLenum mode, GLsizei count, GLenum type, const void* indices,
                                          GLint base) {
    GlDrawElementsInstancedBaseVertex(mode, count, type, indices, 1, base);
}

// The range is only a promise of the application. Where one is needed, the indices are scanned.
void UlxContext::GlDrawRangeElements(GLenum mode, GLuint, GLuint, GLsizei count, GLenum type,
                                     const void* indices) {
    GlDrawElements(mode, count, type, indices);
}

void UlxContext::GlDrawRangeElementsBaseVertex(GLenum mode, GLuint, GLuint, GLsizei count, GLenum type,
                                               const void* indices, GLint base) {
    GlDrawElementsBaseVertex(mode, count, type, indices, base);
}

void UlxContext::GlDrawElementsInstanced(GLenum mode, GLsizei count, GLenum type, const void* indices,
                                         GLsizei instances) {
    GlDrawElementsInstancedBaseVertex(mode, count, type, indices, instances, 0);
}

void UlxContext::GlDrawElementsInstancedBaseVertex(GLenum mode, GLsizei count, GLenum type,
                                                   const void* indices, GLsizei instances, GLint base) {
    // The direct indexed draw commands all end up here, so a new check for them belongs in this
    // place.
    if (!CheckDrawCallsValidParams(this, mode, count) || instances < 0) return;
    UlxDraw::DrawElementsInstanced(this, PrimTypeOf(this, mode), u32(count), UlxPixType(type), indices,
                                   u32(instances), base);
}

void UlxContext::GlDrawArraysIndirect(GLenum mode, const void* indirect) {
    // kEnough is the largest 32-bit signed value and so meets every minimum, which leaves an
    // unknown mode as the only reason to stop.
    if (!CheckDrawCallsValidParams(this, mode, kEnough)) return;
    UlxDraw::DrawArraysIndirect(this, PrimTypeOf(this, mode), indirect);
}

void UlxContext::GlDrawElementsIndirect(GLenum mode, GLenum type, const void* indirect) {
    if (!CheckDrawCallsValidParams(this, mode, kEnough)) return;
    UlxDraw::DrawElementsIndirect(this, PrimTypeOf(this, mode), UlxPixType(type), indirect);
}

void UlxContext::GlDispatchCompute(GLuint x, GLuint y, GLuint z) {
    // A zero in any dimension means no work groups at all, so 4 by 0 by 1 does nothing and raises
    // no error.
    if (x && y && z) UlxDraw::Dispatch(this, x, y, z);
}

void UlxContext::GlDispatchComputeIndirect(GLintptr offset) {
    // The group counts are in a buffer, so the test for zero that GlDispatchCompute() makes isn't
    // possible at this point.
    UlxDraw::DispatchIndirect(this, u64(offset));
}
