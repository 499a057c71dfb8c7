#pragma once

#include "blt/bltclient.h"
#include "blt/bltsurface.h"

// A whole surface, padding included, as four floats a sample: for the operations on the CPU that work on a
// copy and leave the surface alone until they are done.
class BltSwSurface {
public:
    using Sample = std::array<float, 4>;

    BltSwSurface(const BltDevice& device, const BltSurface& surface);

    // Raw: the floats are the bytes of the pixels. Invalid when the format can't be read, or written.
    BltStatus LoadSurfaceData(bool raw);
    BltStatus SaveSurfaceData(bool raw) const;

    // Row by row, the samples of a pixel together.
    u64 Count() const { return u64(surface.planeWidth) * surface.planeHeight * surface.numSamples; }
    Sample& operator[](size_t index) const { return data[index]; }
    // The surface has to be single-sampled.
    Sample& At(i32 y, i32 x) const { return data[size_t(y) * surface.planeWidth + size_t(x)]; }

private:
    template <class Function>
    BltStatus ForEachSample(const Function& function) const;

    const BltDevice& device;
    const BltSurface& surface;
    BltArray<Sample> data;
};
