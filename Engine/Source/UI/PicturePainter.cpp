/*
 * Rasterises the UI's draw lists on the CPU into one array of packed 32-bit pixels. Begin sets the
 * size and has to come before Draw, since a picture of no size has nothing to fill. Draw looks up
 * the texture of each command and passes its triangles on in list order, so later shapes cover
 * earlier ones. FillTriangle then tests pixel centres, samples the coverage, cuts the rounded
 * outline and blends what is left.
 */
#include "UI/PicturePainter.h"

#include "Platform/Pictures/Picture.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

namespace Engine::UI {

namespace {

/// Pixels from the outline of a rounded rectangle, negative inside.
float OutlineDistance(float x, float y, const DrawVertex& shape) {
    const float radius = std::min({shape.CornerRadius, shape.HalfWidth, shape.HalfHeight});
    // Measured from the centre of the corner's arc. With half sizes of 10 and a radius of 4, the
    // point (10, 0) gives 4 and -6, so the result is 4 + 0 - 4 = 0, on the outline; the middle
    // gives -6 - 4 = -10.
    const float cornerX = std::abs(x) - shape.HalfWidth + radius, cornerY = std::abs(y) - shape.HalfHeight + radius;
    return std::hypot(std::max(cornerX, 0.0f), std::max(cornerY, 0.0f)) + std::min(std::max(cornerX, cornerY), 0.0f) -
           radius;
}

/// One side of a triangle: positive inside. Points on a side belong to one of the two triangles that share it.
struct Edge {
    double X, Y, Constant;
    bool OwnsPoints;

