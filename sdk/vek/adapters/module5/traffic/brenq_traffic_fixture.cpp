#include "module5/traffic/brenq_traffic_fixture.h"

#include "machine/models/brenq/traffic_model.h"

BRENQ_LOOPBACK_BENCH::BRENQ_LOOPBACK_BENCH(const std::string& settings, const std::string& more,
                                           VEK_INIT_FLAGS flags)
    : BRENQ_OPEN_BENCH(settings, flags, more) {
    StartTraffic(Handle);
    BrenqModelLoopMac(Device);
}

BRENQ_PAIR_BENCH::BRENQ_PAIR_BENCH(const std::string& more)
    : BRENQ_OPEN_BENCH("", kTrafficFlags, "adapter 0:5:0.0 brenq\nadapter 0:5:0.1 brenq\n" + more),
      PeerDevice(MachineDevice("0:5:0.1")),
      Peer(StartTrafficWithPeer(*this, "0:5:0.1")) {}
