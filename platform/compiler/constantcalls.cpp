// A call of a built-in function is constant if its arguments are: it may size an array or be the value of a
// constant. glslang works out most such calls. The others are worked out here: the linker puts AddCall in the
// place of the function by which the parser adds a call to its tree.

#include <glslang/MachineIndependent/localintermediate.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <optional>
#include <vector>

using namespace glslang;

namespace tosc {
namespace {

// The 32 bits of one component, read through whichever member the function needs. The converting
// constructors let the cases of Call::Component return a float, a signed or an unsigned number as
// it comes.
union Word {
    float f;
    int32_t i;
    uint32_t u;

    Word(float value) : f(value) {}
    Word(int32_t value) : i(value) {}
    Word(uint32_t value = 0) : u(value) {}
};
using Words = std::vector<Word>;

// `count` bits from `first` on. Where the language leaves the result undefined, it is some value.
uint32_t Field(uint32_t value, uint32_t first, uint32_t count) {
    // Taking `first` modulo 32 keeps the shift defined, and the 64-bit mask lets a count of 32
    // select the whole word. For example, Field(0xABCD, 4, 8) is 0xABC & 0xFF, which is 0xBC.
    return value >> first % 32 & ((uint64_t(1) << std::min(count, 32u)) - 1);
}
int32_t SignedField(uint32_t value, uint32_t first, uint32_t count) {
    // The field's top bit is moved to bit 31 and the shift back copies it downwards: four bits of
    // value 0xF become 0xF0000000 and then -1. The clamp keeps the shift below 32 for a count of
    // 0, where the result is 0.
    const uint32_t above = 32 - std::clamp(count, 1u, 32u);
    return int32_t(Field(value, first, count) << above) >> above;
}
uint32_t Reverse(uint32_t value) {
    uint32_t reversed = 0;
    for (uint32_t bit = 0; bit < 32; ++bit) reversed |= Field(value, bit, 1) << (31 - bit);
    return reversed;
}

uint32_t ToHalf(float value) {
    // The conversion to _Float16 does the rounding, and the cast then takes the bits: 1.0 gives
    // 0x3C00.
    return std::bit_cast<uint16_t>(_Float16(value));
}
float FromHalf(uint32_t half) {
    return std::bit_cast<_Float16>(uint16_t(half));
}
uint32_t Pack(const Words& values, float least, float one) {
    // The number of values sets the width, 16 bits for two and 8 for four, so `values` mustn't be
    // empty. The first value takes the lowest bits.
    uint32_t packed = 0, width = 32 / values.size();
    for (uint32_t i = 0; i < values.size(); ++i) {
        const int32_t field = std::nearbyint(std::clamp(values[i].f, least, 1.0f) * one);
        // A negative field has sign bits above its width, which would spill into its neighbours
        // without the mask: -1.0 with `one` at 127 is -127, stored as 0x81.
        packed |= Field(field, 0, width) << i * width;
    }
    return packed;
}

// Of what the columns and rows in the two masks leave of a square matrix.
float Determinant(const Words& matrix, uint32_t size, uint32_t columns, uint32_t rows) {
    // Expands along the lowest column left, and with no column left the product is 1, which ends
    // the recursion. For the columns (1, 2) and (3, 4) the sum is 1 * 4 - 2 * 3 = -2.
    if (columns == 0) return 1;
    const uint32_t column = std::countr_zero(columns);
    float sum = 0, sign = 1;
    for (uint32_t row = 0; row < size; ++row) {
        // A row already struck out is passed over without flipping the sign, because the sign
        // depends on the row's place among those that remain.
        if (!Field(rows, row, 1)) continue;
        const float minor = Determinant(matrix, size, columns & ~(1u << column), rows & ~(1u << row));
        sum += sign * matrix[column * size + row].f * minor;
        sign = -sign;
    }
    return sum;
}
float Inverse(const Words& matrix, uint32_t size, uint32_t column, uint32_t row) {
    const uint32_t all = (1u << size) - 1;
    // The inverse is the transposed matrix of cofactors over the determinant, hence `row` strikes
    // out a column and `column` a row. With the columns (1, 2) and (3, 4), the element at column
    // 1, row 0 has the minor 3 and becomes -3 / -2 = 1.5.
    const float minor = Determinant(matrix, size, all & ~(1u << row), all & ~(1u << column));
    return ((column + row) % 2 ? -minor : minor) / Determinant(matrix, size, all, all);
}

// A call whose arguments are known, each flattened to its components with matrices column by
// column. There has to be at least one argument, since Component reads the first without asking.
struct Call {
    TOperator function;
    std::vector<Words> arguments;
    bool isSigned;  // the first of them
    uint32_t rows;  // if that is a matrix

