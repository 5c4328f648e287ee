#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

namespace SoftwareDevice {

/// A thread for what needn't be done at once. Starting one for each small job would take as long as the job.
class SideThread {
public:
    SideThread();
    ~SideThread();

    /// Has the work done soon, after what it was given before.
    void Run(std::function<void()> work);

private:
    void ThreadMain();

    std::mutex m_Mutex;
    std::condition_variable m_Changed;
    std::function<void()> m_Work;
    bool m_Stop = false;
    std::thread m_Thread;
};

} // namespace SoftwareDevice
