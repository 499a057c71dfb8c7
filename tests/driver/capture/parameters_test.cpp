/*
 * Checks how arrays, strings, handles and outputs of GL and EGL calls are recorded, for valid
 * calls as well as refused ones. The tests make calls inside Capture, then take a cursor from
 * file.Calls, step over the plain words in front and read the pointer's item with Tagged. An item
 * tells by its tag whether data, a null pointer, a plain value or an omission was recorded. Many
 * calls pass memory from AtEndOfMemory that is shorter than their arguments claim, to show that
 * capture copes with what is missing and fills up with zeros.
 */
#include <climits>

#include "tests/driver/capture/capturetest.h"
#include "tests/driver/capture/guardedbytes.h"

// How much of what lies behind a command's pointers goes into its record.

namespace {

using enum UlxLogCall;
using Words = std::vector<uint32_t>;

// One call and the array expected in its record. The count is in elements: floats for
// glUniform3fv, but bytes for pixels and indices. The text names the case when it fails.
struct CountCase {
    const char* text;
    UlxLogCall id;
    size_t wordsInFront;
    int count;
    std::function<void()> call;
};
// Variadic because the call contains commas. The lambda captures by reference, so a call sees the
// variables as they are when it runs, not when the table is built.
#define CASE(id, wordsInFront, count, ...) {#__VA_ARGS__, id, wordsInFront, count, [&] { __VA_ARGS__; }}

TEST_F(CaptureTest, ArraysHaveTheCountsOfTheirRules) {
    // Source and target of the calls alike, through three pointer types. At 4096 bytes it is
    // larger than what any case reads or writes through GL.
    static GLint ints[1024];
    const auto floats = reinterpret_cast<GLfloat*>(ints);
    const auto text = reinterpret_cast<GLchar*>(ints);
    constexpr GLenum k2D = GL_TEXTURE_2D, k3D = GL_TEXTURE_3D, kBytes = GL_UNSIGNED_BYTE;
    // Still 0 while the table is built. It gets its value inside Capture, before the cases run.
    GLuint program = 0;
    const auto location = [&](const char* name) { return glGetUniformLocation(program, name); };
    // Puts the old value back, so that the cases don't depend on each other. With a pack alignment
    // of 8, for example, 3 RGBA pixels take 16 bytes instead of 12, and two rows make 32.
    const auto stored = [](GLenum name, GLint value, const std::function<void()>& call) {
        const GLint before = Integer(name);
        glPixelStorei(name, value);
        call();
        glPixelStorei(name, before);
    };
    // A row has 9 bytes, padded to 12 by the default alignment of 4, which makes 24. Alignment 1
    // gives 18, and a row length of 5 gives 2 * 16 = 32. Three skipped rows give 57: 36 skipped,
    // one row of 12 and the 9 of the last. The image height doesn't matter in 2D.
    const auto rgb3x2 = [&] { glTexImage2D(k2D, 0, GL_RGB, 3, 2, 0, GL_RGB, kBytes, ints); };
    // In 3D the image height does count: two images of 3 rows of 12 bytes make 72.
    const auto rgb3x2x2 = [&] { glTexImage3D(k3D, 0, GL_RGB, 3, 2, 2, 0, GL_RGB, kBytes, ints); };

    // clang-format off
    const CountCase cases[] = {
        CASE(GlUniform3fv, 2, 6, glUniform3fv(-1, 2, floats)),
        CASE(GlUniform3fv, 2, 0, glUniform3fv(-1, -2, floats)),
        CASE(GlUniform4fv, 2, 4, glUniform4fv(-1, 0x40000001, floats)),
        CASE(GlProgramUniformMatrix4x3fv, 4, 24, glProgramUniformMatrix4x3fv(0, -1, 2, false, floats)),
        CASE(GlGetFloatv, 1, 4, glGetFloatv(GL_VIEWPORT, floats)),
        CASE(GlGetFloatv, 1, 1, glGetFloatv(GL_LINE_WIDTH, floats)),
        CASE(GlGetFloatv, 1, 0, glGetFloatv(0x1234, floats)),
        CASE(GlGetIntegeri_v, 2, 4, glGetIntegeri_v(GL_COLOR_WRITEMASK, 1, ints)),
        CASE(GlClearBufferfv, 2, 4, glClearBufferfv(GL_COLOR, 0, floats)),
        CASE(GlClearBufferfv, 2, 1, glClearBufferfv(GL_DEPTH, 0, floats)),
        CASE(GlGetUniformfv, 2, 12, glGetUniformfv(program, location("matrix"), floats)),
        CASE(GlGetUniformfv, 2, 0, glGetUniformfv(program, location("picture"), floats)),
        CASE(GlGetUniformfv, 2, 0, glGetUniformfv(program, -1, floats)),
        CASE(GlGetUniformfv, 2, 0, glGetUniformfv(program + 9, 0, floats)),
        CASE(GlGetnUniformfv, 3, 16, glGetnUniformfv(program, location("matrix"), 66, floats)),
        CASE(GlGetActiveUniformBlockiv, 3, 3, glGetActiveUniformBlockiv(program, 0, GL_UNIFORM_BLOCK_ACTIVE_UNIFORM_INDICES, ints)),
        CASE(GlGetActiveUniformBlockiv, 3, 0, glGetActiveUniformBlockiv(program, 1, GL_UNIFORM_BLOCK_ACTIVE_UNIFORM_INDICES, ints)),
        CASE(GlGetActiveUniformBlockiv, 3, 1, glGetActiveUniformBlockiv(program, 1, GL_UNIFORM_BLOCK_DATA_SIZE, ints)),
        CASE(GlGetPerfMonitorCounterInfoAMD, 3, 4, glGetPerfMonitorCounterInfoAMD(0, 0, GL_COUNTER_TYPE_AMD, ints)),
        CASE(GlGetPerfMonitorCounterInfoAMD, 3, 16, glGetPerfMonitorCounterInfoAMD(0, 0, GL_COUNTER_RANGE_AMD, ints)),
        CASE(GlGetProgramInfoLog, 3, 100, glGetProgramInfoLog(program, 100, nullptr, text)),
        CASE(GlBindAttribLocation, 2, 5, glBindAttribLocation(program, 1, "where")),
        CASE(GlInsertEventMarkerEXT, 1, 6, glInsertEventMarkerEXT(0, "marker")),
        CASE(GlInsertEventMarkerEXT, 1, 4, glInsertEventMarkerEXT(4, "marker")),
        CASE(GlDrawRangeElements, 5, 12, glDrawRangeElements(GL_POINTS, 0, 0, 6, GL_UNSIGNED_SHORT, ints)),
        CASE(GlTexImage2D, 8, 24, rgb3x2()),
        CASE(GlTexImage2D, 8, 18, stored(GL_UNPACK_ALIGNMENT, 1, rgb3x2)),
        CASE(GlTexImage2D, 8, 32, stored(GL_UNPACK_ROW_LENGTH, 5, rgb3x2)),
        CASE(GlTexImage2D, 8, 24, stored(GL_UNPACK_IMAGE_HEIGHT, 3, rgb3x2)),
        CASE(GlTexImage2D, 8, 57, stored(GL_UNPACK_SKIP_ROWS, 3, rgb3x2)),
        CASE(GlTexImage3D, 9, 72, stored(GL_UNPACK_IMAGE_HEIGHT, 3, rgb3x2x2)),
        CASE(GlTexSubImage3D, 10, 8, glTexSubImage3D(k3D, 0, 1, 1, 0, 1, 1, 2, GL_RGB, kBytes, ints)),
        CASE(GlReadPixels, 6, 32, stored(GL_PACK_ALIGNMENT, 8, [] { glReadPixels(0, 0, 3, 2, GL_RGBA, kBytes, ints); })),
    };
    // clang-format on

    const CaptureFile file = Capture([&] {
        // The declarations fix some counts of the table: a mat4x3 has 12 floats, and the block's
        // three members give three indices. There is no block 1, so asking for its indices gives
        // none. glGetnUniformfv goes by its buffer size instead, where 66 bytes hold 16 floats.
        program = UseFragmentShader(R"(
            uniform mat4x3 matrix; uniform sampler2D picture; uniform Block { float a, b, c; }; out vec4 color;
            void main() { color = vec4(matrix[3], a + b + c) + texture(picture, vec2(0)); })");
        for (const CountCase& c : cases) c.call();
        // Several cases are refused on purpose, so an error is pending here.
        glGetError();
    });
    // Counted from the end, as building the program has made some of these calls too.
    std::map<UlxLogCall, size_t> left;
    // Counts the cases of each call. The loop below uses this up in the order of the table, which
    // is also the order of the calls.
    for (const CountCase& c : cases) ++left[c.id];
    for (const CountCase& c : cases) {
        std::vector<CaptureCursor> calls = file.Calls(c.id);
        // With two cases of glUniform3fv the first is at size - 2 and the second at size - 1. This
        // holds as long as a case makes its call exactly once.
        const CaptureItem array = calls.at(calls.size() - left[c.id]--).Skip(c.wordsInFront).Tagged(0);
        // An array of no elements must still differ from a null pointer.
        EXPECT_NE(array.tag, CaptureItem::kNull) << c.text;
        EXPECT_EQ(array.count, c.count) << c.text;
    }
}

TEST_F(CaptureTest, ValuesOutputsAndResultsAreRecordedAsTheApplicationSeesThem) {
    struct Seen {
        GLuint names[3];
        GLuint shader;
        GLint formats;
    };
    Seen& seen = Shared<Seen>();
    const CaptureFile file = Capture([&] {
        // Values outside 0 to 1 show that the record has what was passed.
        glBlendColor(2, -1, 0.5f, 0);
        glGenSamplers(3, seen.names);
        seen.shader = glCreateShader(GL_VERTEX_SHADER);
        const char* sources[] = {"first", "second"};
        // A negative length means that the string ends at its null character, so "first" is
        // recorded whole, while 3 cuts "second" to "sec". The lengths themselves are recorded
        // unchanged.
        const GLint lengths[] = {-1, 3};
        glShaderSource(seen.shader, 2, sources, lengths);

        GLboolean mask[4];
        // The 2 must appear in the record of this call, but as 1 in that of the query below, as GL
        // returns it.
        glColorMask(2, 0, 0, 1);
        glGetBooleanv(GL_COLOR_WRITEMASK, mask);
        glGetIntegerv(GL_NUM_COMPRESSED_TEXTURE_FORMATS, &seen.formats);
        // The number of values isn't fixed, so it is asked for first and kept in shared memory for
        // the comparison. This must remain the last glGetIntegerv, as the check takes the last
        // record.
        glGetIntegerv(GL_COMPRESSED_TEXTURE_FORMATS, std::vector<GLint>(seen.formats).data());
        glGetString(GL_VERSION);

        const GLsync sync = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
        // Makes sure that the fence is signaled, so the wait returns at once. Its timeout is wider
        // than 32 bits to show that the upper half is recorded.
        glFinish();
        EXPECT_EQ(glClientWaitSync(sync, 0, 0x123456789), GLenum(GL_ALREADY_SIGNALED));
        glDeleteSync(sync);
    });

    CaptureCursor color = file.Calls(GlBlendColor).at(0);
    EXPECT_EQ(color.Float(), 2);
    EXPECT_EQ(color.Float(), -1);
    EXPECT_EQ(file.Calls(GlGenSamplers).at(0).Skip(1).Tagged().As<uint32_t>(),
              Words(seen.names, seen.names + 3));
    // The result follows the arguments, so the new shader's name is the second word.
    EXPECT_EQ(file.Calls(GlCreateShader).at(0).Words(2), (Words{GL_VERTEX_SHADER, seen.shader}));

    CaptureCursor source = file.Calls(GlShaderSource).at(0).Skip(2);
    const CaptureItem strings = source.Tagged();
    EXPECT_EQ(strings.strings.at(0).data, "first");
    EXPECT_EQ(strings.strings.at(1).data, "sec");
    EXPECT_EQ(source.Tagged().As<int32_t>(), (std::vector{-1, 3}));

    EXPECT_EQ(file.Calls(GlColorMask).at(0).Words(4), (Words{2, 0, 0, 1}));
    EXPECT_EQ(file.Calls(GlGetBooleanv).at(0).Skip(1).Tagged().As<uint32_t>(), (Words{1, 0, 0, 1}));
    EXPECT_EQ(file.Calls(GlGetIntegerv).back().Skip(1).Tagged().count, seen.formats);
    EXPECT_TRUE(file.Calls(GlGetString).at(0).Skip(1).Tagged().data.starts_with("OpenGL ES 3.2"));

    // The record has an id in place of the sync object's pointer, and the wait must refer to the
    // same one.
    const uint32_t syncId = file.Calls(GlFenceSync).at(0).Skip(2).U32();
    CaptureCursor wait = file.Calls(GlClientWaitSync).at(0);
    EXPECT_NE(syncId, 0u);
    EXPECT_EQ(wait.Words(2), (Words{syncId, 0}));
    EXPECT_EQ(wait.U64(), 0x123456789u);
    EXPECT_EQ(wait.U32(), GLenum(GL_ALREADY_SIGNALED));
}

TEST_F(CaptureTest, APointerIsAnOffsetWhileABufferIsBound) {
    const CaptureFile file = Capture([&] {
        const auto offset = reinterpret_cast<void*>(16);
        for (GLenum target : {GL_PIXEL_PACK_BUFFER, GL_PIXEL_UNPACK_BUFFER, GL_ELEMENT_ARRAY_BUFFER}) {
            // The target's value doubles as the buffer's name, which gives three different names
            // without generating any.
            glBindBuffer(target, target);
            glBufferData(target, 256, nullptr, GL_STREAM_DRAW);
        }
        glReadPixels(0, 0, 2, 2, GL_RGBA, GL_UNSIGNED_BYTE, offset);
        // 2 * 2 pixels of 4 bytes make the 16 bytes of the size argument, and from offset 16 they
        // fit into the buffer of 256.
        glReadnPixels(0, 0, 2, 2, GL_RGBA, GL_UNSIGNED_BYTE, 16, offset);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, offset);
        glDrawElementsBaseVertex(GL_POINTS, 0, GL_UNSIGNED_BYTE, offset, 0);
    });
    for (auto [call, wordsInFront] :
         {std::pair(GlReadPixels, 6), {GlReadnPixels, 7}, {GlTexImage2D, 8}, {GlDrawElementsBaseVertex, 3}}) {
        const CaptureItem pointer = file.Calls(call).at(0).Skip(wordsInFront).Tagged();
        // A plain value rather than an array: following the number 16 as an address would crash.
        EXPECT_EQ(pointer.tag, CaptureItem::kValue) << int(call);
        EXPECT_EQ(pointer.address, 16u);
    }
}

