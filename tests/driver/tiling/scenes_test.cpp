// What needs care when draws are replayed bin by bin.

#include <cstring>

#include "tests/harness/renderways.h"

namespace {

// Renders small scenes whose pixels, counters and captured vertices can be worked out by hand, and
// compares them with what is read back. Each scene puts something that disturbs a pass among its
// draws, such as a flush, a dispatch, a copy, a swap or a change of framebuffer; a result that is
// lost, doubled or moved across it then shows as a wrong colour or number. The TEST_P scenes run
// once for each way of rendering, on targets of 200 x 150 unless they set another size, while the
// TEST_F scenes make their own setup. Bound framebuffers, programs, textures and buffers carry
// over from call to call, so the order of the calls is part of each scene.
constexpr GlRect kLeft = {10, 20, 70, 100}, kRight = {110, 5, 80, 60};

class ScenesTest : public RenderWayTest {
protected:
    // Leaves the new framebuffer bound and returns only its texture. A scene that has to come back
    // to the framebuffer reads its name from GL_FRAMEBUFFER_BINDING while it is still bound.
    GLuint NewTarget() {
        const GLuint texture = NewTexture(setup.width, setup.height);
        NewFramebuffer(texture);
        return texture;
    }
    // It can't be binned, and so ends the bucket or has it rendered directly.
    static void Dispatch() {
        glUseProgram(BuildProgram({{GL_COMPUTE_SHADER, "layout(local_size_x = 1) in; void main() {}"}}));
        glDispatchCompute(1, 1, 1);
    }

    // White up to the middle of column 100, on black.
    void DrawHalfPixelEdge() {
        // DrawQuad takes no colour, so the white comes from the program that the one-pixel
        // rectangle leaves in use; that pixel lies under the quad and doesn't show. The quad's
        // right edge at 1 / 200 in clip space is (0.005 + 1) / 2 * 200 = 100.5 in pixels.
        Clear(kBlack);
        DrawRect({0, 0, 1, 1}, kWhite);
        DrawQuad(-1, -1, 1.f / setup.width, 1);
    }
    // Rows below fromRow are left out because the scene has drawn over them. Of the four samples
    // in column 100 two are white, which makes 255 * 2 / 4 = 127.5, so 128 is compared with room
    // for a difference of 1.
    void ExpectHalfPixelEdge(int fromRow) {
        const int rows = setup.height - fromRow;
        EXPECT_TRUE(PixelsAre({0, fromRow, 100, rows}, kWhite));
        EXPECT_TRUE(PixelsAre({100, fromRow, 1, rows}, {128, 128, 128, 255}, 1));
        EXPECT_TRUE(PixelsAre({101, fromRow, 99, rows}, kBlack));
    }
};

// The samples here are a texture of their own, which has to be stored and loaded sample by sample.
// A resolve on the way would leave the grey of column 100 in all four samples.
TEST_P(ScenesTest, SamplesInMemorySurviveAFlush) {
    NewTarget();
    // Kept for the end, when the samples are resolved into this framebuffer by a blit and read
    // from there.
    const GLint resolved = Integer(GL_FRAMEBUFFER_BINDING);
    BindNewFramebuffer();
    const GLuint samples = BindNewTexture(GL_TEXTURE_2D_MULTISAMPLE);
    glTexStorage2DMultisample(GL_TEXTURE_2D_MULTISAMPLE, 4, GL_RGBA8, setup.width, setup.height, true);
    glFramebufferTexture(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, samples, 0);
    Attach(GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT24, setup.width, setup.height, 4);
    glEnable(GL_DEPTH_TEST);
    glClear(GL_DEPTH_BUFFER_BIT);
    DrawHalfPixelEdge();
    glFlush();
    // Depth 0.5 in clip space becomes 0.75, which passes against the cleared 1.0 but fails against
    // the 0.5 that the white has written. The black thus changes nothing as long as colour and
    // depth of each sample have come back after the flush; with lost depth it would cover the
    // white in rows 0 to 69.
    DrawRect({0, 0, 200, 70}, kBlack, 0.5f);  // only where the edge has left the samples
    // At depth 0.25 this is in front of everything, so it has to cover rows 0 to 9 completely.
    DrawRect({0, 0, 200, 10}, kRed, -0.5f);
    // Only the draw binding changes. The multisampled framebuffer stays bound for reading, and is
    // therefore the source of the blit.
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, resolved);
    glBlitFramebuffer(0, 0, 200, 150, 0, 0, 200, 150, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    glBindFramebuffer(GL_FRAMEBUFFER, resolved);
    ExpectHalfPixelEdge(10);
    EXPECT_TRUE(PixelsAre({0, 0, 200, 10}, kRed));
}

// The texture itself has one sample; the four exist only while it is rendered. Every read or flush
// has to resolve them, and the next draw starts from the resolved colour in all four.
TEST_P(ScenesTest, SamplesInGmemAreResolvedAndSpreadAgain) {
    const GLuint texture = NewTarget();
    glFramebufferTexture2DMultisampleEXT(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0, 4);
    DrawHalfPixelEdge();
    ExpectHalfPixelEdge(0);
    // The check before this has read the pixels, so this draw begins with a picture that was
    // already resolved once. The three bands don't overlap, and each one is followed by a
    // different reason to store: a flush, a dispatch and the change of the attachment.
    DrawRect({0, 0, 200, 10}, kRed);
    glFlush();
    DrawRect({0, 10, 200, 10}, kGreen);
    Dispatch();
    DrawRect({0, 20, 200, 10}, kBlue);
    // The bucket has to find its images without the attachment.
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0);
    // Nothing was drawn from row 30 up since the first check. Resolving four equal samples must
    // give the same grey again, however often it is done.
    ExpectHalfPixelEdge(30);
    EXPECT_TRUE(PixelsAre({0, 0, 200, 10}, kRed));
    EXPECT_TRUE(PixelsAre({0, 10, 200, 10}, kGreen));
    EXPECT_TRUE(PixelsAre({0, 20, 200, 10}, kBlue));
}

