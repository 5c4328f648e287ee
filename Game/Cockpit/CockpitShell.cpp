/*
 * Builds the surroundings of a pilot's eye, which is the origin with z ahead, out of beams, boxes
 * and flattened balls. BuildShell makes one ShellBuilder, picks one of its three shapes by the
 * cockpit's kind and then adds the grips. The shapes take their openings from the main cameras:
 * yaw and field of view set the width, the clamped pitches set the lower and upper edges. Curved
 * edges are rows of short straight beams, and curved walls are rows of flat plates that overlap a
 * little.
 */
#include "Cockpit/CockpitShell.h"

#include "Cockpit/CockpitInterior.h"
#include "Cockpit/GripShapes.h"

#include "Mech/MechMath.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>
#include <optional>

using namespace DirectX;
using Engine::operator+;
using Engine::operator-;
using Engine::operator*;

namespace {

constexpr XMFLOAT4 kHull{0.045f, 0.048f, 0.05f, 1};
constexpr XMFLOAT4 kSeat{0.06f, 0.055f, 0.05f, 1};
constexpr XMFLOAT4 kSeam{0.01f, 0.012f, 0.014f, 1};
constexpr XMFLOAT4 kGlowStrip{0.35f, 0.6f, 0.8f, 1};
constexpr XMFLOAT4 kFrame{0.025f, 0.025f, 0.028f, 1};
constexpr XMFLOAT4 kAmber{1, 0.5f, 0.1f, 1};
constexpr XMFLOAT4 kConsole{0.038f, 0.042f, 0.038f, 1};
constexpr float kLampGlow = 0.4f; // brighter, it would burn out to a white spot in the dark cabin

constexpr float kRingRadius = 1.7f, kStripRadius = 1.6915f, kCanopyRadius = 0.85f;
constexpr float kTubRadius = 0.42f, kTubFrameRadius = 0.4f;

float Sine(float degrees) {
    return std::sin(degrees * kRadiansPerDegree);
}
float Cosine(float degrees) {
    return std::cos(degrees * kRadiansPerDegree);
}
float Tangent(float degrees) {
    return std::tan(degrees * kRadiansPerDegree);
}

// Yaw 0 and pitch 0 lie straight ahead on z; yaw 90 lies on x, to the right, and pitch 90 on y.
XMFLOAT3 OnSphere(float radius, float yaw, float pitch) {
    return {radius * Cosine(pitch) * Sine(yaw), radius * Sine(pitch), radius * Cosine(pitch) * Cosine(yaw)};
}

/// The pitches that a camera sees, with its tilt.
struct PitchRange {
    float Low = 0, High = 0;
};
// Past 90 degrees the cosine in OnSphere turns negative and an edge would flip to the far side of
// the eye, so tilt and field of view together may not reach beyond straight up or down.
PitchRange PitchesOf(const CockpitCamera& camera) {
    return {std::max(-90.0f, camera.LowestPitch()), std::min(90.0f, camera.HighestPitch())};
}

// Holds pointers to the cameras and a reference to the controls, so both have to outlive it;
// BuildShell uses it only within one call.
class ShellBuilder {
public:
    ShellBuilder(const CockpitDef& cockpit, FXMMATRIX cabin, const ControlDeflections& controls, float light,
                 GreyboxParts& parts)
        : m_Parts(cabin, parts), m_Controls(controls), m_Light(light) {
        m_Seams = CameraSeams(cockpit);
        for (const CockpitCamera& camera : cockpit.Cameras)
            if (camera.Role == CameraRole::Main) m_Windows.push_back(&camera);
    }

