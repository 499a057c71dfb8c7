// Tessellation: how patches are divided, and what the stages hand on.

#include <cmath>

#include "tests/harness/renderways.h"

namespace {

// Tests tessellation by what comes out of it: the number of primitives, the pixels covered, the
// values captured by transform feedback, and a colour judged in the last of five separate stages.
// Divide builds a program whose levels are uniforms and SetLevels fills them, so one program can
// be drawn with many levels. The fragment shader writes .2, which is 51 of 255; where blending
// adds up the layers, a gap stays at 0 and a pixel covered twice reaches 102.
const std::string kVertex = "in vec4 position; void main() { gl_Position = position; }";
const std::string kFragment = "out vec4 color; void main() { color = vec4(.2); }";

class TessellationTest : public RenderWayTest {
protected:
    // A program whose levels are uniforms; the patches keep their vertices. `domain` is the layout.
    static GLuint Divide(int vertices, const std::string& domain, const std::string& body) {
        // The control shader reads gl_in at its own invocation's index, so GL_PATCH_VERTICES must
        // be at least `vertices`.
        return BuildProgram(
            {{GL_VERTEX_SHADER, kVertex},
             {GL_TESS_CONTROL_SHADER,
              "layout(vertices = " + std::to_string(vertices) +
                  ") out; uniform vec4 outer; uniform vec2 inner;"
                  "void main() { gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position;"
                  "  for (int i = 0; i < 4; ++i) gl_TessLevelOuter[i] = outer[i];"
                  "  for (int i = 0; i < 2; ++i) gl_TessLevelInner[i] = inner[i]; }"},
             {GL_TESS_EVALUATION_SHADER, "layout(" + domain + ") in; void main() { " + body + " }"},
             {GL_FRAGMENT_SHADER, kFragment}});
    }

