#include "pelk/shader/pelkprogram.h"

#include <algorithm>

#include "ulx/program/ulxprogramresult.h"

void PelkProgram::HwCsWorkGroupSize(u32* size) const {
    const VOSK_METADATA_HWSHADER* shader =
        result ? result->Hardware(UlxCompiledHwShaderType::Compute) : nullptr;
    if (shader) std::copy(std::begin(shader->compute.localSize), std::end(shader->compute.localSize), size);
}
