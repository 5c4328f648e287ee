/*
 * Writes a film of H.264 video and AAC stereo sound to an MP4 file, encoding on a thread of its
 * own. The calls must come in order: Create, both tracks, BeginWriting, then pictures and sound,
 * and Finish at the end. Pictures and sound pass through one queue in order of arrival. While the
 * encoder's thread runs, it alone writes to the file; Finish joins it before it writes the rest
 * itself. The first failure is kept, ends the film and is what later calls return.
 */
#include "Platform/Video/ClipWriter.h"

#include "Platform/System/Threads.h"
#include "Platform/Video/Libav.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <vector>

namespace Platform {

namespace {

// The unit of the callers' times, 100 ns: 10,000,000 ticks are a second.
constexpr AVRational kTicks{1, 10'000'000};
// Bounds the memory for raw pictures when encoding is slower than the caller, who then waits.
constexpr std::size_t kMostWaiting = 8; // pictures

} // namespace

class ClipWriter::Impl {
public:
    Impl() { SilenceLibav(); }

    ~Impl() {
        // The thread uses the file, so it must end before the file is closed. Without a Finish
        // before, what is queued is still encoded, but the film gets no trailer.
        StopEncoding();
        Close();
    }

    int Create(const std::filesystem::path& path) {
        m_Path = path;
        const std::string url = LibavUrl(path);
        int result = avformat_alloc_output_context2(&m_File, nullptr, "mp4", url.c_str());
        if (result >= 0) result = avio_open(&m_File->pb, url.c_str(), AVIO_FLAG_WRITE);
        // Set only once the file is open for writing, so that Discard never deletes one that
        // couldn't be opened.
        m_Created = result >= 0;
        return result;
    }

    int AddVideo(const VideoFormat& format) {
        const AVCodec* encoder = avcodec_find_encoder(AV_CODEC_ID_H264);
        if (!encoder) return AVERROR_ENCODER_NOT_FOUND;
        m_Video.Codec.reset(avcodec_alloc_context3(encoder));
        AVCodecContext& codec = *m_Video.Codec;
        codec.width = static_cast<int>(format.Width);
        codec.height = static_cast<int>(format.Height);
        codec.pix_fmt = AV_PIX_FMT_NV12;
        codec.profile = FF_PROFILE_H264_HIGH;
        codec.bit_rate = format.Bitrate;
        // One unit is one picture, so timestamps count pictures.
        codec.time_base = {1, static_cast<int>(format.FrameRate)};
        codec.framerate = {static_cast<int>(format.FrameRate), 1};
        codec.gop_size = static_cast<int>(format.FrameRate); // players jump to any second
        codec.sample_aspect_ratio = {1, 1};
        codec.color_range = AVCOL_RANGE_MPEG;
        codec.colorspace = AVCOL_SPC_BT709;
        codec.color_primaries = AVCOL_PRI_BT709;
        codec.color_trc = AVCOL_TRC_BT709;
        return AddStream(m_Video);
    }

    int AddAudio(const AudioFormat& format) {
        const AVCodec* encoder = avcodec_find_encoder(AV_CODEC_ID_AAC);
        if (!encoder) return AVERROR_ENCODER_NOT_FOUND;
        m_Audio.Codec.reset(avcodec_alloc_context3(encoder));
        AVCodecContext& codec = *m_Audio.Codec;
        // One plane per channel, which is why WriteSound splits the interleaved samples.
        codec.sample_fmt = AV_SAMPLE_FMT_FLTP;
        codec.sample_rate = static_cast<int>(format.SampleRate);
        codec.ch_layout = AV_CHANNEL_LAYOUT_STEREO;
        codec.bit_rate = format.Bitrate;
        codec.time_base = {1, codec.sample_rate};
        return AddStream(m_Audio);
    }

    int BeginWriting() {
        // The header describes all tracks, so both must have been added, and it must stand before
        // any packet. The thread starts only when that worked.
        if (const int result = avformat_write_header(m_File, nullptr); result < 0) return result;
        m_Thread = std::thread([this] { Encode(); });
        return 0;
    }

