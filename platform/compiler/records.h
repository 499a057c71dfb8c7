#pragma once

#include "platform/compiler/linker.h"
#include "platform/compiler/namedconstants.h"
#include "platform/compiler/resultmemory.h"

// Describes a linked program in the records that the driver reads.

namespace tosc {

// Fills in the symbol lists and the stage information of one shader. The binning variant of a vertex
// shader has only inputs.
void BuildSymbols(const Shader& shader, const Program& program, bool binning, ResultMemory& memory,
                  TOSC_METADATA_HWSHADER* record);

// Makes the hardware record of one shader. `symbols` are those of the full shader, also for its binning
// variant.
VOSK_METADATA_HWSHADER* BuildHardwareRecord(const Shader& shader, const Program& program,
                                            const LinkedProgram& linked,
                                            const TOSC_METADATA_HWSHADER& symbols, bool binning,
                                            ResultMemory& memory);

}  // namespace tosc
