/*
 * Runs draws, uploads and links in EGL contexts that share their objects, mostly on separate
 * threads, and compares pixels and buffers with what each context has to see. The fixture gives a
 * thread a context and a small pbuffer for the length of a body, and has workers that pass objects
 * round a ring of mailboxes, with a fence behind the work. Other tests order their threads by
 * joins, latches or a barrier, so that a change falls between the draws of the main context or
 * beside them. Expected values are fixed colours or a copy kept in plain memory.
 */
#include <atomic>
#include <barrier>
#include <condition_variable>
#include <deque>
#include <functional>
#include <latch>
#include <mutex>
#include <random>
#include <semaphore>
#include <thread>

#include "tests/harness/gltest.h"
#include "tests/harness/randomseed.h"
#include "tests/harness/sleeps.h"

namespace {

// The side of the pbuffers in WithNewContext as well as of most textures here, so one rectangle
// covers either. BuildSumProgram reads texel (3, 3), which has to lie inside.
constexpr int kSize = 16;

// Objects that one thread has filled with a colour, and the fence behind that work.
struct Parcel {
    // Names are valid in the whole share group, so a copied parcel hands over the objects
    // themselves. Whoever has received it may change or delete them.
    GLuint texture, buffer, program;
    // Made by the sender in Fill, waited for and deleted by the receiver in Work, so a new one is
    // needed for the next trip.
    GLsync fence;
    // What a draw with the texture and the buffer has to show, not what the texture holds: red
    // comes from the texel and green from the uniform block.
    Rgba color;
    // Counted up by the receivers. NewParcel doesn't name it in its initializer, so it starts at
    // 0.
    int hops;
};

// The queue has no limit, so a sender doesn't wait for its receiver. Work depends on that, as all
// workers send before they receive.
class Mailbox {
public:
    void Send(const Parcel& parcel) {
        const std::lock_guard lock(mutex);
        parcels.push_back(parcel);
        // Waking one thread is enough, since the ring gives a mailbox a single receiver.
        arrived.notify_one();
    }
    Parcel Receive() {
        std::unique_lock lock(mutex);
        // The condition lets a parcel through that came before the wait began, and sends a
        // spurious wakeup back to sleep.
        arrived.wait(lock, [&] { return !parcels.empty(); });
        const Parcel parcel = parcels.front();
        parcels.pop_front();
        return parcel;
    }

private:
    std::mutex mutex;
    std::condition_variable arrived;
    std::deque<Parcel> parcels;
};

class SharingTest : public GlTest {
protected:
    // The colour is the sum of a texel and a uniform block.
    static GLuint BuildSumProgram() {
        // Neither the sampler nor the block names a binding, so both read from index 0, where Work
        // binds the parcel's texture and buffer.
        return BuildProgram(kQuadVertexShader, R"(
            uniform sampler2D image;
            uniform Block { vec4 added; };
            out vec4 o;
            void main() { o = texelFetch(image, ivec2(3), 0) + added; })");
    }

    // Expects two attached shaders with the fragment shader second. The new one is attached last
    // and so takes that place again, which lets calls follow one another. The link status isn't
    // asked for: a caller may pass a shader that fails to link, or want the link to stay open.
    static void Relink(GLuint program, const std::string& fragment) {
        GLuint shaders[2];
        glGetAttachedShaders(program, 2, nullptr, shaders);
        glDetachShader(program, shaders[1]);
        glAttachShader(program, CompileShader(GL_FRAGMENT_SHADER, fragment));
        glLinkProgram(program);
    }

    // Leaves the new texture and buffer bound, because Fill writes through the current bindings
    // and not by name.
    static Parcel NewParcel() {
        Parcel parcel = {.texture = NewTexture(kSize, kSize), .program = BuildSumProgram()};
        glGenBuffers(1, &parcel.buffer);
        glBindBuffer(GL_UNIFORM_BUFFER, parcel.buffer);
        // Four floats are 16 bytes, the size of the one vec4 in the block.
        glBufferData(GL_UNIFORM_BUFFER, 4 * sizeof(GLfloat), nullptr, GL_DYNAMIC_DRAW);
        return parcel;
    }

    // The texture is uploaded or rendered to, in turn.
    static void Fill(Parcel& parcel, uint8_t value, GLuint painter, Stages stages) {
        const Rgba texel = {value, 0, 0, 255};
        // Work passes thread * 50 + round, so the parity changes with the round and a thread takes
        // the two ways in turn.
        if (value % 2) {
            const std::vector<Rgba> texels(kSize * kSize, texel);
            glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kSize, kSize, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
        } else {
            const GLuint framebuffer = NewFramebuffer(parcel.texture);
            DrawRect(painter, {0, 0, kSize, kSize}, texel, 0, stages);
            // Deleting the bound framebuffer brings back the default one, so that the draws in
            // Work land in the pbuffer.
            glDeleteFramebuffers(1, &framebuffer);
        }
        // Divided by 255, the value comes out of the 8-bit target as it went in: a value of 53
        // gives the texel (53, 0, 0) and the sum (53, 53, 0).
        const GLfloat added[] = {0, value / 255.0f, 0, 0};
        glBufferSubData(GL_UNIFORM_BUFFER, 0, sizeof added, added);
        parcel.color = {value, value, 0, 255};
        parcel.fence = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
        // Without the flush the fence might never reach the GPU, and the receiver, which waits
        // without a flush flag and without a time limit, would hang.
        glFlush();
    }

