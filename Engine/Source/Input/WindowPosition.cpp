/*
 * Turns the text of a command line option or an environment variable into a window position and
 * notes which source it came from. Both texts go through the same parser, the option first; one
 * that can't be read adds a warning and leaves the choice to the next source. A quiet run without
 * a usable text takes the right side, and a quiet run doesn't ask for activation in any case.
 */
#include "Input/Window.h"

#include "Core/NameTable.h"
#include "Core/Trim.h"

#include <algorithm>
#include <fmt/format.h>

// Where the command line or the environment wants the window.
namespace Engine {

namespace {

// Empty text and a lone "-" both stop at the size test, since the sign counts as 0 or 1. At most
// seven characters keep the value between -999999 and 9999999, so stoi can't overflow.
std::optional<int> ParseWindowNumber(std::string_view text) {
    const std::string number = ToLowerAscii(Trimmed(text));
    const std::size_t sign = !number.empty() && number.front() == '-';
    if (number.size() > 7 || number.size() == sign) return std::nullopt;
    if (!std::all_of(number.begin() + static_cast<std::ptrdiff_t>(sign), number.end(),
                     [](char c) { return c >= '0' && c <= '9'; }))
        return std::nullopt;
    return std::stoi(number);
}

std::string Printable(std::string text) {
    std::replace_if(
        text.begin(), text.end(), [](char c) { return c < 32 || c > 126; }, '?');
    return text;
}

} // namespace

WindowPosition ParseWindowPosition(std::string_view text) {
    const std::string name = ToLowerAscii(Trimmed(text));
    if (name == "left") return {WindowPosition::Mode::Left, 0, 0, true};
    if (name == "right") return {WindowPosition::Mode::Right, 0, 0, true};
    if (name == "center" || name == "centre") return {WindowPosition::Mode::Center, 0, 0, true};

    const std::size_t comma = name.find(',');
    if (comma == std::string::npos) return {};
    const std::optional<int> x = ParseWindowNumber(std::string_view(name).substr(0, comma));
    // Only the first comma splits: "1,2,3" leaves "2,3" for Y, which isn't a number, so the whole
    // text is refused.
    const std::optional<int> y = ParseWindowNumber(std::string_view(name).substr(comma + 1));
    if (!x || !y) return {};
    return {WindowPosition::Mode::Explicit, *x, *y, true};
}

std::string DescribeWindowPosition(const WindowPosition& position) {
    switch (position.Where) {
    case WindowPosition::Mode::Left:
        return "left";
    case WindowPosition::Mode::Right:
        return "right";
    case WindowPosition::Mode::Center:
        return "center";
    case WindowPosition::Mode::Explicit:
        break;
    }
    return fmt::format("{},{}", position.X, position.Y);
}

WindowPositionChoice ChooseWindowPosition(const std::optional<std::string>& option,
                                          const std::optional<std::string>& variable, bool quiet) {
    WindowPositionChoice choice;
    choice.Activate = !quiet;
    const auto take = [&](const std::string& text, std::string_view source) {
        choice.Position = ParseWindowPosition(text);
        if (choice.Position.Valid)
            choice.Source = source;
        else
            choice.Warnings.push_back(
                fmt::format("Ignoring {}={}: expected X,Y, right, left or center", source, Printable(text)));
        return choice.Position.Valid;
    };
    if (option && take(*option, "--window-pos")) return choice;
    // A blank variable counts as unset and gives no warning; a blank option does give one.
    if (variable && !Trimmed(*variable).empty() && take(*variable, "MIREVAULT_WINDOW_POS")) return choice;
    if (quiet) {
        choice.Position = {WindowPosition::Mode::Right, 0, 0, true};
        choice.Source = "unattended run";
    }
    return choice;
}

} // namespace Engine
