#include "phy/cortina.h"

#include <algorithm>

#include "adapter.h"
#include "phy/external_phy.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t MDIO_DEVICE = 0;
constexpr uint32_t MDIO_ADDRESSES = 32;
constexpr uint32_t I2C_ADDRESSES = 256;  // the odd ones are the even ones with the reading bit
constexpr uint8_t USUAL_I2C_ADDRESS = 0xBE;

constexpr uint32_t IDENTIFICATION = 0x0000;
constexpr uint16_t IDENTIFICATION_CORTINA = 0x03E5;
constexpr uint32_t RELOAD = 0x000D;
constexpr uint16_t RELOAD_NOW = 0xDEAD;
constexpr uint32_t IMAGE_UPDATE = 0x0011;  // 1 while an image is written
constexpr uint32_t IMAGE_END = 0x0014;
constexpr uint16_t IMAGE_END_MARK = 0xD232;
constexpr uint32_t FIRMWARE_VERSION = 0x0022;

constexpr uint32_t EEPROM_COMMAND = 0x5005;
constexpr uint16_t EEPROM_COMMAND_READ = 1;
constexpr uint16_t EEPROM_COMMAND_WRITE = 2;
constexpr uint32_t EEPROM_STATUS = 0x5006;
constexpr uint16_t EEPROM_STATUS_DONE = 1u << 0;
constexpr uint32_t EEPROM_ADDRESS = 0x5007;
constexpr uint32_t EEPROM_READ_DATA = 0x5008;
constexpr uint32_t EEPROM_WRITE_DATA = 0x5009;

constexpr uint32_t EEPROM_BYTES = 0xFFFF;

constexpr uint32_t kCommandPolls = 501;
constexpr uint32_t kCommandPollUs = 1'000;
constexpr uint32_t kBytesPerReport = 256;
constexpr uint32_t kBytesPerTurn = 512;
constexpr uint32_t kFirmwareTurnMs = 5;
constexpr uint32_t kBeforeReloadMs = 100;
constexpr uint32_t kReloadMs = 500;

// ---- Finding the PHY

bool AnswersOnMdio(VEK_ADAPTER_HANDLE handle) {
    uint16_t id = 0;
    return VekReadPhyRegister16Ex(handle, MDIO_DEVICE, IDENTIFICATION, &id) == VEK_SUCCESS &&
           id == IDENTIFICATION_CORTINA;
}

bool AnswersOnI2C(VEK_ADAPTER_HANDLE handle, uint32_t address) {
    uint16_t id = 0;
    return VekReadI2CCombined(handle, IDENTIFICATION, &id, static_cast<uint8_t>(address)) ==
               VEK_SUCCESS &&
           id == IDENTIFICATION_CORTINA;
}

VEK_STATUS Found(VEK_ADAPTER_HANDLE handle, uint32_t address) {
    handle->PhyEeprom.PhyAddress = address;
    handle->PhyEeprom.Size = EEPROM_BYTES;
    handle->PhyEeprom.Detected = 1;
    VekDebugPrint(VEK_TRACE_INIT, "Detected Cortina PHY at address 0x%04X\n", address);
    return VEK_SUCCESS;
}

VEK_STATUS NotFound() {
    return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_INIT,
                           "Unable to detect Cortina PHY!\n");
}

// Before the detection the stored address is 0. Nobody answers there on MDIO, which reads as all
// ones: every command would look done.
VEK_STATUS FindAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address) {
    VEK_PHY_EEPROM_INFO phy = {};
    const VEK_STATUS status = VekDetectPhyEeprom(handle, &phy);
    *address = static_cast<uint8_t>(phy.PhyAddress);
    return status;
}

VEK_STATUS SelectOnMdio(VEK_ADAPTER_HANDLE handle) {
    uint8_t address = 0;
    const VEK_STATUS status = FindAddress(handle, &address);
    return status != VEK_SUCCESS ? status : VekSetPhyAddress(handle, address);
}

// ---- The EEPROM, with the PHY flash held

VEK_STATUS RunCommand(VEK_ADAPTER_HANDLE handle, uint16_t command, VEK_STATUS never_done) {
    VEK_STATUS status = VekWritePhyRegister16(handle, EEPROM_COMMAND, command);
    if (status != VEK_SUCCESS) return status;
    const bool over = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kCommandPolls, kCommandPollUs, [&] {
        uint16_t state = 0;
        status = VekReadPhyRegister16(handle, EEPROM_STATUS, &state);
        return status != VEK_SUCCESS || (state & EEPROM_STATUS_DONE) != 0;
    });
    return over ? status : never_done;
}

