// Commands that share memory. The GPU stand-in carries out one after another, so the pixels show nothing; but
// it reports, and the fixture then fails the test, where a GPU could work in another order or on old bytes.

#include "tests/harness/renderways.h"

namespace {

using Words = std::vector<GLuint>;
using Floats = std::vector<float>;

// Issues draws, dispatches, blits, uploads and barriers that touch the same buffer or texture, and
// leaves it to the fixture to fail a test whose commands aren't kept in order. Many tests compare
// no pixels and end in glFinish, so that what they recorded is carried out before they return.
// Binding another framebuffer is how they move between targets, whose commands may be carried out
// in another order than they were issued. The helpers leave their framebuffer, viewport, program
// and buffer bound, and the tests build on that, so the order of helper calls matters.
class OrderTest : public RenderWayTest {
protected:
    // The side of the square textures that most tests render to. BindTarget sets this viewport for
    // whatever framebuffer it gets other than 0, so a target of another size must set its own.
    static constexpr int kSize = 256;

    // GoogleTest runs the constructor before SetUp. The window's 64 stands again as a literal in
    // BindTarget, and the two must change together.
    OrderTest() {
        setup.width = setup.height = 64;
        setup.window = true;
    }

    // A texture that is rendered to from now on.
    GLuint NewTarget() {
        const GLuint texture = NewTexture(kSize, kSize);
        // The new framebuffer stays bound. Just the texture is returned, so callers that need the
        // framebuffer's name read GL_FRAMEBUFFER_BINDING right after.
        NewFramebuffer(texture);
        glViewport(0, 0, kSize, kSize);
        return texture;
    }
    // Another texture with the same image, which stays bound.
    GLuint NewNameOf(GLuint texture) {
        // EGL takes the texture's name as a client buffer, which is a pointer type, hence the cast
        // by way of uintptr_t. The two names then share one storage: what is rendered through the
        // first has to be seen through the second.
        const EGLImageKHR image = eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                                                    EGLClientBuffer(uintptr_t(texture)), nullptr);
        const GLuint name = BindNewTexture(GL_TEXTURE_2D);
        // The default minifying filter wants mipmaps, and a texture with one level would be
        // incomplete under it.
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
        return name;
    }
    // Framebuffer 0 is the window and gets its 64 by 64 viewport. GL_FRAMEBUFFER sets the binding
    // for drawing and the one for reading, so a later blit or glReadPixels starts from here, too.
    static void BindTarget(GLuint framebuffer) {
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        glViewport(0, 0, framebuffer ? kSize : 64, framebuffer ? kSize : 64);
    }
    // Reads the texture in a draw to the window, so that the reader belongs to another target than
    // whatever rendered the image. The window, the texture and the program stay bound afterwards,
    // which UploadsGoToWhatIsInUse uses for its upload and its further draws.
    void Show(GLuint texture) {
        BindTarget(0);
        glBindTexture(GL_TEXTURE_2D, texture);
        UseFragmentShader(
            "in vec2 uv; uniform sampler2D t; out vec4 color; void main() { color = texture(t, uv); }");
        DrawQuad();
    }
    // Reads 64 bytes as four tightly packed vec4 vertices, with whatever program is current. The
    // buffer stays bound to GL_ARRAY_BUFFER, where UploadsGoToWhatIsInUse then writes to it.
    static void DrawBuffer(GLuint buffer) {
        glBindBuffer(GL_ARRAY_BUFFER, buffer);
        glVertexAttribPointer(0, 4, GL_FLOAT, GL_FALSE, 0, nullptr);
        glEnableVertexAttribArray(0);
        glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
    }
    // The local size is 1 and Dispatch starts one group, so the body runs exactly once per
    // dispatch. Counters rise by 1 and stores to a fixed place don't compete within a dispatch.
    static GLuint BuildCompute(const std::string& declarations, const std::string& body) {
        return BuildProgram({{GL_COMPUTE_SHADER,
                              "layout(local_size_x = 1) in;" + declarations + "void main() {" + body + "}"}});
    }
    static void Dispatch(GLuint program) {
        glUseProgram(program);
        glDispatchCompute(1, 1, 1);
    }
};

