// A foveated bucket renders bins smaller than they are, and their stores enlarge them again.

#include <set>

#include "tests/driver/blit/blittest.h"

namespace {

// The bins at the right and upper edges are cut off.
constexpr int kWidth = 248, kHeight = 120, kBinWidth = 64, kBinHeight = 32;

class FoveatedStoreTest : public GlTest {
protected:
    using Scale = std::pair<int, int>;

    // Red and green tell where each pixel was shaded, in half pixels. Returns the scale of each bin, if the
    // whole bin shows it.
    std::vector<Scale> Render(int forcedScale) {
        Restart({.settings = {{"forcedRenderMode", kBinning},
                              {"binMaxWidth", kBinWidth},
                              {"binMaxHeight", kBinHeight},
                              {"foveationForcedScale", forcedScale}}});
        const GLuint texture = NewTexture(kWidth, kHeight);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_FOVEATED_FEATURE_BITS_TOVN,
                        GL_FOVEATION_ENABLE_BIT_TOVN | GL_FOVEATION_SCALED_BIN_METHOD_BIT_TOVN);
        glTextureFoveationParametersTOVN(texture, 0, 0, -0.9f, -0.9f, 2.5f, 2.5f, 0);
        NewFramebuffer(texture);
        glViewport(0, 0, kWidth, kHeight);
        Clear(kBlue);
        UseFragmentShader(
            "in vec2 uv; out vec4 color;"
            "void main() { color = vec4(mod(uv * vec2(496, 240), 256.0) / 255.0, 0, 1); }");
        DrawQuad();
        Picture<Rgba> picture(kWidth, kHeight);
        picture.pixels = ReadPixels(picture.Whole());

        std::vector<Scale> scales;
        for (int bottom = 0; bottom < kHeight; bottom += kBinHeight) {
            for (int left = 0; left < kWidth; left += kBinWidth) {
                const Rgba first = picture.At(left, bottom);
                const int across = std::max(first.r - 2 * left % 256, 1),
                          down = std::max(first.g - 2 * bottom, 1);
                bool isRight = true;
                picture.Change({left, bottom, kBinWidth, kBinHeight}, [&](Rgba pixel, int x, int y) {
                    isRight &= pixel == Rgba{uint8_t(2 * (x - x % across) + across),
                                             uint8_t(2 * (y - y % down) + down), 0, 255};
                });
                scales.push_back(isRight ? Scale{across, down} : Scale{});
            }
        }
        return scales;
    }
};

TEST_F(FoveatedStoreTest, EachPixelBecomesABlock) {
    for (int scale : {1, 2, 4}) EXPECT_EQ(Render(scale), std::vector(16, Scale{scale, scale}));
}

// The store of a sharp bin clears for the next, that of a scaled one doesn't.
TEST_F(FoveatedStoreTest, SharpBinsAmongScaledOnesClearOnStore) {
    const auto resolves = [&](bool clearOnStore, int engine) {
        Restart({.width = 256,
                 .height = 64,
                 .settings = {{"forcedRenderMode", kBinning},
                              {"binMaxWidth", 64},
                              {"binMaxHeight", 32},
                              {"binStoreEngine", engine},
                              {"clearOnStore", clearOnStore}}});
        const GLuint texture = NewTexture(256, 64);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_FOVEATED_FEATURE_BITS_TOVN,
                        GL_FOVEATION_ENABLE_BIT_TOVN | GL_FOVEATION_SCALED_BIN_METHOD_BIT_TOVN);
        // The last bin of each row is scaled.
        glTextureFoveationParametersTOVN(texture, 0, 0, -0.5f, 0, 2.5f, 0, 0);
        NewFramebuffer(texture);
        pvntest::StartLog();
        Clear(kYellow);
        DrawRect({64, 8, 192, 16}, kBlue);
        glFinish();
        const size_t count = pvntest::TakeLog().Count(Pm4Event::Resolve);
        EXPECT_TRUE(PixelsAre({0, 32, 256, 32}, kYellow));
        EXPECT_TRUE(PixelsAre({64, 12, 192, 8}, kBlue));
        return count;
    };
    constexpr int k3dPipe = 0, kResolveEngine = 1;
    EXPECT_EQ(resolves(false, kResolveEngine) - resolves(true, kResolveEngine), 4u);
    EXPECT_EQ(resolves(false, k3dPipe), resolves(true, k3dPipe));
}

// The stores of full and of scaled bins take turns, each with the size of its own bin.
TEST_F(FoveatedStoreTest, BinsGetCoarserAwayFromTheFocus) {
    const std::vector<Scale> scales = Render(0);
    EXPECT_EQ(scales.front(), Scale(1, 1));
    EXPECT_EQ(std::set(scales.begin(), scales.end()),
              (std::set<Scale>{{1, 1}, {2, 1}, {2, 2}, {4, 2}, {4, 4}}));
}

}  // namespace
