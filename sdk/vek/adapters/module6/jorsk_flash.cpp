#include "module6/jorsk_flash.h"

#include <algorithm>

#include "module6/jorsk_image.h"
#include "module6/jorsk_nvm.h"
#include "module6/jorsk_spi.h"
#include "registers/confirmed_read.h"
#include "storage/keeping.h"

namespace {

// Every part has it. The faster read of the part table wants a dummy byte behind the address.
constexpr uint8_t READ = 0x03;
constexpr uint8_t ERASE_PAGE = 0xDB;  // the "small sector" of some parts: 256 bytes only

constexpr uint32_t SECTOR_BYTES = 0x1000;
constexpr uint32_t ATMEL_PAGES_PER_BLOCK = 8;
constexpr uint32_t ATMEL_LONG_PAGE_STRIDE = 0x400;
constexpr uint32_t TRANSFER_BYTES = 4;

constexpr uint32_t kClock = 0;
constexpr uint32_t kBytesPerReport = 100;

// ---- What the part can do

// With long pages a byte offset is no address: erases and programs would hit other bytes.
bool IsAddressedByBytes(const VEK_FLASH_INFO& flash) {
    return flash.PartApplied && flash.SmallSectorSize != JORSK_ATMEL_LONG_PAGE;
}

bool CanProgram(const VEK_FLASH_INFO& flash) {
    return IsAddressedByBytes(flash) && flash.Kind == VEK_FLASH_KIND_PAGES;
}

bool CanEraseSectors(const VEK_FLASH_INFO& flash) {
    const uint8_t opcode = flash.SmallSectorEraseOpcode;
    return IsAddressedByBytes(flash) && opcode != 0 && opcode != ERASE_PAGE;
}

bool CanEraseAll(VEK_ADAPTER_HANDLE handle) {
    const VEK_FLASH_INFO& flash = handle->Flash;
    const bool by_blocks = JorskHasAtmelFlash(handle);
    return flash.PartApplied && (by_blocks ? flash.SmallSectorEraseOpcode : flash.ChipEraseOpcode);
}

uint32_t PageSize(VEK_ADAPTER_HANDLE handle) {
    return JorskHasAtmelFlash(handle) ? handle->Flash.SmallSectorSize : FLASH_PAGE_SIZE;
}

VEK_STATUS RefuseImage() {
    return VekTraceFailure(VEK_FLASH_IMAGE_BAD, VEK_TRACE_FLASH,
                           "Flash image doesn't fit flash device\n");
}

VEK_STATUS CheckRegion(uint32_t offset, uint32_t size, uint32_t flash_size) {
    if (RangeFits(offset, size, flash_size)) return VEK_SUCCESS;
    return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_FLASH,
                           "Region offset: %08x + Region Size: %08x exceeded FlashSize: %08x\n",
                           offset, size, flash_size);
}

VEK_STATUS CheckRange(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t size,
                      uint32_t offset, uint32_t flash_size) {
    if (data == nullptr || size == 0 || !RangeFits(offset, size, flash_size)) return RefuseImage();
    if (!CanProgram(handle->Flash)) return VEK_FLASH_WRITE_FAILED;
    return offset % PageSize(handle) == 0 ? VEK_SUCCESS : VEK_INVALID_PARAMETER;
}

VEK_STATUS GetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size,
                        const char* function = __builtin_FUNCTION()) {
    return VekTraceFailure(VekGetFlashSize(handle, size), VEK_TRACE_FLASH,
                           "%s: Flash size cannot be defined\n", function);
}

// ---- Pieces of commands

// The lowest `count` bytes in the opposite order.
uint32_t Reversed(uint32_t value, uint32_t count) {
    return __builtin_bswap32(value) >> 8 * (TRANSFER_BYTES - count);
}

void SetHeader(JORSK_SPI& spi, uint8_t opcode, uint32_t address) {
    spi.Write(JORSK_SPI_HEADER,
              PutBits(GetBits(address, JORSK_SPI_HEADER_ADDRESS), JORSK_SPI_HEADER_OPCODE, opcode));
}

// Waits for the part. True: it stayed busy, which is noted as `failure`.
bool StaysBusy(JORSK_SPI& spi, VEK_STATUS failure) {
    VEK_STATUS controller = VEK_SUCCESS;
    if (!_VekJorskIsFlashBusy(spi.Handle, &controller)) return false;
    spi.Note(VekFirstFailure(controller, failure));
    return true;
}

