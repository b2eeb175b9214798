// Identifying and reading a serial flash part over its pins, and its single writes.
#include "adapter.h"
#include "storage/flash_generic.h"
#include "storage/flash_serial_bus.h"

namespace {

// Families whose members differ in more than their size have a row for each, under made-up IDs.
constexpr struct {
    uint16_t Id;
    uint8_t FirstCapacity;
    uint8_t LastCapacity;
    uint16_t RowId;
} kFamilyMembers[] = {
    {0x2020, 0x10, 0x10, 0x20FC},
    {0x2020, 0x11, 0x11, 0x20FD},
    {0x2020, 0x12, 0x17, 0x20FE},
    {0x2080, 0x15, 0x15, 0x20FB},
};

// This maker's capacity byte counts megabits; everybody else's is a power of two.
constexpr uint8_t MEGABIT_MAKER = 0x1F;
constexpr uint32_t MEGABIT = 0x2'0000;

constexpr uint8_t STATUS_UNPROTECTED = 0x02;
constexpr uint8_t STATUS_PROTECTED = 0xBE;

constexpr uint32_t BYTES_PER_REPORT = 50;

uint32_t SizeFromCapacity(uint16_t id, uint8_t capacity) {
    if (id >> 8 == MEGABIT_MAKER) return capacity * MEGABIT;
    return capacity < 32 ? 1u << capacity : 0;
}

uint16_t ReceiveId(SERIAL_BUS* bus) {
    const uint8_t maker = SerialReceive(bus);
    return static_cast<uint16_t>(maker << 8 | SerialReceive(bus));
}

VEK_STATUS AskOlderIds(SERIAL_BUS* bus, const VEK_FLASH_PART_INFO** part) {
    for (const uint8_t opcode :
         {SERIAL_READ_MAKER_ID, SERIAL_READ_SIGNATURE, SERIAL_READ_PRODUCT_ID}) {
        if (opcode == SERIAL_READ_PRODUCT_ID) {
            SerialBegin(bus, opcode);
        } else {
            SerialBeginAt(bus, opcode, 0);
        }
        uint16_t id = ReceiveId(bus);
        if (SerialEnd(bus) != VEK_SUCCESS || _VekFindFlashPart(&id, part)) return bus->Status;
    }
    return VEK_NO_FLASH;
}

template <typename T, typename Half>
VEK_STATUS ReadHalves(VEK_STATUS (*read)(VEK_ADAPTER_HANDLE, uint32_t, Half*),
                      VEK_ADAPTER_HANDLE handle, uint32_t offset, T* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    Half low = 0;
    Half high = 0;
    VEK_STATUS status = read(handle, offset, &low);
    if (status == VEK_SUCCESS) status = read(handle, offset + sizeof(Half), &high);
    *value = static_cast<T>(T{high} << 8 * sizeof(Half) | low);
    return status;
}

// A part does not tell when it was protected, so the byte is read back.
VEK_STATUS ProgramByte(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    return WithSerialBus(handle, [&](SERIAL_BUS* bus) {
        SerialEnableWriting(bus);
        SerialBeginAt(bus, SERIAL_PROGRAM, offset);
        SerialSend(bus, value);
        (void)SerialEnd(bus);
        const bool written = SerialFinishesProgramming(bus) &&
                             SerialCountEqual(bus, offset, 1, [&](uint32_t) { return value; }) == 1;
        return written ? VEK_SUCCESS : VEK_FLASH_WRITE_FAILED;
    });
}

VEK_STATUS ProgramBytes(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t count,
                        uint32_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (!IsInsideSerialPart(handle, offset, count)) return VEK_FLASH_INDEX_BAD;
    // One ownership for all bytes, or a refusal could leave half a value.
    return WithFlashToChange(handle, [&] {
        VEK_STATUS status = VEK_SUCCESS;
        for (uint32_t i = 0; i < count && status == VEK_SUCCESS; i++) {
            status = ProgramByte(handle, offset + i, static_cast<uint8_t>(value >> 8 * i));
        }
        return status;
    });
}

}  // namespace

