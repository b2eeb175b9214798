#include "module3/link/lorvex_link_control.h"

#include "module3/hardware/lorvex_api.h"
#include "module3/lorvex_adapter.h"

VEK_STATUS _VekLorvexInitializePhy(VEK_ADAPTER_HANDLE handle) {
    lorvex_hw* hw = _VekLorvexHw(handle);
    if (hw->phy.ops.init != nullptr) (void)hw->phy.ops.init(hw);
    return _VekLorvexPassOn(lorvex_identify_phy(hw));
}
