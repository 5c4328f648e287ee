/*
 * Turns the squad's standing orders and the leader's state into what each wingman should do.
 * WingmanDirective takes the post from FormationSlot and the throttle from PaceCap and adds the
 * rules of fire, while ChooseTarget and CoverPoint answer separately whom to fight and where to
 * shield the leader. These keep no state of their own, so equal input gives equal answers. The
 * radial does keep state: its Update has to run while the button is held and once more at the
 * release, which yields the result.
 */
#include "AI/WingmanOrders.h"

#include "AI/PilotMath.h"

using DirectX::XMFLOAT3;

std::string_view SquadOrderName(SquadOrder order) {
    constexpr std::string_view kNames[] = {"RALLY", "ATTACK", "SCATTER", "HALT", "RETREAT", "MOVE TO"};
    const auto index = static_cast<std::size_t>(order);
    // A value outside the enum reads as RALLY; a negative one becomes a huge index and ends there
    // too.
    return kNames[index < std::size(kNames) ? index : 0];
}

std::string_view AdvanceCodeName(AdvanceCode code) {
    return code == AdvanceCode::Avoid ? ">AVOID" : ">ATTACK";
}

void WingmanOrders::Reset(const KyrellWingmenTuning& tuning) {
    *this = {};
    Code = tuning.AdvanceCode >= 0.5f ? AdvanceCode::Avoid : AdvanceCode::Attack;
    FireAtWill = tuning.FireAtWill >= 0.5f;
}

void WingmanOrders::LeaveRoute() {
    Pace = SquadPace::Free;
    BattleCodeArmed = BattleCodeLaunched = false;
}

int WingmanOrders::ChooseTarget(std::span<const HostileContact> contacts, int leaderLock, const XMFLOAT3& position,
                                const KyrellWingmenTuning& tuning) const {
    const bool attacks = Order == SquadOrder::Attack;
    const auto isUsable = [&](int id, bool dummies) {
        const auto contact = std::ranges::find(contacts, id, &HostileContact::Id);
        return contact != contacts.end() && contact->IsUsable() && (dummies || !contact->IsDummy);
    };
    // A dummy counts here, and as the leader's lock under an attack order, but the search for the
    // nearest below passes dummies over.
    if (attacks && TargetId >= 0 && isUsable(TargetId, true)) return TargetId;
    if (leaderLock >= 0 && isUsable(leaderLock, attacks)) return leaderLock;

    int nearest = -1;
    // An attack order searches practically without limit, other orders up to twice the engage
    // range.
    float least = attacks ? 1e9f : 2 * tuning.EngageMeters;
    for (const HostileContact& contact : contacts) {
        if (!contact.IsUsable() || contact.IsDummy) continue;
        const float distance = GroundDistance(position, contact.Position());
        // Of two at equal distance the first listed stays, so the choice doesn't flicker; somebody
        // exactly at the limit still counts while nobody is chosen.
        if (distance > least || (distance == least && nearest >= 0)) continue;
        least = distance;
        nearest = contact.Id;
    }
    return nearest;
}

std::optional<XMFLOAT3> FormationSlot(const WingmanOrders& orders, int i, int n, const LeaderState& leader,
                                      const KyrellWingmenTuning& tuning) {
    const auto pair = static_cast<float>(i / 2);
    const float side = i % 2 ? 1.0f : -1.0f;
    // Centres the line on the leader: three wingmen 40 m apart stand at -40, 0 and 40.
    const float across = (static_cast<float>(i) - static_cast<float>(std::max(n, 1) - 1) / 2) * tuning.SpreadMeters;
    const auto place = [&](const XMFLOAT3& from, float right, float back) {
        const XMFLOAT3 point = Offset(from, leader.Heading, -back, right);
        return XMFLOAT3{point.x, 0, point.z};
    };
    switch (orders.Order) {
    case SquadOrder::Attack:
    case SquadOrder::Halt:
        return std::nullopt;
    case SquadOrder::Scatter: {
        // The first pair goes out at 90 degrees, straight to the sides; the second at 135,
        // sideways and back in equal parts.
        const float angle = (pair * 45 + 90) * kRadiansPerDegree;
        return place(leader.Position, std::sin(angle) * tuning.ScatterMeters * side,
                     -std::cos(angle) * tuning.ScatterMeters);
    }
    case SquadOrder::Retreat:
        return place(leader.Position, across, tuning.RetreatMeters);
    case SquadOrder::MoveTo:
        return place(orders.Mark, across, 0);
    case SquadOrder::Rally:
        break;
    }
    // A wedge: wingmen 0 and 1 stand one formation distance away, left and right, 2 and 3 stand
    // two.
    const float distance = (pair + 1) * tuning.FormationMeters;
    const float angle = tuning.FormationAngleDegrees * kRadiansPerDegree;
    return place(leader.Position, std::sin(angle) * distance * side, std::cos(angle) * distance);
}

