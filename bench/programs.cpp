/*
 * Measures two things on programs built from generated source: storing a new value in a uniform,
 * and linking. MakeProgram compiles and attaches both shaders but leaves the link to its caller,
 * because Link times just that, while StoreVec4 needs it done before it can look up a location.
 * Both destroy the program after their loop.
 */
#include <string>

#include "bench/context.h"
#include "bench/ratio.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/program/ulxshader.h"

namespace {

// Fragment shaders have no default precision for floats. It has to be highp here, since `both` is
// also in the vertex shader, where that is the default, and the two must match to link.
constexpr char kFragment[] =
    "#version 300 es\nprecision highp float; uniform vec4 both; out vec4 color; void main() { color = both; "
    "}";

void Attach(UlxContext* context, UlxProgram* program, UlxShaderStage stage, const std::string& text) {
    UlxShader* shader = nullptr;
    const char* string = text.c_str();
    Require(UlxShader::Create(context, stage, &shader));
    Require(shader->SetSourceStrings(1, &string, nullptr));
    Require(shader->Compile(context));
    program->AttachShader(context, shader);
}

// A program with `count` vec4 uniforms in its vertex shader, all used.
UlxProgram* MakeProgram(UlxContext* context, u32 count) {
    // For a count of 2 the sum is "both+value0+value1". Uniforms that don't affect the position
    // could be dropped by the linker.
    std::string uniforms, sum = "both";
    for (u32 i = 0; i < count; ++i) {
        std::string name = "value" + std::to_string(i);
        uniforms += "uniform vec4 " + name + ";";
        sum += "+" + name;
    }
    UlxProgram* program = nullptr;
    Require(UlxProgram::Create(context, &program));
    Attach(context, program, UlxShaderStage::Vertex,
           "#version 300 es\nuniform vec4 both;" + uniforms + "void main() { gl_Position = " + sum + "; }");
    Attach(context, program, UlxShaderStage::Fragment, kFragment);
    return program;
}

// A new value for a vec4, in units of a bare indirect call: at most 6.
void StoreVec4(benchmark::State& state, const char* name) {
    UlxContext* context = Context();
    UlxProgram* program = MakeProgram(context, 10);
    if (program->Link(context) != UlxStatus::Ok) return state.SkipWithError(program->infoLog.Text());
    static const float kValues[2][4] = {{1, 2, 3, 4}, {5, 6, 7, 8}};
    i32 location = program->Linked()->result->FindUniformLocation(name);
    u32 turn = 0;
    MeasureRatio(
        state, {.limit = 6, .calls = 1000}, [] { BareCall(); },
        [&] {
            // The turn flips between 1 and 0, so each store brings a value other than the one
            // before and can't be skipped as unchanged.
            program->Linked()->SetUniformState(context, location, 1, kValues[turn ^= 1], UlxBaseType::Float,
                                               4);
        });
    program->Destroy(context);
}
// The vertex shader alone has value7, while `both` is in the two shaders.
BENCHMARK_CAPTURE(StoreVec4, in_one_shader, "value7");
BENCHMARK_CAPTURE(StoreVec4, in_two_shaders, "both");

// The time of one uniform stays the same, however many there are.
void Link(benchmark::State& state) {
    UlxContext* context = Context();
    UlxProgram* program = MakeProgram(context, u32(state.range(0)));
    for (auto _ : state) {
        // Links the same program again each time, with its shaders already compiled.
        if (program->Link(context) != UlxStatus::Ok) return state.SkipWithError(program->infoLog.Text());
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
    program->Destroy(context);
}
BENCHMARK(Link)->Arg(10)->Arg(100)->Arg(250)->Arg(1000);

}  // namespace

BENCHMARK_MAIN();
