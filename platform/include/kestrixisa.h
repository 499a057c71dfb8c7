#pragma once

#include <cstddef>
#include <cstdint>

// The code that the compiler stand-in makes of a linked shader, and that the GPU stand-in runs. The driver
// only carries it from one to the other.
//
// An invocation has one file of 32-bit registers. The first of them are the hardware registers that the
// records of voskhwshader.h name: attributes and system values arrive there, and results are taken from
// there. The code is a header, the setup instructions and the main instructions. The setup runs once for a
// draw, and sets registers that the main instructions only read. In the others an invocation finds whatever
// an earlier one has left. Truth values are 0 and 1.

constexpr uint32_t kKestrixCodeTag = 0x4153494B;  // "KISA"
constexpr uint32_t kKestrixHardwareRegisters = 256;

// Bounds on the code of one shader.
constexpr uint32_t kKestrixMaxRegisters = 1u << 24;
constexpr uint32_t kKestrixMaxInstructions = 1u << 22;

// KestrixCodeHeader::flags, of a fragment shader.
constexpr uint32_t kKestrixCodeQuads = 1u << 0;  // takes derivatives, and so needs helper invocations
constexpr uint32_t kKestrixCodePerSample = 1u << 1;
// Of a compute or tessellation control shader.
constexpr uint32_t kKestrixCodeBarriers = 1u << 2;

struct KestrixCodeHeader {
    uint32_t tag;
    uint32_t flags;
    uint32_t setupLength, mainLength;  // instructions
    uint32_t registers;
    uint32_t sharedBytes;
    uint32_t counterAddresses;  // the register at which the 64-bit addresses of the counter buffers begin
};
constexpr uint32_t kKestrixCounterBindings = 6;
constexpr uint32_t kKestrixUniformBindings = 84, kKestrixStorageBindings = 24;

// Operations on `count` components: d[i] = operation(a[i], b[i], c[i]). Bits 0 to 2 of `mode` make a, b or
// c one value for all components.
// clang-format off
#define KESTRIX_ARITHMETIC_LIST(X)                                                                            \
    X(Move) X(Select)                                                                                         \
    X(FNegate) X(FAbs) X(FSign) X(FAdd) X(FSub) X(FMul) X(FDiv) X(FMod) X(FMad) X(FMin) X(FMax) X(FMix)       \
    X(Floor) X(Ceil) X(Trunc) X(RoundEven) X(Fract) X(Sqrt) X(InverseSqrt) X(Pow) X(Exp) X(Log) X(Exp2)       \
    X(Log2) X(Sin) X(Cos) X(Tan) X(Asin) X(Acos) X(Atan) X(Atan2) X(Sinh) X(Cosh) X(Tanh) X(Asinh) X(Acosh)   \
    X(Atanh) X(Step) X(SmoothStep) X(Ldexp) X(Significand) X(Exponent) X(IsNan) X(IsInf)                      \
    X(FEqual) X(FNotEqual) X(FLess) X(FLessEqual) X(FToS) X(FToU) X(SToF) X(UToF)                             \
    X(INegate) X(IAdd) X(ISub) X(IMul) X(SAbs) X(SSign) X(SDiv) X(UDiv) X(SMod) X(UMod) X(SMulHigh)           \
    X(UMulHigh) X(SMin) X(SMax) X(UMin) X(UMax) X(IEqual) X(INotEqual) X(SLess) X(SLessEqual) X(ULess)        \
    X(ULessEqual) X(And) X(Or) X(Xor) X(Not) X(LogicalNot) X(ShiftLeft) X(SShiftRight) X(UShiftRight)         \
    X(SExtract) X(UExtract) X(BitReverse) X(BitCount) X(FindLsb) X(SFindMsb) X(UFindMsb)
// clang-format on

