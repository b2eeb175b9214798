/*
 * Moves bytes and words over I2C by writing a command word to a bus's command register and polling
 * it until the done bit appears. OnBus frames the transfers: it checks the bus number, then takes
 * the PHY flash ownership, then gives the pins to the command register, and leaves out the last
 * two steps for a caller who owns the flash already. Since the hardware moves two bytes at a time,
 * a byte read drops the upper half, and a byte write first fetches a neighbour to send along. The
 * calls for the pluggable module pick their bus with ModuleBus and otherwise share this path.
 */
#include "module5/phy/brenq_i2c.h"

#include "module5/brenq_adapter.h"
#include "module5/hardware/brenq_mdio.h"
#include "module5/hardware/brenq_phy_registers.h"
#include "registers/confirmed_read.h"
#include "vek/os.h"

namespace {

constexpr uint8_t kModuleEeprom = 0xA0;
// No register follows this one within 8 bits, so a write here needs the byte before it as its
// partner.
constexpr uint8_t kLastRegister = 0xFF;

constexpr BIT_FIELD kLowByte = Bits(7, 0);
constexpr BIT_FIELD kHighByte = Bits(15, 8);

constexpr char kCommandFailed[] = "Can't write command to I2C.\n";
constexpr char kReadFailed[] = "ERROR: Unable to read data.\n";

// DeviceAddress is in the 8-bit form, with the read/write bit at the bottom.
struct TRANSFER {
    uint8_t MdioPort;
    uint8_t DeviceAddress;
    uint8_t Register;
};

// Behind a Qlx PHY the module has the bus after the PHY's.
uint8_t ModuleBus(VEK_ADAPTER_HANDLE handle) {
    // The sum is not checked here; OnBus refuses a number past the last bus with
    // VEK_INVALID_PARAMETER.
    return brenq_mdio_port(_VekBrenqHw(handle)) + (_VekBrenqHasQlxPhy(handle) ? 1 : 0);
}

// Bits outside the four fields come from `other_bits`: TransferWord starts from 0,
// WriteWithNextByte from what the register held.
uint32_t Command(uint32_t other_bits, const TRANSFER& transfer, bool read, uint16_t data) {
    uint32_t command = PutBits(other_bits, BRENQ_I2C_COMMAND_READ, read);
    // The shift drops the read/write bit, which has a field of its own: 0xA0 becomes 0x50.
    command = PutBits(command, BRENQ_I2C_COMMAND_DEVICE, transfer.DeviceAddress >> 1);
    command = PutBits(command, BRENQ_I2C_COMMAND_REGISTER, transfer.Register);
    return PutBits(command, BRENQ_I2C_COMMAND_DATA, data);
}

// Ends early on the done bit or on a failed register read. Only running out of polls gives
// VEK_TIMEOUT. The error bit is not looked at, so callers have to test it in *command.
VEK_STATUS PollUntilDone(VEK_ADAPTER_HANDLE handle, uint32_t mdio_port, uint32_t polls,
                         uint32_t pause_microseconds, uint32_t* command) {
    VEK_STATUS status = VEK_SUCCESS;
    // Reading comes before the pause, so a command that is already over costs no delay.
    const bool over = VekPoll(POLL_ORDER::READ_THEN_PAUSE, polls, pause_microseconds, [&] {
        status = VekReadMacRegister32(handle, BRENQ_I2C_COMMAND(mdio_port), command);
        return status != VEK_SUCCESS || GetBits(*command, BRENQ_I2C_COMMAND_DONE) != 0;
    });
    if (!over) return VEK_TIMEOUT;
    return VekTraceFailure(status, BRENQ_TRACE_PHY, "Can't read data from I2C register.\n");
}

// Must follow the write of a command. *data changes only on success; after a write command it gets
// the register's data field as well, so callers pass a variable that they can lose.
VEK_STATUS FinishCommand(VEK_ADAPTER_HANDLE handle, uint8_t mdio_port, uint16_t* data) {
    uint32_t command = 0;
    VEK_STATUS status = _VekBrenqWaitForI2CCommand(handle, mdio_port);
    if (status != VEK_SUCCESS) return status;
    // The wait returns a status alone, so the register is read again for the error bit and the
    // data.
    status = VekReadMacRegister32(handle, BRENQ_I2C_COMMAND(mdio_port), &command);
    if (status != VEK_SUCCESS) return status;
    // A failed read looks like the end of the command and may have cut the wait short.
    if (GetBits(command, BRENQ_I2C_COMMAND_ERROR) != 0 ||
        GetBits(command, BRENQ_I2C_COMMAND_DONE) == 0) {
        return VekTraceFailure(VEK_IO_FAILURE, BRENQ_TRACE_PHY, "%s", kCommandFailed);
    }
    *data = GetBits(command, BRENQ_I2C_COMMAND_DATA);
    return VEK_SUCCESS;
}

// Who holds the ownership already has chosen the pins' driver himself.
template <typename Work>
VEK_STATUS OnBus(VEK_ADAPTER_HANDLE handle, uint8_t mdio_port, Work work) {
    // Checked before anything is taken, so that a bad number leaves ownership and pins as they
    // were.
    if (mdio_port >= BRENQ_MDIO_PORTS) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, BRENQ_TRACE_PHY, "Invalid port number\n");
    }
    if (handle->PhyFlash.Owned) return work();
    // The pins are switched only once the ownership is held, and a failure to switch them still
    // passes through its release.
    return _VekBrenqWithPhyOwnership(handle, [&] {
        const VEK_STATUS status = _VekBrenqSelectI2CCommands(handle, mdio_port);
        return status != VEK_SUCCESS ? status : work();
    });
}

