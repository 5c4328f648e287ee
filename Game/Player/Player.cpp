/*
 * Ties the player's mech, controls, targeting and claw together and takes him through a game step.
 * The control model's requests come first and feed heat, shake, the shield charge and
 * invulnerability. Move lets a charge change the drive before the controller takes it, and Fight
 * then turns keys into triggers, finds the aim point and runs guns and claw. Blades, guns, claw
 * and shield bash report their hits through the handler that MakeShotWorld builds, so the
 * battlefield settles them alike. Damage to the player comes back through TakeHit.
 */
#include "Player/Player.h"

#include "Combat/KyrellWeapons.h"
#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Controls/KyrellControlModel.h"
#include "Mech/FighterIds.h"
#include "Mech/GameLog.h"
#include "Mech/MechMath.h"
#include "World/Battlefield.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr const char* kPowerMenuContext = "PowerMenu";

} // namespace

// Options and settings are held by reference, so both must outlive the player.
Player::Player(const GameOptions& options, GameSettings& settings)
    : Mech(options, settings),
      Controls(options, settings),
      Targeting(options, settings),
      Claw(options),
      m_Options(options),
      m_Settings(settings),
      m_ScriptedFire{.Countdown = 1.5f, .Groups = options.ShootTriggers} {}

// ---- Which mech, driven how ----

void Player::Refit(Battlefield& battlefield) {
    // The mounts come first: the sounds then forget what the old guns did, and Claw.Fit arms the
    // claw from the new mounts.
    Mech.Weapons.SetMounts(Mech.Mounts());
    Mech.Sounds.Forget(Mech.Weapons, Mech.Heat);
    Claw.Fit(Mech, battlefield);
}

void Player::SetMechClass(int index, Battlefield& battlefield) {
    // Claw.Fit drops whatever the claw holds, so it runs only when SetClass reports a change.
    if (Mech.SetClass(index)) Claw.Fit(Mech, battlefield);
}

void Player::SwitchMech(const Engine::InputSystem& input, Battlefield& battlefield) {
    int index = Mech.ClassIndex;
    const int count = static_cast<int>(Mech.Roster.size());
    if (input.GetAction("LightMech").IsPressed()) index = 0;
    if (input.GetAction("MediumMech").IsPressed()) index = 1;
    if (input.GetAction("HeavyMech").IsPressed()) index = 2;
    // Wraps round: with three classes, 2 leads to (2 + 1) % 3 = 0. It counts from the present
    // class and overrules the three direct keys above.
    if (input.GetAction("NextMech").IsPressed()) index = (Mech.ClassIndex + 1) % count;
    // A roster of fewer than three classes makes a direct key point past its end; such a key does
    // nothing. Choosing the present class doesn't count as a choice either.
    if (index == Mech.ClassIndex || index >= count) return;
    // From now on a control profile no longer brings its default mech: ApplyProfileMech asks for
    // this flag.
    Mech.ClassChosen = true;
    SetMechClass(index, battlefield);
}

bool Player::SwitchControlProfile(int index, Engine::InputSystem& input, bool ownInput, Battlefield& battlefield) {
    // A copy, taken before the profile overwrites the variant: ApplyProfileMech compares the two
    // to see whether the weapons must change.
    const std::string previousVariant = Mech.LoadoutVariant;
    if (!Controls.Apply(index, input, ownInput)) return false;

    const ControlProfile& profile = *Controls.Profiles.CurrentProfile();
    Mech.LoadoutVariant = profile.LoadoutVariant;
    // The mech already has the new variant here, so a class change or a refit inside works with
    // it.
    ApplyProfileMech(profile, previousVariant, battlefield);
    Controls.Profiles.Model->Apply(Mech.Controller);
    Mech.Controller.StandUp(); // the new profile may have no key for it
    if (profile.Hud != "classic" && profile.Hud != "kyrell")
        WarnGame("Control profile {}: HUD variant '{}' isn't made yet: the classic HUD", profile.Id, profile.Hud);
    // Read again at once, so that nothing the old model asked for, such as invulnerability or an
    // armed bash, outlasts the switch.
    Controls.Requests = Controls.Profiles.Model->Requests();
    // Sensors start afresh only when the Kyrell rules aren't on yet; going from one Kyrell profile
    // to another keeps their state. A density given in the options beats the profile's.
    if (const KyrellControlModel* kyrell = Controls.Kyrell(); kyrell && !Targeting.KyrellRules) {
        const KyrellSensorTuning& sensors = kyrell->Tuning().Sensors;
        Targeting.Sensors.Reset(m_Options.HalvorneDensity.value_or(sensors.HalvorneDensity), sensors);
    }
    Targeting.Lock.Reset();
    Targeting.Contacts.clear();
    // Must follow Controls.Apply: whether the guns reload by themselves depends on the reload key
    // that the new profile binds.
    ApplyOptions(input);
    return true;
}

