#include "storage/flash_fixture.h"

#include <algorithm>
#include <cstdlib>

#include "machine/model.h"
#include "storage/flash_generic.h"

namespace {

FLASH_BOARD* board = nullptr;

constexpr uint32_t REGISTER_RESOURCE = 0;
constexpr uint32_t REGISTER_SPACE = 0x1000;
constexpr uint32_t WINDOW_RESOURCE = 2;
constexpr uint32_t WINDOW_SPACE = 0x40'0000;

constexpr uint32_t PINS = 0x00;
constexpr uint32_t PIN_CLOCK = 0x01;
constexpr uint32_t PIN_CHIP_SELECT = 0x02;
constexpr uint32_t PIN_TO_PART = 0x04;
constexpr uint32_t PIN_FROM_PART = 0x08;
constexpr uint32_t PINS_REQUESTED = 0x10;
constexpr uint32_t PINS_GRANTED = 0x20;
constexpr uint32_t WRITE_ENABLE = 0x04;
constexpr uint32_t OWNERSHIP = 0x08;       // 1 asks for it, and reads back when granted
constexpr uint32_t ENGINE_CONTROL = 0x10;  // in the order of MACHINE_FLASH_ENGINE_REGISTER
constexpr uint32_t ENGINE_DATA = 0x14;
constexpr uint32_t ENGINE_COUNT = 0x18;
constexpr uint32_t EEPROM_WORD = 0x20;
constexpr uint32_t EEPROM_DATA = 0x24;

// ---- The controller

bool PinsGranted() { return board->PinsAvailable && (board->Pins & PINS_REQUESTED) != 0; }

MACHINE_FLASH_ENGINE_REGISTER EngineRegister(uint64_t offset) {
    return static_cast<MACHINE_FLASH_ENGINE_REGISTER>((offset - ENGINE_CONTROL) / 4);
}

uint8_t ReadWindow(uint32_t offset) {
    if (board->Parallel.Id != 0) return MachineParallelFlashRead(&board->Parallel, offset);
    return MachineSerialFlashBusy(&board->Serial) ? 0xFF : board->Flash.at(offset);
}

void WriteWindow(uint32_t offset, uint8_t value) {
    if (!board->WriteEnabled || !board->WindowWritable) return;
    if (!board->Owned) board->UnownedWrites++;
    if (board->Parallel.Id != 0) return MachineParallelFlashWrite(&board->Parallel, offset, value);
    MachineSerialFlashProgram(&board->Serial, offset, value);
}

void WritePins(uint32_t value) {
    board->Pins = value & ~(PIN_FROM_PART | PINS_GRANTED);
    if (!PinsGranted()) return;
    // With writing enabled the controller keeps the part's own latch set.
    if (board->WriteEnabled) board->Serial.State.WriteEnabled = true;
    MachineSerialFlashSetPins(&board->Serial, value & PIN_CHIP_SELECT, value & PIN_CLOCK,
                              value & PIN_TO_PART);
}

void WriteOwnership(bool wanted) {
    board->Owned = wanted && board->GrantsLeft > 0;
    board->GrantsLeft -= board->Owned;
    board->Grants += board->Owned;
}

uint64_t Read(MACHINE_DEVICE*, uint32_t resource, uint64_t offset, uint32_t bytes) {
    if (resource == WINDOW_RESOURCE) {
        uint64_t value = 0;
        for (uint32_t i = 0; i < bytes; i++) value |= uint64_t{ReadWindow(offset + i)} << 8 * i;
        return value;
    }
    if (offset == PINS) {
        return board->Pins | (PinsGranted() ? PINS_GRANTED : 0) |
               (MachineSerialFlashOutput(&board->Serial) ? PIN_FROM_PART : 0);
    }
    if (offset == OWNERSHIP) return board->Owned;
    if (offset == EEPROM_DATA) return MachineEepromRead(&board->Eeprom, board->EepromWord);
    return MachineFlashEngineRead(&board->Engine, EngineRegister(offset));
}

void Write(MACHINE_DEVICE*, uint32_t resource, uint64_t offset, uint32_t bytes, uint64_t value) {
    if (resource == WINDOW_RESOURCE) {
        for (uint32_t i = 0; i < bytes; i++) WriteWindow(offset + i, value >> 8 * i);
    } else if (offset == PINS) {
        WritePins(value);
    } else if (offset == WRITE_ENABLE) {
        board->WriteEnabled = value != 0;
    } else if (offset == OWNERSHIP) {
        WriteOwnership(value != 0);
    } else if (offset == EEPROM_WORD) {
        board->EepromWord = value;
    } else if (offset == EEPROM_DATA) {
        MachineEepromWrite(&board->Eeprom, board->EepromWord, value);
    } else {
        const bool changes = offset == ENGINE_CONTROL ? value >> 24 != 0 : offset == ENGINE_DATA;
        if (changes && !board->Owned) board->UnownedWrites++;
        if (offset == ENGINE_COUNT) board->EngineCounts.push_back(value);
        MachineFlashEngineWrite(&board->Engine, EngineRegister(offset), value);
    }
}

MACHINE_DEVICE* Create(const char*) {
    MACHINE_DEVICE* device = MachineNewDevice({.VendorId = 0x7A7A, .DeviceId = 0x0002});
    MachineAddResource(device, REGISTER_RESOURCE, MACHINE_RESOURCE_KIND::MEMORY64, REGISTER_SPACE);
    MachineAddResource(device, WINDOW_RESOURCE, MACHINE_RESOURCE_KIND::MEMORY64, WINDOW_SPACE);
    return device;
}

constexpr MACHINE_MODEL kModel = {"flashboard", Create, Read, Write, nullptr, nullptr};

// ---- Its family

void* Register(uint32_t offset) {
    return static_cast<uint8_t*>(board->Handle->Registers.Address) + offset;
}

bool AccessFails() { return board->FailingAccess != 0 && --board->FailingAccess == 0; }

VEK_STATUS ReadRegister(VEK_ADAPTER_HANDLE, uint32_t offset, uint32_t* value) {
    if (AccessFails()) return VEK_IO_FAILURE;
    *value = VekReadMappedRegister32(Register(offset));
    return VEK_SUCCESS;
}

VEK_STATUS WriteRegister(VEK_ADAPTER_HANDLE, uint32_t offset, uint32_t value) {
    if (AccessFails()) return VEK_IO_FAILURE;
    VekWriteMappedRegister32(Register(offset), value);
    return VEK_SUCCESS;
}

template <uint32_t offset, uint32_t value>
VEK_STATUS Set(VEK_ADAPTER_HANDLE) {
    VekWriteMappedRegister32(Register(offset), value);
    return VEK_SUCCESS;
}

VEK_STATUS AcquireOwnership(VEK_ADAPTER_HANDLE, uint8_t) {
    VekWriteMappedRegister32(Register(OWNERSHIP), 1);
    return VekReadMappedRegister32(Register(OWNERSHIP)) ? VEK_SUCCESS : VEK_RESOURCE_UNAVAILABLE;
}

VEK_STATUS AcquirePins(VEK_ADAPTER_HANDLE handle) {
    VekWriteMappedRegister32(Register(PINS), PINS_REQUESTED | PIN_CHIP_SELECT);
    const bool granted = (VekReadMappedRegister32(Register(PINS)) & PINS_GRANTED) != 0;
    return granted ? VEK_SUCCESS : VEK_RESOURCE_UNAVAILABLE;
}

void ReleasePins(VEK_ADAPTER_HANDLE) { VekWriteMappedRegister32(Register(PINS), PIN_CHIP_SELECT); }

VEK_STATUS GetEepromSize(VEK_ADAPTER_HANDLE handle, uint32_t* words) {
    if (handle->Eeprom.WordCount == 0) handle->Eeprom.WordCount = board->Eeprom.Words;
    *words = handle->Eeprom.WordCount;
    return VEK_SUCCESS;
}

VEK_STATUS SelectWord(VEK_ADAPTER_HANDLE handle, uint32_t word) {
    if (word >= VekGetEepromInfoStructure(handle)->WordCount) return VEK_EEPROM_INDEX_BAD;
    VekWriteMappedRegister32(Register(EEPROM_WORD), word);
    return VEK_SUCCESS;
}

VEK_STATUS ReadEeprom(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value) {
    uint32_t data = 0;
    VEK_STATUS status = SelectWord(handle, word);
    if (status == VEK_SUCCESS) status = ReadRegister(handle, EEPROM_DATA, &data);
    if (status == VEK_SUCCESS) *value = static_cast<uint16_t>(data);
    return status;
}

VEK_STATUS WriteEeprom(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value) {
    VEK_STATUS status = SelectWord(handle, word);
    if (status == VEK_SUCCESS) status = WriteRegister(handle, EEPROM_DATA, value);
    VekDelayMicroseconds(board->Eeprom.WriteTime);
    return status;
}

void FillTable(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->ReadMacRegister32 = ReadRegister;
    table->WriteMacRegister32 = WriteRegister;
    table->GetEepromSize = GetEepromSize;
    table->ReadEeprom16 = ReadEeprom;
    table->WriteEeprom16 = WriteEeprom;
    table->AcquireFlashOwnership = AcquireOwnership;
    table->ReleaseFlashOwnership = Set<OWNERSHIP, 0>;
    table->FlashWriteEnable = Set<WRITE_ENABLE, 1>;
    table->FlashWriteDisable = Set<WRITE_ENABLE, 0>;
    table->ReadFlash8 = _VekMemReadFlash8;
    table->ReadFlash16 = _VekMemReadFlash16;
    table->WriteFlash8 = _VekMemWriteFlash8;
    table->ReadFlashImage = VekMemReadFlashImageWithSemaphore;
    table->WriteFlashImage = _VekGenericWriteFlashImage;
    table->WriteFlashImageEx = _VekGenericWriteFlashImageEx;
    table->VerifyFlash = _VekGenericVerifyFlash;
}

void* Map(uint32_t resource, uint32_t length) {
    void* address = nullptr;
    const uint64_t base = MachineDevice("0:3:0.0")->Resources[resource].Base;
    if (VekMapPhysicalAddress(&address, base, &length) != VEK_SUCCESS) std::abort();
    return address;
}

}  // namespace

