/*
 * Works out the values that GL queries return for query objects, texture levels, renderbuffers and
 * attachments. LevelParameterOf turns the names that renderbuffers and attachments use into those
 * of texture levels, so that GetSubResourceInfo can answer for all of them from one image
 * description. GetTexLevelParameter finds that image for a bound texture, unless the texture has
 * no resource or is a buffer texture. Query objects are submitted first, and only a request for
 * the result may wait. The sample coverage mask is computed here as well, from the sample count of
 * the draw framebuffer.
 */
#include "ulx/context/ulxobjectqueries.h"

#include <algorithm>
#include <cmath>

#include "ulx/context/ulxcontext.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/object/ulxquery.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/transfer/ulxteximage.h"
#include "ulx/util/ulxrounding.h"

namespace {

// The sizes of the components, each family in the order red, green, blue, alpha, depth, stencil.
constexpr GLenum kSizeParameters[] = {GL_TEXTURE_RED_SIZE,   GL_TEXTURE_GREEN_SIZE, GL_TEXTURE_BLUE_SIZE,
                                      GL_TEXTURE_ALPHA_SIZE, GL_TEXTURE_DEPTH_SIZE, GL_TEXTURE_STENCIL_SIZE};
// Same order as the sizes, so that an index into either list is a component number for
// ComponentBits. Stencil has no type parameter.
constexpr GLenum kTypeParameters[] = {GL_TEXTURE_RED_TYPE, GL_TEXTURE_GREEN_TYPE, GL_TEXTURE_BLUE_TYPE,
                                      GL_TEXTURE_ALPHA_TYPE, GL_TEXTURE_DEPTH_TYPE};

// The component that a parameter of the list asks about; beyond the list for others.
u32 ComponentOf(std::span<const GLenum> parameters, GLenum parameter) {
    // A miss gives the length of the list, which is what callers compare with: in kSizeParameters,
    // GL_TEXTURE_BLUE_SIZE gives 2 and GL_TEXTURE_WIDTH gives 6.
    return u32(std::ranges::find(parameters, parameter) - parameters.begin());
}

u32 ComponentBits(_ZEBPIXELFORMAT format, u32 component) {
    constexpr u32 kDepth = 4;
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    const auto bits = UlxPixelComponentBits(format);
    // Depth and stencil bits are kept in the words of the color components. Without this check, a
    // depth format could report its depth bits as the size of a color.
    if (component < kDepth) return info.HasDepthOrStencil() ? 0 : bits[component];
    const UlxPixelChannel channel = component == kDepth ? UlxPixelChannel::Depth : UlxPixelChannel::Stencil;
    return info.Has(channel) ? bits[UlxColorWordOf(channel)] : 0;
}

u64 GetTextureBufferStateValues(const UlxTextureObject& texture, GLenum parameter) {
    switch (parameter) {
        case GL_TEXTURE_WIDTH:
            // The width is in whole texels: a range of 4096 bytes with elements of 4 bytes is 1024
            // wide, and a remainder is dropped.
            return texture.BufferTextureSize() / UlxElementSize(texture.bufferFormat.pixelFormat);
        case GL_TEXTURE_INTERNAL_FORMAT:
            return u32(texture.bufferFormat.internalFormat);
        default:
            return parameter == GL_TEXTURE_FIXED_SAMPLE_LOCATIONS;
    }
}

// The word of a pipeline-statistics result that counts the primitives of the last vertex stage.
constexpr u32 kGeneratedPrimitives = 11;

// Waits only for a query in the Issued state, then reduces the raw words to the one number that GL
// returns for the type. If the data can't be had, the result is 0.
u64 QueryResult(UlxContext* context, UlxQueryObject& query) {
    if (query.state == UlxQueryObject::State::Issued)
        UlxCmdMgr::WaitForTimestamp(context->device, context, query.issued);
    decltype(query.result) words = {};
    if (query.GetData(words, sizeof words) != UlxStatus::Ok) return 0;
    switch (query.type) {
        case UlxQueryType::AnySamplesPassed:
        case UlxQueryType::AnySamplesPassedConservative:
            // GL returns a boolean here, so the number of samples is cut down to 0 or 1.
            return words[0] != 0;
        case UlxQueryType::PerfCounter:
        case UlxQueryType::TransformFeedbackPrimitives:
            // A count beyond 32 bits stays at the maximum instead of wrapping: 0x100000005 gives
            // 0xFFFFFFFF and not 5.
            return std::min<u64>(words[0], std::numeric_limits<u32>::max());
        case UlxQueryType::PrimitivesGenerated:
            return words[kGeneratedPrimitives];
        case UlxQueryType::TimeElapsed:
            // Word 0 is taken at the start and word 1 at the end, so 1000 and 1750 give 750. A
            // Timestamp query uses the end word alone.
            return words[1] - words[0];
        case UlxQueryType::Timestamp:
            return words[1];
        default:
            return 0;
    }
}

}  // namespace

