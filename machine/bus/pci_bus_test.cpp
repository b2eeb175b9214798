/*
 * Drives a simulated PCI bus through its ports, mapped memory, configuration space and DMA, and
 * checks what comes back. The fixture starts a machine from a text description before each test,
 * so the tests can count on the same three functions. Several tests write by one road and read by
 * another, which shows that both reach the same state. Accesses that must end the program run in
 * googletest's child processes, so the parent's mappings remain usable afterwards.
 */
#include "machine/bus/pci_bus.h"

#include <gtest/gtest.h>

#include "machine/bus/mappings.h"

namespace {

// All ones is what a PCI read gives when no function answers; narrower reads give as many ones as
// they have bits.
constexpr uint32_t kAbsent = 0xFFFF'FFFF;

// Functions 0:3:2.0 and 0:3:2.1 share a device number and so form a multi-function device, while
// 1:4:0.0 stands alone on another segment. The expected values below depend on this layout.
struct PciBus : testing::Test {
    PciBus() {
        MachineStart(
            "adapter 0:3:2.0 plain size=0x10000 ports=32\n"
            "adapter 0:3:2.1 plain device=0x1234\n"
            "adapter 1:4:0.0 plain\n");
        device = MachineDevice("0:3:2.0");
    }

    // Uses the base of whatever device points to at the time, so a test may plug in another
    // function first.
    uint8_t* Map(uint64_t length) {
        return static_cast<uint8_t*>(MachineMap(device->Resources[0].Base, length));
    }

