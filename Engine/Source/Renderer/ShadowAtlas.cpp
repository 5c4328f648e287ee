/*
 * Turns the frame's list of shadow-casting lights into a plan of which atlas tiles are drawn and
 * which slot each light reads. Lights come without identity, so slots from the last frame are
 * first matched to them; then the most important lights are chosen, their tile sizes are made to
 * fit the atlas, and slots and tiles are handed out. What remains to be drawn is spread over
 * frames by a budget, and a shadow is shown once all its faces are drawn. The steps share the
 * slots and the candidate list, and each relies on what the one before left there, so their order
 * matters.
 */
#include "Renderer/ShadowAtlas.h"

#include "Renderer/Culling.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace Engine::RendererDetail {

namespace {

constexpr std::uint32_t kNoSlot = ShadowAtlasPlan::kNoSlot;
// Fading subtracts fractions, which needn't end at exactly zero, so anything this faint counts as
// gone.
constexpr float kInvisible = 0.0001f;

// For powers of two, as the callers pass: 64 gives 6. Zero has no logarithm and would wrap around.
std::uint32_t Log2(std::uint32_t value) {
    return static_cast<std::uint32_t>(std::bit_width(value)) - 1;
}

// Rounds up: 100 becomes 128, 0 and 1 become 1. Above 2^31 the next power doesn't fit 32 bits, and
// std::bit_ceil would be undefined there.
std::uint32_t PowerOfTwoFrom(std::uint32_t value) {
    return value < 2 ? 1 : value > 1u << 31 ? 1u << 31 : std::bit_ceil(value);
}

// One bit per face: 6 faces give 63, a single one gives 1.
std::uint32_t AllFaces(std::uint32_t count) {
    return (1u << count) - 1;
}

} // namespace

// The tolerance grows with the drawn value but is never below 0.00001: at 1000 units a move of up
// to 0.01 goes unnoticed. Since the comparison is with what the tiles show and not with the last
// frame, a slow drift adds up until it counts. Importance, wanted size and dirty faces don't take
// part.
bool SameShadowLight(const ShadowLight& light, const ShadowLight& drawn) {
    const auto same = [](float a, float b) { return std::abs(a - b) <= std::max(std::abs(b), 1.0f) * 0.00001f; };
    const auto sameVector = [&](const DirectX::XMFLOAT3& a, const DirectX::XMFLOAT3& b) {
        return same(a.x, b.x) && same(a.y, b.y) && same(a.z, b.z);
    };
    // A light that shines everywhere looks the same however it is turned, so its direction is
    // ignored.
    return sameVector(light.Position, drawn.Position) && same(light.Range, drawn.Range) &&
           same(light.Radius, drawn.Radius) && same(light.Cone, drawn.Cone) &&
           (light.Cone <= 0 || sameVector(light.Direction, drawn.Direction));
}

// ---- Tiles -------------------------------------------------------------------------------------------------------

void ShadowTileQuadtree::Reset(std::uint32_t side, std::uint32_t smallest) {
    // The side is rounded down and the smallest tile up, so that every level halves exactly. A
    // side of 4096 with tiles from 64 has 12 - 6 + 1 = 7 levels. Tiles handed out earlier are void
    // after this.
    m_Side = std::bit_floor(std::max(side, 1u));
    m_Smallest = std::min(m_Side, PowerOfTwoFrom(smallest));
    m_Free.assign(Log2(m_Side) - Log2(m_Smallest) + 1, {});
    m_Free[0].push_back(0);
}