    // Draws with what the neighbour sends, changes it or replaces it by new objects, and sends it on.
    static void Work(int thread, Mailbox& from, Mailbox& to) {
        // Built from the same source as the programs in the parcels but not sent to anyone, so
        // that shared objects are also drawn with a program of this thread alone.
        const GLuint own = BuildSumProgram();
        const auto stages = Stages(thread);
        const GLuint painter = BuildColorProgram(stages);
        Parcel parcel = NewParcel();
        for (int round = 0; round < 24; ++round) {
            // With 4 threads and 24 rounds the values are 0 to 23, 50 to 73, 100 to 123 and 150 to
            // 173. They fit a byte and don't repeat, so old contents can't pass for new ones.
            Fill(parcel, uint8_t(thread * 50 + round), painter, stages);
            // What stays bound here would be shared without a fence.
            glUseProgram(0);
            glBindTexture(GL_TEXTURE_2D, 0);
            glBindBufferBase(GL_UNIFORM_BUFFER, 0, 0);
            // From here on the objects belong to the neighbour. Sending has to come before
            // receiving: if all workers received first, the ring would stand still with empty
            // mailboxes.
            to.Send(parcel);

            parcel = from.Receive();
            // Odd rounds wait on the server, where the thread goes on at once and its later
            // commands queue up behind the fence. Even rounds block the thread itself.
            if (round % 2) {
                glWaitSync(parcel.fence, 0, GL_TIMEOUT_IGNORED);
            } else {
                EXPECT_NE(glClientWaitSync(parcel.fence, 0, ~0ull), GLenum(GL_WAIT_FAILED));
            }
            // Allowed even while the server wait is pending, as GL keeps a sync object until
            // nothing waits for it.
            glDeleteSync(parcel.fence);
            // The binds come after the wait, because a context is sure to see another one's
            // changes only once the fence has passed and the object is bound again. Fill uses
            // these bindings in the next round.
            glBindTexture(GL_TEXTURE_2D, parcel.texture);
            glBindBufferBase(GL_UNIFORM_BUFFER, 0, parcel.buffer);
            glUseProgram(round % 3 ? parcel.program : own);
            DrawQuad();
            // Taken before NewParcel may overwrite the parcel, as the pixels are compared after
            // that.
            const Rgba expected = parcel.color;
            // The limit grows with the thread, so parcels live for different times. The first one
            // of thread 0 reaches threads 1, 2 and 3 with 1, 2 and 3 hops, within their limits of
            // 3, 4 and 5, and thread 0 replaces it at 4 hops, beyond its limit of 2.
            if (++parcel.hops > 2 + thread) {
                // The draw may still be under way here. The comparison below shows whether it kept
                // its objects although their names are gone.
                glDeleteTextures(1, &parcel.texture);
                glDeleteBuffers(1, &parcel.buffer);
                glDeleteProgram(parcel.program);
                parcel = NewParcel();
            }
            EXPECT_TRUE(PixelsAre({0, 0, kSize, kSize}, expected));
        }
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    }

    // Replaces whatever context the calling thread had and leaves it with none, so the tests call
    // it on helper threads. The pbuffer is kSize wide and high, which bounds what a body can
    // compare.
    template <class Body>
    void WithNewContext(const Body& body) {
        const EGLContext shared = NewContext(context);
        const EGLSurface pbuffer = NewPbuffer(kSize, kSize);
        MakeCurrent(shared, pbuffer);
        body();
        // Context and surface are still current here, so EGL puts off their end until
        // eglReleaseThread lets go of them.
        EXPECT_TRUE(eglDestroyContext(display, shared));
        EXPECT_TRUE(eglDestroySurface(display, pbuffer));
        EXPECT_TRUE(eglReleaseThread());
    }
};

TEST_F(SharingTest, FourThreadsUseEachOthersObjectsWhileAFifthComesAndGoes) {
    constexpr int kWorkers = 4;
    // Declared before the threads, as is the counter: the jthreads are joined first on the way out
    // and may use both until then.
    Mailbox mailboxes[kWorkers];
    std::atomic<int> working = kWorkers;
    std::vector<std::jthread> threads;
    for (int i = 0; i < kWorkers; ++i) {
        threads.emplace_back([&, i] {
            // Worker i reads its own mailbox and writes to the next one, and 3 wraps round to 0.
            // The index is captured by value because the loop goes on changing it.
            WithNewContext([&] { Work(i, mailboxes[i], mailboxes[(i + 1) % kWorkers]); });
            --working;
        });
    }
    threads.emplace_back([&] {
        // Contexts join and leave the group for as long as a worker is busy, so that the workers'
        // commands meet a group whose size changes.
        while (working) {
            WithNewContext([&] {
                Clear(kBlue);
                EXPECT_EQ(ReadPixel(0, 0), kBlue);
            });
        }
    });
}

// This thread's context stays current all the while, so that nothing but its own commands dirties its state.
TEST_F(SharingTest, AProgramInUseFollowsWhatAnotherThreadDoesToIt) {
    const GLuint program = UseFragmentShader(R"(
        uniform sampler2D image;
        uniform float blue;
        out vec4 o;
        void main() { o = texture(image, vec2(0)) + vec4(0, 0, blue, 0); })");
    // Unit 1 gets green and unit 0 red. Unit 0 is active again at the end, and the sampler reads
    // it by default.
    glActiveTexture(GL_TEXTURE1);
    NewTexture(1, 1, &kGreen);
    glActiveTexture(GL_TEXTURE0);
    NewTexture(1, 1, &kRed);
    // The first draw is finished and the second one is left unflushed while the other thread makes
    // its change. The temporary jthread is joined at the end of its statement, so the change is
    // complete on return.
    auto elsewhere = [&](auto change) {
        DrawQuad();
        glFinish();
        DrawQuad();
        std::jthread([&] { WithNewContext(change); });
    };

    elsewhere([&] {
        glProgramUniform1i(program, glGetUniformLocation(program, "image"), 1);
        glProgramUniform1f(program, glGetUniformLocation(program, "blue"), 1);
    });
    // Green from unit 1 plus a blue of 1 gives (0, 255, 255, 255). Had either uniform been missed,
    // red would show or blue would be lacking.
    glUseProgram(program);
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), {0, 255, 255, 255}));

    // The old shaders are gone after a link, so that even a draw without a new bind has to do without them.
    elsewhere([&] {
        // The new shader reads green from unit 1, and ggrg turns (0, 1, 0, 1) into (1, 1, 0, 1),
        // which is yellow.
        Relink(program, R"(
            layout(binding = 1) uniform sampler2D image;
            out vec4 o;
            void main() { o = texture(image, vec2(0)).ggrg; })");
    });
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kYellow));

    // Nor does anything keep the texture of a unit that the program doesn't read any more.
    std::barrier turn(2);
    const std::jthread other([&] {
        WithNewContext([&] {
            turn.arrive_and_wait();
            turn.arrive_and_wait();
            glProgramUniform1i(program, glGetUniformLocation(program, "image"), 0);
            turn.arrive_and_wait();
            turn.arrive_and_wait();
        });
    });
    turn.arrive_and_wait();
    DrawQuad();
    turn.arrive_and_wait();
    turn.arrive_and_wait();
    DrawQuad();
    // Unit 0 holds red, (1, 0, 0, 1), so ggrg gives (0, 0, 1, 0), with an alpha of 0. Yellow would
    // mean that the draw still read unit 1.
    EXPECT_TRUE(PixelsAre(Whole(), {0, 0, 255, 0}));
    turn.arrive_and_wait();
}

