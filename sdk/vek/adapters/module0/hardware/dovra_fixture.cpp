/*
 * Builds hardware records on simulated functions and brings up their links. A record gets its
 * addresses and IDs from the adapter's handle before dovra_setup_init_funcs chooses its tables by
 * device ID. The bench owns all its records, and Hw points at the one under test. DovraStartLink
 * calls through the parameters, so it needs a record whose set-up has run with them.
 */
#include "module0/hardware/dovra_fixture.h"

#include <gtest/gtest.h>

#include "machine/model.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/dovra_api.h"

namespace {

constexpr uint32_t kFlashResource = 1;

bool IsVirtual(uint16_t device_id) { return device_id >= 0x4840; }

// The ID goes out in decimal: 0x46C0 gives "device=18112 " and then the settings.
std::string DeviceSettings(uint16_t device_id, const std::string& settings) {
    return "device=" + std::to_string(device_id) + " " + settings;
}

}  // namespace

DOVRA_BENCH::DOVRA_BENCH(const std::string& settings, const std::string& others)
    : BARE_ADAPTER("adapter 0:3:0.0 dovra " + settings + "\n" + others) {
    Hw = NewHw(Handle, Device);
}

dovra_hw* DOVRA_BENCH::AttachHw(const char* place) {
    return NewHw(Attach(place), MachineDevice(place));
}

dovra_hw* DOVRA_BENCH::NewHw(VEK_ADAPTER_HANDLE handle, const MACHINE_DEVICE* device) {
    // A deque does not move its elements when it grows at the end, so pointers given out earlier
    // stay valid. The new record starts zeroed.
    dovra_hw* hw = &records_.emplace_back();
    hw->back = handle;
    hw->hw_addr = handle->Registers.Address;
    if (device->Resources[kFlashResource].Size != 0)
        hw->flash_address = Map(device, kFlashResource);
    hw->io_base = handle->IoBase;
    hw->vendor_id = handle->Ids.VendorId;
    hw->device_id = handle->Ids.DeviceId;
    hw->subsystem_vendor_id = handle->Ids.SubsystemVendorId;
    hw->subsystem_device_id = handle->Ids.SubsystemId;
    hw->revision_id = handle->Ids.RevisionId;
    // Comes last because it needs the device ID for the type and fails with DOVRA_FAIL_CONFIG on a
    // null hw_addr.
    EXPECT_EQ(dovra_setup_init_funcs(hw, false), DOVRA_SUCCESS);
    return hw;
}

DOVRA_DEVICE_BENCH::DOVRA_DEVICE_BENCH(uint16_t device_id, const std::string& settings)
    : DOVRA_BENCH(IsVirtual(device_id) ? "device=0x46C0" : DeviceSettings(device_id, settings),
                  IsVirtual(device_id) ? "adapter 0:4:0.0 dovra port=0:3:0.0 " +
                                             DeviceSettings(device_id, settings) + "\n"
                                       : "") {
    // The base class has made a record for the port at 0:3:0.0. It stays in records_, while Hw
    // moves on to the virtual function.
    if (IsVirtual(device_id)) Hw = AttachHw("0:4:0.0");
}

dovra_status DovraStartLink(dovra_hw* hw) {
    hw->mac.autoneg = true;
    hw->fc.requested_mode = dovra_fc_full;
    for (const auto step :
         {dovra_get_bus_info, dovra_reset_hw, dovra_read_mac_addr, dovra_init_hw}) {
        const dovra_status status = step(hw);
        if (status != DOVRA_SUCCESS) return status;
    }
    dovra_status status = DOVRA_SUCCESS;
    const bool ended = VekPoll(POLL_ORDER::READ_THEN_PAUSE, 500, 10'000, [&] {
        // The status is read before the check. If it shows the link, the check that follows has
        // run with the link already up; read afterwards, it could end the loop on a check that had
        // missed it.
        const bool up = dovra_read_reg(hw, DOVRA_STATUS) & DOVRA_STATUS_LINK_UP;
        hw->mac.get_link_status = true;
        status = dovra_check_for_link(hw);
        return up || status != DOVRA_SUCCESS;
    });
    // 500 rounds of 10,000 microseconds make the five seconds. A failed check also ends the poll,
    // and its own status is returned.
    return ended ? status : DOVRA_FAIL_PHY;
}
