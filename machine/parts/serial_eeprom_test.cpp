/*
 * Plays a host that drives an EEPROM part bit by bit through its pins, and checks the memory and
 * the part's output line. Command turns value-and-width fields into clocked bits, highest first,
 * within one selection and returns what came back. Each test builds a HOST, which starts the
 * machine, and lets the write time pass with MachineDelay before it expects a write to be
 * finished.
 */
#include "machine/parts/serial_eeprom.h"

#include <gtest/gtest.h>

#include <initializer_list>
#include <vector>

#include "machine/machine.h"

namespace {

struct FIELD {
    uint32_t Value;
    uint32_t Bits;
};

struct HOST {
    HOST(MACHINE_EEPROM_PROTOCOL protocol, uint32_t words, uint32_t address_bits)
        : Bytes(2 * words, 0xEE), Part{{Bytes.data(), words}, protocol, address_bits, 8} {
        MachineStart("");
    }

    // One selection; answers the part's line after each of the last 32 rising edges.
    uint32_t Command(std::initializer_list<FIELD> fields) {
        MachineSerialEepromSetPins(&Part, Selecting, false, false);
        uint32_t seen = 0;
        for (const FIELD& field : fields) {
            for (uint32_t bit = field.Bits; bit-- > 0;) {
                MachineSerialEepromSetPins(&Part, Selecting, true, field.Value >> bit & 1);
                seen = seen << 1 | MachineSerialEepromOutput(&Part);
                MachineSerialEepromSetPins(&Part, Selecting, false, false);
            }
        }
        MachineSerialEepromSetPins(&Part, !Selecting, false, false);
        return seen;
    }

    // Declared in the order of initialisation: Part takes the pointer from Bytes, and Selecting
    // reads Part.Protocol.
    std::vector<uint8_t> Bytes;
    MACHINE_SERIAL_EEPROM Part;
    const bool Selecting = Part.Protocol == MACHINE_EEPROM_PROTOCOL::MICROWIRE;
};

TEST(SerialEeprom, SpiWritesWholeBytesOnceEnabledAndWrapsInThePage) {
    HOST host(MACHINE_EEPROM_PROTOCOL::SPI, 256, 8);
    const std::vector<uint8_t> before = host.Bytes;
    host.Command({{0x0A, 8}, {0x16, 8}, {0x11, 8}});
    host.Command({{0x06, 8}});
    // Nine data bits are no whole number of bytes, so nothing is written, yet the enable stays for
    // the next write.
    host.Command({{0x0A, 8}, {0x16, 8}, {0x111, 9}});
    EXPECT_EQ(host.Bytes, before);

    host.Command({{0x0A, 8}, {0x16, 8}, {0x11'2233, 24}});
    EXPECT_EQ(host.Command({{0x05, 8}, {0, 8}}), 0xFF01u);
    EXPECT_EQ(host.Command({{0x0B, 8}, {0x16, 8}, {0, 8}}), 0xFF'FFFFu) << "busy";
    MachineDelay(host.Part.Cells.WriteTime);
    EXPECT_EQ(host.Command({{0x05, 8}, {0, 8}}), 0xFF00u);
    // Bit 3 of the opcode is address bit 8, so 0x0B with 0x16 reads from 0x116. The third byte
    // written, 0x33, wrapped from 0x118 to 0x110, the low byte of word 0x88.
    EXPECT_EQ(host.Command({{0x0B, 8}, {0x16, 8}, {0, 24}}), 0xFF11'22EEu);
    EXPECT_EQ(host.Command({{0x03, 8}, {0x16, 8}, {0, 24}}), 0xFFEE'EEEEu);
    EXPECT_EQ(MachineEepromRead(&host.Part.Cells, 0x88), 0xEE33);
}

TEST(SerialEeprom, MicrowireWritesBetweenEnableAndDisableAndShowsItsAddressWidth) {
    HOST host(MACHINE_EEPROM_PROTOCOL::MICROWIRE, 64, 6);
    host.Command({{0b101, 3}, {4, 6}, {0x1111, 16}});
    host.Command({{0b10011, 7}, {0, 4}});
    host.Command({{0b101, 3}, {5, 6}, {0x1234, 16}});
    EXPECT_EQ(host.Command({{0, 1}}), 0u) << "busy";
    MachineDelay(host.Part.Cells.WriteTime);
    EXPECT_EQ(host.Command({{0, 1}}), 1u);
    host.Command({{0b10000, 5}, {0, 4}});
    host.Command({{0b101, 3}, {5, 6}, {0x2222, 16}});

    // The line is high for eight bits, is 0 at the ninth, which is the last address bit, and then
    // gives the word.
    EXPECT_EQ(host.Command({{0b110, 3}, {5, 6}, {0, 16}}), 0x1FE'1234u);
    EXPECT_EQ(MachineEepromRead(&host.Part.Cells, 4), 0xEEEE);
}

}  // namespace
