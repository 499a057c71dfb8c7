/*
 * Exercises the path from vertex attributes to the vertex shader by adding two float inputs and
 * recording the sum through transform feedback. The fixture builds that program in SetUp, and
 * Capture wraps a callable that issues draws, so a test lists its draws in order and compares the
 * recorded floats with the expected sums. Tests that need no captured values check GL errors or
 * queried state on the same program instead. A test that calls Restart has to call
 * UseCapturingProgram again before it draws. The draws in one capture share a buffer and append to
 * it, so a draw that records nothing shifts later results forward instead of leaving a gap.
 */
#include <cstring>
#include <functional>

#include "tests/harness/gltest.h"

namespace {

// Transform feedback shows what the vertex shader was given.
class VertexTest : public GlTest {
protected:
    using Values = std::vector<float>;

    void SetUp() override {
        // The base class goes first because building the program needs a current GL context.
        GlTest::SetUp();
        UseCapturingProgram();
    }

    void UseCapturingProgram() {
        program = glCreateProgram();
        glAttachShader(program, CompileShader(GL_VERTEX_SHADER, R"(
            layout(location = 0) in float a; layout(location = 1) in float b; out float sum;
            void main() { sum = a + b; gl_Position = vec4(0, 0, 0, 1); gl_PointSize = 1.0; })"));
        // The fragment shader has nothing to do, but an ES program with a vertex shader doesn't
        // link without one.
        glAttachShader(program, CompileShader(GL_FRAGMENT_SHADER, "void main() {}"));
        const char* name = "sum";
        // Varyings take effect at the next link, so this has to stay ahead of glLinkProgram. With
        // a single float varying, a captured point takes 4 bytes.
        glTransformFeedbackVaryings(program, 1, &name, GL_INTERLEAVED_ATTRIBS);
        glLinkProgram(program);
        glUseProgram(program);
    }

    // The first `count` values that the draws capture; -1 where they write none.
    template <class Draws>
    static Values Capture(size_t count, const Draws& draws) {
        // The buffer has to be bound before feedback begins, because the binding can't change
        // while feedback is active. glBindBufferBase also sets the general binding of the target,
        // which is the one that ReadBuffer is given. Asking for one value more than the draws
        // should write leaves a -1 at the end, which proves that nothing extra was captured.
        glBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0,
                         NewBuffer(GL_TRANSFORM_FEEDBACK_BUFFER, Values(count, -1)));
        glBeginTransformFeedback(GL_POINTS);
        draws();
        glEndTransformFeedback();
        return ReadBuffer<float>(GL_TRANSFORM_FEEDBACK_BUFFER, count);
    }

    // Kept so that a test can switch back to the capturing program or try to link it again.
    GLuint program = 0;
};

TEST_F(VertexTest, ClientArraysAreCopiedForEachDraw) {
    Values numbers = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11};
    const GLubyte hundreds[] = {100, 200};
    glVertexAttribPointer(0, 1, GL_FLOAT, GL_FALSE, 0, numbers.data());
    glVertexAttribPointer(1, 1, GL_UNSIGNED_BYTE, GL_FALSE, 0, hundreds);
    // With a divisor of 2 the second array advances after two instances, so instances 0 and 1 get
    // 100 and instance 2 gets 200. Draws without instancing count as instance 0 and get 100.
    glVertexAttribDivisor(1, 2);
    glEnableVertexAttribArray(0);
    glEnableVertexAttribArray(1);
    glEnable(GL_PRIMITIVE_RESTART_FIXED_INDEX);
    const GLushort indices[] = {0xFFFF, 9, 5};
    EXPECT_EQ(Capture(8,
                      [&] {
                          // Starts at vertex 3 with one vertex and three instances: 3 + 100, 3 +
                          // 100, 3 + 200.
                          glDrawArraysInstanced(GL_POINTS, 3, 1, 3);
                          // Changes client memory right after a draw that used it. The earlier
                          // results must still show 3, while the next draw sees 33 and captures
                          // 133.
                          numbers[3] = 33;
                          glDrawArrays(GL_POINTS, 3, 1);
                          // The restart index is recognised before the base vertex is added, so
                          // 0xFFFF yields no point. The others become 9 + 2 = 11 and 5 + 2 = 7,
                          // which capture 111 and 107.
                          glDrawElementsBaseVertex(GL_POINTS, 3, GL_UNSIGNED_SHORT, indices, 2);
                          // Once an element buffer is bound, the indices argument is a byte offset
                          // into it and no longer a client pointer. Offset 4 selects the third
                          // index, 5, and the negative base vertex turns it into vertex 1, hence
                          // 101.
                          NewBuffer(GL_ELEMENT_ARRAY_BUFFER, sizeof indices, indices);
                          glDrawElementsBaseVertex(GL_POINTS, 1, GL_UNSIGNED_SHORT,
                                                   reinterpret_cast<void*>(4), -4);
                      }),
              (Values{103, 103, 203, 133, 111, 107, 101, -1}));
}

