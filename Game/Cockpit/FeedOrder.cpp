/*
 * Decides which feed cameras are drawn, how often and in what order, and turns the state of one
 * feed into the lens layers of its picture. FeedOrder asks FeedSlotOf for each camera's screen and
 * leaves out those without one; FeedLens works apart from both, on a FeedState that the caller has
 * filled.
 */
#include "Cockpit/FeedOrder.h"

#include <algorithm>

namespace {

constexpr float kUnwatchedHz = 2;

} // namespace

std::optional<FeedSlot> FeedSlotOf(const CockpitDef& cockpit, const CockpitCamera& camera) {
    if (camera.Role != CameraRole::Feed || camera.Direct) return std::nullopt;
    if (camera.Screen == "overhead") return FeedSlot::Overhead;
    if (cockpit.Kind != CockpitKind::Monitor) return std::nullopt;
    if (camera.Screen == "left") return FeedSlot::Left;
    if (camera.Screen == "right") return FeedSlot::Right;
    return std::nullopt;
}

std::vector<FeedOrderEntry> FeedOrder(const CockpitDef& cockpit, const CameraHealth* cameras,
                                      const std::array<bool, 3>& watched) {
    std::vector<FeedOrderEntry> order;
    for (std::size_t i = 0; i < cockpit.Cameras.size(); ++i) {
        const CockpitCamera& camera = cockpit.Cameras[i];
        const std::optional<FeedSlot> slot = FeedSlotOf(cockpit, camera);
        if (!slot || (cameras && cameras->IsLost(camera))) continue;
        const bool seen = watched[static_cast<std::size_t>(*slot)];
        // Watched feeds keep their rate within 1 to 60, unwatched ones within 1 to 2: there 30
        // becomes 2 and 0.5 becomes 1.
        const float rate =
            seen ? std::clamp(camera.RefreshHz, 1.0f, 60.0f) : std::min(kUnwatchedHz, std::max(1.0f, camera.RefreshHz));
        order.push_back({i, *slot, rate, seen});
    }
    // Stable, so that cameras on the same screen keep the cockpit's order.
    std::ranges::stable_sort(order, [](const FeedOrderEntry& a, const FeedOrderEntry& b) {
        return a.Watched != b.Watched ? a.Watched : a.Slot < b.Slot;
    });
    return order;
}

void FeedLens(const FeedState& state, Engine::LensLayers& layers) {
    static const LensWeather s_Design; // a feed fouls as designed, whatever the file says
    static const LensState s_Clean;
    const LensState& lens = state.Lens ? *state.Lens : s_Clean;
    lens.BuildLayers(s_Design, {.Effects = state.Effects, .CapCentre = false}, layers);
    layers.Fog *= s_Design.FogContrast;
    // The stronger source counts, not the sum: full extra static alone gives 0.6, and with a
    // StaticLevel of 0.8 the result is 0.8.
    layers.EffectA =
        std::clamp(std::max(0.6f * std::clamp(state.ExtraStatic, 0.0f, 1.0f), state.StaticLevel), 0.0f, 1.0f);
    layers.EffectSwitchA = state.Lost;
    layers.EffectB = std::clamp(state.Dazzle, 0.0f, 1.0f);
    layers.EffectSwitchB = state.Monochrome;
    layers.EffectD = lens.ClearingBlock();
    layers.EffectValue = state.Clock;
    layers.EffectWord = state.Seed;
}
