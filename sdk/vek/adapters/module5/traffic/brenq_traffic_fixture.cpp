#include "module5/traffic/brenq_traffic_fixture.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "machine/models/brenq/traffic_model.h"
#include "machine/parts/wire.h"
#include "testing/log_fixture.h"
#include "vek/device.h"
#include "vek/operations.h"

namespace {

constexpr uint32_t kAllAddresses = 7;
constexpr uint32_t kRoom = 0x4000;

void Require(VEK_STATUS status, const char* what) {
    if (status == VEK_SUCCESS) return;
    std::fprintf(stderr, "%s failed: 0x%08X\n", what, static_cast<uint32_t>(status));
    std::abort();
}

}  // namespace

void StartLoggedOrder(VEK_ADAPTER_HANDLE handle) {
    Require(VekStartAdapter(handle), "The start");
    Require(VekSetPromiscuousMode(handle, kAllAddresses), "Promiscuous mode");
}

BRENQ_LOOPBACK_BENCH::BRENQ_LOOPBACK_BENCH(const std::string& settings, const std::string& more,
                                           VEK_INIT_FLAGS flags)
    : BRENQ_OPEN_BENCH(settings, flags, more) {
    StartLoggedOrder(Handle);
    BrenqModelLoopMac(Device);
}

BRENQ_PAIR_BENCH::BRENQ_PAIR_BENCH(const std::string& more)
    : BRENQ_OPEN_BENCH("", kBrenqTrafficFlags,
                       "adapter 0:5:0.0 brenq\nadapter 0:5:0.1 brenq\n" + more),
      PeerDevice(MachineDevice("0:5:0.1")) {
    Require(OpenBrenqFunction(PeerDevice, kBrenqTrafficFlags, &Peer), "Opening the peer");
    MachineConnect(Device, PeerDevice);
    StartLoggedOrder(Handle);
    StartLoggedOrder(Peer);
}

BRENQ_PAIR_BENCH::~BRENQ_PAIR_BENCH() {
    if (Peer != nullptr) (void)VekReleaseAdapter(Peer);
}

BRENQ_FRAME BrenqTestFrame(uint32_t size, uint32_t number) {
    constexpr uint8_t kHeader[] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 2,
                                   0,    0,    0,    0,    1,    0x88, 0xB5};
    BRENQ_FRAME frame(size);
    uint32_t state = number;
    for (uint8_t* byte = frame.data(); byte != frame.data() + size; ++byte) {
        state = state * 1'664'525 + 1'013'904'223;
        *byte = static_cast<uint8_t>(state >> 20);
    }
    std::ranges::copy(kHeader, frame.begin());
    return frame;
}

VEK_STATUS SendBrenqFrame(VEK_ADAPTER_HANDLE handle, const BRENQ_FRAME& frame, uint32_t queue) {
    return VekTransmitDataOnQueue(handle, queue, frame.data(), frame.size(), nullptr);
}

BRENQ_FRAME ReceiveBrenqFrame(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t* flags) {
    uint8_t bytes[kRoom];
    uint32_t length = kRoom;
    if (VekReceiveDataOnQueue(handle, queue, bytes, &length, flags) != VEK_SUCCESS) return {};
    return {bytes, bytes + length};
}
