/*
 * Checks how buffers and textures behave when their storage is memory that somebody else can also
 * write. The main trick is a memfd: it is imported as a GL memory object while the test keeps the
 * descriptor, so that one side works through GL commands and the other through plain reads and
 * writes. Where the other side has to be a GPU, a second texture, buffer or context over the same
 * memory takes its part. Further tests cover shared buffers, client buffers of the window system,
 * EGL images and the names of semaphores. The order within a test matters, because a new import
 * replaces the descriptor and deleting the memory object closes it.
 */
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include "kestrix_utils.h"
#include "tests/driver/storage/storagetest.h"

namespace {

constexpr GLenum kRead = GL_COPY_READ_BUFFER, kWrite = GL_COPY_WRITE_BUFFER;

class ExternalMemoryTest : public StorageTest {
protected:
    // The memory object owns `fd`, through which the test still sees the bytes.
    GLuint Import(const Bytes& contents) {
        // Each import overwrites fd, so Exported() reads the memory imported last. A test that
        // needs the bytes of an earlier import has to take them before it imports again.
        fd = memfd_create("exported", 0);
        EXPECT_EQ(write(fd, contents.data(), contents.size()), ssize_t(contents.size()));
        GLuint memory;
        glCreateMemoryObjectsEXT(1, &memory);
        glImportMemoryFdEXT(memory, contents.size(), GL_HANDLE_TYPE_OPAQUE_FD_EXT, fd);
        return memory;
    }
    Bytes Exported(size_t offset, size_t size) const {
        // The write in Import() leaves the file position at the end, where a plain read would find
        // nothing. pread takes its own offset and ignores that position.
        Bytes bytes(size);
        EXPECT_EQ(pread(fd, bytes.data(), size, off_t(offset)), ssize_t(size));
        return bytes;
    }
    static Bytes CopyOf(GLenum target, size_t size) {
        // The bytes come by way of a GL copy, which also works for a store that refuses to be
        // mapped. The new buffer stays bound to kWrite, so the target has to be another binding
        // point.
        NewBuffer(kWrite, Bytes(size));
        glCopyBufferSubData(target, kWrite, 0, 0, GLsizeiptr(size));
        return Contents(kWrite);
    }
    GLuint Import(Bytes contents, const surface_metadata& metadata) {
        // The description goes into the last bytes of the memory, wherever the pixels lie, so the
        // contents must be at least that long. They were passed by value, and the caller's bytes
        // keep their old end.
        std::memcpy(&*(contents.end() - sizeof metadata), &metadata, sizeof metadata);
        return Import(contents);
    }
    // Of a linear RGBA8 image.
    static surface_metadata Description(uint32_t offset, uint32_t pitch, uint32_t height = 4) {
        GLubyte device[GL_UUID_SIZE_EXT], driver[GL_UUID_SIZE_EXT];
        // The owner is made from the UUIDs that the driver reports, so a context has to be current
        // here.
        glGetUnsignedBytei_vEXT(GL_DEVICE_UUID_EXT, 0, device);
        glGetUnsignedBytevEXT(GL_DRIVER_UUID_EXT, driver);
        constexpr uint32_t kRgba8 = 28;
        surface_metadata metadata = {
            .owner = surface_metadata_owner(device, driver), .format = kRgba8, .levelCount = 1};
        metadata.levels[0] = {.depth = 1, .size = 4096, .planeCount = 1};
        // Pitch and layer size are in bytes, width is in texels. A pitch of 512 gives a width of
        // 128, and with 4 rows a layer of 2048 bytes.
        metadata.levels[0].planes[0] = {.offset = offset,
                                        .pitch = pitch,
                                        .layerSize = pitch * height,
                                        .elementSize = 4,
                                        .width = pitch / 4,
                                        .height = height};
        return metadata;
    }
    // An image in tiles, with `flagPitch` also compressed. The flags lie in front of the pixels.
    static surface_metadata TiledDescription(uint32_t rows, uint32_t flagPitch) {
        surface_metadata metadata = Description(kStart, 512, rows);
        metadata.levels[0].tiled = 1;
        surface_metadata_plane& plane = metadata.levels[0].planes[0];
        if (flagPitch) {
            plane.compressed = 1;
            plane.flagOffset = kStart - kFlagSize;
            plane.flagSize = kFlagSize;
            plane.flagPitch = flagPitch;
            // The inner assignment runs first, so both fields get the size with the flags in it:
            // 48 rows of 512 bytes are 24576, and 4096 more make 28672. Counted from the flags at
            // 4096, that ends at 32768.
            plane.flagLayerStride = plane.layerSize += kFlagSize;
        }
        return metadata;
    }

