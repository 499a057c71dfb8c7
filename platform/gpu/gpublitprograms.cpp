// The blit programs of the 3D pipe. They have no instructions here: each is known by its number.

#include <algorithm>
#include <cmath>
#include <cstring>

#include "kestrixblitcode.h"
#include "platform/gpu/gpubackend.h"
#include "platform/gpu/gpuengines.h"
#include "platform/gpu/gputexture.h"

namespace gpu {
namespace {

constexpr uint32_t kRectangles = 8;  // the primitive
constexpr uint32_t kStorageSlot = 1;
constexpr uint32_t kReplaceTurned = 0x66666666;  // s runs along y, t along x

// The order counts. Actions from ReadBuffer on open the storage buffer, and those from WriteBuffer
// on put their result there instead of in the colour target, so a new action has to be placed on
// the right side of both.
enum class Action {
    Unknown,
    Fill,
    Copy,
    CopyToSrgb,
    MeanOfTwo,
    PickSample,
    YuvToRgb,
    ReadBuffer,
    ReadStencilBuffer,
    WriteBuffer,
    WriteDepthStencilBuffer,
};

struct Program {
    Action action;
    bool perSample = false;
};

// Numbers without an entry keep Action::Unknown, the zero value. DrawBlitRectangles reports those
// as not executed, while a number past the end of the table is a fault.
constexpr auto kPrograms = [] {
    std::array<Program, 27> programs = {};
    programs[0] = {Action::Fill};
    programs[1] = programs[3] = programs[4] = {Action::Copy};
    programs[2] = {Action::CopyToSrgb};
    programs[5] = {Action::MeanOfTwo};
    programs[6] = programs[7] = programs[8] = {Action::PickSample};
    programs[12] = programs[13] = {Action::YuvToRgb};
    programs[16] = {Action::Copy, true};
    programs[20] = {Action::CopyToSrgb, true};
    programs[21] = {Action::ReadBuffer};
    programs[22] = {Action::ReadStencilBuffer};
    programs[23] = programs[24] = programs[25] = {Action::WriteBuffer};
    programs[26] = {Action::WriteDepthStencilBuffer};
    return programs;
}();

// The index counts vectors of four, so vector 3 starts at element 12. The bits are copied as they
// are, which lets a caller read a component as a float or, like the selector in WriteBuffer, as an
// integer.
Texel ConstantVector(const Machine& machine, Stage stage, uint32_t vector) {
    if (vector >= StageState::kConstantVectors) throw Fault("blit: there's no constant vector %u", vector);
    Texel texel;
    std::memcpy(&texel, &machine.State(stage).constants[4 * vector], sizeof texel);
    return texel;
}

// The word behind the tag of a stage's code.
uint32_t CodeArgument(const Machine& machine, Stage stage, uint32_t tag) {
    // The second word means something different in each stage: the first constant vector with
    // vertices for the vertex stage, the number of the program for the fragment stage. It's of use
    // only once the tag has matched.
    const std::array<uint32_t, 2>& head = machine.State(stage).codeHead;
    if (head[0] != tag) {
        throw Fault("blit: the %s stage holds no blit program (its code begins with 0x%08x)",
                    stage == Stage::Vertex ? "vertex" : "fragment", head[0]);
    }
    return head[1];
}

class Blitter {
public:
    Blitter(Machine& machine, const Program& program);
    void DrawRectangle(const Texel& from, const Texel& to);

private:
    Texel Constant(uint32_t i) const {
        return ConstantVector(machine, Stage::Fragment, kKestrixBlitConstantVector + i);
    }
    Texel Shade(Lookup lookup);
    void WriteBuffer(int x, int y, const Texel& texel);
    void NoteTraffic(const Rect& rect);

