/*
 * Runs two or more contexts of one share group on threads of their own and checks by read-back
 * that what one changes is what the others use. A Neighbour executes work in its context while the
 * caller waits, so the threads take turns; Do finishes the GPU on both sides, DoBesides leaves
 * recorded commands pending. Begin has to come before the fixture's neighbour is used. The last
 * part plays random changes to a Workshop from one seed, once within a single context and then in
 * three other ways, and compares everything that was seen.
 */
#include <algorithm>
#include <condition_variable>
#include <cstring>
#include <functional>
#include <latch>
#include <memory>
#include <mutex>
#include <optional>
#include <random>
#include <thread>

#include "tests/harness/gates.h"
#include "tests/harness/gltest.h"
#include "tests/harness/randomseed.h"

// Two contexts take turns with objects that they share. What one of them changes, the other uses next, often
// without a new bind.

namespace {

// Enough to look at where a draw fills the viewport. The invalidation tests draw into it alone and
// look at the pixels around it.
constexpr GlRect kPixel = {0, 0, 1, 1};

// A thread with a context that shares the test's objects. It runs one piece of work after the other.
class Neighbour {
public:
    // `enter` makes the context current.
    explicit Neighbour(const std::function<void()>& enter) : thread([this, enter] { Run(enter); }) {}
    // An empty function is the sign to stop. The thread is joined right after, when the members
    // are destroyed.
    ~Neighbour() { Post(nullptr); }

    // Both contexts have finished before the work begins and when it has ended.
    void Do(const std::function<void()>& work) {
        // The caller's context finishes here, the neighbour's inside the posted work, as glFinish
        // acts on the context of the thread that calls it.
        glFinish();
        DoBesides([&] { work(), glFinish(); });
    }
    // Without a glFinish of either.
    void DoBesides(const std::function<void()>& work) {
        // The latch opens only when `work` has returned, so whatever it captures by reference
        // stays valid, and the caller makes no GL calls in the meantime.
        std::latch done(1);
        Post([&] { work(), done.count_down(); });
        done.wait();
    }

private:
    // There is a single slot, and a second call would overwrite work that hasn't been taken yet.
    // DoBesides waits for its work, so this can't happen as long as one thread posts.
    void Post(std::function<void()> work) {
        {
            const std::lock_guard lock(mutex);
            next = std::move(work);
            posted = true;
        }
        changed.notify_one();
    }
    void Run(const std::function<void()>& enter) {
        // Runs on the new thread, because a context is current for a thread and not for an object.
        enter();
        for (;;) {
            std::unique_lock lock(mutex);
            // The flag covers a notification that came before the wait as well as a wake-up
            // without any.
            changed.wait(lock, [&] { return posted; });
            posted = false;
            // Taken out under the lock and run without it, so that the mutex isn't held for as
            // long as the GL work lasts.
            const std::function<void()> work = std::move(next);
            lock.unlock();
            if (!work) break;
            work();
        }
        // The context is still current, so EGL only marks it here; it goes away when
        // eglReleaseThread lets go of it.
        eglDestroyContext(eglGetCurrentDisplay(), eglGetCurrentContext());
        eglReleaseThread();
    }

    std::mutex mutex;
    std::condition_variable changed;
    std::function<void()> next;
    bool posted = false;
    // Declared last: it starts when the other members exist, and is joined before any of them is
    // destroyed.
    std::jthread thread;
};

class SharedChangesThreadTest : public GlTest {
protected:
    void Begin(const std::map<std::string, int64_t>& settings = {}) {
        // The old neighbour's context belongs to the share group that Restart replaces, so its
        // thread has to end first. The new one can share only the context that comes out of
        // Restart.
        neighbour.reset();
        setup.settings = settings;
        Restart();
        neighbour = NewNeighbour(NewContext(context));
    }
    void TearDown() override {
        // Ends the thread, and with it the context, before the fixture takes down what they depend
        // on.
        neighbour.reset();
        GlTest::TearDown();
    }
    // The pbuffer is made by the calling thread while the closure is built; the new thread only
    // makes it current together with `shared`.
    std::unique_ptr<Neighbour> NewNeighbour(EGLContext shared) {
        return std::make_unique<Neighbour>(
            [this, shared, pbuffer = NewPbuffer(64, 64)] { MakeCurrent(shared, pbuffer); });
    }
    void Elsewhere(const std::function<void()>& work) { neighbour->Do(work); }