// What the application has invalidated counts again once another context has drawn it.
TEST_F(SharingTest, AnImageIsAttachedAgainToSeeWhatAnotherThreadHasDrawn) {
    const GLuint texture = NewTexture(kSize, kSize);
    NewFramebuffer(texture);
    Clear(kRed);
    glFinish();
    const GLenum color = GL_COLOR_ATTACHMENT0;
    // The contents are undefined from here on, so this context has no reason to load them until
    // another one has drawn.
    glInvalidateFramebuffer(GL_FRAMEBUFFER, 1, &color);
    const EGLContext other = NewContext(context);
    std::jthread([&] {
        MakeCurrent(other);
        NewFramebuffer(texture);
        Clear(kGreen);
        glFinish();
        eglReleaseThread();
    }).join();
    // Attaching the texture again is what entitles this context to see the other one's drawing.
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0);
    // Covers 16 of the 256 pixels. The other 240 have to be loaded with the green of the other
    // thread, which fails if the invalidation still counts.
    DrawRect({0, 0, 4, 4}, kGreen);
    EXPECT_TRUE(PixelsAre({0, 0, kSize, kSize}, kGreen));
}

// It keeps its own program as it was, and no other.
TEST_F(SharingTest, APausedTransformFeedbackHoldsUpNoLinkOfAnotherProgram) {
    const GLuint captured = BuildColorProgram(Stages::None);
    // Takes effect with the next link, hence the second one below.
    glTransformFeedbackVaryings(captured, 1, std::array{"gl_Position"}.data(), GL_INTERLEAVED_ATTRIBS);
    glLinkProgram(captured);
    glUseProgram(captured);
    NewIndexedBuffer(GL_TRANSFORM_FEEDBACK_BUFFER, 0, std::vector<GLuint>(64));
    glBeginTransformFeedback(GL_TRIANGLES);
    // The program can't be changed while transform feedback is active and not paused, so the pause
    // has to come before UseFragmentShader.
    glPauseTransformFeedback();
    const GLuint program = UseFragmentShader("out vec4 o; void main() { o = vec4(1, 0, 0, 1); }");
    DrawQuad();
    std::jthread([&] {
        WithNewContext([&] {
            // GL refuses this link, since the paused transform feedback still uses the program.
            // The error stays in the other context, and the link after it has to go through.
            glLinkProgram(captured);
            Relink(program, "out vec4 o; void main() { o = vec4(0, 1, 0, 1); }");
        });
    }).join();
    glUseProgram(program);
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
    glEndTransformFeedback();
}

// The others draw with the shaders of one link or another, never with a mixture. A link that fails changes
// nothing for them, and only who asks for the program by its name gets an error then.
TEST_F(SharingTest, AThreadLinksAProgramThatOthersDrawWithSetAndQuery) {
    // Fixed locations let the uniform commands below use 0 and 4 whichever of the links is in
    // force.
    const std::string declarations = R"(
        layout(location = 0) uniform float blue;
        layout(location = 4) uniform sampler2D image;
        out vec4 o;)";
    // The texture is multiplied by zero: it doesn't touch the colour but keeps the sampler active,
    // so that both versions have two uniforms. One version gives red and the other green, so r + g
    // is 255 for either, whatever blue is.
    const std::string red =
        declarations + "void main() { o = vec4(1, 0, blue, 1) + 0.0 * texture(image, vec2(0)); }";
    const std::string green =
        declarations + "void main() { o = 0.0 * texture(image, vec2(0)) + vec4(0, 1, blue, 1); }";
    // Its input has no counterpart in the vertex shader, so the failure comes at the link.
    const std::string broken = "in vec4 missing; out vec4 o; void main() { o = missing; }";
    const GLuint program = BuildProgram(kQuadVertexShader, red);
    // A pipeline takes only separable programs, and the flag counts from the next link on.
    glProgramParameteri(program, GL_PROGRAM_SEPARABLE, GL_TRUE);
    glLinkProgram(program);
    std::vector<uint8_t> binary(1 << 16);
    GLsizei length = 0;
    GLenum format = 0;
    // Holds the red version, which glProgramBinary puts back later without any shaders.
    glGetProgramBinary(program, GLsizei(binary.size()), &length, &format, binary.data());
    GLuint vertex;
    GLchar source[4096];
    // Room for one name yields the vertex shader, which Relink too expects in first place. Its
    // text is kept so that a thread can compile the same source over and over.
    glGetAttachedShaders(program, 1, nullptr, &vertex);
    glGetShaderSource(vertex, sizeof source, nullptr, source);

    for (const bool someFail : {false, true}) {
        // Five threads from start and this one: linking begins once all of them have their
        // contexts and have prepared.
        std::latch ready(6);
        std::atomic<bool> linking = true;
        std::vector<std::jthread> threads;
        auto start = [&](auto prepare, auto step) {
            // The closure owns copies of both callables, as it outlives the call of start. It is
            // mutable because one step counts its turns.
            threads.emplace_back([&, prepare, step]() mutable {
                WithNewContext([&] {
                    prepare();
                    ready.arrive_and_wait();
                    while (linking) step();
                    const GLenum error = glGetError();
                    // With failing links, glUseProgram may rightly meet a program that isn't
                    // linked, so errors are let pass in that run.
                    EXPECT_TRUE(someFail || error == GL_NO_ERROR) << error;
                });
            });
        };
        auto nothing = [] {};
        auto use = [&] { glUseProgram(program); };
        auto draw = [&] {
            DrawQuad();
            const Rgba color = ReadPixel(0, 0);
            EXPECT_EQ(color.r + color.g, 255) << color;
        };
        // Draws both before and after a new bind, as a link may come in between and the program in
        // use stays drawable.
        start(use, [&] { draw(), use(), draw(); });
        start(
            [&] {
                // No program is made current on this thread, since that would take precedence over
                // the pipeline.
                const GLuint pipeline = Gen(glGenProgramPipelines);
                glUseProgramStages(pipeline, GL_ALL_SHADER_BITS, program);
                glBindProgramPipeline(pipeline);
            },
            draw);
        start(use, [&] {
            // The same two uniforms are set through the current program and by the program's name.
            // The values don't matter to the colour check, which leaves out blue.
            glUniform1f(0, 1);
            glUniform1i(4, 1);
            glProgramUniform1f(program, 0, 0);
            glProgramUniform1i(program, 4, 2);
        });
        // What the next link goes by.
        start(nothing, [&, turn = 0]() mutable {
            const GLchar* const captured[] = {"gl_Position"};
            // Odd turns ask for gl_Position to be captured and even turns for nothing, so the
            // number passed is 1 or 0.
            glTransformFeedbackVaryings(program, ++turn % 2, captured, GL_INTERLEAVED_ATTRIBS);
            // The names match no attribute, so the link's result stays the same. The remainder
            // keeps them to 99 different ones, however long the thread runs.
            glBindAttribLocation(program, 1, ("unused" + std::to_string(turn % 99)).c_str());
            const GLchar* const strings[] = {source};
            glShaderSource(vertex, 1, strings, nullptr);
            glCompileShader(vertex);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));  // or the links would have to wait
        });
        start(nothing, [&] {
            GLint linked = GL_FALSE, uniforms = 0, size;
            GLenum type;
            GLchar text[64] = "";
            uint8_t bytes[1 << 16];
            glGetProgramiv(program, GL_LINK_STATUS, &linked);
            glGetProgramiv(program, GL_ACTIVE_UNIFORMS, &uniforms);
            glGetActiveAttrib(program, 0, sizeof text, nullptr, &size, &type, text);
            // Red and green give the same answers, so the three queries may fall on different
            // links and still agree.
            EXPECT_TRUE(someFail || (linked && uniforms == 2 && text == std::string("position")));
            glGetProgramInfoLog(program, sizeof text, nullptr, text);
            glGetProgramBinary(program, sizeof bytes, nullptr, &type, bytes);
            glGetShaderInfoLog(vertex, sizeof text, nullptr, text);
            glGetShaderSource(vertex, sizeof text, nullptr, text);
        });

        ready.arrive_and_wait();
        // Green, the red binary and red again, or the broken shader, come 8 times each. The binary
        // also shows that a program recovers from the failed link two steps before it.
        for (int i = 0; i < 24; ++i) {
            if (i % 3 == 0) Relink(program, green);
            if (i % 3 == 1) glProgramBinary(program, format, binary.data(), length);
            if (i % 3 == 2) Relink(program, someFail ? broken : red);
        }
        linking = false;
        // Joins the threads before the latch, the flag and the lambdas that they refer to go out
        // of scope.
        threads.clear();
        // The last of the 24 links has i = 23 and is the broken one in the second run, so the
        // program is left in a linked state.
        Relink(program, red);
    }
}