GLuint UlxObjectQueries::GetGlObjectName(const UlxGlObject* object) {
    return object ? object->Name() : 0;
}

u64 UlxObjectQueries::GetQueryObject(UlxContext* context, UlxQueryObject* query, QueryAnswer answer) {
    if (!query) return 0;
    // Applications may poll for availability in a loop. Commands that still lie unsubmitted would
    // never finish, so they are flushed before the status is read or the result is waited for.
    if (query->state != UlxQueryObject::State::Idle &&
        context->cmdMgr->TimestampStatus(query->issued, false) == UlxTimestampStatus::Pending) {
        context->cmdMgr->Flush(UlxFlushReason::QueryGetData);
    }
    return answer == QueryAnswer::Availability ? query->DataAvailable() : QueryResult(context, *query);
}

bool UlxObjectQueries::IsLevelParameter(GLenum parameter) {
    constexpr GLenum kOthers[] = {
        GL_TEXTURE_WIDTH,       GL_TEXTURE_HEIGHT,     GL_TEXTURE_DEPTH,   GL_TEXTURE_INTERNAL_FORMAT,
        GL_TEXTURE_SHARED_SIZE, GL_TEXTURE_COMPRESSED, GL_TEXTURE_SAMPLES, GL_TEXTURE_FIXED_SAMPLE_LOCATIONS};
    return std::ranges::count(kSizeParameters, parameter) || std::ranges::count(kTypeParameters, parameter) ||
           std::ranges::count(kOthers, parameter);
}

GLenum UlxObjectQueries::LevelParameterOf(GLenum parameter) {
    // The six size parameters of each family have consecutive values in the order of
    // kSizeParameters, while those of textures don't, hence the table. GL_RENDERBUFFER_ALPHA_SIZE
    // is 3 above red and gives GL_TEXTURE_ALPHA_SIZE. The subtraction is unsigned, so a value
    // below red wraps to a large number and fails the comparison.
    for (GLenum red : {GL_RENDERBUFFER_RED_SIZE, GL_FRAMEBUFFER_ATTACHMENT_RED_SIZE}) {
        if (parameter - red < std::size(kSizeParameters)) return kSizeParameters[parameter - red];
    }
    switch (parameter) {
        case GL_RENDERBUFFER_WIDTH:
            return GL_TEXTURE_WIDTH;
        case GL_RENDERBUFFER_HEIGHT:
            return GL_TEXTURE_HEIGHT;
        case GL_RENDERBUFFER_INTERNAL_FORMAT:
            return GL_TEXTURE_INTERNAL_FORMAT;
        case GL_RENDERBUFFER_SAMPLES:
            return GL_TEXTURE_SAMPLES;
        default:
            // GL_FRAMEBUFFER_ATTACHMENT_COLOR_ENCODING and
            // GL_FRAMEBUFFER_ATTACHMENT_COMPONENT_TYPE are not level parameters and would end up
            // as the red size here. GetSubResourceInfo takes them untranslated.
            return IsLevelParameter(parameter) ? parameter : GL_TEXTURE_RED_SIZE;
    }
}