TEST_P(ScenesTest, ADispatchUsesAnImageBetweenDrawsWithSamples) {
    const GLuint texture = NewTarget();
    glFramebufferTexture2DMultisampleEXT(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0, 4);
    // The shader reads and writes the same texture, but columns 0 to 99 are only read and 100 to
    // 199 only written. The swizzle turns red into blue, so a copied pixel can be told from one
    // that was drawn.
    const GLuint copies = BuildProgram({{GL_COMPUTE_SHADER, R"(
        layout(local_size_x = 1) in;
        uniform sampler2D source;
        layout(binding = 0, rgba8) writeonly uniform highp image2D target;
        void main() {
            ivec2 pixel = ivec2(gl_GlobalInvocationID);
            imageStore(target, pixel + ivec2(100, 0), texelFetch(source, pixel, 0).bgra);
        })"}});
    Dispatch();
    // This has to be resolved into the texture before the dispatch samples it, or the right half
    // gets the old contents.
    DrawRect({0, 0, 100, 20}, kRed);
    glBindTexture(GL_TEXTURE_2D, texture);
    glBindImageTexture(0, texture, 0, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
    glUseProgram(copies);
    glDispatchCompute(100, 20, 1);
    // Makes the image's stores visible to the rendering that follows, which has to load them into
    // its samples.
    glMemoryBarrier(GL_FRAMEBUFFER_BARRIER_BIT);
    // Covers both halves of rows 0 to 9. Rows 10 to 19 keep what was there: red from the first
    // draw on the left, and blue from the dispatch on the right, which a stale load would lose.
    DrawRect({0, 0, 200, 10}, kGreen);
    EXPECT_TRUE(PixelsAre({0, 0, 200, 10}, kGreen));
    EXPECT_TRUE(PixelsAre({0, 10, 100, 10}, kRed));
    EXPECT_TRUE(PixelsAre({100, 10, 100, 10}, kBlue));
}

// A dispatch has the rendering around it done directly. Draws need room for their samples then, also when the
// dispatch joins them, and when it is gone with a flush that comes between its barrier and the draw.
TEST_F(GlTest, SamplesHaveRoomBesideDispatches) {
    for (const std::map<std::string, int64_t>& settings :
         {std::map<std::string, int64_t>{{"newBucketOnPunt", 0}},
          {{"renderStreamChunkDwords", 128}, {"renderStreamMaxChunks", 2}}}) {
        // The first setting keeps the dispatch in the bucket of the draws. The second limits the
        // stream to 2 chunks of 128 dwords, so that it fills up after few commands.
        Restart({.settings = settings});
        const GLuint dispatched =
            BuildProgram({{GL_COMPUTE_SHADER, "layout(local_size_x = 1) in; void main() {}"}});
        // Each round puts one more draw in front, which moves the place where the small stream is
        // full by one draw. Over 20 rounds the flush can come between different commands of the
        // part below.
        for (int earlier = 0; earlier < 20; ++earlier) {
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            for (int i = 0; i < earlier; ++i) DrawRect({i, 0, 1, 1}, kBlue);
            BindNewFramebuffer();
            glFramebufferTexture2DMultisampleEXT(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D,
                                                 NewTexture(64, 64), 0, 4);
            Clear(kBlack);
            // In odd rounds the pass has a draw in front of the dispatch, in even ones just the
            // clear. The rectangle lies within the one drawn later, so the expected picture is the
            // same.
            if (earlier % 2 != 0) DrawRect({0, 0, 32, 32}, kRed);
            glUseProgram(dispatched);
            glDispatchCompute(1, 1, 1);
            glMemoryBarrier(GL_ALL_BARRIER_BITS);
            DrawRect({0, 0, 32, 64}, kRed);
            EXPECT_TRUE(PixelsAre({0, 0, 32, 64}, kRed, kBlack)) << earlier;
        }
    }
}

// The draws behind the copy could join the query in the pass in front of it, but for the samples.
TEST_F(GlTest, ACopyOfSamplesShowsNothingThatIsDrawnLater) {
    constexpr int kSize =
        512;  // so large that a texture doesn't move for the copy, which waits for its reader
    const GLuint copy = BindNewTexture(GL_TEXTURE_2D_MULTISAMPLE);
    glTexStorage2DMultisample(GL_TEXTURE_2D_MULTISAMPLE, 4, GL_RGBA8, kSize, kSize, true);
    const GLuint showing = UseFragmentShader(R"(
        uniform highp sampler2DMS copy;
        out vec4 color;
        void main() { color = texelFetch(copy, ivec2(gl_FragCoord), 0); })");
    const GLuint framebuffer = BindNewFramebuffer();
    const GLuint drawn = Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, kSize, kSize, 4);
    Clear(kRed);
    glFlush();
    // An empty query, which leaves something in this framebuffer's pass behind the flush although
    // nothing is drawn in it.
    BeginNewQuery(GL_ANY_SAMPLES_PASSED);
    glEndQuery(GL_ANY_SAMPLES_PASSED);
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    // Samples the copy's texture before anything was written to it. Its picture is covered by the
    // last quad and doesn't matter, but the copy now has a reader to wait for.
    DrawQuad();
    glCopyImageSubData(drawn, GL_RENDERBUFFER, 0, 0, 0, 0, copy, GL_TEXTURE_2D_MULTISAMPLE, 0, 0, 0, 0, 16,
                       16, 1);
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    // Covers the copied 16 x 16 pixels in the source. If this draw were moved in front of the
    // copy, the check at the end would find green instead of red.
    DrawRect({0, 0, 64, 64}, kGreen);
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    glUseProgram(showing);
    DrawQuad();
    EXPECT_TRUE(PixelsAre({0, 0, 16, 16}, kRed));
}

TEST_P(ScenesTest, DrawsFollowADepthBufferToItsNewStorage) {
    NewTarget();
    Attach(GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT24, setup.width, setup.height);
    glClearDepthf(0.5f);
    for (const int width : {200, 250}) {
        // Acts on the renderbuffer that Attach has left bound and attached, so the framebuffer
        // gets new depth memory without being changed itself. The first round keeps the size, and
        // the second makes the depth wider than the colour.
        glRenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH_COMPONENT24, width, setup.height);
        glDepthMask(false);
        DrawRect(Whole(), kBlue);  // needs no depth memory yet
        // A clear of the depth obeys the mask too, so it has to be on again before glClear.
        glDepthMask(true);
        glEnable(GL_DEPTH_TEST);
        glClear(GL_DEPTH_BUFFER_BIT);
        // Depth 0.75 fails against the cleared 0.5, while the red at 0.25 passes. Green anywhere
        // means that the draws have tested against other memory than what was cleared.
        DrawRect(Whole(), kGreen, 0.5f);
        DrawRect(kLeft, kRed, -0.5f);
        glDisable(GL_DEPTH_TEST);
        EXPECT_TRUE(PixelsAre(kLeft, kRed, kBlue));
    }
}

// Bins of one channel are resolved by a draw, and stored as they are past the colour cache.
TEST_P(ScenesTest, ATextureIsRenderedWithAndWithoutSamplesInTurn) {
    const GLuint texture = NewTexture(setup.width, setup.height, nullptr, GL_R8);
    const GLuint plain = NewFramebuffer(texture), multisampled = BindNewFramebuffer();
    glFramebufferTexture2DMultisampleEXT(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0, 4);
    Clear(kBlack);
    for (int i = 0; i < 4; ++i) {
        // Even bands go through the four samples and odd ones straight to the texture. The flush
        // behind each draw makes the other framebuffer load what this one has stored, so a band
        // that is missing was lost at a switch.
        glBindFramebuffer(GL_FRAMEBUFFER, i % 2 ? plain : multisampled);
        DrawRect({0, 20 * i, 200, 20}, kRed);
        glFlush();
    }
    EXPECT_TRUE(PixelsAre({0, 0, 200, 80}, kRed, kBlack));
}

// Level 2 is 50 x 37 pixels, and its texel (10, 10) comes from about pixel (40, 40) to (44, 44),
// well within kLeft. It therefore has exactly the colour that kLeft had when the mipmaps were
// made.
TEST_P(ScenesTest, MipmapsAreThoseOfWhatWasDrawnBefore) {
    const GLuint texture = BindNewTexture(GL_TEXTURE_2D);
    glTexStorage2D(GL_TEXTURE_2D, 3, GL_RGBA8, setup.width, setup.height);
    const GLuint framebuffer = NewFramebuffer(texture);
    const GLuint showLevel = UseFragmentShader(R"(
        uniform sampler2D source;
        out vec4 color;
        void main() { color = texelFetch(source, ivec2(10, 10), 2); })");
    const Rgba colors[] = {kRed, kGreen};
    for (int i : {0, 1}) {
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        DrawRect(kLeft, colors[i]);
        glGenerateMipmap(GL_TEXTURE_2D);
        // Drawn behind the mipmaps and not to be found in them. If their generation were put off
        // past this draw, the level would be blue.
        DrawRect(kLeft, kBlue);
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        glUseProgram(showLevel);
        // Round 0 fills the left half of the window and round 1 the right half, so each generation
        // of the mipmaps is still visible at the end.
        DrawQuad(i - 1.f, -1, i, 1);
    }
    for (int i : {0, 1}) EXPECT_TRUE(PixelsAre({100 * i, 0, 100, 150}, colors[i]));
}

TEST_P(ScenesTest, FeedbackIsWrittenAndCountedOnce) {
    // Vertex n lands at x = (n * 0.2 - 0.895 + 1) * 100 = 10.5 + 20 * n, the centre of a pixel, in
    // row 75. This lets the scene find each captured number as a point in the window too.
    const GLuint program = BuildProgram(R"(
        flat out int number;
        void main() {
            number = gl_VertexID;
            gl_Position = vec4(float(gl_VertexID) * 0.2 - 0.895, 0.005, 0, 1);
            gl_PointSize = 1.0;
        })",
                                        "out vec4 color; void main() { color = vec4(1); }");
    const char* name = "number";
    glTransformFeedbackVaryings(program, 1, &name, GL_INTERLEAVED_ATTRIBS);
    // The varyings only take effect when a program is linked, so it is linked again after they are
    // named.
    glLinkProgram(program);
    // Ten places for nine points. The last 99 shows whether anything was written past the end.
    NewIndexedBuffer(GL_TRANSFORM_FEEDBACK_BUFFER, 0, std::vector<GLuint>(10, 99));
    Clear(kBlack);
    glUseProgram(program);
    const GLuint generated = BeginNewQuery(GL_PRIMITIVES_GENERATED);
    const GLuint written = BeginNewQuery(GL_TRANSFORM_FEEDBACK_PRIMITIVES_WRITTEN);
    glBeginTransformFeedback(GL_POINTS);
    glDrawArrays(GL_POINTS, 0, 2);
    glDrawArrays(GL_POINTS, 7, 2);
    glFlush();
    glDrawArrays(GL_POINTS, 4, 1);
    glPauseTransformFeedback();
    NewTarget();
    // Feedback is paused, so these three points are generated but not written: 12 primitives
    // against 9.
    glDrawArrays(GL_POINTS, 0, 3);
    glResumeTransformFeedback();
    glDrawArrays(GL_POINTS, 5, 2);
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    glDrawArrays(GL_POINTS, 2, 2);
    glEndTransformFeedback();
    glEndQuery(GL_TRANSFORM_FEEDBACK_PRIMITIVES_WRITTEN);
    glEndQuery(GL_PRIMITIVES_GENERATED);
    // The numbers stand in the order of the draws, not of the framebuffers or bins. A draw that is
    // replayed in several bins may append its vertices only once.
    EXPECT_EQ(ReadBuffer<GLuint>(GL_TRANSFORM_FEEDBACK_BUFFER, 10),
              (std::vector<GLuint>{0, 1, 7, 8, 4, 5, 6, 2, 3, 99}));
    EXPECT_EQ(QueryResult(written), 9u);
    EXPECT_EQ(QueryResult(generated), 12u);
    // Points 5 and 6 were drawn to the other target and must be missing here. The other seven
    // belong to the window.
    for (int point = 0; point < 9; ++point)
        EXPECT_EQ(ReadPixel(10 + 20 * point, 75), point == 5 || point == 6 ? kBlack : kWhite) << point;
}

