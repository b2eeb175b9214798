#include "module0/hardware/common/dovra_manageability.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "machine/models/dovra/dovra_model.h"
#include "machine/models/dovra/firmware_model.h"
#include "module0/hardware/common/dovra_eeprom_fixture.h"
#include "module0/hardware/dovra_api.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

using WORDS = std::vector<uint32_t>;

struct MANAGED : DOVRA_EEPROM_BENCH {
    explicit MANAGED(const char* settings = "device=0x46C0") : DOVRA_EEPROM_BENCH(settings) {
        Hw->mac.arc_subsystem_valid = Hw->mac.asf_firmware_present = true;
        Hw->mac.ops.check_mng_mode = dovra_check_mng_mode_generic;
    }
};

WORDS RandomWords(size_t count) {
    std::mt19937 random(count);
    WORDS words(count);
    std::ranges::generate(words, std::ref(random));
    return words;
}

TEST(DovraHostInterface, WritesBytesAtAnyOffsetWithinItsLimit) {
    const struct {
        uint16_t offset, length;
        const char* writes;
    } cases[] = {
        {2, 5, "w8800=201EEEE w8804=50403"},
        {1, 2, "w8800=EE0201EE"},
        {1780, 4, "w8EF4=4030201"},
        {1780, 5, ""},
        {0, 0, ""},
        {0xFFFF, 2, ""},
    };
    const uint8_t bytes[] = {1, 2, 3, 4, 5};
    MANAGED bench;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.offset);
        for (uint32_t word : {0x8800, 0x8804}) ModelSetRegister(bench.Device, word, 0xEEEE'EEEE);
        uint8_t sum = 100;
        MachineClearLog();
        EXPECT_EQ(dovra_mng_host_if_write(bench.Hw, bytes, c.length, c.offset, &sum),
                  *c.writes ? DOVRA_SUCCESS : DOVRA_FAIL_PARAM);
        EXPECT_EQ(LOG_VIEW().Writes().Text(), c.writes);
        EXPECT_EQ(sum, *c.writes ? 100 + c.length * (c.length + 1) / 2 : 100);
    }
}

TEST(DovraHostInterface, DhcpInformationSumsToZeroAndWaitsForTheCommandBefore) {
    MANAGED bench;
    const uint8_t text[] = {'a', 'b', 'c'};
    for (uint64_t waited : {0, 3}) {
        MachineClearLog();
        EXPECT_EQ(MillisecondsOf([&] {
                      EXPECT_EQ(dovra_mng_write_dhcp_info(bench.Hw, text, 3), DOVRA_SUCCESS);
                  }),
                  waited);
        EXPECT_EQ(LOG_VIEW().Writes().Text(),
                  std::string("w8808=636261 w8800=9740 w8804=30000 w8F00=") + (waited ? "7" : "3"));
    }
    MachineClearLog();
    for (uint32_t control : {0x0, 0x3}) {
        ModelForceBits(bench.Device, 0x8F00, 0x3, control);
        EXPECT_EQ(dovra_mng_write_dhcp_info(bench.Hw, text, 3), DOVRA_FAIL_HOST_IF);
    }
    EXPECT_EQ(LOG_VIEW().Writes().Text(), "");
}

TEST(DovraHostInterface, ACommandGetsAReplyOfItsOwnLengthOrFails) {
    MANAGED bench;
    const WORDS reply = RandomWords(448);
    for (uint32_t words : {1, 448}) {
        WORDS buffer(words, 0x21);
        DovraModelSetNextReply(bench.Device, reply);
        MachineClearLog();
        EXPECT_EQ(dovra_host_interface_command(bench.Hw, buffer.data(), 4 * words), DOVRA_SUCCESS);
        EXPECT_EQ(LoggedOrder(), "cmd21");
        EXPECT_EQ(buffer, WORDS(reply.begin(), reply.begin() + words));
    }

    uint32_t word = 0x21;
    MachineFail(MACHINE_COMMAND, 1);
    EXPECT_EQ(dovra_host_interface_command(bench.Hw, &word, 4), DOVRA_FAIL_HOST_IF);
    ModelForceBits(bench.Device, 0x8F00, 0x2, 0x2);
    EXPECT_EQ(MillisecondsOf([&] {
                  EXPECT_EQ(dovra_host_interface_command(bench.Hw, &word, 4), DOVRA_FAIL_HOST_IF);
              }),
              499u);

    MachineClearLog();
    for (uint32_t length : {0, 6, 1796})
        EXPECT_EQ(dovra_host_interface_command(bench.Hw, &word, length), DOVRA_FAIL_HOST_IF);
    bench.Hw->mac.asf_firmware_present = false;
    EXPECT_EQ(dovra_host_interface_command(bench.Hw, &word, 4), DOVRA_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Text(), "");
}

