/*
 * Compiles HLSL to SPIR-V with glslang and then optimises it with SPIRV-Tools. TranslateHlsl takes
 * the source from the request or through a reader, and IncludeFinder fetches includes through that
 * same reader. The parsed and linked program becomes SPIR-V words, which Optimise replaces with
 * better ones. Failures come back as an empty result, with the logs of glslang rewritten by
 * ReadableMessages.
 */
#include "Platform/ShaderCompiler/HlslFrontEnd.h"

#include <fmt/format.h>
#define ENABLE_HLSL // declares the switches for HLSL
#include <glslang/Public/ResourceLimits.h>
#include <glslang/Public/ShaderLang.h>
#include <glslang/SPIRV/GlslangToSpv.h>
#include <spirv-tools/optimizer.hpp>

#include <fstream>
#include <iterator>
#include <map>
#include <regex>

namespace Platform::Shaders {
namespace {

// The reader used when the request brings none. An empty file gives an empty string; only one that
// can't be opened gives nothing.
std::optional<std::string> ReadFromDisk(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file) return std::nullopt;
    return std::string(std::istreambuf_iterator<char>(file), {});
}

/// Finds includes beside the including file, then in the request's folders.
class IncludeFinder : public glslang::TShader::Includer {
public:
    // Both are kept as references and must outlive the finder, so the reader can't be a temporary.
    IncludeFinder(const CompileRequest& request, const SourceReader& read) : m_Request(request), m_Read(read) {}

    IncludeResult* includeLocal(const char* name, const char* includer, size_t) override {
        // Looks only beside the including file. When this gives null, glslang goes on to
        // includeSystem, which tries the request's folders in order.
        return Find(std::filesystem::path(includer).parent_path(), name);
    }

    IncludeResult* includeSystem(const char* name, const char*, size_t) override {
        for (const std::filesystem::path& folder : m_Request.IncludeFolders)
            if (IncludeResult* result = Find(folder, name)) return result;
        return nullptr;
    }

    void releaseInclude(IncludeResult* result) override {
        if (!result) return;
        // The result's text points into this string, so the two are freed together, once glslang
        // hands the result back.
        delete static_cast<std::string*>(result->userData);
        delete result;
    }

private:
    IncludeResult* Find(const std::filesystem::path& folder, const char* name) {
        const std::filesystem::path path = (folder / name).lexically_normal();
        std::optional<std::string> text = m_Read(path);
        if (!text) return nullptr;
        // IncludeResult keeps only a pointer and a length, so the text lives on the heap until
        // releaseInclude. The path given as its name is what nested includes get as their
        // includer.
        auto* kept = new std::string(std::move(*text));
        return new IncludeResult(path.string(), kept->data(), kept->size(), kept);
    }

    const CompileRequest& m_Request;
    const SourceReader& m_Read;
};

/// "ERROR: file:12: 'x' : text" becomes "file(12): error: 'x' : text", which editors jump to.
std::string ReadableMessages(const std::string& log) {
    // The file part ends at the first colon followed by digits and another colon, so other colons
    // in a path stay part of it.
    static const std::regex kPlaced(R"(^(ERROR|WARNING): (.*?):(\d+): (.*)$)");
    static const std::regex kNoise(R"(^(ERROR: \d+ compilation errors.*|.*HLSL parsing failed.*)$)");
    std::string text;
    std::smatch match;
    std::size_t begin = 0;
    while (begin < log.size()) {
        // Without a final newline, find gives npos and the line ends with the log; begin then lies
        // past the end and the loop stops.
        const std::size_t end = std::min(log.find('\n', begin), log.size());
        const std::string line = log.substr(begin, end - begin);
        begin = end + 1;
        if (line.empty() || std::regex_match(line, kNoise)) continue;
        if (std::regex_match(line, match, kPlaced))
            text += fmt::format("{}({}): {}: {}\n", match.str(2), match.str(3),
                                match.str(1) == "ERROR" ? "error" : "warning", match.str(4));
        else
            text += line + "\n";
    }
    return text;
}

bool Optimise(std::vector<std::uint32_t>& words, std::string& messages) {
    spvtools::Optimizer optimizer(SPV_ENV_VULKAN_1_1);
    optimizer.SetMessageConsumer([&](spv_message_level_t level, const char*, const spv_position_t&, const char* text) {
        // Lower levels are graver, so this keeps errors and drops warnings and notes.
        if (level <= SPV_MSG_ERROR) messages += fmt::format("error: {}\n", text);
    });
    // The order matters: legalization brings the code from HLSL into a form that Vulkan accepts,
    // and the performance passes come last to simplify what unrolling has copied.
    optimizer.RegisterLegalizationPasses();
    optimizer.RegisterPass(spvtools::CreateLoopUnrollPass(true));
    optimizer.RegisterPerformancePasses();

    spvtools::OptimizerOptions options;
    options.set_run_validator(false);
    std::vector<std::uint32_t> optimised;
    if (!optimizer.Run(words.data(), words.size(), &optimised, options)) return false;
    words = std::move(optimised);
    return true;
}

} // namespace

