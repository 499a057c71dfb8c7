/*
 * Runs small GL and EGL applications under capture and tests the state block that stands at the
 * head of a capture whose range begins after some setup. A test usually passes two lambdas, one
 * for the setup and one for the captured frame, with a swap between them, and handles pass from
 * the first to the second through locals of the test. The resulting file is then either played on
 * a new context, which has to show the same picture and give the same answers, or its records are
 * read argument by argument. The fixture's setup is shared state: it must be filled in before the
 * capture, and the replay empties its settings. Reads through a cursor move it forward, so the
 * order of the checks on one record matters.
 */
#include <sys/eventfd.h>

#include <barrier>
#include <thread>

#include "tests/driver/capture/capturetest.h"
#include "tests/driver/capture/replay.h"
#include "ulx/format/ulxpixelformat.h"

// A range that starts in mid-run begins with a snapshot. Each application here sets things up, and then uses
// them in the part that is captured.

namespace {

using enum UlxLogCall;
using Words = std::vector<uint32_t>;

// Bytes without a period that the rows and layers of a small image could hide in.
std::vector<uint8_t> Noise(uint32_t seed = 1) {
    // The uploads rely on this size: one test passes 4096 bytes straight to glBufferData, and the
    // largest image, 16x16 RGBA in three layers, reads 3072. A larger image needs a larger vector,
    // as GL gets only the pointer.
    std::vector<uint8_t> bytes(4096);
    // The product wraps at 32 bits, which is defined for unsigned numbers. The byte comes from
    // bits 16 to 23 because the low bits of such a generator repeat early, the lowest eight after
    // 256 steps, which is just one 16x4 row block of RGBA. Seed 1 gives 1103527590, and shifted by
    // 16 that is 16838, so the first byte is 198.
    for (uint8_t& byte : bytes) byte = uint8_t((seed = seed * 1103515245 + 12345) >> 16);
    return bytes;
}

// Holds what the tests share: the size and capture range of the application, the two-frame scheme,
// and the readers for the state block, which is block 0 of a file.
class SnapshotTest : public CaptureTest {
protected:
    SnapshotTest() {
        // Some checks depend on 16x16: a picture has 256 pixels, and the shaders that index
        // buffers by fragment position count on x and y staying below 16.
        setup.width = setup.height = 16;
        // The range is the second frame, which is why the helpers below put a swap between setup
        // and use. Tests that need another range set this again before they capture.
        SetSetting("captureWindow", "2");
    }

    // The first swap ends the setup's frame, so the snapshot is taken between the two lambdas, and
    // the second swap ends the captured frame. With no second lambda the range holds little but
    // the swap, which is enough for tests that only look at the state.
    CaptureFile CaptureSecondFrame(const Application& before, const Application& within = [] {}) {
        return Capture([&] {
            before();
            Swap();
            within();
            Swap();
        });
    }
    // The application runs once, during the capture. The replay works from the file alone, so the
    // expectations inside the lambdas are checked on the first run, and the replay has to
    // reproduce what they read.
    void ExpectReplayToAgree(const Application& before, const Application& within, int imageUniforms = 0) {
        ExpectReplayToAgree(CaptureSecondFrame(before, within), imageUniforms);
    }
    void ExpectReplayToAgree(const CaptureFile& file, int imageUniforms = 0) {
        // Without a state block at the head the replay would start from nothing. The assertion
        // leaves only this helper, so a caller's later lines still run.
        ASSERT_TRUE(!file.blocks.empty() && file.blocks[0].isState);
        // The replay runs as an application too. With the capture settings still in place it would
        // be captured in its turn.
        setup.settings = {};
        RunApplication([&] { Replay::Play(file, imageUniforms); });
    }

    // Collects the records of one sub-kind that aren't calls, from the state block only. A file
    // without blocks makes at() throw, and no match gives an empty vector, so callers that take
    // at(0) also test that there is a record.
    static std::vector<CaptureCursor> Metadata(const CaptureFile& file, uint16_t subKind) {
        std::vector<CaptureCursor> found;
        for (const CaptureRecord& record : file.blocks.at(0).records) {
            if (!record.isCall && record.id == 2 && record.subKind == subKind) found.push_back(record.Read());
        }
        return found;
    }
    // The state's calls that are among these, in their order.
    static std::vector<UlxLogCall> Sequence(const CaptureFile& file, std::vector<UlxLogCall> calls) {
        // Calls that aren't asked for are passed over without a word. To test that a call is
        // absent, name it in the list and leave it out of the expected sequence, as is done with
        // GlTexImage2D for the EGL image below.
        std::vector<UlxLogCall> found;
        for (const CaptureRecord& record : file.blocks.at(0).records) {
            if (record.isCall && std::ranges::count(calls, UlxLogCall(record.id)))
                found.push_back(UlxLogCall(record.id));
        }
        return found;
    }
};

TEST_F(SnapshotTest, AReplayOnAFreshContextGivesTheApplicationsPicture) {
    // The first lambda fills these in and the second uses them, so they have to live outside both.
    GLuint framebuffer, target, mipmapped, vertexArray, tinted, textured, corners;
    // This is client memory: the default vertex array gets the pointer itself, and GL reads
    // through it at the draw in the second frame. The vector therefore has to outlive both
    // lambdas, and the snapshot has to bring its contents along.
    const std::vector<float> rightHalf = {0, -1, 1, -1, 0, 1, 1, 1};
    void* mapping;
    ExpectReplayToAgree(
        [&] {
            // Its smallest level is the mean of two yellow and two green pixels.
            const Rgba pixels[] = {kYellow, kGreen, kGreen, kYellow};
            // The filter lets textureLod reach level 1. The texture stays bound to unit 0, which
            // is where a sampler uniform reads by default.
            mipmapped = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
            glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
            glGenerateMipmap(GL_TEXTURE_2D);

            // The target goes to a unit of its own, so that it doesn't push the mipmapped texture
            // off unit 0.
            glActiveTexture(GL_TEXTURE3);
            target = NewTexture(16, 16);
            framebuffer = NewFramebuffer(target);
            Clear(kBlue);
            glBindFramebuffer(GL_FRAMEBUFFER, 0);

            tinted = BuildProgram(kQuadVertexShader,
                                  "uniform Tint { vec4 tint; }; uniform sampler2D picture; out vec4 color;"
                                  "void main() { color = tint * textureLod(picture, vec2(0.5), 1.0); }");
            // Linking sets block bindings back to 0, so a program that is rebuilt needs this call
            // after its link, or the tint would be read from binding 0.
            glUniformBlockBinding(tinted, 0, 5);
            glBindBufferBase(GL_UNIFORM_BUFFER, 5, NewBuffer<float>(GL_UNIFORM_BUFFER, {1, 0, 0, 1}));
            textured = UseFragmentShader(
                "in vec2 uv; uniform sampler2D picture; out vec4 color; void main() { color = "
                "texture(picture, uv); }");
            glUniform1i(glGetUniformLocation(textured, "picture"), 3);

            glEnableVertexAttribArray(0);
            glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, rightHalf.data());
            // An index buffer belongs to the vertex array that is bound at the time, so the new
            // one has to be bound before the indices are made. The default vertex array keeps its
            // client pointer.
            glBindVertexArray(vertexArray = Gen(glGenVertexArrays));
            NewBuffer<uint16_t>(GL_ELEMENT_ARRAY_BUFFER, {0, 1, 2, 2, 1, 3});
            // Eight floats are the 32 bytes that are mapped below. They are zeros, so the draw
            // shows nothing unless the write through the mapping arrives.
            corners = NewBuffer(GL_ARRAY_BUFFER, std::vector<float>(8));
            glEnableVertexAttribArray(0);
            glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
            // The buffer is still mapped when the range begins. The application writes to it and
            // unmaps it in the second frame, so the replayed buffer must be mapped by then as
            // well.
            mapping = glMapBufferRange(GL_ARRAY_BUFFER, 0, 32, GL_MAP_WRITE_BIT);
            glClearColor(1, 1, 1, 1);
        },
        [&] {
            const float topHalf[] = {-1, 0, 1, 0, -1, 1, 1, 1};
            std::memcpy(mapping, topHalf, sizeof topHalf);
            // This unmaps whatever is bound to the target, so it also tests that the binding of
            // the vertex buffer came back.
            glUnmapBuffer(GL_ARRAY_BUFFER);
            glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
            glUseProgram(tinted);
            // The six indices make two triangles over the upper half of the target and leave its
            // lower half blue. Level 1 is the mean of yellow and green, (127.5, 255, 0), and the
            // red tint leaves about (128, 0, 0).
            glDrawElements(GL_TRIANGLES, 6, GL_UNSIGNED_SHORT, nullptr);

            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            glClear(GL_COLOR_BUFFER_BIT);
            glBindVertexArray(0);
            glUseProgram(textured);
            // The client array covers x from 0 to 1, so the left half keeps the white of the clear
            // and the right half shows the target: blue below, dark red above. The tolerance of 1
            // is for the mean that lies between 127 and 128.
            glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
            EXPECT_TRUE(PixelsAre({0, 0, 8, 16}, kWhite));
            EXPECT_TRUE(PixelsAre({8, 0, 8, 8}, kBlue));
            EXPECT_TRUE(PixelsAre({8, 8, 8, 8}, Rgba{128, 0, 0, 255}, 1));
        });
}

