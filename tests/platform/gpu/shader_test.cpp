// The compiler's code on the GPU, without the driver between them. What needs a draw is tested through GL.

#include <cstring>

#include "platform/gpu/gpuregisters.h"
#include "tests/harness/compilertest.h"
#include "tests/harness/gputest.h"

namespace {

// Uses the compiler's fixture as a part.
struct Compiler : CompilerTest {
    // A Compiler isn't run as a test, so googletest doesn't call SetUp and TearDown for it; the
    // constructor and destructor do.
    Compiler() { SetUp(); }
    ~Compiler() override { TearDown(); }
    // Pure virtual in the base, so it needs a body before a Compiler can be a member of the
    // fixture.
    void TestBody() override {}

    const VOSK_METADATA_HWSHADER* Build(const std::string& source) {
        // A failed link prints the log and the source. Without a hardware shader the result is
        // null and Run returns early, so the caller's expectations on the data may fail as well.
        EXPECT_EQ(kToscOk, Link({{ToscStage::Compute, source.c_str()}})) << log << source;
        return result.hwShaderCount ? &Hardware(ToscStage::Compute) : nullptr;
    }
};

class ShaderTest : public GpuTest {
protected:
    // Runs a compute shader whose first storage block is `data`.
    void Run(const std::string& text, uint32_t groups = 1) {
        // The version line has to come first in the source, so it is put ahead of the caller's
        // text, which must not bring its own.
        const VOSK_METADATA_HWSHADER* shader = compiler.Build("#version 320 es\n" + text);
        if (!shader) return;
        // The GPU runs the code from its own memory, so the registers take the address of this
        // copy and not that of the compiler's.
        pvn_memdesc code = Allocate(shader->codeSize);
        std::memcpy(At(code), shader->code, shader->codeSize);
        const VOSK_COMPUTE_DATA& compute = shader->compute;
        // Block 15, one unit, starting at slot 0. Of the two loads below, the first gives the
        // slot's size in words and the second its address.
        constexpr uint32_t kFirstSlot = 15 << 18 | 1 << 22;
        // Group sizes are stored less one: 2 x 2 gives 1 << 2 | 1 << 12. The z size isn't passed
        // on, so shaders run here keep it at 1. The compiler chose the registers for the local and
        // group ids, so they are taken from its metadata.
        Submit(Join(
            {Set(gpu::reg::kComputeCode, {uint32_t(code.gpuaddr), uint32_t(code.gpuaddr >> 32)}),
             Set(gpu::reg::kCsLocalSize,
                 {(compute.localSize[0] - 1) << 2 | (compute.localSize[1] - 1) << 12}),
             Set(gpu::reg::kCsSystemValues, {compute.localInvocationIdReg | compute.workGroupIdReg << 24}),
             Packet(Pm4Op::LoadState, {kFirstSlot, 1, 0, kWords << 16, 0}),
             Packet(Pm4Op::LoadState, {kFirstSlot, 2, 0, Low(), High()}),
             Packet(Pm4Op::Dispatch, {0, groups, 1, 1})}));
    }
    // Copies the words, so a result can be compared whole with an expected list.
    Words Data(uint32_t count) { return {At(data), At(data, count)}; }