// The record has whole rows, but the application's pixels may end with the last one that GL takes.
TEST_F(CaptureTest, ThePaddingBehindTheLastPixelIsNotRead) {
    const CaptureFile file = Capture([&] {
        const std::vector<uint8_t> bytes(64, 0x5A);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB, 3, 2, 0, GL_RGB, GL_UNSIGNED_BYTE, bytes.data());
    });
    // One padded row of 12 bytes and the 9 of the last row make 21 bytes from the application. The
    // 3 up to the whole size of 24 are zeros, although the application's memory goes on with 0x5A
    // there.
    EXPECT_EQ(file.Calls(GlTexImage2D).at(0).Skip(8).Tagged(1).data,
              std::string(21, 0x5A) + std::string(3, 0));
}

// As the size of the whole image says, there are 32 MiB.
TEST_F(CaptureTest, APartOfALargeImageIsRecordedWhereTheRestIsMissing) {
    const CaptureFile file = Capture([&] {
        glPixelStorei(GL_UNPACK_ROW_LENGTH, 1024);
        glPixelStorei(GL_UNPACK_IMAGE_HEIGHT, 8192);
        // The size comes from 1024 * 4 bytes a row and 8192 rows. GL needs just one full row and 4
        // pixels of the next, 4096 + 16 bytes, and no more are there.
        glTexImage3D(GL_TEXTURE_3D, 0, GL_RGBA8, 4, 2, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     AtEndOfMemory(std::vector<uint8_t>(4096 + 16, 0x5A)));
    });
    EXPECT_TRUE(
        file.Calls(GlTexImage3D).at(0).Skip(9).Tagged(1).data.starts_with(std::string(4096 + 16, 0x5A)));
}

