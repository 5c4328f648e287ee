/*
 * Compares the collision world with a plain list of the same map's boxes, asking both the same
 * questions and requiring the same answers within small tolerances. MapComparison loads a map,
 * checks that the colliders match, settles the dummies and then compares shots, fire lines and
 * camera sweeps before it times a heavy frame. All its random places and directions come from one
 * generator, so the order of the draws is part of the test. CheckBerm looks separately at one
 * piece of cover on the proving ground.
 */
#include "Checks/ClassChecks.h"

#include "Checks/BoxLevel.h"
#include "Checks/ClassFixtures.h"

#include "Combat/WeaponSystem.h"
#include "Controls/ChaseCamera.h"
#include "Mech/BodyGeometry.h"
#include "Mech/GameLog.h"
#include "Mech/WorldCast.h"
#include "Physics/VectorMath.h"
#include "World/GameWorld.h"

#include <tuple>

using DirectX::XMFLOAT3;
using Engine::operator-;
using Engine::operator+;
using Engine::operator*;

namespace {

// Height at which shots are aimed at a dummy's torso, whatever the y of its position.
constexpr float kTorsoHeight = 8.3f;
constexpr int kFrames = 1000;

/// The level as the game asks it.
struct WorldLevel {
    // The three methods answer the same questions as those of BoxLevel and take the same
    // arguments, so TimeFrames can be given either level.
    std::optional<Hit> Cast(const XMFLOAT3& origin, const XMFLOAT3& direction, float maxDistance,
                            std::span<const HitTarget> targets) const {
        return CastRay(origin, direction, maxDistance, &World, targets);
    }
    bool IsFireLineBlocked(const XMFLOAT3& from, const XMFLOAT3& to, std::span<const SectionBox> ownBoxes) const {
        // The leading colons reach the free function, which this method's own name would otherwise
        // hide.
        return ::IsFireLineBlocked(from, to, {.Collision = &World, .OwnBoxes = ownBoxes});
    }
    float CameraClearance(const XMFLOAT3& start, const XMFLOAT3& direction, float distance, float margin) const {
        return ChaseCamera::Clearance(World, start, direction, distance, margin);
    }

    // Only a reference, so the collision world has to outlive this object.
    const Engine::CollisionWorld& World;
};

// Leaves out distance and normal, which the callers compare with tolerances of their own.
bool StrikeTheSame(const Hit& a, const Hit& b) {
    return a.TargetId == b.TargetId && a.Section == b.Section && a.Facing == b.Facing;
}

/// What every frame of a hard fight asks of the level.
struct FiringFrame {
    struct Ray {
        XMFLOAT3 Start, Direction;
    };

    XMFLOAT3 Aim;
    std::array<Ray, 32> Shells;
    XMFLOAT3 Camera;
};
// Comes to 38: one ray for the aim, two for each of the two arms, one more cast from the left arm,
// and the 32 shells. It is used for the log only.
constexpr int kRaysPerFrame = 1 + 2 * 2 + 1 + 32;

/// One map, asked through the collision world and through the list of its boxes.
class MapComparison {
public:
    // The boom's length is that of the camera's whole offset: 12 back, 4 up and 3 aside give 13.
    // The class and the name are kept by reference and view, so they must outlive the comparison.
    MapComparison(Checker& checker, const MechClass& mechClass, const CameraTuning& camera, std::string_view name)
        : m_Checker(checker),
          m_Class(mechClass),
          m_Name(name),
          m_BoomMargin(camera.CollisionMargin),
          m_BoomLength(Engine::Length({camera.Distance, camera.Height, camera.RightOffset})) {}

    void Run();

private:
    // The message is formatted first and then put behind the map's name, so each line tells which
    // map it is about.
    template <typename... Arguments>
    void Report(bool ok, fmt::format_string<Arguments...> format, Arguments&&... arguments) {
        CheckReport(m_Checker,
                    fmt::format("{}: {}", m_Name, fmt::format(format, std::forward<Arguments>(arguments)...)), ok);
    }
    void PlaceDummies();

