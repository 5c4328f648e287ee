#pragma once

#include "Combat/HitMarkers.h"
#include "Combat/PlayerLoadout.h"
#include "Combat/PlayerTriggers.h"
#include "Combat/ShieldCharge.h"
#include "Player/PlayerClaw.h"
#include "Player/PlayerControls.h"
#include "Player/PlayerMech.h"
#include "Player/PlayerTargeting.h"
#include "World/Fighter.h"
#include "World/WeatherSounds.h"

#include "Platform/Math/Storage.h"

#include <optional>
#include <string>
#include <vector>

/// The player in his mech. His hands, his machine, what he knows of the others and his claw are classes of their own;
/// here they act together:
///
///     player.Enter(battlefield);
///     player.StepReactor(step, battlefield);
///     player.Move(step, battlefield, drive); // ... everybody else moves ...
///     player.Fight(step, battlefield, camera);
class Player : public HitTaker {
public:
    Player(const GameOptions& options, GameSettings& settings);

    // ---- Which mech, driven how ----

    /// Takes another mech class; its weapons and claw come with it.
    void SetMechClass(int index, Battlefield& battlefield);
    /// The mech switch keys.
    void SwitchMech(const Engine::InputSystem& input, Battlefield& battlefield);
    /// Without an input system of the caller's, the game's own takes the profile's keys. False when the profile can't
    /// be used.
    bool SwitchControlProfile(int index, Engine::InputSystem& input, bool ownInput, Battlefield& battlefield);
    /// Takes the weapons as the hangar has set them up.
    void Refit(Battlefield& battlefield);
    /// Whole, cold and loaded.
    void Rearm(Battlefield& battlefield);
    /// Takes the options that are about weapons.
    void ApplyOptions(const Engine::InputSystem& input);
    /// Armour, reactor and shields as new; under the Kyrell rules the magazines too.
    void Repair();

    // ---- Steps, in this order ----

    void Enter(Battlefield& battlefield);
    void StepReactor(const GameStep& step, const Battlefield& battlefield);
    /// What the control model asked for beside the drive.
    void ApplyControlRequests(Feedback& out);
    void Move(const GameStep& step, Battlefield& battlefield, const MechInput& drive);
    /// Weapons and claw. The camera's place decides what the sight rests on.
    void Fight(const GameStep& step, Battlefield& battlefield, const DirectX::XMFLOAT3& camera);
    void MakeSounds(const GameStep& step, const Battlefield& battlefield, bool inCockpit);
    /// Ends every sound that goes on: he isn't in his mech.
    void StopSounds();
    /// After the step: picks targets, and the mech's eye follows.
    void LookAround(const GameStep& step, const Battlefield& battlefield);
    /// What broke under the mech's feet is heard, and felt in the stride.
    void HearSteps(const Battlefield& battlefield);
    /// Shifts the reactor's power by the keys of its menu.
    void UpdatePowerMenu(Engine::InputSystem& input);
    /// Before another screen takes the keys.
    void ClosePowerMenu(Engine::InputSystem& input);
    /// The system picked in the open power menu, 0..2; nothing while it is shut.
    std::optional<int> PowerMenuRow() const;

    DamageResult TakeHit(int id, const IncomingHit& hit, Feedback& out) override;
    bool IsKyrell() const { return Controls.Kyrell() != nullptr; }
    /// Of what he and his wingmen do to somebody who never noticed them: more on a mission, and to dummies always.
    float SurpriseFactor(bool onDummy = false) const;

    PlayerMech Mech;
    PlayerControls Controls;
    PlayerTargeting Targeting;
    PlayerClaw Claw;
    DirectX::XMFLOAT3 AimPoint;  ///< What the sight rests on.
    HitMarkers Hits;             ///< That he took.
    WeaponTriggers DemoTriggers; ///< Held while nobody plays.
    bool OnMission = false;      ///< One runs.

private:
    void ApplyProfileMech(const ControlProfile& profile, const std::string& previousVariant, Battlefield& battlefield);
    ShotWorld MakeShotWorld(const Battlefield& battlefield, std::span<const HitTarget> targets, Feedback& out) const;
    IncomingHit MakeHit(const Hit& hit, float damage, DamageType type, const WeaponDef& weapon) const;
    WeaponTriggers ReadTriggers(const GameStep& step);
    void ReloadByHand();
    void UpdateShieldBash(const GameStep& step, Battlefield& battlefield, MechInput& drive);

    const GameOptions& m_Options;
    const GameSettings& m_Settings;
    PlayerTriggers m_Triggers;
    ScriptedFire m_ScriptedFire;
    ShieldCharge m_ShieldCharge;
    WeatherSounds m_WeatherSounds;
    PowerMenu m_PowerMenu;
    bool m_PowerMenuHeld = false;
    std::vector<Aabb> m_Obstacles;
};
