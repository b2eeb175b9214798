#include "machine/parts/serial_flash.h"

#include <gtest/gtest.h>

#include <vector>

#include "machine/machine.h"

namespace {

void Send(MACHINE_SERIAL_FLASH* flash, std::initializer_list<uint8_t> command) {
    MachineSerialFlashSetPins(flash, false, false, false);
    for (const uint8_t byte : command) {
        for (uint32_t bit = 0x80; bit != 0; bit >>= 1) {
            MachineSerialFlashSetPins(flash, false, true, byte & bit);
            MachineSerialFlashSetPins(flash, false, false, byte & bit);
        }
    }
    MachineSerialFlashSetPins(flash, true, false, false);
}

// The library's tests are only as strict as the part is.
TEST(SerialFlashPart, ForgivesNothing) {
    MachineStart("");
    std::vector<uint8_t> bytes(0x2000, 0xF0);
    MACHINE_SERIAL_FLASH flash = {.Bytes = bytes.data(), .Size = 0x2000};
    std::vector<uint8_t> expected = bytes;

    Send(&flash, {0x02, 0, 0, 0, 0x00});  // no write enable
    Send(&flash, {0x06});
    Send(&flash, {0x02, 0, 0x21, 0xFF, 0x3C, 0x5A});  // wraps in the part and in the page
    expected[0x1FF] = 0x30;
    expected[0x100] = 0x50;
    Send(&flash, {0x06});  // busy
    Send(&flash, {0x20, 0, 0, 0});
    MachineDelay(flash.ProgramTime);
    Send(&flash, {0x20, 0, 0, 0});  // the enable was used up
    EXPECT_TRUE(bytes == expected);
}

}  // namespace
