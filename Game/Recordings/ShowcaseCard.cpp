/*
 * Picks up to three numbers that describe a control profile and paints them, with title and
 * subtitle, on a card over the film. Facts are gathered in three passes that share one limit:
 * known tuning keys, then the other numeric keys, then the camera distance. Drawing measures the
 * texts first, since the card's size, and its top when it sits at the lower edge, follow from
 * them; panels go down before the text on them. The measured layouts are held by pointer or
 * reference until painted, so the text cache must keep them for a whole draw.
 */
#include "Recordings/ShowcaseCard.h"

#include "Controls/ControlProfile.h"

#include "UI/PaintContext.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

using Engine::Color;
using Engine::UI::Rect;
using Engine::UI::TextLayout;

namespace {

constexpr std::size_t kMostFacts = 3;

// The unit brings its own space: " m" gives "12 m", while "/s" sticks to the number.
struct KnownFact {
    std::string_view Key, Label, Unit; ///< The unit "x" stands before the number.
};
// The order is the priority: the first three keys that the profile holds as numbers are shown, so
// a row moved up can push another off the card.
constexpr KnownFact kKnownFacts[] = {
    {"throttleStep", "Throttle step", ""}, {"throttleNudgeRate", "Nudge rate", "/s"},
    {"mouseSensitivity", "Mouse", "x"},    {"padSensitivity", "Pad", "x"},
    {"walkShare", "Walk", " of top"},      {"walkSpeed", "Walk", ""},
    {"runShare", "Run", " of top"},        {"runSpeed", "Run", ""},
    {"strafeShare", "Strafe", " of walk"}, {"backstepShare", "Backstep", " of walk"},
    {"backstepMeters", "Vernier", " m"},   {"backstepDistance", "Vernier", " m"},
    {"vernierMeters", "Vernier", " m"},    {"dashMeters", "Dash", " m"},
    {"thrusterGauge", "Thruster", ""},     {"accelerationSeconds", "Accel", " s"},
    {"accelSeconds", "Accel", " s"},       {"bodyFollowRate", "Body follow", "x"},
    {"turnFollow", "Turn follow", "x"},
};

/// "throttleStep" as "Throttle step".
std::string PrettifyKey(std::string_view key) {
    // Each capital after the first letter starts a new word, so a run of capitals falls apart:
    // "maxHP" becomes "Max h p". Digits and other characters stay as they are.
    std::string text;
    for (const char c : key) {
        if (text.empty()) {
            text += c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;
        } else if (c >= 'A' && c <= 'Z') {
            text += ' ';
            text += static_cast<char>(c + 32);
        } else {
            text += c;
        }
    }
    return text;
}

/// At most two places behind the point, and none that say nothing.
std::string FormatNumber(double value) {
    // The tolerance lets a value such as 2.9999999 count as whole and print as "3".
    if (std::abs(value - std::round(value)) < 1e-6) return fmt::format("{:.0f}", value);
    std::string text = fmt::format("{:.2f}", value);
    // The text has a point here, so whole-number zeros are out of reach: 0.5 goes from "0.50" to
    // "0.5", and 10.004 from "10.00" over "10." to "10".
    text.erase(text.find_last_not_of('0') + 1);
    if (text.back() == '.') text.pop_back();
    return text;
}

ShowcaseFact MakeFact(std::string label, std::string_view unit, double value) {
    const std::string number = FormatNumber(value);
    return {std::move(label), unit == "x" ? "x" + number : number + std::string(unit)};
}

// From 0..255 to the 0..1 that a color holds; the panel's alpha of 165 is about 0.65, so the film
// shines through.
Color Bytes(int r, int g, int b, int a) {
    return {static_cast<float>(r) / 255, static_cast<float>(g) / 255, static_cast<float>(b) / 255,
            static_cast<float>(a) / 255};
}
const Color kPanel = Bytes(10, 13, 16, 165), kAccent = Bytes(238, 116, 72, 255);
const Color kText = Bytes(242, 245, 247, 255), kLabel = Bytes(167, 178, 187, 255);

constexpr const char* kNarrow = "Bahnschrift";
constexpr const char* kPlain = "Segoe UI";
// Multiplied by the context's scale wherever they are used.
constexpr float kMargin = 28, kBar = 4; // layout units

void AddText(Engine::UI::PaintContext& context, const TextLayout& text, float x, float y, const Color& color) {
    context.Draw.AddText(text, std::round(x), std::round(y), color);
}

} // namespace

