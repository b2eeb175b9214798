// Tests between adapters of this computer, and on virtual functions.
#include <optional>

#include "engine/lock_step.h"
#include "engine/stations.h"
#include "engine/test_steps.h"
#include "entry/parameter_sets.h"
#include "entry/test_frame.h"
#include "tulm/traffic_entries.h"

namespace {

constexpr VEK_INIT_FLAGS kOpenForEveryUse = 0xFF00'0000;

constexpr TULM_TXRX_PARAMETERS PeerParameters() {
    TULM_TXRX_PARAMETERS parameters =
        FeatureParameters(TULM_MIN_FRAME_SIZE, TULM_STANDARD_FRAME_SIZE);
    parameters.PacketSize = 0;
    parameters.ClearStatsCounts = false;
    parameters.PacketFormat = TULM_FORMAT_TEST_PACKET;
    parameters.GenerateRandomPayloadSize = true;
    parameters.AcceptBroadcastPackets = true;
    parameters.RestrictToExpectedSource = true;
    return parameters;
}

constexpr TULM_TXRX_PARAMETERS IovParameters() {
    TULM_TXRX_PARAMETERS parameters =
        LoopbackParameters(TULM_MIN_FRAME_SIZE, TULM_STANDARD_FRAME_SIZE);
    parameters.PacketsToSend = 500;
    parameters.DiagTestMaxMissingPackets = 10;
    parameters.ContinueOnMissingPacket = false;
    return parameters;
}

VEK_STATUS TestWithPeer(TULM_ADAPTER_NODE* adapter, TULM_ADAPTER_NODE* peer, TULM_STOP_WORD* stop) {
    const VEK_STATUS status = TulmInitializeAdapter(kOpenForEveryUse, peer);
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_ENTRY, "Error: adapter initialization failed\n");
        return status;
    }
    TULM_TXRX_PARAMETERS parameters = PeerParameters();
    return _TulmGenericTestPeerSenderResponder(adapter, peer, &parameters, stop);
}

void OpenVirtualFunction(TULM_ADAPTER_NODE* function, uint32_t index) {
    const uint32_t slot = function->Location.Slot;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " Found VF #%d at %d/%d.%d\n", index, PciBus(slot),
                  PciDevice(slot), PciFunction(slot));
    const VEK_STATUS status = TulmInitializeAdapter(kOpenForEveryUse, function);
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                      " Couldn't init VF adapter #%d. Failed code 0x%08x, %s", index, status,
                      VekDescribeStatus(status));
    }
}

VEK_STATUS NotReadyForIov(VEK_DEBUG_MASK category, const char* reason) {
    VekDebugPrint(category, "TulmTestIovTransmitAndReceive: %s\n", reason);
    return _TulmMakeStatus(TULM_ADAPTER_NOT_READY);
}

VEK_STATUS PrepareForIov(VEK_ADAPTER_HANDLE handle) {
    if (VekResetAdapter(handle) != VEK_SUCCESS) {
        return NotReadyForIov(VEK_TRACE_START, "Adapter reset failed");
    }
    if (VekSetTransmitUnit(handle, 1) != VEK_SUCCESS) {
        return NotReadyForIov(TULM_TRACE_PACKETS, "Could not enable transmit unit");
    }
    if (VekSetReceiveUnit(handle, 1) != VEK_SUCCESS) {
        return NotReadyForIov(TULM_TRACE_PACKETS, "Could not enable receive unit");
    }
    if (VekSetTxDescriptorType(handle, TULM_EXTENDED_DESCRIPTORS) != VEK_SUCCESS) {
        return NotReadyForIov(TULM_TRACE_PACKETS, "Could not set transmit descriptor type");
    }
    if (VekSetRxDescriptorType(handle, TULM_EXTENDED_DESCRIPTORS) != VEK_SUCCESS) {
        return NotReadyForIov(TULM_TRACE_PACKETS, "Could not set receive descriptor type");
    }
    return VEK_SUCCESS;
}

VEK_STATUS SendToItself(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    TULM_TXRX_PARAMETERS parameters = IovParameters();
    return _TulmGenericTestTransmitAndReceiveLockStep(adapter, &parameters, adapter->MacAddress, 0,
                                                      nullptr, stop);
}

