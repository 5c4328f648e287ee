/*
 * Builds the inside of the cockpit from boxes, balls, beams and links, and adds the lights that
 * belong to it. BuildCockpitInterior fills in missing inputs, lets an InteriorBuilder build the
 * room, draws the controls and grips, then builds the furniture and adds the lights. Places are
 * given in cabin coordinates, with the floor at y = 0 and the front towards +z, or relative to a
 * panel through On. Parts placed through m_Front swing with the hatch. Screens and lamps glow in
 * proportion to the light values in the inputs, so zero leaves them dark.
 */
#include "Cockpit/CockpitInterior.h"

#include "Cockpit/CabinParts.h"
#include "Cockpit/ControlShapes.h"
#include "Cockpit/GripShapes.h"

#include "Mech/MechMath.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <array>
#include <cmath>

using namespace DirectX;
using Engine::operator+;
using Engine::operator-;
using Engine::operator*;

namespace {

constexpr XMFLOAT4 kWall{0.05f, 0.055f, 0.048f, 1};
constexpr XMFLOAT4 kTrim{0.085f, 0.07f, 0.05f, 1};
constexpr XMFLOAT4 kBlack{0.02f, 0.02f, 0.022f, 1};
constexpr XMFLOAT4 kEdgeLight{0.35f, 0.6f, 0.8f, 1};
constexpr XMFLOAT4 kGlass{0.03f, 0.07f, 0.09f, 1};
constexpr XMFLOAT4 kPlate{0.038f, 0.042f, 0.038f, 1};
constexpr XMFLOAT4 kDarkMetal{0.04f, 0.04f, 0.045f, 1};
constexpr XMFLOAT4 kBrown{0.09f, 0.078f, 0.058f, 1};
constexpr XMFLOAT4 kAmber{1, 0.5f, 0.1f, 1};
constexpr XMFLOAT4 kGreen{0.3f, 1, 0.4f, 1};
constexpr XMFLOAT4 kSeat{0.06f, 0.055f, 0.05f, 1};
constexpr XMFLOAT4 kStrap{0.12f, 0.11f, 0.08f, 1};
constexpr XMFLOAT4 kDome{1, 0.85f, 0.6f, 1};
constexpr XMFLOAT4 kRed{1, 0.1f, 0.06f, 1};

constexpr float kLeverSwing = 35; // degrees either way
constexpr float kSelectorStep = 30;
// Used by index and as a sign: side 0 is -x and side 1 is +x, which must match the order of
// SidePanels.
constexpr std::array<float, 2> kSides{-1, 1};

// A quadratic curve that meets both ends but is just drawn towards the bend. At t = 0.5 it takes a
// quarter of each end and half of the bend, so heights of 1.97, 2.03 and 1.97 give 2.00.
XMFLOAT3 Along(const XMFLOAT3& start, const XMFLOAT3& bend, const XMFLOAT3& end, float t) {
    return start * ((1 - t) * (1 - t)) + bend * (2 * (1 - t) * t) + end * (t * t);
}

/// Builds one cabin, from the walls inwards.
class InteriorBuilder {
public:
    // Controls is dereferenced and must not be null. Members are set in the order they are
    // declared, so m_Hatch and m_Parts have to stand before m_Front, which is made from both.
    InteriorBuilder(FXMMATRIX cabin, const InteriorInputs& inputs, GreyboxParts& parts)
        : m_Light(std::max(0.0f, inputs.DisplaysLight)),
          m_Bus(std::max(0.0f, inputs.BusLight)),
          m_Emergency(Limit(inputs.EmergencyLight, 0, 1)),
          m_Hatch(Limit(inputs.HatchOpen, 0, 1)),
          m_Controls(*inputs.Controls),
          m_Parts(cabin, parts),
          m_Front(m_Parts.In(HatchPanelTransform(m_Hatch))) {}