BYTES PatternBytes(uint32_t length, uint32_t seed) {
    BYTES bytes(length);
    for (uint8_t& byte : bytes) {
        seed = seed * 1'664'525 + 1'013'904'223;
        byte = static_cast<uint8_t>((seed >> 16) % 0xFF);
    }
    return bytes;
}

FLASH_BOARD::FLASH_BOARD(uint32_t size, uint32_t eeprom_words)
    : Flash(PatternBytes(size, 0)), Words(eeprom_words) {
    board = this;
    Serial.Bytes = Parallel.Bytes = Engine.Bytes = Flash.data();
    Serial.Size = Parallel.Size = Engine.Size = size;
    Eeprom.Bytes = reinterpret_cast<uint8_t*>(Words.data());
    Eeprom.Words = eeprom_words;

    MachineAddModel(&kModel);
    Computer.emplace("adapter 0:3:0.0 flashboard\n");
    if (_VekAllocateAdapter(BareLocation(3), &Handle) != VEK_SUCCESS) std::abort();
    Handle->Registers.Address = Map(REGISTER_RESOURCE, REGISTER_SPACE);
    FillTable(&Handle->Table);
}

FLASH_BOARD::~FLASH_BOARD() {
    _VekFreeAdapter(Handle);
    Computer.reset();
    MachineStart("");
    MachineRemoveModel(&kModel);
    board = nullptr;
}

