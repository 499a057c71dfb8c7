#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "platform/compiler/limits.h"
#include "platform/compiler/linker.h"

// What the steps of a link share.

namespace tosc {

// As messages give it.
inline std::string StageName(const Shader& shader) {
    constexpr const char* kStageNames[kToscStageCount] = {
        "vertex", "tessellation control", "tessellation evaluation", "geometry", "fragment", "compute",
    };
    return kStageNames[static_cast<uint32_t>(shader.stage)];
}

class LinkStep {
public:
    LinkStep(Program& program, const Limits& limits, LinkedProgram& linked, std::string& log)
        : program(program), limits(limits), linked(linked), log(log) {}

protected:
    void Error(const std::string& text) {
        log += "ERROR: " + text + "\n";
        failed = true;
    }
    // Complains of more than `limit` of something.
    void Check(const std::string& what, uint64_t count, uint32_t limit) {
        if (count > limit) {
            Error("too many " + what + ": " + std::to_string(count) + ", the limit is " +
                  std::to_string(limit));
        }
    }

    Shader* Find(ToscStage stage) {
        for (Shader& shader : program.shaders) {
            if (shader.stage == stage) return &shader;
        }
        return nullptr;
    }

    Program& program;
    const Limits& limits;
    LinkedProgram& linked;
    std::string& log;
    bool failed = false;
};

// Hands out runs of locations.
class Locations {
public:
    static constexpr int32_t kNone = -1;

    // False when some of them were taken already.
    bool Take(uint32_t first, uint32_t count) {
        if (taken.size() < first + count) taken.resize(first + count);
        bool free = std::count(taken.begin() + first, taken.begin() + first + count, true) == 0;
        std::fill_n(taken.begin() + first, count, true);
        return free;
    }

    uint32_t TakeFirstFree(uint32_t count) {
        while (firstFree < taken.size() && taken[firstFree]) ++firstFree;
        uint32_t first = firstFree;
        for (uint32_t i = first; i < taken.size() && i < first + count; ++i) {
            if (taken[i]) first = i + 1;
        }
        Take(first, count);
        return first;
    }

    // One more than the highest taken.
    uint32_t End() const { return static_cast<uint32_t>(taken.size()); }

private:
    std::vector<bool> taken;
    uint32_t firstFree = 0;  // or one in front of it
};

// Attributes, varyings, fragment outputs and transform feedback.
class VaryingLinker : LinkStep {
public:
    using LinkStep::LinkStep;
    bool Run();

private:
    struct Shared {
        Variable* output;  // one of them may be missing at the ends of a separable program
        Variable* input;

        const Variable& Declared() const { return output ? *output : *input; }
    };
    // An output that transform feedback takes; of an array one element, unless the index is -1.
    struct Captured {
        const Variable* owner = nullptr;
        const Member* member = nullptr;
        int32_t index = -1;
    };

    void LinkAttributes(Shader& vertex);
    void LinkFragmentOutputs(Shader& fragment);
    void LinkInterface(Shader* producer, Shader* consumer);
    std::vector<Shared> Match(Shader* producer, Shader* consumer);
    uint32_t PlaceShared(std::span<const Shared> shared, bool open, bool perPatch, uint32_t most);
    void PlaceBuiltIns(const Shader* producer, const Shader* fragment, uint32_t vectors);
    static Captured FindOutput(const Shader& shader, const std::string& name);
    void FindCapturedOutputs(const Shader& producer);
    void PlaceCapturedOutputs();
    bool IsCaptured(const Variable& variable) const;

    std::vector<Captured> captured;
};

// Uniforms, blocks, samplers, images and atomic counters.
class UniformLinker : LinkStep {
public:
    using LinkStep::LinkStep;
    bool Run();

private:
    void MatchDeclarations();
    void CheckMemberNames();
    void AssignLocations();
    void AssignBlockSlots();
    void AssignOpaqueSlots();
    static void LayOutDefaultBlock(Shader& shader);

    uint32_t storageSlots = 0;  // the next one for an image or a storage block
};

}  // namespace tosc
