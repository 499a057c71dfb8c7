#include "platform/gpu/gpushader.h"

#include <algorithm>
#include <cstring>

#include "platform/gpu/gpublend.h"

namespace gpu {
namespace {

using Op = KestrixOp;

constexpr uint32_t kMostJumps = 1 << 26;
constexpr uint32_t kMostSharedBytes = 1 << 20;
constexpr uint32_t kWordBytes = sizeof(Word);

// An operand of a fixed size may begin at the last register.
constexpr uint32_t kLargestFixedOperand = kKestrixTextureArgumentWords;

// What the driver's debug settings put in place of the code, or in front of it.
constexpr uint64_t kNullCode = 0x0300000000000000, kDebuggerMark = 0x0302000000000000;

const char* NameOf(Stage stage) {
    constexpr const char* kNames[kStages] = {"vertex shader",   "control shader",  "evaluation shader",
                                             "geometry shader", "fragment shader", "compute shader"};
    return kNames[uint32_t(stage)];
}

[[noreturn]] void RefuseCode() {
    throw Fault("a shader has the code of another stage");
}

template <typename T>
T Get(const void* from) {
    T value;
    std::memcpy(static_cast<void*>(&value), from, sizeof value);
    return value;
}

template <typename T>
void Put(void* to, const T& value) {
    std::memcpy(to, &value, sizeof value);
}

// `packing` is a KestrixPacking.
const Codec& CodecOf(uint32_t packing) {
    auto codec = [](uint32_t code) { return Codec("packing", Codec::Unit::Texture, code); };
    static const std::array codecs = {codec(code::kRgba8Unorm), codec(code::kRgba8Snorm),
                                      codec(code::kRg16Unorm), codec(code::kRg16Snorm),
                                      codec(code::kRg16Float)};
    return codecs[packing % codecs.size()];
}

uint32_t Update(KestrixAtomic atomic, Word old, const Word* operands) {
    Word value = operands[0];
    switch (atomic) {
        case KestrixAtomic::Add:
            return old.u + value.u;
        case KestrixAtomic::SMin:
            return std::min(old.i, value.i);
        case KestrixAtomic::UMin:
            return std::min(old.u, value.u);
        case KestrixAtomic::SMax:
            return std::max(old.i, value.i);
        case KestrixAtomic::UMax:
            return std::max(old.u, value.u);
        case KestrixAtomic::And:
            return old.u & value.u;
        case KestrixAtomic::Or:
            return old.u | value.u;
        case KestrixAtomic::Xor:
            return old.u ^ value.u;
        case KestrixAtomic::CompareExchange:
            return old.u == operands[1].u ? value.u : old.u;
        default:
            return value.u;
    }
}

}  // namespace

void Invocation::Set(uint32_t reg, std::initializer_list<Word> values) {
    if (reg != kNoRegister) std::ranges::copy(values, &registers[reg]);
}

void ShaderHost::Interpolate(const Invocation&, const KestrixInstruction&, const Word*, Word*) const {
    RefuseCode();
}
uint32_t ShaderHost::Layer() const {
    RefuseCode();
}
const Word* ShaderHost::Input(uint32_t, uint32_t) const {
    RefuseCode();
}
uint32_t ShaderHost::PrimitiveId() const {
    RefuseCode();
}
void ShaderHost::EmitVertex(const Invocation&) {
    RefuseCode();
}
void ShaderHost::EndPrimitive() {
    RefuseCode();
}

Shader::Shader(Machine& machine, Stage stage, uint32_t codeRegister, ShaderHost* host)
    : machine(machine), stage(stage), host(host) {
    machine.CheckPreload(stage);
    Load(machine.ReadAddress(codeRegister) & ~uint64_t(31));

    // With room behind the last register for the longest operand, only what an instruction names has to be
    // checked.
    uint32_t longest = kLargestFixedOperand;
    for (std::span<const KestrixInstruction> code : {setup, main}) {
        if (code.empty() || code.back().op != Op::End) throw Fault("%s: the code has no end", NameOf(stage));
        for (const KestrixInstruction& in : code) {
            if (in.op >= Op::Count || std::max({in.d, in.a, in.b, in.c, in.count}) >= header.registers) {
                throw Fault("%s: instruction %td is damaged", NameOf(stage), &in - code.data());
            }
            longest = std::max(longest, in.count);
        }
    }
    prototype.registers.resize(header.registers + longest);
    shared.resize(header.sharedBytes);
    Execute(prototype, setup);
}

void Shader::Load(uint64_t address) {
    Trace("    %s: 0x%llx", NameOf(stage), Number(address));
    auto first = Get<uint64_t>(machine.Memory(NameOf(stage), address, sizeof(uint64_t)).data());
    if (first == kNullCode) {
        static constexpr KestrixInstruction kEnd = {Op::End};
        header.registers = kKestrixHardwareRegisters;
        setup = main = {&kEnd, 1};
        return;
    }
    if (first == kDebuggerMark) address += sizeof first;

    machine.hazards.Note(Path::State, Access::Read, address, sizeof header);  // stands for all of the code
    header = Get<KestrixCodeHeader>(machine.Memory(NameOf(stage), address, sizeof header).data());
    if (header.tag != kKestrixCodeTag || header.registers < kKestrixHardwareRegisters ||
        header.registers > kKestrixMaxRegisters || header.counterAddresses >= header.registers ||
        header.sharedBytes > kMostSharedBytes) {
        throw Fault("%s: no code at 0x%llx (it begins with 0x%08x)", NameOf(stage), Number(address),
                    header.tag);
    }
    uint64_t size = (uint64_t(header.setupLength) + header.mainLength) * sizeof(KestrixInstruction);
    auto* code = reinterpret_cast<const KestrixInstruction*>(
        machine.Memory(NameOf(stage), address + sizeof header, size).data());
    setup = {code, header.setupLength};
    main = {code + header.setupLength, header.mainLength};
}

void Shader::Run(std::span<Invocation> group) {
    for (Invocation& invocation : group) {
        invocation.next = invocation.jumps = 0;
        invocation.discarded = false;
        Execute(invocation, main);
    }
    // Where their ways have parted, those that are furthest behind go on first and so catch up.
    for (;;) {
        uint32_t at = ~0u;
        for (const Invocation& invocation : group) {
            if (!invocation.ended) at = std::min(at, invocation.next);
        }
        if (at == ~0u) return;
        if (main[at].op != Op::Barrier) ExecuteInQuad(group, at);
        for (Invocation& invocation : group) {
            if (invocation.ended || invocation.next != at) continue;
            ++invocation.next;
            Execute(invocation, main);
        }
    }
}

// Up to the end, or to an instruction that needs the other invocations.
void Shader::Execute(Invocation& invocation, std::span<const KestrixInstruction> code) {
    Word* r = invocation.registers.data();
    uint32_t next = invocation.next;
    auto jump = [&](uint32_t target) {
        if (target >= code.size()) throw Fault("%s: a jump leaves the code", NameOf(stage));
        if (++invocation.jumps > kMostJumps) throw Fault("the GPU hangs: the %s doesn't end", NameOf(stage));
        next = target;
    };
    for (;;) {
        const KestrixInstruction& in = code[next++];
        switch (in.op) {
            case Op::Discard:
                invocation.discarded = true;
                [[fallthrough]];
            case Op::End:
                invocation.ended = true;
                return;
            case Op::SampleInQuad:
            case Op::DerivativeX:
            case Op::DerivativeY:
            case Op::Barrier:
                invocation.ended = false;
                invocation.next = next - 1;
                return;
            case Op::Call:
                r[in.d].u = next;
                [[fallthrough]];
            case Op::Jump:
                jump(in.immediate);
                break;
            case Op::JumpIf:
                if (r[in.a].u) jump(in.immediate);
                break;
            case Op::Return:
                jump(r[in.a].u);
                break;
            default:
                if (!ExecuteArithmetic(in, r)) ExecuteOther(invocation, in);
        }
    }
}

ShaderHost& Shader::Host() const {
    if (!host) RefuseCode();
    return *host;
}

Word* Shader::Indirect(Invocation& invocation, const KestrixInstruction& in) {
    uint64_t first = uint64_t(invocation.registers[in.a].u) + in.immediate;
    if (first + in.count > header.registers)
        throw Fault("%s: there's no register %llu", NameOf(stage), Number(first));
    return &invocation.registers[first];
}

// Null beyond the end of a block or an image: such a word reads as 0 and takes no writes.
uint8_t* Shader::Address(const Invocation& invocation, const KestrixInstruction& in, Access access,
                         uint32_t word, const Word* stored) {
    const Word* r = invocation.registers.data();
    uint32_t slot = r[in.a].u;
    uint64_t offset = uint64_t(r[in.b].u) + in.immediate + word * kWordBytes;
    const Path path = in.op == Op::Atomic ? Path::Atomic : Path::Storage;
    auto within = [&](const char* what, Path path, uint64_t address, uint64_t size) -> uint8_t* {
        if (offset + kWordBytes > size) return nullptr;
        uint8_t* place = machine.Memory(what, address + offset, kWordBytes).data();
        if (!stored || Get<uint32_t>(place) != stored->u)
            machine.hazards.Note(path, access, address + offset, kWordBytes);
        return place;
    };
    switch (KestrixSpace(in.mode)) {
        case KestrixSpace::Uniform: {
            if (slot >= StageState::kUniformBuffers) return nullptr;
            // The largest size that the field holds stands for 64 KiB.
            const StageState& state = machine.State(stage);
            uint32_t size = state.uniformSizes[slot];
            return within("uniform buffer", Path::Uniform, state.uniformAddresses[slot],
                          size + (size == UINT16_MAX));
        }
        case KestrixSpace::Storage: {
            const StorageSlot& storage = machine.Storage(stage, slot);
            uint64_t words = Bits(storage.format[0], 16, 16) | Bits(storage.format[1], 0, 16) << 16;
            return within("storage buffer", path, storage.Address(), words * kWordBytes);
        }
        case KestrixSpace::Shared:
            return offset + kWordBytes <= shared.size() ? &shared[offset] : nullptr;
        case KestrixSpace::Memory: {
            uint64_t address = JoinAddress(r[in.a].u, r[in.a + 1].u) + offset;
            return machine.Memory("tessellation buffer", address, kWordBytes).data();
        }
        case KestrixSpace::Counter: {
            const Word* address = r + header.counterAddresses + 2 * (slot % kKestrixCounterBindings);
            uint64_t buffer = JoinAddress(address[0].u, address[1].u);
            return buffer ? within("atomic counter", path, buffer, UINT32_MAX) : nullptr;
        }
        default: {
            const StorageImage& image = ImageIn(slot, KestrixSpace(in.mode));
            return image.Format().Bytes() == kWordBytes ? image.At(Get<Int3>(r + in.b), path, access)
                                                        : nullptr;
        }
    }
}

Texture& Shader::TextureIn(uint32_t slot) {
    if (slot >= textures.size()) throw Fault("%s: there's no texture slot %u", NameOf(stage), slot);
    if (!textures[slot]) textures[slot] = std::make_unique<Texture>(machine, stage, slot);
    return *textures[slot];
}

StorageImage& Shader::ImageIn(uint32_t slot, KestrixSpace space) {
    if (slot >= images.size()) throw Fault("%s: there's no storage slot %u", NameOf(stage), slot);
    if (!images[slot])
        images[slot] =
            std::make_unique<StorageImage>(machine, stage, slot, space == KestrixSpace::BufferImage);
    return *images[slot];
}

Texel Shader::Sample(const KestrixInstruction& in, const Word* arguments) {
    Texture& texture = TextureIn(arguments[KESTRIX_ARGUMENT(slot)].u);
    Word layer = arguments[KESTRIX_ARGUMENT(layer)], lod = arguments[KESTRIX_ARGUMENT(lod)];
    uint32_t sample = arguments[KESTRIX_ARGUMENT(sample)].u;
    if (in.op == Op::TextureFetch) {
        Int3 position;
        for (int i = 0; i < 3; ++i)
            position[i] =
                arguments[KESTRIX_ARGUMENT(position) + i].u + arguments[KESTRIX_ARGUMENT(offset) + i].u;
        if (layer.i != 0) position[2] = layer.i;
        return texture.Fetch(position, lod.u, sample);
    }

    Lookup lookup = {.shape = in.mode & kKestrixTextureCube     ? TextureShape::Cube
                              : in.mode & kKestrixTextureVolume ? TextureShape::Volume
                                                                : TextureShape::Flat,
                     .position = Get<Vec3>(arguments + KESTRIX_ARGUMENT(position)),
                     .layer = layer.f,
                     .lod = lod.f,
                     .offset = Get<Int3>(arguments + KESTRIX_ARGUMENT(offset))};
    if (in.mode & kKestrixTextureCompare) lookup.reference = arguments[KESTRIX_ARGUMENT(reference)].f;
    if (in.op == Op::TextureGather) return texture.Gather(lookup, sample);
    if (in.op == Op::SampleInQuad || in.mode & kKestrixTextureGradients) {
        lookup.lod += texture.LevelOfDetail(lookup.shape, lookup.position,
                                            Get<Vec3>(arguments + KESTRIX_ARGUMENT(gradients[0])),
                                            Get<Vec3>(arguments + KESTRIX_ARGUMENT(gradients[1])));
    }
    return texture.Sample(lookup);
}

void Shader::ExecuteOther(Invocation& invocation, const KestrixInstruction& in) {
    Word* r = invocation.registers.data();
    Word *d = r + in.d, *a = r + in.a, *b = r + in.b, *c = r + in.c;
    switch (in.op) {
        case Op::Immediate:
            d->u = in.immediate;
            break;
        case Op::Index:
            d->u = std::min<uint64_t>(a->u + uint64_t(std::min(b->u, c->u)) * in.immediate, UINT32_MAX);
            break;
        case Op::LoadIndirect:
            std::memmove(d, Indirect(invocation, in), in.count * kWordBytes);
            break;
        case Op::StoreIndirect:
            std::memmove(Indirect(invocation, in), b, in.count * kWordBytes);
            break;
        case Op::LoadConstant: {
            const auto& constants = machine.State(stage).constants;
            if (uint64_t(in.immediate) + in.count > constants.size()) {
                throw Fault("%s: there's no constant %u", NameOf(stage), in.immediate);
            }
            std::memcpy(d, constants.data() + in.immediate, in.count * kWordBytes);
            break;
        }
        case Op::Load:
            if (KestrixSpace(in.mode) == KestrixSpace::InputVertex) {
                for (uint32_t i = 0; i < in.count; ++i) {
                    const Word* word = Host().Input(a->u, b->u + in.immediate + i * kWordBytes);
                    d[i].u = word ? word->u : 0;
                }
                break;
            }
            for (uint32_t i = 0; i < in.count; ++i) {
                const uint8_t* word = Address(invocation, in, Access::Read, i);
                d[i].u = word ? Get<uint32_t>(word) : 0;
            }
            break;
        case Op::Store:
            for (uint32_t i = 0; i < in.count && !invocation.helper; ++i) {
                if (uint8_t* word = Address(invocation, in, Access::Write, i, &c[i])) Put(word, c[i]);
            }
            break;
        case Op::Atomic: {
            uint8_t* word = Address(invocation, in, invocation.helper ? Access::Read : Access::Update);
            d->u = word ? Get<uint32_t>(word) : 0;
            if (word && !invocation.helper) Put(word, Update(KestrixAtomic(in.count), *d, c));
            break;
        }
        case Op::Dot: {
            float sum = a[0].f * b[0].f;
            for (uint32_t i = 1; i < in.count; ++i) sum += a[i].f * b[i].f;
            d->f = sum;
            break;
        }
        case Op::Pack:
            d->u = Get<uint32_t>(CodecOf(in.mode).Encode(Get<Texel>(a)).data());
            break;
        case Op::Unpack: {
            Texel texel = CodecOf(in.mode).Decode(Get<PixelBytes>(a));
            std::memcpy(d, &texel, std::min(in.count, 4u) * kWordBytes);
            break;
        }
        case Op::TextureFetch:
        case Op::TextureSample:
        case Op::TextureGather:
            Put(d, Sample(in, a));
            break;
        case Op::TextureSize:
            Put(d, TextureIn(a->u).Size(b->u));
            break;
        case Op::ImageRead:
            Put(d, ImageIn(a->u, KestrixSpace(in.mode)).Read(Get<Int3>(b)));
            break;
        case Op::ImageWrite:
            if (!invocation.helper) ImageIn(a->u, KestrixSpace(in.mode)).Write(Get<Int3>(b), Get<Texel>(c));
            break;
        case Op::ImageSize:
            Put(d, ImageIn(a->u, KestrixSpace(in.mode)).Size());
            break;
        case Op::Interpolate:
            Host().Interpolate(invocation, in, a, d);
            break;
        case Op::Layer:
            d->u = Host().Layer();
            break;
        case Op::PrimitiveId:
            d->u = Host().PrimitiveId();
            break;
        case Op::EmitVertex:
            Host().EmitVertex(invocation);
            break;
        case Op::EndPrimitive:
            Host().EndPrimitive();
            break;
        case Op::SampleCount:
            d->u = TargetSamples(machine);
            break;
        case Op::IsHelper:
            d->u = invocation.helper;
            break;
        case Op::FetchPixel: {
            // In GMEM the texture is one bin.
            Texture& texture = TextureIn(a->u);
            Int3 size = texture.Size(0);
            Put(d, texture.Fetch({invocation.x % size[0], invocation.y % size[1], 0}, 0,
                                 invocation.sample % texture.Samples()));
            break;
        }
        case Op::BlendAdvanced:
            Put(d, BlendAdvanced(std::countr_zero(c->u), Get<Texel>(a), Get<Texel>(b)));
            break;
        default:
            throw Fault("%s: instruction %u can't be executed", NameOf(stage), uint32_t(in.op));
    }
}

// A difference is taken within the invocation's own row or column, or in the other one if a neighbour has
// gone another way.
void Shader::ExecuteInQuad(std::span<Invocation> quad, uint32_t at) {
    if (quad.size() != 4) throw Fault("%s: a derivative outside a quad", NameOf(stage));
    const KestrixInstruction& in = main[at];
    auto present = [&](uint32_t lane) { return !quad[lane].ended && quad[lane].next == at; };
    auto difference = [&](uint32_t lane, uint32_t step, uint32_t reg) {
        for (uint32_t first : {lane & ~step, (lane ^ 3) & ~step}) {
            if (present(first) && present(first + step)) {
                return quad[first + step].registers[reg].f - quad[first].registers[reg].f;
            }
        }
        return 0.0f;
    };

    for (uint32_t lane = 0; lane < quad.size(); ++lane) {
        if (!present(lane)) continue;
        Word* r = quad[lane].registers.data();
        if (in.op == Op::SampleInQuad) {
            for (uint32_t i = 0; i < 3; ++i) {
                r[in.a + KESTRIX_ARGUMENT(gradients[0]) + i].f =
                    difference(lane, 1, in.a + KESTRIX_ARGUMENT(position) + i);
                r[in.a + KESTRIX_ARGUMENT(gradients[1]) + i].f =
                    difference(lane, 2, in.a + KESTRIX_ARGUMENT(position) + i);
            }
            Put(r + in.d, Sample(in, r + in.a));
            continue;
        }
        for (uint32_t i = 0; i < in.count; ++i) {
            float across = difference(lane, 1, in.a + i), down = difference(lane, 2, in.a + i);
            Unturn(Bits(machine.Read(reg::kFsRotation), 0, 2), across, down);
            r[in.d + i].f = in.op == Op::DerivativeX ? across : down;
        }
    }
}

}  // namespace gpu
