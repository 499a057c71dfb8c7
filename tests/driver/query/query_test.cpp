/*
 * Runs queries of occlusion, primitives, transform feedback and time, and checks each result
 * against the draws between its begin and its end. The first tests repeat their draws for each
 * entry of Interruptions(), in each way of QueryModes(), so a result has to survive a flush, a
 * clear, a swap or a dispatch halfway through. The later ones mostly restart the context with
 * short streams, small pools or special settings, or make allocations fail, which moves the point
 * where the driver flushes by itself. A restart ends the old context, so a test creates its GL
 * objects after it.
 */
#include <chrono>
#include <functional>

#include "tests/harness/renderways.h"

// Queries count the same however their frame is cut into buckets, bins and submissions.

namespace {

// GL_QUERY_RESULT waits for the GPU, so no test has to poll first. The start value of all ones
// stays if the call writes nothing, and such a call can't pass for a small count like 0, 1 or 6.
GLuint64 Result(GLuint query) {
    GLuint64 result = ~0ull;
    glGetQueryObjectui64vEXT(query, GL_QUERY_RESULT, &result);
    return result;
}

// GL writes 0 or 1 here. The 7 would read as true if nothing were written, so a check that expects
// false notices a call that failed.
bool IsAvailable(GLuint query) {
    GLuint available = 7;
    glGetQueryObjectuiv(query, GL_QUERY_RESULT_AVAILABLE, &available);
    return available;
}

// In each render mode, on a surface of several bins.
class QueryModeTest : public RenderWayTest {
protected:
    // What ends a bucket or pauses the queries, without drawing anything that they count.
    std::vector<std::function<void()>> Interruptions() {
        // The lambdas below run long after this method has returned, so they capture these names
        // by value. Both objects live as long as the context does.
        const GLuint texture = NewTexture(32, 32), other = NewFramebuffer(texture);
        // The tests draw to the window's surface, whatever the creation of the framebuffer left
        // bound.
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        const GLuint dispatch =
            BuildProgram({{GL_COMPUTE_SHADER, "layout(local_size_x = 1) in; void main() {}"}});
        // The first entry does nothing and gives the plain result to compare with. Its index is 0
        // in the messages of the tests, and the others count up in the order of this list, so a
        // new entry belongs at the end.
        return {
            [] {},
            [] { glFlush(); },
            [] { Clear(kBlue); },
            [] { ReadPixel(0, 0); },
            [] { glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 0, 0, 32, 32); },
            [=] {
                glBindFramebuffer(GL_FRAMEBUFFER, other);
                Clear(kRed);
                glBindFramebuffer(GL_FRAMEBUFFER, 0);
            },
            [=] {
                // Only the draw binding changes. The window's surface stays bound for reading, so
                // the blit needs what has been drawn there so far, and scales 64 x 64 pixels down
                // to 32 x 32.
                glBindFramebuffer(GL_DRAW_FRAMEBUFFER, other);
                glBlitFramebuffer(0, 0, 64, 64, 0, 0, 32, 32, GL_COLOR_BUFFER_BIT, GL_LINEAR);
                glBindFramebuffer(GL_FRAMEBUFFER, 0);
            },
            [this] { Swap(); },
            [=] {
                // A test may have a program of its own in use, and its second half has to draw
                // with the same one.
                const GLint program = Integer(GL_CURRENT_PROGRAM);
                const bool hasFeedback = Integer(GL_TRANSFORM_FEEDBACK_ACTIVE);
                // GL refuses to change the program while transform feedback is active and not
                // paused.
                if (hasFeedback) glPauseTransformFeedback();
                glUseProgram(dispatch);
                glDispatchCompute(1, 1, 1);
                // The old program has to be back before feedback resumes, because resuming with
                // another program is an error.
                glUseProgram(program);
                if (hasFeedback) glResumeTransformFeedback();
            },
        };
    }
    // In the last bin.
    void DrawVisible() { DrawRect({190, 140, 4, 4}, kGreen); }
    // Lies to the right of the surface, so no sample passes. Its two triangles are still counted
    // as primitives, since that count is taken before clipping.
    void DrawHidden() { DrawRect({500, 0, 4, 4}, kGreen); }
};
// Gives each render mode twice, first plain and then with preemption. The loop runs over a second
// list from RenderModes(), because push_back on the list being walked would invalidate its
// iterators.
std::vector<RenderWay> QueryModes() {
    std::vector<RenderWay> ways = RenderModes();
    for (RenderWay way : RenderModes()) {
        way.name += "Preempted";
        way.settings["csPreemptionLevel"] = 2;  // at each dispatch
        way.preempted = true;
        ways.push_back(way);
    }
    return ways;
}
INSTANTIATE_FOR_WAYS(QueryModeTest, QueryModes());

