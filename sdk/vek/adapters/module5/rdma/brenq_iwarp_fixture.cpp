#include "module5/rdma/brenq_iwarp_fixture.h"

#include "module5/brenq_adapter.h"
#include "vek/os.h"

RDMA_BENCH::RDMA_BENCH(const std::string& more)
    : BRENQ_OPEN_BENCH("device=0x37CC", kBrenqOwnQueueFlags, more),
      Dev(_VekBrenqInterface(Handle)->RdmaDevice),
      Engine(BrenqModelEngine(Device)) {}

RDMA_BENCH::~RDMA_BENCH() {
    (void)Release();
    BrenqModelTouchEngineMemory(Device);
}

VEK_STATUS RDMA_BENCH::BringUp() { return _VekBrenqInitializeProtocolEngine(Handle, 3, 1); }

VEK_STATUS RDMA_BENCH::Connect() {
    static constexpr uint8_t kMac[] = {2, 0, 0, 0, 0, 1};
    const VEK_IWARP_CONNECTION first = {kMac, 1, 0x0A00'0001, 0x0A00'0002, 1000,   2000,
                                        5,    1, 1,           nullptr,     nullptr};
    const VEK_IWARP_CONNECTION second = {kMac, 2, 0x0A00'0002, 0x0A00'0001, 2000,   1000,
                                         5,    2, 2,           nullptr,     nullptr};
    VEK_STATUS status = BringUp();
    if (status == VEK_SUCCESS) status = _VekBrenqInitializeIwarpResources(Handle, &first, &Sender);
    return status == VEK_SUCCESS ? _VekBrenqInitializeIwarpResources(Handle, &second, &Receiver)
                                 : status;
}

VEK_STATUS RDMA_BENCH::Release() {
    VEK_STATUS result = VEK_SUCCESS;
    const auto keep_first = [&](VEK_STATUS status) {
        result = result != VEK_SUCCESS ? result : status;
    };
    for (VEK_IWARP_RESOURCES* connection : {&Receiver, &Sender}) {
        if (connection->ArpIndex != 0) keep_first(_VekBrenqFreeIwarpResources(Handle, connection));
    }
    for (VEK_IWARP_STAG& tag : Tags) {
        if (tag.Buffer != nullptr) keep_first(_VekBrenqFreePeSteeringTag(Handle, &tag));
    }
    keep_first(_VekBrenqReleaseProtocolEngine(Handle));
    return result;
}

VEK_STATUS RDMA_BENCH::Register(uint32_t length) {
    uint32_t tag = 1;
    while (Tags[tag].Buffer != nullptr) ++tag;
    return _VekBrenqRegisterPeSteeringTag(Handle, &Sender.Pd, tag, length, 0, &Tags[tag]);
}

void RDMA_BENCH::Fill(uint32_t tag, const std::vector<uint8_t>& bytes) {
    VekUserToKernelMemcpy(Tags[tag].Buffer, bytes.data(), bytes.size());
}

std::vector<uint8_t> RDMA_BENCH::Bytes(uint32_t tag, uint32_t length) {
    std::vector<uint8_t> bytes(length);
    VekKernelToUserMemcpy(bytes.data(), Tags[tag].Buffer, length);
    return bytes;
}
