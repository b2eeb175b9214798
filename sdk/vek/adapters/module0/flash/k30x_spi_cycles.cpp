#include "module0/flash/k30x_spi_cycles.h"

#include <bit>

#include "module0/eeprom/k30x_storage.h"
#include "module0/flash/k30x_flash_registers.h"
#include "module0/hardware/common/dovra_glue.h"
#include "storage/flash_generic.h"
#include "storage/flash_serial_bus.h"

namespace {

constexpr uint32_t SPI_HARDWARE_STATUS = 0x04;
constexpr uint16_t HARDWARE_DESCRIPTOR_VALID = 0x4000;

constexpr uint32_t SPI_ADDRESS = 0x08;
constexpr BIT_FIELD ADDRESS_BITS = Bits(23, 0);
constexpr uint32_t SPI_DATA = 0x10;

constexpr uint32_t SPI_CYCLE = 0x90;  // the status in its low byte, the control above it
constexpr BIT_FIELD CYCLE_CONTROL = Bits(31, 8);
constexpr uint8_t STATUS_ERROR = 0x08;  // a written 1 clears these two
constexpr uint8_t STATUS_DONE = 0x04;
constexpr uint8_t STATUS_RUNNING = 0x01;
constexpr uint8_t STATUS_BITS_FOR_PART = 0x32;
constexpr BIT_FIELD CONTROL_HAS_DATA = Bits(14, 14);
constexpr BIT_FIELD CONTROL_LAST_BYTE = Bits(9, 8);
constexpr BIT_FIELD CONTROL_ENTRY = Bits(6, 4);
constexpr BIT_FIELD CONTROL_SECOND_PREFIX = Bits(3, 3);
constexpr BIT_FIELD CONTROL_HAS_PREFIX = Bits(2, 2);
constexpr BIT_FIELD CONTROL_GO = Bits(1, 1);

constexpr uint32_t SPI_PREFIXES = 0x94;
constexpr uint32_t SPI_OPCODE_TYPES = 0x96;
constexpr uint16_t OPCODE_TYPES = 0xFA6F;
constexpr uint32_t SPI_MENU_LOW = 0x98;
constexpr uint32_t SPI_MENU_HIGH = 0x9C;

// At the start of the part.
constexpr uint32_t DESCRIPTOR_SIGNATURE = 0x0FF0'A55A;
constexpr uint32_t DESCRIPTOR_COMPONENTS = 4;  // the section's offset, in units of 16 bytes
constexpr uint32_t SECTION_UNIT = 16;
constexpr BIT_FIELD COMPONENT_DENSITY = Bits(2, 0);
constexpr uint32_t DENSITY_UNIT = 0x8'0000;

constexpr uint8_t MAKER_WINBOND = 0xEF;  // its older parts send their device byte twice
constexpr uint32_t kDefaultPartBytes = 0x1'0000;

constexpr uint32_t kPolls = 5'000;
constexpr uint32_t kErasePolls = 15'000'000;
constexpr uint32_t kPollPauseUs = 1;
constexpr uint32_t kBeforeStatusWriteMs = 1;

enum class PREFIX { NONE, ARRAY_WRITE_ENABLE, STATUS_WRITE_ENABLE };

struct CYCLE {
    uint32_t Entry;  // of the menu
    uint32_t Bytes;
    PREFIX Prefix;
    uint32_t Polls;
};

constexpr CYCLE kWriteStatus = {0, 1, PREFIX::STATUS_WRITE_ENABLE, kPolls};
constexpr CYCLE kProgram = {1, 1, PREFIX::ARRAY_WRITE_ENABLE, kPolls};
constexpr CYCLE kRead = {2, 1, PREFIX::NONE, kPolls};
constexpr CYCLE kWriteDisable = {3, 0, PREFIX::NONE, kPolls};
constexpr CYCLE kReadId = {5, 3, PREFIX::NONE, kPolls};
constexpr CYCLE kEraseSector = {6, 0, PREFIX::ARRAY_WRITE_ENABLE, kErasePolls};
constexpr CYCLE kEraseBlock = {7, 0, PREFIX::ARRAY_WRITE_ENABLE, kErasePolls};

void* Window(VEK_ADAPTER_HANDLE handle) { return _VekK30xHw(handle)->flash_address; }

VEK_STATUS CheckAdapter(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return Window(handle) != nullptr ? VEK_SUCCESS : VEK_NO_FLASH;
}

uint32_t Read32(VEK_ADAPTER_HANDLE handle, uint32_t reg) {
    return dovra_read_flash_reg32(handle, Window(handle), reg);
}

VEK_STATUS Write32(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t value) {
    const dovra_status status = dovra_write_flash_reg32(handle, Window(handle), reg, value);
    return status == DOVRA_SUCCESS ? VEK_SUCCESS : VEK_IO_FAILURE;
}

uint8_t ReadStatus(VEK_ADAPTER_HANDLE handle) {
    return dovra_read_flash_reg8(handle, Window(handle), SPI_CYCLE);
}

// All ones is a read that failed. Written back, it would start the erase of a block.
template <typename Change>
VEK_STATUS ChangeControl(VEK_ADAPTER_HANDLE handle, Change change) {
    const uint32_t value = Read32(handle, SPI_CYCLE);
    if (value == UINT32_MAX) return VEK_REGISTERS_UNREACHABLE;
    return Write32(handle, SPI_CYCLE,
                   PutBits(0u, CYCLE_CONTROL, change(GetBits(value, CYCLE_CONTROL))));
}

// `data` is null for a cycle that sends none.
VEK_STATUS Run(VEK_ADAPTER_HANDLE handle, const CYCLE& cycle, uint32_t address,
               const uint8_t* data = nullptr) {
    VEK_STATUS status = _VekK30xWaitSpiCycleIdle(handle);
    if (status == VEK_SUCCESS) {
        status = Write32(handle, SPI_ADDRESS, GetBits(address, ADDRESS_BITS));
    }
    if (status == VEK_SUCCESS && data != nullptr) status = Write32(handle, SPI_DATA, *data);
    if (status != VEK_SUCCESS) return status;
    status = ChangeControl(handle, [&](uint32_t control) {
        control = PutBits(control, CONTROL_ENTRY, cycle.Entry);
        control = PutBits(control, CONTROL_HAS_DATA, cycle.Bytes != 0);
        if (cycle.Bytes != 0) control = PutBits(control, CONTROL_LAST_BYTE, cycle.Bytes - 1);
        control = PutBits(control, CONTROL_HAS_PREFIX, cycle.Prefix != PREFIX::NONE);
        return PutBits(control, CONTROL_SECOND_PREFIX, cycle.Prefix == PREFIX::STATUS_WRITE_ENABLE);
    });
    return status != VEK_SUCCESS ? status : _VekK30xRunSpiCycle(handle, cycle.Polls);
}

VEK_STATUS ReadIdAsSent(VEK_ADAPTER_HANDLE handle, uint16_t* id) {
    const VEK_STATUS status = Run(handle, kReadId, 0);
    if (status != VEK_SUCCESS) return status;
    const auto bytes = static_cast<uint16_t>(Read32(handle, SPI_DATA));
    *id = static_cast<uint16_t>(bytes << 8 | bytes >> 8);
    return VEK_SUCCESS;
}

uint16_t WithMaker(uint16_t id) {
    const bool repeats = id != 0 && GetBits(id, FLASH_ID_MAKER) == static_cast<uint8_t>(id);
    return repeats ? PutBits(id, FLASH_ID_MAKER, MAKER_WINBOND) : id;
}

constexpr uint32_t MenuEntries(uint32_t first, uint32_t second, uint32_t third, uint32_t fourth) {
    return fourth << 24 | third << 16 | second << 8 | first;
}

void WriteUpperMenu(VEK_ADAPTER_HANDLE handle, uint8_t id_opcode) {
    const VEK_FLASH_INFO& flash = handle->Flash;
    (void)Write32(handle, SPI_MENU_HIGH,
                  MenuEntries(SERIAL_READ_STATUS, id_opcode, flash.SmallSectorEraseOpcode,
                              flash.BlockEraseOpcode));
}

// 0 when the cycle fails.
uint16_t AskForId(VEK_ADAPTER_HANDLE handle, uint8_t opcode) {
    (void)Write32(
        handle, SPI_MENU_LOW,
        MenuEntries(SERIAL_WRITE_STATUS, SERIAL_PROGRAM, SERIAL_READ, SERIAL_WRITE_DISABLE));
    WriteUpperMenu(handle, opcode);
    (void)dovra_write_flash_reg16(handle, Window(handle), SPI_OPCODE_TYPES, OPCODE_TYPES);
    uint16_t id = 0;
    (void)ReadIdAsSent(handle, &id);
    return id;
}

void ApplyPart(VEK_ADAPTER_HANDLE handle, uint16_t id, uint8_t id_opcode) {
    const VEK_FLASH_PART_INFO* part = nullptr;
    _VekFindFlashPart(&id, &part);
    (void)_VekApplyFlashPartInfo(handle, part, 0);
    VEK_FLASH_INFO& flash = handle->Flash;
    WriteUpperMenu(handle, id_opcode);
    (void)dovra_write_flash_reg16(handle, Window(handle), SPI_PREFIXES, flash.WriteEnableOpcodes);
    VekDebugPrint(VEK_TRACE_FLASH, "Flash 0x%04x not in table, setting size to 64k default\n", id);
    flash.FlashDeviceSize = flash.PartSize = kDefaultPartBytes;
}

}  // namespace

