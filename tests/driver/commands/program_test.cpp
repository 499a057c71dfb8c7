/*
 * Exercises shader, program and pipeline objects through their whole life: linking, relinking,
 * loading binaries, setting uniforms, describing interfaces and refusing misuse. A case builds its
 * programs from short sources, then judges the driver by pixels drawn, by values read back or by
 * the GL error raised. The current program and the bound pipeline are shared context state, and a
 * current program takes precedence, so pipeline cases must clear it before their draw counts.
 * Where a call should write nothing, variables start from sentinels such as 77 or -7, which must
 * survive it.
 */
#include "tests/harness/gltest.h"

namespace {

using ProgramTest = GlTest;

// The colour is pasted in as an expression, so it may name whatever the declarations put in front
// of it. The text carries no #version line of its own; Separable adds one for its callers.
std::string Painting(const std::string& color, const std::string& declarations = "") {
    return declarations + "out vec4 color; void main() { color = " + color + "; }";
}

// The start value is neither GL_TRUE nor GL_FALSE nor a possible length, so a query that writes
// nothing fails the comparison made on the result.
GLint Parameter(GLuint program, GLenum name) {
    GLint value = -7;
    glGetProgramiv(program, name, &value);
    return value;
}

// GL joins the strings in order, and #version must come before everything but comments and white
// space, hence the header as the first string. A program name comes back even when compiling or
// linking fails, so callers have to ask for the link status.
GLuint Separable(GLenum stage, const std::string& text) {
    const char* strings[] = {"#version 320 es\nprecision highp float;\n", text.c_str()};
    return glCreateShaderProgramv(stage, 2, strings);
}

TEST_F(ProgramTest, DeletedObjectsLiveWhileTheyAreInUse) {
    const GLuint vertex = CompileShader(GL_VERTEX_SHADER, kQuadVertexShader);
    const GLuint fragment = CompileShader(GL_FRAGMENT_SHADER, Painting("vec4(0, 1, 0, 1)"));
    const GLuint program = glCreateProgram();
    glAttachShader(program, vertex);
    glAttachShader(program, fragment);
    glBindAttribLocation(program, 0, "position");
    glLinkProgram(program);
    // The draw holds on to it in between.
    glUseProgram(program);
    DrawQuad();
    glUseProgram(0);
    glUseProgram(program);
    // Deletion only marks these objects: the shaders are still attached and the program is still
    // current. The next draw therefore has to work, and the names stay valid for the queries after
    // it.
    for (GLuint shader : {vertex, fragment}) glDeleteShader(shader);
    glDeleteProgram(program);
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));
    EXPECT_EQ(Parameter(program, GL_DELETE_STATUS), GL_TRUE);
    // The attachment was the last thing holding the marked vertex shader, so detaching frees it at
    // once. The fragment shader stays attached and lives on.
    glDetachShader(program, vertex);
    EXPECT_FALSE(glIsShader(vertex));
    EXPECT_TRUE(glIsShader(fragment));
    // Once no longer current, the marked program goes, and its going detaches the fragment shader,
    // whose own pending deletion then completes. Both checks below depend on this call.
    glUseProgram(0);
    EXPECT_FALSE(glIsProgram(program));
    EXPECT_FALSE(glIsShader(fragment));
}

