#pragma once

#include "UI/Color.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace Engine::UI {

struct TextLayout;

/// In pixels, from the top left of the view.
struct Rect {
    float X = 0, Y = 0, Width = 0, Height = 0;

    float Right() const { return X + Width; }
    float Bottom() const { return Y + Height; }
    float CentreX() const { return X + Width / 2; }
    float CentreY() const { return Y + Height / 2; }
    /// Left and top edges belong to it, right and bottom edges don't.
    bool Contains(float x, float y) const { return x >= X && y >= Y && x < Right() && y < Bottom(); }
    bool operator==(const Rect&) const = default;
};

/// A corner of a triangle. With a half size of 0 the texture is multiplied by the colour and that is all; otherwise the
/// pixel shader cuts a rounded rectangle, or only its border, out of the quad.
struct DrawVertex {
    float X = 0, Y = 0, U = 0, V = 0;
    std::uint32_t Color = 0xFFFFFFFF; ///< Red in the lowest byte.
    float OffsetX = 0, OffsetY = 0;   ///< From the shape's centre, along its own axes.
    float HalfWidth = 0, HalfHeight = 0;
    float CornerRadius = 0, BorderWidth = 0;
};
static_assert(sizeof(DrawVertex) == 44);

/// Triangles of one texture within one rectangle of the view.
struct DrawCommand {
    std::uint64_t Texture = 0; ///< 0 is plain white.
    std::uint32_t FirstIndex = 0, IndexCount = 0;
    std::int32_t Left = 0, Top = 0, Right = 0, Bottom = 0;
};

/// Each channel rounded to 8 bits, red in the lowest byte.
std::uint32_t PackColor(const Color& color);
Color UnpackColor(std::uint32_t packed);

/// One frame of flat shapes, text and pictures, in the order in which they cover each other. What lies outside the clip
/// rectangle or can't be seen costs nothing. Angles are in radians, clockwise on the screen.
class DrawList {
public:
    /// Empties the list. Solid shapes take the given texel of the white texture.
    void Begin(float width, float height, std::uint64_t whiteTexture = 0, float whiteU = 0.5f, float whiteV = 0.5f);

    /// Draws only within this rectangle, and within the one before it, until PopClip.
    void PushClip(const Rect& rect);
    /// Draws within this rectangle alone, also where it reaches out of the view, until PopClip: for shapes that are
    /// moved into the view later.
    void PushCanvas(const Rect& rect);
    void PopClip();
    const Rect& GetClip() const { return m_Clips.back(); }
    /// Multiplies every later colour's alpha, until PopOpacity.
    void PushOpacity(float opacity);
    void PopOpacity();
    float GetOpacity() const { return m_Opacities.back(); }

    void FillRect(const Rect& rect, const Color& color, float cornerRadius = 0);
    /// The border lies inside the rectangle.
    void StrokeRect(const Rect& rect, const Color& color, float borderWidth, float cornerRadius = 0);
    void FillCircle(float x, float y, float radius, const Color& color);
    /// The line's middle lies on the circle.
    void StrokeCircle(float x, float y, float radius, float width, const Color& color);
    /// With round ends. A line without length is a dot.
    void AddLine(float x0, float y0, float x1, float y1, float thickness, const Color& color);
    /// Without a number of segments, as many as the eye needs.
    void AddArc(float x, float y, float radius, float startAngle, float endAngle, float thickness, const Color& color,
                int segments = 0);
    void FillTriangle(float x0, float y0, float x1, float y1, float x2, float y2, const Color& color);
    void AddImage(const Rect& rect, std::uint64_t texture, const Color& tint = {}, float cornerRadius = 0, float u0 = 0,
                  float v0 = 0, float u1 = 1, float v1 = 1);
    /// The text's top left corner is put on a whole pixel. With `recolour`, the text is in that colour except where its
    /// mark-up colours it.
    void AddText(const TextLayout& text, float x, float y, float opacity = 1, const Color* recolour = nullptr);
    void AddText(const TextLayout& text, float x, float y, const Color& color) { AddText(text, x, y, 1, &color); }

    /// The primitive under the others: a rounded rectangle turned by the angle of `cosine` and `sine`. A border width
    /// of 0 fills it. Solid shapes ignore the texture.
    void AddShape(float centreX, float centreY, float cosine, float sine, float halfWidth, float halfHeight,
                  float cornerRadius, float borderWidth, const Color& color, std::uint64_t texture = 0,
                  bool solid = true, float u0 = 0, float v0 = 0, float u1 = 1, float v1 = 1);

    float GetWidth() const { return m_Width; }
    float GetHeight() const { return m_Height; }

    /// What the painter of the list reads, and may swap for its own: Begin clears them without giving memory back.
    std::vector<DrawVertex> Vertices;
    std::vector<std::uint32_t> Indices; ///< Three for each triangle.
    std::vector<DrawCommand> Commands;

private:
    void SetTexture(std::uint64_t texture);
    /// To the last command.
    void AddQuad(const std::array<DrawVertex, 4>& corners);
    bool IsOutsideClip(float left, float top, float right, float bottom) const;

    float m_Width = 0, m_Height = 0;
    std::uint64_t m_WhiteTexture = 0;
    float m_WhiteU = 0, m_WhiteV = 0;
    std::vector<Rect> m_Clips{1};         ///< The lowest is the whole view.
    std::vector<float> m_Opacities{1.0f}; ///< The lowest is 1.
    bool m_ClipChanged = false;           ///< The next shape begins a command.
};

} // namespace Engine::UI
