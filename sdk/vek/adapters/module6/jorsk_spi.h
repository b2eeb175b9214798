// The switch's SPI controller, the semaphore that guards it, and the flash part behind it. All of
// it needs the switch's own registers: without them the result is VEK_NOT_ENABLED.
#pragma once
#include <cstdint>

#include "adapter.h"
#include "module6/hardware/jorsk_registers.h"
#include "storage/flash_transfer.h"

// Both data registers hold the bytes of a transfer in their low bytes, the first one highest.
constexpr uint32_t JORSK_SPI_TRANSMIT = JORSK_BAR4 | 0xC26;
constexpr uint32_t JORSK_SPI_RECEIVE = JORSK_BAR4 | 0xC27;

// A header of one byte lies in bits 7:0, a longer one at the top.
constexpr uint32_t JORSK_SPI_HEADER = JORSK_BAR4 | 0xC28;
constexpr BIT_FIELD JORSK_SPI_HEADER_OPCODE = Bits(31, 24);
constexpr BIT_FIELD JORSK_SPI_HEADER_ADDRESS = Bits(23, 0);

// In all three lengths 0 means four bytes. The part stays selected until a command deselects it.
constexpr uint32_t JORSK_SPI_CONTROL = JORSK_BAR4 | 0xC29;
constexpr BIT_FIELD JORSK_SPI_BUSY = Bits(21, 21);
constexpr BIT_FIELD JORSK_SPI_LAST_DATA_BYTES = Bits(20, 19);  // of a bulk transfer
constexpr BIT_FIELD JORSK_SPI_DATA_BYTES = Bits(18, 17);
constexpr BIT_FIELD JORSK_SPI_HEADER_BYTES = Bits(16, 15);
constexpr BIT_FIELD JORSK_SPI_COMMAND = Bits(14, 11);
constexpr uint32_t JORSK_SPI_DESELECT = 0x4000;
constexpr uint32_t JORSK_SPI_SHIFT_DATA = 0x2000;
constexpr uint32_t JORSK_SPI_SHIFT_HEADER = 0x800;
constexpr uint32_t JORSK_SPI_ENABLE = 0x400;
constexpr BIT_FIELD JORSK_SPI_SETTINGS = Bits(10, 0);  // enable and clock

constexpr uint32_t JorskSpiHeader(uint32_t bytes) {
    return PutBits(JORSK_SPI_SHIFT_HEADER, JORSK_SPI_HEADER_BYTES, bytes);
}
constexpr uint32_t JorskSpiData(uint32_t bytes) {
    return PutBits(JORSK_SPI_SHIFT_DATA, JORSK_SPI_DATA_BYTES, bytes);
}
constexpr uint32_t JorskSpiBulkData(uint32_t bytes) {
    return PutBits(JORSK_SPI_SHIFT_DATA, JORSK_SPI_LAST_DATA_BYTES, bytes);
}

constexpr uint32_t JORSK_FLASH_BYTES = 0x10'0000;  // in use, however large the part is
// An Atmel part has pages of this size until it has been told otherwise and lost power.
constexpr uint32_t JORSK_ATMEL_LONG_PAGE = 528;

inline bool JorskHasAtmelFlash(VEK_ADAPTER_HANDLE handle) {
    return handle->Flash.FlashId >> 8 == 0x1F;
}

// Reading and writing take the same semaphore; that costs 100 ms.
VEK_STATUS _VekJorskAcquireFlashOwnership(VEK_ADAPTER_HANDLE handle, uint8_t write);
VEK_STATUS _VekJorskReleaseFlashOwnership(VEK_ADAPTER_HANDLE handle);