std::vector<ShowcaseFact> ShowcaseFacts(const ControlProfile& profile) {
    std::vector<ShowcaseFact> facts;
    for (const KnownFact& known : kKnownFacts) {
        // A key that is missing or holds no number takes up none of the three places.
        const Engine::JsonValue* value = profile.Tuning.Find(known.Key);
        if (value && value->IsNumber() && facts.size() < kMostFacts)
            facts.push_back(MakeFact(std::string(known.Label), known.Unit, value->AsNumber()));
    }
    for (const auto& [key, value] : profile.Tuning.AsObject()) {
        // Keeps a key that the first pass has already shown from coming back under its raw name.
        const bool isKnown = std::ranges::find(kKnownFacts, key, &KnownFact::Key) != std::end(kKnownFacts);
        if (value.IsNumber() && !isKnown && facts.size() < kMostFacts)
            facts.push_back(MakeFact(PrettifyKey(key), "", value.AsNumber()));
    }
    if (profile.HasOwnCamera && facts.size() < kMostFacts)
        facts.push_back(MakeFact("Camera", " m", profile.Camera.Distance));
    return facts;
}

void ShowcaseCard::Draw(Engine::UI::PaintContext& context, const ShowcaseCaption& caption) {
    const float s = context.Scale, padding = 18 * s, columnGap = 26 * s;
    const TextLayout& title = m_Texts.GetInFamily(context, caption.Title, kNarrow, 700, 34);
    // The limit is in layout units, hence the division by the scale: a view 1280 wide at scale 2
    // gives 352, one 1920 wide at scale 1.5 gives 704, cut to 640. The 0.01 prevents a division by
    // zero.
    const TextLayout& subtitle = m_Texts.GetInFamily(context, caption.Subtitle, kPlain, 400, 19,
                                                     std::min(640.0f, 0.55f * context.ViewWidth / std::max(0.01f, s)));
    struct Column {
        const TextLayout *Label, *Value;
        float Width;
    };
    std::vector<Column> columns;
    float factsWidth = 0, labelHeight = 0, valueHeight = 0;
    for (const ShowcaseFact& fact : caption.Facts) {
        std::string label = fact.Label;
        std::ranges::transform(label, label.begin(),
                               [](char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; });
        const TextLayout& name = m_Texts.GetInFamily(context, label, kPlain, 600, 12);
        const TextLayout& value = m_Texts.GetInFamily(context, fact.Value, kNarrow, 700, 24);
        columns.push_back({&name, &value, std::max(name.Width, value.Width)});
        // The gap counts from the second column on: three columns of 50 at scale 1 make 150 + 2 *
        // 26 = 202.
        factsWidth += columns.back().Width + (columns.size() > 1 ? columnGap : 0);
        labelHeight = std::max(labelHeight, name.Height);
        valueHeight = std::max(valueHeight, value.Height);
    }

    const float factsHeight = columns.empty() ? 0 : 12 * s + labelHeight + valueHeight;
    const float height = 2 * padding + title.Height + 6 * s + subtitle.Height + factsHeight;
    const float width = 2 * padding + kBar * s + std::max({title.Width, subtitle.Width, factsWidth});
    // At the lower edge the card grows upward: 150 high in a view of 1080 at scale 1, it starts at
    // 902.
    const float top = caption.OverHud ? kMargin * s : context.ViewHeight - kMargin * s - height;
    const Rect card{kMargin * s, top, width, height};
    context.Draw.FillRect(card, kPanel, 4 * s);
    context.Draw.FillRect({card.X, card.Y, kBar * s, card.Height}, kAccent);

    float x = card.X + kBar * s + padding;
    const float subtitleTop = card.Y + padding + title.Height + 6 * s;
    AddText(context, title, x, card.Y + padding, kText);
    AddText(context, subtitle, x, subtitleTop, kText);
    for (const Column& column : columns) {
        const float labelTop = subtitleTop + subtitle.Height + 12 * s;
        AddText(context, *column.Label, x, labelTop, kLabel);
        AddText(context, *column.Value, x, labelTop + column.Label->Height, kText);
        x += column.Width + columnGap;
    }
    DrawHeader(context, caption);
}

void ShowcaseCard::DrawHeader(Engine::UI::PaintContext& context, const ShowcaseCaption& caption) {
    const float s = context.Scale, padding = 10 * s;
    const std::string text = fmt::format("CONTROL PROFILE  {} / {}", caption.Index + 1, caption.Count);
    const TextLayout& layout = m_Texts.GetInFamily(context, text, kNarrow, 600, 15);
    const float width = layout.Width + 2 * padding;
    // Set from the right edge, so a longer count widens the box to the left.
    const Rect box{context.ViewWidth - kMargin * s - width, kMargin * s, width, layout.Height + 12 * s};
    context.Draw.FillRect(box, kPanel, 3 * s);
    context.Draw.FillRect({box.X, box.Y, kBar * s, box.Height}, kAccent);
    // Half the bar's width centres the text in what the bar leaves free: at scale 1, 8 units on
    // either side.
    AddText(context, layout, box.X + padding + kBar * s / 2, box.Y + 6 * s, kText);
}
