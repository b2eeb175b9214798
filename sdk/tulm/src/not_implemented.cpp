// The packet engine and the generic tests are not built. What the entry points
// call of them ends here: it does nothing and answers "Not Implemented", or, where the result is
// no status, with its value for a failure. Whoever builds one of them deletes it here.
// The weak ones give way to the stand-ins of engine_calls_test.cpp.
#include "engine/engine.h"
#include "generic/generic.h"
#include "tulm/traffic_entries.h"

[[gnu::weak]] VEK_STATUS _TulmStartAdapterForTest(TULM_ADAPTER_NODE*, TULM_TXRX_PARAMETERS*,
                                                  VEK_LINK_SETTINGS*, bool) {
    return VEK_NOT_IMPLEMENTED;
}

[[gnu::weak]] VEK_STATUS _TulmGetTestLinkSettings(TULM_ADAPTER_NODE*, VEK_LINK_SETTINGS* settings) {
    *settings = {};
    return VEK_NOT_IMPLEMENTED;
}

[[gnu::weak]] VEK_STATUS _TulmFindResponder(TULM_ADAPTER_NODE*, uint8_t*, VEK_LINK_SETTINGS*,
                                            TULM_STOP_WORD*) {
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS _TulmWaitForBridgePacket(TULM_ADAPTER_NODE*, uint32_t, bool*, TULM_STOP_WORD*) {
    return VEK_NOT_IMPLEMENTED;
}

[[gnu::weak]] VEK_STATUS _TulmGenericTestTransmitAndReceiveLockStep(TULM_ADAPTER_NODE*,
                                                                    TULM_TXRX_PARAMETERS*,
                                                                    const uint8_t*, uint16_t,
                                                                    const uint8_t*,
                                                                    TULM_STOP_WORD*) {
    return VEK_NOT_IMPLEMENTED;
}

[[gnu::weak]] VEK_STATUS _TulmTransmitAndReceiveLockStepWithDefaults(TULM_ADAPTER_NODE*, uint32_t,
                                                                     VEK_LINK_SETTINGS*, uint16_t,
                                                                     const uint8_t*, uint32_t,
                                                                     const uint8_t*,
                                                                     TULM_STOP_WORD*) {
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS _TulmGenericTestDualAdapterSenderResponder(TULM_ADAPTER_NODE*, TULM_ADAPTER_NODE*,
                                                      TULM_TXRX_PARAMETERS*, VEK_LINK_SETTINGS*,
                                                      uint16_t, const uint8_t*, TULM_STOP_WORD*) {
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS _TulmLaunchMultipleAdapterTxRx(TULM_TXRX_PARAMETERS*, VEK_LINK_SETTINGS*, uint16_t,
                                          const uint8_t*, TULM_STOP_WORD*) {
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS _TulmLaunchMultipleAdapterExternalLoopback(TULM_TXRX_PARAMETERS*, uint32_t,
                                                      TULM_STOP_WORD*) {
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS _TulmTestRegistersFromTable(TULM_ADAPTER_NODE*, TULM_REGISTER_TEST_ROW*, uint32_t,
                                       TULM_STOP_WORD*) {
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS _TulmSendCommandPacket(TULM_ADAPTER_NODE*, const uint8_t*, uint32_t, const void*,
                                  uint32_t) {
    return VEK_NOT_IMPLEMENTED;
}

[[gnu::weak]] VEK_STATUS _TulmCommandedReceive(TULM_ADAPTER_NODE*, VEK_LINK_SETTINGS*,
                                               TULM_TXRX_PARAMETERS*, TULM_STOP_WORD*,
                                               TULM_IEEE_STATISTICS*) {
    return VEK_NOT_IMPLEMENTED;
}

[[gnu::weak]] VEK_STATUS _TulmCommandedTransmit(TULM_ADAPTER_NODE*, VEK_LINK_SETTINGS*,
                                                TULM_TXRX_PARAMETERS*, TULM_STOP_WORD*) {
    return VEK_NOT_IMPLEMENTED;
}

[[gnu::weak]] VEK_STATUS _TulmGenericTestPeerSenderResponder(TULM_ADAPTER_NODE*, TULM_ADAPTER_NODE*,
                                                             TULM_TXRX_PARAMETERS*,
                                                             TULM_STOP_WORD*) {
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS _TulmGenericMultiQueueReceive(TULM_ADAPTER_NODE*, TULM_STOP_WORD*) {
    return VEK_NOT_IMPLEMENTED;
}

uint32_t _TulmTestTimeToLink(TULM_ADAPTER_NODE*, VEK_LINK_SETTINGS*, TULM_STOP_WORD*) {
    return TULM_NO_STABLE_LINK;
}

VEK_STATUS IeeeRunTest(TULM_ADAPTER_NODE*, uint32_t, TULM_STOP_WORD*) {
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS IeeeRunTestWithParameters(TULM_ADAPTER_NODE*, uint32_t, uint32_t, uint32_t,
                                     TULM_STOP_WORD*) {
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS IeeeGetLaneTestEnables(VEK_ADAPTER_HANDLE, uint8_t*) { return VEK_NOT_IMPLEMENTED; }

VEK_STATUS IeeeSetLaneTestEnables(VEK_ADAPTER_HANDLE, uint32_t) { return VEK_NOT_IMPLEMENTED; }
