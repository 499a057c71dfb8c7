/*
 * Answers state queries from the rows of ulxstate.def, which each function here expands into a
 * switch of its own. In GetApiState a row's expression is computed in place and handed to an
 * Answer, which derives the source type from the C++ type and lets ConvertApiState write the
 * result. The expressions may use the helpers of this file and the locals `context`, `api`, `s`
 * and `i`, so renaming one of these can break rows. IndexOf and IndexCount tell what an index
 * counts and how far it goes, and GetApiState asks both before it evaluates an indexed row.
 */
#include "ulx/context/ulxstatequery.h"

#include <algorithm>
#include <array>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxobjectqueries.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/egl/eglconfig.h"
#include "ulx/egl/eglsurface.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxframebuffer.h"
#include "ulx/object/ulxgenericattributes.h"
#include "ulx/object/ulxrenderbuffer.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/object/ulxtransformfeedback.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/util/ulxrounding.h"

namespace {

// ---- The forms of a value ----

// Colours and depths, which integers show on their whole range.
template <class Array>
struct Normalized {
    Array values;
};
// Lets a row wrap an array without spelling out its type.
template <class Array>
Normalized(Array) -> Normalized<Array>;

// For state whose length is known at run time only. Entries from `count` on are not set.
struct FormatList {
    std::array<GLenum, 128> formats;
    u32 count;
};

// Whatever isn't named here counts as a 32-bit integer, GLenum and u32 included.
template <class T>
constexpr UlxGetType kTypeOf = std::is_same_v<T, bool>    ? UlxGetType::Boolean
                               : std::is_same_v<T, u8>    ? UlxGetType::UnsignedByte
                               : std::is_same_v<T, float> ? UlxGetType::Float
                               : std::is_same_v<T, i64>   ? UlxGetType::Integer64
                                                          : UlxGetType::Integer;

// The application's array.
struct Answer {
    void* to;
    UlxGetType type;