TEST_F(ProgramTest, ARelinkTakesEffectWhetherOrNotTheProgramIsCurrent) {
    const GLuint program = glCreateProgram();
    glAttachShader(program, CompileShader(GL_VERTEX_SHADER, kQuadVertexShader));
    glBindAttribLocation(program, 0, "position");
    // Detaching right after the link leaves room for the next fragment shader, as two of them with
    // a main could not link together. The linked code does not need the shader any more. Between
    // calls only the vertex shader stays attached.
    auto relink = [&](const char* color) {
        const GLuint fragment = CompileShader(GL_FRAGMENT_SHADER, Painting(color));
        glAttachShader(program, fragment);
        glLinkProgram(program);
        glDetachShader(program, fragment);
    };
    relink("vec4(1, 0, 0, 1)");
    glUseProgram(program);
    DrawQuad();
    // The program is current here, so a successful link must replace the code in use without
    // another glUseProgram. Red left on the target would mean that the draw still ran the old
    // code.
    relink("vec4(0, 1, 0, 1)");
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kGreen));

    // Now the link happens while nothing is current, and the new code has to be picked up when the
    // program is made current again.
    glUseProgram(0);
    relink("vec4(0, 0, 1, 1)");
    glUseProgram(program);
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kBlue));

    // A link that fails leaves the current program drawing as before.
    glLinkProgram(program);
    // The link fails because relink has detached the fragment shader and left the program with a
    // vertex shader alone. Clearing to black first makes sure that the blue comes from the new
    // draw and not from the one before.
    EXPECT_EQ(Parameter(program, GL_LINK_STATUS), GL_FALSE);
    Clear(kBlack);
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kBlue));

    // The same rule for compute: a failed load of a binary must leave the current code running.
    // The counter lives in a buffer, so each dispatch that really ran leaves its mark.
    const GLuint counting = BuildProgram({{GL_COMPUTE_SHADER,
                                           "layout(local_size_x = 1) in; buffer Counter { int count; };"
                                           "void main() { ++count; }"}});
    glUseProgram(counting);
    GLint count = 0;
    glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, NewBuffer(GL_SHADER_STORAGE_BUFFER, sizeof count, &count));
    // The first pass reads 1 and then spoils the link status with a binary that cannot load. The
    // second dispatch runs after that failure and must still raise the counter to 2.
    for (int dispatches : {1, 2}) {
        glDispatchCompute(1, 1, 1);
        // Shader writes to a storage buffer are not ordered against later reads by themselves;
        // without the barrier the count read back might be stale.
        glMemoryBarrier(GL_BUFFER_UPDATE_BARRIER_BIT);
        EXPECT_EQ(ReadBuffer<GLint>(GL_SHADER_STORAGE_BUFFER, 1)[0], dispatches);
        // The local count is still 0, as the dispatches change only the copy in the buffer. Four
        // zero bytes serve as the bad binary, and the failure is told by the link status.
        glProgramBinary(counting, GL_PROGRAM_BINARY_TOVN, &count, sizeof count);
        EXPECT_EQ(Parameter(counting, GL_LINK_STATUS), GL_FALSE);
    }
}

TEST_F(ProgramTest, ABinaryDrawsAsItsProgramDid) {
    const GLuint original = UseFragmentShader(Painting("vec4(1, 1, 0, 1)"));
    std::vector<char> binary(Parameter(original, GL_PROGRAM_BINARY_LENGTH));
    const GLsizei size = GLsizei(binary.size());
    GLenum format;
    // A buffer one byte too short must be refused as a whole. The format is taken from the
    // full-sized call that follows, and the next steps rely on it.
    EXPECT_GL_ERROR(glGetProgramBinary(original, size - 1, nullptr, &format, binary.data()),
                    GL_INVALID_OPERATION);
    glGetProgramBinary(original, size, nullptr, &format, binary.data());

    // No shader is ever attached to the copy, so what it draws can come only from the binary.
    const GLuint copy = glCreateProgram();
    // A format the driver does not know is an error of the call, yet it must also leave a message
    // in the program's log. The load after it shows that the refusal does not spoil the program
    // for a good binary.
    EXPECT_GL_ERROR(glProgramBinary(copy, format + 1, binary.data(), size), GL_INVALID_ENUM);
    EXPECT_GT(Parameter(copy, GL_INFO_LOG_LENGTH), 0);
    glProgramBinaryOES(copy, format, binary.data(), size);
    glUseProgram(copy);
    DrawQuad();
    EXPECT_TRUE(PixelsAre(Whole(), kYellow));
}

TEST_F(ProgramTest, AStageIsKnownWithoutItsShader) {
    const GLuint program =
        BuildProgram({{GL_COMPUTE_SHADER, "layout(local_size_x = 3, local_size_y = 5) in; void main() {}"}});
    // The shader is found through the program, since BuildProgram returns no other name. Once it
    // is detached, the answers below must come from the linked result.
    GLuint shader;
    glGetAttachedShaders(program, 1, nullptr, &shader);
    glDetachShader(program, shader);

    std::vector<char> binary(Parameter(program, GL_PROGRAM_BINARY_LENGTH));
    GLenum format;
    glGetProgramBinary(program, GLsizei(binary.size()), nullptr, &format, binary.data());
    const GLuint copy = glCreateProgram();
    glProgramBinary(copy, format, binary.data(), GLsizei(binary.size()));
    // The copy has never had a shader at all, so its work group size must travel in the binary.
    // The size left out of the layout defaults to 1, which gives 3, 5, 1. Asking for a geometry
    // property is an error, as neither program has that stage.
    for (GLuint each : {program, copy}) {
        std::array<GLint, 3> size = {};
        glGetProgramiv(each, GL_COMPUTE_WORK_GROUP_SIZE, size.data());
        EXPECT_EQ(size, (std::array{3, 5, 1}));
        GLint vertices;
        EXPECT_GL_ERROR(glGetProgramiv(each, GL_GEOMETRY_VERTICES_OUT, &vertices), GL_INVALID_OPERATION);
    }
}