    // One component of the result; none if the function isn't known here.
    std::optional<Word> Component(uint32_t i) const {
        const Words& all = arguments[0];
        const auto argument = [&](size_t n) {
            // A scalar argument serves all components of the result, and an argument that the call
            // doesn't have reads as zero.
            return n < arguments.size() ? arguments[n][arguments[n].size() > 1 ? i : 0] : Word();
        };
        const Word a = argument(0), b = argument(1), c = argument(2), d = argument(3);
        // `rows` is 0 when the first argument is no matrix, and the maximum avoids a division by
        // zero then.
        const uint32_t columns = all.size() / std::max(rows, 1u), allRows = (1u << rows) - 1;
        // clang-format off
        switch (function) {
            case EOpFloatBitsToInt:
            case EOpFloatBitsToUint:
            case EOpIntBitsToFloat:
            case EOpUintBitsToFloat: return a;
            case EOpSinh: return std::sinh(a.f);
            case EOpCosh: return std::cosh(a.f);
            case EOpTanh: return std::tanh(a.f);
            case EOpAsinh: return std::asinh(a.f);
            case EOpAcosh: return std::acosh(a.f);
            case EOpAtanh: return std::atanh(a.f);
            case EOpLdexp: return std::ldexp(a.f, b.i);
            case EOpFma: return a.f * b.f + c.f;
            case EOpMix: return c.u ? b : a;

            case EOpMul: return a.f * b.f;  // matrixCompMult
            // The result's columns are as long as the source has columns. For a mat2x3, component
            // 3 is column 1, row 1 of the result and comes from 3 % 2 * 3 + 3 / 2 = 4.
            case EOpTranspose: return all[i % columns * rows + i / columns];
            case EOpDeterminant: return Determinant(all, rows, allRows, allRows);
            case EOpMatrixInverse: return Inverse(all, rows, i / rows, i % rows);

            case EOpBitCount: return std::popcount(a.u);
            case EOpBitFieldReverse: return Reverse(a.u);
            case EOpBitfieldExtract: return isSigned ? SignedField(a.u, b.u, c.u) : Word(Field(a.u, b.u, c.u));
            // The field holds the bits in which the old and the new value differ, and the outer
            // exclusive-or flips just those. With a = 0xFF, b = 0, offset 4 and 4 bits, the field
            // is 0xF, and 0xFF ^ 0xF0 leaves 0x0F.
            case EOpBitfieldInsert: return a.u ^ Field(a.u >> c.u % 32 ^ b.u, 0, d.u) << c.u % 32;
            case EOpFindLSB: return a.u ? std::countr_zero(a.u) : -1;
            // For a negative signed number the highest zero bit is wanted, so it is inverted
            // first. Both 0 and -1 have 32 leading zeros by then and give -1.
            case EOpFindMSB: return 31 - std::countl_zero(isSigned && a.i < 0 ? ~a.u : a.u);

            case EOpPackSnorm2x16: return Pack(all, -1, 0x7FFF);
            case EOpPackUnorm2x16: return Pack(all, 0, 0xFFFF);
            case EOpPackSnorm4x8: return Pack(all, -1, 0x7F);
            case EOpPackUnorm4x8: return Pack(all, 0, 0xFF);
            case EOpPackHalf2x16: return ToHalf(all[0].f) | ToHalf(all[1].f) << 16;
            // The lowest field value, -32768, divided by 32767 lies just below -1, so the maximum
            // lifts it to -1.
            case EOpUnpackSnorm2x16: return std::max(SignedField(a.u, 16 * i, 16) / float(0x7FFF), -1.0f);
            case EOpUnpackUnorm2x16: return Field(a.u, 16 * i, 16) / float(0xFFFF);
            case EOpUnpackSnorm4x8: return std::max(SignedField(a.u, 8 * i, 8) / float(0x7F), -1.0f);
            case EOpUnpackUnorm4x8: return Field(a.u, 8 * i, 8) / float(0xFF);
            case EOpUnpackHalf2x16: return FromHalf(Field(a.u, 16 * i, 16));
            default: return std::nullopt;
        }
        // clang-format on
    }
};

Words WordsOf(const TIntermConstantUnion& constant) {
    Words words;
    const TConstUnionArray& values = constant.getConstArray();
    for (int i = 0; i < values.size(); ++i) {
        // A floating-point constant of the tree is held as a double and narrowed to 32 bits here;
        // a bool becomes 0 or 1.
        const bool isFloat = values[i].getType() == EbtDouble, isBool = values[i].getType() == EbtBool;
        words.push_back(isFloat  ? Word(float(values[i].getDConst()))
                        : isBool ? Word(uint32_t(values[i].getBConst()))
                                 : Word(values[i].getUConst()));
    }
    return words;
}

}  // namespace

using AddCallFunction = TIntermTyped*(TIntermediate*, const TSourceLoc&, TOperator, bool, TIntermNode*,
                                      const TType&);
// These are the names that the linker's --wrap option uses: calls to the parser's function arrive
// at the __wrap_ symbol, and __real_ reaches the function itself. The signature has to match the
// member function's, with its object as the first parameter.
AddCallFunction ParserAddCall asm("__real_" PARSER_ADD_CALL);
AddCallFunction AddCall asm("__wrap_" PARSER_ADD_CALL);

TIntermTyped* AddCall(TIntermediate* tree, const TSourceLoc& line, TOperator function, bool isUnary,
                      TIntermNode* arguments, const TType& type) {
    TIntermTyped* added = ParserAddCall(tree, line, function, isUnary, arguments, type);
    TIntermSequence nodes;
    // A call that the parser has folded is neither a unary node nor an aggregate, so `nodes` stays
    // empty and the parser's own result is returned.
    if (added && added->getAsUnaryNode()) nodes.push_back(added->getAsUnaryNode()->getOperand());
    if (added && added->getAsAggregate()) nodes = added->getAsAggregate()->getSequence();
    if (nodes.empty()) return added;

    const TType& first = nodes[0]->getAsTyped()->getType();
    Call call = {function, {}, first.getBasicType() == EbtInt, uint32_t(first.getMatrixRows())};
    for (TIntermNode* node : nodes) {
        const TIntermConstantUnion* constant = node->getAsConstantUnion();
        // One argument that isn't constant is enough to leave the call in the tree.
        if (!constant) return added;
        call.arguments.push_back(WordsOf(*constant));
    }
    TConstUnionArray result(type.computeNumComponents());
    for (int i = 0; i < result.size(); ++i) {
        const std::optional<Word> word = call.Component(i);
        // The values are gathered apart from the tree, so a function that Component doesn't know
        // still returns the parser's node untouched.
        if (!word) return added;
        if (type.getBasicType() == EbtFloat) result[i].setDConst(word->f);
        if (type.getBasicType() == EbtInt) result[i].setIConst(word->i);
        if (type.getBasicType() == EbtUint) result[i].setUConst(word->u);
        if (type.getBasicType() == EbtBool) result[i].setBConst(word->u);
    }
    return tree->addConstantUnion(result, type, line);
}

}  // namespace tosc
