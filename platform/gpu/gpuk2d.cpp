// K2D, the 2D engine: fills, and copies that may convert, turn, scale and blend.

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/gpu/gpublend.h"
#include "platform/gpu/gpuengines.h"
#include "platform/gpu/gputexture.h"

namespace gpu {
namespace {

// Blit2d casts the first word of its payload to a Mode, and Write two bits of the control register
// to a Combine, so the order of the names is part of the format.
enum class Mode { Fill, Direct, Converting, Sampled };
enum class Combine { None, Blend, Rop };

// Source and destination buffers have their registers in the same order, so one function serves
// both. The flags, for compressed surfaces, have an address and a pitch of their own, elsewhere.
Surface Buffer(Machine& machine, const char* name, Path path, uint32_t first, uint32_t flags) {
    uint32_t info = machine.Read(first);
    SurfaceLayout layout = {.name = name,
                            .tiling = TilingOf(name, Bits(info, 8, 2)),
                            .address = machine.ReadAddress(first + 1),
                            .pitch = Bits(machine.Read(first + 3), 0, 17) * kPitchUnit,
                            .compressed = bool(Bits(info, 12)),
                            .flagAddress = machine.ReadAddress(flags),
                            .flagPitch = machine.Read(flags + 2) * kPitchUnit,
                            .path = path};
    return Surface(machine, layout,
                   Codec(name, Codec::Unit::Render, Bits(info, 0, 8), Bits(info, 10, 2), Bits(info, 13)));
}

Surface SampledSource(Machine& machine) {
    const char* name = "K2D texture";
    uint32_t info = machine.Read(reg::kK2dTexture), size = machine.Read(reg::kK2dTexture + 1);
    Codec codec(name, Codec::Unit::Texture, Bits(info, 0, 8), Bits(info, 10, 2), Bits(info, 13));
    SurfaceLayout layout = {name, TilingOf(name, Bits(info, 8, 2)), machine.ReadAddress(reg::kK2dTexture + 2),
                            Bits(machine.Read(reg::kK2dTexture + 4), 3, 21), 1u << Bits(info, 14, 2)};
    // The registers read here hold no second address, so a compressed texture has its layout
    // adjusted from its format, width and height.
    if (Bits(info, 12)) PlaceBehindFlags(layout, codec, Bits(size, 0, 15), Bits(size, 15, 15));
    return Surface(machine, layout, codec);
}

// Words 2 and 3 of a record hold the first and the last pixel, x in the low half. The last is
// inclusive, hence the 1: from 10 to 19 gives left 10, right 20 and a width of 10.
Rect DestinationRect(std::span<const uint32_t> record) {
    return {int(Bits(record[2], 0, 16)), int(Bits(record[2], 16, 16)), int(Bits(record[3], 0, 16) + 1),
            int(Bits(record[3], 16, 16) + 1)};
}

// Carries out one record. Which registers describe the source depends on the mode, and the
// destination is only referred to, so it must outlive the copier.
class Copier {
public:
    Copier(Machine& machine, Mode mode, Surface& destination)
        : machine(machine),
          mode(mode),
          control(machine.Read(reg::kK2dControl)),
          source(mode == Mode::Sampled ? SampledSource(machine)
                                       : Buffer(machine, "K2D source", Path::Texture, reg::kK2dSrcBuffer,
                                                reg::kK2dSrcFlagBuffer)),
          destination(destination) {
        // A direct copy moves pixels without going through colours, which needs pixels of the same
        // size on both sides.
        if (mode == Mode::Direct && source.Format().Bytes() != destination.Format().Bytes()) {
            throw Fault("K2D: a direct copy from format %u to %u", source.Format().Code(),
                        destination.Format().Code());
        }
    }

    void Copy(std::span<const uint32_t> record);

private:
    double SourceEdge(std::span<const uint32_t> record, uint32_t axis, uint32_t far) const;
    Texel Sample(double x, double y) const;
    PixelBytes Move(int x, int y) const;
    void Write(int x, int y, const Texel& color);

