#pragma once

#include <atomic>

#include "include/eglulxif.h"
#include "include/ulxprofiler.h"
#include "ulx/entry/ulxentrytable.h"
#include "ulx/util/ulxthreads.h"

// The tables through which applications reach the driver.
struct UlxProfJumptables {
    EGLULXIF_FUNCS egl;
    UlxEntryTable plain, validating, noContext;
};

// The sets of tables between which a profiler switches: the default set, and the override set, which is the
// one that it reads and writes. A replaced entry changes nothing until that set is installed. Any thread may
// call, while others go through the tables.
class UlxProfTables {
public:
    // Both sets have these in place of the two EGL entries; they pass the calls on to the saved ones.
    struct Hooks {
        decltype(EGLULXIF_FUNCS::eglMakeCurrent) makeCurrent;
        decltype(EGLULXIF_FUNCS::eglSwapBuffers) swapBuffers;
    };
    // Builds both sets from the tables in use, of which `egl` is the front library's.
    UlxProfTables(EGLULXIF_FUNCS* egl, Hooks hooks);
    // Puts back what was in use then.
    void InstallInitial();

    // Builds both sets again, without any replaced entry, and installs the default one.
    void InitializeJumptables(const UlxProfJumptables& base);
    // Builds both sets again from the tables of the capture; false when there is none.
    bool CopyJumpTables();

    void SelectJumptables(bool overrides);
    // Lets the calls of a context go through the validating table in use.
    void UseValidating(UlxDispatch* dispatch);
    bool OverridesAreEnabled() const { return overridesEnabled; }

    // Null and false for a number without an entry.
    UlxProfProc GetProcAddr(UlxProfFunc id);
    bool SetProcAddr(UlxProfFunc id, UlxProfProc entry);

    Hooks Saved() const { return {savedMakeCurrent, savedSwapBuffers}; }
    EGLULXIF_FUNCS* const liveEgl;

private:
    void Install(const UlxProfJumptables& set);
    // Where the override set has the entry, or null.
    void* EntryOf(UlxProfFunc id);

    const Hooks hooks;
    std::atomic<decltype(Hooks::makeCurrent)> savedMakeCurrent = nullptr;
    std::atomic<decltype(Hooks::swapBuffers)> savedSwapBuffers = nullptr;
    std::atomic<bool> overridesEnabled = false;

    UlxMutex mutex{UlxMutexLevel::Dispatch};  // of the sets
    const UlxProfJumptables initialSet;
    UlxProfJumptables defaultSet, overrideSet;
};