    /// A ring of screens all round the pilot.
    void BuildPanorama() {
        // Without main cameras the ring spans 40 degrees up and down. Otherwise it spans the
        // pitches of the main cameras together: -30..20 and -20..35 give -30..35.
        PitchRange seen{-40, 40};
        if (!m_Windows.empty()) {
            seen = PitchesOf(*m_Windows.front());
            for (const CockpitCamera* camera : m_Windows) {
                const PitchRange range = PitchesOf(*camera);
                seen = {std::min(seen.Low, range.Low), std::max(seen.High, range.High)};
            }
        }
        for (const float seam : m_Seams) AddRib(kRingRadius, seam, seen, 0.012f, {kSeam});
        for (int i = 0; i < 36; ++i) {
            const float from = 10.0f * static_cast<float>(i), to = from + 10;
            for (const auto& [edge, inward] : {std::pair{seen.Low, 0.6f}, std::pair{seen.High, -0.6f}}) {
                AddArc(kRingRadius, from, to, edge, 0.05f, {kFrame});
                AddArc(kStripRadius, from, to, edge + inward, 0.012f, {kGlowStrip, 0.8f});
            }
        }
        // Closes the ring below and above. The disc is as wide as the ring at that pitch, about
        // 2.6 at 40 degrees, and the lift of half its thickness puts its inner face level with the
        // edge.
        const auto disc = [&](float pitch, float lift) {
            const float width = 2 * kRingRadius * Cosine(pitch);
            m_Parts.AddBall({0, kRingRadius * Sine(pitch) + lift, 0}, {width, 0.04f, width}, {kHull});
        };
        disc(seen.Low, -0.02f);
        disc(seen.High, 0.02f);
        AddSeat(kRingRadius * Sine(seen.Low), true);
    }

    /// One large window in front.
    void BuildCanopy() {
        // The first main camera alone shapes the canopy. The limit of 175 leaves a gap behind the
        // pilot even for a full circle.
        const float half = m_Windows.empty() ? 70 : std::clamp(m_Windows.front()->FovH / 2, 0.0f, 175.0f);
        const PitchRange seen = m_Windows.empty() ? PitchRange{-40, 45} : PitchesOf(*m_Windows.front());
        // For a half width of 70 the step is 35: thick ribs stand at -70 and 70, thin ones at -35
        // and 35, and the one at 0 is left out to keep the view ahead free.
        for (float yaw = -half; yaw <= half + 0.1f; yaw += std::max(30.0f, half / 2))
            if (std::abs(yaw) >= 20)
                AddRib(kCanopyRadius, yaw, seen, std::abs(std::abs(yaw) - half) <= 0.5f ? 0.06f : 0.03f, {kFrame});
        for (float yaw = -half; yaw < half - 0.1f; yaw += 10) {
            const float to = std::min(half, yaw + 10);
            AddArc(kCanopyRadius, yaw, to, seen.High, 0.05f, {kFrame});
            AddArc(kCanopyRadius, yaw, to, seen.Low, 0.08f, {kFrame});
        }

        const float sill = kCanopyRadius * Sine(seen.Low), front = kCanopyRadius * Cosine(seen.Low);
        // Closes the hull behind the glass. With a half width of 70 the plates are centred on 75,
        // 85 and so on to 285, and cover 70 to 290. The bound has 0.1 to spare, so that rounding
        // can't drop the last plate.
        for (float yaw = half + 5; yaw < 360 - half - 4.9f; yaw += 10)
            AddHullPanel(kCanopyRadius, yaw, 10.5f, sill - 0.9f, kCanopyRadius * Sine(seen.High) + 0.1f);
        // Below the glass the hull closes round the pilot's legs.
        const float floor = sill - 0.9f;
        // These plates stand at the horizontal distance of the lower glass edge, not at the full
        // radius, so they meet the glass where it ends.
        for (float yaw = 5 - half; yaw < half; yaw += 10) AddHullPanel(front, yaw, 10.5f, floor, sill);
        m_Parts.AddBox({0, floor, 0}, {2 * kCanopyRadius, 0.04f, 2 * kCanopyRadius}, {kHull});
        m_Parts.AddBox({0, sill - 0.08f, 0.8f * front}, {0.9f, 0.14f, 0.3f}, {kConsole});
        AddLamp({-0.2f, sill, 0.75f * front}, {0.08f, 0.01f, 0.05f});
        AddSeat(floor, false);
    }

