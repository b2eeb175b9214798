// Registers without behaviour: the bits that they keep, and what a reset leaves in them.
#include "machine/models/dovra/controller.h"

namespace dovra_model {
namespace {

constexpr uint32_t CONTROL_SPEED_1000 = Bit(9);
constexpr uint32_t EEPROM_CONTROL = 0x10;
constexpr uint32_t FLASH_WRITES_DISABLED = Bit(4);

constexpr REGISTER Keeps(uint32_t offset, uint32_t bits) {
    return {.Offset = offset, .ReadOnly = ~bits};
}

constexpr uint32_t PAGE_ADDRESS = 0xFFFF'F000;
constexpr uint32_t DESCRIPTOR_ADDRESS = 0xFFFF'FFF0;
constexpr uint32_t RING_BYTES = 0xF'FF80;

void WriteWaterMark(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value & 0xFFF8);
}

constexpr REGISTER kK302Widths[] = {
    Keeps(0x110, PAGE_ADDRESS),  // the two receive rings
    Keeps(0x118, RING_BYTES),   Keeps(0x138, PAGE_ADDRESS),
    Keeps(0x140, RING_BYTES),   {.Offset = 0x160, .Write = WriteWaterMark},  // the high water mark
    Keeps(0x408, 0xFFFF'FFC0),  Keeps(0x420, PAGE_ADDRESS),                  // the transmit ring
    Keeps(0x428, RING_BYTES),
};

constexpr REGISTER kWidths[] = {
    Keeps(0x2800, DESCRIPTOR_ADDRESS),                         // the receive ring
    Keeps(0x2808, RING_BYTES),         Keeps(0x2820, 0xFFFF),  // its delay
    Keeps(0x3800, DESCRIPTOR_ADDRESS),                         // the transmit ring
    Keeps(0x3808, RING_BYTES),
};

constexpr REGISTER kEtherTypeWidth[] = {Keeps(0x38, 0xFFFF)};

constexpr REGISTER kResetValues[] = {
    {.Offset = 0x28, .PowerOnValue = 0x00C2'8001},  // address and EtherType of pause frames
    {.Offset = 0x2C, .PowerOnValue = 0x100},
    {.Offset = 0x30, .PowerOnValue = 0x8808},
    {.Offset = 0x38, .PowerOnValue = 0x8100'8100},  // EtherTypes of tags
};

void SetResetBits(FUNCTION& function, RESET kind) {
    if (MachineNumberSetting(function.Device, "configured", 0, 1) != 0) {
        Cell(function, CONTROL) |= CONTROL_SPEED_1000;
    }
    if (TypeOf(function) <= K476) Cell(function, EEPROM_CONTROL) |= FLASH_WRITES_DISABLED;
}

}  // namespace

extern const TOPIC kK302WidthsTopic = {.Registers = kK302Widths};
extern const TOPIC kWidthsTopic = {.Registers = kWidths};
extern const TOPIC kEtherTypeWidthTopic = {.Registers = kEtherTypeWidth};
extern const TOPIC kResetValuesTopic = {.Registers = kResetValues, .Reset = SetResetBits};

}  // namespace dovra_model