void Player::ApplyProfileMech(const ControlProfile& profile, const std::string& previousVariant,
                              Battlefield& battlefield) {
    // A class the player has picked himself outranks the profile's. A profile without a default
    // asks for "Medium", and an unknown name leaves the class alone and goes on to the refit
    // check.
    if (!Mech.ClassChosen) {
        const std::string wanted = profile.DefaultMech.empty() ? "Medium" : profile.DefaultMech;
        const int index = Mech.FindClass(wanted);
        if (index < 0) {
            LogGame("Control profile {}: no mech class '{}' (defaultMech): the {} stays", profile.Id, wanted,
                    Mech.Class().Name);
        } else if (index != Mech.ClassIndex) {
            LogGame("Control profile {}: its default mech, the {}", profile.Id,
                    Mech.Roster[static_cast<std::size_t>(index)].Name);
            // The new class brings its weapons and claw along, so the refit below is skipped.
            return SetMechClass(index, battlefield);
        }
    }
    // The class stays but its variant differs. The check matters because a refit also makes the
    // claw drop what it holds.
    if (Mech.HasWeapons() && profile.LoadoutVariant != previousVariant && Mech.HasLoadout(Mech.Class()))
        Refit(battlefield);
}

void Player::Rearm(Battlefield& battlefield) {
    Refit(battlefield);
    Mech.Repair();
    Targeting.Selection.Clear();
    Targeting.Lock.Reset();
}

void Player::ApplyOptions(const Engine::InputSystem& input) {
    // Who can't reload by hand needs the guns to do it.
    const Engine::InputAction* reload = input.FindAction("ManualReload");
    // A missing action and one without bindings count the same: both overrule the setting.
    Mech.Weapons.AutoReload = m_Settings.Options.Gameplay.AutoReload || !reload || reload->Bindings.empty();
}

void Player::Repair() {
    for (WeaponMount& mount : Mech.Weapons.Mounts) mount.ShieldHealth = mount.Def.ShieldArmor;
    if (Targeting.KyrellRules) Mech.Weapons.RefillMagazines();
    Mech.Repair(); // last: its sounds forget what the guns did
}

// ---- Steps ----

void Player::Enter(Battlefield& battlefield) {
    // The battlefield gets the addresses of the mech's parts, so the player must not be moved or
    // destroyed while it knows this fighter. The loudness is the one requested at this moment.
    battlefield.Enter({.Id = kPlayerId,
                       .Kind = FighterKind::Player,
                       .Name = "You",
                       .Boxes = Mech.Boxes,
                       .Room = this,
                       .Mech = &Mech.Controller,
                       .Health = &Mech.Health,
                       .Heat = &Mech.Heat,
                       .Weapons = &Mech.Weapons,
                       .Cameras = &Mech.Cameras,
                       .FootstepLoudness = Controls.Requests.Detectability});
}

void Player::StepReactor(const GameStep& step, const Battlefield& battlefield) {
    // Sensors run only under a Kyrell model; with any other they stand still.
    if (const KyrellControlModel* kyrell = Controls.Kyrell()) Targeting.Sensors.Tick(step.Dt, kyrell->IsRunning());
    Mech.StepReactor(step);
    Mech.StepOnGround(battlefield);
}

void Player::ApplyControlRequests(Feedback& out) {
    const ControlRequests& requests = Controls.Requests;
    if (requests.HopHeat > 0) Mech.Heat.AddHeat(requests.HopHeat, HeatSource::Hop);
    if (requests.ThrusterHeat > 0) Mech.Heat.AddHeat(requests.ThrusterHeat, HeatSource::Boost);
    out.Shake(requests.CameraShake);
}

