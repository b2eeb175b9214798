/*
 * Drives commands, completions, events and statistics through the bench and its engine. The layout
 * tests post one command at a time, compare the eight words the engine saw last and wait for the
 * completion before they go on, while the backlog test fills the ring on purpose. Commands go
 * either through the dispatcher, as a COMMAND, or through direct calls that bypass its backlog.
 * The event and statistics tests write queue entries or registers themselves and check what is
 * read out of them.
 */
#include <gtest/gtest.h>

#include <functional>

#include "machine/kit/inspect.h"
#include "module5/rdma/brenq_iwarp_fixture.h"
#include "module5/rdma/wardel_dispatcher.h"
#include "testing/log_fixture.h"

namespace {

using COMMAND = wardel_cqp_command;
using WORDS = std::array<uint64_t, 8>;
constexpr uint64_t kValid = uint64_t{1} << 63;

// Waits for the latest command, which it returns without its valid bit.
WORDS Completed(RDMA_BENCH& bench, wardel_cqp_compl_info* completion = nullptr) {
    // The opcode to wait for sits in bits 37 to 32 of the header, word 3: 0x6000'000E'0000'003F
    // gives 0x0E. The valid bit is cleared so that the expected words need not state it.
    WORDS words = bench.Engine.LastCommand;
    EXPECT_EQ(wardel_sc_poll_for_cqp_op_done(bench.Dev->cqp, words[3] >> 32 & 63, completion),
              WARDEL_SUCCESS);
    words[3] &= ~kValid;
    return words;
}

COMMAND Command(WARDEL_COMMAND_CODE code, uint64_t scratch) {
    COMMAND command{};
    command.code = code;
    command.post = code < WARDEL_UPDATE_SDS;
    command.scratch = scratch;
    return command;
}

TEST(WardelCommands, ReachTheEngineInTheirLayout) {
    RDMA_BENCH bench;
    ASSERT_EQ(bench.Connect(), VEK_SUCCESS);
    wardel_sc_qp* qp = &bench.Receiver.Qp;
    qp->handle = 9;
    const uint64_t context = qp->settings.context_physical, shadow = qp->settings.shadow_physical;
    // The first flush carries the codes 1 and 2. With second_queue set, the next carries only 3
    // and 4, because the queue pair remembers what is already flushed; the third, further down,
    // succeeds without posting a command.
    const wardel_qp_flush_info flush = {1, 2, 3, 4, 5, 0x16, true, false, true, true};
    // Wider than its field: only the low 10 bits, 0x3FF, reach the hash commands. Other values are
    // cut likewise, such as push page 1025 to 1 and 0x1123 to 0x123.
    bench.Dev->handle = 0x7FF;
    const auto hash = [](uint32_t manage, uint32_t type, bool tagged_ipv4) {
        return [=](COMMAND& c) {
            // The six address bytes are packed with the first one highest, and the four words of a
            // long address go in last word first. With type 0 the second address and the port 0x60
            // are left out.
            c.qhash = {manage, type,     tagged_ipv4,  tagged_ipv4,  {2, 0, 0, 0xAA, 0xBB, 0xCC},
                       0x1123, 0x4'0005, {1, 2, 3, 4}, {5, 6, 7, 8}, 0x1'0050,
                       0x60};
        };
    };
    const struct {
        WARDEL_COMMAND_CODE code;
        std::function<void(COMMAND&)> fill;
        WORDS words;
    } cases[] = {
        {WARDEL_ADD_ARP_ENTRY,
         [](COMMAND& c) {
             c.arp = {{1, 2, 3, 4, 5, 6}, 7, 4095, true};
         },
         {0, 7, 0x0102'0304'0506, 0xC0F'0000'0FFF}},
        {WARDEL_DELETE_LOCAL_ADDRESS,
         [](COMMAND& c) {
             c.address_deletion = {63, true};
         },
         {0, 0, 0, 0x6000'000E'0000'003F}},
        {WARDEL_MANAGE_APBVT,
         [](COMMAND& c) {
             c.apbvt = {80, true};
         },
         {0, 0, 80, 0x4000'0023'0000'0000}},
        {WARDEL_MANAGE_QUAD_HASH,
         hash(2, 1, true),
         {0x0200'00AA'BBCC, 0x5'0060'0050, 0x123'0000'03FF, 0x5800'0425'0000'0000, 5, 0, 1}},
        {WARDEL_MANAGE_QUAD_HASH,
         hash(1, 0, false),
         {0x0200'00AA'BBCC, 0x5'0000'0050, 0x3FF, 0x2000'0025'0000'0000, 0, 0, 0x3'0000'0004,
          0x1'0000'0002}},
        {WARDEL_MANAGE_QUAD_HASH,
         hash(0, 1, false),
         {0x0200'00AA'BBCC, 0x5'0060'0050, 0x3FF, 0x425'0000'0000, 0x7'0000'0008, 0x5'0000'0006,
          0x3'0000'0004, 0x1'0000'0002}},
        {WARDEL_MANAGE_PUSH_PAGE,
         [](COMMAND& c) {
             c.push_page = {1025, 7, true};
         },
         {0, 0, 7, 0x4000'0011'0000'0001}},
        {WARDEL_MODIFY_QP,
         [](COMMAND& c) {
             c.modification = {{}, 0xFFFF, 5, 3, 1, 0, 0, 0, 0, 0, 0, 1, 0, 0, 1, 0};
         },
         {0, 0x3'3FFF'0000'0000, context, 0x5211'0401'0000'0002, 0, shadow}},
        {WARDEL_MODIFY_QP,
         [](COMMAND& c) { c.modification = {{}, 0, 4, 0, 0, 1, 1, 1, 1, 1, 1, 1, 1, 1, 0, 1}; },
         {0, 0, context, 0x4CA1'D801'0000'0002, 0, shadow}},
        {WARDEL_FLUSH_QP,
         [&](COMMAND& c) { c.flush = flush; },
         {0, 0x6'0005, 0x2'0001'0000'0000, 0x3800'0022'0000'0002}},
        {WARDEL_FLUSH_QP,
         [&](COMMAND& c) { (c.flush = flush).second_queue = true; },
         {0, 0x6'0005, 0x4'0003, 0x5800'0022'0000'0002}},
        {WARDEL_UPLOAD_CONTEXT,
         [](COMMAND& c) {
             c.upload = {0x5000, true, false, 3, 9};
         },
         {0, 0, 0x5000, 0x4009'0013'0000'0003}},
        {WARDEL_RESUME_QP, [](COMMAND& c) {}, {0, 0, 9, 0x2A'0000'0002}},
        {WARDEL_ALLOCATE_STAG,
         [](COMMAND& c) { c.allocation = {100, 2, 3, 1, 4, 5, true, false, 6, true}; },
         {0, 0x4'0000'0000'0064, 0x300, 0x2025'6809'0000'0000, 0, 6}},
        {WARDEL_REGISTER_REGION,
         [](COMMAND& c) { c.region = {1, 2, 3, 4, 1, 2, 7, 1, 8, 4, 9, 0xAA, true, 5, false}; },
         {3, 0x9'0000'0000'0004, 0x8AA, 0x1824'680A'0000'0000, 0, 5, 7}},
        {WARDEL_DEALLOCATE_STAG,
         [](COMMAND& c) {
             // Index and key together name a region: index 8 with key 0xAA is 0x8AA in the
             // registration above, while the deallocation sends 0x800, without a key.
             c.deallocation = {8, 9, false};
         },
         {0, 0x9'0000'0000'0000, 0x800, 0xD'0000'0000}},
        {WARDEL_MANAGE_HMC_FUNCTION,
         [](COMMAND& c) {
             c.function = {126, true};
         },
         {0, 0, 0, 0x4000'0015'0000'007E}},
        {WARDEL_MANAGE_VF_PBLE_PAGES,
         [](COMMAND& c) {
             // The address loses its low three bits, so 0x100F is sent as 0x1008.
             c.vf_pages = {1, 2, 3, true, 0x100F};
         },
         {0, 0, 0x1'0002'0003, 0x4000'0010'0000'0000, 0x1008}},
        {WARDEL_UPDATE_SDS,
         [](COMMAND& c) {
             // Three entries fit in the command, in words 0 and 1, 4 and 5, 6 and 7. The other 5 -
             // 3 = 2 go to the SD buffer, where {9, 10} takes words 2 and 3. Function 17 shares
             // word 2 of the command with the buffer's address.
             c.sd_update = {5, 17, {{1, 2}, {3, 4}, {5, 6}, {7, 8}, {9, 10}}};
         },
         {1, 2, bench.Dev->cqp->sd_buffer.physical | 17, 0x1F'0000'0002, kValid | 3, 4, kValid | 5,
          6}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        COMMAND command = Command(c.code, &c - cases);
        command.qp = qp;
        c.fill(command);
        ASSERT_EQ(wardel_process_cqp_cmd(bench.Dev, &command), WARDEL_SUCCESS);
        wardel_cqp_compl_info completion{};
        EXPECT_EQ(Completed(bench, &completion), c.words);
        EXPECT_EQ(completion.scratch, command.scratch);
    }
    EXPECT_EQ(wardel_qword(bench.Dev->cqp->sd_buffer.address, 3), 10u);
    EXPECT_EQ(bench.Dev->command_counts[WARDEL_FLUSH_QP - 1], 2u);

    MachineClearLog();
    const COMMAND unknown = Command(WARDEL_COMMAND_CODE{31}, 0);
    EXPECT_EQ(wardel_exec_cqp_cmd(bench.Dev, &unknown), WARDEL_BAD_COMMAND);
    EXPECT_EQ(wardel_sc_qp_flush_wqes(qp, &flush, 0, true), WARDEL_SUCCESS);
    // 4096 and 127 are one above the highest indexes accepted in the cases, 4095 and 126. None of
    // these four calls may write a register, so the engine is not told of any command.
    EXPECT_EQ(wardel_sc_del_arp_cache_entry(bench.Dev->cqp, 4096, 0, true), WARDEL_BAD_ARP_INDEX);
    EXPECT_EQ(wardel_sc_manage_hmc_pm_func_table(bench.Dev->cqp, 0, 127, false, true),
              WARDEL_BAD_VF_INDEX);
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});

    // Only the address's offset in its 4 KB page is sent, 0x678 of 0x1234'5678. Index 1 and key 5
    // make 0x105.
    const wardel_shared_region shared = {0x1234'5678, 0, 1, 2, 3, 4, 5};
    ASSERT_EQ(wardel_sc_mr_reg_shared(bench.Dev, &shared, 0, true), WARDEL_SUCCESS);
    EXPECT_EQ(Completed(bench),
              (WORDS{0x678, 0x4'0000'0000'0000, 0x2'0000'0105, 0x3'080C'0000'0000}));
}

TEST(WardelCommands, AModifiedCompletionQueueKeepsWhatIsNotChanged) {
    RDMA_BENCH bench;
    ASSERT_EQ(bench.Connect(), VEK_SUCCESS);
    wardel_sc_cq* cq = &bench.Receiver.Cq;
    // The engine gets the record's address halved. An event queue entry carries it the same way,
    // which leaves bit 63 for the valid bit.
    const uint64_t record = reinterpret_cast<uintptr_t>(cq) >> 1,
                   shadow = cq->settings.shadow_physical;
    // One after the other, on the same queue.
    const struct {
        // A value counts only where a flag asks for the change: 257 is refused in the second case
        // but ignored in the fourth, which sends the 64 of the first case and not its own 8. A
        // refused change leaves the queue as it was.
        wardel_cq_modify_info change;
        wardel_status status;
        WORDS words;
    } cases[] = {
        {{0x7000, {nullptr, true, 2, 9}, 200, 64, 0x4'0001, true, true, true, true},
         WARDEL_SUCCESS,
         {64, record, 1, 0x2'E804'4800'0002, 0, shadow, 9}},
        {{0, {}, 257, 8, 0, false, true, true, true}, WARDEL_BAD_CEQ_ID, {}},
        {{0, {nullptr, true, 1, 0x8'0000}, 5, 8, 0, false, true, true, true},
         WARDEL_BAD_PBLE_INDEX,
         {}},
        {{0x8000, {nullptr, false, 3, 11}, 257, 8, 0, false, false, false, false},
         WARDEL_SUCCESS,
         {64, record, 0, 0x2'E004'4800'0002, 0, shadow, 11}},
        {{0x9000, {nullptr, false, 3, 11}, 5, 16, 0, false, true, false, true},
         WARDEL_SUCCESS,
         {16, record, 0, 0x2'0804'4800'0002, 0x9000, shadow}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ASSERT_EQ(wardel_sc_cq_modify(cq, &c.change, 0, true), c.status);
        EXPECT_EQ(c.status == WARDEL_SUCCESS ? Completed(bench) : WORDS{}, c.words);
    }
}

TEST(WardelCommands, WaitInTheBacklogWhileTheRingIsFull) {
    RDMA_BENCH bench;
    ASSERT_EQ(bench.BringUp(), VEK_SUCCESS);
    std::vector<COMMAND> commands;
    // All commands are built before the first is handed over, so the vector cannot grow and move
    // one that waits.
    for (uint64_t i = 0; i < 7; ++i) commands.push_back(Command(WARDEL_MANAGE_APBVT, i));
    for (COMMAND& command : commands)
        ASSERT_EQ(wardel_process_cqp_cmd(bench.Dev, &command), WARDEL_SUCCESS);
    // Three of the seven fill the ring and four wait. A direct post does not join them but fails.
    EXPECT_EQ(bench.Dev->command_counts[WARDEL_MANAGE_APBVT - 1], 3u);
    EXPECT_EQ(wardel_sc_cqp_nop(bench.Dev->cqp, 0, true), WARDEL_RING_FULL);
    for (uint64_t i = 0; i < commands.size(); ++i) {
        wardel_cqp_compl_info completion{};
        Completed(bench, &completion);
        EXPECT_EQ(completion.scratch, i);
        // Each completion frees a slot for the next waiting command, so the commands finish in the
        // order given. After four rounds the backlog is empty, which still counts as success.
        ASSERT_EQ(wardel_process_cqp_backlog(bench.Dev), WARDEL_SUCCESS);
    }
}

TEST(WardelCommands, ACompletionForASlotBehindTheRingIsLeftAlone) {
    RDMA_BENCH bench;
    ASSERT_EQ(bench.BringUp(), VEK_SUCCESS);
    ASSERT_EQ(wardel_sc_cqp_nop(bench.Dev->cqp, 0, true), WARDEL_SUCCESS);
    void* entry = wardel_cq_entry(&bench.Dev->ccq->user, bench.Dev->ccq->user.ring.head);
    const uint64_t header = wardel_qword(entry, WARDEL_HEADER);
    // Puts 4, a slot the command ring does not have, into bits 45 to 32. The refusal leaves the
    // entry in the queue, so once its header is restored the last call's wait meets it again.
    wardel_write_wqe_header(entry, PutBits(header, Bits(45, 32), 4));
    wardel_cqp_compl_info completion{};
    EXPECT_EQ(wardel_sc_ccq_get_cqe_info(bench.Dev->ccq, &completion), WARDEL_BAD_POINTER);
    wardel_write_wqe_header(entry, header);
    // The wait passes over the completion of another command.
    EXPECT_EQ(_VekBrenqManagePeArpTable(bench.Handle, nullptr, 0), VEK_SUCCESS);
}

TEST(WardelEvents, NameTheirQueueOnce) {
    RDMA_BENCH bench;
    ASSERT_EQ(bench.Connect(), VEK_SUCCESS);
    wardel_sc_ceq* ceq = bench.Dev->ceqs[0];
    MachineClearLog();
    wardel_write_qword(ceq->info.entries, 0,
                       kValid | reinterpret_cast<uintptr_t>(&bench.Receiver.Cq) >> 1);
    EXPECT_EQ(wardel_sc_process_ceq(bench.Dev, ceq), &bench.Receiver.Cq);
    EXPECT_EQ(wardel_sc_process_ceq(bench.Dev, ceq), nullptr);
    EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0x131100, 2}}));

    // source; of a queue pair, of a completion queue, WQE index, context
    const std::tuple<uint64_t, bool, bool, uint16_t, uint64_t> cases[] = {
        {5, 1, 0, 3, 0x100}, {6, 0, 1, 99, 0x200}, {9, 1, 0, 0, 0x100}, {12, 0, 0, 0, 0}};
    wardel_sc_aeq* aeq = bench.Dev->aeq;
    for (const auto& c : cases) {
        const uint64_t source = std::get<0>(c);
        wardel_write_qword(aeq->info.entries, 0, 0x100);
        // The event goes into entry 0 each time, and bit 63 has to match the polarity the queue
        // expects by then.
        wardel_write_qword(aeq->info.entries, 8,
                           uint64_t{aeq->polarity} << 63 | source << 50 | 3 << 18);
        wardel_aeqe_info event{};
        // The 99 shows who writes the index: the completion queue's event leaves it alone, while
        // the others set it to 3 or 0. That event's context is doubled, 0x100 to 0x200, which
        // undoes the halving.
        event.wqe_index = 99;
        ASSERT_EQ(wardel_sc_get_next_aeqe(aeq, &event), WARDEL_SUCCESS);
        EXPECT_EQ(std::tuple(source, event.of_qp, event.of_cq, event.wqe_index, event.context), c);
        EXPECT_EQ(wardel_sc_get_next_aeqe(aeq, &event), WARDEL_NO_ENTRY);
    }
}

TEST(WardelStatistics, SumUpWhatCameSinceTheBringUp) {
    RDMA_BENCH bench;
    ModelSetRegister(bench.Device, 0x10600, 100);
    ModelSetRegister(bench.Device, 0, 5);
    ASSERT_EQ(bench.BringUp(), VEK_SUCCESS);
    uint64_t values[WARDEL_STATS];
    ModelSetRegister(bench.Device, 0x10600, 130);
    ModelSetRegister(bench.Device, 0x10204, 2);
    ModelSetRegister(bench.Device, 0, 50);
    wardel_hw_stat_read_all(&bench.Dev->stats, values);
    // 130 less the 100 read at the bring-up is 30. The 2 lands in the upper half of a 64-bit
    // statistic, and statistic 24 stays 0 although register 0 went from 5 to 50.
    EXPECT_EQ(std::tuple(values[0], values[9], values[24]), std::tuple(30, uint64_t{2} << 32, 0));
    // A value below the last reading of 130 is taken as a counter that started again, so all 7 are
    // added to the 30.
    ModelSetRegister(bench.Device, 0x10600, 7);
    wardel_hw_stat_read_32(&bench.Dev->stats, 0, values);
    EXPECT_EQ(values[0], 37u);
}

}  // namespace
