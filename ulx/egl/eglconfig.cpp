/*
 * Builds the display's table of configs and answers attribute queries about them. An id alone
 * determines a config's colour, depth and stencil formats; Init derives them and then asks the
 * sub-driver for a native config to go with them. Queries are answered from the formats first,
 * then from a table of shared values, and by the native config last. EglConfigList keeps the
 * configs in place by id and sorts an array of pointers to those that Init accepted, so a config's
 * address doesn't change when the order does.
 */
#include "ulx/egl/eglconfig.h"

#include <algorithm>

#include "ulx/device/ulxsettings.h"
#include "ulx/egl/eglselectionconfig.h"
#include "ulx/egl/eglsession.h"
#include "ulx/format/ulxpixelformatinfo.h"

namespace {

// Each colour buffer comes with each of the depth and stencil buffers; the ids count through them from 1.
struct ColorBuffer {
    // The position in the table is part of the config's id, so moving or inserting an entry
    // renumbers the configs after it.
    _ZEBPIXELFORMAT format;
    // 0 means no multisampling, not one sample.
    u32 samples;
};
constexpr ColorBuffer kColorBuffers[] = {
    {ZEB_PIXELFORMAT_B5G6R5_UNORM, 0},
    {ZEB_PIXELFORMAT_R8G8B8X8_UNORM, 0},
    {ZEB_PIXELFORMAT_R8G8B8A8_UNORM, 0},
    {ZEB_PIXELFORMAT_B5G6R5_UNORM, 2},
    {ZEB_PIXELFORMAT_R8G8B8X8_UNORM, 2},
    {ZEB_PIXELFORMAT_R8G8B8A8_UNORM, 2},
    {ZEB_PIXELFORMAT_B5G6R5_UNORM, 4},
    {ZEB_PIXELFORMAT_R8G8B8X8_UNORM, 4},
    {ZEB_PIXELFORMAT_R8G8B8A8_UNORM, 4},
    {ZEB_PIXELFORMAT_R8G8B8_UNORM, 0},
    {ZEB_PIXELFORMAT_A1B5G5R5_UNORM, 0},
    {ZEB_PIXELFORMAT_A4B4G4R4_UNORM, 0},
    {ZEB_PIXELFORMAT_R16G16B16A16_FLOAT, 0},
    {ZEB_PIXELFORMAT_YUV_506, 0},
    {ZEB_PIXELFORMAT_YUV_619, 0},
    {ZEB_PIXELFORMAT_YUV_647, 0},
    {ZEB_PIXELFORMAT_R10G10B10A2_UNORM, 0},
};
struct DepthStencilBuffers {
    // A packed format stands in both members. HasSeparateStencil compares the two, so equal
    // formats mean one shared buffer and S8 beside no depth means a buffer of its own.
    _ZEBPIXELFORMAT depth;
    _ZEBPIXELFORMAT stencil;
};
constexpr DepthStencilBuffers kDepthStencilBuffers[] = {
    {ZEB_PIXELFORMAT_NONE, ZEB_PIXELFORMAT_NONE},
    {ZEB_PIXELFORMAT_D16_UNORM, ZEB_PIXELFORMAT_NONE},
    {ZEB_PIXELFORMAT_D24_UNORM_S8_UINT, ZEB_PIXELFORMAT_D24_UNORM_S8_UINT},
    {ZEB_PIXELFORMAT_NONE, ZEB_PIXELFORMAT_S8_UINT},
};
// 17 colour buffers times 4 depth and stencil pairs make 68. A new entry in either table needs a
// new kEglConfigCount, which also sizes the arrays of EglConfigList.
static_assert(std::size(kColorBuffers) * std::size(kDepthStencilBuffers) == kEglConfigCount);

// What each config offers whatever the platform says. Init adds the native config's bits to these
// and can't take any away.
constexpr EGLint kSurfaceTypes = EGL_PBUFFER_BIT | EGL_WINDOW_BIT | EGL_VG_COLORSPACE_LINEAR_BIT |
                                 EGL_LOCK_SURFACE_BIT_KHR | EGL_OPTIMAL_FORMAT_BIT_KHR |
                                 EGL_SWAP_BEHAVIOR_PRESERVED_BIT;
// Also the answer to EGL_CONFORMANT, for configs that conform.
constexpr EGLint kRenderableTypes = EGL_OPENGL_ES_BIT | EGL_OPENGL_ES2_BIT | EGL_OPENGL_ES3_BIT_KHR;

// The attributes that all configs answer alike.
constexpr struct {
    // Searched after the switch and the colour attributes but before the native config, so the
    // platform can't override an entry here.
    EGLint attribute;
    EGLint value;
} kCommonAnswers[] = {
    {EGL_LEVEL, 0},
    {EGL_MIN_SWAP_INTERVAL, 0},
    {EGL_MAX_SWAP_INTERVAL, 1},
    {EGL_LUMINANCE_SIZE, 0},
    {EGL_ALPHA_MASK_SIZE, 0},
    {EGL_MATCH_NATIVE_PIXMAP, 0},
    {EGL_TRANSPARENT_TYPE, EGL_NONE},
    {EGL_TRANSPARENT_RED_VALUE, -1},
    {EGL_TRANSPARENT_GREEN_VALUE, -1},
    {EGL_TRANSPARENT_BLUE_VALUE, -1},
    {EGL_RENDERABLE_TYPE, kRenderableTypes},
    {EGL_YUV_CSC_STANDARD_EXT, EGL_YUV_CSC_STANDARD_601_EXT},
    {EGL_YUV_DEPTH_RANGE_EXT, EGL_YUV_DEPTH_RANGE_LIMITED_EXT},
};

// Gives 0 for a channel that the format lacks. D24_UNORM_S8_UINT stands as both depth and stencil
// format, and the channel picks out 24 or 8 bits.
EGLint ChannelBits(_ZEBPIXELFORMAT format, UlxPixelChannel channel) {
    const UlxPixelField* field = UlxPixelInfo(format).Field(channel);
    return field ? field->bits : 0;
}

// Returns true so that a case can store its answer and report success in one statement, also
// behind an `&&` that rules some configs out.
bool Answer(EGLint* value, EGLint answer) {
    *value = answer;
    return true;
}

}  // namespace

