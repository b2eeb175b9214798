/*
 * Sends Fibre Channel frames through a loopback and checks that they arrive on the queue named in
 * their exchange identifier, with the right CRC behind them. The entry function starts the adapter
 * and enables the queues; TestModes then runs the legacy and the default steering mode, as far as
 * the adapter has them, and TestFrame does one round trip. FCOE_EXCHANGE carries the state from
 * step to step: Send stores the length and the CRC that CheckCrc later compares with what Receive
 * has taken.
 */
#include "generic/fcoe.h"

#include "engine/receive_checks.h"
#include "packets/fixed_frames.h"
#include "vek/device.h"

namespace {

constexpr VEK_MAC_TYPE kMacV344 = VekMakeMacType(VEK_MODULE_LORVEX, 3);
constexpr uint32_t kFramesPerPass = 1000;
constexpr uint32_t kQueues = 8;
constexpr uint32_t kTargetQueues = 7;

constexpr uint16_t PACKET_FCOE = 0x80;          // in VEK_ADAPTER_CONFIGURATION
constexpr uint32_t FROM_RESPONDER = 0x80'0000;  // in the frame control

// The V344 can be switched from its second revision on.
bool HasMode(const TULM_ADAPTER_NODE* adapter, bool legacy) {
    const VEK_MAC_TYPE type = VekGetMacType(adapter->VekHandle);
    if (type == kMacV344) return legacy || adapter->PciDevice.RevisionId != 0;
    // Types that compare below the V344 have legacy mode alone, those above it the default mode
    // alone, so they get one pass.
    return legacy == (type < kMacV344);
}

void SelectMode(const TULM_ADAPTER_NODE* adapter, bool legacy) {
    if (VekGetMacType(adapter->VekHandle) != kMacV344) return;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Testing FCoE in %s mode.", legacy ? "LEGACY" : "default");
    (void)VekSetFcoeLegacyMode(adapter->VekHandle, legacy);
}

// In legacy mode the hardware looks at the identifier that the receiver of the frame has given the
// exchange, else always at the originator's.
void NameQueue(uint8_t* header, uint32_t queue, bool from_responder, bool legacy) {
    const uint32_t control = Get32(header + FC_CONTROL);
    Put32(header + FC_CONTROL,
          from_responder ? control | FROM_RESPONDER : control & ~FROM_RESPONDER);
    // An originator's frame is received by the responder, so in legacy mode FC_RESPONDER is used;
    // the other three combinations use FC_ORIGINATOR.
    uint8_t* identifier = header + (legacy && !from_responder ? FC_RESPONDER : FC_ORIGINATOR);
    // The queue is ORed in, so the identifier's low three bits must be clear beforehand: 0x1230
    // with queue 5 gives 0x1235, but 0x1232 would give 0x1237, which names queue 7.
    Put16(identifier, Get16(identifier) | queue);
}

VEK_STATUS TestFrame(FCOE_EXCHANGE& exchange, uint8_t type, uint32_t queue, bool legacy) {
    if (TULM_HEADER_SLOT* slot = exchange.AddHeader(type))
        NameQueue(slot->Header, queue, type == TULM_HEADER_FCOE_CLASS2, legacy);
    // Send returns no status, so a frame that failed to leave shows up below as one not received.
    exchange.Send();
    const VEK_STATUS status = exchange.Receive(queue);
    if (status == VEK_SUCCESS) {
        return exchange.CheckCrc("\n_TulmGenericTestFcoeTxRxFeatures: Fcoe Crc does not match.\n");
    }
    return FailUnlessStopped(
        exchange.Stop, status,
        "_TulmGenericTestFcoeTxRxFeatures: No packet received in FCoE Rx Filter Test.\n"
        " FCoE Redirector did not forward to correct queue, or packet went to wrong "
        "queue.\n");
}

VEK_STATUS TestMode(FCOE_EXCHANGE& exchange, bool legacy) {
    exchange.Adapter->TestState = TULM_STATE_EXCHANGING;
    VEK_STATUS status = VEK_SUCCESS;
    for (const uint32_t type : {TULM_HEADER_FCOE_CLASS2, TULM_HEADER_FCOE}) {
        // The status is tested here too, so after a failure with the first type the second sends
        // no frame.
        for (uint32_t i = 0;
             i < kFramesPerPass && status == VEK_SUCCESS && !IsStopped(exchange.Stop); ++i) {
            // 1000 frames over 7 queues: queues 0 to 5 get 143 each and queue 6 gets 142. Queue 7
            // is enabled but gets none.
            status = TestFrame(exchange, type, i % kTargetQueues, legacy);
        }
    }
    return status;
}

// `status` is that of the set-up; after a failure no frame is sent.
VEK_STATUS TestModes(FCOE_EXCHANGE exchange, VEK_STATUS status) {
    if (status == VEK_SUCCESS && !exchange.HasMemory()) status = VEK_NOT_ENOUGH_SPACE;
    // Legacy goes first, and SelectMode runs even after a failure, so a V344 that has both modes
    // is left in the default one.
    for (const bool legacy : {true, false}) {
        if (!HasMode(exchange.Adapter, legacy)) continue;
        SelectMode(exchange.Adapter, legacy);
        if (status == VEK_SUCCESS) status = TestMode(exchange, legacy);
    }
    return status;
}

}  // namespace

