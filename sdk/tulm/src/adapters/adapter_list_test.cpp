#include "tulm/adapter_list.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "adapters/adapter_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/trace_fixture.h"
#include "tulm/test_support.h"
#include "tulm/traffic_entries.h"
#include "vek/pci_ids.h"

namespace {

constexpr char kMixedComputer[] =
    "adapter 1:1:0.0 brenq device=0x1581\n"
    "adapter 0:2:0.0 plain vendor=0x1234 device=0x0001 class=0x010000\n"
    "adapter 0:1:9.0 plain vendor=0x1234 device=0x0002 class=0x020000\n"
    "adapter 0:0:5.1 brenq subvendor=0x1111 subsystem=2\n"
    "adapter 0:0:5.0 brenq subvendor=0x1111 subsystem=1\n"
    "adapter 0:0:4.0 brenq device=0x1572\n";

std::string Places(TULM_ADAPTER_LIST* list) {
    std::string places;
    for (uint32_t n = 0; n < TulmGetAdapterCount(list); ++n) {
        const uint32_t slot = TulmGetDeviceLocationStruct(TulmGetNthAdapter(list, n))->Slot;
        char text[24];
        FormatText(text, "%s%u:%u:%u.%u", n == 0 ? "" : " ", PciSegment(slot), PciBus(slot),
                   PciDevice(slot), PciFunction(slot));
        places += text;
    }
    return places;
}

TEST(AdapterList, KeepsWhatModeAndFilterAskForInTheOrderOfTheBus) {
    const COMPUTER computer(kMixedComputer);
    constexpr uint16_t any = TULM_ANY_ID;
    const struct {
        uint32_t mode;
        std::vector<TULM_ADAPTER_FILTER> filter;
        const char* places;
    } cases[] = {
        {TULM_FILTER_ALL_DEVICES, {}, "0:0:4.0 0:0:5.0 0:0:5.1 0:1:9.0 0:2:0.0 1:1:0.0"},
        {TULM_FILTER_NETWORK_DEVICES, {}, "0:0:4.0 0:0:5.0 0:0:5.1 0:1:9.0 1:1:0.0"},
        {TULM_FILTER_SUPPORTED_DEVICES, {}, "0:0:4.0 0:0:5.0 0:0:5.1 1:1:0.0"},
        {TULM_FILTER_LISTED_DEVICES, {}, "0:0:5.0 0:0:5.1 1:1:0.0"},
        {4, {}, ""},
        {TULM_FILTER_ALL_DEVICES,
         {{VEK_VENDOR_ID, VEK_DEVICE_R862_Q1, any, any}},
         "0:0:5.0 0:0:5.1"},
        {TULM_FILTER_ALL_DEVICES,
         {{any, any, 0x1111, 2}, {0x1234, 1, any, any}},
         "0:0:5.1 0:2:0.0"},
        {TULM_FILTER_SUPPORTED_DEVICES, {{0x1234, any, any, any}}, ""},
    };
    const uint32_t allocations = MachineAllocations();
    TULM_ADAPTER_LIST* list = nullptr;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        (void)TulmSetUserAdapterFilter(c.filter.data(), c.filter.size());
        EXPECT_EQ(TulmGenerateAdapterList(c.mode, false, &list),
                  *c.places != '\0' ? VEK_SUCCESS : TULM_LIST_NOT_GENERATED);
        EXPECT_EQ(Places(list), c.places);
        EXPECT_EQ(TulmGetNthAdapter(list, TulmGetAdapterCount(list)), nullptr);
        (void)TulmClearUserAdapterFilter();
    }
    EXPECT_EQ(MachineAllocations(), allocations);
}

TEST(AdapterList, TellsAnEmptyComputerFromOneThatCannotBeScanned) {
    TULM_ADAPTER_LIST* list = nullptr;
    const COMPUTER computer;
    EXPECT_EQ(TulmGenerateAdapterList(TULM_FILTER_ALL_DEVICES, false, &list),
              TULM_LIST_NOT_GENERATED);
    EXPECT_STREQ(VekGetStatusText(TULM_LIST_NOT_GENERATED), "Adapter list was not generated");
    MachineFailService("SetupDiGetClassDevsA");
    EXPECT_EQ(TulmGenerateAdapterList(TULM_FILTER_ALL_DEVICES, false, &list),
              VEK_DEVICE_LIST_UNREADABLE);
}

