/*
 * Calls the buffer functions of OpenGL ES in small scenes and compares names, errors, contents and
 * pixels with what the calls before must have led to. Several tests bind a buffer, queue GPU work
 * that reads it, change it, and then check that the work got the old bytes and later reads get the
 * new ones. The pace set through pvntest decides when queued work runs, so it is chosen before the
 * commands whose overlap a test needs, and after a restart with other driver settings. TakeTraffic
 * and LiveMemory show what the results alone can't, such as bytes copied and memory in use.
 */
#include "tests/driver/storage/storagetest.h"

namespace {

constexpr GLenum kArray = GL_ARRAY_BUFFER, kRead = GL_COPY_READ_BUFFER, kWrite = GL_COPY_WRITE_BUFFER;

using BufferTest = StorageTest;

// Binds one name at five places, two plain targets and three indexed ones, then deletes it.
// Deletion in the current context has to reset the bindings to 0, so the five queries at the end
// must give five zeros.
TEST_F(BufferTest, ANameGetsItsBufferAtTheFirstBindAndLosesItEverywhere) {
    const GLuint name = Gen(glGenBuffers);
    EXPECT_FALSE(glIsBuffer(name));
    glBindBuffer(kArray, name);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, name);
    glBufferData(kArray, 64, nullptr, GL_STREAM_READ);
    // The indexed binds also set the general GL_UNIFORM_BUFFER binding. The query of the usage
    // below goes through it and must find what was given through kArray.
    glBindBufferRange(GL_UNIFORM_BUFFER, 2, name, 32, 16);
    glBindBufferBase(GL_UNIFORM_BUFFER, 5, name);
    glBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 1, name);
    glBindBuffer(kRead, 777);  // never generated
    EXPECT_TRUE(glIsBuffer(name));
    EXPECT_TRUE(glIsBuffer(777));
    EXPECT_EQ(BufferParameter(GL_UNIFORM_BUFFER, GL_BUFFER_USAGE), GL_STREAM_READ);

    // The buffer is mapped when it is deleted. Deletion unmaps it, so no glUnmapBuffer follows.
    ASSERT_TRUE(glMapBufferRange(kArray, 0, 64, GL_MAP_WRITE_BIT));
    glDeleteBuffers(1, &name);
    EXPECT_FALSE(glIsBuffer(name));
    GLint bound[5];
    glGetIntegerv(GL_ARRAY_BUFFER_BINDING, &bound[0]);
    glGetIntegerv(GL_ELEMENT_ARRAY_BUFFER_BINDING, &bound[1]);
    glGetIntegeri_v(GL_UNIFORM_BUFFER_BINDING, 2, &bound[2]);
    glGetIntegeri_v(GL_UNIFORM_BUFFER_BINDING, 5, &bound[3]);
    glGetIntegeri_v(GL_TRANSFORM_FEEDBACK_BUFFER_BINDING, 1, &bound[4]);
    EXPECT_EQ(std::ranges::count(bound, 0), 5);
}

// Deleting a buffer unbinds it in the current context but not in others. The store has to last
// until the first context lets go of it, although the name stands for no buffer any more. Contents
// therefore gets at it by the old binding.
TEST_F(BufferTest, ABufferLivesWhileAnotherContextHasItBound) {
    const Bytes bytes = RandomBytes(100);
    const GLuint buffer = NewBuffer(kArray, bytes);
    MakeCurrent(NewContext(context));
    glDeleteBuffers(1, &buffer);
    MakeCurrent(context, surface);
    EXPECT_FALSE(glIsBuffer(buffer));
    EXPECT_TRUE(Same(Contents(kArray), bytes));
}

