// The port's PHY: its type and address from the EEPROM, MDIO, and its start and reset.
// All ports of a controller share one MDIO register, without a lock.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// The EEPROM's PHY types. Nothing sets 6 and 7 apart from each other.
constexpr uint32_t MOXEL_PHY_UNIDENTIFIED = 0;
constexpr uint32_t MOXEL_PHY_SERDES = 1;
constexpr uint32_t MOXEL_PHY_1G = 2;
constexpr uint32_t MOXEL_PHY_FIRMWARE = 3;
constexpr uint32_t MOXEL_PHY_FIBER = 4;
constexpr uint32_t MOXEL_PHY_10G_CLAUSE_22 = 5;
constexpr uint32_t MOXEL_PHY_OTHER_FIBER = 8;
constexpr uint32_t MOXEL_PHY_LOOPBACK_BY_RESET = 9;
constexpr uint32_t MOXEL_PHY_UNKNOWN = 10;  // and all above

constexpr bool _VekMoxelIsMdio10gPhy(uint32_t type) {
    return type >= MOXEL_PHY_FIBER && type <= MOXEL_PHY_LOOPBACK_BY_RESET;
}

constexpr bool _VekMoxelIsFiberPhy(uint32_t type) {
    return type == MOXEL_PHY_FIBER || type == MOXEL_PHY_OTHER_FIBER;
}

// Devices of a clause 45 PHY.
constexpr uint32_t MOXEL_MMD_PMA = 1;
constexpr uint32_t MOXEL_MMD_PCS = 3;
constexpr uint32_t MOXEL_MMD_XS = 4;
constexpr uint32_t MOXEL_MMD_AUTONEG = 7;

constexpr uint32_t MOXEL_PCS_FIRMWARE_STATE = 0xD7FD;
constexpr uint16_t MOXEL_FIRMWARE_RUNS = 0x30;  // or more
constexpr uint16_t MOXEL_FIRMWARE_HAS_LINK = 0x70;

// The device number that also ORs the port into the PHY's address.
uint32_t _VekMoxelDeviceOfPort(VEK_ADAPTER_HANDLE handle, uint32_t device);
// The module's own accesses: a read that fails gives 0.
uint16_t _VekMoxelReadPhy(VEK_ADAPTER_HANDLE handle, uint32_t device, uint32_t reg);
void _VekMoxelWritePhy(VEK_ADAPTER_HANDLE handle, uint32_t device, uint32_t reg, uint16_t value);

VEK_STATUS _VekMoxelIdentifyPhy(VEK_ADAPTER_HANDLE handle);
// The same, but silent when the type is known.
VEK_STATUS _VekMoxelIdentifyPhyOnce(VEK_ADAPTER_HANDLE handle);
uint32_t _VekMoxelGetPhyAddress(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekMoxelGetPhyId(VEK_ADAPTER_HANDLE handle, uint32_t* id);
// For the register viewers, whatever the EEPROM says: a PHY with pages.
uint32_t _VekMoxelGetPhyType(VEK_ADAPTER_HANDLE handle);

// In the PHY's own clause. Clause 22 ignores the device; without one, clause 45 takes the PMA.
VEK_STATUS _VekMoxelReadPhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t* value);
VEK_STATUS _VekMoxelReadPhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t device, uint32_t reg,
                                        uint16_t* value);
VEK_STATUS _VekMoxelWritePhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t value);
VEK_STATUS _VekMoxelWritePhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t device, uint32_t reg,
                                         uint16_t value);

// *value changes only when the result is VEK_SUCCESS. Clause 22 has 32 registers.
VEK_STATUS _VekMoxelReadPhyRegisterClause22(VEK_ADAPTER_HANDLE handle, uint32_t reg,
                                            uint16_t* value);
VEK_STATUS _VekMoxelWritePhyRegisterClause22(VEK_ADAPTER_HANDLE handle, uint32_t reg,
                                             uint16_t value);
VEK_STATUS _VekMoxelReadPhyRegisterClause45(VEK_ADAPTER_HANDLE handle, uint32_t device,
                                            uint32_t reg, uint16_t* value);
VEK_STATUS _VekMoxelWritePhyRegisterClause45(VEK_ADAPTER_HANDLE handle, uint32_t device,
                                             uint32_t reg, uint16_t value);
// Waits for the end of a clause 45 frame.
VEK_STATUS _VekMoxelCheckPhyInterruptStatus(VEK_ADAPTER_HANDLE handle);

VEK_STATUS _VekMoxelInitializePhy(VEK_ADAPTER_HANDLE handle);
bool _VekMoxelCheckPhyFwHeartbeat(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekMoxel10gbPhyFw(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekMoxel1gbPhyFw(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekMoxelResetPhy(VEK_ADAPTER_HANDLE handle);
