// Operators and built-in functions. Most are one instruction; the rest are put together from those.

#include <glslang/SPIRV/GLSL.std.450.h>

#include <algorithm>
#include <numbers>
#include <stdexcept>

#include "platform/compiler/codegenerator.h"

namespace tosc {
namespace {

using enum KestrixOp;

// Pairs one opcode with the single KestrixOp that carries it out. The code is a spv::Op in
// kOperators but a GLSL.std.450 number in kFunctions; the two numberings overlap, so a table may
// only be searched with its own kind of number.
struct Row {
    uint32_t code;
    KestrixOp op;
    // Swapping the operands, unlike negating the opposite test, keeps an ordered comparison false
    // when an operand is NaN: !(a <= b) would be true there.
    bool exchanged = false;  // a > b is b < a
};

// clang-format off
constexpr Row kOperators[] = {
    {spv::OpConvertFToU, FToU}, {spv::OpConvertFToS, FToS}, {spv::OpConvertSToF, SToF}, {spv::OpConvertUToF, UToF},
    {spv::OpFNegate, FNegate}, {spv::OpFAdd, FAdd}, {spv::OpFSub, FSub}, {spv::OpFMul, FMul}, {spv::OpFDiv, FDiv},
    {spv::OpFMod, FMod}, {spv::OpVectorTimesScalar, FMul}, {spv::OpMatrixTimesScalar, FMul},
    {spv::OpSNegate, INegate}, {spv::OpIAdd, IAdd}, {spv::OpISub, ISub}, {spv::OpIMul, IMul},
    {spv::OpUDiv, UDiv}, {spv::OpSDiv, SDiv}, {spv::OpUMod, UMod}, {spv::OpSMod, SMod},
    {spv::OpIsNan, IsNan}, {spv::OpIsInf, IsInf}, {spv::OpSelect, Select},
    {spv::OpLogicalEqual, IEqual}, {spv::OpLogicalNotEqual, INotEqual}, {spv::OpLogicalOr, Or},
    {spv::OpLogicalAnd, And}, {spv::OpLogicalNot, LogicalNot}, {spv::OpIEqual, IEqual}, {spv::OpINotEqual, INotEqual},
    {spv::OpULessThan, ULess}, {spv::OpULessThanEqual, ULessEqual},
    {spv::OpUGreaterThan, ULess, true}, {spv::OpUGreaterThanEqual, ULessEqual, true},
    {spv::OpSLessThan, SLess}, {spv::OpSLessThanEqual, SLessEqual},
    {spv::OpSGreaterThan, SLess, true}, {spv::OpSGreaterThanEqual, SLessEqual, true},
    {spv::OpFOrdEqual, FEqual}, {spv::OpFUnordNotEqual, FNotEqual},
    {spv::OpFOrdLessThan, FLess}, {spv::OpFOrdLessThanEqual, FLessEqual},
    {spv::OpFOrdGreaterThan, FLess, true}, {spv::OpFOrdGreaterThanEqual, FLessEqual, true},
    {spv::OpShiftRightLogical, UShiftRight}, {spv::OpShiftRightArithmetic, SShiftRight},
    {spv::OpShiftLeftLogical, ShiftLeft}, {spv::OpBitwiseOr, Or}, {spv::OpBitwiseXor, Xor}, {spv::OpBitwiseAnd, And},
    {spv::OpNot, Not}, {spv::OpBitFieldSExtract, SExtract}, {spv::OpBitFieldUExtract, UExtract},
    {spv::OpBitReverse, BitReverse}, {spv::OpBitCount, BitCount},
};

// Round can share RoundEven because GLSL.std.450 leaves the direction of an exact half to the
// implementation, so 2.5 may become 2 for both.
constexpr Row kFunctions[] = {
    {GLSLstd450Round, RoundEven}, {GLSLstd450RoundEven, RoundEven}, {GLSLstd450Trunc, Trunc},
    {GLSLstd450FAbs, FAbs}, {GLSLstd450SAbs, SAbs}, {GLSLstd450FSign, FSign}, {GLSLstd450SSign, SSign},
    {GLSLstd450Floor, Floor}, {GLSLstd450Ceil, Ceil}, {GLSLstd450Fract, Fract},
    {GLSLstd450Sin, Sin}, {GLSLstd450Cos, Cos}, {GLSLstd450Tan, Tan}, {GLSLstd450Asin, Asin}, {GLSLstd450Acos, Acos},
    {GLSLstd450Atan, Atan}, {GLSLstd450Atan2, Atan2}, {GLSLstd450Sinh, Sinh}, {GLSLstd450Cosh, Cosh},
    {GLSLstd450Tanh, Tanh}, {GLSLstd450Asinh, Asinh}, {GLSLstd450Acosh, Acosh}, {GLSLstd450Atanh, Atanh},
    {GLSLstd450Pow, Pow}, {GLSLstd450Exp, Exp}, {GLSLstd450Log, Log}, {GLSLstd450Exp2, Exp2}, {GLSLstd450Log2, Log2},
    {GLSLstd450Sqrt, Sqrt}, {GLSLstd450InverseSqrt, InverseSqrt},
    {GLSLstd450FMin, FMin}, {GLSLstd450UMin, UMin}, {GLSLstd450SMin, SMin},
    {GLSLstd450FMax, FMax}, {GLSLstd450UMax, UMax}, {GLSLstd450SMax, SMax},
    {GLSLstd450FMix, FMix}, {GLSLstd450Step, Step}, {GLSLstd450SmoothStep, SmoothStep}, {GLSLstd450Fma, FMad},
    {GLSLstd450Ldexp, Ldexp}, {GLSLstd450FindILsb, FindLsb}, {GLSLstd450FindSMsb, SFindMsb},
    {GLSLstd450FindUMsb, UFindMsb},
};
// clang-format on

struct PackingRow {
    uint32_t pack, unpack;
    KestrixPacking packing;
    uint32_t components;
};
// Extended finds a row by either of its two numbers. Packing turns that many components into one
// word and unpacking does the reverse, so Unorm4x8 goes from four values to one and back.
constexpr PackingRow kPackings[] = {
    {GLSLstd450PackUnorm4x8, GLSLstd450UnpackUnorm4x8, KestrixPacking::Unorm4x8, 4},
    {GLSLstd450PackSnorm4x8, GLSLstd450UnpackSnorm4x8, KestrixPacking::Snorm4x8, 4},
    {GLSLstd450PackUnorm2x16, GLSLstd450UnpackUnorm2x16, KestrixPacking::Unorm2x16, 2},
    {GLSLstd450PackSnorm2x16, GLSLstd450UnpackSnorm2x16, KestrixPacking::Snorm2x16, 2},
    {GLSLstd450PackHalf2x16, GLSLstd450UnpackHalf2x16, KestrixPacking::Half2x16, 2},
};

}  // namespace

// The rows of a window run against the y of GL.
Value CodeGenerator::Derivative(Op op, Value value) {
    Value result = code.Allocate(value.count);
    code.Emit({op, 0, value.count, result.reg, value.reg});
    // Differences are taken between neighbouring invocations, so the header has to ask for quads
    // whenever a derivative is emitted.
    code.header.flags |= kKestrixCodeQuads;
    // Only the y derivative depends on which way the rows run, so x is returned without the extra
    // multiplication.
    return op == DerivativeX ? result
                             : code.Compute(FMul, result, Named(ToscNamedConstant::FramebufferYDirection));
}

// Matrices lie column after column in consecutive components. The result is the sum of the
// columns, each scaled by its component of the vector; MatrixTimesMatrix calls this once for each
// column of its right operand.
Value CodeGenerator::MatrixTimesVector(Value matrix, Value vector) {
    // The vector has one component per column, so 12 components and a vector of 4 give 3 rows. The
    // max keeps an empty vector from dividing by zero.
    uint32_t rows = matrix.count / std::max(vector.count, 1u);
    Value result = code.Compute(FMul, matrix.Part(0, rows), vector[0]);
    for (uint32_t i = 1; i < vector.count; ++i) {
        // The running sum is both an operand and the destination, so no further registers are
        // allocated for each column.
        code.ComputeInto(result, FMad, matrix.Part(i * rows, rows), vector[i], result);
    }
    return result;
}

// Of what remains of a square matrix when only the columns and rows in the two masks are kept.
Value CodeGenerator::Determinant(Value matrix, uint32_t size, uint32_t columns, uint32_t rows) {
    // Expands along the lowest column still kept. Both masks must have the same number of bits,
    // since each level of the recursion clears one in each.
    uint32_t column = std::countr_zero(columns);
    // One column and one row are left, so the determinant is that single element.
    if (std::has_single_bit(columns)) return matrix[column * size + std::countr_zero(rows)];
    Value sum = code.Float(0);
    bool negative = false;
    // The sign alternates over the rows that are kept, not over the row numbers: with rows 0 and 2
    // left, row 0 is added and row 2 subtracted, though both are even. Minors are emitted anew for
    // each use, so size 4 asks for 4 * (1 + 9) = 40 multiplications.
    for (uint32_t row = 0; row < size; ++row) {
        if (!(rows >> row & 1)) continue;
        Value minor = Determinant(matrix, size, columns & ~(1u << column), rows & ~(1u << row));
        sum =
            code.Compute(negative ? FSub : FAdd, sum, code.Compute(FMul, matrix[column * size + row], minor));
        negative = !negative;
    }
    return sum;
}

// Divides the adjugate by the determinant, which must not be zero. A 2x2 matrix stored as {a, b,
// c, d} becomes {d, -b, -c, a} / (a * d - b * c).
Value CodeGenerator::Inverse(Value matrix, uint32_t size) {
    uint32_t all = (1u << size) - 1;
    std::vector<Value> cofactors;
    for (uint32_t column = 0; column < size; ++column) {
        for (uint32_t row = 0; row < size; ++row) {
            // The adjugate is the transpose of the cofactors, so the element at this column and
            // row leaves out the matrix column numbered row and the matrix row numbered column.
            Value minor = Determinant(matrix, size, all & ~(1u << row), all & ~(1u << column));
            cofactors.push_back((column + row) % 2 ? code.Compute(FNegate, minor) : minor);
        }
    }
    Value adjugate = code.Join(cofactors);
    return code.Compute(FDiv, adjugate, Determinant(matrix, size, all, all));
}

// Tries the table of single instructions first and then builds the rest from several. An empty
// result means that nothing was emitted here, either because function is not set or because the op
// is not one of these.
std::optional<Value> CodeGenerator::Arithmetic(In in) {
    if (!function) return std::nullopt;
    // Words 0 and 1 are the result type and the result id, so operands start at word 2. A missing
    // one becomes an empty Value, which lets the table pass c even for operators with fewer
    // operands.
    auto operand = [&](size_t i) { return 2 + i < in.size() ? ValueOf(in[2 + i]) : Value{}; };
    Value a = operand(0), b = operand(1), c = operand(2);
    if (const Row* row = std::ranges::find(kOperators, in.op, &Row::code); row != std::end(kOperators)) {
        return row->exchanged ? code.Compute(row->op, b, a) : code.Compute(row->op, a, b, c);
    }

    const SpirvType& type = module.Type(in[0]);
    std::vector<Value> parts;
    auto collect = [&](uint32_t count, auto part) {
        for (uint32_t i = 0; i < count; ++i) parts.push_back(part(i));
        return code.Join(parts);
    };
    // The results of two parts are structures of two members.
    auto pair = [&](Value first, Value second) { return code.Join({first, second}); };
    switch (in.op) {
        case spv::OpDot:
            return code.Dot(a, b);
        case spv::OpMatrixTimesVector:
            return MatrixTimesVector(a, b);
        case spv::OpVectorTimesMatrix:
            // Each component is the dot product of the vector with one column, and a column has as
            // many components as the vector.
            return collect(type.length,
                           [&](uint32_t i) { return code.Dot(a, b.Part(i * a.count, a.count)); });
        case spv::OpMatrixTimesMatrix: {
            // The columns of the left matrix match the rows of the right one, so this is also the
            // length of a column of b.
            uint32_t inner = TypeOf(in[2]).length;
            return collect(type.length,
                           [&](uint32_t i) { return MatrixTimesVector(a, b.Part(i * inner, inner)); });
        }
        case spv::OpOuterProduct:
            return collect(b.count, [&](uint32_t i) { return code.Compute(FMul, a, b[i]); });
        case spv::OpTranspose: {
            // The source's column count is the result's row count, and type.length is the source's
            // row count. For a source of 2 columns and 3 rows, component 1 of the result reads a[1
            // * 3 + 0], the top of the second column.
            uint32_t rows = std::max(TypeOf(in[2]).length, 1u);
            return collect(a.count, [&](uint32_t i) { return a[i % rows * type.length + i / rows]; });
        }
        case spv::OpAny:
        case spv::OpAll: {
            Value result = a[0];
            for (uint32_t i = 1; i < a.count; ++i)
                result = code.Compute(in.op == spv::OpAny ? Or : And, result, a[i]);
            return result;
        }
        case spv::OpIAddCarry: {
            Value sum = code.Compute(IAdd, a, b);
            // An unsigned sum that wrapped is smaller than either operand: 0xffffffff + 2 gives 1,
            // which is below a, so the carry is set.
            return pair(sum, code.Compute(ULess, sum, a));
        }
        case spv::OpISubBorrow:
        case spv::OpUMulExtended:
        case spv::OpSMulExtended: {
            // A borrow happens exactly when a is below b, so the second member compares the
            // operands and does not need the difference. The products differ only in their high
            // word, as the low 32 bits are the same for signed and unsigned factors.
            bool subtracts = in.op == spv::OpISubBorrow;
            Value low = code.Compute(subtracts ? ISub : IMul, a, b);
            return pair(low, code.Compute(subtracts                      ? ULess
                                          : in.op == spv::OpUMulExtended ? UMulHigh
                                                                         : SMulHigh,
                                          a, b));
        }
        case spv::OpBitFieldInsert: {
            // Extracting from all ones gives as many low ones as there are bits to insert. A count
            // of 8 and an offset of 4 give 0xff and then the mask 0xff0.
            Value ones = code.Compute(UExtract, code.Constant(~0u), code.Constant(0), operand(3));
            Value mask = code.Compute(ShiftLeft, ones, c);
            // Flipping a where it differs from the shifted b, but only under the mask, takes those
            // bits from b and leaves the others as they were.
            Value differences = code.Compute(Xor, a, code.Compute(ShiftLeft, b, c));
            return code.Compute(Xor, a, code.Compute(And, differences, mask));
        }
        case spv::OpDPdx:
            return Derivative(DerivativeX, a);
        case spv::OpDPdy:
            return Derivative(DerivativeY, a);
        case spv::OpFwidth: {
            // The absolute values also remove the sign that Derivative applies to y.
            Value across = code.Compute(FAbs, Derivative(DerivativeX, a));
            return code.Compute(FAdd, across, code.Compute(FAbs, Derivative(DerivativeY, a)));
        }
        default:
            return std::nullopt;
    }
}

// Handles the GLSL.std.450 functions: tables first, then sequences built by hand. Word 3 names the
// function and its operands start at word 4. A function found in none of these places throws.
Value CodeGenerator::Extended(In in) {
    constexpr size_t kFirst = 4;
    uint32_t name = in[3];
    // The operands that are pointers have no value.
    auto operand = [&](size_t i) {
        // Pointer operands are left empty here; the cases that need one, such as Modf and the
        // interpolations, read its id from the instruction instead.
        return kFirst + i < in.size() && !pointers.contains(in[kFirst + i]) ? ValueOf(in[kFirst + i])
                                                                            : Value{};
    };
    Value a = operand(0), b = operand(1), c = operand(2);
    if (const Row* row = std::ranges::find(kFunctions, name, &Row::code); row != std::end(kFunctions)) {
        return code.Compute(row->op, a, b, c);
    }
    for (const PackingRow& row : kPackings) {
        if (name != row.pack && name != row.unpack) continue;
        Value result = code.Allocate(name == row.pack ? 1 : row.components);
        code.Emit(
            {name == row.pack ? Pack : Unpack, uint16_t(row.packing), row.components, result.reg, a.reg});
        return result;
    }

    auto length = [&](Value v) { return code.Compute(Sqrt, code.Dot(v, v)); };
    auto isNegative = [&](Value v) { return code.Compute(FLess, v, code.Float(0)); };
    switch (name) {
        case GLSLstd450Radians:
            return code.Compute(FMul, a, code.Float(std::numbers::pi / 180));
        case GLSLstd450Degrees:
            return code.Compute(FMul, a, code.Float(180 / std::numbers::pi));
        // The upper bound is applied last, so it wins if the bounds are crossed. The three clamps
        // differ only in how they compare, which matters for integers with the top bit set.
        case GLSLstd450FClamp:
            return code.Compute(FMin, code.Compute(FMax, a, b), c);
        case GLSLstd450UClamp:
            return code.Compute(UMin, code.Compute(UMax, a, b), c);
        case GLSLstd450SClamp:
            return code.Compute(SMin, code.Compute(SMax, a, b), c);
        case GLSLstd450Modf: {
            // Truncation goes towards zero, so both parts keep the sign of a: -1.25 stores -1 and
            // returns -0.25.
            Value whole = code.Compute(Trunc, a);
            Store(pointers.at(in[kFirst + 1]), whole);
            return code.Compute(FSub, a, whole);
        }
        case GLSLstd450FrexpStruct:
            return code.Join({code.Compute(Significand, a), code.Compute(Exponent, a)});
        case GLSLstd450Determinant:
        case GLSLstd450MatrixInverse: {
            // A square matrix has as many rows as its type has columns. The clamp keeps the size
            // within 2 to 4, and the mask has one bit for each column or row.
            uint32_t size = std::clamp(TypeOf(in[kFirst]).length, 2u, 4u), all = (1u << size) - 1;
            return name == GLSLstd450Determinant ? Determinant(a, size, all, all) : Inverse(a, size);
        }
        case GLSLstd450Length:
            return length(a);
        case GLSLstd450Distance:
            return length(code.Compute(FSub, a, b));
        case GLSLstd450Normalize:
            return code.Compute(FDiv, a, length(a));
        case GLSLstd450Cross: {
            // a * b.yzx - a.yzx * b has the components in the order z, x, y.
            auto turned = [&](Value v) { return code.Join({v.Part(1, 2), v[0]}); };
            Value first = code.Compute(FMul, a, turned(b));
            // The last turn restores x, y, z. For (1, 0, 0) and (0, 1, 0) the difference is (1, 0,
            // 0), which turns into (0, 0, 1).
            return turned(code.Compute(FSub, first, code.Compute(FMul, turned(a), b)));
        }
        case GLSLstd450FaceForward: {
            Value facing = isNegative(code.Dot(c, b));
            return code.Compute(Select, facing, a, code.Compute(FNegate, a));
        }
        case GLSLstd450Reflect:
            // This is a - 2 * dot(b, a) * b with a single multiply-add at the end. For a = (1, -1)
            // and b = (0, 1) the factor is 2 and the result (1, 1).
            return code.Compute(FMad, b, code.Compute(FMul, code.Dot(b, a), code.Float(-2)), a);
        case GLSLstd450Refract: {
            Value cosine = code.Dot(b, a), one = code.Float(1), etaSquared = code.Compute(FMul, c, c);
            Value sineSquared = code.Compute(FSub, one, code.Compute(FMul, cosine, cosine));
            // A negative k means total reflection. With a ratio of 1.5 and a cosine of -0.5, k is
            // 1 - 2.25 * 0.75 = -0.6875.
            Value k = code.Compute(FSub, one, code.Compute(FMul, etaSquared, sineSquared));
            Value alongNormal = code.Compute(FMul, b, code.Compute(FMad, c, cosine, code.Compute(Sqrt, k)));
            Value refracted = code.Compute(FSub, code.Compute(FMul, a, c), alongNormal);
            // The root of a negative k is no number, but both sides are computed without a branch
            // and the select then discards it for zero.
            return code.Compute(Select, isNegative(k), code.Float(0), refracted);
        }
        case GLSLstd450InterpolateAtCentroid:
            return InterpolateAt(in[kFirst], KestrixPlace::Centroid, {});
        case GLSLstd450InterpolateAtSample:
            return InterpolateAt(in[kFirst], KestrixPlace::Sample, b);
        case GLSLstd450InterpolateAtOffset: {
            // The offset is given with the y of GL, so it needs the same correction as the y
            // derivative.
            Value down = code.Compute(FMul, b[1], Named(ToscNamedConstant::FramebufferYDirection));
            return InterpolateAt(in[kFirst], KestrixPlace::Offset, code.Join({b[0], down}));
        }
    }
    throw std::invalid_argument("function");
}

}  // namespace tosc
