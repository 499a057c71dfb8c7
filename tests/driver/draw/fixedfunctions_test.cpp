// Rasterization, the tests on fragments and blending. The state changes between draws that are flushed
// together.

#include <span>

#include "tests/driver/draw/drawtest.h"

namespace {

// The suite is an alias of DrawTest, so each test below runs once for every state route. A test
// that edits `setup` needs Restart() for the change to apply, and Restart() also drops the GL
// state that was set before.
DRAW_TEST_SUITE(FixedFunctions);

// The n-th of sixteen columns.
GlRect Column(int n) {
    return {4 * n, 0, 4, 64};
}

// The shader writes facing and window coordinates into the colour, so a pixel that is flipped,
// turned or shifted differs from its expected value even if the covered area looks right.
TEST_P(FixedFunctions, ViewportScissorAndWindingHoldInEveryOrientation) {
    using enum windowtest::Transform;
    auto check = [&] {
        UseFragmentShader(R"(
            out vec4 o;
            void main() { o = vec4(gl_FrontFacing, floor(gl_FragCoord.xy) / 255.0, 1); })");
        Clear(kBlue);
        // The viewport spans x 4 to 44 and y 8 to 24, the scissor x -5 to 20 and y 12 to 112. They
        // overlap in x 4 to 20 and y 12 to 24, which is the rectangle {4, 12, 16, 12} expected
        // below.
        glViewport(4, 8, 40, 16);
        glEnable(GL_SCISSOR_TEST);
        glScissor(-5, 12, 25, 100);
        glEnable(GL_CULL_FACE);
        DrawQuad();
        // Swapping left and right reverses the winding, so this quad is culled as a back face. If
        // it were drawn, red would drop to 0.
        DrawQuad(1, -1, -1, 1);
        glDisable(GL_SCISSOR_TEST);
        // Now the ordinary quad counts as a back face and is culled. With the scissor off, it
        // would otherwise fill the rest of the viewport.
        glFrontFace(GL_CW);
        DrawQuad();
        // Culling front faces instead lets the same quad through. It covers the single pixel (50,
        // 2) and has red 0, because gl_FrontFacing is false.
        glCullFace(GL_FRONT);
        glViewport(50, 2, 1, 1);
        DrawQuad();

        const std::vector<Rgba> pixels = ReadPixels(Whole());
        int wrong = 0;
        for (int i = 0; i < int(pixels.size()); ++i) {
            const uint8_t x = uint8_t(i % setup.width), y = uint8_t(i / setup.width);
            Rgba expected = GlRect{4, 12, 16, 12}.Contains(x, y) ? Rgba{255, x, y, 255} : kBlue;
            if (x == 50 && y == 2) expected = {0, x, y, 255};
            // Only the first wrong pixel is reported, since a wrong orientation would otherwise
            // print thousands of lines. The unary plus prints the coordinates as numbers instead
            // of characters.
            if (pixels[i] != expected && wrong++ == 0) ADD_FAILURE() << +x << ", " << +y << ": " << pixels[i];
        }
    };
    // A height different from the width makes a quarter turn that mixes up the two sides visible.
    setup.height = 32;
    Restart();
    NewFramebuffer(NewTexture(64, 32));
    check();
    setup.window = true;
    for (windowtest::Transform transform : {None, QuarterTurn, HalfTurn, ThreeQuarterTurn}) {
        SCOPED_TRACE(int(transform));
        setup.transform = transform;
        // Needed for more than the new transform: check() leaves culling, winding and viewport
        // changed, and the next run expects the defaults.
        Restart();
        check();
    }
}

TEST_P(FixedFunctions, PointCoordinatesGrowDownwards) {
    for (bool window : {true, false}) {
        if (!window) NewFramebuffer(NewTexture(64, 64));
        // The point is centred on (32, 32) and covers 24 to 40 in both directions. Its coordinate
        // starts at the top left, so the lower left quarter has s below and t above one half,
        // which gives green, and the upper right quarter gives red. Windows and textures may store
        // their rows in opposite order, so both are tested.
        glUseProgram(BuildProgram("void main() { gl_Position = vec4(0, 0, 0, 1); gl_PointSize = 16.0; }",
                                  "out vec4 o; void main() { o = vec4(step(0.5, gl_PointCoord), 0, 1); }"));
        glDrawArrays(GL_POINTS, 0, 1);
        EXPECT_TRUE(PixelsAre({24, 24, 8, 8}, kGreen)) << window;
        EXPECT_TRUE(PixelsAre({32, 32, 8, 8}, kRed)) << window;
    }
}

TEST_P(FixedFunctions, DepthFunctionsCompareWithTheBuffer) {
    Clear(kBlue);
    // Depth 0.5 in the buffer corresponds to 0 in the clip space depths that DrawRect takes, which
    // run from -1 to 1.
    glClearDepthf(0.5f);
    glClear(GL_DEPTH_BUFFER_BIT);
    glEnable(GL_DEPTH_TEST);
    DrawRect(Whole(), kRed, 0.5f);  // fails
    glDepthFunc(GL_ALWAYS);
    DrawRect(Whole(), kBlue, 0);
    // Without depth writes all the rectangles below compare with the same 0.5.
    glDepthMask(GL_FALSE);
    // The low bits of a function stand for less, equal and greater.
    for (int function = 0; function < 8; ++function) {
        glDepthFunc(GL_NEVER + function);
        // Rows 0, 1 and 2 have depths of 0.25, 0.5 and 0.75, thus less than, equal to and greater
        // than the buffer. GL_LEQUAL is function 3, binary 011, so its rows 0 and 1 turn red and
        // row 2 stays blue.
        for (int i = 0; i < 3; ++i) DrawRect({4 * function, 4 * i, 4, 4}, kRed, 0.5f * float(i - 1));
    }
    for (int function = 0; function < 8; ++function) {
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(ReadPixel(4 * function, 4 * i), function >> i & 1 ? kRed : kBlue)
                << function << " " << i;
        }
    }
}

