/*
 * Checks that GL objects lent to OpenCL through the driver's acquire and release entry points
 * share one piece of memory with GL. The tests take a buffer, texture or renderbuffer with a
 * gl_create_from call, then compare the bytes behind hostptr with what GL samples, copies or reads
 * back, in both directions. Giving an object back goes by its GL name, not by its memory. GL
 * commands may only be recorded when a call returns, so a test that looks for their results
 * through hostptr usually calls glFinish first. The fixture holds the OpenCL side's handle to the
 * current context, which has to be fetched anew whenever the driver is restarted.
 */
#include <latch>
#include <thread>

#include "include/clglinterop.h"
#include "tests/driver/storage/storagetest.h"
#include "ulx/format/ulxpixelformat.h"

namespace {

constexpr GLenum kRead = GL_COPY_READ_BUFFER, kWrite = GL_COPY_WRITE_BUFFER;

// Plays the OpenCL driver.
class OpenClTest : public StorageTest {
protected:
    // The base class has to set up the context first, since the handle is acquired from it.
    // TearDown goes the other way round and releases the handle while the context is still there.
    void SetUp() override {
        StorageTest::SetUp();
        cl = DRIVER(gl_acquire_context)(static_cast<EglContext*>(context));
        ASSERT_TRUE(cl);
    }
    void TearDown() override {
        DRIVER(gl_release_context)(static_cast<EglContext*>(context), cl);
        StorageTest::TearDown();
    }
    // The handle belongs to the context that the restart replaces, so it is released before and
    // acquired again after. Memory descriptions and object names from before the restart must not
    // be used any more.
    void RestartOpenCl(const std::map<std::string, int64_t>& settings) {
        DRIVER(gl_release_context)(static_cast<EglContext*>(context), cl);
        RestartWith(settings);
        cl = DRIVER(gl_acquire_context)(static_cast<EglContext*>(context));
    }
    // With levels that can be specified again.
    static GLuint NewMutableTexture(int size, const std::vector<Rgba>& pixels) {
        // glTexImage2D leaves the texture mutable. After glTexStorage2D, GL would refuse to
        // specify a level again whether it is lent or not. The vector has to hold at least size *
        // size pixels.
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, size, size, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
        return texture;
    }
    // A red renderbuffer, 32 x 32, that this thread has drawn blue, but not submitted, when another lends it.
    GLuint LendWhatIsDrawn(gl2_renderbuffer_object_data_t* data) {
        // The glFinish puts red into memory, while the blue rectangle stays a recorded command of
        // this thread. The lending thread has no current GL context and can't submit it. The
        // framebuffer stays bound, so that a caller can go on drawing.
        BindNewFramebuffer();
        const GLuint renderbuffer = Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, 32, 32);
        Clear(kRed);
        glFinish();
        DrawRect({0, 0, 32, 32}, kBlue);
        std::thread([&] {
            EXPECT_EQ(DRIVER(gl_create_from_renderbuffer)(cl, renderbuffer, data), 0);
        }).join();
        return renderbuffer;
    }
    // Returns a copy, so that a result can serve as a snapshot to compare with after later
    // commands. Offsets are in bytes: for images, y * pitch + 4 * x with four-byte pixels.
    static Bytes At(const pvn_memdesc& memory, size_t offset, size_t size) {
        const auto* bytes = reinterpret_cast<const uint8_t*>(memory.hostptr) + offset;
        return {bytes, bytes + size};
    }

    // Writes from the start of the memory with the CPU alone. No driver call is made, just as when
    // OpenCL writes.
    static void Write(const pvn_memdesc& memory, const Bytes& bytes) {
        std::memcpy(reinterpret_cast<void*>(memory.hostptr), bytes.data(), bytes.size());
    }
    // What takes the place of memory that nobody holds.
    void FillFreeMemory(size_t size) {
        // Eight buffers of the size that was given up make it likely that one of them lands in
        // that memory if it was freed too early. Their random bytes then show up in the
        // comparison.
        for (int i = 0; i < 8; ++i) NewBuffer(kWrite, RandomBytes(size));
    }

    UlxContext* cl = nullptr;
};

