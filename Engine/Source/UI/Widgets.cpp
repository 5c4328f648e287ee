/*
 * Measures, draws and operates the widgets that show text, game values or pictures. ContentSize
 * works out the room a widget needs at a given inner width, while Draw pushes the widget's
 * opacity, paints and pops the opacity again. Text goes through a TextLayoutCache, so a layout
 * made while measuring can also serve the drawing. The rows share DrawRow, which paints the label
 * and returns the place for the value. The slider and the choice remember where Draw put their
 * value and test the pointer against that, so input follows the last drawn frame. Step, Activate
 * and the pointer methods change the game's values through the callbacks.
 */
#include "UI/Widgets.h"

#include <algorithm>
#include <cmath>

namespace Engine::UI {

namespace {

/// Line height of the style's font.
float LineHeight(PaintContext& context, const StyleState& style) {
    // Rounded up so that a line doesn't lose a fraction of a pixel: 15.2 + 4.1 + 0 gives 20.
    const FontMetrics metrics = context.Fonts.Metrics(style.Font, style.FontSize * context.Scale);
    return std::ceil(metrics.Ascent + metrics.Descent + metrics.LineGap);
}

// Rounding the offset keeps the shift to whole pixels: a height of 17 in 30 gives 6.5, so 7.
// Content taller than the rectangle gets a negative offset and sticks out at both ends.
float CentredTop(const Rect& rect, float height) {
    return rect.Y + std::round((rect.Height - height) / 2);
}

} // namespace

// ---- TextLayoutCache ----

const TextLayout& TextLayoutCache::Get(PaintContext& context, std::string_view text, const StyleState& style,
                                       float wrapWidth, TextAlign align, bool markup) {
    // Size and wrap width are brought to whole pixels before the comparison, so a change that
    // rounds to the same pixel keeps the layout.
    const int size = FontPixelSize(std::round(style.FontSize * context.Scale));
    wrapWidth = std::floor(wrapWidth);
    // Between what the lines take and what they were offered, they break at the same places.
    const bool breaksAlike = wrapWidth == m_WrapWidth ||
                             (wrapWidth >= m_Layout.Width && (m_WrapWidth == 0 || wrapWidth < m_WrapWidth)) ||
                             (m_Layout.Lines == 1 && (wrapWidth == 0 || wrapWidth >= m_Layout.Width));
    // A hit leaves m_WrapWidth at the width the layout was made for, which breaksAlike relies on.
    // A layout made for 400 whose lines take 250 serves widths from 250 to 400. At 500 a word
    // could move up a line, so it is made again unless there is only one line. A width of 0 means
    // no limit.
    if (m_Valid && breaksAlike && size == m_Size && style.Font == m_Font && align == m_Align && markup == m_Markup &&
        m_Generation == context.Fonts.GetGeneration() && m_TextRevision == context.TextRevision && m_Text == text) {
        return m_Layout;
    }
    // The keys are stored along with the layout they describe. Callers get a reference into this
    // cache, so the next miss on the same cache changes what they hold.
    m_Text = text;
    m_WrapWidth = wrapWidth;
    m_Size = size;
    m_Font = style.Font;
    m_Align = align;
    m_Markup = markup;
    m_TextRevision = context.TextRevision;
    TextStyle textStyle;
    textStyle.Font = style.Font;
    textStyle.Size = static_cast<float>(size);
    m_Layout = LayoutText(context.Fonts, text, textStyle, wrapWidth, align, markup ? &context.Hooks : nullptr);
    // Comes from the finished layout. Once the fonts report another generation, the next call lays
    // the text out again.
    m_Generation = m_Layout.Generation;
    m_Valid = true;
    return m_Layout;
}

// ---- Text ----

const TextLayout& TextWidget::Layout(PaintContext& context, const StyleState& style, float innerWidth) {
    // Less than a pixel would mean no wrapping at all.
    const float wrapWidth = Wrap ? std::max(1.0f, innerWidth) : 0;
    // The widget's own alignment wins over the style's. Draw makes the same choice when it places
    // the block, and the two must agree.
    return m_Layout.Get(context, context.Resolve(Text), style, wrapWidth, Alignment.value_or(style.Align), Markup);
}

// Uses the same cache as Draw: text that was offered 400 and took 250 can be drawn in a width of
// 250 without a second layout.
Widget::Size TextWidget::ContentSize(PaintContext& context, float innerWidth, float) {
    const TextLayout& layout = Layout(context, ResolveStyle(context), innerWidth);
    return {layout.Width, layout.Height};
}

void TextWidget::Draw(PaintContext& context) {
    const StyleState style = ResolveStyle(context);
    context.Draw.PushOpacity(style.Opacity * Opacity);
    DrawFrame(context, style);
    const Rect inner = InnerRect(context, style);
    const TextLayout& layout = Layout(context, style, inner.Width);
    float x = inner.X;
    const TextAlign align = Alignment.value_or(style.Align);
    // The layout is as wide as its lines need, so the block as a whole still has to be moved
    // within the inner rectangle. When centred, 100 in 301 moves by round(100.5) = 101.
    if (align == TextAlign::Centre) x += std::round((inner.Width - layout.Width) / 2);
    if (align == TextAlign::Right) x += inner.Width - layout.Width;
    context.Draw.AddText(layout, x, CentredTop(inner, layout.Height), style.Text);
    context.Draw.PopOpacity();
}

Widget::Size SeparatorWidget::ContentSize(PaintContext& context, float innerWidth, float) {
    // Without a caption only the line needs room: about twice its thickness, and at least one
    // pixel at small scales.
    if (Text.empty()) return {innerWidth, std::max(1.0f, 2 * context.Scale)};
    return {innerWidth, Layout(context, ResolveStyle(context), innerWidth).Height};
}

void SeparatorWidget::Draw(PaintContext& context) {
    const StyleState style = ResolveStyle(context);
    context.Draw.PushOpacity(style.Opacity * Opacity);
    const Rect inner = InnerRect(context, style);
    const float thickness = std::max(1.0f, std::round(context.Scale));
    float start = inner.X;
    if (!Text.empty()) {
        const TextLayout& layout = Layout(context, style, inner.Width);
        context.Draw.AddText(layout, inner.X, CentredTop(inner, layout.Height), style.Text);
        // The line begins 12 layout units after the caption, 18 pixels at a scale of 1.5.
        start += layout.Width + 12 * context.Scale;
    }
    // A caption that fills the row leaves nothing for the line, and the width would become
    // negative.
    if (start < inner.Right())
        context.Draw.FillRect({start, CentredTop(inner, thickness), inner.Right() - start, thickness}, style.Border);
    context.Draw.PopOpacity();
}

// ---- Rows ----

const TextLayout& RowWidget::LayoutLabel(PaintContext& context, const StyleState& style, float innerWidth) {
    // The gap is taken from the label's share, which keeps a wrapped label clear of the value: 400
    // * 0.5 - 8 = 192. The minimum is 1 because 0 would turn wrapping off.
    const float width = std::max(1.0f, innerWidth * LabelShare - context.Scale * style.Gap);
    return m_Label.Get(context, context.Resolve(Label), style, width, TextAlign::Left, true);
}

Widget::Size RowWidget::ContentSize(PaintContext& context, float innerWidth, float) {
    const StyleState style = ResolveStyle(context);
    // A wrapped label makes the row taller, and an empty one still leaves a full line for the
    // value. The value's own text isn't measured.
    return {innerWidth, std::max(LineHeight(context, style), LayoutLabel(context, style, innerWidth).Height)};
}

Rect RowWidget::DrawRow(PaintContext& context, const StyleState& style) {
    DrawFrame(context, style);
    const Rect inner = InnerRect(context, style);
    const TextLayout& label = LayoutLabel(context, style, inner.Width);
    context.Draw.AddText(label, inner.X, CentredTop(inner, label.Height), style.Text);
    // The value gets what the rounded share leaves, so both parts add up to the inner width: 301
    // at a share of 0.5 splits into 151 and 150.
    const float share = std::round(inner.Width * LabelShare);
    return {inner.X + share, inner.Y, inner.Width - share, inner.Height};
}

void RowWidget::InvalidateText() {
    m_Label.Invalidate();
    m_Value.Invalidate();
}

// ---- Checkbox ----

void CheckboxWidget::Draw(PaintContext& context) {
    const StyleState style = ResolveStyle(context);
    context.Draw.PushOpacity(style.Opacity * Opacity);
    const Rect value = DrawRow(context, style);
    // Without a getter the box shows as unchecked.
    const bool checked = Get && Get();
    // A little larger than the text but no higher than the row: text of 20 pixels gives a box of
    // 22 where it fits.
    const float size = std::round(std::min(style.FontSize * context.Scale * 1.1f, value.Height));
    const Rect box{value.Right() - size, CentredTop(value, size), size, size};
    const float radius = std::round(0.2f * size);
    context.Draw.FillRect(box, checked ? style.Accent : style.Track, radius);
    context.Draw.StrokeRect(box, style.Text.WithAlpha(0.35f), std::max(1.0f, std::round(0.06f * size)), radius);
    if (checked) {
        const auto line = [&](float x0, float y0, float x1, float y1) {
            context.Draw.AddLine(box.X + x0 * size, box.Y + y0 * size, box.X + x1 * size, box.Y + y1 * size,
                                 std::max(2.0f, 0.12f * size), Color{});
        };
        // The points are fractions of the box, so the tick scales with it. Both strokes meet at
        // (0.43, 0.70).
        line(0.25f, 0.52f, 0.43f, 0.70f);
        line(0.43f, 0.70f, 0.76f, 0.32f);
    }
    context.Draw.PopOpacity();
}

// From here on, a setter may destroy the widget that calls it: what comes after it uses copies.

bool CheckboxWidget::Step(PaintContext& context, int direction) {
    // The direction names the wanted state instead of toggling, so a repeated step the same way
    // changes nothing and stays silent.
    const bool wanted = direction > 0;
    if (Get && Set && Get() != wanted) {
        context.Sound("MenuClick");
        // If the setter destroys this widget, the member function object would go away during its
        // own call. The copy outlives it.
        const std::function<void(bool)> set = Set;
        set(wanted);
    }
    return true;
}

void CheckboxWidget::Activate(PaintContext& context) {
    // Copied before the setter runs, because OnClick may be gone by the time it is needed.
    const std::function<void()> click = OnClick;
    if (Get && Set) {
        context.Sound("MenuClick");
        const std::function<void(bool)> set = Set;
        set(!Get());
    }
    if (click) click();
}

// ---- Slider ----

void SliderWidget::Draw(PaintContext& context) {
    const StyleState style = ResolveStyle(context);
    context.Draw.PushOpacity(style.Opacity * Opacity);
    const Rect area = DrawRow(context, style);
    const float value = Get ? Get() : Min;
    const bool off = IsOff && IsOff();

    const float thickness = std::max(3.0f, std::round(context.Scale * style.FontSize * 0.22f));
    const float textRoom = std::round(area.Width * 0.3f);
    // Kept for the pointer methods. In an area 200 wide, with a gap of 8 at scale 1, the text gets
    // 60 and the track 132. The minimum of 8 leaves something to grab in a narrow row.
    m_Track = {area.X, CentredTop(area, thickness), std::max(8.0f, area.Width - textRoom - context.Scale * style.Gap),
               thickness};
    // An empty or reversed range gives 0 and avoids a division by zero. In a range from 10 to 30,
    // the value 15 gives 0.25.
    const float fraction = Min < Max ? std::clamp((value - Min) / (Max - Min), 0.0f, 1.0f) : 0;
    context.Draw.FillRect(m_Track, style.Track, thickness / 2);
    if (fraction > 0 && !off)
        context.Draw.FillRect({m_Track.X, m_Track.Y, fraction * m_Track.Width, thickness}, style.Accent, thickness / 2);
    // The knob stays at its value while the slider is off, but takes the track's colour, and the
    // filled part is left out.
    context.Draw.FillCircle(m_Track.X + fraction * m_Track.Width, m_Track.CentreY(), std::round(1.9f * thickness) / 2,
                            off ? style.Track : style.Text);

    // Being off wins over the number. Without a formatter, std::to_string writes six decimals.
    const std::string text = off      ? std::string(context.Resolve(OffLabel))
                             : Format ? Format(value)
                                      : std::to_string(value);
    const TextLayout& layout = m_Value.Get(context, text, style, 0, TextAlign::Left, true);
    context.Draw.AddText(layout, area.Right() - layout.Width, CentredTop(area, layout.Height), style.Text);
    context.Draw.PopOpacity();
}

bool SliderWidget::Step(PaintContext& context, int direction) {
    if (!Get || !Set) return true;
    const float current = Get();
    // std::clamp needs a lower bound that isn't above the upper one, hence the inner max. From
    // 0.995 a step of 0.01 ends at 1. Steps count from the current value and don't snap to the
    // increments as dragging does.
    const float value = std::clamp(current + static_cast<float>(direction) * Increment, Min, std::max(Min, Max));
    if (value != current) {
        context.Sound("MenuTick");
        const std::function<void(float)> set = Set;
        set(value);
    }
    return true;
}

void SliderWidget::Activate(PaintContext& context) {
    const std::function<void()> click = OnClick;
    // Activating a slider flips only its off switch, and only when both callbacks are there. The
    // number isn't touched.
    if (IsOff && SetOff) {
        context.Sound("MenuClick");
        const std::function<void(bool)> setOff = SetOff;
        setOff(!IsOff());
    }
    if (click) click();
}

void SliderWidget::PointerDown(PaintContext& context, float x, float y) {
    // A little room around the track, and more below it than above.
    const float around = m_Track.Height;
    // For a track 4 pixels high this reaches 8 pixels past either end and 12 beyond its upper and
    // lower edges.
    const Rect reach{m_Track.X - 2 * around, m_Track.Y - 3 * around, m_Track.Width + 4 * around, 7 * around};
    // Decides for the whole drag, since PointerDrag moves the value only if the press landed here.
    // It is stored before the setter can run and destroy the widget.
    m_Dragging = reach.Contains(x, y);
    if (m_Dragging) {
        SetFromPointer(x);
    } else if (x < m_Track.X) {
        // A press further left, on the label's side, acts like Activate. One to the right, on the
        // value's text, does nothing.
        Activate(context);
    }
}

void SliderWidget::PointerDrag(PaintContext&, float x, float) {
    if (m_Dragging) SetFromPointer(x);
}

void SliderWidget::SetFromPointer(float x) {
    if (!Set || m_Track.Width <= 0) return;
    float value = Min + (Max - Min) * std::clamp((x - m_Track.X) / m_Track.Width, 0.0f, 1.0f);
    // Snaps to steps counted from Min. From 0 to 1 with an increment of 0.6, the right end gives
    // round(1.67) = 2 steps, so 1.2, which the clamp below brings back to 1. With an increment of
    // 0 the value moves freely.
    if (Increment > 0) value = Min + std::round((value - Min) / Increment) * Increment;
    const std::function<void(float)> set = Set;
    set(std::clamp(value, Min, std::max(Min, Max)));
}

// ---- Choice ----

void ChoiceWidget::Draw(PaintContext& context) {
    const StyleState style = ResolveStyle(context);
    context.Draw.PushOpacity(style.Opacity * Opacity);
    m_ValueRect = DrawRow(context, style);
    const int count = static_cast<int>(Options.size());
    const int index = Get ? Get() : 0;
    // An index outside the options shows a dash, and nothing is read from the list.
    const bool isValid = index >= 0 && index < count;
    const std::string_view text = isValid ? context.Resolve(Options[static_cast<std::size_t>(index)]) : "-";

    const float arrow = std::round(style.FontSize * context.Scale * 0.3f);
    const float y = m_ValueRect.CentreY();
    const auto drawArrow = [&](float tip, float side) {
        context.Draw.FillTriangle(tip, y, tip + side, y - arrow, tip + side, y + arrow, style.Accent);
    };
    // Without wrapping, an arrow disappears at the end where no step is left.
    if (Wrap || index > 0) drawArrow(m_ValueRect.X + 0.4f * arrow, arrow);
    if (Wrap || index + 1 < count) drawArrow(m_ValueRect.Right() - 0.4f * arrow, -arrow);

    const TextLayout& layout = m_Value.Get(context, text, style, 0, TextAlign::Left, true);
    // Two arrow widths are kept free on either side, and the text is centred in the rest.
    const float room = std::max(0.0f, m_ValueRect.Width - 4 * arrow);
    context.Draw.AddText(layout, m_ValueRect.X + 2 * arrow + std::round((room - layout.Width) / 2),
                         CentredTop(m_ValueRect, layout.Height), style.Text);
    context.Draw.PopOpacity();
}

bool ChoiceWidget::Step(PaintContext& context, int direction) {
    const int count = static_cast<int>(Options.size());
    if (!Get || !Set || count == 0) return true;
    const int current = Get();
    // Clamping first keeps a wild index next to the list: from -1 a step right gives 0, and from
    // count a step left gives the last option.
    int index = std::clamp(current, -1, count) + direction;
    // In C++ the remainder of a negative number is negative, so count is added before the second
    // one. With 3 options, -1 becomes 2 and 3 becomes 0.
    if (Wrap) index = (index % count + count) % count;
    index = std::clamp(index, 0, count - 1);
    if (index != current) {
        context.Sound("MenuClick");
        const std::function<void(int)> set = Set;
        set(index);
    }
    return true;
}

void ChoiceWidget::Activate(PaintContext& context) {
    // Copied first, because Step may call a setter that destroys the widget.
    const std::function<void()> click = OnClick;
    Step(context, 1);
    if (click) click();
}

void ChoiceWidget::PointerDown(PaintContext& context, float x, float) {
    // The left half of the value steps back. Anywhere else, the label included, steps forward.
    // OnClick isn't called from here.
    const bool isBack = x >= m_ValueRect.X && x < m_ValueRect.CentreX();
    Step(context, isBack ? -1 : 1);
}

// ---- Image, progress, custom ----

Widget::Size ImageWidget::ContentSize(PaintContext&, float innerWidth, float) {
    // Without a usable aspect the image is square. At 16:9 a width of 1600 gives a height of 900.
    return {innerWidth, Aspect > 0 ? innerWidth / Aspect : innerWidth};
}

void ImageWidget::Draw(PaintContext& context) {
    const StyleState style = ResolveStyle(context);
    context.Draw.PushOpacity(style.Opacity * Opacity);
    const float radius = style.Radius * context.Scale;
    if (Texture != 0) {
        context.Draw.AddImage(GetRect(), Texture, Tint, radius);
    } else {
        // Without a texture, a style whose background is fully transparent gets a dark surface, so
        // the place of the image stays visible.
        context.Draw.FillRect(GetRect(), style.Background.A > 0 ? style.Background : Color{0.1f, 0.11f, 0.15f, 1},
                              radius);
    }
    DrawBorder(context, style);
    context.Draw.PopOpacity();
}

Widget::Size ProgressWidget::ContentSize(PaintContext& context, float innerWidth, float) {
    return {innerWidth, Label.empty() ? std::max(3.0f, 8 * context.Scale) : LineHeight(context, ResolveStyle(context))};
}

void ProgressWidget::Draw(PaintContext& context) {
    const StyleState style = ResolveStyle(context);
    context.Draw.PushOpacity(style.Opacity * Opacity);
    // The getter overwrites Value at each draw, so a value set by hand lasts only while there is
    // no getter.
    if (Get) Value = Get();
    const Rect& rect = GetRect();
    // A radius above half the height wouldn't fit a thin bar.
    const float radius = std::min(rect.Height / 2, style.Radius * context.Scale);
    context.Draw.FillRect(rect, style.Track, radius);
    const float filled = std::clamp(Value, 0.0f, 1.0f) * rect.Width;
    context.Draw.FillRect({rect.X, rect.Y, filled, rect.Height}, FillColor.value_or(style.Accent), radius);
    if (!Label.empty()) {
        const TextLayout& layout = m_Layout.Get(context, context.Resolve(Label), style, 0, TextAlign::Left, true);
        context.Draw.AddText(layout, rect.X + std::round((rect.Width - layout.Width) / 2),
                             CentredTop(rect, layout.Height), style.Text);
    }
    context.Draw.PopOpacity();
}

Widget::Size CustomWidget::ContentSize(PaintContext& context, float, float) {
    return {PreferredWidth * context.Scale, PreferredHeight * context.Scale};
}

void CustomWidget::Draw(PaintContext& context) {
    const StyleState style = ResolveStyle(context);
    context.Draw.PushOpacity(style.Opacity * Opacity);
    DrawFrame(context, style);
    // The painter runs before the children, so they appear on top of what it draws.
    if (Painter) Painter(context, InnerRect(context, style));
    DrawChildren(context);
    context.Draw.PopOpacity();
}

} // namespace Engine::UI