// The visible draws before the begin and after the end would turn a 0 into a 1 if they leaked into
// the query. At most one draw inside is visible, on one side of the interruption, so a result that
// is lost on either side shows up as 0.
TEST_P(QueryModeTest, OcclusionSeesOnlyTheDrawsInside) {
    const GLuint query = Gen(glGenQueries);
    int index = 0;
    for (const auto& interrupt : Interruptions()) {
        for (int visible : {0, 1, 2}) {  // none, the one before, the one after
            DrawVisible();
            glBeginQuery(visible == 1 ? GL_ANY_SAMPLES_PASSED_CONSERVATIVE : GL_ANY_SAMPLES_PASSED, query);
            // With visible == 1 this draw passes samples and the one behind the interruption
            // doesn't; with 2 it is the other way round. With 0 both are hidden and the result has
            // to be 0.
            visible == 1 ? DrawVisible() : DrawHidden();
            interrupt();
            visible == 2 ? DrawVisible() : DrawHidden();
            glEndQuery(visible == 1 ? GL_ANY_SAMPLES_PASSED_CONSERVATIVE : GL_ANY_SAMPLES_PASSED);
            DrawVisible();
            EXPECT_EQ(Result(query), visible != 0) << "interruption " << index << ", draw " << visible;
        }
        ++index;
    }
}

// Three rectangles of two triangles each lie inside, which makes 6. A count taken again in each
// bin, or one that included the rectangles outside or a clear drawn as a rectangle, would be
// higher.
TEST_P(QueryModeTest, PrimitivesAreCountedOnce) {
    const GLuint query = Gen(glGenQueries);
    int index = 0;
    for (const auto& interrupt : Interruptions()) {
        DrawVisible();
        glBeginQuery(GL_PRIMITIVES_GENERATED, query);
        DrawVisible();
        interrupt();
        DrawHidden();
        DrawVisible();
        glEndQuery(GL_PRIMITIVES_GENERATED);
        DrawVisible();
        EXPECT_EQ(Result(query), 6u) << "interruption " << index;
        ++index;
    }
}

TEST_P(QueryModeTest, FeedbackCountsWhatFitsItsBuffer) {
    const GLuint program = BuildProgram(kQuadVertexShader, "out vec4 o; void main() { o = vec4(1); }");
    const char* varying = "uv";
    // The choice of varyings takes effect only at the next link, hence the second one below.
    glTransformFeedbackVaryings(program, 1, &varying, GL_INTERLEAVED_ATTRIBS);
    glLinkProgram(program);
    glUseProgram(program);
    GLuint buffer = 0;
    glGenBuffers(1, &buffer);
    glBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, buffer);
    // Room for five points of two floats each, 40 bytes in all. The draws below send 2 + 4 = 6
    // points, so the last one is dropped and must not be counted.
    glBufferData(GL_TRANSFORM_FEEDBACK_BUFFER, 5 * 2 * sizeof(float), nullptr, GL_STREAM_READ);
    glVertexAttrib4f(0, 0, 0, 0, 1);

    const GLuint query = Gen(glGenQueries);
    int index = 0;
    for (const auto& interrupt : Interruptions()) {
        glBeginQuery(GL_TRANSFORM_FEEDBACK_PRIMITIVES_WRITTEN, query);
        glBeginTransformFeedback(GL_POINTS);
        glDrawArrays(GL_POINTS, 0, 2);
        // The write position has to survive this. If it went back to the start of the buffer, all
        // 4 points of the second draw would fit and the count would be 2 + 4 = 6 instead of 5.
        interrupt();
        glDrawArrays(GL_POINTS, 0, 4);
        glEndTransformFeedback();
        glEndQuery(GL_TRANSFORM_FEEDBACK_PRIMITIVES_WRITTEN);
        EXPECT_EQ(Result(query), 5u) << "interruption " << index;
        ++index;
    }
}

