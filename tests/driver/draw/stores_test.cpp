// What shaders store, with barriers around it, among commands that have nothing to do with it: everything
// sees the stores before it, and none behind it.

#include "tests/driver/draw/drawtest.h"
#include "tests/harness/randomseed.h"

namespace {

// Plays the same random steps twice, with and without a glFinish behind each, and expects equal
// pixels. Play restarts, seeds the generator, creates the objects, takes 60 steps and reads all
// framebuffers back. Buffers and textures carry values from one step to later ones, so a command
// that ran too early or too late shows in a colour that is drawn afterwards. The choices have to
// depend on the seed alone: a pick made in just one of the two runs would make them incomparable.
class StoresTest : public RenderWayTest, protected Choices {
protected:
    static constexpr int kSize = 160;

    StoresTest() {
        setup.width = setup.height = 64;
        setup.window = true;
    }

    // What random steps leave in three framebuffers. With a finish behind each, nothing can change places.
    std::vector<Rgba> Play(uint32_t seed, bool finishes) {
        Restart();
        random.seed(seed);
        CreateObjects();
        for (int step = 0; step < 60; ++step) {
            Step();
            if (finishes) glFinish();
        }
        std::vector<Rgba> pixels;
        // Steps may have drawn to a framebuffer that is no longer bound at the end, so each one is
        // read.
        for (GLuint framebuffer : framebuffers) {
            Bind(framebuffer);
            const int size = framebuffer ? kSize : 64;
            std::ranges::copy(ReadPixels({0, 0, size, size}), std::back_inserter(pixels));
        }
        return pixels;
    }

private:
    // Binding a framebuffer leaves the viewport as it is, and the window is smaller than the
    // others, so both are set together.
    static void Bind(GLuint framebuffer) {
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        glViewport(0, 0, framebuffer ? kSize : 64, framebuffer ? kSize : 64);
    }

    void CreateObjects() {
        const std::string value = "layout(location = 0) uniform vec4 value;",
                          buffer = "layout(std430, binding = 0) buffer B { vec4 stored; };",
                          image = "layout(binding = 1, rgba8) writeonly uniform highp image2D i;",
                          texture = "uniform highp sampler2D t;", out = "out vec4 o; void main() {";
        const auto draw = [](const std::string& fragment) {
            return BuildProgram("in vec4 position; void main() { gl_Position = position; }", fragment);
        };
        const auto compute = [](const std::string& source) {
            return BuildProgram({{GL_COMPUTE_SHADER, "layout(local_size_x = 1) in;" + source}});
        };
        storing[0] = draw(value + buffer + out + "stored = value; o = value.bgra; }");
        storing[1] = draw(value + image + out + "imageStore(i, ivec2(0), value); o = value.gbra; }");
        reading[0] = draw(buffer + out + "o = stored.gbra; }");
        reading[1] = draw("layout(std140, binding = 0) uniform U { vec4 u; };" + out + "o = u; }");
        reading[2] = draw(texture + out + "o = texelFetch(t, ivec2(0), 0); }");
        // Rotates the channels: 0, 0.2, 1 becomes 0.2, 1, 0 and then 1, 0, 0.2. A dispatch that is
        // lost or runs twice therefore leaves another colour.
        dispatched[0] = compute(buffer + "void main() { stored = stored.gbra; }");
        dispatched[1] = compute(buffer + image + "void main() { imageStore(i, ivec2(0), stored.brga); }");
        dispatched[2] = compute(buffer + texture + "void main() { stored = texelFetch(t, ivec2(0), 0); }");
        dispatched[3] = compute("void main() {}");

        // The first three channels differ, since a rotation of equal ones wouldn't show.
        for (GLuint& each : buffers) each = NewBuffer(GL_COPY_READ_BUFFER, std::vector<float>{0, 0.2f, 1, 1});
        for (GLuint& each : textures) {
            each = BindNewTexture(GL_TEXTURE_2D);
            glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, 1, 1);
            glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &kRed);
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        }
        for (GLuint& each : framebuffers) {
            // The first one is the window, the others get textures of their own.
            each = &each == framebuffers ? 0 : NewFramebuffer(NewTexture(kSize, kSize));
            Bind(each);
            Clear(kBlue);
        }
    }

    void Step() {
        // Multiples of 0.2 are multiples of 51 in eight bits, so an rgba8 image holds them without
        // rounding.
        const std::vector<float> value = {Pick(6) / 5.0f, Pick(6) / 5.0f, Pick(6) / 5.0f, 1};
        const float x = Pick(8) / 4.0f - 1, y = Pick(8) / 4.0f - 1;
        const GLuint buffer = OneOf(buffers), texture = OneOf(textures);
        // The buffer serves as storage and uniform block, the texture as image and sampler, so
        // what one step stores can be read in another way later.
        glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, buffer);
        glBindBufferBase(GL_UNIFORM_BUFFER, 0, buffer);
        glBindTexture(GL_TEXTURE_2D, texture);
        glBindImageTexture(1, texture, 0, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
        glScissor(Pick(60), Pick(60), 1, 1);
        switch (Pick(16)) {
            case 0:
            case 1:
                // A single fragment, as those of a draw have no order.
                glMemoryBarrier(GL_ALL_BARRIER_BITS);
                glUseProgram(OneOf(storing));
                glUniform4fv(0, 1, value.data());
                glEnable(GL_SCISSOR_TEST);
                DrawQuad();
                glDisable(GL_SCISSOR_TEST);
                return glMemoryBarrier(GL_ALL_BARRIER_BITS);
            case 2:
            case 3:
                // The barrier in front shows the dispatch what was stored earlier, and the one
                // behind shows its stores to whatever follows. That is why the cases below have
                // none.
                glMemoryBarrier(GL_ALL_BARRIER_BITS);
                glUseProgram(OneOf(dispatched));
                glDispatchCompute(1, 1, 1);
                return glMemoryBarrier(GL_ALL_BARRIER_BITS);
            case 4:
                glBindBuffer(GL_COPY_READ_BUFFER, buffer);
                // The comparison is 1 for the first buffer and 0 for the second, so the copy goes
                // to the other one.
                glBindBuffer(GL_COPY_WRITE_BUFFER, buffers[buffer == buffers[0]]);
                return glCopyBufferSubData(GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, 0, 0, 16);
            case 5:
                // Changes the buffer picked above, as glBindBufferBase has also bound it to the
                // plain target.
                return glBufferSubData(GL_UNIFORM_BUFFER, 0, 16, value.data());
            case 6:
                return glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &kGreen);
            case 7:
                glEnable(GL_SCISSOR_TEST);
                Clear(kWhite);
                return glDisable(GL_SCISSOR_TEST);
            case 8:
            case 9:
                return Bind(OneOf(framebuffers));
            default:
                glUseProgram(OneOf(reading));
                return DrawQuad(x, y, x + 0.7f, y + 0.7f);
        }
    }

    GLuint storing[2], reading[3], dispatched[4];
    GLuint buffers[2], textures[2], framebuffers[3];
};

// RandomSeed() is called anew in each round, so it has to give the same value throughout; the loop
// then plays four seeds in a row.
TEST_P(StoresTest, AreSeenByWhatComesBehindThem) {
    for (uint32_t seed = RandomSeed(); seed < RandomSeed() + 4; ++seed)
        EXPECT_TRUE(Play(seed, false) == Play(seed, true)) << seed;
}

std::vector<RenderWay> Ways() {
    std::vector<RenderWay> ways = RenderModes();
    ways.push_back(kDispatchesAhead);
    return ways;
}
INSTANTIATE_FOR_WAYS(StoresTest, Ways());

}  // namespace
