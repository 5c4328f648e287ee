/*
 * Copies and clears buffers and textures in plain memory, with the work split into rows or byte
 * shares for the worker pool. A copy turns each end into a common picture of data pointer, pitches
 * and extent, clips the box against both, and then either decodes compressed blocks or moves rows
 * unchanged. A clear encodes one texel and repeats it over clipped rectangles. The pool returns
 * after the last row is done, so the lambdas may refer to locals of their caller.
 */
#include "Platform/Direct3D12/Transfers.h"

#include "Platform/Direct3D12/BlockCompression.h"
#include "Platform/Direct3D12/ResourceImpl.h"
#include "Platform/Direct3D12/Texels.h"

#include <algorithm>

namespace SoftwareDevice {

namespace {

/// Bytes that are worth a worker of their own.
constexpr UINT64 kShare = 256 * 1024;

/// Runs work(row) for every row, a few rows together.
template <typename Work>
void ForRows(WorkerPool& workers, UINT rows, UINT64 rowBytes, const Work& work) {
    // Narrow rows are bundled until they make up a share: rows of 4096 bytes go 64 at a time, rows
    // of 1 MiB singly. The inner maximum avoids a division by zero, the outer one keeps clamp's
    // upper bound from falling below its lower bound when there are no rows.
    const UINT grain = UINT(std::clamp<UINT64>(kShare / std::max<UINT64>(rowBytes, 1), 1, std::max(rows, 1u)));
    workers.Run(rows, grain, [&](UINT row, unsigned) { work(row); });
}

/// A texture or a stretch of a buffer, as rows of texels or blocks.
struct Rows {
    std::byte* Data = nullptr;
    UINT64 RowPitch = 0, SlicePitch = 0;
    UINT Width = 0, Height = 0, Depth = 0; ///< in texels
    DXGI_FORMAT Format = DXGI_FORMAT_UNKNOWN;
    // Stays at the largest value for textures, so that the range checks in CopyTexture only ever
    // turn down rows on the buffer's side.
    UINT64 Size = ~UINT64(0); ///< of the buffer, from Data on

