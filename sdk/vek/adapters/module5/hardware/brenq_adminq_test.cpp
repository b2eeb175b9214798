#include "module5/hardware/brenq_adminq.h"

#include <gtest/gtest.h>

#include <numeric>

#include "module5/hardware/brenq_commands.h"
#include "module5/hardware/brenq_hw_fixture.h"
#include "module5/hardware/brenq_osdep.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

constexpr uint16_t kPlainCommand = 0x0302;
constexpr uint32_t kSendLength = 0x80200;
constexpr uint32_t kSendHead = 0x80300;
constexpr uint32_t kReceiveHead = 0x80380;

brenq_status Send(brenq_hw* hw, const brenq_aq_cmd_details* details = nullptr) {
    return brenq_aq_execute(hw, kPlainCommand, {}, details);
}

bool PostEvent(const BRENQ_HW_BENCH& bench, uint16_t opcode, std::vector<uint8_t> data = {},
               uint16_t flags = 0, uint16_t retval = 0) {
    BRENQ_MODEL_DESCRIPTOR event;
    event.Put(0, 2, flags);
    event.Put(2, 2, opcode);
    event.Put(6, 2, retval);
    event.Put(24, 8, 0x5555'5555'5555'5000);  // where the slot had its buffer's address
    return BrenqModelPostEvent(bench.Device, false, event, data);
}

TEST(BrenqAdminQueue, StartsAndStopsWithTheRegistersInOrder) {
    BRENQ_HW_BENCH bench;
    brenq_hw* hw = bench.Hw;
    const uint32_t tail = hw->aq.send.next_to_use + 1;
    EXPECT_EQ(brenq_adminq_stop(hw), 0);
    EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0x80400, tail},
                                               {0x80300, 0},
                                               {0x80400, 0},
                                               {0x80200, 0},
                                               {0x80000, 0},
                                               {0x80100, 0},
                                               {0x80380, 0},
                                               {0x80480, 0},
                                               {0x80280, 0},
                                               {0x80080, 0},
                                               {0x80180, 0}}));
    ASSERT_EQ(bench.Opcodes(), std::vector<uint16_t>{0x0003});
    EXPECT_EQ(BrenqModelCommands(bench.Device)[0].Request.Get(16, 4), 1u);
    EXPECT_EQ(Send(hw), -32);
    EXPECT_EQ(brenq_adminq_reclaim_send_ring(hw), 0);
    EXPECT_EQ(brenq_adminq_reprogram(hw), -32);
    EXPECT_EQ(brenq_adminq_stop_send_queue(hw), -63);

    bench.Forget();
    ASSERT_EQ(brenq_adminq_start(hw), 0);
    const uint64_t send = hw->aq.send.descriptors.physical;
    const uint64_t receive = hw->aq.receive.descriptors.physical;
    REGISTER_WRITES writes = LoggedWrites();
    writes.resize(11);
    EXPECT_EQ(writes, (REGISTER_WRITES{{0x80300, 0},
                                       {0x80400, 0},
                                       {0x80200, 0x80000020},
                                       {0x80000, send},
                                       {0x80100, send >> 32},
                                       {0x80380, 0},
                                       {0x80480, 0},
                                       {0x80280, 0x80000020},
                                       {0x80080, receive},
                                       {0x80180, receive >> 32},
                                       {0x80480, 31}}));
    EXPECT_EQ(bench.Opcodes(), (std::vector<uint16_t>{0x0001, 0x0009}));

    EXPECT_EQ(brenq_adminq_start(hw), -63);
    EXPECT_EQ(Send(hw), 0) << "the refused start has left the queue running";
}

