#pragma once

#include "Scene/Scene.h"

#include <filesystem>
#include <string>

namespace Engine {

/// Reads a scene file (.scene.json) into the scene, replacing what it held. Mistakes inside entities give defaults and
/// the load goes on; a missing file leaves the scene as it was. The outcome is logged, and the reason of a failure
/// returned.
bool LoadSceneFile(const std::filesystem::path& path, Scene& scene, std::string* error = nullptr);

/// The same from a parsed document, without the log.
bool ReadSceneJson(const JsonValue& document, Scene& scene, std::string* error = nullptr);

/// Reads one entity object with its components and children.
Entity ReadSceneEntity(const JsonValue& object, Scene& scene, Entity parent = {});

} // namespace Engine