// The first upload gives the texture its memory, and the next one brings its levels together.
TEST_F(SharingTest, ThreadsUploadTheLayersOfOneTexture) {
    constexpr int kLayers = 4, kLevels = 5, kLargest = 64;
    const Rgba colors[kLayers] = {kRed, kGreen, kBlue, kWhite};
    for (int round = 0; round < 6; ++round) {
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D_ARRAY);
        for (int level = 0; level < kLevels; ++level) {
            // Defines the levels one by one and without data, with sides of 64, 32, 16, 8 and 4.
            // The first contents come from the threads.
            glTexImage3D(GL_TEXTURE_2D_ARRAY, level, GL_RGBA8, kLargest >> level, kLargest >> level, kLayers,
                         0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
        }
        glFinish();
        // Lets the first uploads start together, after the slow creation of contexts. A texture
        // has only one first upload, hence the new one in each round.
        std::latch start(kLayers);
        std::vector<std::jthread> threads;
        for (int layer = 0; layer < kLayers; ++layer) {
            threads.emplace_back([&, layer] {
                WithNewContext([&] {
                    // Large enough for level 0. The smaller levels read just the beginning, which
                    // works because all pixels are alike.
                    const std::vector<Rgba> pixels(kLargest * kLargest, colors[layer]);
                    glBindTexture(GL_TEXTURE_2D_ARRAY, texture);
                    start.arrive_and_wait();
                    for (int level = 0; level < kLevels; ++level) {
                        glTexSubImage3D(GL_TEXTURE_2D_ARRAY, level, 0, 0, layer, kLargest >> level,
                                        kLargest >> level, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
                    }
                    // Together with the join below, this makes the uploads complete before the
                    // main thread attaches the layers.
                    glFinish();
                });
            });
        }
        threads.clear();
        BindNewFramebuffer();
        for (int i = 0; i < kLayers * kLevels; ++i) {
            // Goes through the layers of a level before the next level: i = 7 is level 1, layer 3,
            // with a side of 32.
            const int level = i / kLayers, layer = i % kLayers, size = kLargest >> level;
            glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, level, layer);
            EXPECT_TRUE(PixelsAre({0, 0, size, size}, colors[layer])) << level << ", " << layer;
        }
    }
}

// The thread that updates hasn't flushed.
TEST_F(SharingTest, AnUpdateOfAPartLeavesTheRestToOtherThreads) {
    const std::vector<Rgba> blue(kSize * kSize, kBlue);
    const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
    glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, kSize, kSize);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kSize, kSize, GL_RGBA, GL_UNSIGNED_BYTE, blue.data());
    const GLuint buffer = NewBuffer(GL_COPY_READ_BUFFER, blue);
    NewBuffer(GL_COPY_WRITE_BUFFER, blue);
    UseFragmentShader("uniform sampler2D s; out vec4 c; void main() { c = texture(s, vec2(0)); }");
    NewContext(context);  // the group is shared at the updates
    // Leaves a draw that reads the texture pending when the update comes.
    DrawQuad();
    // Updates one column with the blue that is there already. The contents are thus the same
    // before and after, and what the other thread might miss is the rest of the texture.
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 1, kSize, GL_RGBA, GL_UNSIGNED_BYTE, blue.data());
    // The copy reads the four bytes that the next command overwrites, so that the update meets a
    // buffer still in use.
    glCopyBufferSubData(GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, 0, 0, 4);
    glBufferSubData(GL_COPY_READ_BUFFER, 0, 4, &kBlue);
    std::thread([&] {
        WithNewContext([&] {
            glBindBuffer(GL_COPY_READ_BUFFER, buffer);
            EXPECT_EQ(ReadBuffer<Rgba>(GL_COPY_READ_BUFFER, blue.size()), blue);
            NewFramebuffer(texture);
            // Leaves out column 0, which was updated without a fence, and compares the other 15.
            EXPECT_TRUE(PixelsAre({1, 0, kSize - 1, kSize}, kBlue));
        });
    }).join();
}

