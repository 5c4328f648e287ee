#pragma once

#include "Platform/ShaderCompiler/ShaderAbi.h"
#include "Platform/System/Processor.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace Platform::Shaders {

/// The text of a source file, or none when it can't be read.
using SourceReader = std::function<std::optional<std::string>(const std::filesystem::path& path)>;

/// One entry point of one HLSL source.
struct CompileRequest {
    std::filesystem::path File;      // names the source in messages, and finds its includes
    std::optional<std::string> Text; // the source itself; without it, File is read
    std::string EntryPoint = "main";
    std::string Target;                                       // "vs_5_1", "ps_6_5", "cs_5_1"
    std::vector<std::pair<std::string, std::string>> Defines; // name and value
    /// Where #include looks after the including file's own folder.
    std::vector<std::filesystem::path> IncludeFolders;
    SourceReader Read; // reads the source and its includes; empty: from the disk
    /// What the bytecode may use: AVX-512 makes it a twentieth quicker, but only where there is some.
    SimdLevel Processor = SimdLevel::AVX2;
};

struct CompileResult {
    std::vector<std::byte> Bytecode; // empty when the shader didn't compile
    std::string Messages;            // errors, or the warnings of a success: "file(line): error: text" lines

    explicit operator bool() const { return !Bytecode.empty(); }
};

/// Turns a source into bytecode: native code for the processor. Thread-safe; takes about a second.
CompileResult Compile(const CompileRequest& request);

/// The first half of Compile: the source as C++ over eight lanes, for looking at. Empty when there are errors.
std::string Translate(const CompileRequest& request, std::string& messages);

/// Tells compilers apart: another one may make other bytecode of the same request.
std::uint64_t GetCompilerHash();

/// Whether this machine can compile shaders. Precompiled ones run without.
bool CanCompile();

/// Makes bytecode callable. The same bytes give the same program, which lives as long as someone holds it.
/// Null when the bytes are no shader, or one for another version of the contract. Thread-safe.
std::shared_ptr<const Program> Load(std::span<const std::byte> bytecode);

} // namespace Platform::Shaders
