#include "ulx/stream/ulxheldmemory.h"

#include "ulx/context/ulxcontext.h"
#include "ulx/stream/ulxcmdmgr.h"

void UlxSubmitForAbandonedMemory(UlxContext* context) {
    UlxCmdMgr& cmdMgr = *context->cmdMgr;
    // It may be the commands of others that hold it.
    if (cmdMgr.CanFlush() && cmdMgr.HoldsTooMuch())
        cmdMgr.Flush(UlxFlushReason::OutOfSpace, UlxCmdMgr::Wait::Never);
}
