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

// One run of a shader.
struct Invocation {
    std::vector<Word> registers;
    uint32_t next = 0;   // instruction
    uint32_t jumps = 0;  // how long it has run
    bool ended = false;

    // Of a fragment.
    int x = 0, y = 0;
    uint32_t sample = 0;
    bool helper = false;  // only serves derivatives, and writes no memory
    bool discarded = false;

    // Writes consecutive hardware registers, unless there are none.
    void Set(uint32_t reg, std::initializer_list<Word> values);
};

// The stage that runs a shader, as the shader's instructions see it. A stage has only some of these; where
// the others are asked for, the code is that of another stage.
class ShaderHost {
public:
    virtual void Interpolate(const Invocation& invocation, const KestrixInstruction& instruction,
                             const Word* argument, Word* result) const;
    virtual uint32_t Layer() const;
    virtual const Word* Input(uint32_t vertex, uint32_t byte) const;  // null reads as 0
    virtual uint32_t PrimitiveId() const;
    virtual void EmitVertex(const Invocation& invocation);
    virtual void EndPrimitive();

protected:
    ~ShaderHost() = default;
};

// The code that a stage's address register points to, with the state of that stage, for one draw or dispatch.
//
//     Shader shader(machine, Stage::Vertex, reg::kVertexCode);
//     Invocation invocation = shader.NewInvocation();
//     shader.Run({&invocation, 1});
class Shader {
public:
    Shader(Machine& machine, Stage stage, uint32_t codeRegister, ShaderHost* host = nullptr);

    uint32_t Flags() const { return header.flags; }
    Invocation NewInvocation() const { return prototype; }

    // The invocations of a quad (in rows) or of a work group each run until they need the others, and go on
    // together. One that never ends is a fault.
    void Run(std::span<Invocation> group);

private:
    void Load(uint64_t address);
    void Execute(Invocation& invocation, std::span<const KestrixInstruction> code);
    void ExecuteOther(Invocation& invocation, const KestrixInstruction& in);
    void ExecuteInQuad(std::span<Invocation> quad, uint32_t at);
    Word* Indirect(Invocation& invocation, const KestrixInstruction& in);

    // `stored` is what a write leaves there.
    uint8_t* Address(const Invocation& invocation, const KestrixInstruction& in, Access access,
                     uint32_t word = 0, const Word* stored = nullptr);
    Texture& TextureIn(uint32_t slot);
    StorageImage& ImageIn(uint32_t slot, KestrixSpace space);
    Texel Sample(const KestrixInstruction& in, const Word* arguments);
    ShaderHost& Host() const;

    Machine& machine;
    Stage stage;
    ShaderHost* host;
    KestrixCodeHeader header = {};
    std::span<const KestrixInstruction> setup, main;
    Invocation prototype;
    std::vector<uint8_t> shared;
    std::array<std::unique_ptr<Texture>, StageState::kSlots> textures;
    std::array<std::unique_ptr<StorageImage>, kStorageSlots> images;
};

// False when the instruction is none of the arithmetic ones.
bool ExecuteArithmetic(const KestrixInstruction& in, Word* registers);

// A display that is turned by `turns` quarters has the rows and columns of memory turned. Gives a step in
// memory as the application sees it.
template <typename T>
void Unturn(uint32_t turns, T& x, T& y) {
    for (uint32_t i = 0; i < turns; ++i) x = std::exchange(y, -x);
}

}  // namespace gpu
