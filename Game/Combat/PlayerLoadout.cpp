/*
 * Puts together the player's weapon mounts and answers questions about them. DefaultMounts makes
 * the list, ApplySavedGroups changes it in place, and ArmClaw and FindApproach only read it for
 * blades. Apart from the PowerMenu's selection, nothing here is remembered between calls.
 */
#include "Combat/PlayerLoadout.h"

#include "Combat/Targeting.h"

#include "Mech/Loadout.h"
#include "Mech/MechMath.h"

#include <algorithm>
#include <cmath>

std::vector<WeaponMount> DefaultMounts(bool withMelee) {
    std::vector<WeaponMount> mounts = DefaultLoadout();
    if (withMelee) {
        AddMount(mounts, "TestBlade", MechSection::RightArm, 3);
        AddMount(mounts, "TestShield", MechSection::LeftArm, 0);
    }
    return mounts;
}

// Groups pair with mounts by position, so a list of another length changes nothing. A shield keeps
// its group but still uses up an entry. Saved values are clamped: 0 becomes 1, 7 becomes 4.
bool ApplySavedGroups(std::span<WeaponMount> mounts, std::span<const int> groups) {
    if (groups.empty() || groups.size() != mounts.size()) return false;
    for (std::size_t i = 0; i < mounts.size(); ++i)
        if (!mounts[i].Def.Is(WeaponKind::Shield)) mounts[i].Group = std::clamp(groups[i], 1, 4);
    return true;
}

std::optional<WeaponDef> FindClawWeapon(const MechClass& mechClass, std::span<const WeaponMount> mounts) {
    if (mechClass.Name != "Bulwark") return std::nullopt;
    // Counts down to find the last match; testing before the decrement keeps the unsigned index
    // from wrapping, also for an empty list.
    for (std::size_t i = mounts.size(); i-- > 0;)
        if (mounts[i].Slot == MechSection::LeftArm && mounts[i].Def.Is(WeaponKind::Melee)) return mounts[i].Def;
    return std::nullopt;
}

void ArmClaw(ClawGrab& claw, const MechClass& mechClass, std::span<const WeaponMount> mounts) {
    if (const std::optional<WeaponDef> weapon = FindClawWeapon(mechClass, mounts))
        claw.Arm(LoadGrabDef("PowerClaw"), *weapon);
    else
        claw.Arm(std::nullopt, {});
}

std::string_view GrabRefusalText(GrabResult result) {
    switch (result) {
    case GrabResult::NoClaw:
        return "no claw";
    case GrabResult::NotReady:
        return "not ready";
    case GrabResult::NothingInReach:
        return "nothing in reach";
    case GrabResult::TooHeavy:
        return "too heavy";
    case GrabResult::Grabbed:
        break;
    }
    return "";
}

std::string_view GrabEventText(GrabEvent event) {
    switch (event) {
    case GrabEvent::Dropped:
        return "dropped";
    case GrabEvent::Thrown:
        return "thrown";
    case GrabEvent::BrokeFree:
        return "broke free";
    case GrabEvent::LetGo:
        return "let go";
    case GrabEvent::None:
        break;
    }
    return "none";
}

void PowerMenu::Move(float axis) {
    // A full axis moves 1/30 per call, so it takes 44 calls from the middle to an end.
    Selection = Limit(Selection + axis / 30, -1.45f, 1.45f);
}
int PowerMenu::System() const {
    // The limit of 1.45 rounds to 1 at most, so the result stays within 0 to 2; a selection of 0.6
    // gives 2.
    return static_cast<int>(std::lround(Selection)) + 1;
}

std::optional<DummyApproach> FindApproach(const TargetDummies& dummies, const DirectX::XMFLOAT3& player,
                                          std::span<const WeaponMount> mounts, float range) {
    if (dummies.Dummies.empty()) return std::nullopt;
    const TargetDummy& dummy = *std::ranges::min_element(dummies.Dummies, {}, [&player](const TargetDummy& d) {
        return GroundDistance(d.Controller.State().Position, player);
    });
    // Written this way, the test also catches negative ranges and NaN.
    if (!(range > 0)) {
        range = 9;
        for (const WeaponMount& mount : mounts)
            if (mount.Def.Is(WeaponKind::Melee)) range = std::min(range, mount.Def.Reach);
    }
    const MechState& mech = dummy.Controller.State();
    const GroundVector ahead = ForwardOf(mech.TorsoHeading) * range;
    // Turned to face the dummy: a torso heading of 30 gives 210, which wraps to -150.
    return DummyApproach{{mech.Position.x + ahead.X, 0, mech.Position.z + ahead.Z}, Wrap180(mech.TorsoHeading + 180)};
}
