#pragma once

#include <cstdint>

#include "tosc.h"

struct TBuiltInResource;

namespace tosc {

// The limits and features of the GPU, asked of the client each time they are needed, for its settings
// may change.
class Limits {
public:
    explicit Limits(const TOSC_CLIENT_INTERFACE& client) : client(client) {}

    static constexpr uint32_t kNoLimit = 0xFFFFFFFF;

    // kNoLimit when the client doesn't know the name.
    uint32_t Get(E_TOSC_SHADERLIMIT_NAME name) const;
    bool Offers(E_TOSC_SHADERLIMIT_NAME feature) const;

    // The limits as glslang takes them: gl_Max... constants and checks while parsing.
    TBuiltInResource ForParser() const;

private:
    bool Ask(E_TOSC_SHADERLIMIT_NAME name, TOSC_SHADERLIMIT_VALUE* value) const;

    const TOSC_CLIENT_INTERFACE& client;
};

}  // namespace tosc
