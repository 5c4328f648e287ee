#pragma once

#include "Controls/GameSettings.h"
#include "Core/Json.h"

// What the hangar remembers, as the "hangar" section of the settings file.

/// Takes what the settings' section holds; the rest stays as it is.
void ReadHangarState(const Engine::JsonValue& settings, HangarState& hangar);
Engine::JsonValue WriteHangarState(const HangarState& hangar);