    // One triangle over the viewport, without vertex data of its own.
    static GLuint UseShaders(const std::string& declarations, const std::string& color,
                             const std::string& vertexInput = "", const std::string& tint = "vec4(0)") {
        // The vertex numbers 0, 1 and 2 give the corners (-1, -1), (3, -1) and (-1, 3), a triangle
        // that covers the whole viewport. `vertexInput` and `tint` let a test feed in an attribute
        // as well.
        const GLuint program = BuildProgram(
            vertexInput + "out vec4 tint; void main() { tint = " + tint +
                "; gl_Position = vec4(gl_VertexID == 1 ? 3 : -1, gl_VertexID == 2 ? 3 : -1, 0, 1); }",
            declarations + "in vec4 tint; out vec4 o; void main() { o = " + color + "; }");
        glUseProgram(program);
        return program;
    }
    static void Draw() { glDrawArrays(GL_TRIANGLES, 0, 3); }
    // A dispatch turns the first texel of an RGBA8 image green.
    static void Store(GLuint texture, GLint level = 0, GLint layer = 0) {
        // Leaves its program current and the image bound to unit 0. A caller that draws or lets
        // the texture go afterwards has to deal with both.
        glUseProgram(BuildProgram({{GL_COMPUTE_SHADER, R"(
            layout(local_size_x = 1) in;
            layout(binding = 0, rgba8) writeonly uniform highp image2D image;
            void main() { imageStore(image, ivec2(0), vec4(0, 1, 0, 1)); })"}}));
        glBindImageTexture(0, texture, level, GL_FALSE, layer, GL_WRITE_ONLY, GL_RGBA8);
        glDispatchCompute(1, 1, 1);
    }
    static void DrawAndExpect(Rgba expected, const char* what) {
        Draw();
        EXPECT_TRUE(PixelsAre(kPixel, expected)) << what;
    }
    // A texture whose levels have memory of their own.
    static GLuint NewChain(int size, Rgba color) {
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
        // Goes on until the shift gives 0: a size of 64 makes seven levels, from 64 down to 1.
        for (int level = 0; size >> level; ++level) DefineLevel(level, size >> level, color);
        return texture;
    }
    static void DefineLevel(int level, int size, Rgba color) {
        // Works on whatever 2D texture is bound in the calling context.
        const std::vector<Rgba> pixels(size * size, color);
        glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, size, size, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
    }

    std::unique_ptr<Neighbour> neighbour;
};

// Gives `count` colours of four floats: a green of 0 makes red, 1 makes green, and 0.2 a mixture
// that equals neither.
std::vector<GLfloat> Colors(std::size_t count, GLfloat green) {
    std::vector<GLfloat> colors;
    for (std::size_t i = 0; i < count; ++i) colors.insert(colors.end(), {1 - green, green, 0, 1});
    return colors;
}

TEST_F(SharedChangesThreadTest, BuffersGetOtherStores) {
    // Once with a new bind after the change and once without, where the draw has to find out by
    // itself.
    for (const bool binds : {false, true}) {
        const auto attach = [](GLuint buffer) {
            // glVertexAttribPointer takes over the buffer that is bound at this moment, so the
            // bind has to precede it.
            glBindBuffer(GL_ARRAY_BUFFER, buffer);
            glVertexAttribPointer(0, 4, GL_FLOAT, GL_FALSE, 0, nullptr);
            glEnableVertexAttribArray(0);
        };
        Begin();
        UseShaders("", "tint", "layout(location = 0) in vec4 given;", "given");
        const GLuint vertices = NewBuffer(GL_ARRAY_BUFFER, Colors(3, 0));
        attach(vertices);
        DrawAndExpect(kRed, "vertices");
        Elsewhere([&] {
            glBindBuffer(GL_ARRAY_BUFFER, vertices);
            // 3000 colours take 48000 bytes, against 48 for the first three, so the new store
            // can't lie where the old one was.
            const std::vector<GLfloat> colors = Colors(3000, 1);
            glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(colors.size() * 4), colors.data(), GL_STATIC_DRAW);
        });
        if (binds) attach(vertices);
        DrawAndExpect(kGreen, "vertices");

        for (const GLenum target : {GL_UNIFORM_BUFFER, GL_SHADER_STORAGE_BUFFER}) {
            UseShaders(std::string("layout(binding = 1) ") +
                           (target == GL_UNIFORM_BUFFER ? "uniform" : "readonly buffer") +
                           " Block { vec4 c; };",
                       "c");
            const GLuint buffer = NewBuffer(target, Colors(4, 0));
            glBindBufferBase(target, 1, buffer);
            DrawAndExpect(kRed, "block");
            Elsewhere([&] {
                glBindBuffer(target, buffer);
                const std::vector<GLfloat> colors = Colors(3000, 1);
                glBufferData(target, GLsizeiptr(colors.size() * 4), colors.data(), GL_STATIC_DRAW);
                // Takes the old memory.
                NewBuffer(target, Colors(4, 0.2f));
            });
            if (binds) glBindBufferBase(target, 1, buffer);
            // A draw that still used the former address could find the mixed colour there, which
            // the other buffer has brought, and so wouldn't pass by chance.
            DrawAndExpect(kGreen, "block");
        }
    }
}

TEST_F(SharedChangesThreadTest, ShadersStoreIntoTheNewStoreOfABuffer) {
    Begin();
    // The assignment is an expression with a value, so the fragment shader stores and the store
    // can't be left out as unused.
    UseShaders("layout(binding = 0) buffer Block { uint stored; };", "vec4((stored = 7u))");
    const GLuint buffer = NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 0, {1, 2, 3, 4});
    Draw();
    GLuint bystander = 0;
    Elsewhere([&] {
        glBindBuffer(GL_SHADER_STORAGE_BUFFER, buffer);
        const std::vector<GLuint> words(5000, 5);
        glBufferData(GL_SHADER_STORAGE_BUFFER, 20000, words.data(), GL_DYNAMIC_READ);
        // As large as the first store, so it may get that memory. A draw that still stores there
        // would turn its first word from 1 into 7.
        bystander = NewBuffer(GL_COPY_WRITE_BUFFER, std::vector<GLuint>{1, 2, 3, 4});
    });
    Draw();
    glFinish();
    // The 7 comes from the second draw and the 5 from the neighbour's data, so the pair shows that
    // the store landed in the new memory and left the rest alone.
    EXPECT_EQ(ReadBuffer<GLuint>(GL_SHADER_STORAGE_BUFFER, 2), (std::vector<GLuint>{7, 5}));
    glBindBuffer(GL_COPY_READ_BUFFER, bystander);
    EXPECT_EQ(ReadBuffer<GLuint>(GL_COPY_READ_BUFFER, 1)[0], 1u);
}

TEST_F(SharedChangesThreadTest, ASamplerChangesOnAllItsUnits) {
    Begin();
    // The coordinate 1.25 lies outside the texture. Repeated it is 0.25 and hits texel (0, 0), the
    // red one; clamped it hits (1, 1), the black one.
    const GLuint program =
        UseShaders("uniform sampler2D a, b;", "texture(a, vec2(1.25)) + texture(b, vec2(1.25))");
    glUniform1i(glGetUniformLocation(program, "b"), 1);
    const Rgba texels[] = {kRed, kGreen, kBlue, kBlack};  // repeated: red; clamped: black
    NewTexture(2, 2, texels);
    glActiveTexture(GL_TEXTURE1);
    NewTexture(2, 2, texels);
    const GLuint sampler = Gen(glGenSamplers);
    glSamplerParameteri(sampler, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glSamplerParameteri(sampler, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    // Unit 1 goes without a sampler for now and follows the parameters of its texture.
    glBindSampler(0, sampler);
    DrawAndExpect(kRed, "repeated");
    Elsewhere([&] {
        for (const GLenum wrap : {GL_TEXTURE_WRAP_S, GL_TEXTURE_WRAP_T})
            glSamplerParameteri(sampler, wrap, GL_CLAMP_TO_EDGE);
    });
    // The bind is to unit 1, but the change has to reach unit 0 too. If that went on repeating,
    // its red would be added to the black.
    glBindSampler(1, sampler);
    DrawAndExpect(kBlack, "clamped");
}

// In the midst of a render pass, where nothing else makes the draw look at the values.
TEST_F(SharedChangesThreadTest, BothContextsGiveAUniformTheSameValue) {
    Begin();
    const GLuint program = UseShaders("uniform vec4 color;", "color");
    // Location 0 belongs to the only uniform of the program.
    glUniform4f(0, 1, 0, 0, 1);
    Draw();
    neighbour->DoBesides([&] { glProgramUniform4f(program, 0, 0, 1, 0, 1); });
    // The program holds this green already, so the call changes nothing in it. The draw before
    // used red, though, and the next one must not go on with that.
    glUniform4f(0, 0, 1, 0, 1);
    DrawAndExpect(kGreen, "uniform");
}

TEST_F(SharedChangesThreadTest, APipelineThatIsBoundAgainShowsNewUniforms) {
    Begin();
    const char* vertex = R"(#version 320 es
        void main() { gl_Position = vec4(gl_VertexID == 1 ? 3 : -1, gl_VertexID == 2 ? 3 : -1, 0, 1); })";
    const char* fragment = R"(#version 320 es
        uniform lowp vec4 color; out lowp vec4 o; void main() { o = color; })";
    // Makes a separable program, which a pipeline can take a single stage from and whose uniforms
    // are set by its name, without glUseProgram.
    const GLuint program = glCreateShaderProgramv(GL_FRAGMENT_SHADER, 1, &fragment);
    const GLuint pipeline = Gen(glGenProgramPipelines);
    glUseProgramStages(pipeline, GL_VERTEX_SHADER_BIT, glCreateShaderProgramv(GL_VERTEX_SHADER, 1, &vertex));
    glUseProgramStages(pipeline, GL_FRAGMENT_SHADER_BIT, program);
    glBindProgramPipeline(pipeline);
    glProgramUniform4f(program, 0, 1, 0, 0, 1);
    Draw();
    neighbour->DoBesides([&] { glProgramUniform4f(program, 0, 0, 1, 0, 1); });
    // Names the pipeline that is bound already, so a shortcut that compares only names would miss
    // the neighbour's green.
    glBindProgramPipeline(pipeline);
    DrawAndExpect(kGreen, "pipeline");
}

TEST_F(SharedChangesThreadTest, BufferTexturesShowAnotherBuffer) {
    // Covers both ways to read a buffer texture, as an image and as a sampler, each with a new
    // bind after the changes and without.
    for (const bool image : {false, true}) {
        for (const bool binds : {false, true}) {
            Begin();
            UseShaders(image ? "layout(binding = 0, rgba32f) readonly uniform highp imageBuffer t;"
                             : "uniform highp samplerBuffer t;",
                       image ? "imageLoad(t, 0)" : "texelFetch(t, 0)");
            const GLuint red = NewBuffer(GL_TEXTURE_BUFFER, Colors(4, 0));
            const GLuint green = NewBuffer(GL_TEXTURE_BUFFER, Colors(4, 1));
            const GLuint texture = BindNewTexture(GL_TEXTURE_BUFFER);
            glTexBuffer(GL_TEXTURE_BUFFER, GL_RGBA32F, red);
            // Binds the texture unit and the image unit alike, so that it suits either shader.
            const auto bind = [&] {
                glBindTexture(GL_TEXTURE_BUFFER, texture);
                glBindImageTexture(0, texture, 0, GL_FALSE, 0, GL_READ_ONLY, GL_RGBA32F);
            };
            bind();
            DrawAndExpect(kRed, "first");
            Elsewhere([&] {
                glBindTexture(GL_TEXTURE_BUFFER, texture);
                glTexBuffer(GL_TEXTURE_BUFFER, GL_RGBA32F, green);
            });
            if (binds) bind();
            DrawAndExpect(kGreen, image ? "image" : "texture");
            // Now the texture keeps its buffer and the buffer gets another, larger store. The
            // colour turns back to red, so neither of the two changes can be missed unseen.
            Elsewhere([&] {
                glBindBuffer(GL_TEXTURE_BUFFER, green);
                const std::vector<GLfloat> colors = Colors(3000, 0);
                glBufferData(GL_TEXTURE_BUFFER, GLsizeiptr(colors.size() * 4), colors.data(), GL_STATIC_DRAW);
            });
            if (binds) bind();
            DrawAndExpect(kRed, image ? "image's buffer" : "texture's buffer");
        }
    }
}

// Rendering leaves an image compressed, and a read-back decompresses it.
TEST_F(SharedChangesThreadTest, ATargetIsReadAndDefinedBetweenDraws) {
    for (const int size : {16, 64, 256}) {
        Begin();
        UseShaders("uniform vec4 color;", "color");
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
        DefineLevel(0, size, kBlue);
        NewFramebuffer(texture);
        // The targets have other sizes than the test's surface, so the viewport has to follow.
        glViewport(0, 0, size, size);
        const auto draw = [&](Rgba color) {
            glUniform4f(0, color.r / 255.0f, color.g / 255.0f, color.b / 255.0f, 1);
            Draw();
        };
        // Framebuffers aren't shared between contexts, so the neighbour needs one of its own
        // around the shared texture.
        const auto look = [&](Rgba color) {
            Elsewhere([&] {
                NewFramebuffer(texture);
                EXPECT_TRUE(PixelsAre({0, 0, size, size}, color)) << size;
            });
        };
        draw(kRed);
        look(kRed);
        draw(kGreen);
        look(kGreen);
        // Same size and format, but defined anew: the framebuffer over here, which has the texture
        // attached, has to go along with it.
        Elsewhere([&] {
            glBindTexture(GL_TEXTURE_2D, texture);
            DefineLevel(0, size, kYellow);
        });
        look(kYellow);
        draw(kBlue);
        look(kBlue);
        EXPECT_TRUE(PixelsAre({0, 0, size, size}, kBlue)) << size;
        // A read among recorded draws may see any of them.
        draw(kRed);
        // What it reads is dropped, as either colour may be there. The draw behind it still has to
        // come out whole.
        neighbour->DoBesides([&] { NewFramebuffer(texture), ReadPixel(0, 0); });
        draw(kGreen);
        look(kGreen);
        // Also by the context that renders to it, and the CPU writes where the GPU is idle.
        draw(kRed);
        glFinish();
        DefineLevel(0, size, kYellow);
        // Covers the left 8 columns only, so the others show whether the yellow that was written
        // directly is still there. With a size of 16 those are columns 8 to 15.
        glViewport(0, 0, 8, size);
        draw(kGreen);
        EXPECT_TRUE(PixelsAre({0, 0, 8, size}, kGreen)) << size;
        EXPECT_TRUE(PixelsAre({8, 0, size - 8, size}, kYellow)) << size;
    }
}

// By the CPU, so that the other context has nothing to submit. The GPU's cache still has the old bytes.
TEST_F(SharedChangesThreadTest, ABufferIsWrittenBehindADispatchThatHasReadIt) {
    Begin();
    const GLuint buffer = NewBuffer(GL_SHADER_STORAGE_BUFFER, Colors(1, 0));
    glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, buffer);
    glUseProgram(BuildProgram({{GL_COMPUTE_SHADER, R"(
        layout(local_size_x = 1) in;
        layout(binding = 0) readonly buffer Block { vec4 c; };
        layout(binding = 1) buffer Copy { vec4 copy; };
        void main() { copy = c; })"}}));
    // Starts with zeros, and remains bound to the general target as well, which is what ReadBuffer
    // reads at the end.
    NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 1, std::vector<GLuint>(4));
    // Brings the red bytes into the GPU's cache. The second dispatch has to see the green ones at
    // the same place.
    glDispatchCompute(1, 1, 1);
    Elsewhere([&] {
        glBindBuffer(GL_SHADER_STORAGE_BUFFER, buffer);
        const std::vector<GLfloat> green = Colors(1, 1);
        glBufferSubData(GL_SHADER_STORAGE_BUFFER, 0, 16, green.data());
    });
    glDispatchCompute(1, 1, 1);
    EXPECT_EQ(ReadBuffer<GLfloat>(GL_SHADER_STORAGE_BUFFER, 4), Colors(1, 1));
}

TEST_F(SharedChangesThreadTest, ATargetGetsOtherStorageBeforeItsRenderingIsFlushed) {
    Begin();
    UseShaders("", "vec4(0, 1, 0, 1)");
    const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
    DefineLevel(0, 64, kBlue);
    NewFramebuffer(texture);
    Draw();
    // The draw into the 64 * 64 image is still only recorded when the neighbour puts storage of 32
    // * 32 in its place.
    neighbour->DoBesides([&] {
        glBindTexture(GL_TEXTURE_2D, texture);
        glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, 32, 32);
        glFinish();
    });
    // Submits a draw whose target the texture no longer has, so the recorded commands must have
    // kept the old image.
    glFinish();
    Draw();
    // Only the new storage counts, which the second draw has filled.
    EXPECT_TRUE(PixelsAre({0, 0, 32, 32}, kGreen));
}

// An image without pixels gets its memory only when a draw uses it. Then another context joins.
TEST_F(SharedChangesThreadTest, DepthThatComesLateGetsAnotherSizeInThePass) {
    // There is no Begin here: the test's first context stays, and each round brings a neighbour of
    // its own.
    UseShaders("", "vec4(0, 1, 0, 1)");
    const auto define = [](int size) {
        glTexImage2D(GL_TEXTURE_2D, 0, GL_DEPTH_COMPONENT24, size, size, 0, GL_DEPTH_COMPONENT,
                     GL_UNSIGNED_INT, nullptr);
    };
    for (int round = 0; round < 20; ++round) {
        NewFramebuffer(NewTexture(64, 64));
        const GLuint depth = NewEmptyTexture(GL_TEXTURE_2D);
        define(64);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, depth, 0);
        // Without a depth test or depth writes the first draw has no use for the depth image. The
        // second tests, and so it needs the memory in the midst of the pass.
        glDepthMask(GL_FALSE);
        Draw();
        glDepthMask(GL_TRUE);
        glEnable(GL_DEPTH_TEST);
        Draw();
        // A temporary that lives to the end of the statement: the thread makes its context, does
        // this one thing and is joined. Its 100 * 100 image replaces the one that the recorded
        // draw uses.
        Neighbour([this] { MakeCurrent(NewContext(context)); }).DoBesides([&] {
            glBindTexture(GL_TEXTURE_2D, depth);
            define(100);
        });
        EXPECT_TRUE(PixelsAre({0, 0, 64, 64}, kGreen));
        glDisable(GL_DEPTH_TEST);
    }
}

// The chain lies in several pieces until somebody samples it as a whole.
TEST_F(SharedChangesThreadTest, ALevelIsSampledWhileAnotherIsRenderedTo) {
    Begin({{"allocFullMipChainOnFirstUse", 0}});
    UseShaders("", "vec4(0, 1, 0, 1)");
    const GLuint texture = NewChain(64, kBlue);
    NewFramebuffer(texture);
    // Stays recorded while the neighbour samples. If the levels are put together now, the green of
    // level 0 has to come along.
    Draw();
    neighbour->DoBesides([&] {
        // The explicit level makes it read level 1 alone, which nobody has drawn to, so blue is
        // right whenever the draw runs.
        UseShaders("uniform sampler2D t;", "textureLod(t, vec2(0), 1.0)");
        glBindTexture(GL_TEXTURE_2D, texture);
        DrawAndExpect(kBlue, "level 1");
    });
    EXPECT_TRUE(PixelsAre({0, 0, 64, 64}, kGreen));
}

// To read a layer means to decompress the whole level.
TEST_F(SharedChangesThreadTest, ALayerIsRenderedToWhileAnotherIsRead) {
    // The same checks with either value of the setting.
    for (const int clearsFlagsByGpu : {0, 1}) {
        Begin({{"gpuFlagBufferInit", clearsFlagsByGpu}});
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D_ARRAY);
        glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, GL_RGBA8, 64, 64, 2);
        const auto clear = [&](int layer, Rgba color) {
            BindNewFramebuffer();
            glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0, layer);
            Clear(color);
        };
        // Only recorded when the neighbour clears and reads layer 0. Neither clear may cost the
        // other layer its colour.
        clear(1, kRed);
        neighbour->DoBesides([&] {
            clear(0, kGreen);
            EXPECT_TRUE(PixelsAre(Whole(), kGreen));
        });
        EXPECT_TRUE(PixelsAre(Whole(), kRed));
    }
}

