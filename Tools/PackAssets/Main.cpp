#include "Core/Files.h"
#include "Core/Pak.h"
#include "Core/VirtualFileSystem.h"

#include <fmt/format.h>

#include <cstdio>
#include <set>

// Packs folders into a pak file for a packaged build:
//
//     PackAssets Content/Game.pak . Assets
//
// The pak holds every file below the named folders, by its name below the root.
int main(int argc, char** argv) {
    namespace fs = std::filesystem;
    if (argc < 3) {
        fmt::print(stderr, "Usage: PackAssets <pak file> <root folder> [<folder below the root>...]\n");
        return 2;
    }
    const fs::path pak = argv[1], root = argv[2];
    std::vector<fs::path> folders(argv + 3, argv + argc);
    if (folders.empty()) folders.emplace_back();

    std::vector<Engine::PakInput> files;
    std::set<std::string> names;
    for (const fs::path& folder : folders) {
        if (!fs::is_directory(root / folder)) {
            fmt::print(stderr, "{} is no folder\n", (root / folder).string());
            return 1;
        }
        for (const fs::path& file : Engine::ListFiles(root / folder)) {
            std::string name = Engine::ToUtf8(file.lexically_relative(root).lexically_normal());
            // The game looks names up without regard to case, so only one of such twins would ever be found.
            if (!names.insert(Engine::PakNormaliseName(name)).second) {
                fmt::print(stderr, "{}: another file has this name but for its case\n", name);
                return 1;
            }
            files.push_back({std::move(name), file});
        }
    }

    std::string error;
    if (!Engine::WritePak(pak, files, &error)) {
        fmt::print(stderr, "{}\n", error);
        return 1;
    }
    fmt::print("{}: {} files, {:.1f} MB\n", pak.string(), files.size(),
               static_cast<double>(fs::file_size(pak)) / (1 << 20));
}