TEST_F(ProgramTest, APipelineDrawsUnlessAProgramIsCurrent) {
    const GLuint vertex = Separable(
        GL_VERTEX_SHADER, "layout(location = 0) in vec4 position; void main() { gl_Position = position; }");
    const GLuint fragment = Separable(GL_FRAGMENT_SHADER, Painting("tint", "uniform vec4 tint;"));
    // Source that does not compile still yields a program, whose link status tells of the failure.
    EXPECT_EQ(Parameter(Separable(GL_FRAGMENT_SHADER, "broken"), GL_LINK_STATUS), GL_FALSE);
    const GLuint pipeline = Gen(glGenProgramPipelines);
    // A generated name becomes a pipeline object only when it is first bound or otherwise used as
    // one, so the query must say no until then.
    EXPECT_FALSE(glIsProgramPipeline(pipeline));
    glBindProgramPipeline(pipeline);
    // Asking for all stages takes the vertex stage from this program and leaves the others empty,
    // as it has no code for them. The fragment stage is filled by the next call.
    glUseProgramStages(pipeline, GL_ALL_SHADER_BITS, vertex);
    glUseProgramStages(pipeline, GL_FRAGMENT_SHADER_BIT, fragment);
    // With no program current, glUniform calls go to the active program of the bound pipeline.
    // Without this line the tint would have nowhere to go.
    glActiveShaderProgram(pipeline, fragment);
    glUniform4f(glGetUniformLocation(fragment, "tint"), 0, 1, 0, 1);
    // The pipeline still uses the program, so it is only marked for deletion and must keep both
    // its code and its tint for the later draw.
    glDeleteProgram(fragment);

    const GLuint whole = UseFragmentShader(Painting("vec4(1, 0, 0, 1)"));
    // This program was linked without the separable parameter, so a pipeline may not take stages
    // from it.
    EXPECT_GL_ERROR(glUseProgramStages(pipeline, GL_VERTEX_SHADER_BIT, whole), GL_INVALID_OPERATION,
                    "SEPARABLE");
    // The program is current while the pipeline is bound, and the program wins: the whole target
    // turns red. Once no program is current, the pipeline paints the quad from -1 to 0 on both
    // axes, the lower left quarter, green.
    DrawQuad();
    glUseProgram(0);
    DrawQuad(-1, -1, 0, 0);
    EXPECT_TRUE(PixelsAre({0, 0, 32, 32}, kGreen, kRed));

    // Deleting the pipeline drops the last use of the fragment program, which then goes as well.
    // The pipeline's name is no longer a generated one, so binding it is refused.
    glDeleteProgramPipelines(1, &pipeline);
    EXPECT_FALSE(glIsProgram(fragment));
    EXPECT_GL_ERROR(glBindProgramPipeline(pipeline), GL_INVALID_OPERATION);
}

TEST_F(ProgramTest, APipelineIsValidatedWithItsProgramsAsTheyWereLinkedLast) {
    const GLuint program = glCreateProgram();
    // Takes effect at the next link, so it has to precede glLinkProgram.
    glProgramParameteri(program, GL_PROGRAM_SEPARABLE, GL_TRUE);
    glAttachShader(program, CompileShader(GL_VERTEX_SHADER, kQuadVertexShader));
    glLinkProgram(program);
    const GLuint pipeline = Gen(glGenProgramPipelines);
    glUseProgramStages(pipeline, GL_VERTEX_SHADER_BIT, program);
    auto isValid = [&] {
        GLint valid;
        glValidateProgramPipeline(pipeline);
        glGetProgramPipelineiv(pipeline, GL_VALIDATE_STATUS, &valid);
        return valid;
    };
    // The relinks happen first while the pipeline is not bound and then while it is, since both
    // paths have to notice that the program has changed.
    for (const GLuint bound : {0u, pipeline}) {
        glBindProgramPipeline(bound);
        EXPECT_TRUE(isValid());
        // It has to serve both of its stages then.
        const GLuint fragment = CompileShader(GL_FRAGMENT_SHADER, Painting("vec4(1)"));
        // After this link the program holds a vertex and a fragment stage, but the pipeline uses
        // it for the vertex stage alone. GL counts a pipeline as invalid when a program serves
        // some of its linked stages and not the others.
        glAttachShader(program, fragment);
        glLinkProgram(program);
        EXPECT_FALSE(isValid());
        // Detaching alone changes nothing that is linked. The link after it brings back the
        // vertex-only program, so that the second pass starts from a valid pipeline.
        glDetachShader(program, fragment);
        glLinkProgram(program);
    }
}