VEK_STATUS _VekCortinaReadPhyEeprom8Unlocked(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                             uint8_t* value) {
    _VekTraceExternalPhyEntry();
    VEK_STATUS status =
        VekWritePhyRegister16(handle, EEPROM_ADDRESS, static_cast<uint16_t>(offset));
    if (status != VEK_SUCCESS) return status;
    status = RunCommand(handle, EEPROM_COMMAND_READ, VEK_EEPROM_READ_FAILED);
    if (status != VEK_SUCCESS) return status;
    uint16_t data = 0;
    status = VekReadPhyRegister16(handle, EEPROM_READ_DATA, &data);
    if (status == VEK_SUCCESS) *value = static_cast<uint8_t>(data);
    return status;
}

VEK_STATUS _VekCortinaWritePhyEeprom8Unlocked(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                              uint8_t value) {
    _VekTraceExternalPhyEntry();
    VEK_STATUS status =
        VekWritePhyRegister16(handle, EEPROM_ADDRESS, static_cast<uint16_t>(offset));
    if (status != VEK_SUCCESS) return status;
    status = VekWritePhyRegister16(handle, EEPROM_WRITE_DATA, value);
    if (status != VEK_SUCCESS) return status;
    return RunCommand(handle, EEPROM_COMMAND_WRITE, VEK_EEPROM_WRITE_FAILED);
}

// Calls `transfer` for the bytes from `first` on. *loan is renewed on the way.
template <typename Transfer>
VEK_STATUS ForEachByte(VEK_ADAPTER_HANDLE handle, PHY_FLASH_LOAN* loan, uint32_t first,
                       uint32_t length, VEK_FLASH_PROGRESS_CALLBACK progress, Transfer transfer) {
    for (uint32_t at = first; at < length; at++) {
        const VEK_STATUS status = transfer(at);
        if (status != VEK_SUCCESS) return status;
        if (progress != nullptr && at % kBytesPerReport == 0) progress(at * 100 / length, 0);
        if (at % kBytesPerTurn != 0 || !loan->Taken) continue;
        (void)_VekReturnPhyFlash(handle, *loan);
        VekDelayMilliseconds(kFirmwareTurnMs);
        *loan = _VekBorrowPhyFlash(handle);
        if (loan->Status != VEK_SUCCESS) return loan->Status;
    }
    return VEK_SUCCESS;
}

VEK_STATUS WriteImage(VEK_ADAPTER_HANDLE handle, PHY_FLASH_LOAN* loan, const uint8_t* image,
                      uint32_t length, VEK_FLASH_PROGRESS_CALLBACK progress) {
    const auto write = [&](uint32_t at) {
        return _VekCortinaWritePhyEeprom8Unlocked(handle, at, image[at]);
    };
    VEK_STATUS status = VekWritePhyRegister16(handle, IMAGE_UPDATE, 1);
    if (status != VEK_SUCCESS) return status;
    (void)_VekCortinaWritePhyEeprom8Unlocked(handle, 0, 0);  // half an image must not be loaded
    status = ForEachByte(handle, loan, 1, length, progress, write);
    if (status != VEK_SUCCESS) return status;
    status = write(0);
    if (status != VEK_SUCCESS) return status;
    if (progress != nullptr) progress(100, 0);
    status = VekWritePhyRegister16(handle, IMAGE_UPDATE, 0);
    if (status != VEK_SUCCESS) return status;
    return VekWritePhyRegister16(handle, IMAGE_END, IMAGE_END_MARK);
}

VEK_STATUS _VekCortinaReloadPhyEeprom(VEK_ADAPTER_HANDLE handle) {
    _VekTraceExternalPhyEntry();
    VekDelayMilliseconds(kBeforeReloadMs);
    const VEK_STATUS status = VekWritePhyRegister16(handle, RELOAD, RELOAD_NOW);
    if (status == VEK_SUCCESS) VekDelayMilliseconds(kReloadMs);
    return status;
}

}  // namespace

VEK_STATUS _VekCortinaDetectMdioPhyEeprom(VEK_ADAPTER_HANDLE handle) {
    _VekTraceExternalPhyEntry();
    if (AnswersOnMdio(handle)) return Found(handle, VekGetPhyAddress(handle));
    for (uint32_t address = 0; address < MDIO_ADDRESSES; address++) {
        (void)VekSetPhyAddress(handle, address);
        if (AnswersOnMdio(handle)) return Found(handle, address);
    }
    return NotFound();
}

VEK_STATUS _VekCortinaDetectI2CPhyEeprom(VEK_ADAPTER_HANDLE handle) {
    _VekTraceExternalPhyEntry();
    if (AnswersOnI2C(handle, USUAL_I2C_ADDRESS)) return Found(handle, USUAL_I2C_ADDRESS);
    for (uint32_t address = 0; address < I2C_ADDRESSES; address += 2) {
        if (AnswersOnI2C(handle, address)) return Found(handle, address);
    }
    return NotFound();
}