// The object counts on, whatever order the framebuffers are rendered in.
TEST_P(ScenesTest, FeedbackGoesOnAfterAReturnToAnEarlierFramebuffer) {
    const GLuint program =
        BuildProgram("flat out int number; void main() { number = gl_VertexID; gl_Position = vec4(9); }",
                     "void main() {}");
    const char* name = "number";
    glTransformFeedbackVaryings(program, 1, &name, GL_INTERLEAVED_ATTRIBS);
    glLinkProgram(program);
    // Each call takes a new buffer and starts at its beginning. Within a call every vertex is a
    // draw of its own, so each draw must go on where the one before it has stopped.
    const auto capture = [&](std::initializer_list<int> vertices) {
        NewIndexedBuffer(GL_TRANSFORM_FEEDBACK_BUFFER, 0, std::vector<GLuint>(5, 99));
        glUseProgram(program);
        glBeginTransformFeedback(GL_POINTS);
        for (int vertex : vertices) glDrawArrays(GL_POINTS, vertex, 1);
        glEndTransformFeedback();
    };
    Clear(kBlue);
    DrawRect(kLeft, kRed);
    NewTarget();
    Clear(kBlue);
    capture({7, 8});
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    // The window already has draws from before the first capture. Even if these are added to them
    // and rendered first, this capture has to begin at place 0 and fill four places.
    capture({1, 2, 3, 4});
    EXPECT_EQ(ReadBuffer<GLuint>(GL_TRANSFORM_FEEDBACK_BUFFER, 5), (std::vector<GLuint>{1, 2, 3, 4, 99}));
}

