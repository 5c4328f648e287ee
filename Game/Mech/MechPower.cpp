/*
 * Keeps one mech's six pips of power and turns the split in force into factors. A request only
 * fills Requested and starts the timer; Update runs the timer down and then copies Requested to
 * Split, which alone feeds Factors. Update passes speed, turn and cooling on, but not damage or
 * shot heat.
 */
#include "Mech/MechPower.h"

#include "Mech/MechController.h"
#include "Mech/MechHeat.h"

#include <algorithm>
#include <numeric>

namespace {

constexpr int kMaxPips = 4;
constexpr int kAllPips = 6;

} // namespace

bool IsValidPowerSplit(const PowerSplit& split) {
    // Both tests are needed: {5, 1, 0} sums to six but breaks the range, {2, 2, 1} the reverse.
    return std::ranges::all_of(split, [](int pips) { return pips >= 0 && pips <= kMaxPips; }) &&
           std::accumulate(split.begin(), split.end(), 0) == kAllPips;
}

PowerEffect PowerFactors(const PowerSplit& split, const MechClass& mechClass) {
    // Two pips are neutral.
    const auto up = [&split](int system) { return static_cast<float>(std::max(0, split[system] - 2)); };
    const auto down = [&split](int system) { return static_cast<float>(std::max(0, 2 - split[system])); };
    using namespace PowerSystem;
    PowerEffect effect;
    effect.Damage =
        std::max(0.0f, 1.0f + up(Weapons) * mechClass.PowerDamageUp - down(Weapons) * mechClass.PowerDamageDown);
    effect.ShotHeat = std::max(0.0f, 1.0f + up(Weapons) * mechClass.PowerShotHeatUp);
    effect.Speed = std::max(0.05f, 1.0f + up(Legs) * mechClass.PowerSpeedUp - down(Legs) * mechClass.PowerSpeedDown);
    effect.Turn = std::max(0.0f, 1.0f + up(Legs) * mechClass.PowerTurnUp);
    // Added as a rate, so it may be negative: {4, 2, 0} gives minus twice PowerCoolingDown.
    effect.Cooling = up(Systems) * mechClass.PowerCoolingUp - down(Systems) * mechClass.PowerCoolingDown;
    return effect;
}

void MechPower::Reset(const MechClass& mechClass) {
    MechPower fresh;
    fresh.Class = mechClass;
    *this = std::move(fresh);
}

bool MechPower::Request(const PowerSplit& split) {
    if (Locked || !IsValidPowerSplit(split) || split == Requested) return false;
    Requested = split;
    // A further request restarts the whole wait. Even with 0 seconds the split changes only in the
    // next unlocked Update.
    ChangeTimer = std::max(0.0f, Class.PowerChangeSeconds);
    return true;
}

bool MechPower::AddPip(int system) {
    PowerSplit split = Requested;
    const int next = (system + 1) % 3, last = (system + 2) % 3;
    // The fuller of the other two gives, next on a tie: {2, 1, 3} with system 0 becomes {3, 1, 2}.
    const int donor = split[next] < split[last] ? last : next;
    if (split[system] >= kMaxPips || split[donor] <= 0) return false;
    --split[donor];
    ++split[system];
    return Request(split);
}

bool MechPower::RemovePip(int system) {
    PowerSplit split = Requested;
    const int next = (system + 1) % 3, last = (system + 2) % 3;
    const int receiver = split[last] < split[next] ? last : next;
    if (split[system] <= 0 || split[receiver] >= kMaxPips) return false;
    ++split[receiver];
    --split[system];
    return Request(split);
}

void MechPower::SetNow(const PowerSplit& split) {
    if (!IsValidPowerSplit(split)) return;
    Split = Requested = split;
    ChangeTimer = 0;
}

void MechPower::Update(MechController& controller, MechHeat& heat, float dt) {
    // Refreshed first, so no change lands in the frame the reactor stops. While locked the timer
    // stands still and later goes on from there.
    Locked = !heat.IsRunning() || controller.State().Destroyed;
    if (PendingChange() && !Locked) {
        ChangeTimer -= dt;
        if (ChangeTimer <= 0) {
            Split = Requested;
            ChangeTimer = 0;
        }
    }
    const PowerEffect effect = Factors();
    controller.SetFactors(effect.Speed, effect.Turn);
    heat.DissipationBonus = effect.Cooling;
}
