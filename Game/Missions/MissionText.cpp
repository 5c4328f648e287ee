/*
 * Formats times, numbers and map names, and reads and writes small JSON values, in free functions
 * that share no state.
 */
#include "Missions/MissionText.h"

#include "Core/JsonMember.h"

#include <cmath>

std::string FormatClock(float seconds) {
    // 154.2 s becomes 155 and reads "02:35", so "00:00" appears only when nothing is left.
    // Negative times count as zero.
    const int whole = Engine::SaturateToInt(std::ceil(std::max(seconds, 0.0f)));
    return fmt::format("{:02}:{:02}", whole / 60, whole % 60);
}

std::string FormatThousands(int value) {
    std::string digits = std::to_string(value);
    const std::size_t first = value < 0 ? 1 : 0;
    // Works from the right, so the positions still to come don't shift: 1234567 turns into
    // 1234,567 and then 1,234,567. Starting after the sign keeps -123456 from becoming
    // "-,123,456".
    for (std::size_t at = digits.size(); at > first + 3;) digits.insert(at -= 3, 1, ',');
    return digits;
}

int RoundPoints(float points) {
    return Engine::SaturateToInt(std::round(points));
}

std::string MapName(std::string_view file) {
    std::string name;
    for (std::size_t i = 0; i < file.size(); ++i) {
        const auto isUpper = [&](std::size_t at) { return file[at] >= 'A' && file[at] <= 'Z'; };
        // A run of capitals stays together: "MapAB" gives "Map AB". A space that is already there
        // isn't doubled.
        if (i > 0 && isUpper(i) && !isUpper(i - 1) && file[i - 1] != ' ') name += ' ';
        name += file[i];
    }
    return name;
}

float JsonNumberOr(const Engine::JsonValue& object, std::string_view key, float otherwise) {
    return Engine::JsonMember(object, key).AsFloat(otherwise);
}

std::string JsonStringOr(const Engine::JsonValue& object, std::string_view key) {
    return Engine::JsonMember(object, key).AsString();
}

const Engine::JsonValue::Array& JsonElements(const Engine::JsonValue& object, std::string_view key) {
    return Engine::JsonMember(object, key).AsArray();
}

DirectX::XMFLOAT3 JsonVec3Or(const Engine::JsonValue& object, std::string_view key,
                             const DirectX::XMFLOAT3& otherwise) {
    const Engine::JsonValue::Array& numbers = JsonElements(object, key);
    // Each component falls back by itself: [1, 2] takes only its z from the default.
    const auto at = [&](std::size_t i, float fallback) {
        return i < numbers.size() ? numbers[i].AsFloat(fallback) : fallback;
    };
    return {at(0, otherwise.x), at(1, otherwise.y), at(2, otherwise.z)};
}

Engine::JsonValue Vec3ToJson(const DirectX::XMFLOAT3& vector) {
    Engine::JsonValue array = Engine::JsonValue::MakeArray();
    for (const float number : {vector.x, vector.y, vector.z}) array.Append(number);
    return array;
}