TEST_F(OpenClTest, ABufferIsKeptUntilItIsGivenBack) {
    gl2_buffer_object_data_t data;
    // No buffer has this name yet. Binding it below makes it an object, but one without a store is
    // refused in the same way.
    EXPECT_EQ(DRIVER(gl_create_from_buffer)(cl, 5, &data), -30);
    glBindBuffer(kRead, 5);
    EXPECT_EQ(DRIVER(gl_create_from_buffer)(cl, 5, &data), -30);  // it has no store

    // As a pixel unpack buffer it may lie in cached memory, which it has to leave.
    const Bytes bytes = RandomBytes(1000);
    const GLuint buffer = NewBuffer(GL_PIXEL_UNPACK_BUFFER, bytes);
    ASSERT_EQ(DRIVER(gl_create_from_buffer)(cl, buffer, &data), 0);
    EXPECT_EQ(data.size, 1000u);
    constexpr uint64_t kCacheBits = 0x0C000000;
    // Both bits of the mask have to be clear in what is lent, whatever memory the buffer started
    // in.
    EXPECT_EQ(data.memory.flags & kCacheBits, 0u);

    // The name's next buffer isn't the one that is given back.
    glDeleteBuffers(1, &buffer);
    // Binding the deleted name makes a new object, while the old one lives on because it is lent.
    // The literal gives four bytes, its closing zero included, which is why the last check expects
    // a 0.
    glBindBuffer(kRead, buffer);
    glBufferData(kRead, 4, "abc", GL_STATIC_DRAW);
    glBindBuffer(kRead, 0);
    EXPECT_TRUE(Same(At(data.memory, 0, 1000), bytes));
    // The first call ends the loan of the deleted buffer. The second finds nothing lent under this
    // name and must not touch the new buffer, whose contents are checked next.
    DRIVER(gl_delete_buffer_ref)(cl, buffer);
    DRIVER(gl_delete_buffer_ref)(cl, buffer);
    glBindBuffer(kRead, buffer);
    EXPECT_TRUE(Same(Contents(kRead), {'a', 'b', 'c', 0}));
}

// Nothing tells the driver of it. If a cache could still have the older words, the GPU stand-in reports that.
TEST_F(OpenClTest, CommandsReadWhatOpenClHasWritten) {
    const GLuint buffer = NewIndexedBuffer(GL_UNIFORM_BUFFER, 0, {0, 0, 0, 0});
    NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 0, {0});
    glUseProgram(
        BuildProgram({{GL_COMPUTE_SHADER,
                       "layout(local_size_x = 1) in; uniform U { uint from; }; buffer B { uint to; };"
                       "void main() { to = from; }"}}));
    gl2_buffer_object_data_t data;
    ASSERT_EQ(DRIVER(gl_create_from_buffer)(cl, buffer, &data), 0);
    // The first two rounds make the GPU read the words, so that a cache can hold them when the
    // next value is written. Value 3 is written while the buffer is lent but read after it was
    // given back, so the release must not lose it either.
    for (const uint8_t value : {1, 2, 3}) {
        Write(data.memory, Bytes(4, value));
        if (value == 3) DRIVER(gl_delete_buffer_ref)(cl, buffer);
        glDispatchCompute(1, 1, 1);
        glFinish();
    }
    // Four bytes of 3 make the one word that the shader copies. Only the last round's value is
    // left to compare.
    EXPECT_TRUE(Same(Contents(GL_SHADER_STORAGE_BUFFER), Bytes(4, 3)));
}

