// What shaders read: uniforms, blocks, textures and each other's outputs.

#include "tests/driver/draw/drawtest.h"

namespace {

// Changes uniforms, blocks, textures, samplers, pipelines or programs between draws and checks
// that a draw used what was in force when it was issued. Most tests go through Cells: Draw paints
// the next small square and notes the color it should have, and the destructor reads them all
// back. As nothing is read before that, the driver can hold the draws back, and a value
// overwritten too early shows as a wrong color. The other tests cover larger areas and compare
// them with PixelsAre.
DRAW_TEST_SUITE(ShaderInputs);

// Draws into one cell after the other, so that all draws are flushed together.
class Cells {
public:
    // Cell n lies at x = 4n, and the color is added only after the draw, so the size of the list
    // is the number of the cell. No array buffer may be bound, since corners is client memory.
    void Draw(Rgba color) {
        // One triangle twice as large as the viewport covers it whole; the rest is clipped.
        const float corners[] = {-1, -1, 3, -1, -1, 3};
        glViewport(4 * GLint(expected.size()), 0, 4, 4);
        glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, corners);
        glEnableVertexAttribArray(0);
        glDrawArrays(GL_TRIANGLES, 0, 3);
        expected.push_back(color);
    }
    // Runs when the test ends, after its last draw. The framebuffer drawn to must still be bound
    // then.
    ~Cells() {
        for (std::size_t i = 0; i < expected.size(); ++i) {
            Rgba pixel = {};
            glReadPixels(4 * GLint(i) + 1, 1, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &pixel);
            EXPECT_EQ(pixel, expected[i]) << "draw " << i;
        }
    }

private:
    std::vector<Rgba> expected;
};

TEST_P(ShaderInputs, EachDrawKeepsTheUniformsThatItHad) {
    // More than the constant storage holds: the end of the array is read from memory.
    const GLuint large = BuildProgram(R"(
        in vec4 position;
        uniform vec4 table[250];
        uniform int index;
        flat out vec4 color;
        void main() { gl_Position = position; color = table[index]; })",
                                      R"(
        flat in vec4 color;
        uniform bool swapped;
        out vec4 o;
        void main() { o = swapped ? color.bgra : color; })");
    const GLuint small =
        UseFragmentShader("uniform mat2 m; out vec4 o; void main() { o = vec4(m[0], m[1]); }");
    Cells cells;
    // With transpose on, the rows are (0, 0) and (1, 1), so both columns are (0, 1) and the color
    // is (0, 1, 0, 1), green.
    glUniformMatrix2fv(Uniform("m"), 1, GL_TRUE, std::array{0.0f, 0.0f, 1.0f, 1.0f}.data());
    cells.Draw(kGreen);
    glUseProgram(large);
    // index starts at 0 like any uniform that was not set, so the first draw shows this entry.
    glUniform4f(Uniform("table[0]"), 1, 1, 0, 1);
    glUniform4f(Uniform("table[249]"), 1, 0, 0, 1);
    cells.Draw(kYellow);
    glUniform1i(Uniform("index"), 249);
    cells.Draw(kRed);
    // Red with its r and b exchanged is blue.
    glUniform1i(Uniform("swapped"), 1);
    cells.Draw(kBlue);
    glUseProgram(small);
    // The matrix stays with its program while another is in use.
    cells.Draw(kGreen);
    // Sets a uniform of a program that isn't current; the change must show when it is next used.
    glProgramUniform1i(large, glGetUniformLocation(large, "swapped"), 0);
    glUseProgram(large);
    // A program in use is only marked for deletion and keeps drawing until it is replaced.
    glDeleteProgram(large);
    cells.Draw(kRed);
}