TEST(BrenqAdminQueue, AResetDoesNotPassForTheAnswerToTheLastSlot) {
    BRENQ_HW_BENCH bench;
    const brenq_adminq_ring& ring = bench.Hw->aq.send;
    while (ring.next_to_use != ring.count - 1) ASSERT_EQ(Send(bench.Hw), 0);
    bench.Switches.Intercept = [&](BRENQ_MODEL_COMMAND&) {
        for (const uint32_t cleared : {kSendHead, kSendLength}) {
            ModelForceBits(bench.Device, cleared, UINT32_MAX, 0);
        }
        return false;
    };
    EXPECT_EQ(Send(bench.Hw), -54);
}

TEST(BrenqAdminQueue, StopLeavesTheToolsRegistersToTheirOwner) {
    BRENQ_OPEN_BENCH bench;
    BrenqModelOtherAgentHoldsToolsQueue(bench.Device, true);
    MachineClearLog();
    EXPECT_EQ(brenq_adminq_stop(_VekBrenqHw(bench.Handle)), 0);
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});
}

TEST(BrenqAdminQueue, StartReadsTheVersionsOfTheNvm) {
    BRENQ_HW_BENCH bench;
    const std::pair<uint32_t, uint16_t> words[] = {
        {0x18, 0x5012},  {0x2D, 0x3344}, {0x2E, 0x1122}, {0x783, 0x0A0B},
        {0x784, 0x0C0D}, {0x82, 0xBAD1}, {0x83, 0xBAD2},
    };
    for (auto [word, value] : words) BrenqModelSetWord(bench.Device, word, value);
    const std::pair<uint16_t, uint32_t> cases[] = {{0x700, 0x0A0B0C0D}, {0xFFFF, 0}, {0x7FFF, 0}};
    for (auto [pointer, oem_version] : cases) {
        SCOPED_TRACE(pointer);
        BrenqModelSetWord(bench.Device, 0x17, pointer);
        (void)brenq_adminq_stop(bench.Hw);
        ASSERT_EQ(brenq_adminq_start(bench.Hw), 0);
        EXPECT_EQ(bench.Hw->nvm.version, 0x5012);
        EXPECT_EQ(bench.Hw->nvm.track_id, 0x11223344u);
        EXPECT_EQ(bench.Hw->nvm.oem_version, oem_version);
    }
}