// The first store into the texture moves all layers, whatever the other threads are about to do with theirs.
TEST_F(SharingTest, EachThreadChangesALayerOfItsOwn) {
    constexpr int kThreads = 3, kLevels = 3, kLargest = 32;
    const unsigned seed = RandomSeed();
    // Changes one layer at random and repeats each change in images, the expected contents by
    // level. No other thread touches the layer, so no fence is needed, and a difference means that
    // a neighbour's work has spoilt it.
    const auto work = [&](GLuint texture, int layer, std::mt19937& random) {
        const GLuint painter = BuildColorProgram(Stages::None);
        const GLuint store = BuildProgram({{GL_COMPUTE_SHADER, R"(
            layout(local_size_x = 1) in;
            layout(binding = 0, rgba8) writeonly uniform highp image2D image;
            uniform ivec2 first;
            uniform vec4 color;
            void main() { imageStore(image, first + ivec2(gl_WorkGroupID.xy), color); })"}});
        // Draws into a picture of the thread's own show what the layer had by then.
        const GLuint sampler = UseFragmentShader(
            "uniform highp sampler2DArray images; uniform ivec4 place; out vec4 color;"
            "void main() { color = texelFetch(images, place.xyz, place.w); }");
        // One pixel for each cell. Its expected colours are in shown, fixed at the time of the
        // draw, so a later change of the layer that reached an earlier draw would be found.
        const GLuint picture = NewFramebuffer(NewTexture(kLargest, 1));
        std::vector<Rgba> shown(kLargest, kTransparent);
        Clear(kTransparent);
        std::vector<Rgba> images[kLevels];
        BindNewFramebuffer();
        glBindTexture(GL_TEXTURE_2D_ARRAY, texture);
        // Gives 0 to limit - 1, so the limit must be above 0.
        const auto below = [&](int limit) { return int(random() % unsigned(limit)); };
        const auto attach = [&](int level) {
            glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, level, layer);
            glViewport(0, 0, kLargest >> level, kLargest >> level);
        };
        const auto check = [&](int level) {
            attach(level);
            EXPECT_EQ(ReadPixels({0, 0, kLargest >> level, kLargest >> level}), images[level])
                << "layer " << layer << ", level " << level;
        };
        // New storage has undefined contents, so the levels are cleared before they can be
        // compared.
        for (int level = 0; level < kLevels; ++level) {
            images[level].resize(std::size_t(kLargest >> level) * (kLargest >> level), kBlack);
            attach(level);
            Clear(kBlack);
        }
        for (int step = 0; step < 40 && !HasFailure(); ++step) {
            const int level = below(kLevels), size = kLargest >> level;
            // The origin lies inside the level and the size fills at most what remains: with a
            // side of 8 and x = 5 the width is 1 to 3. No rectangle is empty.
            GlRect rect = {below(size), below(size), 0, 0};
            rect.width = 1 + below(size - rect.x);
            rect.height = 1 + below(size - rect.y);
            // The alpha stays at 255, because the store below writes an alpha of 1.
            const Rgba mixed = {uint8_t(below(256)), uint8_t(below(256)), uint8_t(below(256)), 255};
            const Rgba color = below(2) ? mixed : kWhite;
            // 0 to 3 change the layer, 4 compares a level, 5 flushes, and 6 to 8 draw into the
            // picture.
            const int way = below(9);
            if (way > 5) {
                const int cell = below(kLargest);
                GLint other = 0;
                // attach works on whatever framebuffer is bound, so the one for the layer has to
                // come back after the draw.
                glGetIntegerv(GL_FRAMEBUFFER_BINDING, &other);
                glBindFramebuffer(GL_FRAMEBUFFER, picture);
                glViewport(cell, 0, 1, 1);
                glUseProgram(sampler);
                glUniform4i(glGetUniformLocation(sampler, "place"), rect.x, rect.y, layer, level);
                DrawQuad();
                shown[cell] = images[level][rect.y * size + rect.x];
                glBindFramebuffer(GL_FRAMEBUFFER, GLuint(other));
                continue;
            }
            if (way == 0) {
                attach(level);
                DrawRect(painter, rect, color);
            } else if (way == 1) {
                attach(level);
                if (below(2)) {
                    rect = {0, 0, size, size};
                } else {
                    glEnable(GL_SCISSOR_TEST);
                }
                glScissor(rect.x, rect.y, rect.width, rect.height);
                Clear(color);
                glDisable(GL_SCISSOR_TEST);
            } else if (way == 2) {
                const std::vector<Rgba> pixels(std::size_t(rect.width) * rect.height, color);
                glTexSubImage3D(GL_TEXTURE_2D_ARRAY, level, rect.x, rect.y, layer, rect.width, rect.height, 1,
                                GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
            } else if (way == 3) {
                glUseProgram(store);
                glUniform2i(glGetUniformLocation(store, "first"), rect.x, rect.y);
                glUniform4f(glGetUniformLocation(store, "color"), color.r / 255.0f, color.g / 255.0f,
                            color.b / 255.0f, 1);
                // Binds a single layer and not the whole array, which is why the shader can
                // declare an image2D.
                glBindImageTexture(0, texture, level, GL_FALSE, layer, GL_WRITE_ONLY, GL_RGBA8);
                // With a local size of 1 there is one work group for each pixel of the rectangle.
                glDispatchCompute(GLuint(rect.width), GLuint(rect.height), 1);
                // Image stores aren't ordered with later commands by themselves. The draws,
                // uploads and reads that follow need the barrier to see them.
                glMemoryBarrier(GL_ALL_BARRIER_BITS);
            } else if (way == 4) {
                check(level);
                continue;
            } else {
                glFlush();
                continue;
            }
            // Reached only by the four ways that write. The others have left the step with
            // continue.
            for (int y = rect.y; y < rect.y + rect.height; ++y)
                std::fill_n(images[level].begin() + y * size + rect.x, rect.width, color);
        }
        glFinish();
        for (int level = 0; level < kLevels; ++level) check(level);
        glBindFramebuffer(GL_FRAMEBUFFER, picture);
        EXPECT_EQ(ReadPixels({0, 0, kLargest, 1}), shown) << "layer " << layer;
    };
    for (unsigned round = 0; round < 6 && !HasFailure(); ++round) {
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D_ARRAY);
        glTexStorage3D(GL_TEXTURE_2D_ARRAY, kLevels, GL_RGBA8, kLargest, kLargest, kThreads);
        std::latch start(kThreads);
        std::vector<std::jthread> threads;
        for (int layer = 0; layer < kThreads; ++layer) {
            threads.emplace_back([&, layer] {
                WithNewContext([&] {
                    // Rounds and layers get sequences of their own, and the same seed repeats
                    // them: a seed of 7 in round 2 for layer 1 gives 721.
                    std::mt19937 random(seed * 100 + round * 10 + unsigned(layer));
                    start.arrive_and_wait();
                    work(texture, layer, random);
                });
            });
        }
    }
}

// The buffer moves away from draws, as long as only one thread draws with it.
TEST_F(SharingTest, EachThreadChangesAPartOfABuffer) {
    constexpr int kThreads = 3, kColors = 64, kPart = kColors * sizeof(Rgba);
    const bool isShuffled = GTEST_FLAG_GET(shuffle);
    // Without shuffling the seed is fixed, so that a plain run takes the same steps each time.
    const unsigned seed = isShuffled ? unsigned(testing::UnitTest::GetInstance()->random_seed()) : 1;
    // Works on a part of 256 bytes that no other thread touches. colors follows the contents of
    // the part, and shown has what each pixel was drawn with at its time.
    const auto work = [&](GLuint buffer, int part, bool draws, std::mt19937& random) {
        const auto below = [&](int limit) { return int(random() % unsigned(limit)); };
        const GLintptr start = part * kPart;
        std::vector<Rgba> colors(kColors, kTransparent), shown = colors;
        NewFramebuffer(NewTexture(kColors, 1, shown.data()));
        glUseProgram(BuildProgram(
            "layout(location = 0) in vec4 position; layout(location = 1) in vec4 tint; out vec4 passed;"
            "void main() { gl_Position = position; passed = tint; }",
            "in vec4 passed; out vec4 color; void main() { color = passed; }"));
        // The tint advances by instance and not by vertex, so all corners of the quad take the one
        // colour at the pointer's offset.
        glVertexAttribDivisor(1, 1);
        glEnableVertexAttribArray(1);
        NewBuffer(GL_COPY_WRITE_BUFFER, colors);
        glBindBuffer(GL_ARRAY_BUFFER, buffer);
        for (int step = 0; step < 200; ++step) {
            const int first = below(kColors), count = 1 + below(kColors - first), way = below(8);
            const GLintptr offset = first * GLintptr(sizeof(Rgba)), size = count * GLintptr(sizeof(Rgba));
            if (way == 0) {
                glFlush();
            } else if (way < 4) {
                const Rgba color = {uint8_t(below(256)), uint8_t(below(256)), uint8_t(below(256)), 255};
                std::fill_n(colors.begin() + first, count, color);
                // Way 1 writes to the thread's own buffer and copies from there into the shared
                // one. Ways 2 and 3 write to the shared buffer directly, where the offset of the
                // part is added.
                const GLenum target = way == 1 ? GL_COPY_WRITE_BUFFER : GL_ARRAY_BUFFER;
                glBufferSubData(target, way == 1 ? offset : start + offset, size, &colors[first]);
                if (way == 1) glCopyBufferSubData(target, GL_ARRAY_BUFFER, offset, start + offset, size);
            } else if (draws) {
                const int cell = below(kColors);
                glVertexAttribPointer(1, 4, GL_UNSIGNED_BYTE, GL_TRUE, 0,
                                      reinterpret_cast<void*>(start + offset));
                glViewport(cell, 0, 1, 1);
                DrawQuad();
                // Later updates of the same bytes must not reach this draw, so the colour is noted
                // now.
                shown[cell] = colors[first];
            }
        }
        EXPECT_EQ(ReadPixels({0, 0, kColors, 1}), shown) << "part " << part;
        glCopyBufferSubData(GL_ARRAY_BUFFER, GL_COPY_WRITE_BUFFER, start, 0, kPart);
        EXPECT_EQ(ReadBuffer<Rgba>(GL_COPY_WRITE_BUFFER, kColors), colors) << "part " << part;
    };
    for (int round = 0; round < 12 && !HasFailure(); ++round) {
        // The buffer starts out zeroed, in line with the colours that the threads begin with.
        const GLuint buffer = NewBuffer(GL_ARRAY_BUFFER, std::vector<Rgba>(kThreads * kColors));
        glFinish();
        std::latch start(kThreads);
        std::vector<std::jthread> threads;
        for (int part = 0; part < kThreads; ++part) {
            threads.emplace_back([&, part] {
                WithNewContext([&] {
                    std::mt19937 random(seed * 100 + unsigned(round * 10 + part));
                    start.arrive_and_wait();
                    // One part draws in round 0, two in round 1 and all three in round 2, and then
                    // it begins again. The threads that don't draw only update.
                    work(buffer, part, part < 1 + round % kThreads, random);
                });
            });
        }
    }
}

// Shows the depth range as a colour. The default of 0 to 1 gives (0, 1, 1), and a range of 1 to 1
// in the other context gives (1, 1, 0) there without changing this one. Then 1 to 0 has a
// difference of -1, which is clamped to 0, and leaves red.
TEST_F(SharingTest, EachThreadDrawsWithItsOwnDepthRange) {
    const GLuint program = UseFragmentShader(R"(
        out vec4 o;
        void main() { o = vec4(gl_DepthRange.near, gl_DepthRange.far, gl_DepthRange.diff, 1); })");
    DrawQuad();
    std::jthread([&] {
        WithNewContext([&] {
            glUseProgram(program);
            glDepthRangef(1, 1);
            DrawQuad();
            EXPECT_TRUE(PixelsAre({0, 0, kSize, kSize}, kYellow));
        });
    });
    glFinish();
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), {0, 255, 255, 255}));
    DrawQuad();
    glDepthRangef(1, 0);
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kRed));
}