bool EglConfig::Init(EglSession& owner, u32 configId) {
    ULX_EGL_REFUSE_IF(configId < 1 || configId > kEglConfigCount, EGL_BAD_PARAMETER,
                      "Out of bounds EGLConfig ID");
    session = &owner;
    id = configId;
    // Ids start at 1, hence the subtraction. Id 11 gives 10 / 4 = 2, R8G8B8A8 without
    // multisampling, and 10 % 4 = 2, D24 with S8. The last id, 68, gives 16 and 3: R10G10B10A2
    // with a separate S8.
    const ColorBuffer& color = kColorBuffers[(id - 1) / std::size(kDepthStencilBuffers)];
    const DepthStencilBuffers& others = kDepthStencilBuffers[(id - 1) % std::size(kDepthStencilBuffers)];
    colorFormat = color.format;
    samples = color.samples;
    depthFormat = others.depth;
    stencilFormat = others.stencil;
    // Must follow the assignments above, since both calls read the formats. The settings are asked
    // first, so a config they rule out never gets a native config.
    if (!IsSupported() || !CreateNativeConfig()) return false;

    // The result of the query isn't checked. Starting from 0 means that a query which writes
    // nothing adds no bits.
    EGLint nativeTypes = 0;
    nativeConfig->Query(EGL_SURFACE_TYPE, &nativeTypes);
    surfaceTypes = kSurfaceTypes | nativeTypes;
    return true;
}

void EglConfig::CreateDummyConfig(EglSession& owner) {
    session = &owner;
    // All bits set, so a test for any surface type passes. The id and the formats keep their
    // defaults, which mark this as the dummy.
    surfaceTypes = ~0;
    CreateNativeConfig();  // it can do without
}

