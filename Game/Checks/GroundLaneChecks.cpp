/*
 * Checks ground in three ways: a player walks over the surfaces and the car on the proving ground,
 * slope factors are compared between angles, classes and surfaces, and a drive on neutral ground
 * is compared with one on no ground at all. The lane check works on one Battlefield throughout:
 * the walk changes the world, so the lane's surfaces are read before it and the flattened car
 * after it. The slope check mostly compares computed factors and drives a mech just once, at the
 * end. The neutral check steps two mechs side by side.
 */
#include "Checks/GroundFixtures.h"

#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Player/Player.h"
#include "World/Battlefield.h"

#include <bit>

namespace {

// ---- The proving ground's lane -------------------------------------------------------------------------------------

struct LaneWalk {
    int StepOvers = 0, Crushed = 0;
    float Before = 0, Slowest = 1e9f; ///< Speeds in m/s, where the car stood.
    bool Slowed = false, Recovered = false;
};

/// The player walks from the firing line over everything that lies on the lane.
LaneWalk WalkLane(Battlefield& battlefield, const MechClass& mechClass, const GameOptions& options) {
    LaneWalk walk;
    GameWorld& world = battlefield.World;
    GameSettings settings;
    Player player(options, settings);
    MechController& mech = player.Mech.Controller;
    mech.Reset(mechClass, world.Spawn, 0);
    mech.SetThrottle(1);
    // The car lies 77 m out, so 95 m leaves room for the stride to recover; 40 s ends the walk of
    // a mech that gets stuck.
    for (float time = 0; time < 40 && mech.State().Position.z < world.Spawn.z + 95; time += kCheckStep) {
        // The ground has to be set before the step that moves over it, and props are trodden on at
        // the position which that step gives. The obstacles are copied anew in each frame, so the
        // mech meets them as the frame before left them.
        battlefield.ApplyGround(mech);
        const std::vector<Aabb> obstacles = world.Obstacles;
        mech.Update(kCheckStep, {}, obstacles, world.HalfExtent);
        world.StepOnProps(mech.State());
        player.HearSteps(battlefield);
        // Counts right as long as the list holds just this frame's events: one left over would
        // count again, and the check wants a single step-over.
        for (const GameWorld::CrushEvent& event : world.CrushEvents) {
            ++walk.StepOvers;
            walk.Crushed += event.Crushed;
            walk.Before = mech.State().Speed;
        }
        if (mech.State().SlowDistance <= 0) continue;
        walk.Slowed = true;
        walk.Slowest = std::min(walk.Slowest, mech.State().Speed);
    }
    // Also true if the mech never slowed, which is why the check asks for Slowed as well.
    walk.Recovered = mech.State().SlowDistance <= 0;
    return walk;
}

// ---- Neutral ground ------------------------------------------------------------------------------------------------

/// What a scripted drive of 10 s orders in a frame.
MechInput OrdersAt(int frame, const MechClass& mechClass, bool bySpeeds) {
    // The throttle itself isn't part of the orders: IsUnmoved sets it to 1 at the start and to 0
    // at frame 700. What is left is a half turn for the first 300 frames.
    if (!bySpeeds) return {.TurnAxis = frame < 300 ? 0.5f : 0.0f};
    MechInput input = frame < 700 ? FullSpeedAhead(mechClass) : StickReleased(mechClass);
    // Frames 801 to 899 burn after the stick is released at 700, so a boost during a stop is
    // compared too.
    if (frame > 800 && frame < 900) {
        input.Boost = 1;
        input.BoostSpeed = 15;
        input.BoostAccel = 40;
    }
    return input;
}

bool MoveAlike(const MechState& a, const MechState& b) {
    // Compares the bits, so 0 and -0 differ and the smallest rounding difference counts. A
    // tolerance would let a factor of almost 1 pass.
    const auto same = [](float x, float y) {
        return std::bit_cast<std::uint32_t>(x) == std::bit_cast<std::uint32_t>(y);
    };
    return same(a.Position.x, b.Position.x) && same(a.Position.z, b.Position.z) && same(a.Speed, b.Speed) &&
           same(a.LegHeading, b.LegHeading) && a.Footsteps.size() == b.Footsteps.size();
}

/// Whether a mech on wet hard ground moves as one that was never told of any ground.
bool IsUnmoved(const MechClass& mechClass, bool bySpeeds) {
    const GroundFactors wet = FactorsOnHard(mechClass, 0, 0.8f);
    // StandOn is never called here on the first mech; the second gets the wet factors before each
    // step. Otherwise both have the same orders.
    MechController untold = PlaceMech(mechClass), told = PlaceMech(mechClass);
    untold.SetThrottle(1);
    told.SetThrottle(1);
    for (int frame = 0; frame < 1200; ++frame) {
        if (frame == 700 && !bySpeeds) {
            untold.SetThrottle(0);
            told.SetThrottle(0);
        }
        const MechInput input = OrdersAt(frame, mechClass, bySpeeds);
        DriveStep(untold, input);
        StepOn(wet, told, input);
        // Compared after each step, so a difference that evens out by the end still fails.
        if (!MoveAlike(untold.State(), told.State())) return false;
    }
    return true;
}

} // namespace

