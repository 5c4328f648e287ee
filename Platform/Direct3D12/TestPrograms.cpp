#include "Platform/Direct3D12/TestPrograms.h"

#include <cstring>
#include <mutex>

namespace SoftwareDevice {

namespace {

// The bytecode holds an index into this list and never a pointer: bytes from a file can't make the device jump
// anywhere.
std::mutex g_Mutex;
std::vector<const Platform::Shaders::Program*> g_Programs;
constexpr char kMark[8] = {'T', 'E', 'S', 'T', 'C', 'O', 'D', 'E'};

} // namespace

std::vector<std::byte> MakeTestBytecode(const Platform::Shaders::Program& program) {
    std::lock_guard lock(g_Mutex);
    const UINT index = UINT(g_Programs.size());
    g_Programs.push_back(&program);
    std::vector<std::byte> bytes(sizeof(kMark) + sizeof(index));
    std::memcpy(bytes.data(), kMark, sizeof(kMark));
    std::memcpy(bytes.data() + sizeof(kMark), &index, sizeof(index));
    return bytes;
}

std::shared_ptr<const Platform::Shaders::Program> FindTestProgram(std::span<const std::byte> bytecode) {
    UINT index = 0;
    if (bytecode.size() != sizeof(kMark) + sizeof(index) || std::memcmp(bytecode.data(), kMark, sizeof(kMark)) != 0)
        return nullptr;
    std::memcpy(&index, bytecode.data() + sizeof(kMark), sizeof(index));
    std::lock_guard lock(g_Mutex);
    if (index >= g_Programs.size()) return nullptr;
    return {std::shared_ptr<void>(), g_Programs[index]};
}

} // namespace SoftwareDevice
