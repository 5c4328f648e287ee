/*
 * Checks that a JSON file is accepted only if it holds an object, and that the error says why it
 * was refused.
 */
#include "Mech/DataFile.h"
#include "Support/TemporaryFolder.h"

#include <gtest/gtest.h>

TEST(DataFile, SaysWhyAFileHoldsNoObject) {
    const TemporaryFolder folder;
    const struct {
        const char *Text, *Error;
    } cases[] = {{"[]", "not an object"}, {"{\n5}", "line 2: expected a key in quotes"}, {R"({"damage": 5})", ""}};
    for (const auto& [text, expected] : cases) {
        SCOPED_TRACE(text);
        std::string error;
        const bool isObject = ReadJsonObject(folder.Write("Gun.json", text), error).has_value();
        // The error is compared only when no object came back; on success its content doesn't
        // matter.
        EXPECT_EQ(isObject ? "" : error, expected);
    }
    std::string error = "not found";
    // An empty path fails without touching the error, so the caller's own reason survives.
    EXPECT_FALSE(ReadJsonObject({}, error));
    EXPECT_EQ(error, "not found");
}
