#include "ulx/egl/eglselectionconfig.h"

#include <algorithm>

#include "ulx/device/ulxsettings.h"
#include "ulx/egl/eglsession.h"

namespace {

// How a config's value is held against the wanted one. EGL_DONT_CARE matches everything.
enum class Match {
    AtLeast,
    Exact,
    AllBits,
    BufferType,     // exact, but YUV configs always pass
    IfTransparent,  // exact, when EGL_TRANSPARENT_RGB is wanted
    IfYuv,          // exact, when EGL_YUV_BUFFER_EXT is wanted
    Always,
};

// The values that an application may give beside EGL_DONT_CARE.
using Accepts = bool (*)(EGLint value);
template <EGLint kFirst, EGLint kLast = INT32_MAX>
bool Range(EGLint value) {
    return kFirst <= value && value <= kLast;
}
template <EGLint... kValues>
bool OneOf(EGLint value) {
    return ((value == kValues) || ...);
}
template <EGLint kBits>
bool NoneOrSomeOf(EGLint value) {
    return value == 0 || value & kBits;
}
bool LockFormat(EGLint value) {
    return value == EGL_NONE || Range<EGL_FORMAT_RGB_565_EXACT_KHR, EGL_FORMAT_RGBA_8888_KHR>(value);
}

constexpr EGLint kSurfaceBits = EGL_PBUFFER_BIT | EGL_PIXMAP_BIT | EGL_WINDOW_BIT |
                                EGL_VG_COLORSPACE_LINEAR_BIT | EGL_VG_ALPHA_FORMAT_PRE_BIT |
                                EGL_LOCK_SURFACE_BIT_KHR | EGL_OPTIMAL_FORMAT_BIT_KHR |
                                EGL_MULTISAMPLE_RESOLVE_BOX_BIT | EGL_SWAP_BEHAVIOR_PRESERVED_BIT;
constexpr EGLint kApiBits = EGL_OPENGL_ES_BIT | EGL_OPENVG_BIT | EGL_OPENGL_ES2_BIT | EGL_OPENGL_ES3_BIT_KHR;

struct Criterion {
    EGLint attribute;
    const char* name;
    EGLint initial;
    Match match;
    Accepts accepts;
};

// clang-format off
#define ROW(attribute, initial, match, ...) {attribute, #attribute, initial, Match::match, __VA_ARGS__}
constexpr Criterion kTable[] = {
    ROW(EGL_BUFFER_SIZE,              0,                  AtLeast,       Range<0>),
    ROW(EGL_ALPHA_SIZE,               0,                  AtLeast,       Range<0>),
    ROW(EGL_BLUE_SIZE,                0,                  AtLeast,       Range<0>),
    ROW(EGL_GREEN_SIZE,               0,                  AtLeast,       Range<0>),
    ROW(EGL_RED_SIZE,                 0,                  AtLeast,       Range<0>),
    ROW(EGL_DEPTH_SIZE,               0,                  AtLeast,       Range<0>),
    ROW(EGL_STENCIL_SIZE,             0,                  AtLeast,       Range<0>),
    ROW(EGL_CONFIG_CAVEAT,            EGL_DONT_CARE,      Exact,         OneOf<EGL_NONE, EGL_SLOW_CONFIG, EGL_NON_CONFORMANT_CONFIG>),
    ROW(EGL_CONFIG_ID,                EGL_DONT_CARE,      Exact,         Range<1>),
    ROW(EGL_LEVEL,                    0,                  Exact,         Range<INT32_MIN>),
    ROW(EGL_SAMPLES,                  0,                  AtLeast,       Range<0>),
    ROW(EGL_SAMPLE_BUFFERS,           0,                  AtLeast,       Range<0, 1>),
    ROW(EGL_SURFACE_TYPE,             EGL_WINDOW_BIT,     AllBits,       NoneOrSomeOf<kSurfaceBits>),
    ROW(EGL_TRANSPARENT_TYPE,         EGL_NONE,           Exact,         OneOf<EGL_NONE, EGL_TRANSPARENT_RGB>),
    ROW(EGL_TRANSPARENT_BLUE_VALUE,   EGL_DONT_CARE,      IfTransparent, Range<0>),
    ROW(EGL_TRANSPARENT_GREEN_VALUE,  EGL_DONT_CARE,      IfTransparent, Range<0>),
    ROW(EGL_TRANSPARENT_RED_VALUE,    EGL_DONT_CARE,      IfTransparent, Range<0>),
    ROW(EGL_BIND_TO_TEXTURE_RGB,      EGL_DONT_CARE,      Exact,         Range<0, 1>),
    ROW(EGL_BIND_TO_TEXTURE_RGBA,     EGL_DONT_CARE,      Exact,         Range<0, 1>),
    ROW(EGL_MIN_SWAP_INTERVAL,        EGL_DONT_CARE,      Exact,         Range<0>),
    ROW(EGL_MAX_SWAP_INTERVAL,        EGL_DONT_CARE,      Exact,         Range<0>),
    ROW(EGL_LUMINANCE_SIZE,           0,                  AtLeast,       Range<0>),
    ROW(EGL_ALPHA_MASK_SIZE,          0,                  AtLeast,       Range<0>),
    ROW(EGL_COLOR_BUFFER_TYPE,        EGL_RGB_BUFFER,     BufferType,    OneOf<EGL_RGB_BUFFER, EGL_LUMINANCE_BUFFER, EGL_YUV_BUFFER_EXT>),
    ROW(EGL_COLOR_COMPONENT_TYPE_EXT, EGL_COLOR_COMPONENT_TYPE_FIXED_EXT, Exact, OneOf<EGL_COLOR_COMPONENT_TYPE_FIXED_EXT, EGL_COLOR_COMPONENT_TYPE_FLOAT_EXT>),
    ROW(EGL_RENDERABLE_TYPE,          EGL_OPENGL_ES_BIT,  AllBits,       NoneOrSomeOf<kApiBits>),
    ROW(EGL_CONFORMANT,               0,                  AllBits,       NoneOrSomeOf<kApiBits>),
    ROW(EGL_MATCH_FORMAT_KHR,         EGL_DONT_CARE,      Exact,         LockFormat),
    ROW(EGL_YUV_ORDER_EXT,            EGL_YUV_ORDER_YUV_EXT,           IfYuv,  Range<EGL_YUV_ORDER_YUV_EXT, EGL_YUV_ORDER_AYUV_EXT>),
    ROW(EGL_YUV_NUMBER_OF_PLANES_EXT, 2,                               IfYuv,  Range<1, 3>),
    ROW(EGL_YUV_SUBSAMPLE_EXT,        EGL_YUV_SUBSAMPLE_4_2_0_EXT,     IfYuv,  Range<EGL_YUV_SUBSAMPLE_4_2_0_EXT, EGL_YUV_SUBSAMPLE_4_4_4_EXT>),
    ROW(EGL_YUV_DEPTH_RANGE_EXT,      EGL_YUV_DEPTH_RANGE_LIMITED_EXT, Always, Range<EGL_YUV_DEPTH_RANGE_LIMITED_EXT, EGL_YUV_DEPTH_RANGE_FULL_EXT>),
    ROW(EGL_YUV_CSC_STANDARD_EXT,     EGL_YUV_CSC_STANDARD_601_EXT,    Always, Range<EGL_YUV_CSC_STANDARD_601_EXT, EGL_YUV_CSC_STANDARD_2020_EXT>),
    ROW(EGL_YUV_PLANE_BPP_EXT,        EGL_YUV_PLANE_BPP_8_EXT,         IfYuv,  Range<EGL_YUV_PLANE_BPP_0_EXT, EGL_YUV_PLANE_BPP_10_EXT>),
};
#undef ROW
// clang-format on
static_assert(std::size(kTable) == EglSelectionConfig::kCriteria);

// The keys of the order, smaller values first; the colour bits come between the two groups.
constexpr EGLint kKeysBeforeColorBits[] = {EGL_CONFIG_CAVEAT, EGL_COLOR_COMPONENT_TYPE_EXT,
                                           EGL_COLOR_BUFFER_TYPE};
constexpr EGLint kKeysAfterColorBits[] = {EGL_BUFFER_SIZE,   EGL_SAMPLE_BUFFERS, EGL_SAMPLES,
                                          EGL_DEPTH_SIZE,    EGL_STENCIL_SIZE,   EGL_ALPHA_MASK_SIZE,
                                          EGL_YUV_ORDER_EXT, EGL_CONFIG_ID};

// kCriteria for an attribute without a row.
u32 RowOf(EGLint attribute) {
    return u32(std::ranges::find(kTable, attribute, &Criterion::attribute) - kTable);
}

EGLint FirstDifference(std::span<const EGLint> keys, EglConfig& a, EglConfig& b) {
    for (EGLint key : keys) {
        if (const EGLint difference = a.Get(key) - b.Get(key)) return difference;
    }
    return 0;
}

}  // namespace

