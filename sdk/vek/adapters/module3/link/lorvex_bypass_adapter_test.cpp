/*
 * Calls the bypass functions through the adapter's function table on a simulated controller and
 * compares its control word, its event log and the commands it got with literal numbers. The tests
 * reach the model through Chip(), which waits first, as a look without the wait could come before
 * the last write has taken effect. Chip() gives a reference, so a model fetched before a call also
 * shows what that call did.
 */
#include <gtest/gtest.h>

#include "adapter.h"
#include "machine/models/lorvex/bypass_model.h"
#include "module3/lorvex_adapter.h"
#include "module3/lorvex_adapter_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "vek/pci_ids.h"

namespace {

struct BENCH : LORVEX_OPEN_BENCH {
    explicit BENCH(uint16_t device = VEK_DEVICE_V129_F1) : LORVEX_OPEN_BENCH(device, 0) {}

    // When the last write has taken effect.
    LORVEX_MODEL_BYPASS& Chip() {
        VekDelayMilliseconds(100);
        return LorvexModelBypass(Device);
    }

    const VEK_ADAPTER_FUNCTION_TABLE& Table = Handle->Table;
};

TEST(BypassAdapter, Function0DrivesTheControllerAndFunction1RecordsThePins) {
    struct {
        uint16_t device;
        // 0 marks a device that is no bypass adapter: then neither function may offer the calls or
        // record a pin.
        uint32_t second_pin;
    } const cases[] = {{VEK_DEVICE_V129_F1, 0x80}, {VEK_DEVICE_V344_T4, 0x2}, {kLorvexV344, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.device);
        BENCH bench(c.device);
        const VEK_ADAPTER_HANDLE second = bench.OpenAnother("0:3:0.1", 0);
        EXPECT_EQ(bench.Table.ClearBypassLog != nullptr, c.second_pin != 0);
        EXPECT_EQ(second->Table.ClearBypassLog, nullptr);
        EXPECT_EQ(bench.Handle->Bypass.IsBypassAdapter, 0);
        EXPECT_EQ(second->Bypass.IsBypassAdapter, c.second_pin != 0);
        EXPECT_EQ(second->Bypass.Pins[1].ValueMask, c.second_pin);
    }
}

// Each field takes two bits: field 0 has bits 1 and 0, field 1 bits 5 and 4, and so on up to field
// 5 in bits 13 and 12. Setting 2 in field 3 turns bits 9 and 8 from 11 into 10, so 0x7FF7 becomes
// 0x7EF7. Setting 4 is stored as 00, like setting 0.
TEST(BypassAdapter, AFieldChangesOnlyItsOwnBits) {
    struct {
        uint32_t field, setting, control, read;
    } const cases[] = {
        {0, 4, 0x7FF4, 0}, {1, 1, 0x7FD7, 1}, {2, 0, 0x7F37, 4},
        {3, 2, 0x7EF7, 2}, {4, 4, 0x73F7, 4}, {5, 1, 0x5FF7, 1},
    };
    BENCH bench(VEK_DEVICE_V344_T4);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.field);
        bench.Chip().Pages[0] = 0x7FF7;
        EXPECT_EQ(bench.Table.SetBypassField(bench.Handle, c.field, c.setting), VEK_SUCCESS);
        EXPECT_EQ(bench.Chip().Pages[0], c.control);
        uint32_t setting = 9;
        EXPECT_EQ(bench.Table.GetBypassField(bench.Handle, c.field, &setting), VEK_SUCCESS);
        EXPECT_EQ(setting, c.read);
    }
}

TEST(BypassAdapter, ALostReadOfThePinsChangesNoOtherField) {
    FailEachStep({.Event = MACHINE_READ, .Stride = 5}, [](FAILING_STEP& step) {
        BENCH bench(VEK_DEVICE_V344_T4);
        bench.Chip().Pages[0] = 0x7FF7;
        // Armed after the word is filled and disarmed before it is looked at, so that only reads
        // made by the setter can fail.
        step.Arm();
        EXPECT_EQ(bench.Table.SetBypassField(bench.Handle, 0, 4), VEK_SUCCESS);
        step.Disarm();
        EXPECT_EQ(bench.Chip().Pages[0], 0x7FF4u);
    });
}

