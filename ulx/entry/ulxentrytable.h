#pragma once

#include <cstddef>

#include "include/gles.h"

struct UlxDispatch;

// The functions that serve the GL commands, one for each row of glcommands.def. A layer of the driver (plain,
// validating, tracing, without a context) is a class of static functions Gl<command>; its table is made of
// it:
//
//     class UlxShoutingApi : public UlxGlApi {  // what it lacks it takes from the layer below
//     public:
//         static UlxGlFunction::Clear GlClear;
//     };
//     void UlxShoutingApi::GlClear(UlxDispatch* dispatch, GLbitfield mask) { ... }
//     UlxEntryTable table = UlxEntryTableOf<UlxShoutingApi>();

// The parameters and the arguments of a command, from its row, with the dispatch in front.
#define ULX_LAYER_PARAMETERS(...) (UlxDispatch * dispatch __VA_OPT__(, ) __VA_ARGS__)
#define ULX_LAYER_ARGUMENTS(...) (dispatch __VA_OPT__(, ) __VA_ARGS__)

// The type of a command's layer functions.
struct UlxGlFunction {
#define GL_COMMAND(result, name, entrySlot, parameters, arguments) \
    using name = result ULX_LAYER_PARAMETERS parameters;
#include "ulx/glcommands.def"
};

struct UlxEntryTable {
#define GL_COMMAND(result, name, entrySlot, parameters, arguments) UlxGlFunction::name* name;
#define GL_COMMAND_REPEATED(name) UlxGlFunction::name* name##Again;
#include "ulx/glcommands.def"
};
// The tools that replace entries know the slots up to this one. Rows behind it move none of them.
static_assert(offsetof(UlxEntryTable, DrawElementsInstancedBaseVertex) == 486 * sizeof(void*));

template <class Layer>
constexpr UlxEntryTable UlxEntryTableOf() {
    return {
#define GL_COMMAND(result, name, entrySlot, parameters, arguments) Layer::Gl##name,
#define GL_COMMAND_REPEATED(name) Layer::Gl##name,
#include "ulx/glcommands.def"
    };
}

// Copies a table entry by entry, so that a profiler may change it while other threads copy it or call through
// it.
template <class Table>
void UlxCopyEntries(Table* to, const Table& from) {
    using Entry [[gnu::may_alias]] = void*;
    for (std::size_t i = 0; i < sizeof(Table) / sizeof(Entry); ++i) {
        Entry* target = reinterpret_cast<Entry*>(to) + i;
        void* entry = __atomic_load_n(reinterpret_cast<const Entry*>(&from) + i, __ATOMIC_ACQUIRE);
        if (__atomic_load_n(target, __ATOMIC_RELAXED) != entry)
            __atomic_store_n(target, entry, __ATOMIC_RELEASE);
    }
}

// An entry of a table that another thread may change with UlxCopyEntries.
template <class Function>
[[gnu::always_inline]] inline Function* UlxLoadEntry(Function* const& entry) {
    return __atomic_load_n(&entry, __ATOMIC_RELAXED);
}

// The layers' tables. Capture and profiling replace entries; a dispatch holds a copy of its own, so a change
// reaches a context when it is made current the next time.
extern UlxEntryTable g_GlApiJumpTable;
extern UlxEntryTable g_GlApiParamValidateJumpTable;
extern UlxEntryTable g_GlApiTraceJumpTable;
extern UlxEntryTable g_IfdApiJumpTable;
