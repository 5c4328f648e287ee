/*
 * Connects a character's file to the functions that bake recipes. BakeRecipeClip checks the
 * recipe, has BuildRig turn role names into joint indices, and calls the baker for the recipe's
 * type with that rig and the clip's parameters. For a moment in time a recipe writes turns and
 * positions into a Frame, which ApplyFrame lays over the bind pose. A role without a joint is -1
 * throughout, and the functions here accept that instead of failing.
 */
#include "Characters/Rig.h"

#include "Characters/CharacterObjectReader.h"

#include "Physics/VectorMath.h"
#include "Platform/Math/DirectXMath.h"

#include <algorithm>

using namespace DirectX;

namespace Engine {

namespace Recipes {

XMFLOAT3 Rig::BindPosition(int joint) const {
    return joint < 0 ? XMFLOAT3() : Skeleton.Joints[static_cast<std::size_t>(joint)].Bind.Position;
}

// The rig keeps a reference to the skeleton, which therefore has to outlive it. Legs are built
// before arms because arms look up their side's leg.
Rig BuildRig(const CharacterFile& file, const Skeleton& skeleton) {
    const CharacterRoles& roles = file.Roles;
    Rig rig{.Skeleton = skeleton};
    const auto find = [&](const std::string& name) { return name.empty() ? -1 : skeleton.FindJoint(name); };
    rig.Root = find(roles.Root);
    rig.Pelvis = find(roles.Pelvis);
    rig.Neck = find(roles.Neck);
    rig.Head = find(roles.Head);
    // Names that aren't found are left out, so unlike the single roles the spine holds no -1.
    for (const std::string& name : roles.Spine)
        if (const int joint = find(name); joint >= 0) rig.Spine.push_back(joint);
    rig.PelvisRest = rig.BindPosition(rig.Pelvis);

    std::vector<XMFLOAT4X4> bind;
    skeleton.ModelSpaceMatrices({}, bind);
    // The side comes from the joint's x in model space: a hip at -0.1 is left. A joint at 0 or a
    // missing one counts as right.
    const auto sideOf = [&](int joint) {
        return joint >= 0 && bind[static_cast<std::size_t>(joint)](3, 0) < 0 ? -1.0f : 1.0f;
    };
    for (const LegRole& role : roles.Legs) {
        RigLeg& leg = rig.Legs.emplace_back(RigLeg{find(role.Hip), find(role.Knee), find(role.Ankle), role.Phase});
        leg.Side = sideOf(leg.Hip);
    }
    if (!rig.Legs.empty() && rig.Legs[0].Knee >= 0 && rig.Legs[0].Ankle >= 0)
        rig.LegLength =
            std::max(0.001f, Length(rig.BindPosition(rig.Legs[0].Knee)) + Length(rig.BindPosition(rig.Legs[0].Ankle)));

    for (const ArmRole& role : roles.Arms) {
        RigArm& arm = rig.Arms.emplace_back(RigArm{find(role.Shoulder), find(role.Elbow), find(role.Hand)});
        arm.Side = sideOf(arm.Shoulder);
        // Sides are exactly 1 or -1, so comparing floats for equality works. The first leg on the
        // arm's side gives the phase; without one it is 0.
        const auto leg = std::ranges::find(rig.Legs, arm.Side, &RigLeg::Side);
        arm.Phase = role.HasPhase ? role.Phase : leg != rig.Legs.end() ? leg->Phase : 0;
    }
    return rig;
}

Frame::Frame(const Rig& rig)
    : PelvisPosition(rig.PelvisRest),
      RootPosition(rig.BindPosition(rig.Root)),
      m_Turns(rig.Skeleton.Joints.size() + 1) {}

void ApplyFrame(const Rig& rig, const Frame& frame, SkeletonPose& pose) {
    rig.Skeleton.BindPose(pose);
    for (std::size_t i = 0; i < pose.size(); ++i) {
        const XMFLOAT3& turn = frame.Turn(static_cast<int>(i));
        // Turns start at zero, so joints that the recipe didn't touch keep their bind rotation
        // unchanged.
        if (turn == XMFLOAT3()) continue;
        const XMFLOAT4 rotation = EulerDegreesToQuaternion(turn);
        // The first factor is applied first, so the turn is about the joint's own axes and the
        // bind rotation follows. Swapped, it would turn about the parent's axes.
        XMStoreFloat4(&pose[i].Rotation,
                      XMQuaternionMultiply(XMLoadFloat4(&rotation), XMLoadFloat4(&pose[i].Rotation)));
    }
    // One joint may be both: the root's place then counts.
    if (rig.Pelvis >= 0) pose[static_cast<std::size_t>(rig.Pelvis)].Position = frame.PelvisPosition;
    if (rig.Root >= 0) pose[static_cast<std::size_t>(rig.Root)].Position = frame.RootPosition;
}

// A value in the clip wins over the recipe's default: for a run with a speed of 5, "speed" gives 5
// and "cycle" gives 0.7. Ranges aren't tested here; BakeRecipeClip has CheckRecipe do that first.
float Parameters::Get(std::string_view name) const {
    const RecipeParameter* parameter = m_Info ? m_Info->Find(name) : nullptr;
    float value = parameter ? parameter->DefaultValue : 0;
    if (const JsonValue* given = m_Recipe.Params.Find(name)) {
        if (given->IsBool()) return given->AsBool() ? 1.0f : 0.0f;
        ReadNumber(*given, value);
    }
    return value;
}

} // namespace Recipes

std::optional<AnimationClip> BakeRecipeClip(const CharacterFile& file, const CharacterClip& clip,
                                            const Skeleton& skeleton, std::string* error) {
    std::vector<std::string> errors;
    if (!clip.Recipe)
        errors.push_back("clip " + QuoteName(clip.Name) + " has no recipe");
    else
        CheckRecipe(file, clip, "clips[" + QuoteName(clip.Name) + "]", errors);
    if (!errors.empty()) {
        if (error) *error = errors.front();
        return std::nullopt;
    }

    struct Baker {
        std::string_view Recipe;
        AnimationClip (*Bake)(const Recipes::Rig&, const CharacterClip&, const Recipes::Parameters&);
    };
    static constexpr Baker kBakers[] = {
        {"walk", Recipes::BakeGait}, {"run", Recipes::BakeGait},  {"idle", Recipes::BakeIdle},
        {"jump", Recipes::BakeJump}, {"wave", Recipes::BakeWave}, {"point", Recipes::BakePoint},
        {"turn", Recipes::BakeTurn},
    };
    // The result is used without a test for the end, so this table must cover all names in
    // RecipeTable.
    const auto baker = std::ranges::find(kBakers, clip.Recipe->Type, &Baker::Recipe);
    AnimationClip baked = baker->Bake(Recipes::BuildRig(file, skeleton), clip, Recipes::Parameters(*clip.Recipe));
    // The clip's own events join those of the baker, and sorting then puts them in order.
    baked.Events.insert(baked.Events.end(), clip.Events.begin(), clip.Events.end());
    baked.SortEvents();
    return baked;
}

} // namespace Engine