    XMFLOAT3 RandomPoint(float low, float high);
    XMFLOAT3 RandomPointIn(const Aabb& box);
    XMFLOAT3 RandomDirection(float steepest);
    const Aabb& RandomBox() { return m_Boxes.Boxes[m_Random.Index(m_Boxes.Boxes.size())]; }

    void CompareColliders();
    void CompareShots();
    void CompareShot(const XMFLOAT3& start, const XMFLOAT3& direction, float maxDistance);
    void CompareFromSpawn();
    void CompareFireLines();
    void CompareCamera();
    void TimeFrames();
    template <typename Level>
    float TimeFrames(const Level& level, std::span<const FiringFrame> frames, const TargetMech& shooter);

    Checker& m_Checker;
    const MechClass& m_Class;
    std::string_view m_Name;
    float m_BoomMargin, m_BoomLength;

    GameWorld m_World;
    // Refers to m_World's collision world, so it is declared after it.
    WorldLevel m_Level{m_World.Collision};
    BoxLevel m_Boxes;
    TargetDummies m_Dummies;
    std::vector<HitTarget> m_Targets;
    // The bounds start inside out, so the first box or dummy that is covered sets all four.
    float m_MinX = 1e9f, m_MinZ = 1e9f, m_MaxX = -1e9f, m_MaxZ = -1e9f;
    // All comparisons draw from this one generator; adding a draw or changing their order changes
    // every later shot.
    CheckRandom m_Random{29};