    template <class T>
    void Write(const T* values, std::size_t count, UlxStateMeaning meaning = UlxStateMeaning::Number) const {
        // A double or a u64 would fall under Integer too and be read with the wrong stride. This
        // stops the build instead.
        static_assert(kTypeOf<T> != UlxGetType::Integer || sizeof(T) == sizeof(i32));
        ConvertApiState(values, u32(count), kTypeOf<T>, meaning, type, to);
    }
    // Takes single values. The overloads below are more specialised, so arrays, wrapped colours
    // and lists go to them.
    template <class T>
    void operator()(const T& value) const {
        Write(&value, 1);
    }
    template <class T, std::size_t kCount>
    void operator()(const std::array<T, kCount>& values) const {
        Write(values.data(), kCount);
    }
    template <class Array>
    void operator()(const Normalized<Array>& value) const {
        Write(value.values.data(), value.values.size(), UlxStateMeaning::Normalized);
    }
    void operator()(const FormatList& list) const { Write(list.formats.data(), list.count); }
    void operator()(const UlxVertexGenericAttribute& current) const {
        // The same 16 bytes hold integers or floats, depending on the type that was last set.
        if (current.type != UlxPixType::FLOAT) return (*this)(current.value);
        (*this)(std::bit_cast<std::array<float, 4>>(current.value));
    }
};

// ---- What the rows compute with ----

using UlxObjectQueries::GetGlObjectName;

u32 BufferName(const UlxApiState& api, UlxBufferTargetName target) {
    return GetGlObjectName(api.Buffer(target));
}

const UlxTextureObject* Texture(const UlxApiState& api, UlxDimensionType dimension) {
    return api.textureUnits[api.activeTextureUnit].textures[u32(dimension)];
}

i64 BufferRangeSize(const UlxTextureObject& texture) {
    // A texture on the whole buffer has no size of its own: it follows the store, even when that
    // is replaced by one of another size. A range keeps the size it was given.
    return !texture.buffer ? 0 : texture.bufferWhole ? texture.buffer->store.size : i64(texture.bufferSize);
}

const UlxVertexBufferBinding& BindingOf(const UlxApiState& api, u32 attribute) {
    // Goes from the attribute to its binding by index: attribute 5 with binding 2 gives
    // bindings[2]. Several attributes may share one.
    return api.vertexArray->bindings[api.vertexArray->attributes[attribute].binding];
}

bool IsNormalized(const UlxVertexAttribute& attribute) {
    // Derived from the pixel format of the attribute, so it can't disagree with it.
    return UlxPixelInfo(attribute.format.pixelFormat).IsNormalized();
}

std::array<i32, 4> Extent(const UlxWindowBox& box) {
    // The box holds edges, while GL wants an origin and a size: left 10, bottom 20, right 110, top
    // 70 give 10, 20, 100, 50.
    return {box.left, box.bottom, box.right - box.left, box.top - box.bottom};
}

std::array<bool, 4> Channels(u32 mask) {
    // Bit 0 is the first channel: a mask of 5 gives true, false, true, false.
    return {bool(mask & 1), bool(mask & 2), bool(mask & 4), bool(mask & 8)};
}

GLenum ColorBufferName(const UlxFramebufferObject& framebuffer, u32 attachment) {
    // Attachment 2 of an application's framebuffer gives GL_COLOR_ATTACHMENT2. The colour buffer
    // of the default one has a name of its own.
    return framebuffer.IsDefault() && attachment == 0 ? GL_BACK : GL_COLOR_ATTACHMENT0 + attachment;
}

GLenum ReadBuffer(const UlxFramebufferObject& framebuffer) {
    // readBuffer is an index and can't say "none" here, so ReadAttachment is asked first.
    return framebuffer.ReadAttachment() ? ColorBufferName(framebuffer, framebuffer.readBuffer) : GL_NONE;
}

GLenum DrawBuffer(const UlxFramebufferObject& framebuffer, u32 index) {
    // A mask with one bit per draw buffer; the shift binds before the `&`. With 0b101, index 2 is
    // on and index 1 gives GL_NONE.
    return framebuffer.drawBuffers >> index & 1 ? ColorBufferName(framebuffer, index) : GL_NONE;
}

// What is asked of the default framebuffer is answered from the surface's config, so that a query acquires no
// back buffer.
u32 Samples(const UlxContext* context) {
    UlxFramebufferObject& framebuffer = *context->api.drawFramebuffer;
    framebuffer.UpdateAttachmentResources();
    if (!framebuffer.IsDefault()) return framebuffer.GetGlSamples();
    return context->drawSurface ? context->drawSurface->Config().samples : 0;
}

// Without an image the format has no pixel format.
UlxFormat FormatOf(UlxFramebufferObject& framebuffer, const EglSurface* surface, u32 point) {
    if (!framebuffer.IsDefault()) {
        // Attachments may have changed since their resources were last worked out, so this comes
        // before the look at the image.
        framebuffer.UpdateAttachmentResources();
        const UlxSubResource* image = framebuffer.attachments[point].SubResource();
        return image ? image->format : UlxFormat();
    }
    // A context may be current without a surface. The empty format then makes Bits answer 0.
    if (!surface) return {};
    const EglConfig& config = surface->Config();
    const auto type = UlxFramebufferAttachmentType(point);
    const _ZEBPIXELFORMAT format = type == UlxFramebufferAttachmentType::Depth     ? config.depthFormat
                                   : type == UlxFramebufferAttachmentType::Stencil ? config.stencilFormat
                                                                                   : config.colorFormat;
    // The config knows the pixel format alone, so both internal formats are derived from it.
    const UlxInternalFormat internalFormat = UlxFormatUtils::ZebPixFormatToUlxInternalFormat(format);
    return {internalFormat, internalFormat, format};
}

// `component` is the parameter by which a texture tells the size.
u32 Bits(const UlxContext* context, GLenum component) {
    // Any other component, such as GL_TEXTURE_RED_SIZE, asks for the first colour attachment.
    const auto point = component == GL_TEXTURE_DEPTH_SIZE     ? UlxFramebufferAttachmentType::Depth
                       : component == GL_TEXTURE_STENCIL_SIZE ? UlxFramebufferAttachmentType::Stencil
                                                              : UlxFramebufferAttachmentType::Color0;
    // An image with nothing but its format set is enough for the size query, so the default
    // framebuffer needs no real one.
    const UlxSubResource image = {
        .format = FormatOf(*context->api.drawFramebuffer, context->drawSurface, u32(point))};
    return image.format.pixelFormat ? u32(UlxObjectQueries::GetSubResourceInfo(&image, component)) : 0;
}

i32 ClampedReference(const UlxContext* context, const UlxStencilFace& face) {
    const u32 bits = Bits(context, GL_TEXTURE_STENCIL_SIZE);
    // With 8 stencil bits the range is 0 to 255, so a reference of 300 reads as 255 and -1 as 0.
    // Without a stencil buffer there is no range, and the reference is told as it was set.
    return bits ? std::clamp(face.reference, 0, (1 << bits) - 1) : face.reference;
}

template <class Enum>
u32 ReadLayout(const UlxContext* context, Enum (*layoutOf)(const UlxFormat*)) {
    UlxFramebufferObject& framebuffer = *context->api.readFramebuffer;
    // Without a read attachment the first colour point is asked, so that readBuffer isn't used as
    // an index.
    const UlxFormat format = FormatOf(framebuffer, context->readSurface,
                                      framebuffer.ReadAttachment() ? framebuffer.readBuffer : 0);
    return u32(layoutOf(&format));
}

u32 ContextFlags(const UlxContext* context) {
    return (context->khrDebug.output ? GL_CONTEXT_FLAG_DEBUG_BIT : 0) |
           (context->traits.robustAccess ? GL_CONTEXT_FLAG_ROBUST_ACCESS_BIT : 0) |
           (context->traits.protectedContent ? GL_CONTEXT_FLAG_PROTECTED_CONTENT_BIT_EXT : 0);
}

u32 NextMessageLength(const UlxKhrDebug& debug) {
    // An empty log has no next message, and answers 0.
    return debug.OldestMessage() ? debug.OldestMessage()->length : 0;
}

FormatList CompressedFormats(const UlxContext* context) {
    u32 count;
    const UlxInternalFormat* formats = context->device->formatUtils->HwSupportedCompressedFormats(&count);
    FormatList list;
    // The array above is left uninitialised, and this count marks what is valid in it.
    list.count = 0;
    // The filter below can only shorten the list, so checking the unfiltered count covers the
    // writes in the loop.
    ULX_ASSERT(count <= list.formats.size());
    for (UlxInternalFormat format : std::span(formats, count)) {
        if (UlxFormatUtils::IsGlCompressedFormat(context->settings, format))
            list.formats[list.count++] = u32(format);
    }
    return list;
}

// In nanoseconds; 0 when the kernel gives no answer.
i64 GpuTime(const UlxDevice* device) {
    // The result of the read isn't looked at. This start value is what makes an unanswered one
    // come out as 0.
    u64 ticks = 0;
    device->pvn.perfCounterRead(device->pvnDevice, kPvnAlwaysOnGroup, 0, &ticks);
    return i64(UlxGpuTicksToNanoseconds(ticks & kUlxGpuTickMask));
}

}  // namespace