// One program samples the texture and the other loads it as an image. Rounds 0 and 2 dispatch
// right behind the draw, round 1 does so with the window bound, round 3 puts an unrelated dispatch
// between, and round 4 does the same but reads through a second name. No barrier follows the draw,
// as OpenGL asks for none between rendering and a later read.
TEST_P(OrderTest, ADispatchReadsWhatDrawsRender) {
    NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 1, Words(4));
    const char result[] = "layout(std430, binding = 1) buffer B { vec4 v; };";
    const GLuint nothing = BuildCompute("buffer B { vec4 v; };", "");
    for (GLuint program :
         {BuildCompute(std::string(result) + "layout(binding = 0) uniform highp sampler2D t;",
                       "v = texelFetch(t, ivec2(3), 0);"),
          BuildCompute(std::string(result) + "layout(binding = 0, rgba8) readonly uniform highp image2D t;",
                       "v = imageLoad(t, ivec2(3));")}) {
        GLuint texture = BindNewTexture(GL_TEXTURE_2D);
        glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, kSize, kSize);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        const GLuint target = NewFramebuffer(texture);
        glBindImageTexture(0, texture, 0, GL_FALSE, 0, GL_READ_ONLY, GL_RGBA8);
        for (int round = 0; round < 5; ++round) {
            // The framebuffer keeps the first name as its attachment, so the draw and the read now
            // name different textures with the same memory. The new name stays bound for the
            // sampler; the image unit gets it further down.
            if (round == 4) texture = NewNameOf(texture);
            BindTarget(target);
            DrawRect({0, 0, 100, 100}, kRed);
            // The draw's target is no longer the bound one when the dispatch comes.
            if (round == 1) BindTarget(0);
            if (round >= 3) {
                // The first dispatch behind the draw has another image.
                glBindImageTexture(0, 0, 0, GL_FALSE, 0, GL_READ_ONLY, GL_RGBA8);
                Dispatch(nothing);
                glBindImageTexture(0, texture, 0, GL_FALSE, 0, GL_READ_ONLY, GL_RGBA8);
            }
            Dispatch(program);
            // This is for the result buffer, which the next round's dispatch stores to again. It
            // isn't what makes the rendered image visible to the dispatch.
            glMemoryBarrier(GL_SHADER_STORAGE_BARRIER_BIT);
        }
        glFinish();
    }
}

// The commands of the other framebuffer run earlier, and so does the flush among them.
TEST_P(OrderTest, ADispatchReadsWhatDrawsRenderBehindDispatchesOfAnotherTarget) {
    const GLuint nothing = BuildCompute("buffer B { vec4 v; };", "");
    const GLuint reader = BuildCompute("uniform highp sampler2D t; layout(binding = 1) buffer B { vec4 v; };",
                                       "v = texelFetch(t, ivec2(3), 0);");
    const GLuint textures[] = {NewTexture(kSize, kSize), NewTexture(kSize, kSize)};
    const GLuint targets[] = {NewFramebuffer(textures[0]), NewFramebuffer(textures[1])};
    // Each call makes a new result buffer, so that two dispatches never store to the same one and
    // the textures are what ties the commands together.
    const auto dispatch = [&](GLuint program, int i) {
        BindTarget(targets[i]);
        glBindTexture(GL_TEXTURE_2D, textures[i]);
        NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 1, Words(4));
        Dispatch(program);
    };
    for (int i : {0, 1}) {
        BindTarget(targets[i]);
        DrawRect({0, 0, 100, 100}, kGreen);
    }
    // The green draws are done with here, so that the red one further down is the one rendering a
    // reader still has to wait for.
    glFinish();
    dispatch(nothing, 0);
    dispatch(nothing, 1);
    // Target 1 is still bound from the dispatch above, so the red goes to textures[1]. The reader
    // of textures[0] has nothing new to wait for, while the last reader needs this draw finished
    // and flushed, though dispatches for both targets lie between.
    DrawRect({0, 0, 100, 100}, kRed);
    dispatch(nothing, 1);
    dispatch(reader, 0);
    dispatch(reader, 1);
}