TEST_F(OpenClTest, ImagesBecomeLinearAndGlSeesWhatOpenClWrites) {
    std::vector<Rgba> pixels = RandomPixels(40 * 20);
    const GLuint texture = NewTexture(40, 20, pixels.data());
    // Sampling comes first, so that the texture already has the layout it is sampled from when
    // lending has to make it linear.
    EXPECT_TRUE(Same(Sampled(40, 20), pixels));
    gl2_texture_object_data_t data;
    ASSERT_EQ(DRIVER(gl_create_from_texture)(cl, texture, GL_TEXTURE_2D, &data), 0);
    EXPECT_EQ(std::tuple(data.width, data.height, data.depth, data.layers, data.format, data.type),
              std::tuple(40u, 20u, 1u, 0u, GLenum(GL_RGBA), GLenum(GL_UNSIGNED_BYTE)));
    // Row 7 holds pixels 280 to 319, which are 160 bytes. Rows start a pitch apart, and the pitch
    // may be larger than 160, so rows are compared one at a time.
    EXPECT_TRUE(Same(At(data.memory, 7 * data.pitch, 160), Bytes(&pixels[7 * 40].r, &pixels[8 * 40].r)));
    // With 40 pixels to a row, pixel 41 is column 1 of row 1, which lies at pitch + 4 bytes in the
    // lent memory.
    pixels[41] = kYellow;
    std::memcpy(reinterpret_cast<uint8_t*>(data.memory.hostptr) + data.pitch + 4, &kYellow, 4);
    EXPECT_TRUE(Same(Sampled(40, 20), pixels));
    DRIVER(gl_delete_texture_ref)(cl, texture);

    const GLuint renderbuffer = Gen(glGenRenderbuffers);
    glBindRenderbuffer(GL_RENDERBUFFER, renderbuffer);
    glRenderbufferStorage(GL_RENDERBUFFER, GL_RGBA8, 32, 32);
    glBindFramebuffer(GL_FRAMEBUFFER, 1);
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, renderbuffer);
    Clear(kRed);
    glFinish();
    gl2_renderbuffer_object_data_t target;
    ASSERT_EQ(DRIVER(gl_create_from_renderbuffer)(cl, renderbuffer, &target), 0);
    EXPECT_TRUE(Same(At(target.memory, 31 * target.pitch, 4), {255, 0, 0, 255}));
    // This clear comes after the loan and has to reach the same memory. Row 31 is the last one, so
    // that a wrong pitch would show.
    Clear(kBlue);
    glFinish();
    EXPECT_TRUE(Same(At(target.memory, 31 * target.pitch, 4), {0, 0, 255, 255}));
    DRIVER(gl_delete_renderbuffer_ref)(cl, renderbuffer);
}

TEST_F(OpenClTest, ALentTextureGetsNoOtherLevels) {
    const std::vector<Rgba> pixels = RandomPixels(8 * 8);
    const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 8, 8, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
    gl2_texture_object_data_t data;
    ASSERT_EQ(DRIVER(gl_create_from_texture)(cl, texture, GL_TEXTURE_2D, &data), 0);
    // A level of 16 x 16 doesn't fit the 8 x 8 that is lent, and a mip chain would add levels of
    // 4, 2 and 1. Both calls have to fail without touching the contents, and the second works once
    // the loan has ended.
    EXPECT_GL_ERROR(glCopyTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 0, 0, 16, 16, 0), GL_INVALID_OPERATION);
    EXPECT_GL_ERROR(glGenerateMipmap(GL_TEXTURE_2D), GL_INVALID_OPERATION);
    EXPECT_TRUE(Same(Sampled(8, 8), pixels));
    DRIVER(gl_delete_texture_ref)(cl, texture);
    EXPECT_GL_ERROR(glGenerateMipmap(GL_TEXTURE_2D), GL_NO_ERROR);
}

TEST_F(OpenClTest, ATextureThatIsGivenBackIsStillTheSourceOfItsEglImage) {
    const std::vector<Rgba> red(4 * 4, kRed), green(4 * 4, kGreen);
    const GLuint source = NewEmptyTexture(GL_TEXTURE_2D);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 4, 4, 0, GL_RGBA, GL_UNSIGNED_BYTE, red.data());
    gl2_texture_object_data_t data;
    ASSERT_EQ(DRIVER(gl_create_from_texture)(cl, source, GL_TEXTURE_2D, &data), 0);
    // The image is made while the texture is lent, so that the end of the loan must not end the
    // image's claim to the memory.
    const EGLImageKHR image = eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                                                EGLClientBuffer(uintptr_t(source)), nullptr);
    DRIVER(gl_delete_texture_ref)(cl, source);

    // Specified again, the source has to leave its memory to the image.
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 4, 4, 0, GL_RGBA, GL_UNSIGNED_BYTE, green.data());
    // A second texture becomes the image's target. It has to show the red pixels, although the
    // source now has green ones under its own name.
    NewEmptyTexture(GL_TEXTURE_2D);
    glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
    EXPECT_TRUE(Same(Sampled(4, 4), red));
}

