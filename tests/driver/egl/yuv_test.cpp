/*
 * Checks YUV formats on both sides of the driver: native buffers that are imported as EGL images
 * and sampled, and surfaces that are drawn to, locked or read back. To see what the GPU was told,
 * a test draws once between two finishes, takes the log of packets, and decodes descriptors,
 * shader constants or registers from it. Image descriptors are held against what EGL reports for
 * the same image. The last tests compare bytes and sizes instead.
 */
#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>

#include "eglfront.h"
#include "pelk/packet/pelkdrawfields.h"
#include "pelk/packet/pelkfields.h"
#include "pelk/packet/pelkregisters.h"
#include "pelk/packet/pelkregs.h"
#include "pvn.h"
#include "tests/harness/gltest.h"
#include "ulx/format/ulxformat.h"
#include "ulx/format/ulxpixelformat.h"

// YUV images and surfaces. The GPU stand-in leaves their pixels out, so the commands have to tell.

namespace {

constexpr int kImageWidth = 96, kImageHeight = 40;

class YuvTest : public GlTest {
protected:
    // The sampler uniform isn't set and keeps its initial value of 0, so the texture has to be
    // bound to unit 0.
    static void UseExternalSampler() {
        UseFragmentShader(R"(#version 320 es
            #extension GL_OES_EGL_image_external_essl3 : require
            uniform samplerExternalOES t;
            out mediump vec4 o;
            void main() { o = texture(t, vec2(0.5)); })");
    }

    // Also binds an external texture that shows it.
    EGLImageKHR Import(_ZEBPIXELFORMAT format) {
        const EGLClientBuffer buffer = windowtest::CreateBuffer({kImageWidth, kImageHeight, format});
        const EGLImageKHR image =
            eglCreateImageKHR(display, nullptr, EGL_NATIVE_BUFFER_ANDROID, buffer, nullptr);
        // The image has to refer to the buffer's own memory and not to a copy, so both must give
        // the same address for the first row.
        EXPECT_EQ(Query(image, EGL_BITMAP_POINTER_KHR), EGLAttribKHR(windowtest::BufferRow(buffer, 0)));
        // From here on the image alone has to keep the memory alive, for the tests go on drawing
        // with it.
        windowtest::DestroyBuffer(buffer);
        BindNewTexture(GL_TEXTURE_EXTERNAL_OES);
        glEGLImageTargetTexture2DOES(GL_TEXTURE_EXTERNAL_OES, image);
        return image;
    }
    EGLAttribKHR Query(EGLImageKHR image, EGLint attribute) {
        EGLAttribKHR value = 0;
        EXPECT_TRUE(egl.eglQueryImage64TOVN(display, image, attribute, &value)) << std::hex << attribute;
        return value;
    }
    uint64_t GpuAddress(EGLImageKHR image) {
        egl_image_data_t data = {};
        EXPECT_EQ(egl.eglImageAcquireInternal(display, image, &data), EGL_SUCCESS);
        egl.eglImageReleaseInternal(display, image);
        return data.memory.gpuaddr;
    }

    // The first finish gets earlier commands out of the way before the log starts, and the second
    // has the draw submitted before the log is taken.
    static pvntest::Log LogOfADraw() {
        glFinish();
        pvntest::StartLog();
        DrawQuad();
        glFinish();
        return pvntest::TakeLog();
    }
    // In the packet, word 0 names the state block, word 1 the kind, and the descriptors start at
    // word 3. Only the first descriptor is taken. Without such a packet the result is all zeros,
    // which no expected format matches.
    static PelkRegTpTexMemObjDesc FragmentTexture(const pvntest::Log& log) {
        std::array<uint32_t, sizeof(PelkRegTpTexMemObjDesc) / 4> words = {};
        for (const pvntest::Packet& packet : log.packets) {
            if (packet.op == Pm4Op::LoadState && packet.payload[1] == PelkLoadState::kTextures &&
                PelkLoadState::kBlock.Get(packet.payload[0]) == u32(PelkStateBlock::FsTextures)) {
                std::copy_n(&packet.payload[3], words.size(), words.begin());
                break;  // the bins' stores come later
            }
        }
        return std::bit_cast<PelkRegTpTexMemObjDesc>(words);
    }
    // Whether the fragment stage is given the weight that Cr has in red by BT.601, in the limited range.
    static bool LoadsYuvMatrix(const pvntest::Log& log) {
        using namespace PelkLoadState;
        return std::ranges::any_of(log.packets, [](const pvntest::Packet& packet) {
            const std::vector<uint32_t>& words = packet.payload;
            if (packet.op != Pm4Op::LoadState || kBlock.Get(words[0]) != u32(PelkStateBlock::FsShader) ||
                kSource.Get(words[0]) != kFromMemory || words[1] % 16 != kConstants) {
                return false;
            }
            std::vector<float> constants(4 * kUnits.Get(words[0]));
            // The low four bits of word 1 hold the kind beside the address. They were just found
            // to be kConstants, so subtracting that leaves the address.
            pvn_memdesc memory = {.gpuaddr = Address(words[1] - kConstants, words[2])};
            pvn_memory_read(&memory, constants.data(), 0, uint32_t(constants.size() * sizeof(float)));
            return std::ranges::any_of(constants,
                                       [](float value) { return std::abs(value - 1.596f) < 0.001f; });
        });
    }
    // The high word may carry other fields, so only its address bits are taken. High bits of 1 and
    // a low word of 0x1000 give 0x100001000.
    static uint64_t Address(uint32_t low, uint32_t high) {
        return uint64_t(PelkTextureDesc::kAddressHigh.Get(high)) << 32 | low;
    }