// Nests the elapsed time between two timestamps, so the three results can be checked against each
// other without knowing how long the GPU takes.
TEST_P(QueryModeTest, TimersAgreeWithEachOther) {
    const GLuint before = Gen(glGenQueries), elapsed = Gen(glGenQueries), after = Gen(glGenQueries);
    int index = 0;
    for (const auto& interrupt : Interruptions()) {
        SCOPED_TRACE(index++);
        // Nothing older may be left to do, or its time could fall into the span that starts here.
        glFinish();
        const auto start = std::chrono::steady_clock::now();
        // If this first value were kept, the later one would lie before `before`, and the
        // comparison of the sums below would fail.
        glQueryCounterEXT(after, GL_TIMESTAMP_EXT);  // is given up
        glQueryCounterEXT(before, GL_TIMESTAMP_EXT);
        glBeginQuery(GL_TIME_ELAPSED_EXT, elapsed);
        DrawVisible();
        interrupt();
        DrawVisible();
        glEndQuery(GL_TIME_ELAPSED_EXT);
        glQueryCounterEXT(after, GL_TIMESTAMP_EXT);

        EXPECT_GT(Result(elapsed), 0u);
        EXPECT_GE(Result(after), Result(before) + Result(elapsed));
        // Both timestamps have been waited for above, so the CPU's clock is read after the GPU
        // took them. The span between them then has to fit into the CPU's span, which began before
        // the first command.
        EXPECT_LE(std::chrono::nanoseconds(Result(after) - Result(before)),
                  std::chrono::steady_clock::now() - start);
    }
}

using QueryTest = GlTest;

// The GPU stands still until Run(), so the test decides when the end of the query is passed.
TEST_F(QueryTest, AResultIsAvailableOnceTheGpuHasPassedTheEnd) {
    const GLuint query = Gen(glGenQueries);
    // glGenQueries only reserves the name. It becomes a query object with the first begin.
    EXPECT_FALSE(glIsQuery(query));
    pvntest::SetPace(pvntest::Pace::OnRequest);
    glBeginQuery(GL_ANY_SAMPLES_PASSED, query);
    EXPECT_TRUE(glIsQuery(query));
    DrawRect(Whole(), kRed);
    glEndQuery(GL_ANY_SAMPLES_PASSED);
    EXPECT_FALSE(IsAvailable(query));
    pvntest::Run();  // asking has submitted it
    EXPECT_TRUE(IsAvailable(query));
    EXPECT_EQ(Result(query), 1u);
}

// The first and the third draw go to the same framebuffer. If the driver joins them, the last
// timestamp must still be taken no earlier than the one that follows the draw in between.
TEST_F(QueryTest, ATimestampComesBehindTheWorkOfOtherFramebuffers) {
    const GLuint inOther = Gen(glGenQueries), last = Gen(glGenQueries),
                 other = NewFramebuffer(NewTexture(32, 32));
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    DrawRect(Whole(), kRed);
    glBindFramebuffer(GL_FRAMEBUFFER, other);
    DrawRect(Whole(), kRed);
    glQueryCounterEXT(inOther, GL_TIMESTAMP_EXT);
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    DrawRect(Whole(), kGreen);
    glQueryCounterEXT(last, GL_TIMESTAMP_EXT);
    EXPECT_GE(Result(last), Result(inOther));
}

// Draws only in rounds 50, 150 and 250, and reads in each round that is a multiple of 50, so the
// results alternate: 0 for round 0, 1 for round 50, 0 for round 100. The neighbours of a drawing
// round don't draw, so a value from the wrong use of the query would be noticed. The results in
// between are never read and are given up by the next begin.
TEST_F(QueryTest, AQueryServesLongerThanItsBufferOfSlots) {
    const GLuint query = Gen(glGenQueries);
    for (int i = 0; i < 300; ++i) {
        glBeginQuery(GL_ANY_SAMPLES_PASSED, query);
        if (i % 100 == 50) DrawRect({0, 0, 1, 1}, kRed);
        glEndQuery(GL_ANY_SAMPLES_PASSED);
        if (i % 50 == 0) {
            EXPECT_EQ(Result(query), i % 100 == 50) << i;
        }
    }
}

