/*
 * Writes a capture as a file header followed by blocks, each of which holds records for API calls
 * and metadata. Initialize comes first; the record methods then open a frame block when none is
 * open, and Finalize closes the last block and fills in the totals. Bytes are appended by Write
 * and WriteBulk, which advance `fileSize`, while WriteAt goes back to patch fields that were
 * unknown at first. The first failed write makes all later ones fail until a new Initialize.
 */
#include "log/capture/jormfilewriter.h"

#include <pthread.h>
#include <stdio_ext.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstddef>
#include <ctime>
#include <utility>

#include "log/capture/ulxlogappmemory.h"
#include "log/capture/ulxlogger.h"

namespace {
struct FileHeader {
    char magic[4] = {'J', 'O', 'R', 'M'};
    u32 version = 0x01000001;
    u32 options;
    u32 reserved = 0;
    u32 frameDelimiterMask;
    u32 frameCount = 0;  // stays 0 in a file that was never finalised
    u64 fileSize = 0;    // stays 0 in a file that was never finalised
};
// The struct is written to the file as it lies in memory, so its size and the order of its fields
// are the format.
static_assert(sizeof(FileHeader) == 32);

// Bits of FileHeader::options
constexpr u32 kBulkDataOmitted = 1 << 4;
constexpr u32 kAllDataOmitted = 1 << 5;
constexpr u32 kRecordsHaveThreadId = 1 << 6;
constexpr u32 kMidStream = 1 << 12;

struct [[gnu::packed]] BlockHeader {
    JormBlockType type;
    u32 size;  // of all that follows, the end marker included; 0 while the block is open
    u32 frameNumber;
};
// A block's size doesn't count the type and the size field itself.
constexpr u32 kBytesBeforeBlockContent = offsetof(BlockHeader, frameNumber);
constexpr u64 kEndMarker = 0xEEEEEEEEEEEEEEEE;

struct [[gnu::packed]] RecordHeader {
    u16 kind;
    u32 length;  // of the ids and the data that follow
    u32 threadId;
};

// Who writes to a pipe that nobody reads any more gets a signal that ends most processes. For its scope the
// thread doesn't get it; what the application does about that signal stays as it is.
class WithoutPipeSignal {
public:
    explicit WithoutPipeSignal(bool isPipe) {
        sigset_t pending;
        // If the signal is already pending, it came from elsewhere, and the destructor must not
        // swallow it.
        if (!isPipe || sigpending(&pending) != 0 || sigismember(&pending, SIGPIPE)) return;
        sigemptyset(&pipeSignal);
        sigaddset(&pipeSignal, SIGPIPE);
        isBlocked = pthread_sigmask(SIG_BLOCK, &pipeSignal, &before) == 0;
    }
    ~WithoutPipeSignal() {
        if (!isBlocked) return;
        constexpr std::timespec kNow = {};
        // Takes a signal raised within the scope off the pending set without waiting. This has to
        // come before the old mask returns, or the signal would be delivered at that point.
        while (sigtimedwait(&pipeSignal, nullptr, &kNow) < 0 && errno == EINTR) {
        }
        pthread_sigmask(SIG_SETMASK, &before, nullptr);
    }

private:
    bool isBlocked = false;
    sigset_t pipeSignal, before;
};
}  // namespace

UlxStatus JormFileWriter::Initialize(FILE* newStream, const Config& newConfig) {
    if (stream) return UlxStatus::Failed;
    if (!newStream) return UlxStatus::BadData;
    stream = newStream;
    config = newConfig;
    ++fileSerial;
    failed = false;
    frameCount = 0;
    fileSize = 0;
    blockType = JormBlockType::None;
    // Offsets in the file count from here, so the stream needn't be at its very beginning. On a
    // pipe ftello64 gives -1.
    origin = ftello64(stream);
    ULX_TRY(WriteFileHeader());
    // A disk that is full already shows now.
    return Flush();
}

