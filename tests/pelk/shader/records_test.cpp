// What the hardware layer makes of those parts of a shader's record that simple shaders leave empty. The
// tests edit the records of a linked program, draw, and look at the stream.

#include <cmath>
#include <functional>

#include "pelk/object/pelkvertexarray.h"
#include "pelk/packet/pelkloadstate.h"
#include "pelk/packet/pelkregs.h"
#include "pelk/shader/pelkpipeline.h"
#include "tests/harness/allocations.h"
#include "tests/harness/contexttest.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/program/ulxprogramresult.h"

namespace {

using HwType = UlxCompiledHwShaderType;
using Expression = VOSK_METADATA_KESTRIX_BOOLEAN_CONSTANT_EXPRESSION;

// Draws single points with a linked program whose compiler records a test has changed, and looks
// at the packets that come out. The usual order is Edit, which makes shaders from the changed
// record, then Draw, which records the stream, then Reg or LoadOf, which search the log of the
// last Draw.
class Records : public ContextTest {
protected:
    // Makes what a draw needs: a 16 x 16 framebuffer without attachments, the program, and a
    // 64-byte uniform buffer that just holds the block's four vectors. Its word at byte 4 is 7,
    // which the tests of booleans rely on.
    void SetUp() override {
        pvntest::SetPixelWork(false);
        GLuint framebuffer;
        context->GlGenFramebuffers(1, &framebuffer);
        context->GlBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        context->GlFramebufferParameteri(GL_FRAMEBUFFER, GL_FRAMEBUFFER_DEFAULT_WIDTH, 16);
        context->GlFramebufferParameteri(GL_FRAMEBUFFER, GL_FRAMEBUFFER_DEFAULT_HEIGHT, 16);

        UseFragmentShader(R"(#version 310 es
            precision highp float;
            layout(location = 0) uniform vec4 value;
            layout(std140) uniform Block { vec4 values[4]; };
            out vec4 o;
            void main() { o = value + values[3]; })");

        GLuint buffer;
        const u32 words[16] = {0, 7};
        context->GlGenBuffers(1, &buffer);
        // Binds the buffer to the general uniform target as well, which is where the next call
        // puts the data.
        context->GlBindBufferBase(GL_UNIFORM_BUFFER, 0, buffer);
        context->GlBufferData(GL_UNIFORM_BUFFER, sizeof words, words, GL_STATIC_DRAW);
    }

    void UseFragmentShader(const char* fragment) {
        UseProgram("#version 310 es\nvoid main() { gl_Position = vec4(gl_VertexID); }", fragment);
    }
    void UseProgram(const char* vertex, const char* fragment) {
        const GLuint name = context->GlCreateProgram();
        auto attach = [&](GLenum stage, const char* source) {
            const GLuint shader = context->GlCreateShader(stage);
            context->GlShaderSource(shader, 1, &source, nullptr);
            context->GlCompileShader(shader);
            context->GlAttachShader(name, shader);
        };
        attach(GL_VERTEX_SHADER, vertex);
        attach(GL_FRAGMENT_SHADER, fragment);
        context->GlLinkProgram(name);
        context->GlUseProgram(name);
        // A failed link leaves no current program, and the tests would go on to use a null
        // pointer.
        ASSERT_TRUE(context->api.program);
    }

    // The program gets shaders made from the record as `edit` leaves it.
    void Edit(HwType type, const std::function<void(VOSK_METADATA_HWSHADER&)>& edit) {
        UlxProgram* program = context->api.program;
        auto& record =
            const_cast<VOSK_METADATA_HWSHADER&>(*program->Linked()->result->hwMetadata[type]->HwMetadata());
        // Only the bytes in front of the stage-specific part are saved and put back. What an edit
        // writes into `vertex` or `fragment` stays in the record, so a test that leaves a pointer
        // there has to clear it itself.
        const std::size_t size = offsetof(VOSK_METADATA_HWSHADER, vertex);
        const std::string before(reinterpret_cast<const char*>(&record), size);
        edit(record);
        // The shaders are made here, while the edit is still in place, so arrays of the test must
        // live at least this long.
        EXPECT_EQ(program->Linked()->HwProcessProgramResult(context), UlxStatus::Ok);
        // The compiler frees the arrays that it finds here.
        before.copy(reinterpret_cast<char*>(&record), size);
    }

