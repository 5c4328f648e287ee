/*
 * Places the cockpit controls in cabin space, draws those on the consoles from boxes, balls and
 * beams, and lays out their legends on the screen. ControlPoint gives an element's foot, and
 * ControlGrabPoint goes from there to where a finger meets the control in its present state.
 * ElementShape takes both, so a drawn stalk ends where the hand reaches, and an offset changed in
 * one place needs its match in the other. Nothing is kept between calls: movement comes from the
 * ControlDeflections passed in.
 */
#include "Cockpit/ControlShapes.h"

#include "Cockpit/CabinParts.h"
#include "Cockpit/CockpitDimensions.h"

#include "Mech/MechMath.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

using namespace DirectX;
using Engine::operator+;
using Engine::operator-;
using Engine::operator*;

namespace {

constexpr XMFLOAT4 kBlack{0.02f, 0.02f, 0.022f, 1};
constexpr XMFLOAT4 kCap{0.42f, 0.31f, 0.12f, 1};
constexpr XMFLOAT4 kRedCap{0.8f, 0.05f, 0.03f, 1};
constexpr XMFLOAT4 kGrey{0.2f, 0.2f, 0.19f, 1};
constexpr XMFLOAT4 kAmber{1, 0.5f, 0.1f, 1};
constexpr XMFLOAT4 kCoverRed{0.55f, 0.06f, 0.04f, 1};
constexpr XMFLOAT4 kGreen{0.3f, 1, 0.4f, 1};
constexpr XMFLOAT4 kDark{0.04f, 0.04f, 0.042f, 1};
constexpr XMFLOAT4 kYellow{0.75f, 0.55f, 0.05f, 1};
constexpr float kRoughness = 0.6f;
constexpr float kReflectivity = 0.06f;

constexpr float kThrottleSwing = 35; // degrees either way
constexpr float kLegendDrop = 0.024f;

/// The console that a control stands on; those on the floor have none.
const CockpitRect& ConsoleOf(const CockpitControl& control) {
    // Each place but LeftConsole gives console 1, even the floor, so ControlPoint and
    // ControlGrabPoint deal with pedals before they come here.
    return StandardCockpitDimensions().Consoles[control.Place == ControlPlace::LeftConsole ? 0 : 1];
}

/// A direction that leans off a console's normal towards its front.
XMFLOAT3 Leaned(const CockpitRect& console, float degrees) {
    const float angle = degrees * kRadiansPerDegree;
    // Zero stands along the normal and positive angles lean towards Up: 25 degrees take 0.91 of
    // the normal and 0.42 of Up.
    return console.Normal() * std::cos(angle) + console.Up * std::sin(angle);
}

// A control with a negative FirstElement has no stored state and reads as a default one. Otherwise
// the element is held within the control, which needs a Count of at least 1, and the control's
// range must fit in Elements.
ConsoleElement StateOf(const CockpitControl& control, int element, const ControlDeflections& controls) {
    if (control.FirstElement < 0) return {};
    const int index = control.FirstElement + std::clamp(element, 0, control.Count - 1);
    return controls.Elements[static_cast<std::size_t>(index)];
}

/// Builds one element of a control on its console.
class ElementShape {
public:
    ElementShape(CabinParts& cabin, const CockpitControl& control, int element, const ControlDeflections& controls,
                 float light)
        : m_Cabin(cabin),
          m_Control(control),
          m_State(StateOf(control, element, controls)),
          m_Console(ConsoleOf(control)),
          m_Foot(ControlPoint(control, element)),
          m_Tip(ControlGrabPoint(control, element, controls).Point),
          m_Light(light),
          m_Panel(cabin.On({m_Foot, m_Console.Right, m_Console.Up, 1, 1})) {}

