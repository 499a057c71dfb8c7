#include <algorithm>
#include <bit>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <random>
#include <regex>
#include <set>

#include "tests/harness/gltest.h"
#include "tests/harness/randomseed.h"

// Calls every command of the command table with plausible and extreme arguments, on live objects. Nothing is
// expected of the results: the sanitizers, the driver's assertions and the kernel stand-in are the judges.
//
// The fuzzer knows no enumerants. It changes the one that a refusal names until the command takes it, and
// keeps the calls that passed, to vary them later. Pointers always lead to as much memory as the other
// arguments claim.
//
// ULX_FUZZ_CALLS chooses a longer run; ULX_FUZZ_TRACE prints the calls.

namespace {

using Arguments = std::vector<int64_t>;

template <class T>
T As(int64_t value) {
    if constexpr (std::is_floating_point_v<T>) {
        return std::bit_cast<float>(uint32_t(value));
    } else if constexpr (std::is_pointer_v<T>) {
        return reinterpret_cast<T>(uintptr_t(value));
    } else {
        return T(value);
    }
}

template <class Result, class... Parameters>
void Call(Result (*function)(Parameters...), const Arguments& arguments) {
    [&]<size_t... kIndices>(std::index_sequence<kIndices...>) {
        function(As<Parameters>(arguments[kIndices])...);
    }(std::index_sequence_for<Parameters...>());
}

enum class Kind {
    Enum,
    Bits,
    Float,
    Name,    // of an object, or a small index
    Number,  // any value is the driver's problem
    Extent,  // small, or beyond every limit
    Count,   // of what a pointer leads to
    Input,
    Output,
    Text,
    Sources,
    BufferOffset,  // a pointer that is an offset while a buffer is bound
    Descriptor,
};

Kind KindOf(const std::string& command, const std::string& parameter) {
    static const struct {
        std::regex pattern;  // of "command: type name"
        Kind kind;
    } kRules[] = {
        {std::regex("GLint fd$"), Kind::Descriptor},
        {std::regex("GLchar\\* ?const ?\\*|GLchar ?\\*\\*"), Kind::Sources},
        {std::regex("const GLchar\\*"), Kind::Text},
        {std::regex("const void\\* (indices|indirect|pointer)"), Kind::BufferOffset},
        {std::regex("^(Read|.*Tex.*Image).*void\\*"), Kind::BufferOffset},
        {std::regex("const .*\\*"), Kind::Input},
        {std::regex("\\*"), Kind::Output},
        {std::regex("GLenum|GLint internalformat|^(Tex|Sampler)Parameteri:.* param"), Kind::Enum},
        {std::regex("GLbitfield"), Kind::Bits},
        {std::regex("GLfloat|GLclampf"), Kind::Float},
        {std::regex("^(BufferSubData|CopyBuffer|MapBuffer|FlushMapped|BindBufferRange|TexBuffer).*ptr"),
         Kind::Number},
        {std::regex("^(Viewport|Scissor|Invalidate).*GLsizei (width|height)"), Kind::Number},
        {std::regex("(width|height|depth|Width|Height|Depth|levels|samples|num_groups_.)$"), Kind::Extent},
        {std::regex(
             "GLsizei|^PixelStorei|(ount|Size|size|numCounters|Barriers|timeout)$|^FramebufferParameteri"),
         Kind::Count},
        {std::regex("GLint|GLuint64"), Kind::Number},
    };
    for (const auto& rule : kRules) {
        if (std::regex_search(command + ": " + parameter, rule.pattern)) return rule.kind;
    }
    return Kind::Name;
}

struct Command {
    std::string name;
    const char* parameters;
    void (*call)(const Arguments&);
    std::vector<Kind> kinds = {};
    std::vector<std::vector<int64_t>> enums = {};  // that each parameter has taken
    std::vector<Arguments> passed = {};
};

std::vector<Command> AllCommands() {
    std::vector<Command> commands = {
#define GL_COMMAND(result, name, entrySlot, parameters, arguments) \
    {#name, #parameters, [](const Arguments& values) { Call(gl##name, values); }},
#include "ulx/glcommands.def"
    };
    // These would silence the messages that guide the fuzzer.
    std::erase_if(commands, [](const Command& command) { return command.name.starts_with("DebugMessageC"); });
    for (Command& command : commands) {
        static const std::regex kParameter("[^(), ][^(),]*");
        const char* text = command.parameters;
        for (std::cregex_iterator it(text, text + std::strlen(text), kParameter), end; it != end; ++it) {
            command.kinds.push_back(KindOf(command.name, it->str()));
        }
        command.enums.resize(command.kinds.size());
    }
    return commands;
}

long Environment(const char* name, long otherwise) {
    const char* text = std::getenv(name);
    return text ? std::atol(text) : otherwise;
}

class FuzzTest : public GlTest {
protected:
    static constexpr int kLargestCount = 40;
    static constexpr const char* kSource =
        "#version 310 es\nprecision highp float; layout(location = 0) uniform vec4 u; void main() {}";

    template <class T>
    T Pick(const std::vector<T>& values) {
        return values[random() % values.size()];
    }
    bool Percent(unsigned chance) { return random() % 100 < chance; }

    void CreateObjects() {
        for (GLenum target :
             {GL_ARRAY_BUFFER, GL_ELEMENT_ARRAY_BUFFER, GL_UNIFORM_BUFFER, GL_SHADER_STORAGE_BUFFER}) {
            NewBuffer(target, 4096, input.data(), GL_DYNAMIC_DRAW);
        }
        glBindBufferBase(GL_UNIFORM_BUFFER, 0, 3);
        glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, 4);
        glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
        glEnableVertexAttribArray(0);
        const float corners[] = {-1, -1, 1, -1, 0, 1};
        glBufferSubData(GL_ARRAY_BUFFER, 0, sizeof corners, corners);
        NewFramebuffer(NewTexture(32, 32));
        NewTexture(16, 8);
        BuildProgram({{GL_COMPUTE_SHADER, R"(
            layout(local_size_x = 2) in; layout(binding = 0) buffer B { uint words[]; };
            layout(binding = 0, rgba8) uniform writeonly highp image2D image;
            void main() { words[gl_GlobalInvocationID.x] = 1u; imageStore(image, ivec2(gl_WorkGroupID), vec4(1)); })"}});
        UseFragmentShader(R"(
            uniform Block { vec4 b; }; uniform sampler2D flat2D; uniform vec4 tints[2]; in vec2 uv; out vec4 color;
            void main() { color = b + tints[1] + texture(flat2D, uv); })");
    }

    int64_t AnyEnum() {
        static const std::vector<std::pair<int, int>> kRanges = {
            {0, 0x10},        {0x200, 0x410},   {0x900, 0xDFF},   {0x1000, 0x1410},
            {0x1500, 0x1A00}, {0x1E00, 0x1F10}, {0x2600, 0x3008}, {0x8000, 0x8400},
            {0x8400, 0x8A00}, {0x8A00, 0x8E00}, {0x8E00, 0x9200}, {0x9200, 0x9700}};
        const auto [first, end] = Pick(kRanges);
        return first + random() % (end - first);
    }

    int64_t Value(const Command& command, size_t index) {
        static const std::vector<int64_t> kExtremes = {-1,      INT_MIN,    INT_MAX,   0x7FFFFFF0,
                                                       0x10000, INTPTR_MAX, INTPTR_MIN};
        const int64_t small = Percent(50)   ? random() % 5
                              : Percent(50) ? 4 * (random() % 9)
                                            : random() % kLargestCount;
        switch (command.kinds[index]) {
            case Kind::Enum:
                return command.enums[index].empty() || Percent(20) ? AnyEnum() : Pick(command.enums[index]);
            case Kind::Bits:
                return Percent(30)   ? random() & 0x4500
                       : Percent(90) ? (random() & random() & 0xFF)
                                     : random();
            case Kind::Float:
                return std::bit_cast<uint32_t>(Pick<float>({0, 0.5f, 1, -1, 3, 1e30f, -INFINITY, NAN}));
            case Kind::Name:
                return Percent(93) ? random() % 7 : Percent(50) ? small : Pick(kExtremes);
            case Kind::Number:
            case Kind::BufferOffset:
                return Percent(40) ? 0 : Percent(80) ? small : Pick(kExtremes);
            case Kind::Extent:
                return Percent(95) ? small : Pick<int64_t>({-1, INT_MIN, INT_MAX});
            case Kind::Count:
                return Percent(95) ? small : Pick<int64_t>({-1, INT_MIN});
            case Kind::Input:
                return intptr_t(input.data());
            case Kind::Output:
                return intptr_t(output.data());
            case Kind::Text:
                return intptr_t(Pick(texts).data());
            case Kind::Sources:
                return intptr_t(sources.data());
            case Kind::Descriptor:
                return -1;
        }
        return 0;
    }

    // Keeps the application's side of the bargain, which the driver can't check.
    Arguments MadeLegal(const Command& command, Arguments arguments) {
        const std::string& name = command.name;
        if (name.ends_with("Indirect")) {
            // Small counts, or the stand-in would draw for ever.
            const GLenum target =
                name.starts_with("Draw") ? GL_DRAW_INDIRECT_BUFFER : GL_DISPATCH_INDIRECT_BUFFER;
            glBindBuffer(target, 9);
            glBufferData(target, 64, input.data(), GL_STREAM_DRAW);
            if (glGetError() != GL_NO_ERROR) glBindBuffer(target, 0);
        }
        if (name == "ShaderSource") arguments[3] = 0;
        for (size_t i = 0; i < arguments.size(); ++i) {
            if (command.kinds[i] != Kind::BufferOffset || name.ends_with("Indirect")) continue;
            if (name.starts_with("VertexAttrib")) {
                if (!Integer(GL_ARRAY_BUFFER_BINDING)) arguments[i] = 0;
            } else if (name.starts_with("Read")) {
                if (!Integer(GL_PIXEL_PACK_BUFFER_BINDING)) arguments[i] = intptr_t(output.data());
                for (int side : {2, 3})
                    arguments[side] = std::min<int64_t>(int(arguments[side]), kLargestCount);
            } else if (!Integer(name.starts_with("Draw") ? GL_ELEMENT_ARRAY_BUFFER_BINDING
                                                         : GL_PIXEL_UNPACK_BUFFER_BINDING)) {
                arguments[i] = intptr_t(input.data());
            }
        }
        return arguments;
    }

    GLenum Try(const Command& command, const Arguments& arguments) {
        const Arguments legal = MadeLegal(command, arguments);
        if (trace) {
            std::printf("gl%s(", command.name.c_str());
            for (int64_t argument : legal) std::printf(" %#llx", static_cast<long long>(argument));
            std::printf(" )\n");
            std::fflush(stdout);
        }
        glEnable(GL_DEBUG_OUTPUT);
        messages.clear();
        command.call(legal);
        return glGetError();
    }

    // Changes the enumerant that the last message names, or any. False when the command has none.
    bool ChangeRefusedEnum(const Command& command, Arguments* arguments) {
        std::vector<size_t> all, named;
        for (size_t i = 0; i < arguments->size(); ++i) {
            if (command.kinds[i] != Kind::Enum) continue;
            all.push_back(i);
            const std::string number = " " + std::to_string((*arguments)[i]);
            if (!messages.empty() && messages[0].find(number) != std::string::npos) named.push_back(i);
        }
        if (all.empty()) return false;
        const size_t index = Pick(named.empty() ? all : named);
        (*arguments)[index] = Value(command, index);
        return true;
    }

    void Fuzz(Command& command) {
        Arguments arguments(command.kinds.size());
        const bool varied = !command.passed.empty() && Percent(75);
        if (varied) arguments = Pick(command.passed);
        for (size_t i = 0; i < arguments.size(); ++i) {
            if (!varied || Percent(25)) arguments[i] = Value(command, i);
        }
        GLenum error = Try(command, arguments);
        for (int tries = 0; error == GL_INVALID_ENUM && tries < 300 && ChangeRefusedEnum(command, &arguments);
             ++tries) {
            error = Try(command, arguments);
        }
        if (error == GL_NO_ERROR) command.passed.push_back(arguments);
        for (size_t i = 0; error != GL_INVALID_ENUM && i < arguments.size(); ++i) {
            std::vector<int64_t>& known = command.enums[i];
            if (std::find(known.begin(), known.end(), arguments[i]) == known.end())
                known.push_back(arguments[i]);
        }
    }

    std::mt19937 random{RandomSeed()};
    const bool trace = Environment("ULX_FUZZ_TRACE", 0);
    std::vector<uint32_t> input = std::vector<uint32_t>(1 << 22);
    std::vector<uint32_t> output = std::vector<uint32_t>(1 << 22);
    const std::vector<const char*> sources = [] {
        std::vector<const char*> strings(kLargestCount, "uv");
        strings[0] = kSource;
        return strings;
    }();
    const std::vector<std::string_view> texts = {
        "position\0                                ", "tints[1]\0                                ",
        "Block\0                                   ", "gl_%s%n\0                                 "};
};

TEST_F(FuzzTest, NoSequenceOfCommandsDoesHarm) {
    constexpr long kCallsOfAContext = 1500;
    std::vector<Command> commands = AllCommands();
    std::vector<Command*> frequent;
    for (Command& command : commands) {
        static const std::regex kFrequent(
            "^(Draw[AE]|Clear$|Tex.*[23]D$|Framebuffer|Bind|Blit|Copy|Read|Buffer|Enable$)");
        if (std::regex_search(command.name, kFrequent)) frequent.push_back(&command);
    }

    const long calls = Environment("ULX_FUZZ_CALLS", 6000);
    for (long call = 0; call < calls && !HasFailure(); ++call) {
        if (call % kCallsOfAContext == 0) {
            Restart({.window = Percent(50), .settings = {{"renderMode", random() % 3}}});
            for (size_t i = 0; i < 1024; ++i) input[i] = random() % 6;
            CreateObjects();
            ListenForMessages();
        }
        Fuzz(Percent(40) ? *Pick(frequent) : commands[random() % commands.size()]);
        if (Percent(1)) Swap();
        glGetError();
    }
    const auto reached =
        std::ranges::count_if(commands, [](const Command& command) { return !command.passed.empty(); });
    EXPECT_GT(reached, 200) << "the fuzzer doesn't get past the checks";
}

}  // namespace
