/*
 * Keeps the parts of the player's machine in step with each other: its class, weapons, reactor,
 * health, legs and sounds. The class index picks the roster entry that Class() hands out, and
 * SetClass passes it on to the parts that keep class data of their own. LoadClasses must run
 * before Class() is used, and LoadWeapons before mounts can be swapped. In each step StepReactor
 * handles coolant, then power, then heat, where a mech may die. Placements counts up whenever the
 * mech is moved, repaired or changes class.
 */
#include "Player/PlayerMech.h"

#include "Combat/HangarLoadout.h"
#include "Combat/PlayerLoadout.h"
#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Core/NameTable.h"
#include "Mech/CockpitDef.h"
#include "Mech/GameLog.h"
#include "Mech/Loadout.h"
#include "World/Battlefield.h"
#include "World/GroundSurfaces.h"
#include "World/MechDraws.h"

#include "Input/InputSystem.h"
#include "View/SceneView.h"

#include <algorithm>

// ---- Class and loadout ----

int PlayerMech::FindClass(std::string_view name) const {
    const auto found = std::ranges::find_if(
        Roster, [&](const MechClass& mechClass) { return Engine::EqualsIgnoringCase(mechClass.Name, name); });
    return found == Roster.end() ? -1 : static_cast<int>(found - Roster.begin());
}

void PlayerMech::LoadClasses() {
    Roster = LoadMechClasses();
    // The index from before may lie past the end of a short roster: with one class, 1 becomes 0.
    ClassIndex = std::min(ClassIndex, static_cast<int>(Roster.size()) - 1);
    // A class found here is taken, but it counts as chosen only if the command line really gave
    // it; otherwise the hangar's mech may still replace it.
    if (const int index = FindClass(m_Options.MechClass); index >= 0) ClassIndex = index;
    ClassChosen = m_Options.MechClassGiven;

    const std::string& hangarMech = m_Settings.Hangar.Mech;
    if (ClassChosen || hangarMech.empty()) return;
    if (const int index = FindClass(hangarMech); index >= 0) {
        ClassIndex = index;
        ClassChosen = true;
        LogGame("Hangar: the {} is in the bay (hangar.mech)", Class().Name);
    } else {
        WarnGame("Hangar: no mech class '{}' (hangar.mech): ignored", hangarMech);
    }
}

bool PlayerMech::HasLoadout(const MechClass& mechClass) const {
    return LoadoutExists(mechClass.Name) || (!LoadoutVariant.empty() && LoadoutExists(mechClass.Name, LoadoutVariant));
}

std::vector<WeaponMount> PlayerMech::LoadoutMounts(std::string_view className, std::string_view variant) const {
    std::optional<std::vector<WeaponMount>> mounts = LoadLoadout(className, variant);
    // A loadout that is missing and one that is empty both give the standard weapons. These are
    // copied, so changes to the result don't reach them.
    return mounts && !mounts->empty() ? std::move(*mounts) : m_DefaultMounts;
}

std::vector<WeaponMount> PlayerMech::Mounts() const {
    const std::string& name = Class().Name;
    std::vector<WeaponMount> mounts = LoadoutMounts(name, LoadoutVariant);
    // The saved groups go on last, over those of the loadout.
    if (ApplyGroups(m_Settings.Hangar, name, LoadoutVariant, mounts))
        LogGame("Hangar: the {}'s saved fire groups applied ({})", name, HangarGroupsKey(name, LoadoutVariant));
    return mounts;
}

bool PlayerMech::SetClass(int index) {
    if (index < 0 || index >= static_cast<int>(Roster.size()) || index == ClassIndex) return false;
    // Asked before the index changes, as both classes count: leaving one with its own weapons must
    // bring the standard ones back. Between two classes on standard weapons the mounts stay
    // untouched.
    const bool reload = HasLoadout(Class()) || HasLoadout(Roster[static_cast<std::size_t>(index)]);
    ClassIndex = index;
    const MechClass& mechClass = Class();
    Heat.SetClass(mechClass);
    Power.Class = mechClass;
    Controller.SetClass(mechClass);
    Health.KillSection = CockpitFor(mechClass.Name).Section; // the damage stays
    // Before LoadWeapons there are no standard mounts to fall back on, so a class change leaves
    // the weapons alone.
    if (reload && m_WeaponsReady) Weapons.SetMounts(Mounts());
    Sounds.Forget(Weapons, Heat);
    ++Placements;
    LogGame("Mech class: {}", mechClass.Name);
    return reload && m_WeaponsReady;
}

void PlayerMech::LoadWeapons() {
    m_DefaultMounts = DefaultMounts(m_Options.Melee);
    // The weapons point at this object's own heat and power, so a copy of the mech would still
    // work on those of the first one.
    Weapons.Heat = &Heat;
    Weapons.Power = &Power;
    Flame.Load();
    m_WeaponsReady = true;
}

// ---- Places ----

void PlayerMech::PlaceAtSpawn(GameWorld& world) {
    PlaceAt(world.Spawn, world.SpawnHeading);
    Controller.SetWalker(&world.Collision, world.Obstacles.size());
}

void PlayerMech::PlaceAt(const DirectX::XMFLOAT3& position, float heading) {
    Controller.Reset(Class(), position, heading);
    // Taken over after the reset, so NoteStumbles reports only stumbles from here on.
    m_StumblesSeen = Controller.State().Stumbles;
    Sounds.Forget(Weapons, Heat);
    ++Placements;
}

