#pragma once

#include "Cockpit/ScreenPanel.h"
#include "Hud/ScreenReadouts.h"

#include "UI/TextCache.h"

#include <optional>
#include <string_view>

/// Behind everything that a monitor shows.
inline constexpr Engine::Color kScreenBackground{0.008f, 0.01f, 0.012f, 1};
inline constexpr Engine::Color kPanelBackground{0.02f, 0.045f, 0.05f, 0.75f};
inline constexpr Engine::Color kScaleColor{0.45f, 0.7f, 0.65f, 0.55f};

/// What the main screen shows of the outside: its frame covers the rest.
Engine::UI::Rect PictureOf(const Engine::UI::Rect& mainScreen);

/// Draws the cockpit's screens. A panel gets one, the rectangle to fill and the frame's readouts, all in pixels:
///
///     void DrawHeadingTape(ScreenDrawer& draw, const Rect& canvas, const ScreenReadouts& readouts);
class ScreenDrawer {
public:
    /// Where text stands to the x that it is given.
    enum Anchor { Left, Centre, Right };

    /// Before each frame.
    void Begin(Engine::UI::PaintContext& context);

    Engine::UI::DrawList& List() const { return m_Context->Draw; }
    Engine::UI::PaintContext& Context() const { return *m_Context; }
    Engine::UI::TextCache& Texts() { return m_Texts; }
    /// A colour of the theme, or of the palette that the player chose.
    Engine::Color Named(std::string_view name, float alpha = 1) const;

    /// Keeps what it lays out. No text is smaller than 9 pixels.
    const Engine::UI::TextLayout& Text(std::string_view text, float size, bool bold = false);
    /// Gives the text's width. `y` is its top.
    float DrawText(std::string_view text, float x, float y, float size, const Engine::Color& color,
                   Anchor anchor = Left, bool bold = false);
    /// The same where the outside shows behind it: a shadow keeps it readable over snow and sky.
    void TextOverView(std::string_view text, float x, float y, float size, const Engine::Color& color, Anchor anchor,
                      bool bold = false);
    /// Bold, on a black ground.
    void DrawTag(std::string_view text, float x, float y, float size, const Engine::Color& color);
    /// A camera's picture with its name and the time, or why there is none.
    void DrawFeed(const Engine::UI::Rect& rect, const FeedScreen& feed, float clock);

    // Between the window and the display that is being drawn. On the glass its panel maps them.

    /// Where a point of the world is seen on the display; nothing for what lies behind the eye.
    std::optional<DirectX::XMFLOAT2> PlaceOnCanvas(const DirectX::XMFLOAT3& point,
                                                   const DirectX::XMFLOAT4X4& viewProjection) const;
    /// Round a part of the display; nothing for what lies behind the eye.
    std::optional<Engine::UI::Rect> PlaceInView(const Engine::UI::Rect& part) const;
    /// Pixels of the display in one of the window, in the window's middle.
    float CanvasPixels() const;
    /// What of the display the window can show; nothing where that has no end.
    std::optional<Engine::UI::Rect> WindowOnCanvas() const;

    /// A bar with round ends, filled by a share.
    void Bar(const Engine::UI::Rect& rect, float share, const Engine::Color& fill, float trackAlpha = 1);

    MonitorCanvas Canvas;
    bool OnGlass = true;                ///< Else flat over the view.
    const ScreenPanel* Panel = nullptr; ///< Of the display that is being drawn.
    /// What is written beside the sight, the target and the contacts, in the window.
    std::vector<Engine::UI::Rect> Marks;
    Engine::UI::Rect RearFeed; ///< The rear camera's picture on the main screen, in the window; empty without one.

private:
    Engine::UI::PaintContext* m_Context = nullptr;
    Engine::UI::TextCache m_Texts{1024};
};
