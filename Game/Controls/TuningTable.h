/*
 * Lets one table of rows drive the reading, writing, listing and slider-making for a record of
 * floats. Each row ties a key to a member pointer, and the functions go through the rows in order,
 * so that order is also the order of keys and sliders.
 */
#pragma once

#include "Controls/ControlModel.h"

#include "Core/Json.h"

#include <span>
#include <string>
#include <vector>

/// One number of a tuning record: everything that files, panels and checks need to know of it.
template <typename Record>
struct TuningRow {
    const char* Key;
    // A pointer to a member, not to a number: the same row serves the live record and the
    // defaults.
    float Record::*Member;
    const char* Label = nullptr; ///< Null: the panel has no row for it.
    float Min = 0, Max = 0;
    const char* Format = nullptr;
};

template <typename Record>
void ReadTuning(std::span<const TuningRow<Record>> rows, const Engine::JsonValue& object, Record& record) {
    for (const TuningRow<Record>& row : rows) Engine::GetJsonFloat(object, row.Key, record.*row.Member);
}

template <typename Record>
void WriteTuning(std::span<const TuningRow<Record>> rows, Engine::JsonValue& object, const Record& record) {
    for (const TuningRow<Record>& row : rows) Engine::SetJsonFloat(object, row.Key, record.*row.Member);
}

template <typename Record>
void AddTuningKeys(std::span<const TuningRow<Record>> rows, std::vector<std::string>& keys) {
    for (const TuningRow<Record>& row : rows) keys.emplace_back(row.Key);
}

template <typename Record>
TuningSlider MakeTuningSlider(const TuningRow<Record>& row, Record& live, const Record& defaults) {
    // Points at the live number, so the slider is only good while that record stays in place.
    return {row.Key, row.Label, &(live.*row.Member), defaults.*row.Member, row.Min, row.Max, row.Format};
}

template <typename Record>
void AddTuningSliders(std::span<const TuningRow<Record>> rows, std::vector<TuningSlider>& sliders, Record& live,
                      const Record& defaults) {
    for (const TuningRow<Record>& row : rows)
        if (row.Label) sliders.push_back(MakeTuningSlider(row, live, defaults));
}