// The neighbour renders to another layer, which says nothing of this one.
TEST_F(SharedChangesThreadTest, ALayerIsOverwrittenBehindItsInvalidation) {
    Begin({{"forcedRenderMode", 1}});
    const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D_ARRAY);
    glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, GL_RGBA8, 64, 64, 2);
    const GLuint green = NewTexture(64, 64, std::vector(64 * 64, kGreen).data());
    // Leaves the new framebuffer bound, which the invalidation and the last draw rely on: here it
    // remains the one of layer 0.
    const auto drawTo = [&](GLint layer) {
        BindNewFramebuffer();
        glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0, layer);
        DrawRect(kPixel, kRed);
        glFinish();
    };
    drawTo(0);
    const GLenum attachment = GL_COLOR_ATTACHMENT0;
    glInvalidateFramebuffer(GL_FRAMEBUFFER, 1, &attachment);
    // Fills the invalidated layer, so from here on its contents count again. The copy is still
    // recorded when the neighbour draws.
    glCopyImageSubData(green, GL_TEXTURE_2D, 0, 0, 0, 0, texture, GL_TEXTURE_2D_ARRAY, 0, 0, 0, 0, 64, 64, 1);
    neighbour->DoBesides([&] { drawTo(1); });
    DrawRect(kPixel, kBlue);
    // Blue in the one pixel, green around it: the draw has to load what the copy wrote instead of
    // taking the layer for undefined.
    EXPECT_TRUE(PixelsAre(kPixel, kBlue, kGreen));
}

// This context has nothing to submit when it lets the other one go on.
TEST_F(SharedChangesThreadTest, ATargetIsFilledBehindItsInvalidation) {
    // The neighbour is let go once by a sync that it waits for and once by a glFinish.
    for (const bool fence : {false, true}) {
        Begin();
        const GLuint texture = NewTexture(64, 64);
        NewFramebuffer(texture);
        DrawRect(kPixel, kRed);
        glFinish();
        const GLenum attachment = GL_COLOR_ATTACHMENT0;
        glInvalidateFramebuffer(GL_FRAMEBUFFER, 1, &attachment);
        // The comma makes the second choice finish and then give a null sync, which the neighbour
        // takes as nothing to wait for.
        const GLsync end = fence ? glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0) : (glFinish(), nullptr);
        neighbour->DoBesides([&] {
            if (end) glWaitSync(end, 0, GL_TIMEOUT_IGNORED);
            NewFramebuffer(texture);
            Clear(kGreen);
            glFinish();
        });
        // The invalidation was this context's last word on the texture. The neighbour's clear is
        // newer, so the draw has to keep its green around the pixel.
        DrawRect(kPixel, kBlue);
        EXPECT_TRUE(PixelsAre(kPixel, kBlue, kGreen)) << fence;
    }
}

