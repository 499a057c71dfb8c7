/*
 * Runs one GPU query from begin to result, leaving the hardware commands to the Hw functions.
 * IssueBegin takes a memory slot, joins the active list and records the start; IssueEnd records
 * the end and leaves the list. Both note in `issued` the timestamp their commands belong to, and
 * Gather reads the slot once that has retired, then returns it. The state goes from Active to
 * Issued and back to Idle, while the result stays for later reads. A timestamp query needs no
 * begin and takes its slot in IssueEnd.
 */
#include "ulx/object/ulxquery.h"

#include <algorithm>
#include <cstring>

#include "ulx/context/ulxactivequeries.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/draw/ulxdraw.h"
#include "ulx/memory/ulxmempool.h"
#include "ulx/stream/ulxcmdmgr.h"

UlxQueryType UlxQueryTypeOf(GLenum target) {
    switch (target) {
        case GL_ANY_SAMPLES_PASSED:
            return UlxQueryType::AnySamplesPassed;
        case GL_ANY_SAMPLES_PASSED_CONSERVATIVE:
            return UlxQueryType::AnySamplesPassedConservative;
        case GL_TRANSFORM_FEEDBACK_PRIMITIVES_WRITTEN:
            return UlxQueryType::TransformFeedbackPrimitives;
        case GL_PRIMITIVES_GENERATED:
            return UlxQueryType::PrimitivesGenerated;
        case GL_TIME_ELAPSED_EXT:
            return UlxQueryType::TimeElapsed;
        case GL_TIMESTAMP_EXT:
            return UlxQueryType::Timestamp;
        case GL_GPU_DISJOINT_EXT:
            return UlxQueryType::GpuDisjoint;
        default:
            // Count stands for a target that is no query here.
            return UlxQueryType::Count;
    }
}

UlxStatus UlxQueryObject::Create(const UlxQueryCreateData& data, UlxQueryObject** query) {
    *query = nullptr;
    UlxQueryObject* made = data.context->device->hwFactory->HwCreateQueryObject(&data);
    if (!made) return UlxStatus::OutOfMemory;
    return UlxFinishCreate(made->Init(data), made, query, data.context);
}

UlxStatus UlxQueryObject::Init(const UlxQueryCreateData& data) {
    context = data.context;
    type = data.type;
    counterGroup = data.counterGroup;
    counter = data.counter;
    ULX_TRY(HwInit());
    // Both time queries need this counter selected in the kernel; its registers aren't used here.
    if (type != UlxQueryType::TimeElapsed && type != UlxQueryType::Timestamp) return UlxStatus::Ok;
    u32 low = 0, high = 0;
    return SelectKernelCounter(kPvnAlwaysOnGroup, 0, &low, &high);
}

UlxStatus UlxQueryObject::SelectKernelCounter(u32 group, u32 countable, u32* lowRegister, u32* highRegister) {
    const UlxDevice& device = *context->device;
    ULX_TRY(UlxContext::PvnStatusToUlxStatus(device.pvn.perfCounterSelect(
        device.pvnDevice, context->cmdMgr->PvnContext(), 1, &group, &countable, lowRegister, highRegister)));
    // Set after the call has succeeded, so that Destroy deselects just what was selected.
    hasKernelCounter = true;
    kernelGroup = group;
    kernelCountable = countable;
    return UlxStatus::Ok;
}

void UlxQueryObject::Destroy(UlxContext*) {
    if (state == State::Active) {
        // Commands up to now may belong to the query, so the deselect below is tied to the current
        // timestamp rather than to that of the begin.
        issued = context->cmdMgr->CurrentTimestamp();
        context->activeQueries->RemoveFromActiveQueryList(this);
    }
    context->activeQueries->memory.Return(&slot);
    if (hasKernelCounter) {
        // Recorded commands may still read the counter.
        const UlxDevice& device = *context->device;
        device.pvn.perfCounterDeselect(device.pvnDevice, context->cmdMgr->PvnContext(), issued.id, 1,
                                       kernelGroup, kernelCountable);
    }
    delete this;
}

