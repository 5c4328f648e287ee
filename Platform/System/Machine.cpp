/*
 * Gathers what the system tells of itself in its text files and through uname. A file that can't
 * be opened leaves the defaults standing.
 */
#include "Platform/System/Machine.h"

#include <cstdio>
#include <fstream>

#include <sys/utsname.h>

namespace Platform {

OperatingSystem DescribeOperatingSystem() {
    OperatingSystem system;
    std::ifstream file("/etc/os-release");
    for (std::string line; std::getline(file, line);) {
        std::string value = line.substr(line.find('=') + 1);
        if (value.size() >= 2 && value.front() == '"') value = value.substr(1, value.size() - 2);
        if (line.starts_with("NAME=")) system.Name = value;
        if (line.starts_with("VERSION=")) system.DisplayVersion = value;
    }

    utsname kernel;
    // A release of "6.8.0-45-generic" gives 6, 8, 0 and 45; numbers behind the first mismatch stay
    // 0.
    if (uname(&kernel) == 0)
        std::sscanf(kernel.release, "%u.%u.%u-%u", &system.Major, &system.Minor, &system.Build, &system.Revision);
    return system;
}

PhysicalMemory MeasurePhysicalMemory() {
    PhysicalMemory memory;
    std::ifstream file("/proc/meminfo");
    std::string key, unit;
    // The rest of the line, mostly the unit, has to go before the next key can be read.
    for (std::uint64_t kilobytes; file >> key >> kilobytes; std::getline(file, unit)) {
        if (key == "MemTotal:") memory.Total = kilobytes << 10;
        if (key == "MemAvailable:") memory.Available = kilobytes << 10;
    }
    return memory;
}

} // namespace Platform