    MACHINE_DEVICE* device;
};

// The address holds an enable bit, bus, device, function and offset: 0x80031100 is bus 3, device
// 2, function 1, offset 0. It has no room for a segment, so 0x80040000 finds nothing although
// 1:4:0.0 exists.
TEST_F(PciBus, ThePortsReachSegment0) {
    const struct {
        const char* what;
        uint32_t address, port, bytes, value;
    } cases[] = {
        {"identity of function 1", 0x8003'1100, 0xCFC, 4, 0x1234'7A7A},
        {"its upper half", 0x8003'1100, 0xCFE, 2, 0x1234},
        {"one of several functions", 0x8003'100C, 0xCFE, 1, 0x80},
        {"not enabled", 0x0003'1100, 0xCFC, 4, kAbsent},
        {"absent function", 0x8003'1200, 0xCFC, 4, kAbsent},
        {"on another segment", 0x8004'0000, 0xCFC, 2, 0xFFFF},
    };
    for (const auto& c : cases) {
        MachineWritePort(0xCF8, 4, c.address);
        EXPECT_EQ(MachineReadPort(c.port, c.bytes), c.value) << c.what;
    }
    // Bit 7 of the header type, 0x80 in the table above, must stay clear for a function without
    // siblings.
    EXPECT_EQ(MachineReadConfig(MachineDevice("1:4:0.0"), 0x0E, 1), 0u);
}

TEST_F(PciBus, OnlyWritableBitsChangeAndErrorsClearOnOne) {
    MachinePokeConfig(device, 0x06, 2, 0xA010);
    MachineWriteConfig(device, 0x00, 4, 0);
    // The upper half goes to the status register, where writing one clears an error: 0xA010 loses
    // 0x2000 and keeps 0x8000. Bit 0x0010 is read-only and survives being written as one.
    MachineWriteConfig(device, 0x04, 4, 0x2010'0002);
    EXPECT_EQ(MachineReadConfig(device, 0x00, 4), 0x0001'7A7Au);
    EXPECT_EQ(MachineReadConfig(device, 0x04, 4), 0x8010'0002u);
}

TEST_F(PciBus, CapabilitiesAreChained) {
    std::vector<uint32_t> ids;
    // The limit of nine entries ends the walk if a broken chain runs in a circle.
    for (uint32_t at = MachineReadConfig(device, 0x34, 1); at != 0 && ids.size() < 9;
         at = MachineReadConfig(device, at + 1, 1)) {
        ids.push_back(MachineReadConfig(device, at, 1));
    }
    EXPECT_EQ(ids, (std::vector<uint32_t>{0x01, 0x05, 0x11, 0x10}));
    MachineAddCapability(device, 0x140, 0x03);
    MachineAddCapability(device, 0x160, 0x10);
    // An extended header holds the next offset in its top 12 bits, the version in the next 4 and
    // the ID in the low 16. So 0x16010003 is ID 3, version 1, next at 0x160.
    EXPECT_EQ(MachineReadConfig(device, 0x100, 4), 0x1400'0000u);
    EXPECT_EQ(MachineReadConfig(device, 0x140, 4), 0x1601'0003u);
}

TEST_F(PciBus, EveryRoadEndsInTheSameRegister) {
    MachineWriteMapped(Map(0x1000) + 0x14, 4, 0x1122'3344);
    EXPECT_EQ(MachineReadPort(device->Resources[2].Base + 0x16, 2), 0x1122u);

    // Each bus takes 1 MiB and each device 32 KiB of this space: 0xE0000000 + 3 * 0x100000 + 2 *
    // 0x8000 gives 0xE0310000.
    auto* config = static_cast<uint8_t*>(MachineMap(0xE031'0000, 4096));
    const uint32_t open_and_write[] = {0x8000'0014, 0x5566'7788};
    // The copy must go upwards, since the first dword selects register 0x14 with bit 31 set and
    // the second carries the data for it.
    MachineCopyMapped(config + 38 * 4, open_and_write, 8);
    EXPECT_EQ(MachineReadRegister(device, 0, 0x14, 4), 0x5566'7788u);
    EXPECT_EQ(MachineReadConfig(device, 39 * 4, 4), 0x5566'7788u);
    // Without bit 31 the window is shut, so the 1 written next must not reach the register.
    MachineWriteConfig(device, 38 * 4, 4, 0x14);
    MachineWriteConfig(device, 39 * 4, 4, 1);
    EXPECT_EQ(MachineReadRegister(device, 0, 0x14, 4), 0x5566'7788u);
}

TEST_F(PciBus, RegistersAnswerOnlyAtTheirAddressAndWithPower) {
    uint8_t* registers = Map(0x1000);
    const uint32_t base = MachineReadConfig(device, 0x10, 4);
    MachineWriteMapped(registers, 4, 5);
    // Sizing a BAR: the 64 KiB size leaves the low 16 address bits at zero, and the 4 marks a
    // 64-bit memory BAR. Meanwhile the function has moved away from the mapped address.
    MachineWriteConfig(device, 0x10, 4, 0xFFFF'FFFF);
    EXPECT_EQ(MachineReadConfig(device, 0x10, 4), 0xFFFF'0004u);
    EXPECT_EQ(MachineReadMapped(registers, 4), kAbsent);
    MachineWriteConfig(device, 0x10, 4, base);
    EXPECT_EQ(MachineReadMapped(registers, 4), 5u);

    MachineSetPower(device, false);
    EXPECT_EQ(MachineReadConfig(device, 0, 4), kAbsent);
    MachineSetPower(device, true);
    // Losing power cleared the BAR and the command register, so restoring the base alone does not
    // bring the registers back.
    EXPECT_EQ(MachineReadConfig(device, 0x10, 4), 4u);
    MachineWriteConfig(device, 0x10, 4, base);
    EXPECT_EQ(MachineReadMapped(registers, 4), kAbsent);  // not enabled yet
    MachineRestart();
    EXPECT_EQ(MachineReadMapped(registers, 4), 0u);
}

TEST_F(PciBus, AMappingMaySpanWindowsAndTheyComeBack) {
    device = MachinePlug({0, 9, 0, 0}, &kPlainModel, "size=0x4000000");
    ASSERT_NE(device, nullptr);
    // 200 rounds of 64 MiB add up to 12.5 GiB, so address space that was not given back would pile
    // up.
    for (uint32_t round = 0; round < 200; ++round) {
        uint8_t* registers = Map(0x400'0000);
        ASSERT_NE(registers, nullptr);
        MachineWriteMapped(registers + 0x3FF'FFFC, 4, round);
        ASSERT_EQ(MachineReadRegister(device, 0, 0x3FF'FFFC, 4), round);
        ASSERT_TRUE(MachineUnmap(registers));
        ASSERT_FALSE(MachineUnmap(registers));
    }
    EXPECT_EQ(MachineMappings(), 0u);
}

TEST_F(PciBus, ATouchThatRealHardwareWouldNotForgiveEndsTheProgram) {
    uint8_t* registers = Map(0x1000);
    EXPECT_DEATH(*static_cast<volatile uint8_t*>(registers + 0x48) = 1,
                 "register 0x48 in resource 0 of 0:3:2.0 was touched without");
    // Four bytes from 0xFFE end at 0x1002, two past the 0x1000 mapped.
    EXPECT_DEATH(MachineReadMapped(registers + 0xFFE, 4), "behind the end of its mapping");
    MachineUnmap(registers);
    EXPECT_DEATH(MachineReadMapped(registers, 4), "not mapped any more");
}

TEST_F(PciBus, DmaReachesLiveBlocksOnly) {
    uint64_t first = 0, second = 0, word = 0x0102'0304'0506'0708;
    auto* block = static_cast<uint8_t*>(MachineAllocateDma(24, 8192, &first));
    EXPECT_GT(first, UINT32_MAX);
    // The OR has its low 13 bits clear only if both the bus address and the pointer are aligned to
    // 8192.
    EXPECT_EQ((first | reinterpret_cast<uintptr_t>(block)) % 8192, 0u);
    // 17 + 7 = 24 ends exactly at the block's end. The seventh byte of the little-endian word is
    // 0x02; an eighth would fall outside.
    EXPECT_TRUE(MachineDmaWrite(device, first + 17, &word, 7));
    EXPECT_EQ(block[23], 0x02);
    EXPECT_FALSE(MachineDmaWrite(device, first + 17, &word, 8));
    MachineFreeDma(block);
    MachineAllocateDma(24, 0, &second);
    EXPECT_FALSE(MachineDmaRead(device, first, &word, 8));
    EXPECT_EQ(MachineStrayAccesses(), 2u);
    EXPECT_EQ(MachineAllocations(), 1u);

    MachineWriteConfig(device, 0x04, 2, 0x0002);  // no bus master
    EXPECT_FALSE(MachineDmaRead(device, second, &word, 8));
    MachineLimitDmaTo32Bits();
    MachineAllocateDma(24, 0, &first);
    EXPECT_LT(first, UINT32_MAX);
}

using PciBusDeathTest = PciBus;

// The threadsafe style runs the test anew in a fresh process up to the fatal statement, instead of
// going on in a forked copy. Googletest also runs suites whose names end in DeathTest before the
// others.
TEST_F(PciBusDeathTest, AWrongAccessEndsTheProgramAndIsNamed) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    uint8_t* registers = Map(0x1000);
    EXPECT_DEATH(*static_cast<volatile uint8_t*>(registers + 0x18) = 0,
                 "register 0x18 in resource 0 of 0:3:2.0 was touched without the access");
    EXPECT_DEATH(MachineReadMapped(registers + 0xFFE, 4), "0xFFE .* behind the end of its mapping");
    MachineUnmap(registers);
    EXPECT_DEATH(MachineReadMapped(registers, 4), "not mapped any more");
}

TEST_F(PciBus, TheNthAccessFailsAndAPollIsLoggedOnce) {
    MachineClearLog();
    MachineFail(MACHINE_WRITE, 2);
    MachineFail(MACHINE_READ, 4);
    MachineWriteRegister(device, 0, 8, 4, 1);
    MachineWriteRegister(device, 0, 8, 4, 2);
    MachineWriteRegister(device, 0, 12, 4, 0);
    MachineWriteRegister(device, 0, 12, 4, 0);
    // The failed second write left the register at 1. The first three reads share a log row, the
    // failing fourth gives 0xFFFF, and the fifth starts a new row.
    for (int i = 0; i < 5; ++i) MachineReadRegister(device, 0, 8, 2);
    EXPECT_TRUE(MachineFailed());

    const MACHINE_LOG_ROW* rows = nullptr;
    const uint32_t count = MachineLog(&rows);
    std::vector<uint64_t> values;
    for (const auto& row : std::span(rows, count)) values.push_back(row.Value);
    EXPECT_EQ(values, (std::vector<uint64_t>{1, 2, 0, 0, 1, 0xFFFF, 1}));
    // Four writes and five reads make nine ticks, although the log has only seven rows.
    EXPECT_EQ(rows[count - 1].Time, 9u);
}

}  // namespace
