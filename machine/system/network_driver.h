// The base network driver of each adapter: its devices, its management methods, and what a test
// lets it accept. Its state belongs to the process. It never touches the adapter's registers.
#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "machine/model.h"

enum class MACHINE_NETWORK_ROUTE { NONE, QUERY_BY_GUID, QUERY_BY_PATH, CONTROL_DEVICE, MANAGEMENT };

struct MACHINE_NETWORK_DRIVER {
    bool OpensByGuid = true;
    bool OpensByPath = true;
    bool AcceptsQueries = true;     // stop, start and link, on the adapter's device
    std::string ControlDeviceName;  // empty: it does not tell one; 252 bytes leave no terminator
    bool ControlDeviceOpens = true;
    bool ControlDeviceAccepts = true;
    bool AcceptsManagement = true;
    bool LinkUp = true;

    bool Running = true;
    uint32_t Stops = 0;
    uint32_t Starts = 0;
    MACHINE_NETWORK_ROUTE LastRoute = MACHINE_NETWORK_ROUTE::NONE;  // of a stop or a start
};
MACHINE_NETWORK_DRIVER& MachineNetworkDriver(const MACHINE_DEVICE* device);

// ---- For the platform

struct MACHINE_NETWORK_CHANNEL {
    const MACHINE_DEVICE* Device;
    MACHINE_NETWORK_ROUTE Route;
};

std::optional<MACHINE_NETWORK_CHANNEL> MachineOpenNetworkDevice(std::string_view name);
// The output of a control request; nothing when the driver refuses it.
std::optional<std::string> MachineNetworkRequest(MACHINE_NETWORK_CHANNEL channel, uint32_t code,
                                                 std::string_view input);

using MACHINE_MANAGEMENT_PARAMETERS = std::map<std::string, std::string>;

// The one method of a class; empty for a class that does not exist.
std::string_view MachineManagementMethod(std::string_view class_name);
bool MachineCallManagementMethod(std::string_view class_name, std::string_view instance_name,
                                 const MACHINE_MANAGEMENT_PARAMETERS& parameters);
