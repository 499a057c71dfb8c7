/*
 * Checks the metadata records that describe surfaces, contexts, programs and native buffers.
 * MetadataOf walks a capture file and gives, for each record of one call, a map from kind and
 * sub-kind to a cursor on the metadata in front of it. The tests then read these cursors word by
 * word in the order of the record. Reading moves a cursor, so a helper that takes one by value
 * leaves the caller's in place, while one that takes a reference lets the caller read on behind
 * it.
 */
#include <map>

#include <cstring>
#include <numeric>

#include "tests/driver/capture/capturetest.h"
#include "ulx/format/ulxpixelformat.h"

// The metadata records that stand in front of the calls which make surfaces, programs and images.

namespace {

using enum UlxLogCall;
using Words = std::vector<uint32_t>;
using Kind = std::pair<int, int>;  // and sub-kind

// For each record of the call, the metadata right in front of it.
std::vector<std::map<Kind, CaptureCursor>> MetadataOf(const CaptureFile& file, UlxLogCall call) {
    std::vector<std::map<Kind, CaptureCursor>> found;
    // Collects across block borders, so metadata at the end of one block still belongs to a call
    // at the start of the next.
    std::map<Kind, CaptureCursor> pending;
    for (const CaptureBlock& block : file.blocks) {
        for (const CaptureRecord& record : block.records) {
            // The copy has to be taken before the next line clears the map. Any call ends the
            // collection, not just the wanted one, so metadata of another call is never counted,
            // and a call with none in front gets an empty map.
            if (record.Is(call)) found.push_back(pending);
            if (record.isCall) pending.clear();
            // Of two records with the same kind and sub-kind in front of one call, emplace keeps
            // the first.
            if (!record.isCall) pending.emplace(Kind(record.id, record.subKind), record.Read());
        }
    }
    return found;
}

std::map<uint32_t, uint32_t> AttributeList(CaptureCursor record) {
    std::map<uint32_t, uint32_t> values;
    // The count includes the closing EGL_NONE, so it is odd. With 23 words the loop reads 11 pairs
    // and stops at 1, which leaves the EGL_NONE for the check below.
    for (uint32_t words = record.Skip(2).U32(); words > 1; words -= 2) {
        const Words pair = record.Words(2);
        values[pair[0]] = pair[1];
    }
    EXPECT_EQ(record.U32(), uint32_t(EGL_NONE));
    EXPECT_EQ(record.Left(), 0u);
    return values;
}

// Takes a reference because the fields behind the name are read from the same cursor afterwards.
std::string_view Name(CaptureCursor& record) {
    return record.Bytes(record.U32());
}

using MetadataTest = CaptureTest;

TEST_F(MetadataTest, SurfacesAndContextsTellTheirAttributes) {
    setup.window = true;
    // Differs from the width of 64, so swapped sizes would be noticed.
    setup.height = 48;
    const CaptureFile file = Capture([&] {
        // A refused call makes no surface, so its record must have no metadata in front.
        EXPECT_EGL_ERROR(eglCreatePbufferSurface(display, nullptr, nullptr), EGL_BAD_CONFIG);
        Swap();
    });
    auto window = MetadataOf(file, EglCreateWindowSurface).at(0);
    EXPECT_EQ(AttributeList(window.at({3, 1})).size(), 11u);
    EXPECT_EQ(AttributeList(window.at({3, 1}))[EGL_STENCIL_SIZE], 8u);
    EXPECT_EQ(AttributeList(window.at({3, 2}))[EGL_HEIGHT], 48u);
    EXPECT_EQ(MetadataOf(file, EglCreateContext).at(0).at({3, 1}).Words(2),
              file.Calls(EglCreateContext)[0].Words(2));
    EXPECT_TRUE(MetadataOf(file, EglCreatePbufferSurface).at(0).empty());

    // The window's attribute record starts with the same two words as the record in front of
    // eglMakeCurrent and eglSwapBuffers, where width and height follow. AttributeList worked on a
    // copy above, so this cursor is still at its start.
    Words size = window.at({3, 2}).Words(2);
    size.insert(size.end(), {64, 48});
    for (UlxLogCall call : {EglMakeCurrent, EglSwapBuffers})
        EXPECT_EQ(MetadataOf(file, call).at(0).at({2, 2}).Words(4), size);
}

TEST_F(MetadataTest, ALinkedProgramTellsItsInterface) {
    GLuint& program = Shared<GLuint>();
    const CaptureFile file = Capture([&] {
        // An empty program doesn't link. This is the first glLinkProgram of the file, and the one
        // in BuildProgram is the second, hence the indices 0 and 1 below.
        glLinkProgram(glCreateProgram());
        program = BuildProgram(
            "layout(location = 2) in vec3 place; void main() { gl_Position = place.xyzz; }",
            "layout(location = 3) uniform vec2 shade[4]; void main() { gl_FragDepth = shade[3].x; }");
        const char* source = R"(#version 320 es
            layout(local_size_x = 1) in;
            layout(std140, binding = 4, row_major) uniform Block { mat3 m; };
            layout(binding = 2) uniform atomic_uint counter;
            layout(std430, binding = 1) buffer Storage { float values[5]; };
            void main() { values[atomicCounterIncrement(counter)] = m[0][0]; })";
        glCreateShaderProgramv(GL_COMPUTE_SHADER, 1, &source);
    });
    auto links = MetadataOf(file, GlLinkProgram);
    EXPECT_TRUE(links.at(0).empty()) << "the link has failed";
    ASSERT_EQ(links.at(1).size(), 2u);
    // References, so that the reads below go on where the previous one stopped.
    CaptureCursor &uniforms = links[1].at({3, 3}), &attributes = links[1].at({3, 5});
    // The last three words are location, array size and type: shade is declared at location 3 with
    // 4 elements of vec2. For place they are 2, 1 and vec3.
    EXPECT_EQ(uniforms.Words(6), (Words{program, 1, 0, 3, 4, GL_FLOAT_VEC2}));
    EXPECT_EQ(Name(uniforms), "shade[0]");
    EXPECT_EQ(attributes.Words(6), (Words{program, 1, 0, 2, 1, GL_FLOAT_VEC3}));
    EXPECT_EQ(Name(attributes), "place");