TEST(BypassAdapter, TheWatchdogIsSwitchedOnBy1Only) {
    BENCH bench;
    EXPECT_EQ(bench.Table.SetBypassWatchdogTimeout(bench.Handle, 6), VEK_SUCCESS);
    for (const uint8_t enable : {1, 2}) {
        EXPECT_EQ(bench.Table.SetBypassWatchdog(bench.Handle, enable), VEK_SUCCESS);
        // Time code 6 sits from bit 16 up and the switch is bit 14. Since 1 comes before 2, the
        // second pass also shows that 2 clears the switch and leaves the time code alone.
        EXPECT_EQ(bench.Chip().Pages[0], enable == 1 ? 0x6'4004u : 0x6'0004u);
        uint8_t enabled = 9;
        uint32_t code = 9;
        EXPECT_EQ(bench.Table.GetBypassWatchdog(bench.Handle, &enabled, &code), VEK_SUCCESS);
        EXPECT_EQ(enabled, enable == 1);
        EXPECT_EQ(code, 6u);
    }
}

TEST(BypassAdapter, RefusalsAndFailures) {
    BENCH bench;
    uint32_t value = 0;
    EXPECT_EQ(bench.Table.SetBypassField(bench.Handle, 6, 0), VEK_INVALID_PARAMETER);
    EXPECT_EQ(bench.Table.SetBypassField(bench.Handle, 0, 5), VEK_INVALID_PARAMETER);
    EXPECT_EQ(bench.Table.GetBypassField(bench.Handle, 6, &value), VEK_INVALID_PARAMETER);
    EXPECT_EQ(bench.Table.SetBypassWatchdogTimeout(bench.Handle, 8), VEK_INVALID_PARAMETER);
    EXPECT_TRUE(bench.Chip().Commands.empty());

    // With its writes lost, the setter has to notice that the field did not change and may not
    // answer success.
    bench.Chip().IgnoresWrites = true;
    EXPECT_EQ(bench.Table.SetBypassField(bench.Handle, 1, 1), VEK_INVALID_PARAMETER);
    _VekLorvexHw(bench.Handle)->mac.type = lorvex_mac_V345;  // has no pins for it
    EXPECT_EQ(bench.Table.GetBypassField(bench.Handle, 0, &value), VEK_CONFIGURATION_FAILED);
    EXPECT_EQ(bench.Table.ClearBypassLog(bench.Handle), VEK_CONFIGURATION_FAILED);
}

TEST(BypassAdapter, TheLogIsClearedFromItsOldestEntryToItsNewest) {
    constexpr uint32_t kBase = 20;
    struct {
        const char* what;
        uint8_t newest, last_entry, its_flags;
        uint32_t cleared;
        VEK_STATUS status;
    } const cases[] = {
        {"the newest is not recorded", 5, 5, 0xF3, 0, VEK_SUCCESS},
        {"round the ring up to an end mark", 1, 41, 0xFF, 4, VEK_SUCCESS},
        {"a full ring keeps its oldest", 43, 0, 0xF7, 43, VEK_SUCCESS},
        {"an index outside the ring", 44, 0, 0xF7, 0, VEK_EEPROM_READ_FAILED},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BENCH bench;
        LORVEX_MODEL_BYPASS& chip = bench.Chip();
        chip.Eeprom.fill(0xF7);
        chip.Eeprom[1] = kBase;
        chip.Eeprom[kBase + 5 * c.last_entry + 3] = c.its_flags;
        chip.NewestEntry = c.newest;
        auto expected = chip.Eeprom;
        std::vector<uint32_t> stores;
        // Counts down from the oldest entry to clear. With newest 1 and 4 to clear, the ages 3 to
        // 0 give the entries 42, 43, 0 and 1, whose flags lie at 20 + 5 * 42 + 3 = 233, then 238,
        // 23 and 28; the mark in entry 41 ends the walk.
        for (uint32_t age = c.cleared; age-- > 0;) {
            const uint32_t address = kBase + 5 * ((c.newest + 44 - age) % 44) + 3;
            expected[address] = 0xF3;
            stores.push_back(0xA001'00F3 | address << 8);
        }
        EXPECT_EQ(bench.Table.ClearBypassLog(bench.Handle), c.status);
        EXPECT_EQ(bench.Chip().Eeprom, expected);
        std::erase_if(chip.Commands, [](uint32_t command) { return command >> 16 != 0xA001; });
        EXPECT_EQ(chip.Commands, stores);
    }
}

}  // namespace
