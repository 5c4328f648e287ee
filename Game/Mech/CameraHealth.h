#pragma once

#include "Mech/CockpitCabin.h"
#include "Mech/Hit.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

enum class CameraState : std::int32_t { Clear, Degraded, Lost };

/// How well the cameras of one cockpit still see. An id that no camera has is healthy and can't be hurt.
class CameraHealth {
public:
    /// The share of its health from which a camera's picture suffers.
    static constexpr float kDegradedShare = 0.6f;

    void Reset(const CockpitDef& cockpit);

    std::size_t Count() const { return m_Cameras.size(); }
    /// -1 for an id that no camera has.
    float Health(std::string_view id) const;
    /// Of the full health.
    float Fraction(std::string_view id) const;
    void SetHealth(std::string_view id, float value);
    void Damage(std::string_view id, float amount);
    CameraState StateOf(std::string_view id) const;
    bool IsLost(const CockpitCamera& camera) const { return StateOf(camera.Id) == CameraState::Lost; }

private:
    struct Entry {
        std::string Id;
        float Now = 0, Full = 0;
    };
    const Entry* Find(std::string_view id) const;

    std::vector<Entry> m_Cameras;
};

/// The box of the mech that carries a camera; of two of its section a shoulder's camera sits on the second.
const SectionBox* BoxOf(const CockpitCamera& camera, std::span<const SectionBox> boxes);
/// Where a camera looks out of its mech, in the world.
DirectX::XMFLOAT3 ProjectIntoCamera(const MechState& mech, const CockpitCamera& camera,
                                    std::span<const SectionBox> boxes);

/// Which cameras of a mech see a point. Its own hull may be in their way.
struct CameraVisibility {
    bool Seen = false;
    bool SeenOnMain = false;      ///< By a main camera: good enough to aim by.
    bool OnlySlowCameras = false; ///< Only by cameras below 20 pictures a second.
    bool HiddenByHull = false;    ///< No camera sees it, but one would through the mech's own body.
    int FirstCamera = -1;
};

/// Without a health every camera works. Emergency cameras count once the main cameras are gone.
CameraVisibility WhichCameraSees(const MechState& mech, const CockpitDef& cockpit, std::span<const SectionBox> boxes,
                                 const DirectX::XMFLOAT3& point, const CameraHealth* cameras = nullptr);
CameraVisibility WhichCameraSees(const MechState& mech, const CockpitDef& cockpit, const DirectX::XMFLOAT3& point,
                                 const CameraHealth* cameras = nullptr);

/// What a class's cameras cover, in degrees of the horizon and of height.
struct CockpitCoverage {
    float BlindDegrees = 0;
    float SlowDegrees = 0; ///< Seen, but only by slow cameras.
    float FrontLowDegrees = 0, FrontHighDegrees = 0;
    float HiddenWithinMetres = 0; ///< A tank nearer than this, straight ahead, is out of sight.
};
CockpitCoverage MeasureCockpitCoverage(const MechClass& mechClass);