void Player::Move(const GameStep& step, Battlefield& battlefield, const MechInput& drive) {
    battlefield.CollectObstacles(kPlayerId, m_Obstacles);
    // A copy, because a shield bash may take the dash out of it.
    MechInput input = drive;
    // Before the controller's update, so that a bash stops the dash in this very step. It still
    // works with the section boxes from before the move.
    UpdateShieldBash(step, battlefield, input);
    Mech.Controller.Update(step.Dt, input, m_Obstacles, battlefield.World.HalfExtent);
    Mech.NoteStumbles(step.Out);
    // The shots in Fight take these boxes as the player's own, so they have to match the new pose.
    Mech.Controller.State().SectionBoxes(Mech.Boxes);
}

void Player::Fight(const GameStep& step, Battlefield& battlefield, const DirectX::XMFLOAT3& camera) {
    WeaponTriggers triggers = ReadTriggers(step);
    KyrellControlModel* const kyrell = Controls.Kyrell();
    const bool reloads = step.Input.GetAction("ManualReload").IsPressed();
    if (reloads) step.Out.Work("ManualReload");
    if (kyrell) {
        // The lock sees the triggers before the guns do. Under these rules it also decides about
        // the reload, by Lock.ManualReload, instead of the key alone.
        Targeting.UpdateLock(step, battlefield, Mech, *kyrell, triggers);
        if (Targeting.Lock.ManualReload) ReloadByHand();
    } else {
        if (Targeting.KyrellRules) {
            // The profile is no longer a Kyrell one but its rules are still on: they end here, in
            // the first fight after the switch, and the weapons are set up anew.
            Targeting.EndKyrellRules(battlefield, Mech);
            Refit(battlefield);
        }
        if (reloads) ReloadByHand();
    }

    // Needs a variable of its own: the shot world receives only a span of it, so the list must
    // live until the guns and the claw are done.
    const std::vector<HitTarget> targets = battlefield.CollectHitTargets(kPlayerId);
    const ShotWorld world = MakeShotWorld(battlefield, targets, step.Out);
    // Found before the guns update, since they fire at it.
    AimPoint = FindAimPoint(camera, Mech.Controller.State(), world);
    Mech.Weapons.Update(step.Dt, Mech.Controller, &Mech.Health, triggers, AimPoint, world);
    // Comes after ReadTriggers, which feeds m_Triggers the keys that ThrowPressed answers for. The
    // claw gets the guns' hit handler, so its hits are counted like shots.
    Claw.Update(step, Mech, battlefield, m_Triggers.ThrowPressed(), world.OnHit);
    for (const ShotImpact& impact : Mech.Weapons.Impacts)
        if (impact.Melee && !impact.HitTarget) LogGame("Melee: the blade hit the level");
    battlefield.ShowImpacts(Mech.Weapons.Impacts);
    const MechState& body = Mech.Controller.State();
    // The stronger of the two drives the flame: a boost of 0.3 with a thrust of 0.8 burns at 0.8.
    Mech.Flame.Emit(body, std::max(body.BoostAmount, body.ThrustShare), kyrell && kyrell->Moves().Thrusters.Sputtering,
                    step.Dt);
    if (const std::optional<PadRumble> rumble = WeaponRumble(Mech.Weapons)) step.Out.Rumble(*rumble);
}

void Player::MakeSounds(const GameStep& step, const Battlefield& battlefield, bool inCockpit) {
    Mech.Sounds.InCockpitView = inCockpit;
    Mech.Sounds.Update(step.Dt, Mech.Controller.State(), Mech.Weapons, &Mech.Heat, &Mech.Eye);
    if (step.Playing) m_WeatherSounds.Update(step.Dt, battlefield.Weather.Preset(), inCockpit);
    // Even the faintest step is felt: strength 0 gives 0.25 and 0.1, strength 0.5 gives 0.55 and
    // 0.2, strength 1 gives 0.85 and 0.3.
    for (const FootstepEvent& footstep : Mech.Controller.State().Footsteps)
        step.Out.Rumble({footstep.Strength * 0.6f + 0.25f, footstep.Strength * 0.2f + 0.1f, 0.14f});
}

void Player::StopSounds() {
    Mech.Sounds.StopAll();
    m_WeatherSounds.Stop();
}

