#pragma once

#include <string>

namespace Platform {

/// Shows a text in a box of its own and waits until the user has closed it. False: there is no way to show one.
bool ShowErrorBox(const std::string& title, const std::string& text);

} // namespace Platform
