#include "ulx/entry/ulxdispatch.h"

// Loading the library needs no work: the default dispatch serves GL calls from the first one on.
__attribute__((destructor)) static void UlxEntryDestruct() {
    UlxDispatch::FreeUnused();
}
