/*
 * Runs firmware commands against a model of the device whose firmware can be made to refuse, stay
 * silent or answer with a chosen length. The tests look at the returned status, at the logged
 * register writes and at the caller's buffer, and check after most failures that no lock is left
 * held. The last one sets mode registers directly and needs no command.
 */
#include "module3/hardware/common/lorvex_host_interface.h"

#include <gtest/gtest.h>

#include "module3/hardware/common/lorvex_generic_fixture.h"
#include "module3/hardware/lorvex_api.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

using FIRMWARE = LORVEX_MODEL_FIRMWARE;

TEST(LorvexHostInterface, TellsTheDriversVersion) {
    // The attempts are counted by writes to the first buffer register. A disabled interface is
    // given up before the buffer is filled, hence 0; a refusal is still an answer, hence 1; the
    // exchanges that fail are run four times.
    const struct {
        FIRMWARE firmware;
        int status;
        size_t attempts;
    } cases[] = {
        {FIRMWARE::WORKING, 0, 1},    {FIRMWARE::REFUSING, -33, 1},
        {FIRMWARE::TOO_LONG, -33, 4}, {FIRMWARE::SILENT, -33, 4},
        {FIRMWARE::DISABLED, -33, 0}, {FIRMWARE::WITHOUT_STATUS, -33, 4},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(static_cast<int>(c.firmware));
        LORVEX_GENERIC_BENCH bench;
        bench.Hw->bus.func = 1;
        LorvexModelSetFirmware(bench.Device, c.firmware);
        EXPECT_EQ(lorvex_set_fw_drv_ver_generic(bench.Hw, 2, 3, 4, 5), c.status);
        // Lowest byte first: command 0xDD, length 5, status 0, checksum 0x0F. The other bytes add
        // up to 0xDD + 5 + 1 + 5 + 4 + 3 + 2, which is 0xF1 in its low byte, and 0x0F completes it
        // to 0x100.
        EXPECT_EQ(LoggedWritesTo(0x15800), std::vector<uint32_t>(c.attempts, 0x0F00'05DD));
        EXPECT_EQ(bench.Register(0x15F0C), 0x200u);
        EXPECT_EQ(LorvexModelHeldLocks(bench.Device), 0u);
        if (c.status != 0) continue;
        EXPECT_EQ(LorvexModelDriverVersion(bench.Device, 1), 0x0203'0405u);
        EXPECT_EQ(lorvex_get_hi_status(bench.Hw, nullptr), 0);
    }
}

TEST(LorvexHostInterface, KeepsCommandAndReplyInsideTheBuffer) {
    const struct {
        uint32_t length, timeout, reply_length;
        int status;
        // How many words of the caller's buffer the reply replaces. It is 1 when the reply is too
        // long, because its first word has to be read to find that out.
        uint32_t registers_read;
    } cases[] = {
        {1792, 5, 0, 0, 1}, {1793, 5, 0, -33, 0}, {0, 5, 0, -33, 0}, {6, 5, 0, -32, 0},
        {12, 5, 8, 0, 3},   {12, 5, 9, -33, 1},   {16, 5, 9, 0, 4},  {12, 0, 0, -33, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.length) + " " + std::to_string(c.reply_length));
        LORVEX_GENERIC_BENCH bench;
        ModelForceBits(bench.Device, 0x15800, 0xFF00, c.reply_length << 8);
        // Gives the registers after the first their own index as content, so a word taken from
        // them cannot be mistaken for the filler.
        for (uint32_t i = 1; i < 5; ++i) ModelForceBits(bench.Device, 0x15800 + 4 * i, ~0u, i);
        std::vector<uint32_t> buffer(c.length / 4, 0xFF00'0077);
        EXPECT_EQ(lorvex_host_interface_command(bench.Hw, buffer.data(), c.length, c.timeout, true),
                  c.status);
        for (uint32_t i = 0; i < buffer.size(); ++i) {
            EXPECT_EQ(buffer[i] != 0xFF00'0077, i < c.registers_read) << i;
        }
        EXPECT_EQ(LorvexModelHeldLocks(bench.Device), 0u);
    }
}

TEST(LorvexHostInterface, LeavesTheReplysStatusToTheCaller) {
    LORVEX_GENERIC_BENCH bench;
    uint32_t unknown = 0xFF00'0077;
    // With this bit set the first command fails to get its resource and returns before it writes
    // to the buffer; the second one goes through.
    bench.Set(0x10160, 0x8000);
    EXPECT_EQ(lorvex_host_interface_command(bench.Hw, &unknown, 4, 5, false), -16);
    EXPECT_EQ(LoggedWritesTo(0x15800), std::vector<uint32_t>{});
    EXPECT_EQ(lorvex_host_interface_command(bench.Hw, &unknown, 4, 5, false), 0);
    EXPECT_EQ(unknown, 0xFF00'0077u);
    uint8_t status = 0;
    const std::string trace =
        HardwareTraceOf([&] { EXPECT_EQ(lorvex_get_hi_status(bench.Hw, &status), -33); });
    EXPECT_TRUE(trace.ends_with(": lorvex_get_hi_status: Host interface error=2.\n")) << trace;
    EXPECT_EQ(status, 2);
}

TEST(LorvexHostInterface, KnowsTheFirmwaresMode) {
    // The mode sits in bits 3 to 1: 0x15 and 4 both hold 2 there, which is pass-through, while 0xC
    // holds 6.
    const struct {
        const char* settings;
        uint32_t mode, control, activity;
        bool passes_through, manages;
    } cases[] = {
        {"", 0x15, 0x20000, 0, true, true},
        {"", 0xC, 0x20000, 0, false, false},
        {"", 4, 0, 0, true, false},
        {"device=0x10C7", 4, 0x20000, 0, false, true},
        {"device=0x7100", 4, 0x20000, 0x2000'0000, true, false},
        {"device=0x15C8", 4, 0x20000, 0x2000'0000, true, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        LORVEX_GENERIC_BENCH bench(c.settings);
        bench.Set(bench.Hw->mac_regs->firmware_status, c.mode);
        bench.Set(0x5820, c.control);
        bench.Set(bench.Hw->mac_regs->port_swap, c.activity);
        EXPECT_EQ(lorvex_fw_passthrough_mode(bench.Hw), c.passes_through);
        EXPECT_EQ(lorvex_fw_manageability_enabled(bench.Hw), c.manages);
    }
}

}  // namespace
