/*
 * Converts render options to and from JSON, keeps the upscaler quality and the render scale in
 * step, and filters sets of overrides. Reading and writing walk the field table and choose the
 * conversion by member type. The quality is handled apart from the table walk, because it and the
 * scale describe the same thing and one has to win.
 */
#include "Settings/RenderOptions.h"

#include "Core/NameTable.h"
#include "Settings/RenderOptionFields.h"

#include <array>
#include <fmt/format.h>

namespace Engine {

namespace {

// Indexed by the enum's value, so the order must match UpscalerQuality. The scales below share the
// index and stop before Custom, which has none.
constexpr std::array<std::string_view, 5> kQualityNames{"native", "quality", "balanced", "performance", "custom"};
constexpr std::array kQualityScales{100, 67, 58, 50};

// Merges several lambdas into one visitor, so that std::visit picks one by the type of the member.
template <typename... Visitors>
struct Overloaded : Visitors... {
    using Visitors::operator()...;
};

} // namespace

const char* UpscalerQualityName(UpscalerQuality quality) {
    const auto index = static_cast<std::size_t>(quality);
    // An index past the end reads as "custom". data() is null-terminated here because the names
    // are string literals.
    return kQualityNames[std::min(index, kQualityNames.size() - 1)].data();
}

std::optional<UpscalerQuality> ParseUpscalerQuality(std::string_view name) {
    for (std::size_t i = 0; i < kQualityNames.size(); ++i)
        if (kQualityNames[i] == name) return static_cast<UpscalerQuality>(i);
    return std::nullopt;
}

UpscalerQuality UpscalerQualityFromScale(int renderScale) {
    for (std::size_t i = 0; i < kQualityScales.size(); ++i)
        if (kQualityScales[i] == renderScale) return static_cast<UpscalerQuality>(i);
    return UpscalerQuality::Custom;
}

// Custom has no scale, so it leaves RenderScale as it is.
void RenderOptions::ApplyUpscalerQuality() {
    const auto index = static_cast<std::size_t>(UpscalerQuality);
    if (index < kQualityScales.size()) RenderScale = kQualityScales[index];
}

JsonValue RenderOptions::ToJson() const {
    JsonValue object = JsonValue::MakeObject();
    for (const RenderOptionField& field : RenderOptionFields()) {
        if (!field.Key) continue;
        // The exact match is preferred to the generic lambda, so the quality is skipped here and
        // written by name below.
        std::visit(Overloaded{[](Engine::UpscalerQuality RenderOptions::*) {},
                              [&](auto member) { object.Set(field.Key, this->*member); }},
                   field.Value);
    }
    // A quality that its render scale contradicts was adjusted by hand.
    const bool agrees = UpscalerQualityFromScale(RenderScale) == UpscalerQuality;
    object.Set("upscalerQuality", UpscalerQualityName(agrees ? UpscalerQuality : Engine::UpscalerQuality::Custom));
    return object;
}

// Members that are missing keep their current value, so a partial object works as a set of
// changes.
void RenderOptions::FromJson(const JsonValue& object) {
    for (const RenderOptionField& field : RenderOptionFields()) {
        const JsonValue* value = field.Key ? object.Find(field.Key) : nullptr;
        if (!value) continue;
        std::visit(Overloaded{[&](bool RenderOptions::*member) { this->*member = value->AsBool(this->*member); },
                              [&](int RenderOptions::*member) { this->*member = value->AsInt(this->*member); },
                              [&](float RenderOptions::*member) {
                                  static const RenderOptions s_Defaults;
                                  if (value->IsNumber()) this->*member = value->AsFloat(s_Defaults.*member);
                              },
                              [&](std::string RenderOptions::*member) {
                                  if (value->IsString()) this->*member = value->AsString();
                              },
                              [](Engine::UpscalerQuality RenderOptions::*) {}},
                   field.Value);
    }
    // Must come before the quality is worked out: a scale of 40 first becomes 50, which then
    // matches performance.
    ClampRenderOptions(*this);

    const JsonValue* quality = object.Find("upscalerQuality");
    // A valid quality name overrides the scale: "quality" with a scale of 80 gives 67, while
    // "custom" keeps the 80. Without a valid name, a scale that was given names the quality; with
    // neither, both stay.
    if (const auto named = quality ? ParseUpscalerQuality(quality->AsString()) : std::nullopt) {
        UpscalerQuality = *named;
        ApplyUpscalerQuality();
    } else if (object.Find("renderScale")) {
        UpscalerQuality = UpscalerQualityFromScale(RenderScale);
    }
}

const JsonValue& DefaultRenderOptionsJson() {
    // Built once, on first use. Options without a key are missing from it, so the filter below
    // refuses them as unknown.
    static const JsonValue s_Defaults = RenderOptions{}.ToJson();
    return s_Defaults;
}

JsonValue FilterRenderOptionOverrides(const JsonValue& overrides, std::string_view context, std::string* errors) {
    JsonValue accepted = JsonValue::MakeObject();
    const auto refuse = [&](std::string_view name, std::string_view why) {
        if (errors) *errors += fmt::format("{}{}: '{}' {}", errors->empty() ? "" : "; ", context, name, why);
    };
    for (const auto& [name, value] : overrides.AsObject()) {
        const JsonValue* known = DefaultRenderOptionsJson().Find(name);
        // Names and kinds are checked, not ranges: "bloom": 1 is refused, but an oversized number
        // passes and is clamped when FromJson reads it.
        if (!known)
            refuse(name, "isn't a render option");
        else if (known->IsBool() != value.IsBool() || known->IsNumber() != value.IsNumber())
            refuse(name, "has the wrong type");
        else
            accepted.Set(name, value);
    }
    return accepted;
}

} // namespace Engine
