/*
 * Fills the record that describes one shader stage to the hardware layer: resources, registers,
 * inputs, outputs, transform feedback and code. BuildHardwareRecord makes a builder for a single
 * use; its Build fills the common fields, then the part for the stage, and last the code. The
 * stage parts draw from one register counter, so the order in which they ask decides the register
 * numbers, and moving a call changes both the record and what the code generator is given. Lists
 * are gathered in vectors and then copied into the result memory. The binning variant takes the
 * same path but borrows its code.
 */
#include <map>
#include <utility>

#include "platform/compiler/codegenerator.h"
#include "platform/compiler/codestatistics.h"
#include "platform/compiler/records.h"

namespace tosc {
namespace {

// Hands out registers one after the other, counted in components.
class Registers {
public:
    // Starts at a multiple of the vector size, so a scalar before it can leave a gap that is not
    // filled later. With four components to a vector, Scalar() gives 0, Vector() then gives 4 and
    // the next Scalar() 8, while 1 to 3 stay unused.
    uint32_t Vector() {
        next = AlignUp(next, kVectorComponents);
        return std::exchange(next, next + kVectorComponents);
    }
    uint32_t Scalar() { return next++; }
    // A value that isn't needed gets the marker and doesn't advance the counter, so later register
    // numbers depend on which values the shader uses.
    uint32_t VectorIf(bool needed) { return needed ? Vector() : kVoskNoRegister; }
    uint32_t ScalarIf(bool needed) { return needed ? Scalar() : kVoskNoRegister; }
    // The larger count of the two phases, and one vector at least, even if nothing was asked for.
    // With inputs up to 20 and outputs up to 12 it is 20.
    uint32_t Used() const { return std::max({next, before, kVectorComponents}); }

    // A shader has read its inputs when it writes its outputs: these can have the same registers.
    void StartOver() { before = std::exchange(next, 0); }

private:
    uint32_t next = 0;
    // Components taken before StartOver(). There is room for one earlier phase only: a second call
    // would overwrite the first count, and Used() could come out too small.
    uint32_t before = 0;
};

// Keeps references to its arguments, so they must outlive it. The record is allocated once in the
// constructor and the registers are not reset by Build(), so each record needs a new builder.
class HardwareRecordBuilder {
public:
    // The record has to start out zeroed: later steps add bits to masks such as constantBufferMask
    // without clearing them, and leave the fields of some unused features alone.
    HardwareRecordBuilder(const Shader& shader, const Program& program, const LinkedProgram& linked,
                          bool binning, ResultMemory& memory)
        : shader(shader),
          program(program),
          linked(linked),
          binning(binning),
          memory(memory),
          record(memory.Array<VOSK_METADATA_HWSHADER>(1)) {}

    VOSK_METADATA_HWSHADER* Build(const TOSC_METADATA_HWSHADER& symbols) {
        record->stage = shader.stage;
        record->variant = binning ? kVoskBinningVariant : 0;
        record->mayDiscard = !!(shader.codeFlags & kCodeDiscards);
        record->textureLookups = shader.textureLookups;
        record->textureLookupsInLoops = shader.textureLookupsInLoops;
        record->storageTexelCount = !!(shader.codeFlags & kCodeImageSizes);
        SetResources(symbols);
        switch (shader.stage) {
            case ToscStage::Vertex:
                SetVertex(record->vertex);
                break;
            case ToscStage::TessControl:
                SetTessControl(record->tessControl);
                break;
            case ToscStage::TessEvaluation:
                SetTessEvaluation(record->tessEvaluation);
                break;
            case ToscStage::Geometry:
                SetGeometry(record->geometry);
                break;
            case ToscStage::Fragment:
                SetFragment(record->fragment);
                break;
            // Whatever stage isn't named above is treated as compute.
            default:
                SetCompute(record->compute);
                break;
        }
        // Has to come after the part for the stage, when all registers are handed out, and before
        // the code and the statistics, which both get this count.
        record->fullRegisters = registers.Used();
        SetCode(symbols);
        std::string statistics = CodeStatistics(shader.code, record->fullRegisters);
        record->statisticsLength = static_cast<uint32_t>(statistics.size());
        record->statistics = memory.Text(statistics);
        return record;
    }

private:
    // What MakeOutputs() finds, kept apart from the record because each stage stores it in a
    // structure of its own. If the shader writes no point size, pointSizeReg stays 0, which is
    // also a valid register number, so the flags and not the register tell whether it is there.
    struct Outputs {
        std::vector<VOSK_IO_SYMBOL> varyings;
        uint32_t flags = 0;
        uint32_t positionReg = 0, pointSizeReg = 0;
        uint32_t positionLocation = kVoskNoLocation, pointSizeLocation = kVoskNoLocation;
        uint32_t vertexSize = 0;  // words

