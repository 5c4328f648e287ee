/*
 * Turns shapes, pictures and laid out text into vertices, indices and draw commands for one frame.
 * Begin resets everything; then nearly every shape ends in AddShape, which culls it against the
 * clip, has SetTexture open or continue a command, and appends a quad. Triangles and glyphs take
 * the same steps without AddShape. Commands cover consecutive ranges of Indices, so SetTexture has
 * to run before indices are added. The tops of the clip and opacity stacks apply to whatever is
 * added next, and their lowest entries are never popped.
 */
#include "UI/DrawList.h"

#include "UI/TextLayout.h"

#include <algorithm>
#include <cmath>

namespace Engine::UI {

std::uint32_t PackColor(const Color& color) {
    const auto channel = [](float value) {
        // Adding a half before the cast rounds to the nearest step: 0.5 becomes 128. A packed
        // colour survives UnpackColor and PackColor unchanged.
        return static_cast<std::uint32_t>(std::clamp(value, 0.0f, 1.0f) * 255 + 0.5f);
    };
    return channel(color.R) | channel(color.G) << 8 | channel(color.B) << 16 | channel(color.A) << 24;
}

Color UnpackColor(std::uint32_t packed) {
    const auto channel = [packed](int shift) { return static_cast<float>(packed >> shift & 0xFF) / 255; };
    return {channel(0), channel(8), channel(16), channel(24)};
}

void DrawList::Begin(float width, float height, std::uint64_t whiteTexture, float whiteU, float whiteV) {
    Vertices.clear();
    Indices.clear();
    Commands.clear();
    m_Width = width;
    m_Height = height;
    m_WhiteTexture = whiteTexture;
    m_WhiteU = whiteU;
    m_WhiteV = whiteV;
    // Also drops whatever the last frame pushed and didn't pop.
    m_Clips.assign(1, {0, 0, width, height});
    m_Opacities.assign(1, 1.0f);
    m_ClipChanged = true;
}

// ---- Clip and opacity ----

void DrawList::PushClip(const Rect& rect) {
    const Rect& top = m_Clips.back();
    const float left = std::max(rect.X, top.X);
    const float upper = std::max(rect.Y, top.Y);
    // Within a view of 800 by 600, a rectangle of 200 by 200 at (700, 500) is cut to 100 by 100.
    // Rectangles that don't meet give a size of 0, and IsOutsideClip then rejects every shape.
    m_Clips.push_back({left, upper, std::max(0.0f, std::min(rect.Right(), top.Right()) - left),
                       std::max(0.0f, std::min(rect.Bottom(), top.Bottom()) - upper)});
    m_ClipChanged = true;
}

void DrawList::PushCanvas(const Rect& rect) {
    m_Clips.push_back(rect);
    m_ClipChanged = true;
}

void DrawList::PopClip() {
    if (m_Clips.size() < 2) return;
    m_Clips.pop_back();
    m_ClipChanged = true;
}

void DrawList::PushOpacity(float opacity) {
    // Stored as the product with the entry below, so two pushes of 0.5 give 0.25 and a pop brings
    // back the exact earlier value.
    m_Opacities.push_back(std::clamp(opacity, 0.0f, 1.0f) * m_Opacities.back());
}

void DrawList::PopOpacity() {
    if (m_Opacities.size() >= 2) m_Opacities.pop_back();
}

bool DrawList::IsOutsideClip(float left, float top, float right, float bottom) const {
    const Rect& clip = m_Clips.back();
    // What isn't a number is outside as well.
    return !(clip.Width > 0 && clip.Height > 0 && clip.X < right && clip.Y < bottom && left < clip.Right() &&
             top < clip.Bottom());
}

/// Makes the last command one with this texture and the current clip.
void DrawList::SetTexture(std::uint64_t texture) {
    if (Commands.empty()) {
        Commands.emplace_back();
    } else {
        // Neighbouring shapes of one texture share a command. Any push or pop of a clip ends that,
        // even if the rectangle is the same again afterwards.
        if (!m_ClipChanged && Commands.back().Texture == texture) return;
        if (Commands.back().IndexCount != 0) Commands.emplace_back();
    }
    const Rect& clip = m_Clips.back();
    DrawCommand& command = Commands.back();
    command.Texture = texture;
    command.FirstIndex = static_cast<std::uint32_t>(Indices.size());
    command.IndexCount = 0;
    // Rounded outwards to whole pixels: a clip from 10.4 to 20.2 becomes 10 to 21, so pixels that
    // it covers in part are kept.
    command.Left = static_cast<std::int32_t>(std::floor(clip.X));
    command.Top = static_cast<std::int32_t>(std::floor(clip.Y));
    command.Right = static_cast<std::int32_t>(std::ceil(clip.Right()));
    command.Bottom = static_cast<std::int32_t>(std::ceil(clip.Bottom()));
    m_ClipChanged = false;
}

void DrawList::AddQuad(const std::array<DrawVertex, 4>& corners) {
    const auto first = static_cast<std::uint32_t>(Vertices.size());
    Vertices.insert(Vertices.end(), corners.begin(), corners.end());
    // The corners go round the quad, and its diagonal runs from the first to the third. Indices
    // count from the start of Vertices, not of the command: with 8 vertices before it, a quad gets
    // 8, 9, 10, 8, 10, 11.
    const std::array<std::uint32_t, 6> indices{first, first + 1, first + 2, first, first + 2, first + 3};
    Indices.insert(Indices.end(), indices.begin(), indices.end());
    Commands.back().IndexCount += 6;
}

// ---- Shapes ----

void DrawList::AddShape(float centreX, float centreY, float cosine, float sine, float halfWidth, float halfHeight,
                        float cornerRadius, float borderWidth, const Color& color, std::uint64_t texture, bool solid,
                        float u0, float v0, float u1, float v1) {
    const float alpha = GetOpacity() * color.A;
    // Written as a negation so that values that aren't numbers are turned away too.
    if (!(alpha > 0 && halfWidth > 0 && halfHeight > 0)) return;
    // The shader smooths the edge over a pixel, which needs room.
    const float padding = solid ? 1.0f : 0.0f;
    const float width = halfWidth + padding, height = halfHeight + padding;
    // Half the size of the upright box around the turned quad. A quad of half size 50 by 10,
    // turned by 90 degrees, reaches 10 across and 50 down.
    const float reachX = std::abs(cosine) * width + std::abs(sine) * height;
    const float reachY = std::abs(sine) * width + std::abs(cosine) * height;
    if (IsOutsideClip(centreX - reachX, centreY - reachY, centreX + reachX, centreY + reachY)) return;

    SetTexture(solid ? m_WhiteTexture : texture);
    const std::uint32_t packed = PackColor({color.R, color.G, color.B, alpha});
    std::array<DrawVertex, 4> corners;
    constexpr float kSides[4][2] = {{-1, -1}, {1, -1}, {1, 1}, {-1, 1}};
    for (std::size_t i = 0; i < 4; ++i) {
        const auto [sideX, sideY] = kSides[i];
        const float x = sideX * width, y = sideY * height;
        // The position is turned, but the offsets x and y are passed on unturned, as the shader
        // measures along the shape's own axes. The half sizes go without the padding, since they
        // tell where the real edge is.
        corners[i] = {centreX + x * cosine - y * sine,
                      centreY + x * sine + y * cosine,
                      solid ? m_WhiteU : (sideX < 0 ? u0 : u1),
                      solid ? m_WhiteV : (sideY < 0 ? v0 : v1),
                      packed,
                      x,
                      y,
                      halfWidth,
                      halfHeight,
                      cornerRadius,
                      borderWidth};
    }
    AddQuad(corners);
}

void DrawList::FillRect(const Rect& rect, const Color& color, float cornerRadius) {
    AddShape(rect.CentreX(), rect.CentreY(), 1, 0, rect.Width / 2, rect.Height / 2, cornerRadius, 0, color);
}

void DrawList::StrokeRect(const Rect& rect, const Color& color, float borderWidth, float cornerRadius) {
    // AddShape would take a width of 0 as an order to fill the rectangle.
    if (borderWidth <= 0) return;
    AddShape(rect.CentreX(), rect.CentreY(), 1, 0, rect.Width / 2, rect.Height / 2, cornerRadius, borderWidth, color);
}

void DrawList::FillCircle(float x, float y, float radius, const Color& color) {
    AddShape(x, y, 1, 0, radius, radius, radius, 0, color);
}

void DrawList::StrokeCircle(float x, float y, float radius, float width, const Color& color) {
    if (width <= 0) return;
    // The border lies inside the shape, so the outer edge moves out by half of it: radius 20 and
    // width 4 give a ring from 18 to 22.
    const float outer = radius + width / 2;
    AddShape(x, y, 1, 0, outer, outer, outer, width, color);
}

void DrawList::AddLine(float x0, float y0, float x1, float y1, float thickness, const Color& color) {
    const float half = thickness / 2;
    const float length = std::hypot(x1 - x0, y1 - y0);
    // Too short to divide by, and without a direction.
    if (length < 0.0001f) return AddShape(x0, y0, 1, 0, half, half, half, 0, color);
    // The direction divided by its length is the cosine and sine. From (0, 0) to (30, 40) with
    // thickness 6, the length is 50, the centre (15, 20), the turn (0.6, 0.8) and the half size 28
    // by 3; the extra 3 at each end makes room for the rounding.
    AddShape((x0 + x1) / 2, (y0 + y1) / 2, (x1 - x0) / length, (y1 - y0) / length, length / 2 + half, half, half, 0,
             color);
}

void DrawList::AddArc(float x, float y, float radius, float startAngle, float endAngle, float thickness,
                      const Color& color, int segments) {
    const float sweep = endAngle - startAngle;
    // Clamping lets a NaN through, and casting that to int is undefined.
    if (!std::isfinite(sweep * radius)) return;
    // One for every six pixels.
    if (segments <= 0) segments = static_cast<int>(std::clamp(std::abs(sweep) * radius / 6, 2.0f, 64.0f));
    float lastX = x + radius * std::cos(startAngle), lastY = y + radius * std::sin(startAngle);
    for (int i = 1; i <= segments; ++i) {
        // Each angle is computed from the start, so rounding errors don't add up along the arc. A
        // quarter circle of radius 60 is 94 pixels long and gets 15 pieces, whose round ends close
        // the joints.
        const float angle = startAngle + static_cast<float>(i) * sweep / static_cast<float>(segments);
        const float nextX = x + radius * std::cos(angle), nextY = y + radius * std::sin(angle);
        AddLine(lastX, lastY, nextX, nextY, thickness, color);
        lastX = nextX;
        lastY = nextY;
    }
}

void DrawList::FillTriangle(float x0, float y0, float x1, float y1, float x2, float y2, const Color& color) {
    const float alpha = GetOpacity() * color.A;
    if (!(alpha > 0) ||
        IsOutsideClip(std::min({x0, x1, x2}), std::min({y0, y1, y2}), std::max({x0, x1, x2}), std::max({y0, y1, y2}))) {
        return;
    }
    SetTexture(m_WhiteTexture);
    const std::uint32_t packed = PackColor({color.R, color.G, color.B, alpha});
    const auto first = static_cast<std::uint32_t>(Vertices.size());
    // The remaining members keep their 0, and with no half size the shader leaves the triangle
    // whole, without smoothing its edges.
    Vertices.push_back({x0, y0, m_WhiteU, m_WhiteV, packed});
    Vertices.push_back({x1, y1, m_WhiteU, m_WhiteV, packed});
    Vertices.push_back({x2, y2, m_WhiteU, m_WhiteV, packed});
    Indices.insert(Indices.end(), {first, first + 1, first + 2});
    Commands.back().IndexCount += 3;
}

void DrawList::AddImage(const Rect& rect, std::uint64_t texture, const Color& tint, float cornerRadius, float u0,
                        float v0, float u1, float v1) {
    AddShape(rect.CentreX(), rect.CentreY(), 1, 0, rect.Width / 2, rect.Height / 2, cornerRadius, 0, tint, texture,
             false, u0, v0, u1, v1);
}

// ---- Text ----

void DrawList::AddText(const TextLayout& text, float x, float y, float opacity, const Color* recolour) {
    const float alpha = opacity * GetOpacity();
    if (!(alpha > 0)) return;
    const float left = std::round(x), top = std::round(y);
    if (IsOutsideClip(left, top, left + std::max(1.0f, text.Width), top + text.Height)) return;

    for (const TextLayout::KeyCap& cap : text.KeyCaps) {
        const float centreX = left + cap.X + cap.Width / 2, centreY = top + cap.Y + cap.Height / 2;
        // Only the caller's opacity is applied here, because AddShape multiplies by the one on the
        // stack itself. The caps come before the glyphs so that letters lie on top of them.
        AddShape(centreX, centreY, 1, 0, cap.Width / 2, cap.Height / 2, cap.CornerRadius, 0,
                 UnpackColor(cap.Fill).WithAlpha(opacity));
        if (cap.BorderWidth > 0) {
            AddShape(centreX, centreY, 1, 0, cap.Width / 2, cap.Height / 2, cap.CornerRadius, cap.BorderWidth,
                     UnpackColor(cap.Border).WithAlpha(opacity));
        }
    }

    const std::uint32_t recoloured = recolour ? PackColor(*recolour) : text.BaseColor;
    const Rect clip = GetClip();
    std::array<DrawVertex, 4> quad{}; // Only what differs between glyphs is written again.
    for (const TextLayout::Glyph& glyph : text.Glyphs) {
        const float x0 = left + glyph.X, y0 = top + glyph.Y;
        const float x1 = x0 + glyph.Width, y1 = y0 + glyph.Height;
        if (x0 >= clip.Right() || y0 >= clip.Bottom() || x1 <= clip.X || y1 <= clip.Y) continue;
        // Mark-up is told by the colour's value alone: a glyph that differs from the base colour
        // keeps its own.
        std::uint32_t color = glyph.Color == text.BaseColor ? recoloured : glyph.Color;
        if (alpha < 1) {
            // Only the top byte, the alpha, is scaled: 255 at an opacity of 0.5 becomes 128.
            const auto faded = static_cast<std::uint32_t>(static_cast<float>(color >> 24) * alpha + 0.5f);
            color = (color & 0xFFFFFF) | faded << 24;
        }
        const auto place = [color](DrawVertex& corner, float x, float y, float u, float v) {
            corner.X = x;
            corner.Y = y;
            corner.U = u;
            corner.V = v;
            corner.Color = color;
        };
        place(quad[0], x0, y0, glyph.U0, glyph.V0);
        place(quad[1], x1, y0, glyph.U1, glyph.V0);
        place(quad[2], x1, y1, glyph.U1, glyph.V1);
        place(quad[3], x0, y1, glyph.U0, glyph.V1);
        // Returns at once while the glyphs share a texture, so a run of them stays in one command.
        SetTexture(glyph.Texture);
        AddQuad(quad);
    }
}

} // namespace Engine::UI