// Takes a free tile of the wanted level, or splits the nearest larger one. In an empty atlas of
// 4096 a request for 1024 starts at level 0, leaves three free tiles of 2048 and three of 1024,
// and returns the one at 0, 0.
ShadowTile ShadowTileQuadtree::Allocate(std::uint32_t size) {
    const std::uint32_t side = std::max(PowerOfTwoFrom(size), m_Smallest);
    if (side > m_Side) return {};
    const std::uint32_t wanted = Log2(m_Side) - Log2(side);
    std::uint32_t level = wanted;
    // Climbs to larger tiles. At level 0 the function returns before the wrapped index could be
    // used.
    while (m_Free[level].empty())
        if (level-- == 0) return {};

    // The upper left one first: that keeps the rest in large pieces.
    const auto first = std::min_element(m_Free[level].begin(), m_Free[level].end());
    // Entries hold y in the upper half, so the smallest value is the topmost tile and, within a
    // row, the leftmost.
    std::uint32_t x = *first & 0xFFFF, y = *first >> 16;
    m_Free[level].erase(first);
    // On the way down the upper left quarter is kept for the request, and the other three become
    // free one level below.
    for (; level < wanted; ++level) {
        x *= 2;
        y *= 2;
        for (const std::uint32_t corner : {(x + 1) | y << 16, x | (y + 1) << 16, (x + 1) | (y + 1) << 16})
            m_Free[level + 1].push_back(corner);
    }
    return {x * side, y * side, side};
}

// Puts the tile back and merges it upwards as long as its three siblings are free too. A tile must
// be given back just once: nothing here notices a second time.
void ShadowTileQuadtree::Release(const ShadowTile& tile) {
    if (tile.Size == 0) return;
    std::uint32_t level = Log2(m_Side) - Log2(tile.Size), x = tile.X / tile.Size, y = tile.Y / tile.Size;
    for (; level > 0; --level, x /= 2, y /= 2) {
        std::vector<std::uint32_t>& free = m_Free[level];
        // Siblings share their parent's coordinates: (2, 0), (3, 0), (2, 1) and (3, 1) all halve
        // to (1, 0).
        const auto isSibling = [&](std::uint32_t other) {
            return (other & 0xFFFF) / 2 == x / 2 && (other >> 16) / 2 == y / 2;
        };
        if (std::count_if(free.begin(), free.end(), isSibling) < 3) break;
        // The three leave this level's list, and the next round looks at the parent in their
        // place. Were they left, the same texels could be handed out twice.
        std::erase_if(free, isSibling);
    }
    m_Free[level].push_back(x | y << 16);
}

// ---- Slots -------------------------------------------------------------------------------------------------------

void ShadowAtlasPacker::Reset() {
    m_Slots.fill({});
    // Before the first Update the atlas has no size yet, and there are no tiles to set up.
    if (m_AtlasSize > 0) m_Tiles.Reset(m_AtlasSize, m_SmallestTile);
}

// All faces get a tile or none does: on failure those already taken go back, and the slot's
// TileSize of 0 marks its rectangles as void. The size is a power of two and not below the
// smallest tile, so the tiles get exactly this side.
bool ShadowAtlasPacker::AllocateTiles(Slot& slot, std::uint32_t size) {
    for (std::uint32_t face = 0; face < slot.Faces; ++face) {
        slot.Tiles[face] = m_Tiles.Allocate(size);
        if (slot.Tiles[face].Size > 0) continue;
        while (face-- > 0) m_Tiles.Release(slot.Tiles[face]);
        slot.TileSize = 0;
        return false;
    }
    slot.TileSize = size;
    return true;
}

// Drawn goes along with the tiles, as their content is lost to whoever gets them next. Calling it
// for a slot without tiles changes nothing.
void ShadowAtlasPacker::ReleaseTiles(Slot& slot) {
    if (slot.TileSize > 0)
        for (std::uint32_t face = 0; face < slot.Faces; ++face) m_Tiles.Release(slot.Tiles[face]);
    slot.TileSize = slot.Drawn = 0;
}

void ShadowAtlasPacker::ReleaseSlot(Slot& slot) {
    // The tiles must go back before the slot forgets where they are.
    ReleaseTiles(slot);
    slot = {};
}

/// The slot that nobody would miss most: its light is no longer among the chosen ones.
ShadowAtlasPacker::Slot* ShadowAtlasPacker::FindLingering() {
    Slot* faintest = nullptr;
    for (Slot& slot : m_Slots)
        if (slot.InUse && !slot.Kept && (!faintest || slot.Fade < faintest->Fade)) faintest = &slot;
    return faintest;
}

// ---- A frame -----------------------------------------------------------------------------------------------------

