/*
 * Pairs the abstract objects of the driver with the classes that serve this GPU generation.
 * PelkInit makes the factory, and its methods then make the objects one at a time. Most use the
 * non-throwing new, so a lack of memory shows as a null pointer that the caller must check for;
 * query objects and GPU scopes come from functions of their own instead.
 */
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
    return new (std::nothrow) PelkEnvironment;
}

UlxContext* PelkFactory::HwCreateContext() const {
    return new (std::nothrow) PelkContext;
}
UlxProgram* PelkFactory::HwCreateProgram() const {
    return new (std::nothrow) PelkProgram;
}
UlxPipeline* PelkFactory::HwCreatePipeline() const {
    return new (std::nothrow) PelkPipeline;
}
// The memory type doesn't matter here: one class serves them all, as it does in HwCreateGfxMem.
UlxResource* PelkFactory::HwCreateResource(UlxMemType) const {
    return new (std::nothrow) PelkResource;
}
UlxFormatUtils* PelkFactory::HwCreateFormatUtils() const {
    return new (std::nothrow) PelkFormatUtils;
}
UlxVertexArrayObject* PelkFactory::HwCreateVertexArrayObject() const {
    return new (std::nothrow) PelkVertexArrayObject;
}
UlxTextureObject* PelkFactory::HwCreateTextureObject() const {
    return new (std::nothrow) PelkTextureObject;
}
UlxSamplerObject* PelkFactory::HwCreateSamplerObject() const {
    return new (std::nothrow) PelkSamplerObject;
}
UlxFramebufferObject* PelkFactory::HwCreateFramebufferObject() const {
    return new (std::nothrow) PelkFramebufferObject;
}
UlxQueryObject* PelkFactory::HwCreateQueryObject(const UlxQueryCreateData* data) const {
    // The data is dereferenced, so it must not be null.
    return PelkQueryObject::CreateObject(*data);
}
UlxTransformFeedbackObject* PelkFactory::HwCreateTransformFeedbackObject() const {
    return new (std::nothrow) PelkTransformFeedbackObject;
}
UlxGpuScope* PelkFactory::HwCreateGpuScope() const {
    return PelkCreateGpuScope();
}
UlxGfxMem* PelkFactory::HwCreateGfxMem(UlxMemType) const {
    return new (std::nothrow) PelkGfxMem;
}

ULX_EXPORT UlxHwFactory* PelkInit(UlxHwFactoryCreateData* data) {
    // The factory is both stored in the data and returned. If the allocation fails, both are null,
    // so a caller may test either one. The data itself must not be null.
    return data->factory = new (std::nothrow) PelkFactory;
}
