/*
 * Takes a three-point route through a RouteFollower and checks the orders of each leg, then
 * holding, release, finish and abandonment. One follower carries its progress from check to check,
 * so their order matters.
 */
#include "Checks/KyrellMissionFixtures.h"

#include "Missions/RouteFollower.h"

void CheckRoutes(Checker& checker) {
    const KyrellWingmenTuning tuning;
    WingmanOrders base;
    base.Reset(tuning);
    RouteFollower route;
    // Per point: position, advance code, battle code. As the checks show, 1 is a walking attack, 0
    // keeps the previous code and pace, and 4 is a fast avoid; battle code 2 is B, 0 none.
    const std::vector<RoutePoint> points{{{0, 0, 100}, 1, 0}, {{50, 0, 200}, 0, 0}, {{100, 0, 300}, 4, 2}};
    route.SetRoute(points, base);
    const WingmanOrders& orders = route.Order;
    CheckReport(checker, "leg 1: MoveTo the point, >ATTACK, walk, no battle code, fire at will kept",
                route.IsActive() && orders.Order == SquadOrder::MoveTo && orders.Code == AdvanceCode::Attack &&
                    orders.Pace == SquadPace::Walk && !orders.BattleCodeArmed && orders.FireAtWill &&
                    IsNear(orders.Mark.z, 100, 0.0001f));
    const bool second = route.Advance().has_value();
    CheckReport(checker, "leg 2 (Keep): the previous code and pace at the next point",
                second && orders.Code == AdvanceCode::Attack && orders.Pace == SquadPace::Walk &&
                    IsNear(orders.Mark.x, 50, 0.0001f) && IsNear(orders.Mark.z, 200, 0.0001f));
    const bool third = route.Advance().has_value();
    // A copy, because orders refers to the follower's live order; the directive at the end needs
    // this held state.
    const WingmanOrders held = orders;
    CheckReport(checker, "leg 3: fast >AVOID with battle code B, holding (not launched)",
                third && orders.Code == AdvanceCode::Avoid && orders.Pace == SquadPace::Run &&
                    route.BattleCode() == 2 && !orders.BattleCodeLaunched && route.IsHolding());

    // A refused Advance returns nothing, just as the one at the route's end does; Finished tells
    // them apart.
    const bool refused = !route.Advance() && route.IsHolding() && !route.Finished;
    route.Order.BattleCodeLaunched = true;
    const bool released = !route.IsHolding();
    CheckReport(checker,
                "arrived at a held leg nothing moves; Launch releases it; arrived at the last point the route is "
                "finished",
                refused && released && !route.Advance() && route.Finished);

    // Starts over at the first leg. A changed FireAtWill is taken into the route's order, whereas
    // a mark moved by 10 counts as a new order and ends the route.
    route.SetRoute(points, base);
    WingmanOrders own = orders;
    own.FireAtWill = false;
    const bool kept = route.KeepsTo(own) && route.IsActive() && !orders.FireAtWill;
    own.Mark.x += 10;
    CheckReport(checker, "an order from the player abandons the route",
                kept && !route.KeepsTo(own) && !route.IsActive() && route.Points.size() == 3);

    const PilotDirective directive = WingmanDirective(held, 0, 2, {}, 0, tuning);
    CheckReport(checker, "a held leg's directive waits for the code (status CODE) at the point",
                directive.Post && IsNear(directive.Post->z, 300, 0.0001f) && directive.AwaitBattleCode);
}
