#include "module5/link/brenq_dwql_loopback.h"

#include "adapter.h"
#include "module5/brenq_port_access.h"
#include "module5/hardware/brenq_port_registers.h"
#include "module5/phy/brenq_phy.h"
#include "vek/registers.h"

namespace {

struct PHY_REGISTER {
    uint32_t Device;
    uint32_t Number;
};

constexpr PHY_REGISTER LINE_CONTROL = {1, 0xE400};
constexpr uint16_t LINE_CONTROL_EXTERNAL_LOOPBACK = 0x8000;

constexpr PHY_REGISTER HOST_CONTROL = {4, 0xC444};
constexpr uint16_t HOST_CONTROL_LOOPBACK = 0x0800;
constexpr uint16_t HOST_CONTROL_10G = 0x0003;

constexpr PHY_REGISTER HOST_STATE = {4, 0xE812};
constexpr uint16_t HOST_STATE_READY = 0x3310;

constexpr PHY_REGISTER NEGOTIATION_STATE = {7, 1};
constexpr uint16_t NEGOTIATION_COMPLETE_WITH_LINK = 0x0024;

constexpr uint16_t kAllBits = 0xFFFF;
constexpr uint32_t kExternalLoopbackPolls = 10;
constexpr uint32_t kPhyLoopbackPolls = 5;
constexpr uint32_t kPollPauseMs = 1000;

// An operation under way; its traces begin with its name.
struct OPERATION {
    VEK_ADAPTER_HANDLE Handle;
    const char* Name;
    VEK_STATUS* Failure = nullptr;  // receives the access that failed
};

bool Succeeded(const OPERATION& operation, const char* callee, VEK_STATUS status) {
    if (status == VEK_SUCCESS) return true;
    if (operation.Failure != nullptr) *operation.Failure = status;
    VekDebugPrint(VEK_TRACE_LOOPBACK, "%s: %s failed with error: 0x%x - %s\n", operation.Name,
                  callee, status, VekDescribeStatus(status));
    return false;
}

bool ReadPhy(const OPERATION& operation, PHY_REGISTER reg, uint16_t* value) {
    return Succeeded(operation, "VekReadPhyRegister16Ex",
                     VekReadPhyRegister16Ex(operation.Handle, reg.Device, reg.Number, value));
}

bool WritePhy(const OPERATION& operation, PHY_REGISTER reg, uint16_t value) {
    return Succeeded(operation, "VekWritePhyRegister16Ex",
                     VekWritePhyRegister16Ex(operation.Handle, reg.Device, reg.Number, value));
}

bool SwitchExternalLoopback(const OPERATION& operation, bool on) {
    uint16_t control = 0;
    if (!ReadPhy(operation, LINE_CONTROL, &control)) return false;
    control &= ~LINE_CONTROL_EXTERNAL_LOOPBACK;
    return WritePhy(operation, LINE_CONTROL, control | (on ? LINE_CONTROL_EXTERNAL_LOOPBACK : 0));
}

bool KeepFirmwareAway(const OPERATION& operation, bool away) {
    return Succeeded(operation, "_VekBrenqSetPhyDebugMode",
                     _VekBrenqSetPhyDebugMode(operation.Handle, away, away));
}

// Also after a failure to switch the loopback off, or the port would stay without a link for good.
bool HandBackToFirmware(const OPERATION& operation, bool switched_off) {
    return KeepFirmwareAway(operation, false) && switched_off;
}

bool IsMet(const OPERATION& operation, const char* ordinal, bool condition) {
    if (condition) return true;
    VekDebugPrint(VEK_TRACE_LOOPBACK, "%s: %s condition does not met\n", operation.Name, ordinal);
    return false;
}

bool PhyShows(const OPERATION& operation, const char* ordinal, PHY_REGISTER reg, uint16_t mask,
              uint16_t bits) {
    uint16_t value = 0;
    return ReadPhy(operation, reg, &value) && IsMet(operation, ordinal, (value & mask) == bits);
}

bool IsOnAndReady(const OPERATION& operation, PHY_REGISTER control, uint16_t loopback) {
    return PhyShows(operation, "1st", control, loopback, loopback) &&
           PhyShows(operation, "2nd", HOST_STATE, kAllBits, HOST_STATE_READY);
}

bool BringLinkUp(VEK_ADAPTER_HANDLE handle, bool (*is_enabled)(VEK_ADAPTER_HANDLE, VEK_STATUS*),
                 uint32_t polls) {
    (void)_VekBrenqWriteRegisterViaAdminQ(handle, _VekBrenqPortRegister(handle, BRENQ_MAC_SETUP),
                                          BRENQ_MAC_SETUP_FOR_PHY_LOOPBACK);
    return VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, polls, kPollPauseMs * 1000,
                   [&] { return is_enabled(handle, nullptr); });
}

}  // namespace

