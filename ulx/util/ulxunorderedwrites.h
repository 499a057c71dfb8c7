#pragma once

#ifdef __SANITIZE_THREAD__
extern "C" {
void AnnotateIgnoreWritesBegin(const char* file, int line);
void AnnotateIgnoreWritesEnd(const char* file, int line);
}
#endif

// While it lives, this thread writes words that others may read at the same time, and either value will do.
// So it is with the uniforms of a program that several contexts use: GL leaves the order to the application.
// Only the thread sanitizer has to be told.
class UlxUnorderedWrites {
public:
#ifdef __SANITIZE_THREAD__
    UlxUnorderedWrites() { AnnotateIgnoreWritesBegin(__FILE__, __LINE__); }
    ~UlxUnorderedWrites() { AnnotateIgnoreWritesEnd(__FILE__, __LINE__); }
#else
    UlxUnorderedWrites() {}
#endif
    UlxUnorderedWrites(const UlxUnorderedWrites&) = delete;
    UlxUnorderedWrites& operator=(const UlxUnorderedWrites&) = delete;
};