    void BuildRoom() {
        BuildWalls();
        BuildScreenSurround();
        for (std::size_t side = 0; side < 2; ++side) BuildSideScreen(side);
        BuildLowerConsole();
        BuildThrottle();
        BuildSelector();
        BuildOrderButtons();
        BuildOverheadPanel();
        for (const CockpitRect& console : m_Cabin.Consoles) BuildSideConsole(console);
    }

    void BuildFurniture() {
        BuildPedals(m_Parts, m_Controls, 0);
        BuildSeat();
        for (const float side : kSides) BuildPadsAndCables(side);
        Cable({0, 1.97f, -0.65f}, {0, 2.03f, -0.3f}, {0, 1.97f, 0.35f}, 0.045f, 8);
        BuildDomeLamp();
    }

private:
    void BuildWalls() {
        const CabinSurface wall{kWall}, trim{kTrim};
        // The boxes are 0.06 thick and lie outside the room: a centre of -0.03 puts the top of the
        // floor at 0, and one of 2.08 puts the underside of the ceiling at 2.05.
        m_Parts.AddBox({0, -0.03f, 0.1f}, {1.96f, 0.06f, 1.76f}, wall);
        m_Parts.AddBox({0, 2.08f, 0.1f}, {1.96f, 0.06f, 1.76f}, wall);
        m_Parts.AddBox({0, 1.025f, -0.78f}, {1.96f, 2.05f, 0.06f}, wall);
        m_Parts.AddBox({0, 0.375f, 0.98f}, {1.96f, 0.75f, 0.06f}, wall);
        // The front wall above the opening swings with the hatch; the part below, up to y = 0.75,
        // stays.
        m_Front.AddBox({0, 1.9f, 0.98f}, {1.96f, 0.3f, 0.06f}, wall);
        if (m_Hatch > 0) m_Parts.AddBox({0, 0.73f, 0.96f}, {1.8f, 0.04f, 0.1f}, {kTrim, m_Hatch * 0.15f, 0.4f});
        for (const float side : kSides) {
            m_Parts.AddBox({0.98f * side, 1.025f, 0.1f}, {0.06f, 2.05f, 1.76f}, wall);
            // Posts from x = 0.8 to 0.95 and y = 0.75 to 1.75, which leave an opening 1.6 wide and
            // 1 high.
            m_Front.AddBox({0.875f * side, 1.25f, 0.98f}, {0.15f, 1, 0.06f}, wall);
            if (m_Hatch > 0) m_Parts.AddBox({0.87f * side, 0.8f, 0.93f}, {0.08f, 0.1f, 0.06f}, {kBlack, 0, 0.4f});
            for (const float height : {0.04f, 2.01f})
                m_Parts.AddBox({0.92f * side, height, 0.1f}, {0.06f, 0.08f, 1.66f}, trim);
            m_Parts.AddBox({0.93f * side, 1.62f, -0.1f}, {0.04f, 0.05f, 1.16f}, trim);
        }
    }

    void BuildScreenSurround() {
        const CabinSurface frame{kBlack, 0, 0.4f};
        // The edge light goes out as the hatch opens: half open, it has 0.45 of the display light
        // instead of 0.9.
        const CabinSurface edge{kEdgeLight, m_Light * (1 - m_Hatch) * 0.9f, 0.3f};
        m_Front.AddBox({0, 1.79f, 0.88f}, {1.76f, 0.08f, 0.13f}, frame);
        m_Front.AddBox({0, 0.71f, 0.88f}, {1.76f, 0.08f, 0.13f}, frame);
        m_Front.AddBox({0, 1.744f, 0.935f}, {1.6f, 0.012f, 0.03f}, edge);
        m_Front.AddBox({0, 0.756f, 0.935f}, {1.6f, 0.012f, 0.03f}, edge);
        for (const float side : kSides) {
            m_Front.AddBox({0.84f * side, 1.25f, 0.88f}, {0.08f, 1.16f, 0.13f}, frame);
            m_Front.AddBox({0.794f * side, 1.25f, 0.935f}, {0.012f, 1, 0.03f}, edge);
            for (const float height : {0.77f, 1.73f})
                m_Front.AddBall({0.78f * side, height, 0.92f}, {0.09f, 0.09f, 0.06f}, frame);
        }
        for (int slat = 0; slat < 6; ++slat) {
            // Six slats share a height of 0.064 with half a pitch free at both ends, so their
            // places run from about -0.027 to 0.027.
            const float place = (static_cast<float>(slat) + 0.5f) * 0.064f / 6 - 0.032f;
            for (const float height : {1.79f, 0.71f})
                m_Front.AddBox({0, height + place, 0.81f}, {1.74f, 0.004f, 0.012f}, {kTrim, 0, 0.4f});
        }
    }

