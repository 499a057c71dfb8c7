// A scaled bin replays the commands of all bins with some of their words rewritten. Apart from its coarser
// pixels it has to show what a bin of the full size does.

#include <algorithm>
#include <bit>
#include <functional>

#include "pelk/packet/pelkregisters.h"
#include "tests/harness/renderways.h"

namespace {

class FoveationTest : public RenderWayTest {
protected:
    // From the sharp bin in the lower left corner on there is one of each scale. Edges at multiples of 16
    // fall between the coarsest pixels.
    void SetUp() override {
        setup.width = setup.height = 192;
        RenderWayTest::SetUp();
        const GLuint texture = NewTexture(setup.width, setup.height);
        NewFramebuffer(texture);
        Attach(GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT24, setup.width, setup.height);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_FOVEATED_FEATURE_BITS_TOVN,
                        GL_FOVEATION_ENABLE_BIT_TOVN | GL_FOVEATION_SCALED_BIN_METHOD_BIT_TOVN);
        glTextureFoveationParametersTOVN(texture, 0, 0, -0.9f, -0.9f, 3.2f, 3.2f, 1);
        // Bins that have to be loaded aren't scaled.
        Clear(kBlue);
        glClear(GL_DEPTH_BUFFER_BIT);
        pvntest::StartLog();
    }
    void TearDown() override {
        const uint32_t quarter = std::bit_cast<uint32_t>(setup.width / 2 / 4.0f);
        EXPECT_TRUE(std::ranges::any_of(pvntest::TakeLog().writes, [&](auto write) {
            return write.reg == PelkReg::Viewport + 1 && write.value == quarter;
        })) << "no bin was scaled";
        RenderWayTest::TearDown();
    }

    // What lies within `margin` of the rectangle's edges may be mixed by the enlarging store.
    testing::AssertionResult Shows(GlRect rect, Rgba color, int margin = 2) {
        const GlRect inner = {rect.x + margin, rect.y + margin, rect.width - 2 * margin,
                              rect.height - 2 * margin};
        const GlRect outer = {rect.x - margin, rect.y - margin, rect.width + 2 * margin,
                              rect.height + 2 * margin};
        const std::vector<Rgba> pixels = ReadPixels(Whole());
        for (int i = 0; i < int(pixels.size()); ++i) {
            const int x = i % setup.width, y = i / setup.width;
            if (inner.Contains(x, y) ? pixels[i] != color : !outer.Contains(x, y) && pixels[i] != kBlue)
                return testing::AssertionFailure() << x << ", " << y << ": " << pixels[i];
        }
        return testing::AssertionSuccess();
    }
};

TEST_P(FoveationTest, FragmentsKnowTheirPlaceInTheWholePicture) {
    UseFragmentShader(R"(
        out vec4 o;
        void main() { o = vec4(gl_FragCoord.xy, dFdx(gl_FragCoord.x), 255) / 255.0; })");
    DrawQuad();
    const std::vector<Rgba> pixels = ReadPixels(Whole());
    for (int i = 0; i < int(pixels.size()); ++i) {
        ASSERT_NEAR(pixels[i].r, i % setup.width, 3) << "row " << i / setup.width;
        ASSERT_NEAR(pixels[i].g, i / setup.width, 3) << "column " << i % setup.width;
    }
    EXPECT_EQ(pixels.front().b, 1);
    EXPECT_EQ(pixels.back().b, 4);
}

TEST_P(FoveationTest, EachDrawKeepsItsViewportAndScissor) {
    UseFragmentShader("out vec4 o; void main() { o = vec4(1, 0, 0, 1); }");
    glViewport(16, 32, 96, 144);
    DrawQuad();
    glViewport(0, 0, 192, 192);
    glEnable(GL_SCISSOR_TEST);
    glScissor(112, 32, 64, 144);
    DrawQuad();
    glScissor(180, 180, 0, 0);
    DrawQuad();
    EXPECT_TRUE(Shows({16, 32, 160, 144}, kRed));
}

TEST_P(FoveationTest, PointsKeepTheirSize) {
    glUseProgram(BuildProgram("void main() { gl_Position = vec4(0.75, 0.75, 0, 1); gl_PointSize = 16.0; }",
                              "out vec4 o; void main() { o = vec4(1, 0, 0, 1); }"));
    glDrawArrays(GL_POINTS, 0, 1);
    EXPECT_TRUE(Shows({160, 160, 16, 16}, kRed));
}

TEST_P(FoveationTest, ShadersAndTheDepthTestFindWhatWasDrawnBefore) {
    constexpr GlRect kRect = {16, 32, 160, 144};
    glEnable(GL_DEPTH_TEST);
    DrawRect(kRect, kRed, 0);
    glDepthFunc(GL_GREATER);
    UseFragmentShader(R"(#version 320 es
        #extension GL_EXT_shader_framebuffer_fetch : require
        inout highp vec4 o;
        void main() { o = o.grba; })");
    DrawQuad(0.5f);
    EXPECT_TRUE(Shows(kRect, kGreen));
}

