/*
 * Seats an AI pilot opposite a player and checks what he learns through cameras, hatch and
 * hearing, and how he acts once blinded. HatchCheckField runs both sides and hands the world a new
 * report of the player's cameras before each step, so damage done between runs reaches the pilot's
 * next decisions. SightScene narrows this to sight. The checks let a scene run for a set time,
 * change a camera or hatch, run on and read the pilot's state.
 */
#include "Checks/PilotField.h"
#include "Checks/ScreenChecks.h"

#include "Cockpit/CockpitInterior.h"
#include "Mech/ClassCockpit.h"
#include "Mech/Loadout.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

// What AI pilots see from their seats, and what they do once they are blind.

using DirectX::XMFLOAT3;
using Engine::operator+;
using Engine::operator*;

namespace {

/// An AI pilot in his cockpit at the origin, and a player who stands still.
struct HatchCheckField : PilotField {
    HatchCheckField(const MechClass& enemyClass, const MechClass& playerClass, const XMFLOAT3& player, float heading,
                    int difficulty)
        : PilotField(playerClass, player, heading), PlayerCockpit(CockpitFor(playerClass.Name)) {
        PlayerHealth.Reset(playerClass);
        PlayerCameras.Reset(PlayerCockpit);
        Colliders.Sync(World, kPlayerId, Player.State());
        EnemyPilotTuning tuning;
        tuning.Difficulty = difficulty;
        tuning.Seated = true;
        Enemy.Seed = 190;
        AddEnemy(enemyClass, DefaultLoadout(), {}, 0, tuning);
    }

    void Run(float seconds) {
        // Rounds to whole steps but takes at least one, so even Run(0) advances the field. A
        // quarter of a second at 60 steps a second would be 15.
        for (long frames = std::max(1L, std::lround(seconds / kFieldStep)); frames > 0; --frames) {
            m_Report = ReportCameras(Player.State(), PlayerCockpit, PlayerCameras);
            // The list is rebuilt for each step; without clearing it, the player would be added
            // again every time.
            Mechs.clear();
            // The world's entry keeps a pointer to the report, which is why the report is a member
            // and not a local.
            AddWorldMech(Mechs, kPlayerId, Player.State(), &PlayerHealth, Colliders.Find(kPlayerId), {}, "the player")
                .Cameras = &m_Report;
            Step();
        }
    }
    void BlindEnemy() {
        // Only cameras with the main role lose their health; the others keep theirs.
        for (const CockpitCamera& camera : CockpitFor(Enemy.Class.Name).Cameras)
            if (camera.Role == CameraRole::Main) Enemy.Cockpit->Cameras.SetHealth(camera.Id, 0);
    }
    const PilotContact& WhatHeKnows() { return Enemy.Pilot.Senses.Remember(kPlayerId); }

    const CockpitDef& PlayerCockpit;
    MechHealth PlayerHealth;
    CameraHealth PlayerCameras;

private:
    CameraReport m_Report;
};

/// A Heavy who hasn't been told of the silent player. The sensors' rules bind him to his cameras.
struct SightScene : HatchCheckField {
    SightScene(const MechClass& heavy, const MechClass& medium, float bearing, float distance, bool byCameras)
        : HatchCheckField(heavy, medium, OffsetFrom(bearing, distance), 0, 1) {
        // The base constructor has already added the enemy with its own seed, so weapons and mech
        // are set up again here after the change.
        Enemy.Seed = 192;
        Enemy.Weapons.Reseed(Enemy.Seed + 1900);
        Enemy.Rebuild({0, 0, 3000});
        Enemy.Pilot.ResetForMission();
        m_Quiet.Mode = SensorMode::Off;
        m_Quiet.Tuning = &m_Tuning;
        // Sensing points into this object, as does the tuning inside it, so a scene must stay
        // where it was built. Without the cameras' rules the pilot goes by his plain sight cone.
        if (byCameras) Sensing = &m_Quiet;
    }
    bool SeesPlayer() { return WhatHeKnows().Seen; }

private:
    // Static, because it's called for the base's arguments, before this object's members exist.
    static XMFLOAT3 OffsetFrom(float bearing, float distance) {
        const GroundVector way = ForwardOf(bearing) * distance;
        return {way.X, 0, way.Z};
    }
    KyrellSensorTuning m_Tuning;
    PilotSensing m_Quiet;
};

// Tells whether one footstep makes the player known. He stands 240 m behind the pilot, out of his
// sight, while the sound carries 200 m, so only better hearing can bridge the other 40.
bool HearsFootstep(const MechClass& cyclops, bool hatchOpen) {
    const XMFLOAT3 place{0, 0, -240};
    HatchCheckField field(cyclops, cyclops, place, 180, 1);
    // Clears what the pilot knew, so that Known at the end comes from this run.
    field.Enemy.Pilot.ResetForMission();
    if (hatchOpen) field.Enemy.Controller.SetHatch(1);
    field.Run(0.2f);
    field.Enemy.Hear("footstep", place, 200);
    field.Run(0.3f);
    return field.Enemy.Pilot.Foe.Known;
}

} // namespace

