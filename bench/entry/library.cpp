/*
 * Makes the first of two lasting dispatches current here and, for several, has another thread make
 * the second current for a moment before returning.
 */
#include "bench/entry/library.h"

#include <thread>

ULX_EXPORT UlxDispatch* UseDispatch(bool several) {
    static UlxDispatch* dispatches[] = {UlxDispatch::Create(nullptr), UlxDispatch::Create(nullptr)};
    UlxDispatch::UnmakeCurrent();
    UlxDispatch::DisplayTerminated();
    dispatches[0]->MakeCurrent();
    if (several) {
        std::thread([] {
            dispatches[1]->MakeCurrent();
            UlxDispatch::UnmakeCurrent();
        }).join();
    }
    return dispatches[0];
}