    static constexpr uint32_t kStart = 8192, kFlagSize = 4096, kRows = 48;
    int fd = -1;
};

TEST_F(ExternalMemoryTest, BuffersLieAtTheirOffsetsAndOutliveTheObject) {
    const Bytes bytes = RandomBytes(4096);
    const GLuint memory = Import(bytes);
    EXPECT_TRUE(glIsMemoryObjectEXT(memory));
    glBindBuffer(kRead, 100);
    EXPECT_GL_ERROR(glBufferStorageMemEXT(kRead, 16, 0, 0), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glBufferStorageMemEXT(kRead, -16, memory, 32), GL_INVALID_VALUE);
    // Sixteen bytes from 4081 on would end at 4097, one past the memory. The call below with 4080
    // ends at exactly 4096 and is accepted.
    EXPECT_GL_ERROR(glBufferStorageMemEXT(kRead, 16, memory, 4081), GL_INVALID_VALUE);
    // This offset is 2^64 - 8. Adding the size wraps around to 8, so a check that merely compared
    // the sum with 4096 would let it through.
    EXPECT_GL_ERROR(glBufferStorageMemEXT(kRead, 16, memory, ~GLuint64(7)), GL_INVALID_VALUE);
    glBufferStorageMemEXT(kRead, 16, memory, 4080);
    glBindBuffer(GL_ARRAY_BUFFER, 101);
    glBufferStorageMemEXT(GL_ARRAY_BUFFER, 32, memory, 64);
    EXPECT_GL_ERROR(glMapBufferRange(kRead, 0, 4, GL_MAP_READ_BIT), GL_INVALID_OPERATION, "external memory");
    glBufferSubData(GL_ARRAY_BUFFER, 0, 32, bytes.data());
    // These bytes stood at the start of the import and now also at 64, so the update went straight
    // into the shared memory, at the buffer's offset.
    EXPECT_TRUE(Same(Exported(64, 32), Bytes(&bytes[0], &bytes[32])));

    // A store of its own leaves the memory alone.
    glBufferData(GL_ARRAY_BUFFER, 32, &bytes[32], GL_STATIC_DRAW);
    EXPECT_TRUE(Same(Contents(GL_ARRAY_BUFFER), Bytes(&bytes[32], &bytes[64])));
    EXPECT_TRUE(Same(Exported(64, 32), Bytes(&bytes[0], &bytes[32])));

    glDeleteMemoryObjectsEXT(1, &memory);
    // Deleting the object has closed the descriptor, so Exported() is of no more use. The buffer
    // still holds the memory, and its last 16 bytes are read by a copy.
    EXPECT_EQ(fcntl(fd, F_GETFD), -1);
    EXPECT_TRUE(Same(CopyOf(kRead, 16), Bytes(bytes.end() - 16, bytes.end())));
}

// Nothing tells the driver of it. If a cache could still have the older words, the GPU stand-in reports that.
TEST_F(ExternalMemoryTest, CommandsReadWhatTheExporterHasWritten) {
    const GLuint memory = Import(Bytes(4096));
    // This also sets the plain GL_UNIFORM_BUFFER binding, which the storage call below and the
    // copy at the end go by.
    glBindBufferBase(GL_UNIFORM_BUFFER, 0, 100);
    glBufferStorageMemEXT(GL_UNIFORM_BUFFER, 16, memory, 0);
    NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 0, {0});
    glUseProgram(
        BuildProgram({{GL_COMPUTE_SHADER,
                       "layout(local_size_x = 1) in; uniform U { uint from; }; buffer B { uint to; };"
                       "void main() { to = from; }"}}));
    Bytes written;
    // The second round is the one that counts: the first may have left the word 0x01010101 in a
    // cache before 0x02020202 is written behind the driver's back. The shader's results aren't
    // compared here.
    for (const uint8_t value : {1, 2}) {
        written.assign(4, value);
        EXPECT_EQ(pwrite(fd, written.data(), written.size(), 0), 4);
        glDispatchCompute(1, 1, 1);
        glFinish();
    }
    // The same again for a copy command instead of a shader. The value 3 differs from both earlier
    // ones, so an old word can't pass for it.
    written.assign(4, 3);
    EXPECT_EQ(pwrite(fd, written.data(), written.size(), 0), 4);
    glCopyBufferSubData(GL_UNIFORM_BUFFER, GL_SHADER_STORAGE_BUFFER, 0, 0, 4);
    EXPECT_TRUE(Same(Contents(GL_SHADER_STORAGE_BUFFER), written));
}

