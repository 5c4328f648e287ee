/*
 * Checks the kit in stages, from what the data files say to what the weapons do in simulated
 * fights, and returns the number of failed checks. RunCyclopsKitChecks loads the loadout and the
 * two weapon definitions once and hands them down, and the simulations run only when all of them
 * are there. KitStand fires one mounted weapon at two standing mechs while its Tally adds up the
 * damage per target and kind; KitFight lets an enemy pilot use the whole kit and keeps counts of
 * what it did. Both advance in fixed time steps, and results are read after a step, because shots
 * and impacts are gathered step by step. Expected values come partly from literals and partly from
 * the loaded definitions, so a change to the weapon data can need a change here too.
 */
#include "Checks/CyclopsChecks.h"

#include "Checks/PilotField.h"

#include "Combat/KyrellLock.h"
#include "Combat/KyrellWeapons.h"
#include "Combat/WeaponFlight.h"
#include "Combat/WeaponState.h"
#include "Controls/ControlProfile.h"
#include "Controls/KyrellControlModel.h"
#include "Core/Paths.h"
#include "Mech/BodyGeometry.h"
#include "Mech/GameLog.h"
#include "Mech/Loadout.h"

using DirectX::XMFLOAT3;

// The Cyclops's Kyrell kit: bazooka and thrown charges, in the hands of the player and of an enemy.

namespace {

// The ids come back in Hit::TargetId and form half of the Tally key, so they must differ for the
// damage of the two mechs to stay apart.
constexpr int kStruck = 7, kOther = 8; ///< Targets.

/// What targets took, by target and kind of damage.
struct Tally {
    struct Sum {
        float Damage = 0;
        int Hits = 0;
    };
    // The returned handler holds a pointer to this Tally, so the Tally must stay at its address
    // for as long as the handler can be called.
    HitHandler Handler() {
        return [this](const Hit& hit, float damage, DamageType type, const WeaponDef& weapon) {
            Sum& sum = Taken[{hit.TargetId, type}];
            sum.Damage += damage;
            ++sum.Hits;
            if (!Names(weapon.Name)) Weapons.push_back(weapon.Name);
        };
    }
    // Looks up with find and not with operator[], so asking about a target that was never hit
    // gives zero damage and zero hits without adding an entry.
    Sum Of(int target, DamageType type) const {
        const auto found = Taken.find({target, type});
        return found != Taken.end() ? found->second : Sum{};
    }
    bool Names(std::string_view weapon) const { return std::ranges::find(Weapons, weapon) != Weapons.end(); }

