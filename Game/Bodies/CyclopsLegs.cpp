#include "Bodies/CyclopsLegs.h"

#include "Bodies/BodyParts.h"

#include "Mech/MechController.h"
#include "Physics/VectorMath.h"

#include <unordered_map>

using namespace DirectX;

namespace {

constexpr float kStepSeconds = 0.35f; // of a step that isn't part of the walk
constexpr float kTurnLimit = 22;      // degrees that a foot may stand off the legs
constexpr float kDriftLimit = 0.6f;   // how far a foot may stand off its place, in units; turning alone stays below it
constexpr float kStrideLimit = 0.5f;  // the same in a walk
constexpr float kFootOut = 1.3f, kHipOut = 1.1f, kBone = 2.95f, kAnkleHeight = 0.5f;
constexpr std::size_t kMostMemories = 64;
constexpr float kMemorySeconds = 5;

float g_Clock = 0;

enum class FootState : std::uint8_t {
    Planted,
    Step, ///< Over a fixed time.
    Swing ///< With the stride.
};

struct RememberedFoot {
    FootState State = FootState::Planted;
    GroundVector Place; ///< Where it stands, or stood when the step began.
    float Heading = 0;
    float StartTime = 0;  ///< Of a step.
    float StartPhase = 0; ///< Of a swing.
};

struct FootPlantMemory {
    std::array<RememberedFoot, 2> Feet;
    bool Known = false;
    float LastUsed = 0;
};

std::unordered_map<const MechController*, FootPlantMemory> g_Memories;

FootPlantMemory& Recall(const MechController& mech) {
    if (g_Memories.size() > kMostMemories)
        std::erase_if(g_Memories,
                      [](const auto& entry) { return std::abs(g_Clock - entry.second.LastUsed) > kMemorySeconds; });
    FootPlantMemory& memory = g_Memories[&mech];
    memory.LastUsed = g_Clock;
    return memory;
}

/// Moves a mech's remembered feet to this moment.
class FootPlanner {
public:
    FootPlanner(const MechController& mech, const CyclopsPose& pose, FootPlantMemory& memory)
        : m_Mech(mech),
          m_Pose(pose),
          m_Feet(memory.Feet),
          m_Stride(mech.Class.StrideLength),
          m_Walking(pose.WalkShare >= 0.5f) {
        if (!memory.Known || IsCarried() || IsLeftBehind()) {
            for (int foot : {0, 1}) Plant(foot);
            memory.Known = true;
        }
        FinishSteps();
        m_Walking ? Walk() : Stand();
    }

    void Place(int index, CyclopsLeg& leg) const {
        const RememberedFoot& foot = m_Feet[static_cast<std::size_t>(index)];
        const float share = Progress(foot), unit = m_Pose.Unit;
        const GroundVector target = foot.State == FootState::Swing ? Landing(index) : Target(index);
        const GroundVector place = foot.Place + (target - foot.Place) * share;
        leg.Stepping = foot.State != FootState::Planted;
        leg.Heading = foot.Heading + Wrap180(m_Mech.LegHeading - foot.Heading) * share;
        const float height = foot.State == FootState::Swing ? (0.5f * m_Pose.WalkBlend + 1) * 0.8f : 0.35f;
        leg.Lift = height * unit * std::sin(XM_PI * (foot.State == FootState::Step ? StepTime(foot) : share));
        if (!leg.Stepping) leg.Lift = 0;
        const float sink = (1 - Limit(leg.Lift / (0.5f * unit), 0, 1)) * m_Mech.Ground.Sink;
        leg.Foot = {place.X, m_Mech.Position.y + leg.Lift - sink, place.Z};
    }

private:
    static float Side(int foot) { return foot == 0 ? -1.0f : 1.0f; }
    int NextFoot() const { return m_Mech.LeftNext ? 0 : 1; }