TEST_P(FixedFunctions, DepthFollowsRangeOffsetAndShader) {
    glClear(GL_DEPTH_BUFFER_BIT);
    glEnable(GL_DEPTH_TEST);
    DrawRect(Whole(), kBlue, 0);
    glDepthRangef(0, 0.5f);
    // In the full range this would be 0.75 and fail against 0.5. Halving the range makes it 0.375,
    // which passes.
    DrawRect(Column(0), kRed, 0.5f);
    glDepthRangef(0, 1);
    // Equal depth fails under the default GL_LESS, so column 4 stays blue. It is the counterpart
    // to the same depth with an offset in column 1.
    DrawRect(Column(4), kRed, 0);
    glEnable(GL_POLYGON_OFFSET_FILL);
    // Four units towards the viewer are just enough to turn equal into less.
    glPolygonOffset(0, -4);
    DrawRect(Column(1), kRed, 0);
    glDisable(GL_POLYGON_OFFSET_FILL);

    // What is discarded leaves no depth behind.
    UseFragmentShader("in vec2 uv; out vec4 o; void main() { if (uv.x > 0.0) discard; o = vec4(1); }");
    // uv.x is above 0 at every pixel centre, so the whole quad at depth 0.05 is discarded. Had its
    // depth been written, the red column at 0.25 would fail behind it.
    DrawQuad(-0.9f);
    DrawRect(Column(2), kRed, -0.5f);
    UseFragmentShader(R"(
        in vec2 uv;
        out vec4 o;
        void main() { gl_FragDepth = uv.x < 0.25 ? gl_DepthRange.near : gl_DepthRange.far; o = vec4(1, 0, 0, 1); })");
    // The shader sees the range as gl_DepthRange and writes 0.45 in the left quarter and 0.55
    // elsewhere, on either side of the 0.5 in the buffer. The quad's own depth of 0.545 would fail
    // everywhere, so the red in column 3 proves that the written depth is used.
    glDepthRangef(0.45f, 0.55f);
    DrawQuad(0.9f);
    EXPECT_TRUE(PixelsAre({0, 0, 16, 64}, kRed, kBlue));
}

TEST_P(FixedFunctions, StencilOperationsLeaveTheirValues) {
    // `before` is stored first, then the operation runs under the write mask, and `after` is what
    // the stencil must hold. For GL_INVERT, 5 becomes 0xFA, of which the mask 0x0F admits the low
    // half, so the result is 0x0A, or 10.
    const struct {
        GLenum operation;
        GLuint writeMask;
        int before, after;
    } cases[] = {
        {GL_KEEP, 255, 5, 5},        {GL_ZERO, 255, 5, 0},     {GL_REPLACE, 255, 5, 0x93},
        {GL_INCR, 255, 255, 255},    {GL_DECR, 255, 5, 4},     {GL_INCR_WRAP, 255, 255, 0},
        {GL_DECR_WRAP, 255, 0, 255}, {GL_INVERT, 0x0F, 5, 10},
    };
    Clear(kBlue);
    glEnable(GL_STENCIL_TEST);
    int column = 0;
    for (const auto& c : cases) {
        // A reference beyond the bits is clamped.
        glStencilFunc(GL_ALWAYS, c.before == 255 ? 1000 : c.before, 255);
        glStencilOp(GL_KEEP, GL_KEEP, GL_REPLACE);
        glStencilMask(255);
        DrawRect(Column(column), kGreen);
        // The test never passes, so the operation runs as the stencil-fail action and no white
        // reaches the colour buffer. The reference 0x93 is what GL_REPLACE stores.
        glStencilFunc(GL_NEVER, 0x93, 255);
        glStencilOp(c.operation, GL_KEEP, GL_KEEP);
        glStencilMask(c.writeMask);
        DrawRect(Column(column), kWhite);
        // Red appears only where the stencil holds the expected value. A column with another value
        // stays green.
        glStencilFunc(GL_EQUAL, c.after, 255);
        DrawRect(Column(column++), kRed);
    }
    EXPECT_TRUE(PixelsAre({0, 0, 4 * column, 64}, kRed, kBlue));

    // The left quad faces forward and is rejected. The right one has its x coordinates swapped,
    // which makes it a back face that passes, so only the right half turns red.
    glStencilFuncSeparate(GL_FRONT, GL_NEVER, 0, 0);
    glStencilFuncSeparate(GL_BACK, GL_ALWAYS, 0, 0);
    Clear(kBlue);
    DrawQuad(-1, -1, 0, 1);
    DrawQuad(1, -1, 0, 1);
    EXPECT_TRUE(PixelsAre({32, 0, 32, 64}, kRed, kBlue));
}