VEK_STATUS _VekK30xWaitSpiCycleIdle(VEK_ADAPTER_HANDLE handle) {
    const VEK_STATUS checked = CheckAdapter(handle);
    if (checked != VEK_SUCCESS) return checked;
    uint8_t status = ReadStatus(handle);
    const bool idle = (status & STATUS_ERROR) || (status & STATUS_RUNNING) == 0 ||
                      VekPoll(POLL_ORDER::PAUSE_THEN_READ, kPolls, kPollPauseUs, [&] {
                          status = ReadStatus(handle);
                          return (status & STATUS_RUNNING) == 0;
                      });
    const dovra_status cleared = dovra_write_flash_reg8(handle, Window(handle), SPI_CYCLE,
                                                        status | STATUS_DONE | STATUS_ERROR);
    if (!idle) return VEK_TIMEOUT;
    return cleared == DOVRA_SUCCESS ? VEK_SUCCESS : VEK_IO_FAILURE;
}

VEK_STATUS _VekK30xRunSpiCycle(VEK_ADAPTER_HANDLE handle, uint32_t polls) {
    VEK_STATUS started = CheckAdapter(handle);
    if (started != VEK_SUCCESS) return started;
    started =
        ChangeControl(handle, [](uint32_t control) { return PutBits(control, CONTROL_GO, 1); });
    if (started != VEK_SUCCESS) return started;
    uint8_t status = 0;
    const bool ended = VekPoll(POLL_ORDER::READ_THEN_PAUSE, polls, kPollPauseUs, [&] {
        status = ReadStatus(handle);
        return status & (STATUS_ERROR | STATUS_DONE);
    });
    if (!ended) return VEK_TIMEOUT;
    return status & STATUS_ERROR ? VEK_HARDWARE_FAILURE : VEK_SUCCESS;
}

