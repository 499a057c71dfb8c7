#pragma once

#include <cstdint>
#include <span>

#include "log/capture/ulxlogcall.h"
#include "log/capture/ulxlogparameterstream.h"

class UlxLogTraceInfo;
struct UlxDispatch;

// A parameter as state tracking gets it: the value of a scalar, else the handle or the application's pointer.
struct ParamData {
    u32 UInt() const { return u32(bits); }
    i32 Int() const { return i32(bits); }
    template <class T = void>
    T* Pointer() const {
        return reinterpret_cast<T*>(std::uintptr_t(bits));
    }

    u64 bits;
};

// A call that has returned. GL hasn't refused it; of an EGL call the result tells.
struct JormTracedCall {
    UlxLogCall call;
    std::span<const ParamData> params;  // in the order of the prototype, then the result
    UlxDispatch* dispatch;              // the calling thread's; it may answer without a context
    u32 threadId;
    UlxLogTraceInfo* traceInfo;
};

enum class JormTraceFlag : u32 {
    Images = 0,  // only what it takes to know the textures that are made of EGL images
    Full = 1,    // all that a snapshot needs
};

// Collects the parameters of a call for its trace function.
class JormIdTraceStream final : public UlxLogParameterStream {
public:
    void Reset() { count = 0; }
    void Write(const UlxLogParameter& parameter) override;
    std::span<const ParamData> Params() const { return {slots, count}; }

private:
    ParamData slots[20];  // no command has more than 15 parameters
    u32 count = 0;
};

// The half of a transaction that keeps the tracked objects up to date.
class JormTraceTransaction {
public:
    using TraceFunc = void(const JormTracedCall& call);
    // Null for a command that changes nothing that is tracked.
    static TraceFunc* SelectTraceFunc(UlxLogCall call, JormTraceFlag flags);

    explicit JormTraceTransaction(UlxLogTraceInfo* traceInfo) : traceInfo(traceInfo) {}

    // Null when the command has no trace function.
    UlxLogParameterStream* BeginLog(UlxLogCall call, JormTraceFlag flags);
    void EndLog(UlxLogCall call, u32 threadId);

private:
    UlxLogTraceInfo* const traceInfo;
    TraceFunc* traceFunc = nullptr;
    JormIdTraceStream stream;
};
