#pragma once

#include "Checks/ControlFixtures.h"

#include "Controls/ChaseCamera.h"
#include "Controls/ControlProfile.h"
#include "Controls/KyrellControlModel.h"

#include <memory>
#include <optional>
#include <span>
#include <vector>

// What the checks of the Kyrell controls share: the game's profiles, and a mech that one of them drives.

inline constexpr const char* kFaithfulProfile = "KF-Faithful";
inline constexpr const char* kModernProfile = "KF-Modern";

inline bool IsWithinShare(float a, float b, float share) {
    return std::abs(a - b) <= share * std::abs(b);
}

/// The bindings, profiles and classes of the suite. The input system has the bindings of the last profile selected.
struct KyrellScene {
    explicit KyrellScene(std::span<const MechClass> classes);

    /// Makes a profile current. Gives its model when that is a Kyrell one.
    KyrellControlModel* Select(std::string_view profile);
    /// The same for a Kyrell profile, with the model handed over, so that several can drive at a time.
    std::unique_ptr<KyrellControlModel> TakeModel(std::string_view profile);
    const ControlProfile& Profile(std::string_view name) const;
    MechClass Class(std::string_view name) const { return ClassOrDesign(Classes, name); }
    float TopSpeed() const { return Mech.TopSpeed(); }

    std::span<const MechClass> Classes;
    MechClass Mech; ///< The Medium: drives wherever no other class is named.
    bool BindingsLoaded = false;
    Engine::InputSystem Input;
    ControlProfileList Profiles;
    CameraTuning Camera; ///< Of the selected profile.
    float Walk = 0;      ///< m/s on the faithful scheme.
};

/// A mech on open ground with a profile of its own, what the player does to it, and what was seen on the way.
class KyrellRig {
public:
    KyrellRig(KyrellScene& scene, std::string_view profile) : KyrellRig(scene, profile, scene.Mech) {}
    KyrellRig(KyrellScene& scene, std::string_view profile, const MechClass& mechClass);

    /// One frame.
    void Step(const PlayerInput& held = {});
    /// At least one frame.
    void Run(float seconds, const PlayerInput& held = {});
    /// Until the mech has landed once more, or so many frames have passed.
    void RunToLanding(const PlayerInput& held = {}, int frames = 900);

    KyrellAction Action() const { return Model->Action(); }
    float SightLead() const { return Wrap180(Mech.State().SightHeading - Mech.State().LegHeading); }
    float TorsoTwist() const { return Wrap180(Mech.State().TorsoHeading - Mech.State().LegHeading); }
    bool IsShutDown() const { return !Heat.IsRunning() && Mech.State().Stance == MechStance::PoweredDown; }
    float CombinedSpeed() const { return std::hypot(Mech.State().Speed, Mech.State().LateralSpeed); }

    MechController Mech;
    MechHeat Heat;
    MechHealth Health;
    ChaseCamera Camera;
    std::unique_ptr<KyrellControlModel> Model;

    // What the scenario sets.
    std::vector<Aabb> Obstacles;
    std::optional<float> ForcedHeat; ///< What the model is told instead of the reactor's heat.
    bool OverrideHeld = false;
    bool ShieldCanBash = false;
    float ShieldLeadAngle = 0;

    // What was seen.
    float Time = 0;
    float HopHeat = 0, BoostHeat = 0, Shake = 0; ///< Sums of what the model asked for.
    float HighestHeat = 0, HighestThrust = 0, HighestDetectability = 0;
    bool AskedBash = false, WasInvulnerable = false, WasAirborne = false;
    int Bursts = 0;
    int Footfalls = 0, BurnFootfalls = 0, AirFootfalls = 0;
    float SputterHeat = -1;   ///< At the first sputter.
    float WalkReachedAt = -1; ///< When the walk was reached, nearly.
    std::vector<float> Samples;

private:
    void StepReactor(const ControlRequests& requests);
    void Watch(KyrellAction before);

    ScriptedPlayer m_Player;
};

/// Whether an action has a binding; with `pad`: one for the pad.
bool HasBinding(const Engine::InputSystem& input, std::string_view action, bool pad);
inline bool HasNoBinding(const Engine::InputSystem& input, std::string_view action) {
    return !HasBinding(input, action, false);
}

/// The heat that a burn of some seconds puts on the class's bar, after as much burning as the thrusters remember.
float BurnHeat(const KyrellTuning& tuning, const MechClass& mechClass, float memory, float burn);

// In this order, each group in a file of its own.

/// Gives false when a profile is missing or has another model, which leaves nothing to drive.
bool CheckKyrellProfiles(Checker& checker, KyrellScene& scene);
void CheckFaithfulDrive(Checker& checker, KyrellScene& scene);
void CheckFaithfulHop(Checker& checker, KyrellScene& scene);
void CheckModernBody(Checker& checker, KyrellScene& scene);
void CheckBoost(Checker& checker, KyrellScene& scene);
void CheckDoublePush(Checker& checker, KyrellScene& scene);
void CheckRunBoost(Checker& checker, KyrellScene& scene);
void CheckBoostBash(Checker& checker, KyrellScene& scene);
void CheckBoostHeat(Checker& checker, KyrellScene& scene);
void CheckJumps(Checker& checker, KyrellScene& scene);
void CheckLandings(Checker& checker, KyrellScene& scene);
void CheckStickRules(Checker& checker, KyrellScene& scene);
void CheckDiagonals(Checker& checker, KyrellScene& scene);
void CheckClassicReturn(Checker& checker, KyrellScene& scene);
