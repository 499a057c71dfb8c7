#include "platform/compiler/languageextensions.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <climits>
#include <cstring>
#include <map>
#include <unordered_map>
#include <utility>
#include <vector>

#include "platform/compiler/glslnames.h"
#include "platform/compiler/limits.h"

namespace tosc {
namespace {

// What happens to "#extension NAME" when the client offers the feature.
enum class Support {
    Parser,            // glslang has it, perhaps under another name
    ClipCullDistance,  // declared here
    FramebufferFetch,
    FetchDepthStencil,
};

struct Extension {
    std::string_view name;
    E_TOSC_SHADERLIMIT_NAME feature;
    Support support = Support::Parser;
    std::string_view parserName = {};
};

// No client knows this name, and so none withholds the feature.
constexpr E_TOSC_SHADERLIMIT_NAME kAlwaysOffered = static_cast<E_TOSC_SHADERLIMIT_NAME>(0);

constexpr Extension kExtensions[] = {
    {"GL_OES_standard_derivatives", kToscFeatureStandardDerivatives},
    {"GL_OES_texture_3D", kToscFeatureTexture3D},
    {"GL_OES_EGL_image_external", kToscFeatureEglImageExternal},
    {"GL_OES_EGL_image_external_essl3", kToscFeatureEglImageExternalEssl3},
    {"GL_EXT_YUV_target", kToscFeatureYuvTarget},
    {"GL_EXT_geometry_shader", kToscFeatureGeometryShader},
    {"GL_EXT_geometry_point_size", kToscFeatureGeometryPointSize},
    {"GL_EXT_geometry_shader_point_size", kToscFeatureGeometryPointSize, Support::Parser,
     "GL_EXT_geometry_point_size"},
    {"GL_EXT_tessellation_shader", kToscFeatureTessellationShader},
    {"GL_EXT_tessellation_point_size", kToscFeatureTessellationPointSize},
    {"GL_EXT_tessellation_shader_point_size", kToscFeatureTessellationPointSize, Support::Parser,
     "GL_EXT_tessellation_point_size"},
    {"GL_OES_sample_variables", kToscFeatureSampleVariables},
    {"GL_EXT_shader_io_blocks", kToscFeatureShaderIoBlocks},
    {"GL_OES_shader_multisample_interpolation", kToscFeatureShaderMultisampleInterpolation},
    {"GL_OES_shader_image_atomic", kToscFeatureShaderImageAtomic},
    {"GL_EXT_texture_buffer", kToscFeatureTextureBuffer},
    {"GL_EXT_gpu_shader5", kToscFeatureGpuShader5},
    {"GL_OES_texture_storage_multisample_2d_array", kToscFeatureTextureStorageMultisample2DArray},
    {"GL_KHR_blend_equation_advanced", kToscFeatureBlendEquationAdvanced},
    {"GL_EXT_primitive_bounding_box", kToscFeaturePrimitiveBoundingBox},
    {"GL_EXT_texture_cube_map_array", kToscFeatureTextureCubeMapArray},
    {"GL_ANDROID_extension_pack_es31a", kToscFeatureAndroidExtensionPack},
    {"GL_OVR_multiview", kToscFeatureMultiview},
    {"GL_OVR_multiview2", kToscFeatureMultiview2},
    {"GL_EXT_shader_non_constant_global_initializers", kToscFeatureNonConstantGlobalInitializers},
    {"GL_EXT_clip_cull_distance", kToscFeatureClipCullDistance, Support::ClipCullDistance},
    {"GL_EXT_shader_framebuffer_fetch", kToscFeatureFramebufferFetch, Support::FramebufferFetch},
    {"GL_TOVN_shader_framebuffer_fetch_noncoherent", kToscFeatureFramebufferFetch, Support::FramebufferFetch},
    {"GL_ARM_shader_framebuffer_fetch_depth_stencil", kToscFeatureFramebufferFetchDepthStencil,
     Support::FetchDepthStencil},
    {"GL_NV_shader_noperspective_interpolation", kAlwaysOffered},
};

// Macros that glslang defines for extensions outside the table.
constexpr char kForeignMacros[] =
    "#undef GL_EXT_frag_depth\n"
    "#undef GL_EXT_shader_texture_lod\n"
    "#undef GL_EXT_shadow_samplers\n"
    "#undef GL_EXT_fragment_shading_rate\n"
    "#undef GL_EXT_shader_implicit_conversions\n"
    "#undef GL_EXT_shader_integer_mix\n"
    "#undef GL_EXT_blend_func_extended\n"
    "#undef GL_OES_geometry_shader\n"
    "#undef GL_OES_geometry_point_size\n"
    "#undef GL_OES_gpu_shader5\n"
    "#undef GL_OES_primitive_bounding_box\n"
    "#undef GL_OES_shader_io_blocks\n"
    "#undef GL_OES_tessellation_shader\n"
    "#undef GL_OES_tessellation_point_size\n"
    "#undef GL_OES_texture_buffer\n"
    "#undef GL_OES_texture_cube_map_array\n"
    "#undef GL_EXT_null_initializer\n"
    "#undef GL_EXT_subgroup_uniform_control_flow\n"
    "#undef GL_EXT_device_group\n"
    "#undef GL_EXT_multiview\n"
    "#undef GL_EXT_terminate_invocation\n"
    "#undef GL_GOOGLE_cpp_style_line_directive\n"
    "#undef GL_GOOGLE_include_directive\n"
    "#undef GL_NV_shader_sm_builtins\n";

// Built-in variables that glslang lacks are parsed under names of their own.
constexpr char kPrivateNames[] =
    "#define gl_ClipDistance tosc_ClipDistance\n"
    "#define gl_CullDistance tosc_CullDistance\n"
    "#define gl_LastFragData tosc_LastFragData\n"
    "#define gl_LastFragDepthARM tosc_LastFragDepthARM\n"
    "#define gl_LastFragStencilARM tosc_LastFragStencilARM\n";

// The conversions of GL_EXT_YUV_target, which are matrices here.
constexpr char kYuvConversions[] =
    "#define yuvCscStandardEXT highp mat4\n"
    "#define itu_601 mat4(.257,-.148,.439,0, .504,-.291,-.368,0, .098,.439,-.071,0, .0625,.5,.5,1)\n"
    "#define itu_601_full_range mat4(.299,-.169,.5,0, .587,-.331,-.419,0, .114,.5,-.081,0, 0,.5,.5,1)\n"
    "#define itu_709 mat4(.183,-.101,.439,0, .614,-.338,-.399,0, .062,.439,-.04,0, .0625,.5,.5,1)\n"
    "#define rgb_2_yuv(color, standard) vec3((standard) * vec4(color, 1))\n"
    "#define yuv_2_rgb(color, standard) vec3(inverse(standard) * vec4(color, 1))\n";

// The distances are also members of gl_in and gl_out, which get a second block for them.
constexpr std::string_view kDistances[] = {"gl_ClipDistance", "gl_CullDistance"};
constexpr std::string_view kVertexBlock = "gl_PerVertex", kDistanceBlock = "tosc_PerVertex";
constexpr char kDistanceLimits[] =
    "#define gl_MaxClipDistances 8\n"
    "#define gl_MaxCullDistances 8\n"
    "#define gl_MaxCombinedClipAndCullDistances 8\n";

// Words that glslang takes for the language's own too early. They are free for a shader's own functions and
// variables before `version`, unless it enables the extension that has them.
struct LaterWords {
    int version;
    std::string_view extension;
    std::string_view words;  // with a space on both sides
};

constexpr int kNever = INT_MAX;

constexpr LaterWords kLaterWords[] = {
    {300, "", " active case common filter partition "},
    {310, "", " imageLoad imageStore memoryBarrier shared textureGather textureGatherOffset "},
    {320, "GL_EXT_gpu_shader5", " fma precise textureGatherOffsets "},
    {320, "GL_OES_shader_multisample_interpolation",
     " interpolateAtCentroid interpolateAtOffset interpolateAtSample "},
    {320, "GL_OES_shader_image_atomic",
     " imageAtomicAdd imageAtomicAnd imageAtomicCompSwap imageAtomicExchange imageAtomicMax imageAtomicMin"
     " imageAtomicOr imageAtomicXor "},
    {kNever, "",
     " absoluteDifference addSaturate atomicLoad atomicStore average averageRounded"
     " beginInvocationInterlockARB controlBarrier countLeadingZeros countTrailingZeros debugPrintfEXT"
     " dFdxCoarse dFdxFine dFdyCoarse dFdyFine doubleBitsToInt64 doubleBitsToUint64"
     " endInvocationInterlockARB float16BitsToInt16 float16BitsToUint16 fwidthCoarse fwidthFine"
     " halfBitsToInt16 halfBitsToUint16 halhBitsToInt16 helperInvocationEXT imageAtomicLoad"
     " imageAtomicStore int16BitsToFloat16 int16BitsToHalf int64BitsToDouble multiply32x16 nonprivate"
     " pack16 pack32 pack64 packFloat2x16 packInt2x16 packInt2x32 packInt4x16 packUint2x16 packUint2x32"
     " packUint4x16 queuefamilycoherent shadercallcoherent shadow2DEXT shadow2DProjEXT subtractSaturate"
     " texelGradFetch texelGradFetchOffset texelProjFetch texelProjFetchOffset texelProjGradFetch"
     " texture2DGradEXT texture2DLodEXT texture2DProjGradEXT texture2DProjLodEXT textureCubeGradEXT"
     " textureCubeLodEXT textureFootprintClampNV textureFootprintGradClampNV textureFootprintGradNV"
     " textureFootprintLodNV textureFootprintNV uint16BitsToFloat16 uint16BitsToHalf uint64BitsToDouble"
     " unpack16 unpack32 unpack8 unpackFloat2x16 unpackInt2x16 unpackInt2x32 unpackInt4x16 unpackUint2x16"
     " unpackUint2x32 unpackUint4x16 workgroupcoherent "},
};

// Null for a word that is free, or the language's own, in all versions.
const LaterWords* FindLaterWord(std::string_view name) {
    static const auto kGroups = [] {
        std::unordered_map<std::string_view, const LaterWords*> groups;
        for (const LaterWords& later : kLaterWords) {
            for (size_t start = 1, end; start < later.words.size(); start = end + 1) {
                end = later.words.find(' ', start);
                groups.emplace(later.words.substr(start, end - start), &later);
            }
        }
        return groups;
    }();
    const auto found = kGroups.find(name);
    return found != kGroups.end() ? found->second : nullptr;
}

const Extension* FindExtension(std::string_view name) {
    for (const Extension& extension : kExtensions) {
        if (extension.name == name) return &extension;
    }
    return nullptr;
}

bool IsNameCharacter(char c) {
    return std::isalnum(static_cast<unsigned char>(c)) || c == '_';
}

// Behind the bracket that closes the one at `start`.
size_t EndOfIndex(std::string_view text, size_t start) {
    int open = 0;
    do {
        open += text[start] == '[' ? 1 : text[start] == ']' ? -1 : 0;
    } while (++start < text.size() && open > 0);
    return start;
}

size_t SkipSpaces(std::string_view text, size_t start) {
    return std::min(text.find_first_not_of(" \t\r\n", start), text.size());
}

class Adapter {
public:
    Adapter(std::string_view source, ToscStage stage, const Limits& limits)
        : source(source), stage(stage), limits(limits) {}

