/*
 * Makes the allocations behind a GL call fail one after another and checks what is left of the
 * texture, buffer, renderbuffer or program that the call was to change. Four tests hand
 * FailEachAllocation a way to build the object, a command and a check; it builds the object anew
 * for each count and goes on until the command runs through without a failure. The other two have
 * loops of their own: one redefines a level while rendering to the same texture is held up, the
 * other keeps a single program in use through all its rounds.
 */
#include <sys/mman.h>
#include <unistd.h>

#include "tests/driver/storage/storagetest.h"
#include "tests/harness/allocations.h"
#include "tests/harness/gates.h"

// Each allocation of a command that replaces storage fails in turn. Either the command gets by without it, or
// it reports the error and the object is as it was.

namespace {

constexpr GLenum k2D = GL_TEXTURE_2D, kBuffer = GL_COPY_READ_BUFFER;

class ShortMemoryTest : public StorageTest {
protected:
    struct Command {
        const char* name;
        std::function<void()> call;
    };

    // Counts n up until the command no longer reaches it. With two heap allocations it runs three
    // times: n = 1 and n = 2 fail, n = 3 is left over, so fail(0) returns false and the GPU's
    // allocations have their turn. A round that ends without a GL error isn't checked further, but
    // over both kinds at least one has to report an error, or expectUnchanged would never have
    // run. The first failed expectation ends the loops.
    void FailEachAllocation(const std::function<void()>& prepare, const Command& command,
                            const std::function<void()>& expectUnchanged) {
        unsigned errors = 0;
        for (const auto fail : {FailHeapAllocation, pvntest::FailAllocation}) {
            for (unsigned n = 1; !HasFailure(); ++n) {
                SCOPED_TRACE(testing::Message() << command.name << ", allocation " << n << " of the "
                                                << (fail == FailHeapAllocation ? "heap" : "GPU"));
                prepare();
                // Waits for the work that prepare() has started, so that it is over before the
                // count begins.
                glFinish();
                fail(n);
                command.call();
                // Disarms the failure before the checks, which may need memory themselves, and
                // tells whether the n-th allocation was reached.
                const bool failed = fail(0);
                const GLenum error = glGetError();
                if (error != GL_NO_ERROR) {
                    ++errors;
                    EXPECT_EQ(error, GLenum(GL_OUT_OF_MEMORY));
                    expectUnchanged();
                }
                if (!failed) break;
            }
        }
        EXPECT_TRUE(errors > 0 || HasFailure()) << command.name;
    }

    // The file starts out empty, so it needs its length before the import. 64 KiB hold what the
    // tests place there: three RGBA8 levels from 32x32 down take 4096 + 1024 + 256 bytes before
    // any alignment. A successful import hands the descriptor over to GL, hence no close() here.
    static GLuint NewMemoryObject() {
        constexpr int kSize = 1 << 16;
        const int fd = memfd_create("exported", 0);
        EXPECT_EQ(ftruncate(fd, kSize), 0);
        const GLuint memory = Gen(glCreateMemoryObjectsEXT);
        glImportMemoryFdEXT(memory, kSize, GL_HANDLE_TYPE_OPAQUE_FD_EXT, fd);
        return memory;
    }

