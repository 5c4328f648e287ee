/*
 * Decodes a BMP file with libavcodec and turns its frame into tightly packed RGBA with libswscale.
 * The file's length field is checked first, then one packet with the whole file goes through the
 * decoder, and the size is checked again before the pixels are allocated. Failures end as an empty
 * result with a text in `error`.
 */
#include "Platform/Pictures/Formats.h"
#include "Platform/Video/Libav.h"

extern "C" {
#include <libswscale/swscale.h>
}

#include <algorithm>
#include <cstring>
#include <limits>

namespace Platform {

namespace {

struct ConverterFree {
    void operator()(SwsContext* converter) const { sws_freeContext(converter); }
};

/// Null when the file is damaged. Nothing is allocated for a picture with more pixels.
FrameOwner DecodeFrame(std::string_view file, std::uint64_t mostPixels) {
    SilenceLibav();
    const AVCodec* decoder = avcodec_find_decoder(AV_CODEC_ID_BMP);
    const CodecOwner codec(avcodec_alloc_context3(decoder));
    const PacketOwner packet(av_packet_alloc());
    FrameOwner frame(av_frame_alloc());
    // The packet size is an int, and the half leaves room for the padding that av_new_packet adds
    // after the data.
    if (!codec || !packet || !frame || file.size() > std::numeric_limits<int>::max() / 2) return nullptr;
    if (av_new_packet(packet.get(), static_cast<int>(file.size())) < 0) return nullptr;
    std::memcpy(packet->data, file.data(), file.size());

    // Both limits must be set before the codec opens. AV_EF_EXPLODE makes it fail on errors that
    // it would otherwise conceal.
    codec->max_pixels = static_cast<std::int64_t>(mostPixels);
    codec->err_recognition = AV_EF_EXPLODE;
    const bool isWhole = avcodec_open2(codec.get(), decoder, nullptr) >= 0 &&
                         avcodec_send_packet(codec.get(), packet.get()) >= 0 &&
                         avcodec_receive_frame(codec.get(), frame.get()) >= 0;
    return isWhole ? std::move(frame) : nullptr;
}

} // namespace

std::optional<Picture> DecodeBmp(std::string_view file, std::string& error) {
    // The file begins with its own length. The codec would show one that is cut short askew.
    std::uint32_t length = 0;
    // Bytes 2 to 5 hold the length. A shorter file leaves 0 here, which passes the test below and
    // is left to the decoder.
    if (file.size() >= 6) std::memcpy(&length, file.data() + 2, sizeof length);
    // 255 pixels from 2 bytes are 127.5 a byte, rounded up: 1000 bytes may hold 128000 pixels.
    const std::uint64_t mostPixels = file.size() * 128; // two bytes make a run of 255
    const FrameOwner frame = length <= file.size() ? DecodeFrame(file, std::min(mostPixels, kMostPixels)) : nullptr;
    if (!frame) {
        error = "the file is damaged, or its picture larger than it can hold";
        return std::nullopt;
    }

    std::optional<Picture> picture(std::in_place);
    picture->Width = static_cast<std::uint32_t>(frame->width);
    picture->Height = static_cast<std::uint32_t>(frame->height);
    // The decoder limited the product of the sides; this looks at the sides themselves.
    if (!CheckSize(picture->Width, picture->Height, mostPixels, error)) return std::nullopt;
    picture->Pixels.resize(std::size_t{4} * picture->Width * picture->Height);
    std::uint8_t* rows = picture->Pixels.data();
    const int pitch = 4 * frame->width;
    // Both sizes are the same, so this changes the pixel format and does not scale.
    const std::unique_ptr<SwsContext, ConverterFree> converter(
        sws_getContext(frame->width, frame->height, static_cast<AVPixelFormat>(frame->format), frame->width,
                       frame->height, AV_PIX_FMT_RGBA, SWS_POINT | SWS_ACCURATE_RND, nullptr, nullptr, nullptr));
    if (converter && sws_scale(converter.get(), frame->data, frame->linesize, 0, frame->height, &rows, &pitch) > 0)
        return picture;
    error = "its pixels are of an unknown kind";
    return std::nullopt;
}

} // namespace Platform