    ParserSource Run() {
        WritePreamble();
        while (at < source.size()) {
            char c = source[at];
            if (source.substr(at).starts_with("//")) {
                Copy(source.find('\n', at));
            } else if (source.substr(at).starts_with("/*")) {
                const size_t end = source.find("*/", at + 2), start = result.text.size();
                Copy(end == std::string_view::npos ? end : end + 2);
                // glslang joins no lines before version 300, and refuses to even here.
                if (version < 300) std::replace(result.text.begin() + start, result.text.end(), '\\', ' ');
            } else if (c == '#' && lineStart) {
                Directive();
                begun = true;
            } else if (IsNameCharacter(c)) {
                Word();
            } else {
                OtherCharacter(c);
            }
        }
        if (yuvTarget && source.find("itu_") != source.npos) result.yuvConversions = kYuvConversions;
        return std::move(result);
    }

private:
    void WritePreamble() {
        // Macros may only be undefined while this extension is on.
        result.preamble = "#extension GL_EXT_spirv_intrinsics : enable\n";
        for (const Extension& extension : kExtensions) {
            bool offered = limits.Offers(extension.feature);
            std::string name(extension.name);
            result.preamble += "#undef " + name + "\n";
            if (offered) result.preamble += "#define " + name + " 1\n";
            // The declarations of their distances may come before the line that allows arrays of vertices.
            bool allowsVertexArrays = extension.feature == kToscFeatureGeometryShader ||
                                      extension.feature == kToscFeatureTessellationShader ||
                                      extension.feature == kToscFeatureAndroidExtensionPack;
            if (offered && allowsVertexArrays && HasVertexArrays() && source.find(name) != source.npos)
                result.preamble += "#extension " + name + " : enable\n";
        }
        result.preamble += kForeignMacros;
        result.preamble += "#extension GL_EXT_spirv_intrinsics : disable\n";
        result.preamble += kPrivateNames;
    }