TEST_F(VertexTest, EveryDrawKeepsItsCurrentValue) {
    // When their buffer is full, it is waited for or renamed.
    for (bool renames : {false, true}) {
        // The small buffer makes 150 draws with changing values run into its end, and the flag
        // selects which of the two ways out is tested.
        Restart({.settings = {{"genericAttribBufferSize", 1024}, {"genericAttribResourceFlag", renames}}});
        UseCapturingProgram();
        Values expected;
        // Set once and never touched again in the loop, so the 0.5 in the last sum shows that an
        // unchanged value survives the change of buffer space.
        glVertexAttrib1f(1, 0.5f);
        const Values captured = Capture(150, [&] {
            for (int i = 0; i < 150; ++i) {
                // The second component has no counterpart in the float input and must not leak
                // into the sum.
                glVertexAttrib2f(0, float(i), 7);
                glDrawArrays(GL_POINTS, 0, 1);
                expected.push_back(float(i) + 0.5f);
            }
        });
        EXPECT_EQ(captured, expected) << renames;
    }
}

TEST_F(VertexTest, BindingsFollowTheirBuffers) {
    const Values first = {1, 2, 3, 4}, second = {10, 20, 30, 40};
    const GLuint vertexArray = Gen(glGenVertexArrays);
    glBindVertexArray(vertexArray);
    const GLuint buffers[] = {NewBuffer(GL_ARRAY_BUFFER, 16, first.data()),
                              NewBuffer(GL_ARRAY_BUFFER, 16, second.data())};
    // The relative offset of 4 bytes belongs to the attribute and is added to whatever the binding
    // supplies. Attribute 0 reads from binding 5, so swapping the buffer there needs no new format
    // call.
    glVertexAttribFormat(0, 1, GL_FLOAT, GL_FALSE, 4);
    glVertexAttribBinding(0, 5);
    glEnableVertexAttribArray(0);
    // The current value is context state, not vertex array state. It shows up as 77 whenever
    // attribute 0 has no array to read, even after the vertex array is gone.
    glVertexAttrib1f(0, 77);
    EXPECT_EQ(Capture(7,
                      [&] {
                          // With a stride of 8 and the relative offset of 4, vertices 0 and 1 read
                          // bytes 4 and 12, which hold 2 and 4.
                          glBindVertexBuffer(5, buffers[0], 0, 8);
                          glDrawArrays(GL_POINTS, 0, 2);
                          // With a stride of 4, vertices 1 and 2 read bytes 8 and 12 of the second
                          // buffer: 30 and 40.
                          glBindVertexBuffer(5, buffers[1], 0, 4);
                          glDrawArrays(GL_POINTS, 1, 2);
                          // Deleting a buffer detaches it from the vertex array that is bound, so
                          // the enabled attribute falls back to 77.
                          glDeleteBuffers(1, buffers + 1);
                          glDrawArrays(GL_POINTS, 0, 1);
                          glBindVertexBuffer(5, buffers[0], 0, 4);
                          glDrawArrays(GL_POINTS, 0, 1);
                          // Deleting the bound vertex array brings back the default one, where
                          // attribute 0 isn't enabled. The draw again takes the current value.
                          glDeleteVertexArrays(1, &vertexArray);
                          glDrawArrays(GL_POINTS, 0, 1);
                      }),
              (Values{2, 4, 30, 40, 77, 2, 77}));
}

