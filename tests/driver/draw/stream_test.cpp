// What the pixels can't tell: when stages and LRZ are on, and where work may resume.

#include "pelk/packet/pelkdrawfields.h"
#include "pelk/packet/pelkfields.h"
#include "pelk/packet/pelkregisters.h"
#include "tests/driver/draw/drawtest.h"

namespace {

// Issues GL calls and examines the packets and register writes that the driver produces for them.
// A test starts the log, makes its calls, has them submitted by glFinish or by reading pixels, and
// takes the log. DrawsOf or Find then picks out packets, and Reg gives the value of a register at
// one of them. Where the settings decide what the stream looks like, the test restarts with its
// own, ahead of the log.
DRAW_TEST_SUITE(Stream);

// The pointers lead into log.packets, so the log has to outlive them and can't be a temporary.
// They are in the order of the stream, and stepping back from one reaches the packets in front of
// that draw.
std::vector<const pvntest::Packet*> DrawsOf(const pvntest::Log& log) {
    std::vector<const pvntest::Packet*> draws;
    for (const pvntest::Packet& packet : log.packets) {
        if (packet.op == Pm4Op::Draw) draws.push_back(&packet);
    }
    return draws;
}

// Bounds that no bin fits would have the whole route rendered directly, and all its tests pass.
TEST_F(GlTest, TheBinnedRouteHasBins) {
    Restart(SetupFor(kBinnedRoute));
    pvntest::StartLog();
    DrawRect(Whole(), kRed);
    glFinish();
    EXPECT_GE(pvntest::TakeLog().Count(Pm4Op::SetBinData), 4u);
}

// The GPU of the tests runs it either way.
TEST_F(GlTest, AShaderWithoutColoursRunsOnlyIfItWritesMemory) {
    // With all colours masked, the last shader has no effect, so its fragments needn't run. The
    // first two still write a counter and a buffer. The flag tells whether the shader has to run.
    const std::pair<const char*, bool> cases[] = {
        {"layout(binding = 0) uniform atomic_uint n; void main() { atomicCounterIncrement(n); }", true},
        {"layout(binding = 0) buffer B { uint n; }; void main() { n = 1u; }", true},
        {"out vec4 o; void main() { o = vec4(1); }", false},
    };
    NewIndexedBuffer(GL_ATOMIC_COUNTER_BUFFER, 0, {0});
    NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 0, {0});
    glColorMask(false, false, false, false);
    for (auto [shader, runs] : cases) {
        UseFragmentShader(shader);
        pvntest::StartLog();
        DrawQuad();
        // Has the draw submitted before the log is taken.
        glFinish();
        const pvntest::Log log = pvntest::TakeLog();
        ASSERT_FALSE(DrawsOf(log).empty()) << shader;
        const uint32_t control = log.Reg(*DrawsOf(log).back(), PelkReg::RenderControl);
        EXPECT_EQ(PelkRenderControl::kDepthOnly.Get(control), !runs) << shader;
    }
}

