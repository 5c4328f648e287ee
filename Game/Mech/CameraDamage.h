#pragma once

#include "Mech/CameraHealth.h"

#include "Core/Json.h"

#include <filesystem>
#include <random>

/// What hits do to cameras. Named by the file's keys.
struct CameraDamageConfig {
    float DamageShare = 0.5f;        ///< Of what the camera's section loses.
    float HeadCriticalChance = 0.1f; ///< That a hit into the head's structure knocks its main camera out.
    float HeadCriticalStep = 10;     ///< Damage for one more roll while the head keeps being hit.
    float DazzleMeters = 4;
    float DazzleSeconds = 1.5f;
    float DegradedLockRange = 0.7f; ///< Share of the range.
    float HatchSplashMeters = 6;    ///< A blast this near an open hatch blinds the pilot for a moment.
    float HatchWhiteoutSeconds = 0.5f;
    float HatchSplashShake = 0.8f;
    float FlickerMinSeconds = 2, FlickerMaxSeconds = 4; ///< Between the dropouts of a degraded picture.
    std::filesystem::path Source;
};
void ReadCameraDamage(const Engine::JsonValue& object, CameraDamageConfig& config);
/// Assets/Cockpits/CameraDamage.json, read once.
const CameraDamageConfig& LoadCameraDamage();

struct CameraChange {
    std::string CameraId;
    CameraState From = CameraState::Clear, To = CameraState::Clear;
    bool HeadCritical = false;     ///< Knocked out by one hit.
    bool SectionDestroyed = false; ///< Gone with its section.
};

/// Follows one mech's damage and wears its cameras down. Reset it whenever the mech spawns or changes class.
class CameraDamageState {
public:
    void Reset(const CockpitDef& cockpit, CameraHealth& cameras, const MechHealth& health, std::uint32_t seed);
    /// Once a frame, after the frame's hits.
    void Update(float dt, const CockpitDef& cockpit, CameraHealth& cameras, const MechHealth& health,
                const CameraDamageConfig& config);
    void SetCameraHealth(const CockpitDef& cockpit, CameraHealth& cameras, std::size_t camera, float health,
                         bool headCritical, bool sectionDestroyed);
    /// Whether the blast went off before some camera.
    bool DazzleCameras(const MechState& mech, std::span<const SectionBox> boxes, const CockpitDef& cockpit,
                       const CameraHealth& cameras, const DirectX::XMFLOAT3& blast, const CameraDamageConfig& config);
    /// 1 just dazzled .. 0.
    float Dazzle(std::size_t camera) const;

    std::vector<CameraChange> Changes; ///< Of the last update.
    int HeadCriticals = 0;
    float WhiteoutLeft = 0, WhiteoutSeconds = 0; ///< Of a blast before the open hatch.

private:
    void RollHeadCritical(const CockpitDef& cockpit, CameraHealth& cameras, const CameraDamageConfig& config);

    MechHealth m_Before; ///< The mech's health at the last update.
    bool m_Started = false;
    std::vector<float> m_Dazzles; ///< Seconds left.
    float m_DazzleSeconds = 0.01f;
    bool m_HeadWasHit = false;
    float m_HeadDamage = 0; ///< Towards the next roll.
    std::mt19937 m_Random;
};

/// The picture of one camera.
struct CameraView {
    const CockpitCamera* Camera = nullptr;
    CameraState State = CameraState::Clear;
    float Fraction = 1; ///< Of its health.
    float Dazzle = 0;
    bool Direct = false;

    float StaticStrength() const;
};
CameraView MakeCameraView(const CockpitDef& cockpit, const CameraHealth& cameras, std::size_t camera,
                          const CameraDamageState* damage = nullptr);
/// The picture that the pilot looks at: the best main camera's.
CameraView ActiveViewCamera(const CockpitDef& cockpit, const CameraHealth& cameras,
                            const CameraDamageState* damage = nullptr);
bool AllMainCamerasLost(const CockpitDef& cockpit, const CameraHealth& cameras);

/// What the pilot has to fight with.
struct CameraSight {
    bool ByEye = false; ///< Through the open hatch.
    bool Blind = false; ///< NO SIGNAL.
    bool Sight = false, Lock = false, Lead = false;
    bool Lens = false; ///< Weather on the lens.
    float LockRangeScale = 1;
};
CameraSight SightFromCameras(const CockpitDef& cockpit, const CameraHealth& cameras, float hatchOpen,
                             const CameraDamageConfig& config);
