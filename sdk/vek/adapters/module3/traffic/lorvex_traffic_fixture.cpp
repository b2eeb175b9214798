#include "module3/traffic/lorvex_traffic_fixture.h"

#include <algorithm>

#include "adapter.h"
#include "machine/parts/wire.h"
#include "module3/traffic/lorvex_queues.h"

namespace {

constexpr uint32_t kMacLoopback = 1;

std::string SettingsOf(const LORVEX_TRAFFIC& how) {
    return "revision=" + std::to_string(how.Revision);
}

}  // namespace

void LorvexEnableUnits(VEK_ADAPTER_HANDLE handle) {
    RequireSuccess(VekSetTransmitUnit(handle, 1), "The transmit unit");
    RequireSuccess(VekSetReceiveUnit(handle, 1), "The receive unit");
}

void LorvexStartTraffic(VEK_ADAPTER_HANDLE handle, const LORVEX_TRAFFIC& how) {
    RequireSuccess(VekSetTxDescriptorType(handle, how.DescriptorType), "The transmit type");
    RequireSuccess(VekSetRxDescriptorType(handle, how.DescriptorType), "The receive type");
    RequireSuccess(VekSetResourceCalculationMethod(handle, how.Method, 1), "The transmit method");
    if (how.Method != LORVEX_METHOD_HEAD_WRITEBACK) {
        RequireSuccess(VekSetResourceCalculationMethod(handle, how.Method, 0),
                       "The receive method");
    }
    RequireSuccess(VekResetAdapter(handle), "The reset");
    LorvexEnableUnits(handle);
}

LORVEX_LOOPBACK_BENCH::LORVEX_LOOPBACK_BENCH(const LORVEX_TRAFFIC& how)
    : LORVEX_OPEN_BENCH(how.Device, kTrafficFlags, SettingsOf(how), how.More) {
    LorvexStartTraffic(Handle, how);
    StartTrafficInLoopback(Handle, kMacLoopback);
}

LORVEX_WIRE_BENCH::LORVEX_WIRE_BENCH(const LORVEX_TRAFFIC& how)
    : LORVEX_OPEN_BENCH(how.Device, kTrafficFlags, SettingsOf(how), how.More),
      Peer(OpenAnother("0:3:0.1", kTrafficFlags)) {
    MachineConnect(Device, RequireDevice("0:3:0.1"));
    for (VEK_ADAPTER_HANDLE handle : {Handle, Peer}) {
        LorvexStartTraffic(handle, how);
        RequireSuccess(VekResetLink(handle, nullptr, nullptr), "The link reset");
    }
}

lorvex_queue_ring LorvexTxRecord(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    lorvex_queue_ring record;
    RequireSuccess(VekGetTransmitDescriptorByIndex(handle, queue, &record), "The transmit record");
    return record;
}

lorvex_queue_ring LorvexRxRecord(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    lorvex_queue_ring record;
    RequireSuccess(VekGetReceiveDescriptorByIndex(handle, queue, &record), "The receive record");
    return record;
}

TEST_FRAME LorvexIpFrame(MACHINE_TRANSPORT transport, uint32_t payload) {
    const bool tcp = transport == MACHINE_TRANSPORT::TCP;
    const bool udp = transport == MACHINE_TRANSPORT::UDP;
    const bool sctp = transport == MACHINE_TRANSPORT::SCTP;
    const uint32_t headers = 34 + (tcp ? 20 : udp ? 8 : 12);
    TEST_FRAME frame = TestFrame(headers + payload, payload);
    std::fill(frame.begin() + 12, frame.begin() + headers, 0);
    MachinePutBig(&frame[12], 4, 0x0800'4500);
    MachinePutBig(&frame[16], 2, frame.size() - 14);
    frame[23] = tcp ? 6 : udp ? 17 : sctp ? 132 : 253;
    MachinePutBig(&frame[26], 4, 0x4209'95BB);
    MachinePutBig(&frame[30], 4, 0xA18E'6450);
    MachinePutBig(&frame[34], 4, 2794 << 16 | 1766);
    if (tcp) frame[46] = 0x50;
    if (udp) MachinePutBig(&frame[38], 2, 8 + payload);
    return frame;
}