// These go to the file straight from the application.
TEST_F(CaptureTest, LargeArraysAreRecordedLikeSmallOnes) {
    std::vector<char> bytes(1500 * 501 * 3);
    // The values run from 1 to 251, so no byte looks like padding. As 251 is odd, a piece shifted
    // by a power of two would not match.
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = char(1 + i % 251);
    const std::string text(bytes.begin(), bytes.end());
    const CaptureFile file = Capture([&] {
        glBindBuffer(GL_ARRAY_BUFFER, 1);
        glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(bytes.size()), bytes.data(), GL_STATIC_DRAW);
        // Claims 3,000,000 bytes where the buffer and the memory have 2,254,500. The record has
        // the claimed size, with zeros from where the memory ends.
        EXPECT_GL_ERROR(glBufferSubData(GL_ARRAY_BUFFER, 0, 3'000'000, AtEndOfMemory(bytes)),
                        GL_INVALID_VALUE);
        glPixelStorei(GL_UNPACK_ROW_LENGTH, 1000);
        // Rows are 4000 bytes apart, but GL takes only 4 from each. The last row ends after these,
        // so 199 * 4000 + 4 bytes come from the application and the rest of the 800,000 are zeros.
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 1, 200, 0, GL_RGBA, GL_UNSIGNED_BYTE, bytes.data());
    });
    const auto padded = [&](size_t given, size_t size) {
        return text.substr(0, given) + std::string(size - given, 0);
    };
    CaptureCursor whole = file.Calls(GlBufferData).at(0).Skip(2);
    // Compared inside EXPECT_TRUE, so that a failure doesn't print megabytes.
    EXPECT_TRUE(whole.Tagged(1).data == text);
    EXPECT_EQ(whole.U32(), GLenum(GL_STATIC_DRAW));
    EXPECT_TRUE(file.Calls(GlBufferSubData).at(0).Skip(3).Tagged(1).data == padded(text.size(), 3'000'000));
    EXPECT_TRUE(file.Calls(GlTexImage2D).at(0).Skip(8).Tagged(1).data == padded(199 * 4000 + 4, 200 * 4000));
}

