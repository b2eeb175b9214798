#include <gtest/gtest.h>

#include <vector>

#include "machine/model.h"
#include "module5/brenq_fixture.h"
#include "testing/empty_adapter_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/trace_fixture.h"
#include "vek/pci.h"

// Null in a build without a sanitizer.
extern "C" [[gnu::weak]] size_t __sanitizer_get_current_allocated_bytes();

namespace {

constexpr VEK_DEVICE_LOCATION kFunction0 = BareLocation(3, 0);

VEK_ADAPTER_HANDLE NotAnAdapter() {
    static VEK_ADAPTER_STRUCTURE structure;
    return &structure;
}

// Fills the table of open adapters, and counts how many that took.
uint32_t FreeTableEntries() {
    std::vector<VEK_ADAPTER_HANDLE> handles;
    for (VEK_ADAPTER_HANDLE handle; _VekAllocateAdapter({}, &handle) == VEK_SUCCESS;) {
        handles.push_back(handle);
    }
    for (VEK_ADAPTER_HANDLE handle : handles) _VekFreeAdapter(handle);
    return static_cast<uint32_t>(handles.size());
}

TEST(Opening, CompletesTheLocationAndTrustsOnlyADeviceRecord) {
    BRENQ_BENCH bench("subvendor=0x1111 subsystem=0x2222");
    VEK_DEVICE_LOCATION listed;
    VEK_DEVICE device;
    ASSERT_EQ(VekFindFullDeviceLocation(&kFunction0, &listed), VEK_SUCCESS);
    ASSERT_EQ(VekGetDeviceInformation(&listed, &device), VEK_SUCCESS);
    device.SubsystemId = 0x3333;
    PCI_DEVICE header = {};
    header.SubsystemId = 0x4444;

    const struct {
        const void* record;
        uint16_t subsystem;
        const char* trace;
    } cases[] = {
        {nullptr, 0x2222, "DeviceInfo was NULL - read device from location.\n"},
        {&header, 0x2222, "PCI_DEVICE detected\n"},
        {&device, 0x3333, "VEK_DEVICE detected\n"},
    };
    for (const auto& c : cases) {
        const TRACE_RECORDER trace(VEK_TRACE_INIT);
        ASSERT_EQ(VekInitializeAdapter(&kFunction0, c.record, &bench.Handle, kBrenqToolsFlags),
                  VEK_SUCCESS);
        EXPECT_EQ(trace.Count(c.trace), 1u);
        VEK_DEVICE_IDS ids;
        VEK_DEVICE_LOCATION location;
        ASSERT_EQ(VekGetDeviceIds(bench.Handle, &ids), VEK_SUCCESS);
        ASSERT_EQ(VekGetDeviceLocation(bench.Handle, &location), VEK_SUCCESS);
        EXPECT_EQ(std::tuple(ids.VendorId, ids.DeviceId, ids.SubsystemVendorId, ids.SubsystemId,
                             ids.RevisionId),
                  std::tuple(0x5456, 0x1580, 0x1111, c.subsystem, 2));
        EXPECT_STREQ(location.InstanceId, listed.InstanceId);
        EXPECT_EQ(VekGetMacType(bench.Handle), 0x50001u);
        bench.Close();
    }
}

TEST(Opening, ARefusedDeviceLeavesNoHandle) {
    const COMPUTER computer("adapter 0:3:0.0 plain vendor=0x5456 device=0x1085");
    for (const VEK_DEVICE_LOCATION& location : {kFunction0, BareLocation(9, 0)}) {
        const TRACE_RECORDER trace(VEK_TRACE_INIT);
        VEK_ADAPTER_HANDLE handle = NotAnAdapter();
        EXPECT_EQ(VekInitializeAdapter(&location, nullptr, &handle, 0),
                  VEK_WRONG_MODULE_FOR_DEVICE);
        EXPECT_EQ(handle, nullptr);
        EXPECT_EQ(trace.Count("Returning Early. Device is not supported"), 1u);
        EXPECT_EQ(trace.Count("VekInitializeAdapter returning c86a201f\n"), 1u);
    }
    EXPECT_EQ(VekInitializeAdapter(&kFunction0, nullptr, nullptr, 0), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekReleaseAdapter(NotAnAdapter()), VEK_INVALID_HANDLE);
}

TEST(Opening, The129thAdapterHasToWaitForARelease) {
    BRENQ_BENCH bench;
    std::vector<VEK_ADAPTER_HANDLE> handles(128);
    for (VEK_ADAPTER_HANDLE& handle : handles)
        ASSERT_EQ(_VekAllocateAdapter({}, &handle), VEK_SUCCESS);
    VEK_ADAPTER_HANDLE extra = NotAnAdapter();
    EXPECT_EQ(VekInitializeAdapter(&kFunction0, nullptr, &extra, 0), VEK_NO_SLOT_AVAILABLE);
    EXPECT_EQ(extra, nullptr);

    EXPECT_EQ(VekReleaseAdapter(handles[77]), VEK_SUCCESS);
    EXPECT_EQ(VekReleaseAdapter(handles[77]), VEK_INVALID_HANDLE);
    EXPECT_EQ(VekInitializeAdapter(&kFunction0, nullptr, &handles[77], 0), VEK_SUCCESS);
    for (VEK_ADAPTER_HANDLE handle : handles) EXPECT_EQ(VekReleaseAdapter(handle), VEK_SUCCESS);
}

TEST(Opening, ExclusiveUseMarksTheAdapterAndRespectsAnothersMark) {
    BRENQ_BENCH bench;
    ASSERT_EQ(bench.Open(kBrenqOwnQueueFlags), VEK_SUCCESS);
    EXPECT_TRUE(MachineIsInUse(bench.Device));
    EXPECT_EQ(VekMarkAdapterAvailable(bench.Handle), VEK_SUCCESS);
    EXPECT_FALSE(MachineIsInUse(bench.Device));
    bench.Close();

    MachineOtherProcessMarksInUse(bench.Device, true);
    VEK_ADAPTER_HANDLE handle = nullptr;
    EXPECT_EQ(VekInitializeAdapter(&kFunction0, nullptr, &handle, kBrenqOwnQueueFlags),
              VEK_ADAPTER_IN_USE);
    EXPECT_EQ(VekInitializeInterrupts(handle), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekReleaseAdapter(handle), VEK_SUCCESS);
    EXPECT_TRUE(MachineIsInUse(bench.Device));
}

TEST(Opening, AnAdaptersInterruptsAreSeenOnlyWhileItIsOpen) {
    BRENQ_BENCH bench;
    ASSERT_EQ(bench.Open(), VEK_SUCCESS);
    VEK_ADAPTER_HANDLE handle = bench.Handle;
    ASSERT_EQ(VekInitializeInterrupts(handle), VEK_SUCCESS);
    EXPECT_FALSE(VekHasInterruptOccurred(handle));
    MachineRaiseInterrupt(bench.Device);
    EXPECT_TRUE(VekHasInterruptOccurred(handle));
    EXPECT_EQ(VekUninitializeInterrupts(handle), VEK_SUCCESS);
    MachineRaiseInterrupt(bench.Device);
    EXPECT_FALSE(VekHasInterruptOccurred(handle));
    bench.Close();
    EXPECT_FALSE(VekHasInterruptOccurred(handle));
    EXPECT_EQ(VekUninitializeInterrupts(handle), VEK_INVALID_PARAMETER);
}

void OpenWithFailureAndRelease(VEK_INIT_FLAGS flags, FAILING_STEP& step) {
    BRENQ_BENCH bench;
    VEK_ADAPTER_HANDLE handle = nullptr;
    step.Arm();
    const VEK_STATUS status = VekInitializeAdapter(&kFunction0, nullptr, &handle, flags);
    const bool failed = step.Disarm();
    EXPECT_TRUE(failed || status == VEK_SUCCESS);
    EXPECT_EQ(VekReleaseAdapter(handle), handle != nullptr ? VEK_SUCCESS : VEK_INVALID_HANDLE);
    EXPECT_FALSE(MachineIsInUse(bench.Device));
    EXPECT_EQ(BrenqModelNvmAccess(bench.Device), 0u);
    EXPECT_EQ(FreeTableEntries(), VEK_MAX_ADAPTERS);
}

TEST(Opening, AFailureOfAnyStepCostsNothing) {
    for (const VEK_INIT_FLAGS flags : {kBrenqToolsFlags, kBrenqOwnQueueFlags}) {
        for (const MACHINE_EVENT event : {MACHINE_ALLOCATION, MACHINE_REQUEST, MACHINE_COMMAND}) {
            SCOPED_TRACE(flags);
            FailEachStep({event},
                         [&](FAILING_STEP& step) { OpenWithFailureAndRelease(flags, step); });
        }
    }
}

// Also sees what the bench does not count: driver contexts, registry keys, device sets.
size_t HeapBytes() {
    return __sanitizer_get_current_allocated_bytes ? __sanitizer_get_current_allocated_bytes() : 0;
}

TEST(Opening, TenThousandInARowLeaveNothingBehind) {
    BRENQ_BENCH bench;
    VEK_DEVICE_LOCATION listed;
    ASSERT_EQ(VekFindFullDeviceLocation(&kFunction0, &listed), VEK_SUCCESS);
    size_t settled = 0;
    for (int round = 0; round < 10'000; ++round) {
        const VEK_INIT_FLAGS flags = round % 100 == 0 ? kBrenqOwnQueueFlags : kBrenqToolsFlags;
        if (round == 1000) settled = HeapBytes();
        ASSERT_EQ(VekInitializeAdapter(&listed, nullptr, &bench.Handle, flags), VEK_SUCCESS);
        bench.Close();
        ASSERT_EQ(bench.Leftovers(), "");
    }
    EXPECT_LT(HeapBytes(), settled + 9000);  // less than a byte a round
}

}  // namespace