    /// A picture of the film's size, to be filled and queued.
    FrameOwner MakePicture(std::int64_t time) const {
        FrameOwner picture(av_frame_alloc());
        if (!picture) return picture;
        const AVCodecContext& codec = *m_Video.Codec;
        picture->format = codec.pix_fmt;
        picture->width = codec.width;
        picture->height = codec.height;
        // At 60 pictures a second, a time of 5,000,000 ticks becomes picture 30.
        picture->pts = av_rescale_q(time, kTicks, codec.time_base);
        if (av_frame_get_buffer(picture.get(), 0) < 0) picture.reset();
        return picture;
    }

    VideoResult Queue(FrameOwner picture) {
        std::unique_lock lock(m_Mutex);
        // A failure ends the wait too; otherwise the caller could hang on an encoder that has
        // stopped.
        m_Changed.wait(lock, [this] { return m_Pictures < kMostWaiting || m_Failure.Failed(); });
        if (m_Failure.Failed()) return m_Failure;
        // Raised here and lowered only after encoding, so the picture in work still counts against
        // the limit.
        ++m_Pictures;
        m_Waiting.push_back({std::move(picture), {}, 0});
        m_Changed.notify_all();
        return {};
    }

    VideoResult Queue(std::int64_t time, std::span<const std::int16_t> samples) {
        std::lock_guard lock(m_Mutex);
        if (m_Failure.Failed()) return m_Failure;
        // Sound is copied, as the span belongs to the caller. It never waits for room and doesn't
        // count as a picture.
        m_Waiting.push_back({nullptr, {samples.begin(), samples.end()}, time});
        m_Changed.notify_all();
        return {};
    }

    VideoResult Finish() {
        // After the join the queue is empty and this thread has codecs, file and failure to
        // itself, so what follows needs no lock.
        StopEncoding();
        if (m_Failure.Failed()) return m_Failure;
        // The order matters: the last short block of sound must reach the codec before the codecs
        // are emptied, and all packets must be written before the trailer.
        int result = WriteSound(true);
        if (result >= 0) result = Write(m_Video, nullptr);
        if (result >= 0) result = Write(m_Audio, nullptr);
        if (result >= 0) result = av_write_trailer(m_File);
        // Closing writes out what is still buffered, so it can be the first to fail, for instance
        // on a full disk. It is done in any case, but an earlier failure takes precedence.
        const int closed = Close();
        return Check(result < 0 ? result : closed);
    }

    /// Ends the film at its first failure, and gives that.
    VideoResult Check(int result) {
        if (result < 0) {
            NoteFailure(result);
            if (!m_Thread.joinable()) Discard(); // else the encoder does, which may be writing
        }
        std::lock_guard lock(m_Mutex);
        return m_Failure;
    }

private:
    void NoteFailure(int result) {
        std::lock_guard lock(m_Mutex);
        // Later failures are mostly consequences, so the first stays. The notification wakes both
        // a caller waiting for room and an encoder waiting for work.
        if (!m_Failure.Failed()) m_Failure = VideoResult::From(result);
        m_Changed.notify_all();
    }

    /// On a full disk others need the room.
    void Discard() {
        // Closed before the removal. Only a regular file is removed, so a device or pipe given as
        // the path stays.
        Close();
        std::error_code ignored;
        if (m_Created && std::filesystem::is_regular_file(m_Path, ignored)) std::filesystem::remove(m_Path, ignored);
    }

    struct Track {
        CodecOwner Codec;
        AVStream* Stream = nullptr; ///< The file's.
    };
    /// A picture or some sound.
    struct Sample {
        FrameOwner Picture;
        std::vector<std::int16_t> Sound;
        std::int64_t Time = 0;
    };

