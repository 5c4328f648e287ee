#pragma once

#include "Assets/BlockEncoder.h"

#include <cstddef>

// What the encoders share: a line through a block's colours, and the best ends for given places on it.
namespace Engine::BlockFit {

inline constexpr int kRefinements = 2;

inline Lanes Floor(Lanes v) {
    return _mm256_floor_ps(v.Register);
}
inline Lanes Clamp(Lanes v, float low, float high) {
    return Min(Max(v, low), high);
}
/// To the nearest whole number, halves up.
inline Lanes Round(Lanes v) {
    return Floor(v + 0.5f);
}

/// A colour of N channels.
template <std::size_t N>
using Color = std::array<Lanes, N>;

template <std::size_t N>
Lanes Dot(const Color<N>& a, const Color<N>& b) {
    Lanes sum = a[0] * b[0];
    for (std::size_t c = 1; c < N; ++c) sum += a[c] * b[c];
    return sum;
}

template <std::size_t N>
Color<N> MeanColor(const BlockTexels& texels) {
    Color<N> mean;
    for (std::size_t c = 0; c < N; ++c) {
        Lanes sum = 0;
        for (const Lanes value : texels[c]) sum += value;
        mean[c] = sum * (1.0f / 16);
    }
    return mean;
}

/// The direction in which the colours spread most, by power iteration. Zero when they are all the same.
template <std::size_t N>
Color<N> PrincipalAxis(const BlockTexels& texels, const Color<N>& mean) {
    std::array<Color<N>, N> covariance{};
    for (std::size_t row = 0; row < N; ++row) {
        for (std::size_t column = row; column < N; ++column) {
            Lanes sum = 0;
            for (std::size_t i = 0; i < 16; ++i)
                sum += (texels[row][i] - mean[row]) * (texels[column][i] - mean[column]);
            covariance[row][column] = covariance[column][row] = sum;
        }
    }

    // The row of the widest channel is never at right angles to the answer.
    Color<N> axis = covariance[0];
    Lanes widest = covariance[0][0];
    for (std::size_t row = 1; row < N; ++row) {
        const LaneMask wider = covariance[row][row] > widest;
        widest = Select(wider, covariance[row][row], widest);
        for (std::size_t c = 0; c < N; ++c) axis[c] = Select(wider, covariance[row][c], axis[c]);
    }

    LaneMask spreads = widest >= 1e-6f;
    for (int iteration = 0; iteration < 8; ++iteration) {
        Color<N> next;
        for (std::size_t row = 0; row < N; ++row) next[row] = Dot<N>(covariance[row], axis);
        const Lanes square = Dot<N>(next, next);
        spreads = spreads & (square >= 1e-12f);
        const Lanes length = SquareRoot(square);
        for (std::size_t c = 0; c < N; ++c) axis[c] = next[c] / length;
    }
    for (Lanes& value : axis) value = Select(spreads, value, 0);
    return axis;
}

/// The two ends of a block's line.
template <std::size_t N>
struct Ends {
    Color<N> Low, High;
};

/// The farthest places of the block's colours on their axis.
template <std::size_t N>
Ends<N> FitLine(const BlockTexels& texels) {
    const Color<N> mean = MeanColor<N>(texels);
    const Color<N> axis = PrincipalAxis<N>(texels, mean);
    Lanes lowest = 0, highest = 0;
    for (std::size_t i = 0; i < 16; ++i) {
        Color<N> offset;
        for (std::size_t c = 0; c < N; ++c) offset[c] = texels[c][i] - mean[c];
        const Lanes place = Dot<N>(offset, axis);
        lowest = Min(lowest, place);
        highest = Max(highest, place);
    }
    Ends<N> ends;
    for (std::size_t c = 0; c < N; ++c) {
        ends.Low[c] = Clamp(mean[c] + lowest * axis[c], 0, 255);
        ends.High[c] = Clamp(mean[c] + highest * axis[c], 0, 255);
    }
    return ends;
}

/// Least squares: the two ends that suit each texel's share of the first one best.
class Refit {
public:
    explicit Refit(const BlockChannel& shares) : m_Shares(shares) {
        Lanes first = 0, second = 0;
        for (const Lanes share : shares) {
            const Lanes rest = 1 - share;
            first += share * share;
            second += rest * rest;
            m_Both += share * rest;
        }
        m_First = first;
        m_Second = second;
        m_Determinant = second * first - m_Both * m_Both;
    }

    /// Not when all texels have the same share.
    LaneMask IsSolvable() const { return Absolute(m_Determinant) >= 1e-6f; }

    void Solve(const BlockChannel& values, Lanes& first, Lanes& second) const {
        Lanes firstSum = 0, secondSum = 0;
        for (std::size_t i = 0; i < 16; ++i) {
            firstSum += m_Shares[i] * values[i];
            secondSum += (1 - m_Shares[i]) * values[i];
        }
        first = Clamp((firstSum * m_Second - secondSum * m_Both) / m_Determinant, 0, 255);
        second = Clamp((secondSum * m_First - firstSum * m_Both) / m_Determinant, 0, 255);
    }

private:
    const BlockChannel& m_Shares;
    Lanes m_First, m_Second, m_Both = 0, m_Determinant;
};

} // namespace Engine::BlockFit
