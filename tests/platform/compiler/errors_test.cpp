/*
 * Feeds shader text to Compile and Link and checks the outcome together with a piece of the
 * message that explains it. Compile returns the binary, which is empty on failure, while Link
 * returns a status; both leave their messages in the fixture's log, so log has to be read before
 * the next call. The first tests are tables of sources that must fail, some of them just past a
 * limit. The later ones set accepted and refused sources side by side to pin down how the
 * preprocessor treats line joins, comments and conditions, down to the line number it reports.
 */
#include "tests/harness/compilertest.h"

// Broken shaders and programs fail, and the log says why.

namespace {

// Halves that link with each other, so that a case can pair one of them with a faulty partner and
// be sure which shader is to blame. The first two have no #version and are therefore GLSL ES 1.00;
// mixing them with the other two is an error in itself.
constexpr char kPlainVertex[] = "attribute vec4 p; void main() { gl_Position = p; }";
constexpr char kPlainFragment[] = "void main() { gl_FragColor = vec4(1.0); }";
constexpr char kPlainVertex3[] = "#version 300 es\nin vec4 p; void main() { gl_Position = p; }";
constexpr char kPlainFragment3[] = "#version 300 es\nout mediump vec4 o; void main() { o = vec4(1.0); }";

}  // namespace

TEST_F(CompilerTest, BrokenShadersDontCompile) {
    struct Case {
        ToscStage stage;
        const char* source;
        // A piece of the message, not all of it. An empty string is found in any log, so such a
        // case checks only whether the shader compiles.
        const char* log;
    };
    // An array of blocks or images takes one binding for each element, so the numbers below must
    // be read with the array size: b[2] at binding 83 also takes 84, and i[2] at binding 7 also
    // takes 8. The buffer block at 24 isn't an array, so there the number itself is too high.
    const Case cases[] = {
        {kFragment, "void main() { gl_FragColor = colour; }", "'colour' : undeclared identifier"},
        {kFragment, "void main() { gl_FragColor = vec2(1.0); }", "cannot convert"},
        {kFragment, "varying vec2 v; void main() {}", "requires declaration of default precision"},
        {kFragment, "void main() { gl_FragColor = vec4(1.0) }", "syntax error"},
        {kFragment, "void main() { gl_FragColor = vec4(1.0); gl_FragData[0] = vec4(1.0); }", "gl_FragData"},
        {kFragment,
         "#version 300 es\nprecision mediump float; out vec4 a; out vec4 b; void main() { a = b = vec4(1.0); "
         "}",
         "must have location"},
        {kFragment, "#version 330 core\nout vec4 o; void main() { o = vec4(1.0); }",
         "not a version of the OpenGL ES"},
        {kFragment, "#version 310 es\nvoid main() { highp float x = fma(1.0, 2.0, 3.0); }",
         "'fma' : no matching overloaded function"},
        {kVertex, "#version 101\nvoid main() {}", "ersion"},
        {kVertex, "#version 300 es\nattribute vec4 p; void main() {}", "attribute"},
        {kVertex, "#extension GL_EXT_buffer_reference : require\nvoid main() {}", "extension not supported"},
        {kVertex, "", ""},
        {kVertex, "#version 310 es\nlayout(binding = 83) uniform B { vec4 a; } b[2]; void main() {}",
         "'B' : binding"},
        {kVertex, "#version 310 es\nlayout(binding = 24) buffer B { vec4 a; }; void main() {}",
         "'B' : binding"},
        {kFragment,
         "#version 310 es\nlayout(rgba8, binding = 7) uniform readonly lowp image2D i[2]; void main() {}",
         "'i' : binding"},
        {ToscStage::TessControl, "#version 320 es\nlayout(vertices = 33) out; void main() {}", "'vertices'"},
        {kFragment, "#version 320 es\nvoid main() { gl_SampleMask[1] = 1; }", "index out of range"},
        {kVertex, "#version 310 es\nbuffer B { uint a; }; void main() { atomicAdd(a + 1u, 1u); }", "l-value"},
        {kVertex, "#version 300 es\nuniform mix { vec4 a; };\n#if ABSENT\n#endif\nvoid main() {}",
         "undefined macro"},
        {kVertex, "#define m(a)\n#define a m((a)\na)\nvoid main() {}", "macro expansion"},
        {kVertex,
         "#version 320 es\n#extension all : warn\nspirv_instruction(id = 1) int f(int a); void main() {}",
         "unexpected IDENTIFIER"},
        {kVertex, "#version 320 es\nout B { vec4 a[2000]; } b; void main() {}",
         "more than a program can hold"},
        {kVertex, "#define F(a) a\n#if F(1, 2\n", "Too many args in macro F"},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.source);
        // The empty source is the one entry of the table that must give a binary.
        // ShadersThatDontFitTogetherDontLink takes it up again and expects "Missing entry point"
        // from the link.
        bool links = !*c.source;  // without a main it compiles, but makes no program
        EXPECT_EQ(Compile({c.stage, c.source}).empty(), !links);
        EXPECT_NE(log.find(c.log), std::string::npos) << log;
    }
}

