// The flash part, and the ways to it that most controllers have: the window in memory and behind
// the I/O ports, the serial pins, and the erase that the controller carries out by itself.
#include "machine/models/dovra/flash.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <optional>
#include <string_view>

#include "machine/models/dovra/flash_model.h"

namespace dovra_model {
namespace {

constexpr uint32_t EEPROM_CONTROL = 0x10;
constexpr BITS FLASH_WRITES = {5, 4};
constexpr uint32_t WRITES_FOR_ERASE = 0;
constexpr uint32_t WRITES_AT_REST = 1;
constexpr uint32_t WRITES_ENABLED = 2;

constexpr uint32_t ACCESS = 0x1C;
constexpr uint32_t ACCESS_OF_K461 = 0x1'201C;
constexpr uint32_t ERASE = Bit(31);
constexpr uint32_t BUSY = Bit(30);
constexpr BITS PART_SIZE = {19, 17};
constexpr uint32_t GUARDED = Bit(6);
constexpr uint32_t GRANT = Bit(5);
constexpr uint32_t REQUEST = Bit(4);
constexpr uint32_t OUTPUT = Bit(3);
constexpr uint32_t INPUT = Bit(2);
constexpr uint32_t DESELECT = Bit(1);
constexpr uint32_t CLOCK = Bit(0);

// The K300 has the lines on its software pins.
constexpr uint32_t CONTROL_INPUT_DRIVEN = Bit(23);
constexpr uint32_t CONTROL_OUTPUT_DRIVEN = Bit(22);
constexpr uint32_t CONTROL_INPUT = Bit(19);
constexpr uint32_t CONTROL_OUTPUT = Bit(18);
constexpr uint32_t EXTENDED_CONTROL = 0x18;
constexpr uint32_t EXTENDED_CONNECTED = Bit(11) | Bit(10) | Bit(4);
constexpr uint32_t EXTENDED_DESELECT = Bit(7);
constexpr uint32_t EXTENDED_CLOCK = Bit(6);

constexpr uint32_t OPCODES = 0x103C;
constexpr uint32_t OPCODES_LARGE_SECTORS = Bit(16);
constexpr BITS OPCODES_SECTOR = {15, 8};
constexpr BITS OPCODES_CHIP = {7, 0};
constexpr uint8_t PAGE_ERASE = 0xDB;

constexpr uint32_t BAR_CONTROL_OF_K330 = 0x5BBC;
constexpr uint32_t BAR_CONTROL = 0x5BFC;
constexpr uint32_t BAR_FULL_SIZE = Bit(13);
constexpr BITS BAR_SIZE = {10, 8};

constexpr uint32_t PORT_RESOURCE = 2;
constexpr uint32_t DATA_PORT = 4;
constexpr uint32_t PORT_FLASH_START = 0x8'0000;

constexpr uint32_t kSizeUnit = 0x1'0000;
constexpr uint32_t kLeastBytes = 8192;
constexpr uint32_t kMostBytes = 8 << 20;
constexpr uint32_t kLeastWindow = 1 << 20;
constexpr uint32_t kUsualSerialId = 0xEF'40'00;  // plus the power of two of the size
constexpr uint32_t kUsualParallelId = 0xBFD4;    // plus the size code
// A K461 with this device ID has its part open by default; with another one the part is hidden
// unless flash_access says otherwise.
constexpr uint16_t kBlankK461 = 0x47C8;

struct PINS_OF_K300 {
    uint32_t (*OtherPins)(FUNCTION& function, uint32_t control) = nullptr;
};

bool HasNvmInFlash(FUNCTION& function) {
    return IsType(function, K363, K333) &&
           std::string_view(MachineTextSetting(function.Device, "nvm", "")) == "flash";
}

bool IsParallel(const FUNCTION& function) {
    return TypeOf(function) <= K306B && TypeOf(function) != K300;
}

bool HasOwnWindow(const FUNCTION& function) {
    return TypeOf(function) <= K390 || IsType(function, K365, K366);
}

// The default serial ID carries the size as its power of two: 2 MB is 1 << 21, which gives
// 0xEF4015. A parallel part adds the size code instead, so 128 KB gives 0xBFD5.
uint32_t PartId(FUNCTION& function) {
    const uint32_t usual = IsParallel(function)
                               ? kUsualParallelId + FlashSizeCode(function)
                               : kUsualSerialId + std::countr_zero(FlashBytes(function));
    return MachineNumberSetting(function.Device, "flash_id", usual, 0xFF'FF'FF);
}

uint32_t Writes(FUNCTION& function) { return FLASH_WRITES.Of(Cell(function, EEPROM_CONTROL)); }

// ---- The window

std::optional<uint32_t> PlaceInFlash(FUNCTION& function, uint32_t resource, uint64_t offset,
                                     uint32_t bytes) {
    if (resource == FLASH_RESOURCE && HasOwnWindow(function)) return offset;
    if (resource == 0 && offset >= REGISTER_SPACE) return offset - REGISTER_SPACE;
    if (resource != PORT_RESOURCE) return {};
    const ENTRY entry(function.Device);
    const uint32_t address = function.AddressPort;
    // A narrow access to the data port must use the byte lane that the address selects: with
    // 0x80003 in the address port, a single byte is accepted at offset 7 only, and is byte 3 of
    // the flash.
    const uint32_t lane = bytes == 1 ? address % 4 : bytes == 2 ? address % 2 : 0;
    if (address < PORT_FLASH_START || offset != DATA_PORT + lane) return {};
    return address - PORT_FLASH_START;
}

// ---- The pins

bool ReachesPart(FLASH_PART& part) {
    return part.Serial.Bytes != nullptr && part.Access == FLASH_ACCESS::OPEN;
}

// A request that found the pins taken is granted when its function looks again.
bool Arbitrate(FUNCTION& function) {
    // The owner is kept once per controller, while each function has its own REQUEST bit. While
    // function 0 holds the pins, function 1 asks in vain; once function 0 has cleared its bit, the
    // next call for function 1 makes it the owner.
    FLASH_PART& part = FlashPartOf(function);
    const bool wanted = Cell(function, ACCESS) & REQUEST;
    if (wanted && part.PinOwner == nullptr) part.PinOwner = &function;
    if (!wanted && part.PinOwner == &function) {
        part.PinOwner = nullptr;
        // Giving up the pins deselects the part, so that the next owner does not continue a
        // command that was left half sent.
        if (ReachesPart(part)) MachineSerialFlashSetPins(&part.Serial, true, false, false);
    }
    return part.PinOwner == &function;
}

uint32_t ReadAccess(FUNCTION& function, uint32_t offset) {
    FLASH_PART& part = FlashPartOf(function);
    // The alias passes another offset, so the cell is named here instead of being taken from it;
    // both addresses share one state.
    uint32_t value = Cell(function, ACCESS);
    const bool granted = Arbitrate(function);
    if (granted) value |= GRANT;
    if (!granted || MachineSerialFlashOutput(&part.Serial)) value |= OUTPUT;
    if (MachineSerialFlashBusy(&part.Serial)) value |= BUSY;
    if (TypeOf(function) != K461 || part.Bytes.empty()) return value;
    return value | PART_SIZE.With(FlashSizeCode(function)) | (ReachesPart(part) ? 0 : GUARDED);
}

void EraseByController(FUNCTION& function) {
    FLASH_PART& part = FlashPartOf(function);
    // Controllers before the K365 need a chip erase opcode in the opcode register; a zero there
    // means that none is set up.
    const bool has_opcode =
        TypeOf(function) >= K365 || OPCODES_CHIP.Of(Cell(function, OPCODES)) != 0;
    // From the K461 on, a part that is not open refuses this erase. The earlier ones refuse it for
    // a shared part only, so a hidden part can still be erased without its pins.
    const bool allowed = TypeOf(function) >= K461 ? part.Access == FLASH_ACCESS::OPEN
                                                  : part.Access != FLASH_ACCESS::SHARED;
    if (!part.Bytes.empty() && has_opcode && allowed && Writes(function) == WRITES_FOR_ERASE) {
        MachineSerialFlashEraseChip(&part.Serial);
    }
}

void WriteAccess(FUNCTION& function, uint32_t offset, uint32_t value) {
    // Only the lines that software drives are kept; GRANT, OUTPUT and BUSY are worked out at each
    // read, and ERASE acts once. Arbitrate takes the request from this cell, so the store must
    // come first: writing 0x12 asks for the pins and, if they are granted, drives them in the same
    // access.
    Cell(function, ACCESS) = value & (REQUEST | INPUT | DESELECT | CLOCK);
    FLASH_PART& part = FlashPartOf(function);
    if (Arbitrate(function) && ReachesPart(part)) {
        MachineSerialFlashSetPins(&part.Serial, value & DESELECT, value & CLOCK, value & INPUT);
    }
    if (value & ERASE) EraseByController(function);
}

bool ArePinsOfK300Connected(FUNCTION& function) {
    return (Cell(function, EXTENDED_CONTROL) & EXTENDED_CONNECTED) == EXTENDED_CONNECTED &&
           (Cell(function, CONTROL) & CONTROL_INPUT_DRIVEN);
}

// Serves writes to both registers, since the lines are spread over them: it works from the stored
// cells, which must be up to date by then, and not from the written value. Unless all the
// connecting bits are set the part is held deselected, so changes of the other pins cannot clock a
// command into it.
void DrivePinsOfK300(FUNCTION& function, uint32_t) {
    const uint32_t extended = Cell(function, EXTENDED_CONTROL);
    MachineSerialFlashSetPins(&FlashPartOf(function).Serial,
                              !ArePinsOfK300Connected(function) || (extended & EXTENDED_DESELECT),
                              extended & EXTENDED_CLOCK, Cell(function, CONTROL) & CONTROL_INPUT);
}

// The part supplies the output bit only while it is connected and software does not drive that pin
// itself; other reads go to the earlier handler, or return the register unchanged if there was
// none.
uint32_t ReadPinsOfK300(FUNCTION& function, uint32_t control) {
    if (!ArePinsOfK300Connected(function) || (control & CONTROL_OUTPUT_DRIVEN)) {
        const auto other_pins = function.State.Of<PINS_OF_K300>().OtherPins;
        return other_pins ? other_pins(function, control) : control;
    }
    const bool high = MachineSerialFlashOutput(&FlashPartOf(function).Serial);
    return high ? control | CONTROL_OUTPUT : control & ~CONTROL_OUTPUT;
}

// Has to run after Create has made the part, because an empty Bytes leaves the port's handlers as
// they are. The old read handler must be saved before it is replaced, or ReadPinsOfK300 would end
// up calling itself.
bool ConnectPinsOfK300(FUNCTION& function) {
    if (FlashPartOf(function).Bytes.empty()) return true;
    PORT& port = PortOf(function);
    function.State.Of<PINS_OF_K300>().OtherPins = port.ReadPins;
    port.ReadPins = ReadPinsOfK300;
    port.WritePins = port.WriteExtendedPins = DrivePinsOfK300;
    return true;
}

// ---- A new part

void FillAtFactory(MACHINE_DEVICE* device, uint8_t* bytes, size_t size) {
    // Starts from the erased state, so what the fillers leave alone can still be programmed. This
    // runs before Create has set part.Bytes, which is why the fillers get the memory as a span.
    std::memset(bytes, 0xFF, size);
    FUNCTION& function = FunctionOf(device);
    if (HasNvmInFlash(function)) FillFlashOfK363(function, {bytes, size});
    if (IsChipset(function)) FillFlashOfChipset(function, {bytes, size});
    if (IsType(function, K461, K462)) FillFlashOfK461(function, {bytes, size});
}

// Returns false for an unknown name. Such a name leaves Access at its initial OPEN, which is
// accepted only if the name really is "open"; "closed", for example, fails both tests.
bool ReadAccessSetting(FUNCTION& function) {
    const bool guarded =
        TypeOf(function) == K461 && function.Device->Identity.DeviceId != kBlankK461;
    const std::string_view name =
        MachineTextSetting(function.Device, "flash_access", guarded ? "hidden" : "open");
    FLASH_ACCESS& access = FlashPartOf(function).Access;
    if (name == "hidden") access = FLASH_ACCESS::HIDDEN;
    if (name == "shared") access = FLASH_ACCESS::SHARED;
    return name == "open" || access != FLASH_ACCESS::OPEN;
}

bool Create(FUNCTION& function) {
    const uint32_t size = FlashBytes(function);
    if (!IsFirst(function) || size == 0) return true;
    if (size < kLeastBytes || !std::has_single_bit(size)) {
        return MachineRefuse("flash is 0, or a power of two from 8192 on") != nullptr;
    }
    if (!ReadAccessSetting(function)) {
        return MachineRefuse("flash_access is open, hidden or shared") != nullptr;
    }
    uint8_t* bytes = MachineMapImage(function.Device, "image", size, FillAtFactory);
    if (bytes == nullptr) return false;
    FLASH_PART& part = FlashPartOf(function);
    part.Bytes = {bytes, size};
    const uint32_t id = PartId(function);
    if (IsParallel(function)) {
        part.Parallel = {.Bytes = bytes, .Size = size, .Id = static_cast<uint16_t>(id)};
    } else {
        part.Serial = {.Bytes = bytes, .Size = size};
        for (uint32_t i = 0; i < 3; i++) part.Serial.Id[i] = id >> (16 - 8 * i);
    }
    return true;
}

void Reset(FUNCTION& function, RESET kind) {
    if (IsChipset(function)) return;  // the chipset's controller has the part
    Cell(function, EEPROM_CONTROL) |= FLASH_WRITES.With(WRITES_AT_REST);
    // Brings the ownership in line with the request bit as the reset has left it; without this, a
    // function whose request is gone would hold the pins until its next access.
    Arbitrate(function);
    if (TypeOf(function) < K330 || FlashPartOf(function).Bytes.empty()) return;
    Cell(function, TypeOf(function) == K330 ? BAR_CONTROL_OF_K330 : BAR_CONTROL) =
        BAR_SIZE.With(FlashSizeCode(function)) | BAR_FULL_SIZE;
}

constexpr REGISTER kAccessRegisters[] = {
    {.Offset = ACCESS, .Read = ReadAccess, .Write = WriteAccess},
};

constexpr REGISTER kAccessAliasRegisters[] = {
    {.Offset = ACCESS_OF_K461, .Read = ReadAccess, .Write = WriteAccess},
};

}  // namespace

uint32_t FlashBytes(FUNCTION& function) {
    const uint32_t usual = TypeOf(function) == K461  ? 2 << 20
                           : HasNvmInFlash(function) ? 1 << 17
                                                     : 0;
    return MachineNumberSetting(function.Device, "flash", usual, kMostBytes);
}

uint32_t FlashSizeCode(FUNCTION& function) {
    // Sizes below 64 KB would divide to zero, so they are raised to one unit and get code 0. For 2
    // MB the quotient is 32 and the code 5.
    return std::countr_zero(std::max(FlashBytes(function) / kSizeUnit, 1u));
}

uint8_t SectorEraseOpcode(FUNCTION& function) {
    const uint32_t maker = PartId(function) >> 16;
    return maker == 0x9D ? 0xD7 : maker == 0x20 ? PAGE_ERASE : 0x20;
}

// Both the opcode and the sector size bit must fit. For the opcode 0x20 these bits have to be
// 0x12000; for PAGE_ERASE they have to be 0xDB00, with the size bit clear.
bool CanEraseForCommit(FUNCTION& function) {
    const uint32_t opcodes = Cell(function, OPCODES);
    const uint8_t opcode = SectorEraseOpcode(function);
    return OPCODES_SECTOR.Of(opcodes) == opcode &&
           ((opcodes & OPCODES_LARGE_SECTORS) != 0) == (opcode != PAGE_ERASE);
}

uint64_t RegisterResourceBytes(FUNCTION& function) {
    if (!IsType(function, K330, K462)) return REGISTER_SPACE;
    // The part follows the registers in this resource, and the sum is rounded up to a power of
    // two, as the size of a PCI memory resource must be. The part has to exist by now, or it
    // counts as zero bytes.
    return std::bit_ceil(REGISTER_SPACE + FlashPartOf(function).Bytes.size());
}

void ConnectFlashWindow(FUNCTION& function) {
    const uint32_t size = FlashPartOf(function).Bytes.size();
    if (size == 0 || !HasOwnWindow(function)) return;
    // A small part gets a window larger than itself, and accesses to a serial part wrap in it:
    // with 128 KB, offset 0x20010 shows byte 0x10.
    MachineAddResource(function.Device, FLASH_RESOURCE, MACHINE_RESOURCE_KIND::MEMORY32,
                       std::max(size, kLeastWindow));
}

bool ReadFlashWindow(FUNCTION& function, uint32_t resource, uint64_t offset, uint32_t bytes,
                     uint64_t* value) {
    const std::optional<uint32_t> place = PlaceInFlash(function, resource, offset, bytes);
    if (!place) return false;
    const ENTRY entry(function.Device);
    FLASH_PART& part = FlashPartOf(function);
    if (part.Parallel.Bytes != nullptr) {
        *value = MachineParallelFlashLoad(&part.Parallel, *place, bytes);
        return true;
    }
    *value = 0;
    // Builds the value with the lowest address in the lowest byte. Without a part each byte is
    // 0xFF, and the test for that also keeps the modulo from dividing by zero.
    for (uint32_t i = 0; i < bytes; i++) {
        const uint64_t byte =
            part.Bytes.empty() ? 0xFF : part.Bytes[(*place + i) % part.Bytes.size()];
        *value |= byte << 8 * i;
    }
    return true;
}

// The controller sends a serial part the bytes of one access as one command.
bool WriteFlashWindow(FUNCTION& function, uint32_t resource, uint64_t offset, uint32_t bytes,
                      uint64_t value) {
    const std::optional<uint32_t> place = PlaceInFlash(function, resource, offset, bytes);
    if (!place) return false;
    const ENTRY entry(function.Device);
    FLASH_PART& part = FlashPartOf(function);
    // The access is one to the flash, so it counts as handled even when it is dropped. From the
    // K461 on, the window is for reading only.
    if (part.Bytes.empty() || part.Access == FLASH_ACCESS::SHARED || TypeOf(function) >= K461 ||
        Writes(function) != WRITES_ENABLED) {
        return true;
    }
    if (part.Parallel.Bytes != nullptr) {
        MachineParallelFlashStore(&part.Parallel, *place, bytes, value);
    } else if (MachineSerialFlashProgram(&part.Serial, *place, value)) {
        // The command programs the first byte, and if the part accepts it the rest follow here.
        // Programming can only clear bits, hence the AND: 0x3C written over 0xF0 leaves 0x30.
        for (uint32_t i = 1; i < bytes; i++) {
            part.Bytes[(*place + i) % part.Bytes.size()] &= value >> 8 * i;
        }
    }
    return true;
}

extern const TOPIC kFlashPartTopic = {.Create = Create, .Reset = Reset};
extern const TOPIC kFlashAccessTopic = {.Registers = kAccessRegisters};
extern const TOPIC kFlashAccessAliasTopic = {.Registers = kAccessAliasRegisters};
extern const TOPIC kFlashPinsOfK300Topic = {.Create = ConnectPinsOfK300};

}  // namespace dovra_model

using namespace dovra_model;

std::span<uint8_t> DovraModelFlash(MACHINE_DEVICE* device) {
    return FlashPartOf(ENTRY(device).Function).Bytes;
}

MACHINE_SERIAL_FLASH& DovraModelSerialFlash(MACHINE_DEVICE* device) {
    return FlashPartOf(ENTRY(device).Function).Serial;
}