// Nobody else draws to its buffers.
TEST_F(ExternalMemoryTest, AWindowCostsNoWaits) {
    // The waits are taken anew before each frame, so the number returned is that of the fifth
    // frame alone.
    const auto waits = [] {
        for (int frame = 0; frame < 5; ++frame) {  // the first ones also upload
            pvntest::TakeWaits();
            Clear(kRed);
            glFinish();
        }
        return pvntest::TakeWaits().total;
    };
    const unsigned without = waits();
    // The window merely exists and isn't made current. Both measurements draw to the same surface.
    const EGLSurface window = eglCreateWindowSurface(display, config, kWindow, nullptr);
    EXPECT_EQ(waits(), without);
    eglDestroySurface(display, window);
}

TEST_F(ExternalMemoryTest, TexturesFollowTheExportersDescriptionIfItIsSound) {
    struct Case {
        uint32_t offset, pitch;  // described
        uint32_t foundOffset, foundPitch;
    };
    // The first description is followed. The second starts at 1 MiB in a memory of 16 KiB, the
    // third has a pitch of 16 for rows of 8 * 4 = 32 bytes, and the last differs from the first in
    // its offset alone. Those three give way to rows of 256 bytes from offset 0.
    for (const Case& c :
         {Case{1024, 512, 1024, 512}, {1 << 20, 512, 0, 256}, {0, 16, 0, 256}, {32, 512, 0, 256}}) {
        const Bytes bytes = RandomBytes(16384);
        const GLuint memory = Import(bytes, Description(c.offset, c.pitch));
        const GLint yes = GL_TRUE;
        EXPECT_GL_ERROR(glMemoryObjectParameterivEXT(memory, GL_DEDICATED_MEMORY_OBJECT_EXT, &yes),
                        GL_INVALID_OPERATION);

        NewEmptyTexture(GL_TEXTURE_2D);
        glTexStorageMem2DEXT(GL_TEXTURE_2D, 1, GL_RGBA8, 8, 4, memory, 0);
        std::vector<Rgba> expected(8 * 4);
        for (int y = 0; y < 4; ++y)
            std::memcpy(&expected[y * 8], &bytes[c.foundOffset + y * c.foundPitch], 8 * 4);
        EXPECT_TRUE(Same(Sampled(8, 4), expected)) << c.offset << " " << c.pitch;
    }
}