TEST_F(VertexTest, ADrawThatWouldReadNowhereIsSkipped) {
    const Values numbers = {5};
    const GLubyte index = 0;
    glEnableVertexAttribArray(0);
    EXPECT_EQ(Capture(2,
                      [&] {
                          // The attribute is enabled but has no pointer yet, so this draw captures
                          // nothing and raises no error.
                          glDrawArrays(GL_POINTS, 0, 1);
                          glVertexAttribPointer(0, 1, GL_FLOAT, GL_FALSE, 0, numbers.data());
                          // Index 0 with a base vertex of -1 would read in front of the array.
                          glDrawElementsBaseVertex(GL_POINTS, 1, GL_UNSIGNED_BYTE, &index, -1);
                          // Vertex 0x40000000 at 4 bytes each lies 4 GiB into the array, an offset
                          // that doesn't fit into 32 bits.
                          EXPECT_GL_ERROR(glDrawArrays(GL_POINTS, 0x40000000, 1), GL_OUT_OF_MEMORY);
                          glDrawArrays(GL_POINTS, 0, 1);
                      }),
              (Values{5, -1}));
}

// Meshes whose optional stream is missing are drawn with what the GPU reads behind the end of a buffer.
TEST_F(VertexTest, AnArrayMayHaveABufferWithoutData) {
    const Values numbers = {5};
    NewBuffer(GL_ARRAY_BUFFER, numbers);
    glVertexAttribPointer(0, 1, GL_FLOAT, GL_FALSE, 0, nullptr);
    // A generated name that is bound but never given storage. Attribute 0 keeps the earlier
    // buffer, since glVertexAttribPointer recorded it when it was called.
    glBindBuffer(GL_ARRAY_BUFFER, Gen(glGenBuffers));
    glVertexAttribPointer(1, 1, GL_FLOAT, GL_FALSE, 0, nullptr);
    glEnableVertexAttribArray(0);
    glEnableVertexAttribArray(1);
    EXPECT_EQ(Capture(4,
                      [&] {
                          // Each round draws before it changes the storage, so the four draws meet
                          // no storage yet, size 0, size 4 and size 0 again. Attribute 1 adds 5
                          // only in the third, which gives 10, and counts as 0 in the others.
                          for (const size_t size : {0, 4, 0}) {
                              glDrawArrays(GL_POINTS, 0, 1);
                              glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(size), numbers.data(), GL_STATIC_DRAW);
                          }
                          glDrawArrays(GL_POINTS, 0, 1);
                      }),
              (Values{5, 5, 10, 5}));
}

