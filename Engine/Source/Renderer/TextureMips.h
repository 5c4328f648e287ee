#pragma once

#include "View/TextureData.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <vector>

/// Which levels of the streamed textures stay on the GPU.
namespace Engine::RendererDetail {

/// One streamed texture. Levels count from 0, the largest; the level that residency starts at is its "top" level.
struct TextureMipPlan {
    std::uint32_t LevelCount = 0;
    std::uint32_t Tail = 0;    ///< The small levels from here on always stay.
    std::uint32_t Wanted = 0;  ///< What the views need.
    std::uint32_t Current = 0; ///< What is there now.
    std::uint32_t Cap = 0;     ///< The most that the texture quality allows.
    std::uint32_t Usable = 0;  ///< Bit i: level i can be the top one.
    double LastSeen = -1e30;
    float Priority = 0;
    std::array<std::uint64_t, TextureData::kMaxLevels> ResidentBytes{}; ///< Of level i and everything below it.

    bool CanStartAt(std::uint32_t level) const { return Usable >> level & 1; }
    /// The next smaller level that can be the top one, at most the tail.
    std::uint32_t Coarser(std::uint32_t level) const;
    /// The level itself where it can be the top one, else the next smaller.
    std::uint32_t StartAt(std::uint32_t level) const;
    std::uint64_t BytesFrom(std::uint32_t level) const { return ResidentBytes[std::min(level, LevelCount - 1)]; }
};

struct TextureMipChoice {
    std::uint64_t PlannedBytes = 0;
    std::uint64_t NeededBytes = 0; ///< If every texture had what it needs.
    std::uint32_t Losing = 0, Gaining = 0, BelowTarget = 0;
    bool OverBudget = false;
};

TextureMipPlan PlanTextureMips(const TextureData& data);
/// Chooses each texture's top level so that all fit the budget less a reserve. Textures that nobody saw within the
/// window go first.
TextureMipChoice ChooseTextureMips(std::span<const TextureMipPlan> plans, std::uint64_t budget, double now,
                                   double visibleWindow, float reserve, std::vector<std::uint32_t>& levels);

} // namespace Engine::RendererDetail
