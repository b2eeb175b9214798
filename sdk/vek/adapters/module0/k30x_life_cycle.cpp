#include "module0/k30x_life_cycle.h"

#include "module0/eeprom/k30x_eeprom_detection.h"
#include "module0/hardware/common/dovra_start_up.h"
#include "module0/hardware/dovra_api.h"
#include "module0/hardware/k365/dovra_K365_registers.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_link.h"
#include "module0/k30x_adapter.h"
#include "module0/k30x_identity.h"
#include "module0/k30x_packet_buffer_split.h"
#include "module0/k30x_register_access.h"
#include "module0/k30x_set_up.h"
#include "module0/link/k30x_link_registers.h"
#include "module0/link/k30x_link_settings.h"
#include "module0/link/k30x_loopback.h"
#include "module0/link/k30x_power.h"
#include "module0/phy/k30x_phy.h"
#include "module0/traffic/k30x_rings.h"
#include "module0/traffic/k30x_units.h"
#include "vek/link.h"

namespace {

constexpr uint32_t INTERRUPT_MASK_SET = 0x00D0;
constexpr uint32_t K302_INTERRUPTS = 0xFFFF'FFF7;
constexpr uint32_t EXTENDED_INTERRUPT_MASK_CLEAR = 0x1528;
constexpr uint32_t PENDING_VECTORS_CLEAR = 0x5B68;  // a bit for each MSI-X vector
constexpr uint32_t K364_VECTORS = 0x1F;
constexpr uint32_t K365_VECTORS = 0x3FF;
constexpr uint32_t K366_VECTORS = 0x1FF'FFFF;

constexpr uint32_t MANC_DRIVER_LOADED = 0x0800'0000;
constexpr uint32_t SWSM_DRIVER_LOADED = 0x8;
constexpr uint32_t CTRL_EXT_DRIVER_LOADED = 0x1000'0000;
constexpr uint32_t CTRL_EXT_SERIAL_LINK = 0x0080'0000;  // SGMII or SerDes

constexpr uint32_t ZWBR_EXTENDED_NVM = 0x5BBC;
constexpr uint32_t ZWBR_EXTENDED_NVM_AT_START = 0x2000;
constexpr uint32_t TARC_THREE_REQUESTS = 0x1000'0000;
constexpr uint32_t TARC_TWO_REQUESTS = 0x2000'0000;

constexpr uint32_t K390_FIFO = 0x1'0000;
constexpr uint32_t K390_FIFO_BYTES = 0x8000;

constexpr uint32_t GENERAL_INTERRUPT_CONTROL = 0x1514;
constexpr uint32_t GENERAL_INTERRUPT_MULTIPLE_VECTORS = 0x10;
constexpr uint32_t FIRST_TRANSMIT_QUEUE_CONTROL = 0xE028;
constexpr uint32_t FIRST_RECEIVE_QUEUE_CONTROL = 0xC028;
constexpr BIT_FIELD QUEUE_WRITE_BACK_THRESHOLD = Bits(20, 16);

constexpr struct {
    uint32_t Register;
    const char* Name;
} kVectorAllocations[] = {{0x1700, "IVAR0"}, {0x1704, "IVAR1"}, {0x1740, "MISC IVAR_MISC"}};

constexpr uint32_t kDefaultCount = UINT32_MAX;
constexpr VEK_INIT_FLAGS kPurposeFlags = 0xFF00'0000;

constexpr uint32_t kStopMs = 500;
constexpr uint32_t kAfterResetMs = 5;
constexpr uint32_t kNvmReloadMs = 10;
constexpr uint32_t kPhyDetectionTries = 1000;

bool IsForTraffic(VEK_ADAPTER_HANDLE handle) {
    return (handle->InitFlags & VEK_INIT_TRANSMIT_RECEIVE) != 0;
}

// Whoever opens an adapter with one of these three sets of flags takes its hardware as it is.
bool StartInitializesHardware(VEK_ADAPTER_HANDLE handle) {
    const VEK_INIT_FLAGS purpose = handle->InitFlags & kPurposeFlags;
    return purpose != 0 && purpose != VEK_INIT_TRANSMIT_RECEIVE &&
           purpose != (VEK_INIT_TRANSMIT_RECEIVE | VEK_INIT_FLASH | VEK_INIT_EXCLUSIVE);
}

VEK_STATUS SetUpRings(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status = _VekK30xAllocateTransmitQueues(handle, kDefaultCount, 0);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_START,
                               "_VekK30xStartAdapter failed to allocate TX resources\n");
    }
    status = _VekK30xAllocateDefaultReceiveQueue(handle, kDefaultCount, 0);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_START,
                               "_VekK30xStartAdapter failed to allocate RX resources\n");
    }
    (void)_VekK30xApplyStartTimeSettings(handle);
    return VekTraceFailure(_VekK30xSetupTransmitReceiveStructures(handle), VEK_TRACE_START,
                           "_VekK30xStartAdapter setup TX and RX resources\n");
}