    void BuildSideScreen(std::size_t side) {
        const CockpitRect& panel = m_Cabin.SidePanels[side];
        // On gives coordinates relative to the panel, with x and y across its face and z out of
        // it. The front of the frame is at z = 0, and the glass lies from there to 0.008.
        CabinParts parts = m_Parts.On(panel);
        parts.AddBox({0, 0, -0.025f}, {panel.Width + 0.07f, panel.Height + 0.07f, 0.05f}, {kBlack, 0, 0.4f});
        parts.AddBox({0, 0, 0.004f}, {panel.Width, panel.Height, 0.008f}, {kGlass, m_Light * 0.35f, 0.25f});
        // The arm is built in cabin coordinates, because it joins the side wall to the back of the
        // panel.
        m_Parts.AddBeam({0.95f * kSides[side], panel.Centre.y - 0.05f, panel.Centre.z + 0.1f},
                        panel.At(0, -0.05f, -0.05f), 0.035f, {kTrim});
    }

    void BuildLowerConsole() {
        m_Parts.AddBox({0, 0.3f, 0.78f}, {1.5f, 0.6f, 0.34f}, {kWall});
        const CockpitRect& console = m_Cabin.LowerConsole;
        CabinParts top = m_Parts.On(console);
        top.AddBox({0, 0, -0.025f}, {console.Width, console.Height, 0.05f}, {kPlate, 0, 0.6f});
        for (const CockpitDisplay display : {CockpitDisplay::WeaponsDisplay, CockpitDisplay::MissionDisplay}) {
            const CockpitRect& face = m_Cabin.Display(display);
            CabinParts parts = m_Parts.On(face);
            parts.AddBox({0, 0, -0.01f}, {face.Width + 0.03f, face.Height + 0.03f, 0.012f}, {kBlack, 0, 0.4f});
            parts.AddBox({0, 0, -0.002f}, {face.Width, face.Height, 0.006f}, {kGlass, m_Light * 0.15f, 0.25f});
        }
        for (const CockpitDisplay display : {CockpitDisplay::SpeedGauge, CockpitDisplay::HeatGauge}) {
            const CockpitRect& face = m_Cabin.Display(display);
            const XMFLOAT3& c = face.Centre;
            m_Parts.AddBox({c.x, c.y - 0.02f, c.z + 0.035f}, {face.Width + 0.03f, face.Height + 0.07f, 0.07f},
                           {kPlate, 0, 0.6f});
            CabinParts parts = m_Parts.On(face);
            parts.AddBall({0, 0, -0.012f}, {face.Width + 0.03f, face.Height + 0.03f, 0.024f}, {kBlack, 0, 0.4f});
            parts.AddBall({0, 0, -0.003f}, {face.Width, face.Height, 0.008f}, {kGlass, m_Light * 0.12f, 0.25f});
        }
        for (int button = 0; button < 8; ++button) {
            const bool green = button % 3 == 1;
            // Eight places at a pitch of 0.1125, centred on the console: the first is at about
            // -0.394 and the last at 0.394.
            const float place = (static_cast<float>(button) + 0.5f) * 0.125f * 0.9f - 0.45f;
            top.AddBall({place, -0.13f, 0.008f}, {0.026f, 0.026f, 0.016f},
                        {green ? kGreen : kAmber, (green ? 1.2f : 0.9f) * m_Light, 0.3f});
        }
    }

