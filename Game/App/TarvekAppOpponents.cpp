/*
 * Brings the enemy, the wingmen and the map's units into the game and tells the wingmen each step
 * what the player's mech is doing. At startup the tuning, the difficulty and the sides are settled
 * first, and the spawning follows. DescribeLeader builds a fresh picture of the player both when
 * orders are read and when the wingmen move. What gets reported along the way is collected in a
 * Feedback.
 */
#include "App/TarvekApp.h"

#include "Controls/KyrellControlModel.h"
#include "Mech/MechCockpit.h"

// The player's side of the enemies and the wingmen: when they come, and what they are told of him.

void TarvekApp::PrepareOpponents() {
    m_Opponents.Tuning = LoadEnemyPilotTuning();
    // A difficulty from the command line wins. Without one the saved settings decide, except in a
    // handling report, which keeps the loaded tuning.
    if (m_Options.Difficulty)
        m_Opponents.Tuning.Difficulty = *m_Options.Difficulty;
    else if (Engine::UsesSavedSettings() && !m_Options.HandlingReport)
        m_Opponents.Tuning.Difficulty = EffectiveDifficulty();
    m_Sides.LoadFactions();
    m_Sides.SetSides(std::nullopt);
    // Heat keeps a pointer to the style, so the style has to outlive it. The sides must be set by
    // now, since they choose it.
    m_Player.Mech.Heat.Startup.Style = &StartupStyleFor(m_Sides.StartupStyle());
    if (m_Options.HandlingReport) return;
    UseClassCockpits();

    m_Units.SpawnFromMap(m_Battlefield);
    Feedback feedback;
    // A lineup goes before a single enemy. With neither option the map's own enemy markers bring
    // one.
    if (m_Options.FactionLineup)
        m_Opponents.FactionLineup(m_Player.Mech.Roster, m_Battlefield, feedback);
    else if (m_Options.Enemy || m_Opponents.HasEnemyMarkers(m_Battlefield))
        m_Opponents.SpawnEnemy({}, m_Player.Mech.Roster, m_Battlefield, feedback);
    PassOn(feedback);
    GatherFighters();
}

void TarvekApp::ToggleEnemy(Feedback& out) {
    // The claw lets go before an enemy is taken away or added.
    m_Player.Claw.Drop(m_Battlefield);
    if (m_Opponents.IsActive()) {
        m_Opponents.Clear(m_Battlefield);
        out.Say("Enemy mech removed");
    } else {
        m_Opponents.SpawnEnemy({}, m_Player.Mech.Roster, m_Battlefield, out);
    }
}

WingmenLeader TarvekApp::DescribeLeader() const {
    const MechController& mech = m_Player.Mech.Controller;
    WingmenLeader leader;
    // The floor of 0.1 keeps the division valid for a mech with no top speed: 5 out of 20 gives a
    // share of 0.25, standing still with top speed 0 gives 0.
    leader.State = {.Position = mech.Position,
                    .Heading = mech.LegHeading,
                    .PaceShare = mech.Velocity().Length() / std::max(0.1f, mech.TopSpeed()),
                    .ShutDown = !m_Player.Mech.Heat.IsRunning()};
    // Under other controls these fields keep their defaults. The tuning pointers lead to data held
    // elsewhere, which is one reason to build the leader anew for each use.
    if (const KyrellControlModel* kyrell = m_Player.Controls.Kyrell()) {
        leader.LockId = m_Player.Targeting.Lock.TargetId;
        leader.Mark = mech.Position;
        leader.Tuning = &kyrell->Tuning().Wingmen;
        leader.SensorTuning = &kyrell->Tuning().Sensors;
        leader.Smoke = m_Player.Targeting.Sensors.SmokeClouds;
        leader.HalvorneDensity = m_Player.Targeting.Sensors.HalvorneDensity;
    }
    return leader;
}

void TarvekApp::GiveOrders(const GameStep& step, MechInput& drive) {
    // True means that the orders took the input, so steering and aiming are zeroed and the same
    // movement does not also drive the mech.
    if (!m_Wingmen.UpdateSquadOrders(step, DescribeLeader())) return;
    drive.ThrottleAxis = drive.TurnAxis = 0;
    drive.AimYawDelta = drive.AimPitchDelta = 0;
}

void TarvekApp::UpdateOpponents(const GameStep& step) {
    m_Opponents.UpdateProvocation(step, m_Battlefield);
    m_Opponents.Update(step, m_Battlefield);

    const WingmenLeader leader = DescribeLeader();
    const PlayerMech& mech = m_Player.Mech;
    const int medium = mech.FindClass("Medium");
    const ControlProfile* profile = m_Player.Controls.Profiles.CurrentProfile();
    // Without a Medium class nobody forms up, but wingmen already there are still updated below.
    if (medium >= 0)
        m_Wingmen.FormUpWingmen(step, leader, mech.Roster[static_cast<std::size_t>(medium)],
                                mech.LoadoutMounts("Medium", mech.LoadoutVariant), profile ? profile->DisplayName : "",
                                m_Battlefield);
    m_Wingmen.Update(step, leader, m_Battlefield);
    m_Units.UpdateUnits(step, m_Battlefield);
}
