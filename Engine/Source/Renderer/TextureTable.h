#pragma once

#include "RHI/Direct3D.h"
#include "Renderer/TextureMips.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace Engine {

/// A texture on the GPU, and for a streamed one what it is made from. Without a resource its place is free.
struct TextureEntry {
    ComPtr<ID3D12Resource> Resource;
    std::uint32_t Slot = 0;       ///< Its place in the bindless table.
    std::uint32_t FirstLevel = 0; ///< The largest level that is there.
    std::uint64_t Bytes = 0;
    std::string Name;

    std::optional<TextureData> Data; ///< Of streamed textures.
    RendererDetail::TextureMipPlan Plan;
    bool Pending = false;          ///< Waits for the frame's uploads.
    std::uint32_t UsedFrame = 0;   ///< The frame that the two values below are of.
    std::uint32_t WantedLevel = 0; ///< The finest that a view needs.
    float Coverage = 0;            ///< The largest share of the picture's height.
};

/// New levels on their way into a texture, and old ones that its successor takes over.
struct TextureUpload {
    std::uint32_t Texture = 0;
    ComPtr<ID3D12Resource> Staging;
    std::vector<D3D12_PLACED_SUBRESOURCE_FOOTPRINT> Levels;
    ComPtr<ID3D12Resource> Previous;
    std::uint32_t CarriedLevels = 0, FirstCarried = 0;
};

struct TextureTable {
    std::vector<TextureEntry> Entries; ///< By texture index.
    std::vector<std::uint32_t> Free;
    std::vector<std::uint32_t> Streamed;
    std::vector<TextureUpload> Uploads;
    bool UploadedLastFrame = false; ///< Also what streaming asked for.
    std::uint64_t Bytes = 0;
    std::uint64_t Loads = 0, Evictions = 0;

    /// The place in the bindless table, -1 for no texture.
    std::int32_t SlotOf(std::uint32_t texture) const {
        return texture < Entries.size() && Entries[texture].Resource ? static_cast<std::int32_t>(Entries[texture].Slot)
                                                                     : -1;
    }
};

/// How much video memory there is for textures.
struct VramBudget {
    static constexpr float kReserve = 0.1f;
    static constexpr std::uint64_t kMinimumReserve = 128ull << 20;
    static constexpr std::uint64_t kUploadPerFrame = 32ull << 20;

    std::uint64_t Given = 0;     ///< By the system.
    std::uint64_t Effective = 0; ///< With the simulated limit.
    std::uint64_t Aim = 0;
    std::uint64_t Usage = 0;
    std::optional<std::uint64_t> Textures; ///< Nothing when the adapter doesn't say.
    double NextUpdate = -1;
    double NextScaleChange = -1;
    double OverSince = -1;
    bool OverReported = false;
    float RenderScaleCap = 1;
};

} // namespace Engine
