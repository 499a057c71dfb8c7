#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

// Reads capture files as a replay tool would. It knows the format and shares no code with the writer;
// whatever breaks the format fails the test.
//
//     CaptureFile file = CaptureFile::Parse(bytes);
//     CaptureCursor upload = file.Calls(UlxLogCall::GlBufferData).at(0);
//     GLenum target = upload.U32();
//     int size = upload.I32();
//     std::vector<uint8_t> data = upload.Tagged(1).As<uint8_t>();

// A pointer, an array or a string among the parameters.
struct CaptureItem {
    enum Tag : uint32_t { kNull = 0, kValue = 8, kPointer = 9, kArray = 10, kString = 12, kStrings = 14 };
    static constexpr uint32_t kOmitted = 16;  // added to the tag

    uint32_t tag = kNull;
    uint64_t address = 0;
    int32_t count = 0;
    std::string data;
    std::vector<CaptureItem> strings;

    template <class T>
    std::vector<T> As() const {
        std::vector<T> elements(data.size() / sizeof(T));
        data.copy(reinterpret_cast<char*>(elements.data()), elements.size() * sizeof(T));
        return elements;
    }
};

// Takes bytes in their order. The bytes must outlive it.
class CaptureCursor {
public:
    explicit CaptureCursor(std::string_view bytes) : rest(bytes) {}

    size_t Left() const { return rest.size(); }
    std::string_view Bytes(uint64_t size) {
        EXPECT_LE(size, rest.size()) << "the data ends too early";
        const std::string_view taken = rest.substr(0, size_t(std::min<uint64_t>(size, rest.size())));
        rest.remove_prefix(taken.size());
        return taken;
    }
    template <class T>
    T Value() {
        T value = {};
        Bytes(sizeof value).copy(reinterpret_cast<char*>(&value), sizeof value);
        return value;
    }
    uint32_t U32() { return Value<uint32_t>(); }
    int32_t I32() { return Value<int32_t>(); }
    uint64_t U64() { return Value<uint64_t>(); }
    float Float() { return Value<float>(); }
    std::vector<uint32_t> Words(size_t count) {
        std::vector<uint32_t> words(count);
        for (uint32_t& word : words) word = U32();
        return words;
    }
    CaptureCursor& Skip(size_t words) {
        Bytes(4 * words);
        return *this;
    }

    // The file doesn't say how large an element is; the command's prototype does.
    CaptureItem Tagged(size_t elementSize = 4);

private:
    std::string_view rest;
};

struct CaptureRecord {
    bool isCall = false;  // else metadata
    uint32_t threadId = 0;
    uint16_t id = 0;       // of the call, or the kind of the metadata
    uint16_t subKind = 0;  // of the metadata
    std::string data;

    CaptureCursor Read() const { return CaptureCursor(data); }
    template <class CallId>
    bool Is(CallId call) const {
        return isCall && id == uint16_t(call);
    }
};

struct CaptureBlock {
    bool isState = false;  // else a frame
    uint32_t frame = 0;
    std::vector<CaptureRecord> records;
};

struct CaptureFile {
    // Of a file that was completed.
    static CaptureFile Parse(std::string_view bytes);

    // Of all blocks, in their order.
    template <class CallId>
    std::vector<std::reference_wrapper<const CaptureRecord>> Records(CallId call) const {
        std::vector<std::reference_wrapper<const CaptureRecord>> found;
        for (const CaptureBlock& block : blocks) {
            for (const CaptureRecord& record : block.records) {
                if (record.Is(call)) found.push_back(record);
            }
        }
        return found;
    }
    // The parameters of each of these records.
    template <class CallId>
    std::vector<CaptureCursor> Calls(CallId call) const {
        std::vector<CaptureCursor> calls;
        for (const CaptureRecord& record : Records(call)) calls.push_back(record.Read());
        return calls;
    }

    std::string name;  // without the folder
    uint32_t options = 0;
    uint32_t frameDelimiterMask = 0;
    uint32_t frameCount = 0;
    std::vector<CaptureBlock> blocks;
};

inline CaptureItem CaptureCursor::Tagged(size_t elementSize) {
    CaptureItem item;
    item.tag = U32();
    if (item.tag == CaptureItem::kNull) return item;
    item.address = U64();
    const bool withData = !(item.tag & CaptureItem::kOmitted);
    switch (item.tag & ~CaptureItem::kOmitted) {
        case CaptureItem::kValue:
            break;
        case CaptureItem::kPointer:
            if (withData) item.data = Bytes(elementSize);
            break;
        case CaptureItem::kString:
            elementSize = 1;
            [[fallthrough]];
        case CaptureItem::kArray:
            item.count = I32();
            if (withData) item.data = Bytes(uint64_t(uint32_t(item.count)) * elementSize);
            break;
        case CaptureItem::kStrings:
            item.count = I32();
            for (int i = 0; i < item.count && Left(); ++i) item.strings.push_back(Tagged());
            EXPECT_EQ(int(item.strings.size()), std::max(item.count, 0));
            break;
        default:
            ADD_FAILURE() << "there is no tag " << item.tag;
    }
    return item;
}

inline CaptureFile CaptureFile::Parse(std::string_view bytes) {
    constexpr uint32_t kWithThreadIds = 0x40, kWithoutEndMarkers = 0x100;
    CaptureFile file;
    CaptureCursor in(bytes);
    EXPECT_EQ(in.Bytes(4), "JORM");
    EXPECT_EQ(in.U32(), 0x01000001u);
    file.options = in.U32();
    EXPECT_EQ(in.U32(), 0u);
    file.frameDelimiterMask = in.U32();
    file.frameCount = in.U32();
    EXPECT_EQ(in.U64(), bytes.size());

    const std::string endMarker(file.options & kWithoutEndMarkers ? 0 : 8, '\xEE');
    uint32_t frames = 0;
    while (in.Left()) {
        CaptureBlock& block = file.blocks.emplace_back();
        const uint16_t type = in.Value<uint16_t>();
        CaptureCursor body(in.Bytes(in.U32()));
        if ((type != 1 && type != 2) || body.Left() < 4 + endMarker.size()) {
            ADD_FAILURE() << "a block of type " << type << " and " << body.Left() << " bytes";
            break;
        }
        block.isState = type == 2;
        block.frame = body.U32();
        EXPECT_EQ(block.frame, block.isState ? frames + 1 : ++frames);
        while (body.Left() > endMarker.size()) {
            CaptureRecord& record = block.records.emplace_back();
            const uint16_t kind = body.Value<uint16_t>();
            const uint32_t length = body.U32();
            if (kind != 1 && kind != 3) {
                ADD_FAILURE() << "a record of kind " << kind;
                return file;
            }
            record.isCall = kind == 3;
            if (file.options & kWithThreadIds) record.threadId = body.U32();
            CaptureCursor content(body.Bytes(length));
            record.id = content.Value<uint16_t>();
            if (!record.isCall) record.subKind = content.Value<uint16_t>();
            record.data = content.Bytes(content.Left());
        }
        EXPECT_EQ(body.Bytes(body.Left()), endMarker);
    }
    EXPECT_EQ(frames, file.frameCount);
    return file;
}
