// The PCI bus's side for the rest of the machine; what most models use stands in model.h.
#pragma once
#include <cstdint>
#include <string>

#include "machine/model.h"

constexpr uint64_t MachineAllOnes(uint32_t bytes) { return UINT64_MAX >> (64 - 8 * bytes); }

std::string MachinePlaceText(MACHINE_PLACE place);  // "0:3:0.0"

// A function that is not on the bus yet. The bus owns it from now on.
MACHINE_DEVICE* MachineMakeFunction(MACHINE_PLACE place, const MACHINE_MODEL* model,
                                    const MACHINE_IDENTITY& identity);
// Puts it on the bus and sets it up as the computer's firmware does.
void MachineInsertFunction(MACHINE_DEVICE* device);

// A function that neither configuration space nor the operating system shows, such as a virtual one
// in addresses that its port has given up, is never inserted. It answers in its open windows, in
// place of whoever else was there, and masters the bus while it has one. A mapping stays with the
// function that it found.
void MachineOpenHiddenWindow(MACHINE_DEVICE* device, uint32_t resource, uint64_t base,
                             uint64_t size);
void MachineCloseHiddenWindows(MACHINE_DEVICE* device);

// Frees the models' data, while all else that they may use still stands.
void MachineFreeModels();

bool MachineMastersBus(const MACHINE_DEVICE* device);
// How many interrupts the function has raised; null: all functions together.
uint64_t MachineInterruptCount(const MACHINE_DEVICE* device);

struct MACHINE_REGISTER_ADDRESS {
    MACHINE_DEVICE* Device = nullptr;  // null: nobody answers there
    uint32_t Resource = 0;
    uint64_t Offset = 0;
};
MACHINE_REGISTER_ADDRESS MachineDecodeMemory(uint64_t physical);

// I/O ports: the configuration ports, and the functions' own.
uint32_t MachineReadPort(uint64_t port, uint32_t bytes);
void MachineWritePort(uint64_t port, uint32_t bytes, uint32_t value);