// What one framebuffer has invalidated, another one may define.
TEST_P(ScenesTest, AnInvalidatedImageIsDefinedThroughAnotherFramebuffer) {
    const GLuint source = NewFramebuffer(NewTexture(200, 150));
    Clear(kBlue);
    // Round 0 has nothing in between, 1 a timestamp and 2 a flush after the return to the first
    // framebuffer, and 3 a flush ahead of the invalidation.
    for (int between = 0; between < 4; ++between) {
        const GLuint first = NewFramebuffer(NewTexture(200, 150));
        const GLuint stencil = Attach(GL_DEPTH_STENCIL_ATTACHMENT, GL_DEPTH24_STENCIL8, 200, 150);
        glClearStencil(0);
        glClear(GL_COLOR_BUFFER_BIT | GL_STENCIL_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        DrawRect(kLeft, kRed);
        if (between == 3) glFlush();
        const GLenum attachment = GL_DEPTH_STENCIL_ATTACHMENT;
        glInvalidateFramebuffer(GL_FRAMEBUFFER, 1, &attachment);

        NewFramebuffer(NewTexture(200, 150));
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, attachment, GL_RENDERBUFFER, stencil);
        // The first framebuffer has cleared the stencil to 0, so 5 can only come from here. If the
        // first one still took its attachment for undefined, the test for 5 below could reject the
        // green.
        glClearStencil(5);
        glClear(GL_STENCIL_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);

        glBindFramebuffer(GL_FRAMEBUFFER, first);
        if (between == 1) glQueryCounterEXT(Gen(glGenQueries), GL_TIMESTAMP_EXT);
        if (between == 2) glFlush();
        glBindFramebuffer(GL_READ_FRAMEBUFFER, source);
        // Covers the whole picture, the red of kLeft included, so that blue is expected everywhere
        // outside kRight.
        glBlitFramebuffer(0, 0, 200, 150, 0, 0, 200, 150, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        // PixelsAre has to read the first framebuffer, no longer the source of the blit.
        glBindFramebuffer(GL_READ_FRAMEBUFFER, first);
        glEnable(GL_STENCIL_TEST);
        glStencilFunc(GL_EQUAL, 5, 0xFF);
        DrawRect(kRight, kGreen);
        glDisable(GL_STENCIL_TEST);
        EXPECT_TRUE(PixelsAre(kRight, kGreen, kBlue)) << between;
    }
}

// The framebuffer that is bound during the copy isn't the only one to need the new contents.
TEST_P(ScenesTest, AnInvalidatedImageIsCopiedToBehindAnotherFramebuffer) {
    const std::vector<Rgba> blue(200 * 150, kBlue);
    const GLuint source = NewTexture(200, 150, blue.data());
    const GLuint texture = NewTarget();
    const GLint first = Integer(GL_FRAMEBUFFER_BINDING);
    const GLenum attachment = GL_COLOR_ATTACHMENT0;
    glInvalidateFramebuffer(GL_FRAMEBUFFER, 1, &attachment);
    // A second framebuffer on the same texture. It is bound during the copy, while the first is
    // the one that has invalidated the image.
    NewFramebuffer(texture);
    glCopyImageSubData(source, GL_TEXTURE_2D, 0, 0, 0, 0, texture, GL_TEXTURE_2D, 0, 0, 0, 0, 200, 150, 1);
    glQueryCounterEXT(Gen(glGenQueries), GL_TIMESTAMP_EXT);
    glBindFramebuffer(GL_FRAMEBUFFER, first);
    // Draws only a part, so the rest has to be loaded. The invalidation came before the copy and
    // mustn't keep the copy's blue from being loaded.
    DrawRect(kLeft, kRed);
    EXPECT_TRUE(PixelsAre(kLeft, kRed, kBlue));
}

// As particles do: the buffer that was just drawn from gets its next contents in the same pass.
TEST_P(ScenesTest, FeedbackComesAfterTheDrawsThatReadItsBuffer) {
    const GLuint update = BuildProgram(
        "flat out uint next; void main() { next = 0u; gl_Position = vec4(9); }", "void main() {}");
    const char* name = "next";
    glTransformFeedbackVaryings(update, 1, &name, GL_INTERLEAVED_ATTRIBS);
    glLinkProgram(update);
    // The shader shows b as green, so 1 gives green and 0 black. All four words are 1, while the
    // feedback writes a single 0.
    const GLuint buffer = NewIndexedBuffer(GL_UNIFORM_BUFFER, 0, {1, 1, 1, 1});
    UseFragmentShader("uniform B { uint b; }; out vec4 color; void main() { color = vec4(0, b, 0, 1); }");
    // An earlier bucket reads it as well.
    DrawQuad();
    NewTarget();
    Clear(kBlue);
    DrawQuad();

    glUseProgram(update);
    glBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, buffer);
    glEnable(GL_RASTERIZER_DISCARD);
    glBeginTransformFeedback(GL_POINTS);
    glDrawArrays(GL_POINTS, 0, 1);
    glEndTransformFeedback();
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
    // Just the first word is replaced. Together with the green picture this shows that the write
    // took place, but behind the draws.
    EXPECT_EQ(ReadBuffer<GLuint>(GL_TRANSFORM_FEEDBACK_BUFFER, 2), (std::vector<GLuint>{0, 1}));
}

