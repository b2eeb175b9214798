#include <gtest/gtest.h>

#include <numeric>

#include "machine/kit/inspect.h"
#include "module5/rdma/brenq_iwarp_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

// Connects, and sends 300 bytes from tag 1 to tag 2.
VEK_STATUS SendOnce(RDMA_BENCH& bench) {
    VEK_STATUS status = bench.Connect();
    if (status == VEK_SUCCESS) status = bench.Register(300);
    if (status == VEK_SUCCESS) status = bench.Register(512);
    if (status != VEK_SUCCESS) return status;
    std::vector<uint8_t> bytes(300);
    std::iota(bytes.begin(), bytes.end(), 1);
    bench.Fill(1, bytes);
    wardel_completion sent{}, received{};
    EXPECT_EQ(_VekBrenqPostWorkRequestToIwarpReceiveQueue(&bench.Tags[2], &bench.Receiver, 77),
              VEK_SUCCESS);
    EXPECT_EQ(_VekBrenqGetWorkQueueCompletion(&bench.Receiver, &received),
              VEK_INITIALIZATION_FAILED);
    EXPECT_EQ(_VekBrenqPostWorkRequestToIwarpSendQueue(&bench.Tags[1], &bench.Sender, 66),
              VEK_SUCCESS);
    EXPECT_EQ(_VekBrenqGetWorkQueueCompletion(&bench.Sender, &sent), VEK_SUCCESS);
    EXPECT_EQ(_VekBrenqGetWorkQueueCompletion(&bench.Receiver, &received), VEK_SUCCESS);
    EXPECT_EQ(std::tuple(sent.wr_id, sent.opcode, sent.qp_id, sent.status),
              std::tuple(66, 3, 1, 0));
    EXPECT_EQ(std::tuple(received.wr_id, received.opcode, received.qp_id, received.bytes),
              std::tuple(77, 7, 2, 300));
    EXPECT_EQ(bench.Bytes(2, 300), bytes);
    return VEK_SUCCESS;
}

std::string EngineCommands() {
    std::string text;
    for (const uint64_t place : LOG_VIEW().Commands().Places()) {
        char opcode[8];
        snprintf(opcode, sizeof opcode, "%02X ",
                 static_cast<uint32_t>(place - BRENQ_MODEL_ENGINE_COMMAND));
        text += opcode;
    }
    return text;
}

