/*
 * Encodes interleaved float samples as Vorbis in an Ogg container through FFmpeg. Encoder and
 * muxer are set up first; then blocks of samples are split by channel and sent to the encoder, and
 * after each block the finished packets go on to the muxer. The flag good links the steps: once it
 * is false no further block is made and no trailer is written, yet the clean-up still runs.
 */
#include "OggWriter.h"

#include <algorithm>
#include <cmath>
#include <memory>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/channel_layout.h>
#include <libavutil/opt.h>
}

bool WriteOgg(const std::filesystem::path& path, const std::vector<float>& samples, int channels, int rate,
              float quality) {
    const AVCodec* codec = avcodec_find_encoder_by_name("libvorbis");
    AVFormatContext* format = nullptr;
    if (!codec || avformat_alloc_output_context2(&format, nullptr, "ogg", path.c_str()) < 0) return false;
    format->flags |= AVFMT_FLAG_BITEXACT;
    AVCodecContext* coder = avcodec_alloc_context3(codec);
    coder->sample_rate = rate;
    coder->sample_fmt = AV_SAMPLE_FMT_FLTP;
    av_channel_layout_default(&coder->ch_layout, channels);
    coder->flags |= AV_CODEC_FLAG_QSCALE | AV_CODEC_FLAG_BITEXACT;
    // FFmpeg takes this quality in lambda units: FF_QP2LAMBDA is 118, so 5 becomes 590.
    coder->global_quality = static_cast<int>(std::lround(quality * FF_QP2LAMBDA));
    AVStream* stream = avformat_new_stream(format, codec);
    stream->time_base = {1, rate};

    // The order matters: opening the encoder makes the Vorbis headers that are copied to the
    // stream, and the muxer needs these and an open file.
    bool good =
        avcodec_open2(coder, codec, nullptr) >= 0 && avcodec_parameters_from_context(stream->codecpar, coder) >= 0 &&
        avio_open(&format->pb, path.c_str(), AVIO_FLAG_WRITE) >= 0 && avformat_write_header(format, nullptr) >= 0;
    AVPacket* packet = av_packet_alloc();
    const auto drain = [&] {
        while (avcodec_receive_packet(coder, packet) >= 0) {
            // Writing the header may have changed the stream's time base.
            av_packet_rescale_ts(packet, coder->time_base, stream->time_base);
            packet->stream_index = stream->index;
            good = av_interleaved_write_frame(format, packet) >= 0 && good;
        }
    };
    // An incomplete last frame is dropped: 7 samples in stereo make 3 frames.
    const std::size_t frames = samples.size() / static_cast<std::size_t>(channels);
    const std::size_t block = coder->frame_size > 0 ? static_cast<std::size_t>(coder->frame_size) : 1024;
    for (std::size_t done = 0; good && done < frames; done += block) {
        AVFrame* frame = av_frame_alloc();
        frame->nb_samples = static_cast<int>(std::min(block, frames - done));
        frame->format = coder->sample_fmt;
        frame->sample_rate = rate;
        av_channel_layout_copy(&frame->ch_layout, &coder->ch_layout);
        frame->pts = static_cast<std::int64_t>(done);
        good = av_frame_get_buffer(frame, 0) >= 0;
        // The encoder wants one plane per channel: in stereo, frame 3 of channel 1 is sample 7.
        for (int c = 0; good && c < channels; ++c)
            for (int i = 0; i < frame->nb_samples; ++i)
                reinterpret_cast<float*>(frame->data[c])[i] =
                    samples[(done + static_cast<std::size_t>(i)) * static_cast<std::size_t>(channels) +
                            static_cast<std::size_t>(c)];
        good = good && avcodec_send_frame(coder, frame) >= 0;
        av_frame_free(&frame);
        drain();
    }
    if (good) {
        // A null frame ends the input, so that the encoder releases what it held back; that must
        // be written before the trailer.
        avcodec_send_frame(coder, nullptr);
        drain();
        good = av_write_trailer(format) >= 0 && good;
    }
    av_packet_free(&packet);
    avcodec_free_context(&coder);
    if (format->pb) avio_closep(&format->pb);
    avformat_free_context(format);
    return good;
}
