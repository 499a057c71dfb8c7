/*
 * Runs submitted command buffers word by word on the calling thread. Run resets the state of a
 * submission and gives each buffer to RunBuffer, which checks headers, writes registers and passes
 * packets to Execute; that may call RunBuffer again for called buffers and draw state. Draws,
 * blits and dispatches reach the engine through RunEngine. A Fault thrown at any depth ends the
 * submission and becomes a problem in Run, with the places that led to it.
 */
#include "platform/pvn/pvnprocessor.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

#include "platform/floatenvironment.h"
#include "platform/pvn/pvngpu.h"
#include "platform/pvn/pvnproblems.h"

namespace pvn {
namespace {

// A submitted buffer, one called from it, draw state, one called there.
constexpr std::size_t kMaxNesting = 4;

// Flags of a description of how to give way.
constexpr uint32_t kPostamble = 2, kScopeSaveArea = 4;

// How many payload words a packet can have: from `least` to `most` in steps.
struct Length {
    Pm4Op op;
    uint32_t least;
    uint32_t most;
    uint32_t step;
};
// An opcode without a row here is a fault. Draw takes 3 or 7 words, EventWrite 1 or 4, MemToMem 5,
// 7 or 9. Code further on reads payload words without checking their number, so a row must not
// allow fewer than are read.
constexpr Length kLengths[] = {
    {Pm4Op::Nop, 0, kPm4MaxPayload, 1},
    {Pm4Op::WaitMemWrites, 0, 0, 1},
    {Pm4Op::WaitForMe, 0, 0, 1},
    {Pm4Op::SkipIb2EnableGlobal, 1, 1, 1},
    {Pm4Op::RegReadModifyWrite, 3, 3, 1},
    {Pm4Op::SkipIb2EnableLocal, 1, 1, 1},
    {Pm4Op::WaitForIdle, 0, 0, 1},
    {Pm4Op::DrawIndirect, 3, 3, 1},
    {Pm4Op::DrawIndexedIndirect, 6, 6, 1},
    {Pm4Op::Blit2d, 5, kPm4MaxPayload, 4},
    {Pm4Op::SetBinData, 5, 5, 1},
    {Pm4Op::LoadState, 3, kPm4MaxPayload, 1},
    {Pm4Op::Dispatch, 4, 4, 1},
    {Pm4Op::SetSubdrawSize, 1, 1, 1},
    {Pm4Op::Draw, 3, 7, 4},
    {Pm4Op::TestBinVisible, 1, 1, 1},
    {Pm4Op::WaitMem, 6, 6, 1},
    {Pm4Op::MemWrite, 2, kPm4MaxPayload, 1},
    {Pm4Op::RegToMem, 3, 3, 1},
    {Pm4Op::IndirectBuffer, 3, 3, 1},
    {Pm4Op::DispatchIndirect, 4, 4, 1},
    {Pm4Op::MemToReg, 3, 3, 1},
    {Pm4Op::SetDrawState, 0, kPm4MaxPayload, 3},
    {Pm4Op::CondExec, 6, 6, 1},
    {Pm4Op::CondWrite, 8, 8, 1},
    {Pm4Op::EventWrite, 1, 4, 3},
    {Pm4Op::CondExecVisible, 2, 2, 1},
    {Pm4Op::GlobalCounters, 2, kPm4MaxPayload, 1},
    {Pm4Op::SetStreamOutState, 2, kPm4MaxPayload, 2},
    {Pm4Op::SetVisibilityOverride, 1, 1, 1},
    {Pm4Op::PreemptEnableLocal, 1, 1, 1},
    {Pm4Op::ContextSwitchYield, 4, kPm4MaxPayload, 1},
    {Pm4Op::SetRenderMode, 1, 11, 1},
    {Pm4Op::ComputeCheckpoint, 4, kPm4MaxPayload, 1},
    {Pm4Op::RegToMemAtRegOffset, 4, 4, 1},
    {Pm4Op::MemToMem, 5, 9, 2},
    {Pm4Op::RegToMemAtMemOffset, 5, 5, 1},
};

// The list macro turns into one case for each opcode. A value outside the list gives an empty
// name.
const char* NameOf(Pm4Op op) {
    switch (op) {
#define PELK_PM4_OP(name, code) \
    case Pm4Op::name:           \
        return #name;
        PELK_PM4_OP_LIST(PELK_PM4_OP)
#undef PELK_PM4_OP
    }
    return "";
}

// The caller builds meant from the fields it has just decoded, so a difference lies in the parity
// or in bits that decoding ignores.
void CheckParity(uint32_t header, uint32_t meant) {
    if (header != meant) throw Fault("0x%08x: false parity, 0x%08x is meant", header, meant);
}

// The opcode and count of a header, or a fault.
Pm4Op CheckPacket(uint32_t header) {
    Pm4Op op = Pm4Op(header >> 16 & 0x7F);
    uint32_t count = header & kPm4MaxPayload;
    const Length* length = std::ranges::find(kLengths, op, &Length::op);
    if (length == std::end(kLengths)) throw Fault("0x%08x: no such opcode", header);
    CheckParity(header, Pm4Packet(op, count));
    // The lower bound is tested first, since the subtraction would wrap below it. For EventWrite,
    // 4 words pass as (4 - 1) % 3 is 0, while 2 words leave 1 and fail.
    if (count < length->least || count > length->most || (count - length->least) % length->step != 0) {
        throw Fault("0x%08x: opcode 0x%x with %u payload words", header, uint32_t(op), count);
    }
    return op;
}

// Returns the first register; the values go to it and the ones that follow.
uint32_t CheckRegisterWrite(uint32_t header) {
    uint32_t reg = header >> 8 & 0x7FFFF;
    uint32_t count = header & kPm4MaxRegs;
    CheckParity(header, Pm4WriteRegs(reg, count));
    if (count == 0) throw Fault("0x%08x: no values for register 0x%x", header, reg);
    return reg;
}

}  // namespace

// The lambda looks the Gpu up at each call. It must not run during construction: this object is a
// member of the Gpu, which TheGpu is still creating then.
Processor::Processor() : machine([](uint64_t address) { return TheGpu().memory.From(address); }) {}

void Processor::Reset() {
    *this = Processor();
}

void Processor::Run(const Submission& submission) {
    const FloatEnvironment environment;
    if (logging) {
        log.submissions.push_back({submission.context->id, submission.timestamp, submission.flags});
    }
    pvn_profile profile = submission.profile;
    profile.startedTicks = Ticks();
    // A fault leaves places and conditionalWords as they were when it was thrown, so they are
    // cleared here and not at the end. Draw state groups aren't cleared at this point.
    places.clear();
    conditionalWords = 0;
    visibility = {};
    subdrawSize = 0;
    machine.BeginSubmission();
    try {
        for (const pvn_ibdesc& buffer : submission.buffers) {
            // Profiling buffers hold no commands, they receive the times below. A marker
            // submission runs none of its buffers.
            if (buffer.flags != kPvnIbProfiling && !(submission.flags & kPvnIssueMarker)) {
                RunBuffer(buffer.gpuaddr, buffer.sizedwords);
            }
        }
        machine.hazards.EndSubmission();
        profile.doneTicks = Ticks();
        // Written once all buffers have run, so that doneTicks is known. After a fault the profile
        // stays unwritten.
        for (const pvn_ibdesc& buffer : submission.buffers) {
            if (buffer.flags != kPvnIbProfiling || !(submission.flags & kPvnIssueProfile)) continue;
            std::memcpy(Memory(buffer.gpuaddr, sizeof profile / 4), &profile, sizeof profile);
        }
    } catch (const Fault& fault) {
        // RunBuffer takes its place off only when it ends normally, so the whole nesting is still
        // there, outermost buffer first.
        std::string where;
        for (const Place& place : places) {
            char text[64];
            std::snprintf(text, sizeof text, " > word %u of 0x%llx", place.word, Number(place.buffer));
            where += text;
        }
        Problem("context %u, timestamp %u%s (behind 0x%08x): %s", submission.context->id,
                submission.timestamp, where.c_str(), places.empty() ? 0 : places.back().previousHeader,
                fault.text);
    }
    // Faults in the order of accesses don't stop a submission. They are reported here whether or
    // not it ran to its end.
    for (const std::string& fault : machine.hazards.TakeFaults())
        Problem("context %u, timestamp %u: %s", submission.context->id, submission.timestamp, fault.c_str());
}

// The buffer must lie whole in one allocation. Each round of the loop takes a header and its
// payload, then the conditional words that may follow.
void Processor::RunBuffer(uint64_t address, uint32_t size) {
    const uint32_t* words = Memory(address, size);
    machine.hazards.NotePrefetch(address, uint64_t(size) * 4);
    if (places.size() == kMaxNesting) throw Fault("buffers are nested too deeply");
    places.push_back({.buffer = address});
    for (uint32_t at = 0; at < size;) {
        uint32_t header = words[at];
        // The braces are evaluated from left to right: word gets the index of the header, at moves
        // on to the payload, and the old header is read before it's replaced.
        places.back() = {address, at++, header, places.back().header};
        bool isPacket = header >> 28 == kPm4PacketType && (header >> 24 & 15) == 0;
        if (!isPacket && header >> 28 != kPm4RegsType) throw Fault("0x%08x is no header", header);
        uint32_t count = header & (isPacket ? kPm4MaxPayload : kPm4MaxRegs);
        uint32_t reg = isPacket ? 0 : CheckRegisterWrite(header);
        Pm4Op op = isPacket ? CheckPacket(header) : Pm4Op::Nop;
        // Compared with what is left, because at + count could wrap.
        if (count > size - at) throw Fault("0x%08x: the buffer ends after %u words", header, size - at);

        TheGpu().counters.words += 1 + count;
        if (isPacket) {
            Execute(op, {words + at, count});
        } else {
            for (uint32_t i = 0; i < count; ++i) WriteRegister(reg + i, words[at + i]);
        }
        at += count;

        // Set by the packet that has just run, and cleared so that it holds for this one alone.
        // With 6 words and a false condition, at moves 6 further; with a true one they run as
        // usual. The stretch must end within this buffer in both cases.
        uint32_t conditional = std::exchange(conditionalWords, 0);
        if (conditional > size - at) {
            throw Fault("%u conditional words, the buffer ends after %u", conditional, size - at);
        }
        if (!condition) at += conditional;
    }
    places.pop_back();
}

// Never returns null: an address that isn't a multiple of 4, such as 0x1002, or a range not whole
// in one allocation is a fault. Mappings and GPU addresses both start on pages, so the pointer is
// aligned too.
uint32_t* Processor::Memory(uint64_t address, uint64_t words) {
    uint8_t* cpu = address % 4 == 0 ? TheGpu().memory.At(address, words * 4) : nullptr;
    if (!cpu) throw Fault("no memory of %llu words at 0x%llx", Number(words), Number(address));
    return reinterpret_cast<uint32_t*>(cpu);
}

void Processor::WriteRegister(uint32_t reg, uint32_t value) {
    if (reg >= gpu::reg::kCount) throw Fault("there's no register 0x%x", reg);
    machine.Write(reg, value);
    // This register sets the invalidation off, after its value is stored, so the machine already
    // has what was written to the ones before it.
    if (reg == gpu::reg::kCacheInvalidate + 4) machine.InvalidateCache();
    if (logging) log.writes.push_back({reg, value});
}

uint32_t Processor::ReadRegister(uint32_t reg) const {
    if (reg >= gpu::reg::kCount) throw Fault("there's no register 0x%x", reg);
    uint32_t value = machine.Read(reg);
    // The counters get a pointer to the value and so may replace what the machine has stored.
    TheGpu().counters.Read(reg, &value);
    return value;
}

void Processor::SetDrawState(std::span<const uint32_t> payload) {
    // kLengths lets only multiples of three words through, so subspan stays within the payload. A
    // triple that disables all groups may be followed by others that set some again.
    for (; !payload.empty(); payload = payload.subspan(3)) {
        if (payload[0] & kPm4DrawStateDisableAll) {
            groups = {};
            continue;
        }
        uint32_t size = payload[0] & kPm4DrawStateSizeMask;
        // Size 0 and the disable flag must come together; either one alone is a fault.
        if ((size == 0) != bool(payload[0] & kPm4DrawStateDisable)) {
            throw Fault("draw state 0x%08x: size and flag contradict", payload[0]);
        }
        // The buffer doesn't run yet. RunDrawState does that before the next draw or dispatch, so
        // of two settings of a group without one between them, only the later runs.
        groups[payload[0] >> kPm4DrawStateGroupShift & 31] = {Address(payload, 1), size, size != 0};
    }
}

void Processor::RunDrawState() {
    for (DrawStateGroup& group : groups) {
        // The mark is cleared before the buffer runs, so a draw inside it doesn't start the same
        // group again, and later draws don't repeat it.
        if (std::exchange(group.pending, false)) RunBuffer(group.address, group.size);
    }
}

// Index and argument memory has to be there. The last index may lie partly behind the memory's end.
void Processor::Draw(Pm4Op op, std::span<const uint32_t> payload) {
    gpu::DrawCall call = {.initiator = payload[0], .subdrawSize = subdrawSize};
    if (op == Pm4Op::Draw) {
        call.instances = payload[1];
        call.count = payload[2];
        call.baseVertex = ReadRegister(gpu::reg::kIndexOffset);
        call.baseInstance = ReadRegister(gpu::reg::kInstanceOffset);
        // The long form draws with indices. The short one leaves the index fields as they are, and
        // with indexLimit 0 the memory check below is skipped.
        if (payload.size() == 7) {
            call.first = payload[3];
            call.indexAddress = Address(payload, 4);
            call.indexLimit = payload[6];
        }
    } else {
        bool indexed = op == Pm4Op::DrawIndexedIndirect;
        constexpr uint32_t kArguments = 4, kIndexedArguments = 5;
        const uint32_t* arguments =
            Read(Address(payload, indexed ? 4 : 1), indexed ? kIndexedArguments : kArguments);
        call.count = arguments[0];
        call.instances = arguments[1];
        // Indexed arguments have the first index in word 2, which moves the base vertex to word 3.
        call.baseVertex = arguments[indexed ? 3 : 2];
        if (indexed) {
            // The shader adds any other base itself, from a constant; this one the CPU never sees.
            call.vertexIdBase = call.baseVertex;
            call.first = arguments[2];
            call.indexAddress = Address(payload, 1);
            call.indexLimit = payload[3];
        }
    }
    // Bits 10 and 11 give the size of an index: 0 is 1 byte, 1 is 2, 2 is 4. For 6 indices of 2
    // bytes, 5 * 2 + 1 = 11 bytes must exist, up to the first byte of the last index.
    uint64_t indexSize = 1u << (payload[0] >> 10 & 3);
    if (call.indexLimit != 0 &&
        !TheGpu().memory.At(call.indexAddress, (call.indexLimit - 1) * indexSize + 1)) {
        throw Fault("no memory of %u indices at 0x%llx", call.indexLimit, Number(call.indexAddress));
    }
    // A visibility pass only notes the draw. Otherwise it reaches the engine if it's visible in
    // the current bin.
    if (visibility.inPass) return NoteVisibility(call);
    if (IsVisibleInBin(call)) RunEngine([&] { gpu::Draw(machine, call); });
}

// Without pixel work the packets are still checked, they just draw nothing. NotExecuted is caught
// here, so the submission goes on; a Fault passes through to Run.
void Processor::RunEngine(const std::function<void()>& work) {
    if (!TheGpu().pixelWork) return;
    try {
        work();
    } catch (const gpu::NotExecuted& left) {
        machine.LeaveOut(left.what);
    }
    for (const char* what : machine.TakeLeftOut()) {
        NoteNotExecuted(what);
        if (logging) log.notExecuted.push_back(what);
    }
}

// For faults in the order of accesses. Most packets touch no memory by themselves.
void Processor::NoteWork(Pm4Op op) {
    switch (op) {
        case Pm4Op::Draw:
        case Pm4Op::DrawIndirect:
        case Pm4Op::DrawIndexedIndirect:
            return machine.hazards.Begin(visibility.inPass          ? "visibility draw"
                                         : machine.HasBlitProgram() ? "blit draw"
                                                                    : "draw");
        // Packets that call buffers begin no work themselves, as the packets inside do so on their
        // own.
        case Pm4Op::Nop:
        case Pm4Op::LoadState:
        case Pm4Op::SetDrawState:
        case Pm4Op::IndirectBuffer:
        case Pm4Op::PreemptEnableLocal:
        case Pm4Op::EventWrite:  // has names of its own
            return;
        default:
            return machine.hazards.Begin(NameOf(op));
    }
}

void Processor::Execute(Pm4Op op, std::span<const uint32_t> payload) {
    bool draws = op == Pm4Op::Draw || op == Pm4Op::DrawIndirect || op == Pm4Op::DrawIndexedIndirect;
    // Has to come before the log entry and the draw: these buffers may set registers that the draw
    // uses, and their packets belong in front of it in the log.
    if (draws || op == Pm4Op::Dispatch || op == Pm4Op::DispatchIndirect) RunDrawState();
    // The last two fields are the index of the submission and the number of register writes so
    // far. With registersAtStart they give the registers as they were at this packet.
    if (logging) {
        log.packets.push_back(
            {op, {payload.begin(), payload.end()}, log.submissions.size() - 1, log.writes.size()});
    }
    NoteWork(op);
    if (draws) return Draw(op, payload);

    switch (op) {
        case Pm4Op::IndirectBuffer:
            RunBuffer(Address(payload, 0), payload[2]);
            break;
        case Pm4Op::SetDrawState:
            SetDrawState(payload);
            break;
        case Pm4Op::LoadState:
            machine.LoadState(payload);
            break;
        case Pm4Op::Blit2d:
            RunEngine([&] { gpu::Blit2d(machine, payload); });
            break;
        case Pm4Op::Dispatch:
        case Pm4Op::DispatchIndirect: {
            // A direct dispatch has its three group counts in the packet, an indirect one in
            // memory.
            const uint32_t* groups = op == Pm4Op::Dispatch ? &payload[1] : Read(Address(payload, 1), 3);
            RunEngine([&] { gpu::Dispatch(machine, {groups[0], groups[1], groups[2]}); });
            break;
        }
        case Pm4Op::WaitForIdle:
            machine.hazards.WaitForIdle();
            break;
        case Pm4Op::WaitMemWrites:
            machine.hazards.WaitForWrites();
            break;
        case Pm4Op::WaitForMe:
            machine.hazards.HoldPrefetch();
            break;
        case Pm4Op::SetBinData:
            SetBinData(payload);
            break;
        case Pm4Op::SetSubdrawSize:
            subdrawSize = payload[0];
            break;
        case Pm4Op::SetVisibilityOverride:
            visibility.overridden = payload[0];
            break;
        case Pm4Op::SetStreamOutState:
            for (; !payload.empty(); payload = payload.subspan(2)) WriteRegister(payload[0], payload[1]);
            break;
        case Pm4Op::ContextSwitchYield:
        case Pm4Op::ComputeCheckpoint:
            GiveWay(payload);
            break;
        case Pm4Op::SetRenderMode:
            if (payload.size() > 1) CheckPreemption(payload.subspan(1));
            break;
        case Pm4Op::TestBinVisible:
            // The low bits name a register, bits 20 to 24 a bit in it. If they hold 3 and the
            // register reads 8, the bin is visible.
            binVisible = ReadRegister(payload[0] & kPm4RegMask) >> (payload[0] >> 20 & 31) & 1;
            break;
        case Pm4Op::CondExecVisible:
            // Nothing is skipped here; RunBuffer does that when this packet returns.
            condition = binVisible;
            conditionalWords = payload[1];
            break;
        case Pm4Op::EventWrite:
            Event(payload);
            break;
        default:
            ExecuteMemory(op, payload);
            break;
    }
}

// A preemption record, what to note there, flags, and what runs when the context gives way. Returns the
// number of these words.
std::size_t Processor::CheckPreemption(std::span<const uint32_t> payload) {
    if (payload.size() < 4) throw Fault("preemption is described by %zu words", payload.size());
    if (Address(payload, 0)) Memory(Address(payload, 0));  // blits have no record
    // Address, value and flags take four words. Each part that the flags name adds three, a size
    // in words and an address, postamble first. With flags 6 that makes 4 + 3 + 3 = 10.
    std::size_t next = 4;
    for (uint32_t part : {kPostamble, kScopeSaveArea}) {
        if (!(payload[3] & part)) continue;
        if (payload.size() < next + 3) throw Fault("preemption flags 0x%x, but no more words", payload[3]);
        Memory(Address(payload, next + 1), payload[next]);
        next += 3;
    }
    return next;
}

// The words behind the description run when the context comes back.
void Processor::GiveWay(std::span<const uint32_t> payload) {
    // Checked even when nothing gives way, so a bad description shows in any run. Without
    // preemption the words behind it don't run.
    std::size_t described = CheckPreemption(payload);
    if (!TheGpu().preempts) return;
    *Memory(Address(payload, 0)) = payload[2];
    // When present, the postamble is the first part, so its size is always word 4 and its address
    // starts at word 5.
    if (payload[3] & kPostamble) RunBuffer(Address(payload, 5), payload[4]);

    // From here on nothing set earlier may be relied on: what the context needs has to be set by
    // the words that run next.
    machine.LoseState();
    groups = {};
    visibility = {};
    perfCounterBlock = statisticsBlock = 0;
    const Place& place = places.back();
    // If the header is word 10 and the description has 7 words, the rest starts at word 18, byte
    // 72 of the buffer. These words run as a nested buffer and use up a level of nesting.
    RunBuffer(place.buffer + (place.word + 1 + described) * sizeof(uint32_t), payload.size() - described);
    // The packet behind this one turns the groups off.
    RunDrawState();
}

void Processor::StartLog() {
    logging = true;
    log = {};
    // Taken before any write is logged, so replaying the writes over this copy gives later states.
    log.registersAtStart = machine.Registers();
}

pvntest::Log Processor::TakeLog() {
    logging = false;
    return std::move(log);
}

}  // namespace pvn
