/*
 * Runs the player's side of combat: choosing a target, reading the triggers, updating the weapons,
 * showing impacts and settling hits in both directions. CollectHitTargets and MakeShotWorld
 * describe what shots and shield bashes can meet; hits then reach OnHitByPlayer, through that
 * world's handler or directly from the bash. Hits on the player go through OnPlayerHit, which
 * scales and applies them and adds shake and sound. While m_Kyrell is set, target cycling and
 * manual reloads are off, and damage is scaled both ways.
 */
#include "App/TarvekApp.h"

#include "Combat/KyrellWeapons.h"
#include "Core/Log.h"
#include "Mech/Melee.h"

#include <algorithm>

// The player's shots, swings and charges, and the hits that come back.
namespace {

template <typename... Arguments>
void LogGame(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    Engine::Log(Engine::LogLevel::Info, Engine::LogCategory::Game, format, std::forward<Arguments>(arguments)...);
}

} // namespace

// ---- Targets ----

std::vector<HitTarget> TarvekApp::CollectHitTargets() {
    std::vector<HitTarget> targets = m_Dummies.Targets();
    // The targets point into m_Hitboxes, so that must stay unchanged while they are in use. A
    // dummy without a set there keeps what Targets() gave it.
    for (HitTarget& target : targets)
        if (const MechHitboxSet* hitboxes = FindMechHitboxes(m_Hitboxes, target.Id))
            target.Hitboxes = &hitboxes->Registration;
    return targets;
}

// The world refers to the caller's targets and to the app's own state. Callers keep the target
// vector in a local that lives as long as the world does.
ShotWorld TarvekApp::MakeShotWorld(std::span<const HitTarget> targets) {
    ShotWorld world;
    world.Collision = &m_World.Collision;
    world.Targets = targets;
    // The player is id 0, the same id that HitMe looks up for the player's hitboxes.
    world.OwnId = 0;
    world.OwnBoxes = m_SectionBoxes;
    world.OnHit = PlayerHitHandler();
    return world;
}

void TarvekApp::UpdateTargetCycling(float dt) {
    // Without working sensors a target can't be held, so it is dropped at once rather than left to
    // KeepTarget.
    if (m_Kyrell || !(m_Heat.Startup.SystemsUp() & MechSystem::Sensors)) return m_Target.Clear();

    const DirectX::XMFLOAT3 eye = PilotEye(m_Player);
    std::vector<TargetContact> contacts;
    for (std::size_t i = 0; i < m_Dummies.Dummies.size(); ++i) {
        const TargetDummy& dummy = m_Dummies.Dummies[i];
        // A dummy's id is its index plus kFirstId. Dead dummies stay in the list, marked as such,
        // so contacts and ids keep the same numbering.
        contacts.push_back(MakeContact(TargetDummies::kFirstId + static_cast<int>(i), dummy.Boxes, dummy.Controller,
                                       !dummy.IsAlive(), eye, &m_World.Collision));
    }

    // Next wins when both actions are pressed in the same step.
    int step = m_Input.GetAction("TargetNext").IsPressed()       ? 1
               : m_Input.GetAction("TargetPrevious").IsPressed() ? -1
                                                                 : 0;
    // A scripted lock-on run acts as if next had been pressed, once m_StepClock reaches 1 and
    // while nothing is targeted.
    if (m_Options.LockOn && IsScripted() && m_Target.Id < 0 && m_StepClock >= 1) step = 1;
    if (step != 0 && CycleTarget(m_Target, contacts, m_Player.Position, m_Player.SightHeading, step))
        LogGame("Target: dummy {}", TargetDummies::NumberOf(m_Target.Id));
    // Runs whether or not a step was asked for, after the cycling, so a newly chosen target is
    // checked against the same contacts.
    KeepTarget(m_Target, contacts, m_Player.Position, dt);
}

// ---- Shots ----

