#pragma once

#include "pelk/object/pelktextureobject.h"
#include "pelk/state/pelkstatetopic.h"
#include "ulx/program/ulxsymbols.h"

// What shaders write to, the UAVs (unordered access views): images and storage buffers. Draws and dispatches
// have a table each, which all their stages share.
class PelkStorageState : public PelkStateTopic {
public:
    using PelkStateTopic::PelkStateTopic;

    // Takes the units that it has refreshed out of UlxApiState::dirtyImageUnits. It may blit and flush. After
    // a failure the skip mask says so, and the units stay dirty.
    bool ValidateImgTexObjects(PelkWork work);
    // Gives the storage buffers memory, which may flush.
    UlxStatus PrepareBufferBlocks(PelkWork work) const;
    // Returns whether a block ends in an array whose length is a named constant.
    bool ValidateBufferBlocks(PelkWork work);
    void WriteUav(UlxCmdBufType type, PelkWork work);

    // The elements that the buffer bound for a block has room for in the block's last array.
    u32 RuntimeArrayLength(const UlxBufferBlockSymbol& block) const;
    bool UsesStorageBlocks(PelkWork work) const;

private:
    // Returns the UlxDispatchSkip bit of what went wrong, or 0.
    u32 ValidateImage(const UlxImageDesc& record, PelkWork work);
    u32 PrepareImage(const UlxImageDesc& record, PelkTextureObject& texture, const UlxTextureUsage& usage);

    PelkUavDescriptor tables[2] = {};  // by PelkWork
};
