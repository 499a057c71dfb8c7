/*
 * Creates and destroys program objects, keeps what the next link will use, and hands out the
 * linked result and the shaders with references, so that they outlive changes by other threads.
 * The lock of the programs' names guards the moment a pointer is read and its reference taken.
 * UlxHeldShaders then adds each shader's mutex and keeps it until its destructor runs.
 */
#include "ulx/program/ulxprogram.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/program/ulxshader.h"
#include "ulx/program/ulxshadercompiler.h"
#include "ulx/util/ulxmem.h"

UlxStatus UlxProgram::Create(UlxContext* context, UlxProgram** program) {
    *program = nullptr;
    UlxProgram* created = context->device->hwFactory->HwCreateProgram();
    if (!created) return UlxStatus::OutOfMemory;
    created->compiler = context->device->shaderCompiler;
    return UlxFinishCreate(created->HwInit(context), created, program, context);
}

void UlxProgram::Destroy(UlxContext* context) {
    for (UlxShader* shader : shaders) {
        if (shader) shader->DecRefCount(context);
    }
    if (internalPipeline) {
        // A transform feedback object may go on to hold the pipeline.
        linkedProgram->program = nullptr;
        // The pipeline holds linkedProgram and may free it here, so the back pointer has to be
        // cleared beforehand.
        internalPipeline->DecRefCount(context);
    }
    for (UlxAttribBinding* binding : attribBindings) {
        UlxFree(binding->name);
        delete binding;
    }
    delete pendingLink.load();
    delete this;
}

UlxRef<UlxLinkedProgram> UlxProgram::AcquireLinked(UlxContext* context) {
    // Settling comes first, since it may exchange linkedProgram. The pointer is then read and its
    // reference taken under one lock, so no other thread's link can drop the object in between.
    IsLinked(context);
    const UlxNamespaceLock lock(*context->shareGroup->programs);
    return UlxRef<UlxLinkedProgram>::Share(context, linkedProgram);
}

UlxLinkOrigin UlxProgram::Origin(UlxContext* context) const {
    const UlxNamespaceLock lock(*context->shareGroup->programs);
    return linkedProgram ? linkedProgram->origin : UlxLinkOrigin();
}

void UlxProgram::AttachShader(UlxContext* context, UlxShader* shader) {
    UlxShader*& place = shaders[u32(shader->Stage())];
    if (place == shader) return;
    shader->IncRefCount();
    if (UlxShader* earlier = std::exchange(place, shader)) earlier->DecRefCount(context);
}

UlxStatus UlxProgram::DetachShader(UlxContext* context, UlxShader* shader) {
    UlxShader*& place = shaders[u32(shader->Stage())];
    if (place != shader) return UlxStatus::Failed;
    place = nullptr;
    shader->DecRefCount(context);
    return UlxStatus::Ok;
}

u32 UlxProgram::GetAttachedShaders(u32 max, u32* names) const {
    u32 count = 0;
    for (const UlxShader* shader : shaders) {
        if (shader && count < max) names[count++] = shader->Name();
    }
    return count;
}

UlxStatus UlxProgram::BindAttribLocation(const char* name, u32 location) {
    for (UlxAttribBinding* binding : attribBindings) {
        if (std::strcmp(binding->name, name) == 0) {
            binding->location = location;
            return UlxStatus::Ok;
        }
    }
    auto binding = new (std::nothrow) UlxAttribBinding{UlxStrDup(name), location};
    // One test covers three failures: no binding, no copy of the name, no room in the list. Append
    // comes last, so the list never gets a binding without a name.
    if (binding && binding->name && attribBindings.Append(binding)) return UlxStatus::Ok;
    if (binding) UlxFree(binding->name);
    delete binding;
    return UlxStatus::OutOfMemory;
}

UlxHeldShaders::UlxHeldShaders(UlxContext* context, const UlxProgram& program) : context(context) {
    {
        const UlxNamespaceLock lock(*context->shareGroup->programs);
        std::ranges::copy(program.shaders, shaders);
        for (UlxShader* shader : shaders) {
            if (shader) shader->IncRefCount();
        }
    }
    // A compile may take long, and others need the names meanwhile.
    for (UlxShader* shader : shaders) {
        // Locked in stage order. As a shader belongs to one stage, two threads that hold the same
        // shaders this way take the mutexes in the same order and don't deadlock.
        if (shader) shader->mutex.Lock();
    }
}

UlxHeldShaders::~UlxHeldShaders() {
    for (UlxShader* shader : shaders) {
        if (!shader) continue;
        // The mutex is part of the shader, which the next line may destroy, so it is unlocked
        // first.
        shader->mutex.Unlock();
        shader->DecRefCount(context);
    }
}

void UlxHeldShaders::Hold(u32 stage, UlxShader* shader) {
    shader->IncRefCount();
    shader->mutex.Lock();
    shaders[stage] = shader;
}
