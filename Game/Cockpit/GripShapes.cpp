/*
 * Turns the grips in both hands into cabin parts, and the actions of their buttons into text
 * labels for the screen. For the parts, a writer made for each hand draws shaft, body and then
 * spots in the grip's own frame. DrawSpot first stores the spot's press, hat, place and skin frame
 * in members, and the button helpers read them, so they depend on that order. For the labels, the
 * same spots go through the grip and cabin matrices; those that face away, fall outside the
 * picture or look too small are dropped, and the rest are moved apart.
 */
#include "Cockpit/GripShapes.h"

#include "Cockpit/CabinParts.h"

#include "Mech/MechMath.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

using namespace DirectX;
using Engine::operator+;
using Engine::operator-;
using Engine::operator*;

namespace {

constexpr float kReflectivity = 0.06f;
constexpr float kRubberRough = 0.85f, kBodyRough = 0.75f, kMetalRough = 0.4f, kButtonRough = 0.45f, kBladeRough = 0.35f;
constexpr XMFLOAT4 kMushroomRed{0.5f, 0.06f, 0.04f, 1};

/// Builds one hand's grip in the grip's own frame.
class GripShapeWriter {
public:
    // Grip, controls, style and shown are held by reference, so they must outlive the writer.
    // DrawCockpitGrips draws within the statement that makes it.
    GripShapeWriter(const Grip& grip, int hand, float length, const ControlDeflections& controls,
                    const GripStyle& style, float glowScale, const std::vector<std::string>& shown, CabinParts parts)
        : m_Grip(grip),
          m_Hand(hand),
          m_Length(length),
          m_Controls(controls),
          m_Style(style),
          m_GlowScale(glowScale),
          m_Shown(shown),
          m_Parts(parts) {}

    // Spots past kGripSpots are not drawn, since DrawSpot uses the spot's number as an index into
    // the controls' Press and Hat.
    void DrawGrip() {
        DrawShaft();
        DrawBody();
        const int spots = std::min(static_cast<int>(m_Grip.Spots.size()), kGripSpots);
        for (int spot = 0; spot < spots; ++spot) DrawSpot(spot);
    }

private:
    // The origin is the top of the shaft, so the foot lies at -m_Length and the box is centred
    // halfway: a length of 0.2 puts its centre at -0.1.
    void DrawShaft() {
        const GripShape& shape = m_Grip.Shape;
        if (shape.Boot > 0)
            m_Parts.AddBall({0, -m_Length, 0}, {shape.Boot, 0.65f * shape.Boot, shape.Boot},
                            {m_Style.Rubber, 0, kRubberRough});
        // A shaft of no length would give a flat box. The ball at the top is drawn regardless.
        if (m_Length >= 1e-5f)
            m_Parts.AddBox({0, -m_Length / 2, 0}, {shape.Shaft, m_Length, shape.Shaft},
                           {m_Style.Metal, 0, kMetalRough});
        m_Parts.AddBall({}, {1.6f * shape.Shaft, 0.9f * shape.Shaft, 1.6f * shape.Shaft},
                        {m_Style.Metal, 0, kMetalRough});
    }

    void DrawBody() {
        const GripShape& shape = m_Grip.Shape;
        const float h = shape.Height, w = shape.Width, d = shape.Depth;
        const CabinSurface body{m_Style.Body, 0, kBodyRough};
        const XMFLOAT3 palm = m_Grip.MountPoint(m_Hand);
        // Only Pistol and SideStick follow the hand's mount point and the shape's tilt. The others
        // stand over the origin, raised by a share of their height.
        switch (shape.Style) {
        case GripShapeStyle::Pistol:
        case GripShapeStyle::SideStick:
            m_Parts.Add(CabinParts::kBall,
                        XMMatrixScaling(w, h, d) * XMMatrixRotationX(shape.Tilt * kRadiansPerDegree) *
                            XMMatrixTranslation(palm.x, palm.y, palm.z),
                        body);
            // Placed from the palm point without the body's tilt, so the rest stays level however
            // far the grip leans.
            if (shape.PalmRest)
                m_Parts.AddBall({0, palm.y - 0.55f * h, palm.z - 0.04f}, {0.075f, 0.022f, 0.1f},
                                {m_Style.Rubber, 0, kRubberRough});
            break;
        case GripShapeStyle::Handle:
            m_Parts.AddBall({0, 0.5f * h, 0}, {w, h, d}, body);
            break;
        case GripShapeStyle::Tee:
            m_Parts.AddBall({0, 0.4f * h, 0}, {w, h, d}, body);
            m_Parts.AddBox({0, 0.1f * h, 0}, {0.3f * w, 0.4f * h, 0.8f * d}, {m_Style.Metal, 0, kMetalRough});
            break;
        case GripShapeStyle::Lever:
            m_Parts.AddBall({0, 0.15f * h, 0}, {w, h, d}, body);
            break;
        }
    }