TEST_P(OrderTest, ADrawIsFlushedOnceForAllDispatchesThatHandItsPictureOn) {
    const GLuint pass = BuildCompute(
        "layout(binding = 0, rgba8) readonly uniform highp image2D from;"
        "layout(binding = 1, rgba8) writeonly uniform highp image2D to;",
        "imageStore(to, ivec2(3), imageLoad(from, ivec2(3)));");
    // Draws once, then passes the pixel along a chain of textures and counts the colour cache
    // flushes in the log. After the draw, the picture moves on by image stores, which the barrier
    // in the loop covers, so a longer chain gives no reason for another flush.
    const auto flushes = [&](int dispatches) {
        GLuint from = NewTarget();
        pvntest::StartLog();
        DrawRect({0, 0, 100, 100}, kRed);
        while (dispatches--) {
            const GLuint to = NewTexture(kSize, kSize);
            glBindImageTexture(0, from, 0, GL_FALSE, 0, GL_READ_ONLY, GL_RGBA8);
            glBindImageTexture(1, to, 0, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
            Dispatch(pass);
            glMemoryBarrier(GL_SHADER_IMAGE_ACCESS_BARRIER_BIT);
            from = to;
        }
        // The log is taken after this, so that it holds the commands of the whole chain.
        glFinish();
        return pvntest::TakeLog().Count(Pm4Event::ColorCacheFlush);
    };
    // The counts are compared with each other and not with a fixed number: four more dispatches
    // must add no flush, however many the draw itself takes.
    EXPECT_EQ(flushes(2), flushes(6));
}

// The barrier comes before a command that has nothing to do with the buffer.
TEST_P(OrderTest, ABarrierHoldsForLaterCommands) {
    const GLuint buffer = NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 0, Words(16));
    const GLuint copy = NewBuffer(GL_COPY_WRITE_BUFFER, Words(16));
    // The same words have to suit every use below. As indices, the first three are 3, 1 and 0, all
    // within the four vertices that the 64 bytes hold. As arguments of an indirect dispatch they
    // mean 3 by 1 by 0 groups, which is valid and runs nothing.
    const GLuint store = BuildCompute("layout(std430, binding = 0) buffer B { uvec4 v[4]; };",
                                      "for (int i = 0; i < 4; ++i) v[i] = uvec4(3, 1, 0, 0);");
    const GLuint load = BuildCompute(
        "layout(std430, binding = 0) buffer B { uvec4 v[4]; };"
        "layout(std430, binding = 1) buffer C { uvec4 w; };",
        "w = v[2];");
    const GLuint nothing = BuildCompute("", "");
    DrawRect({0, 0, 8, 8}, kRed);
    // DrawRect has just made its program current. It is kept because the dispatches replace it,
    // and the uses that draw without choosing a program need one for drawing.
    const GLuint draw = Integer(GL_CURRENT_PROGRAM);
    const std::function<void()> uses[] = {
        [&] { DrawBuffer(buffer); },
        [&] {
            glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, buffer);
            glDrawElements(GL_TRIANGLES, 3, GL_UNSIGNED_INT, nullptr);
            glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, 0);
        },
        [&] {
            glBindBufferBase(GL_UNIFORM_BUFFER, 0, buffer);
            UseFragmentShader("uniform U { uvec4 v; }; out vec4 o; void main() { o = vec4(v); }");
            DrawQuad();
        },
        [&] {
            glBindBuffer(GL_DISPATCH_INDIRECT_BUFFER, buffer);
            glUseProgram(nothing);
            glDispatchComputeIndirect(0);
        },
        [&] {
            glBindBuffer(GL_COPY_READ_BUFFER, buffer);
            glBindBuffer(GL_COPY_WRITE_BUFFER, copy);
            glCopyBufferSubData(GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, 0, 0, 64);
        },
        [&] {
            glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, buffer);
            glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 1, copy);
            Dispatch(load);
        },
    };
    // Made just for its framebuffer, which one of the commands in between uses. The other work
    // goes to the window, which is bound again below.
    NewTarget();
    const GLuint target = Integer(GL_FRAMEBUFFER_BINDING);
    BindTarget(0);
    const std::function<void()> others[] = {
        [&] { DrawRect({0, 0, 8, 8}, kRed); },
        [&] { Dispatch(nothing); },
        [&] {
            BindTarget(target);
            Dispatch(nothing);
            BindTarget(0);
        },
    };
    // Runs all 18 pairs of three commands in between and six uses. In each pair the buffer is
    // stored to, the barrier is issued, the other command runs and then the buffer is used, so the
    // barrier's effect must not be spent on the command in between.
    for (const auto& other : others) {
        for (const auto& use : uses) {
            glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, buffer);
            Dispatch(store);
            // Otherwise the buffer would still be bound as storage during the command in between,
            // which is meant to have nothing to do with it.
            glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, 0);
            glMemoryBarrier(GL_ALL_BARRIER_BITS);
            other();
            glUseProgram(draw);
            use();
        }
        glFinish();
    }
}

// Here the dispatch reads first and the rendering overwrites, so it is the draw or the clear that
// has to wait. Both are tried behind a dispatch issued with the target itself bound and behind one
// issued with the window bound.
TEST_P(OrderTest, DrawsRenderToWhatADispatchReads) {
    const GLuint texture = NewTarget(), target = Integer(GL_FRAMEBUFFER_BINDING);
    Clear(kBlue);
    NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 1, Words(4));
    const GLuint sample = BuildCompute(
        "layout(std430, binding = 1) buffer B { vec4 v; };"
        "layout(binding = 0) uniform highp sampler2D t;",
        "v = texelFetch(t, ivec2(3), 0);");
    for (bool clears : {false, true}) {
        for (GLuint before : {target, 0u}) {
            BindTarget(before);
            // Empties the queue, so that the dispatch starts a new sequence and nothing older
            // makes the rendering wait for it by chance.
            glFinish();
            glBindTexture(GL_TEXTURE_2D, texture);
            Dispatch(sample);
            BindTarget(target);
            clears ? Clear(kGreen) : DrawRect({0, 0, 100, 100}, kRed);
        }
    }
    glFinish();
    // The last draw may join the dispatch.
    Dispatch(sample);
    // A draw to the window now lies between the dispatch and the draw that overwrites the texture
    // it reads, so the two are no longer neighbours.
    BindTarget(0);
    DrawRect({0, 0, 8, 8}, kRed);
    BindTarget(target);
    DrawRect({0, 0, 8, 8}, kRed);
    glFinish();
}