// Puts draws with tessellation, a geometry shader or both between two plain rectangles. The
// shaders declare different numbers, 5 output vertices, 3 invocations and 7 emitted vertices, so a
// register that holds the wrong one is noticed.
TEST_P(Stream, StagesAreOnForTheirDrawsOnly) {
    // With a w of 0 in the positions, the draws with extra stages leave no pixels, and the picture
    // shows the rectangles alone.
    const Source vertex = {GL_VERTEX_SHADER, "void main() { gl_Position = vec4(0); }"};
    const Source control = {GL_TESS_CONTROL_SHADER, R"(
        layout(vertices = 5) out;
        void main() { gl_out[gl_InvocationID].gl_Position = gl_in[0].gl_Position; gl_TessLevelOuter[0] = 2.0; })"};
    const Source evaluation = {GL_TESS_EVALUATION_SHADER, R"(
        layout(quads, fractional_odd_spacing, cw) in;
        void main() { gl_Position = gl_in[4].gl_Position + vec4(gl_TessCoord, 0); })"};
    const Source geometry = {GL_GEOMETRY_SHADER, R"(
        layout(triangles, invocations = 3) in;
        layout(line_strip, max_vertices = 7) out;
        void main() { gl_Position = gl_in[gl_InvocationID].gl_Position; EmitVertex(); })"};
    const Source fragment = {GL_FRAGMENT_SHADER, "out vec4 o; void main() { o = vec4(1); }"};
    const GLuint tessellating = BuildProgram({vertex, control, evaluation, fragment});
    const struct {
        GLuint program;
        GLint patchVertices;  // 0: triangles
        bool geometry;
    } cases[] = {
        {tessellating, 3, false},
        {tessellating, 6, false},
        {BuildProgram({vertex, geometry, fragment}), 0, true},
        {BuildProgram({vertex, control, evaluation, geometry, fragment}), 2, true},
    };

    Clear(kBlue);
    pvntest::StartLog();
    DrawRect({0, 0, 8, 8}, kRed);
    for (const auto& c : cases) {
        glUseProgram(c.program);
        if (c.patchVertices) glPatchParameteri(GL_PATCH_VERTICES, c.patchVertices);
        // 42 vertices make whole patches of 3, 6 or 2 as well as whole triangles. The number also
        // identifies these draws in the log.
        glDrawArrays(c.patchVertices ? GL_PATCHES : GL_TRIANGLES, 0, 42);
    }
    // Comes out wrong if the stages of the draws before it stay on.
    DrawRect({8, 0, 8, 8}, kRed);
    EXPECT_TRUE(PixelsAre({0, 0, 16, 8}, kRed, kBlue));

    // Each is there once, as these stages rule out bins.
    const pvntest::Log log = pvntest::TakeLog();
    std::vector<const pvntest::Packet*> draws = DrawsOf(log);
    // The third word of a draw's payload is its vertex count, so this drops the rectangles.
    std::erase_if(draws, [](const pvntest::Packet* draw) { return draw->payload[2] != 42; });
    ASSERT_EQ(draws.size(), std::size(cases));
    for (std::size_t i = 0; i < draws.size(); ++i) {
        SCOPED_TRACE(i);
        const auto& c = cases[i];
        const uint32_t initiator = draws[i]->payload[0];
        auto reg = [&](uint32_t address) { return log.Reg(*draws[i], address); };
        // Tessellation counts 3 and a geometry shader 1, which gives 3, 3, 1 and 4 for the cases.
        EXPECT_EQ(PelkDrawInitiator::kStages.Get(initiator), (c.patchVertices ? 3u : 0u) + c.geometry);
        // The fields hold the last index, not the number: 7 vertices give 6, and 3 invocations
        // give 2.
        EXPECT_EQ(PelkGsPrimitiveControl::kLastVertex.Get(reg(PelkReg::GsPrimitiveControl)),
                  c.geometry ? 6u : 0u);
        EXPECT_EQ(PelkGsPrimitiveControl::kLastInvocation.Get(reg(PelkReg::GsPrimitiveControl)),
                  c.geometry ? 2u : 0u);
        EXPECT_EQ(reg(PelkReg::GsConfig) != 0, c.geometry);
        EXPECT_EQ(PelkTessControl::kOutputVertices.Get(reg(PelkReg::TessControl)), c.patchVertices ? 5u : 0u);
        if (!c.patchVertices) continue;
        // The primitive type includes the size of the patch: 3 vertices give 34, and 6 give 37.
        EXPECT_EQ(PelkDrawInitiator::kPrimitive.Get(initiator), 31u + c.patchVertices);
        EXPECT_NE(reg(PelkReg::TessFactorAddress) | reg(PelkReg::TessFactorAddress + 1), 0u);
        EXPECT_NE(reg(PelkReg::TcsInstructions + 1), reg(PelkReg::TesInstructions + 1));
        // Walks back to the nearest subdraw size, and no further than the first packet. The size
        // has to be a multiple of the patch's vertices, as a piece of 4 vertices would cut a patch
        // of 3 in two.
        const pvntest::Packet* pieces = draws[i];
        while (pieces != log.packets.data() && pieces->op != Pm4Op::SetSubdrawSize) --pieces;
        ASSERT_EQ(pieces->op, Pm4Op::SetSubdrawSize);
        EXPECT_TRUE(pieces->payload[0] != 0 && pieces->payload[0] % c.patchVertices == 0);
    }

    // Another submission can't rely on the registers of this one.
    glUseProgram(tessellating);
    // Reading the pixels above has ended the earlier submission, so this log belongs to a new one.
    pvntest::StartLog();
    glDrawArrays(GL_PATCHES, 0, 42);
    glFinish();
    EXPECT_TRUE(
        std::ranges::count(pvntest::TakeLog().writes, PelkReg::TessFactorAddress, &pvntest::Log::Write::reg));
}