// As an occlusion culler or a profiler has them, which reads them some frames later.
TEST_F(QueryTest, ThousandsWaitToBeRead) {
    constexpr GLuint kCount = 3000;
    // With this setting the memory carries descriptions, by which the lambda below finds what
    // belongs to the query pools.
    Restart({.settings = {{"gpuMemDescriptions", 1}}});
    const auto memory = [] {
        uint64_t bytes = 0;
        for (const pvntest::MemoryInfo& each : pvntest::LiveMemory())
            bytes += each.text.starts_with("GLQueryMemPool") ? each.size : 0;
        return bytes;
    };
    for (GLenum target : {GL_ANY_SAMPLES_PASSED, GL_ANY_SAMPLES_PASSED_CONSERVATIVE, GL_PRIMITIVES_GENERATED,
                          GL_TRANSFORM_FEEDBACK_PRIMITIVES_WRITTEN, GL_TIME_ELAPSED_EXT, GL_TIMESTAMP_EXT}) {
        SCOPED_TRACE(testing::Message() << std::hex << target);
        const auto use = [&](GLuint query, bool draws) {
            // A timestamp has no begin, only the one command that records it.
            if (target != GL_TIMESTAMP_EXT) glBeginQuery(target, query);
            if (draws) DrawRect({0, 0, 1, 1}, kRed);
            target == GL_TIMESTAMP_EXT ? glQueryCounterEXT(query, target) : glEndQuery(target);
        };
        // These are deleted before their results can have been read. Their room has to become free
        // again, or it would add to the sum that is checked below, target after target.
        for (GLuint i = 0; i < kCount; ++i) {
            const GLuint query = Gen(glGenQueries);
            use(query, false);
            glDeleteQueries(1, &query);
        }
        std::vector<GLuint> queries(kCount);
        glGenQueries(kCount, queries.data());
        // Queries 7, 107, 207 and so on draw, 30 of the 3000.
        for (GLuint i = 0; i < kCount; ++i) use(queries[i], i % 100 == 7);
        // Measured while no result of this round has been read. 4 MiB for 3000 queries leaves less
        // than 1400 bytes for each, pools left from earlier targets included.
        EXPECT_LT(memory(), 4u << 20);
        // Only these targets tell a query with a draw from one without. Feedback isn't active
        // here, and times don't depend on a draw alone, so for the others it is enough that the
        // results arrive without an error.
        const bool counts = target == GL_ANY_SAMPLES_PASSED || target == GL_ANY_SAMPLES_PASSED_CONSERVATIVE ||
                            target == GL_PRIMITIVES_GENERATED;
        for (GLuint i = 0; i < kCount; ++i) {
            const GLuint64 result = Result(queries[i]);
            if (counts) {
                ASSERT_EQ(result != 0, i % 100 == 7) << i;
            }
        }
        glDeleteQueries(kCount, queries.data());
        ASSERT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    }
}

// Short memory makes the driver flush, which takes the recorded timestamp once more, behind the bins.
TEST_F(QueryTest, ATimestampIsTakenAgainWhileMemoryIsShort) {
    Restart({.settings = {{"queryPoolBufferDwords", 16}, {"forcedRenderMode", kBinning}}});
    const GLuint query = Gen(glGenQueries);
    const auto take = [&] {
        DrawRect(Whole(), kRed);
        glQueryCounterEXT(query, GL_TIMESTAMP_EXT);
    };
    take();
    EXPECT_GT(Result(query), 0u);  // what a flush needs is there now
    take();
    // From here on no allocation succeeds, while the timestamp taken just before is still waiting
    // in the stream.
    pvntest::SetLargestAllocation(0);
    glQueryCounterEXT(query, GL_TIMESTAMP_EXT);
    pvntest::SetLargestAllocation(~0u);
    EXPECT_GT(Result(query), 0u);
}

