/*
 * Collects the typed callsign from the keys pressed in each frame. Update edits the name and
 * remembers whether Enter or Space went down, so that a Toggle caused by the same key is
 * swallowed.
 */
#include "Menus/CallsignEntry.h"

#include "Input/InputDevices.h"

#include "Platform/Window/Keyboard.h"
#include "Platform/Window/Messages.h"

#include <algorithm>
#include <utility>

namespace {

/// A saved name may hold letters of several bytes.
bool BeginsLetter(char byte) {
    // In UTF-8 the bytes after a letter's first have the form 10xxxxxx.
    return (static_cast<unsigned char>(byte) & 0xC0) != 0x80;
}

} // namespace

void CallsignEntry::Toggle(std::string name) {
    // Dropped once, or the Enter that ends the typing would open it again.
    if (std::exchange(m_TookClick, false)) return;
    Name = std::move(name);
    m_Open = !m_Open;
}

bool CallsignEntry::Update(const Engine::InputDevices& devices, const std::string& defaultName) {
    using namespace Platform;
    constexpr std::ptrdiff_t kLongest = 14;
    const auto pressed = [&](int key) { return devices.KeyPressed[static_cast<std::size_t>(key)] != 0; };
    const auto add = [this](char c) {
        // Counts letters, not bytes; at 14 further ones are ignored.
        if (std::ranges::count_if(Name, BeginsLetter) < kLongest) Name += c;
    };
    // Shift and Caps Lock cancel each other out.
    const bool upper = (devices.KeyDown[VK_SHIFT] != 0) != IsCapsLockOn();
    for (int key = 'A'; key <= 'Z'; ++key)
        if (pressed(key)) add(static_cast<char>(upper ? key : key - 'A' + 'a'));
    for (int key = '0'; key <= '9'; ++key)
        if (pressed(key)) add(static_cast<char>(key));
    if (pressed(VK_OEM_MINUS)) add('-');
    // Takes the following bytes first and then the leading one, so a whole letter goes.
    if (pressed(VK_BACK)) {
        while (!Name.empty() && !BeginsLetter(Name.back())) Name.pop_back();
        if (!Name.empty()) Name.pop_back();
    }
    m_TookClick = pressed(VK_RETURN) || pressed(VK_SPACE);
    if (!pressed(VK_RETURN)) return false;
    if (Name.empty()) Name = defaultName;
    m_Open = false;
    return true;
}
