#pragma once

#include "Controls/GameSettings.h"
#include "Menus/HangarData.h"
#include "Menus/HangarPreviewMech.h"
#include "Menus/HangarViewer.h"

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace Engine {
class InputDevices;
}

/// What the hangar shows, handed in anew each frame.
struct HangarInfo {
    std::span<const MechClass> Classes;
    int CurrentClass = 0; ///< That the player drives.
    std::function<std::vector<WeaponMount>(const MechClass&)> LoadoutOf;
    std::string LoadoutVariant; ///< Of the current control profile; fire groups are saved for it.
    bool PadPrompts = false;
    const Engine::InputDevices* Devices = nullptr;
    float Aspect = 16.0f / 9;
};

/// What the player did in a frame.
struct HangarResult {
    std::optional<int> PickedClass; ///< It goes into the bay and plays the next mission.
    bool Closed = false;
    bool StateChanged = false; ///< Something that the settings keep.
};

/// The hall and what stands in it. The panel's tabs show and change it.
struct HangarHall {
    /// The class on the turntable.
    const MechClass& Shown() const { return Info.Classes[static_cast<std::size_t>(ShownClass)]; }
    void ShowOnTurntable(int classIndex);

    HangarInfo Info;
    HangarState* State = nullptr; ///< The player's choices, during a call.
    HangarResult Result;

    HangarData Data;
    HangarPreviewMech Preview;
    HangarViewer Viewer;
    int ShownClass = 0;
    int BayClass = -1;               ///< That the game plays.
    std::vector<WeaponMount> Mounts; ///< Of the class on the turntable.
    std::vector<bool> ArmouryOpen;   ///< By mount.
    std::string PaintId;             ///< Shown on the turntable.

    std::string Status; ///< A line on the panel.
    bool Dirty = true;  ///< The tab has to be built again.
};