// A context that comes back at a checkpoint has nothing but what the checkpoint and the commands behind it
// write.
TEST_F(GlTest, EachDispatchCanResumeAtItsCheckpoint) {
    Restart({.settings = {{"csPreemptionLevel", 2}}});
    const GLuint program = BuildProgram({{GL_COMPUTE_SHADER, R"(
        layout(local_size_x = 1) in;
        layout(binding = 0) buffer B { uint n; };
        void main() { atomicAdd(n, 1u); })"}});
    const GLuint buffer = Gen(glGenBuffers);
    glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, buffer);
    glBufferData(GL_SHADER_STORAGE_BUFFER, 4, nullptr, GL_DYNAMIC_COPY);
    pvntest::StartLog();
    DrawRect({0, 0, 8, 8}, kRed);
    glUseProgram(program);
    // Neither the program nor the buffer changes between these, so a driver that skips unchanged
    // state would have nothing to write for the second and third. The checkpoints oblige it to
    // write the state again.
    for (int i = 0; i < 3; ++i) glDispatchCompute(1, 1, 1);
    glFinish();

    const pvntest::Log log = pvntest::TakeLog();
    ASSERT_EQ(log.Count(Pm4Op::Dispatch), 3u);
    // Starts at 1 because the search needs an earlier dispatch to stop at. If it gets that far,
    // there is no checkpoint between the two, and the assertion fails.
    for (std::size_t i = 1; i < 3; ++i) {
        const pvntest::Packet* dispatch = log.Find(Pm4Op::Dispatch, i);
        const pvntest::Packet* checkpoint = dispatch;
        while (checkpoint != log.Find(Pm4Op::Dispatch, i - 1) && checkpoint->op != Pm4Op::ComputeCheckpoint)
            --checkpoint;
        ASSERT_EQ(checkpoint->op, Pm4Op::ComputeCheckpoint);
        // The upper bits of a word are the number of its state group. Group 20 has to be among
        // them, with the chained flag set.
        EXPECT_TRUE(std::ranges::any_of(checkpoint->payload,
                                        [](uint32_t word) {
                                            return word >> kPm4DrawStateGroupShift == 20 &&
                                                   (word & kPm4DrawStateChained);
                                        }))
            << "no static state for dispatch " << i;
        // The writes members are positions in log.writes, so this searches what was written
        // between the checkpoint and the dispatch.
        EXPECT_TRUE(std::any_of(&log.writes[checkpoint->writes], &log.writes[dispatch->writes - 1],
                                [](auto write) { return write.reg == PelkReg::CsLocalSize; }))
            << "no shader for dispatch " << i;
    }
}

// The sync may hold the context back, so another one makes room for the image. That shows only when the
// dispatch has been validated once.
TEST_F(GlTest, ADispatchIsValidatedAgainBehindItsCheckpoint) {
    Restart({.preempted = true, .settings = {{"csPreemptionLevel", 2}}});
    // The second context is made current once and left again, so both are in place before the pace
    // changes.
    MakeCurrent(NewContext(context), surface);
    MakeCurrent(context, surface);
    pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    Clear(kBlue);
    // glWaitSync makes the GPU wait and not the caller, so the calls below go on while their work
    // lines up behind the fence.
    glWaitSync(glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0), 0, GL_TIMEOUT_IGNORED);
    const GLuint program = BuildProgram({{GL_COMPUTE_SHADER, R"(
        layout(local_size_x = 2) in;
        layout(binding = 0, rgba8) readonly uniform highp image2D image;
        layout(binding = 0) buffer B { uint n; };
        void main() { atomicAdd(n, uint(imageLoad(image, ivec2(0)).r)); })"}});
    NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 0, {0});
    glUseProgram(program);
    // Each round has a new texture, so the second dispatch needs an image that the first one
    // didn't have.
    for (int i = 0; i < 2; ++i) {
        const GLuint texture = BindNewTexture(GL_TEXTURE_2D);
        glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, 1, 1);
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &kRed);
        glBindImageTexture(0, texture, 0, GL_FALSE, 0, GL_READ_ONLY, GL_RGBA8);
        glDispatchCompute(1, 1, 1);
    }
    glMemoryBarrier(GL_BUFFER_UPDATE_BARRIER_BIT);
    // Red reads as 1.0, and both invocations of a dispatch add it: 2 * 2 = 4. A dispatch that ran
    // without its image's contents would add less.
    EXPECT_EQ(ReadBuffer<GLuint>(GL_SHADER_STORAGE_BUFFER, 1)[0], 4u);
}