TEST_P(FixedFunctions, BlendingMixesSourceAndDestination) {
    // The alphas are 0.2 and 0.4. In the first case red is 200 * 0.2 + 50 * 0.8 = 80. GL_MIN and
    // GL_MAX ignore the factors, so their GL_ZERO must have no effect. For GL_SRC_ALPHA_SATURATE
    // the colour factor is min(0.2, 1 - 0.4) = 0.2, but the alpha factor is 1, which gives 51 +
    // 102 * 0.8, or about 133.
    constexpr Rgba kSource = {200, 100, 50, 51}, kDestination = {50, 100, 200, 102};
    const struct {
        GLenum equation, source, destination;
        Rgba result;
    } cases[] = {
        {GL_FUNC_ADD, GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, {80, 100, 170, 92}},
        {GL_FUNC_SUBTRACT, GL_ONE, GL_DST_ALPHA, {180, 60, 0, 10}},
        {GL_FUNC_REVERSE_SUBTRACT, GL_DST_COLOR, GL_ONE, {11, 61, 161, 82}},
        {GL_MIN, GL_ZERO, GL_ZERO, {50, 100, 50, 51}},
        {GL_MAX, GL_ZERO, GL_ZERO, {200, 100, 200, 102}},
        {GL_FUNC_ADD, GL_CONSTANT_COLOR, GL_ONE_MINUS_CONSTANT_ALPHA, {213, 75, 50, 64}},
        {GL_FUNC_ADD, GL_SRC_ALPHA_SATURATE, GL_ONE_MINUS_SRC_COLOR, {51, 81, 171, 133}},
    };
    Clear(kDestination);
    glBlendColor(1, 0.5f, 0, 0.75f);
    glEnable(GL_BLEND);
    int column = 0;
    for (const auto& c : cases) {
        glBlendEquation(c.equation);
        glBlendFunc(c.source, c.destination);
        DrawRect(Column(column++), kSource);
    }
    glDisable(GL_BLEND);
    // The column behind the last case is drawn with green and blue masked, so these keep the 100
    // and 200 of the destination.
    glColorMask(GL_TRUE, GL_FALSE, GL_FALSE, GL_TRUE);
    DrawRect(Column(column), kWhite);
    EXPECT_TRUE(PixelsAre(Column(column), {255, 100, 200, 255}));
    while (column--) EXPECT_TRUE(PixelsAre(Column(column), cases[column].result, 1)) << column;
}

TEST_P(FixedFunctions, TheBlendColourHasTheRangeOfTheBuffer) {
    // Two components lie outside 0 to 1 on purpose. A normalized buffer clamps them, so 102 is
    // multiplied by 1, 0 and 0.5.
    glBlendColor(2, -1, 0.5f, 1);
    glEnable(GL_BLEND);
    glBlendFunc(GL_CONSTANT_COLOR, GL_ZERO);
    DrawRect(Whole(), {102, 102, 102, 255});
    EXPECT_TRUE(PixelsAre(Whole(), {102, 0, 51, 255}, 1));
    // The blend colour isn't set again, so the unclamped values must have been kept: 0.4 times 2,
    // -1 and 0.5 gives 0.8, -0.4 and 0.2.
    NewFramebuffer(NewTexture(64, 64, nullptr, GL_RGBA16F));
    DrawRect(Whole(), {102, 102, 102, 255});
    std::array<GLfloat, 4> pixel = {};
    glReadPixels(40, 40, 1, 1, GL_RGBA, GL_FLOAT, pixel.data());
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(pixel[i], (std::array{0.8f, -0.4f, 0.2f, 1.0f})[i], 0.001f) << i;
}

