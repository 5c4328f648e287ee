/*
 * Wears cameras down as their mech is damaged and tells what the pilot can still see and aim with.
 * Update compares the mech's health with its copy from the last call, passes on part of each
 * section's loss to the cameras there, and rolls for a knockout when the head loses structure.
 * Camera health itself lives in the caller's CameraHealth, while dazzle, whiteout and the rolls
 * belong to CameraDamageState. The view functions read both and change neither, so they belong
 * after the frame's Update.
 */
#include "Mech/CameraDamage.h"

#include "Mech/DataFile.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>
#include <utility>

using DirectX::XMFLOAT3;
using Engine::operator-;

namespace {

// Ties each key to its field, so a new value needs both a field with a default and a row here.
constexpr std::pair<const char*, float CameraDamageConfig::*> kRows[] = {
    {"damageShare", &CameraDamageConfig::DamageShare},
    {"headCriticalChance", &CameraDamageConfig::HeadCriticalChance},
    {"headCriticalStep", &CameraDamageConfig::HeadCriticalStep},
    {"dazzleMeters", &CameraDamageConfig::DazzleMeters},
    {"dazzleSeconds", &CameraDamageConfig::DazzleSeconds},
    {"degradedLockRange", &CameraDamageConfig::DegradedLockRange},
    {"hatchSplashMeters", &CameraDamageConfig::HatchSplashMeters},
    {"hatchWhiteoutSeconds", &CameraDamageConfig::HatchWhiteoutSeconds},
    {"hatchSplashShake", &CameraDamageConfig::HatchSplashShake},
    {"flickerMinSeconds", &CameraDamageConfig::FlickerMinSeconds},
    {"flickerMaxSeconds", &CameraDamageConfig::FlickerMaxSeconds},
};

// Also used when Update has to reset by itself. A fixed seed gives the same series of rolls each
// time.
constexpr std::uint32_t kDefaultSeed = 190;

/// What a section lost since the last update. Armour whose maximum changed was shifted, not shot.
float SectionDamage(const MechHealth& before, const MechHealth& now, int section) {
    const auto s = static_cast<std::size_t>(section);
    // Gains are cut to 0, so a repair in one place can't offset a loss in another. Structure from
    // 40 to 35 and one facing's armour from 20 to 12 make 13.
    float damage = std::max(0.0f, before.Structure[s] - now.Structure[s]);
    for (std::size_t facing = 0; facing < MechFacing::Count; ++facing)
        if (std::abs(before.MaxArmour[s][facing] - now.MaxArmour[s][facing]) < 0.0001f)
            damage += std::max(0.0f, before.Armour[s][facing] - now.Armour[s][facing]);
    return damage;
}

} // namespace

void ReadCameraDamage(const Engine::JsonValue& object, CameraDamageConfig& config) {
    for (const auto& [key, member] : kRows) Engine::GetJsonFloat(object, key, config.*member);
}

const CameraDamageConfig& LoadCameraDamage() {
    // A local static is built on the first call, and the language makes other threads wait for it.
    // Later changes to the file have no effect until the program restarts.
    static const CameraDamageConfig s_Config = [] {
        CameraDamageConfig config;
        DataFile file = ReadDataFile("Cockpits/CameraDamage.json", "camera damage uses its defaults");
        if (file.Root) ReadCameraDamage(*file.Root, config);
        config.Source = std::move(file.Path);
        return config;
    }();
    return s_Config;
}

void CameraDamageState::Reset(const CockpitDef& cockpit, CameraHealth& cameras, const MechHealth& health,
                              std::uint32_t seed) {
    *this = {};
    cameras.Reset(cockpit);
    // Taking the current health as the start means that damage from before the reset costs the
    // cameras nothing.
    m_Before = health;
    m_Started = true;
    m_Dazzles.assign(cockpit.Cameras.size(), 0);
    // Zero stands for no seed given.
    m_Random.seed(seed ? seed : kDefaultSeed);
}

void CameraDamageState::SetCameraHealth(const CockpitDef& cockpit, CameraHealth& cameras, std::size_t camera,
                                        float health, bool headCritical, bool sectionDestroyed) {
    const std::string& id = cockpit.Cameras[camera].Id;
    const CameraState before = cameras.StateOf(id);
    cameras.SetHealth(id, health);
    // Reports a change of state, not each loss. With a full health of 100, going from 70 to 55
    // adds a Degraded entry, and going on to 40 adds none.
    if (const CameraState after = cameras.StateOf(id); after != before)
        Changes.push_back({id, before, after, headCritical, sectionDestroyed});
}