bool _VekSerialFlashReadJedecId(VEK_ADAPTER_HANDLE handle, const VEK_FLASH_PART_INFO** part,
                                uint32_t* size) {
    uint16_t id = 0;
    uint8_t capacity = 0;
    const VEK_STATUS status = WithSerialBus(handle, [&](SERIAL_BUS* bus) {
        SerialBegin(bus, SERIAL_READ_JEDEC_ID);
        id = ReceiveId(bus);
        capacity = SerialReceive(bus);
        return SerialEnd(bus);
    });
    *size = 0;
    if (status != VEK_SUCCESS || !_VekFindFlashPart(&id, part)) return false;
    for (const auto& member : kFamilyMembers) {
        if (id != member.Id || capacity < member.FirstCapacity || capacity > member.LastCapacity) {
            continue;
        }
        id = member.RowId;
        _VekFindFlashPart(&id, part);
    }
    *size = (*part)->Size != 0 ? (*part)->Size : SizeFromCapacity(id, capacity);
    return true;
}

bool _VekSerialFlashReadLegacyId(VEK_ADAPTER_HANDLE handle, const VEK_FLASH_PART_INFO** part,
                                 uint32_t* size) {
    const VEK_STATUS status =
        WithSerialBus(handle, [&](SERIAL_BUS* bus) { return AskOlderIds(bus, part); });
    *size = status == VEK_SUCCESS ? (*part)->Size : 0;
    return status == VEK_SUCCESS;
}

VEK_STATUS _VekSerialFlashDetect(VEK_ADAPTER_HANDLE handle) {
    const VEK_FLASH_PART_INFO* part = nullptr;
    uint32_t size = 0;
    if (_VekSerialFlashReadJedecId(handle, &part, &size) ||
        _VekSerialFlashReadLegacyId(handle, &part, &size)) {
        return _VekApplyFlashPartInfo(handle, part, size);
    }
    handle->Flash.FlashId = handle->Flash.PartId = VEK_FLASH_ID_GENERIC;
    return VEK_NO_FLASH;
}

VEK_STATUS _VekSerialFlashReadBuffer(VEK_ADAPTER_HANDLE handle, uint32_t length, uint8_t* buffer,
                                     uint32_t offset, VEK_FLASH_PROGRESS_CALLBACK progress,
                                     uint32_t first_percent) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (buffer == nullptr) return VEK_INVALID_PARAMETER;
    return WithSerialBus(handle, [&](SERIAL_BUS* bus) {
        SerialBeginAt(bus, SERIAL_READ, offset);
        for (uint32_t i = 0; i < length && bus->Status == VEK_SUCCESS; i++) {
            if (progress != nullptr && i % BYTES_PER_REPORT == 0) {
                const uint64_t share = uint64_t{i} * (100 - first_percent);
                progress(first_percent + share / length, share % length);
            }
            buffer[i] = SerialReceive(bus);
        }
        return SerialEnd(bus);
    });
}

VEK_STATUS _VekSerialFlashReadData(VEK_ADAPTER_HANDLE handle, uint32_t length, uint8_t* buffer) {
    return _VekSerialFlashReadBuffer(handle, length, buffer, 0, nullptr, 0);
}

VEK_STATUS _VekSerialFlashRead8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    return _VekSerialFlashReadBuffer(handle, 1, value, offset, nullptr, 0);
}

VEK_STATUS _VekSerialFlashRead16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value) {
    return ReadHalves(_VekSerialFlashRead8, handle, offset, value);
}

VEK_STATUS _VekSerialFlashRead32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    return ReadHalves(_VekSerialFlashRead16, handle, offset, value);
}

VEK_STATUS _VekSerialFlashWrite8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    return ProgramBytes(handle, offset, sizeof value, value);
}

VEK_STATUS _VekSerialFlashWrite16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value) {
    return ProgramBytes(handle, offset, sizeof value, value);
}

VEK_STATUS _VekSerialFlashWrite32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    return ProgramBytes(handle, offset, sizeof value, value);
}

VEK_STATUS _VekSerialFlashWriteStatusRegister(VEK_ADAPTER_HANDLE handle, uint8_t unprotect) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const bool has_own_enable = handle->Flash.Kind == VEK_FLASH_KIND_AUTO_INCREMENT;
    return WithSerialBus(handle, [&](SERIAL_BUS* bus) {
        SerialCommand(bus, has_own_enable ? SERIAL_ENABLE_STATUS_WRITE : SERIAL_WRITE_ENABLE);
        SerialCommand(bus, SERIAL_WRITE_STATUS,
                      {unprotect == 1 ? STATUS_UNPROTECTED : STATUS_PROTECTED});
        return bus->Status;
    });
}
