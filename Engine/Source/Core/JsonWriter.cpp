#include "Core/Json.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <cmath>

namespace Engine {

namespace {

void WriteNumber(std::string& output, double value) {
    char text[32];
    if (!std::isfinite(value)) {
        output += '0';
        return;
    }
    // A number that came from a float is written as short as that float allows.
    const bool isFloat = std::abs(value) <= 3.4028234663852886e38 && static_cast<float>(value) == value;
    const auto end = isFloat ? std::to_chars(text, std::end(text), static_cast<float>(value)).ptr
                             : std::to_chars(text, std::end(text), value).ptr;
    output.append(text, end);
}

void WriteString(std::string& output, std::string_view text) {
    output += '"';
    while (!text.empty()) {
        const auto isPlain = [](char c) { return static_cast<unsigned char>(c) >= 0x20 && c != '"' && c != '\\'; };
        const auto special = std::find_if_not(text.begin(), text.end(), isPlain);
        output.append(text.begin(), special);
        text.remove_prefix(static_cast<std::size_t>(special - text.begin()));
        if (text.empty()) break;

        switch (text.front()) {
        case '\t':
            output += "\\t";
            break;
        case '\n':
            output += "\\n";
            break;
        case '\r':
            output += "\\r";
            break;
        case '"':
            output += "\\\"";
            break;
        case '\\':
            output += "\\\\";
            break;
        default:
            fmt::format_to(std::back_inserter(output), "\\u{:04x}", static_cast<int>(text.front()));
        }
        text.remove_prefix(1);
    }
    output += '"';
}

} // namespace

void JsonValue::Write(std::string& output, int indent) const {
    const auto newLine = [&](int blanks) {
        output += '\n';
        output.append(static_cast<std::size_t>(blanks), ' ');
    };

    switch (GetKind()) {
    case Kind::Null:
        output += "null";
        break;
    case Kind::Bool:
        output += AsBool() ? "true" : "false";
        break;
    case Kind::Number:
        WriteNumber(output, AsNumber());
        break;
    case Kind::String:
        WriteString(output, AsString());
        break;

    case Kind::Array: {
        const Array& elements = AsArray();
        // Vectors and colours stay on one line.
        const bool isShort = elements.size() < 5 && std::all_of(elements.begin(), elements.end(),
                                                                [](const JsonValue& v) { return v.IsNumber(); });
        output += '[';
        for (const JsonValue& element : elements) {
            if (&element != &elements.front()) output += isShort ? ", " : ",";
            if (!isShort) newLine(indent + 2);
            element.Write(output, indent + 2);
        }
        if (!isShort) newLine(indent);
        output += ']';
        break;
    }

    case Kind::Object: {
        const Object& members = AsObject();
        output += '{';
        for (const Member& member : members) {
            if (&member != &members.front()) output += ',';
            newLine(indent + 2);
            WriteString(output, member.first);
            output += ": ";
            member.second.Write(output, indent + 2);
        }
        if (!members.empty()) newLine(indent);
        output += '}';
        break;
    }
    }
}

std::string JsonValue::Dump() const {
    std::string output;
    Write(output, 0);
    output += '\n';
    return output;
}

} // namespace Engine