// One texture plays the exporter, and renders. The importer gets a copy of the bytes, and the same
// description.
TEST_F(ExternalMemoryTest, TiledAndCompressedImagesComeAcross) {
    constexpr uint32_t kSize = 65536;
    const struct {
        // Each unsound case differs from a sound one in a single value: 40 rows instead of 48, or
        // a flag pitch of 128 instead of 64.
        const char* name;
        uint32_t rows, flagPitch;
        bool sound;
    } cases[] = {{"tiled", kRows, 0, true},
                 {"compressed", kRows, 64, true},
                 {"half a row of tiles", 40, 0, false},
                 {"flags of another pitch", kRows, 128, false}};
    std::vector<Rgba> pixels = RandomPixels(50 * 40);
    std::fill_n(pixels.begin(), 50 * 8, kWhite);  // these can be compressed
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const surface_metadata metadata = TiledDescription(c.rows, c.flagPitch);
        const auto place = [&](const Bytes& bytes) {
            const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
            glTexStorageMem2DEXT(GL_TEXTURE_2D, 1, GL_RGBA8, 50, 40, Import(bytes, metadata), 0);
            return texture;
        };
        NewFramebuffer(place(Bytes(kSize)));
        NewTexture(50, 40, pixels.data());
        DrawTexels("sampler2D", "texelFetch(source, p, 0)", 50, 40);
        glFinish();

        // A description that the GPU couldn't follow gives way to plain rows from the first byte on.
        const Bytes exported = Exported(0, kSize), row(&pixels[20 * 50].r, &pixels[21 * 50].r);
        EXPECT_EQ(std::ranges::search(exported, row).empty(), c.sound);
        // A followed description leaves the first 4096 bytes at zero, as flags start there and
        // pixels at 8192. Plain rows would begin at byte 0 and fill them.
        EXPECT_EQ(Exported(0, kStart - kFlagSize) == Bytes(kStart - kFlagSize), c.sound);
        if (c.sound) {
            EXPECT_EQ(Exported(kStart - kFlagSize, kFlagSize) != Bytes(kFlagSize), c.flagPitch != 0);
        }

        // This import replaces fd, so the exporter's bytes had to be fetched before. The copy is
        // then checked in two ways, sampled as a texture and read back as a framebuffer's
        // attachment.
        const GLuint imported = place(exported);
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        EXPECT_TRUE(Same(Sampled(50, 40), pixels));
        NewFramebuffer(imported);
        EXPECT_TRUE(Same(ReadPixels({0, 0, 50, 40}), pixels));
    }
}

