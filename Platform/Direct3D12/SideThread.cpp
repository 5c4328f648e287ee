/*
 * Runs jobs one after another on one long-lived thread. Run hands over through a slot for a single
 * job and blocks while an earlier one still lies there unstarted.
 */
#include "Platform/Direct3D12/SideThread.h"

#include "Platform/Direct3D12/WorkerPool.h"
#include "Platform/System/Threads.h"

#include <utility>

namespace SoftwareDevice {

SideThread::SideThread() : m_Thread([this] { ThreadMain(); }) {}

SideThread::~SideThread() {
    {
        std::lock_guard lock(m_Mutex);
        m_Stop = true;
    }
    m_Changed.notify_all();
    m_Thread.join();
}

void SideThread::Run(std::function<void()> work) {
    {
        std::unique_lock lock(m_Mutex);
        m_Changed.wait(lock, [&] { return !m_Work; });
        m_Work = std::move(work);
    }
    m_Changed.notify_all();
}

void SideThread::ThreadMain() {
    Platform::BeginThread("Ray scene");
    FlushDenormals();
    std::unique_lock lock(m_Mutex);
    while (true) {
        m_Changed.wait(lock, [&] { return m_Stop || m_Work; });
        // A stop ends the loop only once the slot is empty, so a job handed over before
        // destruction still runs.
        if (!m_Work) return;
        const auto work = std::exchange(m_Work, {});
        lock.unlock();
        m_Changed.notify_all();
        work();
        lock.lock();
    }
}

} // namespace SoftwareDevice