// The low four bits of an operation's code are its truth table.
TEST_P(FixedFunctions, LogicOperationsTakeThePlaceOfBlending) {
    // Within four bits, 0x3 and 0x5 go through all combinations of a source and a destination bit,
    // so the result repeats the truth table in both halves of the byte. GL_AND_AMD is operation 1
    // and gives 0x33 & 0x55 = 0x11, and exclusive or is operation 6 and gives 0x66.
    constexpr uint8_t kSource = 0x33, kDestination = 0x55;
    Clear({kDestination, kDestination, kDestination, kDestination});
    glEnable(GL_BLEND);
    // These factors would blend everything to 0, so any other result shows that the logic
    // operation has replaced blending.
    glBlendFunc(GL_ZERO, GL_ZERO);
    glEnable(GL_COLOR_LOGIC_OP_AMD);
    glColorMask(GL_TRUE, GL_FALSE, GL_TRUE, GL_TRUE);
    for (int op = 0; op < 16; ++op) {
        glLogicOpAMD(GL_CLEAR_AMD + op);
        DrawRect(Column(op), {kSource, kSource, kSource, kSource});
    }
    glDisable(GL_COLOR_LOGIC_OP_AMD);
    // With the logic operation off, blending applies again and white turns into 0. The colour mask
    // still protects green.
    DrawRect({0, 63, 64, 1}, kWhite);
    for (int op = 0; op < 16; ++op) {
        const uint8_t result = uint8_t(0x11 * op);
        EXPECT_EQ(ReadPixel(Column(op).x, 0), (Rgba{result, kDestination, result, result})) << op;
    }
    EXPECT_TRUE(PixelsAre({0, 63, 64, 1}, {0, kDestination, 0, 0}));
}

TEST_P(FixedFunctions, EachDrawBufferHasItsOwnState) {
    NewFramebuffer(NewTexture(64, 64));
    const GLenum formats[] = {GL_RGBA8, GL_RGBA8, GL_RGBA8, GL_RGBA32I};
    for (GLenum i = 1; i < 4; ++i) {
        glFramebufferTexture(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0 + i,
                             NewTexture(64, 64, nullptr, formats[i]), 0);
    }
    GLenum buffers[] = {GL_COLOR_ATTACHMENT0, GL_COLOR_ATTACHMENT1, GL_COLOR_ATTACHMENT2,
                        GL_COLOR_ATTACHMENT3};
    // The integer attachment is left out while clearing, because a clear with floating-point
    // colours is undefined for it.
    glDrawBuffers(3, buffers);
    Clear(kGreen);
    // The second output now goes nowhere, so its attachment must keep the green of the clear
    // although the shader writes red.
    buffers[1] = GL_NONE;
    glDrawBuffers(4, buffers);
    // Blending is on for buffer 2 alone, where red is added to green and gives yellow. Buffer 0
    // loses only the blue of its magenta, through its own mask.
    glEnablei(GL_BLEND, 2);
    glBlendFunci(2, GL_ONE, GL_ONE);
    glColorMaski(0, GL_TRUE, GL_TRUE, GL_FALSE, GL_TRUE);
    UseFragmentShader(R"(
        layout(location = 0) out vec4 o[3];
        layout(location = 3) out ivec4 numbers;
        void main() { o[0] = vec4(1, 0, 1, 1); o[1] = o[2] = vec4(1, 0, 0, 1); numbers = ivec4(-1, 2, 1 << 30, 4); })");
    DrawQuad();

    const Rgba expected[] = {kRed, kGreen, kYellow};
    for (GLenum i = 0; i < 3; ++i) {
        glReadBuffer(GL_COLOR_ATTACHMENT0 + i);
        EXPECT_TRUE(PixelsAre(Whole(), expected[i])) << i;
    }
    std::array<GLint, 4> numbers = {};
    glReadBuffer(GL_COLOR_ATTACHMENT3);
    glReadPixels(40, 40, 1, 1, GL_RGBA_INTEGER, GL_INT, numbers.data());
    EXPECT_EQ(numbers, (std::array{-1, 2, 1 << 30, 4}));
}

TEST_P(FixedFunctions, SrgbEncodingAlphaTestAndDiscardCanBeSwitched) {
    // Encoding turns the linear 55 into 128 in column 0, while alpha stays linear at 100. With
    // encoding off, column 1 stores 55 as it is.
    constexpr Rgba kGray = {55, 55, 55, 100};
    NewFramebuffer(NewTexture(64, 64, nullptr, GL_SRGB8_ALPHA8));
    Clear(kBlue);
    DrawRect(Column(0), kGray);
    glDisable(GL_FRAMEBUFFER_SRGB_EXT);
    DrawRect(Column(1), kGray);
    glEnable(GL_ALPHA_TEST_TOVN);
    // An alpha of 100 is about 0.39 and fails, so column 2 stays blue, whereas the opaque red of
    // column 3 passes.
    GL_EXTENSION_CALL(glAlphaFuncTOVN)(GL_GREATER, 0.5f);
    DrawRect(Column(2), kGray);
    DrawRect(Column(3), kRed);
    glEnable(GL_RASTERIZER_DISCARD);
    // Would cover everything. Column 4 isn't drawn otherwise, so its blue shows that the discard
    // worked, and column 5 shows that it ended.
    DrawRect(Whole(), kRed);
    glDisable(GL_RASTERIZER_DISCARD);
    DrawRect(Column(5), kRed);
    const Rgba expected[] = {{128, 128, 128, 100}, kGray, kBlue, kRed, kBlue, kRed};
    for (int i = 0; i < 6; ++i) EXPECT_TRUE(PixelsAre(Column(i), expected[i], 1)) << i;
}

