// Programming an erased range of a serial flash part, through the window or over the pins.
#include "adapter.h"
#include "storage/flash_generic.h"
#include "storage/flash_serial_bus.h"
#include "storage/flash_transfer.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t kMappedProgramUs = 20;
constexpr uint32_t kRetryUs = 100;
constexpr uint32_t kWordProgramUs = 21;

struct TRANSFER {
    VEK_ADAPTER_HANDLE Handle;
    const uint8_t* Data;
    uint32_t Length;
    uint32_t Offset;
    VEK_FLASH_PROGRESS_CALLBACK Progress;
};

VEK_STATUS WriteFailed(const char* writer, uint32_t offset) {
    return VekTraceFailure(VEK_FLASH_WRITE_FAILED, VEK_TRACE_FLASH,
                           "%s: Flash write failed for offset 0x%x\n", writer, offset);
}

// ---- Through the window

// One try; true when the byte reads back.
using BYTE_PROGRAMMER = bool (*)(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);

bool ProgramMappedByte(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    uint8_t* address = static_cast<uint8_t*>(handle->Flash.FlashWindow) + offset;
    (void)VekFlashWriteEnable(handle);
    VekWriteMappedRegister8(address, value);
    VekDelayMicroseconds(kMappedProgramUs);
    (void)VekFlashWriteDisable(handle);
    return VekReadMappedRegister8(address) == value;
}

// The family waits until the byte is programmed.
bool ProgramByteByFamily(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    (void)VekFlashWriteEnable(handle);
    (void)VekWriteFlash8(handle, offset, value);
    (void)VekFlashWriteDisable(handle);
    uint8_t found = 0;
    return VekReadFlash8(handle, offset, &found) == VEK_SUCCESS && found == value;
}

VEK_STATUS ProgramByte(const TRANSFER& transfer, uint32_t index, BYTE_PROGRAMMER program) {
    const uint32_t offset = transfer.Offset + index;
    const bool written = VekPoll(POLL_ORDER::READ_THEN_PAUSE, FLASH_PROGRAM_TRIES, kRetryUs, [&] {
        return program(transfer.Handle, offset, transfer.Data[index]);
    });
    if (written) return VEK_SUCCESS;
    return WriteFailed("_VekSerialFlashUsingBarsWriteImage", offset);
}

VEK_STATUS GetLengthInWindow(const TRANSFER& transfer, uint32_t* length) {
    uint32_t window_size = 0;
    const VEK_STATUS status = VekGetFlashSize(transfer.Handle, &window_size);
    if (status != VEK_SUCCESS) VekDebugPrint(VEK_TRACE_FLASH, "VekGetFlashSize failed");
    *length = LengthBelow(transfer.Offset, transfer.Length, window_size);
    return status;
}

