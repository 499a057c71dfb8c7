// What frames make a tiling GPU move beside their draws, as a ratio to the least that they need. Each frame
// has to be one submission. The GPU is on time, or a frame behind, as on a phone.

#include "bench/driver/glbench.h"

namespace {

constexpr int kSize = 512;
constexpr uint64_t kPicture = 4 * kSize * kSize;

// `frame` draws one that ends in the window. Beside that picture, `least` bytes have to move.
template <class Frame>
void MeasureFrames(benchmark::State& state, GlBench& gl, uint64_t least, Frame frame, double limit = 1.2) {
    pvntest::SetPixelWork(true);
    const bool isBehind = state.range(0);
    if (isBehind) pvntest::SetPace(pvntest::Pace::OnRequest);
    const auto drawFrame = [&] {
        frame();
        pvntest::Run();
        gl.Swap();
    };
    pvntest::Traffic moved = {};
    for (auto _ : state) {
        for (int warmup = 0; warmup < 3; ++warmup) drawFrame();
        pvntest::TakeTraffic();
        drawFrame();
        // If the GPU is behind, the end of the frame before in place of this one's.
        moved = pvntest::TakeTraffic();
    }
    pvntest::SetPace(pvntest::Pace::AtOnce);
    pvntest::Run();
    state.counters["submissions"] = moved.submissions;
    if (moved.submissions != 1) state.SkipWithError("more than one submission");
    const uint64_t bytes = moved.loaded + moved.stored + moved.copied + moved.cleared;
    ReportRatio(state, double(bytes) / double(least + kPicture), limit);
}
#define BENCHMARK_FRAMES(function) BENCHMARK(function)->ArgName("behind")->Arg(0)->Arg(1)->Iterations(1)

void UseRed(GlBench& gl) {
    gl.UseFragmentShader("out vec4 color; void main() { color = vec4(1, 0, 0, 1); }");
    glEnable(GL_DEPTH_TEST);
}

void UseTexture(GlBench& gl) {
    gl.UseFragmentShader(
        "uniform sampler2D t; in vec2 uv; out vec4 color; void main() { color = texture(t, uv); }");
    glEnable(GL_DEPTH_TEST);
}

void DrawMany(GlBench& gl) {
    for (int draw = 0; draw < 120; ++draw) {
        const float x = float(draw % 12) / 6 - 1, y = float(draw / 12) / 5 - 1;
        gl.DrawQuad(x, y, x + 0.05f, y + 0.05f);
    }
}

constexpr int kAtlas = 128, kGlyph = 16;

// Glyphs come into an atlas while text is drawn, as most toolkits do it.
void DrawText(GlBench& gl) {
    const std::vector<Rgba> glyph(kGlyph * kGlyph, kWhite);
    for (int word = 0; word < 3; ++word) {
        for (int x = 0; x < 4; ++x)
            glTexSubImage2D(GL_TEXTURE_2D, 0, x * kGlyph, word * kGlyph, kGlyph, kGlyph, GL_RGBA,
                            GL_UNSIGNED_BYTE, glyph.data());
        DrawMany(gl);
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
BENCHMARK_FRAMES(InvalidatedTarget);

// The samples are of no use once they are resolved.
void ResolvedSamples(benchmark::State& state) {
    GlBench gl({.width = kSize, .height = kSize, .window = true});
    const GLuint resolved = gl.NewFramebuffer(gl.NewTexture(kSize, kSize));
    const GLuint framebuffer = BindNewFramebuffer();
    Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, kSize, kSize, 4);
    Attach(GL_DEPTH_STENCIL_ATTACHMENT, GL_DEPTH24_STENCIL8, kSize, kSize, 4);
    UseRed(gl);
    // What they resolve to, and its copy.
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
BENCHMARK_FRAMES(ResolvedSamples);

// The application resolves the samples itself, and doesn't say that it has no more use for them.
void BlittedSamples(benchmark::State& state) {
    GlBench gl({.width = kSize, .height = kSize, .window = true, .samples = 4});
    const GLuint resolved = gl.NewFramebuffer(gl.NewTexture(kSize, kSize));
    const GLuint framebuffer = BindNewFramebuffer();
    Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, kSize, kSize, 4);
    UseRed(gl);
    MeasureFrames(state, gl, 2 * kPicture, [&] {
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        glClear(GL_COLOR_BUFFER_BIT);
        DrawMany(gl);
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, resolved);
        glBlitFramebuffer(0, 0, kSize, kSize, 0, 0, kSize, kSize, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        DrawMany(gl);
    });
}
BENCHMARK_FRAMES(BlittedSamples);

void GlyphsAmongDraws(benchmark::State& state) {
    GlBench gl({.width = kSize, .height = kSize, .window = true});
    gl.NewTexture(kAtlas, kAtlas);
    UseTexture(gl);
    MeasureFrames(state, gl, 0, [&] {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        DrawText(gl);
    });
}
BENCHMARK_FRAMES(GlyphsAmongDraws);

// A user interface: labels are blended over what is there, and some show glyphs that the atlas doesn't have
// yet. To copy the atlas for the earlier ones costs less than to store and load the picture.
void LabelsWithNewGlyphs(benchmark::State& state) {
    constexpr int kLabels = 30, kNew = 10, kLargeAtlas = 512;
    GlBench gl({.width = kSize, .height = kSize, .window = true});
    const std::vector<uint8_t> glyph(kGlyph * kGlyph, 255);
    BindNewTexture(GL_TEXTURE_2D);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    glTexStorage2D(GL_TEXTURE_2D, 1, GL_R8, kLargeAtlas, kLargeAtlas);
    UseTexture(gl);
    glDisable(GL_DEPTH_TEST);
    glEnable(GL_BLEND);
    MeasureFrames(
        state, gl, 0,
        [&] {
            glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
            for (int label = 0; label < kLabels; ++label) {
                if (label % (kLabels / kNew) == 0)
                    glTexSubImage2D(GL_TEXTURE_2D, 0, label * kGlyph, 0, kGlyph, kGlyph, GL_RED,
                                    GL_UNSIGNED_BYTE, glyph.data());
                const float y = float(label) / 15 - 1;
                gl.DrawQuad(-1, y, 0, y + 0.05f);
            }
        },
        4);
}
BENCHMARK_FRAMES(LabelsWithNewGlyphs);

// Particles and paths: each draw has its vertices written before it, in one of the usual ways. Beside a
// context that shares its objects, such as a loader's, nothing changes.
void VerticesAmongDraws(benchmark::State& state) {
    constexpr GLsizeiptr kPart = 1024;
    const GLsizeiptr size = state.range(2);
    GlBench gl({.width = kSize, .height = kSize, .window = true});
    if (state.range(1)) gl.NewContext(gl.context);
    UseRed(gl);
    const std::vector<uint8_t> vertices(size);
    NewBuffer(GL_ARRAY_BUFFER, vertices, GL_DYNAMIC_DRAW);
    glVertexAttribPointer(0, 4, GL_FLOAT, GL_FALSE, 0, nullptr);
    glEnableVertexAttribArray(0);
    MeasureFrames(state, gl, 0, [&] {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        for (int draw = 0; draw < 48; ++draw) {
            // Part behind part, and then from the beginning.
            const GLintptr offset = (size + (draw - 16) * kPart) % size;
            if (draw % 3 == 0) {
                glBufferSubData(GL_ARRAY_BUFFER, 0, size, vertices.data());
            } else if (draw % 3 == 1) {
                glBufferSubData(GL_ARRAY_BUFFER, offset, kPart, vertices.data());
            } else {
                void* mapped = glMapBufferRange(GL_ARRAY_BUFFER, offset, kPart,
                                                GL_MAP_WRITE_BIT | GL_MAP_INVALIDATE_RANGE_BIT);
                std::memcpy(mapped, vertices.data(), kPart);
                glUnmapBuffer(GL_ARRAY_BUFFER);
            }
            glDrawArrays(GL_TRIANGLES, GLint(offset / 16), 60);
        }
    });
}
BENCHMARK(VerticesAmongDraws)
    ->ArgNames({"behind", "shared", "bytes"})
    ->ArgsProduct({{0, 1}, {0, 1}, {16 << 10, 1 << 20}})
    ->Iterations(1);

// Sprites and user interfaces: each batch goes behind the last one in a large buffer, and is drawn by
// indices.
void BatchesAmongDraws(benchmark::State& state) {
    constexpr int kBatches = 30, kQuads = 40, kVertex = 16, kBatch = kQuads * 4 * kVertex, kRing = 1 << 20;
    GlBench gl({.width = kSize, .height = kSize, .window = true});
    UseRed(gl);
    glDisable(GL_DEPTH_TEST);
    glEnable(GL_BLEND);
    std::vector<uint16_t> indices;
    for (int quad = 0; quad < kQuads; ++quad)
        for (const int corner : {0, 1, 2, 0, 2, 3}) indices.push_back(uint16_t(4 * quad + corner));
    NewBuffer(GL_ELEMENT_ARRAY_BUFFER, indices);
    const std::vector<uint8_t> vertices(kRing);
    NewBuffer(GL_ARRAY_BUFFER, vertices, GL_DYNAMIC_DRAW);
    glVertexAttribPointer(0, 4, GL_FLOAT, GL_FALSE, 0, nullptr);
    glEnableVertexAttribArray(0);
    int offset = 0;
    MeasureFrames(state, gl, 0, [&] {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        for (int batch = 0; batch < kBatches; ++batch, offset = (offset + kBatch) % (kRing - kBatch)) {
            glBufferSubData(GL_ARRAY_BUFFER, offset, kBatch, vertices.data());
            glDrawElementsBaseVertex(GL_TRIANGLES, GLsizei(indices.size()), GL_UNSIGNED_SHORT, nullptr,
                                     offset / kVertex);
        }
    });
}
BENCHMARK_FRAMES(BatchesAmongDraws);

// A 3D scene whose textures change, with text on top.
void SceneWithText(benchmark::State& state) {
    GlBench gl({.width = kSize, .height = kSize, .window = true, .samples = int(state.range(1))});
    const GLuint atlas = gl.NewTexture(kAtlas, kAtlas), material = BindNewTexture(GL_TEXTURE_2D);
    const std::vector<Rgba> texels(32 * 32, kRed);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 32, 32, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
    glGenerateMipmap(GL_TEXTURE_2D);
    UseTexture(gl);
    MeasureFrames(state, gl, 0, [&] {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        glBindTexture(GL_TEXTURE_2D, material);
        for (int object = 0; object < 3; ++object) {
            DrawMany(gl);
            glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 32, 32, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
            glGenerateMipmap(GL_TEXTURE_2D);
        }
        glBindTexture(GL_TEXTURE_2D, atlas);
        DrawText(gl);
    });
}
BENCHMARK(SceneWithText)->ArgNames({"behind", "samples"})->ArgsProduct({{0, 1}, {0, 4}})->Iterations(1);

// The players' views are textures, each with text of its own.
void SplitScreen(benchmark::State& state) {
    GlBench gl({.width = kSize, .height = kSize, .window = true});
    GLuint views[2], pictures[2];
    for (int i = 0; i < 2; ++i) {
        pictures[i] = gl.NewTexture(kSize / 2, kSize);
        views[i] = gl.NewFramebuffer(pictures[i]);
        Attach(GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT24, kSize / 2, kSize);
    }
    const GLuint atlas = gl.NewTexture(kAtlas, kAtlas);
    UseTexture(gl);
    MeasureFrames(state, gl, kPicture, [&] {
        glBindTexture(GL_TEXTURE_2D, atlas);
        for (const GLuint view : views) {
            constexpr GLenum kDepth = GL_DEPTH_ATTACHMENT;
            glBindFramebuffer(GL_FRAMEBUFFER, view);
            glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
            DrawText(gl);
            glInvalidateFramebuffer(GL_FRAMEBUFFER, 1, &kDepth);
        }
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        for (int i = 0; i < 2; ++i) {
            glBindTexture(GL_TEXTURE_2D, pictures[i]);
            gl.DrawQuad(float(i) - 1, -1, float(i), 1);
        }
    });
}
BENCHMARK_FRAMES(SplitScreen);

}  // namespace

BENCHMARK_MAIN();
