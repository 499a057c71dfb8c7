#pragma once

#include "ulx/entry/ulxdispatch.h"

// What the benchmark of the entry points needs from inside the library.
extern "C" {
// Lets the calling thread's GL calls be answered without a context, by a dispatch that is the only one in
// use, or one of several.
UlxDispatch* UseDispatch(bool several);
}