void CameraDamageState::Update(float dt, const CockpitDef& cockpit, CameraHealth& cameras, const MechHealth& health,
                               const CameraDamageConfig& config) {
    // Changes must be read before the next call, which drops them.
    Changes.clear();
    m_Dazzles.resize(cockpit.Cameras.size());
    for (float& dazzle : m_Dazzles) dazzle = std::max(0.0f, dazzle - dt);
    WhiteoutLeft = std::max(0.0f, WhiteoutLeft - dt);
    if (WhiteoutLeft <= 0) WhiteoutSeconds = 0;
    // Starting over drops this frame's damage, as there is nothing to compare it with. Just the
    // number of cameras is checked, so a change to a cockpit with equally many needs an explicit
    // Reset.
    if (!m_Started || cameras.Count() != cockpit.Cameras.size()) return Reset(cockpit, cameras, health, kDefaultSeed);

    for (std::size_t i = 0; i < cockpit.Cameras.size(); ++i) {
        const CockpitCamera& camera = cockpit.Cameras[i];
        if (camera.Direct || cameras.IsLost(camera)) continue;
        // A destroyed section takes its cameras along whatever the damage share. Otherwise a
        // section loss of 13 at a share of 0.5 costs each of its cameras 6.5.
        if (health.Structure[static_cast<std::size_t>(camera.Section)] <= 0)
            SetCameraHealth(cockpit, cameras, i, 0, false, true);
        else if (const float damage = SectionDamage(m_Before, health, camera.Section); damage > 0)
            SetCameraHealth(cockpit, cameras, i,
                            cameras.Health(camera.Id) - damage * std::max(0.0f, config.DamageShare), false, false);
    }

    // The first hit rolls; while the damage goes on, only every so much of it does.
    const float hit = m_Before.Structure[MechSection::Head] - health.Structure[MechSection::Head];
    // A hit counts as first if the last update saw no loss of head structure, so separate shots
    // each get a roll while a steady beam doesn't roll every frame.
    if (hit > 0 && !m_HeadWasHit) {
        m_HeadDamage = 0;
        RollHeadCritical(cockpit, cameras, config);
    } else if (hit > 0) {
        // The lower bound keeps the loop finite if the step is set to 0 or below.
        const float step = std::max(0.1f, config.HeadCriticalStep);
        // What is left over carries on: with a step of 10, three further hits of 6 add up to 6,
        // then 12, which rolls and leaves 2, then 8.
        for (m_HeadDamage += hit; m_HeadDamage >= step; m_HeadDamage -= step)
            RollHeadCritical(cockpit, cameras, config);
    }
    m_HeadWasHit = hit > 0;
    // Must come last, since both the section damage and the head hit are measured against the old
    // copy.
    m_Before = health;
}

void CameraDamageState::RollHeadCritical(const CockpitDef& cockpit, CameraHealth& cameras,
                                         const CameraDamageConfig& config) {
    // The top 24 bits fit a float exactly and give a value from 0 to just below 1, so a chance of
    // 0 never succeeds and a chance of 1 always does.
    if (static_cast<float>(m_Random() >> 8) * 0x1p-24f >= config.HeadCriticalChance) return;
    for (std::size_t i = 0; i < cockpit.Cameras.size(); ++i) {
        const CockpitCamera& camera = cockpit.Cameras[i];
        if (camera.Role != CameraRole::Main || camera.Section != MechSection::Head || camera.Direct ||
            cameras.IsLost(camera))
            continue;
        // One roll takes out one camera, the first in the list that fits. If none is left, the
        // roll has no effect and isn't counted.
        SetCameraHealth(cockpit, cameras, i, 0, true, false);
        ++HeadCriticals;
        return;
    }
}

