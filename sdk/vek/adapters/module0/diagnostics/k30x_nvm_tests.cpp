#include "module0/diagnostics/k30x_nvm_tests.h"

#include <span>

#include "entry/test_frame.h"
#include "module0/diagnostics/k30x_diagnostics.h"
#include "module0/flash/k30x_spi_cycles.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/dovra_api.h"
#include "module0/k30x_register_access.h"
#include "tulm/k30x_status.h"
#include "vek/device.h"
#include "vek/pci.h"
#include "vek/pci_ids.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t EEC = 0x0010;
constexpr uint32_t EEC_PRESENT = 1 << 8;
constexpr uint32_t K461_EEC = 0x1'2010;
constexpr BIT_FIELD K461_EEC_BANK = Bits(25, 25);
constexpr uint32_t K461_EEC_UPDATING = 1 << 22;
constexpr uint32_t K461_EEC_FLASH_FOUND = 1 << 6;
constexpr uint32_t K461_BANK_BYTES = 4096;
constexpr uint32_t RAL0 = 0x5400;

constexpr uint32_t ADDRESS_WORD = 0x00;
constexpr uint32_t OLD_SIGNATURE_WORD = 0x0A;
constexpr uint32_t OPCODE_WORD = 0x11;
constexpr BIT_FIELD SECTOR_ERASE_OPCODE = Bits(15, 8);
constexpr uint32_t SIGNATURE_WORD = 0x12;
constexpr BIT_FIELD SIGNATURE = Bits(15, 14);  // of all three such words
constexpr uint16_t K363_SIGNATURE = 0x7E00;
constexpr uint16_t K364_LOADS_OPCODES = 1 << 7;
constexpr BIT_FIELD SECTOR_SIZE_CODE = Bits(3, 2);  // 0: 256 bytes, 1: 4096
constexpr uint32_t CHIPSET_SIGNATURE_WORD = 0x13;
constexpr uint32_t BOOT_CONFIGURATION_WORD = 0x30;

// The chipset: its LPC bridge points to the block with the flash controller's registers.
constexpr uint32_t ROOT_COMPLEX_DWORD = 60;
constexpr uint32_t ROOT_COMPLEX_ENABLED = 1;
constexpr uint32_t ROOT_COMPLEX_BYTES = 0x4000;
constexpr uint32_t QXV8_VSCC = 0x30E0;  // from its second byte on
constexpr uint32_t LOWER_VSCC = 0x38C4;
constexpr uint32_t UPPER_VSCC = 0x38C8;
constexpr BIT_FIELD VSCC_ERASE_OPCODE = Bits(15, 8);
constexpr uint32_t VSCC_WRITE_STATUS_REQUIRED = 1 << 3;
constexpr uint32_t FLASH_STATUS = 4;
constexpr uint16_t FLASH_DESCRIPTOR_VALID = 1 << 14;
constexpr BIT_FIELD FLASH_MAKER = Bits(15, 8);
constexpr uint32_t kMakersWithWriteStatus[] = {0xBF, 0xC2};
constexpr int32_t kUnreadable = -1;

constexpr struct {
    uint16_t First, Last;
} kLpcBridges[] = {
    {VEK_DEVICE_C000, VEK_DEVICE_C004},
    {VEK_DEVICE_C040, VEK_DEVICE_C044},
    {VEK_DEVICE_C080, VEK_DEVICE_C083},
    {VEK_DEVICE_C0C0, VEK_DEVICE_C0DF},
};

constexpr uint16_t kTestWord = 0xDEAD;
constexpr uint32_t kWriteMs = 100;
constexpr uint32_t kCommitPolls = 500, kCommitPauseUs = 500'000;
constexpr uint32_t kResetMs = 500;

// Traces why a check has failed; always false.
__attribute__((format(gnu_printf, 1, 2))) bool Fail(const char* format, ...) {
    if (!VekIsTraceEnabled(TULM_TRACE_TEST_ERROR)) return false;
    char text[200];
    va_list arguments;
    va_start(arguments, format);
    FormatTextList(text, sizeof text, format, arguments);
    va_end(arguments);
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "%s", text);
    return false;
}

// A word or register that cannot be read is 0, which none of the checks of contents accepts.
uint16_t WordOrZero(VEK_ADAPTER_HANDLE handle, uint32_t word) {
    uint16_t value = 0;
    return VekReadEeprom16(handle, word, &value) == VEK_SUCCESS ? value : 0;
}