    // 16 bytes a pixel, enough for 32x32 pixels of four floats, the largest upload here. The RGBA8
    // upload reads just the first 4096 bytes.
    const Bytes data = RandomBytes(32 * 32 * 16);
};

TEST_F(ShortMemoryTest, ATextureKeepsItsLevelsAndStaysMutable) {
    const GLuint memory = NewMemoryObject();
    const std::vector<Rgba> first = RandomPixels(2 * 2), second = RandomPixels(1);
    // Its source has the pixels of `first`, as has level 0 of the packed chain, so one check of
    // level 0 does for both starting points.
    const EGLImageKHR image =
        eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                          EGLClientBuffer(uintptr_t(NewTexture(2, 2, first.data()))), nullptr);
    const Command commands[] = {
        {"storage", [] { glTexStorage2D(k2D, 3, GL_RGBA8, 32, 32); }},
        {"import", [&] { glTexStorageMem2DEXT(k2D, 3, GL_RGBA8, 32, 32, memory, 0); }},
        {"level", [&] { glTexImage2D(k2D, 0, GL_RGBA8, 32, 32, 0, GL_RGBA, GL_UNSIGNED_BYTE, data.data()); }},
        {"conversion", [&] { glTexImage2D(k2D, 0, GL_RGBA16F, 32, 32, 0, GL_RGBA, GL_FLOAT, data.data()); }},
        {"copy", [] { glCopyTexImage2D(k2D, 0, GL_RGBA8, 0, 0, 32, 32, 0); }},
        {"EGL image", [&] { glEGLImageTargetTexture2DOES(k2D, image); }},
    };
    for (const bool fromImage : {false, true}) {
        SCOPED_TRACE(fromImage ? "an EGL image" : "a packed chain");
        // Each round needs a new texture: once glTexStorage2D has succeeded, the old one is
        // immutable and its levels can't be defined again.
        const auto prepare = [&] {
            // The image brings a single level, with which a mipmap filter could leave the texture
            // incomplete.
            NewEmptyTexture(k2D, fromImage ? GL_NEAREST : GL_NEAREST_MIPMAP_NEAREST);
            if (fromImage) return glEGLImageTargetTexture2DOES(k2D, image);
            glTexImage2D(k2D, 0, GL_RGBA8, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, first.data());
            glTexImage2D(k2D, 1, GL_RGBA8, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, second.data());
            // Draws with the texture once, so that the command meets levels that have already been
            // in use.
            Sampled(1, 1);
        };
        // The storage commands make a texture immutable when they succeed. One that failed halfway
        // could leave that flag behind even with all pixels intact, so it is checked as well.
        const auto expectUnchanged = [&] {
            GLint immutable = -1;
            glGetTexParameteriv(k2D, GL_TEXTURE_IMMUTABLE_FORMAT, &immutable);
            EXPECT_EQ(immutable, GL_FALSE);
            EXPECT_TRUE(Same(Sampled(2, 2), first));
            EXPECT_TRUE(fromImage || Same(Sampled(1, 1, 1), second));
        };
        for (const Command& command : commands) FailEachAllocation(prepare, command, expectUnchanged);
    }
}

