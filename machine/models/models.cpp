/*
 * Looks up a machine model by its family name in one list for the whole process. The list begins
 * with the built-in models, and tests or other callers can add to it or take from it at run time.
 * It holds bare pointers, so a model must outlive its place in the list.
 */
#include "machine/models/models.h"

#include <vector>

#include "machine/bus/bridge.h"
#include "machine/model.h"
#include "machine/models/brenq/brenq_model.h"
#include "machine/models/dovra/dovra_model.h"
#include "machine/models/dovra/lpc_bridge.h"
#include "machine/models/jorsk/jorsk_model.h"
#include "machine/models/k20x/k20x_model.h"
#include "machine/models/lorvex/lorvex_model.h"
#include "machine/models/moxel/moxel_model.h"
#include "machine/models/qelt/qelt_model.h"
#include "machine/models/v12x/v12x_model.h"

namespace {

// Later ones hide earlier ones. Made at first use: the utility's computer starts before main.
std::vector<const MACHINE_MODEL*>& Models() {
    static std::vector<const MACHINE_MODEL*> models = {
        // clang-format off
        &kPlainModel,
        &kBridgeModel,
        &kDovraModel,
        &kDovraLpcBridgeModel,
        &kK20xModel,
        &kV12xModel,
        &kLorvexModel,
        &kMoxelModel,
        &kBrenqModel,
        &kJorskModel,
        &kQeltModel,
        // clang-format on
    };
    return models;
}

}  // namespace

const MACHINE_MODEL* MachineFindModel(std::string_view family) {
    // From the end, so that of two models with the same family the one added last is found.
    for (auto model = Models().rbegin(); model != Models().rend(); ++model) {
        if ((*model)->Family == family) return *model;
    }
    return nullptr;
}

void MachineAddModel(const MACHINE_MODEL* model) {
    // A model that is added again moves to the end instead of standing there twice, so one removal
    // is enough.
    MachineRemoveModel(model);
    Models().push_back(model);
}

// Compares pointers, not families: a model that this one hid is found again. A pointer that is not
// in the list changes nothing.
void MachineRemoveModel(const MACHINE_MODEL* model) { std::erase(Models(), model); }
