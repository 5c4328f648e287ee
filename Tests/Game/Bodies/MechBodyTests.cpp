/*
 * Builds the bodies of the mech classes as lists of parts and checks their places, colours and
 * glow against the mech's state. A small fixture pairs a mech with its health, and tests change
 * one of them and build again to compare. Parts are known by their index in the list or by a
 * telling glow or colour, so the order in which they are built matters here. For walking, a
 * watcher drives such a body frame by frame and keeps the worst movement of its feet and the
 * lowest point of its thighs.
 */
#include "Bodies/MechBody.h"
#include "Bodies/WalkingLegs.h"

#include "Mech/BodyGeometry.h"
#include "Mech/CockpitCabin.h"
#include "Mech/MechController.h"
#include "Mech/MechHealth.h"
#include "Mech/WeaponMount.h"
#include "Physics/VectorMath.h"
#include "Platform/Math/DirectXMath.h"
#include "View/MeshData.h"

#include "Game/Mech/ChangeMech.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

using namespace DirectX;
using Engine::operator+;
using Engine::operator*;

namespace {

using namespace MechSection;

/// A mech of a class, standing at the origin, and its body.
struct Body {
    explicit Body(std::string_view name) {
        Mech.Reset(StandardClass(name), {}, 0);
        Health.Reset(Mech.State().Class);
    }
    Body(const Body&) = delete;
    // Foot plants are kept outside the mech, so they have to be dropped along with it.
    ~Body() { ForgetFootPlants(Mech.State()); }

    GreyboxParts Build(BodyDrawOptions options = {}) const {
        // A test that sets only a glow or a yaw still gets this body's damage drawn. The options
        // are a copy, so the caller's stay as they were.
        if (!options.Health) options.Health = &Health;
        GreyboxParts parts;
        BuildGreybox(Mech.State(), parts, options);
        return parts;
    }

