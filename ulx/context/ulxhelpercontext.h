#pragma once

#include "ulx/util/ulxtypes.h"

class UlxContext;
class UlxResource;

// Does GPU work that the other contexts of a share group take for done: moves, decompressions and resolves
// that a mere read has brought about. A sync that the application waits for, or a window's buffer that
// isn't free yet, may hold back whatever a context submits; then another one does the work at once. It is
// made when it's first needed, and belongs to the context.
//
//     const UlxHelperContext helper(context, *this, UlxHelperContext::Work::InPlace);
//     ULX_TRY(helper.Status());
//     if (helper) return Decompress(helper.Get(), slot);
//
// This thread's holds on the group's mutex are given up at the beginning and at the end, so that images may
// have moved afterwards. Null when nothing holds the context back, for a resource that has no contents yet,
// inside a UlxGroupTransaction, and when there is no memory for it, which its status tells.
class UlxHelperContext {
public:
    // A context for the driver's own work. Not under the group's mutex.
    static UlxStatus Create(UlxContext* context, UlxContext** made);
    // Whether others may take for done what the context records. For a helper its own context does, also when
    // the rest has left the group meanwhile.
    static bool IsBesideOthers(const UlxContext* context);

    // Work in place has to come behind all that is still to be written there, so that there is no helper for
    // it then. After a move that follows. What is to be shared with other groups also has a helper if the
    // context is alone, or the resource has no contents yet.
    enum class Work { Move, InPlace, Share };
    UlxHelperContext(UlxContext* context, UlxResource& resource, Work work);
    ~UlxHelperContext();  // the GPU has done the work
    UlxHelperContext(const UlxHelperContext&) = delete;
    UlxHelperContext& operator=(const UlxHelperContext&) = delete;

    UlxContext* Get() const { return helper; }
    explicit operator bool() const { return helper; }
    UlxStatus Status() const { return status; }

private:
    UlxContext* const context;
    UlxContext* helper = nullptr;
    UlxStatus status = UlxStatus::Ok;
};
