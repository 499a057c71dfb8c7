#pragma once

#include "ulx/util/ulxtypes.h"

// A TCP connection, or the port at which connections arrive. Nothing waits unless the caller asks for it.
class UlxSocket {
public:
    static UlxSocket* Create();
    void Destroy() { delete this; }

    UlxSocket() = default;
    ~UlxSocket() { Close(); }
    UlxSocket(const UlxSocket&) = delete;
    UlxSocket& operator=(const UlxSocket&) = delete;

    UlxStatus Init();
    UlxStatus Bind(u16 port);
    UlxStatus Listen();
    UlxSocket* Accept();  // null when nobody has connected

    // Return the number of bytes moved: all of them with `waitAll`, else 0 when none can be moved now. -1:
    // the connection is closed or broken.
    i32 Read(void* buffer, u32 length, bool waitAll);
    i32 Write(const void* buffer, u32 length, bool waitAll);

    // How long a read waits for data to arrive; 0 for not at all.
    UlxStatus SetReceiveTimeout(u32 milliseconds);

private:
    void Close();
    void WaitFor(short events);

    int descriptor = -1;
};
