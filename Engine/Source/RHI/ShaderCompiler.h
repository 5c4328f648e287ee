#pragma once

#include "RHI/Direct3D.h"

#include <filesystem>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <unordered_set>

namespace Engine::RHI {

/// A preprocessor define of a shader.
struct ShaderDefine {
    const char* Name;
    const char* Value;
};

/// Whether sources may have changed since the program was built. Then a precompiled shader counts only while it is
/// newer than they are, which takes a look at each of them.
enum class ShaderSources : std::uint8_t { AsBuilt, Edited };

/// Gives the bytecode of one entry point: precompiled, from the cache, or compiled from its source, whichever is there
/// first. The source is a path below the shader directory, the target one like "ps_5_1". Throws when the source has a
/// mistake; the message then names file and line. May be called on any thread.
ComPtr<ID3DBlob> CompileShader(const std::filesystem::path& source, std::string_view entry, std::string_view target,
                               std::span<const ShaderDefine> defines = {},
                               ShaderSources sources = ShaderSources::AsBuilt);

/// Where the shader sources are; throws when there are none.
const std::filesystem::path& GetShaderDirectory();

/// The shaders that ship ready to run.
struct PrecompiledShaders {
    std::unordered_set<std::uint64_t> Keys;
    bool HasShaderModel6 = false;
};
const PrecompiledShaders& GetPrecompiledShaders();

/// Whether targets of Shader Model 6 can be had, ready or from their sources.
bool HasShaderModel6();

/// Names a request among the precompiled shaders.
std::uint64_t PrecompiledKey(std::string_view source, std::string_view entry, std::string_view target,
                             std::span<const ShaderDefine> defines);
/// The hash of a source with everything that it includes; 0 when a file of it can't be read.
std::uint64_t HashShaderSource(const std::filesystem::path& file);

/// From now on writes every shader that the program asks for into a folder, as those that ship ready to run: on any
/// player's processor, or the quickest ones for this machine.
void ExportShaders(const std::filesystem::path& folder, bool onlyForThisMachine = false);

ComPtr<ID3DBlob> BlobFromBytes(std::span<const std::byte> bytes);

} // namespace Engine::RHI