void ShadowAtlasPacker::Update(std::span<const ShadowLight> lights, const ShadowAtlasSettings& settings,
                               float deltaTime, ShadowAtlasPlan& plan) {
    // The atlas is rounded down to a power of two, 5000 to 4096, and the smallest tile up, 50 to
    // 64, but to no more than a quarter of the atlas.
    const std::uint32_t size = std::max(256u, std::bit_floor(std::max(settings.AtlasSize, 1u)));
    const std::uint32_t smallest = std::min(size / 4, PowerOfTwoFrom(std::max(settings.SmallestTile, 16u)));
    // Old tile positions mean nothing in another grid, so all slots start over.
    if (size != m_AtlasSize || smallest != m_SmallestTile) {
        m_AtlasSize = size;
        m_SmallestTile = smallest;
        Reset();
    }
    plan.SlotOfLight.assign(lights.size(), kNoSlot);
    plan.Draws.clear();
    plan.LightsShown = plan.FacesShown = plan.FacesKept = plan.FacesDeferred = 0;
    plan.Repacked = false;
    // The part of a fade that passes in this frame: 0.025 s of 0.25 s is 0.1. Without a fade time
    // shadows come and go in one step.
    const float fadeStep = settings.FadeTime > 0 ? std::clamp(deltaTime / settings.FadeTime, 0.0f, 1.0f) : 1;

    // MatchSlots and ChooseLights still read Kept and Fade as the last frame left them;
    // AssignSlots is the first to overwrite them.
    MatchSlots(lights);
    ChooseLights(lights, settings);
    ChooseSizes(lights, std::bit_floor(std::max(settings.LargestTile, 1u)));
    FitSizes();
    AssignSlots(lights, fadeStep);
    ResizeSlots(plan);
    ScheduleDraws(lights, settings, plan);
    Publish(lights, fadeStep, plan);
}

/// Lights have no names: one that stayed as it was keeps its slot, else the nearest of its kind takes it over.
void ShadowAtlasPacker::MatchSlots(std::span<const ShadowLight> lights) {
    m_SlotOfLight.assign(lights.size(), kNoSlot);
    const auto match = [&](std::uint32_t slot, std::uint32_t light) {
        m_Slots[slot].LightIndex = light;
        m_SlotOfLight[light] = slot;
    };
    // Exact matches go first over all slots. Otherwise a slot whose light moved could take a light
    // that another slot already shows correctly.
    for (std::uint32_t s = 0; s < kSlots; ++s) {
        Slot& slot = m_Slots[s];
        slot.LightIndex = kNoSlot;
        for (std::uint32_t i = 0; slot.InUse && slot.LightIndex == kNoSlot && i < lights.size(); ++i)
            if (m_SlotOfLight[i] == kNoSlot && lights[i].FaceCount() == slot.Faces &&
                SameShadowLight(lights[i], slot.Light))
                match(s, i);
    }
    for (std::uint32_t s = 0; s < kSlots; ++s) {
        const Slot& slot = m_Slots[s];
        if (!slot.InUse || slot.LightIndex != kNoSlot) continue;
        // A light may have moved by a quarter of its range, though at least by one unit: with a
        // range of 20 that is 5, compared as 25 since distances are squared.
        const float reach = std::max(0.25f * slot.Light.Range, 1.0f);
        float nearest = reach * reach;
        std::uint32_t found = kNoSlot;
        for (std::uint32_t i = 0; i < lights.size(); ++i) {
            // The face count must agree, as the slot's tiles are laid out for it. A range of 10
            // accepts lights from 8 to 12.5.
            if (m_SlotOfLight[i] != kNoSlot || lights[i].FaceCount() != slot.Faces ||
                lights[i].Range < 0.8f * slot.Light.Range || lights[i].Range > 1.25f * slot.Light.Range)
                continue;
            const float distance = SquaredDistance(lights[i].Position, slot.Light.Position);
            if (distance >= nearest) continue;
            nearest = distance;
            found = i;
        }
        if (found != kNoSlot) match(s, found);
    }
}

