/*
 * Links a sound program, changes the library's result in place, and then lets the driver take it
 * through TakeResult. The first test expects a refusal for each change, the second expects the
 * result to be taken and still usable. The third leaves the result alone and makes one heap
 * allocation after another fail instead. They share the fixture's `result`, which TakeResult moves
 * out, so each round has to begin with a new Link.
 */
#include <functional>

#include "tests/harness/allocations.h"
#include "tests/ulx/program/linkresult.h"

// Program binaries come from applications. What the compiler library makes of a damaged one must neither
// index beyond the driver's tables nor leave anything half built.

namespace {

// A program with one symbol at least in every list that the driver reads.
const std::vector<Source> kProgram = {
    {kVertex,
     "#version 310 es\n"
     "in mat4 turn; uniform vec4 tint[2]; out vec4 color;"
     "void main() { color = tint[1]; gl_Position = turn[0]; }"},
    {kFragment,
     "#version 310 es\nprecision highp float;"
     "in vec4 color; uniform vec4 tint[2]; uniform sampler2D map[2]; layout(r32f) uniform highp image2D "
     "image;"
     "layout(binding = 1) uniform atomic_uint counter; uniform Block { vec4 value; } block;"
     "buffer Storage { float data[2][3]; float more[]; } storage; out vec4 result;"
     "void main() {"
     "  result = tint[0] * color * texture(map[1], vec2(0)) * block.value * float(storage.more.length());"
     "  imageStore(image, ivec2(0), vec4(atomicCounterIncrement(counter)));"
     "  storage.data[1][2] = 0.0; }"},
};

}  // namespace

// Gives writable access to the current link result. The accessors follow pointers from that result
// at the time of the call, so references from them are of no use once the program is linked again.
// They need a successful Link before them.
class DamagedTest : public LinkResultTest {
protected:
    TOSC_METADATA_HWSHADER& Shader(ToscStage stage) {
        return *const_cast<TOSC_METADATA_HWSHADER*>(Stage(stage));
    }
    VOSK_METADATA_HWSHADER& Record(ToscStage stage) { return *Shader(stage).hardware; }
    VOSK_IO_SYMBOL& ColorOutput() {
        return const_cast<VOSK_IO_SYMBOL&>(Record(kFragment).fragment.colorOutputs[0]);
    }
    TOSC_GLSL_SYMBOL& Symbol(ToscStage stage, ToscSymbolList list, u32 index = 0) {
        // An index beyond the list is reported as a failure of the test, not as a refusal by the
        // driver.
        EXPECT_LT(index, Shader(stage).symbolCounts[list]);
        return Shader(stage).symbols[list][index];
    }
};

