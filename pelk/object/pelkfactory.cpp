#include "pelk/object/pelkfactory.h"

#include "pelk/context/pelkcontext.h"
#include "pelk/object/pelkenvironment.h"
#include "pelk/object/pelkformatutils.h"
#include "pelk/object/pelkframebuffer.h"
#include "pelk/object/pelkgfxmem.h"
#include "pelk/object/pelkresource.h"
#include "pelk/object/pelksamplerobject.h"
#include "pelk/object/pelktextureobject.h"
#include "pelk/object/pelktransformfeedback.h"
#include "pelk/object/pelkvertexarray.h"
#include "pelk/query/pelkgpuscope.h"
#include "pelk/query/pelkqueryobject.h"
#include "pelk/shader/pelkpipeline.h"
#include "ulx/util/ulxmem.h"

UlxEnvironment* PelkFactory::HwCreateEnvironment() const {
    return new PelkEnvironment;
}

UlxContext* PelkFactory::HwCreateContext() const {
    return new PelkContext;
}
UlxProgram* PelkFactory::HwCreateProgram() const {
    return new PelkProgram;
}
UlxPipeline* PelkFactory::HwCreatePipeline() const {
    return new PelkPipeline;
}
UlxResource* PelkFactory::HwCreateResource(UlxMemType) const {
    return new PelkResource;
}
UlxFormatUtils* PelkFactory::HwCreateFormatUtils() const {
    return new PelkFormatUtils;
}
UlxVertexArrayObject* PelkFactory::HwCreateVertexArrayObject() const {
    return new PelkVertexArrayObject;
}
UlxTextureObject* PelkFactory::HwCreateTextureObject() const {
    return new PelkTextureObject;
}
UlxSamplerObject* PelkFactory::HwCreateSamplerObject() const {
    return new PelkSamplerObject;
}
UlxFramebufferObject* PelkFactory::HwCreateFramebufferObject() const {
    return new PelkFramebufferObject;
}
UlxQueryObject* PelkFactory::HwCreateQueryObject(const UlxQueryCreateData* data) const {
    return PelkQueryObject::CreateObject(*data);
}
UlxTransformFeedbackObject* PelkFactory::HwCreateTransformFeedbackObject() const {
    return new PelkTransformFeedbackObject;
}
UlxGpuScope* PelkFactory::HwCreateGpuScope() const {
    return PelkCreateGpuScope();
}
UlxGfxMem* PelkFactory::HwCreateGfxMem(UlxMemType) const {
    return new PelkGfxMem;
}

ULX_EXPORT UlxHwFactory* PelkInit(UlxHwFactoryCreateData* data) {
    return data->factory = new PelkFactory;
}
