#pragma once

#include <memory>
#include <utility>

#include "kestrixisa.h"
#include "platform/gpu/gputexture.h"

namespace gpu {

union Word {
    uint32_t u;
    int32_t i;
    float f;
};

// In a field that names a hardware register.
constexpr uint32_t kNoRegister = 0xFC;

// Registers of one invocation, as a pointer to the first of them. Between one and the next lie those of the
// invocations beside it, so that an instruction for many of them is a loop over consecutive words.
struct Registers {
    Word* first;
    size_t stride;

    Word& operator[](size_t i) const { return first[i * stride]; }
    Word& operator*() const { return *first; }
    Word* operator->() const { return first; }
    Registers operator+(size_t i) const { return {first + i * stride, stride}; }
};

// One run of a shader.
struct Invocation {
    static constexpr uint32_t kNowhere = ~0u;

    Registers registers = {};
    uint32_t next = 0;            // instruction; kNowhere when it has ended or waits
    uint32_t waitsAt = kNowhere;  // an instruction that needs the other invocations
    uint32_t jumps = 0;           // how long it has run

    // Of a fragment.
    int x = 0, y = 0;
    uint32_t sample = 0;
    uint32_t covered = 0, passed = 0;  // samples: of the primitive, and those that are to be written
    bool helper = false;               // only serves derivatives, and writes no memory
    bool discarded = false;

    // Writes consecutive hardware registers, unless there are none.
    void Set(uint32_t reg, std::initializer_list<Word> values);
};

// The stage that runs a shader, as the shader's instructions see it. A stage has only some of these; where
// the others are asked for, the code is that of another stage.
class ShaderHost {
public:
    virtual void Interpolate(std::span<const Invocation> lanes, const KestrixInstruction& instruction) const {
        Refuse();
    }
    virtual uint32_t Layer() const { Refuse(); }
    virtual const Word* Input(uint32_t vertex, uint32_t byte) const { Refuse(); }  // null reads as 0
    virtual uint32_t PrimitiveId() const { Refuse(); }
    virtual void EmitVertex(const Invocation& invocation) { Refuse(); }
    virtual void EndPrimitive() { Refuse(); }

protected:
    ~ShaderHost() = default;

private:
    [[noreturn]] static void Refuse() { throw Fault("a shader has the code of another stage"); }
};

// The code that a stage's address register points to, with the state of that stage, for one draw or dispatch.
//
//     Shader shader(machine, Stage::Vertex);
//     std::span<Invocation> invocations = shader.MakeInvocations(3);
//     shader.Run(3);
class Shader {
public:
    static constexpr uint32_t kWidest = 32;  // invocations that run at once

    Shader(Machine& machine, Stage stage, ShaderHost* host = nullptr);

    uint32_t Flags() const { return header.flags; }

    // How many invocations to run at once, where there are many. With atomics they may wait for each other,
    // and huge arrays would take too much memory.
    uint32_t Width() const { return hasAtomics || header.registers > 1 << 16 ? 1 : kWidest; }

    // The shader keeps them until the next call.
    std::span<Invocation> MakeInvocations(uint32_t count);

    // So many of them: quads (in rows), a work group or, without derivatives and barriers, any. They run
    // until they need each other, and go on together. One that never ends is a fault.
    void Run(uint32_t count);

private:
    void Load(uint64_t address);
    void Execute(std::span<Invocation> group, std::span<const KestrixInstruction> code);
    void ExecuteTogether(std::span<Invocation> lanes, std::span<const KestrixInstruction> code, uint32_t end);
    void ExecuteOther(Invocation& invocation, const KestrixInstruction& in);
    void ExecuteInQuads(std::span<Invocation> quads, uint32_t at);
    uint32_t Indirect(const Invocation& invocation, const KestrixInstruction& in);

    // `stored` is what a write leaves there.
    uint8_t* Address(const Invocation& invocation, const KestrixInstruction& in, Access access,
                     uint32_t word = 0, const Word* stored = nullptr);
    Texture& TextureIn(uint32_t slot);
    StorageImage& ImageIn(uint32_t slot, KestrixSpace space);
    Texel Sample(const KestrixInstruction& in, Registers arguments);

    Machine& machine;
    Stage stage;
    ShaderHost& host;
    KestrixCodeHeader header = {};
    std::span<const KestrixInstruction> setup, main;
    bool hasAtomics = false;
    uint32_t longest;                              // operand
    std::unique_ptr<Word[]> prototype, registers;  // as the setup leaves them, and of the invocations
    std::vector<Invocation> invocations;
    std::vector<uint8_t> shared;
    std::array<std::unique_ptr<Texture>, StageState::kSlots> textures;
    std::array<std::unique_ptr<StorageImage>, kStorageSlots> images;
};

// For so many invocations side by side, the first of which has these registers. False when the instruction is
// none of the arithmetic ones.
bool ExecuteArithmetic(const KestrixInstruction& in, Registers registers, size_t invocations);

// A display that is turned by `turns` quarters has the rows and columns of memory turned. Gives a step in
// memory as the application sees it.
template <typename T>
void Unturn(uint32_t turns, T& x, T& y) {
    for (uint32_t i = 0; i < turns; ++i) x = std::exchange(y, -x);
}

}  // namespace gpu