VEK_STATUS _VekK30xSpiReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    const VEK_STATUS status = Run(handle, kRead, offset);
    if (status == VEK_SUCCESS) *value = static_cast<uint8_t>(Read32(handle, SPI_DATA));
    return status;
}

VEK_STATUS _VekK30xSpiWriteFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    return Run(handle, kProgram, offset, &value);
}

VEK_STATUS _VekK30xSpiEraseFlashImage(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_FLASH_INFO& flash = handle->Flash;
    if (flash.BlockSize == 0) return VEK_FLASH_INDEX_BAD;
    // The step of some rows is a little longer than their blocks, and would miss the last one.
    const uint32_t count = flash.FlashSize / std::bit_floor(flash.BlockSize);
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t block = 0; block < count && status == VEK_SUCCESS; ++block) {
        status = Run(handle, kEraseBlock, block * flash.BlockSize);
    }
    return status;
}

VEK_STATUS _VekK30xSpiEraseFlashRegion(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                       uint32_t length) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    // Beyond the address bits the erase would go on at the part's start.
    if (!RangeFits(offset, length, MaxBits(ADDRESS_BITS) + 1)) return VEK_FLASH_INDEX_BAD;
    VEK_STATUS status = _VekK30xSpiWriteStatusRegister(handle);
    for (uint32_t done = 0; done < length && status == VEK_SUCCESS; done += FLASH_LARGE_SECTOR) {
        status = Run(handle, kEraseSector, offset + done);
    }
    return status;
}

