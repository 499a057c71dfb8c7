#pragma once

#include <initializer_list>

#include "ulx/util/ulxtypes.h"

// How a copied or filled colour meets the one that is there already.

// Bit by bit, on channels of 8 bits, from the new colour (s) and the present one (d).
enum class BltRopCode : u32 {
    Clear,
    Nor,           // ~(s | d)
    AndInverted,   // ~s & d
    CopyInverted,  // ~s
    AndReverse,    // s & ~d
    Invert,        // ~d
    Xor,
    Nand,
    And,
    Equiv,       // ~(s ^ d)
    Noop,        // d
    OrInverted,  // ~s | d
    Copy,        // s
    OrReverse,   // s | ~d
    Or,
    Set,
};

constexpr bool BltRopReadsDestination(BltRopCode rop) {
    using enum BltRopCode;
    return rop != Clear && rop != CopyInverted && rop != Copy && rop != Set;
}

enum class BltBlendFactor : u32 {
    Zero = 0,
    One = 1,
    SrcColor = 4,
    InvSrcColor = 5,
    SrcAlpha = 6,
    InvSrcAlpha = 7,
    DstColor = 8,
    InvDstColor = 9,
    DstAlpha = 10,
    InvDstAlpha = 11,
    ConstantColor = 12,
    InvConstantColor = 13,
    ConstantAlpha = 14,
    InvConstantAlpha = 15,
    SrcAlphaSaturate = 16,
};

enum class BltBlendOp : u32 { Add, Subtract, ReverseSubtract, Min, Max };

struct BltBlendState {
    BltBlendFactor srcColorFactor = BltBlendFactor::One;
    BltBlendOp colorOp = BltBlendOp::Add;
    BltBlendFactor dstColorFactor = BltBlendFactor::Zero;
    BltBlendFactor srcAlphaFactor = BltBlendFactor::One;
    BltBlendOp alphaOp = BltBlendOp::Add;
    BltBlendFactor dstAlphaFactor = BltBlendFactor::Zero;
    float constantColor[4] = {};
};

constexpr bool BltBlendStateUsesConstantAlpha(const BltBlendState& state) {
    for (BltBlendFactor factor :
         {state.srcColorFactor, state.dstColorFactor, state.srcAlphaFactor, state.dstAlphaFactor}) {
        if (factor == BltBlendFactor::ConstantAlpha || factor == BltBlendFactor::InvConstantAlpha)
            return true;
    }
    return false;
}
