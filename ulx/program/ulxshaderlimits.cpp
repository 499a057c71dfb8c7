/*
 * Answers a limit query with a switch whose cases come from an included list, where each macro
 * sets the kind of the answer and then the field that goes with it.
 */
#include "ulx/program/ulxshaderlimits.h"

#include "ulx/device/ulxsettings.h"

void UlxGetShaderLimit(const UlxSettings& s, E_TOSC_SHADERLIMIT_NAME name, TOSC_SHADERLIMIT_VALUE* value) {
    switch (name) {
// The list expands inside this function, so its expressions can read the settings through the
// parameter s.
#define LIMIT(name, number)                    \
    case kToscLimit##name:                     \
        value->kind = ToscLimitKind::Unsigned; \
        value->u[0] = u32(number);             \
        break;
// The number goes to i rather than u, so a negative limit keeps its sign.
#define LIMIT_SIGNED(name, number)           \
    case kToscLimit##name:                   \
        value->kind = ToscLimitKind::Signed; \
        value->i = i32(number);              \
        break;
#define LIMIT_3(name, x, y, z)                      \
    case kToscLimit##name:                          \
        value->kind = ToscLimitKind::ThreeUnsigned; \
        value->u[0] = x;                            \
        value->u[1] = y;                            \
        value->u[2] = z;                            \
        break;
#define FEATURE(name, available)              \
    case kToscFeature##name:                  \
        value->kind = ToscLimitKind::Boolean; \
        value->b = available;                 \
        break;
#include "ulx/program/ulxshaderlimits.def"
    }
}
