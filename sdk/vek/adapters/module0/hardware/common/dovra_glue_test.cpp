#include "module0/hardware/common/dovra_glue.h"

#include <gtest/gtest.h>

#include "machine/model.h"
#include "machine/models/dovra/dovra_model.h"
#include "module0/hardware/dovra_fixture.h"
#include "module0/k30x_io_registers.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

TEST(DovraGlue, TranslatesTheBaseForTheOldestLayoutOnly) {
    DOVRA_BENCH bench;
    for (dovra_mac_type type : {dovra_unrecognised, dovra_K302, dovra_K303}) {
        bench.Hw->mac.type = type;
        MachineClearLog();
        dovra_write_reg_array(bench.Hw, 0x5200, 3, 1);
        dovra_write_reg(bench.Hw, 0x2160, 1);
        dovra_write_reg(bench.Hw, 0x5204, 1);
        const std::vector<uint64_t> oldest = {0x20C, 0x168, 0x5204},
                                    later = {0x520C, 0x2160, 0x5204};
        EXPECT_EQ(LOG_VIEW().Writes().Places(), type == dovra_K303 ? later : oldest);
    }
}

TEST(DovraGlue, ReadsHalvesOfConfigurationSpace) {
    DOVRA_BENCH bench("revision=7");
    const std::pair<uint32_t, uint16_t> cases[] = {
        {0, 0x5456}, {2, 0x4040}, {8, 7}, {256, 0}, {257, 0xDEAD}};
    for (const auto& [offset, expected] : cases) {
        uint16_t value = 0xDEAD;
        dovra_read_pci_cfg(bench.Hw, offset, &value);
        EXPECT_EQ(value, expected) << offset;
    }
}

TEST(DovraGlue, ReachesRegistersThroughThePorts) {
    DOVRA_BENCH bench("device=0x40C0", "adapter 0:4:0.0 dovra\n");
    EXPECT_EQ(dovra_write_reg_io(bench.Hw, 0x5200, 0x1234'5678), VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, 0x5200), 0x1234'5678u);
    EXPECT_EQ(dovra_read_reg_io(bench.Hw, 0x5200), 0x1234'5678u);
    dovra_out_port32(bench.Hw, bench.Hw->io_base, 0x5204);
    dovra_out_port32(bench.Hw, bench.Hw->io_base + 4, 0x9ABC'DEF0);
    EXPECT_EQ(ModelRegister(bench.Device, 0x5204), 0x9ABC'DEF0u);
    EXPECT_EQ(dovra_in_port32(bench.Hw, bench.Hw->io_base + 4), 0x9ABC'DEF0u);

    uint32_t value = 0;
    EXPECT_EQ(_VekK30xReadMacRegisterIo32(bench.Handle, 0x1FFFF, &value), VEK_SUCCESS);
    dovra_hw* without_ports = bench.AttachHw("0:4:0.0");
    MachineClearLog();
    EXPECT_EQ(dovra_write_reg_io(bench.Hw, 0x20000, 0), VEK_INVALID_MAC_REGISTER);
    EXPECT_EQ(dovra_write_reg_io(without_ports, 0x20000, 0), VEK_IO_FAILURE);
    EXPECT_EQ(_VekK30xReadMacRegisterIo32(bench.Handle, 0, nullptr), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekK30xReadMacRegisterIo32(nullptr, 0, &value), VEK_INVALID_HANDLE);
    EXPECT_EQ(LOG_VIEW().Text(), "");
}

// The registers of a K302 serve as the window: they would show a translation.
TEST(DovraGlue, AWindowIsReachedInEveryWidthWithoutTranslation) {
    DOVRA_BENCH bench;
    void* window = bench.Hw->hw_addr;
    (void)dovra_write_flash_reg32(bench.Handle, window, 0x5200, 0x1122'3344);
    (void)dovra_write_flash_reg32(bench.Handle, window, 0x5204, 0x5566'7788);
    (void)dovra_write_flash_reg16(bench.Handle, window, 0x5200, 0xAABB);
    (void)dovra_write_flash_reg8(bench.Handle, window, 0x5205, 0xCC);
    EXPECT_EQ(ModelRegister(bench.Device, 0x5200), 0x1122'AABBu);
    EXPECT_EQ(dovra_read_flash_reg32(bench.Handle, window, 0x5204), 0x5566'CC88u);
    EXPECT_EQ(dovra_read_flash_reg16(bench.Handle, window, 0x5202), 0x1122);
    EXPECT_EQ(dovra_read_flash_reg8(bench.Handle, window, 0x5207), 0x55);
}

TEST(DovraGlue, TheSoftwareFlagNeverFails) {
    const struct {
        uint32_t stuck_mask, stuck_bits;
        uint64_t milliseconds;
        std::vector<uint32_t> writes;
        const char* message;
    } cases[] = {
        {0, 0, 0, {0xA0}, ""},
        {0x20, 0x20, 100, {}, "dovra_acquire_swflag_qxv8lan_zr: SW/FW/HW has locked"},
        {0x20, 0, 200, {0xA0}, "Failed to acquire the semaphore. Ignoring anyway\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.message);
        DOVRA_BENCH bench("device=0x44C0");
        ModelSetRegister(bench.Device, 0xF00, 0x80);
        ModelForceBits(bench.Device, 0xF00, c.stuck_mask, c.stuck_bits);
        const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
        MachineClearLog();
        const uint64_t start = MachineTime();
        EXPECT_EQ(dovra_acquire_swflag_qxv8lan_zr(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ((MachineTime() - start) / 1000, c.milliseconds);
        EXPECT_EQ(LoggedWritesTo(0xF00), c.writes);
        EXPECT_NE(trace.Text().find(c.message), std::string::npos);
        dovra_release_swflag_qxv8lan_zr(bench.Hw);
        EXPECT_EQ(LoggedWritesTo(0xF00).back(), 0x80u);
    }
}

}  // namespace
