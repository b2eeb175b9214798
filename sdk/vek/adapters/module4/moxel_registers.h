// The ways to the controller's registers, and the registers that several topics use.
// A few lie in a mapped window; all others are "indirect", behind an address and a data register.
#pragma once
#include <cstdint>

#include "vek/registers.h"

constexpr uint32_t MOXEL_WINDOW_BYTES = 0x1000;

// ---- In the window

constexpr uint32_t MOXEL_RESET = 0x30;
constexpr uint32_t MOXEL_RESET_PORT_0 = 0x1D;
constexpr uint32_t MOXEL_RESET_OTHER_PORTS = 0x2D;

// ---- Indirect, as port 0 has them; see _VekMoxelMacRegister

constexpr uint32_t MOXEL_TX_ENABLE = 0x2000;
constexpr uint32_t MOXEL_TX_CONFIG = 0x2004;
constexpr BIT_FIELD MOXEL_TX_CONFIG_MODE = Bits(4, 2);
constexpr uint32_t MOXEL_TX_CONFIG_10G = 0x15;
constexpr uint32_t MOXEL_TX_CONFIG_1G = 0x04;
constexpr uint32_t MOXEL_RX_ENABLE = 0x200C;
constexpr uint32_t MOXEL_RX_CONFIG = 0x2010;
constexpr BIT_FIELD MOXEL_RX_CONFIG_NEEDS_RESET = Bits(15, 15);

// ---- The same for the two sets of lanes; see _VekMoxelLaneRegister

constexpr uint32_t MOXEL_LANE_STATUS = 0x2800;
constexpr uint32_t MOXEL_LANE_STATUS_UP = 0x0F0F'0000;
constexpr uint32_t MOXEL_LANE_SYNC = 0x280C;
constexpr uint32_t MOXEL_LANE_SYNC_ALL = 0xF;

constexpr uint32_t MOXEL_PORT_STRIDE = 0x200;
constexpr uint32_t MOXEL_MDIO = 0x2084;  // one for all ports

// The address of the adapter's own copy of such a register.
uint32_t _VekMoxelMacRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg);
uint32_t _VekMoxelLaneRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg);

void* _VekMoxelGetRegisterBaseAddress(VEK_ADAPTER_HANDLE handle, uint64_t* physical_address);
VEK_STATUS _VekMoxelReadMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);
VEK_STATUS _VekMoxelWriteMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);
VEK_STATUS _VekMoxelReadIndirectRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t* value);
VEK_STATUS _VekMoxelWriteIndirectRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t value);

// For a value that is written back or decides something: neither 0 nor all ones of a lost access.
VEK_STATUS _VekMoxelReadConfirmedIndirect(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t* value);

// The module's own accesses. A read that fails gives 0; a write that fails is tried once more, and
// then passed over.
uint32_t _VekMoxelRead(VEK_ADAPTER_HANDLE handle, uint32_t offset);
void _VekMoxelWrite(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);
uint32_t _VekMoxelReadIndirect(VEK_ADAPTER_HANDLE handle, uint32_t reg);
void _VekMoxelWriteIndirect(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t value);

// Keeps all other bits, which may be another port's; a register that cannot be read stays as it is.
void _VekMoxelUpdateIndirect(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t cleared,
                             uint32_t set);
// Sets the port's bits of MOXEL_RESET.
void _VekMoxelResetPort(VEK_ADAPTER_HANDLE handle);
