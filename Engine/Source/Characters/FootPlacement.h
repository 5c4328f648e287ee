#pragma once

#include "Characters/CharacterAnimator.h"

#include <functional>

namespace Engine {

/// The ground under a point.
struct GroundPoint {
    float Height = 0;
    DirectX::XMFLOAT3 Normal{0, 1, 0};
};
/// Finds the ground at a place, at about the height of the place.
using GroundFunction = std::function<GroundPoint(const DirectX::XMFLOAT3& place)>;

/// From the space of a character that faces the heading, in radians, to the world's.
DirectX::XMFLOAT3 TurnBy(const DirectX::XMFLOAT3& vector, float heading);

/// Keeps a character's feet on the ground, whatever its shape: a foot that stands stays where it is while the body
/// moves and turns above it, lies flat on slopes and never sinks in. A foot that was left behind takes a step of its
/// own.
class FootPlacement {
public:
    /// The asset must outlive it.
    explicit FootPlacement(const CharacterAsset& asset);

    /// Where a character stands.
    struct Stand {
        DirectX::XMFLOAT3 Position;
        float Heading = 0; ///< Radians; 0 faces +z.
        const GroundFunction& Ground;
    };
    /// Bends the legs of the animator's pose.
    void Apply(float seconds, const CharacterAnimator& animator, const Stand& stand, SkeletonPose& pose);
    /// Whether the foot bears the body and stays where it is.
    bool IsDown(std::size_t leg) const { return m_Feet[leg].IsDown; }

private:
    /// From the ankle to both ends of the sole.
    struct Sole {
        DirectX::XMFLOAT3 Heel, Ball;
    };
    struct Foot {
        Sole Rest;    ///< In the ankle's space.
        Sole InWorld; ///< As it was last posed.
        bool IsDown = false;
        DirectX::XMFLOAT3 Spot; ///< Where the ankle of a standing foot is, in the world.
        float SpotHeading = 0;  ///< Where its ball points, in radians.
        // How far it is from where the clip has it.
        DirectX::XMFLOAT3 Offset;
        float Turn = 0;
        float Lift = 0;  ///< Metres between sole and ground.
        float Floor = 0; ///< The ground under the foot; a swinging foot looks ahead.

        // A step of its own.
        float StepLeft = 0; ///< The share that is to come.
        DirectX::XMFLOAT3 StepFrom;
        float StepFromTurn = 0;
    };

    void PlaceFoot(std::size_t leg, float seconds, const CharacterAnimator& animator, const Stand& stand);
    float FindDrop(std::size_t leg, float clipGround) const;
    void MoveFoot(Foot& foot, float seconds, bool isDown, bool isStanding, const DirectX::XMFLOAT3& place,
                  float heading);
    void RollFoot(Foot& foot, const Sole& sole, const DirectX::XMFLOAT3& normal) const;
    float FindFloor(Foot& foot, float seconds, const DirectX::XMFLOAT3& place, const DirectX::XMFLOAT3& ahead,
                    const GroundFunction& ground) const;
    static float LowestOf(const Sole& sole);
    bool IsStepping() const;

    const CharacterAsset& m_Asset;
    std::vector<Foot> m_Feet;
    std::vector<LimbTarget> m_Targets;
    std::vector<DirectX::XMFLOAT4X4> m_Places;
    float m_Drop = 0; ///< Of the pelvis, so that every leg reaches its foot.
    int m_Pelvis = -1;
    bool m_IsPlaced = false;
};

} // namespace Engine