    auto compute = MetadataOf(file, GlCreateShaderProgramv).at(0);
    CaptureCursor &blocks = compute.at({3, 4}), &counters = compute.at({3, 7});
    CaptureCursor &variables = compute.at({3, 8}), &storage = compute.at({3, 9});
    EXPECT_EQ(blocks.Skip(1).Words(3), (Words{1, 0, 0}));
    EXPECT_EQ(Name(blocks), "Block");
    // Binding 4 and 48 bytes, as std140 gives each of the three vectors of a mat3 16 bytes.
    EXPECT_EQ(blocks.Words(5), (Words{4, 48, 0, 0, 1}));
    // The 16 is the distance between the matrix's vectors, and the last 1 stands for row_major.
    EXPECT_EQ(blocks.Skip(1).Words(7), (Words{1, GL_FLOAT_MAT3, 0, 0, 0, 16, 1}));
    // The 2 is the declared binding, and the 4 is the size of a single counter in bytes.
    EXPECT_EQ(counters.Skip(1).Words(8), (Words{1, 0, 2, 4, 0, 0, 1, 1}));
    counters.Skip(1);
    // Behind the type come offset 0, 5 elements and a distance of 4 bytes, as std430 packs floats
    // tightly.
    EXPECT_EQ(variables.Skip(1).Words(7), (Words{1, 0, 0, GL_FLOAT, 0, 5, 4}));
    EXPECT_EQ(variables.Skip(2).Words(5), (Words{0, 0, 0, 0, 1}));
    EXPECT_EQ(Name(variables), "values[0]");
    EXPECT_EQ(storage.Skip(1).Words(2), (Words{1, 0}));
    EXPECT_EQ(Name(storage), "Storage");
    EXPECT_EQ(storage.U32(), 1u);
    EXPECT_EQ(storage.Skip(1).Words(5), (Words{0, 0, 1, 1, 0}));
    // Nothing may be left over, so a field added to one of these records makes the test fail until
    // it is read here.
    for (const CaptureCursor& record : {uniforms, attributes, blocks, counters, variables, storage})
        EXPECT_EQ(record.Left(), 0u);
}