// The resets of these controllers depend on their PHY.
void DetectPhyBeforeReset(VEK_ADAPTER_HANDLE handle) {
    const dovra_phy_info& phy = _VekK30xHw(handle)->phy;
    if (handle->MacType == K30X_K390) {
        if (phy.type == dovra_phy_unknown) {
            VekDebugPrint(VEK_TRACE_START, "Entering ywt2-yarrowe PHY detection.\n");
            const K30X_EXTRA_TRACE trace(VEK_TRACE_START, VEK_TRACE_HARDWARE_CODE);
            (void)_VekK30xInitPhyParamsIfNeeded(handle);
        }
        VekDebugPrint(VEK_TRACE_START, "Ending ywt2-yarrowe PHY detection, phy type = %d.\n",
                      phy.type);
    }
    if (!K30xIsOneOf(handle->MacType, K30X_ZWB1, K30X_ZWB2, K30X_ZWBD, K30X_ZWBR)) return;
    for (uint32_t tries = 0; tries < kPhyDetectionTries && phy.type == dovra_phy_unknown; ++tries) {
        VekDebugPrint(VEK_TRACE_START, "ZWB Phy not detected, detect try #%d\n", tries);
        (void)_VekK30xInitPhyParamsIfNeeded(handle);
        VekDelayMilliseconds(1);
    }
}

void ResetLinkSide(VEK_ADAPTER_HANDLE handle) {
    const dovra_phy_info& phy = _VekK30xHw(handle)->phy;
    if (phy.id != 0) {
        (void)_VekK30xResetPhy(handle);
    } else if (handle->MacType == K30X_K361 && phy.media_type != dovra_media_copper) {
        _VekK30xWriteRegister(handle, K30X_SERDES_CONTROL, K30X_SERDES_NORMAL);
    }
}

// Sets up what depends on the medium if the reset has found a module in the empty cage.
void FollowMedia(VEK_ADAPTER_HANDLE handle, uint32_t old_media) {
    if (_VekK30xGetMediaType(handle) == old_media) return;
    _VekK30xLinkSettingsToSharedCode(_VekK30xGetDefaultLinkSettings(handle, &handle->LinkSettings),
                                     _VekK30xHw(handle));
    if (!IsForTraffic(handle)) _VekK30xInstallPhyOverrides(handle);
}

void WorkAroundFirstK461(VEK_ADAPTER_HANDLE handle) {
    _VekK30xSetBits(handle, GENERAL_INTERRUPT_CONTROL, GENERAL_INTERRUPT_MULTIPLE_VECTORS);
    for (const auto& allocation : kVectorAllocations) {
        if (_VekReadMacRegister32Value(handle, allocation.Register) == 0) continue;
        VekDebugPrint(VEK_TRACE_START, "[CRDL WO]  %s not set to 0\n", allocation.Name);
    }
    for (const uint32_t control : {FIRST_TRANSMIT_QUEUE_CONTROL, FIRST_RECEIVE_QUEUE_CONTROL}) {
        (void)VekPlayRegisterStep(handle, Update(control, QUEUE_WRITE_BACK_THRESHOLD, 2));
    }
}

void WorkAroundAfterReset(VEK_ADAPTER_HANDLE handle) {
    const VEK_MAC_TYPE index = handle->MacType;
    if (index == K30X_K390) {
        VekDebugPrint(VEK_TRACE_START, "Zeroing YWT-2 FIFO by writing zeroes through all of it\n");
        for (uint32_t offset = 0; offset < K390_FIFO_BYTES; offset += 4) {
            _VekK30xWriteRegister(handle, K390_FIFO + offset, 0);
        }
    }
    if (index == K30X_K330 &&
        (_VekReadMacRegister32Value(handle, DOVRA_CTRL_EXT) & CTRL_EXT_SERIAL_LINK) != 0) {
        (void)_VekK30xChangeRegister(handle, DOVRA_PCS_LINK_CONTROL, K30X_PCS_NEGOTIATION_TIMEOUT,
                                     K30X_PCS_NEGOTIATE);
    }
    if (K30xIsOneOf(index, K30X_ZWB1, K30X_ZWB2)) {
        VekDebugPrint(VEK_TRACE_START, "ResetAdapter: Disabling K1\n");
        (void)dovra_configure_k1_qxv8lan(_VekK30xHw(handle), false);
    }
    if (K30xIsOneOf(index, K30X_ZWB2, K30X_ZWBD, K30X_ZWBR)) {
        VekDebugPrint(VEK_TRACE_START, "ResetAdapter: ZWB2 disabling LinkSec\n");
        (void)_VekK30xSetJumboFrameWorkaround(handle, 1);
    }
    if (index >= K30X_K461 && handle->Ids.RevisionId == 0) WorkAroundFirstK461(handle);
}

