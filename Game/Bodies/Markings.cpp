/*
 * Lays a mech's two-digit number and its faction's emblem over its torso and shields as square
 * decals. AppendMarkings takes the class's table of marks, drops those on lost sections and hands
 * the rest to Stenciller, which turns them into world space and appends the decals. A map shared
 * by all calls remembers which emblem pictures exist, so that a file isn't searched for each time;
 * RetryMissingEmblem makes it forget a miss.
 */
#include "Bodies/Markings.h"

#include "Bodies/BodyParts.h"
#include "Bodies/CyclopsLegs.h"

#include "Core/Files.h"
#include "Core/Paths.h"
#include "Gameplay/ParticleTextureRegistry.h"
#include "Mech/MechState.h"
#include "Physics/VectorMath.h"
#include "View/SceneView.h"

#include <map>
#include <string>
#include <utility>

using namespace DirectX;

namespace {

using namespace MechSection;

enum class Stencil { Number, Emblem };

/// Where something is painted on an upper body, in its units.
struct Mark {
    Stencil What;
    // Once this section is lost, the mark is no longer painted.
    int Section;
    XMFLOAT3 Place;
    XMFLOAT3 Outward; ///< Where the painted side looks.
    float Height;
};

constexpr XMFLOAT3 kLeft{-1, 0, 0}, kRight{1, 0, 0}, kAhead{0, 0, 1}, kBack{0, 0, -1};

constexpr Mark kStandard[] = {{Stencil::Number, LeftTorso, {-2.45f, 4, -0.7f}, kLeft, 0.8f},
                              {Stencil::Number, RightTorso, {2.45f, 4, -0.7f}, kRight, 0.8f},
                              {Stencil::Number, RightTorso, {1.7f, 3.12f, -1.55f}, kBack, 0.62f},
                              {Stencil::Emblem, LeftTorso, {-1.7f, 3.12f, -1.55f}, kBack, 0.62f},
                              {Stencil::Emblem, CenterTorso, {0, 2.5f, 2}, kAhead, 0.9f}};
constexpr Mark kParagon[] = {{Stencil::Number, LeftTorso, {-3.9f, 3.1f, -0.2f}, kLeft, 0.56f},
                             {Stencil::Number, RightTorso, {3.9f, 3.1f, -0.2f}, kRight, 0.56f},
                             {Stencil::Number, RightTorso, {3.05f, 3.2f, -1.15f}, kBack, 0.75f},
                             {Stencil::Emblem, LeftTorso, {-3.05f, 3.2f, -1.15f}, kBack, 0.85f},
                             {Stencil::Emblem, LeftTorso, {-3.05f, 3.2f, 0.8f}, kAhead, 0.85f}};
constexpr Mark kWarden[] = {{Stencil::Number, LeftTorso, {-3.65f, 3.58f, -0.1f}, kLeft, 0.84f},
                            {Stencil::Number, RightTorso, {3.65f, 3.58f, -0.1f}, kRight, 0.84f},
                            {Stencil::Number, RightTorso, {2.8f, 3.4f, -1.6f}, kBack, 0.85f},
                            {Stencil::Emblem, LeftTorso, {-2.8f, 3.4f, -1.6f}, kBack, 1},
                            {Stencil::Emblem, LeftTorso, {-2.8f, 3.4f, 1.4f}, kAhead, 1}};
constexpr Mark kBulwark[] = {{Stencil::Number, LeftTorso, {-3.8f, 3.5f, -0.1f}, kLeft, 0.48f},
                             {Stencil::Number, RightTorso, {3.8f, 3.5f, -0.1f}, kRight, 0.48f},
                             {Stencil::Number, RightTorso, {3.12f, 3.55f, -1.45f}, kBack, 0.62f},
                             {Stencil::Emblem, LeftTorso, {-3.12f, 3.55f, -1.45f}, kBack, 0.7f},
                             {Stencil::Emblem, LeftTorso, {-2.75f, 3.55f, 1.25f}, kAhead, 0.75f}};
// None of these hangs on RightTorso, so losing that side takes no mark away.
constexpr Mark kCyclops[] = {{Stencil::Number, CenterTorso, {0, 2.7f, -2.8f}, kBack, 0.8f},
                             {Stencil::Emblem, LeftTorso, {-4.2f, 2.5f, -0.55f}, kLeft, 1},
                             {Stencil::Number, LeftTorso, {-1.55f, 2.5f, 1.4f}, kAhead, 0.7f}};

// The names have to agree with those in BuilderFor, which picks the body that these places belong
// to. Unknown classes get the standard marks, as they get the standard body.
std::span<const Mark> MarksOf(std::string_view className) {
    if (className == "Paragon") return kParagon;
    if (className == "Warden") return kWarden;
    if (className == "Bulwark") return kBulwark;
    if (className == "Cyclops") return kCyclops;
    return kStandard;
}

/// Whether there is a picture of that name: factions of mods may have no emblem.
std::map<std::string, bool>& KnownEmblems() {
    static std::map<std::string, bool> s_Known;
    return s_Known;
}
bool HasEmblem(const std::string& picture) {
    // A new entry starts as false, and only then is the file searched for. A miss is kept as well,
    // so a faction without an emblem doesn't cost a search per call.
    const auto [known, isNew] = KnownEmblems().try_emplace(picture);
    if (isNew) known->second = !Engine::FindAssetPath(Engine::FromUtf8("Effects/Textures/" + picture + ".png")).empty();
    return known->second;
}

/// Paints pictures side by side.
class Stenciller {
public:
    Stenciller(std::vector<Engine::Decal>& decals, int number, std::string_view faction)
        : m_Decals(decals), m_Number(number), m_Faction(faction) {}

