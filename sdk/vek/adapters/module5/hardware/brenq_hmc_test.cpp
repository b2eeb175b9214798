#include "module5/hardware/brenq_hmc.h"

#include <gtest/gtest.h>

#include <cstring>

#include "machine/model.h"
#include "machine/models/brenq/traffic_model.h"
#include "module5/hardware/brenq_hw_fixture.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_queue_context.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

constexpr uint32_t kMaxQueueContexts = 0xC2008;
constexpr uint32_t kTxSizeExponent = 0xC2004;
constexpr uint32_t kTwoSegmentsOfFcoe = 0x8000;  // with 64 queue pairs: 515 pages

struct CACHE_BENCH : BRENQ_HW_BENCH {
    ~CACHE_BENCH() { (void)brenq_shutdown_lan_hmc(Hw); }

    brenq_status SetUp(uint32_t queues, brenq_hmc_model model, uint32_t fcoe = 0) {
        const brenq_status status = brenq_init_lan_hmc(Hw, queues, queues, fcoe, 0);
        return status != BRENQ_SUCCESS ? status : brenq_configure_lan_hmc(Hw, model);
    }
    BRENQ_MODEL_SEGMENT Segment(uint32_t index = 0) const {
        return BrenqModelSegment(Device, index);
    }

    brenq_hmc_info* Hmc = &Hw->hmc;
};

std::vector<uint32_t> SetBits(const std::vector<uint8_t>& bytes) {
    std::vector<uint32_t> bits;
    for (uint32_t bit = 0; bit < 8 * bytes.size(); ++bit) {
        if (bytes[bit / 8] >> bit % 8 & 1) bits.push_back(bit);
    }
    return bits;
}

TEST(BrenqHmc, TellsTheControllerOfSegmentAndAreasAndTakesTheSegmentBack) {
    CACHE_BENCH bench;
    ASSERT_EQ(bench.SetUp(64, BRENQ_HMC_PREFER_DIRECT), 0);
    const brenq_dma_mem page = bench.Hmc->sd_entry[0].page;
    EXPECT_EQ(page.size, 10240u);
    EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0xC0200, page.physical >> 32},
                                               {0xC0100, page.physical | 0x803},
                                               {0xC0000, 0x80000000},
                                               {0xC6200, 0},
                                               {0xC6300, 64},
                                               {0xC6400, 16},
                                               {0xC6500, 64},
                                               {0xC6600, 20},
                                               {0xC6700, 0},
                                               {0xC6800, 20},
                                               {0xC6900, 0}}));
    bench.Forget();
    EXPECT_EQ(brenq_shutdown_lan_hmc(bench.Hw), 0);
    EXPECT_EQ(LoggedWrites(),
              (REGISTER_WRITES{{0xC0200, 0}, {0xC0100, 0x802}, {0xC0000, 0x80000000}}));
}

TEST(BrenqHmc, ChoosesTheBackingByModelAndSize) {
    using enum BRENQ_MODEL_SEGMENT;
    const struct {
        const char* what;
        uint32_t queues;
        uint32_t model;
        int32_t status;
        BRENQ_MODEL_SEGMENT segment;
    } cases[] = {
        {"small", 64, 0, 0, DIRECT},
        {"too large for one block", 1024, 0, 0, PAGED},
        {"too large, and no way out", 1024, 1, -18, INVALID},
        {"paged on request", 64, 2, 0, PAGED},
        {"unknown model", 64, 3, -47, INVALID},
        {"nothing", 0, 0, -49, INVALID},
        {"above the maximum", 2049, 0, -50, INVALID},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        CACHE_BENCH bench;
        EXPECT_EQ(bench.SetUp(c.queues, brenq_hmc_model{c.model}), c.status);
        ASSERT_EQ(bench.Segment(), c.segment);
        if (c.status != 0) continue;
        brenq_hmc_obj_rxq context{};
        context.head = 0xFFFF;
        ASSERT_EQ(brenq_set_lan_rx_queue_context(bench.Hw, c.queues - 1, &context), 0);
        EXPECT_EQ(SetBits(BrenqModelQueueContext(bench.Device, c.queues - 1, false)).size(), 13u);
    }
}

