#pragma once

#include "Core/Json.h"

#include <string>
#include <vector>

/// How much a faction at peace takes before it fights back. Hits fill a meter of points.
struct ProvocationRules {
    float Threshold = 40;     ///< Points that provoke it; three times as many between allies.
    float WarnShare = 0.35f;  ///< Of the threshold, from which it warns.
    float DecayPerSecond = 4; ///< Points that it forgets.
    float SplashShare = 0.5f; ///< What a near miss counts of a hit.
    bool KillProvokes = true; ///< At once.
    float GrudgeSeconds = 45; ///< How long it then fights after the last hit.
    float AlarmMeters = 300;  ///< How far off its others hear of it.
    bool Allies = false;      ///< Whether its allies can provoke it too.
};

/// Takes the members that the object has, such as "grudgeSeconds". Numbers below 0 are no rules, nor are
/// grudges of more than a day: they change nothing.
void ReadProvocationRules(const Engine::JsonValue& object, ProvocationRules& rules);
/// The object's members that are no rules: unknown names and unsound values.
std::vector<std::string> FindBadProvocationRules(const Engine::JsonValue& object);
