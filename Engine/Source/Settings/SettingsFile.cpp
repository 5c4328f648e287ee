/*
 * Reads the settings document from disk, falling back to a backup copy, and writes it back in a
 * background thread when its text has changed. Changes are found by serializing the document and
 * comparing the text with what was saved, is pending or has failed. A save is begun by StartSave
 * and its result collected by FinishSave, which must happen before the next one begins because
 * both use the same text and future.
 */
#include "Settings/SettingsFile.h"

#include "Core/CommandLine.h"
#include "Core/Files.h"
#include "Core/Log.h"
#include "Core/UnreadFile.h"
#include "Platform/System/Threads.h"

#include <algorithm>
#include <utility>

namespace Engine {

namespace {

/// The fault continues a line that begins with the file's name.
std::optional<JsonValue> ParseSettings(std::string_view text, int& version, std::string& fault) {
    // Stands for text that parses but holds something else, such as an array.
    std::string error = "not a JSON object";
    std::optional<JsonValue> document = JsonValue::Parse(text, &error);
    if (!document || !document->IsObject()) {
        fault = fmt::format(" is broken ({})", error);
        return std::nullopt;
    }
    const JsonVersion found = CheckJsonVersion(*document, "settings file", SettingsFile::kVersion, &error);
    if (!found.Ok) {
        fault = ": " + error;
        return std::nullopt;
    }
    // Written only on success, so a failed parse leaves the caller's number alone.
    version = found.Version;
    return document;
}

} // namespace

bool UsesSavedSettings() {
    constexpr std::string_view kFresh[] = {"--capture",  "--capture-ui", "--capture-video",
                                           "--showcase", "--benchmark",  "--default-settings"};
    return std::none_of(std::begin(kFresh), std::end(kFresh), CommandLine::Has);
}

bool SettingsFile::Load(const std::filesystem::path& path) {
    m_Path = path;
    Document = JsonValue::MakeObject();
    m_Unread = false;
    m_SavedText.clear();

    std::optional<std::string> text = ReadFile(path);
    if (!text) {
        Log(LogLevel::Info, LogCategory::Core, "No settings file yet ({}): using the defaults", ToUtf8(path));
        return false;
    }
    // Kept as read, even if broken or old. A document that was migrated or came from the backup
    // serializes differently, and so counts as unsaved.
    m_SavedText = std::move(*text);

    std::string fault;
    int version = 0;
    std::optional<JsonValue> document = ParseSettings(m_SavedText, version, fault);
    if (!document) {
        m_Unread = true;
        // The backup's own fault is dropped: the warning below tells what is wrong with the main
        // file.
        std::string ignored;
        if (const auto backup = ReadBackup(path)) document = ParseSettings(*backup, version, ignored);
        Log(LogLevel::Warn, LogCategory::Core, "The settings file {}{}: using {}", ToUtf8(path), fault,
            document ? "the copy from before its last change" : "the defaults");
        if (!document) return false;
    }
    if (version < kVersion && Migrate) {
        Migrate(*document, version);
        // Set after the migration, and needed in the document itself: Serialize copies the
        // document's members after setting the version.
        document->Set("version", kVersion);
        Log(LogLevel::Info, LogCategory::Core, "Settings file version {} migrated to {}", version, kVersion);
    }
    Document = std::move(*document);
    Log(LogLevel::Info, LogCategory::Core, "Loaded settings from {}", ToUtf8(path));
    return true;
}

std::string SettingsFile::Serialize(const JsonValue& document) {
    JsonValue root = JsonValue::MakeObject();
    root.Set("version", kVersion);
    for (const auto& [name, value] : document.AsObject()) root.Set(name, value);
    return root.Dump();
}

void SettingsFile::StartSave(std::string text) {
    m_SavingText = std::move(text);
    // The thread works on copies of the path, text and flag, so the document may go on changing
    // while the disk is busy.
    m_Save = std::async(std::launch::async, [path = m_Path, text = m_SavingText, wasReadable = !m_Unread] {
        Platform::BeginThread("Settings");
        std::string error;
        const bool saved = ReplacePlayerFile(path, text, wasReadable, &error);
        if (saved)
            Log(LogLevel::Info, LogCategory::Core, "Saved settings to {}", ToUtf8(path));
        else
            Log(LogLevel::Error, LogCategory::Core, "Could not save the settings: {}", error);
        return saved;
    });
}

void SettingsFile::FinishSave() {
    if (!m_Save.valid()) return;
    // Blocks until the thread is done, and leaves the future invalid, so that a result is handled
    // once.
    if (!m_Save.get()) {
        // An empty m_FailedText means that the save before this one didn't fail; only the first
        // failure in a row raises the flag.
        Untold = Untold || m_FailedText.empty(); // once is enough
        m_FailedText = std::move(m_SavingText);
        return;
    }
    m_SavedText = std::move(m_SavingText);
    m_FailedText.clear();
    Untold = m_Unread = false;
}

void SettingsFile::SavePeriodically(float elapsed, float delay) {
    if (!Enabled || m_Path.empty()) return;
    // A wait of zero seconds just polls. Without it FinishSave would hold up the frame until the
    // disk is done.
    if (m_Save.valid() && m_Save.wait_for(std::chrono::seconds(0)) != std::future_status::ready) return;
    FinishSave();

    std::string text = Serialize(Document);
    if (text == m_SavedText) { // or again: nothing is unsaved
        m_PendingText.clear();
        m_FailedText.clear();
        Untold = false;
    } else if (text == m_FailedText) {
        // The text that failed isn't tried again by itself; a different one goes through the usual
        // rest first.
        m_PendingText.clear();
    } else if (text != m_PendingText) {
        // Each further change restarts the rest. With a delay of 2 and calls 0.5 apart, the save
        // starts at the fourth call after the last change.
        m_PendingText = std::move(text);
        m_PendingTime = 0;
    } else if ((m_PendingTime += elapsed) >= delay) {
        StartSave(std::exchange(m_PendingText, {}));
    }
}

void SettingsFile::SaveNow() {
    if (!Enabled || m_Path.empty()) return;
    // Waits for a running save first, so that the comparison below uses its outcome. A text that
    // failed before gets another try here.
    FinishSave();
    std::string text = Serialize(Document);
    if (text == m_SavedText) return;
    StartSave(std::move(text));
    // Waits for the disk, so the save has ended, well or not, on return.
    FinishSave();
}

} // namespace Engine
