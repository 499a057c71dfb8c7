// Which fragments a primitive has, and what they are told.

#include "tests/driver/shading/shadingtest.h"

namespace {

// Draws small shapes and checks which pixels they reach and which built-in values, varyings,
// uniforms and attributes the shaders see. Draw places vertices by pixel and clears first, so that
// untouched pixels can be compared too; most other tests fill the frame with DrawQuad. A GLSL
// condition goes through Judge or Holds and shows as green where it is true, which PixelsAre then
// looks for. Draw reads the frame's size from the shared setup at each call, so it follows a
// restart or a change of orientation.
class PrimitivesTest : public ShadingTest {
protected:
    // `points` are in pixels. `v` is the number of the vertex.
    void Draw(GLenum mode, const std::vector<float>& points, const std::string& fragment) {
        // Maps pixels to clip space: in a frame 64 wide, x = 16 becomes 16 / 64 * 2 - 1 = -0.5.
        GLuint program = BuildProgram(
            "in vec2 position; uniform vec2 size; flat out int v;"
            "void main() { gl_Position = vec4(position / size * 2. - 1., 0, 1); gl_PointSize = 4.; v = "
            "gl_VertexID; }",
            fragment);
        glUseProgram(program);
        glUniform2f(glGetUniformLocation(program, "size"), setup.width, setup.height);
        // The pointer is to client memory, read during glDrawArrays while `points` is still alive.
        // A buffer bound to GL_ARRAY_BUFFER would turn the address into an offset.
        glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, points.data());
        glEnableVertexAttribArray(0);
        Clear(kTransparent);
        glDrawArrays(mode, 0, points.size() / 2);
    }
};

// Each pixel is added to once, also where the shared edges run through its centre.
TEST_F(PrimitivesTest, NeighboursNeitherOverlapNorLeaveGaps) {
    struct Case {
        GLenum mode;
        std::vector<float> points;
        GlRect covered;
    };
    // Colours are summed, so a pixel drawn twice would hold 102 instead of 51, and a gap would
    // hold 0.
    glEnable(GL_BLEND);
    glBlendFunc(GL_ONE, GL_ONE);
    // Spokes of the fan run through pixel centres, as does the strip's edge at x = 8.5. A line
    // leaves out the pixel it ends in: from 20.5 by way of 9.5 to 2.5 it fills columns 3 to 20,
    // which are 18, and column 9 once. Points are 4 pixels wide, so those at 10 and 14 fill
    // columns 8 to 11 and 12 to 15.
    for (const Case& c :
         {Case{GL_TRIANGLE_FAN,
               {12.5, 12.5, 4, 4, 12.5, 4, 21, 4, 21, 12.5, 21, 21, 4, 21, 4, 4},
               {4, 4, 17, 17}},
          {GL_TRIANGLE_STRIP, {-9000, 2, -9000, 10, 8.5, 2, 8.5, 10, 9000, 2, 9000, 10}, {0, 2, 64, 8}},
          {GL_LINE_STRIP, {20.5, 3.5, 9.5, 3.5, 2.5, 3.5}, {3, 3, 18, 1}},
          {GL_LINES, {5.5, 2.5, 5.5, 9.5, 5.5, 9.5, 5.5, 100}, {5, 2, 1, 62}},
          {GL_POINTS, {10, 10, 14, 10}, {8, 8, 8, 4}}}) {
        Draw(c.mode, c.points, "out vec4 color; void main() { color = vec4(.2); }");
        EXPECT_TRUE(PixelsAre(c.covered, {51, 51, 51, 51}, kTransparent)) << c.mode;
    }
}