// Two buffers take turns as source and destination. Round 0 captures A into B, round 1 reads B and
// overwrites A, and round 2 reads A and overwrites B, so a capture both reads fresh feedback and
// writes over vertices that the round before has read.
TEST_P(OrderTest, FeedbackIsReadAndOverwritten) {
    const char* names[] = {"gl_Position"};
    const GLuint program = glCreateProgram();
    glAttachShader(program, CompileShader(GL_VERTEX_SHADER,
                                          "in vec4 position; void main() { gl_Position = position; }"));
    glAttachShader(program, CompileShader(GL_FRAGMENT_SHADER, "out vec4 o; void main() { o = vec4(1); }"));
    // Attribute locations and captured varyings take effect at the next link, so both have to be
    // set before glLinkProgram.
    glBindAttribLocation(program, 0, "position");
    glTransformFeedbackVaryings(program, 1, names, GL_INTERLEAVED_ATTRIBS);
    glLinkProgram(program);
    const Floats corners = {-1, -1, 0, 1, 1, -1, 0, 1, -1, 1, 0, 1, 1, 1, 0, 1};
    GLuint from = NewBuffer(GL_ARRAY_BUFFER, corners), to = NewBuffer(GL_ARRAY_BUFFER, corners);
    const GLuint copy = NewBuffer(GL_COPY_WRITE_BUFFER, Words(16));
    Clear(kBlue);
    for (int round = 0; round < 3; ++round) {
        glUseProgram(program);
        glBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, to);
        glBeginTransformFeedback(GL_TRIANGLES);
        glBindBuffer(GL_ARRAY_BUFFER, from);
        glVertexAttribPointer(0, 4, GL_FLOAT, GL_FALSE, 0, nullptr);
        glEnableVertexAttribArray(0);
        // Three vertices of 16 bytes are captured, which is why the copy below takes 48 bytes. The
        // fourth vertex keeps its initial value in both buffers.
        glDrawArrays(GL_TRIANGLES, 0, 3);
        glEndTransformFeedback();
        glBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, 0);
        std::swap(from, to);
        // Leaves nothing between the first capture and the second, which reads it as vertices.
        // Later rounds also read the fresh capture as uniforms and as the source of a copy.
        if (round == 0) continue;
        glBindBufferBase(GL_UNIFORM_BUFFER, 0, from);
        UseFragmentShader("uniform U { vec4 v; }; out vec4 o; void main() { o = v; }");
        DrawQuad();
        glBindBuffer(GL_COPY_READ_BUFFER, from);
        glBindBuffer(GL_COPY_WRITE_BUFFER, copy);
        glCopyBufferSubData(GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, 0, 0, 48);
    }
    glFinish();
}

// The visibility pass reads the arguments, too. The barrier starts a new bucket for the second draw.
TEST_P(OrderTest, DispatchesWriteTheArgumentsOfDraws) {
    // The words are the vertex count, the instance count, the first vertex and a reserved zero.
    // The count grows with each dispatch: the first draw gets 1 point and the second 2, so the
    // second dispatch changes arguments that the first draw has read.
    const GLuint store =
        BuildCompute("layout(std430) buffer B { uint b[4]; };", "b[0] += 1u; b[1] = 1u; b[2] = b[3] = 0u;");
    const GLuint draw = BuildProgram("void main() { gl_PointSize = 1.0; gl_Position = vec4(0, 0, 0, 1); }",
                                     "out vec4 o; void main() { o = vec4(1); }");
    // OpenGL ES refuses indirect draws while the default vertex array is bound. This one needs no
    // attributes, as the shader's position is constant.
    glBindVertexArray(Gen(glGenVertexArrays));
    glBindBuffer(GL_DRAW_INDIRECT_BUFFER, NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 0, Words(4)));
    NewTarget();
    Clear(kBlue);
    const GLuint first = Integer(GL_FRAMEBUFFER_BINDING);
    NewTarget();
    const GLuint target = Integer(GL_FRAMEBUFFER_BINDING);
    // The first dispatch is issued with this target bound, the second with the one that is drawn
    // to, as the loop doesn't come back here.
    BindTarget(first);
    for (int round = 0; round < 2; ++round) {
        Dispatch(store);
        glMemoryBarrier(GL_COMMAND_BARRIER_BIT);
        BindTarget(target);
        glUseProgram(draw);
        glDrawArraysIndirect(GL_POINTS, nullptr);
    }
    glFinish();
}

// Feedback takes no barrier. One for other memory flushes it, but doesn't wait.
TEST_P(OrderTest, FeedbackWritesTheArgumentsOfDraws) {
    const char* name = "word";
    // Four points capture the words 1, 1, 0, 0, which as arguments mean one vertex, one instance,
    // starting at vertex 0.
    const GLuint capture = BuildProgram(
        "flat out uint word; void main() { word = gl_VertexID < 2 ? 1u : 0u; gl_Position = vec4(0); }",
        "void main() {}");
    // BuildProgram has linked the program already, but the varyings count from the next link on,
    // hence the second one.
    glTransformFeedbackVaryings(capture, 1, &name, GL_INTERLEAVED_ATTRIBS);
    glLinkProgram(capture);
    const GLuint draw = BuildProgram("void main() { gl_PointSize = 4.0; gl_Position = vec4(0, 0, 0, 1); }",
                                     "out vec4 o; void main() { o = vec4(1); }");
    glBindVertexArray(Gen(glGenVertexArrays));
    GLuint targets[2], arguments[2];
    for (GLuint& target : targets) {
        NewTarget();
        Clear(kBlue);
        target = Integer(GL_FRAMEBUFFER_BINDING);
    }
    glUseProgram(capture);
    for (GLuint& buffer : arguments) {
        buffer = NewIndexedBuffer(GL_TRANSFORM_FEEDBACK_BUFFER, 0, Words(4));
        glBeginTransformFeedback(GL_POINTS);
        glDrawArrays(GL_POINTS, 0, 4);
        glEndTransformFeedback();
    }
    glMemoryBarrier(GL_UNIFORM_BARRIER_BIT);
    glUseProgram(draw);
    // What the first draw awaits doesn't help the second, whose target's commands run earlier.
    for (int i : {0, 1}) {
        BindTarget(targets[i]);
        glBindBuffer(GL_DRAW_INDIRECT_BUFFER, arguments[i]);
        glDrawArraysIndirect(GL_POINTS, nullptr);
    }
    // This reads targets[1], which is still bound. The point is 4 pixels wide around the centre at
    // 128, so it covers the pixel at 128, 128 if the draw found its arguments.
    EXPECT_TRUE(PixelsAre({kSize / 2, kSize / 2, 1, 1}, kWhite));
}

