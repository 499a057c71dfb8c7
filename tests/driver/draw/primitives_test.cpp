// The kinds of draws, and where their vertices come from.

#include "tests/driver/draw/drawtest.h"

namespace {

// Draws small shapes with the various GL draw calls and reads the pixels back to learn which
// vertices and instances were fetched. Positions are in pixels of a 64 by 64 target, so the
// expected rectangles follow straight from the vertex data. The usual path is to build a program,
// set up attribute 0 through BindCorners or from client memory, clear to blue, draw in red and
// compare with PixelsAre. Where the vertex number itself matters, the shader writes it as a color
// instead. Buffers and attributes set by one step stay in place for the next within a test.
DRAW_TEST_SUITE(Primitives);

// Positions are in pixels; each instance lies 16 further right. The vertex id shows in green.
constexpr char kPixelVertexShader[] = R"(
    in vec2 position;
    flat out int id;
    void main() {
        gl_Position = vec4((position + vec2(16 * gl_InstanceID, 0)) / 32.0 - 1.0, 0, 1);
        gl_PointSize = 4.0;
        id = gl_VertexID;
    })";
constexpr char kRedShader[] = "out vec4 o; void main() { o = vec4(1, 0, 0, 1); }";
// An 8-bit channel stores id / 255 as id itself, so vertex 5 reads back as 5.
constexpr char kIdShader[] =
    "flat in int id; out vec4 o; void main() { o = vec4(0, float(id) / 255.0, 0, 1); }";

// Two vertices to be skipped, then the corners of kSquare counter-clockwise, then those of its right
// neighbour.
const std::vector<float> kCorners = {60, 60, 61, 61, 8,  8, 24, 8,  24, 24,
                                     8,  24, 24, 8,  40, 8, 40, 24, 24, 24};
// As x, y, width and height: kSquare reaches from 8 to 24 both ways, and kTwoSquares goes on to 40
// in x.
constexpr GlRect kSquare = {8, 8, 16, 16}, kTwoSquares = {8, 8, 32, 16};

// With a buffer bound, GL takes the pointer argument of a draw as a byte offset into it, so the
// number has to travel as a pointer.
const void* Offset(uintptr_t bytes) {
    return reinterpret_cast<const void*>(bytes);
}

// A new vertex array with kCorners as attribute 0.
void BindCorners() {
    // GL ES refuses indirect draws on the default vertex array, so another one is needed. It also
    // holds the element buffer binding.
    glBindVertexArray(Gen(glGenVertexArrays));
    NewBuffer(GL_ARRAY_BUFFER, kCorners);
    glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
    glEnableVertexAttribArray(0);
}