// The query can't go on behind the flush. Who empties the error flag gets to its end all the same.
TEST_F(QueryTest, ErrorsEndWhileThereIsNoMemory) {
    // The query has to be active across the flush, as only then does its result depend on memory
    // that can't be had.
    glBeginQuery(GL_ANY_SAMPLES_PASSED, Gen(glGenQueries));
    DrawRect(Whole(), kRed);
    pvntest::SetLargestAllocation(0);
    glFlush();
    EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
    // Reading the flag clears it. Code that calls glGetError until there is no error would never
    // finish if the lack of memory raised it again.
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    pvntest::SetLargestAllocation(~0u);
    glEndQuery(GL_ANY_SAMPLES_PASSED);
    EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY)) << "its result is lost";
}

TEST_F(QueryTest, ActiveQueriesSurviveTheirNamesAndEndWithTheContext) {
    for (GLenum target : {GL_ANY_SAMPLES_PASSED, GL_PRIMITIVES_GENERATED, GL_TIME_ELAPSED_EXT}) {
        const GLuint query = Gen(glGenQueries);
        glBeginQuery(target, query);
        // The name is free at once, but the object lives until the query ends. glEndQuery takes
        // only the target, so it can still end it.
        glDeleteQueries(1, &query);
        EXPECT_FALSE(glIsQuery(query));
        DrawRect(Whole(), kRed);
        EXPECT_GL_ERROR(glEndQuery(target), GL_NO_ERROR);
        // Left active on purpose. Each target has its own active query, so three of them are
        // running when the context goes.
        glBeginQuery(target, Gen(glGenQueries));
    }
    DrawRect(Whole(), kRed);
}

TEST_F(QueryTest, CommandsCheckTheirArguments) {
    // Stand for three states of a name: an active occlusion query, a finished timestamp, and one
    // that is only reserved. The refused commands below must not change any of them, as `fresh`
    // still has to count as no query object at the end.
    const GLuint active = Gen(glGenQueries), timer = Gen(glGenQueries), fresh = Gen(glGenQueries);
    glQueryCounterEXT(timer, GL_TIMESTAMP_EXT);
    glQueryCounterEXT(Gen(glGenQueries), GL_TIMESTAMP_EXT);
    glBeginQuery(GL_ANY_SAMPLES_PASSED, active);
    GLint value = 0;
    EXPECT_GL_ERROR(glGenQueries(-1, nullptr), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glBeginQuery(GL_TIMESTAMP_EXT, fresh), GL_INVALID_ENUM);
    EXPECT_GL_ERROR(glBeginQuery(GL_PRIMITIVES_GENERATED, 0), GL_INVALID_OPERATION, "is zero");
    EXPECT_GL_ERROR(glBeginQuery(GL_PRIMITIVES_GENERATED, active), GL_INVALID_OPERATION,
                    "already active query");
    EXPECT_GL_ERROR(glBeginQuery(GL_PRIMITIVES_GENERATED, timer), GL_INVALID_OPERATION,
                    "type does not match");
    EXPECT_GL_ERROR(glBeginQuery(GL_PRIMITIVES_GENERATED, 999), GL_INVALID_OPERATION,
                    "has not been generated");
    // Both occlusion targets share one active query, so this one can't begin beside the other.
    // Ending still needs the very target of the begin.
    EXPECT_GL_ERROR(glBeginQuery(GL_ANY_SAMPLES_PASSED_CONSERVATIVE, fresh), GL_INVALID_OPERATION);
    EXPECT_GL_ERROR(glEndQuery(GL_ANY_SAMPLES_PASSED_CONSERVATIVE), GL_INVALID_OPERATION, "is not active");
    EXPECT_GL_ERROR(glQueryCounterEXT(active, GL_TIMESTAMP_EXT), GL_INVALID_OPERATION);
    EXPECT_GL_ERROR(glGetQueryiv(GL_ANY_SAMPLES_PASSED, GL_QUERY_COUNTER_BITS_EXT, &value), GL_INVALID_ENUM);
    EXPECT_GL_ERROR(glGetQueryObjectivEXT(active, GL_QUERY_RESULT, &value), GL_INVALID_OPERATION,
                    "currently active");
    EXPECT_GL_ERROR(glGetQueryObjectivEXT(fresh, GL_QUERY_RESULT, &value), GL_INVALID_OPERATION,
                    "not the name");
    // Both arguments are wrong, and the enum is the one reported.
    EXPECT_GL_ERROR(glGetQueryObjectivEXT(0, 0x1234, &value), GL_INVALID_ENUM);

    glGetQueryiv(GL_ANY_SAMPLES_PASSED, GL_CURRENT_QUERY, &value);
    EXPECT_EQ(GLuint(value), active);
    glGetQueryivEXT(GL_TIME_ELAPSED_EXT, GL_QUERY_COUNTER_BITS_EXT, &value);
    EXPECT_EQ(value, 40);
}

