/*
 * Saves a profile's changed key bindings to a JSON file of its own. SaveRebinds first finds out
 * whether the present file is one that this build can read, because a file that it can't read is
 * handled differently before being replaced or removed.
 */
#include "Controls/Rebinds.h"

#include "Mech/GameLog.h"

#include "Core/Files.h"
#include "Core/Json.h"
#include "Core/UnreadFile.h"
#include "Input/InputSystem.h"

#include <algorithm>
#include <system_error>

using Engine::JsonValue;

namespace {

/// Whether this build could have loaded the rebinds that it is about to replace.
bool WasReadable(const std::filesystem::path& file) {
    const std::optional<std::string> text = Engine::ReadFile(file);
    const std::optional<JsonValue> root = text ? JsonValue::Parse(*text) : std::nullopt;
    // A file that can't be opened, such as one not there yet, counts as readable: there are no
    // contents to keep.
    return !text || (root && Engine::CheckJsonVersion(*root, "rebinds", 1).Ok);
}

} // namespace

std::string RebindFileName(std::string_view profileId) {
    std::string name(profileId.empty() ? "default" : profileId);
    // Separators become underscores, so an id stays a single file name: "a/b" gives "a_b.json".
    // Ids that differ only in these characters share a file.
    std::ranges::replace_if(
        name, [](char c) { return std::string_view("/|\"*:<>?\\").find(c) != std::string_view::npos; }, '_');
    return name + ".json";
}

std::filesystem::path RebindFilePath(const std::filesystem::path& userRoot, std::string_view profileId) {
    return userRoot / "Input" / Engine::FromUtf8(RebindFileName(profileId));
}

bool SaveRebinds(const Engine::InputSystem& input, std::string_view profileId, const std::filesystem::path& userRoot) {
    const std::filesystem::path file = RebindFilePath(userRoot, profileId);
    // Has to be asked before anything below touches the file.
    const bool wasReadable = WasReadable(file);
    const JsonValue document = input.SaveBindings();
    const JsonValue* bindings = document.Find("bindings");
    const std::size_t count = bindings ? bindings->AsObject().size() : 0;
    std::error_code ignored;
    if (count == 0) {
        // Must come before the removal, while the file still exists.
        if (!wasReadable) Engine::KeepUnreadFile(file);
        std::filesystem::remove(file, ignored);
        LogGame("Rebinds for {}: none (file removed)", profileId);
        return true;
    }

    std::filesystem::create_directories(file.parent_path(), ignored);
    std::string error;
    if (!Engine::ReplacePlayerFile(file, document.Dump() + "\n", wasReadable, &error)) {
        ErrorGame("Could not save the rebinds for {} to {}: {}", profileId, Engine::ToUtf8(file), error);
        return false;
    }
    LogGame("Rebinds for {}: {} actions saved to {}", profileId, count, Engine::ToUtf8(file));
    return true;
}
