// The front of a draw: indices, vertex fetch, the vertex shader and primitive assembly; and its end,
// stream-out.

#include <algorithm>
#include <cstring>

#include "platform/gpu/gpuengines.h"
#include "platform/gpu/gpurasterizer.h"
#include "platform/gpu/gpustages.h"

namespace gpu {
namespace {

constexpr uint32_t kMaxAttributes = 32;
// Code 0x22 is a patch of 3 vertices.
constexpr uint32_t kFirstPatchCode = 0x20;  // of one vertex; larger ones follow
constexpr uint32_t kMaxPatchVertices = 32;
// A threshold rather than a limit: DrawRun finishes the primitive that reaches it.
constexpr uint32_t kCornersTogether = 128;  // whose vertices are shaded at once

// How a run of vertices makes primitives: the first takes `span` of them, and each other `step` more.
struct Topology {
    uint32_t code;
    uint32_t span, step;
    uint32_t corners;
    std::array<uint32_t, 3> offsets;  // of the corners; adjacent vertices are left out
    enum { List, Strip, Fan, Loop } kind = List;

    // Patches are excluded because their span is the size of the patch, which may well be more
    // than 3.
    bool HasAdjacency() const { return code < kFirstPatchCode && span > 3; }
};
// `kind` marks what a span and a step can't express. Connected lines, code 3, are a plain List
// with a step of 1, as lines have no winding to keep; code 7 needs Loop for the line that closes
// it.
constexpr Topology kTopologies[] = {
    {9, 1, 1, 1, {0}},
    {2, 2, 2, 2, {0, 1}},
    {3, 2, 1, 2, {0, 1}},
    {7, 2, 1, 2, {0, 1}, Topology::Loop},
    {4, 3, 3, 3, {0, 1, 2}},
    {6, 3, 1, 3, {0, 1, 2}, Topology::Strip},
    {5, 3, 1, 3, {0, 1, 2}, Topology::Fan},
    {10, 4, 4, 2, {1, 2}},
    {11, 4, 1, 2, {1, 2}},
    {12, 6, 6, 3, {0, 2, 4}},
    {13, 6, 2, 3, {0, 2, 4}, Topology::Strip},
};

// Fetches and shades vertices, many at once. All that have been asked for are there after Finish.
class VertexStage {
public:
    VertexStage(Machine& machine, const DrawCall& call);
    std::shared_ptr<const Vertex> Shade(uint32_t index, uint32_t instance);
    void Finish();

private:
    struct Attribute {
        Codec codec;
        uint64_t address;
        uint32_t size, stride;
        uint32_t stepRate;  // 0: by vertex
        bool toFloat;
        uint32_t components, reg;
    };
    // The entry may point to a vertex that still waits for its shader. That's enough to share it,
    // since the caller doesn't look inside before Finish.
    struct CacheEntry {
        uint32_t index, instance;
        std::shared_ptr<Vertex> vertex;  // null: the entry is empty
    };

    void Fetch(const Attribute& attribute, uint32_t element);

