#pragma once

#include "Checks/CheckDispatcher.h"
#include "Checks/ClassFixtures.h"

#include "Cockpit/CockpitDimensions.h"
#include "Cockpit/CockpitHands.h"
#include "Cockpit/GripSet.h"
#include "Controls/ChaseCamera.h"

#include "Physics/VectorMath.h"

#include <string>
#include <string_view>

// What the checks of the cockpit share.

/// Whether a point of the cabin lies in its seat, consoles or front wall, each grown by a margin.
bool InsideCabinFurniture(const DirectX::XMFLOAT3& point, float margin);

/// Whether a face is a proper rectangle that a point can see.
bool FacesPoint(const CockpitRect& face, const DirectX::XMFLOAT3& point);

/// A mech at rest with the view from its cockpit.
struct CockpitView {
    CockpitView(const MechClass& mechClass, const CameraTuning& tuning);
    void Step(int steps = 1);

    /// A point of the cabin in the world.
    DirectX::XMFLOAT3 FromCabin(const DirectX::XMFLOAT3& point) const;
    DirectX::XMMATRIX ViewProjection() const;

    MechController Mech;
    ChaseCamera Camera;
};

/// Where the palm of a hand's grip is in the cabin.
DirectX::XMFLOAT3 GripPalmPoint(const ControlDeflections& controls, int hand);
DirectX::XMFLOAT3 TransformPoint(const DirectX::XMFLOAT3& point, DirectX::FXMMATRIX matrix);

/// Controls with a grip in both hands and its travel.
ControlDeflections HoldGrip(const Grip* grip);

/// The controls and the pilot who works them, step by step.
struct PilotAtWork {
    explicit PilotAtWork(const Grip* grip = nullptr) { Controls.Grips = {grip, grip}; }
    void Step(int steps = 1);

    ControlDeflections Controls;
    CockpitControlState Hands;
    CockpitInputs Inputs{.Dt = kCheckStep};
};

/// What goes wrong, after its heading, or nothing.
std::string ListAfter(std::string_view heading, const std::string& list);
