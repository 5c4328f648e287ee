/*
 * Works out how the blocks of a shader function run for several lanes at once. The constructor
 * lays the blocks out in one order, where a block's number is its place, finds dominators over
 * that order and follows pointers back to their variables. Solve then repeats three steps that
 * feed each other: which mask each block runs under, which values vary between lanes, and which
 * values outlast a loop that lanes leave at different turns. The calls can't change places, as
 * later steps read what earlier ones left in the members.
 */
#include "Platform/ShaderCompiler/ControlFlow.h"

#include "Platform/ShaderCompiler/ShaderAbi.h"

#include <algorithm>
#include <functional>

namespace Platform::Shaders {
namespace {

// A switch holds its selector, its default label, then pairs of literal and label: {s, D, 0, A, 1,
// B} gives {D, A, B}. A target may come up twice; Arrange joins such edges. Returns and discards
// give no targets.
std::vector<Id> TargetsOf(const Instruction& end) {
    switch (end.Op) {
    case spv::OpBranch:
        return {end.Args[0]};
    case spv::OpBranchConditional:
        return {end.Args[1], end.Args[2]};
    case spv::OpSwitch: {
        std::vector<Id> targets = {end.Args[1]};
        for (std::size_t i = 3; i < end.Args.size(); i += 2) targets.push_back(end.Args[i]);
        return targets;
    }
    default:
        return {};
    }
}

bool IsKill(const Instruction& end) {
    return end.Op == spv::OpKill || end.Op == spv::OpTerminateInvocation;
}

} // namespace

// Literals, labels and memory operands are cut off, as their numbers could be taken for ids of
// values. OpExtInst starts with its set and the number in it, so its values begin at the third.
// The span points into the instruction and must not outlive it.
std::span<const Id> ValueOperands(const Instruction& instruction) {
    const std::span<const Id> args = instruction.Args;
    switch (instruction.Op) {
    case spv::OpCompositeExtract:
    case spv::OpLoad:
        return args.first(1);
    case spv::OpCompositeInsert:
    case spv::OpVectorShuffle:
    case spv::OpStore:
        return args.first(2);
    case spv::OpExtInst:
        return args.subspan(2);
    case spv::OpBranch:
        return {};
    case spv::OpBranchConditional:
    case spv::OpSwitch:
        return args.first(1);
    default:
        return args;
    }
}

ControlFlow::ControlFlow(const SpirvModule& module) : m_Module(module) {
    Arrange();
    FindDominators();
    FindConstantVariables();
    Solve();
}

// Depth first, merge blocks before everything else: backwards, that keeps each construct in one piece with its merge
// block behind it.
void ControlFlow::Arrange() {
    std::unordered_map<Id, const Block*> byLabel;
    for (const Block& block : m_Module.Blocks) byLabel[block.Label] = &block;

    std::vector<const Block*> backwards;
    std::unordered_set<Id> seen;
    // A label of 0 stands for no merge or continue block. Labels are marked before their targets
    // are followed, which ends the walk at back edges. For a header H that goes to A or B and
    // merges in M, blocks finish as M, A, B, H, so the final order is H, B, A, M.
    const std::function<void(Id)> visit = [&](Id label) {
        if (!label || !seen.insert(label).second) return;
        const Block& block = *byLabel.at(label);
        visit(block.Merge);
        visit(block.Continue);
        for (Id target : TargetsOf(block.End)) visit(target);
        backwards.push_back(&block);
    };
    visit(m_Module.Blocks.front().Label);

    for (auto block = backwards.rbegin(); block != backwards.rend(); ++block) {
        m_Places[(*block)->Label] = int(m_Blocks.size());
        m_Blocks.emplace_back().Source = *block;
    }
    for (int place = 0; place < int(m_Blocks.size()); ++place) {
        FlowBlock& block = m_Blocks[place];
        if (block.Source->Continue) block.LoopEnd = m_Places.at(block.Source->Merge);
        for (Id target : TargetsOf(block.Source->End)) {
            const int to = m_Places.at(target);
            // Two arms with the same target make one edge, so EdgeIsUniform sees a single way out
            // even when the condition varies.
            if (std::ranges::find(block.Successors, to) != block.Successors.end()) continue;
            block.Successors.push_back(to);
            m_Blocks[to].Predecessors.push_back(place);
        }
    }

    // Lanes that discard go on behind the "if" around it where nothing there depends on the way they came.
    for (int place = 0; place < int(m_Blocks.size()); ++place) {
        const Block& header = *m_Blocks[place].Source;
        // A discarding block is no predecessor of the merge block, so a phi there would have no
        // value for its lanes.
        if (!header.Merge || header.Continue || !byLabel.at(header.Merge)->Phis.empty()) continue;
        const int merge = m_Places.at(header.Merge);
        for (int inside : m_Blocks[place].Successors) {
            FlowBlock& block = m_Blocks[inside];
            if (inside == merge || !IsKill(block.Source->End) || block.Predecessors.size() != 1) continue;
            if (m_Blocks[merge].Predecessors.empty()) continue;
            block.KillGoesOn = true;
            block.KillTarget = merge;
        }
    }
}

// Takes the common dominator of the predecessors known so far and repeats until nothing moves,
// since back edges come from later places. Blocks that nothing leads to, such as a merge block
// after two returns, keep -1.
void ControlFlow::FindDominators() {
    std::vector<int> dominator(m_Blocks.size(), -1);
    dominator[0] = 0;
    // Dominators lie at lower places, so the higher of the two climbs. In a diamond of 0, then 1
    // and 2, then 3, the ways into 3 give common(1, 2): 2 climbs to 0, then 1 does.
    const auto common = [&](int a, int b) {
        while (a != b) (a > b ? a : b) = dominator[std::max(a, b)];
        return a;
    };
    for (bool changed = true; changed;) {
        changed = false;
        for (int place = 1; place < int(m_Blocks.size()); ++place) {
            int found = -1;
            for (int from : m_Blocks[place].Predecessors)
                if (dominator[from] >= 0) found = found < 0 ? from : common(found, from);
            if (found == dominator[place]) continue;
            dominator[place] = found;
            changed = true;
        }
    }
    for (int place = 0; place < int(m_Blocks.size()); ++place) {
        m_Blocks[place].Dominator = dominator[place];
        // Ends at the first block whose chain of dominators misses `place`: in that diamond 4 for
        // block 0, 2 for block 1 and 3 for block 2.
        int end = place + 1;
        for (; end < int(m_Blocks.size()); ++end) {
            int up = end;
            while (up > place) up = dominator[up];
            if (up != place) break;
        }
        m_Blocks[place].SubtreeEnd = end;
    }
}

// Counts stores for each variable, an initialiser being one. A store of something not constant, or
// into just a part, counts twice, so a count of 1 means one constant for the whole variable. An
// initialiser followed by a store makes 2 and drops out as well.
void ControlFlow::FindConstantVariables() {
    std::unordered_map<Id, int> stores;
    for (const Variable& variable : m_Module.Variables) {
        m_Roots[variable.Result] = variable.Result;
        if (!variable.Initialiser) continue;
        m_ConstantVariables[variable.Result] = variable.Initialiser;
        ++stores[variable.Result];
    }
    for (const FlowBlock& block : m_Blocks)
        for (const Instruction& instruction : block.Source->Body) {
            if (instruction.Op == spv::OpAccessChain || instruction.Op == spv::OpInBoundsAccessChain ||
                instruction.Op == spv::OpImageTexelPointer || instruction.Op == spv::OpCopyObject)
                if (const auto root = m_Roots.find(instruction.Args[0]); root != m_Roots.end())
                    m_Roots[instruction.Result] = root->second;
            // When the group's width is a multiple of kLanes, lanes side by side share a row, and
            // so y and z. With eight lanes, a width of 16 fits, while 4 would mix two rows.
            if (instruction.Op == spv::OpLoad && m_Module.GroupSize[0] % kLanes == 0) {
                const auto& builtIn = m_Module.DecorationsOf(instruction.Args[0]).BuiltIn;
                if (builtIn == spv::BuiltInGlobalInvocationId || builtIn == spv::BuiltInLocalInvocationId)
                    m_ThreadsInRows.insert(instruction.Result);
            }
            if (instruction.Op == spv::OpStore) {
                const Id root = m_Roots.at(instruction.Args[0]);
                ++stores[root];
                if (root == instruction.Args[0] && m_Module.Constants.contains(instruction.Args[1]))
                    m_ConstantVariables[root] = instruction.Args[1];
                else
                    ++stores[root];
            }
        }
    std::erase_if(m_ConstantVariables, [&](const auto& entry) { return stores[entry.first] != 1; });
    // Variables of other classes can be reached from outside, so a single store here doesn't
    // settle what they hold.
    for (const Variable& variable : m_Module.Variables)
        if (variable.Storage != spv::StorageClassFunction && variable.Storage != spv::StorageClassPrivate)
            m_ConstantVariables.erase(variable.Result);
}

Id ControlFlow::ConstantContents(Id variable) const {
    const auto found = m_ConstantVariables.find(variable);
    return found == m_ConstantVariables.end() ? 0 : found->second;
}

// With a Masked header at 2 and LoopEnd 6, going from 4 to 7 leaves the loop, from 4 to 5 does
// not. Kinds still change while Solve runs, so the answer is final only after that.
bool ControlFlow::LeavesLoop(int from, int to) const {
    for (int header = 0; header <= from; ++header) {
        const FlowBlock& loop = m_Blocks[header];
        if (loop.LoopEnd > from && loop.LoopEnd <= to && loop.Kind == Entry::Masked) return true;
    }
    return false;
}

int ControlFlow::NextInOrder(int place) const {
    // A block that is only jumped to holds no waiting lanes, nor does anything that only it leads to.
    while (place < int(m_Blocks.size()) && m_Blocks[place].Kind == Entry::Jumped) place = m_Blocks[place].SubtreeEnd;
    return place;
}

// Everything starts out as the same in all lanes; what turns out to vary can split the ways, which makes more vary.
void ControlFlow::Solve() {
    // The single | runs all three steps in each round, where || would skip the rest after a
    // change. Varying values, latches and parting loops are only ever added, and owners follow
    // from them, so the rounds come to an end.
    while (AssignOwners() | SpreadVariance() | SpreadLatches()) {
    }
}

bool ControlFlow::EdgeIsUniform(int from) const {
    const Instruction& end = m_Blocks[from].Source->End;
    return end.Op == spv::OpBranch || m_Blocks[from].Successors.size() == 1 || !Varies(end.Args[0]);
}

// A block where all lanes meet again that a block before it had: gives the mask they had there, by its owner.
std::optional<int> ControlFlow::MeetsAgain(int place) const {
    // Starts at the immediate dominator, whose mask holds the lanes that can come here, then
    // checks that none of them gets lost on the way.
    int begin = m_Blocks[place].Dominator;
    if (begin < 0 || begin >= place) return std::nullopt;
    int owner = m_Blocks[begin].Owner;

    // The mask of a loop that lanes leave one by one is of no use behind it: the one from before the loop is.
    for (int header = begin; header > 0; --header) {
        const FlowBlock& loop = m_Blocks[header];
        if (!loop.LoopEnd || loop.LoopEnd > place || loop.LoopEnd <= begin || loop.Kind != Entry::Masked) continue;
        int before = -1, count = 0;
        for (int from : loop.Predecessors)
            if (from < header) before = from, ++count;
        // With a header at 2, LoopEnd 5 and a break at 3, place 5 starts from 3, moves to header 2
        // and takes the owner of block 1. Several ways into the loop, or a varying branch to it,
        // leave no single mask to go back to.
        if (count != 1 || !EdgeIsUniform(before)) return std::nullopt;
        begin = header;
        owner = m_Blocks[before].Owner;
    }

    if (m_Blocks[begin].SubtreeEnd <= place) return std::nullopt;
    for (int inside = begin; inside < place; ++inside) {
        const FlowBlock& block = m_Blocks[inside];
        const bool goesOn =
            block.KillGoesOn && (block.KillTarget == place ||
                                 (block.KillTarget < place && m_Blocks[block.KillTarget].Kind == Entry::Resumed));
        // The older mask would wake lanes that returned in between, so such a block rules it out.
        // Discarded lanes are no hindrance if they go on here, or at a Resumed block before.
        if (block.Successors.empty() && !goesOn) return std::nullopt;
        for (int to : block.Successors)
            if (to > place || to < begin || (to == begin && !m_Blocks[begin].LoopEnd)) return std::nullopt;
    }
    return owner;
}

// Whether a jump passes over nothing but blocks that lanes only reach by jumps.
bool ControlFlow::NothingWaitsBetween(int from, int to) const {
    // A Resumed or Masked block in between may hold lanes that a jump would leave behind. From 1
    // to 4, a Jumped block 2 with SubtreeEnd 4 is no hindrance; a Masked one is.
    int place = from + 1;
    while (place < to && m_Blocks[place].Kind == Entry::Jumped) place = m_Blocks[place].SubtreeEnd;
    return place == to;
}

// Goes upwards, as a block's kind depends on those of earlier ones. In the diamond 0, 1, 2, 3 with
// a uniform condition, 1 to 3 are Jumped and owned by 0. With a varying one, 1 and 2 are Masked
// under their own masks, and 3 is Resumed under 0.
bool ControlFlow::AssignOwners() {
    bool changed = false;
    for (int place = 0; place < int(m_Blocks.size()); ++place) {
        FlowBlock& block = m_Blocks[place];
        Entry kind = Entry::Masked;
        int owner = place;
        if (place > 0 && !block.Predecessors.empty()) {
            int first = -1;
            bool together = true;
            for (int from : block.Predecessors) {
                if (from >= place) continue; // the back edge, see below
                if (first < 0) first = from;
                together &= EdgeIsUniform(from) && m_Blocks[from].Owner == m_Blocks[first].Owner &&
                            NothingWaitsBetween(from, place);
            }
            if (block.LoopEnd) together &= !m_PartingLoops.contains(place);
            if (together) {
                kind = Entry::Jumped;
                owner = m_Blocks[first].Owner;
            } else if (const std::optional<int> before = block.LoopEnd ? std::nullopt : MeetsAgain(place)) {
                kind = Entry::Resumed;
                owner = *before;
            }
        }
        changed |= kind != block.Kind || owner != block.Owner;
        block.Kind = kind;
        block.Owner = owner;
    }

    // A loop stays together when the lanes at its end are those of its beginning.
    for (int place = 0; place < int(m_Blocks.size()); ++place) {
        // A varying break parts a loop: the block after it gets its own mask, so the back edge no
        // longer comes from the header's owner. The insertion sets `changed`, and the next round
        // makes the header Masked.
        if (!m_Blocks[place].LoopEnd || m_PartingLoops.contains(place)) continue;
        for (int from : m_Blocks[place].Predecessors)
            if (from >= place && !(EdgeIsUniform(from) && m_Blocks[from].Owner == m_Blocks[place].Owner))
                changed |= m_PartingLoops.insert(place).second;
    }
    return changed;
}

bool ControlFlow::VariesByItself(const Instruction& instruction) const {
    switch (instruction.Op) {
    case spv::OpLoad: {
        const Id root = m_Roots.at(instruction.Args[0]);
        const TypeInfo& pointer = m_Module.Type(std::ranges::find(m_Module.Variables, root, &Variable::Result)->Type);
        // Stores into these are not followed, so a load varies unless the variable holds a single
        // constant.
        if (pointer.Storage == spv::StorageClassFunction || pointer.Storage == spv::StorageClassPrivate)
            return !ConstantContents(root);
        if (pointer.Storage == spv::StorageClassOutput) return true;
        if (pointer.Storage != spv::StorageClassInput) return false;
        const Decorations& decorations = m_Module.DecorationsOf(root);
        if (!decorations.BuiltIn) return !decorations.Flat;
        switch (*decorations.BuiltIn) {
        case spv::BuiltInInstanceIndex:
        case spv::BuiltInInstanceId:
        case spv::BuiltInFrontFacing:
        case spv::BuiltInPrimitiveId:
        case spv::BuiltInLayer:
        case spv::BuiltInWorkgroupId:
        case spv::BuiltInNumWorkgroups:
            return false;
        default:
            return true;
        }
    }
    // These lie within the range of opcodes tested below and must be caught first: they vary
    // through their operands alone.
    case spv::OpImageFetch:
    case spv::OpImageRead:
        return false;
    case spv::OpDPdx:
    case spv::OpDPdy:
    case spv::OpFwidth:
    case spv::OpDPdxFine:
    case spv::OpDPdyFine:
    case spv::OpFwidthFine:
    case spv::OpDPdxCoarse:
    case spv::OpDPdyCoarse:
    case spv::OpFwidthCoarse:
        return true;
    default:
        // Atomics on one address take turns: lanes that add 1 to a counter at 5 get back 5, 6, 7
        // and so on.
        return (instruction.Op >= spv::OpImageSampleImplicitLod && instruction.Op <= spv::OpImageRead) ||
               instruction.Op == spv::OpImageQueryLod ||
               (instruction.Op >= spv::OpAtomicLoad && instruction.Op <= spv::OpAtomicXor);
    }
}

bool ControlFlow::SpreadVariance() {
    bool changed = false, grown = true;
    while (grown) {
        grown = false;
        for (int place = 0; place < int(m_Blocks.size()); ++place) {
            const FlowBlock& block = m_Blocks[place];
            int forward = 0;
            for (int from : block.Predecessors) forward += from < place;
            // Lanes that came by different ways pick different operands, even where each operand
            // is uniform. Back edges aren't counted, so a counter that goes from 0 in steps of 1
            // stays uniform within its loop.
            const bool phisAgree = block.Kind == Entry::Jumped || forward <= 1;
            for (const Instruction& phi : block.Source->Phis) {
                if (Varies(phi.Result)) continue;
                bool varies = !phisAgree;
                for (std::size_t i = 0; i < phi.Args.size(); i += 2) varies |= Varies(phi.Args[i]);
                if (varies) grown |= MarkVarying(phi.Result);
            }
            for (const Instruction& instruction : block.Source->Body) {
                if (!instruction.Result || Varies(instruction.Result)) continue;
                // The loaded vector varies as a whole, but its components 1 and 2 are alike in all
                // lanes; component 0 goes on to the test below.
                if (instruction.Op == spv::OpCompositeExtract && instruction.Args[1] > 0 &&
                    m_ThreadsInRows.contains(instruction.Args[0]))
                    continue;
                if (VariesByItself(instruction) ||
                    std::ranges::any_of(ValueOperands(instruction), [&](Id id) { return Varies(id); }))
                    grown |= MarkVarying(instruction.Result);
            }
        }
        changed |= grown;
    }
    return changed;
}

// A value that a loop computes and something behind it reads: lanes may have left the loop at different turns.
bool ControlFlow::SpreadLatches() {
    std::unordered_map<Id, int> definedAt;
    std::unordered_map<Id, const Instruction*> places; // pointers, images and samplers: followed to what they name
    for (int place = 0; place < int(m_Blocks.size()); ++place) {
        for (const Instruction& phi : m_Blocks[place].Source->Phis) definedAt[phi.Result] = place;
        for (const Instruction& instruction : m_Blocks[place].Source->Body)
            if (instruction.Result) {
                definedAt[instruction.Result] = place;
                const TypeKind kind = m_Module.Type(instruction.Type).Kind;
                if (kind == TypeKind::Pointer || kind >= TypeKind::Image) places[instruction.Result] = &instruction;
            }
    }
    bool changed = false;
    // A pointer, image or sampler isn't latched itself. An access chain made in a loop and loaded
    // behind it latches the index it was built from.
    const std::function<void(Id, int)> use = [&](Id value, int place) {
        if (const auto named = places.find(value); named != places.end()) {
            for (Id operand : ValueOperands(*named->second)) use(operand, place);
            return;
        }
        const auto found = definedAt.find(value);
        if (found == definedAt.end() || m_Latched.contains(value)) return;
        if (!LeavesLoop(found->second, place)) return;
        m_Latched.insert(value);
        // Even a value that is uniform in each turn differs behind the loop: a lane that left when
        // a counter was 2 keeps 2, another keeps 5.
        MarkVarying(value);
        changed = true;
    };
    for (int place = 0; place < int(m_Blocks.size()); ++place) {
        const Block& source = *m_Blocks[place].Source;
        // A phi reads its operand at the end of the predecessor, so a value handed over by a break
        // counts as used inside the loop. Predecessors that Arrange didn't reach have no place and
        // are skipped.
        for (const Instruction& phi : source.Phis)
            for (std::size_t i = 0; i < phi.Args.size(); i += 2)
                if (const auto from = m_Places.find(phi.Args[i + 1]); from != m_Places.end())
                    use(phi.Args[i], from->second);
        for (const Instruction& instruction : source.Body)
            for (Id value : ValueOperands(instruction)) use(value, place);
        for (Id value : ValueOperands(source.End)) use(value, place);
    }
    return changed;
}

} // namespace Platform::Shaders