TEST_F(ProgramTest, APipelineDoesWithoutAStageThatALinkLeavesOut) {
    const GLuint program = glCreateProgram();
    glProgramParameteri(program, GL_PROGRAM_SEPARABLE, GL_TRUE);
    glBindAttribLocation(program, 0, "position");
    glAttachShader(program, CompileShader(GL_VERTEX_SHADER, kQuadVertexShader));
    glAttachShader(program, CompileShader(GL_FRAGMENT_SHADER, Painting("vec4(0, 1, 0, 1)")));
    // Halves x and y, so corners at -1 and 1 move to -0.5 and 0.5. On a target 64 pixels wide that
    // leaves pixels 16 to 47, the rectangle expected further down. The strip ends by itself when
    // the shader returns.
    const GLuint geometry = CompileShader(GL_GEOMETRY_SHADER, R"(
        layout(triangles) in;
        layout(triangle_strip, max_vertices = 3) out;
        void main() {
            for (int i = 0; i < 3; ++i) {
                gl_Position = gl_in[i].gl_Position * vec4(0.5, 0.5, 1, 1);
                EmitVertex();
            }
        })");
    glAttachShader(program, geometry);
    glLinkProgram(program);
    const GLuint pipeline = Gen(glGenProgramPipelines);
    // Stages are assigned just once, while the geometry shader is linked in. The loop relinks
    // without calling this again, so the pipeline has to follow the program by itself.
    glUseProgramStages(pipeline, GL_ALL_SHADER_BITS, program);
    glBindProgramPipeline(pipeline);
    // The first pass links without the geometry shader and must fill the target; the second
    // attaches it again and must shrink the quad. Going both ways catches a stage that lingers as
    // well as one that does not return.
    for (const bool shrinks : {false, true}) {
        (shrinks ? glAttachShader : glDetachShader)(program, geometry);
        glLinkProgram(program);
        // Without this the full green quad of the first pass would still surround the smaller one
        // of the second.
        Clear(kBlack);
        DrawQuad();
        EXPECT_TRUE(PixelsAre(shrinks ? GlRect{16, 16, 32, 32} : Whole(), kGreen, kBlack));
    }
}

