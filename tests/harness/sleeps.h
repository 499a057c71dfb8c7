#pragma once

#include <sys/resource.h>

// How often the calling thread has slept so far. To tell whether a call waits this is better than its time,
// which also grows when the machine is busy.
inline long SleepsOfThread() {
    rusage used = {};
    getrusage(RUSAGE_THREAD, &used);
    return used.ru_nvcsw;
}