void TarvekApp::UpdatePlayerWeapons(float dt) {
    WeaponTriggers triggers = ReadTriggers(dt);
    // Asked after ReadTriggers, which has passed this step's keys to m_Triggers.
    const bool throwPressed = m_Triggers.ThrowPressed();

    const std::vector<HitTarget> targets = CollectHitTargets();
    // The rules get the triggers before the weapons do. Once m_Kyrell is gone, rules still marked
    // as on are switched off here, also before the weapons update.
    if (m_Kyrell)
        ApplyKyrellRules(dt, triggers);
    else if (m_KyrellRules)
        KyrellRulesOff();
    if (!m_Kyrell && m_Input.GetAction("ManualReload").IsPressed()) ReloadByHand();

    const ShotWorld world = MakeShotWorld(targets);
    const Engine::Camera& camera = IsPlaying() ? m_Camera : m_BootCamera;
    // The aim is found from the camera in use, the same one RenderScene shows, and must be known
    // before the weapons update.
    m_AimPoint = FindAimPoint(camera.Position, m_Player, world);
    m_Weapons.Update(dt, m_Player, &m_Health, triggers, m_AimPoint, world);
    UpdatePlayerClaw(dt, throwPressed, world.OnHit);
    // Reads the impacts left in m_Weapons, so it comes after the weapons update.
    PlayImpacts(dt);
    const bool sputters = m_Kyrell && m_Kyrell->IsSputtering();
    // The stronger of the two drives the flame: a boost of 0.2 with a thrust of 0.7 gives 0.7.
    m_ThrusterFlame.Emit(m_Player, std::max(m_Player.BoostAmount, m_Player.ThrustShare), sputters, dt);
    if (const std::optional<PadRumble> rumble = WeaponRumble(m_Weapons); rumble && IsPlaying())
        m_Devices.Pads.Rumble(rumble->Low, rumble->High, rumble->Seconds);
}

WeaponTriggers TarvekApp::ReadTriggers(float dt) {
    const auto held = [&](const char* action) { return m_Input.GetAction(action).IsDown(); };
    // This action is looked up as a pointer and may be missing; the group then counts as not held.
    const Engine::InputAction* group4 = m_Input.FindAction("FireGroup4");
    TriggerKeys keys;
    keys.MouseOwned = m_MouseCaptured && !m_CaptureClick;
    keys.PadUsed = m_Input.UsingPad;
    keys.Group1 = held("FireGroup1");
    keys.Group2 = held("FireGroup2");
    keys.Melee = held("FireGroup3");
    keys.Group4 = group4 && group4->IsDown();
    WeaponTriggers triggers = m_Triggers.Read(keys, m_Claw.IsHolding());

    if (m_Input.GetAction("RaiseShield").IsPressed()) ToggleShields(m_Weapons);
    // Scripted fire is applied after the real keys have been turned into triggers, so it works on
    // their result.
    if (m_Options.Shoot) m_ScriptedFire.Apply(dt, m_Weapons, triggers);
    if (m_Options.Melee && IsScripted() && m_StepClock >= 1 && !m_Requests.BashArmed) {
        HoldShields(m_Weapons, true);
        triggers.Melee = true;
    }
    // Comes last so that an armed bash cancels melee whether the keys or a script asked for it.
    if (m_Requests.BashArmed) triggers.Melee = false;
    return triggers;
}

void TarvekApp::ReloadByHand() {
    if (m_Weapons.ManualReload()) LogGame("Manual reload: the magazine's rounds discarded");
}

void TarvekApp::PlayImpacts(float dt) {
    // The effects advance before Choose is asked about this step's impacts. Choose may answer
    // None, and the impact then shows nothing.
    m_ImpactEffects.Advance(dt);
    for (const ShotImpact& impact : m_Weapons.Impacts) {
        if (impact.Melee && !impact.HitTarget) LogGame("Melee: the blade hit the level");
        switch (m_ImpactEffects.Choose(impact)) {
        case ImpactEffect::Burn:
            m_LaserBurns.Spawn(impact.Point);
            break;
        case ImpactEffect::Explosion:
            m_Explosions.Spawn(impact.Point);
            break;
        case ImpactEffect::None:
            break;
        }
    }
    // Updated after the loop, so effects spawned in this step already age by its dt.
    m_Explosions.Update(dt);
    m_LaserBurns.Update(dt);
}

// ---- Hits by the player ----

HitHandler TarvekApp::PlayerHitHandler() {
    // The handler captures the app itself, so it mustn't be kept longer than the app lives.
    return [this](const Hit& hit, float damage, DamageType type, const WeaponDef& weapon) {
        OnHitByPlayer(hit, damage, type, weapon);
    };
}

void TarvekApp::OnHitByPlayer(const Hit& hit, float damage, DamageType type, const WeaponDef& weapon) {
    // Hits on anything that isn't a dummy, the level included, end here without damage or a
    // status.
    TargetDummy* dummy = m_Dummies.Find(hit.TargetId);
    if (!dummy) return;
    // Dummies never notice who shoots at them.
    if (m_Kyrell) damage *= UndetectedDamageFactor(false, m_Kyrell->Tuning().Lock);
    const DummyHitReport report =
        HitDummy(*dummy, {.Where = hit, .Damage = damage, .Type = type, .Weapon = &weapon}, m_Player.Position, m_Range);
    if (report.Result.PilotKilled) ShowStatus("PILOT KILLED: a shot through the open hatch");
    m_StatusText = report.Status;
    m_StatusSeconds = 2;
}

// ---- Hits on the player ----

