/*
 * Picks the player's mech class, builds its weapon mounts from a loadout or the defaults, and
 * works the claw that grabs mechs and props. Wherever the mounts are set here, SetupPlayerClaw
 * follows, because the claw is armed from a weapon found in them. m_WeaponsReady holds back the
 * mount work of a class or profile change until SetupPlayerWeapons has run. A claw pass gathers
 * the targets, decides on a drop, throw or grab, updates the claw and then reports its event.
 */
#include "App/TarvekApp.h"

#include "Core/Log.h"
#include "Core/NameTable.h"
#include "Mech/BodyGeometry.h"
#include "Mech/Loadout.h"
#include "Mech/MechMath.h"

#include <algorithm>

// Which mech the player sits in, what it carries, and its claw.
namespace {

// Props share one id space with the player (0) and the dummies. A prop's id is this base plus its
// body index, so body 3 becomes 1003, and mech ids have to stay out of that range.
constexpr int kFirstPropId = 1000;

template <typename... Arguments>
void LogGame(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    Engine::Log(Engine::LogLevel::Info, Engine::LogCategory::Game, format, std::forward<Arguments>(arguments)...);
}

} // namespace

// ---- Class and loadout ----

MechClass TarvekApp::DefaultMechClass() const {
    const auto medium = std::ranges::find(m_Roster, "Medium", &MechClass::Name);
    return medium != m_Roster.end() ? *medium : StandardClass("Medium");
}

// The result is a view into the current profile's own string, so it mustn't be kept beyond that
// profile. Without a profile it is empty, which callers take as no variant.
std::string_view TarvekApp::LoadoutVariant() const {
    const ControlProfile* profile = m_Profiles.CurrentProfile();
    return profile ? std::string_view(profile->LoadoutVariant) : std::string_view();
}

bool TarvekApp::HasLoadout(const MechClass& mechClass) const {
    const std::string_view variant = LoadoutVariant();
    return LoadoutExists(mechClass.Name) || (!variant.empty() && LoadoutExists(mechClass.Name, variant));
}

// A loadout that can't be loaded and one that lists no weapons end the same way, with the default
// mounts.
std::vector<WeaponMount> TarvekApp::LoadoutMounts(std::string_view className, std::string_view variant) const {
    std::optional<std::vector<WeaponMount>> mounts = LoadLoadout(className, variant);
    return mounts && !mounts->empty() ? std::move(*mounts) : m_DefaultMounts;
}

std::vector<WeaponMount> TarvekApp::PlayerMounts(const MechClass& mechClass) const {
    const std::string_view variant = LoadoutVariant();
    std::vector<WeaponMount> mounts = LoadoutMounts(mechClass.Name, variant);
    // Fire groups are saved per class and variant: the key is "Medium" without a variant and
    // "Medium.X" with a variant X.
    const std::string key = variant.empty() ? mechClass.Name : fmt::format("{}.{}", mechClass.Name, variant);
    const auto saved = m_GameSettings.Hangar.Groups.find(key);
    if (saved != m_GameSettings.Hangar.Groups.end() && ApplySavedGroups(mounts, saved->second))
        LogGame("Hangar: the {}'s saved fire groups applied ({})", mechClass.Name, key);
    return mounts;
}

void TarvekApp::SetMechClass(int index) {
    // An index outside the roster or equal to the current one is ignored, so callers needn't check
    // it first.
    if (index < 0 || index >= static_cast<int>(m_Roster.size()) || index == m_ClassIndex) return;
    // This has to be asked before m_ClassIndex changes, while PlayerClass() still gives the old
    // class. One loadout on either side is enough to need new mounts; two classes without one both
    // use m_DefaultMounts.
    const bool reload = HasLoadout(PlayerClass()) || HasLoadout(m_Roster[static_cast<std::size_t>(index)]);
    m_ClassIndex = index;
    const MechClass& mechClass = PlayerClass();
    m_Player.Class = m_Heat.Class = m_Power.Class = mechClass;
    StartupState& startup = m_Heat.Startup;
    startup.PowerDownSeconds = std::max(0.0f, mechClass.PowerDownSeconds);
    startup.MinDarkSeconds = std::max(0.0f, mechClass.MinDarkSeconds);
    startup.DarkCoolingFactor = std::max(0.0f, mechClass.DarkCoolingFactor);
    startup.StartupTimeScale = std::max(0.0f, mechClass.StartupTimeScale);
    startup.RestartHeat = mechClass.RestartHeat;
    if (reload && m_WeaponsReady) {
        m_Weapons.SetMounts(PlayerMounts(mechClass));
        SetupPlayerClaw();
    }
    m_ChaseCamera.HasPrevious = false;
    LogGame("Mech class: {}", mechClass.Name);
}

