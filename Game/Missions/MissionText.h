#pragma once

#include "Core/Json.h"
#include "Platform/Math/Storage.h"

#include <string>

// The small forms that missions, courses and their files share.

/// "02:35", rounded up to whole seconds; minutes go on past 99.
std::string FormatClock(float seconds);
/// "1,234,567"
std::string FormatThousands(int value);
/// To the nearest whole number, halves away from zero, held within an int.
int RoundPoints(float points);

/// What players call the map of a file: "Lantern Hill" for LanternHill.
std::string MapName(std::string_view file);

// Members of a file's objects, with a default for what is missing or of another type.
float JsonNumberOr(const Engine::JsonValue& object, std::string_view key, float otherwise);
std::string JsonStringOr(const Engine::JsonValue& object, std::string_view key);
/// The elements of an array; none when there is no such array.
const Engine::JsonValue::Array& JsonElements(const Engine::JsonValue& object, std::string_view key);
DirectX::XMFLOAT3 JsonVec3Or(const Engine::JsonValue& object, std::string_view key, const DirectX::XMFLOAT3& otherwise);
Engine::JsonValue Vec3ToJson(const DirectX::XMFLOAT3& vector);