    Machine& machine;
    const DrawCall& call;
    Shader shader;
    std::span<Invocation> lanes;
    std::vector<std::shared_ptr<Vertex>> waiting;  // for the first lanes
    std::vector<Attribute> attributes;
    VertexOutputs outputs;
    std::vector<CacheEntry> cache;
};

// The draw must have at least one vertex: the cache has as many entries as vertices, up to 64, and
// Shade takes the index modulo its size. Run returns early for an empty draw.
VertexStage::VertexStage(Machine& machine, const DrawCall& call)
    : machine(machine),
      call(call),
      shader(machine, Stage::Vertex),
      lanes(shader.MakeInvocations(std::min(call.count, shader.Width()))),
      outputs(machine, kVertexOutputs),
      cache(std::min(call.count, 64u)) {
    uint32_t attributeCount = Bits(machine.Read(reg::kVertexFetchCount), 0, 6);
    if (attributeCount > kMaxAttributes) throw Fault("a vertex shader with %u attributes", attributeCount);
    for (uint32_t i = 0; i < attributeCount; ++i) {
        // Each attribute has two words, the second of which is its step rate. Bits 0 to 4 of the
        // first name the fetch slot, so several attributes can read from the same buffer with
        // different formats.
        uint32_t decode = machine.Read(reg::kVertexDecode + 2 * i),
                 destination = machine.Read(reg::kVertexDestination + i);
        uint32_t fetch = reg::kVertexFetch + 4 * Bits(decode, 0, 5);
        // An attribute by instance with a rate of 0 gets 1, because a step rate of 0 stands for
        // one by vertex here and would divide by 0 otherwise.
        const Attribute& attribute = attributes.emplace_back(Attribute{
            Codec("vertex attribute", Codec::Unit::Texture, Bits(decode, 20, 8), Bits(decode, 28, 2)),
            machine.ReadAddress(fetch), machine.Read(fetch + 2), Bits(machine.Read(fetch + 3), 0, 12),
            Bits(decode, 17) ? std::max(machine.Read(reg::kVertexDecode + 2 * i + 1), 1u) : 0,
            bool(Bits(decode, 31)), Bits(destination, 0, 4), Bits(destination, 4, 8)});
        Trace("    attribute %u: 0x%llx, %u bytes, stride %u, format %u, step rate %u, to register %u", i,
              Number(attribute.address), attribute.size, attribute.stride, attribute.codec.Code(),
              attribute.stepRate, attribute.reg);
    }
}

// What lies beyond the size of the fetch reads as zero.
void VertexStage::Fetch(const Attribute& attribute, uint32_t element) {
    const Codec& codec = attribute.codec;
    uint64_t offset = uint64_t(element) * attribute.stride;
    PixelBytes bytes = {};
    // The element has to fit whole. With 100 bytes, a stride of 16 and elements of 12, element 5
    // ends at 92 and is read, while element 6 would end at 108 and stays zero. The offset has 64
    // bits, so a huge index can't wrap back into the buffer.
    if (offset + codec.Bytes() <= attribute.size) {
        machine.hazards.Note(Path::Vertex, Access::Read, attribute.address + offset, codec.Bytes());
        std::memcpy(bytes.data(),
                    machine.Memory("vertex attribute", attribute.address + offset, codec.Bytes()).data(),
                    codec.Bytes());
    }
    Texel value = codec.Decode(bytes);
    for (uint32_t c = 0; c < 4; ++c) {
        // Converts the number, not the bits: an integer 200 arrives in the shader as 200.0.
        if (attribute.toFloat && codec.IsInteger()) {
            value.f[c] = codec.ChannelType() == Codec::Type::Sint ? float(value.i[c]) : float(value.u[c]);
        }
        // Writes to the next free lane, whose number is that of the vertices waiting. Components
        // that aren't selected leave their registers as they were.
        if (Bits(attribute.components, c)) lanes[waiting.size()].registers[attribute.reg + c].u = value.u[c];
    }
}

std::shared_ptr<const Vertex> VertexStage::Shade(uint32_t index, uint32_t instance) {
    // An index has just one place in the cache, so with 64 entries indices 1 and 65 push each
    // other out. The instance is compared too, since attributes may differ by instance.
    CacheEntry& entry = cache[index % cache.size()];
    if (entry.vertex && entry.index == index && entry.instance == instance) return entry.vertex;
    // Replacing the entry drops only the cache's share. A vertex that is still waiting, or is a
    // corner of a pending primitive, is kept alive by its other owners.
    entry = {index, instance, std::make_shared<Vertex>()};

    // Frees the lanes before the next vertex is fetched; without it the fetch would write past the
    // last lane.
    if (waiting.size() == lanes.size()) Finish();
    // By instance, the base isn't divided: with base 10, rate 3 and instance 7 the element is 10 +
    // 2 = 12.
    for (const Attribute& attribute : attributes) {
        Fetch(attribute, attribute.stepRate ? call.baseInstance + instance / attribute.stepRate
                                            : call.baseVertex + index);
    }
    uint32_t ids = machine.Read(reg::kVertexSystemValues);
    lanes[waiting.size()].Set(Bits(ids, 0, 8), {{index + call.vertexIdBase}});
    lanes[waiting.size()].Set(Bits(ids, 8, 8), {{instance}});
    ++machine.counts.statistics[kVertexInvocations];
    // Comes last, because the fetches and ids above use the count of waiting vertices as the
    // number of their lane.
    waiting.push_back(entry.vertex);
    return entry.vertex;
}

void VertexStage::Finish() {
    if (waiting.empty()) return;
    shader.Run(waiting.size());
    // Lane i belongs to waiting vertex i. The outputs go into the shared vertex, so the cache and
    // the assembler's corners see them without being told.
    for (size_t i = 0; i < waiting.size(); ++i) outputs.Take(lanes[i], *waiting[i]);
    waiting.clear();
}

bool StreamsOut(const Machine& machine) {
    return Bits(machine.Read(reg::kStreamOutControl), 15) && !Bits(machine.Read(reg::kStreamOutOverride), 0);
}

// A primitive is written whole, to all buffers, or not at all.
void StreamOut(Machine& machine, std::span<const Vertex> vertices) {
    // Counted even if the primitive doesn't fit, so the difference from the written count shows
    // what was lost.
    ++machine.counts.streamOutGenerated;
    auto read = [&](uint32_t first, uint32_t buffer) {
        return machine.Read(first + buffer * reg::kStreamOutStride);
    };
    std::array<uint32_t, kStreamOutBuffers> strides = {};
    for (uint32_t buffer = 0; buffer < kStreamOutBuffers; ++buffer) {
        // A disabled buffer keeps a stride of 0, so the advance at the end leaves its offset where
        // it is.
        if (!Bits(machine.Read(reg::kStreamOutControl), 3 * buffer)) continue;
        strides[buffer] = Bits(read(reg::kStreamOutVertexSize, buffer), 0, 10) * sizeof(Word);
        // The room for all vertices is checked in each enabled buffer before a word is written. At
        // offset 80, three vertices of 16 bytes would end at 128; with an end of 120 the primitive
        // is dropped and no offset moves.
        uint64_t end = read(reg::kStreamOutOffset, buffer) + uint64_t(strides[buffer]) * vertices.size();
        if (end > read(reg::kStreamOutEnd, buffer)) return;
    }
    ++machine.counts.streamOutWritten;

    for (const Vertex& vertex : vertices) {
        for (uint32_t component = 0; component < kVaryingComponents; ++component) {
            // A word of the map holds two entries of 12 bits: component 5 is in word 2, from bit
            // 12. In an entry, bits 0 and 1 are the buffer, bits 2 to 10 the place in the vertex
            // in words, and bit 11 says that the component is written at all.
            uint32_t entry = Bits(machine.streamOutMap[component / 2], component % 2 * 12, 12);
            if (!Bits(entry, 11)) continue;
            uint32_t buffer = Bits(entry, 0, 2);
            uint64_t address = machine.ReadAddress(reg::kStreamOutBuffer + buffer * reg::kStreamOutStride) +
                               read(reg::kStreamOutOffset, buffer) + Bits(entry, 2, 9) * sizeof(Word);
            machine.hazards.Note(Path::StreamOut, Access::Write, address, sizeof(Word));
            std::memcpy(machine.Memory("stream-out", address, sizeof(Word)).data(), &vertex[component],
                        sizeof(Word));
        }
        // The offset registers move on after each vertex, and the addresses above are read from
        // them again. That is also how the next primitive finds its place.
        for (uint32_t buffer = 0; buffer < kStreamOutBuffers; ++buffer) {
            uint32_t offset = reg::kStreamOutOffset + buffer * reg::kStreamOutStride;
            machine.Write(offset, machine.Read(offset) + strides[buffer]);
        }
    }
}

// What becomes of the primitives that leave the last stage.
class OutputStage final : public PrimitiveStage {
public:
    OutputStage(Machine& machine, const OutputRegisters& outputs, Rect* extent) : machine(machine) {
        bool discards =
            Bits(machine.Read(reg::kGsPrimitiveControl), 19) || Bits(machine.Read(reg::kClipControl), 0);
        if (!discards) rasterizer.emplace(machine, outputs, extent);
    }

