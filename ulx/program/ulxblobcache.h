#pragma once

#include "ulx/program/ulxblob.h"

class UlxEnvironment;

// Names an entry of the store below. The key is short, so that two things may come to the same one. What an
// entry was made of goes into a digest, too, which is stored with it.
class UlxBlobKey {
public:
    // Another build of the driver, or other settings, need other binaries.
    explicit UlxBlobKey(const UlxEnvironment& environment);

    void Append(std::string_view text) {
        blob.Append(text);
        Prove(text.size());
        digest.Add(text.data(), u32(text.size()));
    }
    void Append(u32 word) {
        blob.Append(word);
        Prove(word);
    }
    // For the digest alone.
    void Prove(u64 number) { digest.Add(&number, sizeof number); }

    std::span<const u8> Bytes() const { return blob.Bytes(); }  // none: memory was short
    u64 Digest() const { return digest.Value(); }

private:
    UlxBlob blob;
    UlxDigest digest;
};

// The store in which an application keeps compiled shaders and programs for its next start
// (EGL_ANDROID_blob_cache). The EGL back end fills in the application's functions when it makes a context
// current; without them nothing is stored or found.
//
// What comes back may be of any age and in any state.
struct UlxBlobCache {
    using SetFunction = void (*)(const void* key, long keySize, const void* value, long valueSize);
    // Returns the size of the value, which is copied when there is room for it; 0: no such key.
    using GetFunction = long (*)(const void* key, long keySize, void* value, long valueSize);

    static constexpr u32 kTailSize = 12;  // added to a binary before it is compressed

    // Without a look at the entry, which may turn out to be another's.
    bool Contains(const UlxBlobKey& key) const { return ValueSize(key) > 0; }
    // False when there is no entry of use.
    bool Load(const UlxBlobKey& key, UlxBlob* binary) const;
    // The size of the stored value, 0 when nothing was stored.
    u32 Store(const UlxBlobKey& key, std::span<const u8> binary) const;

    SetFunction set = nullptr;
    GetFunction get = nullptr;

private:
    long ValueSize(const UlxBlobKey& key) const {
        std::span bytes = key.Bytes();
        return get && !bytes.empty() ? get(bytes.data(), long(bytes.size()), nullptr, 0) : 0;
    }
};