TEST(AdapterList, RefusesOnlyTheFilterThatIsSet) {
    const TULM_ADAPTER_FILTER rows[3] = {};
    EXPECT_EQ(TulmSetUserAdapterFilter(nullptr, 2), VEK_SUCCESS);
    EXPECT_EQ(TulmSetUserAdapterFilter(rows, 2), VEK_SUCCESS);
    EXPECT_EQ(TulmSetUserAdapterFilter(rows, 2), VEK_INVALID_PARAMETER);
    EXPECT_EQ(TulmSetUserAdapterFilter(rows + 1, 2), VEK_SUCCESS);
    EXPECT_EQ(TulmSetUserAdapterFilter(rows + 1, 1), VEK_SUCCESS);
    (void)TulmClearUserAdapterFilter();
}

TEST(AdapterList, OpenedAdaptersPointBackToTheirNodesAndNothingLeaksWithoutMemory) {
    const BRENQ_BENCH bench;
    FailEachStep({MACHINE_ALLOCATION}, [&](FAILING_STEP& step) {
        TULM_ADAPTER_LIST* list = nullptr;
        step.Arm();
        const VEK_STATUS status =
            TulmGenerateAdapterList(TULM_FILTER_SUPPORTED_DEVICES, true, &list);
        const bool failed = step.Disarm();
        EXPECT_EQ(TulmGetAdapterCount(list), status == VEK_SUCCESS ? 2u : 0u);
        uint32_t open = 0;
        for (TULM_ADAPTER_LIST* node = list; node != nullptr; node = node->Next) {
            const VEK_ADAPTER_HANDLE handle = TulmGetAdapterHandle(&node->Adapter);
            if (handle == nullptr) continue;
            ++open;
            EXPECT_EQ(_VekGetTulmAdapter(handle), &node->Adapter);
            EXPECT_EQ(TulmFindAdapterByHandle(handle, list), &node->Adapter);
        }
        TulmFreeAdapterList(&list);
        ASSERT_EQ(bench.Leftovers(), "");
        if (failed) return;
        EXPECT_EQ(open, 2u);
    });
}

TEST(AdapterList, RecordsMadeFromAnyDescriptionOpen) {
    LISTED_ADAPTER listed;
    const VEK_DEVICE_LOCATION full = listed.Adapter->Location;
    const VEK_DEVICE_LOCATION bare = BareLocation(3, 0, 1);
    TULM_ADAPTER_NODE* const added[] = {
        _TulmAddAdapterFromPciDevice(&listed.List, bare, nullptr, false, 0),
        _TulmAddAdapterFromPciDevice(&listed.List, full, &listed.Adapter->PciDevice, false, 0),
        _TulmAddAdapterFromVekDevice(&listed.List, full, nullptr, false, 0),
        listed.Adapter,
        TulmGetNthAdapter(listed.List, 1),
    };
    ASSERT_EQ(TulmCreateAdapterFromLocation(&added[3]->Location, added[3]), VEK_SUCCESS);
    ASSERT_EQ(TulmCreateAdapterFromLocation(&bare, added[4]), VEK_SUCCESS);
    for (TULM_ADAPTER_NODE* const& adapter : added) {
        SCOPED_TRACE(&adapter - added);
        EXPECT_EQ(TulmGetPciDeviceStruct(adapter)->DeviceId, VEK_DEVICE_R862_Q1);
        EXPECT_EQ(TulmReleaseAdapter(adapter), VEK_INVALID_PARAMETER);
        EXPECT_EQ(TulmInitializeAdapter(kBrenqToolsFlags, adapter), VEK_SUCCESS);
        EXPECT_EQ(TulmReleaseAdapter(adapter), VEK_SUCCESS);
    }
}

