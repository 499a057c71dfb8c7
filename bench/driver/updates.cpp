// What updates between draws cost more than the same updates in front of all draws. They can be paid for in
// three ways: with time of the CPU, with memory, or with what the GPU loads, stores, copies and clears. Each
// has its limit here, so that none is saved at the cost of another. The GPU is a frame behind, as on a phone.

#include <chrono>
#include <cstring>

#include "bench/driver/glbench.h"

namespace {

// One kind of frame, run twice by PriceOf: with `draws` draws behind each update, and with all
// updates first. Labels, for example, makes 10 updates and 30 draws either way.
struct Frame {
    const char* name;
    int updates, draws;            // so many behind each update
    // Highest ratios of the cost among draws to the cost in front of them: 1.4 lets the first be
    // 40 percent larger.
    double time, memory, traffic;  // the limits
    void (*create)(GlBench& gl);   // leaves what is updated bound
    void (*update)(int index);
    bool inTwoWindows = false;  // of one context, in turns; where the updates come first it stays with one
};

// The source for all updates, uniforms included, so it must hold as many bytes as the largest of
// them reads: 2048 by 2048 RGBA texels.
const std::vector<Rgba> kTexels(2048 * 2048, kWhite);

// The storage is immutable, so `levels` has to be right at once: a side of 512 takes 10 levels to
// get down to 1.
void CreateAtlas(GLenum format, int side, int levels = 1) {
    BindNewTexture(GL_TEXTURE_2D);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, levels > 1 ? GL_LINEAR_MIPMAP_NEAREST : GL_LINEAR);
    glTexStorage2D(GL_TEXTURE_2D, levels, format, side, side);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
}

void CreateBlendedAtlas() {
    CreateAtlas(GL_R8, 512);
    // PriceOf turns the depth test on before it calls `create`, so this setting is the one that
    // lasts.
    glDisable(GL_DEPTH_TEST);
    glEnable(GL_BLEND);
}

void WriteGlyph(int index, GLenum format) {
    // Cells of 16 by 16 texels, 30 to a row: index 99 goes to column 9 of row 3, at (144, 48). A
    // row ends at 480, inside the smallest atlas of 512.
    glTexSubImage2D(GL_TEXTURE_2D, 0, index % 30 * 16, index / 30 * 16, 16, 16, format, GL_UNSIGNED_BYTE,
                    kTexels.data());
}

void WriteAll(int side) {
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, side, side, GL_RGBA, GL_UNSIGNED_BYTE, kTexels.data());
}

void CreateUniforms(GlBench& gl, GLsizeiptr size) {
    gl.UseFragmentShader(
        "layout(std140, binding = 0) uniform Block { vec4 tint; }; out vec4 color; void main() { color = "
        "tint; }");
    // The size must cover all pieces an update writes: 250 of 256 bytes end at 64,000, well within
    // 1 << 18.
    NewBuffer(GL_UNIFORM_BUFFER, std::vector<uint8_t>(size));
}

// Writes a piece of the uniforms, and has the next draws read it.
template <class Write>
void WriteUniforms(int index, const Write& write) {
    // A range must start at a multiple of the implementation's offset alignment, which OpenGL ES
    // 3.0 allows to be 256 at most.
    constexpr GLsizeiptr kPiece = 256;
    write(index * kPiece, kPiece);
    // The buffer's name is read back from the binding that `create` left. Index 3 binds bytes 768
    // to 1023, the ones just written.
    glBindBufferRange(GL_UNIFORM_BUFFER, 0, GLuint(Integer(GL_UNIFORM_BUFFER_BINDING)), index * kPiece,
                      kPiece);
}

