// The firmware's buffer for commands and replies, and the command that tells the driver's version.
#include <array>
#include <numeric>

#include "machine/models/lorvex/controller.h"
#include "machine/models/lorvex/lorvex_model.h"

namespace lorvex_model {
namespace {

// Plays the firmware's side of a mailbox that the ports of a controller share. A driver fills the
// buffer and then sets PENDING; StartCommand copies the buffer, lets Run check and carry out the
// command at once, and puts the reply back after the command's latency. The mode that a test sets
// can disable, silence or spoil this at several points. Mode, command count and driver versions
// belong to the controller, not to a port.
constexpr uint32_t BUFFER = 0x15800;
constexpr uint32_t BUFFER_REGISTERS = sizeof(COMMAND::Bytes) / 4;

constexpr uint32_t HOST_CONTROL = 0x15F00;
constexpr uint32_t STATUS_VALID = Bit(2);
constexpr uint32_t PENDING = Bit(1);
constexpr uint32_t ENABLED = Bit(0);

constexpr uint32_t HEADER_BYTES = 4;
constexpr uint32_t OPCODE = 0;
constexpr uint32_t LENGTH = 1;
constexpr uint32_t REPLY_STATUS = 2;
constexpr uint32_t CHECKSUM = 3;
constexpr uint8_t NO_CHECKSUM = 0xFF;

constexpr uint8_t DRIVER_INFO = 0xDD;
constexpr uint8_t DRIVER_INFO_LENGTH = 5;
constexpr uint32_t DRIVER_INFO_PORT = 4;
constexpr BYTES DRIVER_INFO_VERSION = {5, 4};

struct FIRMWARE {
    LORVEX_MODEL_FIRMWARE Mode = LORVEX_MODEL_FIRMWARE::WORKING;
    // Lets a delayed reply see that a later command has replaced its own.
    uint64_t CommandNumber = 0;
    std::array<uint32_t, 2> DriverVersions = {};
};

FIRMWARE& FirmwareOf(FUNCTION& function) { return function.Controller->State.Of<FIRMWARE>(); }

// Covers the header and as many bytes as the length byte says, modulo 256. A length of 5 means 9
// bytes; 255 means 259, which COMMAND::Bytes has to hold.
uint8_t SumOf(const COMMAND& command) {
    return std::accumulate(command.Bytes, command.Bytes + HEADER_BYTES + command.Bytes[LENGTH], 0);
}

uint16_t TakeDriverInfo(FUNCTION& function, COMMAND& command) {
    auto& versions = FirmwareOf(function).DriverVersions;
    const uint8_t port = command.Bytes[DRIVER_INFO_PORT];
    // The five bytes are one for the port and four for the version.
    if (command.Bytes[LENGTH] != DRIVER_INFO_LENGTH || port >= versions.size()) {
        return REPLY_REFUSED;
    }
    versions[port] = Get(command.Bytes, DRIVER_INFO_VERSION);
    return REPLY_GOOD;
}

uint16_t Run(FUNCTION& function, COMMAND& command) {
    const uint8_t opcode = command.Bytes[OPCODE];
    // DRIVER_INFO has to sum up to 0 with its checksum, while other commands have to carry the
    // fixed NO_CHECKSUM.
    const bool intact =
        opcode == DRIVER_INFO ? SumOf(command) == 0 : command.Bytes[CHECKSUM] == NO_CHECKSUM;
    const FIRMWARE_COMMAND* row = FindCommand(function, opcode);
    // Asked first, so that it is told of each command, even one that is refused for another
    // reason.
    if (MachineCommandFails(function.Device, opcode, Get(command.Bytes, {HEADER_BYTES, 8})) ||
        FirmwareOf(function).Mode == LORVEX_MODEL_FIRMWARE::REFUSING || !intact || !row) {
        return REPLY_REFUSED;
    }
    return row->Run(function, &command);
}

void StartCommand(FUNCTION& function) {
    FIRMWARE& firmware = FirmwareOf(function);
    // Counted before the silent mode returns, so a silent command also cancels a reply that is
    // still on its way.
    const uint64_t number = ++firmware.CommandNumber;
    Cell(function, HOST_CONTROL) = PENDING;
    if (firmware.Mode == LORVEX_MODEL_FIRMWARE::SILENT) return;

    COMMAND command;
    for (uint32_t i = 0; i < BUFFER_REGISTERS; i++) {
        Put(command.Bytes, {4 * i, 4}, Cell(function, BUFFER + 4 * i));
    }
    command.Bytes[REPLY_STATUS] = Run(function, command);
    command.Bytes[LENGTH] =
        firmware.Mode == LORVEX_MODEL_FIRMWARE::TOO_LONG ? UINT8_MAX : command.ReplyLength;
    // The sum needs the final status and length and a checksum of 0. If the rest adds up to 0x37,
    // the checksum becomes 0xC9, and together they give 0x100, which is 0 in a byte.
    command.Bytes[CHECKSUM] = 0;
    command.Bytes[CHECKSUM] = -SumOf(command);

    After(function, command.Latency, [&function, &firmware, number, command] {
        if (firmware.CommandNumber != number) return;
        for (uint32_t i = 0; i < BUFFER_REGISTERS; i++) {
            Cell(function, BUFFER + 4 * i) = Get(command.Bytes, {4 * i, 4});
        }
        // Comes after the buffer, so that a driver that sees PENDING gone finds the whole reply.
        Cell(function, HOST_CONTROL) =
            firmware.Mode == LORVEX_MODEL_FIRMWARE::WITHOUT_STATUS ? 0 : STATUS_VALID;
    });
}

bool IsEnabled(FUNCTION& function) {
    return FirmwareOf(function).Mode != LORVEX_MODEL_FIRMWARE::DISABLED;
}

// ENABLED is worked out on each read and not stored, so a change of mode shows at once.
uint32_t ReadControl(FUNCTION& function, uint32_t offset) {
    return Cell(function, offset) | (IsEnabled(function) ? ENABLED : 0);
}

// Nothing of the value is stored; without PENDING, or with the firmware disabled, the write has no
// effect.
void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    if ((value & PENDING) && IsEnabled(function)) StartCommand(function);
}

constexpr REGISTER kRegisters[] = {
    {.Offset = BUFFER, .Count = BUFFER_REGISTERS, .Shared = true},
    {.Offset = HOST_CONTROL, .Shared = true, .Read = ReadControl, .Write = WriteControl},
};

constexpr FIRMWARE_COMMAND kCommands[] = {
    Command<TakeDriverInfo>(DRIVER_INFO),
};

}  // namespace

extern const TOPIC kHostInterfaceTopic = {.Registers = kRegisters, .Commands = kCommands};

}  // namespace lorvex_model

using namespace lorvex_model;

void LorvexModelSetFirmware(MACHINE_DEVICE* device, LORVEX_MODEL_FIRMWARE firmware) {
    const ENTRY entry(device);
    FirmwareOf(entry.Function).Mode = firmware;
}

// Gives 0 until a driver has told its version; a port above 1 makes at() throw.
uint32_t LorvexModelDriverVersion(MACHINE_DEVICE* device, uint32_t port) {
    return FirmwareOf(ENTRY(device).Function).DriverVersions.at(port);
}