TEST_F(CaptureTest, RefusedCallsAreRecordedWhateverTheirSizesAndPointers) {
    const CaptureFile file = Capture([&] {
        // An address that can't be read, where a call must fail without its data being needed.
        const auto nowhere = reinterpret_cast<void*>(64);
        GLuint* names = AtEndOfMemory<GLuint>({7, 8});
        EXPECT_GL_ERROR(glDrawBuffers(100, names), GL_INVALID_VALUE);
        EXPECT_GL_ERROR(glGenTextures(-1, names), GL_INVALID_VALUE);
        // The target is no buffer target. The record keeps the claimed size of INT_MAX as its
        // count, and the usage behind it must still be readable.
        EXPECT_GL_ERROR(glBufferData(GL_TEXTURE_2D, INT_MAX, names, GL_STATIC_DRAW), GL_INVALID_ENUM);
        // The two negative sizes multiply to a positive one, 9 * 9 * 4 = 324, and that many zeros
        // are recorded.
        EXPECT_GL_ERROR(
            glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, -9, -9, 0, GL_RGBA, GL_UNSIGNED_BYTE, nowhere),
            GL_INVALID_VALUE);
        // The string has no null character before its memory ends, so the record must stop after
        // "ab".
        EXPECT_GL_ERROR(glBindAttribLocation(99, 0, AtEndOfMemory<char>({'a', 'b'})), GL_INVALID_VALUE);
        // One string pointer where three are claimed, and lengths that can't be read. The record
        // still has three strings.
        EXPECT_GL_ERROR(
            glShaderSource(99, 3, AtEndOfMemory<const char*>({"x"}), static_cast<GLint*>(nowhere)),
            GL_INVALID_VALUE);
        EXPECT_GL_ERROR(glGetTexParameteriv(GL_TEXTURE_2D, GL_VIEWPORT, AtEndOfMemory<GLint>({5})),
                        GL_INVALID_ENUM);
        EXPECT_EGL_ERROR(eglCreateContext(EGL_NO_DISPLAY, config, nullptr, AtEndOfMemory<EGLint>({1, 2})),
                         EGL_BAD_DISPLAY);
    });

    // Of the 100 claimed names two can be read, and the other 98 are recorded as 0.
    Words buffers(100);
    buffers[0] = 7, buffers[1] = 8;
    EXPECT_EQ(file.Calls(GlDrawBuffers).at(0).Skip(1).Tagged().As<uint32_t>(), buffers);
    CaptureCursor generate = file.Calls(GlGenTextures).at(0);
    EXPECT_EQ(generate.I32(), -1);
    EXPECT_EQ(generate.Tagged().count, 0);
    CaptureCursor upload = file.Calls(GlBufferData).at(0).Skip(2);
    EXPECT_EQ(upload.Tagged(1).count, INT_MAX);
    EXPECT_EQ(upload.U32(), GLenum(GL_STATIC_DRAW));
    EXPECT_EQ(file.Calls(GlTexImage2D).at(0).Skip(8).Tagged(1).data, std::string(9 * 9 * 4, 0));
    EXPECT_EQ(file.Calls(GlBindAttribLocation).at(0).Skip(2).Tagged().data, "ab");
    EXPECT_EQ(file.Calls(GlShaderSource).at(0).Skip(2).Tagged().strings.size(), 3u);
    EXPECT_EQ(file.Calls(GlGetTexParameteriv).at(0).Skip(2).Tagged().As<uint32_t>(), (Words{5, 0, 0, 0}));
    // The last record, because setting up made a context too. The list lacks its EGL_NONE and ends
    // where the memory does.
    EXPECT_EQ(file.Calls(EglCreateContext).back().Skip(3).Tagged().As<uint32_t>(), (Words{1, 2}));
}

