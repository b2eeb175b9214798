// The hardware code's only ways to the device; they lead through the adapter's function table.
#pragma once
#include <cstdint>

#include "module6/hardware/jorsk_hw.h"
#include "module6/hardware/jorsk_registers.h"
#include "pci/pci_services.h"
#include "vek/device.h"
#include "vek/operations.h"
#include "vek/os.h"

constexpr uint32_t JORSK_ABSENT = 0xFFFF'FFFF;  // read from what is gone or not this function's

inline uint32_t jorsk_read(jorsk_hw* hw, uint32_t reg) {
    return _VekReadMacRegister32Value(hw->adapter, reg);
}

inline void jorsk_write(jorsk_hw* hw, uint32_t reg, uint32_t value) {
    (void)VekWriteMacRegister32(hw->adapter, reg, value);
}

inline void jorsk_update(jorsk_hw* hw, uint32_t reg, BIT_FIELD field, uint32_t bits) {
    jorsk_write(hw, reg, PutBits(jorsk_read(hw, reg), field, bits));
}

inline void jorsk_fill(jorsk_hw* hw, uint32_t first, uint32_t count, uint32_t value) {
    for (uint32_t i = 0; i < count; ++i) jorsk_write(hw, first + i, value);
}

// Pushes posted writes out.
inline void jorsk_flush(jorsk_hw* hw) { jorsk_read(hw, JORSK_CONTROL); }

inline uint16_t jorsk_read_config(jorsk_hw* hw, uint32_t offset) {
    return _VekReadPciConfig16(hw->adapter, offset);
}