    void Draw() {
        switch (m_Control.Kind) {
        case ControlKind::Button:
            return DrawButton();
        case ControlKind::GuardedButton:
            return DrawGuardedButton();
        case ControlKind::Toggle:
            return DrawToggle();
        case ControlKind::GuardedToggle:
            return DrawGuardedToggle();
        case ControlKind::Knob:
            return DrawKnob();
        case ControlKind::Lever:
            return DrawLever();
        case ControlKind::Handle:
            return DrawHandle();
        default:
            return;
        }
    }

private:
    void DrawButton() {
        m_Panel.AddBox({0, 0, 0.003f}, {0.026f, 0.026f, 0.006f}, {kBlack, 0, kRoughness});
        // The stronger of press and lamp counts, not their sum: 0.05 at rest and 1.55 when either
        // is full, times the light.
        const float glow = (std::max(m_State.Press, m_State.Lit) * 1.5f + 0.05f) * m_Light;
        // The cap sinks by 0.005 at full press, as the touch point of ControlGrabPoint does, so
        // the finger stays on it.
        m_Panel.AddBall({0, 0, 0.01f - m_State.Press * 0.005f}, {0.018f, 0.018f, 0.012f}, {kCap, glow, kRoughness});
    }

    void DrawGuardedButton() {
        DrawGuardFrame();
        const float glow = (m_State.Press * 1.8f + 0.1f) * m_Light;
        m_Panel.AddBall({0, 0, 0.011f - m_State.Press * 0.005f}, {0.022f, 0.022f, 0.014f}, {kRedCap, glow, kRoughness});
        DrawCover();
    }

    void DrawToggle() {
        m_Panel.AddBox({0, 0, 0.003f}, {0.018f, 0.026f, 0.006f}, {kBlack, 0, kRoughness});
        DrawStalk(0.005f, m_State.Value > 0.5f ? kGreen : kGrey);
    }

    void DrawGuardedToggle() {
        DrawGuardFrame();
        DrawStalk(0.006f, kGrey);
        m_Panel.AddBall({0, -0.016f, 0}, {0.007f, 0.007f, 0.007f},
                        {kAmber, (m_State.Lit * 2 + 0.1f) * m_Light, kRoughness});
        DrawCover();
    }

    void DrawKnob() {
        // The last detent is a divisor below, so a knob needs at least two. With five, value 0
        // turns it to -120 degrees, 2 to 0 and 4 to 120.
        const float last = static_cast<float>(m_Control.Detents - 1);
        const float angle = (Limit(m_State.Value, 0, last) / last - 0.5f) * 240 * kRadiansPerDegree;
        m_Panel.AddBall({0, 0, 0.01f}, {0.024f, 0.024f, 0.022f}, {kDark, 0, kRoughness});
        m_Panel.AddBall({std::sin(angle) * 0.009f, std::cos(angle) * 0.009f, 0.02f}, {0.006f, 0.006f, 0.006f},
                        {kGreen, m_Light * 0.8f, kRoughness});
    }

    void DrawLever() {
        m_Panel.AddBox({0, 0, 0.003f}, {0.022f, 0.07f, 0.006f}, {kBlack, 0, kRoughness});
        DrawStalk(0.008f, kGrey);
        const bool set = m_Control.Latching && m_State.Value > 0.5f;
        // m_Tip is in cabin space, so it goes through m_Cabin; m_Panel would add the foot a second
        // time.
        m_Cabin.AddBall(m_Tip, {0.02f, 0.02f, 0.02f}, {set ? kAmber : kDark, set ? m_Light * 0.6f : 0, kRoughness});
    }

    void DrawHandle() {
        m_Panel.AddBox({0, 0, 0.003f}, {0.04f, 0.07f, 0.006f}, {kBlack, 0, kRoughness});
        const XMFLOAT3 root = Root(), middle = (root + m_Tip) * 0.5f;
        m_Cabin.AddBeam(root, middle, 0.016f, {kYellow, 0, kRoughness});
        m_Cabin.AddBeam(middle, m_Tip, 0.016f, {kBlack, 0, kRoughness});
        m_Cabin.On({m_Tip, m_Console.Right, m_Console.Up, 1, 1})
            .AddBall({}, {0.07f, 0.024f, 0.024f}, {kYellow, 0, kRoughness});
    }

    void DrawGuardFrame() { m_Panel.AddBox({0, 0, 0.004f}, {0.04f, 0.045f, 0.008f}, {kBlack, 0, kRoughness}); }

