#include "module5/brenq_adapter.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <vector>

#include "adapter.h"
#include "module5/brenq_discovery.h"
#include "module5/brenq_fixture.h"
#include "module5/brenq_log_fixture.h"
#include "module5/flash/brenq_blank_flash.h"
#include "module5/flash/brenq_flash_programming.h"
#include "module5/flash/brenq_image_update.h"
#include "module5/link/brenq_loopback.h"
#include "module5/traffic/brenq_traffic_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"

namespace {

constexpr VEK_INIT_FLAGS kTrafficFlags = kBrenqOwnQueueFlags | VEK_INIT_TRANSMIT_RECEIVE;

TEST(BrenqRecognition, NeedsTheMakerAndAKnownDevice) {
    struct {
        uint16_t vendor;
        uint16_t device;
        VEK_MAC_TYPE type;
    } const cases[] = {
        {0x5456, 0x1580, 0x50001},
        {0x5456, 0x37CC, 0x50003},
        {0x5456, 0x158C, 0},
        {0x5457, 0x1580, 0},
    };
    for (const auto& c : cases) {
        PCI_DEVICE header{};
        header.VendorId = c.vendor;
        header.DeviceId = c.device;
        EXPECT_EQ(_VekBrenqGetMacTypeFromPci(&header), c.type) << c.device;
        EXPECT_EQ(_VekBrenqIsDeviceSupported(&header), c.type != 0) << c.device;
    }
}

TEST(BrenqOpening, ForTheUtilityKeepsToItsOrderAndLeavesTheToolsQueueFree) {
    BRENQ_BENCH bench;
    MachineClearLog();
    ASSERT_EQ(bench.Open(), VEK_SUCCESS);
    const std::string traffic =
        LoggedOrder({0xB8188, 0x1C0480, 0xBE4A8, 0x9C000, 0xB6100, 0xB6108, 0x78E8C, 0xBE484,
                     0xB6104, 0x80240, 0x802C0, 0xB6114, 0x80200, 0x80280});
    const std::string take = "r80240 w80240 w802C0 cmd4 ";
    const std::string ports = "cmdFF03 cmdFF03 cmdFF03 cmdFF03 ";
    const std::string give = "r80240 w802C0 w80240";
    EXPECT_EQ(traffic,
              "rB8188 r1C0480 rBE4A8 r9C000 rB6100 rB6108 r78E8C rBE484 rB6104 rBE484 "
              "r80240 w80240 w802C0 cmd1 rB6114 rB6114 rB6114 rB6114 rB6114 rB6114 cmd9 " +
                  give + " " + take + "cmdB " + ports + give + " " + take + "cmdA " + ports + give);
    EXPECT_TRUE(IsBrenqToolsQueueFree(bench.Device));
}

TEST(BrenqOpening, FlagsDecideWhatIsOffered) {
    struct {
        VEK_INIT_FLAGS given;
        VEK_INIT_FLAGS stored;
        bool tools_queue;
        bool started;
        VEK_STATUS word_read;
        VEK_STATUS queue_start;
    } const cases[] = {
        {0, 0, false, false, VEK_NOT_IMPLEMENTED, VEK_NOT_IMPLEMENTED},
        {0x800, 0x800, false, false, VEK_NOT_IMPLEMENTED, VEK_ADMINQ_INITIALIZATION_FAILED},
        {0x10000000, 0x10000000, false, true, VEK_NOT_IMPLEMENTED, VEK_ADMINQ_ALREADY_INITIALIZED},
        {0x20000000, 0x60000000, true, true, VEK_SUCCESS, VEK_ADMINQ_ALREADY_INITIALIZED},
        {0x50000000, 0x70000000, false, true, VEK_SUCCESS, VEK_ADMINQ_ALREADY_INITIALIZED},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.given);
        BRENQ_OPEN_BENCH bench("", c.given);
        EXPECT_EQ(bench.Handle->InitFlags, c.stored);
        EXPECT_EQ(_VekBrenqHw(bench.Handle)->aq.tools_queue, c.tools_queue);
        EXPECT_EQ(!BrenqModelOpcodes(bench.Device).empty(), c.started);
        uint32_t firmware = 7;
        EXPECT_EQ(VekGetFirmwareStatus(bench.Handle, &firmware), VEK_SUCCESS);
        EXPECT_EQ(firmware, c.started ? 0u : 1u);
        uint16_t word = 0;
        EXPECT_EQ(VekReadEeprom16(bench.Handle, 0, &word), c.word_read);
        EXPECT_EQ(VekInitializeAdminQ(bench.Handle, 32), c.queue_start);
    }
}

