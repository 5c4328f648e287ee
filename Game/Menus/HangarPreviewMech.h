#pragma once

#include "Bodies/ThrusterFlame.h"
#include "Combat/WeaponSystem.h"
#include "Mech/MechController.h"
#include "Menus/HangarMotions.h"

#include "Platform/Math/DirectXMath.h"

namespace Engine {
struct SceneView;
}

/// The mech on the hangar's turntable. It is a real one with real weapons, worked through a motion's script; it walks
/// on a treadmill, and its shots go nowhere.
///
///     preview.SetMech(mechClass, mounts);
///     preview.SelectMotion(FindMotion(preview.Motions, "walk"));
///     preview.Advance(dt);
///     preview.Draw(view.Items.Of(&preview), turntableYaw, 0.12f);
class HangarPreviewMech {
public:
    HangarPreviewMech();

    void LoadEffects() { m_Flame.Load(); }
    void SetMech(const MechClass& mechClass, std::vector<WeaponMount> mounts);
    /// Takes the class's numbers as they are now, without a break in the motion.
    void RefreshClass(const MechClass& mechClass);
    /// Another than the listed ones selects Idle.
    void SelectMotion(int index);
    /// The selected motion from its start.
    void Restart();
    /// Moves on at the chosen speed, unless it is paused.
    void Advance(float dt);
    void Step(float dt);

    /// Turns what stands at the mech's place by the turntable's yaw, in degrees, and puts it on the disc.
    DirectX::XMMATRIX TurntableTransform(float yaw, float lift) const;
    /// In its class's own paint without another.
    void Draw(GreyboxParts& parts, float yaw, float lift, const DirectX::XMFLOAT4* paint = nullptr) const;
    /// Its flames, and what is painted on it.
    void DrawEffects(Engine::SceneView& view, float yaw, float lift) const;

    const Motion* Current() const;
    const MechState& Mech() const { return m_Mech.State(); }
    const WeaponSystem& Weapons() const { return m_Weapons; }

    std::vector<WeaponMount> Mounts; ///< As given; the weapons in use are a copy.
    std::vector<Motion> Motions;
    int MotionIndex = 0;
    float Time = 0; ///< Of the motion, in seconds.
    bool Paused = false, Loop = true;
    float Speed = 1;

private:
    void ApplyOrders(const MotionOrders& orders);

    MechClass m_Class;
    MechController m_Mech;
    WeaponSystem m_Weapons;
    ThrusterFlame m_Flame;
    bool m_Started = false;
    float m_Elapsed = 0; ///< All that was ever played, in seconds.
    float m_Grip = 0;
    std::optional<float> m_EyeYaw;
};
