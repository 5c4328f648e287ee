#pragma once

#include "Platform/ShaderCompiler/ShaderCompiler.h"

namespace Platform::Shaders {

/// HLSL source to SPIR-V with one function, everything inlined and optimised. Empty when there are errors; messages
/// bear file and line.
std::vector<std::uint32_t> TranslateHlsl(const CompileRequest& request, Stage stage, std::string& messages);

/// The stage that a target such as "ps_5_1" names.
std::optional<Stage> StageOfTarget(std::string_view target);

} // namespace Platform::Shaders
