/*
 * Appends trace events as lines of text to a file, and takes the enabled tags once from a
 * property. The functions that write the events look at neither the tags nor the ready flag.
 */
#include <cstdlib>
#include <mutex>
#include <string>

#include "cutils.h"
#include "platform/phonefile.h"

std::atomic_bool atrace_is_ready = false;
std::uint64_t atrace_enabled_tags = 0;

// Threads that come at the same time must not write the tags that others read already.
void atrace_setup() {
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    if (atrace_is_ready) return;
    char tags[kPropertyValueSize];
    property_get(kTraceTagsProperty, tags, "0");
    // Base 0 accepts decimal, octal and hexadecimal: "0x10" gives 16, and text that isn't a number
    // gives 0.
    atrace_enabled_tags = std::strtoull(tags, nullptr, 0);
    // Set last, so that a thread that reads true also sees the finished tags.
    atrace_is_ready = true;
}

static void WriteLine(const std::string& line) {
    AppendToPhoneFile(kTraceFile, line + "\n");
}

void atrace_begin_body(const char* name) {
    WriteLine(std::string("begin ") + name);
}
void atrace_end_body() {
    WriteLine("end");
}
void atrace_async_begin_body(const char* name, std::int32_t cookie) {
    WriteLine(std::string("begin ") + name + " " + std::to_string(cookie));
}
void atrace_async_end_body(const char* name, std::int32_t cookie) {
    WriteLine(std::string("end ") + name + " " + std::to_string(cookie));
}
void atrace_int_body(const char* name, std::int32_t value) {
    WriteLine(std::string("count ") + name + " " + std::to_string(value));
}
