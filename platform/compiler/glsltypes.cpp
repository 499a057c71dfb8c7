/*
 * Translates glslang's types into the compiler's own terms: a type code, a list of array sizes, a
 * text for the declaration and a string of precisions. TypeCode computes codes for scalars,
 * vectors and matrices from their place in ToscType and leaves samplers and images to a table.
 * Declaration writes the qualifiers, and Describe then walks the type, going into structures and
 * using TypeCode and Dimensions for the rest. Precisions stay out of that text, so declarations
 * that differ in nothing else have equal texts.
 */
#include "platform/compiler/glsltypes.h"

using namespace glslang;

namespace tosc {
namespace {

// The dimension and the three flags are the key of a row; the component type and the choice
// between sampler and image then pick one of its six codes.
struct OpaqueType {
    TSamplerDim dimension;
    bool arrayed, shadow, multisampled;
    ToscType sampler, integerSampler, unsignedSampler;
    ToscType image, integerImage, unsignedImage;
};

// Aggregate doubles as the mark for a combination without a code, such as an integer shadow
// sampler.
constexpr ToscType kNone = ToscType::Aggregate;
using T = ToscType;
constexpr OpaqueType kOpaqueTypes[] = {
    {Esd2D, false, false, false, T::Sampler2D, T::ISampler2D, T::USampler2D, T::Image2D, T::IImage2D,
     T::UImage2D},
    {Esd3D, false, false, false, T::Sampler3D, T::ISampler3D, T::USampler3D, T::Image3D, T::IImage3D,
     T::UImage3D},
    {EsdCube, false, false, false, T::SamplerCube, T::ISamplerCube, T::USamplerCube, T::ImageCube,
     T::IImageCube, T::UImageCube},
    {Esd2D, true, false, false, T::Sampler2DArray, T::ISampler2DArray, T::USampler2DArray, T::Image2DArray,
     T::IImage2DArray, T::UImage2DArray},
    {EsdCube, true, false, false, T::SamplerCubeArray, T::ISamplerCubeArray, T::USamplerCubeArray,
     T::ImageCubeArray, T::IImageCubeArray, T::UImageCubeArray},
    {EsdBuffer, false, false, false, T::SamplerBuffer, T::ISamplerBuffer, T::USamplerBuffer, T::ImageBuffer,
     T::IImageBuffer, T::UImageBuffer},
    {Esd2D, false, false, true, T::Sampler2DMS, T::ISampler2DMS, T::USampler2DMS, kNone, kNone, kNone},
    {Esd2D, true, false, true, T::Sampler2DMSArray, T::ISampler2DMSArray, T::USampler2DMSArray, kNone, kNone,
     kNone},
    {Esd2D, false, true, false, T::Sampler2DShadow, kNone, kNone, kNone, kNone, kNone},
    {EsdCube, false, true, false, T::SamplerCubeShadow, kNone, kNone, kNone, kNone, kNone},
    {Esd2D, true, true, false, T::Sampler2DArrayShadow, kNone, kNone, kNone, kNone, kNone},
    {EsdCube, true, true, false, T::SamplerCubeArrayShadow, kNone, kNone, kNone, kNone, kNone},
};

ToscType OpaqueCode(const TSampler& sampler) {
    // These two have no row in the table, so they are settled before the search.
    if (sampler.isYuv()) return T::SamplerExternalY2Y;
    if (sampler.isExternal()) return T::SamplerExternal;
    for (const OpaqueType& row : kOpaqueTypes) {
        if (row.dimension != sampler.dim || row.arrayed != sampler.arrayed || row.shadow != sampler.shadow ||
            row.multisampled != sampler.ms) {
            continue;
        }
        // `type` is the type of the components that a lookup returns; whatever is neither int nor
        // uint takes the floating-point column.
        if (sampler.type == EbtInt) return sampler.isImage() ? row.integerImage : row.integerSampler;
        if (sampler.type == EbtUint) return sampler.isImage() ? row.unsignedImage : row.unsignedSampler;
        return sampler.isImage() ? row.image : row.sampler;
    }
    return kNone;
}

ToscType VectorCode(ToscType scalar, ToscType vector2, int size) {
    // Relies on the vectors of 2, 3 and 4 components following one another in ToscType: size 3 is
    // one past `vector2`. The scalar stands apart and is passed separately.
    return size == 1 ? scalar : static_cast<ToscType>(static_cast<int>(vector2) + size - 2);
}

// Appends to `text`, so nested structures end up in one string. A structure reads as its name and
// then field:type; for its fields in braces, with array sizes behind.
void Describe(const TType& type, bool isInterface, std::string* text) {
    const TQualifier& qualifier = type.getQualifier();
    if (isInterface && qualifier.flat) *text += "flat ";
    if (type.isStruct()) {
        *text += type.getTypeName().c_str();
        *text += "{";
        for (const TTypeLoc& field : *type.getStruct()) {
            *text += field.type->getFieldName().c_str();
            *text += ":";
            // The order may be set on the enclosing block or on the field, and both ways give the
            // same text.
            if (qualifier.layoutMatrix == ElmRowMajor ||
                field.type->getQualifier().layoutMatrix == ElmRowMajor) {
                *text += "row_major ";
            }
            Describe(*field.type, isInterface, text);
            *text += ";";
        }
        *text += "}";
    } else {
        *text += std::to_string(static_cast<int>(TypeCode(type)));
    }
    for (uint32_t size : Dimensions(type)) *text += Subscript(size);
}

}  // namespace

ToscType TypeCode(const TType& type) {
    switch (type.getBasicType()) {
        case EbtFloat:
            if (type.isMatrix()) {
                // The nine matrix codes have to run by columns first and rows second. A mat3x4 is
                // (3 - 2) * 3 + 4 - 2 = 5 places after Mat2.
                int code =
                    static_cast<int>(T::Mat2) + (type.getMatrixCols() - 2) * 3 + type.getMatrixRows() - 2;
                return static_cast<ToscType>(code);
            }
            return VectorCode(T::Float, T::Vec2, type.getVectorSize());
        case EbtInt:
            return VectorCode(T::Int, T::IVec2, type.getVectorSize());
        case EbtUint:
            return VectorCode(T::UInt, T::UVec2, type.getVectorSize());
        case EbtBool:
            return VectorCode(T::Bool, T::BVec2, type.getVectorSize());
        case EbtAtomicUint:
            return T::AtomicCounter;
        case EbtSampler:
            return OpaqueCode(type.getSampler());
        default:
            return T::Aggregate;
    }
}

// The outermost size comes first; a type that is no array gives an empty list.
std::vector<uint32_t> Dimensions(const TType& type) {
    std::vector<uint32_t> sizes;
    if (!type.isArray()) return sizes;
    for (int i = 0; i < type.getArraySizes()->getNumDims(); ++i) {
        sizes.push_back(type.getArraySizes()->getDimSize(i));
    }
    return sizes;
}

std::string Declaration(const TType& type, ToscStage stage) {
    const TQualifier& qualifier = type.getQualifier();
    bool isInterface = qualifier.isPipeInput() || qualifier.isPipeOutput();
    // Such variables carry an outer array with one element per vertex: both sides of a
    // tessellation control shader, and the inputs of tessellation evaluation and geometry shaders.
    // Variables marked `patch` belong to the whole patch and have none.
    bool perVertex =
        isInterface && !qualifier.patch &&
        (stage == ToscStage::TessControl || (stage == ToscStage::TessEvaluation && qualifier.isPipeInput()) ||
         (stage == ToscStage::Geometry && qualifier.isPipeInput()));
    std::string text;
    if (qualifier.patch) text += "patch ";
    if (qualifier.isUniformOrBuffer() && type.isStruct() && qualifier.hasPacking()) {
        text += std::string(TQualifier::getLayoutPackingString(qualifier.layoutPacking)) + " ";
    }
    if (qualifier.hasFormat())
        text += std::string(TQualifier::getLayoutFormatString(qualifier.getFormat())) + " ";
    if (perVertex && type.isArray()) {
        // Drops the outermost dimension, so a geometry input vec4 c[3] gets the same text as the
        // vertex output vec4 c that feeds it.
        TType vertex(type, 0);
        Describe(vertex, isInterface, &text);
    } else {
        Describe(type, isInterface, &text);
    }
    return text;
}

std::string Precisions(const TType& type) {
    // glslang numbers the precisions none, low, medium and high from 0 to 3, and the mask keeps
    // the index inside the four letters. A structure with a mediump and a highp field gives "mh".
    if (!type.isStruct()) return std::string(1, "-lmh"[type.getQualifier().precision & 3]);
    std::string text;
    for (const TTypeLoc& field : *type.getStruct()) text += Precisions(*field.type);
    return text;
}

bool IsBuiltIn(const std::string& symbol, const TType& type) {
    // The original name is restored first, so a gl_ name that was given the prefix for the parser
    // still counts. The gl_PerVertex block is known by its type name, as its symbol needn't begin
    // with gl_.
    return type.getQualifier().builtIn != EbvNone || OriginalName(symbol).starts_with("gl_") ||
           (type.getBasicType() == EbtBlock && type.getTypeName() == "gl_PerVertex");
}

}  // namespace tosc
