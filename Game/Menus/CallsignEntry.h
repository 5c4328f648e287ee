#pragma once

#include <string>

namespace Engine {
class InputDevices;
}

/// The player types his callsign: letters, digits and a hyphen, until Enter.
///
///     entry.Toggle("Rookie");
///     entry.Update(devices, "Rookie"); // every frame while it is open
///     name = entry.Name;
class CallsignEntry {
public:
    /// A click on the callsign. The keys that click aren't heeded while the player types, nor is the Enter that ends
    /// it.
    void Toggle(std::string name);
    void Cancel() { m_Open = false; }
    /// An empty name becomes the default one at the end. True in the frame of the Enter.
    bool Update(const Engine::InputDevices& devices, const std::string& defaultName);
    /// Before a frame without Update.
    void Rest() { m_TookClick = false; }
    bool IsOpen() const { return m_Open; }

    std::string Name; ///< While typing; it may be empty then.

private:
    bool m_Open = false, m_TookClick = false;
};