// A window's buffer is late, and with it what one context renders to a texture. To keep that together with a
// level that gets another size meanwhile, the driver needs contexts of its own.
TEST_F(ShortMemoryTest, NoLevelIsLostBesideRenderingThatIsLate) {
    constexpr bool kEmulated = sizeof(void*) == 4;  // the ARM build has time for a sample only
    constexpr int kSide = 64;
    // Has to be set before failsOnce() calls RestartWith(), which comes first in each round.
    setup = {.width = kSide, .height = kSide, .window = true};
    const std::vector<Rgba> red(kSide * kSide, kRed), blue(kSide * kSide, kBlue);
    const auto define = [](int level, int size, const std::vector<Rgba>& pixels) {
        glTexImage2D(k2D, level, GL_RGBA, size, size, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
    };
    // Narrows the texture to one level. After the redefinition level 0 has 64 pixels a side but
    // level 1 only 16 instead of 32, so the chain as a whole is incomplete and couldn't be
    // sampled.
    const auto sampled = [&](int level) {
        for (const GLenum limit : {GL_TEXTURE_BASE_LEVEL, GL_TEXTURE_MAX_LEVEL})
            glTexParameteri(k2D, limit, level);
        return Sampled(1, 1)[0];
    };
    const std::function<bool(unsigned)> failures[] = {FailHeapAllocation, pvntest::FailAllocation,
                                                      pvntest::FailRequest,
                                                      [](unsigned n) { return pvntest::FailSubmission(n); }};
    // Runs one round from a fresh start and returns whether the n-th operation of that kind was
    // reached. Level 0 is rendered green behind a window buffer that is held up, then level 1 gets
    // another size, either from the rendering context or from the one that shares its textures.
    // Afterwards both contexts must find level 0 green and level 2 red; level 1 is blue, or still
    // red if the call reported an error.
    const auto failsOnce = [&](bool byWriter, const auto& fail, unsigned n) {
        RestartWith({});
        Gates gates;
        const EGLContext other = NewContext(context);
        const EGLSurface pbuffer = NewPbuffer(kSide, kSide);
        const GLuint texture = NewEmptyTexture(k2D, GL_NEAREST_MIPMAP_NEAREST);
        // Seven levels, from 64 pixels a side down to 1; 64 >> 7 is 0 and ends the loop.
        for (int level = 0; kSide >> level; ++level) define(level, kSide >> level, red);
        Sampled(1, 1);
        Swap();
        glFinish();
        gates.AddWindowBuffer(kWindow);
        // Goes to the window first, so that the green rendering below comes after it in the same
        // context and is late with it.
        Clear(kBlack);
        NewFramebuffer(texture);
        Clear(kGreen);
        glFlush();

        if (!byWriter) MakeCurrent(other, pbuffer);
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        glBindTexture(k2D, texture);
        bool hasFailed = false;
        GLenum error = GL_NO_ERROR;
        {
            const GateKeeper keeper(gates);
            fail(n);
            define(1, 16, blue);
            hasFailed = fail(0);
            // Errors belong to a context, so this one is fetched before the readers change it.
            error = glGetError();
        }
        for (const EGLContext reader : {other, context}) {
            MakeCurrent(reader, reader == context ? surface : pbuffer);
            glFinish();
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            // What another context has changed in a texture is sure to be seen only after it is
            // bound again.
            glBindTexture(k2D, texture);
            EXPECT_EQ(sampled(0), kGreen);
            EXPECT_EQ(sampled(1), error ? kRed : kBlue) << "error " << error;
            EXPECT_EQ(sampled(2), kRed);
            EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        }
        return hasFailed;
    };
    for (const bool byWriter : {false, true}) {
        // Must stay a reference: the address of `fail` gives its place in the array, both for the
        // step and for the trace.
        for (const auto& fail : failures) {
            // A context takes hundreds of allocations.
            const unsigned step = (&fail == failures ? 17 : 1) * (kEmulated ? 7 : 1);
            for (unsigned n = 1; !HasFailure(); n += step) {
                SCOPED_TRACE(testing::Message() << (byWriter ? "by the writer" : "by the other") << ", kind "
                                                << &fail - failures << ", " << n);
                if (!failsOnce(byWriter, fail, n)) break;
            }
        }
    }
}

// The smaller levels, which were to be overwritten, may have lost their contents.
TEST_F(ShortMemoryTest, MipmapsLeaveTheBaseLevelAndCanBeMadeAgain) {
    const std::vector<Rgba> base(4 * 4, kGreen);
    const auto prepare = [&] {
        NewEmptyTexture(k2D);
        glTexImage2D(k2D, 0, GL_RGBA8, 4, 4, 0, GL_RGBA, GL_UNSIGNED_BYTE, base.data());
        // Below a 4x4 base this level should be 2x2. The wrong size makes glGenerateMipmap replace
        // it, and red shows if it was left as it was.
        glTexImage2D(k2D, 1, GL_RGBA8, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &kRed);
        Sampled(1, 1);
    };
    FailEachAllocation(prepare, {"mipmaps", [] { glGenerateMipmap(k2D); }}, [&] {
        EXPECT_TRUE(Same(Sampled(4, 4), base));
        glGenerateMipmap(k2D);
        // Set only now that the chain is whole: with this filter the 4x4 and 1x1 levels from
        // before would be incomplete. Level 2 is the 1x1 end of the new chain.
        glTexParameteri(k2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_NEAREST);
        EXPECT_EQ(Sampled(1, 1, 2)[0], kGreen);
    });
}

TEST_F(ShortMemoryTest, ABufferKeepsItsStore) {
    const GLuint memory = NewMemoryObject();
    int fd;
    glCreateSharedBufferTOVN(4096, GL_UNCACHED_TOVN, 1, &fd);
    const Command commands[] = {
        {"data", [&] { glBufferData(kBuffer, GLsizeiptr(data.size()), data.data(), GL_STATIC_DRAW); }},
        {"storage", [&] { glBufferStorageEXT(kBuffer, GLsizeiptr(data.size()), data.data(), 0); }},
        {"import", [&] { glBufferStorageMemEXT(kBuffer, 4096, memory, 0); }},
        {"shared", [&] { glBindSharedBufferTOVN(kBuffer, 4096, fd); }},
    };
    const Bytes old = RandomBytes(100);
    for (const Command& command : commands) {
        FailEachAllocation([&] { NewBuffer(kBuffer, old); }, command,
                           [&] {
                               // Comes before glBufferData, which throws the contents away. That
                               // call succeeds only on a mutable buffer, so it shows that a failed
                               // storage command hasn't made this one immutable.
                               EXPECT_TRUE(Same(Contents(kBuffer), old));
                               EXPECT_EQ(BufferParameter(kBuffer, GL_BUFFER_USAGE), GL_DYNAMIC_DRAW);
                               EXPECT_GL_ERROR(glBufferData(kBuffer, 4, nullptr, GL_STATIC_DRAW),
                                               GL_NO_ERROR);
                           });
    }
    glDestroySharedBufferTOVN(fd);
}

TEST_F(ShortMemoryTest, ARenderbufferKeepsItsImage) {
    const EGLImageKHR image = eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                                                EGLClientBuffer(uintptr_t(NewTexture(2, 2))), nullptr);
    // Leaves the framebuffer bound, so the check reads through the attachment and would notice an
    // image that was swapped or lost.
    const auto prepare = [] {
        BindNewFramebuffer();
        Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, 4, 4);
        Clear(kGreen);
    };
    const Command commands[] = {
        {"storage", [] { glRenderbufferStorage(GL_RENDERBUFFER, GL_RGB565, 32, 32); }},
        {"EGL image", [&] { glEGLImageTargetRenderbufferStorageOES(GL_RENDERBUFFER, image); }},
    };
    for (const Command& command : commands) {
        FailEachAllocation(prepare, command, [] { EXPECT_TRUE(PixelsAre({0, 0, 4, 4}, kGreen)); });
    }
}