VEK_STATUS FLASH_BOARD::UseSerialPart(uint32_t jedec_id, uint32_t window_size) {
    for (uint32_t i = 0; i < 3; i++) Serial.Id[i] = static_cast<uint8_t>(jedec_id >> (16 - 8 * i));
    Handle->Flash.Serial = {PINS,          PIN_CLOCK, PIN_CHIP_SELECT, PINS,       PIN_TO_PART,
                            PIN_FROM_PART, 3,         AcquirePins,     ReleasePins};
    Handle->Flash.FlashSize = window_size;
    if (window_size != 0) Handle->Flash.FlashWindow = Map(WINDOW_RESOURCE, window_size);
    Handle->Table.EraseFlashImage = _VekSerialFlashEraseEntireFlashImage;
    Handle->Table.EraseFlashRegion = _VekSerialFlashEraseRegion;
    Handle->Table.WriteFlashRegion = _VekGenericWriteFlashRegion;
    Handle->Table.WriteFlashRegionEx = _VekGenericWriteFlashRegionEx;
    Handle->Table.WriteFlashStatusRegister = _VekSerialFlashWriteStatusRegister;
    return _VekSerialFlashDetect(Handle);
}

void FLASH_BOARD::UseParallelPart(uint16_t id) {
    VEK_FLASH_INFO& flash = Handle->Flash;
    Parallel.Id = id;
    flash.FlashSize = Parallel.Size;
    flash.FlashWindow = Map(WINDOW_RESOURCE, Parallel.Size);
    Handle->Table.EraseFlashImage = _VekParallelFlashEraseImage;
    (void)_VekGetFlashIdAndSize(Handle, &flash.FlashDeviceSize, &flash.FlashId);
}

void FLASH_BOARD::UseEngine() {
    VEK_FLASH_INFO& flash = Handle->Flash;
    flash.FlashId = VEK_FLASH_ID_PROTECTED;
    flash.FlashSize = flash.FlashDeviceSize = Engine.Size;
    flash.Flsw = {ENGINE_CONTROL, ENGINE_DATA, ENGINE_COUNT};
    Handle->Table.ReadFlash8 = _VekFlswReadFlash8;
    Handle->Table.WriteFlash8 = _VekFlswWriteFlash8;
    Handle->Table.ReadFlashImage = _VekFlswReadFlashImage;
    Handle->Table.EraseFlashRegion = VekFlswEraseFlashRegion;
    Handle->Table.WriteFlashRegion = _VekFlswWriteFlashRegion;
}

bool FLASH_BOARD::Holds(const BYTES& data, uint32_t offset) const {
    return std::equal(data.begin(), data.end(), Flash.begin() + offset);
}

bool FLASH_BOARD::HoldsNothing() const {
    return !Owned && !WriteEnabled && (Pins & PINS_REQUESTED) == 0 && !Handle->Flash.ReadOwned &&
           !Handle->Flash.WriteOwned;
}