TEST_F(DamagedTest, NothingOutOfBoundsIsTaken) {
    // These arrays are static because setArray stores no more than their address in the symbol,
    // which the driver reads later, in TakeResult. The last index of 10001 elements is 10000, with
    // five digits. In the next array each index ends at 9999, so it has four digits at most, but
    // the dimensions multiply to 100,000,000 elements.
    static const u32 kLongArray[] = {10001};
    static const u32 kLargeArray[] = {10000, 10000};
    static const u32 kNoArray[] = {0};
    static const u32 kUnsizedInside[] = {2, 0};
    static const u32 kUnsizedOutside[] = {0, 2};
    // One past the last constant that the library names. It is static for the same reason as the
    // arrays: the symbol keeps its address.
    static const auto kUnknownConstant = static_cast<ToscNamedConstant>(kToscNamedConstantCount);
    auto setArray = [](TOSC_GLSL_SYMBOL& symbol, std::span<const u32> dimensions) {
        symbol.dimensions = dimensions.data();
        symbol.dimensionCount = u8(dimensions.size());
    };
    // A name for the messages, and the damage to do. The lambdas look up their symbol when they
    // run, not when the table is built; at that time nothing has been linked yet.
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"no shader", [&] { result.hwShaderCount = 0; }},
        {"more shaders than a result holds", [&] { result.hwShaderCount = kToscMaxHwShaders + 1; }},
        {"a shader without a record", [&] { Shader(kVertex).hardware = nullptr; }},
        {"seven views", [&] { Shader(kVertex).stage.viewCount = 7; }},
        {"a ninth render target", [&] { ColorOutput().location = kVoskMaxColorOutputs; }},
        {"more outputs than can be linked", [&] { Record(kVertex).vertex.outputCount = 33; }},
        {"missing code", [&] { Record(kVertex).code = nullptr; }},
        {"a missing name", [&] { Symbol(kVertex, kToscListInputs).name = nullptr; }},
        {"an attribute's last column", [&] { Symbol(kVertex, kToscListInputs).location = 29; }},

        {"a uniform without a location", [&] { Symbol(kVertex, kToscListDefaultUniforms).location = -1; }},
        {"a uniform outside its block",
         [&] { Symbol(kVertex, kToscListDefaultUniforms).layout->offset = 36; }},
        {"a uniform far outside its block",
         [&] { Symbol(kVertex, kToscListDefaultUniforms).layout->offset = 0x7FFFFFFF; }},
        {"a uniform with a wider type",
         [&] { Symbol(kVertex, kToscListDefaultUniforms).type = ToscType::Mat4; }},
        {"a uniform of two types",
         [&] { Symbol(kFragment, kToscListDefaultUniforms).type = ToscType::Vec2; }},
        {"two uniforms at a location", [&] { Symbol(kFragment, kToscListDefaultUniforms).name[0] = 'x'; }},
        {"an array without elements", [&] { setArray(Symbol(kVertex, kToscListDefaultUniforms), kNoArray); }},
        {"an array with indices of five digits",
         [&] { setArray(Symbol(kFragment, kToscListBlockUniforms), kLongArray); }},
        {"an array of arrays too large to list",
         [&] { setArray(Symbol(kFragment, kToscListBlockUniforms), kLargeArray); }},
        {"a uniform of no block", [&] { Symbol(kFragment, kToscListBlockUniforms).layout->block = nullptr; }},
        {"a uniform of an unknown block",
         [&] {
             // A real symbol, so the pointer can be read, but it is in the list of samplers and
             // not in that of uniform blocks.
             Symbol(kFragment, kToscListBlockUniforms).layout->block = &Symbol(kFragment, kToscListSamplers);
         }},
        {"a block's slot",
         [&] { Symbol(kFragment, kToscListUniformBlocks, 2).value = kVoskConstantSlotCount; }},
        {"a block's binding", [&] { Symbol(kFragment, kToscListUniformBlocks, 2).binding = 84; }},
        {"a default block whose copies pass 32 bits",
         [&] { Symbol(kFragment, kToscListUniformBlocks).layout->size = 0xFFFFFFF0; }},
        {"a named constant outside its block",
         [&] { Symbol(kFragment, kToscListNamedConstants).layout->size = 0x10000; }},
        {"an unknown named constant",
         [&] { Symbol(kFragment, kToscListNamedConstants).namedConstant = &kUnknownConstant; }},

        {"the last sampler's texture slot", [&] { Symbol(kFragment, kToscListSamplers).textureSlot = 20; }},
        {"the last sampler's unit", [&] { Symbol(kFragment, kToscListSamplers).binding = 96; }},
        {"an attachment's texture slot",
         [&] {
             TOSC_GLSL_SYMBOL& symbol = Symbol(kFragment, kToscListSamplers);
             // The flag is added to those already there, so that the symbol is otherwise still the
             // sampler that the library described.
             symbol.flags |= kToscSymbolFramebufferFetch;
             symbol.maskOrStride = 0xFF;
             symbol.fetchSlot = 14;
         }},
        {"an image's slot", [&] { Symbol(kFragment, kToscListImages).storageSlot = 64; }},
        {"an image's unit", [&] { Symbol(kFragment, kToscListImages).binding = -1; }},
        {"an atomic counter's binding", [&] { Symbol(kFragment, kToscListAtomicCounters).binding = 6; }},
        {"a storage block's slot", [&] { Symbol(kFragment, kToscListStorageBlocks).storageSlot = 64; }},
        {"a storage block's binding", [&] { Symbol(kFragment, kToscListStorageBlocks).binding = 24; }},
        {"the length of a storage block's array",
         [&] { Symbol(kFragment, kToscListStorageBlocks).lengthIndex = kToscMaxRuntimeArrays; }},
        {"an inner dimension without a size",
         [&] { setArray(Symbol(kFragment, kToscListBufferVariables), kUnsizedInside); }},
        {"a structure's array without a size",
         [&] {
             // The outer dimension has no size, as GLSL allows for the last member of a storage
             // block, like `more` in the program above. It is the cleared flag that makes this
             // shape unacceptable here.
             setArray(Symbol(kFragment, kToscListBufferVariables), kUnsizedOutside);
             Symbol(kFragment, kToscListBufferVariables).flags &= ~kToscSymbolTopLevel;
         }},
    };
    for (const auto& [what, damage] : cases) {
        // A fresh result for each case, since the last one was both damaged and moved out. The
        // test stops when this fails, because the damage writes through pointers of the result.
        ASSERT_EQ(kToscOk, Link(kProgram)) << log;
        damage();
        EXPECT_FALSE(TakeResult()) << what;
        // TakeResult sets OutOfMemory before it allocates, so Failed shows that the refusal came
        // from creating the program result and not from a lack of memory.
        EXPECT_EQ(status, UlxStatus::Failed) << what;
    }
    // The same sources are taken when nothing is damaged, so the refusals above are due to the
    // damage.
    EXPECT_TRUE(LinkResult(kProgram));
}