TEST_F(PrimitivesTest, FragmentsKnowWhereTheyAre) {
    InEveryOrientation([&] {
        EXPECT_TRUE(Holds("", "near(gl_FragCoord, vec4(uv * vec2(32, 16), .5, 1))"));
        // One pixel to the right adds 1 / 32 to uv.x, and one up adds 1 / 16 to uv.y, which the
        // scaling turns into 2.
        EXPECT_TRUE(Holds("", "near(vec4(dFdx(uv), dFdy(uv)) * 32., vec4(1, 0, 0, 2))"));
        EXPECT_TRUE(Holds(
            "", "near((interpolateAtOffset(uv, vec2(.25, -.25)) - uv).xyxy * 128., vec4(1, -2, 1, -2))"));

        // The last vertex provokes, and every other triangle of a strip is turned round.
        Draw(GL_TRIANGLE_STRIP, {0, 0, 32, 0, 0, 16, 32, 16},
             Judge("flat in int v;",
                   "gl_FrontFacing && v == 2 + gl_PrimitiveID && (v == 2) == (gl_FragCoord.x + 2. * "
                   "gl_FragCoord.y < 32.)"));
        // Primitive 0 ends with vertex 2 and lies below the diagonal x + 2y = 32; primitive 1 ends
        // with vertex 3 and lies above it.
        EXPECT_TRUE(PixelsAre(Whole(), kGreen));
        // The point covers x from 8 to 12 and y from 4 to 8. gl_PointCoord starts at the upper
        // left, so at y = 7.5 its second component is (7.5 - 8) / -4 = .125.
        Draw(GL_POINTS, {10, 6},
             Judge("", "near(gl_PointCoord.xyxy, (gl_FragCoord.xyxy - vec4(8)) / vec4(4, -4, 4, -4))"));
        EXPECT_TRUE(PixelsAre({8, 4, 4, 4}, kGreen, kTransparent));
    });
}

TEST_F(PrimitivesTest, VaryingsOfEveryShapeArrive) {
    std::string types =
        "#extension GL_NV_shader_noperspective_interpolation : require\n"
        "precision highp float; struct S { vec2 a; float b; };\n";
    // Multiplying the position by w keeps it in place on the screen but lets w differ between
    // fragments. An ordinary varying is corrected for perspective, so `w` equals 1 /
    // gl_FragCoord.w, while `straight` grows linearly over the 64 columns. The blocks match by the
    // name Block, although their instances are called `blocks` and `b`.
    glUseProgram(BuildProgram(
        "#version 320 es\n" + types +
            "in vec4 position; out mat2x3 m; out float f[3]; out S s; flat out uvec2 u; out Block { vec2 x; "
            "float y[2]; } blocks[2];"
            "noperspective out float straight; out float w;"
            "void main() { w = 2. + position.x; gl_Position = position * w; straight = position.x;"
            "  m = mat2x3(1, 2, 3, 4, 5, 6); f = float[](7., 8., 9.); s = S(vec2(1, 2), 3.); u = uvec2(-1, "
            "1);"
            "  blocks[0].x = vec2(4); blocks[0].y[1] = 5.; blocks[1].x = vec2(6); blocks[1].y[1] = 7.; }",
        Judge(
            "#version 320 es\n" + types +
                "in mat2x3 m; in float f[3]; in S s; flat in highp uvec2 u; in Block { vec2 x; float y[2]; } "
                "b[2];"
                "noperspective in float straight; in float w;",
            "m == mat2x3(1, 2, 3, 4, 5, 6) && f[u.y] == 8. && s == S(vec2(1, 2), 3.) && u.x == 0xFFFFFFFFu &&"
            "vec4(b[0].x.y, b[0].y[1], b[1].x.x, b[1].y[1]) == vec4(4, 5, 6, 7) &&"
            "near(vec4(straight, w, 0, 0), vec4(gl_FragCoord.x / 32. - 1., 1. / gl_FragCoord.w, 0, 0))")));
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
}

