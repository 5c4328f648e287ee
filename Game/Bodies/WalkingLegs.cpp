#include "Bodies/WalkingLegs.h"

#include "Bodies/BodyParts.h"

#include "Mech/MechState.h"
#include "Physics/VectorMath.h"

#include <unordered_map>

using namespace DirectX;
using Engine::Cross;
using Engine::Dot;
using Engine::Length;
using Engine::Normalize;
using Engine::operator+;
using Engine::operator-;
using Engine::operator*;

namespace {

constexpr float kStepSeconds = 0.35f;  // of a step that isn't part of the walk
constexpr float kStepHeight = 0.35f;   // of the same, in units
constexpr float kCarriedHeight = 0.3f; // of the soles while thrusters or a blow carry the mech, in units
constexpr float kCarrySeconds = 0.1f;  // until they are up there, and down again
constexpr float kCarriedSpeed = 12;    // of the feet to where a carried mech has them, beside its walk, in m/s
constexpr float kTurnLimit = 22;       // degrees that a foot may stand off the legs
constexpr float kDriftLimit = 0.6f;    // how far a foot may stand off its place, in units; turning alone stays below it
constexpr float kStrideLimit = 0.5f;   // the same in a walk
constexpr float kLeftBehind = 1.5f;    // strides from its place at which a foot is no longer this mech's
constexpr std::size_t kMostMemories = 64;
constexpr float kMemorySeconds = 5;

float g_Clock = 0;

enum class FootState : std::uint8_t {
    Planted,
    StepBack, ///< Under the standing mech, over a fixed time.
    CatchUp,  ///< To its place in the walk, over the same time.
    Swing     ///< With the stride.
};

struct RememberedFoot {
    FootState State = FootState::Planted;
    GroundVector Place; ///< Where it stands, or stood when the step began.
    GroundVector Goal;  ///< Of a step that catches up.
    float Heading = 0;
    float StartTime = 0;  ///< Of a step.
    float StartPhase = 0; ///< Of a swing.
    float Lift = 0;       ///< Where the step began, after a swing that broke off.
};

struct FootPlantMemory {
    std::array<RememberedFoot, 2> Feet;
    bool Known = false;
    float Carried = 0;             ///< How far something else than its legs bears the mech, 0..1.
    std::array<XMFLOAT3, 2> Soles; ///< In the last pose, from the mech's position and without their sinking in.
    float Elapsed = 0;             ///< Since then.
    float LastUsed = 0;
};

std::unordered_map<const MechState*, FootPlantMemory> g_Memories;

FootPlantMemory& Recall(const MechState& mech) {
    if (g_Memories.size() > kMostMemories)
        std::erase_if(g_Memories,
                      [](const auto& entry) { return std::abs(g_Clock - entry.second.LastUsed) > kMemorySeconds; });
    FootPlantMemory& memory = g_Memories[&mech];
    const float speed = std::max(mech.DriftSpeed(), mech.KnockTimer > 0 ? mech.KnockVelocity.Length() : 0);
    memory.Elapsed = memory.Known ? std::abs(g_Clock - memory.LastUsed) : kMemorySeconds;
    memory.Carried = MoveToward(memory.Carried, Limit(speed / 3, 0, 1), memory.Elapsed / kCarrySeconds);
    memory.LastUsed = g_Clock;
    return memory;
}

float SideOf(int foot) {
    return foot == 0 ? -1.0f : 1.0f;
}

/// Moves a mech's remembered feet to this moment.
class FootPlanner {
public:
    FootPlanner(const MechState& mech, const LegMeasures& legs, float unit, FootPlantMemory& memory)
        : m_Mech(mech),
          m_Legs(legs),
          m_Unit(unit),
          m_Memory(memory),
          m_Feet(memory.Feet),
          m_CarriedHeight(kCarriedHeight * unit * SmoothStep(memory.Carried) * (1 - SmoothStep(4 * mech.Shake))),
          m_Stride(mech.Class.StrideLength),
          m_Phase(StridePhaseOf(mech)),
          m_WalkShare(WalkShareOf(mech)),
          m_Walking(m_WalkShare >= 0.5f) {
        if (!memory.Known || IsCarried() || IsLeftBehind()) {
            StartAnew();
            memory.Known = true;
        }
        FinishSteps();
        m_Walking ? Walk() : Stand();
    }

