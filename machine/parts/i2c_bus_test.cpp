/*
 * Plays an I2C master edge by edge against a bus and checks what its memories and its combined
 * device answer. MASTER turns bytes into pulses for MachineI2cDrive; a second Send with no Stop
 * between makes a repeated start, and Receive ends the transfer with its own stop. Both tests call
 * MachineStart first, since the bus reads the machine's clock.
 */
#include "machine/parts/i2c_bus.h"

#include <gtest/gtest.h>

#include "machine/machine.h"

namespace {

struct MASTER {
    MACHINE_I2C_BUS Bus;

    // Gives the data line as it was before the clock fell again.
    bool Pulse(bool before, bool after) {
        // Where the two levels differ, the data move while the clock is high: high to low is a
        // start, low to high a stop.
        MachineI2cDrive(&Bus, {false, before});
        MachineI2cDrive(&Bus, {true, before});
        const bool line = MachineI2cDrive(&Bus, {true, after}).Data;
        MachineI2cDrive(&Bus, {false, after});
        return line;
    }
    bool Bit(bool level) { return Pulse(level, level); }
    void Stop() { Pulse(false, true); }

    // Behind a start. False: a byte was not acknowledged.
    bool Send(std::initializer_list<uint8_t> bytes) {
        Pulse(true, false);
        for (const uint8_t byte : bytes) {
            for (uint32_t bit = 0x80; bit != 0; bit >>= 1) Bit(byte & bit);
            if (Bit(true)) return false;
        }
        return true;
    }

    uint32_t Receive(uint32_t count, bool acknowledge_last = false) {
        uint32_t value = 0;
        while (count-- != 0) {
            for (int i = 0; i < 8; i++) value = value << 1 | Bit(true);
            // The count is already lowered here, so 0 means the last byte, whose ninth bit stays
            // high to end the reading.
            Bit(count == 0 && !acknowledge_last);
        }
        Stop();
        return value;
    }
};

TEST(I2cBusPart, EachMemoryAnswersItsOwnAddressAndWraps) {
    MachineStart("");
    MASTER master = {{.Memories = MachineI2cModule(MACHINE_MODULE_SFP)}};
    EXPECT_TRUE(master.Send({0xA2, 0xFF, 0x12, 0x34}));
    master.Stop();
    EXPECT_FALSE(master.Send({0xA4}));
    EXPECT_TRUE(master.Send({0xA2, 0xFF}) && master.Send({0xA3}));
    EXPECT_EQ(master.Receive(2), 0x1234u);
    // The writes to 0xA2 went to its offsets 255 and 0; this memory still has 0 and the identifier
    // 3 there.
    EXPECT_TRUE(master.Send({0xA0, 0xFF}) && master.Send({0xA1}));
    EXPECT_EQ(master.Receive(2), 0x0003u);
    EXPECT_FALSE(master.Bus.InTransfer);
}

TEST(I2cBusPart, ACombinedWriteThatEndsWithAStopCountsOnlyWhereTheDeviceTakesIt) {
    struct {
        const char* what;
        bool writes_at_stop;
        uint8_t checksum;
        uint32_t answer;
    } const cases[] = {
        {"taken", true, 0x80, 0xF00F'00},
        {"wrong checksum", true, 0x81, 0x0000'FF},
        {"the device wants to be asked", false, 0x80, 0x0000'FF},
    };
    MachineStart("");
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        MASTER master;
        master.Bus.Combined = {.WritesAtStop = c.writes_at_stop};
        // FE + 80 + F0 + 0F with the carries added back is 7F, whose complement is 80.
        EXPECT_TRUE(master.Send({0xBE, 0xFE, 0x80, 0xF0, 0x0F, c.checksum}));
        master.Stop();
        EXPECT_TRUE(master.Send({0xBE, 0xFF, 0x80, 0x7F}) && master.Send({0xBF}));
        EXPECT_EQ(master.Receive(3, true), c.answer);
        EXPECT_FALSE(master.Bus.InTransfer);
    }
}

}  // namespace
