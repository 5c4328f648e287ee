#pragma once

#include "Core/Json.h"
#include "UI/Widget.h"

#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

namespace Engine::UI {

class Screen;

/// By the name that layout files use, such as "button"; null for an unknown one.
std::unique_ptr<Widget> CreateWidget(std::string_view type);

/// A widget with its children. What is wrong is added to the error text and left out; null only when the widget's own
/// type is unknown.
std::unique_ptr<Widget> ParseWidget(const JsonValue& value, std::string* error = nullptr);

/// Replaces the screen's tree by that of a layout file, and has the binder connect it. When false, the screen keeps
/// what it had.
bool LoadLayoutFile(Screen& screen, const std::filesystem::path& path, std::string* error = nullptr);

} // namespace Engine::UI
