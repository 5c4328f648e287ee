#pragma once

#include <chrono>
#include <cstdint>

/// The processor's time that a part of the game takes, for the report at a run's end.
///
///     const CostMeter::Scope scope(m_Cost); // until the block ends
class CostMeter {
public:
    class Scope {
    public:
        explicit Scope(CostMeter& meter) : m_Meter(meter) {}
        ~Scope() {
            m_Meter.Milliseconds +=
                std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - m_Start).count();
            ++m_Meter.Times;
        }
        Scope(const Scope&) = delete;
        Scope& operator=(const Scope&) = delete;

    private:
        CostMeter& m_Meter;
        const std::chrono::steady_clock::time_point m_Start = std::chrono::steady_clock::now();
    };

    double Milliseconds = 0;
    std::uint64_t Times = 0;
};
