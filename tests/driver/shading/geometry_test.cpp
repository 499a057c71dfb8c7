// Geometry shaders: what they get of a primitive, and what becomes of theirs.

#include "tests/harness/renderways.h"

namespace {

using Words = std::vector<uint32_t>;

// Runs geometry shaders on small draws and checks the primitives they receive, the strips and
// layers they put out, and what queries count. Results come back in three ways: Capture links the
// program anew for transform feedback and returns the words written, other tests read pixels, and
// one reads a storage buffer. All tests but the last use this vertex shader, whose v tells vertex
// and instance apart while vertex numbers stay below 100: vertex 5 of instance 1 is 105.
const std::string kVertexNumbers =
    "flat out int v; void main() { v = gl_VertexID + 100 * gl_InstanceID; gl_Position = vec4(0, 0, 0, 1); }";

class GeometryTest : public RenderWayTest {
protected:
    // The geometry shader of the last test requires GL_EXT_geometry_point_size to read
    // gl_PointSize and does not compile without it.
    GeometryTest() { setup.settings["glExtExtGeometryShaderPointSize"] = 1; }

    static GLuint Build(const std::string& vertex, const std::string& geometry, const std::string& fragment) {
        return BuildProgram(
            {{GL_VERTEX_SHADER, vertex}, {GL_GEOMETRY_SHADER, geometry}, {GL_FRAGMENT_SHADER, fragment}});
    }