    void Place(int index, LegPose& leg) const {
        const RememberedFoot& foot = m_Feet[static_cast<std::size_t>(index)];
        const bool swings = foot.State == FootState::Swing;
        const float share = Progress(foot);
        const GroundVector place = foot.Place + (GoalOf(index) - foot.Place) * share;
        leg.Stepping = foot.State != FootState::Planted;
        leg.Heading = foot.Heading + Wrap180(m_Mech.LegHeading - foot.Heading) * share;
        leg.Lift = !leg.Stepping ? 0
                   : swings      ? m_Legs.StepHeight * m_Unit * std::sin(XM_PI * share)
                                 : kStepHeight * m_Unit * std::sin(XM_PI * StepTime(foot)) + foot.Lift * (1 - share);
        const XMFLOAT3& origin = m_Mech.Position;
        XMFLOAT3 sole{place.X - origin.x, std::max(leg.Lift, m_CarriedHeight), place.Z - origin.z};
        if (IsCarried() || m_Memory.Carried > 0) {
            // What carries the mech breaks its stride off at once; the feet take their time.
            const XMFLOAT3& last = m_Memory.Soles[static_cast<std::size_t>(index)];
            const float speed = kCarriedSpeed + 2 * std::abs(m_Mech.Speed); // a swinging foot is twice as fast
            const float way = Length(sole - last), reach = speed * m_Memory.Elapsed;
            if (way > reach) sole = last + (sole - last) * (reach / way);
        }
        leg.Lift = sole.y;
        const float sink = m_Legs.Sinks ? (1 - Limit(leg.Lift / (0.5f * m_Unit), 0, 1)) * m_Mech.Ground.Sink : 0;
        leg.Foot = {origin.x + sole.x, origin.y + leg.Lift - sink, origin.z + sole.z};
    }

private:
    int NextFoot() const { return m_Mech.LeftNext ? 0 : 1; }

    bool IsCarried() const {
        return m_Mech.Airborne || m_Mech.Held || !m_Mech.PushVelocity.IsZero() || !m_Mech.DriftVelocity.IsZero() ||
               m_Mech.KnockTimer > 0;
    }
    /// The mech was moved away, or another one took its place in memory.
    bool IsLeftBehind() const {
        for (int foot : {0, 1}) {
            const RememberedFoot& known = m_Feet[static_cast<std::size_t>(foot)];
            if (known.State != FootState::Swing && !((known.Place - Standing(foot)).Length() <= kLeftBehind * m_Stride))
                return true;
        }
        return false;
    }

    GroundVector FromLegs(int foot, float forward) const {
        const XMFLOAT3& origin = m_Mech.Position;
        return GroundVector{origin.x, origin.z} +
               RightOf(m_Mech.LegHeading) * (SideOf(foot) * m_Legs.FootOut * m_Unit) +
               ForwardOf(m_Mech.LegHeading) * forward;
    }
    /// A point of the foot's way over the ground, in strides ahead of the mech as it walks.
    GroundVector InStride(int foot, float strides) const {
        return FromLegs(foot, strides * m_Mech.GaitDirection * m_Stride);
    }
    /// Where the foot belongs under a mech that stands, or has all but stopped.
    GroundVector Standing(int foot) const {
        return FromLegs(foot, 0.5f * m_Stride * std::copysign(m_WalkShare, m_Mech.Speed));
    }
    /// Where it belongs at this moment of a walk.
    GroundVector Walking(int foot) const {
        return InStride(foot, foot == NextFoot() ? m_Phase - 0.5f : 0.5f - m_Phase);
    }
    /// Where a swinging foot comes down when the mech walks on as it does.
    GroundVector Landing(int foot) const { return InStride(foot, 1.5f - m_Phase); }
    GroundVector GoalOf(int foot) const {
        const RememberedFoot& known = m_Feet[static_cast<std::size_t>(foot)];
        return known.State == FootState::Swing     ? Landing(foot)
               : known.State == FootState::CatchUp ? known.Goal
                                                   : Standing(foot);
    }