// The records are another library's, which may describe a program in its own way.
TEST_F(DamagedTest, WhatDoesNoHarmIsTaken) {
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"a second record of a stage", [&] { result.hwShaders[result.hwShaderCount++] = &Shader(kVertex); }},
        {"a vertex shader with another number", [&] { Record(kVertex).stage = ToscStage(9); }},
        {"a list that is missing", [&] { Shader(kVertex).symbols[kToscListInputs] = nullptr; }},
        {"masks that are missing",
         [&] {
             // The pointers alone are cleared; the word counts beside them stay as the library set
             // them.
             Record(kFragment).textureMask = nullptr;
             Record(kFragment).storageMask = nullptr;
         }},
        {"registers that are missing",
         [&] {
             Record(kVertex).vertex.inputs = Record(kVertex).vertex.outputs = nullptr;
             Record(kFragment).fragment.inputs = nullptr;
             Record(kFragment).fragment.barycentricRegs = nullptr;
         }},
        {"captured outputs that are missing", [&] { Record(kVertex).vertex.xfb = {.elementCount = 1}; }},
        {"an image without a location", [&] { Symbol(kFragment, kToscListImages).location = -1; }},
        {"a sampler that the stage doesn't use",
         [&] {
             // With no texture slot, the sampler slot of 99 must not lead to a refusal.
             Symbol(kFragment, kToscListSamplers).textureSlot = -1;
             Symbol(kFragment, kToscListSamplers).samplerSlot = 99;
         }},
    };
    for (const auto& [what, change] : cases) {
        ASSERT_EQ(kToscOk, Link(kProgram)) << log;
        change();
        const std::unique_ptr<UlxProgramResult> taken = TakeResult();
        // Stops the test, as the checks below read from the result.
        ASSERT_TRUE(taken) << what;
        // The changes mustn't cost the driver what it knows of the program. The vertex shader that
        // calls itself stage 9, for instance, still has to be found as the vertex shader.
        EXPECT_EQ(taken->FirstHwShader(), UlxCompiledHwShaderType::Vertex) << what;
        EXPECT_GE(taken->FindUniformLocation("tint[1]"), 0) << what;
    }
}

// Fails the first allocation, then the second, and so on. Once n is greater than the number of
// allocations that TakeResult makes, none fails, the result is created and the loop ends.
TEST_F(DamagedTest, ALinkResultWithoutMemoryIsNone) {
    bool failed = true;
    for (u32 n = 1; failed; ++n) {
        ASSERT_EQ(kToscOk, Link(kProgram));
        // Heap blocks apart from those that liveBlocks accounts for.
        auto driverBlocks = [this] { return LiveHeapAllocations() - liveBlocks; };
        std::size_t before = driverBlocks();
        FailHeapAllocation(n);
        // The result is a temporary that is destroyed at the end of this line, so the count of
        // blocks must return to `before` after a success as well as after a failure.
        bool created = TakeResult() != nullptr;
        // Ends the failing before the checks run, and tells whether an allocation did fail.
        failed = FailHeapAllocation(0);
        EXPECT_EQ(created, !failed) << n;
        EXPECT_EQ(status, failed ? UlxStatus::OutOfMemory : UlxStatus::Ok) << n;
        EXPECT_EQ(driverBlocks(), before) << n;
    }
}
