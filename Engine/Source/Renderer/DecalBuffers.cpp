/*
 * Packs the view's decals and their grid into one buffer for the frame. Upload cuts the list to
 * the limit, bins it with BinDecals, grows the buffer if the entries don't fit, and then copies
 * three blocks: records, buckets and entries. The records keep the order of the view, because the
 * grid's entries are indices into them.
 */
#include "Renderer/DecalBuffers.h"

#include "Core/Log.h"
#include "Core/Profile.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace Engine {

using namespace DirectX;

namespace {

constexpr std::uint32_t kMaxDecals = 1024;
// The blocks start at fixed places: 1024 records of 96 bytes end at 98304, and 16384 buckets of 8
// bytes end at 229376. The entries come last since only their number varies.
constexpr std::uint32_t kCellsOffset = kMaxDecals * 96;
constexpr std::uint32_t kEntriesOffset = kCellsOffset + DecalGrid::kBuckets * sizeof(DecalGrid::Bucket);
static_assert(kCellsOffset == 98304 && kEntriesOffset == 229376);

struct DecalRecord {
    std::array<XMFLOAT4, 3> Projection;
    XMFLOAT4 Color;
    std::int32_t Texture, NormalTexture;
    float Emission, Roughness;
    float NormalStrength, CosStart, CosEnd, Unused;
};
static_assert(sizeof(DecalRecord) == 96);

} // namespace

std::uint32_t DecalBuffers::Upload(const SceneView& view, FrameContext& frame) {
    TraceScope scope("Decals upload");
    const auto count = static_cast<std::uint32_t>(view.Decals.size());
    const std::uint32_t drawn = std::min(count, kMaxDecals);
    const double now = SecondsSinceStart();
    // Both warnings share one timer, so at most one is logged in ten seconds, and the first can
    // hold back the second in the same call.
    const auto mayWarn = [&] { return now - m_LastWarning >= 10; };
    if (count > kMaxDecals && mayWarn()) {
        m_LastWarning = now;
        Log(LogLevel::Warn, LogCategory::Renderer,
            "{} decals in the view, {} drawn: the last {} are dropped (limit {})", count, drawn, count - drawn,
            kMaxDecals);
    }
    // The buffer isn't touched here and keeps its old contents, so readers must go by the returned
    // count.
    if (drawn == 0) return 0;

    const std::span<const Decal> decals(view.Decals.data(), drawn);
    BinDecals(decals, m_Grid);
    if (m_Grid.Dropped && mayWarn()) {
        m_LastWarning = now;
        Log(LogLevel::Warn, LogCategory::Renderer,
            "Decal grid full: {} cell entries dropped (limit {}); some decals are missing in places", m_Grid.Dropped,
            DecalGrid::kMaxEntries);
    }

    const std::size_t entries = m_Grid.Entries.size();
    // Leaves a quarter to spare so that slow growth doesn't reallocate each frame: 1000 entries
    // get room for 16384, 20000 for 25000, and 60000 for the full 65536.
    const std::size_t capacity =
        std::max(entries, std::clamp<std::size_t>(entries * 5 / 4, 16384, DecalGrid::kMaxEntries));
    if (frame.Decals.Capacity() < kEntriesOffset + entries * 4 &&
        frame.Decals.Reserve(m_Context.Device(), kEntriesOffset + capacity * 4, "Decals", frame.Retire))
        m_Context.Bindless.SetBuffer(frame.DecalSlot, frame.Decals.Get(), frame.Decals.Capacity());

    std::byte* data = frame.Decals.Data();
    for (std::uint32_t i = 0; i < drawn; ++i) {
        const Decal& decal = decals[i];
        const auto cosine = [](float degrees) {
            return std::cos(XMConvertToRadians(std::clamp(degrees, 0.0f, 180.0f)));
        };
        // Cosines fall as angles grow, so the smaller angle gives the larger cosine. CosStart
        // stays above CosEnd even for a reversed pair: 60 and 30 degrees give about 0.866 and
        // 0.865, leaving a gap between the two.
        const float start = cosine(std::min(decal.StartAngle, decal.EndAngle));
        const DecalRecord record{DecalProjection(decal),
                                 decal.Color,
                                 m_Context.Textures.SlotOf(decal.Texture),
                                 m_Context.Textures.SlotOf(decal.NormalTexture),
                                 std::clamp(decal.Emission, 0.0f, 4.0f),
                                 std::clamp(decal.Roughness, 0.0f, 1.0f),
                                 std::clamp(decal.NormalStrength, 0.0f, 1.0f),
                                 start,
                                 std::min(start - 0.001f, cosine(decal.EndAngle)),
                                 0};
        std::memcpy(data + i * sizeof record, &record, sizeof record);
    }
    std::memcpy(data + kCellsOffset, m_Grid.Buckets.data(), m_Grid.Buckets.size() * sizeof(DecalGrid::Bucket));
    std::memcpy(data + kEntriesOffset, m_Grid.Entries.data(), entries * 4);
    return drawn;
}

} // namespace Engine
