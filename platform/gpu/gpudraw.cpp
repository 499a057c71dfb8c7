// The front of a draw: indices, vertex fetch, the vertex shader, primitive assembly and stream-out.

#include <algorithm>
#include <cstring>

#include "platform/gpu/gpuengines.h"
#include "platform/gpu/gpurasterizer.h"

namespace gpu {
namespace {

constexpr uint32_t kMaxAttributes = 32;
constexpr uint32_t kMaxOutputs = 32;

// How a run of vertices makes primitives: the first takes `span` of them, and each other `step` more.
struct Topology {
    uint32_t code;
    uint32_t span, step;
    uint32_t corners;
    std::array<uint32_t, 3> offsets;  // of the corners; adjacent vertices are left out
    enum { List, Strip, Fan, Loop } kind = List;
};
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

// Fetches and shades vertices.
class VertexStage {
public:
    VertexStage(Machine& machine, const DrawCall& call);
    const Vertex& Shade(uint32_t index, uint32_t instance);

private:
    struct Attribute {
        Codec codec;
        uint64_t address;
        uint32_t size, stride;
        uint32_t stepRate;  // 0: by vertex
        bool toFloat;
        uint32_t components, reg;
    };
    struct CacheEntry {
        std::optional<uint32_t> index;
        uint32_t instance;
        Vertex vertex;
    };

    void Fetch(const Attribute& attribute, uint32_t element);