TEST_F(ProgramTest, UniformsTakeTheirOwnTypeOnly) {
    // The colour reads from every uniform declared, because one that does not contribute may be
    // dropped by the compiler and would then have no location by name.
    const GLuint program = UseFragmentShader(Painting(
        "vec4(f[0] + f[2] + g[0][1] + g[1][2] + m[1][2]) + vec4(b) + vec4(u, 0, 0) + texture(t, vec2(0))",
        "uniform float f[3], g[2][3]; uniform bvec4 b; uniform uvec2 u; uniform mat2x3 m; uniform sampler2D "
        "t;"));
    auto at = [&](const char* name) { return glGetUniformLocation(program, name); };
    const GLfloat values[] = {1, 2, 3, 4, 5, 6};
    std::array<GLfloat, 6> read = {};
    // Starting at f[1], only two elements are left of three, so 1 and 2 are stored and the other
    // four values are ignored without an error.
    glUniform1fv(at("f[1]"), 6, values);
    glGetUniformfv(program, at("f[2]"), read.data());
    EXPECT_EQ(read[0], 2);
    // The write must stop at the end of the inner array: g[0][1] gets 1, g[0][2] gets 2, and
    // g[1][0] keeps its initial 0 instead of receiving the 3.
    glUniform1fv(at("g[0][1]"), 6, values);
    glGetUniformfv(program, at("g[0][2]"), &read[0]);
    glGetUniformfv(program, at("g[1][0]"), &read[1]);
    EXPECT_EQ(std::tuple(read[0], read[1]), std::tuple(2, 0));
    // Integers set a bool by being zero or not, so 5 and -1 both read back as 1.
    glProgramUniform4i(program, at("b"), 0, 5, 0, -1);
    glGetUniformfv(program, at("b"), read.data());
    EXPECT_EQ(read, (std::array<GLfloat, 6>{0, 1, 0, 1}));
    // The value is above INT_MAX and would come back negative if it were converted as a signed
    // integer. The query writes two floats only, so the 0 and 1 behind them are left from the
    // bvec4 read before.
    glUniform2ui(at("u"), 3000000000u, 7);
    glGetUniformfv(program, at("u"), read.data());
    EXPECT_EQ(read, (std::array<GLfloat, 6>{3e9f, 7, 0, 1}));
    // The matrix has two columns of three rows. Transposed input is taken as the rows (1, 2), (3,
    // 4), (5, 6), so the columns read back as 1, 3, 5 and 2, 4, 6. The array's 24 bytes are just
    // enough for them.
    glUniformMatrix2x3fv(at("m"), 1, GL_TRUE, values);
    glGetnUniformfv(program, at("m"), sizeof read, read.data());
    EXPECT_EQ(read, (std::array<GLfloat, 6>{1, 3, 5, 2, 4, 6}));
    // Unit 95 is the highest of 96. It is read back after the refused calls to show that none of
    // them, 96 included, has replaced it.
    glUniform1i(at("t"), 95);

    GLint unit = 0;
    EXPECT_GL_ERROR(glUniform1i(at("t"), 96), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glUniform1f(at("t"), 0), GL_INVALID_OPERATION, "not an integer");
    EXPECT_GL_ERROR(glUniform2i(at("u"), 0, 0), GL_INVALID_OPERATION, "invalid data type");
    EXPECT_GL_ERROR(glUniform4fv(at("b"), 2, values), GL_INVALID_OPERATION, "not an array");
    EXPECT_GL_ERROR(glUniformMatrix3x2fv(at("m"), 1, GL_FALSE, values), GL_INVALID_OPERATION);
    EXPECT_GL_ERROR(glUniform3fv(at("m"), 1, values), GL_INVALID_OPERATION);
    EXPECT_GL_ERROR(glUniform1fv(at("f"), -1, values), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glUniform1f(1000, 0), GL_INVALID_OPERATION, "unable to locate");
    // Location -1 is ignored without an error as long as a program is current. With none current,
    // the same call is an error, as checked below.
    EXPECT_GL_ERROR(glUniform1f(-1, 0), GL_NO_ERROR, "location of the uniform is -1");
    // Six floats need 24 bytes and one integer needs 4, so 20 and 3 are each too small.
    EXPECT_GL_ERROR(glGetnUniformfv(program, at("m"), 20, read.data()), GL_INVALID_OPERATION);
    EXPECT_GL_ERROR(glGetnUniformiv(program, at("t"), 3, &unit), GL_INVALID_OPERATION);
    glGetUniformiv(program, at("t"), &unit);
    EXPECT_EQ(unit, 95);
    glUseProgram(0);
    EXPECT_GL_ERROR(glUniform1f(-1, 0), GL_INVALID_OPERATION);

    // A link that fails leaves the values.
    const GLint location = at("f[2]");
    glProgramBinary(program, GL_PROGRAM_BINARY_TOVN, values, sizeof values);
    EXPECT_EQ(Parameter(program, GL_LINK_STATUS), GL_FALSE);
    glGetUniformfv(program, location, read.data());
    EXPECT_EQ(read[0], 2);
}

// None of these uniforms reaches the colour, so none is active, yet a location written in the
// source stays usable for setting. The array takes 7 and 8, which makes 8 its second element and 9
// the first location beyond it. Asking by name still gives -1.
TEST_F(ProgramTest, AnUnusedUniformMayBeSetAtItsDeclaredLocation) {
    const GLuint program =
        UseFragmentShader(Painting("vec4(1)",
                                   "layout(location = 7) uniform vec4 a[2]; layout(location = 3) "
                                   "uniform sampler2D s; layout(location = 12) uniform mat2 m;"));
    const GLfloat values[4] = {};
    EXPECT_GL_ERROR(glUniform4fv(8, 1, values), GL_NO_ERROR);
    EXPECT_GL_ERROR(glUniform1i(3, 1), GL_NO_ERROR);
    EXPECT_GL_ERROR(glProgramUniformMatrix2fv(program, 12, 1, GL_FALSE, values), GL_NO_ERROR);
    EXPECT_GL_ERROR(glUniform4fv(9, 1, values), GL_INVALID_OPERATION, "unable to locate");
    EXPECT_EQ(glGetUniformLocation(program, "m"), -1);
}