    // At a name, a keyword or a number.
    void Word() {
        std::string_view name = NameAt(at);
        const bool isNumber = std::isdigit(static_cast<unsigned char>(name[0]));
        if (inExpression && isNumber && std::strchr("uU", name.back()) && version >= 300)
            result.evaluatesConditions = true;
        if (name == kVertexBlock && RedeclareVertices()) return;
        if (name == "layout" && result.framebufferFetch && CoherentLayout()) return;
        if (at == lastFragDataDeclaration && result.framebufferFetch && version < 300)
            result.text += "varying ";
        bool fetched = name == "inout" && depth == 0 && result.framebufferFetch;
        // A shader that writes YUV has just this output.
        bool yuv = name == "yuv" && yuvTarget && depth == 1 && (InLayout() || macros.count(lastCallee));
        if (IsFree(name)) result.text += kFreedNamePrefix;
        result.text += fetched ? "out" : yuv ? "location = 0" : AsParsed(name);
        result.yuvOutput |= yuv;
        at += name.size();
        if (fetched) inFetchedOutput = true;
        isBehindName = name != "struct" && lastName != "struct";
        lastName = name;
        lineStart = false;
        begun = true;
        if (name.starts_with("gl_SampleMask")) SampleMask(name);
    }

    bool InLayout() const { return depth == 1 && lastCallee == "layout"; }