void UlxStateQuery::GetApiState(UlxContext* context, GLenum name, void* values, UlxGetType type, u32 index) {
    const UlxApiState& api = context->api;
    const UlxSettings& s = *context->settings;
    const Answer answer = {values, type};

    // With an index, the name's indexed form goes first. A name without one gets None, and is
    // answered below with its plain value, whatever the index.
    if (const UlxStateIndex counted = index == kNoIndex ? UlxStateIndex::None : IndexOf(name);
        counted != UlxStateIndex::None) {
        // Has to come before the rows, which use the index on arrays unchecked.
        if (index >= IndexCount(context, counted)) return;
        const u32 i = index;
        switch (name) {
// What follows the index kind in a row is taken whole, so its expression may contain commas.
#define STATE_INDEXED(name, index, ...) \
    case name:                          \
        return answer(__VA_ARGS__);
#include "ulx/context/ulxstate.def"
        }
    }

    // A row without an index may use `i` as well, and then tells the first element.
    constexpr u32 i = 0;
    switch (name) {
#define STATE(name, ...) \
    case name:           \
        return answer(__VA_ARGS__);
// These rows are answered here, but IsStateName doesn't accept their names.
#define STATE_UNLISTED STATE
#include "ulx/context/ulxstate.def"
    }
}

bool UlxStateQuery::IsStateName(GLenum name) {
    switch (name) {
// Keeps just the names of the rows. All labels run into the one return, and no expression is
// evaluated.
#define STATE(name, ...) case name:
// The reverse of the unlisted rows: the name is accepted, though GetApiState has no value to write
// for it.
#define STATE_UNANSWERED STATE
#include "ulx/context/ulxstate.def"
        return true;
    }
    return false;
}

UlxStateIndex UlxStateQuery::IndexOf(GLenum name) {
    switch (name) {
// Turns the second column of a row into the enumerator of the same name, so a new kind of index
// needs an entry in UlxStateIndex and a case in IndexCount.
#define STATE_INDEXED(name, index, ...) \
    case name:                          \
        return UlxStateIndex::index;
#include "ulx/context/ulxstate.def"
    }
    return UlxStateIndex::None;
}

// Valid indices run from 0 to one below the result. For None that is 0, so none is valid.
u32 UlxStateQuery::IndexCount(const UlxContext* context, UlxStateIndex index) {
    const UlxSettings& s = *context->settings;
    switch (index) {
        case UlxStateIndex::None:
            break;
        case UlxStateIndex::StorageBuffer:
            return s.maxShaderStorageBufferBindings;
        case UlxStateIndex::AtomicCounterBuffer:
            return s.maxAtomicCounterBufferBindings;
        case UlxStateIndex::ComputeDimension:
            return 3;
        case UlxStateIndex::SampleMaskWord:
            // One mask word covers 32 samples: a maximum of 4 needs one word, and 33 would need
            // two.
            return UlxDivideRoundUp(s.maxSamples, 32);
        case UlxStateIndex::ImageUnit:
            return s.maxImageUnits;
        case UlxStateIndex::UniformBuffer:
            return s.maxUniformBufferBindings;
        case UlxStateIndex::FeedbackBuffer:
            return kUlxTransformFeedbackBuffers;
        case UlxStateIndex::DrawBuffer:
            return s.maxDrawBuffers;
        case UlxStateIndex::VertexBinding:
            return s.maxVertexBufferBindings;
        case UlxStateIndex::VertexAttribute:
            return s.maxVertexAttribs;
    }
    return 0;
}
