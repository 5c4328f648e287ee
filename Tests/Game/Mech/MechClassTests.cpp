/*
 * Checks how a mech class gets from JSON text or a file into a MechClass and back. The tests feed
 * the reader odd values, save and load a design, and hold the shipped files against the built-in
 * designs. Comparisons walk the table from MechClassFields, so a field added there is checked as
 * well.
 */
#include "Mech/MechClass.h"

#include "Support/TemporaryFolder.h"

#include <gtest/gtest.h>

namespace {

// Starts from a default MechClass, so a key that is left out keeps its default. The text must be
// valid JSON, because the parse result is dereferenced at once.
MechClass Read(std::string_view text) {
    MechClass mechClass;
    ReadMechClassFields(*Engine::JsonValue::Parse(text), mechClass);
    return mechClass;
}

} // namespace

TEST(MechClass, TakesOnlyWhatFitsFromAFile) {
    // Whole-number fields cut a fraction off toward zero: 5.9 gives 5 and -1.5 gives -1. A number
    // isn't a name, so the default name stays.
    const MechClass odd = Read(R"({"height": "12", "name": 7, "slots": 5.9, "coolantCharges": -1.5,
                                   "tonnage": 1e300, "unknown": 3})");
    EXPECT_EQ(odd.Name, "Medium");
    EXPECT_EQ(odd.Height, 12);
    EXPECT_EQ(odd.Slots, 5);
    EXPECT_EQ(odd.CoolantCharges, -1);

    // A class that names itself still gets the Medium's numbers for what it leaves out.
    const MechClass light = Read(R"({"name": "Light", "height": 9})");
    EXPECT_EQ(light.TopSpeedKmh, 26);
}

TEST(MechClass, SurvivesAFile) {
    const TemporaryFolder folder;
    const MechClass saved = StandardClass("Warden");
    ASSERT_TRUE(SaveMechClass(saved, folder / "Warden.json"));
    const std::optional<MechClass> loaded = LoadMechClass(folder / "Warden.json");
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->Name, "Warden");
    EXPECT_EQ(loaded->File, folder / "Warden.json");
    for (const MechClassField& field : MechClassFields()) EXPECT_EQ(field.Get(*loaded), field.Get(saved)) << field.Key;

    EXPECT_FALSE(LoadMechClass(folder / "Missing.json"));
    // This is valid JSON, but its root is a list and not an object, so nothing is loaded.
    EXPECT_FALSE(LoadMechClass(folder.Write("List.json", "[1, 2]")));
}

TEST(MechClass, HasHeightSpeedAndCoolantOfAMechWhateverItsFileSays) {
    const TemporaryFolder folder;
    // Height and speed outside their range fall back to the default, while the coolant is held to
    // at most 100.
    const std::optional<MechClass> loaded =
        LoadMechClass(folder.Write("Odd.json", R"({"height": 0.01, "topSpeedKmh": 1e9, "coolantCharges": 1e9})"));
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->Height, MechClass{}.Height);
    EXPECT_EQ(loaded->TopSpeedKmh, MechClass{}.TopSpeedKmh);
    EXPECT_LE(loaded->CoolantCharges, 100);
}

TEST(MechClass, ShippedFilesAreTheDesigns) {
    const std::vector<MechClass> roster = LoadMechClasses();
    const std::string_view names[] = {"Light", "Medium", "Heavy", "Paragon", "Warden", "Cyclops", "Bulwark"};
    // The size must match before the loop, which uses one index for both lists.
    ASSERT_EQ(roster.size(), std::size(names));
    for (std::size_t index = 0; index < roster.size(); ++index) {
        ASSERT_EQ(roster[index].Name, names[index]);
        const MechClass design = StandardClass(names[index]);
        for (const MechClassField& field : MechClassFields())
            EXPECT_EQ(field.Get(roster[index]), field.Get(design)) << names[index] << " " << field.Key;
    }
}

TEST(MechClass, DesignsKeepTheirNumbers) {
    EXPECT_EQ(StandardClass("Light").HeadArmor, 45);
    EXPECT_EQ(StandardClass("Heavy").CenterTorsoArmor, 208);
    EXPECT_EQ(StandardClass("Warden").HeadArmor, 39);
    EXPECT_EQ(StandardClass("Warden").Tonnage, 8);
    EXPECT_EQ(StandardClass("Cyclops").JumpFactor, 0.95f);
    EXPECT_EQ(StandardClass("Bulwark").GroundPressure, 0.7f);
    EXPECT_EQ(DesignClass("Light").ThrusterDistance, 1);
    EXPECT_EQ(StandardClass("light").Height, 12) << "names are case-sensitive";
}