void PlayerMech::Repair() {
    // Legs and position aren't touched: the mech is made whole where it stands.
    Health.Reset(Class());
    Heat.Reset(Class());
    Power.Reset(Class());
    Sounds.Forget(Weapons, Heat);
    ++Placements;
}

// ---- The reactor ----

void PlayerMech::StepReactor(const GameStep& step) {
    // A flush comes before the power and heat updates, so both work with the cooled reactor in the
    // same step.
    if (step.Input.GetAction("CoolantFlush").IsPressed()) FlushCoolant(step.Out);
    StepPower(step.Dt);
    StepHeat(step);
}

void PlayerMech::FlushCoolant(Feedback& out) {
    if (!Heat.FlushCoolant()) return;
    LogGame("Coolant flush: heat {:.0f}, {} left", Heat.Heat, Heat.CoolantCharges);
    out.Work("CoolantFlush");
}

void PlayerMech::StepPower(float dt) {
    // A copy, because the update changes the split in place and only a change is logged.
    const PowerSplit before = Power.Split;
    Power.Update(Controller, Heat, dt);
    if (Power.Split != before)
        LogGame("Power: weapons {}, legs {}, systems {}", Power.Split[0], Power.Split[1], Power.Split[2]);
}

void PlayerMech::StepHeat(const GameStep& step) {
    StartupState& startup = Heat.Startup;
    const Engine::InputAction& override = step.Input.GetAction("Override");
    if (startup.Phase == StartupPhase::Starting && override.IsPressed()) {
        // Read before the press, which may complete the stage and move on; one is added to count
        // from 1 in the log.
        const int stage = startup.CurrentStage + 1;
        const bool onTime = startup.PressRestart() == RestartPress::OnTime;
        LogGame("Restart pressed in stage {}: {}", stage, onTime ? "on time, the stage completes" : "mistimed, +0.5 s");
    }

    // Read after the press, so the log at the end tells only of changes made by the heat update.
    // The override key also has a second use here: held while the reactor runs, it is passed on to
    // that update.
    const StartupPhase phase = startup.Phase;
    const int stage = startup.CurrentStage;
    // These tell two things apart. If a hit killed the mech earlier, it no longer lived here and
    // no overheating is announced, but its legs may still have stood, and then the blast is felt.
    const bool stood = !Controller.State().Destroyed, lived = !Health.IsDestroyed();
    Heat.Update(Controller, Health, step.Dt, override.IsDown() && phase == StartupPhase::Running);
    if (Health.IsDestroyed()) {
        if (lived) step.Out.ShowEnd("Overheated: YOUR MECH IS DESTROYED");
        if (stood) { // he feels his mech blow up
            step.Out.Shake(1);
            step.Out.Jolt(1);
        }
        GoOut();
        Controller.PowerDown(); // nothing holds a wreck up
    }
    if (startup.Phase == phase && startup.CurrentStage == stage) return;
    // Indexed by the phase's number, so the order must match StartupPhase.
    constexpr std::string_view kPhases[] = {"running", "powering down", "dark", "starting"};
    const StartupStage* now = startup.Phase == StartupPhase::Starting ? startup.Stage(startup.CurrentStage) : nullptr;
    LogGame("Power: {}{} (heat {:.0f})", kPhases[static_cast<std::size_t>(startup.Phase)],
            now ? ": " + now->Label : std::string(), Heat.Heat);
}

/// The reactor of a wreck stays dark.
void PlayerMech::GoOut() {
    StartupState& startup = Heat.Startup;
    const bool isLit = startup.Phase == StartupPhase::Running || startup.Phase == StartupPhase::Starting;
    // A mech slumped by more than half goes dark at once; one that still stands, at 0.2 say, trips
    // and powers down first.
    if (isLit && Controller.State().Slump > 0.5f)
        startup.GoDark(true); // the end of its mission lit it again
    else if (isLit)
        startup.Trip();
    startup.HoldDark = true;
}

// ---- Legs and eye ----

void PlayerMech::StepOnGround(const Battlefield& battlefield) {
    battlefield.ApplyGround(Controller);
    if (Controller.State().Ground.Surface == m_SurfaceSeen) return;
    m_SurfaceSeen = Controller.State().Ground.Surface;
    LogGame("Ground: {} (speed x{:.2f}, traction x{:.2f})", SurfaceAt(m_SurfaceSeen).Label,
            Controller.State().Ground.Speed, Controller.State().Ground.Traction);
}

void PlayerMech::NoteStumbles(Feedback& out) {
    // Several stumbles since the last look make one shake: from 2 to 4 it shakes once and logs 4.
    if (Controller.State().Stumbles <= m_StumblesSeen) return;
    m_StumblesSeen = Controller.State().Stumbles;
    out.Shake(0.5f);
    LogGame("Stumbled on {} ({} so far)", SurfaceAt(Controller.State().Ground.Surface).Name, m_StumblesSeen);
}

void PlayerMech::TrackTarget(float dt, const std::optional<DirectX::XMFLOAT3>& target) {
    TrackEye(Eye, dt, Controller.State().TorsoHeading, PilotEye(Controller.State()), target);
}

void PlayerMech::AppendDraws(Engine::SceneView& view, bool visible, float clawClose) const {
    AppendMechDraws(view, {.Mech = Controller.State(),
                           .Health = Health,
                           .Heat = Heat,
                           .Weapons = Weapons,
                           .Eye = Eye,
                           .ClawClose = clawClose,
                           .Paint = Paint ? &*Paint : nullptr,
                           .Visible = visible});
    // The flame is appended even when the mech itself isn't visible.
    Flame.AppendDraws(view.Particles, view.Lights);
}
