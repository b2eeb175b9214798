// The flash of K461 and K462: its command engine, its modules, and the update of the firmware.
#include <algorithm>
#include <numeric>

#include "machine/models/dovra/flash.h"
#include "machine/models/dovra/flash_model.h"
#include "machine/parts/flash_engine.h"

namespace dovra_model {
namespace {

constexpr uint32_t ENGINE = 0x1'2048;  // control, data and count
constexpr BITS ENGINE_OPERATION = {27, 24};
constexpr BITS ENGINE_ADDRESS = {23, 0};
constexpr uint32_t OPERATION_READ = 0;
constexpr uint32_t OPERATION_ERASE_ALL = 3;

constexpr uint32_t PART_ID = 0x1'2068;

constexpr uint32_t UPDATE = 0x1'2108;
constexpr uint32_t UPDATE_START = Bit(31);
constexpr uint32_t UPDATE_REJECTED = Bit(30);
constexpr uint32_t UPDATE_FINISHED = Bit(29);

constexpr uint32_t FIRMWARE_STATE = 0x5B54;
constexpr uint32_t STATE_VALID = Bit(15);

constexpr uint32_t FIRMWARE_POINTER = 0x10;
constexpr uint32_t FREE_AREA_POINTER = 0x40;
constexpr uint32_t FREE_AREA_SECTORS = 0x41;
constexpr uint16_t IN_SECTORS = 0x8000;

constexpr uint32_t SECTOR = 4096;
constexpr uint32_t BANKS_END = 2 * SECTOR;

// What stands for a signature: the length, and the weighted sum of all that follows.
constexpr BYTES FIRMWARE_LENGTH = {0, 4};
constexpr BYTES FIRMWARE_SUM = {4, 4};
constexpr uint32_t FIRMWARE_HEADER = 8;
constexpr BYTES FIRMWARE_MDNS_SIZE = {82, 2};

constexpr uint32_t kFactoryFirmwareBytes = 2 * SECTOR;
constexpr uint32_t kFactoryOptionRomBytes = 2 * SECTOR;
constexpr uint64_t kEraseAllUs = 50 * MILLISECOND;
constexpr uint64_t kStartUs = 1 * MILLISECOND;  // the last update's end is seen that long

struct UPDATER {
    MACHINE_FLASH_ENGINE Engine;
    uint64_t AuthenticationUs = 700 * MILLISECOND;
};

UPDATER& UpdaterOf(FUNCTION& function) { return function.Controller->State.Of<UPDATER>(); }

// With bit 15 set the pointer counts sectors, else bytes: 0x8004 is 4 * 4096 = 0x4000, while
// 0x0100 stays 0x100.
uint32_t OffsetOf(uint16_t pointer) {
    return pointer & IN_SECTORS ? (pointer - IN_SECTORS) * SECTOR : pointer;
}

// Skips the header, since the sum itself lies there. Bytes 2 and 3 after it give 1 * 31 + 2 = 33,
// then 33 * 31 + 3 = 1026; larger sums wrap at 32 bits. The span must hold at least the header.
uint32_t SumOf(std::span<const uint8_t> firmware) {
    return std::accumulate(firmware.begin() + FIRMWARE_HEADER, firmware.end(), 1u,
                           [](uint32_t sum, uint8_t byte) { return sum * 31 + byte; });
}

// Empty unless a whole firmware lies there.
std::span<uint8_t> FirmwareAt(FUNCTION& function, uint32_t pointer_word) {
    const std::span<uint8_t> flash = FlashPartOf(function).Bytes;
    // Offset and length are 64 bits wide, so that their sum cannot wrap before it is compared with
    // the size. Erased flash gives the length 0xFFFFFFFF and fails the test below; a missing part,
    // whose size is zero, fails the first one.
    const uint64_t offset = OffsetOf(ShadowWord(function, pointer_word));
    if (offset + FIRMWARE_HEADER > flash.size()) return {};
    const uint64_t length = Get(&flash[offset], FIRMWARE_LENGTH);
    if (length < FIRMWARE_HEADER || offset + length > flash.size()) return {};
    const std::span<uint8_t> firmware = flash.subspan(offset, length);
    return Get(firmware.data(), FIRMWARE_SUM) == SumOf(firmware) ? firmware : std::span<uint8_t>();
}

bool IsGuarded(FUNCTION& function, uint32_t command) {
    if (FlashPartOf(function).Access == FLASH_ACCESS::OPEN) return false;
    // The unsigned subtraction below tests both ends at once. In a new 2 MB part the firmware
    // starts at 0x4000 and has two sectors, so 0x4000 to 0x5FFF are guarded; 0x3FFF wraps to a
    // huge number and is not. When an update moves the pointer, the guarded range moves with it.
    const uint32_t address = ENGINE_ADDRESS.Of(command);
    return ENGINE_OPERATION.Of(command) == OPERATION_ERASE_ALL || address < BANKS_END ||
           address - OffsetOf(ShadowWord(function, FIRMWARE_POINTER)) <
               ShadowWord(function, FREE_AREA_SECTORS) * SECTOR;
}

MACHINE_FLASH_ENGINE_REGISTER EngineRegister(uint32_t offset) {
    return static_cast<MACHINE_FLASH_ENGINE_REGISTER>((offset - ENGINE) / 4);
}

uint32_t ReadEngine(FUNCTION& function, uint32_t offset) {
    return MachineFlashEngineRead(&UpdaterOf(function).Engine, EngineRegister(offset));
}

void WriteEngine(FUNCTION& function, uint32_t offset, uint32_t value) {
    MACHINE_FLASH_ENGINE& engine = UpdaterOf(function).Engine;
    if (offset == ENGINE && ENGINE_OPERATION.Of(value) != OPERATION_READ) {
        // Has to be set before the engine gets the command, which would otherwise run with the
        // flag of an earlier one. A guarded command does not count as a step, because NvmStepFails
        // is then not called.
        engine.WriteProtected = IsGuarded(function, value) || NvmStepFails(function);
    }
    MachineFlashEngineWrite(&engine, EngineRegister(offset), value);
}

uint32_t ReadPartId(FUNCTION& function, uint32_t offset) {
    const FLASH_PART& part = FlashPartOf(function);
    if (part.Bytes.empty()) return ALL_BITS;
    const uint8_t* id = part.Serial.Id;
    // The first ID byte lands in bits 15 to 8 and the third on top: EF, 40, 15 reads as
    // 0x1540EF00.
    return uint32_t{id[2]} << 24 | id[1] << 16 | id[0] << 8;
}

void WriteUpdate(FUNCTION& function, uint32_t offset, uint32_t value) {
    if (!(value & UPDATE_START) || !(Cell(function, UPDATE) & UPDATE_FINISHED)) return;
    After(function, kStartUs, [&function] { Cell(function, UPDATE) = 0; });
    After(function, UpdaterOf(function).AuthenticationUs, [&function] {
        // The free area is judged as it is when the time is up, not at the start. NvmStepFails
        // comes first, so the check of a bad firmware is counted too. Success copies no data: the
        // firmware pointer takes the value of the free area's pointer.
        const bool good =
            !NvmStepFails(function) && !FirmwareAt(function, FREE_AREA_POINTER).empty();
        if (good) {
            StoreInShadowAndBank(function, FIRMWARE_POINTER,
                                 ShadowWord(function, FREE_AREA_POINTER));
        }
        Cell(function, UPDATE) = UPDATE_FINISHED | (good ? 0 : UPDATE_REJECTED);
    });
}

bool Create(FUNCTION& function) {
    // Needs the part, so kFlashPartTopic must have been created first.
    const std::span<uint8_t> flash = FlashPartOf(function).Bytes;
    MACHINE_FLASH_ENGINE& engine = UpdaterOf(function).Engine;
    engine.Bytes = flash.data();
    engine.Size = flash.size();
    engine.EraseAllTime = kEraseAllUs;
    return true;
}

// A whole firmware starts by itself.
void Reset(FUNCTION& function, RESET kind) {
    if (!FirmwareAt(function, FIRMWARE_POINTER).empty()) {
        Cell(function, FIRMWARE_STATE) |= STATE_VALID;
    }
}

// UPDATE powers on as finished, or WriteUpdate would refuse the first start.
constexpr REGISTER kRegisters[] = {
    {.Offset = ENGINE, .Count = 3, .Read = ReadEngine, .Write = WriteEngine},
    {.Offset = PART_ID, .Read = ReadPartId},
    {.Offset = UPDATE, .PowerOnValue = UPDATE_FINISHED, .Write = WriteUpdate},
};

}  // namespace

void FillFlashOfK461(FUNCTION& function, std::span<uint8_t> flash) {
    uint8_t* bank = flash.data();
    FillNvmSection(bank, function.Device->Place, 0);
    SetFactoryWord(bank, 0x11, FlashSizeCode(function));
    SetFactoryWord(bank, 0x12, 0x4000);  // signature
    SetFactoryWord(bank, 0x28, 0x0001);  // the whole part is shown
    SetFactoryWord(bank, 0x2F, 0xFFFF);  // no product data
    const uint32_t first = BANKS_END + (flash.size() > 1 << 20 ? kFactoryOptionRomBytes : 0);
    // A part too small for both areas gets no firmware here. With 2 MB, first is 0x4000, so the
    // pointers become 0x8004 and 0x8006, and the area size 2 sectors. The free area stays erased,
    // so an update is rejected until a firmware has been written there.
    if (flash.size() < first + 2 * kFactoryFirmwareBytes) return;
    DovraModelMakeFirmware(flash.subspan(first, kFactoryFirmwareBytes), 0);
    SetFactoryWord(bank, FIRMWARE_POINTER, IN_SECTORS | first / SECTOR);
    SetFactoryWord(bank, FREE_AREA_POINTER, IN_SECTORS | (first + kFactoryFirmwareBytes) / SECTOR);
    SetFactoryWord(bank, FREE_AREA_SECTORS, kFactoryFirmwareBytes / SECTOR);
}

extern const TOPIC kFlashUpdateTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};

}  // namespace dovra_model

using namespace dovra_model;

void DovraModelMakeFirmware(std::span<uint8_t> firmware, uint32_t seed) {
    // The division makes the blocks differ, as i * 7 alone repeats every 256 bytes: byte 0 is
    // seed, byte 256 is seed + 1.
    for (uint32_t i = 0; i < firmware.size(); i++) firmware[i] = i * 7 + i / 251 + seed;
    Put(firmware.data(), FIRMWARE_MDNS_SIZE, SECTOR);
    Put(firmware.data(), FIRMWARE_LENGTH, firmware.size());
    // Has to come last, since the sum covers the MDNS size.
    Put(firmware.data(), FIRMWARE_SUM, SumOf(firmware));
}

std::span<uint8_t> DovraModelRunningFirmware(MACHINE_DEVICE* device) {
    return FirmwareAt(ENTRY(device).Function, FIRMWARE_POINTER);
}

void DovraModelSetAuthenticationTime(MACHINE_DEVICE* device, uint64_t microseconds) {
    const ENTRY entry(device);
    // Holds for updates that start later. The time has to exceed kStartUs, or the clearing of
    // UPDATE could come after the result and wipe it.
    UpdaterOf(entry.Function).AuthenticationUs = microseconds;
}
