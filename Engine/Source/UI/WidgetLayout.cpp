/*
 * Lays out the widget tree in two passes. Measure goes down with the room on offer and leaves in
 * each visible widget the size it wants; Arrange then goes down with the final rectangles and
 * reads those sizes, so it needs a Measure of the same tree first. Each way of placing children
 * has a method for either pass, and wrapped rows and grid rows are split by helpers that both
 * passes share, so that they break alike. Hidden children take no room and get no place.
 */
#include "UI/Widget.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

// How widgets measure and arrange themselves. "Outer" sizes include the margins.

namespace Engine::UI {

namespace {

// Stands for endless room. Taking a margin or padding off it changes nothing, since floats of this
// size lie much further apart than any such length, so the `< kUnbounded` tests still hold further
// down the tree.
constexpr float kUnbounded = FLT_MAX;

// A widget's margins in pixels, left unrounded; rounding waits until Arrange sets the rectangle.
struct Margins {
    float Left, Top, Right, Bottom;

    Margins(const PaintContext& context, const Widget& widget)
        : Left(widget.Margin.Left * context.Scale),
          Top(widget.Margin.Top * context.Scale),
          Right(widget.Margin.Right * context.Scale),
          Bottom(widget.Margin.Bottom * context.Scale) {}
    float Horizontal() const { return Left + Right; }
    float Vertical() const { return Top + Bottom; }
};

/// A length that is fixed, a share of the room, or neither; a share of endless room is neither.
float FixedLength(float length, float percent, float available, float scale) {
    // A length wins over a percentage, and 0 is a real length: only negative values count as
    // unset. The percentage is not scaled, because the room is in pixels already.
    if (length >= 0) return length * scale;
    if (percent >= 0 && available < kUnbounded) return available * percent / 100;
    return Widget::kUnset;
}

float LargestLength(float length, float percent, float available, float scale) {
    float largest = length >= 0 ? length * scale : kUnbounded;
    // The tighter of the two limits holds: 400 units at scale 1.5 are 600 pixels, but 50 percent
    // of a room of 1000 brings that down to 500.
    if (percent >= 0 && available < kUnbounded) largest = std::min(largest, available * percent / 100);
    return largest;
}

float AlignWithin(Align align, float room) {
    // Rounded so that a centred widget starts on a whole pixel: a room of 15 gives 8. Start and
    // Stretch both give 0.
    if (align == Align::Centre) return std::round(room / 2);
    return align == Align::End ? room : 0;
}

/// Between so many widgets. Gaps are added at the end, since a sum that went astray would round up to another pixel.
float Gaps(float gap, std::size_t count) {
    // Without the test, a count of 0 would wrap around to a huge number. Three widgets with a gap
    // of 8 give 16.
    return count > 1 ? gap * static_cast<float>(count - 1) : 0;
}

/// Calls the function for each row of visible children that fit next to each other, with the row's height.
template <typename Function>
void ForEachWrappedRow(const PaintContext& context, const std::vector<std::unique_ptr<Widget>>& children, float width,
                       float gap, Function&& function) {
    std::vector<Widget*> row;
    float rowWidth = 0, rowHeight = 0;
    for (const std::unique_ptr<Widget>& child : children) {
        if (!child->Visible) continue;
        const Margins margins(context, *child);
        const float outer = child->GetMeasuredWidth() + margins.Horizontal();
        // The gap in front of the new child counts too, hence the size plus one. With a width of
        // 200, a gap of 10 and children of 60, the third still fits (120 + 20 + 60 = 200) and the
        // fourth starts a new row. The half pixel forgives rounding, and a child wider than the
        // room gets a row of its own.
        if (!row.empty() && rowWidth + Gaps(gap, row.size() + 1) + outer > width + 0.5f) {
            function(row, rowWidth + Gaps(gap, row.size()), rowHeight);
            // The vector is used again for the next row, so the function must not hold on to it.
            row.clear();
            rowWidth = rowHeight = 0;
        }
        row.push_back(child.get());
        rowWidth += outer;
        rowHeight = std::max(rowHeight, child->GetMeasuredHeight() + margins.Vertical());
    }
    // The last row has no child after it to close it. With no visible children the function is not
    // called at all.
    if (!row.empty()) function(row, rowWidth + Gaps(gap, row.size()), rowHeight);
}

/// The same for the rows of a grid.
template <typename Function>
void ForEachGridRow(const PaintContext& context, const std::vector<std::unique_ptr<Widget>>& children, int columns,
                    Function&& function) {
    std::vector<Widget*> row;
    float rowHeight = 0;
    for (const std::unique_ptr<Widget>& child : children) {
        if (!child->Visible) continue;
        row.push_back(child.get());
        rowHeight = std::max(rowHeight, child->GetMeasuredHeight() + Margins(context, *child).Vertical());
        // Only visible children count towards a full row, so a hidden one leaves no empty cell.
        if (static_cast<int>(row.size()) < columns) continue;
        function(row, rowHeight);
        row.clear();
        rowHeight = 0;
    }
    // A last row with fewer children than columns still counts with its full height.
    if (!row.empty()) function(row, rowHeight);
}

} // namespace

// ---- Measure ----

float Widget::Measure(PaintContext& context, float availableWidth, float availableHeight) {
    const StyleState style = ResolveStyle(context);
    const float scale = context.Scale;
    const Insets padding = PaddingInPixels(context, style);
    const float paddingX = padding.Left + padding.Right, paddingY = padding.Top + padding.Bottom;

    const float smallestWidth = scale * MinWidth;
    // The style can ask for a least height as well, and the larger of the two holds; for the width
    // there is only the widget's own.
    const float smallestHeight = scale * std::max(style.MinHeight, MinHeight);
    const float largestWidth = LargestLength(MaxWidth, MaxWidthPercent, availableWidth, scale);
    const float largestHeight = LargestLength(MaxHeight, MaxHeightPercent, availableHeight, scale);
    float width = FixedLength(Width, WidthPercent, availableWidth, scale);
    float height = FixedLength(Height, HeightPercent, availableHeight, scale);
    // The smallest size wins over the largest: a width of 500 with a maximum of 300 and a minimum
    // of 350 becomes 350. It is settled before the content is measured, so that the children are
    // offered the final width.
    if (width >= 0) width = std::min(width, std::max(largestWidth, smallestWidth));
    if (height >= 0) height = std::min(height, std::max(largestHeight, scale * MinHeight));

    // What the children are offered: the fixed width, or else the smaller of limit and offer, less
    // the padding. With 500 offered, a maximum of 300 and 10 of padding on either side, that is
    // 280.
    const float innerWidth = std::max(0.0f, (width >= 0 ? width : std::min(largestWidth, availableWidth)) - paddingX);
    const float innerHeight =
        std::max(0.0f, (height >= 0 ? height : std::min(largestHeight, availableHeight)) - paddingY);
    // A gap of 0 counts as set and overrides the style's.
    const float gap = scale * (Gap >= 0 ? Gap : style.Gap);
    Size content;
    switch (Kind) {
    case WidgetKind::Panel:
        content = MeasurePanel(context, innerWidth, innerHeight);
        break;
    case WidgetKind::Stack:
        content = MeasureStack(context, innerWidth, innerHeight, gap);
        break;
    case WidgetKind::Grid:
        content = MeasureGrid(context, innerWidth, gap);
        break;
    // The other kinds have their content measured by an override of ContentSize.
    default:
        content = ContentSize(context, innerWidth, innerHeight);
        break;
    }

    // Only a side without a length of its own follows the content; a fixed side stays even when
    // the content is larger.
    if (width < 0) width = paddingX + content.Width;
    if (height < 0) height = paddingY + content.Height;
    // Rounded up, since a fraction of a pixel less than the content asked for could make a wrapped
    // stack break its rows differently when it is arranged.
    m_MeasuredWidth = std::ceil(std::max(smallestWidth, std::min(width, largestWidth)));
    m_MeasuredHeight = std::ceil(std::max(smallestHeight, std::min(height, largestHeight)));
    return m_MeasuredHeight;
}

// With no content the widget comes down to its padding and its smallest size, unless it has a
// length of its own.
Widget::Size Widget::ContentSize(PaintContext&, float, float) {
    return {};
}

Widget::Size Widget::MeasurePanel(PaintContext& context, float width, float height) {
    Size size;
    for (const std::unique_ptr<Widget>& child : m_Children) {
        if (!child->Visible) continue;
        const Margins margins(context, *child);
        child->Measure(context, width - margins.Horizontal(), height - margins.Vertical());
        // A child that fills the panel does not help to size it. It is measured all the same,
        // because arranging its own children needs their sizes.
        if (child->Fill) continue;
        // The children lie over one another, so the largest counts and not the sum. Anchors and
        // offsets play no part.
        size.Width = std::max(size.Width, child->m_MeasuredWidth + margins.Horizontal());
        size.Height = std::max(size.Height, child->m_MeasuredHeight + margins.Vertical());
    }
    return size;
}

Widget::Size Widget::MeasureStack(PaintContext& context, float width, float height, float gap) {
    if (Horizontal)
        return WrapChildren ? MeasureWrapped(context, width, height, gap) : MeasureRow(context, width, height, gap);
    Size size;
    std::size_t visible = 0;
    for (const std::unique_ptr<Widget>& child : m_Children) {
        if (!child->Visible) continue;
        ++visible;
        const Margins margins(context, *child);
        // A scrolling stack offers endless height, so its children show their full length and a
        // height in percent counts as unset. Otherwise each child is offered the whole height, not
        // what the others left; ArrangeStack deals with a stack that is too full.
        child->Measure(context, width - margins.Horizontal(), Scroll ? kUnbounded : height - margins.Vertical());
        size.Width = std::max(size.Width, child->m_MeasuredWidth + margins.Horizontal());
        size.Height += child->m_MeasuredHeight + margins.Vertical();
    }
    size.Height += Gaps(gap, visible);
    return size;
}

Widget::Size Widget::MeasureRow(PaintContext& context, float width, float height, float gap) {
    Size size;
    float totalGrow = 0;
    std::size_t visible = 0;
    // Adds to the running width, which the offer to the next child and the remaining room are
    // worked out from, so the order of the calls matters.
    const auto measure = [&](Widget& child, float offered) {
        const Margins margins(context, child);
        child.Measure(context, std::max(0.0f, offered - margins.Horizontal()), height - margins.Vertical());
        size.Width += child.m_MeasuredWidth + margins.Horizontal();
        size.Height = std::max(size.Height, child.m_MeasuredHeight + margins.Vertical());
    };
    // Those that grow share what the others leave.
    for (const std::unique_ptr<Widget>& child : m_Children) {
        if (!child->Visible) continue;
        ++visible;
        if (child->Grow > 0) {
            totalGrow += child->Grow;
        } else {
            measure(*child, width - size.Width);
        }
    }
    // The gaps come off before the room is shared, or the growing children would push the row past
    // its width by that much.
    const float remaining = std::max(0.0f, width - size.Width - Gaps(gap, visible));
    // By share of Grow: a width of 600 with 200 taken and two gaps of 10 leaves 380, so a Grow of
    // 1 is offered 95 and a Grow of 3 gets 285. Measuring with that width gives the right height
    // where the height depends on it. A child that wants less keeps its smaller size, and
    // ArrangeStack hands out the rest.
    for (const std::unique_ptr<Widget>& child : m_Children)
        if (child->Visible && child->Grow > 0) measure(*child, child->Grow * remaining / totalGrow);
    size.Width += Gaps(gap, visible);
    return size;
}

Widget::Size Widget::MeasureWrapped(PaintContext& context, float width, float height, float gap) {
    // All children are measured before the rows are formed, since ForEachWrappedRow reads the
    // measured sizes.
    for (const std::unique_ptr<Widget>& child : m_Children) {
        if (!child->Visible) continue;
        const Margins margins(context, *child);
        child->Measure(context, width - margins.Horizontal(), height - margins.Vertical());
    }
    Size size;
    std::size_t rows = 0;
    const auto add = [&](const std::vector<Widget*>&, float rowWidth, float rowHeight) {
        // As wide as the widest row and as high as all rows together, with the gaps between them
        // added below.
        size.Width = std::max(size.Width, rowWidth);
        size.Height += rowHeight;
        ++rows;
    };
    ForEachWrappedRow(context, m_Children, width, gap, add);
    size.Height += Gaps(gap, rows);
    return size;
}

Widget::Size Widget::MeasureGrid(PaintContext& context, float width, float gap) {
    // Fewer than one column would divide by zero or turn the width negative.
    const int columns = std::max(1, Columns);
    // An inner width of 320 with three columns and a gap of 10 gives columns of 100.
    const float columnWidth =
        std::max(0.0f, (width - static_cast<float>(columns - 1) * gap) / static_cast<float>(columns));
    // The row takes its height from its tallest child, so none is offered a limit, and a height in
    // percent counts as unset.
    for (const std::unique_ptr<Widget>& child : m_Children)
        if (child->Visible) child->Measure(context, columnWidth - Margins(context, *child).Horizontal(), kUnbounded);
    // A grid takes the whole width offered, even when its children do not fill the columns.
    Size size{width, 0};
    std::size_t rows = 0;
    ForEachGridRow(context, m_Children, columns, [&](const std::vector<Widget*>&, float rowHeight) {
        size.Height += rowHeight;
        ++rows;
    });
    size.Height += Gaps(gap, rows);
    return size;
}

// ---- Arrange ----

void Widget::Arrange(PaintContext& context, const Rect& rect) {
    // Clears only this widget's mark; each child clears its own when it is arranged, and hidden
    // ones keep theirs.
    m_IsRebuilt = false;
    // In whole pixels. The children are placed from this rounded rectangle, so they start from the
    // edges that are drawn.
    m_Rect = {std::round(rect.X), std::round(rect.Y), std::round(rect.Width), std::round(rect.Height)};
    if (m_Children.empty()) {
        // Without children there is nothing to scroll, and an old offset must not linger until new
        // ones arrive.
        m_ContentHeight = m_ScrollOffset = 0;
        return;
    }
    const StyleState style = ResolveStyle(context);
    const Rect inner = InnerRect(context, style);
    const float gap = context.Scale * (Gap >= 0 ? Gap : style.Gap);
    if (Kind == WidgetKind::Panel) ArrangePanel(context, inner);
    if (Kind == WidgetKind::Grid) ArrangeGrid(context, inner, gap);
    if (Kind == WidgetKind::Stack) {
        if (Horizontal && WrapChildren) {
            ArrangeWrapped(context, inner, gap);
        } else {
            ArrangeStack(context, inner, gap);
        }
    }
}

void Widget::ArrangePanel(PaintContext& context, const Rect& inner) {
    for (const std::unique_ptr<Widget>& owned : m_Children) {
        Widget& child = *owned;
        if (!child.Visible) continue;
        const Margins margins(context, child);
        const float roomX = std::max(0.0f, inner.Width - margins.Horizontal());
        const float roomY = std::max(0.0f, inner.Height - margins.Vertical());
        if (child.Fill) {
            child.Arrange(context, {inner.X + margins.Left, inner.Y + margins.Top, roomX, roomY});
            continue;
        }
        // Cut down to the room, so a child larger than the panel does not stick out by its size
        // alone.
        const float width = std::min(child.m_MeasuredWidth, roomX), height = std::min(child.m_MeasuredHeight, roomY);
        // The pivot also weighs the margins: at 0 only the left one counts, at 1 only the right.
        // In a panel 1000 wide at 0, a child of 200 with anchor and pivot 1 and a right margin of
        // 20 lands at 780 and ends 20 before the edge.
        const float x = inner.X + inner.Width * child.Anchor.X - width * child.Pivot.X +
                        context.Scale * child.Offset.X + (1 - child.Pivot.X) * margins.Left -
                        child.Pivot.X * margins.Right;
        const float y = inner.Y + inner.Height * child.Anchor.Y - height * child.Pivot.Y +
                        context.Scale * child.Offset.Y + (1 - child.Pivot.Y) * margins.Top -
                        child.Pivot.Y * margins.Bottom;
        // With large texts there may be no room where it is anchored.
        const float lowest = inner.Bottom() - margins.Bottom - height;
        // Only the vertical place is held inside. In a panel 400 high, a child of 300 that should
        // start at 150 is moved up to 100. The top limit is applied last, so it wins when the
        // margins leave no room.
        child.Arrange(context, {x, std::max(inner.Y + margins.Top, std::min(y, lowest)), width, height});
    }
}

void Widget::ArrangeStack(PaintContext& context, const Rect& inner, float gap) {
    // "Main" runs along the stack, "cross" across it.
    const float room = Horizontal ? inner.Width : inner.Height;
    const auto mainSize = [&](const Widget& child) {
        return Horizontal ? child.m_MeasuredWidth : child.m_MeasuredHeight;
    };
    float used = 0, totalGrow = 0, shrinkBase = 0, allSizes = 0;
    std::size_t visible = 0;
    for (const std::unique_ptr<Widget>& child : m_Children) {
        if (!child->Visible) continue;
        const Margins margins(context, *child);
        ++visible;
        used += mainSize(*child) + (Horizontal ? margins.Horizontal() : margins.Vertical());
        totalGrow += child->Grow;
        allSizes += mainSize(*child);
        if (child->Shrink) shrinkBase += mainSize(*child);
    }
    used += Gaps(gap, visible);
    float free = room - used;
    // A row that is too full shrinks all its children when none with a size is marked for it. A
    // column has no such fallback and runs over.
    const bool allShrink = Horizontal && free < 0 && shrinkBase <= 0;
    if (allShrink) shrinkBase = allSizes;

    float position = Horizontal ? inner.X : inner.Y;
    if (Scroll) {
        m_ContentHeight = used;
        // This is where offsets set from outside are brought back within the content: 900 of
        // content in a room of 400 allows at most 500.
        m_ScrollOffset = std::clamp(m_ScrollOffset, 0.0f, std::max(0.0f, used - room));
        position -= m_ScrollOffset;
        // What scrolls keeps its measured lengths: nothing grows, and with `free` held at 0 or
        // more nothing shrinks either.
        totalGrow = 0;
        free = std::max(0.0f, free);
    }
    // With a growing child no room is left over, so Justify has nothing to move.
    if (free > 0 && totalGrow <= 0) position += AlignWithin(Justify, free);

    for (const std::unique_ptr<Widget>& owned : m_Children) {
        Widget& child = *owned;
        if (!child.Visible) continue;
        const Margins margins(context, child);
        float length = mainSize(child);
        // A free room of 90 with a Grow of 1 and 2 adds 30 and 60 to the measured lengths.
        if (free > 0 && totalGrow > 0) length += free * child.Grow / totalGrow;
        // Each gives way in proportion to its length: with 60 too much, children of 200 and 100
        // become 160 and 80. The result stops at zero when those that shrink cannot make up for
        // the whole excess.
        if (free < 0 && shrinkBase > 0 && (child.Shrink || allShrink))
            length = std::max(0.0f, length + length * free / shrinkBase);

        const UI::Align align = child.AlignSelf.value_or(Align);
        const float breadthRoom = Horizontal ? inner.Height - margins.Vertical() : inner.Width - margins.Horizontal();
        // A child with its own length or percentage across the stack keeps its measured size even
        // when the alignment is Stretch.
        const bool hasOwnBreadth =
            Horizontal ? child.Height >= 0 || child.HeightPercent >= 0 : child.Width >= 0 || child.WidthPercent >= 0;
        const float measured = Horizontal ? child.m_MeasuredHeight : child.m_MeasuredWidth;
        const float breadth = std::max(
            0.0f, align == UI::Align::Stretch && !hasOwnBreadth ? breadthRoom : std::min(breadthRoom, measured));
        const float shift = AlignWithin(align, breadthRoom - breadth);
        if (Horizontal) {
            child.Arrange(context, {position + margins.Left, inner.Y + margins.Top + shift, length, breadth});
            // Goes on with the unrounded length; each child rounds only its own rectangle, so the
            // errors do not add up along the stack.
            position += margins.Horizontal() + length + gap;
        } else {
            child.Arrange(context, {inner.X + margins.Left + shift, position + margins.Top, breadth, length});
            position += margins.Vertical() + length + gap;
        }
    }
}

void Widget::ArrangeWrapped(PaintContext& context, const Rect& inner, float gap) {
    // A wrapped stack does not scroll, so an offset set from outside is dropped here.
    m_ScrollOffset = 0;
    float y = inner.Y;
    ForEachWrappedRow(context, m_Children, inner.Width, gap, [&](const std::vector<Widget*>& row, float, float height) {
        float x = inner.X;
        for (Widget* child : row) {
            const Margins margins(context, *child);
            // Aligns within the row and not the whole stack: a child 24 high in a row of 40 is
            // moved down by 8 when centred. Stretch acts like Start here, as the child keeps its
            // measured height.
            const float shift = AlignWithin(Align, height - child->m_MeasuredHeight - margins.Vertical());
            child->Arrange(context, {x + margins.Left, y + margins.Top + shift,
                                     std::min(child->m_MeasuredWidth, inner.Width), child->m_MeasuredHeight});
            x += child->m_MeasuredWidth + margins.Horizontal() + gap;
        }
        y += height + gap;
    });
}

void Widget::ArrangeGrid(PaintContext& context, const Rect& inner, float gap) {
    // The columns must come out as in MeasureGrid, or the children would get another width than
    // the one they were measured for.
    const int columns = std::max(1, Columns);
    const float columnWidth =
        std::max(0.0f, (inner.Width - static_cast<float>(columns - 1) * gap) / static_cast<float>(columns));
    float y = inner.Y;
    ForEachGridRow(context, m_Children, columns, [&](const std::vector<Widget*>& row, float height) {
        float x = inner.X;
        for (Widget* child : row) {
            const Margins margins(context, *child);
            // A child fills its cell whatever size it measured, less its margins, so the children
            // of a row are equally high apart from those.
            child->Arrange(context,
                           {x + margins.Left, y + margins.Top, std::max(0.0f, columnWidth - margins.Horizontal()),
                            std::max(0.0f, height - margins.Vertical())});
            // Moves on by the column and not by the child, which keeps the columns of all rows in
            // line.
            x += columnWidth + gap;
        }
        y += height + gap;
    });
}

} // namespace Engine::UI