/// The most important lights, with a bonus for those that have a shadow already, so that two don't take turns.
void ShadowAtlasPacker::ChooseLights(std::span<const ShadowLight> lights, const ShadowAtlasSettings& settings) {
    m_Candidates.clear();
    for (std::uint32_t i = 0; i < lights.size(); ++i) {
        // Written this way round, the test drops NaN as well, which would break the order that
        // sorting relies on.
        if (!(lights[i].Importance > 0)) continue;
        const std::uint32_t slot = m_SlotOfLight[i];
        // A shown light of importance 1 counts as 1.25, so a newcomer of 1.2 doesn't push it out.
        const bool shown = slot != kNoSlot && m_Slots[slot].Kept && m_Slots[slot].Fade > 0;
        m_Candidates.push_back({i, lights[i].Importance * (shown ? 1.25f : 1), lights[i].FaceCount(), 0, slot});
    }
    std::stable_sort(m_Candidates.begin(), m_Candidates.end(),
                     [](const Candidate& a, const Candidate& b) { return a.Priority > b.Priority; });
    // There are twice as many slots as lights that can be chosen, which leaves some for shadows
    // that are fading out.
    const std::size_t most = std::min(settings.Lights, kMostLights);
    if (m_Candidates.size() > most) m_Candidates.resize(most);
}

void ShadowAtlasPacker::ChooseSizes(std::span<const ShadowLight> lights, std::uint32_t largest) {
    // Both bounds are powers of two. With an atlas of 4096 and a largest tile of 1024, a single
    // face may take 1024, while each of a cube's six gets at most 512.
    const std::uint32_t most = std::min(m_AtlasSize / 2, std::max(largest, m_SmallestTile));
    for (Candidate& candidate : m_Candidates) {
        const std::uint32_t limit = candidate.Faces == 1 ? most : std::max(most / 2, m_SmallestTile);
        const float wanted = std::clamp(lights[candidate.Light].WantedSize, static_cast<float>(m_SmallestTile),
                                        static_cast<float>(limit));
        const float level = std::log2(wanted);
        // Rounds on the logarithmic scale: 180 gives 2^7.49 and so 128, 200 gives 2^7.64 and so
        // 256.
        candidate.Size = std::clamp(1u << std::lround(level), m_SmallestTile, limit);
        // Tiles don't change for a step back and forth.
        const std::uint32_t now = candidate.Slot == kNoSlot ? 0 : m_Slots[candidate.Slot].TileSize;
        // A slot keeps its size within three quarters of a level: tiles of 256 stay while about
        // 153 to 430 texels are wanted. Fresh rounding would already switch near 181 and 362.
        if (now >= m_SmallestTile && now <= limit && std::abs(level - std::log2(static_cast<float>(now))) < 0.75f)
            candidate.Size = now;
    }
}

/// Halves the largest tiles, those of the least important lights first, until all fit.
void ShadowAtlasPacker::FitSizes() {
    // Counted in 64 bits, since squares of large sizes overflow 32. In an atlas of 4096, eleven
    // cube lights at 512 need 17301504 of 16777216 texels; halving the last one's tiles brings
    // that to 16121856. Comparing areas is enough because squares with power-of-two sides, placed
    // largest first, leave no gaps.
    const std::uint64_t room = std::uint64_t{m_AtlasSize} * m_AtlasSize;
    const auto area = [](const Candidate& c) { return std::uint64_t{c.Size} * c.Size * c.Faces; };
    std::uint64_t needed = 0;
    for (const Candidate& candidate : m_Candidates) needed += area(candidate);
    while (needed > room) {
        Candidate* largest = nullptr;
        for (Candidate& candidate : m_Candidates) // In order of priority: of equal sizes the last one gives way.
            if (candidate.Size > m_SmallestTile && (!largest || candidate.Size >= largest->Size)) largest = &candidate;
        if (largest) {
            needed -= area(*largest);
            largest->Size /= 2;
            needed += area(*largest);
        } else {
            // Everything is at the smallest size already, so the least important light goes
            // without a shadow.
            needed -= area(m_Candidates.back());
            m_Candidates.pop_back();
        }
    }
}