// Another thread may be filling a buffer for later frames.
TEST_F(VertexTest, AMappedBufferIsOnlyInTheWayOfDrawsThatReadIt) {
    constexpr GLenum kElements = GL_ELEMENT_ARRAY_BUFFER;
    // Stays bound to GL_ARRAY_BUFFER for the whole test, because that binding isn't part of the
    // vertex array. Its zeros also serve as valid indices, all naming vertex 0.
    const GLuint buffer = NewBuffer(GL_ARRAY_BUFFER, Values(8));
    const GLuint vertexArray = Gen(glGenVertexArrays);
    glBindVertexArray(vertexArray);
    const auto drawArrays = [] { glDrawArrays(GL_POINTS, 0, 1); };
    const auto drawElements = [] { glDrawElements(GL_POINTS, 1, GL_UNSIGNED_BYTE, nullptr); };
    const auto attribute = [](GLuint index) {
        glVertexAttribPointer(index, 1, GL_FLOAT, GL_FALSE, 0, nullptr);
        glEnableVertexAttribArray(index);
    };
    struct Case {
        const char* use;
        std::function<void()> prepare, draw;
        GLenum error;
    };
    // The cases build on each other and can't be reordered: the element binding of the second one
    // is what the third reads, and the attribute enabled in the fifth is the one the last
    // disables.
    for (const Case& c : {
             Case{"bound alone", [] {}, drawArrays, GL_NO_ERROR},
             {"indices of another draw", [&] { glBindBuffer(kElements, buffer); }, drawArrays, GL_NO_ERROR},
             {"indices", [] {}, drawElements, GL_INVALID_OPERATION},
             {"an attribute that no shader has", [&] { attribute(5); }, drawArrays, GL_NO_ERROR},
             {"an attribute", [&] { attribute(1); }, drawArrays, GL_INVALID_OPERATION},
             {"a disabled attribute", [] { glDisableVertexAttribArray(1); }, drawArrays, GL_NO_ERROR},
         }) {
        c.prepare();
        // The mapping covers only 4 bytes and lasts for one draw. The same draw is repeated after
        // unmapping to show that an error came from the mapping and not from the state.
        ASSERT_TRUE(glMapBufferRange(GL_ARRAY_BUFFER, 0, 4, GL_MAP_WRITE_BIT));
        EXPECT_GL_ERROR(c.draw(), c.error) << c.use;
        EXPECT_TRUE(glUnmapBuffer(GL_ARRAY_BUFFER));
        EXPECT_GL_ERROR(c.draw(), GL_NO_ERROR) << c.use;
    }
}

TEST_F(VertexTest, AttributesAnswerAsTheyWereSet) {
    NewBuffer(GL_ARRAY_BUFFER, 64, nullptr);
    // A stride of 0 means tightly packed. The attribute query must return the 0 as given, while
    // the binding reports the effective stride of 3 shorts, 6 bytes.
    glVertexAttribPointer(3, 3, GL_SHORT, GL_TRUE, 0, reinterpret_cast<void*>(12));
    for (auto [name, expected] : {std::pair{GL_VERTEX_ATTRIB_ARRAY_SIZE, 3},
                                  {GL_VERTEX_ATTRIB_ARRAY_TYPE, GL_SHORT},
                                  {GL_VERTEX_ATTRIB_ARRAY_NORMALIZED, 1},
                                  {GL_VERTEX_ATTRIB_ARRAY_STRIDE, 0},
                                  {GL_VERTEX_ATTRIB_ARRAY_BUFFER_BINDING, 1},
                                  {GL_VERTEX_ATTRIB_ARRAY_ENABLED, 0}}) {
        GLint value = -7;
        glGetVertexAttribiv(3, GLenum(name), &value);
        EXPECT_EQ(value, expected) << std::hex << name;
        GLfloat real = -7;
        glGetVertexAttribfv(3, GLenum(name), &real);
        // Resetting the value inside the argument keeps the answer of the previous query from
        // passing as the answer of this one.
        glGetVertexAttribIiv(3, GLenum(name), &(value = -7));
        EXPECT_EQ(std::pair(real, value), std::pair(GLfloat(expected), expected)) << std::hex << name;
    }
    void* pointer;
    glGetVertexAttribPointerv(3, GL_VERTEX_ATTRIB_ARRAY_POINTER, &pointer);
    EXPECT_EQ(pointer, reinterpret_cast<void*>(12));
    GLint64 stride;
    glGetInteger64i_v(GL_VERTEX_BINDING_STRIDE, 3, &stride);
    EXPECT_EQ(stride, 6);
    std::array<GLuint, 4> current;
    glVertexAttribI4ui(3, 1, 2, 3, ~0u);
    glGetVertexAttribIuiv(3, GL_CURRENT_VERTEX_ATTRIB, current.data());
    EXPECT_EQ(current, (std::array{1u, 2u, 3u, ~0u}));

    // Several of these calls have two faults, and the expected error tells which is checked first.
    // Here the type GL_FLOAT is reported ahead of the index 99.
    EXPECT_GL_ERROR(glVertexAttribIPointer(99, 4, GL_FLOAT, 0, nullptr), GL_INVALID_ENUM);
    EXPECT_GL_ERROR(glVertexAttribPointer(0, 3, GL_INT_2_10_10_10_REV, GL_TRUE, 0, nullptr),
                    GL_INVALID_OPERATION);
    EXPECT_GL_ERROR(glEnableVertexAttribArray(32), GL_INVALID_VALUE);
    // Having no vertex array object bound is reported ahead of the oversized relative offset, as
    // the unknown buffer name is ahead of the negative stride in the next call.
    EXPECT_GL_ERROR(glVertexAttribFormat(0, 4, GL_FLOAT, GL_FALSE, ~0u), GL_INVALID_OPERATION, "default VAO");
    EXPECT_GL_ERROR(glBindVertexBuffer(0, 99, 0, -1), GL_INVALID_OPERATION, "not been generated");
    EXPECT_GL_ERROR(glBindVertexArray(99), GL_INVALID_OPERATION);
}

