#pragma once

#include "Hud/ScreenReadouts.h"

#include "UI/TextCache.h"

#include <functional>
#include <optional>

// The sight, the target's brackets and the marks of hits, wherever they are drawn: over the whole view, or on a screen
// that the pilot sees at an angle.

/// The place of a point of the world; nothing for what lies behind the camera.
using PlaceOfPoint = std::function<std::optional<DirectX::XMFLOAT2>(const DirectX::XMFLOAT3&)>;

/// What the marks are drawn on.
struct SightCanvas {
    Engine::UI::PaintContext& Paint;
    Engine::UI::TextCache& Texts;
    PlaceOfPoint Place;
    Engine::UI::Rect Area;                   ///< Where marks stay in sight.
    float Scale = 1;                         ///< Pixels of the canvas in a unit of the HUD.
    float FocalLength = 1;                   ///< Pixels of the canvas for a tangent of 1 off the view's middle.
    std::vector<Engine::UI::Rect> Written{}; ///< What is written there: later texts keep clear of it.
    Engine::UI::Rect Ring{};                 ///< Where the pilot looks. Texts leave it free, too.
};

/// A ring where the pilot looks; a cross where the weapons point, with their spread, a stroke for each gun that tells
/// whether it is ready, and the mark of a hit.
void DrawSight(SightCanvas& canvas, const ScreenReadouts& readouts);
/// Brackets round the target with its name, or an arrow that leads to it; and where to aim ahead of it.
void DrawTargetMarker(SightCanvas& canvas, const ScreenReadouts& readouts);
/// What a body covers; nothing when a part of it lies behind the camera.
std::optional<Engine::UI::Rect> PlaceOfBody(std::span<const SectionBox> boxes, const PlaceOfPoint& placeOf);
/// Arcs round the middle that point to where shots came from.
void DrawIncomingHits(SightCanvas& canvas, const ScreenReadouts& readouts, float radius);
