#pragma once

#include "Menus/BootSequence.h"
#include "UI/TextCache.h"

#include <string>

/// Paints the boot's screens: each is a short animation over the clock of its stage, drawn by code alone.
class BootCards {
public:
    static constexpr float kDemoBar = 0.085f; ///< Of the view's height: the demo's black bars above and below.

    /// With a pad in the player's hands the title asks for a button, else for a key.
    void Draw(Engine::UI::PaintContext& context, const BootSequence& boot, bool padPrompt);

private:
    struct Canvas;

    void DrawStudio(Canvas& canvas);
    void DrawMonogram(Canvas& canvas, float centreX, float centreY, float size);
    void DrawEngine(Canvas& canvas);
    void DrawNotice(Canvas& canvas);
    void DrawTitle(Canvas& canvas, const BootSequence& boot, bool behindMenu, bool padPrompt);
    void DrawDemoFrame(Canvas& canvas, bool padPrompt);
    void DrawPrompt(Canvas& canvas, float y, float brightness, bool padPrompt);

    Engine::UI::TextCache m_Texts;
};

/// "© 2026 ...": the studio with the year of today.
std::string MakeStudioLine();
/// Just the studio's name.
std::string_view StudioName();
/// What the notice card warns of.
std::string_view NoticeText();