    int AddStream(Track& track) {
        AVCodecContext& codec = *track.Codec;
        // MP4 keeps the codec's setup data in its header instead of in the stream. The flag takes
        // effect only if set before the codec is opened.
        codec.flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
        if (const int result = avcodec_open2(&codec, nullptr, nullptr); result < 0) return result;
        track.Stream = avformat_new_stream(m_File, nullptr);
        if (!track.Stream) return AVERROR(ENOMEM);
        // Only a wish: writing the header may choose another unit, which is why Write converts
        // each packet's times.
        track.Stream->time_base = codec.time_base;
        track.Stream->avg_frame_rate = codec.framerate;
        return avcodec_parameters_from_context(track.Stream->codecpar, &codec);
    }

    void StopEncoding() {
        // Makes a second call harmless, such as the destructor's after Finish.
        if (!m_Thread.joinable()) return;
        {
            std::lock_guard lock(m_Mutex);
            m_Ending = true;
            m_Changed.notify_all();
        }
        m_Thread.join();
    }

    int Close() {
        // Null after the first close, so closing again does nothing and succeeds.
        if (!m_File) return 0;
        const int result = m_File->pb ? avio_closep(&m_File->pb) : 0;
        avformat_free_context(m_File);
        m_File = nullptr;
        return result;
    }

    // ---- On the encoder's thread ----

    void Encode() {
        BeginThread("Film");
        std::unique_lock lock(m_Mutex);
        while (true) {
            // The tests below set the priority: a failure drops what is queued, while an ending
            // first works through the queue and leaves the file open for Finish.
            m_Changed.wait(lock, [this] { return !m_Waiting.empty() || m_Ending || m_Failure.Failed(); });
            if (m_Failure.Failed()) break;
            if (m_Waiting.empty()) return;
            Sample sample = std::move(m_Waiting.front());
            m_Waiting.pop_front();
            // Encoding runs without the lock, so callers can queue more meanwhile.
            lock.unlock();
            const int result = sample.Picture ? Write(m_Video, sample.Picture.get()) : TakeSound(sample);
            if (result < 0) NoteFailure(result);
            lock.lock();
            // Lowered even when encoding failed; the notification then lets a waiting caller go
            // on.
            if (sample.Picture) --m_Pictures;
            m_Changed.notify_all();
        }
        // Reached only after a failure. Nobody will encode these any more, and the file is removed
        // outside the lock.
        m_Waiting.clear();
        lock.unlock();
        Discard();
    }

    int TakeSound(const Sample& sample) {
        // Only sound that meets an empty buffer sets the clock; further pieces follow on without a
        // gap, whatever their time. At 48,000 Hz, 5,000,000 ticks become sample 24,000.
        if (m_Sound.empty()) m_SoundTime = av_rescale_q(sample.Time, kTicks, m_Audio.Codec->time_base);
        m_Sound.insert(m_Sound.end(), sample.Sound.begin(), sample.Sound.end());
        return WriteSound(false);
    }

    /// The codec takes sound in blocks of its own size; only the last may be shorter.
    int WriteSound(bool all) {
        // The codec's frame size, known once it is open, counts samples per channel; stereo needs
        // twice as many values.
        const std::size_t block = static_cast<std::size_t>(m_Audio.Codec->frame_size) * 2;
        std::size_t done = 0;
        int result = 0;
        // With a frame size of 1024 a block has 2048 values: of 5000, two blocks are written and
        // 904 stay. At the end these make a last frame of 452 samples per channel.
        while (result >= 0 && (m_Sound.size() - done >= block || (all && done < m_Sound.size()))) {
            const std::size_t count = std::min(block, m_Sound.size() - done) / 2;
            FrameOwner frame(av_frame_alloc());
            frame->format = m_Audio.Codec->sample_fmt;
            frame->ch_layout = m_Audio.Codec->ch_layout;
            frame->sample_rate = m_Audio.Codec->sample_rate;
            frame->nb_samples = static_cast<int>(count);
            frame->pts = m_SoundTime;
            if (result = av_frame_get_buffer(frame.get(), 0); result < 0) break;
            for (std::size_t channel = 0; channel < 2; ++channel) {
                float* target = reinterpret_cast<float*>(frame->data[channel]);
                for (std::size_t i = 0; i < count; ++i)
                    target[i] = static_cast<float>(m_Sound[done + i * 2 + channel]) / 32768;
            }
            done += count * 2;
            m_SoundTime += static_cast<std::int64_t>(count);
            result = Write(m_Audio, frame.get());
        }
        // Removed in one go after the loop, so the rest is moved to the front once and not for
        // each block.
        m_Sound.erase(m_Sound.begin(), m_Sound.begin() + static_cast<std::ptrdiff_t>(done));
        return result;
    }

