/*
 * Turns the GLSL ES source of one shader into a Shader with its variables, its SPIR-V code and a
 * few properties of the whole. CompileSource parses, has glslang link the shader alone as a check,
 * and reads the variables from the linked tree. It then adds what the parser noted on the side,
 * checks limits, and generates code last. Messages get the shader's own names back before they
 * reach the log. Errors that matter at link time are kept in the shader instead, and compiling
 * succeeds.
 */
#include "platform/compiler/frontend.h"

#include <glslang/MachineIndependent/localintermediate.h>
#include <glslang/Public/ResourceLimits.h>
#include <glslang/Public/ShaderLang.h>
#include <glslang/SPIRV/GlslangToSpv.h>

#include <algorithm>
#include <optional>

#include "kestrixisa.h"
#include "platform/compiler/binary.h"
#include "platform/compiler/glslnames.h"
#include "platform/compiler/interfacebuilder.h"
#include "platform/compiler/limits.h"
#include "platform/compiler/parser.h"
#include "platform/compiler/shader.h"

namespace tosc {
namespace {

constexpr int kVersions[] = {100, 300, 310, 320};

// The major version sits in the third byte and the minor one in the second, so this is SPIR-V 1.0.
constexpr uint32_t kSpirvVersion = 0x00010000;

// Indexed by the value of ToscStage, so the order has to follow that enumeration.
constexpr EShLanguage kLanguages[kToscStageCount] = {EShLangVertex,         EShLangTessControl,
                                                     EShLangTessEvaluation, EShLangGeometry,
                                                     EShLangFragment,       EShLangCompute};

// Errors of a shader that may be compiled but never linked.
constexpr std::string_view kLinkTimeErrors[] = {"Missing entry point", "No function definition (body) found",
                                                "output layout(vertices=...)"};

// The conversions of GL_EXT_YUV_target, which are matrices here.
constexpr char kYuvConversions[] =
    "#define yuvCscStandardEXT highp mat4\n"
    "#define itu_601 mat4(.257,-.148,.439,0, .504,-.291,-.368,0, .098,.439,-.071,0, .0625,.5,.5,1)\n"
    "#define itu_601_full_range mat4(.299,-.169,.5,0, .587,-.331,-.419,0, .114,.5,-.081,0, 0,.5,.5,1)\n"
    "#define itu_709 mat4(.183,-.101,.439,0, .614,-.338,-.399,0, .062,.439,-.04,0, .0625,.5,.5,1)\n"
    "#define rgb_2_yuv(color, standard) vec3((standard) * vec4(color, 1))\n"
    "#define yuv_2_rgb(color, standard) vec3(inverse(standard) * vec4(color, 1))\n";

// Puts on the variables what the parser wasn't told of them.
void MarkVariables(const ParserNotes& notes, Shader* shader) {
    for (Variable& variable : shader->variables) {
        const bool isOutput = variable.kind == VariableKind::Output;
        // An output counts as fetched if the parser noted its name; other variables are known by
        // their prefix, as gl_LastFragData is.
        const bool isFetched =
            isOutput ? notes.fetchedOutputs.count(variable.name) : variable.name.starts_with("gl_LastFrag");
        if (isFetched) variable.flags |= kFramebufferFetch;
        if (isOutput && notes.yuvOutput && !(variable.flags & kBuiltIn)) variable.flags |= kYuvOutput;
    }
}

// What the parser lets pass. False when something lies beyond its limit.
bool KeepsLimits(const Shader& shader, const Limits& limits, std::string* log) {
    bool keeps = true;
    // `end` is one past the last place used, so reaching the limit exactly is allowed: binding 6
    // with 3 instances ends at 9, too far for a limit of 8. It has 64 bits so that a large binding
    // plus its count can't wrap around. Checking goes on after an error, and the log names the
    // others too.
    auto check = [&](const std::string& what, uint64_t end, uint32_t limit) {
        if (end <= limit) return;
        *log += "ERROR: " + what + " : not below the limit of " + std::to_string(limit) + "\n";
        keeps = false;
    };
    for (const Variable& variable : shader.variables) {
        const std::string binding = "'" + variable.name + "' : binding";
        // A negative binding is taken as 0, so the size of the array still has to fit by itself.
        const uint64_t first = std::max(variable.binding, 0);
        if (variable.kind == VariableKind::UniformBlock) {
            check(binding, first + variable.InstanceCount(), kKestrixUniformBindings);
        } else if (variable.kind == VariableKind::StorageBlock) {
            check(binding, first + variable.InstanceCount(), kKestrixStorageBindings);
        }
        for (const Member& member : variable.members) {
            if (variable.kind == VariableKind::Uniform && IsImage(member.type)) {
                // An array of images takes one unit for each element.
                check(binding, first + member.ElementCount(), limits.Get(kToscLimitImageUnits));
            }
            if (member.flags & kBuiltIn && member.name.ends_with("Distance")) {
                // Declared again as something else, they have no size.
                const bool isSound = member.type == ToscType::Float && !member.dimensions.empty();
                // The last dimension is the innermost, which holds the number of distances.
                // Without a usable size, kNoLimit takes its place so that the check fails.
                const uint32_t size = isSound ? member.dimensions.back() : Limits::kNoLimit;
                check("'" + member.name + "' : size", size, kMaxDistances);
            }
        }
    }
    if (shader.stage == ToscStage::TessControl) {
        check("'vertices'", shader.vertexCount, limits.Get(kToscLimitPatchVertices));
    }
    return keeps;
}

}  // namespace

void StartParser() {
    // A static local is initialized once even when several threads come here together, so further
    // contexts cost nothing.
    [[maybe_unused]] static const bool started = glslang::InitializeProcess();
}

bool CompileSource(ToscStage stage, std::string_view source, const Limits& limits, Shader* shader,
                   std::string* log) {
    EShLanguage language = kLanguages[static_cast<uint32_t>(stage)];
    // The parser is given a pointer without a length, so the text needs the closing zero that a
    // view doesn't promise. The copy is declared before the parser and outlives it.
    const std::string text(source);
    const char* start = text.c_str();
    ParserNotes notes;
    std::optional<glslang::TShader> parser;
    // May run twice. Notes, parser and log start afresh, so nothing from the first attempt shows
    // in the second.
    const auto parse = [&](const char* preamble) {
        notes = {};
        parser.emplace(language);
        parser->setStrings(&start, 1);
        parser->setPreamble(preamble);
        const bool isSound = Parse(&*parser, limits.ForParser(), limits, &notes);
        *log = OriginalName(parser->getInfoLog());
        return isSound;
    };
    // The shader may have names of its own for what the conversions are called. Then it needs none.
    const auto mayConvert = [&] {
        return parser->getIntermediate()->getRequestedExtensions().count("GL_EXT_YUV_target") != 0;
    };
    // The macros are tried just when the plain source fails and had asked for the extension. If
    // the second attempt fails too, the log holds its errors instead of the first ones.
    if (!parse("") && !(mayConvert() && parse(kYuvConversions))) return false;
    const glslang::TIntermediate* tree = parser->getIntermediate();
    if (tree->getProfile() != EEsProfile ||
        !std::count(std::begin(kVersions), std::end(kVersions), tree->getVersion())) {
        *log += "ERROR: 0:1: '#version' : not a version of the OpenGL ES shading language\n";
        return false;
    }

    shader->stage = stage;
    shader->version = tree->getVersion();
    // Refers to `parser`, so it is declared after it and destroyed before it.
    glslang::TProgram program;  // checks the shader as a whole
    program.addShader(&*parser);
    if (!program.link(EShMsgDefault)) {
        std::string errors = OriginalName(program.getInfoLog());
        // One of the known texts is enough to put off the whole message. The function then returns
        // true with the stage, version and linkErrors set, but before any variables or code are
        // made.
        bool linkTime =
            std::any_of(std::begin(kLinkTimeErrors), std::end(kLinkTimeErrors),
                        [&](std::string_view text) { return errors.find(text) != std::string::npos; });
        (linkTime ? shader->linkErrors : *log) += errors;
        return linkTime;
    }
    tree = program.getIntermediate(language);
    if (!BuildInterface(*tree, shader) || !IsSound(*shader)) {
        *log += "ERROR: the shader declares more than a program can hold\n";
        return false;
    }
    MarkVariables(notes, shader);
    // Comes after BuildInterface, which supplies the variables and their sizes, and before code
    // generation, so a shader beyond its limits gets no code.
    if (!KeepsLimits(*shader, limits, log)) return false;
    glslang::GlslangToSpv(*tree, shader->code);
    // Word 1 of a SPIR-V module's header is its version.
    shader->code[1] = kSpirvVersion;  // glslang leaves it out for sources that weren't written for SPIR-V

    shader->viewCount = notes.viewCount;
    shader->allInvariant = notes.allInvariant;
    if (shader->allInvariant && stage == ToscStage::Fragment && shader->version >= 300) {
        *log += "ERROR: '#pragma STDGL invariant(all)' : not allowed in a fragment shader\n";
        return false;
    }
    return true;
}

}  // namespace tosc