// In GMEM, also if the application asks for direct rendering behind them. Draws that are rendered directly
// read in memory what the bins have left.
TEST_P(FoveationTest, ShadersReadTheStencilThatWasCleared) {
    Attach(GL_DEPTH_STENCIL_ATTACHMENT, GL_DEPTH24_STENCIL8, setup.width, setup.height);
    const auto useReader = [] {
        UseFragmentShader(R"(#version 320 es
            #extension GL_ARM_shader_framebuffer_fetch_depth_stencil : require
            out highp vec4 o;
            void main() { o = vec4(gl_LastFragStencilARM) / 255.0; })");
    };
    const auto renderDirectly = [] {
        glEnable(GL_BINNING_CONTROL_HINT_TOVN);
        glHint(GL_BINNING_CONTROL_HINT_TOVN, GL_RENDER_DIRECT_TO_FRAMEBUFFER_TOVN);
    };
    const std::function<void()> followers[] = {
        [] {},
        [&] {
            renderDirectly();
            glFlush();
            glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
            DrawQuad();
        },
        [&] {
            renderDirectly();
            useReader();
            DrawQuad();
        },
        renderDirectly,
    };
    uint8_t stencil = 51;
    for (const bool isShared : {false, true}) {
        if (isShared) NewContext(context);
        for (const auto& follow : followers) {
            glDisable(GL_BINNING_CONTROL_HINT_TOVN);
            glClearStencil(++stencil);
            glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
            useReader();
            DrawQuad();
            follow();
            EXPECT_TRUE(PixelsAre(Whole(), {stencil, stencil, stencil, stencil}));
        }
    }
}

// Clears know no scale, and scaled bins store no depth.
TEST_P(FoveationTest, ClearsKeepTheirRectangleAndLaterPassesTheDepth) {
    constexpr GlRect kRight = {80, 0, 112, 192};
    glEnable(GL_SCISSOR_TEST);
    glScissor(kRight.x, kRight.y, kRight.width, 96);
    Clear(kRed);
    glDisable(GL_SCISSOR_TEST);
    DrawRect({kRight.x, 96, kRight.width, 96}, kRed);
    EXPECT_TRUE(Shows(kRight, kRed));

    const GLuint framebuffer = GLuint(Integer(GL_FRAMEBUFFER_BINDING));
    const GLuint copy = NewFramebuffer(NewTexture(1, 1));
    glEnable(GL_DEPTH_TEST);
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    Clear(kBlue);
    glClear(GL_DEPTH_BUFFER_BIT);
    DrawRect(kRight, kRed);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, copy);
    glBlitFramebuffer(0, 0, 1, 1, 0, 0, 1, 1, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    glDepthFunc(GL_GREATER);
    DrawRect(Whole(), kGreen, 0.5f);
    EXPECT_TRUE(Shows(kRight, kGreen));

    // Where only a part of the picture is in use, from the origin on, the pass stays cheap.
    constexpr GLenum kAll[] = {GL_COLOR_ATTACHMENT0, GL_DEPTH_ATTACHMENT};
    glInvalidateFramebuffer(GL_FRAMEBUFFER, 2, kAll);
    glEnable(GL_SCISSOR_TEST);
    glScissor(0, 0, 160, 160);
    Clear(kBlue);
    glClear(GL_DEPTH_BUFFER_BIT);
    DrawQuad();
    EXPECT_TRUE(PixelsAre({0, 0, 160, 160}, kBlue));
}

// Bins shrink towards their origin, which may lie outside.
TEST_P(FoveationTest, ATiledRegionIsFilledToItsEdges) {
    constexpr GlRect kTile = {80, 16, 112, 176};
    glStartTilingTOVN(kTile.x, kTile.y, kTile.width, kTile.height, 0);
    DrawRect(kTile, kRed);
    glEndTilingTOVN(GL_COLOR_BUFFER_BIT0_TOVN);
    EXPECT_TRUE(Shows(kTile, kRed));
}

INSTANTIATE_FOR_WAYS(
    FoveationTest,
    AlsoLate({{"Groups", {{"binMaxWidth", 64}, {"binMaxHeight", 64}}},
              {"Inline", {{"binMaxWidth", 64}, {"binMaxHeight", 64}, {"drawStateGroupMask", 0}}},
              {"NoVisibilityPass", {{"binMaxWidth", 64}, {"binMaxHeight", 64}, {"renderMode", kBinning}}},
              {"TablesInMemory",
               {{"binMaxWidth", 64}, {"binMaxHeight", 64}, {"inlineTextureStateLoad", 0}}}}));

}  // namespace