VEK_STATUS _VekJorskEnableSpi(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekJorskDisableSpi(VEK_ADAPTER_HANDLE handle);

// ---- For a caller that owns the flash and has enabled the controller

// Runs one command of the controller; VEK_TIMEOUT when that stays busy.
VEK_STATUS _VekJorskSetSpiControlRegister(VEK_ADAPTER_HANDLE handle, uint32_t word);
VEK_STATUS _VekJorskFlashWriteEnable(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekJorskFlashWriteDisable(VEK_ADAPTER_HANDLE handle);
// 1 clears the block protection, anything else protects the whole part.
VEK_STATUS _VekJorskWriteStatusRegister(VEK_ADAPTER_HANDLE handle, uint8_t unprotect);
// Waits up to 1,000 s for the part. It also counts as busy when the controller fails, which
// *controller tells.
bool _VekJorskIsFlashBusy(VEK_ADAPTER_HANDLE handle, VEK_STATUS* controller);

// ---- Identity

// Fills the adapter's flash record, once. An unknown part gets the generic ID and no opcodes.
VEK_STATUS _VekJorskGetFlashInformation(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekJorskGetFlashId(VEK_ADAPTER_HANDLE handle, uint16_t* id);
// These two identify nothing.
VEK_STATUS _VekJorskGetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);
VEK_STATUS _VekJorskGetFlashInfoRecord(VEK_ADAPTER_HANDLE handle, VEK_FLASH_INFO* information);

// ---- Sequences of commands

// The first failure sticks, and Write and Issue do nothing after it: the part would take the rest
// of a broken command for a new one.
struct JORSK_SPI {
    bool Ok() const { return Status == VEK_SUCCESS; }
    void Note(VEK_STATUS status) { Status = VekFirstFailure(Status, status); }

    uint32_t Read(uint32_t reg);  // 0 after a failure
    void Write(uint32_t reg, uint32_t value);
    void Issue(uint32_t word);
    void Deselect(uint32_t word);  // also after a failure

    // What a command starts from: the control word's enable bit, with its clock or with clock 0.
    uint32_t Settings() { return GetBits(Read(JORSK_SPI_CONTROL), JORSK_SPI_SETTINGS); }
    uint32_t SettingsWithoutClock() { return Read(JORSK_SPI_CONTROL) & JORSK_SPI_ENABLE; }

    // A whole command that is an opcode, with so many bytes of answer.
    uint32_t Ask(uint8_t opcode, uint32_t bytes, uint32_t (JORSK_SPI::*settings)());
    void Tell(uint8_t opcode);

    // A protected part ignores every erase and program, and reports nothing.
    void CheckProtection();

    VEK_ADAPTER_HANDLE Handle;
    VEK_STATUS Status = VEK_SUCCESS;
};

// Runs `work` under ownership. Any that the caller holds serves, and stays as it is.
template <typename Work>
VEK_STATUS WithJorskFlash(VEK_ADAPTER_HANDLE handle, uint8_t mode, Work work,
                          const char* function = __builtin_FUNCTION()) {
    if (OwnsFlash(handle)) return work();
    VEK_STATUS status = VekAcquireFlashOwnership(handle, mode);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH,
                               "%s: Error: Failed to obtain flash ownership.\n", function);
    }
    status = work();
    (void)VekReleaseFlashOwnership(handle);
    return status;
}

// Runs `work(spi)` under ownership with the controller enabled, and for VEK_FLASH_OWNERSHIP_WRITE
// between a write enable and a write disable. A part that is protected then is left alone.
template <typename Work>
VEK_STATUS WithJorskSpi(VEK_ADAPTER_HANDLE handle, uint8_t mode, Work work,
                        const char* function = __builtin_FUNCTION()) {
    const auto run = [&] {
        const bool writes = mode == VEK_FLASH_OWNERSHIP_WRITE;
        JORSK_SPI spi = {handle};
        spi.Note(_VekJorskEnableSpi(handle));
        if (writes) spi.CheckProtection();
        if (writes) spi.Note(_VekJorskFlashWriteEnable(handle));
        if (spi.Ok()) work(spi);
        if (writes) spi.Note(_VekJorskFlashWriteDisable(handle));
        spi.Note(_VekJorskDisableSpi(handle));
        return spi.Status;
    };
    return WithJorskFlash(handle, mode, run, function);
}
