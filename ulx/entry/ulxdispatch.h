#pragma once

#include <atomic>

#include "ulx/entry/ulxentrytable.h"
#include "ulx/util/ulxtypes.h"

class UlxContext;
class UlxIfdApi;

// Where GL calls go: the functions that serve them and what these work on. Every context has a dispatch, and
// threads without a context share the default one. For a context's life:
//
//     UlxDispatch* dispatch = UlxDispatch::Create(context);
//     dispatch->UseLayer(g_GlApiJumpTable);  // or UseNoContext
//     dispatch->MakeCurrent();
//     UlxDispatch::UnmakeCurrent();
//     dispatch->Release();                   // before the context is destroyed
//
// An entry point finds its dispatch in one process-wide pointer. While a single dispatch is in use on all
// threads, that is the one; a thread that has none then reaches the other thread's context, which GL leaves
// undefined. As soon as there are more, the pointer names a dispatch whose functions look the thread's own
// up.
struct UlxDispatch {
    // Null when memory is short.
    static UlxDispatch* Create(UlxContext* context);
    // A thread that still holds the dispatch, or is about to call through it, goes on without a context.
    void Release();

    // Choose what serves the calls from now on.
    void UseLayer(const UlxEntryTable& layer) {
        UlxCopyEntries(&table, layer);
        answersWithoutContext = false;
    }
    void UseNoContext();
    // The context was lost: the calls are served without it. They still report the pending GL error, once,
    // and the reset status; values of 0 leave what is there.
    void SetContextLost(GLenum error, GLenum resetStatus);

    // Change where the calling thread's calls go.
    void MakeCurrent();
    static void UnmakeCurrent();
    // One dispatch serves all threads again, if none is in use.
    static void DisplayTerminated();

    // The calling thread's own dispatch, the default one when it has no context. A thread that ends gives its
    // dispatch back, perhaps before another thread-exit handler asks here.
    static UlxDispatch* Current();

    // Frees the dispatches that no context and no thread has.
    static void FreeUnused();
    // For the destructor of the library.
    static void Unload();

    // What the layers' functions read. The order is shared with the tools that replace entries.
    UlxIfdApi* ifdApi;    // serves calls without a context; never null
    UlxContext* context;  // null in the default dispatch
    UlxEntryTable table;

    // No call reaches `context`: there is none, it is lost, or the null driver is on. Tools that have
    // replaced entries of the table can't tell that from them.
    std::atomic<bool> answersWithoutContext = true;
};

// Read by every GL call, written under the lock of MakeCurrent.
extern std::atomic<UlxDispatch*> g_pCurrentDispatch __attribute__((visibility("hidden")));