VEK_STATUS TransferWord(VEK_ADAPTER_HANDLE handle, const TRANSFER& transfer, bool read,
                        uint16_t* data) {
    return OnBus(handle, transfer.MdioPort, [&] {
        // On a read *data is an output that may hold nothing yet, so 0 goes into the data field.
        const VEK_STATUS status =
            VekWriteMacRegister32(handle, BRENQ_I2C_COMMAND(transfer.MdioPort),
                                  Command(0, transfer, read, read ? 0 : *data));
        if (status != VEK_SUCCESS)
            return VekTraceFailure(status, BRENQ_TRACE_PHY, "%s", kCommandFailed);
        return FinishCommand(handle, transfer.MdioPort, data);
    });
}

// Sends the byte behind the target along unchanged. With value 0x12 for register 0x10 and 0x34
// found in 0x11, the word is 0x3412. The register must be below 0xFF, and the caller keeps the
// ownership from the read to the write.
VEK_STATUS WriteWithNextByte(VEK_ADAPTER_HANDLE handle, const TRANSFER& transfer, uint8_t value) {
    uint8_t next = 0;
    VEK_STATUS status = VekTraceFailure(
        VekReadI2CByte(handle, transfer.Register + 1, transfer.DeviceAddress, &next),
        BRENQ_TRACE_PHY, "Can't read next byte from eeprom.\n");
    if (status != VEK_SUCCESS) return status;

    const uint32_t offset = BRENQ_I2C_COMMAND(transfer.MdioPort);
    uint32_t previous = 0;
    // This comes after the neighbour was read, because that transfer uses a command register too;
    // the bits carried over are the latest ones.
    status = VekTraceFailure(VekReadMacRegister32(handle, offset, &previous), BRENQ_TRACE_PHY,
                             "Can't read from I2C register.\n");
    if (status != VEK_SUCCESS) return status;

    uint16_t word = PutBits(uint16_t{value}, kHighByte, next);
    status = VekWriteMacRegister32(handle, offset, Command(previous, transfer, false, word));
    if (status != VEK_SUCCESS) {
        VekDebugPrint(BRENQ_TRACE_PHY, "Can't write data to I2C eeprom at address %d.\n",
                      transfer.Register);
        return status;
    }
    return FinishCommand(handle, transfer.MdioPort, &word);
}

}  // namespace

VEK_STATUS _VekBrenqSetI2CPins(VEK_ADAPTER_HANDLE handle, uint32_t mdio_port, BIT_FIELD field,
                               uint32_t value) {
    const uint32_t reg = BRENQ_I2C_PINS(mdio_port);
    uint32_t pins = 0;
    // The fields not asked for go back as they were read, so a false reading would change other
    // pins as well.
    const VEK_STATUS status = _VekReadConfirmedMacRegister32(handle, reg, &pins);
    if (status != VEK_SUCCESS) return status;
    return VekWriteMacRegister32(handle, reg, PutBits(pins, field, value));
}

VEK_STATUS _VekBrenqSelectI2CCommands(VEK_ADAPTER_HANDLE handle, uint8_t mdio_port) {
    return _VekBrenqSetI2CPins(handle, mdio_port, BRENQ_I2C_PINS_BY_SOFTWARE, 0);
}

// Success says only that the command is over; FinishCommand tests whether it went well.
VEK_STATUS _VekBrenqWaitForI2CCommand(VEK_ADAPTER_HANDLE handle, uint8_t mdio_port) {
    _VekBrenqTracePhyEntry();
    constexpr uint32_t kPolls = 100;
    constexpr uint32_t kPauseUs = 100;
    uint32_t command = 0;
    return PollUntilDone(handle, mdio_port, kPolls, kPauseUs, &command);
}

VEK_STATUS _VekBrenqWaitForI2CCommandByPort(VEK_ADAPTER_HANDLE handle) {
    _VekBrenqTracePhyEntry();
    // 1000 polls of 10 us make the same 10 ms as the other wait, in finer steps.
    constexpr uint32_t kPolls = 1000;
    constexpr uint32_t kPauseUs = 10;
    uint32_t command = 0;
    const VEK_STATUS status =
        PollUntilDone(handle, VekGetPortNumber(handle), kPolls, kPauseUs, &command);
    // The command value is at hand here, so the error bit is tested at once, and a timeout, a
    // failed read and a refused command end alike.
    if (status == VEK_SUCCESS && GetBits(command, BRENQ_I2C_COMMAND_ERROR) == 0) return VEK_SUCCESS;
    return VekTraceFailure(VEK_IO_FAILURE, BRENQ_TRACE_PHY, "ERROR: timeout on SB MVRX\n");
}