VEK_STATUS _VekK30xSpiWriteStatusRegister(VEK_ADAPTER_HANDLE handle) {
    const VEK_STATUS checked = CheckAdapter(handle);
    if (checked != VEK_SUCCESS) return checked;
    const uint8_t status = ReadStatus(handle);
    if ((status & (STATUS_DONE | STATUS_ERROR)) == 0) return VEK_SUCCESS;
    VekDelayMilliseconds(kBeforeStatusWriteMs);
    const uint8_t value = status & STATUS_BITS_FOR_PART;
    return Run(handle, kWriteStatus, 0, &value);
}

VEK_STATUS _VekK30xSpiFlashWriteEnable(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (GetBits(handle->Flash.PartId, FLASH_ID_MAKER) != FLASH_MAKER_SST) return VEK_SUCCESS;
    return _VekK30xSpiWriteStatusRegister(handle);
}

VEK_STATUS _VekK30xSpiFlashWriteDisable(VEK_ADAPTER_HANDLE handle) {
    return Run(handle, kWriteDisable, 0);
}

VEK_STATUS _VekK30xReadFlashIdViaCycle(VEK_ADAPTER_HANDLE handle, uint16_t* id) {
    const VEK_STATUS status = ReadIdAsSent(handle, id);
    if (status == VEK_SUCCESS) *id = WithMaker(*id);
    return status;
}

VEK_STATUS _VekK30xIdentifySpiFlashByCycles(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (!K30xIsChipset(handle->MacType) || Window(handle) == nullptr) return VEK_FLASH_IMAGE_BAD;
    for (const uint8_t opcode : {SERIAL_READ_MAKER_ID, SERIAL_READ_SIGNATURE,
                                 SERIAL_READ_PRODUCT_ID, SERIAL_READ_JEDEC_ID}) {
        // Judged as it was sent: silence is two equal bytes too, and must not get a maker.
        const uint16_t id = AskForId(handle, opcode);
        if (_VekGetFlashPartName(id, nullptr) != VEK_NO_FLASH) {
            ApplyPart(handle, WithMaker(id), opcode);
            return VEK_SUCCESS;
        }
        VekDebugPrint(VEK_TRACE_FLASH,
                      "FlashId 0x%04x is not recognized, trying another method to ID\n", id);
    }
    return VEK_NO_FLASH;
}

VEK_STATUS _VekK30xReadSpiFlashDescriptor(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status = CheckAdapter(handle);
    if (status != VEK_SUCCESS) return status;
    const uint16_t hardware = dovra_read_flash_reg16(handle, Window(handle), SPI_HARDWARE_STATUS);
    if ((hardware & HARDWARE_DESCRIPTOR_VALID) == 0) _VekK30xInstallChipsetSpiFlashOps(handle);

    uint32_t signature = 0;
    for (uint32_t i = 0; i < sizeof signature; ++i) {
        uint8_t byte = 0;
        (void)VekReadFlash8(handle, i, &byte);
        signature |= uint32_t{byte} << 8 * i;
    }
    if (signature != DESCRIPTOR_SIGNATURE) return VEK_FLASH_IMAGE_BAD;
    uint8_t section = 0;
    uint8_t component = 0;
    status = VekReadFlash8(handle, DESCRIPTOR_COMPONENTS, &section);
    if (status == VEK_SUCCESS) status = VekReadFlash8(handle, section * SECTION_UNIT, &component);
    if (status != VEK_SUCCESS) return status;
    VEK_FLASH_INFO& flash = handle->Flash;
    flash.FlashDeviceSize = flash.FlashSize = flash.PartSize =
        DENSITY_UNIT << GetBits(component, COMPONENT_DENSITY);
    return VEK_SUCCESS;
}

void _VekK30xInstallChipsetSpiFlashOps(VEK_ADAPTER_HANDLE handle) {
    VEK_ADAPTER_FUNCTION_TABLE* table = &handle->Table;
    table->WriteFlash8 = _VekK30xSpiWriteFlash8;
    table->ReadFlash8 = _VekK30xSpiReadFlash8;
    table->EraseFlashImage = _VekK30xSpiEraseFlashImage;
    table->EraseFlashRegion = _VekK30xSpiEraseFlashRegion;
    table->FlashWriteEnable = _VekK30xSpiFlashWriteEnable;
    table->FlashWriteDisable = _VekK30xSpiFlashWriteDisable;
}