    std::map<std::pair<int, DamageType>, Sum> Taken;
    std::vector<std::string> Weapons;
};

// ---- Files ---------------------------------------------------------------------------------------------------------

std::optional<ControlProfile> LoadProfile(const char* name) {
    const std::filesystem::path file = Engine::FindAssetPath(fmt::format("Controls/{}.profile.json", name));
    return file.empty() ? std::nullopt : LoadControlProfile(file);
}

// Two loadouts that both failed to load don't count as the same, so a comparison can't pass on
// missing files. Order matters: mounts are compared pairwise by weapon name, slot and fire group,
// and other fields of the definitions are left out.
bool IsSameLoadout(const std::optional<std::vector<WeaponMount>>& a, const std::optional<std::vector<WeaponMount>>& b) {
    return a && b && std::ranges::equal(*a, *b, [](const WeaponMount& x, const WeaponMount& y) {
               return x.Def.Name == y.Def.Name && x.Slot == y.Slot && x.Group == y.Group;
           });
}

// Goes from the control profiles to the loadout they name: first which mech and variant each
// profile asks for, then that the throw is bound, then that the variant loads with the right
// mounts and that a missing variant does no harm.
void CheckFiles(Checker& checker) {
    const auto faithful = LoadProfile("KF-Faithful"), modern = LoadProfile("KF-Modern"),
               classic = LoadProfile("Classic");
    const auto describe = [](const std::optional<ControlProfile>& profile) {
        return profile ? fmt::format("mech '{}', variant '{}'", profile->DefaultMech, profile->LoadoutVariant)
                       : std::string("not loaded");
    };
    const auto hasKit = [](const std::optional<ControlProfile>& profile) {
        return profile && profile->DefaultMech == "Cyclops" && profile->LoadoutVariant == "kyrell";
    };
    CheckReport(checker,
                fmt::format("KF-Faithful and KF-Modern name the Cyclops as the default mech and the kyrell loadout "
                            "variant ({}; {})",
                            describe(faithful), describe(modern)),
                hasKit(faithful) && hasKit(modern));
    CheckReport(checker,
                fmt::format("Classic names neither: the Medium with the usual loadouts ({})", describe(classic)),
                classic && classic->DefaultMech.empty() && classic->LoadoutVariant.empty());
    // A plain text search in the dumped bindings: it shows that FireGroup4 is mentioned, not which
    // key or button it's bound to.
    const auto binds = [](const std::optional<ControlProfile>& profile) {
        return profile && profile->Bindings.Dump().find("FireGroup4") != std::string::npos;
    };
    CheckReport(checker, "both KF profiles bind the throw (FireGroup4); Classic doesn't",
                binds(faithful) && binds(modern) && !binds(classic));

    const auto kit = LoadLoadout("Cyclops", "kyrell"), plain = LoadLoadout("Cyclops"),
               unknown = LoadLoadout("Cyclops", "nosuchvariant");
    struct Expected {
        const char* Name;
        int Slot, Group;
    };
    // The order is part of the check, since the mounts are compared one by one, and
    // CheckKitNumbers relies on it when it takes the machine gun, bazooka and cracker from places
    // 0, 1 and 3. The shield has group 0, while the weapons have groups 1 to 4.
    constexpr Expected kKit[] = {{"Machine Gun", MechSection::RightArm, 1},
                                 {"Bazooka", MechSection::RightArm, 2},
                                 {"Heat Axe", MechSection::LeftArm, 3},
                                 {"Cracker", MechSection::LeftArm, 4},
                                 {"Shoulder Shield", MechSection::RightTorso, 0}};
    std::string list;
    // Gives 0 for a loadout that didn't load, which also keeps the loop below from touching an
    // empty optional.
    const auto count = [](const auto& loadout) { return loadout ? loadout->size() : 0; };
    for (std::size_t i = 0; i < count(kit); ++i)
        list += fmt::format("{}{} ({})", i ? ", " : "", (*kit)[i].Def.Name, (*kit)[i].Group);
    CheckReport(checker, fmt::format("the kyrell variant loads (Cyclops.kyrell.json): {} mounts: {}", count(kit), list),
                kit && std::ranges::equal(*kit, kKit, [](const WeaponMount& mount, const Expected& expected) {
                    return mount.Def.Name == expected.Name && mount.Slot == expected.Slot &&
                           mount.Group == expected.Group;
                }));
    // The fallback hides whether a variant has a file of its own, because LoadLoadout returns a
    // usable loadout either way. LoadoutExists is asked separately for that reason: it must say
    // yes for the Cyclops's kyrell variant, and no for an unknown variant or for a mech without
    // one.
    CheckReport(checker,
                fmt::format("without a variant (Classic) the Cyclops keeps its usual loadout: {} mounts, as before; an "
                            "unknown variant falls back to it ({})",
                            count(plain), count(unknown)),
                IsSameLoadout(plain, LoadLoadout("Cyclops")) && IsSameLoadout(unknown, plain) &&
                    LoadoutExists("Cyclops", "kyrell") && !LoadoutExists("Medium", "kyrell") &&
                    !LoadoutExists("Cyclops", "nosuchvariant"));
}

// Takes the weapons twice: bazooka and cracker as loaded from their own files, and kit as mounted.
// The first pair serves as the reference after the KF magazines have been applied to a copy of the
// second. The kit needs at least four mounts in the order that CheckFiles tests.
void CheckKitNumbers(Checker& checker, const WeaponDef& bazooka, const WeaponDef& cracker,
                     const std::vector<WeaponMount>& kit) {
    // The floats are compared exactly, which works because the numbers, such as 1.5 and 90, have
    // exact binary forms. A value like 0.1 would need its f suffix or a tolerance.
    CheckReport(
        checker,
        fmt::format("bazooka: a shell, {:.0f} ballistic square, a {:.0f} explosive blast to {:.0f} m, a shot every "
                    "{:.1f} s, {}-round magazines, {:.0f} s to reload ({:.0f} by hand, {:.0f} the last), {} rounds, "
                    "{:.0f} m at {:.0f} m/s, its own magazines under KF",
                    bazooka.Damage, bazooka.BlastDamage, bazooka.BlastRadius, bazooka.CooldownSeconds, bazooka.Magazine,
                    bazooka.ReloadSeconds, bazooka.ManualReloadSeconds, bazooka.LastReloadSeconds, bazooka.Ammo,
                    bazooka.Range, bazooka.ShellSpeed),
        bazooka.Is(WeaponKind::Shell) && bazooka.DamageType == 0 && bazooka.Damage == 90 && bazooka.BlastDamage == 40 &&
            bazooka.BlastRadius == 8 && bazooka.CooldownSeconds == 1.5f && bazooka.Magazine == 4 &&
            bazooka.ReloadSeconds == 8 && bazooka.ManualReloadSeconds == 9 && bazooka.LastReloadSeconds == 12 &&
            bazooka.Ammo == 24 && bazooka.Range == 800 && bazooka.ShellSpeed == 180 && bazooka.OwnMagazines &&
            !bazooka.Thrown);
    CheckReport(
        checker,
        fmt::format("cracker: thrown, {} charges and no magazine, a {:.0f} explosive burst to {:.0f} m ({:.0f} on a "
                    "direct hit), a throw every {:.1f} s, {:.0f} m at {:.0f} m/s, its own charges under KF",
                    cracker.Ammo, cracker.BlastDamage, cracker.BlastRadius, cracker.Damage, cracker.CooldownSeconds,
                    cracker.Range, cracker.ShellSpeed),
        cracker.Is(WeaponKind::Shell) && cracker.Thrown && cracker.DamageType == 2 && cracker.Ammo == 3 &&
            cracker.Magazine == 0 && cracker.BlastDamage == 70 && cracker.BlastRadius == 20 && cracker.Damage == 30 &&
            cracker.CooldownSeconds == 2.5f && cracker.Range == 60 && cracker.ShellSpeed == 26 && cracker.OwnMagazines);

    const KyrellLockTuning modern = KyrellLockTuning::Defaults(KyrellControlModel::kModern);
    // A copy, because ApplyKyrellMagazines changes the mounts in place and the lock range further
    // down is taken from the unchanged kit.
    std::vector<WeaponMount> mounts = kit;
    // The question has to come before the change: the declarators run from left to right, so
    // needed describes the mounts as loaded. The same question is asked again in the check and
    // must then be answered with no, which shows that applying the magazines once is enough.
    const bool needed = KyrellMagazinesDiffer(mounts, modern), changed = ApplyKyrellMagazines(mounts, modern);
    const WeaponDef &gun = mounts[0].Def, &rockets = mounts[1].Def, &charges = mounts[3].Def;
    // The max keeps a weapon without magazines, such as the cracker with Magazine 0, from dividing
    // by zero. The bazooka gives 24 / 4 = 6 magazines.
    const auto magazines = [](const WeaponDef& weapon) { return weapon.Ammo / std::max(1, weapon.Magazine); };
    CheckReport(
        checker,
        fmt::format("under the KF magazines the machine gun takes the autocannon's ({} x {}), the bazooka keeps "
                    "{} x {} rounds and {:.0f} s, the cracker its {} charges",
                    gun.Magazine, magazines(gun), rockets.Magazine, magazines(rockets), rockets.ReloadSeconds,
                    charges.Ammo),
        needed && changed && gun.Magazine == static_cast<int>(modern.AutocannonRounds) &&
            gun.Ammo == static_cast<int>(modern.AutocannonMagazines) * static_cast<int>(modern.AutocannonRounds) &&
            rockets.Magazine == bazooka.Magazine && rockets.Ammo == bazooka.Ammo &&
            rockets.ReloadSeconds == bazooka.ReloadSeconds && charges.Ammo == cracker.Ammo && charges.Magazine == 0 &&
            !KyrellMagazinesDiffer(mounts, modern));
    // The cracker reaches 60 m and the bazooka 800 m. A lock range that followed the throw would
    // keep the bazooka from locking at most of the distances it can shoot.
    const float range = KyrellLockRange(kit, modern);
    CheckReport(checker,
                fmt::format("the lock range of the kit is the bazooka's {:.0f} m, not the cracker's throw", range),
                range == bazooka.Range);
}

// ---- In the player's hands -----------------------------------------------------------------------------------------

/// A Cyclops at the origin with one weapon of the kit, and two others to hit.
struct KitStand {
    // Both targets are turned by 180 degrees, towards the Cyclops at the origin. With a single
    // mount, whatever the Tally records comes from the weapon under test.
    KitStand(const MechClass& cyclops, const WeaponDef& weapon, int slot, int group, const XMFLOAT3& struck,
             const XMFLOAT3& other)
        : Mech(PlaceMech(cyclops)),
          Struck(cyclops, struck, 180, kStruck),
          Other(cyclops, other, 180, kOther),
          Targets{Struck.Target, Other.Target} {
        Weapons.SetMounts({MakeMount(weapon, slot, group)});
        World.Targets = Targets;
        World.OnHit = Taken.Handler();
    }
    // The hit handler points into this object's Taken, so a copy would go on adding to the Tally
    // of the original. Deleting the copy constructor also leaves the struct without an implicit
    // move.
    KitStand(const KitStand&) = delete;

