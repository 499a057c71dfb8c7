#pragma once

#include <glslang/MachineIndependent/LiveTraverser.h>
#include <glslang/MachineIndependent/localintermediate.h>

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "platform/compiler/shader.h"

namespace tosc {

// Walks the code that main can reach. Notes which shader inputs, outputs, uniforms and buffers it
// touches, down to the members of structures, and counts what the hardware layer wants to know.
class AccessCollector : public glslang::TLiveTraverser {
public:
    // Structure members from the variable down, and in uniforms the elements of arrays of structures. Other
    // indices are left out.
    using Path = std::vector<int>;
    static constexpr int kAnyElement = -1;

    struct Access {
        uint32_t flags = 0;       // kUsed, kTexelFetch
        uint32_t components = 0;  // mask: of a vector, or the elements of an array
    };

    // Also fills in the code flags and counters of `shader`.
    AccessCollector(const glslang::TIntermediate& parsed, Shader* shader);

    // The name by which a variable is known here. The parser numbers blocks without an instance name, but
    // counts the built-in ones apart, so that the number alone may stand for two.
    static std::string NameOf(const glslang::TIntermSymbol& symbol);

    // What the code does with the member at `path`, with something that holds it, or with part of it.
    Access Of(const std::string& variable, const Path& path) const;

    struct Variable {
        const glslang::TType* type;
        std::map<Path, Access> accesses;
    };
    const std::map<std::string, Variable>& Variables() const { return variables; }

private:
    bool visitAggregate(glslang::TVisit visit, glslang::TIntermAggregate* node) override;
    bool visitUnary(glslang::TVisit visit, glslang::TIntermUnary* node) override;
    bool visitBinary(glslang::TVisit visit, glslang::TIntermBinary* node) override;
    bool visitBranch(glslang::TVisit visit, glslang::TIntermBranch* node) override;
    bool visitLoop(glslang::TVisit visit, glslang::TIntermLoop* node) override;
    void visitSymbol(glslang::TIntermSymbol* symbol) override { Note(symbol, 0, false); }

    bool Note(glslang::TIntermTyped* expression, uint32_t flags, bool visitIndices);

    std::map<std::string, Variable> variables;
    Shader* shader;
    int loopDepth = 0;
};

}  // namespace tosc