// The draw passes samples, yet the result is 0, and it is there without any wait or flush.
TEST_F(QueryTest, DisabledQueriesReadZeroAtOnce) {
    Restart({.settings = {{"disableQueries", 1}}});
    const GLuint query = Gen(glGenQueries);
    glBeginQuery(GL_ANY_SAMPLES_PASSED, query);
    DrawRect(Whole(), kRed);
    glEndQuery(GL_ANY_SAMPLES_PASSED);
    EXPECT_TRUE(IsAvailable(query));
    EXPECT_EQ(Result(query), 0u);
}

// The commands that end the query may be those that a full stream has no room for.
TEST_F(QueryTest, FeedbackIsCountedOnceInStreamsOfAnyLength) {
    // Twenty lengths from 240 to 297 dwords, so that the stream fills up at a different command
    // each time.
    for (int dwords = 240; dwords < 300; dwords += 3) {
        Restart({.settings = {{"renderStreamChunkDwords", dwords},
                              {"renderStreamMaxChunks", 3},
                              {"vizStreamChunkDwords", dwords},
                              {"vizStreamMaxChunks", 3}}});
        const GLuint program =
            BuildProgram("void main() { gl_Position = vec4(0, 0, 0, 1); }", "void main() {}");
        const char* name = "gl_Position";
        glTransformFeedbackVaryings(program, 1, &name, GL_INTERLEAVED_ATTRIBS);
        glLinkProgram(program);
        glUseProgram(program);
        // 12 triangles of three vec4 need 12 * 3 * 16 = 576 bytes and the buffer has 800, so the
        // count isn't limited by its size.
        NewIndexedBuffer(GL_TRANSFORM_FEEDBACK_BUFFER, 0, std::vector<GLuint>(200));
        const GLuint query = BeginNewQuery(GL_TRANSFORM_FEEDBACK_PRIMITIVES_WRITTEN);
        glBeginTransformFeedback(GL_TRIANGLES);
        for (int i = 0; i < 12; ++i) glDrawArrays(GL_TRIANGLES, 0, 3);
        glEndTransformFeedback();
        glEndQuery(GL_TRANSFORM_FEEDBACK_PRIMITIVES_WRITTEN);
        EXPECT_EQ(QueryResult(query), 12u) << dwords;
    }
}

TEST_F(QueryTest, PrimitivesAreCountedOnceInStreamsOfAnyLength) {
    Restart({.settings = {{"renderStreamChunkDwords", 220}, {"renderStreamMaxChunks", 2}}});
    for (int before = 0; before < 30; ++before) {
        for (int i = 0; i < before; ++i) {
            // The width alternates between 30 and 31, so each draw brings a new viewport into the
            // stream and `before` decides how full it is when the query begins.
            glViewport(0, 0, 30 + i % 2, 30);
            DrawRect({0, 0, 1, 1}, kRed);
        }
        const GLuint query = BeginNewQuery(GL_PRIMITIVES_GENERATED);
        DrawRect({0, 0, 1, 1}, kRed);
        glEndQuery(GL_PRIMITIVES_GENERATED);
        EXPECT_EQ(QueryResult(query), 2u) << before;
    }
}

