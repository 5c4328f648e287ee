#pragma once

#include "UI/PaintContext.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Engine::UI {

enum class WidgetKind : std::uint8_t {
    Panel, ///< Children lie anywhere in it, over one another.
    Stack, ///< Children in a row or a column.
    Grid,  ///< Children in columns of equal width.
    Text,
    Image,
    Button,
    Checkbox,
    Slider,
    Choice,
    Progress,
    Separator,
    Spacer, ///< Only takes room.
    Custom
};

enum class Align : std::uint8_t { Start, Centre, End, Stretch };

struct Point {
    float X = 0, Y = 0;

    bool operator==(const Point&) const = default;
};

/// A node of a screen's tree. It holds how it wants to be placed and what happens when it is used, never the game's
/// values. Each frame the root measures itself, arranges itself and draws itself, children included.
///
/// Lengths are in layout units, which PaintContext::Scale turns into pixels. Callbacks may change the tree that they
/// belong to, even destroy it.
class Widget {
public:
    static constexpr float kUnset = -1;

    explicit Widget(WidgetKind kind) : Kind(kind) {}
    virtual ~Widget();
    Widget(const Widget&) = delete;
    Widget& operator=(const Widget&) = delete;

    const WidgetKind Kind;
    std::string Id;
    std::string StyleClass; ///< A style of the theme; empty: that of the widget's kind.

    // ---- Size ----
    float Width = kUnset, Height = kUnset;
    float WidthPercent = kUnset, HeightPercent = kUnset; ///< Of the room that the parent offers.
    float MinWidth = 0, MinHeight = 0;                   ///< Wins over the largest size.
    float MaxWidth = kUnset, MaxHeight = kUnset;
    float MaxWidthPercent = kUnset, MaxHeightPercent = kUnset;
    float Grow = 0;      ///< Share of the room that a stack has left.
    bool Shrink = false; ///< Gives way in a stack that is too full.
    Insets Margin;
    std::optional<Insets> Padding; ///< The style's when not set.

    // ---- Place in a panel: the pivot, a point of the widget, lies on the anchor, a point of the panel (0 to 1) ----
    Point Anchor, Pivot, Offset;
    bool Fill = false;                  ///< Covers the whole panel.
    std::optional<UI::Align> AlignSelf; ///< Across a stack, instead of the stack's own Align.

    // ---- State ----
    bool Visible = true, Enabled = true, Focusable = false;
    bool Selected = false; ///< Shows the style's selected state.
    float Opacity = 1;

    // ---- For containers ----
    bool Horizontal = false;              ///< A stack's direction.
    float Gap = kUnset;                   ///< The style's when not set.
    UI::Align Align = UI::Align::Stretch; ///< Of a stack's children, across it.
    UI::Align Justify = UI::Align::Start; ///< Of a stack's children, along it, when room is left.
    int Columns = 1;
    bool WrapChildren = false; ///< A horizontal stack goes on in a new row.
    bool Scroll = false, Clip = false;

    // ---- What happens ----
    std::function<void()> OnClick;
    std::function<void()> OnSecondary; ///< Right click, Delete, or the pad's X.
    std::function<void()> OnFocus;

    // ---- The tree ----
    const std::vector<std::unique_ptr<Widget>>& GetChildren() const { return m_Children; }
    Widget* GetParent() const { return m_Parent; }
    Widget* AddChild(std::unique_ptr<Widget> child);
    template <typename Type>
    Type* Add(std::unique_ptr<Type> child) {
        return static_cast<Type*>(AddChild(std::move(child)));
    }
    void ClearChildren();
    /// The widget itself or the first below it with this id, hidden ones included.
    Widget* Find(std::string_view id);
    bool Contains(const Widget* widget) const;
    /// Adds what can have the focus, in the order of the tree. Nothing below a hidden widget can.
    void CollectFocusable(std::vector<Widget*>& widgets);
    bool IsFocusable() const { return Visible && Enabled && Focusable; }