// Each target's draws run together, not in the order of the calls.
TEST_F(GlTest, EachDrawHasTheWaveSizeOfItsShader) {
    Restart({.settings = {{"fsRegFootprintLimit", 3}}});
    const GLuint targets[] = {NewFramebuffer(NewTexture(64, 64)), NewFramebuffer(NewTexture(64, 64))};
    const GLuint wide = BuildProgram("void main() { gl_Position = vec4(0, 0, 0, 1); }",
                                     "out vec4 o; void main() { o = vec4(1); }");
    // Two matrices are eight vec4 inputs, while the other shader has none. With the limit of 3
    // this is enough for the two to get different wave sizes.
    const GLuint narrow =
        BuildProgram("out mat4 a, b; void main() { gl_Position = vec4(0, 0, 0, 1); a = b = mat4(1); }",
                     "in mat4 a, b; out vec4 o; void main() { o = a * b[0]; }");
    pvntest::StartLog();
    // In the order of the calls the program changes once: narrow, narrow, wide, wide. Run by
    // target, the draws are narrow, wide, narrow, wide. A register that is written only when the
    // program changes between calls would leave the second target's narrow draw with the wide size
    // of the draw before it.
    for (auto [target, program] : {std::pair(0, narrow), {1, narrow}, {1, wide}, {0, wide}}) {
        glBindFramebuffer(GL_FRAMEBUFFER, targets[target]);
        glUseProgram(program);
        glDrawArrays(GL_POINTS, 0, 1);
    }
    glFinish();
    const pvntest::Log log = pvntest::TakeLog();
    std::set<uint32_t> sizes;
    for (const pvntest::Packet* draw : DrawsOf(log)) {
        const uint32_t size = PelkStageConfig::kWideWaves.Get(log.Reg(*draw, PelkReg::FsConfig));
        sizes.insert(size);
        // The shader's own configuration and the register for the waves both state the size, and
        // have to agree at each draw.
        EXPECT_EQ(PelkWaveControl::kFsWide.Get(log.Reg(*draw, PelkReg::WaveControl)), size);
    }
    // Both sizes have to occur, or the comparison above would hold even if the shaders didn't
    // differ.
    EXPECT_EQ(sizes.size(), 2u);
}

// Each round has three draws, told apart by 10, 11 and 12 vertices: one in the plain state, one
// behind the change, and one with the state restored. The first has to test and write; during and
// afterwards are what the other two must have.
TEST_F(GlTest, LrzIsUsedOnlyWhereItCannotChangeThePicture) {
    using namespace PelkLrzControl;
    const uint32_t off = 0, test = kTest(true), write = test | kWrite(true);
    // A draw that writes no depth leaves what LRZ knows valid, so writes go on afterwards.
    // GL_GREATER with depth writes moves depths the other way, and LRZ stays off for the rest of
    // the round. It is also off where hidden fragments have to reach the stencil count, and where
    // the depth isn't known until the shader has run.
    const struct {
        const char* name;
        std::function<void()> change;
        uint32_t during, afterwards;
    } cases[] = {
        {"nothing", [] {}, write, write},
        {"no depth writes", [] { glDepthMask(GL_FALSE); }, test, write},
        {"the other direction", [] { glDepthFunc(GL_GREATER); }, off, off},
        {"the other direction without writes", [] { glDepthFunc(GL_GREATER), glDepthMask(GL_FALSE); }, off,
         write},
        {"blending", [] { glEnable(GL_BLEND); }, test, test},
        {"a colour mask", [] { glColorMask(GL_TRUE, GL_FALSE, GL_TRUE, GL_TRUE); }, test, test},
        {"stencil counts hidden fragments",
         [] { glEnable(GL_STENCIL_TEST), glStencilOp(GL_KEEP, GL_INCR, GL_KEEP); }, off, test},
        {"the shader writes depth",
         [] { UseFragmentShader("out vec4 o; void main() { o = vec4(1); gl_FragDepth = 0.0; }"); }, off,
         write},
        {"the shader writes no colour", [] { UseFragmentShader("void main() {}"); }, test, test},
        {"a clear behind a draw", [] { glClear(GL_DEPTH_BUFFER_BIT); }, off, off},
    };
    Restart({.settings = {{"renderMode", 2}, {"forcedRenderMode", 2}}});
    const GLuint program = UseFragmentShader("out vec4 o; void main() { o = vec4(1); }");
    glEnable(GL_DEPTH_TEST);
    for (const auto& c : cases) {
        pvntest::StartLog();
        // Gives LRZ a new start, so a case that has turned it off doesn't affect the next one.
        glClear(GL_DEPTH_BUFFER_BIT);
        glDrawArrays(GL_POINTS, 0, 10);
        c.change();
        glDrawArrays(GL_POINTS, 0, 11);
        // Restores the state that the changes touch. The stencil operation stays as it was set,
        // but has no effect while the stencil test is off.
        glUseProgram(program);
        glDepthFunc(GL_LESS);
        glDepthMask(GL_TRUE);
        glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
        glDisable(GL_BLEND);
        glDisable(GL_STENCIL_TEST);
        glDrawArrays(GL_POINTS, 0, 12);
        glFinish();

        const pvntest::Log log = pvntest::TakeLog();
        std::vector<uint32_t> controls;
        for (const pvntest::Packet* draw : DrawsOf(log)) {
            // Passes over draws with fewer than 10 vertices, which don't come from the three
            // calls, and masks out the register's other bits.
            if (draw->payload[2] >= 10) controls.push_back(log.Reg(*draw, PelkReg::LrzControl) & write);
        }
        // Compares exactly three values, so each of the draws has to be in the stream once and in
        // the order of the calls.
        EXPECT_EQ(controls, (std::vector{write, c.during, c.afterwards})) << c.name;
    }
}

}  // namespace
