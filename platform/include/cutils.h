#pragma once

#include <atomic>
#include <cstdint>

// The system's properties and its trace markers. Off the phone both are files below the phone's root folder:
// properties are lines "name=value", and each trace call appends a line "begin <name>", "end" or
// "count <name> <value>".

constexpr int kPropertyValueSize = 92;  // longest value with its terminating zero
constexpr char kPropertyFile[] = "/data/properties";
constexpr char kTraceFile[] = "/data/systrace";

// The property that holds the mask of enabled trace tags, and the tag of graphics libraries.
constexpr char kTraceTagsProperty[] = "debug.atrace.tags.enableflags";
constexpr std::uint64_t kTraceTagGraphics = 1 << 1;

extern "C" {

// Copies the value, or the default where there is none, into a buffer of kPropertyValueSize; returns its
// length.
int property_get(const char* name, char* value, const char* defaultValue);
int property_set(const char* name, const char* value);
std::int8_t property_get_bool(const char* name, std::int8_t defaultValue);

// The caller runs atrace_setup while the state isn't ready, and calls the others only for an enabled tag.
extern std::atomic_bool atrace_is_ready;
extern std::uint64_t atrace_enabled_tags;
void atrace_setup();
void atrace_begin_body(const char* name);
void atrace_end_body();
void atrace_async_begin_body(const char* name, std::int32_t cookie);
void atrace_async_end_body(const char* name, std::int32_t cookie);
void atrace_int_body(const char* name, std::int32_t value);
}
