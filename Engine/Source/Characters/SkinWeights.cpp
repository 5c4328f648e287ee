/*
 * Loads skin weights from a binary file and fits them to a skeleton. After a tag and a version the
 * file holds a table of joint names, then the vertices, whose joint numbers point into that table.
 * ReadSkinWeightsFile checks lengths and joint numbers before it hands anything out.
 * BindSkinWeights then goes by the names to replace those numbers with the skeleton's own, so the
 * two may order their joints differently.
 */
#include "Characters/SkinWeights.h"

#include "Core/Files.h"

#include <fmt/format.h>

#include <cmath>
#include <cstring>

namespace Engine {

namespace {

constexpr std::uint32_t kVersion = 1;
constexpr std::uint32_t kMostJointNames = 65536; // vertices can't name more

/// Reads little-endian values off a file's bytes. Past the end it gives nothing, then and ever after.
class ByteReader {
public:
    explicit ByteReader(std::string_view bytes) : m_Bytes(bytes) {}

    // The count has 64 bits so that a size multiplied out from file data doesn't wrap before it is
    // compared. A failure empties the view, which makes later reads of a number fail too.
    std::optional<std::string_view> Take(std::uint64_t count) {
        if (count > m_Bytes.size()) {
            m_Bytes = {};
            return std::nullopt;
        }
        const std::string_view taken = m_Bytes.substr(0, static_cast<std::size_t>(count));
        m_Bytes.remove_prefix(taken.size());
        return taken;
    }
    template <typename Number>
    std::optional<Number> Read() {
        const auto bytes = Take(sizeof(Number));
        if (!bytes) return std::nullopt;
        Number number;
        // Copied, since a number may lie unaligned in the file.
        std::memcpy(&number, bytes->data(), sizeof number);
        return number;
    }

private:
    std::string_view m_Bytes;
};

/// False when the file ends too early.
bool ReadContents(ByteReader& bytes, SkinWeights& weights) {
    const auto jointCount = bytes.Read<std::uint32_t>();
    for (std::uint32_t i = 0; i < jointCount.value_or(0); ++i) {
        const auto length = bytes.Read<std::uint16_t>();
        const auto name = length ? bytes.Take(*length) : std::nullopt;
        if (!name) return false;
        // Names past the limit are still read over, because the vertices come after them.
        if (i < kMostJointNames) weights.JointNames.emplace_back(*name);
    }
    const auto vertexCount = bytes.Read<std::uint32_t>();
    const auto vertices = bytes.Take(sizeof(VertexWeights) * std::uint64_t{vertexCount.value_or(0)});
    // A missing count became 0 above, and taking 0 bytes succeeds, so the counts need a check of
    // their own.
    if (!jointCount || !vertexCount || !vertices) return false;
    // Memory is set aside only once the file has proved to hold this many vertices.
    weights.Vertices.resize(*vertexCount);
    if (!vertices->empty()) std::memcpy(weights.Vertices.data(), vertices->data(), vertices->size());
    return true;
}

// Slots without a positive weight may name any joint, as they move nothing.
bool HasKnownJoints(const SkinWeights& weights) {
    for (const VertexWeights& vertex : weights.Vertices)
        for (int slot = 0; slot < 4; ++slot)
            if (vertex.Weights[slot] > 0 && vertex.Joints[slot] >= weights.JointNames.size()) return false;
    return true;
}

} // namespace

std::optional<SkinWeights> ReadSkinWeightsFile(const std::filesystem::path& path, std::string* error) {
    const std::string name = ToUtf8(path);
    const auto fail = [&](std::string message) {
        if (error) *error = std::move(message);
        return std::nullopt;
    };
    const std::optional<std::string> file = ReadFile(path);
    if (!file) return fail("can't read " + name);
    ByteReader bytes(*file);
    if (bytes.Take(4) != "CHWT") return fail(name + " isn't a weights file");
    // A file that ends before its version counts as version 0 and fails here.
    if (const std::uint32_t version = bytes.Read<std::uint32_t>().value_or(0); version != kVersion)
        return fail(fmt::format("{}: version {} (this build reads {})", name, version, kVersion));

    SkinWeights weights;
    if (!ReadContents(bytes, weights)) return fail(name + " is cut short");
    if (!HasKnownJoints(weights)) return fail(name + ": a joint index out of range");
    return weights;
}

std::vector<VertexWeights> BindSkinWeights(const SkinWeights& weights, const Skeleton& skeleton) {
    std::vector<std::int32_t> joints;
    joints.reserve(weights.JointNames.size());
    // A name that the skeleton lacks gives a negative number, and the loop below skips its slots.
    for (const std::string& name : weights.JointNames) joints.push_back(skeleton.FindJoint(name));

    std::vector<VertexWeights> bound;
    bound.reserve(weights.Vertices.size());
    for (const VertexWeights& vertex : weights.Vertices) {
        VertexWeights& result = bound.emplace_back();
        float sum = 0;
        for (int slot = 0; slot < 4; ++slot) {
            const std::uint16_t index = vertex.Joints[slot];
            // Written as a negation, the weight test also skips NaN.
            if (index >= joints.size() || joints[index] < 0 || !(vertex.Weights[slot] > 0)) continue;
            result.Joints[slot] = static_cast<std::uint16_t>(joints[index]);
            sum += result.Weights[slot] = vertex.Weights[slot];
        }
        // Catches vertices with no slot left and sums that overflowed.
        if (!(sum > 0) || !std::isfinite(sum)) {
            result = FollowJoint(0);
            continue;
        }
        // Makes up for skipped joints: if 0.6 and 0.3 remain of 0.6, 0.3 and 0.1, dividing by 0.9
        // gives about 0.67 and 0.33.
        for (float& weight : result.Weights) weight /= sum;
    }
    return bound;
}

} // namespace Engine