    void BuildThrottle() {
        const CockpitRect& slot = m_Cabin.ThrottleSlot;
        CabinParts parts = m_Parts.On(slot);
        parts.AddBox({0, 0, -0.004f}, {slot.Width + 0.02f, slot.Height + 0.02f, 0.008f}, {kBlack, 0, 0.4f});
        parts.AddBox({0, 0, 0.001f}, {0.01f, slot.Height - 0.02f, 0.004f}, {kDarkMetal, 0, 0.5f});
        const float angle = Limit(m_Controls.Throttle, -1, 1) * kLeverSwing * kRadiansPerDegree;
        // The knob runs on an arc of radius 0.09 about the pivot: at full throttle, 35 degrees, it
        // is 0.052 up the slot and 0.080 out from it.
        const XMFLOAT3 pivot{0, 0, 0.006f}, knob{0, std::sin(angle) * 0.09f, 0.006f + std::cos(angle) * 0.09f};
        parts.AddBall(pivot, {0.02f, 0.02f, 0.02f}, {kBlack, 0, 0.5f});
        parts.AddBeam(pivot, knob, 0.012f, {kDarkMetal});
        // At turns the knob's place into cabin coordinates, so the ball's size lies along the
        // cabin's axes and does not tilt with the slot.
        m_Parts.AddBall(slot.At(0, knob.y, knob.z), {0.022f, 0.016f, 0.022f}, {kBrown, 0, 0.6f});
        for (const float detent : {-1.0f, 0.0f, 1 / 3.0f, 2 / 3.0f, 1.0f}) {
            // The marks follow the sine of the lever's angle, so they draw a little closer
            // together towards the ends: 1/3 lies at 0.20 and 1 at 0.57 of the usable half height.
            const float place = std::sin(detent * kLeverSwing * kRadiansPerDegree) * (slot.Height / 2 - 0.01f);
            parts.AddBox({0.02f, place, 0.002f}, {0.012f, 0.003f, 0.004f}, {kAmber, m_Light * 0.5f, 0.4f});
        }
    }

    void BuildSelector() {
        const CockpitRect& console = m_Cabin.Consoles[1];
        CabinParts parts = m_Parts.On({m_Cabin.SelectorBase.Point, console.Right, console.Up, 0.045f, 0.045f});
        parts.AddBall({0, 0, -0.006f}, {0.032f, 0.032f, 0.006f}, {kBlack, 0, 0.4f});
        parts.AddBall({}, {0.022f, 0.022f, 0.014f}, {kBrown, 0, 0.6f});
        const auto around = [](float mode, float radius, float out) {
            // Modes 0 to 3 stand at -45, -15, 15 and 45 degrees. A fraction is allowed, so the
            // pointer can stand between two marks while the selector turns.
            const float angle = (mode - 1.5f) * kSelectorStep * kRadiansPerDegree;
            return XMFLOAT3{std::sin(angle) * radius, std::cos(angle) * radius, out};
        };
        parts.AddBox(around(Limit(m_Controls.Selector, 0, 3), 0.011f, 0.015f), {0.005f, 0.022f, 0.005f},
                     {kGreen, m_Light * 0.8f, 0.4f});
        for (int mode = 0; mode < 4; ++mode)
            parts.AddBox(around(static_cast<float>(mode), 0.03f, 0.002f), {0.004f, 0.008f, 0.004f},
                         {kAmber, m_Light * 0.5f, 0.4f});
    }

    void BuildOrderButtons() {
        const CockpitRect& strip = m_Cabin.SwitchStrip;
        CabinParts parts = m_Parts.On(strip);
        for (int i = 0; i < kOrderButtons; ++i) {
            const float lit = m_Controls.OrderGlow[static_cast<std::size_t>(i)];
            // A button at rest keeps 0.05 of the display light, and one with a glow of 1 has 2.05.
            // The 0.012 taken off the width is the gap to the next button.
            parts.AddBox({CellOf(i, strip), 0, 0.004f}, {strip.Width / 6 - 0.012f, strip.Height, 0.008f},
                         {lit > 0 ? kAmber : kTrim, (Limit(lit, 0, 1) * 2 + 0.05f) * m_Light, 0.4f});
        }
    }

