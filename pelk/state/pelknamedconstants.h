#pragma once

#include "pelk/state/pelkstatetopic.h"

// The values that shaders need and only the driver knows: how the framebuffer is oriented, addresses and
// sizes of buffers, colour conversions. The compiler gives each one that a shader uses a place in a constant
// buffer.
class PelkNamedConstants : public PelkStateTopic {
public:
    using PelkStateTopic::PelkStateTopic;

    // Fills a copy of the program's named-constant buffer, and notes the words that the flush may rewrite.
    void Fill(const UlxLinkedProgram& program, u8* buffer, u64 gpuAddress);

private:
    class Place;
    void UpdateNamedConstant(const UlxLinkedProgram& program, ToscNamedConstant id, const Place& place);
    void UpdateOrientationConstant(ToscNamedConstant id, const Place& place);
    void UpdateFetchConstant(ToscNamedConstant id, const Place& place);
    void ValidateTessGsNamedConstants(ToscNamedConstant id, const Place& place);
    void ValidateYuvConversionConstants(const UlxLinkedProgram& program, ToscNamedConstant id,
                                        const Place& place);
    void ValidateAtomicCounterNamedConstants(bool wide, const Place& place);
    void UpdateRuntimeArrayLengths(const UlxLinkedProgram& program, const Place& place);
    void SetupFoveationNamedConstantPatchPoints(ToscNamedConstant id, const Place& place);
};
