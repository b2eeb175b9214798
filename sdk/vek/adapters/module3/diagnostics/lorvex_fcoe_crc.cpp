#include "module3/diagnostics/lorvex_fcoe_crc.h"

#include "generic/fcoe.h"

namespace {

constexpr uint32_t kFramesPerPass = 1000;

VEK_STATUS TestFrame(FCOE_EXCHANGE& exchange, uint8_t type) {
    exchange.AddHeader(type);
    exchange.Send();
    const uint32_t queue = VekGetCurrentRxQueue(exchange.Adapter->VekHandle);
    if (exchange.Receive(queue, true) == VEK_SUCCESS)
        return exchange.CheckCrc("\nFcoe Crc does not match.\n");
    return FailUnlessStopped(exchange.Stop, TULM_PACKET_VALIDATION_FAILED,
                             "\nNo packet received in FCoE Tx checksum offload test.\n");
}

VEK_STATUS TestFrames(FCOE_EXCHANGE exchange) {
    if (!exchange.HasMemory()) return VEK_NOT_ENOUGH_SPACE;
    VEK_STATUS status = VEK_SUCCESS;
    for (const uint32_t type : {TULM_HEADER_FCOE_CLASS2, TULM_HEADER_FCOE}) {
        for (uint32_t i = 0;
             i < kFramesPerPass && status == VEK_SUCCESS && !IsStopped(exchange.Stop); ++i) {
            status = TestFrame(exchange, type);
        }
    }
    return status;
}

}  // namespace

VEK_STATUS _TulmLorvexTestFcoeCrcOffload(TULM_ADAPTER_NODE* adapter,
                                         TULM_TXRX_PARAMETERS* parameters,
                                         VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    (void)_TulmStartAdapterForTest(adapter, parameters, settings, true);
    SetDescriptorTypes(adapter, TULM_EXTENDED_DESCRIPTORS, TULM_EXTENDED_DESCRIPTORS);
    (void)_TulmResetLinkToDefaultLoopback(adapter, settings);
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "LoopBack Mode in fcoe test= %d\n",
                  adapter->DefaultLoopbackMode);
    (void)WaitForTestLink(adapter, *parameters, stop);
    RefreshMacAddress(adapter);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Testing FCOE TX CRC offload.\n");
    const VEK_STATUS status = TestFrames({adapter, parameters, stop});
    (void)VekSetChecksumOffload(adapter->VekHandle, 0);
    (void)VekStopAdapter(adapter->VekHandle);
    return status;
}