uint32_t _VekCortinaGetPhyAddress(VEK_ADAPTER_HANDLE handle) {
    VEK_PHY_EEPROM_INFO phy = {};
    (void)VekDetectPhyEeprom(handle, &phy);
    return phy.PhyAddress;
}

VEK_STATUS _VekCortinaReadMdioPhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg,
                                            uint16_t* value) {
    const VEK_STATUS status = SelectOnMdio(handle);
    return status != VEK_SUCCESS ? status : VekReadPhyRegister16Ex(handle, MDIO_DEVICE, reg, value);
}

VEK_STATUS _VekCortinaWriteMdioPhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg,
                                             uint16_t value) {
    const VEK_STATUS status = SelectOnMdio(handle);
    return status != VEK_SUCCESS ? status
                                 : VekWritePhyRegister16Ex(handle, MDIO_DEVICE, reg, value);
}

VEK_STATUS _VekCortinaReadI2CPhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg,
                                           uint16_t* value) {
    uint8_t address = 0;
    const VEK_STATUS status = FindAddress(handle, &address);
    if (status != VEK_SUCCESS) return status;
    return VekReadI2CCombined(handle, static_cast<uint16_t>(reg), value, address);
}

VEK_STATUS _VekCortinaWriteI2CPhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg,
                                            uint16_t value) {
    uint8_t address = 0;
    const VEK_STATUS status = FindAddress(handle, &address);
    if (status != VEK_SUCCESS) return status;
    return VekWriteI2CCombined(handle, static_cast<uint16_t>(reg), value, address);
}

VEK_STATUS _VekCortinaGetPhyFirmwareVersion(VEK_ADAPTER_HANDLE handle, uint16_t* version) {
    _VekTraceExternalPhyEntry();
    return VekTraceFailure(VekReadPhyRegister16(handle, FIRMWARE_VERSION, version),
                           EXTERNAL_PHY_TRACE,
                           "ERROR: Can't read PHY global control 2 register.\n");
}

VEK_STATUS _VekCortinaReadPhyEeprom8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    const PHY_FLASH_LOAN loan = _VekBorrowPhyFlash(handle);
    if (loan.Status != VEK_SUCCESS) return loan.Status;
    const VEK_STATUS status = _VekCortinaReadPhyEeprom8Unlocked(handle, offset, value);
    (void)_VekReturnPhyFlash(handle, loan);
    return status;
}

VEK_STATUS _VekCortinaWritePhyEeprom8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    const PHY_FLASH_LOAN loan = _VekBorrowPhyFlash(handle);
    if (loan.Status != VEK_SUCCESS) return loan.Status;
    const VEK_STATUS status = _VekCortinaWritePhyEeprom8Unlocked(handle, offset, value);
    (void)_VekReturnPhyFlash(handle, loan);
    return status;
}

VEK_STATUS _VekCortinaErasePhyEeprom(VEK_ADAPTER_HANDLE handle) {
    _VekTraceExternalPhyEntry();
    return _VekCortinaWritePhyEeprom8(handle, 0, 0);
}

VEK_STATUS _VekCortinaReadPhyEepromImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer,
                                         uint32_t length, VEK_FLASH_PROGRESS_CALLBACK progress) {
    _VekTraceExternalPhyEntry();
    PHY_FLASH_LOAN loan = _VekBorrowPhyFlash(handle);
    if (loan.Status != VEK_SUCCESS) return loan.Status;
    const auto read = [&](uint32_t at) {
        return _VekCortinaReadPhyEeprom8Unlocked(handle, at, &buffer[at]);
    };
    const VEK_STATUS status =
        ForEachByte(handle, &loan, 0, std::min(length, EEPROM_BYTES), progress, read);
    (void)_VekReturnPhyFlash(handle, loan);
    return status;
}

VEK_STATUS _VekCortinaWritePhyEepromImage(VEK_ADAPTER_HANDLE handle, const uint8_t* image,
                                          uint32_t length, uint8_t erase_first,
                                          VEK_FLASH_PROGRESS_CALLBACK progress) {
    _VekTraceExternalPhyEntry();
    if (length == 0 || length > EEPROM_BYTES) return VEK_INVALID_PARAMETER;
    PHY_FLASH_LOAN loan = _VekBorrowPhyFlash(handle);
    if (loan.Status != VEK_SUCCESS) return loan.Status;
    const VEK_STATUS status = WriteImage(handle, &loan, image, length, progress);
    (void)_VekReturnPhyFlash(handle, loan);
    return status != VEK_SUCCESS ? status : _VekCortinaReloadPhyEeprom(handle);
}
