#pragma once

#include "include/gles.h"
#include "ulx/memory/ulxgfxmem.h"
#include "ulx/object/ulxglobject.h"

class UlxDevice;
struct pvn_syncobj;

// A fence that the application puts behind its commands. It is signalled once the GPU has passed them, and
// any thread may wait for it through the kernel's object.
class UlxSyncObject : public UlxGlObject {
public:
    // Submits what the context has recorded, for the fence stands behind that.
    static UlxStatus Create(UlxContext* context, GLenum condition, GLbitfield flags, UlxSyncObject** sync);
    void Destroy(UlxContext* context) override;

    const GLenum condition;
    const GLbitfield flags;
    pvn_syncobj* const kernelSync;
    const UlxTimestamp work;  // that it stands behind

private:
    UlxSyncObject(UlxDevice* device, GLenum condition, GLbitfield flags, pvn_syncobj* kernelSync,
                  const UlxTimestamp& work)
        : UlxGlObject(UlxGlObjectType::Sync),
          condition(condition),
          flags(flags),
          kernelSync(kernelSync),
          work(work),
          device(device) {}

    UlxDevice* const device;
};
