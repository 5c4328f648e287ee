/*
 * Loads a language's texts from JSON tables in layered folders and answers lookups by id.
 * LoadLanguage empties everything, reads English first as the fallback, then fills a second map
 * from the chosen language's tables, or from the English texts for "pseudo". Get looks in that
 * second map, then in the English, then hands back the id itself, and warns about an id once
 * between loads. Format fills numbered placeholders into a finished text, which is why Pseudo has
 * to leave them intact.
 */
#include "UI/TextTables.h"

#include "Core/Files.h"
#include "Core/Json.h"
#include "Core/Log.h"
#include "Core/VirtualFileSystem.h"
#include "UI/Utf8.h"

#include <algorithm>

namespace Engine::UI {

namespace {

/// A string table as a file has it.
struct Table {
    std::vector<std::pair<std::string, std::string>> Texts;
    std::string Name; ///< Of the language.
};

// An unreadable file and bad JSON both come back as nullopt with the reason in the error;
// LoadTables adds the path.
std::optional<JsonValue> ReadDocument(const std::filesystem::path& path, std::string& error) {
    const std::optional<std::string> text = ReadFile(path);
    if (!text) {
        error = "can't read it";
        return std::nullopt;
    }
    return JsonValue::Parse(*text, &error);
}

// Only a wrong version or a missing "strings" object rejects the table. Entries that aren't
// strings are skipped silently, and without a language name Name stays empty, so LoadTables keeps
// the name it has.
std::optional<Table> ReadTable(const JsonValue& document, std::string& error) {
    if (!CheckJsonVersion(document, "string table", 1, &error).Ok) return std::nullopt;
    const JsonValue* strings = document.Find("strings");
    if (!strings || !strings->IsObject()) {
        error = "no \"strings\" object";
        return std::nullopt;
    }
    Table table;
    for (const auto& [id, text] : strings->AsObject())
        if (text.IsString()) table.Texts.emplace_back(id, text.AsString());
    if (const JsonValue* name = document.Find("language"); name && name->IsString()) table.Name = name->AsString();
    return table;
}

void LogOverridden(const std::vector<std::string>& ids, std::string_view folder, std::string_view language) {
    // Ten ids are logged as the first eight and " and 2 more".
    constexpr std::size_t kShown = 8;
    const std::size_t shown = std::min(ids.size(), kShown);
    std::string list =
        fmt::format("{}", fmt::join(ids.begin(), ids.begin() + static_cast<std::ptrdiff_t>(shown), ", "));
    if (ids.size() > shown) list += fmt::format(" and {} more", ids.size() - shown);
    Log(LogLevel::Info, LogCategory::UI, "Text: {}'s {} table overrides {} id(s) of the layers under it: {}", folder,
        language, ids.size(), list);
}

// Empty for a character that isn't in the list, such as 'b'; Pseudo then keeps the character as it
// is.
std::string_view Accented(char32_t character) {
    constexpr std::pair<char, std::string_view> kAccents[] = {
        {'A', "Å"}, {'C', "Ç"}, {'E', "É"}, {'I', "Î"}, {'N', "Ñ"}, {'O', "Ø"}, {'S', "Š"},
        {'U', "Û"}, {'Z', "Ž"}, {'a', "á"}, {'c', "ç"}, {'e', "é"}, {'i', "í"}, {'n', "ñ"},
        {'o', "ö"}, {'s', "š"}, {'u', "ü"}, {'y', "ý"}, {'z', "ž"},
    };
    for (const auto& [plain, accented] : kAccents)
        if (static_cast<char32_t>(plain) == character) return accented;
    return {};
}

} // namespace

// Back to the state of a new object. This destroys the strings that Get has returned by reference.
void TextTables::Reset() {
    m_English.clear();
    m_Current.clear();
    m_Placeholders.clear();
    m_Reported.clear();
    m_Overridden.clear();
    m_Code = "en";
    m_Name = "English";
    m_Loaded = false;
}

// ---- Loading ----

bool TextTables::LoadTables(std::span<const std::filesystem::path> folders, std::string_view code,
                            std::string_view label, NameMap<std::string>& target, std::string* name,
                            std::vector<std::string>& problems) {
    bool found = false;
    for (const std::filesystem::path& folder : folders) {
        const std::filesystem::path path = folder / FromUtf8(std::string(code) + ".json");
        if (!PathExists(path)) continue;
        std::string error;
        const std::optional<JsonValue> document = ReadDocument(path, error);
        if (!document) {
            problems.push_back(fmt::format("{}: {}", ToUtf8(path), error));
            continue;
        }
        std::optional<Table> table = ReadTable(*document, error);
        if (!table) {
            problems.push_back(fmt::format("{} {}: {}", ToUtf8(folder), label, error));
            continue;
        }

        std::vector<std::string> overridden;
        for (auto& [id, text] : table->Texts) {
            const auto [place, isNew] = target.insert_or_assign(id, std::move(text));
            // During the first table that could be read, found is still false, so only a later
            // folder's table can count as overriding.
            if (!isNew && found) overridden.push_back(place->first);
        }
        if (!overridden.empty()) {
            std::ranges::sort(overridden);
            LogOverridden(overridden, ToUtf8(folder), label);
            m_Overridden.insert(m_Overridden.end(), overridden.begin(), overridden.end());
        }
        // The last table that names its language decides. The English pass gives no name, so
        // m_Name stays "English" there.
        if (name && !table->Name.empty()) *name = std::move(table->Name);
        found = true;
    }
    return found;
}

bool TextTables::LoadLanguage(std::span<const std::filesystem::path> folders, std::string_view code,
                              std::string* problemText) {
    Reset();
    std::vector<std::string> problems;
    if (!LoadTables(folders, "en", "English", m_English, nullptr, problems)) problems.push_back("English: no table");

    if (code == "pseudo") {
        for (const auto& [id, text] : m_English) m_Current.emplace(id, Pseudo(text));
        m_Code = code;
        m_Name = "Pseudo (long text)";
    } else if (code != "en") {
        // The code becomes a file name, so it may not lead anywhere else.
        const bool isName = !code.empty() && code.find_first_of("/\\.") == std::string_view::npos;
        // The code serves as the name unless a table gives a better one.
        std::string name(code);
        if (isName && LoadTables(folders, code, code, m_Current, &name, problems)) {
            m_Code = code;
            m_Name = name;
        } else {
            // Code and name stay English, as Reset left them, and an empty m_Current keeps Get
            // from warning about each id that it finds only in English.
            m_Current.clear();
            problems.push_back(fmt::format("no table for language '{}'", code));
        }
    }
    // An id can be overridden in several folders, and in English as well as in the language, so it
    // may be listed repeatedly. Unique only drops equal neighbours, hence the sort before it.
    std::ranges::sort(m_Overridden);
    m_Overridden.erase(std::ranges::unique(m_Overridden).begin(), m_Overridden.end());
    // Set despite problems, since Get has an answer even without tables.
    m_Loaded = true;
    if (problemText) *problemText = fmt::format("{}", fmt::join(problems, "; "));
    return problems.empty();
}

// ---- Lookup ----

const std::string& TextTables::Get(std::string_view id) {
    if (const auto text = m_Current.find(id); text != m_Current.end()) return text->second;
    const auto english = m_English.find(id);
    if (english == m_English.end()) return Missing(id);
    // An empty m_Current means that English is in use, which is no cause for a warning. m_Reported
    // keeps a text that is asked for repeatedly from filling the log.
    if (!m_Current.empty() && m_Reported.find(id) == m_Reported.end()) {
        m_Reported.emplace(id);
        Log(LogLevel::Warn, LogCategory::UI, "Text '{}' is missing in {} ({}): using the English", id, m_Name, m_Code);
    }
    return english->second;
}

// Stores the id as a text of its own, so that Get can return a reference that outlives the
// caller's view. The stored entry also prevents a second warning.
const std::string& TextTables::Missing(std::string_view id) {
    const auto known = m_Placeholders.find(id);
    if (known != m_Placeholders.end()) return known->second;
    Log(LogLevel::Warn, LogCategory::UI, "Text '{}' is missing (not even in English)", id);
    return m_Placeholders.emplace(id, id).first->second;
}

std::string TextTables::GetFormatted(std::string_view id, std::span<const std::string> arguments) {
    return Format(Get(id), arguments);
}

std::string TextTables::Format(std::string_view text, std::span<const std::string> arguments) {
    std::string result;
    result.reserve(text.size());
    for (std::size_t i = 0; i < text.size(); ++i) {
        // Looks at three characters after the brace, so a number has at most two digits: in "{12}"
        // the closing brace is found at 2, while "{123}" stays text. So does "{}", which has no
        // digits.
        const std::size_t end = text[i] == '{' ? text.substr(i + 1, 3).find('}') : std::string_view::npos;
        const std::string_view digits = end == std::string_view::npos ? "" : text.substr(i + 1, end);
        const bool isNumber = !digits.empty() && digits.find_first_not_of("0123456789") == std::string_view::npos;
        if (!isNumber) {
            result += text[i];
            continue;
        }
        std::size_t index = 0;
        for (const char digit : digits) index = index * 10 + static_cast<std::size_t>(digit - '0');
        // A number without an argument vanishes from the text: with two arguments, "{2}" leaves
        // nothing behind.
        if (index < arguments.size()) result += arguments[index];
        // Moves to the closing brace, and the loop's own step goes past it: for "{12}" at 0, i
        // becomes 3, then 4.
        i += digits.size() + 1;
    }
    return result;
}

// ASCII vowels come out twice, and a text that is cut off lacks a bracket: "Save {0}" becomes
// "[Šáávéé {0}]".
std::string TextTables::Pseudo(std::string_view text) {
    std::string result = "[";
    for (std::size_t i = 0; i < text.size();) {
        // Placeholders and mark-up have to survive.
        if (text[i] == '{' || text[i] == '<') {
            // Without a closing partner, the character is converted like any other.
            const std::size_t end = text.find(text[i] == '{' ? '}' : '>', i);
            if (end != std::string_view::npos) {
                result += text.substr(i, end + 1 - i);
                i = end + 1;
                continue;
            }
        }
        // Advances i by at least one byte even on broken input, so the loop ends.
        const char32_t character = DecodeUtf8(text, i);
        std::string converted(Accented(character));
        if (converted.empty()) AppendUtf8(converted, character);
        result += converted;
        // The ASCII check has to come before the cast: U+0141 cut to one byte would be 0x41, an
        // 'A'.
        if (character < 0x80 && std::string_view("AEIOUaeiou").find(static_cast<char>(character)) != std::string::npos)
            result += converted;
    }
    return result + "]";
}

} // namespace Engine::UI