    // Fills the members for one spot, draws its button, then puts a glowing dot where DrawButton
    // says, so the dot moves with the button.
    void DrawSpot(int index) {
        const GripSpot& spot = m_Grip.Spots[static_cast<std::size_t>(index)];
        const std::size_t hand = static_cast<std::size_t>(m_Hand), slot = static_cast<std::size_t>(index);
        // Limited here, so a button can't travel further than the tuning allows, whatever the
        // controls hold.
        m_Press = Limit(m_Controls.Press[hand][slot], 0, 1);
        m_Hat = {Limit(m_Controls.Hat[hand][slot].x, -1, 1), Limit(m_Controls.Hat[hand][slot].y, -1, 1)};
        m_At = m_Grip.SpotPoint(m_Hand, index);

        // The button's own frame stands on the grip's skin.
        const XMFLOAT3 normal = m_Grip.SpotNormal(m_Hand, index);
        // A cross product with an axis almost parallel to the normal would be near zero and could
        // not be normalized, so normals close to z use y instead. Normals (0, 1, 0) and (0, 0, 1)
        // both give x = (1, 0, 0).
        const XMFLOAT3 across =
            std::abs(normal.z) > 0.9f ? Engine::Cross({0, 1, 0}, normal) : Engine::Cross(normal, {0, 0, 1});
        const XMFLOAT3 x = Engine::Normalize(across), z = Engine::Cross(x, normal);
        // Rows are the x, y and z axes and the origin, as DirectXMath multiplies row vectors.
        // Local y points out of the skin, so buttons are built upwards from y = 0.
        m_Skin = {XMLoadFloat3(&x), XMLoadFloat3(&normal), XMLoadFloat3(&z), XMVectorSet(m_At.x, m_At.y, m_At.z, 1)};

        const XMFLOAT3 dot = DrawButton(spot);
        if (spot.Kind == GripSpotKind::Trigger && m_Grip.Shape.Guard) DrawGuard(spot.Size);

        const GripActionLegend* legend = SharedGripSet().FindLegend(GripSpotAction(m_Grip, m_Hand, index, m_Shown));
        // The strongest of press and hat drives the glow: 0.25 at rest, 2.75 at full deflection,
        // both times the glow scale. A negative scale counts as zero.
        const float activity = std::max({m_Press, std::abs(m_Hat.x), std::abs(m_Hat.y)});
        const float size = Limit(0.3f * spot.Size, 0.003f, 0.006f);
        m_Parts.AddBall(
            dot, {size, size, size},
            {legend ? legend->Color : m_Style.Lamp, (0.25f + 2.5f * activity) * std::max(0.0f, m_GlowScale), 0.3f});
    }

    /// Returns where the button's dot is, in the grip's frame.
    XMFLOAT3 DrawButton(const GripSpot& spot) {
        const GripTuning& tuning = SharedGripSet().Tuning;
        const float s = spot.Size;
        switch (spot.Kind) {
        case GripSpotKind::Trigger:
            return DrawBlade(s, 0.45f * s, tuning.TriggerDegrees, m_Style.Metal);
        case GripSpotKind::Pinky:
            return DrawBlade(s, 0.45f * s, tuning.LeverDegrees, m_Style.Button);
        case GripSpotKind::Squeeze:
            return DrawBlade(s, 0.03f, tuning.LeverDegrees, m_Style.Button);
        case GripSpotKind::Switch: {
            // The tilt comes before the skin frame, so the switch turns about its foot on the
            // skin. It follows the hat, not the press.
            const XMMATRIX tilted = Tilted(tuning.SwitchDegrees) * m_Skin;
            m_Parts.In(tilted).AddBox({0, 0.55f * s, 0}, {0.35f * s, 1.1f * s, 0.35f * s},
                                      {m_Style.Metal, 0, kBladeRough});
            return PointIn(tilted, {0, 1.1f * s, 0});
        }
        case GripSpotKind::Hat4:
        case GripSpotKind::Hat5:
        case GripSpotKind::Rocker: {
            // Of these three only Hat5 can also be pushed in; the sink follows the tilt, so it
            // runs straight along the normal.
            const float sink = spot.Kind == GripSpotKind::Hat5 ? m_Press * tuning.PressDepth : 0;
            const float depth = spot.Kind == GripSpotKind::Rocker ? 0.55f * s : s;
            const XMMATRIX tilted = Tilted(tuning.HatDegrees) * XMMatrixTranslation(0, -sink, 0) * m_Skin;
            m_Parts.In(tilted).AddBall({0, 0.15f * s, 0}, {s, 0.45f * s, depth}, {m_Style.Button, 0, kButtonRough});
            return PointIn(tilted, {0, 0.38f * s, 0});
        }
        case GripSpotKind::Wheel: {
            // Turns about the normal by the hat's y alone. The dot sits off the axis, as one in
            // the middle would not show the turn.
            const XMMATRIX turned = XMMatrixRotationY(m_Hat.y * tuning.WheelDegrees * kRadiansPerDegree) * m_Skin;
            m_Parts.In(turned).AddBall({}, {s, 0.3f * s, s}, {m_Style.Rubber, 0, kRubberRough});
            return PointIn(turned, {0, 0.16f * s, 0.42f * s});
        }
        case GripSpotKind::Thumb:
        case GripSpotKind::Side:
        case GripSpotKind::Mushroom:
            break;
        }
        // Plain push buttons leave the switch by break and end up here. With a size of 0.02 and
        // the default press depth, a thumb button is 0.008 high and its dot goes from 0.0036 above
        // the skin down to 0.0006.
        const bool mushroom = spot.Kind == GripSpotKind::Mushroom;
        const float height = (mushroom ? 0.5f : 0.4f) * s, sink = m_Press * tuning.PressDepth;
        m_Parts.In(m_Skin).AddBall({0, 0.25f * height - sink, 0}, {s, height, s},
                                   {mushroom ? kMushroomRed : m_Style.Button, 0, kButtonRough});
        return PointIn(m_Skin, {0, 0.45f * height - sink, 0});
    }

