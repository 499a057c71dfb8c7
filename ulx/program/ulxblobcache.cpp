/*
 * Keeps compiled binaries in the application's blob cache and takes them out again. Store appends
 * a tail to the binary, compresses both and puts the plain size in front. Load undoes this in
 * reverse and believes nothing it gets: sizes are checked before memory is taken or read, and the
 * tail must match the key. The key's digest is part of that tail, so both sides have to build the
 * key from the same parts in the same order.
 */
#include "ulx/program/ulxblobcache.h"

#include <array>

#include "include/gles.h"
#include "ulx/device/ulxenvironment.h"
#include "ulx/util/ulxosutils.h"

// A value is the size of the plain data, and then these compressed: the binary and its tail.
constexpr u32 kSizeSize = 4;
// Output space beyond the binary's own size; the tail has to fit into it, too.
constexpr u32 kCompressionRoom = 512;
constexpr u32 kMaxCompressionRatio = 1032;  // of zlib

// The digest of the key, and the mark of the format.
using Tail = std::array<u32, 3>;
static_assert(sizeof(Tail) == UlxBlobCache::kTailSize);
static Tail TailOf(const UlxBlobKey& key) {
    return {u32(key.Digest()), u32(key.Digest() >> 32), GL_PROGRAM_BINARY_TOVN};
}

UlxBlobKey::UlxBlobKey(const UlxEnvironment& environment) {
    char stamp[kUlxBuildTimestampSize];
    UlxGenerateBuildTimestamp(stamp);
    Append(std::string_view(stamp));
    Append(environment.settingsFileTime);
    Append(u32(environment.settings.preRotation));
}

bool UlxBlobCache::Load(const UlxBlobKey& key, UlxBlob* binary) const {
    long valueSize = ValueSize(key);
    if (valueSize <= long(kSizeSize)) return false;
    UlxBlob value;
    if (!value.Extend(u32(valueSize))) return false;
    // The entry may have been replaced since.
    valueSize = get(key.Bytes().data(), long(key.Bytes().size()), value.Data(), long(value.Size()));
    // A larger size than asked for means that the entry has grown in between and wasn't copied.
    if (valueSize <= long(kSizeSize) || valueSize > long(value.Size())) return false;

    u32 plainSize;
    std::memcpy(&plainSize, value.Data(), kSizeSize);
    u32 compressedSize = u32(valueSize) - kSizeSize;
    // Bounds the allocation by what the input could expand to. With 100 compressed bytes, a
    // claimed size of 1,000,000 is refused, since 1,000,000 / 1032 = 968 is more than 100.
    if (plainSize <= sizeof(Tail) || plainSize / kMaxCompressionRatio > compressedSize) return false;
    if (!binary->Extend(plainSize)) return false;
    u32 length = plainSize;
    UlxOsUtils::Uncompress(binary->Data(), &length, value.Data() + kSizeSize, compressedSize);
    if (length != plainSize) return false;
    // Truncating moves just the end, so the tail can still be read right behind the binary.
    binary->Truncate(plainSize - sizeof(Tail));
    Tail tail;
    std::memcpy(&tail, binary->Data() + binary->Size(), sizeof tail);
    return tail == TailOf(key);
}

u32 UlxBlobCache::Store(const UlxBlobKey& key, std::span<const u8> binary) const {
    if (!set || key.Bytes().empty() || binary.empty()) return 0;
    UlxBlob plain;
    plain.Append(binary.data(), u32(binary.size()));
    const Tail tail = TailOf(key);
    plain.Append(&tail, sizeof tail);
    UlxBlob value;
    value.Append(plain.Size());
    value.Extend(u32(binary.size()) + kCompressionRoom);
    // Failure sticks to a blob, so one test covers the appends above.
    if (plain.Failed() || value.Failed()) return 0;
    u32 length = value.Size() - kSizeSize;
    if (UlxOsUtils::Compress(value.Data() + kSizeSize, &length, plain.Data(), plain.Size()) == 0) return 0;
    set(key.Bytes().data(), long(key.Bytes().size()), value.Data(), long(length + kSizeSize));
    return length + kSizeSize;
}