    /// Closed, the cover lies over the element; open, it stands past upright.
    void DrawCover() {
        const float angle = Limit(m_State.Guard, 0, 1) * 1.9198622f;
        // The cover turns about its lower edge: the first shift puts that edge on the axis, the
        // last one sets it at y -0.022 and 0.03 off the console. Closed, it clears a toggle's tip,
        // which stands 0.006 + 0.022 * cos 25 degrees, about 0.026, off the console. Guard 1 turns
        // it by about 110 degrees.
        const XMMATRIX hinge =
            XMMatrixTranslation(0, 0.022f, 0) * XMMatrixRotationX(angle) * XMMatrixTranslation(0, -0.022f, 0.03f);
        m_Panel.In(hinge).AddBox({}, {0.042f, 0.044f, 0.004f}, {kCoverRed, 0, kRoughness});
    }

    void DrawStalk(float thickness, const XMFLOAT4& color) {
        m_Cabin.AddBeam(Root(), m_Tip, thickness, {color, 0, kRoughness});
    }
    XMFLOAT3 Root() const { return m_Foot + m_Console.Normal() * 0.006f; }

    // Members are initialized in the order they stand here, and m_Panel is built from m_Foot and
    // m_Console, so it must come after them.
    CabinParts& m_Cabin;
    const CockpitControl& m_Control;
    ConsoleElement m_State;
    const CockpitRect& m_Console;
    XMFLOAT3 m_Foot, m_Tip;
    float m_Light;
    CabinParts m_Panel; ///< At the element's foot, z off the console.
};

} // namespace

XMFLOAT3 ControlPoint(const CockpitControl& control, int element) {
    const CockpitDimensions& cabin = StandardCockpitDimensions();
    switch (control.Kind) {
    case ControlKind::Throttle:
        return cabin.ThrottleSlot.Centre;
    case ControlKind::Selector:
        return cabin.SelectorBase.Point;
    case ControlKind::OrderButtons: {
        const CockpitRect& strip = cabin.SwitchStrip;
        // Buttons stand in the middle of equal cells, the first half a cell in from the strip's
        // end. The cell is a float, so the division below keeps its fraction.
        const float cell = static_cast<float>(std::clamp(element, 0, kOrderButtons - 1)) + 0.5f;
        return strip.At(cell / kOrderButtons * strip.Width - strip.Width / 2, 0);
    }
    default:
        break;
    }
    if (control.Kind == ControlKind::Pedal || control.Place == ControlPlace::Floor)
        return cabin.Pedals[control.Id == "leftPedal" ? 0 : 1].Point;
    const float step = static_cast<float>(std::clamp(element, 0, control.Count - 1));
    return ConsoleOf(control).At(control.At.x + step * control.Step.x, control.At.y + step * control.Step.y);
}

ControlTouch ControlGrabPoint(const CockpitControl& control, int element, const ControlDeflections& controls) {
    const CockpitDimensions& cabin = StandardCockpitDimensions();
    const XMFLOAT3 foot = ControlPoint(control, element);
    if (control.Kind == ControlKind::Throttle) {
        const CockpitRect& slot = cabin.ThrottleSlot;
        const XMFLOAT3 normal = slot.Normal();
        const XMFLOAT3 lever = Leaned(slot, Limit(controls.Throttle, -1, 1) * kThrottleSwing);
        return {foot + normal * 0.006f + lever * 0.09f, normal};
    }
    if (control.Kind == ControlKind::Selector)
        return {foot + cabin.SelectorBase.Direction * 0.015f, cabin.SelectorBase.Direction};
    if (control.Kind == ControlKind::OrderButtons) {
        const XMFLOAT3 normal = cabin.SwitchStrip.Normal();
        return {foot + normal * 0.008f, normal};
    }
    if (control.Kind == ControlKind::Pedal || control.Place == ControlPlace::Floor) {
        // The plate moves with the controls, so the touch comes from the plate and not from the
        // foot.
        const CockpitRect plate = PedalPlate(control.Id == "leftPedal" ? 0 : 1, controls);
        return {plate.Centre, plate.Normal()};
    }

    const CockpitRect& console = ConsoleOf(control);
    const ConsoleElement state = StateOf(control, element, controls);
    const XMFLOAT3 normal = console.Normal();
    switch (control.Kind) {
    case ControlKind::Toggle:
    case ControlKind::GuardedToggle:
        // Value 0 leans the stalk 25 degrees away from Up, 1 as far towards it, and 0.5 stands it
        // straight.
        return {foot + normal * 0.006f + Leaned(console, Limit(state.Value, 0, 1) * 50 - 25) * 0.022f, normal};
    case ControlKind::Knob:
        return {foot + normal * 0.024f, normal};
    case ControlKind::Lever:
        // A lever runs the other way from a toggle: value 0 leans it 25 degrees towards Up, 1 as
        // far away.
        return {foot + Leaned(console, 25 - state.Value * 50) * 0.075f, normal};
    case ControlKind::Handle:
        return {foot + Leaned(console, 15 - state.Value * 45) * 0.13f, normal};
    default:
        return {foot + normal * (0.016f - state.Press * 0.005f), normal};
    }
}

