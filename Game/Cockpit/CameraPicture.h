#pragma once

#include "UI/DrawList.h"
#include "View/LensLayers.h"

#include <cstdint>

/// The faults of one camera's picture. The same record draws the same picture.
struct CameraScreenEffect {
    float DamageStatic = 0; ///< 0..1, with dropouts.
    float ExtraStatic = 0;  ///< 0..1, from other causes.
    bool NoSignal = false;
    float Dazzle = 0, Whiteout = 0; ///< 0..1.
    bool Monochrome = false;
    bool EdgeBand = false; ///< Only round the picture's edge.
    float Clock = 0;       ///< Seconds.
    std::uint32_t Seed = 0;
    float FlickerMinSeconds = 2, FlickerMaxSeconds = 4;

    /// Whether a damaged picture is black for a moment.
    bool DropoutActive() const;
    /// Adds the faults to a lens's layers, and gives how far a dropout darkens them.
    float ApplyToLens(Engine::LensLayers& layers) const;
};

struct CockpitCamera;
/// What the pilot sees of a camera that he switched to: its colours, and the static of Halvorne particles (0..1).
CameraScreenEffect SwitchedCameraEffect(const CockpitCamera& camera, float density);

/// Draws the faults over a picture of a screen. Gives the number of rectangles.
int DrawCameraStatic(Engine::UI::DrawList& list, const Engine::UI::Rect& picture, const CameraScreenEffect& effect);
