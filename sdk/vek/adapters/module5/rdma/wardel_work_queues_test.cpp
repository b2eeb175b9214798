#include <gtest/gtest.h>

#include <array>
#include <random>

#include "module5/rdma/brenq_iwarp_fixture.h"
#include "testing/log_fixture.h"

namespace {

using WORDS = std::array<uint64_t, 4>;
constexpr uint64_t kValid = uint64_t{1} << 63, kOfSq = uint64_t{1} << 62,
                   kError = uint64_t{1} << 55;

struct QUEUES : RDMA_BENCH {
    QUEUES() {
        RequireSuccess(Connect(), "connecting");
        RequireSuccess(Register(1024), "registering");
        RequireSuccess(Register(1024), "registering");
    }
    WORDS Quantum(uint32_t index) const {
        const void* wqe = wardel_at(Qp.params.sq, 32 * index);
        return {wardel_qword(wqe, 0), wardel_qword(wqe, 1), wardel_qword(wqe, 2),
                wardel_qword(wqe, 3)};
    }
    // As the engine would, `ahead` entries behind the head.
    void PutEntry(uint64_t header, uint32_t ahead = 0, const void* context = nullptr) {
        void* entry = wardel_cq_entry(&Cq, Cq.ring.head + ahead);
        wardel_write_qword(entry, 8,
                           reinterpret_cast<uintptr_t>(context != nullptr ? context : &Qp));
        wardel_write_wqe_header(entry, kValid | header);
    }
    wardel_status Poll(bool advance = true) { return wardel_cq_poll(&Cq, &Done, advance); }