// Two contexts ask for the status of the same fresh link, released together by a latch, and both
// have to learn that it succeeded. The latch is passed after the other context exists, so that its
// creation doesn't pull the questions apart.
TEST_F(SharingTest, ThreadsAskAtOnceHowAnOpenLinkEnded) {
    Restart({.settings = {{"deferredCompileStatus", 1}}});
    const GLuint program = BuildSumProgram();
    for (int round = 0; round < 4; ++round) {
        glLinkProgram(program);
        std::latch start(2);
        auto ask = [&] {
            GLint linked = GL_FALSE;
            start.arrive_and_wait();
            glGetProgramiv(program, GL_LINK_STATUS, &linked);
            EXPECT_TRUE(linked);
        };
        const std::jthread other([&] { WithNewContext(ask); });
        ask();
    }
}

// No check settles the link in front of these commands. A draw that did so while it references its memory
// would lose its shaders halfway, and might lock the names under the group's mutex.
TEST_F(SharingTest, AnotherThreadsOpenLinkShowsAtTheNextBindAndNotInsideADraw) {
    // A cached binary would end the link at once.
    Restart({.noError = true, .settings = {{"deferredCompileStatus", 1}, {"programBlobCache", 0}}});
    const GLuint program = UseFragmentShader(R"(
        uniform sampler2D image;
        out vec4 o;
        void main() { o = texture(image, vec2(0)); })");
    NewTexture(1, 1, &kGreen);
    DrawQuad();
    glFinish();
    std::jthread([&] {
        WithNewContext([&] { Relink(program, "out vec4 o; void main() { o = vec4(0, 0, 1, 1); }"); });
    });
    // The red texture tells the two programs apart: the old one shows the new red at the next
    // draw, while the relinked one gives blue whatever is bound.
    NewTexture(1, 1, &kRed);
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kRed));
    glUseProgram(program);
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kBlue));
}

