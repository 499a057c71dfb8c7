// The instructions that work component by component. Where the language leaves a result undefined, they give
// some value and never trap.

#include <algorithm>
#include <cmath>

#include "platform/gpu/gpushader.h"

namespace gpu {
namespace {

// `operation` returns a float, an integer or a truth value.
template <typename Operation>
void Apply(const KestrixInstruction& in, Registers registers, size_t invocations, Operation operation) {
    // The values of one component for all invocations lie side by side, and the next component
    // follows `stride` words later. Each of the mode's lowest three bits holds one operand at its
    // first component: with mode 2 and a count of 3, all three components of `a` meet the same
    // component of `b`.
    const Word *a = &registers[in.a], *b = &registers[in.b], *c = &registers[in.c];
    const size_t step = registers.stride;
    const size_t stepA = in.mode & 1 ? 0 : step, stepB = in.mode & 2 ? 0 : step,
                 stepC = in.mode & 4 ? 0 : step;
    // All three operands are read whatever the operation uses, so an unused one must still name a
    // register that exists.
    for (Word *d = &registers[in.d], *end = d + in.count * step; d != end;
         d += step, a += stepA, b += stepB, c += stepC) {
        auto run = [&](size_t i) {
            // The type of the result decides how it is stored: a float by its value, the others as
            // 32 bits, so that true becomes 1, -1 becomes 0xFFFFFFFF and of 64 bits the lower half
            // stays.
            auto result = operation(a[i], b[i], c[i]);
            if constexpr (std::is_floating_point_v<decltype(result)>) {
                d[i].f = result;
            } else {
                d[i].u = result;
            }
        };
        if (invocations == 1) {  // spares it the way into a vectorised loop
            run(0);
            continue;
        }
#pragma GCC ivdep  // registers don't overlap
        for (size_t i = 0; i < invocations; ++i) run(i);
    }
}

// An x of 0.25 between 0 and 1 gives 0.0625 * 2.5 = 0.15625. With equal edges the division gives
// an infinity for any other x, which the clamp turns into 0 or 1.
float SmoothStep(float low, float high, float x) {
    float t = std::clamp((x - low) / (high - low), 0.0f, 1.0f);
    return t * t * (3 - 2 * t);
}

// Matches the operation Exponent below: 8 is split into 0.5 here and 4 there, and 0 into 0 and 0.
float Significand(float value) {
    int exponent;
    return std::frexp(value, &exponent);
}

// The position wraps at 32 and the count stops there, as C++ leaves shifts beyond the width
// undefined. From 0xABCD, 8 bits from bit 4 on are 0xBC.
uint32_t UnsignedField(uint32_t value, uint32_t first, uint32_t count) {
    return Bits(value, first % 32, std::min(count, 32u));
}

// A field without bits has no sign to spread, so it gives 0. From 0xF0, 4 bits from bit 4 on are
// -1.
int32_t SignedField(uint32_t value, uint32_t first, uint32_t count) {
    return count ? SignExtend(value >> first % 32, std::min(count, 32u)) : 0;
}

uint32_t Reverse(uint32_t value) {
    uint32_t reversed = 0;
    for (uint32_t bit = 0; bit < 32; ++bit) reversed |= Bits(value, bit) << (31 - bit);
    return reversed;
}

}  // namespace

// False means that the operation isn't handled here and that no register was written.
bool ExecuteArithmetic(const KestrixInstruction& in, Registers registers, size_t invocations) {
// Gives each operation a loop of its own in Apply. The type of the expression matters there: FSign
// needs its cast to float, or 1 would be stored as the integer's bits.
#define OPERATION(name, result)                                                           \
    case KestrixOp::name:                                                                 \
        Apply(in, registers, invocations, [](Word a, Word b, Word c) { return result; }); \
        return true;

    // clang-format off
    switch (in.op) {
        // FMod rounds down, so the result follows the sign of the divisor: -1 and 3 give 2. FMin
        // and FMax pass over a NaN when the other operand is a number. Conversions to integers
        // saturate as double, since a float can't hold INT32_MAX. Signed division runs in 64 bits
        // because INT32_MIN / -1 would overflow and could trap; cut to 32 bits it gives INT32_MIN.
        // A divisor of 0 gives all bits set. Without a bit to find, the searches give -1, and
        // SFindMsb does so for both 0 and -1.
        OPERATION(Move, a.u)
        OPERATION(Select, a.u ? b.u : c.u)

        OPERATION(FNegate, -a.f)
        OPERATION(FAbs, std::fabs(a.f))
        OPERATION(FSign, float((a.f > 0) - (a.f < 0)))
        OPERATION(FAdd, a.f + b.f)
        OPERATION(FSub, a.f - b.f)
        OPERATION(FMul, a.f * b.f)
        OPERATION(FDiv, a.f / b.f)
        OPERATION(FMod, a.f - b.f * std::floor(a.f / b.f))
        OPERATION(FMad, a.f * b.f + c.f)
        OPERATION(FMin, b.f < a.f || std::isnan(a.f) ? b.f : a.f)
        OPERATION(FMax, b.f > a.f || std::isnan(a.f) ? b.f : a.f)
        OPERATION(FMix, a.f * (1 - c.f) + b.f * c.f)
        OPERATION(Floor, std::floor(a.f))
        OPERATION(Ceil, std::ceil(a.f))
        OPERATION(Trunc, std::trunc(a.f))
        OPERATION(RoundEven, std::nearbyint(a.f))
        OPERATION(Fract, a.f - std::floor(a.f))
        OPERATION(Sqrt, std::sqrt(a.f))
        OPERATION(InverseSqrt, 1 / std::sqrt(a.f))
        OPERATION(Pow, std::pow(a.f, b.f))
        OPERATION(Exp, std::exp(a.f))
        OPERATION(Log, std::log(a.f))
        OPERATION(Exp2, std::exp2(a.f))
        OPERATION(Log2, std::log2(a.f))
        OPERATION(Sin, std::sin(a.f))
        OPERATION(Cos, std::cos(a.f))
        OPERATION(Tan, std::tan(a.f))
        OPERATION(Asin, std::asin(a.f))
        OPERATION(Acos, std::acos(a.f))
        OPERATION(Atan, std::atan(a.f))
        OPERATION(Atan2, std::atan2(a.f, b.f))
        OPERATION(Sinh, std::sinh(a.f))
        OPERATION(Cosh, std::cosh(a.f))
        OPERATION(Tanh, std::tanh(a.f))
        OPERATION(Asinh, std::asinh(a.f))
        OPERATION(Acosh, std::acosh(a.f))
        OPERATION(Atanh, std::atanh(a.f))
        OPERATION(Step, b.f < a.f ? 0.0f : 1.0f)
        OPERATION(SmoothStep, SmoothStep(a.f, b.f, c.f))
        OPERATION(Ldexp, std::ldexp(a.f, b.i))
        OPERATION(Significand, Significand(a.f))
        OPERATION(Exponent, a.f != 0 && std::isfinite(a.f) ? std::ilogb(a.f) + 1 : 0)
        OPERATION(IsNan, std::isnan(a.f))
        OPERATION(IsInf, std::isinf(a.f))
        OPERATION(FEqual, a.f == b.f)
        OPERATION(FNotEqual, a.f != b.f)
        OPERATION(FLess, a.f < b.f)
        OPERATION(FLessEqual, a.f <= b.f)
        OPERATION(FToS, int64_t(Saturate<double>(a.f, INT32_MIN, INT32_MAX)))
        OPERATION(FToU, int64_t(Saturate<double>(a.f, 0, UINT32_MAX)))
        OPERATION(SToF, float(a.i))
        OPERATION(UToF, float(a.u))

        OPERATION(INegate, -a.u)
        OPERATION(IAdd, a.u + b.u)
        OPERATION(ISub, a.u - b.u)
        OPERATION(IMul, a.u * b.u)
        OPERATION(SAbs, a.i < 0 ? -a.u : a.u)
        OPERATION(SSign, (a.i > 0) - (a.i < 0))
        OPERATION(SDiv, b.i ? int64_t(a.i) / b.i : -1)
        OPERATION(UDiv, b.u ? a.u / b.u : ~0u)
        OPERATION(SMod, b.i ? int64_t(a.i) % b.i : -1)
        OPERATION(UMod, b.u ? a.u % b.u : ~0u)
        OPERATION(SMulHigh, int64_t(a.i) * b.i >> 32)
        OPERATION(UMulHigh, uint64_t(a.u) * b.u >> 32)
        OPERATION(SMin, std::min(a.i, b.i))
        OPERATION(SMax, std::max(a.i, b.i))
        OPERATION(UMin, std::min(a.u, b.u))
        OPERATION(UMax, std::max(a.u, b.u))
        OPERATION(IEqual, a.u == b.u)
        OPERATION(INotEqual, a.u != b.u)
        OPERATION(SLess, a.i < b.i)
        OPERATION(SLessEqual, a.i <= b.i)
        OPERATION(ULess, a.u < b.u)
        OPERATION(ULessEqual, a.u <= b.u)
        OPERATION(And, a.u & b.u)
        OPERATION(Or, a.u | b.u)
        OPERATION(Xor, a.u ^ b.u)
        OPERATION(Not, ~a.u)
        OPERATION(LogicalNot, !a.u)
        OPERATION(ShiftLeft, a.u << b.u % 32)
        OPERATION(SShiftRight, a.i >> b.u % 32)
        OPERATION(UShiftRight, a.u >> b.u % 32)
        OPERATION(SExtract, SignedField(a.u, b.u, c.u))
        OPERATION(UExtract, UnsignedField(a.u, b.u, c.u))
        OPERATION(BitReverse, Reverse(a.u))
        OPERATION(BitCount, std::popcount(a.u))
        OPERATION(FindLsb, a.u ? std::countr_zero(a.u) : -1)
        OPERATION(SFindMsb, 31 - std::countl_zero(a.i < 0 ? ~a.u : a.u))
        OPERATION(UFindMsb, 31 - std::countl_zero(a.u))
        case KestrixOp::Dot:
            // The sum builds up in the single register `d`, which is written before the later
            // components are read and so must not be one of them. A mode of 0 is passed on, so
            // that of the instruction has no effect here.
            ExecuteArithmetic({KestrixOp::FMul, 0, 1, in.d, in.a, in.b}, registers, invocations);
            // The product above is the first term: (1, 2, 3) and (4, 5, 6) go through 4 and 14 to
            // 32.
            for (uint32_t i = 1; i < in.count; ++i)
                ExecuteArithmetic({KestrixOp::FMad, 0, 1, in.d, in.a + i, in.b + i, in.d}, registers,
                                  invocations);
            return true;
        default:
            return false;
    }
        // clang-format on
#undef OPERATION
}

}  // namespace gpu