void Healthy(MACHINE_DEVICE*) {}
void NewerApi(MACHINE_DEVICE* device) { BrenqModelSwitches(device).ApiMajor = 2; }
void Frozen(MACHINE_DEVICE* device) { BrenqModelFreeze(device, true); }
void NoCapabilities(MACHINE_DEVICE* device) { BrenqModelAnswer(device, 0x000A, 0x41); }
void NoSwitch(MACHINE_DEVICE* device) { BrenqModelAnswer(device, 0x0200, 0x41); }
void DeadWindow(MACHINE_DEVICE* device) { ModelForceBits(device, 0xB8188, ~0u, ~0u); }
void DeadStatus(MACHINE_DEVICE* device) { ModelForceBits(device, 0x1C0AB4, ~0u, 0); }

// The bench itself checks that nothing stays allocated or mapped.
TEST(BrenqOpening, AnswersForEveryKindOfAdapter) {
    struct {
        const char* what;
        const char* settings;
        void (*prepare)(MACHINE_DEVICE*);
        VEK_INIT_FLAGS flags;
        VEK_STATUS status;
    } const cases[] = {
        {"registers by ports", "", Healthy, 0x60000004, VEK_INVALID_PARAMETER},
        {"hidden flash", "window=none", Healthy, 0x60000800, VEK_NO_FLASH},
        {"no flash without its registers' address", "", DeadWindow, 0x60000800, VEK_NO_FLASH},
        {"no way to the registers", "", DeadStatus, 0x10000002, VEK_ADAPTER_INITIALIZATION_FAILED},
        {"newer firmware", "", NewerApi, 0x60000800, VEK_ADMINQ_API_UNSUPPORTED},
        {"newer firmware accepted", "", NewerApi, 0x60000820, VEK_SUCCESS},
        {"silent firmware", "", Frozen, 0x60000800, VEK_ADMINQ_INITIALIZATION_FAILED},
        {"silent, but blank", "blank=1", Frozen, 0x60000800, VEK_SUCCESS},
        {"silent, but direct", "direct=1", Frozen, 0x60000000, VEK_SUCCESS},
        {"direct with one flag more", "direct=1", Frozen, 0x60000800,
         VEK_ADMINQ_INITIALIZATION_FAILED},
        {"no capabilities", "", NoCapabilities, 0x60000800, VEK_ADAPTER_INITIALIZATION_FAILED},
        {"no switch", "", NoSwitch, 0x70000000, VEK_ADAPTER_INITIALIZATION_FAILED},
        {"the tools queue needs no switch", "", NoSwitch, 0x60000800, VEK_SUCCESS},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BRENQ_BENCH bench(c.settings);
        c.prepare(bench.Device);
        EXPECT_EQ(bench.Open(c.flags), c.status);
        bench.Close();
        for (const uint32_t length : {0x80200, 0x80280, 0x80240, 0x802C0}) {
            EXPECT_EQ(ModelRegister(bench.Device, length), 0u) << std::hex << length;
        }
    }
}

TEST(BrenqOpening, LeavesNothingBehindWhicheverStepFails) {
    for (const VEK_INIT_FLAGS flags : {kBrenqToolsFlags, kTrafficFlags}) {
        for (const MACHINE_EVENT event : {MACHINE_ALLOCATION, MACHINE_COMMAND, MACHINE_READ}) {
            BRENQ_BENCH bench;
            SCOPED_TRACE(flags);
            FailEachStep({event}, [&](FAILING_STEP& step) {
                step.Arm();
                (void)bench.Open(flags);
                step.Disarm();
                bench.Close();
                ASSERT_EQ(bench.Leftovers(), "");
                ASSERT_EQ(ModelRegister(bench.Device, 0x80240), 0u);
                ASSERT_EQ(ModelRegister(bench.Device, 0x80200), 0u);
                ASSERT_EQ(BrenqModelNvmAccess(bench.Device), 0u);
            });
        }
    }
}

