#pragma once

#include "Combat/GunSteadiness.h"
#include "Combat/ShotRecords.h"
#include "Combat/WeaponTriggers.h"

#include "Mech/Melee.h"
#include "Mech/WeaponMount.h"
#include "View/SceneItems.h"

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <vector>

class MechController;
struct MechState;
class MechHeat;
class MechPower;

/// Lengths of a swing's phases in seconds.
struct KyrellMeleeTiming {
    float WindUp = 0;
    float Strike = 0;
    float Recovery = 0;
};

/// The arc that a shield covers, in degrees; a positive centre is turned from straight ahead to the mech's right.
struct KyrellShieldBlock {
    float Arc = 0;
    float Centre = 0;
};

/// One mech's weapons: guns, beams, blades and shields, with their reloads, heat and shells in flight.
///
///     WeaponSystem weapons;
///     weapons.Heat = &heat;
///     weapons.SetMounts(*LoadLoadout("Cyclops"));
///     weapons.Update(dt, controller, &health, triggers, aimPoint, shotWorld);
///
/// The mounts are open: owners read them every frame, and hold shields up through WeaponMount::RaiseHeld. Effects,
/// sounds and pilots read its events.
class WeaponSystem : public ShieldSet, public WeaponEvents {
public:
    class Flight;
    struct Shell;

    WeaponSystem();
    ~WeaponSystem() override;
    WeaponSystem(WeaponSystem&&) noexcept;
    WeaponSystem& operator=(WeaponSystem&&) noexcept;

    /// Takes new weapons, fully loaded, and forgets every shot in flight.
    void SetMounts(std::vector<WeaponMount> mounts);
    /// One frame. The controller takes the recoil.
    void Update(float dt, MechController& controller, const MechHealth* health, const WeaponTriggers& triggers,
                const DirectX::XMFLOAT3& aimPoint, const ShotWorld& world);
    /// The same seed gives the same shots.
    void Reseed(int seed);

    /// Throws away what is loaded and reloads. False when no weapon had a reason to.
    bool ManualReload();
    void RefillMagazines();

    /// Degrees that a shot of this mount may stray now.
    float Spread(const WeaponMount& mount) const;
    /// How far the arm of a section (4 or 5) is turned by its blade or its raised shield, in degrees.
    float ArmAngle(int section) const;
    /// Whether some shield that isn't always up is held up.
    bool ShieldHeld() const;
    float AbsorbWithShields(const Hit& hit, float damage, DamageType type, float torsoHeading, const MechHealth* health,
                            float* taken) override;

    /// Appends the beams, blades, shields and shells of this frame. Blades and shields follow the body of their holder,
    /// and a wreck's are cold.
    void CollectDrawItems(Engine::SceneItems& items, const MechState* holder = nullptr) const;
    /// Only the blades and shields.
    void CollectHeldItems(GreyboxParts& parts, const MechState* holder) const;

    static bool IsReloading(const WeaponMount& mount);
    static bool IsLastMagazine(const WeaponMount& mount);
    /// Full or begun magazines besides the one that is loaded.
    static int MagazinesLeft(const WeaponMount& mount);

    std::vector<WeaponMount> Mounts;
    MechHeat* Heat = nullptr;         ///< Not owned; without it nothing overheats.
    const MechPower* Power = nullptr; ///< Not owned; without it every factor is 1.

    // Set by the owner or its control model.
    float SpreadScale = 1;
    bool AutoReload = true;
    std::optional<KyrellMeleeTiming> MeleeTimes; ///< In place of the weapons' own.
    std::optional<KyrellShieldBlock> AutoBlock;  ///< Shields block unraised, within this arc.

    GunSteadiness Steadiness;
    float HeatGenerated = 0;    ///< Summed up until the owner clears it.
    float MeleeEngagement = -1; ///< Seconds since the blades came out; -1 while they are away.
    float SinceSwing = 0;
    int Seed = 7;

    Flight* GetFlight() const { return m_Flight.get(); }

private:
    struct Frame; ///< What the steps of one update share.

    void EnsureFlight();
    void UpdateGun(WeaponMount& mount, std::size_t index, const Frame& frame);
    void UpdateEngagement(float dt);
    void Fire(WeaponMount& mount, std::size_t index, MechController& controller);
    void AddWeaponHeat(float heat);

    void Swing(WeaponMount& mount, const Frame& frame);
    void SweepBlade(WeaponMount& mount, const Frame& frame, float fromAngle, float toAngle);

    std::unique_ptr<Flight> m_Flight;
};

/// Whether the mech's own body, or the level close by, stands between a muzzle and its aim.
bool IsFireLineBlocked(const DirectX::XMFLOAT3& from, const DirectX::XMFLOAT3& to, const ShotWorld& world);

/// Whether some mount is a shield that has to be raised.
bool HasActiveShield(std::span<const WeaponMount> mounts);

/// The classes by which weapons heat, the coolest first: "small arms", "automatic" ... ; empty for other numbers.
std::string_view WeaponClassName(int weaponClass);
int ClassifyWeapon(const WeaponDef& weapon);

/// Damage from which a weapon counts as heavy: a thick tracer, and explosions where it strikes.
inline constexpr float kHeavyDamage = 20;