void MaskInterrupts(VEK_ADAPTER_HANDLE handle) {
    const VEK_MAC_TYPE index = VekGetMacType(handle);
    _VekK30xWriteRegister(handle, DOVRA_INTERRUPT_MASK_CLEAR,
                          index == K30X_K302 ? K302_INTERRUPTS : DOVRA_ALL_INTERRUPTS);
    if (index == K30X_K364) _VekK30xWriteRegister(handle, PENDING_VECTORS_CLEAR, K364_VECTORS);
    if (index < K30X_K365) return;
    _VekK30xWriteRegister(handle, EXTENDED_INTERRUPT_MASK_CLEAR, DOVRA_ALL_INTERRUPTS);
    _VekK30xWriteRegister(handle, PENDING_VECTORS_CLEAR,
                          index == K30X_K365 ? K365_VECTORS : K366_VECTORS);
}

}  // namespace

VEK_STATUS _VekK30xStartAdapter(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (handle->Stopped == 0) {
        VekDebugPrint(VEK_TRACE_START,
                      "Adapter is already started, exiting _VekK30xStartAdapter\n");
        return VEK_SUCCESS;
    }
    (void)_VekK30xStopAdapter(handle);
    const bool initialized = StartInitializesHardware(handle) && _VekK30xInitHardware(handle);
    if (IsForTraffic(handle)) {
        const VEK_STATUS status = SetUpRings(handle);
        if (status != VEK_SUCCESS) return status;
        if (initialized) {
            VekDebugPrint(VEK_TRACE_START,
                          "Setting up tx/rx defaults by writing to several tx and rx registers\n");
            (void)_VekK30xSetupTransmitControl(handle);
            (void)_VekK30xSetupDefaultReceiveControl(handle);
        }
    }
    handle->Stopped = 0;
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xStopAdapter(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    VekDebugPrint(VEK_TRACE_START,
                  "Stopping the transmit unit, receive unit, and masking off interrupts\n");
    (void)_VekK30xSetTransmitUnit(handle, 0);
    (void)_VekK30xSetReceiveUnit(handle, 0);
    (void)_VekK30xSetInterrupts(handle, 0);
    handle->Stopped = 1;
    VekDelayMilliseconds(kStopMs);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xResetAdapter(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    VEK_K30X_ADAPTER_INTERFACE* k30x = _VekK30xInterface(handle);
    (void)_VekK30xStopAdapter(handle);
    _VekK30xEndLoopback(handle);
    ResetLinkSide(handle);

    handle->EnabledOffloads = handle->Capabilities & K30X_OFFLOADS_AFTER_RESET;
    (void)VekSetCurrentTxQueue(handle, 0);
    (void)VekSetCurrentRxQueue(handle, 0);
    _VekK30xLinkSettingsToSharedCode(_VekK30xGetDefaultLinkSettings(handle, &handle->LinkSettings),
                                     &k30x->Hw);
    k30x->Hw.mac.get_link_status = false;
    handle->HardwareInitialized = 0;
    k30x->LoopbackMode = VEK_LOOPBACK_NONE;

    const VEK_STATUS status = VekStartAdapter(handle);
    WorkAroundAfterReset(handle);
    return status;
}

VEK_STATUS _VekK30xSkipReset(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }

VEK_STATUS _VekK30xSetInterrupts(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (enable == 1) _VekK30xWriteRegister(handle, INTERRUPT_MASK_SET, DOVRA_ALL_INTERRUPTS);
    if (enable == 0) MaskInterrupts(handle);
    return VEK_SUCCESS;
}

bool _VekK30xInitHardware(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_START);
    if (handle->HardwareInitialized != 0) {
        VekDebugPrint(VEK_TRACE_START,
                      "Initialization skipped because NIC is already initialized.\n");
        return true;
    }
    dovra_hw* hw = _VekK30xHw(handle);
    VekDebugPrint(VEK_TRACE_START, "Reading MAC Address from shared code\n");
    (void)_VekK30xReadAdapterMacAddress(handle, hw->mac.perm_addr);
    if ((handle->InitFlags & VEK_INIT_PCI_COMMAND) != 0) {
        VekDebugPrint(VEK_TRACE_START, "Enabling PCI command register (PCI writes)\n");
        _VekK30xEnablePciCommand(handle);
    }
    (void)_VekK30xGetBusInfo(handle);
    const uint32_t media = _VekK30xGetMediaType(handle);
    (void)_VekK30xPerformHardwareReset(handle, K30X_RESET_AT_START);
    FollowMedia(handle, media);
    VekDelayMilliseconds(kAfterResetMs);

    const K30X_EXTRA_TRACE trace(VEK_TRACE_START, VEK_TRACE_HARDWARE_CODE);
    // This controller has a PHY on its fiber and SerDes links, too, and they are set up through it.
    if (handle->MacType == K30X_K305 && _VekK30xGetMediaType(handle) != VEK_MEDIA_COPPER) {
        (void)_VekK30xInitPhyParamsIfNeeded(handle);
    }
    (void)dovra_init_hw(hw);
    if (hw->phy.id == VEK_PHY_ID_M88_DC0) (void)dovra_power_up_phy(hw);
    (void)_VekK30xSetReceiveUnit(handle, 0);
    _VekK30xSetupPhyScript(handle);
    if (_VekK30xGetMediaType(handle) == VEK_MEDIA_FIBER && handle->MacType >= K30X_K305) {
        (void)_VekK30xInitPhyParamsIfNeeded(handle);
    }
    handle->HardwareInitialized = 1;
    return true;
}

VEK_STATUS _VekK30xPerformHardwareReset(VEK_ADAPTER_HANDLE handle, uint8_t mode) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_START);
    DetectPhyBeforeReset(handle);
    {
        const K30X_EXTRA_TRACE trace(VEK_TRACE_START, VEK_TRACE_HARDWARE_CODE);
        (void)dovra_reset_hw(_VekK30xHw(handle));
        _VekK30xInterface(handle)->HasFunctions = false;
        (void)_VekK30xResetTransmitBufferState(handle);
        if (handle->ResetFlag == 0) (void)_VekK30xRepartitionFifo(handle, K30X_FIFO_DEFAULT);
        if (IsForTraffic(handle)) (void)_VekK30xSetDriverLoaded(handle, 1);
    }
    if ((mode == K30X_RESET_AT_RELEASE || handle->HardwareInitialized == 0) &&
        handle->MacType != K30X_K365) {
        VekDebugPrint(VEK_TRACE_START, "Performing EEPROM reload using extended ctrl register\n");
        _VekK30xSetBits(handle, DOVRA_CTRL_EXT, DOVRA_CTRL_EXT_RELOAD_NVM);
        VekDelayMilliseconds(kNvmReloadMs);
    }
    VekDebugPrint(VEK_TRACE_START, "Updating the EECD register for EEPROM type after the reset\n");
    _VekK30xUpdateEecdForEepromType(handle);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xSetDriverLoaded(VEK_ADAPTER_HANDLE handle, uint8_t loaded) {
    const auto put = [&](uint32_t reg, uint32_t bit) {
        return _VekK30xChangeRegister(handle, reg, bit, loaded == 1 ? bit : 0);
    };
    const VEK_MAC_TYPE index = handle->MacType;
    if (index <= K30X_K305) return VEK_SUCCESS;
    if (K30xIsOneOf(index, K30X_K301, K30X_K307)) return put(DOVRA_MANC, MANC_DRIVER_LOADED);
    if (K30xIsOneOf(index, K30X_K363, K30X_K364)) return put(DOVRA_SWSM, SWSM_DRIVER_LOADED);
    return put(DOVRA_CTRL_EXT, CTRL_EXT_DRIVER_LOADED);
}

VEK_STATUS _VekK30xApplyStartTimeSettings(VEK_ADAPTER_HANDLE handle) {
    if (_VekK30xHw(handle)->mac.type != dovra_zwb_rqk) return VEK_SUCCESS;
    _VekK30xSetBits(handle, ZWBR_EXTENDED_NVM, ZWBR_EXTENDED_NVM_AT_START);
    return _VekK30xChangeRegister(handle, DOVRA_TARC[0], TARC_THREE_REQUESTS, TARC_TWO_REQUESTS);
}
