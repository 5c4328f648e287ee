#include "Core/AssetDatabase.h"
#include "Core/ContentHash.h"
#include "Core/GpuClasses.h"
#include "Core/Json.h"
#include "Core/Pak.h"

#include <cstdlib>
#include <cstring>
#include <fstream>

#include <unistd.h>

// Feeds the readers of outside files with whatever the fuzzer thinks up. It isn't part of the normal build:
//
//     clang++ -std=c++20 -O1 -g -march=x86-64-v3 -fsanitize=fuzzer,address,undefined -I. -IEngine/Source \
//         Tests/Engine/Core/Fuzz/ReadersFuzzer.cpp Engine/Source/Core/*.cpp Platform/System/*.cpp Platform/Window/*.cpp
//         \ -lfmt -lSDL2 -o /tmp/ReadersFuzzer && /tmp/ReadersFuzzer -max_total_time=300

using namespace Engine;

namespace {

void Require(bool holds) {
    if (!holds) std::abort();
}

void ReadJson(std::string_view text) {
    std::string error;
    const std::optional<JsonValue> value = JsonValue::Parse(text, &error);
    Require(value.has_value() == error.empty());
    if (!value) return;

    // What was written reads back, and is written the same again.
    const std::string written = value->Dump();
    const std::optional<JsonValue> again = JsonValue::Parse(written, &error);
    Require(again && again->Dump() == written);

    if (const std::optional<AssetMeta> meta = MetaFromJson(*value, error))
        Require(MetaFromJson(MetaToJson(*meta), error)->Id == meta->Id);
    ParseGpuClassRows(*value, &error);
    CheckJsonVersion(*value, "file", 3, &error);
}

void ReadPak(std::string bytes) {
    static const std::string kPath = "/dev/shm/fuzz-" + std::to_string(getpid()) + ".pak";
    // The fuzzer can't guess a hash: give the index the one it should have.
    if (bytes.size() >= 48) {
        std::uint64_t offset, size;
        std::memcpy(&offset, &bytes[16], 8);
        std::memcpy(&size, &bytes[24], 8);
        if (offset <= bytes.size() && size <= bytes.size() - offset) {
            const std::uint64_t hash = ContentHash(bytes.data() + offset, size);
            std::memcpy(&bytes[40], &hash, 8);
        }
    }
    std::ofstream(kPath, std::ios::binary) << bytes;

    PakReader pak;
    std::string error;
    Require(pak.Open(kPath, &error) == error.empty());
    for (const PakEntry& entry : pak.Entries()) {
        const std::optional<std::string> data = pak.Read(entry);
        Require(!data || data->size() == entry.Size);
        Require(pak.Find(PakNormaliseName(entry.Name)) != nullptr);
    }
}

} // namespace

// The first byte chooses the reader.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
    if (size == 0) return 0;
    const std::string_view rest(reinterpret_cast<const char*>(data) + 1, size - 1);
    if (data[0] % 2 == 0)
        ReadJson(rest);
    else
        ReadPak(std::string(rest));
    return 0;
}
