#pragma once

#include "ulx/format/ulxcolor.h"
#include "ulx/format/ulxformat.h"

class UlxHwFactory;
struct UlxBox;
struct UlxRect;
struct UlxSettings;

// Extent of an image or of one of its planes.
struct UlxImageSize {
    u32 width;
    u32 height;
    u32 bytesPerElement;
};

// What the driver knows of formats: which pixel format stores a GL format, which formats GL lets an
// application use for what, and how a pixel of one format becomes a pixel of another. The static operations
// follow from the tables alone; the hardware layer's subclass answers for the GPU. One object serves all
// contexts of a device, without locks, as it holds no state.
//
//     const UlxFormatDesc desc = {.format = UlxPixFormat::RGBA, .type = UlxPixType::UNSIGNED_BYTE};
//     UlxFormat format;
//     formatUtils->GetUlxFormat(&desc, &format);  // RGBA8, in memory R8G8B8A8_UNORM
class UlxFormatUtils {
public:
    virtual ~UlxFormatUtils() = default;
    virtual bool HwIsFilterable(_ZEBPIXELFORMAT) const = 0;
    virtual bool HwIsSampleable(_ZEBPIXELFORMAT, u32 samples, UlxTileMode) const = 0;
    virtual bool HwIsColorRenderable(_ZEBPIXELFORMAT) const = 0;
    virtual bool HwIsDepthRenderable(_ZEBPIXELFORMAT) const = 0;
    virtual bool HwIsStencilRenderable(_ZEBPIXELFORMAT) const = 0;
    virtual bool HwIsDitherable(_ZEBPIXELFORMAT) const = 0;
    virtual bool HwIsMsaaSupportedFormat(UlxInternalFormat) const = 0;
    // Whether depth and stencil lie in planes of their own.
    virtual bool HwHasSeparateDepthStencilPlane(_ZEBPIXELFORMAT) const = 0;
    virtual const UlxInternalFormat* HwSupportedCompressedFormats(u32* count) const = 0;
    // The format of a surface's copy in GMEM.
    virtual _ZEBPIXELFORMAT HwGetGmemSurfaceFormat(_ZEBPIXELFORMAT) const = 0;
    virtual bool HwIsFormatMacroTileable(_ZEBPIXELFORMAT) const = 0;
    virtual UlxStatus HwInit() = 0;
    // The format in which the GPU stores images of the given one.
    virtual _ZEBPIXELFORMAT HwAdjustInternalFormat(_ZEBPIXELFORMAT) const = 0;
    // Writes up to `count` sample counts, highest first; returns how many there are.
    virtual u32 HwMsaaSamplesSupported(const UlxFormat*, u32 count, i32* samples) const = 0;

    static UlxStatus Create(const UlxHwFactory*, UlxFormatUtils** formatUtils);  // null on failure

    void GetUlxFormat(const UlxFormatDesc*, UlxFormat*) const;
    // The format of one plane: depth and stencil may be stored apart.
    void GetPlaneFormat(const UlxFormat*, u32 plane, UlxFormat*) const;
    // As HwMsaaSamplesSupported; a format without multisampling has the one sample count 1.
    u32 GetMsaaSamplesSupported(const UlxFormat*, u32 count, i32* samples) const;

    // The sized format of images that are specified with client data of this format and type. None when
    // there is no such combination.
    static UlxInternalFormat DetermineInternalFormat(UlxInternalFormat, UlxPixFormat, UlxPixType);
    static _ZEBPIXELFORMAT UlxInternalFormatToZebPixFormat(UlxInternalFormat);
    static UlxInternalFormat ZebPixFormatToUlxInternalFormat(_ZEBPIXELFORMAT);
    static u32 NumPaletteIndices(UlxInternalFormat);
    // Writes nothing unless the format is a palette format.
    static void GetPixFormatAndPixTypeIfPaletteFormat(UlxInternalFormat, UlxPixFormat*, UlxPixType*);
    // The client format of vertex data with that many components; None when there is none.
    static UlxPixFormat NumComponentsToUlxPixFormat(u32 components, bool normalized, UlxPixType,
                                                    bool* isInteger);

