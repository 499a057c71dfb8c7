/*
 * Answers glGet queries without a context. Get looks a name up among the constants first and then
 * in the state that the object stores, and returns the integer, float and boolean forms together.
 * Each entry point copies out the form it was asked for, as many values as the answer's count
 * says. An unknown name has a count of 0, so the caller's memory stays untouched and no GL error
 * is recorded. The list of compressed formats goes around Get, because an answer holds at most
 * four values.
 */
#include <algorithm>
#include <iterator>

#include "ulx/entry/ulxdispatch.h"
#include "ulx/entry/ulxifdapi.h"
#include "ulx/util/ulxrounding.h"

// glGetIntegerv, glGetFloatv and glGetBooleanv.

namespace {
constexpr GLint kSize = 16384;  // of the largest texture, renderbuffer and viewport

// State that is never stored, and limits. The forms of an answer convert into each other.
constexpr struct {
    // This table is searched before the stored state, so a name listed here hides a case for it in
    // GetStored. To make a constant readable as state, its row has to go.
    GLenum name;
    // Number derives the three forms from it: 4 reads as 4, 4.0 and GL_TRUE, and 0 as 0, 0.0 and
    // GL_FALSE. A value that needs other forms belongs in kSpecial.
    GLint value;
} kFixed[] = {
    {GL_STENCIL_REF, 0},
    {GL_STENCIL_BACK_REF, 0},
    {GL_UNPACK_ROW_LENGTH, 0},
    {GL_UNPACK_SKIP_ROWS, 0},
    {GL_UNPACK_SKIP_PIXELS, 0},
    {GL_UNPACK_SKIP_IMAGES, 0},
    {GL_UNPACK_IMAGE_HEIGHT, 0},
    {GL_PACK_ROW_LENGTH, 0},
    {GL_PACK_SKIP_ROWS, 0},
    {GL_PACK_SKIP_PIXELS, 0},
    {GL_POLYGON_OFFSET_UNITS, 0},
    {GL_POLYGON_OFFSET_FACTOR, 0},
    {GL_POLYGON_OFFSET_FILL, 0},
    {GL_SAMPLE_ALPHA_TO_COVERAGE, 0},
    {GL_SAMPLE_COVERAGE_INVERT, 0},
    {GL_PRIMITIVE_RESTART_FIXED_INDEX, 0},
    {GL_BLIT_ROTATION_TOVN, 0},
    {GL_TEXTURE_BINDING_2D, 0},
    {GL_TEXTURE_BINDING_3D, 0},
    {GL_TEXTURE_BINDING_CUBE_MAP, 0},
    {GL_TEXTURE_BINDING_2D_ARRAY, 0},
    {GL_TEXTURE_BINDING_CUBE_MAP_ARRAY, 0},
    {GL_VERTEX_ARRAY_BINDING, 0},
    {GL_ARRAY_BUFFER_BINDING, 0},
    {GL_ELEMENT_ARRAY_BUFFER_BINDING, 0},
    {GL_PIXEL_PACK_BUFFER_BINDING, 0},
    {GL_PIXEL_UNPACK_BUFFER_BINDING, 0},
    {GL_COPY_READ_BUFFER_BINDING, 0},
    {GL_COPY_WRITE_BUFFER_BINDING, 0},
    {GL_SAMPLER_BINDING, 0},
    {GL_FRAMEBUFFER_BINDING, 0},
    {GL_READ_FRAMEBUFFER_BINDING, 0},
    {GL_RENDERBUFFER_BINDING, 0},
    {GL_TRANSFORM_FEEDBACK_BINDING, 0},
    {GL_UNIFORM_BUFFER_BINDING, 0},
    {GL_TRANSFORM_FEEDBACK_BUFFER_BINDING, 0},
    {GL_SHADER_STORAGE_BUFFER_BINDING, 0},
    {GL_UNIFORM_BUFFER_START, 0},
    {GL_UNIFORM_BUFFER_SIZE, 0},
    {GL_TRANSFORM_FEEDBACK_BUFFER_START, 0},
    {GL_TRANSFORM_FEEDBACK_BUFFER_SIZE, 0},
    {GL_SHADER_STORAGE_BUFFER_START, 0},
    {GL_SHADER_STORAGE_BUFFER_SIZE, 0},
    {GL_TRANSFORM_FEEDBACK_PAUSED, 0},
    {GL_TRANSFORM_FEEDBACK_ACTIVE, 0},
    {GL_NUM_SHADER_BINARY_FORMATS, 0},
    {GL_MAJOR_VERSION, 3},
    {GL_CULL_FACE_MODE, GL_BACK},
    {GL_FRONT_FACE, GL_CCW},
    {GL_STENCIL_BACK_FUNC, GL_ALWAYS},
    {GL_STENCIL_FAIL, GL_KEEP},
    {GL_STENCIL_PASS_DEPTH_FAIL, GL_KEEP},
    {GL_STENCIL_PASS_DEPTH_PASS, GL_KEEP},
    {GL_STENCIL_BACK_FAIL, GL_KEEP},
    {GL_STENCIL_BACK_PASS_DEPTH_FAIL, GL_KEEP},
    {GL_STENCIL_BACK_PASS_DEPTH_PASS, GL_KEEP},
    {GL_ACTIVE_TEXTURE, GL_TEXTURE0},
    {GL_GENERATE_MIPMAP_HINT, GL_DONT_CARE},
    {GL_FRAGMENT_SHADER_DERIVATIVE_HINT, GL_DONT_CARE},
    {GL_IMPLEMENTATION_COLOR_READ_TYPE, GL_UNSIGNED_BYTE},
    {GL_IMPLEMENTATION_COLOR_READ_FORMAT, GL_RGBA},
    {GL_SAMPLE_BUFFERS, 1},
    {GL_SAMPLE_COVERAGE_VALUE, 1},
    {GL_SHADER_COMPILER, 1},
    {GL_NUM_PROGRAM_BINARY_FORMATS, 1},
    {GL_PROGRAM_BINARY_FORMATS, GL_PROGRAM_BINARY_TOVN},
    {GL_UNPACK_ALIGNMENT, 4},
    {GL_PACK_ALIGNMENT, 4},
    {GL_SUBPIXEL_BITS, 4},
    {GL_SAMPLES, 4},
    {GL_MAX_SAMPLES, 4},
    {GL_MAX_COLOR_ATTACHMENTS, 4},
    {GL_MAX_TRANSFORM_FEEDBACK_SEPARATE_COMPONENTS, 4},
    {GL_MAX_TRANSFORM_FEEDBACK_SEPARATE_ATTRIBS, 4},
    {GL_MAX_VERTEX_SHADER_STORAGE_BLOCKS, 4},
    {GL_MAX_FRAGMENT_SHADER_STORAGE_BLOCKS, 4},
    {GL_RED_BITS, 8},
    {GL_GREEN_BITS, 8},
    {GL_BLUE_BITS, 8},
    {GL_ALPHA_BITS, 8},
    {GL_DEPTH_BITS, 8},
    {GL_STENCIL_BITS, 8},
    {GL_MAX_DRAW_BUFFERS, 8},
    {GL_MAX_PROGRAM_TEXEL_OFFSET, 7},
    {GL_MIN_PROGRAM_TEXEL_OFFSET, -8},
    {GL_MAX_VERTEX_UNIFORM_BLOCKS, 12},
    {GL_MAX_FRAGMENT_UNIFORM_BLOCKS, 12},
    {GL_MAX_TEXTURE_IMAGE_UNITS, 16},
    {GL_MAX_VERTEX_TEXTURE_IMAGE_UNITS, 16},
    {GL_MAX_COMBINED_UNIFORM_BLOCKS, 24},
    {GL_MAX_UNIFORM_BUFFER_BINDINGS, 24},
    {GL_MAX_COMBINED_SHADER_STORAGE_BLOCKS, 24},
    {GL_MAX_SHADER_STORAGE_BUFFER_BINDINGS, 24},
    {GL_MAX_VERTEX_ATTRIBS, 32},
    {GL_MAX_COMBINED_TEXTURE_IMAGE_UNITS, 32},
    {GL_MAX_VARYING_VECTORS, 32},
    {GL_MAX_VARYING_COMPONENTS, 128},
    {GL_MAX_TRANSFORM_FEEDBACK_INTERLEAVED_COMPONENTS, 128},
    {GL_MAX_VERTEX_OUTPUT_COMPONENTS, 133},
    {GL_MAX_FRAGMENT_INPUT_COMPONENTS, 135},
    {GL_MAX_FRAGMENT_UNIFORM_VECTORS, 224},
    {GL_MAX_VERTEX_UNIFORM_VECTORS, 256},
    {GL_MAX_FRAGMENT_UNIFORM_COMPONENTS, 896},
    {GL_MAX_VERTEX_UNIFORM_COMPONENTS, 1024},
    {GL_MAX_3D_TEXTURE_SIZE, 2048},
    {GL_MAX_ARRAY_TEXTURE_LAYERS, 2048},
    {GL_MAX_TEXTURE_SIZE, kSize},
    {GL_MAX_RENDERBUFFER_SIZE, kSize},
    {GL_MAX_CUBE_MAP_TEXTURE_SIZE, kSize},
    {GL_MAX_UNIFORM_BLOCK_SIZE, 65536},
    {GL_MAX_SHADER_STORAGE_BLOCK_SIZE, 65536},
    {GL_MAX_COMBINED_FRAGMENT_UNIFORM_COMPONENTS, 197504},
    {GL_MAX_COMBINED_VERTEX_UNIFORM_COMPONENTS, 197632},
    {GL_MAX_SERVER_WAIT_TIMEOUT, 1000000000},
    {GL_MAX_ELEMENTS_VERTICES, 2147483647},
    {GL_MAX_ELEMENTS_INDICES, 2147483647},
    {GL_MAX_ELEMENT_INDEX, 2147483647},
};

// Answers with more than one value, or whose forms don't match.
constexpr struct {
    GLenum name;
    // The order is count, integers, floats, booleans, and what a row leaves out is zero: {4}
    // stands for four zeros in each form. The stencil masks show why forms are spelled out: all
    // bits set is -1 as an integer, but as an unsigned number 4294967295, for which the nearest
    // float is 4294967296.
    UlxIfdAnswer answer;
} kSpecial[] = {
    {GL_MINOR_VERSION, {1, {0}, {0}, {GL_TRUE}}},
    {GL_NUM_EXTENSIONS, {1, {0}, {0}, {GL_TRUE}}},
    {GL_CURRENT_PROGRAM, {1, {0}, {0}, {GL_TRUE}}},
    {GL_LINE_WIDTH, {1, {0}, {1}, {GL_TRUE}}},
    {GL_STENCIL_VALUE_MASK, {1, {-1}, {4294967296.0f}, {GL_TRUE}}},
    {GL_STENCIL_WRITEMASK, {1, {-1}, {4294967296.0f}, {GL_TRUE}}},
    {GL_STENCIL_BACK_VALUE_MASK, {1, {-1}, {4294967296.0f}, {GL_TRUE}}},
    {GL_STENCIL_BACK_WRITEMASK, {1, {-1}, {4294967296.0f}, {GL_TRUE}}},
    {GL_SCISSOR_BOX, {4, {1, 1, 2048, 2048}, {0, 0, 2048, 2048}, {}}},
    {GL_COLOR_CLEAR_VALUE, {4}},
    {GL_BLEND_COLOR, {4}},
    {GL_BLIT_BLEND_COLOR_TOVN, {4}},
    {GL_UNIFORM_BUFFER_OFFSET_ALIGNMENT, {1, {4}, {4}, {GL_FALSE}}},
    {GL_SHADER_STORAGE_BUFFER_OFFSET_ALIGNMENT, {1, {4}, {4}, {GL_FALSE}}},
    {GL_MAX_TEXTURE_LOD_BIAS, {1, {31}, {31.99609375f}, {GL_TRUE}}},
    {GL_MAX_VIEWPORT_DIMS, {2, {kSize, kSize}, {kSize, kSize}, {GL_TRUE, GL_TRUE}}},
    {GL_ALIASED_LINE_WIDTH_RANGE, {2, {1, 8}, {1, 8}, {GL_TRUE, GL_TRUE}}},
    {GL_ALIASED_POINT_SIZE_RANGE, {2, {1, 1023}, {1, 1023}, {GL_FALSE, GL_TRUE}}},
};

// Ranges of compressed texture formats, first and last.
constexpr GLenum kCompressedFormats[][2] = {
    {GL_3DC_X_AMD, GL_3DC_XY_AMD},
    {GL_ATC_RGB_AMD, GL_ATC_RGBA_EXPLICIT_ALPHA_AMD},
    {GL_ATC_RGBA_INTERPOLATED_ALPHA_AMD, GL_ATC_RGBA_INTERPOLATED_ALPHA_AMD},
    {GL_ETC1_RGB8_OES, GL_ETC1_RGB8_OES},
    {GL_PALETTE4_RGB8_OES, GL_PALETTE8_RGB5_A1_OES},
    {GL_COMPRESSED_RGBA_ASTC_4x4, GL_COMPRESSED_RGBA_ASTC_12x12},
    {GL_COMPRESSED_SRGB8_ALPHA8_ASTC_4x4, GL_COMPRESSED_SRGB8_ALPHA8_ASTC_12x12},
    {GL_COMPRESSED_R11_EAC, GL_COMPRESSED_SRGB8_ALPHA8_ETC2_EAC},
};

// Both ends of a range belong to it, hence the 1: a row with the same format twice counts one, and
// ASTC 4x4 to 12x12 counts 14. An application sizes its array by this number, so it has to come
// from the same table that GetCompressedFormats walks.
constexpr GLint CompressedFormatCount() {
    GLint count = 0;
    for (const auto& range : kCompressedFormats) count += range[1] - range[0] + 1;
    return count;
}

// Writes CompressedFormatCount() values without knowing the size of the array; the caller must
// have made room for them. It serves integers and floats, and the enumerants are small enough for
// a float to hold them exactly.
template <class Number>
void GetCompressedFormats(Number* formats) {
    for (const auto& range : kCompressedFormats) {
        for (GLenum format = range[0]; format <= range[1]; ++format) *formats++ = format;
    }
}

// A float is exact up to 2^24 only: 2147483647, the limit for GL_MAX_ELEMENT_INDEX, reads as
// 2147483648 in that form.
UlxIfdAnswer Number(GLint value) {
    return {1, {value}, {GLfloat(value)}, {value != 0}};
}

// Stored enumerants count as true even while they are 0.
UlxIfdAnswer Enum(GLenum value) {
    return {1, {GLint(value)}, {GLfloat(value)}, {GL_TRUE}};
}

// Gives a pointer to the first row with the name, or null. The tables are plain arrays, so their
// iterators are pointers and can share a result type with nullptr.
template <class Table>
auto Find(const Table& table, GLenum name) {
    auto found =
        std::find_if(std::begin(table), std::end(table), [&](const auto& row) { return row.name == name; });
    return found == std::end(table) ? nullptr : found;
}
}  // namespace