// Only the profiler can ask for the contents.
TEST_F(MetadataTest, ANativeBufferTellsItsPlanes) {
    EGLImageKHR handle;
    GLuint texture;
    // Runs once before the profiler asks for contents and once after, so the first record of each
    // call must lack them and the last must have them.
    const auto use = [&] {
        glBindTexture(GL_TEXTURE_EXTERNAL_OES, texture);
        glEGLImageTargetTexture2DOES(GL_TEXTURE_EXTERNAL_OES, handle);
    };
    const CaptureFile file = CaptureByProfiler(
        [&] {
            const EGLClientBuffer buffer = windowtest::CreateBuffer({16, 4, ZEB_PIXELFORMAT_NV12});
            // Marks one byte in row 1 of each plane, at column 2 of the first and column 3 of the
            // second. Different columns and values show whether planes are mixed up.
            windowtest::BufferRow(buffer, 1, 0)[2] = 0x11;
            windowtest::BufferRow(buffer, 1, 1)[3] = 0x22;
            handle = eglCreateImageKHR(display, nullptr, EGL_NATIVE_BUFFER_ANDROID, buffer, nullptr);
            glGenTextures(1, &texture);
            use();
        },
        [&] {
            PROFILER_SERVICE(JormSetBindTexEnabled)(true);
            PROFILER_SERVICE(JormSetImgTexTargetEnabled)(true);
            use();
        });
    CaptureCursor description = MetadataOf(file, EglCreateImage).at(0).at({2, 7});
    const Words image = description.Skip(1).Words(5);
    // The first word is taken as it comes and compared below, where the contents must name the
    // same image.
    EXPECT_EQ(image, (Words{image[0], 16, 4, ZEB_PIXELFORMAT_NV12, 1}));
    for (UlxLogCall call : {GlBindTexture, GlEGLImageTargetTexture2DOES}) {
        const auto records = MetadataOf(file, call);
        EXPECT_TRUE(records.at(0).empty()) << "not asked for yet";
        CaptureCursor contents = records.back().at({2, 3});
        EXPECT_EQ(contents.Words(5), image);
        EXPECT_EQ(contents.U32(), 2u);
        for (auto [column, value] : {std::pair{2, 0x11}, {3, 0x22}}) {
            const uint32_t pitch = contents.U32();
            const uint64_t size = contents.U64();
            // Byte pitch + column is in row 1 of the plane. Reading exactly size bytes puts the
            // cursor at the next plane's pitch.
            EXPECT_EQ(contents.Skip(2).Bytes(size).at(pitch + column), value);
        }
        EXPECT_EQ(contents.Left(), 0u);
    }
}

TEST_F(MetadataTest, ATiledNativeBufferIsToldRowByRow) {
    constexpr uint32_t kWidth = 128, kHeight = 32;
    Words texels(kWidth * kHeight);
    // Starts at 1, so no texel is zero and no two are alike; a texel that is missing or in the
    // wrong place can't go unnoticed.
    std::iota(texels.begin(), texels.end(), 1u);
    const CaptureFile file = CaptureByProfiler(
        [] {},
        [&] {
            const EGLClientBuffer buffer = windowtest::CreateBuffer({.width = kWidth,
                                                                     .height = kHeight,
                                                                     .format = ZEB_PIXELFORMAT_R8G8B8A8_UNORM,
                                                                     .tiled = true});
            const EGLImageKHR image =
                eglCreateImageKHR(display, nullptr, EGL_NATIVE_BUFFER_ANDROID, buffer, nullptr);
            // With the image as the texture's storage, the upload below goes through GL, which
            // puts the texels into the buffer's tiled layout.
            glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
            glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kWidth, kHeight, GL_RGBA, GL_UNSIGNED_BYTE,
                            texels.data());
            PROFILER_SERVICE(JormSetImgTexTargetEnabled)(true);
            glEGLImageTargetTexture2DOES(GL_TEXTURE_EXTERNAL_OES, image);
            // The upload has to be complete before the CPU looks at the buffer's memory.
            glFinish();
            // Makes sure that the buffer really is tiled. Otherwise a plain copy of its memory
            // would pass the row checks below.
            EXPECT_NE(std::memcmp(windowtest::BufferRow(buffer, 0), texels.data(), kWidth * 4), 0)
                << "not tiled";
        });
    CaptureCursor contents = MetadataOf(file, GlEGLImageTargetTexture2DOES).back().at({2, 3});
    // Skips the five words about the image and the number of planes.
    const uint32_t pitch = contents.Skip(6).U32();
    const uint64_t size = contents.U64();
    const std::string_view bytes = contents.Skip(2).Bytes(size);
    // Rows are pitch bytes apart in the record but 512 (128 * 4) in texels, so each is compared by
    // itself and padding between them is allowed.
    for (uint32_t y = 0; y < kHeight; ++y)
        ASSERT_EQ(std::memcmp(&bytes.at(y * pitch), &texels[y * kWidth], kWidth * 4), 0) << y;
}

}  // namespace