TEST_P(ShaderInputs, UniformBlocksFollowTheirBindingsAndBuffers) {
    const GLuint program = BuildProgram(R"(
        in vec4 position;
        layout(std140, binding = 5) uniform Placement { vec4 scale; };
        void main() { gl_Position = position * scale; })",
                                        R"(
        layout(std140, binding = 1) uniform Colors { vec4 color; };
        out vec4 o;
        void main() { o = color; })");
    glUseProgram(program);
    std::vector<float> data(128);
    // Red at float 0 and green at float 64, which is byte 256. GL permits no implementation a
    // coarser offset alignment for uniform buffers than 256.
    data[0] = data[3] = data[65] = data[67] = 1;
    const GLuint white = NewBuffer<float>(GL_UNIFORM_BUFFER, {1, 1, 1, 1});
    const GLuint colors = NewBuffer(GL_UNIFORM_BUFFER, data);
    // As scale, four ones leave the position as it is.
    glBindBufferBase(GL_UNIFORM_BUFFER, 5, white);
    glBindBufferBase(GL_UNIFORM_BUFFER, 1, colors);
    Cells cells;
    cells.Draw(kRed);
    glBindBufferRange(GL_UNIFORM_BUFFER, 1, colors, 256, 16);
    cells.Draw(kGreen);
    // Writes a 1 over the red component at byte 256, which makes green yellow.
    glBufferSubData(GL_UNIFORM_BUFFER, 256, 4, data.data());
    cells.Draw(kYellow);
    // New storage with the first contents. The binding names the buffer, not its memory, so the
    // next draw must find the new place.
    glBufferData(GL_UNIFORM_BUFFER, 512, data.data(), GL_STATIC_DRAW);
    cells.Draw(kGreen);
    // Moves Colors to binding 5, where it reads the white buffer that also serves as scale.
    glUniformBlockBinding(program, glGetUniformBlockIndex(program, "Colors"), 5);
    cells.Draw(kWhite);
}

TEST_P(ShaderInputs, SamplersFollowUnitsTexturesAndSamplerObjects) {
    glUseProgram(BuildProgram(R"(
        in vec4 position;
        layout(binding = 9) uniform sampler2D early;
        flat out vec4 color;
        void main() { gl_Position = position; color = texelFetch(early, ivec2(0), 0); })",
                              R"(
        flat in vec4 color;
        uniform sampler2D late;
        out vec4 o;
        void main() { o = color + texture(late, vec2(1.5)); })"));
    // Green stays bound to unit 0, which late reads until it is told otherwise.
    const GLuint red = NewTexel(kRed), green = NewTexel(kGreen);
    Cells cells;
    cells.Draw(kGreen);  // an incomplete texture is black
    glActiveTexture(GL_TEXTURE9);
    glBindTexture(GL_TEXTURE_2D, red);
    cells.Draw(kYellow);
    // Both stages now read unit 9, and red plus red is clamped to red.
    glUniform1i(Uniform("late"), 9);
    cells.Draw(kRed);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &kBlue);
    cells.Draw(kBlue);
    // Red now takes its value from blue, so the blue texel reads as (1, 0, 1, 1).
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_SWIZZLE_R, GL_BLUE);
    cells.Draw({255, 0, 255, 255});

    const GLuint sampler = Gen(glGenSamplers);
    // A sampler object starts with a filter that uses mipmaps; this one needs only the base level.
    glSamplerParameteri(sampler, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glSamplerParameteri(sampler, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_BORDER);
    glSamplerParameterfv(sampler, GL_TEXTURE_BORDER_COLOR, std::array{1.0f, 0.0f, 0.0f, 1.0f}.data());
    // Replaces the texture's own wrapping and filters. At 1.5 texture() gets the red border, while
    // texelFetch ignores wrapping and gets green: together yellow.
    glBindSampler(9, sampler);
    glBindTexture(GL_TEXTURE_2D, green);
    cells.Draw(kYellow);
    // 1.5 now wraps to 0.5, and both lookups give green.
    glSamplerParameteri(sampler, GL_TEXTURE_WRAP_S, GL_REPEAT);
    cells.Draw(kGreen);
    // Deleting a texture takes it off the units of this context, so both lookups give black.
    glDeleteTextures(1, &green);
    cells.Draw(kBlack);
}

TEST_P(ShaderInputs, AllTextureSlotsOfAStageWork) {
    UseFragmentShader(R"(
        layout(binding = 0) uniform sampler2D textures[16];
        out vec4 o;
        void main() {
            vec4 sums = vec4(0);
            for (int i = 0; i < 16; ++i) sums[i % 4] += float(i + 1) * texelFetch(textures[i], ivec2(0), 0).r;
            o = sums;
        })");
    for (int i = 0; i < 16; ++i) {
        glActiveTexture(GL_TEXTURE0 + i);
        NewTexel({uint8_t(1 + i / 4), 0, 0, 0});
    }
    DrawQuad();
    // Red adds up slots 0, 4, 8 and 12, whose texels are 1 to 4: 1 * 1 + 5 * 2 + 9 * 3 + 13 * 4 =
    // 90. A slot that is missing or belongs to another group of four changes a sum.
    EXPECT_TRUE(PixelsAre(Whole(), {90, 100, 110, 120}));
}

