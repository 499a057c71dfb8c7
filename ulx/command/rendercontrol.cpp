// What an application may say about the way its rendering is done: tiled regions, bins in a submission,
// focal points, and barriers between draws that read what they write.

#include <algorithm>
#include <limits>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/tiling/ulxbuckets.h"
#include "ulx/tiling/ulxtiledregion.h"
#include "ulx/transfer/ulxteximage.h"

// The region comes as a corner and a size and is passed on as two corners. The sums are made in 64
// bits and limited to the i32 range: x = 4294967295 with width 1 would wrap to 0 in 32 bits, but
// here gives 2147483647.
void UlxContext::GlStartTilingTOVN(GLuint x, GLuint y, GLuint width, GLuint height, GLuint preserveMask) {
    if (settings->ignoreTiledRendering) return;
    const auto edge = [](u64 value) { return i32(std::min<u64>(value, std::numeric_limits<i32>::max())); };
    api.drawFramebuffer->UpdateAttachmentResources();
    // The settings can add bits to what the application wants preserved, but can't take any away.
    tiledRegion->StartTileRender({edge(x), edge(y), edge(u64(x) + width), edge(u64(y) + height)},
                                 preserveMask | settings->tilePreserveAtStart);
}

void UlxContext::GlEndTilingTOVN(GLuint preserveMask) {
    // Tests the same setting as the start, so that an ignored start has its end ignored too.
    if (!settings->ignoreTiledRendering)
        tiledRegion->EndTileRender(preserveMask | settings->tilePreserveAtEnd);
}

void UlxContext::GlNumBinsPerSubmitTOVN(GLuint count, GLboolean separateBinningPass) {
    // Only the lowest bit is kept, so 1 turns the pass on and 2 doesn't.
    submit.separateBinningPass = separateBinningPass & 1;
    submit.setByApplication = true;
    UpdateTimestampGranularity(count, api.viewPasses);
    if (UlxDebugOn(kUlxDebugBinning)) UlxDbgOutputMsg("App is overridding submission control");
    // Logged last, so that it shows what submit holds after UpdateTimestampGranularity.
    binLog.SubmitConfig(submit.timestampGranularity, submit.binsPerSubmit, submit.separateBinningPass);
}

void UlxContext::GlTextureFoveationParametersTOVN(GLuint name, GLuint layer, GLuint focalPoint,
                                                  GLfloat focalX, GLfloat focalY, GLfloat gainX,
                                                  GLfloat gainY, GLfloat foveaArea) {
    const UlxTexImages::NamedTexture named(this, name);
    UlxTextureObject* texture = named.object;
    if (!texture) return;
    texture->SetFoveationParameters(
        layer, focalPoint,
        {.x = focalX, .y = focalY, .gainX = gainX, .gainY = gainY, .foveaArea = foveaArea});
    // If the draw framebuffer already has a bucket and uses foveation, that bucket is told at
    // once, as its recording has begun before this change.
    UlxRenderBucket* bucket = buckets->BucketOf(api.drawFramebuffer);
    if (bucket && api.drawFramebuffer->foveationMethods) bucket->AccumulateFoveationParameters();
}

void UlxContext::GlTextureBarrier() {
    api.pendingBarriers |= GL_FRAMEBUFFER_BARRIER_BIT;
    // Bins have what they render in GMEM, and textures in memory.
    const bool isOpen =
        buckets->recorded.Has(UlxRecorded::kUnbucketed) && buckets->params.framebuffer == api.drawFramebuffer;
    // A draw in a bin that samples its own target would read memory that the bin hasn't been
    // written to yet. Rendering directly puts the results where textures are read. With nothing
    // recorded for this framebuffer, the pending barrier is enough.
    if (isOpen || buckets->BucketOf(api.drawFramebuffer)) buckets->ConfigurePuntToDirectRender();
}