// Only the last bin stores, and all of them read behind the barrier.
TEST_P(ScenesTest, ABarrierHoldsAcrossBins) {
    NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 0, {0});
    NewTarget();
    Clear(kBlue);
    UseFragmentShader("buffer B { uint b; }; void main() { b = 1u; }");
    // The quad starts at x = 190 and y = 142.5, in the far corner. Bins that are finished before
    // this one would still read 0 if each bin ran both draws before the next, and would come out
    // black.
    DrawQuad(0.9f, 0.9f, 1, 1);
    glMemoryBarrier(GL_SHADER_STORAGE_BARRIER_BIT);
    UseFragmentShader(
        "readonly buffer B { uint b; }; out vec4 color; void main() { color = vec4(0, b, 0, 1); }");
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
}

// The GPU may have worked for others at the start of a bucket.
TEST_P(ScenesTest, PatchesAreDrawnBehindADispatch) {
    NewTarget();
    const GLuint program = BuildColorProgram(Stages::Tessellation);
    Clear(kBlue);
    DrawRect(program, kLeft, kRed, 0, Stages::Tessellation);
    glFlush();
    Dispatch();
    // Uses the same program as the draw before the flush, but now in a new bucket with compute
    // work in front of it.
    DrawRect(program, kRight, kGreen, 0, Stages::Tessellation);
    EXPECT_TRUE(PixelsAre(kLeft, kRed));
    EXPECT_TRUE(PixelsAre(kRight, kGreen));
}

// The quad covers columns 100 to 199 and rows 0 to 74, so the count is 100 * 75 = 7500. Rendering
// a part of it twice changes no pixel, but makes the count too high.
TEST_P(ScenesTest, EachFragmentIsShadedOnce) {
    NewIndexedBuffer(GL_ATOMIC_COUNTER_BUFFER, 0, {0});
    Clear(kBlue);
    DrawRect(kLeft, kRed);
    UseFragmentShader(R"(
        layout(binding = 0) uniform atomic_uint fragments;
        out vec4 color;
        void main() { atomicCounterIncrement(fragments); color = vec4(1); })");
    DrawQuad(0, -1, 1, 0);
    glMemoryBarrier(GL_BUFFER_UPDATE_BARRIER_BIT);
    EXPECT_EQ(ReadBuffer<GLuint>(GL_ATOMIC_COUNTER_BUFFER, 1)[0], 100u * 75);
    EXPECT_TRUE(PixelsAre(kLeft, kRed));
    EXPECT_TRUE(PixelsAre({100, 75, 100, 75}, kBlue));
}