TEST_F(SharedChangesThreadTest, ALayerIsResolvedWhileAnotherIsRenderedTo) {
    Begin();
    const GLuint texture = BindNewTexture(GL_TEXTURE_2D_MULTISAMPLE_ARRAY);
    glTexStorage3DMultisample(GL_TEXTURE_2D_MULTISAMPLE_ARRAY, 4, GL_RGBA8, 64, 64, 2, GL_TRUE);
    const auto clear = [&](GLint layer, Rgba color) {
        BindNewFramebuffer();
        glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0, layer);
        Clear(color);
    };
    // Blits to the surface because several samples can't be read directly. The source is the read
    // framebuffer, still the one that the last `clear` in the calling context has bound: layer 1
    // for the neighbour, layer 0 here.
    const auto expectResolved = [&](Rgba color) {
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
        glBlitFramebuffer(0, 0, 64, 64, 0, 0, 64, 64, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        glBindFramebuffer(GL_READ_FRAMEBUFFER, 0);
        EXPECT_TRUE(PixelsAre(Whole(), color));
    };
    Elsewhere([&] { clear(1, kGreen); });
    clear(0, kRed);
    // The red clear of layer 0 is pending at this point and must neither disturb this resolve nor
    // get lost by it.
    neighbour->DoBesides([&] { expectResolved(kGreen); });
    expectResolved(kRed);
}

TEST_F(SharedChangesThreadTest, AnImageIsResolvedBehindDrawsThatAnotherReaderHasMissed) {
    Begin();
    const GLuint texture = BindNewTexture(GL_TEXTURE_2D_MULTISAMPLE);
    glTexStorage2DMultisample(GL_TEXTURE_2D_MULTISAMPLE, 4, GL_RGBA8, 64, 64, GL_TRUE);
    const auto attach = [&] {
        BindNewFramebuffer();
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D_MULTISAMPLE, texture, 0);
    };
    // Switches only the draw framebuffer, so the image attached before remains the source.
    const auto resolve = [] {
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
        glBlitFramebuffer(0, 0, 64, 64, 0, 0, 64, 64, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    };
    // The second colour shows whether a resolve of the first round is taken for a current one.
    for (const Rgba color : {kRed, kGreen}) {
        attach();
        DrawRect(Whole(), color);
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
        // A resolve that didn't happen would leave white behind, not the colour of the round
        // before.
        Clear(kWhite);
        neighbour->DoBesides([&] {
            attach();
            resolve();
            glFinish();
        });
        // The neighbour has resolved the image without these draws having been submitted. This
        // resolve must not rely on that one, as it has to include them.
        resolve();
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        EXPECT_TRUE(PixelsAre(Whole(), color));
    }
}

TEST_F(SharedChangesThreadTest, TheSourceOfAnEglImageKeepsItsMemory) {
    Begin({});
    UseShaders("uniform sampler2D t;", "texture(t, vec2(0))");
    const GLuint source = NewEmptyTexture(GL_TEXTURE_2D);
    DefineLevel(0, 4, kRed);
    // From now on both textures stand for the same memory, and a write to one has to show in the
    // other.
    const EGLImageKHR image = eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                                                EGLClientBuffer(uintptr_t(source)), nullptr);
    const GLuint sibling = NewEmptyTexture(GL_TEXTURE_2D);
    glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
    Draw();
    glBindTexture(GL_TEXTURE_2D, source);
    Draw();
    const std::vector<Rgba> green(16, kGreen);
    // The pending draws still want the red texels. The usual way out, fresh memory for the source,
    // isn't open here, because the sibling would keep the old one.
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 4, 4, GL_RGBA, GL_UNSIGNED_BYTE, green.data());
    glBindTexture(GL_TEXTURE_2D, sibling);
    DrawAndExpect(kGreen, "sibling");
}

// An immutable texture becomes linear, and so moves, with its first store and its first EGL image.
TEST_F(SharedChangesThreadTest, ATextureMovesWhileAnotherContextHasWorkForIt) {
    constexpr int kSize = 64;
    // This context draws to `level` and `layer` while the neighbour moves the texture by way of
    // the other pair. The two differ in each case, so the contexts never write the same image.
    static constexpr struct {
        GLenum target;
        bool hasImage;  // else a store moves the texture
        GLint level, layer;
        GLint movedLevel, movedLayer;
    } kCases[] = {
        {GL_TEXTURE_2D, false, 1, 0, 0, 0},       {GL_TEXTURE_2D, true, 0, 0, 1, 0},
        {GL_TEXTURE_2D_ARRAY, false, 1, 0, 1, 1}, {GL_TEXTURE_3D, false, 0, 3, 0, 2},
        {GL_TEXTURE_CUBE_MAP, false, 0, 4, 0, 3}, {GL_TEXTURE_CUBE_MAP, true, 0, 4, 0, 3},
    };
    for (const auto& c : kCases) {
        for (const bool copies : {false, true}) {
            SCOPED_TRACE(testing::Message() << std::hex << c.target << c.hasImage << copies);
            Begin();
            const GLuint texture = NewEmptyTexture(c.target);
            if (c.target == GL_TEXTURE_2D || c.target == GL_TEXTURE_CUBE_MAP) {
                glTexStorage2D(c.target, 2, GL_RGBA8, kSize, kSize);
            } else {
                glTexStorage3D(c.target, 2, GL_RGBA8, kSize, kSize, 4);
            }
            const auto attach = [&](GLint level, GLint layer) {
                BindNewFramebuffer();
                if (c.target == GL_TEXTURE_2D || c.target == GL_TEXTURE_CUBE_MAP) {
                    // A cube map has no layers to attach here, so `layer` is counted from the
                    // first face: 3 is the negative Y face.
                    glFramebufferTexture2D(
                        GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0,
                        c.target == GL_TEXTURE_2D ? c.target : GL_TEXTURE_CUBE_MAP_POSITIVE_X + layer,
                        texture, level);
                } else {
                    glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, level, layer);
                }
            };
            // Blue is there before the move, so a move that doesn't carry the old contents over
            // shows.
            attach(c.movedLevel, c.movedLayer);
            Clear(kBlue);
            glFinish();

            const GLuint dot = NewTexture(1, 1, &kYellow);
            attach(c.level, c.layer);
            // The pending work is either a copy or a draw. The copy covers 32 * 32 texels, so (31,
            // 31) is the last one that both variants fill, at level 1 too.
            if (copies) {
                const std::vector<Rgba> red(32 * 32, kRed);
                glCopyImageSubData(NewTexture(32, 32, red.data()), GL_TEXTURE_2D, 0, 0, 0, 0, texture,
                                   c.target, c.level, 0, 0, c.layer, 32, 32, 1);
            } else {
                DrawRect({0, 0, kSize, kSize}, kRed);
            }
            neighbour->DoBesides([&] {
                if (c.hasImage) {
                    // Has to name the image that `attach` and `check` use: for cube maps
                    // movedLayer is 3 in the table, which is the negative Y face.
                    const EGLint level[] = {EGL_GL_TEXTURE_LEVEL_KHR, c.movedLevel, EGL_NONE};
                    EXPECT_TRUE(eglCreateImageKHR(display, eglGetCurrentContext(),
                                                  c.target == GL_TEXTURE_2D
                                                      ? EGL_GL_TEXTURE_2D_KHR
                                                      : EGL_GL_TEXTURE_CUBE_MAP_NEGATIVE_Y_KHR,
                                                  EGLClientBuffer(uintptr_t(texture)), level));
                    attach(c.movedLevel, c.movedLayer);
                    DrawRect({0, 0, 1, 1}, kGreen);
                    return glFinish();
                }
                Store(texture, c.movedLevel, c.movedLayer);
                glFinish();
            });
            // Before anything is submitted.
            glCopyImageSubData(dot, GL_TEXTURE_2D, 0, 0, 0, 0, texture, c.target, c.level, 9, 9, c.layer, 1,
                               1, 1);
            // Both commands come after the move, but join work that was recorded before it. All of
            // it has to arrive in the new place and in order: red first, then the two single
            // texels.
            DrawRect({8, 8, 1, 1}, kWhite);
            glFinish();
            // Looks for all writers at once: red, white and yellow from this context, the
            // neighbour's green texel, and the blue from before the move.
            const auto check = [&] {
                attach(c.level, c.layer);
                EXPECT_EQ(ReadPixel(31, 31), kRed);
                EXPECT_EQ(ReadPixel(8, 8), kWhite);
                EXPECT_EQ(ReadPixel(9, 9), kYellow);
                attach(c.movedLevel, c.movedLayer);
                EXPECT_EQ(ReadPixel(0, 0), kGreen);
                EXPECT_EQ(ReadPixel(31, 31), kBlue);
            };
            check();
            // Once more from the other side, with framebuffers that the neighbour makes for
            // itself.
            neighbour->Do(check);
        }
    }
}

