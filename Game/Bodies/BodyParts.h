#pragma once

#include "Bodies/MechBody.h"
#include "Bodies/Plates.h"
#include "Bodies/WalkingLegs.h"

#include "Mech/BodyGeometry.h"
#include "Mech/MechHealth.h"
#include "Platform/Math/DirectXMath.h"
#include "View/MeshData.h"

// What the bodies share: frames, legs and surfaces. Body designs are in units of height / 12 unless they say metres.

/// The colour of everything that is destroyed.
inline constexpr DirectX::XMFLOAT4 kWreckBlack{0.015f, 0.014f, 0.013f, 1};
inline constexpr DirectX::XMFLOAT4 kDefaultPaint{0.13f, 0.15f, 0.08f, 1};
inline constexpr DirectX::XMFLOAT4 kGlowBlue{0.05f, 0.35f, 0.65f, 1};

struct BodySurface {
    DirectX::XMFLOAT4 Color;
    float Emission = 0;
    float Roughness = 0.6f;
    float Reflectivity = 0.04f; ///< Of a part that doesn't glow; glowing ones have a glass of their own.

    /// The same material, burnt out.
    BodySurface Wrecked() const { return {kWreckBlack, 0, Roughness, Reflectivity}; }
};

/// Appends a part of any mesh; the built-in ones are 1 m across.
GreyboxPart& AddGreyboxMatrixPart(GreyboxParts& parts, Engine::MeshHandle mesh, DirectX::FXMMATRIX world,
                                  const BodySurface& surface);
/// Appends a box of a size at a centre within the parent's frame.
void AddGreyboxBox(GreyboxParts& parts, DirectX::FXMMATRIX parent, const DirectX::XMFLOAT3& centre,
                   const DirectX::XMFLOAT3& size, const BodySurface& surface);

/// Appends armour of a shape and size, in units, within a frame in metres; a box of that size while there are no
/// plates.
void AddPlate(GreyboxParts& parts, PlateShape shape, const DirectX::XMFLOAT3& size, float unit,
              DirectX::FXMMATRIX frame, const BodySurface& surface);

/// What is left of a mech.
class BodyDamage {
public:
    explicit BodyDamage(const MechHealth* health);

    bool IsWrecked() const { return m_Wrecked; }
    /// Whether the section itself is shot off.
    bool IsLost(int section) const { return m_Health && m_Health->Structure[static_cast<std::size_t>(section)] <= 0; }
    /// The surface, burnt out when the mech or the section is.
    BodySurface Show(int section, const BodySurface& surface) const {
        return m_Wrecked || IsLost(section) ? surface.Wrecked() : surface;
    }

private:
    const MechHealth* m_Health;
    bool m_Wrecked;
};

/// Whether the mech has burnt out. One whose pilot died in the open hatch keeps its looks.
bool IsWrecked(const MechHealth& health);

/// A frame that turns by a heading and stands at a position.
DirectX::XMMATRIX HeadingFrame(float heading, const DirectX::XMFLOAT3& position);
/// The frame, tipped by degrees about its x axis at a height; a positive pitch lowers the front.
DirectX::XMMATRIX Pitched(float degrees, float height, DirectX::FXMMATRIX frame);
/// The frame, turned by degrees about an upright axis through a point of its own.
DirectX::XMMATRIX Swung(float degrees, const DirectX::XMFLOAT3& pivot, DirectX::FXMMATRIX frame);

/// A mech's frames at this moment.
struct BodyFrames {
    /// Design units are `unit` metres.
    BodyFrames(const MechState& mech, float unit);

    const MechState& Mech;
    float Unit;
    float Base;                    ///< Of the upper body above the position, in metres.
    DirectX::XMMATRIX Legs, Torso; ///< About the position, so heights are the mech's own.
};

/// The knee or elbow of a limb with two equal bones, bent towards a direction. Limbs out of reach are straight.
DirectX::XMFLOAT3 BendJoint(const DirectX::XMFLOAT3& start, const DirectX::XMFLOAT3& end, float bone,
                            const DirectX::XMFLOAT3& towards);
/// The frame of a bone: y runs from `start` to `end`, x is across, the origin is in the middle.
DirectX::XMMATRIX BoneFrame(const DirectX::XMFLOAT3& start, const DirectX::XMFLOAT3& end,
                            const DirectX::XMFLOAT3& right);
/// The box legs of a class.
struct LegDesign {
    LegMeasures Measures;
    DirectX::XMFLOAT2 Thigh, Shin; ///< Width and depth.
    DirectX::XMFLOAT3 Foot;
    float FootForward;
    DirectX::XMFLOAT3 KneePad; ///< No size: none.
    float KneePadForward;
};
struct LegSurfaces {
    BodySurface Thigh, Shin, Foot, KneePad;
    BodySurface Guard; ///< Of the armour that only the shapes of the legs have.
};
void AddLeg(GreyboxParts& parts, const LegPose& leg, float unit, const LegDesign& design, const LegSurfaces& surfaces);

/// What a hit box shows.
struct BoxLook {
    int Kind; ///< Picks the surface.
    PlateShape Shape = Plates::Plain;
};
/// A row of a body's table that isn't a hit box.
struct BodyDetail {
    BodyBox Box;
    int Kind;
    float Roll = 0; ///< Degrees about its own z axis.
    PlateShape Shape = Plates::Plain;
};

/// Appends an upper body: the class's hit boxes with the looks given, then the details. Lost arms are left out, the
/// others swing about their shoulders.
void AddUpperBody(GreyboxParts& parts, const BodyFrames& frames, const BodyDrawOptions& options,
                  std::span<const BodySurface> surfaces, std::span<const BoxLook> boxes,
                  std::span<const BodyDetail> details);

void BuildStandardBody(const MechState& mech, GreyboxParts& parts, const BodyDrawOptions& options);
void BuildWardenGreybox(const MechState& mech, GreyboxParts& parts, const BodyDrawOptions& options);
void BuildParagonGreybox(const MechState& mech, GreyboxParts& parts, const BodyDrawOptions& options);
void BuildBulwarkGreybox(const MechState& mech, GreyboxParts& parts, const BodyDrawOptions& options);
void BuildCyclopsGreybox(const MechState& mech, GreyboxParts& parts, const BodyDrawOptions& options);