TEST_P(ScenesTest, ADispatchRunsOnceBetweenTheDrawsAroundIt) {
    // The first word counts the runs and the second adds up the reds that were seen. With 1, 10
    // and 100 the sum tells which pictures were read: had the second dispatch seen the first
    // picture, it would be 1 + 1 + 100 = 102 instead of 111.
    NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 0, {0, 0});
    NewTarget();
    const GLuint sum = BuildProgram({{GL_COMPUTE_SHADER, R"(
        layout(local_size_x = 1) in;
        uniform sampler2D source;
        layout(binding = 0) buffer Sums { uint runs, red; };
        void main() { runs += 1u; red += uint(texelFetch(source, ivec2(20, 30), 0).r * 255.0 + 0.5); })"}});
    const GLint target = Integer(GL_FRAMEBUFFER_BINDING);
    Clear(kBlue);
    for (uint8_t red : {1, 10, 100}) {
        glBindFramebuffer(GL_FRAMEBUFFER, target);
        DrawRect(kLeft, {red, 0, 0, 255});
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        // The window is cleared only once. Its green has to be kept over the later rounds, each of
        // which leaves it for the target and comes back.
        if (red == 1) Clear(kGreen);
        DrawRect(kRight, {red, 0, 0, 255});
        glUseProgram(sum);
        glDispatchCompute(1, 1, 1);
        glMemoryBarrier(GL_ALL_BARRIER_BITS);
    }
    EXPECT_EQ(ReadBuffer<GLuint>(GL_SHADER_STORAGE_BUFFER, 2), (std::vector<GLuint>{3, 111}));
    EXPECT_TRUE(PixelsAre(kRight, {100, 0, 0, 255}, kGreen));
}

TEST_P(ScenesTest, APreservedWindowKeepsItsPictureHoweverItIsTurned) {
    using enum windowtest::Transform;
    for (auto transform : {None, QuarterTurn, HalfTurn, ThreeQuarterTurn}) {
        SCOPED_TRACE(int(transform));
        setup.window = true;
        setup.transform = transform;
        Restart();
        ASSERT_TRUE(eglSurfaceAttrib(display, surface, EGL_SWAP_BEHAVIOR, EGL_BUFFER_PRESERVED));
        Clear(kBlue);
        // kLeft is put together over several frames: rows 20 to 49 here, 50 to 79 in the next, and
        // 80 to 119 by the scissored clear. Each frame must bring back all of the earlier ones, at
        // the right place for the transform.
        DrawRect({10, 20, 70, 30}, kRed);
        Swap();
        DrawRect({10, 50, 70, 30}, kRed);
        Swap();
        // A frame without any draws, which has to keep the picture as well.
        Swap();
        glEnable(GL_SCISSOR_TEST);
        glScissor(10, 80, 70, 40);
        Clear(kRed);
        Swap();
        EXPECT_TRUE(PresentedPixelsAre(kLeft, kRed, kBlue));
    }
}

// Three bytes a pixel, which GMEM doesn't have.
TEST_P(ScenesTest, APackedWindowKeepsItsPicture) {
    setup.window = true;
    setup.width = 208;  // on the grid of the resolve engine, which could load it otherwise
    setup.height = 152;
    for (int id : {37, 39}) {
        SCOPED_TRACE(id);
        setup.configId = id;
        Restart();
        Clear(kBlue);
        DrawRect(kLeft, kYellow);
        // Divides the picture in two, so that the green is drawn on what was stored and loaded
        // again in the packed format.
        glFlush();
        DrawRect(kRight, kGreen);
        EXPECT_TRUE(PixelsAre(kLeft, kYellow));
        EXPECT_TRUE(PixelsAre(kRight, kGreen));
        EXPECT_TRUE(PixelsAre({0, 0, 10, 152}, kBlue));
    }
}

TEST_P(ScenesTest, EachViewGoesToItsLayer) {
    constexpr int kViews = 2;
    GLuint textures[2];
    glGenTextures(2, textures);
    BindNewFramebuffer();
    for (int i : {0, 1}) {
        glBindTexture(GL_TEXTURE_2D_ARRAY, textures[i]);
        // Three layers for two views, which start at layer 1. A view that is written to the layer
        // of its own number would be found one layer too low.
        glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, i ? GL_DEPTH_COMPONENT24 : GL_RGBA8, setup.width, setup.height,
                       3);
        glFramebufferTextureMultiviewOVR(GL_FRAMEBUFFER, i ? GL_DEPTH_ATTACHMENT : GL_COLOR_ATTACHMENT0,
                                         textures[i], 0, 1, kViews);
    }
    const GLuint program =
        BuildProgram(R"(#version 300 es
        #extension GL_OVR_multiview : require
        layout(num_views = 2) in;
        uniform float shift;
        in vec4 position;
        void main() { gl_Position = position + vec4(shift * float(gl_ViewID_OVR), 0, 0, 0); })",
                     "#version 300 es\nuniform lowp vec4 color; out lowp vec4 o; void main() { o = color; }");
    glUseProgram(program);
    glClearColor(0, 0, 1, 1);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glEnable(GL_DEPTH_TEST);
    glUniform1f(glGetUniformLocation(program, "shift"), 1);
    glUniform4f(glGetUniformLocation(program, "color"), 1, 0, 0, 1);
    // Covers columns 0 to 99 in view 0. The shift of 1 in clip space moves it to columns 100 to
    // 199 in view 1, so the two views get different colour and depth.
    DrawQuad(-1, -1, 0, 0);
    glFlush();
    // Behind the first, as each view's own depth has it.
    glUniform1f(glGetUniformLocation(program, "shift"), 0);
    glUniform4f(glGetUniformLocation(program, "color"), 0, 1, 0, 1);
    // Covers the lower half in both views, at depth 0.75. It must fail where that view has its red
    // at 0.5, which takes the depth of the right layer to be loaded after the flush.
    DrawQuad(-1, -1, 1, 0, 0.5f);
    BindNewFramebuffer();
    for (int view = 0; view < kViews; ++view) {
        glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, textures[0], 0, 1 + view);
        EXPECT_TRUE(PixelsAre({100 * view, 0, 100, 75}, kRed)) << view;
        EXPECT_TRUE(PixelsAre({100 - 100 * view, 0, 100, 75}, kGreen)) << view;
        EXPECT_TRUE(PixelsAre({0, 75, 200, 75}, kBlue)) << view;
    }
}