TEST_F(OpenClTest, ATextureIsLentBehindItsMoveOutOfANativeBufferThatIsLentToo) {
    const EGLClientBuffer buffer = windowtest::CreateBuffer({16, 16, ZEB_PIXELFORMAT_R8G8B8A8_UNORM});
    const EGLImageKHR image = eglCreateImageKHR(display, nullptr, EGL_NATIVE_BUFFER_ANDROID, buffer, nullptr);
    GLuint textures[2];
    // Both textures show the same native buffer. The second one stays bound after the loop, so the
    // mipmap and upload calls below act on it, while the first is the one lent at once.
    for (GLuint& texture : textures) {
        texture = NewEmptyTexture(GL_TEXTURE_2D);
        glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
    }
    gl2_texture_object_data_t shared, own;
    ASSERT_EQ(DRIVER(gl_create_from_texture)(cl, textures[0], GL_TEXTURE_2D, &shared), 0);
    // A full mip chain doesn't fit into the native buffer, so the bound texture moves to memory of
    // its own. The upload then goes there, while the red clear goes to the first texture, still in
    // the buffer.
    glGenerateMipmap(GL_TEXTURE_2D);
    const std::vector<Rgba> pixels = RandomPixels(16 * 16);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 16, 16, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
    NewFramebuffer(textures[0]);
    Clear(kRed);
    // No glFinish comes before the checks. This call has to see to it that the recorded move,
    // upload and clear are done before the memory is looked at.
    ASSERT_EQ(DRIVER(gl_create_from_texture)(cl, textures[1], GL_TEXTURE_2D, &own), 0);
    EXPECT_TRUE(Same(At(own.memory, 7 * own.pitch, 64), Bytes(&pixels[7 * 16].r, &pixels[8 * 16].r)));
    EXPECT_TRUE(Same(At(shared.memory, 7 * shared.pitch, 4), {255, 0, 0, 255}));
    for (const GLuint texture : textures) DRIVER(gl_delete_texture_ref)(cl, texture);
    windowtest::DestroyBuffer(buffer);
}

// With one level and the default filter the cube map is incomplete, so that its faces aren't packed.
TEST_F(OpenClTest, TheFacesOfACubeMapAreLentOneAfterTheOther) {
    glBindTexture(GL_TEXTURE_CUBE_MAP, 1);
    for (GLenum face = 0; face < 6; ++face) {
        glTexImage2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X + face, 0, GL_RGBA8, 8, 8, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     nullptr);
    }
    gl2_texture_object_data_t data;
    for (GLenum face = 0; face < 6; ++face) {
        // The six faces have one texture name and differ only in the target. From the second face
        // on, the texture is already lent, and the call has to succeed all the same.
        EXPECT_EQ(DRIVER(gl_create_from_texture)(cl, 1, GL_TEXTURE_CUBE_MAP_POSITIVE_X + face, &data), 0);
    }
}

TEST_F(OpenClTest, ALentBufferKeepsItsMemoryForAllThatFits) {
    // The lambdas below take this by reference, so each case writes the contents that the loop has
    // just made up.
    Bytes bytes = RandomBytes(1000);
    const auto subData = [&] { glBufferSubData(kRead, 0, 1000, bytes.data()); };
    const auto map = [&](GLbitfield access) {
        void* mapped = glMapBufferRange(kRead, 0, 1000, GL_MAP_WRITE_BIT | access);
        ASSERT_TRUE(mapped);
        std::memcpy(mapped, bytes.data(), bytes.size());
        glUnmapBuffer(kRead);
    };
    const struct {
        const char* name;
        std::function<void()> change;
    } cases[] = {
        {"glBufferData", [&] { glBufferData(kRead, 1000, bytes.data(), GL_STREAM_DRAW); }},
        {"a smaller store, and again",
         [&] {
             // The store shrinks to 10 bytes and grows back to 1000. It has to end up in the lent
             // memory, which still has room for it.
             glBufferData(kRead, 10, bytes.data(), GL_STATIC_DRAW);
             glBufferData(kRead, 1000, bytes.data(), GL_STATIC_DRAW);
         }},
        {"orphaned, and mapped without waiting",
         [&] {
             glBufferData(kRead, 1000, nullptr, GL_STATIC_DRAW);
             // Mapping without waiting writes at once, although the copy recorded before may not
             // have run. The copy still has to get the old bytes.
             map(GL_MAP_UNSYNCHRONIZED_BIT);
         }},
        {"glBufferSubData", subData},
        {"invalidated", [&] { map(GL_MAP_INVALIDATE_BUFFER_BIT); }},
        {"glBufferStorageEXT",
         [&] {
             // This has to be the last case: it makes the store immutable, so that a later
             // glBufferData on this buffer would fail.
             glBufferStorageEXT(kRead, 1000, bytes.data(), GL_MAP_READ_BIT | GL_DYNAMIC_STORAGE_BIT_EXT);
         }},
    };
    for (const std::map<std::string, int64_t>& settings : {{}, kWithoutRenames}) {
        RestartOpenCl(settings);
        const GLuint buffer = NewBuffer(kRead, bytes);
        gl2_buffer_object_data_t data;
        // Lent once for all the cases, so data.memory has to remain the buffer's store through
        // every change below.
        ASSERT_EQ(DRIVER(gl_create_from_buffer)(cl, buffer, &data), 0);
        for (const auto& c : cases) {
            SCOPED_TRACE(c.name);
            // A command that hasn't run yet gets the old contents.
            const Bytes before = bytes;
            NewBuffer(kWrite, Bytes(1000));
            // Recorded before the change but perhaps not run yet. The lent memory can't simply be
            // swapped for fresh memory to keep the old contents for this copy, as OpenCL would go
            // on using the first.
            glCopyBufferSubData(kRead, kWrite, 0, 0, 1000);
            bytes = RandomBytes(1000);
            c.change();
            EXPECT_TRUE(Same(Contents(kWrite), before));
            glFinish();
            EXPECT_TRUE(Same(At(data.memory, 0, 1000), bytes));
            // Now the other direction: what OpenCL writes into the memory lent before the first
            // case has to be what GL reads.
            bytes = RandomBytes(1000);
            Write(data.memory, bytes);
            EXPECT_TRUE(Same(Contents(kRead), bytes));
        }
        DRIVER(gl_delete_buffer_ref)(cl, buffer);
    }
}

