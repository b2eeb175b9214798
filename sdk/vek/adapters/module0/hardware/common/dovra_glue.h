// The only way from the 1 GbE hardware code to the adapter, and its messages.
// Register offsets are those of dovra_registers.h; they are translated here for a K302 and for a
// record without a type. A register read that fails gives 0. A write that fails is tried
// once more, and then goes unnoticed.
#pragma once
#include <cstdint>

#include "module0/hardware/common/dovra_registers.h"
#include "module0/hardware/dovra_hw.h"
#include "vek/os.h"
#include "vek/status.h"

// ---- Messages: "<function>: <text>\n"

void dovra_trace(const char* text, const char* function = __builtin_FUNCTION());
// Returns `status`, with the message unless it is success.
dovra_status dovra_fail(dovra_status status, const char* text,
                        const char* function = __builtin_FUNCTION());

// ---- Registers

// Exact matches only: of an array just the base is translated.
uint32_t dovra_translate_register_K302(uint32_t reg);

uint32_t dovra_read_reg(dovra_hw* hw, uint32_t reg);
void dovra_write_reg(dovra_hw* hw, uint32_t reg, uint32_t value);
// `index` counts 32-bit words from `base`.
uint32_t dovra_read_reg_array(dovra_hw* hw, uint32_t base, uint32_t index);
void dovra_write_reg_array(dovra_hw* hw, uint32_t base, uint32_t index, uint32_t value);
// One read, repeated when it may have been lost, and one write each.
void dovra_set_reg_bits(dovra_hw* hw, uint32_t reg, uint32_t bits);
void dovra_clear_reg_bits(dovra_hw* hw, uint32_t reg, uint32_t bits);
// Pushes posted writes out to the device.
void dovra_flush(dovra_hw* hw);

// ---- Registers on which it depends what an NVM holds, and where, or who may use it. A lost access
// decides nothing there: these report it, and a device that has gone. The semaphore that a reading
// takes (DOVRA_SWSM_SMBI) is not to be taken with these: they read a 0 twice.

dovra_status dovra_read_nvm_reg(dovra_hw* hw, uint32_t reg, uint32_t* value);  // *value: else 0
dovra_status dovra_write_nvm_reg(dovra_hw* hw, uint32_t reg, uint32_t value);
// Writes nothing after a failed read.
dovra_status dovra_change_nvm_reg(dovra_hw* hw, uint32_t reg, uint32_t clear, uint32_t set);
// Sets bits that start work of the hardware, and once more when `state` does not read as `running`
// within a millisecond: a lost start would pass for work that is done.
dovra_status dovra_start_by_reg(dovra_hw* hw, uint32_t reg, uint32_t set, uint32_t state,
                                uint32_t running);
// Clears bits with which we keep others out. Tries it twice, since nobody else would clear them.
void dovra_give_back(dovra_hw* hw, uint32_t reg, uint32_t bits);

// ---- Configuration space; offsets count bytes

// *value is 0 after a failed read and at offset 256; above that it stays as it was.
void dovra_read_pci_cfg(dovra_hw* hw, uint32_t offset, uint16_t* value);
VEK_STATUS dovra_write_pci_cfg(dovra_hw* hw, uint32_t offset, const uint16_t* value);
constexpr uint16_t DOVRA_PCI_COMMAND_MWI = 0x10;  // memory write and invalidate
// These write bus.pci_cmd_word, and only on an adapter that was opened with VEK_INIT_PCI_COMMAND.
VEK_STATUS dovra_pci_set_mwi(dovra_hw* hw);
VEK_STATUS dovra_pci_clear_mwi(dovra_hw* hw);
// The library gives the hardware code no access to this capability: always 1, *value untouched.
dovra_status dovra_read_pcie_cap_reg(dovra_hw* hw, uint32_t offset, uint16_t* value);

// ---- The I/O resource, without translation, and raw ports

uint32_t dovra_read_reg_io(dovra_hw* hw, uint32_t reg);  // 0 after a failure
VEK_STATUS dovra_write_reg_io(dovra_hw* hw, uint32_t reg, uint32_t value);
uint32_t dovra_in_port32(dovra_hw* hw, uint32_t port);
void dovra_out_port32(dovra_hw* hw, uint32_t port, uint32_t value);

// ---- A mapped flash window at `base`. A read that gives 0 or all ones may be a lost one, and is
// repeated until it agrees with the one before.

uint32_t dovra_read_flash_reg32(VEK_ADAPTER_STRUCTURE* adapter, void* base, uint32_t offset);
uint16_t dovra_read_flash_reg16(VEK_ADAPTER_STRUCTURE* adapter, void* base, uint32_t offset);
uint8_t dovra_read_flash_reg8(VEK_ADAPTER_STRUCTURE* adapter, void* base, uint32_t offset);
dovra_status dovra_write_flash_reg32(VEK_ADAPTER_STRUCTURE* adapter, void* base, uint32_t offset,
                                     uint32_t value);
dovra_status dovra_write_flash_reg16(VEK_ADAPTER_STRUCTURE* adapter, void* base, uint32_t offset,
                                     uint16_t value);
dovra_status dovra_write_flash_reg8(VEK_ADAPTER_STRUCTURE* adapter, void* base, uint32_t offset,
                                    uint8_t value);

// ---- The PHY lock that the module gives a chipset LAN

// Always succeeds: a flag that another agent holds for 100 ms, or that is not granted, is ignored.
dovra_status dovra_acquire_swflag_qxv8lan_zr(dovra_hw* hw);
// Clears the flag, whoever set it.
void dovra_release_swflag_qxv8lan_zr(dovra_hw* hw);