// Runs the cases in turn in one context. Each gets its own clear, but the buffers it binds stay
// bound, so a case that needs indices or arguments makes them itself. Vertices 0 and 1 lie near
// (60, 60), so a draw that begins at the wrong vertex puts red outside the rectangle or leaves
// part of it blue.
TEST_P(Primitives, EachKindOfDrawCoversItsPixels) {
    glUseProgram(BuildProgram(kPixelVertexShader, kRedShader));
    BindCorners();
    auto indices = []<class T>(std::initializer_list<T> values) {
        NewBuffer<T>(GL_ELEMENT_ARRAY_BUFFER, values);
    };
    auto arguments = [](std::vector<GLuint> words) { NewBuffer(GL_DRAW_INDIRECT_BUFFER, words); };

    const struct {
        const char* name;
        GlRect covered;
        std::function<void()> draw;
    } cases[] = {
        {"fan", kSquare, [] { glDrawArrays(GL_TRIANGLE_FAN, 2, 4); }},
        {"instances", kTwoSquares, [] { glDrawArraysInstanced(GL_TRIANGLE_FAN, 2, 4, 2); }},
        {"no instances", {}, [] { glDrawArraysInstanced(GL_TRIANGLE_FAN, 2, 4, 0); }},
        {"point", {6, 6, 4, 4}, [] { glDrawArrays(GL_POINTS, 2, 1); }},
        {"bytes, and an incomplete triangle", kSquare,
         [&] {
             // Two triangles, 2 3 4 and 2 4 5, fill the square. The 0 and 7 left over make no
             // whole triangle and must draw nothing.
             indices({GLubyte(2), GLubyte(3), GLubyte(4), GLubyte(2), GLubyte(4), GLubyte(5), GLubyte(0),
                      GLubyte(7)});
             glDrawElements(GL_TRIANGLES, 8, GL_UNSIGNED_BYTE, nullptr);
         }},
        {"words at an offset", kSquare,
         [&] {
             // Offset(4) passes over the first index. The strip 2 3 5 4 gives the triangles 2 3 5
             // and 3 5 4, and its indices keep to the promised range of 2 to 5.
             indices({0u, 2u, 3u, 5u, 4u});
             glDrawRangeElements(GL_TRIANGLE_STRIP, 2, 5, 4, GL_UNSIGNED_INT, Offset(4));
         }},
        {"unaligned indices", kSquare,
         [&] {
             // From byte 1 on, the little-endian pairs read as the shorts 2 3 5 4. Read from byte
             // 0, the first index would be 0x0209.
             NewBuffer<GLubyte>(GL_ELEMENT_ARRAY_BUFFER, {9, 2, 0, 3, 0, 5, 0, 4, 0});
             glDrawElements(GL_TRIANGLE_STRIP, 4, GL_UNSIGNED_SHORT, Offset(1));
         }},
        {"negative base vertex", kTwoSquares,
         [&] {
             // 12 - 10 = 2, so the fan uses vertices 2 to 5, and the second instance fills the
             // right square.
             indices({12u, 13u, 14u, 15u});
             glDrawElementsInstancedBaseVertex(GL_TRIANGLE_FAN, 4, GL_UNSIGNED_INT, nullptr, 2, -10);
         }},
        {"restart", kTwoSquares,
         [&] {
             // 0xFFFF is the largest short and so the fixed restart index. It ends the fan of 2 to
             // 5 and starts a new one of 6 to 9.
             NewBuffer<GLushort>(GL_ELEMENT_ARRAY_BUFFER, {2, 3, 4, 5, 0xFFFF, 6, 7, 8, 9});
             glEnable(GL_PRIMITIVE_RESTART_FIXED_INDEX);
             glDrawElements(GL_TRIANGLE_FAN, 9, GL_UNSIGNED_SHORT, nullptr);
             // Left on, restart would also apply to the indexed case further down.
             glDisable(GL_PRIMITIVE_RESTART_FIXED_INDEX);
         }},
        {"indirect", kTwoSquares,
         [&] {
             // After the word that Offset(4) skips come the count 4, two instances, the first
             // vertex 2 and a reserved 0.
             arguments({0, 4, 2, 2, 0});
             glDrawArraysIndirect(GL_TRIANGLE_FAN, Offset(4));
         }},
        {"indexed indirect, then a direct draw with its own first vertex", kTwoSquares,
         [&] {
             indices({9u, 0u, 1u, 2u, 3u});
             // Count 4, one instance, first index 1, base vertex 6: the indices 0 1 2 3 become
             // vertices 6 to 9, the right square.
             arguments({4, 1, 1, 6, 0});
             // Covers only half of the left square, the triangle 2 3 4. The last draw completes
             // it, but only if it starts at vertex 2 and not at a value left behind by the
             // indirect draw.
             glDrawArrays(GL_TRIANGLE_FAN, 2, 3);
             glDrawElementsIndirect(GL_TRIANGLE_FAN, GL_UNSIGNED_INT, nullptr);
             glDrawArrays(GL_TRIANGLE_FAN, 2, 4);
         }},
    };
    for (const auto& c : cases) {
        Clear(kBlue);
        c.draw();
        EXPECT_TRUE(PixelsAre(c.covered, kRed, kBlue)) << c.name;
    }
}

// No buffer is bound, so the pointers lead to the test's own memory. Later changes to that memory
// must not reach earlier draws, although the pixels are read only at the end.
TEST_P(Primitives, ClientArraysAreCopiedByEachDraw) {
    glUseProgram(BuildProgram(kPixelVertexShader, kRedShader));
    std::vector<float> corners = kCorners;
    glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, corners.data());
    glEnableVertexAttribArray(0);
    Clear(kBlue);
    glDrawArrays(GL_TRIANGLE_FAN, 2, 4);
    // Moves x and leaves y, so the same pointer now gives the right square.
    for (std::size_t i = 0; i < corners.size(); i += 2) corners[i] += 16;
    GLushort indices[] = {1, 2, 3, 4};
    // The base vertex turns the indices 1 to 4 into vertices 2 to 5.
    glDrawElementsBaseVertex(GL_TRIANGLE_FAN, 4, GL_UNSIGNED_SHORT, indices, 1);
    // A draw that still read these arrays later would collapse to a point.
    std::ranges::fill(corners, 0);
    std::ranges::fill(indices, 0);
    EXPECT_TRUE(PixelsAre(kTwoSquares, kRed, kBlue));
}

