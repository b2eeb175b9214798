// The kernel driver as the operating system knows it: its file, its service, its users, and the
// in-use marks. All processes of a computer see the same.
#pragma once
#include <functional>

#include "machine/model.h"

constexpr char MACHINE_SYSTEM_DIRECTORY[] = "C:\\Windows\\system32";
constexpr char MACHINE_DRIVER_NAME[] = "VEK";  // of the service and of its device

// Whether the driver is installed and this is its file for one of the architectures.
bool MachineIsDriverFile(const char* path);

// No other process changes the service meanwhile. False: the change could not be stored.
bool MachineChangeService(const std::function<void(MACHINE_SERVICE& service)>& change);

// False: the service is not running. A process counts once, however often it opens the driver.
bool MachineOpenDriver();
void MachineCloseDriver();

// False: it is marked already, or (to make it available) the mark is another process's.
bool MachineMarkInUse(MACHINE_PLACE place, bool in_use);
bool MachineIsMarkedInUse(MACHINE_PLACE place);