    Machine& machine;
    const DrawCall& call;
    Shader shader;
    Invocation invocation;
    std::vector<Attribute> attributes;
    std::vector<std::pair<uint32_t, uint32_t>> outputs;  // register, varying component
    std::vector<CacheEntry> cache;
};

VertexStage::VertexStage(Machine& machine, const DrawCall& call)
    : machine(machine),
      call(call),
      shader(machine, Stage::Vertex, reg::kVertexCode),
      invocation(shader.NewInvocation()),
      cache(std::min(call.count, 64u)) {
    uint32_t attributeCount = Bits(machine.Read(reg::kVertexFetchCount), 0, 6);
    uint32_t outputCount = Bits(machine.Read(reg::kVsOutputCount), 0, 6);
    if (attributeCount > kMaxAttributes || outputCount > kMaxOutputs) {
        throw Fault("a vertex shader with %u attributes and %u outputs", attributeCount, outputCount);
    }
    for (uint32_t i = 0; i < attributeCount; ++i) {
        uint32_t decode = machine.Read(reg::kVertexDecode + 2 * i),
                 destination = machine.Read(reg::kVertexDestination + i);
        uint32_t fetch = reg::kVertexFetch + 4 * Bits(decode, 0, 5);
        const Attribute& attribute = attributes.emplace_back(Attribute{
            Codec("vertex attribute", Codec::Unit::Texture, Bits(decode, 20, 8), Bits(decode, 28, 2)),
            machine.ReadAddress(fetch), machine.Read(fetch + 2), Bits(machine.Read(fetch + 3), 0, 12),
            Bits(decode, 17) ? std::max(machine.Read(reg::kVertexDecode + 2 * i + 1), 1u) : 0,
            bool(Bits(decode, 31)), Bits(destination, 0, 4), Bits(destination, 4, 8)});
        Trace("    attribute %u: 0x%llx, %u bytes, stride %u, format %u, step rate %u, to register %u", i,
              Number(attribute.address), attribute.size, attribute.stride, attribute.codec.Code(),
              attribute.stepRate, attribute.reg);
    }
    for (uint32_t i = 0; i < outputCount; ++i) {
        uint32_t entry = Bits(machine.Read(reg::kVsOutputRegisters + i / 2), i % 2 * 16, 16);
        uint32_t location = Bits(machine.Read(reg::kVsOutputLocations + i / 4), i % 4 * 8, 8);
        for (uint32_t c = 0; c < 4; ++c) {
            if (!Bits(entry, 8 + c)) continue;
            if (location + c >= kVaryingComponents)
                throw Fault("vertex output %u goes to varying %u", i, location);
            outputs.push_back({Bits(entry, 0, 8) + c, location + c});
        }
    }
}

// What lies beyond the size of the fetch reads as zero.
void VertexStage::Fetch(const Attribute& attribute, uint32_t element) {
    const Codec& codec = attribute.codec;
    uint64_t offset = uint64_t(element) * attribute.stride;
    PixelBytes bytes = {};
    if (offset + codec.Bytes() <= attribute.size) {
        machine.hazards.Note(Path::Vertex, Access::Read, attribute.address + offset, codec.Bytes());
        std::memcpy(bytes.data(),
                    machine.Memory("vertex attribute", attribute.address + offset, codec.Bytes()).data(),
                    codec.Bytes());
    }
    Texel value = codec.Decode(bytes);
    for (uint32_t c = 0; c < 4; ++c) {
        if (attribute.toFloat && codec.IsInteger()) {
            value.f[c] = codec.ChannelType() == Codec::Type::Sint ? float(value.i[c]) : float(value.u[c]);
        }
        if (Bits(attribute.components, c)) invocation.registers[attribute.reg + c].u = value.u[c];
    }
}

const Vertex& VertexStage::Shade(uint32_t index, uint32_t instance) {
    CacheEntry& entry = cache[index % cache.size()];
    if (entry.index == index && entry.instance == instance) return entry.vertex;
    entry.index = index;
    entry.instance = instance;

    for (const Attribute& attribute : attributes) {
        Fetch(attribute, attribute.stepRate ? call.baseInstance + instance / attribute.stepRate
                                            : call.baseVertex + index);
    }
    uint32_t ids = machine.Read(reg::kVertexSystemValues);
    invocation.Set(Bits(ids, 0, 8), {{index + call.vertexIdBase}});
    invocation.Set(Bits(ids, 8, 8), {{instance}});
    shader.Run({&invocation, 1});
    ++machine.counts.statistics[kVertexInvocations];
    for (auto [reg, location] : outputs) entry.vertex[location] = invocation.registers[reg];
    return entry.vertex;
}

bool StreamsOut(const Machine& machine) {
    return Bits(machine.Read(reg::kStreamOutControl), 15) && !Bits(machine.Read(reg::kStreamOutOverride), 0);
}

// A primitive is written whole, to all buffers, or not at all.
void StreamOut(Machine& machine, std::span<const Vertex> vertices) {
    ++machine.counts.streamOutGenerated;
    auto read = [&](uint32_t first, uint32_t buffer) {
        return machine.Read(first + buffer * reg::kStreamOutStride);
    };
    std::array<uint32_t, kStreamOutBuffers> strides = {};
    for (uint32_t buffer = 0; buffer < kStreamOutBuffers; ++buffer) {
        if (!Bits(machine.Read(reg::kStreamOutControl), 3 * buffer)) continue;
        strides[buffer] = Bits(read(reg::kStreamOutVertexSize, buffer), 0, 10) * sizeof(Word);
        uint64_t end = read(reg::kStreamOutOffset, buffer) + uint64_t(strides[buffer]) * vertices.size();
        if (end > read(reg::kStreamOutEnd, buffer)) return;
    }
    ++machine.counts.streamOutWritten;

    for (const Vertex& vertex : vertices) {
        for (uint32_t component = 0; component < kVaryingComponents; ++component) {
            uint32_t entry = Bits(machine.streamOutMap[component / 2], component % 2 * 12, 12);
            if (!Bits(entry, 11)) continue;
            uint32_t buffer = Bits(entry, 0, 2);
            uint64_t address = machine.ReadAddress(reg::kStreamOutBuffer + buffer * reg::kStreamOutStride) +
                               read(reg::kStreamOutOffset, buffer) + Bits(entry, 2, 9) * sizeof(Word);
            machine.hazards.Note(Path::StreamOut, Access::Write, address, sizeof(Word));
            std::memcpy(machine.Memory("stream-out", address, sizeof(Word)).data(), &vertex[component],
                        sizeof(Word));
        }
        for (uint32_t buffer = 0; buffer < kStreamOutBuffers; ++buffer) {
            uint32_t offset = reg::kStreamOutOffset + buffer * reg::kStreamOutStride;
            machine.Write(offset, machine.Read(offset) + strides[buffer]);
        }
    }
}

class Assembler {
public:
    Assembler(Machine& machine, const DrawCall& call, const Topology& topology, Rect* extent);
    void DrawInstance(uint32_t instance);

private:
    uint32_t Index(uint32_t position) const;
    void DrawRun(uint32_t first, uint32_t count, uint32_t instance);