    MechController Mech;
    MechHealth Health;
};

XMFLOAT3 PlaceOf(const GreyboxPart& part) {
    // The last row of a world matrix holds the translation, since vectors are rows here.
    return {part.World(3, 0), part.World(3, 1), part.World(3, 2)};
}
bool IsBlack(const GreyboxPart& part) {
    // The brightest channel decides, and a part that glows never counts as black, however dark its
    // colour.
    return std::max({part.Color.x, part.Color.y, part.Color.z}) < 0.02f && part.Emission == 0;
}
// Parts are unit shapes reaching 0.5 to each side, so the three axes add half their vertical
// lengths. An upright part 2 high with its middle at 3 has its top at 3 + 0.5 * 2 = 4. For a round
// part this is the top of the box around it.
float TopOf(const GreyboxPart& part) {
    return part.World(3, 1) +
           0.5f * (std::abs(part.World(0, 1)) + std::abs(part.World(1, 1)) + std::abs(part.World(2, 1)));
}

constexpr const char* kClasses[] = {"Light", "Medium", "Heavy", "Paragon", "Warden", "Cyclops", "Bulwark"};

TEST(MechBody, EveryClassIsWholeAndStandsOnTheGround) {
    struct Expected {
        const char* Name;
        std::size_t Parts;
    };
    // Exact counts, so a part that is lost or built twice is noticed.
    for (const auto& [name, count] : {Expected{"Medium", 16}, {"Paragon", 51}, {"Warden", 36}, {"Bulwark", 44}})
        EXPECT_EQ(Body(name).Build().size(), count) << name;

    for (const char* name : kClasses) {
        const Body body(name);
        float lowest = 100;
        for (const GreyboxPart& part : body.Build()) {
            // The underside lies as far below the middle as the top lies above it: with the middle
            // at 3 and the top at 4, it is 2 * 3 - 4 = 2.
            lowest = std::min(lowest, 2 * part.World(3, 1) - TopOf(part));
            // Inside out, a part would show its back faces.
            EXPECT_GT(XMVectorGetX(XMMatrixDeterminant(XMLoadFloat4x4(&part.World))), 0) << name;
            EXPECT_TRUE(part.VisibleToCamera && part.CastsShadows);
        }
        EXPECT_NEAR(lowest, 0, 0.2f) << name;
    }
}

TEST(MechBody, WhatIsHitIsWhatIsDrawn) {
    for (const char* name : {"Medium", "Paragon", "Warden"}) {
        Body body(name);
        // Legs and torso face different ways, so a box that turns with the wrong one of them finds
        // no part to match.
        ChangeMech(body.Mech, [](MechState& state) {
            state.LegHeading = 20;
            state.TorsoHeading = 65;
        });
        std::array<SectionBox, 9> boxes;
        body.Mech.State().SectionBoxes(boxes);
        const GreyboxParts parts = body.Build();
        for (std::size_t i = 1; i < boxes.size(); ++i) {
            const SectionBox& box = boxes[i];
            EXPECT_TRUE(std::ranges::any_of(parts,
                                            [&](const GreyboxPart& part) {
                                                const XMFLOAT3 place = PlaceOf(part);
                                                // The length of the part's own x axis seen from
                                                // above, which is its width whatever its heading.
                                                const float width = std::hypot(part.World(0, 0), part.World(0, 2));
                                                return std::hypot(place.x - box.Centre.x, place.y - box.Centre.y,
                                                                  place.z - box.Centre.z) < 0.001f &&
                                                       std::abs(width - 2 * box.HalfExtents.x) < 0.001f;
                                            }))
                << name << " box " << i;
        }
    }
}

TEST(MechBody, DamageShows) {
    for (const char* name : kClasses) {
        Body body(name);
        const std::size_t whole = body.Build().size();
        const auto blackWhenWhole = std::ranges::count_if(body.Build(), IsBlack); // the track of the Cyclops's eye
        body.Health.Structure[LeftArm] = 0;
        // A lost arm is gone altogether: fewer parts, and none of the others turns black.
        EXPECT_LT(body.Build().size(), whole) << name;
        EXPECT_EQ(std::ranges::count_if(body.Build(), IsBlack), blackWhenWhole) << name;

        body.Health.Structure[Legs] = 0;
        const GreyboxParts lame = body.Build();
        const auto black = std::ranges::count_if(lame, IsBlack);
        // Lost legs stay but burn black. At least seven parts have to be black and at least seven
        // must not be, so the damage may not spread over the whole body.
        EXPECT_TRUE(black >= 7 && black < static_cast<std::ptrdiff_t>(lame.size()) - 6) << name;

        body.Health.Structure[CenterTorso] = 0;
        // A glow is asked for on purpose: the eye has to go out as well, since a glowing part
        // isn't black.
        EXPECT_TRUE(std::ranges::all_of(body.Build({.EyeGlow = 6}), IsBlack)) << name;

        // A pilot killed in the open hatch leaves the body as it was.
        Body open(name);
        // Destroyed while all the structure is left, so the blackening has to go by the structure
        // and not by this flag.
        open.Health.Destroyed = true;
        EXPECT_EQ(std::ranges::count_if(open.Build(), IsBlack), blackWhenWhole) << name;
    }
}

TEST(MechBody, AnOpenHatchIsInSight) {
    for (const char* name : kClasses) {
        Body body(name);
        body.Mech.SetHatch(1);
        GreyboxParts parts;
        BuildGreyboxWithHatch(body.Mech.State(), parts, {.Health = &body.Health});
        // The last six parts make up the opening, and the first of these is the hole itself.
        // Everything before them is the body.
        const std::size_t opening = parts.size() - 6;
        const HatchOpening hatch = CockpitFrame(body.Mech.State());
        // How far before the hatch a part is met on the way straight in.
        const auto reach = [&](const GreyboxPart& part, float across, float up) {
            // Takes a point in the world into the part's own space, where a sphere has radius 0.5
            // and a box reaches 0.5 along each axis, however the part is turned or stretched.
            const XMMATRIX inwards = XMMatrixInverse(nullptr, XMLoadFloat4x4(&part.World));
            float nearest = -1;
            // Comes in from 1 m outside in steps of 1 cm. A hit raises nearest to the current
            // distance, which also ends the loop; a part that is never met gives -1.
            for (float ahead = 1; ahead > nearest; ahead -= 0.01f) {
                const XMFLOAT3 point = hatch.Centre + hatch.Right * across + hatch.Up * up + hatch.Forward * ahead;
                XMFLOAT3 within;
                XMStoreFloat3(&within, XMVector3TransformCoord(XMLoadFloat3(&point), inwards));
                const bool round = part.Mesh == static_cast<std::int32_t>(Engine::kSphereMesh);
                if (round ? Engine::Length(within) < 0.5f
                          : std::max({std::abs(within.x), std::abs(within.y), std::abs(within.z)}) < 0.5f)
                    nearest = ahead;
            }
            return nearest;
        };
        for (const float across : {-0.4f, 0.0f, 0.4f})
            for (const float up : {-0.4f, 0.0f, 0.4f}) {
                // Nine lines of sight, out to 0.4 of the width and height from the middle. The
                // comparison is strict, so a body part level with the hole fails, and so does a
                // hole that is missed altogether.
                const float x = across * hatch.Width, y = up * hatch.Height, hole = reach(parts[opening], x, y);
                for (std::size_t i = 0; i < opening; ++i)
                    EXPECT_LT(reach(parts[i], x, y), hole) << name << " part " << i << " at " << x << ", " << y;
            }
    }
}

TEST(MechBody, LegsWalk) {
    Body body("Medium");
    ChangeMech(body.Mech, [](MechState& state) {
        state.Speed = 3;
        // Half a stride is the middle of a step, where the swinging foot is 0.8 up. Its own middle
        // lies 0.25 above its sole.
        state.StepDistance = state.Class.StrideLength / 2;
    });
    const GreyboxParts parts = body.Build();
    EXPECT_NEAR(parts[2].World(3, 1), 0.8f + 0.25f, 0.001f); // the left foot swings first
    EXPECT_NEAR(parts[5].World(3, 1), 0.25f, 0.001f);

    // On soft ground the standing foot sinks in, the lifted one doesn't.
    ChangeMech(body.Mech, [](MechState& state) { state.Ground.Sink = 0.2f; });
    EXPECT_NEAR(body.Build()[2].World(3, 1), 0.8f + 0.25f, 0.001f);
    // The standing foot goes down by the whole sink: 0.25 - 0.2 = 0.05.
    EXPECT_NEAR(body.Build()[5].World(3, 1), 0.05f, 0.001f);
}

/// Drives a body and watches its feet and knees.
struct FootWatch {
    FootWatch(std::string_view name, std::size_t leftFoot, std::size_t rightFoot)
        : Subject(name), Feet{leftFoot, rightFoot} {}
    ~FootWatch() { SetAnimationClock(0); }