void Player::LookAround(const GameStep& step, const Battlefield& battlefield) {
    const bool kyrell = IsKyrell();
    Hits.Update(step.Dt);
    Targeting.UpdateTargetCycling(step, battlefield, Mech, kyrell);
    // Looked up after the cycling, so the eye follows a choice made in this step. Without a
    // target, or with one that has no mech, it gets nothing to track.
    const Fighter* target = battlefield.Find(Targeting.Target(kyrell));
    Mech.TrackTarget(step.Dt, target && target->Mech ? std::optional(target->AimPoint()) : std::nullopt);
}

void Player::HearSteps(const Battlefield& battlefield) {
    for (const GameWorld::CrushEvent& event : battlefield.World.CrushEvents) {
        Mech.Sounds.Play(event.Crushed ? "CarCrush" : "StepOverCrunch", event.Point);
        Mech.Controller.StepOver();
    }
}

void Player::UpdatePowerMenu(Engine::InputSystem& input) {
    if (!input.GetAction("PowerMenu").IsDown()) return ClosePowerMenu(input);
    // The exchange is true on later steps of the same hold, so the context is pushed once and
    // ClosePowerMenu has one to pop.
    if (!std::exchange(m_PowerMenuHeld, true)) input.PushContext(kPowerMenuContext);

    MechPower& power = Mech.Power;
    // The row moves first; adding and removing below act on the row picked in this step.
    m_PowerMenu.Move(input.GetAction("PowerSelect").ValueX());
    if (input.GetAction("PowerAdd").IsPressed()) power.AddPip(m_PowerMenu.System());
    if (input.GetAction("PowerRemove").IsPressed()) power.RemovePip(m_PowerMenu.System());
    if (input.GetAction("PowerWeapons").IsPressed()) power.AddPip(PowerSystem::Weapons);
    if (input.GetAction("PowerLegs").IsPressed()) power.AddPip(PowerSystem::Legs);
    if (input.GetAction("PowerSystems").IsPressed()) power.AddPip(PowerSystem::Systems);
    // Each of the three presets shares out six: 2+2+2, 4+1+1 and 1+4+1.
    if (input.GetAction("PowerBalanced").IsPressed()) power.Request({2, 2, 2});
    if (input.GetAction("PowerAssault").IsPressed()) power.Request({4, 1, 1});
    if (input.GetAction("PowerRun").IsPressed()) power.Request({1, 4, 1});
}

void Player::ClosePowerMenu(Engine::InputSystem& input) {
    // Pops only what UpdatePowerMenu has pushed, so calling it with the menu shut changes nothing.
    if (std::exchange(m_PowerMenuHeld, false)) input.PopContext(kPowerMenuContext);
}

std::optional<int> Player::PowerMenuRow() const {
    // A scripted run can show the menu without the key being held.
    if (!m_PowerMenuHeld && !(m_Options.PowerMenu && m_Options.IsScripted(false))) return std::nullopt;
    return m_PowerMenu.System();
}

// ---- Shots ----

WeaponTriggers Player::ReadTriggers(const GameStep& step) {
    // While nobody plays, no keys are read: shields don't toggle and scripted fire doesn't count
    // down.
    if (!step.Playing) return DemoTriggers;
    const auto held = [&](const char* action) { return step.Input.GetAction(action).IsDown(); };
    // Looked up by FindAction because this group may be missing, which then counts as not held.
    const Engine::InputAction* group4 = step.Input.FindAction("FireGroup4");
    TriggerKeys keys;
    keys.MouseOwned = step.MouseFires;
    keys.PadUsed = step.Input.UsingPad;
    keys.Group1 = held("FireGroup1");
    keys.Group2 = held("FireGroup2");
    keys.Melee = held("FireGroup3");
    keys.Group4 = group4 && group4->IsDown();
    WeaponTriggers triggers = m_Triggers.Read(keys, Claw.Grab.IsHolding());

    if (step.Input.GetAction("RaiseShield").IsPressed()) ToggleShields(Mech.Weapons);
    if (m_Options.Shoot) m_ScriptedFire.Apply(step.Dt, Mech.Weapons, triggers);
    // An armed shield charge rules out the blade, both the scripted swing from clock 1 on and the
    // key. The last check stands after everything that could have set the trigger.
    const bool charges = Controls.Requests.BashArmed;
    if (m_Options.Melee && step.Scripted && step.Clock >= 1 && !charges) {
        HoldShields(Mech.Weapons, true);
        triggers.Melee = true;
    }
    if (charges) triggers.Melee = false;
    return triggers;
}

