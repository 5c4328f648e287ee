/*
 * Puts one enemy pilot and a player who does not move on open ground, then checks what the pilot
 * knows of him by eye and by sensor. SensingScene owns both mechs, the empty collision world and
 * the sensing input. Run advances the enemy at 60 frames a second, after which Contact and
 * IsFighting read the pilot's memory and state. A scene keeps that state between runs, so the
 * order of the runs within a check matters.
 */
#include "Checks/KyrellMissionFixtures.h"

#include "AI/EnemyMech.h"
#include "Mech/Loadout.h"

namespace {

constexpr float kStep = 1.0f / 60;

/// An enemy at the origin, looking along +z, and a player who stands somewhere on open ground.
struct SensingScene {
    SensingScene(const MechClass& mechClass, const DirectX::XMFLOAT3& place, float heading) {
        Player.Reset(mechClass, place, heading);
        PlayerHealth.Reset(mechClass);
        Enemy.Seed = 121;
        Enemy.Setup(mechClass, DefaultLoadout(), {}, 0, {}, place);
        Enemy.Alive = true;
        Enemy.Pilot.ResetForMission();
        Sensing.Tuning = &m_Tuning;
        Sensing.Contacts = {{.Id = kPlayerId}};
    }
    // Sensing.Tuning points at this scene's own m_Tuning, so a copied scene would go on reading
    // the tuning of the one it came from.
    SensingScene(const SensingScene&) = delete;

    void Run(float seconds, bool withSensors) {
        // Rounds to whole frames with a minimum of one: 0.25 s gives 15 frames, and a time shorter
        // than half a frame still gives 1.
        const long frames = std::max(1L, std::lround(seconds / kStep));
        for (long frame = 0; frame < frames; ++frame) {
            std::vector<WorldMech> mechs;
            AddWorldMech(mechs, kPlayerId, Player.State(), &PlayerHealth, {}, "greyline", "you");
            Enemy.Update(kStep,
                         {.Collision = &World,
                          .Player = &Player.State(),
                          .Sensing = withSensors ? &Sensing : nullptr,
                          .Mechs = mechs},
                         {}, {}, kOpenGround, {&World, {}, -1, {}, {}});
        }
    }
    const PilotContact& Contact() { return Enemy.Pilot.Senses.Remember(kPlayerId); }
    bool IsFighting() const {
        const PilotState state = Enemy.Pilot.State;
        return state == PilotState::Engage || state == PilotState::Cool || state == PilotState::Flank ||
               state == PilotState::CloseIn;
    }

    Engine::CollisionWorld World;
    MechController Player;
    MechHealth PlayerHealth;
    EnemyMech Enemy;
    PilotSensing Sensing;

private:
    const KyrellSensorTuning m_Tuning;
};

/// Behind the enemy's flank, where no eye of his looks.
DirectX::XMFLOAT3 BehindFlank(float distance) {
    // The enemy looks along +z, so 130 degrees lies behind its side: at 500 m the player's z is
    // about -321.
    const GroundVector way = ForwardOf(130) * distance;
    return {way.X, 0, way.Z};
}

} // namespace

void CheckSensingPilot(Checker& checker, const MechClass& medium) {
    SensingScene flank(medium, BehindFlank(500), 0);
    // The run without sensors must come first, since both runs write to the same memory and a
    // radar contact would spoil the "unaware" reading.
    flank.Run(1, false);
    const bool unaware = !flank.Contact().Known && !flank.Contact().Seen && !flank.IsFighting();
    flank.Run(0.25f, true);
    CheckReport(checker,
                "an un-briefed enemy with a player 500 m behind its flank (its blind wedge) knows nothing without "
                "sensors (blue), and with radar senses it (yellow), not seen",
                unaware && flank.Contact().Known && flank.Contact().SensedBy == SensorMode::Radar &&
                    !flank.Contact().Seen && !flank.IsFighting());

    SensingScene far(medium, BehindFlank(900), 0), ahead(medium, {0, 0, 200}, 180);
    far.Run(1, true);
    ahead.Run(1, true);
    // Taken before the next run, which overwrites the memory.
    const bool seen = ahead.Contact().Seen;
    ahead.Sensing.Contacts[0].InSmoke = true;
    ahead.Run(0.5f, true);
    CheckReport(checker,
                "past 800 m radar has nothing; a player in plain sight 200 m ahead is seen, and not once it stands in "
                "smoke (lock-on blocked both ways)",
                !far.Contact().Known && seen && !ahead.Contact().Seen);

    // About 424 m away and 135 degrees off the enemy's view, so inside radar range but behind it.
    // Both scenes share the seed 121, which is why the results are compared exactly, without a
    // tolerance.
    SensingScene first(medium, {300, 0, -300}, 0), second(medium, {300, 0, -300}, 0);
    first.Run(5, true);
    second.Run(5, true);
    CheckReport(checker, "two replays of the sensing pilot are identical (position, state, known position)",
                first.Enemy.Controller.State().Position == second.Enemy.Controller.State().Position &&
                    first.Enemy.Pilot.State == second.Enemy.Pilot.State &&
                    first.Contact().LastPosition.x == second.Contact().LastPosition.x &&
                    first.Contact().Known == second.Contact().Known);
}
