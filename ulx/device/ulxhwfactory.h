#pragma once

#include "ulx/util/ulxenums.h"

class UlxCmdMgr;
class UlxContext;
class UlxDevice;
class UlxEnvironment;
class UlxFormatUtils;
class UlxFramebufferObject;
class UlxGfxMem;
class UlxGpuScope;
class UlxPipeline;
class UlxProgram;
class UlxQueryObject;
class UlxResource;
class UlxSamplerObject;
class UlxTextureObject;
class UlxTransformFeedbackObject;
class UlxVertexArrayObject;
struct UlxQueryCreateData;

// Makes every object whose class depends on the GPU generation, so that the code above the hardware
// layer never names such a class. The device owns one:
//
//     UlxGfxMem* memory = device->hwFactory->HwCreateGfxMem(UlxMemType::GLTexture);
//     if (!memory) return UlxStatus::OutOfMemory;
//
// A creator only allocates and constructs; the caller runs the object's own Init. The order of the
// operations is known to the clients of PelkInit.
class UlxHwFactory {
public:
    // Makes the factory of the device's GPU generation; OutOfMemory also when that one isn't served.
    static UlxStatus Create(UlxDevice* device, UlxHwFactory** factory);

    virtual UlxContext* HwCreateContext() const = 0;
    virtual UlxEnvironment* HwCreateEnvironment() const = 0;
    virtual UlxProgram* HwCreateProgram() const = 0;
    virtual UlxPipeline* HwCreatePipeline() const = 0;
    // Null when the generation has no command manager of its own and UlxCmdMgr serves.
    virtual UlxCmdMgr* HwCreateCmdMgr() const = 0;
    virtual UlxResource* HwCreateResource(UlxMemType) const = 0;
    virtual UlxFormatUtils* HwCreateFormatUtils() const = 0;
    virtual UlxVertexArrayObject* HwCreateVertexArrayObject() const = 0;
    virtual UlxTextureObject* HwCreateTextureObject() const = 0;
    virtual UlxSamplerObject* HwCreateSamplerObject() const = 0;
    virtual UlxFramebufferObject* HwCreateFramebufferObject() const = 0;
    // Null also for a kind of query that doesn't exist.
    virtual UlxQueryObject* HwCreateQueryObject(const UlxQueryCreateData*) const = 0;
    virtual UlxTransformFeedbackObject* HwCreateTransformFeedbackObject() const = 0;
    virtual UlxGpuScope* HwCreateGpuScope() const = 0;
    virtual UlxGfxMem* HwCreateGfxMem(UlxMemType) const = 0;
    virtual ~UlxHwFactory() = default;
};

struct UlxHwFactoryCreateData {
    UlxDevice* device;
    u32 reserved;
    UlxHwFactory* factory;  // receives the factory, or null when out of memory
};

// Makes the factory of the served generation; also an entry point for tools that load the driver.
extern "C" UlxHwFactory* PelkInit(UlxHwFactoryCreateData* data);
