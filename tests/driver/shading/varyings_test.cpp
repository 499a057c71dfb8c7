// What the stages hand on to each other, when there is a lot of it.

#include "tests/driver/shading/shadingtest.h"

namespace {

// A value that each stage gets from the one before.
struct Varying {
    // All four are GLSL text that is pasted into the shaders. `value` is both assigned and
    // compared with ==, so it must be exact in a float. Integers need `flat`, as they can't be
    // interpolated.
    std::string qualifier, type, name, value;
};

// 60 of them go beside a block, where there are 31 vectors.
std::vector<Varying> Varyings() {
    std::vector<Varying> varyings = {{"flat", "uvec2", "u", "uvec2(-1, 7)"},
                                     {"centroid", "vec3", "v", "vec3(8, 9, 10)"},
                                     {"", "mat2", "m", "mat2(11, 12, 13, 14)"},
                                     {"flat", "int", "i", "-15"}};
    // Adds f4 = 4.5 up to f59 = 59.5. These 56 floats would take 56 vectors at one each, but 14 at
    // four to a vector.
    while (varyings.size() < 60) {
        const std::string number = std::to_string(varyings.size());
        varyings.push_back({"", "float", "f" + number, number + ".5"});
    }
    return varyings;
}
// These hold 46 numbers and the variables of Varyings() 66. Together that is 112, or 28 full
// vectors, so little room may be lost in packing. The type S has to be declared ahead of them,
// which the test's `head` does.
const Varying kMembers[] = {{"", "float", "a", "20."},
                            {"", "S", "s", "S(21., vec2(22, 23), float[](24., 25.))"},
                            {"", "float", "b", "26."},
                            {"", "float[9]", "d", "float[](1., 2., 3., 4., 5., 6., 7., 8., 9.)"},
                            {"flat", "int[9]", "e", "int[](2, 3, 4, 5, 6, 7, 8, 9, 10)"},
                            {"", "float[9]", "f", "float[](3., 4., 5., 6., 7., 8., 9., 10., 11.)"},
                            {"", "float[9]", "g", "float[](4., 5., 6., 7., 8., 9., 10., 11., 12.)"},
                            {"flat", "ivec3", "c", "ivec3(27, 28, 29)"}};

const std::map<GLenum, GLbitfield> kStageBits = {{GL_VERTEX_SHADER, GL_VERTEX_SHADER_BIT},
                                                 {GL_TESS_CONTROL_SHADER, GL_TESS_CONTROL_SHADER_BIT},
                                                 {GL_TESS_EVALUATION_SHADER, GL_TESS_EVALUATION_SHADER_BIT},
                                                 {GL_GEOMETRY_SHADER, GL_GEOMETRY_SHADER_BIT},
                                                 {GL_FRAGMENT_SHADER, GL_FRAGMENT_SHADER_BIT}};

// The variables between two stages are told apart by a letter.
class Interface {
public:
    explicit Interface(char letter) : letter(letter) {}

    std::string Name(const std::string& name) const { return letter + name; }
    // The string is made first, because adding a char to a literal would only move a pointer.
    std::string BlockName() const { return std::string("Block") + letter; }

