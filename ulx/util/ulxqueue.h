#pragma once

#include "ulx/util/ulxtypes.h"

// Elements in the order in which they came, linked by a member `T* next` of their own: nothing here
// allocates, so nothing can fail. An element is in one queue at a time.
template <class T>
class UlxQueue {
public:
    void Append(T* element) {
        element->next = nullptr;
        if (last) {
            last->next = element;
        } else {
            first = element;
        }
        last = element;
        ++count;
    }

    // Null when the queue is empty.
    T* TakeFirst() { return TakeAfter(nullptr); }
    // The element behind `previous`, or the first one when that is null.
    T* TakeAfter(T* previous) {
        T*& link = previous ? previous->next : first;
        T* element = link;
        if (!element) return nullptr;
        link = element->next;
        if (last == element) last = previous;
        element->next = nullptr;
        --count;
        return element;
    }

    T* First() const { return first; }
    T* Last() const { return last; }
    u32 Count() const { return count; }

private:
    T* first = nullptr;
    T* last = nullptr;
    u32 count = 0;
};