    // What `output` is in the vertices that the draw captures, of which there are at most `room`.
    template <class Draw>
    static Words Capture(GLuint program, const char* output, GLenum primitive, size_t room,
                         const Draw& draw) {
        // Varyings take effect only at the next link, so the program that Build has made is linked
        // a second time before its use.
        glTransformFeedbackVaryings(program, 1, &output, GL_INTERLEAVED_ATTRIBS);
        glLinkProgram(program);
        glUseProgram(program);
        // 7777 marks words that nobody has written. They are stripped from the back at the end, so
        // room may exceed the result, but a shader must not write 7777 as its last value.
        NewIndexedBuffer(GL_TRANSFORM_FEEDBACK_BUFFER, 0, Words(room, 7777));
        // This must fit the output of the geometry shader and not the mode of the draw: a
        // triangle_strip is captured as GL_TRIANGLES.
        glBeginTransformFeedback(primitive);
        draw();
        glEndTransformFeedback();
        Words words = ReadBuffer<uint32_t>(GL_TRANSFORM_FEEDBACK_BUFFER, room);
        while (!words.empty() && words.back() == 7777) words.pop_back();
        return words;
    }
};

// Each primitive is written as the numbers of its vertices behind its own number.
TEST_P(GeometryTest, EveryKindOfPrimitiveArrivesWhole) {
    // Vertices that complete no primitive are dropped: 5 make two lines, 7 one triangle with
    // adjacency. Every second triangle of a strip swaps two vertices to keep its winding, so
    // number 1 is 2, 1, 3. The loop closes with the line from 2 to 0.
    const struct {
        GLenum mode;
        const char* layout;
        int vertices, count;
        Words expected;
    } cases[] = {
        {GL_POINTS, "points", 1, 2, {0, 0, 1, 1}},
        {GL_LINES, "lines", 2, 5, {0, 0, 1, 1, 2, 3}},
        {GL_LINE_LOOP, "lines", 2, 3, {0, 0, 1, 1, 1, 2, 2, 2, 0}},
        {GL_TRIANGLE_STRIP, "triangles", 3, 5, {0, 0, 1, 2, 1, 2, 1, 3, 2, 2, 3, 4}},
        {GL_TRIANGLE_FAN, "triangles", 3, 4, {0, 0, 1, 2, 1, 0, 2, 3}},
        {GL_LINES_ADJACENCY, "lines_adjacency", 4, 8, {0, 0, 1, 2, 3, 1, 4, 5, 6, 7}},
        {GL_LINE_STRIP_ADJACENCY, "lines_adjacency", 4, 5, {0, 0, 1, 2, 3, 1, 1, 2, 3, 4}},
        {GL_TRIANGLES_ADJACENCY, "triangles_adjacency", 6, 7, {0, 0, 1, 2, 3, 4, 5}},
        {GL_TRIANGLE_STRIP_ADJACENCY, "triangles_adjacency", 6, 6, {0, 0, 1, 2, 5, 4, 3}},
        {GL_TRIANGLE_STRIP_ADJACENCY, "triangles_adjacency", 6, 10, {0, 0, 1, 2, 6, 4, 3, 1, 4, 0, 2,
                                                                     5, 6, 8, 2, 4, 2, 6, 9, 8, 7}},
    };
    // Feedback is written before rasterization, so the discard does not touch it.
    glEnable(GL_RASTERIZER_DISCARD);
    for (const auto& c : cases) {
        // The 7 vertices are for the longest input, the number of the primitive and the six
        // vertices of a triangle with adjacency. The input layout gives v its length.
        const GLuint program =
            Build(kVertexNumbers,
                  std::string("layout(") + c.layout +
                      ") in; layout(points, max_vertices = 7) out; flat in int v[];"
                      "flat out int number; void main() { number = gl_PrimitiveIDIn; "
                      "EmitVertex();"
                      "  for (int i = 0; i < v.length(); ++i) { number = v[i]; EmitVertex(); } }",
                  "void main() {}");
        EXPECT_EQ(Capture(program, "number", GL_POINTS, 32, [&] { glDrawArrays(c.mode, 0, c.count); }),
                  c.expected)
            << std::hex << c.mode << std::dec << " of " << c.count;
    }

    // 0xFF is the fixed restart index for bytes and splits the strip into 9-5 and 3-4-2. Indices
    // in client memory, as here, need the default vertex array in GL ES.
    const uint8_t indices[] = {9, 5, 0xFF, 3, 4, 2};
    glEnable(GL_PRIMITIVE_RESTART_FIXED_INDEX);
    // Each invocation puts out one end of the line. The second EmitVertex goes beyond
    // max_vertices, and the expected list has no entry for it.
    const GLuint program =
        Build(kVertexNumbers,
              "layout(lines, invocations = 2) in; layout(points, max_vertices = 1) out; flat in int v[];"
              "flat out int number; void main() { number = v[gl_InvocationID] + 1000 * gl_PrimitiveIDIn; "
              "EmitVertex(); EmitVertex(); }",
              "void main() {}");
    EXPECT_EQ(Capture(program, "number", GL_POINTS, 32,
                      [&] { glDrawElementsInstanced(GL_LINE_STRIP, 6, GL_UNSIGNED_BYTE, indices, 2); }),
              (Words{9, 5, 1003, 1004, 2004, 2002, 109, 105, 1103, 1104, 2104, 2102}));
}

// The feedback has room for three of the four triangles.
TEST_P(GeometryTest, StripsAreTakenApartAndCounted) {
    // The strips end after vertices 1, 5 and 7. Those of two vertices yield nothing, the one of
    // four yields 2, 3, 4 and 4, 3, 5. With two invocations that makes four triangles.
    const GLuint program =
        Build(kVertexNumbers,
              "layout(points, invocations = 2) in; layout(triangle_strip, max_vertices = 8) out;"
              "flat out int number; void main() { gl_Position = vec4(0); for (int i = 0; i < 8; ++i) {"
              "  number = i + 10 * gl_InvocationID; EmitVertex(); if (i == 1 || i == 5) EndPrimitive(); } }",
              "void main() {}");
    GLuint written = 0;
    GLuint generated = 0;
    // Three triangles take 9 of the 11 words. The fourth would need 12 and is left out whole, so
    // the last two words keep their mark and are stripped.
    const Words captured = Capture(program, "number", GL_TRIANGLES, 11, [&] {
        written = QueryAround(GL_TRANSFORM_FEEDBACK_PRIMITIVES_WRITTEN, [&] {
            generated = QueryAround(GL_PRIMITIVES_GENERATED, [] { glDrawArrays(GL_POINTS, 0, 1); });
        });
    });
    EXPECT_EQ(captured, (Words{2, 3, 4, 4, 3, 5, 12, 13, 14}));
    EXPECT_EQ(written, 3u);
    EXPECT_EQ(generated, 4u);
}

// A point is less than the triangle that it becomes, and of an indirect draw nobody knows the vertices.
TEST_P(GeometryTest, FeedbackGoesOnBehindWhatTheShaderHasMade) {
    const GLuint program =
        Build(kVertexNumbers,
              "layout(points) in; layout(triangle_strip, max_vertices = 3) out; flat in int v[];"
              "flat out int number; void main() { gl_Position = vec4(0);"
              "  for (int i = 0; i < 3; ++i) { number = 10 * v[0] + i; EmitVertex(); } }",
              "void main() {}");
    // GL ES refuses indirect draws while the default vertex array is bound, even without
    // attributes.
    glBindVertexArray(Gen(glGenVertexArrays));
    // One vertex, one instance, first vertex 2 and a word that must be zero. The nullptr of the
    // draw is offset 0 in this buffer.
    NewBuffer(GL_DRAW_INDIRECT_BUFFER, Words{1, 1, 2, 0});
    // Each point takes 3 words, so the last draw has to start at word 6. Counting one word for a
    // point, or none for the indirect draw, would overwrite earlier triangles.
    EXPECT_EQ(Capture(program, "number", GL_TRIANGLES, 12,
                      [] {
                          glDrawArrays(GL_POINTS, 1, 1);
                          glDrawArraysIndirect(GL_POINTS, nullptr);
                          glDrawArrays(GL_POINTS, 3, 2);
                      }),
              (Words{10, 11, 12, 20, 21, 22, 30, 31, 32, 40, 41, 42}));
}

// A frame around the middle of each point, in the layer that its number says.
TEST_P(GeometryTest, LayersAreRenderedApart) {
    // Point 0 becomes a square with x from 0 to 1, point 1 one with x from -1 to 0, both in the
    // upper half. The invocations choose layers 0, 2 and 4, so the odd layers keep the clear
    // colour.
    const std::string quads =
        "layout(points, invocations = 3) in; layout(triangle_strip, max_vertices = 4) out; flat in int v[];"
        "out vec2 place; void main() { for (int i = 0; i < 4; ++i) {"
        "  place = vec2(i & 1, i >> 1); gl_Layer = 2 * gl_InvocationID; gl_PrimitiveID = 5 + gl_InvocationID;"
        "  gl_Position = vec4(place - vec2(v[0], 0), float(gl_InvocationID) * .25, 1); EmitVertex(); } }";
    // Red shows that layer and primitive number belong together, green tests the interpolated
    // place, and blue marks the middle invocation, number 6 in layer 2.
    const GLuint program = Build(
        kVertexNumbers, quads,
        "in vec2 place; out vec4 color; void main() {"
        "  color = vec4(gl_Layer == 2 * (gl_PrimitiveID - 5), place.x > place.y, gl_PrimitiveID == 6, 1); }");
    for (const GLenum target : {GL_TEXTURE_2D_ARRAY, GL_TEXTURE_3D, GL_TEXTURE_CUBE_MAP}) {
        for (const bool depthTest : {false, true}) {
            BindNewFramebuffer();
            const int size = 160;
            GLuint textures[2];
            for (GLuint& texture : textures) {
                const bool isDepth = &texture != textures;
                // A 3D texture cannot have a depth format, so volumes are drawn without a depth
                // attachment.
                if (isDepth && (!depthTest || target == GL_TEXTURE_3D)) continue;
                texture = BindNewTexture(target);
                const GLenum format = isDepth ? GL_DEPTH24_STENCIL8 : GL_RGBA8;
                target == GL_TEXTURE_CUBE_MAP ? glTexStorage2D(target, 1, format, size, size)
                                              : glTexStorage3D(target, 1, format, size, size, 6);
                // This attaches all layers at once and so makes the framebuffer layered. Colour
                // and depth must both be attached like this, or the framebuffer is incomplete.
                glFramebufferTexture(
                    GL_FRAMEBUFFER, isDepth ? GL_DEPTH_STENCIL_ATTACHMENT : GL_COLOR_ATTACHMENT0, texture, 0);
            }
            ASSERT_EQ(glCheckFramebufferStatus(GL_FRAMEBUFFER), GLenum(GL_FRAMEBUFFER_COMPLETE));
            glViewport(0, 0, size, size);
            // The last invocation lies behind the cleared depth.
            glClearDepthf(0.7f);
            glClearColor(0, 0, 1, 1);
            // In a layered framebuffer a clear reaches all layers, also those that no invocation
            // draws to.
            glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
            if (depthTest) glEnable(GL_DEPTH_TEST);
            glUseProgram(program);
            glDrawArrays(GL_POINTS, 0, 2);
            glDisable(GL_DEPTH_TEST);

            // Without a depth attachment the enabled test lets everything pass, so layer 4 is then
            // drawn.
            const bool tests = depthTest && target != GL_TEXTURE_3D;
            for (int layer = 0; layer < 6; ++layer) {
                SCOPED_TRACE(testing::Message() << std::hex << target << " layer " << layer);
                // The layered depth has to go before a single layer of colour is attached;
                // together they would be incomplete and unreadable.
                glFramebufferTexture(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, 0, 0);
                if (target == GL_TEXTURE_CUBE_MAP) {
                    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0,
                                           GL_TEXTURE_CUBE_MAP_POSITIVE_X + layer, textures[0], 0);
                } else {
                    glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, textures[0], 0, layer);
                }
                const bool drawn = layer % 2 == 0 && !(tests && layer == 4);
                const uint8_t second = layer == 2 ? 255 : 0;
                // Pixel (150, 90) has a place of about (.88, .13), so green is set; (10, 150) has
                // (.13, .88), so it is not. Row 70 is below the squares, which begin at 80.
                EXPECT_EQ(ReadPixel(150, 90), drawn ? (Rgba{255, 255, second, 255}) : kBlue);
                EXPECT_EQ(ReadPixel(10, 150), drawn ? (Rgba{255, 0, second, 255}) : kBlue);
                EXPECT_EQ(ReadPixel(80, 70), kBlue);
            }
        }
    }
}