    void Paint(Stencil what, FXMMATRIX frame, const XMFLOAT3& place, const XMFLOAT3& outward, float height) {
        if (what == Stencil::Emblem) {
            const std::string emblem = "emblem_" + std::string(m_Faction);
            if (HasEmblem(emblem)) Add(emblem, frame, place, outward, height, 0);
            return;
        }
        // The number 47 gives pictures 4 and 7, 5 gives 0 and 5, and 147 shows as 47. Shifts of
        // 0.3 to either side put the centres 0.6 of a picture apart.
        Add("number_" + std::to_string(m_Number / 10 % 10), frame, place, outward, height, -0.3f);
        Add("number_" + std::to_string(m_Number % 10), frame, place, outward, height, 0.3f);
    }

private:
    void Add(const std::string& picture, FXMMATRIX frame, const XMFLOAT3& place, const XMFLOAT3& outward, float height,
             float shift) {
        const std::int32_t texture = Engine::ParticleTextureRegistry::Instance().FindSlot(picture + ".png");
        if (texture < 0) return;
        const XMVECTOR into = XMVectorNegate(XMVector3TransformNormal(XMLoadFloat3(&outward), frame));
        const XMVECTOR up = XMVector3TransformNormal(XMVectorSet(0, 1, 0, 0), frame);
        // This is the reader's right. A mark on the back looks towards -z, so into is +z and
        // across +x; one in front gets -x. The tens digit, shifted by -0.3, thus stands on the
        // left in both cases.
        const XMVECTOR across = XMVector3Normalize(XMVector3Cross(up, into));
        // The transformed up vector is as long as the frame's scale, so a height of 0.8 in a frame
        // scaled by 0.5 gives 0.4.
        const float size = height * XMVectorGetX(XMVector3Length(up));

        Engine::Decal& decal = m_Decals.emplace_back();
        XMStoreFloat3(&decal.Position, XMVectorAdd(XMVector3Transform(XMLoadFloat3(&place), frame),
                                                   XMVectorScale(across, shift * size)));
        XMStoreFloat3(&decal.Direction, XMVector3Normalize(into));
        XMStoreFloat3(&decal.Tangent, across);
        decal.Width = decal.Height = size;
        decal.Depth = 0.8f * size;
        decal.Texture = static_cast<std::uint32_t>(texture);
        decal.Roughness = 0.7f;
    }

    std::vector<Engine::Decal>& m_Decals;
    int m_Number;
    std::string_view m_Faction;
};

XMMATRIX UpperBody(const MechState& mech) {
    const bool leans = mech.Class.Name == "Cyclops";
    const BodyFrames frames(mech, mech.Class.Name == "Bulwark" ? 1 : mech.Class.Height / 12);
    // Applied from left to right: a mark is scaled, raised by Base, which is therefore not scaled
    // here, and then posed with the torso.
    return XMMatrixScaling(frames.Unit, frames.Unit, frames.Unit) * XMMatrixTranslation(0, frames.Base, 0) *
           (leans ? CyclopsLegPose(mech).Torso : frames.Torso);
}

} // namespace

bool RetryMissingEmblem(const std::filesystem::path& file) {
    const auto known = KnownEmblems().find(Engine::ToUtf8(file.stem()));
    // A name that was never asked for and an emblem already found both give false. Only a
    // remembered miss is erased; the search itself waits for the next HasEmblem.
    if (known == KnownEmblems().end() || known->second) return false;
    KnownEmblems().erase(known);
    return true;
}

void AppendMarkings(std::vector<Engine::Decal>& decals, const MechState& mech, const MechHealth* health,
                    std::span<const WeaponMount> weapons, int number, std::string_view faction) {
    const BodyDamage damage(health);
    // A wreck returns here and so gets no marks on its shields either.
    if (damage.IsWrecked()) return;
    Stenciller stenciller(decals, number, faction);
    const XMMATRIX body = UpperBody(mech);
    for (const Mark& mark : MarksOf(mech.Class.Name))
        if (!damage.IsLost(mark.Section)) stenciller.Paint(mark.What, body, mark.Place, mark.Outward, mark.Height);

    for (const WeaponMount& mount : weapons) {
        // The smaller of x and z decides the painted side. Half extents of {0.1, 1.5, 1} put the
        // number on the +x face, {1, 1.5, 0.1} on the +z face, both at a height of 0.8.
        const XMFLOAT3& half = mount.ShieldSize;
        if (!mount.Def.Is(WeaponKind::Shield) || mount.Destroyed || !(half.y > 0 && mount.ShieldHealth > 0)) continue;
        // On the broad side that looks away from the mech.
        const bool beside = half.x < half.z;
        // At 0.8 of the smaller half extent the two digits together span at most 1.28 of the half
        // width, which leaves a margin within the full 2.
        stenciller.Paint(Stencil::Number, HeadingFrame(mount.ShieldHeading, mount.ShieldCentre) * HeldLean(mech),
                         beside ? XMFLOAT3{half.x, 0, 0} : XMFLOAT3{0, 0, half.z}, beside ? kRight : kAhead,
                         0.8f * std::min(half.y, beside ? half.z : half.x));
    }
}