void CheckEnemySight(Checker& checks, const MechClass& heavy, const MechClass& medium) {
    // Each case gets a new scene, so nothing seen in one carries over to the next.
    const auto seesAt = [&](float bearing, bool byCameras) {
        SightScene scene(heavy, medium, bearing, 100, byCameras);
        scene.Run(1);
        return scene.SeesPlayer();
    };
    // The first two cases differ only in the sight rule: 65 degrees off is inside the cone but
    // outside the cameras' view. The third shows that the cameras do see straight ahead.
    const bool aside = seesAt(65, true), byCone = seesAt(65, false), ahead = seesAt(0, true);
    CheckReport(checks,
                fmt::format("an enemy Heavy, you 65 degrees off its torso at 100 m (no sound, radar off): sees you {} "
                            "(Classic's cone: {}); ahead: {}",
                            aside, byCone, ahead),
                !aside && byCone && ahead);

    SightScene scene(heavy, medium, 80, 40, true);
    constexpr float kLook = 0.25f;
    scene.Run(kLook);
    // Known but not seen, after a quarter of a second: he has noticed the player before turning.
    const bool felt = scene.WhatHeKnows().Known && !scene.SeesPlayer();
    float time = 0;
    // Looks every quarter of a second, so the time printed is a multiple of 0.25 and leaves out
    // the first look. After 6 s it gives up and the check fails.
    for (; !scene.SeesPlayer() && time < 6; time += kLook) scene.Run(kLook);
    CheckReport(checks,
                fmt::format("an enemy Heavy feels you in its flank blind spot at 40 m (known, not seen: {}) and turns "
                            "to see you ({:.2f} s)",
                            felt, time),
                felt && scene.SeesPlayer());
}

void CheckOpenHatch(Checker& checks, const MechClass& cyclops) {
    MechController mech = PlaceMech(cyclops);
    mech.SetHatch(1);
    // A hatch motion without any input. Stepping it 60 times must not pull shut a hatch that was
    // opened directly on the controller.
    HatchMotion untouched;
    for (int i = 0; i < 60; ++i) HatchStep(untouched, kFieldStep, mech, CockpitFor(cyclops.Name).Hatch.OpenSeconds);
    CheckReport(checks, "a hatch held open from outside (--hatch-open) stays open", mech.State().HatchOpen == 1);

    // Builds the interior at the identity transform and keeps two figures: how far forward its
    // foremost part sits, and the number of lights.
    struct Interior {
        explicit Interior(float open) {
            GreyboxParts parts;
            std::vector<Engine::Light> lights;
            BuildCockpitInterior(DirectX::XMMatrixIdentity(), {.DisplaysLight = 1, .BusLight = 1, .HatchOpen = open},
                                 parts, lights);
            // Row 3 of the matrix holds the translation, so m[3][2] is the part's z, in the same
            // cockpit space as the screen's centre.
            for (const GreyboxPart& part : parts) Front = std::max(Front, part.World.m[3][2]);
            Lights = lights.size();
        }
        float Front = 0;
        std::size_t Lights = 0;
    };
    const Interior shut(0), open(1);
    const float screen = StandardCockpitDimensions().Display(CockpitDisplay::MainScreen).Centre.z;
    // With the screen at 1.0, the foremost part must be short of 1.2 when shut and beyond 1.8 when
    // open. The daylight is exactly one more light.
    CheckReport(checks,
                fmt::format("inside, the open hatch swings the front wall out to {:.2f} m (shut {:.2f}, the screen at "
                            "{:.2f}), daylight in",
                            open.Front, shut.Front, screen),
                shut.Front < screen + 0.2f && open.Front > screen + 0.8f && open.Lights == shut.Lights + 1);
}

