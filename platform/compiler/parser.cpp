#include "platform/compiler/parser.h"

#include <glslang/MachineIndependent/ParseHelper.h>
#include <glslang/MachineIndependent/preprocessor/PpContext.h>
#include <glslang/MachineIndependent/preprocessor/PpTokens.h>

#include <algorithm>
#include <climits>
#include <cstring>
#include <new>
#include <optional>
#include <unordered_map>
#include <utility>

#include "platform/compiler/glslnames.h"
#include "platform/compiler/limits.h"
#include "platform/compiler/parserconditions.h"

using namespace glslang;

int yyparse(TParseContext* parser);

namespace tosc {
namespace {

struct Extension {
    std::string_view name;
    E_TOSC_SHADERLIMIT_NAME feature;
    const char* sameAs = nullptr;
};

// No client knows this name, and so none withholds the feature.
constexpr E_TOSC_SHADERLIMIT_NAME kAlwaysOffered = static_cast<E_TOSC_SHADERLIMIT_NAME>(0);

constexpr char kClipDistances[] = "GL_EXT_clip_cull_distance";
constexpr char kFetch[] = "GL_EXT_shader_framebuffer_fetch";
constexpr char kFetchDepthStencil[] = "GL_ARM_shader_framebuffer_fetch_depth_stencil";
constexpr char kYuvTarget[] = "GL_EXT_YUV_target";

constexpr Extension kExtensions[] = {
    {"GL_OES_standard_derivatives", kToscFeatureStandardDerivatives},
    {"GL_OES_texture_3D", kToscFeatureTexture3D},
    {"GL_OES_EGL_image_external", kToscFeatureEglImageExternal},
    {"GL_OES_EGL_image_external_essl3", kToscFeatureEglImageExternalEssl3},
    {kYuvTarget, kToscFeatureYuvTarget},
    {"GL_EXT_geometry_shader", kToscFeatureGeometryShader},
    {"GL_EXT_geometry_point_size", kToscFeatureGeometryPointSize},
    {"GL_EXT_geometry_shader_point_size", kToscFeatureGeometryPointSize, "GL_EXT_geometry_point_size"},
    {"GL_EXT_tessellation_shader", kToscFeatureTessellationShader},
    {"GL_EXT_tessellation_point_size", kToscFeatureTessellationPointSize},
    {"GL_EXT_tessellation_shader_point_size", kToscFeatureTessellationPointSize,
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
    {kClipDistances, kToscFeatureClipCullDistance},
    {kFetch, kToscFeatureFramebufferFetch},
    {"GL_TOVN_shader_framebuffer_fetch_noncoherent", kToscFeatureFramebufferFetch, kFetch},
    {kFetchDepthStencil, kToscFeatureFramebufferFetchDepthStencil},
    {"GL_NV_shader_noperspective_interpolation", kAlwaysOffered},
};

// Words that glslang takes for the language's own too early. They are free for a shader's own functions and
// variables before `version`, unless it enables the extension that has them.
struct LaterWords {
    int version;
    const char* extension;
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
     " devicecoherent dFdxCoarse dFdxFine dFdyCoarse dFdyFine doubleBitsToInt64 doubleBitsToUint64"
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

// The shader that this thread parses.
struct Parsing {
    const Limits& limits;
    ParserNotes* notes;
    TParseContext* parser = nullptr;  // comes after the built-in variables
    int depth = 0;                    // of brackets and braces
    int lastKind = EndOfInput;        // of tokens
    std::string lastName = {};
    bool isFetched = false;                 // the variable being declared
    bool hasDistances = false;              // of clipping or culling
    std::optional<bool> isImplierKnown;     // of the extension being turned on or off
    std::set<std::string> redeclared = {};  // distances
};
// Where a thread's variables begin 16 bytes into a page, the sanitizers take what lies in front for their
// size, and end the program.
alignas(32) thread_local Parsing* current = nullptr;

void ForOffered(int version, auto action) {
    for (const Extension& extension : kExtensions) {
        const bool isTooNew = extension.name == kClipDistances && version < 300;
        if (current->limits.Offers(extension.feature) && !isTooNew) action(extension);
    }
}

// Before version 300, glslang refuses two underscores in a row in all names but its own.
std::string WithoutPairs(std::string name) {
    for (size_t at = 0; (at = name.find("__", at)) != name.npos;) name.insert(++at, kFreedNamePrefix);
    return name;
}

// In the place of glslang's own class, for shaders and for the built-in variables.
class Parser final : public TParseContext {
public:
    using TParseContext::TParseContext;

    // To the parser, any other extension is an unknown one.
    void initializeExtensionBehavior() override {
        ForOffered(version, [&](const Extension& extension) {
            extensionBehavior[TString(extension.name)] = EBhDisable;
        });
    }

    using TParseContext::updateExtensionBehavior;
    // An extension with two names is on by either.
    void updateExtensionBehavior(const char* name, TExtensionBehavior behavior) override {
        TParseContext::updateExtensionBehavior(name, behavior);
        for (const Extension& extension : kExtensions) {
            if (extension.sameAs && extensionTurnedOn(extension.name.data()))
                extensionBehavior[extension.sameAs] = getExtensionBehavior(extension.name.data());
        }
    }
    // Is called again for each extension that one brings with it. A known one brings even what isn't offered
    // by itself, an unknown one brings nothing.
    void updateExtensionBehavior(int line, const char* const name, const char* behavior) override {
        if (!current->isImplierKnown.value_or(true)) return;
        if (current->isImplierKnown) extensionBehavior.emplace(name, EBhDisable);
        const bool isKnown = extensionBehavior.count(name) != 0;
        const std::optional<bool> outer = std::exchange(current->isImplierKnown, isKnown);
        TParseContext::updateExtensionBehavior(line, name, behavior);
        current->isImplierKnown = outer;
    }

    // Refuses some extensions by the stage, though an unknown one only gets a warning.
    void checkExtensionStage(const TSourceLoc&, const char*) override {}

    // Distances in the blocks of built-in variables would cost code where a shader has none.
    void finish() override {
        TParseContext::finish();
        if (parsingBuiltins || extensionTurnedOn(kClipDistances) || current->hasDistances) return;
        for (const char* name : {"gl_in", "gl_out", "gl_Position"}) {
            TSymbol* symbol = symbolTable.find(name);
            if (!symbol || symbol->isReadOnly()) continue;
            const TAnonMember* member = symbol->getAsAnonMember();
            const TType& block = member ? member->getAnonContainer().getType() : symbol->getType();
            if (block.getBasicType() != EbtBlock) continue;
            for (const TTypeLoc& each : *block.getStruct()) {
                if (each.type->getFieldName().find("Distance") != TString::npos) each.type->hideMember();
            }
        }
    }

    // Of a macro's name.
    void reservedPpErrorCheck(const TSourceLoc& line, const char* name, const char* directive) override {
        constexpr std::string_view kComputed[] = {"__LINE__", "__FILE__", "__VERSION__"};
        const bool isFree = version < 300 && !std::ranges::count(kComputed, name);
        TParseContext::reservedPpErrorCheck(line, isFree ? WithoutPairs(name).c_str() : name, directive);
    }

    // glslang joins lines from version 300 on only.
    bool lineContinuationCheck(const TSourceLoc&, bool isInComment) override {
        return version >= 300 || !isInComment;
    }

    // FindVersion takes "es" for granted.
    void notifyVersion(int line, int number, const char* profile) override {
        TSourceLoc place = getCurrentLoc();
        place.line = line;
        if (number >= 300 && !profile) error(place, "must be followed by es", "#version", "");
    }

    void handlePragma(const TSourceLoc& line, const TVector<TString>& words) override {
        constexpr std::string_view kAllInvariant[] = {"STDGL", "invariant", "(", "all", ")"};
        current->notes->allInvariant |= std::ranges::equal(words, kAllInvariant);
        TParseContext::handlePragma(line, words);
    }

    // As in the class above, but for the conditions.
    bool parseShaderStrings(TPpContext& preprocessor, TInputScanner& text, bool isVersionMisplaced) override {
        currentScanner = &text;
        preprocessor.setInput(text, isVersionMisplaced);
        ReadShader(&preprocessor, text);
        yyparse(this);
        finish();
        return numErrors == 0;
    }
};
static_assert(sizeof(Parser) == sizeof(TParseContext));

bool IsFetching() {
    TParseContext* parser = current->parser;
    return parser && parser->getLanguage() == EShLangFragment && parser->extensionTurnedOn(kFetch);
}

// Whether glslang would take a name of the shader's own for a word of the language.
bool IsFree(std::string_view name) {
    if (name.starts_with("subgroup")) return true;
    const LaterWords* later = FindLaterWord(name);
    return later && current->parser->version < later->version &&
           !current->parser->extensionTurnedOn(later->extension);
}

// The extension of a built-in variable that parserbuiltins.cpp adds; null for other names.
const char* ExtensionOf(const std::string& name) {
    if (!name.starts_with("gl_")) return nullptr;
    if (name.find("Distance") != name.npos) return kClipDistances;
    return name == "gl_LastFragData"         ? kFetch
           : name.starts_with("gl_LastFrag") ? kFetchDepthStencil
                                             : nullptr;
}

std::string Freed(const std::string& name) {
    return std::string(kFreedNamePrefix) + name;
}

// A built-in variable by the name that it has for the parser. Shaders may declare them again: the distances
// to give them a size, which makes others beside the members of blocks, and the pixel for another precision,
// which makes no difference.
std::string BuiltInName(const std::string& name) {
    const int last = current->lastKind;
    const bool hasType =
        last == PpAtomIdentifier &&
        (current->lastName == "float" || current->lastName == "int" || current->lastName == "vec4");
    const bool isDeclared = current->depth == 0 && (hasType || last == ',' || last == ']');
    const bool isMember = hasType || last == '.';
    current->hasDistances |= name.ends_with("Distance");
    if (isDeclared && name.ends_with("Distance")) current->redeclared.insert(name);
    const bool isOther = isDeclared || (!isMember && current->redeclared.count(name));
    return isOther ? Freed(Freed(name)) : Freed(name);
}

// A shader's name as the parser gets it.
std::string ParserName(const std::string& name) {
    const char* extension = ExtensionOf(name);
    if (!current->parser) return extension ? Freed(name) : name;
    if (extension) return current->parser->extensionTurnedOn(extension) ? BuiltInName(name) : name;
    if (IsFree(name)) return Freed(name);
    const bool isRefused = current->parser->version < 300 && name != "__samplerExternal2DY2YEXT";
    return isRefused ? WithoutPairs(name) : name;
}

// What the parser doesn't keep.
void Note(int kind) {
    current->depth += (kind == '(' || kind == '{') - (kind == ')' || kind == '}');
    if (current->isFetched && (kind == ';' || kind == ',' || kind == '[')) {
        current->notes->fetchedOutputs.insert(current->lastName);  // or a type in front of its size
        current->isFetched = kind != ';';
    }
}

void Rename(TPpToken* token) {
    const std::string name = token->name;
    const bool isFetched = name == "inout" && current->depth == 0 && IsFetching();
    const std::string parserName = isFetched ? "out" : ParserName(name);
    // Its own words are all short, so that a name without room for the prefix needs none.
    if (parserName.size() < sizeof token->name) std::strcpy(token->name, parserName.c_str());
    current->isFetched |= isFetched;
    current->lastName = name;
}

}  // namespace

// In the place of the constructor.
void MakeParser(void* memory, TSymbolTable& symbols, TIntermediate& tree, bool isForBuiltIns, int version,
                EProfile profile, const SpvVersion& spirv, EShLanguage stage, TInfoSink& log,
                bool isForwardCompatible, EShMessages messages,
                const TString* entryPoint) asm("__wrap_" PARSER_CONTEXT);

void MakeParser(void* memory, TSymbolTable& symbols, TIntermediate& tree, bool isForBuiltIns, int version,
                EProfile profile, const SpvVersion& spirv, EShLanguage stage, TInfoSink& log,
                bool isForwardCompatible, EShMessages messages, const TString* entryPoint) {
    Parser* parser = ::new (memory) Parser(symbols, tree, isForBuiltIns, version, profile, spirv, stage, log,
                                           isForwardCompatible, messages, entryPoint);
    if (!isForBuiltIns) current->parser = parser;
}

// The macros that a shader finds.
using WriteMacrosFunction = void(TParseVersions*, std::string&);
WriteMacrosFunction WriteMacros asm("__wrap_" PARSER_MACROS);

void WriteMacros(TParseVersions* parser, std::string& text) {
    text = "#define GL_ES 1\n#define GL_FRAGMENT_PRECISION_HIGH 1\n";
    ForOffered(parser->version, [&](const Extension& extension) {
        text += "#define " + std::string(extension.name) + " 1\n";
    });
}

// Finds the version, which the parser wants on the first line and with nothing behind it. There sources often
// have a licence.
using FindVersionFunction = bool(TInputScanner*, int&, EProfile&, bool&);
FindVersionFunction ParserFindVersion asm("__real_" PARSER_VERSION);
FindVersionFunction FindVersion asm("__wrap_" PARSER_VERSION);

bool FindVersion(TInputScanner* text, int& version, EProfile& profile, bool& isBehindCode) {
    const auto skip = [&](int c) { return text->peek() == c && text->get() == c; };
    while (skip('\\') && (skip('\r') || skip('\n'))) continue;  // joined lines
    // From version 300 on, a backslash at the end of a comment joins the next line to it. But drawn letters
    // may end with one, too, in front of the version.
    int last = 0;  // character of the comment
    const auto skipLine = [&] {
        for (last = 0; text->peek() != EndOfInput && !std::strchr("\r\n", text->peek());) last = text->get();
        return true;
    };
    const auto skipComment = [&] {
        bool isBehindSpace = false;
        text->consumeWhiteSpace(isBehindSpace);
        if (skip('/')) {
            if (skip('/')) return skipLine();
            text->unget();
            if (text->consumeComment()) return true;
        }
        return last == '\\' && text->peek() != '#' && skipLine();
    };
    while (skipComment()) continue;
    std::string line;
    while (text->peek() != EndOfInput && !std::strchr("/\\\r\n", text->peek())) line += char(text->get());
    const char* const start = line.c_str();
    size_t length = line.size();
    TInputScanner directive(1, &start, &length);
    ParserFindVersion(&directive, version, profile, isBehindCode);
    // A comment may hide the profile from it. Parser asks the preprocessor whether there is one.
    if (version >= 300 && profile == ENoProfile) profile = EEsProfile;
    return isBehindCode;
}

// The next token behind the preprocessor.
using ReadTokenFunction = int(TPpContext*, TPpToken&);
ReadTokenFunction ParserReadToken asm("__real_" PARSER_TOKEN);
ReadTokenFunction ReadToken asm("__wrap_" PARSER_TOKEN);

int ReadToken(TPpContext* preprocessor, TPpToken& token) {
    int kind = ParserReadToken(preprocessor, token);
    // Version 100 has no layouts, but for those of fetches. There it may be the name of something else.
    const int last = current->lastKind;
    const bool isFirst = current->depth == 0 && (last == ';' || last == '}' || last == EndOfInput);
    if (kind == PpAtomIdentifier && !std::strcmp(token.name, "layout") && isFirst && IsFetching() &&
        current->parser->version < 300) {
        while (kind != ')' && kind != EndOfInput) kind = ParserReadToken(preprocessor, token);
        kind = ParserReadToken(preprocessor, token);
    }
    Note(kind);
    if (kind == PpAtomIdentifier) Rename(&token);
    return current->lastKind = kind;
}

// A word in the brackets of "layout".
using SetLayoutFunction = void(TParseContext*, const TSourceLoc&, TPublicType&, TString&);
SetLayoutFunction ParserSetLayout asm("__real_" PARSER_LAYOUT);
SetLayoutFunction SetLayout asm("__wrap_" PARSER_LAYOUT);

void SetLayout(TParseContext* parser, const TSourceLoc& line, TPublicType& type, TString& word) {
    // Fetches may wait for a barrier. Here they see the latest pixels anyway.
    if (word == "noncoherent" && IsFetching()) return;
    if (word == "yuv" && parser->extensionTurnedOn(kYuvTarget)) {
        current->notes->yuvOutput = true;
        type.qualifier.layoutLocation = 0;  // there is no other output
        return;
    }
    word = OriginalName(word.c_str()).c_str();  // "shared" is a free name, too
    ParserSetLayout(parser, line, type, word);
}

// A word with a value.
using SetLayoutValueFunction = void(TParseContext*, const TSourceLoc&, TPublicType&, TString&,
                                    const TIntermTyped*);
SetLayoutValueFunction ParserSetLayoutValue asm("__real_" PARSER_LAYOUT_VALUE);
SetLayoutValueFunction SetLayoutValue asm("__wrap_" PARSER_LAYOUT_VALUE);

void SetLayoutValue(TParseContext* parser, const TSourceLoc& line, TPublicType& type, TString& word,
                    const TIntermTyped* value) {
    ParserSetLayoutValue(parser, line, type, word, value);
    if (word == "num_views") current->notes->viewCount = type.shaderQualifiers.numViews;
}

// The parser doesn't survive a block with the name of a function.
using AddBlockFunction = void(TParseContext*, const TSourceLoc&, TTypeList&, const TString*, TArraySizes*);
AddBlockFunction ParserAddBlock asm("__real_" PARSER_BLOCK);
AddBlockFunction AddBlock asm("__wrap_" PARSER_BLOCK);

void AddBlock(TParseContext* parser, const TSourceLoc& line, TTypeList& members, const TString* instance,
              TArraySizes* sizes) {
    TVector<const TFunction*> functions;
    bool isBuiltIn = false;
    parser->symbolTable.findFunctionNameList(*parser->blockName + "(", functions, isBuiltIn);
    if (!functions.empty()) {
        parser->blockName = NewPoolTString(Freed(parser->blockName->c_str()).c_str());
    }
    ParserAddBlock(parser, line, members, instance, sizes);
}

bool Parse(TShader* parser, const TBuiltInResource& resources, const Limits& limits, ParserNotes* notes) {
    constexpr int kDefaultVersion = 100;  // of a source without #version
    Parsing parsing{limits, notes};
    current = &parsing;
    const bool isSound = parser->parse(&resources, kDefaultVersion, false, EShMsgDefault);
    current = nullptr;
    return isSound;
}

}  // namespace tosc