TEST_F(ProgramTest, PropertiesOfAResourceFillTheBufferAndNoMore) {
    const GLuint program =
        UseFragmentShader(Painting("a + b", "layout(std140) uniform Block { vec4 a, b; };"));
    const GLuint block = glGetUniformBlockIndex(program, "Block");
    glUniformBlockBinding(program, block, 5);
    // The buffer has room for 3 values, but these properties yield more: the binding, the size,
    // one index for each of the two variables, and the name length. The output therefore has to
    // stop inside the third property, leaving the last slot at 77. The size is 32, two vec4 of 16
    // bytes each.
    const GLenum properties[] = {GL_BUFFER_BINDING, GL_BUFFER_DATA_SIZE, GL_ACTIVE_VARIABLES, GL_NAME_LENGTH};
    GLint values[4] = {77, 77, 77, 77};
    GLsizei length;
    glGetProgramResourceiv(program, GL_UNIFORM_BLOCK, block, 4, properties, 3, &length, values);
    EXPECT_EQ(length, 3);
    EXPECT_EQ(values[0], 5);
    EXPECT_EQ(values[1], 32);
    EXPECT_EQ(values[3], 77);

    EXPECT_GL_ERROR(glGetProgramResourceiv(program, GL_UNIFORM_BLOCK, 1, 1, properties, 1, &length, values),
                    GL_INVALID_VALUE);
    // The first property is a buffer binding, which belongs to blocks and not to single uniforms.
    EXPECT_GL_ERROR(glGetProgramResourceiv(program, GL_UNIFORM, 0, 1, properties, 1, &length, values),
                    GL_INVALID_OPERATION);
    EXPECT_GL_ERROR(EXPECT_EQ(glGetProgramResourceLocation(program, GL_UNIFORM_BLOCK, "Block"), -1),
                    GL_INVALID_ENUM);
    EXPECT_GL_ERROR(glUniformBlockBinding(program, block, 84), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glGetActiveUniformBlockiv(program, 1, GL_UNIFORM_BLOCK_BINDING, values),
                    GL_INVALID_VALUE);
    EXPECT_GL_ERROR(Parameter(program, GL_GEOMETRY_VERTICES_OUT), GL_INVALID_OPERATION, "Geometry Shader");
}

TEST_F(ProgramTest, TheInterfaceIsToldByNameAndByIndex) {
    const GLuint program =
        UseFragmentShader(Painting("a + f[1]", "uniform Block { vec4 a; }; uniform float f[3];"));
    char name[16];
    GLsizei length;
    GLint size, value;
    GLenum type;
    // An array may be asked for by its bare name, which means its first element. An unknown name
    // is no error but yields GL_INVALID_INDEX.
    const char* wanted[] = {"f", "none"};
    GLuint indices[2];
    glGetUniformIndices(program, 2, wanted, indices);
    EXPECT_EQ(indices[0], glGetProgramResourceIndex(program, GL_UNIFORM, "f[0]"));
    EXPECT_EQ(indices[1], GL_INVALID_INDEX);
    glGetActiveUniform(program, indices[0], sizeof name, &length, &size, &type, name);
    EXPECT_EQ(std::tuple(std::string(name), length, type), std::tuple("f[0]", 4, GLenum(GL_FLOAT)));
    // Only agreement between the two queries is required, not a size of 3, since the shader uses
    // f[1] alone and GL lets an implementation report fewer elements than were declared.
    glGetActiveUniformsiv(program, 1, indices, GL_UNIFORM_SIZE, &value);
    EXPECT_EQ(value, size);
    // A buffer of 4 holds "pos" and the terminating null, and the length told leaves the null out.
    glGetActiveAttrib(program, 0, 4, &length, &size, &type, name);
    EXPECT_EQ(std::tuple(std::string(name), length, size), std::tuple("pos", 3, 1));
    glGetActiveUniformBlockName(program, 0, sizeof name, nullptr, name);
    EXPECT_STREQ(name, "Block");
    glGetProgramResourceName(program, GL_PROGRAM_OUTPUT, 0, sizeof name, nullptr, name);
    EXPECT_STREQ(name, "color");
    glGetProgramInterfaceiv(program, GL_UNIFORM, GL_ACTIVE_RESOURCES, &value);
    EXPECT_EQ(value, 2);
    EXPECT_EQ(glGetAttribLocation(program, "position"), 0);
    EXPECT_EQ(glGetFragDataLocation(program, "color"), 0);
}

