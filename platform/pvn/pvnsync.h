#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <vector>

#include "pvn.h"

namespace pvn {

class Context;
class Lock;

// Something that happens once: a context's timestamp retires, a native fence opens, or the CPU says so.
class Signal {
public:
    Signal() = default;
    explicit Signal(std::shared_ptr<const Context> context, uint32_t timestamp);
    explicit Signal(int fence);  // owns the descriptor
    ~Signal();
    Signal(const Signal&) = delete;
    Signal& operator=(const Signal&) = delete;

    void Set() { happened = true; }
    bool Happened();

private:
    bool happened = false;
    std::shared_ptr<const Context> context;
    uint32_t timestamp = 0;
    int fence = -1;
};

// Whoever waits keeps the signals themselves, so the object they came from may go meanwhile.
using Signals = std::vector<std::shared_ptr<Signal>>;
bool AllHappened(const Signals& signals);

// The sync objects and exported fences of the process.
class Syncs {
public:
    pvn_syncobj* Add(Signals signals);
    void Remove(pvn_syncobj* sync);

    // Null, and a problem, for an object that doesn't live.
    const Signals* Find(const pvn_syncobj* sync, const char* caller) const;

    // A descriptor, the caller's, that becomes readable once all have happened; -1 when there's none left.
    int Export(Signals signals);
    void OpenExported();

private:
    struct Exported {
        Signals signals;
        int fence;
    };
    std::set<const pvn_syncobj*> live;
    std::vector<Exported> exported;
};

// Blocks until `done`; kPvnTimedOut when that doesn't come in time. A wait without limit that the GPU
// makes no progress towards is a problem and times out, too.
int WaitFor(Lock& lock, uint32_t milliseconds, const char* caller, const std::function<bool()>& done);

}  // namespace pvn

struct pvn_syncobj {
    pvn::Signals signals;
};
