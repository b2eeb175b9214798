#include "module3/lorvex_life_cycle.h"

#include <algorithm>

#include "adapter.h"
#include "module3/hardware/common/lorvex_registers.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/link/lorvex_link_control.h"
#include "module3/link/lorvex_loopback.h"
#include "module3/lorvex_adapter.h"
#include "module3/traffic/lorvex_fifo_modes.h"
#include "module3/traffic/lorvex_queues.h"
#include "module3/traffic/lorvex_receive_setup.h"
#include "module3/traffic/lorvex_ring_resources.h"
#include "registers/repeated_write.h"
#include "traffic/shared_word.h"
#include "traffic/transmit_buffers.h"

namespace {

constexpr uint32_t EXTENDED_CTRL_IN_USE = 1u << 28;

constexpr uint32_t INTERRUPT_CAUSES = 0x800;  // cleared by reading
constexpr uint32_t INTERRUPT_AUTO_CLEAR = 0x810;
constexpr uint32_t INTERRUPT_MASK_SET = 0x880;
constexpr uint32_t INTERRUPT_MASK_CLEAR = 0x888;
constexpr uint32_t INTERRUPT_PENDING_CLEAR = 0x1'1068;

constexpr REGISTER_STEP kMaskInterrupts[] = {
    Write(INTERRUPT_AUTO_CLEAR, 0), Delay(1), Write(INTERRUPT_MASK_CLEAR, UINT32_MAX),  Delay(1),
    Read(INTERRUPT_CAUSES),         Delay(1), Write(INTERRUPT_PENDING_CLEAR, 0xF'FFFF), Delay(1),
};

constexpr VEK_CAPABILITY_MASK kOffloadsAfterReset = 0x50;
constexpr VEK_CAPABILITY_MASK kCapabilitiesWithNoSnoop =
    VEK_CAPABILITY_CTSL2 | VEK_CAPABILITY_CTSL3 | VEK_CAPABILITY_SIA;

constexpr uint32_t kLinkResetPolls = 10;
constexpr uint32_t kAfterLinkResetMs = 50;
constexpr uint32_t kFixedLinkResetMs = 1000;

bool IsForTraffic(VEK_ADAPTER_HANDLE handle) {
    return (handle->InitFlags & VEK_INIT_TRANSMIT_RECEIVE) != 0;
}

VEK_STATUS BuildRings(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status = _VekLorvexAllocateTransmitResources(handle, LORVEX_DEFAULT_COUNT, 0);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_START,
                               "VekLorvexStartAdapter failed to allocate TX resources\n");
    }
    status = _VekLorvexAllocateReceiveResources(handle, LORVEX_DEFAULT_COUNT, 0);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_START,
                               "VekLorvexStartAdapter failed to allocate RX resources\n");
    }
    VekDebugPrint(VEK_TRACE_START,
                  "Setting up tx/rx resources and programming HW descriptor ring locations\n");
    return VekTraceFailure(_VekLorvexSetupRings(handle), VEK_TRACE_START,
                           "VekLorvexStartAdapter setup TX and RX resources failed\n");
}

VEK_STATUS SetUpTrafficRegisters(VEK_ADAPTER_HANDLE handle) {
    const VEK_LORVEX_ADAPTER_INTERFACE* area = _VekLorvexInterface(handle);
    (void)_VekLorvexSetTxFifoSize(handle, area->TxFifoMode);
    (void)_VekLorvexSetRxFifoSize(handle, area->RxFifoMode);
    VekDebugPrint(VEK_TRACE_START, "Setup tx and rx defaults\n");
    const VEK_STATUS status = VekLorvexSetupTxDefaults(handle);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_START, "VekLorvexSetupTxDefaults failed\n");
    }
    // The start has emptied the table of VLANs.
    if (area->FiltersVlans) (void)_VekLorvexSetVlanFilter(handle, 1);
    return VekTraceFailure(VekLorvexSetupRxDefaults(handle), VEK_TRACE_START,
                           "VekLorvexSetupRxDefaults failed\n");
}

VEK_STATUS Start(VEK_ADAPTER_HANDLE handle) {
    _VekLorvexAllowBusMastering(handle);
    const bool started = lorvex_start_hw(_VekLorvexHw(handle)) == LORVEX_SUCCESS;
    if (IsForTraffic(handle)) {
        const VEK_STATUS status = BuildRings(handle);
        if (status != VEK_SUCCESS) return status;
        if (started) return SetUpTrafficRegisters(handle);
    }
    VekDebugPrint(VEK_TRACE_START, "Skipping TX/RX register setup.\n");
    return started ? VEK_SUCCESS : VEK_HARDWARE_FAILURE;
}

void ResetLinkLogic(VEK_ADAPTER_HANDLE handle) {
    (void)_VekChangeMacRegister32(handle, LORVEX_CTRL, 0, LORVEX_CTRL_LINK_RESET);
    VekDelayMilliseconds(1);
    (void)VekPoll(POLL_ORDER::PAUSE_THEN_READ, kLinkResetPolls, 1, [&] {
        return (_VekReadMacRegister32Value(handle, LORVEX_CTRL) & LORVEX_CTRL_LINK_RESET) == 0;
    });
    VekDelayMilliseconds(kAfterLinkResetMs);
    (void)_VekLorvexInitializePhy(handle);
}