TEST_F(OpenClTest, MemoryThatGlGivesUpIsOpenClsUntilItIsGivenBack) {
    const Bytes bytes = RandomBytes(1000), more = RandomBytes(9000);
    const GLuint buffer = NewBuffer(kRead, bytes);
    gl2_buffer_object_data_t data, again;
    ASSERT_EQ(DRIVER(gl_create_from_buffer)(cl, buffer, &data), 0);
    // 9000 bytes don't fit into the 1000 that are lent, so GL takes other memory and leaves the
    // first to OpenCL. The second loan below is of that other memory, under the same name.
    glBufferData(kRead, 9000, more.data(), GL_STATIC_DRAW);
    ASSERT_EQ(DRIVER(gl_create_from_buffer)(cl, buffer, &again), 0);
    EXPECT_EQ(again.size, 9000u);
    // Which of the two it gives back can't be told.
    DRIVER(gl_delete_buffer_ref)(cl, buffer);
    // The buffer outgrows its second memory too. Now GL uses neither, one of two loans is still
    // open, and both memories have to stay as they are, whatever new buffers are made.
    glBufferData(kRead, 20000, nullptr, GL_STATIC_DRAW);
    FillFreeMemory(1000);
    FillFreeMemory(9000);
    EXPECT_TRUE(Same(At(data.memory, 0, 1000), bytes));
    EXPECT_TRUE(Same(At(again.memory, 0, 9000), more));
    DRIVER(gl_delete_buffer_ref)(cl, buffer);

    BindNewFramebuffer();
    const GLuint renderbuffer = Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, 32, 32);
    Clear(kRed);
    glFinish();
    gl2_renderbuffer_object_data_t target;
    ASSERT_EQ(DRIVER(gl_create_from_renderbuffer)(cl, renderbuffer, &target), 0);
    // A snapshot of all 32 rows, padding included, so that a stray write anywhere in the surface
    // is noticed.
    const Bytes red = At(target.memory, 0, 32 * target.pitch);
    // A renderbuffer leaves the lent memory even if the new storage has the same size, unlike a
    // buffer whose new contents fit. Size 32 covers that, and 64 covers growth.
    for (const GLsizei size : {32, 64}) {
        glRenderbufferStorage(GL_RENDERBUFFER, GL_RGBA8, size, size);
        Clear(kGreen);
        EXPECT_TRUE(PixelsAre({0, 0, size, size}, kGreen));
        // A fresh renderbuffer of the lent size would probably get that memory if it had been
        // freed, and the blue clear would then show in target.
        Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, 32, 32);
        Clear(kBlue);
        glFinish();
        EXPECT_TRUE(Same(At(target.memory, 0, 32 * target.pitch), red));
        // Attach has put another renderbuffer in place, so the lent one is bound and attached
        // again for the next round.
        glBindRenderbuffer(GL_RENDERBUFFER, renderbuffer);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, renderbuffer);
    }
    glDeleteRenderbuffers(1, &renderbuffer);
    DRIVER(gl_delete_renderbuffer_ref)(cl, renderbuffer);
}

