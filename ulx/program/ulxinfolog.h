#pragma once

#include <string_view>
#include <utility>

#include "ulx/util/ulxtypes.h"

// What the compiler says of a shader, a program or a pipeline, kept for the application. When memory is short
// there is no log.
class UlxInfoLog {
public:
    UlxInfoLog() = default;
    ~UlxInfoLog() { Clear(); }
    UlxInfoLog(const UlxInfoLog&) = delete;
    UlxInfoLog& operator=(const UlxInfoLog&) = delete;

    void Clear();
    void Set(std::string_view newText) {
        Clear();
        Append(newText);
    }
    void Append(std::string_view more);
    void Swap(UlxInfoLog* other) {
        std::swap(text, other->text);
        std::swap(length, other->length);
    }

    const char* Text() const { return text; }  // null: none
    u32 Length() const { return length; }      // with the terminator; 0: nobody has written a log

    void WriteToSystemLog() const;

private:
    char* text = nullptr;
    u32 length = 0;
};
