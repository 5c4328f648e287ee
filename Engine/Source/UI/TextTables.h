#pragma once

#include "UI/NameMap.h"

#include <filesystem>
#include <span>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

namespace Engine::UI {

/// The UI's texts by id, in the player's language, else in English. Later folders override earlier ones. The language
/// "pseudo" is English made long and accented, to check layouts with.
class TextTables {
public:
    void Reset();
    /// False when there were problems; what could be read counts.
    bool LoadLanguage(std::span<const std::filesystem::path> folders, std::string_view code,
                      std::string* problems = nullptr);

    /// The text, or the id itself when no table has it. Valid until the next load.
    const std::string& Get(std::string_view id);
    /// With "{0}", "{1}" and so on replaced by the arguments.
    std::string GetFormatted(std::string_view id, std::span<const std::string> arguments);
    static std::string Format(std::string_view text, std::span<const std::string> arguments);
    static std::string Pseudo(std::string_view text);

    const std::string& GetCode() const { return m_Code; }
    const std::string& GetName() const { return m_Name; }
    bool IsLoaded() const { return m_Loaded; }
    /// Ids that a later folder's table defined anew, sorted.
    const std::vector<std::string>& GetOverridden() const { return m_Overridden; }

private:
    /// Whether any folder has a table of the language; its texts go into the target.
    bool LoadTables(std::span<const std::filesystem::path> folders, std::string_view code, std::string_view label,
                    NameMap<std::string>& target, std::string* name, std::vector<std::string>& problems);
    const std::string& Missing(std::string_view id);

    NameMap<std::string> m_English, m_Current; ///< The second is empty for English.
    NameMap<std::string> m_Placeholders;       ///< Ids that no table has, as their own texts.
    std::unordered_set<std::string, NameHash, std::equal_to<>> m_Reported;
    std::vector<std::string> m_Overridden;
    std::string m_Code = "en", m_Name = "English";
    bool m_Loaded = false;
};

} // namespace Engine::UI
