// The resolve engine moves pixels between a bound render target and the resolve buffer, at the same position.

#include "platform/gpu/gpuengines.h"
#include "platform/gpu/gpusurface.h"

namespace gpu {
namespace {

// Ids 0 to 7 are colour targets, so one comparison with kDepthId tells them from depth and
// stencil.
constexpr uint32_t kDepthId = 8, kStencilId = 9;
// Bits 0 to 2 of the control register. Its bits 4 to 7 hold the components to clear.
constexpr uint32_t kClearAfterwards = 1, kClearOnly = 2, kAverage = 4;

Surface Source(Machine& machine, uint32_t id) {
    if (id < kDepthId) return ColorBuffer(machine, id);
    if (id == kDepthId) return DepthBuffer(machine);
    if (id == kStencilId) return StencilBuffer(machine);
    throw Fault("resolve: there's no buffer %u", id);
}

// The resolve buffer has the format of the source, and in memory also its swap.
Surface Destination(Machine& machine, uint32_t id, const Surface& source, bool average) {
    // Bit 2 puts the buffer in memory, where bits 0 and 1 give the tiling and bit 3 asks for
    // compression. Without bit 2 it is a linear buffer placed in the bin.
    uint32_t info = machine.Read(reg::kResolveBuffer);
    SurfaceLayout layout = {"resolve buffer", Tiling::Linear, machine.ReadAddress(reg::kResolveBuffer + 1),
                            machine.Read(reg::kResolveBuffer + 3) * kPitchUnit,
                            average ? 1 : source.Samples()};
    layout.path = Path::Resolve;
    Codec codec = source.Format();
    if (!Bits(info, 2)) {
        PlaceInBin(machine, layout);
        return Surface(machine, layout, codec.Unswapped());
    }
    layout.tiling = TilingOf(layout.name, Bits(info, 0, 2));
    // Stencil stays uncompressed, whatever bit 3 says.
    layout.compressed = Bits(info, 3) && id != kStencilId;
    layout.flagAddress = machine.ReadAddress(reg::kResolveFlagBuffer);
    layout.flagPitch = machine.Read(reg::kResolveFlagBuffer + 2) * kPitchUnit;
    if (id < kDepthId) {
        uint32_t swap = Bits(machine.Read(reg::kTargetBuffer + id * reg::kTargetStride), 13, 2);
        codec = Codec(layout.name, Codec::Unit::Render, codec.Code(), swap, codec.IsSrgb());
    }
    return Surface(machine, layout, codec);
}

// The sample counts differ only if Destination() was told to average: then the samples of a pixel
// are averaged and encoded once. Otherwise sample n goes to sample n, and its bytes stay as they
// are unless the formats differ, for instance in their swap.
void Copy(const Surface& source, Surface& destination, const Rect& rect) {
    const Codec &from = source.Format(), &to = destination.Format();
    bool average = destination.Samples() != source.Samples(), reorder = from != to;
    for (int y = rect.top; y < rect.bottom; ++y) {
        for (int x = rect.left; x < rect.right; ++x) {
            for (uint32_t sample = 0; sample < destination.Samples(); ++sample) {
                PixelBytes pixel = average ? from.Encode(source.Average(x, y)) : source.Load(x, y, sample);
                destination.Store(x, y, sample, reorder ? to.Pack(from.Unpack(pixel)) : pixel);
            }
        }
    }
}

// The components of a depth buffer are depth and stencil.
uint32_t ClearedChannels(uint32_t id, const Codec& codec, uint32_t components) {
    // In the packed format depth takes the first three channels and stencil the fourth: components
    // 1 give mask 7, 2 give 8 and 3 give 15. In other formats bit 0 alone decides.
    if (id < kDepthId) return components;
    if (codec.Code() != code::kDepthStencilBytes) return Bits(components, 0) ? kAllChannels : 0;
    return (Bits(components, 0) ? 7 : 0) | (Bits(components, 1) ? 8 : 0);
}

}  // namespace

// The copy has to come before the clear, which overwrites the source. Control 0xF1 copies and then
// clears all four components. With bit 1 set there is no copy, and the destination's registers
// aren't used.
void Resolve(Machine& machine) {
    uint32_t id = machine.Read(reg::kResolveBufferId), control = machine.Read(reg::kResolveControl);
    Rect rect = machine.ReadRect(reg::kResolveScissor);
    Trace("resolve: buffer %u, control 0x%x, value 0x%08x, %d %d to %d %d", id, control,
          machine.Read(reg::kResolveClearValue), rect.left, rect.top, rect.right, rect.bottom);

    Surface source = Source(machine, id);
    source.ReachBy(Path::Resolve);
    if (!(control & kClearOnly)) {
        Surface destination = Destination(machine, id, source, control & kAverage);
        Copy(source, destination, rect);
        // Between GMEM and memory, the bytes counted are those of the side in memory.
        machine.traffic.NoteCopy(source.IsInGmem(), destination.IsInGmem(),
                                 (source.IsInGmem() ? destination : source).BytesOf(rect));
    }
    if (control & (kClearOnly | kClearAfterwards)) {
        Fill(machine, reg::kResolveClearValue, source, rect,
             ClearedChannels(id, source.Format(), Bits(control, 4, 4)));
        machine.traffic.NoteClear(source.IsInGmem(), source.BytesOf(rect));
    }
}

}  // namespace gpu