// Further than the GPU's strides reach.
TEST_P(Primitives, VerticesMayLieFarApart) {
    constexpr int kStride = 5000;
    glUseProgram(BuildProgram(kPixelVertexShader, kRedShader));
    // Four vertices of 5000 bytes make 5000 floats, of which only eight are used.
    std::vector<float> corners(4 * kStride / sizeof(float));
    auto place = [&](std::initializer_list<float> positions) {
        std::size_t i = 0;
        // Value 5, the y of vertex 2, goes to float 2 * 5000 / 4 + 1 = 2501. i / 2 is cut to a
        // whole vertex, and the comma moves i on only after the store.
        for (float value : positions) corners[i / 2 * kStride / sizeof(float) + i % 2] = value, ++i;
    };
    place({8, 8, 24, 8, 24, 24, 8, 24});
    glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, kStride, corners.data());
    glEnableVertexAttribArray(0);
    Clear(kBlue);
    glDrawArrays(GL_TRIANGLE_FAN, 0, 4);
    EXPECT_TRUE(PixelsAre(kSquare, kRed, kBlue));

    NewBuffer(GL_ARRAY_BUFFER, corners);
    // With a buffer bound, the null pointer means offset 0.
    glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, kStride, nullptr);
    glDrawArrays(GL_TRIANGLE_FAN, 0, 4);
    // Changes the vector only; the buffer gets the new positions from glBufferSubData. The next
    // draw has to use them and fill the right square, while the left one is red from before.
    place({24, 8, 40, 8, 40, 24, 24, 24});
    glBufferSubData(GL_ARRAY_BUFFER, 0, GLsizeiptr(corners.size() * sizeof(float)), corners.data());
    glDrawArrays(GL_TRIANGLE_FAN, 0, 4);
    EXPECT_TRUE(PixelsAre(kTwoSquares, kRed, kBlue));
}

// Draws four single points and reads each at its own corner. gl_VertexID includes the first or
// base vertex, so direct, indexed and indirect draws all have to hand it to the shader.
TEST_P(Primitives, VertexIdsCountFromTheFirstVertex) {
    glUseProgram(BuildProgram(kPixelVertexShader, kIdShader));
    BindCorners();
    NewBuffer<GLuint>(GL_ELEMENT_ARRAY_BUFFER, {1});
    // The first four words are for the array draw, with 5 as first vertex. The indexed one follows
    // at byte 16, where base vertex 7 and index 1 give vertex 8.
    NewBuffer<GLuint>(GL_DRAW_INDIRECT_BUFFER, {1, 1, 5, 0, 1, 1, 0, 7, 0});

    glDrawArrays(GL_POINTS, 2, 1);
    glDrawElementsBaseVertex(GL_POINTS, 1, GL_UNSIGNED_INT, nullptr, 2);
    glDrawArraysIndirect(GL_POINTS, nullptr);
    glDrawElementsIndirect(GL_POINTS, GL_UNSIGNED_INT, Offset(16));
    for (int id : {2, 3, 5, 8}) EXPECT_EQ(ReadPixel(int(kCorners[2 * id]), int(kCorners[2 * id + 1])).g, id);
}