    void Take(const AssembledPrimitive& primitive) override {
        // Streaming out doesn't depend on the rasterizer, so primitives are still captured when
        // they are discarded afterwards.
        if (StreamsOut(machine)) StreamOut(machine, primitive.vertices);
        if (rasterizer) rasterizer->Draw(primitive);
    }

private:
    Machine& machine;
    std::optional<Rasterizer> rasterizer;  // none: the primitives are discarded
};

class Assembler {
public:
    // `keepsAdjacent`: the next stage takes the adjacent vertices too.
    Assembler(Machine& machine, const DrawCall& call, const Topology& topology, bool keepsAdjacent,
              PrimitiveStage& next);
    void DrawInstance(uint32_t instance);

private:
    using Positions = std::array<uint32_t, kMaxPatchVertices>;  // in a run of vertices

    uint32_t Index(uint32_t position) const;
    void DrawRun(uint32_t first, uint32_t count, uint32_t instance);
    Positions FindCorners(uint32_t primitive, uint32_t count) const;
    Positions FindCornersAndAdjacent(uint32_t primitive, bool isLast) const;

    Machine& machine;
    const DrawCall& call;
    // A reference, like the machine, the call and the next stage: what it refers to must outlive
    // the assembler.
    const Topology& topology;
    bool keepsAdjacent;
    PrimitiveStage& next;
    uint32_t indexBytes = 0;  // 0: the indices are counted
    std::span<const uint8_t> indices;
    uint32_t primitiveId = 0;
    VertexStage vertexStage;
    std::vector<std::shared_ptr<const Vertex>> corners;  // of primitives that wait for them
    std::vector<Vertex> vertices;                        // of a primitive
};

// The member keepsAdjacent can be false where the parameter is true, as when a geometry shader
// gets plain triangles. The size of `vertices` must follow the member, hence the `this`.
Assembler::Assembler(Machine& machine, const DrawCall& call, const Topology& topology, bool keepsAdjacent,
                     PrimitiveStage& next)
    : machine(machine),
      call(call),
      topology(topology),
      keepsAdjacent(keepsAdjacent && topology.HasAdjacency()),
      next(next),
      vertexStage(machine, call),
      vertices(this->keepsAdjacent ? topology.span : topology.corners) {
    // Bit 7 set means a draw without an index buffer. indexBytes then stays 0, and Index returns
    // the position itself.
    if (Bits(call.initiator, 7)) return;
    // Codes 0, 1 and 2 stand for 1, 2 and 4 bytes; 3 is treated like 2.
    indexBytes = 1u << std::min(Bits(call.initiator, 10, 2), 2u);
    // With a limit of 0 the memory isn't looked up, the span stays empty, and each index reads as
    // 0.
    if (call.indexLimit != 0) indices = machine.Memory("indices", call.indexAddress);
    indices = indices.first(std::min<uint64_t>(indices.size(), uint64_t(call.indexLimit) * indexBytes));
}

// Beyond the limit it is 0.
uint32_t Assembler::Index(uint32_t position) const {
    if (indexBytes == 0) return position;
    // Computed in 64 bits, so a large first index can't wrap round to the start of the buffer.
    uint64_t offset = (uint64_t(call.first) + position) * indexBytes;
    uint32_t index = 0;
    if (offset + indexBytes > indices.size()) return 0;
    machine.hazards.Note(Path::Vertex, Access::Read, call.indexAddress + offset, indexBytes);
    // Fills the low bytes of an index that starts as 0, which relies on a little-endian host.
    std::memcpy(&index, &indices[offset], indexBytes);
    return index;
}

void Assembler::DrawInstance(uint32_t instance) {
    primitiveId = 0;
    uint32_t first = 0;
    // With restart on, the largest index of its width, such as 0xFFFF for two bytes, ends a run
    // and isn't a vertex. Each run starts its strips and fans afresh, but the primitive ids count
    // on through the instance.
    if (indexBytes != 0 && Bits(machine.Read(reg::kPrimitiveControl), 8)) {
        for (uint32_t position = 0; position < call.count; ++position) {
            if (Index(position) != Largest(8 * indexBytes)) continue;
            DrawRun(first, position - first, instance);
            first = position + 1;
        }
    }
    // The rest after the last restart, or the whole draw if there was none. It may be empty, which
    // DrawRun takes as no primitives.
    DrawRun(first, call.count - first, instance);
}

void Assembler::DrawRun(uint32_t first, uint32_t count, uint32_t instance) {
    // Six vertices of a triangle strip give (6 - 3) / 1 + 1 = 4 triangles; eight of a triangle
    // list give 5 / 3 + 1 = 2, and the last two are left over. The test comes first because the
    // subtraction is unsigned.
    uint32_t primitives = count < topology.span ? 0 : (count - topology.span) / topology.step + 1;
    if (topology.kind == Topology::Loop && primitives != 0) ++primitives;
    machine.counts.statistics[kInputVertices] += count;
    machine.counts.statistics[kInputPrimitives] += primitives;

    for (uint32_t i = 0; i < primitives; ++i) {
        const Positions positions =
            keepsAdjacent ? FindCornersAndAdjacent(i, i + 1 == primitives) : FindCorners(i, count);
        for (size_t corner = 0; corner < vertices.size(); ++corner)
            corners.push_back(vertexStage.Shade(Index(first + positions[corner]), instance));
        // Collects corners of several primitives, so that their vertices fill the lanes together.
        // The last primitive of the run flushes whatever has gathered.
        if (corners.size() < kCornersTogether && i + 1 < primitives) continue;

        // The corners are empty vertices until now; reading them any earlier would pass on
        // unshaded data.
        vertexStage.Finish();
        for (auto corner = corners.begin(); corner != corners.end();) {
            // The same storage serves each primitive in turn, so the next stage must be done with
            // the span, or have copied it, when Take returns.
            for (Vertex& vertex : vertices) vertex = **corner++;
            next.Take({vertices, primitiveId++});
        }
        corners.clear();
    }
}

Assembler::Positions Assembler::FindCorners(uint32_t primitive, uint32_t count) const {
    Positions positions = {};
    for (uint32_t corner = 0; corner < topology.corners; ++corner) {
        // Every other triangle of a strip has its first two corners exchanged, to keep the winding.
        bool exchanged = topology.kind == Topology::Strip && primitive % 2 && corner < 2;
        // Triangle 1 of a strip takes positions 2, 1, 3 instead of 1, 2, 3. In a patch the corners
        // simply follow each other.
        uint32_t offset = topology.code < kFirstPatchCode ? topology.offsets[corner ^ exchanged] : corner;
        positions[corner] = (primitive * topology.step + offset) % count;
        // A fan keeps position 0 as the first corner: triangle 2 is 0, 3, 4.
        if (topology.kind == Topology::Fan && corner == 0) positions[corner] = 0;
    }
    return positions;
}

// Each corner of a triangle is followed by the vertex at the other side of the edge to the next corner.
Assembler::Positions Assembler::FindCornersAndAdjacent(uint32_t primitive, bool isLast) const {
    uint32_t start = primitive * topology.step;
    // Lists and lines take their vertices in order. Lines with adjacency use just the first four,
    // as DrawRun reads no more than `vertices` holds.
    if (topology.kind != Topology::Strip)
        return {start, start + 1, start + 2, start + 3, start + 4, start + 5};
    // The first and the last triangle of a strip have neighbours at other places than those
    // between. In a strip of 8 vertices, triangle 0 is 0, 1, 2, 6, 4, 3, and triangle 1, the last,
    // is 4, 0, 2, 5, 6, 7. The odd one starts at another corner to keep the winding.
    uint32_t before = primitive == 0 ? start + 1 : start - 2, behind = start + (isLast ? 5 : 6);
    return primitive % 2 ? Positions{start + 2, before, start, start + 3, start + 4, behind}
                         : Positions{start, before, start + 2, behind, start + 4, start + 3};
}

Topology FindTopology(uint32_t code) {
    if (code >= kFirstPatchCode) {
        // A code has 6 bits, so the largest, 0x3F, is a patch of 32 vertices and just fits
        // Positions.
        uint32_t patchVertices = code - kFirstPatchCode + 1;
        return {code, patchVertices, patchVertices, patchVertices, {}};
    }
    const Topology* topology = std::ranges::find(kTopologies, code, &Topology::code);
    if (topology == std::end(kTopologies)) {
        throw Fault("a draw of primitive %u with an application's shaders; a blit may lack its setup", code);
    }
    return *topology;
}

void Run(Machine& machine, const DrawCall& call, Rect* extent) {
    // Has to come before the checks below, as a blit uses a primitive that kTopologies doesn't
    // have.
    if (machine.HasBlitProgram()) return DrawBlitRectangles(machine, call);

    // The stages between the vertex shader and the rasterizer.
    constexpr uint32_t kWithGeometry = 1, kWithTessellation = 3;
    uint32_t code = Bits(call.initiator, 0, 6), stages = Bits(call.initiator, 22, 3);
    Trace("draw%s: primitive %u, %u vertices from %d, %u instances, stages %u",
          extent ? " (visibility pass)" : "", code, call.count, int(call.baseVertex), call.instances, stages);
    const Topology topology = FindTopology(code);
    // Tessellation counts 3 and a geometry shader 1: stages 4 has both, since 4 - 3 leaves 1. The
    // value 2 and those above 4 have no meaning and are refused.
    bool tessellates = stages >= kWithTessellation, hasGeometry = stages - tessellates * kWithTessellation;
    if (stages == 2 || stages > kWithTessellation + kWithGeometry)
        throw Fault("no stages are called %u", stages);
    // Patches can only be drawn through tessellation, and tessellation takes nothing but patches.
    if (tessellates != (code >= kFirstPatchCode))
        throw Fault("a draw of primitive %u with stages %u", code, stages);
    if (!hasGeometry && Bits(machine.Read(reg::kRasterLayerViewport), 0))
        throw Fault("layers, but no geometry shader that writes them");
    // After the checks, so that an empty draw with a bad setup is still reported, but before the
    // vertex stage, which can't be made for 0 vertices.
    if (call.count == 0) return;

    // The chain is built from its end, because each stage holds a reference to the next. The
    // output stage reads the varyings of whichever stage comes last before it.
    OutputStage output(machine,
                       hasGeometry   ? kGeometryOutputs
                       : tessellates ? kEvaluationOutputs
                                     : kVertexOutputs,
                       extent);
    PrimitiveStage* next = &output;
    std::optional<GeometryStage> geometry;
    if (hasGeometry) next = &geometry.emplace(machine, tessellates, *next);
    std::optional<TessellationStage> tessellation;
    if (tessellates) {
        // Tessellation works on pieces of the draw, which must hold a whole number of patches: 12
        // vertices with patches of 3 make 4 to a piece.
        uint32_t patches = call.subdrawSize / topology.corners;
        if (patches == 0 || call.subdrawSize % topology.corners != 0)
            throw Fault("a draw of %u-vertex patches in pieces of %u vertices", topology.corners,
                        call.subdrawSize);
        next = &tessellation.emplace(machine, Bits(call.initiator, 20, 2), patches, *next);
    }
    // Adjacent vertices are passed on only if there's a geometry shader to take them; otherwise
    // the corners alone go to the rasterizer.
    Assembler assembler(machine, call, topology, hasGeometry, *next);
    // One assembler serves all instances, so its lanes and its cache of vertices are set up once
    // for the draw.
    for (uint32_t instance = 0; instance < call.instances; ++instance) assembler.DrawInstance(instance);
}

}  // namespace

void Draw(Machine& machine, const DrawCall& call) {
    Run(machine, call, nullptr);
}

// Takes the same path as Draw, with vertex shading and its statistics, but hands the rasterizer a
// rectangle to report to. The result stays empty if no primitive gets there.
Rect MeasureDraw(Machine& machine, const DrawCall& call) {
    Rect extent = {};
    Run(machine, call, &extent);
    return extent;
}

}  // namespace gpu