// A class the player chose himself outranks the profile's default. The variant is read from the
// current profile and not from this argument, so the switch in m_Profiles has to come first.
void TarvekApp::ApplyProfileMech(const ControlProfile& profile, const std::string& previousVariant) {
    if (!m_ClassChosen) {
        const std::string wanted = profile.DefaultMech.empty() ? "Medium" : profile.DefaultMech;
        const int index = FindMechClass(wanted);
        if (index < 0) {
            LogGame("Control profile {}: no mech class '{}' (defaultMech): the {} stays", profile.Id, wanted,
                    PlayerClass().Name);
        } else if (index != m_ClassIndex) {
            LogGame("Control profile {}: its default mech, the {}", profile.Id,
                    m_Roster[static_cast<std::size_t>(index)].Name);
            // SetMechClass rebuilds mounts and claw itself where a loadout calls for it, so the
            // variant check below is left to the case where the class stays.
            return SetMechClass(index);
        }
    }
    if (!m_WeaponsReady || profile.LoadoutVariant == previousVariant || !HasLoadout(PlayerClass())) return;
    m_Weapons.SetMounts(PlayerMounts(PlayerClass()));
    SetupPlayerClaw();
}

void TarvekApp::SetupPlayerWeapons() {
    // The defaults have to exist before RearmPlayer, which falls back on them when the class has
    // no loadout.
    m_DefaultMounts = DefaultMounts(m_Options.Melee);
    m_Weapons.Heat = &m_Heat;
    m_Weapons.Power = &m_Power;
    RearmPlayer();
    m_Explosions.Init("Explosion", 6, 3.5f);
    m_LaserBurns.Init("Laser Burn", 16, 0.6f);
    m_ThrusterFlame.Load();
    m_WeaponsReady = true;
}

/// Whole, cold and loaded.
void TarvekApp::RearmPlayer() {
    const MechClass& mechClass = PlayerClass();
    m_Weapons.SetMounts(PlayerMounts(mechClass));
    SetupPlayerClaw();
    m_Health.Reset(mechClass);
    m_Heat.Reset(mechClass);
    m_Power.Reset(mechClass);
    m_Target.Clear();
    m_Lock.Reset();
}

void TarvekApp::ResetPlayerMech() {
    m_Player.Reset(PlayerClass(), m_World.Spawn, m_World.SpawnHeading);
    m_Player.SetWalker(&m_World.Collision, m_World.Obstacles.size());
    // Read after the reset, so that the seen count starts level with the player's own.
    m_StumblesSeen = m_Player.Stumbles;
    m_ChaseCamera.HasPrevious = false;
}

// ---- The claw ----

void TarvekApp::SetupPlayerClaw() {
    // Whatever the claw holds is let go before it is armed again or disarmed. The 0 leaves the
    // player out of the targets.
    m_Claw.Drop(GrabTargets(0), &m_World.Physics);
    if (const std::optional<WeaponDef> weapon = FindClawWeapon(PlayerClass(), m_Weapons.Mounts))
        m_Claw.Arm(LoadGrabDef("PowerClaw"), *weapon);
    else
        m_Claw.Arm(std::nullopt, {});
}

// Mech targets point into m_Player and m_Dummies, so the list is good for the current pass and not
// for keeping. The grabber's own id is left out, which stops a mech from grabbing itself.
std::vector<GrabTarget> TarvekApp::GrabTargets(int grabber) {
    std::vector<GrabTarget> targets;
    const auto addMech = [&](int id, MechController& mech, bool destroyed) {
        if (id != grabber)
            targets.push_back({.Id = id,
                               .Mech = &mech,
                               .Destroyed = destroyed,
                               .Position = mech.Position,
                               .Radius = mech.Class.Radius(),
                               .Mass = mech.Class.Mass});
    };
    addMech(0, m_Player, m_Health.IsDestroyed());
    for (std::size_t i = 0; i < m_Dummies.Dummies.size(); ++i) {
        TargetDummy& dummy = m_Dummies.Dummies[i];
        addMech(TargetDummies::kFirstId + static_cast<int>(i), dummy.Controller, !dummy.IsAlive());
    }
    const std::vector<Engine::PhysicsWorld::Body>& bodies = m_World.Physics.Bodies();
    for (std::size_t i = 0; i < bodies.size(); ++i) {
        // Fixed scenery and other bodies that don't move can't be picked up. The index i still
        // counts them, so an id maps straight back to its body.
        if (bodies[i].Motion != Engine::MotionType::Moving) continue;
        const DirectX::XMFLOAT3& size = bodies[i].DrawSize;
        const bool isBall = bodies[i].Draw == Engine::PhysicsWorld::Body::DrawAs::Sphere;
        // A sphere's draw size serves as its radius, while other shapes take half their longest
        // edge: a 2 by 1 by 4 box gets 2. The mass is divided by 1000 to match the tonnes of the
        // mechs, so 2500 becomes 2.5.
        targets.push_back({.Id = kFirstPropId + static_cast<int>(i),
                           .Kind = GrabKind::Prop,
                           .Body = static_cast<int>(i),
                           .Position = bodies[i].Position,
                           .Radius = std::max({size.x, size.y, size.z}) * (isBall ? 1.0f : 0.5f),
                           .Mass = bodies[i].Mass / 1000});
    }
    return targets;
}