VEK_STATUS _VekBrenqReadI2CWordByMdioPort(VEK_ADAPTER_HANDLE handle, uint8_t reg,
                                          uint8_t device_address, uint8_t mdio_port,
                                          uint16_t* value) {
    _VekBrenqTracePhyEntry();
    // The order inside the braces is that of TRANSFER, the reverse of the parameters. All three
    // are uint8_t, so a swap would compile unnoticed.
    return TransferWord(handle, {mdio_port, device_address, reg}, true, value);
}

VEK_STATUS _VekBrenqWriteI2CWordByMdioPort(VEK_ADAPTER_HANDLE handle, uint8_t reg,
                                           uint8_t device_address, uint8_t mdio_port,
                                           uint16_t value) {
    _VekBrenqTracePhyEntry();
    // FinishCommand writes into this function's own copy, and the caller's value stays as it was.
    return TransferWord(handle, {mdio_port, device_address, reg}, false, &value);
}

VEK_STATUS _VekBrenqReadI2CByteByMdioPort(VEK_ADAPTER_HANDLE handle, uint8_t reg,
                                          uint8_t device_address, uint8_t mdio_port,
                                          uint8_t* value) {
    _VekBrenqTracePhyEntry();
    uint16_t word = 0;
    const VEK_STATUS status =
        _VekBrenqReadI2CWordByMdioPort(handle, reg, device_address, mdio_port, &word);
    // The word starts at `reg` itself, odd or even, so the wanted byte is in the low half. A
    // failure leaves *value alone.
    if (status == VEK_SUCCESS) *value = GetBits(word, kLowByte);
    return VekTraceFailure(status, VEK_TRACE_EEPROM, "%s", kReadFailed);
}

VEK_STATUS _VekBrenqWriteI2CByteByMdioPort(VEK_ADAPTER_HANDLE handle, uint8_t reg,
                                           uint8_t device_address, uint8_t mdio_port,
                                           uint8_t value) {
    _VekBrenqTracePhyEntry();
    // The pair starts at the even register: for 0x13 it is 0x12 and 0x13, and the new value goes
    // into the high half. For 0xFF it is 0xFE and 0xFF, so the pair never runs past the end.
    const uint8_t even = reg & ~1;
    uint16_t word = 0;
    const VEK_STATUS status =
        _VekBrenqReadI2CWordByMdioPort(handle, even, device_address, mdio_port, &word);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_EEPROM, "%s", kReadFailed);
    }
    word = PutBits(word, reg == even ? kLowByte : kHighByte, value);
    return VekTraceFailure(
        _VekBrenqWriteI2CWordByMdioPort(handle, even, device_address, mdio_port, word),
        VEK_TRACE_EEPROM, "ERROR: Unable to write data.\n");
}

VEK_STATUS _VekBrenqReadI2CByte(VEK_ADAPTER_HANDLE handle, uint8_t reg, uint8_t device_address,
                                uint8_t* value) {
    _VekBrenqTracePhyEntry();
    return _VekBrenqReadI2CByteByMdioPort(handle, reg, device_address, ModuleBus(handle), value);
}

VEK_STATUS _VekBrenqWriteI2CByte(VEK_ADAPTER_HANDLE handle, uint8_t reg, uint8_t device_address,
                                 uint8_t value) {
    _VekBrenqTracePhyEntry();
    const uint8_t bus = ModuleBus(handle);
    // One ownership spans reading the neighbour and writing it back. The transfers inside find it
    // held and run at once.
    return OnBus(handle, bus, [&] {
        if (reg == kLastRegister) {  // it has no next byte
            return _VekBrenqWriteI2CByteByMdioPort(handle, reg, device_address, bus, value);
        }
        return WriteWithNextByte(handle, {bus, device_address, reg}, value);
    });
}

VEK_STATUS _VekBrenqReadI2CEeprom8(VEK_ADAPTER_HANDLE handle, uint8_t offset, uint8_t* value) {
    _VekBrenqTracePhyEntry();
    return _VekBrenqReadI2CByte(handle, offset, kModuleEeprom, value);
}

VEK_STATUS _VekBrenqWriteI2CEeprom8(VEK_ADAPTER_HANDLE handle, uint8_t offset, uint8_t value) {
    _VekBrenqTracePhyEntry();
    // The neighbour rule holds here too: offset 0xFF is written together with 0xFE, a lower offset
    // with the byte after it.
    return _VekBrenqWriteI2CByte(handle, offset, kModuleEeprom, value);
}