// Some of these arrays belong to the vertices or to the blocks around a variable, not to itself.
TEST_F(ProgramTest, InputsFromAnotherProgramAreToldAsTheyWereDeclared) {
    // The pointers borrow from the strings built below, which must outlive the table. A location
    // of 0 means that the location is not checked.
    struct Case {
        GLenum stage;
        const char *source, *name;
        GLint size, location;
    };
    const std::string points = "layout(points) in; layout(points, max_vertices = 1) out;";
    const std::string loose = points + "in vec4 v[]; void main() { gl_Position = v[0]; }";
    const std::string block =
        points + "in B { vec4 v; vec4 w[3]; } b[]; void main() { gl_Position = b[0].w[1]; }";
    const std::string blocks = "in B { vec4 v; vec4 w[3]; } b[2]; out vec4 o; void main() { o = b[1].v; }";
    // Locations run on through the struct from 2: x takes 2, the two elements of y take 3 and 4,
    // and z takes 5. The explicit 9 on w breaks the sequence. The block has no instance name, so
    // its members are named without the B prefix.
    const std::string located =
        "struct S { vec4 x; vec4 y[2]; vec4 z; }; in B { layout(location = 2) S s; layout(location = 9) vec4 "
        "w; };"
        "out vec4 o; void main() { o = s.z + w; }";
    for (const Case& c : {
             Case{GL_GEOMETRY_SHADER, loose.c_str(), "v[0]", 1, 0},
             {GL_GEOMETRY_SHADER, block.c_str(), "B.v", 1, 0},
             {GL_GEOMETRY_SHADER, block.c_str(), "B.w[0]", 3, 0},
             {GL_FRAGMENT_SHADER, blocks.c_str(), "B.v", 1, 0},
             {GL_FRAGMENT_SHADER, blocks.c_str(), "B.w[0]", 3, 0},
             {GL_FRAGMENT_SHADER, located.c_str(), "s.y[0]", 2, 3},
             {GL_FRAGMENT_SHADER, located.c_str(), "s.z", 1, 5},
             {GL_FRAGMENT_SHADER, located.c_str(), "w", 1, 9},
         }) {
        const std::string source = "#version 320 es\nprecision highp float;" + std::string(c.source);
        const char* text = source.c_str();
        // With a single stage in the program, its inputs face another program and stay part of the
        // interface.
        const GLuint program = glCreateShaderProgramv(c.stage, 1, &text);
        const GLuint index = glGetProgramResourceIndex(program, GL_PROGRAM_INPUT, c.name);
        // Stops here because the queries below would be meaningless with an invalid index.
        ASSERT_NE(index, GL_INVALID_INDEX) << c.name << " in " << c.source;
        const GLenum properties[] = {GL_ARRAY_SIZE, GL_LOCATION};
        GLint values[2] = {-7, -7};
        glGetProgramResourceiv(program, GL_PROGRAM_INPUT, index, 2, properties, 2, nullptr, values);
        EXPECT_EQ(values[0], c.size) << c.name;
        EXPECT_TRUE(!c.location || values[1] == c.location) << c.name << " is at " << values[1];
        glDeleteProgram(program);
    }
}