// An open adapter that names three virtual functions: one that nobody knows, then two for which
// the functions of another card stand in, the higher one first.
struct VirtualFunctions : testing::Test {
    void SetUp() override {
        ASSERT_EQ(TulmGenerateAdapterList(TULM_FILTER_SUPPORTED_DEVICES, false, &cards),
                  VEK_SUCCESS);
        parent = TulmGetNthAdapter(cards, 0);
        ASSERT_EQ(TulmInitializeAdapter(kBrenqToolsFlags, parent), VEK_SUCCESS);
        named = {{0, "no such device", VEK_DEVICE_MARKER},
                 TulmGetNthAdapter(cards, 2)->Location,
                 TulmGetNthAdapter(cards, 1)->Location};
        answer = VEK_SUCCESS;
        parent->VekHandle->Table.GetVirtualDeviceInfo = [](auto, VEK_DEVICE_LOCATION* locations,
                                                           uint32_t* count) {
            if (*count < named.size()) return VEK_NOT_ENOUGH_SPACE;
            std::ranges::copy(named, locations);
            *count = named.size();
            return answer;
        };
    }
    void TearDown() override {
        TulmFreeAdapterList(&functions);
        TulmFreeAdapterList(&cards);
    }

    static inline std::vector<VEK_DEVICE_LOCATION> named;
    static inline VEK_STATUS answer;
    const COMPUTER computer{
        "adapter 0:3:0.0 brenq\n"
        "adapter 0:5:2.0 brenq\n"
        "adapter 0:5:2.1 brenq\n"};
    TULM_ADAPTER_LIST* cards = nullptr;
    TULM_ADAPTER_LIST* functions = nullptr;
    TULM_ADAPTER_NODE* parent = nullptr;
};