const Frame kFrames[] = {
    {"GlyphsInALargeAtlas", 30, 1, 4, 1.4, 2.2, [](GlBench&) { CreateAtlas(GL_RGBA8, 1024); },
     [](int index) { WriteGlyph(index, GL_RGBA); }},
    {"GlyphsInAnAtlasWithMipmaps", 30, 1, 4, 1.4, 2.2, [](GlBench&) { CreateAtlas(GL_RGBA8, 512, 10); },
     [](int index) { WriteGlyph(index, GL_RGBA); }},
    {"PageOfText", 100, 10, 3, 1.6, 2.5, [](GlBench&) { CreateAtlas(GL_R8, 512); },
     [](int index) { WriteGlyph(index, GL_RED); }},
    {"Labels", 10, 3, 3, 1.6, 2, [](GlBench&) { CreateBlendedAtlas(); },
     [](int index) { WriteGlyph(index, GL_RED); }},
    {"Captions", 3, 120, 2, 1.4, 1.2, [](GlBench&) { CreateAtlas(GL_R8, 512); },
     [](int index) { WriteGlyph(index, GL_RED); }},
    {"CaptionsInTwoWindows", 3, 120, 2, 1.4, 1.2, [](GlBench&) { CreateAtlas(GL_R8, 512); },
     [](int index) { WriteGlyph(index, GL_RED); }, true},
    {"WholeTexture", 3, 10, 2, 1.6, 1.2, [](GlBench&) { CreateAtlas(GL_RGBA8, 512); },
     [](int) { WriteAll(512); }},
    {"WholeLargeTexture", 3, 10, 1.5, 1.4, 2.2, [](GlBench&) { CreateAtlas(GL_RGBA8, 2048); },
     [](int) { WriteAll(2048); }},
    {"PiecesOfUniforms", 250, 1, 2.5, 1.4, 1.2, [](GlBench& gl) { CreateUniforms(gl, 1 << 18); },
     [](int index) {
         WriteUniforms(index, [](GLintptr offset, GLsizeiptr size) {
             glBufferSubData(GL_UNIFORM_BUFFER, offset, size, kTexels.data());
         });
     }},
    {"MappedPiecesOfUniforms", 250, 1, 2.5, 1.4, 1.2, [](GlBench& gl) { CreateUniforms(gl, 1 << 18); },
     [](int index) {
         WriteUniforms(index, [](GLintptr offset, GLsizeiptr size) {
             // The whole range is overwritten, so its old contents may be dropped instead of
             // waited for. It must be unmapped again before a draw reads it.
             std::memcpy(glMapBufferRange(GL_UNIFORM_BUFFER, offset, size,
                                          GL_MAP_WRITE_BIT | GL_MAP_INVALIDATE_RANGE_BIT),
                         kTexels.data(), size_t(size));
             glUnmapBuffer(GL_UNIFORM_BUFFER);
         });
     }},
    {"FewBytesOfALargeBuffer", 3, 10, 3, 1.4, 2.2, [](GlBench& gl) { CreateUniforms(gl, 4 << 20); },
     [](int) {
         // The 16 bytes are the one vec4 of the block. They land at offset 0 each time, where
         // earlier draws of the frame still read the old value.
         WriteUniforms(0, [](GLintptr offset, GLsizeiptr) {
             glBufferSubData(GL_UNIFORM_BUFFER, offset, 16, kTexels.data());
         });
     }},
};

// The values index kPriceNames and the limits in Measure, so all three must keep one order.
enum Price { kTime, kMemory, kTraffic };
constexpr const char* kPriceNames[] = {"time", "memory", "traffic"};

// A grid of small quads over the whole window.
constexpr int kAcross = 12, kQuads = kAcross * 10;
void CreateQuads() {
    std::vector<std::array<float, 4>> vertices;
    for (int quad = 0; quad < kQuads; ++quad) {
        // Quad 13 is in column 1 of row 1, so its lower left corner is at x = 1/6 - 1 and y = 1/5
        // - 1.
        const float x = float(quad % kAcross) / 6 - 1, y = float(quad / kAcross) / 5 - 1;
        // Bit 0 of a corner moves it right and bit 1 up; the two triangles share the edge from 1
        // to 2. The draws count on six vertices a quad.
        for (const int corner : {0, 1, 2, 2, 1, 3})
            vertices.push_back({x + 0.05f * float(corner & 1), y + 0.05f * float(corner >> 1), 0, 1});
    }
    NewBuffer(GL_ARRAY_BUFFER, vertices);
    glVertexAttribPointer(0, 4, GL_FLOAT, GL_FALSE, 0, nullptr);
    glEnableVertexAttribArray(0);
}

