/*
 * Turns a planned route into move orders, one leg at a time. KeepsTo should run before Advance: it
 * takes in the squad's current orders, on which the next leg is built.
 */
#include "Missions/RouteFollower.h"

WingmanOrders RouteLegOrder(const RoutePoint& point, const WingmanOrders& baseOrder) {
    WingmanOrders order = baseOrder;
    order.Order = SquadOrder::MoveTo;
    order.Mark = {point.Position.x, 0, point.Position.z};
    order.TargetId = -1;
    order.BattleCodeArmed = point.Battle != 0;
    // Cleared for each leg, or a launch on an earlier one would release this hold too.
    order.BattleCodeLaunched = false;

    const auto code = static_cast<MovementCode>(point.Code);
    // Keep leaves the pace and the advance code as they were.
    if (code == MovementCode::Keep) return order;
    const bool slow = code == MovementCode::SlowAttack || code == MovementCode::SlowAvoid;
    const bool attack = code == MovementCode::SlowAttack || code == MovementCode::FastAttack;
    order.Pace = slow ? SquadPace::Walk : SquadPace::Run;
    order.Code = attack ? AdvanceCode::Attack : AdvanceCode::Avoid;
    return order;
}

void RouteFollower::SetRoute(std::vector<RoutePoint> points, const WingmanOrders& baseOrder) {
    Points = std::move(points);
    Index = 0;
    Finished = false;
    HasRoute = !Points.empty();
    Order = HasRoute ? RouteLegOrder(Points[0], baseOrder) : baseOrder;
}

std::optional<WingmanOrders> RouteFollower::Advance() {
    if (!IsActive() || IsHolding()) return std::nullopt;
    // With three points, index 2 is the last; it stays there, so Target still gives the final
    // point.
    if (Index + 1 >= static_cast<int>(Points.size())) {
        Finished = true;
        return std::nullopt;
    }
    ++Index;
    Order = RouteLegOrder(Points[static_cast<std::size_t>(Index)], Order);
    return Order;
}

bool RouteFollower::KeepsTo(const WingmanOrders& squad) {
    // Once off the route, only SetRoute brings the team back.
    HasRoute = HasRoute && squad.Order == SquadOrder::MoveTo && squad.Mark == Order.Mark;
    // Copying the orders also brings in a launched battle code, which ends the hold.
    if (HasRoute) Order = squad;
    return HasRoute;
}

const RoutePoint* RouteFollower::Target() const {
    return Index >= 0 && Index < static_cast<int>(Points.size()) ? &Points[static_cast<std::size_t>(Index)] : nullptr;
}
