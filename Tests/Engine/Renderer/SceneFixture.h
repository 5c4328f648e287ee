/*
 * Gives tests a renderer with a window of its own, frames copied into plain memory, and short ways
 * to build a SceneView. A test makes a SceneRenderer, takes a view from LookAt, fills it with
 * AddPart or AddProvingGround, and passes it to Draw. The Picture that comes back is a copy that
 * outlives the frame and is read by relative places. The scenes hold no random values, so pictures
 * from separate renderers can be compared.
 */
#pragma once

#include "Core/JobSystem.h"
#include "Platform/Math/DirectXMath.h"
#include "Platform/Window/Window.h"
#include "Renderer/Renderer.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace Engine {

struct Pixel {
    std::uint8_t R = 0, G = 0, B = 0;
};

/// A finished frame in memory.
struct Picture {
    std::uint32_t Width = 0, Height = 0;
    std::vector<std::uint8_t> Rgba;

    /// The pixel at a place of the picture, 0..1 from its top left corner.
    Pixel At(float x, float y) const {
        const auto column = static_cast<std::size_t>(x * static_cast<float>(Width - 1));
        const auto row = static_cast<std::size_t>(y * static_cast<float>(Height - 1));
        const std::uint8_t* pixel = &Rgba[(row * Width + column) * 4];
        return {pixel[0], pixel[1], pixel[2]};
    }
};

/// A renderer without a display, and short ways to scenes for it.
class SceneRenderer {
public:
    // The description is a copy in which window, size and unattended mode are overwritten. Other
    // fields, such as NoRayTracing, stay as the caller set them.
    explicit SceneRenderer(std::uint32_t width = 320, std::uint32_t height = 180, RendererDesc desc = {}) {
        m_Window = Platform::Window::Create({"Renderer", static_cast<int>(width), static_cast<int>(height), {}});
        desc.Window = m_Window.get();
        desc.Width = width;
        desc.Height = height;
        desc.Unattended = true;
        m_Renderer = std::make_unique<Renderer>(desc);
    }

    Renderer* operator->() { return m_Renderer.get(); }
    Renderer& operator*() { return *m_Renderer; }

    /// Draws a frame and gives its picture.
    Picture Draw(const SceneView& view, bool withUi = false) {
        Picture picture;
        m_Renderer->SetFrameCallback(
            [&](std::uint32_t width, std::uint32_t height, const std::uint8_t* pixels, std::uint32_t pitch) {
                picture.Width = width;
                picture.Height = height;
                // Rows are copied one by one, because the pitch may be larger than width * 4.
                // Picture::At counts on rows without gaps.
                for (std::uint32_t y = 0; y < height; ++y)
                    picture.Rgba.insert(picture.Rgba.end(), pixels + y * pitch, pixels + y * pitch + width * 4);
            },
            withUi);
        m_Renderer->Render(view);
        // The callback refers to the local picture, so it must be gone before this method returns.
        m_Renderer->SetFrameCallback({}, false);
        return picture;
    }

private:
    // Declared before the renderer so that it is destroyed after it, since the renderer was given
    // a bare pointer to this window.
    std::unique_ptr<Platform::Window> m_Window;
    std::unique_ptr<Renderer> m_Renderer;
};

/// A view from one point towards another, with the frame loop's defaults.
inline SceneView LookAt(DirectX::XMFLOAT3 eye, DirectX::XMFLOAT3 target, float aspect = 16.0f / 9) {
    using namespace DirectX;
    SceneView view;
    view.CameraPosition = eye;
    XMStoreFloat4x4(&view.View, XMMatrixLookAtLH(XMLoadFloat3(&eye), XMLoadFloat3(&target), XMVectorSet(0, 1, 0, 0)));
    // 1.2217305 radians are 70 degrees from top to bottom. The aspect is not taken from the
    // renderer, so a picture of another shape looks stretched unless the caller passes its own.
    XMStoreFloat4x4(&view.Projection, XMMatrixPerspectiveFovLH(1.2217305f, aspect, 0.05f, 1000));
    return view;
}

/// A box, or another built-in mesh, with a size and a centre.
inline GreyboxPart& AddPart(SceneView& view, std::int32_t mesh, DirectX::XMFLOAT3 center, DirectX::XMFLOAT3 size,
                            DirectX::XMFLOAT4 color, const void* owner = nullptr) {
    using namespace DirectX;
    // The owner tells whose part this is, which lets parts be matched between frames when others
    // come and go. The returned reference is there for setting further fields.
    GreyboxPart& part = AddGreyboxPart(view.Items.Of(owner));
    part.Mesh = mesh;
    part.Color = color;
    part.Roughness = 0.6f;
    part.Reflectivity = 0.04f;
    // Scaling comes first. The other way round the size would stretch the centre too.
    XMStoreFloat4x4(&part.World,
                    XMMatrixScaling(size.x, size.y, size.z) * XMMatrixTranslation(center.x, center.y, center.z));
    return part;
}

/// A place like the ones that the game is played in: ground, buildings, lights and two figures of many parts.
inline void AddProvingGround(SceneView& view) {
    AddPart(view, kPlaneMesh, {0, 0, 0}, {1000, 1, 1000}, {0.35f, 0.33f, 0.26f, 1}).GridPattern = true;
    // A spiral with a turn of 2.4 radians a step spreads the buildings evenly, from 25 out to
    // about 275 units. Their centres lie at half their height, which puts their feet on the
    // ground.
    for (int i = 0; i < 120; ++i) {
        const float angle = static_cast<float>(i) * 2.4f, distance = 25 + static_cast<float>(i) * 2.1f;
        const float height = 4 + static_cast<float>(i * 7 % 11) * 2;
        AddPart(view, kCubeMesh, {std::cos(angle) * distance, height / 2, std::sin(angle) * distance},
                {6, height, 5 + static_cast<float>(i % 4)}, {0.42f, 0.44f, 0.47f, 1});
    }
    for (const float side : {-7.0f, 7.0f}) {
        const DirectX::XMFLOAT4 paint =
            side < 0 ? DirectX::XMFLOAT4{0.5f, 0.05f, 0.04f, 1} : DirectX::XMFLOAT4{0.13f, 0.15f, 0.08f, 1};
        // Sixty parts wind upwards from 0.6 to 11.8 units to form one figure, and every seventh of
        // them is a sphere.
        for (int i = 0; i < 60; ++i) {
            const float turn = static_cast<float>(i) * 0.9f, level = 0.6f + static_cast<float>(i) * 0.19f;
            AddPart(view, i % 7 == 0 ? kSphereMesh : kCubeMesh,
                    {side + std::cos(turn) * 1.6f, level, 14 + std::sin(turn) * 1.2f}, {1.5f, 0.9f, 1.7f}, paint);
        }
        AddPart(view, kCubeMesh, {side, 11.2f, 12.6f}, {1.8f, 0.4f, 0.1f}, {0.05f, 0.35f, 0.65f, 1}).Emission = 3;
    }
    for (int i = 0; i < 6; ++i) {
        Light& light = view.Lights.emplace_back();
        light.Position = {-20 + static_cast<float>(i) * 8, 5, 10 + static_cast<float>(i % 3) * 7};
        light.Color = {1, 0.7f, 0.35f};
        light.Intensity = 30;
        light.Range = 18;
    }
}

} // namespace Engine