TEST(BrenqOpening, AFailureLeavesAHandleWithoutOperations) {
    BRENQ_BENCH bench("window=none");
    const VEK_DEVICE_LOCATION location = BareLocation(3);
    ASSERT_EQ(VekInitializeAdapter(&location, nullptr, &bench.Handle, kBrenqToolsFlags),
              VEK_NO_FLASH);
    uint16_t word = 0;
    EXPECT_EQ(VekReadEeprom16(bench.Handle, 0, &word), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(_VekBrenqReleaseAdapter(bench.Handle), VEK_SUCCESS);
}

TEST(BrenqOpening, FallsBackToConfigurationSpace) {
    BRENQ_BENCH bench;
    DeadWindow(bench.Device);
    ASSERT_EQ(bench.Open(VEK_INIT_EXCLUSIVE), VEK_SUCCESS);
    EXPECT_EQ(bench.Handle->InitFlags, 0x10000002u);
    EXPECT_EQ(VekGetRegisterBaseAddress(bench.Handle, nullptr), nullptr);
    char version[64];
    EXPECT_EQ(VekGetFirmwareVersionString(bench.Handle, version), VEK_SUCCESS);
}

TEST(BrenqOpening, AsksAgainForALongCapabilityList) {
    BRENQ_BENCH bench;
    auto& extra = BrenqModelSwitches(bench.Device).ExtraCapabilities;
    extra.assign(60, {0x7777, 0});
    extra.push_back({0x42, 5});
    ASSERT_EQ(bench.Open(), VEK_SUCCESS);
    EXPECT_EQ(_VekBrenqHw(bench.Handle)->function_capabilities.tx_queue_pairs, 5u);
}

TEST(BrenqOpening, LearnsTheSwitchOnItsOwnQueue) {
    BRENQ_BENCH bench;
    BRENQ_MODEL_SWITCH& model = BrenqModelSwitch(bench.Device);
    model.Vebs.push_back({0x123, model.MacSeid, model.Vsis[0].Seid, 0, 1});
    model.Vsis[0].Properties[6] = 0x5A;
    model.Vsis.emplace_back().Seid = 0x3FF;  // of a virtual function
    ASSERT_EQ(bench.Open(kBrenqOwnQueueFlags), VEK_SUCCESS);
    const VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(bench.Handle);
    EXPECT_EQ(brenq->MacSeid, model.MacSeid);
    EXPECT_EQ(brenq->PfSeid, model.FunctionSeid);
    EXPECT_EQ(brenq->MainVsiSeid, model.Vsis[0].Seid);
    EXPECT_EQ(brenq->MainVsi.uplink_seid, model.Vsis[0].Uplink);
    EXPECT_EQ(brenq->MainVsi.properties.security_flags, 0x5A);
    EXPECT_TRUE(brenq->VebPresent);
    EXPECT_EQ(brenq->VebSeid, 0x123);
    EXPECT_EQ(brenq->VebUplinkSeid, model.FunctionSeid);
}

TEST(BrenqOpening, TakesTheVsiThatItsFunctionNamesOrElseTheLastAndKeepsIt) {
    struct {
        const char* what;
        std::vector<std::array<uint8_t, 3>> elements;  // type, SEID, uplink
        uint16_t main_vsi;
    } const cases[] = {
        {"named, the first", {{2, 1, 10}, {19, 10, 3}, {19, 11, 3}}, 10},
        {"named after both", {{19, 10, 3}, {19, 11, 3}, {2, 1, 10}}, 10},
        {"no function", {{19, 10, 3}, {19, 11, 3}}, 11},
        {"a function that names none", {{2, 1, 0}, {19, 10, 3}, {19, 11, 3}}, 11},
        {"another function before it", {{2, 1, 10}, {19, 10, 3}, {2, 2, 11}, {19, 11, 3}}, 11},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BRENQ_BENCH bench;
        for (const uint16_t seid : {10, 11, 12})
            BrenqModelSwitch(bench.Device).Vsis.emplace_back().Seid = seid;
        auto elements = c.elements;
        BrenqModelSwitches(bench.Device).Intercept = [&](BRENQ_MODEL_COMMAND& command) {
            if (command.Request.Opcode() != 0x0200) return false;
            std::vector<uint8_t>& reply = command.Reply;
            reply.assign(16, 0);
            reply[0] = static_cast<uint8_t>(elements.size());
            for (const auto& [type, seid, uplink] : elements) {
                reply.insert(reply.end(), {type, 0, seid, 0, uplink});
                reply.resize(reply.size() + 11);
            }
            return true;
        };
        ASSERT_EQ(bench.Open(kBrenqOwnQueueFlags), VEK_SUCCESS);
        const VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(bench.Handle);
        EXPECT_EQ(brenq->MainVsiSeid, c.main_vsi);
        elements.push_back({19, 12, 3});  // of a new virtual function
        EXPECT_EQ(_VekBrenqGetSwitchConfiguration(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(brenq->MainVsiSeid, c.main_vsi);
        EXPECT_EQ(brenq->MainVsi.seid, c.main_vsi);
    }
}

TEST(BrenqOpening, KeepsNoMoreSwitchElementsThanItsBufferHolds) {
    for (const uint8_t reported : {0, 200}) {
        BRENQ_BENCH bench;
        BrenqModelSwitches(bench.Device).Intercept = [=](BRENQ_MODEL_COMMAND& command) {
            if (command.Request.Opcode() != 0x0200) return false;
            command.Reply = {reported, 0};
            return true;
        };
        ASSERT_EQ(bench.Open(kBrenqOwnQueueFlags), VEK_SUCCESS);
        const auto* saved = _VekBrenqInterface(bench.Handle)->SwitchConfiguration;
        EXPECT_EQ(saved != nullptr ? saved->reported : -1, reported != 0 ? 31 : -1);
    }
}

TEST(BrenqOpening, ClosesAnOpenAlternateRamOnTheTwoDevicesThatHaveOne) {
    struct {
        const char* what;
        const char* settings;
        bool reported_open;
        uint32_t switch_refusals;
        bool stays_open;
        VEK_STATUS status;
        int closings;
    } const cases[] = {
        {"closed already", "device=0x1587", false, 0, false, VEK_SUCCESS, 0},
        {"reported open", "device=0x1588", true, 0, false, VEK_SUCCESS, 1},
        {"will not close", "device=0x1587", true, 0, true, VEK_ADAPTER_INITIALIZATION_FAILED, 1},
        {"shown by the switch", "device=0x1587", false, 1, false, VEK_SUCCESS, 1},
        {"another device", "", false, 1, false, VEK_ADAPTER_INITIALIZATION_FAILED, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BRENQ_BENCH bench(c.settings);
        BrenqModelSwitches(bench.Device).AlternateConfigurationOpen = c.reported_open;
        BrenqModelAnswer(bench.Device, 0x0200, 0x41, c.switch_refusals);
        if (c.stays_open) BrenqModelAnswer(bench.Device, 0x0904, 0);
        EXPECT_EQ(bench.Open(kBrenqOwnQueueFlags), c.status);
        EXPECT_EQ(std::ranges::count(BrenqModelOpcodes(bench.Device), 0x0904), c.closings);
    }
}

void NeedsResetForAltRam(MACHINE_DEVICE* device) {
    BrenqModelSwitches(device).AlternateConfigurationOpen = true;
    BrenqModelSwitches(device).AlternateConfigurationNeedsReset = true;
}

TEST(BrenqOpening, CarriesFramesAfterTheResetThatClosesTheAlternateRam) {
    BRENQ_BENCH bench("device=0x1587");
    NeedsResetForAltRam(bench.Device);
    MachineClearLog();
    ASSERT_EQ(bench.Open(kTrafficFlags), VEK_SUCCESS);
    EXPECT_NE(LoggedOrder({0xB8190}).find("wB8190"), std::string::npos);

    StartTraffic(bench.Handle);
    ASSERT_TRUE(_VekBrenqSetLoopbackMode(bench.Handle, VEK_LOOPBACK_MAC));
    const TEST_FRAME frame = TestFrame(64);
    EXPECT_EQ(SendTestFrame(bench.Handle, frame), VEK_SUCCESS);
    EXPECT_EQ(ReceiveTestFrame(bench.Handle), frame);
}

TEST(BrenqOpening, LeavesNothingBehindWhenItFailsAfterThatReset) {
    BRENQ_BENCH bench("device=0x1587");
    NeedsResetForAltRam(bench.Device);
    NoSwitch(bench.Device);
    EXPECT_EQ(bench.Open(kTrafficFlags), VEK_ADAPTER_INITIALIZATION_FAILED);
    EXPECT_EQ(bench.Leftovers(), "");
}

TEST(BrenqOpening, PreparesTraffic) {
    BRENQ_BENCH bench("device=0x37CC queues=12");
    ModelSetRegister(bench.Device, 0xBE480, 0x3001);
    ModelForceBits(bench.Device, 0xBE494, 0x3FFF, 0x2000 | 0x7F << 2 | 3);
    ModelForceBits(bench.Device, 0x1C0480, 3, 1);
    ModelForceBits(bench.Device, 0x1E2140, 0xFFFF0000, 9000u << 16);
    ASSERT_EQ(bench.Open(kTrafficFlags), VEK_SUCCESS);
    EXPECT_EQ(_VekBrenqInterface(bench.Handle)->TxQueueCount, 12u);
    EXPECT_EQ(_VekBrenqInterface(bench.Handle)->RxQueueCount, 12u);
    EXPECT_EQ(VekGetAdapterCapabilities(bench.Handle), 0x09E120DDu);
    EXPECT_EQ(bench.Handle->MaxFrameSize, 9000u);
    EXPECT_EQ(_VekBrenqInterface(bench.Handle)->QueueMapBase, 0x7Fu - 1);
    EXPECT_EQ(bench.Handle->TimeSync.ClockPeriod.Mantissa, 1600u);
    EXPECT_EQ(ModelRegister(bench.Device, 0x1C0AC0) & 0xE0000, 0xC0000u);
    EXPECT_EQ(ModelRegister(bench.Device, 0xBE480), 0x1001u);
    EXPECT_EQ(BrenqModelOpcodes(bench.Device).back(), 0x0A05);
}

TEST(BrenqOpening, CountsQueuesByTheRegisterWhenTheFirmwareNamesNone) {
    struct {
        uint32_t allocation;
        uint32_t queues;
    } const cases[] = {
        {0x8013'0010, 4},
        {0x0013'0010, 0},  // not valid
        {0x800E'0010, 0},  // the last before the first
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.allocation);
        BRENQ_BENCH bench("queues=0");
        ModelForceBits(bench.Device, 0x1C0400, ~0u, c.allocation);
        ASSERT_EQ(bench.Open(kTrafficFlags), VEK_SUCCESS);
        EXPECT_EQ(_VekBrenqInterface(bench.Handle)->RxQueueCount, c.queues);
        EXPECT_EQ(bench.Handle->InitFlags, c.queues != 0 ? kTrafficFlags : kBrenqOwnQueueFlags);
    }
}

TEST(BrenqFunctionTable, FollowsTheModeAndTheDevice) {
    struct {
        const char* settings;
        bool erase;
        bool byte_writes;
        bool modules;
        uint32_t external_phy;
        decltype(VEK_ADAPTER_FUNCTION_TABLE::WriteSharedFlashImageEx) shared_writer;
    } const cases[] = {
        {"", false, false, true, 0, _VekBrenqWriteSharedFlashImageEx},
        {"device=0x1589 direct=1", true, true, true, 2, _VekBrenqWriteSharedFlashImageEx},
        {"device=0x158A blank=1", true, true, false, 1, _VekBrenqWriteFlashImageEx},
        {"device=0x37D3 direct=1", true, false, true, 1, _VekBrenqWriteSharedFlashImageEx},
        {"device=0x37D1 blank=1", true, false, false, 2, nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        BRENQ_OPEN_BENCH bench(c.settings);
        const VEK_ADAPTER_FUNCTION_TABLE& table = bench.Handle->Table;
        EXPECT_EQ(table.EraseFlashImage != nullptr, c.erase);
        EXPECT_EQ(table.WriteFlash8 != nullptr, c.byte_writes);
        EXPECT_EQ(table.VerifyNvmModule != nullptr, c.modules);
        EXPECT_EQ(table.UpdateFlashModule != nullptr, c.modules);
        EXPECT_EQ(table.UpdateEepromChecksum != _VekBrenqBlankFlashUpdateChecksum, c.modules);
        EXPECT_EQ(table.WriteSharedFlashImageEx, c.shared_writer);
        EXPECT_EQ(VekGetExternalPhyKind(bench.Handle), c.external_phy);
    }
}

}  // namespace