void AwaitProgramming(JORSK_SPI& spi, VEK_STATUS failure, const char* function) {
    if (StaysBusy(spi, failure)) {
        VekDebugPrint(VEK_TRACE_FLASH, "%s: Flash programming FAILED!\n", function);
    }
}

void Report(VEK_FLASH_PROGRESS_CALLBACK progress, uint32_t done, uint32_t total) {
    if (done % kBytesPerReport == 0) ReportProgress(progress, done, total);
}

// For the trace only.
uint32_t MillisecondsSince(uint64_t start) {
    if (!VekIsTraceEnabled(VEK_TRACE_FLASH)) return 0;
    const uint64_t stamps = VekGetTimeStamp() - start;
    return static_cast<uint32_t>(stamps / std::max<uint64_t>(VekGetTimeStampsPerMillisecond(), 1));
}

template <typename T>
VEK_STATUS ReadNarrow(VEK_ADAPTER_HANDLE handle, uint32_t offset, T* value,
                      VEK_JORSK_FLASH_WIDTH width) {
    uint32_t wide = 0;
    const VEK_STATUS status = _VekJorskReadFlash(handle, offset, &wide, width);
    if (status == VEK_SUCCESS) *value = static_cast<T>(wide);
    return status;
}

// ---- Long transfers

struct PROGRAMMING {
    const uint8_t* Data;
    uint32_t Size;
    uint32_t Offset;
    VEK_FLASH_PROGRESS_CALLBACK Progress;
    const char* Function;  // for the trace
};

void ProgramPages(JORSK_SPI& spi, const PROGRAMMING& job) {
    uint32_t word = 0;
    for (uint32_t done = 0; done < job.Size && spi.Ok();) {
        if (done % FLASH_PAGE_SIZE == 0) {
            if (done > 0) {
                spi.Deselect(spi.Settings());
                AwaitProgramming(spi, VEK_FLASH_BUSY, job.Function);
                if (!spi.Ok()) break;
                spi.Note(_VekJorskFlashWriteEnable(spi.Handle));
            }
            SetHeader(spi, spi.Handle->Flash.ProgramOpcode, job.Offset + done);
            word = spi.Settings() | JorskSpiHeader(4);
        }
        const uint32_t count = std::min(TRANSFER_BYTES, job.Size - done);
        uint32_t value = 0;
        for (uint32_t i = 0; i < count; ++i) value = value << 8 | job.Data[done++];
        spi.Write(JORSK_SPI_TRANSMIT, value);
        spi.Issue(word | JorskSpiBulkData(count));
        word = GetBits(word, JORSK_SPI_SETTINGS);
        if (spi.Ok()) Report(job.Progress, done, job.Size);
    }
    spi.Write(JORSK_SPI_TRANSMIT, 0);
    spi.Deselect(word);
    AwaitProgramming(spi, VEK_FLASH_BUSY, job.Function);
}

// Always a whole page: behind the data come erased bytes.
void ProgramAtmelPage(JORSK_SPI& spi, const PROGRAMMING& job, uint32_t page) {
    const uint32_t page_size = PageSize(spi.Handle);
    uint32_t done = page * page_size;
    SetHeader(spi, spi.Handle->Flash.ProgramOpcode, job.Offset + done);
    VekDebugPrint(VEK_TRACE_FLASH, "==== Page %4d start (Address=0x%08x)\n", page,
                  job.Offset + done);
    uint32_t word = spi.SettingsWithoutClock() | JorskSpiHeader(4);
    for (uint32_t at = 0; at < page_size && spi.Ok(); at += TRANSFER_BYTES) {
        uint32_t value = 0;
        for (uint32_t i = 0; i < TRANSFER_BYTES; ++i) {
            const bool fills = done == job.Size;
            value = value << 8 | (fills ? ERASED_FLASH_BYTE : job.Data[done++]);
            if (!fills) continue;
            VekDebugPrint(VEK_TRACE_FLASH,
                          "Filling rest of the page: %d of %d (compoundNum=%d, TxData=0x%08x)\n",
                          at + i, page_size, i, value);
        }
        spi.Write(JORSK_SPI_TRANSMIT, value);
        spi.Issue(word | JorskSpiBulkData(TRANSFER_BYTES));
        word = GetBits(word, JORSK_SPI_SETTINGS);
        if (spi.Ok()) Report(job.Progress, done, job.Size);
    }
    VekDebugPrint(VEK_TRACE_FLASH, "++++ Page %4d DONE  (Index  =0x%08x), releasing chip select\n",
                  page, done);
    spi.Deselect(spi.Settings());
    AwaitProgramming(spi, VEK_FLASH_BUSY, job.Function);
}

