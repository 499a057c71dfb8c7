#pragma once

#include "pelk/state/pelkstatetopic.h"

// The constants of the programs in use: the application's uniforms, and the named constants, whose values
// only the driver knows. Both are copied to pool memory, from where the GPU loads them.
class PelkConstantState : public PelkStateTopic {
public:
    using PelkStateTopic::PelkStateTopic;

    // Uploads these kinds of PelkConstants, and those whose last copy went with an earlier submission.
    void Upload(PelkWork work, u32 kinds);
    void WriteConstants(UlxCmdBufType type, PelkWork work, u32 kinds);
    void WriteDrawParamsToConstantRam(UlxCmdBufType type);
    // After a flush.
    void ForgetUploads() { current[0] = current[1] = 0; }

private:
    u8* AllocateCBuffer(UlxChunkedMemPool* pool, u32 bytes, PelkUploadedConstants::Copy* copy);
    PelkUploadedConstants::Copy UpdateCBuffer(const UlxLinkedProgram& program);
    PelkUploadedConstants::Copy ValidateNamedUniformConstants(const UlxLinkedProgram& program);
    void ReferenceAtomicCounters(PelkWork work);

    PelkStageConstants uploads;
    u32 current[2] = {};  // by PelkWork: the kinds whose copies belong to the coming submission
};