TEST_F(CaptureTest, WhatLiesBehindTheArrayOfARefusedCallStaysOutOfTheFile) {
    const CaptureFile file = Capture([&] {
        // The repeated word stands for application data that the refused calls don't need. The
        // first word differs to show where recording starts.
        Words memory(64, 0x5EC2E7);
        memory[0] = 1;
        // From the second call on an error is pending already.
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB, 4, 4, 0, GL_RGBA, GL_FLOAT, memory.data());
        glReadPixels(0, 0, 4, 4, GL_RGBA_INTEGER, GL_INT, memory.data());
        // A texture has no such parameter, so the number of values is unknown. The first is
        // recorded and the other three are zeros.
        glTexParameteriv(GL_TEXTURE_2D, GL_VIEWPORT, reinterpret_cast<GLint*>(memory.data()));
        glGetBooleani_v(GL_COLOR_WRITEMASK, 99, reinterpret_cast<GLboolean*>(&memory[1]));
        // This call is valid, so its 8 bytes must be recorded in spite of the pending error.
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, memory.data());
        EXPECT_EQ(glGetError(), GLenum(GL_INVALID_OPERATION));
    });
    // 4 * 4 pixels of 16 bytes are 64 words. They are zeros from the first on, so the size is kept
    // but none of the data.
    EXPECT_EQ(file.Calls(GlTexImage2D).at(0).Skip(8).Tagged(1).As<uint32_t>(), Words(64));
    EXPECT_EQ(file.Calls(GlReadPixels).at(0).Skip(6).Tagged(1).As<uint32_t>(), Words(64));
    EXPECT_EQ(file.Calls(GlTexParameteriv).at(0).Skip(2).Tagged().As<uint32_t>(), (Words{1, 0, 0, 0}));
    // One byte, the lowest of 0x5EC2E7 in little-endian order, and zeros after it.
    EXPECT_EQ(file.Calls(GlGetBooleani_v).at(0).Skip(2).Tagged().As<uint32_t>(), (Words{0xE7, 0, 0, 0}));
    EXPECT_EQ(file.Calls(GlTexImage2D).at(1).Skip(8).Tagged(1).As<uint32_t>(), (Words{1, 0x5EC2E7}));
}

