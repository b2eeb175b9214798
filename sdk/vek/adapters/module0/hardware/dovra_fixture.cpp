#include "module0/hardware/dovra_fixture.h"

#include <gtest/gtest.h>

DOVRA_BENCH::DOVRA_BENCH(const std::string& settings, const std::string& others)
    : BARE_ADAPTER("adapter 0:3:0.0 dovra " + settings + "\n" + others) {
    Hw = NewHw(Handle);
}

dovra_hw* DOVRA_BENCH::AttachHw(const char* place) { return NewHw(Attach(place)); }

dovra_hw* DOVRA_BENCH::NewHw(VEK_ADAPTER_HANDLE handle) {
    dovra_hw* hw = &records_.emplace_back();
    hw->back = handle;
    hw->hw_addr = handle->Registers.Address;
    hw->io_base = handle->IoBase;
    hw->vendor_id = handle->Ids.VendorId;
    hw->device_id = handle->Ids.DeviceId;
    hw->subsystem_vendor_id = handle->Ids.SubsystemVendorId;
    hw->subsystem_device_id = handle->Ids.SubsystemId;
    hw->revision_id = handle->Ids.RevisionId;
    EXPECT_EQ(dovra_setup_init_funcs(hw, false), DOVRA_SUCCESS);
    return hw;
}
