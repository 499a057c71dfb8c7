/*
 * Settles whether and how a framebuffer is foveated, from the state of its colour textures. A
 * request comes from the application's feature bits or from the settings, which
 * ParseFboFoveationSettings turns into the same bits and focal points on the texture.
 * ValidateFoveationState then chooses among the colour attachments and points the framebuffer at
 * the chosen texture's state. That pointer leads into the texture itself, so it is found anew at
 * each validation.
 */
#include "ulx/context/ulxfoveation.h"

#include <cstdlib>
#include <cstring>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxframebuffer.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/util/ulxrounding.h"

namespace {

// The next item of a list with commas, from which `*list` moves on; null at its end.
const char* TakeItem(const char** list) {
    // Skipping all leading commas makes empty items vanish: "1,,2" gives 1 and 2. An item isn't
    // terminated at its comma, so callers need parsers that stop there.
    const char* item = *list + std::strspn(*list, ",");
    *list = item + std::strcspn(item, ",");
    return *item ? item : nullptr;
}

bool ListsName(const char* list, u32 name) {
    while (const char* item = TakeItem(&list)) {
        // Base 0 also takes hexadecimal, and octal after a leading zero. "-1" wraps to all ones,
        // which matches every name.
        const u32 listed = u32(std::strtoul(item, nullptr, 0));
        if (listed == name || listed == ~0u) return true;
    }
    return false;
}

// Seven numbers for each focal point. The first group that names none ends the list.
UlxStatus ParseFoveationParameterSetting(UlxContext* context, const char* list, UlxTextureObject* texture) {
    ULX_TRY(texture->AllocateFoveationParameters());
    for (;;) {
        float group[7];
        for (float& number : group) {
            const char* item = TakeItem(&list);
            // A group cut short is dropped without an error: ten numbers set one focal point, and
            // the last three are ignored.
            if (!item) return UlxStatus::Ok;
            number = float(std::atof(item));
        }
        const auto [layer, focalPoint, x, y, gainX, gainY, area] = group;
        if (!texture->foveation.IsEnabled()) return UlxStatus::Ok;
        // A focal point out of range ends the list, yet the status stays Ok, so the groups set
        // before it remain in force.
        if (UlxTruncate<u32>(focalPoint) >= UlxFoveationState::kFocalPoints) {
            context->ReportIgnoredCall(UlxFoveation::kNoSuchFocalPoint, UlxTruncate<u32>(focalPoint));
            return UlxStatus::Ok;
        }
        texture->SetFoveationParameters(UlxTruncate<u32>(layer), UlxTruncate<u32>(focalPoint),
                                        {.x = x, .y = y, .gainX = gainX, .gainY = gainY, .foveaArea = area});
    }
}

void SetFeatureBits(UlxTextureObject* texture, u32 bits) {
    UlxTexParamsValue value;
    value.u[0] = bits;
    texture->SetState(GL_TEXTURE_FOVEATED_FEATURE_BITS_TOVN, value);
}

}  // namespace

void UlxFoveation::TextureFoveationEnabled(UlxContext* context, UlxTextureObject* texture) {
    context->SetError(texture->AllocateFoveationParameters());
    context->api.gfxDirtyBits |= UlxGfxDirty::kFramebuffer;
    UlxFramebufferObject* framebuffer = context->api.drawFramebuffer;
    // Whether the texture is attached here isn't checked; any draw framebuffer with colour
    // attachments is looked at again.
    if (framebuffer->Colors()) framebuffer->dirty = true;
}

void UlxFoveation::ParseFboFoveationSettings(UlxContext* context, UlxFramebufferObject* framebuffer,
                                             UlxTextureObject* texture) {
    const UlxSettings& settings = *context->settings;
    // Every mode but ScaledBins falls back to the subsampled layout.
    const auto method = UlxFoveationMethod(settings.foveationMode) == UlxFoveationMethod::ScaledBins
                            ? UlxFoveationMethod::ScaledBins
                            : UlxFoveationMethod::SubsampledLayout;
    // A framebuffer that already has the method is left alone, so its focal points aren't parsed
    // again.
    if ((framebuffer->foveationMethods & UlxFoveationBit(method)) ||
        !ListsName(settings.forceFoveation, framebuffer->Name()))
        return;

    // The bits go first, because the parsing below stops at a texture whose foveation isn't
    // enabled.
    SetFeatureBits(texture,
                   GL_FOVEATION_ENABLE_BIT_TOVN | (method == UlxFoveationMethod::ScaledBins
                                                       ? GL_FOVEATION_SCALED_BIN_METHOD_BIT_TOVN
                                                       : GL_FOVEATION_SUBSAMPLED_LAYOUT_METHOD_BIT_TOVN));
    if (ParseFoveationParameterSetting(context, settings.foveationParameters, texture) == UlxStatus::Ok &&
        framebuffer->SetFoveationEnabled(method) == UlxStatus::Ok) {
        framebuffer->foveation = &texture->foveation;
    } else {
        // Takes the request back, or the texture would go on asking for foveation that couldn't be
        // set up.
        SetFeatureBits(texture, 0);
    }
}

void UlxFoveation::ValidateFoveationState(UlxContext* context) {
    UlxFramebufferObject& framebuffer = *context->api.drawFramebuffer;
    const u32 before = framebuffer.foveationMethods;
    // Cleared first, so that a texture since detached or switched off leaves no pointer behind.
    framebuffer.foveation = nullptr;
    for (u32 point : UlxAttachmentPoints(framebuffer.Colors())) {
        const UlxTextureObject* texture = framebuffer.attachments[point].Texture();
        if (!texture || !texture->foveation.IsEnabled()) continue;
        const auto method = texture->foveation.scaledBins ? UlxFoveationMethod::ScaledBins
                                                          : UlxFoveationMethod::SubsampledLayout;
        // A method that was already on needs no enabling. If enabling fails, the next colour
        // attachment gets its chance.
        if ((before & UlxFoveationBit(method)) || framebuffer.SetFoveationEnabled(method) == UlxStatus::Ok) {
            framebuffer.foveation = &texture->foveation;
            break;
        }
    }
    // With no foveated attachment left, the methods go too, and the comparison below sees that as
    // a change.
    if (!framebuffer.foveation) framebuffer.foveationMethods = 0;
    // What bins rewrite has to be written with patch points.
    if (framebuffer.foveationMethods != before) context->api.gfxDirtyBits |= UlxGfxDirty::kFramebuffer;
}
