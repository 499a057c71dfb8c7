/*
 * Interprets the shader code of every stage. A Shader finds its code in GPU memory, checks it, and
 * runs the setup part once; the registers that this leaves are the prototype from which
 * MakeInvocations() fills those of each invocation. The caller then puts in its own inputs and
 * calls Run(), which executes the main part in groups of neighbouring invocations, as long as they
 * agree on the way. At barriers and derivatives all of them stop, and Run() lets them go on once
 * the others have arrived or ended. What depends on the stage, such as interpolation or emitted
 * vertices, goes to the host.
 */
#include "platform/gpu/gpushader.h"

#include <algorithm>
#include <cstring>

#include "platform/gpu/gpublend.h"

namespace gpu {
namespace {

using Op = KestrixOp;

// Counted in jumps taken: after about a million an invocation runs alone, and after about 67
// million the shader counts as endless.
constexpr uint32_t kMostJumps = 1 << 26;
constexpr uint32_t kManyJumps = 1 << 20;
// Bounds what a damaged header can make the constructor allocate.
constexpr uint32_t kMostSharedBytes = 1 << 20;
constexpr uint32_t kWordBytes = sizeof(Word);

// An operand of a fixed size may begin at the last register.
constexpr uint32_t kLargestFixedOperand = kKestrixTextureArgumentWords;

// What the driver's debug settings put in place of the code, or in front of it.
constexpr uint64_t kNullCode = 0x0300000000000000, kDebuggerMark = 0x0302000000000000;

// The names have to stay in the order of Stage, whose value is the index.
const char* NameOf(Stage stage) {
    constexpr const char* kNames[kStages] = {"vertex shader",   "control shader",  "evaluation shader",
                                             "geometry shader", "fragment shader", "compute shader"};
    return kNames[uint32_t(stage)];
}

// For stages whose shaders ask for nothing.
class NoHost final : public ShaderHost {
} noHost;

// Copied byte by byte, as `from` needn't be aligned for T.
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

// From or to registers, or words in a row.
void Copy(auto from, auto to, size_t count) {
    // Indexing hides the distance between the words: those of one invocation's Registers are a
    // group's width apart, while those of an array are adjacent.
    for (size_t i = 0; i < count; ++i) to[i] = from[i];
}

// T has to consist of whole words, or the bit_cast doesn't compile.
template <typename T>
T Get(Registers from) {
    std::array<Word, sizeof(T) / kWordBytes> words;
    Copy(from, words.data(), words.size());
    return std::bit_cast<T>(words);
}

template <typename T>
void Put(Registers to, const T& value) {
    auto words = std::bit_cast<std::array<Word, sizeof(T) / kWordBytes>>(value);
    Copy(words.data(), to, words.size());
}

// `packing` is a KestrixPacking.
const Codec& CodecOf(uint32_t packing) {
    // The codecs are made once and shared by all shaders. Their order has to be that of
    // KestrixPacking, and the remainder keeps any other number within the array.
    auto codec = [](uint32_t code) { return Codec("packing", Codec::Unit::Texture, code); };
    static const std::array codecs = {codec(code::kRgba8Unorm), codec(code::kRgba8Snorm),
                                      codec(code::kRg16Unorm), codec(code::kRg16Snorm),
                                      codec(code::kRg16Float)};
    return codecs[packing % codecs.size()];
}

// Gives the word to store; the caller hands the old one to the shader. A compare-exchange that
// fails stores the old word again: with 5 in memory, operands 9 and 5 store 9, while 9 and 6 leave
// 5. What isn't listed is a plain exchange.
uint32_t Update(KestrixAtomic atomic, Word old, Registers operands) {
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

// An input that the shader doesn't use has kNoRegister and is dropped here, so callers needn't
// check.
void Invocation::Set(uint32_t reg, std::initializer_list<Word> values) {
    if (reg != kNoRegister) Copy(values.begin(), registers + reg, values.size());
}

// The order matters. Load() sets the header and both parts of the code, the loop checks them and
// finds `longest`, and only then can MakeInvocations() size the registers for the setup.
Shader::Shader(Machine& machine, Stage stage, ShaderHost* host)
    : machine(machine), stage(stage), host(host ? *host : noHost) {
    constexpr uint32_t kCode[kStages] = {reg::kVertexCode, reg::kTcsCode,      reg::kTesCode,
                                         reg::kGsCode,     reg::kFragmentCode, reg::kComputeCode};
    machine.CheckPreload(stage);
    Load(machine.ReadAddress(kCode[uint32_t(stage)]) & ~uint64_t(31));

    // With room behind the last register for the longest operand, only what an instruction names has to be
    // checked.
    longest = kLargestFixedOperand;
    for (std::span<const KestrixInstruction> code : {setup, main}) {
        // With an End in last place, execution can't run past the code. Jumps are checked when
        // they are taken, in Execute().
        if (code.empty() || code.back().op != Op::End) throw Fault("%s: the code has no end", NameOf(stage));
        for (const KestrixInstruction& in : code) {
            // Only the first register of an operand is compared. With 64 registers and a longest
            // operand of 16, one that begins at register 63 ends at 78, and each invocation has
            // room for 80.
            if (in.op >= Op::Count || std::max({in.d, in.a, in.b, in.c, in.count}) >= header.registers) {
                throw Fault("%s: instruction %td is damaged", NameOf(stage), &in - code.data());
            }
            longest = std::max(longest, in.count);
            hasAtomics |= in.op == Op::Atomic;
        }
    }
    shared.resize(header.sharedBytes);
    // A single invocation has a width of 1, so its words are adjacent and can serve as the
    // prototype. There is no prototype yet during this call, hence the setup begins with registers
    // of 0.
    Execute(MakeInvocations(1), setup);
    prototype = std::move(registers);
}

// Word i of all invocations in a group is adjacent, then comes word i + 1. With a width of 8 and
// 100 words each, invocation 10 is the third of the second group: it begins at 10 / 8 * 8 * 100 +
// 2 = 802, and its next register is at 810. Each call replaces the registers of the one before, so
// older invocations must not be used any longer.
std::span<Invocation> Shader::MakeInvocations(uint32_t count) {
    // Side by side lie only those that run at once: longer rows would keep each other out of the CPU's cache.
    const size_t size = header.registers + longest, width = std::clamp(count, 1u, Width());
    registers = std::make_unique<Word[]>(AlignUp(count, width) * size);
    invocations.resize(count);
    for (size_t i = 0; i < count; ++i)
        invocations[i].registers = {&registers[i / width * width * size + i % width], width};
    // Most are 0, and many draws are small.
    for (size_t i = 0; prototype && i < size; ++i) {
        // make_unique has zeroed the words, so those that are 0 in the prototype are skipped. The
        // test is on the bits, which keeps a negative zero. The last group is filled to its full
        // width even if it has fewer invocations; AlignUp made room for that.
        for (size_t first = 0; prototype[i].u != 0 && first < count; first += width)
            std::fill_n(&invocations[first].registers[i], width, prototype[i]);
    }
    return invocations;
}

void Shader::Load(uint64_t address) {
    Trace("    %s: 0x%llx", NameOf(stage), Number(address));
    auto first = Get<uint64_t>(machine.Memory(NameOf(stage), address, sizeof(uint64_t)).data());
    // Such a shader does nothing: both parts are a single End. It still gets the hardware
    // registers, so that inputs can be set as usual. kEnd is static because the spans outlive this
    // call.
    if (first == kNullCode) {
        static constexpr KestrixInstruction kEnd = {Op::End};
        header.registers = kKestrixHardwareRegisters;
        setup = main = {&kEnd, 1};
        return;
    }
    // The mark takes 8 bytes, and the real header follows it.
    if (first == kDebuggerMark) address += sizeof first;

    machine.hazards.Note(Path::State, Access::Read, address, sizeof header);  // stands for all of the code
    header = Get<KestrixCodeHeader>(machine.Memory(NameOf(stage), address, sizeof header).data());
    // Callers put inputs into the hardware registers without asking how many there are, so a
    // header with fewer is refused.
    if (header.tag != kKestrixCodeTag || header.registers < kKestrixHardwareRegisters ||
        header.registers > kKestrixMaxRegisters || header.counterAddresses >= header.registers ||
        header.sharedBytes > kMostSharedBytes) {
        throw Fault("%s: no code at 0x%llx (it begins with 0x%08x)", NameOf(stage), Number(address),
                    header.tag);
    }
    // Added and multiplied in 64 bits, so that large lengths can't wrap to a small size that
    // passes.
    uint64_t size = (uint64_t(header.setupLength) + header.mainLength) * sizeof(KestrixInstruction);
    // The instructions aren't copied: both spans point into the machine's memory, which has to
    // stay in place as long as the shader is used.
    auto* code = reinterpret_cast<const KestrixInstruction*>(
        machine.Memory(NameOf(stage), address + sizeof header, size).data());
    setup = {code, header.setupLength};
    main = {code + header.setupLength, header.mainLength};
}

// Needs `count` invocations from MakeInvocations(). Only the progress of each is reset here;
// registers keep what the caller or an earlier run has put there.
void Shader::Run(uint32_t count) {
    const std::span<Invocation> group = std::span(invocations).first(count);
    for (Invocation& invocation : group) {
        invocation.next = invocation.jumps = 0;
        invocation.discarded = false;
    }
    for (;;) {
        // Afterwards each invocation has either ended or waits at an instruction, with its `next`
        // at kNowhere in both cases.
        for (size_t i = 0; i < group.size(); i += Width())
            Execute(group.subspan(i, std::min<size_t>(Width(), group.size() - i)), main);

        // The lowest place goes first, so that those behind can still reach a later one. If three
        // wait at 10 and one at 20, the three are released and may join it at 20. kNowhere is
        // greater than any place, so finding it here means that all have ended.
        const uint32_t at = std::ranges::min(group, {}, &Invocation::waitsAt).waitsAt;
        if (at == Invocation::kNowhere) return;
        // A barrier needs no work of its own, since everyone has stopped by now.
        if (main[at].op != Op::Barrier) ExecuteInQuads(group, at);
        for (Invocation& invocation : group) {
            if (invocation.waitsAt != at) continue;
            // Only those that waited here move on. The rest keep kNowhere in `next`, and Execute()
            // passes them over.
            invocation.next = at + 1;
            invocation.waitsAt = Invocation::kNowhere;
        }
    }
}

// Up to 32 invocations, each up to its end, or to an instruction that needs the others. Where their ways have
// parted, those that are furthest behind go on first, until they have caught up with the next ones. What may
// never end goes on alone and waits for nobody, so that it is soon found.
void Shader::Execute(std::span<Invocation> group, std::span<const KestrixInstruction> code) {
    // Each round takes the lowest `next`. If four invocations are at 5, 5, 9 and 5, `at` is 5,
    // `there` is 0b1011 and `end` is 9: the first two run together, then the fourth, both up to 9,
    // where the third can join in.
    for (;;) {
        uint32_t at = Invocation::kNowhere, end = code.size(), there = 0;
        for (const Invocation& invocation : group) at = std::min(at, invocation.next);
        if (at == Invocation::kNowhere) return;
        if (at >= code.size()) throw Fault("%s: a jump leaves the code", NameOf(stage));
        for (size_t i = 0; i < group.size(); ++i) {
            const uint32_t next = group[i].next;
            there |= uint32_t(next == at) << i;
            end = next > at ? std::min(end, next) : end;
        }
        while (there != 0) {
            const uint32_t first = std::countr_zero(there);
            // Only neighbours can run together, because ExecuteTogether() relies on their words
            // being adjacent. One that has jumped too often is taken alone.
            const uint32_t count = group[first].jumps > kManyJumps ? 1 : std::countr_one(there >> first);
            ExecuteTogether(group.subspan(first, count), code, end);
            there &= ~(Largest(count) << first);
        }
    }
}

// Invocations that are at the same instruction, up to `end` or until their ways part.
void Shader::ExecuteTogether(std::span<Invocation> lanes, std::span<const KestrixInstruction> code,
                             uint32_t end) {
    // While the lanes agree, this one variable stands for the `next` of them all.
    uint32_t next = lanes.front().next;
    // Jumps are counted on the first lane only. Past kManyJumps a lone lane gets the whole code as
    // its range and no longer stops for others; several get an `end` of 0, which leaves the loop,
    // and Execute() then takes them one at a time.
    auto jump = [&](uint32_t target) {
        const uint32_t jumps = ++lanes.front().jumps;
        if (jumps > kMostJumps) throw Fault("the GPU hangs: the %s doesn't end", NameOf(stage));
        next = target;
        if (jumps > kManyJumps) end = lanes.size() == 1 ? code.size() : 0;
    };
    // The values are adjacent, so a plain scan over the lanes will do.
    auto agree = [&](uint32_t reg) {  // on its value
        const Word* values = &lanes.front().registers[reg];
        return std::all_of(values, values + lanes.size(), [&](Word other) { return other.u == values->u; });
    };
    while (next < end) {
        const KestrixInstruction& in = code[next++];
        switch (in.op) {
            case Op::Discard:
                for (Invocation& lane : lanes) lane.discarded = true;
                [[fallthrough]];
            case Op::End:
                // kNowhere is beyond any `end`, so it also leaves the loop.
                next = Invocation::kNowhere;
                break;
            case Op::SampleInQuad:
            case Op::DerivativeX:
            case Op::DerivativeY:
            case Op::Barrier:
                // `next` is already one further, hence the 1 taken off. Run() finds the place in
                // `waitsAt`, does what is needed there and resumes behind it.
                for (Invocation& lane : lanes) lane.waitsAt = next - 1;
                next = Invocation::kNowhere;
                break;
            case Op::Call:
                // There is no stack: the return address goes into a register that the code names,
                // and Return reads it from there.
                for (Invocation& lane : lanes) lane.registers[in.d].u = next;
                [[fallthrough]];
            case Op::Jump:
                jump(in.immediate);
                break;
            case Op::JumpIf:
                if (!agree(in.a)) {
                    // Each lane notes its own way, and Execute() sorts them anew. It has to return
                    // here, as the line at the end would give all of them the same `next`.
                    for (Invocation& lane : lanes) lane.next = lane.registers[in.a].u ? in.immediate : next;
                    return;
                }
                if (lanes.front().registers[in.a].u) jump(in.immediate);
                break;
            case Op::Return:
                // Lanes may have come from different calls and so hold different addresses. One
                // outside the code is caught in Execute().
                if (!agree(in.a)) {
                    for (Invocation& lane : lanes) lane.next = lane.registers[in.a].u;
                    return;
                }
                next = lanes.front().registers[in.a].u;
                break;
            case Op::Interpolate:
                host.Interpolate(lanes, in);
                break;
            case Op::LoadIndirect:
            case Op::StoreIndirect: {
                // A move names one register for all its lanes. If the index differs between them,
                // each lane therefore gets a move of its own.
                const size_t together = agree(in.a) ? lanes.size() : 1;
                for (size_t i = 0; i < lanes.size(); i += together) {
                    KestrixInstruction move = {Op::Move, 0, in.count, in.d, in.b};
                    (in.op == Op::LoadIndirect ? move.a : move.d) = Indirect(lanes[i], in);
                    ExecuteArithmetic(move, lanes[i].registers, together);
                }
                break;
            }
            case Op::Load: {
                // Mostly all want the same words.
                const bool same =
                    KestrixSpace(in.mode) == KestrixSpace::Uniform && agree(in.a) && agree(in.b);
                // If slot and offset agree, the first lane reads for all, and the loop below
                // spreads its words to the others.
                for (Invocation& lane : same ? lanes.first(1) : lanes) ExecuteOther(lane, in);
                for (uint32_t i = 0; same && i < in.count; ++i) {
                    Word* words = &lanes.front().registers[in.d + i];
                    std::fill_n(words, lanes.size(), *words);
                }
                break;
            }
            default:
                // ExecuteArithmetic() returns false for what it doesn't know, which is then done
                // lane by lane.
                if (ExecuteArithmetic(in, lanes.front().registers, lanes.size())) break;
                for (Invocation& lane : lanes) ExecuteOther(lane, in);
        }
    }
    // Reached only while the lanes still agree; where they part, the cases above have returned.
    for (Invocation& lane : lanes) lane.next = next;
}

// Added in 64 bits: an index of 0xFFFFFFFF plus 2 is refused here, where 32 bits would wrap to
// register 1. The whole operand has to fit, not just its beginning.
uint32_t Shader::Indirect(const Invocation& invocation, const KestrixInstruction& in) {
    uint64_t first = uint64_t(invocation.registers[in.a].u) + in.immediate;
    if (first + in.count > header.registers)
        throw Fault("%s: there's no register %llu", NameOf(stage), Number(first));
    return first;
}

// Null beyond the end of a block or an image: such a word reads as 0 and takes no writes.
uint8_t* Shader::Address(const Invocation& invocation, const KestrixInstruction& in, Access access,
                         uint32_t word, const Word* stored) {
    const Registers r = invocation.registers;
    uint32_t slot = r[in.a].u;
    uint64_t offset = uint64_t(r[in.b].u) + in.immediate + word * kWordBytes;
    const Path path = in.op == Op::Atomic ? Path::Atomic : Path::Storage;
    // Counts attempts, even those that turn out to lie beyond the end.
    machine.stores += access != Access::Read;
    // The whole word has to fit: in a block of 16 bytes the last valid offset is 12. A store that
    // wouldn't change the word isn't noted as a hazard.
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
            // The size is in words and split over two fields, low half first: halves of 0x0100 and
            // 0x0001 make 0x10100 words, which is 263168 bytes.
            uint64_t words = Bits(storage.format[0], 16, 16) | Bits(storage.format[1], 0, 16) << 16;
            return within("storage buffer", path, storage.Address(), words * kWordBytes);
        }
        case KestrixSpace::Shared:
            // Shared memory belongs to this shader and not to the machine, so the slot plays no
            // part and no hazard is noted.
            return offset + kWordBytes <= shared.size() ? &shared[offset] : nullptr;
        case KestrixSpace::Memory: {
            // The address is in two registers, and no size comes with it, so the only check is the
            // one in machine.Memory().
            uint64_t address = JoinAddress(r[in.a].u, r[in.a + 1].u) + offset;
            return machine.Memory("tessellation buffer", address, kWordBytes).data();
        }
        case KestrixSpace::Counter: {
            // The addresses of the counters are themselves in registers, two for each binding.
            // With counterAddresses at 40, slot 1 uses registers 42 and 43. A null address makes
            // the counter read as 0.
            const Registers address = r + header.counterAddresses + 2 * (slot % kKestrixCounterBindings);
            uint64_t buffer = JoinAddress(address[0].u, address[1].u);
            return buffer ? within("atomic counter", path, buffer, UINT32_MAX) : nullptr;
        }
        default: {
            const StorageImage& image = ImageIn(slot, KestrixSpace(in.mode));
            // Only images with 4 bytes a texel can be accessed as words. `b` is the first of three
            // coordinates here, not an offset.
            return image.Format().Bytes() == kWordBytes ? image.At(Get<Int3>(r + in.b), path, access)
                                                        : nullptr;
        }
    }
}

// A texture is made when it is first used and kept for the life of the shader, so that unused
// slots cost nothing.
Texture& Shader::TextureIn(uint32_t slot) {
    if (slot >= textures.size()) throw Fault("%s: there's no texture slot %u", NameOf(stage), slot);
    if (!textures[slot]) textures[slot] = std::make_unique<Texture>(machine, stage, slot);
    return *textures[slot];
}

// The first use of a slot decides whether it is made as a buffer image; later ones get the same
// object.
StorageImage& Shader::ImageIn(uint32_t slot, KestrixSpace space) {
    if (slot >= images.size()) throw Fault("%s: there's no storage slot %u", NameOf(stage), slot);
    if (!images[slot])
        images[slot] =
            std::make_unique<StorageImage>(machine, stage, slot, space == KestrixSpace::BufferImage);
    return *images[slot];
}

// The arguments are a block of words in a fixed layout, and KESTRIX_ARGUMENT gives the place of
// each. The layer and the level are integers for a fetch and floats for everything else.
Texel Shader::Sample(const KestrixInstruction& in, Registers arguments) {
    Texture& texture = TextureIn(arguments[KESTRIX_ARGUMENT(slot)].u);
    Word layer = arguments[KESTRIX_ARGUMENT(layer)], lod = arguments[KESTRIX_ARGUMENT(lod)];
    uint32_t sample = arguments[KESTRIX_ARGUMENT(sample)].u;
    if (in.op == Op::TextureFetch) {
        Int3 position;
        // Added as unsigned words, so that a negative offset works and an overflow wraps.
        for (int i = 0; i < 3; ++i)
            position[i] =
                arguments[KESTRIX_ARGUMENT(position) + i].u + arguments[KESTRIX_ARGUMENT(offset) + i].u;
        // A layer other than 0 takes the place of the third coordinate.
        if (layer.i != 0) position[2] = layer.i;
        return texture.Fetch(position, lod.u, sample);
    }

    Lookup lookup = {.shape = in.mode & kKestrixTextureCube     ? TextureShape::Cube
                              : in.mode & kKestrixTextureVolume ? TextureShape::Volume
                                                                : TextureShape::Flat,
                     .layer = layer.f,
                     .lod = lod.f};
    Vec3 across, down;
    // One by one: the CPU waits for a vector that goes on right after it was put together.
    for (uint32_t i = 0; i < 3; ++i) {
        lookup.position[i] = arguments[KESTRIX_ARGUMENT(position) + i].f;
        lookup.offset[i] = arguments[KESTRIX_ARGUMENT(offset) + i].i;
        across[i] = arguments[KESTRIX_ARGUMENT(gradients[0]) + i].f;
        down[i] = arguments[KESTRIX_ARGUMENT(gradients[1]) + i].f;
    }
    if (in.mode & kKestrixTextureCompare) lookup.reference = arguments[KESTRIX_ARGUMENT(reference)].f;
    if (in.op == Op::TextureGather) return texture.Gather(lookup, sample);
    // The level from the gradients is added to the one in the arguments, which thus acts as a
    // bias: 2.0 and -0.5 give 1.5.
    if (in.op == Op::SampleInQuad || in.mode & kKestrixTextureGradients)
        lookup.lod += texture.LevelOfDetail(lookup, across, down);
    return texture.Sample(lookup);
}

void Shader::ExecuteOther(Invocation& invocation, const KestrixInstruction& in) {
    const Registers r = invocation.registers, d = r + in.d, a = r + in.a, b = r + in.b, c = r + in.c;
    switch (in.op) {
        case Op::Immediate:
            d->u = in.immediate;
            break;
        case Op::Index:
            // The index is limited by `c`, and the sum stops at the largest word instead of
            // wrapping. With a = 16, b = 9, c = 3 and a stride of 32, the result is 16 + 3 * 32 =
            // 112.
            d->u = std::min<uint64_t>(a->u + uint64_t(std::min(b->u, c->u)) * in.immediate, UINT32_MAX);
            break;
        case Op::LoadConstant: {
            const auto& constants = machine.State(stage).constants;
            if (uint64_t(in.immediate) + in.count > constants.size()) {
                throw Fault("%s: there's no constant %u", NameOf(stage), in.immediate);
            }
            for (uint32_t i = 0; i < in.count; ++i) d[i].u = constants[in.immediate + i];
            break;
        }
        case Op::Load:
            if (KestrixSpace(in.mode) == KestrixSpace::InputVertex) {
                for (uint32_t i = 0; i < in.count; ++i) {
                    const Word* word = host.Input(a->u, b->u + in.immediate + i * kWordBytes);
                    d[i].u = word ? word->u : 0;
                }
                break;
            }
            // Each word is checked by itself. Four words from offset 8 of a 16-byte block give two
            // words of the block and two zeros.
            for (uint32_t i = 0; i < in.count; ++i) {
                const uint8_t* word = Address(invocation, in, Access::Read, i);
                d[i].u = word ? Get<uint32_t>(word) : 0;
            }
            break;
        case Op::Store:
            // Helpers exist for the derivatives of their neighbours, so nothing they store may be
            // seen.
            for (uint32_t i = 0; i < in.count && !invocation.helper; ++i) {
                if (uint8_t* word = Address(invocation, in, Access::Write, i, &c[i])) Put(word, c[i]);
            }
            break;
        case Op::Atomic: {
            // A helper still gets the old value, but leaves the memory as it is and counts as a
            // reader. `count` holds the kind of operation here.
            uint8_t* word = Address(invocation, in, invocation.helper ? Access::Read : Access::Update);
            d->u = word ? Get<uint32_t>(word) : 0;
            if (word && !invocation.helper) Put(word, Update(KestrixAtomic(in.count), *d, c));
            break;
        }
        case Op::Pack:
            d->u = Get<uint32_t>(CodecOf(in.mode).Encode(Get<Texel>(a)).data());
            break;
        case Op::Unpack: {
            Texel texel = CodecOf(in.mode).Decode(Get<PixelBytes>(a));
            for (uint32_t i = 0; i < std::min(in.count, 4u); ++i) d[i].u = texel.u[i];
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
        case Op::Layer:
            d->u = host.Layer();
            break;
        case Op::PrimitiveId:
            d->u = host.PrimitiveId();
            break;
        case Op::EmitVertex:
            host.EmitVertex(invocation);
            break;
        case Op::EndPrimitive:
            host.EndPrimitive();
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
            // The position wraps at the size of the texture: with a width of 256, x = 300 reads
            // column 44. In the same way a texture with one sample gives sample 0 to all.
            Int3 size = texture.Size(0);
            Put(d, texture.Fetch({invocation.x % size[0], invocation.y % size[1], 0}, 0,
                                 invocation.sample % texture.Samples()));
            break;
        }
        case Op::BlendAdvanced:
            // The mode comes as a mask, and its lowest bit set is the number: 0x10 means 4.
            Put(d, BlendAdvanced(std::countr_zero(c->u), Get<Texel>(a), Get<Texel>(b)));
            break;
        default:
            throw Fault("%s: instruction %u can't be executed", NameOf(stage), uint32_t(in.op));
    }
}

// A difference is taken within the invocation's own row or column, or in the other one if a neighbour has
// gone another way.
void Shader::ExecuteInQuads(std::span<Invocation> quads, uint32_t at) {
    // Quads are four invocations in a row. Bit 0 of the position tells right from left and bit 1
    // lower from upper, which is why the steps below are 1 and 2.
    if (quads.size() % 4 != 0) throw Fault("%s: a derivative outside a quad", NameOf(stage));
    const KestrixInstruction& in = main[at];
    auto present = [&](uint32_t lane) { return quads[lane].waitsAt == at; };
    auto difference = [&](uint32_t lane, uint32_t step, uint32_t reg) {
        // For lane 2 and a step of 1, the first try is lanes 2 and 3. If one of them isn't here, 0
        // and 1 of the other row are taken, and if that fails too the difference is 0.
        for (uint32_t first : {lane & ~step, (lane ^ 3) & ~step}) {
            if (present(first) && present(first + step)) {
                return quads[first + step].registers[reg].f - quads[first].registers[reg].f;
            }
        }
        return 0.0f;
    };

    for (uint32_t lane = 0; lane < quads.size(); ++lane) {
        if (!present(lane)) continue;
        const Registers r = quads[lane].registers;
        if (in.op == Op::SampleInQuad) {
            for (uint32_t i = 0; i < 3; ++i) {
                // The gradients go into the lane's own arguments, where Sample() looks for them.
                // The positions, which the other lanes still need, aren't touched by that.
                r[in.a + KESTRIX_ARGUMENT(gradients[0]) + i].f =
                    difference(lane, 1, in.a + KESTRIX_ARGUMENT(position) + i);
                r[in.a + KESTRIX_ARGUMENT(gradients[1]) + i].f =
                    difference(lane, 2, in.a + KESTRIX_ARGUMENT(position) + i);
            }
            Put(r + in.d, Sample(in, r + in.a));
            continue;
        }
        for (uint32_t i = 0; i < in.count; ++i) {
            // Both differences are needed even though one is kept, since the rotation is undone on
            // the pair.
            float across = difference(lane, 1, in.a + i), down = difference(lane, 2, in.a + i);
            Unturn(Bits(machine.Read(reg::kFsRotation), 0, 2), across, down);
            r[in.d + i].f = in.op == Op::DerivativeX ? across : down;
        }
    }
}

}  // namespace gpu