// Nothing else may use the buffer while the feedback is active, but what it is paused for may.
TEST_P(OrderTest, APausedFeedbackOverwritesWhatWasRead) {
    const char* name = "gl_Position";
    const GLuint capture = BuildProgram("void main() { gl_Position = vec4(1); }", "void main() {}");
    glTransformFeedbackVaryings(capture, 1, &name, GL_INTERLEAVED_ATTRIBS);
    glLinkProgram(capture);
    const std::string block = "uniform U { vec4 v[4]; };";
    const GLuint draw = BuildProgram(kQuadVertexShader, block + "out vec4 o; void main() { o = v[1]; }");
    const GLuint dispatch = BuildCompute(block + "buffer B { vec4 b; };", "b = v[1];");
    NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 0, Words(4));
    const GLuint captured = NewBuffer(GL_ARRAY_BUFFER, Floats(16));
    const GLuint feedback = Gen(glGenTransformFeedbacks);
    for (const GLuint reader : {draw, dispatch}) {
        glBindTransformFeedback(GL_TRANSFORM_FEEDBACK, feedback);
        glBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, captured);
        glUseProgram(capture);
        glBeginTransformFeedback(GL_POINTS);
        glDrawArrays(GL_POINTS, 0, 1);
        glPauseTransformFeedback();
        // With the default object bound, the paused feedback is out of the way and the reader may
        // use a program of its own.
        glBindTransformFeedback(GL_TRANSFORM_FEEDBACK, 0);
        glBindBufferBase(GL_UNIFORM_BUFFER, 0, captured);
        reader == draw ? (glUseProgram(draw), DrawQuad()) : Dispatch(dispatch);
        glBindBufferBase(GL_UNIFORM_BUFFER, 0, 0);
        glBindTransformFeedback(GL_TRANSFORM_FEEDBACK, feedback);
        // Resuming is an error unless the program that was current at the beginning is current
        // again.
        glUseProgram(capture);
        glResumeTransformFeedback();
        glDrawArrays(GL_POINTS, 0, 1);
        glEndTransformFeedback();
    }
    glFinish();
}

TEST_P(OrderTest, BlitsFollowBlitsAndDraws) {
    GLuint textures[4], targets[4];
    for (int i = 0; i < 4; ++i) {
        textures[i] = NewTarget();
        targets[i] = Integer(GL_FRAMEBUFFER_BINDING);
    }
    BindTarget(targets[0]);
    Clear(kBlue);
    DrawRect({0, 0, 100, 100}, kRed);
    // Passes the picture from target 0 to 1, 2 and 3, each blit reading what the one before has
    // written. The middle one also halves the width, from 200 to 100, so that a scaling blit
    // stands between two plain ones.
    for (int i = 0; i < 3; ++i) {
        glBindFramebuffer(GL_READ_FRAMEBUFFER, targets[i]);
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, targets[i + 1]);
        glBlitFramebuffer(0, 0, 200, 200, 0, 0, i == 1 ? 100 : 200, 200, GL_COLOR_BUFFER_BIT, GL_LINEAR);
    }
    Show(textures[3]);
    BindTarget(targets[0]);
    glBindTexture(GL_TEXTURE_2D, textures[1]);
    glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 0, 0, 128, 128);
    glGenerateMipmap(GL_TEXTURE_2D);
    Show(textures[1]);

    NewBuffer(GL_PIXEL_PACK_BUFFER, kSize * kSize * 4, nullptr);
    BindTarget(targets[0]);
    glReadPixels(0, 0, kSize, kSize, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
    // The name is taken from the binding, so this must come before the unbinding below. The
    // dispatch then reads the first word that glReadPixels has written, and stores to the second.
    glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, Integer(GL_PIXEL_PACK_BUFFER_BINDING));
    glBindBuffer(GL_PIXEL_PACK_BUFFER, 0);
    Dispatch(BuildCompute("layout(std430, binding = 0) buffer B { uint v[]; };", "v[1] = v[0];"));
    glFinish();
}

TEST_P(OrderTest, UploadsGoToWhatIsInUse) {
    const std::vector<Rgba> pixels(kSize * kSize, kRed);
    const Floats corners = {-1, -1, 0, 1, 1, -1, 0, 1, -1, 1, 0, 1, 1, 1, 0, 1};
    const GLuint texture = NewTexture(kSize, kSize, pixels.data());
    const GLuint buffer = NewBuffer(GL_ARRAY_BUFFER, corners);
    NewBuffer(GL_COPY_READ_BUFFER, corners);
    // While this is bound, the null pointer given to glTexSubImage2D means offset 0 in this buffer
    // and not missing data. The buffer for GL_COPY_READ_BUFFER likewise stays bound for the copy
    // in the loop.
    NewBuffer(GL_PIXEL_UNPACK_BUFFER, kSize * kSize * 4, pixels.data());
    // Every upload lands in memory that the draw before it reads and the next one reads again. The
    // bytes are the same as before, so the picture doesn't change. The second round uploads over
    // what the first has uploaded.
    for (int i = 0; i < 2; ++i) {
        Show(texture);
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kSize, kSize, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
        DrawBuffer(buffer);
        glBufferSubData(GL_ARRAY_BUFFER, 0, 16, corners.data());
        DrawBuffer(buffer);
        glCopyBufferSubData(GL_COPY_READ_BUFFER, GL_ARRAY_BUFFER, 0, 0, 64);
        DrawBuffer(buffer);
    }
    glFinish();
}