bool EglConfig::IsSupported() const {
    // Only packed 24-bit RGB depends on a setting. It is entry 9 of the colour table, so ids 37 to
    // 40 drop out without it.
    return colorFormat != ZEB_PIXELFORMAT_R8G8B8_UNORM || session->GetSettings().packed24BitRgbConfigs;
}

bool EglConfig::CreateNativeConfig() {
    const EGLint code =
        session->subDriver->CreateNativeConfig(session->nativeDisplay, colorFormat, samples, &nativeConfig);
    // Destroys whatever a failed call may have left in the pointer, so that the test below sees
    // null. A success that yields no object counts as failure too.
    if (code != EGL_SUCCESS) Clear();
    return nativeConfig != nullptr;
}

void EglConfig::Clear() {
    // The pointer is nulled before Destroy runs, so a second Clear does nothing. That matters
    // because both the list and the destructor call it.
    if (nativeConfig) std::exchange(nativeConfig, nullptr)->Destroy();
}

// Such configs answer EGL_CONFORMANT with 0 and carry a caveat, yet still report the full
// EGL_RENDERABLE_TYPE.
bool EglConfig::IsNonConformant() const {
    return UlxPixelInfo(colorFormat).IsYuv() || colorFormat == ZEB_PIXELFORMAT_R10G10B10A2_UNORM;
}

EGLint EglConfig::Get(EGLint attribute) {
    // Stays 0 if the query fails, or if it succeeds without writing, as EGL_MATCH_FORMAT_KHR can.
    EGLint value = 0;
    ObjGetAttribute(attribute, &value);
    return value;
}

bool EglConfig::ObjGetAttribute(EGLint attribute, EGLint* value) {
    ULX_EGL_REFUSE_IF(!value, EGL_BAD_PARAMETER, "NULL value pointer");
    const UlxPixelFormatInfo& color = UlxPixelInfo(colorFormat);
    // Read for every attribute, so Init or CreateDummyConfig must have set the session before any
    // query.
    const EGLint maxSize = EGLint(session->GetSettings().maxRenderbufferSize);
    switch (attribute) {
        case EGL_CONFIG_ID:
            return Answer(value, EGLint(id));
        case EGL_DEPTH_SIZE:
            return Answer(value, ChannelBits(depthFormat, UlxPixelChannel::Depth));
        case EGL_STENCIL_SIZE:
            return Answer(value, ChannelBits(stencilFormat, UlxPixelChannel::Stencil));
        case EGL_CONFIG_CAVEAT:
            return Answer(value, IsNonConformant() ? EGL_NON_CONFORMANT_CONFIG : EGL_NONE);
        case EGL_CONFORMANT:
            return Answer(value, IsNonConformant() ? 0 : kRenderableTypes);
        case EGL_MAX_PBUFFER_WIDTH:
        case EGL_MAX_PBUFFER_HEIGHT:
            return Answer(value, maxSize);
        case EGL_MAX_PBUFFER_PIXELS:
            // Multiplied in 64 bits and capped to what an EGLint holds: 16384 squared is 268435456
            // and fits, while 65536 squared is 4294967296 and becomes 2147483647.
            return Answer(value, EGLint(std::min<i64>(i64(maxSize) * maxSize, INT32_MAX)));
        case EGL_SAMPLES:
            return Answer(value, EGLint(samples));
        case EGL_SAMPLE_BUFFERS:
            // The boolean becomes the number of sample buffers: 1 for 2 or 4 samples, 0 for none.
            return Answer(value, IsMultisampled());
        case EGL_SURFACE_TYPE:
            return Answer(value, surfaceTypes);
        case EGL_MATCH_FORMAT_KHR:
            // The other formats have no token, and leave the value as it is.
            if (colorFormat == ZEB_PIXELFORMAT_B5G6R5_UNORM) *value = EGL_FORMAT_RGB_565_EXACT_KHR;
            if (colorFormat == ZEB_PIXELFORMAT_R8G8B8A8_UNORM) *value = EGL_FORMAT_RGBA_8888_EXACT_KHR;
            return true;
        case EGL_YUV_ORDER_EXT:
            // For a config that isn't YUV, this and the next two cases return false, leave the
            // value alone and don't go on to the native config.
            return color.IsYuv() &&
                   Answer(value, colorFormat == ZEB_PIXELFORMAT_YUV_506 ? EGL_YUV_ORDER_YUV_EXT
                                                                        : EGL_YUV_ORDER_YVU_EXT);
        case EGL_YUV_SUBSAMPLE_EXT:
            return color.IsYuv() && Answer(value, EGL_YUV_SUBSAMPLE_4_2_0_EXT);
        case EGL_YUV_PLANE_BPP_EXT:
            return color.IsYuv() && Answer(value, EGL_YUV_PLANE_BPP_8_EXT);
        default:
            break;
    }
    if (GetColorAttribute(attribute, value)) return true;
    for (const auto& common : kCommonAnswers) {
        if (common.attribute == attribute) return Answer(value, common.value);
    }
    // The dummy config may have no native config, hence the null test.
    ULX_EGL_REFUSE_IF(!nativeConfig || !nativeConfig->Query(attribute, value), EGL_BAD_ATTRIBUTE,
                      "Unknown config attribute query: 0x%x", attribute);
    return true;
}