uint32_t RegisterOrZero(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    uint32_t value = 0;
    return VekReadMacRegister32(handle, offset, &value) == VEK_SUCCESS ? value : 0;
}

// ---- Contents

bool HasSignature(VEK_ADAPTER_HANDLE handle, uint32_t word, uint32_t signature) {
    return GetBits(WordOrZero(handle, word), SIGNATURE) == signature ||
           Fail(
               "EEPROM configuration check failed (word 0x%02X had invalid siguature bits 15:14)\n",
               word);
}

bool FitsFlashPart(VEK_ADAPTER_HANDLE handle, uint16_t configuration) {
    VEK_FLASH_INFO flash{};
    (void)VekGetFlashInformation(handle, &flash);
    const uint32_t opcode = GetBits(WordOrZero(handle, OPCODE_WORD), SECTOR_ERASE_OPCODE);
    if (opcode != flash.SmallSectorEraseOpcode) {
        return Fail(
            "EEPROM configuration check failed (word 0x11 has incorrect sector erase opcode. "
            "Part requires 0x%02x, 11h has 0x%02x)\n",
            flash.SmallSectorEraseOpcode, opcode);
    }
    const uint32_t size = flash.SmallSectorSize, code = GetBits(configuration, SECTOR_SIZE_CODE);
    if ((size == 256 && code != 0) || (size == 4096 && code != 1)) {
        return Fail(
            "EEPROM configuration check failed (Sector size not match. Sector size: %d, word "
            "12h: 0x%04x)\n",
            size, configuration);
    }
    return true;
}

bool IsFlashEepromConfigured(VEK_ADAPTER_HANDLE handle) {
    const uint16_t configuration = WordOrZero(handle, SIGNATURE_WORD);
    if ((configuration & K363_SIGNATURE) != K363_SIGNATURE) {
        return Fail("EEPROM configuration check failed (word 0x12 had invalid siguature of 7E)\n");
    }
    const VEK_EEPROM_INFO* eeprom = VekGetEepromInfoStructure(handle);
    if (eeprom == nullptr || eeprom->Kind != VEK_EEPROM_KIND_SHADOW_RAM) return true;
    if (VekGetMacType(handle) != K30X_K363 && (configuration & K364_LOADS_OPCODES) == 0) {
        return Fail(
            "EEPROM configuration check failed (word 0x12 must be set to load FLOP from NVM "
            "(bit 7) for flash based EEPROMs.)\n");
    }
    return FitsFlashPart(handle, configuration);
}

VEK_STATUS ConfiguredIf(bool configured) {
    return configured ? VEK_SUCCESS : _TulmMakeStatus(TULM_EEPROM_UNCONFIGURED);
}

VEK_STATUS _TulmK30xCheckFlashEepromConfiguration(const TULM_ADAPTER_NODE* adapter) {
    return ConfiguredIf(IsFlashEepromConfigured(adapter->VekHandle));
}

VEK_STATUS CheckSignature(const TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const VEK_MAC_TYPE index = K30xIndexOf(adapter);
    if (index == K30X_K302) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                      "EEPROM configuration check skipped on K302 adapters\n");
        return VEK_SUCCESS;
    }
    if (K30xIsOneOf(index, K30X_K363, K30X_K364))
        return _TulmK30xCheckFlashEepromConfiguration(adapter);
    if (K30xIsChipset(index))
        return ConfiguredIf(HasSignature(handle, CHIPSET_SIGNATURE_WORD, 0b10));
    const bool old = index >= K30X_K303 && index < K30X_K361;
    return ConfiguredIf(HasSignature(handle, old ? OLD_SIGNATURE_WORD : SIGNATURE_WORD, 0b01));
}

VEK_STATUS CheckContents(const TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Validating EEPROM size word and signature where applicable\n");
    VEK_STATUS status = VekVerifyEepromSizeWord(handle);
    if (status != VEK_SUCCESS && status != VEK_NOT_IMPLEMENTED) {
        return ConfiguredIf(Fail("EEPROM configuration check failed (size word failed)\n"));
    }
    status = CheckSignature(adapter);
    const VEK_MAC_TYPE index = K30xIndexOf(adapter);
    if (status != VEK_SUCCESS || index < K30X_K301 || K30xIsChipset(index)) return status;
    if ((RegisterOrZero(handle, EEC) & EEC_PRESENT) != 0) return VEK_SUCCESS;
    Fail("Hardware does not believe EEPROM is present/valid in EEC bit 8. Failing test\n");
    return _TulmMakeStatus(TULM_EEPROM_TEST_FAILED);
}