    void Draw(GLint first = 0) {
        pvntest::StartLog();
        context->GlDrawArrays(GL_POINTS, first, 1);
        // Finishing submits the commands, so that they are in the log before it is taken.
        context->GlFinish();
        log = pvntest::TakeLog();
        ASSERT_TRUE(log.Find(Pm4Op::Draw));
    }
    u32 Reg(u32 reg) const {
        // Looks at the last draw in the log, with the registers as they stand at that packet.
        const pvntest::Packet* draw = log.Find(Pm4Op::Draw, log.Count(Pm4Op::Draw) - 1);
        return draw ? log.Reg(*draw, reg) : 0;
    }
    // The payload of the last load to that place; empty when there is none.
    std::vector<u32> LoadOf(PelkStateBlock block, u32 first) const {
        std::vector<u32> found;
        for (const pvntest::Packet& packet : log.packets) {
            if (packet.op == Pm4Op::LoadState && PelkLoadState::kBlock.Get(packet.payload[0]) == u32(block) &&
                PelkLoadState::kOffset.Get(packet.payload[0]) == first) {
                found = packet.payload;
            }
        }
        return found;
    }

    pvntest::Log log;
};

TEST(BooleanExpressions, EachOperationComparesInItsType) {
    const u32 minusOne = std::bit_cast<u32>(-1.0f), minusTwo = std::bit_cast<u32>(-2.0f);
    // Two NaNs are equal as bits but not as floats. The last row also expects float < and <= to
    // hold for them and > and >= to fail, so < is the opposite of >= and <= that of >. Plain C++
    // comparisons would give false for all four.
    const u32 nan = std::bit_cast<u32>(NAN);
    // From operation 16 up: equal and not equal as bits and as floats, then <, <=, > and >=, each as
    // unsigned, signed and float.
    const struct {
        // 0 against 0x80000000 separates the types: different bits, equal floats since -0 equals
        // 0, smaller as unsigned, greater as signed.
        u32 value, reference;
        const char* results;
    } cases[] = {
        {minusTwo, minusOne,
         "0011"
         "001"
         "001"
         "110"
         "110"},
        {1, minusOne,
         "0011"
         "100"
         "100"
         "011"
         "011"},
        {minusOne, minusOne,
         "1100"
         "000"
         "111"
         "000"
         "111"},
        {0, 0x80000000,
         "0110"
         "100"
         "101"
         "010"
         "011"},
        {nan, nan,
         "1001"
         "001"
         "111"
         "000"
         "110"},
    };
    for (const auto& c : cases) {
        std::string results;
        // Sixteen operations give sixteen characters, in the order of the four groups of strings
        // above.
        for (u32 operation = 16; operation < 32; ++operation) {
            const Expression expression = {.reference = c.reference, .operation = operation};
            results += PelkLinkedProgram::EvalBoolConstExpression(expression, c.value) ? '1' : '0';
        }
        EXPECT_EQ(results, c.results) << std::hex << c.value << ", " << c.reference;
    }
}

TEST_F(Records, BooleansFollowUniformsAndBlocks) {
    constexpr u32 kBitSet = 0, kBitClear = 1, kEqual = 16, kGreaterFloat = 28;
    // The fields are the bit to set, the buffer, a byte offset, the reference and the operation.
    // The word at byte 4 is 7, so equality sets bit 3. For the bit tests the reference is a bit
    // number: bit 3 of 7 is clear, so bit 4 stays 0 and bit 31 is set. The last row would compare
    // equal to 0 if reading behind the buffer gave zero, but such an expression counts as false.
    Expression expressions[] = {
        {0, kVoskSlotDefaultUniforms, 8, std::bit_cast<u32>(0.5f), kGreaterFloat},
        {3, 0, 4, 7, kEqual},
        {4, 0, 4, 3, kBitSet},
        {31, 0, 4, 3, kBitClear},
        {5, 0, 64, 0, kEqual},  // behind the buffer
    };
    Edit(HwType::Fragment, [&](auto& record) {
        record.booleanExpressions = expressions;
        record.booleanExpressionCount = std::size(expressions);
    });
    Draw();
    EXPECT_EQ(Reg(PelkReg::FsBooleans), 0x80000008u);
    // Byte 8 of the default uniforms is the z of `value`. At 1 it exceeds 0.5 and bit 0 joins the
    // others, without the program being touched.
    context->GlUniform4f(0, 0, 0, 1, 0);
    Draw();
    EXPECT_EQ(Reg(PelkReg::FsBooleans), 0x80000009u);
}

TEST_F(Records, ConstantsAreLoadedFromBlocksAndFromTheShader) {
    // Sizes and destinations count vectors of 16 bytes. A source in a block does too, so the first
    // entry starts at byte 16 and is cut from 8 vectors to the 3 that are left. In the compiler's
    // constants the source counts words: 4 is byte 16, and the 32 bytes behind it hold both
    // vectors.
    VOSK_CONSTANT_CACHE_ENTRY entries[] = {
        {.size = 8, .destination = 20, .buffer = 0, .source = 1},  // longer than the buffer
        {.size = 1, .destination = 30, .buffer = 0, .source = 4},  // behind it
        {.size = 2, .destination = 40, .buffer = kVoskSlotCompilerDefined, .source = 4},
    };
    u32 constants[12] = {};
    u32 codeSize = 0;
    Edit(HwType::Fragment, [&](auto& record) {
        record.constantCache = entries;
        record.constantCacheCount = std::size(entries);
        record.compilerConstants = constants;
        record.compilerConstantSize = sizeof constants;
        // Kept because the place of the compiler's constants is worked out from it below.
        codeSize = record.codeSize;
    });
    Draw();

    auto expectLoad = [&](u32 first, u32 vectors, u64 address) {
        // The expected packet has three words: what is loaded and where to, then the address in
        // two halves, the low one sharing its word with the type.
        const PelkStateRange range = {PelkStateBlock::FsShader, PelkLoadState::kConstants, first, vectors};
        EXPECT_EQ(LoadOf(range.block, first), (std::vector{range.Word(PelkLoadState::kFromMemory),
                                                           u32(address) | range.type, u32(address >> 32)}));
    };
    expectLoad(20, 3, context->api.Buffer(UlxBufferTargetName::Uniform)->GpuAddr(context) + 16);
    // Nothing of this entry lies within the buffer, so there must be no load at all, not one of
    // length zero.
    EXPECT_TRUE(LoadOf(PelkStateBlock::FsShader, 30).empty());
    const u64 code = (Reg(PelkReg::FsInstructions + 1) & ~31u) | u64(Reg(PelkReg::FsInstructions + 2)) << 32;
    // The constants follow the code at the next multiple of 128 bytes: code of 200 bytes puts them
    // at 256.
    const u64 base = code + (codeSize + 127) / 128 * 128;
    expectLoad(40, 2, base + 16);
    const u32 table = PelkStage(UlxShaderStage::Fragment).constantBufferTable * kPelkBufferAddressUnits;
    const std::vector<u32> bases = LoadOf(PelkStateBlock::ConstantBuffers, table + kVoskSlotCompilerDefined);
    ASSERT_GT(bases.size(), 4u);
    // The same address must also stand in the table of constant buffers, where the shader finds
    // the slot by its number. It comes behind the three leading words of the packet.
    EXPECT_EQ(bases[3] | u64(bases[4]) << 32, base);
}

TEST_F(Records, EarlyTextureFetchesAreWrittenOrRefused) {
    Settings().fsSetupEntryOff = false;
    // The fields of an entry are packed into one word. For the second, 1, 2, 3, 4 and 15 go to
    // bits 0, 7, 11, 16 and 22 and the final 1 to bit 26, which gives 0x07C41901.
    VOSK_SETUP_ENTRY entries[] = {{{126, 0, 0, 0, 0, 0, 0}}, {{1, 2, 3, 4, 15, 0, 1}}};
    Edit(HwType::Fragment, [&](auto& record) {
        record.fragment.setupEntries = entries;
        record.fragment.setupEntryCount = std::size(entries);
    });
    Draw();
    EXPECT_EQ(PelkFsSetup::kEntries.Get(Reg(PelkReg::FsSetup)), 2u);
    EXPECT_EQ(Reg(PelkReg::FsSetup + 1), 126u);
    EXPECT_EQ(Reg(PelkReg::FsSetup + 2), 0x07C41901u);

    // The record still points to this array, because Edit doesn't put back the fragment part. 126
    // is accepted as a first field and 127 isn't, although seven bits could hold it, and then the
    // whole program is refused.
    entries[0].words[0] = 127;
    EXPECT_EQ(context->api.program->Linked()->HwProcessProgramResult(context), UlxStatus::Failed);
    // The array is about to go out of scope, so the record must not point to it any longer. This
    // also leaves the program with shaders that could be made.
    Edit(HwType::Fragment, [&](auto& record) {
        record.fragment.setupEntries = nullptr;
        record.fragment.setupEntryCount = 0;
    });
}

TEST_F(Records, HalfRegistersHaveTheirOwnFileUnlessTheShaderMergesThem) {
    using namespace PelkStageConfig;
    Settings().mergedRegisterPool = true;
    for (u32 flags : {0u, kVoskSingleRegisterPool}) {
        Edit(HwType::Fragment, [&](auto& record) {
            // Counts are components, and the fields hold registers of four: 5 need 2 and 25 need
            // 7. When merged, two half registers share a full one, so 7 halves take 4 full
            // registers, which is more than the 2 needed otherwise.
            record.fullRegisters = 5;
            record.halfRegisters = 25;
            record.registerFlags = flags;
        });
        // Edit replaces the shaders behind the context's back. Without this bit the second round
        // would draw with the registers of the first.
        context->api.gfxDirtyBits |= UlxGfxDirty::kProgram;
        Draw();
        EXPECT_EQ(Reg(PelkReg::FsConfig) &
                      (kHalfRegisters.Mask() | kFullRegisters.Mask() | kMergedRegisters.Mask()),
                  flags ? kMergedRegisters(true) | kFullRegisters(4) : kHalfRegisters(7) | kFullRegisters(2));
    }
}

TEST_F(Records, PrivateMemoryGrowsWithTheScratchOfAnyStage) {
    using namespace PelkPrivateMemoryRegs;
    // A fiber's memory is rounded up to 512 bytes: 100 words are 400 bytes and become 512, 300
    // words are 1200 and become 1536. The vertex stage has to get the same size as the fragment
    // stage, though only the latter was edited.
    for (u32 words : {100u, 300u}) {
        Edit(HwType::Fragment, [&](auto& record) { record.scratchWordsPerFiber = words; });
        context->api.gfxDirtyBits |= UlxGfxDirty::kProgram;
        Draw();
        for (u32 reg : {PelkReg::VsPrivateMemory, PelkReg::FsPrivateMemory}) {
            const u32 fiberBytes = kFiberSize.Get(Reg(reg)) * 512;
            const u64 slotBytes = kSlotPages.Get(Reg(reg + 3)) * u64(4096);
            EXPECT_EQ(fiberBytes, words == 100 ? 512u : 1536u);
            // A slot must have room for 16 * 64 = 1024 fibers, which is 524288 bytes in the first
            // round.
            EXPECT_GE(slotBytes, 16 * 64 * fiberBytes);
            EXPECT_TRUE(std::ranges::any_of(pvntest::LiveMemory(), [&](const pvntest::MemoryInfo& memory) {
                // Addresses are compared by their low 48 bits. For a block that starts above the
                // address the subtraction wraps to a huge number, so the first condition rules it
                // out.
                const u64 offset = (Reg(reg + 1) | u64(Reg(reg + 2)) << 32) % (u64(1) << 48) -
                                   memory.gpuaddr % (u64(1) << 48);
                return offset < memory.size && offset + slotBytes <= memory.size;
            }));
        }
    }
}

TEST_F(Records, ADrawWithoutPrivateMemoryIsSkippedUntilThereIsSome) {
    // 40000 bytes per fiber need private memory that the context doesn't have yet.
    Edit(HwType::Vertex, [&](auto& record) { record.scratchWordsPerFiber = 10000; });
    ExhaustMemory(true);
    pvntest::StartLog();
    context->GlDrawArrays(GL_POINTS, 0, 1);
    // Memory has to be back before the finish, so that only the draw runs short and not the
    // submission.
    ExhaustMemory(false);
    context->GlFinish();
    EXPECT_EQ(pvntest::TakeLog().Count(Pm4Op::Draw), 0u);
    EXPECT_EQ(context->GlGetError(), GLenum(GL_OUT_OF_MEMORY));
    // Nothing was edited or bound in between, so a failed attempt must not be remembered as done.
    Draw();
    EXPECT_NE(Reg(PelkReg::VsPrivateMemory), 0u);
}

TEST_F(Records, DrawParametersGetTheFirstVertex) {
    // The two vertex shaders have records of their own, and both passes need the parameter.
    for (HwType type : {HwType::Vertex, HwType::BinningVertex}) {
        Edit(type, [&](auto& record) { record.vertex.drawParameterOffset = 33; });
    }
    for (u32 first : {5u, 9u}) {
        Draw(GLint(first));
        const std::vector<u32> load = LoadOf(PelkStateBlock::VsShader, 33);
        // Three leading words and one vector of four values; the first vertex is the second of
        // these. It has to be loaded again for the second draw although the program is the same.
        ASSERT_EQ(load.size(), 7u);
        EXPECT_EQ(load[4], first);
    }
}

TEST_F(Records, AShadowMapWithLitSurroundingsSpecializesTheShaderWhileItIsSampledSo) {
    UseFragmentShader(R"(#version 310 es
        uniform highp sampler2DShadow map;
        out highp vec4 o;
        void main() { o = vec4(texture(map, vec3(0.5))); })");
    const GLfloat lit[] = {1, 1, 1, 1};
    context->GlBindTexture(GL_TEXTURE_2D, 1);
    context->GlTexStorage2D(GL_TEXTURE_2D, 1, GL_DEPTH_COMPONENT16, 4, 4);
    context->GlTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_MODE, GL_COMPARE_REF_TO_TEXTURE);
    // Texels outside the map compare as fully lit, the condition that together with GL_LEQUAL
    // calls for the special shader.
    context->GlTexParameterfv(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, lit);
    context->shareGroup->textures->Lookup<UlxTextureObject>(1)->checksSpecialization = true;