    Machine& machine;
    const DrawCall& call;
    const Topology& topology;
    uint32_t indexBytes = 0;  // 0: the indices are counted
    std::span<const uint8_t> indices;
    uint32_t primitiveId = 0;
    VertexStage vertexStage;
    std::optional<Rasterizer> rasterizer;  // none: the primitives are discarded
};

Assembler::Assembler(Machine& machine, const DrawCall& call, const Topology& topology, Rect* extent)
    : machine(machine), call(call), topology(topology), vertexStage(machine, call) {
    if (!Bits(call.initiator, 7)) {
        indexBytes = 1u << std::min(Bits(call.initiator, 10, 2), 2u);
        if (call.indexLimit != 0) indices = machine.Memory("indices", call.indexAddress);
        indices = indices.first(std::min<uint64_t>(indices.size(), uint64_t(call.indexLimit) * indexBytes));
    }
    bool discards =
        Bits(machine.Read(reg::kGsPrimitiveControl), 19) || Bits(machine.Read(reg::kClipControl), 0);
    if (!discards) rasterizer.emplace(machine, extent);
}

// Beyond the limit it is 0.
uint32_t Assembler::Index(uint32_t position) const {
    if (indexBytes == 0) return position;
    uint64_t offset = (uint64_t(call.first) + position) * indexBytes;
    uint32_t index = 0;
    if (offset + indexBytes > indices.size()) return 0;
    machine.hazards.Note(Path::Vertex, Access::Read, call.indexAddress + offset, indexBytes);
    std::memcpy(&index, &indices[offset], indexBytes);
    return index;
}

void Assembler::DrawInstance(uint32_t instance) {
    primitiveId = 0;
    uint32_t first = 0;
    if (indexBytes != 0 && Bits(machine.Read(reg::kPrimitiveControl), 8)) {
        for (uint32_t position = 0; position < call.count; ++position) {
            if (Index(position) != Largest(8 * indexBytes)) continue;
            DrawRun(first, position - first, instance);
            first = position + 1;
        }
    }
    DrawRun(first, call.count - first, instance);
}

void Assembler::DrawRun(uint32_t first, uint32_t count, uint32_t instance) {
    uint32_t primitives = count < topology.span ? 0 : (count - topology.span) / topology.step + 1;
    if (topology.kind == Topology::Loop && primitives != 0) ++primitives;
    machine.counts.statistics[kInputVertices] += count;
    machine.counts.statistics[kInputPrimitives] += primitives;

    std::array<Vertex, 3> vertices;
    for (uint32_t i = 0; i < primitives; ++i) {
        for (uint32_t corner = 0; corner < topology.corners; ++corner) {
            // Every other triangle of a strip has its first two corners exchanged, to keep the winding.
            bool exchanged = topology.kind == Topology::Strip && i % 2 && corner < 2;
            uint32_t position = (i * topology.step + topology.offsets[corner ^ exchanged]) % count;
            if (topology.kind == Topology::Fan && corner == 0) position = 0;
            vertices[corner] = vertexStage.Shade(Index(first + position), instance);
        }
        std::span<const Vertex> corners(vertices.data(), topology.corners);
        if (StreamsOut(machine)) StreamOut(machine, corners);
        if (rasterizer) rasterizer->Draw(corners, primitiveId++);
    }
}

void Run(Machine& machine, const DrawCall& call, Rect* extent) {
    if (machine.HasBlitProgram()) return DrawBlitRectangles(machine, call);

    uint32_t code = Bits(call.initiator, 0, 6);
    Trace("draw%s: primitive %u, %u vertices from %d, %u instances", extent ? " (visibility pass)" : "", code,
          call.count, int(call.baseVertex), call.instances);
    if (Bits(call.initiator, 22, 3) != 0) throw NotExecuted{"tessellation and geometry shaders"};
    const Topology* topology = std::ranges::find(kTopologies, code, &Topology::code);
    if (topology == std::end(kTopologies)) {
        throw Fault("a draw of primitive %u with an application's shaders; a blit may lack its setup", code);
    }
    if (call.count == 0) return;

    Assembler assembler(machine, call, *topology, extent);
    for (uint32_t instance = 0; instance < call.instances; ++instance) assembler.DrawInstance(instance);
}

}  // namespace

void Draw(Machine& machine, const DrawCall& call) {
    Run(machine, call, nullptr);
}

Rect MeasureDraw(Machine& machine, const DrawCall& call) {
    Rect extent = {};
    Run(machine, call, &extent);
    return extent;
}

}  // namespace gpu
