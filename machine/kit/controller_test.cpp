/*
 * Drives two small chips through the host's accesses and checks the bits that come back. The
 * fixture starts a computer with one function of the first chip and two functions of the second,
 * which share a controller. Within a test the steps build on each other, because each works on the
 * values that the last one left.
 */
#include "machine/kit/controller.h"

#include <gtest/gtest.h>

#include "machine/kit/inspect.h"

namespace {

using namespace kit;

void NoteLanes(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, 0) = value;
    Cell(function, 4) = function.Lanes;
}

constexpr REGISTER kRuledRegisters[] = {
    {.Offset = 12, .SelfClearing = 0x1, .Latency = 50},
    {.Offset = 8, .PowerOnValue = 0xFFFF'FF00, .ReadOnly = 0xFF00, .ClearOnOne = 0xFF'0000},
    {.Offset = 16, .PowerOnValue = 0x0101, .ClearOnRead = 0xFFFF},
};
constexpr REGISTER kOtherRegisters[] = {
    {.Offset = 8, .PowerOnValue = 0x4433'2211, .Write = NoteLanes},
    {.Offset = 0x3FF'FFFC, .PowerOnValue = 7, .Shared = true},
};
constexpr TOPIC kRuledTopic = {.Registers = kRuledRegisters};
constexpr TOPIC kOtherTopic = {.Registers = kOtherRegisters};
constexpr const TOPIC* kRuledTopics[] = {&kRuledTopic};
constexpr const TOPIC* kOtherTopics[] = {&kOtherTopic};
constexpr CHIP kChips[] = {{"ruled", 20, kRuledTopics}, {"other", 64 << 20, kOtherTopics}};

constexpr MACHINE_MODEL kModel = {
    .Family = "kit",
    .Create =
        [](const char*) {
            MACHINE_DEVICE* device = MachineNewDevice({});
            return CreateFunction(device, kChips[device->Identity.DeviceId], [](FUNCTION&) {});
        },
    .Read = nullptr,
    .Write = nullptr,
    .Reset = PowerOnFunction,
    .Free = FreeFunction,
};

struct Kit : testing::Test {
    Kit() {
        MachineAddModel(&kModel);
        MachineStart(
            "adapter 0:1:0.0 kit\n"
            "adapter 0:2:0.0 kit device=1\n"
            "adapter 0:2:0.1 kit device=1\n");
    }
    ~Kit() override { MachineRemoveModel(&kModel); }
    FUNCTION& At(const char* place) { return FunctionOf(MachineDevice(place)); }
};

TEST_F(Kit, RegistersFollowTheirRulesInEveryWidth) {
    FUNCTION& function = At("0:1:0.0");
    HostWrite(function, 0, 8, 0x8877'6655'4433'2211);
    HostWrite(function, 3, 2, 0xBBAA);
    EXPECT_EQ(HostRead(function, 2, 4), 0x66BB'AA33u);

    // From the top byte down: 12 is stored, FF loses the written 0F and leaves F0, the read-only
    // FF stays, and 34 is stored.
    HostWrite(function, 8, 4, 0x120F'0034);
    EXPECT_EQ(HostRead(function, 8, 4), 0x12F0'FF34u);
    HostWrite(function, 8, 1, 0x35);
    EXPECT_EQ(HostRead(function, 8, 4), 0x12F0'FF35u)
        << "bytes that were not written clear nothing";

    HostWrite(function, 12, 4, 0x1);
    MachineDelay(49);
    // The 0 written to bit 0 neither ends nor prolongs the wait of 50 microseconds, so the bit is
    // still set at 49 and gone at 50.
    HostWrite(function, 12, 4, 0x2);
    EXPECT_EQ(HostRead(function, 12, 4), 0x3u);
    MachineDelay(1);
    EXPECT_EQ(HostRead(function, 12, 4), 0x2u);

    // Reading byte 17 clears that byte alone, so 0x0101 becomes 0x0001. Of the next 8 bytes the
    // upper four lie beyond the chip's 20 and read as ones.
    EXPECT_EQ(HostRead(function, 17, 1), 0x01u);
    EXPECT_EQ(HostRead(function, 16, 8), 0xFFFF'FFFF'0000'0001u);

    PowerOnFunction(function.Device);
    EXPECT_EQ(HostRead(function, 4, 8), 0xFFFF'FF00'0000'0000u);
}

TEST_F(Kit, AnotherChipHasOtherRegistersAndItsHandlerLearnsTheBytes) {
    FUNCTION& function = At("0:2:0.0");
    // Byte 2 of 0x4433'2211 is replaced before the handler runs, which gets 0x44AA'2211 with lanes
    // 0x00FF'0000.
    HostWrite(function, 10, 1, 0xAA);
    EXPECT_EQ(HostRead(function, 0, 8), 0x00FF'0000'44AA'2211u);
}

TEST_F(Kit, FunctionsShareWhatIsSharedAndRestoreOnlyTheirOwn) {
    FUNCTION& first = At("0:2:0.0");
    FUNCTION& second = At("0:2:0.1");
    for (uint32_t offset : {0x3FF'FFFC, 0x100}) {
        HostWritePorts(first, 0, 4, offset);
        HostWritePorts(first, 4, 4, 9);
    }
    EXPECT_EQ(HostReadPorts(first, 4, 4), 9u);
    EXPECT_EQ(HostRead(second, 0x100, 4), 0u);

    RestoreRegisters(first);
    EXPECT_EQ(HostRead(first, 0x100, 4), 0u);
    EXPECT_EQ(HostRead(first, 8, 4), 0x4433'2211u);
    // 9 instead of the power-on 7 shows that the first function's write arrived here and that
    // restoring the first left it alone.
    EXPECT_EQ(HostRead(second, 0x3FF'FFFC, 4), 9u);
}

}  // namespace
