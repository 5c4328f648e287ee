/*
 * Asks Fontconfig for the font file nearest to a family, weight and slant. FindFont makes the
 * query, and FileOf turns the match into a path and a face index. FindInstalledFont also checks
 * the family, since Fontconfig answers with another one when the wanted one is missing.
 */
#include "Platform/Fonts/FontFiles.h"

#include <fontconfig/fontconfig.h>

#include <memory>

namespace Platform {

namespace {

struct PatternDeleter {
    void operator()(FcPattern* pattern) const { FcPatternDestroy(pattern); }
};
using Pattern = std::unique_ptr<FcPattern, PatternDeleter>;

const FcChar8* ToFontconfig(const std::string& text) {
    return reinterpret_cast<const FcChar8*>(text.c_str());
}

Pattern FindFont(const std::string& family, int weight, bool italic) {
    const Pattern wanted(FcPatternCreate());
    FcPatternAddString(wanted.get(), FC_FAMILY, ToFontconfig(family));
    // Fontconfig has its own scale: 400 becomes 80 and 700 becomes 200.
    FcPatternAddInteger(wanted.get(), FC_WEIGHT, FcWeightFromOpenType(weight));
    FcPatternAddInteger(wanted.get(), FC_SLANT, italic ? FC_SLANT_ITALIC : FC_SLANT_ROMAN);
    FcPatternAddBool(wanted.get(), FC_SCALABLE, FcTrue);
    // Both substitutions must come before the match, which relies on a completed pattern.
    FcConfigSubstitute(nullptr, wanted.get(), FcMatchPattern);
    FcDefaultSubstitute(wanted.get());
    FcResult result = FcResultNoMatch;
    return Pattern(FcFontMatch(nullptr, wanted.get(), &result));
}

FontFile FileOf(const Pattern& font) {
    FontFile file;
    FcChar8* path = nullptr;
    if (!font || FcPatternGetString(font.get(), FC_FILE, 0, &path) != FcResultMatch) return file;
    // The string belongs to the pattern, so it is copied before the pattern is destroyed.
    file.Path = reinterpret_cast<const char*>(path);
    FcPatternGetInteger(font.get(), FC_INDEX, 0, &file.Index);
    return file;
}

} // namespace

FontFile FindFontFile(const std::string& family, int weight, bool italic) {
    return FileOf(FindFont(family, weight, italic));
}

FontFile FindInstalledFont(const std::string& family, int weight, bool italic) {
    const Pattern font = FindFont(family, weight, italic);
    FcChar8* name = nullptr;
    // A font can carry several family names, for instance in different languages; one match is
    // enough.
    for (int i = 0; font && FcPatternGetString(font.get(), FC_FAMILY, i, &name) == FcResultMatch; ++i)
        if (FcStrCmpIgnoreCase(name, ToFontconfig(family)) == 0) return FileOf(font);
    return {};
}

} // namespace Platform