bool EglSelectionConfig::Choose(EglSession& session, const EGLint* attributes, EGLConfig* configs,
                                EGLint size, EGLint* count) {
    EglSelectionConfig selection;
    if (!selection.Init(session, attributes)) return false;
    UlxMutexLock lock(&session.mutex);
    EglConfigList* list = session.GetConfigList();
    if (!list) return false;

    if (configs) list->Sort(selection);
    *count = 0;
    for (EglConfig* config : list->Configs()) {
        if (configs && *count >= size) break;
        if (!selection.Select(*config)) continue;
        if (configs) configs[*count] = config;
        ++*count;
    }
    return true;
}

EglSelectionConfig::~EglSelectionConfig() {
    if (nativeSelection) nativeSelection->Destroy();
}

bool EglSelectionConfig::Init(EglSession& session, const EGLint* attributes) {
    std::ranges::transform(kTable, wanted, &Criterion::initial);
    largerColorFirst = session.GetSettings().largerColorConfigsFirst;
    const EGLint code = session.subDriver->CreateNativeConfig(session.nativeDisplay, ZEB_PIXELFORMAT_NONE, 0,
                                                              &nativeSelection);
    ULX_EGL_REFUSE_IF(code != EGL_SUCCESS, code, "Failed to allocate the new selection config");
    return SetAttributeList(attributes);
}