    /// A trigger or lever that hangs from its upper end.
    XMFLOAT3 DrawBlade(float size, float thickness, float degrees, const XMFLOAT4& color) {
        // The hinge is half a size above the spot, so the blade at rest is centred on it. A press
        // swings the lower end towards negative z. The blade hangs along the grip's y and ignores
        // m_Skin, whatever the spot's normal.
        const XMMATRIX hung = XMMatrixRotationX(m_Press * degrees * kRadiansPerDegree) *
                              XMMatrixTranslation(m_At.x, m_At.y + 0.5f * size, m_At.z);
        m_Parts.In(hung).AddBox({0, -0.5f * size, 0}, {thickness, size, 0.008f}, {color, 0, kBladeRough});
        return PointIn(hung, {0, -0.45f * size, 0.006f});
    }

    // One beam runs forward below the trigger and one up in front of it. Neither uses m_Press, so
    // the guard stays still while the blade moves.
    void DrawGuard(float size) {
        const XMFLOAT3 back = m_At + XMFLOAT3{0, -0.75f * size, -0.01f};
        const XMFLOAT3 corner = m_At + XMFLOAT3{0, -0.75f * size, 0.022f};
        const XMFLOAT3 top = m_At + XMFLOAT3{0, 0.5f * size, 0.022f};
        m_Parts.AddBeam(back, corner, 0.006f, {m_Style.Metal, 0, kMetalRough});
        m_Parts.AddBeam(corner, top, 0.006f, {m_Style.Metal, 0, kMetalRough});
    }

    // Positive hat x leans the button's top towards the frame's x, positive y towards its z; the
    // minus sign is needed because a positive turn about z would lean it the other way.
    XMMATRIX Tilted(float degrees) const {
        const float angle = degrees * kRadiansPerDegree;
        return XMMatrixRotationX(m_Hat.y * angle) * XMMatrixRotationZ(-m_Hat.x * angle);
    }
    static XMFLOAT3 PointIn(FXMMATRIX frame, const XMFLOAT3& point) {
        XMFLOAT3 placed;
        XMStoreFloat3(&placed, XMVector3TransformCoord(XMLoadFloat3(&point), frame));
        return placed;
    }

    const Grip& m_Grip;
    int m_Hand;
    float m_Length;
    const ControlDeflections& m_Controls;
    const GripStyle& m_Style;
    float m_GlowScale;
    const std::vector<std::string>& m_Shown;
    CabinParts m_Parts;

