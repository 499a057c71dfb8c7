// Dispatches, and what else shaders write to memory: storage blocks, images, counters and feedback.

#include <functional>

#include "tests/driver/draw/drawtest.h"

namespace {

// Runs shaders that write to buffers, images and atomic counters, and compares what they leave
// with exact numbers or pixels. A typical test fills its targets with values that a store would
// change, issues draws and dispatches with barriers between a store and its use, and reads back
// through ReadBuffer or PixelsAre. ReadBuffer takes what is bound to its target, so the order in
// which buffers are bound matters. The last two tests limit the size of allocations, and lift the
// limit before they try again.
DRAW_TEST_SUITE(ShaderWrites);

using Words = std::vector<GLuint>;

// A group has 2 * 3 = 6 invocations, and each adds step_ once. The group counts become decimal
// digits, so 4, 2, 1 is 421. The three uints in front of rest take 12 bytes: a range of 20 bytes
// has a length of (20 - 12) / 4 = 2, and one of 32 bytes has 5.
constexpr char kCountingShader[] = R"(
    layout(local_size_x = 2, local_size_y = 3) in;
    layout(std430, binding = 2) buffer Sums { uint invocations; uint groups; uint length_; uint rest[]; };
    uniform uint step_;
    void main() {
        atomicAdd(invocations, step_);
        groups = gl_NumWorkGroups.x * 100u + gl_NumWorkGroups.y * 10u + gl_NumWorkGroups.z;
        length_ = uint(rest.length());
    })";

// Dispatches use no attachments, so the numbers have to be the same with an incomplete framebuffer
// or none. The round "none" replaces the context, so it comes last, and each round makes its own
// program and buffers.
TEST_P(ShaderWrites, DispatchesKnowTheirGroupsAndBuffers) {
    for (const std::string framebuffer :
         {"complete", "without the layer that is attached", "without the level that is its depth", "none"}) {
        if (framebuffer == "none") MakeCurrent(NewContext());
        if (framebuffer == "without the layer that is attached") {
            const GLuint layers = BindNewTexture(GL_TEXTURE_2D_ARRAY);
            glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, GL_RGBA8, 8, 8, 4);
            BindNewFramebuffer();
            glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, layers, 0, 5);
        }
        if (framebuffer == "without the level that is its depth") {
            NewFramebuffer(NewTexture(8, 8));
            const GLuint depth = NewTexture(8, 8, nullptr, GL_DEPTH_COMPONENT24);
            glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, depth, 3);
        }
        glUseProgram(BuildProgram({{GL_COMPUTE_SHADER, kCountingShader}}));
        // Read from byte 4, the arguments are 1, 2, 2; read from byte 0, they are 0, 1, 2, which
        // is a dispatch without groups.
        NewBuffer(GL_DISPATCH_INDIRECT_BUFFER, Words{0, 1, 2, 2});
        const GLuint buffer = NewBuffer(GL_SHADER_STORAGE_BUFFER, Words(72));
        glBindBufferRange(GL_SHADER_STORAGE_BUFFER, 2, buffer, 0, 20);
        glUniform1ui(Uniform("step_"), 1);
        glDispatchCompute(4, 2, 1);
        // Both dispatches write groups and length_ without atomics, so it takes a barrier to make
        // the second one win. The indirect ones below write to another range and need none.
        glMemoryBarrier(GL_SHADER_STORAGE_BARRIER_BIT);
        glDispatchCompute(3, 1, 1);
        glBindBufferRange(GL_SHADER_STORAGE_BUFFER, 2, buffer, 256, 32);
        glUniform1ui(Uniform("step_"), 10);
        glDispatchComputeIndirect(4);
        glDispatchComputeIndirect(0);  // no groups
        glMemoryBarrier(GL_BUFFER_UPDATE_BARRIER_BIT);
        // The direct dispatches have 8 + 3 groups of 6 invocations, 66 in all, and the second
        // leaves 3, 1, 1 as 311. The indirect one adds 10 in each of 4 * 6 invocations, which
        // makes 240. Its range begins at byte 256, word 64, and the zeros before that show that
        // nothing was written between the ranges.
        Words expected = {66, 311, 2};
        expected.resize(64);
        expected.insert(expected.end(), {240, 122, 5});
        EXPECT_EQ(ReadBuffer<GLuint>(GL_SHADER_STORAGE_BUFFER, expected.size()), expected) << framebuffer;
    }
}

