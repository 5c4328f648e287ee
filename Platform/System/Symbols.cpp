/*
 * Turns code addresses into readable text. The dynamic linker tells which module holds an address,
 * and the symbol table in that module's ELF file tells the function. Each module's file is mapped
 * and searched for its table once, then kept in a map shared by all threads under a lock. Where a
 * step finds nothing, the text falls back from function to module and offset, and from there to
 * the bare address.
 */
#include "Platform/System/Crash.h"
#include "Platform/System/Files.h"

#include <fmt/format.h>

#include <cstdlib>
#include <map>
#include <memory>
#include <mutex>
#include <optional>

#include <cxxabi.h>
#include <dlfcn.h>
#include <elf.h>
#include <link.h>

namespace Platform {

namespace {

struct CodePlace {
    std::filesystem::path Module;
    std::uint64_t Offset = 0; ///< From the module's first byte in memory.
};

std::optional<CodePlace> FindModule(const void* address) {
    Dl_info info;
    link_map* map = nullptr;
    if (!dladdr1(address, &info, reinterpret_cast<void**>(&map), RTLD_DL_LINKMAP) || !info.dli_fname)
        return std::nullopt;

    // The program itself may have been started by a relative name.
    std::error_code ignored;
    std::filesystem::path file = info.dli_fname;
    // The linker's entry for the main program has an empty name, which tells it from the
    // libraries.
    if (map && !*map->l_name) file = std::filesystem::read_symlink("/proc/self/exe", ignored);
    return CodePlace{file, reinterpret_cast<std::uint64_t>(address) - reinterpret_cast<std::uint64_t>(info.dli_fbase)};
}

/// The functions named in a module's file, also those that it doesn't export.
class ModuleSymbols {
public:
    explicit ModuleSymbols(const std::filesystem::path& path) {
        if (m_File.Open(path) != 0 || m_File.Size() < sizeof(Elf64_Ehdr)) return;
        const auto& header = At<Elf64_Ehdr>(0);
        if (std::string_view(reinterpret_cast<const char*>(header.e_ident), SELFMAG) != ELFMAG) return;
        // In a file of this type symbol values are absolute addresses; in libraries and
        // position-independent programs they count from the load base. DescribeStackFrame picks
        // the number to look up accordingly.
        m_IsFixed = header.e_type == ET_EXEC;

        for (int i = 0; i < header.e_shnum; ++i) {
            const std::uint64_t offset = header.e_shoff + static_cast<std::uint64_t>(i) * sizeof(Elf64_Shdr);
            if (!Holds(offset, sizeof(Elf64_Shdr))) return;
            const auto& section = At<Elf64_Shdr>(offset);
            // The full table wins wherever it stands, as it also names local functions; the
            // dynamic one is taken only while there is no other.
            const bool isBetter = section.sh_type == SHT_SYMTAB || (section.sh_type == SHT_DYNSYM && !m_Symbols);
            // A symbol table's sh_link is the index of the section that holds its names.
            const std::uint64_t names = header.e_shoff + section.sh_link * sizeof(Elf64_Shdr);
            // A table that reaches beyond the file is passed over, and an earlier choice stays in
            // force.
            if (!isBetter || !Holds(section.sh_offset, section.sh_size) || !Holds(names, sizeof(Elf64_Shdr))) continue;
            m_Symbols = &At<Elf64_Sym>(section.sh_offset);
            m_Count = section.sh_size / sizeof(Elf64_Sym);
            m_Names = At<Elf64_Shdr>(names).sh_offset;
        }
    }

    // "Walk(float)+0x12", or nothing.
    std::string Describe(std::uint64_t offset) const {
        // A call that never returns may be the last thing in its function: the return address then lies right behind.
        const Elf64_Sym* found = nullptr;
        // With a function at 0x100 of size 0x20, offset 0x110 lies inside and ends the search.
        // Offset 0x120 lies just behind: the function is remembered, but the search goes on, and
        // one that starts at 0x120 and has a size takes its place.
        for (std::size_t i = 0; i < m_Count; ++i) {
            const Elf64_Sym& symbol = m_Symbols[i];
            if (ELF64_ST_TYPE(symbol.st_info) != STT_FUNC || offset < symbol.st_value ||
                offset > symbol.st_value + symbol.st_size || !Holds(m_Names + symbol.st_name, 1))
                continue;
            found = &symbol;
            if (offset < symbol.st_value + symbol.st_size) break;
        }
        if (!found) return {};
        const char* name = &At<char>(m_Names + found->st_name);
        // Names that aren't mangled, such as those of C functions, give null and are shown as they
        // are. The result comes from malloc, hence the free.
        const std::unique_ptr<char, decltype(&std::free)> readable(abi::__cxa_demangle(name, nullptr, nullptr, nullptr),
                                                                   &std::free);
        return fmt::format("{}+0x{:X}", readable ? readable.get() : name, offset - found->st_value);
    }

    bool IsFixed() const { return m_IsFixed; }

private:
    // Comparing with what is left after the offset avoids the sum of both, which could wrap around
    // for huge values from the file.
    bool Holds(std::uint64_t offset, std::uint64_t size) const {
        return offset <= m_File.Size() && size <= m_File.Size() - offset;
    }
    template <typename Record>
    const Record& At(std::uint64_t offset) const {
        return *reinterpret_cast<const Record*>(m_File.Data() + offset);
    }

    MappedFile m_File;
    // Points into the mapped file, so it is valid only as long as m_File is.
    const Elf64_Sym* m_Symbols = nullptr;
    std::size_t m_Count = 0;
    std::uint64_t m_Names = 0;
    bool m_IsFixed = false;
};

} // namespace

std::string DescribeCodeAddress(const void* address) {
    const std::optional<CodePlace> place = FindModule(address);
    if (!place) return fmt::format("0x{:X}", reinterpret_cast<std::uint64_t>(address));
    return fmt::format("{}+0x{:X}", place->Module.filename().string(), place->Offset);
}

std::string DescribeStackFrame(const void* address) {
    const std::optional<CodePlace> place = FindModule(address);
    if (!place) return "? " + DescribeCodeAddress(address);

    static std::mutex mutex;
    static std::map<std::filesystem::path, ModuleSymbols> modules;
    // Held through the lookup as well as the insertion, so only one thread at a time maps a file
    // or searches its symbols.
    const std::scoped_lock lock(mutex);
    // The constructor runs only for a module not seen before. One whose file couldn't be read
    // stays in the map without symbols and isn't tried again.
    const ModuleSymbols& symbols = modules.try_emplace(place->Module, place->Module).first->second;
    const std::string function =
        symbols.Describe(symbols.IsFixed() ? reinterpret_cast<std::uint64_t>(address) : place->Offset);
    return function.empty() ? DescribeCodeAddress(address)
                            : fmt::format("{}!{}", place->Module.filename().string(), function);
}

} // namespace Platform
