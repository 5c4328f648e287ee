/*
 * Checks the Cyclops's numbers, drawn model, mesh data, walk and damaged looks, and returns the
 * number of failed checks. RunCyclopsChecks hands one Checker and one copy of the class from
 * section to section; a section measures first, then reports a sentence holding the measured
 * values together with the condition they must meet. A failed condition is counted and the run
 * goes on. The sections share the animation clock and the remembered foot plants, so the walk and
 * the looks clean up after themselves, and a new section that moves either has to do the same.
 */
#include "Checks/CyclopsChecks.h"

#include "Checks/ClassFixtures.h"

#include "Bodies/CyclopsLegs.h"
#include "Bodies/CyclopsModel.h"
#include "Bodies/MechBody.h"
#include "Mech/GameLog.h"
#include "View/MeshData.h"

using DirectX::XMFLOAT3;

// The Cyclops: its design, its model and its walk. Weapons, eye, pilots and squad have a file of their own.

std::string DesignDifferences(const MechClass& actual, const MechClass& design) {
    // Empty text means that the two classes match; the callers test for that and otherwise print
    // the text as it is. Fields come from the MechClassFields table, so a number left out of that
    // table isn't compared.
    std::string text;
    for (const MechClassField& field : MechClassFields()) {
        const auto a = static_cast<float>(field.Get(actual)), d = static_cast<float>(field.Get(design));
        // The slack is a thousandth of the design's value plus 0.0001, which keeps a design value
        // of 0 from demanding an exact match. For a design of 5 it is 0.0051, so 5.02 is listed
        // and 5.004 isn't.
        if (std::abs(a - d) > std::abs(d) * 0.001f + 0.0001f)
            text += fmt::format(" {} {:.3f} (design {:.3f})", field.Key, a, d);
    }
    return text;
}