    // Advances the weapon by one step and returns the shots fired in it. The trigger reaches the
    // weapon only through its own group, and just groups 2 and 4 are passed on, so a stand built
    // with another group would never fire.
    int Step(bool trigger, const XMFLOAT3& aim) {
        const int group = Gun().Group;
        Weapons.Update(kCheckStep, Mech, nullptr, {.Group2 = trigger && group == 2, .Group4 = trigger && group == 4},
                       aim, World);
        return Weapons.ShotsThisFrame;
    }
    const WeaponMount& Gun() const { return Weapons.Mounts.front(); }
    /// Seconds that a shell flies to a point.
    float FlightTime(const XMFLOAT3& point) const {
        const XMFLOAT3 muzzle = BodyPoint(Mech.State(), Gun().Slot);
        return std::hypot(point.x - muzzle.x, point.z - muzzle.z) / Gun().Def.ShellSpeed;
    }
    /// The point raised by what the shell falls on its way.
    XMFLOAT3 WithDrop(const XMFLOAT3& point) const {
        const float time = FlightTime(point);
        return {point.x, point.y + Gun().Def.Gravity * 0.5f * time * time, point.z};
    }

    MechController Mech;
    TargetMech Struck, Other;
    std::array<HitTarget, 2> Targets;
    WeaponSystem Weapons;
    Tally Taken;
    ShotWorld World;
};

// Two stands: in the first the trigger is held until the ammunition is gone, for the rate of fire,
// the reload and the square hits; in the second a single shell goes into the ground beside a mech,
// for the blast alone.
void CheckBazooka(Checker& checker, const MechClass& cyclops, const WeaponDef& bazooka) {
    // Puts the second mech 5 km behind the shooter, where it plays no part.
    const XMFLOAT3 nowhere{0, 0, -5000};
    KitStand held(cyclops, bazooka, MechSection::RightArm, 2, {0, 0, 150}, nowhere);
    const auto chest = std::ranges::find(held.Struck.Boxes, MechSection::CenterTorso, &SectionBox::Section);
    const XMFLOAT3 aim = held.WithDrop(chest->Centre);
    std::vector<float> shots;
    // Negative means that no shell has landed yet. If none ever does, the value stays below the
    // time of the first shot and the flight check fails.
    float landed = -1;
    int impacts = 0;
    bool reloads = false;
    // 75 s is enough for all 24 rounds: six magazines of four take 6 * 3 * 1.5 = 27 s between
    // shots, and the five reloads 4 * 8 + 12 = 44 s if the last one takes its longer time, 71 s
    // together. The last shell then still has time to land.
    for (float time = 0; time < 75; time += kCheckStep) {
        if (held.Step(true, aim) > 0) shots.push_back(time);
        impacts += static_cast<int>(held.Weapons.Impacts.size());
        if (landed < 0 && impacts > 0) landed = time;
        // Looks at the displayed state only between the 4th and the 5th shot, that is in the first
        // reload, and keeps the answer of the last step in which the gun was reloading.
        if (shots.size() == 4 && WeaponSystem::IsReloading(held.Gun()))
            reloads = WeaponStateOf(held.Gun(), nullptr, false) == WeaponState::Reloading;
    }
    // Pads with zeros so that the first five entries can be read even when the gun fired less. The
    // check still fails then, as a padded list has 5 entries and not 24.
    shots.resize(std::max<std::size_t>(shots.size(), 5));
    // With a shot at once, the times run 0, 1.5, 3, 4.5 and 12.5 s: the gap is 1.5 s and the
    // reload 8 s, counted from the last shot of the magazine.
    const float gap = shots[1] - shots[0], reload = shots[4] - shots[3];
    const WeaponState end = WeaponStateOf(held.Gun(), nullptr, false);
    CheckReport(checker,
                fmt::format("bazooka held: {} shots in 75 s, {:.2f} s apart in a magazine, {:.2f} s from the 4th to "
                            "the 5th (the reload, \"reloading\" shown), then {}",
                            shots.size(), gap, reload, WeaponStateName(end)),
                shots.size() == 24 && IsNear(gap, bazooka.CooldownSeconds, 0.02f) &&
                    IsNear(reload, bazooka.ReloadSeconds, 0.02f) && reloads && end == WeaponState::Empty);

    const Tally::Sum square = held.Taken.Of(kStruck, DamageType::Ballistic);
    const Tally::Sum blast = held.Taken.Of(kStruck, DamageType::Explosive);
    const float expected = held.FlightTime(chest->Centre), flight = landed - shots[0];
    // Leaves room for time steps and for a few misses: the flight may be 0.08 s off, and 20 of the
    // 24 shells must hit square. The damage has no such room: 20 hits must add up to 20 * 90 =
    // 1800. A square hit must not bring blast damage to the same mech as well.
    CheckReport(checker,
                fmt::format("its flight: the first shell leaves at {:.2f} s and lands at {:.2f} s ({:.2f} s for 150 m "
                            "at {:.0f} m/s, expected {:.2f}); {} of {} square hits on the mech, {:.0f} ballistic, no "
                            "blast on a mech hit square ({} explosive hits)",
                            shots[0], landed, flight, bazooka.ShellSpeed, expected, square.Hits, impacts, square.Damage,
                            blast.Hits),
                landed > shots[0] && IsNear(flight, expected, 0.08f) && square.Hits >= 20 &&
                    IsNear(square.Damage, static_cast<float>(square.Hits) * bazooka.Damage, 0.5f) && blast.Hits == 0);

    // The shell comes down at x = 0, between a mech at x = 5 and one at x = -14. With a blast
    // radius of 8 m the first is inside and the second outside.
    KitStand ground(cyclops, bazooka, MechSection::RightArm, 2, {5, 0, 150}, {-14, 0, 150});
    const XMFLOAT3 spot = ground.WithDrop({0, 0, 150});
    bool lands = false;
    float radius = 0;
    for (float time = 0; time < 4; time += kCheckStep) {
        // The trigger is down in the first step only, so one shell flies and the damage below is
        // that of a single blast.
        ground.Step(time == 0, spot);
        for (const ShotImpact& impact : ground.Weapons.Impacts) {
            // Only an impact that hit no target and lies at ground level counts as landing. A
            // shell that struck the mech would otherwise pass for one beside it.
            lands |= !impact.HitTarget && impact.Point.y <= 0.01f;
            radius = std::max(radius, impact.BlastRadius);
        }
    }
    const Tally::Sum near = ground.Taken.Of(kStruck, DamageType::Explosive);
    const float far = ground.Taken.Of(kOther, DamageType::Explosive).Damage;
    // The damage must lie strictly between 0.5 and the full 40, which shows that it falls off with
    // distance. One hit means that the blast reaches the mech as a single entry, under a weapon
    // name of its own.
    CheckReport(checker,
                fmt::format("a shell into the ground 5 m from a mech: it lands ({}), a blast {:.0f} m across; the mech "
                            "takes {:.1f} explosive ({} hit, as \"Bazooka blast\"), no ballistic; a mech 14 m off "
                            "takes nothing ({:.1f})",
                            YesNo(lands), radius, near.Damage, near.Hits, far),
                lands && radius == bazooka.BlastRadius && near.Damage > 0.5f && near.Damage < bazooka.BlastDamage &&
                    near.Hits == 1 && ground.Taken.Names("Bazooka blast") &&
                    ground.Taken.Of(kStruck, DamageType::Ballistic).Hits == 0 && far == 0);
}

// The first stand throws once and follows the charge through the air to its burst, the second
// holds the trigger until the charges are gone, and the lock rules are asked last about a throw
// without a lock.
void CheckCracker(Checker& checker, const MechClass& cyclops, const WeaponDef& cracker) {
    // The point on the ground itself, not raised by WithDrop as for the bazooka. Finding the arc
    // is left to the throw, and the check wants it to leave 5 to 45 degrees up and to land within
    // 4 m of this point.
    constexpr XMFLOAT3 kAim{0, 0, 50};
    KitStand stand(cyclops, cracker, MechSection::LeftArm, 4, {10, 0, 50}, {-30, 0, 50});
    std::optional<ShotRecord> launch;
    // An error of 999 stands for no burst yet. It makes the loop record the first burst only, and
    // it fails the limit of 4 m if there never is one.
    float launched = 0, flight = 0, apex = 0, error = 999, radius = 0;
    for (float time = 0; time < 6; time += kCheckStep) {
        stand.Step(time == 0, kAim);
        // Taken from the first step in which a shell is in the air, so the velocity is that of the
        // start and not of a later part of the arc.
        if (!launch && !stand.Weapons.Shots.empty()) {
            launch = stand.Weapons.Shots.front();
            launched = time;
        }
        // The top of the arc is found from the drawn positions, sampled once a step, so it can lie
        // a little below the true one.
        std::vector<WeaponSystem::Flight::DrawnShell> shells;
        stand.Weapons.GetFlight()->CollectShells(shells);
        for (const auto& shell : shells) apex = std::max(apex, shell.Position.y);
        if (error == 999 && !stand.Weapons.Impacts.empty()) {
            const ShotImpact& impact = stand.Weapons.Impacts.front();
            error = std::hypot(impact.Point.x - kAim.x, impact.Point.z - kAim.z);
            flight = time - launched;
            radius = impact.BlastRadius;
        }
    }
    // Without a launch the empty record stands in, so the numbers can still be printed. The check
    // asks for launch first and fails.
    const ShotRecord left = launch.value_or(ShotRecord{});
    const float speed = std::hypot(left.Velocity.x, left.Velocity.y, left.Velocity.z);
    const float up = speed > 0 ? std::asin(left.Velocity.y / speed) * kDegreesPerRadian : 0;
    CheckReport(checker,
                fmt::format("cracker thrown at the ground 50 m ahead: it leaves at {:.0f} m/s, {:.0f} degrees up, tops "
                            "out at {:.1f} m (the hand at {:.1f}), lands {:.1f} m from the aim point after {:.2f} s, a "
                            "burst {:.0f} m across",
                            speed, up, apex, left.Position.y, error, flight, radius),
                launch && IsNear(speed, cracker.ShellSpeed, 0.5f) && up > 5 && up < 45 &&
                    apex > left.Position.y + 0.5f && error < 4 && flight > 1 && flight < 4 &&
                    radius == cracker.BlastRadius);
    const Tally::Sum near = stand.Taken.Of(kStruck, DamageType::Explosive);
    const float far = stand.Taken.Of(kOther, DamageType::Explosive).Damage;
    const bool named = stand.Taken.Names("Cracker blast");
    // The burst reaches 20 m, so the mech at 10 m is well inside and the one at 30 m outside, even
    // if the charge lands a few metres off. The near mech must take more than 20 but less than the
    // full 70.
    CheckReport(checker,
                fmt::format("its burst: the mech 10 m from it takes {:.1f} explosive (\"Cracker blast\": {}); the one "
                            "30 m off takes {:.1f}",
                            near.Damage, YesNo(named), far),
                near.Damage > 20 && near.Damage < cracker.BlastDamage && near.Hits == 1 && named && far == 0);

    KitStand held(cyclops, cracker, MechSection::LeftArm, 4, {10, 0, 50}, {-30, 0, 50});
    std::vector<float> throws;
    for (float time = 0; time < 12; time += kCheckStep)
        throws.insert(throws.end(), static_cast<std::size_t>(held.Step(true, kAim)), time);
    const float gap = throws.size() > 1 ? throws[1] - throws[0] : 0;
    const WeaponState end = WeaponStateOf(held.Gun(), nullptr, false);
    CheckReport(checker,
                fmt::format("held: {} throws in 12 s, {:.2f} s apart, then {} ({} charges left)", throws.size(), gap,
                            WeaponStateName(end), held.Gun().AmmoLeft),
                throws.size() == 3 && IsNear(gap, cracker.CooldownSeconds, 0.02f) && held.Gun().AmmoLeft == 0 &&
                    end == WeaponState::Empty);

    const KyrellLockTuning faithful = KyrellLockTuning::Defaults(KyrellControlModel::kFaithful);
    KyrellLockState lock;
    KyrellLockInput input;
    // Both groups are pulled with a fresh lock state, which has no target. The result is read from
    // lock.Triggers, which holds what the rules let through, and not from the input.
    input.Dt = kCheckStep;
    input.Mounts = held.Weapons.Mounts;
    input.Triggers = {.Group1 = true, .Group4 = true};
    UpdateKyrellLock(lock, input, faithful);
    // The last condition makes sure that the faithful tuning really has the rule switched on.
    // Without it, a changed default could make the test of the held guns meaningless.
    CheckReport(checker,
                fmt::format("Kyrell rules, no lock: the guns hold ({}) but the throw goes ({})", lock.HoldText,
                            YesNo(lock.Triggers.Group4)),
                !lock.Triggers.Group1 && std::string_view(lock.HoldText) == "no lock" && lock.Triggers.Group4 &&
                    faithful.FireOnlyWhenLocked >= 0.5f);
}

// ---- In an enemy's hands -------------------------------------------------------------------------------------------

struct KitFight {
    KitFight(const MechClass& cyclops, const std::vector<WeaponMount>& kit, float distance, float seconds,
             int difficulty) {
        PilotField field({0, 0, distance}, 180);
        EnemyPilotTuning tuning;
        tuning.Difficulty = difficulty;
        EnemyMech& enemy = field.AddEnemy(cyclops, kit, {}, 0, tuning);
        // A fixed seed derived from the enemy's id makes the weapons' random numbers the same in
        // each run, so the counts can be compared with limits.
        enemy.Weapons.Reseed(enemy.Id + 1900);
        field.OnHit = [&](const Hit&, float damage, DamageType, const WeaponDef&) { Damage += damage; };
        std::vector<float> cooldowns(kit.size());
        for (float time = 0; time < seconds; time += kFieldStep) {
            field.Step();
            Saw |= enemy.Pilot.Foe.Seen;
            PeakHeat = std::max(PeakHeat, enemy.Heat.Heat);
            ShutDown |= !enemy.Heat.IsRunning();
            // Uses the index of the kit for the enemy's mounts, so they must be in the kit's order
            // and no fewer.
            for (std::size_t i = 0; i < kit.size(); ++i) {
                const WeaponMount& mount = enemy.Weapons.Mounts[i];
                // Picks out the machine gun by its traits: the bazooka drops out because it has a
                // blast radius, the cracker because it's thrown. Burst length is limited for such
                // a gun only.
                const bool rapid = mount.Def.Is(WeaponKind::Shell) && !mount.Def.Thrown && mount.Def.BlastRadius <= 0;
                if (rapid) LongestBurst = std::max(LongestBurst, mount.SustainedSeconds);
                // Counts steps in which a mount fired, at most one per mount and step. Mounts that
                // don't shoot shells are skipped, and a shell weapon that's neither bazooka nor
                // cracker counts as the gun.
                if (!mount.Fired || !mount.Def.Is(WeaponKind::Shell)) continue;
                ++(mount.Def.Name == "Bazooka" ? Bazooka : mount.Def.Name == "Cracker" ? Cracker : Gun);
            }
        }
    }

