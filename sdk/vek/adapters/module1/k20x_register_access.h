// The registers by memory or by ports, unit commands, interrupts and the general control bits.
#pragma once
#include "module1/k20x_adapter.h"

void _VekK20xFillRegisterSlots(VEK_ADAPTER_FUNCTION_TABLE* table, bool by_ports);

// Through the adapter's slots. A failed read gives 0.
uint8_t _VekK20xRead8(VEK_ADAPTER_HANDLE handle, uint32_t offset);
void _VekK20xWrite8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);
void _VekK20xUpdate8(VEK_ADAPTER_HANDLE handle, uint32_t offset, BIT_FIELD field, uint32_t bits);

// VEK_TIMEOUT, with nothing written: the controller has not accepted the command before. Without
// its operand no command is given.
VEK_STATUS _VekK20xIssueUnitCommand(VEK_ADAPTER_HANDLE handle, VEK_K20X_UNIT_COMMAND command,
                                    uint64_t operand = 0);
bool _VekK20xIsCommandUnitIdle(VEK_ADAPTER_HANDLE handle);

VEK_STATUS _VekK20xSetInterrupts(VEK_ADAPTER_HANDLE handle, uint8_t enable);
bool _VekK20xIsInterruptPending(VEK_ADAPTER_HANDLE handle);

// These give the command unit 10 ms to become idle, and then change the bit in any case.
void _VekK20xSetRegister1CBit2(VEK_ADAPTER_HANDLE handle);
void _VekK20xClearRegister1CBit2(VEK_ADAPTER_HANDLE handle);
bool _VekK20xWaitForRegister1DBit6(VEK_ADAPTER_HANDLE handle);  // false after 10 ms
