/*
 * Assembles a binary glTF file in memory, so that tests need no model files. Data goes into one
 * shared buffer, each piece gets a view, and the numbers of the resulting accessors or views are
 * put into the caller's own JSON. All data therefore has to be added before that JSON is written
 * and handed to Write, which joins everything and changes nothing in the writer.
 */
#pragma once

#include <fmt/format.h>

#include <cstring>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {

/// Writes small glTF files for tests: its functions add numbers to the buffer and give the accessor that reads them.
class GltfWriter {
public:
    int Floats(const char* type, const std::vector<float>& numbers) {
        constexpr int kFloat = 5126;
        const std::string_view name = type;
        // The digit in "VEC3" is the width, but the 4 in "MAT4" stands for 16 numbers. 21 floats
        // as VEC3 make 7 elements.
        const std::size_t width = name == "SCALAR" ? 1 : name == "MAT4" ? 16 : static_cast<std::size_t>(type[3] - '0');
        return Add(numbers.data(), numbers.size() * sizeof(float), numbers.size() / width, kFloat, type);
    }
    int Indices(const std::vector<std::uint16_t>& indices) {
        constexpr int kUnsignedShort = 5123;
        return Add(indices.data(), indices.size() * sizeof(std::uint16_t), indices.size(), kUnsignedShort, "SCALAR");
    }
    /// Corners that lie in the origin but for those with these indices.
    int SparseCorners(int count, const std::vector<std::uint16_t>& indices, const std::vector<float>& corners) {
        const int names = AddView(indices.data(), indices.size() * sizeof(std::uint16_t));
        // An accessor without a view of its own reads as zeros, and the sparse part replaces the
        // listed corners. glTF wants those indices in rising order.
        m_Accessors.push_back(fmt::format(
            R"({{"componentType":5126,"count":{},"type":"VEC3","sparse":{{"count":{},"indices":{{"bufferView":{},
                 "componentType":5123}},"values":{{"bufferView":{}}}}}}})",
            count, indices.size(), names, AddView(corners.data(), corners.size() * sizeof(float))));
        return static_cast<int>(m_Accessors.size()) - 1;
    }
    /// The view on a file within the file.
    int Embed(std::string_view bytes) { return AddView(bytes.data(), bytes.size()); }

    /// The binary form, with further members such as meshes and nodes.
    std::string Write(std::string_view members) const {
        // The members follow a comma, so they can't be empty and come without outer braces.
        std::string json = fmt::format(
            R"({{"asset":{{"version":"2.0"}},"buffers":[{{"byteLength":{}}}],"bufferViews":[{}],"accessors":[{}],{}}})",
            m_Buffer.size(), fmt::join(m_Views, ","), fmt::join(m_Accessors, ","), members);
        // Chunks have to end on a multiple of four, and JSON may be filled only with spaces: 61
        // characters become 64. AddView has already filled the buffer.
        json.resize((json.size() + 3) / 4 * 4, ' ');
        std::string file = "glTF";
        const auto word = [&file](std::size_t number) {
            const auto value = static_cast<std::uint32_t>(number);
            file.append(reinterpret_cast<const char*>(&value), sizeof value);
        };
        word(2);
        // 28 is the file header of 12 bytes and two chunk headers of 8.
        word(28 + json.size() + m_Buffer.size());
        word(json.size());
        file += "JSON" + json;
        word(m_Buffer.size());
        // The length is given because the name ends in a zero byte, which would otherwise be lost.
        return file + std::string("BIN\0", 4) + m_Buffer;
    }

private:
    int AddView(const void* bytes, std::size_t size) {
        // Before the append, while the size of the buffer is still the offset of the new bytes.
        // The length leaves out the filling.
        m_Views.push_back(fmt::format(R"({{"buffer":0,"byteOffset":{},"byteLength":{}}})", m_Buffer.size(), size));
        m_Buffer.append(static_cast<const char*>(bytes), size);
        // Lets the next view start on a multiple of four, as floats need: three indices take 6
        // bytes and are filled to 8.
        m_Buffer.resize((m_Buffer.size() + 3) / 4 * 4);
        return static_cast<int>(m_Views.size()) - 1;
    }
    int Add(const void* bytes, std::size_t size, std::size_t count, int component, const char* type) {
        const int view = AddView(bytes, size);
        m_Accessors.push_back(fmt::format(R"({{"bufferView":{},"componentType":{},"count":{},"type":"{}"}})", view,
                                          component, count, type));
        return static_cast<int>(m_Accessors.size()) - 1;
    }

    // The lists hold finished JSON objects. Their position is the number given to callers, so they
    // may only grow at the end.
    std::string m_Buffer;
    std::vector<std::string> m_Views, m_Accessors;
};

} // namespace Engine