u32 JormFileWriter::MakeOptionsMask() const {
    return kRecordsHaveThreadId | (config.options & UlxLogOptions::kOmitTextureData ? kBulkDataOmitted : 0) |
           (config.options == UlxLogOptions::kOmitEverything ? kAllDataOmitted : 0) |
           (config.midStream ? kMidStream : 0);
}

UlxStatus JormFileWriter::WriteFileHeader() {
    const FileHeader header = {.options = MakeOptionsMask(), .frameDelimiterMask = config.frameDelimiterMask};
    return Write(&header, sizeof(header));
}

UlxStatus JormFileWriter::Finalize() {
    if (!stream) return UlxStatus::Ok;
    if (IsBlockOpen()) ULX_TRY(EndBlock());
    // Only a file that has all its bytes is marked as complete.
    ULX_TRY(Flush());
    // The members are copied as raw bytes and must keep the width of the header fields.
    ULX_TRY(WriteAt(&frameCount, sizeof(frameCount), offsetof(FileHeader, frameCount)));
    ULX_TRY(WriteAt(&fileSize, sizeof(fileSize), offsetof(FileHeader, fileSize)));
    return Flush();
}

UlxStatus JormFileWriter::StartBlock(JormBlockType type) {
    if (!stream || IsBlockOpen()) return UlxStatus::Failed;
    if (type != JormBlockType::Frame && type != JormBlockType::State) return UlxStatus::BadData;
    // Only a frame block raises the count, so a state block carries the number of the frame after
    // it: at the start both the state and the first frame get 1.
    const BlockHeader header = {type, 0, frameCount + 1};
    blockStart = fileSize;
    ULX_TRY(Write(&header, sizeof(header)));
    if (type == JormBlockType::Frame) ++frameCount;
    blockType = type;
    return UlxStatus::Ok;
}

UlxStatus JormFileWriter::EndBlock() {
    if (!IsBlockOpen()) return UlxStatus::Failed;
    ULX_TRY(Write(&kEndMarker, sizeof(kEndMarker)));
    // A block with a single call of 8 data bytes has 4 for the frame number, 10 for the record
    // header, 2 for the id, 8 for the data and 8 for the end marker: 32.
    const u32 size = u32(fileSize - blockStart - kBytesBeforeBlockContent);
    ULX_TRY(WriteAt(&size, sizeof(size), blockStart + offsetof(BlockHeader, size)));
    blockType = JormBlockType::None;
    return UlxStatus::Ok;
}

UlxStatus JormFileWriter::WriteApiCall(UlxLogCall call, u32 size, const void* data, bool endsFrame,
                                       u32 threadId, const JormBulkData& bulk) {
    const u16 id[] = {u16(call)};
    ULX_TRY(WriteRecord(RecordKind::ApiCall, threadId, id, data, size, bulk));
    // Within a state block, a call that ends a frame leaves the block open.
    if (endsFrame && blockType == JormBlockType::Frame) ULX_TRY(EndBlock());
    return config.flush ? Flush() : UlxStatus::Ok;
}

UlxStatus JormFileWriter::WriteMetadata(u32 kind, u32 subKind, u32 size, const void* data, u32 threadId) {
    const u16 ids[] = {u16(kind), u16(subKind)};
    ULX_TRY(WriteRecord(RecordKind::Metadata, threadId, ids, data, size));
    return config.flush ? Flush() : UlxStatus::Ok;
}