TEST_F(CaptureTest, NegativeCountsAndMissingValuesDoNoHarm) {
    Capture([&] {
        // Points just behind the last readable element, so touching even one name would crash.
        GLuint* none = AtEndOfMemory<GLuint>({0}) + 1;
        EXPECT_GL_ERROR(glCreateMemoryObjectsEXT(-1, none), GL_INVALID_VALUE);
        EXPECT_GL_ERROR(glDeleteMemoryObjectsEXT(-1, none), GL_INVALID_VALUE);
        EXPECT_GL_ERROR(glGenSemaphoresKHR(-1, none), GL_INVALID_VALUE);
        EXPECT_GL_ERROR(glDeleteSemaphoresKHR(-1, none), GL_INVALID_VALUE);
        EXPECT_GL_ERROR(glGenPerfMonitorsAMD(-1, none), GL_INVALID_VALUE);
        EXPECT_GL_ERROR(glDeletePerfMonitorsAMD(-1, none), GL_INVALID_VALUE);

        const GLuint sampler = Gen(glGenSamplers);
        // One parameter with four values and one with a single value, so both sizes meet a null
        // pointer.
        for (GLenum name : {GL_TEXTURE_BORDER_COLOR, GL_TEXTURE_MIN_FILTER}) {
            EXPECT_GL_ERROR(glTexParameterIiv(GL_TEXTURE_2D, name, nullptr), GL_INVALID_VALUE);
            EXPECT_GL_ERROR(glTexParameterIuiv(GL_TEXTURE_2D, name, nullptr), GL_INVALID_VALUE);
            EXPECT_GL_ERROR(glSamplerParameterIiv(sampler, name, nullptr), GL_INVALID_VALUE);
            EXPECT_GL_ERROR(glSamplerParameterIuiv(sampler, name, nullptr), GL_INVALID_VALUE);
        }
    });
}

