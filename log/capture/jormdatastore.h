#pragma once

#include <span>

#include "log/capture/jormbuffer.h"
#include "log/capture/ulxlogcall.h"

class JormParameterStream;
class UlxLogIdTable;
class UlxLogTraceInfo;
struct UlxDispatch;

// The payload of a metadata record: plain fields without tags.
using JormMetadataStream = JormBuffer;

// A metadata record that may go in front of a call's own record.
struct JormMetadata {
    bool used = false;
    u32 kind = 0;
    u32 subKind = 0;
    JormMetadataStream stream;
};

// Adds what a replay needs of a call and its parameters don't carry. It runs inside the call's transaction,
// which takes back the GL and EGL errors that it causes. The dispatch is never null, but it may answer
// without a context.
class JormDataStore {
public:
    static constexpr u32 kMaxMetadataSlots = 6;

    // Appends client arrays and mapped bytes behind the parameters that the stream holds.
    static bool IsPreProcessed(UlxLogCall call);
    static void PreProcess(UlxLogCall call, UlxDispatch* dispatch, JormParameterStream* stream);

    // Fills metadata records for a call whose parameters and result the stream holds.
    static bool IsPostProcessed(UlxLogCall call, u32* slotCount);
    void PostProcess(UlxLogCall call, u32 threadId, UlxDispatch* dispatch, const JormParameterStream& stream,
                     std::span<JormMetadata> slots, UlxLogIdTable* idTable, UlxLogTraceInfo* traceInfo) const;

    // Whether glEGLImageTargetTexture2DOES and glBindTexture record the contents of native buffers.
    bool imageTargetEnabled = false;
    bool bindTextureEnabled = false;
};