// A part does not tell when it was protected or has missed a command, so every change is read back.
// Without `expected` the range must be erased. This allocates nothing: lack of memory must not come
// between an erase and its programming.
VEK_STATUS CheckContents(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t size,
                         const uint8_t* expected) {
    uint8_t held[SECTOR_BYTES];
    for (uint32_t done = 0; done < size; done += sizeof held) {
        const uint32_t count = std::min<uint32_t>(sizeof held, size - done);
        uint32_t whole = (count + TRANSFER_BYTES - 1) / TRANSFER_BYTES * TRANSFER_BYTES;
        const VEK_STATUS status =
            _VekJorskReadFlashData(handle, offset + done, held, &whole, nullptr);
        if (status != VEK_SUCCESS) return status;
        const bool holds = expected != nullptr
                               ? std::equal(held, held + count, expected + done)
                               : std::count(held, held + count, ERASED_FLASH_BYTE) == count;
        if (!holds) return VEK_FLASH_WRITE_FAILED;
    }
    return VEK_SUCCESS;
}

// ---- Regions

VEK_STATUS Program(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t size, uint32_t offset,
                   VEK_FLASH_PROGRESS_CALLBACK progress) {
    const VEK_STATUS status = JorskHasAtmelFlash(handle)
                                  ? _VekJorskWriteFlashAtmel(handle, data, size, offset, progress)
                                  : _VekJorskWriteWholeFlash(handle, data, size, offset, progress);
    return status == VEK_SUCCESS ? CheckContents(handle, offset, size, data) : status;
}

// Erases and programs whole sectors, and keeps what they hold beside the region.
VEK_STATUS ReplaceRegion(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t size,
                         uint32_t offset, uint32_t flash_size,
                         VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (data == nullptr || size == 0) return RefuseImage();
    const VEK_STATUS status = CheckRegion(offset, size, flash_size);
    if (status != VEK_SUCCESS) return status;
    const bool is_whole = size == flash_size;
    if (!CanProgram(handle->Flash) ||
        !(is_whole ? CanEraseAll(handle) : CanEraseSectors(handle->Flash))) {
        return VEK_FLASH_WRITE_FAILED;
    }

    const auto read = [&](uint32_t at, uint32_t length, uint8_t* bytes) {
        return _VekJorskReadFlashData(handle, at, bytes, &length, nullptr);
    };
    const auto replace = [&](uint32_t at, uint32_t length, const uint8_t* bytes) {
        VekDebugPrint(VEK_TRACE_FLASH, "Erasing flash...\n");
        const VEK_STATUS erased =
            is_whole ? VekEraseFlashImage(handle) : VekEraseFlashRegion(handle, at, length);
        if (erased == VEK_SUCCESS) return Program(handle, bytes, length, at, progress);
        return VekTraceFailure(erased, VEK_TRACE_FLASH, "Flash could not be erased\n");
    };
    const auto write = [&](uint32_t at, uint32_t length, const uint8_t* bytes) {
        const VEK_STATUS first = replace(at, length, bytes);
        // Whoever changes a part of a module hands over whole sectors, too: by now only `bytes` may
        // have the rest of them.
        return first == VEK_SUCCESS || length != size ? first : replace(at, length, bytes);
    };
    return WithJorskFlash(handle, VEK_FLASH_OWNERSHIP_WRITE, [&] {
        return WriteWholeSectors(SECTOR_BYTES, offset, size, data, read, write);
    });
}

}  // namespace

// ---- Reading

