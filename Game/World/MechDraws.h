#pragma once

#include "Bodies/MechBody.h"

namespace Engine {
struct SceneView;
}
class MechHeat;
class WeaponSystem;
struct EyeTracker;

/// Gives beams, blades, shields and shells real shapes in place of boxes. After UploadPlates, whose sheet they show.
void ShapeWeapons();

/// Brighter while the eye follows something, and flashing as it lands on it.
float EyeGlow(const EyeTracker& eye);

/// The body that a mech's weapons give it: arms that swing and hold up shields, guns in its hands, barrels that spin.
BodyDrawOptions BodyWith(const WeaponSystem& weapons);

/// A mech in play, for its picture.
struct MechInPlay {
    const MechState& Mech;
    const MechHealth& Health;
    const MechHeat& Heat;
    const WeaponSystem& Weapons;
    const EyeTracker& Eye;
    float ClawClose = 0;
    const DirectX::XMFLOAT4* Paint = nullptr; ///< Null: the class's own.
    int Number = 1;                           ///< Painted on it.
    std::string_view Faction;                 ///< Whose emblem it bears.
    bool Visible = true;                      ///< False: only the body's shadow and its mirror image are seen.
};
/// Appends the body as it acts at this moment, its blades and shields, and its shots.
void AppendMechDraws(Engine::SceneView& view, const MechInPlay& drawn);
