// The external PHY of a 40 GbE adapter: what it is, where it answers, its registers, and taking it
// away from the firmware. Register accesses go straight to the MDIO master and need no admin queue.
#pragma once
#include <cstdint>

#include "vek/flags.h"
#include "vek/records.h"
#include "vek/status.h"

constexpr VEK_DEBUG_MASK BRENQ_TRACE_PHY = VEK_TRACE_PHY_READ | VEK_TRACE_PHY_WRITE;

// "Entering: <the calling function>".
void _VekBrenqTracePhyEntry(const char* function = __builtin_FUNCTION());

// ---- What is there

// For the opening. VEK_INVALID_PARAMETER: the adapter has no external PHY.
// VEK_REGISTERS_UNREACHABLE: the PHY's address cannot be read.
VEK_STATUS _VekBrenqFillExternalPhyInfo(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqGetExternalPhyType(VEK_ADAPTER_HANDLE handle, uint32_t* type);
VEK_STATUS _VekBrenqGetExternalPhyAddress(VEK_ADAPTER_HANDLE handle, uint8_t mdio_port,
                                          uint8_t port, uint32_t* address);
bool _VekBrenqHasQlxPhy(VEK_ADAPTER_HANDLE handle);

enum BRENQ_PHY_ACCESS_MODE : uint32_t {
    BRENQ_PHY_CLAUSE_22 = 0,
    BRENQ_PHY_CLAUSE_45 = 1,
    BRENQ_PHY_ACCESS_UNKNOWN = 2,  // with VEK_NOT_SUPPORTED_IN_MODE
};
VEK_STATUS _VekBrenqGetPhyAccessMode(VEK_ADAPTER_HANDLE handle, BRENQ_PHY_ACCESS_MODE* mode);

uint32_t _VekBrenqGetPortNumber(VEK_ADAPTER_HANDLE handle);
uint32_t _VekBrenqGetPhyType(VEK_ADAPTER_HANDLE handle);
uint32_t _VekBrenqGetSfpType(VEK_ADAPTER_HANDLE handle);

// ---- Registers

// Which of the four ports' PHYs the registers are those of; at first the adapter's own.
uint32_t _VekBrenqGetPhyAddress(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqSetPhyAddress(VEK_ADAPTER_HANDLE handle, uint32_t address);

// A PHY of clause 22 has no devices and ignores `device`. A device or register number that its
// frames have no room for is VEK_INVALID_PHY_REGISTER, as is a bus that stays busy.
VEK_STATUS _VekBrenqReadPhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t device, uint32_t reg,
                                        uint16_t* value);
VEK_STATUS _VekBrenqWritePhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t device, uint32_t reg,
                                         uint16_t value);
// In device 1.
VEK_STATUS _VekBrenqReadPhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t* value);
VEK_STATUS _VekBrenqWritePhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t value);

// Succeeds also when the PHY cannot be read; *id then stays as it was.
VEK_STATUS _VekBrenqGetPhyId(VEK_ADAPTER_HANDLE handle, uint32_t* id);

// ---- Keeping the firmware away

// Stopping link management implies the debug mode. With (0, 0) the firmware is in charge again.
VEK_STATUS _VekBrenqSetPhyDebugMode(VEK_ADAPTER_HANDLE handle, uint8_t enable,
                                    uint8_t stop_link_management);

// Write ownership of the flash, with link management stopped. Other code goes through
// VekAcquirePhyFlashOwnership and VekReleasePhyFlashOwnership, which remember what is held.
VEK_STATUS _VekBrenqAcquirePhyFlashOwnership(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqReleasePhyFlashOwnership(VEK_ADAPTER_HANDLE handle);

// The same acquisition, with the choice to leave link management running. After a failure nothing
// is held but a PHY flash ownership that the caller had before.
VEK_STATUS _VekBrenqTakePhyFromFirmware(VEK_ADAPTER_HANDLE handle, uint8_t stop_link_management);