TEST(BrenqIwarp, EveryRunMovesTheBytesWithTheSameAccessesAndLeavesNothing) {
    for (const char* mode : {"", kDriverMode}) {
        RDMA_BENCH bench(mode);
        const LEFTOVER_CHECK check;
        REGISTER_WRITES first;
        for (int run = 0; run < 3; ++run) {
            MachineClearLog();
            ASSERT_EQ(SendOnce(bench), VEK_SUCCESS);
            ASSERT_EQ(bench.Release(), VEK_SUCCESS);
            EXPECT_EQ(EngineCommands(),
                      "20 21 1F 1F 2B 03 16 19 0F 14 0E 23 03 00 0F 14 0E 23 03 00 09 0A 09 0A "
                      "02 05 23 0E 0F 02 05 23 0E 0F 0D 0D 1B 18 05 1F ");
            REGISTER_WRITES writes = LoggedWrites();
            std::erase_if(writes, [](const auto& write) {
                return write.first == 0x8180 || write.first == 0x8200;
            });
            if (run == 0) first = writes;
            EXPECT_EQ(writes, first);
            EXPECT_EQ(BrenqModelTouchEngineMemory(bench.Device), 0u);
            EXPECT_EQ(check.Leftovers(), "");
        }
        EXPECT_EQ(ModelRegister(bench.Device, 0x20D80C), 0x2Eu);
        EXPECT_EQ(ModelRegister(bench.Device, 0x20980C), 0x10'0000u);
    }
}

TEST(BrenqIwarp, TheContextHoldsTheConnectionAndTheDefaults) {
    RDMA_BENCH bench;
    ASSERT_EQ(bench.Connect(), VEK_SUCCESS);
    const wardel_qp_settings& s = bench.Sender.Qp.settings;
    const uint64_t segment = uint64_t{1482} << 32;
    const uint64_t expected[31] = {0x8218,
                                   s.sq_physical,
                                   s.rq_physical,
                                   0x07D0'03E8'0000'55FF,
                                   0x0A00'0002,
                                   0,
                                   0x0001'0000'05CA'0000,
                                   0x0005'0000'0000'0000,
                                   0,
                                   0,
                                   segment,
                                   segment,
                                   0,
                                   uint64_t{50} << 32,
                                   segment,
                                   0,
                                   0x0032'0000'0000'05CA,
                                   0x1'0000'0001,
                                   s.second_buffer_physical,
                                   0,
                                   0xB3F0'0004,
                                   reinterpret_cast<uintptr_t>(&bench.Sender.Qp.user)};
    for (uint32_t i = 0; i < std::size(expected); ++i)
        EXPECT_EQ(wardel_qword(s.context, i), expected[i]) << i;
    EXPECT_EQ(bench.Engine.LastCommand[3] << 1 >> 1, 0x0001'8000'0000'0002u);
    EXPECT_EQ(std::tuple(bench.Sender.IpIndex, bench.Receiver.IpIndex), std::tuple(0, 1));
}

// Until the control completion queue exists, a failed command bars all others, so that SDs which
// may be set cannot be cleared and keep their directories.
void ExpectSoundAfterFailure(RDMA_BENCH& bench, FAILING_STEP& step, bool may_keep_directories) {
    const LEFTOVER_CHECK check;
    step.Arm();
    const VEK_STATUS status = SendOnce(bench);
    step.ExpectReported(status == VEK_SUCCESS);
    BrenqModelTouchEngineMemory(bench.Device);
    EXPECT_EQ(bench.Release(), VEK_SUCCESS);
    BrenqModelTouchEngineMemory(bench.Device);
    EXPECT_EQ(MachineStrayAccesses(), 0u);
    EXPECT_LE(MachineAllocations() - check.Allocations, may_keep_directories ? 3u : 0u);
    bench.ExpectLeftovers = may_keep_directories;
    EXPECT_EQ(SendOnce(bench), VEK_SUCCESS);
}

TEST(BrenqIwarp, AFailedCommandIsReportedAndTheNextBringUpWorks) {
    EXPECT_EQ(FailEachStep({MACHINE_COMMAND},
                           [](FAILING_STEP& step) {
                               RDMA_BENCH bench;
                               ExpectSoundAfterFailure(bench, step,
                                                       step.Number >= 3 && step.Number <= 6);
                           }),
              24u);
}

TEST(BrenqIwarp, SoIsACommandThatIsCarriedOutButNotReported) {
    BRENQ_MODEL_ENGINE* engine = nullptr;
    FAILURE_PLAN plan;
    plan.Switch = [&](uint32_t n) { return std::exchange(engine->UntilLostCompletion, n) == 0; };
    EXPECT_EQ(FailEachStep(plan,
                           [&](FAILING_STEP& step) {
                               RDMA_BENCH bench;
                               engine = &bench.Engine;
                               ExpectSoundAfterFailure(bench, step, false);
                           }),
              24u);
}

TEST(BrenqIwarp, SoIsAFailedAllocation) {
    // All but the backing pages in the middle of a segment.
    std::vector<uint32_t> numbers;
    {
        RDMA_BENCH bench;
        MachineClearLog();
        ASSERT_EQ(SendOnce(bench), VEK_SUCCESS);
        const std::vector<uint64_t> sizes = LOG_VIEW().Only(MACHINE_ALLOCATION).Values();
        for (uint32_t i = 0; i < sizes.size(); ++i) {
            if (i == 0 || i + 1 == sizes.size() || sizes[i - 1] != 4096 || sizes[i] != 4096 ||
                sizes[i + 1] != 4096)
                numbers.push_back(i + 1);
        }
    }
    FAILURE_PLAN plan;
    plan.Switch = [&](uint32_t n) {
        MachineFail(MACHINE_ALLOCATION, n == 0 || n > numbers.size() ? 0 : numbers[n - 1]);
        return MachineFailed();
    };
    EXPECT_EQ(FailEachStep(plan,
                           [](FAILING_STEP& step) {
                               RDMA_BENCH bench;
                               ExpectSoundAfterFailure(bench, step, false);
                           }),
              numbers.size());
}

TEST(BrenqIwarp, AQueueThatCannotBeDestroyedStaysUntilTheNextBringUp) {
    const char* const queues[] = {"AEQ", "CCEQ", "CCQ"};
    for (uint32_t i = 0; i < std::size(queues); ++i) {
        for (const bool refused : {true, false}) {
            SCOPED_TRACE(queues[i] + std::string(refused ? " refused" : " not answered"));
            RDMA_BENCH bench;
            ASSERT_EQ(bench.BringUp(), VEK_SUCCESS);
            const TRACE_RECORDER trace(VEK_TRACE_INIT);
            MachineFail(MACHINE_COMMAND, refused ? i + 1 : 0);
            bench.Engine.UntilLostCompletion = refused ? 0 : i + 1;
            EXPECT_EQ(bench.Release(), VEK_QUEUE_DISABLE_FAILED);
            EXPECT_TRUE(trace.Has(std::string("Failed to deinitialize PE: Failed to destroy ") +
                                  queues[i] + "\n"));
            BrenqModelTouchEngineMemory(bench.Device);
            EXPECT_EQ(MachineStrayAccesses(), 0u);
            EXPECT_EQ(SendOnce(bench), VEK_SUCCESS);
        }
    }
}

TEST(BrenqIwarp, CapabilitiesThatCannotWorkFailTheBringUp) {
    const struct {
        uint32_t word;
        uint64_t value;
        const char* trace;  // null: it works
    } cases[] = {
        {8, 0x1000, "FPM failed 0xFFFFFFF0"},
        {10, 0x1'0000, "FPM failed 0xFFFFFFF0"},
        {1, 0x40'0000'0400, "FPM failed 0xFFFFFFF0"},
        {9, 0x3F'0001'0000, "FPM failed 0xFFFFFFF0"},  // the total exceeds 64 bits
        {0, 0xA'0000'0000, "FPM failed 0xFFFFFFF0"},   // too few SDs however little is asked
        {0, 0xB'0000'0000, nullptr},                   // fits with fewer PBLEs
        {8, 0xFF'0000'1000, nullptr},
        {14, 0xFF'0008'0000, nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.value);
        RDMA_BENCH bench;
        bench.Engine.Capabilities[c.word] = c.value;
        const TRACE_RECORDER trace(VEK_TRACE_RDMA);
        EXPECT_EQ(bench.BringUp(), c.trace != nullptr ? VEK_INITIALIZATION_FAILED : VEK_SUCCESS);
        EXPECT_TRUE(
            trace.Has(c.trace != nullptr ? c.trace : "initialization completed successfully\n"))
            << trace.Text();
    }
}

TEST(BrenqIwarp, WhatIsNotThereOrNotAllowedIsRefusedWithoutAWrite) {
    RDMA_BENCH bench;
    VEK_ADAPTER_HANDLE handle = bench.Handle;
    MachineClearLog();
    EXPECT_EQ(_VekBrenqInitializeProtocolEngine(nullptr, 0, 1), VEK_INVALID_HANDLE);
    EXPECT_EQ(_VekBrenqInitializeProtocolEngine(handle, 384, 1), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekBrenqEnableProtocolEngineForVsi(handle, 384, 1, 1), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekBrenqInitializeProtocolEngine(handle, 0, 2), VEK_INITIALIZATION_FAILED);
    for (auto* destroy :
         {_VekBrenqDestroyPeAsynchronousEventQueue, _VekBrenqDestroyPeControlCompletionEventQueue,
          _VekBrenqDestroyPeControlCompletionQueuePair, _VekBrenqDestroyPeControlQueuePair}) {
        EXPECT_EQ(destroy(handle), VEK_QUEUE_ENABLE_FAILED);
    }
    EXPECT_EQ(_VekBrenqManagePeArpTable(handle, nullptr, 0), VEK_QUEUE_ENABLE_FAILED);
    EXPECT_EQ(_VekBrenqPostWorkRequestToIwarpSendQueue(&bench.Tags[1], &bench.Sender, 0),
              VEK_NOT_ENABLED);
    for (const auto& [offset, mask] : {std::pair{0xB81A0, 1}, {0xBE484, 0x30}}) {
        ModelForceBits(bench.Device, offset, mask, 0);
        EXPECT_EQ(bench.BringUp(), VEK_INITIALIZATION_FAILED);
        ModelForceBits(bench.Device, offset, 0, 0);
    }
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});

    ASSERT_EQ(SendOnce(bench), VEK_SUCCESS);
    MachineClearLog();
    uint8_t index = 64;
    EXPECT_EQ(_VekBrenqManagePeIpTable(handle, nullptr, 0, 0, 0, VEK_PE_DELETE, &index),
              VEK_INVALID_PARAMETER);
    EXPECT_EQ(
        _VekBrenqManagePeIpTable(handle, bench.Sender.MacAddress, 0, 1, 0, VEK_PE_ADD, &index),
        VEK_INVALID_PARAMETER);
    bench.Receiver.Pd.pd_id = 6;
    EXPECT_EQ(_VekBrenqPostWorkRequestToIwarpSendQueue(&bench.Tags[1], &bench.Receiver, 0),
              VEK_PROTECTION_DOMAIN_MISMATCH);
    bench.Receiver.Pd.pd_id = 5;
    for (int i = 0; i < 32; ++i) {
        EXPECT_EQ(_VekBrenqPostWorkRequestToIwarpReceiveQueue(&bench.Tags[1], &bench.Receiver, 0),
                  i < 31 ? VEK_SUCCESS : VEK_INITIALIZATION_FAILED);
    }
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});

    // The second time only the ARP entry is deleted.
    EXPECT_EQ(_VekBrenqFreeIwarpResources(handle, &bench.Receiver), VEK_SUCCESS);
    MachineClearLog();
    EXPECT_EQ(_VekBrenqFreeIwarpResources(handle, &bench.Receiver), VEK_SUCCESS);
    EXPECT_EQ(EngineCommands(), "0F ");
}

}  // namespace