// Some get a prefix for the parser, which must not make them too long.
TEST_F(CompilerTest, NamesMayHaveUpTo1024Characters) {
    struct Case {
        std::string declaration;
        // No case sets its own value; a declaration with a lower limit could do so without a
        // change to the loop.
        size_t longest = 1024;
    };
    const Case cases[] = {
        {"uniform NAME { vec4 a; };"},
        {"uniform Block { vec4 a; } NAME;"},
        {"uniform Block { vec4 NAME; };"},
        {"struct NAME { vec4 a; }; uniform NAME s;"},
        {"struct S { vec4 NAME; }; uniform S s;"},
        {"uniform vec4 NAME;"},
        {"vec4 NAME(vec4 a) { return a; }"},
        {"vec4 NAME(vec4 a) { return a; } uniform NAME { vec4 b; };"},
    };
    for (const auto& [declaration, longest] : cases) {
        // Two of these beginnings are single letters that differ in case; "mix" is also the name
        // of a built-in function.
        for (const std::string start : {"n", "N", "mix", "subgroup"}) {
            // The first two lengths lie 12 and 5 characters below the limit, where a prefix that
            // was counted as part of the name could push it over; the last two are the limit
            // itself and one more.
            for (const size_t length : {1012, 1019, 1024, 1025}) {
                SCOPED_TRACE(testing::Message() << declaration << " " << start << " " << length);
                std::string source = "#version 300 es\n" + declaration + "void main() {}";
                // Filled up with x to the exact length: "mix" gets 1021 of them to make 1024.
                const std::string name = start + std::string(length - start.size(), 'x');
                // The search starts from the front each time and ends because no name made here
                // contains "NAME", not even the one that begins with "N". Some declarations hold
                // the placeholder twice, and both places need the same name.
                for (size_t at; (at = source.find("NAME")) != source.npos;) source.replace(at, 4, name);
                // Only the length 1025 may fail. The log is cut because it can quote names of a
                // thousand characters.
                EXPECT_EQ(Compile({kVertex, source.c_str()}).empty(), length > longest) << log.substr(0, 200);
            }
        }
    }
}