float PaceCap(const WingmanOrders& orders, const LeaderState& leader, float slotDistance,
              const KyrellWingmenTuning& tuning) {
    if (orders.Pace == SquadPace::Walk) return 0.5f;
    const bool matches = orders.Pace == SquadPace::Free && tuning.MatchPace >= 0.5f &&
                         orders.Order == SquadOrder::Rally && slotDistance <= 1.5f * tuning.FormationMeters;
    // A little more than the leader's share lets a straggler close up: 0.4 gives 0.55. Beside a
    // standing leader the cap is still a third, or nobody could reach his slot.
    return matches ? Limit(leader.PaceShare + 0.15f, 1 / 3.0f, 1) : 1;
}

XMFLOAT3 CoverPoint(int i, int n, const LeaderState& leader, const std::optional<XMFLOAT3>& threat,
                    const KyrellWingmenTuning& tuning) {
    // A threat within a metre gives no useful bearing, so the leader's heading serves.
    const bool known = threat && GroundDistance(leader.Position, *threat) > 1;
    const float heading = known ? BearingTo(leader.Position, *threat) : leader.Heading;
    const float across = (static_cast<float>(i) - static_cast<float>(std::max(n, 1) - 1) / 2) * tuning.SpreadMeters;
    return Offset(leader.Position, heading, tuning.CoverMeters, across);
}

PilotDirective WingmanDirective(const WingmanOrders& orders, int i, int n, const LeaderState& leader,
                                float slotDistance, const KyrellWingmenTuning& tuning) {
    const bool attacks = orders.Order == SquadOrder::Attack;
    // An attack order overrides the Avoid code, but not a squad told to hold fire.
    const bool free = orders.FireAtWill && (orders.Code == AdvanceCode::Attack || attacks);
    return {.Post = FormationSlot(orders, i, n, leader, tuning),
            .PostMoves = orders.Order != SquadOrder::MoveTo,
            .ArrivalRadius = tuning.FormationSlackMeters,
            .SpeedScale = PaceCap(orders, leader, slotDistance, tuning),
            .Halt = orders.Order == SquadOrder::Halt,
            .Chase = attacks,
            .ChaseRange = tuning.AttackRangeMeters,
            .WeaponsFree = free,
            .ReturnFire = orders.FireAtWill && !free,
            .ReturnFireSeconds = tuning.ReturnFireSeconds,
            .EngageRange = tuning.EngageMeters,
            .MemorySeconds = tuning.ReturnSeconds,
            .CoverShots = tuning.UseCover >= 0.5f,
            .AwaitBattleCode = orders.BattleCodeArmed && !orders.BattleCodeLaunched};
}

float FriendlyFireFactor(const KyrellWingmenTuning& tuning) {
    return Limit(tuning.FriendlyFire, 0, 1);
}

SquadOrderRadial::Result SquadOrderRadial::Update(const Input& input, const KyrellWingmenTuning& tuning) {
    if (!Open) {
        if (!input.Held) return {};
        *this = {};
        Open = true;
    }
    HeldSeconds += std::max(0.0f, input.Dt);
    m_MouseX += input.MouseX;
    m_MouseY += input.MouseY;

    const float stick = std::hypot(input.StickX, input.StickY), mouse = std::hypot(m_MouseX, m_MouseY);
    // The stick goes before the mouse. With neither past its threshold the last direction stays,
    // so letting the stick spring back keeps the slice.
    if (stick > tuning.RadialDeadZone) {
        DirectionX = input.StickX / stick;
        DirectionY = input.StickY / stick;
    } else if (mouse >= std::max(0.1f, tuning.RadialMouseDegrees)) {
        DirectionX = m_MouseX / mouse;
        DirectionY = m_MouseY / mouse;
    }
    if (DirectionX != 0 || DirectionY != 0) {
        float angle = std::atan2(DirectionX, DirectionY) * kDegreesPerRadian;
        if (angle < 0) angle += 360;
        // Half a slice is added so that slice 0 is centred on the top: 350 degrees gives 372.5 /
        // 45, floored to 8, which wraps to 0.
        Slice = static_cast<int>(std::floor((angle + 22.5f) / 45)) % kNoSlice;
    }
    if (input.Held) return {};

    Open = false;
    if (Consumed) return {};
    return {.Picked = Slice != kNoSlice,
            .Slice = Slice,
            .Tap = Slice == kNoSlice && HeldSeconds <= tuning.RadialTapSeconds};
}
