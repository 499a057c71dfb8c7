#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <limits>

// A time means little on another machine, so a benchmark reports how its subject compares with a unit that is
// measured beside it: a memcpy of as many bytes, a bare call, the same work at a smaller size. scripts/bench
// prints these ratios with their limits.
//
//     void Upload(benchmark::State& state) {
//         MeasureRatio(state, {.limit = 1.5}, [&] { std::memcpy(to, from, size); }, [&] { UploadIt(); });
//     }
//     BENCHMARK(Upload);

struct RatioGoal {
    double limit;
    int calls = 1;  // between two looks at the clock: a thousand for what takes nanoseconds
};

inline void ReportRatio(benchmark::State& state, double ratio, double limit) {
    state.counters["ratio"] = ratio;
    state.counters["limit"] = limit;
}

// Of several rounds of calls; the shortest is what other work on the machine has disturbed least.
template <class Call>
double ShortestTime(Call&& call, int calls = 1000, int rounds = 1000) {
    double shortest = std::numeric_limits<double>::max();
    while (rounds--) {
        const auto begin = std::chrono::steady_clock::now();
        for (int i = 0; i < calls; ++i) call();
        benchmark::ClobberMemory();
        const std::chrono::duration<double> taken = std::chrono::steady_clock::now() - begin;
        shortest = std::min(shortest, taken.count());
    }
    return shortest;
}

template <class Unit, class Subject>
void MeasureRatio(benchmark::State& state, RatioGoal goal, Unit unit, Subject subject) {
    double unitTime = std::numeric_limits<double>::max();
    double subjectTime = unitTime;
    for (auto _ : state) {
        unitTime = std::min(unitTime, ShortestTime(unit, goal.calls, 1));
        subjectTime = std::min(subjectTime, ShortestTime(subject, goal.calls, 1));
    }
    ReportRatio(state, subjectTime / unitTime, goal.limit);
}

// The unit of what a command may cost: a call through a pointer that does nothing.
inline void BareCall() {
    static void (*volatile function)(unsigned) = [](unsigned) {};
    function(0);
}
