/*
 * Maps ids to factories of control models. Both functions go through one registry and compare ids
 * without regard to case, so registering a known id swaps its factory and keeps the entry's
 * spelling and place.
 */
#include "Controls/ControlModel.h"

#include "Controls/ClassicControlModel.h"
#include "Core/NameTable.h"
#include "Mech/GameLog.h"

#include <string>

namespace {

struct RegisteredModel {
    std::string Id;
    ControlModelFactory Make;
};

std::vector<RegisteredModel>& Registry() {
    // Built on the first call, so a registration from another static initialiser already finds the
    // list with classic in it.
    static std::vector<RegisteredModel> models{{"classic", [] { return std::make_unique<ClassicControlModel>(); }}};
    return models;
}

RegisteredModel* Find(std::string_view id) {
    for (RegisteredModel& model : Registry())
        if (Engine::EqualsIgnoringCase(model.Id, id)) return &model;
    return nullptr;
}

} // namespace

void RegisterControlModel(std::string_view id, ControlModelFactory factory) {
    if (RegisteredModel* known = Find(id))
        known->Make = std::move(factory);
    else
        Registry().push_back({std::string(id), std::move(factory)});
    LogGame("Control model registered: {}", id);
}

std::unique_ptr<ControlModel> CreateControlModel(std::string_view id) {
    if (const RegisteredModel* model = Find(id)) return model->Make();
    std::string known;
    for (const RegisteredModel& model : Registry()) known += (known.empty() ? "" : ", ") + model.Id;
    WarnGame("No control model '{}' (registered: {})", id, known);
    return nullptr;
}