UlxIfdAnswer UlxIfdApi::GetStored(GLenum name) const {
    // The eight enumerants are consecutive and match the eight elements of drawBuffers:
    // GL_DRAW_BUFFER0 + 3 reads element 3. Both bounds are needed to keep the index inside the
    // array.
    if (name >= GL_DRAW_BUFFER0 && name <= GL_DRAW_BUFFER7) return Enum(drawBuffers[name - GL_DRAW_BUFFER0]);
    switch (name) {
        // A capability added here must also be in the list of CapabilityBit, or it would read as
        // disabled whatever was set.
        case GL_BLEND:
        case GL_BLIT_BLEND_TOVN:
        case GL_CULL_FACE:
        case GL_DEPTH_TEST:
        case GL_DITHER:
        case GL_SAMPLE_COVERAGE:
        case GL_SCISSOR_TEST:
        case GL_STENCIL_TEST:
            return Number(IsEnabled(name));
        case GL_DEPTH_FUNC:
            return Enum(depthFunc);
        case GL_STENCIL_FUNC:
            return Enum(stencilFunc);
        case GL_READ_BUFFER:
            return Enum(readBuffer);
        case GL_BLEND_EQUATION_RGB:
            return Enum(blendEquations.rgb);
        case GL_BLEND_EQUATION_ALPHA:
            return Enum(blendEquations.alpha);
        case GL_BLIT_BLEND_EQUATION_RGB_TOVN:
            return Enum(blitBlendEquations.rgb);
        case GL_BLIT_BLEND_EQUATION_ALPHA_TOVN:
            return Enum(blitBlendEquations.alpha);
        // Factors go through Number, not Enum, because GL_ZERO is 0 and GL_ONE is 1: their boolean
        // forms are false and true.
        case GL_BLEND_SRC_RGB:
            return Number(blendFactors.srcRgb);
        case GL_BLEND_SRC_ALPHA:
            return Number(blendFactors.srcAlpha);
        case GL_BLEND_DST_RGB:
            return Number(blendFactors.dstRgb);
        case GL_BLEND_DST_ALPHA:
            return Number(blendFactors.dstAlpha);
        case GL_BLIT_BLEND_SRC_RGB_TOVN:
            return Number(blitBlendFactors.srcRgb);
        case GL_BLIT_BLEND_SRC_ALPHA_TOVN:
            return Number(blitBlendFactors.srcAlpha);
        case GL_BLIT_BLEND_DST_RGB_TOVN:
            return Number(blitBlendFactors.dstRgb);
        case GL_BLIT_BLEND_DST_ALPHA_TOVN:
            return Number(blitBlendFactors.dstAlpha);
        case GL_DEPTH_WRITEMASK:
            return {1, {depthMask}, {GLfloat(depthMask)}, {depthMask}};
        case GL_COLOR_WRITEMASK: {
            // The booleans are the stored mask itself; the two copies convert it for the other
            // forms. With only green masked off, the integers are 1, 0, 1, 1.
            UlxIfdAnswer answer = {.count = 4, .booleans = colorMask};
            std::copy(colorMask.begin(), colorMask.end(), answer.integers.begin());
            std::copy(colorMask.begin(), colorMask.end(), answer.floats.begin());
            return answer;
        }
        case GL_VIEWPORT: {
            // The booleans are constant and don't follow the stored values. They fit a viewport at
            // the origin with a size, such as the default 0, 0, 640, 480.
            UlxIfdAnswer answer = {4, viewport, {}, {GL_FALSE, GL_FALSE, GL_TRUE, GL_TRUE}};
            std::copy(viewport.begin(), viewport.end(), answer.floats.begin());
            return answer;
        }
        case GL_DEPTH_RANGE:
            // Here too the booleans are constant; they fit the default range from 0 to 1.
            return {2,
                    {UlxTruncate<GLint>(depthRange[0]), UlxTruncate<GLint>(depthRange[1])},
                    {depthRange[0], depthRange[1]},
                    {GL_FALSE, GL_TRUE}};
        case GL_DEPTH_CLEAR_VALUE:
            // The integer form maps 1.0 to the top of the integer range, so a depth of 0.5 becomes
            // 1073741824. The double constant keeps the product exact. For a depth of 1 it is
            // 2147483648, one more than a GLint holds; a plain cast would be undefined there, so
            // the result rests on UlxTruncate.
            return {1, {UlxTruncate<GLint>(clearDepth * 2147483648.0)}, {clearDepth}, {GL_TRUE}};
        case GL_STENCIL_CLEAR_VALUE:
            return {1, {clearStencil}, {GLfloat(clearStencil)}, {GL_FALSE}};
        case GL_ALPHA_TEST_FUNC_TOVN:
            // True for every function but GL_ALWAYS, thus also for the 0 that an object holds
            // before SetDefaults.
            return {1, {GLint(alphaFunc)}, {GLfloat(alphaFunc)}, {alphaFunc != GL_ALWAYS}};
        case GL_ALPHA_TEST_REF_TOVN:
            // The boolean comes from the float, so a reference of 0.25 counts as true.
            return {1, {UlxTruncate<GLint>(alphaRef)}, {alphaRef}, {alphaRef != 0}};
        default:
            // A count of 0 marks the name as unknown; the entry points then copy nothing.
            return {};
    }
}