void ShadowAtlasPacker::AssignSlots(std::span<const ShadowLight> lights, float fadeStep) {
    for (Slot& slot : m_Slots) {
        slot.Kept = false;
        slot.Priority = 0;
    }
    // All chosen slots are marked before any fading or taking over, so that neither touches them.
    for (const Candidate& candidate : m_Candidates)
        if (candidate.Slot != kNoSlot) m_Slots[candidate.Slot].Kept = true;

    // Shadows fade out while their light is still there to show them.
    for (Slot& slot : m_Slots) {
        if (!slot.InUse) continue;
        // A slot whose light has vanished ends at once. One whose light merely wasn't chosen
        // fades, unless its faces are incomplete and it couldn't be shown anyway.
        bool ends = slot.LightIndex == kNoSlot;
        if (!ends && !slot.Kept) {
            slot.Fade -= fadeStep;
            ends = !slot.IsComplete() || slot.Fade <= kInvisible;
        }
        if (ends) ReleaseSlot(slot);
    }

    for (Candidate& candidate : m_Candidates) {
        if (candidate.Slot == kNoSlot) {
            auto free = std::find_if(m_Slots.begin(), m_Slots.end(), [](const Slot& slot) { return !slot.InUse; });
            Slot* slot = free != m_Slots.end() ? &*free : FindLingering();
            // Nothing is free or lingering: the candidate keeps no slot and is removed below.
            if (!slot) continue;
            ReleaseSlot(*slot);
            slot->InUse = true;
            slot->Light = lights[candidate.Light];
            slot->Light.DirtyFaces = 0;
            slot->Faces = candidate.Faces;
            slot->LightIndex = candidate.Light;
            candidate.Slot = static_cast<std::uint32_t>(slot - m_Slots.data());
        }
        m_Slots[candidate.Slot].Kept = true;
        m_Slots[candidate.Slot].Priority = candidate.Priority;
    }
    std::erase_if(m_Candidates, [](const Candidate& candidate) { return candidate.Slot == kNoSlot; });
    // Large tiles are placed first, while large pieces are still whole. Repack depends on this
    // order too.
    std::stable_sort(m_Candidates.begin(), m_Candidates.end(),
                     [](const Candidate& a, const Candidate& b) { return a.Size > b.Size; });
}

void ShadowAtlasPacker::ResizeSlots(ShadowAtlasPlan& plan) {
    for (const Candidate& candidate : m_Candidates) {
        Slot& slot = m_Slots[candidate.Slot];
        if (slot.TileSize == candidate.Size) continue;
        // What was seen must be seen in this frame as well, from its new place.
        slot.RedrawAtOnce |= slot.IsVisible();
        ReleaseTiles(slot);
        // Each failure gives up one fading shadow, so the loop ends, at the latest in Repack.
        while (!AllocateTiles(slot, candidate.Size)) {
            Slot* const lingering = FindLingering();
            if (!lingering) return Repack(plan);
            ReleaseSlot(*lingering);
        }
    }
}

/// The free tiles are too scattered: every light's move together.
void ShadowAtlasPacker::Repack(ShadowAtlasPlan& plan) {
    plan.Repacked = true;
    for (Slot& slot : m_Slots) {
        if (!slot.InUse) continue;
        slot.RedrawAtOnce |= slot.IsVisible();
        // The tiles aren't released one by one, since the whole tree is reset below.
        slot.TileSize = slot.Drawn = 0;
        if (!slot.Kept) slot = {};
    }
    m_Tiles.Reset(m_AtlasSize, m_SmallestTile);
    // FitSizes made the areas fit and the candidates are sorted by size, so an empty atlas takes
    // them in without gaps.
    for (const Candidate& candidate : m_Candidates)
        if (!AllocateTiles(m_Slots[candidate.Slot], candidate.Size)) ReleaseSlot(m_Slots[candidate.Slot]);
}

