// Commands to a serial flash part, sent bit by bit on the pins that the family has described.
#pragma once
#include <cstdint>
#include <initializer_list>

#include "adapter.h"
#include "storage/flash_transfer.h"

constexpr uint8_t SERIAL_WRITE_STATUS = 0x01;
constexpr uint8_t SERIAL_PROGRAM = 0x02;
constexpr uint8_t SERIAL_READ = 0x03;
constexpr uint8_t SERIAL_WRITE_DISABLE = 0x04;
constexpr uint8_t SERIAL_READ_STATUS = 0x05;
constexpr uint8_t SERIAL_WRITE_ENABLE = 0x06;
constexpr uint8_t SERIAL_READ_PRODUCT_ID = 0x15;
constexpr uint8_t SERIAL_ENABLE_STATUS_WRITE = 0x50;
constexpr uint8_t SERIAL_READ_MAKER_ID = 0x90;
constexpr uint8_t SERIAL_READ_JEDEC_ID = 0x9F;
constexpr uint8_t SERIAL_READ_SIGNATURE = 0xAB;

constexpr uint8_t SERIAL_STATUS_BUSY = 0x01;

// One sequence on the pins. After the first register access that fails no more bits are sent, for
// they would make up another command than the one that was meant.
struct SERIAL_BUS {
    VEK_ADAPTER_HANDLE Handle;
    VEK_STATUS Status = VEK_SUCCESS;
    bool Answering = false;  // the first bit of the current answer has been taken
};

// Runs `work(bus)` between the family's hooks, if they give access.
template <typename Work>
VEK_STATUS WithSerialBus(VEK_ADAPTER_HANDLE handle, Work work) {
    const VEK_SERIAL_FLASH_INTERFACE& pins = handle->Flash.Serial;
    SERIAL_BUS bus = {handle, CallSlotOr(VEK_SUCCESS, pins.Acquire, handle)};
    const VEK_STATUS status = bus.Status == VEK_SUCCESS ? work(&bus) : VEK_SUCCESS;
    if (pins.Release != nullptr) pins.Release(handle);
    return VekFirstFailure(bus.Status, status);
}

// The same for erasing and programming. A controller may grant its pins while another agent owns
// the flash, so the hooks alone do not protect that agent's work.
template <typename Work>
VEK_STATUS WithSerialBusForWriting(VEK_ADAPTER_HANDLE handle, Work work) {
    return WithFlashToChange(handle, [&] { return WithSerialBus(handle, work); });
}

// A command begins with one of the first two, and takes effect at its end.
void SerialBegin(SERIAL_BUS* bus, uint8_t opcode);
void SerialBeginAt(SERIAL_BUS* bus, uint8_t opcode, uint32_t address);
void SerialSend(SERIAL_BUS* bus, uint8_t byte);
uint8_t SerialReceive(SERIAL_BUS* bus);
VEK_STATUS SerialEnd(SERIAL_BUS* bus);  // the state of the bus

// Whole commands.
void SerialCommand(SERIAL_BUS* bus, uint8_t opcode, std::initializer_list<uint8_t> data = {});
void SerialEnableWriting(SERIAL_BUS* bus);

// Pauses and reads the status register, until the part is idle or the polls are used up. Gives the
// last value read.
uint8_t SerialWaitWhileBusy(SERIAL_BUS* bus, uint32_t polls, uint32_t pause_microseconds);

// After a program command. False: the part is still busy, or a register access has failed.
bool SerialFinishesProgramming(SERIAL_BUS* bus);

// Reads from `address` on, up to the first byte that is not `expected(index)`. Gives the number of
// equal ones.
template <typename Expected>
uint32_t SerialCountEqual(SERIAL_BUS* bus, uint32_t address, uint32_t length, Expected expected) {
    SerialBeginAt(bus, SERIAL_READ, address);
    uint32_t equal = 0;
    while (equal < length && SerialReceive(bus) == expected(equal)) equal++;
    return SerialEnd(bus) == VEK_SUCCESS ? equal : 0;
}

// A part drops the address bits that it has no use for, so a write behind its end would land at its
// start. A part of unknown size ends with the 24 address bits.
bool IsInsideSerialPart(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length);