// The buffer leaves memory that the CPU caches, while commands that use it are recorded or about to come.
TEST_F(OpenClTest, ABufferThatMovesToBeLentTakesItsBindingsAlong) {
    RestartOpenCl({{"bufferCacheMode", 2}});
    const GLuint program = BuildProgram({{GL_COMPUTE_SHADER, R"(
        layout(local_size_x = 1) in;
        layout(std430, binding = 0) buffer Words { uint words[]; };
        void main() { words[0] += 1u; })"}});
    const GLuint buffer = NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 0, {5, 6});
    glUseProgram(program);
    // Only recorded when the buffer moves. Its increment, 5 to 6, must reach the new memory along
    // with the untouched second word.
    glDispatchCompute(1, 1, 1);
    gl2_buffer_object_data_t data;
    ASSERT_EQ(DRIVER(gl_create_from_buffer)(cl, buffer, &data), 0);
    // Orders the two increments, as the second dispatch reads what the first has written. It runs
    // without a new glBindBufferBase, so the binding has to follow the buffer: 6 becomes 7.
    glMemoryBarrier(GL_ALL_BARRIER_BITS);
    glDispatchCompute(1, 1, 1);
    glFinish();
    EXPECT_TRUE(Same(At(data.memory, 0, 8), {7, 0, 0, 0, 6, 0, 0, 0}));
    DRIVER(gl_delete_buffer_ref)(cl, buffer);

    // One triangle with corners at 3 reaches beyond the clip space, so that it covers every pixel
    // of the target.
    static const GLfloat corners[] = {-1, -1, 3, -1, -1, 3};
    const GLuint vertices = ::NewBuffer(GL_ARRAY_BUFFER, sizeof corners, corners);
    UseFragmentShader("out vec4 color; void main() { color = vec4(0, 1, 0, 1); }");
    glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
    glEnableVertexAttribArray(0);
    glDrawArrays(GL_TRIANGLES, 0, 3);
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
    ASSERT_EQ(DRIVER(gl_create_from_buffer)(cl, vertices, &data), 0);
    // The six floats take 24 bytes. Buffers of that size may overwrite the place the vertices have
    // left, so that a draw from the old address would go wrong.
    FillFreeMemory(sizeof corners);
    // Takes away the green of the first draw, so that only the second one can bring it back. The
    // attribute pointer isn't set again in between.
    Clear(kRed);
    glDrawArrays(GL_TRIANGLES, 0, 3);
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
    DRIVER(gl_delete_buffer_ref)(cl, vertices);
}

TEST_F(OpenClTest, ALentTextureIsUpdatedAndRenderedToInPlace) {
    std::vector<Rgba> pixels = RandomPixels(16 * 16);
    const GLuint texture = NewMutableTexture(16, pixels);
    gl2_texture_object_data_t data;
    ASSERT_EQ(DRIVER(gl_create_from_texture)(cl, texture, GL_TEXTURE_2D, &data), 0);
    const auto row = [&](int y) { return At(data.memory, y * data.pitch, 64); };
    const auto rowOf = [&](int y) { return Bytes(&pixels[y * 16].r, &pixels[y * 16].r + 64); };
    // Sampling a lent texture must not move it to another layout, since OpenCL keeps the address
    // and pitch it was given.
    EXPECT_TRUE(Same(Sampled(16, 16), pixels));
    std::fill_n(&pixels[3 * 16], 16, kYellow);
    EXPECT_GL_ERROR(
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 3, 16, 1, GL_RGBA, GL_UNSIGNED_BYTE, &pixels[3 * 16]),
        GL_NO_ERROR);
    glFinish();
    EXPECT_TRUE(Same(row(3), rowOf(3)));
    EXPECT_TRUE(Same(Sampled(16, 16), pixels));
    NewFramebuffer(texture);
    Clear(kBlue);
    glFinish();
    std::ranges::fill(pixels, kBlue);
    EXPECT_TRUE(Same(row(15), rowOf(15)));

    // The smaller level would fit, but unlike a buffer, a lent texture can't be specified again at
    // all. The glTexStorage2D and image target calls below are refused too.
    EXPECT_GL_ERROR(glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 8, 8, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr),
                    GL_INVALID_OPERATION, "acquired by OpenCL");
    EXPECT_GL_ERROR(glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, 16, 16), GL_INVALID_OPERATION);
    const GLuint other = NewTexture(4, 4, pixels.data());
    const EGLImageKHR image = eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                                                EGLClientBuffer(uintptr_t(other)), nullptr);
    // The calls in between may have bound the other texture, and the image has to be aimed at the
    // lent one.
    glBindTexture(GL_TEXTURE_2D, texture);
    EXPECT_GL_ERROR(glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image), GL_INVALID_OPERATION);
    // After the refused calls the framebuffer still has to render into the lent memory. Red
    // differs from the blue that was there before.
    Clear(kRed);
    glFinish();
    EXPECT_TRUE(Same(At(data.memory, 15 * data.pitch, 4), {255, 0, 0, 255}));
    DRIVER(gl_delete_texture_ref)(cl, texture);
    EXPECT_GL_ERROR(glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, 16, 16), GL_NO_ERROR);
}