VEK_STATUS ProgramMappedBytes(const TRANSFER& transfer, uint32_t count) {
    for (uint32_t i = 0; i < count; i++) {
        ReportEveryKilobyte(transfer.Progress, i, transfer.Length);
        VEK_STATUS status = IsFirmwaresTurn(i) ? LetFirmwareAtFlash(transfer.Handle) : VEK_SUCCESS;
        if (status == VEK_SUCCESS) status = ProgramByte(transfer, i, ProgramMappedByte);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

// ---- Over the pins

// Programs `count` bytes, all in one page, from the data's `index` on.
using PAGE_PROGRAMMER = VEK_STATUS (*)(SERIAL_BUS* bus, const TRANSFER& transfer, uint32_t index,
                                       uint32_t count);

VEK_STATUS ProgramPage(SERIAL_BUS* bus, const TRANSFER& transfer, uint32_t index, uint32_t count) {
    SerialEnableWriting(bus);
    SerialBeginAt(bus, SERIAL_PROGRAM, transfer.Offset + index);
    for (uint32_t i = 0; i < count; i++) SerialSend(bus, transfer.Data[index + i]);
    if (SerialEnd(bus) == VEK_SUCCESS && SerialFinishesProgramming(bus)) return VEK_SUCCESS;
    return WriteFailed("_VekAtmelSerialFlashWriteImage", index);
}

// Words lie at even addresses. A half that is not part of the data is sent as all ones, which
// programs nothing.
VEK_STATUS ProgramWords(SERIAL_BUS* bus, const TRANSFER& transfer, uint32_t index, uint32_t count) {
    const uint8_t opcode = transfer.Handle->Flash.ProgramOpcode;
    const uint32_t start = transfer.Offset + index;
    const uint32_t end = start + count;
    const auto byte_at = [&](uint32_t at) {
        return at >= start && at < end ? transfer.Data[at - transfer.Offset] : ERASED_FLASH_BYTE;
    };
    SerialEnableWriting(bus);
    for (uint32_t at = start & ~1u; at < end && bus->Status == VEK_SUCCESS; at += 2) {
        if (at <= start) {
            SerialBeginAt(bus, opcode, at);
        } else {
            SerialBegin(bus, opcode);
        }
        SerialSend(bus, byte_at(at));
        SerialSend(bus, byte_at(at + 1));
        (void)SerialEnd(bus);
        VekDelayMicroseconds(kWordProgramUs);
    }
    SerialCommand(bus, SERIAL_WRITE_DISABLE);
    if (bus->Status != VEK_SUCCESS) {
        // Until it gets this command the part ignores every read and erase.
        SERIAL_BUS again = {transfer.Handle};
        SerialCommand(&again, SERIAL_WRITE_DISABLE);
    }
    if (SerialFinishesProgramming(bus)) return VEK_SUCCESS;
    return WriteFailed("_VekSstSerialFlashWriteImage", start);
}

// The percentage starts where the range lies in the part.
void ReportPage(const TRANSFER& transfer, uint32_t index, uint32_t part_size) {
    if (transfer.Progress == nullptr || index % 1024 >= FLASH_PAGE_SIZE) return;
    const uint64_t share = uint64_t{index} * 100;
    const uint32_t end = transfer.Offset + transfer.Length;
    transfer.Progress(share / end + uint64_t{transfer.Offset} * 100 / part_size, share % end);
}

VEK_STATUS WritePageByPage(const TRANSFER& transfer, PAGE_PROGRAMMER program) {
    uint32_t part_size = 0;
    if (VekGetFlashChipSize(transfer.Handle, &part_size) != VEK_SUCCESS || part_size == 0) {
        VekDebugPrint(VEK_TRACE_FLASH, "Failed to read flash chip size\n");
        return VEK_NO_FLASH;
    }
    if (!IsInsideSerialPart(transfer.Handle, transfer.Offset, transfer.Length)) {
        return VEK_FLASH_INDEX_BAD;
    }
    return WithSerialBusForWriting(transfer.Handle, [&](SERIAL_BUS* bus) {
        for (uint32_t index = 0; index < transfer.Length;) {
            ReportPage(transfer, index, part_size);
            const uint32_t count = LengthInPage(transfer.Offset + index, transfer.Length - index);
            const VEK_STATUS status = program(bus, transfer, index, count);
            if (status != VEK_SUCCESS) return status;
            index += count;
        }
        return VEK_SUCCESS;
    });
}

VEK_STATUS ReadBack(SERIAL_BUS* bus, const TRANSFER& transfer) {
    const uint32_t equal = SerialCountEqual(bus, transfer.Offset, transfer.Length,
                                            [&](uint32_t i) { return transfer.Data[i]; });
    if (equal == transfer.Length) return VEK_SUCCESS;
    return WriteFailed("_VekSerialFlashWriteImage", transfer.Offset + equal);
}

// A part does not tell when it was protected or not erased, so the range is read back.
VEK_STATUS WriteOverPins(const TRANSFER& transfer) {
    const VEK_FLASH_KIND kind = transfer.Handle->Flash.Kind;
    if (!IsProgrammedOverPins(kind)) return VEK_FLASH_ID_UNKNOWN;
    const VEK_STATUS status =
        WritePageByPage(transfer, kind == VEK_FLASH_KIND_PAGES ? ProgramPage : ProgramWords);
    if (status != VEK_SUCCESS) return status;
    return WithSerialBus(transfer.Handle, [&](SERIAL_BUS* bus) { return ReadBack(bus, transfer); });
}

// The pins take what lies behind the window, and everything when the window fails. Where the family
// sends single bytes over them, too, whole pages take a seventh of the time.
VEK_STATUS WriteByAnyPath(const TRANSFER& transfer) {
    const auto& [handle, data, length, offset, progress] = transfer;
    const bool owned = OwnsFlash(handle);
    VEK_STATUS status = _VekSerialFlashUsingBarsWriteImage(handle, data, length, offset, progress);
    if (status == VEK_NOT_IMPLEMENTED && handle->Table.WriteFlash8 != _VekSerialFlashWrite8) {
        status = _VekSerialFlashWriteImageBytewise(handle, data, length, offset, progress);
    }
    if (status != VEK_SUCCESS) {
        const bool lost = owned && !OwnsFlash(handle);  // somebody else works on the flash now
        return lost ? status : WriteOverPins(transfer);
    }
    const uint32_t done = LengthBelow(offset, length, UsableFlashSize(handle));
    if (done == length) return VEK_SUCCESS;
    return WriteOverPins({handle, data + done, length - done, offset + done, progress});
}

}  // namespace

VEK_STATUS _VekSerialFlashUsingBarsWriteImage(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                              uint32_t length, uint32_t offset,
                                              VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (handle->Flash.FlashWindow == nullptr) {
        VekDebugPrint(VEK_TRACE_FLASH, "Flash not mapped!");
        return VEK_INVALID_PARAMETER;
    }
    const TRANSFER transfer = {handle, data, length, offset, progress};
    uint32_t count = 0;
    const VEK_STATUS status = GetLengthInWindow(transfer, &count);
    if (status != VEK_SUCCESS) return status;
    return WithFlashOwnership(
        handle, VEK_FLASH_OWNERSHIP_WRITE, FLASH_OWNERSHIP::REQUIRED,
        [&] { return ProgramMappedBytes(transfer, count); }, kFlashOwnershipRefused);
}

VEK_STATUS _VekSerialFlashWriteImageBytewise(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                             uint32_t length, uint32_t offset,
                                             VEK_FLASH_PROGRESS_CALLBACK progress) {
    const TRANSFER transfer = {handle, data, length, offset, progress};
    uint32_t count = 0;
    VEK_STATUS status = GetLengthInWindow(transfer, &count);
    for (uint32_t i = 0; i < count && status == VEK_SUCCESS; i++) {
        ReportEveryKilobyte(progress, i, length);
        status = ProgramByte(transfer, i, ProgramByteByFamily);
    }
    return status;
}

VEK_STATUS _VekAtmelSerialFlashWriteImage(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                          uint32_t length, uint32_t offset,
                                          VEK_FLASH_PROGRESS_CALLBACK progress) {
    return WritePageByPage({handle, data, length, offset, progress}, ProgramPage);
}

VEK_STATUS _VekSstSerialFlashWriteImage(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                        uint32_t length, uint32_t offset,
                                        VEK_FLASH_PROGRESS_CALLBACK progress) {
    return WritePageByPage({handle, data, length, offset, progress}, ProgramWords);
}

VEK_STATUS _VekSerialFlashWriteImage(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                     uint32_t length, uint32_t offset,
                                     VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (!handle->Flash.PartApplied) return VEK_FLASH_ID_UNKNOWN;
    const uint32_t part_size = handle->Flash.FlashDeviceSize;
    if (part_size != 0 && !RangeFits(offset, length, part_size)) return VEK_FLASH_INDEX_BAD;
    const TRANSFER transfer = {handle, data, length, offset, progress};
    return ReportEnd(progress, WithFlashToChange(handle, [&] { return WriteByAnyPath(transfer); }));
}
