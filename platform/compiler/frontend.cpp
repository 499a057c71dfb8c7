#include "platform/compiler/frontend.h"

#include <glslang/MachineIndependent/localintermediate.h>
#include <glslang/Public/ResourceLimits.h>
#include <glslang/Public/ShaderLang.h>
#include <glslang/SPIRV/GlslangToSpv.h>

#include <algorithm>
#include <charconv>
#include <map>
#include <regex>
#include <set>
#include <sstream>

#include "kestrixisa.h"
#include "platform/compiler/binary.h"
#include "platform/compiler/condition.h"
#include "platform/compiler/glslnames.h"
#include "platform/compiler/interfacebuilder.h"
#include "platform/compiler/languageextensions.h"
#include "platform/compiler/limits.h"
#include "platform/compiler/shader.h"

namespace tosc {
namespace {

constexpr int kDefaultVersion = 100;  // of a source without #version
constexpr int kVersions[] = {100, 300, 310, 320};

constexpr uint32_t kSpirvVersion = 0x00010000;

constexpr EShLanguage kLanguages[kToscStageCount] = {EShLangVertex,         EShLangTessControl,
                                                     EShLangTessEvaluation, EShLangGeometry,
                                                     EShLangFragment,       EShLangCompute};

// Errors of a shader that may be compiled but never linked.
constexpr std::string_view kLinkTimeErrors[] = {"Missing entry point", "No function definition (body) found",
                                                "output layout(vertices=...)"};

// Some things the parser checks but doesn't keep; they are read from the text after the preprocessor. That is
// empty here unless the source has `word`.
std::string Preprocessed(const ParserSource& source, std::string_view word, EShLanguage language,
                         const TBuiltInResource& resources, std::string* errors = nullptr) {
    if (source.text.find(word) == std::string::npos) return "";
    glslang::TShader preprocessor(language);
    const char* text = source.text.c_str();
    preprocessor.setStrings(&text, 1);
    preprocessor.setPreamble(source.preamble.c_str());
    glslang::TShader::ForbidIncluder includer;
    std::string expanded;
    const bool isSound = preprocessor.preprocess(&resources, kDefaultVersion, ENoProfile, false, false,
                                                 EShMsgDefault, &expanded, includer);
    if (errors && !isSound) *errors = OriginalName(preprocessor.getInfoLog());
    return expanded;
}

// What has been defined so far, in whichever branch.
using Macros = std::map<std::string, std::string>;

// Whether the expression, or a macro that it uses, has what glslang may get wrong. `seen` macros haven't.
bool IsDoubtful(const std::string& expression, const Macros& macros, std::set<std::string>* seen) {
    static const std::regex kDoubtful(R"(%|[^/*]/[^/*]|\b\d\w*[uU]\b)"), kName(R"([A-Za-z_]\w*)");
    if (std::regex_search(expression, kDoubtful)) return true;
    const std::sregex_iterator names(expression.begin(), expression.end(), kName);
    return std::any_of(names, std::sregex_iterator(), [&](const std::smatch& name) {
        const auto macro = macros.find(name.str());
        return macro != macros.end() && seen->insert(macro->first).second &&
               IsDoubtful(macro->second, macros, seen);
    });
}

// glslang takes no unsigned literals in conditions, and no division by zero even where && or || leave it out.
// So a condition with any becomes its value, worked out from what its macros stand for at that place. One
// without a value stays, for glslang to refuse.
std::string EvaluateConditions(const ParserSource& source, EShLanguage language,
                               const TBuiltInResource& resources) {
    static const std::regex kCondition(R"(\s*#\s*(el)?if\b([\s\S]*[^\\\s])\s*)"),
        kQuestion(R"(\bdefined\s*(?:\(\s*(\w+)\s*\)|(\w+)))"), kDefinition(R"(\s*#\s*define\s+(\w+))");
    const std::string kMark = "tosc_condition";

    std::string result;
    Macros macros;
    std::istringstream lines(source.text);
    for (std::string line; std::getline(lines, line); result += line + "\n") {
        std::smatch parts;
        if (std::regex_search(line, parts, kDefinition, std::regex_constants::match_continuous)) {
            macros[parts.str(1)] += parts.suffix().str() + " ";
            continue;
        }
        // To work one out, everything in front of it is read again.
        std::set<std::string> seen;
        if (!std::regex_match(line, parts, kCondition) || !IsDoubtful(parts.str(2), macros, &seen)) continue;
        // What the preprocessor leaves of lines of code that stand where the condition counts, behind a mark.
        const auto expand = [&](const std::string& code) {
            const ParserSource start = {source.preamble, result + (parts[1].matched ? "#else\n" : "") + code};
            const std::string expanded = Preprocessed(start, kMark, language, resources);
            const size_t at = expanded.find(kMark);
            if (at == expanded.npos) return std::string();
            return expanded.substr(at + kMark.size(), expanded.find('\n', at) - at - kMark.size());
        };
        std::string condition = parts.str(2);
        for (std::smatch question; std::regex_search(condition, question, kQuestion);) {
            const std::string name = question.str(1) + question.str(2);
            const bool isDefined = !expand("#ifdef " + name + "\n" + kMark + " 1\n#endif\n").empty();
            condition = question.prefix().str() + (isDefined ? "1" : "0") + question.suffix().str();
        }
        const std::optional<int> value = EvaluateCondition(expand(kMark + " " + condition + "\n"));
        if (value) line = (parts[1].matched ? "#elif " : "#if ") + std::to_string(*value != 0);
    }
    return result;
}

bool IsAllInvariant(const ParserSource& source, EShLanguage language, const TBuiltInResource& resources) {
    std::string expanded = Preprocessed(source, "STDGL", language, resources);
    std::erase(expanded, ' ');
    return expanded.find("#pragmaSTDGLinvariant(all)") != std::string::npos;
}

uint32_t ViewCount(const ParserSource& source, EShLanguage language, const TBuiltInResource& resources) {
    constexpr std::string_view kName = "num_views";
    std::string expanded = Preprocessed(source, kName, language, resources);
    size_t at = expanded.find(kName);
    if (at == std::string::npos) return 0;
    at = expanded.find_first_of("0123456789", at + kName.size());
    uint32_t views = 0;
    if (at != std::string::npos) std::from_chars(&expanded[at], expanded.data() + expanded.size(), views);
    return views;
}

// Puts on the variables what the parser wasn't told of them.
void MarkVariables(const ParserSource& source, Shader* shader) {
    for (Variable& variable : shader->variables) {
        variable.name = OriginalName(variable.name);
        variable.declaration = OriginalName(variable.declaration);
        for (Member& member : variable.members) member.name = OriginalName(member.name);
        bool output = variable.kind == VariableKind::Output;
        bool fetched =
            output ? source.fetchedOutputs.count(variable.name) : variable.name.starts_with("gl_LastFrag");
        if (fetched) variable.flags |= kFramebufferFetch;
        if (output && source.yuvOutput && !(variable.flags & kBuiltIn)) variable.flags |= kYuvOutput;
    }
}

// What the parser lets pass. False when something lies beyond its limit.
bool KeepsLimits(const Shader& shader, const Limits& limits, std::string* log) {
    bool keeps = true;
    auto check = [&](const std::string& what, uint64_t end, uint32_t limit) {
        if (end <= limit) return;
        *log += "ERROR: " + what + " : not below the limit of " + std::to_string(limit) + "\n";
        keeps = false;
    };
    for (const Variable& variable : shader.variables) {
        const std::string binding = "'" + variable.name + "' : binding";
        const uint64_t first = std::max(variable.binding, 0);
        if (variable.kind == VariableKind::UniformBlock) {
            check(binding, first + variable.InstanceCount(), kKestrixUniformBindings);
        } else if (variable.kind == VariableKind::StorageBlock) {
            check(binding, first + variable.InstanceCount(), kKestrixStorageBindings);
        }
        for (const Member& member : variable.members) {
            if (variable.kind == VariableKind::Uniform && IsImage(member.type)) {
                check(binding, first + member.ElementCount(), limits.Get(kToscLimitImageUnits));
            }
            // Of the same size for all numbers of samples.
            if (member.name == "gl_SampleMask" || member.name == "gl_SampleMaskIn") {
                check("'" + member.name + "' : index", member.ElementCount(), 1);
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
    [[maybe_unused]] static const bool started = glslang::InitializeProcess();
}

bool CompileSource(ToscStage stage, std::string_view source, const Limits& limits, Shader* shader,
                   std::string* log) {
    EShLanguage language = kLanguages[static_cast<uint32_t>(stage)];
    ParserSource prepared = PrepareSource(source, stage, limits);
    TBuiltInResource resources = limits.ForParser();
    if (prepared.evaluatesConditions) prepared.text = EvaluateConditions(prepared, language, resources);
    // In front of the version stands what the preprocessor leaves of the preamble.
    const auto expand = [&](std::string_view word, std::string (*change)(std::string)) {
        const std::string expanded = Preprocessed(prepared, word, language, resources, log);
        const size_t version = expanded.find("#version");
        if (version != expanded.npos) prepared.text = change(expanded.substr(version));
    };
    if (ToscStage::TessControl <= stage && stage <= ToscStage::Geometry) expand("gl_C", PickDistances);
    if (prepared.mayNameBlockAsFunction) expand("{", FreeBlockNames);
    if (!log->empty()) return false;  // the text ends at the error, and the parser would find none
    std::optional<glslang::TShader> parser;
    const auto parse = [&] {
        parser.emplace(language);
        const char* text = prepared.text.c_str();
        parser->setStrings(&text, 1);
        parser->setPreamble(prepared.preamble.c_str());
        const bool parsed = parser->parse(&resources, kDefaultVersion, false, EShMsgDefault);
        *log = OriginalName(parser->getInfoLog());
        return parsed;
    };
    // The shader may have names of its own for what the conversions are called. Then it needs none.
    bool parsed = parse();
    if (!parsed && !prepared.yuvConversions.empty()) {
        prepared.preamble += prepared.yuvConversions;
        parsed = parse();
    }
    if (!parsed) return false;
    const glslang::TIntermediate* tree = parser->getIntermediate();
    if (tree->getProfile() != EEsProfile ||
        !std::count(std::begin(kVersions), std::end(kVersions), tree->getVersion())) {
        *log += "ERROR: 0:1: '#version' : not a version of the OpenGL ES shading language\n";
        return false;
    }

    shader->stage = stage;
    shader->version = tree->getVersion();
    glslang::TProgram program;  // checks the shader as a whole
    program.addShader(&*parser);
    if (!program.link(EShMsgDefault)) {
        std::string errors = OriginalName(program.getInfoLog());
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
    MarkVariables(prepared, shader);
    if (!KeepsLimits(*shader, limits, log)) return false;
    glslang::GlslangToSpv(*tree, shader->code);
    shader->code[1] = kSpirvVersion;  // glslang leaves it out for sources that weren't written for SPIR-V

    // Last: the preprocessor takes the parser's memory pool.
    shader->viewCount = ViewCount(prepared, language, resources);
    shader->allInvariant = IsAllInvariant(prepared, language, resources);
    if (shader->allInvariant && stage == ToscStage::Fragment && shader->version >= 300) {
        *log += "ERROR: '#pragma STDGL invariant(all)' : not allowed in a fragment shader\n";
        return false;
    }
    return true;
}

}  // namespace tosc
