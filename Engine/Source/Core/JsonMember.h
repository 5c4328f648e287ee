#pragma once

#include "Core/Json.h"

namespace Engine {

/// The member's value, or a null one: JsonMember(root, "title").AsString().
inline const JsonValue& JsonMember(const JsonValue& object, std::string_view key) {
    static const JsonValue s_Null;
    const JsonValue* value = object.Find(key);
    return value ? *value : s_Null;
}

} // namespace Engine