        // The records of the stages that may come last have these fields under the same names.
        void SetBuiltIns(auto& stage) const {
            stage.outputFlags = flags;
            stage.positionReg = positionReg;
            stage.pointSizeReg = pointSizeReg;
            stage.positionLocation = positionLocation;
            stage.pointSizeLocation = pointSizeLocation;
        }
    };

    void SetCode(const TOSC_METADATA_HWSHADER& symbols);
    void SetResources(const TOSC_METADATA_HWSHADER& symbols);
    void SetConstants(const TOSC_METADATA_HWSHADER& symbols);
    void SetVertex(VOSK_VERTEX_DATA& vertex);
    void SetTessControl(VOSK_TESS_CONTROL_DATA& control);
    void SetTessEvaluation(VOSK_TESS_EVALUATION_DATA& evaluation);
    void SetGeometry(VOSK_GEOMETRY_DATA& geometry);
    void SetFragment(VOSK_FRAGMENT_DATA& fragment);
    void SetFragmentVaryings(VOSK_FRAGMENT_DATA& fragment);
    void SetFragmentSystemValues(VOSK_FRAGMENT_DATA& fragment);
    void SetFragmentOutputs(VOSK_FRAGMENT_DATA& fragment);
    void SetCompute(VOSK_COMPUTE_DATA& compute);
    void AddVectors(const Member& member, int32_t first, std::vector<VOSK_IO_SYMBOL>* symbols);
    Outputs MakeOutputs(VOSK_CLIP_DATA& clip);
    VOSK_METADATA_KESTRIX_SO_DATA MakeXfb();

    bool Uses(const char* builtIn) const { return shader.BuiltIn(builtIn); }
    // A stage with none after it counts as last too: it then takes the linked layout and does the
    // transform feedback.
    bool IsLastBeforeFragment() const {
        ToscStage next = program.StageAfter(shader);
        return next == ToscStage::None || next == ToscStage::Fragment;
    }

    // To a later stage, which may be in another program.
    bool PassesPrimitiveId() const {
        // With no later stage at hand the answer is yes, since nothing here tells whether the ID
        // will be read. Otherwise all shaders of the program are searched, this one and earlier
        // ones included. A yes costs one scalar register.
        return program.StageAfter(shader) == ToscStage::None ||
               std::ranges::any_of(program.shaders, [](const Shader& other) {
                   return other.BuiltIn("gl_PrimitiveID") || other.BuiltIn("gl_PrimitiveIDIn");
               });
    }

