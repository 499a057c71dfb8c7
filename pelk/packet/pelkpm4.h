#pragma once

#include <array>
#include <bit>

#include "pelk/packet/pelkregisters.h"
#include "ulx/util/ulxtypes.h"

// The language of the GPU's command processor: streams of 32-bit words, each packet a header that
// tells its length and then its payload. This file has the headers, opcodes and shared bit fields;
// Pm4Writer puts packets together.

inline constexpr auto kPm4ByteParities = [] {
    std::array<u8, 256> parities = {};
    for (u32 byte = 0; byte < parities.size(); ++byte) parities[byte] = ~std::popcount(byte) & 1;
    return parities;
}();
// 1 when `value` has an even number of set bits: a field and its parity bit are odd together.
constexpr u32 Pm4Parity(u32 value) {
    value ^= value >> 16;
    return kPm4ByteParities[u8(value ^ value >> 8)];
}

// A bit field of a register or a packet word:
//
//     constexpr Pm4Field kWidth{.shift = 0, .bits = 15}, kHeight{.shift = 16, .bits = 15};
//     u32 size = kWidth(640) | kHeight(480);
struct Pm4Field {
    u32 shift;
    u32 bits = 1;

    constexpr u32 Mask() const { return u32((u64(1) << bits) - 1) << shift; }
    // A number, truth value or enumerator in the field's place; bits that don't fit are dropped.
    template <class T>
    constexpr u32 operator()(T value) const {
        return u32(value) << shift & Mask();
    }
    constexpr u32 Get(u32 word) const { return (word & Mask()) >> shift; }
    template <class T>
    constexpr void Set(u32& word, T value) const {
        word = (word & ~Mask()) | (*this)(value);
    }
};

constexpr u32 kPm4RegsType = 4;
constexpr u32 kPm4PacketType = 7;
constexpr u32 kPm4MaxRegs = 127;
constexpr u32 kPm4MaxPayload = 0x7FFF;

// (name, code). What follows the header, and count, the number of words of it:
#define PELK_PM4_OP_LIST(X)                                                                        \
    X(Nop, 0x10)                   /* words that the GPU skips */                                  \
    X(WaitMemWrites, 0x12)         /* - */                                                         \
    X(WaitForMe, 0x13)             /* - ; the prefetch parser waits for the micro engine */        \
    X(SkipIb2EnableGlobal, 0x1D)   /* 0 or 1 */                                                    \
    X(RegReadModifyWrite, 0x21)    /* register | flags, mask, operand */                           \
    X(SkipIb2EnableLocal, 0x23)    /* 0 or 1 */                                                    \
    X(WaitForIdle, 0x26)           /* - */                                                         \
    X(DrawIndirect, 0x28)          /* initiator, arguments' address */                             \
    X(DrawIndexedIndirect, 0x29)   /* initiator, index address, index limit, arguments' address */ \
    X(Blit2d, 0x2C)                /* mode, then 4 words a rectangle: source and destination */    \
    X(SetBinData, 0x2F)            /* 5 words */                                                   \
    X(LoadState, 0x30)             /* destination | block | count, type or address, 0, data */     \
    X(Dispatch, 0x33)              /* 0, work groups x, y, z */                                    \
    X(SetSubdrawSize, 0x35)        /* 1 word */                                                    \
    X(Draw, 0x38)                  /* initiator, instances, count; indexed also 4 more */          \
    X(TestBinVisible, 0x39)        /* register | bit << 20 */                                      \
    X(WaitMem, 0x3C)               /* compare, address, reference, mask, poll interval */          \
    X(MemWrite, 0x3D)              /* address, words to store */                                   \
    X(RegToMem, 0x3E)              /* register | flags, address */                                 \
    X(IndirectBuffer, 0x3F)        /* address, size in words */                                    \
    X(DispatchIndirect, 0x41)      /* 0, arguments' address, local size */                         \
    X(MemToReg, 0x42)              /* register | flags, address */                                 \
    X(SetDrawState, 0x43)          /* 3 words a group */                                           \
    X(CondExec, 0x44)              /* two addresses, reference, number of words that follow */     \
    X(CondWrite, 0x45)             /* compare, address, reference, mask, address, value */         \
    X(EventWrite, 0x46)            /* event; or event, address, value */                           \
    X(CondExecVisible, 0x47)       /* flags, number of words that follow */                        \
    X(GlobalCounters, 0x50)        /* Pm4CounterCommand, its data */                               \
    X(SetStreamOutState, 0x5C)     /* transform-feedback state */                                  \
    X(SetVisibilityOverride, 0x64) /* 0 or 1 */                                                    \
    X(PreemptEnableLocal, 0x6A)    /* 0 or 1 */                                                    \
    X(ContextSwitchYield, 0x6B)    /* preemption record, 16, flags, postamble, words to run */     \
    X(SetRenderMode, 0x6C)         /* mode code; codes 1 to 3 also preemption information */       \
    X(ComputeCheckpoint, 0x6E)     /* preemption record, 24, flags, postamble, words to run */     \
    X(RegToMemAtRegOffset, 0x72)   /* register, base address, register with the byte offset */     \
    X(MemToMem, 0x73)              /* flags, destination address, 2 or 3 source addresses */       \
    X(RegToMemAtMemOffset, 0x74)   /* register | flags, base address, address of the byte offset */

enum class Pm4Op : u32 {
#define PELK_PM4_OP(name, code) name = code,
    PELK_PM4_OP_LIST(PELK_PM4_OP)
#undef PELK_PM4_OP
};