TEST_F(BufferTest, RefusedCallsChangeNothing) {
    const Bytes bytes = RandomBytes(64), other = RandomBytes(64);
    const GLuint buffer = NewBuffer(kArray, bytes);
    glBindBuffer(kRead, buffer);
    // Adding 32 to this offset goes 17 past the largest GLintptr: (max - 15) + 32 = max + 17. A
    // range check that adds first could wrap to a negative end and let it pass.
    const GLintptr huge = std::numeric_limits<GLintptr>::max() - 15;
    GLint value;
    void* pointer;

    EXPECT_GL_ERROR(glGenBuffers(-1, nullptr), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glDeleteBuffers(-1, nullptr), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glBindBuffer(GL_TEXTURE_2D, buffer), GL_INVALID_ENUM);
    // Both the target and the size are wrong. GL_INVALID_VALUE is expected, so the size has to be
    // looked at first.
    EXPECT_GL_ERROR(glBufferData(GL_TEXTURE_2D, -1, nullptr, GL_STATIC_DRAW), GL_INVALID_VALUE,
                    "size -1 is negative");
    EXPECT_GL_ERROR(glBufferData(kArray, 8, nullptr, GL_STREAM_COPY + 1), GL_INVALID_ENUM);
    EXPECT_GL_ERROR(glBufferData(kWrite, 8, nullptr, GL_STATIC_DRAW), GL_INVALID_OPERATION);
    if (sizeof(GLintptr) > 4) {
        EXPECT_GL_ERROR(glBufferData(kArray, huge, nullptr, GL_STATIC_DRAW), GL_OUT_OF_MEMORY);
    }
    EXPECT_GL_ERROR(glBufferStorageEXT(GL_TEXTURE_2D, 8, nullptr, 0), GL_INVALID_ENUM);
    EXPECT_GL_ERROR(glBufferStorageEXT(kArray, 8, nullptr, GL_MAP_PERSISTENT_BIT_EXT), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glBufferStorageEXT(kArray, 8, nullptr, GL_MAP_COHERENT_BIT_EXT), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glBufferStorageEXT(kArray, 8, nullptr, GL_MAP_FLUSH_EXPLICIT_BIT), GL_INVALID_VALUE);

    // Against a buffer of 64 bytes, 1 + 64 ends one byte too late. Then come a negative offset, a
    // negative size and the sum that overflows. In the copy the offset is that of the source.
    for (const auto& [offset, size] :
         {std::pair<GLintptr, GLsizeiptr>{1, 64}, {-1, 4}, {4, -1}, {huge, 32}}) {
        EXPECT_GL_ERROR(glBufferSubData(kArray, offset, size, other.data()), GL_INVALID_VALUE);
        EXPECT_GL_ERROR(glMapBufferRange(kArray, offset, size, GL_MAP_WRITE_BIT), GL_INVALID_VALUE);
        EXPECT_GL_ERROR(glCopyBufferSubData(kArray, kRead, offset, 0, size), GL_INVALID_VALUE);
    }
    EXPECT_GL_ERROR(glCopyBufferSubData(kArray, kRead, 0, 4, 5), GL_INVALID_VALUE, "overlap");
    EXPECT_GL_ERROR(glCopyBufferSubData(kArray, kWrite, 0, 0, 4), GL_INVALID_OPERATION);
    // The offset of -1 alone would be GL_INVALID_VALUE. The length of 0 is expected to win with
    // GL_INVALID_OPERATION.
    EXPECT_GL_ERROR(glMapBufferRange(kArray, -1, 0, GL_MAP_READ_BIT), GL_INVALID_OPERATION,
                    "must not be zero");
    EXPECT_GL_ERROR(glMapBufferRange(kArray, 0, 4, GL_MAP_READ_BIT | 0x100), GL_INVALID_VALUE);
    for (const GLbitfield access :
         {0, GL_MAP_READ_BIT | GL_MAP_FLUSH_EXPLICIT_BIT, GL_MAP_READ_BIT | GL_MAP_UNSYNCHRONIZED_BIT}) {
        EXPECT_GL_ERROR(glMapBufferRange(kArray, 0, 4, access), GL_INVALID_OPERATION);
    }
    EXPECT_GL_ERROR(glUnmapBuffer(kArray), GL_INVALID_OPERATION);
    EXPECT_GL_ERROR(glGetBufferParameteriv(kArray, GL_BUFFER_MAP_POINTER, &value), GL_INVALID_ENUM);
    EXPECT_GL_ERROR(glGetBufferPointerv(kWrite, GL_BUFFER_MAP_POINTER, &pointer), GL_INVALID_OPERATION);

    EXPECT_GL_ERROR(glBindBufferBase(kArray, 0, buffer), GL_INVALID_ENUM);
    EXPECT_GL_ERROR(glBindBufferBase(GL_ATOMIC_COUNTER_BUFFER, 6, buffer), GL_INVALID_VALUE,
                    "ATOMIC_COUNTER");
    EXPECT_GL_ERROR(glBindBufferRange(GL_UNIFORM_BUFFER, 84, buffer, 0, 4), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glBindBufferRange(GL_UNIFORM_BUFFER, 0, buffer, 0, 6), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glBindBufferRange(GL_UNIFORM_BUFFER, 0, buffer, 16, 4), GL_INVALID_VALUE,
                    "OFFSET_ALIGNMENT");
    EXPECT_GL_ERROR(glBindBufferRange(GL_SHADER_STORAGE_BUFFER, 0, buffer, -64, 4), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glBindBufferRange(GL_TRANSFORM_FEEDBACK_BUFFER, 0, buffer, 0, 0), GL_INVALID_VALUE);

    // From here on the buffer is mapped, and kRead names the same one. The mapping covers bytes 8
    // to 15 and the calls below name others, but a mapping that isn't persistent blocks the whole
    // buffer.
    ASSERT_TRUE(glMapBufferRange(kArray, 8, 8, GL_MAP_WRITE_BIT));
    EXPECT_GL_ERROR(glMapBufferRange(kRead, 0, 4, GL_MAP_READ_BIT), GL_INVALID_OPERATION);
    EXPECT_GL_ERROR(glBufferSubData(kArray, 0, 4, other.data()), GL_INVALID_OPERATION);
    EXPECT_GL_ERROR(glCopyBufferSubData(kArray, kRead, 0, 4, 4), GL_INVALID_OPERATION);
    EXPECT_GL_ERROR(glFlushMappedBufferRange(kArray, 0, 4), GL_INVALID_OPERATION);
    EXPECT_TRUE(glUnmapBuffer(kArray));
    EXPECT_TRUE(Same(Contents(kArray), bytes));
}

