/*
 * Builds by hand the data of a linked vertex shader, with `count` vec4 uniforms in the default
 * block, and times turning it into a UlxProgramResult and deleting that. The shader, its symbols
 * and their layouts point to one another and are set up once, outside the timed loop.
 */
#include <benchmark/benchmark.h>

#include <string>
#include <vector>

#include "ulx/device/ulxsettings.h"
#include "ulx/program/ulxprogramresult.h"

// Taking over a linked program. The time of one uniform stays the same, however many there are.
static void TakeUniforms(benchmark::State& state) {
    u32 count = u32(state.range(0));
    std::string blockName = kToscDefaultBlockName;
    // A vec4 takes 16 bytes, so 10 uniforms make a block of 160.
    TOSC_GLSL_LAYOUT blockLayout = {.size = count * 16};
    TOSC_GLSL_SYMBOL block = {.name = blockName.data(), .layout = &blockLayout, .flags = kToscSymbolActive};
    blockLayout.block = &block;

    // Full size from the start: growing later would move the strings and layouts that the symbols
    // point to.
    std::vector<std::string> names(count);
    std::vector<TOSC_GLSL_LAYOUT> layouts(count);
    std::vector<TOSC_GLSL_SYMBOL> uniforms(count);
    for (u32 i = 0; i < count; ++i) {
        names[i] = "lights[" + std::to_string(i) + "].color";
        layouts[i] = {.block = &block, .offset = i32(i * 16), .size = 16};
        // The largest count, 10,000, still fits the 16 bits of a location.
        uniforms[i] = {.name = names[i].data(),
                       .layout = &layouts[i],
                       .flags = kToscSymbolActive | kToscSymbolStaticallyUsed,
                       .location = i16(i),
                       .type = ToscType::Vec4};
    }
    VOSK_METADATA_HWSHADER hardware = {.stage = ToscStage::Vertex};
    TOSC_METADATA_HWSHADER shader = {.hardware = &hardware};
    shader.symbols[kToscListUniformBlocks] = &block;
    shader.symbolCounts[kToscListUniformBlocks] = 1;
    shader.symbols[kToscListDefaultUniforms] = uniforms.data();
    shader.symbolCounts[kToscListDefaultUniforms] = count;

    UlxSettings settings;
    for (auto _ : state) {
        auto linked = new UlxToscCompileProgramData;
        linked->link = {.hwShaderCount = 1, .hwShaders = {&shader}};
        UlxProgramResult* result;
        if (UlxProgramResult::Create(linked, settings, &result) != UlxStatus::Ok) {
            state.SkipWithError("not taken");
            return;
        }
        delete result;
    }
    // Counts uniforms, not links, so the rates of different counts can be compared.
    state.SetItemsProcessed(state.iterations() * count);
}
BENCHMARK(TakeUniforms)->Arg(10)->Arg(100)->Arg(1000)->Arg(10000);

BENCHMARK_MAIN();