    void BuildOverheadPanel() {
        const CockpitRect& panel = m_Cabin.OverheadPanel;
        const XMFLOAT3& c = panel.Centre;
        CabinParts parts = m_Parts.On(panel);
        parts.AddBox({0, 0, -0.03f}, {panel.Width, panel.Height, 0.06f}, {kPlate, 0, 0.6f});
        // Fills the space from c.y + 0.06 up to the ceiling at 2.05: for c.y = 1.85 the centre is
        // 1.98 and the height 0.14. The panel must hang below 1.99, or the height turns negative.
        m_Parts.AddBox({0, (c.y + 2.05f) / 2 + 0.03f, c.z}, {panel.Width - 0.1f, 2.05f - c.y - 0.06f, 0.26f}, {kWall});
        for (const float place : {-0.36f, 0.0f, 0.36f}) {
            parts.AddBox({place, 0.04f, 0.002f}, {0.29f, 0.13f, 0.012f}, {kBlack, 0, 0.4f});
            parts.AddBox({place, 0.04f, 0.01f}, {0.26f, 0.1f, 0.008f}, {kGlass, m_Light * 0.25f, 0.25f});
        }

        const CockpitRect& strip = m_Cabin.Display(CockpitDisplay::WarningLamps);
        CabinParts lamps = m_Parts.On(strip);
        lamps.AddBox({0, 0, -0.006f}, {strip.Width + 0.02f, strip.Height + 0.02f, 0.012f}, {kBlack, 0, 0.4f});
        for (int lamp = 0; lamp < kWarningLamps; ++lamp) {
            // An unlit lamp shows a quarter of its own colour and a glow of 0.05, which keeps the
            // lamps apart even at rest.
            const float lit = m_Controls.Lamps[static_cast<std::size_t>(lamp)], dim = lit > 0 ? 1.0f : 0.25f;
            const XMFLOAT4& color = WarningLampColour(lamp);
            lamps.AddBox(
                {CellOf(lamp, strip), 0, 0.004f}, {0.14f, 0.045f, 0.008f},
                {{color.x * dim, color.y * dim, color.z * dim, 1}, (Limit(lit, 0, 1) * 2.2f + 0.05f) * m_Light, 0.3f});
        }
    }

    void BuildSideConsole(const CockpitRect& console) {
        m_Parts.AddBox({console.Centre.x, 0.39f, console.Centre.z}, {0.24f, 0.78f, console.Height}, {kWall});
        CabinParts parts = m_Parts.On(console);
        parts.AddBox({0, 0, -0.02f}, {console.Width + 0.02f, console.Height + 0.02f, 0.04f}, {kPlate, 0, 0.6f});
        parts.AddBox({0, console.Height / 2 + 0.005f, 0}, {console.Width + 0.02f, 0.012f, 0.012f}, {kTrim, 0, 0.5f});
    }

    void BuildSeat() {
        m_Parts.AddBox({0, 0.5f, -0.1f}, {0.62f, 0.12f, 0.6f}, {kSeat});
        m_Parts.AddBox({0, 1.05f, -0.46f}, {0.62f, 1.1f, 0.12f}, {kSeat});
        m_Parts.AddBall({0, 1.45f, -0.4f}, {0.34f, 0.22f, 0.14f}, {kBrown});
        for (const float side : kSides) {
            m_Parts.AddBox({0.37f * side, 0.78f, -0.05f}, {0.1f, 0.06f, 0.5f}, {kSeat});
            // Shoulder and lap straps run together at the buckle, which sits at z = 0.15.
            m_Parts.AddBeam({0.18f * side, 1.02f, -0.36f}, {0.14f * side, 0.62f, 0.14f}, 0.035f, {kStrap});
            m_Parts.AddBeam({0.3f * side, 0.6f, -0.05f}, {0.05f * side, 0.6f, 0.14f}, 0.035f, {kStrap});
        }
        m_Parts.AddBox({0, 0.61f, 0.15f}, {0.1f, 0.08f, 0.03f}, {kBlack, 0, 0.3f});
    }