    float StepTime(const RememberedFoot& foot) const { return Limit((g_Clock - foot.StartTime) / kStepSeconds, 0, 1); }
    float Progress(const RememberedFoot& foot) const {
        if (foot.State == FootState::Planted) return 0;
        if (foot.State != FootState::Swing) return SmoothStep(StepTime(foot));
        return SmoothStep((m_Phase - foot.StartPhase) / std::max(0.05f, 1 - foot.StartPhase));
    }

    void Plant(int foot, const GroundVector& place) {
        m_Feet[static_cast<std::size_t>(foot)] = {.Place = place, .Heading = m_Mech.LegHeading};
    }
    /// As if the mech had stood or walked like this before.
    void StartAnew() {
        for (int foot : {0, 1}) Plant(foot, m_Walking ? Walking(foot) : Standing(foot));
        if (!m_Walking) return;
        RememberedFoot& next = m_Feet[static_cast<std::size_t>(NextFoot())];
        next.State = FootState::Swing;
        next.Place = InStride(NextFoot(), -0.5f - m_Phase);
    }
    void StepBack(RememberedFoot& foot) {
        foot.State = FootState::StepBack;
        foot.StartTime = g_Clock;
    }
    void CatchUp(RememberedFoot& foot, const GroundVector& goal) {
        foot.State = FootState::CatchUp;
        foot.StartTime = g_Clock;
        foot.Goal = goal;
    }

    void FinishSteps() {
        for (int foot : {0, 1}) {
            RememberedFoot& known = m_Feet[static_cast<std::size_t>(foot)];
            if (known.State == FootState::Planted) continue;
            if (known.State == FootState::Swing) {
                if (m_Walking && foot != NextFoot()) Plant(foot, Walking(foot));
                continue;
            }
            known.StartTime = std::min(known.StartTime, g_Clock); // the clock may be set back
            if (StepTime(known) >= 1) Plant(foot, GoalOf(foot));
        }
    }

    /// The next foot swings with the stride. The other one stands; when it is out of place, as at the start of a walk,
    /// it steps there first.
    void Walk() {
        const int nextFoot = NextFoot(), supportFoot = 1 - nextFoot;
        RememberedFoot& next = m_Feet[static_cast<std::size_t>(nextFoot)];
        RememberedFoot& support = m_Feet[static_cast<std::size_t>(supportFoot)];
        if (next.State != FootState::Planted || support.State != FootState::Planted) return;
        const auto isOff = [&](const RememberedFoot& foot, const GroundVector& place) {
            return (foot.Place - place).Length() > kStrideLimit * m_Unit;
        };
        if (isOff(support, Walking(supportFoot))) return CatchUp(support, Walking(supportFoot));

        // With little of the stride left, a swing would be a leap.
        if (m_Phase > 0.5f && (1 - m_Phase) * m_Stride < kStepSeconds * std::abs(m_Mech.Speed)) {
            if (isOff(next, Landing(nextFoot))) CatchUp(next, Landing(nextFoot));
            return;
        }
        next.State = FootState::Swing;
        next.StartPhase = m_Phase;
    }

    /// One foot at a time steps back under the mech.
    void Stand() {
        for (int foot : {0, 1}) {
            RememberedFoot& known = m_Feet[static_cast<std::size_t>(foot)];
            if (known.State == FootState::Swing) {
                // The mech stopped in mid-stride: the foot goes down from where it is.
                LegPose leg;
                Place(foot, leg);
                known.Place = {leg.Foot.x, leg.Foot.z};
                known.Heading = leg.Heading;
                known.Lift = leg.Lift;
                StepBack(known);
            }
            if (known.State != FootState::Planted) return;
        }
        const float first = Discomfort(0), second = Discomfort(1);
        if (std::max(first, second) > 1) StepBack(m_Feet[first > second ? 0 : 1]);
    }