// Only the prefix counts: "ps_5_1" and "ps_6_0" are both Pixel, while "gs_5_0" gives nothing.
std::optional<Stage> StageOfTarget(std::string_view target) {
    if (target.starts_with("vs_")) return Stage::Vertex;
    if (target.starts_with("ps_")) return Stage::Pixel;
    if (target.starts_with("cs_")) return Stage::Compute;
    return std::nullopt;
}

std::vector<std::uint32_t> TranslateHlsl(const CompileRequest& request, Stage stage, std::string& messages) {
    // Being static, this starts glslang once per process, even when several threads arrive
    // together.
    static const bool kReady = glslang::InitializeProcess();
    if (!kReady) {
        messages = "error: the HLSL front end didn't start\n";
        return {};
    }

    const SourceReader read = request.Read ? request.Read : ReadFromDisk;
    // Text in the request wins over the file, whose name still serves for messages and for finding
    // includes.
    std::optional<std::string> text = request.Text ? request.Text : read(request.File);
    if (!text) {
        messages = fmt::format("{}: error: the source can't be read\n", request.File.string());
        return {};
    }

    // The macro leaves just the index, so the source may use this intrinsic. The preamble is kept
    // apart from the source and doesn't shift its line numbers.
    std::string preamble = "#define NonUniformResourceIndex(index) (index)\n";
    for (const auto& [name, value] : request.Defines) preamble += fmt::format("#define {} {}\n", name, value);

    const EShLanguage language = stage == Stage::Vertex  ? EShLangVertex
                                 : stage == Stage::Pixel ? EShLangFragment
                                                         : EShLangCompute;
    const std::string name = request.File.string();
    // The shader keeps these pointers rather than copies, as it does with the preamble, so all of
    // them must live until parsing is done.
    const char* const strings[] = {text->c_str()};
    const int lengths[] = {int(text->size())};
    const char* const names[] = {name.c_str()};

    glslang::TShader shader(language);
    shader.setStringsWithLengthsAndNames(strings, lengths, names, 1);
    shader.setPreamble(preamble.c_str());
    shader.setEntryPoint(request.EntryPoint.c_str());
    shader.setSourceEntryPoint(request.EntryPoint.c_str());
    shader.setEnvInput(glslang::EShSourceHlsl, language, glslang::EShClientVulkan, 100);
    shader.setEnvClient(glslang::EShClientVulkan, glslang::EShTargetVulkan_1_1);
    shader.setEnvTarget(glslang::EShTargetSpv, glslang::EShTargetSpv_1_3);
    shader.setEnvTargetHlslFunctionality1();
    // HLSL names semantics instead of locations; mapIO below assigns the missing ones.
    shader.setAutoMapLocations(true);

    const auto rules = EShMessages(EShMsgReadHlsl | EShMsgSpvRules | EShMsgVulkanRules);
    IncludeFinder includes(request, read);
    // Declared after the shader, the program is destroyed before it, as glslang demands.
    glslang::TProgram program;
    program.addShader(&shader);
    const bool parsed = shader.parse(GetDefaultResources(), 500, false, rules, includes);
    const bool linked = parsed && program.link(rules) && program.mapIO();
    // The logs are added on success too, so that warnings reach the caller.
    messages += ReadableMessages(shader.getInfoLog());
    messages += ReadableMessages(program.getInfoLog());
    if (!linked) {
        if (messages.empty()) messages = fmt::format("{}: error: the shader can't be compiled\n", name);
        return {};
    }

    std::vector<std::uint32_t> words;
    glslang::SpvOptions options;
    glslang::GlslangToSpv(*program.getIntermediate(language), words, &options);
    if (!Optimise(words, messages)) return {};
    return words;
}

} // namespace Platform::Shaders