    void BuildPadsAndCables(float side) {
        for (const float z : {-0.55f, -0.15f, 0.25f})
            m_Parts.AddBall({0.91f * side, 1.2f, z}, {0.14f, 0.5f, 0.36f}, {kBrown, 0, 0.8f});
        Cable({0.89f * side, 1.97f, -0.65f}, {0.89f * side, 2.01f, 0.1f}, {0.89f * side, 1.97f, 0.8f}, 0.05f, 12);
        Cable({0.89f * side, 1.97f, 0.35f}, {0.89f * side, 1.7f, 0.8f}, {0.86f * side, 1.4f, 0.74f}, 0.04f, 7);
        Cable({0.6f * side, 0, 0.85f}, {0.7f * side, 0.15f, 0.9f}, {0.62f * side, 0.3f, 0.78f}, 0.035f, 6);
    }

    void BuildDomeLamp() {
        const XMFLOAT3& lamp = m_Cabin.DomeLight.Point;
        // This is how the lamps look; the light they cast into the cabin comes from AddLights,
        // which reads the same two inputs.
        m_Parts.AddBall(lamp, {0.16f, 0.07f, 0.16f}, {kDome, m_Bus * 2.5f, 0.3f});
        m_Parts.AddBall(lamp + XMFLOAT3{0.22f, 0, 0}, {0.07f, 0.05f, 0.07f}, {kRed, m_Emergency * 3, 0.3f});
        m_Parts.AddBox(lamp + XMFLOAT3{0, 0.02f, 0}, {0.24f, 0.03f, 0.24f}, {kTrim});
    }

    /// A row of links, each a little longer than its share of the way.
    void Cable(const XMFLOAT3& start, const XMFLOAT3& bend, const XMFLOAT3& end, float thickness, int links) {
        const float share = 1 / static_cast<float>(links);
        for (int i = 0; i < links; ++i) {
            // Neighbouring links share a point of the curve, so the row stays closed on a bend,
            // and the last link ends at t = 1.
            const float from = static_cast<float>(i) * share;
            m_Parts.AddLink(Along(start, bend, end, from), Along(start, bend, end, from + share), thickness,
                            {kDarkMetal, 0, 0.5f});
        }
    }

    /// The middle of one of a strip's six cells.
    static float CellOf(int cell, const CockpitRect& strip) {
        // On a strip 0.6 wide, cells 0 to 5 lie from -0.25 to 0.25 in steps of 0.1. The loops over
        // order buttons and lamps must stay within six, or they run off the strip.
        return (static_cast<float>(cell) + 0.5f) / 6 * strip.Width - strip.Width / 2;
    }