bool CameraDamageState::DazzleCameras(const MechState& mech, std::span<const SectionBox> boxes,
                                      const CockpitDef& cockpit, const CameraHealth& cameras, const XMFLOAT3& blast,
                                      const CameraDamageConfig& config) {
    m_Dazzles.resize(cockpit.Cameras.size());
    // Kept as the divisor for Dazzle, hence never 0.
    m_DazzleSeconds = std::max(0.01f, config.DazzleSeconds);
    bool dazzled = false;
    for (std::size_t i = 0; i < cockpit.Cameras.size(); ++i) {
        const CockpitCamera& camera = cockpit.Cameras[i];
        // Distance from the lens is what counts; neither the camera's direction nor cover is
        // looked at.
        if (camera.Direct || cameras.IsLost(camera) ||
            Engine::Length(blast - ProjectIntoCamera(mech, camera, boxes)) > config.DazzleMeters)
            continue;
        m_Dazzles[i] = config.DazzleSeconds;
        dazzled = true;
    }
    return dazzled;
}

float CameraDamageState::Dazzle(std::size_t camera) const {
    // With a dazzle of 1.5 seconds, 0.75 left gives 0.5. An index without a timer gives 0.
    return camera < m_Dazzles.size() ? std::clamp(m_Dazzles[camera] / m_DazzleSeconds, 0.0f, 1.0f) : 0;
}

float CameraView::StaticStrength() const {
    if (Direct || State == CameraState::Clear) return 0;
    if (State == CameraState::Lost) return 1;
    // Static jumps to 0.25 as soon as the picture degrades and grows to 1 as health runs out: a
    // fraction of 0.3 is half of the degraded share and gives 0.625.
    return 0.25f + 0.75f * std::clamp(1 - Fraction / CameraHealth::kDegradedShare, 0.0f, 1.0f);
}

CameraView MakeCameraView(const CockpitDef& cockpit, const CameraHealth& cameras, std::size_t camera,
                          const CameraDamageState* damage) {
    // An index past the end gives a view with a null Camera and a Clear state, so check the
    // pointer before using it.
    if (camera >= cockpit.Cameras.size()) return {};
    const CockpitCamera& from = cockpit.Cameras[camera];
    return {.Camera = &from,
            .State = from.Direct ? CameraState::Clear : cameras.StateOf(from.Id),
            .Fraction = cameras.Fraction(from.Id),
            .Dazzle = damage && !from.Direct ? damage->Dazzle(camera) : 0,
            .Direct = from.Direct};
}

CameraView ActiveViewCamera(const CockpitDef& cockpit, const CameraHealth& cameras, const CameraDamageState* damage) {
    std::size_t best = cockpit.Cameras.size();
    // Lies below the -1 of a lost camera, so that a lost one is still chosen when nothing better
    // exists. That is how the Lost state reaches SightFromCameras.
    float bestScore = -2;
    for (std::size_t i = 0; i < cockpit.Cameras.size(); ++i) {
        const CockpitCamera& camera = cockpit.Cameras[i];
        if (camera.Role != CameraRole::Main) continue;
        const float score = camera.Direct ? 2 : cameras.IsLost(camera) ? -1 : cameras.Fraction(camera.Id);
        // A tie keeps the earlier camera, so the picture doesn't jump between equally healthy
        // ones.
        if (score <= bestScore) continue;
        best = i;
        bestScore = score;
    }
    return MakeCameraView(cockpit, cameras, best, damage);
}

bool AllMainCamerasLost(const CockpitDef& cockpit, const CameraHealth& cameras) {
    bool any = false;
    for (const CockpitCamera& camera : cockpit.Cameras) {
        if (camera.Role != CameraRole::Main) continue;
        if (camera.Direct || !cameras.IsLost(camera)) return false;
        any = true;
    }
    // False for a cockpit without main cameras, as it had none to lose.
    return any;
}

CameraSight SightFromCameras(const CockpitDef& cockpit, const CameraHealth& cameras, float hatchOpen,
                             const CameraDamageConfig& config) {
    const CameraView view = ActiveViewCamera(cockpit, cameras);
    const bool degraded = view.State == CameraState::Degraded;
    CameraSight sight;
    // From half open the pilot looks out directly, which also switches off sight, lock and lead.
    sight.ByEye = hatchOpen >= 0.5f;
    sight.Blind = !sight.ByEye && view.State == CameraState::Lost;
    sight.Sight = sight.Lock = !sight.ByEye && !sight.Blind;
    sight.Lead = sight.Sight && !degraded;
    // Between 0.02 and 0.5 the camera picture is still used for aiming, but without weather on the
    // lens.
    sight.Lens = hatchOpen <= 0.02f && !sight.Blind;
    if (degraded) sight.LockRangeScale = std::clamp(config.DegradedLockRange, 0.0f, 1.0f);
    return sight;
}
