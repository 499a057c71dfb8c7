#pragma once

#include "ulx/util/ulxtypes.h"

class EglSubDriver;

// The window systems for which there may be a sub-driver.
enum class UlxPlatform : i32 { Default = -1, Android, Win32, X11, Qnx, Wayland, Fbdev, LE, Dummy };

// Loads the sub-driver library of a platform for its first user, and unloads it after the last one.
class EglSubDriverLoader {
public:
    // Null when the platform has no sub-driver that the driver can work with.
    static EglSubDriver* GetSubDriver(UlxPlatform platform);
    // Ends one use. False for what GetSubDriver didn't return, and when the sub-driver refuses to go.
    static bool CloseSubDriver(UlxPlatform platform, EglSubDriver* subDriver);
};