    // Whether glslang would take a name of the shader's own for a word of the language.
    bool IsFree(std::string_view name) const {
        if (name.starts_with("subgroup")) return HasRoomForPrefix(name);
        if (InLayout()) return false;
        const LaterWords* later = FindLaterWord(name);
        return later && version < later->version && !IsEnabled(later->extension);
    }

    // At an opening brace outside of others, or in a macro: whether it may begin a block with the name of a
    // function. Those of the language begin with a small letter, but for two of geometry shaders.
    bool MayNameBlockAsFunction() const {
        if (inExpression || macros.count(lastName) || macros.count(lastCallee)) return true;
        return isBehindName && (std::islower(static_cast<unsigned char>(lastName[0])) ||
                                lastName.starts_with('E') || callees.count(lastName));
    }

    bool IsEnabled(std::string_view extension) const {
        return !extension.empty() && (enabled.count(extension) || enabled.count("all") ||
                                      enabled.count("GL_ANDROID_extension_pack_es31a"));
    }

    // At a layout: copies it without the word that lets fetches wait for a barrier, which glslang doesn't
    // know. Here they see the latest pixels anyway. False when the layout hasn't got the word.
    bool CoherentLayout() {
        constexpr std::string_view kWord = "noncoherent";
        const size_t close = std::min(source.find(')', at), source.size());
        std::string layout(source.substr(at, close - at));
        const size_t word = layout.find(kWord);
        if (word == layout.npos) return false;
        const size_t comma = layout.find(',', word);
        // The last one goes with the comma or the bracket in front of it.
        const size_t start = comma == layout.npos ? layout.find_last_of("(,", word) : word;
        layout.erase(start, comma == layout.npos ? comma : comma + 1 - start);
        if (layout.find('(') != layout.npos) result.text += layout + ")";
        at = std::min(close + 1, source.size());
        return true;
    }