// False for an attribute that doesn't describe the colour buffer.
bool EglConfig::GetColorAttribute(EGLint attribute, EGLint* value) const {
    const UlxPixelFormatInfo& color = UlxPixelInfo(colorFormat);
    const auto [red, green, blue, alpha] = UlxPixelComponentBits(colorFormat);
    switch (attribute) {
        case EGL_BUFFER_SIZE:
            // Depth and stencil don't count: B5G6R5 gives 5 + 6 + 5 + 0 = 16.
            return Answer(value, red + green + blue + alpha);
        case EGL_RED_SIZE:
            return Answer(value, red);
        case EGL_GREEN_SIZE:
            return Answer(value, green);
        case EGL_BLUE_SIZE:
            return Answer(value, blue);
        case EGL_ALPHA_SIZE:
            return Answer(value, alpha);
        case EGL_BIND_TO_TEXTURE_RGB:
            // Exactly one of the two bind attributes is true for a config, depending on whether it
            // has alpha.
            return Answer(value, alpha == 0);
        case EGL_BIND_TO_TEXTURE_RGBA:
            return Answer(value, alpha != 0);
        case EGL_COLOR_BUFFER_TYPE:
            return Answer(value, color.IsYuv() ? EGL_YUV_BUFFER_EXT : EGL_RGB_BUFFER);
        case EGL_COLOR_COMPONENT_TYPE_EXT:
            return Answer(value, color.encoding == UlxPixelEncoding::Float
                                     ? EGL_COLOR_COMPONENT_TYPE_FLOAT_EXT
                                     : EGL_COLOR_COMPONENT_TYPE_FIXED_EXT);
        case EGL_YUV_NUMBER_OF_PLANES_EXT:
            return Answer(value, color.planes);
        default:
            return false;
    }
}

bool EglConfigList::Build(EglSession& session) {
    EglSelectionConfig defaults;
    // Comes first, so that a failure returns before any config is listed.
    if (!defaults.Init(session, nullptr)) return false;
    for (u32 id = 1; id <= kEglConfigCount; ++id) {
        EglConfig& config = configs[id - 1];
        // Rejected configs leave no gap in `order`, but `configs` keeps their place: if ids 37 to
        // 40 are the ones rejected, id 41 is configs[40] and order[36]. `count` isn't reset here,
        // so the list must be empty when Build starts.
        if (config.Init(session, id)) order[count++] = &config;
    }
    Sort(defaults);
    return true;
}

// Reaching only the listed configs is enough, since one that Init rejected holds no native config.
void EglConfigList::Clear() {
    while (count > 0) order[--count]->Clear();
}

void EglConfigList::Sort(const EglSelectionConfig& selection) {
    // std::sort doesn't keep the order of equal elements, so SortsBefore has to be a strict
    // ordering and break ties itself if the result is to be predictable.
    std::sort(order, order + count,
              [&](EglConfig* a, EglConfig* b) { return selection.SortsBefore(*a, *b); });
}
