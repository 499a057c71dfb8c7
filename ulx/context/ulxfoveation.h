#pragma once

class UlxContext;
class UlxFramebufferObject;
class UlxTextureObject;

// Foveated rendering is asked for through a texture: by the application, or for debugging by the settings.
namespace UlxFoveation {

// What the application is told of a focal point that no texture has, be it named by a call or by the
// settings.
inline constexpr char kNoSuchFocalPoint[] =
    "focalPoint %d is larger than GL_TEXTURE_FOVEATED_NUM_FOCAL_POINTS_QUERY_TOVN";

// The texture's feature bits ask for foveation: it gets room for focal points, and the next draw looks at it.
void TextureFoveationEnabled(UlxContext* context, UlxTextureObject* texture);

// The texture has become a colour attachment. If the setting forceFoveation lists the framebuffer's name, or
// -1, it's foveated with the focal points of the setting foveationParameters.
void ParseFboFoveationSettings(UlxContext* context, UlxFramebufferObject* framebuffer,
                               UlxTextureObject* texture);

// Before a draw or a clear: the first colour attachment whose texture is foveated decides for the draw
// framebuffer.
void ValidateFoveationState(UlxContext* context);

}  // namespace UlxFoveation
