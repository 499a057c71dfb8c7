// What frames make a tiling GPU move beside their draws, as a ratio to the least that they need, and their
// submissions. The GPU is a frame behind, as on a phone.

#include "bench/driver/glbench.h"

namespace {

constexpr int kSize = 512;
constexpr uint64_t kPicture = 4 * kSize * kSize;

// `frame` draws one, of which `least` bytes have to move.
template <class Frame>
void MeasureFrames(benchmark::State& state, GlBench& gl, uint64_t least, Frame frame) {
    pvntest::SetPixelWork(true);
    pvntest::SetPace(pvntest::Pace::OnRequest);
    const auto swap = [&] {
        pvntest::Run();
        gl.Swap();
    };
    for (auto _ : state) {
        for (int warmup = 0; warmup < 3; ++warmup) frame(), swap();
        pvntest::TakeTraffic();
        frame(), swap();
    }
    // The end of the frame before in place of this one's, which is still to run.
    const pvntest::Traffic moved = pvntest::TakeTraffic();
    pvntest::SetPace(pvntest::Pace::AtOnce);
    state.counters["submissions"] = moved.submissions;
    const uint64_t bytes = moved.loaded + moved.stored + moved.copied + moved.cleared;
    ReportRatio(state, double(bytes) / double(least + kPicture), 1.1);
}

void UseRed(GlBench& gl) {
    gl.UseFragmentShader("out vec4 color; void main() { color = vec4(1, 0, 0, 1); }");
    glEnable(GL_DEPTH_TEST);
}

void DrawMany(GlBench& gl) {
    for (int draw = 0; draw < 120; ++draw) {
        const float x = float(draw % 12) / 6 - 1, y = float(draw / 12) / 5 - 1;
        gl.DrawQuad(x, y, x + 0.05f, y + 0.05f);
    }
}

// The application says that it needs neither what was there nor the depth.
void InvalidatedTarget(benchmark::State& state) {
    GlBench gl({.width = kSize, .height = kSize, .window = true});
    const GLuint framebuffer = gl.NewFramebuffer(gl.NewTexture(kSize, kSize));
    Attach(GL_DEPTH_STENCIL_ATTACHMENT, GL_DEPTH24_STENCIL8, kSize, kSize);
    UseRed(gl);
    MeasureFrames(state, gl, kPicture, [&] {
        constexpr GLenum kAll[] = {GL_DEPTH_ATTACHMENT, GL_STENCIL_ATTACHMENT, GL_COLOR_ATTACHMENT0};
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        glInvalidateFramebuffer(GL_FRAMEBUFFER, 3, kAll);
        glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        DrawMany(gl);
        glInvalidateFramebuffer(GL_FRAMEBUFFER, 2, kAll);
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        DrawMany(gl);
    });
}
BENCHMARK(InvalidatedTarget)->Iterations(1);

// The samples are of no use once they are resolved.
void ResolvedSamples(benchmark::State& state) {
    GlBench gl({.width = kSize, .height = kSize, .window = true});
    const GLuint resolved = gl.NewFramebuffer(gl.NewTexture(kSize, kSize));
    GLuint framebuffer, buffers[2];
    glGenFramebuffers(1, &framebuffer);
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    glGenRenderbuffers(2, buffers);
    for (int i = 0; i < 2; ++i) {
        glBindRenderbuffer(GL_RENDERBUFFER, buffers[i]);
        glRenderbufferStorageMultisample(GL_RENDERBUFFER, 4, i ? GL_DEPTH24_STENCIL8 : GL_RGBA8, kSize,
                                         kSize);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, i ? GL_DEPTH_STENCIL_ATTACHMENT : GL_COLOR_ATTACHMENT0,
                                  GL_RENDERBUFFER, buffers[i]);
    }
    UseRed(gl);
    MeasureFrames(state, gl, 2 * kPicture, [&] {
        constexpr GLenum kAll[] = {GL_COLOR_ATTACHMENT0, GL_DEPTH_ATTACHMENT, GL_STENCIL_ATTACHMENT};
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        DrawMany(gl);
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, resolved);
        glBlitFramebuffer(0, 0, kSize, kSize, 0, 0, kSize, kSize, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        glInvalidateFramebuffer(GL_READ_FRAMEBUFFER, 3, kAll);
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        DrawMany(gl);
    });
}
BENCHMARK(ResolvedSamples)->Iterations(1);

// Glyphs come into an atlas while text is drawn, as most toolkits do it.
void GlyphsAmongDraws(benchmark::State& state) {
    constexpr int kAtlas = 128, kGlyph = 16;
    GlBench gl({.width = kSize, .height = kSize, .window = true});
    gl.NewTexture(kAtlas, kAtlas);
    gl.UseFragmentShader(
        "uniform sampler2D t; in vec2 uv; out vec4 color; void main() { color = texture(t, uv); }");
    const std::vector<Rgba> glyph(kGlyph * kGlyph, kWhite);
    MeasureFrames(state, gl, 0, [&] {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        for (int word = 0; word < 3; ++word) {
            for (int x = 0; x < 4; ++x)
                glTexSubImage2D(GL_TEXTURE_2D, 0, x * kGlyph, word * kGlyph, kGlyph, kGlyph, GL_RGBA,
                                GL_UNSIGNED_BYTE, glyph.data());
            DrawMany(gl);
        }
    });
}
BENCHMARK(GlyphsAmongDraws)->Iterations(1);

}  // namespace

BENCHMARK_MAIN();
