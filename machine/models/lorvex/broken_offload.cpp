// The offload that a test has broken; the topics ask before they do their part of it.
#include "machine/models/lorvex/data_path.h"

namespace lorvex_model {
namespace {

struct BROKEN {
    LORVEX_MODEL_OFFLOAD Offload = LORVEX_MODEL_OFFLOAD::NONE;
};

}  // namespace

bool Works(FUNCTION& function, LORVEX_MODEL_OFFLOAD offload) {
    return function.State.Of<BROKEN>().Offload != offload;
}

}  // namespace lorvex_model

using namespace lorvex_model;

void LorvexModelBreakOffload(MACHINE_DEVICE* device, LORVEX_MODEL_OFFLOAD offload) {
    ENTRY(device).Function.State.Of<BROKEN>().Offload = offload;
}