TEST_P(FixedFunctions, MasksAndCoverageChooseSamples) {
    setup.samples = 4;
    Restart();
    // From a cleared 0, the resolved red of a column is the share of its four samples that were
    // drawn, which `quarters` lists in column order.
    Clear(kTransparent);
    auto drawWith = [&](GLenum capability, int column, Rgba color) {
        glEnable(capability);
        DrawRect(Column(column), color);
        glDisable(capability);
    };
    glSampleMaski(0, 0b1011);
    drawWith(GL_SAMPLE_MASK, 0, kRed);
    // The coverage of 0.75 is inverted, which leaves one sample of four.
    glSampleCoverage(0.75f, GL_TRUE);
    drawWith(GL_SAMPLE_COVERAGE, 1, kRed);
    drawWith(GL_SAMPLE_ALPHA_TO_COVERAGE, 2, {255, 0, 0, 128});
    // All capabilities are off again, so the sample mask set above no longer applies and all four
    // samples are covered.
    DrawRect(Column(3), kRed);
    glViewport(16, 0, 4, 64);
    // The value 6 has two bits set, so samples 1 and 2 are written.
    UseFragmentShader("out vec4 o; void main() { gl_SampleMask[0] = 6; o = vec4(1, 0, 0, 1); }");
    DrawQuad();
    glViewport(20, 0, 4, 64);
    UseFragmentShader("out vec4 o; void main() { o = vec4(gl_SampleID == 2, 0, 0, 1); }");
    DrawQuad();

    // Only a shader that runs for each sample sees the edge inside the pixel.
    UseFragmentShader("in vec2 uv; out vec4 o; void main() { o = vec4(uv.x > 0.6, 0, 0, 1); }");
    // In a viewport one pixel wide, uv.x runs from 0 to 1 within that pixel. Shaded once at the
    // centre, it is 0.5 and fails the comparison for all samples. Shaded per sample in column 7,
    // two of the four positions lie beyond 0.6.
    glViewport(24, 0, 1, 64);
    DrawQuad();
    glEnable(GL_SAMPLE_SHADING);
    glMinSampleShading(1);
    glViewport(28, 0, 1, 64);
    DrawQuad();

    const int quarters[] = {3, 1, 2, 4, 2, 1, 0, 2};
    for (int i = 0; i < 8; ++i) {
        for (int y : {10, 11}) EXPECT_NEAR(ReadPixel(4 * i, y).r, 255 * quarters[i] / 4, 1) << i << " " << y;
    }
}

