#include "machine/models/models.h"

#include <vector>

#include "machine/bus/bridge.h"
#include "machine/model.h"
#include "machine/models/brenq/brenq_model.h"
#include "machine/models/dovra/dovra_model.h"
#include "machine/models/k20x/k20x_model.h"
#include "machine/models/lorvex/lorvex_model.h"
#include "machine/models/moxel/moxel_model.h"
#include "machine/models/qelt/qelt_model.h"
#include "machine/models/v12x/v12x_model.h"

namespace {

// A family without a model of its own: a plain register file with one of its identities.
template <uint16_t DEVICE_ID, uint16_t VENDOR_ID = MACHINE_MAKER_VENDOR_ID>
MACHINE_MODEL PlainFamily(const char* family) {
    MACHINE_MODEL model = kPlainModel;
    model.Family = family;
    model.Create = [](const char* settings) {
        return MachineNewPlainDevice(
            {.VendorId = VENDOR_ID, .DeviceId = DEVICE_ID, .SubsystemVendorId = VENDOR_ID});
    };
    return model;
}

// Later ones hide earlier ones. Made at first use: the utility's computer starts before main.
std::vector<const MACHINE_MODEL*>& Models() {
    static const MACHINE_MODEL plain_families[] = {
        PlainFamily<0xA000>("jorsk"),
    };
    static std::vector<const MACHINE_MODEL*> models = [] {
        std::vector<const MACHINE_MODEL*> all = {
            // clang-format off
            &kPlainModel,
            &kBridgeModel,
            &kDovraModel,
            &kK20xModel,
            &kV12xModel,
            &kLorvexModel,
            &kMoxelModel,
            &kBrenqModel,
            &kQeltModel,
            // clang-format on
        };
        for (const MACHINE_MODEL& model : plain_families) all.push_back(&model);
        return all;
    }();
    return models;
}

}  // namespace

const MACHINE_MODEL* MachineFindModel(std::string_view family) {
    for (auto model = Models().rbegin(); model != Models().rend(); ++model) {
        if ((*model)->Family == family) return *model;
    }
    return nullptr;
}

void MachineAddModel(const MACHINE_MODEL* model) {
    MachineRemoveModel(model);
    Models().push_back(model);
}

void MachineRemoveModel(const MACHINE_MODEL* model) { std::erase(Models(), model); }