    const CockpitDimensions& m_Cabin = StandardCockpitDimensions();
    float m_Light, m_Bus, m_Emergency, m_Hatch;
    const ControlDeflections& m_Controls;
    CabinParts m_Parts;
    CabinParts m_Front; ///< What swings away with the hatch.
};

/// A lamp, a screen or the open hatch, as a source of light.
struct CabinLight {
    XMFLOAT3 Point, Color;
    float Intensity, Range, Radius;
    XMFLOAT3 Direction{0, -1, 0};
    float OuterCone = 0, InnerCone = 0; ///< 0: it shines all round.
};

void AddLights(FXMMATRIX cabin, const InteriorInputs& inputs, std::vector<Engine::Light>& lights) {
    const auto add = [&](const CabinLight& source) {
        Engine::Light light{.Color = source.Color,
                            .Intensity = source.Intensity,
                            .Range = source.Range,
                            .Radius = source.Radius,
                            .OuterCone = source.OuterCone,
                            .InnerCone = source.InnerCone,
                            .CastsShadows = false}; // within the hull they would cost time and leave the cabin black
        // The point takes on the cabin's position and turn, the direction just its turn, and
        // normalizing removes any scale.
        XMStoreFloat3(&light.Position, XMVector3TransformCoord(XMLoadFloat3(&source.Point), cabin));
        XMStoreFloat3(&light.Direction,
                      XMVector3Normalize(XMVector3TransformNormal(XMLoadFloat3(&source.Direction), cabin)));
        lights.push_back(light);
    };

    const CockpitDimensions& dimensions = StandardCockpitDimensions();
    const XMFLOAT3& dome = dimensions.DomeLight.Point;
    const float displays = inputs.DisplaysLight, bus = inputs.BusLight;
    const float hatch = Limit(inputs.HatchOpen, 0, 1), emergency = Limit(inputs.EmergencyLight, 0, 1);
    if (bus > 0) add({dome - XMFLOAT3{0, 0.08f, 0}, {1, 0.85f, 0.6f}, bus * 1.4f, 3.5f, 0.08f});
    if (emergency > 0) add({dome + XMFLOAT3{0.22f, -0.08f, 0}, {1, 0.12f, 0.08f}, emergency * 0.9f, 3.5f, 0.05f});
    if (displays > 0) {
        // The light of the front screen faces back into the cabin and fades as the hatch opens,
        // while the one from outside grows: half open with the displays at 1, they have 0.55 and
        // 1.
        add({{0, 1.25f, 0.83f}, {0.55f, 0.75f, 0.95f}, displays * (1 - hatch) * 1.1f, 3, 0.3f, {0, 0, -1}, 80, 40});
        for (const CockpitRect& panel : dimensions.SidePanels)
            add({panel.At(0, 0, 0.05f), {0.4f, 0.7f, 0.8f}, displays * 0.25f, 1.5f, 0.15f});
    }
    // It stands at z = 1.35, beyond the front wall at 0.98, and shines inwards and a little down.
    if (hatch > 0) add({{0, 1.45f, 1.35f}, {0.95f, 0.95f, 0.9f}, hatch * 2, 4, 0.5f, {0, -0.3f, -1}, 70, 35});
}

} // namespace

// The plate follows the controls through PedalPlate, while the base under it keeps to the pedal's
// fixed point and fills the height down to the floor. With that point at y = 0.2 and the floor at
// 0, the base is 0.12 high.
void BuildPedals(CabinParts& parts, const ControlDeflections& controls, float floor) {
    for (int side = 0; side < 2; ++side) {
        const CockpitRect plate = PedalPlate(side, controls);
        parts.On(plate).AddBox({0, 0, -0.015f}, {plate.Width, plate.Height, 0.03f}, {kBlack, 0, 0.5f});
        const XMFLOAT3& foot = StandardCockpitDimensions().Pedals[static_cast<std::size_t>(side)].Point;
        const float top = foot.y - 0.08f;
        parts.AddBox({foot.x, (top + floor) / 2, foot.z + 0.08f}, {0.2f, top - floor, 0.22f}, {kTrim});
    }
}

void BuildCockpitInterior(FXMMATRIX cabin, const InteriorInputs& inputs, GreyboxParts& parts,
                          std::vector<Engine::Light>& lights) {
    static const ControlDeflections atRest;
    static const std::vector<std::string> firstActions;
    // A copy, so that missing Controls can be replaced before the builder dereferences them.
    InteriorInputs now = inputs;
    if (!now.Controls) now.Controls = &atRest;
    const float light = std::max(0.0f, now.DisplaysLight);

    InteriorBuilder builder(cabin, now, parts);
    builder.BuildRoom();
    DrawCockpitControls(cabin, *now.Controls, light, parts);
    DrawCockpitGrips(CockpitKind::Monitor, cabin, *now.Controls, now.GripStyle, light,
                     now.ShownActions ? *now.ShownActions : firstActions, parts);
    builder.BuildFurniture();
    AddLights(cabin, now, lights);
}