void CheckGroundProvingLane(Checker& checker, const MechClass& medium) {
    const GameOptions options{.HandlingReport = true, .Weather = "clear"};
    Battlefield battlefield(options);
    battlefield.LoadMap("ProvingGround");
    const GameWorld& world = battlefield.World;
    if (world.Path.empty()) return CheckReport(checker, "the proving ground loads (for the ground lane)", false);
    const DirectX::XMFLOAT3 spawn = world.Spawn;
    // Offsets are metres from the spawn. It returns a reference to the surface's entry, so
    // surfaces can be told apart by address, as the pads check does below.
    const auto surfaceAt = [&](float right, float ahead) -> const GroundSurface& {
        return SurfaceAt(world.SurfaceUnder({spawn.x + right, 0, spawn.z + ahead}));
    };
    std::string lane;
    for (const float ahead : {2.0f, 20.0f, 35.0f, 47.0f, 60.0f})
        lane += (lane.empty() ? "" : ", ") + surfaceAt(0, ahead).Name;
    CheckReport(checker, fmt::format("the proving ground's lane from the firing line: {}", lane),
                lane == "hard, mud, sand, water, rubble");
    CheckReport(checker,
                fmt::format("{} ground pads on the proving ground; off them, hard ground", world.Patches.size()),
                world.Patches.size() >= 4 && &surfaceAt(300, 0) == &Surfaces().front());

    const LaneWalk walk = WalkLane(battlefield, medium, options);
    // The factor of 0.7 is just printed; the pass bar is 0.85, so a mech that came at 20 m/s must
    // drop below 17.
    CheckReport(checker,
                fmt::format("walking the lane: {} step-over, {} car crushed; the stride over it ran down to {:.1f} "
                            "km/h from {:.1f} (x{:.1f})",
                            walk.StepOvers, walk.Crushed, walk.Slowest * kKmh, walk.Before * kKmh, 0.7f),
                walk.StepOvers == 1 && walk.Crushed == 1 && world.CrushedCount() == 1 && walk.Slowed &&
                    walk.Slowest < 0.85f * walk.Before && walk.Recovered);

    constexpr float kCar = 77; ///< Metres ahead of the firing line.
    const auto car = std::ranges::find_if(world.Obstacles, [&](const Aabb& box) {
        return IsNear((box.Min.z + box.Max.z) / 2, spawn.z + kCar, 3) &&
               IsNear((box.Min.x + box.Max.x) / 2, spawn.x, 2);
    });
    // -1 marks a car that wasn't found, and fails the check for a height of at least 0.
    const float height = car != world.Obstacles.end() ? car->Max.y - car->Min.y : -1;
    const GroundSurface& beside = surfaceAt(2, kCar);
    CheckReport(checker,
                fmt::format("the crushed car is flat ({:.2f} m: no cover) with debris where it stood ({})", height,
                            beside.Name),
                height >= 0 && height < 0.5f && &beside == &SurfaceNamed("rubble"));
}

