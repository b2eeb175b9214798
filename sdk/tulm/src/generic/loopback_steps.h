// Steps of the feature tests that send one packet at a time to their own adapter.
#pragma once
#include <cstdint>
#include <cstring>
#include <initializer_list>

#include "engine/test_steps.h"
#include "entry/parameter_sets.h"
#include "generic/link.h"
#include "packets/assembly.h"
#include "packets/header_chain.h"

constexpr uint32_t TULM_LEGACY_DESCRIPTORS = 0;
// In the status word of a receive: of the IPv4 header, and of what it carries.
constexpr uint32_t TULM_RECEIVED_CHECKSUM_ERRORS = 0x20 | 0x40;

inline void SetDescriptorTypes(const TULM_ADAPTER_NODE* adapter, uint32_t transmit,
                               uint32_t receive) {
    (void)VekSetTxDescriptorType(adapter->VekHandle, transmit);
    (void)VekSetRxDescriptorType(adapter->VekHandle, receive);
}

inline void SwitchUnitsOff(const TULM_ADAPTER_NODE* adapter) {
    (void)VekSetTransmitUnit(adapter->VekHandle, 0);
    (void)VekSetReceiveUnit(adapter->VekHandle, 0);
}

inline void RefreshMacAddress(TULM_ADAPTER_NODE* adapter) {
    (void)VekReadAdapterMacAddress(adapter->VekHandle, adapter->MacAddress);
}

// Whether there is a valid link afterwards.
inline bool EnterLoopback(TULM_ADAPTER_NODE* adapter, const TULM_TXRX_PARAMETERS* parameters,
                          VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    (void)_TulmResetLinkToDefaultLoopback(adapter, settings);
    return WaitForTestLink(adapter, *parameters, stop);
}

// A packet that could not be built, and so has no length, is not sent.
inline VEK_STATUS SendOnCurrentQueue(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                     const uint8_t* packet, uint32_t length,
                                     uint32_t control = TULM_SEND_END_OF_PACKET) {
    if (length == 0) return VEK_INVALID_PARAMETER;
    return _TulmSendOnePacket(adapter, parameters, VekGetCurrentTxQueue(adapter->VekHandle), packet,
                              length, &control);
}

// Room for a frame, and what the last poll left there.
struct RECEIVED_FRAME {
    void Clear() {
        std::memset(Bytes, 0, TULM_MAX_PACKET_SIZE);
        Length = TULM_MAX_PACKET_SIZE;
        Flags = 0;
    }
    VEK_STATUS Poll(TULM_ADAPTER_NODE* adapter, const TULM_TXRX_PARAMETERS* parameters,
                    uint32_t queue, TULM_STOP_WORD* stop) {
        Clear();
        return _TulmPollForAndReceivePacket(adapter, parameters, queue, Bytes, &Length, stop,
                                            &Flags);
    }
    VEK_STATUS PollCurrentQueue(TULM_ADAPTER_NODE* adapter, const TULM_TXRX_PARAMETERS* parameters,
                                TULM_STOP_WORD* stop) {
        return Poll(adapter, parameters, VekGetCurrentRxQueue(adapter->VekHandle), stop);
    }

    const PACKET_BUFFER Bytes{};
    uint32_t Length = 0;
    uint32_t Flags = 0;
};

// A broadcast with a PTP header, and IPv4 and TCP behind that. Returns its length.
inline uint16_t BuildPtpFrame(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                              uint16_t pattern, uint8_t* packet) {
    parameters->PacketFormat = TulmPacketFormat(TULM_PACKET_PREPARED, pattern);
    if (adapter->PacketContext == nullptr) return 0;
    (void)_TulmClearPacketHeaders(adapter);
    for (const uint32_t type :
         {TULM_HEADER_TCP, TULM_HEADER_IPV4, TULM_HEADER_PTP, TULM_HEADER_ETHERNET}) {
        _TulmAddPacketHeader(adapter, type);
    }
    return _TulmBuildPacketFromHeaderChain(adapter, parameters, nullptr, 0, packet);
}

// Traces the text as a test's error, and returns the status with its own text registered.
inline VEK_STATUS FailTest(VEK_STATUS status, const char* text) {
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "%s", text);
    return _TulmMakeStatus(status);
}

// The same, but a packet that is still missing when the caller stops the test is no failure.
inline VEK_STATUS FailUnlessStopped(const TULM_STOP_WORD* stop, VEK_STATUS status,
                                    const char* text) {
    return IsStopped(stop) ? VEK_SUCCESS : FailTest(status, text);
}