void TarvekApp::UpdatePlayerClaw(float dt, bool throwPressed, const HitHandler& onHit) {
    if (!m_Claw.HasClaw) return;
    const std::vector<GrabTarget> targets = GrabTargets(0);
    const auto arm = static_cast<std::size_t>(m_Claw.BodyPoint);
    const bool armLost = m_Health.Structure[arm] <= 0;
    // A melee swing of the weapon on the claw's own slot blocks a new grab until that swing is
    // back to idle.
    const bool armSwings = std::ranges::any_of(m_Weapons.Mounts, [&](const WeaponMount& mount) {
        return mount.Slot == m_Claw.BodyPoint && mount.Def.Is(WeaponKind::Melee) && mount.Phase != SwingPhase::Idle;
    });

    bool grabs = m_Input.GetAction("Grab").IsPressed();
    // A scripted run replaces the player's input: one grab once m_StepClock reaches 1, then a
    // throw from 2.4 if something is held. m_GrabbedOnce prevents a second try, even after a
    // failed first one.
    if (m_Options.Grab && IsScripted()) {
        grabs = !m_GrabbedOnce && !m_Claw.IsHolding() && m_StepClock >= 1;
        throwPressed = m_Claw.IsHolding() && m_StepClock >= 2.4f;
        m_GrabbedOnce = m_GrabbedOnce || grabs;
    }

    // The order ranks the outcomes: a lost arm drops its load even if a throw is pressed in the
    // same frame, and a throw goes before the grab key.
    if (m_Claw.IsHolding() && armLost)
        m_Claw.Drop(targets, &m_World.Physics);
    else if (m_Claw.IsHolding() && throwPressed)
        ThrowHeld(targets);
    else if (grabs)
        GrabOrDrop(targets, armLost || armSwings);

    m_Claw.Update(dt, m_Player, targets, &m_World.Physics, onHit);
    ReportClaw();

    // The flag is worked out afresh after the update, so a release in this pass frees the hand at
    // once.
    for (WeaponMount& mount : m_Weapons.Mounts)
        mount.HandFull = m_Claw.IsHolding() && mount.Slot == m_Claw.BodyPoint;
}

void TarvekApp::ThrowHeld(std::span<const GrabTarget> targets) {
    // Label and kind are read while the target is still held, so the message doesn't depend on
    // what Throw leaves behind.
    const std::string label = GrabTargetLabel(m_Claw.HeldId);
    const bool isMech = m_Claw.HeldKind == GrabKind::Mech;
    // The number means different things: the length of the slide in metres for a mech, the speed
    // in m/s for a prop.
    const float throwResult = m_Claw.Throw(m_Player, targets, &m_World.Physics);
    ShowStatus(isMech ? fmt::format("Threw {}: a {:.1f} m slide", label, throwResult)
                      : fmt::format("Threw {} at {:.0f} m/s", label, throwResult));
    m_Devices.Pads.Rumble(1, 0.7f, 0.3f);
}

// One key does both jobs: with a full claw it drops, and armBlocked matters just for a new grab.
void TarvekApp::GrabOrDrop(std::span<const GrabTarget> targets, bool armBlocked) {
    if (m_Claw.IsHolding()) {
        ShowStatus("Dropped " + GrabTargetLabel(m_Claw.HeldId));
        return m_Claw.Drop(targets, &m_World.Physics);
    }
    const GrabResult result = m_Claw.TryGrab(m_Player, targets, armBlocked);
    if (result != GrabResult::Grabbed) return ShowStatus(fmt::format("Grab: {}", GrabRefusalText(result)));
    ShowStatus(fmt::format("Grabbed {} ({:.0f} t): held {:.1f} s at most", GrabTargetLabel(m_Claw.HeldId),
                           m_Claw.HeldMass, m_Claw.HoldTotal));
    m_Sounds.PlayClawGrab(BodyPoint(m_Player, m_Claw.BodyPoint));
    m_Devices.Pads.Rumble(0.8f, 0.5f, 0.25f);
}

void TarvekApp::ReportClaw() {
    // The exchange clears the event, so it is reported once. Breaking free is shown to the player,
    // while the other events go to the log.
    const GrabEvent event = std::exchange(m_Claw.LastEvent, GrabEvent::None);
    if (event == GrabEvent::BrokeFree)
        ShowStatus(fmt::format("{} broke free of the claw", GrabTargetLabel(m_Claw.LastEventId)));
    else if (event != GrabEvent::None)
        LogGame("The claw let go of {} ({})", GrabTargetLabel(m_Claw.LastEventId), GrabEventText(event));
}
