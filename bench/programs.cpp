#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <limits>
#include <string>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxenvironment.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/program/ulxshader.h"

namespace {

constexpr char kFragment[] =
    "#version 300 es\nprecision highp float; uniform vec4 both; out vec4 color; void main() { color = both; "
    "}";

UlxContext* MakeContext() {
    UlxDevice* device = nullptr;
    UlxContext* context = nullptr;
    if (UlxDevice::Create(&device) != UlxStatus::Ok) return nullptr;
    device->environment->settings.maxVertexUniformVectors = 2048;
    UlxContext::Create({.device = device, .version = {3, 2}, .requestedVersion = {3, 2}}, &context);
    return context;
}

void Attach(UlxContext* context, UlxProgram* program, UlxShaderStage stage, const std::string& text) {
    UlxShader* shader = nullptr;
    const char* string = text.c_str();
    UlxShader::Create(context, stage, &shader);
    shader->SetSourceStrings(1, &string, nullptr);
    shader->Compile(context);
    program->AttachShader(context, shader);
}

// A program with `count` vec4 uniforms in its vertex shader, all used.
UlxProgram* MakeProgram(UlxContext* context, u32 count) {
    std::string uniforms, sum = "both";
    for (u32 i = 0; i < count; ++i) {
        std::string name = "value" + std::to_string(i);
        uniforms += "uniform vec4 " + name + ";";
        sum += "+" + name;
    }
    UlxProgram* program = nullptr;
    UlxProgram::Create(context, &program);
    Attach(context, program, UlxShaderStage::Vertex,
           "#version 300 es\nuniform vec4 both;" + uniforms + "void main() { gl_Position = " + sum + "; }");
    Attach(context, program, UlxShaderStage::Fragment, kFragment);
    return program;
}

UlxContext* Context() {
    static UlxContext* context = MakeContext();
    return context;
}

__attribute__((noinline)) void Nothing() {
    asm volatile("");
}

// The shortest time that a number of calls has taken so far.
template <class Call>
void Time(double& shortest, Call call) {
    auto begin = std::chrono::steady_clock::now();
    for (int i = 0; i < 1000; ++i) call(i);
    shortest =
        std::min(shortest, std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count());
}

// A new value for a vec4, in units of a bare indirect call: at most 6.
void StoreVec4(benchmark::State& state, const char* name) {
    UlxContext* context = Context();
    UlxProgram* program = MakeProgram(context, 10);
    if (program->Link(context) != UlxStatus::Ok) return state.SkipWithError(program->infoLog.Text());
    static const float kValues[2][4] = {{1, 2, 3, 4}, {5, 6, 7, 8}};
    void (*volatile bare)() = Nothing;
    i32 location = program->result->FindUniformLocation(name);
    double unitTime = std::numeric_limits<double>::max();
    double storeTime = unitTime;
    for (auto _ : state) {
        Time(unitTime, [&](int) { bare(); });
        Time(storeTime, [&](int i) {
            program->SetUniformState(context, location, 1, kValues[i % 2], UlxBaseType::Float, 4);
        });
    }
    state.counters["units"] = storeTime / unitTime;
    program->Destroy(context);
}
BENCHMARK_CAPTURE(StoreVec4, in_one_shader, "value7");
BENCHMARK_CAPTURE(StoreVec4, in_two_shaders, "both");

// The time of one uniform stays the same, however many there are.
void Link(benchmark::State& state) {
    UlxContext* context = Context();
    UlxProgram* program = MakeProgram(context, u32(state.range(0)));
    for (auto _ : state) {
        if (program->Link(context) != UlxStatus::Ok) return state.SkipWithError(program->infoLog.Text());
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
    program->Destroy(context);
}
BENCHMARK(Link)->Arg(10)->Arg(100)->Arg(250)->Arg(1000);

}  // namespace

BENCHMARK_MAIN();