// The shader may choose a layer all the same, and fragments read which.
TEST_P(GeometryTest, AFramebufferWithoutLayersShowsAll) {
    // The corners (-1, -1), (3, -1) and (-1, 3) make one triangle that covers the view. Yellow
    // needs both its arrival and a gl_Layer of 2 in the fragment.
    glUseProgram(Build(kVertexNumbers,
                       "layout(points) in; layout(triangle_strip, max_vertices = 3) out; void main() {"
                       "  for (int i = 0; i < 3; ++i) { gl_Layer = 2;"
                       "    gl_Position = vec4(4 * (i & 1) - 1, 4 * (i >> 1) - 1, 0, 1); EmitVertex(); } }",
                       "out vec4 color; void main() { color = vec4(1, gl_Layer == 2, 0, 1); }"));
    // Only layer 1 of the three is attached, so the shader's 2 names another layer that exists but
    // is not the target.
    const GLuint layers = BindNewTexture(GL_TEXTURE_2D_ARRAY);
    glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, GL_RGBA8, 16, 16, 3);
    for (const GLuint framebuffer : {0u, BindNewFramebuffer()}) {
        // BindNewFramebuffer has already run when the list was built, so the first pass must bind
        // 0 again.
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        if (framebuffer) glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, layers, 0, 1);
        glDrawArrays(GL_POINTS, 0, 1);
        EXPECT_EQ(ReadPixel(8, 8), kYellow) << framebuffer;
    }
}