bool _VekBrenqIsExternalLoopbackDwqlEnabled(VEK_ADAPTER_HANDLE handle, VEK_STATUS* failure) {
    const OPERATION operation = {handle, __func__, failure};
    if (!IsOnAndReady(operation, LINE_CONTROL, LINE_CONTROL_EXTERNAL_LOOPBACK) ||
        !PhyShows(operation, "3rd", NEGOTIATION_STATE, NEGOTIATION_COMPLETE_WITH_LINK,
                  NEGOTIATION_COMPLETE_WITH_LINK)) {
        return false;
    }
    VekDebugPrint(VEK_TRACE_LOOPBACK, "%s: INFO external loopback set\n", __func__);
    return true;
}

bool _VekBrenqEnableExternalLoopbackDwql(VEK_ADAPTER_HANDLE handle) {
    const OPERATION operation = {handle, __func__};
    return KeepFirmwareAway(operation, true) && SwitchExternalLoopback(operation, true) &&
           BringLinkUp(handle, _VekBrenqIsExternalLoopbackDwqlEnabled, kExternalLoopbackPolls);
}

bool _VekBrenqDisableExternalLoopbackDwql(VEK_ADAPTER_HANDLE handle) {
    const OPERATION operation = {handle, __func__};
    return HandBackToFirmware(operation, SwitchExternalLoopback(operation, false));
}

bool _VekBrenqIsPhyLoopbackDwqlEnabled(VEK_ADAPTER_HANDLE handle, VEK_STATUS* failure) {
    const OPERATION operation = {handle, __func__, failure};
    if (!IsOnAndReady(operation, HOST_CONTROL, HOST_CONTROL_LOOPBACK)) return false;
    uint32_t link = 0;
    const VEK_STATUS status = _VekBrenqReadRegisterViaAdminQ(
        handle, _VekBrenqPortRegister(handle, BRENQ_LINK_STATUS), &link);
    const bool up =
        GetBits(link, BRENQ_LINK_STATUS_UP) != 0 || GetBits(link, BRENQ_LINK_STATUS_FAST) != 0;
    if (!Succeeded(operation, "VekReadPhyRegister16Ex", status) || !IsMet(operation, "3rd", up)) {
        return false;
    }
    VekDebugPrint(VEK_TRACE_LOOPBACK, "%s: INFO PHY loopback set\n", __func__);
    return true;
}

bool _VekBrenqEnablePhyLoopbackDwql(VEK_ADAPTER_HANDLE handle) {
    const OPERATION operation = {handle, __func__};
    return KeepFirmwareAway(operation, true) &&
           WritePhy(operation, HOST_CONTROL, HOST_CONTROL_LOOPBACK | HOST_CONTROL_10G) &&
           BringLinkUp(handle, _VekBrenqIsPhyLoopbackDwqlEnabled, kPhyLoopbackPolls);
}

bool _VekBrenqDisablePhyLoopbackDwql(VEK_ADAPTER_HANDLE handle) {
    const OPERATION operation = {handle, __func__};
    return HandBackToFirmware(operation, WritePhy(operation, HOST_CONTROL, 0));
}