DamageResult TarvekApp::OnPlayerHit(const Hit& hit, const DirectX::XMFLOAT3& /*attacker*/, float damage,
                                    DamageType type, float fullDamage, const WeaponDef* weapon) {
    IncomingHit incoming{.Where = hit, .Damage = damage, .Type = type, .FullDamage = fullDamage, .Weapon = weapon};
    // Leaves before the damage, shake and sound, so an invulnerable player gets an empty result
    // and at most a log line.
    if (m_Requests.Invulnerable) {
        if (incoming.IsWhole()) LogGame("A hit passed through you: the vernier hop's invulnerability");
        return {};
    }
    if (m_Kyrell) {
        // The lock can raise damage but not lower it. Both values take the same factor to keep
        // their ratio: at 1.5, damage of 40 becomes 60.
        const float factor = std::max(1.0f, m_Lock.DamageFactor);
        incoming.Damage *= factor;
        incoming.FullDamage *= factor;
    }
    const DamageResult result = TakeHit(m_Player, m_Health, m_Heat, &m_Weapons, incoming);
    // Uses the damage after the lock's factor. A hit of 10 gives 0.25 and one of 40 or more gives
    // 1, before the player's setting scales it.
    m_ChaseCamera.AddHitShake(std::clamp(incoming.Damage / 40, 0.0f, 1.0f) * m_GameSettings.CameraShake);
    m_Sounds.PlayHitOnYou(type, incoming.IsWhole());
    LogPlayerHit(incoming, result);
    return result;
}

/// A test shot of the nearest dummy.
void TarvekApp::HitMe() {
    // Describes the player as a target, the way CollectHitTargets does for dummies, so the shot
    // can be cast at the real section boxes. The result takes the normal path through OnPlayerHit;
    // a miss does nothing.
    HitTarget player;
    player.Boxes = m_SectionBoxes.data();
    player.BoxCount = m_SectionBoxes.size();
    player.Heading = m_Player.TorsoHeading;
    if (const MechHitboxSet* hitboxes = FindMechHitboxes(m_Hitboxes, 0)) player.Hitboxes = &hitboxes->Registration;
    DirectX::XMFLOAT3 muzzle;
    const std::optional<Hit> hit = CastTestShot(m_Dummies, player, m_Player.Position, &m_World.Collision, &muzzle);
    if (hit) OnPlayerHit(*hit, muzzle, 40, DamageType::Ballistic, 0, nullptr);
}

void TarvekApp::ShakeCamera(float amount) {
    // A negative amount adds nothing, and the sum stops at 1: with the setting at 1, adding 0.6 to
    // 0.7 gives 1.
    m_ChaseCamera.Trauma = std::min(1.0f, m_ChaseCamera.Trauma + std::max(0.0f, amount * m_GameSettings.CameraShake));
}

// ---- The shield bash ----

void TarvekApp::UpdateShieldBash(float dt, MechInput& input) {
    const std::vector<HitTarget> targets = CollectHitTargets();
    const ShotWorld world = MakeShotWorld(targets);
    // Updated in every call, armed or not, so the charge also learns when it is no longer armed.
    // Being armed requires m_Kyrell, which the end of this method relies on after a contact.
    const std::optional<ShieldCharge::Contact> contact =
        m_ShieldCharge.Update(dt, m_Kyrell && m_Requests.BashArmed, m_Weapons, m_Player, world);
    if (!contact) return;

    // A negative id means the level was struck. Otherwise the dummy's velocity and mass are taken
    // before the hit can change them.
    if (contact->Where.TargetId < 0) {
        BashLevel(*contact, m_Weapons, m_Player);
    } else {
        BashTarget target;
        if (const TargetDummy* dummy = m_Dummies.Find(contact->Where.TargetId)) {
            target.Velocity = dummy->Controller.Velocity();
            target.Mass = dummy->Controller.Class.Mass;
        }
        const float damage = BashStrikeDamage(*contact, m_Weapons, m_Player, target);
        // Written this way round so that NaN is turned away along with zero and negative damage.
        // Such a touch leaves the boost and the dash running.
        if (!(damage > 0)) return;
        OnHitByPlayer(contact->Where, damage, DamageType::Impact, BashWeapon(m_Weapons.Mounts[contact->Shield].Def));
        // Gets the strike's own damage, without the factor that OnHitByPlayer applies to its copy.
        SettleBash(*contact, m_Weapons, m_Player, target, damage);
        if (IsPlaying()) m_Devices.Pads.Rumble(1, 0.9f, 0.3f);
    }
    // Shared by level and target strikes. The input belongs to the caller, so clearing its dash
    // distance stops the dash there too.
    m_Kyrell->EndBoostOnBash();
    input.DashDistance = 0;
    ShakeCamera(0.6f);
    m_LaserBurns.Spawn(contact->Where.Point);
    m_Sounds.PlayShieldBash(contact->Where.Point);
}
