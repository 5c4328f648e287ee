#pragma once

#include <string>

namespace Platform {

// The system's clipboard; without a display, the program's own.
std::string GetClipboardText();
void SetClipboardText(const std::string& text);

/// Opens a folder, file or web address with the program that the user has for it. False when there is none.
bool OpenWithSystem(const std::string& target);

} // namespace Platform
