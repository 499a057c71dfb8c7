// The driver writes only what has changed. Whatever comes between two draws, the second has all its state.

#include "tests/driver/draw/drawtest.h"
#include "tests/harness/randomseed.h"

namespace {

using Settings = std::map<std::string, int64_t>;

// Replays one random sequence of GL calls under different driver settings and compares the pixels
// with those of a reference run. Play restarts the driver, seeds the generator, lets CreateObjects
// build the objects, then mixes Change, which alters state, with Work, which draws, clears, blits,
// dispatches or flushes. The calls depend only on the seed, so the settings may change how the
// work is done but not the picture. The members program and framebuffer mirror the GL bindings and
// have to be kept in step with them, as later choices rest on them.
class Sequences : public GlTest, protected Choices {
protected:
    // What random changes of state, draws, clears, blits and flushes leave in two framebuffers.
    std::vector<Rgba> Play(uint32_t seed, const Settings& settings, uint32_t chip) {
        Restart({.width = 48, .height = 16, .chip = chip, .settings = settings});
        // Has to come before CreateObjects, which already takes random numbers for buffers and
        // textures.
        random.seed(seed);
        CreateObjects();
        std::vector<Rgba> pixels;
        for (int step = 1; step <= 600; ++step) {
            // About two steps in three change state, so several changes can pile up before a draw.
            Pick(3) ? Change() : Work();
            // Reading after steps 150, 300, 450 and 600 gives four looks at two framebuffers: 8
            // pictures of 48 by 16, or 6144 pixels.
            if (step % 150 != 0) continue;
            for (GLuint framebuffer : framebuffers) {
                // Only the read binding moves, so drawing goes on in the framebuffer chosen
                // before.
                glBindFramebuffer(GL_READ_FRAMEBUFFER, framebuffer);
                std::ranges::copy(ReadPixels(Whole()), std::back_inserter(pixels));
            }
        }
        return pixels;
    }

private:
    // Steps of 1/255 from 0 to 1, with both ends included.
    float Fraction() { return float(Pick(256)) / 255; }
    std::vector<float> Fractions(std::size_t count) {
        std::vector<float> values(count);
        for (float& value : values) value = Fraction();
        return values;
    }
    // Hides the function of the same name, hence the :: in the call. The size is a count of
    // floats, not bytes.
    GLuint NewBuffer(GLenum target, std::size_t floats) {
        return ::NewBuffer(target, Fractions(floats), GL_DYNAMIC_DRAW);
    }