// More than the constant storage holds: the last of them are read from memory.
TEST_F(PrimitivesTest, UniformsOfEveryShapeArrive) {
    // `last` is a uniform, so the compiler can't know the indices. s[0].b is left unset and has to
    // be false, as uniforms start at zero.
    GLuint program = UseFragmentShader(Judge(
        "struct S { bool b; mat3 m; ivec2 i[2]; }; uniform S s[2]; uniform vec4 many[200]; uniform int last;",
        "s[last].b && s[last].b == true && !s[0].b && s[1].m[2] == vec3(7, 8, 9) && s[last].i[last] == "
        "ivec2(3, 4) &&"
        "many[199 * last] == vec4(1, 2, 3, 4) && gl_FragCoord.x > 0."));
    auto at = [&](const char* name) { return glGetUniformLocation(program, name); };
    const float nine[] = {1, 2, 3, 4, 5, 6, 7, 8, 9};
    // Values other than 0 mean true. The shader tests `b` alone and against `true`, so 5 has to
    // compare equal to true as well.
    glUniform1i(at("s[1].b"), 5);
    glUniformMatrix3fv(at("s[1].m"), 1, GL_FALSE, nine);
    glUniform2i(at("s[1].i[1]"), 3, 4);
    glUniform4fv(at("many[199]"), 1, nine);
    glUniform1i(at("last"), 1);
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
}

// All elements together would be more than a program can hold.
TEST_F(PrimitivesTest, ElementsOfStructuresTakeRoomWhereTheyAreUsed) {
    // A Light takes 9 * 4 + 1 = 37 vectors and 15 of them 555, but the shader reads just three
    // members.
    const GLuint program =
        UseFragmentShader(Judge("struct Light { mat4 shadow[9]; vec4 color; }; uniform Light lights[15];",
                                "lights[3].color == vec4(1, 2, 3, 4) && lights[14].color * "
                                "lights[14].shadow[8] == vec4(4, 3, 2, 1)"));
    // `turned` has its ones on the other diagonal, so multiplying by it reverses 1, 2, 3, 4.
    const float values[] = {1, 2, 3, 4}, turned[] = {0, 0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 0};
    auto at = [&](const char* name) { return glGetUniformLocation(program, name); };
    glUniform4fv(at("lights[3].color"), 1, values);
    glUniform4fv(at("lights[14].color"), 1, values);
    glUniformMatrix4fv(at("lights[14].shadow[8]"), 1, GL_FALSE, turned);
    EXPECT_EQ(at("lights[4].color"), -1);
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
}

// Even if each location is taken, and some more than once.
TEST_F(PrimitivesTest, AttributesOfTheFirstVersionMayShareALocation) {
    GLint count;
    glGetIntegerv(GL_MAX_VERTEX_ATTRIBS, &count);
    const GLuint program = glCreateProgram();
    std::string others, sum;
    // Locations 1 to count - 1 get one float each. The sum in the shader keeps them active, or
    // they would take no location.
    for (int i = 1; i < count; ++i) {
        const std::string name = "a" + std::to_string(i);
        others += "attribute float " + name + ";";
        sum += " + " + name;
        glBindAttribLocation(program, i, name.c_str());
    }
    // Bindings take effect when the program is linked, so they have to be made before.
    for (const char* name : {"x", "position", "xy"}) glBindAttribLocation(program, 0, name);
    // The names at location 0 see the same data, from which x, xy.y and position.zw put the
    // position together again. The others are given no array and read the default 0, so the sum
    // leaves y as it is.
    glAttachShader(
        program,
        CompileShader(GL_VERTEX_SHADER,
                      "#version 100\nattribute float x; attribute vec4 position; attribute vec2 xy;" +
                          others + "void main() { gl_Position = vec4(x, xy.y" + sum + ", position.zw); }"));
    glAttachShader(program, CompileShader(GL_FRAGMENT_SHADER,
                                          "#version 100\nvoid main() { gl_FragColor = vec4(0, 1, 0, 1); }"));
    glLinkProgram(program);
    glUseProgram(program);
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
}