// ---- The chipset LAN

// True when all three steps work and the word reads back.
bool StoreBootWord(VEK_ADAPTER_HANDLE handle, uint16_t value, uint16_t* read) {
    const VEK_STATUS written = VekWriteEeprom16(handle, BOOT_CONFIGURATION_WORD, value);
    const VEK_STATUS committed = VekUpdateEepromChecksum(handle);
    VekDelayMilliseconds(kWriteMs);
    *read = 0;
    return VekReadEeprom16(handle, BOOT_CONFIGURATION_WORD, read) == VEK_SUCCESS &&
           *read == value && written == VEK_SUCCESS && committed == VEK_SUCCESS;
}

VEK_STATUS _TulmK30xTestEepromWrite(const TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const VEK_STATUS failed = _TulmMakeStatus(TULM_EEPROM_TEST_FAILED);
    VekDebugPrint(TULM_TRACE_TEST_ENTRY, "Entering %s to test EEPROM writes for QXV\n", __func__);
    uint16_t saved = 0, read = 0;
    if (VekReadEeprom16(handle, BOOT_CONFIGURATION_WORD, &saved) != VEK_SUCCESS) return failed;
    const bool changed = StoreBootWord(handle, kTestWord, &read);
    if (!changed) Fail("Eeprom write test failed. Wrote 0x%04x and read 0x%04x\n", kTestWord, read);
    if (StoreBootWord(handle, saved, &read)) return changed ? VEK_SUCCESS : failed;
    (void)StoreBootWord(handle, saved, &read);  // one lost request must not cost the old word
    Fail(
        "Eeprom write test failed. Wrote 0x%04x and read 0x%04x. Eeprom PXE word 0x%04x may be "
        "corrupted.\n",
        saved, read, BOOT_CONFIGURATION_WORD);
    return failed;
}

bool IsLpcBridge(const VEK_DEVICE& device) {
    for (const auto& [first, last] : kLpcBridges) {
        if (device.DeviceId >= first && device.DeviceId <= last)
            return device.VendorId == VEK_VENDOR_ID;
    }
    return false;
}

int32_t ReadVsccInBlock(dovra_mac_type type, const uint8_t* block) {
    if (type == dovra_qxv8lan) {
        const uint32_t value = VekReadMappedRegister32(block + QXV8_VSCC) >> 8;
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\nQXV8 Raw VSCC Register Value: %8.8X\n", value);
        return value;
    }
    if (type == dovra_qxv9lan || type == dovra_qxv10lan) {
        const uint32_t lower = VekReadMappedRegister32(block + LOWER_VSCC);
        const uint32_t upper = VekReadMappedRegister32(block + UPPER_VSCC);
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\nRaw Lower VSCC Register Value: %8.8X\n", lower);
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\nRaw Upper VSCC Register Value: %8.8X\n", upper);
        return lower;
    }
    if (type != dovra_zwblan) Fail("\nInvalid MAC Device Id\n");
    return kUnreadable;
}

int32_t ReadVsccBehindBridge(dovra_mac_type type, const VEK_DEVICE_LOCATION& location,
                             const VEK_DEVICE& bridge) {
    uint32_t base = 0;
    (void)VekReadPciConfig32(location, ROOT_COMPLEX_DWORD, &base);
    base &= ~ROOT_COMPLEX_ENABLED;
    if (base == 0) {
        Fail("QXV8 SPIBAR not found - cannot read VSCC register\n");
        return kUnreadable;
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Found QXV8 - Mapping SPI BAR 0x%08X at DW offset 60 of Device 0x%04X: 0x%04X\n",
                  base, bridge.VendorId, bridge.DeviceId);
    VekDelayMilliseconds(1);
    void* block = nullptr;
    if (VekMapPhysicalAddress(&block, base, &ROOT_COMPLEX_BYTES) != VEK_SUCCESS) return kUnreadable;
    const int32_t value = ReadVsccInBlock(type, static_cast<const uint8_t*>(block));
    (void)VekUnmapPhysicalAddress(block, base, ROOT_COMPLEX_BYTES);
    return value;
}