u32 UlxObjectQueries::GetSubResourceInfo(const UlxSubResource* image, GLenum parameter) {
    if (!image) return 0;
    const _ZEBPIXELFORMAT format = image->format.pixelFormat;
    if (const u32 component = ComponentOf(kSizeParameters, parameter);
        component < std::size(kSizeParameters)) {
        return ComponentBits(format, component);
    }
    if (const u32 component = ComponentOf(kTypeParameters, parameter);
        component < std::size(kTypeParameters)) {
        // The format has one type for all its components, so a component without bits has to be
        // sorted out first, to answer GL_NONE.
        return ComponentBits(format, component) ? UlxFormatUtils::GetUlxComponentType(&image->format)
                                                : GL_NONE;
    }
    switch (parameter) {
        case GL_TEXTURE_WIDTH:
            return image->width;
        case GL_TEXTURE_HEIGHT:
            return image->height;
        case GL_TEXTURE_DEPTH:
            return image->depth;
        case GL_TEXTURE_INTERNAL_FORMAT:
            return u32(image->format.internalFormat);
        case GL_TEXTURE_SHARED_SIZE:
            return format == ZEB_PIXELFORMAT_R9G9B9E5_SHAREDEXP ? 5 : 0;
        case GL_TEXTURE_SAMPLES:
            return image->samples;
        case GL_TEXTURE_FIXED_SAMPLE_LOCATIONS:
            return image->fixedSampleLocations == 1;
        case GL_TEXTURE_COMPRESSED:
            return UlxPixelInfo(format).compressed;
        case GL_FRAMEBUFFER_ATTACHMENT_COLOR_ENCODING:
            return UlxPixelInfo(format).IsSrgb() ? GL_SRGB : GL_LINEAR;
        case GL_FRAMEBUFFER_ATTACHMENT_COMPONENT_TYPE:
            return UlxFormatUtils::GetUlxComponentType(&image->format);
        default:
            return 0;
    }
}

u64 UlxObjectQueries::GetTexLevelParameter(const UlxContext* context, GLenum target, u32 level,
                                           GLenum parameter) {
    const UlxTextureObject& texture = *UlxTexImages::BoundTexture(context, target);
    // This comes before the look at levels, which need a resource. The value starts at 0 in case
    // the defaults have nothing for the parameter.
    if (!texture.resource) {
        u64 value = 0;
        UlxTextureObject::GetDefaultLevelState(parameter, &value);
        return value;
    }
    if (texture.dimension == UlxDimensionType::Buffer) return GetTextureBufferStateValues(texture, parameter);
    // There may be memory for levels that nobody has defined yet.
    const UlxSubResource* image = UlxTexImages::Level(texture, target, level);
    // An undefined level is passed on as null, so that all its parameters read 0 whatever the
    // memory was made for.
    return GetSubResourceInfo(image && image->IsDefined() ? image : nullptr, parameter);
}

u32 UlxObjectQueries::GetRenderbufferDefault(GLenum parameter) {
    // GL_RGBA4 is the initial format of a renderbuffer in GL ES. The parameter must already be
    // that of a texture level, as LevelParameterOf returns it.
    return parameter == GL_TEXTURE_INTERNAL_FORMAT ? GL_RGBA4 : 0;
}

// Counts coverage in quarters of a sample, rounded to the nearest, and spreads the remainder over
// the quad. With 4 samples and a value of 0.6, there are 10 quarters: 2 samples for each pixel and
// a remainder of 2, which reaches the thresholds of pixels 0 and 2. The pixels get 3, 2, 3 and 2
// samples, and the mask is 0x3737.
u32 UlxObjectQueries::SampleCoverageMask(const UlxContext* context, float value, bool invert) {
    // The pixels of the quad, by the quarter of a sample from which on they get one more.
    constexpr u32 kThresholds[] = {1, 3, 2, 4};
    static constexpr u32 kBitsOfPixel = 4;
    const u32 samples = context->api.drawFramebuffer->NumSamples();
    const u32 quarters = UlxTruncate<u32>(std::fma(value, 4.0f * samples, 0.5f));
    // The cap of four keeps a pixel's samples out of the bits of the next pixel.
    const auto lowest = [](u32 count) { return (1u << std::min(count, kBitsOfPixel)) - 1; };
    u32 mask = 0;
    for (u32 pixel = 0; pixel < std::size(kThresholds); ++pixel) {
        const u32 covered = lowest(quarters / 4 + (quarters % 4 >= kThresholds[pixel]));
        // Inverting flips only the samples that the framebuffer has. With one sample and a value
        // of 0.5, the mask is 0x0101, and inverted 0x1010.
        mask |= (invert ? covered ^ lowest(samples) : covered) << pixel * kBitsOfPixel;
    }
    return mask;
}