TEST_F(PrimitivesTest, AStructureOfABlockMakesAnotherAndIndicesChooseChannels) {
    const GLuint program = UseFragmentShader(
        "struct Light { vec4 color; bool on; }; struct Hit { Light light; float t; };"
        "layout(std140) uniform Lights { Light lights[2]; }; uniform int last; out vec4 o;"
        "void main() { Hit hit = Hit(lights[last], 1.0); o = vec4(0);"
        "  for (int i = 0; i < 4 * last; ++i) o[i] = hit.light.on ? hit.light.color[i] : 0.5; }");
    constexpr GLuint kOne = 0x3F800000;
    // In std140 a Light fills 8 words, as its bool is padded to 16 bytes. lights[1] starts at word
    // 8 with the colour 0, 1, 0, 1, and word 12 is its `on`. Reading lights[0] instead would show
    // .5.
    NewIndexedBuffer(GL_UNIFORM_BUFFER, 0, {0, 0, 0, 0, 0, 0, 0, 0, 0, kOne, 0, kOne, 1, 0, 0, 0});
    glUniform1i(glGetUniformLocation(program, "last"), 1);
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
}

TEST_F(PrimitivesTest, DistancesClipAndCull) {
    glUseProgram(BuildProgram(
        "#version 320 es\n#extension GL_EXT_clip_cull_distance : require\n"
        "in vec4 position; void main() { gl_Position = position;"
        "  gl_ClipDistance[0] = position.x; gl_ClipDistance[gl_MaxClipDistances - 7] = .5 - position.y; "
        "gl_CullDistance[0] = position.z; }",
        Judge("", "true")));
    // Clip distances count only when enabled; cull distances need no switch.
    glEnable(GL_CLIP_DISTANCE0_EXT);
    glEnable(GL_CLIP_DISTANCE1_EXT);
    Clear(kBlue);
    // z is the cull distance and negative at each vertex, so the whole quad is dropped.
    DrawQuad(-0.5f);
    EXPECT_TRUE(PixelsAre(Whole(), kBlue));
    // The quad is now kept, but cut at x = 0, which is column 32, and at y = .5, which is row (.5
    // + 1) / 2 * 64 = 48.
    DrawQuad(0.5f);
    EXPECT_TRUE(PixelsAre({32, 0, 32, 48}, kGreen, kBlue));
}

// With four samples, an edge through the centre of a pixel covers two.
TEST_F(PrimitivesTest, SamplesAreCoveredOneByOne) {
    Restart({.samples = 4});
    struct Case {
        const char* body;
        int inside, edge;
    };
    // One sample of four adds 64. Samples 0 and 2 lie left of the edge, so a mask of 1 gives 64 in
    // both pixels, and sample 1 gives nothing on the edge. gl_SampleMaskIn has two bits set there:
    // two samples of .5 and two empty ones average .25, again 64.
    for (const Case& c :
         {Case{"color = vec4(1);", 255, 128},
          {"color = vec4(1); for (int i = 0; i < gl_SampleMask.length(); ++i) gl_SampleMask[i] = 1;", 64, 64},
          {"color = vec4(bitCount(gl_SampleMaskIn[0])) / 4.;", 255, 64},
          {"color = vec4(gl_SamplePosition.x < .25);", 64, 64},
          {"color = vec4(gl_SampleID == 1);", 64, 0},
          {"color = vec4(gl_NumSamples) / 8.;", 128, 64}}) {
        // The right side is the line x = 8.5, so pixel 7 lies inside and pixel 8 is halved.
        Draw(GL_TRIANGLES, {8.5, -100, 8.5, 100, -100, 0},
             std::string("out vec4 color; void main() {") + c.body + "}");
        EXPECT_NEAR(c.inside, ReadPixel(7, 5).g, 1) << c.body;
        EXPECT_NEAR(c.edge, ReadPixel(8, 5).g, 1) << c.body;
    }
}

// gl_Position is a member of a block without an instance name, too.
TEST_F(PrimitivesTest, NamelessBlocksAreToldApart) {
    // The members of blocks without an instance name share the global scope. Neither `a` nor `b`
    // is read, but the program has to link and draw all the same.
    glUseProgram(
        BuildProgram("in vec4 position; uniform A { float a; }; uniform B { float b; };"
                     "void main() { gl_Position = position; }",
                     Judge("", "true")));
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
}

}  // namespace
