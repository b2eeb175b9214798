#include "module5/phy/brenq_i2c.h"

#include <numeric>

#include "module5/phy/brenq_phy_fixture.h"
#include "testing/log_fixture.h"
#include "testing/progress_fixture.h"
#include "testing/trace_fixture.h"

namespace {

using BYTES = std::vector<uint8_t>;

// Filled with its offsets.
std::array<uint8_t, 256>& CountingDevice(BRENQ_PHY_BENCH& bench, uint32_t bus, uint8_t address) {
    auto& bytes = BrenqModelI2cDevices(bench.Device, bus)[address];
    std::iota(bytes.begin(), bytes.end(), 0);
    return bytes;
}

TEST(BrenqI2C, WritesOneByteOfTheModuleAndNoOther) {
    struct {
        const char* settings;
        uint32_t bus;
        uint8_t offset;
        uint32_t last_command;
    } const cases[] = {
        {"", 1, 0x11, 0x1112EE},
        {"", 1, 0xFF, 0xFEEEFE},  // has no next byte
        {kQlxAdapter, 2, 0x00, 0x0001EE},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.last_command);
        BRENQ_PHY_BENCH bench(c.settings);
        const auto& module = CountingDevice(bench, c.bus, 0xA0);
        auto expected = module;
        expected[c.offset] = 0xEE;
        ModelSetRegister(bench.Device, 0x881AC + 4 * c.bus, 0x100);  // pins left to software
        MachineClearLog();
        ASSERT_EQ(VekWriteI2CEeprom8(bench.Handle, c.offset, 0xEE), VEK_SUCCESS);
        EXPECT_EQ(module, expected);
        EXPECT_EQ(LoggedWritesTo(0x881E0 + 4 * c.bus).back() & 0x0FFFFFFF, c.last_command);

        uint8_t value = 0;
        EXPECT_EQ(VekReadI2CEeprom8(bench.Handle, c.offset, &value), VEK_SUCCESS);
        EXPECT_EQ(value, 0xEE);
        EXPECT_EQ(BrenqModelI2cCollisions(bench.Device), 0u);
        EXPECT_TRUE(bench.FirmwareIsInCharge());
    }
}

TEST(BrenqI2C, ALostReadChangesNoOtherPins) {
    constexpr uint32_t kPins = 0x881B0;
    BRENQ_PHY_BENCH bench;
    FailEachStep({MACHINE_READ}, [&](FAILING_STEP& step) {
        ModelSetRegister(bench.Device, kPins, 0x1E0);
        step.Arm();
        uint8_t value = 0;
        (void)VekReadI2CEeprom8(bench.Handle, 0, &value);
        step.Disarm();
        EXPECT_EQ(ModelRegister(bench.Device, kPins) & ~0x100u, 0xE0u);
    });
}