    bool Saw = false, ShutDown = false;
    int Bazooka = 0, Gun = 0, Cracker = 0;
    float Damage = 0, PeakHeat = 0, LongestBurst = 0;
};

// The distances are chosen around two limits, BazookaPreferMeters and the cracker's 60 m: 400 m
// lies beyond both, 100 m between them and 45 m inside both. Each should bring out a different
// choice of weapons from the same pilot.
void CheckEnemy(Checker& checker, const MechClass& cyclops, const std::vector<WeaponMount>& kit) {
    const KitFight far(cyclops, kit, 400, 10, 1);
    CheckReport(checker,
                fmt::format("the enemy Cyclops with the kit, the player 400 m ahead (beyond bazookaPreferMeters "
                            "{:.0f}): in 10 s it fires the bazooka {} times, the machine gun {} and the cracker {} "
                            "(sees it: {}; {:.0f} damage on the player)",
                            EnemyPilotTuning().BazookaPreferMeters, far.Bazooka, far.Gun, far.Cracker, YesNo(far.Saw),
                            far.Damage),
                far.Saw && far.Bazooka > 1 && far.Gun == 0 && far.Cracker == 0);
    const KitFight near(cyclops, kit, 100, 10, 1);
    CheckReport(checker,
                fmt::format("the player 100 m ahead (inside it): the machine gun {} rounds, the bazooka {}, the "
                            "cracker {} (out of its 60 m); {:.0f} damage on the player",
                            near.Gun, near.Bazooka, near.Cracker, near.Damage),
                near.Saw && near.Gun > 9 && near.Bazooka == 0 && near.Cracker == 0 && near.Damage > 0);
    const KitFight close(cyclops, kit, 45, 10, 1);
    CheckReport(checker,
                fmt::format("the player 45 m ahead: the machine gun {} rounds and the cracker thrown {} times, the "
                            "bazooka {}; {:.0f} damage on the player",
                            close.Gun, close.Cracker, close.Bazooka, close.Damage),
                close.Saw && close.Gun > 9 && close.Cracker >= 1 && close.Bazooka == 0 && close.Damage > 0);

    for (const int difficulty : {0, 1, 2}) {
        EnemyPilotTuning tuning;
        tuning.Difficulty = difficulty;
        // The burst limit for this difficulty, taken from a tuning set up just as KitFight sets up
        // its own, so the pilot is measured against the number it was given.
        const float limit = tuning.Of(tuning.BurstSeconds);
        const KitFight gun(cyclops, kit, 100, 60, difficulty), bazooka(cyclops, kit, 400, 60, difficulty);
        const auto shutDown = [](const KitFight& fight) { return fight.ShutDown ? ", shut down" : ""; };
        const bool cool = !gun.ShutDown && !bazooka.ShutDown && gun.PeakHeat < 100 && bazooka.PeakHeat < 100;
        // The minimum of 60 rounds and 8 rockets keeps a pilot from passing by hardly shooting and
        // so staying cool. The burst may run 0.2 s over its limit, as the pilot acts in steps. On
        // difficulty 0 the burst limit holds too, but heat and shutdown are only reported.
        CheckReport(checker,
                    fmt::format("heat discipline, {}: a minute on the machine gun ({} rounds, longest burst {:.1f} s "
                                "against {:.1f} s, peak heat {:.0f}{}) and on the bazooka ({} shots, peak heat "
                                "{:.0f}{}){}",
                                DifficultyName(difficulty), gun.Gun, gun.LongestBurst, limit, gun.PeakHeat,
                                shutDown(gun), bazooka.Bazooka, bazooka.PeakHeat, shutDown(bazooka),
                                difficulty == 0 ? " (easy may overheat)" : ""),
                    gun.Gun >= 60 && gun.LongestBurst <= limit + 0.2f && bazooka.Bazooka > 7 &&
                        (difficulty == 0 || cool));
    }
}

} // namespace

// Files that fail to load show up as failed checks, and the tests that need them are skipped
// rather than run on empty values. The size of 5 is asked for because CheckKitNumbers reaches into
// the kit by index.
int RunCyclopsKitChecks(const CheckRun& run) {
    Checker checker{"CyclopsKit"};
    const MechClass cyclops = ClassOrDesign(run.Classes, "Cyclops");
    CheckFiles(checker);
    const std::optional<WeaponDef> bazooka = LoadWeaponDef("Bazooka"), cracker = LoadWeaponDef("Cracker");
    CheckReport(checker, "the kit's weapon files load (Bazooka, Cracker)", bazooka && cracker);
    const auto kit = LoadLoadout("Cyclops", "kyrell");
    if (bazooka && cracker && kit && kit->size() == 5) {
        CheckKitNumbers(checker, *bazooka, *cracker, *kit);
        CheckBazooka(checker, cyclops, *bazooka);
        CheckCracker(checker, cyclops, *cracker);
        CheckEnemy(checker, cyclops, *kit);
    }
    if (checker.Failures == 0) LogGame("CyclopsKit: all checks pass");
    return checker.Failures;
}