    /// Without a frame, what the codec still holds.
    int Write(Track& track, const AVFrame* frame) {
        // A null frame tells the codec that no more will come, and the loop then collects all it
        // has held back.
        int result = avcodec_send_frame(track.Codec.get(), frame);
        while (result >= 0) {
            result = avcodec_receive_packet(track.Codec.get(), m_Packet.get());
            // The codec wants more input or is empty: both are the normal end, not failures.
            if (result == AVERROR(EAGAIN) || result == AVERROR_EOF) return 0;
            if (result < 0) break;
            av_packet_rescale_ts(m_Packet.get(), track.Codec->time_base, track.Stream->time_base);
            m_Packet->stream_index = track.Stream->index;
            // Holds packets back as needed to put both tracks in order of time. It takes over the
            // packet's data and leaves the packet blank for the next round.
            result = av_interleaved_write_frame(m_File, m_Packet.get());
        }
        return result;
    }

    std::filesystem::path m_Path;
    bool m_Created = false;
    // Owned; Close frees it and sets it to null.
    AVFormatContext* m_File = nullptr;
    Track m_Video, m_Audio;
    PacketOwner m_Packet{av_packet_alloc()};
    std::vector<std::int16_t> m_Sound; ///< Not yet a whole block.
    // Runs on with each block written, so timestamps follow the count of samples.
    std::int64_t m_SoundTime = 0;      ///< Of its first sample, in samples.

    std::thread m_Thread;
    std::mutex m_Mutex; ///< Guards what follows.
    std::condition_variable m_Changed;
    std::deque<Sample> m_Waiting;
    std::size_t m_Pictures = 0; ///< Waiting or being encoded.
    bool m_Ending = false;
    VideoResult m_Failure;
};

ClipWriter::ClipWriter() : m_Impl(std::make_unique<Impl>()) {}
ClipWriter::~ClipWriter() = default;

VideoResult ClipWriter::Create(const std::filesystem::path& path) {
    return m_Impl->Check(m_Impl->Create(path));
}

VideoResult ClipWriter::AddVideo(const VideoFormat& format) {
    return m_Impl->Check(m_Impl->AddVideo(format));
}

VideoResult ClipWriter::AddAudio(const AudioFormat& format) {
    return m_Impl->Check(m_Impl->AddAudio(format));
}

VideoResult ClipWriter::BeginWriting() {
    return m_Impl->Check(m_Impl->BeginWriting());
}

VideoResult ClipWriter::WritePicture(std::int64_t time, const std::function<void(const PicturePlanes&)>& fill) {
    FrameOwner picture = m_Impl->MakePicture(time);
    if (!picture) return m_Impl->Check(AVERROR(ENOMEM));
    // Filled on the caller's thread before the picture is queued. Rows may be longer than the
    // picture is wide, so the caller must step by the given line sizes.
    fill({picture->data[0], picture->data[1], static_cast<std::size_t>(picture->linesize[0]),
          static_cast<std::size_t>(picture->linesize[1])});
    // Ownership passes to the queue; the encoder's thread frees the picture after encoding it.
    return m_Impl->Queue(std::move(picture));
}

VideoResult ClipWriter::WriteSound(std::int64_t time, std::span<const std::int16_t> samples) {
    return m_Impl->Queue(time, samples);
}

VideoResult ClipWriter::Finish() {
    return m_Impl->Finish();
}

} // namespace Platform