    /// A tub with slits.
    void BuildTub() {
        // The wall is 72 plates of 5 degrees, centred between the multiples of 5. A plate whose
        // centre lies in a window is split in two, above and below the slit; where windows
        // overlap, the later camera decides.
        for (int i = 0; i < 72; ++i) {
            const float yaw = -177.5f + 5 * static_cast<float>(i);
            const CockpitCamera* window = nullptr;
            for (const CockpitCamera* camera : m_Windows)
                if (HalfWidth(*camera) > std::abs(Wrap180(yaw - camera->Yaw))) window = camera;
            if (!window) {
                AddHullPanel(kTubRadius, yaw, 5.2f, -0.75f, 0.45f);
                continue;
            }
            const PitchRange slit = PitchesOf(*window);
            // The wall is upright, not a sphere, so a line of sight at some pitch meets it at the
            // radius times the tangent: 10 degrees up is 0.074 above the eye.
            AddHullPanel(kTubRadius, yaw, 5.2f, kTubRadius * Tangent(slit.High), 0.45f);
            AddHullPanel(kTubRadius, yaw, 5.2f, -0.75f, kTubRadius * Tangent(slit.Low));
        }
        for (const CockpitCamera* camera : m_Windows) AddSlitFrame(*camera);
        // Roof and floor are 0.04 thick and centred 0.02 beyond the wall's ends, so their inner
        // faces meet it at 0.45 and -0.75.
        m_Parts.AddBox({0, 0.47f, 0}, {0.924f, 0.04f, 0.924f}, {kHull});
        m_Parts.AddBox({0, -0.77f, 0}, {0.924f, 0.04f, 0.924f}, {kHull});
        const float shelf = kTubRadius * Tangent(-25);
        m_Parts.AddBox({0, shelf - 0.05f, 0.294f}, {0.5f, 0.06f, 0.12f}, {kConsole});
        AddLamp({0.12f, shelf - 0.01f, 0.2856f}, {0.04f, 0.01f, 0.03f});
    }

private:
    // A slit is 10 degrees narrower on each side than its camera's picture: 60 degrees of view
    // give a half width of 20. BuildTub and AddSlitFrame both use this, which keeps the frame on
    // the edge of the hole.
    static float HalfWidth(const CockpitCamera& window) { return std::clamp(window.FovH / 2 - 10, 5.0f, 180.0f); }

    void AddSlitFrame(const CockpitCamera& window) {
        const PitchRange slit = PitchesOf(window);
        const float middle = Wrap180(window.Yaw), left = middle - HalfWidth(window), right = middle + HalfWidth(window);
        // The frame stands slightly inside the wall, but its heights use the wall's radius, so
        // that they match the cut plates.
        const auto at = [](float yaw, float pitch) {
            return XMFLOAT3{kTubFrameRadius * Sine(yaw), kTubRadius * Tangent(pitch), kTubFrameRadius * Cosine(yaw)};
        };
        for (const float edge : {slit.Low, slit.High})
            for (float yaw = left; yaw < right - 0.1f; yaw += 5)
                AddPiece(at(yaw, edge), at(std::min(right, yaw + 5), edge), 0.03f, {kFrame});
        for (const float jamb : {left, right})
            m_Parts.AddBeam(at(jamb, slit.High), at(jamb, slit.Low), 0.03f, {kFrame});
    }

    /// From the bottom to the top of the glass, with one side towards the pilot all the way.
    void AddRib(float radius, float yaw, const PitchRange& range, float thickness, const CabinSurface& surface) {
        // The last piece is cut to the range: -40 to 45 gives eight pieces of 10 degrees and one
        // of 5. The 0.1 keeps rounding from adding a sliver.
        for (float pitch = range.Low; pitch < range.High - 0.1f; pitch += 10) {
            const XMFLOAT3 from = OnSphere(radius, yaw, pitch);
            const XMFLOAT3 to = OnSphere(radius, yaw, std::min(range.High, pitch + 10));
            // The reference points outwards through the middle of the piece. The default one,
            // straight up, would run along the rib near pitch 0 and leave its roll undefined.
            AddPiece(from, to, thickness, surface, Engine::Normalize(from + to));
        }
    }

    void AddArc(float radius, float from, float to, float pitch, float thickness, const CabinSurface& surface) {
        AddPiece(OnSphere(radius, from, pitch), OnSphere(radius, to, pitch), thickness, surface);
    }

    /// A beam of a bent row. It reaches a little into its neighbours, or the sky would show through the joints.
    void AddPiece(const XMFLOAT3& from, const XMFLOAT3& to, float thickness, const CabinSurface& surface,
                  const XMFLOAT3& reference = {0, 1, 0}) {
        const XMFLOAT3 reach = Engine::NormalizeOr(to - from, {}) * (0.05f * thickness);
        m_Parts.AddBeam(from - reach, to + reach, thickness, surface, reference);
    }