int32_t FindVscc(dovra_mac_type type, VEK_DEVICE_LOCATION* locations, uint32_t count) {
    if (VekGetDeviceLocationList(locations, &count) != VEK_SUCCESS || count == 0) {
        Fail("No Supporting Adapter Found\n");
        return kUnreadable;
    }
    for (const VEK_DEVICE_LOCATION& location : std::span(locations, count)) {
        VEK_DEVICE device{};
        (void)VekGetDeviceInformation(&location, &device);
        if (IsLpcBridge(device)) return ReadVsccBehindBridge(type, location, device);
    }
    Fail("No QXV8 or QXV9 found in the system!\n");
    return kUnreadable;
}

bool VsccFitsPart(VEK_ADAPTER_HANDLE handle, uint16_t flash_status, uint32_t vscc) {
    VEK_FLASH_INFO flash{};
    uint16_t id = 0;
    const char* name = nullptr;
    (void)VekGetFlashInformation(handle, &flash);
    (void)_VekK30xReadFlashIdViaCycle(handle, &id);
    const bool known = _VekGetFlashPartName(id, &name) == VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Flash Id: %4.4X - %s\n", id,
                  known ? name : "Flash Unknown");
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Small Erase Opcode: %2.2X\n",
                  flash.SmallSectorEraseOpcode);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Large Erase Opcode: %2.2X\n", flash.BlockEraseOpcode);
    if ((flash_status & FLASH_DESCRIPTOR_VALID) == 0)
        return Fail("QXV Flash status register error.\n");
    for (const uint32_t maker : kMakersWithWriteStatus) {
        if (GetBits(id, FLASH_MAKER) == maker && (vscc & VSCC_WRITE_STATUS_REQUIRED) == 0) {
            return Fail("SST Valid write status bit is not set.\n");
        }
    }
    if (!known) {
        VekDebugPrint(
            VEK_TRACE_DIAGNOSTICS,
            "Flash ID is unrecognized. Actual Flash Id = 0x%04x. SDK FlashInfo.FlashId = 0x%04x.\n",
            id, flash.FlashId);
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                      "Unable to validate opcodes - returning success by default.\n");
        return true;
    }
    const uint32_t opcode = GetBits(vscc, VSCC_ERASE_OPCODE);
    return opcode == flash.SmallSectorEraseOpcode || opcode == flash.BlockEraseOpcode ||
           Fail("Flash ID is recognized but erase opcodes are not correct.\n");
}

// ---- The K461's shadow RAM

void ResetDevice(VEK_ADAPTER_HANDLE handle) {
    _VekK30xSetBits(handle, K30X_CTRL, K30X_CTRL_RESET);
    VekDelayMilliseconds(kResetMs);
}

bool ReachesFlashAndDevice(VEK_ADAPTER_HANDLE handle, uint16_t value, uint32_t old_bank) {
    if (VekWriteEeprom16(handle, ADDRESS_WORD, value) != VEK_SUCCESS)
        return Fail("Shadow RAM can't be written\n");
    uint16_t read = 0;
    if (VekReadEeprom16(handle, ADDRESS_WORD, &read) != VEK_SUCCESS || read != value) {
        return Fail("Shadow RAM can't be read again\n");
    }
    if (VekUpdateEepromChecksum(handle) != VEK_SUCCESS)
        return Fail("Committing Shadow RAM to Flash failed\n");
    uint32_t control = 0;
    const bool done = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kCommitPolls, kCommitPauseUs, [&] {
        return VekReadMacRegister32(handle, K461_EEC, &control) == VEK_SUCCESS &&
               (control & K461_EEC_UPDATING) == 0;
    });
    if (!done) return Fail("Shadow RAM commit timeout\n");
    const uint32_t bank = GetBits(control, K461_EEC_BANK);
    if (bank == old_bank)
        return Fail("Active sector didn't change after Shadow RAM commit and is: %d\n", bank);
    if (VekReadFlash16(handle, bank * K461_BANK_BYTES, &read) != VEK_SUCCESS)
        return Fail("Flash read failed\n");
    if (read != value) {
        return Fail(
            "Value written to Shadow RAM : %04X and the one read from FLASH: %04X doesn't match\n",
            value, read);
    }
    ResetDevice(handle);
    uint32_t address = 0;
    return (VekReadMacRegister32(handle, RAL0, &address) == VEK_SUCCESS &&
            static_cast<uint16_t>(address) == value) ||
           Fail("RAL0 register content doesn't match value set in Shadow RAM\n");
}

