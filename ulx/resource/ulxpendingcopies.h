#pragma once

#include "ulx/util/ulxtypes.h"

class UlxContext;
struct UlxImageCopies;
struct UlxSubResourceRange;

// Copies that images of a resource still need, after a move, to have their contents: those of a lost
// submission, and those that the move has put off (UlxResource::Move::Order::PutOff). They run before the
// images are next used.
class UlxPendingCopies {
public:
    // Takes them over. Lost copies run before those that are put off, which read what the lost ones fill.
    void Add(UlxImageCopies* copies);
    UlxStatus Run(UlxContext* context);
    bool HavePutOff() const;
    // The caller is going to write these images, as glGenerateMipmap does. So they need no copies any more.
    void DropWritten(UlxContext* context, const UlxSubResourceRange& written);
    void Clear(UlxContext* context);

private:
    UlxImageCopies* first = nullptr;  // the oldest
};