namespace {

// Seconds in a frame, so the frame counts below read as 60 to the second.
constexpr float kStep = 1.0f / 60;
constexpr float kHalfExtent = 1000;

float Distance(const XMFLOAT3& a, const XMFLOAT3& b) {
    return std::hypot(a.x - b.x, a.y - b.y, a.z - b.z);
}
// The translation is in the fourth row, as DirectX lays out matrices for row vectors. CheckLooks
// relies on the same layout when it tests the fourth column.
XMFLOAT3 PositionOf(const GreyboxPart& part) {
    return {part.World.m[3][0], part.World.m[3][1], part.World.m[3][2]};
}

GreyboxParts DrawBody(const MechState& mech, const BodyDrawOptions& options = {}) {
    GreyboxParts parts;
    BuildGreyboxWithHatch(mech, parts, options);
    return parts;
}

// Finds the eye by its look: the first sphere drawn with an emission of 6 or more, which the glow
// of 6 passed in here lets it reach. Another sphere as bright and drawn earlier would be taken for
// it. Without a match there is no point, and CheckDesign fails on that.
std::optional<XMFLOAT3> EyePoint(const MechState& mech, float yaw) {
    for (const GreyboxPart& part : DrawBody(mech, {.EyeYaw = yaw, .EyeGlow = 6}))
        if (part.Mesh == int(Engine::kSphereMesh) && part.Emission >= 6) return PositionOf(part);
    return std::nullopt;
}

// ---- Design --------------------------------------------------------------------------------------------------------

void CheckDesign(Checker& checker, std::span<const MechClass> classes, const MechClass& cyclops) {
    const MechClass design = CyclopsDesignClass(), medium = DesignClass("Medium");
    const std::string differs = DesignDifferences(cyclops, design);
    CheckReport(checker,
                fmt::format("Assets/Mechs/Cyclops.json is its design: {:.1f} m, {:.0f} t, {:.0f} km/h, center torso "
                            "armor {:.0f} (medium {:.0f}){}",
                            cyclops.Height, cyclops.Mass, cyclops.TopSpeedKmh, cyclops.CenterTorsoArmor,
                            medium.CenterTorsoArmor, differs.empty() ? "" : ", differs:" + differs),
                differs.empty() && cyclops.Height == 12.5f && cyclops.Mass == 70 &&
                    cyclops.CenterTorsoArmor > medium.CenterTorsoArmor &&
                    cyclops.HeatDissipationRest == medium.HeatDissipationRest);
    // Looks the design up by its name, so a name that led to some other class's numbers would show
    // here.
    CheckReport(checker, "the tuning panel's \"reset to design\" gives the Cyclops its own numbers",
                DesignDifferences(DesignClass("Cyclops"), design).empty());

    std::string changed;
    constexpr const char* kFirst[] = {"Light", "Medium", "Heavy"};
    // The size is tested first because the loop below reads classes[0] to classes[2]; the && there
    // stops short of the read when the list is too small.
    bool inOrder = classes.size() >= 4;
    for (std::size_t i = 0; i < 3; ++i) {
        const MechClass* found = FindClass(classes, kFirst[i]);
        // A missing class also yields text, so it fails the check instead of passing as unchanged.
        const std::string text = found ? DesignDifferences(*found, StandardClass(kFirst[i])) : " missing";
        if (!text.empty()) changed += fmt::format(" {}:{}", kFirst[i], text);
        inOrder = inOrder && classes[i].Name == kFirst[i];
    }
    CheckReport(checker,
                fmt::format("the light, medium and heavy classes are still the Game Design's, the Cyclops after them "
                            "({} classes){}",
                            classes.size(), changed.empty() ? "" : ", changed:" + changed),
                changed.empty() && inOrder);

    const MechController mech = PlaceMech(cyclops), standard = PlaceMech(medium);
    const GreyboxParts own = DrawBody(mech.State()), greybox = DrawBody(standard.State());
    // Goes by the order of the mesh ids: whatever comes after the cube counts as rounded. A flat
    // mesh added after the cube would be counted too.
    const auto isRounded = [](const GreyboxPart& part) { return part.Mesh > int(Engine::kCubeMesh); };
    const auto rounded = std::ranges::count_if(own, isRounded), plain = std::ranges::count_if(greybox, isRounded);
    const XMFLOAT3 none;
    const auto eye = EyePoint(mech.State(), 0), right = EyePoint(mech.State(), 60), left = EyePoint(mech.State(), -60);
    const auto yawOf = [&](const std::optional<XMFLOAT3>& point) {
        const XMFLOAT3 p = point.value_or(none);
        // The angle is taken around a point ahead of the mech's center, 0.45 m for a 12 m mech and
        // so 0.47 m for 12.5 m. With x before z in atan2, straight ahead is 0 and right is
        // positive.
        return std::atan2(p.x, p.z - cyclops.Height / 12 * 0.45f) * kDegreesPerRadian;
    };
    const float height = eye.value_or(none).y;
    CheckReport(checker,
                fmt::format("the model: {} parts drawn, {} of them rounded (the medium greybox: {} of {}); the eye at "
                            "the head's height ({:.1f} m), ahead {:.0f}, turned 60 right {:.0f}, 60 left {:.0f} "
                            "degrees",
                            own.size(), rounded, plain, greybox.size(), height, yawOf(eye), yawOf(right), yawOf(left)),
                rounded >= 30 && plain == 0 && eye && IsNear(yawOf(eye), 0, 1) && IsNear(yawOf(right), 60, 4) &&
                    IsNear(yawOf(left), -60, 4) && height > 0.8f * cyclops.Height && height < cyclops.Height);

    std::array<SectionBox, 9> boxes;
    mech.State().SectionBoxes(boxes);
    float top = 0;
    for (const SectionBox& box : boxes) top = std::max(top, box.Centre.y + box.HalfExtents.y);
    // The highest of the nine boxes stands for the head's top. The expected height is 11.7 m on a
    // 12 m mech, so at 12.5 m it is 12.5 * 11.7 / 12 = 12.19 m, with 5 cm of slack.
    CheckReport(checker,
                fmt::format("its damage sections are the standard ones at its scale: the head's top at {:.2f} m (the "
                            "class's {:.1f})",
                            top, cyclops.Height),
                IsNear(top, cyclops.Height * 11.7f / 12, 0.05f));
}

// ---- The model -----------------------------------------------------------------------------------------------------

bool IsSound(const CyclopsPart& part, float extent) {
    const auto isMesh = [](const auto& indices, std::size_t vertices) {
        return !indices.empty() && indices.size() % 3 == 0 &&
               std::ranges::all_of(indices, [&](std::uint32_t index) { return index < vertices; });
    };
    // The extent is the longest side of the part's bounds in meters, and both limits are
    // exclusive.
    if (!isMesh(part.Indices, part.Vertices.size()) || extent <= 0.3f || extent >= 6) return false;
    for (const Engine::MeshVertex& vertex : part.Vertices)
        if (std::abs(std::hypot(vertex.Normal.x, vertex.Normal.y, vertex.Normal.z) - 1) > 0.01f) return false;
    // A level of detail has vertices of its own, so they may leave the full mesh's bounds by up to
    // half a meter on each axis.
    const auto isInside = [&](const Engine::MeshVertex& vertex) {
        const XMFLOAT3 &p = vertex.Position, &a = part.BoundsMin, &b = part.BoundsMax;
        return p.x >= a.x - 0.5f && p.x <= b.x + 0.5f && p.y >= a.y - 0.5f && p.y <= b.y + 0.5f && p.z >= a.z - 0.5f &&
               p.z <= b.z + 0.5f;
    };
    // A part without levels of detail passes, as all_of is true for an empty list. CheckMeshes
    // makes up for it by asking for at least 33 levels over the whole model.
    return std::ranges::all_of(part.Lods, [&](const CyclopsLod& lod) {
        return lod.Error > 0 && lod.Error < 2.5f && lod.Indices.size() < part.Indices.size() &&
               lod.Indices.size() % 3 == 0 && std::ranges::all_of(lod.Vertices, isInside);
    });
}

void CheckMeshes(Checker& checker) {
    const CyclopsModelData& model = CachedCyclopsModel();
    // With no parts at all the smallest would stay at SIZE_MAX and pass its test; the lower limit
    // on the triangles catches that case.
    std::size_t smallest = SIZE_MAX, triangles = 0, lods = 0;
    std::string wrong;
    for (const CyclopsPart& part : model.Parts) {
        const std::size_t count = part.Indices.size() / 3;
        smallest = std::min(smallest, count);
        triangles += count;
        lods += part.Lods.size();
        const float extent = std::max({part.BoundsMax.x - part.BoundsMin.x, part.BoundsMax.y - part.BoundsMin.y,
                                       part.BoundsMax.z - part.BoundsMin.z});
        if (!IsSound(part, extent))
            wrong +=
                fmt::format(" {} ({} vertices, {} triangles, {:.1f} m{})", part.Name, part.Vertices.size(), count,
                            extent, part.Lods.empty() ? "" : fmt::format(", lod error {:.2f}", part.Lods.back().Error));
    }
    CheckReport(checker,
                fmt::format("the model: {} parts, {} triangles (the smallest part {}), {} levels of detail, every part "
                            "closed and within 6 m of its origin{}",
                            model.Parts.size(), triangles, smallest, lods, wrong.empty() ? "" : "; wrong:" + wrong),
                wrong.empty() && triangles > 20000 && triangles < 200000 && smallest >= 12 && lods >= 33);
}

// ---- Feet ----------------------------------------------------------------------------------------------------------

/// Watches a mech's feet while it moves.
struct FootProbe {
    explicit FootProbe(const MechClass& mechClass) : Mech(PlaceMech(mechClass)) {}

