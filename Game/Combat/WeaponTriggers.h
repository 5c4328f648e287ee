#pragma once

/// The triggers held in this frame: fire groups 1, 2 and 4, and the melee weapons of group 3.
struct WeaponTriggers {
    bool Group1 = false;
    bool Group2 = false;
    bool Melee = false;
    bool Group4 = false;

    bool Holds(int group) const {
        return group == 1 ? Group1 : group == 2 ? Group2 : group == 3 ? Melee : group == 4 && Group4;
    }
    bool operator==(const WeaponTriggers&) const = default;
};
