#pragma once

#include "Platform/Math/Storage.h"

#include <array>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

namespace Engine::RendererDetail {

/// A light of the frame, as far as its shadow is concerned.
struct ShadowLight {
    DirectX::XMFLOAT3 Position;
    DirectX::XMFLOAT3 Direction; ///< Unit length, or zero.
    float Range = 0.01f;
    float Radius = 0; ///< Of the glowing body: shadows begin behind it.
    float Cone = 0;   ///< Degrees from the axis; 0 shines everywhere.
    float Importance = 0;
    float WantedSize = 0;         ///< Texels of a tile's side.
    std::uint32_t DirtyFaces = 0; ///< Bit k: something moved in face k's view.
    bool IsNew = false;           ///< It didn't shine in the last frame: nobody has seen it without its shadow.

    /// Narrow cones fit one view; the others take the six faces of a cube.
    std::uint32_t FaceCount() const { return Cone > 0 && Cone <= 60 ? 1 : 6; }
};

/// Whether a light still is what a slot's tiles show.
bool SameShadowLight(const ShadowLight& light, const ShadowLight& drawn);

struct ShadowTile {
    std::uint32_t X = 0, Y = 0, Size = 0; ///< Texels; size 0 is no tile.
    bool operator==(const ShadowTile&) const = default;
};

/// Hands out square tiles of a square atlas. Four free neighbours become one large tile again.
class ShadowTileQuadtree {
public:
    void Reset(std::uint32_t side, std::uint32_t smallest);
    /// A tile of at least this size; its size is 0 when there is no room.
    ShadowTile Allocate(std::uint32_t size);
    void Release(const ShadowTile& tile);

private:
    std::uint32_t m_Side = 0, m_Smallest = 1;
    std::vector<std::vector<std::uint32_t>> m_Free; ///< By level, the whole atlas first: x | y << 16 in its own tiles.
};

struct ShadowAtlasSettings {
    std::uint32_t AtlasSize = 4096;
    std::uint32_t Lights = 16;
    std::uint32_t Updates = 96; ///< Faces drawn a frame.
    std::uint32_t SmallestTile = 64, LargestTile = 1024;
    float FadeTime = 0.25f; ///< Seconds.
    bool Cache = true;      ///< Keep what hasn't changed.
};

/// What the packer decides for one frame.
struct ShadowAtlasPlan {
    static constexpr std::uint32_t kNoSlot = 0xFFFFFFFF;

    std::vector<std::uint32_t> SlotOfLight;                     ///< kNoSlot for a light that shows no shadow.
    std::vector<std::pair<std::uint32_t, std::uint32_t>> Draws; ///< Slot and face.
    std::uint32_t LightsShown = 0, FacesShown = 0, FacesKept = 0, FacesDeferred = 0;
    bool Repacked = false;
};

/// Decides which lights have a shadow, how large its tiles are, where they lie, and which of them are drawn this frame.
/// Tiles live on from frame to frame; a light that didn't change costs nothing.
class ShadowAtlasPacker {
public:
    static constexpr std::uint32_t kSlots = 64, kMostLights = 32;

    struct Slot {
        bool InUse = false;
        ShadowLight Light{.Direction = {0, -1, 0}, .Range = 10}; ///< As its tiles show it.
        std::uint32_t Faces = 0;
        std::uint32_t TileSize = 0;
        std::array<ShadowTile, 6> Tiles;
        std::uint32_t Drawn = 0; ///< Bit k: face k's tile shows something.
        float Fade = 0;
        bool Kept = false; ///< Among the frame's chosen lights.
        float Priority = 0;
        std::uint32_t LightIndex = ShadowAtlasPlan::kNoSlot; ///< This frame's.
        std::uint32_t Waited = 0;                            ///< Frames that its drawing was put off.
        bool RedrawAtOnce = false;

        bool IsComplete() const { return Faces > 0 && Drawn == (1u << Faces) - 1; }
        bool IsVisible() const { return Fade > 0 && IsComplete(); }
    };

    void Reset();
    void Update(std::span<const ShadowLight> lights, const ShadowAtlasSettings& settings, float deltaTime,
                ShadowAtlasPlan& plan);
    const Slot& GetSlot(std::uint32_t index) const { return m_Slots[index]; }

private:
    struct Candidate {
        std::uint32_t Light = 0;
        float Priority = 0;
        std::uint32_t Faces = 0, Size = 0;
        std::uint32_t Slot = ShadowAtlasPlan::kNoSlot;
    };

    void MatchSlots(std::span<const ShadowLight> lights);
    void ChooseLights(std::span<const ShadowLight> lights, const ShadowAtlasSettings& settings);
    void ChooseSizes(std::span<const ShadowLight> lights, std::uint32_t largest);
    void FitSizes();
    void AssignSlots(std::span<const ShadowLight> lights, float fadeStep);
    void ResizeSlots(ShadowAtlasPlan& plan);
    void Repack(ShadowAtlasPlan& plan);
    void ScheduleDraws(std::span<const ShadowLight> lights, const ShadowAtlasSettings& settings, ShadowAtlasPlan& plan);
    void Publish(std::span<const ShadowLight> lights, float fadeStep, ShadowAtlasPlan& plan);

    bool AllocateTiles(Slot& slot, std::uint32_t size);
    void ReleaseTiles(Slot& slot);
    void ReleaseSlot(Slot& slot);
    Slot* FindLingering();

    std::array<Slot, kSlots> m_Slots;
    ShadowTileQuadtree m_Tiles;
    std::uint32_t m_AtlasSize = 0, m_SmallestTile = 0;
    std::vector<std::uint32_t> m_SlotOfLight;
    std::vector<Candidate> m_Candidates;
};

} // namespace Engine::RendererDetail
