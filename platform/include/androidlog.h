#pragma once

// The system's log. Off the phone it is a file below the phone's root folder to which each call appends
// "<priority> <tag>: <text>" and a line feed.

constexpr int kAndroidLogInfo = 4;
constexpr char kAndroidLogFile[] = "/data/system.log";

extern "C" int __android_log_print(int priority, const char* tag, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