    int m_Shots = 0, m_Misses = 0, m_OnBuildings = 0, m_OnDummies = 0, m_Differences = 0;
    float m_Apart = 0;
    std::string m_FirstDifference;
    float m_Sum = 0; ///< Of all timed answers, so that none is left out.
};

void MapComparison::Run() {
    // A map that doesn't load is reported as a failure, and nothing else is asked of it.
    if (!m_World.LoadMap(FindMapPath(m_Name))) return Report(false, "the map loads");
    m_Boxes.Boxes = BoxLevel::ReadBoxes(m_World);
    CompareColliders();
    // Must come before the shots: it fills the targets and sets the bounds from which RandomPoint
    // draws.
    PlaceDummies();
    CompareShots();
    CompareFromSpawn();
    // Both comparisons pick a random box and can't do so from an empty list.
    if (!m_Boxes.Boxes.empty()) {
        CompareFireLines();
        CompareCamera();
    }
    TimeFrames();
}

// The two lists may hold the boxes in different orders, so both are sorted by their corners and
// then compared pair by pair.
void MapComparison::CompareColliders() {
    const auto order = [](const Aabb& a, const Aabb& b) {
        const auto key = [](const Aabb& box) {
            return std::tuple(box.Min.x, box.Min.y, box.Min.z, box.Max.x, box.Max.y, box.Max.z);
        };
        return key(a) < key(b);
    };
    std::vector<Aabb> expected = m_Boxes.Boxes, found;
    bool plain = true;
    for (const Engine::ColliderDesc& collider : m_World.Collision.Colliders()) {
        if (!collider.IsLive()) continue;
        // Every live collider has to be a resting box without rotation, since a turned one could
        // have the same bounds and yet be hit differently. One exception clears the flag for good.
        plain = plain && collider.Shape.Kind == Engine::ShapeKind::Box && !collider.Moving && collider.Rotation.w == 1;
        found.push_back(collider.Shape.WorldBounds(collider.GetPose()));
    }
    std::ranges::sort(expected, order);
    std::ranges::sort(found, order);
    const auto near = [](const XMFLOAT3& a, const XMFLOAT3& b) {
        return IsNear(a.x, b.x) && IsNear(a.y, b.y) && IsNear(a.z, b.z);
    };
    // Lists of different lengths are unequal too, so a missing or additional collider fails the
    // check.
    const bool same = std::ranges::equal(
        expected, found, [&](const Aabb& a, const Aabb& b) { return near(a.Min, b.Min) && near(a.Max, b.Max); });
    Report(plain && same && !found.empty(), "its {} colliders are in the collision world as the same boxes ({} there)",
           expected.size(), found.size());
}

void MapComparison::PlaceDummies() {
    m_Dummies.Placements = m_World.Dummies;
    m_Dummies.Class = m_Class;
    m_Dummies.Reset();
    // The dummies run for five seconds before their targets are taken. After that they stand
    // still, so both levels are asked about the same targets.
    for (float time = 0; time < 5; time += kCheckStep) m_Dummies.Update(kCheckStep, m_Boxes.Boxes, m_World.HalfExtent);
    m_Targets = m_Dummies.Targets();

    constexpr float kMargin = 40;
    // Widens the ground bounds by 40 on every side, so that shots also start outside the outermost
    // boxes and dummies.
    const auto cover = [&](const XMFLOAT3& low, const XMFLOAT3& high) {
        m_MinX = std::min(m_MinX, low.x - kMargin);
        m_MinZ = std::min(m_MinZ, low.z - kMargin);
        m_MaxX = std::max(m_MaxX, high.x + kMargin);
        m_MaxZ = std::max(m_MaxZ, high.z + kMargin);
    };
    for (const Aabb& box : m_Boxes.Boxes) cover(box.Min, box.Max);
    for (const TargetDummy& dummy : m_Dummies.Dummies)
        cover(dummy.Controller.State().Position, dummy.Controller.State().Position);
}

// The lists below draw their numbers from left to right.

XMFLOAT3 MapComparison::RandomPoint(float low, float high) {
    return RandomPointIn({{m_MinX, low, m_MinZ}, {m_MaxX, high, m_MaxZ}});
}
XMFLOAT3 MapComparison::RandomPointIn(const Aabb& box) {
    return {m_Random.Between(box.Min.x, box.Max.x), m_Random.Between(box.Min.y, box.Max.y),
            m_Random.Between(box.Min.z, box.Max.z)};
}
XMFLOAT3 MapComparison::RandomDirection(float steepest) {
    // The limit applies before normalising and is not an angle: (1, 0.4, 0) becomes about (0.93,
    // 0.37, 0).
    return Engine::Normalize({m_Random.Between(-1, 1), m_Random.Between(-steepest, steepest), m_Random.Between(-1, 1)});
}

// ---- Shots ---------------------------------------------------------------------------------------------------------

void MapComparison::CompareShot(const XMFLOAT3& start, const XMFLOAT3& direction, float maxDistance) {
    // Asks both levels for the same shot and sorts the answer into a miss, a hit on a building, a
    // hit on a dummy or a difference. One level hitting where the other misses is a difference as
    // well.
    const std::optional<Hit> boxes = m_Boxes.Cast(start, direction, maxDistance, m_Targets);
    const std::optional<Hit> world = m_Level.Cast(start, direction, maxDistance, m_Targets);
    ++m_Shots;
    if (!boxes && !world) {
        ++m_Misses;
        return;
    }
    if (boxes && world) {
        const float apart = std::abs(boxes->Distance - world->Distance);
        // Taken before the comparison, so the reported maximum includes shots that turn out to
        // differ.
        m_Apart = std::max(m_Apart, apart);
        // The tolerance grows with the distance: 1 mm close by, 11 mm at 1000 m. The normals may
        // be apart by about 2.5 degrees.
        if (StrikeTheSame(*boxes, *world) && apart <= boxes->Distance * 1e-5f + 0.001f &&
            Engine::Dot(boxes->Normal, world->Normal) > 0.999f) {
            ++(boxes->TargetId < 0 ? m_OnBuildings : m_OnDummies);
            return;
        }
    }
    // Every difference is counted, but only the first is written out, which is enough to repeat
    // that shot.
    if (m_Differences++ > 0) return;
    const auto text = [](const std::optional<Hit>& hit) {
        return hit ? fmt::format("{:.3f} m", hit->Distance) : std::string("miss");
    };
    m_FirstDifference =
        fmt::format(" (first: from {:.2f} {:.2f} {:.2f} along {:.3f} {:.3f} {:.3f}: {} against {})", start.x, start.y,
                    start.z, direction.x, direction.y, direction.z, text(boxes), text(world));
}

// Fires four kinds of shots: in any direction, at a point in a building, near a part of a dummy,
// and short ones of 1 to 12 m that test the end of a ray.
void MapComparison::CompareShots() {
    constexpr int kShots = 4000;
    constexpr float kFar = 1500;
    for (int shot = 0; shot < kShots; ++shot) {
        // Drawn in a statement of its own, because the order in which a call's arguments are
        // evaluated is not fixed and would change which numbers go where.
        const XMFLOAT3 direction = RandomDirection(0.4f);
        CompareShot(RandomPoint(0.5f, 20), direction, kFar);
    }
    for (int shot = 0; shot < kShots && !m_Boxes.Boxes.empty(); ++shot) {
        const XMFLOAT3 start = RandomPoint(0.5f, 20);
        CompareShot(start, Engine::Normalize(RandomPointIn(RandomBox()) - start), kFar);
    }
    for (int shot = 0; shot < kShots && !m_Targets.empty(); ++shot) {
        const HitTarget& target = m_Targets[m_Random.Index(m_Targets.size())];
        const XMFLOAT3& centre = target.Boxes[m_Random.Index(target.BoxCount)].Centre;
        const XMFLOAT3 start = RandomPoint(0.5f, 20);
        // Up to 1 m off the box's centre on each axis, so that some shots graze the part or pass
        // it.
        const XMFLOAT3 aim = centre + RandomPointIn({{-1, -1, -1}, {1, 1, 1}});
        CompareShot(start, Engine::Normalize(aim - start), kFar);
    }
    for (int shot = 0; shot < kShots; ++shot) {
        const float length = m_Random.Between(1, 12);
        const XMFLOAT3 direction = RandomDirection(0.4f);
        CompareShot(RandomPoint(0.5f, 20), direction, length);
    }
    // The minimum numbers of hits keep the check from passing on shots that mostly miss, where the
    // levels would agree without showing much.
    Report(m_Differences == 0 && m_OnBuildings > 1000 && m_OnDummies > 400,
           "{} shots land where they did on the boxes ({} on buildings, {} on dummies, {} misses; {:.5f} m apart at "
           "most){}",
           m_Shots, m_OnBuildings, m_OnDummies, m_Misses, m_Apart, m_FirstDifference);
}

// Fires one shot from the spawn's right arm at each dummy's torso.
void MapComparison::CompareFromSpawn() {
    const XMFLOAT3 muzzle =
        BodyPoint(PlaceMech(m_Class, m_World.Spawn, m_World.SpawnHeading).State(), MechSection::RightArm);
    int onDummies = 0, onCover = 0;
    for (const TargetDummy& dummy : m_Dummies.Dummies) {
        const XMFLOAT3 torso{dummy.Controller.State().Position.x, kTorsoHeight, dummy.Controller.State().Position.z};
        const XMFLOAT3 direction = Engine::Normalize(torso - muzzle);
        const std::optional<Hit> boxes = m_Boxes.Cast(muzzle, direction, 1800, m_Targets);
        const std::optional<Hit> world = m_Level.Cast(muzzle, direction, 1800, m_Targets);
        // A shot on which the levels disagree, or that hits nothing, is in neither count. The sum
        // then falls short of the number of dummies and the report fails.
        if (!boxes || !world || !StrikeTheSame(*boxes, *world) || !IsNear(boxes->Distance, world->Distance, 0.01f))
            continue;
        ++(boxes->TargetId >= 0 ? onDummies : onCover);
    }
    const std::size_t count = m_Dummies.Dummies.size();
    Report(onDummies > 0 && static_cast<std::size_t>(onDummies + onCover) == count,
           "from the spawn, shots at the {} dummies land as before ({} on the dummy, {} on cover)", count, onDummies,
           onCover);
}

// Places a shooter close to a random building and asks both levels whether his line of fire is
// blocked.
void MapComparison::CompareFireLines() {
    constexpr int kShots = 2000;
    int blocked = 0, different = 0;
    for (int shot = 0; shot < kShots; ++shot) {
        const Aabb& box = RandomBox();
        const GroundVector way = ForwardOf(m_Random.Between(0, 360));
        // Half of the longer side keeps him out of this box: one of 30 by 10 gives 15, so he
        // stands 19 to 35 from its centre. Other boxes may still be in his way.
        const float half = std::max(box.Max.x - box.Min.x, box.Max.z - box.Min.z) / 2;
        const float distance = m_Random.Between(4, 20) + half;
        const XMFLOAT3 place{(box.Min.x + box.Max.x) / 2 + way.X * distance, 0,
                             (box.Min.z + box.Max.z) / 2 + way.Z * distance};
        const TargetMech shooter(m_Class, place, m_Random.Between(-180, 180), 1);
        const XMFLOAT3 muzzle =
            BodyPoint(shooter.Mech.State(), shot % 2 ? MechSection::LeftArm : MechSection::RightArm);
        const XMFLOAT3 direction = RandomDirection(0.3f);
        const XMFLOAT3 aim = muzzle + direction * m_Random.Between(2, 300);
        const bool isBlocked = m_Level.IsFireLineBlocked(muzzle, aim, shooter.Boxes);
        blocked += isBlocked;
        different += isBlocked != m_Boxes.IsFireLineBlocked(muzzle, aim, shooter.Boxes);
    }
    // Some shots must be blocked, as agreement on free lines alone would prove little.
    Report(different == 0 && blocked > 0, "2000 shots beside buildings blocked as before ({} blocked, {} different)",
           blocked, different);
}

void MapComparison::CompareCamera() {
    constexpr int kPlaces = 4000;
    constexpr float kAround = 20;
    int pulledIn = 0;
    float apart = 0;
    for (int place = 0; place < kPlaces; ++place) {
        const Aabb& box = RandomBox();
        // The start may lie anywhere in the box grown by 20 on the ground, which includes places
        // inside the box itself.
        const XMFLOAT3 start = RandomPointIn(
            {{box.Min.x - kAround, 2, box.Min.z - kAround}, {box.Max.x + kAround, 16, box.Max.z + kAround}});
        const XMFLOAT3 direction =
            Engine::Normalize({m_Random.Between(-1, 1), m_Random.Between(0, 0.5f), m_Random.Between(-1, 1)});
        const float boxes = m_Boxes.CameraClearance(start, direction, m_BoomLength, m_BoomMargin);
        const float world = m_Level.CameraClearance(start, direction, m_BoomLength, m_BoomMargin);
        // Counts places where the boxes shorten the boom by more than 5 cm; at least one is needed
        // for the comparison to mean anything.
        pulledIn += boxes < m_BoomLength - 0.05f;
        apart = std::max(apart, std::abs(boxes - world));
    }
    Report(apart < 0.02f && pulledIn > 0,
           "the camera pulls in as before at 4000 places ({} pulled in; {:.4f} m apart at most)", pulledIn, apart);
}

// ---- Cost ----------------------------------------------------------------------------------------------------------

/// Gives the milliseconds of a frame.
template <typename Level>
float MapComparison::TimeFrames(const Level& level, std::span<const FiringFrame> frames, const TargetMech& shooter) {
    // Plays the prepared frames against one level. Everything that depends on the shooter alone is
    // worked out before the clock starts.
    const XMFLOAT3& spawn = m_World.Spawn;
    const XMFLOAT3 eye{spawn.x, 14, spawn.z - 15}, pivot{spawn.x, 11, spawn.z};
    const XMFLOAT3 right = BodyPoint(shooter.Mech.State(), MechSection::RightArm);
    const XMFLOAT3 left = BodyPoint(shooter.Mech.State(), MechSection::LeftArm);
    const auto cast = [&](const XMFLOAT3& start, const XMFLOAT3& direction, float distance) {
        const std::optional<Hit> hit = level.Cast(start, direction, distance, m_Targets);
        m_Sum += hit ? hit->Distance : 0;
        return hit;
    };
    const double start = ThreadMilliseconds();
    for (const FiringFrame& frame : frames) {
        const std::optional<Hit> seen = cast(eye, frame.Aim, 1500);
        // When the aim ray hits nothing, the arms aim at the ray's far end, 1500 along it.
        const XMFLOAT3 aim = seen ? seen->Point : eye + frame.Aim * 1500;
        // The order follows the data: the arms need the point found by the aim ray, while the
        // shells and the camera use only what the frame holds.
        for (const XMFLOAT3& muzzle : {right, left})
            m_Sum += level.IsFireLineBlocked(muzzle, aim, shooter.Boxes) ? 1.0f : 0.0f;
        cast(left, Engine::Normalize(aim - left), 500);
        for (const FiringFrame::Ray& shell : frame.Shells) cast(shell.Start, shell.Direction, 10);
        m_Sum += level.CameraClearance(pivot, frame.Camera, m_BoomLength, m_BoomMargin);
    }
    // The mean over the frames, so there has to be at least one.
    return static_cast<float>(ThreadMilliseconds() - start) / static_cast<float>(frames.size());
}

void MapComparison::TimeFrames() {
    // All frames are drawn beforehand. Both levels thus get the same work, and the cost of the
    // random numbers stays out of the times.
    std::vector<FiringFrame> frames(kFrames);
    for (FiringFrame& frame : frames) {
        frame.Aim = Engine::Normalize({m_Random.Between(-0.5f, 0.5f), m_Random.Between(-0.05f, 0.02f), 1});
        for (FiringFrame::Ray& shell : frame.Shells) shell = {RandomPoint(1, 15), RandomDirection(0.1f)};
        frame.Camera = Engine::Normalize({m_Random.Between(-0.3f, 0.3f), 0.3f, -1});
    }
    const TargetMech shooter(m_Class, m_World.Spawn, m_World.SpawnHeading, 1);
    // The machine may be busy with other things: the better of two passes tells what the work costs.
    const float first = TimeFrames(m_Level, frames, shooter);
    const float world = std::min(first, TimeFrames(m_Level, frames, shooter));
    const float boxes = TimeFrames(m_Boxes, frames, shooter);
    LogGame("{}: heavy firing frame: {} ray casts and a camera sweep against {} colliders and {} dummies: {:.4f} "
            "ms on the engine's collision world, {:.4f} ms on the boxes before #29",
            m_Name, kRaysPerFrame, m_Boxes.Boxes.size(), m_Targets.size(), world, boxes);
    // Only the collision world's time has a limit; the boxes' time is logged for comparison.
    Report(world < 0.5f, "a heavy firing frame's ray casts take {:.3f} ms (under 0.5)", world);
}

// ---- The proving ground's berm -------------------------------------------------------------------------------------

void CheckBerm(Checker& checker, const MechClass& mechClass) {
    GameWorld world;
    // Returns without a report, because the comparison of the same map already reports a failure
    // to load.
    if (!world.LoadMap(FindMapPath("ProvingGround"))) return;
    TargetDummies dummies;
    dummies.Placements = world.Dummies;
    dummies.Class = mechClass;
    // The dummies are reset but not stepped, so the targets stand as they are placed.
    dummies.Reset();
    const std::vector<HitTarget> targets = dummies.Targets();
    const XMFLOAT3 muzzle = BodyPoint(PlaceMech(mechClass, world.Spawn).State(), MechSection::RightArm);
    bool stopped = false;
    for (const DummyPlacement& dummy : world.Dummies) {
        // Looks for a rotating dummy 300 beyond the spawn along z, give or take 1. Without one,
        // the result stays false and the check fails.
        if (dummy.Motion != DummyMotion::Rotating || !IsNear(dummy.Position.z, world.Spawn.z + 300, 1)) continue;
        const XMFLOAT3 torso{dummy.Position.x, kTorsoHeight, dummy.Position.z};
        const std::optional<Hit> hit =
            CastRay(muzzle, Engine::Normalize(torso - muzzle), 1800, &world.Collision, targets);
        // The shot must hit the level and not a target, at a point nearer than the dummy; a hit on
        // something behind it would not count as cover.
        stopped = hit && hit->TargetId < 0 && hit->Point.z < dummy.Position.z;
    }
    CheckReport(checker,
                "range: the berm in front of the rotating dummy at 300 m takes a shot at its torso from the "
                "firing line",
                stopped);
}

} // namespace

int RunCollisionChecks(const CheckRun& run) {
    const MechClass mechClass = run.MediumAs("Collision");
    Checker checker{mechClass.Name};
    for (const std::string_view map : {"TestGround", "ProvingGround"})
        MapComparison(checker, mechClass, run.Camera, map).Run();
    CheckBerm(checker, mechClass);
    return checker.Failures;
}