    void CreateObjects() {
        // The text stops in the middle of main, so that each program can add its own ending.
        // Positions from 0 to 1 become -2 to 2 in x and y, so triangles can reach past the view,
        // and -1 to 1 in depth.
        const std::string vertex = R"(
            in vec3 position;
            layout(location = 1) in vec4 tint;
            out vec4 color;
            void main() { gl_Position = vec4(position * vec3(4, 4, 2) - vec3(2, 2, 1), 1); color = )";
        // value has location 0 in all three programs, so the same glUniform4fv call fits whichever
        // is current.
        const std::string fragment = R"(
            in vec4 color;
            layout(location = 0) uniform vec4 value;
            uniform sampler2D image;
            layout(std140) uniform Block { vec4 blockValue; };
            out vec4 o;
            void main() { )";
        programs[0] = BuildProgram(vertex + "tint; }", fragment + "o = color * value; }");
        // The color comes from the vertex id, so this program doesn't read attribute 1.
        programs[1] = BuildProgram(vertex + "vec4(gl_VertexID) / 16.0; }",
                                   fragment + "o = mix(texture(image, color.xy), blockValue, value); }");
        // With the discard, only the shader decides which pixels are covered, and depth and
        // stencil writes depend on that.
        programs[2] =
            BuildProgram(vertex + "tint.wzyx; }",
                         fragment + "if (color.r < 0.3) discard; o = value + gl_FragCoord / 64.0; }");
        // Rotates the four values in blocks[0], which also serves as a uniform buffer, so a
        // dispatch changes what later draws read.
        compute = BuildProgram({{GL_COMPUTE_SHADER, R"(
            layout(local_size_x = 1) in;
            layout(std430) buffer Block { vec4 blockValue; };
            void main() { blockValue = blockValue.yzwx; })"}});
        glUseProgram(program = programs[0]);

        // Ends with blocks[1] at uniform binding 0 and at the general target, to which
        // glBufferSubData writes.
        for (GLuint& buffer : blocks)
            glBindBufferBase(GL_UNIFORM_BUFFER, 0, buffer = NewBuffer(GL_UNIFORM_BUFFER, 4));
        glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, blocks[0]);
        // Both attributes read these 128 floats, tightly packed: 42 vertices of three or 32 of
        // four. The highest vertex that Work draws is 30, which ends at float 31 * 4 = 124.
        NewBuffer(GL_ARRAY_BUFFER, 128);
        for (GLuint index : {0, 1}) glVertexAttribPointer(index, 3 + index, GL_FLOAT, GL_FALSE, 0, nullptr);
        // Attribute 1 starts with its current value; Change turns its array on and off.
        glEnableVertexAttribArray(0);

        rendered = NewTexture(48, 16);
        // framebuffers[0] stays 0, the default framebuffer. This one renders to a texture of the
        // same size, which can be sampled later.
        framebuffers[1] = NewFramebuffer(rendered);
        glFramebufferTexture(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT,
                             NewTexture(48, 16, nullptr, GL_DEPTH_COMPONENT16), 0);
        for (GLuint each : framebuffers) {
            glBindFramebuffer(GL_FRAMEBUFFER, framebuffer = each);
            // New storage has no defined contents, and runs could not be compared without a clear
            // of both.
            glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        }
        for (GLuint& texture : textures) {
            // Within braces the calls run from left to right, so a seed gives the same texels in
            // each run.
            const uint32_t texels[] = {uint32_t(random()), uint32_t(random()), uint32_t(random()),
                                       uint32_t(random())};
            texture = NewTexture(2, 2, reinterpret_cast<const Rgba*>(texels));
        }
    }

    // Arguments are drawn one after the other, as the order within a call is the compiler's.
    void Change() {
        // Drawn before the choice of a case, even where the case has no use for them. The cases
        // split a and b further by remainder, division or single bits.
        const GLint a = Pick(16), b = Pick(16);
        const std::vector<float> v = Fractions(4);
        const GLenum factors[] = {GL_ONE, GL_SRC_ALPHA, GL_ONE_MINUS_DST_COLOR, GL_CONSTANT_COLOR};
        const GLenum functions[] = {GL_LESS, GL_GEQUAL, GL_ALWAYS, GL_NOTEQUAL};
        // clang-format off
        switch (Pick(20)) {
            case 0: case 1: case 2:
                return (a % 2 ? glEnable : glDisable)(OneOf<GLenum>(
                    {GL_BLEND, GL_DEPTH_TEST, GL_STENCIL_TEST, GL_SCISSOR_TEST, GL_CULL_FACE}));
            case 3: return glBlendFunc(factors[a % 4], factors[b % 4]);
            case 4: return glBlendColor(v[0], v[1], v[2], v[3]);
            case 5: return a % 2 ? glDepthFunc(functions[b % 4]) : glDepthMask(b % 2);
            case 6: return glDepthRangef(v[0], v[1]);
            case 7: return a % 2 ? glStencilFunc(functions[b % 4], a / 8, 1) : glStencilOp(GL_INVERT, GL_KEEP, b % 2 ? GL_INCR : GL_ZERO);
            // Reaches at most 15 + 32 = 47 across and 3 + 12 = 15 up, so the viewport stays within
            // 48 by 16.
            case 8: return glViewport(a, b / 4, 32, 12);
            case 9: return glScissor(a, b / 2, 24, 10);
            case 10: return a % 2 ? glFrontFace(b % 2 ? GL_CW : GL_CCW) : glColorMask(b & 1, true, b & 2, true);
            // The member has to follow, since Work goes back to it after a dispatch.
            case 11: case 12: return glUseProgram(program = OneOf(programs));
            // The value belongs to the current program and is still there when that program is
            // used again.
            case 13: return glUniform4fv(0, 1, v.data());
            // The rendered texture is chosen only while drawing to the default framebuffer.
            // Sampling what is being rendered to is undefined in GL, and the runs could then
            // differ.
            case 14: return glBindTexture(GL_TEXTURE_2D, framebuffer == 0 && a < 6 ? rendered : OneOf(textures));
            case 15: return glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, a % 2 ? GL_LINEAR : GL_NEAREST);
            case 16: return glBindBufferBase(GL_UNIFORM_BUFFER, 0, OneOf(blocks));
            // 16 bytes are the whole of a uniform block here, or the start of the vertices. Draws
            // issued before must still get the old values.
            case 17: return glBufferSubData(a % 2 ? GL_UNIFORM_BUFFER : GL_ARRAY_BUFFER, 0, 16, v.data());
            case 18: return a < 8 ? glVertexAttrib4fv(1, v.data()) : (b % 2 ? glEnableVertexAttribArray : glDisableVertexAttribArray)(1);
            default:
                // Takes the rendered texture off the unit before its framebuffer can be chosen.
                glBindTexture(GL_TEXTURE_2D, textures[0]);
                return glBindFramebuffer(GL_FRAMEBUFFER, framebuffer = OneOf(framebuffers));
        }
        // clang-format on
    }