    auto record = [&] { return context->api.program->Linked()->result->hwMetadata[HwType::Fragment]; };
    const UlxProgramHwMetadata* ordinary = record();
    // Goes from the ordinary shader to the special one, stays there for a draw, and returns.
    // Comparing pointers with the first record shows which one the program uses.
    for (GLint function : {GL_LESS, GL_LEQUAL, GL_LEQUAL, GL_GREATER}) {
        context->GlTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_FUNC, function);
        Draw();
        EXPECT_EQ(record() != ordinary, function == GL_LEQUAL);
        // The shaders of this draw may be replaced before it is submitted.
        context->GlDrawArrays(GL_POINTS, 0, 1);
    }
}

TEST_F(Records, SteadyFramesAllocateNothing) {
    auto frames = [&](int count) {
        // A frame is 200 draws and a flush. Every draw has another uniform value and first vertex,
        // so none can reuse the constants of the one before.
        for (int draw = 1; draw <= 200 * count; ++draw) {
            context->GlUniform4f(0, float(draw), 0, 0, 0);
            context->GlDrawArrays(GL_POINTS, draw, 1);
            if (draw % 200 == 0) context->GlFlush();
        }
    };
    // The first forty frames may allocate until the pools have their final size; only the next
    // forty are held to the rule.
    frames(40);
    const std::size_t blocks = pvntest::LiveMemory().size();
    FailHeapAllocation(1);
    frames(40);
    EXPECT_FALSE(FailHeapAllocation(0));
    EXPECT_EQ(pvntest::LiveMemory().size(), blocks);
}