// One texture plays the exporter, which goes on rendering.
TEST_F(ExternalMemoryTest, EachBlitShowsTheLatestSamples) {
    const GLuint memory = Import(Bytes(1 << 20));
    const auto place = [&] {
        const GLuint texture = BindNewTexture(GL_TEXTURE_2D_MULTISAMPLE), framebuffer = BindNewFramebuffer();
        // Both textures are placed at offset 0 of the same memory, so what is drawn to one are the
        // samples of the other. They take 64 * 64 * 4 samples * 4 bytes = 64 KiB of the 1 MiB.
        glTexStorageMem2DMultisampleEXT(GL_TEXTURE_2D_MULTISAMPLE, 4, GL_RGBA8, 64, 64, GL_TRUE, memory, 0);
        glFramebufferTexture(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0);
        return framebuffer;
    };
    const GLuint exporter = place(), importer = place(), shown = NewFramebuffer(NewTexture(64, 64));
    for (const Rgba& color : {kRed, kGreen, kBlue}) {
        glBindFramebuffer(GL_FRAMEBUFFER, exporter);
        Clear(color);
        glFinish();
        // GL_FRAMEBUFFER sets the draw and the read binding, so the importer has to be bound for
        // reading after it. The blit done, the same call makes the target readable for the check.
        glBindFramebuffer(GL_FRAMEBUFFER, shown);
        glBindFramebuffer(GL_READ_FRAMEBUFFER, importer);
        glBlitFramebuffer(0, 0, 64, 64, 0, 0, 64, 64, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        glBindFramebuffer(GL_FRAMEBUFFER, shown);
        EXPECT_TRUE(PixelsAre({0, 0, 64, 64}, color));
    }
}

// The GPU comes to the exporter's work when somebody waits for it. It can't copy images of this format.
TEST_F(ExternalMemoryTest, TheCpuWaitsForTheExportersFence) {
    const GLuint memory = Import(Bytes(4096));
    const auto place = [&] {
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
        glTexStorageMem2DEXT(GL_TEXTURE_2D, 1, GL_R8UI, 32, 32, memory, 0);
        NewFramebuffer(texture);
    };
    // The first placement belongs to the first context, the second to the new one. Framebuffers
    // aren't shared between contexts, so each finds its own still bound when it becomes current
    // again.
    place();
    MakeCurrent(NewContext(context), surface);
    pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    place();
    glClearBufferuiv(GL_COLOR, 0, std::array<GLuint, 4>{7}.data());
    const EGLSyncKHR fence = eglCreateSyncKHR(display, EGL_SYNC_NATIVE_FENCE_ANDROID, nullptr);
    MakeCurrent(context, surface);
    // This makes the GL commands that follow wait, not the caller. The clear is still outstanding
    // here, so glReadPixels has to wait for it itself, or it would find the 0 from the import
    // instead of 7.
    EXPECT_TRUE(eglWaitSyncKHR(display, fence, 0));
    GLubyte pixel = 0;
    glReadPixels(0, 0, 1, 1, GL_RED_INTEGER, GL_UNSIGNED_BYTE, &pixel);
    EXPECT_EQ(pixel, 7);
}

// Nor does the GPU come to the older bytes before.
TEST_F(ExternalMemoryTest, AnUpdateOfABufferComesBehindTheExportersFence) {
    RestartWith({{"renameMaxSize", 64}});
    const GLuint memory = Import(Bytes(4096));
    const auto place = [&] {
        glBindBuffer(kWrite, Gen(glGenBuffers));
        glBufferStorageMemEXT(kWrite, 4096, memory, 0);
    };
    place();
    MakeCurrent(NewContext(context), surface);
    place();
    const Bytes older = RandomBytes(4096), newer = RandomBytes(1000);
    NewBuffer(kRead, older);
    pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    // The copy stays pending while the other context goes on. Were the update below carried out
    // first, this copy would later cover it with older bytes.
    glCopyBufferSubData(kRead, kWrite, 0, 0, 4096);
    const EGLSyncKHR fence = eglCreateSyncKHR(display, EGL_SYNC_NATIVE_FENCE_ANDROID, nullptr);
    MakeCurrent(context, surface);
    EXPECT_TRUE(eglWaitSyncKHR(display, fence, 0));
    glBufferSubData(kWrite, 10, 1000, newer.data());
    glFinish();
    Bytes expected = older;
    // Bytes 10 to 1009 are the newer ones. The rest must be as the exporter's copy left them, so
    // the update may not replace the whole store either.
    std::ranges::copy(newer, &expected[10]);
    EXPECT_TRUE(Same(Exported(0, 4096), expected));
}

TEST_F(ExternalMemoryTest, TheExporterMayCompressTheImageAgain) {
    const GLuint memory = Import(Bytes(65536), TiledDescription(kRows, 64));
    const auto place = [&] {
        const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D);
        glTexStorageMem2DEXT(GL_TEXTURE_2D, 1, GL_RGBA8, 50, 40, memory, 0);
        return NewFramebuffer(texture);
    };
    const GLuint exporter = place(), importer = place();
    const std::vector<Rgba> white(50 * 40, kWhite);
    // This writes to the importer's texture, which was placed last and is still bound. The check
    // reads through the importer's framebuffer, so render() has to come before.
    const auto upload = [&](GlRect rect) {
        glTexSubImage2D(GL_TEXTURE_2D, 0, rect.x, rect.y, rect.width, rect.height, GL_RGBA, GL_UNSIGNED_BYTE,
                        white.data());
        EXPECT_TRUE(PixelsAre(rect, kWhite));
    };
    for (const Rgba& color : {kRed, kGreen, kBlue}) {
        const auto render = [&] {
            glBindFramebuffer(GL_FRAMEBUFFER, exporter);
            DrawRect(Whole(), color);
            glFinish();
            glBindFramebuffer(GL_FRAMEBUFFER, importer);
        };
        render();
        EXPECT_TRUE(PixelsAre({0, 0, 50, 40}, color));
        // Rows 0 to 19 turn white, while rows 20 to 39 must keep the colour that the exporter
        // drew.
        upload({0, 0, 50, 20});
        EXPECT_TRUE(PixelsAre({0, 20, 50, 20}, color));
        // The exporter draws over the image after the importer has written to it, so the next
        // upload can't rely on what the first one found out about its state.
        render();
        upload({0, 0, 50, 40});
    }
}