    // What GL says of an internal format. Settings switch features; without settings all are on.
    static bool IsGlUnsizedFormat(UlxInternalFormat);
    static bool IsGlSizedFormat(UlxInternalFormat);
    static bool IsGlTextureInternalFormat(UlxInternalFormat);
    static bool IsGlYuvFormat(UlxInternalFormat);
    static bool IsGlPaletteFormat(UlxInternalFormat);
    static bool IsGlAstcCompressed2DFormat(UlxInternalFormat);
    static bool IsGlAstcCompressed3DFormat(UlxInternalFormat);
    static bool IsGlEtc2EacCompressedFormat(UlxInternalFormat);
    static bool IsGlCompressedFormat(const UlxSettings*, UlxInternalFormat);
    static bool IsGlFilterableFormat(const UlxSettings*, UlxInternalFormat);
    static bool IsGlColorRenderableFormat(const UlxSettings*, UlxInternalFormat, UlxInternalFormat sized);
    static bool IsGlDepthRenderableFormat(UlxInternalFormat);
    static bool IsGlStencilRenderableFormat(UlxInternalFormat);
    static bool IsGlImageUnitSupported(UlxInternalFormat);
    static bool IsGlTextureBufferFormat(UlxInternalFormat);
    static bool IsGlRenderbufferFormat(const UlxSettings*, const UlxFormat*);
    static bool CanGlGenerateMipmapLegacy(UlxInternalFormat);
    static bool CanGlGenerateMipmap(const UlxSettings*, const UlxFormat*);

    // What GL says of client formats and types.
    static bool IsGLPixFormat(UlxPixFormat);
    static bool IsGlPixType(UlxPixType);
    static u32 UlxPixFormatToNumComponents(UlxPixFormat);
    static u32 UlxPixTypeToNumComponents(UlxPixType);  // in one element; if several, it is a whole pixel
    static u32 UlxPixTypeToStride(UlxPixType);         // bytes of one element

    // GL_FLOAT, GL_INT, GL_UNSIGNED_INT, GL_SIGNED_NORMALIZED, GL_UNSIGNED_NORMALIZED or 0.
    static u32 GetUlxComponentType(const UlxFormat*);
    static UlxColorType ColorType(_ZEBPIXELFORMAT);
    static bool isYuvU10Format(_ZEBPIXELFORMAT);

    // The client format and type in which glReadPixels always returns an image of this format.
    static UlxPixFormat ImplementationDependentPixFormat(const UlxFormat*);
    static UlxPixType ImplementationDependentPixType(const UlxFormat*);

    // Whether GL accepts client data of this format and type for an image, or for a part of one.
    static bool IsGlTextureFormatCombinationValid(const UlxSettings*, const UlxFormat*, UlxDimensionType,
                                                  UlxPixFormat, UlxPixType, bool isSubImage,
                                                  bool isTexStorage);
    static bool IsGlCompressedBufferSizeValid(const UlxFormat*, u32 imageSize, u32 width, u32 height,
                                              u32 depth);

    // Which formats go together. The sized format that glCopyTexImage2D gives its destination is None when
    // the read buffer has no match for it.
    static UlxInternalFormat DetermineDstFormatForGlCopyTexImage(const UlxFormat* read, UlxInternalFormat);
    static bool CanGlCopyTexImage(const UlxFormat* dst, const UlxFormat* read);
    // allowConversion: 0 between equal formats, 1 between those of one colour type, else between all colours.
    static bool CanGlBlitFramebuffer(const UlxFormat* src, const UlxFormat* dst, u32 allowConversion);
    static bool CanGlReadPixels(UlxPixFormat, UlxPixType, const UlxFormat* read);
    static bool IsGlTexFormatImageSizeCompatible(const UlxFormat*, const UlxFormat*);

    // Regions in blocks: origins rounded down, ends rounded up.
    static void CompressedRect(const UlxFormat*, const UlxRect* pixels, UlxRect* blocks);
    static void CompressedBox(const UlxFormat*, const UlxBox* pixels, UlxBox* blocks);
    // The chroma planes of subsampled formats are smaller than the image.
    static UlxImageSize GetPlaneAdjustedImageSize(_ZEBPIXELFORMAT, u32 plane, const UlxImageSize&);
    // The extent that a copy covers in the destination, one element of the source going into one of the
    // destination, where an element is a block of a compressed format. A part of a block counts as a whole
    // one.
    static void GetDstCopySizeForStraightImageCopy(const UlxFormat* src, const UlxFormat* dst, u32 width,
                                                   u32 height, u32 depth, u32* dstWidth, u32* dstHeight,
                                                   u32* dstDepth);

    // One pixel. Compressed, YUV and fixed-point formats aren't convertible: ConvertFrom leaves the colour as
    // it is, the others the destination.
    static bool IsConvertible(_ZEBPIXELFORMAT);
    static void ConvertFrom(_ZEBPIXELFORMAT, const void* pixel, UlxColor*);
    static void ConvertTo(_ZEBPIXELFORMAT, const UlxColor*, void* pixel);
    static void ConvertDataType(UlxColor*, UlxColorType);
    static void ConvertPixel(void* dst, _ZEBPIXELFORMAT dstFormat, const void* src,
                             _ZEBPIXELFORMAT srcFormat);
    static float LinearToSRGB(float);
    static float SRGBToLinear(float);
};
