#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "platform/compiler/limits.h"
#include "platform/compiler/linker.h"

// What the steps of a link share.

namespace tosc {

class LinkStep {
public:
    LinkStep(Program& program, const Limits& limits, LinkedProgram& linked, std::string& log)
        : mProgram(program), mLimits(limits), mLinked(linked), mLog(log) {}

protected:
    void Error(const std::string& text) {
        mLog += "ERROR: " + text + "\n";
        mFailed = true;
    }
    // Complains of more than `limit` of something.
    void Check(const std::string& what, uint64_t count, uint32_t limit) {
        if (count > limit) {
            Error("too many " + what + ": " + std::to_string(count) + ", the limit is " +
                  std::to_string(limit));
        }
    }

    Shader* Find(ToscStage stage) {
        for (Shader& shader : mProgram.shaders) {
            if (shader.stage == stage) return &shader;
        }
        return nullptr;
    }

    Program& mProgram;
    const Limits& mLimits;
    LinkedProgram& mLinked;
    std::string& mLog;
    bool mFailed = false;
};

// Hands out runs of locations.
class Locations {
public:
    static constexpr int32_t kNone = -1;

    // False when some of them were taken already.
    bool Take(uint32_t first, uint32_t count) {
        if (mTaken.size() < first + count) mTaken.resize(first + count);
        bool free = std::count(mTaken.begin() + first, mTaken.begin() + first + count, true) == 0;
        std::fill_n(mTaken.begin() + first, count, true);
        return free;
    }

    uint32_t TakeFirstFree(uint32_t count) {
        while (mFirstFree < mTaken.size() && mTaken[mFirstFree]) ++mFirstFree;
        uint32_t first = mFirstFree;
        for (uint32_t i = first; i < mTaken.size() && i < first + count; ++i) {
            if (mTaken[i]) first = i + 1;
        }
        Take(first, count);
        return first;
    }

    // One more than the highest taken.
    uint32_t End() const { return static_cast<uint32_t>(mTaken.size()); }

private:
    std::vector<bool> mTaken;
    uint32_t mFirstFree = 0;  // or one in front of it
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
    void PlaceBuiltIns(const Shader* producer, const Shader* fragment, uint32_t vectors);
    static Captured FindOutput(const Shader& shader, const std::string& name);
    void FindCapturedOutputs(const Shader& producer);
    void PlaceCapturedOutputs();
    bool IsCaptured(const Variable& variable) const;

    std::vector<Captured> mCaptured;
};

// Uniforms, blocks, samplers, images and atomic counters.
class UniformLinker : LinkStep {
public:
    using LinkStep::LinkStep;
    bool Run();

private:
    void MatchDeclarations();
    void AssignLocations();
    void AssignBlockSlots();
    void AssignOpaqueSlots();
    static void LayOutDefaultBlock(Shader& shader);

    uint32_t mStorageSlots = 0;  // taken by images and storage blocks
};

}  // namespace tosc
