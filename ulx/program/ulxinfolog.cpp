/*
 * Keeps one growing, zero-terminated text whose length includes the terminator; a failed
 * allocation drops the whole log.
 */
#include "ulx/program/ulxinfolog.h"

#include <cstring>

#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"

void UlxInfoLog::Clear() {
    UlxFree(text);
    text = nullptr;
    length = 0;
}

void UlxInfoLog::Append(std::string_view more) {
    // New text overwrites the old terminator: with "ab" the length is 3, and writing starts at 2.
    u32 old = length ? length - 1 : 0;
    if (!more.empty()) {
        auto longer = static_cast<char*>(UlxRealloc(text, old + u32(more.size()) + 1, UlxMemType::GL));
        if (!longer) return Clear();
        text = longer;
        std::memcpy(text + old, more.data(), more.size());
        text[old + more.size()] = 0;
    }
    // Appending nothing to no log gives length 1 with a null text, which differs from length 0.
    length = old + u32(more.size()) + 1;
}

void UlxInfoLog::WriteToSystemLog() const {
    if (text) UlxOsUtils::LogSystem("%s", text);
}
