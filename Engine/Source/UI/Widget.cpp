/*
 * Keeps the widget tree together, works out each widget's look, draws it and finds what lies under
 * a point. Children are owned downward and reached upward through the parent pointer that AddChild
 * sets. Drawing, hit tests and scrolling into view read the rectangles and content height that the
 * last Arrange left, so they need a layout pass first. A scroll offset changed here moves the
 * children only at the next Arrange.
 */
#include "UI/Widget.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace Engine::UI {

namespace {

// Indexed by the number of the WidgetKind, so order and count must match the enum: Grid is 2 and
// finds "grid". A new kind needs its name at the same place.
constexpr const char* kKindNames[] = {"panel",  "stack",  "grid",     "text",      "image",  "button", "checkbox",
                                      "slider", "choice", "progress", "separator", "spacer", "custom"};

Color Mix(const Color& from, const Color& to, float amount) {
    const auto mix = [amount](float a, float b) { return a + (b - a) * amount; };
    return {mix(from.R, to.R), mix(from.G, to.G), mix(from.B, to.B), mix(from.A, to.A)};
}

/// Only what can change smoothly: a text's size or place would jump about.
void Blend(StyleState& state, const StyleState& target, float amount) {
    // Written as a negation so that NaN is turned away too; `amount <= 0` would let it through
    // into every colour.
    if (!(amount > 0)) return;
    amount = std::min(amount, 1.0f);
    state.Background = Mix(state.Background, target.Background, amount);
    state.Text = Mix(state.Text, target.Text, amount);
    state.Border = Mix(state.Border, target.Border, amount);
    state.Accent = Mix(state.Accent, target.Accent, amount);
    state.Track = Mix(state.Track, target.Track, amount);
    state.BorderWidth = std::lerp(state.BorderWidth, target.BorderWidth, amount);
    state.Radius = std::lerp(state.Radius, target.Radius, amount);
    state.Opacity = std::lerp(state.Opacity, target.Opacity, amount);
}

} // namespace

// The first pointer to a widget makes its life token and later ones share it. Only the widget
// holds it strongly, so the weak copies expire with the widget.
WidgetPointer::WidgetPointer(Widget* widget) : m_Widget(widget) {
    if (!widget) return;
    if (!widget->m_Life) widget->m_Life = std::make_shared<const bool>(true);
    m_Life = widget->m_Life;
}

// Members are destroyed in reverse order, m_Life before m_Children, so a WidgetPointer to this
// widget already gives null while its children are being destroyed.
Widget::~Widget() = default;

// ---- The tree ----

Widget* Widget::AddChild(std::unique_ptr<Widget> child) {
    child->m_Parent = this;
    MarkRebuilt();
    // The widget itself lies on the heap, so the returned pointer stays good when the vector grows
    // or moves.
    return m_Children.emplace_back(std::move(child)).get();
}

void Widget::ClearChildren() {
    MarkRebuilt();
    // A child's destructor may ask about its siblings.
    const std::vector<std::unique_ptr<Widget>> children = std::exchange(m_Children, {});
}

void Widget::MarkRebuilt() {
    // The mark climbs to the root, so asking an ancestor is enough to learn of a change far below
    // it.
    for (Widget* widget = this; widget; widget = widget->m_Parent) widget->m_IsRebuilt = true;
}

Widget* Widget::Find(std::string_view id) {
    if (Id == id) return this;
    for (const std::unique_ptr<Widget>& child : m_Children)
        if (Widget* found = child->Find(id)) return found;
    return nullptr;
}

// Climbs from the given widget instead of searching the tree. A widget contains itself, and null
// is contained nowhere.
bool Widget::Contains(const Widget* widget) const {
    while (widget && widget != this) widget = widget->m_Parent;
    return widget != nullptr;
}

void Widget::CollectFocusable(std::vector<Widget*>& widgets) {
    if (!Visible) return;
    // A disabled widget is only left out itself, and its children are still visited; a hidden one
    // cuts off its whole branch.
    if (IsFocusable()) widgets.push_back(this);
    for (const std::unique_ptr<Widget>& child : m_Children) child->CollectFocusable(widgets);
}

// ---- Look ----

const Style& Widget::GetStyle(const PaintContext& context) const {
    return context.Theme.Style(StyleClass.empty() ? std::string_view(kKindNames[static_cast<std::size_t>(Kind)])
                                                  : std::string_view(StyleClass));
}

StyleState Widget::ResolveStyle(const PaintContext& context) const {
    const Style& style = GetStyle(context);
    if (!Enabled) return style.Disabled;
    StyleState state = Selected ? style.Selected : style.Normal;
    // Each blend starts from the result of the one before, so the later state wins: with hover at
    // 1 and press at 0.5 the look is halfway from hover to pressed. Padding and gap stay those of
    // the normal or selected style, so hovering does not shift the layout.
    Blend(state, style.Hover, HoverAmount);
    Blend(state, style.Focused, FocusAmount);
    Blend(state, style.Pressed, PressAmount);
    return state;
}

Insets Widget::PaddingInPixels(const PaintContext& context, const StyleState& style) const {
    // Replaces the style's padding as a whole, sides that are 0 included.
    const Insets& padding = Padding ? *Padding : style.Padding;
    return {padding.Left * context.Scale, padding.Top * context.Scale, padding.Right * context.Scale,
            padding.Bottom * context.Scale};
}