// Only the larger one has to become linear first.
TEST_F(OpenClTest, ShadersStoreIntoALentTexture) {
    glUseProgram(BuildProgram({{GL_COMPUTE_SHADER, R"(
        layout(local_size_x = 1) in;
        layout(binding = 0, rgba8) writeonly uniform highp image2D image;
        void main() { imageStore(image, ivec2(0), vec4(0, 1, 0, 1)); })"}}));
    for (const int size : {4, 64}) {
        const GLuint texture = NewTexture(size, size);
        gl2_texture_object_data_t data;
        ASSERT_EQ(DRIVER(gl_create_from_texture)(cl, texture, GL_TEXTURE_2D, &data), 0);
        glBindImageTexture(0, texture, 0, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
        EXPECT_GL_ERROR(glDispatchCompute(1, 1, 1), GL_NO_ERROR);
        glFinish();
        // The stored vec4(0, 1, 0, 1) becomes these four bytes in rgba8, and pixel (0, 0) lies at
        // offset 0 for either size.
        EXPECT_TRUE(Same(At(data.memory, 0, 4), {0, 255, 0, 255})) << size;
        DRIVER(gl_delete_texture_ref)(cl, texture);
    }
}

// It can't be packed any more.
TEST_F(OpenClTest, AMipChainThatIsLentBeforeItIsSampled) {
    const std::vector<Rgba> pixels = RandomPixels(16 * 16);
    const GLuint texture = NewMutableTexture(16, pixels);
    // The levels are 8, 4, 2 and 1 pixels wide. Each takes its data one pixel further on than the
    // level before, so that a mix-up of levels changes the result.
    for (int level = 1; level <= 4; ++level) {
        glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, 16 >> level, 16 >> level, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     &pixels[level]);
    }
    gl2_texture_object_data_t data;
    ASSERT_EQ(DRIVER(gl_create_from_texture)(cl, texture, GL_TEXTURE_2D, &data), 0);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_NEAREST);
    for (int level = 0; level <= 4; ++level) {
        const int size = 16 >> level;
        EXPECT_TRUE(Same(Sampled(size, size, level),
                         std::vector<Rgba>(&pixels[level], &pixels[level] + size * size)));
    }
    // Row 5 of level 0 still lies where it was lent, after all five levels have been sampled.
    EXPECT_TRUE(Same(At(data.memory, 5 * data.pitch, 64), Bytes(&pixels[5 * 16].r, &pixels[6 * 16].r)));
    DRIVER(gl_delete_texture_ref)(cl, texture);
}

// OpenCL may take an object at any time. Only its use of the contents has to wait for those who write them.
TEST_F(OpenClTest, WhatAnotherThreadHasRecordedIsNotLost) {
    RestartOpenCl({{"bufferCacheMode", 2}});
    Bytes bytes = RandomBytes(1000);
    const GLuint buffer = NewBuffer(kWrite, Bytes(1000));
    NewBuffer(kRead, bytes);
    glFinish();
    // Only recorded on this thread when the others take the destination. They have no current
    // context that could submit it, so they must not wait for it, nor may the move lose it.
    glCopyBufferSubData(kRead, kWrite, 0, 0, 1000);
    gl2_buffer_object_data_t data;
    const auto take = [&] { EXPECT_EQ(DRIVER(gl_create_from_buffer)(cl, buffer, &data), 0); };
    std::thread(take).join();
    // The second loan finds the buffer already lent, with the copy still pending. Two loans need
    // the two releases further down.
    std::thread(take).join();
    bytes[7] = 7;
    glBufferSubData(kWrite, 7, 1, &bytes[7]);
    glFinish();
    EXPECT_TRUE(Same(At(data.memory, 0, 1000), bytes));
    Write(data.memory, Bytes(1000, 5));
    EXPECT_TRUE(Same(Contents(kWrite), Bytes(1000, 5)));
    DRIVER(gl_delete_buffer_ref)(cl, buffer);
    DRIVER(gl_delete_buffer_ref)(cl, buffer);

    gl2_renderbuffer_object_data_t target;
    const GLuint renderbuffer = LendWhatIsDrawn(&target);
    // The rectangle covers columns and rows 0 to 8, so its last pixel lies at 8 * pitch + 32. Row
    // 31 has to show the blue that was recorded before the loan.
    DrawRect({0, 0, 9, 9}, kGreen);
    glFinish();
    EXPECT_TRUE(Same(At(target.memory, 31 * target.pitch, 4), {0, 0, 255, 255}));
    EXPECT_TRUE(Same(At(target.memory, 8 * target.pitch + 32, 4), {0, 255, 0, 255}));
    // Another submission after the move. It covers columns 9 to 17, and the check looks at column
    // 16, at byte 64.
    DrawRect({9, 0, 9, 9}, kGreen);
    glFinish();
    EXPECT_TRUE(Same(At(target.memory, 8 * target.pitch + 64, 4), {0, 255, 0, 255}));
    DRIVER(gl_delete_renderbuffer_ref)(cl, renderbuffer);
}

// They submit one after the other.
TEST_F(OpenClTest, LayersThatTwoThreadsHaveDrawnAreNotLost) {
    const GLuint texture = BindNewTexture(GL_TEXTURE_2D_ARRAY);
    glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, GL_RGBA8, 32, 32, 2);
    const auto clear = [&](int layer, Rgba color) {
        // Framebuffers aren't shared between contexts, so each call makes one in the context that
        // is current on its thread.
        BindNewFramebuffer();
        glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0, layer);
        Clear(color);
    };
    clear(0, kRed);
    glFinish();
    clear(0, kBlue);
    // The first latch holds the loan back until both threads have drawn, the second holds the
    // other thread back until this one has submitted. Without them the order would vary from run
    // to run.
    std::latch drawn(1), submitted(1);
    std::thread other([&] {
        MakeCurrent(NewContext(context));
        clear(1, kGreen);
        drawn.count_down();
        submitted.wait();
        // Lets go of the context, which submits the green clear as the second of the two.
        eglReleaseThread();
    });
    drawn.wait();
    gl2_texture_object_data_t data;
    std::thread([&] {
        EXPECT_EQ(DRIVER(gl_create_from_texture)(cl, texture, GL_TEXTURE_2D_ARRAY, &data), 0);
    }).join();
    glFinish();
    submitted.count_down();
    other.join();
    EXPECT_TRUE(Same(At(data.memory, 31 * data.pitch, 4), {0, 0, 255, 255}));
    // Layers lie slicePitch bytes apart, so this is the last row of layer 1, drawn by the other
    // thread.
    EXPECT_TRUE(Same(At(data.memory, data.slicePitch + 31 * data.pitch, 4), {0, 255, 0, 255}));
    DRIVER(gl_delete_texture_ref)(cl, texture);
}

// What the refused commands were to draw is lost, and no more.
TEST_F(OpenClTest, ALentImageIsSharedEvenIfTheSubmissionThatMovesItIsRefused) {
    gl2_renderbuffer_object_data_t target;
    const GLuint renderbuffer = LendWhatIsDrawn(&target);
    // Set after the loan, so that the submission refused is the one that would have moved the
    // image and drawn it blue.
    pvntest::FailSubmission(1);
    glFinish();
    EXPECT_TRUE(pvntest::FailSubmission(0));
    EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
    // The red was finished before the loan and has to survive, while the blue is lost. That goes
    // for the contents only: the next write shows that GL and OpenCL still use the same memory.
    EXPECT_EQ(ReadPixel(5, 5), kRed);
    Write(target.memory, Bytes(4, 7));
    EXPECT_EQ(ReadPixel(0, 0), (Rgba{7, 7, 7, 7}));
    DRIVER(gl_delete_renderbuffer_ref)(cl, renderbuffer);
    // Giving it back must not bring back an older copy of the contents.
    EXPECT_EQ(ReadPixel(0, 0), (Rgba{7, 7, 7, 7}));
}

}  // namespace