TEST_F(SnapshotTest, TexturesComeBackWithTheirTexels) {
    // The sampler type and the coordinates, which end with the level to read, are pasted into a
    // fragment shader. The function defines the texture on the active unit from the given bytes.
    struct Case {
        const char* sampler;
        const char* coordinates;
        std::function<void(const uint8_t* bytes)> define;
    };
    // A mutable image with an odd size. Five RGB texels are 15 bytes, so its rows are padded to 16
    // under the default alignment, and a reader that forgets the padding skews the picture.
    const auto image2d = [](GLenum internalFormat, GLenum format, GLenum type) -> Case {
        return {"sampler2D", "uv, 0.0", [=](const uint8_t* bytes) {
                    NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST);
                    glTexImage2D(GL_TEXTURE_2D, 0, internalFormat, 5, 3, 0, format, type, bytes);
                }};
    };
    // Immutable storage with two levels, of which only the second gets texels: 10x6 halves to 5x3.
    // The shader reads level 1, so levels have to come back one by one and not just the base.
    const auto storage2d = [](GLenum internalFormat, GLenum format, GLenum type) -> Case {
        return {"sampler2D", "uv, 1.0", [=](const uint8_t* bytes) {
                    NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
                    glTexStorage2D(GL_TEXTURE_2D, 2, internalFormat, 10, 6);
                    glTexSubImage2D(GL_TEXTURE_2D, 1, 0, 0, 5, 3, format, type, bytes);
                }};
    };
    const Case cases[] = {
        image2d(GL_RGB, GL_RGB, GL_UNSIGNED_BYTE),
        image2d(GL_LUMINANCE_ALPHA, GL_LUMINANCE_ALPHA, GL_UNSIGNED_BYTE),
        image2d(GL_RGB565, GL_RGB, GL_UNSIGNED_BYTE),
        image2d(GL_DEPTH_COMPONENT24, GL_DEPTH_COMPONENT, GL_UNSIGNED_INT),
        storage2d(GL_SRGB8_ALPHA8, GL_RGBA, GL_UNSIGNED_BYTE),
        storage2d(GL_RGB10_A2, GL_RGBA, GL_UNSIGNED_INT_2_10_10_10_REV),
        storage2d(GL_DEPTH24_STENCIL8, GL_DEPTH_STENCIL, GL_UNSIGNED_INT_24_8),
        storage2d(GL_DEPTH32F_STENCIL8, GL_DEPTH_STENCIL, GL_FLOAT_32_UNSIGNED_INT_24_8_REV),
        {"usampler2D", "uv, 0.0",
         [](const uint8_t* bytes) {
             NewEmptyTexture(GL_TEXTURE_2D);
             glTexStorage2D(GL_TEXTURE_2D, 1, GL_STENCIL_INDEX8, 4, 4);
             // Only a part of the image gets values, two texels wide and three high from (1, 1).
             // The sampler gives integers, and anything above 1 shows as full red.
             glTexSubImage2D(GL_TEXTURE_2D, 0, 1, 1, 2, 3, GL_STENCIL_INDEX, GL_UNSIGNED_BYTE, bytes);
         }},
        // No texture is bound, so this one has no name.
        {"sampler2D", "uv, 0.0",
         [](const uint8_t* bytes) {
             glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
             glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 4, 4, 0, GL_RGBA, GL_UNSIGNED_BYTE, bytes);
         }},
        {"sampler3D", "uv.xyx, 0.0",
         [](const uint8_t* bytes) {
             NewEmptyTexture(GL_TEXTURE_3D, GL_NEAREST);
             glTexImage3D(GL_TEXTURE_3D, 0, GL_RGB8, 3, 3, 3, 0, GL_RGB, GL_UNSIGNED_BYTE, bytes);
         }},
        {"sampler2DArray", "vec3(uv, uv.x * 2.0), 0.0",
         [](const uint8_t* bytes) {
             // The layer coordinate runs from 0 to 2 across the picture and is rounded to the
             // nearest layer, so each of the three layers gets a share of the columns.
             NewEmptyTexture(GL_TEXTURE_2D_ARRAY, GL_NEAREST_MIPMAP_NEAREST);
             glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, GL_RGBA8, 4, 4, 3);
             glTexSubImage3D(GL_TEXTURE_2D_ARRAY, 0, 0, 0, 0, 4, 4, 3, GL_RGBA, GL_UNSIGNED_BYTE, bytes);
         }},
        // One face is specified again behind the mipmaps, with the pixels that it had.
        {"samplerCube", "vec3(uv * 4.0 - 2.0, 1), 1.0",
         [](const uint8_t* bytes) {
             NewEmptyTexture(GL_TEXTURE_CUBE_MAP, GL_NEAREST_MIPMAP_NEAREST);
             // Faces 0 to 5 are defined first. The seventh turn makes the mipmaps and then defines
             // face 6 % 6 = 0 again from the same 64 bytes, 4 * 4 texels of 4 bytes. Level 1 is
             // what the shader reads, so the late upload must not cost the texture its mipmaps.
             for (int face = 0; face <= 6; ++face) {
                 if (face == 6) glGenerateMipmap(GL_TEXTURE_CUBE_MAP);
                 glTexImage2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X + face % 6, 0, GL_RGBA8, 4, 4, 0, GL_RGBA,
                              GL_UNSIGNED_BYTE, bytes + face % 6 * 64);
             }
         }},
        // Mipmaps of a base that couldn't give them any more.
        {"samplerCube", "vec3(uv * 4.0 - 2.0, 1), 0.0",
         [](const uint8_t* bytes) {
             NewEmptyTexture(GL_TEXTURE_CUBE_MAP, GL_NEAREST_MIPMAP_NEAREST);
             for (int face = 0; face < 6; ++face) {
                 glTexImage2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X + face, 0, GL_RGBA8, 4, 4, 0, GL_RGBA,
                              GL_UNSIGNED_BYTE, bytes + face * 64);
             }
             glGenerateMipmap(GL_TEXTURE_CUBE_MAP);
             // One face is now 2x2 while the others are 4x4, so glGenerateMipmap would be refused
             // on this base. The snapshot can't just repeat that call behind the final images. The
             // base level moves to 1, where the six faces still agree.
             glTexImage2D(GL_TEXTURE_CUBE_MAP_NEGATIVE_X, 0, GL_RGBA8, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                          bytes);
             glTexParameteri(GL_TEXTURE_CUBE_MAP, GL_TEXTURE_BASE_LEVEL, 1);
         }},
        // A copy has taken the place of a mipmap.
        {"sampler2D", "uv, 0.0",
         [](const uint8_t* bytes) {
             NewEmptyTexture(GL_TEXTURE_2D);
             glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 8, 8, 0, GL_RGBA, GL_UNSIGNED_BYTE, bytes);
             glGenerateMipmap(GL_TEXTURE_2D);
             Clear(kYellow);
             // Level 1 of an 8x8 image is 4x4, and the copy makes it 5x3 in another format. With
             // the base level at 1 the shader sees the copy and not the generated mipmap.
             glCopyTexImage2D(GL_TEXTURE_2D, 1, GL_RGB, 0, 0, 5, 3, 0);
             glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_BASE_LEVEL, 1);
         }},
        // A copy replaces the image that was tracked, and a refused call doesn't.
        {"sampler2D", "uv, 0.0",
         [&](const uint8_t* bytes) {
             NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST);
             glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, bytes);
             Clear(kYellow);
             // The image is now 4x4 and yellow, while the last upload was 2x2 noise. The upload
             // below is refused for its width and leaves the copy in place, so neither upload
             // describes the texture.
             glCopyTexImage2D(GL_TEXTURE_2D, 0, GL_RGB, 0, 0, 4, 4, 0);
             EXPECT_GL_ERROR(
                 glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB, 1 << 30, 4, 0, GL_RGB, GL_UNSIGNED_BYTE, nullptr),
                 GL_INVALID_VALUE);
         }},
    };
    std::vector<GLuint> programs;
    ExpectReplayToAgree(
        [&] {
            for (const Case& c : cases) {
                // Each case has a unit of its own, so the textures are bound at the same time when
                // the range begins. The 16 cases take units 0 to 15, and 16 is also the number
                // that GL ES guarantees to a fragment shader, so another case may need another
                // scheme.
                const GLint unit = GLint(programs.size());
                glActiveTexture(GL_TEXTURE0 + unit);
                // The temporary vector lives until the end of this statement. A case may pass the
                // pointer to GL but must not keep it.
                c.define(Noise(unit).data());
                programs.push_back(UseFragmentShader(
                    std::string("in vec2 uv; out vec4 color; uniform highp ") + c.sampler +
                    " picture; void main() { color = vec4(textureLod(picture, " + c.coordinates + ")); }"));
                glUniform1i(glGetUniformLocation(programs.back(), "picture"), unit);
                // An error here would belong to the case just defined, so it is reported with its
                // unit. The assertion leaves only the lambda.
                ASSERT_EQ(glGetError(), GLenum(GL_NO_ERROR)) << unit;
            }
            // None of these may have a say in how the images are read and recorded.
            glPixelStorei(GL_UNPACK_ROW_LENGTH, 7);
            glPixelStorei(GL_UNPACK_SKIP_ROWS, 1);
            NewBuffer(GL_PIXEL_UNPACK_BUFFER, Noise());
            NewBuffer(GL_PIXEL_PACK_BUFFER, Noise());
        },
        [&] {
            // With a pack buffer bound, the pixel reads below would take their pointer as an
            // offset into that buffer.
            glBindBuffer(GL_PIXEL_PACK_BUFFER, 0);
            for (GLuint program : programs) {
                glUseProgram(program);
                DrawQuad();
                // A texture that isn't complete reads as opaque black, in the capture and in the
                // replay alike, and the two would then agree. At least one of the 256 pixels has
                // to differ from black.
                EXPECT_LT(std::ranges::count(ReadPixels(Whole()), kBlack), 256) << program;
            }
            // The settings that had to be kept out of the way must still be the application's own
            // afterwards. The size of the unpack buffer shows which buffer is bound.
            GLint value = Integer(GL_UNPACK_ROW_LENGTH);
            EXPECT_EQ(value, 7);
            glGetBufferParameteriv(GL_PIXEL_UNPACK_BUFFER, GL_BUFFER_SIZE, &value);
        });
}

