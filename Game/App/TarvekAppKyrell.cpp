/*
 * Runs the combat pass of a Kyrell control model. Lock contacts are gathered first, then go with
 * the pilot's motion and triggers into the lock, whose answer comes back as replaced triggers, a
 * lunge, a reload and a spread factor. Each pass also applies the weapon and rear armour rules
 * again, while switching the rules off rebuilds the mounts from the loadout. The contact memory
 * and m_Lock carry state from one pass to the next.
 */
#include "App/TarvekApp.h"

#include "Combat/KyrellWeapons.h"
#include "Core/Log.h"

#include <algorithm>
#include <cmath>

// What changes about the player's combat while a Kyrell control model drives.
namespace {

template <typename... Arguments>
void LogGame(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    Engine::Log(Engine::LogLevel::Info, Engine::LogCategory::Game, format, std::forward<Arguments>(arguments)...);
}

} // namespace

void TarvekApp::ApplyKyrellRules(float dt, WeaponTriggers& triggers) {
    KyrellLockTuning tuning = m_Kyrell->Tuning().Lock;
    // The player's option overrides this pass's copy of the tuning: 0 leaves the model's value, 1
    // forces the rule on, and another number such as 2 forces it off.
    if (const int only = m_GameSettings.Options.Gameplay.FireOnlyWhenLocked; only != 0)
        tuning.FireOnlyWhenLocked = only == 1 ? 1.0f : 0.0f;
    KyrellRulesOn(tuning);

    m_LockContacts = LockCandidates(dt);
    // LockCandidates has run even with the sensors down, so the contact memory still gets its
    // frame; just the resulting list is emptied.
    if (!(m_Heat.Startup.SystemsUp() & MechSystem::Sensors)) m_LockContacts.clear();

    const bool boosts = m_Kyrell->Action() == KyrellAction::Boost || m_Player.Boosting;
    KyrellLockInput input;
    input.Dt = dt;
    input.Eye = PilotEye(m_Player);
    input.Position = m_Player.Position;
    input.SightHeading = m_Player.SightHeading;
    input.SightPitch = m_Player.AimPitch;
    input.Running = m_Kyrell->IsRunning() || boosts || m_Player.ThrustShare > 0;
    input.StandingStill = std::abs(m_Player.Speed) < 0.1f && std::abs(m_Player.LateralSpeed) < 0.1f && !boosts;
    input.Contacts = m_LockContacts;
    input.Mounts = m_Weapons.Mounts;
    input.Cycle = m_Input.GetAction("TargetNext").IsPressed()       ? 1
                  : m_Input.GetAction("TargetPrevious").IsPressed() ? -1
                                                                    : 0;
    input.Triggers = triggers;
    input.ManualReload = m_Input.GetAction("ManualReload").IsPressed();

    // The id from before the update limits the log to changes of target, instead of a line for
    // each frame of a held lock.
    const int before = m_Lock.TargetId;
    UpdateKyrellLock(m_Lock, input, tuning);
    if (m_Lock.TargetId != before) {
        if (m_Lock.Locked && m_Lock.HasTarget())
            LogGame("Lock: {} at {:.0f} m ({})", m_Lock.Locked->Label, m_Lock.Distance,
                    AlertName(m_Lock.Locked->Alert));
        else
            LogGame("Lock broken");
    }
    triggers = m_Lock.Triggers;
    if (m_Lock.LungeRequested) {
        m_Kyrell->RequestLunge(m_Lock.LungeDistance, m_Lock.LungeSeconds);
        LogGame("Auto-melee: a lunge of {:.1f} m at {}", m_Lock.LungeDistance,
                m_Lock.Locked ? m_Lock.Locked->Label : std::string("the target"));
    }
    if (m_Lock.ManualReload) ReloadByHand();
    m_Weapons.SpreadScale = std::max(0.0f, m_Lock.SpreadFactor);
}

void TarvekApp::KyrellRulesOn(const KyrellLockTuning& tuning) {
    m_KyrellRules = true;
    ApplyKyrellWeaponRules(m_Weapons, tuning);
    RescaleRearArmour(tuning.RearArmorShare);
}

void TarvekApp::KyrellRulesOff() {
    m_KyrellRules = false;
    ClearKyrellWeaponRules(m_Weapons);
    // The mounts are built anew after the weapon rules are cleared, and the claw has to follow
    // because it is armed from a weapon in those mounts.
    m_Weapons.SetMounts(PlayerMounts(PlayerClass()));
    SetupPlayerClaw();
    RescaleRearArmour(std::nullopt);
    m_Lock.Reset();
    LogGame("Kyrell rules off: the loadout's own magazines, melee timing and shields, the classes' rear armor");
}

/// Nothing gives every class its own share back.
void TarvekApp::RescaleRearArmour(std::optional<float> share) {
    const auto rescale = [&](MechHealth& health, const MechClass& mechClass) {
        const float wanted = share.value_or(mechClass.RearArmorShare);
        // KyrellRulesOn comes here on each pass, so a share that already matches is left alone.
        if (health.RearShare() != wanted) health.RescaleArmour(wanted);
    };
    rescale(m_Health, PlayerClass());
    for (TargetDummy& dummy : m_Dummies.Dummies) rescale(dummy.Health, dummy.Controller.Class);
}

std::vector<LockContact> TarvekApp::LockCandidates(float dt) {
    const DirectX::XMFLOAT3 eye = PilotEye(m_Player);
    const KyrellSensorTuning& sensors = m_Kyrell->Tuning().Sensors;
    m_ContactMemory.BeginFrame(dt, static_cast<double>(m_GameClock));

    std::vector<LockContact> contacts;
    for (std::size_t i = 0; i < m_Dummies.Dummies.size(); ++i) {
        const TargetDummy& dummy = m_Dummies.Dummies[i];
        const MechController& mech = dummy.Controller;
        LockContact& contact = contacts.emplace_back();
        // Ids and labels follow the index: the dummy at index 2 gets kFirstId + 2 and the label
        // DUMMY 3. An id stays with its dummy while the order of the list holds.
        contact.Id = TargetDummies::kFirstId + static_cast<int>(i);
        contact.Label = fmt::format("DUMMY {}", i + 1);
        contact.Position = TargetPoint(dummy.Boxes, mech.Position);
        contact.Destroyed = !dummy.IsAlive();
        contact.InSight = HasClearSight(eye, contact.Position, &m_World.Collision);
        // Without cockpit cameras the pilot sees with his own eyes.
        contact.Covered = contact.Lockable = true;
        // The floor of 0.1 keeps a class with no top speed from dividing by zero.
        const ContactFacts facts{.SpeedShare = mech.Velocity().Length() / std::max(0.1f, mech.TopSpeed()),
                                 .Heat = dummy.Heat.Heat};
        m_ContactMemory.Sense(contact, facts, eye, m_Sensors, &m_World.Collision, sensors);
    }
    return contacts;
}