TEST(BrenqAdminQueue, FailedStartLeavesNothingBehind) {
    using B = BRENQ_HW_BENCH&;
    const struct {
        const char* what;
        void (*prepare)(B bench);
        int32_t status;
        uint64_t milliseconds;
    } cases[] = {
        {"no buffers", [](B b) { b.Hw->aq.receive_buffer_size = 0; }, -4, 0},
        {"send base stuck", [](B b) { ModelForceBits(b.Device, 0x80000, 1, 1); }, -53, 0},
        {"receive base stuck", [](B b) { ModelForceBits(b.Device, 0x80080, 1, 1); }, -53, 0},
        {"version refused", [](B b) { BrenqModelAnswer(b.Device, 0x0001, 9); }, -53, 0},
        {"ten attempts", [](B b) { BrenqModelFreeze(b.Device, true); }, -54, 10 * (250 + 100)},
        {"API 2", [](B b) { b.Switches.ApiMajor = 2; }, -65, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BRENQ_HW_BENCH bench;
        (void)brenq_adminq_stop(bench.Hw);
        const uint32_t blocks = MachineAllocations();
        c.prepare(bench);
        EXPECT_NEAR(MillisecondsOf([&] { EXPECT_EQ(brenq_adminq_start(bench.Hw), c.status); }),
                    c.milliseconds, 20);
        EXPECT_EQ(MachineAllocations(), blocks);
        EXPECT_EQ(ModelRegister(bench.Device, 0x80200), 0u);
        EXPECT_EQ(ModelRegister(bench.Device, 0x80280), 0u);
        EXPECT_EQ(Send(bench.Hw), -32);
    }
}

TEST(BrenqAdminQueue, TheUpperHalvesOfTheRingsAddressesNeedNotReadBack) {
    BRENQ_HW_BENCH bench;
    (void)brenq_adminq_stop(bench.Hw);
    for (const uint32_t upper_half : {0x80100, 0x80180}) {
        ModelForceBits(bench.Device, upper_half, ~0u, 0);
    }
    ASSERT_EQ(brenq_adminq_start(bench.Hw), 0);
    EXPECT_EQ(Send(bench.Hw), 0);
}

TEST(BrenqAdminQueue, StartSurvivesEveryFailedAllocation) {
    BRENQ_HW_BENCH bench;
    (void)brenq_adminq_stop(bench.Hw);
    bench.Hw->aq.send_entries = bench.Hw->aq.receive_entries = 3;
    const uint32_t blocks = MachineAllocations();
    const uint32_t steps = FailEachStep({MACHINE_ALLOCATION}, [&](FAILING_STEP& step) {
        step.Arm();
        const brenq_status status = brenq_adminq_start(bench.Hw);
        if (!step.Disarm()) {
            EXPECT_EQ(status, 0);
            return;
        }
        ASSERT_EQ(status, -18);
        ASSERT_EQ(MachineAllocations(), blocks);
    });
    EXPECT_GT(steps, 10u);
}

TEST(BrenqAdminQueue, StartWaitsForALateFirmwareAndCanAcceptANewerApi) {
    BRENQ_HW_BENCH bench;
    (void)brenq_adminq_stop(bench.Hw);
    bench.Switches.ApiMajor = 2;
    bench.Hw->aq.accept_newer_api = true;
    bench.Switches.Failure = BRENQ_MODEL_FAILURE::SILENCE;
    MachineFail(MACHINE_COMMAND, 1);
    EXPECT_EQ(brenq_adminq_start(bench.Hw), 0);
    EXPECT_TRUE(MachineFailed());
    EXPECT_EQ(bench.Hw->aq.api_major, 2);
}

TEST(BrenqAdminQueue, CarriesFullBuffersBothWaysAroundTheRing) {
    for (const char* mode : {"", kDriverMode}) {
        SCOPED_TRACE(mode);
        BRENQ_HW_BENCH bench("", mode);
        bench.Switches.CommandLatency = 2'500;
        bench.Switches.Intercept = [](BRENQ_MODEL_COMMAND& command) {
            command.Reply.assign(command.Data.rbegin(), command.Data.rend());
            command.Answer.Put(20, 4, command.Request.Get(16, 4) + 1);
            return true;
        };
        for (uint32_t i = 0; i < 70; ++i) {
            std::vector<uint8_t> buffer(4096);
            std::iota(buffer.begin(), buffer.end(), i);
            const std::vector<uint8_t> reversed(buffer.rbegin(), buffer.rend());
            brenq_aq_desc desc = brenq_aq_build(kPlainCommand, {{AqDword(16), i}});
            desc.flags |= brenq_aq_buffer_flags(BRENQ_TO_FIRMWARE, buffer.size());
            const auto send = i % 2 == 0 ? brenq_send_aq_command : brenq_adminq_post_command;
            ASSERT_EQ(send(bench.Hw, &desc, buffer.data(), 4096, nullptr), 0);
            ASSERT_EQ(desc.param1, i + 1);
            ASSERT_EQ(buffer, reversed);
        }
    }
}

TEST(BrenqAdminQueue, JudgesACommandByTheLowByteOfItsReturnValue) {
    BRENQ_HW_BENCH bench;
    const struct {
        uint16_t retval;
        int32_t status;
        uint32_t kept;
    } cases[] = {{0x000C, -53, 12}, {0x0100, 0, 0}, {0x0208, -53, 8}, {0, 0, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.retval);
        BrenqModelAnswer(bench.Device, kPlainCommand, c.retval, 1);
        brenq_aq_desc desc = brenq_aq_build(kPlainCommand);
        EXPECT_EQ(brenq_aq_send(bench.Hw, &desc, nullptr), c.status);
        EXPECT_EQ(desc.retval, c.retval);
        EXPECT_EQ(bench.Hw->aq.last_send_retval, c.kept);
    }
}

TEST(BrenqAdminQueue, RefusesBeforeAnythingIsPosted) {
    BRENQ_HW_BENCH bench;
    brenq_aq_desc desc = brenq_aq_build(kPlainCommand);
    std::vector<uint8_t> buffer(0x10001);
    EXPECT_EQ(brenq_send_aq_command(bench.Hw, &desc, buffer.data(), 4097, nullptr), -26);
    EXPECT_EQ(brenq_aq_send_data(bench.Hw, &desc, buffer.data(), 0x10001, nullptr), -26);
    brenq_aq_cmd_details details{};
    details.postpone = true;
    EXPECT_EQ(Send(bench.Hw, &details), -5);

    ModelForceBits(bench.Device, kSendHead, ~0u, 32);
    EXPECT_EQ(Send(bench.Hw), -32);
    EXPECT_LT(brenq_adminq_reclaim_send_ring(bench.Hw), 32) << "and it ends";
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});
}

