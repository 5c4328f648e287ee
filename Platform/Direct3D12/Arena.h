#pragma once

#include <cstddef>
#include <memory>
#include <vector>

namespace SoftwareDevice {

/// Memory that is handed out in pieces, each at the start of a cache line, and taken back all at once.
class Arena {
public:
    void* Allocate(std::size_t bytes) {
        bytes = (bytes + 63) & ~std::size_t(63);
        if (m_Used + bytes > m_Size) NextBlock(bytes);
        std::byte* result = m_Block + m_Used;
        // What follows may still lie in the caches of the cores that read it in the last round.
        constexpr std::size_t kAhead = 1024;
        if (bytes <= kAhead)
            for (std::size_t i = 0; i < bytes; i += 64) __builtin_prefetch(result + kAhead + i, 1);
        m_Used += bytes;
        return result;
    }
    template <typename T>
    T* Allocate(std::size_t count) {
        return static_cast<T*>(Allocate(count * sizeof(T)));
    }

    /// Everything handed out becomes invalid; the memory stays for the next round.
    void Reset() {
        m_Current = 0;
        m_Block = nullptr;
        m_Used = m_Size = 0;
    }

private:
    static constexpr std::size_t kBlockSize = 1 << 20;
    struct Free {
        void operator()(std::byte* memory) const { ::operator delete(memory, std::align_val_t(64)); }
    };
    struct Block {
        std::unique_ptr<std::byte, Free> Memory;
        std::size_t Size;
    };

    void NextBlock(std::size_t bytes) {
        while (m_Current < m_Blocks.size() && m_Blocks[m_Current].Size < bytes) ++m_Current;
        if (m_Current == m_Blocks.size()) {
            const std::size_t size = bytes > kBlockSize ? bytes : kBlockSize;
            m_Blocks.push_back(
                {std::unique_ptr<std::byte, Free>(static_cast<std::byte*>(::operator new(size, std::align_val_t(64)))),
                 size});
        }
        m_Block = m_Blocks[m_Current].Memory.get();
        m_Size = m_Blocks[m_Current++].Size;
        m_Used = 0;
    }

    std::vector<Block> m_Blocks;
    std::size_t m_Current = 0;
    std::byte* m_Block = nullptr;
    std::size_t m_Used = 0, m_Size = 0;
};

} // namespace SoftwareDevice