VEK_STATUS _VekJorskReadFlash(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value,
                              VEK_JORSK_FLASH_WIDTH width) {
    if (width > JORSK_WIDTH_32) return VEK_INVALID_PARAMETER;
    const uint32_t count = 1u << width;
    if (handle->Flash.SmallSectorSize == JORSK_ATMEL_LONG_PAGE) {
        offset = offset / JORSK_ATMEL_LONG_PAGE * ATMEL_LONG_PAGE_STRIDE +
                 offset % JORSK_ATMEL_LONG_PAGE;
    }
    uint32_t received = 0;
    const auto read = [&](uint32_t* reading) {
        return WithJorskSpi(handle, VEK_FLASH_OWNERSHIP_READ, [&](JORSK_SPI& spi) {
            SetHeader(spi, READ, offset);
            const uint32_t settings = spi.SettingsWithoutClock();
            spi.Issue(settings | JorskSpiHeader(4) | JorskSpiData(count) | JORSK_SPI_DESELECT);
            *reading = spi.Read(JORSK_SPI_RECEIVE);
            spi.Deselect(settings);
        });
    };
    const VEK_STATUS status = WithJorskFlash(handle, VEK_FLASH_OWNERSHIP_READ, [&] {
        return _VekReadUntilAlike(&received, VEK_FLASH_READ_FAILED, read);
    });
    if (status == VEK_SUCCESS) *value = Reversed(received, count);
    return status;
}

VEK_STATUS _VekJorskReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    return _VekJorskReadFlash(handle, offset, value, JORSK_WIDTH_32);
}

VEK_STATUS _VekJorskReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value) {
    return ReadNarrow(handle, offset, value, JORSK_WIDTH_16);
}

VEK_STATUS _VekJorskReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    return ReadNarrow(handle, offset, value, JORSK_WIDTH_8);
}

VEK_STATUS _VekJorskReadFlashData(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* buffer,
                                  uint32_t* length, VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekTraceEntry(VEK_TRACE_FLASH);
    const uint32_t flash_size = UsableFlashSize(handle);
    const uint32_t wanted = *length;
    if (buffer == nullptr || !RangeFits(offset, wanted, flash_size)) {
        *length = flash_size;
        return VEK_NOT_ENOUGH_SPACE;
    }
    const uint64_t start = VekGetTimeStamp();
    VekDebugPrint(VEK_TRACE_FLASH, "Using TQ way, Spi Speed: 0x%03x\n", kClock);
    const VEK_STATUS status = WithJorskSpi(handle, VEK_FLASH_OWNERSHIP_READ, [&](JORSK_SPI& spi) {
        SetHeader(spi, READ, offset);
        uint32_t word = spi.SettingsWithoutClock() | JorskSpiHeader(4);
        for (uint32_t done = 0; done < wanted;) {
            const uint32_t count = std::min(TRANSFER_BYTES, wanted - done);
            spi.Issue(word | JorskSpiBulkData(count));
            word = GetBits(word, JORSK_SPI_SETTINGS);
            const uint32_t value = spi.Read(JORSK_SPI_RECEIVE);
            if (!spi.Ok()) {
                VekDebugPrint(VEK_TRACE_FLASH, "ERROR 0x%X: Read flash failed.\n", spi.Status);
                break;
            }
            for (uint32_t i = count; i-- > 0;)
                buffer[done++] = static_cast<uint8_t>(value >> 8 * i);
            Report(progress, done, flash_size);
        }
        spi.Deselect(word);
    });
    VekDebugPrint(VEK_TRACE_FLASH, "%s: ReadFlash TimeElapsed: %d ms.\n", __func__,
                  MillisecondsSince(start));
    return status;
}

VEK_STATUS _VekJorskReadFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t* length,
                                   VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (length == nullptr) return VEK_INVALID_PARAMETER;
    const uint32_t flash_size = UsableFlashSize(handle);
    if (buffer != nullptr && *length >= flash_size) {
        return _VekJorskReadFlashData(handle, 0, buffer, length, progress);
    }
    *length = flash_size;
    return VEK_NOT_ENOUGH_SPACE;
}

// ---- Erasing

