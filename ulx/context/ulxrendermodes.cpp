/*
 * Turns the settings' text of per-bucket render modes into an array, and looks buckets up in it.
 * The array is owned by the struct and replaced as a whole when the text is read again; until
 * then, lookups find nothing.
 */
#include "ulx/context/ulxrendermodes.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <span>

#include "ulx/device/ulxsettings.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"

UlxRenderModes::~UlxRenderModes() {
    UlxFree(bucketModes);
}

void UlxRenderModes::CreatePerBucketRenderModeEntries(const UlxSettings& settings) {
    UlxFree(bucketModes);
    bucketModes = nullptr;
    bucketModeCount = 0;
    firstFrame = settings.perBucketRenderModeFirstFrame;
    lastFrame = settings.perBucketRenderModeLastFrame;

    const char* text = settings.perBucketRenderMode;
    if (*text == 0) return;
    // One entry more than there are commas is the most the text can hold, so the loop below can't
    // write past the array.
    u32 most = u32(std::count(text, text + std::strlen(text), ',')) + 1;
    bucketModes = UlxCallocArray<BucketMode>(most, UlxMemType::GL);
    if (!bucketModes) return;

    // Reads a number and the colon after it, and moves `text` past both. Base 0 also takes
    // hexadecimal and octal.
    auto number = [&text](u32* value) {
        char* end;
        *value = u32(std::strtoul(text, &end, 0));
        bool found = end != text && *end == ':';
        text = end + found;
        return found;
    };
    BucketMode entry;
    while (number(&entry.flush) && number(&entry.bucket)) {
        switch (*text) {
            case 'D':
            case 'd':
                entry.mode = UlxRenderMode::Direct;
                break;
            case 'H':
            case 'h':
                entry.mode = UlxRenderMode::HwVizBinning;
                break;
            case 'B':
            case 'b':
                entry.mode = UlxRenderMode::Binning;
                break;
            default:
                entry.mode = UlxRenderMode::Count;
        }
        // An unknown letter ends the reading, but the entries before it stay in force. Only a text
        // without a single good entry is logged.
        if (entry.mode == UlxRenderMode::Count) break;
        bucketModes[bucketModeCount++] = entry;
        text += std::strcspn(text, ",");
        if (*text == ',') ++text;
    }
    if (bucketModeCount == 0) {
        UlxOsUtils::LogSystem("PerBucketRenderMode: Malformed string: %s", settings.perBucketRenderMode);
    }
}

bool UlxRenderModes::FindBucketMode(u32 frame, u32 flush, u32 bucket, UlxRenderMode* mode) const {
    // Both ends of the frame range are included.
    if (frame < firstFrame || frame > lastFrame) return false;
    bool found = false;
    for (const BucketMode& entry : std::span(bucketModes, bucketModeCount)) {
        if (entry.flush != flush || entry.bucket != bucket) continue;
        *mode = entry.mode;
        // The search goes on after a match, so the last of several entries for a bucket wins.
        found = true;
    }
    return found;
}