TEST_F(CompilerTest, ShadersThatDontFitTogetherDontLink) {
    struct Case {
        std::vector<Source> sources;
        const char* log;
        // Stands last and has a default, so that just the cases about attributes and transform
        // feedback need to give it.
        LinkOptions options = {};
    };
    // The limits are passed by little, and the messages name the totals: 64 * 17 invocations are
    // 1088, 8193 ints of 4 bytes are 32772 bytes, and four mat4 with 4 attributes each plus one
    // vec4 are 17. In the case about locations, b[2] starts at 1 and so takes 1 and 2, where a
    // already is. The case about precision works without a qualifier in the vertex shader because
    // floats are highp there by default.
    const Case cases[] = {
        {{}, "no shader"},
        {{{kVertex, kPlainVertex}}, "no fragment shader"},
        {{{kVertex, "void f(); void main() { f(); }"}, {kFragment, kPlainFragment}},
         "No function definition"},
        {{{kVertex, kPlainVertex}, {kFragment, ""}}, "Missing entry point"},
        {{{kVertex, kPlainVertex}, {kFragment, kPlainFragment3}}, "different versions"},
        {{{kVertex, kPlainVertex}, {kVertex, kPlainVertex}, {kFragment, kPlainFragment}},
         "two shaders of one stage"},
        {{{kVertex, "#version 310 es\nvoid main() {}"},
          {ToscStage::Compute, "#version 310 es\nlayout(local_size_x = 1) in; void main() {}"}},
         "compute shader"},
        {{{ToscStage::Compute, "#version 310 es\nvoid main() {}"}}, "no work group size"},
        {{{ToscStage::TessControl, "#version 320 es\nvoid main() {}"}}, "layout(vertices=...)"},
        {{{ToscStage::Compute,
           "#version 310 es\nlayout(local_size_x = 64, local_size_y = 17) in; void main() {}"}},
         "too many invocations in a work group: 1088"},
        {{{ToscStage::Compute,
           "#version 310 es\nlayout(local_size_x = 1) in; shared int s[8193]; void main() { s[0] = 1; }"}},
         "too many bytes of shared memory: 32772"},
        {{{kVertex, kPlainVertex},
          {kFragment, "varying mediump vec2 v; void main() { gl_FragColor = v.xyxy; }"}},
         "'v', which the vertex shader doesn't declare"},
        {{{kVertex, "attribute vec4 p; varying vec3 v; void main() { v = p.xyz; }"},
          {kFragment, "varying mediump vec2 v; void main() { gl_FragColor = v.xyxy; }"}},
         "'v' is declared differently"},
        {{{kVertex, "invariant varying vec4 v; void main() { v = vec4(1.0); }"},
          {kFragment, "varying highp vec4 v; void main() { gl_FragColor = v; }"}},
         "'v' is declared differently"},
        {{{kVertex, "#version 300 es\nflat out int v; void main() { v = 1; }"},
          {kFragment,
           "#version 300 es\nflat in highp uint v; out highp vec4 o; void main() { o = vec4(v); }"}},
         "'v' is declared differently"},
        {{{kVertex, "uniform vec4 u; void main() { gl_Position = u; }"},
          {kFragment, "uniform highp vec3 u; void main() { gl_FragColor = u.xxxx; }"}},
         "'u' is declared differently"},
        {{{kVertex, "uniform vec4 u; void main() { gl_Position = u; }"},
          {kFragment, "uniform lowp vec4 u; void main() { gl_FragColor = u; }"}},
         "precision of 'u'"},
        {{{kVertex, "#version 300 es\nuniform B { vec4 a; }; void main() { gl_Position = a; }"},
          {kFragment,
           "#version 300 es\nuniform B { highp vec4 a; highp vec4 b; }; out highp vec4 o; void main() { o = "
           "a; }"}},
         "'B' is declared differently"},
        {{{kVertex, "#version 310 es\nlayout(location = 2) uniform vec4 a; void main() { gl_Position = a; }"},
          {kFragment,
           "#version 310 es\nlayout(location = 1) uniform highp mat4 b[2]; out highp vec4 o; void main() { o "
           "= b[1][0]; }"}},
         "location of another"},
        {{{kVertex, kPlainVertex},
          {kFragment,
           "uniform lowp sampler2D s[17]; void main() { gl_FragColor = texture2D(s[16], vec2(0.0)); }"}},
         "too many samplers in the fragment shader: 17"},
        {{{kVertex, kPlainVertex},
          {kFragment, "uniform highp vec3 u[65]; void main() { gl_FragColor = u[64].xxxx; }"}},
         "too many uniform vectors in the fragment shader: 65"},
        {{{kVertex, kPlainVertex3},
          {kFragment,
           "#version 300 es\nuniform B { lowp vec4 a; } b[15]; out lowp vec4 o; void main() { o = vec4(1.0); "
           "}"}},
         "too many uniform blocks in the fragment shader: 15"},
        {{{kVertex,
           "attribute mat4 a, b, c, d; attribute vec4 p; void main() { gl_Position = a * b * c * d * p; }"},
          {kFragment, kPlainFragment}},
         "too many vertex attributes: 17"},
        {{{kVertex, "varying vec4 v[32]; void main() { v[31] = vec4(1.0); }"},
          {kFragment, "varying highp vec4 v[32]; void main() { gl_FragColor = v[31]; }"}},
         "too many varying vectors: 32"},
        {{{kVertex, kPlainVertex3}, {kFragment, kPlainFragment3}},
         "'p' has location 16",
         {.attributes = {{"p", 16}}}},
        {{{kVertex, kPlainVertex}, {kFragment, kPlainFragment}},
         "transform feedback output 'v'",
         {.xfbVaryings = {"v"}}},
        {{{kVertex, "varying vec2 v[2]; void main() { v[0] = vec2(1.0); }"}, {kFragment, kPlainFragment}},
         "outside its array",
         {.xfbVaryings = {"v[2]"}}},
        {{{kVertex, "varying vec2 v[2]; void main() { v[0] = vec2(1.0); }"}, {kFragment, kPlainFragment}},
         "asked for twice",
         {.xfbVaryings = {"v[1]", "v[0]", "v[1]"}}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.log);
        // The exact status matters: each case has to be reported as a failed link, even where one
        // shader alone is at fault, as with the missing main.
        EXPECT_EQ(Link(c.sources, c.options), kToscLinkFailed);
        EXPECT_NE(log.find(c.log), std::string::npos) << log;
        // A failed link leaves no shaders behind, not even those of the stages that were in order.
        EXPECT_EQ(result.hwShaderCount, 0u);
    }
}

TEST_F(CompilerTest, ABackslashJoinsLinesInEveryVersion) {
    for (const std::string version : {"", "#version 300 es"}) {
        const std::string source =
            version + "\n#define A vec4(1, \\\r\n2, \\\n3, 4)\n/* \\\n*/ void main() { A; ";
        EXPECT_NE(Compile({kVertex, (source + "}").c_str()}), "") << log;
        EXPECT_EQ(Compile({kVertex, (source + "q; }").c_str()}), "");
        EXPECT_NE(log.find("0:6: 'q'"), std::string::npos) << log;
    }
}