TEST_F(CaptureTest, OptionsLeaveOutDataByTheKindOfItsCommand) {
    const struct {
        int options;
        // Flags that a case doesn't list are false. The cases show bit 1 for state, 2 for pixels
        // read back and 8 for uploads; 3 combines the first two.
        bool state, bulk, upload;  // what stays out
    } cases[] = {
        {0}, {1, true}, {2, false, true}, {3, true, true}, {8, false, true, true}, {255, true, true, true}};
    for (const auto& c : cases) {
        setup.settings["captureOptions"] = c.options;
        const CaptureFile file = Capture([] {
            GLint value;
            GLubyte pixel[4] = {};
            glGetIntegerv(GL_PACK_ALIGNMENT, &value);
            glReadPixels(0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
            glReadnPixels(0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, sizeof pixel, pixel);
            glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
        });
        const auto isOmitted = [&](UlxLogCall call, size_t wordsInFront) {
            // Omission is a bit added to the tag, so it is tested by itself and not by comparing
            // the whole tag.
            return bool(file.Calls(call).back().Skip(wordsInFront).Tagged(0).tag & CaptureItem::kOmitted);
        };
        EXPECT_EQ(isOmitted(GlGetIntegerv, 1), c.state) << c.options;
        EXPECT_EQ(isOmitted(GlReadPixels, 6), c.bulk) << c.options;
        EXPECT_EQ(isOmitted(GlReadnPixels, 7), c.bulk) << c.options;
        EXPECT_EQ(isOmitted(GlTexImage2D, 8), c.upload) << c.options;
    }
}

TEST_F(CaptureTest, EglListsHandlesAndOutputs) {
    setup.settings["captureOptions"] = 7;  // leaves outputs out
    setup.window = true;
    const CaptureFile file = Capture([&] {
        EGLint major, minor, count;
        eglInitialize(display, &major, &minor);
        eglQuerySurface(display, surface, EGL_WIDTH, &count);
        EGLConfig configs[2] = {};
        eglGetConfigs(display, configs, 2, &count);
        EGLint rectangles[] = {0, 0, 1, 1, 2, 2, 3, 3};
        eglSetDamageRegionKHR(display, surface, rectangles, 2);
        // The 77 lies behind EGL_NONE and must not be recorded. The -2 must keep its sign.
        const EGLAttribKHR wide[] = {EGL_SYNC_STATUS, -2, EGL_NONE, 77};
        eglCreateSync64KHR(display, EGL_SYNC_FENCE, wide);
        const GLuint texture = NewTexture(4, 4);
        // The same number is a texture's name in the first call and a buffer's pointer in the
        // second. The name is recorded as it is, above 1000, and the pointer as a smaller id.
        const auto name = EGLClientBuffer(uintptr_t(texture + 1000));
        eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D, name, nullptr);
        eglCreateImageKHR(EGL_NO_DISPLAY, nullptr, EGL_NATIVE_BUFFER_ANDROID, name, nullptr);
        EXPECT_TRUE(eglDestroyContext(display, NewContext()));
    });

    const uint32_t displayId = file.Calls(EglGetDisplay).at(0).Skip(1).U32();
    CaptureCursor initialize = file.Calls(EglInitialize).back();
    EXPECT_EQ(initialize.U32(), displayId);
    // Recorded in spite of the options, unlike the output of eglQuerySurface below.
    EXPECT_EQ(initialize.Tagged().As<int32_t>(), std::vector{1});
    EXPECT_EQ(file.Calls(EglQuerySurface).at(0).Skip(3).Tagged().tag,
              CaptureItem::kPointer | CaptureItem::kOmitted);
    const Words configIds = file.Calls(EglGetConfigs).at(0).Skip(1).Tagged().As<uint32_t>();
    EXPECT_TRUE(configIds.size() == 2 && configIds[0] && configIds[0] != configIds[1]);
    EXPECT_EQ(file.Calls(EglSetDamageRegion).at(0).Skip(2).Tagged().As<uint32_t>(),
              (Words{0, 0, 1, 1, 2, 2, 3, 3}));
    EXPECT_EQ(file.Calls(EglCreateSync64).at(0).Skip(2).Tagged().As<int32_t>(),
              (std::vector{EGL_SYNC_STATUS, -2, EGL_NONE}));
    EXPECT_GT(file.Calls(EglCreateImage).at(0).Skip(3).U32(), 1000u);
    EXPECT_LT(file.Calls(EglCreateImage).at(1).Skip(3).U32(), 1000u);

    // The new context's id follows the attribute list, so the list has to be read first. The
    // destroying call must then name the same id.
    CaptureCursor create = file.Calls(EglCreateContext).back().Skip(3);
    EXPECT_EQ(create.Tagged().As<uint32_t>(), (Words{EGL_CONTEXT_MAJOR_VERSION, 3, EGL_NONE}));
    EXPECT_EQ(file.Calls(EglDestroyContext).at(0).Words(3), (Words{displayId, create.U32(), EGL_TRUE}));
}

TEST_F(CaptureTest, APointerWideEglValueHasEightBytesInEveryBuild) {
    const CaptureFile file = Capture([&] {
        // In a 32-bit build this memory has just 4 bytes, so writing or reading 8 there would run
        // past its end. The record has 8 either way.
        EXPECT_TRUE(eglQuerySurface64KHR(display, surface, EGL_WIDTH, AtEndOfMemory<EGLAttribKHR>({0})));
    });
    EXPECT_EQ(file.Calls(EglQuerySurface64).at(0).Skip(3).Tagged(8).As<int64_t>(), std::vector<int64_t>{64});
}

}  // namespace
