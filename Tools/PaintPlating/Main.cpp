// Paints the sheet that the armour of mechs shows: PaintPlating Assets/Models
//
// It only darkens a part's own colour. Most of it is plating, 12 m across, which repeats, and 4.5 m down; below it
// stand two rows of pictures for single faces. Game/Bodies/PlateMesher finds them.

#include "Platform/Pictures/Picture.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <vector>

namespace {

constexpr int kWidth = 1024, kHeight = 640, kPicture = 128, kPlatingHeight = kHeight - 2 * kPicture;

float Chance(int a, int b, int c = 0) {
    std::uint32_t h = static_cast<std::uint32_t>(a) * 0x9E3779B1u ^ static_cast<std::uint32_t>(b) * 0x85EBCA77u ^
                      static_cast<std::uint32_t>(c) * 0xC2B2AE3Du;
    h = (h ^ h >> 15) * 0x2C1B3C6Du;
    h = (h ^ h >> 12) * 0x297A2D39u;
    return static_cast<float>((h ^ h >> 15) & 0xFFFF) / 65535;
}

float Smooth(float low, float high, float value) {
    const float t = std::clamp((value - low) / (high - low), 0.0f, 1.0f);
    return t * t * (3 - 2 * t);
}

/// Cloudy values of 0..1 in cells of a size in pixels; they repeat across the sheet.
float Noise(int x, int y, int cellWidth, int cellHeight, int seed) {
    const int columns = kWidth / cellWidth;
    const float u = static_cast<float>(x) / static_cast<float>(cellWidth),
                v = static_cast<float>(y) / static_cast<float>(cellHeight);
    const int i = static_cast<int>(u), j = static_cast<int>(v);
    const float s = Smooth(0, 1, u - static_cast<float>(i)), t = Smooth(0, 1, v - static_cast<float>(j));
    const auto at = [&](int dx, int dy) { return Chance((i + dx) % columns, j + dy, seed); };
    return (at(0, 0) * (1 - s) + at(1, 0) * s) * (1 - t) + (at(0, 1) * (1 - s) + at(1, 1) * s) * t;
}

// ---- The plating ---------------------------------------------------------------------------------------------------

/// One panel of a row: where it begins and ends.
struct Panel {
    int Left, Right, Top, Bottom, Number;
};

std::vector<Panel> LayPanels() {
    std::vector<Panel> panels;
    constexpr int kRows[] = {0, 102, 180, 282, kPlatingHeight};
    for (int row = 0; row + 1 < static_cast<int>(std::size(kRows)); ++row) {
        int left = 0;
        while (left < kWidth) {
            int right = left + 72 + static_cast<int>(Chance(row, left, 1) * 110);
            if (right > kWidth - 60) right = kWidth;
            panels.push_back({left, right, kRows[row], kRows[row + 1], static_cast<int>(panels.size())});
            left = right;
        }
    }
    return panels;
}

float PaintPanel(const Panel& panel, int x, int y) {
    const int left = x - panel.Left, right = panel.Right - 1 - x, top = y - panel.Top, bottom = panel.Bottom - 1 - y;
    const int edge = std::min({left, right, top, bottom}), width = panel.Right - panel.Left;
    const float kind = Chance(panel.Number, 7);
    float tone = 0.93f + 0.07f * (Chance(panel.Number, 3) - 0.5f);

    // What some panels carry: slats, a lid, or a few stencilled lines.
    const int inset = std::min({left, right, top, bottom}) - 17;
    if (kind < 0.07f && inset >= 0) {
        tone = inset < 2 ? 0.98f : top % 10 < 5 ? 0.34f : 0.8f;
    } else if (kind < 0.22f && inset >= 0 && inset < 3) {
        tone = inset < 2 ? 0.5f : 1;
    } else if (kind > 0.8f && left > 16 && left < std::min(width - 16, 62) && top > 16 && top < 40) {
        const int line = (top - 16) / 8, letter = (left - 16) / 5;
        if ((top - 16) % 8 < 5 && (left - 16) % 5 < 4 && Chance(panel.Number, line, letter) > 0.25f) tone = 1;
    }
    // Bolts near the corners.
    const float boltX = static_cast<float>(std::min(left, right)) - 8,
                boltY = static_cast<float>(std::min(top, bottom)) - 8;
    const float bolt = std::sqrt(boltX * boltX + boltY * boltY);
    if (bolt < 3.4f) tone = bolt < 2.2f ? 0.97f : 0.55f;

    // Rain has washed dirt down from the seams; boots and branches have scratched the paint off the edges.
    const float streak = Smooth(0.45f, 0.9f, Noise(x, y, 8, 64, 5)) * std::max(0.0f, 1 - static_cast<float>(top) / 80);
    tone *= 1 - 0.2f * streak;
    tone *= 0.93f + 0.1f * Noise(x, y, 64, 64, 6) + 0.05f * Noise(x, y, 16, 16, 7);
    if (Noise(x, y, 32, 2, 8) * Noise(x, y, 64, 32, 9) > 0.72f) tone = std::min(1.0f, tone * 1.14f);
    const float chip = Noise(x, y, 8, 8, 10) * 0.6f + Noise(x, y, 4, 4, 11) * 0.4f;
    if (edge < 8 && chip > 0.64f + 0.035f * static_cast<float>(edge)) tone = 0.5f;

    // The seam is a groove: dark, with its far lip in the light.
    if (edge == 0) return 0.36f;
    if (edge == 1) return left == 1 || top == 1 ? 1.0f : 0.62f;
    return tone;
}

// ---- The pictures --------------------------------------------------------------------------------------------------

float PaintPicture(int number, int x, int y) {
    const float u = (static_cast<float>(x % kPicture) + 0.5f) / 64 - 1,
                v = (static_cast<float>(y % kPicture) + 0.5f) / 64 - 1;
    const float radius = std::sqrt(u * u + v * v), angle = std::atan2(v, u);
    const float square = std::max(std::fabs(u), std::fabs(v));
    const float rough = 0.9f + 0.1f * Noise(x, y, 8, 8, 20);
    switch (number) {
    case 0: // a worn edge
        return (Noise(x, y, 16, 16, 21) > 0.7f ? 0.9f : 1) * (0.95f + 0.05f * rough);
    case 1: // rubber
        return 0.3f * rough;
    case 2: // bare metal
        return (0.56f + 0.16f * Noise(x, y, 64, 4, 22)) * rough;
    case 3: // slats in a frame
        if (square > 0.86f) return 0.84f * rough;
        return (y % 16 < 7 ? 0.14f : 0.5f + 0.03f * static_cast<float>(y % 16 - 7)) * rough;
    case 4: // warning stripes
        return ((x + y) % 64 < 32 ? 1 : 0.22f) * (Noise(x, y, 8, 8, 23) > 0.82f ? 0.7f : 1) * rough;
    case 5: { // a round lid with bolts
        const float step = 3.14159265f / 4, nearest = std::round(angle / step) * step;
        const float bolt = std::hypot(u - 0.76f * std::cos(nearest), v - 0.76f * std::sin(nearest));
        if (bolt < 0.09f) return bolt < 0.055f ? 1.0f : 0.4f;
        if (std::fabs(radius - 0.92f) < 0.035f || std::fabs(radius - 0.56f) < 0.03f) return 0.4f;
        return (radius < 0.56f ? 0.72f : 0.88f) * rough;
    }
    case 6: // a dark mouth
        return radius < 0.66f ? 0.05f + 0.1f * radius : radius < 0.74f ? 0.98f : 0.6f * rough;
    case 8: { // a visor's panes: dark above, with the light of the screens behind them below
        const bool frame = square > 0.9f || std::fabs(std::fabs(u) - 0.34f) < 0.025f;
        const float glint = Smooth(0.16f, 0.1f, std::fabs(u + 0.4f * v + 0.62f));
        return frame ? 0.06f : std::min(1.0f, 0.16f + 0.5f * Smooth(-0.9f, 0.9f, v) + 0.5f * glint);
    }
    case 9: // a wound grip
        return (y % 16 < 3 ? 0.02f : 0.05f) * rough;
    default: { // glass with a glint
        const float glint = std::hypot(u + 0.3f, v + 0.34f);
        if (radius > 0.8f) return 0.5f * rough;
        return std::max(0.1f + 0.2f * std::max(0.0f, v), Smooth(0.34f, 0.1f, glint));
    }
    }
}

} // namespace

