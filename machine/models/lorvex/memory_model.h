// What tests may see of the memories inside a 10 GbE port.
#pragma once
#include <array>
#include <cstdint>

#include "machine/machine.h"
#include "machine/parts/ipsec.h"

// Dwords count from the start of each direction's own memory.
uint32_t LorvexModelPacketBufferDword(MACHINE_DEVICE* device, bool transmit, uint32_t dword);
// The FIFO memories cannot be written, and hold this for good.
constexpr uint32_t LorvexModelFifoDword(bool transmit, uint32_t dword) {
    return (transmit ? 0x7F00'0000 : 0x2F00'0000) + dword;
}

enum class LORVEX_MODEL_IPSEC_TABLE { TRANSMIT, ADDRESSES, SPIS, KEYS };
// An entry as its staging registers show it, from the lowest one on; zeros behind the last.
std::array<uint32_t, 6> LorvexModelIpSecEntry(MACHINE_DEVICE* device,
                                              LORVEX_MODEL_IPSEC_TABLE table, uint32_t index);
// What goes wrong with a frame that the port protects.
MACHINE_IPSEC_FAULT& LorvexModelIpSecFault(MACHINE_DEVICE* device);