    // Behind the name of one of these arrays. They have one element, but glslang doesn't know their length
    // and takes no variable index into the output.
    void SampleMask(std::string_view name) {
        constexpr std::string_view kLength = ".length()";
        if (source.substr(at).starts_with(kLength)) {
            result.text.replace(result.text.size() - name.size(), name.size(), "1");
            at += kLength.size();
        } else if (name == "gl_SampleMask" && source.substr(at).starts_with("[")) {
            size_t end = EndOfIndex(source, at);
            std::string_view index = source.substr(at, end - at);
            if (index.find_first_not_of("[0123456789]") == index.npos) return;
            result.text += "[0]";
            at = end;
        }
    }

    bool HasVertexArrays() const { return ToscStage::TessControl <= stage && stage <= ToscStage::Geometry; }

    // What stands behind a block's members, of which one is at `member`: the name of its instance, if any.
    std::string_view InstanceAround(size_t member) const {
        size_t block = source.rfind(kVertexBlock, member), close = source.find('}', block);
        if (block == std::string_view::npos || close == std::string_view::npos || close < member) return {};
        return source.substr(close + 1, source.find(';', close) - close - 1);
    }

    // At the name of the block of a vertex's built-in values, which the shader may declare again. Distances
    // get declarations of their own, in front of the others. False when there are none.
    bool RedeclareVertices() {
        size_t open = SkipSpaces(source, at + kVertexBlock.size()), close = source.find('}', open);
        if (!source.substr(open).starts_with('{') || close == std::string_view::npos) return false;
        const std::string direction = " " + std::string(lastName) + " ", instance(InstanceAround(open));
        const bool isArray = instance.find("gl_") != std::string::npos;
        std::string distances, others;
        for (size_t next = open + 1, end; next < close; next = end) {
            end = std::min(source.find(';', next), close - 1) + 1;
            std::string member(source.substr(next, end - next));
            bool isDistance = std::ranges::any_of(
                kDistances, [&](std::string_view name) { return member.find(name) != std::string::npos; });
            (isDistance ? distances : others) += member + (isDistance && !isArray ? direction : "");
        }
        if (distances.empty()) return false;
        if (others.find(';') == others.npos) others = "highp vec4 gl_Position;";  // it can't be empty
        if (isArray) {
            distances =
                std::string(kDistanceBlock) + "{" + distances + "}" + PrivateName(instance) + ";" + direction;
        }
        result.text += distances + std::string(kVertexBlock) + "{" + others + "}" + instance;
        at = close + 1 + instance.size();
        return true;
    }

    // At a backslash: whether it has joined two lines. glslang does that from version 300 on only. The line
    // break moves behind the joined line, so that messages keep their line numbers.
    bool JoinLines() {
        const size_t lineBreak = at + (source.substr(at + 1).starts_with('\r') ? 2 : 1);
        if (version >= 300 || !source.substr(lineBreak).starts_with('\n')) return false;
        at = lineBreak + 1;
        ++joinedLines;
        return true;
    }