// Sets up a fresh context for one order of updates and draws, and returns its shortest time in
// seconds, its highest memory in bytes, or the traffic of its last frame.
double PriceOf(const Frame& frame, bool isAmongDraws, Price price) {
    GlBench gl({.width = 1280, .height = 720, .window = true});
    pvntest::SetPixelWork(price == kTraffic);
    pvntest::ZeroNewMemory(true);  // as a kernel does it
    gl.UseFragmentShader(
        "uniform sampler2D t; in vec2 uv; out vec4 color; void main() { color = texture(t, uv); }");
    glEnable(GL_DEPTH_TEST);
    CreateQuads();
    frame.create(gl);
    // Keeps the work of the setup out of the measured frames.
    glFinish();

    const auto draw = [&](int from) {
        // Past the last of the 120 quads it begins again: in PageOfText the draws behind update 12
        // start at 120, which is quad 0.
        for (int i = from; i < from + frame.draws; ++i) glDrawArrays(GL_TRIANGLES, i % kQuads * 6, 6);
    };
    // Both orders issue the same commands and differ only in where the updates stand, so the ratio
    // shows what the mixing costs.
    const auto record = [&] {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        for (int i = 0; i < frame.updates; ++i) {
            frame.update(i);
            if (isAmongDraws) draw(i * frame.draws);
        }
        for (int i = 0; i < frame.updates && !isAmongDraws; ++i) draw(i * frame.draws);
    };
    const EGLSurface first = eglGetCurrentSurface(EGL_DRAW);
    EGLSurface second = EGL_NO_SURFACE;
    const auto changeWindow = [&] {
        gl.MakeCurrent(gl.context, eglGetCurrentSurface(EGL_DRAW) == first ? second : first);
    };
    if (frame.inTwoWindows) {
        const auto window = EGLNativeWindowType(2);
        windowtest::DescribeWindow(window, 1280, 720);
        second = eglCreateWindowSurface(gl.display, gl.config, window, nullptr);
        changeWindow();
        // The second window has had frames of its own before measuring starts, and the first is
        // current again afterwards.
        for (int buffer = 0; buffer < 3; ++buffer) {
            record();
            gl.Swap();
        }
        changeWindow();
    }
    const auto memory = [] {
        double bytes = 0;
        for (const pvntest::MemoryInfo& each : pvntest::LiveMemory()) bytes += double(each.size);
        return bytes;
    };

    pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    double shortest = std::numeric_limits<double>::max(), most = 0;
    pvntest::Traffic moved = {};
    // The shortest of many times is the one least disturbed by other work on the machine; the
    // other prices need fewer frames.
    for (int i = 0; i < (price == kTime ? 40 : 8); ++i) {
        using Clock = std::chrono::steady_clock;
        const auto begin = Clock::now();
        record();
        // Recording and swapping are timed apart, so that running the frame before and counting
        // its traffic between them stay out of the sum.
        const std::chrono::duration<double> recording = Clock::now() - begin;
        most = std::max(most, memory());
        pvntest::Run();  // the frame before
        moved = pvntest::TakeTraffic();
        const auto end = Clock::now();
        gl.Swap();
        // Inside the timed part, so the cost of changing windows counts as well.
        if (frame.inTwoWindows && isAmongDraws) changeWindow();
        const std::chrono::duration<double> swapping = Clock::now() - end;
        shortest = std::min(shortest, (recording + swapping).count());
    }
    pvntest::SetPace(pvntest::Pace::AtOnce);
    glFinish();
    return price == kTime     ? shortest
           : price == kMemory ? most
                              : double(moved.loaded + moved.stored + moved.copied + moved.cleared);
}

void Measure(benchmark::State& state, const Frame& frame, Price price) {
    double among = 0, inFront = 1;
    for (auto _ : state) {
        inFront = PriceOf(frame, false, price);
        among = PriceOf(frame, true, price);
    }
    // In the order of Price, which picks the limit.
    const double limits[] = {frame.time, frame.memory, frame.traffic};
    ReportRatio(state, among / inFront, limits[price]);
}

}  // namespace

int main(int argc, char** argv) {
    for (const Frame& frame : kFrames) {
        for (const Price price : {kTime, kMemory, kTraffic}) {
            const std::string name = std::string(frame.name) + "/" + kPriceNames[price];
            // kFrames outlives the run, so a reference to its element will do, while `price` ends
            // with the loop and is copied. One iteration is enough, as PriceOf repeats the frames
            // itself.
            benchmark::RegisterBenchmark(name.c_str(), [&frame, price](benchmark::State& state) {
                Measure(state, frame, price);
            })->Iterations(1);
        }
    }
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
