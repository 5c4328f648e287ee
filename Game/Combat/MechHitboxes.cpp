/*
 * Gives mechs box-shaped hit volumes that follow their legs, torso and arms, and enters them in a
 * collision world and a damage system. RegisterMechHitboxes is the per-frame way in: it makes or
 * renews a set through EnsureMechHitboxes, registers it and copies health into its zones.
 * BuildMechHitboxDef runs for a new or changed class. MechPartMatrices serves both the bind pose
 * and the current pose, so the two agree. PruneMechHitboxes belongs after the registrations, since
 * it drops the sets that weren't marked since its last run.
 */
#include "Combat/MechHitboxes.h"

#include "Mech/BodyGeometry.h"
#include "Mech/GameLog.h"
#include "Mech/MechController.h"
#include "Mech/MechHealth.h"

#include <utility>

using namespace DirectX;

namespace {

// Second member of the entities from MechEntity. The shifts bind before the ors, so 'T' lands in
// the top byte.
constexpr std::uint32_t kMechTag = 'T' << 24 | 'A' << 16 | 'R' << 8 | 'V';
// In the order of MechPartMatrices' result, which BuildMechHitboxDef walks by the same index. The
// spellings must match those in JointOfSection.
constexpr const char* kJointNames[] = {"legs", "torso", "arm_l", "arm_r"};
// Indexed by section number up to MechSection::Count, so a new section needs a name at its own
// position.
constexpr const char* kZoneNames[] = {"head",     "center_torso", "left_torso", "right_torso",
                                      "left_arm", "right_arm",    "legs"};

const char* JointOfSection(int section) {
    switch (section) {
    case MechSection::Legs:
        return "legs";
    case MechSection::LeftArm:
        return "arm_l";
    case MechSection::RightArm:
        return "arm_r";
    default:
        return "torso";
    }
}

// DirectXMath keeps the translation in row 3. A matrix that can't be decomposed, such as one with
// zero scale, leaves scale and rotation at the pose's defaults.
Engine::JointPose ToPose(FXMMATRIX matrix) {
    Engine::JointPose pose;
    XMStoreFloat3(&pose.Position, matrix.r[3]);
    XMVECTOR scale, rotation, translation;
    if (XMMatrixDecompose(&scale, &rotation, &translation, matrix)) {
        XMStoreFloat3(&pose.Scale, scale);
        XMStoreFloat4(&pose.Rotation, XMQuaternionNormalize(rotation));
    }
    return pose;
}

// The first collider stands for all of them. Another world or owner, or a collider that the world
// no longer knows, makes EnsureMechHitboxes add them anew.
bool IsColliding(const MechHitboxSet& set, const Engine::CollisionWorld& world, Engine::Entity entity) {
    return set.Hitboxes.World == &world && set.Registration.Owner == entity && !set.Hitboxes.Instances.empty() &&
           world.FindCollider(set.Hitboxes.Instances.front().Collider) != nullptr;
}

} // namespace

Engine::Entity MechEntity(int id) {
    return {static_cast<std::uint32_t>(id), kMechTag};
}

std::array<XMFLOAT4X4, 4> MechPartMatrices(const MechState& mech, const ArmAngles& arms,
                                           const std::array<XMFLOAT3, 2>& armPivots) {
    const XMMATRIX place =
        XMMatrixTranslation(mech.Position.x, mech.Position.y + mech.CockpitHeight(), mech.Position.z);
    // A hit rocks the torso back, a dead reactor lets it hang forward.
    const float pitch = mech.HitJolt - mech.SlumpAngle();
    // The leftmost matrix acts first, so the torso tilts before it takes its heading. HitJolt 4
    // and SlumpAngle 10 give a pitch of -6, thus a turn of +6 degrees about X.
    const XMMATRIX torso = XMMatrixRotationX(-pitch * kRadiansPerDegree) *
                           XMMatrixRotationY(mech.TorsoHeading * kRadiansPerDegree) * place;
    std::array<XMFLOAT4X4, 4> parts;
    XMStoreFloat4x4(&parts[0], XMMatrixRotationY(mech.LegHeading * kRadiansPerDegree) * place);
    XMStoreFloat4x4(&parts[1], torso);
    for (std::size_t i = 0; i < arms.size(); ++i) {
        const XMFLOAT3& pivot = armPivots[i];
        // The arm turns about its shoulder first; the torso's matrix comes last and carries it
        // along through tilt and heading.
        XMStoreFloat4x4(&parts[2 + i], XMMatrixRotationY(arms[i] * kRadiansPerDegree) *
                                           XMMatrixTranslation(pivot.x, pivot.y, pivot.z) * torso);
    }
    return parts;
}