// Whatever is first to show what the late context has drawn.
TEST_F(SharedChangesThreadTest, DrawsBesideAMoveAreThereAtTheNextReadAndBehindAFence) {
    enum class First { Read, Fence, FenceBehindAnotherFlush, EndOfAServerWait };
    for (const First first :
         {First::Read, First::Fence, First::FenceBehindAnotherFlush, First::EndOfAServerWait}) {
        SCOPED_TRACE(int(first));
        Begin();
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D_ARRAY);
        glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, GL_RGBA8, 64, 64, 2);
        const auto attach = [&] {
            BindNewFramebuffer();
            glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0, 1);
        };
        attach();
        Clear(kBlue);
        glFinish();
        const EGLSyncKHR gate = eglCreateSyncKHR(display, EGL_SYNC_REUSABLE_KHR, nullptr);
        // The wait is put into the command stream only in the last case; in the others the first
        // half is true and the call isn't made.
        EXPECT_TRUE(first != First::EndOfAServerWait || eglWaitSyncKHR(display, gate, 0));
        DrawRect(Whole(), kRed);
        // Sends the red off, but it can't run yet, since the gate is closed until the neighbour is
        // through.
        if (first == First::EndOfAServerWait) glFlush();
        // Stores into layer 0, which makes the whole texture move, layer 1 with the pending red
        // included.
        neighbour->DoBesides([&] { Store(texture), glFinish(); });
        EXPECT_TRUE(eglSignalSyncKHR(display, gate, EGL_SIGNALED_KHR));
        if (first == First::FenceBehindAnotherFlush) {
            // Draws and reads an image that has nothing to do with the texture, so the flush that
            // this takes isn't one for the red.
            NewFramebuffer(NewTexture(1, 1, &kWhite));
            DrawRect(kPixel, kGreen);
            EXPECT_EQ(ReadPixel(0, 0), kGreen);
        }
        if (first != First::Read) {
            const GLsync fence = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
            neighbour->DoBesides([&] {
                // The timeout is in nanoseconds, so this is one second; the test fails then
                // instead of hanging.
                EXPECT_NE(glClientWaitSync(fence, 0, GLuint64(1e9)), GLenum(GL_TIMEOUT_EXPIRED));
                attach();
                EXPECT_TRUE(PixelsAre(Whole(), kRed));
            });
            // The neighbour's `attach` had no effect on the bindings here, and one of the cases
            // has another framebuffer bound.
            attach();
        }
        EXPECT_TRUE(PixelsAre(Whole(), kRed));
    }
}

// Direct rendering resolves them behind the draws.
TEST_F(SharedChangesThreadTest, ATextureMovesBesideDrawsWithSamples) {
    Begin({{"renderMode", 0}});
    const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
    glTexStorage2D(GL_TEXTURE_2D, 2, GL_RGBA8, 64, 64);
    NewFramebuffer(texture);
    Clear(kBlue);
    glFinish();
    BindNewFramebuffer();
    // The texture itself has one sample per pixel. The draws get four, and the result is resolved
    // into the texture.
    glFramebufferTexture2DMultisampleEXT(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0, 4);
    DrawRect(Whole(), kRed);
    // Moves the texture through level 1 while the draw to level 0 and its resolve are pending.
    neighbour->DoBesides([&] { Store(texture, 1), glFinish(); });
    glFinish();
    NewFramebuffer(texture);
    EXPECT_TRUE(PixelsAre(Whole(), kRed));
}

// Without validation only the draw itself finds out how many there are.
TEST_F(SharedChangesThreadTest, ATextureMovesBesideADrawToItsLayers) {
    // Has to be set before Begin, which creates the context anew.
    setup.noError = true;
    Begin();
    const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D_ARRAY);
    glTexStorage3D(GL_TEXTURE_2D_ARRAY, 2, GL_RGBA8, 64, 64, 2);
    BindNewFramebuffer();
    // Attaches the whole level with both layers, and the geometry shader picks the layer.
    glFramebufferTexture(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0);
    glUseProgram(BuildProgram({{GL_VERTEX_SHADER, "void main() { gl_Position = vec4(0); }"},
                               {GL_GEOMETRY_SHADER, R"(
        layout(points) in;
        layout(triangle_strip, max_vertices = 3) out;
        void main() {
            for (int i = 0; i < 3; ++i) {
                gl_Layer = 1;
                gl_Position = vec4(i == 1 ? 3 : -1, i == 2 ? 3 : -1, 0, 1);
                EmitVertex();
            }
        })"},
                               {GL_FRAGMENT_SHADER, "out vec4 o; void main() { o = vec4(1, 0, 0, 1); }"}}));
    glDrawArrays(GL_POINTS, 0, 1);
    neighbour->DoBesides([&] { Store(texture, 1), glFinish(); });
    glFinish();
    // Layer 1 is the one that gl_Layer names; nothing was drawn to layer 0, so it isn't looked at.
    glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0, 1);
    EXPECT_TRUE(PixelsAre(Whole(), kRed));
}

// Though the framebuffer stays, which has rendered to it.
TEST_F(SharedChangesThreadTest, MemoryThatATextureHasLeftGoesWithIt) {
    Begin({{"generalPoolLargeCount", 0}});
    constexpr int kSize = 512;
    // The bound is 512 * 512 * 4 = 1048576 bytes, which leaves smaller blocks out of the count.
    const auto largeBlocks = [] {
        return std::ranges::count_if(pvntest::LiveMemory(), [](const pvntest::MemoryInfo& memory) {
            return memory.size >= kSize * kSize * sizeof(Rgba);
        });
    };
    const GLuint texture = NewTexture(kSize, kSize);
    NewFramebuffer(texture);
    Clear(kRed);
    neighbour->DoBesides([&] {
        Store(texture), glFinish();
        // A texture that is bound in another context outlives its deletion, so the neighbour has
        // to let go of it.
        glBindImageTexture(0, 0, 0, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
    });
    glFinish();
    // Also shows that the count does find the texture, without which the 0 at the end would prove
    // nothing.
    EXPECT_GE(largeBlocks(), 1);
    glDeleteTextures(1, &texture);
    glFinish();
    EXPECT_EQ(largeBlocks(), 0);
}

// A copy that the draws load their samples from, and the resolve behind them, both go with the texture.
TEST_F(SharedChangesThreadTest, ATextureMovesBeforeItGetsItsSamples) {
    for (const int mode : {0, 1, 2}) {
        Begin({{"renderMode", mode}});
        const std::vector<Rgba> blue(64 * 64, kBlue);
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
        glTexStorage2D(GL_TEXTURE_2D, 2, GL_RGBA8, 64, 64);
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 64, 64, GL_RGBA, GL_UNSIGNED_BYTE, blue.data());
        BindNewFramebuffer();
        glFramebufferTexture2DMultisampleEXT(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0,
                                             4);
        const GLuint dot = NewTexture(1, 1, &kYellow);
        glFinish();
        // Recorded before the draw gets its samples, so the yellow texel has to be among the
        // pixels that these are loaded from.
        glCopyImageSubData(dot, GL_TEXTURE_2D, 0, 0, 0, 0, texture, GL_TEXTURE_2D, 0, 63, 0, 0, 1, 1, 1);
        DrawRect({0, 0, 32, 64}, kRed);
        neighbour->DoBesides([&] { Store(texture, 1), glFinish(); });
        EXPECT_TRUE(PixelsAre({0, 0, 32, 64}, kRed)) << mode;
        // Columns 32 to 62 only, because the yellow texel lies in column 63.
        EXPECT_TRUE(PixelsAre({32, 0, 31, 64}, kBlue)) << mode;
        EXPECT_EQ(ReadPixel(63, 0), kYellow) << mode;
    }
}

// Within one context: the image is a target too, and moves when a dispatch stores into it.
TEST_F(SharedChangesThreadTest, ABarrierBehindAStoreIntoATarget) {
    for (const int mode : {0, 1, 2}) {
        Begin({{"renderMode", mode}});
        const GLuint texture = NewTexture(64, 64);
        NewFramebuffer(texture);
        DrawRect({0, 0, 64, 64}, kRed);
        glFinish();
        Store(texture);
        glMemoryBarrier(GL_ALL_BARRIER_BITS);
        // Zeros copied to zeros, and nobody looks at them: the copy only puts other work between
        // the barrier and the read.
        NewBuffer(GL_COPY_READ_BUFFER, std::vector<GLuint>(4));
        NewBuffer(GL_COPY_WRITE_BUFFER, std::vector<GLuint>(4));
        glCopyBufferSubData(GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, 0, 0, 16);
        EXPECT_TRUE(PixelsAre({0, 0, 1, 1}, kGreen)) << mode;
        // The store has touched a single texel, so the red beside it must have survived the move.
        EXPECT_TRUE(PixelsAre({1, 0, 63, 64}, kRed)) << mode;
    }
}