    const Machine& machine;
    Mode mode;
    uint32_t control;
    Surface source;
    Surface& destination;
};

// Bit 14 of a source coordinate adds a fraction, which a clipped copy needs to keep its scale.
double Copier::SourceEdge(std::span<const uint32_t> record, uint32_t axis, uint32_t far) const {
    // `far` is 0 or 1 and does two jobs: it picks the record's word, and it turns the inclusive
    // last pixel into an exclusive edge. From 0 to 15 thus gives 0 and 16.
    uint32_t field = Bits(record[far], 16 * axis, 16), whole = Bits(field, 0, 14);
    if (!Bits(field, 14)) return whole + far;
    uint32_t fraction = Bits(machine.Read(reg::kK2dSrcFractions), 16 * axis + 8 * far, 8);
    // The fraction is in 256ths: a whole part of 7 at the near edge with a fraction of 128 gives
    // 7.5. The sum is cut to 14 bits, so 0x3fff at the far edge wraps to 0.
    return Bits(whole + far, 0, 14) + fraction / 256.0;
}

Texel Copier::Sample(double x, double y) const {
    uint32_t info = machine.Read(reg::kK2dTexture), size = machine.Read(reg::kK2dTexture + 1);
    auto fetch = [&](int column, int row) {
        // Filtering may ask for a texel just outside, which repeats the edge. Taking the maximum
        // last yields 0 even for a size of 0.
        column = std::max(std::min(column, int(Bits(size, 0, 15)) - 1), 0);
        row = std::max(std::min(row, int(Bits(size, 15, 15)) - 1), 0);
        return Bits(info, 18) ? source.Average(column, row) : source.Read(column, row);
    };
    if (!Bits(info, 16) || source.Format().IsInteger()) return fetch(int(x), int(y));
    // Texel centres lie at halves: x = 2.25 gives left 1 and across 0.75. It has to be floor, as a
    // cast would round -0.25 up to 0 and make the weight negative.
    int left = std::floor(x - 0.5), top = std::floor(y - 0.5);
    float across = x - 0.5 - left, down = y - 0.5 - top;
    return Mix(Mix(fetch(left, top), fetch(left + 1, top), across),
               Mix(fetch(left, top + 1), fetch(left + 1, top + 1), across), down);
}

// The formats of a direct copy differ at most in their swap and in whether they have alpha. What pads a pixel
// without becomes the alpha.
PixelBytes Copier::Move(int x, int y) const {
    const Codec &from = source.Format(), &to = destination.Format();
    // With equal formats the bytes pass as they are.
    return from == to ? source.Load(x, y) : to.Pack(from.Unpack(source.Load(x, y)));
}

// Bits 6 and 7 of the control choose how the pixel meets what is there. A value of 3 matches
// neither branch and simply overwrites.
void Copier::Write(int x, int y, const Texel& color) {
    const Codec& format = destination.Format();
    auto combine = Combine(Bits(control, 6, 2));
    PixelBytes pixel = format.Encode(color);
    if (combine == Combine::Blend) {
        BlendFunction function = {Bits(control, 10, 5), Bits(control, 15, 3), Bits(control, 18, 5)};
        float alpha = machine.ReadFloat(reg::kK2dBlendAlpha + 1);
        // Blending starts from the colour before it was encoded, and encodes only the result. The
        // one function serves colour and alpha, and the constant has the same value in all four
        // components.
        pixel = format.Encode(
            Blend(format, function, function, color, destination.Read(x, y), {{alpha, alpha, alpha, alpha}}));
    } else if (combine == Combine::Rop) {
        // Unlike blending, this combines encoded pixels, so it takes the destination's bytes and
        // not its colour.
        pixel = ApplyRop(Bits(control, 23, 4), pixel, destination.Load(x, y));
    }
    destination.Store(x, y, 0, pixel);
}

void Copier::Copy(std::span<const uint32_t> record) {
    Rect rect = DestinationRect(record);
    int width = rect.right - rect.left, height = rect.bottom - rect.top;
    double left = SourceEdge(record, 0, 0), top = SourceEdge(record, 1, 0);
    double sourceWidth = SourceEdge(record, 0, 1) - left, sourceHeight = SourceEdge(record, 1, 1) - top;
    uint32_t turns = Bits(control, 0, 3);
    Trace("    from %g %g, %g x %g", left, top, sourceWidth, sourceHeight);
    // Only the sampled mode scales. An odd number of quarter turns exchanges the sides: a source
    // of 30 x 20 then fits a destination of 20 x 30.
    if (mode != Mode::Sampled &&
        (sourceWidth != (turns % 2 ? height : width) || sourceHeight != (turns % 2 ? width : height))) {
        throw Fault("K2D: mode %d can't scale %g x %g to %d x %d", int(mode), sourceWidth, sourceHeight,
                    width, height);
    }

    // The direction matters when the rectangles overlap.
    for (int j = 0; j < height; ++j) {
        // The source position follows from row and column too, so bits 4 and 5 change just the
        // order and don't mirror the picture. To move an image down by one row within itself, the
        // bottom row must go first, or the top row would be copied all the way down.
        int row = Bits(control, 5) ? height - 1 - j : j;
        for (int i = 0; i < width; ++i) {
            int column = Bits(control, 4) ? width - 1 - i : i;
            // Taken at the pixel's centre: column 3 of 10 gives 0.35, and with a source from 20 to
            // 30 that is 23.5, which a cast turns into 23. The half keeps rounding errors from
            // reaching a neighbour.
            double u = (column + 0.5) / width, v = (row + 0.5) / height;
            // Each quarter turn makes (u, v) into (v, 1 - u): (0.25, 0.5) becomes (0.5, 0.75).
            // Four of them lead back to the start.
            for (uint32_t turn = 0; turn < turns; ++turn) u = std::exchange(v, 1 - u);
            double fromX = left + u * sourceWidth, fromY = top + v * sourceHeight;
            int x = rect.left + column, y = rect.top + row;
            if (mode == Mode::Direct) {
                // This goes around Write, so blending and raster operations don't apply to direct
                // copies.
                destination.Store(x, y, 0, Move(int(fromX), int(fromY)));
            } else {
                Write(x, y,
                      mode == Mode::Sampled ? Sample(fromX, fromY) : source.Read(int(fromX), int(fromY)));
            }
        }
    }
}

}  // namespace

// The payload is a mode and then records of four words: two for the source, two for the
// destination. It must hold the mode and only whole records, as subspan doesn't check.
void Blit2d(Machine& machine, std::span<const uint32_t> payload) {
    if (payload[0] > uint32_t(Mode::Sampled)) throw Fault("K2D: there's no mode %u", payload[0]);
    auto mode = Mode(payload[0]);
    for (payload = payload.subspan(1); !payload.empty(); payload = payload.subspan(4)) {
        Rect rect = DestinationRect(payload);
        Trace("K2D: mode %d, control 0x%08x, %d %d to %d %d", int(mode), machine.Read(reg::kK2dControl),
              rect.left, rect.top, rect.right, rect.bottom);
        Surface destination =
            Buffer(machine, "K2D destination", Path::K2d, reg::kK2dDstBuffer, reg::kK2dDstFlagBuffer);
        if (mode == Mode::Fill) {
            // A fill uses only the record's last two words; its colour comes from registers.
            Fill(machine, reg::kK2dFillColor, destination, rect);
            machine.traffic.NoteClear(false, destination.BytesOf(rect));
        } else {
            Copier(machine, mode, destination).Copy(payload);
            machine.traffic.NoteCopy(false, false, destination.BytesOf(rect));
        }
    }
}

}  // namespace gpu
