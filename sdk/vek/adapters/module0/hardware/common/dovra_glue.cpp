#include "module0/hardware/common/dovra_glue.h"

#include <algorithm>

#include "adapter.h"
#include "module0/k30x_io_registers.h"
#include "registers/confirmed_read.h"
#include "registers/repeated_write.h"
#include "vek/device.h"
#include "vek/flags.h"
#include "vek/operations.h"
#include "vek/pci.h"

namespace {

struct MOVED_REGISTER {
    uint32_t Usual;
    uint32_t OnK302;
};

// clang-format off
constexpr MOVED_REGISTER kMovedRegisters[] = {
    {0x2160, 0x0168},  // flow-control thresholds
    {0x2168, 0x0160},
    {0x2410, 0x8000},  // receive FIFO
    {0x2418, 0x8008},
    {0x2800, 0x0110},  // first receive ring
    {0x2804, 0x0114},
    {0x2808, 0x0118},
    {0x2810, 0x0120},
    {0x2818, 0x0128},
    {0x2820, 0x0108},
    {0x2900, 0x0138},  // second receive ring
    {0x2904, 0x013C},
    {0x2908, 0x0140},
    {0x2910, 0x0148},
    {0x2918, 0x0150},
    {0x3410, 0x8010},  // transmit FIFO
    {0x3418, 0x8018},
    {0x3800, 0x0420},  // transmit ring
    {0x3804, 0x0424},
    {0x3808, 0x0428},
    {0x3810, 0x0430},
    {0x3818, 0x0438},
    {0x3820, 0x0440},
    {0x5200, 0x0200},  // multicast table
    {0x5400, 0x0040},  // receive addresses
    {0x5600, 0x0600},  // VLAN table
};
// clang-format on

// Read to be written back, among them the kind of link, which outlasts every reset.
constexpr uint32_t kWrittenBack[] = {
    DOVRA_CTRL, DOVRA_CTRL_EXT, DOVRA_RCTL, DOVRA_PCS_LINK_CONTROL, DOVRA_PCS_ADVERTISEMENT,
    DOVRA_TCTL};

constexpr uint32_t PCI_COMMAND_OFFSET = 4;
constexpr uint32_t kLastConfigOffset = 256;
constexpr uint8_t kLowHalfBytes = 0x3;
constexpr uint8_t kHighHalfBytes = 0xC;
constexpr dovra_status kCapabilityUnreadable{1};

constexpr uint32_t kStartAttempts = 2;
constexpr uint32_t kStartLooks = 100;
constexpr uint32_t kStartPauseUs = 10;

constexpr uint32_t kFlagFreeReads = 100;
constexpr uint32_t kFlagGrantedReads = 200;
constexpr uint32_t kFlagPauseUs = 1'000;

uint32_t OffsetOf(const dovra_hw* hw, uint32_t base, uint32_t index) {
    if (hw->mac.type < dovra_K303) base = dovra_translate_register_K302(base);
    return base + 4 * index;
}

uint32_t ReadToWriteBack(dovra_hw* hw, uint32_t reg) {
    uint32_t value = 0;
    (void)_VekReadConfirmedMacRegister32(hw->back, OffsetOf(hw, reg, 0), &value);
    return value;
}

VEK_STATUS WritePciCommand(dovra_hw* hw, uint16_t command) {
    if ((hw->back->InitFlags & VEK_INIT_PCI_COMMAND) == 0) return VEK_SUCCESS;
    return dovra_write_pci_cfg(hw, PCI_COMMAND_OFFSET, &command);
}

void* At(void* base, uint32_t offset) { return static_cast<uint8_t*>(base) + offset; }

template <typename T>
T ReadConfirmed(const void* address, T (*read)(const void*)) {
    T value = 0;
    (void)_VekReadConfirmed(&value, VEK_IO_FAILURE, [&](T* reading) {
        *reading = read(address);
        return VEK_SUCCESS;
    });
    return value;
}

dovra_status WriteResult(uint8_t written) { return written ? DOVRA_SUCCESS : DOVRA_FAIL_NVM; }

}  // namespace

void dovra_trace(const char* text, const char* function) {
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: %s\n", function, text);
}

dovra_status dovra_fail(dovra_status status, const char* text, const char* function) {
    return VekTraceFailure(status, VEK_TRACE_HARDWARE_CODE, "%s: %s\n", function, text);
}

