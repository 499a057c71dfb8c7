#pragma once

#include "blt/bltclient.h"
#include "blt/bltrequests.h"

#include "blt/pelk/pelkbltshaderdata.h"

class Pm4Writer;

// A blit program with the commands that load it, which are recorded once and copied for every blit.
class PelkBltShaderPgm final : public BltBase {
public:
    // Null when memory is short.
    static PelkBltShaderPgm* Create(BltSysMem* sysMem, const BltHwInfo& hw, PelkBltShaderProgram index);
    void Destroy() { delete this; }

    std::span<const u32> Commands() const { return {commands.Data(), size}; }
    const BltDirtyState& DirtyState() const { return dirtyState; }
    // The value of FsConfig, which isn't among the commands because blits change it.
    u32 FragmentControl() const { return fragmentControl; }
    void SetReadsOwnTarget(bool reads);

    // The value of FsOutputRegisters for a target; 0 where the program has no output.
    u32 OutputRegister(u32 target) const;
    // The first vectors of the constants that blits load.
    u32 VertexConstants() const { return data.vs->constantBase; }
    u32 FragmentConstants() const { return data.ps.constantVector; }

private:
    PelkBltShaderPgm(BltSysMem* sysMem, PelkBltShaderProgram index);
    BltStatus Init(const BltHwInfo& hw);
    void WriteLoadState(Pm4Writer& out, const BltHwInfo& hw);

    const PelkBltShaderProgram index;
    const PelkBltShaderData& data;
    BltArray<u32> commands;
    u32 size = 0;
    u32 fragmentControl = 0;
    BltDirtyState dirtyState;
};

// The programs of a device, each built when it is first needed.
class PelkBltShaderMgr final : public BltBase {
public:
    static PelkBltShaderMgr* Create(BltSysMem* sysMem, const BltHwInfo& hw) {
        return new (sysMem) PelkBltShaderMgr(sysMem, hw);
    }
    void Destroy() { delete this; }
    ~PelkBltShaderMgr() override;

    // Null when memory is short; the next call tries again.
    PelkBltShaderPgm* GetShaderProgram(PelkBltShaderProgram index);

private:
    PelkBltShaderMgr(BltSysMem* sysMem, const BltHwInfo& hw) : BltBase(sysMem), hw(hw) {}

    const BltHwInfo& hw;
    PelkBltShaderPgm* programs[u32(PelkBltShaderProgram::Count)] = {};
};