// --- Random turns

// Objects of every kind that draws and dispatches take from a share group, bound in one context. `Change` may
// run in any context of the group, and leaves what is bound there as it was.
class Workshop {
public:
    // `store` fills a few texels of image unit 2 with its only uniform.
    Workshop(unsigned seed, GLuint store) : random(seed), store(store) {
        // The definitions take their values from `random`, so the same seed gives the same
        // objects, as long as the order of these calls stays the same.
        for (GLuint& texture : textures) {
            texture = NewEmptyTexture(GL_TEXTURE_2D);
            DefineTexture(texture);
        }
        blocks = NewEmptyTexture(GL_TEXTURE_2D);
        DefineBlocks();
        picture = BindNewTexture(GL_TEXTURE_2D);
        // Immutable, with levels of 64, 32 and 16. Only level 0 needs contents at once, since that
        // is the one the programs load from.
        glTexStorage2D(GL_TEXTURE_2D, 3, GL_RGBA8, 64, 64);
        FillImage(0, 0, 64);
        for (GLuint& buffer : buffers) {
            buffer = Gen(glGenBuffers);
            DefineBuffer(buffer);
        }
        texels = BindNewTexture(GL_TEXTURE_BUFFER);
        glTexBuffer(GL_TEXTURE_BUFFER, GL_RGBA32F, buffers[kTexels]);
        sampler = Gen(glGenSamplers);
        glSamplerParameteri(sampler, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        depth = NewEmptyTexture(GL_TEXTURE_2D);
        DefineDepth();

        BindNewFramebuffer();
        // The target is the texture that no unit samples, so a draw doesn't read what it writes.
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, textures[kTarget], 0);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, depth, 0);
        glEnable(GL_DEPTH_TEST);
        glViewport(0, 0, kView, kView);
        glEnableVertexAttribArray(0);
        Bind();
    }

    // With the same arguments each time.
    void Bind() {
        // Repeats bindings that are in place already. What counts is that a bind makes the changes
        // of other contexts visible; the runs leave it out at random.
        for (int unit : {0, 1}) {
            glActiveTexture(GL_TEXTURE0 + unit);
            glBindTexture(GL_TEXTURE_2D, textures[unit]);
        }
        // Unit 0 has no sampler, so changes to the texture's own parameters show there, and those
        // to the sampler at unit 1.
        glBindSampler(1, sampler);
        glActiveTexture(GL_TEXTURE2);
        glBindTexture(GL_TEXTURE_BUFFER, texels);
        glActiveTexture(GL_TEXTURE3);
        glBindTexture(GL_TEXTURE_2D, blocks);
        glBindImageTexture(0, picture, 0, GL_FALSE, 0, GL_READ_WRITE, GL_RGBA8);
        glBindImageTexture(1, texels, 0, GL_FALSE, 0, GL_READ_ONLY, GL_RGBA32F);
        glBindBuffer(GL_ARRAY_BUFFER, buffers[kVertices]);
        glVertexAttribPointer(0, 4, GL_FLOAT, GL_FALSE, 0, nullptr);
        glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, buffers[kIndices]);
        glBindBufferBase(GL_UNIFORM_BUFFER, 0, buffers[kUniforms]);
        glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, buffers[kStorage]);
        glBindBufferBase(GL_ATOMIC_COUNTER_BUFFER, 0, buffers[kCounters]);
        glBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, buffers[kCaptured]);
    }

    // What one of the programs makes of all the objects.
    std::vector<Rgba> Use(const GLuint (&programs)[3]) {
        // Draws and dispatches that take turns would look at everything again by themselves.
        if (Below(5) == 0) way = Below(3);
        // Chosen before any GL call and whatever the way, so that runs with the same seed stay in
        // step.
        const bool looks = Below(2);
        glUseProgram(programs[way]);
        if (way == 0) {
            // The triangle lies at a depth of 0.5, and the clears leave 0.25 or 0.75. With
            // GL_LEQUAL it shows over 0.75 and not over 0.25, so a clear that was missed changes
            // the pixels.
            glDepthFunc(Below(6) ? GL_LEQUAL : GL_GEQUAL);
            glDrawElements(GL_TRIANGLES, 3, GL_UNSIGNED_INT, nullptr);
        } else if (way == 1) {
            glDispatchCompute(1, 1, 1);
            glMemoryBarrier(GL_ALL_BARRIER_BITS);
        } else {
            // Only the captured values are wanted: three points with one vec4 each, 48 bytes.
            glEnable(GL_RASTERIZER_DISCARD);
            glBeginTransformFeedback(GL_POINTS);
            glDrawArrays(GL_POINTS, 0, 3);
            glEndTransformFeedback();
            glDisable(GL_RASTERIZER_DISCARD);
        }
        std::vector<Rgba> seen;
        if (!looks) return seen;  // the next context goes on with what the GPU has written
        if (way == 0) {
            seen.resize(kView * kView);
            glReadPixels(0, 0, kView, kView, GL_RGBA, GL_UNSIGNED_BYTE, seen.data());
        }
        // Reads the first 64 bytes of each buffer that the other two ways write. The smallest
        // store has 256, so this stays in range.
        for (const int written : {kStorage, kCounters, kCaptured}) {
            if (way == 0) continue;
            glBindBuffer(GL_COPY_READ_BUFFER, buffers[written]);
            const std::vector<Rgba> bytes = ReadBuffer<Rgba>(GL_COPY_READ_BUFFER, 16);
            seen.insert(seen.end(), bytes.begin(), bytes.end());
        }
        return seen;
    }

    void Change() {
        GLint unit, drawn, read;
        glGetIntegerv(GL_ACTIVE_TEXTURE, &unit);
        glGetIntegerv(GL_DRAW_FRAMEBUFFER_BINDING, &drawn);
        glGetIntegerv(GL_READ_FRAMEBUFFER_BINDING, &read);
        // The programs sample from units 0 to 3, so textures bound to unit 7 don't get in their
        // way.
        glActiveTexture(GL_TEXTURE7);
        ChangeAnything();
        glActiveTexture(GLenum(unit));
        // Drawing and reading may have been bound to different framebuffers, hence one call for
        // each.
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, GLuint(drawn));
        glBindFramebuffer(GL_READ_FRAMEBUFFER, GLuint(read));
    }

    // Gives 0 to limit - 1. Each call moves the generator on, so a call that only some of the runs
    // make would put their later turns out of step.
    int Below(int limit) { return int(random() % unsigned(limit)); }

    static constexpr int kView = 16;

