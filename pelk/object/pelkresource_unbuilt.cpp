#include "pelk/object/pelkresource.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/util/ulxosutils.h"

// The operations that have no body yet: common memory of several levels, the small depth copies, imported
// layouts. Nothing calls the first two so far. Each reports an internal failure; it goes when it is built.

static void Report(UlxContext* context, const char* operation) {
    UlxOsUtils::LogSystem("%s isn't built yet", operation);
    if (context) context->SetError(UlxStatus::Failed);
}

void PelkResource::HwPackMipmapArray(u32, u32, u32) {
    Report(nullptr, "HwPackMipmapArray");
}
u64 PelkResource::HwCalcPackedMipmapArraySize(UlxContext* context, u32, u32) const {
    Report(context, "HwCalcPackedMipmapArraySize");
    return 0;
}
void PelkResource::HwNotifyMSAARenderToTexture(UlxContext* context, u32, u32) {
    Report(context, "HwNotifyMSAARenderToTexture");
}
UlxStatus PelkResource::HwImportSurfaceMetadata(UlxContext* context, const surface_metadata*) {
    Report(context, "HwImportSurfaceMetadata");
    return UlxStatus::Failed;
}
