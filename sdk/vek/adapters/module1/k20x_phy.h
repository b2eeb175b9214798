// The PHY of a 100 Mb adapter: its registers, what it is, and the LED that hangs on it.
#pragma once
#include "module1/k20x_adapter.h"

constexpr uint32_t K20X_PHY_CONTROL = 0;
constexpr uint16_t K20X_PHY_RESET = 0x8000;
constexpr uint16_t K20X_PHY_LOOPBACK = 0x4000;
constexpr uint16_t K20X_PHY_100_MB = 0x2000;
constexpr uint16_t K20X_PHY_NEGOTIATE = 0x1000;
constexpr uint16_t K20X_PHY_POWER_DOWN = 0x0800;
constexpr uint16_t K20X_PHY_ISOLATE = 0x0400;
constexpr uint16_t K20X_PHY_RESTART = 0x0200;
constexpr uint16_t K20X_PHY_FULL_DUPLEX = 0x0100;

constexpr uint32_t K20X_PHY_CROSSOVER = 28;
constexpr BIT_FIELD K20X_PHY_CROSSOVER_ON = Bits(7, 7);

void _VekK20xFillPhySlots(VEK_ADAPTER_FUNCTION_TABLE* table);

// An operation that does not end gives VEK_TIMEOUT, and *answer is then what was read last.
VEK_STATUS _VekK20xMdioCtrl(VEK_ADAPTER_HANDLE handle, uint32_t opcode, uint32_t phy, uint32_t reg,
                            uint16_t data, uint16_t* answer);
// For those who pass a failure over.
uint16_t _VekK20xReadPhy(VEK_ADAPTER_HANDLE handle, uint32_t reg);
void _VekK20xWritePhy(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t value);
// Clears bits and sets others. A register that could not be read is not written.
VEK_STATUS _VekK20xChangePhy(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t cleared,
                             uint16_t set);

uint32_t _VekK20xGetMediaType(VEK_ADAPTER_HANDLE handle);
// Both ask the PHY every time; for the second, one that does not answer is not integrated.
VEK_STATUS _VekK20xFindIntegratedPhy(VEK_ADAPTER_HANDLE handle, bool* integrated);
bool _VekK20xHasIntegratedPhy(VEK_ADAPTER_HANDLE handle);
// Some controllers can be told apart by their PHY only.
void _VekK20xRefineMacTypeByPhy(VEK_ADAPTER_HANDLE handle);