void Player::ReloadByHand() {
    if (Mech.Weapons.ManualReload()) LogGame("Manual reload: the magazine's rounds discarded");
}

// The hit carries only a pointer to the weapon, so the definition must live until the strike is
// settled; for a shield bash it is a local of UpdateShieldBash. The surprise factor travels beside
// the damage and isn't multiplied in here.
IncomingHit Player::MakeHit(const Hit& hit, float damage, DamageType type, const WeaponDef& weapon) const {
    IncomingHit incoming{.Where = hit, .Damage = damage, .Type = type, .Weapon = &weapon};
    incoming.Attacker = kPlayerId;
    incoming.From = Mech.Controller.State().Position;
    incoming.SurpriseFactor = SurpriseFactor(IsDummyId(hit.TargetId));
    return incoming;
}

float Player::SurpriseFactor(bool onDummy) const {
    const KyrellControlModel* kyrell = Controls.Kyrell();
    // Without a Kyrell model, or off a mission against anything but a dummy, the factor is 1 and
    // changes nothing.
    return kyrell && (OnMission || onDummy) ? UndetectedDamageFactor(false, kyrell->Tuning().Lock) : 1;
}

ShotWorld Player::MakeShotWorld(const Battlefield& battlefield, std::span<const HitTarget> targets,
                                Feedback& out) const {
    ShotWorld world;
    world.Collision = &battlefield.World.Collision;
    world.Targets = targets;
    world.OwnId = kPlayerId;
    world.OwnBoxes = Mech.Boxes;
    // Captures the battlefield and the feedback by reference, so the handler must not be kept
    // beyond the step.
    world.OnHit = [this, &battlefield, &out](const Hit& hit, float damage, DamageType type, const WeaponDef& weapon) {
        const IncomingHit incoming = MakeHit(hit, damage, type, weapon);
        const Fighter* target = battlefield.Find(hit.TargetId);
        // Asked before the strike, which may destroy the target. Hits on wrecks and wingmen are
        // still struck but not noted in Struck.
        const bool counts = target && !target->IsDestroyed() && target->Kind != FighterKind::Wingman;
        const DamageResult result = battlefield.Strike(incoming, out);
        if (counts) out.Struck.push_back({hit.TargetId, result.SectionDestroyed, !incoming.IsWhole()});
    };
    return world;
}

void Player::UpdateShieldBash(const GameStep& step, Battlefield& battlefield, MechInput& drive) {
    KyrellControlModel* const kyrell = Controls.Kyrell();
    const bool wanted = kyrell && Controls.Requests.BashArmed;
    // A charge that is still armed goes on being updated after the request ends, so that it learns
    // it is no longer wanted.
    if (!wanted && !m_ShieldCharge.IsArmed()) return;
    const std::vector<HitTarget> targets = battlefield.CollectHitTargets(kPlayerId);
    const ShotWorld world = MakeShotWorld(battlefield, targets, step.Out);
    MechController& body = Mech.Controller;
    const std::optional<ShieldCharge::Contact> contact =
        m_ShieldCharge.Update(step.Dt, wanted, Mech.Weapons, body.State(), world);
    if (!contact) return;

    // A negative target id means the level was struck: there is no fighter to damage, only the
    // mech itself to deal with.
    if (contact->Where.TargetId < 0) {
        BashLevel(*contact, Mech.Weapons, body);
    } else {
        // Keeps its defaults for a target that isn't found or has no mech. Velocity and mass are
        // read before the strike, so SettleBash works with the values from the impact.
        BashTarget target;
        if (const Fighter* fighter = battlefield.Find(contact->Where.TargetId)) {
            target.IsLightVehicle = fighter->IsLightVehicle;
            if (fighter->Mech) {
                target.Velocity = fighter->Mech->State().Velocity();
                target.Mass = fighter->Mech->State().Class.Mass;
            }
        }
        const float damage = BashStrikeDamage(*contact, Mech.Weapons, body.State(), target);
        // A touch too weak to hurt ends here: boost and dash go on, and nothing shakes or sounds.
        if (!(damage > 0)) return;
        const WeaponDef weapon = BashWeapon(Mech.Weapons.Mounts[contact->Shield].Def);
        world.OnHit(contact->Where, damage, DamageType::Impact, weapon);
        SettleBash(*contact, Mech.Weapons, body, target, damage);
        step.Out.Rumble({1, 0.9f, 0.3f});
    }
    kyrell->Moves().EndBoostOnBash();
    // Move passes this drive to the controller next, so the dash ends at the obstacle, be it level
    // or fighter.
    drive.DashDistance = 0;
    step.Out.Shake(0.6f);
    battlefield.ShowImpact(ImpactEffect::Burn, contact->Where.Point);
    Mech.Sounds.PlayShieldBash(contact->Where.Point);
}

