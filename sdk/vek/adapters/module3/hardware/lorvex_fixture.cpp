/*
 * Builds hardware records for tests on simulated functions. Each constructor describes the machine
 * as text for BARE_ADAPTER, and NewHw then copies the function's ids and register address into a
 * fresh record and determines its MAC type. The ready variant goes on through MadeReady, which
 * fills the operations first and then sets up the EEPROM parameters through them.
 */
#include "module3/hardware/lorvex_fixture.h"

#include <gtest/gtest.h>

#include "machine/models/lorvex/lorvex_model.h"
#include "module3/hardware/lorvex_api.h"

namespace {

lorvex_hw* MadeReady(lorvex_hw* hw) {
    EXPECT_EQ(lorvex_init_shared_code(hw), LORVEX_SUCCESS);
    EXPECT_EQ(lorvex_init_eeprom_params(hw), LORVEX_SUCCESS);
    return hw;
}

}  // namespace

LORVEX_BENCH::LORVEX_BENCH(const std::string& settings, const std::string& others)
    : BARE_ADAPTER("adapter 0:3:0.0 lorvex " + settings + "\n" + others) {
    Hw = NewHw(Handle);
}

// The id is written in decimal: 0x7100 becomes "device=28928".
LORVEX_BENCH::LORVEX_BENCH(uint16_t device_id, const std::string& settings)
    : LORVEX_BENCH("device=" + std::to_string(device_id) + " " + settings) {}

lorvex_hw* LORVEX_BENCH::AttachHw(const char* place) { return NewHw(Attach(place)); }

std::vector<uint16_t> LORVEX_BENCH::Words() const {
    std::vector<uint16_t> words(LorvexModelNvmWords(Device));
    for (uint32_t i = 0; i < words.size(); ++i) words[i] = LorvexModelNvmWord(Device, i);
    return words;
}

void LORVEX_BENCH::SetWords(uint32_t offset, const std::vector<uint16_t>& words) {
    // Consecutive words: two words at offset 0x10 go to 0x10 and 0x11.
    for (uint16_t word : words) LorvexModelSetNvmWord(Device, offset++, word);
}

FAILURE_PLAN LORVEX_BENCH::FailingNvmSteps() const {
    // The lambda captures a copy of Device and not `this`, so the plan does not refer to the bench
    // object.
    return {.Switch = [device = Device](uint32_t n) { return LorvexModelFailNvmStep(device, n); }};
}

lorvex_hw* LORVEX_BENCH::NewHw(VEK_ADAPTER_HANDLE handle) {
    // Appending to a deque leaves references to its elements valid, so Hw still points to its
    // record after AttachHw adds more.
    lorvex_hw* hw = &records_.emplace_back();
    hw->reg_base = handle->Registers.Address;
    hw->adapter = handle;
    hw->vendor_id = handle->Ids.VendorId;
    hw->device_id = handle->Ids.DeviceId;
    hw->subsystem_vendor_id = handle->Ids.SubsystemVendorId;
    hw->subsystem_device_id = handle->Ids.SubsystemId;
    hw->revision_id = handle->Ids.RevisionId;
    hw->adapter_stopped = hw->reset_without_link_check = hw->accept_untested_modules = true;
    hw->fc.fc_autoneg_off = true;
    hw->phy.smartspeed_mode = 2;
    // An EXPECT, because ASSERT cannot be used in a function that returns a value.
    EXPECT_EQ(lorvex_set_mac_type(hw), LORVEX_SUCCESS);
    return hw;
}

LORVEX_READY_BENCH::LORVEX_READY_BENCH(const std::string& settings, const std::string& others)
    : LORVEX_BENCH(settings, others) {
    MadeReady(Hw);
}

LORVEX_READY_BENCH::LORVEX_READY_BENCH(uint16_t device_id, const std::string& settings)
    : LORVEX_BENCH(device_id, settings) {
    MadeReady(Hw);
}

lorvex_hw* LORVEX_READY_BENCH::AttachReadyHw(const char* place) {
    return MadeReady(AttachHw(place));
}
