#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <vector>

#include "platform/pvn/pvnsync.h"
#include "pvn.h"

namespace pvn {

// A line of timestamps. They retire in the order in which they were submitted.
class Context {
public:
    explicit Context(uint32_t id) : id(id) {}

    bool Retired(uint32_t timestamp) const;
    void Retire(uint32_t timestamp);
    void AfterRetired(uint32_t timestamp, std::function<void()> action);

    const uint32_t id;
    uint32_t submitted = 0;  // the latest timestamp
    uint32_t retired = 0;
    bool ended = false;        // destroyed; that and a loss retire all timestamps, submitted or not
    uint32_t resetStatus = 0;  // not 0: lost
    Signals fences;            // for the next submission to wait for

private:
    struct Action {
        uint32_t timestamp;
        std::function<void()> run;
    };
    std::vector<Action> actions;
};

struct Submission {
    std::shared_ptr<Context> context;
    uint32_t timestamp;
    uint32_t flags;
    std::vector<pvn_ibdesc> buffers;
    Signals waits;
    pvn_profile profile;
};

// The contexts and what they have submitted and the GPU hasn't run yet.
class Queue {
public:
    std::shared_ptr<Context> CreateContext();
    std::shared_ptr<Context> Find(uint32_t context) const;  // null for an id that was never given out
    void Submit(Submission submission);

    // Runs what may run now, at most `limit` submissions.
    void Run(unsigned limit);
    void End(Context& context);  // runs the rest first, also what waits for a sync
    void LoseAll(uint32_t resetStatus);

    Signals Outstanding() const;  // one for each submission that isn't done

    uint64_t finished = 0;  // grows with every submission that is done
    unsigned counted = 0;   // of those, since pvntest::TakeTraffic

private:
    bool RunOldest();
    void Finish(const Submission& submission);

    std::vector<std::shared_ptr<Context>> contexts;  // by id - 1; ids are never used twice
    std::list<Submission> waiting;
};

}  // namespace pvn