TEST(BrenqI2C, ReportsFailuresAndGivesBackWhatItTook) {
    constexpr uint32_t kCommand = 0x881E4;
    BRENQ_PHY_BENCH bench;
    uint8_t value = 9;
    EXPECT_EQ(VekReadI2CByte(bench.Handle, 0, 0xA6, &value), VEK_IO_FAILURE);
    EXPECT_EQ(_VekBrenqWaitForI2CCommandByPort(bench.Handle), VEK_IO_FAILURE);
    EXPECT_EQ(VekReadI2CByteByMdioPort(bench.Handle, 0, 0xA0, 4, &value), VEK_INVALID_PARAMETER);
    ModelForceBits(bench.Device, kCommand, 1u << 29, 0);
    EXPECT_EQ(VekReadI2CByte(bench.Handle, 0, 0xA0, &value), VEK_TIMEOUT);
    ModelForceBits(bench.Device, kCommand, 0, 0);
    EXPECT_EQ(_VekBrenqWaitForI2CCommandByPort(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(value, 9);
    EXPECT_TRUE(bench.FirmwareIsInCharge());

    // The module goes away between the read of the next byte and the write.
    static const auto write = bench.Handle->Table.WriteMacRegister32;
    bench.Handle->Table.WriteMacRegister32 = [](auto handle, uint32_t offset, uint32_t command) {
        if (offset == kCommand && (command & 1u << 27) == 0) {
            BrenqModelI2cDevices(MachineDevice("0:3:0.1"), 1).clear();
        }
        return write(handle, offset, command);
    };
    EXPECT_EQ(VekWriteI2CByte(bench.Handle, 0, 0xA2, 1), VEK_IO_FAILURE);
    EXPECT_TRUE(bench.FirmwareIsInCharge());
}

TEST(BrenqI2C, LeavesAnOwnershipThatTheCallerHoldsAndDoesNothingWithoutOne) {
    BRENQ_PHY_BENCH bench;
    uint8_t byte = 0;
    uint16_t word = 0;
    ASSERT_EQ(VekAcquirePhyFlashOwnership(bench.Handle), VEK_SUCCESS);
    BrenqModelForgetCommands(bench.Device);
    EXPECT_EQ(VekReadI2CByteByMdioPort(bench.Handle, 0, 0xA0, 3, &byte), VEK_SUCCESS);
    EXPECT_EQ(VekReadI2CCombined(bench.Handle, 0, &word, 0xBE), VEK_SUCCESS);
    EXPECT_TRUE(BrenqModelOpcodes(bench.Device).empty());
    ASSERT_EQ(VekReleasePhyFlashOwnership(bench.Handle), VEK_SUCCESS);

    BrenqModelOtherAgentHoldsToolsQueue(bench.Device, true);
    EXPECT_EQ(VekWriteI2CEeprom8(bench.Handle, 0, 0), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(VekWriteI2CCombined(bench.Handle, 0, 0, 0xBE), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(BrenqModelI2cCollisions(bench.Device), 0u);
}

TEST(BrenqI2C, TheNextTransferMakesUpForAFailedRelease) {
    BRENQ_PHY_BENCH bench;
    uint32_t commands = 0;
    BrenqModelSwitches(bench.Device).Intercept = [&](BRENQ_MODEL_COMMAND& command) {
        if (command.Request.Opcode() != 0x0622) return false;
        ++commands;
        if (commands != 2 && commands != 3) return false;  // the release asks twice
        command.Answer.Put(6, 2, BRENQ_MODEL_BROKEN);
        return true;
    };
    uint8_t value = 0;
    EXPECT_EQ(VekReadI2CEeprom8(bench.Handle, 0, &value), VEK_SUCCESS);
    EXPECT_EQ(BrenqModelLink(bench.Device).PhyDebugFlags, 0x30);
    EXPECT_EQ(VekReadI2CEeprom8(bench.Handle, 0, &value), VEK_SUCCESS);
    EXPECT_TRUE(bench.FirmwareIsInCharge());
}

TEST(BrenqI2C, EveryOperationOnTheWayTracesItsEntry) {
    BRENQ_PHY_BENCH bench;
    const TRACE_RECORDER recorder(VEK_TRACE_ENTRY);
    uint8_t value = 0;
    EXPECT_EQ(VekReadI2CEeprom8(bench.Handle, 0, &value), VEK_SUCCESS);
    const std::string trace = recorder.Text();
    size_t place = 0;
    for (const std::string name :
         {"ReadI2CEeprom8", "ReadI2CByte", "ReadI2CByteByMdioPort", "ReadI2CWordByMdioPort",
          "AcquirePhyFlashOwnership", "SetPhyDebugMode", "WaitForI2CCommand",
          "ReleasePhyFlashOwnership"}) {
        place = trace.find("Entering: _VekBrenq" + name + "\n", place);
        ASSERT_NE(place, trace.npos) << name;
    }
}

TEST(BrenqPhyIdNvm, IsFoundOnBus1Or3OfTheSecondGenerationOnly) {
    struct {
        const char* settings;
        uint32_t bus;
        bool found;
    } const cases[] = {
        {kIntegratedAdapter, 1, true},
        {kIntegratedAdapter, 3, true},
        {kIntegratedAdapter, 2, false},
        {"", 1, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.bus);
        BRENQ_PHY_BENCH bench(c.settings);
        BrenqModelI2cDevices(bench.Device, 1).erase(0xA8);
        const auto& nvm = CountingDevice(bench, c.bus, 0xA8);
        EXPECT_EQ(VekWritePhyIdNvmByte(bench.Handle, 5, 0xEE),
                  c.found ? VEK_SUCCESS : VEK_NOT_SUPPORTED_IN_MODE);
        EXPECT_EQ(BYTES(&nvm[4], &nvm[7]), (c.found ? BYTES{4, 0xEE, 6} : BYTES{4, 5, 6}));
    }
}

TEST(BrenqPhyIdNvm, MovesImagesOfAnyLengthThatFits) {
    struct {
        uint32_t length;
        std::vector<uint64_t> percents;
    } const cases[] = {{256, {0, 19, 39, 58, 78, 97}}, {5, {0, 40, 80}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.length);
        BRENQ_PHY_BENCH bench(kIntegratedAdapter);
        const auto& nvm = CountingDevice(bench, 1, 0xA8);
        auto expected = nvm;
        BYTES image(c.length);
        std::iota(image.begin(), image.end(), 0x81);
        std::ranges::copy(image, expected.begin());
        EXPECT_EQ(VekWritePhyIdNvmImage(bench.Handle, image.data(), c.length, RecordProgress),
                  VEK_SUCCESS);
        EXPECT_EQ(nvm, expected);
        EXPECT_EQ(RecordedProgress(), c.percents);

        BYTES read(c.length);
        EXPECT_EQ(VekReadPhyIdNvmImage(bench.Handle, read.data(), c.length, nullptr), VEK_SUCCESS);
        EXPECT_EQ(read, image);

        image.assign(257, 0);
        EXPECT_EQ(VekWritePhyIdNvmImage(bench.Handle, image.data(), 257, nullptr),
                  VEK_INVALID_PARAMETER);
        EXPECT_EQ(VekWritePhyIdNvmByte(bench.Handle, 256, 0), VEK_INVALID_PARAMETER);
        EXPECT_EQ(nvm, expected);
        EXPECT_TRUE(bench.FirmwareIsInCharge());
    }
}

TEST(BrenqCombinedI2C, PutsItsBytesOnTheWireAlsoForADeviceThatStretchesTheClock) {
    for (const uint64_t stretch : {0, 400}) {
        SCOPED_TRACE(stretch);
        BRENQ_PHY_BENCH bench;
        MACHINE_I2C_BUS& bus = BrenqModelI2cPins(bench.Device);
        MACHINE_I2C_COMBINED_DEVICE& device = *bus.Combined;
        device = {.Address = 0xA0, .Registers = {{0x1234, 0x5AC3}}};
        bus.ClockStretch = stretch;
        uint16_t value = 0;
        EXPECT_EQ(VekReadI2CCombined(bench.Handle, 0x1234, &value, 0xA0), VEK_SUCCESS);
        EXPECT_EQ(value, 0x5AC3);
        EXPECT_EQ(std::exchange(bus.Received, {}), (BYTES{0xA0, 0x25, 0x34, 0xA6, 0xA1}));

        EXPECT_EQ(VekWriteI2CCombined(bench.Handle, 0x7F80, 0xF00F, 0xA0), VEK_SUCCESS);
        EXPECT_EQ(device.Registers[0x7F80], 0xF00F);
        EXPECT_EQ(bus.Received, (BYTES{0xA0, 0xFE, 0x80, 0xF0, 0x0F, 0x80, 0xA1}));
        EXPECT_FALSE(bus.InTransfer);
        EXPECT_EQ(BrenqModelI2cCollisions(bench.Device), 0u);
        EXPECT_TRUE(bench.FirmwareIsInCharge());
    }
}

TEST(BrenqCombinedI2C, TriesThreeTimesAndReleasesThePins) {
    struct {
        const char* what;
        MACHINE_I2C_COMBINED_DEVICE device;
        VEK_STATUS status;
        bool stuck = false;
    } const cases[] = {
        {"refused twice", {.Refusals = 2}, VEK_SUCCESS},
        {"refused three times", {.Refusals = 3}, VEK_IO_FAILURE},
        {"nobody has the address", {.Address = 0xB0}, VEK_IO_FAILURE},
        {"the data line is stuck", {}, VEK_IO_FAILURE, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BRENQ_PHY_BENCH bench;
        MACHINE_I2C_BUS& bus = BrenqModelI2cPins(bench.Device);
        MACHINE_I2C_COMBINED_DEVICE& device = *bus.Combined;
        device = c.device;
        bus.HoldsDataLow = c.stuck;
        // With its right checksum this value is no refusal.
        EXPECT_EQ(VekWriteI2CCombined(bench.Handle, 1, 0xBADA, 0xBE), c.status);
        EXPECT_EQ(device.Registers[1], c.status == VEK_SUCCESS ? 0xBADA : 0);
        device.Refusals = c.device.Refusals;
        uint16_t value = 0;
        EXPECT_EQ(VekReadI2CCombined(bench.Handle, 1, &value, 0xBE), c.status);
        EXPECT_EQ(device.Refusals, 0u);
        EXPECT_FALSE(bus.InTransfer);
        EXPECT_EQ(ModelRegister(bench.Device, 0x881AC) & 0x2900, 0x2800u);
    }
}

TEST(BrenqCombinedI2C, NamesTheStepThatFailed) {
    BRENQ_PHY_BENCH bench;
    const TRACE_RECORDER recorder(VEK_TRACE_PHY_WRITE);
    EXPECT_EQ(VekWriteI2CCombined(bench.Handle, 1, 2, 0xB0), VEK_IO_FAILURE);
    const std::string trace = recorder.Text();
    EXPECT_NE(trace.find("ERROR I2C write: clock out device address failed\n"), trace.npos);
    EXPECT_EQ(trace.find("offset high"), trace.npos);
}

}  // namespace