    const EGLULXIF_FUNCS& egl = *EglFrontDriver();
};

TEST_F(YuvTest, TheTexturePipeIsToldEachPlaneOfAnImportedImage) {
    using namespace PelkTextureDesc;
    UseExternalSampler();
    struct Case {
        _ZEBPIXELFORMAT format;
        uint32_t code;
        std::vector<int> chromaPlanes;  // in the hardware's order: Cb first
    };
    // An empty list means a single plane, {1} one chroma plane for both components, and {2, 1}
    // that chroma[0] must match the image's plane 2 and chroma[1] its plane 1.
    for (const Case& c : {Case{ZEB_PIXELFORMAT_YUY2, 141, {}},
                          {ZEB_PIXELFORMAT_YUV_506, 142, {1}},
                          {ZEB_PIXELFORMAT_YUV_619, 143, {1}},
                          {ZEB_PIXELFORMAT_YUV_616, 144, {2, 1}}}) {
        SCOPED_TRACE(c.format);
        const EGLImageKHR image = Import(c.format);
        EXPECT_EQ(Query(image, EGL_IMAGE_NUM_PLANES_TOVN), EGLAttribKHR(1 + c.chromaPlanes.size()));
        const PelkRegTpTexMemObjDesc texture = FragmentTexture(LogOfADraw());
        EXPECT_EQ(kFormat.Get(texture.format), c.code);
        EXPECT_EQ(texture.size, kWidth(kImageWidth) | kHeight(kImageHeight));
        EXPECT_EQ(Address(texture.addressLow, texture.addressHighAndLayers), GpuAddress(image));
        EXPECT_EQ((texture.format & kMultiPlane) != 0, !c.chromaPlanes.empty());

        ASSERT_TRUE(egl.eglLockImageTOVN(display, image, nullptr));
        EXPECT_EQ(EGLAttribKHR(kPitch.Get(texture.pitch)), Query(image, EGL_IMAGE_PLANE_PITCH_0_TOVN));
        for (std::size_t i = 0; i < c.chromaPlanes.size(); ++i) {
            const int plane = c.chromaPlanes[i];
            // The distance between two CPU pointers is also the distance in GPU memory, so it can
            // be added to the GPU's base address.
            const EGLAttribKHR offset =
                Query(image, EGL_IMAGE_PLANE_POINTER_0_TOVN + plane) - Query(image, EGL_BITMAP_POINTER_KHR);
            EXPECT_EQ(Address(texture.chroma[i].addressLow, texture.chroma[i].addressHigh),
                      GpuAddress(image) + offset);
            // The descriptor counts this pitch in units of 64 bytes and has one field for it, so
            // each chroma plane is held against the same value.
            EXPECT_EQ(EGLAttribKHR(kChromaPitch.Get(texture.chromaPitch) * 64),
                      Query(image, EGL_IMAGE_PLANE_PITCH_0_TOVN + plane));
        }
        EXPECT_TRUE(egl.eglUnlockImageTOVN(display, image));
    }
}

// A program that has already drawn without the matrix must get it for the next texture. The RGBA
// draws show that it isn't loaded regardless of the texture.
TEST_F(YuvTest, AShaderGetsTheMatrixWhenItsTextureTurnsYuv) {
    UseExternalSampler();
    Import(ZEB_PIXELFORMAT_R8G8B8A8_UNORM);
    EXPECT_FALSE(LoadsYuvMatrix(LogOfADraw()));
    const EGLImageKHR video = Import(ZEB_PIXELFORMAT_YUV_506);
    EXPECT_TRUE(LoadsYuvMatrix(LogOfADraw()));

    // Also without a bind.
    UseExternalSampler();
    Import(ZEB_PIXELFORMAT_R8G8B8A8_UNORM);
    EXPECT_FALSE(LoadsYuvMatrix(LogOfADraw()));
    // The RGBA texture stays bound and gets another image, so the driver has to learn of the
    // change from this call.
    glEGLImageTargetTexture2DOES(GL_TEXTURE_EXTERNAL_OES, video);
    EXPECT_TRUE(LoadsYuvMatrix(LogOfADraw()));
}

TEST_F(YuvTest, AYuvSurfaceIsRenderedAsOneTargetForEachPlane) {
    for (int id : {53, 59, 61}) {
        for (bool window : {false, true}) {
            SCOPED_TRACE(testing::Message() << "config " << id << ", window " << window);
            Restart({.width = kImageWidth,
                     .height = kImageHeight,
                     .window = window,
                     .configId = id,
                     .settings = {{"forcedRenderMode", 0}}});
            Clear(kWhite);
            EXPECT_GL_ERROR(DrawRect(Whole(), kRed), GL_INVALID_OPERATION, "both needs to be yuv");
            UseFragmentShader(R"(#version 320 es
                #extension GL_EXT_YUV_target : require
                layout(yuv) out mediump vec4 o;
                void main() { mediump vec3 yuv = rgb_2_yuv(vec3(0.5), itu_709); o = vec4(yuv, 1.0); })");
            const pvntest::Log log = LogOfADraw();
            const pvntest::Packet* draw = log.Find(Pm4Op::Draw);
            ASSERT_TRUE(draw);
            const auto address = [&](u32 target) {
                const u32 low = PelkReg::TargetBuffer + target * PelkReg::kTargetStride + 3;
                return Address(log.Reg(*draw, low), log.Reg(*draw, low + 1));
            };
            // With at least a byte of luma for each pixel, the second plane starts 3840 bytes or
            // more after the first. The limit of 15360 leaves room for padding.
            EXPECT_GE(address(1), address(0) + kImageWidth * kImageHeight);
            EXPECT_LT(address(1), address(0) + 4 * kImageWidth * kImageHeight);

            glEnable(GL_BLEND);
            EXPECT_GL_ERROR(DrawQuad(), GL_INVALID_OPERATION, "blending and color mask");
            Swap();
            EXPECT_EQ(windowtest::PresentCount(kWindow), window);
        }
    }
}

// Without padding the planes lie behind each other.
constexpr int kFullWidth = 128, kFullHeight = 64, kFullSize = kFullWidth * kFullHeight * 3 / 2;

TEST_F(YuvTest, TheCpuReadsAndWritesEachPlaneOfATiledWindow) {
    Restart({.width = kFullWidth, .height = kFullHeight, .window = true, .configId = 53});
    windowtest::UseTiles(kWindow);
    // A surface can't be locked while it is current to a context.
    MakeCurrent(EGL_NO_CONTEXT);
    std::vector<uint8_t> picture(kFullSize);
    std::iota(picture.begin(), picture.end(), 0);
    // The first round must not find the picture yet, or the second would prove nothing. It then
    // writes the picture, which the second must find after an unlock and a new lock.
    for (bool written : {false, true}) {
        ASSERT_TRUE(eglLockSurfaceKHR(display, surface, nullptr));
        EGLAttribKHR address = 0;
        ASSERT_TRUE(eglQuerySurface64KHR(display, surface, EGL_BITMAP_POINTER_KHR, &address));
        uint8_t* pixels = reinterpret_cast<uint8_t*>(address);
        EXPECT_EQ(std::equal(picture.begin(), picture.end(), pixels), written);
        std::ranges::copy(picture, pixels);
        EXPECT_TRUE(eglUnlockSurfaceKHR(display, surface));
    }
}

TEST_F(YuvTest, PixelsAreReadAsTheyAreWhereAllPlanesFit) {
    // An odd width pads the luma, but gives its last pixel no chroma.
    constexpr int kOddSize = 192 * kFullHeight + kFullWidth * kFullHeight / 2;
    // For 128 pixels, 8192 bytes of luma and 4096 of chroma make 12288. For 129 the luma rows take
    // 192 bytes, 12288 in all, and with the same 4096 of chroma that makes 16384.
    for (const auto& [width, full] : {std::pair{kFullWidth, kFullSize}, {kFullWidth + 1, kOddSize}}) {
        Restart({.width = width, .height = kFullHeight, .configId = 53});
        std::vector<uint8_t> pixels(full);
        for (bool intoBuffer : {false, true}) {
            GLuint buffer = 0;
            if (intoBuffer) glGenBuffers(1, &buffer);
            glBindBuffer(GL_PIXEL_PACK_BUFFER, buffer);
            // One byte short must be refused and the exact size accepted. With a pack buffer the
            // size argument is the full one, so the refusal has to come from the buffer's own
            // size.
            for (int size : {full - 1, full}) {
                if (intoBuffer) glBufferData(GL_PIXEL_PACK_BUFFER, size, nullptr, GL_STREAM_READ);
                EXPECT_GL_ERROR(
                    glReadnPixels(0, 0, width, kFullHeight, GLenum(UlxPixFormat::YUV_8BE5), GL_UNSIGNED_BYTE,
                                  intoBuffer ? full : size, intoBuffer ? nullptr : pixels.data()),
                    size == full ? GL_NO_ERROR : GL_INVALID_OPERATION)
                    << width;
            }
        }
    }

    Restart({.width = kFullWidth, .height = kFullHeight, .configId = 53});
    std::vector<uint8_t> pixels(2 * kFullSize, 0x77);
    // The rectangle starts outside the surface. Whatever is done about the pixels there, nothing
    // may be written past the size that was passed, so the second half of the memory serves as a
    // guard.
    glReadnPixels(-4, -4, kFullWidth, kFullHeight, GLenum(UlxPixFormat::YUV_8BE5), GL_UNSIGNED_BYTE,
                  kFullSize, pixels.data());
    EXPECT_EQ(std::count(pixels.begin() + kFullSize, pixels.end(), 0x77), kFullSize);
}

}  // namespace
