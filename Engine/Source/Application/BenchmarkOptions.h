#pragma once

#include "Benchmarking/BenchmarkPlan.h"

#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace Engine {

/// What the command line asks of a benchmark.
struct BenchmarkOptions {
    BenchmarkPreset Preset;
    bool StartsAtOnce = false; ///< Nobody has to choose anything any more.
};

/// Reads --benchmark[=quick|full] and the options that change its plan: --benchmark-tests=a,b,
/// --benchmark-caps=30,60,0, --benchmark-warmup=SECONDS, --benchmark-measure=SECONDS and --benchmark-resolution=WxH.
/// `valueOf` gives what follows a prefix on the command line. Values that make no sense are told in `problems` and left
/// out.
BenchmarkOptions ReadBenchmarkOptions(const std::function<std::optional<std::string>(std::string_view)>& valueOf,
                                      std::vector<std::string>& problems);

} // namespace Engine
