#pragma once

#include "blt/bltclient.h"
#include "blt/bltsurface.h"
#include "ulx/util/ulxenums.h"

// What changes from one use of a template to the next.
struct BltPregeneratedArgs {
    const BltSurface* first = nullptr;   // that is cleared, or the source of a load or store
    const BltSurface* second = nullptr;  // their destination
    UlxColor color;
    float depth = 0;
    u8 stencil = 0;
    bool clearDepth = false;
    bool clearStencil = false;
};

// The finished commands of a frequent blit, which an engine query hands out on request (BltTemplateRequest).
// The client can copy them any number of times, for images of the same layout, without asking the device
// again. A shared template changes with the next query; a private one has to be destroyed before the device.
class BltPregeneratedBase : public BltBase {
public:
    void BltDestroy() { delete this; }
    BltLibEngine Engine() const { return engine; }

    virtual u32 BltSizeOfCmdBuf() const = 0;
    // Returns the position behind the words.
    virtual u32* BltWriteToCmdBuf(const BltPregeneratedArgs& args, u32* cursor) = 0;

protected:
    BltPregeneratedBase(BltSysMem* sysMem, BltLibEngine engine) : BltBase(sysMem), engine(engine) {}

private:
    const BltLibEngine engine;
};
