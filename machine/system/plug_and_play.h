// What the operating system has recorded about the PCI functions: their instance identifiers and
// their keys in the registry. Tests change those keys to play another system.
#pragma once
#include <cstdint>
#include <span>
#include <string>

#include "machine/model.h"

// Writes the function's keys, once it has its resources. A network function gets its base driver.
void MachineInstallDevice(const MACHINE_DEVICE* device);
// As if no driver had ever been found for it: only the firmware's resource list is left.
void MachineUninstallDriver(const MACHINE_DEVICE* device);

std::string MachineInstanceId(const MACHINE_DEVICE* device);  // "PCI\VEN_5456&DEV_..."
std::string MachineDeviceKey(const MACHINE_DEVICE* device);   // its path in the registry
std::string MachineDriverKey(const MACHINE_DEVICE* device);   // empty: no base driver is bound

// Of a network function: its GUID in braces, and the path "\\?\PCI#..." of its interface.
std::string MachineNetworkInstance(const MACHINE_DEVICE* device);
std::string MachineInterfacePath(const MACHINE_DEVICE* device);

// A resource list as the registry holds it: the ranges, then an interrupt unless `vector` is 0.
std::string MachineResourceList(std::span<const MACHINE_RESOURCE> ranges, uint32_t vector);
