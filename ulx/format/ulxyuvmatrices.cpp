/*
 * Computes, while compiling, the matrices between YUV and RGB for each UlxYuvColorSpace. ToRgb and
 * ToYuv derive one Matrix from the constants of a Standard, and Columns runs either of them over
 * kStandards and lays the results out by columns as floats. Nothing is left to compute at run
 * time.
 */
#include "ulx/format/ulxyuvmatrices.h"

namespace {

// What a standard says: the share of red and blue in luma, and the codes that stand for 0 and 1.
struct Standard {
    double red;
    double blue;
    u32 bits;
    bool limited;

    constexpr double Code(u32 eightBitCode) const {
        // With 8 bits, code 16 gives 16 / 255; with 10 bits it is shifted to 64 and gives 64 /
        // 1023.
        return double(eightBitCode << (bits - 8)) / ((1u << bits) - 1);
    }
    constexpr double Black() const { return limited ? Code(16) : 0; }
    constexpr double LumaRange() const { return limited ? Code(235 - 16) : 1; }
    constexpr double ChromaRange() const { return limited ? Code(240 - 16) : 1; }
    constexpr double NoChroma() const { return Code(128); }
    constexpr double Green() const { return 1 - red - blue; }
};

struct Matrix {
    double weight[3][3];  // by output, then input
    double offset[3];
};

constexpr Matrix ToRgb(const Standard& s) {
    const double y = 1 / s.LumaRange();
    const double cb = 2 * (1 - s.blue) / s.ChromaRange();  // in blue
    const double cr = 2 * (1 - s.red) / s.ChromaRange();   // in red
    Matrix m = {{{y, 0, cr}, {y, -cb * s.blue / s.Green(), -cr * s.red / s.Green()}, {y, cb, 0}}, {}};
    for (u32 i = 0; i < 3; ++i) {
        // Chosen so that black, which is Black() with both chromas at NoChroma(), comes out as 0
        // in all three outputs.
        m.offset[i] = -(m.weight[i][0] * s.Black() + (m.weight[i][1] + m.weight[i][2]) * s.NoChroma());
    }
    return m;
}

constexpr Matrix ToYuv(const Standard& s) {
    const double y = s.LumaRange();
    const double cb = s.ChromaRange() / (2 * (1 - s.blue));
    const double cr = s.ChromaRange() / (2 * (1 - s.red));
    // Blue's own weight in Cb would be cb * (1 - blue), which is half of ChromaRange(); the same
    // holds for red in Cr.
    return {{{y * s.red, y * s.Green(), y * s.blue},
             {-cb * s.red, -cb * s.Green(), s.ChromaRange() / 2},
             {s.ChromaRange() / 2, -cr * s.Green(), -cr * s.blue}},
            {s.Black(), s.NoChroma(), s.NoChroma()}};
}

// Columns takes the rows by index, so their order has to be that of UlxYuvColorSpace.
constexpr Standard kStandards[] = {
    {0.299, 0.114, 8, true},    {0.299, 0.114, 8, false},    // BT.601
    {0.2126, 0.0722, 8, true},  {0.2126, 0.0722, 8, false},  // BT.709
    {0.2627, 0.0593, 8, true},  {0.2627, 0.0593, 8, false},  // BT.2020
    {0.2627, 0.0593, 10, true}, {0.2627, 0.0593, 10, false},
};

constexpr UlxYuvMatrices Columns(Matrix (*make)(const Standard&)) {
    UlxYuvMatrices matrices = {};
    for (u32 i = 0; i < matrices.size(); ++i) {
        const Matrix matrix = make(kStandards[i]);
        for (u32 output = 0; output < 3; ++output) {
            // The weight of Cb in blue, weight[2][1], lands at 4 * 1 + 2 = 6.
            for (u32 input = 0; input < 3; ++input)
                matrices[i][4 * input + output] = float(matrix.weight[output][input]);
            matrices[i][12 + output] = float(matrix.offset[output]);
        }
    }
    return matrices;
}

}  // namespace

constinit const UlxYuvMatrices g_ulxYuvToRgb = Columns(ToRgb);
constinit const UlxYuvMatrices g_ulxRgbToYuv = Columns(ToYuv);