void BuildMechHitboxDef(MechHitboxSet& set, const MechState& mech) {
    // The class at rest at the origin is the bind pose.
    MechController rest;
    rest.Reset(mech.Class, {}, 0);
    std::array<SectionBox, 9> boxes;
    rest.State().SectionBoxes(boxes);
    for (int i = 0; i < 2; ++i) {
        // Relies on RightArm following LeftArm. The resting mech stands at the origin with heading
        // 0, so taking off the cockpit height is enough to make the point an offset from the
        // torso's pivot.
        set.ArmPivots[static_cast<std::size_t>(i)] = ShoulderPoint(rest.State(), MechSection::LeftArm + i);
        set.ArmPivots[static_cast<std::size_t>(i)].y -= rest.State().CockpitHeight();
    }
    const auto parts = MechPartMatrices(rest.State(), {}, set.ArmPivots);

    set.Skeleton = {};
    for (std::size_t i = 0; i < parts.size(); ++i) {
        const XMMATRIX part = XMLoadFloat4x4(&parts[i]);
        const bool isArm = i >= 2;
        // A child's world matrix is its local one times its parent's, so the torso's inverse gives
        // the arm's local matrix. Legs and torso have no parent.
        const XMMATRIX local = isArm ? part * XMMatrixInverse(nullptr, XMLoadFloat4x4(&parts[1])) : part;
        Engine::Joint& joint = set.Skeleton.Joints.emplace_back();
        joint.Name = kJointNames[i];
        joint.Parent = isArm ? 1 : -1;
        joint.Bind = ToPose(local);
        XMStoreFloat4x4(&joint.InverseBind, XMMatrixInverse(nullptr, part));
    }

    MechHealth health;
    health.Reset(mech.Class);
    // Read before Def is cleared, so that the number keeps rising through rebuilds.
    const std::int32_t generation = set.Def.Generation + 1;
    set.Def = {};
    set.Def.Name = mech.Class.Name + " (greybox)";
    set.Def.ReferenceJoint = "torso";
    set.Def.FrontArc = set.Def.RearArc = 120;
    set.Def.Factors = {{{1, 1}, {0.7f, 1}, {0.8f, 1.2f}}};
    set.Def.Generation = generation;
    // Zone i is section i. The boxes below name their zone by section number and
    // RegisterMechHitboxes copies health by the same index, so this order must stay.
    for (std::size_t i = 0; i < MechSection::Count; ++i) {
        const auto& armour = health.MaxArmour[i];
        set.Def.Zones.push_back({kZoneNames[i], std::string(SectionName(static_cast<int>(i))), armour[0], armour[1],
                                 armour[2], health.MaxStructure[i]});
    }
    for (const SectionBox& box : boxes)
        set.Def.Hitboxes.push_back({.Zone = box.Section,
                                    .Joint = JointOfSection(box.Section),
                                    .Kind = Engine::HitboxDef::Shape::Box,
                                    .Centre = box.Centre,
                                    .HalfExtents = box.HalfExtents,
                                    .Angles = {0, box.YawDegrees, 0}});
    set.Zones.Init(set.Def);
    set.JointMatrices.assign(parts.size(), {});
    set.Name = mech.Class.Name;
    set.ClassHeight = mech.Class.Height;
}

// RegisterMechHitboxes sets System; a set without one has nothing to leave. The system must still
// be alive here.
MechHitboxSet::~MechHitboxSet() {
    if (System) System->Unregister(Registration.Owner);
}

void MechHitboxSet::Pose(const MechState& mech, const ArmAngles& arms) {
    const auto parts = MechPartMatrices(mech, arms, ArmPivots);
    // Undoes the bind pose, then applies the current one: a resting mech 10 m along x gets a plain
    // shift by 10. The result is in world space already, hence the identity passed below.
    for (std::size_t i = 0; i < JointMatrices.size(); ++i)
        XMStoreFloat4x4(&JointMatrices[i], XMLoadFloat4x4(&Skeleton.Joints[i].InverseBind) * XMLoadFloat4x4(&parts[i]));
    Hitboxes.Update(JointMatrices, kIdentity4x4);

    PosedBoxes.clear();
    for (const Engine::HitboxInstance& instance : Hitboxes.Instances)
        PosedBoxes.push_back({instance.Position, instance.Shape.HalfExtents, instance.Rotation, instance.Zone});
}