TEST_F(SnapshotTest, BufferTexturesAndImageUnitsShowWhatTheyShowed) {
    GLuint layers, growing;
    ExpectReplayToAgree(
        [&] {
            // The buffer has no bytes when the texture is attached to it, and gets them only in
            // the captured frame. A texture made by glTexBuffer follows the size of its buffer, so
            // the link has to be restored even though there is nothing to show yet.
            growing = NewBuffer(GL_TEXTURE_BUFFER, 0, nullptr);
            glBindTexture(GL_TEXTURE_BUFFER, Gen(glGenTextures));
            glTexBuffer(GL_TEXTURE_BUFFER, GL_RGBA8, growing);
            const GLuint buffer = NewBuffer(GL_TEXTURE_BUFFER, Noise());
            glActiveTexture(GL_TEXTURE1);
            glBindTexture(GL_TEXTURE_BUFFER, Gen(glGenTextures));
            // 64 bytes of two channels are 32 texels, and the shader asks for x + y, at most 30.
            // The offset is a multiple of 256, the largest alignment that GL may demand here.
            glTexBufferRange(GL_TEXTURE_BUFFER, GL_RG8, buffer, 256, 64);

            layers = NewEmptyTexture(GL_TEXTURE_2D_ARRAY, GL_NEAREST_MIPMAP_NEAREST);
            glTexStorage3D(GL_TEXTURE_2D_ARRAY, 2, GL_RGBA8, 32, 32, 3);
            glTexSubImage3D(GL_TEXTURE_2D_ARRAY, 1, 0, 0, 0, 16, 16, 3, GL_RGBA, GL_UNSIGNED_BYTE,
                            Noise(2).data());
            // Unit 2 shows the single layer 2 and unit 3 the whole array, with each texel read as
            // one integer. Level, layer, layering and format belong to the image unit and not to
            // the texture, so they have to come back by themselves.
            glBindImageTexture(2, layers, 1, GL_FALSE, 2, GL_READ_ONLY, GL_RGBA8);
            glBindImageTexture(3, layers, 1, GL_TRUE, 0, GL_READ_ONLY, GL_R32UI);
            UseFragmentShader(R"(
                layout(binding = 0) uniform highp samplerBuffer whole;
                layout(binding = 1) uniform highp samplerBuffer part;
                layout(binding = 2, rgba8) readonly uniform highp image2D layer;
                layout(binding = 3, r32ui) readonly uniform highp uimage2DArray words;
                out vec4 color;
                void main() {
                    ivec2 at = ivec2(gl_FragCoord.xy);
                    color = vec4(texelFetch(whole, at.x * 64 + at.y).b, texelFetch(part, at.x + at.y).g,
                                 imageLoad(layer, at).r, unpackUnorm4x8(imageLoad(words, ivec3(at, 1)).x).a);
                })");
        },
        [&] {
            glBindBuffer(GL_TEXTURE_BUFFER, growing);
            // 4096 bytes are 1024 texels, and the largest index the shader uses is 15 * 64 + 15 =
            // 975.
            glBufferData(GL_TEXTURE_BUFFER, 4096, Noise().data(), GL_STATIC_DRAW);
            DrawQuad();
            // At pixel (0, 0): blue of texel 0 is byte 2, and green of the range's first texel is
            // byte 256 + 1. A 16x16 layer has 1024 bytes, so red in layer 2 is byte 2048, and the
            // highest byte of the first word in layer 1 is 1024 + 3.
            const Rgba expected = {Noise()[2], Noise()[257], Noise(2)[2048], Noise(2)[1027]};
            EXPECT_EQ(ReadPixels(Whole()).at(0), expected);
        },
        /*imageUniforms=*/2);
}

TEST_F(SnapshotTest, AMultiviewFramebufferKeepsItsViews) {
    GLuint layers, framebuffers[2];
    ExpectReplayToAgree(
        [&] {
            layers = NewEmptyTexture(GL_TEXTURE_2D_ARRAY, GL_NEAREST_MIPMAP_NEAREST);
            glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, GL_RGBA8, 4, 4, 6);
            const std::vector<Rgba> blue(4 * 4 * 6, kBlue);
            glTexSubImage3D(GL_TEXTURE_2D_ARRAY, 0, 0, 0, 0, 4, 4, 6, GL_RGBA, GL_UNSIGNED_BYTE, blue.data());
            glGenFramebuffers(2, framebuffers);
            glBindFramebuffer(GL_FRAMEBUFFER, framebuffers[0]);
            // The last two numbers are the first view and the number of views, so this framebuffer
            // covers layers 1 and 2. The other one covers 3 and 4 with four samples. Layers 0 and
            // 5 belong to neither and show whether a wrong range was restored.
            glFramebufferTextureMultiviewOVR(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, layers, 0, 1, 2);
            glBindFramebuffer(GL_FRAMEBUFFER, framebuffers[1]);
            glFramebufferTextureMultisampleMultiviewOVR(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, layers, 0, 4, 3,
                                                        2);
        },
        [&] {
            // The second framebuffer is still bound from the setup, so this clear also tests the
            // binding.
            Clear(kGreen);
            GLint samples = 0;
            glGetIntegerv(GL_SAMPLES, &samples);
            EXPECT_EQ(samples, 4);
            glBindFramebuffer(GL_FRAMEBUFFER, framebuffers[0]);
            Clear(kRed);
            int layer = 0;
            for (Rgba color : {kBlue, kRed, kRed, kGreen, kGreen, kBlue}) {
                // Pixels can't be read from a framebuffer with more than one view, so the layers
                // are attached singly. From layer 0 to 5 they are untouched, red twice, green
                // twice and untouched.
                glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, layers, 0, layer++);
                EXPECT_TRUE(PixelsAre({0, 0, 4, 4}, color)) << layer;
            }
        });
}

// The replay maps the buffers again behind their contents. Commands still read the second one.
TEST_F(SnapshotTest, AMappingKeepsWhatWasFlushed) {
    const CaptureFile file = CaptureSecondFrame([&] {
        // In the second round a copy on the GPU reads the buffer before it is mapped, so commands
        // that haven't finished may still need the old bytes.
        for (const bool isRead : {false, true}) {
            NewBuffer(GL_ARRAY_BUFFER, 12, "old bytes..");
            if (isRead) {
                NewBuffer(GL_COPY_WRITE_BUFFER, 12, nullptr);
                glCopyBufferSubData(GL_ARRAY_BUFFER, GL_COPY_WRITE_BUFFER, 0, 0, 12);
            }
            // Twelve bytes are mapped from the fifth on. The word with its final zero fills these
            // eight, and the flush offset counts from the start of the mapping, so the buffer
            // should hold "old flushed" and a zero.
            void* bytes =
                glMapBufferRange(GL_ARRAY_BUFFER, 4, 8,
                                 GL_MAP_WRITE_BIT | GL_MAP_FLUSH_EXPLICIT_BIT | GL_MAP_INVALIDATE_RANGE_BIT);
            std::memcpy(bytes, "flushed", 8);
            glFlushMappedBufferRange(GL_ARRAY_BUFFER, 0, 8);
        }
    });
    for (const int i : {0, 1}) {
        EXPECT_EQ(file.Calls(GlBufferSubData).at(i).Skip(3).Tagged(1).data, std::string("old flushed", 12));
        // The flag that invalidates the range is gone. Repeated behind the upload of the contents,
        // it would let GL throw away the bytes that the snapshot has just restored.
        EXPECT_EQ(file.Calls(GlMapBufferRange).at(i).Skip(3).U32(),
                  GLbitfield(GL_MAP_WRITE_BIT | GL_MAP_FLUSH_EXPLICIT_BIT));
    }
}

TEST_F(SnapshotTest, CompressedImagesComeWithTheirBlocks) {
    // Six blocks, some of them partly used.
    const std::vector<uint8_t> noise = Noise(), blocks(noise.begin(), noise.begin() + 48);
    const CaptureFile file = CaptureSecondFrame([&] {
        NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
        glCompressedTexImage2D(GL_TEXTURE_2D, 0, GL_COMPRESSED_RGB8_ETC2, 10, 6, 0, 48, blocks.data());
        NewEmptyTexture(GL_TEXTURE_2D_ARRAY, GL_NEAREST_MIPMAP_NEAREST);
        glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, GL_COMPRESSED_RGB8_ETC2, 12, 4, 2);
        glCompressedTexSubImage3D(GL_TEXTURE_2D_ARRAY, 0, 0, 0, 0, 12, 4, 2, GL_COMPRESSED_RGB8_ETC2, 48,
                                  blocks.data());
    });
    // The numbers passed to Skip are the arguments in front of the size: six for the mutable image
    // and nine for the part of the immutable one. Immutable storage can't be given by an image
    // call, which is why the two come back by different calls.
    for (CaptureCursor upload : {file.Calls(GlCompressedTexImage2D).at(0).Skip(6),
                                 file.Calls(GlCompressedTexSubImage3D).at(0).Skip(9)}) {
        EXPECT_EQ(upload.I32(), 48);
        EXPECT_EQ(upload.Tagged(1).As<uint8_t>(), blocks);
    }
}

// The capture settings would turn program binaries off.
TEST_F(SnapshotTest, ProgramsAreBuiltAgainFromWhatTheyWereMadeOf) {
    const auto constant = [](const char* color) {
        return std::string("#version 320 es\nout lowp vec4 color; void main() { color = vec4(") + color +
               "); }";
    };
    GLuint withUniforms, relinked, fromBinary, afterBadBinary, pipeline;
    ExpectReplayToAgree(CaptureByProfiler(
        [&] {
            withUniforms = UseFragmentShader(
                "uniform vec4 colors[3]; uniform mat2x3 m; uniform uvec3 u; uniform bvec2 b; out vec4 color;"
                "void main() { color = colors[2] + vec4(m[1][2], u.z, b.y, 0) / 4.0; }");
            // The same twelve floats serve two uniforms: colors[2] is (0.25, 0, 0.5, 1), and
            // m[1][2], the third row of the second column, is the sixth float, 1. With u.z = 2 and
            // b.y = 1 the sum is (0.5, 0.5, 0.75, 1), which the test expects as 128, 128, 191.
            const float values[] = {1, 2, 3, 4, 5, 1, 7, 8, 0.25f, 0, 0.5f, 1};
            glUniform4fv(glGetUniformLocation(withUniforms, "colors"), 3, values);
            glUniformMatrix2x3fv(glGetUniformLocation(withUniforms, "m"), 1, GL_FALSE, values);
            glUniform3ui(glGetUniformLocation(withUniforms, "u"), 0, 0, 2);
            glUniform2i(glGetUniformLocation(withUniforms, "b"), 0, 1);

            // These share a vertex shader. All shaders are deleted, and later objects get their names.
            const GLuint vertex =
                CompileShader(GL_VERTEX_SHADER, "in vec4 p; void main() { gl_Position = p; }");
            const auto link = [&](GLuint program, const char* color) {
                const GLuint fragment = CompileShader(GL_FRAGMENT_SHADER, constant(color));
                for (GLuint shader : {vertex, fragment}) glAttachShader(program, shader);
                // Only the last binding of a name counts at the link, so the attribute has to end
                // up at 0. Repeated in another order it would be at 2.
                for (GLuint index : {2, 0}) glBindAttribLocation(program, index, "p");
                glLinkProgram(program);
                // After this the program has no shaders that GL could be asked for. What it was
                // linked from must have been kept at the link.
                for (GLuint shader : {vertex, fragment}) glDetachShader(program, shader);
                glDeleteShader(fragment);
            };
            link(relinked = glCreateProgram(), "1, 0, 0, 1");
            // The program now draws green. A rebuild from the sources of the first link would draw
            // red.
            link(relinked, "0, 1, 0, 1");
            std::vector<uint8_t> binary(1 << 16);
            GLsizei length;
            GLenum format;
            glGetProgramBinary(relinked, GLsizei(binary.size()), &length, &format, binary.data());
            glProgramBinary(fromBinary = glCreateProgram(), format, binary.data(), length);
            // These bytes are no program, so this only leaves the program unlinked. The link that
            // follows is what counts, and a rebuild from the last binary given would fail.
            glProgramBinary(afterBadBinary = glCreateProgram(), format, Noise().data(), 100);
            link(afterBadBinary, "0, 0, 1, 1");
            glDeleteShader(vertex);

            // These live on in their pipeline, as does the last one by being in use.
            glBindProgramPipeline(pipeline = Gen(glGenProgramPipelines));
            const auto stage = [&](GLenum type, GLbitfield bit, const std::string& text) {
                const char* source = text.c_str();
                const GLuint program = glCreateShaderProgramv(type, 1, &source);
                // The order matters: once the pipeline uses the program, deleting it frees the
                // name but not the program. GL then no longer lists it under a name that the
                // application could use.
                glUseProgramStages(pipeline, bit, program);
                glDeleteProgram(program);
            };
            stage(GL_VERTEX_SHADER, GL_VERTEX_SHADER_BIT,
                  "#version 320 es\nlayout(location = 0) in vec4 p; void main() { gl_Position = p; }");
            stage(GL_FRAGMENT_SHADER, GL_FRAGMENT_SHADER_BIT, constant("1, 1, 0, 1"));
            // The program is deleted while it is in use, so it stays until another one takes its
            // place. It draws white.
            glDeleteProgram(UseFragmentShader(constant("1")));
        },
        [&] {
            // This has to be the first draw, since the next glUseProgram ends the life of the
            // deleted program.
            DrawQuad();
            EXPECT_TRUE(PixelsAre(Whole(), kWhite));
            // The pipeline counts only while no program is in use, which is what the entry with 0
            // is for. It comes last and draws the yellow of its fragment stage.
            for (auto [program, color] : {std::pair{withUniforms, Rgba{128, 128, 191, 255}},
                                          {relinked, kGreen},
                                          {fromBinary, kGreen},
                                          {afterBadBinary, kBlue},
                                          {0, kYellow}}) {
                glUseProgram(program);
                DrawQuad();
                EXPECT_TRUE(PixelsAre(Whole(), color, 1)) << program;
            }
        }));
}

