#pragma once

#include "Platform/Math/Storage.h"

#include <functional>
#include <memory>
#include <optional>

class MechController;
struct MechState;
class MechHealth;

/// How the main cameras of a mech are, as its own pilot and those who aim at it know them.
struct CameraReport {
    bool Blind = false;    ///< All of them are lost.
    bool Degraded = false; ///< One is hurt, and still works.
    float MainHeight = 0;  ///< Of that one above the feet, in metres; 0 when none is left.
};

/// A hatch that stands open far enough for a shot.
struct OpenHatch {
    DirectX::XMFLOAT3 Centre;
    DirectX::XMFLOAT3 Forward; ///< Out of the opening.
    float KillArcDegrees = 60; ///< Off straight in.
};

/// The cameras and the hatch of one mech that an AI pilot flies.
class MechCockpit {
public:
    virtual ~MechCockpit() = default;

    /// Once a frame, before the pilot thinks: wears the cameras with the mech's damage, and moves the hatch.
    virtual void Update(float dt, MechController& mech, const MechHealth& health, bool openHatch) = 0;
    virtual CameraReport Report(const MechState& mech) const = 0;
    /// Whether a camera that works covers the direction of the point.
    virtual bool Sees(const MechState& mech, const DirectX::XMFLOAT3& point) const = 0;
};

/// What AI pilots sit in. While nothing is set they look out of their mech's eyes, and nobody finds a hatch to shoot
/// at.
struct MechCockpits {
    std::function<std::unique_ptr<MechCockpit>(const MechState&, const MechHealth&, int seed)> Make;
    std::function<std::optional<OpenHatch>(const MechState&)> FindOpenHatch;
};
inline MechCockpits& GetMechCockpits() {
    static MechCockpits s_Cockpits;
    return s_Cockpits;
}