    // Start has to come first, as it sets the sole height and the first places. Each run clears
    // the measures but goes on from the last places, so a jump between two runs is caught too.
    void Run(float seconds, const MechInput& input = {}) {
        Slide = Jump = Drop = 0;
        Lowest = 100;
        for (float t = 0; t < seconds; t += kFrame) {
            // The clock moves by the same step as the mech, and before the body is built from
            // both.
            SetAnimationClock(AnimationClock() + kFrame);
            Subject.Mech.Update(kFrame, input, {}, 10000);
            const GreyboxParts parts = Subject.Build();
            // Both legs have the same number of parts and the left one comes first, so the gap
            // between the feet is also the index of the right thigh: 5 - 2 = 3 for the Medium.
            for (const std::size_t thigh : {std::size_t{0}, Feet[1] - Feet[0]})
                Lowest = std::min(Lowest, 2 * parts[thigh].World(3, 1) - TopOf(parts[thigh]));
            for (std::size_t i = 0; i < 2; ++i) {
                const XMFLOAT3 place = PlaceOf(parts[Feet[i]]), last = std::exchange(Places[i], place);
                const float moved = std::hypot(place.x - last.x, place.z - last.z);
                Jump = std::max(Jump, moved);
                Drop = std::max(Drop, std::abs(place.y - last.y));
                // A foot stands when it is at the height it had at the start; the margin only
                // covers rounding.
                Standing[i] = place.y < Sole + 1e-5f;
                // Down in this frame and in the last one, so the movement of a landing isn't taken
                // for sliding.
                if (Standing[i] && last.y < Sole + 1e-5f) Slide = std::max(Slide, moved);
            }
        }
    }
    void Start() {
        // Call it while the mech stands still, since the height of the left foot is taken as that
        // of a standing one.
        const GreyboxParts parts = Subject.Build();
        Sole = PlaceOf(parts[Feet[0]]).y;
        for (std::size_t i = 0; i < 2; ++i) Places[i] = PlaceOf(parts[Feet[i]]);
    }