TEST_P(ScenesTest, ADispatchRunsOnceBetweenTheDrawsOfAllViews) {
    NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 0, {0, 0});
    const GLuint layers = NewEmptyTexture(GL_TEXTURE_2D_ARRAY);
    glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, GL_RGBA8, setup.width, setup.height, 2);
    BindNewFramebuffer();
    glFramebufferTextureMultiviewOVR(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, layers, 0, 0, 2);
    const GLuint draw = BuildProgram(R"(#version 300 es
        #extension GL_OVR_multiview : require
        layout(num_views = 2) in;
        in vec4 position;
        void main() { gl_Position = position; })",
                                     "#version 300 es\nuniform lowp float red; out lowp vec4 o;"
                                     "void main() { o = vec4(red, 0, 0, 1); }");
    // Reads the layer of the second view, which must be complete before the dispatch. A dispatch
    // that is repeated for each view would make 4 runs instead of 2.
    const GLuint sum = BuildProgram({{GL_COMPUTE_SHADER, R"(
        layout(local_size_x = 1) in;
        uniform highp sampler2DArray views;
        layout(binding = 0) buffer Sums { uint runs, red; };
        void main() { runs += 1u; red += uint(texelFetch(views, ivec3(20, 30, 1), 0).r * 255.0 + 0.5); })"}});
    for (int red : {1, 10, 100}) {
        glUseProgram(draw);
        glUniform1f(glGetUniformLocation(draw, "red"), float(red) / 255);
        DrawQuad();
        // The last draw has no dispatch behind it. Its 100 may therefore not be in the sum, which
        // stays at 1 + 10.
        if (red == 100) break;
        glUseProgram(sum);
        glDispatchCompute(1, 1, 1);
        glMemoryBarrier(GL_ALL_BARRIER_BITS);
    }
    EXPECT_EQ(ReadBuffer<GLuint>(GL_SHADER_STORAGE_BUFFER, 2), (std::vector<GLuint>{2, 11}));
}

TEST_P(ScenesTest, ATiledRegionLeavesTheRestAlone) {
    for (bool toTexture : {false, true}) {
        SCOPED_TRACE(toTexture);
        if (toTexture) NewTarget();
        Clear(kBlue);
        // With a mask of 0 the region's old contents needn't be loaded, but everything outside it
        // must stay blue. The clear to red within it is limited to the region too.
        glStartTilingTOVN(kLeft.x, kLeft.y, kLeft.width, kLeft.height, 0);
        Clear(kRed);
        DrawRect({10, 20, 70, 50}, kGreen);
        glEndTilingTOVN(GL_COLOR_BUFFER_BIT0_TOVN);
        // This time the mask asks for the colours, since rows 20 to 69 were drawn in the region
        // before and have to last.
        glStartTilingTOVN(kLeft.x, kLeft.y, kLeft.width, kLeft.height, GL_COLOR_BUFFER_BIT0_TOVN);
        DrawRect({10, 70, 70, 50}, kGreen);
        glEndTilingTOVN(GL_COLOR_BUFFER_BIT0_TOVN);
        EXPECT_TRUE(PixelsAre(kLeft, kGreen, kBlue));
    }
}

TEST_P(ScenesTest, ATiledRegionKeepsWhatIsUploadedToIt) {
    const std::vector<Rgba> green(kLeft.width * 50, kGreen);
    const GLuint texture = NewTarget();
    Clear(kBlue);
    glStartTilingTOVN(kLeft.x, kLeft.y, kLeft.width, kLeft.height, 0);
    glBindTexture(GL_TEXTURE_2D, texture);
    // Fills rows 20 to 69 after the region has begun. The mask of 0 only gives up what was there
    // before, so the upload has to survive, and the draw below adds rows 70 to 119.
    glTexSubImage2D(GL_TEXTURE_2D, 0, kLeft.x, kLeft.y, kLeft.width, 50, GL_RGBA, GL_UNSIGNED_BYTE,
                    green.data());
    DrawRect({kLeft.x, kLeft.y + 50, kLeft.width, kLeft.height - 50}, kGreen);
    glEndTilingTOVN(GL_COLOR_BUFFER_BIT0_TOVN);
    EXPECT_TRUE(PixelsAre(kLeft, kGreen, kBlue));
}

// Nobody needs them behind it.
TEST_F(GlTest, ARegionGoesOnWithDepthAndColoursBehindACopy) {
    Restart({.window = true});
    const GLuint copy = NewTexture(64, 64);
    glEnable(GL_DEPTH_TEST);
    for (const bool isDamageRegion : {true, false}) {
        if (isDamageRegion) {
            EGLint age, whole[] = {0, 0, 64, 64};
            // The age has to be queried before the damage region may be set, in each frame anew.
            ASSERT_TRUE(eglQuerySurface(display, surface, EGL_BUFFER_AGE_KHR, &age));
            ASSERT_TRUE(eglSetDamageRegionKHR(display, surface, whole, 1));
        } else {
            glStartTilingTOVN(0, 0, 64, 64, 0);
        }
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        DrawRect({0, 0, 32, 64}, kRed, -0.5f);
        // The copy needs the colours in memory in the middle of the region. The green behind it is
        // farther away than the red, so it stays out of the left half only if the depth is kept as
        // well.
        glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 0, 0, 64, 64);
        DrawRect(Whole(), kGreen);
        glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 0, 0, 64, 64);
        if (!isDamageRegion) glEndTilingTOVN(0);
        Swap();
        // The tiled region ends with a mask of 0, which gives up the window's colours. Only the
        // copy can be checked then.
        if (isDamageRegion) {
            EXPECT_TRUE(PresentedPixelsAre({0, 0, 32, 64}, kRed, kGreen));
        }
        NewFramebuffer(copy);
        EXPECT_TRUE(PixelsAre({0, 0, 32, 64}, kRed, kGreen)) << isDamageRegion;
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
    }
}