// The CPU only waits for the arguments if the shader asks for them.
TEST_P(ShaderWrites, TheGpuWritesTheArgumentsOfDispatches) {
    // Writes the group counts x, 2, 1 for the indirect dispatch behind it. The x of 0 between the
    // others must give no groups at all, not the counts of the round before.
    const GLuint store = BuildProgram({{GL_COMPUTE_SHADER, R"(
        layout(local_size_x = 1) in;
        layout(std430, binding = 0) buffer Arguments { uint groups[3]; };
        uniform uint x;
        void main() { groups = uint[3](x, 2u, 1u); })"}});
    for (const std::string count : {"1u", "gl_NumWorkGroups.x"}) {
        const GLuint sum = BuildProgram(
            {{GL_COMPUTE_SHADER,
              "layout(local_size_x = 1) in; layout(std430, binding = 1) buffer Sum { uint sum; };"
              "void main() { atomicAdd(sum, " +
                  count + "); }"}});
        // One buffer is the block that store writes and the source of the indirect arguments. The
        // buffer of the sum is bound last, so ReadBuffer finds that one at the storage target.
        glBindBuffer(GL_DISPATCH_INDIRECT_BUFFER, NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 0, Words(3)));
        NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 1, Words(1));
        // Drops the traffic of the setup, so that the submissions are counted from here.
        pvntest::TakeTraffic();
        for (const GLuint x : {2u, 0u, 3u}) {
            glUseProgram(store);
            glUniform1ui(Uniform("x"), x);
            glDispatchCompute(1, 1, 1);
            glMemoryBarrier(GL_COMMAND_BARRIER_BIT);
            glUseProgram(sum);
            glDispatchComputeIndirect(0);
        }
        const bool asks = count != "1u";
        // The rounds have 4, 0 and 6 groups. With 1 from each the sum is 10; with the x count from
        // each it is 4 * 2 + 6 * 3 = 26.
        EXPECT_EQ(ReadBuffer<GLuint>(GL_SHADER_STORAGE_BUFFER, 1), Words{asks ? 26u : 10u});
        if (!asks) {
            EXPECT_EQ(pvntest::TakeTraffic().submissions, 1u);
        }
    }
}

