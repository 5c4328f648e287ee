/*
 * Builds a minidump in memory and then writes it to a file. DumpFile grows one string of bytes and
 * gives back the place of what was added, so data goes in before the record that names it, and the
 * table of streams comes last. Threads are found through /proc, their stacks are copied with
 * ReadMemory, and the dynamic linker lists the modules. The crash's registers are stored once, for
 * both the crashed thread's record and the exception.
 */
#include "Platform/System/Crash.h"
#include "Platform/System/Files.h"
#include "Platform/System/Process.h"
#include "Platform/System/Processor.h"
#include "Platform/System/SafeMemory.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <ctime>
#include <fstream>
#include <iterator>
#include <vector>

#include <elf.h>
#include <link.h>

/// Where the program's first stack begins, by the C library.
extern "C" void* __libc_stack_end; // NOLINT(bugprone-reserved-identifier)

namespace Platform {

namespace {

constexpr std::size_t kStackBytes = 256 << 10; ///< Kept of each thread's stack, from its inner end.

// The file's records, as debuggers read them.
#pragma pack(push, 4)
struct Location {
    std::uint32_t Size = 0, Offset = 0;
};
// Address is where the bytes lay in the process, Data where they lie in the file.
struct MemoryRange {
    std::uint64_t Address = 0;
    Location Data;
};
struct Header {
    char Magic[4] = {'M', 'D', 'M', 'P'};
    std::uint32_t Version = 0xA793, StreamCount = 0, Streams = 0, Checksum = 0, Time = 0;
    std::uint64_t Flags = 0;
};
struct Stream {
    std::uint32_t Type = 0;
    Location Data;
};
struct ThreadRecord {
    std::uint32_t Id = 0, SuspendCount = 0, PriorityClass = 0, Priority = 0;
    std::uint64_t Environment = 0;
    MemoryRange Stack;
    Location Context;
};
struct ThreadNameRecord {
    std::uint32_t Id = 0;
    std::uint64_t Name = 0;
};
// 8 + 16 + 52 + 16 + 16 make 108 bytes. Without the packing, Reserved would move up to a multiple
// of 8 and the record would take 112, which shifts all later ones in the list.
struct ModuleRecord {
    std::uint64_t Address = 0;
    std::uint32_t Size = 0, Checksum = 0, Time = 0, Name = 0;
    std::uint32_t FileVersion[13] = {};
    Location BuildId, Miscellaneous;
    std::uint64_t Reserved[2] = {};
};
struct ExceptionStream {
    std::uint32_t ThreadId = 0, Alignment = 0;
    std::uint32_t Code = 0, Flags = 0;
    std::uint64_t Inner = 0, Address = 0;
    std::uint32_t InformationCount = 0, Alignment2 = 0;
    std::uint64_t Information[15] = {};
    Location Context;
};
struct SystemStream {
    std::uint16_t Architecture = 9, Level = 0, Revision = 0; ///< 9: x64.
    std::uint8_t Processors = 0, ProductType = 1;
    std::uint32_t Major = 0, Minor = 0, Build = 0, Platform = 0x8201; ///< Linux.
    std::uint32_t ServicePack = 0;
    std::uint16_t Suite = 0, Reserved = 0;
    std::uint64_t Features[3] = {};
};
struct Context {
    std::uint64_t Homes[6] = {};
    std::uint32_t Parts = 0x100003; ///< Control and integer registers.
    std::uint32_t FloatControl = 0;
    std::uint16_t Segments[6] = {0x33, 0x2B, 0x2B, 0x2B, 0x2B, 0x2B};
    std::uint32_t Flags = 0;
    std::uint64_t Debug[6] = {};
    // In the order of Crash::Registers, so that they can be copied as one block: 4 is the stack
    // pointer, 16 the instruction pointer.
    std::uint64_t Registers[17] = {};
    std::uint64_t Vectors[122] = {};
};
#pragma pack(pop)
static_assert(sizeof(Header) == 32 && sizeof(ThreadRecord) == 48 && sizeof(ModuleRecord) == 108);
static_assert(sizeof(ExceptionStream) == 168 && sizeof(SystemStream) == 56 && sizeof(Context) == 1232);

// Six numbers of four bytes make the 24 in Size, so there is no padding to pack away.
struct ProcessStream {
    std::uint32_t Size = 24, Known = 1; ///< 1: only the id is known.
    std::uint32_t ProcessId = 0, Times[3] = {};
};
enum StreamType {
    kThreads = 3,
    kModules = 4,
    kMemory = 5,
    kException = 6,
    kSystem = 7,
    kProcess = 15,
    kThreadNames = 24
};

/// The file as it grows. What is added gets its place, which other records then name.
class DumpFile {
public:
    template <typename Record>
    Location Add(const Record& record) {
        return AddBytes(&record, sizeof record);
    }
    Location AddBytes(const void* data, std::size_t size) {
        // Records begin at multiples of 8: after 33 bytes the next one starts at 40, with zeros
        // between.
        m_Bytes.resize((m_Bytes.size() + 7) & ~std::size_t{7});
        const Location place{static_cast<std::uint32_t>(size), static_cast<std::uint32_t>(m_Bytes.size())};
        m_Bytes.append(static_cast<const char*>(data), size);
        return place;
    }