    // The first four levels are the outer ones, the last two the inner ones. glUniform writes to
    // the current program, hence glUseProgram first; the program stays current for the draw that
    // follows.
    static void SetLevels(GLuint program, const std::array<float, 6>& levels) {
        glUseProgram(program);
        glUniform4fv(glGetUniformLocation(program, "outer"), 1, &levels[0]);
        glUniform2fv(glGetUniformLocation(program, "inner"), 1, &levels[4]);
    }
};

TEST_P(TessellationTest, LevelsSayHowManyPrimitivesThereAre) {
    // Fills levels that the domain ignores, such as the fourth outer one of a triangle. In an
    // outer level that the domain does use, zero or NaN drops the whole patch, which the rows with
    // 0 primitives expect.
    const float none = 0;
    const float unknown = NAN;
    // For triangles with outer levels 1, 2, 3 and inner level 4, the border has 6 segments and the
    // ring inside it 6 more. That gives 6 + 6 triangles between them and 6 around the centre, with
    // 6 + 6 + 1 points. Fractional odd spacing rounds up to an odd number and stops at 63, so 99,
    // 63, 64 and 1 make 63 * 3 + 1 = 190 border segments. The first level of isolines counts lines
    // and ignores the spacing.
    const struct {
        const char* layout;
        std::array<float, 6> levels;  // outer, inner
        GLuint primitives, points;
    } cases[] = {
        {"triangles", {1, 1, 1, none, 1}, 1, 3},
        {"triangles", {1, 1, 1, none, 2.5f}, 7, 6},
        {"triangles", {1, 2, 3, none, 4}, 6 + 6 + 6, 6 + 6 + 1},
        {"triangles, fractional_odd_spacing", {3, 3, 3, none, 1}, 13, 12},
        {"triangles", {1, none, 1, 1, 5}, 0, 0},
        {"triangles", {1, 1, unknown, 1, 5}, 0, 0},
        {"quads", {1, 1, 1, 1, 1, 1}, 2, 4},
        {"quads", {1, 2, 3, 4, 4, 3}, 10 + 6 + 4, 10 + 6},
        {"quads, fractional_even_spacing", {1, 1, 1, 1, 1, 1}, 8, 9},
        {"quads, fractional_odd_spacing", {99, 63, 64, 1, 1, 1}, 190 + 4 + 2, 190 + 4},
        {"isolines", {3, 2.5f}, 9, 12},
        {"isolines, fractional_odd_spacing", {2, 2}, 6, 8},
    };
    // With one vertex to a patch, the three vertices drawn below are three patches, hence the
    // factor 3 in the expected count.
    glPatchParameteri(GL_PATCH_VERTICES, 1);
    for (const auto& c : cases) {
        for (const bool points : {false, true}) {
            // All vertices fall on one point, so nothing is rasterized. The query counts before
            // clipping and rasterization, which is also why discarding must not change the result.
            SetLevels(
                Divide(1, std::string(c.layout) + (points ? ", point_mode" : ""), "gl_Position = vec4(2);"),
                c.levels);
            for (const bool discards : {false, true}) {
                if (discards) glEnable(GL_RASTERIZER_DISCARD);
                EXPECT_EQ(QueryAround(GL_PRIMITIVES_GENERATED, [] { glDrawArrays(GL_PATCHES, 0, 3); }),
                          3 * (points ? c.points : c.primitives))
                    << c.layout << (points ? " as points" : "") << (discards ? ", discarded" : "");
                glDisable(GL_RASTERIZER_DISCARD);
            }
        }
    }
}

// Two patches with a common edge. Each pixel is added to once.
TEST_P(TessellationTest, PatchesCoverTheirAreaOnce) {
    // Two vertices are enough for a patch, as they are opposite corners: mix takes x and y by
    // separate weights.
    const std::string quad =
        "gl_Position = vec4(mix(gl_in[0].gl_Position.xy, gl_in[1].gl_Position.xy, "
        "gl_TessCoord.xy), 0, 1);";
    const std::string triangle =
        "gl_Position = gl_in[0].gl_Position * gl_TessCoord.x + gl_in[1].gl_Position * gl_TessCoord.y + "
        "gl_in[2].gl_Position * gl_TessCoord.z;";
    // The quads meet at x = 0, the triangles on the diagonal from (-1, 1) to (1, -1). Each pair
    // fills the whole target, and each patch runs counterclockwise when its layout says ccw.
    const std::vector<float> quads = {-1, -1, 0, 1, 0, -1, 1, 1},
                             triangles = {-1, 1, 1, -1, 1, 1, -1, -1, 1, -1, -1, 1};
    const struct {
        const char* layout;
        const std::string& body;
        const std::vector<float>& positions;
        bool clockwise;
    } cases[] = {
        {"quads, ccw", quad, quads, false},
        {"quads, fractional_even_spacing, cw", quad, quads, true},
        {"triangles, fractional_odd_spacing, ccw", triangle, triangles, false},
        {"triangles, cw", triangle, triangles, true},
    };
    glEnable(GL_BLEND);
    glBlendFunc(GL_ONE, GL_ONE);
    glEnable(GL_CULL_FACE);
    glEnableVertexAttribArray(0);
    for (const auto& c : cases) {
        // Two floats to a vertex and two patches to a list: 8 floats make 2 vertices per patch, 12
        // make 3.
        const int vertices = int(c.positions.size()) / 4;
        const GLuint program = Divide(vertices, c.layout, c.body);
        glPatchParameteri(GL_PATCH_VERTICES, vertices);
        NewBuffer(GL_ARRAY_BUFFER, c.positions);
        glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
        // The common edge takes outer level 2 in the first patch and outer level 0 in the second,
        // for quads and triangles alike. These two must stay equal in every set, or the edge would
        // be divided differently on its two sides.
        for (const std::array<float, 6>& levels :
             {std::array<float, 6>{1, 1, 1, 1, 1, 1}, {5.3f, 2, 5.3f, 7, 3, 4.6f}, {4, 4, 4, 4, 1, 9}}) {
            SetLevels(program, levels);
            for (const bool visible : {true, false}) {
                Clear(kTransparent);
                // Makes the winding the front one if the patches are to be seen, else the back
                // one. For a ccw layout, visible gives false == true and so GL_CCW; not visible
                // gives false == false, so GL_CW, and all is culled.
                glFrontFace(c.clockwise == visible ? GL_CW : GL_CCW);
                glDrawArrays(GL_PATCHES, 0, 2 * vertices);
                EXPECT_TRUE(PixelsAre(Whole(), visible ? Rgba{51, 51, 51, 51} : kTransparent))
                    << c.layout << ", " << levels[0];
            }
        }
    }
}

// Where the inner level is one, or just above a whole number, the inner vertices lie close to the edges. The
// edge between the patches is slanted, so that the snapping of vertices shows.
TEST_P(TessellationTest, ThinTrianglesCoverNothingTwice) {
    const std::string quad =
        "gl_Position = mix(mix(gl_in[0].gl_Position, gl_in[1].gl_Position, gl_TessCoord.x),"
        "                  mix(gl_in[2].gl_Position, gl_in[3].gl_Position, gl_TessCoord.x), gl_TessCoord.y);";
    // The common edge runs from (.3, -1) to (-.6, 1). It is the side u = 1 of the first patch and
    // u = 0 of the second.
    NewBuffer(GL_ARRAY_BUFFER, std::vector<float>{-1, -1, .3f, -1, -1, 1, -.6f, 1,  //
                                                  .3f, -1, 1, -1, -.6f, 1, 1, 1});
    glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
    glEnableVertexAttribArray(0);
    glPatchParameteri(GL_PATCH_VERTICES, 4);
    glEnable(GL_BLEND);
    glBlendFunc(GL_ONE, GL_ONE);
    for (const char* spacing : {"fractional_odd_spacing", "fractional_even_spacing"}) {
        const GLuint program = Divide(4, std::string("quads, ") + spacing, quad);
        for (int i = 0; i < 8; ++i) {
            // Fractional spacing adds two short segments that shrink to nothing as the level nears
            // the count below. With odd spacing, 3.0001 gives 5 segments: three of almost a third
            // and two of almost no length. i % 4 gives such levels to odd spacing (1.0001, 3.0001)
            // and to even spacing (2.0001, 4.0001). One value for all outer levels keeps the
            // common edge alike on both sides.
            const float edge = 3.7f + 5.1f * i, above = i % 4 + 1.0001f;
            SetLevels(program, {edge, edge, edge, edge, above, i % 2 ? 1 : edge});
            Clear(kTransparent);
            glDrawArrays(GL_PATCHES, 0, 8);
            EXPECT_TRUE(PixelsAre(Whole(), {51, 51, 51, 51})) << spacing << ", " << edge << ", " << above;
        }
    }
}

// More patches than the GPU takes at once; a patch has 3 vertices, then 5.
TEST_P(TessellationTest, InvocationsShareAPatch) {
    const std::string types = "struct S { vec2 a; int b; };";
    // The barriers order the control shader. Before the first, each invocation writes its own
    // `unread`, which its neighbour then reads. Before the second, invocation 4 sets s.a.y to 3
    // and invocation 1 sets p to (1, 2); only then may invocation 0 add them up to the (4, 2) that
    // the evaluation shader expects. Output vertices 3 and 4 take input vertices 0 and 1 again, by
    // i % 3.
    const GLuint program = BuildProgram(
        {{GL_VERTEX_SHADER,
          "out Block { int n; } block; flat out ivec2 w; void main() { gl_Position = vec4(gl_VertexID);"
          "  block.n = gl_VertexID + 10000 * gl_InstanceID; w = ivec2(gl_VertexID); }"},
         {GL_TESS_CONTROL_SHADER,
          types + "layout(vertices = 5) out; in Block { int n; } block[]; flat in ivec2 w[];"
                  "out Out { int n; float f[2]; } next[]; out int unread[]; patch out S s; patch out vec2 p;"
                  "void main() { int i = gl_InvocationID; unread[gl_InvocationID] = w[i % "
                  "gl_PatchVerticesIn].y + i;"
                  "  gl_out[gl_InvocationID].gl_Position = gl_in[i % 3].gl_Position;"
                  "  next[gl_InvocationID].n = block[i % 3].n; barrier();"
                  "  next[gl_InvocationID].f[1] = float(unread[(i + 1) % 5]);"
                  "  if (i == 4) { s.a.y = 3.; s.b = gl_PrimitiveID; }"
                  "  if (i == 1) { p = vec2(1, 2); gl_TessLevelOuter = float[](1., 1., 1., 1.); } barrier();"
                  "  if (i == 0) { p.x += s.a.y; gl_TessLevelInner = float[](1., 1.); } }"},
         {GL_TESS_EVALUATION_SHADER,
          types +
              "layout(isolines) in; in Out { int n; float f[2]; } next[]; patch in S s; patch in vec2 p;"
              "flat out ivec4 result; void main() { bool last = gl_TessCoord.x == 1.;"
              "  int first = 3 * gl_PrimitiveID;"
              "  bool good = s.b == gl_PrimitiveID && p == vec2(4, 2) && gl_PatchVerticesIn == 5 &&"
              "    gl_in[4].gl_Position.x == float(first + 1) && next[3].f[1] == float(first + 1 + 4) &&"
              "    gl_TessLevelOuter[1] == 1. && gl_TessLevelInner[0] == 1.;"
              "  result = ivec4(good, next[last ? 4 : 0].n, gl_PrimitiveID, last); gl_Position = vec4(0); }"},
         {GL_FRAGMENT_SHADER, "void main() {}"}});
    const char* captured = "result";
    // The choice of varyings takes effect only at the next link, so the program is linked again.
    glTransformFeedbackVaryings(program, 1, &captured, GL_INTERLEAVED_ATTRIBS);
    glLinkProgram(program);
    glUseProgram(program);
    constexpr int kPatches = 400;
    NewIndexedBuffer(GL_TRANSFORM_FEEDBACK_BUFFER, 0, std::vector<GLuint>(2 * kPatches * 2 * 4));
    glPatchParameteri(GL_PATCH_VERTICES, 3);
    glBeginTransformFeedback(GL_LINES);
    // The 2 vertices left over make no patch and must not run into the next instance, whose
    // patches count from 0 again.
    glDrawArraysInstanced(GL_PATCHES, 0, 3 * kPatches + 2, 2);
    glEndTransformFeedback();
    const auto results = ReadBuffer<std::array<int, 4>>(GL_TRANSFORM_FEEDBACK_BUFFER, 2 * kPatches * 2);
    for (int i = 0; i < int(results.size()); ++i) {
        // Two results make a line and 400 lines an instance. For i = 805, i / 2 is 402: patch 2 of
        // instance 1, far end, so the result is {1, 10007, 2, 1}.
        const int patch = i / 2 % kPatches, instance = i / 2 / kPatches;
        ASSERT_EQ(results[i], (std::array{1, 3 * patch + i % 2 + 10000 * instance, patch, i % 2})) << i;
    }
}

// Every stage has a program of its own.
TEST_P(TessellationTest, SeparateStagesWorkTogether) {
    // With no common link, the stages find each other's variables by location: a at 2, b at 1, c
    // at 3, d at 0, e at 5. The position travels this way and must equal the pixel's own place
    // from -1 to 1, with c = .5 as third component. The one patch has primitive ID 0, to which the
    // geometry shader adds 7.
    const std::pair<GLenum, std::string> stages[] = {
        {GL_VERTEX_SHADER,
         "layout(location = 0) in vec4 position; out gl_PerVertex { vec4 gl_Position; };"
         "layout(location = 2) out vec2 a; void main() { gl_Position = position; a = position.xy; }"},
        {GL_TESS_CONTROL_SHADER,
         "layout(vertices = 4) out; layout(location = 2) in vec2 a[]; layout(location = 1) out vec2 b[];"
         "layout(location = 3) patch out float c; in gl_PerVertex { vec4 gl_Position; } gl_in[];"
         "out gl_PerVertex { vec4 gl_Position; } gl_out[];"
         "void main() { gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position;"
         "  b[gl_InvocationID] = a[gl_InvocationID]; c = .5; gl_TessLevelOuter = float[](2., 3., 4., 5.);"
         "  gl_TessLevelInner = float[](3., 3.); }"},
        {GL_TESS_EVALUATION_SHADER,
         "layout(quads) in; layout(location = 1) in vec2 b[]; layout(location = 3) patch in float c;"
         "in gl_PerVertex { vec4 gl_Position; } gl_in[]; out gl_PerVertex { vec4 gl_Position; };"
         "layout(location = 0) out vec3 d; void main() { d = vec3(mix(b[0], b[3], gl_TessCoord.xy), c);"
         "  gl_Position = mix(mix(gl_in[0].gl_Position, gl_in[1].gl_Position, gl_TessCoord.x),"
         "                    mix(gl_in[2].gl_Position, gl_in[3].gl_Position, gl_TessCoord.x), "
         "gl_TessCoord.y); }"},
        {GL_GEOMETRY_SHADER,
         "layout(triangles) in; layout(triangle_strip, max_vertices = 3) out; layout(location = 0) in vec3 "
         "d[];"
         "in gl_PerVertex { vec4 gl_Position; } gl_in[]; out gl_PerVertex { vec4 gl_Position; };"
         "layout(location = 5) out vec3 e; void main() { for (int i = 0; i < 3; ++i) {"
         "  e = d[i]; gl_PrimitiveID = gl_PrimitiveIDIn + 7; gl_Position = gl_in[i].gl_Position; "
         "EmitVertex(); } }"},
        {GL_FRAGMENT_SHADER,
         "layout(location = 5) in vec3 e; uniform vec2 size; out vec4 color; void main() {"
         "  bool good = distance(e, vec3(gl_FragCoord.xy / size * 2. - 1., .5)) < .01 && gl_PrimitiveID == 7;"
         "  color = vec4(!good, good, 0, 1); }"}};
    const GLuint pipeline = Gen(glGenProgramPipelines);
    glBindProgramPipeline(pipeline);
    constexpr GLbitfield kBits[] = {GL_VERTEX_SHADER_BIT, GL_TESS_CONTROL_SHADER_BIT,
                                    GL_TESS_EVALUATION_SHADER_BIT, GL_GEOMETRY_SHADER_BIT,
                                    GL_FRAGMENT_SHADER_BIT};
    // Moves on with the loop, so kBits must keep the order of `stages`.
    const GLbitfield* bit = kBits;
    for (const auto& [stage, text] : stages) {
        const std::string source = "#version 320 es\nprecision highp float;" + text;
        const char* sources[] = {source.c_str()};
        const GLuint program = glCreateShaderProgramv(stage, 1, sources);
        char log[500] = "";
        glGetProgramInfoLog(program, sizeof log, nullptr, log);
        // glCreateShaderProgramv puts compile errors in the program's log too, so this covers
        // compiling and linking.
        EXPECT_STREQ(log, "");
        glUseProgramStages(pipeline, *bit++, program);
        // Set by program name, because no program is made current here; a current one would take
        // precedence over the pipeline.
        if (stage == GL_FRAGMENT_SHADER)
            glProgramUniform2f(program, glGetUniformLocation(program, "size"), setup.width, setup.height);
    }
    const float corners[] = {-1, -1, 1, -1, -1, 1, 1, 1};
    NewBuffer(GL_ARRAY_BUFFER, sizeof corners, corners);
    glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
    glEnableVertexAttribArray(0);
    glPatchParameteri(GL_PATCH_VERTICES, 4);
    Clear(kBlue);
    glDrawArrays(GL_PATCHES, 0, 4);
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
}

INSTANTIATE_FOR_WAYS(TessellationTest, StateRoutes());

}  // namespace
