#include "ulx/program/ulxblobcache.h"

#include "ulx/device/ulxenvironment.h"
#include "ulx/util/ulxosutils.h"

// A value is the size of the plain data, and then these compressed: the binary and the mark of its format.
constexpr u32 kSizeSize = 4;
constexpr u32 kMarkSize = 4;
constexpr u32 kCompressionRoom = 512;
constexpr u32 kMaxCompressionRatio = 1032;  // of zlib

void UlxBlobCache::BeginKey(const UlxEnvironment& environment, UlxBlob* key) {
    char stamp[kUlxBuildTimestampSize];
    UlxGenerateBuildTimestamp(stamp);
    key->Append(std::string_view(stamp));
    key->Append(environment.settingsFileTime);
    key->Append(u32(environment.settings.preRotation));
}

bool UlxBlobCache::Load(const UlxBlob& key, UlxBlob* binary) const {
    long valueSize = ValueSize(key);
    if (valueSize <= long(kSizeSize)) return false;
    UlxBlob value;
    if (!value.Extend(u32(valueSize))) return false;
    // The entry may have been replaced since.
    valueSize = get(key.Data(), long(key.Size()), value.Data(), long(value.Size()));
    if (valueSize <= long(kSizeSize) || u32(valueSize) > value.Size()) return false;

    u32 plainSize;
    std::memcpy(&plainSize, value.Data(), kSizeSize);
    u32 compressedSize = u32(valueSize) - kSizeSize;
    if (plainSize <= kMarkSize || plainSize / kMaxCompressionRatio > compressedSize) return false;
    if (!binary->Extend(plainSize)) return false;
    u32 length = plainSize;
    UlxOsUtils::Uncompress(binary->Data(), &length, value.Data() + kSizeSize, compressedSize);
    if (length != plainSize) return false;
    u32 mark;
    std::memcpy(&mark, binary->Data() + plainSize - kMarkSize, kMarkSize);
    binary->Truncate(plainSize - kMarkSize);
    return mark == kUlxProgramBinaryFormat;
}

u32 UlxBlobCache::Store(const UlxBlob& key, std::span<const u8> binary) const {
    if (!set || key.Size() == 0 || binary.empty()) return 0;
    UlxBlob plain;
    plain.Append(binary.data(), u32(binary.size()));
    plain.Append(kUlxProgramBinaryFormat);
    UlxBlob value;
    value.Append(plain.Size());
    value.Extend(u32(binary.size()) + kCompressionRoom);
    if (plain.Failed() || value.Failed()) return 0;
    u32 length = value.Size() - kSizeSize;
    if (UlxOsUtils::Compress(value.Data() + kSizeSize, &length, plain.Data(), plain.Size()) == 0) return 0;
    set(key.Data(), long(key.Size()), value.Data(), long(length + kSizeSize));
    return length + kSizeSize;
}
