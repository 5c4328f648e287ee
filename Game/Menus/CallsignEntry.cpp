#include "Menus/CallsignEntry.h"

#include "Input/InputDevices.h"

#include "Platform/Window/Keyboard.h"
#include "Platform/Window/Messages.h"

#include <utility>

void CallsignEntry::Toggle(std::string name) {
    if (std::exchange(m_JustEnded, false)) return;
    Name = std::move(name);
    m_Open = !m_Open;
}

bool CallsignEntry::Update(const Engine::InputDevices& devices, const std::string& defaultName) {
    using namespace Platform;
    constexpr std::size_t kLongest = 14;
    const auto pressed = [&](int key) { return devices.KeyPressed[static_cast<std::size_t>(key)] != 0; };
    const auto add = [this](char c) {
        if (Name.size() < kLongest) Name += c;
    };
    const bool upper = (devices.KeyDown[VK_SHIFT] != 0) != IsCapsLockOn();
    for (int key = 'A'; key <= 'Z'; ++key)
        if (pressed(key)) add(static_cast<char>(upper ? key : key - 'A' + 'a'));
    for (int key = '0'; key <= '9'; ++key)
        if (pressed(key)) add(static_cast<char>(key));
    if (pressed(VK_OEM_MINUS)) add('-');
    if (pressed(VK_BACK) && !Name.empty()) Name.pop_back();
    if (!pressed(VK_RETURN)) return false;
    if (Name.empty()) Name = defaultName;
    m_Open = false;
    return m_JustEnded = true;
}