    bool IsCarried() const {
        return m_Mech.Airborne || m_Mech.Held || !m_Mech.PushVelocity.IsZero() || !m_Mech.DriftVelocity.IsZero() ||
               m_Mech.KnockTimer > 0;
    }
    /// The mech was moved away, or another one took its place in memory.
    bool IsLeftBehind() const {
        for (int foot : {0, 1}) {
            const RememberedFoot& known = m_Feet[static_cast<std::size_t>(foot)];
            if (known.State != FootState::Swing && !((known.Place - Standing(foot)).Length() <= m_Stride)) return true;
        }
        return false;
    }

    GroundVector FromLegs(int foot, float forward) const {
        const XMFLOAT3& origin = m_Mech.Position;
        return GroundVector{origin.x, origin.z} + RightOf(m_Mech.LegHeading) * (Side(foot) * kFootOut * m_Pose.Unit) +
               ForwardOf(m_Mech.LegHeading) * forward;
    }
    GroundVector Standing(int foot) const {
        return FromLegs(foot, 0.5f * m_Mech.GaitDirection * m_Stride * m_Pose.WalkShare);
    }
    /// Where the foot belongs at this moment.
    GroundVector Target(int foot) const {
        return m_Walking ? FromLegs(foot, PlaceInStride(m_Mech, Side(foot), 0).Forward) : Standing(foot);
    }
    /// Where a swinging foot comes down when the mech walks on as it does.
    GroundVector Landing(int foot) const {
        return FromLegs(foot, (1.5f - m_Pose.Phase) * m_Mech.GaitDirection * m_Stride);
    }

    float StepTime(const RememberedFoot& foot) const { return Limit((g_Clock - foot.StartTime) / kStepSeconds, 0, 1); }
    float Progress(const RememberedFoot& foot) const {
        if (foot.State == FootState::Step) return SmoothStep(StepTime(foot));
        if (foot.State == FootState::Swing)
            return SmoothStep((m_Pose.Phase - foot.StartPhase) / std::max(0.05f, 1 - foot.StartPhase));
        return 0;
    }

    void Plant(int foot) {
        m_Feet[static_cast<std::size_t>(foot)] = {.Place = Target(foot), .Heading = m_Mech.LegHeading};
    }
    void StartStep(RememberedFoot& foot) {
        foot.State = FootState::Step;
        foot.StartTime = g_Clock;
    }

    void FinishSteps() {
        for (int foot : {0, 1}) {
            RememberedFoot& known = m_Feet[static_cast<std::size_t>(foot)];
            if (known.State == FootState::Step && known.StartTime > g_Clock)
                known.StartTime = g_Clock; // clock set back
            const bool landed = known.State == FootState::Swing && m_Walking && foot != NextFoot();
            if (landed || (known.State == FootState::Step && StepTime(known) >= 1)) Plant(foot);
        }
    }

    /// The next foot swings with the stride. The other one stands; when it is out of place, as at the start of a walk,
    /// it steps there first.
    void Walk() {
        RememberedFoot& next = m_Feet[static_cast<std::size_t>(NextFoot())];
        RememberedFoot& support = m_Feet[static_cast<std::size_t>(1 - NextFoot())];
        if (next.State != FootState::Planted || support.State != FootState::Planted) return;
        if ((support.Place - Target(1 - NextFoot())).Length() > kStrideLimit * m_Pose.Unit) {
            StartStep(support);
            return;
        }
        next.State = FootState::Swing;
        next.StartPhase = m_Pose.Phase;
    }

    /// One foot at a time steps back under the mech.
    void Stand() {
        for (int foot : {0, 1}) {
            RememberedFoot& known = m_Feet[static_cast<std::size_t>(foot)];
            if (known.State == FootState::Swing) {
                // The mech stopped in mid-stride: the foot goes down from where it is.
                CyclopsLeg leg;
                Place(foot, leg);
                known.Place = {leg.Foot.x, leg.Foot.z};
                known.Heading = leg.Heading;
                StartStep(known);
            }
            if (known.State != FootState::Planted) return;
        }
        const float first = Discomfort(0), second = Discomfort(1);
        if (std::max(first, second) > 1) StartStep(m_Feet[first > second ? 0 : 1]);
    }