TEST_P(OrderTest, ClearsComeAmongDraws) {
    for (bool window : {true, false}) {
        if (!window) {
            NewTarget();
            Attach(GL_DEPTH_STENCIL_ATTACHMENT, GL_DEPTH24_STENCIL8, kSize, kSize);
        }
        glEnable(GL_DEPTH_TEST);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        DrawRect({0, 0, 64, 64}, kRed);
        glEnable(GL_SCISSOR_TEST);
        for (GLbitfield cleared : {GL_COLOR_BUFFER_BIT, GL_DEPTH_BUFFER_BIT}) {
            for (int edge : {16, 13}) {
                // An edge of 16 gives a square from x 0 to 16. An edge of 13 is odd, so it starts
                // at x 3 and covers 3 to 16 across and 0 to 13 up, which leaves edges that aren't
                // multiples of 16.
                glScissor(3 * (edge % 2), 0, edge, edge);
                glClear(cleared);
                DrawRect({0, 0, 30, 30}, kGreen, 0.5f);
            }
        }
        glDisable(GL_SCISSOR_TEST);
        // The scissor is off again, so all of the colour is cleared, while the depth keeps what
        // the partial clears and the draws have left.
        glClear(GL_COLOR_BUFFER_BIT);
        DrawRect({0, 0, 64, 64}, kGreen, -0.5f);
        glFinish();
    }
}

// Counters are written like storage buffers. In bins, a later draw runs before an earlier one has finished,
// and so it may need a bucket of its own, whatever has come between.
TEST_P(OrderTest, ABarrierHoldsBetweenDrawsOfATarget) {
    NewTarget();
    const GLuint target = Integer(GL_FRAMEBUFFER_BINDING);
    const GLuint buffer = NewIndexedBuffer(GL_ATOMIC_COUNTER_BUFFER, 0, Words(4));
    // One buffer is both the counter and the uniform block, so what count() writes is what show()
    // reads.
    glBindBufferBase(GL_UNIFORM_BUFFER, 0, buffer);
    const std::string counter = "layout(binding = 0) uniform atomic_uint n;";
    const GLuint texture = NewTexture(8, 8);
    const GLuint upload = NewBuffer(GL_COPY_WRITE_BUFFER, Words(4));
    NewBuffer(GL_COPY_READ_BUFFER, Words(4));
    const GLuint nothing = BuildCompute("", "");
    const auto copy = [] { glCopyBufferSubData(GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, 0, 0, 16); };
    const std::pair<const char*, std::function<void()>> others[] = {
        {"nothing", [] {}},
        {"draw", [&] { DrawRect({0, 0, 8, 8}, kGreen); }},
        {"dispatch", [&] { Dispatch(nothing); }},
        {"copy", copy},
        {"copy at another target",
         [&] {
             BindTarget(0);
             copy();
         }},
        {"draw to another target",
         [&] {
             BindTarget(0);
             DrawRect({0, 0, 8, 8}, kRed);
         }},
        {"dispatch at another target",
         [&] {
             BindTarget(0);
             Dispatch(nothing);
         }},
        {"upload",
         [&] {
             glBindBuffer(GL_COPY_WRITE_BUFFER, upload);
             glBufferSubData(GL_COPY_WRITE_BUFFER, 0, 16, Words(4).data());
             glBindTexture(GL_TEXTURE_2D, texture);
             glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &kRed);
         }},
    };
    // One increment per fragment makes 256 * 256 = 65536 for the whole target. The colour mask is
    // off so that counting leaves the picture that show() has drawn, or will draw over.
    const auto count = [&] {
        glColorMask(GL_FALSE, GL_FALSE, GL_FALSE, GL_FALSE);
        UseFragmentShader(counter + "void main() { atomicCounterIncrement(n); }");
        DrawQuad();
        glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    };
    // Green means the draw has read the expected count; with another value the red channel is 1,
    // too, and the pixel turns yellow.
    const auto show = [&](const char* expected) {
        UseFragmentShader("uniform U { uvec4 v; }; out vec4 o; void main() { o = vec4(v.x != " +
                          std::string(expected) + ", 1, 0, 1); }");
        DrawQuad();
    };
    // Without countsFirst, the draw that reads must still see 0 although a later draw counts. With
    // it, the reader must see all 65536. The buffer is set back to zero before each case.
    for (bool countsFirst : {false, true}) {
        for (const auto& [name, other] : others) {
            glBufferSubData(GL_ATOMIC_COUNTER_BUFFER, 0, 16, Words(4).data());
            countsFirst ? count() : show("0u");
            glMemoryBarrier(GL_ATOMIC_COUNTER_BARRIER_BIT | GL_UNIFORM_BARRIER_BIT);
            other();
            BindTarget(target);
            countsFirst ? show("65536u") : count();
            EXPECT_TRUE(PixelsAre({0, 0, kSize, kSize}, kGreen))
                << name << (countsFirst ? ", counts first" : "");
        }
    }
}