TEST_F(ExternalMemoryTest, ATextureHasToFitWithAllItsLevels) {
    const GLuint memory = Import(Bytes(16384));
    GLint value = GL_TRUE;
    glMemoryObjectParameterivEXT(memory, GL_PROTECTED_MEMORY_OBJECT_EXT, &value);
    // The object hasn't been made dedicated, so a query that wrote its answer would put GL_FALSE
    // here. The GL_TRUE from above remains because nothing is written.
    glGetMemoryObjectParameterivEXT(memory, GL_DEDICATED_MEMORY_OBJECT_EXT, &value);
    EXPECT_EQ(value, GL_TRUE) << "parameters can't be read back";
    value = GL_FALSE;
    NewEmptyTexture(GL_TEXTURE_2D);
    EXPECT_GL_ERROR(glTexStorageMem2DEXT(GL_TEXTURE_2D, 1, GL_RGBA8, 64, 64, memory, 0), GL_INVALID_OPERATION,
                    "protected");
    glMemoryObjectParameterivEXT(memory, GL_PROTECTED_MEMORY_OBJECT_EXT, &value);
    // The level takes 64 * 64 * 4 = 16384 bytes, the whole memory, so an offset of 1 is already
    // too much. So is a second level, which needs another 32 * 32 * 4 = 4096.
    EXPECT_GL_ERROR(glTexStorageMem2DEXT(GL_TEXTURE_2D, 1, GL_RGBA8, 64, 64, memory, 1), GL_INVALID_VALUE,
                    "not large");
    EXPECT_GL_ERROR(glTexStorageMem2DEXT(GL_TEXTURE_2D, 2, GL_RGBA8, 64, 64, memory, 0), GL_INVALID_VALUE);

    // The texture may try again.
    EXPECT_GL_ERROR(glTexStorageMem2DEXT(GL_TEXTURE_2D, 1, GL_RGBA8, 64, 64, memory, 0), GL_NO_ERROR);
    // The last texel lies at 63 * 256 + 63 * 4 = 16380, so the level ends with the memory's last
    // byte.
    glTexSubImage2D(GL_TEXTURE_2D, 0, 63, 63, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &kYellow);
    EXPECT_TRUE(Same(Exported(16380, 4), {255, 255, 0, 255}));
}

TEST_F(ExternalMemoryTest, ASharedBufferIsTheMemoryOfItsDescriptor) {
    EXPECT_GL_ERROR(glCreateSharedBufferTOVN(0, GL_UNCACHED_TOVN, 1, &fd), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glCreateSharedBufferTOVN(64, GL_NONE, 1, &fd), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glCreateSharedBufferTOVN(64, GL_UNCACHED_TOVN, 8, &fd), GL_INVALID_OPERATION);
    // The descriptor goes to fd, so Exported() reads the shared buffer just as it does an import.
    glCreateSharedBufferTOVN(64, GL_UNCACHED_TOVN, 1, &fd);
    EXPECT_GL_ERROR(glBindSharedBufferTOVN(kRead, 64, fd), GL_INVALID_OPERATION, "unable to locate");
    glBindBuffer(kRead, 100);
    EXPECT_GL_ERROR(glBindSharedBufferTOVN(kRead, 1 << 20, fd), GL_INVALID_OPERATION);
    EXPECT_GL_ERROR(glBufferStorageExternalEXT(GL_TEXTURE_2D, 4, 64, nullptr, 0), GL_INVALID_ENUM,
                    "offset must be zero");
    EXPECT_GL_ERROR(glBufferStorageExternalEXT(kRead, 0, 64, nullptr, 0), GL_INVALID_OPERATION,
                    "unable to unpack");
    glBindSharedBufferTOVN(kRead, 64, fd);
    // A bound shared buffer can't be given a new store, unlike the buffer over a memory object in
    // the first test.
    EXPECT_GL_ERROR(glBufferData(kRead, 64, nullptr, GL_STATIC_DRAW), GL_INVALID_OPERATION);

    const Bytes bytes = RandomBytes(64);
    glBufferSubData(kRead, 0, 64, bytes.data());
    EXPECT_TRUE(Same(Exported(0, 64), bytes));
    glDestroySharedBufferTOVN(fd);
    // The buffer outlives the destroyed descriptor. Its bytes are checked by direct reading and by
    // a GL copy.
    EXPECT_TRUE(Same(Contents(kRead), bytes));
    EXPECT_TRUE(Same(CopyOf(kRead, 64), bytes));
}

