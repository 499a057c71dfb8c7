/*
 * Keeps properties as lines of name=value in a text file under the phone's root. Writing adds a
 * line at the end, and reading goes through the whole file so that a later line replaces what an
 * earlier one gave.
 */
#include <cstring>
#include <fstream>
#include <string>

#include "cutils.h"
#include "platform/phonefile.h"

int property_get(const char* name, char* value, const char* defaultValue) {
    std::string found = defaultValue ? defaultValue : "";
    std::ifstream file(std::string(PhoneRoot()) + kPropertyFile);
    std::string key = std::string(name) + "=";
    for (std::string line; std::getline(file, line);) {
        if (line.compare(0, key.size(), key) == 0) found = line.substr(key.size());
    }
    // Leaves room for the closing zero, so `value` must hold kPropertyValueSize bytes; the length
    // returned is that after the cut.
    found.resize(std::min<std::size_t>(found.size(), kPropertyValueSize - 1));
    std::strcpy(value, found.c_str());
    return int(found.size());
}

std::int8_t property_get_bool(const char* name, std::int8_t defaultValue) {
    char value[kPropertyValueSize];
    property_get(name, value, "");
    for (const char* yes : {"1", "y", "yes", "on", "true"}) {
        if (std::strcmp(value, yes) == 0) return 1;
    }
    for (const char* no : {"0", "n", "no", "off", "false"}) {
        if (std::strcmp(value, no) == 0) return 0;
    }
    // Also reached when the property is missing or empty.
    return defaultValue;
}

// The last line of a name counts.
int property_set(const char* name, const char* value) {
    return AppendToPhoneFile(kPropertyFile, std::string("\n") + name + "=" + value + "\n") < 0 ? -1 : 0;
}