bool EglSelectionConfig::ObjSetAttribute(EGLint attribute, EGLint value) {
    const u32 row = RowOf(attribute);
    if (row == kCriteria) {
        ULX_EGL_REFUSE_IF(!nativeSelection->SetSelectionAttribute(attribute, value), EGL_BAD_ATTRIBUTE,
                          "Bad attribute (0x%x) value %d", attribute, value);
        return true;
    }
    ULX_EGL_REFUSE_IF(value != EGL_DONT_CARE && !kTable[row].accepts(value), EGL_BAD_ATTRIBUTE,
                      "Bad %s value %d", kTable[row].name, value);
    wanted[row] = value;
    return true;
}

EGLint EglSelectionConfig::Wanted(EGLint attribute) const {
    return wanted[RowOf(attribute)];
}

bool EglSelectionConfig::Select(EglConfig& config) const {
    if (const EGLint id = Wanted(EGL_CONFIG_ID); id != EGL_DONT_CARE) return EGLint(config.id) == id;

    const auto matches = [&](Match match, EGLint has, EGLint want) {
        switch (match) {
            case Match::AtLeast:
                return has >= want;
            case Match::Exact:
                return has == want;
            case Match::AllBits:
                return (has & want) == want;
            case Match::BufferType:
                return has == want || has == EGL_YUV_BUFFER_EXT;
            case Match::IfTransparent:
                return has == want || Wanted(EGL_TRANSPARENT_TYPE) != EGL_TRANSPARENT_RGB;
            case Match::IfYuv:
                return has == want || Wanted(EGL_COLOR_BUFFER_TYPE) != EGL_YUV_BUFFER_EXT;
            case Match::Always:
                break;
        }
        return true;
    };
    for (u32 row = 0; row < kCriteria; ++row) {
        if (wanted[row] == EGL_DONT_CARE) continue;
        if (!matches(kTable[row].match, config.Get(kTable[row].attribute), wanted[row])) return false;
    }
    return nativeSelection->Select(config.nativeConfig);
}

// The sum of the sizes of those components for which a size was asked.
EGLint EglSelectionConfig::WantedColorBits(EglConfig& config) const {
    const auto bits = [&](EGLint attribute) { return Wanted(attribute) > 0 ? config.Get(attribute) : 0; };
    const EGLint type = config.Get(EGL_COLOR_BUFFER_TYPE);
    const EGLint color = type == EGL_RGB_BUFFER
                             ? bits(EGL_RED_SIZE) + bits(EGL_GREEN_SIZE) + bits(EGL_BLUE_SIZE)
                         : type == EGL_LUMINANCE_BUFFER ? bits(EGL_LUMINANCE_SIZE)
                                                        : bits(EGL_YUV_PLANE_BPP_EXT);
    return color + bits(EGL_ALPHA_SIZE);
}

bool EglSelectionConfig::SortsBefore(EglConfig& a, EglConfig& b) const {
    if (const EGLint difference = FirstDifference(kKeysBeforeColorBits, a, b)) return difference < 0;
    if (const EGLint difference = WantedColorBits(a) - WantedColorBits(b)) {
        return largerColorFirst ? difference > 0 : difference < 0;
    }
    return FirstDifference(kKeysAfterColorBits, a, b) < 0;
}
