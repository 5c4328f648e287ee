#pragma once

#include "AI/WingmanOrders.h"
#include "Missions/MissionPlan.h"

/// Leads a team along its planned route: one order for each leg.
///
///     follower.SetRoute(plan.TeamAt(0).Points, orders);
///     if (arrived) if (const auto next = follower.Advance()) squad.Orders = *next;
struct RouteFollower {
    void SetRoute(std::vector<RoutePoint> points, const WingmanOrders& baseOrder);
    /// The order of the next leg. Nothing while the team holds, at the end, and without a route.
    std::optional<WingmanOrders> Advance();
    /// What the squad's orders are now. The player may have told it to hold its fire; another place or task takes it
    /// off the route. Gives whether it is still on it.
    bool KeepsTo(const WingmanOrders& squad);
    /// Whether the team waits for its battle code at the end of this leg.
    bool IsHolding() const { return HasRoute && Order.BattleCodeArmed && !Order.BattleCodeLaunched; }
    /// Still on the way.
    bool IsActive() const { return HasRoute && !Finished; }
    /// The point that the team is going to; null without a route.
    const RoutePoint* Target() const;
    /// The battle code of the current leg, 0 for none.
    int BattleCode() const { return HasRoute ? Target()->Battle : 0; }

    std::vector<RoutePoint> Points;
    int Index = 0;
    WingmanOrders Order;
    bool HasRoute = false; ///< Cleared when the player gives an order of his own; the points stay to be seen.
    bool Finished = false;
};

/// The order to go to a point, on top of what holds already.
WingmanOrders RouteLegOrder(const RoutePoint& point, const WingmanOrders& baseOrder);