TEST_F(BufferTest, AnImmutableStoreCanStayMapped) {
    const GLbitfield flags = GL_MAP_WRITE_BIT | GL_MAP_PERSISTENT_BIT_EXT;
    glBindBuffer(kRead, 1);
    glBufferStorageEXT(kRead, 64, nullptr, flags);
    EXPECT_EQ(BufferParameter(kRead, GL_BUFFER_STORAGE_FLAGS_EXT), GLint(flags));
    EXPECT_EQ(BufferParameter(kRead, GL_BUFFER_IMMUTABLE_STORAGE_EXT), GL_TRUE);
    EXPECT_GL_ERROR(glMapBufferRange(kRead, 0, 4, GL_MAP_READ_BIT | GL_MAP_COHERENT_BIT_EXT),
                    GL_INVALID_OPERATION);
    EXPECT_EQ(messages.size(), 2u);

    // The mapping is persistent but not coherent, so a write counts for GL once it has been
    // flushed. The flag for explicit flushes belongs to the mapping; as a flag of the store it
    // would be refused.
    auto* mapped = static_cast<uint8_t*>(glMapBufferRange(kRead, 0, 64, flags | GL_MAP_FLUSH_EXPLICIT_BIT));
    ASSERT_TRUE(mapped);
    EXPECT_GL_ERROR(glBufferData(kRead, 8, nullptr, GL_STATIC_DRAW), GL_INVALID_OPERATION);
    EXPECT_GL_ERROR(glBufferStorageEXT(kRead, 8, nullptr, 0), GL_INVALID_OPERATION);
    const Bytes bytes = RandomBytes(64);
    std::memcpy(mapped, bytes.data(), 32);
    glFlushMappedBufferRange(kRead, 0, 32);
    glBufferSubData(kRead, 32, 32, &bytes[32]);
    NewBuffer(kWrite, Bytes(64));
    glCopyBufferSubData(kRead, kWrite, 0, 0, 64);
    EXPECT_TRUE(Same(Contents(kWrite), bytes));
    EXPECT_TRUE(BufferParameter(kRead, GL_BUFFER_MAPPED));
}