UlxStatus JormFileWriter::WriteRecord(RecordKind kind, u32 threadId, std::span<const u16> ids,
                                      const void* data, u32 size, const JormBulkData& bulk) {
    const u64 length = ids.size_bytes() + u64(size) + bulk.size;
    const u64 bytesToBlockEnd = sizeof(RecordHeader) + length + sizeof(kEndMarker);
    // Refused before anything is written if the record wouldn't fit even in a block of its own.
    if ((size && !data) || sizeof(BlockHeader) + bytesToBlockEnd > UINT32_MAX) return UlxStatus::BadData;

    // Kept now, because EndBlock resets `blockType` and the second block must be of the same type.
    const JormBlockType type = IsBlockOpen() ? blockType : JormBlockType::Frame;
    // A block whose size would pass 32 bits goes on in a second one.
    if (IsBlockOpen() && fileSize - blockStart + bytesToBlockEnd > UINT32_MAX) ULX_TRY(EndBlock());
    if (!IsBlockOpen()) ULX_TRY(StartBlock(type));

    const RecordHeader header = {u16(kind), u32(length), threadId};
    ULX_TRY(Write(&header, sizeof(header)));
    ULX_TRY(Write(ids.data(), ids.size_bytes()));
    // The bulk data goes into the middle of the parameters, so its position must not exceed
    // `size`. With 24 bytes, position 16 and 100 bulk bytes, the pieces are 16, 100 and 8, and the
    // length is 126 with a single id.
    ULX_TRY(Write(data, bulk.position));
    ULX_TRY(WriteBulk(bulk));
    return Write(static_cast<const u8*>(data) + bulk.position, size - bulk.position);
}

UlxStatus JormFileWriter::WriteBulk(const JormBulkData& bulk) {
    if (bulk.size == 0) return UlxStatus::Ok;
    // The bulk bytes go straight to the descriptor. Anything still in the stream's buffer would
    // end up behind them.
    ULX_TRY(Flush());
    const WithoutPipeSignal guard(!IsSeekable());
    u32 done = u32(UlxLogAppMemory::WriteToFile(fileno(stream), bulk.source, bulk.given));
    fileSize += done;
    // The stream doesn't know of the bytes written past it and has to be moved to the new end.
    ULX_TRY(Check(!IsSeekable() || fseeko64(stream, origin + i64(fileSize), SEEK_SET) == 0));

    // Left are the padding, what lies behind a gap in the memory, and everything when the stream is no file.
    u32 readable = bulk.given;
    // On a pipe with 10000 bytes to write and 9000 given, the first piece is 8192 bytes of source
    // and the second 808 of source and 1000 zeros.
    while (done < bulk.size) {
        u8 piece[8192] = {};
        const u32 size = std::min<u32>(sizeof(piece), bulk.size - done);
        const u32 wanted = done < readable ? std::min(size, readable - done) : 0;
        const auto* source = reinterpret_cast<const void*>(reinterpret_cast<uintptr_t>(bulk.source) + done);
        // After a short copy the source isn't read again; zeros fill the rest, so the record keeps
        // its announced length.
        if (UlxLogAppMemory::Copy(piece, source, wanted) < wanted) readable = 0;
        ULX_TRY(Write(piece, size));
        done += size;
    }
    return UlxStatus::Ok;
}

UlxStatus JormFileWriter::Flush() {
    if (!stream) return UlxStatus::Failed;
    const WithoutPipeSignal guard(!IsSeekable());
    return Check(!failed && std::fflush(stream) == 0);
}

UlxStatus JormFileWriter::Write(const void* data, std::size_t size) {
    const WithoutPipeSignal guard(!IsSeekable());
    ULX_TRY(Check(!failed && (size == 0 || std::fwrite(data, size, 1, stream) == 1)));
    fileSize += size;
    return UlxStatus::Ok;
}

UlxStatus JormFileWriter::WriteAt(const void* data, std::size_t size, u64 offset) {
    // A pipe can't go back, so block sizes and the header's totals stay 0 there without this being
    // an error.
    if (!IsSeekable()) return failed ? kJormWriteFailed : UlxStatus::Ok;
    const auto seek = [this](u64 to) { return fseeko64(stream, origin + i64(to), SEEK_SET) == 0; };
    // The last seek returns to the end, where the next Write expects to be.
    return Check(!failed && seek(offset) && std::fwrite(data, size, 1, stream) == 1 && seek(fileSize));
}

UlxStatus JormFileWriter::Check(bool succeeded) {
    // The exchange makes the purge happen once, at the first failure.
    if (!succeeded && !std::exchange(failed, true)) __fpurge(stream);  // else closing it would write again
    return succeeded ? UlxStatus::Ok : kJormWriteFailed;
}
