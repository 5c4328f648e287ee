/*
 * Brings the characters of a scene to life. Load makes a Person for each mesh component that names
 * a character file it can load, sharing one asset among people with the same file, and gives them
 * skinned meshes if there is a renderer. Update then steers, animates and places the visible
 * people and collects their footsteps for that frame. AppendDraws skins their meshes to the poses
 * that Update left and adds them to the draw list. People and their surfaces point into the
 * assets, so the assets have to live longer.
 */
#include "Characters/SceneCharacters.h"

#include "Characters/CharacterObjectReader.h"
#include "Characters/DistantMesh.h"

#include "Core/Files.h"
#include "Core/Log.h"
#include "Core/Paths.h"
#include "Physics/VectorMath.h"
#include "Platform/Math/DirectXMath.h"
#include "Renderer/Renderer.h"
#include "Scene/SceneModels.h"

#include <algorithm>
#include <chrono>
#include <cmath>

using namespace DirectX;

namespace Engine {

namespace {

// A person this near to a point goes on to the next one, so points needn't be hit exactly.
constexpr float kArrived = 0.4f;            ///< Metres from a point of the route.
constexpr float kTurnOnTheSpot = 0.7f;      ///< Radians off: stop and turn first.
// Well below kTurnOnTheSpot on purpose: the gap keeps a person from switching back and forth
// between turning and walking.
constexpr float kFacing = 0.06f;            ///< Radians off: that is the way.
constexpr float kFastestTurn = 1.4f;        ///< Radians a second on the spot ...
constexpr float kFastestTurnWalking = 0.8f; ///< ... and on the way.

constexpr float kSurfaceError = 0.006f; ///< Metres: people are seen from a mech's height.

struct Steering {
    float Speed = 0, TurnRate = 0;
};

/// Where a person on a route goes next.
Steering FollowRoute(SceneCharacters::Person& person, float seconds) {
    // Needs a route with at least one point. A route point lies on the ground plane, so its y is
    // the world's z.
    const XMFLOAT2& point = person.Route[person.NextPoint];
    const float x = point.x - person.Position.x, z = point.y - person.Position.z;
    // On arrival the person stands for one update and then heads for the next point, going round
    // from the last to the first. With a single point the next is the same one, so the person
    // stays there.
    if (std::hypot(x, z) < kArrived) {
        person.NextPoint = (person.NextPoint + 1) % person.Route.size();
        return {};
    }
    // Heading 0 looks along +z, hence atan2(x, z). The remainder picks the shorter way round: from
    // a heading of 3.0 to a way of -3.0 it gives about 0.28, not -6.0.
    const float off = std::remainder(std::atan2(x, z) - person.Heading, XM_2PI);
    // Turning starts beyond 0.7 radians and, once begun, goes on until the person is within 0.06.
    person.IsTurning = std::fabs(off) > (person.IsTurning ? kFacing : kTurnOnTheSpot);
    if (person.IsTurning) // not past the way that he looks for, however long the frame
        return {0, std::copysign(std::min(kFastestTurn, std::fabs(off) / std::max(seconds, 0.001f)), off)};
    // The correction grows with the error up to a limit: 0.1 radians off gives 0.2 a second, and
    // 0.5 off gives 0.8 instead of 1.0.
    return {person.WalkSpeed, std::clamp(2 * off, -kFastestTurnWalking, kFastestTurnWalking)};
}

void Move(SceneCharacters::Person& person, float seconds, const GroundFunction& ground) {
    // Without a route the person keeps the turn rate from the scene, and the animator keeps the
    // speed that Direct set.
    Steering steering{0, person.TurnRate};
    if (!person.Route.empty()) {
        steering = FollowRoute(person, seconds);
        person.Animator.Set("speed", steering.Speed);
    }
    person.Animator.Set("turn", XMConvertToDegrees(steering.TurnRate));
    // The order matters: the update yields this frame's root step, and the heading is turned
    // before the step is taken along it.
    person.Animator.Update(seconds);
    person.Heading = std::remainder(person.Heading + steering.TurnRate * seconds, XM_2PI);
    person.Position += TurnBy(person.Animator.RootStep(), person.Heading) * person.Scale;

    // The body follows the ground softly; the feet find it exactly.
    const float height = ground(person.Position).Height;
    // The exponential makes the result independent of the frame rate: about 10% of the gap closes
    // in 1/60 s and 63% in 0.15 s. With no time passed the share is 1, which puts the body
    // straight on the ground.
    const float share = seconds > 0 ? 1 - std::exp(-seconds / 0.15f) : 1;
    person.Position.y += (height - person.Position.y) * share;

    person.Pose = person.Animator.Pose();
    const float scale = person.Scale;
    // The feet are solved in the character's own unscaled size. At a scale of 2, ground 1 m high
    // counts as 0.5, and the place asked about is scaled up first.
    const GroundFunction scaledGround = [&](const XMFLOAT3& place) {
        GroundPoint point = ground(place * scale);
        point.Height /= scale;
        return point;
    };
    person.Feet.Apply(seconds, person.Animator, {person.Position * (1 / scale), person.Heading, scaledGround},
                      person.Pose);
}

} // namespace

const CharacterAsset* SceneCharacters::FindAsset(const std::string& name) {
    // The empty entry goes in before loading, so a file that is missing or broken is tried and
    // logged once, and later people with that file get null at once.
    const auto [entry, isNew] = m_Assets.try_emplace(name);
    if (!isNew) return entry->second.get();
    const std::filesystem::path path = FindAssetPath(FromUtf8(name));
    if (path.empty()) {
        Log(LogLevel::Warn, LogCategory::Assets, "Scene: character {} not found", name);
        return nullptr;
    }
    const auto start = std::chrono::steady_clock::now();
    if (std::optional<CharacterFile> file = LoadCharacterFile(path)) {
        auto asset = std::make_unique<CharacterAsset>(std::move(*file));
        for (BakedMesh& mesh : asset->Baked.Meshes)
            if (Renderer) mesh = MakeDistantMesh(mesh, kSurfaceError);
        entry->second = std::move(asset);
        const std::chrono::duration<float, std::milli> time = std::chrono::steady_clock::now() - start;
        const BakedCharacter& baked = entry->second->Baked;
        Log(LogLevel::Info, LogCategory::Assets, "Loaded {}: {} joints, {} meshes, {} clips in {:.1f} ms", name,
            baked.Skeleton.Joints.size(), baked.Meshes.size(), baked.Clips.size(), time.count());
    }
    return entry->second.get();
}

void SceneCharacters::Direct(Person& person, const JsonValue& params) const {
    for (const auto& [name, value] : params.AsObject()) {
        float number = value.AsBool() ? 1.0f : 0.0f;
        // Elements of the route that can't be read as two numbers are left out.
        if (name == "route") {
            for (const JsonValue& element : value.AsArray())
                if (XMFLOAT2 point; ReadFloatArray(element, {&point.x, 2})) person.Route.push_back(point);
        } else if (value.IsBool() || ReadNumber(value, number)) {
            // Speed and turn are kept for Move and also go to the animator, like any other number
            // or bool. The turn is in degrees in the file and in radians in TurnRate.
            if (name == "speed") person.WalkSpeed = number;
            if (name == "turn") person.TurnRate = XMConvertToRadians(number);
            person.Animator.Set(name, number);
        }
    }
}

void SceneCharacters::Load(const Scene& scene) {
    // The handles are known only to the people, so the meshes are released before the people go,
    // and the people go before the assets they refer to.
    for (const std::unique_ptr<Person>& person : m_People)
        for (const Surface& surface : person->Surfaces) Renderer->ReleaseMesh(surface.Handle);
    m_People.clear();
    Footsteps.clear();
    m_Assets.clear(); // an edited file counts from the next map on

    const auto& meshes = scene.All<MeshComponent>();
    for (std::size_t i = 0; i < meshes.Size(); ++i) {
        if (!IsCharacterFile(meshes[i].Model)) continue;
        const CharacterAsset* asset = FindAsset(meshes[i].Model);
        if (!asset) continue;
        Person& person = *m_People.emplace_back(std::make_unique<Person>(meshes.Owner(i), *asset));
        // Of the object's transform, the position, the yaw and the y scale count. The scale
        // applies to all axes and is kept at 0.01 or more, because Move divides by it.
        const Transform place = TransformFromMatrix(scene.GetWorldMatrix(person.Owner));
        person.Position = place.Position;
        person.Heading = XMConvertToRadians(place.Rotation.y);
        person.Scale = std::max(place.Scale.y, 0.01f);
        person.Tint = meshes[i].Color;
        const BehaviourComponent* behaviour = scene.Find<BehaviourComponent>(person.Owner);
        if (behaviour && behaviour->Class == "character") Direct(person, behaviour->Params);
        // Without a renderer people still walk and make footsteps; they have no surfaces, and
        // AppendDraws passes over them.
        if (!Renderer) continue;
        for (const BakedMesh& mesh : asset->Baked.Meshes)
            if (!mesh.Indices.empty())
                person.Surfaces.push_back(
                    {&mesh, Renderer->CreateSkinnedMesh(mesh.Vertices, mesh.Indices, mesh.Weights, mesh.Name)});
    }
}

void SceneCharacters::Update(const Scene& scene, float seconds, const GroundFunction& ground) {
    // The list holds the footsteps of the latest update, so it has to be read before the next one.
    Footsteps.clear();
    for (const std::unique_ptr<Person>& person : m_People) {
        // Hidden people aren't moved or animated, and go on from the same place when they are
        // shown again.
        if (!scene.Get(person->Owner).VisibleInHierarchy) continue;
        Move(*person, seconds, ground);
        for (const ClipEvent* event : person->Animator.Events())
            if (event->Name == "footstep") Footsteps.push_back(person->Position);
    }
}

void SceneCharacters::AppendDraws(const Scene& scene, GreyboxParts& draws) const {
    std::vector<XMFLOAT4X4> joints;
    for (const std::unique_ptr<Person>& person : m_People) {
        if (person->Surfaces.empty() || !scene.Get(person->Owner).VisibleInHierarchy) continue;
        const Skeleton& skeleton = person->Asset.Baked.Skeleton;
        skeleton.ModelSpaceMatrices(person->Pose, joints);
        // With row vectors the left matrix comes first: the inverse bind takes a vertex into the
        // joint's space, and the joint's matrix takes it to its posed place.
        for (std::size_t i = 0; i < joints.size(); ++i)
            XMStoreFloat4x4(&joints[i], XMLoadFloat4x4(&skeleton.Joints[i].InverseBind) * XMLoadFloat4x4(&joints[i]));

        const XMFLOAT3& at = person->Position;
        // Scale, then turn, then move: in another order the position itself would be scaled or
        // turned.
        const XMMATRIX world = XMMatrixScaling(person->Scale, person->Scale, person->Scale) *
                               XMMatrixRotationY(person->Heading) * XMMatrixTranslation(at.x, at.y, at.z);
        for (const auto& [mesh, handle] : person->Surfaces) {
            Renderer->SkinMesh(handle, joints);
            GreyboxPart& part = AddGreyboxPart(draws);
            part.Mesh = static_cast<std::int32_t>(handle);
            XMStoreFloat4x4(&part.World, world);
            // The tint multiplies the colour of the mesh, so a white tint leaves it as it is.
            XMStoreFloat4(&part.Color, XMVectorMultiply(XMLoadFloat4(&mesh->Color), XMLoadFloat4(&person->Tint)));
            part.Roughness = mesh->Roughness;
            part.SceneStatic = false;
        }
    }
}

} // namespace Engine
