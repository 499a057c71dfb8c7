#pragma once

#include "include/eglulxif.h"
#include "include/gles.h"
#include "log/capture/ulxlogcall.h"
#include "log/capture/ulxlogparameterstream.h"

struct UlxDispatch;

// What capture must know about the commands: which groups they belong to, and how much data lies behind their
// pointers. An argument that a function doesn't know gives 0.
namespace UlxLogUtils {

// Each bit of a frame-delimiter mask makes one command end a frame.
constexpr u32 kFrameEndsAtSwap = 1 << 0;
bool IsFrameDelim(u32 mask, UlxLogCall call);
bool IsDrawDelim(UlxLogCall call);

// The groups of commands whose data the option word can leave out.
bool IsStateOutputFunc(UlxLogCall call);
bool IsDataOutputFunc(UlxLogCall call);
bool IsTextureDataFunc(UlxLogCall call);

}  // namespace UlxLogUtils
