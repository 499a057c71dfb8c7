#pragma once

#include "include/gles.h"
#include "ulx/util/ulxfunctionref.h"

class UlxContext;
class UlxGfxMem;

// A piece of memory that a command uses. What programs use is listed only below. Whoever decides whether
// commands may change places, or have to wait for each other, goes by these lists, and says what counts:
//
//     const bool waits = UlxDispatchUses(context, indirect, [&](const UlxMemoryUse& use) {
//         return use.writes && use.memory->IsReadCurrentContext(context);
//     });
struct UlxMemoryUse {
    const UlxGfxMem* memory;
    bool writes;   // and may read as well
    bool isImage;  // read or written by shaders as a texture or an image
};

// Each list returns whether `counts` is true of any use, and asks no further then. It's called under the
// mutex of the share group, as another context may be moving the images.
using UlxMemoryUseTest = UlxFunctionRef<bool(const UlxMemoryUse&)>;

// What the coming draw or dispatch uses, attachments aside: by its programs, as vertices and indices, for
// transform feedback and, if it's indirect, as arguments. The state needn't be validated yet.
bool UlxDrawUses(UlxContext* context, bool indirect, UlxMemoryUseTest counts);
bool UlxDispatchUses(UlxContext* context, bool indirect, UlxMemoryUseTest counts);

// What any command could use before the application binds other objects, in the ways that these bits of
// glMemoryBarrier are about.
bool UlxBindingsUse(UlxContext* context, GLbitfield barriers, UlxMemoryUseTest counts);