    /// Above 1 the foot wants to step.
    float Discomfort(int foot) const {
        const RememberedFoot& known = m_Feet[static_cast<std::size_t>(foot)];
        const float drift = (known.Place - Standing(foot)).Length();
        return std::max(std::abs(Wrap180(m_Mech.LegHeading - known.Heading)) / kTurnLimit,
                        drift / (kDriftLimit * m_Unit + 0.5f * m_Stride * m_WalkShare));
    }

    const MechState& m_Mech;
    const LegMeasures& m_Legs;
    float m_Unit;
    const FootPlantMemory& m_Memory;
    std::array<RememberedFoot, 2>& m_Feet;
    float m_CarriedHeight; ///< The least of the soles. After a landing the mech slides on them.
    float m_Stride, m_Phase, m_WalkShare;
    bool m_Walking;
};

/// Bends the knee ahead, and turns the bend outwards as far as it takes to keep the knee above the ground.
void BendKnee(LegPose& leg, float bone, float side, float heading, float lowest) {
    const GroundVector right = RightOf(heading), forward = ForwardOf(heading);
    leg.Hinge = {right.X, 0, right.Z};
    leg.Knee = BendJoint(leg.Hip, leg.Ankle, bone, {forward.X, 0, forward.Z});
    if (leg.Knee.y >= lowest) return;

    // The knee may be anywhere on a circle about the line from the hip to the ankle.
    const XMFLOAT3 axis = Normalize(leg.Ankle - leg.Hip);
    const XMFLOAT3 centre = leg.Hip + axis * Dot(leg.Knee - leg.Hip, axis), ahead = leg.Knee - centre;
    const XMFLOAT3 outward = Cross(axis, ahead) * -side;
    const float swing = std::hypot(ahead.y, outward.y);
    if (swing == 0) return;
    float top = std::atan2(outward.y, ahead.y);
    if (top < 0) top += XM_2PI;
    const float angle = Limit(top - std::acos(Limit((lowest - centre.y) / swing, -1, 1)), 0, XM_PIDIV2);
    leg.Knee = centre + ahead * std::cos(angle) + outward * std::sin(angle);
    leg.Hinge = Normalize(leg.Hinge * std::cos(angle) + Cross(axis, leg.Hinge) * (-side * std::sin(angle)));
}

} // namespace

float AnimationClock() {
    return g_Clock;
}

void SetAnimationClock(float seconds) {
    g_Clock = seconds;
}

float HingeHeading(const LegPose& leg) {
    return std::atan2(-leg.Hinge.z, leg.Hinge.x) * kDegreesPerRadian;
}

float WalkShareOf(const MechState& mech) {
    if (mech.Stance != MechStance::Free && mech.Stance != MechStance::PoweredDown) return 0;
    return std::min(1.0f, 2 * std::abs(mech.Speed));
}

float StridePhaseOf(const MechState& mech) {
    return mech.Class.StrideLength > 0 ? Limit(mech.StepDistance / mech.Class.StrideLength, 0, 1) : 0;
}

std::array<LegPose, 2> PoseLegs(const MechState& mech, const LegMeasures& legs, float unit, float hip) {
    FootPlantMemory& memory = Recall(mech);
    const FootPlanner planner(mech, legs, unit, memory);
    const GroundVector right = RightOf(mech.LegHeading);
    const XMFLOAT3& origin = mech.Position;
    std::array<LegPose, 2> poses;
    for (int foot : {0, 1}) {
        LegPose& leg = poses[static_cast<std::size_t>(foot)];
        planner.Place(foot, leg);
        memory.Soles[static_cast<std::size_t>(foot)] = {leg.Foot.x - origin.x, leg.Lift, leg.Foot.z - origin.z};
        const float out = SideOf(foot) * legs.HipOut * unit;
        leg.Hip = {origin.x + right.X * out, origin.y + hip, origin.z + right.Z * out};
        leg.Ankle = {leg.Foot.x, leg.Foot.y + legs.AnkleHeight * unit, leg.Foot.z};
        BendKnee(leg, legs.Bone * unit, SideOf(foot), mech.LegHeading, origin.y + legs.KneeClearance * unit);
    }
    return poses;
}

void ForgetFootPlants(const MechState& mech) {
    g_Memories.erase(&mech);
}