// Each dispatch overwrites the image that the draw before it has sampled, so a square has its own
// colour only if all of them run in the order of the calls. With the dispatches ahead of the
// draws, all three squares would be yellow.
TEST_P(ShaderWrites, DrawsAndDispatchesTakeTurns) {
    const GLuint compute = BuildProgram({{GL_COMPUTE_SHADER, R"(
        layout(local_size_x = 8, local_size_y = 8) in;
        layout(binding = 1) uniform highp sampler2D source;
        layout(binding = 3, rgba8) writeonly uniform highp image2D image;
        void main() { imageStore(image, ivec2(gl_GlobalInvocationID), texelFetch(source, ivec2(0), 0)); })"}});
    const GLuint show = BuildProgram(kQuadVertexShader, R"(
        in vec2 uv;
        uniform sampler2D image;
        out vec4 o;
        void main() { o = texture(image, uv); })");
    const std::vector<Rgba> blue(16 * 16, kBlue);
    glBindImageTexture(3, NewTexture(16, 16, blue.data()), 0, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
    // The image was created with unit 0 active, and show samples it there. New texels now go to
    // unit 1, where the compute shader reads them.
    glActiveTexture(GL_TEXTURE1);
    Clear(kBlack);
    const Rgba colors[] = {kRed, kGreen, kYellow};
    for (int i = 0; i < 3; ++i) {
        NewTexel(colors[i]);
        glUseProgram(compute);
        // Two groups of 8 by 8 cover 16 by 8 texels, so the upper half of the image stays blue.
        glDispatchCompute(2, 1, 1);
        glMemoryBarrier(GL_ALL_BARRIER_BITS);
        glViewport(16 * i, 0, 16, 16);
        glUseProgram(show);
        DrawQuad();
    }
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(PixelsAre({16 * i, 0, 16, 8}, colors[i])) << i;
    EXPECT_TRUE(PixelsAre({0, 8, 48, 8}, kBlue));
}

TEST_P(ShaderWrites, ADispatchAmongUnrelatedDrawsLeavesTheirStateAlone) {
    const GLuint compute = BuildProgram({{GL_COMPUTE_SHADER, kCountingShader}});
    glProgramUniform1ui(compute, glGetUniformLocation(compute, "step_"), 1);
    glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 2, NewBuffer(GL_SHADER_STORAGE_BUFFER, Words(4)));
    Clear(kBlue);
    for (int i = 0; i < 3; ++i) {
        DrawRect({16 * i, 0, 16, 16}, kRed);
        // Needed in each round, as DrawRect in between draws with a program of its own.
        glUseProgram(compute);
        for (int j = 0; j < 2; ++j) {
            glDispatchCompute(1, 1, 1);
            glMemoryBarrier(GL_SHADER_STORAGE_BARRIER_BIT);
        }
    }
    EXPECT_TRUE(PixelsAre({0, 0, 48, 16}, kRed, kBlue));
    // Three rounds of two dispatches, each with one group of 6 invocations and a step of 1, make
    // 36.
    EXPECT_EQ(ReadBuffer<GLuint>(GL_SHADER_STORAGE_BUFFER, 1), Words{36});
}

TEST_P(ShaderWrites, AShaderWritesTheArgumentsOfADraw) {
    glUseProgram(BuildProgram({{GL_COMPUTE_SHADER, R"(
        layout(local_size_x = 1) in;
        layout(std430) buffer Arguments { uvec4 arguments; };
        void main() { arguments = uvec4(1, 1, 5, 0); })"}}));
    // The buffer stays bound as the source of indirect draws, and is also at storage index 0,
    // which a block without a binding uses.
    glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, NewBuffer(GL_DRAW_INDIRECT_BUFFER, Words(4)));
    Clear(kBlue);
    glDispatchCompute(1, 1, 1);
    glMemoryBarrier(GL_COMMAND_BARRIER_BIT);
    // In OpenGL ES an indirect draw is an error while vertex array 0 is bound.
    const GLuint array = Gen(glGenVertexArrays);
    glBindVertexArray(array);
    glUseProgram(
        BuildProgram("void main() { gl_Position = vec4(0, 0, 0, 1); gl_PointSize = float(2 * gl_VertexID); }",
                     "out vec4 o; void main() { o = vec4(1, 0, 0, 1); }"));
    glDrawArraysIndirect(GL_POINTS, nullptr);
    // The arguments ask for one vertex, one instance and a first vertex of 5. So gl_VertexID is 5
    // and the point is 10 wide, from 32 - 5 = 27 to 37. Without the first vertex its size would be
    // 0.
    EXPECT_TRUE(PixelsAre({27, 27, 10, 10}, kRed, kBlue));
}

// A fragment leaves three traces: in the counter, in the slot of its row and in the copy. One that
// ran twice would show in the sums, even where the picture looks right.
TEST_P(ShaderWrites, FragmentsWriteOnceEach) {
    UseFragmentShader(R"(
        layout(binding = 1, offset = 4) uniform atomic_uint counter;
        layout(std430, binding = 1) buffer Rows { uint rows[]; };
        layout(binding = 0, rgba8) readonly uniform highp image2D source;
        layout(binding = 2, rgba8) writeonly uniform highp image2D copy;
        void main() {
            atomicCounterIncrement(counter);
            atomicAdd(rows[int(gl_FragCoord.y)], 1u);
            imageStore(copy, ivec2(gl_FragCoord), imageLoad(source, ivec2(0)));
        })");
    glBindBufferBase(GL_ATOMIC_COUNTER_BUFFER, 1, NewBuffer(GL_ATOMIC_COUNTER_BUFFER, Words{7, 1000}));
    glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 1, NewBuffer(GL_SHADER_STORAGE_BUFFER, Words(4)));
    glBindImageTexture(0, NewTexel(kGreen), 0, GL_FALSE, 0, GL_READ_ONLY, GL_RGBA8);
    const std::vector<Rgba> blue(64 * 64, kBlue);
    const GLuint copy = NewTexture(64, 64, blue.data());
    glBindImageTexture(2, copy, 0, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
    glViewport(10, 1, 40, 2);
    DrawQuad();
    // Stores through a unit without an image go nowhere.
    glBindImageTexture(2, 0, 0, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
    glViewport(0, 3, 5, 1);
    DrawQuad();
    glMemoryBarrier(GL_ALL_BARRIER_BITS);
    // The first draw has 40 * 2 = 80 fragments in rows 1 and 2, the second has 5 in row 3, which
    // count although their image stores go nowhere. The 7 lies in front of the counter's offset of
    // 4 and has to survive.
    EXPECT_EQ(ReadBuffer<GLuint>(GL_ATOMIC_COUNTER_BUFFER, 2), (Words{7, 1085}));
    EXPECT_EQ(ReadBuffer<GLuint>(GL_SHADER_STORAGE_BUFFER, 4), (Words{0, 40, 40, 5}));
    NewFramebuffer(copy);
    EXPECT_TRUE(PixelsAre({10, 1, 40, 2}, kGreen, kBlue));
}

// The first store moves the whole texture, and frees the memory that the draw was about to render to.
TEST_P(ShaderWrites, ADrawStoresIntoAnotherLevelOfTheTextureThatItRendersTo) {
    const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
    // Level 1, which is rendered to, has the size of the window, and level 0 is twice as wide and
    // high.
    glTexStorage2D(GL_TEXTURE_2D, 2, GL_RGBA8, 2 * setup.width, 2 * setup.height);
    glBindImageTexture(0, texture, 0, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
    BindNewFramebuffer();
    glFramebufferTexture(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 1);
    UseFragmentShader(R"(
        layout(binding = 0, rgba8) writeonly uniform highp image2D image;
        out vec4 o;
        void main() { imageStore(image, ivec2(gl_FragCoord), vec4(0, 0, 1, 1)); o = vec4(0, 1, 0, 1); })");
    DrawQuad();
    // Level 0 is read through a framebuffer further down, and this barrier makes the shader's
    // stores visible there.
    glMemoryBarrier(GL_FRAMEBUFFER_BARRIER_BIT);
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
    glFramebufferTexture(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0);
    EXPECT_TRUE(PixelsAre(Whole(), kBlue));
}

// To be stored to, images become linear. The small level is, but the other one moves the whole texture.
TEST_P(ShaderWrites, TwoLevelsOfATextureAreStoredToAtOnce) {
    // Each level is given its own number, so a store that ends up in the wrong level shows. Half
    // floats hold 5 and 2 exactly, while rgba8 would clamp both to 1.
    const std::string source = R"(
        layout(binding = 0, rgba16f) writeonly uniform highp image2D small;
        layout(binding = 1, rgba16f) writeonly uniform highp image2D large;
        void main() {
            imageStore(small, ivec2(0), vec4(5));
            imageStore(large, ivec2(0), vec4(2));
        })";
    for (const bool dispatches : {false, true}) {
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
        glTexStorage2D(GL_TEXTURE_2D, 6, GL_RGBA16F, 256, 256);
        glBindImageTexture(0, texture, 5, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA16F);
        glBindImageTexture(1, texture, 2, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA16F);
        if (dispatches) {
            glUseProgram(BuildProgram({{GL_COMPUTE_SHADER, "layout(local_size_x = 1) in;" + source}}));
            glDispatchCompute(1, 1, 1);
        } else {
            UseFragmentShader(source);
            // All fragments store the same values at the same texel, so their order doesn't
            // matter.
            DrawQuad();
        }
        glMemoryBarrier(GL_FRAMEBUFFER_BARRIER_BIT);
        BindNewFramebuffer(GL_READ_FRAMEBUFFER);
        for (const int level : {2, 5}) {
            glFramebufferTexture(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, level);
            GLfloat texel[4] = {};
            glReadPixels(0, 0, 1, 1, GL_RGBA, GL_FLOAT, texel);
            EXPECT_EQ(texel[0], float(level)) << (dispatches ? "dispatch" : "draw");
        }
    }
}

// Each step has to land on top of the one before: red everywhere, green stored at texel 0, blue
// drawn at texel 1. The second turn covers the first one's pixels with red again before it repeats
// them.
TEST_P(ShaderWrites, DrawsAndStoresTakeTurnsWithOneImage) {
    const GLuint store = BuildProgram({{GL_COMPUTE_SHADER, R"(
        layout(local_size_x = 1) in;
        layout(binding = 0, rgba8) writeonly uniform highp image2D image;
        void main() { imageStore(image, ivec2(0), vec4(0, 1, 0, 1)); })"}});
    const GLuint texture = NewTexture(64, 64);
    NewFramebuffer(texture);
    glBindImageTexture(0, texture, 0, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
    for (int turn : {0, 1}) {
        DrawRect(Whole(), kRed);
        glUseProgram(store);
        glDispatchCompute(1, 1, 1);
        // Barriers are for what shaders store. Plain rendering needs none, so the driver itself
        // has to bring the red draw before the dispatch.
        glMemoryBarrier(GL_FRAMEBUFFER_BARRIER_BIT);
        DrawRect({1, 0, 1, 1}, kBlue);
        EXPECT_EQ(ReadPixels({0, 0, 3, 1}), (std::vector{kGreen, kBlue, kRed})) << turn;
    }
}

// Six vertices are captured: 1, 2 in two instances, 3, 4 and 5. A pause, a read of the pixels,
// another framebuffer and rasterizer discard come between them, and each time the capture has to
// go on behind its last record. Vertex 9 is drawn during the pause and after the end, so it must
// not appear.
TEST_P(ShaderWrites, FeedbackGoesOnWhereItHasStopped) {
    const GLuint program = BuildProgram(R"(
        flat out uint id;
        flat out uvec2 pair;
        void main() {
            gl_Position = vec4(0, 0, 0, 1);
            gl_PointSize = 2.0;
            id = uint(gl_VertexID);
            pair = uvec2(100 + gl_VertexID, 200 + gl_InstanceID);
        })",
                                        "out vec4 o; void main() { o = vec4(1, 0, 0, 1); }");
    const GLuint other = NewFramebuffer(NewTexture(64, 64));
    for (GLenum mode : {GL_INTERLEAVED_ATTRIBS, GL_SEPARATE_ATTRIBS}) {
        glTransformFeedbackVaryings(program, 2, std::array{"id", "pair"}.data(), mode);
        // The choice of varyings and mode takes effect with the next link.
        glLinkProgram(program);
        glUseProgram(program);
        glBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 1, NewBuffer(GL_COPY_READ_BUFFER, Words(24)));
        // Starts 8 bytes into the buffer, so two zeros stay in front. The six records of 3 words
        // need 72 of the 80 bytes.
        glBindBufferRange(GL_TRANSFORM_FEEDBACK_BUFFER, 0, NewBuffer(GL_ARRAY_BUFFER, Words(24)), 8, 80);
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        Clear(kBlue);

        glBeginTransformFeedback(GL_POINTS);
        glDrawArrays(GL_POINTS, 1, 1);
        glDrawArraysInstanced(GL_POINTS, 2, 1, 2);
        glPauseTransformFeedback();
        glDrawArrays(GL_POINTS, 9, 1);
        glResumeTransformFeedback();
        glDrawArrays(GL_POINTS, 3, 1);
        EXPECT_TRUE(PixelsAre({31, 31, 2, 2}, kRed, kBlue));
        glBindFramebuffer(GL_FRAMEBUFFER, other);
        glDrawArrays(GL_POINTS, 4, 1);
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        glEnable(GL_RASTERIZER_DISCARD);
        glDrawArrays(GL_POINTS, 5, 1);
        glDisable(GL_RASTERIZER_DISCARD);
        glEndTransformFeedback();
        glDrawArrays(GL_POINTS, 9, 1);

        if (mode == GL_INTERLEAVED_ATTRIBS) {
            // Two zeros, six records of an id and a pair, and a zero behind them: 2 + 18 + 1 = 21
            // words.
            EXPECT_EQ(ReadBuffer<GLuint>(GL_ARRAY_BUFFER, 21),
                      (Words{0, 0,   1,   101, 200, 2,   102, 200, 2,   102, 201,
                             3, 103, 200, 4,   104, 200, 5,   105, 200, 0}));
        } else {
            EXPECT_EQ(ReadBuffer<GLuint>(GL_ARRAY_BUFFER, 9), (Words{0, 0, 1, 2, 2, 3, 4, 5, 0}));
            EXPECT_EQ(ReadBuffer<GLuint>(GL_COPY_READ_BUFFER, 13),
                      (Words{101, 200, 102, 200, 102, 201, 103, 200, 104, 200, 105, 200, 0}));
        }
    }
}

// Captures the corners (0, 0), (1, 0), (0, 1) and (1, 1) as points, then draws them as a strip.
// Nothing in between flushes, so the driver has to make the vertex fetch wait for the capture.
TEST_P(ShaderWrites, FeedbackIsDrawnWithoutAFlush) {
    const GLuint program = BuildProgram(R"(
        out vec2 corner;
        void main() { corner = vec2(gl_VertexID & 1, gl_VertexID >> 1); })",
                                        "void main() {}");
    glTransformFeedbackVaryings(program, 1, std::array{"corner"}.data(), GL_INTERLEAVED_ATTRIBS);
    glLinkProgram(program);
    glUseProgram(program);
    Clear(kBlue);
    // The buffer stays bound to GL_ARRAY_BUFFER as well, where glVertexAttribPointer picks it up
    // below.
    glBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, NewBuffer(GL_ARRAY_BUFFER, Words(8)));
    glEnable(GL_RASTERIZER_DISCARD);
    glBeginTransformFeedback(GL_POINTS);
    glDrawArrays(GL_POINTS, 0, 4);
    glEndTransformFeedback();
    glDisable(GL_RASTERIZER_DISCARD);
    glBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, 0);

    UseFragmentShader("out vec4 o; void main() { o = vec4(1, 0, 0, 1); }");
    glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
    glEnableVertexAttribArray(0);
    glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
    // From 0 to 1 in clip space is the upper right quarter of the window.
    EXPECT_TRUE(PixelsAre({32, 32, 32, 32}, kRed, kBlue));
}

// The application learns that there is no memory for what shaders are the first to write, and may try again.
TEST_P(ShaderWrites, ABufferWithoutMemoryIsAnErrorAndNoMore) {
    constexpr GLuint kBytes = 8 << 20;
    const GLuint stored = GL_SHADER_STORAGE_BUFFER, captured = GL_TRANSFORM_FEEDBACK_BUFFER;
    const std::string store = "layout(std430, binding = 0) buffer Block { uint words[]; };";
    const GLuint compute = BuildProgram(
        {{GL_COMPUTE_SHADER, "layout(local_size_x = 1) in;" + store + "void main() { words[0] = 7u; }"}});
    const GLuint fragment = BuildProgram(kQuadVertexShader, store + "void main() { words[0] = 7u; }");
    const GLuint capture = BuildProgram("flat out uint word; void main() { word = 7u; }", "void main() {}");
    glTransformFeedbackVaryings(capture, 1, std::array{"word"}.data(), GL_INTERLEAVED_ATTRIBS);
    glLinkProgram(capture);
    struct Case {
        GLenum target;
        GLuint program;
        std::function<void()> write;
    };
    // The first write comes from a compute shader, a fragment shader or feedback. For feedback it
    // includes the begin and the end, so a failed attempt leaves no capture active, and the next
    // one starts at the front of the buffer.
    for (const Case& c : {Case{stored, compute, [] { glDispatchCompute(1, 1, 1); }},
                          {stored, fragment, [] { DrawQuad(); }},
                          {captured, capture, [] {
                               glBeginTransformFeedback(GL_POINTS);
                               glDrawArrays(GL_POINTS, 0, 1);
                               glEndTransformFeedback();
                           }}}) {
        glUseProgram(c.program);
        // Created before the limit is set, so the error has to come from the write, not from here.
        glBindBufferBase(c.target, 0, NewBuffer(c.target, kBytes, nullptr));
        pvntest::SetLargestAllocation(kBytes / 2);
        EXPECT_GL_ERROR(c.write(), GL_OUT_OF_MEMORY);
        pvntest::SetLargestAllocation(~0u);
        // The same call must now succeed, so the failure may not leave the buffer or the context
        // unusable.
        c.write();
        EXPECT_EQ(ReadBuffer<GLuint>(c.target, 1), Words{7}) << c.program;
    }
}

// A dispatch is recorded with the framebuffer's draws, and so needs memory for what these render to.
TEST_P(ShaderWrites, ADispatchWithoutMemoryForTheFramebufferIsAnErrorAndNoMore) {
    constexpr int kSide = 1024;
    glUseProgram(BuildProgram({{GL_COMPUTE_SHADER, R"(layout(local_size_x = 1) in;
        layout(std430, binding = 0) buffer Block { uint count; };
        void main() { ++count; })"}}));
    // The counter is created ahead of the limit, which leaves the framebuffer's texture as what
    // lacks memory.
    NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 0, {0});
    NewFramebuffer(NewTexture(kSide, kSide));
    // One byte for each of the 1024 * 1024 texels, less than their colours take.
    pvntest::SetLargestAllocation(kSide * kSide);
    EXPECT_GL_ERROR(glDispatchCompute(1, 1, 1), GL_OUT_OF_MEMORY);
    pvntest::SetLargestAllocation(~0u);
    EXPECT_GL_ERROR(glDispatchCompute(1, 1, 1), GL_NO_ERROR);
    // The failed dispatch has to be dropped, not kept for later: a count of 2 would mean that both
    // have run.
    EXPECT_EQ(ReadBuffer<GLuint>(GL_SHADER_STORAGE_BUFFER, 1), Words{1});
}

}  // namespace