// The replay compares what the queries answer. Queries, vertex arrays and transform feedback are what the
// profiler tracks by wrappers of its own.
TEST_F(SnapshotTest, StateAndBindingsComeBack) {
    GLuint sampler, layered, formatted, finished;
    const CaptureFile file = CaptureByProfiler(
        [&] {
            // GL gives no answers about the blit state, so the calls below are compared with the
            // records further down instead of through the replay.
            glBlitBlendColor(0.25f, 0.5f, 0.75f, 1);
            glBlitBlendEquationSeparate(GL_FUNC_SUBTRACT, GL_FUNC_ADD);
            glBlitBlendFuncSeparate(GL_SRC_ALPHA, GL_ONE, GL_DST_COLOR, GL_ZERO);
            glBlitRotation(GL_BLIT_ROTATION_90_TOVN);
            glEnablei(GL_BLEND, 2);
            // This sets the functions of all draw buffers, so the one for buffer 3 has to come
            // behind it, here and in the snapshot.
            glBlendFuncSeparate(GL_SRC_ALPHA, GL_ONE, GL_DST_COLOR, GL_ZERO);
            glBlendFuncSeparatei(3, GL_ONE, GL_ZERO, GL_ONE, GL_ZERO);
            glBlendEquation(GL_MULTIPLY);
            glColorMaski(1, GL_FALSE, GL_TRUE, GL_FALSE, GL_TRUE);
            glStencilFuncSeparate(GL_BACK, GL_LESS, 7, 0x3C);
            glStencilOpSeparate(GL_FRONT, GL_INCR, GL_DECR, GL_INVERT);
            glDepthRangef(0.25f, 0.5f);
            glSampleCoverage(0.5f, GL_TRUE);
            glScissor(1, 2, 3, 4);
            glViewport(4, 3, 2, 1);
            glPrimitiveBoundingBox(1, 2, 3, 4, 5, 6, 7, 8);
            glDisable(GL_DITHER);
            // The second value is 2^30 + 1, which a float would round to 2^30. The current
            // attribute has to be saved as integers.
            glVertexAttribI4i(5, -1, 1 << 30 | 1, 3, 4);

            // Unit 95, and binding 83 below, are the highest that GL ES 3.2 guarantees, so a loop
            // that stops early would miss them.
            glBindSampler(95, sampler = Gen(glGenSamplers));
            glSamplerParameterf(sampler, GL_TEXTURE_MIN_LOD, 2.5f);
            glSamplerParameteri(sampler, GL_TEXTURE_WRAP_R, GL_MIRRORED_REPEAT);

            // The generic binding is another buffer than the last indexed one.
            glBindBufferRange(GL_UNIFORM_BUFFER, 83, NewBuffer(GL_UNIFORM_BUFFER, Noise()), 256, 32);
            // Its twelve bytes tell it from the 4096 of the indexed buffer when the size is
            // queried in the captured frame. Binding a range also changes the generic binding, so
            // a snapshot has to set the generic one last.
            NewBuffer<float>(GL_UNIFORM_BUFFER, {1, 2, 3});

            glBindVertexArray(formatted = Gen(glGenVertexArrays));
            glVertexAttribFormat(1, 3, GL_SHORT, GL_TRUE, 6);
            // Attribute 1 reads from binding 4. A restore by glVertexAttribPointer would set the
            // attribute back to binding 1 and lose the separate stride and offset.
            glVertexAttribBinding(1, 4);
            glBindVertexBuffer(4, NewBuffer(GL_ARRAY_BUFFER, Noise()), 8, 20);
            glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
            glBindVertexArray(0);

            glBeginQuery(GL_ANY_SAMPLES_PASSED, finished = Gen(glGenQueries));
            glEndQuery(GL_ANY_SAMPLES_PASSED);
            // A target has one active query at a time, so the first had to end before this one.
            // This one is still running when the range begins and is ended there.
            glBeginQuery(GL_ANY_SAMPLES_PASSED, Gen(glGenQueries));
            glQueryCounterEXT(Gen(glGenQueries), GL_TIMESTAMP_EXT);
            // Deleting a running query frees its name, but the query stays active until it is
            // ended. The captured frame ends it, so the replay needs one that is running.
            const GLuint deleted = BeginNewQuery(GL_TIME_ELAPSED_EXT);
            glDeleteQueries(1, &deleted);

            // A framebuffer that isn't bound, whose depth and first colour attachment have been taken away.
            const GLuint deletedTexture = NewTexture(4, 4), depthStencil = Gen(glGenRenderbuffers);
            layered = NewFramebuffer(deletedTexture);
            const GLuint array = NewEmptyTexture(GL_TEXTURE_2D_ARRAY, GL_NEAREST_MIPMAP_NEAREST);
            glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, GL_RGBA8, 4, 4, 3);
            glTexParameteri(GL_TEXTURE_2D_ARRAY, GL_TEXTURE_SWIZZLE_G, GL_ONE);
            glTexParameterf(GL_TEXTURE_2D_ARRAY, GL_TEXTURE_MIN_LOD, 0.75f);
            glTexParameteri(GL_TEXTURE_2D_ARRAY, GL_TEXTURE_FOVEATED_FEATURE_BITS_TOVN,
                            GL_FOVEATION_ENABLE_BIT_TOVN | GL_FOVEATION_SCALED_BIN_METHOD_BIT_TOVN);
            glTexParameterf(GL_TEXTURE_2D_ARRAY, GL_TEXTURE_FOVEATED_MIN_PIXEL_DENSITY_TOVN, 1);
            glTextureFoveationParametersTOVN(array, 1, 1, 0.25f, 0.5f, 2, 3, 4);
            glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT2, array, 0, 2);
            glBindRenderbuffer(GL_RENDERBUFFER, depthStencil);
            glRenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH24_STENCIL8, 4, 4);
            glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER,
                                      depthStencil);
            // The renderbuffer was attached for depth and stencil together. Now only the stencil
            // half remains, so one call for both points can't restore it.
            glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, 0);
            const GLuint withoutStorage = Gen(glGenRenderbuffers);
            glBindRenderbuffer(GL_RENDERBUFFER, withoutStorage);
            // The renderbuffer exists since it was bound but has no storage. It is still attached,
            // and the query for this point has to say so.
            glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT3, GL_RENDERBUFFER, withoutStorage);
            // Deleting a texture detaches it from the framebuffer that is bound, so this has to
            // happen before the binding goes back to 0. It leaves colour attachment 0 empty.
            glDeleteTextures(1, &deletedTexture);
            // In GL ES the entry at position i can only be nothing or attachment i, so attachment
            // 2 needs two empty entries in front.
            const GLenum drawn[] = {GL_NONE, GL_NONE, GL_COLOR_ATTACHMENT2};
            glDrawBuffers(3, drawn);
            glReadBuffer(GL_COLOR_ATTACHMENT2);
            glBindFramebuffer(GL_FRAMEBUFFER, 0);

            glUseProgram(BuildProgram(kQuadVertexShader, "void main() {}"));
            const GLint program = Integer(GL_CURRENT_PROGRAM);
            const char* varying = "uv";
            // The names of the varyings take effect at the next link, so the program that was
            // built without them is linked again before the feedback begins.
            glTransformFeedbackVaryings(program, 1, &varying, GL_INTERLEAVED_ATTRIBS);
            glLinkProgram(program);
            glBindTransformFeedback(GL_TRANSFORM_FEEDBACK, Gen(glGenTransformFeedbacks));
            // The indexed buffer belongs to the transform feedback object, so that has to be bound
            // first.
            glBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, NewBuffer(GL_ARRAY_BUFFER, Noise()));
            glBeginTransformFeedback(GL_LINES);
            // The feedback is begun but paused when the range starts. The snapshot has to begin it
            // with lines and the right program, and then pause it, before other state is set.
            glPauseTransformFeedback();

            const GLenum none = GL_NONE;
            glDrawBuffers(1, &none);
            glReadBuffer(GL_NONE);
            // From here on the read and draw framebuffers differ. The draw and read buffers above
            // were set while both were still the default one.
            glBindFramebuffer(GL_READ_FRAMEBUFFER, layered);
            // The two groups stay open. With the default group the stack is three deep, and the
            // captured frame asks for that number.
            glPushDebugGroup(GL_DEBUG_SOURCE_APPLICATION, 1, -1, "outer");
            glPushDebugGroup(GL_DEBUG_SOURCE_THIRD_PARTY, 2, -1, "inner");
        },
        [&] {
            // Eight floats are needed for the primitive bounding box, the longest answer here. The
            // answers aren't used in this function; they are there to be recorded and compared.
            GLfloat floats[8];
            GLint integers[4];
            for (GLenum name : {GL_BLEND_EQUATION_RGB, GL_STENCIL_BACK_REF, GL_STENCIL_BACK_VALUE_MASK,
                                GL_STENCIL_PASS_DEPTH_FAIL, GL_DEPTH_RANGE, GL_SAMPLE_COVERAGE_INVERT,
                                GL_SCISSOR_BOX, GL_VIEWPORT, GL_PRIMITIVE_BOUNDING_BOX, GL_DITHER,
                                GL_TRANSFORM_FEEDBACK_PAUSED, GL_DRAW_BUFFER0, GL_DEBUG_GROUP_STACK_DEPTH}) {
                glGetFloatv(name, floats);
            }
            for (GLuint buffer = 0; buffer < 4; ++buffer) {
                glIsEnabledi(GL_BLEND, buffer);
                for (GLenum name : {GL_BLEND_SRC_ALPHA, GL_BLEND_DST_RGB, GL_COLOR_WRITEMASK})
                    glGetIntegeri_v(name, buffer, integers);
            }
            glGetVertexAttribIiv(5, GL_CURRENT_VERTEX_ATTRIB, integers);
            for (GLenum name : {GL_TEXTURE_MIN_LOD, GL_TEXTURE_WRAP_R})
                glGetSamplerParameterfv(sampler, name, floats);
            for (GLenum name :
                 {GL_TEXTURE_SWIZZLE_G, GL_TEXTURE_MIN_LOD, GL_TEXTURE_FOVEATED_FEATURE_BITS_TOVN,
                  GL_TEXTURE_FOVEATED_MIN_PIXEL_DENSITY_TOVN})
                glGetTexParameterfv(GL_TEXTURE_2D_ARRAY, name, floats);
            glGetIntegeri_v(GL_UNIFORM_BUFFER_START, 83, integers);
            glGetBufferParameteriv(GL_UNIFORM_BUFFER, GL_BUFFER_SIZE, integers);

            glBindVertexArray(formatted);
            for (GLenum name : {GL_VERTEX_ATTRIB_ARRAY_NORMALIZED, GL_VERTEX_ATTRIB_RELATIVE_OFFSET,
                                GL_VERTEX_ATTRIB_BINDING})
                glGetVertexAttribiv(1, name, integers);
            glGetIntegeri_v(GL_VERTEX_BINDING_STRIDE, 4, integers);

            glIsQuery(finished);
            // These three end what the setup left running: the second occlusion query, the time
            // query without a name and the paused feedback. If one of them hadn't been begun in
            // the replay, its end would be an error.
            glEndQuery(GL_ANY_SAMPLES_PASSED);
            glEndQuery(GL_TIME_ELAPSED_EXT);
            glEndTransformFeedback();

            glBindFramebuffer(GL_FRAMEBUFFER, layered);
            for (GLenum point :
                 {GL_COLOR_ATTACHMENT0, GL_COLOR_ATTACHMENT3, GL_DEPTH_ATTACHMENT, GL_STENCIL_ATTACHMENT})
                glGetFramebufferAttachmentParameteriv(GL_FRAMEBUFFER, point,
                                                      GL_FRAMEBUFFER_ATTACHMENT_OBJECT_TYPE, integers);
            glGetFramebufferAttachmentParameteriv(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT2,
                                                  GL_FRAMEBUFFER_ATTACHMENT_TEXTURE_LAYER, integers);
            for (GLenum name : {GL_DRAW_BUFFER0, GL_DRAW_BUFFER2, GL_READ_BUFFER})
                glGetIntegerv(name, integers);
            // The default framebuffer was left with no read buffer while the other one reads from
            // attachment 2, so both are asked.
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            glGetIntegerv(GL_READ_BUFFER, integers);
        });
    ExpectReplayToAgree(file);

    // GL has no queries for these.
    const auto floats = [](CaptureCursor call, size_t count) {
        std::vector<float> values(count);
        for (float& value : values) value = call.Float();
        return values;
    };
    EXPECT_EQ(floats(file.Calls(GlBlitBlendColor).at(0), 4), (std::vector{0.25f, 0.5f, 0.75f, 1.0f}));
    EXPECT_EQ(file.Calls(GlBlitBlendEquationSeparate).at(0).Words(2), (Words{GL_FUNC_SUBTRACT, GL_FUNC_ADD}));
    EXPECT_EQ(file.Calls(GlBlitBlendFuncSeparate).at(0).Words(4),
              (Words{GL_SRC_ALPHA, GL_ONE, GL_DST_COLOR, GL_ZERO}));
    EXPECT_EQ(file.Calls(GlBlitRotation).at(0).U32(), GLenum(GL_BLIT_ROTATION_90_TOVN));
    std::vector<CaptureCursor> focalPoints = file.Calls(GlTextureFoveationParametersTOVN);
    // The application set one focal point, but the snapshot writes four. The last is point 1 of
    // layer 1, the one that was set.
    ASSERT_EQ(focalPoints.size(), 4u) << "two in each of two layers";
    // Skipping the texture and reading layer and point moves the stored cursor by three words. The
    // next line continues from there with the five floats, so the two can't change places.
    EXPECT_EQ(focalPoints[3].Skip(1).Words(2), (Words{1, 1}));
    EXPECT_EQ(floats(focalPoints[3], 5), (std::vector{0.25f, 0.5f, 2.0f, 3.0f, 4.0f}));
}