TEST(BrenqHmc, NamesTheAreaThatAsksForTooMuch) {
    CACHE_BENCH bench;
    ModelSetRegister(bench.Device, kMaxQueueContexts, 0x10);
    const std::string trace =
        HardwareTraceOf([&] { (void)brenq_init_lan_hmc(bench.Hw, 16, 17, 0, 0); });
    EXPECT_TRUE(
        trace.ends_with("brenq_init_lan_hmc: brenq_init_lan_hmc: Rx context: asks for 0x11 but max "
                        "allowed is 0x10, returns error -50\n"))
        << trace;
}

TEST(BrenqHmc, ACreateThatRunsOutOfMemoryTakesEverythingBack) {
    CACHE_BENCH bench;
    ASSERT_EQ(brenq_init_lan_hmc(bench.Hw, 64, 64, kTwoSegmentsOfFcoe, 0), 0);
    const uint32_t blocks = MachineAllocations();
    // A segment takes two blocks, then its pages.
    for (const uint32_t n : {1, 2, 3, 4, 514, 515, 516, 517, 519}) {
        SCOPED_TRACE(n);
        MachineFail(MACHINE_ALLOCATION, n);
        EXPECT_EQ(brenq_configure_lan_hmc(bench.Hw, BRENQ_HMC_PAGED_ONLY), BRENQ_OUT_OF_MEMORY);
        EXPECT_EQ(MachineAllocations(), blocks);
        EXPECT_EQ(bench.Hmc->valid_sd_count, 0u);
        EXPECT_EQ(bench.Segment(0), BRENQ_MODEL_SEGMENT::INVALID);
    }
    ASSERT_EQ(brenq_configure_lan_hmc(bench.Hw, BRENQ_HMC_PAGED_ONLY), 0);
    EXPECT_EQ(bench.Segment(1), BRENQ_MODEL_SEGMENT::PAGED);
    bench.Forget();
    EXPECT_EQ(brenq_remove_pd_bp(bench.Hw, bench.Hmc, 513), 0);
    EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0xC0300, 0x02010001}}));
}

TEST(BrenqHmc, ADirectSegmentGoesWithItsLastUser) {
    CACHE_BENCH bench;
    ASSERT_EQ(bench.SetUp(64, BRENQ_HMC_DIRECT_ONLY), 0);
    ASSERT_EQ(brenq_add_sd_table_entry(bench.Hw, bench.Hmc, 0, BRENQ_HMC_SD_DIRECT, 4096), 0);
    ASSERT_EQ(brenq_add_sd_table_entry(bench.Hw, bench.Hmc, 0, BRENQ_HMC_SD_DIRECT, 4096), 0);
    EXPECT_EQ(brenq_release_direct_sd_reference(bench.Hmc, 0), -63);
    EXPECT_EQ(brenq_invalidate_direct_sd(bench.Hw, bench.Hmc, 0, false), -64);
    using enum BRENQ_MODEL_SEGMENT;
    for (const BRENQ_MODEL_SEGMENT afterwards : {DIRECT, INVALID, INVALID}) {
        EXPECT_EQ(brenq_drop_direct_sd(bench.Hw, bench.Hmc, 0), 0);
        EXPECT_EQ(bench.Segment(), afterwards);
    }
    EXPECT_EQ(bench.Hmc->valid_sd_count, 0u);
}

