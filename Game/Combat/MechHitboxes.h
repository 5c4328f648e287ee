#pragma once

#include "Gameplay/DamageSystem.h"
#include "Mech/Hit.h"

#include <array>
#include <memory>
#include <string_view>
#include <unordered_map>
#include <vector>

struct MechState;
class MechHealth;

/// How far the left and the right arm are turned towards the front, in degrees; see WeaponSystem::ArmAngle.
using ArmAngles = std::array<float, 2>;

/// One hit box as it stands in the world.
struct MechPosedBox {
    DirectX::XMFLOAT3 Centre, HalfExtents;
    DirectX::XMFLOAT4 Rotation;
    int Zone = -1;
};

/// The hitboxes of one mech: its nine section boxes on a skeleton of legs, torso and two arms, so that shots hit what
/// is drawn.
struct MechHitboxSet {
    MechHitboxSet() = default;
    ~MechHitboxSet();
    MechHitboxSet(const MechHitboxSet&) = delete;
    MechHitboxSet& operator=(const MechHitboxSet&) = delete;

    void Pose(const MechState& mech, const ArmAngles& arms);
    bool IsBuilt() const { return Hitboxes.World != nullptr; }

    std::string Name; ///< Of the class that it was built for.
    float ClassHeight = 0;
    Engine::Skeleton Skeleton;
    Engine::HitboxSetDef Def;
    Engine::Hitboxes Hitboxes;
    Engine::ZoneDamageState Zones;
    std::array<DirectX::XMFLOAT3, 2> ArmPivots{}; ///< From the torso's pivot.
    std::vector<DirectX::XMFLOAT4X4> JointMatrices;
    std::vector<MechPosedBox> PosedBoxes;
    HitboxRegistration Registration; ///< For hit targets: the world and the owner of the colliders.
    Engine::DamageSystem* System = nullptr;
};

/// The hitboxes of all mechs in play, and the damage system that knows them. Register every mech each frame, then
/// prune. The collision world must outlive the table.
struct MechHitboxTable {
    struct Entry {
        std::unique_ptr<MechHitboxSet> Set;
        bool Seen = false;
    };

    Engine::DamageSystem Damage; ///< First: the sets leave it when they go.
    std::unordered_map<int, Entry> Sets;
};

/// The entity under which a mech's id is known to the damage system and the collision world.
Engine::Entity MechEntity(int id);

/// Registers and poses a mech; its health, when given, is copied into the zones.
MechHitboxSet* RegisterMechHitboxes(MechHitboxTable& table, Engine::CollisionWorld& world, int id,
                                    const MechState& mech, const ArmAngles& arms = {},
                                    const MechHealth* health = nullptr, std::string_view name = {});
/// Drops the mechs that weren't registered since the last call.
void PruneMechHitboxes(MechHitboxTable& table);
/// Null when the mech has no built hitboxes.
MechHitboxSet* FindMechHitboxes(MechHitboxTable& table, int id);

/// Builds the set anew when the mech's class or world changed, then poses it. True when it was built.
bool EnsureMechHitboxes(std::unique_ptr<MechHitboxSet>& set, Engine::CollisionWorld& world, Engine::Entity entity,
                        const MechState& mech, const ArmAngles& arms);
void BuildMechHitboxDef(MechHitboxSet& set, const MechState& mech);
/// The legs, the torso, the left and the right arm, in the world.
std::array<DirectX::XMFLOAT4X4, 4> MechPartMatrices(const MechState& mech, const ArmAngles& arms,
                                                    const std::array<DirectX::XMFLOAT3, 2>& armPivots);