// A dispatch runs ahead of binned draws only if they don't read what it stores.
TEST_P(OrderTest, ADispatchCountsBehindWhatReadsTheCounters) {
    NewTarget();
    glBindBufferBase(GL_UNIFORM_BUFFER, 0, NewIndexedBuffer(GL_ATOMIC_COUNTER_BUFFER, 0, Words(4)));
    UseFragmentShader("uniform U { uvec4 v; }; out vec4 o; void main() { o = vec4(v.x != 0u, 1, 0, 1); }");
    DrawQuad();
    // If this ran ahead of the draw, v.x would be 1 there and the pixels yellow.
    Dispatch(BuildCompute("layout(binding = 0) uniform atomic_uint n;", "atomicCounterIncrement(n);"));
    EXPECT_TRUE(PixelsAre({0, 0, kSize, kSize}, kGreen));
}

TEST_P(OrderTest, BehindATextureBarrierDrawsReadWhatTheyRenderTo) {
    const GLuint texture = NewTarget();
    Clear(kBlue);
    // Red and green differ, so exchanging them shows: 255, 51, 0 becomes 51, 255, 0.
    DrawRect({0, 0, 100, 100}, {255, 51, 0, 255});
    glTextureBarrier();
    // Comes between the barrier and the draw that reads, and changes nothing, being blue on blue.
    DrawRect({200, 200, 8, 8}, kBlue);
    glBindTexture(GL_TEXTURE_2D, texture);
    UseFragmentShader(
        "uniform highp sampler2D t; out vec4 o;"
        "void main() { o = texelFetch(t, ivec2(gl_FragCoord.xy), 0).grba; }");
    // Covers the lower left quarter, 128 pixels wide, and so more than the 100 drawn before. Blue
    // stays blue when red and green are exchanged, so kBlue is expected everywhere else.
    DrawQuad(-1, -1, 0, 0);
    EXPECT_TRUE(PixelsAre({0, 0, 100, 100}, {51, 255, 0, 255}, kBlue));
}

// Then they may have bins, as they read what has left them.
TEST_P(OrderTest, BehindATextureBarrierAndAFlushDrawsReadWhatTheyRenderTo) {
    // The flush is tried on either side of the barrier, with a new target each time, and the
    // result has to be the same.
    for (const bool flushesFirst : {true, false}) {
        const GLuint texture = NewTarget();
        Clear(kBlue);
        DrawRect({0, 0, 100, 100}, {255, 51, 0, 255});
        if (flushesFirst) glFlush();
        glTextureBarrier();
        if (!flushesFirst) glFlush();
        glBindTexture(GL_TEXTURE_2D, texture);
        UseFragmentShader(
            "uniform highp sampler2D t; out vec4 o;"
            "void main() { o = texelFetch(t, ivec2(gl_FragCoord.xy), 0).grba; }");
        DrawQuad(-1, -1, 0, 0);
        EXPECT_TRUE(PixelsAre({0, 0, 100, 100}, {51, 255, 0, 255}, kBlue)) << flushesFirst;
    }
}

// The stand-in takes what a draw reads of its own colours for ordered, unless their mask is off.
TEST_P(OrderTest, ATextureBarrierWaitsForDrawsThatFetchWhatTheyWrite) {
    const GLuint texture = NewTarget();
    Attach(GL_DEPTH_STENCIL_ATTACHMENT, GL_DEPTH24_STENCIL8, kSize, kSize);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
    glFinish();
    glBindTexture(GL_TEXTURE_2D, texture);
    glEnable(GL_DEPTH_TEST);
    glDepthFunc(GL_ALWAYS);
    // The depth fetched is the 1 of the clear, and red comes from the cleared colour, so the quad
    // turns green. The fetch ties the draw to colours and depth it also writes.
    UseFragmentShader(R"(#version 320 es
        #extension GL_EXT_shader_framebuffer_fetch : require
        #extension GL_ARM_shader_framebuffer_fetch_depth_stencil : require
        inout highp vec4 color;
        void main() { color = vec4(color.x, gl_LastFragDepthARM, 0, 1); })");
    DrawQuad();
    glTextureBarrier();
    glColorMask(false, false, false, false);
    UseFragmentShader(
        "uniform highp sampler2D t; out vec4 o;"
        "void main() { o = texelFetch(t, ivec2(gl_FragCoord.xy), 0); }");
    DrawQuad();
    EXPECT_TRUE(PixelsAre({0, 0, kSize, kSize}, kGreen));
}

TEST_P(OrderTest, BehindAFetchBarrierDrawsFetchWhatOthersHaveDrawn) {
    NewTarget();
    UseFragmentShader(R"(#version 320 es
        #extension GL_TOVN_shader_framebuffer_fetch_noncoherent : require
        layout(noncoherent, location = 0) inout highp vec4 color;
        void main() { color = color.gbra; })");
    glEnable(GL_FRAMEBUFFER_FETCH_NONCOHERENT_TOVN);
    Clear(kRed);
    // The shader moves the channels round by one: red becomes blue, blue becomes green and green
    // becomes red again. Each colour in the list is what the quad of that round should leave, so
    // three quads lead back to the start.
    for (const Rgba color : {kBlue, kGreen, kRed}) {
        DrawQuad();
        glFramebufferFetchBarrierTOVN();
        // The pixels are looked at here and not after blue, so the second quad follows the first
        // with just the fetch barrier between them.
        if (color == kGreen) {
            EXPECT_TRUE(PixelsAre({0, 0, 100, 100}, kGreen));
        }
    }
    EXPECT_TRUE(PixelsAre({0, 0, 100, 100}, kRed));
}