void ResetHardware(VEK_ADAPTER_HANDLE handle) {
    lorvex_hw* hw = _VekLorvexHw(handle);
    hw->phy.module_check_pending = true;
    if (handle->MacType < VEK_MAC_V344) ResetLinkLogic(handle);
    hw->phy.reset_despite_overtemp = true;
    hw->reset_without_link_check = VekIsManageabilityEnabled(handle) != 1;
    (void)lorvex_reset_hw(hw);
    _VekLorvexInterface(handle)->QueuesOn = {};
    if (hw->phy.type == LORVEX_PHY_EXTERNAL_T) {
        (void)lorvex_setup_phy_link_speed(hw, LORVEX_SPEED_10G | LORVEX_SPEED_1G, false);
    }
    hw->phy.reset_despite_overtemp = false;
    if (hw->mac.fixed_link_platform) VekDelayMilliseconds(kFixedLinkResetMs);
}

void ResetTrafficState(VEK_ADAPTER_HANDLE handle) {
    (void)_VekLorvexResetTransmitRings(handle);
    handle->EnabledOffloads = kOffloadsAfterReset;
    (void)VekSetCurrentTxQueue(handle, 0);
    (void)VekSetCurrentRxQueue(handle, 0);
    if (IsForTraffic(handle)) (void)_VekLorvexSetExtendedControlFlag(handle, 1);

    VEK_LORVEX_ADAPTER_INTERFACE* area = _VekLorvexInterface(handle);
    VekStoreShared(area->CurrentTxQueue, 0);
    VekStoreShared(area->CurrentRxQueue, 0);
    area->RxFifoMode = 0;
    area->TxFifoMode = 0;
    area->FiltersVlans = false;
    _VekLorvexSetMemorySizes(area, handle->MacType);
    handle->HardwareInitialized = 0;
}

}  // namespace

VEK_STATUS VekLorvexStartAdapter(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    lorvex_hw* hw = _VekLorvexHw(handle);
    if (!hw->adapter_stopped) return VEK_SUCCESS;
    const VEK_STATUS status = Start(handle);
    // Else the next start would take the adapter for running.
    if (status != VEK_SUCCESS && !hw->adapter_stopped) (void)lorvex_stop_adapter(hw);
    return status;
}

VEK_STATUS _VekLorvexStopAdapter(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    (void)lorvex_stop_adapter(_VekLorvexHw(handle));
    _VekLorvexInterface(handle)->QueuesOn = {};
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexResetAdapter(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    ResetHardware(handle);
    ResetTrafficState(handle);
    const VEK_STATUS status = VekStartAdapter(handle);
    _VekLorvexInitializeLinkSettings(handle, &handle->LinkSettings);
    (void)_VekLorvexApplyLinkLoopback(handle, &handle->LinkSettings);
    if ((VekGetAdapterCapabilities(handle) & kCapabilitiesWithNoSnoop) != 0) {
        (void)VekSetNoSnoop(handle, 0);
    }
    return status;
}

VEK_STATUS _VekLorvexVfResetAdapter(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }

VEK_STATUS _VekLorvexResetPhy(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    VekDebugPrint(VEK_TRACE_START, "Calling into shared code to reset the PHY\n");
    uint32_t depth = 0;
    (void)VekPushDebugPrintMaskIfEnabled(VEK_TRACE_START, VEK_TRACE_HARDWARE_CODE, &depth, 1);
    lorvex_hw* hw = _VekLorvexHw(handle);
    hw->phy.reset_despite_overtemp = true;
    const lorvex_status status = lorvex_reset_phy(hw);
    hw->phy.reset_despite_overtemp = false;
    VekPopDebugPrintMaskIfEnabled(VEK_TRACE_START, depth);

    if (status == LORVEX_SUCCESS) return VEK_SUCCESS;
    return status == LORVEX_NOT_IMPLEMENTED ? VEK_NOT_IMPLEMENTED : VEK_ADAPTER_RESET_FAILED;
}

VEK_STATUS _VekLorvexSetInterrupts(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (enable == 1) {
        (void)VekWriteMacRegister32(handle, INTERRUPT_MASK_SET, UINT32_MAX);
    } else {
        for (const REGISTER_STEP& step : kMaskInterrupts) (void)VekPlayRegisterStep(handle, step);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexSetExtendedControlFlag(VEK_ADAPTER_HANDLE handle, uint8_t set) {
    return _VekChangeMacRegister32(handle, LORVEX_EXTENDED_CTRL, EXTENDED_CTRL_IN_USE,
                                   set == 1 ? EXTENDED_CTRL_IN_USE : 0);
}

VEK_STATUS _VekLorvexResetTransmitRings(VEK_ADAPTER_HANDLE handle) {
    (void)_VekResetTransmitBuffers(handle);  // fails only when there are none
    return VEK_SUCCESS;
}