    /// Above 1 the foot wants to step.
    float Discomfort(int foot) const {
        const RememberedFoot& known = m_Feet[static_cast<std::size_t>(foot)];
        const float drift = (known.Place - Standing(foot)).Length();
        return std::max(std::abs(Wrap180(m_Mech.LegHeading - known.Heading)) / kTurnLimit,
                        drift / (kDriftLimit * m_Pose.Unit + 0.5f * m_Stride * m_Pose.WalkShare));
    }

    const MechController& m_Mech;
    const CyclopsPose& m_Pose;
    std::array<RememberedFoot, 2>& m_Feet;
    float m_Stride;
    bool m_Walking;
};

} // namespace

float AnimationClock() {
    return g_Clock;
}

void SetAnimationClock(float seconds) {
    g_Clock = seconds;
}

CyclopsPose CyclopsLegPose(const MechController& mech) {
    CyclopsPose pose;
    pose.Unit = mech.Class.Height / 12;
    pose.Hip = mech.HipHeight();
    pose.Base = mech.CockpitHeight();
    if (mech.Stance == MechStance::Free || mech.Stance == MechStance::PoweredDown)
        pose.WalkShare = std::min(1.0f, 2 * std::abs(mech.Speed));
    pose.WalkBlend = SmoothStep((std::abs(mech.Speed) / std::max(0.1f, mech.Class.TopSpeed()) - 0.4f) / 0.3f);
    pose.Phase = mech.Class.StrideLength > 0 ? Limit(mech.StepDistance / mech.Class.StrideLength, 0, 1) : 0;

    // It leans into its walk and breathes while it stands.
    pose.WalkLean = 5 * pose.WalkBlend + 1.5f * pose.WalkShare;
    const float breath = 0.025f * pose.Unit * (1 - pose.WalkShare) * std::sin(XM_2PI * 0.22f * g_Clock);
    pose.Legs = HeadingFrame(mech.LegHeading, mech.Position);
    pose.Torso = Pitched(mech.SlumpAngle() - mech.HitJolt + pose.WalkLean, pose.Base,
                         XMMatrixTranslation(0, breath, 0) * HeadingFrame(mech.TorsoHeading, mech.Position));

    const FootPlanner planner(mech, pose, Recall(mech));
    const GroundVector right = RightOf(mech.LegHeading), forward = ForwardOf(mech.LegHeading);
    for (int foot : {0, 1}) {
        CyclopsLeg& leg = pose.Feet[static_cast<std::size_t>(foot)];
        planner.Place(foot, leg);
        const float out = (foot == 0 ? -1.0f : 1.0f) * kHipOut * pose.Unit;
        leg.Hip = {mech.Position.x + right.X * out, mech.Position.y + pose.Hip, mech.Position.z + right.Z * out};
        leg.Ankle = {leg.Foot.x, leg.Foot.y + kAnkleHeight * pose.Unit, leg.Foot.z};
        leg.Knee = BendJoint(leg.Hip, leg.Ankle, kBone * pose.Unit, {forward.X, 0, forward.Z});
    }
    return pose;
}

std::array<CyclopsFoot, 2> CyclopsFootSummary(const MechController& mech) {
    const CyclopsPose pose = CyclopsLegPose(mech);
    std::array<CyclopsFoot, 2> feet;
    for (std::size_t i = 0; i < feet.size(); ++i) {
        const CyclopsLeg& leg = pose.Feet[i];
        feet[i] = {{leg.Foot.x, leg.Foot.y - leg.Lift, leg.Foot.z}, leg.Heading, !leg.Stepping && leg.Lift < 0.01f};
    }
    return feet;
}

void ForgetFootPlants(const MechController& mech) {
    g_Memories.erase(&mech);
}