    // Triangles of the same winding run along a shared side in opposite directions, which flips
    // the signs of X and Y. So exactly one of them owns the points on it, and a translucent shape
    // has neither a gap nor a doubled line there.
    Edge(const DrawVertex& from, const DrawVertex& to)
        : X(double{from.Y} - double{to.Y}),
          Y(double{to.X} - double{from.X}),
          Constant(-(X * double{from.X} + Y * double{from.Y})),
          OwnsPoints(X > 0 || (X == 0 && Y > 0)) {}
    double At(double x, double y) const { return X * x + Y * y + Constant; }
    bool Holds(double value) const { return value > 0 || (value == 0 && OwnsPoints); }
};

// The colour isn't premultiplied. The pixel's own alpha is mixed towards 1: 0.5 over 0.5 gives
// 0.75.
void Blend(std::uint32_t& pixel, const Color& color, float alpha) {
    const Color below = UnpackColor(pixel);
    const auto mix = [alpha](float over, float under) { return over * alpha + under * (1 - alpha); };
    pixel = PackColor({mix(color.R, below.R), mix(color.G, below.G), mix(color.B, below.B), mix(1, below.A)});
}

} // namespace

void PicturePainter::Begin(int width, int height, const Color& background) {
    m_Width = std::max(0, width);
    m_Height = std::max(0, height);
    // A negative size counts as 0. Textures stay, so glyphs needn't be sent again for each
    // picture.
    m_Pixels.assign(static_cast<std::size_t>(m_Width) * static_cast<std::size_t>(m_Height), PackColor(background));
}

// ---- Textures ----

std::uint64_t PicturePainter::CreateTexture(std::uint32_t width, std::uint32_t height, std::string_view) {
    // Counting up before use makes 1 the first id, which keeps 0 free as the sign of failure. The
    // vector starts with zeros, as an empty texture must.
    m_Textures[++m_LastTexture] = {width, height, std::vector<std::uint8_t>(std::size_t{width} * height)};
    return m_LastTexture;
}

void PicturePainter::UpdateTexture(std::uint64_t id, std::uint32_t x, std::uint32_t y, std::uint32_t width,
                                   std::uint32_t height, std::span<const std::byte> pixels, std::size_t pitch) {
    const auto found = m_Textures.find(id);
    if (found == m_Textures.end() || width == 0 || height == 0) return;
    Texture& texture = found->second;
    // Added in 64 bits, so that a large x or y can't wrap around and pass the test.
    if (std::uint64_t{x} + width > texture.Width || std::uint64_t{y} + height > texture.Height) return;
    // The last row needs no padding: 3 rows of 10 pixels with a pitch of 16 take 2 * 16 + 10 = 42
    // bytes.
    if (pixels.size() < pitch * (height - 1) + width) return;
    for (std::size_t row = 0; row < height; ++row)
        std::memcpy(texture.Coverage.data() + (y + row) * texture.Width + x, pixels.data() + row * pitch, width);
}

void PicturePainter::ReleaseTexture(std::uint64_t texture) {
    m_Textures.erase(texture);
}

float PicturePainter::Texture::Sample(float u, float v) const {
    // Texel centres lie at halves. In a texture 4 wide, u = 0.5 becomes 1.5, an even mix of texels
    // 1 and 2; beyond the border the outermost texel repeats.
    const float x = u * static_cast<float>(Width) - 0.5f, y = v * static_cast<float>(Height) - 0.5f;
    const float left = std::floor(x), top = std::floor(y);
    const auto texel = [&](float column, float row) {
        const auto clampTo = [](float value, std::uint32_t size) {
            return static_cast<std::size_t>(std::clamp(value, 0.0f, static_cast<float>(size - 1)));
        };
        return static_cast<float>(Coverage[clampTo(row, Height) * Width + clampTo(column, Width)]) / 255;
    };
    return std::lerp(std::lerp(texel(left, top), texel(left + 1, top), x - left),
                     std::lerp(texel(left, top + 1), texel(left + 1, top + 1), x - left), y - top);
}

// ---- Drawing ----

void PicturePainter::Draw(DrawList& list) {
    for (const DrawCommand& command : list.Commands) {
        // A texture that isn't found counts as full coverage, so the shape is still drawn in its
        // plain colour.
        const auto found = m_Textures.find(command.Texture);
        const Texture* texture = found == m_Textures.end() ? nullptr : &found->second;
        for (std::uint32_t i = 0; i + 2 < command.IndexCount; i += 3) {
            const std::uint32_t* corners = list.Indices.data() + command.FirstIndex + i;
            FillTriangle(command, texture, list.Vertices[corners[0]], list.Vertices[corners[1]],
                         list.Vertices[corners[2]]);
        }
    }
}

void PicturePainter::FillTriangle(const DrawCommand& command, const Texture* texture, const DrawVertex& a,
                                  const DrawVertex& b, const DrawVertex& c) {
    // Twice the signed area: (0, 0), (4, 0), (0, 2) gives 8. The sign tells the winding.
    const double area = Edge(a, b).At(c.X, c.Y);
    // Swapping the last two corners turns the winding round but keeps the first, from which
    // colour, size and border are read.
    if (area < 0) return FillTriangle(command, texture, a, c, b);
    // Written this way, it drops NaN as well as triangles without area.
    if (!(area > 0)) return;
    // Each side is the one opposite the corner of the same index, so its value divided by the area
    // is that corner's weight.
    const std::array<Edge, 3> edges{Edge(b, c), Edge(c, a), Edge(a, b)};

    const auto range = [](std::array<float, 3> corners, int first, int last, int size) {
        const auto [low, high] = std::ranges::minmax(corners);
        const auto limit = static_cast<float>(size);
        // Clamped while still a float, because converting one that doesn't fit an int is
        // undefined.
        return std::pair{std::max(first, static_cast<int>(std::clamp(std::floor(low), 0.0f, limit))),
                         std::min(last, static_cast<int>(std::clamp(std::ceil(high), 0.0f, limit)))};
    };
    const auto [left, right] = range({a.X, b.X, c.X}, command.Left, command.Right, m_Width);
    const auto [top, bottom] = range({a.Y, b.Y, c.Y}, command.Top, command.Bottom, m_Height);
    const Color color = UnpackColor(a.Color);
    for (int y = top; y < bottom; ++y) {
        for (int x = left; x < right; ++x) {
            std::array<double, 3> weights;
            bool isInside = true;
            for (std::size_t i = 0; i < 3; ++i) {
                weights[i] = edges[i].At(x + 0.5, y + 0.5);
                isInside &= edges[i].Holds(weights[i]);
            }
            if (!isInside) continue;
            const auto mix = [&](float DrawVertex::*member) {
                return static_cast<float>((weights[0] * a.*member + weights[1] * b.*member + weights[2] * c.*member) /
                                          area);
            };
            float alpha = color.A;
            if (texture) alpha *= texture->Sample(mix(&DrawVertex::U), mix(&DrawVertex::V));
            if (a.HalfWidth > 0) {
                const float distance = OutlineDistance(mix(&DrawVertex::OffsetX), mix(&DrawVertex::OffsetY), a);
                // A ramp one pixel wide: 1 at half a pixel inside, 0.5 on the outline, 0 at half a
                // pixel outside. With a border, a second ramp empties the inside: for a width of
                // 2, distance -2 gives 0.5 and -3 gives 0.
                alpha *= std::clamp(0.5f - distance, 0.0f, 1.0f);
                if (a.BorderWidth > 0) alpha *= std::clamp(0.5f + distance + a.BorderWidth, 0.0f, 1.0f);
            }
            if (alpha <= 0) continue;
            Blend(
                m_Pixels[static_cast<std::size_t>(y) * static_cast<std::size_t>(m_Width) + static_cast<std::size_t>(x)],
                color, alpha);
        }
    }
}

// ---- The picture ----

Color PicturePainter::GetPixel(int x, int y) const {
    return UnpackColor(
        m_Pixels.at(static_cast<std::size_t>(y) * static_cast<std::size_t>(m_Width) + static_cast<std::size_t>(x)));
}

bool PicturePainter::SavePng(const std::filesystem::path& path) const {
    const auto width = static_cast<std::uint32_t>(m_Width), height = static_cast<std::uint32_t>(m_Height);
    return Platform::SavePng(path, {width, height, reinterpret_cast<const std::uint8_t*>(m_Pixels.data()), width * 4});
}

} // namespace Engine::UI
