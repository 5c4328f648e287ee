#pragma once

namespace Platform {

/// Whether Caps Lock turns letters into capitals now.
bool IsCapsLockOn();

} // namespace Platform
