/*
 * Owns the blit device from a successful Init until destruction, and passes requests about dirty
 * registers on to it, or answers Invalid before there is one.
 */
#include "blt/bltlib.h"

BltLib::~BltLib() {
    if (device) device->Destroy();
}

BltStatus BltLib::Init(BltCreate* create) {
    BLT_TRY(BltDevice::Create(create));
    device = create->device;
    return BltStatus::Ok;
}

BltStatus BltLib::GetDirtyState(BltDirtyState* state) const {
    if (!device) return BltStatus::Invalid;
    *state = device->HwGetDirtyState();
    return BltStatus::Ok;
}

BltStatus BltLib::ClearDirtyState() {
    if (!device) return BltStatus::Invalid;
    device->HwClearDirtyState();
    return BltStatus::Ok;
}
