/*
 * Checks the lookups that log capture uses to classify and size GL and EGL arguments. Frame-ending
 * commands, type and pixel sizes and uniform layouts are pure functions and are compared with
 * tables. The last test needs a live context, since bound textures and sample counts come from its
 * state.
 */
#include "log/capture/ulxlogutils.h"
#include "tests/harness/contexttest.h"
#include "ulx/entry/ulxdispatch.h"

// The counts that the wrappers use are tested by the records that they make, in tests/driver/capture.

namespace {

using namespace UlxLogUtils;
using enum UlxLogCall;

TEST(LogUtils, EachBitOfTheMaskMakesOneCommandEndAFrame) {
    // The index is the bit number. The list stops after bit 15, so the entries for bits 16 to 31
    // are zero.
    const UlxLogCall byBit[32] = {EglSwapBuffers, None,         GlClear,        GlDiscardFramebufferEXT,
                                  GlFlush,        None,         None,           GlFinish,
                                  EglMakeCurrent, EglLockImage, EglUnlockImage, EglCopyBuffers,
                                  EglBindApi,     EglWaitGl,    EglWaitNative,  EglWaitClient};
    for (u32 bit = 0; bit < 32; ++bit) {
        // Each bit is tried with every id in the range, so a bit that also matches a wrong command
        // is caught.
        for (u32 id = kUlxLogEglCallBase; id < 0x9300; ++id) {
            ASSERT_EQ(IsFrameDelim(1u << bit, UlxLogCall(id)), UlxLogCall(id) == byBit[bit])
                << bit << " " << id;
        }
    }
}

// The sizes come from the driver's table of client formats, but replay tools have their own.
TEST(LogUtils, SizesOfTypesAndPixels) {
    // The pixel size can't be had by multiplying: RGB shorts are 3 times 2 bytes, but a packed
    // 5_6_5 is 2 bytes whatever the format, and the packed 10_10_10_2 has type size 0 and still 4
    // bytes a pixel. An unknown format or type gives 0.
    const struct {
        GLenum format, type;
        u32 typeSize, pixelSize;
    } kCases[] = {
        {GL_RGB, GL_UNSIGNED_SHORT, 2, 6},
        {GL_LUMINANCE, GL_UNSIGNED_SHORT_5_6_5, 2, 2},
        {GL_LUMINANCE_ALPHA, GL_HALF_FLOAT_OES, 2, 4},
        {GL_DEPTH_STENCIL, GL_UNSIGNED_INT_24_8, 4, 4},
        {GL_DEPTH_STENCIL, GL_FLOAT_32_UNSIGNED_INT_24_8_REV, 8, 8},
        {GL_RGBA, GL_FLOAT_32_UNSIGNED_INT_24_8_REV, 8, 16},
        {GL_BGRA_EXT, GL_FIXED, 4, 16},
        {GL_RGBA, GL_INT_10_10_10_2_OES, 0, 4},
        {0x8FA1, GL_BYTE, 1, 4},
        {0x8FA3, 0x8FA2, 0, 2},
        {GL_GREEN, GL_UNSIGNED_BYTE, 1, 0},
        {GL_RGBA, GL_BOOL, 1, 0},
        {~0u, ~0u, 0, 0},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(GetTypeSize(c.type), c.typeSize) << std::hex << c.type;
        EXPECT_EQ(GetPixelSize(c.format, c.type), c.pixelSize) << std::hex << c.format << " " << c.type;
    }
}

TEST(LogUtils, WhatAUniformIsSetWith) {
    // Booleans and samplers are set as integers, a 4x3 matrix counts its 12 floats, and an unknown
    // type such as 0 falls back to one GL_INT.
    const struct {
        GLenum type;
        u32 count;
        GLenum baseType;
    } kCases[] = {{GL_FLOAT_MAT4x3, 12, GL_FLOAT}, {GL_UNSIGNED_INT_VEC2, 2, GL_UNSIGNED_INT},
                  {GL_BOOL_VEC3, 3, GL_INT},       {GL_SAMPLER_CUBE, 1, GL_INT},
                  {GL_FIXED, 1, GL_FIXED},         {0, 1, GL_INT}};
    for (const auto& c : kCases) {
        EXPECT_EQ(GetUniformParameters(c.type).count, c.count) << std::hex << c.type;
        EXPECT_EQ(GetUniformParameters(c.type).baseType, c.baseType) << std::hex << c.type;
    }
}

TEST_F(ContextTest, CaptureAsksTheContextForBindingsAndSampleCounts) {
    const UlxDispatch dispatch = {.context = context};
    context->GlBindTexture(GL_TEXTURE_CUBE_MAP, 7);
    // A face of the cube stands for the binding of the whole cube map. The query name
    // GL_TEXTURE_BINDING_CUBE_MAP is not a target and gives 0.
    EXPECT_EQ(GetBindTextureID(&dispatch, GL_TEXTURE_CUBE_MAP_NEGATIVE_Y), 7u);
    EXPECT_EQ(GetBindTextureID(&dispatch, GL_TEXTURE_2D), 0u);
    EXPECT_EQ(GetBindTextureID(&dispatch, GL_TEXTURE_BINDING_CUBE_MAP), 0u);

    GLint counts = 0;
    context->GlGetInternalformativ(GL_RENDERBUFFER, GL_RGBA8, GL_NUM_SAMPLE_COUNTS, 1, &counts);
    // With only one count, the cut to a room of 1 below would look the same as the full answer.
    ASSERT_GT(counts, 1);
    EXPECT_EQ(GetInternalformatCountForEnum(&dispatch, GL_RGBA8, 99, GL_SAMPLES), u32(counts));
    EXPECT_EQ(GetInternalformatCountForEnum(&dispatch, GL_RGBA8, 1, GL_SAMPLES), 1u);
    EXPECT_EQ(GetInternalformatCountForEnum(&dispatch, GL_RGB32F, 99, GL_SAMPLES), 1u);
}

}  // namespace
