#pragma once

#include "blt/bltdevice.h"

// The blit library as a client holds it: the owner of a device.
class BltLib {
public:
    BltLib() = default;
    BltLib(const BltLib&) = delete;
    BltLib& operator=(const BltLib&) = delete;
    virtual ~BltLib();

    BltStatus Init(BltCreate* create);

    // Invalid without a device.
    BltStatus GetDirtyState(BltDirtyState* state) const;
    BltStatus ClearDirtyState();

    BltDevice* Device() const { return device; }

protected:
    BltDevice* device = nullptr;
};