int DrawCockpitControls(FXMMATRIX cabin, const ControlDeflections& controls, float displaysLight, GreyboxParts& parts) {
    const std::size_t before = parts.size();
    CabinParts writer(cabin, parts, kReflectivity);
    // Controls with a negative FirstElement are passed over, and a light below zero counts as
    // dark.
    for (const CockpitControl& control : SharedCockpitControls().Controls)
        for (int element = 0; control.FirstElement >= 0 && element < control.Count; ++element)
            ElementShape(writer, control, element, controls, std::max(0.0f, displaysLight)).Draw();
    return static_cast<int>(parts.size() - before);
}

std::vector<ControlLabel> ControlLegends(FXMMATRIX cabin, FXMMATRIX viewProjection, const XMFLOAT3& eye, float width,
                                         float height) {
    std::vector<ControlLabel> labels;
    for (const CockpitControl& control : SharedCockpitControls().Controls) {
        if (control.Place == ControlPlace::Floor || control.Legends.empty()) continue;
        const CockpitRect& console = ConsoleOf(control);
        const int legends = static_cast<int>(control.Legends.size());
        // A single legend is printed once, at element 0. With more, each element gets a label and
        // the last legend serves those left over: with two legends for three elements, elements 1
        // and 2 share the second.
        for (int i = 0; i < (legends == 1 ? 1 : control.Count); ++i) {
            // Just below the element.
            const XMFLOAT3 local = ControlPoint(control, i) - console.Up * kLegendDrop + console.Normal() * 0.002f;
            XMFLOAT3 point, normal;
            XMStoreFloat3(&point, XMVector3TransformCoord(XMLoadFloat3(&local), cabin));
            const XMFLOAT3 facing = console.Normal();
            XMStoreFloat3(&normal, XMVector3TransformNormal(XMLoadFloat3(&facing), cabin));
            // A console seen from behind or edge on shows no print; the negated test drops a NaN
            // too.
            if (!(Engine::Dot(normal, eye - point) > 0)) continue;

            XMFLOAT4 drawn;
            XMStoreFloat4(&drawn, XMVector4Transform(XMVectorSet(point.x, point.y, point.z, 1), viewProjection));
            // Must come before the division by w: a point behind the eye has a negative w and
            // would turn up mirrored on the screen.
            if (!(drawn.w > 0.05f)) continue;
            // Maps -1 to 1 onto the picture with y turned over, as pixels count downwards: at 1920
            // by 1080, (0, 0) becomes (960, 540).
            ControlLabel label{.X = (drawn.x / drawn.w * 0.5f + 0.5f) * width,
                               .Y = (0.5f - drawn.y / drawn.w * 0.5f) * height};
            if (label.X < 0 || label.X > width || label.Y < 0 || label.Y > height) continue;
            const float distance = std::max(0.2f, Engine::Length(eye - point));
            // In a picture 1080 high the text is 9 pixels at a distance of 0.45; at 0.9 the 4.5 is
            // raised to 7, and at 0.2 the 20.25 is cut to 14.
            label.Size = Limit(height / 1080 * 9 * 0.45f / distance, 7, 14);
            label.Text = control.Legends[static_cast<std::size_t>(std::min(i, legends - 1))];
            label.Depth = drawn.w;
            // Centres the text on the point, counting 0.6 of the size for a character: five at
            // size 10 move it 15 pixels left. This follows the test against the edges, so a label
            // may start off the screen.
            label.X -= label.Size * 0.3f * static_cast<float>(label.Text.size());
            labels.push_back(std::move(label));
        }
    }
    return labels;
}