bool EnsureMechHitboxes(std::unique_ptr<MechHitboxSet>& slot, Engine::CollisionWorld& world, Engine::Entity entity,
                        const MechState& mech, const ArmAngles& arms) {
    if (!slot) slot = std::make_unique<MechHitboxSet>();
    MechHitboxSet& set = *slot;
    const bool rebuild =
        set.Def.Hitboxes.empty() || set.Name != mech.Class.Name || set.ClassHeight != mech.Class.Height;
    bool built = false;
    // Lost colliders or another world alone renew only the instances and colliders; Def and its
    // zones are kept.
    if (rebuild || !IsColliding(set, world, entity)) {
        // The old colliders go while World still names the world that holds them.
        set.Hitboxes.RemoveColliders();
        set.Hitboxes.Instances.clear();
        set.Hitboxes.World = nullptr;
        if (rebuild) BuildMechHitboxDef(set, mech);
        // These point into the set itself, so it must keep its address: it can't be copied and
        // lives behind a unique_ptr.
        set.Hitboxes.Def = &set.Def;
        set.Hitboxes.Skeleton = &set.Skeleton;
        set.Hitboxes.Owner = entity;
        set.Hitboxes.Active = true;
        set.Hitboxes.Build();
        // World stays null in this case, so IsBuilt is false and the next call tries again.
        if (set.Hitboxes.Instances.empty()) {
            WarnGame("Hitboxes {}: no hitbox fits the skeleton", set.Def.Name);
        } else {
            set.Hitboxes.World = &world;
            set.Hitboxes.AddColliders();
            built = true;
        }
        set.Registration = {set.Hitboxes.World, entity};
        if (set.System) set.System->Register(entity, &set.Hitboxes, &set.Zones, set.Def.Name);
    }
    set.Pose(mech, arms);
    return built;
}

MechHitboxSet* RegisterMechHitboxes(MechHitboxTable& table, Engine::CollisionWorld& world, int id,
                                    const MechState& mech, const ArmAngles& arms, const MechHealth* health,
                                    std::string_view name) {
    MechHitboxTable::Entry& entry = table.Sets[id];
    entry.Seen = true;
    const Engine::Entity entity = MechEntity(id);
    // Asked before EnsureMechHitboxes, which may register the entity itself and so hide that it
    // was unknown.
    const bool known = table.Damage.Find(entity) != nullptr;
    const bool built = EnsureMechHitboxes(entry.Set, world, entity, mech, arms);
    MechHitboxSet& set = *entry.Set;
    if ((built || !known) && set.IsBuilt()) {
        if (set.System && set.System != &table.Damage) set.System->Unregister(entity);
        set.System = &table.Damage;
        table.Damage.Register(entity, &set.Hitboxes, &set.Zones,
                              name.empty() ? fmt::format("Mech {}", id) : std::string(name));
    }
    // With health given, the zones are overwritten on each call, so MechHealth has the last word
    // over them.
    if (health && set.Zones.Values.size() == MechSection::Count)
        for (std::size_t i = 0; i < MechSection::Count; ++i)
            set.Zones.Set(static_cast<std::int32_t>(i), {health->Armour[i], health->Structure[i]});
    // May be a set that isn't built, unlike the result of FindMechHitboxes. The table owns it
    // until a prune erases it.
    return &set;
}

void PruneMechHitboxes(MechHitboxTable& table) {
    for (auto entry = table.Sets.begin(); entry != table.Sets.end();) {
        // Reads and clears the mark in one step. Erasing destroys the set, which then leaves the
        // damage system.
        if (std::exchange(entry->second.Seen, false))
            ++entry;
        else
            entry = table.Sets.erase(entry);
    }
}

MechHitboxSet* FindMechHitboxes(MechHitboxTable& table, int id) {
    // Uses find rather than [], so that asking for an unknown id adds no entry.
    const auto entry = table.Sets.find(id);
    return entry != table.Sets.end() && entry->second.Set && entry->second.Set->IsBuilt() ? entry->second.Set.get()
                                                                                          : nullptr;
}
