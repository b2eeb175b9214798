#include "module0/traffic/k30x_traffic_fixture.h"

#include <algorithm>

#include "machine/parts/frame.h"
#include "machine/parts/wire.h"

namespace {

constexpr uint64_t kLinkUs = 50'000;

void SetDescriptorTypes(VEK_ADAPTER_HANDLE handle, uint32_t type) {
    if (type == K30X_DESCRIPTOR_LEGACY) return;
    RequireSuccess(VekSetTxDescriptorType(handle, type), "The transmit descriptor type");
    RequireSuccess(VekSetRxDescriptorType(handle, type), "The receive descriptor type");
}

}  // namespace

void StartK30xTraffic(VEK_ADAPTER_HANDLE handle, uint32_t loopback) {
    if (loopback == VEK_LOOPBACK_NONE) {
        StartTraffic(handle);
    } else {
        // The link may come later than the link reset looks for it.
        const VEK_STATUS status = K30xStartInLoopback(handle, loopback);
        if (status != VEK_NO_LINK) RequireSuccess(status, "The loopback");
    }
    RequireSuccess(VekSetTransmitUnit(handle, 1), "The transmit unit");
    RequireSuccess(VekSetReceiveUnit(handle, 1), "The receive unit");
    MachineDelay(kLinkUs);
}

K30X_LOOP_BENCH::K30X_LOOP_BENCH(VEK_MAC_TYPE index, uint32_t type)
    : K30X_OPEN_BENCH(K30xDeviceOf(index)) {
    SetDescriptorTypes(Handle, type);
    StartK30xTraffic(Handle);
}

K30X_WIRE_BENCH::K30X_WIRE_BENCH(VEK_MAC_TYPE index, uint32_t type)
    : K30X_OPEN_BENCH(K30xDeviceOf(index), "", kTrafficFlags,
                      K30xAdapterLine("0:5:0.0", K30xDeviceOf(index))),
      Peer(OpenAnother("0:5:0.0", kTrafficFlags)) {
    MachineConnect(Device, RequireDevice("0:5:0.0"));
    for (VEK_ADAPTER_HANDLE handle : {Handle, Peer}) {
        SetDescriptorTypes(handle, type);
        StartK30xTraffic(handle, VEK_LOOPBACK_NONE);
    }
}

TEST_FRAME K30xIpFrame(uint8_t protocol, uint32_t payload, uint16_t destination_port) {
    const uint32_t transport = protocol == 6 ? 20 : protocol == 17 ? 8 : 12;
    TEST_FRAME frame = TestFrame(14 + 20 + transport + payload, payload);
    uint8_t* ip = &frame[14];
    std::fill_n(ip, 20 + transport, 0);
    MachinePutBig(&frame[12], 2, 0x0800);
    ip[0] = 0x45;
    MachinePutBig(ip + 2, 2, 20 + transport + payload);
    ip[8] = 64;
    ip[9] = protocol;
    MachinePutBig(ip + 12, 4, 0x4209'95BB);
    MachinePutBig(ip + 16, 4, 0xA18E'6450);
    MachinePutBig(ip + 20, 2, 2794);
    MachinePutBig(ip + 22, 2, destination_port);
    if (protocol == 6) ip[32] = 0x50;
    if (protocol == 17) MachinePutBig(ip + 24, 2, transport + payload);
    return frame;
}