UlxStatus UlxQueryObject::IssueBegin() {
    if (context->settings->disableQueries) return UlxStatus::Ok;
    if (state == State::Active) ULX_TRY(IssueEnd());
    // An older result mustn't show through if this run ends without one: Gather returns Ok for an
    // idle query without filling it.
    std::ranges::fill(result, 0);
    // May flush, so it comes before the query is listed or its commands are recorded.
    ULX_TRY(ComputeGpuVirtAddr());

    // Before the commands too, as it may end a render bucket, which mustn't find the query half begun.
    UlxDraw::SetQueryIssued(context);
    const UlxOpenRecord record(context->cmdMgr);
    // Listed before the commands, so it's taken out again if they fail.
    if (!context->activeQueries->AddToActiveQueryList(this)) return UlxStatus::OutOfMemory;
    issued = context->cmdMgr->CurrentTimestamp();  // a begin that fails has recorded some of its commands
    UlxStatus status;
    {
        // A flush would take along what the bucket has been told, and leave the commands behind.
        const UlxFlushHold hold(context->cmdMgr);
        status = HwIssueBegin(UlxQueryBeginReason::Application);
    }
    if (status != UlxStatus::Ok) {
        context->activeQueries->RemoveFromActiveQueryList(this);
        return status;
    }
    state = State::Active;
    UlxDraw::SetQueryIssued(context);
    return UlxStatus::Ok;
}

UlxStatus UlxQueryObject::IssueEnd() {
    const bool endOnly = type == UlxQueryType::Timestamp;
    if (context->settings->disableQueries || (state != State::Active && !endOnly)) return UlxStatus::Ok;
    // During a flush the end is only recorded again; no new slot is taken.
    if (endOnly && context->cmdMgr->IsFlushing()) {
        state = State::Issued;
        issued = context->cmdMgr->CurrentTimestamp();
        return HwIssueEnd(UlxQueryEndReason::Again);
    }

    UlxDraw::SetQueryIssued(context);
    const UlxOpenRecord record(context->cmdMgr);
    // Other types got their slot at the begin.
    UlxStatus status = endOnly ? ComputeGpuVirtAddr() : UlxStatus::Ok;
    if (status == UlxStatus::Ok) {
        const UlxFlushHold hold(context->cmdMgr);  // a flush would end the query, too
        status = HwIssueEnd(UlxQueryEndReason::Application);
    }
    context->activeQueries->RemoveFromActiveQueryList(this);
    // Idle after a failure, so that Gather doesn't wait for a result that won't come.
    state = status == UlxStatus::Ok ? State::Issued : State::Idle;
    UlxDraw::SetQueryIssued(context);
    // Taken after the end, since the result is complete only when these commands have retired.
    issued = context->cmdMgr->CurrentTimestamp();
    return status;
}

// Ok once the result is valid.
UlxStatus UlxQueryObject::Gather() {
    if (context->settings->disableQueries) {
        std::ranges::fill(result, 0);
        return UlxStatus::Ok;
    }
    // Read before, or never run: the stored result is given again.
    if (state == State::Idle) return UlxStatus::Ok;
    if (state == State::Active) return UlxStatus::InvalidOperation;
    // Failed means not yet; the caller may ask again.
    if (context->cmdMgr->TimestampStatus(issued, false) != UlxTimestampStatus::Retired)
        return UlxStatus::Failed;
    // The slot is read before it goes back. If this fails, the state stays Issued and a later call
    // tries again.
    ULX_TRY(HwGetData());
    context->activeQueries->memory.Return(&slot);
    state = State::Idle;
    return UlxStatus::Ok;
}

// Fetches the result as well; a query that is still active counts as not available.
bool UlxQueryObject::DataAvailable() {
    return Gather() == UlxStatus::Ok;
}

UlxStatus UlxQueryObject::GetData(void* data, u32 size) {
    ULX_ASSERT(size <= sizeof result);
    ULX_TRY(Gather());
    if (data) std::memcpy(data, result, size);
    return UlxStatus::Ok;
}

// Behind this no flush comes before the query's commands are written, so they may have a stream grow beyond
// its limit. Where nothing else is recorded, it would go on growing.
UlxStatus UlxQueryObject::ComputeGpuVirtAddr() {
    if (context->cmdMgr->HasOutgrownStream()) context->cmdMgr->Flush(UlxFlushReason::OutOfSpace);
    return context->activeQueries->memory.Renew(&slot, slotBytes);
}

u64 UlxQueryObject::SlotAddress(u32 offset) const {
    // The start counts dwords, the offset bytes: start 64 and offset 8 lie 264 bytes into the
    // buffer.
    return slot.buffer->desc->GpuAddress(slot.start) + offset;
}

void UlxQueryObject::ReferenceSlot() const {
    // Every render bucket adds to the slot by itself, so it doesn't hold them in their order.
    context->cmdMgr->GfxMemReferenced(slot.buffer->desc->gfxMem,
                                      UlxAccessType::Write | UlxAccessType::Unbucketed);
}

void* UlxQueryObject::CurrentCpuAddr() const {
    return slot.buffer->desc->cpuAddress + slot.start;
}
