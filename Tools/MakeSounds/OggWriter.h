#pragma once

#include <filesystem>
#include <vector>

/// Writes interleaved samples as Ogg Vorbis; quality from 0 to 10. False when the machine can't.
bool WriteOgg(const std::filesystem::path& path, const std::vector<float>& samples, int channels, int rate,
              float quality);