    void OtherCharacter(char c) {
        if (c == '\\' && JoinLines()) return;
        if (inFetchedOutput && depth == 0 && std::strchr(";,[", c)) {
            result.fetchedOutputs.emplace(lastName);
            inFetchedOutput = c == ',';
        }
        if (inExpression && (c == '/' || c == '%')) result.evaluatesConditions = true;
        if (c == '{' && depth == 0) {
            result.mayNameBlockAsFunction |= MayNameBlockAsFunction();
            lastCallee = {};
        }
        if (c == '(' && depth == 0) callees.insert(lastCallee = lastName);
        if (!inExpression && (c == '{' || c == '(')) depth++;
        if (!inExpression && (c == '}' || c == ')'))
            depth = std::max(depth - 1, 0);  // a macro may have opened it
        const bool isSpace = std::isspace(static_cast<unsigned char>(c));
        lineStart = c == '\n' || (lineStart && isSpace);
        begun |= !isSpace;
        isBehindName &= isSpace;
        if (c == '\n' && (at == 0 || source[at - 1] != '\\')) inExpression = false;
        Copy(at + 1);
        if (c == '\n') result.text.append(std::exchange(joinedLines, 0), '\n');
    }

    std::string_view NameAt(size_t start) const {
        size_t end = start;
        while (end < source.size() && IsNameCharacter(source[end])) end++;
        return source.substr(start, end - start);
    }

    // glslang wants #version on the first line, where sources often have a licence or an empty line. The
    // line breaks move behind it, so that messages keep their line numbers.
    void MoveVersionToTop(size_t directiveStart) {
        const auto lineBreaks = std::count(result.text.begin(), result.text.begin() + directiveStart, '\n');
        result.text.erase(0, directiveStart);
        Copy(std::min(source.find_first_of("/\r\n", at), source.size()));
        result.text += ' ';  // which glslang wants in front of a comment
        result.text.append(lineBreaks, '\n');
    }

    void Copy(size_t end) {
        end = std::min(end, source.size());
        result.text += source.substr(at, end - at);
        at = end;
    }

    // glslang expands these macros, but denies that they are defined. Before version 300 it refuses two
    // underscores in a row in all names but its own.
    std::string AsParsed(std::string_view name) const {
        const bool isAskedFor = lastName == "defined" || lastName == "ifdef" || lastName == "ifndef";
        const bool isComputed = name == "__VERSION__" || name == "__LINE__" || name == "__FILE__";
        std::string parsed(isAskedFor && isComputed ? "GL_ES" : name);
        if (version >= 300 || isComputed || name == "__samplerExternal2DY2YEXT") return parsed;
        for (size_t at = 0; (at = parsed.find("__", at)) != parsed.npos;)
            parsed.insert(++at, kFreedNamePrefix);
        return parsed;
    }

    void CopySpaces() {
        while (at < source.size() && (source[at] == ' ' || source[at] == '\t')) Copy(at + 1);
    }

    // Of all branches the one counts that leaves the fewest brackets open: one too few is made up for at the
    // next closing bracket outside of others, one too many never is.
    void EndBranch() {
        BranchDepths& depths = branchDepths.back();
        depths.least = std::min(depths.least, depth);
        depth = depths.before;
    }