// No check looks at the framebuffer in front of these commands, and the old storage is freed.
TEST_F(SharingTest, CommandsFollowAnAttachmentThatAnotherContextHasRedefined) {
    // One of these is the first command after the texture got its new storage, so each must notice
    // the change without help from a command before it.
    const std::function<void()> commands[] = {
        [] { DrawQuad(); },
        [] { Clear(kBlue); },
        [] { QueryAround(GL_ANY_SAMPLES_PASSED, [] {}); },
        [] { EXPECT_EQ(Integer(GL_SAMPLES), 0); },
        [] { glStartTilingTOVN(0, 0, 64, 64, 0), glEndTilingTOVN(0); },
    };
    for (const auto& command : commands) {
        Restart({.noError = true});
        UseFragmentShader("out vec4 o; void main() { o = vec4(0, 1, 0, 1); }");
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
        // Smaller than the final storage and not immutable, so that glTexStorage2D can still
        // redefine it.
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 8, 8, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
        NewFramebuffer(texture);
        Clear(kRed);

        MakeCurrent(NewContext(context));
        glBindTexture(GL_TEXTURE_2D, texture);
        glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, setup.width, setup.height);
        // The framebuffer isn't touched on return: it still has the texture attached, now with
        // another size and other memory.
        MakeCurrent(context, surface);
        command();
        DrawQuad();
        EXPECT_TRUE(PixelsAre(Whole(), kGreen)) << "command " << &command - commands;
    }
}

// No check takes the new link in front of these commands, which ask the program before they validate their
// state.
TEST_F(SharingTest, CommandsAskAProgramAsAnotherContextHasLinkedIt) {
    const std::string result = "buffer Result { uint result; };";
    // A point of size 64 in the middle covers the whole target of 16 by 16, and the id carries the
    // number of the vertex.
    const Source vertex = {GL_VERTEX_SHADER, R"(
        flat out uint id;
        void main() { id = uint(gl_VertexID); gl_Position = vec4(0, 0, 0, 1); gl_PointSize = 64.0; })"};
    const struct {
        std::vector<Source> shaders;
        std::function<void()> command;
        GLenum target = GL_SHADER_STORAGE_BUFFER;  // of the buffer that receives a 5
    } cases[] = {
        {{vertex, {GL_FRAGMENT_SHADER, "flat in uint id;" + result + "void main() { result = id; }"}},
         [] {
             // One vertex, one instance, first vertex 5: gl_VertexID is 5, and so is the result.
             // The GPU copies the arguments, so they have to be in place before the draw reads
             // them.
             NewBuffer(GL_COPY_READ_BUFFER, std::vector<GLuint>{1, 1, 5, 0});
             NewBuffer(GL_DRAW_INDIRECT_BUFFER, std::vector<GLuint>(4));
             glCopyBufferSubData(GL_COPY_READ_BUFFER, GL_DRAW_INDIRECT_BUFFER, 0, 0, 16);
             glDrawArraysIndirect(GL_POINTS, nullptr);
         }},
        {{{GL_COMPUTE_SHADER, "layout(local_size_x = 1) in; uniform sampler2D drawn;" + result +
                                  "void main() { result = uint(5.0 * texelFetch(drawn, ivec2(0), 0).r); }"}},
         [] { glDispatchCompute(1, 1, 1); }},
        {{vertex, {GL_FRAGMENT_SHADER, "void main() {}"}},
         [] {
             glBeginTransformFeedback(GL_POINTS);
             glDrawArrays(GL_POINTS, 5, 1);
             glEndTransformFeedback();
         },
         GL_TRANSFORM_FEEDBACK_BUFFER},
    };
    for (const auto& c : cases) {
        Restart({.noError = true});
        const std::vector<Rgba> black(kSize * kSize, kBlack);
        const GLuint texture = NewTexture(kSize, kSize, black.data());
        BindNewFramebuffer();
        glFramebufferTexture2DMultisampleEXT(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0,
                                             4);
        // Behind a dispatch the pass goes on without bins, so that the next one can stand among its draws.
        glUseProgram(BuildProgram({{GL_COMPUTE_SHADER, "layout(local_size_x = 1) in; void main() {}"}}));
        glDispatchCompute(1, 1, 1);
        const GLuint program = BuildColorProgram(Stages::None);
        DrawRect(program, {0, 0, kSize, kSize}, kRed);
        std::jthread([&] {
            WithNewContext([&] {
                GLuint old[2];
                glGetAttachedShaders(program, 2, nullptr, old);
                // The new shaders may be of quite other stages, such as a compute shader alone, so
                // both old ones go first.
                for (const GLuint shader : old) glDetachShader(program, shader);
                for (const auto& [stage, text] : c.shaders)
                    glAttachShader(program, CompileShader(stage, text));
                if (c.target == GL_TRANSFORM_FEEDBACK_BUFFER)
                    glTransformFeedbackVaryings(program, 1, std::array{"id"}.data(), GL_INTERLEAVED_ATTRIBS);
                glLinkProgram(program);
            });
        }).join();
        // Starts at 0, so that a 5 can come only from the newly linked program. For the compute
        // shader it also proves that the red rectangle was drawn before: 5 times a red of 1.0,
        // where the black beneath would give 0.
        NewIndexedBuffer(c.target, 0, {0});
        c.command();
        EXPECT_EQ(ReadBuffer<GLuint>(c.target, 1)[0], 5u) << "command " << &c - cases;
    }
}