uint32_t dovra_translate_register_K302(uint32_t reg) {
    for (const MOVED_REGISTER& moved : kMovedRegisters) {
        if (moved.Usual == reg) return moved.OnK302;
    }
    return reg;
}

uint32_t dovra_read_reg(dovra_hw* hw, uint32_t reg) {
    return std::ranges::count(kWrittenBack, reg) != 0 ? ReadToWriteBack(hw, reg)
                                                      : dovra_read_reg_array(hw, reg, 0);
}

void dovra_write_reg(dovra_hw* hw, uint32_t reg, uint32_t value) {
    dovra_write_reg_array(hw, reg, 0, value);
}

uint32_t dovra_read_reg_array(dovra_hw* hw, uint32_t base, uint32_t index) {
    return _VekReadMacRegister32Value(hw->back, OffsetOf(hw, base, index));
}

void dovra_write_reg_array(dovra_hw* hw, uint32_t base, uint32_t index, uint32_t value) {
    (void)_VekWriteRepeatedMacRegister32(hw->back, OffsetOf(hw, base, index), value);
}

void dovra_set_reg_bits(dovra_hw* hw, uint32_t reg, uint32_t bits) {
    dovra_write_reg(hw, reg, ReadToWriteBack(hw, reg) | bits);
}

void dovra_clear_reg_bits(dovra_hw* hw, uint32_t reg, uint32_t bits) {
    dovra_write_reg(hw, reg, ReadToWriteBack(hw, reg) & ~bits);
}

void dovra_flush(dovra_hw* hw) { dovra_read_reg(hw, DOVRA_STATUS); }

dovra_status dovra_read_nvm_reg(dovra_hw* hw, uint32_t reg, uint32_t* value) {
    const VEK_STATUS status = _VekReadConfirmedMacRegister32(hw->back, OffsetOf(hw, reg, 0), value);
    if (status == VEK_SUCCESS && *value != UINT32_MAX) return DOVRA_SUCCESS;
    *value = 0;
    return DOVRA_FAIL_NVM;
}

dovra_status dovra_write_nvm_reg(dovra_hw* hw, uint32_t reg, uint32_t value) {
    const VEK_STATUS status = VekWriteMacRegister32(hw->back, OffsetOf(hw, reg, 0), value);
    return status == VEK_SUCCESS ? DOVRA_SUCCESS : DOVRA_FAIL_NVM;
}

dovra_status dovra_change_nvm_reg(dovra_hw* hw, uint32_t reg, uint32_t clear, uint32_t set) {
    uint32_t value = 0;
    const dovra_status status = dovra_read_nvm_reg(hw, reg, &value);
    return status != DOVRA_SUCCESS ? status : dovra_write_nvm_reg(hw, reg, (value & ~clear) | set);
}

dovra_status dovra_start_by_reg(dovra_hw* hw, uint32_t reg, uint32_t set, uint32_t state,
                                uint32_t running) {
    for (uint32_t attempt = 0; attempt < kStartAttempts; ++attempt) {
        const dovra_status status = dovra_change_nvm_reg(hw, reg, 0, set);
        if (status != DOVRA_SUCCESS) return status;
        const bool runs = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kStartLooks, kStartPauseUs,
                                  [&] { return (dovra_read_reg(hw, reg) & state) == running; });
        if (runs) break;
    }
    return DOVRA_SUCCESS;
}

void dovra_give_back(dovra_hw* hw, uint32_t reg, uint32_t bits) {
    if (dovra_change_nvm_reg(hw, reg, bits, 0) == DOVRA_SUCCESS) return;
    (void)dovra_change_nvm_reg(hw, reg, bits, 0);
}

void dovra_read_pci_cfg(dovra_hw* hw, uint32_t offset, uint16_t* value) {
    if (offset > kLastConfigOffset) return;
    const bool high = offset % 4 != 0;
    uint32_t dword = 0;
    const VEK_STATUS status = VekReadPciConfig32Masked(
        hw->back->Location, offset / 4, high ? kHighHalfBytes : kLowHalfBytes, &dword);
    *value = status == VEK_SUCCESS ? static_cast<uint16_t>(high ? dword >> 16 : dword) : 0;
}

VEK_STATUS dovra_write_pci_cfg(dovra_hw* hw, uint32_t offset, const uint16_t* value) {
    return VekWritePciConfig16(hw->back->Location, offset, *value);
}