TULM_HEADER_SLOT* FCOE_EXCHANGE::AddHeader(uint8_t type) {
    Parameters->PacketFormat = TulmPacketFormat(type, TULM_PATTERN_RANDOM);
    (void)_TulmClearPacketHeaders(Adapter);
    TULM_HEADER_SLOT* slot = _TulmAddPacketHeader(Adapter, type);
    if (slot != nullptr) slot->FcCrc = false;
    return slot;
}

void FCOE_EXCHANGE::Send() {
    const uint32_t length = _TulmBuildFcoePacket(Adapter, Parameters, &Crc, Packet);
    // The built length counts the trailer, which the hardware is to append. A length of 0 means
    // that nothing was built, and taking the trailer off that would wrap around to a huge number.
    SentLength = length != 0 ? length - sizeof(TULM_HEADER_SLOT::FcTrailer) : 0;
    // Read first so that writing it back changes just the packet field.
    VEK_ADAPTER_CONFIGURATION layout{};
    (void)_VekGetAdapterConfiguration(Adapter->VekHandle, &layout);
    layout.Packet = PACKET_FCOE;
    (void)VekSetAdapterConfiguration(Adapter->VekHandle, &layout);
    (void)SendOnCurrentQueue(Adapter, Parameters, Packet, SentLength);
}

VEK_STATUS FCOE_EXCHANGE::Receive(uint32_t queue, bool trace_crc) {
    Received.Clear();
    const uint32_t waiting =
        _TulmWaitForReceiveResources(Adapter, queue, TULM_RECEIVE_WAIT_MS, Stop);
    for (uint32_t i = 0; i < waiting; ++i) {
        // Set anew for each frame, because the call replaces the buffer's size with the length of
        // what it received.
        Received.Length = TULM_MAX_PACKET_SIZE;
        const VEK_STATUS status = VekReceiveDataOnQueue(Adapter->VekHandle, queue, Received.Bytes,
                                                        &Received.Length, &Received.Flags);
        if (status != VEK_SUCCESS) break;
        if (trace_crc) VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Expected Crc = %08X\n", Crc);
        if (_TulmIsPacketForAdapter(Adapter, Received.Bytes, Parameters, queue)) return VEK_SUCCESS;
    }
    return TULM_PACKET_NOT_RECEIVED;
}

VEK_STATUS FCOE_EXCHANGE::CheckCrc(const char* complaint) const {
    const uint8_t* found = Received.Bytes + SentLength;
    // A frame too short to hold the CRC fails before its bytes are compared.
    if (Received.Length >= SentLength + CRC_BYTES && GetBig32(found) == Crc) return VEK_SUCCESS;
    const VEK_STATUS status = FailTest(TULM_PACKET_VALIDATION_FAILED, complaint);
    for (uint32_t i = 0; i < CRC_BYTES; ++i) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR, "FcCrcExpected[%d]=%02X, RxBuffer[%d+%d]=%02X\n", i,
                      static_cast<uint8_t>(Crc >> (24 - 8 * i)), SentLength, i, found[i]);
    }
    return status;
}

VEK_STATUS _TulmGenericTestFcoeTxRxFeatures(TULM_ADAPTER_NODE* adapter,
                                            TULM_TXRX_PARAMETERS* parameters,
                                            VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    adapter->TestState = TULM_STATE_TESTING;
    SetDescriptorTypes(adapter, TULM_EXTENDED_DESCRIPTORS, TULM_LEGACY_DESCRIPTORS);
    (void)_TulmStartAdapterForTest(adapter, parameters, settings, true);
    EnterLoopback(adapter, parameters, settings, stop);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Starting FCoE test\n");
    for (uint32_t queue = 0; queue < kQueues; ++queue) (void)VekSetCurrentRxQueue(handle, queue);

    const VEK_STATUS status =
        TestModes({adapter, parameters, stop}, VekEnableRxFcoeFiltering(handle, 1));

    adapter->TestState = TULM_STATE_IDLE;
    // Queue 0 keeps its resources and becomes the current queue again in place of 7, the last one
    // set above.
    for (uint32_t queue = 1; queue < kQueues; ++queue) {
        (void)VekFreeReceiveResourcesPerQueue(handle, queue);
        (void)VekDisableRxQueue(handle, queue);
    }
    (void)VekSetCurrentRxQueue(handle, 0);
    (void)VekEnableRxFcoeFiltering(handle, 0);
    return status;
}
