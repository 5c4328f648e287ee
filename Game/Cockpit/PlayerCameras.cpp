/*
 * Keeps the state of the player's cameras and hatch from step to step and turns it into picture
 * faults, sounds, messages and sight. Step does the work in a fixed order: reset for a new mech,
 * scripted and real damage, reports, blasts, the hatch, and last the results that it stores in the
 * player's mech. ViewCamera and ViewScreenEffect change nothing; they read the Health, Damage and
 * hatch position that Step left behind.
 */
#include "Cockpit/PlayerCameras.h"

#include "Controls/ChaseCamera.h"
#include "Controls/GameOptions.h"
#include "Mech/ClassCockpit.h"
#include "Mech/FighterIds.h"
#include "Mech/GameLog.h"
#include "Mech/MechMath.h"
#include "Physics/VectorMath.h"
#include "Player/Player.h"
#include "World/Battlefield.h"

#include "Input/InputSystem.h"

#include <algorithm>
#include <utility>

using DirectX::XMFLOAT3;
using Engine::operator-;
using Engine::operator*;

namespace {

// The names stand in the order of the enum's values, since the value is the index; a new state
// needs a name here.
std::string_view StateName(CameraState state) {
    constexpr std::string_view kNames[] = {"clear", "degraded", "lost"};
    return kNames[static_cast<std::size_t>(state)];
}

} // namespace

void PlayerCameras::HoldHatchesOpen(const Battlefield& battlefield) {
    // m_HatchesForced remembers the last pass. When the option goes off, one more pass runs with
    // false to let the hatches go, and after that the method returns at once.
    if (!m_Options.HatchOpen && !m_HatchesForced) return;
    m_HatchesForced = m_Options.HatchOpen;
    for (const Fighter& fighter : battlefield.Fighters())
        if (fighter.Mech) fighter.Mech->SetHatch(m_HatchesForced);
}

void PlayerCameras::Step(const GameStep& step, Player& player, ChaseCamera& view, Battlefield& battlefield) {
    MechController& mech = player.Mech.Controller;
    const CockpitDef& cockpit = CockpitFor(mech.State().Class.Name);
    // Another mech, or the same one made whole, has all its cameras.
    const bool otherMech = std::exchange(m_Cockpit, &cockpit) != &cockpit;
    // The exchange stands before the || so that it runs even when otherMech is true. Otherwise the
    // new placement would be noticed a step later and the cameras reset a second time.
    if (std::exchange(m_PlacementSeen, player.Mech.Placements) != player.Mech.Placements || otherMech) {
        Damage.Reset(cockpit, Health, player.Mech.Health, 0);
        if (mech.State().HatchOpen == 0) m_Hatch = {}; // what the pilot of the last one wanted is over
    }

    const CameraDamageConfig& config = LoadCameraDamage();
    // Comes before the reports, so a camera that the script sets to zero already counts in this
    // step's check for lost main cameras.
    ScriptDamage(step, player, battlefield);
    Damage.Update(step.Dt, cockpit, Health, player.Mech.Health, config);
    ReportChanges(step, player);

    // IsHatchOpen reads this copy, so blasts and byEye go by the hatch as it stood before
    // MoveHatch. The copy is taken again below for the sight. If the hatch goes from 0.48 to 0.52
    // in this step, the sight uses 0.52, but a blast counts as outside a shut hatch until the next
    // step.
    m_HatchOpen = mech.State().HatchOpen;
    const bool byEye = IsHatchOpen();
    for (const Fighter& fighter : battlefield.Fighters()) CheckBlasts(fighter.Impacts(), step, player);
    MoveHatch(step, player);
    // -1 means that no camera is switched to; ViewCamera then falls back on the active one.
    if (byEye) view.SelectedCamera = -1;
    m_HatchOpen = mech.State().HatchOpen;
    player.Mech.Cameras = ReportCameras(mech.State(), cockpit, Health);
    // The mech gets a pointer, not a copy, so this object must live as long as the pointer is
    // used.
    player.Mech.CameraStates = &Health;
    player.Mech.Sight = SightFromCameras(cockpit, Health, m_HatchOpen, config);
    player.Mech.Sounds.PlayCameraStatic(byEye ? 0 : ViewCamera(view).StaticStrength());
}

// ---- Scripted damage ----