private:
    enum { kTarget = 2, kTextures = 3 };
    enum { kVertices, kIndices, kUniforms, kStorage, kCounters, kCaptured, kTexels, kOtherTexels, kBuffers };

    void ChangeAnything() {
        const GLuint texture = textures[Below(kTextures)];
        const GLuint buffer = buffers[Below(kBuffers)];
        glBindTexture(GL_TEXTURE_2D, texture);
        const auto choose = [this](std::initializer_list<GLint> values) {
            return values.begin()[Below(int(values.size()))];
        };
        // The numbers 15 and 16 have no case of their own and go to the default, so clearing depth
        // comes up twice as often as most changes, like new stores and rendering.
        switch (Below(17)) {
            case 0:
                return DefineTexture(texture);
            case 1:
                return FillImage(0, Below(8), 8);
            // The corner is 7 at most, so the 8 * 8 texels end within the smallest texture of 16.
            case 2:
                return glGenerateMipmap(GL_TEXTURE_2D);
            case 3:
                return glTexParameteri(
                    GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER,
                    choose({GL_NEAREST, GL_LINEAR, GL_NEAREST_MIPMAP_NEAREST, GL_LINEAR_MIPMAP_LINEAR}));
            case 4:
                return glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_SWIZZLE_R,
                                       choose({GL_RED, GL_GREEN, GL_ONE}));
            case 5:
                return glSamplerParameteri(sampler, choose({GL_TEXTURE_WRAP_S, GL_TEXTURE_WRAP_T}),
                                           choose({GL_REPEAT, GL_CLAMP_TO_EDGE, GL_MIRRORED_REPEAT}));
            case 6:
            case 7:
                return DefineBuffer(buffer);
            case 8: {
                // Bytes 16 to 31 are the second vec4, which the shaders read as uniforms[1],
                // stored[1] and texel 1.
                const std::vector<GLuint> words = Words(buffer, 4);
                glBindBuffer(GL_COPY_WRITE_BUFFER, buffer);
                return glBufferSubData(GL_COPY_WRITE_BUFFER, 16, 16, words.data());
            }
            case 9:
                glBindTexture(GL_TEXTURE_BUFFER, texels);
                // May well name the buffer that is there already; then nothing changes.
                return glTexBuffer(GL_TEXTURE_BUFFER, GL_RGBA32F, buffers[choose({kTexels, kOtherTexels})]);
            case 10:
            case 11:
                return RenderTo(texture);
            case 12:
                DefineBlocks();
                glBindTexture(GL_TEXTURE_2D, picture);
                // The levels 0 and 1 are 64 and 32 wide, so 32 fits in both.
                return FillImage(Below(2), 0, 32);
            case 13:
                return DefineDepth();
            case 14:
                return StoreInto(picture, Below(3));
            default:
                // 128 covers the largest depth image, 8 only a corner of the 16 * 16 pixels that
                // are looked at.
                return ClearDepth(Below(3) ? 128 : 8);
        }
    }

    // Levels of one chain. Only the larger images are compressed when the CPU has written them.
    void DefineTexture(GLuint texture) {
        glBindTexture(GL_TEXTURE_2D, texture);
        // 16, 32, 64 or 128. It is never smaller than the view, which the target has to fill.
        const int size = 16 << Below(4);
        for (int level = 0; size >> level; ++level) {
            const std::vector<Rgba> pixels = Pixels(size >> level);
            glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, size >> level, size >> level, 0, GL_RGBA,
                         GL_UNSIGNED_BYTE, pixels.data());
        }
    }
    // Any bytes are compressed blocks of some colours.
    void DefineBlocks() {
        // The count goes up first, then the remainder is the shift: the first calls give 16, 32,
        // 64, 128 and then 8.
        const int size = 8 << ++blockRounds % 5;
        // A block of 4 * 4 texels takes 8 bytes in this format, which is half a byte per texel.
        std::vector<uint8_t> bytes(size * size / 2);
        for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] = uint8_t(i * 7 + blockRounds * 13);
        glBindTexture(GL_TEXTURE_2D, blocks);
        glCompressedTexImage2D(GL_TEXTURE_2D, 0, GL_COMPRESSED_RGB8_ETC2, size, size, 0,
                               GLsizei(bytes.size()), bytes.data());
    }
    void FillImage(int level, int corner, int size) {
        const std::vector<Rgba> pixels = Pixels(size);
        glTexSubImage2D(GL_TEXTURE_2D, level, corner, corner, size, size, GL_RGBA, GL_UNSIGNED_BYTE,
                        pixels.data());
    }
    std::vector<Rgba> Pixels(int size) {
        const Rgba first = {uint8_t(random()), uint8_t(random()), uint8_t(random()), 255};
        std::vector<Rgba> pixels(std::size_t(size) * size, first);
        // Red goes up by one from texel to texel and wraps at 256, so texels that land in the
        // wrong place are likely to show.
        for (std::size_t i = 0; i < pixels.size(); ++i) pixels[i].r = uint8_t(pixels[i].r + i);
        return pixels;
    }
    // Numbers that each use can take: small indices, or floats from 0 to 1.
    std::vector<GLuint> Words(GLuint buffer, int count) {
        std::vector<GLuint> words(std::size_t(count), 0);
        for (GLuint& word : words) {
            // Drawn for indices too, where it isn't used.
            const float value = float(Below(256)) / 255;
            if (buffer == buffers[kIndices]) {
                // 0 to 7. The smallest store holds 16 vertices of four floats, so no index points
                // beyond it.
                word = GLuint(Below(8));
            } else {
                // Carries the bits of the float over; an assignment would convert the value.
                std::memcpy(&word, &value, 4);
            }
        }
        return words;
    }
    void DefineBuffer(GLuint buffer) {
        // 64 to 4096 words, or 256 to 16384 bytes, so a new store often needs another amount of
        // memory.
        const std::vector<GLuint> words = Words(buffer, 64 << Below(7));
        glBindBuffer(GL_COPY_WRITE_BUFFER, buffer);
        glBufferData(GL_COPY_WRITE_BUFFER, GLsizeiptr(words.size() * 4), words.data(), GL_DYNAMIC_DRAW);
    }
    void DefineDepth() {
        const int size = 32 << Below(3);
        glBindTexture(GL_TEXTURE_2D, depth);
        glTexImage2D(GL_TEXTURE_2D, 0, Below(2) ? GL_DEPTH_COMPONENT16 : GL_DEPTH_COMPONENT24, size, size, 0,
                     GL_DEPTH_COMPONENT, GL_UNSIGNED_INT, nullptr);
        // An image without data has undefined contents, which would make the runs differ, so it is
        // cleared as a whole.
        ClearDepth(size);
    }
    // In front of the draws or behind them.
    void ClearDepth(int size) {
        const GLuint framebuffer = BindNewFramebuffer(GL_DRAW_FRAMEBUFFER);
        Attach(GL_DEPTH_ATTACHMENT, depth);
        glEnable(GL_SCISSOR_TEST);
        // glClearBufferfv heeds the scissor, which is how a small size leaves the rest of the
        // image as it was.
        glScissor(0, 0, size, size);
        // Either 0.25 or 0.75, one on each side of the triangle's 0.5.
        const GLfloat value = float(1 + 2 * Below(2)) / 4;
        glClearBufferfv(GL_DEPTH, 0, &value);
        glDisable(GL_SCISSOR_TEST);
        // Deleting the bound framebuffer sets the binding to 0; Change puts the old one back
        // afterwards.
        glDeleteFramebuffers(1, &framebuffer);
    }
    // To the draw framebuffer, at times with several samples.
    void Attach(GLenum point, GLuint texture) {
        // Two times out of three. Otherwise the rendering has four samples and is resolved into
        // the texture.
        if (Below(3)) return glFramebufferTexture2D(GL_FRAMEBUFFER, point, GL_TEXTURE_2D, texture, 0);
        glFramebufferTexture2DMultisampleEXT(GL_FRAMEBUFFER, point, GL_TEXTURE_2D, texture, 0, 4);
    }
    // The texture lies in rows from then on.
    void StoreInto(GLuint texture, int level) {
        // Change promises to leave the bindings as they were, and the program is one that only
        // this function replaces.
        const GLint program = Integer(GL_CURRENT_PROGRAM);
        glUseProgram(store);
        glUniform4f(0, float(Below(9)) / 8, float(Below(9)) / 8, float(Below(9)) / 8, 1);
        // The programs of the draws use image units 0 and 1, so unit 2 is free for this.
        glBindImageTexture(2, texture, level, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
        // Two by two groups of 4 * 4 make 8 * 8 texels, which fit in the smallest level of 16.
        glDispatchCompute(2, 2, 1);
        glMemoryBarrier(GL_ALL_BARRIER_BITS);
        glUseProgram(GLuint(program));
    }
    // Fills the base level, reads it, or copies it from another texture.
    void RenderTo(GLuint texture) {
        // The second bind replaces only the read binding, so the first framebuffer remains the one
        // that is drawn to.
        const GLuint framebuffers[] = {BindNewFramebuffer(), BindNewFramebuffer(GL_READ_FRAMEBUFFER)};
        Attach(GL_COLOR_ATTACHMENT0, texture);
        glFramebufferTexture2D(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D,
                               textures[Below(kTextures)], 0);
        // Drawn even if the turn only reads, so both branches take equally many random numbers.
        const GLfloat color[] = {float(Below(9)) / 8, float(Below(9)) / 8, float(Below(9)) / 8, 1};
        Rgba pixel;
        if (Below(2)) {
            // The pixel is dropped; what matters is that the image has been read between two uses.
            glReadPixels(0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &pixel);
        } else {
            glClearBufferfv(GL_COLOR, 0, color);
        }
        glDeleteFramebuffers(2, framebuffers);
    }

    // Used from several threads but without a lock, since the one that posts work waits until it
    // is done.
    std::minstd_rand random;
    // The buffers start as 0 because Words compares with buffers[kIndices] while the constructor
    // is still creating them, and 0 is no buffer's name.
    GLuint textures[kTextures], buffers[kBuffers] = {};
    const GLuint store;
    GLuint blocks, picture, texels, sampler, depth;
    int blockRounds = 0;
    // Stays from turn to turn, so that several uses of the same kind follow each other.
    int way = 0;
};

class RandomTurnsThreadTest : public SharedChangesThreadTest {
protected:
    static constexpr int kTurns = 60;
    // `Here` is the plain run that the others are measured by.
    enum class Changes { Here, OnAnotherThread, OnThisThread, WhileWorkIsLate };

