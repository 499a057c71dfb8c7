#pragma once

#include "ulx/memory/ulxgfxmem.h"

struct pvn_syncobj;

// What the GPU waits for before it runs a context's commands: syncs of the application's, work of other
// contexts, and buffers of windows that aren't free yet. As long as one of them hasn't passed, whatever the
// context submits may be held back for any length of time. Who counts on the results asks here first:
//
//     if (context->serverWaits.MayHoldBack(submission)) ... // others may not see them for long
//
// Used on the thread of its context.
class UlxServerWaits {
public:
    explicit UlxServerWaits(UlxContext* context) : context(context) {}
    void Clear();

    // The kernel has been told to hold back all submissions until the sync has passed.
    UlxStatus Add(pvn_syncobj* sync);
    // The next submission is to tell the kernel to hold back itself and all later ones.
    UlxStatus AddForNextSubmission(pvn_syncobj* sync);
    // The next flush will add a sync, such as that of a window's buffer.
    void NoteDue();
    // Before one that the application asks for is added: its sync stands behind this work of any context, or,
    // if that has no id, behind nobody knows what.
    void NoteApplicationWait(const UlxTimestamp& work);

    // Whether what is submitted next may be held back.
    bool MayHoldBack() const { return latest.id != 0 && IsInUse(latest); }
    // Whether this work of the context may be.
    bool MayHoldBack(const UlxTimestamp& work) const { return MayHoldBack() && HaveHeldBack(work); }
    // Whether this work of the context isn't done and came behind a wait, even if that has passed since.
    bool HaveHeldBack(const UlxTimestamp& work) const {
        return work.id != 0 && work.Position() >= firstOpen.Position() && IsInUse(work);
    }
    // Whether the application may have had the context wait for this work of another one, and still does.
    bool MayBeFor(const UlxTimestamp& work);

    // Whether the kernel has a sync that hasn't passed: it would hold back a submission at this moment.
    bool HaveOpenSync();
    // Whether one of those that the application has asked for may be among them. A window's buffer isn't.
    bool HaveOpenApplicationWait();
    // For the CPU, which is about to read what the GPU was told to wait for.
    void AwaitApplication();
    // Whether nothing has been submitted behind the latest wait: no timestamp tells yet when it has passed.
    bool NeedSubmission() const;

    // All syncs in one that the next submission has to tell the kernel of. Null without any.
    pvn_syncobj* ForNextSubmission() const { return forNextSubmission; }
    // The kernel has taken a submission with them.
    void NoteSubmission();

private:
    bool IsInUse(const UlxTimestamp& work) const;
    UlxStatus Merge(pvn_syncobj* sync, pvn_syncobj** all) const;
    void Release(pvn_syncobj** sync) const;

    UlxContext* const context;
    // What the context was recording when it got its latest wait, and the first of those that haven't passed.
    UlxTimestamp latest;
    UlxTimestamp firstOpen;
    pvn_syncobj* forNextSubmission = nullptr;
    // All syncs in one that hold back the context's submissions. Null once they have passed.
    pvn_syncobj* open = nullptr;

    UlxTimestamp latestOfApplication;  // as `latest`, of the waits that the application has asked for
    UlxTimestamp awaitedWork;          // the latest that these are for; without an id if that can't be told
};