VEK_STATUS RunIovTest(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    const VEK_STATUS status = PrepareForIov(adapter->VekHandle);
    if (status != VEK_SUCCESS) return status;
    if (SendToItself(adapter, stop) == VEK_SUCCESS) return VEK_SUCCESS;
    (void)VekResetAdapter(adapter->VekHandle);
    EnableUnits(adapter);  // the reset of a virtual function leaves them off
    return SendToItself(adapter, stop);
}

// For the adapters of the multi-adapter table.
struct SAVED_DESCRIPTIONS {
    SAVED_DESCRIPTIONS() {
        for (uint32_t i = 0; i < TulmGetMultiAdapterTxRxCount(); ++i)
            Rows[i].emplace(TulmGetMultiAdapterTxRxList()[i].Adapter);
    }

    std::optional<SAVED_DESCRIPTION> Rows[TULM_MAX_MULTI_ADAPTERS];
};

}  // namespace

VEK_STATUS TulmTestDualAdapterSenderResponder(TULM_ADAPTER_NODE* sender,
                                              TULM_ADAPTER_NODE* responder,
                                              TULM_TXRX_PARAMETERS* parameters,
                                              VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                              const uint8_t* data, TULM_STOP_WORD* stop) {
    if (sender == nullptr || responder == nullptr) return VEK_INVALID_PARAMETER;
    const SAVED_DESCRIPTION of_sender(sender), of_responder(responder);
    const SAVED_OFFLOADS sender_offloads(sender), responder_offloads(responder);
    return _TulmGenericTestDualAdapterSenderResponder(sender, responder, parameters, settings,
                                                      data_length, data, stop);
}

VEK_STATUS TulmTestPeerSenderResponder(TULM_ADAPTER_NODE* adapter, const VEK_DEVICE_LOCATION* peer,
                                       TULM_STOP_WORD* stop) {
    VekTraceEntry();
    VekDebugPrint(VEK_TRACE_ENTRY, "Test peer sender responder\n");
    if (adapter == nullptr || peer == nullptr || stop == nullptr) return VEK_INVALID_PARAMETER;
    auto* second = VekAllocate<TULM_ADAPTER_NODE>();
    if (second == nullptr) return VEK_INVALID_PARAMETER;
    (void)TulmCreateAdapterFromLocation(peer, second);
    const VEK_STATUS status = TestWithPeer(adapter, second, stop);
    (void)TulmReleaseAdapter(second);
    VekFreeMemory(second);
    return status;
}

VEK_STATUS TulmTestMultipleAdapterTxRx(TULM_TXRX_PARAMETERS* parameters,
                                       VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                       const uint8_t* data, TULM_STOP_WORD* stop) {
    if (TulmGetMultiAdapterTxRxCount() == 0) return _TulmMakeStatus(TULM_MULTI_ADAPTER_LIST_EMPTY);
    if (parameters == nullptr) return VEK_INVALID_PARAMETER;
    const SAVED_DESCRIPTIONS descriptions;
    return _TulmLaunchMultipleAdapterTxRx(parameters, settings, data_length, data, STOP_WORD(stop));
}

VEK_STATUS TulmTestMultipleAdapterExternalLoopback(TULM_TXRX_PARAMETERS* parameters,
                                                   uint32_t megabits_per_second,
                                                   TULM_STOP_WORD* stop) {
    if (stop != nullptr) *stop = 0;
    const SAVED_DESCRIPTIONS descriptions;
    return _TulmLaunchMultipleAdapterExternalLoopback(parameters, megabits_per_second, stop);
}

TULM_ADAPTER_LIST* TulmInitializeVirtualFunctionAdapters(TULM_ADAPTER_NODE* adapter,
                                                         uint32_t count) {
    if (adapter == nullptr) return nullptr;
    TULM_ADAPTER_LIST* list = nullptr;
    (void)TulmGenerateVirtualAdapterList(adapter->VekHandle, &list);
    uint32_t index = 0;
    for (TULM_ADAPTER_LIST* node = list; node != nullptr && index < count; node = node->Next) {
        OpenVirtualFunction(&node->Adapter, index++);
    }
    return list;
}

VEK_STATUS TulmTestIovTransmitAndReceive(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const SAVED_DESCRIPTION description(adapter);
    const SAVED_OFFLOADS offloads(adapter);
    const SAVED_DESCRIPTOR_TYPES types(adapter);
    const VEK_STATUS status = RunIovTest(adapter, STOP_WORD(stop));
    (void)VekStopAdapter(adapter->VekHandle);
    return status;
}