// The query pauses for each image.
TEST_F(QueryTest, AClearReachesAllImagesInStreamsOfAnyLength) {
    Restart({.settings = {{"forcedRenderMode", kHwVizBinning},
                          {"renderStreamChunkDwords", 200},
                          {"renderStreamMaxChunks", 3},
                          {"gmemSize", 104},
                          {"ccuUnitCount", 1},
                          {"ccuCacheUnitSize", 8192}}});
    NewFramebuffer(NewTexture(200, 200));
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT1, GL_TEXTURE_2D, NewTexture(200, 200), 0);
    const GLenum buffers[] = {GL_COLOR_ATTACHMENT0, GL_COLOR_ATTACHMENT1};
    glDrawBuffers(2, buffers);
    glScissor(20, 20, 160, 160);
    for (int before = 0; before < 20; ++before) {
        Clear(kRed);
        // Empties the stream, so that only the draws below decide where the clear falls in it.
        glFinish();
        for (int i = 0; i < before; ++i) DrawRect({0, 0, 1, 1}, kBlue);
        // Limits the clear inside the query to the scissor rectangle set above, while the red one
        // covers the whole images.
        glEnable(GL_SCISSOR_TEST);
        BeginNewQuery(GL_ANY_SAMPLES_PASSED);
        Clear(kGreen);
        glEndQuery(GL_ANY_SAMPLES_PASSED);
        glDisable(GL_SCISSOR_TEST);
        EXPECT_TRUE(PixelsAre({20, 20, 160, 160}, kGreen)) << before;
    }
}

// The clear covers the whole draw, but the draw can't be dropped, as the query has to see its
// samples. The green has to land on top of it.
TEST_F(QueryTest, TheCpuClearsBehindDrawsThatAreCounted) {
    Restart({.settings = {{"preferSwBltFlags", 3}}});
    const GLuint query = BeginNewQuery(GL_ANY_SAMPLES_PASSED);
    DrawRect(Whole(), kRed);
    Clear(kGreen);
    glEndQuery(GL_ANY_SAMPLES_PASSED);
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
    EXPECT_EQ(QueryResult(query), 1u);
}

// They never flush in the middle.
TEST_F(QueryTest, QueriesWithoutDrawsTakeNoMoreMemoryThanTheirStreams) {
    Restart({.settings = {{"renderStreamChunkDwords", 1024}, {"renderStreamMaxChunks", 4}}});
    const GLuint query = Gen(glGenQueries);
    glFinish();
    // Forgets the submissions so far. The loop asks for no flush, so those counted afterwards are
    // the driver's own, made because the stream was full.
    pvntest::TakeTraffic();
    for (int i = 0; i < 100; ++i) {
        glBeginQuery(GL_PRIMITIVES_GENERATED, query);
        glEndQuery(GL_PRIMITIVES_GENERATED);
    }
    EXPECT_GT(pvntest::TakeTraffic().submissions, 0u);
}

// The stream fills up in the midst of the clears.
TEST_F(QueryTest, ClearsAreNotCountedInStreamsOfAnyLength) {
    for (int dwords = 200; dwords < 260; dwords += 12) {
        Restart({.width = 200,
                 .height = 150,
                 .settings = {{"renderStreamChunkDwords", dwords},
                              {"renderStreamMaxChunks", 6},
                              {"gmemSize", 104},
                              {"ccuUnitCount", 1},
                              {"ccuCacheUnitSize", 8192}}});
        // Covers the places that are cleared later, and so does the rectangle behind the query.
        // Either would make the result 1 if it were counted.
        DrawRect({0, 0, 200, 4}, kGreen);
        for (int i = 0; i < 8; i += 2) {
            const GLuint query = BeginNewQuery(GL_ANY_SAMPLES_PASSED);
            glEnable(GL_SCISSOR_TEST);
            // One, three, five and then seven clears, each moved by a pixel, so that they don't
            // become one and the stream fills up at different places.
            for (int x = 0; x <= i; ++x) {
                glScissor(x, 0, 4, 4);
                glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
            }
            glDisable(GL_SCISSOR_TEST);
            glEndQuery(GL_ANY_SAMPLES_PASSED);
            DrawRect({0, 0, 200, 4}, kGreen);
            EXPECT_EQ(QueryResult(query), 0u) << dwords << " " << i;
        }
    }
}

}  // namespace
