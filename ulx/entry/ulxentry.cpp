#include "log/capture/ulxlogmanager.h"
#include "ulx/egl/eglthreadstate.h"
#include "ulx/entry/ulxdispatch.h"
#include "ulx/util/ulxdeferredwork.h"

// Loading the library needs no work: the default dispatch serves GL calls from the first one on. What threads
// share is there without a constructor and has no destructor, for they may be calling while the process ends.
__attribute__((destructor)) static void UlxEntryDestruct() {
    UlxLogManager::Unload();
    EglThreadState::Unload();
    UlxDispatch::Unload();
    UlxDeferredWork::Unload();
}
