/*
 * Turns an HLSL request into bytecode in three steps: TranslateHlsl makes SPIR-V words, LaneWriter
 * writes C++ from them, and CompileNative makes native code of that. TranslateAll does the first
 * two for both Translate and Compile, and reports errors as message text with an empty list.
 */
#include "Platform/ShaderCompiler/ShaderCompiler.h"

#include "Platform/ShaderCompiler/HlslFrontEnd.h"
#include "Platform/ShaderCompiler/LaneWriter.h"
#include "Platform/ShaderCompiler/NativeCompiler.h"

#include <stdexcept>

namespace Platform::Shaders {

namespace {

/// The source files of a shader; none when there are errors.
std::vector<std::string> TranslateAll(const CompileRequest& request, std::string& messages) {
    const std::optional<Stage> stage = StageOfTarget(request.Target);
    if (!stage) {
        messages = fmt::format("{}: error: the target {} isn't known\n", request.File.string(), request.Target);
        return {};
    }
    const std::vector<std::uint32_t> words = TranslateHlsl(request, *stage, messages);
    if (words.empty()) return {};
    // What the module or the writer throws becomes one more message, after those of the front end.
    try {
        const SpirvModule module(words);
        LaneWriter writer(module, *stage, request.Processor);
        std::vector<std::string> files = {writer.Write()};
        // The version for two blocks is a file of its own, written by a second writer from the
        // same module.
        if (writer.HasPixelPairs()) files.push_back(LaneWriter(module, *stage, request.Processor, true).Write());
        return files;
    } catch (const std::exception& error) {
        messages += fmt::format("{}: error: {}: {}\n", request.File.string(), request.EntryPoint, error.what());
        return {};
    }
}

} // namespace

std::string Translate(const CompileRequest& request, std::string& messages) {
    std::string text;
    for (const std::string& file : TranslateAll(request, messages)) text += file;
    return text;
}

CompileResult Compile(const CompileRequest& request) {
    CompileResult result;
    const std::vector<std::string> files = TranslateAll(request, result.Messages);
    // Different passes must find the same vertex at the same place and depth.
    const bool fuses = StageOfTarget(request.Target) != Stage::Vertex;
    // Without files the bytecode stays empty, which is how CompileResult tells failure.
    if (!files.empty()) result.Bytecode = CompileNative(files, request.Processor, fuses, result.Messages);
    return result;
}

std::uint64_t GetCompilerHash() {
    // Of the sources: a checksum and their length.
    constexpr std::uint64_t kParts[] = {
#include "ShaderCompilerHash.inc"
    };
    // The checksum fills the upper 32 bits and the length the lower: 0x12 and 0x34 give
    // 0x0000001200000034.
    return kParts[0] << 32 | kParts[1];
}

bool CanCompile() {
    return HasNativeCompiler();
}

} // namespace Platform::Shaders