// Nothing tells the driver of the writes. The GPU's cache has the bytes of the dispatch before.
TEST_F(BufferTest, TheGpuSeesWhatIsWrittenToALastingMapping) {
    const GLbitfield flags = GL_MAP_WRITE_BIT | GL_MAP_PERSISTENT_BIT_EXT | GL_MAP_COHERENT_BIT_EXT;
    glBindBuffer(GL_SHADER_STORAGE_BUFFER, 1);
    glBufferStorageEXT(GL_SHADER_STORAGE_BUFFER, 4, nullptr, flags);
    auto* word = static_cast<GLuint*>(glMapBufferRange(GL_SHADER_STORAGE_BUFFER, 0, 4, flags));
    ASSERT_TRUE(word);
    glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, 1);
    // Made last, so that the general GL_SHADER_STORAGE_BUFFER binding refers to it when the
    // results are read.
    NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 1, {0, 0, 0});
    glUseProgram(BuildProgram({{GL_COMPUTE_SHADER, R"(
        layout(local_size_x = 1) in;
        layout(location = 0) uniform int i;
        layout(binding = 0) readonly buffer Mapped { uint word; };
        layout(binding = 1, std430) buffer Seen { uint seen[]; };
        void main() { seen[i] = word; })"}}));
    // Pass i puts i + 5 into the mapping and lets the shader copy it to seen[i], which gives 5, 6
    // and 7. A stale cache would repeat an earlier number, such as 5, 5, 5.
    for (GLint i = 0; i < 3; ++i) {
        *word = GLuint(i + 5);
        glUniform1i(0, i);
        glDispatchCompute(1, 1, 1);
        // Without waiting, the next pass could overwrite the word before this dispatch reads it.
        glFinish();
    }
    EXPECT_EQ(ReadBuffer<GLuint>(GL_SHADER_STORAGE_BUFFER, 3), (std::vector<GLuint>{5, 6, 7}));
}

// In every way of writing a buffer, whether the copy that reads it is recorded or submitted.
TEST_F(BufferTest, CommandsKeepTheContentsThatTheyWereGiven) {
    constexpr int kSize = 40000;  // more than one copy by the GPU takes
    const auto mapAndWrite = [](GLbitfield access, int offset, const Bytes& bytes) {
        void* mapped = glMapBufferRange(kRead, offset, GLsizeiptr(bytes.size()), GL_MAP_WRITE_BIT | access);
        ASSERT_TRUE(mapped);
        std::memcpy(mapped, bytes.data(), bytes.size());
        // Flush offsets count from the start of the mapping, not of the buffer. The second half
        // goes first, so the driver can't count on rising offsets: for 37998 bytes 18999 to 37997,
        // then 0 to 18998.
        if (access & GL_MAP_FLUSH_EXPLICIT_BIT) {
            const auto half = GLsizeiptr(bytes.size() / 2);
            glFlushMappedBufferRange(kRead, half, GLsizeiptr(bytes.size()) - half);
            glFlushMappedBufferRange(kRead, 0, half);
        }
        glUnmapBuffer(kRead);
    };
    struct Way {
        const char* name;
        int offset;
        std::function<void(int offset, const Bytes&)> write;
    };
    using std::bind_front;
    const auto subData = [](int offset, const Bytes& b) {
        glBufferSubData(kRead, offset, GLsizeiptr(b.size()), b.data());
    };
    // An offset of 1001 leaves 1001 bytes at either end: 40000 - 2 * 1001 = 37998 bytes are
    // written, and the rest must survive. Unsynchronized writing goes together with a new or
    // invalidated store here, since otherwise it could hit bytes that the copy still needs.
    const Way ways[] = {
        {"all", 0, subData},
        {"a part", 1001, subData},
        {"new data", 0, [](int, const Bytes& b) { glBufferData(kRead, kSize, b.data(), GL_STREAM_DRAW); }},
        {"map", 0, bind_front(mapAndWrite, 0)},
        {"map a part", 1001, bind_front(mapAndWrite, 0)},
        {"invalidate", 0, bind_front(mapAndWrite, GL_MAP_INVALIDATE_BUFFER_BIT | GL_MAP_UNSYNCHRONIZED_BIT)},
        {"invalidate a part", 1001,
         bind_front(mapAndWrite, GL_MAP_INVALIDATE_RANGE_BIT | GL_MAP_FLUSH_EXPLICIT_BIT)},
        {"orphan", 0,
         [&](int, const Bytes& b) {
             // Gives the buffer a fresh store without contents. The copy keeps the old one, which
             // is why the unsynchronized mapping has nothing to wait for.
             glBufferData(kRead, kSize, nullptr, GL_STREAM_DRAW);
             mapAndWrite(GL_MAP_UNSYNCHRONIZED_BIT, 0, b);
         }},
    };
    const std::map<std::string, int64_t> tooLargeToRename = {{"renameMaxSize", 4096}};
    for (const auto& settings :
         {{}, kWithoutRenames, tooLargeToRename, {{"deferredSubResourceUpdateOff", 1}}}) {
        RestartWith(settings);
        // Puts the GPU's work off, so that the copy is still outstanding when its source changes.
        // If it ran at once, mistakes would stay hidden.
        pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
        for (const Way& way : ways) {
            for (const bool submitted : {false, true}) {
                SCOPED_TRACE(testing::Message()
                             << way.name << ", submitted " << submitted << ", " << settings.size());
                const Bytes old = RandomBytes(kSize), written = RandomBytes(kSize - 2 * way.offset);
                NewBuffer(kRead, old);
                NewBuffer(kWrite, Bytes(kSize));
                glCopyBufferSubData(kRead, kWrite, 0, 0, kSize);
                if (submitted) glFlush();
                way.write(way.offset, written);

                Bytes expected = old;
                std::ranges::copy(written, expected.begin() + way.offset);
                EXPECT_TRUE(Same(Contents(kWrite), old));
                EXPECT_TRUE(Same(Contents(kRead), expected));
            }
        }
    }
}

TEST_F(BufferTest, UpdatesOfABusyBufferDontWait) {
    for (const auto& settings : {{}, kWithoutRenames}) {
        RestartWith(settings);
        const Bytes bytes = RandomBytes(256);
        NewBuffer(kRead, bytes);
        NewBuffer(kWrite, bytes);
        // Work of the setup must be over before the pace changes, or a later step could wait for
        // it in vain.
        glFinish();
        pvntest::SetPace(pvntest::Pace::OnRequest);  // a wait would be endless
        glCopyBufferSubData(kRead, kWrite, 0, 0, 256);
        glBufferSubData(kRead, 16, 16, bytes.data());
        glFlush();
        glBufferSubData(kRead, 32, 16, bytes.data());
        EXPECT_TRUE(glMapBufferRange(kRead, 128, 16, GL_MAP_WRITE_BIT | GL_MAP_UNSYNCHRONIZED_BIT));
        glBufferData(kRead, 256, bytes.data(), GL_STREAM_DRAW);
        // Lets the outstanding work finish, so that the next restart has nothing to wait for.
        pvntest::SetPace(pvntest::Pace::AtOnce);
        pvntest::Run();
    }
}

// A draw reads what is updated. If the buffer may leave its memory to it, the GPU copies the rest.
TEST_F(BufferTest, SettingsLimitWhatAnUpdateMoves) {
    constexpr int64_t kSize = 1 << 18;
    struct Case {
        std::map<std::string, int64_t> settings;
        bool moves;
    };
    // The buffer has exactly kSize bytes, 262144, so a maximum of kSize - 1 is just too small, and
    // with renameAlwaysBelowSize at kSize the buffer isn't below it. Then renameMinPercent
    // matters: the update of 16 bytes is about 0.006 percent, enough if the minimum is 0.
    const Case cases[] = {
        {{}, true},
        {{{"renameMaxSize", kSize - 1}}, false},
        {{{"renameAlwaysBelowSize", kSize}}, false},
        {{{"renameAlwaysBelowSize", kSize}, {"renameMinPercent", 0}}, true},
        {{{"disablePboBlitsAndRenames", 1}}, false},
        {kWithoutRenames, false},
    };
    for (const auto& [settings, moves] : cases) {
        SCOPED_TRACE(testing::PrintToString(settings));
        RestartWith(settings);
        UseFragmentShader(
            "layout(binding = 0) uniform Block { vec4 tint; }; out vec4 color;"
            "void main() { color = tint; }");
        const float colors[][4] = {{1, 0, 0, 1}, {0, 1, 0, 1}};
        glBindBufferBase(GL_UNIFORM_BUFFER, 0, NewBuffer(GL_UNIFORM_BUFFER, Bytes(kSize)));
        glFinish();
        pvntest::TakeTraffic();
        // The first pass draws the left half red, the second rewrites the same 16 bytes and draws
        // the right half green. The left must stay red although its draw may not have run when the
        // colour changes.
        for (int i = 0; i < 2; ++i) {
            glBufferSubData(GL_UNIFORM_BUFFER, 0, sizeof colors[i], colors[i]);
            glViewport(32 * i, 0, 32, 64);
            DrawQuad();
        }
        EXPECT_TRUE(PixelsAre({0, 0, 32, 64}, kRed));
        EXPECT_TRUE(PixelsAre({32, 0, 32, 64}, kGreen));
        // A move copies at least the 262144 - 16 = 262128 bytes that the update doesn't supply.
        // The pixels must be right with or without it.
        EXPECT_EQ(pvntest::TakeTraffic().copied >= uint64_t(kSize - 16), moves);
    }
}

TEST_F(BufferTest, AnUnsynchronizedMappingLiesBesideAnUpdate) {
    for (const auto& settings : {{}, kWithoutRenames}) {
        RestartWith(settings);
        Bytes bytes = RandomBytes(256);
        NewBuffer(kRead, bytes);
        NewBuffer(kWrite, bytes);
        pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
        glCopyBufferSubData(kRead, kWrite, 0, 0, 256);
        // The assignment changes the expected bytes and yields the address to send, so both stay
        // alike. The pending copy still reads the old ones.
        glBufferSubData(kRead, 0, 16, &(bytes[0] = 1));
        // Byte 128 is written without waiting. If the update has moved the buffer, the mapping
        // must lie in the new memory, and a GPU copy of the old contents that runs later mustn't
        // cover the byte again.
        void* mapped = glMapBufferRange(kRead, 128, 1, GL_MAP_WRITE_BIT | GL_MAP_UNSYNCHRONIZED_BIT);
        *static_cast<uint8_t*>(mapped) = ++bytes[128];
        glUnmapBuffer(kRead);
        EXPECT_TRUE(Same(Contents(kRead), bytes));
    }
}

TEST_F(BufferTest, DrawsFollowABufferThatIsChangedThroughAnotherTarget) {
    const GLuint program =
        BuildProgram("in vec2 position; void main() { gl_Position = vec4(position, 0, 1); }",
                     "layout(binding = 0) uniform Block { vec4 tint; };"
                     "out vec4 color; void main() { color = tint; }");
    const float left[] = {-1, -1, 0, -1, -1, 1, 0, 1}, right[] = {0, -1, 1, -1, 0, 1, 1, 1};
    const float red[] = {1, 0, 0, 1}, green[] = {0, 1, 0, 1};
    glUseProgram(program);
    // Buffers 1 and 2 hold the vertices and the colour. glVertexAttribPointer keeps the buffer
    // bound at that moment, so unbinding kArray afterwards leaves the input intact.
    glBindBuffer(kArray, 1);
    glBufferData(kArray, sizeof left, left, GL_STATIC_DRAW);
    glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
    glEnableVertexAttribArray(0);
    glBindBuffer(kArray, 0);
    glBindBufferBase(GL_UNIFORM_BUFFER, 0, 2);
    glBufferData(GL_UNIFORM_BUFFER, sizeof red, red, GL_STATIC_DRAW);
    glBindBuffer(kRead, 1);
    glBindBuffer(kWrite, 2);
    glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);

    // New contents come through the copy targets, and neither the attribute nor the uniform
    // binding is set again. The driver itself must carry the new stores over to them, or the
    // second strip would repeat the red left half.
    glBufferData(kRead, sizeof right, right, GL_STATIC_DRAW);
    glBufferData(kWrite, sizeof green, green, GL_STATIC_DRAW);
    glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
    EXPECT_TRUE(PixelsAre({0, 0, 32, 64}, kRed, kGreen));
}

TEST_F(BufferTest, DrawsFollowAUniformBufferThatPixelsAreReadInto) {
    glUseProgram(BuildProgram(
        "void main() { gl_Position = vec4(gl_VertexID / 2 * 4 - 1, gl_VertexID % 2 * 4 - 1, 0, 1); }",
        "layout(binding = 0) uniform Block { highp uint pixel; };"
        "out vec4 color; void main() { color = pixel == 0u ? vec4(1, 0, 0, 1) : vec4(0, 1, 0, 1); }"));
    const GLuint zeros[4] = {};
    glBindBufferBase(GL_UNIFORM_BUFFER, 0, 1);
    glBufferData(GL_UNIFORM_BUFFER, sizeof zeros, zeros, GL_STATIC_DRAW);
    glDrawArrays(GL_TRIANGLES, 0, 3);
    glBindBuffer(GL_PIXEL_PACK_BUFFER, 1);
    // With a pack buffer bound, nullptr means offset 0. The red pixel has nonzero bytes, so the
    // uniform is no longer 0 and the next draw must be green.
    glReadPixels(0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
    glBindBuffer(GL_PIXEL_PACK_BUFFER, 0);
    glDrawArrays(GL_TRIANGLES, 0, 3);
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
}

TEST_F(BufferTest, ABufferThatPixelsAreReadIntoGetsMemoryThatTheCpuCaches) {
    constexpr uint64_t kTypeAndCache = 0x0C00FF00, kCachedBuffer = 0x0C000300;
    for (const GLsizeiptr size : {16'384, 1'000'000, 8'000'000}) {
        glBindBuffer(GL_PIXEL_PACK_BUFFER, 1);
        glBufferData(GL_PIXEL_PACK_BUFFER, size, nullptr, GL_STREAM_READ);
        for (int i = 0; i < 2; ++i) glReadPixels(0, 0, 64, 64, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
        // The driver may put the buffer into a larger allocation, hence at least its size and not
        // exactly that.
        EXPECT_TRUE(std::ranges::any_of(pvntest::LiveMemory(), [&](const pvntest::MemoryInfo& memory) {
            return memory.size >= uint64_t(size) && (memory.flags & kTypeAndCache) == kCachedBuffer;
        })) << size;
    }
}

TEST_F(BufferTest, AFailedUploadIsReported) {
    const Bytes bytes = RandomBytes(1 << 20);
    glBindBuffer(kArray, 1);
    pvntest::FailAllocation(1);
    glBufferData(kArray, GLsizeiptr(bytes.size()), bytes.data(), GL_STATIC_DRAW);
    // The driver may have made room and tried again.
    if (glGetError() == GL_OUT_OF_MEMORY) glBufferSubData(kArray, 0, GLsizeiptr(bytes.size()), bytes.data());
    // The bytes must be there on either path. After GL_OUT_OF_MEMORY that means the store still
    // has its full size, or glBufferSubData couldn't fill it.
    EXPECT_TRUE(Same(Contents(kArray), bytes));
}

// The barrier's commands are recorded by the copy. They must not keep its buffers in use behind glFinish.
TEST_F(GlTest, ACopyBehindABarrierEndsWithTheFlush) {
    GLuint buffers[3];
    glGenBuffers(3, buffers);
    glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, buffers[0]);
    glBindBuffer(GL_COPY_READ_BUFFER, buffers[1]);
    glBindBuffer(GL_COPY_WRITE_BUFFER, buffers[2]);
    for (GLenum target : {GL_SHADER_STORAGE_BUFFER, GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER}) {
        glBufferData(target, 4096, nullptr, GL_DYNAMIC_COPY);
    }
    const EGLContext other = NewContext(context);
    glUseProgram(BuildProgram(
        {{GL_COMPUTE_SHADER, "layout(local_size_x = 1) in; buffer B { int b; }; void main() { b = 1; }"}}));
    glDispatchCompute(1, 1, 1);
    glMemoryBarrier(GL_ALL_BARRIER_BITS);
    glCopyBufferSubData(GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, 0, 0, 4096);
    glFinish();

    MakeCurrent(other);
    ListenForMessages();
    glBindBuffer(GL_COPY_READ_BUFFER, buffers[2]);
    // Mapping for reading has to wait for writes to the buffer. After glFinish none may be left,
    // so no message may speak of pending work.
    EXPECT_TRUE(glMapBufferRange(GL_COPY_READ_BUFFER, 0, 4096, GL_MAP_READ_BIT));
    for (const std::string& message : messages)
        EXPECT_EQ(message.find("pending work"), std::string::npos) << message;
}

}  // namespace
