#pragma once

#include "Platform/ShaderCompiler/SpirvModule.h"

#include <unordered_set>

namespace Platform::Shaders {

/// How a block comes to run.
enum class Entry : std::uint8_t {
    Jumped,  // all lanes of its owner arrive together, by a jump
    Resumed, // the lanes that a construct was entered with are together again; reached by going on in order
    Masked   // lanes gather here from several places: the block has a mask of its own, and is passed over without any
};

struct FlowBlock {
    const Block* Source = nullptr;
    Entry Kind = Entry::Masked;
    int Owner = 0;                 // place of the block whose mask this one runs under
    std::vector<int> Predecessors; // places
    std::vector<int> Successors;
    int LoopEnd = 0;         // for loop headers: the first place behind the loop; else 0
    int Dominator = -1;      // the last block that every way here goes through
    int SubtreeEnd = 0;      // the first place behind the blocks that only this one leads to
    bool KillGoesOn = false; // a discarding block whose lanes run on as helpers, for the sake of derivatives
    int KillTarget = -1;
};

/// Puts the blocks of a structured function into one straight order in which eight lanes can walk through them
/// together, and finds out which values are the same in all lanes.
///
/// Lanes that part ways wait, as masks, at the blocks they go to; a walk through the order picks them up. Where all
/// lanes agree on the way, it is an ordinary jump and needs no masks.
class ControlFlow {
public:
    explicit ControlFlow(const SpirvModule& module);

    const std::vector<FlowBlock>& Blocks() const { return m_Blocks; }
    int PlaceOf(Id label) const { return m_Places.at(label); }
    /// Whether lanes can hold different values.
    bool Varies(Id value) const { return m_Varying.contains(value); }
    /// Whether lanes that left a loop early still need the value that they saw last.
    bool IsLatched(Id value) const { return m_Latched.contains(value); }
    /// Whether the way from one place to another leaves a loop that lanes leave at different turns.
    bool LeavesLoop(int from, int to) const;
    /// A variable that only ever holds one constant: its initialiser; else 0.
    Id ConstantContents(Id variable) const;
    /// The next block after this place that lanes can reach by going on in order; the block count when none.
    int NextInOrder(int place) const;

private:
    void Arrange();
    void FindDominators();
    void FindConstantVariables();
    void Solve();
    bool AssignOwners();
    bool SpreadVariance();
    bool SpreadLatches();
    bool EdgeIsUniform(int from) const;
    bool NothingWaitsBetween(int from, int to) const;
    std::optional<int> MeetsAgain(int place) const;
    bool VariesByItself(const Instruction& instruction) const;
    bool MarkVarying(Id value) { return m_Varying.insert(value).second; }

    const SpirvModule& m_Module;
    std::vector<FlowBlock> m_Blocks;
    std::unordered_map<Id, int> m_Places;
    std::unordered_map<Id, Id> m_Roots; // pointers to the variables they lead into
    std::unordered_map<Id, Id> m_ConstantVariables;
    std::unordered_set<Id> m_Varying, m_Latched;
    std::unordered_set<Id> m_ThreadsInRows; // their places, where lanes lie side by side: only x varies
    std::unordered_set<int> m_PartingLoops; // headers of loops that lanes leave at different turns
};

/// The operands of an instruction that are values, without its literals. Texture accesses keep their word of flags: as
/// a value's number it is too small to be one that varies.
std::span<const Id> ValueOperands(const Instruction& instruction);

} // namespace Platform::Shaders