TEST_P(FixedFunctions, AlphaIsOneWhereThereIsNoneAndDecidesOnCoverage) {
    // Fills the surface, which is the source of the blit further down, before another framebuffer
    // is bound.
    Clear(kBlue);
    NewFramebuffer(NewTexture(64, 64, nullptr, GL_RGB16F));
    Clear(kTransparent);
    glEnable(GL_BLEND);
    // Missing alpha has to read as 1, so red is taken in full. If it read as the 0 of the clear,
    // the buffer would stay black.
    glBlendFunc(GL_DST_ALPHA, GL_ONE_MINUS_DST_ALPHA);
    DrawRect(Whole(), {255, 0, 0, 0});
    glBindFramebuffer(GL_READ_FRAMEBUFFER, 0);
    glEnable(GL_BLIT_BLEND_TOVN);
    // With a destination alpha of 1 the blue source gets the factor 0 and the red stays. An alpha
    // of 0 would let the blue through.
    glBlitBlendFuncSeparate(GL_ONE_MINUS_DST_ALPHA, GL_DST_ALPHA, GL_ONE, GL_ZERO);
    glBlitFramebuffer(0, 0, 64, 64, 0, 0, 64, 64, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    // The blit needed the surface as read framebuffer. The result is in the draw framebuffer, so
    // reading returns to that.
    glBindFramebuffer(GL_READ_FRAMEBUFFER, GLuint(Integer(GL_DRAW_FRAMEBUFFER_BINDING)));
    std::array<GLfloat, 4> pixel = {};
    glReadPixels(40, 40, 1, 1, GL_RGBA, GL_FLOAT, pixel.data());
    EXPECT_EQ(pixel, (std::array{1.0f, 0.0f, 0.0f, 1.0f}));

    // What it takes away isn't counted, also if no depth or stencil is written.
    setup.samples = 4;
    Restart();
    GL_EXTENSION_CALL(glAlphaFuncTOVN)(GL_GREATER, 0.5f);
    for (const GLenum capability : {GL_ALPHA_TEST_TOVN, GL_SAMPLE_ALPHA_TO_COVERAGE}) {
        glEnable(capability);
        for (const uint8_t alpha : {0, 255}) {
            const auto draw = [&] { DrawRect(Whole(), {255, 0, 0, alpha}); };
            // The query must see no samples for alpha 0, which both capabilities remove
            // completely, and some for alpha 255.
            EXPECT_EQ(QueryAround(GL_ANY_SAMPLES_PASSED, draw), alpha != 0) << capability;
        }
        glDisable(capability);
    }
}

TEST_P(FixedFunctions, ShadersReadWhatIsInTheFramebuffer) {
    // Where the descriptor is loaded from decides where it is patched.
    for (auto [window, inlined] : {std::pair{true, true}, {false, true}, {false, false}}) {
        setup.settings["inlineTextureStateLoad"] = inlined;
        Restart();
        if (!window) NewFramebuffer(NewTexture(64, 64));
        Clear(kBlack);
        DrawRect({8, 4, 40, 20}, {10, 20, 30, 255});
        UseFragmentShader(R"(#version 320 es
            #extension GL_EXT_shader_framebuffer_fetch : require
            inout highp vec4 o;
            void main() { o = vec4(2.0 * o.gbr, 1); })");
        // The second quad must see what the first one wrote. The rectangle goes from (10, 20, 30)
        // to (40, 60, 20) and then to (120, 40, 80). If both had read the original, it would stop
        // at the first step.
        DrawQuad();
        DrawQuad();
        EXPECT_TRUE(PixelsAre({8, 4, 40, 20}, {120, 40, 80, 255}, kBlack)) << window << inlined;
    }
}

TEST_P(FixedFunctions, ShadersReadTargetsOfEveryKind) {
    // The shader rotates the channels, so red becomes blue, and green becomes magenta with the old
    // red, 0, as alpha. A format without alpha reads back 255 there. All channels are 0 or 1,
    // which even the narrow formats hold exactly.
    const auto check = [&](bool hasAlpha) {
        Clear(kGreen);
        DrawRect({8, 4, 40, 20}, kRed);
        UseFragmentShader(R"(#version 320 es
            #extension GL_EXT_shader_framebuffer_fetch : require
            inout highp vec4 o;
            void main() { o = o.gbar; })");
        DrawQuad();
        return PixelsAre({8, 4, 40, 20}, kBlue, {255, 0, 255, uint8_t(hasAlpha ? 0 : 255)});
    };
    for (const GLenum format : {GL_RGBA8, GL_RGB8, GL_RGB10_A2, GL_RGB5_A1, GL_RGB565}) {
        for (const GLenum target : {GL_TEXTURE_2D, GL_TEXTURE_CUBE_MAP, GL_TEXTURE_2D_ARRAY, GL_TEXTURE_3D,
                                    GL_TEXTURE_CUBE_MAP_ARRAY}) {
            for (const int level : {0, 1}) {
                BindNewFramebuffer();
                const GLuint texture = BindNewTexture(target);
                // The base is twice as large for level 1, so the attached level measures 64 by 64
                // in both cases.
                const int size = 64 << level;
                if (target == GL_TEXTURE_2D || target == GL_TEXTURE_CUBE_MAP) {
                    glTexStorage2D(target, 1 + level, format, size, size);
                } else {
                    // Twelve layers make two whole cubes for a cube map array. In a 3D texture
                    // level 1 still has 6 slices, so layer 3 exists.
                    glTexStorage3D(target, 1 + level, format, size, size, 12);
                }
                if (target == GL_TEXTURE_2D) {
                    glFramebufferTexture(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, level);
                } else {
                    glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, level, 3);
                }
                EXPECT_TRUE(check(format != GL_RGB8 && format != GL_RGB565))
                    << std::hex << format << " " << target << " " << level;
            }
        }
    }
    // Each colour format of surfaces.
    EGLConfig configs[256];
    EGLint count = 0;
    eglGetConfigs(display, configs, std::size(configs), &count);
    std::vector<std::pair<int, int>> ids;  // and the bits of alpha
    for (EGLConfig each : std::span(configs, count)) {
        const auto attribute = [&](EGLint name) {
            EGLint value = 0;
            eglGetConfigAttrib(display, each, name, &value);
            return value;
        };
        // Depth, stencil and multisampling are left out because only the colour format matters
        // here, and red sizes above 10 bits are skipped.
        if (attribute(EGL_COLOR_BUFFER_TYPE) == EGL_RGB_BUFFER && attribute(EGL_RED_SIZE) <= 10 &&
            attribute(EGL_DEPTH_SIZE) + attribute(EGL_STENCIL_SIZE) + attribute(EGL_SAMPLES) == 0)
            ids.push_back({attribute(EGL_CONFIG_ID), attribute(EGL_ALPHA_SIZE)});
    }
    for (auto [id, alpha] : ids) {
        setup.configId = id;
        Restart();
        EXPECT_TRUE(check(alpha != 0)) << "config " << id;
    }
}

