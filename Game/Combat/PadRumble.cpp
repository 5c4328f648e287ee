/*
 * Turns what the weapons are doing into one pad rumble: a shot outranks a burning beam, a beam
 * outranks a swing, and without any of them there is none.
 */
#include "Combat/PadRumble.h"

#include "Combat/WeaponSystem.h"

#include <algorithm>

std::optional<PadRumble> WeaponRumble(const WeaponSystem& weapons) {
    const auto any = [&weapons](auto&& test) { return std::ranges::any_of(weapons.Mounts, test); };
    if (weapons.ShotsThisFrame > 0) return PadRumble{1, 0.8f, 0.3f};
    if (any([](const WeaponMount& mount) { return mount.BeamLeft > 0; })) return PadRumble{0.9f, 0.6f, 0.25f};
    if (any([](const WeaponMount& mount) { return mount.Phase != SwingPhase::Idle; }))
        return PadRumble{0.15f, 0.45f, 0.2f};
    return std::nullopt;
}
