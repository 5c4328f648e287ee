/*
 * Turns the player's state into the WingmenLeader that the wingmen take, and passes on his orders
 * and their forming up. DescribeLeader builds that value anew at each call, from the mech and,
 * with Kyrell controls, from the targeting. GiveOrders leaves PicksOrder and HoldsPick in the
 * player's controls and switches off input actions.
 */
#include "Missions/SquadLeader.h"

#include "AI/Sides.h"
#include "AI/Wingmen.h"
#include "Controls/KyrellControlModel.h"
#include "Input/InputSystem.h"
#include "Player/Player.h"

#include <algorithm>

WingmenLeader DescribeLeader(const Player& player) {
    const MechState& mech = player.Mech.Controller.State();
    WingmenLeader leader;
    // A speed of 15 with a top speed of 20 gives a PaceShare of 0.75; the floor of 0.1 avoids a
    // division by zero.
    leader.State = {.Position = mech.Position,
                    .Heading = mech.LegHeading,
                    .PaceShare = mech.Velocity().Length() / std::max(0.1f, mech.TopSpeed()),
                    .Velocity = mech.Velocity(),
                    .ShutDown = !player.Mech.Heat.IsRunning() && !mech.Held && !mech.Destroyed,
                    .Destroyed = mech.Destroyed};
    // Other controls leave these fields at their defaults. The tuning pointers refer to the
    // model's own tuning, not to a copy.
    if (const KyrellControlModel* kyrell = player.Controls.Kyrell()) {
        leader.LockId = player.Targeting.Lock.TargetId;
        leader.Contacts = player.Targeting.Contacts;
        leader.Mark = player.AimPoint;
        leader.Tuning = &kyrell->Tuning().Wingmen;
        leader.SensorTuning = &kyrell->Tuning().Sensors;
        leader.SurpriseFactor = player.SurpriseFactor();
        leader.Smoke = player.Targeting.Sensors.SmokeClouds;
        leader.HalvorneDensity = player.Targeting.Sensors.HalvorneDensity;
    }
    return leader;
}

void GiveOrders(const GameStep& step, Player& player, Wingmen& wingmen, const Battlefield& battlefield) {
    PlayerControls& controls = player.Controls;
    controls.PicksOrder = wingmen.UpdateSquadOrders(step, DescribeLeader(player), battlefield);
    // Until the input's next update.
    const auto silence = [&](std::string_view name) {
        if (Engine::InputAction* action = step.Input.FindAction(name)) action->Active = false;
    };
    if (controls.PicksOrder) silence("CoolantFlush");
    // Who lets go of the menu first still holds the buttons that picked.
    const Engine::InputAction* pick = step.Input.FindAction("OrderPick");
    // Starts only while the menu is open, then lasts until the button comes up. A press begun
    // after the menu has closed doesn't count.
    controls.HoldsPick = pick && pick->IsDown() && (controls.PicksOrder || controls.HoldsPick);
    if (!controls.HoldsPick) return;
    for (const Engine::InputBinding& binding : pick->Bindings)
        for (const Engine::InputAction* other : step.Input.FindConflicts(*pick, binding)) silence(other->Name);
}

void OrderAttack(const Player& player, Wingmen& wingmen, const Battlefield& battlefield) {
    wingmen.Command(SquadCommand::Attack, DescribeLeader(player), battlefield);
}

void FormUpWingmen(const GameStep& step, const Player& player, Wingmen& wingmen, const Sides& sides,
                   const EnemyPilotTuning& pilots, Battlefield& battlefield) {
    const PlayerMech& mech = player.Mech;
    const ControlProfile* profile = player.Controls.Profiles.CurrentProfile();
    // Without a Medium class in the roster nobody forms up.
    if (const int medium = mech.FindClass("Medium"); medium >= 0)
        wingmen.FormUpWingmen(
            step, DescribeLeader(player), mech.Roster[static_cast<std::size_t>(medium)],
            [&] { return mech.LoadoutMounts("Medium", sides.LoadoutOr(mech.LoadoutVariant)); },
            profile ? profile->DisplayName : "", pilots, battlefield);
}
