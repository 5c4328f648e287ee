/*
 * Draws the sight: a circle where the pilot looks and, where the weapons point, a cross with the
 * state of the guns, warnings and hit marks. DrawReticle runs one short-lived ReticlePainter under
 * the HUD's opacity. Its Draw projects the aim point first and stores it in m_X and m_Y, which the
 * other parts are placed around, so none of them may run before that.
 */
#include "Hud/Reticle.h"

#include "Combat/MechHits.h"
#include "Combat/Targeting.h"
#include "Combat/WeaponSystem.h"
#include "Hud/HudStyle.h"
#include "Mech/MechController.h"
#include "Mech/MechMath.h"
#include "Scene/Camera.h"
#include "UI/Context.h"
#include "UI/TextCache.h"
#include "UI/Theme.h"
#include "UI/Widget.h"

#include "Platform/Math/DirectXMath.h"

#include <algorithm>
#include <cmath>

using DirectX::XMFLOAT3;
using Engine::Color;

namespace {

constexpr float kSightDistance = 150; // metres

/// The sight at work. Lengths are pixels at the HUD's scale.
class ReticlePainter {
public:
    ReticlePainter(const ReticleInputs& inputs, Engine::UI::Context& context, Engine::UI::TextCache& texts)
        : m_Inputs(inputs),
          m_Context(context),
          m_Texts(texts),
          m_Scale(context.Scale * GetHudStyle().Scale),
          m_Line(std::max(2 * m_Scale, 1.5f)) {}

    void Draw() {
        // Has its own projection, so the circle can still appear when the aim point is behind the
        // camera and the rest is left out.
        DrawSightCircle();
        const std::optional<Engine::UI::Point> aim = Project(m_Inputs.AimPoint);
        if (!aim) return;
        m_X = aim->X;
        m_Y = aim->Y;
        DrawCross();
        // Mounts of other kinds get no stroke, though they count for the notice and the blocked
        // cross.
        for (const WeaponMount& mount : m_Inputs.Mounts)
            if (mount.Def.Is(WeaponKind::Beam) || mount.Def.Is(WeaponKind::Shell)) DrawGun(mount);
        if (std::ranges::any_of(m_Inputs.Mounts, &WeaponMount::TargetInReach)) DrawNote("IN REACH", "good", -40);
        if (m_Inputs.Mech.TwistLimitTimer > 0) DrawTwistLimit();
        if (GetHudStyle().HitMarkers) DrawHitMark();
    }

private:
    Color Named(const char* name, float alpha = 1) const { return m_Context.Theme.ColorOrWhite(name).WithAlpha(alpha); }

    /// Nothing for points behind the camera.
    std::optional<Engine::UI::Point> Project(const XMFLOAT3& point) const {
        const DirectX::XMFLOAT4X4 view = m_Inputs.Camera.ViewMatrix();
        // A view height of 0 is raised to 1, so the division stays finite.
        const float aspect = m_Context.ViewWidth / std::max(1.0f, m_Context.ViewHeight);
        const DirectX::XMFLOAT4X4 projection = m_Inputs.Camera.ProjectionMatrix(aspect);
        const DirectX::XMVECTOR clip =
            DirectX::XMVector4Transform(DirectX::XMVector4Transform(DirectX::XMVectorSet(point.x, point.y, point.z, 1),
                                                                    DirectX::XMLoadFloat4x4(&view)),
                                        DirectX::XMLoadFloat4x4(&projection));
        DirectX::XMFLOAT4 place;
        DirectX::XMStoreFloat4(&place, clip);
        // Also keeps the divisions below away from zero for points almost level with the camera.
        if (place.w <= 0.01f) return std::nullopt;
        // Maps -1 to 1 onto the view and turns y over, as pixels count downwards: x and y of 0.5
        // land at 75% of the width and 25% of the height.
        return Engine::UI::Point{(place.x / place.w * 0.5f + 0.5f) * m_Context.ViewWidth,
                                 (0.5f - place.y / place.w * 0.5f) * m_Context.ViewHeight};
    }

    void DrawSightCircle() const {
        const MechController& mech = m_Inputs.Mech;
        const float pitch = mech.AimPitch * kRadiansPerDegree;
        // A point 150 m from the eye along the line of sight. A positive pitch looks down: at 30
        // degrees it lies about 130 m ahead and 75 m below.
        const GroundVector forward = ForwardOf(mech.SightHeading) * (std::cos(pitch) * kSightDistance);
        const XMFLOAT3 eye = PilotEye(mech);
        const auto place = Project({eye.x + forward.X, eye.y - std::sin(pitch) * kSightDistance, eye.z + forward.Z});
        if (place)
            m_Context.Draw.StrokeCircle(place->X, place->Y, 22 * m_Scale, std::max(1.5f * m_Scale, 1.0f),
                                        Named("good", 0.9f));
    }

