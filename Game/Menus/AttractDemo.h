#pragma once

#include "Mech/MechInput.h"

#include "Platform/Math/Storage.h"
#include "Scene/Camera.h"

#include <cstdint>
#include <optional>
#include <string_view>

struct MechState;

// The game plays itself when the title is left alone: a script works the mech and another the camera. Both depend on
// nothing but the time and what they are shown, so every run of the demo is the same.

/// What the script is shown in a step.
struct AttractView {
    const MechState* Mech = nullptr;
    std::optional<DirectX::XMFLOAT3> Enemy; ///< The nearest one's middle.
    float Heat = 0;

    /// Takes an enemy that is nearer than the one before.
    void ConsiderEnemy(const DirectX::XMFLOAT3& position);

private:
    float m_Distance = 3.4e38f;
};

/// How the mech is worked in a step.
struct AttractInput {
    MechInput Input;
    float Throttle = 0;
    bool Primary = false, Secondary = false; ///< Triggers.
};

/// Where the picture is taken from.
struct AttractShot {
    DirectX::XMFLOAT3 Position, Target;
    float Fov = 60; ///< Degrees, vertical.
    bool ChaseCamera = false;
    bool ShowHud = false;
    bool Cut = false; ///< The first frame of a shot.
    int Index = 0;

    Engine::Camera MakeCamera() const;
};

class AttractDemoDriver {
public:
    /// Moves on by a step and works the mech.
    AttractInput MakeInput(float dt, const AttractView& view);
    AttractShot MakeShot(const AttractView& view) const;

    float Clock = 0; ///< Seconds of demo played.
    int ShotIndex = -1;
    bool Braced = false; ///< As last asked for.
    bool Cut = true;
    float FireCycle = 0;
};

/// A number for a state of play, the same to the bit or another one.
struct StateHash {
    void Add(float value);
    void Add(const MechState& mech);

    std::uint64_t Value = 0x14650fb0739d0383;
};

/// "ahead", "crane" and so on.
std::string_view AttractShotName(int index);