VEK_STATUS _VekJorskEraseFlashImage(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry(VEK_TRACE_FLASH);
    const uint64_t start = VekGetTimeStamp();
    const auto erase = [&] {
        const VEK_STATUS erased = JorskHasAtmelFlash(handle) ? _VekJorskEraseFlashAtmel(handle)
                                                             : _VekJorskEraseFlash(handle);
        if (erased != VEK_SUCCESS) return erased;
        return CheckContents(handle, 0, UsableFlashSize(handle), nullptr);
    };
    const VEK_STATUS status = CanEraseAll(handle)
                                  ? WithJorskFlash(handle, VEK_FLASH_OWNERSHIP_WRITE, erase)
                                  : VEK_FLASH_WRITE_FAILED;
    VekDebugPrint(VEK_TRACE_FLASH,
                  "%s: Flash Erase finished with status 0x%08x. TimeElapsed: %d ms.\n", __func__,
                  status, MillisecondsSince(start));
    return status;
}

VEK_STATUS _VekJorskEraseFlash(VEK_ADAPTER_HANDLE handle) {
    if (!CanEraseAll(handle)) return VEK_FLASH_WRITE_FAILED;
    const char* function = __func__;
    return WithJorskSpi(handle, VEK_FLASH_OWNERSHIP_WRITE, [&](JORSK_SPI& spi) {
        spi.Tell(handle->Flash.ChipEraseOpcode);
        if (StaysBusy(spi, VEK_FLASH_WRITE_FAILED)) {
            VekDebugPrint(VEK_TRACE_FLASH, "%s: ERASE FAILED!\n", function);
        }
    });
}

VEK_STATUS _VekJorskEraseFlashAtmel(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry(VEK_TRACE_FLASH);
    if (!CanEraseAll(handle)) return VEK_FLASH_WRITE_FAILED;
    const VEK_FLASH_INFO& flash = handle->Flash;
    const uint32_t blocks = flash.PartSize / (ATMEL_PAGES_PER_BLOCK * PageSize(handle));
    VekDebugPrint(VEK_TRACE_FLASH, "PageSize: %d, Number of blocks: %d\n", PageSize(handle),
                  blocks);
    const char* function = __func__;
    return WithJorskSpi(handle, VEK_FLASH_OWNERSHIP_WRITE, [&](JORSK_SPI& spi) {
        const uint32_t settings = spi.SettingsWithoutClock();
        for (uint32_t block = 0; block < blocks && spi.Ok(); ++block) {
            SetHeader(spi, flash.SmallSectorEraseOpcode, block * SECTOR_BYTES);
            spi.Issue(settings | JorskSpiHeader(4) | JORSK_SPI_DESELECT);
            if (StaysBusy(spi, VEK_FLASH_WRITE_FAILED)) {
                VekDebugPrint(VEK_TRACE_FLASH, "%s: ERASE FAILED (block %d)!\n", function, block);
            }
        }
    });
}

VEK_STATUS _VekJorskEraseFlashRegion(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t size) {
    VekTraceEntry(VEK_TRACE_FLASH);
    const char* function = __func__;
    const uint32_t first = offset / SECTOR_BYTES * SECTOR_BYTES;
    const uint64_t behind = size != 0 ? uint64_t{offset} + size : first;
    const uint64_t end = (behind + SECTOR_BYTES - 1) / SECTOR_BYTES * SECTOR_BYTES;
    VekDebugPrint(VEK_TRACE_FLASH, "%s: Calculated Start: 0x%08x, End 0x%08x\n", function, first,
                  static_cast<uint32_t>(end));
    const VEK_STATUS refusal = CheckRegion(offset, size, UsableFlashSize(handle));
    if (refusal != VEK_SUCCESS) return refusal;
    if (!CanEraseSectors(handle->Flash)) return VEK_FLASH_WRITE_FAILED;

    uint64_t start = 0;
    const auto erase = [&](JORSK_SPI& spi) {
        start = VekGetTimeStamp();
        for (uint32_t sector = first; sector < end && spi.Ok(); sector += SECTOR_BYTES) {
            if (!JorskHasAtmelFlash(handle)) spi.Note(_VekJorskFlashWriteEnable(handle));
            VekDebugPrint(VEK_TRACE_FLASH, "%s: Erasing Sector %d...\n", function, sector);
            SetHeader(spi, handle->Flash.SmallSectorEraseOpcode, sector);
            spi.Issue(spi.Settings() | JorskSpiHeader(4) | JORSK_SPI_DESELECT);
            if (StaysBusy(spi, VEK_TIMEOUT)) {
                VekDebugPrint(VEK_TRACE_FLASH, "%s: Sector Erase FAILED! (sector %d)\n", function,
                              sector);
            }
        }
    };
    const VEK_STATUS status = WithJorskFlash(handle, VEK_FLASH_OWNERSHIP_WRITE, [&] {
        const VEK_STATUS erased = WithJorskSpi(handle, VEK_FLASH_OWNERSHIP_WRITE, erase);
        if (erased != VEK_SUCCESS) return erased;
        return CheckContents(handle, first, static_cast<uint32_t>(end - first), nullptr);
    });
    if (status != VEK_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_FLASH, "%s: Flash Sector Erase DONE. TimeElapsed: %d ms.\n", function,
                  MillisecondsSince(start));
    return VEK_SUCCESS;
}