TEST_P(GeometryTest, AFramebufferWithoutImagesHasItsLayers) {
    // With nothing attached, size and layers come from the parameters below; a layer count above 0
    // makes the framebuffer layered.
    BindNewFramebuffer();
    for (const auto& [parameter, value] : {std::pair{GL_FRAMEBUFFER_DEFAULT_WIDTH, 8},
                                           {GL_FRAMEBUFFER_DEFAULT_HEIGHT, 8},
                                           {GL_FRAMEBUFFER_DEFAULT_LAYERS, 3}})
        glFramebufferParameteri(GL_FRAMEBUFFER, parameter, value);
    // Four invocations send a point each to layers 0 to 3, one more than there are. Each fragment
    // adds 5 to the entry of its layer, so 5 means exactly one fragment, and the entry of layer 3
    // has to stay 0.
    glUseProgram(
        Build(kVertexNumbers,
              "layout(points, invocations = 4) in; layout(points, max_vertices = 1) out; void main() {"
              "  gl_Layer = gl_InvocationID; gl_Position = gl_in[0].gl_Position; EmitVertex(); }",
              "layout(std430, binding = 0) buffer B { uint n[4]; }; void main() { atomicAdd(n[gl_Layer], "
              "5u); }"));
    // The shader only adds, so the buffer has to start with zeros.
    NewIndexedBuffer(GL_SHADER_STORAGE_BUFFER, 0, Words(4));
    glViewport(0, 0, 8, 8);
    glDrawArrays(GL_POINTS, 0, 1);
    // Without the barrier the application may read the buffer before the writes of the fragments
    // are visible to it.
    glMemoryBarrier(GL_BUFFER_UPDATE_BARRIER_BIT);
    EXPECT_EQ(ReadBuffer<uint32_t>(GL_SHADER_STORAGE_BUFFER, 4), (Words{5, 5, 5, 0}));
}

