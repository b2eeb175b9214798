#include "module3/traffic/lorvex_traffic_fixture.h"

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
