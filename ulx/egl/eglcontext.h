#pragma once

class UlxContext;
struct UlxDispatch;

// The EGL side of a GL context.
class EglContext {
public:
    // A further GL context in the share group, for OpenCL to work on the group's objects; null on failure.
    UlxContext* CreateSharedUlxContext();
    // Gives the context's place in the share group back once it is gone.
    void DestroySharedUlxContext(UlxContext* context);

    UlxDispatch* dispatch = nullptr;  // null as long as there is no GL context
};