    static constexpr float kFrame = 1 / 60.0f;
    Body Subject;
    // Indices into the parts list, left foot first; they depend on how many parts a class has in
    // its leg.
    std::array<std::size_t, 2> Feet;
    std::array<XMFLOAT3, 2> Places;
    std::array<bool, 2> Standing{};
    float Sole = 0; ///< Height of a standing foot's middle.
    // The farthest that a foot moved level in one frame: Slide while it stood, Jump at any time.
    float Slide = 0, Jump = 0;
    float Drop = 0;   ///< The farthest that a foot went up or down in one frame.
    float Lowest = 0; ///< Of the thighs.
};

TEST(MechBody, FeetStandWhereTheyAreSetDown) {
    struct Case {
        const char* Name;
        std::size_t LeftFoot, RightFoot;
    };
    for (const Case& c : {Case{"Light", 2, 5},
                          {"Medium", 2, 5},
                          {"Heavy", 2, 5},
                          {"Warden", 2, 5},
                          {"Paragon", 3, 8},
                          {"Bulwark", 3, 7}}) {
        FootWatch watch(c.Name, c.LeftFoot, c.RightFoot);
        watch.Start();
        // The cases follow on from each other on one mech, so each begins in the pose that the
        // last one left, as in play.
        const auto check = [&](const char* what) {
            EXPECT_LT(watch.Slide, 0.005f) << c.Name << " " << what;
            EXPECT_LT(watch.Jump, 0.6f) << c.Name << " " << what;
            EXPECT_LT(watch.Drop, 0.2f) << c.Name << " " << what;
            // The lowest point of the thighs has to stay above the ground, which keeps the knees
            // out of it.
            EXPECT_GT(watch.Lowest, 0) << c.Name << " " << what;
        };
        MechController& mech = watch.Subject.Mech;
        mech.SetThrottle(1);
        watch.Run(10);
        check("walking");
        watch.Run(5, {.TurnAxis = 1});
        check("turning in the walk");
        mech.SetThrottle(-1);
        watch.Run(15);
        check("going over to reverse");
        mech.SetThrottle(0);
        watch.Run(6);
        check("stopping");
        EXPECT_TRUE(watch.Standing[0] && watch.Standing[1]) << c.Name;
        watch.Run(5, {.TurnAxis = 1});
        check("turning on the spot");

        // Crouched, the knees turn outwards instead of into the ground.
        ChangeMech(mech, [](MechState& state) { state.Crouching = true; });
        mech.SetThrottle(1);
        watch.Run(10);
        // A mech that stood up or stopped would pass the check below without showing anything.
        EXPECT_GT(mech.State().CrouchAmount, 0.9f) << c.Name;
        EXPECT_GT(mech.State().Speed, 0.5f) << c.Name;
        check("walking crouched");
    }
}

TEST(MechBody, FeetComeDownGentlyWhereverTheStrideBreaksOff) {
    struct Case {
        const char* Name;
        void (*Stop)(MechController& mech);
    };
    for (const Case& c : {Case{"stops", [](MechController& mech) { mech.SetThrottle(0); }},
                          {"reverses", [](MechController& mech) { mech.SetThrottle(-1); }},
                          {"powers down", [](MechController& mech) { mech.PowerDown(); }}}) {
        for (int i = 0; i < 12; ++i) {
            FootWatch watch("Medium", 2, 5);
            watch.Start();
            watch.Subject.Mech.SetThrottle(1);
            // Twelve lengths from 6 to 7.65 s, 0.15 s apart, break the stride off at different
            // points.
            watch.Run(6 + 0.15f * static_cast<float>(i));
            c.Stop(watch.Subject.Mech);
            // The measures start anew here, so only what follows the break counts.
            watch.Run(6);
            EXPECT_LT(watch.Drop, 0.1f) << c.Name << " " << i;
        }
    }
}

TEST(MechBody, ADashLiftsItsFeetAndSetsThemDown) {
    FootWatch watch("Medium", 2, 5);
    watch.Start();
    watch.Subject.Mech.Knock(8, 1, 0, 0.5f);
    // Half of the dash: both feet have to be well off the ground by now.
    watch.Run(0.25f);
    for (const XMFLOAT3& foot : watch.Places) EXPECT_GT(foot.y, watch.Sole + 0.2f);
    EXPECT_LT(watch.Drop, 0.1f);
    watch.Run(1);
    EXPECT_TRUE(watch.Standing[0] && watch.Standing[1]);
    EXPECT_LT(watch.Drop, 0.1f);
}

TEST(MechBody, ABlowInMidStrideDoesntTearItsFeetAway) {
    for (int i = 0; i < 12; ++i) {
        FootWatch watch("Medium", 2, 5);
        watch.Start();
        watch.Subject.Mech.SetThrottle(1);
        watch.Run(6 + 0.15f * static_cast<float>(i));
        // 8 in 0.5 s is 16 a second, or 16 / 60 = 0.27 a frame, so the limit of 0.6 leaves about
        // 0.33 for the foot's own movement.
        watch.Subject.Mech.Knock(8, 1, 0, 0.5f);
        watch.Run(3);
        EXPECT_LT(watch.Jump, 0.6f) << i; // the blow itself moves it by 0.27 m a frame
        EXPECT_LT(watch.Drop, 0.2f) << i;
    }
}

TEST(MechBody, ArmsSwingAboutTheirShoulders) {
    for (const char* name : {"Medium", "Paragon", "Warden", "Bulwark"}) {
        const Body body(name);
        const XMFLOAT3 shoulder = ShoulderPoint(body.Mech.State(), RightArm);
        const auto moved = [&] {
            const GreyboxParts still = body.Build(), swung = body.Build({.RightArmYaw = 90});
            int count = 0;
            for (std::size_t i = 0; i < still.size(); ++i) {
                const XMFLOAT3 from = PlaceOf(still[i]), to = PlaceOf(swung[i]);
                // Most of the body has to stay put; only what moved is held to the turn about the
                // shoulder.
                if (std::hypot(from.x - to.x, from.z - to.z) < 0.001f) continue;
                ++count;
                // Ahead becomes right, right becomes back.
                EXPECT_NEAR(to.x - shoulder.x, from.z - shoulder.z, 0.001f) << name;
                EXPECT_NEAR(to.z - shoulder.z, shoulder.x - from.x, 0.001f) << name;
            }
            return count;
        };
        // With nothing moved, the checks inside would never have run.
        EXPECT_GE(moved(), 1) << name;
    }
}

TEST(MechBody, TheCyclopsSlumpsWithWhatItHolds) {
    Body body("Cyclops");
    std::array<WeaponMount, 2> held;
    held[0].Slot = LeftArm;
    held[0].Def.Kind = WeaponKind::Melee;
    held[1].Slot = RightTorso;
    held[1].Def.Kind = WeaponKind::Shield;
    held[1].ShieldHealth = 1;
    held[1].ShieldSize = {0.25f, 1.3f, 1.7f};

    // How far the axe's hot blade and the shield are from the eye.
    const auto distances = [&] {
        // The mount carries its own place for the shield, so it is taken anew from the shoulder
        // each time, after the slump as well as before.
        held[1].ShieldCentre = ShoulderPoint(body.Mech.State(), RightTorso);
        const GreyboxParts parts = body.Build({.EyeGlow = 9, .Weapons = held});
        const auto find = [&](auto matches) { return PlaceOf(*std::ranges::find_if(parts, matches)); };
        // Found by the glow asked for above, which differs from the blade's.
        const XMFLOAT3 eye = find([](const GreyboxPart& part) { return part.Emission == 9; });
        const XMFLOAT3 blade = find([](const GreyboxPart& part) { return part.Emission == 2.5f; });
        const XMFLOAT3 shield = find([](const GreyboxPart& part) { return part.Color.z == 0.22f; });
        return std::pair{std::hypot(blade.x - eye.x, blade.y - eye.y, blade.z - eye.z),
                         std::hypot(shield.x - eye.x, shield.y - eye.y, shield.z - eye.z)};
    };
    const auto [blade, shield] = distances();
    ChangeMech(body.Mech, [](MechState& state) { state.Slump = 1; });
    const auto [slumpedBlade, slumpedShield] = distances();
    // Slumping moves the whole upper body as one piece, so distances within it don't change; a
    // blade or shield that stayed behind would be off.
    EXPECT_NEAR(slumpedBlade, blade, 0.001f);
    EXPECT_NEAR(slumpedShield, shield, 0.001f);
}

TEST(MechBody, TheWardensLampsFlashInTurn) {
    const Body body("Warden");
    const auto litSide = [&](float seconds) {
        // Each lit lamp adds -1 on the left and 1 on the right. Both sides lit together would
        // cancel out and fail the last two checks.
        float side = 0;
        for (const GreyboxPart& part : body.Build({.WardenValue = seconds}))
            if (part.Emission >= 5) side += part.World(3, 0) < 0 ? -1.0f : 1.0f;
        return side;
    };
    // A negative time leaves the lamps dark.
    EXPECT_EQ(litSide(-1), 0);
    EXPECT_EQ(litSide(0.1f), -1);
    EXPECT_EQ(litSide(0.3f), 1);
}

} // namespace
