/*
 * Declares the factory through which the rest of the driver gets its objects for this GPU
 * generation, without seeing their classes.
 */
#pragma once

#include "ulx/device/ulxhwfactory.h"

// Makes the objects of the served GPU generation.
class PelkFactory final : public UlxHwFactory {
public:
    UlxContext* HwCreateContext() const override;
    UlxEnvironment* HwCreateEnvironment() const override;
    UlxProgram* HwCreateProgram() const override;
    UlxPipeline* HwCreatePipeline() const override;
    // There is no command manager to be had from this factory. Null is the regular answer here,
    // whereas from the methods that allocate with the non-throwing new it means that memory ran
    // out.
    UlxCmdMgr* HwCreateCmdMgr() const override { return nullptr; }
    UlxResource* HwCreateResource(UlxMemType) const override;
    UlxFormatUtils* HwCreateFormatUtils() const override;
    UlxVertexArrayObject* HwCreateVertexArrayObject() const override;
    UlxTextureObject* HwCreateTextureObject() const override;
    UlxSamplerObject* HwCreateSamplerObject() const override;
    UlxFramebufferObject* HwCreateFramebufferObject() const override;
    UlxQueryObject* HwCreateQueryObject(const UlxQueryCreateData*) const override;
    UlxTransformFeedbackObject* HwCreateTransformFeedbackObject() const override;
    UlxGpuScope* HwCreateGpuScope() const override;
    UlxGfxMem* HwCreateGfxMem(UlxMemType) const override;
};