// Each of these would make the replay repeat the mistake, or begin things as they can't be.
TEST_F(SnapshotTest, RefusedCallsLeaveNoTrace) {
    GLuint query;
    ExpectReplayToAgree(CaptureByProfiler(
        [&] {
            const GLuint program = UseFragmentShader("void main() {}"),
                         shader = glCreateShader(GL_VERTEX_SHADER);
            const char* varying = "uv";
            glTransformFeedbackVaryings(program, 1, &varying, GL_INTERLEAVED_ATTRIBS);
            glLinkProgram(program);
            // 64 integers are 256 bytes, room for 32 vertices with one vec2 each.
            NewIndexedBuffer(GL_TRANSFORM_FEEDBACK_BUFFER, 0, std::vector<GLuint>(64));
            // The primitive mode is fixed here. The refused begin with points must not replace it,
            // since the draw in the captured frame uses triangles and would fail in a feedback of
            // points.
            glBeginTransformFeedback(GL_TRIANGLES);
            // Its first begin makes this an occlusion query for good. The refused begin below
            // names another target, and a snapshot that took it over would make the glBeginQuery
            // of the captured frame fail.
            query = BeginNewQuery(GL_ANY_SAMPLES_PASSED);
            glEndQuery(GL_ANY_SAMPLES_PASSED);
            NewEmptyTexture(GL_TEXTURE_2D);
            glTexImage2D(GL_TEXTURE_2D, 0, GL_R8UI, 2, 2, 0, GL_RED_INTEGER, GL_UNSIGNED_BYTE, nullptr);

            EXPECT_GL_ERROR(glBeginTransformFeedback(GL_POINTS), GL_INVALID_OPERATION);
            EXPECT_GL_ERROR(glBeginQuery(GL_TIME_ELAPSED_EXT, query), GL_INVALID_OPERATION);
            // Integer formats have no mipmaps. A recorded call would fail again in the replay, as
            // would the attribute index and the binary format below.
            EXPECT_GL_ERROR(glGenerateMipmap(GL_TEXTURE_2D), GL_INVALID_OPERATION);
            EXPECT_GL_ERROR(glBindAttribLocation(program, 999, "position"), GL_INVALID_VALUE);
            EXPECT_GL_ERROR(glShaderBinary(1, &shader, GL_RGBA, "binary", 6), GL_INVALID_ENUM);
        },
        [&] {
            DrawQuad(-1, -1, 1, 1, 0, GL_TRIANGLES);
            glEndTransformFeedback();
            glBeginQuery(GL_ANY_SAMPLES_PASSED, query);
            glEndQuery(GL_ANY_SAMPLES_PASSED);
        }));
}

// Each of these was bound when it got its buffers, and none is at the start of the range.
TEST_F(SnapshotTest, WhatIsNotBoundComesBackWithAllThatItHolds) {
    GLuint feedbacks[2], captured[3], drawing, capturing, renderbuffer, keepers[2];
    const std::vector<float> leftHalf = {-1, -1, 0, -1, -1, 1, 0, 1};
    ExpectReplayToAgree(CaptureByProfiler(
        [&] {
            drawing =
                BuildProgram("layout(location = 0) in vec2 p; void main() { gl_Position = vec4(p, 0, 1); }",
                             "out vec4 color; void main() { color = vec4(1); }");
            capturing =
                BuildProgram("layout(location = 0) in vec2 p; out vec2 moved; void main() { moved = p; }",
                             "void main() {}");
            const char* varying = "moved";
            glTransformFeedbackVaryings(capturing, 1, &varying, GL_INTERLEAVED_ATTRIBS);
            glLinkProgram(capturing);
            // The program keeps the varying of its last link, while the new name waits for a link
            // that doesn't come. The snapshot has to link with the first name and set this one
            // afterwards, or the captured positions would be others.
            varying = "gl_Position";  // for the next link
            glTransformFeedbackVaryings(capturing, 1, &varying, GL_INTERLEAVED_ATTRIBS);

            const GLuint framebuffer = BindNewFramebuffer();
            renderbuffer = Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, 16, 16);
            Clear(kBlue);
            // The yellow corner makes the picture uneven, so that a copy that is upside down or
            // mirrored shows.
            DrawRect({0, 0, 4, 4}, kYellow);
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            // The renderbuffer is left without any framebuffer, so its pixels can only be read or
            // restored through another one.
            glDeleteFramebuffers(1, &framebuffer);

            // A framebuffer keeps a renderbuffer that is deleted while another one is bound.
            keepers[0] = BindNewFramebuffer();
            const GLuint deleted = Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, 16, 16);
            Clear(kGreen);
            // Deletion takes a renderbuffer only from the framebuffer that is bound. With this
            // line after the deletion the framebuffer would lose its attachment.
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            glDeleteRenderbuffers(1, &deleted);

            // The same for a texture that shows the EGL image of a level.
            GLuint textures[] = {NewEmptyTexture(GL_TEXTURE_2D), 0};
            glTexStorage2D(GL_TEXTURE_2D, 2, GL_RGBA8, 32, 32);
            // The image is made of level 1, which is 16x16 in a 32x32 texture and so as large as
            // the area checked at the end.
            const EGLint level[] = {EGL_GL_TEXTURE_LEVEL_KHR, 1, EGL_NONE};
            const EGLImageKHR image = eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                                                        EGLClientBuffer(uintptr_t(textures[0])), level);
            textures[1] = NewEmptyTexture(GL_TEXTURE_2D);
            glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
            keepers[1] = NewFramebuffer(textures[1]);
            Clear(kGreen);
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            glDeleteTextures(2, textures);
            // Both texture names and the image handle are gone now. The pixels live on only
            // through the attachment of the second framebuffer.
            EXPECT_TRUE(eglDestroyImageKHR(display, image));

            // The default vertex array reads an index buffer.
            NewBuffer<uint8_t>(GL_ELEMENT_ARRAY_BUFFER, {3, 2, 1, 0});
            NewBuffer(GL_ARRAY_BUFFER, leftHalf);
            glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
            glEnableVertexAttribArray(0);

            // One transform feedback has begun, with a program that isn't in use any more.
            for (GLuint& buffer : captured) buffer = NewBuffer(GL_COPY_WRITE_BUFFER, 32, nullptr);
            // This goes to the default transform feedback object, which is bound here. The two new
            // ones get a buffer each in the loop, so three objects hold three different buffers of
            // 32 bytes.
            glBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, captured[2]);
            glGenTransformFeedbacks(2, feedbacks);
            for (int i : {0, 1}) {
                glBindTransformFeedback(GL_TRANSFORM_FEEDBACK, feedbacks[i]);
                glBindBufferRange(GL_TRANSFORM_FEEDBACK_BUFFER, 0, captured[i], 0, 32);
            }
            glUseProgram(capturing);
            glBeginTransformFeedback(GL_POINTS);
            // Without the pause, neither the other feedback object nor the other program could be
            // bound in the next two lines.
            glPauseTransformFeedback();
            glBindTransformFeedback(GL_TRANSFORM_FEEDBACK, feedbacks[0]);
            glUseProgram(drawing);

            glBindVertexArray(Gen(glGenVertexArrays));
        },
        [&] {
            glBindVertexArray(0);
            Clear(kBlack);
            glDrawElements(GL_TRIANGLE_STRIP, 4, GL_UNSIGNED_BYTE, nullptr);
            EXPECT_TRUE(PixelsAre({0, 0, 8, 16}, kWhite, kBlack));

            glUseProgram(capturing);
            // The feedback that had begun comes first and is resumed, which needs the program it
            // began with. The other two are begun here.
            const GLuint order[] = {feedbacks[1], feedbacks[0], 0};
            for (GLuint feedback : order) {
                glBindTransformFeedback(GL_TRANSFORM_FEEDBACK, feedback);
                if (feedback == feedbacks[1]) {
                    glResumeTransformFeedback();
                } else {
                    glBeginTransformFeedback(GL_POINTS);
                }
                // Four points write four vec2, exactly the 32 bytes of a buffer. They are copies
                // of the left half's corners, so drawing from each buffer below has to show the
                // same half.
                glDrawArrays(GL_POINTS, 0, 4);
                glEndTransformFeedback();
            }
            glUseProgram(drawing);
            for (GLuint buffer : captured) {
                // Black again for each buffer, so that the white of the last one can't hide an
                // empty one.
                Clear(kBlack);
                glBindBuffer(GL_ARRAY_BUFFER, buffer);
                glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
                glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
                EXPECT_TRUE(PixelsAre({0, 0, 8, 16}, kWhite, kBlack));
            }

            BindNewFramebuffer();
            glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, renderbuffer);
            EXPECT_TRUE(PixelsAre({0, 0, 4, 4}, kYellow, kBlue));
            for (GLuint keeper : keepers) {
                glBindFramebuffer(GL_FRAMEBUFFER, keeper);
                EXPECT_TRUE(PixelsAre(Whole(), kGreen));
            }
        }));
}

