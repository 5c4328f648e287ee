/*
 * Turns the render graph into two readable forms: a text report and a Graphviz drawing. Both only
 * read the graph's state. CountBarriers supplies the totals for the report's heading; the report
 * then goes through the passes in order, the resources, the memory totals and the collected
 * messages. In both forms a negative FirstPass marks a resource without a pass: the report lists
 * it as unused, the drawing leaves it out.
 */
#include "Renderer/RenderGraph.h"

#include <algorithm>
#include <fmt/format.h>
#include <iterator>

namespace Engine {

namespace {

constexpr std::uint64_t kHeapGranularity = 64 * 1024;

// Divides by 1024 * 1024 and keeps one decimal: 1,572,864 bytes give "1.5 MB", and 65,536 bytes
// are rounded from 0.0625 to "0.1 MB".
std::string Megabytes(std::uint64_t bytes) {
    return fmt::format("{:.1f} MB", static_cast<double>(bytes) / 1048576.0);
}

// The enumerator's value is the index, so the names must stay in the order of BarrierKind. A new
// kind needs a name here, or the read goes past the array.
const char* KindName(RenderGraph::BarrierKind kind) {
    constexpr const char* kNames[] = {"transition", "begin", "end", "UAV", "aliasing", "discard"};
    return kNames[static_cast<std::size_t>(kind)];
}

// All results are ten characters wide, so the resource names after them line up. Reads is tested
// before Clears: a use that writes, reads and clears shows as "read+write".
const char* AccessName(const RenderGraph::Use& use) {
    if (use.Writes) return use.Reads ? "read+write" : use.Clears ? "clear     " : "write     ";
    return "read      ";
}

} // namespace

RenderGraph::BarrierCounts RenderGraph::CountBarriers() const {
    BarrierCounts counts;
    // Adds each comparison as 0 or 1. End isn't counted, so a split barrier, a Begin with its End,
    // counts once.
    const auto add = [&counts](const std::vector<Barrier>& barriers) {
        for (const Barrier& barrier : barriers) {
            counts.Transitions += barrier.Kind == BarrierKind::Transition;
            counts.Split += barrier.Kind == BarrierKind::Begin;
            counts.Uav += barrier.Kind == BarrierKind::Uav;
            counts.Aliasing += barrier.Kind == BarrierKind::Aliasing;
            counts.Discards += barrier.Kind == BarrierKind::Discard;
        }
    };
    for (const Pass& pass : m_Passes) add(pass.Barriers);
    add(m_EndBarriers);
    return counts;
}

std::string RenderGraph::DumpText() const {
    std::string text;
    // Appends to text through push_back, so format_to and text += can be mixed, and the iterator
    // that format_to returns can be dropped.
    const auto out = std::back_inserter(text);

    const auto usedTextures = std::count_if(m_Resources.begin(), m_Resources.end(),
                                            [](const Resource& r) { return r.Transient && r.FirstPass >= 0; });
    const BarrierCounts counts = CountBarriers();
    fmt::format_to(out,
                   "Render graph: {} passes, {} resources ({} transient textures), {} barriers ({} transitions, {} "
                   "split, {} UAV, {} aliasing, {} discards)\n\n",
                   m_Passes.size(), m_Resources.size(), usedTextures, counts.Total(), counts.Transitions, counts.Split,
                   counts.Uav, counts.Aliasing, counts.Discards);

    text += "Passes (in order; each is a PIX event, [timed] ones also a GPU timestamp of the same name):\n";
    for (std::uint32_t i = 0; i < m_Passes.size(); ++i) {
        const Pass& pass = m_Passes[i];
        const Group* group = pass.Group >= 0 ? &m_Groups[pass.Group] : nullptr;
        const char* indent = group ? "    " : "  ";
        if (group && group->First == i)
            fmt::format_to(out, "  [group \"{}\"{}]\n", group->Name, group->IsTimed ? ", timed" : "");
        for (const Barrier& barrier : pass.Barriers) {
            fmt::format_to(out, "{}    | {} {}", indent, KindName(barrier.Kind), m_Resources[barrier.Resource].Name);
            // Relies on Transition, Begin and End being the first three kinds. They print their
            // states; UAV, aliasing and discard barriers name only the resource.
            if (barrier.Kind <= BarrierKind::End)
                fmt::format_to(out, ": {} -> {}", StateName(barrier.Before), StateName(barrier.After));
            text += '\n';
        }
        // Inside a group the pass's own Timed flag isn't shown, as the group's heading says
        // whether the group is timed.
        fmt::format_to(out, "{}{:2} {}{}{}\n", indent, i, pass.Name, !group && (pass.Flags & Timed) ? " [timed]" : "",
                       pass.Flags & ParallelCommandLists ? " [parallel command lists]" : "");
        for (const Use& use : pass.Uses)
            fmt::format_to(out, "{}     {} {} ({})\n", indent, AccessName(use), m_Resources[use.Resource].Name,
                           StateName(use.State));
        if (group && group->Last == i) fmt::format_to(out, "  [end of group \"{}\"]\n", group->Name);
    }
    for (const Barrier& barrier : m_EndBarriers)
        fmt::format_to(out, "    | {} {}: {} -> {} (end of frame)\n", KindName(barrier.Kind),
                       m_Resources[barrier.Resource].Name, StateName(barrier.Before), StateName(barrier.After));

    text += "\nResources:\n";
    std::uint64_t textures = 0, imported = 0;
    for (const Resource& r : m_Resources) {
        const bool used = r.FirstPass >= 0;
        const std::string life = used ? fmt::format("passes {}-{}", r.FirstPass, r.LastPass) : "unused";
        if (!r.Transient) {
            imported += r.Size;
            fmt::format_to(out, "  {:<28} imported  {:<30} {:>9}\n", r.Name, life, r.Size ? Megabytes(r.Size) : "");
            continue;
        }
        fmt::format_to(out, "  {:<28} transient {}x{} {:<7} {:<14} {:>9}", r.Name, r.Desc.Width, r.Desc.Height,
                       RHI::FormatName(r.Desc.Format), life, used ? Megabytes(r.Size) : "");
        if (used) {
            // Rounded up to whole steps of 64 KB: a texture of 100,000 bytes counts as 131,072.
            // Unused textures stay out of the sum and show no heap.
            textures += RHI::AlignUp(r.Size, kHeapGranularity);
            fmt::format_to(out, "  heap {} at {}{}", r.HeapClass, Megabytes(r.Offset), r.Aliased ? " (aliased)" : "");
        }
        text += '\n';
    }

    const std::uint64_t heaps = m_HeapSizes[0] + m_HeapSizes[1];
    // The saving is clamped because the sizes are unsigned: 420 MB of textures in 300 MB of heaps
    // save 120 MB, while heaps larger than the textures give 0 instead of wrapping round.
    fmt::format_to(out,
                   "\nMemory: transient textures {} in the heaps (without aliasing: {}, saved {}); imported {} (with "
                   "them: {}; without aliasing: {})\n",
                   Megabytes(heaps), Megabytes(textures), Megabytes(textures - std::min(heaps, textures)),
                   Megabytes(imported), Megabytes(imported + heaps), Megabytes(textures + imported));
    for (const std::string& message : m_Messages) fmt::format_to(out, "ERROR: {}\n", message);
    return text;
}

std::string RenderGraph::DumpGraphviz() const {
    std::string text = "digraph RenderGraph {\n  rankdir=LR;\n  node [fontname=\"Segoe UI\", fontsize=10];\n";
    const auto out = std::back_inserter(text);
    for (std::size_t i = 0; i < m_Passes.size(); ++i)
        fmt::format_to(out, "  p{} [shape=box, style=filled, fillcolor=\"#dbe8f7\", label=\"{}: {}\"];\n", i, i,
                       m_Passes[i].Name);
    // Dotted edges chain the passes in their order. Starting at 1 keeps i - 1 from wrapping and
    // draws nothing for fewer than two passes.
    for (std::size_t i = 1; i < m_Passes.size(); ++i)
        fmt::format_to(out, "  p{} -> p{} [style=dotted, color=\"#999999\"];\n", i - 1, i);

    for (std::uint32_t i = 0; i < m_Resources.size(); ++i) {
        const Resource& r = m_Resources[i];
        if (r.FirstPass < 0) continue;
        const std::string label = r.Transient ? fmt::format("{}\\n{}x{} {}\\n{}", r.Name, r.Desc.Width, r.Desc.Height,
                                                            RHI::FormatName(r.Desc.Format), Megabytes(r.Size))
                                              : fmt::format("{}\\n(imported)", r.Name);
        const char* color = !r.Transient ? "#e6e6e6" : r.Aliased ? "#f7e3b5" : "#e8f2d8";
        fmt::format_to(out, "  r{} [shape=ellipse, style=filled, fillcolor=\"{}\", label=\"{}\"];\n", i, color, label);
        // Searches the uses of every pass for each resource. A use that both reads and writes
        // draws two edges, one each way.
        for (std::size_t p = 0; p < m_Passes.size(); ++p) {
            for (const Use& use : m_Passes[p].Uses) {
                if (use.Resource != i) continue;
                if (use.Reads) fmt::format_to(out, "  r{} -> p{};\n", i, p);
                if (use.Writes) fmt::format_to(out, "  p{} -> r{} [color=\"#c0392b\"];\n", p, i);
            }
        }
    }
    text += "}\n";
    return text;
}

} // namespace Engine
