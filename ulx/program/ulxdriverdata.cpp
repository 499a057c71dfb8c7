/*
 * Writes and reads a block of build stamp, count of varyings, zero-terminated names and buffer
 * mode, in this order, which both functions must keep to. Without varyings the block ends after
 * the stamp.
 */
#include "ulx/program/ulxdriverdata.h"

#include "ulx/program/ulxxfbvaryings.h"
#include "ulx/util/ulxosutils.h"

void UlxWriteDriverData(const UlxXFbVaryings& varyings, UlxBlob* data) {
    char stamp[kUlxBuildTimestampSize];
    UlxGenerateBuildTimestamp(stamp);
    data->Append(stamp, sizeof stamp);
    if (varyings.count == 0) return;
    data->Append(varyings.count);
    for (u32 i = 0; i < varyings.count; ++i)
        data->Append(varyings.names[i], u32(std::strlen(varyings.names[i])) + 1);
    data->Append(varyings.bufferMode);
}

UlxStatus UlxReadDriverData(std::span<const u8> data, UlxXFbVaryings* varyings) {
    char stamp[kUlxBuildTimestampSize];
    UlxGenerateBuildTimestamp(stamp);
    // The stamp is compared before anything else is parsed, as another build may lay out the rest
    // differently.
    if (data.size() < sizeof stamp || std::memcmp(data.data(), stamp, sizeof stamp) != 0)
        return UlxStatus::Failed;
    UlxBlobReader reader(data.subspan(sizeof stamp));
    if (reader.Left() == 0) return UlxStatus::Ok;

    u32 count = reader.Word();
    // A name takes at least its terminator, so a count above the bytes left can't be true. This
    // also bounds the allocation.
    if (count == 0 || count > reader.Left()) return UlxStatus::Failed;
    auto names = UlxCallocArray<const char*>(count, UlxMemType::GL);
    if (!names) return UlxStatus::OutOfMemory;
    for (u32 i = 0; i < count; ++i) names[i] = reader.Text();
    GLenum bufferMode = reader.Word();
    // The names point into `data`, and are null from a failed read on, so Set may run only after
    // this test. Bytes left over count as damage.
    bool good = !reader.Failed() && reader.Left() == 0 &&
                (bufferMode == GL_INTERLEAVED_ATTRIBS || bufferMode == GL_SEPARATE_ATTRIBS);
    UlxStatus status = good ? varyings->Set(count, names, bufferMode) : UlxStatus::Failed;
    UlxFree(names);
    return status;
}