TEST(InstructionCache, SharesNeverOverlapAndShortShadersGetTheirLength) {
    constexpr HwType kTypes[] = {HwType::Fragment, HwType::Vertex, HwType::Geometry, HwType::TessEvaluation,
                                 HwType::TessControl};
    constexpr u32 kLengths[] = {0, 1, 12, 31, 62, 200};
    // The number is read as five digits in base 6, one per stage, so all 7776 combinations of
    // lengths come up. 8 = 2 + 1 * 6 gives the fragment shader 12 units, the vertex shader 1 and
    // the rest none.
    for (u32 choice = 0; choice < 6 * 6 * 6 * 6 * 6; ++choice) {
        UlxPerHwShader<u32> lengths = {};
        u32 sum = 0;
        for (u32 rest = choice; HwType type : kTypes) {
            sum += lengths[type] = kLengths[rest % 6];
            rest /= 6;
        }
        // There is no pipeline without a vertex shader, so these combinations need no answer.
        if (lengths[HwType::Vertex] == 0) continue;
        const PelkCacheShares shares = PelkPipeline::SetupGfxDynamicInstructionCacheDistr(lengths);
        std::vector<bool> taken(kPelkInstructionCacheUnits);
        for (HwType type : kTypes) {
            const UlxCachePartition& share = shares[type];
            // Has to come before the loop over the units, which would index past the end of the
            // vector.
            ASSERT_LE(share.offset + share.size, taken.size()) << choice;
            ASSERT_TRUE(share.size == 0 || lengths[type] != 0) << choice;
            // Exact lengths are demanded only while the sum stays below the cache size; beyond
            // that shares may be cut, but must still not overlap.
            ASSERT_TRUE(sum >= taken.size() || share.size == lengths[type]) << choice;
            for (u32 unit = share.offset; unit < share.offset + share.size; ++unit) {
                ASSERT_FALSE(taken[unit]) << choice;
                taken[unit] = true;
            }
        }
    }
}