void CheckGroundSlopes(Checker& checker, std::span<const MechClass> classes) {
    const MechClass *light = FindClass(classes, "Light"), *medium = FindClass(classes, "Medium"),
                    *heavy = FindClass(classes, "Heavy");
    if (!light || !medium || !heavy) return;
    const GroundFactors up = FactorsOnHard(*medium, 20);
    CheckReport(checker, fmt::format("uphill 20 degrees: the medium keeps x{:.2f} of its speed (about -15%)", up.Speed),
                IsClose(up.Speed, 0.85f, 0.01f));
    const float steepest = FactorsOnHard(*medium, medium->MaxSlope).Speed;
    CheckReport(
        checker,
        fmt::format("uphill at its max slope ({:.0f} deg): x{:.2f}, worse than at 20", medium->MaxSlope, steepest),
        steepest < up.Speed - 0.1f);
    const float lightUp = FactorsOnHard(*light, 20).Speed, heavyUp = FactorsOnHard(*heavy, 20).Speed;
    CheckReport(checker,
                fmt::format("per unit: 20 degrees up the light keeps x{:.2f}, the medium x{:.2f}, the heavy x{:.2f}",
                            lightUp, up.Speed, heavyUp),
                lightUp > up.Speed && heavyUp < up.Speed);
    // A result below the product means that slope and mud make each other worse: with 0.6 in mud
    // and 0.85 uphill it must be under 0.51.
    const float mudUp = FactorsOn("mud", *medium, 20).Speed, mud = FactorsOn("mud", *medium).Speed;
    CheckReport(checker,
                fmt::format("an uphill in mud is the worst: x{:.2f} (mud on the flat x{:.2f}, the slope on hard ground "
                            "x{:.2f})",
                            mudUp, mud, up.Speed),
                mudUp < mud * up.Speed);

    const GroundFactors down = FactorsOnHard(*medium, -20);
    CheckReport(checker,
                fmt::format("downhill 20 degrees: a little faster (x{:.2f}), less grip to brake (x{:.2f}) and turn "
                            "(x{:.2f})",
                            down.Speed, down.Traction, down.Turn),
                down.Speed > 1 && down.Speed < 1.1f && down.Traction < 1 && down.Turn < 1);
    // A negative slope is downhill. Hard ground at the same angle must give exactly zero, so the
    // slope alone doesn't trip a mech.
    const float trips = FactorsOn("mud", *medium, -28).StumbleChance;
    CheckReport(
        checker,
        fmt::format("steep and loose downhill (mud, 28 degrees) can trip a running mech: {:.1f}% a step", trips * 100),
        trips > 0 && FactorsOnHard(*medium, -28).StumbleChance == 0);
    const float heat = FactorsOnHard(*medium, 28).ClimbHeat;
    CheckReport(checker,
                fmt::format("a steep climb heats: +{:.2f} heat/s at 28 degrees, none on the flat or at 10", heat),
                heat > 0 && FactorsOnHard(*medium, 10).ClimbHeat == 0 && heat > up.ClimbHeat);

    MechController mech = PlaceMech(*medium);
    mech.SetThrottle(1);
    int footsteps = 0;
    for (float time = 0; time < 20; time += kCheckStep) {
        StepOn(up, mech);
        footsteps += static_cast<int>(mech.State().Footsteps.size());
    }
    // The drive starts at z 0, so z is the distance. The slope must change the speed but not the
    // stride: 200 m at 4.5 m is 44 strides, and 43 to 45 footsteps pass.
    CheckReport(checker,
                fmt::format("walking 20 degrees up: {:.1f} km/h, {} footsteps over {:.0f} m (a stride each {:.1f} m)",
                            mech.State().Speed * kKmh, footsteps, mech.State().Position.z, medium->StrideLength),
                IsClose(mech.State().Speed, medium->TopSpeed() * up.Speed, 0.02f) &&
                    std::abs(footsteps - static_cast<int>(mech.State().Position.z / medium->StrideLength)) <= 1);
}

void CheckGroundNeutral(Checker& checker, std::span<const MechClass> classes) {
    CheckReport(checker,
                "hard ground (in rain too) moves every class exactly as no ground at all, throttle and direct drive "
                "(bit for bit)",
                std::ranges::all_of(classes, [](const MechClass& mechClass) {
                    return IsUnmoved(mechClass, false) && IsUnmoved(mechClass, true);
                }));
}