    // ---- Layout, in pixels ----
    /// Finds the size that the widget wants within the room offered, and gives its height.
    float Measure(PaintContext& context, float availableWidth, float availableHeight);
    /// Takes its place, and gives the children theirs.
    void Arrange(PaintContext& context, const Rect& rect);
    /// Whether widgets came or went, here or below, since it was last arranged: new ones have no place yet.
    bool IsRebuilt() const { return m_IsRebuilt; }
    const Rect& GetRect() const { return m_Rect; }
    float GetMeasuredWidth() const { return m_MeasuredWidth; }
    float GetMeasuredHeight() const { return m_MeasuredHeight; }
    float GetScrollOffset() const { return m_ScrollOffset; }
    float GetContentHeight() const { return m_ContentHeight; }

    // ---- Picture and input ----
    virtual void Draw(PaintContext& context);
    /// A step to the left (-1) or right (1); false leaves it to the focus.
    virtual bool Step(PaintContext& context, int direction);
    /// Clicked or confirmed.
    virtual void Activate(PaintContext& context);
    virtual void PointerDown(PaintContext& context, float x, float y);
    /// The pointer moved while it holds the widget.
    virtual void PointerDrag(PaintContext& context, float x, float y);
    /// Whether the widget handles the pointer itself, instead of being activated when it is let go.
    virtual bool TakesPointer() const { return false; }
    /// Forgets laid-out texts.
    virtual void InvalidateText() {}

    /// The topmost widget under a point that can have the focus.
    Widget* HitTest(float x, float y);
    /// The topmost scrolling widget under a point.
    Widget* FindScrollable(float x, float y);
    /// In pixels; the next Arrange keeps it within the content.
    void SetScrollOffset(float offset) { m_ScrollOffset = offset; }
    /// Moves the scrolling widgets above this one until it can be seen.
    void ScrollIntoView();

    /// The look of this moment, between the styles of its states.
    StyleState ResolveStyle(const PaintContext& context) const;
    const Style& GetStyle(const PaintContext& context) const;

    /// From 0 to 1: how much of the state shows. The screen moves them.
    float HoverAmount = 0, PressAmount = 0, FocusAmount = 0;

protected:
    struct Size {
        float Width = 0, Height = 0;
    };

    /// The natural size of what the widget shows inside its padding.
    virtual Size ContentSize(PaintContext& context, float innerWidth, float innerHeight);

    Insets PaddingInPixels(const PaintContext& context, const StyleState& style) const;
    Rect InnerRect(const PaintContext& context, const StyleState& style) const;
    /// Background and border.
    void DrawFrame(PaintContext& context, const StyleState& style) const;
    void DrawBorder(PaintContext& context, const StyleState& style) const;
    void DrawChildren(PaintContext& context);

private:
    friend class WidgetPointer;

    Size MeasurePanel(PaintContext& context, float width, float height);
    Size MeasureStack(PaintContext& context, float width, float height, float gap);
    Size MeasureRow(PaintContext& context, float width, float height, float gap);
    Size MeasureWrapped(PaintContext& context, float width, float height, float gap);
    Size MeasureGrid(PaintContext& context, float width, float gap);
    void ArrangePanel(PaintContext& context, const Rect& inner);
    void ArrangeStack(PaintContext& context, const Rect& inner, float gap);
    void ArrangeWrapped(PaintContext& context, const Rect& inner, float gap);
    void ArrangeGrid(PaintContext& context, const Rect& inner, float gap);
    void DrawScrollBar(PaintContext& context, const StyleState& style) const;
    void MarkRebuilt();

    std::vector<std::unique_ptr<Widget>> m_Children;
    Widget* m_Parent = nullptr;
    std::shared_ptr<const bool> m_Life; ///< Made for the first WidgetPointer.
    Rect m_Rect;
    float m_MeasuredWidth = 0, m_MeasuredHeight = 0;
    float m_ScrollOffset = 0, m_ContentHeight = 0;
    bool m_IsRebuilt = true;
};

/// Points at a widget, and at nothing once the widget is destroyed.
class WidgetPointer {
public:
    WidgetPointer() = default;
    WidgetPointer(Widget* widget);

    Widget* Get() const { return m_Life.expired() ? nullptr : m_Widget; }

private:
    Widget* m_Widget = nullptr;
    std::weak_ptr<const bool> m_Life;
};

} // namespace Engine::UI