TEST_F(ProgramTest, RefusedQueriesWriteNothing) {
    const GLuint program = UseFragmentShader(Painting("a", "uniform Block { vec4 a; };"));
    const GLuint unlinked = glCreateProgram(), shader = glCreateShader(GL_VERTEX_SHADER);
    const GLuint pipeline = Gen(glGenProgramPipelines);
    // All the refused calls share these sentinels, which are compared once after the last of them.
    // The macro only tells which error each call raised, so a stray write shows up at the end.
    GLint number = 77;
    GLuint word = 77;
    char text[] = "as before";
    const char* names[] = {"a"};
    // The program has one active uniform, so index 0 is good and 1 is not. The whole list has to
    // be checked before the first result is written.
    const GLuint goodAndBad[] = {0, 1};
    constexpr GLenum kEnum = GL_INVALID_ENUM, kValue = GL_INVALID_VALUE, kOperation = GL_INVALID_OPERATION;

    // A wrong enum is reported ahead of the wrong kind of object: both lines pass a program as a
    // shader, but only the second has a property valid for shaders. Below, 99 names nothing and
    // gives an invalid value, where a name of the other kind gives an invalid operation.
    EXPECT_GL_ERROR(glGetShaderiv(program, GL_LINK_STATUS, &number), kEnum);
    EXPECT_GL_ERROR(glGetShaderiv(program, GL_SHADER_TYPE, &number), kOperation);
    EXPECT_GL_ERROR(glGetShaderSource(shader, -1, &number, text), kValue);
    EXPECT_GL_ERROR(glGetShaderInfoLog(99, 4, &number, text), kValue);
    EXPECT_GL_ERROR(glGetProgramInfoLog(shader, 4, &number, text), kOperation);
    EXPECT_GL_ERROR(glGetAttachedShaders(program, -1, &number, &word), kValue);
    EXPECT_GL_ERROR(glGetShaderPrecisionFormat(GL_VERTEX_SHADER, GL_FLOAT, &number, &number), kEnum);
    EXPECT_GL_ERROR(glShaderSource(shader, -1, names, nullptr), kValue);
    EXPECT_GL_ERROR(glShaderBinary(1, &shader, 0, text, 4), kEnum);
    EXPECT_GL_ERROR(glProgramParameteri(program, GL_PROGRAM_SEPARABLE, 2), kValue);
    EXPECT_GL_ERROR(glValidateProgram(shader), kOperation);
    EXPECT_GL_ERROR(glBindAttribLocation(program, 0, "gl_x"), kOperation, "reserved prefix");

    EXPECT_GL_ERROR(EXPECT_EQ(glGetAttribLocation(unlinked, "position"), -1), kOperation);
    EXPECT_GL_ERROR(EXPECT_EQ(glGetFragDataLocation(unlinked, "color"), -1), kOperation);
    EXPECT_GL_ERROR(glGetActiveAttrib(program, 1, 4, &number, &number, &word, text), kValue);
    EXPECT_GL_ERROR(glGetActiveUniform(program, 0, -1, &number, &number, &word, text), kValue);
    EXPECT_GL_ERROR(glGetTransformFeedbackVarying(program, 0, 4, &number, &number, &word, text), kValue);
    // Index 0 is out of range too, as no varyings are captured, and both mistakes raise the same
    // error. The text shows that the negative size was the one reported.
    EXPECT_GL_ERROR(glGetTransformFeedbackVarying(program, 0, -1, &number, &number, &word, text), kValue,
                    "negative");
    EXPECT_GL_ERROR(glGetUniformIndices(program, -1, names, &word), kValue);
    EXPECT_GL_ERROR(glGetActiveUniformsiv(program, 2, goodAndBad, GL_UNIFORM_SIZE, &number), kValue);
    EXPECT_GL_ERROR(glGetActiveUniformBlockName(unlinked, 0, 4, &number, text), kOperation);
    EXPECT_GL_ERROR(glGetProgramInterfaceiv(program, GL_UNIFORM, GL_MAX_NUM_ACTIVE_VARIABLES, &number),
                    kOperation);
    // Atomic counter buffers have no names to look up. A refused index query returns 0, not
    // GL_INVALID_INDEX, while refused location queries return -1.
    EXPECT_GL_ERROR(EXPECT_EQ(glGetProgramResourceIndex(program, GL_ATOMIC_COUNTER_BUFFER, "a"), 0u), kEnum);
    EXPECT_GL_ERROR(EXPECT_EQ(glGetUniformBlockIndex(99, "Block"), 0u), kValue);
    EXPECT_GL_ERROR(glGetProgramResourceName(program, GL_UNIFORM, 1, 4, &number, text), kValue);

    EXPECT_GL_ERROR(glValidateProgramPipeline(99), kOperation);
    EXPECT_GL_ERROR(glGetProgramPipelineiv(pipeline, GL_LINK_STATUS, &number), kEnum);
    EXPECT_GL_ERROR(glGetProgramPipelineInfoLog(99, 4, &number, text), kValue);
    // The six stages of ES take bits 0 to 5, so this is the first bit without a meaning.
    EXPECT_GL_ERROR(glUseProgramStages(pipeline, 1 << 6, 0), kValue);
    EXPECT_GL_ERROR(glActiveShaderProgram(pipeline, unlinked), kOperation);

    EXPECT_EQ(std::tuple(number, word, std::string(text)), std::tuple(77, 77u, "as before"));
    EXPECT_EQ(Parameter(program, GL_PROGRAM_SEPARABLE), GL_FALSE);
}

// Runs the same misuse with validation and without. In the second round no error may be raised,
// but a name of the wrong kind must still do no harm: the shader has to survive glDeleteProgram,
// and the location of an unlinked program is -1 in both rounds.
TEST_F(ProgramTest, AShaderIsNeverTakenForAProgram) {
    for (bool noError : {false, true}) {
        Restart({.noError = noError});
        const GLuint shader = glCreateShader(GL_VERTEX_SHADER);
        const GLuint program = glCreateProgram();
        auto error = [&](GLenum validated) { return noError ? GLenum(GL_NO_ERROR) : validated; };
        EXPECT_GL_ERROR(glLinkProgram(shader), error(GL_INVALID_OPERATION));
        EXPECT_GL_ERROR(glLinkProgram(99), error(GL_INVALID_VALUE));
        EXPECT_GL_ERROR(glCompileShader(program), error(GL_INVALID_OPERATION));
        EXPECT_GL_ERROR(glAttachShader(shader, program), error(GL_INVALID_OPERATION));
        EXPECT_GL_ERROR(glDeleteProgram(shader), error(GL_INVALID_OPERATION));
        EXPECT_GL_ERROR(glDetachShader(program, shader), error(GL_INVALID_OPERATION));
        EXPECT_GL_ERROR(EXPECT_EQ(glGetUniformLocation(program, "x"), -1), error(GL_INVALID_OPERATION));
        EXPECT_GL_ERROR(glUseProgram(program), error(GL_INVALID_OPERATION));
        EXPECT_TRUE(glIsShader(shader));
    }
}

}  // namespace