    void DrawCross() const {
        // One blocked mount is enough to turn the whole cross to "danger".
        const bool blocked =
            m_Inputs.Mech.TwistLimitTimer > 0 || std::ranges::any_of(m_Inputs.Mounts, &WeaponMount::Blocked);
        const Color color = Named(blocked ? "danger" : "good");
        const float near = 5 * m_Scale, far = 14 * m_Scale;
        for (const auto& [x, y] : {std::pair{1.0f, 0.0f}, {-1.0f, 0.0f}, {0.0f, 1.0f}, {0.0f, -1.0f}})
            m_Context.Draw.AddLine(m_X + x * near, m_Y + y * near, m_X + x * far, m_Y + y * far, m_Line, color);
        if (m_Inputs.Spread <= 0) return;
        // Half the view's height matches the tangent of half the field of view, which turns the
        // spread's angle into pixels. A spread of 1 degree at 1080 pixels and a 60 degree field
        // gives about 16. The circle never gets smaller than 4.
        const float radius = std::tan(m_Inputs.Spread * kRadiansPerDegree) * m_Context.ViewHeight / 2 /
                             std::tan(m_Inputs.Camera.FovY / 2);
        m_Context.Draw.StrokeCircle(m_X, m_Y, std::max(radius, 4.0f), m_Line / 2, Named("good", 0.45f));
    }

    /// One stroke around the cross, on the side where the gun sits.
    void DrawGun(const WeaponMount& mount) const {
        if (mount.Destroyed) return;
        // A magazine of 0 marks a weapon that can't run empty, so it never turns to "danger" for
        // want of ammunition.
        const bool empty = mount.Def.Magazine > 0 && mount.Loaded <= 0 && mount.AmmoLeft <= 0;
        const bool stopped = m_Inputs.ShutDown || mount.HeatLocked || mount.Blocked || empty;
        // While its beam still burns a gun stays bright, even if the cooldown is already running.
        const bool reloads = mount.BeamLeft <= 0 && (mount.Cooldown > 0 || WeaponSystem::IsReloading(mount));
        const Color color = stopped ? Named("danger") : Named("good", reloads ? 0.35f : 1.0f);
        const float away = 20 * m_Scale, half = 7 * m_Scale;
        // The head's stroke lies flat below the cross. Among the others only the left arm goes
        // left; every remaining slot is drawn on the right.
        if (mount.Slot == MechSection::Head)
            return m_Context.Draw.AddLine(m_X - half, m_Y + away, m_X + half, m_Y + away, 1.5f * m_Line, color);
        const float x = m_X + (mount.Slot == MechSection::LeftArm ? -away : away);
        m_Context.Draw.AddLine(x, m_Y - half, x, m_Y + half, 1.5f * m_Line, color);
    }

    void DrawNote(const char* text, const char* color, float down) const {
        const Engine::UI::TextLayout& note = m_Texts.GetInFamily(m_Context, text, "Bahnschrift", 600, 16);
        m_Context.Draw.AddText(note, m_X - note.Width / 2, m_Y + down * m_Scale - note.Height / 2, Named(color));
    }

    void DrawTwistLimit() const {
        // Carries both the direction and the scale: the sign of the twist puts the triangles on
        // that side and also makes their tips point outwards.
        const float side = Wrap180(m_Inputs.Mech.TorsoHeading - m_Inputs.Mech.LegHeading) < 0 ? -m_Scale : m_Scale;
        for (const float away : {30.0f, 40.0f}) {
            const float x = m_X + side * away;
            m_Context.Draw.FillTriangle(x, m_Y - 8 * m_Scale, x, m_Y + 8 * m_Scale, x + 8 * side, m_Y, Named("danger"));
        }
        DrawNote("TWIST LIMIT", "danger", 34);
    }

    void DrawHitMark() const {
        const DummyHitMarker& mark = m_Inputs.Marker;
        if (!mark.Visible || mark.Age >= 0.5f) return;
        constexpr const char* kColors[] = {"good", "warn", "danger"};
        // Full for the first 0.3 s, then fading to nothing at 0.5 s; at 0.4 s it is half.
        float alpha = std::clamp(1 - (mark.Age - 0.3f) / 0.2f, 0.0f, 1.0f);
        if (GetHudStyle().FlashReduction) alpha /= 2;
        // The clamp keeps an unexpected facing inside the three colours.
        const Color color = Named(kColors[std::clamp(mark.Facing, 0, 2)], alpha);
        const float size = mark.Strength != DummyHitMarker::Struck ? 1.4f : 1.0f;
        // The factor 0.7071 turns a length along the diagonal into its x and y parts. Strokes run
        // from 9 to 21 units from the centre, or to 25.8 when the hit did more than strike.
        const float near = 9 * m_Scale * 0.7071f, far = (12 * size + 9) * m_Scale * 0.7071f;
        for (const auto& [x, y] : {std::pair{1.0f, 1.0f}, {-1.0f, 1.0f}, {1.0f, -1.0f}, {-1.0f, -1.0f}})
            m_Context.Draw.AddLine(m_X + x * near, m_Y + y * near, m_X + x * far, m_Y + y * far, 1.2f * size * m_Line,
                                   color);
        if (mark.Strength == DummyHitMarker::Destroyed)
            m_Context.Draw.StrokeCircle(m_X, m_Y, 30 * m_Scale, m_Line, color);
    }

    const ReticleInputs& m_Inputs;
    Engine::UI::Context& m_Context;
    Engine::UI::TextCache& m_Texts;
    // The order matters: members are initialised as declared, and m_Line is worked out from
    // m_Scale.
    float m_Scale, m_Line;
    float m_X = 0, m_Y = 0; ///< Where the weapons point.
};

} // namespace

void DrawReticle(const ReticleInputs& inputs, Engine::UI::Context& context, Engine::UI::TextCache& texts) {
    // Draw may return early, but only from itself, so the opacity pushed here is popped in each of
    // those cases.
    context.Draw.PushOpacity(GetHudStyle().Opacity);
    ReticlePainter(inputs, context, texts).Draw();
    context.Draw.PopOpacity();
}