    // The plate touches the circle at its middle, and its width follows from the angle it has to
    // cover: 10.5 degrees at 0.85 make 0.156, plus 0.01 of overlap.
    void AddHullPanel(float radius, float yaw, float degrees, float bottom, float top) {
        const XMFLOAT3 size{2 * radius * Tangent(degrees / 2) + 0.01f, top - bottom, 0.04f};
        m_Parts.In(XMMatrixRotationY(yaw * kRadiansPerDegree)).AddBox({0, (top + bottom) / 2, radius}, size, {kHull});
    }

    void AddSeat(float floor, bool lowBack) {
        // BuildPedals measures from the cabin's origin, the rest of the shell from the eye.
        // Shifting by the eye's position and adding its height to the floor cancel out, so the
        // pedals stand on this floor.
        CabinParts fromFloor = m_Parts.In(XMMatrixTranslation(-kCabinEye.x, -kCabinEye.y, -kCabinEye.z));
        BuildPedals(fromFloor, m_Controls, floor + kCabinEye.y);
        m_Parts.AddBox({0, -0.62f, -0.12f}, {0.55f, 0.1f, 0.5f}, {kSeat});
        // The low back ends 0.2 below the eye and leaves the screens behind visible; the high one
        // rises 0.375 above it.
        m_Parts.AddBox({0, lowBack ? -0.4f : -0.1f, -0.38f}, {0.55f, lowBack ? 0.4f : 0.95f, 0.1f}, {kSeat});
        // The post fills the space from the seat's underside at -0.67 down to the floor. A floor
        // at -1.09 gives a height of 0.42; a floor too close still leaves a stub of 0.05.
        m_Parts.AddBox({0, (floor - 0.67f) / 2, -0.15f}, {0.2f, std::max(0.05f, -0.67f - floor), 0.2f}, {kFrame});
        for (const float side : {-0.38f, 0.38f}) {
            m_Parts.AddBox({side, -0.5f, 0.05f}, {0.16f, 0.12f, 0.55f}, {kConsole});
            AddLamp({side, -0.43f, -0.08f}, {0.04f, 0.015f, 0.04f});
        }
    }

    void AddLamp(const XMFLOAT3& centre, const XMFLOAT3& size) {
        m_Parts.AddBox(centre, size, {kAmber, kLampGlow * m_Light});
    }

    CabinParts m_Parts;
    const ControlDeflections& m_Controls;
    float m_Light;
    std::vector<float> m_Seams;
    std::vector<const CockpitCamera*> m_Windows; ///< The main cameras.
};

} // namespace

// A seam lies half a degree past a camera's right edge: with cameras 120 degrees apart and 119
// wide, the one at yaw 0 gives 60, midway between the pictures. A full circle has no seam. The
// yaws are not wrapped and may exceed 180.
std::vector<float> CameraSeams(const CockpitDef& cockpit) {
    std::vector<float> seams;
    for (const CockpitCamera& camera : cockpit.Cameras)
        if (camera.Role == CameraRole::Main && camera.FovH < 359) seams.push_back(camera.Yaw + camera.FovH / 2 + 0.5f);
    return seams;
}

void BuildShell(const CockpitDef& cockpit, FXMMATRIX cabin, const ControlDeflections& controls,
                std::string_view gripStyle, const std::vector<std::string>& shownActions, GreyboxParts& parts,
                float light) {
    ShellBuilder builder(cockpit, cabin, controls, light, parts);
    switch (cockpit.Kind) {
    case CockpitKind::Panoramic:
        builder.BuildPanorama();
        break;
    case CockpitKind::Canopy:
        builder.BuildCanopy();
        break;
    case CockpitKind::Periscope:
        builder.BuildTub();
        break;
    case CockpitKind::Plain:
    case CockpitKind::Monitor:
        // Leaves before the grips are drawn, so these kinds add nothing at all.
        return;
    }
    DrawCockpitGrips(cockpit.Kind, cabin, controls, gripStyle, light, shownActions, parts);
}
