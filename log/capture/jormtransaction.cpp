#include "log/capture/jormtransaction.h"

#include "log/capture/jormlogger.h"
#include "ulx/entry/ulxdispatch.h"
#include "ulx/util/ulxosutils.h"

// Asked again each time: a command may lose its context or make another one current.
static UlxDispatch* DispatchOf(const JormTransactionUpdateData& call) {
    return call.dispatch ? call.dispatch : UlxDispatch::Current();
}

void JormIdTraceStream::Write(const UlxLogParameter& parameter) {
    ULX_ASSERT(count < std::size(slots));
    const bool isScalar = parameter.kind == UlxLogParameter::Kind::Scalar;
    slots[count++].bits = isScalar ? parameter.value : reinterpret_cast<uintptr_t>(parameter.data);
}

UlxLogParameterStream* JormTraceTransaction::BeginLog(UlxLogCall call, JormTraceFlag flags) {
    traceFunc = SelectTraceFunc(call, flags);
    stream.Reset();
    return traceFunc ? &stream : nullptr;
}

void JormTraceTransaction::EndLog(UlxLogCall call, u32 threadId) {
    traceFunc({call, stream.Params(), UlxDispatch::Current(), threadId, traceInfo});
}

UlxLogParameterStream* JormTransaction::BeginLog(const JormTransactionUpdateData& call) {
    // The data store reads the parameters back, and an unmapping takes its bytes away before they are
    // written.
    u32 slots;
    const bool forDataStore =
        JormDataStore::IsPreProcessed(call.call) || JormDataStore::IsPostProcessed(call.call, &slots);
    stream.Reset(call.omitMask, !forDataStore);
    return &stream;
}

void JormTransaction::ProcessLog(const JormTransactionUpdateData& call) {
    if (JormDataStore::IsPreProcessed(call.call))
        JormDataStore::PreProcess(call.call, DispatchOf(call), &stream);
}

UlxStatus JormTransaction::EndLog(const JormTransactionUpdateData& call) {
    ULX_TRY(WriteMetadata(call));
    return shared.fileWriter->WriteApiCall(call.call, stream.Size(), stream.Data(), call.isFrameDelim,
                                           call.threadId, stream.Bulk());
}

UlxStatus JormTransaction::WriteMetadata(const JormTransactionUpdateData& call) {
    u32 slotCount = 0;
    if (!JormDataStore::IsPostProcessed(call.call, &slotCount)) return UlxStatus::Ok;
    JormMetadata slots[JormDataStore::kMaxMetadataSlots];
    shared.dataStore->PostProcess(call.call, call.threadId, DispatchOf(call), stream, {slots, slotCount},
                                  shared.idTable, shared.traceInfo);
    for (const JormMetadata& slot : slots) {
        if (!slot.used) continue;
        ULX_TRY(shared.fileWriter->WriteMetadata(slot.kind, slot.subKind, slot.stream.Size(),
                                                 slot.stream.Data(), call.threadId));
    }
    return UlxStatus::Ok;
}

u32 JormTransaction::FileSerial() const {
    return shared.fileWriter->FileSerial();
}

JormTraceWriteTransaction::JormTraceWriteTransaction(JormLogger* logger,
                                                     const JormTransactionCreateData& shared)
    : logger(logger), threadId(UlxOsUtils::GetThreadID()), tracking(shared.traceInfo), file(shared) {}

bool JormTraceWriteTransaction::BeginCall() {
    if (writingSnapshot || !apiCallEnabled.load(std::memory_order_relaxed)) return false;
    if (!logOpen) return true;
    errorGuard.reset();
    fileBeforePause = file.FileSerial();
    // A GL command may wait for a window buffer that another thread must release, or run the application's
    // debug callback. eglDestroyContext keeps the mutex, so that no thread records a new context with its
    // handle first.
    pause = UlxLogIsGlCall(current.call) ? Pause::WithoutMutex : Pause::KeepingMutex;
    if (pause == Pause::WithoutMutex) logger->GetMutex()->Unlock();
    return true;
}

void JormTraceWriteTransaction::EndCall() {
    if (pause == Pause::None || writingSnapshot) return;
    if (pause == Pause::WithoutMutex) logger->GetMutex()->Lock();
    pause = Pause::None;
    // The record belongs to the file for which it was begun.
    if (file.FileSerial() != fileBeforePause) stream.file = nullptr;
    errorGuard.emplace(DispatchOf(current));
}

UlxLogParameterStream* JormTraceWriteTransaction::BeginLog(UlxLogCall call, bool refused) {
    logger->GetMutex()->Lock();
    logOpen = true;
    current = logger->BeginLog(*this, call);
    stream.tracking = current.track && !refused ? tracking.BeginLog(call, current.traceFlags) : nullptr;
    stream.file = current.write ? file.BeginLog(current) : nullptr;
    errorGuard.emplace(DispatchOf(current));
    return &stream;
}

void JormTraceWriteTransaction::ProcessLog() {
    if (stream.file) file.ProcessLog(current);
}

void JormTraceWriteTransaction::EndLog() {
    if (stream.tracking) tracking.EndLog(current.call, current.threadId);
    // The writer remembers a failure, and the logger asks it next.
    if (stream.file) (void)file.EndLog(current);
    errorGuard.reset();
    logOpen = false;
    if (!writingSnapshot) logger->EndLog(*this);
    logger->GetMutex()->Unlock();
}
