/*
 * Plays the base network driver behind three kinds of device name and two management classes.
 * Opening a name yields a channel, the device with the route that found it, and a request on that
 * channel is checked against the route before it reads or changes the driver's state. Management
 * calls skip the channel and find the adapter by its registry name. All routes share one state per
 * device, and whether a driver is bound is looked up in the registry at each open and each
 * management call.
 */
#include "machine/system/network_driver.h"

#include <cstring>

#include "machine/system/firmware.h"
#include "machine/system/kernel_driver.h"
#include "machine/system/plug_and_play.h"
#include "machine/system/registry.h"

namespace {

using ROUTE = MACHINE_NETWORK_ROUTE;

constexpr uint32_t kQueryCode = 0x0017'0002;
constexpr uint32_t kRecordCode = 0x0017'2800;
constexpr size_t kRecordBytes = 20;
// The part of a record that is echoed; with the driver's eight bytes the answer is 20 bytes long
// again.
constexpr size_t kRecordAnswer = 12;

constexpr uint32_t kStop = 0xFF02'01F6;
constexpr uint32_t kStart = 0xFF02'01F5;
constexpr uint32_t kTellControlDevice = 0xFF02'01A9;
constexpr uint32_t kTellLink = 0x0001'0114;
constexpr size_t kLongestName = 252;

constexpr std::string_view kStopClass = "TavrLan_AdapterStop";
constexpr std::string_view kStartClass = "TavrLan_AdapterStart";

struct DRIVERS {
    std::map<const MACHINE_DEVICE*, MACHINE_NETWORK_DRIVER> ByDevice;
};

// Deleting the "Driver" value in the registry is enough to unbind a device.
bool IsBound(const MACHINE_DEVICE* device) {
    return MachineHasPower(device) && !MachineDriverKey(device).empty();
}

// Counts each request, even one that asks for the state the driver is already in.
void SetRunning(MACHINE_NETWORK_DRIVER& driver, bool running, ROUTE route) {
    driver.Running = running;
    ++(running ? driver.Starts : driver.Stops);
    driver.LastRoute = route;
}

// `answer` with the driver's eight bytes appended.
std::optional<std::string> Serve(MACHINE_NETWORK_DRIVER& driver, uint32_t question, ROUTE route,
                                 std::string answer) {
    if (question == kStop || question == kStart) {
        SetRunning(driver, question == kStart, route);
    } else if (question != kTellLink) {
        return std::nullopt;
    }
    // The number is 1 only for a link question while the link is down; a stop or a start appends
    // 0.
    MachineAppendNumber(answer, question == kTellLink && !driver.LinkUp, 8);
    return answer;
}

// The friendly name, and the description for an adapter without one.
std::string InstanceName(const MACHINE_DEVICE* device) {
    auto name = MachineRegistryValue(MachineDeviceKey(device), "FriendlyName");
    if (!name) name = MachineRegistryValue(MachineDriverKey(device), "DriverDesc");
    // c_str() ends the text at its stored zero, which would otherwise spoil the comparison with
    // the caller's name.
    return name ? name->Data.c_str() : "";
}

}  // namespace

// The first call for a device creates its state with the defaults. Map entries do not move, so the
// reference stays good when other devices are added.
MACHINE_NETWORK_DRIVER& MachineNetworkDriver(const MACHINE_DEVICE* device) {
    return MachinePart<DRIVERS>().ByDevice[device];
}

// Devices are tried in order, and for each the GUID, then the paths, then the control device; the
// first match sets the route. Names are compared with case.
std::optional<MACHINE_NETWORK_CHANNEL> MachineOpenNetworkDevice(std::string_view name) {
    const std::string devices = "\\\\.\\";
    for (const MACHINE_DEVICE* device : MachineDevices()) {
        if (!IsBound(device)) continue;
        const MACHINE_NETWORK_DRIVER& driver = MachineNetworkDriver(device);
        if (driver.OpensByGuid && name == devices + MachineNetworkInstance(device)) {
            return {{device, ROUTE::QUERY_BY_GUID}};
        }
        const std::string kernel_path = "\\\\" + MachineKernelPath(device).substr(2);
        if (driver.OpensByPath && (name == MachineInterfacePath(device) || name == kernel_path)) {
            return {{device, ROUTE::QUERY_BY_PATH}};
        }
        if (driver.ControlDeviceOpens && !driver.ControlDeviceName.empty() &&
            name == devices + driver.ControlDeviceName) {
            return {{device, ROUTE::CONTROL_DEVICE}};
        }
    }
    return std::nullopt;
}

std::optional<std::string> MachineNetworkRequest(MACHINE_NETWORK_CHANNEL channel, uint32_t code,
                                                 std::string_view input) {
    MACHINE_NETWORK_DRIVER& driver = MachineNetworkDriver(channel.Device);
    const bool by_record = channel.Route == ROUTE::CONTROL_DEVICE;
    uint32_t question = 0;
    // Each route has its own code and exact input size, 20 bytes for a record and 4 for a query;
    // the copy below relies on this check.
    if (code != (by_record ? kRecordCode : kQueryCode) ||
        input.size() != (by_record ? kRecordBytes : sizeof question)) {
        return std::nullopt;
    }
    std::memcpy(&question, input.data(), sizeof question);

    if (by_record) {
        if (!driver.ControlDeviceAccepts) return std::nullopt;
        return Serve(driver, question, channel.Route, std::string(input.substr(0, kRecordAnswer)));
    }
    // Answered before AcceptsQueries is looked at, so a driver that refuses queries still tells
    // its control device.
    if (question == kTellControlDevice && !driver.ControlDeviceName.empty()) {
        // A name of 251 characters just keeps its zero; at 252 the cut removes it.
        return (driver.ControlDeviceName + '\0').substr(0, kLongestName);
    }
    if (!driver.AcceptsQueries) return std::nullopt;
    return Serve(driver, question, channel.Route, "");
}

std::string_view MachineManagementMethod(std::string_view class_name) {
    if (class_name == kStopClass) return "WmiAdapterStop";
    return class_name == kStartClass ? "WmiAdapterStart" : "";
}

bool MachineCallManagementMethod(std::string_view class_name, std::string_view instance_name,
                                 const MACHINE_MANAGEMENT_PARAMETERS& parameters) {
    // Compared as whole maps, so a missing, extra or different parameter refuses the call.
    const MACHINE_MANAGEMENT_PARAMETERS expected = {{"Type", "1"}, {"Version", "1"}, {"Size", "4"}};
    if (parameters != expected) return false;
    for (const MACHINE_DEVICE* device : MachineDevices()) {
        if (!IsBound(device) || InstanceName(device) != instance_name) continue;
        MACHINE_NETWORK_DRIVER& driver = MachineNetworkDriver(device);
        // The first bound adapter with this name decides; a refusal does not pass the call on to
        // another of the same name.
        if (!driver.AcceptsManagement) return false;
        // Every class but the start class counts as a stop here, so the caller must have checked
        // the class name.
        SetRunning(driver, class_name == kStartClass, ROUTE::MANAGEMENT);
        return true;
    }
    return false;
}