// Also when another program is in use by the time that the application asks.
TEST_P(GeometryTest, AQueryCountsWhatTheShaderHasMade) {
    const GLuint program = Build(kVertexNumbers,
                                 "layout(points) in; layout(points, max_vertices = 3) out;"
                                 "void main() { for (int i = 0; i < 3; ++i) EmitVertex(); }",
                                 "void main() {}");
    const GLuint plain = BuildProgram(kVertexNumbers, "void main() {}");
    GLuint queries[2];
    glGenQueries(2, queries);
    for (const GLuint query : queries) {
        glUseProgram(query == queries[0] ? program : plain);
        glBeginQuery(GL_PRIMITIVES_GENERATED, query);
        glDrawArrays(GL_POINTS, 0, 2);
        glEndQuery(GL_PRIMITIVES_GENERATED);
    }
    // Two points times three vertices, asked for while the plain program is in use.
    EXPECT_EQ(QueryResult(queries[0]), 6u);
    glUseProgram(program);
    // This draw comes after the end of the second query and must not add to its 2.
    glDrawArrays(GL_POINTS, 0, 1);
    EXPECT_EQ(QueryResult(queries[1]), 2u);
}

// Each kind of draw makes another number of primitives of two points.
TEST_P(GeometryTest, AQueryAddsUpDrawsWithDifferentLastStages) {
    const std::string fragment = "void main() {}";
    const struct {
        GLuint program;
        GLenum mode;
        // The count for a draw of two vertices, which is what each draw below has.
        GLuint primitives;
    } draws[] = {
        {BuildProgram(kVertexNumbers, fragment), GL_POINTS, 2},
        {Build(kVertexNumbers,
               "layout(points) in; layout(points, max_vertices = 3) out;"
               "void main() { for (int i = 0; i < 3; ++i) { gl_Position = vec4(1); EmitVertex(); } }",
               fragment),
         GL_POINTS, 2 * 3},
        {BuildProgram(
             {{GL_VERTEX_SHADER, kVertexNumbers},
              {GL_TESS_CONTROL_SHADER,
               "layout(vertices = 1) out; void main() {"
               "  gl_TessLevelOuter[0] = 5.; gl_TessLevelOuter[1] = 1.; }"},
              {GL_TESS_EVALUATION_SHADER, "layout(isolines) in; void main() { gl_Position = vec4(1); }"},
              {GL_FRAGMENT_SHADER, fragment}}),
         GL_PATCHES, 2 * 5},
    };
    // The default of 3 vertices would make no patch out of two. With 1 there are two patches, each
    // turned into 5 isolines of one segment, so the draw counts 10.
    glPatchParameteri(GL_PATCH_VERTICES, 1);
    // Indices into draws. {0, 2, 1}, for example, must add up to 2 + 10 + 6 = 18.
    for (const std::vector<int>& order :
         std::vector<std::vector<int>>{{0, 1}, {1, 0}, {0, 2, 1}, {2, 2, 0, 1, 1, 0}}) {
        for (const bool discards : {false, true}) {
            // Primitives are counted before rasterization, so the sum has to be the same with the
            // discard.
            if (discards) glEnable(GL_RASTERIZER_DISCARD);
            for (const bool flushes : {false, true}) {
                GLuint expected = 0;
                const GLuint counted = QueryAround(GL_PRIMITIVES_GENERATED, [&] {
                    for (const int i : order) {
                        glUseProgram(draws[i].program);
                        glDrawArrays(draws[i].mode, 0, 2);
                        expected += draws[i].primitives;
                        // The flush can send off the earlier draws while the query is still open;
                        // their counts have to stay in the sum.
                        if (flushes) glFlush();
                    }
                });
                EXPECT_EQ(counted, expected)
                    << order.size() << " draws, the first " << order[0] << (flushes ? ", flushed" : "")
                    << (discards ? ", discarded" : "");
            }
            glDisable(GL_RASTERIZER_DISCARD);
        }
    }
}

