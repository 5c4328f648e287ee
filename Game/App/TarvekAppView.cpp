#include "App/TarvekApp.h"

#include "Application/SunAndSky.h"
#include "Combat/WeaponDraws.h"

#include "Platform/Math/DirectXMath.h"

#include <algorithm>

// What is to be seen in a frame.

void TarvekApp::RenderScene(Engine::SceneView& view) {
    ApplyCamera(view, IsPlaying() ? m_Camera : m_BootCamera);
    Engine::ComputeSunAndSky(m_GameSettings.Render.TimeOfDay, view, {60, 1.6f, 0.12f});
    if (!IsPlaying() || m_ShowcaseRun) {
        view.CameraCut = std::exchange(m_CameraCut, false);
        if (m_UnattendedRun) {
            view.DeltaTime = 1.0f / 60;
            view.Time = m_BootClock;
        }
    }
    view.FogDensity = std::min(500 / m_World.HalfExtent, 1.0f) * 0.003f;
    m_Weather.ApplyToView(view);
    m_Weather.AppendDraws(view);
    m_World.AppendDraws(view);
    DrawMechs(view);
    DrawEffects(view);
}

namespace {

void DrawBoxes(Engine::SceneView& view, const std::array<SectionBox, 9>& boxes, const DirectX::XMFLOAT4& color) {
    for (const SectionBox& box : boxes) {
        GreyboxPart& part = AddGreyboxPart(view.Items);
        part.Color = color;
        part.SceneStatic = false;
        DirectX::XMStoreFloat4x4(
            &part.World, DirectX::XMMatrixScaling(box.HalfExtents.x * 2, box.HalfExtents.y * 2, box.HalfExtents.z * 2) *
                             DirectX::XMMatrixRotationY(box.YawDegrees * 0.017453292f) *
                             DirectX::XMMatrixTranslation(box.Centre.x, box.Centre.y, box.Centre.z));
    }
}

} // namespace

void TarvekApp::DrawMechs(Engine::SceneView& view) const {
    for (const TargetDummy& dummy : m_Dummies.Dummies) DrawBoxes(view, dummy.Boxes, {0.75f, 0.3f, 0.12f, 1});
    DrawBoxes(view, m_SectionBoxes, {0.32f, 0.38f, 0.42f, 1});
}

void TarvekApp::DrawEffects(Engine::SceneView& view) const {
    m_Weapons.CollectDrawItems(view.Items);
    m_Explosions.AppendDraws(view.Particles, view.Lights);
    m_LaserBurns.AppendDraws(view.Particles, view.Lights);
}