// d, a, b and c are registers. Jumps count instructions from the start of the main code.
#define KESTRIX_OTHER_LIST(X)                                                                              \
    X(End)           /* of the setup, or of an invocation */                                               \
    X(Jump)          /* to `immediate` */                                                                  \
    X(JumpIf)        /* a */                                                                               \
    X(Call)          /* `immediate`; d receives where to return to */                                      \
    X(Return)        /* to a */                                                                            \
    X(Discard)       /* the fragment */                                                                    \
    X(Immediate)     /* d = `immediate` */                                                                 \
    X(Index)         /* d = a + min(b, c) * `immediate` */                                                 \
    X(LoadIndirect)  /* d = the registers from a + `immediate` on */                                       \
    X(StoreIndirect) /* the registers from a + `immediate` on = b */                                       \
    X(LoadConstant)  /* d = the stage's constants from word `immediate` on */                              \
    X(Load)          /* d = memory; `mode` is its KestrixSpace, a the slot, b + `immediate` the byte */    \
    X(Store)         /* memory = c */                                                                      \
    X(Atomic)        /* d = memory, then KestrixAtomic `count` with c, and the comparator behind c */      \
    X(Dot)           /* of a and b; d is none of their registers */                                        \
    X(Pack)          /* d = a as one word of the KestrixPacking `mode` */                                  \
    X(Unpack)        /* the reverse */                                                                     \
    X(TextureFetch)  /* d = 4 channels; a is a KestrixTextureArguments with integers */                    \
    X(TextureSample) /* as TextureFetch with floats; kKestrixTexture... flags in `mode` */                 \
    X(TextureGather) /* as TextureSample */                                                                \
    X(TextureSize)   /* d = width, height, depth or layers of slot a, level b */                           \
    X(ImageRead)     /* d = 4 channels of slot a at the 3 coordinates b; `mode` is a KestrixSpace */       \
    X(ImageWrite)    /* of c */                                                                            \
    X(ImageSize)     /* d = width, height, depth or layers */                                              \
    X(Interpolate)   /* d = the varyings from component `immediate` on, at the KestrixPlace `mode` of a */ \
    X(SampleCount)   /* d = samples of a pixel of the targets */                                           \
    X(IsHelper)      /* d = whether the invocation only serves derivatives */                              \
    X(Layer)         /* d = the layer that the fragment belongs to */                                      \
    X(PrimitiveId)   /* d = the number of the input primitive or patch */                                  \
    X(EmitVertex)    /* of a geometry shader, with the outputs as they are in their registers */           \
    X(EndPrimitive)                                                                                        \
    X(FetchPixel)    /* d = 4 channels of texture slot a at the fragment's own position and sample */      \
    X(BlendAdvanced) /* d = a over b, by the equation whose bit is set in c */                             \
    /* Here the invocations of a quad or of a work group wait for each other. */                           \
    X(SampleInQuad) /* TextureSample, with the gradients taken from the quad and `lod` as a bias */        \
    X(DerivativeX)  /* of a */                                                                             \
    X(DerivativeY)                                                                                         \
    X(Barrier)

enum class KestrixOp : uint16_t {
#define KESTRIX_OP(name) name,
    KESTRIX_ARITHMETIC_LIST(KESTRIX_OP) KESTRIX_OTHER_LIST(KESTRIX_OP)
#undef KESTRIX_OP
        Count
};

struct KestrixInstruction {
    KestrixOp op;
    uint16_t mode;
    uint32_t count;
    uint32_t d, a, b, c;
    uint32_t immediate;
};

// The slot of a counter is its binding; the place in an image is 3 coordinates instead of a byte. The slot of
// an input vertex is its number in the primitive; that of Memory is a GPU address, in two registers.
enum class KestrixSpace : uint16_t {
    Uniform,
    Storage,
    Shared,
    Counter,
    Image,
    BufferImage,
    InputVertex,
    Memory,
};

// The built-in values of a vertex in gl_in or gl_out. An input vertex begins with its varyings, and these
// follow, wherever the stage before has put them.
struct KestrixVertexBuiltIns {
    float position[4];
    float pointSize[4];  // one of them
    float clipDistances[8];
    float cullDistances[8];
};
constexpr uint32_t kKestrixVertexBuiltIns = 512;

enum class KestrixAtomic : uint32_t { Add, SMin, UMin, SMax, UMax, And, Or, Xor, Exchange, CompareExchange };

enum class KestrixPacking : uint16_t { Unorm4x8, Snorm4x8, Unorm2x16, Snorm2x16, Half2x16 };

// Where in its pixel a varying is evaluated. Sample and Offset take an argument.
enum class KestrixPlace : uint16_t { Center, Centroid, Sample, Offset, OwnSample };
constexpr uint16_t kKestrixNoPerspective = 1u << 8;  // is added to the place

// Consecutive registers.
struct KestrixTextureArguments {
    uint32_t slot;
    uint32_t position[3];
    uint32_t layer;
    uint32_t lod;
    uint32_t reference;
    uint32_t offset[3];
    uint32_t gradients[2][3];
    uint32_t sample;  // or the channel to gather
};
constexpr uint32_t kKestrixTextureArgumentWords = sizeof(KestrixTextureArguments) / sizeof(uint32_t);
// The register of an argument, counted from the first.
#define KESTRIX_ARGUMENT(field) uint32_t(offsetof(KestrixTextureArguments, field) / sizeof(uint32_t))

constexpr uint16_t kKestrixTextureVolume = 1u << 0;
constexpr uint16_t kKestrixTextureCube = 1u << 1;
constexpr uint16_t kKestrixTextureCompare = 1u << 2;
constexpr uint16_t kKestrixTextureGradients = 1u << 3;