    static void BuildPrograms(GLuint (&programs)[3]) {
        // Reads from each kind of object that Bind binds, so that one which is out of date shifts
        // the sum. The bindings have to match those in Workshop.
        const std::string objects = R"(
            layout(binding = 0) uniform sampler2D plain;
            layout(binding = 1) uniform sampler2D sampled;
            layout(binding = 2) uniform highp samplerBuffer texels;
            layout(binding = 3) uniform sampler2D blocks;
            layout(binding = 0, rgba8) readonly uniform highp image2D picture;
            layout(binding = 1, rgba32f) readonly uniform highp imageBuffer rows;
            layout(binding = 0) uniform Uniforms { vec4 uniforms[2]; };
            vec4 Sum(vec2 p) {
                return textureLod(plain, p / 16.0, 1.0) + textureLod(sampled, p / 8.0, 0.0) + texelFetch(texels, 1) +
                       textureLod(blocks, p / 16.0, 0.0) + imageLoad(picture, ivec2(p)) + imageLoad(rows, 2) + uniforms[1];
            })";
        // fract keeps the sum between 0 and 1, where the target could store no more than that, and
        // a wrong part still shifts the result.
        programs[0] = BuildProgram(R"(
            layout(location = 0) in vec4 given;
            flat out vec4 tint;
            void main() {
                tint = given;
                int corner = gl_VertexID % 3;
                gl_Position = vec4(corner == 1 ? 3 : -1, corner == 2 ? 3 : -1, 0, 1);
            })",
                                   objects + R"(
            flat in vec4 tint;
            layout(binding = 0) readonly buffer Storage { vec4 stored[]; };
            out vec4 o;
            void main() { o = fract(0.3 * (Sum(gl_FragCoord.xy) + tint + stored[1])); })");
        // The length of the array goes into the result, so the size of a new store matters as well
        // as its contents. The four invocations write 64 bytes, just what Use reads back.
        programs[1] = BuildProgram({{GL_COMPUTE_SHADER, objects + R"(
            layout(local_size_x = 4) in;
            layout(binding = 0) buffer Storage { vec4 stored[]; };
            layout(binding = 0, offset = 4) uniform atomic_uint counter;
            void main() {
                uint i = gl_LocalInvocationID.x;
                stored[i] = fract(0.3 * Sum(vec2(i)) + vec4(stored.length()) / 999.0);
                atomicCounterIncrement(counter);
            })"}});
        programs[2] = glCreateProgram();
        glAttachShader(programs[2], CompileShader(GL_VERTEX_SHADER, objects + R"(
            layout(location = 0) in vec4 given;
            out vec4 captured;
            void main() { captured = given + uniforms[0]; gl_Position = vec4(0); })"));
        glAttachShader(programs[2], CompileShader(GL_FRAGMENT_SHADER, "void main() {}"));
        const char* const captured = "captured";
        // Has to precede the link, as it decides what the linked program captures.
        glTransformFeedbackVaryings(programs[2], 1, &captured, GL_INTERLEAVED_ATTRIBS);
        glLinkProgram(programs[2]);
    }

    // All that the uses have shown.
    std::vector<std::vector<Rgba>> Run(unsigned seed, Changes changes) {
        // Set before Begin, because the surface is created there.
        setup.window = changes == Changes::WhileWorkIsLate;
        Begin(settings);
        const EGLContext other = NewContext(context);
        GLuint programs[3];
        BuildPrograms(programs);
        Workshop workshop(seed, BuildProgram({{GL_COMPUTE_SHADER, R"(
            layout(local_size_x = 4, local_size_y = 4) in;
            layout(binding = 2, rgba8) writeonly uniform highp image2D image;
            layout(location = 0) uniform vec4 color;
            void main() { imageStore(image, ivec2(gl_GlobalInvocationID.xy), color); })"}}));
        std::vector<std::vector<Rgba>> seen;
        std::optional<LateWork> late;
        // Gets a generator of its own from the same seed, so that its choices don't use up the
        // numbers of the workshop.
        if (changes == Changes::WhileWorkIsLate) late.emplace(*this, seed);
        for (int turn = 0; turn < kTurns; ++turn) {
            // Below comes first in the condition and is called in each run. The other way round,
            // runs with late work would skip a number and change other things.
            const bool binds = workshop.Below(2), finishes = workshop.Below(2) && !late;
            if (late) late->BeginTurn();
            const int count = workshop.Below(3);
            const auto change = [&] {
                for (int i = 0; i < count; ++i) workshop.Change();
            };
            if (changes == Changes::Here) {
                change();
            } else if (changes == Changes::OnThisThread) {
                // The second context takes the place of the first on the same thread, so here the
                // switch itself is all that separates the two.
                MakeCurrent(other);
                change();
                MakeCurrent(context, surface);
            } else if (finishes) {
                Elsewhere(change);
            } else {
                // One sync puts the change behind what was drawn so far, the other puts the next
                // use behind the change, both without the CPU waiting.
                GLsync before = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0), behind;
                // A sync that is never flushed may never be signalled, and the neighbour's wait
                // for it would then have no end.
                glFlush();
                neighbour->DoBesides([&] {
                    if (late) late->HoldBack();
                    glWaitSync(before, 0, GL_TIMEOUT_IGNORED);
                    change();
                    behind = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
                    glFlush();
                });
                // Comes before this context waits for the change itself, so that a third one uses
                // the objects at the same time.
                if (late) late->Read(workshop, programs[0], behind);
                glWaitSync(behind, 0, GL_TIMEOUT_IGNORED);
                // A sync may be deleted while somebody waits for it; GL frees it after that.
                glDeleteSync(before);
                glDeleteSync(behind);
            }
            if (binds) workshop.Bind();
            seen.push_back(workshop.Use(programs));
        }
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        return seen;
    }

    void Compare(unsigned firstSeed, unsigned seeds) {
        // Stops behind the first seed that has failed, so that the messages are about one sequence
        // of turns.
        for (unsigned seed = firstSeed; seed < firstSeed + seeds && !HasFailure(); ++seed) {
            settings["allocFullMipChainOnFirstUse"] = seed % 2;  // without it more images move
            const auto expected = Run(seed, Changes::Here);
            for (const Changes changes :
                 {Changes::OnAnotherThread, Changes::OnThisThread, Changes::WhileWorkIsLate}) {
                const auto seen = Run(seed, changes);
                // Finds the first turn that differs. The later ones tell little, as they build
                // upon it.
                const auto [is, ought] = std::ranges::mismatch(seen, expected);
                if (is == seen.end()) continue;
                const auto [found, wanted] = std::ranges::mismatch(*is, *ought);
                // The way is the number in Changes, so 1 stands for the other thread, 2 for this
                // one and 3 for late work.
                ADD_FAILURE() << "seed " << seed << ", way " << int(changes) << ", turn " << is - seen.begin()
                              << ": element " << found - is->begin() << " is " << *found << ", not "
                              << *wanted;
            }
        }
    }

    // The window's next buffer comes late, and so do syncs that the contexts wait for. A third context uses
    // the objects, which nobody waits for, and contexts are replaced by new ones.
    class LateWork {
    public:
        LateWork(RandomTurnsThreadTest& test, unsigned seed) : test(test), random(seed) {}

        // For the current context.
        void HoldBack() {
            // Puts a sync that isn't signalled yet in front of what the current context does next,
            // one time in three.
            if (OneOf(3)) gates.AddSync();
        }
        void BeginTurn() {
            HoldBack();
            if (OneOf(3)) BeginFrame();
            // The new neighbour exists before the assignment ends the old one, whose pending
            // commands then have no context any more.
            if (OneOf(8)) test.neighbour = test.NewNeighbour(test.NewContext(test.context));
        }
        // Behind the sync, and nobody waits for it.
        void Read(Workshop& workshop, GLuint program, GLsync sync) {
            // The first call makes the reader, and later one call in eight replaces it.
            if (!reader || OneOf(8)) {
                reader = test.NewNeighbour(test.NewContext(test.context));
                // Enabled arrays belong to the context and aren't among the things that Bind sets,
                // so a new reader needs this once.
                reader->DoBesides([] { glEnableVertexAttribArray(0); });
            }
            if (!OneOf(2)) return;
            reader->DoBesides([&] {
                // Runs on the reader's thread and uses the same generator, which works because
                // DoBesides keeps the caller waiting.
                HoldBack();
                glWaitSync(sync, 0, GL_TIMEOUT_IGNORED);
                workshop.Bind();
                glUseProgram(program);
                glDrawElements(GL_TRIANGLES, 3, GL_UNSIGNED_INT, nullptr);
                // Otherwise the draw stays recorded, and the objects are changed in later turns
                // while it still refers to them.
                if (OneOf(2)) glFlush();
            });
        }

    private:
        bool OneOf(unsigned count) { return random() % count == 0; }
        void BeginFrame() {
            test.Swap();
            // Follows the swap, so it concerns the frame that begins now. The clear below then
            // gives that frame something to render into the buffer.
            gates.AddWindowBuffer(kWindow);
            const GLint drawn = Integer(GL_DRAW_FRAMEBUFFER_BINDING);
            glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
            glClear(GL_COLOR_BUFFER_BIT);
            // The workshop's framebuffer has to be back, or the next draw would go to the window.
            glBindFramebuffer(GL_DRAW_FRAMEBUFFER, GLuint(drawn));
        }

        RandomTurnsThreadTest& test;
        std::minstd_rand random;
        Gates gates;
        // Declared behind the gates, so it is destroyed before them; the reader, which comes last,
        // goes before both.
        const GateKeeper keeper{gates};
        std::unique_ptr<Neighbour> reader;
    };

    std::map<std::string, int64_t> settings;
};

TEST_F(RandomTurnsThreadTest, TwoContextsDoWhatOneWouldDo) {
    // Takes four seeds in a row, which gives both values of the mip chain setting twice. The
    // failure message names the seed, so a run can be repeated.
    Compare(RandomSeed(), 4);
}

}  // namespace