TEST(DovraManageability, OnlyASoundCookieSwitchesFilteringOffInManagedMode) {
    const struct {
        uint32_t mode, signature, status, checksum;
        bool filters;
    } cases[] = {
        {3, 0x4E56'4F48, 1, 0xC4, true},  {3, 0x4E56'4F48, 0, 0xC5, false},
        {3, 0x4E56'4F48, 0, 0xC4, true},  {3, 0x484F'564E, 0, 0xC5, true},
        {2, 0x4E56'4F48, 1, 0xC4, false},
    };
    MANAGED bench;
    for (const auto& c : cases) {
        ModelSetRegister(bench.Device, 0x5B54, c.mode << 1);
        ModelSetRegister(bench.Device, 0x8EF0, c.signature);
        ModelSetRegister(bench.Device, 0x8EF4, c.status);
        ModelSetRegister(bench.Device, 0x8EFC, c.checksum << 24);
        EXPECT_EQ(dovra_enable_tx_pkt_filtering(bench.Hw), c.filters) << &c - cases;
        EXPECT_EQ(bench.Hw->mac.tx_pkt_filtering, c.filters);
    }
}

TEST(DovraManageability, PassThroughIsToldInThreeWays) {
    const struct {
        dovra_mac_type type;
        bool has_fwsm;
        uint32_t control, state;
        uint16_t mode;  // of the semaphore register if there is one, else of the NVM
        bool expected;
    } cases[] = {
        {dovra_K366, true, 0x2'0000, 0, 2, true},
        {dovra_K366, true, 0x0'0001, 0, 2, false},
        {dovra_K366, true, 0x2'0001, 0, 3, false},
        {dovra_K366, true, 0x2'0000, 0x2000'0000, 2, false},
        {dovra_K364, false, 0x2'0000, 0, 2, true},
        {dovra_K333, false, 0x2'0001, 0, 3, false},
        {dovra_K333, false, 0x2'0001, 0x2000'0000, 2, false},
        {dovra_K300, false, 0x2'0001, 0x2000'0000, 0, true},
        {dovra_K300, false, 0x2'0003, 0, 2, false},
    };
    MANAGED bench;
    for (const auto& c : cases) {
        bench.Hw->mac.type = c.type;
        bench.Hw->mac.has_fwsm = c.has_fwsm;
        ModelSetRegister(bench.Device, 0x5820, c.control);
        ModelSetRegister(bench.Device, 0x5B30, c.state);
        ModelSetRegister(bench.Device, 0x5B54, c.has_fwsm ? c.mode << 1 : 0);
        DovraModelSetEepromWord(bench.Device, 0x0F, c.has_fwsm ? 0 : c.mode << 13);
        EXPECT_EQ(dovra_enable_mng_pass_thru(bench.Hw), c.expected) << &c - cases;
    }
}

TEST(DovraFirmwareLoad, EveryWordArrivesOrTheFailureIsTold) {
    const struct {
        uint32_t length, reg, mask, bits;
        dovra_status status;
        const char* message;
    } cases[] = {
        {0x1'0000, 0, 0, 0, DOVRA_SUCCESS, ""},
        {0x404, 0, 0, 0, DOVRA_SUCCESS, ""},
        {0x1'0004, 0, 0, 0, DOVRA_FAIL_ARGUMENT, "Buffer length failure.\n"},
        {6, 0, 0, 0, DOVRA_FAIL_ARGUMENT, "Buffer length failure.\n"},
        {4, 0x8F00, 0x1, 0, DOVRA_FAIL_CONFIG, "DOVRA_HOST_EN bit disabled.\n"},
        {4, 0x8F00, 0x200, 0, DOVRA_FAIL_CONFIG, "DOVRA_HICR_MEMORY_BASE_EN bit disabled.\n"},
        {4, 0x1500, 0x4'0000, 0, DOVRA_FAIL_HOST_IF, "dovra_load_firmware: FW reset failed.\n"},
        {4, 0x5B54, 0x8000, 0, DOVRA_FAIL_HOST_IF, "FW reset failed.\n"},
        {4, 0x8F00, 0x2, 0x2, DOVRA_FAIL_HOST_IF, "New FW did not start within timeout period.\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        DOVRA_BENCH bench("device=0x47C0");
        ModelForceBits(bench.Device, c.reg, c.mask, c.bits);
        const WORDS image = RandomWords(c.length / 4);
        const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
        EXPECT_EQ(dovra_load_firmware(bench.Hw, image.data(), c.length), c.status);
        EXPECT_NE(trace.Text().find(c.message), std::string::npos);
        if (c.status != DOVRA_SUCCESS) continue;
        EXPECT_TRUE(DovraModelLoadedFirmware(bench.Device) == image);
        bench.Hw->mac.type = dovra_K476;
        EXPECT_EQ(dovra_load_firmware(bench.Hw, image.data(), c.length), DOVRA_FAIL_CONFIG);
    }
}

TEST(DovraFlexArea, IsReachedByteWiseWithinItsLimit) {
    const struct {
        uint32_t control, offset, length;
        dovra_status status;
    } cases[] = {
        {1, 3, 2, DOVRA_SUCCESS},
        {1, 2047, 1, DOVRA_SUCCESS},
        {1, 2047, 2, DOVRA_FAIL_PARAM},
        {1, 0xFFFF'FFFF, 2, DOVRA_FAIL_PARAM},
        {1, 0, 0, DOVRA_FAIL_PARAM},
        {0, 0, 1, DOVRA_FAIL_HOST_IF},
        {0x4000'0001, 0, 1, DOVRA_FAIL_HOST_IF},
    };
    const uint8_t bytes[] = {0xA1, 0xA2};
    MANAGED bench;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ModelSetRegister(bench.Device, 0x5820, c.control);
        uint8_t back[2] = {};
        EXPECT_EQ(dovra_flex_write(bench.Hw, c.offset, bytes, c.length), c.status);
        EXPECT_EQ(dovra_flex_read(bench.Hw, c.offset, back, c.length), c.status);
        EXPECT_TRUE(c.status != DOVRA_SUCCESS || std::equal(back, back + c.length, bytes));
    }
    EXPECT_EQ(ModelRegister(bench.Device, 0x8800), 0xA100'0000u);
    bench.Hw->mac.asf_firmware_present = false;
    EXPECT_EQ(dovra_flex_write(bench.Hw, 0, bytes, 1), DOVRA_FAIL_MAC_INIT);
}

}  // namespace