    // At a '#': copies up to the end of an extension's name, or past the directive's own name.
    void Directive() {
        size_t start = result.text.size();
        Copy(at + 1);
        CopySpaces();
        std::string_view directive = NameAt(at);
        Copy(at + directive.size());
        lastName = directive;
        if (directive == "version") {
            CopySpaces();
            std::string_view number = NameAt(at);
            std::from_chars(number.data(), number.data() + number.size(), version);
            if (!begun) MoveVersionToTop(start);
        }
        if (directive.starts_with("if")) {
            branch.push_back(nextBranch++);
            branchDepths.push_back({depth});
        } else if (directive.starts_with("el") && !branch.empty()) {
            branch.back() = nextBranch++;
            EndBranch();
            branchDepths.back().hasElse = directive == "else";
        } else if (directive == "endif" && !branch.empty()) {
            EndBranch();
            if (!branchDepths.back().hasElse) EndBranch();  // an empty one
            depth = branchDepths.back().least;
            branch.pop_back();
            branchDepths.pop_back();
        }
        if (directive == "define") macros.insert(NameAt(SkipSpaces(source, at)));
        inExpression = directive == "define" || directive == "if" || directive == "elif";
        if (directive != "extension") return;
        CopySpaces();
        std::string_view name = NameAt(at);
        const Extension* extension = FindExtension(name);
        const size_t end = std::min(source.find_first_of("\r\n", at), source.size());
        const bool on = source.substr(at, end - at).find("disable") == std::string_view::npos;
        // The distances need version 300.
        const bool isOffered = extension && limits.Offers(extension->feature) &&
                               (version >= 300 || extension->support != Support::ClipCullDistance);
        if (on && (isOffered || name == "all")) enabled.insert(name);
        if (name == "all") return;
        if (!isOffered) {
            // A name that glslang doesn't know, so that it answers as for any unknown extension.
            result.text += "gl_";
            result.text += name.substr(std::min<size_t>(name.size(), 3));
            at += name.size();
            return;
        }
        if (extension->feature == kToscFeatureYuvTarget) yuvTarget = true;
        if (extension->support == Support::Parser) {
            result.text += extension->parserName.empty() ? name : extension->parserName;
            at += name.size();
            return;
        }
        // The whole line becomes the declarations.
        at = end;
        result.text.resize(start);
        // The directive may be repeated, but in another branch it can be the only one that counts.
        auto earlier = declared.find(extension->support);
        if (!on || (earlier != declared.end() && branch.starts_with(earlier->second))) return;
        declared[extension->support] = branch;
        result.text += Declarations(extension->support);
    }

    // Where the shader declares a built-in variable itself, as it may to give it a size or a precision: at
    // the precision, or else at the type.
    size_t FindDeclaration(std::string_view type, std::string_view name) const {
        auto wordBefore = [&](size_t i, std::string_view word) {
            std::string_view before = source.substr(0, i);
            before = before.substr(0, before.find_last_not_of(" \t") + 1);
            return before.ends_with(word) ? before.size() - word.size() : std::string_view::npos;
        };
        for (size_t i = source.find(name); i != std::string_view::npos; i = source.find(name, i + 1)) {
            size_t start = wordBefore(i, type);
            if (start == std::string_view::npos || InstanceAround(i).find("gl_") != std::string_view::npos)
                continue;
            return std::min(
                {start, wordBefore(start, "lowp"), wordBefore(start, "mediump"), wordBefore(start, "highp")});
        }
        return std::string_view::npos;
    }

    std::string DeclareDistances(const std::string& type, const char* name) const {
        return FindDeclaration("float", name) == std::string_view::npos ? type + " " + name + "[8]; " : "";
    }

    // The distances of the vertices in gl_in or gl_out.
    std::string DeclareVertices(const std::string& direction) const {
        const std::string name = "gl_" + direction;
        for (std::string_view distance : kDistances) {
            for (size_t i = source.find(distance); i != std::string_view::npos;
                 i = source.find(distance, i + 1)) {
                if (InstanceAround(i).find(name) != std::string_view::npos) return "";
            }
        }
        return direction + " " + std::string(kDistanceBlock) +
               " { highp float gl_ClipDistance[8]; highp float gl_CullDistance[8]; } " + PrivateName(name) +
               "[]; ";
    }

    std::string Declarations(Support support) {
        bool fragment = stage == ToscStage::Fragment;
        bool version100 = version < 300;
        std::string input = version100 ? "varying " : "in ";
        switch (support) {
            case Support::ClipCullDistance: {
                result.preamble += kDistanceLimits;
                if (stage == ToscStage::Compute) return "";
                std::string vertices = HasVertexArrays() ? DeclareVertices("in") : "";
                if (stage == ToscStage::TessControl) return vertices + DeclareVertices("out");
                std::string type = fragment ? "in highp float" : "out highp float";
                return vertices + DeclareDistances(type, "gl_ClipDistance") +
                       DeclareDistances(type, "gl_CullDistance");
            }
            case Support::FramebufferFetch:
                result.framebufferFetch = fragment;
                if (!fragment || !version100 || lastFragDataDeclaration != std::string_view::npos) return "";
                return input + "mediump vec4 gl_LastFragData[gl_MaxDrawBuffers];";
            case Support::FetchDepthStencil:
                if (!fragment) return "";
                return input + "highp float gl_LastFragDepthARM; " +
                       (version100 ? "varying mediump float " : "flat in lowp int ") +
                       "gl_LastFragStencilARM;";
            default:
                return "";
        }
    }