TEST_P(ShaderInputs, ARenderedTextureIsSampledWithWhatItHeldThen) {
    const GLuint framebuffer = NewFramebuffer(NewTexture(64, 64));
    const GLuint copy = BuildProgram(kQuadVertexShader, R"(
        in vec2 uv;
        uniform sampler2D image;
        out vec4 o;
        void main() { o = texture(image, uv); })");
    // Round 0 copies a red bar to the left half, round 1 a green one to the right. The first copy
    // must sample the texture as it was before the second clear.
    for (int half : {0, 1}) {
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        Clear(kBlue);
        DrawRect({0, 8, 64, 8}, half ? kGreen : kRed);
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        glUseProgram(copy);
        DrawQuad(float(half - 1), -1, float(half), 1);
    }
    EXPECT_TRUE(PixelsAre({0, 8, 32, 8}, kRed));
    EXPECT_TRUE(PixelsAre({32, 8, 32, 8}, kGreen));
    EXPECT_TRUE(PixelsAre({0, 16, 64, 48}, kBlue));
}

TEST_P(ShaderInputs, SeparableStagesAreLinkedByEachPipeline) {
    auto create = [](GLenum stage, const std::string& text) {
        // glCreateShaderProgramv takes the text as it stands, so the version has to be added, and
        // a float precision, for which ES fragment shaders have no default.
        const std::string source = "#version 320 es\nprecision highp float;\n" + text;
        const char* pointer = source.c_str();
        return glCreateShaderProgramv(stage, 1, &pointer);
    };
    const GLuint vertex = create(GL_VERTEX_SHADER, R"(
        layout(location = 0) in vec4 position;
        layout(location = 0) out vec4 first;
        layout(location = 7) flat out vec3 second;
        void main() { gl_Position = position; first = vec4(1, 0, 0, 1); second = vec3(0, 1, 0); })");
    // The first shows one vertex output, the second the other plus a share of the first. weight
    // starts at 0, which gives green.
    const GLuint fragments[] = {
        create(GL_FRAGMENT_SHADER, R"(
            layout(location = 0) in vec4 first;
            layout(location = 7) flat in vec3 second;
            out vec4 o;
            void main() { o = first; })"),
        create(GL_FRAGMENT_SHADER, R"(
            layout(location = 0) in vec4 first;
            layout(location = 7) flat in vec3 second;
            uniform float weight;
            out vec4 o;
            void main() { o = vec4(second + weight * first.rgb, 1); })"),
    };
    GLuint pipelines[2];
    glGenProgramPipelines(2, pipelines);
    for (int i : {0, 1}) {
        glUseProgramStages(pipelines[i], GL_VERTEX_SHADER_BIT, vertex);
        glUseProgramStages(pipelines[i], GL_FRAGMENT_SHADER_BIT, fragments[i]);
    }
    Cells cells;
    // No program may be in use here, as it would take precedence over the pipeline.
    glBindProgramPipeline(pipelines[1]);
    cells.Draw(kGreen);
    // (0, 1, 0) + 1 * (1, 0, 0) is yellow.
    glProgramUniform1f(fragments[1], glGetUniformLocation(fragments[1], "weight"), 1);
    cells.Draw(kYellow);
    glBindProgramPipeline(pipelines[0]);
    cells.Draw(kRed);
    // Exchanges a stage of the bound pipeline. weight belongs to the fragment program, so it is 1
    // here too.
    glUseProgramStages(pipelines[0], GL_FRAGMENT_SHADER_BIT, fragments[1]);
    cells.Draw(kYellow);
}

TEST_P(ShaderInputs, ARelinkedProgramTakesOverAtOnce) {
    const GLuint program = UseFragmentShader("out vec4 o; void main() { o = vec4(1, 0, 0, 1); }");
    Cells cells;
    cells.Draw(kRed);
    GLuint shaders[2];
    glGetAttachedShaders(program, 2, nullptr, shaders);
    // ES allows a program one shader of each kind, so the old ones have to go before new ones are
    // attached.
    for (GLuint shader : shaders) glDetachShader(program, shader);
    glAttachShader(program, CompileShader(GL_VERTEX_SHADER, kQuadVertexShader));
    glAttachShader(program, CompileShader(GL_FRAGMENT_SHADER, R"(
        uniform sampler2D image;
        out vec4 o;
        void main() { o = texelFetch(image, ivec2(0), 0); })"));
    NewTexel(kGreen);
    // Attached shaders count only after linking, so the old executable still draws.
    cells.Draw(kRed);
    // Linking the program in use also puts the result into use, without another glUseProgram.
    glLinkProgram(program);
    cells.Draw(kGreen);
}

}  // namespace
