/*
 * Checks the keys that name precompiled shaders, the hash that tells whether a source has changed,
 * and the message of a failed compilation. The shader sources are small files written into the
 * user folder. The hash test changes one file step by step, so its order matters.
 */
#include "RHI/ShaderCompiler.h"

#include "Core/Paths.h"

#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace Engine::RHI {
namespace {

namespace fs = std::filesystem;

void Write(const fs::path& file, const std::string& text) {
    fs::create_directories(file.parent_path());
    // The temporary stream closes at the end of the statement, so the text is on disk before
    // anything reads it.
    std::ofstream(file) << text;
}

TEST(ShaderCompiler, NamesRequestsByAllThatMatters) {
    const ShaderDefine one[] = {{"A", "1"}}, two[] = {{"A", "1"}, {"B", "2"}};
    const std::uint64_t key = PrecompiledKey("Post/Taa.hlsl", "CSMain", "cs_5_1", one);
    EXPECT_EQ(key, PrecompiledKey("POST/TAA.HLSL", "CSMain", "cs_5_1", one));
    // Letter case in the path is ignored, but the kind of slash, the case of the entry point, the
    // profile and the defines each make another key.
    for (const std::uint64_t other : {PrecompiledKey("Post\\Taa.hlsl", "CSMain", "cs_5_1", one),
                                      PrecompiledKey("Post/Taa.hlsl", "csmain", "cs_5_1", one),
                                      PrecompiledKey("Post/Taa.hlsl", "CSMain", "cs_6_5", one),
                                      PrecompiledKey("Post/Taa.hlsl", "CSMain", "cs_5_1", two)})
        EXPECT_NE(key, other);
}

TEST(ShaderCompiler, HashesASourceWithAllItsIncludes) {
    const fs::path folder = GetUserFolder() / "shaders";
    Write(folder / "Main.hlsl", "#include \"Parts/A.hlsli\"\nfloat x;");
    // B.hlsli is named without its folder, so it must be looked for beside the file that includes
    // it, not beside Main.hlsl.
    Write(folder / "Parts/A.hlsli", "#include \"B.hlsli\"\n");
    Write(folder / "Parts/B.hlsli", "float b;");
    const std::uint64_t before = HashShaderSource(folder / "Main.hlsl");
    EXPECT_NE(before, 0u);
    EXPECT_EQ(before, HashShaderSource(folder / "Main.hlsl"));
    Write(folder / "Parts/B.hlsli", "float c;");
    EXPECT_NE(before, HashShaderSource(folder / "Main.hlsl"));
    fs::remove(folder / "Parts/B.hlsli");
    // A missing include gives 0, which therefore stands for no hash.
    EXPECT_EQ(HashShaderSource(folder / "Main.hlsl"), 0u);
}

TEST(ShaderCompiler, SaysWhereAMistakeIs) {
    const fs::path source = GetUserFolder() / "Broken.hlsl";
    Write(source, "float4 PSMain() : SV_Target0 {\n    return nothing;\n}\n");
    std::string message;
    try {
        CompileShader(source, "PSMain", "ps_5_1");
    } catch (const std::exception& error) {
        message = error.what();
    }
    EXPECT_THAT(message, testing::StartsWith("Shader compilation failed: "));
    // The unknown name is in the second line of the source. If compiling didn't throw, the message
    // would be empty and fail here too.
    EXPECT_THAT(message, testing::HasSubstr("Broken.hlsl(2)"));
}

} // namespace
} // namespace Engine::RHI