TEST_F(ExternalMemoryTest, AClientBufferOfTheWindowSystemBecomesAStore) {
    const EGLClientBuffer client = windowtest::CreateBuffer({.width = 64});
    const Bytes bytes = RandomBytes(64);
    std::ranges::copy(bytes, windowtest::BufferRow(client, 0));
    glBindBuffer(kRead, 100);
    EXPECT_GL_ERROR(glBufferStorageExternalEXT(kRead, 0, 1 << 20, client, 0), GL_INVALID_VALUE);
    glBufferStorageExternalEXT(kRead, 0, 64, client, 0);
    // The test gives up its own hold before it reads, so the bytes are there only if the store
    // keeps the memory alive.
    windowtest::DestroyBuffer(client);
    EXPECT_TRUE(Same(CopyOf(kRead, 64), bytes));
}

// A texture that gets levels of its own parts from the image, with the pixels that it has shown.
TEST_F(ExternalMemoryTest, AnEglImageIsLeftAloneByNewLevels) {
    const std::vector<Rgba> red(4 * 4, kRed), green(4 * 4, kGreen);
    const GLuint source = NewTexture(4, 4, red.data());
    const EGLImageKHR image = eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                                                EGLClientBuffer(uintptr_t(source)), nullptr);
    NewEmptyTexture(GL_TEXTURE_2D);
    glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 4, 4, 0, GL_RGBA, GL_UNSIGNED_BYTE, green.data());
    EXPECT_TRUE(Same(Sampled(4, 4), green));

    NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
    glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
    // The 4x4 level came from the image, and the chain needs levels of 2x2 and 1x1. Level 2 turns
    // out red, so the new levels were made from the image's pixels.
    glGenerateMipmap(GL_TEXTURE_2D);
    EXPECT_TRUE(Same(Sampled(1, 1, 2), {kRed}));
    // By now the texture has its own copy of level 0. If it still shared the image's, this green
    // would show up in the source, which the last check expects to be red.
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 4, 4, GL_RGBA, GL_UNSIGNED_BYTE, green.data());
    glBindTexture(GL_TEXTURE_2D, source);
    EXPECT_TRUE(Same(Sampled(4, 4), red));
}

TEST_F(ExternalMemoryTest, ARenderbufferWithNewStorageLeavesTheOldToItsEglImage) {
    BindNewFramebuffer();
    const uintptr_t renderbuffer = Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, 4, 4);
    Clear(kRed);
    const EGLImageKHR image =
        eglCreateImageKHR(display, context, EGL_GL_RENDERBUFFER_KHR, EGLClientBuffer(renderbuffer), nullptr);
    // The image was made from the 4x4 storage and keeps it, red, while the renderbuffer goes on
    // with 8x8.
    glRenderbufferStorage(GL_RENDERBUFFER, GL_RGBA8, 8, 8);
    Clear(kGreen);
    EXPECT_TRUE(PixelsAre({0, 0, 8, 8}, kGreen));

    NewEmptyTexture(GL_TEXTURE_EXTERNAL_OES);
    glEGLImageTargetTexture2DOES(GL_TEXTURE_EXTERNAL_OES, image);
    UseFragmentShader(R"(#version 320 es
        #extension GL_OES_EGL_image_external_essl3 : require
        uniform lowp samplerExternalOES source; out lowp vec4 color;
        void main() { color = texture(source, vec2(0.5)); })");
    // The framebuffer is green before this draw, so red in all 8x8 pixels can only come from the
    // old storage, sampled through the image.
    DrawQuad();
    EXPECT_TRUE(PixelsAre({0, 0, 8, 8}, kRed));
}

TEST_F(ExternalMemoryTest, SemaphoresAreNames) {
    const GLuint semaphore = Gen(glGenSemaphoresKHR);
    // A generated name counts as a semaphore at once, whereas a texture's name does so after its
    // first binding.
    EXPECT_TRUE(glIsSemaphoreKHR(semaphore));
    glDeleteSemaphoresKHR(1, &semaphore);
    EXPECT_FALSE(glIsSemaphoreKHR(semaphore));
}

}  // namespace