    const Shader& shader;
    const Program& program;
    const LinkedProgram& linked;
    bool binning;
    ResultMemory& memory;
    VOSK_METADATA_HWSHADER* record;
    Registers registers;
};

// Adds `count` slots from `first` on to a mask of several words.
void AddSlots(int32_t first, uint32_t count, std::vector<uint32_t>* mask) {
    // A negative `first` stands for no slot and adds nothing, so callers can pass slots unchecked.
    // Slots 30 to 33 set the top two bits of word 0 and the lowest two of word 1.
    for (uint32_t i = 0; first >= 0 && i < count; ++i) {
        uint32_t slot = first + i;
        // Grows the mask just to the word that is needed, with new words zeroed. The size of the
        // vector thus becomes the word count in the record, and is 0 if no slot was added.
        if (mask->size() <= slot / 32) mask->resize(slot / 32 + 1);
        (*mask)[slot / 32] |= 1u << slot % 32;
    }
}

// The binning variant has the registers of the full shader, and so its code.
void HardwareRecordBuilder::SetCode(const TOSC_METADATA_HWSHADER& symbols) {
    // The record of the full shader must already be in symbols.hardware when this variant is
    // built. The pointer is shared, not copied.
    if (binning) {
        record->code = symbols.hardware->code;
        record->codeSize = symbols.hardware->codeSize;
        return;
    }
    // The generator is given the record as filled so far, so registers, locations and constants
    // must be final by now.
    std::vector<uint32_t> code = CodeGenerator(shader, program, symbols, *record, linked).Generate();
    record->code = memory.Copy(code);
    record->codeSize = static_cast<uint32_t>(code.size() * sizeof(uint32_t));
}

void HardwareRecordBuilder::SetResources(const TOSC_METADATA_HWSHADER& symbols) {
    std::vector<uint32_t> textures, samplers, texelFetches, storage;
    for (const TOSC_GLSL_SYMBOL& symbol : SymbolsOf(symbols, kToscListSamplers)) {
        // The array size is 0 for a symbol that isn't an array, which still takes one slot.
        uint32_t count = std::max(symbol.arraySize, 1u);
        AddSlots(symbol.textureSlot, count, &textures);
        AddSlots(symbol.samplerSlot, count, &samplers);
        if (symbol.flags & kToscSymbolTexelFetch) AddSlots(symbol.textureSlot, count, &texelFetches);
        // Fetch slots go into the same mask as texture slots. An array has one for each bit set in
        // its mask, packed without gaps: a mask of binary 101 adds two neighbouring slots, and a
        // mask of 0 adds none.
        AddSlots(symbol.fetchSlot, symbol.arraySize ? std::popcount(symbol.maskOrStride) : 1, &textures);
    }
    for (const TOSC_GLSL_SYMBOL& symbol : SymbolsOf(symbols, kToscListImages)) {
        AddSlots(symbol.storageSlot, std::max(symbol.arraySize, 1u), &storage);
    }
    for (const TOSC_GLSL_SYMBOL& symbol : SymbolsOf(symbols, kToscListStorageBlocks)) {
        AddSlots(symbol.storageSlot, 1, &storage);
    }
    // This field is a single word, so it covers sampler slots 0 to 31, unlike the masks below,
    // which have a word count.
    record->samplerMask = samplers.empty() ? 0 : samplers[0];
    record->textureMaskWords = static_cast<uint32_t>(textures.size());
    record->textureMask = memory.Copy(textures);
    record->texelFetchMaskWords = static_cast<uint32_t>(texelFetches.size());
    record->texelFetchMask = memory.Copy(texelFetches);
    record->storageMaskWords = static_cast<uint32_t>(storage.size());
    record->storageMask = memory.Copy(storage);
    SetConstants(symbols);
}

// The blocks that the driver fills are loaded into constant storage, one after the other and as far as there
// is room; the rest of them, and the blocks of the application, are read from their buffers.
void HardwareRecordBuilder::SetConstants(const TOSC_METADATA_HWSHADER& symbols) {
    // Vectors that each stage can count on, whichever programs it has to share the storage with.
    constexpr uint32_t kShares[kToscStageCount] = {244, 8, 8, 8, 152, 192};
    // One entry for each block that is loaded at least in part: vector count, first vector in
    // constant storage, and slot.
    std::vector<VOSK_CONSTANT_CACHE_ENTRY> cache;
    uint32_t end = 0;
    // Starts with all slots mapped; the loop clears the bit of each block that doesn't fit as a
    // whole.
    record->mappedConstantBuffers = kVoskAllSlotsMapped;
    for (const TOSC_GLSL_SYMBOL& block : SymbolsOf(symbols, kToscListUniformBlocks)) {
        if (block.value >= kVoskConstantSlotCount) continue;
        record->constantBufferMask |= 1u << block.value;
        uint32_t size = block.layout->size / kVectorBytes;
        // Blocks in slots below kVoskSlotNamedConstants get no room, which leaves them to their
        // buffers. The subtraction can't wrap, because `end` grows by no more than the room that
        // was left.
        uint32_t room = block.value >= kVoskSlotNamedConstants ? kShares[uint32_t(shader.stage)] - end : 0;
        uint32_t cached = std::min(size, room);
        if (cached != 0) cache.push_back({cached, end, block.value, 0});
        // A block loaded in part loses its bit as well, though it has a cache entry. In a vertex
        // shader with a share of 244, driver blocks of 200 and 100 vectors get 200 and 44: the
        // second is marked as not mapped, and `end` stops at 244.
        if (cached != size) record->mappedConstantBuffers &= ~(1u << block.value);
        end += cached;
    }
    record->constantCacheCount = static_cast<uint32_t>(cache.size());
    record->constantCache = memory.Copy(cache);
    // The index of the last vector in use, so -1 if nothing was loaded.
    record->highestConstant = static_cast<int32_t>(end) - 1;
}

// `firstComponent` counts components over all locations, while the mask counts from the register
// on. Two components from 6 on, with four to a vector, give location 1, component location 6 and
// mask 3.
VOSK_IO_SYMBOL MakeSymbol(uint32_t reg, uint32_t components, uint32_t firstComponent, bool flat = false) {
    VOSK_IO_SYMBOL symbol{};
    symbol.componentCount = components;
    symbol.componentMask = (1u << components) - 1;
    symbol.reg = reg;
    symbol.interpolation = flat ? VoskInterpolation::Flat : VoskInterpolation::Smooth;
    symbol.location = firstComponent / kVectorComponents;
    symbol.componentLocation = firstComponent;
    return symbol;
}

// One entry for each vector of a value, from location `first` on.
void HardwareRecordBuilder::AddVectors(const Member& member, int32_t first,
                                       std::vector<VOSK_IO_SYMBOL>* symbols) {
    // Each vector takes a new register, even if another value has the same location. `first` must
    // not be negative here; the callers sort out values without a location or slot.
    for (uint32_t i = 0; i < member.VectorsPerVertex(); ++i) {
        symbols->push_back(MakeSymbol(registers.Vector(), ComponentCount(member.type),
                                      kVectorComponents * (first + i), member.flags & kFlat));
    }
}

HardwareRecordBuilder::Outputs HardwareRecordBuilder::MakeOutputs(VOSK_CLIP_DATA& clip) {
    Outputs outputs;
    std::map<uint32_t, uint32_t> written;  // varying vectors, and how many components up to the last written
    for (const Variable& variable : shader.variables) {
        // Built-ins are placed separately below, and values per patch are no part of a vertex.
        if (variable.kind != VariableKind::Output || variable.flags & (kBuiltIn | kPerPatch)) continue;
        for (const Member& member : variable.members) {
            if (member.slot < 0) continue;
            for (uint32_t first : variable.ComponentsOf(member)) {
                uint32_t& components = written[first / kVectorComponents];
                // Values packed into one vector share one output, wide enough for the last of
                // them. Two components at 4 and one at 7 make vector 1 four components wide, with
                // the hole at 6 included.
                components = std::max(components, first % kVectorComponents + ComponentCount(member.type));
            }
        }
    }
    // The map is sorted, so registers follow the vector numbers whatever the order of declaration.
    for (auto [vector, components] : written)
        outputs.varyings.push_back(MakeSymbol(registers.Vector(), components, kVectorComponents * vector));
    // Counts up to the highest vector, holes included: if only vectors 0 and 3 are written, this
    // is 4. The guard is needed because an empty map has no last entry.
    uint32_t vectors = written.empty() ? 0 : written.rbegin()->first + 1;
    // The visibility pass needs varyings only to do the transform feedback.
    if (binning && linked.xfb.empty()) outputs.varyings.clear();
    // The last stage before the fragment shader must follow the layout agreed on at link time. An
    // earlier one lays out its vertex here: varyings, distances, position, point size. With 3
    // varying vectors and 5 distances, the distances start at vector 3, the position is vector 5
    // and the point size 6.
    VaryingLayout layout = linked.varyings;
    if (!IsLastBeforeFragment()) {
        uint32_t next = vectors + DivideRoundUp(shader.DistanceCount("gl_ClipDistance") +
                                                    shader.DistanceCount("gl_CullDistance"),
                                                kVectorComponents);
        layout = {.pointSize = static_cast<int32_t>(next + 1), .position = next, .clip = vectors};
    }
    // Taken even if the shader writes no position; only the flag and the location depend on that.
    outputs.positionReg = registers.Vector();
    if (Uses("gl_Position")) {
        outputs.flags |= kVoskWritesPosition;
        outputs.positionLocation = kVectorComponents * layout.position;
    }
    if (Uses("gl_PointSize")) {
        outputs.flags |= kVoskWritesPointSize;
        outputs.pointSizeReg = registers.Vector();
        outputs.pointSizeLocation = kVectorComponents * layout.pointSize;
    }

    uint32_t clipDistances = shader.DistanceCount("gl_ClipDistance");
    uint32_t distances = clipDistances + shader.DistanceCount("gl_CullDistance");
    clip.clipMask = (1u << clipDistances) - 1;
    // Cull distances follow the clip distances directly. Three clip and two cull distances give a
    // clip mask of binary 00111 and a cull mask of 11000.
    clip.cullMask = ((1u << distances) - 1) & ~clip.clipMask;
    clip.slotCount = DivideRoundUp(distances, kVectorComponents);
    // The 2 stands for position and point size, which are counted whether written or not.
    outputs.vertexSize = (vectors + 2 + clip.slotCount) * kVectorComponents;
    std::vector<uint32_t> regs, locations, masks;
    for (uint32_t i = 0; i < clip.slotCount; ++i) {
        regs.push_back(registers.Vector());
        locations.push_back(kVectorComponents * (layout.clip + i));
        // Each vector is full except perhaps the last: 5 distances give the masks 15 and 1.
        masks.push_back((1u << std::min(distances - kVectorComponents * i, kVectorComponents)) - 1);
    }
    clip.regs = memory.Copy(regs);
    clip.locations = memory.Copy(locations);
    clip.componentMasks = memory.Copy(masks);
    return outputs;
}

// Gives an empty description unless this stage is the last before the fragment shader and
// something is captured, so the callers needn't check.
VOSK_METADATA_KESTRIX_SO_DATA HardwareRecordBuilder::MakeXfb() {
    VOSK_METADATA_KESTRIX_SO_DATA data{};
    if (!IsLastBeforeFragment() || linked.xfb.empty()) return data;
    bool interleaved = program.request.xfbInterleaved;
    std::vector<VOSK_SO_ELEMENT> elements;
    std::vector<VOSK_SO_BUFFER> buffers;
    for (const XfbCapture& capture : linked.xfb) {
        // Interleaved captures all go to one buffer, separate ones to a buffer each.
        if (buffers.empty() || !interleaved) buffers.push_back({0, static_cast<uint32_t>(buffers.size())});
        VOSK_SO_BUFFER& buffer = buffers.back();
        for (uint32_t first : capture.components) {
            elements.push_back({0, first / kVectorComponents, first % kVectorComponents,
                                capture.componentCount, buffer.buffer, buffer.stride});
            // The stride doubles as the write position, in bytes, so each element must take its
            // offset before this line. Interleaved captures of four and two components get offsets
            // 0 and 16 and leave a stride of 24.
            buffer.stride += capture.componentCount * sizeof(uint32_t);
        }
    }
    data.elementCount = static_cast<uint32_t>(elements.size());
    data.elements = memory.Copy(elements);
    data.bufferCount = static_cast<uint32_t>(buffers.size());
    data.buffers = memory.Copy(buffers);
    return data;
}

// The IDs take their scalars before the attributes take vectors, and the outputs start again at
// register 0 once all inputs are placed.
void HardwareRecordBuilder::SetVertex(VOSK_VERTEX_DATA& vertex) {
    bool instanceId = Uses("gl_InstanceID"), vertexId = Uses("gl_VertexID");
    vertex.inputFlags =
        (instanceId ? kVoskVertexReadsInstanceId : 0) | (vertexId ? kVoskVertexReadsVertexId : 0);
    vertex.instanceIdReg = registers.ScalarIf(instanceId);
    vertex.vertexIdReg = registers.ScalarIf(vertexId);
    // Reserved for a later stage as well, although no input flag is set for it.
    vertex.primitiveIdReg = registers.ScalarIf(PassesPrimitiveId());
    std::vector<VOSK_IO_SYMBOL> inputs;
    for (const Variable& variable : shader.variables) {
        if (variable.kind != VariableKind::Input) continue;
        for (const Member& member : variable.members) {
            if (member.location >= 0) AddVectors(member, member.location, &inputs);
        }
    }
    // Attributes that share a location are one input, as wide as the widest.
    std::vector<VOSK_IO_SYMBOL> distinct;
    // On a tie the first one stays. A wider one replaces the whole entry, register included; the
    // register of the entry that is dropped remains counted.
    for (const VOSK_IO_SYMBOL& input : inputs) {
        const auto same = std::ranges::find(distinct, input.location, &VOSK_IO_SYMBOL::location);
        if (same == distinct.end()) {
            distinct.push_back(input);
        } else if (same->componentCount < input.componentCount) {
            *same = input;
        }
    }
    inputs = distinct;
    vertex.inputCount = static_cast<uint32_t>(inputs.size());
    vertex.inputs = memory.Copy(inputs);

    registers.StartOver();
    Outputs outputs = MakeOutputs(vertex.clip);
    vertex.outputCount = static_cast<uint32_t>(outputs.varyings.size());
    vertex.outputs = memory.Copy(outputs.varyings);
    outputs.SetBuiltIns(vertex);
    vertex.outputSize = outputs.vertexSize;
    vertex.drawParameterOffset = kVoskNoLocation;
    vertex.xfb = MakeXfb();
}

// Takes no output registers and no transform feedback: what this stage writes is described by
// sizes in patch memory.
void HardwareRecordBuilder::SetTessControl(VOSK_TESS_CONTROL_DATA& control) {
    control.inputFlags = Uses("gl_PrimitiveID") ? kVoskTessReadsPrimitiveId : 0;
    control.patchIdReg = registers.Scalar();
    control.invocationIdReg = registers.Scalar();
    control.outputVertexCount = shader.vertexCount;
    control.outputSize = (kPatchVertexBuiltInVectors + linked.patchVertexVectors) * kVectorBytes;
    control.patchOffset = (kPatchBuiltInVectors + linked.patchVectors) * kVectorBytes;
    // The patch's own data and all its output vertices together, in words, while the two sizes
    // above are in bytes. With four-byte words, 64 bytes for the patch and 3 vertices of 48 bytes
    // make 208 bytes, or 52 words.
    control.localPatchSize =
        (control.patchOffset + control.outputVertexCount * control.outputSize) / kWordBytes;
}

void HardwareRecordBuilder::SetTessEvaluation(VOSK_TESS_EVALUATION_DATA& evaluation) {
    bool primitiveId = Uses("gl_PrimitiveID"), coordinate = Uses("gl_TessCoord");
    evaluation.inputFlags = primitiveId ? kVoskTessReadsPrimitiveId : 0;
    // The register is also needed if only a later stage reads the ID; the flag above covers this
    // shader's own use.
    evaluation.primitiveIdReg = registers.ScalarIf(primitiveId || PassesPrimitiveId());
    evaluation.tessCoordFlags = coordinate ? 3 : 0;
    evaluation.tessCoordXReg = registers.ScalarIf(coordinate);
    evaluation.tessCoordYReg = registers.ScalarIf(coordinate);
    evaluation.patchIdReg = registers.Scalar();
    evaluation.domain = shader.tessDomain;
    evaluation.spacing = shader.tessSpacing;
    evaluation.clockwise = shader.tessClockwise;
    // The order of the tests matters: point mode wins over the domain, and isolines give lines
    // whatever the winding.
    evaluation.outputPrimitive = shader.tessPoints                               ? VoskTessOutput::Points
                                 : shader.tessDomain == VoskTessDomain::Isolines ? VoskTessOutput::Lines
                                 : shader.tessClockwise ? VoskTessOutput::ClockwiseTriangles
                                                        : VoskTessOutput::Triangles;

    // The registers don't start over here, so the outputs lie behind the inputs.
    Outputs outputs = MakeOutputs(evaluation.clip);
    evaluation.outputCount = static_cast<uint32_t>(outputs.varyings.size());
    evaluation.outputs = memory.Copy(outputs.varyings);
    outputs.SetBuiltIns(evaluation);
    evaluation.outputSize = outputs.vertexSize;
    evaluation.xfb = MakeXfb();
}

void HardwareRecordBuilder::SetGeometry(VOSK_GEOMETRY_DATA& geometry) {
    constexpr uint32_t kVertexCounts[] = {1, 2, 3, 4, 6};  // by VoskGeometryInput
    bool invocationId = Uses("gl_InvocationID");
    geometry.inputFlags = (invocationId ? kVoskGeometryReadsInvocationId : 0) |
                          (Uses("gl_PrimitiveIDIn") ? kVoskGeometryReadsPrimitiveId : 0);
    geometry.invocationIdReg = registers.ScalarIf(invocationId);
    geometry.invocationCount = shader.invocations;
    geometry.inputPrimitive = shader.geometryInput;
    geometry.outputPrimitive = shader.geometryOutput;
    geometry.inputVertexCount = kVertexCounts[static_cast<uint32_t>(shader.geometryInput)];
    geometry.maxOutputVertices = std::max(shader.vertexCount, 1u);

    Outputs outputs = MakeOutputs(geometry.clip);
    // Must come before the varyings are copied into the stream below. AddVectors() wants a vector
    // number, but the linked location counts components, hence the division.
    if (linked.varyings.writesPrimitiveId) {
        AddVectors({.type = ToscType::Vec4}, linked.varyings.primitiveId / kVectorComponents,
                   &outputs.varyings);
    }
    // In words, as vertexSize is. The minimum of one vertex above keeps it from being 0.
    geometry.localPrimitiveSize = geometry.maxOutputVertices * outputs.vertexSize;
    outputs.SetBuiltIns(geometry);
    geometry.position = memory.Copy(
        std::vector<VOSK_GEOMETRY_POSITION>{{outputs.flags & kVoskWritesPosition, outputs.positionReg}});
    geometry.streams = memory.Copy(std::vector<VOSK_GEOMETRY_STREAM>{
        {static_cast<uint32_t>(outputs.varyings.size()), memory.Copy(outputs.varyings)}});
    if (Uses("gl_Layer")) {
        geometry.systemOutputCount = 1;
        geometry.systemOutputs = memory.Copy(std::vector<VOSK_GEOMETRY_SYSTEM_OUTPUTS>{
            {kVoskGeometryWritesLayer, kVoskNoRegister, registers.Scalar(), kVoskNoRegister}});
    }
    geometry.xfb = MakeXfb();
}

// The three steps share the register counter without starting over, so varyings come first, then
// system values, then outputs.
void HardwareRecordBuilder::SetFragment(VOSK_FRAGMENT_DATA& fragment) {
    fragment.controlFlags = (shader.earlyFragmentTests ? kVoskFragmentEarlyTests : 0) |
                            (shader.codeFlags & kCodeDerivatives ? kVoskFragmentDerivatives : 0) |
                            (shader.codeFlags & kCodeImplicitLod ? kVoskFragmentImplicitLod : 0);
    SetFragmentVaryings(fragment);
    SetFragmentSystemValues(fragment);
    SetFragmentOutputs(fragment);
}

void HardwareRecordBuilder::SetFragmentVaryings(VOSK_FRAGMENT_DATA& fragment) {
    std::vector<VOSK_IO_SYMBOL> inputs;
    std::map<uint32_t, uint32_t> vectorRegs;  // by varying vector
    for (const Variable& variable : shader.variables) {
        if (variable.kind != VariableKind::Input || variable.flags & kBuiltIn) continue;
        for (const Member& member : variable.members) {
            if (member.slot < 0 || !member.Used()) continue;
            for (uint32_t first : variable.ComponentsOf(member)) {
                // Values packed into one vector share its register but keep an entry each, with
                // their own flat setting. If vector 1 has register 8, values at components 4 and 6
                // get registers 8 and 10.
                auto [vector, isNew] = vectorRegs.try_emplace(first / kVectorComponents);
                if (isNew) vector->second = registers.Vector();
                inputs.push_back(MakeSymbol(vector->second + first % kVectorComponents,
                                            ComponentCount(member.type), first, member.flags & kFlat));
            }
            // A flat value isn't interpolated, so it asks for no barycentrics.
            if (member.flags & kFlat) continue;
            // If a value has both qualifiers, sample wins over centroid.
            VoskBarycentric where = member.flags & kSample     ? VoskBarycentric::Sample
                                    : member.flags & kCentroid ? VoskBarycentric::Centroid
                                                               : VoskBarycentric::Center;
            uint32_t linear = member.flags & kLinear ? 1 : 0;  // the linear kinds follow the others
            fragment.barycentricMask |= 1u << (static_cast<uint32_t>(where) + linear);
        }
    }
    if (Uses("gl_PrimitiveID")) {
        AddVectors({.type = ToscType::Int, .flags = kFlat}, linked.varyings.primitiveId / kVectorComponents,
                   &inputs);
        // AddVectors() has set the start of the vector, but the ID may lie further in: at
        // component 14, with four to a vector, the location is 3 and this changes 12 to 14.
        inputs.back().componentLocation = linked.varyings.primitiveId;
    }
    // Clip and cull distances arrive as any other varying.
    if (Uses("gl_ClipDistance") || Uses("gl_CullDistance")) {
        // Cull distances lie behind the clip distances of the stage before, so a shader that reads
        // them takes in those too. With 3 clip and 2 cull distances that is 5 values, or two
        // vectors.
        uint32_t cull = shader.DistanceCount("gl_CullDistance");
        uint32_t count =
            cull ? linked.varyings.clipDistances + cull : shader.DistanceCount("gl_ClipDistance");
        for (uint32_t i = 0; i < count; i += kVectorComponents) {
            AddVectors({.type = ToscType::Vec4}, linked.varyings.clip + i / kVectorComponents, &inputs);
        }
    }
    fragment.inputCount = static_cast<uint32_t>(inputs.size());
    fragment.inputs = memory.Copy(inputs);
    std::vector<uint32_t> barycentrics;
    // One entry for each kind, needed or not, so that the list can be indexed by kind. The mask
    // must be complete before this loop.
    for (uint32_t i = 0; i < kVoskBarycentricCount; ++i) {
        barycentrics.push_back(registers.VectorIf(fragment.barycentricMask >> i & 1));
    }
    fragment.barycentricRegs = memory.Copy(barycentrics);
}

void HardwareRecordBuilder::SetFragmentSystemValues(VOSK_FRAGMENT_DATA& fragment) {
    const Member* coordinate = shader.BuiltIn("gl_FragCoord");
    uint32_t components = coordinate ? coordinate->usedComponents : 0;
    // The coordinate comes in two pairs, and one used component brings in its whole pair: a shader
    // that reads only z gets the ZW register, with the flags for ZW and for Z.
    bool xy = components & 3, zw = components & 12, face = Uses("gl_FrontFacing");
    fragment.inputFlags = (xy ? kVoskFragmentReadsCoordXY : 0) | (zw ? kVoskFragmentReadsCoordZW : 0) |
                          (components & 4 ? kVoskFragmentReadsCoordZ : 0) |
                          (components & 8 ? kVoskFragmentReadsCoordW : 0) |
                          (face ? kVoskFragmentReadsFace : 0);
    fragment.coordXYReg = registers.VectorIf(xy);
    fragment.coordZWReg = registers.VectorIf(zw);
    fragment.faceReg = registers.ScalarIf(face);
    if (const Member* point = shader.BuiltIn("gl_PointCoord")) {
        // The hardware layer counts the components from x on.
        uint32_t mask = point->usedComponents & 2 ? 3 : 1;
        fragment.inputFlags |= kVoskFragmentReadsPointCoord | mask << kVoskFragmentPointCoordMaskShift;
    }
    fragment.pointCoordVector = linked.varyings.pointCoord / kVectorComponents;
    fragment.pointCoordComponent = linked.varyings.pointCoord % kVectorComponents;
    if (Uses("gl_PrimitiveID")) fragment.inputFlags |= kVoskFragmentReadsPrimitiveId;
    fragment.primitiveIdLocation = linked.varyings.primitiveId;

    bool position = Uses("gl_SamplePosition"), mask = Uses("gl_SampleMaskIn"), id = Uses("gl_SampleID");
    fragment.sampleFlags = (position ? kVoskFragmentReadsSamplePosition : 0) |
                           (mask ? kVoskFragmentReadsSampleMask : 0) | (id ? kVoskFragmentReadsSampleId : 0);
    fragment.samplePositionReg = registers.VectorIf(position);
    fragment.sampleMaskReg = registers.ScalarIf(mask);
    fragment.sampleIdReg = registers.ScalarIf(id);
}

void HardwareRecordBuilder::SetFragmentOutputs(VOSK_FRAGMENT_DATA& fragment) {
    bool depth = Uses("gl_FragDepth"), mask = Uses("gl_SampleMask");
    fragment.outputFlags =
        (depth ? kVoskFragmentWritesDepth : 0) | (mask ? kVoskFragmentWritesSampleMask : 0);
    fragment.depthReg = registers.ScalarIf(depth);
    fragment.sampleMaskOutReg = registers.ScalarIf(mask);
    std::vector<VOSK_IO_SYMBOL> colors;
    // Indexed by location; outputs that the shader doesn't write stay Float32.
    std::vector<VoskColorFormat> formats(kVoskMaxColorOutputs, VoskColorFormat::Float32);
    for (const Variable& variable : shader.variables) {
        if (variable.kind != VariableKind::Output) continue;
        for (const Member& member : variable.members) {
            if (!member.Used() || member.slot < 0) continue;
            size_t first = colors.size();
            AddVectors(member, member.slot, &colors);
            // Elements of gl_FragData that the shader doesn't write stay out.
            if (member.flags & kBuiltIn && !member.dimensions.empty()) {
                // For such an array the used bits stand for elements, not components: binary 101
                // keeps locations 0 and 2. The limit of 31 keeps the shift within the word.
                // Registers of dropped elements stay taken.
                std::erase_if(colors, [&](const VOSK_IO_SYMBOL& color) {
                    return !(member.usedComponents >> std::min(color.location, 31u) & 1);
                });
            }
            // Relies on the order of ToscType, where the float vectors lie between Vec2 and Vec4.
            // Signed and unsigned integers both end up as Int32.
            bool integer = member.type != ToscType::Float &&
                           (member.type < ToscType::Vec2 || member.type > ToscType::Vec4);
            for (size_t i = first; i < colors.size(); ++i) {
                // The check is needed because locations past the limit are removed only after the
                // loops.
                if (integer && colors[i].location < formats.size())
                    formats[colors[i].location] = VoskColorFormat::Int32;
            }
        }
    }
    std::erase_if(colors, [](const VOSK_IO_SYMBOL& color) { return color.location >= kVoskMaxColorOutputs; });
    fragment.colorOutputCount = static_cast<uint32_t>(colors.size());
    fragment.colorOutputs = memory.Copy(colors);
    fragment.colorFormats = memory.Copy(formats);
}

void HardwareRecordBuilder::SetCompute(VOSK_COMPUTE_DATA& compute) {
    compute.controlFlags =
        (shader.codeFlags & kCodeBarriers ? kVoskComputeBarrier : 0) | kVoskComputeWideWaves;
    compute.sharedMemorySize = shader.sharedMemorySize;
    compute.dimensionCount = 3;
    std::copy(std::begin(shader.localSize), std::end(shader.localSize), compute.localSize);
    bool global = Uses("gl_GlobalInvocationID");
    // The global ID is the work group's ID times the local size plus the local ID, so reading it
    // needs both registers.
    compute.workGroupIdReg = registers.VectorIf(global || Uses("gl_WorkGroupID"));
    // The index can be worked out from the local ID, which is why it asks for this register and
    // gets none of its own.
    compute.localInvocationIdReg =
        registers.VectorIf(global || Uses("gl_LocalInvocationID") || Uses("gl_LocalInvocationIndex"));
    compute.localInvocationIndexReg = kVoskNoRegister;
}

}  // namespace

// The builder is gone on return, but the record lives in `memory`. For a shader with a binning
// variant, call this for the full one first and store the result in symbols.hardware.
VOSK_METADATA_HWSHADER* BuildHardwareRecord(const Shader& shader, const Program& program,
                                            const LinkedProgram& linked,
                                            const TOSC_METADATA_HWSHADER& symbols, bool binning,
                                            ResultMemory& memory) {
    return HardwareRecordBuilder(shader, program, linked, binning, memory).Build(symbols);
}

}  // namespace tosc
