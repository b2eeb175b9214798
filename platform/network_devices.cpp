#include "platform/network_devices.h"

#include "machine/system/network_driver.h"

std::shared_ptr<PLATFORM_DEVICE> PlatformOpenNetworkDevice(const char* name) {
    const std::optional<MACHINE_NETWORK_CHANNEL> channel = MachineOpenNetworkDevice(name);
    if (!channel) return nullptr;
    return std::make_shared<PLATFORM_DEVICE>(PLATFORM_DEVICE{[channel](PLATFORM_CONTROL& control) {
        const std::optional<std::string> answer = MachineNetworkRequest(
            *channel, control.Code, {static_cast<const char*>(control.Input), control.InputSize});
        if (!answer) return ERROR_NOT_SUPPORTED;
        if (answer->size() > control.OutputSize) return ERROR_INSUFFICIENT_BUFFER;
        control.Returned =
            static_cast<DWORD>(answer->copy(static_cast<char*>(control.Output), answer->size()));
        return ERROR_SUCCESS;
    }});
}
