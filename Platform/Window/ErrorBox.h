#pragma once

#include <string>

namespace Platform {

/// Shows a text in a box of its own and waits until the user has closed it. False: there is no way to show one. For a
/// program at its end: signals to quit end it at once from now on.
bool ShowErrorBox(const std::string& title, const std::string& text);

} // namespace Platform
