#pragma once

#include "Combat/MechHits.h"
#include "Mech/Aabb.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

class Feedback;
struct CameraReport;
struct ShotImpact;

enum class FighterKind : std::uint8_t { Player, Dummy, Enemy, Wingman, Unit };

/// A room that has fighters on the battlefield takes their hits.
class HitTaker {
public:
    virtual ~HitTaker() = default;
    virtual DamageResult TakeHit(int id, const IncomingHit& hit, Feedback& out) = 0;
};

/// Somebody on the battlefield, as everybody else meets him. A mech's record points into the room that owns it, so it
/// stays true while the step goes on; who has no mech fills the fields at the end and enters again after his move.
struct Fighter {
    int Id = -1;
    FighterKind Kind = FighterKind::Dummy;
    std::string Label; ///< On sensors and locks: "DUMMY 3".
    std::string Name;  ///< In reports: "Target dummy".
    std::string Faction;
    int Alert = 0;         ///< What he knows of the player, of AlertLevel.
    bool Hostile = true;   ///< To the player's side.
    bool Provoked = false; ///< His faction is about to turn on the player's, or to make peace with it.
    std::span<const SectionBox> Boxes;
    HitTaker* Room = nullptr;

    // A mech.
    MechController* Mech = nullptr;
    MechHealth* Health = nullptr; ///< Units have one too.
    MechHeat* Heat = nullptr;
    const WeaponSystem* Weapons = nullptr;
    const CameraReport* Cameras = nullptr; ///< What can be seen of its cameras from outside.
    float FootstepLoudness = 1;            ///< Who runs is heard from farther off.

    // Anything else.
    DirectX::XMFLOAT3 Place, Aim; ///< Aim: where others aim at.
    float Facing = 0;             ///< Degrees.
    float SpeedShare = 0;         ///< Of its top speed.
    float SinceShot = 1e9f;       ///< Seconds.
    float Mass = 75;              ///< Tonnes.
    float Radius = 2;
    float Weight = 1; ///< Points as a target of AI pilots.
    bool Wreck = false;
    const std::vector<ShotImpact>* GunImpacts = nullptr;
    bool IsLightVehicle = false;  ///< A shield bash always destroys one.
    std::optional<Aabb> Obstacle; ///< What it puts in a mech's way.

    bool IsDestroyed() const { return Mech ? Health && Health->IsDestroyed() : Wreck; }
    const DirectX::XMFLOAT3& Position() const { return Mech ? Mech->State().Position : Place; }
    DirectX::XMFLOAT3 AimPoint() const;
    /// His pace as a share of his top speed.
    float PaceShare() const;
    /// Who fired just now is easy to hear.
    float SecondsSinceShot() const;
    /// Of his shots in this step.
    std::span<const ShotImpact> Impacts() const;
    /// What he puts in the way of others; nothing while a claw holds him.
    std::optional<Aabb> Blocks() const;
    HitTarget AsTarget() const;
};