    // In two-byte characters; names here are plain ASCII but for rare paths, whose other bytes become "?".
    std::uint32_t AddText(const std::string& text) {
        std::string record(4, '\0');
        // Counts bytes, without the closing zero: "main" gives 8, and its record takes 4 + 8 + 2 =
        // 14.
        const auto length = static_cast<std::uint32_t>(text.size() * 2);
        std::memcpy(record.data(), &length, sizeof length);
        for (const char c : text) record.append({static_cast<unsigned char>(c) < 0x80 ? c : '?', '\0'});
        record.append(2, '\0');
        return AddBytes(record.data(), record.size()).Offset;
    }

    // A count, then the records.
    template <typename Record>
    void AddList(std::uint32_t type, const std::vector<Record>& records) {
        const auto count = static_cast<std::uint32_t>(records.size());
        // Joined in one string first: two calls of AddBytes could leave a gap between the count
        // and the records.
        std::string list(reinterpret_cast<const char*>(&count), sizeof count);
        list.append(reinterpret_cast<const char*>(records.data()), records.size() * sizeof(Record));
        AddStream(type, AddBytes(list.data(), list.size()));
    }
    void AddStream(std::uint32_t type, const Location& place) { m_Streams.push_back({type, place}); }

    // Comes once and last: the number of streams and the place of their table are known only now,
    // and the bytes are moved out to the caller.
    std::string Finish() {
        Header header;
        header.StreamCount = static_cast<std::uint32_t>(m_Streams.size());
        header.Streams = AddBytes(m_Streams.data(), m_Streams.size() * sizeof(Stream)).Offset;
        header.Time = static_cast<std::uint32_t>(std::time(nullptr));
        std::memcpy(m_Bytes.data(), &header, sizeof header);
        return std::move(m_Bytes);
    }

private:
    // Room for the header is taken from the start, so places given out earlier stay right when
    // Finish fills it in.
    std::string m_Bytes = std::string(sizeof(Header), '\0');
    std::vector<Stream> m_Streams;
};

// The stack from its inner end outwards, as far as it can be read. Beyond the first thread's stack lie the program's
// arguments and environment: the player's passwords, which no dump may carry to anybody.
MemoryRange AddStack(DumpFile& dump, std::uint64_t pointer) {
    constexpr std::size_t kPage = 4096;
    const auto end = reinterpret_cast<std::uint64_t>(__libc_stack_end);
    std::string bytes;
    while (bytes.size() < kStackBytes && pointer + bytes.size() < end) {
        const std::uint64_t address = pointer + bytes.size();
        char page[kPage];
        // Goes up to the next page border, so that an unreadable page doesn't cost the readable
        // bytes before it. From 0x1F80 the first piece has 0x80 bytes, the next ones 4096, until
        // the end is nearer.
        const std::size_t size = std::min(kPage - address % kPage, end - address);
        if (!ReadMemory(address, page, size)) break;
        bytes.append(page, size);
    }
    // With nothing readable the size stays 0, by which AddThreads keeps the stack out of the
    // memory list.
    return {pointer, bytes.empty() ? Location() : dump.AddBytes(bytes.data(), bytes.size())};
}

// A thread that waits in the system tells where it does: "number arguments... stack instruction".
Context ContextOf(const std::filesystem::path& thread) {
    std::ifstream file(thread / "syscall");
    std::vector<std::string> words{std::istream_iterator<std::string>(file), {}};
    Context context;
    // A thread that isn't blocked has just "running" there, and its registers stay 0. One blocked
    // outside a system call has -1, stack and instruction, so three words are enough.
    if (words.size() >= 3) {
        context.Registers[4] = std::strtoull(words[words.size() - 2].c_str(), nullptr, 16);
        context.Registers[16] = std::strtoull(words.back().c_str(), nullptr, 16);
    }
    return context;
}

void AddThreads(DumpFile& dump, const Crash& crash, const Location& crashContext) {
    std::vector<ThreadRecord> threads;
    std::vector<ThreadNameRecord> names;
    std::vector<MemoryRange> stacks;
    std::error_code error;
    for (std::filesystem::directory_iterator entry("/proc/self/task", error), end; !error && entry != end;
         entry.increment(error)) {
        ThreadRecord thread;
        thread.Id = static_cast<std::uint32_t>(std::strtoul(entry->path().filename().c_str(), nullptr, 10));
        // The crashed thread is waiting in the crash handling by now, and its file would tell of
        // that place. Its registers come from the crash instead.
        const Context context = thread.Id == crash.ThreadId ? Context() : ContextOf(entry->path());
        const bool isCrashed = thread.Id == crash.ThreadId;
        thread.Context = isCrashed ? crashContext : dump.Add(context);
        thread.Stack = AddStack(dump, isCrashed ? crash.Registers[4] : context.Registers[4]);
        threads.push_back(thread);
        if (thread.Stack.Data.Size > 0) stacks.push_back(thread.Stack);

        std::string name;
        std::getline(std::ifstream(entry->path() / "comm"), name);
        names.push_back({thread.Id, dump.AddText(name)});
    }
    dump.AddList(kThreads, threads);
    dump.AddList(kThreadNames, names);
    dump.AddList(kMemory, stacks);
}

struct ModuleList {
    DumpFile& Dump;
    std::vector<ModuleRecord> Modules;
};

// The linker's build id, one of the module's notes, leads debuggers to the right symbols.
void AddBuildId(DumpFile& dump, const char* notes, std::size_t size, ModuleRecord& module) {
    // Name and description are each filled up to 4 bytes: with a name of 4 and an id of 20, the
    // note takes 12 + 4 + 20 = 36.
    const auto aligned = [](std::size_t length) { return (length + 3) & ~std::size_t{3}; };
    ElfW(Nhdr) note;
    while (size >= sizeof note) {
        std::memcpy(&note, notes, sizeof note);
        const std::size_t name = aligned(note.n_namesz), whole = sizeof note + name + aligned(note.n_descsz);
        // Lengths that reach beyond the notes end the search. This also keeps the subtraction
        // below from wrapping around.
        if (whole > size) return;
        if (note.n_type == NT_GNU_BUILD_ID && note.n_namesz == 4) {
            std::string id = "LEpB";
            id.append(notes + sizeof note + name, note.n_descsz);
            module.BuildId = dump.AddBytes(id.data(), id.size());
            return;
        }
        notes += whole;
        size -= whole;
    }
}

int AddModule(dl_phdr_info* info, std::size_t, void* data) {
    ModuleList& list = *static_cast<ModuleList*>(data);
    ModuleRecord module;
    // A module without loaded parts leaves first above last and is passed over below.
    std::uint64_t first = ~0ull, last = 0;
    for (int i = 0; i < info->dlpi_phnum; ++i) {
        const ElfW(Phdr)& part = info->dlpi_phdr[i];
        if (part.p_type == PT_LOAD) {
            first = std::min(first, part.p_vaddr);
            // The range spans the gaps too: parts at 0 with 0x1000 bytes and at 0x3000 with 0x500
            // give a size of 0x3500.
            last = std::max(last, part.p_vaddr + part.p_memsz);
        }
        if (part.p_type == PT_NOTE)
            AddBuildId(list.Dump, reinterpret_cast<const char*>(info->dlpi_addr + part.p_vaddr), part.p_memsz, module);
    }
    if (first > last) return 0;

    std::error_code ignored;
    std::string name = info->dlpi_name;
    // The linker lists the main program without a name.
    if (name.empty()) name = std::filesystem::read_symlink("/proc/self/exe", ignored).string();
    module.Address = info->dlpi_addr + first;
    module.Size = static_cast<std::uint32_t>(last - first);
    module.Name = list.Dump.AddText(name);
    list.Modules.push_back(module);
    // Anything but 0 would end the walk through the modules.
    return 0;
}

} // namespace

int WriteMinidump(const std::filesystem::path& path, const Crash& crash) {
    DumpFile dump;
    SystemStream system;
    // The field has one byte, in which 256 would become 0.
    system.Processors = static_cast<std::uint8_t>(std::min(LogicalProcessorCount(), 255));
    dump.AddStream(kSystem, dump.Add(system));
    ProcessStream process;
    process.ProcessId = ProcessId();
    dump.AddStream(kProcess, dump.Add(process));

    Context context;
    std::copy(crash.Registers.begin(), crash.Registers.end(), context.Registers);
    context.Flags = crash.Flags;
    const Location contextPlace = dump.Add(context);
    AddThreads(dump, crash, contextPlace);

    // When the program ended itself, crash.Exception was never filled in. The crashed thread's
    // context still shows the place.
    if (crash.Cause == FatalCause::None) {
        ExceptionStream exception;
        exception.ThreadId = crash.ThreadId;
        exception.Code = static_cast<std::uint32_t>(crash.Signal); // What debuggers expect in this system's dumps.
        exception.Address = reinterpret_cast<std::uint64_t>(crash.Exception.Address);
        exception.InformationCount = static_cast<std::uint32_t>(crash.Exception.InformationCount);
        std::copy(crash.Exception.Information.begin(), crash.Exception.Information.end(), exception.Information);
        exception.Context = contextPlace;
        dump.AddStream(kException, dump.Add(exception));
    }

    ModuleList modules{dump, {}};
    dl_iterate_phdr(AddModule, &modules);
    dump.AddList(kModules, modules.Modules);

    ExclusiveFile file;
    int error = file.Create(path);
    // Finish takes the bytes away, so all streams must be in by now. The first error skips the
    // remaining steps and goes to the caller.
    if (error == 0) error = file.Write(dump.Finish());
    if (error == 0) error = file.Flush();
    return error;
}

} // namespace Platform