TEST_F(SnapshotTest, TheApplicationKeepsItsErrorsAndItsUnusedNames) {
    GLuint buffer, vertexArray, pipeline, framebuffer;
    CaptureSecondFrame(
        [&] {
            // The names are reserved, but nothing has been bound to them, so GL doesn't count them
            // as objects yet. A snapshot that binds them to have a look would create them.
            buffer = Gen(glGenBuffers);
            vertexArray = Gen(glGenVertexArrays);
            pipeline = Gen(glGenProgramPipelines);
            framebuffer = Gen(glGenFramebuffers);
            glCreateProgram();
            // It comes last in the setup, so that the listener is there when the snapshot makes
            // its own calls.
            ListenForMessages();
        },
        [&] {
            // What fails inside the snapshot has to be taken back there. The application would
            // otherwise find an error or a message that none of its own calls caused.
            EXPECT_EQ(eglGetError(), EGL_SUCCESS);
            EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
            EXPECT_EQ(messages, std::vector<std::string>());
            EXPECT_FALSE(glIsBuffer(buffer) || glIsVertexArray(vertexArray) ||
                         glIsProgramPipeline(pipeline) || glIsFramebuffer(framebuffer));
        });
}

// The range starts behind the first draw, with another framebuffer bound.
TEST_F(SnapshotTest, PixelsThatNoCallCanLoadAreMetadata) {
    // The settings are read from the old setup before the new one is assigned, so they survive.
    // The window is turned, and the records below still have to give the application's 8 by 4.
    setup = {.width = 8,
             .height = 4,
             .window = true,
             .transform = windowtest::Transform::QuarterTurn,
             .settings = setup.settings};
    SetSetting("captureWindow", "1:2");
    const CaptureFile file = Capture([&] {
        const GLuint texture = Gen(glGenTextures);
        glBindTexture(GL_TEXTURE_2D_MULTISAMPLE, texture);
        glTexStorage2DMultisample(GL_TEXTURE_2D_MULTISAMPLE, 4, GL_RGBA8, 3, 2, GL_TRUE);
        glBindFramebuffer(GL_FRAMEBUFFER, Gen(glGenFramebuffers));
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D_MULTISAMPLE, texture, 0);
        Clear(kGreen);
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        glDeleteTextures(1, &texture);  // the framebuffer keeps it, and a snapshot gives it another name
        glClearDepthf(1);
        glClearStencil(0x42);
        // The value 0x42 and a depth of 1 fill each pixel with one byte of stencil and three bytes
        // of 0xFF. Counting 0x42 in the packed pixels therefore gives one for each of the 8 * 4
        // pixels.
        glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        Clear(kBlue);
        DrawRect({0, 0, 2, 1}, kRed);
        DrawRect({0, 0, 1, 1}, kRed);
        Swap();
        EXPECT_TRUE(PresentedPixelsAre({0, 0, 2, 1}, kRed, kBlue));
    });
    // Takes the rest of the record as pixels and moves the cursor, so the words in front have to
    // be read first.
    const auto pixels = [](CaptureCursor& record) {
        return CaptureItem{.data = std::string(record.Bytes(record.Left()))};
    };

    CaptureCursor color = Metadata(file, 4).at(0);
    // The record starts with the same two words as eglMakeCurrent, which say which surface the
    // pixels belong to. Size, format, type and length follow: 8 * 4 * 4 bytes are 128.
    EXPECT_EQ(color.Words(2), file.Calls(EglMakeCurrent).at(0).Words(2));
    EXPECT_EQ(color.Words(5), (Words{8, 4, GL_RGBA, GL_UNSIGNED_BYTE, 128}));
    std::vector<Rgba> expected(32, kBlue);
    // Rows start at the bottom, so the rectangle of two pixels at the origin is the first two
    // entries.
    expected[0] = expected[1] = kRed;
    EXPECT_EQ(pixels(color).As<Rgba>(), expected);
    EXPECT_EQ(Metadata(file, 5).size(), 1u);
    CaptureCursor stencil = Metadata(file, 6).at(0);
    EXPECT_EQ(stencil.Skip(2).Words(5), (Words{8, 4, GL_DEPTH_STENCIL, GL_UNSIGNED_INT_24_8, 128}));
    EXPECT_EQ(std::ranges::count(pixels(stencil).data, 0x42), 32);

    // The texture has a new name in the snapshot, so it is taken from the call that generates it.
    // The length of 24 is 3 * 2 pixels of 4 bytes.
    const GLuint name = file.Calls(GlGenTextures).at(0).Skip(1).Tagged().As<GLuint>().at(0);
    CaptureCursor samples = Metadata(file, 8).at(0);
    EXPECT_EQ(samples.Words(10),
              (Words{GL_TEXTURE_2D_MULTISAMPLE, name, 3, 2, 1, GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE, 0, 24}));
    EXPECT_EQ(pixels(samples).As<Rgba>(), std::vector<Rgba>(6, kGreen));
}

TEST_F(SnapshotTest, ContextsOfOtherThreadsAreWrittenAndSharedObjectsOnce) {
    uint32_t& otherThread = Shared<uint32_t>();
    std::thread thread;
    // Both threads meet twice: once when the other one has finished its setup, and once when the
    // captured frame lets it go. Between the two its context is current on a thread that does
    // nothing.
    std::barrier turn(2);
    const CaptureFile file = CaptureSecondFrame(
        [&] {
            // The context through which the other one has joined the group is gone, and so is a refused one.
            const EGLContext link = NewContext(context), other = NewContext(link);
            eglDestroyContext(display, link);
            EXPECT_EGL_ERROR(eglMakeCurrent(display, surface, EGL_NO_SURFACE, other), EGL_BAD_MATCH);
            EXPECT_EGL_ERROR(eglCreateContext(display, config, link, nullptr), EGL_BAD_CONTEXT);
            const GLuint texture = NewTexture(2, 2);
            // Its clear hasn't been submitted when the range begins.
            thread = std::thread([&, other, texture] {
                otherThread = gettid();
                MakeCurrent(other);
                NewFramebuffer(texture);
                Clear(kRed);
                glPushGroupMarkerEXT(0, "open");
                turn.arrive_and_wait();
                turn.arrive_and_wait();
                MakeCurrent(EGL_NO_CONTEXT);
            });
            turn.arrive_and_wait();
        },
        [&] {
            glFlush();
            turn.arrive_and_wait();
            thread.join();
        });
    // The list shows two contexts and not the one that linked them, and one texture for both. The
    // framebuffer and the open marker come at the end, since they belong to the other context.
    EXPECT_EQ(Sequence(file, {EglBindApi, EglInitialize, EglCreatePbufferSurface, EglCreateContext,
                              EglMakeCurrent, GlGenTextures, GlGenFramebuffers, GlPushGroupMarkerEXT}),
              (std::vector{EglBindApi, EglInitialize, EglCreatePbufferSurface, EglCreateContext,
                           EglCreateContext, EglMakeCurrent, GlGenTextures, EglMakeCurrent, EglMakeCurrent,
                           EglMakeCurrent, GlGenFramebuffers, GlPushGroupMarkerEXT}));
    std::vector<CaptureCursor> contexts = file.Calls(EglCreateContext);
    EXPECT_EQ(contexts.at(0).Skip(2).U32(), 0u);
    // The attributes lie between the share context and the result. Reading past them leaves the
    // cursor at the handle that the call returned.
    contexts[0].Tagged();
    EXPECT_EQ(contexts.at(1).Skip(2).U32(), contexts[0].U32()) << "the second shares with the first";
    EXPECT_EQ(file.Records(GlGenFramebuffers).at(0).get().threadId, otherThread);
    EXPECT_NE(file.Records(GlGenTextures).at(0).get().threadId, otherThread);
    // The texture was red only through the clear that had not been submitted, so the snapshot must
    // have made the other context's work count.
    EXPECT_EQ(file.Calls(GlTexSubImage2D).at(0).Skip(8).Tagged(1).As<Rgba>(), std::vector<Rgba>(4, kRed));
}

