/*
 * Sets the player before enemies in places where they may get stuck and plays each fight for 90
 * seconds. An enemy fails the test by doing nothing for 10 seconds although he could fight, or by
 * changing his pilot state more than 7 times within a 10 second window. IsInReach tells when
 * idling counts at all, and Acts tells when the count starts again.
 */
#include "AI/PilotMath.h"
#include "Game/Missions/ScriptedGame.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <map>

using DirectX::XMFLOAT3;

namespace {

/// What one enemy has done since he last did something.
struct Idleness {
    XMFLOAT3 Place;
    float Heading = 0;
    float Seconds = 0;
};

/// Whether the enemy could fight the player and has nothing else to do.
bool IsInReach(const EnemyMech& enemy, const Sortie& round) {
    const MechState &mech = enemy.Controller.State(), &you = round.You.Mech.Controller.State();
    const XMFLOAT3 eye = Above(mech.Position, kMechEye * mech.CurrentHeight());
    // Cooling down, holding something in the claw, being too far away or having no clear line to
    // the player all excuse an enemy from acting.
    return enemy.CanFight() && enemy.Pilot.State != PilotState::Cool && !enemy.Claw.IsHolding() &&
           GroundDistance(mech.Position, you.Position) < 300 &&
           LineClear(&round.Field.World.Collision, eye, Above(you.Position, kMechBody), 1.5f);
}

// Movement is measured from where he last acted, not from the previous step, so a slow walk counts
// once it adds up to more than 2. The turn is wrapped: from 350 to 10 degrees is 20, not 340.
bool Acts(const EnemyMech& enemy, const Idleness& idle) {
    const MechState& mech = enemy.Controller.State();
    return GroundDistance(mech.Position, idle.Place) > 2 || std::abs(Wrap180(mech.LegHeading - idle.Heading)) > 60 ||
           std::ranges::any_of(enemy.Weapons.Mounts, [](const WeaponMount& mount) {
               return mount.Fired || mount.BeamLeft > 0 || mount.Phase != SwingPhase::Idle;
           });
}

} // namespace

TEST(FightTest, NobodyStandsIdleBeforeThePlayerOrCannotMakeUpHisMind) {
    const struct {
        const char *Map, *Profile, *Enemies;
        int Count;
        XMFLOAT3 Player;
    } kFights[] = {
        {"TestGround", "KF-Modern", "Paragon", 1, {29, 0, 188}},       // beside a wall, which stops a blade
        {"TestGround", "KF-Modern", "Paragon", 3, {0, 0, 0}},          //
        {"LanternHillSnow", "KF-Modern", "Paragon", 3, {-115, 0, 75}}, // in a corner
        {"ProvingGround", "Classic", "Medium", 1, {0, 0, -600}},       // behind a berm
        {"CustomsYard", "KF-Faithful", "Bulwark", 2, {0, 0, -215}},    //
        {"ChallengeCourse", "KF-Modern", "Heavy", 1, {-838, 0, -812}}, // who starts against a wall
    };
    for (const auto& [map, profile, enemies, count, place] : kFights) {
        SCOPED_TRACE(fmt::format("{} on {} with {}", enemies, map, profile));
        GameOptions options;
        options.MapName = map;
        options.ControlProfile = profile;
        options.MissionStart = 2; // at once
        options.Wingmen = 0;
        ScriptedGame game{std::move(options)};
        Sortie& round = game.Round;
        round.SpawnEnemy({.Count = count, .Class = enemies}, game.Said);
        game.Step();
        round.Mission.LaunchMission(true, game.Said);
        round.You.Mech.PlaceAt(place, 0);

        std::map<int, Idleness> idle;
        std::map<int, PilotState> states;
        std::map<int, int> changes;
        game.Play(90, [&] {
            // True for one step in every ten seconds, so changes are counted in fixed windows.
            if (std::fmod(game.Clock, 10.0f) < ScriptedGame::kStep) changes.clear();
            // Healed at every step, so that the player outlasts the enemies' fire.
            round.You.Mech.Health.Reset(round.You.Mech.Class());
            for (const EnemyMech* enemy : round.Enemies.Mechs()) {
                Idleness& his = idle[enemy->Id];
                const MechState& mech = enemy->Controller.State();
                // Seconds isn't named here and goes back to 0, which is what restarts the count.
                if (!IsInReach(*enemy, round) || Acts(*enemy, his)) his = {mech.Position, mech.LegHeading};
                his.Seconds += ScriptedGame::kStep;
                // An enemy seen for the first time is entered with his present state, so that
                // doesn't count as a change.
                PilotState& before = states.try_emplace(enemy->Id, enemy->Pilot.State).first->second;
                // The exchange stores the new state and returns the old one; the comparison adds 1
                // if they differ.
                changes[enemy->Id] += std::exchange(before, enemy->Pilot.State) != enemy->Pilot.State;
                EXPECT_LT(his.Seconds, 10) << enemy->Id << ": " << enemy->Pilot.Status;
                EXPECT_LE(changes[enemy->Id], 7) << enemy->Id << ": " << enemy->Pilot.Status;
            }
            return testing::Test::HasFailure();
        });
    }
}