    Machine& machine;
    Program program;
    Backend backend;
    std::optional<Texture> texture, secondTexture;
    std::optional<StorageImage> buffer;
};

// Opens just what the action needs: nothing for a fill, the buffer alone for the two reads from a
// buffer, texture and buffer for the writes to one, and the texture for the rest. Faults in the
// setup thus come up before the first pixel is touched.
Blitter::Blitter(Machine& machine, const Program& program)
    : machine(machine), program(program), backend(machine) {
    Action action = program.action;
    bool readsBuffer = action == Action::ReadBuffer || action == Action::ReadStencilBuffer;
    if (action >= Action::ReadBuffer) buffer.emplace(machine, Stage::Fragment, kStorageSlot, false);
    if (action != Action::Fill && !readsBuffer) {
        // A shader makes do with black for what it can't sample, but a copy must not write it.
        Codec("blit source", Codec::Unit::Texture,
              Bits(machine.State(Stage::Fragment).textures[0][0], 22, 8));
        texture.emplace(machine, Stage::Fragment, 0);
    }
    if (action == Action::MeanOfTwo) secondTexture.emplace(machine, Stage::Fragment, 1);
    // A backend that counts a colour target still needs a format in the low 8 bits of its
    // register. Depth-only blits have no target and pass.
    if (backend.Targets() != 0 && Bits(machine.Read(reg::kTargetBuffer), 0, 8) == 0) {
        throw Fault("blit: the colour buffer has no format");
    }
}

// The lookup comes by value, because PickSample changes its position and the caller goes on using
// its own for the next sample.
Texel Blitter::Shade(Lookup lookup) {
    switch (program.action) {
        case Action::Fill:
            return Constant(0);
        case Action::CopyToSrgb: {
            Texel texel = texture->Sample(lookup);
            // Alpha stays linear; the curve applies to the three colours.
            for (uint32_t c = 0; c < 3; ++c) texel.f[c] = LinearToSrgb(texel.f[c]);
            return texel;
        }
        case Action::MeanOfTwo:
            return Mix(texture->Sample(lookup), secondTexture->Sample(lookup), 0.5f);
        case Action::PickSample:
            // A store reads the bin at its place in the surface, modulo the size of a bin.
            for (uint32_t i = 0; i < 2; ++i) {
                // Components 2 and 3 of the first constant hold the size of a bin. With a width of
                // 256, position 300.5 becomes 44.5. A size of 0 leaves the coordinate alone, which
                // also keeps fmod from dividing by 0.
                float size = Constant(0).f[2 + i];
                if (size != 0) lookup.position[i] = std::fmod(lookup.position[i], size);
            }
            return texture->Sample(lookup);
        case Action::YuvToRgb: {
            Texel yuv = texture->Sample(lookup), rgb = {{0, 0, 0, yuv.f[3]}};
            // Constants 0 to 2 are the columns of a matrix, and constant 3 is subtracted from the
            // input first. Input channel i, less its offset, scales column i, and the three
            // products add up to the colour. Alpha passes through unchanged.
            for (uint32_t i = 0; i < 3; ++i) {
                for (uint32_t c = 0; c < 3; ++c) rgb.f[c] += Constant(i).f[c] * (yuv.f[i] - Constant(3).f[i]);
            }
            return rgb;
        }
        case Action::ReadBuffer:
        case Action::ReadStencilBuffer: {
            // Positions are at the centres of texels, so cutting off the fraction gives the texel:
            // 7.5 becomes 7.
            Texel texel = buffer->Read({int(lookup.position[0]), int(lookup.position[1]), 0});
            if (program.action == Action::ReadStencilBuffer) texel.u[3] = texel.u[0];
            return texel;
        }
        default:
            return texture->Sample(lookup);
    }
}

// D24S8 arrives as one integer. A buffer of single bytes gets its stencil.
void Blitter::WriteBuffer(int x, int y, const Texel& texel) {
    Texel result = texel;
    if (program.action == Action::WriteDepthStencilBuffer) {
        constexpr uint32_t kDepthOnly = 1, kStencilOnly = 2, kStencilBits = 0xFF000000;
        uint32_t selector = Constant(0).u[2];
        // `kept` marks the bits of the old word that survive. With an old word of 0x11222222 and a
        // new one of 0x33444444, depth only gives 0x11444444, stencil only gives 0x33222222, and
        // any other selector replaces the whole word. A buffer of single bytes takes 0x33,
        // whatever the selector.
        uint32_t kept = selector == kDepthOnly ? kStencilBits : selector == kStencilOnly ? ~kStencilBits : 0;
        result.u[0] = buffer->Format().Bytes() == 1
                          ? texel.u[0] >> 24
                          : (buffer->Read({x, y, 0}).u[0] & kept) | (texel.u[0] & ~kept);
    }
    buffer->Write({x, y, 0}, result);
}

void Blitter::NoteTraffic(const Rect& rect) {
    // Without a colour target the depth buffer is the destination, and its address tells whether
    // it lies in GMEM.
    const bool toGmem =
        backend.Targets() != 0
            ? TilingOf("blit target", Bits(machine.Read(reg::kTargetBuffer), 8, 2)) == Tiling::Gmem
            : machine.ReadAddress(reg::kDepthBuffer + 1) < kGmemSize;
    const uint64_t bytes = backend.BytesOf(rect);
    // A fill has no source, so it must leave before the texture's descriptor is read.
    if (program.action == Action::Fill) return machine.traffic.NoteClear(toGmem, bytes);
    const std::array<uint32_t, 12>& source = machine.State(Stage::Fragment).textures[0];
    machine.traffic.NoteCopy(IsGmemAddress(JoinAddress(source[4], source[5])), toGmem, bytes);
}

// A vertex is x, y, z, w for a fill, and x, y, s, t for the others.
void Blitter::DrawRectangle(const Texel& from, const Texel& to) {
    Trace("    from %g %g %g %g to %g %g %g %g", from.f[0], from.f[1], from.f[2], from.f[3], to.f[0], to.f[1],
          to.f[2], to.f[3]);
    // A pixel belongs to the rectangle if its centre is at or after the near edge and before the
    // far one. An edge at 2.5 gives 2, one at 2.6 gives 3, so rectangles that share an edge
    // neither overlap nor leave a gap. The clamp keeps the conversion to int in range.
    auto edge = [](float position) { return int(std::ceil(std::clamp(position, -1e6f, 1e6f) - 0.5f)); };
    // The corners may come in any order. Only the bounds are sorted; `from` and `to` stay as they
    // are, so that a mirrored copy still runs backwards through its source.
    Rect rect = {edge(std::min(from.f[0], to.f[0])), edge(std::min(from.f[1], to.f[1])),
                 edge(std::max(from.f[0], to.f[0])), edge(std::max(from.f[1], to.f[1]))};
    rect = rect.Intersect(DrawScissor(machine));
    NoteTraffic(rect);
    bool turned = machine.Read(reg::kVaryingReplacement) == kReplaceTurned;
    std::array<float, kMaxSamples> depths;
    depths.fill(program.action == Action::Fill ? from.f[2] : 1);

    // The direction matters when a copy overlaps its source.
    uint32_t traversal = machine.Read(reg::kRasterPassControl);
    for (int row = rect.top; row < rect.bottom; ++row) {
        // Mirrors the row within the rectangle: with top 0 and bottom 4, row 0 becomes y 3.
        // Columns work the same way with bit 9.
        int y = Bits(traversal, 10) ? rect.top + rect.bottom - 1 - row : row;
        for (int column = rect.left; column < rect.right; ++column) {
            int x = Bits(traversal, 9) ? rect.left + rect.right - 1 - column : column;
            // How far the centre of the pixel lies between the two vertices. The divisors can't be
            // 0 here, since equal coordinates make an empty rectangle, for which the loops don't
            // run.
            double along[] = {(x + 0.5 - from.f[0]) / (to.f[0] - from.f[0]),
                              (y + 0.5 - from.f[1]) / (to.f[1] - from.f[1])};
            Lookup lookup;
            for (uint32_t i = 0; i < 2; ++i) {
                // For x from 0 to 4 and s from 0 to 8, pixel 1 lies at 1.5 / 4 = 0.375 and reads
                // at s = 3. When turned, the xor lets s take its fraction from y and t from x. For
                // a fill these are z and w, and Shade ignores the result.
                lookup.position[i] =
                    from.f[2 + i] + along[i ^ turned] * (double(to.f[2 + i]) - from.f[2 + i]);
            }
            // Runs for every pixel, whatever the program. With no colour target and no buffer to
            // write, this call is all that happens to the pixel. Writes to a buffer don't look at
            // the coverage.
            uint32_t coverage = backend.TestDepthStencil(x, y, backend.SampleMask(), depths.data(), true);
            if (program.action >= Action::WriteBuffer) {
                WriteBuffer(x, y, Shade(lookup));
            } else if (backend.Targets() != 0 && !program.perSample) {
                backend.WriteColor(0, x, y, coverage, Shade(lookup));
            } else if (backend.Targets() != 0) {
                // Shades once for each sample and narrows the mask to that sample's bit: coverage
                // 0101 gives 0100 for sample 2 and nothing for sample 1.
                for (lookup.sample = 0; lookup.sample < backend.Samples(); ++lookup.sample) {
                    backend.WriteColor(0, x, y, coverage & 1u << lookup.sample, Shade(lookup));
                }
            }
        }
    }
}

}  // namespace

void DrawBlitRectangles(Machine& machine, const DrawCall& call) {
    uint32_t firstVector = CodeArgument(machine, Stage::Vertex, kKestrixBlitVertexTag);
    uint32_t number = CodeArgument(machine, Stage::Fragment, kKestrixBlitFragmentTag);
    Trace("blit program %u, %u vertices", number, call.count);
    // Has to come before the table is indexed, as the number is whatever word the fragment code
    // holds.
    if (number >= kPrograms.size()) throw Fault("there's no blit program %u", number);
    if (kPrograms[number].action == Action::Unknown)
        throw NotExecuted{"blit programs that GL has no use for"};
    if (Bits(call.initiator, 0, 6) != kRectangles) {
        throw Fault("a draw of primitive %u finds blit program %u: the application's program wasn't restored",
                    Bits(call.initiator, 0, 6), number);
    }

    for (Stage stage : {Stage::Vertex, Stage::Fragment}) machine.CheckPreload(stage);
    // The same property is set in two registers, and a copy that overlaps its source depends on
    // both.
    if (Bits(machine.Read(reg::kRasterPassControl), 11) != Bits(machine.Read(reg::kFragmentConfig), 19)) {
        throw Fault("blit: the rasteriser and the fragment stage don't agree on whether the copy overlaps");
    }

    Blitter blitter(machine, kPrograms[number]);
    // Two vertices, opposite corners, make a rectangle. Five vertices give the pairs 0, 1 and 2,
    // 3, and the last is ignored; with fewer than two nothing is drawn.
    for (uint32_t vertex = 0; vertex + 1 < call.count; vertex += 2) {
        blitter.DrawRectangle(ConstantVector(machine, Stage::Vertex, firstVector + vertex),
                              ConstantVector(machine, Stage::Vertex, firstVector + vertex + 1));
    }
}

}  // namespace gpu