    // `dimension` is "[]" where a stage sees the vertices of a whole primitive or patch. For the
    // letter b, "out" and "[]" this gives "flat out uvec2 bu[];" and so on, then "out Blockb { ...
    // } bblock[];". Writer and reader must use the same letter, as names are what links them.
    std::string Declare(const std::string& direction, const std::string& dimension = "") const {
        std::string text;
        for (const Varying& each : Varyings())
            text += each.qualifier + " " + direction + " " + each.type + " " + letter + each.name +
                    dimension + ";";
        text += direction + " " + BlockName() + " { ";
        for (const Varying& each : kMembers) text += each.qualifier + " " + each.type + " " + each.name + ";";
        return text + " } " + letter + "block" + dimension + ";";
    }
    // Statements, or conditions, for all of them.
    std::string ForEach(const std::string& index, const auto& write) const {
        std::string text;
        // The index follows a plain variable's name but comes before a member's: "bu[0]" as
        // against "bblock[0].a".
        for (const Varying& each : Varyings()) text += write(letter + each.name + index, each);
        for (const Varying& each : kMembers)
            text += write(letter + ("block" + index + "." + each.name), each);
        return text;
    }
    std::string Set() const {
        return ForEach(
            "", [](const std::string& name, const Varying& each) { return name + "=" + each.value + ";"; });
    }
    std::string CopyFrom(const Interface& before, const std::string& from, const std::string& to = "") const {
        return ForEach(to, [&](const std::string& name, const Varying& each) {
            // Only members have a dot in their name, which holds as long as no index passed in has
            // one. Copying from c to d with "[i]" gives "du=cu[i];" and "dblock.a=cblock[i].a;".
            const bool isMember = name.find('.') != std::string::npos;
            return name + "=" + before.letter +
                   (isMember ? "block" + from + "." + each.name : each.name + from) + ";";
        });
    }
    // Each condition ends in "&&", and the final "true" closes the chain. Structures and arrays
    // are compared whole.
    std::string AreRight() const {
        return ForEach("", [](const std::string& name,
                              const Varying& each) { return name + "==" + each.value + "&&"; }) +
               "true";
    }

private:
    char letter;
};

using VaryingsTest = ShadingTest;

// In one program and in a program for each stage. Transform feedback finds them too.
TEST_F(VaryingsTest, SmallOnesShareVectors) {
    const std::string head =
        "#version 320 es\nprecision highp float; precision highp int;"
        "struct S { float x; vec2 y; float z[2]; };";
    // DIRECTION is a macro that the control shader defines as "patch out" and the evaluation
    // shader as "patch in", so one text declares the 100 values for both.
    std::string patches, setPatches, arePatchesRight = "true";
    for (int i = 0; i < 100; ++i) {
        const std::string name = "p" + std::to_string(i), value = std::to_string(i) + ".";
        patches += "DIRECTION float " + name + ";";
        setPatches += name + "=" + value + ";";
        arePatchesRight += "&&" + name + "==" + value;
    }
    // One triangle that reaches past the viewport and so covers all of it.
    const float corners[] = {-1, -1, 3, -1, -1, 3};
    NewBuffer(GL_ARRAY_BUFFER, sizeof corners, corners);
    glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
    glEnableVertexAttribArray(0);
    glPatchParameteri(GL_PATCH_VERTICES, 3);
    glViewport(0, 0, 8, 4);
    for (const Stages stages : {Stages::None, Stages::Geometry, Stages::Tessellation, Stages::Both}) {
        // Relies on the order of the enumerators: Tessellation and Both must come after None and
        // Geometry.
        const bool tessellates = stages >= Stages::Tessellation;
        // The interface that the latest stage has written. Each optional stage reads from it and
        // then puts its own in its place, so the fragment shader judges a, c or d, whichever came
        // last.
        Interface last('a');
        std::vector<Source> sources = {
            {GL_VERTEX_SHADER, "layout(location = 0) in vec4 position;" + last.Declare("out") +
                                   "void main() { gl_Position = position;" + last.Set() + "}"}};
        if (tessellates) {
            const Interface control('b'), evaluation('c');
            sources.push_back(
                {GL_TESS_CONTROL_SHADER,
                 "layout(vertices = 3) out;\n#define DIRECTION patch out\n" + patches +
                     last.Declare("in", "[]") + control.Declare("out", "[]") +
                     "void main() { gl_out[gl_InvocationID].gl_Position = "
                     "gl_in[gl_InvocationID].gl_Position;" +
                     control.CopyFrom(last, "[gl_InvocationID]", "[gl_InvocationID]") + setPatches +
                     "gl_TessLevelOuter = float[](1., 1., 1., 1.); gl_TessLevelInner = float[](1., 1.); }"});
            // The vertices all carry the same values, so copying from vertex 2 will do. The
            // fragment shader can't see the patch values; if one is wrong, the flat integer `ci`
            // becomes 0 instead of -15, and the judgement there fails. The position is the three
            // corners weighted by gl_TessCoord.
            sources.push_back(
                {GL_TESS_EVALUATION_SHADER,
                 "layout(triangles) in;\n#define DIRECTION patch in\n" + patches +
                     control.Declare("in", "[]") + evaluation.Declare("out") + "void main() {" +
                     evaluation.CopyFrom(control, "[2]") + "if (!(" + arePatchesRight +
                     ")) ci = 0; gl_Position = mat3x4(gl_in[0].gl_Position, gl_in[1].gl_Position, "
                     "gl_in[2].gl_Position) * gl_TessCoord; }"});
            last = evaluation;
        }
        if (stages == Stages::Geometry || stages == Stages::Both) {
            const Interface geometry('d');
            sources.push_back(
                {GL_GEOMETRY_SHADER, "layout(triangles) in; layout(triangle_strip, max_vertices = 3) out;" +
                                         last.Declare("in", "[]") + geometry.Declare("out") +
                                         "void main() { for (int i = 0; i < 3; ++i) { gl_Position = "
                                         "gl_in[i].gl_Position;" +
                                         geometry.CopyFrom(last, "[i]") + "EmitVertex(); } }"});
            last = geometry;
        }
        sources.push_back({GL_FRAGMENT_SHADER, Judge(last.Declare("in"), last.AreRight())});

        // The same sources are built twice: attached to one program, and as a separable program
        // for each stage in a pipeline.
        const GLuint whole = glCreateProgram(), pipeline = Gen(glGenProgramPipelines);
        glBindProgramPipeline(pipeline);
        for (const auto& [stage, text] : sources) {
            const std::string source = head + text;
            const char* pointer = source.c_str();
            glAttachShader(whole, CompileShader(stage, source));
            glUseProgramStages(pipeline, kStageBits.at(stage), glCreateShaderProgramv(stage, 1, &pointer));
        }
        // A block's member is captured under the name of the block, not of its instance. The three
        // take 1 + 3 + 2 = 6 floats per vertex, which sets the buffer's size and the expected
        // array below.
        const std::string names[] = {last.Name("f59"), last.Name("v"), last.BlockName() + ".s.y"};
        const char* captured[] = {names[0].c_str(), names[1].c_str(), names[2].c_str()};
        glTransformFeedbackVaryings(whole, 3, captured, GL_INTERLEAVED_ATTRIBS);
        glLinkProgram(whole);

        NewIndexedBuffer(GL_TRANSFORM_FEEDBACK_BUFFER, 0, std::vector<GLuint>(3 * 6));
        // Program 0 leaves drawing to the bound pipeline. Only `whole` was linked with varyings to
        // capture, so feedback runs for it alone, and the buffer read afterwards holds its three
        // vertices.
        for (const GLuint program : {whole, 0u}) {
            glUseProgram(program);
            Clear(kBlue);
            if (program) glBeginTransformFeedback(GL_TRIANGLES);
            glDrawArrays(tessellates ? GL_PATCHES : GL_TRIANGLES, 0, 3);
            if (program) glEndTransformFeedback();
            EXPECT_TRUE(PixelsAre({0, 0, 8, 4}, kGreen))
                << "stages " << int(stages) << (program ? " in one program" : " apart");
        }
        for (const auto& vertex : ReadBuffer<std::array<float, 6>>(GL_TRANSFORM_FEEDBACK_BUFFER, 3))
            EXPECT_EQ(vertex, (std::array{59.5f, 8.f, 9.f, 10.f, 22.f, 23.f}));
    }
}

// Each stage reads what the one before has written. The last clips with it.
TEST_F(VaryingsTest, DistancesPassThroughEveryStage) {
    const std::string head =
        "#version 320 es\n#extension GL_EXT_clip_cull_distance : require\nprecision highp float;";
    const std::string redeclared =
        "gl_PerVertex { vec4 gl_Position; float gl_ClipDistance[6]; float gl_CullDistance[2]; }";
    // Copies just the distances that the vertex shader writes. The highest indices used, 5 and 1,
    // agree with the sizes 6 and 2 in `redeclared`.
    const auto copy = [](const std::string& to, const std::string& from) {
        std::string text;
        for (const char* each :
             {"gl_Position", "gl_ClipDistance[0]", "gl_ClipDistance[5]", "gl_CullDistance[1]"})
            text += to + each + " = " + from + "." + each + ";";
        return text;
    };
    // The distances clip to x >= 0 and y <= .5, and cull where z is negative. At levels of 1 the
    // only vertices are the patch's corners, so the evaluation shader picks the input vertex whose
    // weight is 1 and hands it on unchanged.
    const std::string
        vertex = head +
                 "in vec4 position; void main() { gl_Position = position; gl_ClipDistance[0] = "
                 "position.x; gl_ClipDistance[5] = .5 - position.y;"
                 "  gl_CullDistance[1] = position.z; }",
        control = head + "layout(vertices = 3) out; void main() {" +
                  copy("gl_out[gl_InvocationID].", "gl_in[gl_InvocationID]") +
                  "gl_TessLevelOuter = float[](1., 1., 1., 1.); gl_TessLevelInner = float[](1., 1.); }",
        evaluation = head +
                     "\n#define VERTEX(i) gl_in[i]\n"
                     "layout(triangles) in; void main() {"
                     "  int i = gl_TessCoord.x == 1. ? 0 : gl_TessCoord.y == 1. ? 1 : 2;" +
                     copy("", "VERTEX(i)") + "}",
        geometry = head + "layout(triangles) in; layout(triangle_strip, max_vertices = 3) out; in " +
                   redeclared + " gl_in[]; out " + redeclared +
                   "; void main() { for (int i = 0; i < gl_in.length(); ++i) {" + copy("", "gl_in[i]") +
                   "EmitVertex(); } }",
        fragment = Judge("", "true");
    const GLuint programs[] = {
        BuildProgram(vertex, fragment),
        BuildProgram(
            {{GL_VERTEX_SHADER, vertex}, {GL_GEOMETRY_SHADER, geometry}, {GL_FRAGMENT_SHADER, fragment}}),
        BuildProgram({{GL_VERTEX_SHADER, vertex},
                      {GL_TESS_CONTROL_SHADER, control},
                      {GL_TESS_EVALUATION_SHADER, evaluation},
                      {GL_FRAGMENT_SHADER, fragment}}),
        BuildProgram({{GL_VERTEX_SHADER, vertex},
                      {GL_TESS_CONTROL_SHADER, control},
                      {GL_TESS_EVALUATION_SHADER, evaluation},
                      {GL_GEOMETRY_SHADER, geometry},
                      {GL_FRAGMENT_SHADER, fragment}}),
    };
    // Clip distances count only when enabled, one by one. Cull distances have no such switch.
    glEnable(GL_CLIP_DISTANCE0_EXT);
    glEnable(GL_CLIP_DISTANCE5_EXT);
    glPatchParameteri(GL_PATCH_VERTICES, 3);
    for (const GLuint& program : programs) {
        SCOPED_TRACE(&program - programs);
        // The last two programs tessellate and so accept only patches. Iterating by reference is
        // what makes the address give the index.
        const GLenum mode = &program >= &programs[2] ? GL_PATCHES : GL_TRIANGLES;
        glUseProgram(program);
        // At -.5 the cull distance is negative at all three corners, so the whole triangle goes.
        // At .5 it stays and is clipped to the right half and the lower three quarters: 32 of 64
        // columns, 48 of 64 rows.
        for (const float z : {-.5f, .5f}) {
            Clear(kBlue);
            const float corners[] = {-1, -1, z, 3, -1, z, -1, 3, z};
            NewBuffer(GL_ARRAY_BUFFER, sizeof corners, corners);
            glVertexAttribPointer(0, 3, GL_FLOAT, GL_FALSE, 0, nullptr);
            glEnableVertexAttribArray(0);
            glDrawArrays(mode, 0, 3);
            EXPECT_TRUE(z < 0 ? PixelsAre(Whole(), kBlue) : PixelsAre({32, 0, 32, 48}, kGreen, kBlue));
        }
        // Between two draws, one distance stops clipping.
        glDisable(GL_CLIP_DISTANCE0_EXT);
        // Draws the corners of the last round, z = .5, over its picture without clearing. The
        // right half is green already; the left half now joins it, while distance 5 still cuts at
        // row 48.
        glDrawArrays(mode, 0, 3);
        EXPECT_TRUE(PixelsAre({0, 0, 64, 48}, kGreen, kBlue));
        // Turned on again for the next program, whose first draws expect both distances to clip.
        glEnable(GL_CLIP_DISTANCE0_EXT);
    }
}

}  // namespace