TEST_P(FixedFunctions, ShadersReadColoursThatTheirDrawKeeps) {
    Clear(kBlue);
    glClear(GL_STENCIL_BUFFER_BIT);
    DrawRect({8, 4, 40, 20}, kRed);
    UseFragmentShader(R"(#version 320 es
        #extension GL_EXT_shader_framebuffer_fetch : require
        inout highp vec4 o;
        void main() { if (o.r == 0.0) discard; })");
    // With colour writes off, the shader still depends on the colour buffer for its discard. The
    // stencil records the decision: 1 where red was read, unchanged where blue was discarded. The
    // green draw then makes it visible.
    glColorMask(GL_FALSE, GL_FALSE, GL_FALSE, GL_FALSE);
    glEnable(GL_STENCIL_TEST);
    glStencilFunc(GL_ALWAYS, 1, 255);
    glStencilOp(GL_KEEP, GL_KEEP, GL_REPLACE);
    DrawQuad();
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    glStencilFunc(GL_EQUAL, 1, 255);
    DrawRect(Whole(), kGreen);
    EXPECT_TRUE(PixelsAre({8, 4, 40, 20}, kGreen, kBlue));
}

TEST_P(FixedFunctions, ShadersReadDepthAndStencil) {
    const std::string depth = R"(#version 320 es
        #extension GL_ARM_shader_framebuffer_fetch_depth_stencil : require
        out highp vec4 o;
        void main() { o = vec4(gl_LastFragDepthARM, )";
    const GLuint depthOnly = UseFragmentShader(depth + "0, 0, 1); }");
    const GLuint both = UseFragmentShader(depth + "float(gl_LastFragStencilARM) / 255.0, 0, 1); }");
    glClearStencil(77);
    glEnable(GL_DEPTH_TEST);
    // On the surface, and on the face of a cube map.
    for (const GLenum format : {GL_NONE, GL_DEPTH24_STENCIL8, GL_DEPTH32F_STENCIL8}) {
        if (format != GL_NONE) {
            NewFramebuffer(NewTexture(64, 64));
            const GLuint cube = BindNewTexture(GL_TEXTURE_CUBE_MAP);
            glTexStorage2D(GL_TEXTURE_CUBE_MAP, 1, format, 64, 64);
            glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT,
                                   GL_TEXTURE_CUBE_MAP_NEGATIVE_Y, cube, 0);
        }
        glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        // Depth -0.6 is stored as 0.2, which reads back as 51. The quads that read it lie at 0.1,
        // so they pass the depth test, and a shader that saw its own depth would give 26 instead.
        DrawRect(Whole(), kRed, -0.6f);
        glUseProgram(depthOnly);
        DrawQuad(-1, -1, 0, 1, -0.8f);
        glUseProgram(both);
        // The left half is drawn by a shader that needs depth alone, the right half by one that
        // reads both, so each kind of access is covered in the same buffer.
        DrawQuad(0, -1, 1, 1, -0.8f);
        EXPECT_TRUE(PixelsAre({0, 0, 32, 64}, {51, 0, 0, 255}, {51, 77, 0, 255})) << std::hex << format;
    }
}

// In the first frame the clear has no memory yet, and the draw behind it is rendered directly.
TEST_P(FixedFunctions, ShadersReadTheStencilThatIsTestedBehindADispatch) {
    const GLuint dispatched =
        BuildProgram({{GL_COMPUTE_SHADER, "layout(local_size_x = 1) in; void main() {}"}});
    const GLuint reader = UseFragmentShader(R"(#version 320 es
        #extension GL_ARM_shader_framebuffer_fetch_depth_stencil : require
        out highp vec4 o;
        void main() { o = vec4(0, float(gl_LastFragStencilARM) / 255.0, 0, 1); })");
    glClearStencil(77);
    glClear(GL_COLOR_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
    glUseProgram(dispatched);
    glDispatchCompute(1, 1, 1);
    glUseProgram(reader);
    glEnable(GL_STENCIL_TEST);
    // The stencil is tested and read by the same draw. If the clear were lost behind the dispatch,
    // the test would reject the quad, so both uses must see 77.
    glStencilFunc(GL_EQUAL, 77, 255);
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), {0, 77, 0, 255}));
}