TEST_F(CompilerTest, CommentsMayStandBeforeTheVersion) {
    for (const std::string top : {"\n// one\n/* two\n*/ #version 300 es//======== three\n",
                                  "/* one\n*/ // two \\\nthree \\\n#version 300 es\n"}) {
        EXPECT_NE(
            Compile({kVertex, (top + "#ifdef __VERSION__\nin vec4 p;\n#endif\nvoid main() { p; }").c_str()}),
            "")
            << log;
        EXPECT_EQ(Compile({kVertex, (top + "void main() { q; }").c_str()}), "");
        EXPECT_NE(log.find("0:5: 'q'"), std::string::npos) << log;
        // A declaration before the version, unlike a comment, makes the shader fail.
        EXPECT_EQ(Compile({kVertex, ("int i;" + top + "void main() {}").c_str()}), "");
    }
}

// What && and || leave out doesn't count.
TEST_F(CompilerTest, ConditionsDivideOnlyWhatCounts) {
    // True only if the condition can be evaluated and isn't zero: a condition that gives zero
    // leads to the #error, and Compile returns an empty string just as it does for a malformed
    // one.
    const auto compiles = [this](const std::string& condition) {
        const std::string source =
            "#define ZERO 0\n#if " + condition + "\nvoid main() {}\n#else\n#error\n#endif";
        return Compile({kVertex, source.c_str()}) != "";
    };
    // These also fix precedence and rounding. In (6 ^ 3 | 8 & 12) the & goes first and gives 8,
    // then 6 ^ 3 gives 5, and 5 | 8 is 13. Division rounds towards zero, so -7 / 2 is -3 and not
    // -4.
    for (const char* const condition :
         {"1 || (1 / 0)", "!defined(ABSENT) || 100 / ABSENT > 3", "!(ZERO != 0 && 8 % ZERO == 0)",
          "0 && 1 / 0 || 7 / 2 == 3 && 7 % 4 == 3",
          "(2 + 3 * 4 - 1) / 13 == 1 && 1 << 2 >> 1 == 2 && (6 ^ 3 | 8 & 12) == 13", "-7 / 2 == -3",
          "1  // doesn't go on \\"}) {
        EXPECT_TRUE(compiles(condition)) << condition << ": " << log;
    }
    // What is left out must still be well formed: "1 || 4 / 2 2" fails although its left side
    // already decides. "0 / 2" is a valid division and fails only because its value is zero.
    for (const char* const condition : {"1 / 0", "0 || 1 % ZERO", "1 && 1 / 0", "ABSENT / 2", "4 /", "(4 / 2",
                                        "4 / 2)", "1 || 4 / 2 2", "0 / 2"}) {
        EXPECT_FALSE(compiles(condition)) << condition;
    }
}

// Each condition holds; the macros have other values further up.
TEST_F(CompilerTest, ConditionsTakeUnsignedNumbers) {
    const std::string top =
        "#version 310 es\r\n#ifdef ABSENT\n#define SIZE 7u\n#else\n#define SIZE 0x10u\n#endif\n"
        "#define SUM(a) (a + SIZE)\n";
    // SIZE is 16 here, as ABSENT isn't defined, so SUM(2u) / 2u is 18 / 2. The suffix doesn't make
    // the arithmetic unsigned: ~SIZE is -17 and therefore below 0. Entries with several lines
    // leave their last #if or #elif open for the #else that the loop adds.
    const char* const conditions[] = {
        "if 4u",
        "if(0x1FU == 31u)",
        "if SIZE == 16 && __VERSION__ == 310  // SIZE",
        "if defined(SIZE) && !defined ABSENT && !defined(ABSENT) && ~SIZE < 0\r",
        "if SUM(2u) / 2u == +9",
        "if 0u\n#elif SIZE > 7u",
        "if SIZE == 7u\n#elif SIZE == 8u\n#elif -SIZE == -16",
        "if 1\n#undef SIZE\n#define SIZE 1u\n#endif\n#if SIZE == 1u",
    };
    for (const std::string condition : conditions) {
        // The body uses SIZE as well, because the macro must keep its suffix outside of
        // conditions: GLSL ES 3.10 doesn't convert an int to a uint implicitly.
        const std::string source =
            top + "#" + condition + "\nvoid main() { uint u = SIZE; }\n#else\n#error\n#endif";
        EXPECT_NE(Compile({kVertex, source.c_str()}), "") << condition << ": " << log;
    }
    // Without a #version this is GLSL ES 1.00, which has no unsigned literals.
    EXPECT_EQ(Compile({kVertex, "#if 4u\n#endif\nvoid main() {}"}), "");
    EXPECT_EQ(Compile({kVertex, (top + "#if SIZE\nvoid main() { q; }\n#endif").c_str()}), "");
    EXPECT_NE(log.find("0:9: 'q'"), std::string::npos) << log;
}
