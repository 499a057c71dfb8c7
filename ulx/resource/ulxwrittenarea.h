#pragma once

#include <span>

#include "ulx/util/ulxrect.h"

// The part of an image that somebody writes. It is as many rectangles as it takes, as others may be writing
// between them: each renderer has its own glyphs in an atlas.
class UlxWrittenArea {
public:
    // An empty rectangle stands for the whole image.
    explicit UlxWrittenArea(const UlxRect& part) : only(part) {}
    ~UlxWrittenArea();
    UlxWrittenArea(const UlxWrittenArea& other);
    UlxWrittenArea& operator=(const UlxWrittenArea&) = delete;

    // Never fails: if memory is short, the last rectangle grows.
    void Add(const UlxRect& part);
    std::span<const UlxRect> Parts() const { return {parts, count}; }
    bool IsWhole() const { return parts[0].IsEmpty(); }

private:
    bool Grow();

    UlxRect only;  // mostly there's no other
    UlxRect* parts = &only;
    u32 count = 1;
    u32 capacity = 1;
};