VEK_STATUS dovra_pci_set_mwi(dovra_hw* hw) {
    return WritePciCommand(hw, hw->bus.pci_cmd_word | DOVRA_PCI_COMMAND_MWI);
}

VEK_STATUS dovra_pci_clear_mwi(dovra_hw* hw) {
    return WritePciCommand(hw, hw->bus.pci_cmd_word & ~DOVRA_PCI_COMMAND_MWI);
}

dovra_status dovra_read_pcie_cap_reg(dovra_hw* hw, uint32_t offset, uint16_t* value) {
    return kCapabilityUnreadable;
}

uint32_t dovra_read_reg_io(dovra_hw* hw, uint32_t reg) {
    uint32_t value = 0;
    (void)_VekK30xReadMacRegisterIo32(hw->back, reg, &value);
    return value;
}

VEK_STATUS dovra_write_reg_io(dovra_hw* hw, uint32_t reg, uint32_t value) {
    return _VekK30xWriteMacRegisterIo32(hw->back, reg, value);
}

uint32_t dovra_in_port32(dovra_hw* hw, uint32_t port) { return VekReadPort32(port); }

void dovra_out_port32(dovra_hw* hw, uint32_t port, uint32_t value) { VekWritePort32(port, value); }

uint32_t dovra_read_flash_reg32(VEK_ADAPTER_STRUCTURE* adapter, void* base, uint32_t offset) {
    return ReadConfirmed(At(base, offset), VekReadMappedRegister32);
}

dovra_status dovra_write_flash_reg32(VEK_ADAPTER_STRUCTURE* adapter, void* base, uint32_t offset,
                                     uint32_t value) {
    return WriteResult(VekWriteMappedRegister32(At(base, offset), value));
}

uint16_t dovra_read_flash_reg16(VEK_ADAPTER_STRUCTURE* adapter, void* base, uint32_t offset) {
    return ReadConfirmed(At(base, offset), VekReadMappedRegister16);
}

dovra_status dovra_write_flash_reg16(VEK_ADAPTER_STRUCTURE* adapter, void* base, uint32_t offset,
                                     uint16_t value) {
    return WriteResult(VekWriteMappedRegister16(At(base, offset), value));
}

uint8_t dovra_read_flash_reg8(VEK_ADAPTER_STRUCTURE* adapter, void* base, uint32_t offset) {
    return ReadConfirmed(At(base, offset), VekReadMappedRegister8);
}

dovra_status dovra_write_flash_reg8(VEK_ADAPTER_STRUCTURE* adapter, void* base, uint32_t offset,
                                    uint8_t value) {
    return WriteResult(VekWriteMappedRegister8(At(base, offset), value));
}

dovra_status dovra_acquire_swflag_qxv8lan_zr(dovra_hw* hw) {
    VekTraceEntry();
    uint32_t control = 0;
    const auto reads = [&](uint32_t flag) {
        return dovra_read_nvm_reg(hw, DOVRA_EXTCNF_CTRL, &control) == DOVRA_SUCCESS &&
               (control & DOVRA_EXTCNF_CTRL_SOFTWARE_FLAG) == flag;
    };
    if (!VekPoll(POLL_ORDER::READ_THEN_PAUSE, kFlagFreeReads, kFlagPauseUs,
                 [&] { return reads(0); })) {
        dovra_trace(
            "SW/FW/HW has locked the resource for too long, ignoring. Flag is set, leaving it "
            "set.");
        return DOVRA_SUCCESS;
    }
    dovra_write_reg(hw, DOVRA_EXTCNF_CTRL, control | DOVRA_EXTCNF_CTRL_SOFTWARE_FLAG);
    if (!VekPoll(POLL_ORDER::READ_THEN_PAUSE, kFlagGrantedReads, kFlagPauseUs,
                 [&] { return reads(DOVRA_EXTCNF_CTRL_SOFTWARE_FLAG); })) {
        dovra_trace("Failed to acquire the semaphore. Ignoring anyway");
    }
    return DOVRA_SUCCESS;
}

void dovra_release_swflag_qxv8lan_zr(dovra_hw* hw) {
    VekTraceEntry();
    dovra_give_back(hw, DOVRA_EXTCNF_CTRL, DOVRA_EXTCNF_CTRL_SOFTWARE_FLAG);
}