TEST_P(GeometryTest, InterfacesOfEveryShapeArrive) {
    // Put before all three stages, since a struct that passes between stages must be declared
    // alike in both.
    const std::string types = "precision highp float; precision highp int; struct S { vec2 a; float b[2]; };";
    // The vertex shader mixes gl_VertexID into constants. check compares each input with the
    // number in u of the same vertex, so exchanged vertices show too. The result travels as good,
    // 1 at all corners if all is well. The geometry shader has its own #version because #extension
    // must come after it and before the declarations.
    const GLuint program = Build(
        types +
            "in vec4 position; out Block { vec3 x; S s; mat2 m; } block; flat out uvec2 u; centroid out vec4 "
            "c;"
            "void main() { gl_Position = position; gl_PointSize = 3.; u = uvec2(gl_VertexID, 7);"
            "  c = vec4(gl_VertexID); block.x = vec3(1, 2, gl_VertexID); block.s = S(vec2(3, 4), "
            "float[](5., 6.)); block.m = mat2(7, 8, 9, gl_VertexID); }",
        "#version 320 es\n#extension GL_EXT_geometry_point_size : require\n" + types +
            "layout(triangles) in; layout(triangle_strip, max_vertices = 3) out;"
            "in Block { vec3 x; S s; mat2 m; } block[3]; flat in uvec2 u[]; centroid in vec4 c[3];"
            "in gl_PerVertex { highp vec4 gl_Position; highp float gl_PointSize; } gl_in[];"
            "out gl_PerVertex { highp vec4 gl_Position; };"
            "out Other { float good; flat S s; }; out vec4 unused;"
            "bool check(int i) { float n = float(u[i].x); return block[i].x == vec3(1, 2, n) &&"
            "  block[i].s == S(vec2(3, 4), float[](5., 6.)) && block[i].m[1] == vec2(9, n) && u[i].y == 7u &&"
            "  c[i] == vec4(n) && gl_in[i].gl_PointSize == 3.; }"
            "void main() { vec4 all[3] = c; for (int i = 0; i < 3; ++i) {"
            "  good = float(check(i) && all[i] == c[i]); s = block[i].s; gl_Position = gl_in[i].gl_Position;"
            "  EmitVertex(); } }",
        types +
            "in Other { float good; flat S s; }; out vec4 color;"
            "void main() { color = good == 1. && s.b[1] == 6. ? vec4(0, 1, 0, 1) : vec4(1, 0, 0, 1); }");
    // Blue afterwards means that nothing was drawn, red that a value arrived wrong.
    Clear(kBlue);
    glUseProgram(program);
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
}

// A TEST_P does not run by itself; here the tests above get their runs, one for each value of
// StateRoutes().
INSTANTIATE_FOR_WAYS(GeometryTest, StateRoutes());

}  // namespace