void ShadowAtlasPacker::ScheduleDraws(std::span<const ShadowLight> lights, const ShadowAtlasSettings& settings,
                                      ShadowAtlasPlan& plan) {
    struct Request {
        std::uint32_t Slot, Faces;
        bool Changed;
        int Category;
        float Key;
    };
    std::vector<Request> requests;
    for (std::uint32_t i = 0; i < kSlots; ++i) {
        const Slot& slot = m_Slots[i];
        if (!slot.InUse || slot.TileSize == 0) continue;
        // The index is valid: AssignSlots has released the slots that no longer have a light.
        const ShadowLight& light = lights[slot.LightIndex];
        const bool changed = !SameShadowLight(light, slot.Light);
        const std::uint32_t all = AllFaces(slot.Faces);
        // Missing faces, those dirty now and those left dirty by a postponed drawing. With faces 0
        // to 2 drawn and face 0 dirty, that is 56 | 1 = 57: faces 0, 3, 4 and 5.
        const std::uint32_t faces =
            !settings.Cache || changed ? all : (~slot.Drawn | light.DirtyFaces | slot.Light.DirtyFaces) & all;
        if (faces == 0) continue;
        // First what was visible and lost its tiles, then chosen lights with missing faces, then
        // updates of complete ones, and fading shadows last.
        const int category = slot.RedrawAtOnce ? 0 : !slot.Kept ? 3 : slot.IsComplete() ? 2 : 1;
        // Waiting raises the key, so that faint lights get their turn: priority 1 after four
        // frames of waiting reaches 5 and passes a fresh 4.
        requests.push_back({i, faces, changed, category, static_cast<float>(slot.Waited + 1) * slot.Priority});
    }
    std::stable_sort(requests.begin(), requests.end(), [](const Request& a, const Request& b) {
        return a.Category != b.Category ? a.Category < b.Category : a.Key > b.Key;
    });

    std::uint32_t remaining = std::max(settings.Updates, 1u);
    bool drewCounted = false;
    for (const Request& request : requests) {
        Slot& slot = m_Slots[request.Slot];
        const auto count = static_cast<std::uint32_t>(std::popcount(request.Faces));
        if (request.Category != 0) {
            // The first request that counts is drawn even if it exceeds the budget; otherwise six
            // faces would wait forever under a budget of 4. Later ones that don't fit are passed
            // over, and smaller ones behind them may still go.
            if (count > remaining && drewCounted) {
                plan.FacesDeferred += count;
                ++slot.Waited;
                slot.Light.DirtyFaces |= request.Faces; // What moved there may stand still by then.
                continue;
            }
            remaining -= std::min(count, remaining);
            drewCounted = true;
        }
        if (request.Changed) slot.Drawn = 0;
        // From here on the slot remembers the light as drawn, which is what the next frames
        // compare with. A postponed slot keeps the old one and so still counts as changed.
        slot.Light = lights[slot.LightIndex];
        slot.Light.DirtyFaces = 0;
        slot.Drawn |= request.Faces;
        slot.Waited = 0;
        slot.RedrawAtOnce = false;
        for (std::uint32_t face = 0; face < slot.Faces; ++face)
            if (request.Faces & 1u << face) plan.Draws.emplace_back(request.Slot, face);
    }
}

/// Shadows come in gently, but a flash is over by then: it brings its own with it.
void ShadowAtlasPacker::Publish(std::span<const ShadowLight> lights, float fadeStep, ShadowAtlasPlan& plan) {
    for (std::uint32_t i = 0; i < kSlots; ++i) {
        Slot& slot = m_Slots[i];
        // A shadow with missing faces stays hidden, and its fade doesn't start until the last one
        // is drawn.
        if (!slot.InUse || !slot.IsComplete()) continue;
        if (slot.Kept) slot.Fade = lights[slot.LightIndex].IsNew ? 1 : std::min(1.0f, slot.Fade + fadeStep);
        if (slot.Fade <= kInvisible) continue;
        plan.SlotOfLight[slot.LightIndex] = i;
        ++plan.LightsShown;
        plan.FacesShown += slot.Faces;
    }
    // Shown faces less those drawn in this frame. Draws for slots that aren't shown were never
    // counted, so they aren't subtracted.
    plan.FacesKept = plan.FacesShown;
    for (const auto& [slot, face] : plan.Draws)
        if (m_Slots[slot].IsComplete() && m_Slots[slot].Fade > kInvisible) --plan.FacesKept;
}

} // namespace Engine::RendererDetail
