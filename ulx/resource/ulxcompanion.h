#pragma once

#include <atomic>

#include "ulx/util/ulxtypes.h"

class UlxContext;
class UlxResource;
enum class UlxBltMsaaResolveType : u32;

// An image with several samples a pixel has a companion with one, for all who look at pixels: the first image
// of a resource of its own.
//
// Renderbuffers and windows are mostly rendered to the companion, and have samples of their own only while a
// frame goes on: see UlxKeptSamples. All others are rendered to themselves, and the next who looks resolves
// them into the companion.
//
//     UlxResource* pixels = image->companion.SingleSampledResource(context, UlxBltMsaaResolveType::Bucketed);
class UlxCompanion {
public:
    explicit UlxCompanion(UlxResource* image) : image(image) {}

    // Makes the companion if there is none, and resolves the image if that is due. Null for other images, and
    // when memory is short.
    UlxResource* SingleSampledResource(UlxContext* context, UlxBltMsaaResolveType resolve);
    // As SingleSampledResource, for a caller that renders to the companion itself. The image counts as
    // resolved from now on, as a resolve would overwrite what is rendered.
    UlxResource* ForRendering(UlxContext* context);
    // The companion as it is; null when there is none yet.
    UlxResource* Get() const { return companion; }
    // Surfaces bring their own. Nothing happens to the one before.
    void Set(UlxResource* resource) { companion = resource; }
    void Destroy(UlxContext* context);

    // Whether the image has been written since it was last resolved. Whatever writes it says so.
    bool IsWritten() const { return isWritten; }
    void NoteWrite() {
        if (!isWritten) isWritten = true;
    }
    // The companion is rendered to, or gets the image's pixels in another way. A resolve would undo that.
    void NoteResolved() { isWritten = false; }

    // --- Where the companion is rendered to

    // Gives the image the samples of what the companion shows, so that a part of it can be changed. Behind
    // the change comes ResolveSamples.
    UlxStatus ProvideSamples(UlxContext* context);
    UlxStatus ResolveSamples(UlxContext* context);

    // Contents of a companion, by which one knows whose samples the image has. What is written to the
    // companion in another way makes them worthless. Never 0.
    static u32 VersionOf(const UlxResource& companion);
    bool HasSamplesOf(u32 version) const { return samplesOf == version; }
    void NoteSamplesOf(u32 version) { samplesOf = version; }
    void DropSamples() { samplesOf = 0; }
    // If a flush has been lost since ProvideSamples, there may be none.
    void ForgetLostSamples(const UlxContext* context);
    // The samples have been submitted, so that a later loss can't concern them.
    void NoteSubmission() { samplesProvidedAt = 0; }

private:
    UlxStatus CreateSingleSampledResource(UlxContext* context);
    UlxStatus Provide(UlxContext* context);
    bool IsMultisampled() const;
    bool IsResolveDue(const UlxContext* context) const;
    // Forced: the caller has changed the samples, whatever is noted.
    enum class Resolve { IfDue, Forced };
    UlxResource* Prepare(UlxContext* context, UlxBltMsaaResolveType resolve, Resolve when);

    UlxResource* const image;
    UlxResource* companion = nullptr;  // owned, but for a window's
    std::atomic<bool> isWritten = false;
    // The version whose samples the image has; 0 for none.
    std::atomic<u32> samplesOf = 0;
    // By whom the image was last resolved (ResolveMark), and one more than UlxDevice::lostFlushes was when
    // its samples were made of the companion's pixels; 0 for never. If flushes have been lost since, either
    // may have gone with them.
    std::atomic<u32> resolvedAt = 0;
    std::atomic<u32> samplesProvidedAt = 0;
};
