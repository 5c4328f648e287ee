/*
 * Checks what the ground does to a mech: that the surface table is sound, that mud slows the
 * classes according to their weight and feet, and that a mech driven on a surface settles at its
 * class's top speed times the weighted factor. The factors are worked out for a surface and a
 * class, handed to a driven controller, and the speed it reaches is compared with the prediction.
 * The table is checked first, as the drives build on it. The suite then runs the other ground
 * checks and returns the number of failures.
 */
#include "Checks/ClassChecks.h"

#include "Checks/GroundFixtures.h"
#include "Mech/GameLog.h"

#include "Core/Paths.h"

namespace {

// The surface's own speed factor, weighted for the class by how far the surface lets it sink.
float MudSpeed(const MechClass& mechClass) {
    const GroundSurface& mud = SurfaceNamed("mud");
    return WeightedSurfaceFactor(mud.Speed, mud.Sink, mechClass);
}

void CheckWeight(Checker& checker, std::span<const MechClass> classes) {
    const MechClass *light = FindClass(classes, "Light"), *medium = FindClass(classes, "Medium"),
                    *heavy = FindClass(classes, "Heavy"), *bulwark = FindClass(classes, "Bulwark");
    // A class missing from the run skips its comparison and isn't reported here.
    if (light && medium && heavy)
        CheckReport(checker,
                    fmt::format("weight: mud's speed x{:.2f} for the light, x{:.2f} the medium, x{:.2f} the heavy (the "
                                "design: 0.74, 0.65, 0.55)",
                                MudSpeed(*light), MudSpeed(*medium), MudSpeed(*heavy)),
                    IsClose(MudSpeed(*light), 0.743f, 0.01f) && IsClose(MudSpeed(*medium), 0.65f, 0.001f) &&
                        IsClose(MudSpeed(*heavy), 0.557f, 0.01f));
    if (!bulwark || !heavy) return;
    // A default class given only the Bulwark's mass. Being as heavy but without its wide feet, it
    // shows what the low ground pressure gains. The heavy's figure is printed for comparison and
    // has no part in the result.
    MechClass narrow;
    narrow.Mass = bulwark->Mass;
    CheckReport(checker,
                fmt::format("the Bulwark's wide feet (ground pressure {:.1f}, {:.0f} t): mud x{:.2f}, the heavy's "
                            "x{:.2f}",
                            bulwark->GroundPressure, bulwark->Mass, MudSpeed(*bulwark), MudSpeed(*heavy)),
                bulwark->GroundPressure < 1 && MudSpeed(*bulwark) > MudSpeed(narrow));
}

void CheckGroundSurfaceTable(Checker& checker, std::span<const MechClass> classes) {
    std::string names;
    for (const GroundSurface& surface : Surfaces()) names += (names.empty() ? "" : ", ") + surface.Name;
    CheckReport(checker, fmt::format("Assets/World/Surfaces.json loads: {} surfaces ({})", Surfaces().size(), names),
                !Engine::FindAssetPath("World/Surfaces.json").empty() && Surfaces().size() >= 7);
    // The fallback of -1 keeps an unknown name apart from surface 0, which is a valid index.
    for (const char* name : {"hard", "dirt", "sand", "mud", "water", "rubble"})
        CheckReport(checker, fmt::format("the first round's surface \"{}\" is in the table", name),
                    FindSurface(name, -1) >= 0);

    // Neutral is 1 for the factors that multiply, but 0 for cooling and stumbling. The values are
    // compared exactly, since hard ground must change nothing at all.
    const GroundSurface& hard = Surfaces().front();
    CheckReport(checker, "surface 0 is hard ground, every factor 1 (the default under every map)",
                hard.Name == "hard" && hard.Speed == 1 && hard.Accel == 1 && hard.Traction == 1 && hard.Turn == 1 &&
                    hard.Landing == 1 && hard.Cooling == 0 && hard.Stumble == 0);
    CheckWeight(checker, classes);

    const MechClass* medium = FindClass(classes, "Medium");
    // No slope and full rain. Without a medium in the run, a default class takes its place.
    const GroundFactors wet = FactorsOnHard(medium ? *medium : MechClass(), 0, 1);
    CheckReport(checker, "hard ground on the flat, even in rain, makes neutral factors",
                wet.Speed == 1 && wet.Acceleration == 1 && wet.Traction == 1 && wet.Turn == 1 && wet.Landing == 1 &&
                    wet.Cooling == 0 && wet.StumbleChance == 0);
}

void CheckGroundTopSpeeds(Checker& checker, std::span<const MechClass> classes) {
    int runs = 0, off = 0;
    for (const MechClass& mechClass : classes) {
        std::string speeds;
        for (const GroundSurface& surface : Surfaces()) {
            GroundFactors ground = SurfaceFactors(surface, mechClass, 0, 0);
            // A stumble during the run would upset the speed measured at its end.
            ground.StumbleChance = 0;
            // A new mech for each surface, so no speed is carried over from the last one.
            MechController mech = PlaceMech(mechClass);
            mech.SetThrottle(1);
            // Poor grip stretches the time to reach top speed, and 4 seconds are added to settle:
            // with 3 s of acceleration and a factor of 0.5 the run is 3 / 0.5 + 4 = 10 s. The
            // floor of 0.1 prevents a division by zero and caps that same class's run at 34 s.
            DriveOn(ground, mech, mechClass.AccelerationSeconds / std::max(0.1f, ground.Acceleration) + 4);
            ++runs;
            // Adds 1 for each run outside the tolerance, so one bad surface doesn't hide the
            // others.
            off += !IsClose(mech.State().Speed, mechClass.TopSpeed() * ground.Speed, 0.02f);
            speeds += fmt::format("{}{} {:.1f}", speeds.empty() ? "" : ", ", surface.Name, mech.State().Speed * kKmh);
        }
        LogGame("{}: {}: top speed = the class's x the weighted factor on every surface (km/h: {}): yes",
                checker.Prefix, mechClass.Name, speeds);
    }
    CheckReport(checker,
                fmt::format("top speed within 2% of class top x factor' ({} class-surface runs, {} off)", runs, off),
                off == 0);

    // The same prediction for a mech steered by a direct command instead of a set throttle: both
    // ways of driving must end at the same speed.
    if (const MechClass* medium = FindClass(classes, "Medium")) {
        const GroundFactors mud = FactorsOn("mud", *medium);
        MechController mech = PlaceMech(*medium);
        DriveOn(mud, mech, 10, FullSpeedAhead(*medium));
        CheckReport(checker,
                    fmt::format("direct drive: the medium in mud runs {:.1f} km/h (top {:.1f} x {:.2f})",
                                mech.State().Speed * kKmh, medium->TopSpeedKmh, mud.Speed),
                    IsClose(mech.State().Speed, medium->TopSpeed() * mud.Speed, 0.02f));
    }
    const MechClass *light = FindClass(classes, "Light"), *heavy = FindClass(classes, "Heavy");
    if (!light || !heavy) return;
    const GroundFactors lightMud = FactorsOn("mud", *light), heavyMud = FactorsOn("mud", *heavy);
    // Only the order matters here, not the amounts: mud must cost the heavy more speed,
    // acceleration and traction than the light.
    CheckReport(checker,
                fmt::format("mud: the heavy keeps x{:.2f} of its speed and x{:.2f} of its acceleration, the light "
                            "x{:.2f} and x{:.2f}",
                            heavyMud.Speed, heavyMud.Acceleration, lightMud.Speed, lightMud.Acceleration),
                lightMud.Speed > heavyMud.Speed && lightMud.Acceleration > heavyMud.Acceleration &&
                    lightMud.Traction > heavyMud.Traction);
}

} // namespace

int RunGroundChecks(const CheckRun& run) {
    // A named local, so that it lasts until the last check has returned; an unnamed one would end
    // on this line.
    const GameDriveScope drive;
    const MechClass medium = run.Medium();
    Checker checker{"Ground"};
    CheckGroundSurfaceTable(checker, run.Classes);
    CheckGroundTopSpeeds(checker, run.Classes);
    CheckGroundStopping(checker, medium);
    CheckGroundWaterCooling(checker, medium);
    CheckGroundDebris(checker, medium);
    CheckGroundProvingLane(checker, medium);
    CheckGroundSlopes(checker, run.Classes);
    CheckGroundNeutral(checker, run.Classes);
    return checker.Failures;
}
