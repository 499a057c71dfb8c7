#pragma once

#include "ulx/util/ulxtypes.h"

// Elements in the order in which they came, linked by a member `T* next` of their own: nothing here
// allocates, so nothing can fail. An element is in one queue at a time.
template <class T>
class UlxQueue {
public:
    void Append(T* element) {
        element->next = nullptr;
        (m_last ? m_last->next : m_first) = element;
        m_last = element;
        ++m_count;
    }

    // Null when the queue is empty.
    T* TakeFirst() { return TakeAfter(nullptr); }
    // The element behind `previous`, or the first one when that is null.
    T* TakeAfter(T* previous) {
        T*& link = previous ? previous->next : m_first;
        T* element = link;
        if (!element) return nullptr;
        link = element->next;
        if (m_last == element) m_last = previous;
        element->next = nullptr;
        --m_count;
        return element;
    }

    T* First() const { return m_first; }
    T* Last() const { return m_last; }
    u32 Count() const { return m_count; }

private:
    T* m_first = nullptr;
    T* m_last = nullptr;
    u32 m_count = 0;
};