TEST_F(VertexTest, FeedbackGoesThroughItsStatesInOrder) {
    EXPECT_GL_ERROR(glBeginTransformFeedback(GL_POINTS), GL_INVALID_OPERATION, "does not have a buffer");
    EXPECT_GL_ERROR(glEndTransformFeedback(), GL_INVALID_OPERATION);
    const GLuint other = BuildProgram(kQuadVertexShader, "void main() {}");
    const GLuint feedback = Gen(glGenTransformFeedbacks);
    // Capture binds its buffer to the feedback object that is current, so this has to happen
    // before the call.
    glBindTransformFeedback(GL_TRANSFORM_FEEDBACK, feedback);
    glVertexAttrib1f(0, 1);
    EXPECT_EQ(Capture(3,
                      [&] {
                          glDrawArrays(GL_POINTS, 0, 1);
                          EXPECT_GL_ERROR(glDrawArrays(GL_LINES, 0, 2), GL_INVALID_OPERATION,
                                          "mode GL_POINTS");
                          EXPECT_GL_ERROR(glUseProgram(other), GL_INVALID_OPERATION);
                          EXPECT_GL_ERROR(glDeleteTransformFeedbacks(1, &feedback), GL_INVALID_OPERATION);
                          // While paused, draws go uncaptured and the program may be switched, but
                          // feedback still holds on to its own program: linking it is refused, and
                          // so is resuming while another one is current.
                          glPauseTransformFeedback();
                          glDrawArrays(GL_POINTS, 0, 1);
                          glUseProgram(other);
                          EXPECT_GL_ERROR(glLinkProgram(program), GL_INVALID_OPERATION);
                          EXPECT_GL_ERROR(glResumeTransformFeedback(), GL_INVALID_OPERATION);
                          glUseProgram(program);
                          glResumeTransformFeedback();
                          glVertexAttrib1f(0, 2);
                          glDrawArrays(GL_POINTS, 0, 1);
                      }),
              (Values{1, 2, -1}));
    glDeleteTransformFeedbacks(1, &feedback);
    EXPECT_FALSE(glIsTransformFeedback(feedback));
}