    // The size that the shader's block is bound with, 1024 bytes. Accesses past it are out of
    // bounds although `data` goes on, which the layout test uses.
    static constexpr uint32_t kWords = 256;
    Compiler compiler;
};

// `z` and `n` are zeros that the front end can't fold.
TEST_F(ShaderTest, TheLanguageMeansWhatItSays) {
    // Each pair is statements to run first and a condition that has to hold. The switch loop adds
    // 1 + 10 for i = 0, which falls through, 10 for i = 1, nothing for i = 2, whose continue also
    // skips the test for 3, and 100 for i = 3: 121. The do loop doubles k to 2, 4 and 8 and adds
    // each to 3, giving 17. In the case with `b`, only the third assignment may call twice(), so k
    // has to end as 2.
    const char* kCases[][2] = {
        {"",
         "near(vec4(mod(z - 1., 3.), fract(z - .25), sign(z - 2.), roundEven(z + 2.5)), vec4(2, .75, -1, "
         "2))"},
        {"",
         "near(vec4(pow(z + 2., 3.), inversesqrt(z + 4.), atan(z + 1., -1.), radians(z + 180.)), vec4(8, .5, "
         "2.3561945, 3.1415927))"},
        {"",
         "near(vec4(mix(z + 2., 4., .25), step(1., z), smoothstep(0., 2., z + .5), clamp(z + 5., 0., 3.)), "
         "vec4(2.5, 0, .15625, 3))"},
        {"",
         "near(vec4(cross(vec3(1, 2, 3) + z, vec3(4, 5, 7)), distance(vec2(z), vec2(3, 4))), vec4(-1, 5, -3, "
         "5))"},
        {"",
         "near(vec4(reflect(vec2(1, -1) + z, vec2(0, 1)), refract(vec2(.6, -.8) + z, vec2(0, 1), .5)), "
         "vec4(1, 1, .3, -.9539392))"},
        {"", "refract(vec2(.8, -.6) + z, vec2(0, 1), 2.) == vec2(0) && faceforward(z + 2., 1., 1.) == -2."},
        {"float whole; int e; float f = modf(z - 2.5, whole), s = frexp(z + 12., e);",
         "vec4(f, whole, s, ldexp(s, e + 1)) == vec4(-.5, -2, .75, 24)"},
        {"mat2x3 m = mat2x3(1, 2, 3, 4, 5, 6) + z;",
         "m * vec2(1, 2) == vec3(9, 12, 15) && vec3(1, 0, 2) * m == vec2(7, 16) && transpose(m)[2] == "
         "vec2(3, 6)"},
        {"mat2x3 m = mat2x3(1, 2, 3, 4, 5, 6) + z;",
         "transpose(m) * m == mat2(14, 32, 32, 77) && outerProduct(m[0], vec2(1, 2))[1] == vec3(2, 4, 6)"},
        {"mat4 m = mat4(2, 0, 1, 0, 1, 3, 0, 0, 0, 1, 4, 0, 5, 6, 7, 1) + z;",
         "determinant(m) == 25. && near((inverse(m) * m)[3], vec4(0, 0, 0, 1)) && near((m * inverse(m))[0], "
         "vec4(1, 0, 0, 0))"},
        {"",
         "ivec4((n - 7) / 2, (n + 7) % 4, (n - 8) >> 1, int(z - 2.7)) == ivec4(-3, 3, -4, -2) && uint(n - 1) "
         "> 5u"},
        {"",
         "ivec4(bitfieldExtract(n + 0xF0, 4, 4), bitfieldInsert(n - 1, 0, 4, 28), findMSB(n - 1), findLSB(n "
         "+ 8)) == ivec4(-1, 15, -1, 3)"},
        {"uint carry, high, low; uint sum = uaddCarry(uint(n - 1), 2u, carry); umulExtended(uint(n - 1), 4u, "
         "high, low);",
         "uvec4(sum, carry, high, low) == uvec4(1, 1, 3, -4)"},
        {"",
         "packHalf2x16(vec2(1, -2) + z) == 0xC0003C00u && packSnorm4x8(vec4(-1, 1, z, 2)) == 0x7F007F81u && "
         "unpackUnorm2x16(uint(n + 65535)) == vec2(1, 0)"},
        {"",
         "isnan(z / z) && isinf(1. / z) && z / z != z / z && any(lessThan(vec2(z), vec2(-1, 1))) && "
         "!all(bvec2(z, 1))"},
        {"vec4 v = vec4(1, 2, 3, 4); v[n + 2] = 9.; v.wx = v.yz;",
         "v == vec4(9, 2, 9, 2) && (v * 2.)[n + 1] == 4. && mix(v.xy, -v.xy, bvec2(z, 1)) == vec2(9, -2)"},
        {"Pair p[3]; for (int i = n; i < 3; ++i) p[i] = Pair(float(i), int[](i, -i)); twice(p[n + 2].b[1]);",
         "p[2] == Pair(2., int[](2, -4)) && p[n + 1].b[n + 1] == -1"},
        {"int a[2] = int[](1, 2), guard = 7; a[n + 1000000] = 5;", "guard == 7"},
        {"int k = 1; bool b = n != 0 && twice(k) > 0; b = n == 0 || twice(k) > 0; b = n == 0 && twice(k) > "
         "0;",
         "k == 2 && b && (n > 0 ? twice(k) : 5) == 5 && k == 2"},
        {"int s = 0; for (int i = 0; ; ++i) { switch (i + n) { case 0: s += 1; case 1: s += 10; break; case "
         "2: continue; default: s += 100; } if (i == 3) break; }",
         "s == 121"},
        {"int k = 1; do { global += twice(k); } while (k < 8 + n);", "global == 17"},
    };
    // `passed` is the third word of the block, after z and n. It is cleared first, because a
    // shader that fails to build would leave the result of the case before.
    for (auto [statements, condition] : kCases) {
        *At(data, 2) = 0;
        // The statements bring their own semicolons, since the assignment to `passed` follows
        // directly. near() allows for rounding, while conditions with == have to hold exactly.
        Run(std::string("layout(local_size_x = 1) in; buffer Data { float z; int n; bool passed; };\n"
                        "struct Pair { float a; int b[2]; }; int global = 3;\n"
                        "int twice(inout int k) { k *= 2; return k; }\n"
                        "bool near(vec4 a, vec4 b) { return distance(a, b) < 1e-5; }\n"
                        "void main() { ") +
            statements + " passed = " + condition + "; }");
        EXPECT_EQ(1u, *At(data, 2)) << condition;
    }
}

// A call of constants has the value that the GPU gives it. `f` and `n` are zeros.
TEST_F(ShaderTest, CallsOfConstantsAreConstant) {
    // The first two cases compare floats as integers: a NaN is unequal to itself, but its bits can
    // be compared. `f` and `n` are replaced as whole tokens, so names such as fma are left alone.
    const char* kCalls[][2] = {
        {"ivec2", "ivec2(floatBitsToInt(f - 2.5), floatBitsToInt(intBitsToFloat(n + 0x7FC00000)))"},
        {"uvec2", "floatBitsToUint(uintBitsToFloat(uvec2(n, 0x7F800000)))"},
        {"vec3", "vec3(sinh(f + .5), cosh(f + .5), tanh(f + .5))"},
        {"vec3", "vec3(asinh(f + .5), acosh(f + 1.5), atanh(f + .5))"},
        {"vec2", "ldexp(vec2(3, f), ivec2(n - 2, 1)) + fma(vec2(1, f), vec2(3), vec2(f, 4))"},
        {"ivec2", "mix(ivec2(n, 1), ivec2(2, 3), bvec2(f, 1))"},
        {"mat2x3", "transpose(mat3x2(1, 2, 3, 4, 5, f)) + matrixCompMult(mat2x3(f + 2.), mat2x3(3))"},
        {"mat4", "inverse(mat4(2, 0, 1, 0, 1, 3, 0, 0, 0, 1, 4, 0, 5, 6, 7, f + 1.))"},
        {"float", "determinant(mat3(0, 2, 1, 3, 0, 5, f, 1, 1))"},
        {"ivec4", "ivec4(bitCount(n - 2), bitfieldReverse(n + 6), findLSB(n + 8), findLSB(n))"},
        {"ivec4", "ivec4(findMSB(n - 9), findMSB(uint(n - 9)), findMSB(n), bitfieldInsert(n - 1, 5, 8, 4))"},
        {"ivec3", "bitfieldExtract(ivec3(0xF0, 0x70, n), 4, 4)"},
        {"uvec2", "uvec2(bitfieldExtract(uint(n + 0xF0), 4, 4), bitfieldExtract(uint(n - 1), 0, 32))"},
        {"uvec2", "uvec2(packSnorm2x16(vec2(-2, f + .2)), packUnorm2x16(vec2(-1, f + .2)))"},
        {"uvec2", "uvec2(packSnorm4x8(vec4(-1, .2, 2, f)), packUnorm4x8(vec4(-1, .2, 2, f)))"},
        {"mat2", "mat2(unpackSnorm2x16(uint(n + 0x12348000)), unpackUnorm2x16(uint(n - 2)))"},
        {"vec2", "unpackHalf2x16(packHalf2x16(vec2(-.1, f + 9.)))"},
        {"mat2x4", "mat2x4(unpackSnorm4x8(uint(n + 0x12348081)), unpackUnorm4x8(uint(n - 2)))"},
    };
    for (auto [type, call] : kCalls) {
        *At(data, 2) = 0;
        // CALL is expanded twice: with literals, for a constant that the compiler has to work out,
        // and with the block's f and n, for code that the GPU runs. The two have to be equal
        // without tolerance. The array bound findMSB(8) is 3 and compiles only if the call is a
        // constant expression.
        Run(std::string("layout(local_size_x = 1) in; buffer Data { float f; int n; bool passed; };\n") +
            "#define CALL(f, n) " + call + "\nconst " + type + " constant = CALL(0., 0);\n" +
            "void main() { int sized[findMSB(8)]; passed = sized.length() == 3 && constant == CALL(f, n); }");
        EXPECT_EQ(1u, *At(data, 2)) << call;
    }
}

// Each statement stores 7 in one word.
TEST_F(ShaderTest, BlocksHaveTheirLayouts) {
    // `word` is where the 7 has to land, counted from the start of the block.
    struct Case {
        const char *layout, *members, *statement;
        uint32_t word;
    };
    // In std430 a[3] takes words 0 to 2 and b, aligned to two words, starts at 4, so b[1].y is
    // word 7. In std140 each element takes four words: b starts at 12, b[1] at 16, and y is word
    // 17. A row-major mat3x2 has two rows four words apart, so with m at word 4, column 2 of row 1
    // is 4 + 4 + 2 = 10. In the last case rest starts at word 1: rest[254] is word 255, the last
    // one bound, and the store to rest[255] has to be dropped.
    for (const Case& c :
         {Case{"std430", "int a[3]; ivec2 b[2];", "b[1].y = 7", 7},
          {"std140", "int a[3]; ivec2 b[2];", "b[1 + a[0]].y = 7", 17},
          {"shared", "int a[3]; ivec2 b[2];", "b[1 + a[0]].y = 7", 7},
          {"std430", "int a; S s[2];", "s[1] = S(ivec3(0), 7)", 11},
          {"std140", "int a; mat3x2 m;", "m[2][1] = seven", 13},
          {"std430, row_major", "int a; mat3x2 m;", "m[2 + a] = vec2(0, seven)", 10},
          {"std430", "int a; layout(row_major) mat2x3 m[2];", "m[1] = mat2x3(0, 0, seven, 0, 0, 0)", 12},
          {"std430", "int a; int rest[];", "rest[a + 254] = 7; rest[a + 255] = 7", 255}}) {
        // Clears the bound block and as many words after it. This also makes `a` 0, an index whose
        // value the compiler can't know.
        std::fill_n(At(data), 2 * kWords, 0);
        // `seven` is the float whose bits are the integer 7, so float and integer members leave
        // the same word.
        Run(std::string("layout(local_size_x = 1) in; struct S { ivec3 v; int i; };\nlayout(") + c.layout +
            ") buffer Data { " + c.members +
            " };\nvoid main() { int i = 7; float seven = intBitsToFloat(i); " + c.statement + "; }");
        // All words are compared, so a store to a wrong place, even past the bound block, is
        // noticed.
        Words expected(2 * kWords);
        expected[c.word] = 7;
        EXPECT_EQ(expected, Data(2 * kWords)) << c.statement;
    }
}

TEST_F(ShaderTest, AWorkGroupMeetsAtBarriers) {
    // The invocations write their ids before the barrier and read each other's after it. Without
    // the barrier, ids[3 - i] might not be there yet.
    Run("layout(local_size_x = 2, local_size_y = 2) in; layout(std430) buffer Data { uint sum, first, "
        "from[8]; };\n"
        "shared uint ids[4];\n"
        "void main() {\n"
        "    uint i = gl_LocalInvocationIndex;\n"
        "    ids[i] = gl_GlobalInvocationID.x + 10u * gl_GlobalInvocationID.y;\n"
        "    barrier();\n"
        "    from[gl_WorkGroupID.x * 4u + i] = ids[3u - i];\n"
        "    atomicAdd(sum, i); atomicCompSwap(first, 0u, i + 5u);\n"
        "}",
        2);
    // The sum is 0 + 1 + 2 + 3 for each of two groups, 12. `first` keeps the value of the first
    // swap, and 5 means that this was made by an invocation 0. Group 0 has the ids 0, 1, 10 and
    // 11, read backwards; group 1 starts at x = 2 and has 2, 3, 12 and 13.
    EXPECT_EQ((Words{12, 5, 11, 10, 1, 0, 13, 12, 3, 2}), Data(10));
}

// What may never end goes on alone, from where all were.
TEST_F(ShaderTest, ALongLoopEndsForEachInvocation) {
    // The 5 is added before the loop and the turns after it. Adding instead of storing shows a
    // step that is done twice: if invocation 1 repeated the first addition, it would end with
    // 1100011 and not 1100006.
    Run("layout(local_size_x = 3) in; layout(std430) buffer Data { uint turns[3]; };\n"
        "void main() {\n"
        "    uint i = gl_LocalInvocationIndex;\n"
        "    turns[i] += 5u;\n"
        "    uint turn = 0u;\n"
        "    while (turn < 1100000u + i) ++turn;\n"
        "    turns[i] += turn;\n"
        "}");
    EXPECT_EQ((Words{1100005, 1100006, 1100007}), Data(3));
}

TEST_F(ShaderTest, AShaderThatNeverEndsIsAHang) {
    // The shader has to build and start. The endless loop comes back as a reported problem, so the
    // test itself ends.
    Run("layout(local_size_x = 1) in; void main() { for (;;) {} }");
    ExpectProblem("hangs");
}

}  // namespace