// Only the window's frame ends there, and with it the damage region.
TEST_F(GlTest, ALayersRegionGoesOnBehindASwap) {
    Restart({.window = true});
    NewFramebuffer(NewTexture(64, 64));
    Attach(GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT24, 64, 64);
    glEnable(GL_DEPTH_TEST);
    for (const bool isWindowDamaged : {true, false}) {
        EGLint age, whole[] = {0, 0, 64, 64};
        ASSERT_TRUE(eglQuerySurface(display, surface, EGL_BUFFER_AGE_KHR, &age));
        // The bool is the number of rectangles, so the second round sets a damage region with
        // none.
        ASSERT_TRUE(eglSetDamageRegionKHR(display, surface, whole, isWindowDamaged));
        glStartTilingTOVN(0, 0, 64, 64, 0);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        DrawRect({0, 0, 32, 64}, kRed, -0.5f);
        // Swaps the window while the framebuffer of the texture is bound and its region is open.
        // Its red and its depth must still be there for the green, which is farther away.
        Swap();
        DrawRect(Whole(), kGreen);
        glEndTilingTOVN(GL_COLOR_BUFFER_BIT0_TOVN);
        EXPECT_TRUE(PixelsAre({0, 0, 32, 64}, kRed, kGreen)) << isWindowDamaged;
    }
}

// And the picture of a pbuffer doesn't end at all.
TEST_F(GlTest, APbuffersRegionKeepsWhatWasDrawnBeforeASwap) {
    glStartTilingTOVN(0, 0, 64, 64, 0);
    Clear(kGreen);
    Swap();
    // Covers only the left half, so the right half shows whether the green from before the swap
    // was kept.
    DrawRect({0, 0, 32, 64}, kRed);
    glEndTilingTOVN(GL_COLOR_BUFFER_BIT0_TOVN);
    EXPECT_TRUE(PixelsAre({0, 0, 32, 64}, kRed, kGreen));
}

// The clear of the tile may have been widened to the resolve engine's grid.
TEST_P(ScenesTest, ABlitIntoATiledRegionLeavesTheRestAlone) {
    NewFramebuffer(NewTexture(1, 1, &kGreen));
    const GLint source = Integer(GL_FRAMEBUFFER_BINDING);
    NewTarget();
    glBindFramebuffer(GL_READ_FRAMEBUFFER, source);
    Clear(kBlue);
    glStartTilingTOVN(kLeft.x, kLeft.y, kLeft.width, kLeft.height, 0);
    Clear(kGreen);
    // The target, pixels (20, 30) to (39, 49), lies within kLeft and is green already, as is the
    // rectangle below. A wrong pixel can thus only come from lost contents or from a clear that
    // reached beyond the region.
    glBlitFramebuffer(0, 0, 1, 1, 20, 30, 40, 50, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    DrawRect({50, 60, 10, 10}, kGreen);
    glEndTilingTOVN(GL_COLOR_BUFFER_BIT0_TOVN);
    // PixelsAre reads what is bound for reading, which is still the 1 x 1 source.
    glBindFramebuffer(GL_READ_FRAMEBUFFER, Integer(GL_DRAW_FRAMEBUFFER_BINDING));
    EXPECT_TRUE(PixelsAre(kLeft, kGreen, kBlue));
}

// Far from the focal point bins may be rendered smaller, and are enlarged by their stores.
TEST_P(ScenesTest, AFoveatedPictureIsCompleteAndSharpInItsFocus) {
    const GLuint texture = NewTarget();
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_FOVEATED_FEATURE_BITS_TOVN,
                    GL_FOVEATION_ENABLE_BIT_TOVN | GL_FOVEATION_SCALED_BIN_METHOD_BIT_TOVN);
    // The focal point at -0.9 is pixel (10, 7.5), right beside the single white pixel, which
    // therefore has to stay exact.
    glTextureFoveationParametersTOVN(texture, 0, 0, -0.9f, -0.9f, 4, 4, 1);
    Clear(kBlue);
    DrawRect({11, 7, 1, 1}, kWhite);
    DrawRect({96, 48, 80, 80}, kRed);
    // The areas checked for red and blue keep 4 pixels away from the edges of the red rectangle,
    // since an enlarged bin may blur them: red from 100 instead of 96, and blue from 180 instead
    // of 176.
    EXPECT_TRUE(PixelsAre({11, 7, 1, 1}, kWhite));
    EXPECT_TRUE(PixelsAre({12, 0, 80, 150}, kBlue));
    EXPECT_TRUE(PixelsAre({100, 52, 72, 72}, kRed));
    EXPECT_TRUE(PixelsAre({180, 0, 20, 150}, kBlue));
}

// The TEST_P scenes run only through this line, each named after its way. The TEST_F scenes use
// GlTest directly and run once.
INSTANTIATE_FOR_WAYS(ScenesTest, AllWays());

}  // namespace