TEST_F(VertexTest, WithoutGeometryShadersFeedbackMustFitItsBuffer) {
    Restart({.settings = {{"glExtExtGeometryShader", 0}}});
    UseCapturingProgram();
    Capture(4, [&] {
        // 0x10000 vertices times 0x4000 instances make 2^30 points of 4 bytes, or 2^32 bytes. A
        // size kept in 32 bits would wrap to 0 and seem to fit.
        EXPECT_GL_ERROR(glDrawArraysInstanced(GL_POINTS, 0, 0x10000, 0x4000), GL_INVALID_OPERATION,
                        "exceeds");
        // Three points take 12 of the 16 bytes. The next two need 8 where 4 are left, so that draw
        // is refused as a whole.
        EXPECT_GL_ERROR(glDrawArrays(GL_POINTS, 0, 3), GL_NO_ERROR);
        EXPECT_GL_ERROR(glDrawArrays(GL_POINTS, 0, 2), GL_INVALID_OPERATION, "exceeds");
    });
}

TEST_F(VertexTest, DrawsAreRefusedInTheOrderOfTheirFaults) {
    const GLuint words[5] = {};
    auto offset = [](uintptr_t bytes) { return reinterpret_cast<void*>(bytes); };
    // Both the mode and the first vertex are wrong here, and the negative vertex wins. The next
    // call has only the bad mode left.
    EXPECT_GL_ERROR(glDrawArrays(7, -1, 3), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glDrawArrays(7, 0, 3), GL_INVALID_ENUM, "draw mode 7 is unknown");
    EXPECT_GL_ERROR(glDrawArrays(GL_TRIANGLES, 0, 2), GL_NO_ERROR, "less than 3 vertices");
    EXPECT_GL_ERROR(glDrawArrays(GL_PATCHES, 0, 3), GL_INVALID_OPERATION);
    // The range that ends before it starts is reported ahead of the index type.
    EXPECT_GL_ERROR(glDrawRangeElements(GL_POINTS, 2, 1, 1, GL_FLOAT, words), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glDispatchCompute(1, 1, 1), GL_INVALID_OPERATION);
    NewBuffer(GL_ELEMENT_ARRAY_BUFFER, sizeof words, words);
    // An offset far beyond the 20 bytes of the buffer is reported ahead of the type. With offset 0
    // the type is the fault that remains.
    EXPECT_GL_ERROR(glDrawElements(GL_POINTS, 1, GL_FLOAT, offset(1 << 20)), GL_INVALID_OPERATION);
    EXPECT_GL_ERROR(glDrawElements(GL_POINTS, 1, GL_FLOAT, nullptr), GL_INVALID_ENUM);

    NewBuffer(GL_DRAW_INDIRECT_BUFFER, sizeof words, words);
    // An indirect command takes 16 bytes, so from offset 8 it would end at 24, behind the 20 bytes
    // of the buffer.
    EXPECT_GL_ERROR(glDrawArraysIndirect(GL_POINTS, offset(8)), GL_INVALID_OPERATION, "beyond the end");
    // Adding 16 to this offset wraps around to 12, which would look as if it were inside the
    // buffer.
    EXPECT_GL_ERROR(glDrawArraysIndirect(GL_POINTS, offset(UINTPTR_MAX - 3)), GL_INVALID_OPERATION,
                    "beyond the end");
    // Bytes 2 to 18 are inside the buffer but not aligned to 4. The missing vertex array object is
    // what gets reported.
    EXPECT_GL_ERROR(glDrawArraysIndirect(GL_POINTS, offset(2)), GL_INVALID_OPERATION, "no vertex array");

    glEnable(GL_BLEND);
    // An advanced equation needs a fragment shader that declares support for it, which the
    // capturing program doesn't.
    glBlendEquation(GL_SCREEN);
    EXPECT_GL_ERROR(glDrawArrays(GL_POINTS, 0, 1), GL_INVALID_OPERATION, "layout mask");
    // A framebuffer without attachments is incomplete. The blend fault is still present, so the
    // result shows that completeness is checked first.
    glBindFramebuffer(GL_FRAMEBUFFER, 5);
    EXPECT_GL_ERROR(glDrawArrays(GL_POINTS, 0, 1), GL_INVALID_FRAMEBUFFER_OPERATION);
}

}  // namespace