int main(int argc, char** argv) {
    if (argc != 2) {
        std::fprintf(stderr, "PaintPlating <folder>\n");
        return 2;
    }
    const std::vector<Panel> panels = LayPanels();
    std::vector<std::uint8_t> pixels(std::size_t{4} * kWidth * kHeight);
    const auto paint = [&](int x, int y, float tone) {
        const auto grey = static_cast<std::uint8_t>(std::lround(std::clamp(tone, 0.0f, 1.0f) * 63) * 255 / 63);
        std::uint8_t* pixel =
            &pixels[std::size_t{4} * (static_cast<std::size_t>(y) * kWidth + static_cast<std::size_t>(x))];
        pixel[0] = pixel[1] = pixel[2] = grey;
        pixel[3] = 255;
    };
    for (const Panel& panel : panels)
        for (int y = panel.Top; y < panel.Bottom; ++y)
            for (int x = panel.Left; x < panel.Right; ++x) paint(x, y, PaintPanel(panel, x, y));
    for (int y = kPlatingHeight; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            paint(x, y, PaintPicture(x / kPicture + (y - kPlatingHeight) / kPicture * 8, x, y));

    const std::filesystem::path file = std::filesystem::path(argv[1]) / "Plating.png";
    std::string error;
    if (Platform::SavePng(file, {kWidth, kHeight, pixels.data(), std::size_t{4} * kWidth}, &error)) return 0;
    std::fprintf(stderr, "%s: %s\n", file.c_str(), error.c_str());
    return 1;
}
