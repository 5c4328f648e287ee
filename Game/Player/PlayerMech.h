#pragma once

#include "Bodies/ThrusterFlame.h"
#include "Combat/WeaponSystem.h"
#include "Mech/ClassCockpit.h"
#include "Mech/EyeTracker.h"
#include "Mech/Hit.h"
#include "Mech/MechController.h"
#include "Mech/MechHealth.h"
#include "Mech/MechHeat.h"
#include "Mech/MechPower.h"
#include "World/GameStep.h"
#include "World/MechSoundDirector.h"

#include <array>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {
struct SceneView;
}
class Battlefield;
class GameWorld;
struct GameOptions;
struct GameSettings;

/// The machine that the player sits in: its class and loadout, its legs, reactor and weapons, its eye and its sounds.
class PlayerMech {
public:
    PlayerMech(const GameOptions& options, const GameSettings& settings) : m_Options(options), m_Settings(settings) {}

    // ---- Class and loadout ----

    /// Reads the classes and takes the one that the command line or the hangar names.
    void LoadClasses();
    /// -1 when there is no such class.
    int FindClass(std::string_view name) const;
    const MechClass& Class() const { return Roster[static_cast<std::size_t>(ClassIndex)]; }
    /// Takes another class where the mech stands. True when its loadout changed.
    bool SetClass(int index);
    /// Whether the class has weapons of its own under the control profile's variant.
    bool HasLoadout(const MechClass& mechClass) const;
    /// A class's weapons, or the standard ones.
    std::vector<WeaponMount> LoadoutMounts(std::string_view className, std::string_view variant) const;
    /// The player's own: with the fire groups that the hangar saved.
    std::vector<WeaponMount> Mounts() const;
    void LoadWeapons();
    bool HasWeapons() const { return m_WeaponsReady; }

    // ---- Places ----

    void PlaceAtSpawn(GameWorld& world);
    void PlaceAt(const DirectX::XMFLOAT3& position, float heading);
    /// Armour, structure, reactor, power and cameras as new.
    void Repair();

    // ---- Steps ----

    /// Coolant, power split, heat and restart: what the mech can do in this step.
    void StepReactor(const GameStep& step);
    void FlushCoolant(Feedback& out);
    void StepOnGround(const Battlefield& battlefield);
    void NoteStumbles(Feedback& out);
    bool IsCameraLost(const CockpitCamera& camera) const { return CameraStates && CameraStates->IsLost(camera); }
    void TrackTarget(float dt, const std::optional<DirectX::XMFLOAT3>& target);
    void AppendDraws(Engine::SceneView& view, bool visible, float clawClose) const;

    std::vector<MechClass> Roster;
    int ClassIndex = 1;
    bool ClassChosen = false;   ///< By hand: control profiles don't change it any more.
    std::string LoadoutVariant; ///< Of the control profile.

    MechController Controller;
    MechHealth Health;
    MechHeat Heat;
    MechPower Power;
    WeaponSystem Weapons;
    std::array<SectionBox, 9> Boxes{};
    CameraReport Cameras;                       ///< Told by whoever sits behind them, as are the next two.
    const CameraHealth* CameraStates = nullptr; ///< Null: they all work.
    CameraSight Sight{.Sight = true, .Lock = true, .Lead = true, .Lens = true};
    std::optional<DirectX::XMFLOAT4> Paint; ///< From the hangar; nothing: the class's own.
    EyeTracker Eye;
    ThrusterFlame Flame;
    MechSoundDirector Sounds{"you", true};
    int Placements = 0; ///< How often it was put somewhere else or made whole, where the view starts anew.

private:
    void StepPower(float dt);
    void StepHeat(const GameStep& step);
    void GoOut();

    const GameOptions& m_Options;
    const GameSettings& m_Settings;
    std::vector<WeaponMount> m_DefaultMounts;
    bool m_WeaponsReady = false;
    int m_StumblesSeen = 0;
    int m_SurfaceSeen = 0;
};
