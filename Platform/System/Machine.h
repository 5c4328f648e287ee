#pragma once

#include <cstdint>
#include <string>

namespace Platform {

/// The operating system, as it calls itself. What it doesn't tell stays empty or 0.
struct OperatingSystem {
    std::string Name, DisplayVersion;
    std::uint32_t Major = 0, Minor = 0, Build = 0, Revision = 0;
};
OperatingSystem DescribeOperatingSystem();

struct PhysicalMemory {
    std::uint64_t Total = 0, Available = 0; ///< Bytes.
};
PhysicalMemory MeasurePhysicalMemory();

} // namespace Platform