Rect Widget::InnerRect(const PaintContext& context, const StyleState& style) const {
    const Insets padding = PaddingInPixels(context, style);
    return {m_Rect.X + padding.Left, m_Rect.Y + padding.Top,
            std::max(0.0f, m_Rect.Width - padding.Left - padding.Right),
            std::max(0.0f, m_Rect.Height - padding.Top - padding.Bottom)};
}

void Widget::DrawFrame(PaintContext& context, const StyleState& style) const {
    if (style.Background.A > 0) context.Draw.FillRect(m_Rect, style.Background, style.Radius * context.Scale);
    DrawBorder(context, style);
}

void Widget::DrawBorder(PaintContext& context, const StyleState& style) const {
    if (style.Border.A <= 0 || style.BorderWidth <= 0) return;
    // Rounded to whole pixels but at least one, so a thin border does not vanish at a small scale.
    context.Draw.StrokeRect(m_Rect, style.Border, std::max(1.0f, std::round(style.BorderWidth * context.Scale)),
                            style.Radius * context.Scale);
}

void Widget::DrawChildren(PaintContext& context) {
    const bool clips = Scroll || Clip;
    if (clips) context.Draw.PushClip(m_Rect);
    for (const std::unique_ptr<Widget>& child : m_Children)
        if (child->Visible) child->Draw(context);
    if (clips) context.Draw.PopClip();
}

void Widget::Draw(PaintContext& context) {
    const StyleState style = ResolveStyle(context);
    // The children are drawn before the pop, so they fade along with their parent.
    context.Draw.PushOpacity(style.Opacity * Opacity);
    DrawFrame(context, style);
    DrawChildren(context);
    if (Scroll) DrawScrollBar(context, style);
    context.Draw.PopOpacity();
}

void Widget::DrawScrollBar(PaintContext& context, const StyleState& style) const {
    const float scale = context.Scale;
    const Insets padding = PaddingInPixels(context, style);
    const float view = m_Rect.Height - padding.Top - padding.Bottom;
    // The one pixel of slack keeps rounding from bringing up a bar with nothing to scroll.
    if (view <= 0 || m_ContentHeight <= view + 1) return;

    const float width = std::max(2.0f, 4 * scale);
    // The bar is to the view as the view is to the content. At scale 1, a view of 400 over a
    // content of 1600 gives a length of 100; scrolled by 600 of 1200, the bar starts 150 below the
    // top.
    const float length = std::max(24 * scale, view * view / m_ContentHeight);
    const float progress = m_ScrollOffset / std::max(1.0f, m_ContentHeight - view);
    const Rect bar{m_Rect.Right() - width - 2 * scale, m_Rect.Y + padding.Top + progress * (view - length), width,
                   length};
    context.Draw.FillRect(bar, {style.Accent.R, style.Accent.G, style.Accent.B, 0.6f}, width / 2);
}

// ---- Input ----

bool Widget::Step(PaintContext&, int) {
    return false;
}

void Widget::Activate(PaintContext& context) {
    if (!OnClick) return;
    context.Sound("MenuClick");
    // The callback may destroy this widget, and itself with it.
    const std::function<void()> click = OnClick;
    click();
}

void Widget::PointerDown(PaintContext&, float, float) {}

void Widget::PointerDrag(PaintContext&, float, float) {}

Widget* Widget::HitTest(float x, float y) {
    if (!Visible || ((Scroll || Clip) && !m_Rect.Contains(x, y))) return nullptr;
    // Backwards, since later children are drawn over earlier ones. A child may stick out of a
    // parent that does not clip, so the parent's own rectangle is tested only at the end.
    for (auto child = m_Children.rbegin(); child != m_Children.rend(); ++child)
        if (Widget* hit = (*child)->HitTest(x, y)) return hit;
    return IsFocusable() && m_Rect.Contains(x, y) ? this : nullptr;
}

Widget* Widget::FindScrollable(float x, float y) {
    if (!Visible || ((Scroll || Clip) && !m_Rect.Contains(x, y))) return nullptr;
    for (auto child = m_Children.rbegin(); child != m_Children.rend(); ++child)
        if (Widget* hit = (*child)->FindScrollable(x, y)) return hit;
    return Scroll ? this : nullptr;
}

void Widget::ScrollIntoView() {
    constexpr float kMargin = 8;
    for (Widget* view = m_Parent; view; view = view->m_Parent) {
        if (!view->Scroll) continue;
        // Both distances include the margin. A widget whose bottom is at 530 in a view that ends
        // at 500 gives below = 38. When it sticks out at both ends, the top is what gets shown.
        const float above = view->m_Rect.Y + kMargin - m_Rect.Y;
        const float below = m_Rect.Bottom() - (view->m_Rect.Bottom() - kMargin);
        if (above > 0) {
            view->m_ScrollOffset -= above;
        } else if (below > 0) {
            view->m_ScrollOffset += below;
        }
        // Only the lower end is held here; ArrangeStack cuts off what goes beyond the content.
        view->m_ScrollOffset = std::max(0.0f, view->m_ScrollOffset);
    }
}

} // namespace Engine::UI