// ---- Programming

VEK_STATUS _VekJorskWriteFlash(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value,
                               VEK_JORSK_FLASH_WIDTH width) {
    if (width > JORSK_WIDTH_32) return VEK_INVALID_PARAMETER;
    if (!CanProgram(handle->Flash)) return VEK_FLASH_WRITE_FAILED;
    const uint32_t count = 1u << width;
    // The part would take such an offset for one at its start.
    const VEK_STATUS refusal = CheckRegion(offset, count, UsableFlashSize(handle));
    if (refusal != VEK_SUCCESS) return refusal;
    if (offset % PageSize(handle) + count > PageSize(handle)) {
        // One command would wrap to the start of the page.
        VEK_STATUS status = VEK_SUCCESS;
        for (uint32_t i = 0; i < count && status == VEK_SUCCESS; ++i) {
            status = _VekJorskWriteFlash(handle, offset + i, value >> 8 * i, JORSK_WIDTH_8);
        }
        return status;
    }
    const char* function = __func__;
    const auto program = [&](JORSK_SPI& spi) {
        SetHeader(spi, handle->Flash.ProgramOpcode, offset);
        spi.Write(JORSK_SPI_TRANSMIT, Reversed(value, count));
        spi.Issue(spi.Settings() | JorskSpiHeader(4) | JorskSpiData(count) | JORSK_SPI_DESELECT);
        AwaitProgramming(spi, VEK_TIMEOUT, function);
        if (spi.Ok()) VekDebugPrint(VEK_TRACE_FLASH, "%s: Flash Write DONE.\n", function);
    };
    return WithJorskFlash(handle, VEK_FLASH_OWNERSHIP_WRITE, [&] {
        const VEK_STATUS status = WithJorskSpi(handle, VEK_FLASH_OWNERSHIP_WRITE, program);
        if (status != VEK_SUCCESS) return status;
        uint32_t held = 0;
        const VEK_STATUS read = _VekJorskReadFlash(handle, offset, &held, width);
        if (read != VEK_SUCCESS) return read;
        return Reversed(held, count) == Reversed(value, count) ? VEK_SUCCESS
                                                               : VEK_FLASH_WRITE_FAILED;
    });
}

VEK_STATUS _VekJorskWriteFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    return _VekJorskWriteFlash(handle, offset, value, JORSK_WIDTH_32);
}

VEK_STATUS _VekJorskWriteFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value) {
    return _VekJorskWriteFlash(handle, offset, value, JORSK_WIDTH_16);
}

VEK_STATUS _VekJorskWriteFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    return _VekJorskWriteFlash(handle, offset, value, JORSK_WIDTH_8);
}

VEK_STATUS _VekJorskWriteWholeFlash(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t size,
                                    uint32_t offset, VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekTraceEntry(VEK_TRACE_FLASH);
    uint32_t flash_size = 0;
    VEK_STATUS status = VekGetFlashSize(handle, &flash_size);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH, "Flash size cannot be defined\n");
    }
    VekDebugPrint(VEK_TRACE_FLASH, "FlashSize: %d KB, PageSize: %d\n", flash_size / 1024,
                  FLASH_PAGE_SIZE);
    status = CheckRange(handle, data, size, offset, flash_size);
    if (status != VEK_SUCCESS) return status;

    VekDebugPrint(VEK_TRACE_FLASH, "%s: Programming FLASH using TQ way\n", __func__);
    const PROGRAMMING job = {data, size, offset, progress, __func__};
    return WithJorskSpi(handle, VEK_FLASH_OWNERSHIP_WRITE,
                        [&](JORSK_SPI& spi) { ProgramPages(spi, job); });
}

