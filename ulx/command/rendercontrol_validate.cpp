// The checks of tiled regions and focal points.

#include "ulx/command/ulxglcheck.h"
#include "ulx/context/ulxfoveation.h"
#include "ulx/tiling/ulxtiledregion.h"
#include "ulx/transfer/ulxteximage.h"

// A misuse of tiling is only told of: the call is dropped without a GL error.

UlxStatus UlxGlCheck::StartTilingTOVN(UlxContext* context, GLuint x, GLuint y, GLuint width, GLuint height,
                                      GLuint) {
    // OR-ing the four keeps the top bit if one of them has it, so a single signed test covers
    // them: a width of 0x80000000 makes the result negative, while four values up to 0x7FFFFFFF
    // leave it at zero or above.
    const bool tooLarge = i32(x | y | width | height) < 0;
    if (tooLarge)
        context->ReportIgnoredCall(
            "x %d, y %d, width %d, or height %d is greater than Max Size of 0x7FFFFFFF", x, y, width, height);
    // Tested even when a value was too large, so that one call can report both mistakes. The
    // return below has to ask again for that reason.
    if (context->tiledRegion->IsActive())
        context->ReportIgnoredCall("unable to start tile rendering because it has already been started");
    return tooLarge || context->tiledRegion->IsActive() ? UlxStatus::Failed : UlxStatus::Ok;
}

UlxStatus UlxGlCheck::EndTilingTOVN(UlxContext* context, GLuint) {
    if (context->tiledRegion->IsActive()) return UlxStatus::Ok;
    context->ReportIgnoredCall("unable to end tile rendering without first starting it");
    return UlxStatus::Failed;
}

UlxStatus UlxGlCheck::TextureFoveationParametersTOVN(UlxContext* context, GLuint name, GLuint,
                                                     GLuint focalPoint, GLfloat, GLfloat, GLfloat, GLfloat,
                                                     GLfloat) {
    const UlxTexImages::NamedTexture named(context, name);
    UlxTextureObject* texture = named.object;
    ULX_REFUSE_IF(!texture, InvalidValue, "texture %u is not a valid texture", name);
    // Reads through the texture, so it must stay behind the null test above.
    ULX_REFUSE_IF(!texture->foveation.IsEnabled(), InvalidOperation,
                  "texture %u has not been configured for foveation", name);
    // Focal points count from zero, so kFocalPoints itself is the first value refused.
    ULX_REFUSE_IF(focalPoint >= UlxFoveationState::kFocalPoints, InvalidValue,
                  UlxFoveation::kNoSuchFocalPoint, focalPoint);
    return UlxStatus::Ok;
}
