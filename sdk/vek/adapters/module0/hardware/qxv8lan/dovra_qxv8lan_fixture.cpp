#include "module0/hardware/qxv8lan/dovra_qxv8lan_fixture.h"

#include <gtest/gtest.h>

#include <sstream>

#include "testing/fail_each_step_fixture.h"

namespace {

constexpr uint32_t kFlag = 0x20;

void ExpectPhyCommandsUnderTheFlag() {
    bool held = false;
    for (const auto& [offset, value] : LOG_VIEW().Writes().In(0).At({0xF00, 0x20, 0x34}).Pairs()) {
        if (offset == 0xF00) held = value & kFlag;
        ASSERT_TRUE(held || offset == 0xF00) << std::hex << offset << '=' << value;
    }
}

}  // namespace

DOVRA_CHIPSET_BENCH::DOVRA_CHIPSET_BENCH(uint16_t device_id, const std::string& settings)
    : DOVRA_DEVICE_BENCH(device_id, settings) {
    EXPECT_EQ(dovra_init_all_params(Hw), DOVRA_SUCCESS);
    Hw->mac.autoneg = true;
    MachineDelay(30'000);
    PhyWrites();
    MachineClearLog();
}

DOVRA_CHIPSET_BENCH::~DOVRA_CHIPSET_BENCH() { EXPECT_EQ(Register(0xF00) & kFlag, 0u); }

void DOVRA_CHIPSET_BENCH::SetPhy(const std::vector<DOVRA_PHY_VALUE>& values) {
    for (const auto& v : values) DovraModelSetPhyRegister(Device, v.Page, v.Register, v.Value);
}

std::string DOVRA_CHIPSET_BENCH::PhyWrites() {
    const std::vector<MACHINE_PHY_WRITE> writes = DovraModelTakePhyWrites(Device);
    const bool has_emi = Hw->phy.type >= 10;
    std::ostringstream text;
    for (const auto& [page, reg, value] : writes) {
        const bool is_address = (page == 0 && reg == 16 && has_emi) || (page == 800 && reg == 17);
        if (page == DOVRA_MODEL_PAGE_SELECTS || (page == 0 && reg == 31) || is_address) continue;
        text << (text.tellp() > 0 ? " " : "") << std::dec << std::uppercase;
        if (page == DOVRA_MODEL_DEBUG_WINDOW) {
            text << "emi" << std::hex;
        } else if (page == DOVRA_MODEL_WAKEUP_WINDOW) {
            text << "wake";
        } else if (page != 0) {
            text << page << '.';
        }
        text << reg << '=' << std::hex << value;
    }
    return text.str();
}

uint16_t DOVRA_CHIPSET_BENCH::Interconnect(uint32_t reg) {
    uint16_t value = 0xDEAD;
    EXPECT_EQ(dovra_read_vlsk_reg(Hw, reg, &value), DOVRA_SUCCESS);
    return value;
}

void DOVRA_CHIPSET_BENCH::SetPartner(uint32_t speed, bool full_duplex) {
    const uint16_t mode = (speed == 10 ? 0x20 : 0x80) << full_duplex;
    DovraModelSetCopperPartner(
        Device, {.Present = speed != 0, .Abilities = mode, .Gigabit = speed == 1000});
    Hw->mac.get_link_status = true;
}

void DovraFailEachChipsetPhyCommand(uint16_t device_id, const std::string& settings,
                                    const std::function<dovra_status(DOVRA_CHIPSET_BENCH&)>& action,
                                    const std::vector<uint32_t>& passed_over) {
    SCOPED_TRACE(testing::Message() << std::hex << device_id << ' ' << settings);
    const auto fail = [](uint32_t n) {
        return DovraModelFailPhyCommand(MachineDevice("0:3:0.0"), n);
    };
    FailEachStep({.PassedOver = passed_over, .Switch = fail}, [&](FAILING_STEP& step) {
        DOVRA_CHIPSET_BENCH bench(device_id, settings);
        step.Arm();
        const dovra_status status = action(bench);
        step.ExpectReported(status == DOVRA_SUCCESS);
        EXPECT_TRUE(status == DOVRA_SUCCESS || status == DOVRA_FAIL_PHY) << status;
        ExpectPhyCommandsUnderTheFlag();
    });
}