// The order matters: constants win over stored state. The number of compressed formats is
// computed, so that it follows its table instead of needing a row of its own.
UlxIfdAnswer UlxIfdApi::Get(GLenum name) const {
    if (name == GL_NUM_COMPRESSED_TEXTURE_FORMATS) return Number(CompressedFormatCount());
    if (auto row = Find(kFixed, name)) return Number(row->value);
    if (auto row = Find(kSpecial, name)) return row->answer;
    return GetStored(name);
}

// The caller's array must have room for the whole answer: four values for GL_VIEWPORT, two for
// GL_DEPTH_RANGE, one for most limits.
void UlxIfdApi::GlGetIntegerv(UlxDispatch* dispatch, GLenum name, GLint* values) {
    if (!values) return;
    // Has to come before Get, which doesn't know this name and would leave the array unwritten.
    if (name == GL_COMPRESSED_TEXTURE_FORMATS) return GetCompressedFormats(values);
    UlxIfdAnswer answer = dispatch->ifdApi->Get(name);
    std::copy_n(answer.integers.begin(), answer.count, values);
}
void UlxIfdApi::GlGetFloatv(UlxDispatch* dispatch, GLenum name, GLfloat* values) {
    if (!values) return;
    if (name == GL_COMPRESSED_TEXTURE_FORMATS) return GetCompressedFormats(values);
    // Without this line the row in kFixed would answer 24.
    if (name == GL_MAX_SHADER_STORAGE_BUFFER_BINDINGS) return;  // has no such form
    UlxIfdAnswer answer = dispatch->ifdApi->Get(name);
    std::copy_n(answer.floats.begin(), answer.count, values);
}
void UlxIfdApi::GlGetBooleanv(UlxDispatch* dispatch, GLenum name, GLboolean* values) {
    if (!values) return;
    // Unlike the other two forms, this one writes a single value and not one for each format.
    if (name == GL_COMPRESSED_TEXTURE_FORMATS) {
        *values = GL_TRUE;
        return;
    }
    UlxIfdAnswer answer = dispatch->ifdApi->Get(name);
    std::copy_n(answer.booleans.begin(), answer.count, values);
}