TEST_P(Primitives, AttributesComeFromArraysInstancesAndCurrentValues) {
    glUseProgram(BuildProgram(R"(
        layout(location = 1) in vec4 tint;
        layout(location = 5) in ivec2 shift;
        out vec4 color;
        void main() {
            gl_Position = vec4(vec2(shift) / 32.0 - 1.0, 0, 1);
            gl_PointSize = 2.0;
            color = tint;
        })",
                              "in vec4 color; out vec4 o; void main() { o = color; }"));
    NewBuffer<Rgba>(GL_ARRAY_BUFFER, {kRed, kGreen});
    glVertexAttribPointer(1, 4, GL_UNSIGNED_BYTE, GL_TRUE, 0, nullptr);
    // Two instances share a color: 0 and 1 are red, 2 is green.
    glVertexAttribDivisor(1, 2);
    glEnableVertexAttribArray(1);
    NewBuffer<GLshort>(GL_ARRAY_BUFFER, {4, 4, 8, 4, 40, 4});
    glVertexAttribIPointer(5, 2, GL_SHORT, 0, nullptr);
    glVertexAttribDivisor(5, 1);
    glEnableVertexAttribArray(5);
    Clear(kBlack);
    glDrawArraysInstanced(GL_POINTS, 0, 1, 3);

    // New storage of a buffer in use, then values in place of arrays.
    const GLshort moved[] = {4, 20};
    // The buffer of shorts is still the bound one. Its new storage has a single pair, enough for
    // the one instance drawn next, and the attribute must read it without a new pointer call.
    glBufferData(GL_ARRAY_BUFFER, sizeof moved, moved, GL_STATIC_DRAW);
    glDrawArrays(GL_POINTS, 0, 1);
    glDisableVertexAttribArray(1);
    glDisableVertexAttribArray(5);
    // With its array off, an attribute takes its current value, here yellow.
    glVertexAttrib4f(1, 1, 1, 0, 1);
    glVertexAttribI4i(5, 50, 50, 0, 0);
    glDrawArrays(GL_POINTS, 0, 1);
    // Only a current value changes between these two draws, and both points must be there in the
    // end.
    glVertexAttribI4i(5, 20, 50, 0, 0);
    glDrawArrays(GL_POINTS, 0, 1);

    EXPECT_EQ((std::array{ReadPixel(4, 4), ReadPixel(8, 4), ReadPixel(40, 4), ReadPixel(4, 20),
                          ReadPixel(50, 50), ReadPixel(20, 50)}),
              (std::array{kRed, kRed, kGreen, kRed, kYellow, kYellow}));
}

TEST_P(Primitives, LinesHaveTheirWidth) {
    glUseProgram(BuildProgram(kPixelVertexShader, kRedShader));
    // The line runs along y = 10, so width 2 covers rows 9 and 10, and width 6 rows 7 to 12.
    const float ends[] = {0, 10, 64, 10};
    glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, ends);
    glEnableVertexAttribArray(0);
    for (int width : {2, 6}) {
        Clear(kBlue);
        glLineWidth(float(width));
        glDrawArrays(GL_LINES, 0, 2);
        EXPECT_TRUE(PixelsAre({0, 10 - width / 2, 64, width}, kRed, kBlue));
    }
}

// View 1 is shifted by one unit, which is half the target, so view 0 fills the left columns and
// view 1 the right ones. One draw fills the lower half and one the upper, with a copy between
// them.
TEST_P(Primitives, EachViewGetsItsNumber) {
    GLuint texture, framebuffer;
    glGenTextures(1, &texture);
    glBindTexture(GL_TEXTURE_2D_ARRAY, texture);
    glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, GL_RGBA8, 64, 64, 3);
    glGenFramebuffers(1, &framebuffer);
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    // Level 0, first layer 1, two views: view 0 goes to layer 1 and view 1 to layer 2. Layer 0 is
    // left for the copy.
    GL_EXTENSION_CALL(glFramebufferTextureMultiviewOVR)
    (GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0, 1, 2);
    glUseProgram(BuildProgram(R"(#version 320 es
        #extension GL_OVR_multiview2 : require
        layout(num_views = 2) in;
        in vec4 position;
        uniform float up;
        void main() { gl_Position = position + vec4(gl_ViewID_OVR, up, 0, 0); })",
                              kRedShader));
    Clear(kBlue);
    DrawQuad(-1, -1, 0, 0);
    // What is copied has to be rendered first.
    glCopyImageSubData(texture, GL_TEXTURE_2D_ARRAY, 0, 0, 0, 1, texture, GL_TEXTURE_2D_ARRAY, 0, 0, 0, 0, 64,
                       64, 1);
    // The second draw goes on in the same layers and must keep the lower half drawn before the
    // copy.
    glUniform1f(Uniform("up"), 1);
    DrawQuad(-1, -1, 0, 0);
    for (int view : {0, 1}) {
        // GL allows no reading from a framebuffer with several views, so the layers are attached
        // one at a time.
        glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0, 1 + view);
        EXPECT_TRUE(PixelsAre({32 * view, 0, 32, 64}, kRed, kBlue)) << view;
    }
}

}  // namespace