    // The clock moves on before the update and the feet are read after it, so the two belong to
    // the same moment. Clock and Last outlive the call, which makes several runs one continuous
    // motion.
    void Run(const MechInput& input, int frames) {
        for (int i = 0; i < frames; ++i) {
            Clock += kStep;
            SetAnimationClock(Clock);
            Mech.Update(kStep, input, {}, kHalfExtent);
            const auto feet = CyclopsFootSummary(Mech.State());
            for (std::size_t foot = 0; foot < feet.size(); ++foot) {
                // Only a foot planted in both frames can slide; one that swings or has just come
                // down is meant to move. Both feet can count in a frame, so Planted may grow by
                // two.
                if (Last && feet[foot].Planted && (*Last)[foot].Planted) {
                    Slid = std::max(Slid, Distance(feet[foot].Position, (*Last)[foot].Position));
                    ++Planted;
                }
                Reach = std::max(Reach, Distance(feet[foot].Position, Mech.State().Position));
            }
            Last = feet;
            Fastest = std::max(Fastest, std::abs(Mech.State().Speed));
        }
    }

    MechController Mech;
    float Clock = 0;
    std::optional<std::array<CyclopsFoot, 2>> Last;
    // CheckWalk clears this and Planted between its stages, while Reach and Fastest go on over the
    // whole life of the probe.
    float Slid = 0; ///< The farthest that a planted foot moved in a frame.
    int Planted = 0;
    float Reach = 0, Fastest = 0;
};

void CheckWalk(Checker& checker, const MechClass& cyclops) {
    FootProbe probe(cyclops);
    probe.Mech.SetThrottle(2 / 3.0f);
    probe.Run({}, 600);
    // Above 4 m/s the body covers more than 4 / 60 = 6.7 cm a frame, so a foot carried along with
    // it would be far over the 2 cm limit.
    CheckReport(checker,
                fmt::format("walking at {:.1f} km/h, a planted foot moves at most {:.1f} cm a frame over {} planted "
                            "frames (no sliding); the feet stay within {:.1f} m of the center",
                            probe.Fastest * kKmh, probe.Slid * 100, probe.Planted, probe.Reach),
                probe.Fastest > 4 && probe.Planted > 300 && probe.Slid < 0.02f && probe.Reach < cyclops.StrideLength);

    // Five seconds to come to a stop, then the counters start afresh, so that what was measured on
    // the walk doesn't mix with the turn.
    probe.Mech.SetThrottle(0);
    probe.Run({}, 300);
    probe.Slid = 0;
    probe.Planted = 0;
    const float before = probe.Mech.State().LegHeading;
    // Four seconds of turning. At the design's 24 degrees a second that is at most 96, clear of
    // the 180 where Wrap180 would fold the angle back.
    probe.Run({.TurnAxis = 1}, 240);
    const MechState& mech = probe.Mech.State();
    const float turned = std::abs(Wrap180(mech.LegHeading - before));
    const auto feet = CyclopsFootSummary(mech);
    const auto offOf = [&](int foot) { return std::abs(Wrap180(feet[foot].Heading - mech.LegHeading)); };
    const auto farOf = [&](int foot) { return Distance(feet[foot].Position, mech.Position); };
    CheckReport(checker,
                fmt::format("turning on the spot {:.0f} degrees, a planted foot moves at most {:.1f} cm a frame over "
                            "{} planted frames; the feet end up {:.0f} and {:.0f} degrees off the legs, {:.1f} and "
                            "{:.1f} m from the center",
                            turned, probe.Slid * 100, probe.Planted, offOf(0), offOf(1), farOf(0), farOf(1)),
                turned > 60 && probe.Planted > 100 && probe.Slid < 0.02f && std::max(offOf(0), offOf(1)) < 45 &&
                    std::max(farOf(0), farOf(1)) < cyclops.StrideLength);

    // The same mech goes on from its turn, now without input, and has two seconds to bring both
    // feet down.
    probe.Run({}, 120);
    const auto standing = CyclopsFootSummary(mech);
    CheckReport(checker, "standing still, both feet are on the ground", standing[0].Planted && standing[1].Planted);
    ForgetFootPlants(mech);
}

void CheckLooks(Checker& checker, const MechClass& cyclops) {
    // CheckWalk leaves the clock at 21 s (1260 frames), and the looks start from zero.
    SetAnimationClock(0);
    const MechController mech = PlaceMech(cyclops);
    MechHealth health;
    health.Reset(cyclops);
    const auto draw = [&] { return DrawBody(mech.State(), {.Health = &health}); };
    // The damage is meant to exceed whatever a section can hold, so one call is enough to destroy
    // it. The health is shared with draw, so the damage adds up from one drawing to the next.
    const auto destroy = [&](int section) {
        DamageResult result;
        health.CarryDamage(section, 1e6f, result);
    };
    const std::size_t whole = draw().size();
    destroy(MechSection::LeftArm);
    const std::size_t armless = draw().size();
    destroy(MechSection::CenterTorso);
    const GreyboxParts wreck = draw();
    // Charred means that even the brightest color channel is under 0.02 and nothing glows. The
    // count is held against the wreck's own parts, since the arm is already gone from it.
    const auto charred = std::ranges::count_if(wreck, [](const GreyboxPart& part) {
        return std::max({part.Color.x, part.Color.y, part.Color.z}) < 0.02f && part.Emission == 0;
    });
    CheckReport(checker,
                fmt::format("destroyed looks: {} parts whole, {} with the left arm shot off, {} of {} charred and "
                            "unlit when the mech is destroyed",
                            whole, armless, charred, wreck.size()),
                armless + 3 < whole && charred == static_cast<std::ptrdiff_t>(wreck.size()));

    // Placed away from the origin on purpose of the test: a part left at the world's origin would
    // be 72 m from the mech, far over the 12 m limit.
    const MechController dummy = PlaceMech(cyclops, {40, 0, -60}, 180);
    constexpr float kNear = 12;
    std::string strayed;
    // Only the clock moves here; the dummy itself is never updated, so any motion comes from the
    // drawing.
    for (const float time : {0.0f, 0.1f, 0.3f, 0.6f, 1.0f, 1.5f}) {
        SetAnimationClock(time);
        const GreyboxParts parts = DrawBody(dummy.State());
        for (std::size_t i = 0; i < parts.size(); ++i) {
            const float distance = Distance(PositionOf(parts[i]), dummy.State().Position);
            const std::span<const float, 16> world(&parts[i].World.m[0][0], 16);
            const bool finite = std::ranges::all_of(world, [](float value) { return std::isfinite(value); });
            const bool straight = world[3] == 0 && world[7] == 0 && world[11] == 0 && world[15] == 1;
            // Written as a negated <= so that a NaN distance counts as strayed; a plain > would
            // let it through.
            if (!finite || !straight || !(distance <= kNear))
                strayed += fmt::format(" item {} at {:.1f} s ({:.1f} m)", i, time, distance);
        }
    }
    const auto feet = CyclopsFootSummary(dummy.State());
    const float left = Distance(feet[0].Position, dummy.State().Position),
                right = Distance(feet[1].Position, dummy.State().Position);
    // The feet have been read by now. The clock goes back to zero and the plants are dropped
    // before the weapon and pilot sections run.
    SetAnimationClock(0);
    ForgetFootPlants(dummy.State());
    CheckReport(checker,
                fmt::format("a dummy standing at (40, -60): every part drawn stays within {:.1f} m of it over 1.5 s; "
                            "its feet settle {:.1f} and {:.1f} m from it, both planted{}",
                            kNear, left, right, strayed.empty() ? "" : "; strayed:" + strayed),
                strayed.empty() && feet[0].Planted && feet[1].Planted && left < 2 && right < 2);
}

} // namespace

int RunCyclopsChecks(const CheckRun& run) {
    Checker checker{"Cyclops"};
    const MechClass* found = FindClass(run.Classes, "Cyclops");
    CheckReport(checker, "the Cyclops class loads (Assets/Mechs/Cyclops.json)", found);
    // The design stands in for a class that didn't load, so the other sections can still run; the
    // check above has already counted the failure.
    const MechClass cyclops = found ? *found : CyclopsDesignClass();
    CheckDesign(checker, run.Classes, cyclops);
    CheckMeshes(checker);
    CheckWalk(checker, cyclops);
    CheckLooks(checker, cyclops);
    CheckCyclopsWeapons(checker, cyclops);
    CheckCyclopsPilots(checker, cyclops);
    if (checker.Failures == 0) LogGame("Cyclops: all checks pass");
    return checker.Failures;
}