// The second frame begins while the GPU waits for the signal, which is the other thread's first call.
TEST_F(SnapshotTest, ASignalComesBeforeWhatItReleases) {
    for (const char* window : {"", "2"}) {
        SetSetting("captureWindow", window);
        std::thread thread;
        const CaptureFile file = CaptureSecondFrame(
            [&] {
                const EGLSyncKHR sync = eglCreateSyncKHR(display, EGL_SYNC_REUSABLE_KHR, nullptr);
                // This makes the GPU wait and not the calling thread, so the clear is queued
                // behind a signal that hasn't come yet.
                EXPECT_TRUE(eglWaitSyncKHR(display, sync, 0));
                Clear(kRed);
                // The signal is sent only once something is waiting, so that it can't come too
                // early. The handle is copied because it is a local of the lambda that ends before
                // the thread does.
                thread = std::thread([&, sync] {
                    while (pvntest::Waiting() == 0) std::this_thread::yield();
                    EXPECT_TRUE(eglSignalSyncKHR(display, sync, EGL_SIGNALED_KHR));
                });
            },
            [&] {
                EXPECT_TRUE(PixelsAre(Whole(), kRed));
                thread.join();
            });
        bool isSignalled = false;
        for (const CaptureBlock& block : file.blocks) {
            for (const CaptureRecord& record : block.records) {
                isSignalled |= record.Is(EglSignalSync);
                // Played back in order, a read in front of the signal would wait for work that
                // only a later record releases.
                EXPECT_TRUE(isSignalled || !record.Is(GlReadPixels)) << window;
            }
        }
        // Without this the loop would also pass if neither a signal nor a read had been recorded.
        EXPECT_TRUE(isSignalled) << window;
    }
}

TEST_F(SnapshotTest, AnEglImageStaysAsLongAsATextureShowsIt) {
    const CaptureFile file = CaptureSecondFrame([&] {
        const GLuint source = NewTexture(2, 2);
        glObjectLabel(GL_TEXTURE, source, -1, "source");
        const EGLImageKHR gone =
            eglCreateImageKHR(display, EGL_NO_CONTEXT, EGL_NATIVE_BUFFER_ANDROID,
                              windowtest::CreateBuffer({4, 4, ZEB_PIXELFORMAT_R8G8B8A8_UNORM}), nullptr);
        const EGLImageKHR shown = eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                                                    EGLClientBuffer(uintptr_t(source)), nullptr);
        NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
        // The texture shows the native image first and then the other one. After the second turn
        // nothing holds the first image, so the state should have a single image.
        for (EGLImageKHR image : {gone, shown}) {
            glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
            EXPECT_TRUE(eglDestroyImageKHR(display, image));
        }
        // One sync of each kind is left at the end, and the GL fence that is deleted at once
        // should leave no record.
        eglCreateSyncKHR(display, EGL_SYNC_FENCE_KHR, nullptr);
        glDeleteSync(glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0));
        glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
    });
    // GlTexImage2D is asked for but not expected, so this also says that no texture is defined by
    // it. The image comes after its source's texels and is destroyed once the texture shows it.
    EXPECT_EQ(Sequence(file, {GlTexSubImage2D, GlTexImage2D, GlObjectLabelKHR, GlFenceSync, EglCreateSync,
                              EglCreateImage, GlEGLImageTargetTexture2DOES, EglDestroyImage}),
              (std::vector{GlTexSubImage2D, GlObjectLabelKHR, GlFenceSync, EglCreateSync, EglCreateImage,
                           GlEGLImageTargetTexture2DOES, EglDestroyImage}));
    CaptureCursor create = file.Calls(EglCreateImage).at(0);
    EXPECT_EQ(create.Skip(2).Words(2), (Words{EGL_GL_TEXTURE_2D_KHR, 1}));
    // Moves past the attributes to the returned handle, which has to be the one that the texture
    // is given.
    create.Tagged();
    EXPECT_EQ(file.Calls(GlEGLImageTargetTexture2DOES).at(0).Skip(1).U32(), create.U32());
    EXPECT_EQ(file.Calls(GlObjectLabelKHR).at(0).Skip(3).Tagged().data, "source");
}

// Applications destroy an image as soon as a texture shows it, and so the next one often gets its handle.
TEST_F(SnapshotTest, TexturesKeepEglImagesWhoseHandlesOthersHave) {
    constexpr size_t kImages = 12;
    const CaptureFile file = CaptureSecondFrame([&] {
        for (size_t i = 0; i < kImages; ++i) {
            const EGLClientBuffer buffer = windowtest::CreateBuffer({64, 64, ZEB_PIXELFORMAT_R8G8B8A8_UNORM});
            const EGLImageKHR image =
                eglCreateImageKHR(display, EGL_NO_CONTEXT, EGL_NATIVE_BUFFER_ANDROID, buffer, nullptr);
            NewEmptyTexture(GL_TEXTURE_2D);
            glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
            eglDestroyImageKHR(display, image);
        }
    });
    // A table that finds images by their handles would keep just the last of those that shared
    // one. The count of twelve shows that each texture still has its own image.
    EXPECT_EQ(Sequence(file, {GlEGLImageTargetTexture2DOES}).size(), kImages);
}

// The name of the source has gone to another texture, the image itself is destroyed, and only another share
// group shows it. Of the second image only the context is gone.
TEST_F(SnapshotTest, AnEglImageOutlivesWhatItWasMadeOf) {
    const CaptureFile file = CaptureSecondFrame([&] {
        // Four different colours show whether the copy has its rows and columns in order.
        const Rgba pixels[] = {kRed, kGreen, kBlue, kYellow};
        const GLuint source = NewTexture(2, 2, pixels);
        const auto imageOf = [&](EGLContext maker, GLuint texture) {
            return eglCreateImageKHR(display, maker, EGL_GL_TEXTURE_2D_KHR,
                                     EGLClientBuffer(uintptr_t(texture)), nullptr);
        };
        const EGLImageKHR image = imageOf(context, source);
        const EGLContext loader = NewContext(context);
        imageOf(loader, NewTexture(1, 1));
        eglDestroyContext(display, loader);
        // The new context shares with nobody, so the only texture that shows the image is in
        // another group than the source.
        MakeCurrent(NewContext());
        NewEmptyTexture(GL_TEXTURE_2D);
        glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
        EXPECT_TRUE(eglDestroyImageKHR(display, image));
        MakeCurrent(context, surface);
        glDeleteTextures(1, &source);
        // Binding the freed name makes a new texture. The name of the source is therefore taken,
        // and the image can't be made again from whatever has that name now.
        glBindTexture(GL_TEXTURE_2D, source);
        glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, 2, 2);
    });
    EXPECT_EQ(file.Calls(EglCreateImage).at(0).Skip(3).U32(), 2u);
    // The image is made of a texture that the snapshot generates last, under a name of its own,
    // and the last texel upload fills it with the source's four colours.
    const GLuint madeOf = file.Calls(EglCreateImage).at(1).Skip(3).U32();
    EXPECT_EQ(file.Calls(GlGenTextures).back().Skip(1).Tagged().As<GLuint>(), std::vector{madeOf});
    EXPECT_EQ(file.Calls(GlTexSubImage2D).back().Skip(8).Tagged(1).As<Rgba>(),
              (std::vector{kRed, kGreen, kBlue, kYellow}));
}

// A texture of another share group has the source's name and memory, and since its second level it doesn't
// count as one that shows the image.
TEST_F(SnapshotTest, AnEglImageIsMadeInTheShareGroupOfItsSource) {
    const CaptureFile file = CaptureSecondFrame([&] {
        const GLuint source = NewTexture(2, 2);
        const EGLImageKHR image = eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                                                    EGLClientBuffer(uintptr_t(source)), nullptr);
        MakeCurrent(NewContext());
        EXPECT_EQ(NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST), source);
        glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
        // Defining a further level takes the texture out of the image, so it can't stand in for
        // the source, although the two have the same name in their groups.
        glTexImage2D(GL_TEXTURE_2D, 1, GL_RGBA, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
        MakeCurrent(context, surface);
    });
    // Display, config and share context are skipped, then the attributes. What follows is the
    // handle of the first context, which the image has to name as its maker.
    CaptureCursor maker = file.Calls(EglCreateContext).at(0).Skip(3);
    maker.Tagged();
    EXPECT_EQ(file.Calls(EglCreateImage).at(0).Skip(1).U32(), maker.U32());
}

// No texture can have a copy of its pixels.
TEST_F(SnapshotTest, AYuvImageIsMadeAsItWas) {
    constexpr EGLint kNv12 = 0x31C2;
    const CaptureFile file = CaptureSecondFrame([&] {
        const EGLint attributes[] = {EGL_WIDTH, 32, EGL_HEIGHT, 32, EGL_IMAGE_FORMAT_TOVN, kNv12, EGL_NONE};
        EXPECT_TRUE(eglCreateImageKHR(display, context, EGL_NEW_IMAGE_TOVN, nullptr, attributes));
    });
    // The target is still the one the application used, so the image wasn't turned into one made
    // from a texture.
    EXPECT_EQ(file.Calls(EglCreateImage).at(0).Skip(2).U32(), uint32_t(EGL_NEW_IMAGE_TOVN));
}

// The application signals the fence that the other context's GPU work has to wait for when the frame is over.
TEST_F(SnapshotTest, ANativeBufferDoesntMakeItWaitForOtherContexts) {
    Capture([&] {
        const EGLClientBuffer buffer = windowtest::CreateBuffer({4, 4, ZEB_PIXELFORMAT_R8G8B8A8_UNORM});
        EXPECT_TRUE(eglCreateImageKHR(display, EGL_NO_CONTEXT, EGL_NATIVE_BUFFER_ANDROID, buffer, nullptr));
        const int fence = eventfd(0, 0);
        // EGL takes over the descriptor that it is given, so it gets a duplicate. The original is
        // kept for the write at the end.
        const EGLint import[] = {EGL_SYNC_NATIVE_FENCE_FD_ANDROID, dup(fence), EGL_NONE};
        MakeCurrent(NewContext());
        EXPECT_TRUE(
            eglWaitSyncKHR(display, eglCreateSyncKHR(display, EGL_SYNC_NATIVE_FENCE_ANDROID, import), 0));
        MakeCurrent(context, surface);
        pvntest::SetPatience(500);
        Swap();
        Swap();
        // The fence is still closed at this point. A snapshot that waited for the other context
        // while it looked at the native buffer could never have finished, so this has to be
        // checked before the signal.
        EXPECT_EQ(pvntest::TakeProblems(), std::vector<std::string>());
        eventfd_write(fence, 1);
    });
}