// No commit after a failed write: it could only carry the test's word into the flash.
bool RestoreAddressWord(VEK_ADAPTER_HANDLE handle, uint16_t value) {
    if (VekWriteEeprom16(handle, ADDRESS_WORD, value) != VEK_SUCCESS) {
        return Fail("MAC address recovery failed on Shadow RAM write\n");
    }
    return VekUpdateEepromChecksum(handle) == VEK_SUCCESS ||
           Fail("MAC address recovery failed on comitting Shadow RAM to Flash\n");
}

bool ShadowRamWorks(VEK_ADAPTER_HANDLE handle) {
    const uint32_t control = RegisterOrZero(handle, K461_EEC);
    if ((control & K461_EEC_FLASH_FOUND) == 0) {
        return Fail("Shadow RAM can't be committed because FLASH device is not detected\n");
    }
    // A commit would store a fresh checksum over damaged contents, and so hide the damage.
    if (dovra_validate_nvm_checksum(_VekK30xHw(handle)) != DOVRA_SUCCESS) {
        return Fail("EEPROM Checksum check failed\n");
    }
    uint16_t saved = 0;
    if (VekReadEeprom16(handle, ADDRESS_WORD, &saved) != VEK_SUCCESS)
        return Fail("Shadow RAM can't be read\n");
    const bool passed = ReachesFlashAndDevice(handle, ~saved, GetBits(control, K461_EEC_BANK));
    const bool restored = RestoreAddressWord(handle, saved);
    // One lost request must not cost the adapter its address.
    if (!restored) (void)RestoreAddressWord(handle, saved);
    ResetDevice(handle);
    (void)VekResetAdapter(handle);  // which sets the rings up again
    return passed && restored;
}

}  // namespace

VEK_STATUS _TulmK30xTestEeprom(TULM_ADAPTER_NODE* adapter) {
    uint32_t words = 0;
    (void)VekGetEepromSize(adapter->VekHandle, &words);
    // No write test then: it would put a fresh checksum over the damaged contents.
    if (dovra_validate_nvm_checksum(_VekK30xHw(adapter->VekHandle)) != DOVRA_SUCCESS) {
        Fail("EEPROM Checksum check failed\n");
        return _TulmMakeStatus(TULM_EEPROM_TEST_FAILED);
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "EEPROM Checksum check passed\n");
    const VEK_STATUS status = CheckContents(adapter);
    if (!K30xIsChipset(K30xIndexOf(adapter))) return status;
    const VEK_STATUS written = _TulmK30xTestEepromWrite(adapter);
    if (written != VEK_SUCCESS) (void)_TulmK30xValidateQxvFlashConfiguration(adapter);
    return VekFirstFailure(status, written);
}

int32_t _TulmK30xReadQxvVscc(TULM_ADAPTER_NODE* adapter) {
    const uint32_t count = VekGetDeviceCount();
    if (count == 0) return kUnreadable;
    auto* locations = VekAllocate<VEK_DEVICE_LOCATION>(count);
    if (locations == nullptr) {
        Fail("ERROR: Memory allocation failed\n");
        return kUnreadable;
    }
    const int32_t value = FindVscc(_VekK30xHw(adapter->VekHandle)->mac.type, locations, count);
    VekFreeMemory(locations);
    return value;
}

VEK_STATUS _TulmK30xValidateQxvFlashConfiguration(TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    void* registers = _VekK30xHw(handle)->flash_address;
    const uint16_t flash_status =
        registers != nullptr ? dovra_read_flash_reg16(handle, registers, FLASH_STATUS) : 0;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Flash Status Register Value: %4.4X\n", flash_status);
    const int32_t vscc = _TulmK30xReadQxvVscc(adapter);
    if (vscc == kUnreadable) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                      "VSCC register could not be read. Not doing QXV VSCC validation.\n");
        return VEK_SUCCESS;
    }
    const bool good =
        vscc != 0
            ? VsccFitsPart(handle, flash_status, vscc)
            : Fail("VSCC register is 0 and not programmed - failing due to misconfigured BIOS.\n");
    return good ? VEK_SUCCESS : _TulmMakeStatus(TULM_QXV_FLASH_CONFIGURATION_ERROR);
}

VEK_STATUS _TulmK461TestShadowRam(TULM_ADAPTER_NODE* adapter) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entering %s to test Shadow RAM related operations\n",
                  __func__);
    return ShadowRamWorks(adapter->VekHandle) ? VEK_SUCCESS
                                              : _TulmMakeStatus(TULM_SHADOW_RAM_TEST_FAILED);
}
