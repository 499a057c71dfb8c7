#pragma once

// States the sizes and offsets of a record that holds pointers and that another library of the process reads.
// They are fixed on the 32-bit target; a 64-bit build has wider pointers on both sides.
#define TARGET_LAYOUT(condition) static_assert(sizeof(void*) != 4 || (condition))