VEK_STATUS _VekJorskWriteFlashAtmel(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t size,
                                    uint32_t offset, VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekTraceEntry(VEK_TRACE_FLASH);
    uint32_t flash_size = 0;
    VEK_STATUS status = GetFlashSize(handle, &flash_size);
    if (status != VEK_SUCCESS) return status;
    const uint32_t page_size = PageSize(handle);
    VekDebugPrint(VEK_TRACE_FLASH, "Using FlashSize: %d KB, PageSize: %d\n", flash_size / 1024,
                  page_size);
    status = CheckRange(handle, data, size, offset, flash_size);
    if (status != VEK_SUCCESS) return status;

    const uint32_t pages = (size + page_size - 1) / page_size;
    VekDebugPrint(VEK_TRACE_FLASH,
                  "Programming FLASH using page-by-page programming (Offset=%d, ImageSize=%d, "
                  "Pages: %d, ImageSize/PageSize: %d. Speed: 0x%02x)\n",
                  offset, size, pages, size / page_size, kClock);
    const PROGRAMMING job = {data, size, offset, progress, __func__};
    return WithJorskSpi(handle, VEK_FLASH_OWNERSHIP_WRITE, [&](JORSK_SPI& spi) {
        for (uint32_t page = 0; page < pages && spi.Ok(); ++page) ProgramAtmelPage(spi, job, page);
    });
}

// ---- Regions and images

VEK_STATUS _VekJorskWriteFlashRegionEx(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                       uint32_t size, uint32_t offset, uint32_t options,
                                       VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekTraceEntry(VEK_TRACE_FLASH);
    const uint64_t start = VekGetTimeStamp();
    uint32_t flash_size = 0;
    VEK_STATUS status = GetFlashSize(handle, &flash_size);
    if (status != VEK_SUCCESS) return status;

    status = (options & VEK_FLASH_SKIP_ERASE) != 0
                 ? Program(handle, data, size, offset, progress)
                 : ReplaceRegion(handle, data, size, offset, flash_size, progress);
    VekDebugPrint(VEK_TRACE_FLASH, "%s: Flash Programming DONE. TimeElapsed: %d ms.\n", __func__,
                  MillisecondsSince(start));
    return status;
}

VEK_STATUS _VekJorskWriteFlashRegion(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t size,
                                     uint32_t offset, VEK_FLASH_PROGRESS_CALLBACK progress) {
    return _VekJorskWriteFlashRegionEx(handle, data, size, offset, 0, progress);
}

VEK_STATUS _VekJorskWriteFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t size,
                                      uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekTraceEntry(VEK_TRACE_FLASH);
    uint32_t flash_size = 0;
    VEK_STATUS status = GetFlashSize(handle, &flash_size);
    if (status == VEK_SUCCESS) status = CheckRange(handle, image, size, 0, flash_size);
    if (status != VEK_SUCCESS) return status;
    // The checksums at the end are written sector by sector.
    if (!CanEraseSectors(handle->Flash) || !CanEraseAll(handle)) return VEK_FLASH_WRITE_FAILED;

    // Another endpoint may write an image of another layout, which moves the addresses.
    status = WithJorskFlash(handle, VEK_FLASH_OWNERSHIP_WRITE, [&] {
        if ((options & VEK_FLASH_OVERWRITE_MAC) == 0) {
            const VEK_STATUS preserved = _VekJorskPreserveMacAddresses(handle, image, size);
            if (JorskFailed(preserved, "Preserve MAC addresses failed!")) return preserved;
        }
        const VEK_STATUS erased = VekEraseFlashImage(handle);
        if (erased != VEK_SUCCESS) return erased;
        return VekWriteFlashRegionEx(handle, image, size, 0, options & VEK_FLASH_SKIP_ERASE,
                                     progress);
    });
    if (status != VEK_SUCCESS) return status;
    return _VekJorskUpdateEepromChecksum(handle);
}

VEK_STATUS _VekJorskWriteFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t size,
                                    VEK_FLASH_PROGRESS_CALLBACK progress) {
    return _VekJorskWriteFlashImageEx(handle, image, size, 0, progress);
}
