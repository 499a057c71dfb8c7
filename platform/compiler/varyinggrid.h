#pragma once

#include <cstdint>
#include <span>

namespace tosc {

// What a varying takes: some components of each of several consecutive vectors. Uniforms are packed as
// varyings are.
struct VaryingBox {
    uint32_t width, height;
    int32_t component = -1;  // where it begins, counted through all vectors; -1: anywhere
};

// Gives a place to each box that has none, and finds room for whatever the packing rules of the shading
// language promise. The result depends on the sizes and their order alone. Returns how many vectors are
// needed; when it is more than `most`, the places mean nothing.
uint32_t PackVaryings(std::span<VaryingBox> boxes, uint32_t most);

// The boxes of an array, and of a structure, whose members get their places in it. They throw
// std::out_of_range at sizes that no program can hold.
VaryingBox ArrayBox(const VaryingBox& element, uint32_t length);
VaryingBox StructureBox(std::span<VaryingBox> members);

}  // namespace tosc