void PlayerCameras::ScriptDamage(const GameStep& step, const Player& player, Battlefield& battlefield) {
    const std::string& wanted = m_Options.CameraDamage;
    const CockpitCamera* camera = m_Cockpit->FirstMainCamera();
    if (wanted.empty() || !step.Scripted || !step.Playing || !camera) return;

    // Runs once, as the stage never goes back to -1; a wrong option is therefore warned of once.
    // For "hits" it only arms the clock, which starts with the next step.
    if (m_ScriptStage < 0) {
        m_ScriptStage = 0;
        if (wanted == "hits") return;
        if (wanted != "degraded" && wanted != "lost")
            return WarnGame("--camera-damage={}: not degraded, lost or hits: ignored", wanted);
        // "degraded" leaves 35 percent: a camera of 40 goes to 14. The log asks StateOf for the
        // state that results rather than repeating the option.
        Health.SetHealth(camera->Id, wanted == "lost" ? 0 : 0.35f * camera->Health);
        return LogGame("Cameras: your {} camera {} (--camera-damage)", camera->Name,
                       StateName(Health.StateOf(camera->Id)));
    }
    if (wanted != "hits") return;
    // The clock stands still outside play. Stages fall due at 1, 3 and 5 seconds, at most one in a
    // step, so a long step can't skip one.
    m_ScriptClock += step.Dt;
    if (m_ScriptStage == 0 && m_ScriptClock >= 1) {
        m_ScriptStage = 1;
        HitHead(45, step, player, battlefield);
    } else if (m_ScriptStage == 1 && m_ScriptClock >= 3) {
        m_ScriptStage = 2;
        HitHead(60, step, player, battlefield);
        // Makes sure that the camera is lost, however much the blow itself took.
        Health.SetHealth(camera->Id, 0);
    } else if (m_ScriptStage == 2 && m_ScriptClock >= 5) {
        m_ScriptStage = 3;
        // Toggle would shut a hatch that is already wanted open.
        if (!m_Hatch.WantOpen) m_Hatch.Toggle();
        LogGame("Cameras: the hatch opens (--camera-damage=hits)");
    }
}

void PlayerCameras::HitHead(float damage, const GameStep& step, const Player& player, Battlefield& battlefield) {
    const MechState& mech = player.Mech.Controller.State();
    // The mech's position serves only when there is no head box.
    Hit hit{.Point = mech.Position, .TargetId = kPlayerId, .Section = MechSection::Head};
    for (const SectionBox& box : player.Mech.Boxes)
        if (box.Section == MechSection::Head) hit.Point = box.Centre;
    const GroundVector ahead = ForwardOf(mech.TorsoHeading);
    // The shot flies against the way the torso faces, so it comes from the front. With ahead at X
    // 0, Z 1 the direction is (0, 0, -1) and the origin lies 300 further along z.
    hit.Direction = {-ahead.X, 0, -ahead.Z};
    battlefield.Strike({.Where = hit, .Damage = damage, .From = hit.Point - hit.Direction * 300}, step.Out);
    battlefield.ShowImpact(ImpactEffect::Explosion, hit.Point);
    LogGame("Cameras: a scripted {:.0f} hit on your head (--camera-damage=hits)", damage);
}

// ---- What the damage does ----

void PlayerCameras::ReportChanges(const GameStep& step, Player& player) {
    MechSoundDirector& sounds = player.Mech.Sounds;
    for (const CameraChange& change : Damage.Changes) {
        // A change whose id isn't in this cockpit is still logged, by the id instead of a name.
        const auto camera = std::ranges::find(m_Cockpit->Cameras, change.CameraId, &CockpitCamera::Id);
        LogGame("Cameras: your {} camera {} -> {}{} (health {:.0f})",
                camera == m_Cockpit->Cameras.end() ? change.CameraId : camera->Name, StateName(change.From),
                StateName(change.To),
                change.HeadCritical       ? ", a head critical"
                : change.SectionDestroyed ? ", its section destroyed"
                                          : "",
                Health.Health(change.CameraId));
        if (change.To == CameraState::Lost && sounds.InCockpitView) sounds.Play("CameraLost");
    }

    if (player.Mech.Health.IsDestroyed()) { // nobody is left to see by eye, and the next mech comes with new cameras
        m_AllLost = false;
        return;
    }
    const bool lost = AllMainCamerasLost(*m_Cockpit, Health);
    // Speaks only when the state turns; a camera that stays lost isn't announced again.
    if (std::exchange(m_AllLost, lost) == lost) return;
    step.Out.ShowStatus(!lost              ? "Main camera back"
                        : m_Hatch.WantOpen ? "MAIN CAMERA LOST" // he looks out already: the key would shut him in
                        : step.Input.UsingPad
                            ? "MAIN CAMERA LOST: open the hatch (hold View + Y) or switch cameras (View + RB)"
                            : "MAIN CAMERA LOST: open the hatch (J) or switch cameras (])");
    LogGame("Cameras: {}", lost ? "blind: every main camera lost" : "the main camera is back");
}

