/*
 * Puts a class on the turntable: gets its mounts, lays the saved fire groups over them and hands
 * both to the preview, in that order, so that the preview starts with the player's groups.
 */
#include "Menus/HangarHall.h"

#include "Combat/HangarLoadout.h"
#include "Mech/GameLog.h"

#include <algorithm>

void HangarHall::ShowOnTurntable(int classIndex) {
    if (Info.Classes.empty()) return;
    // Shown() indexes without a check and relies on this clamp.
    ShownClass = std::clamp(classIndex, 0, static_cast<int>(Info.Classes.size()) - 1);
    const MechClass& mechClass = Shown();
    Mounts = Info.LoadoutOf ? Info.LoadoutOf(mechClass) : std::vector<WeaponMount>();
    if (State) ApplyGroups(*State, mechClass.Name, Info.LoadoutVariant, Mounts);
    // One flag for each mount, all closed; BuildMount uses one index for both vectors.
    ArmouryOpen.assign(Mounts.size(), false);
    Preview.SetMech(mechClass, Mounts);
    LogGame("Hangar: the {} on the turntable ({} mounts)", mechClass.Name, Mounts.size());
}