// Header of an opcode packet with `count` payload words.
constexpr u32 Pm4Packet(Pm4Op op, u32 count) {
    return kPm4PacketType << 28 | Pm4Parity(u32(op)) << 23 | u32(op) << 16 | Pm4Parity(u16(count)) << 15 |
           count;
}

// Header of a write of `count` (at most kPm4MaxRegs) values into consecutive registers.
constexpr u32 Pm4WriteRegs(u32 reg, u32 count) {
    return kPm4RegsType << 28 | Pm4Parity(reg) << 27 | reg << 8 | Pm4Parity(u8(count)) << 7 | count;
}

// Stops the processor: a header with a false parity bit. For trying out the recovery from hangs only.
constexpr u32 kPm4Hang = 0x70AA8000;

static_assert(Pm4Packet(Pm4Op::WaitForIdle, 0) == 0x70268000 && Pm4Packet(Pm4Op::Draw, 3) == 0x70388003);
static_assert(Pm4WriteRegs(0xE408, 1) == 0x40E40801 && Pm4WriteRegs(0xE409, 1) == 0x48E40901);

// Events. Written with an address, the GPU stores the packet's value there once the event is done.
enum class Pm4Event : u32 {
    CacheFlush = 4,
    StreamOutCounters = 9,  // stores its counters at the address in the registers
    StreamOutSize0 = 17,    // 17 to 20: stores how far the stream-out buffer is filled
    SampleCount = 21,       // stores the sample count at the address in the registers
    Timestamp = 22,
    DepthCacheInvalidate = 24,
    ColorCacheInvalidate = 25,
    DepthCacheFlush = 28,
    ColorCacheFlush = 29,
    Resolve = 30,  // starts the resolve engine: a clear, a load or a store
    LrzClear = 37,
    LrzFlush = 38,
    VisibilityPassBegin = 44,
    VisibilityPassEnd = 45,
    Dummy = 63,
};
constexpr u32 kPm4EventWriteTicks = 1u << 30;  // stores the tick counter in place of the value

// Last word of Pm4Op::WaitMem.
constexpr u32 kPm4PollInterval = 16;

// First word of a compare of a memory word: WaitMem, CondWrite.
enum class Pm4Compare : u32 { Equal = 3, NotEqual = 4, GreaterOrEqual = 5 };
constexpr u32 kPm4CompareMemory = 0x10;
constexpr u32 kPm4CondWriteMemory = 0x100;

// First word of Pm4Op::GlobalCounters.
enum class Pm4CounterCommand : u32 {
    PerfCounterBase = 0,      // address of the block that performance counters are dumped to
    ContinuePerf = 1,         // one counter register each
    DumpPerf = 2,             // counter register: freeze it and dump its value
    StatisticsBase = 16,      // address of the block that pipeline statistics are dumped to
    ContinueStatistics = 17,  // mask of statistics blocks
    DumpStatistics = 18,      // mask of statistics blocks: freeze and dump
};
constexpr u32 kPm4StatisticsGeometry = 1u << 0;
constexpr u32 kPm4StatisticsShader = 1u << 1;
constexpr u32 kPm4StatisticsRenderBackend = 1u << 2;

// Register word of RegToMem, MemToReg and their relatives.
constexpr u32 kPm4RegMask = 0x3FFFF;
constexpr u32 kPm4RegToMemCountShift = 18;
constexpr u32 kPm4MemToRegCountShift = 19;
constexpr u32 kPm4RegToMem64 = 1u << 30;    // a pair of registers is one value
constexpr u32 kPm4RegToMemAdd = 1u << 31;   // adds to the memory word
constexpr u32 kPm4RegModifyAdd = 1u << 29;  // RegReadModifyWrite adds the operand

// First word of Pm4Op::MemToMem: destination = first + second - third.
constexpr u32 kPm4MemToMemSubtractThird = 1u << 2;
constexpr u32 kPm4MemToMem64 = 1u << 29;
// The packet first waits for the earlier writes of the command processor, and for those of events.
constexpr u32 kPm4MemToMemWaitForWrites = 1u << 30;
constexpr u32 kPm4MemToMemWaitForEvents = 1u << 31;

// Draw state that is replayed from memory, one group per topic.
enum class PelkSetDrawStateGroupId : u32 {
    GfxProgram,
    DepthStencil,
    VertexFetch,
    VertexShader,
    FragmentShader,
    GeometryShader,
    TessControlShader,
    TessEvaluationShader,
    Multisample,
    ShaderControl,
    Viewport,
    FragmentOutputs,
    PrivateMemory,
    RenderTargets,
    DepthStencilBuffer,
    Blend,
    UniformBuffers,
    Constants,
    VertexOffsets,
    Count,
};
constexpr PelkSetDrawStateGroupId kPelkNoGroup = PelkSetDrawStateGroupId::Count;  // for state that has none

// First word of an entry of Pm4Op::SetDrawState: size in words, these flags, the group id.
constexpr u32 kPm4DrawStateSizeMask = 0xFFFF;
constexpr u32 kPm4DrawStateDisable = 1u << 17;
constexpr u32 kPm4DrawStateDisableAll = 1u << 18;
constexpr u32 kPm4DrawStateChained = 1u << 19;  // the entry stands for a recorded second-level buffer
constexpr u32 kPm4DrawStateGroupShift = 24;

// GPU addresses have 49 bits; registers take the high word with the rest cleared.
constexpr u32 kPelkAddressHighMask = 0x1FFFF;
