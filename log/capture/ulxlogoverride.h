#pragma once

#include "include/eglulxif.h"
#include "ulx/entry/ulxentrytable.h"

// Put the capture's wrappers into a table. What the table held doesn't matter and isn't kept. The
// sub-driver's services in the EGL table and the repeated slots of the GL table stay as they are.

// Every command is recorded.
void UlxLogOverrideUlxEntryTable(UlxEntryTable* table);
void UlxLogOverrideEglUlxIfFuncs(EGLULXIF_FUNCS* table);

// Only the GL commands that state tracking follows are wrapped; the others are validated. EGL commands keep
// all their wrappers: many of them use the thread's context, which a snapshot must not read meanwhile.
void UlxLogOverrideGlesTraceFuncs(UlxEntryTable* table);
void UlxLogOverrideEglTraceFuncs(EGLULXIF_FUNCS* table);

// Put the lighter wrappers of UlxLogTraceMode::Profiler into the tables.
void UlxLogOverrideGlesProfilerTraceFuncs(UlxEntryTable* table);
void UlxLogOverrideEglProfilerTraceFuncs(EGLULXIF_FUNCS* table);

// Runs a GL installer on the tables from which contexts take their entries.
void UlxLogOverrideLiveGlTables(void (*installer)(UlxEntryTable*));
