#include "storage/flash_serial_bus.h"

#include "storage/flash_generic.h"
#include "storage/flash_transfer.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t ADDRESS_SPACE = 1 << 24;
constexpr uint32_t kHalfClockUs = 1;
constexpr uint32_t kProgramPolls = 1000;
constexpr uint32_t kProgramPollUs = 5;

const VEK_SERIAL_FLASH_INTERFACE& Pins(const SERIAL_BUS* bus) { return bus->Handle->Flash.Serial; }

uint32_t ReadPins(SERIAL_BUS* bus, uint32_t reg) {
    uint32_t value = 0;
    if (bus->Status == VEK_SUCCESS) bus->Status = VekReadMacRegister32(bus->Handle, reg, &value);
    // All ones is a read that failed. Written back, it would set whatever else the register
    // controls: on some controllers that erases the whole part.
    if (bus->Status == VEK_SUCCESS && value == UINT32_MAX) bus->Status = VEK_REGISTERS_UNREACHABLE;
    return value;
}

void SetPin(SERIAL_BUS* bus, uint32_t reg, uint32_t mask, bool level) {
    const uint32_t value = ReadPins(bus, reg);
    if (bus->Status != VEK_SUCCESS) return;
    bus->Status = VekWriteMacRegister32(bus->Handle, reg, level ? value | mask : value & ~mask);
}

void SetClock(SERIAL_BUS* bus, bool level) {
    SetPin(bus, Pins(bus).ControlRegister, Pins(bus).ClockMask, level);
    VekDelayMicroseconds(kHalfClockUs);
}

void SetChipSelect(SERIAL_BUS* bus, bool level) {
    SetPin(bus, Pins(bus).ControlRegister, Pins(bus).ChipSelectMask, level);
}

void SetDataOut(SERIAL_BUS* bus, bool level) {
    SetPin(bus, Pins(bus).DataRegister, Pins(bus).DataOutMask, level);
}

void PulseClock(SERIAL_BUS* bus) {
    SetClock(bus, true);
    SetClock(bus, false);
}

// The first bit of an answer is on the line as soon as the command is complete.
uint32_t ReceiveBit(SERIAL_BUS* bus) {
    if (bus->Answering) PulseClock(bus);
    bus->Answering = true;
    return (ReadPins(bus, Pins(bus).DataRegister) & Pins(bus).DataInMask) >> Pins(bus).DataInShift;
}

}  // namespace

void SerialBegin(SERIAL_BUS* bus, uint8_t opcode) {
    SetChipSelect(bus, false);
    bus->Answering = false;
    SerialSend(bus, opcode);
}

void SerialBeginAt(SERIAL_BUS* bus, uint8_t opcode, uint32_t address) {
    SerialBegin(bus, opcode);
    for (const uint32_t shift : {16, 8, 0}) SerialSend(bus, static_cast<uint8_t>(address >> shift));
}

void SerialSend(SERIAL_BUS* bus, uint8_t byte) {
    for (uint32_t bit = 0x80; bit != 0; bit >>= 1) {
        SetDataOut(bus, (byte & bit) != 0);
        PulseClock(bus);
    }
}

uint8_t SerialReceive(SERIAL_BUS* bus) {
    uint32_t byte = 0;
    for (uint32_t bit = 0; bit < 8; bit++) byte = byte << 1 | ReceiveBit(bus);
    return static_cast<uint8_t>(byte);
}

VEK_STATUS SerialEnd(SERIAL_BUS* bus) {
    SetChipSelect(bus, true);
    if (bus->Status != VEK_SUCCESS) {
        // A part left selected would take the next command for more of this one, and with the clock
        // left high it would miss that command's first bit.
        _VekSerialFlashSetChipSelect(bus->Handle, 1);
        _VekSerialFlashLowerClock(bus->Handle);
    }
    return bus->Status;
}

void SerialCommand(SERIAL_BUS* bus, uint8_t opcode, std::initializer_list<uint8_t> data) {
    SerialBegin(bus, opcode);
    for (const uint8_t byte : data) SerialSend(bus, byte);
    (void)SerialEnd(bus);
}

void SerialEnableWriting(SERIAL_BUS* bus) {
    SerialCommand(bus, SERIAL_WRITE_ENABLE);
    SerialCommand(bus, SERIAL_WRITE_ENABLE);
}

uint8_t SerialWaitWhileBusy(SERIAL_BUS* bus, uint32_t polls, uint32_t pause_microseconds) {
    uint8_t status = SERIAL_STATUS_BUSY;
    (void)VekPoll(POLL_ORDER::PAUSE_THEN_READ, polls, pause_microseconds, [&] {
        SerialBegin(bus, SERIAL_READ_STATUS);
        status = SerialReceive(bus);
        if (SerialEnd(bus) == VEK_SUCCESS) return (status & SERIAL_STATUS_BUSY) == 0;
        status = SERIAL_STATUS_BUSY;
        return true;
    });
    return status;
}

bool SerialFinishesProgramming(SERIAL_BUS* bus) {
    return (SerialWaitWhileBusy(bus, kProgramPolls, kProgramPollUs) & SERIAL_STATUS_BUSY) == 0;
}

bool IsInsideSerialPart(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length) {
    const uint32_t size = handle->Flash.FlashDeviceSize;
    return RangeFits(offset, length, size != 0 && size < ADDRESS_SPACE ? size : ADDRESS_SPACE);
}

void _VekSerialFlashLowerClock(VEK_ADAPTER_HANDLE handle) {
    SERIAL_BUS bus = {handle};
    SetClock(&bus, false);
}

void _VekSerialFlashSetChipSelect(VEK_ADAPTER_HANDLE handle, uint8_t level) {
    SERIAL_BUS bus = {handle};
    SetChipSelect(&bus, level != 0);
}

void _VekSerialFlashSetDataOut(VEK_ADAPTER_HANDLE handle, uint8_t level) {
    SERIAL_BUS bus = {handle};
    SetDataOut(&bus, level != 0);
}