void CheckBlindedPilots(Checker& checks, const MechClass& cyclops) {
    const XMFLOAT3 ahead{0, 0, 200};
    const auto blinded = [&](int difficulty) {
        // Held by pointer because the field's world list points back into it; its address must not
        // change when it's returned.
        auto field = std::make_unique<HatchCheckField>(cyclops, cyclops, ahead, 180, difficulty);
        // A second with working cameras lets him find his target first, so the two blind seconds
        // show a pilot who already has a foe.
        field->Run(1);
        field->BlindEnemy();
        field->Run(2);
        return field;
    };
    const auto normal = blinded(1);
    const EnemyPilot& fighter = normal->Enemy.Pilot;
    CheckReport(checks,
                fmt::format("normal, blinded: its hatch opens ({:.2f}), it fights on ({}: {})",
                            normal->Enemy.Controller.State().HatchOpen, PilotStateName(fighter.State), fighter.Status),
                fighter.Senses.Blind && fighter.Senses.ByEye && normal->Enemy.Controller.State().HatchOpen >= 0.99f &&
                    fighter.State != PilotState::Cool && fighter.State != PilotState::Destroyed && fighter.Foe.Known);

    const auto easy = blinded(0);
    const EnemyPilot& coward = easy->Enemy.Pilot;
    CheckReport(checks,
                fmt::format("easy, blinded: it falls back ({}: {}) with its hatch shut", PilotStateName(coward.State),
                            coward.Status),
                coward.State == PilotState::Cool && easy->Enemy.Controller.State().HatchOpen == 0);

    HatchCheckField hard(cyclops, cyclops, ahead, 180, 2);
    hard.Run(1);
    // Sampled while the camera is whole, to show that the damage is what changes his aim.
    const bool early = hard.Enemy.Pilot.Aim.AtHead;
    if (const CockpitCamera* camera = hard.PlayerCockpit.FirstMainCamera())
        hard.PlayerCameras.SetHealth(camera->Id, 0.4f * camera->Health);
    // Single steps, up to 120, that stop as soon as he aims at the head. If no main camera was
    // found, nothing was damaged and the check fails.
    for (int frame = 0; frame < 120 && !hard.Enemy.Pilot.Aim.AtHead; ++frame) hard.Run(kFieldStep);
    CheckReport(checks, "hard aims for the head once its target's main camera is Degraded (not before)",
                !early && hard.Enemy.Pilot.Aim.AtHead);

    const bool withHatch = HearsFootstep(cyclops, true), without = HearsFootstep(cyclops, false);
    CheckReport(checks,
                fmt::format("a footstep 240 m off with a 200 m reach: heard with the hatch open ({}), not shut ({})",
                            YesNo(withHatch), YesNo(without)),
                withHatch && !without);
}

void CheckHatchAim(Checker& checks, const MechClass& cyclops) {
    const EnemyPilotTuning tuning;
    // Placed off the origin and turned, so an aim point that ignored the mech's position or
    // heading would show.
    MechController mech = PlaceMech(cyclops, {5, 0, 5}, -35);
    mech.SetHatch(1);
    // Puts the shooter on the hatch's forward axis; a negative distance puts him behind the mech.
    // The hatch's state is read at each call, so SetHatch changes later answers.
    const auto aimsFrom = [&](float metresAhead, int difficulty) {
        const HatchOpening opening = CockpitFrame(mech.State());
        return HatchAimPoint(mech.State(), opening.Centre + opening.Forward * metresAhead, difficulty, tuning)
            .has_value();
    };
    CheckReport(checks, "hard aims at an open hatch facing it (150 and 250 m); normal at 150 m, not at 250; easy never",
                aimsFrom(150, 2) && aimsFrom(250, 2) && aimsFrom(150, 1) && !aimsFrom(250, 1) && !aimsFrom(150, 0));
    // Has to be asked while the hatch is still open, so that only the direction can rule it out.
    const bool atItsBack = aimsFrom(-150, 2);
    mech.SetHatch(0);
    CheckReport(checks, "no one aims at a hatch facing away, or at a shut one", !atItsBack && !aimsFrom(150, 2));
}
