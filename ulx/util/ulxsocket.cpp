#include "ulx/util/ulxsocket.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <cerrno>

#include "ulx/util/ulxmem.h"

static bool WouldBlock() {
    return errno == EAGAIN || errno == EWOULDBLOCK || errno == EINTR;
}

UlxSocket* UlxSocket::Create() {
    return UlxCreate<UlxSocket>();
}

void UlxSocket::Close() {
    if (descriptor >= 0) close(descriptor);
    descriptor = -1;
}

UlxStatus UlxSocket::Init() {
    descriptor = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_TCP);
    int on = 1;
    if (descriptor >= 0 && setsockopt(descriptor, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on)) == 0)
        return UlxStatus::Ok;
    Close();
    return UlxStatus::Failed;
}

UlxStatus UlxSocket::Bind(u16 port) {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_ANY);
    int error = bind(descriptor, reinterpret_cast<sockaddr*>(&address), sizeof(address));
    return error == 0 ? UlxStatus::Ok : UlxStatus::Failed;
}

UlxStatus UlxSocket::Listen() {
    constexpr int kBacklog = 128;
    return listen(descriptor, kBacklog) == 0 ? UlxStatus::Ok : UlxStatus::Failed;
}

UlxSocket* UlxSocket::Accept() {
    int accepted = accept4(descriptor, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (accepted < 0) return nullptr;
    UlxSocket* socket = new (std::nothrow) UlxSocket;
    if (socket) {
        socket->descriptor = accepted;
    } else {
        close(accepted);
    }
    return socket;
}

void UlxSocket::WaitFor(short events) {
    pollfd wanted = {descriptor, events, 0};
    poll(&wanted, 1, -1);
}

i32 UlxSocket::Read(void* buffer, u32 length, bool waitAll) {
    u32 done = 0;
    while (done < length) {
        ssize_t got = recv(descriptor, static_cast<char*>(buffer) + done, length - done, 0);
        if (got == 0 || (got < 0 && !WouldBlock())) return -1;
        if (got > 0) done += u32(got);
        if (!waitAll) break;
        if (got < 0) WaitFor(POLLIN);
    }
    return i32(done);
}

i32 UlxSocket::Write(const void* buffer, u32 length, bool waitAll) {
    u32 done = 0;
    while (done < length) {
        ssize_t sent = send(descriptor, static_cast<const char*>(buffer) + done, length - done,
                            MSG_NOSIGNAL | MSG_DONTWAIT);
        if (sent < 0 && !WouldBlock()) return -1;
        if (sent > 0) done += u32(sent);
        if (!waitAll) break;
        if (sent < 0) WaitFor(POLLOUT);
    }
    return i32(done);
}

UlxStatus UlxSocket::SetReceiveTimeout(u32 milliseconds) {
    timeval timeout = {time_t(milliseconds / 1000), suseconds_t(milliseconds % 1000 * 1000)};
    int flags = fcntl(descriptor, F_GETFL);
    // The time-out is one of blocking reads.
    flags = milliseconds ? flags & ~O_NONBLOCK : flags | O_NONBLOCK;
    bool set = setsockopt(descriptor, SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof(timeout)) == 0 &&
               fcntl(descriptor, F_SETFL, flags) == 0;
    return set ? UlxStatus::Ok : UlxStatus::Unsupported;
}
