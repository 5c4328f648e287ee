#pragma once

#include "Core/Json.h"

#include <filesystem>
#include <functional>
#include <future>
#include <string>

namespace Engine {

/// False for runs that neither read nor write the player's files: captures, benchmarks and "--default-settings".
bool UsesSavedSettings();

/// The player's settings: one JSON document, read at the start and written back, whole, when it has changed. Members
/// that nobody knows are kept.
class SettingsFile {
public:
    static constexpr int kVersion = 3;

    /// Changes a document of an older version in place.
    using Migration = std::function<void(JsonValue& document, int version)>;

    /// False, with the defaults in force and the reason in the log, when there is no file or this build can't read it.
    bool Load(const std::filesystem::path& path);
    /// The text of the file for a document.
    static std::string Serialize(const JsonValue& document);
    /// Saves a change that has rested for `delay` seconds, in the background: a slow disk must not hold up a frame.
    /// What couldn't be saved is tried again when something else has changed. `elapsed` is the time since the last
    /// call.
    void SavePeriodically(float elapsed, float delay);
    /// At the end of the run: saves what has changed.
    void SaveNow();

    /// Whether this run uses the file at all.
    bool Enabled = false;
    /// The player's changes aren't on the disk, and he hasn't been told.
    bool Untold = false;
    JsonValue Document = JsonValue::MakeObject();
    Migration Migrate;

    const std::filesystem::path& GetPath() const { return m_Path; }

private:
    void StartSave(std::string text);
    void FinishSave();

    std::filesystem::path m_Path;
    std::string m_SavedText, m_PendingText, m_SavingText;
    std::string m_FailedText; ///< Of the last save; empty when it went well.
    std::future<bool> m_Save; ///< Valid while a save is on its way.
    float m_PendingTime = 0;
    bool m_Unread = false; ///< There is a file that this build can't read. The first save keeps it.
};

} // namespace Engine