    std::string_view source;
    ToscStage stage;
    const Limits& limits;
    const size_t lastFragDataDeclaration = FindDeclaration("vec4", "gl_LastFragData");
    size_t at = 0;
    bool lineStart = true;
    int depth = 0;  // of braces and parentheses
    int version = 100;
    bool begun = false;  // more than spaces and comments has been seen
    std::string_view lastName;
    bool isBehindName = false;    // and not of a struct, with nothing but spaces and comments between
    std::string_view lastCallee;  // in front of the latest bracket outside of others
    std::set<std::string_view> callees;
    bool inFetchedOutput = false;
    bool inExpression = false;  // of a macro or a condition
    size_t joinedLines = 0;
    bool yuvTarget = false;
    std::set<std::string_view> enabled;  // extensions
    std::set<std::string_view> macros;
    // The branches of the preprocessor's conditions around the current line, and around the declarations.
    std::u32string branch;
    struct BranchDepths {
        int before, least = INT_MAX;  // `depth` in front of the condition, and the least behind its branches
        bool hasElse = false;
    };
    std::vector<BranchDepths> branchDepths;
    char32_t nextBranch = 0;
    std::map<Support, std::u32string> declared;
    ParserSource result;
};

bool IsCalled(std::string_view text, std::string_view name) {
    for (size_t at = text.find(name); at != text.npos; at = text.find(name, at + name.size())) {
        if (text.substr(SkipSpaces(text, at + name.size())).starts_with('(')) return true;
    }
    return false;
}

}  // namespace

std::string PickDistances(std::string expanded) {
    for (const std::string_view name : {"gl_in", "gl_out"}) {
        for (size_t at = expanded.find(name); at != expanded.npos; at = expanded.find(name, at + 1)) {
            const std::string_view text = expanded;
            const size_t index = SkipSpaces(text, at + name.size());
            if (!text.substr(index).starts_with('[')) continue;
            const size_t dot = SkipSpaces(text, EndOfIndex(text, index));
            const std::string_view member = text.substr(SkipSpaces(text, dot + 1));
            const bool isDistance = std::ranges::any_of(kDistances, [&](std::string_view distance) {
                return member.starts_with(PrivateName(distance));
            });
            if (text.substr(dot).starts_with('.') && isDistance)
                expanded.replace(at, name.size(), PrivateName(name));
        }
    }
    return expanded;
}

std::string FreeBlockNames(std::string expanded) {
    int depth = 0;
    for (size_t at = 0; at < expanded.size(); ++at) {
        depth += expanded[at] == '{' ? 1 : expanded[at] == '}' ? -1 : 0;
        if (expanded[at] != '{' || depth != 1) continue;
        const auto wordBefore = [&](size_t i) {
            size_t end = i;
            while (end != 0 && std::isspace(static_cast<unsigned char>(expanded[end - 1]))) --end;
            size_t start = end;
            while (start != 0 && IsNameCharacter(expanded[start - 1])) --start;
            return std::pair(start, std::string_view(expanded).substr(start, end - start));
        };
        const auto [start, name] = wordBefore(at);
        if (name.empty() || name == "struct" || wordBefore(start).second == "struct") continue;
        if (name.starts_with("gl_") || name.starts_with(kPrivatePrefix)) continue;
        // With the prefix, one that a function has, too, is refused for its length.
        if (!HasRoomForPrefix(name) && !IsCalled(expanded, name)) continue;
        expanded.insert(start, kFreedNamePrefix);
        at += kFreedNamePrefix.size();
    }
    return expanded;
}

ParserSource PrepareSource(std::string_view source, ToscStage stage, const Limits& limits) {
    return Adapter(source, stage, limits).Run();
}

}  // namespace tosc