    explicit Rows(const Command::CopyTexture::Place& place) {
        Resource& resource = *place.Where;
        if (place.IsBuffer) {
            const D3D12_SUBRESOURCE_FOOTPRINT& f = place.Footprint.Footprint;
            Format = f.Format;
            Width = f.Width, Height = f.Height, Depth = f.Depth;
            // Rounds up to whole block rows, as the row pitch of a compressed format spans one row
            // of blocks: a height of 10 with blocks of 4 gives 3 rows.
            const UINT rows = (f.Height + GetFormatFacts(Format).BlockSize - 1) / GetFormatFacts(Format).BlockSize;
            RowPitch = f.RowPitch;
            SlicePitch = RowPitch * rows;
            // An offset behind the end is pulled back to it. The subtraction for Size then can't
            // wrap, and a Size of 0 makes the copy skip each row that has bytes.
            const UINT64 offset = std::min(place.Footprint.Offset, resource.GetSize());
            Data = resource.GetData() + offset;
            Size = resource.GetSize() - offset;
        } else {
            const UINT levels = resource.GetDescription().MipLevels;
            // Subresources count through the levels of one slice before the next slice begins:
            // with 5 levels, number 12 is level 2 of slice 2.
            const TextureLevel& level = resource.GetLevels()[place.Subresource % levels];
            Format = resource.GetDescription().Format;
            Data = resource.GetSlice(place.Subresource % levels, place.Subresource / levels);
            Width = level.Width, Height = level.Height, Depth = level.Depth;
            RowPitch = level.RowPitch;
            SlicePitch = level.SlicePitch;
        }
    }
};

} // namespace

void CopyBytes(std::byte* to, const std::byte* from, UINT64 bytes, WorkerPool& workers) {
    // Rounded up, so that the last share takes the remainder: 600 KiB become shares of 256, 256
    // and 88 KiB. No bytes give no shares.
    const UINT shares = UINT((bytes + kShare - 1) / kShare);
    workers.Run(shares, 1, [&](UINT i, unsigned) {
        std::memcpy(to + i * kShare, from + i * kShare, std::min(kShare, bytes - i * kShare));
    });
}

void CopyWhole(const Resource& to, const Resource& from, WorkerPool& workers) {
    // Both have the same description, and so the same layout.
    CopyBytes(to.GetData(), from.GetData(), std::min(to.GetSize(), from.GetSize()), workers);
}

void CopyTexture(const Command::CopyTexture& copy, WorkerPool& workers) {
    const Rows to(copy.To), from(copy.From);
    D3D12_BOX box = {0, 0, 0, from.Width, from.Height, from.Depth};
    if (copy.HasBox) box = copy.Box;
    // Must come before the subtractions below, which are unsigned and would wrap. A start exactly
    // on the edge passes and leaves an extent of 0.
    if (copy.X > to.Width || copy.Y > to.Height || copy.Z > to.Depth) return;
    // Both edges of the box are clipped to the source, then the extent to the room left in the
    // target. With a source 100 wide, a box from 80 to 120 and a target 64 wide written from 50,
    // that is min(100 - 80, 64 - 50) = 14.
    const UINT width = std::min(std::min(box.right, from.Width) - std::min(box.left, from.Width), to.Width - copy.X);
    const UINT height =
        std::min(std::min(box.bottom, from.Height) - std::min(box.top, from.Height), to.Height - copy.Y);
    const UINT depth = std::min(std::min(box.back, from.Depth) - std::min(box.front, from.Depth), to.Depth - copy.Z);
    if (width > to.Width || height > to.Height || depth > to.Depth) return;

    const FormatFacts& facts = GetFormatFacts(from.Format);
    // Block-compressed texels lie decoded in textures: they are decoded on their way in from a buffer.
    if (const BlockDecoder decode = copy.From.IsBuffer ? GetBlockDecoder(from.Format) : nullptr) {
        // One row of work is a row of blocks, four texels high. Its weight is four times the bytes
        // it writes, so workers take fewer at once than in a plain copy: at a width of 256 up to
        // 16 block rows.
        ForRows(workers, (height + 3) / 4 * depth, UINT64(width) * 64, [&](UINT row) {
            // Splits the running number into slice and first texel row. For a height of 10 there
            // are 3 block rows to a slice, so row 4 is z = 1, y = 4.
            const UINT z = row / ((height + 3) / 4), y = row % ((height + 3) / 4) * 4;
            // Box coordinates are in texels but the source is laid out in blocks, hence the
            // divisions by 4. Here facts.Bytes is the size of a block.
            const UINT64 source =
                (box.front + z) * from.SlicePitch + (box.top + y) / 4 * from.RowPitch + box.left / 4 * facts.Bytes;
            // A partly used last block is read in full and so counts in full: a width of 10 needs
            // 3 blocks. A row that doesn't fit in the buffer is left out as a whole.
            if (source + UINT64(width + 3) / 4 * facts.Bytes > from.Size) return;
            for (UINT x = 0; x < width; x += 4) {
                UINT texels[16];
                decode(from.Data + source + x / 4 * facts.Bytes, texels);
                // The decoder yields all 16 texels, of which just those inside the copied area may
                // be written. At a width of 10 the block at x = 8 gives 2 columns.
                const UINT columns = std::min(4u, width - x), rows = std::min(4u, height - y);
                for (UINT i = 0; i < rows; ++i)
                    std::memcpy(to.Data + (copy.Z + z) * to.SlicePitch + (copy.Y + y + i) * to.RowPitch +
                                    (copy.X + x) * 4,
                                texels + i * 4, columns * 4);
            }
        });
        return;
    }
    if (facts.BlockSize > 1 && copy.To.IsBuffer) return;

    const UINT bytes = GetStoredBytes(from.Format);
    // Texels are moved without conversion, so the formats may differ but not the size of a stored
    // texel.
    if (bytes != GetStoredBytes(to.Format)) return;
    const UINT64 rowBytes = UINT64(width) * bytes;
    // Without height or depth there are no rows, and the divisions by height are never reached.
    ForRows(workers, height * depth, rowBytes, [&](UINT row) {
        const UINT z = row / height, y = row % height;
        const UINT64 source =
            (box.front + z) * from.SlicePitch + (box.top + y) * from.RowPitch + UINT64(box.left) * bytes;
        const UINT64 target = (copy.Z + z) * to.SlicePitch + (copy.Y + y) * to.RowPitch + UINT64(copy.X) * bytes;
        // Each row is checked by itself: when a buffer is too short, the rows that fit are still
        // copied.
        if (source + rowBytes <= from.Size && target + rowBytes <= to.Size)
            std::memcpy(to.Data + target, from.Data + source, rowBytes);
    });
}

// ---- Clears ------------------------------------------------------------------------------------------------------

namespace {

/// Fills a rectangle of one slice with a texel.
void Fill(WorkerPool& workers, std::byte* data, UINT64 rowPitch, D3D12_RECT rect, UINT width, UINT height,
          const std::byte* texel, UINT bytes) {
    rect = {std::max(rect.left, 0), std::max(rect.top, 0), std::min(rect.right, INT(width)),
            std::min(rect.bottom, INT(height))};
    // A texel size of 0 has to stop here, or the loop below would never advance and the division
    // after it would fail.
    if (rect.left >= rect.right || rect.top >= rect.bottom || bytes == 0) return;

    // A stretch that holds whole texels of any size and is long enough to copy fast.
    alignas(64) std::byte pattern[192];
    for (UINT i = 0; i + bytes <= sizeof(pattern); i += bytes) std::memcpy(pattern + i, texel, bytes);
    // The part of the pattern that ends on a texel boundary. Sizes of 1, 2, 4, 8, 12 and 16 bytes
    // use all 192.
    const UINT whole = UINT(sizeof(pattern)) / bytes * bytes;
    const UINT64 rowBytes = UINT64(rect.right - rect.left) * bytes;
    ForRows(workers, UINT(rect.bottom - rect.top), rowBytes, [&](UINT row) {
        std::byte* to = data + UINT64(UINT(rect.top) + row) * rowPitch + UINT64(rect.left) * bytes;
        UINT64 left = rowBytes;
        for (; left >= whole; left -= whole, to += whole) std::memcpy(to, pattern, whole);
        // The remainder is a multiple of the texel size too, as both the row and the stretch are.
        // 100 texels of 4 bytes take two stretches and then 16 bytes.
        std::memcpy(to, pattern, left);
    });
}

/// The format of unsigned integers with as many components of the same size.
DXGI_FORMAT GetIntegerFormat(const FormatFacts& facts) {
    // Picks by the bytes per component: 8 bytes in 4 components give 2, and so R16G16B16A16_UINT.
    // Three components get the four-component format, of which Fill uses just the first
    // facts.Bytes bytes.
    switch (facts.Bytes / std::max<UINT>(facts.Components, 1)) {
    case 1:
        return facts.Components == 1   ? DXGI_FORMAT_R8_UINT
               : facts.Components == 2 ? DXGI_FORMAT_R8G8_UINT
                                       : DXGI_FORMAT_R8G8B8A8_UINT;
    case 2:
        return facts.Components == 1   ? DXGI_FORMAT_R16_UINT
               : facts.Components == 2 ? DXGI_FORMAT_R16G16_UINT
                                       : DXGI_FORMAT_R16G16B16A16_UINT;
    default:
        return facts.Components == 1   ? DXGI_FORMAT_R32_UINT
               : facts.Components == 2 ? DXGI_FORMAT_R32G32_UINT
                                       : DXGI_FORMAT_R32G32B32A32_UINT;
    }
}

} // namespace

void ClearWritable(const Command::ClearWritable& clear, const D3D12_RECT* rects, WorkerPool& workers) {
    const ResourceView& view = clear.View;
    const auto format = DXGI_FORMAT(view.Format);
    if (view.Kind == Platform::Shaders::ViewKind::Buffer) {
        // Raw and structured buffers are filled with the first value.
        std::byte texel[16];
        const UINT bytes = format ? GetFormatFacts(format).Bytes : 4;
        if (format)
            EncodeTexel(format, clear.Bits, texel);
        else
            std::memcpy(texel, clear.Bits, 4);
        // The buffer is treated as an image one texel high, so the row pitch of 0 is never put to
        // use and the calling thread fills it alone. Bytes behind the last whole texel stay as
        // they are.
        if (bytes) Fill(workers, view.Data, 0, {0, 0, INT(view.Size / bytes), 1}, view.Size / bytes, 1, texel, bytes);
        return;
    }
    if (!view.Levels) return;

    const TextureLevel& level = view.Levels[0];
    std::byte texel[16];
    const FormatFacts& facts = GetFormatFacts(format);
    // Integers clear a target of floats bit by bit.
    const bool isInteger = facts.Kind == ComponentKind::Uint || facts.Kind == ComponentKind::Sint;
    EncodeTexel(clear.Integer && !isInteger ? GetIntegerFormat(facts) : format, clear.Bits, texel);
    const D3D12_RECT whole = {0, 0, INT(level.Width), INT(level.Height)};
    for (UINT slice = 0; slice < view.SliceCount; ++slice)
        for (UINT i = 0; i < std::max(clear.Rects, 1u); ++i)
            Fill(workers, level.Data + (view.FirstSlice + slice) * level.SlicePitch, level.RowPitch,
                 clear.Rects ? rects[i] : whole, level.Width, level.Height, texel, facts.Bytes);
}

} // namespace SoftwareDevice
