#pragma once

#include "Scene/Camera.h"
#include "UI/DrawList.h"

#include <span>
#include <string>

namespace Engine::UI {
struct PaintContext;
}

class CourseRunner;
class TriggerSystem;

/// What the course HUD shows in one frame.
struct CourseHudContext {
    const TriggerSystem& Triggers;
    const CourseRunner& Runner;
    DirectX::XMFLOAT3 Player;
    const Engine::Camera& Camera;
    Engine::UI::Rect Picture;  ///< Where the camera's picture is seen: in a cockpit, on its main screen.
    float Top = 12;            ///< Pixels: there the window begins.
    bool ShowWindow = true;    ///< Off while another display carries the lines.
    bool ShowTriggers = false; ///< Names every zone, for whoever builds a map.
    std::string BestLine;
    std::span<const Engine::UI::Rect> Panels; ///< Of the HUD: names keep clear of them.
    /// The sight, the target, the contacts, and what is written beside them: nothing of a place is drawn there.
    std::span<const Engine::UI::Rect> Marks;
};

/// Names the next gate, repair stations and marked places where they are, and tells at the picture's top how the course
/// stands; gives the place of that. Draws nothing on a map without marked places.
Engine::UI::Rect DrawCourseHud(const CourseHudContext& course, const Engine::UI::PaintContext& context);