    qp_uk& Qp = Sender.Qp.user;
    cq_uk& Cq = Sender.Cq.user;
    wardel_completion Done{};
};

wardel_sq_request Request(uint64_t wr_id, const std::vector<wardel_fragment>& fragments) {
    wardel_sq_request request{};
    request.wr_id = wr_id;
    request.operation = WARDEL_SQ_SEND;
    request.signalled = true;
    request.fragments = fragments.data();
    request.fragment_count = fragments.size();
    return request;
}

TEST(WardelWorkQueues, TenThousandSendsOfEverySizeArriveWholeAndInOrder) {
    QUEUES bench;
    bench.Qp.params.max_sq_fragments = bench.Receiver.Qp.user.params.max_rq_fragments =
        7;  // as large as 4
    std::mt19937 random(1);
    std::vector<uint8_t> source(1024);
    for (uint8_t& byte : source) byte = random();
    bench.Fill(1, source);

    for (uint64_t id = 0; id < 10'000;) {
        // Up to four at once, into a quarter of the buffer each. The first pass has only single
        // quanta.
        std::vector<std::vector<uint8_t>> batch(1 + random() % 4);
        for (uint32_t i = 0; i < batch.size(); ++i) {
            const wardel_fragment parts[] = {
                {256 * i, 9, 2}, {256 * i + 9, 100, 2}, {256 * i + 109, 147, 2}};
            const wardel_rq_request receive = {id + i, parts, 3};
            ASSERT_EQ(wardel_qp_post_receive(&bench.Receiver.Qp.user, &receive), WARDEL_SUCCESS);
            const bool is_inline = id >= 200 && random() % 2;
            std::vector<wardel_fragment> fragments(id < 200 || is_inline ? 1 : random() % 8);
            for (wardel_fragment& fragment : fragments) {
                fragment = {random() % 900,
                            static_cast<uint32_t>(random() % (is_inline ? 113 : 36)), 1};
                batch[i].insert(batch[i].end(), &source[fragment.address],
                                &source[fragment.address + fragment.length]);
            }
            wardel_sq_request send = Request(id + i, fragments);
            send.data = batch[i].data();
            send.length = batch[i].size();
            ASSERT_EQ((is_inline ? wardel_qp_inline_send : wardel_qp_send)(
                          &bench.Qp, &send, 0, i + 1 == batch.size() || id < 200),
                      WARDEL_SUCCESS);
        }
        const std::vector<uint8_t> arrived = bench.Bytes(2, 1024);
        for (uint32_t i = 0; i < batch.size(); ++i, ++id) {
            wardel_completion received{};
            ASSERT_EQ(bench.Poll(), WARDEL_SUCCESS) << id;
            ASSERT_EQ(wardel_cq_poll(&bench.Receiver.Cq.user, &received, true), WARDEL_SUCCESS)
                << id;
            ASSERT_EQ(
                std::tuple(bench.Done.wr_id, bench.Done.status, received.wr_id, received.bytes),
                std::tuple(id, 0, id, batch[i].size()));
            ASSERT_TRUE(std::equal(batch[i].begin(), batch[i].end(), &arrived[256 * i])) << id;
        }
        ASSERT_EQ(bench.Poll(), WARDEL_NO_ENTRY) << id;
        ASSERT_EQ(bench.Qp.sq_ring.tail, bench.Qp.sq_ring.head) << id;
    }
}

TEST(WardelWorkQueues, WritesAndReadsReachTheOtherRegion) {
    QUEUES bench;
    bench.Fill(1, {1, 2, 3, 4});
    const std::vector<wardel_fragment> fragments = {{2, 2, 1}, {0, 1, 1}};
    wardel_sq_request request = Request(1, fragments);
    request.remote = {1, 0, 2};
    EXPECT_EQ(wardel_qp_rdma_write(&bench.Qp, &request, true), WARDEL_SUCCESS);
    request.data = "\x09";
    request.length = 1;
    request.remote.address = 4;
    EXPECT_EQ(wardel_qp_inline_write(&bench.Qp, &request, true), WARDEL_SUCCESS);
    request.local = {0, 3, 1};
    request.remote.address = 2;
    EXPECT_EQ(wardel_qp_rdma_read(&bench.Qp, &request, false, true), WARDEL_SUCCESS);
    EXPECT_EQ(bench.Bytes(2, 5), (std::vector<uint8_t>{0, 3, 4, 1, 9}));
    EXPECT_EQ(bench.Bytes(1, 4), (std::vector<uint8_t>{4, 1, 9, 4}));
}

TEST(WardelWorkQueues, ElementsThatTheModelPassesOverHaveTheirLayout) {
    QUEUES bench;
    wardel_sq_request request{};
    request.read_fence = true;
    request.stag_to_invalidate = 0x77;
    request.binding = {0x11, 0x2000, 0x3000, 1, false, true, 0x44};
    const wardel_fast_registration fast = {0, 0x5FFF, 1,    0x6000, 7,    1,     2,   0xABC'1234,
                                           1, 0x99,   0x1F, 0x42,   true, false, true};
    EXPECT_EQ(wardel_qp_stag_invalidate(&bench.Qp, &request, false), WARDEL_SUCCESS);
    EXPECT_EQ(wardel_qp_mw_bind(&bench.Qp, &request, false), WARDEL_SUCCESS);
    EXPECT_EQ(wardel_sc_mr_fast_register(&bench.Sender.Qp, &fast, false), WARDEL_SUCCESS);
    wardel_sc_send_rtr(&bench.Sender.Qp, true);
    EXPECT_EQ(bench.Quantum(0), (WORDS{0, 0xABCD'0000'0000, 0, 0x8000'0001'0000'1234}));
    EXPECT_EQ(bench.Quantum(1), (WORDS{0, 0x77'0000'0000, 0, 0x9000'000A'0000'0000}));
    EXPECT_EQ(bench.Quantum(2), (WORDS{0x3000, 0x44'0000'0011, 0x2000, 0x9028'0008'0000'0000}));
    EXPECT_EQ(bench.Quantum(3),
              (WORDS{0x6000, 0x5ABC, 0x1234'0000'0000'0007, 0xE03F'6009'0000'9942}));

    // Pushed: the second line, and no doorbell.
    bench.Qp.params.push_area = bench.Tags[1].Buffer;
    bench.Qp.params.push_doorbell = bench.Tags[2].Buffer;
    request = Request(0, {});
    request.data = "0123456789abcdefXY";
    request.length = 18;
    MachineClearLog();
    EXPECT_EQ(wardel_qp_inline_send(&bench.Qp, &request, 5, true), WARDEL_SUCCESS);
    EXPECT_EQ(wardel_qword(bench.Tags[1].Buffer, 3), 0xC312'0003'0000'0005u);
    EXPECT_EQ(wardel_qword(bench.Tags[1].Buffer, 4), uint64_t{'Y' << 8 | 'X'});
    EXPECT_EQ(wardel_qword(bench.Tags[2].Buffer, 0), 0x10'0001u);
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});
}

TEST(WardelWorkQueues, TheDoorbellRingsOnlyForAnEngineThatHasCaughtUp) {
    QUEUES bench;
    const struct {
        uint32_t mark, head, tail;
        bool rings;
    } cases[] = {
        {5, 9, 5, true},     {5, 9, 8, true},   {5, 9, 9, false},   {5, 9, 4, false},
        {120, 3, 120, true}, {120, 3, 2, true}, {120, 3, 3, false}, {120, 3, 119, false},
    };
    for (const auto& c : cases) {
        bench.Qp.post_mark.head = c.mark;
        bench.Qp.sq_ring.head = c.head;
        wardel_write_qword(bench.Qp.params.shadow, 0, 0xC000 | c.tail);
        MachineClearLog();
        wardel_qp_post(&bench.Qp);
        EXPECT_EQ(LoggedWritesTo(0x138C00), std::vector<uint32_t>(c.rings, 1)) << &c - cases;
        EXPECT_EQ(bench.Qp.post_mark.head, c.head);
    }
}

TEST(WardelWorkQueues, ARefusedRequestChangesNothing) {
    QUEUES bench;
    const std::vector<wardel_fragment> huge(3, {0, 0x3000'0000, 1}), five(5), four(4), one(1);
    wardel_sq_request request;
    const auto refused = [&](auto post, const std::vector<wardel_fragment>& fragments) {
        const auto before = std::tuple(bench.Qp.sq_ring.head, bench.Qp.sq_polarity);
        request = Request(0, fragments);
        request.length = 113;
        const wardel_status status = post(&bench.Qp, &request, true);
        EXPECT_EQ(std::tuple(bench.Qp.sq_ring.head, bench.Qp.sq_polarity), before);
        return status;
    };
    const auto send = [](qp_uk* qp, const wardel_sq_request* r, bool post) {
        return wardel_qp_send(qp, r, 0, post);
    };
    EXPECT_EQ(refused(wardel_qp_rdma_write, huge), WARDEL_MESSAGE_TOO_LONG);
    EXPECT_EQ(refused(wardel_qp_rdma_write, one), WARDEL_BAD_STAG);
    EXPECT_EQ(refused(wardel_qp_inline_write, one), WARDEL_INLINE_TOO_LONG);
    EXPECT_EQ(refused(send, five), WARDEL_TOO_MANY_FRAGMENTS);
    while (bench.Qp.sq_ring.head != 126)
        ASSERT_EQ(wardel_qp_nop(&bench.Qp, 0, false, false), WARDEL_SUCCESS);
    bench.Qp.sq_ring.tail = 3;  // room for the element, but not with its two fillers
    EXPECT_EQ(refused(send, four), WARDEL_NO_ROOM_FOR_REQUEST);

    uint8_t shift;
    EXPECT_EQ(wardel_queue_shift(4096, 4, &shift), WARDEL_SUCCESS);
    for (const uint32_t size : {2, 24, 8192})
        EXPECT_EQ(wardel_queue_shift(size, 4, &shift), WARDEL_BAD_SIZE);
}

TEST(WardelCompletions, OneFailedEntryFlushesEveryRequestOfItsRing) {
    QUEUES bench;
    const std::vector<wardel_fragment> one(1);
    wardel_sq_request request = Request(10, one);
    request.data = "the data fills more than two quanta of the ring, and is no header.";
    request.length = 60;
    request.remote.stag = 2;
    ASSERT_EQ(wardel_qp_nop(&bench.Qp, 9, false, false), WARDEL_SUCCESS);
    ASSERT_EQ(wardel_qp_inline_send(&bench.Qp, &request, 0, false), WARDEL_SUCCESS);
    request.wr_id = 11;
    ASSERT_EQ(wardel_qp_rdma_write(&bench.Qp, &request, false), WARDEL_SUCCESS);
    ASSERT_EQ(wardel_qp_nop(&bench.Qp, 12, false, false), WARDEL_SUCCESS);
    bench.PutEntry(kOfSq | kError | 0x12'0034);
    for (const auto& [wr_id, opcode] : {std::pair{10, 3}, {11, 0}}) {
        ASSERT_EQ(bench.Poll(), WARDEL_SUCCESS);
        EXPECT_EQ(std::tuple(bench.Done.wr_id, bench.Done.opcode, bench.Done.status,
                             bench.Done.major_error, bench.Done.minor_error),
                  std::tuple(wr_id, opcode, 1, 0x12, 0x34));
    }
    EXPECT_EQ(bench.Poll(), WARDEL_BAD_COMPLETION);  // only a filler was left
    EXPECT_EQ(bench.Poll(), WARDEL_NO_ENTRY);

    for (const uint64_t wr_id : {20, 21})
        ASSERT_EQ(_VekBrenqPostWorkRequestToIwarpReceiveQueue(&bench.Tags[1], &bench.Sender, wr_id),
                  VEK_SUCCESS);
    bench.PutEntry(kError);
    for (const uint64_t wr_id : {20, 21})
        EXPECT_EQ(std::tuple(bench.Poll() == WARDEL_SUCCESS ? bench.Done.wr_id : 0),
                  std::tuple(wr_id));
    EXPECT_EQ(bench.Poll(), WARDEL_NO_ENTRY);
}

TEST(WardelCompletions, AnEntryThatMakesNoSenseIsConsumed) {
    QUEUES bench;
    qp_uk without_rq{};
    without_rq.no_rq = true;
    ASSERT_EQ(wardel_qp_user_init(&without_rq, &bench.Qp.params), WARDEL_SUCCESS);
    const struct {
        uint64_t header;
        const void* context = nullptr;
    } cases[] = {
        {kOfSq | uint64_t{128} << 32},
        {uint64_t{128} << 32},
        {kError},
        {0, &without_rq},
        {kOfSq, &bench.Sender.Pd},
        {uint64_t{1} << 52, bench.Tags[1].Buffer},
    };
    for (const auto& c : cases) {
        bench.PutEntry(c.header, 0, c.context);
        EXPECT_EQ(bench.Poll(), WARDEL_BAD_COMPLETION) << &c - cases;
        EXPECT_EQ(bench.Poll(), WARDEL_NO_ENTRY);
    }
    bench.PutEntry(kOfSq);
    bench.PutEntry(kOfSq, 1, &without_rq);
    EXPECT_EQ(wardel_cq_purge_queue(&bench.Qp, &bench.Cq), WARDEL_SUCCESS);
    EXPECT_EQ(bench.Poll(), WARDEL_BAD_COMPLETION);
    EXPECT_EQ(bench.Poll(), WARDEL_SUCCESS);
    EXPECT_EQ(wardel_qword(bench.Cq.shadow, 0), std::size(cases) + 2);
}

TEST(WardelCompletions, AReceiveOfASharedQueueIsFoundByItsAddress) {
    QUEUES bench;
    uint64_t wr_ids[4] = {10, 11, 12, 13};
    bool in_use[4] = {true, true, true, true};
    void* wqes = bench.Tags[1].Buffer;
    wardel_shared_rq queue = {WARDEL_SRQ_SIGNATURE, wqes, 64, {3, 0, 4}, wr_ids, in_use};
    wardel_write_qword(wqes, 128 + 16, reinterpret_cast<uintptr_t>(&queue));
    wardel_write_qword(bench.Cq.entries, 0, 0x1AB'0000'012C);
    wardel_write_qword(bench.Cq.entries, 16, 0x7'0000'0099);
    bench.PutEntry(uint64_t{7} << 51, 0, wardel_at(wqes, 128));
    ASSERT_EQ(bench.Poll(), WARDEL_SUCCESS);
    const wardel_completion& done = bench.Done;
    EXPECT_EQ(std::tuple(done.wr_id, done.opcode, done.bytes, done.value8, done.qp_id,
                         done.immediate, done.flag51, done.flag54),
              std::tuple(12, 7, 300, 0xAB, 7, 0x99, true, false));
    EXPECT_EQ(std::tuple(in_use[2], queue.ring.tail), std::tuple(false, 1));
}

TEST(WardelCompletions, UnreleasedEntriesFillTheRingAndArmingCounts) {
    QUEUES bench;
    for (uint32_t i = 0; i < 32; ++i) {
        bench.PutEntry(kOfSq);
        ASSERT_EQ(bench.Poll(false), i < 31 ? WARDEL_SUCCESS : WARDEL_RING_FULL);
    }
    EXPECT_EQ(wardel_cq_release(&bench.Cq, 31), WARDEL_SUCCESS);
    EXPECT_EQ(wardel_qword(bench.Cq.shadow, 0), 31u);
    EXPECT_EQ(bench.Poll(), WARDEL_SUCCESS);
    EXPECT_EQ(bench.Poll(), WARDEL_NO_ENTRY);

    wardel_write_qword(bench.Cq.shadow, 32, 0x3'0005);
    MachineClearLog();
    for (const auto& [type, word] : {std::pair{0, 0xC005u}, {1, 0x1'8005u}}) {
        EXPECT_EQ(wardel_cq_arm(&bench.Cq, type), WARDEL_SUCCESS);
        EXPECT_EQ(wardel_qword(bench.Cq.shadow, 4), word);
    }
    EXPECT_EQ(LoggedWritesTo(0x131080).back(), 1u);
    EXPECT_EQ(wardel_cq_arm(nullptr, 0), WARDEL_BAD_POINTER);
}

}  // namespace