TEST_F(VirtualFunctions, StayInTheParentsOrderAndOnlyTheFirstAreOpenedForTests) {
    const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
    functions = TulmInitializeVirtualFunctionAdapters(parent, 1);
    ASSERT_EQ(Places(functions), "0:5:2.1 0:5:2.0");
    EXPECT_TRUE(trace.Has(" Found VF #0 at 5/2.1\n"));
    for (const uint32_t n : {0, 1}) {
        TULM_ADAPTER_NODE* function = TulmGetNthAdapter(functions, n);
        EXPECT_EQ(TulmGetInitFlags(function), n == 0 ? 0xFF00'0000 : 0);
        EXPECT_EQ(_VekGetTulmAdapter(function->VekHandle), function);
    }
}

TEST_F(VirtualFunctions, OneThatDoesNotOpenStaysListedAndDoesNotHoldUpTheNext) {
    MachineOtherProcessMarksInUse(MachineDevice("0:5:2.1"), true);
    const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
    functions = TulmInitializeVirtualFunctionAdapters(parent, 4);
    ASSERT_EQ(TulmGetAdapterCount(functions), 2u);
    EXPECT_TRUE(trace.Has(" Couldn't init VF adapter #0. Failed code 0xc86a201a, "));
    EXPECT_EQ(TulmGetNthAdapter(functions, 0)->VekHandle, nullptr);
    EXPECT_NE(TulmGetNthAdapter(functions, 1)->PacketContext, nullptr);
}

TEST_F(VirtualFunctions, AFailedRequestOrAllocationLeavesNothingBehind) {
    const uint32_t allocations = MachineAllocations();
    FailEachStep({MACHINE_ALLOCATION}, [&](FAILING_STEP& step) {
        step.Arm();
        const VEK_STATUS status = TulmGenerateVirtualAdapterList(parent->VekHandle, &functions);
        const bool failed = step.Disarm();
        EXPECT_EQ(status, functions != nullptr ? VEK_SUCCESS : TULM_LIST_NOT_GENERATED);
        if (failed) TulmFreeAdapterList(&functions);
    });
    ASSERT_EQ(TulmGetAdapterCount(functions), 2u);
    answer = VEK_TIMEOUT;
    EXPECT_EQ(TulmGenerateVirtualAdapterList(parent->VekHandle, &functions),
              TULM_LIST_NOT_GENERATED);
    EXPECT_EQ(TulmInitializeVirtualFunctionAdapters(parent, 1), nullptr);
    EXPECT_EQ(MachineAllocations(), allocations);
}

TEST(OpenAdapter, PreparesWhatTheFlagsAskFor) {
    const struct {
        VEK_INIT_FLAGS flags;
        bool address;
        bool packets;
    } cases[] = {
        {0, false, false},
        {kBrenqToolsFlags, true, false},
        {kBrenqOwnQueueFlags | VEK_INIT_TRANSMIT_RECEIVE, true, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.flags);
        LISTED_ADAPTER listed;
        TULM_ADAPTER_NODE* adapter = listed.Adapter;
        adapter->CorruptPacket.Stored = 1;
        adapter->Progress.Interval = 1;
        ASSERT_EQ(listed.Open(c.flags), VEK_SUCCESS);

        uint8_t address[6] = {};
        if (c.address) (void)VekReadAdapterMacAddress(adapter->VekHandle, address);
        EXPECT_TRUE(std::ranges::equal(address, adapter->MacAddress));
        EXPECT_NE(TulmGetModuleData(adapter), nullptr);
        EXPECT_EQ(TulmGetCorruptedPacket(adapter), nullptr);
        EXPECT_EQ(adapter->Progress.Interval, 0u);
        ASSERT_EQ(adapter->PacketContext != nullptr, c.packets);
        if (!c.packets) continue;
        EXPECT_EQ(adapter->PacketContext->PacketSequence, 1u);
        EXPECT_EQ(adapter->QueueCounterCount, VekGetRxQueueCount(adapter->VekHandle));
        EXPECT_FALSE(std::ranges::is_sorted(adapter->RandomTable));
        std::ranges::sort(adapter->RandomTable);
        EXPECT_EQ(std::ranges::adjacent_find(adapter->RandomTable), std::end(adapter->RandomTable));
    }
}

TEST(OpenAdapter, ASecondOpeningGivesBackAllOfTheFirst) {
    LISTED_ADAPTER listed;
    constexpr VEK_INIT_FLAGS flags = kBrenqOwnQueueFlags | VEK_INIT_TRANSMIT_RECEIVE;
    ASSERT_EQ(listed.Open(flags), VEK_SUCCESS);
    const uint32_t allocations = MachineAllocations();
    const TRACE_RECORDER trace(VEK_TRACE_INIT);
    ASSERT_EQ(listed.Open(flags), VEK_SUCCESS);
    EXPECT_TRUE(trace.Has("Adapter needs to be released first\n"));
    EXPECT_EQ(MachineAllocations(), allocations);

    EXPECT_EQ(TulmReleaseAdapter(listed.Adapter), VEK_SUCCESS);
    EXPECT_FALSE(TulmIsTestSupported(listed.Adapter, TULM_TEST_EEPROM));
}

TEST(OpenAdapter, FailedOpeningsDoNotUseUpTheHandles) {
    LISTED_ADAPTER listed;
    MachineOtherProcessMarksInUse(listed.Bench.Device, true);
    for (uint32_t i = 0; i <= VEK_MAX_ADAPTERS; ++i) {
        ASSERT_EQ(listed.Open(kBrenqOwnQueueFlags), VEK_ADAPTER_IN_USE);
        ASSERT_EQ(TulmGetAdapterHandle(listed.Adapter), nullptr);
    }
    MachineOtherProcessMarksInUse(listed.Bench.Device, false);
    EXPECT_EQ(listed.Open(kBrenqOwnQueueFlags), VEK_SUCCESS);
}

TEST(MultiAdapterTable, HoldsSixteenRows) {
    static TULM_ADAPTER_NODE adapter;
    const uint8_t destination[6] = {1, 2, 3, 4, 5, 6};
    EXPECT_EQ(TulmAddMultiAdapterTxRx(&adapter, nullptr, 1), VEK_INVALID_PARAMETER);
    for (uint32_t i = 0; i < 16; ++i)
        ASSERT_EQ(TulmAddMultiAdapterTxRx(&adapter, destination, i % 4), VEK_SUCCESS);
    EXPECT_EQ(TulmAddMultiAdapterTxRx(&adapter, destination, 1), TULM_MULTI_ADAPTER_LIST_FULL);
    const TULM_MULTI_ADAPTER_ROW& last = TulmGetMultiAdapterTxRxList()[15];
    EXPECT_EQ(last.Role, 3u);
    EXPECT_EQ(last.Destination[5], 6);

    EXPECT_EQ(TulmClearMultiAdapterTxRxList(), VEK_SUCCESS);
    EXPECT_EQ(last.Adapter, nullptr);
    EXPECT_EQ(TulmTestMultipleAdapterTxRx(nullptr, nullptr, 0, nullptr, nullptr),
              TULM_MULTI_ADAPTER_LIST_EMPTY);
}

}  // namespace
