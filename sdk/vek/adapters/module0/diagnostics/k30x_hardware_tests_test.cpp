/*
 * Runs the register, EEPROM, interrupt, circuit breaker and shadow RAM tests against modelled
 * hardware. Healthy controllers have to pass; then defects such as stuck bits, altered EEPROM
 * words, lost messages or failing flash cycles are planted in an open bench, and status, trace or
 * remaining contents are compared with what is expected. Several cases look less at the verdict
 * than at what a test leaves behind, above all when a step fails halfway.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

#include "machine/kit/message_defects.h"
#include "machine/model.h"
#include "machine/models/dovra/chipset_model.h"
#include "machine/models/dovra/flash_model.h"
#include "machine/models/dovra/phy_model.h"
#include "machine/models/dovra/server_model.h"
#include "module0/diagnostics/k30x_circuit_breaker.h"
#include "module0/diagnostics/k30x_diagnostics_fixture.h"
#include "module0/diagnostics/k30x_interrupt_tests.h"
#include "module0/diagnostics/k30x_nvm_tests.h"
#include "module0/diagnostics/k30x_register_tests.h"
#include "module0/flash/k30x_spi_cycles.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/trace_fixture.h"
#include "tulm/k30x_status.h"
#include "tulm/tests.h"

namespace {

using BENCH = K30X_DIAGNOSTICS_BENCH;
using DEFECT = std::function<void(BENCH&)>;

// Holds the bits under the mask at the given value. Stuck(0x20, 0x100, ~0u) keeps bit 8 at one,
// which is why a PHY write of 0x0c61 is read back as 0x0d61 in the table below.
DEFECT Stuck(uint32_t offset, uint32_t mask, uint32_t bits) {
    return [=](BENCH& bench) { ModelForceBits(bench.Device, offset, mask, bits); };
}

// With a checksum that fits.
DEFECT Word(uint32_t word, uint16_t clear, uint16_t set = 0) {
    // Bits are cleared before others are set, so Word(0x11, 0xFF00, 0x100) replaces the upper byte
    // with 0x01 and keeps the lower one.
    return [=](BENCH& bench) {
        const uint16_t old = DovraModelEepromWord(bench.Device, word), value = (old & ~clear) | set;
        DovraModelSetEepromWord(bench.Device, word, value);
        // Word 0x3F takes up the difference modulo 65536, so the sum over the words stays the
        // same. Setting 0x8000 in a word, for instance, lowers 0x3F by 0x8000. The EEPROM test
        // then gets past the checksum and has to find the bad word itself.
        DovraModelSetEepromWord(bench.Device, 0x3F,
                                DovraModelEepromWord(bench.Device, 0x3F) + old - value);
    };
}

DEFECT Messages(MODEL_MESSAGE_DEFECTS defects) {
    return [=](BENCH& bench) { ModelSetMessageDefects(bench.Device, defects); };
}

TEST(K30xHardwareTests, PassOnEveryController) {
    for (const K30X_SAMPLE& sample : K30xSamples()) {
        BENCH bench(sample.DeviceId);
        for (const uint32_t test : {TULM_TEST_REGISTERS, TULM_TEST_EEPROM, TULM_TEST_INTERRUPT,
                                    TULM_TEST_MSIX_INTERRUPTS}) {
            // Not every controller offers all four tests.
            if (!TulmIsTestSupported(bench.Adapter, test)) continue;
            // Records errors only, to be printed beside the sample and test number if the run
            // fails.
            const TRACE_RECORDER trace(VEK_TRACE_ERROR);
            EXPECT_EQ(bench.Run(test), VEK_SUCCESS) << sample.Index << " " << test << "\n"
                                                    << trace.Text();
        }
    }
}

// Each row plants one defect and names the test, the status and a piece of the trace. A row with
// status 0 is a defect that must not fail the test on that controller: clearing 0x80 in word 0x12
// passes on the K363 but fails on the K364.
TEST(K30xHardwareTests, FindDefects) {
    // Unlike Word, this leaves the checksum as it was, so the sum itself is wrong.
    const DEFECT wrong_sum = [](BENCH& bench) { DovraModelSetEepromWord(bench.Device, 8, 1); };
    const struct {
        uint16_t device;
        DEFECT defect;
        uint32_t test;
        uint32_t status;
        const char* trace;
        const char* settings = "";
    } cases[] = {
        {VEK_DEVICE_K302_F1, Stuck(0x13C, 1 << 20, 0), 3, 0xC86B8001, "CSR offset 00002904\n"},
        {VEK_DEVICE_K305_T1, Stuck(0x53FC, 1, 0), 3, 0xC86B8001, "CSR offset 00005200\n"},
        {VEK_DEVICE_QXV8_T1, Stuck(0x5280, 1, 0), 3, 0, "Testing register 00003820\n"},
        {VEK_DEVICE_ZWB2_T1, Stuck(0, ~0u, ~0u), 3, 0xC86B8001, "CTRL Reg read: 0xffffffff\n"},
        {VEK_DEVICE_K366_T1, Stuck(0x30, 8, 0), 3, 0xC86B8001, "Offset 0x00000030 not expected"},
        {VEK_DEVICE_K476_T1, Stuck(0x103C, 1 << 20, ~0u), 3, 0, "rows = 12\n"},
        {VEK_DEVICE_K305_T1, Stuck(0x20, 0x20, 0), 3, 0xC86B8011,
         "PHY Reset Test FAILED - PHY reg 4"},
        {VEK_DEVICE_K305_T1, Stuck(0x20, 0x100, ~0u), 3, 0xC86B8013,
         "wrote 0x0c61 but read 0x0d61"},
        {VEK_DEVICE_K361_T1, wrong_sum, 1, 0xC86B8006, "EEPROM Checksum check failed\n"},
        {VEK_DEVICE_K305_T1, Word(0x0A, 0x4000), 1, 0x486B7019, "word 0x0A had invalid siguature"},
        {VEK_DEVICE_K366_T1, Word(0x12, 0, 0x8000), 1, 0x486B7019,
         "word 0x12 had invalid siguature"},
        {VEK_DEVICE_K361_T1, Word(0x12, 0x800), 1, 0x486B7019, "(size word failed)"},
        {VEK_DEVICE_K301_T3, Stuck(0x10, 0x100, 0), 1, 0xC86B8006, "valid in EEC bit 8"},
        {VEK_DEVICE_K363_T1, Word(0x12, 0x200), 1, 0x486B7019, "siguature of 7E", "nvm=flash"},
        {VEK_DEVICE_K363_T1, Word(0x12, 0x80), 1, 0, "check passed", "nvm=flash"},
        {VEK_DEVICE_K364_T1, Word(0x12, 0x80), 1, 0x486B7019, "load FLOP", "nvm=flash"},
        {VEK_DEVICE_K364_T1, Word(0x11, 0xFF00, 0x100), 1, 0x486B7019, "11h has 0x01)",
         "nvm=flash"},
        {VEK_DEVICE_K364_T1, Word(0x12, 0, 0xC), 1, 0x486B7019, "Sector size not match",
         "nvm=flash"},
        {VEK_DEVICE_K305_T1, Stuck(0xC0, 1 << 16, 0), 4, 0xC86B8002, "trigger for bit 65536\n"},
        {VEK_DEVICE_K366_T1, Stuck(0xC0, 1 << 1, 0), 4, 0, "Pass 30, Read ICR"},
        {VEK_DEVICE_K361_T1, Messages({.LostFrom = 3}), 4, 0xC86B8002, "Expected 0000/BEEF\n"},
        {VEK_DEVICE_K364_T1, Messages({.LostFrom = 25}), 44, 0xC86B8002, "00000000/FFFFFFEF\n"},
        {VEK_DEVICE_K365_T1, Messages({.LostFrom = 19}), 44, 0xC86B8002, "00000000/BFFFFFFF\n"},
        {VEK_DEVICE_K365_T1, Stuck(0x1580, 0x10, ~0u), 44, 0xC86B8002, "Pass 0, Read EICR: 11\n"},
        {VEK_DEVICE_K366_T1, Stuck(0x1580, 1, 1), 44, 0xC86B8002, "Vectors test 25 out of 25."},
        {VEK_DEVICE_K461_T1, Messages({.FlippedBits = 0x100}), 44, 0xC86B8002, "Table[0] DWORD3"},
        {VEK_DEVICE_K461_T1,
         [](BENCH& bench) { EXPECT_EQ(VekWriteEeprom16(bench.Handle, 8, 1), VEK_SUCCESS); }, 49,
         0xC86B8023, "EEPROM Checksum check failed\n"},
        {VEK_DEVICE_K461_T1, Stuck(0x12010, 0x40, 0), 49, 0xC86B8023, "device is not detected"},
        {VEK_DEVICE_K461_T1, Stuck(0x12010, 1 << 25, 0), 49, 0xC86B8023, "commit and is: 0\n"},
        {VEK_DEVICE_K461_T1, Stuck(0x12010, 1 << 22, ~0u), 49, 0xC86B8023, "commit timeout\n"},
        {VEK_DEVICE_K461_T1, Stuck(0x5400, 0xFFFF, 2), 49, 0xC86B8023, "RAL0 register content"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.trace);
        BENCH bench(c.device, c.settings);
        // Planted after the bench has opened, so that initialization still sees healthy hardware.
        // The recorder starts later still and holds only what the test prints.
        c.defect(bench);
        const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
        EXPECT_EQ(bench.Run(c.test), VEK_STATUS{c.status});
        // Many rows share a status, so the text has to show that the test failed for the intended
        // reason.
        EXPECT_TRUE(trace.Has(c.trace));
    }
}

// Register 4 holds what the PHY offers in autonegotiation. A value left over from the test would
// change the links negotiated afterwards.
TEST(K30xHardwareTests, TheRegisterTestLeavesWhatThePhyAdvertises) {
    constexpr uint32_t MII_ADVERTISEMENT = 4;
    BENCH bench(VEK_DEVICE_K305_T1);
    uint16_t before = 0, after = 0;
    EXPECT_EQ(VekReadPhyRegister16(bench.Handle, MII_ADVERTISEMENT, &before), VEK_SUCCESS);
    EXPECT_EQ(bench.Run(TULM_TEST_REGISTERS), VEK_SUCCESS);
    EXPECT_EQ(VekReadPhyRegister16(bench.Handle, MII_ADVERTISEMENT, &after), VEK_SUCCESS);
    EXPECT_EQ(after, before);
}

TEST(K30xHardwareTests, EndWhenAllRegistersReadOnes) {
    BENCH bench(VEK_DEVICE_K461_T1);
    // Forces 32768 registers to all ones, as when a device no longer answers. Any wait for a bit
    // to clear then has to run out, so the loop below checks that each test comes back at all, and
    // with a failure.
    for (uint32_t offset = 0; offset < 0x2'0000; offset += 4)
        ModelForceBits(bench.Device, offset, UINT32_MAX, UINT32_MAX);
    // The coalescing test comes behind one that leaves extended descriptors.
    for (const uint32_t test : {2, 3, 4, 5, 6, 8, 11, 18, 20, 50, 31, 41, 44, 46, 49, 52, 55, 1}) {
        EXPECT_NE(bench.Run(test), VEK_SUCCESS) << test;
    }
}

// Fills the table with known values, runs the test and expects both the table and configuration
// word 0x72 to be as before. The number of messages delivered depends on the controller: 9, 5 or
// 3.
TEST(K30xMsiX, UsesNoMoreThanTheTableAndPutsItBack) {
    for (const uint16_t device : {VEK_DEVICE_K364_T1, VEK_DEVICE_K365_T1, VEK_DEVICE_K366_T1}) {
        SCOPED_TRACE(device);
        BENCH bench(device);
        MachinePokeConfig(bench.Device, 0x72, 2, 2);
        for (uint32_t dword = 0; dword < 16; ++dword) {
            // Each dword gets a value of its own, such as 0x51 for dword 5, so an entry put back
            // in the wrong place would be noticed. Sixteen dwords make four MSI-X entries.
            ASSERT_EQ(VekWriteAuxiliaryRegister32(bench.Handle, dword, dword << 4 | 1),
                      VEK_SUCCESS);
        }
        EXPECT_EQ(bench.Run(TULM_TEST_MSIX_INTERRUPTS), VEK_SUCCESS);
        EXPECT_EQ(ModelMessagesDelivered(bench.Device), device == VEK_DEVICE_K364_T1   ? 9u
                                                        : device == VEK_DEVICE_K365_T1 ? 5u
                                                                                       : 3u);
        EXPECT_EQ(MachinePeekConfig(bench.Device, 0x72, 2), 2u);
        for (uint32_t dword = 0, value = 0; dword < 16; ++dword) {
            ASSERT_EQ(VekReadAuxiliaryRegister32(bench.Handle, dword, &value), VEK_SUCCESS);
            EXPECT_EQ(value, dword << 4 | 1);
        }
    }
}

TEST(K30xInterrupts, TheDriverSeesTheLineUnlessTheCauseStaysMasked) {
    BENCH bench(VEK_DEVICE_K305_T1);
    EXPECT_TRUE(_TulmK30xTestInterruptPropagation(bench.Adapter));
    // The first call has shown the healthy case on this bench. With the write failing, the cause
    // stays masked and no interrupt arrives, which has to be reported as false.
    MachineFail(MACHINE_WRITE, 2);
    EXPECT_FALSE(_TulmK30xTestInterruptPropagation(bench.Adapter));
}

// Covers passing, unsupported and failing devices. The K365_T1 is unsupported as it stands but
// passes with bit 3 of 0x5B84 held at one, so support does not hang on the device number alone.
TEST(K30xCircuitBreaker, MustStopAndLetPass) {
    const DEFECT healthy = [](BENCH&) {};
    const struct {
        uint16_t device;
        DEFECT defect;
        VEK_STATUS status;
    } cases[] = {
        {VEK_DEVICE_QXV9_T1, healthy, VEK_SUCCESS},
        {VEK_DEVICE_K365_T4, healthy, VEK_SUCCESS},
        {VEK_DEVICE_K365_T1, Stuck(0x5B84, 8, 8), VEK_SUCCESS},
        {VEK_DEVICE_K365_T1, healthy, TULM_TEST_NOT_SUPPORTED},
        {VEK_DEVICE_K330_T1, healthy, TULM_TEST_NOT_SUPPORTED},
        {VEK_DEVICE_K365_T4, Stuck(0x4080, 1, 1), TULM_CIRCUIT_BREAKER_TEST_FAILED},
        {VEK_DEVICE_K365_T4, Stuck(0x4074, ~0u, 0), TULM_CIRCUIT_BREAKER_TEST_FAILED},
        {VEK_DEVICE_K365_T4, Stuck(0x2810, ~0u, 0), TULM_CIRCUIT_BREAKER_TEST_FAILED},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        BENCH bench(c.device);
        c.defect(bench);
        EXPECT_EQ(TulmTestCircuitBreaker(bench.Adapter), c.status);
        // Has to read 0 after every outcome, including the failures and the devices without
        // support.
        EXPECT_EQ(ModelRegister(bench.Device, 0xA000), 0u);
    }
}

TEST(K30xCircuitBreaker, TheRegistersOfAK365KeepTheirBits) {
    BENCH bench(VEK_DEVICE_K365_T4);
    EXPECT_EQ(_TulmK365TestCircuitBreakerRegisters(bench.Adapter), VEK_SUCCESS);
    // Bit 11 can no longer be set, so the same test that has just passed must fail, and must still
    // leave 0xA000 at 0.
    ModelForceBits(bench.Device, 0xAFB8, 0x800, 0);
    EXPECT_EQ(_TulmK365TestCircuitBreakerRegisters(bench.Adapter), TULM_REGISTER_TEST_FAILED);
    EXPECT_EQ(ModelRegister(bench.Device, 0xA000), 0u);
}

TEST(K30xChipsetEeprom, DamagedContentsFailAndGetNoNewChecksum) {
    BENCH bench(VEK_DEVICE_QXV9_T1);
    const std::span<uint8_t> flash = DovraModelChipsetFlash(bench.Device);
    // One flipped bit makes the checksum wrong.
    flash[0x10] ^= 1;
    // Copied after the damage: the test has to leave the flash exactly so, and a recomputed
    // checksum would hide the fault.
    const std::vector<uint8_t> before(flash.begin(), flash.end());
    EXPECT_EQ(bench.Run(TULM_TEST_EEPROM), TULM_EEPROM_TEST_FAILED);
    EXPECT_TRUE(std::ranges::equal(flash, before));
}

// Runs the EEPROM test again and again with another flash cycle failing each time. Whatever the
// test writes to word 0x30 along the way, the valid bank has to hold 0x1234 at the end.
TEST(K30xChipsetEeprom, NoFailedCycleLeavesTheTestsBootWord) {
    BENCH bench(VEK_DEVICE_QXV9_T1);
    const std::span<uint8_t> flash = DovraModelChipsetFlash(bench.Device);
    // A recognizable value, committed together with a fitting checksum before the flash is copied
    // as the starting point of each round.
    ASSERT_EQ(VekWriteEeprom16(bench.Handle, 0x30, 0x1234), VEK_SUCCESS);
    ASSERT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);
    const std::vector<uint8_t> before(flash.begin(), flash.end());
    const auto fail = [&](uint32_t n) { return DovraModelFailChipsetCycle(bench.Device, n); };
    FailEachStep({.Stride = 2111, .StrideFrom = 3, .Switch = fail}, [&](FAILING_STEP& step) {
        // The round before may have stopped in the middle of a write, so each one starts from the
        // same contents.
        std::ranges::copy(before, flash.begin());
        step.Arm();
        const VEK_STATUS status = _TulmK30xTestEeprom(bench.Adapter);
        // If the planned failure was not reached, the run was undisturbed and has to succeed.
        // After a failure, the status is left open and only the contents count.
        if (!step.Disarm()) {
            EXPECT_EQ(status, VEK_SUCCESS);
        }
        ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
        // The top two bits of byte 0x27 mark the valid bank: 0x80 >> 6 is 2, which selects the
        // first half of the flash, and any other value selects the second. Word 0x30 then lies at
        // bytes 0x60 and 0x61, low byte first.
        const uint8_t* bank = flash[0x27] >> 6 == 2 ? &flash[0] : &flash[flash.size() / 2];
        EXPECT_EQ(bank[0x60] | bank[0x61] << 8, 0x1234);
    });
}

// A vscc of -1 means that no description could be read, and validation then succeeds. 0 is
// different: it was read, and it fails. The value must also suit the flash chip, as 0x2105 does
// for the one with its own settings.
TEST(K30xChipsetEeprom, TheFlashDescriptionIsReadBehindTheBridge) {
    const struct {
        uint16_t device;
        const char* bridge;
        int32_t vscc;
        VEK_STATUS status = VEK_SUCCESS;
        const char* settings = "flash=524288 flash_id=0xBF8D00";
    } cases[] = {
        {VEK_DEVICE_QXV8_T1, "lpc device=0xC004", 0x200D},
        {VEK_DEVICE_QXV10_T1, "lpc device=0xC083", 0x200D},
        {VEK_DEVICE_QXV9_T1, "lpc vscc=0", 0, TULM_QXV_FLASH_CONFIGURATION_ERROR},
        {VEK_DEVICE_QXV9_T1, "lpc vscc=0x2005", 0x2005, TULM_QXV_FLASH_CONFIGURATION_ERROR},
        {VEK_DEVICE_QXV9_T1, "lpc vscc=0x210D", 0x210D, TULM_QXV_FLASH_CONFIGURATION_ERROR},
        {VEK_DEVICE_QXV9_T1, "lpc vscc=0x2105", 0x2105, VEK_SUCCESS,
         "flash=524288 flash_id=0x774242"},
        {VEK_DEVICE_QXV9_T1, "lpc block=0", -1},
        {VEK_DEVICE_QXV9_T1, "lpc block=2", -1},
        {VEK_DEVICE_QXV9_T1, "lpc device=0xC045", -1},
        {VEK_DEVICE_ZWB1_T1, "lpc device=0xC0DF", -1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.bridge);
        // The bridge is added to the computer's description as a separate adapter at 0:0:31.0.
        BENCH bench(c.device, c.settings, std::string("adapter 0:0:31.0 ") + c.bridge + "\n");
        (void)_VekK30xIdentifySpiFlashByCycles(bench.Handle);  // fills the menu of opcodes
        EXPECT_EQ(_TulmK30xReadQxvVscc(bench.Adapter), c.vscc);
        const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
        EXPECT_EQ(_TulmK30xValidateQxvFlashConfiguration(bench.Adapter), c.status) << trace.Text();
    }
}

// Lets one EEPROM step after another fail during the shadow RAM test, which alters word 0 for a
// while. Unless the test says that its recovery failed, the flash has to hold the old word again.
TEST(K461ShadowRam, PassesOnlyWithTheAddressBackInTheFlash) {
    // The plan exists before any bench does, so it calls through this variable, which each round
    // points at its own device.
    std::function<bool(uint32_t)> fail;
    size_t failed_recoveries = 0;
    const FAILURE_PLAN plan = {
        .Stride = 23, .StrideFrom = 4, .Switch = [&](uint32_t n) { return fail(n); }};
    FailEachStep(plan, [&](FAILING_STEP& step) {
        BENCH bench(VEK_DEVICE_K461_T1);
        fail = [&](uint32_t n) { return DovraModelFailEepromStep(bench.Device, n); };
        const uint16_t before = DovraModelShadowWord(bench.Device, 0);
        const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
        step.Arm();
        const VEK_STATUS status = _TulmK461TestShadowRam(bench.Adapter);
        // Without a failure the adapter must also still work: it gets a link and carries three
        // frames to itself.
        if (!step.Disarm()) {
            EXPECT_EQ(status, VEK_SUCCESS);
            StartTraffic(bench.Handle);
            (void)VekSetTransmitUnit(bench.Handle, 1);
            (void)VekSetReceiveUnit(bench.Handle, 1);
            EXPECT_TRUE(bench.HasLink());
            ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 3});
        }
        // If the address could not be put back, the flash may hold the changed word. The test must
        // then report failure, and the contents are not compared.
        if (trace.Has("MAC address recovery failed")) {
            ++failed_recoveries;
            EXPECT_EQ(status, TULM_SHADOW_RAM_TEST_FAILED);
            return;
        }
        // Bit 25 selects the bank in use. Banks are 4096 bytes apart, so bank 1 begins at byte
        // 4096, and word 0 is its first two bytes.
        const uint32_t bank = ModelRegister(bench.Device, 0x12010) >> 25 & 1;
        const uint8_t* word = &DovraModelServerFlash(bench.Device)[bank * 4096];
        EXPECT_EQ(word[0] | word[1] << 8, before);
    });
    // Makes sure that the early return above was taken at least once, so that the failed recovery
    // has really been tried.
    EXPECT_GT(failed_recoveries, 0u);
}

TEST(K461ShadowRam, TheAddressComesBackAfterOneFailedCommit) {
    BENCH bench(VEK_DEVICE_K461_T1);
    const uint16_t before = DovraModelShadowWord(bench.Device, 0);
    // The replacement has no captures, as a plain function pointer requires, so its state lives in
    // statics. They outlast the test and are therefore set anew below.
    static uint32_t commits;
    static decltype(bench.Handle->Table.UpdateEepromChecksum) commit;
    commits = 0;
    commit = bench.Handle->Table.UpdateEepromChecksum;
    bench.Handle->Table.UpdateEepromChecksum = [](VEK_ADAPTER_HANDLE handle) {
        // Only the second commit fails, and it does so without touching the flash. The first and
        // any from the third on reach the real function, so a later commit can bring the address
        // back although the test reports failure.
        return ++commits == 2 ? VEK_HARDWARE_FAILURE : commit(handle);
    };
    EXPECT_EQ(_TulmK461TestShadowRam(bench.Adapter), TULM_SHADOW_RAM_TEST_FAILED);
    const uint32_t bank = ModelRegister(bench.Device, 0x12010) >> 25 & 1;
    const uint8_t* word = &DovraModelServerFlash(bench.Device)[bank * 4096];
    EXPECT_EQ(word[0] | word[1] << 8, before);
}

}  // namespace
