#include "Platform/ShaderCompiler/ShaderCompiler.h"

#include "Platform/ShaderCompiler/HlslFrontEnd.h"
#include "Platform/ShaderCompiler/LaneWriter.h"
#include "Platform/ShaderCompiler/NativeCompiler.h"

#include <stdexcept>

namespace Platform::Shaders {

std::string Translate(const CompileRequest& request, std::string& messages) {
    const std::optional<Stage> stage = StageOfTarget(request.Target);
    if (!stage) {
        messages = fmt::format("{}: error: the target {} isn't known\n", request.File.string(), request.Target);
        return {};
    }
    const std::vector<std::uint32_t> words = TranslateHlsl(request, *stage, messages);
    if (words.empty()) return {};
    try {
        const SpirvModule module(words);
        return LaneWriter(module, *stage, request.Processor).Write();
    } catch (const std::exception& error) {
        messages += fmt::format("{}: error: {}: {}\n", request.File.string(), request.EntryPoint, error.what());
        return {};
    }
}

CompileResult Compile(const CompileRequest& request) {
    CompileResult result;
    const std::string source = Translate(request, result.Messages);
    // Different passes must find the same vertex at the same place and depth.
    const bool fuses = StageOfTarget(request.Target) != Stage::Vertex;
    if (!source.empty()) result.Bytecode = CompileNative(source, request.Processor, fuses, result.Messages);
    return result;
}

bool CanCompile() {
    return HasNativeCompiler();
}

} // namespace Platform::Shaders