    // The spot being drawn.
    XMFLOAT3 m_At;
    // Not set before the first DrawSpot, and replaced for each spot.
    XMMATRIX m_Skin;
    float m_Press = 0;
    XMFLOAT2 m_Hat;
};

/// A point of the picture, as long as it lies within it.
std::optional<XMFLOAT2> ProjectPoint(const XMFLOAT3& point, FXMMATRIX viewProjection, float width, float height) {
    XMFLOAT4 drawn;
    XMStoreFloat4(&drawn, XMVector4Transform(XMVectorSet(point.x, point.y, point.z, 1), viewProjection));
    // Tested before the values are used, so points behind the eye or almost at it are refused. The
    // negated comparison also refuses a w that is not a number.
    if (!(drawn.w > 0.01f) || std::abs(drawn.x / drawn.w) > 1 || std::abs(drawn.y / drawn.w) > 1) return std::nullopt;
    // Screen y runs down while projected y runs up, hence the minus: a projected (0, 0.5) in a
    // 1920 by 1080 picture becomes (960, 270).
    return XMFLOAT2{(drawn.x / drawn.w * 0.5f + 0.5f) * width, (0.5f - drawn.y / drawn.w * 0.5f) * height};
}

/// Moves labels down until none covers an earlier one.
void PushApart(std::vector<GripLegendLabel>& labels) {
    // An estimate from the number of characters, not a measured text: four characters at size 10
    // count as 28.8 pixels.
    const auto width = [](const GripLegendLabel& label) {
        return label.Size * 0.62f * static_cast<float>(label.Legend.size()) + 4;
    };
    const auto below = [](const GripLegendLabel& label) { return label.Y + label.Size * 1.25f + 3; };
    // Earlier labels stay where they are and only label j moves. A move may put it over one
    // already checked, so the earlier ones are gone through again, at most eight times.
    for (std::size_t j = 1; j < labels.size(); ++j) {
        bool moved = true;
        for (int pass = 0; pass < 8 && moved; ++pass) {
            moved = false;
            for (std::size_t i = 0; i < j; ++i) {
                const GripLegendLabel& other = labels[i];
                GripLegendLabel& label = labels[j];
                if (other.X > label.X + width(label) || label.X > other.X + width(other)) continue;
                // Touching counts as free, so a label moved to just below another no longer
                // collides with that one.
                if (below(other) <= label.Y || other.Y >= below(label)) continue;
                label.Y = below(other);
                moved = true;
            }
        }
    }
}

} // namespace

// Grip points go through the grip's frame first and then the cabin, so the product must keep this
// order. Parts already in the list stay, and only the new ones are counted.
int DrawCockpitGrips(CockpitKind kind, FXMMATRIX cabin, const ControlDeflections& controls, std::string_view style,
                     float glowScale, const std::vector<std::string>& shown, GreyboxParts& parts) {
    const std::size_t before = parts.size();
    const GripStyle& colours = SharedGripSet().StyleOrDefault(style);
    for (int hand = 0; hand < 2; ++hand) {
        const GripFrame frame = GripBaseTransform(kind, hand, controls);
        GripShapeWriter(GripForHand(controls, hand), hand, frame.Length, controls, colours, glowScale, shown,
                        CabinParts(frame.Matrix * cabin, parts, kReflectivity))
            .DrawGrip();
    }
    return static_cast<int>(parts.size() - before);
}

// The eye must be in the space that the cabin matrix leads to, the same that viewProjection starts
// from. Labels use the spot's resting point, so they don't move with a press.
std::vector<GripLegendLabel> GripLegendLabels(CockpitKind kind, const ControlDeflections& controls, FXMMATRIX cabin,
                                              FXMMATRIX viewProjection, const XMFLOAT3& eye, float width, float height,
                                              const std::vector<std::string>& shown) {
    std::vector<GripLegendLabel> labels;
    for (int hand = 0; hand < 2; ++hand) {
        const Grip& grip = GripForHand(controls, hand);
        const XMMATRIX world = GripBaseTransform(kind, hand, controls).Matrix * cabin;
        for (int spot = 0; spot < static_cast<int>(grip.Spots.size()); ++spot) {
            const GripActionLegend* legend = SharedGripSet().FindLegend(GripSpotAction(grip, hand, spot, shown));
            if (!legend) continue;
            const XMFLOAT3 at = grip.SpotPoint(hand, spot), out = grip.SpotNormal(hand, spot);
            XMFLOAT3 point, normal;
            XMStoreFloat3(&point, XMVector3TransformCoord(XMLoadFloat3(&at), world));
            XMStoreFloat3(&normal, XMVector3TransformNormal(XMLoadFloat3(&out), world));
            // Only the sign matters, so the normal needs no normalizing. Spots seen exactly
            // edge-on are dropped too.
            if (!(Engine::Dot(normal, eye - point) > 0)) continue;

            const std::optional<XMFLOAT2> place = ProjectPoint(point, viewProjection, width, height);
            if (!place) continue;
            // As large as 12 mm are there.
            const XMFLOAT2 above =
                ProjectPoint(point + XMFLOAT3{0, 0.012f, 0}, viewProjection, width, height).value_or(*place);
            // Adding both differences keeps the measure useful when the view is rolled. If the
            // upper point is outside the picture, the unit is 0 and the label is dropped.
            const float unit = std::abs(above.x - place->x) + std::abs(above.y - place->y);
            if (unit < 6) continue;
            // The text size is limited but the offset is not: a unit of 30 gives size 18, raised
            // by 15 pixels.
            labels.push_back({place->x + 4, place->y - 0.5f * unit, Limit(unit, 9, 18), legend->Legend, legend->Color});
        }
    }
    // Done once for both hands, so labels of the second hand also make way for those of the first.
    PushApart(labels);
    return labels;
}
