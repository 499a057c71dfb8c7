/*
 * Answers the questions that logging a call raises: which groups the call belongs to, how many
 * bytes or values lie behind its pointers, and what is bound at the moment. The groups are worked
 * out at compile time from the tables of commands, while sizes and counts come from the arguments
 * and often from the state of the dispatch's context. Memory of the application is read through
 * UlxLogAppMemory. Arguments may be invalid, as GL may yet refuse the call, so names that aren't
 * known mostly give a count of 0.
 */
#include "log/capture/ulxlogutils.h"

#include <algorithm>

#include "log/capture/ulxlogappmemory.h"
#include "log/capture/ulxlogform.h"
#include "ulx/command/programchecks.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxstatequery.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/entry/ulxdispatch.h"
#include "ulx/format/ulxclientformat.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxvertexdata.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/util/ulxrounding.h"

namespace UlxLogUtils {
namespace {

constexpr GLenum kSingleValueNames[] = {
#include "log/capture/ulxlogsinglevalues.def"
};
// GetCountForEnum searches this list by halves, so an entry out of order could be missed; this
// stops the build instead.
static_assert(std::ranges::is_sorted(kSingleValueNames));

u32 GetInteger(const UlxDispatch* dispatch, GLenum name) {
    // Stays 0 if the query writes nothing.
    i32 value = 0;
    UlxStateQuery::GetApiState(dispatch->context, name, &value, UlxGetType::Integer);
    return u32(value);
}

// For the pixels of a 2D command the caller clears what the storage says of images.
PixelArraySize GetPixelArraySize(const UlxPixelStore& store, i32 width, i32 height, i32 depth,
                                 u32 pixelSize) {
    // As in GL, a row length or image height of 0 means that of the command itself.
    const u32 rowLength = u32(store.rowLength ? store.rowLength : width);
    const u32 rows = u32(store.imageHeight ? store.imageHeight : height);
    const u64 rowSize = UlxAlignUp<u64>(u64(pixelSize) * rowLength, std::max(store.alignment, 1));
    // Ignores the skips and counts the padding of the last row too.
    const i32 wholeImages = i32(rowSize * rows * u32(depth));
    // There are no pixels to touch, and the sums below would go wrong with a height or depth of 0.
    if (width < 1 || height < 1 || depth < 1) return {wholeImages, 0};

    // The index of the last row touched, counted from the pointer. The bytes end with its last
    // pixel, without padding. For 3 by 2 pixels of 3 bytes and an alignment of 4, a row takes 12
    // bytes: whole images make 24, but only 12 + 9 = 21 are touched. With one row skipped it is 24
    // + 9 = 33, which then serves as both results.
    const u64 lastRow = (u64(store.skipImages) + depth - 1) * rows + store.skipRows + height - 1;
    const u64 given = lastRow * rowSize + (u64(store.skipPixels) + width) * pixelSize;
    return {std::max<i64>(wholeImages, i64(given)), given};
}

// Works on a copy, so the context's own storage state stays as it is.
UlxPixelStore WithoutImages(UlxPixelStore store) {
    store.imageHeight = store.skipImages = 0;
    return store;
}

template <class Attribute>
u32 CountAttributes(const Attribute* list) {
    if (!list) return 0;
    // Goes by pairs, so a value that happens to equal EGL_NONE doesn't end the list. The
    // terminator is counted: two pairs and EGL_NONE make 5.
    for (u32 count = 0;; count += 2) {
        Attribute name;
        // The list is the application's and may lack its end; when a name can't be read, the count
        // stops at the pairs before it.
        if (UlxLogAppMemory::Copy(&name, list + count, sizeof name) != sizeof name) return count;
        if (name == EGL_NONE) return count + 1;
    }
}

// Shares one word with the traits of a form, so none of those may use the top bit.
constexpr u32 kPixels = 1u << 31;

// The traits of a row, and kPixels if there are any behind the command's pointer.
constexpr u32 GroupsOf(const UlxLogForms::Form& form) {
    u32 groups = form.traits;
    for (const auto& [kind, direction, count] : form.parameters) {
        // Besides pixels only indices come from the application's memory or a buffer.
        const bool isIndices = count.rule == UlxLogForms::Count::Rule::Indices;
        if (kind == UlxLogForms::UInt8ArrayVariant && !isIndices) groups |= kPixels;
    }
    return groups;
}

// Expands the tables into one case for each command. The constexpr variable has the form evaluated
// by the compiler, so that a call costs only the switch. Calls outside the tables belong to no
// group.
u32 GroupsOf(UlxLogCall call) {
    using namespace UlxLogForms;
    switch (call) {
#define GROUPS_CASE(name, ...)                                                 \
    case UlxLogCall::name: {                                                   \
        constexpr u32 kGroups = GroupsOf(Form(UlxLogCall::name, __VA_ARGS__)); \
        return kGroups;                                                        \
    }
#define GL_CAPTURE(name, number, ...) GROUPS_CASE(Gl##name, __VA_ARGS__)
#include "log/capture/glcapture.def"
#define EGL_CAPTURE(name, number, ...) GROUPS_CASE(Egl##name, __VA_ARGS__)
#include "log/capture/eglcapture.def"
#undef GROUPS_CASE
        default:
            return 0;
    }
}

}  // namespace

// --- Groups

bool IsFrameDelim(u32 mask, UlxLogCall call) {
    // The mask picks which of the frame delimiters count for the caller; its other bits have no
    // effect.
    return GroupsOf(call) & mask & UlxLogForms::kFrameDelimiters;
}

bool IsDrawDelim(UlxLogCall call) {
    return GroupsOf(call) & UlxLogForms::Draw;
}

bool IsDataOutputFunc(UlxLogCall call) {
    return GroupsOf(call) & UlxLogForms::Bulk;
}

bool IsTextureDataFunc(UlxLogCall call) {
    return GroupsOf(call) & kPixels;
}

// --- Sizes

u32 GetTypeSize(GLenum type) {
    switch (type) {
        case GL_BOOL:
            return 1;
        case GL_FLOAT_32_UNSIGNED_INT_24_8_REV:
            // A 32-bit float and a second 32-bit word that holds the stencil.
            return 8;
        // Known as types of pixels only.
        case GLenum(UlxPixType::UNSIGNED_SHORT_1_5_5_5):
        case GL_UNSIGNED_INT_10_10_10_2_OES:
        case GL_INT_10_10_10_2_OES:
            return 0;
        default:
            return UlxInfoOfClientType(UlxPixType(type)).bytes;
    }
}

i32 GetArraySizeForType(i32 count, GLenum type) {
    // Multiplies as unsigned, where an overflow wraps and isn't undefined. A type of unknown size
    // gives 0.
    return i32(u32(count) * GetTypeSize(type));
}

u32 GetPixelSize(GLenum format, GLenum type) {
    const UlxClientTypeInfo element = UlxInfoOfClientType(UlxPixType(type));
    // A packed type holds all components of a pixel in one element, so the format doesn't matter:
    // GL_UNSIGNED_SHORT_5_6_5 takes 2 bytes for GL_RGB. GL_RGB with GL_UNSIGNED_BYTE takes 3 times
    // 1.
    const bool packed = element.components > 1;
    return element.bytes * (packed ? 1 : UlxComponentsOfClientFormat(UlxPixFormat(format)));
}

u32 GetVertexAttribSize(const UlxDispatch* dispatch, u32 index) {
    // The index is checked since it comes from the call and may lie beyond the array; then the
    // size is 0.
    return index < kUlxVertexAttribs ? dispatch->context->api.vertexArray->attributes[index].elementSize : 0;
}

PixelArraySize GetPixelArraySize2dPack(const UlxDispatch* dispatch, i32 width, i32 height, GLenum format,
                                       GLenum type) {
    // Pixels that GL writes follow the pack state, those that it reads the unpack state.
    return GetPixelArraySize(WithoutImages(dispatch->context->api.pack), width, height, 1,
                             GetPixelSize(format, type));
}

PixelArraySize GetPixelArraySize2dUnpack(const UlxDispatch* dispatch, i32 width, i32 height, GLenum format,
                                         GLenum type) {
    return GetPixelArraySize(WithoutImages(dispatch->context->api.unpack), width, height, 1,
                             GetPixelSize(format, type));
}

PixelArraySize GetPixelArraySize3dUnpack(const UlxDispatch* dispatch, i32 width, i32 height, i32 depth,
                                         GLenum format, GLenum type) {
    return GetPixelArraySize(dispatch->context->api.unpack, width, height, depth, GetPixelSize(format, type));
}

// --- Counts of values

u32 GetCountForEnum(const UlxDispatch* dispatch, GLenum name) {
    constexpr GLenum kGlFogColor = 0x0B66;
    switch (name) {
        case GL_PRIMITIVE_BOUNDING_BOX:
            return 8;
        case kGlFogColor:
        case GL_VIEWPORT:
        case GL_SCISSOR_BOX:
        case GL_COLOR_CLEAR_VALUE:
        case GL_COLOR_WRITEMASK:
        case GL_TEXTURE_BORDER_COLOR:
        case GL_BLEND_COLOR:
        case GL_CURRENT_VERTEX_ATTRIB:
            return 4;
        case GL_COMPUTE_WORK_GROUP_SIZE:
            return 3;
        case GL_DEPTH_RANGE:
        case GL_MAX_VIEWPORT_DIMS:
        case GL_ALIASED_POINT_SIZE_RANGE:
        case GL_ALIASED_LINE_WIDTH_RANGE:
        case GL_SAMPLE_POSITION:
            return 2;
        case GL_COMPRESSED_TEXTURE_FORMATS:
            // The length of this list depends on the driver, so it is asked for.
            return GetInteger(dispatch, GL_NUM_COMPRESSED_TEXTURE_FORMATS);
        default:
            // A name in neither list counts as 0 values, so nothing is read for it.
            return std::ranges::binary_search(kSingleValueNames, name) ? 1 : 0;
    }
}

u32 GetActiveUniformBlockCountForEnum(const UlxDispatch* dispatch, GLuint name, u32 block, GLenum property) {
    // Only the list of indices varies in length; the other properties of a block have one value.
    if (property != GL_UNIFORM_BLOCK_ACTIVE_UNIFORM_INDICES) {
        return UlxProgram::IsUniformBlockProperty(property) ? 1 : 0;
    }
    UlxContext* context = dispatch->context;
    UlxRef<UlxProgram> program = AcquireProgram(context, name);
    if (!program) return 0;
    // The range check and the query after it must see the same link. A new link in between could
    // leave the block index out of range.
    const UlxNamespaceLock noNewLink(*context->shareGroup->programs);
    if (block >= u32(program->GetProgramInterface(context, GL_UNIFORM_BLOCK, GL_ACTIVE_RESOURCES))) return 0;
    return u32(program->GetProgramResource(context, GL_UNIFORM_BLOCK, block, GL_NUM_ACTIVE_VARIABLES));
}

u32 GetInternalformatCountForEnum(const UlxDispatch* dispatch, GLenum internalFormat, u32 bufSize,
                                  GLenum name) {
    if (name != GL_SAMPLES) return name == GL_NUM_SAMPLE_COUNTS ? 1 : 0;
    const UlxFormat format = {.internalFormat = UlxInternalFormat(internalFormat)};
    // No more than the application's buffer has room for: with 3 sample counts supported and a
    // bufSize of 2 it is 2.
    return std::min(bufSize,
                    dispatch->context->device->formatUtils->GetMsaaSamplesSupported(&format, 0, nullptr));
}

u32 GetPerfMonitorCounterInfoCountForEnum(const UlxDispatch* dispatch, GLenum name) {
    // Counts bytes and not values, because the command returns untyped data. The range is a
    // minimum and a maximum, so it takes 16 bytes with 64-bit counters and 8 otherwise.
    if (name != GL_COUNTER_RANGE_AMD) return name == GL_COUNTER_TYPE_AMD ? sizeof(GLenum) : 0;
    return 2 * (dispatch->context->HwIsPerCounterTypeUint64() ? sizeof(u64) : sizeof(u32));
}

u32 GetClearValueCount(GLenum buffer) {
    // Depth and stencil are cleared with a single value, a colour with four.
    return buffer == GL_COLOR ? 4 : 1;
}

u32 GetUniformCount(const UlxDispatch* dispatch, GLuint name, i32 location) {
    UlxContext* context = dispatch->context;
    // Holding the reference keeps the symbols alive while they are read, even if the program is
    // linked again.
    const UlxRef<UlxLinkedProgram> program = AcquireLinkedProgram(context, name);
    if (!program) return 0;
    const UlxUniformBlockSymbolTable& uniforms = program->result->symbols.uniforms;
    // The cast turns location -1 into 0xFFFFFFFF, which fails the range check as well. An entry
    // without a name is a location that no uniform has.
    if (u32(location) >= uniforms.count || !uniforms[u32(location)].name) return 0;
    return uniforms[u32(location)].shape.Values();
}

UniformParameters GetUniformParameters(GLenum type) {
    const UlxTypeShape shape = UlxShapeOf(type);
    // Types without a shape of their own count as one value: GL_FIXED as itself, the rest as an
    // integer.
    if (shape.Values() == 0) return {1, GLenum(type == GL_FIXED ? GL_FIXED : GL_INT), 4};
    // Bases other than float and unsigned go as GL_INT, booleans among them. GL_FLOAT_VEC3 gives
    // {3, GL_FLOAT, 4}.
    const GLenum baseType = shape.base == UlxBaseType::Float  ? GL_FLOAT
                            : shape.base == UlxBaseType::UInt ? GL_UNSIGNED_INT
                                                              : GL_INT;
    return {shape.Values(), baseType, 4};
}

// --- Texts and lists

u32 GetStrlen(const char* text) {
    return UlxLogAppMemory::Strlen(text);
}

u32 GetLenOrStrlen(i32 length, const char* text) {
    // A length of 0 also means a terminated text here, unlike in JormSources::CopyShaderSource,
    // where only a negative one does.
    return length > 0 ? u32(length) : GetStrlen(text);
}

u32 GetEglAttribListCount(const EGLint* list) {
    return CountAttributes(list);
}

u32 GetEglAttribList64Count(const EGLAttribKHR* list) {
    return CountAttributes(list);
}

i32 GetEglDamageRectListCount(i32 rectangles) {
    // A rectangle is four integers, so 3 rectangles give 12. Counts below 1 give an empty list.
    return rectangles < 1 ? 0 : i32(4 * u32(rectangles));
}

// --- Bindings

UlxLogPtrParamVariant GetPtrParamVariant(const UlxDispatch* dispatch, UlxBufferTargetName target) {
    // With a buffer bound to the target, GL takes the pointer argument as an offset into it, and
    // it must not be read as an address.
    return dispatch->context->api.Buffer(target) ? UlxLogPtrParamVariant::BufferOffset
                                                 : UlxLogPtrParamVariant::ClientMemory;
}

GLenum GetBufferBindingTarget(GLenum target) {
    switch (target) {
// The operand of ## isn't expanded first, so GL_ARRAY_BUFFER becomes GL_ARRAY_BUFFER_BINDING
// although it is a macro itself. That works only with the literal name of a target.
#define ULX_BINDING_CASE(buffer) \
    case buffer:                 \
        return buffer##_BINDING
        ULX_BINDING_CASE(GL_ARRAY_BUFFER);
        ULX_BINDING_CASE(GL_ELEMENT_ARRAY_BUFFER);
        ULX_BINDING_CASE(GL_PIXEL_PACK_BUFFER);
        ULX_BINDING_CASE(GL_PIXEL_UNPACK_BUFFER);
        ULX_BINDING_CASE(GL_UNIFORM_BUFFER);
        ULX_BINDING_CASE(GL_TEXTURE_BUFFER);
        ULX_BINDING_CASE(GL_TRANSFORM_FEEDBACK_BUFFER);
        ULX_BINDING_CASE(GL_COPY_READ_BUFFER);
        ULX_BINDING_CASE(GL_COPY_WRITE_BUFFER);
        ULX_BINDING_CASE(GL_DRAW_INDIRECT_BUFFER);
        ULX_BINDING_CASE(GL_SHADER_STORAGE_BUFFER);
        ULX_BINDING_CASE(GL_DISPATCH_INDIRECT_BUFFER);
        ULX_BINDING_CASE(GL_ATOMIC_COUNTER_BUFFER);
#undef ULX_BINDING_CASE
        default:
            return 0;
    }
}

GLenum GetTextureBindingTarget(GLenum target) {
    switch (target) {
        case GL_TEXTURE_2D:
            return GL_TEXTURE_BINDING_2D;
        case GL_TEXTURE_3D:
            return GL_TEXTURE_BINDING_3D;
        case GL_TEXTURE_CUBE_MAP:
        // Image commands name a single face, but the binding is that of the whole cube map. The
        // six faces have consecutive values.
        case GL_TEXTURE_CUBE_MAP_POSITIVE_X ... GL_TEXTURE_CUBE_MAP_NEGATIVE_Z:
            return GL_TEXTURE_BINDING_CUBE_MAP;
        case GL_TEXTURE_2D_ARRAY:
            return GL_TEXTURE_BINDING_2D_ARRAY;
        case GL_TEXTURE_BUFFER:
            return GL_TEXTURE_BINDING_BUFFER;
        case GL_TEXTURE_EXTERNAL_OES:
            return GL_TEXTURE_BINDING_EXTERNAL_OES;
        case GL_TEXTURE_CUBE_MAP_ARRAY:
            return GL_TEXTURE_BINDING_CUBE_MAP_ARRAY;
        case GL_TEXTURE_2D_MULTISAMPLE:
            return GL_TEXTURE_BINDING_2D_MULTISAMPLE;
        case GL_TEXTURE_2D_MULTISAMPLE_ARRAY:
            return GL_TEXTURE_BINDING_2D_MULTISAMPLE_ARRAY;
        default:
            return 0;
    }
}

GLuint GetBindTextureID(const UlxDispatch* dispatch, GLenum target) {
    const GLenum binding = GetTextureBindingTarget(target);
    // The query concerns the active texture unit. A target without a binding isn't queried and
    // gives 0, the same as when no texture is bound.
    return binding ? GetInteger(dispatch, binding) : 0;
}

u32 CountRefusedCalls(const UlxDispatch* dispatch) {
    // Only the difference between two readings matters. Without a context both are 0, so the
    // caller sees no refusal.
    return dispatch && dispatch->context ? dispatch->context->refusedCalls : 0;
}

}  // namespace UlxLogUtils