// Its copy is read by another context, whose share group comes first.
TEST_F(SnapshotTest, AnEglImageHasWhatIsStillToBeRendered) {
    SetSetting("captureWindow", "1:2-1:3");
    ExpectReplayToAgree(Capture([&] {
        const GLuint source = NewTexture(1, 1, &kRed);
        const EGLImageKHR image = eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                                                    EGLClientBuffer(uintptr_t(source)), nullptr);
        // Only the creation matters here: it gives the capture a second share group. The next line
        // goes back to the first context, without a surface.
        MakeCurrent(NewContext());
        MakeCurrent(context);
        const GLuint shown = NewEmptyTexture(GL_TEXTURE_2D);
        glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
        glDeleteTextures(1, &source);
        NewFramebuffer(shown);
        UseFragmentShader("out vec4 color; void main() { color = vec4(0, 1, 0, 1); }");
        DrawQuad();
        // From here on draws change nothing, so the second one can't turn the pixel green by
        // itself. The green has to come from the first draw, which lies before the range and must
        // be in the copy of the image.
        glColorMask(false, false, false, false);
        DrawQuad();
        EXPECT_EQ(ReadPixel(0, 0), kGreen);
    }));
}

// It has left the image for its mipmaps, or for a copy of the framebuffer.
TEST_F(SnapshotTest, ATextureThatShowedAnEglImageHasItsOwnPixels) {
    std::vector<GLuint> textures;
    ExpectReplayToAgree(
        [&] {
            Clear(kGreen);
            for (const bool copies : {false, true}) {
                const GLuint source = NewTexture(2, 2, std::vector(4, kRed).data());
                const EGLImageKHR image = eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                                                            EGLClientBuffer(uintptr_t(source)), nullptr);
                const GLuint shown = NewEmptyTexture(GL_TEXTURE_2D);
                glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
                if (copies) {
                    glCopyTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 0, 0, 2, 2, 0);
                } else {
                    // Making mipmaps gives the texture storage of its own. The green upload that
                    // follows reaches only that, and the source stays red.
                    glGenerateMipmap(GL_TEXTURE_2D);
                    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 2, 2, GL_RGBA, GL_UNSIGNED_BYTE,
                                    std::vector(4, kGreen).data());
                }
                textures.insert(textures.end(), {source, shown});
            }
        },
        [&] {
            for (size_t i = 0; i < textures.size(); ++i) {
                NewFramebuffer(textures[i]);
                // The vector holds pairs, source first, so even entries are red and odd ones
                // green. A texture that was still tied to the image would have its partner's
                // colour.
                EXPECT_EQ(ReadPixel(0, 0), i % 2 == 0 ? kRed : kGreen) << i;
            }
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
        });
}

// The last source stays, with a level that it got later. No image could be made of it any more.
TEST_F(SnapshotTest, AnEglImageShowsItsPixelsInAnyFormat) {
    constexpr GLenum kFormats[] = {GL_RGBA, GL_SRGB_ALPHA_EXT, GL_COMPRESSED_RGB8_ETC2, GL_RGB};
    std::vector<GLuint> textures;
    ExpectReplayToAgree(
        [&] {
            for (const GLenum format : kFormats) {
                const GLuint source = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
                // Defines a 4x4 image at any level. At level 1 that doesn't fit a 4x4 base, whose
                // next level would be 2x2, so the source is no longer consistent.
                const auto define = [&](GLint level) {
                    glTexImage2D(GL_TEXTURE_2D, level, GLint(format), 4, 4, 0, format, GL_UNSIGNED_BYTE,
                                 Noise().data());
                };
                if (format == GL_COMPRESSED_RGB8_ETC2) {
                    // A single block of 8 bytes covers the 4x4 texels.
                    glCompressedTexImage2D(GL_TEXTURE_2D, 0, format, 4, 4, 0, 8, Noise().data());
                } else {
                    define(0);
                }
                const EGLImageKHR image = eglCreateImageKHR(display, context, EGL_GL_TEXTURE_2D_KHR,
                                                            EGLClientBuffer(uintptr_t(source)), nullptr);
                // Only the last format keeps its source. The others lose theirs, so just the
                // texture that shows the image is left to tell what it holds.
                if (format == GL_RGB) {
                    define(1);
                } else {
                    glDeleteTextures(1, &source);
                }
                textures.push_back(NewEmptyTexture(GL_TEXTURE_2D));
                glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, image);
            }
            UseFragmentShader(
                "in vec2 uv; uniform sampler2D picture; out vec4 color;"
                "void main() { color = texture(picture, uv); }");
        },
        [&] {
            for (const GLuint texture : textures) {
                glBindTexture(GL_TEXTURE_2D, texture);
                DrawQuad();
                // An image that wasn't restored would read as black, and this makes sure that the
                // picture in the capture isn't already that.
                EXPECT_EQ(std::ranges::count(ReadPixels(Whole()), kBlack), 0) << texture;
            }
        });
}

// Nothing shows the first image yet, and the second is a renderbuffer's.
TEST_F(SnapshotTest, ImagesAndFencesOutliveTheirContext) {
    const CaptureFile file = CaptureSecondFrame([&] {
        const EGLContext loader = NewContext(context);
        MakeCurrent(loader);
        EGLImageKHR images[2];
        for (int i : {0, 1}) {
            const GLuint source = NewTexture(1, 1, i ? &kGreen : &kRed);
            images[i] = eglCreateImageKHR(display, loader, EGL_GL_TEXTURE_2D_KHR,
                                          EGLClientBuffer(uintptr_t(source)), nullptr);
            // The image handle alone keeps the pixels now, and the context they were made in goes
            // a few lines further down.
            glDeleteTextures(1, &source);
        }
        eglCreateSyncKHR(display, EGL_SYNC_FENCE_KHR, nullptr);
        eglCreateSyncKHR(display, EGL_SYNC_NATIVE_FENCE_ANDROID, nullptr);
        MakeCurrent(context, surface);
        eglDestroyContext(display, loader);
        glBindRenderbuffer(GL_RENDERBUFFER, Gen(glGenRenderbuffers));
        glEGLImageTargetRenderbufferStorageOES(GL_RENDERBUFFER, images[1]);
        EXPECT_TRUE(eglDestroyImageKHR(display, images[1]));
    });
    // Only one context is created, so the loader doesn't come back, and the two syncs and the two
    // images have to be made by the one that remains.
    EXPECT_EQ(Sequence(file, {EglCreateContext, EglMakeCurrent, EglCreateSync, EglCreateImage,
                              GlEGLImageTargetRenderbufferStorageOES, EglDestroyImage}),
              (std::vector{EglCreateContext, EglMakeCurrent, EglCreateSync, EglCreateSync, EglMakeCurrent,
                           EglCreateImage, EglCreateImage, GlEGLImageTargetRenderbufferStorageOES,
                           EglDestroyImage}));
    // The order in which the snapshot writes the images isn't fixed by this test, so the colours
    // are looked up by the handle that each creation returned.
    std::map<uint32_t, Rgba> pixels;  // by image
    CaptureCursor maker = file.Calls(EglCreateContext).at(0).Skip(3);
    maker.Tagged();
    for (size_t i : {0, 1}) {
        CaptureCursor create = file.Calls(EglCreateImage).at(i);
        // Copies of the cursors are read here, so both stay where they were for the rest of the
        // loop and the next turn.
        EXPECT_EQ(CaptureCursor(create).Skip(1).U32(), CaptureCursor(maker).U32());
        create.Skip(4).Tagged();
        pixels[create.U32()] = file.Calls(GlTexSubImage2D).at(i).Skip(8).Tagged(1).As<Rgba>().at(0);
    }
    EXPECT_EQ(pixels[file.Calls(GlEGLImageTargetRenderbufferStorageOES).at(0).Skip(1).U32()], kGreen);
}

TEST_F(SnapshotTest, EachRangeHasEachObjectOnce) {
    // Two ranges in one run, so the second snapshot comes after a capture has already been
    // written. CaptureAll gives one file for each.
    SetSetting("captureWindow", "2,4");
    const std::vector<CaptureFile> files = CaptureAll([&] {
        UseFragmentShader("void main() {}");
        NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
        for (int size : {16, 8, 4, 2}) {
            // Each frame defines the image anew and halves it: 16, 8, 4 and 2. The second range
            // begins with the fourth frame, so its snapshot should hold the 4x4 image and not the
            // ones before.
            glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, size, size, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
            glGenerateMipmap(GL_TEXTURE_2D);
            Swap();
        }
    });
    ASSERT_EQ(files.size(), 2u);
    for (const CaptureFile& file : files) {
        // One definition and one call for the mipmaps, however often the application repeated
        // them. The two shaders are those of the one program.
        EXPECT_EQ(Sequence(file, {GlTexImage2D, GlGenerateMipmap, GlCreateShader}),
                  (std::vector{GlTexImage2D, GlGenerateMipmap, GlCreateShader, GlCreateShader}));
    }
    EXPECT_EQ(files[1].Calls(GlTexImage2D).at(0).Skip(3).Words(2), (Words{4, 4}));
}

TEST_F(SnapshotTest, AWindowHasPixelsAfterASwapOnlyIfItPreservesThem) {
    setup.window = true;
    for (EGLint behavior : {EGL_BUFFER_DESTROYED, EGL_BUFFER_PRESERVED}) {
        const CaptureFile file = CaptureSecondFrame([&] {
            EXPECT_TRUE(eglSurfaceAttrib(display, surface, EGL_SWAP_BEHAVIOR, behavior));
            Clear(kGreen);
        });
        for (CaptureCursor attribute : file.Calls(EglSurfaceAttrib)) {
            // Two arguments come before the attribute's name. Reading the name moves the cursor to
            // the value, which is checked only for this attribute.
            if (attribute.Skip(2).I32() == EGL_MIPMAP_LEVEL) {
                EXPECT_EQ(attribute.I32(), 0);
            }
        }
        std::vector<CaptureCursor> colors = Metadata(file, 4);
        // The comparison turns into 1 or 0, so there has to be one record of colour if the swap
        // preserves the pixels and none if it doesn't.
        ASSERT_EQ(colors.size(), behavior == EGL_BUFFER_PRESERVED);
        // Seven words come before the pixels: two for the surface and five for size, format, type
        // and length.
        for (CaptureCursor color : colors) EXPECT_EQ(color.Skip(7).Value<Rgba>(), kGreen);
    }
}

}  // namespace