// The compiler of the tests gives that shader all inputs.
TEST_F(Records, TheShaderOfTheVisibilityPassFetchesOnlyItsOwnInputs) {
    UseProgram(R"(#version 310 es
        layout(location = 0) in vec4 a;
        layout(location = 1) in ivec4 b;
        void main() { gl_Position = a + vec4(b); })",
               "#version 310 es\nvoid main() {}");
    // Any buffer will do as a source, so the uniform buffer of SetUp is used again. Only location
    // 1 is enabled and gets a stride of 24, by which its fetch can be told below.
    context->GlBindBuffer(GL_ARRAY_BUFFER, context->api.uniformBuffers.points[0].buffer->Name());
    context->GlVertexAttribIPointer(1, 2, GL_INT, 24, nullptr);
    context->GlEnableVertexAttribArray(1);
    Draw();
    UlxActiveAttribInfo& inputs = context->api.program->Linked()->tables->binningAttributes;
    ASSERT_EQ(inputs.count, 2u);
    // Drops `a` by moving the last input, `b`, into its place, as if the pass had no use for the
    // first. The new register, 40, shows that the destination comes from this list and not from
    // the render pass.
    inputs.descs[0] = inputs.descs[--inputs.count];
    inputs.descs[0].reg = 40;

    auto& array = *static_cast<PelkVertexArrayObject*>(context->api.vertexArray);
    PelkVfdRegs render, binning;
    ASSERT_EQ(array.CalcVfdRegs({.count = 1}, &render), UlxStatus::Ok);
    // Derived from the registers of the render pass, which therefore have to be worked out first.
    ASSERT_EQ(array.CalcBinningVfdRegs(render, &binning), UlxStatus::Ok);
    EXPECT_EQ(binning.fetchCount, 1u);
    EXPECT_EQ(binning.fetches[0].stride, 24u);
    // `b` was the second input and is now the only one. Its decode keeps the format but refers to
    // fetch 0, so the index is masked out of the expected value.
    EXPECT_EQ(binning.decodes[0].instruction, render.decodes[1].instruction & ~PelkVfd::kFetchIndex.Mask());
    EXPECT_EQ(PelkVfd::kRegister.Get(binning.destinations[0]), 40u);
}

}  // namespace