// Every round dispatches once before the link and once after it, whether the link worked or not.
// The counter is never reset, so after round 3 it has to be 6; a lost dispatch shows at once.
TEST_F(ShortMemoryTest, AProgramInUseRunsOnAfterALinkThatFailed) {
    // Only a context without checks dispatches such a program. Shaders come from the kernel, not from a pool.
    setup.noError = true;
    RestartWith({{"generalPoolMaxSize", 0}});
    const GLuint program = BuildProgram({{GL_COMPUTE_SHADER, R"(#version 310 es
        layout(local_size_x = 1) in;
        layout(std430, binding = 0) buffer Counter { uint count; };
        void main() { ++count; })"}});
    glUseProgram(program);
    NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 0, {0});
    for (GLuint n = 1; !HasFailure(); ++n) {
        // The recorded dispatch keeps the old shader's address taken until the link is over.
        glDispatchCompute(1, 1, 1);
        FailHeapAllocation(n);
        glLinkProgram(program);
        const bool failed = FailHeapAllocation(0);
        (void)glGetError();
        // ++count isn't atomic. Without the wait the two dispatches could overlap, read the same
        // value and count once.
        glFinish();

        glDispatchCompute(1, 1, 1);
        glMemoryBarrier(GL_ALL_BARRIER_BITS);
        EXPECT_EQ(ReadBuffer<GLuint>(GL_SHADER_STORAGE_BUFFER, 1)[0], 2 * n) << "allocation " << n;
        if (!failed) break;
    }
}

}  // namespace
