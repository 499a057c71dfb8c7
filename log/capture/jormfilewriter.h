#pragma once

#include <cstdio>
#include <span>

#include "log/capture/jormbuffer.h"
#include "log/capture/ulxlogcall.h"

// What capture reports besides the usual statuses; the profiler's interface fixes the numbers.
constexpr UlxStatus kJormWriteFailed = UlxStatus(3);
constexpr UlxStatus kJormCannotCreate = UlxStatus(10);

enum class JormBlockType : u16 {
    None = 0,
    Frame = 1,
    State = 2,  // the calls that rebuild the state in which the next frame begins
};

// Writes a capture file: a header, then blocks of records. docs/tools.md shows the layout. A record that
// finds no open block opens the next frame's.
//
// In a pipe nothing can be written later, so sizes and counts that aren't known in front stay 0 there.
//
// The first write that fails ends the writing, for nothing behind a gap could be read: from then on every
// operation gives kJormWriteFailed. Without a file they give Failed. The logger's mutex guards the writer.
class JormFileWriter {
public:
    struct Config {
        u32 frameDelimiterMask;
        u32 options;     // UlxLogOptions
        bool midStream;  // the file doesn't begin with the application's first call
        bool flush;      // after each record
    };

    JormFileWriter() = default;
    JormFileWriter(const JormFileWriter&) = delete;
    JormFileWriter& operator=(const JormFileWriter&) = delete;

    // Writes the header. The stream stays the caller's, also after a failure: Destroy lets go of it.
    UlxStatus Initialize(FILE* newStream, const Config& newConfig);
    // Ends the open block, completes the header and flushes.
    UlxStatus Finalize();
    void Destroy() { stream = nullptr; }
    // For a forked child: nothing more is written, nor what its parent has yet to write.
    void Abandon() {
        if (stream) (void)Check(false);
    }

    bool IsInitialized() const { return stream != nullptr; }
    bool HasFailed() const { return stream && failed; }
    bool IsBlockOpen() const { return stream && blockType != JormBlockType::None; }
    // Tells the open file from those before it; 0 without a file.
    u32 FileSerial() const { return stream ? fileSerial : 0; }

    // Failed while a block is open, and while none is.
    UlxStatus StartBlock(JormBlockType type);
    UlxStatus EndBlock();

    UlxStatus WriteApiCall(UlxLogCall call, u32 size, const void* data, bool endsFrame, u32 threadId,
                           const JormBulkData& bulk = {});
    UlxStatus WriteMetadata(u32 kind, u32 subKind, u32 size, const void* data, u32 threadId);
    UlxStatus Flush();

private:
    enum class RecordKind : u16 { Metadata = 1, ApiCall = 3 };

    u32 MakeOptionsMask() const;
    UlxStatus WriteFileHeader();
    UlxStatus WriteRecord(RecordKind kind, u32 threadId, std::span<const u16> ids, const void* data, u32 size,
                          const JormBulkData& bulk = {});
    UlxStatus WriteBulk(const JormBulkData& bulk);
    UlxStatus Write(const void* data, std::size_t size);
    // Does nothing in a stream that can't go back.
    UlxStatus WriteAt(const void* data, std::size_t size, u64 offset);
    bool IsSeekable() const { return origin >= 0; }
    UlxStatus Check(bool succeeded);

    FILE* stream = nullptr;
    Config config = {};
    u32 fileSerial = 0;
    bool failed = false;
    i64 origin = 0;  // of the header in the stream; negative for a pipe
    u32 frameCount = 0;
    u64 fileSize = 0;
    JormBlockType blockType = JormBlockType::None;
    u64 blockStart = 0;
};
