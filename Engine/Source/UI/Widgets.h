#pragma once

#include "UI/Widget.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The widgets that show something. They read the game's values when they draw and write them when the player acts;
// every callback may be missing. Texts that begin with "@" are ids of the string tables.

namespace Engine::UI {

/// The layout of one text, made again only when something about it changed.
class TextLayoutCache {
public:
    /// The size is that of the style, the wrap width in pixels.
    const TextLayout& Get(PaintContext& context, std::string_view text, const StyleState& style, float wrapWidth,
                          TextAlign align, bool markup);
    void Invalidate() { m_Valid = false; }

private:
    std::string m_Text;
    float m_WrapWidth = 0;
    int m_Size = 0;
    std::uint32_t m_Font = 0;
    TextAlign m_Align = TextAlign::Left;
    bool m_Markup = false, m_Valid = false;
    std::uint32_t m_Generation = 0;
    int m_TextRevision = 0;
    TextLayout m_Layout;
};

class TextWidget : public Widget {
public:
    explicit TextWidget(WidgetKind kind = WidgetKind::Text) : Widget(kind) {}

    std::string Text;
    bool Wrap = true, Markup = true;
    std::optional<TextAlign> Alignment; ///< The style's when not set.

    void SetText(std::string_view text) {
        if (Text != text) Text = text;
    }

    void Draw(PaintContext& context) override;
    void InvalidateText() override { m_Layout.Invalidate(); }

protected:
    Size ContentSize(PaintContext& context, float innerWidth, float innerHeight) override;
    const TextLayout& Layout(PaintContext& context, const StyleState& style, float innerWidth);

private:
    TextLayoutCache m_Layout;
};

class ButtonWidget : public TextWidget {
public:
    ButtonWidget() : TextWidget(WidgetKind::Button) {
        Focusable = true;
        Wrap = false;
    }
};

/// A line, after a caption when it has one.
class SeparatorWidget : public TextWidget {
public:
    SeparatorWidget() : TextWidget(WidgetKind::Separator) { Wrap = false; }

    void Draw(PaintContext& context) override;

protected:
    Size ContentSize(PaintContext& context, float innerWidth, float innerHeight) override;
};

/// A label on the left, and on the right a value that the player can change.
class RowWidget : public Widget {
public:
    explicit RowWidget(WidgetKind kind) : Widget(kind) { Focusable = true; }

    std::string Label;
    float LabelShare = 0.5f; ///< Of the width.

    void InvalidateText() override;

protected:
    Size ContentSize(PaintContext& context, float innerWidth, float innerHeight) override;
    /// Frame and label; gives the place of the value.
    Rect DrawRow(PaintContext& context, const StyleState& style);

    TextLayoutCache m_Value;

private:
    const TextLayout& LayoutLabel(PaintContext& context, const StyleState& style, float innerWidth);

    TextLayoutCache m_Label;
};

class CheckboxWidget : public RowWidget {
public:
    CheckboxWidget() : RowWidget(WidgetKind::Checkbox) {}

    std::function<bool()> Get;
    std::function<void(bool)> Set;

    void Draw(PaintContext& context) override;
    /// Right is on, left is off.
    bool Step(PaintContext& context, int direction) override;
    void Activate(PaintContext& context) override;
};

class SliderWidget : public RowWidget {
public:
    SliderWidget() : RowWidget(WidgetKind::Slider) {}

    float Min = 0, Max = 1, Increment = 0.01f;
    std::function<float()> Get;
    std::function<void(float)> Set;
    std::function<std::string(float)> Format;
    // A value that can also be switched off, on the same row.
    std::function<bool()> IsOff;
    std::function<void(bool)> SetOff;
    std::string OffLabel = "Off";

    void Draw(PaintContext& context) override;
    bool Step(PaintContext& context, int direction) override;
    void Activate(PaintContext& context) override;
    void PointerDown(PaintContext& context, float x, float y) override;
    void PointerDrag(PaintContext& context, float x, float y) override;
    bool TakesPointer() const override { return true; }

private:
    void SetFromPointer(float x);

    Rect m_Track; ///< As last drawn.
    bool m_Dragging = false;
};

class ChoiceWidget : public RowWidget {
public:
    ChoiceWidget() : RowWidget(WidgetKind::Choice) {}

    std::vector<std::string> Options;
    std::function<int()> Get;
    std::function<void(int)> Set;
    bool Wrap = true; ///< A step past the end goes on at the other end.

    void Draw(PaintContext& context) override;
    bool Step(PaintContext& context, int direction) override;
    void Activate(PaintContext& context) override;
    void PointerDown(PaintContext& context, float x, float y) override;
    bool TakesPointer() const override { return true; }

private:
    Rect m_ValueRect; ///< As last drawn.
};

class ImageWidget : public Widget {
public:
    ImageWidget() : Widget(WidgetKind::Image) {}

    std::uint64_t Texture = 0; ///< 0: a plain surface.
    float Aspect = 16.0f / 9;  ///< Width / height.
    Color Tint;

    void Draw(PaintContext& context) override;

protected:
    Size ContentSize(PaintContext& context, float innerWidth, float innerHeight) override;
};

class ProgressWidget : public Widget {
public:
    ProgressWidget() : Widget(WidgetKind::Progress) {}

    float Value = 0;            ///< From 0 to 1.
    std::function<float()> Get; ///< Refreshes the value.
    std::string Label;
    std::optional<Color> FillColor; ///< The style's accent when not set.

    void Draw(PaintContext& context) override;
    void InvalidateText() override { m_Layout.Invalidate(); }

protected:
    Size ContentSize(PaintContext& context, float innerWidth, float innerHeight) override;

private:
    TextLayoutCache m_Layout;
};

/// Drawn by the game's own code.
class CustomWidget : public Widget {
public:
    CustomWidget() : Widget(WidgetKind::Custom) {}

    std::function<void(PaintContext& context, const Rect& rect)> Painter;
    float PreferredWidth = 0, PreferredHeight = 0; ///< Layout units.

    void Draw(PaintContext& context) override;

protected:
    Size ContentSize(PaintContext& context, float innerWidth, float innerHeight) override;
};

} // namespace Engine::UI
