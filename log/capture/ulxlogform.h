#pragma once

#include "log/capture/ulxlogcall.h"
#include "log/capture/ulxlogparameterstream.h"

// The words in which glcapture.def and eglcapture.def describe the record of a command. The row
//
//     GL_CAPTURE(Uniform4fv, 125, Void, IdUInt32, Int32, In(FloatArray, Arg(1, 4)))
//
// says: no result; a name and an integer; floats that the command reads, four times as many as argument 1
// says. Arguments count from 0, without the dispatch.
namespace UlxLogForms {

// Each is the Write of UlxLogParameterStream with that name, unless it says otherwise.
enum class Kind : u8 {
    Void,  // the result of a command that has none
    UInt32,
    IdUInt32,
    Int32,
    IdInt32,
    Bool,
    Float,
    UInt64,
    IdVoidPtr,
    ImageBuffer,  // of eglCreateImageKHR: a handle or a GL name, by the target in front of it
    PtrValue,
    FuncPtr,

    // From here on the argument is a pointer that is followed.
    Int32Ptr,
    UInt32Ptr,
    AttribPtr,  // to an EGLAttribKHR, recorded in 8 bytes
    VoidPtr,
    UInt8Array,
    UInt8ArrayVariant,
    BoolArray,
    Int32Array,
    UInt32Array,
    FloatArray,
    IdInt32Array,
    IdUInt32Array,
    Int64Array,
    UInt64Array,
    AttribArray,
    IdVoidPtrArray,
    String,
    StringArray,
};
using enum Kind;

// How the number of elements follows from the arguments; UlxLogUtils has the details.
struct Count {
    enum class Rule : u8 {
        Terminator,
        Constant,
        Argument,
        Words,
        ValuesOfName,
        ClearValues,
        UniformValues,
        BlockValues,
        CounterInfo,
        LengthOrTerminator,
        WithLengths,
        Indices,
        Packed2d,
        Unpacked2d,
        Unpacked3d,
        AttributeList,
        Rectangles,
    };
    Rule rule = Rule::Terminator;
    u8 argument = 0;
    u8 operand = 0;
};

// clang-format off
constexpr Count Always(u8 count) { return {Count::Rule::Constant, 0, count}; }
constexpr Count Arg(u8 count, u8 times = 1) { return {Count::Rule::Argument, count, times}; }
constexpr Count WordsIn(u8 byteSize) { return {Count::Rule::Words, byteSize}; }
constexpr Count ValuesOfName(u8 name) { return {Count::Rule::ValuesOfName, name}; }
constexpr Count LengthOrTerminator(u8 length) { return {Count::Rule::LengthOrTerminator, length}; }
constexpr Count WithLengths(u8 count, u8 lengths) { return {Count::Rule::WithLengths, count, lengths}; }
constexpr Count Rectangles(u8 count) { return {Count::Rule::Rectangles, count}; }
// The type of the indices follows their count.
constexpr Count Indices(u8 count) { return {Count::Rule::Indices, count}; }
// Height and depth follow the width; format and type stand in front of the pointer.
constexpr Count Packed2d(u8 width) { return {Count::Rule::Packed2d, width}; }
constexpr Count Unpacked2d(u8 width) { return {Count::Rule::Unpacked2d, width}; }
constexpr Count Unpacked3d(u8 width) { return {Count::Rule::Unpacked3d, width}; }
// clang-format on
// These know where their commands have the arguments.
constexpr Count ClearValues = {Count::Rule::ClearValues};
constexpr Count UniformValues = {Count::Rule::UniformValues};
constexpr Count BlockValues = {Count::Rule::BlockValues};
constexpr Count CounterInfo = {Count::Rule::CounterInfo};
constexpr Count AttributeList = {Count::Rule::AttributeList};

// How one parameter is recorded.
struct Record {
    constexpr Record(Kind kind = Void, UlxLogParamDir direction = kUlxLogIn, Count count = {})
        : kind(kind), direction(u8(direction)), count(count) {}

    Kind kind;
    u8 direction;  // UlxLogParamDir
    Count count;
};

// clang-format off
constexpr Record In(Kind kind, Count count = {}) { return {kind, kUlxLogIn, count}; }
constexpr Record Out(Kind kind, Count count = {}) { return {kind, kUlxLogOut, count}; }
constexpr Record InOut(Kind kind) { return {kind, kUlxLogInOut}; }
// clang-format on

// What else a row can say of its command, joined by |.
enum Trait : u32 {
    Before = 1 << 16,  // the parameters are recorded before the command runs, not after
    // Frees names that another thread may be given at once: that thread's calls are recorded behind this one.
    Freeing = 1 << 17,
    Draw = 1 << 18,  // counts in a capture window
    Bulk = 1 << 19,  // returns logs, binaries, uniforms or pixels, where others return state
};
// Ends a frame under this bit of a frame-delimiter mask.
constexpr u32 EndsFrame(u32 bit) {
    return 1u << bit;
}
constexpr u32 kFrameDelimiters = 0xFFFF;

// A row of the tables. It holds no pointer, so that loading the library needn't touch it.
struct Form {
    static constexpr u32 kMaxParameters = 15;

    template <class... Records>
    constexpr Form(UlxLogCall call, u32 traits, Kind result, Records... records)
        : traits(traits),
          call(call),
          result(result),
          parameterCount(sizeof...(records)),
          parameters{records...} {}
    template <class... Records>
    constexpr Form(UlxLogCall call, Kind result, Records... records) : Form(call, 0, result, records...) {}

    u32 traits;
    UlxLogCall call;
    Kind result;
    u8 parameterCount;
    Record parameters[kMaxParameters];
};

}  // namespace UlxLogForms
