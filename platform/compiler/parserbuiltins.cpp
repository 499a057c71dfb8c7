// Built-in variables that glslang lacks for OpenGL ES, in its own language. Shaders may declare them again,
// which glslang refuses for names with "gl_"; parser.cpp gives them other ones.

#include <glslang/MachineIndependent/Initialize.h>

#include <new>
#include <string>

#include "platform/compiler/glslnames.h"

using namespace glslang;

namespace tosc {
namespace {

// Goes on behind the text it has put in, since kDistancesToo itself ends in kPointSize: looking
// again from the same place would find it there and never end.
void Replace(TString* text, std::string_view old, std::string_view now) {
    for (size_t at = 0; (at = text->find(old.data(), at, old.size())) != text->npos; at += now.size())
        text->replace(at, old.size(), now.data(), now.size());
}

// From version 310 on, a vertex's values lie in a block.
constexpr std::string_view kPointSize = "highp float gl_PointSize;";
constexpr std::string_view kDistancesToo =
    "highp float gl_ClipDistance[]; highp float gl_CullDistance[]; highp float gl_PointSize;";

// The extensions for samples are meant for version 300 too; glslang has what they bring from 310 on.
std::string Samples() {
    std::string text =
        "flat in lowp int gl_SampleID; in mediump vec2 gl_SamplePosition;"
        "flat in highp int gl_SampleMaskIn[]; out highp int gl_SampleMask[];"
        "uniform lowp int gl_NumSamples; const mediump int gl_MaxSamples = 4;";
    // Declares the three functions anew for each type, as in "vec2 interpolateAtSample(vec2,
    // int);".
    for (const std::string type : {"float", "vec2", "vec3", "vec4"}) {
        text += type + " interpolateAtCentroid(" + type + ");" + type + " interpolateAtSample(" + type +
                ", int);" + type + " interpolateAtOffset(" + type + ", vec2);";
    }
    return text;
}

// Each override lets the base class work first, because it then adds to or rewrites what the base
// has made. The initialize methods change declarations that are still to be parsed;
// identifyBuiltIns works on the symbols that come of them, so it can set what the language can't
// say.
class BuiltIns final : public TBuiltIns {
public:
    void initialize(int version, EProfile profile, const SpvVersion& spirv) override {
        TBuiltIns::initialize(version, profile, spirv);
        // Must come before the loop, which also gives the masks in this text their size.
        if (profile == EEsProfile && version == 300) stageBuiltins[EShLangFragment] += Samples().c_str();
        for (TString& text : stageBuiltins) {
            if (profile == EEsProfile && version >= 310) Replace(&text, kPointSize, kDistancesToo);
            // One int holds the bits of 32 samples, so a single element is enough for the 4 that
            // Samples() names.
            Replace(&text, "gl_SampleMask[]", "gl_SampleMask[1]");
            Replace(&text, "gl_SampleMaskIn[]", "gl_SampleMaskIn[1]");
        }
    }

    // Those that depend on limits.
    void initialize(const TBuiltInResource& resources, int version, EProfile profile, const SpvVersion& spirv,
                    EShLanguage stage) override {
        TBuiltIns::initialize(resources, version, profile, spirv, stage);
        const auto add = [&](bool isLacking, const char* text) {
            if (profile == EEsProfile && isLacking) commonBuiltins += text;
        };
        const bool isFragment = stage == EShLangFragment;
        // The stencil value has no storage qualifier here; identifyBuiltIns makes it an input
        // later.
        add(version < 300 && isFragment,
            "varying mediump vec4 gl_LastFragData[gl_MaxDrawBuffers];"
            "varying highp float gl_LastFragDepthARM; lowp int gl_LastFragStencilARM;");
        add(version >= 300 && isFragment,
            "in highp float gl_LastFragDepthARM; flat in lowp int gl_LastFragStencilARM;"
            "in highp float gl_ClipDistance[8], gl_CullDistance[8];");
        // Only for version 300: from 310 on, kDistancesToo brings the distances into the vertex's
        // block.
        add(version == 300 && stage == EShLangVertex,
            "out highp float gl_ClipDistance[8], gl_CullDistance[8];");
        add(version >= 300,
            "const mediump int gl_MaxClipDistances = 8, gl_MaxCullDistances = 8,"
            " gl_MaxCombinedClipAndCullDistances = 8;");
        // The loop in the other initialize reaches only stageBuiltins, so the blocks in
        // commonBuiltins are changed here.
        if (profile == EEsProfile) Replace(&commonBuiltins, kPointSize, kDistancesToo);
    }

    // Gives them their meaning.
    void identifyBuiltIns(int version, EProfile profile, const SpvVersion& spirv, EShLanguage stage,
                          TSymbolTable& symbols) override {
        // Version 300 passes as 310, so that the sample variables added to it are identified as
        // well.
        TBuiltIns::identifyBuiltIns(version == 300 ? 310 : version, profile, spirv, stage, symbols);
    }
    void identifyBuiltIns(int version, EProfile profile, const SpvVersion& spirv, EShLanguage stage,
                          TSymbolTable& symbols, const TBuiltInResource& resources) override {
        TBuiltIns::identifyBuiltIns(version, profile, spirv, stage, symbols, resources);
        // Version 100 can't declare inputs that are integers.
        TSymbol* stencil = symbols.find((std::string(kFreedNamePrefix) + "gl_LastFragStencilARM").c_str());
        // Null in stages for which it wasn't declared; from version 300 on, its declaration
        // already says "flat in".
        if (!stencil || version >= 300) return;
        stencil->getWritableType().getQualifier().storage = EvqVaryingIn;
        stencil->getWritableType().getQualifier().flat = true;
    }
};
// MakeBuiltIns builds a BuiltIns in memory meant for a TBuiltIns, so this class can't have fields
// of its own.
static_assert(sizeof(BuiltIns) == sizeof(TBuiltIns));

}  // namespace

// In the place of the constructor.
void MakeBuiltIns(void* memory) asm("__wrap_" PARSER_BUILT_INS);
void MakeBuiltIns(void* memory) {
    ::new (memory) BuiltIns;
}

}  // namespace tosc