TEST(BrenqAdminQueue, TimesOutAndRecovers) {
    const std::pair<const char*, uint64_t> cases[] = {
        {"", 250}, {"device=0x154B", 10 + 250}, {"device=0xFAFA", 40'000}};
    for (auto [settings, milliseconds] : cases) {
        SCOPED_TRACE(settings);
        BRENQ_HW_BENCH bench(settings);
        BrenqModelFreeze(bench.Device, true);
        EXPECT_NEAR(MillisecondsOf([&] { EXPECT_EQ(Send(bench.Hw), -54); }), milliseconds,
                    milliseconds / 100);
        BrenqModelFreeze(bench.Device, false);
        EXPECT_EQ(Send(bench.Hw), 0);
    }
}

std::vector<uint32_t> g_reclaimed_cookies;

TEST(BrenqAdminQueue, HoldsThirtyOneCommandsAndCallsBackInOrder) {
    BRENQ_HW_BENCH bench;
    g_reclaimed_cookies.clear();
    brenq_aq_cmd_details details{};
    details.asynchronous = true;
    details.callback = [](brenq_hw*, brenq_aq_desc* desc) {
        g_reclaimed_cookies.push_back(desc->cookie_low);
    };
    BrenqModelFreeze(bench.Device, true);
    std::vector<uint32_t> cookies;
    for (details.cookie = 1; details.cookie <= 31; ++details.cookie) {
        ASSERT_EQ(Send(bench.Hw, &details), 0);
        cookies.push_back(details.cookie);
    }
    EXPECT_EQ(Send(bench.Hw, &details), -56);
    EXPECT_TRUE(g_reclaimed_cookies.empty());

    BrenqModelFreeze(bench.Device, false);
    EXPECT_EQ(brenq_adminq_reclaim_send_ring(bench.Hw), 31);
    EXPECT_EQ(g_reclaimed_cookies, cookies);
}

TEST(BrenqAdminQueue, PostponedCommandGoesOutWithTheNextOne) {
    BRENQ_HW_BENCH bench;
    brenq_aq_desc slot{};
    const brenq_aq_cmd_details details = {
        nullptr, 0x1111'2222'3333'4444, 0x0100, 0x2000, true, true, &slot};
    EXPECT_EQ(Send(bench.Hw, &details), 0);
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});
    EXPECT_EQ(slot.opcode, kPlainCommand);

    EXPECT_EQ(Send(bench.Hw), 0);
    const auto commands = BrenqModelCommands(bench.Device);
    ASSERT_EQ(commands.size(), 2u);
    EXPECT_EQ(commands[0].Request.Flags(), 0x0100);
    EXPECT_EQ(commands[0].Request.Get(8, 4), 0x1111'2222u);
    EXPECT_EQ(commands[0].Request.Get(12, 4), 0x3333'4444u);
    EXPECT_EQ(commands[1].Request.Flags(), 0x2000);
}

TEST(BrenqAdminQueue, DeliversEventsAroundTheRing) {
    BRENQ_HW_BENCH bench("", kDriverMode);
    std::vector<uint8_t> message(2);
    brenq_arq_event event = {{}, 0, 2, message.data()};
    uint16_t pending = 0xDEAD;
    for (uint8_t round = 0; round < 25; ++round) {
        MachineFail(MACHINE_REQUEST, 1);
        EXPECT_EQ(brenq_arq_receive_element(bench.Hw, &event, nullptr), -57);
        ASSERT_TRUE(PostEvent(bench, 0x0A01, {round, 2, 3}));
        ASSERT_TRUE(PostEvent(bench, 0x0A02, {9}, 0x0004, 0x0107));
        ASSERT_TRUE(PostEvent(bench, 0x0A03));

        ASSERT_EQ(brenq_arq_receive_element(bench.Hw, &event, &pending), 0);
        EXPECT_EQ(event.message_length, 2) << "cut to the caller's buffer";
        EXPECT_EQ(message, (std::vector<uint8_t>{round, 2}));
        EXPECT_EQ(pending, 2);

        ASSERT_EQ(brenq_arq_receive_element(bench.Hw, &event, nullptr), -53);
        EXPECT_EQ(event.desc.opcode, 0x0A02);
        EXPECT_EQ(message, (std::vector<uint8_t>{9, 2}));
        EXPECT_EQ(bench.Hw->aq.last_receive_retval, 0x0107u);

        ASSERT_EQ(brenq_arq_receive_element(bench.Hw, &event, &pending), 0);
        EXPECT_EQ(pending, 0);
    }
    pending = 0xDEAD;
    EXPECT_EQ(brenq_arq_receive_element(bench.Hw, &event, &pending), -57);
    EXPECT_EQ(event.desc.opcode, 0);
    EXPECT_EQ(pending, 0);
}

TEST(BrenqAdminQueue, DoesNotTrustTheDeviceWithHeadOrLength) {
    BRENQ_HW_BENCH bench;
    std::vector<uint8_t> message(0xFFFF);
    brenq_arq_event event = {{}, 0, 0xFFFF, message.data()};
    ASSERT_TRUE(PostEvent(bench, 0x0A01));
    ModelForceBits(bench.Device, kReceiveHead, 0x3FF, 32);
    EXPECT_EQ(brenq_arq_receive_element(bench.Hw, &event, nullptr), -32);

    ModelForceBits(bench.Device, kReceiveHead, 0, 0);
    const brenq_adminq_ring& ring = bench.Hw->aq.receive;
    static_cast<brenq_aq_desc*>(ring.descriptors.address)[ring.next_to_clean].datalen = 0xFFFF;
    EXPECT_EQ(brenq_arq_receive_element(bench.Hw, &event, nullptr), 0);
    EXPECT_EQ(event.message_length, 4096);
}

TEST(BrenqAdminQueue, ReprogrammingArmsSlotsThatHeldUnreadEvents) {
    BRENQ_HW_BENCH bench;
    ASSERT_TRUE(PostEvent(bench, 0x0A01, {1}));
    brenq_adminq_disable(bench.Hw);
    EXPECT_FALSE(brenq_adminq_send_queue_enabled(bench.Hw));
    ASSERT_EQ(brenq_adminq_reprogram(bench.Hw), 0);

    uint8_t message = 0;
    brenq_arq_event event = {{}, 0, 1, &message};
    ASSERT_TRUE(PostEvent(bench, 0x0A02, {2}));
    EXPECT_EQ(brenq_arq_receive_element(bench.Hw, &event, nullptr), 0);
    EXPECT_EQ(message, 2);
    EXPECT_EQ(Send(bench.Hw), 0);
}

TEST(BrenqAdminQueue, NoCommandIsFetchedFromAWrongAddress) {
    BRENQ_HW_BENCH bench;
    ModelForceBits(bench.Device, 0x80000, 1, 1);
    EXPECT_NE(brenq_adminq_program_send_queue(bench.Hw), 0);
    EXPECT_FALSE(brenq_adminq_send_queue_enabled(bench.Hw));
}

TEST(BrenqAdminQueue, VirtualFunctionsHaveTheirOwnRegisters) {
    for (brenq_mac_type type : {BRENQ_MAC_DISCRETE_VF, BRENQ_MAC_INTEGRATED_VF}) {
        brenq_hw hw{};
        hw.mac_type = type;
        hw.aq.tools_queue = true;
        brenq_adminq_select_registers(&hw);
        EXPECT_EQ(hw.aq.send.registers.tail, 0x8400u);
        EXPECT_EQ(hw.aq.receive.registers.base_high, 0x6000u);
    }
}

TEST(BrenqAdminQueue, DumpsDescriptorAndBufferWithinTheirBounds) {
    BRENQ_HW_BENCH bench;
    std::vector<uint8_t> buffer(18);
    std::iota(buffer.begin(), buffer.end(), 0xA0);
    const brenq_aq_desc desc = {0x3400, 0x0705, 100, 12, 1, 2, 3, 4, 5, 6};
    const auto dump = [&] { brenq_dump_aq_descriptor(bench.Hw, 0x10, &desc, buffer.data(), 18); };
    const std::string trace = HardwareTraceOf(dump);
    for (const char* line : {
             "AQ CMD: opcode 0x0705, flags 0x3400, datalen 0x0064, retval 0x000C\n",
             "\tparam (0,1)  0x00000003 0x00000004\n",
             "\t0x0000  A0A1A2A3A4A5A6A7A8A9AAABACADAEAF\n",
             "\t0x0010  B0B10000000000000000000000000000\n",
         }) {
        EXPECT_NE(trace.find(line), std::string::npos) << line << trace;
    }
    bench.Hw->debug_mask = ~0x10u;
    EXPECT_EQ(HardwareTraceOf(dump), "");
}

TEST(BrenqMemory, CopiesAndFillsOnlyInKnownWays) {
    BRENQ_HW_BENCH bench("", kDriverMode);
    brenq_dma_mem memory{};
    EXPECT_EQ(brenq_alloc_dma_mem(bench.Hw, &memory, 0, 0, 4096), -5);
    EXPECT_EQ(brenq_alloc_dma_mem(bench.Hw, &memory, 0, 0x1'0000'0008, 4096), -18);
    ASSERT_EQ(brenq_alloc_dma_mem(bench.Hw, &memory, 0, 8, 4096), 0);
    char* dma = static_cast<char*>(memory.address);
    brenq_set_memory(dma, '.', 8, BRENQ_DMA_MEMORY);
    brenq_copy_memory(dma, "ab", 2, BRENQ_HOST_TO_DMA);
    brenq_copy_memory(dma + 5, dma, 2, BRENQ_DMA_TO_DMA);
    brenq_copy_memory(dma, "xx", 2, brenq_copy_direction{4});
    brenq_set_memory(dma, 'x', 8, brenq_memory_kind{2});
    char text[9] = {};
    brenq_copy_memory(text, dma, 8, BRENQ_DMA_TO_HOST);
    EXPECT_STREQ(text, "ab...ab.");
    EXPECT_EQ(brenq_free_dma_mem(bench.Hw, &memory), 0);
    EXPECT_EQ(brenq_free_dma_mem(bench.Hw, &memory), 0);
}

TEST(BrenqTrace, CutsALongMessage) {
    COMPUTER computer;
    const std::string text(2000, 'z');
    const std::string trace =
        HardwareTraceOf([&] { brenq_debug_print(nullptr, 0, "%s", text.c_str()); });
    EXPECT_EQ(std::count(trace.begin(), trace.end(), 'z'), 519);
}

}  // namespace