// Checks that a pipeline takes up a link that nobody has asked about, first when it is bound, then
// when glUseProgram(0) uncovers it. In the last part glUniform1f has no current program and so
// goes to the pipeline's active one. The link before it has reset the uniform, so red shows that
// the value arrived in the new link.
TEST_F(SharingTest, AnOpenLinkShowsWhenItsPipelineComesIntoUse) {
    Restart({.noError = true, .settings = {{"deferredCompileStatus", 1}}});
    const GLuint other = UseFragmentShader("out vec4 o; void main() { o = vec4(1); }");
    const GLuint program = UseFragmentShader("out vec4 o; void main() { o = vec4(1, 0, 0, 1); }");
    glProgramParameteri(program, GL_PROGRAM_SEPARABLE, GL_TRUE);
    glLinkProgram(program);
    const GLuint pipeline = Gen(glGenProgramPipelines);
    glUseProgramStages(pipeline, GL_ALL_SHADER_BITS, program);
    glUseProgram(0);

    Relink(program, "out vec4 o; void main() { o = vec4(0, 1, 0, 1); }");
    glBindProgramPipeline(pipeline);
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));

    glUseProgram(other);
    DrawQuad();
    Relink(program, "out vec4 o; void main() { o = vec4(0, 0, 1, 1); }");
    glUseProgram(0);
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kBlue));

    // A program that no stage has gets its uniforms through the pipeline all the same.
    Relink(other, "uniform float red; out vec4 o; void main() { o = vec4(red, 0, 0, 1); }");
    glActiveShaderProgram(pipeline, other);
    glLinkProgram(other);
    glUniform1f(0, 1);
    glUseProgram(other);
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kRed));
}

// As when the callback takes the lock of a logger that the other thread holds.
TEST_F(SharingTest, ACallbackMayWaitForAThreadThatUsesTheSameObjects) {
    const GLuint program = BuildSumProgram();
    const GLuint texture = NewTexture(kSize, kSize, nullptr, GL_RGB8);
    const GLuint other = NewTexture(kSize, kSize);
    MakeCurrent(NewContext(context));  // so that the locks are real ones
    MakeCurrent(context, surface);
    std::counting_semaphore<> finished(0);
    std::vector<std::jthread> threads;
    // Runs inside a GL command of the main thread and waits there for a thread that uses the same
    // objects. If the command still held a lock that the other needs, neither would go on, and the
    // time limit turns that into a failure.
    const std::function<void(const GLchar*)> log = [&](const GLchar* text) {
        threads.emplace_back([&] {
            WithNewContext([&] {
                glUseProgram(program);
                glBindTexture(GL_TEXTURE_2D, texture);
                DrawQuad();
                BuildSumProgram();
            });
            finished.release();
        });
        EXPECT_TRUE(finished.try_acquire_for(std::chrono::minutes(2))) << text;
    };
    glEnable(GL_DEBUG_OUTPUT);
    // The callback has to be a plain function, so the lambda captures nothing and gets the real
    // one through the user parameter.
    glDebugMessageCallback(
        [](GLenum, GLenum, GLuint, GLenum, GLsizei, const GLchar* text, const void* parameter) {
            (*static_cast<const std::function<void(const GLchar*)>*>(parameter))(text);
        },
        &log);

    // Each call has to cause at least one message. Most do so by an error, such as names that
    // don't exist or a copy that reads from x = 9 over 8 texels, one beyond a width of 16.
    const std::function<void()> calls[] = {
        [&] {
            glCopyImageSubData(texture, GL_TEXTURE_2D, 0, 0, 0, 0, other, GL_TEXTURE_2D, 1, 0, 0, 0, 1, 1, 1);
        },
        [&] {
            glCopyImageSubData(texture, GL_TEXTURE_2D, 0, 9, 0, 0, other, GL_TEXTURE_2D, 0, 0, 0, 0, 8, 1, 1);
        },
        [&] { glAttachShader(program, program); },
        [&] { glDetachShader(program, texture + 1000); },
        [&] { glLinkProgram(program + 1000); },
        [&] { glBindTexture(GL_TEXTURE_3D, texture); },
        [&] { glDeleteTextures(-1, &texture); },
        // Packs the levels for the first draw.
        [&] {
            glBindTexture(GL_TEXTURE_2D, other);
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_NEAREST);
            // Runs while 16 >> level isn't 0, which makes levels of 16, 8, 4, 2 and 1, a complete
            // chain as the mipmap filter demands.
            for (int level = 0; 16 >> level; ++level)
                glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, 16 >> level, 16 >> level, 0, GL_RGBA,
                             GL_UNSIGNED_BYTE, nullptr);
            glUseProgram(program);
            DrawQuad();
        },
    };
    for (const auto& call : calls) {
        // Joins the thread of the call before and empties the list, so that a filled list proves
        // that this call has reached the callback.
        threads.clear();
        call();
        EXPECT_FALSE(threads.empty()) << "call " << &call - calls;
    }
    // Comes before log and the objects it refers to go away. The loop then takes the errors that
    // the calls raised on purpose.
    glDebugMessageCallback(nullptr, nullptr);
    while (glGetError() != GL_NO_ERROR) {
    }
}

// While a context is alone, what it locks keeps nobody out, and a thread that comes would wait for it in
// vain.
TEST_F(SharingTest, ACallbackOfALoneContextMayWaitForOneThatJoins) {
    // Stays at -1 if the callback doesn't run, which the check for 0 or more would show.
    long sleeps = -1;
    // Counts on the joining thread itself, so the sleeps are those spent on making, using up and
    // ending its context.
    std::function<void()> join = [&] {
        const long before = SleepsOfThread();
        WithNewContext([] {});
        sleeps = SleepsOfThread() - before;
    };
    glEnable(GL_DEBUG_OUTPUT);
    glDebugMessageCallback(
        [](GLenum, GLenum, GLuint, GLenum, GLsizei, const GLchar*, const void* parameter) {
            // The join holds the GL command up until the other context has come and gone. It also
            // makes the plain write to sleeps visible to this thread.
            std::thread(*static_cast<const std::function<void()>*>(parameter)).join();
        },
        &join);
    // No such names exist, so the error brings the message. No second context may be made before
    // this, or the context wouldn't be alone.
    glAttachShader(1000, 1000);
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_VALUE));
    EXPECT_GE(sleeps, 0);
    // A thread that waited in vain for a lock, sleeping between its attempts, would go far beyond
    // this number.
    EXPECT_LT(sleeps, 1000);
    glDebugMessageCallback(nullptr, nullptr);
}

}  // namespace