    void Work() {
        const GLint a = Pick(24);
        // Gone when Work returns, so the draw has to copy the indices.
        const GLubyte indices[] = {GLubyte(a), 30, 1};
        switch (Pick(24)) {
            case 0:
                return glFlush();
            case 1:
                glClearColor(float(a) / 24, 0, 0.5f, 1);
                // The scissor and the write masks set by Change limit clears too.
                return glClear(
                    OneOf<GLbitfield>({GL_COLOR_BUFFER_BIT, GL_DEPTH_BUFFER_BIT, GL_STENCIL_BUFFER_BIT}));
            case 2:
                // The comparison picks the other framebuffer: 1 while drawing to 0, and 0
                // otherwise. Source and target of the blit thus differ.
                glBindFramebuffer(GL_READ_FRAMEBUFFER, framebuffers[framebuffer == 0]);
                return glBlitFramebuffer(0, 0, 8, 8, a, 0, a + 8, 8, GL_COLOR_BUFFER_BIT, GL_NEAREST);
            case 3:
                glUseProgram(compute);
                glMemoryBarrier(GL_ALL_BARRIER_BITS);
                glDispatchCompute(1, 1, 1);
                // Lets later draws see the rotated values when they read the block as uniforms.
                glMemoryBarrier(GL_ALL_BARRIER_BITS);
                return glUseProgram(program);
            default:
                // Six of the 24 values of a can be divided by 4, and those draws are indexed.
                return a % 4 ? glDrawArrays(GL_TRIANGLES, a, 3)
                             : glDrawElements(GL_TRIANGLES, 3, GL_UNSIGNED_BYTE, indices);
        }
    }

    GLuint programs[3], program, compute;
    GLuint blocks[2];
    GLuint textures[2], rendered;
    GLuint framebuffers[2] = {}, framebuffer;
};

// Plays the sequence once as reference, with all state written again for each draw, and once for
// each variant. Seed and chip are the same within a round, so a difference comes from the
// settings.
TEST_F(Sequences, ThePictureIsThatOfWritingEverythingForEachDraw) {
    // Streams and pools so small that they run full, and flush, in the middle of draws.
    const Settings cramped = {{"renderStreamChunkDwords", 512}, {"renderStreamMaxChunks", 2},
                              {"vizStreamChunkDwords", 512},    {"vizStreamMaxChunks", 2},
                              {"contextChunkedPoolSize", 4096}, {"contextChunkedPoolMaxBuffers", 2}};
    auto with = [](Settings settings, const Settings& more) {
        // insert keeps a key that is already there, so the first argument wins over the second.
        settings.insert(more.begin(), more.end());
        return settings;
    };
    const Settings binned = kBinnedRoute.settings;
    const Settings inlined = kInlineRoute.settings;
    const Settings variants[] = {
        {},
        {{"drawStateGroupMask", 0}},
        binned,
        {{"renderMode", 2}},
        with(cramped, binned),
        with(cramped, inlined),
        with({{"dispatchReorderCheck", 1}}, binned),
        with({{"dispatchReorderCheck", 1}}, cramped),
        {{"inlineTextureStateLoad", 0}, {"inlineShaderInstructions", 1}, {"separateBinningVsRecord", 0}},
        {{"newBucketOnPunt", 0}, {"initialRenderBuckets", 20}},
        {{"noDynamicConstCacheSplit", 1}, {"noDynamicInstrCacheSplit", 1}, {"autoRenderModeSwitch", 0}},
        with({{"commandStreamMarkers", 63}, {"invalidateCachesBeforeDraw", 1}, {"waitForIdleAfterDraw", 1}},
             binned),
    };
    // The oldest chip has the most errata.
    constexpr uint32_t kUsualChip = 0, kOldestChip = 0x04010010;
    for (auto [seed, chip] : {std::pair{RandomSeed(), kUsualChip}, {RandomSeed() + 1, kOldestChip}}) {
        // Seed and chip both change from round to round, so each round needs its own reference.
        const std::vector<Rgba> expected =
            Play(seed, with(inlined, {{"revalidateAllStatePerDraw", 1}}), chip);
        for (const Settings& variant : variants) {
            const std::vector<Rgba> pixels = Play(seed, variant, chip);
            // Index of the first pixel that differs, or the size if none does. At 768 pixels a
            // picture, 800 would be in the second picture, at x = 32 of its first row.
            const auto difference = std::ranges::mismatch(pixels, expected).in1 - pixels.begin();
            EXPECT_EQ(std::size_t(difference), pixels.size())
                << "seed " << seed << ", " << testing::PrintToString(variant);
        }
    }
}

}  // namespace
