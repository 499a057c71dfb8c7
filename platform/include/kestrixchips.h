#pragma once

// The chips of the served generation as the kernel names them: model name, three-digit model
// number, revision number, chip id. Larger revision numbers are later silicon; numbers below 100
// are pre-production parts. New chips go to the end.
#define KESTRIX_CHIP_LIST(X)         \
    X(Alder, 101, 100, 0x04010100)   \
    X(Alder, 101, 10, 0x04010010)    \
    X(Alder, 101, 20, 0x04010020)    \
    X(Alder, 101, 30, 0x04010030)    \
    X(Alder, 101, 31, 0x04010031)    \
    X(Birch, 102, 100, 0x04020100)   \
    X(Cedar, 103, 100, 0x04030100)   \
    X(Dogwood, 104, 100, 0x04040100) \
    X(Elmwood, 105, 100, 0x04050100) \
    X(Larch, 106, 100, 0x04060100)   \
    X(Juniper, 107, 300, 0x04070f00) \
    X(Juniper, 107, 100, 0x04070000) \
    X(Juniper, 107, 200, 0x04070001) \
    X(Juniper, 107, 300, 0x04070002) \
    X(Hazel, 108, 100, 0x04080000)   \
    X(Hazel, 108, 200, 0x04080001)   \
    X(Juniper, 107, 300, 0x04070003) \
    X(Juniper, 107, 400, 0x04070004)