// ---- Hits on the player ----

namespace {

/// What enemies do to the player is told, and felt in the hands, unless it is small fire.
void ReportEnemyHit(const IncomingHit& hit, const DamageResult& result, bool wasAlive, Feedback& out) {
    if (!IsEnemyId(hit.Attacker) && !IsUnitId(hit.Attacker)) return;
    // Judged by the weapon's listed damage, not by what got through. Burning never counts as
    // heavy.
    const bool heavy = hit.Weapon && !hit.Burns() && hit.Weapon->Damage >= kHeavyDamage;
    if (!heavy && !result.SectionDestroyed && !result.PilotKilled) return;
    // Before the check for a wreck: a hit on it is still felt, only not told.
    out.Rumble({0.8f, 0.8f, 0.3f});
    if (!wasAlive) return; // what strikes the wreck ended nobody
    const std::string_view weapon = hit.Weapon ? hit.Weapon->Name : std::string_view("Test shot");
    // A killed pilot takes precedence when both are true. Any text here also sends the line to
    // ShowEnd instead of the status.
    const char* end = result.PilotKilled     ? ", A SHOT THROUGH YOUR HATCH: PILOT KILLED"
                      : result.MechDestroyed ? ", YOUR MECH IS DESTROYED"
                                             : "";
    std::string line = fmt::format("{} {} hit you: {} ({}): armor -{:.0f}, structure -{:.0f}{}{}",
                                   IsUnitId(hit.Attacker) ? "A" : "Enemy", weapon, SectionName(hit.Where.Section),
                                   FacingName(hit.Where.Facing), result.ArmourTaken, result.StructureTaken,
                                   result.SectionDestroyed ? ", section destroyed" : "", end);
    if (*end)
        out.ShowEnd(std::move(line));
    else
        out.ShowStatus(std::move(line));
}

} // namespace

DamageResult Player::TakeHit(int /*id*/, const IncomingHit& hit, Feedback& out) {
    // Returns an empty result before anything else happens: no damage, jolt, sound or hit marker.
    // Partial hits aren't even logged.
    if (Controls.Requests.Invulnerable) {
        if (hit.IsWhole()) LogGame("A hit passed through you: the vernier hop's invulnerability");
        return {};
    }
    IncomingHit incoming = hit;
    if (IsKyrell()) {
        // Never below 1, so the lock can only make hits worse: a factor of 1.5 turns 20 damage
        // into 30, while 0.7 leaves 20. Both damages are scaled to keep their proportion.
        const float factor = std::max(1.0f, Targeting.Lock.DamageFactor);
        incoming.Damage *= factor;
        incoming.FullDamage *= factor;
    }
    // Asked before the damage is dealt, so that the deadly hit itself is still told.
    const bool wasAlive = !Mech.Health.IsDestroyed();
    // The leading colons pick the free function; without them the name would mean this method.
    const DamageResult result = ::TakeHit(Mech.Controller, Mech.Health, Mech.Heat, &Mech.Weapons, incoming);
    // Grows with the raised damage up to 40: 20 gives a jolt of 0.5, and 40 or more the full 1.
    out.Jolt(std::clamp(incoming.Damage / 40, 0.0f, 1.0f));
    Mech.Sounds.PlayHitOnYou(incoming.Type, incoming.IsWhole());
    LogPlayerHit(incoming, result);
    ReportEnemyHit(incoming, result, wasAlive, out);
    Hits.AddShot(incoming.Where.Facing, Mech.Controller.State().Position, hit.From);
    return result;
}
