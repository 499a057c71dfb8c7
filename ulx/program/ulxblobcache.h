#pragma once

#include "ulx/program/ulxblob.h"

class UlxEnvironment;

// The store in which an application keeps compiled shaders and programs for its next start
// (EGL_ANDROID_blob_cache). The EGL back end fills in the application's functions when it makes a context
// current; without them nothing is stored or found.
//
// What comes back may be of any age and in any state.
struct UlxBlobCache {
    using SetFunction = void (*)(const void* key, long keySize, const void* value, long valueSize);
    // Returns the size of the value, which is copied when there is room for it; 0: no such key.
    using GetFunction = long (*)(const void* key, long keySize, void* value, long valueSize);

    // What every key begins with: another build of the driver, or other settings, need other binaries.
    static void BeginKey(const UlxEnvironment& environment, UlxBlob* key);

    bool Contains(const UlxBlob& key) const { return ValueSize(key) > 0; }
    // The binary is the rest of `storage`; false when there is none of use.
    bool Load(const UlxBlob& key, UlxBlob* binary) const;
    // The size of the stored value, 0 when nothing was stored.
    u32 Store(const UlxBlob& key, std::span<const u8> binary) const;

    SetFunction set = nullptr;
    GetFunction get = nullptr;

private:
    long ValueSize(const UlxBlob& key) const {
        return get && key.Size() ? get(key.Data(), long(key.Size()), nullptr, 0) : 0;
    }
};

// The format of program binaries, also the mark at the end of what lies in the cache.
constexpr u32 kUlxProgramBinaryFormat = 0x8740;