// The clear may only set the image's compression flags, and leave its bucket without any rendering.
TEST_P(OrderTest, AnImageIsReadThatWasOnlyCleared) {
    const GLuint texture = NewTarget(), target = Integer(GL_FRAMEBUFFER_BINDING);
    NewTarget();
    const GLuint copy = Integer(GL_FRAMEBUFFER_BINDING);
    for (bool byBlit : {false, true}) {
        // The texture is read before it is cleared, so the clear has a reader to wait for as well
        // as one that follows.
        Show(texture);
        BindTarget(target);
        Clear(kWhite);
        if (byBlit) {
            // The binding for reading stays at the cleared target, which makes it the source of
            // the blit.
            glBindFramebuffer(GL_DRAW_FRAMEBUFFER, copy);
            glBlitFramebuffer(0, 0, 200, 200, 0, 0, 100, 200, GL_COLOR_BUFFER_BIT, GL_LINEAR);
        } else {
            Show(texture);
        }
        glFinish();
    }
}

// K2D clears the compression flags of so wide an image, beside whatever comes next.
TEST_P(OrderTest, ADrawFollowsAClearOfAWideImage) {
    constexpr int kWidth = 2200, kHeight = 8;
    NewFramebuffer(NewTexture(kWidth, kHeight));
    Attach(GL_DEPTH_STENCIL_ATTACHMENT, GL_DEPTH24_STENCIL8, kWidth, kHeight);
    glEnable(GL_DEPTH_TEST);
    glClearColor(0, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
    DrawRect({0, 0, 10, kHeight}, kRed);
    EXPECT_TRUE(PixelsAre({0, 0, 10, kHeight}, kRed));
    // Beside the red, the cleared black has to be there, so neither the draw nor the clear may
    // undo the other.
    EXPECT_TRUE(PixelsAre({10, 0, 100, kHeight}, kBlack));
}

// Adds kDispatchesAhead to the usual modes, so the tests of OrderTest also run in that way.
std::vector<RenderWay> Ways() {
    std::vector<RenderWay> ways = RenderModes();
    ways.push_back(kDispatchesAhead);
    return ways;
}
// Without a barrier, as the order makes no difference.
TEST_P(OrderTest, FragmentsOfSeveralDrawsStoreTheSameWord) {
    NewTarget();
    const GLuint marks = NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 0, Words(4));
    UseFragmentShader(
        "layout(std430, binding = 0) buffer B { uint mark; }; out vec4 color;"
        "void main() { mark = 7u; color = vec4(1); }");
    DrawQuad();
    DrawQuad();
    glBindBuffer(GL_COPY_READ_BUFFER, marks);
    EXPECT_EQ(ReadBuffer<GLuint>(GL_COPY_READ_BUFFER, 1), Words{7});
}

INSTANTIATE_FOR_WAYS(OrderTest, Ways());

// The dispatch runs in front of the bucket that has only the clear.
TEST_F(GlTest, AClearFollowsADispatchThatStoresToItsImage) {
    Restart({.settings = {{"dispatchReorderCheck", 1}}});
    const GLuint texture = BindNewTexture(GL_TEXTURE_2D);
    glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, 64, 64);
    NewFramebuffer(texture);
    glBindImageTexture(0, texture, 0, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
    glUseProgram(BuildProgram({{GL_COMPUTE_SHADER, R"(
        layout(local_size_x = 8) in;
        layout(binding = 0, rgba8) writeonly uniform highp image2D image;
        void main() { imageStore(image, ivec2(gl_LocalInvocationID), vec4(0, 0, 1, 1)); })"}}));
    glDispatchCompute(1, 1, 1);
    glMemoryBarrier(GL_FRAMEBUFFER_BARRIER_BIT);
    Clear(kGreen);
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
}

// The pixels lie where the GPU can't render to.
TEST_F(GlTest, AReadFollowsAnotherIntoTheSamePartOfABuffer) {
    Restart({.settings = {{"pboBlitAlignment", 4}}});
    const GLuint first = NewFramebuffer(NewTexture(64, 64));
    Clear(kGreen);
    const GLuint second = NewFramebuffer(NewTexture(64, 64));
    Clear(kRed);
    NewBuffer(GL_PIXEL_PACK_BUFFER, 64 * 64 * 4, nullptr);
    for (const GLuint framebuffer : {first, second}) {
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        // With a pack buffer bound, the pointer is an offset in bytes. Both reads put their first
        // pixel at byte 4, so the second must overwrite the first.
        glReadPixels(0, 0, 32, 32, GL_RGBA, GL_UNSIGNED_BYTE, reinterpret_cast<void*>(4));
    }
    // Element 1 is the pixel at byte 4, where both reads begin. Element 0 lies before the offset
    // and isn't written by either.
    EXPECT_EQ(ReadBuffer<Rgba>(GL_PIXEL_PACK_BUFFER, 2)[1], kRed);
}

}  // namespace