// For that a packed buffer is decompressed, which ends the pass. A direct clear may end it, too. The buffer
// stays plain while other draws write neither depth nor stencil. Stencil alone is never compressed.
TEST_P(FixedFunctions, DrawsInARowReadTheStencilOfOnePass) {
    NewFramebuffer(NewTexture(64, 64));
    Attach(GL_DEPTH_STENCIL_ATTACHMENT, GL_DEPTH24_STENCIL8, 64, 64);
    const GLuint reader = UseFragmentShader(R"(#version 320 es
        #extension GL_ARM_shader_framebuffer_fetch_depth_stencil : require
        out highp vec4 o;
        void main() { o = vec4(gl_LastFragDepthARM, float(gl_LastFragStencilARM) / 255.0, 0, 1); })");
    glEnable(GL_DEPTH_TEST);
    glDepthFunc(GL_ALWAYS);
    for (const uint8_t cleared : {77, 99}) {
        glClearStencil(cleared);
        glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        // Drops what was counted so far, so that the limit below covers only the draws of this
        // round.
        pvntest::TakeTraffic();
        for (int i = 0; i < 4; ++i) {
            // The plain draw in between writes colour alone, so it gives no reason to compress the
            // buffer again. The two readers behind it do write depth, and the second must see the
            // 0.2 of the first.
            glDepthMask(GL_FALSE);
            DrawRect(Whole(), kRed);
            glDepthMask(GL_TRUE);
            glUseProgram(reader);
            DrawQuad(-1, -1, 1, 1, -0.6f);
            DrawQuad(-1, -1, 1, 1, -0.6f);
        }
        EXPECT_LE(pvntest::TakeTraffic().submissions, 2u);
    }
    EXPECT_TRUE(PixelsAre(Whole(), {51, 99, 0, 255}));

    NewFramebuffer(NewTexture(64, 64));
    Attach(GL_STENCIL_ATTACHMENT, GL_STENCIL_INDEX8, 64, 64);
    DrawQuad();
    const auto countFlushes = [](int draws) {
        // Finishing before the log starts keeps earlier work out of it, and finishing again before
        // it is taken makes sure that the draws are in it.
        glFinish();
        pvntest::StartLog();
        while (draws--) DrawQuad();
        glFinish();
        return pvntest::TakeLog().Count(Pm4Event::DepthCacheFlush);
    };
    // Four reading draws must need no more flushes than one, so the number may not grow with the
    // draws.
    EXPECT_EQ(countFlushes(4), countFlushes(1));
}

TEST_P(FixedFunctions, AnUploadReplacesTheStencilThatShadersHaveRead) {
    NewFramebuffer(NewTexture(64, 64));
    const GLuint texture = NewTexture(64, 64, nullptr, GL_DEPTH24_STENCIL8);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_TEXTURE_2D, texture, 0);
    glClear(GL_STENCIL_BUFFER_BIT);
    glEnable(GL_STENCIL_TEST);
    UseFragmentShader(R"(#version 320 es
        #extension GL_ARM_shader_framebuffer_fetch_depth_stencil : require
        out highp vec4 o;
        void main() { o = vec4(gl_LastFragStencilARM); })");
    DrawQuad();
    // Sends off the draw that read the old stencil, so that the upload meets a buffer already used
    // by submitted work.
    glFlush();
    // In this packed format the low 8 bits are the stencil, so each texel has stencil 77 and depth
    // 0. The depth doesn't matter, as no depth test is enabled. If the cleared 0 were still seen,
    // the green draw would be rejected.
    const std::vector<GLuint> stencil(64 * 64, 77);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 64, 64, GL_DEPTH_STENCIL, GL_UNSIGNED_INT_24_8, stencil.data());
    glStencilFunc(GL_EQUAL, 77, 255);
    DrawRect(Whole(), kGreen);
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
}

TEST_P(FixedFunctions, AdvancedEquationsBlendInTheShader) {
    // The destination is (0.4, 0.8, 0) and the source (0.5, 0.5, 1). Multiplying gives (0.2, 0.4,
    // 0), the lighter of each channel is (0.5, 0.8, 1), and with blending off the source is stored
    // as it is.
    Clear({102, 204, 0, 255});
    UseFragmentShader(
        "layout(blend_support_all_equations) out; out vec4 o; void main() { o = vec4(0.5, 0.5, 1, 1); }");
    glEnable(GL_BLEND);
    glBlendEquation(GL_MULTIPLY);
    DrawQuad(-1, -1, 0, 0);
    glBlendEquation(GL_LIGHTEN);
    DrawQuad(0, -1, 1, 0);
    glDisable(GL_BLEND);
    DrawQuad(-1, 0, 1, 1);
    EXPECT_TRUE(PixelsAre({0, 0, 32, 32}, {51, 102, 0, 255}, 1));
    EXPECT_TRUE(PixelsAre({32, 0, 32, 32}, {128, 204, 255, 255}, 1));
    EXPECT_TRUE(PixelsAre({0, 32, 64, 32}, {128, 128, 255, 255}, 1));

    // That of another draw buffer changes nothing here.
    glBlendEquation(GL_FUNC_ADD);
    // Has to follow glBlendEquation, which sets the equation of all draw buffers. The next shader
    // declares no support for advanced equations, yet its draw must go through and add 51 to the
    // 128 in red.
    glBlendEquationi(1, GL_MULTIPLY);
    glBlendFunc(GL_ONE, GL_ONE);
    glEnable(GL_BLEND);
    UseFragmentShader("out vec4 o; void main() { o = vec4(0.2, 0, 0, 0); }");
    DrawQuad(-1, 0, 1, 1);
    EXPECT_TRUE(PixelsAre({0, 32, 64, 32}, {179, 128, 255, 255}, 1));
}

}  // namespace