void PlayerCameras::CheckBlasts(std::span<const ShotImpact> impacts, const GameStep& step, const Player& player) {
    const CameraDamageConfig& config = LoadCameraDamage();
    const MechState& mech = player.Mech.Controller.State();
    for (const ShotImpact& impact : impacts) {
        if (!(impact.BlastRadius > 0)) continue;
        if (Damage.DazzleCameras(mech, player.Mech.Boxes, *m_Cockpit, Health, impact.Point, config))
            LogGame("Cameras: a blast dazzles your lens");
        // The dazzle above is tried whether the hatch is open or not, but the whiteout needs it
        // open and the blast within reach of the cockpit's centre. A blast exactly at the limit
        // counts.
        if (!IsHatchOpen() || Engine::Length(impact.Point - CockpitFrame(mech).Centre) > config.HatchSplashMeters)
            continue;
        // The maximum keeps a second blast from shortening the first. WhiteoutSeconds is the full
        // length that ViewScreenEffect divides by, so both are raised together.
        Damage.WhiteoutLeft = std::max(config.HatchWhiteoutSeconds, Damage.WhiteoutLeft);
        Damage.WhiteoutSeconds = std::max(config.HatchWhiteoutSeconds, Damage.WhiteoutSeconds);
        step.Out.Shake(config.HatchSplashShake);
        LogGame("Cameras: a blast just outside your open hatch: whiteout");
    }
}

void PlayerCameras::MoveHatch(const GameStep& step, Player& player) {
    const Engine::InputAction* key = step.Input.FindAction("Hatch");
    // The key changes only what the pilot wants; HatchStep below does the moving. Scripted runs
    // ignore the key, and so does a destroyed mech.
    if (key && key->IsPressed() && !step.Scripted && !player.Mech.Health.IsDestroyed()) m_Hatch.Toggle();

    const float seconds = m_Cockpit->Hatch.OpenSeconds;
    const HatchEvent event = HatchStep(m_Hatch, step.Dt, player.Mech.Controller, seconds);
    if (event == HatchEvent::Opening || event == HatchEvent::Shutting) {
        const bool opening = event == HatchEvent::Opening;
        player.Mech.Sounds.Play(opening ? "HatchOpen" : "HatchClose");
        m_HatchClock = 0;
        LogGame("Hatch: {} ({:.1f} s)", opening ? "opening" : "closing", seconds);
    }
    // Counts after the reset above, so the step in which the hatch starts is part of the logged
    // time.
    m_HatchClock += step.Dt;
    if (event == HatchEvent::Opened || event == HatchEvent::Shut)
        LogGame("Hatch: {} after {:.2f} s", event == HatchEvent::Opened ? "open" : "shut", m_HatchClock);
}

// ---- What the player sees of it ----

CameraView PlayerCameras::ViewCamera(const ChaseCamera& view) const {
    if (!m_Cockpit) return {};
    // A switched camera counts only in the cockpit view; other views show the active one.
    if (view.View == ViewMode::Cockpit && view.SelectedCamera >= 0)
        return MakeCameraView(*m_Cockpit, Health, static_cast<std::size_t>(view.SelectedCamera), &Damage);
    return ActiveViewCamera(*m_Cockpit, Health, &Damage);
}

CameraScreenEffect PlayerCameras::ViewScreenEffect(const ChaseCamera& view, float clock, std::uint32_t frame,
                                                   float density) const {
    const CameraView camera = ViewCamera(view);
    const bool inCockpit = view.View == ViewMode::Cockpit;
    CameraScreenEffect effect;
    if (IsHatchOpen()) {
        // Falls from 1 to 0: 0.5 seconds left of 2 give 0.25. Before the first whiteout the length
        // is 0 and mustn't be divided by. None of the lens faults apply to the naked eye.
        effect.Whiteout = Damage.WhiteoutSeconds > 0 ? Damage.WhiteoutLeft / Damage.WhiteoutSeconds : 0;
    } else {
        // Replaces the whole effect, so it must come before the single fields are set.
        if (inCockpit && view.SelectedCamera >= 0 && camera.Camera)
            effect = SwitchedCameraEffect(*camera.Camera, density);
        effect.DamageStatic = camera.StaticStrength();
        effect.NoSignal = camera.State == CameraState::Lost && !camera.Direct;
        effect.Dazzle = camera.Dazzle;
        effect.EdgeBand = !inCockpit;
    }
    effect.Clock = clock;
    effect.Seed = frame;
    effect.FlickerMinSeconds = LoadCameraDamage().FlickerMinSeconds;
    effect.FlickerMaxSeconds = LoadCameraDamage().FlickerMaxSeconds;
    return effect;
}