TEST(BrenqHmc, APagedSegmentOutlivesItsLastPageAndTakesTheCallersOwn) {
    CACHE_BENCH bench;
    ASSERT_EQ(bench.SetUp(8, BRENQ_HMC_PAGED_ONLY), 0);
    EXPECT_EQ(brenq_release_paged_sd_reference(bench.Hmc, 0), -63);
    EXPECT_EQ(brenq_remove_pd_bp(bench.Hw, bench.Hmc, 0), 0);
    EXPECT_EQ(brenq_remove_pd_bp(bench.Hw, bench.Hmc, 0), 0);
    EXPECT_EQ(brenq_clear_lan_tx_queue_context(bench.Hw, 0), -45);
    EXPECT_TRUE(BrenqModelQueueContext(bench.Device, 0, true).empty());

    brenq_dma_mem page;
    ASSERT_EQ(brenq_alloc_dma_mem(bench.Hw, &page, 0, 4096, 4096), 0);
    ASSERT_EQ(brenq_add_pd_table_entry(bench.Hw, bench.Hmc, 0, &page), 0);
    uint8_t* address = nullptr;
    EXPECT_EQ(brenq_hmc_get_object_va(bench.Hw, &address, BRENQ_HMC_RX_CONTEXT, 1), 0);
    EXPECT_EQ(address, static_cast<uint8_t*>(page.address) + 1024 + 32);

    EXPECT_EQ(brenq_remove_pd_bp(bench.Hw, bench.Hmc, 0), 0);
    EXPECT_EQ(brenq_release_paged_sd_reference(bench.Hmc, 0), 0);
    bench.Forget();
    EXPECT_EQ(brenq_invalidate_paged_sd(bench.Hw, bench.Hmc, 0, false), -64);
    EXPECT_EQ(brenq_invalidate_paged_sd(bench.Hw, bench.Hmc, 0, true), 0);
    EXPECT_EQ(LoggedWrites(),
              (REGISTER_WRITES{{0xC0200, 0}, {0xC0100, 0x800}, {0xC0000, 0x80000000}}));
    EXPECT_EQ(bench.Segment(), BRENQ_MODEL_SEGMENT::INVALID);
    EXPECT_EQ(brenq_shutdown_lan_hmc(bench.Hw), 0);
    (void)brenq_free_dma_mem(bench.Hw, &page);
}

TEST(BrenqHmc, RefusesWhatHasNoMemoryBehindIt) {
    CACHE_BENCH bench;
    EXPECT_EQ(brenq_clear_lan_tx_queue_context(bench.Hw, 0), -19);
    ASSERT_EQ(brenq_init_lan_hmc(bench.Hw, 64, 64, 0, 0), 0);
    EXPECT_EQ(brenq_clear_lan_tx_queue_context(bench.Hw, 0), -45);
    EXPECT_EQ(bench.SetUp(64, BRENQ_HMC_PAGED_ONLY, kTwoSegmentsOfFcoe), -45);  // the table stays

    ModelSetRegister(bench.Device, kTxSizeExponent, 8);
    ASSERT_EQ(bench.SetUp(64, BRENQ_HMC_DIRECT_ONLY), 0);
    EXPECT_EQ(brenq_clear_lan_tx_queue_context(bench.Hw, 39), 0);
    EXPECT_EQ(brenq_clear_lan_tx_queue_context(bench.Hw, 40), -49);
    EXPECT_EQ(brenq_clear_lan_rx_queue_context(bench.Hw, 0), -49);
}

TEST(BrenqQueueContext, FieldsKeepTheirTopBitsAndLeaveTheirNeighboursAlone) {
    CACHE_BENCH bench;
    ASSERT_EQ(bench.SetUp(4, BRENQ_HMC_DIRECT_ONLY), 0);
    brenq_hmc_obj_txq tx{};
    tx.head = 0xE000;
    tx.field_13 = 0x1000;
    tx.ring_base = uint64_t{1} << 56;
    tx.field_391 = 2;
    tx.field_399 = tx.field_415 = tx.field_614 = 0x8001;
    ASSERT_EQ(brenq_set_lan_tx_queue_context(bench.Hw, 2, &tx), 0);
    EXPECT_EQ(SetBits(BrenqModelQueueContext(bench.Device, 2, true)),
              (std::vector<uint32_t>{25, 88, 392, 399, 414, 415, 430, 614, 629}));

    brenq_hmc_obj_rxq rx{};
    rx.field_132 = rx.field_148 = 0x8001;
    rx.flag_201 = 1;
    ASSERT_EQ(brenq_set_lan_rx_queue_context(bench.Hw, 2, &rx), 0);
    EXPECT_EQ(SetBits(BrenqModelQueueContext(bench.Device, 2, false)),
              (std::vector<uint32_t>{132, 147, 148, 163, 201}));

    brenq_hmc_obj_txq back;
    std::memset(&back, 0xFF, sizeof back);
    ASSERT_EQ(brenq_get_lan_tx_queue_context(bench.Hw, 2, &back), 0);
    EXPECT_EQ(back.head, 0);
    EXPECT_EQ(back.ring_base, tx.ring_base);
    EXPECT_EQ(back.field_399, 0x8001);
    EXPECT_EQ(back.field_391, 2);
    ASSERT_EQ(brenq_clear_lan_tx_queue_context(bench.Hw, 2), 0);
    EXPECT_TRUE(SetBits(BrenqModelQueueContext(bench.Device, 2, true)).empty());
}

}  // namespace
