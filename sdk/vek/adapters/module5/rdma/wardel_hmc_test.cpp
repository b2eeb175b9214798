#include <gtest/gtest.h>

#include "module5/rdma/brenq_iwarp_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"

namespace {

// A control queue pair and an empty SD table of 16 entries, with the objects that a test describes.
struct HMC_BENCH : RDMA_BENCH {
    HMC_BENCH() {
        RequireSuccess(_VekBrenqInitializeProtocolEngineSharedCodeDevice(Handle, 1), "the device");
        RequireSuccess(_VekBrenqInitializePeControlQueuePair(Handle), "the control queue pair");
        Hmc.signature = WARDEL_HMC_SIGNATURE;
        Hmc.objects = Objects;
        Hmc.sd_table = {{}, 16, 0, Sds};
        Pool.type_info[0].chunks = Small;
        Pool.type_info[1].chunks = Large;
        Dev->hmc_info = &Hmc;
        Dev->pble = &Pool;
    }
    ~HMC_BENCH() {
        Dev->hmc_info = nullptr;
        Dev->pble = nullptr;
    }
    wardel_status Create(uint32_t start, uint32_t count, WARDEL_SD_TYPE type) {
        wardel_create_obj_req request = {&Hmc, 0, start, count, 0, type, true};
        return wardel_sc_create_hmc_obj(Dev, &request);
    }
    wardel_status Delete(uint32_t start, uint32_t count) {
        wardel_del_obj_req request = {&Hmc, 0, start, count, 0, true};
        return wardel_sc_del_hmc_obj(Dev, &request);
    }
    // With the largest block that the kernel driver hands out, instead of 2 MB.
    void AddDirectSd(uint32_t index) {
        ASSERT_EQ(wardel_add_sd_entry(Dev->hw, &Hmc, index, WARDEL_SD_DIRECT, 0x2'0000),
                  WARDEL_SUCCESS);
        Sds[index].valid = true;
        ASSERT_EQ(wardel_hmc_sd_grp(Dev, &Hmc, index, 1, true), WARDEL_SUCCESS);
    }
    // Backing pages and directories that the engine reaches.
    uint32_t Known() { return BrenqModelTouchEngineMemory(Device) - 2; }

    wardel_hmc_info Hmc{};
    wardel_hmc_obj_info Objects[WARDEL_OBJECT_TYPES] = {};
    sd_entry Sds[16] = {};
    wardel_pble_rsrc Pool{};
    chunk_info Small[192] = {}, Large[12] = {};
};

TEST(WardelFpm, TheCountsFollowFromTheCapabilities) {
    const struct {
        const char* what;
        uint32_t word;
        uint64_t value;
        std::vector<uint32_t> counts;
        uint32_t sds;
    } cases[] = {
        {"all that is asked for",
         0,
         0x40'0000'0000,
         {128, 256, 0, 512, 512, 1, 512, 256, 32, 4096, 512, 512, 0, 0, 524'288},
         3},
        {"few SDs",
         0,
         0xB'0000'0000,
         {128, 256, 0, 512, 512, 1, 512, 256, 32, 4096, 512, 512, 0, 0, 140'288},
         1},
        {"100 queue pairs, beside bits that are no part of the count",
         1,
         0x9'FFF8'0064,
         {100, 200, 0, 512, 512, 1, 512, 200, 25, 3200, 400, 512, 0, 0, 524'288},
         3},
        {"few completion queues",
         2,
         0x6'FFFC'0010,
         {128, 16, 0, 512, 512, 1, 512, 256, 32, 4096, 512, 512, 0, 0, 524'288},
         3},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        RDMA_BENCH bench;
        bench.Engine.Capabilities[c.word] = c.value;
        ASSERT_EQ(bench.BringUp(), VEK_SUCCESS);
        const wardel_hmc_info& hmc = *bench.Dev->hmc_info;
        std::vector<uint32_t> counts;
        for (uint32_t type = 0; type < WARDEL_OBJECT_TYPES; ++type)
            counts.push_back(hmc.objects[type].count);
        EXPECT_EQ(counts, c.counts);
        EXPECT_EQ(hmc.sd_table.count, c.sds);
        EXPECT_EQ(hmc.objects[1].base, 512 * c.counts[0]);
    }
}

TEST(WardelFpm, CommandsNameAFunctionThatTheDeviceMayManage) {
    HMC_BENCH bench;
    const auto words = [&] {
        return std::tuple(bench.Engine.LastCommand[2], bench.Engine.LastCommand[3] << 1 >> 1);
    };
    EXPECT_EQ(wardel_sc_set_hmc_resource_profile(bench.Dev->cqp, 0, 0xA, 0x45, true, true),
              WARDEL_SUCCESS);
    EXPECT_EQ(words(), std::tuple(0x5'0000'0002, 0x2D'0000'0000));
    EXPECT_EQ(wardel_sc_static_hmc_pages_allocated(bench.Dev->cqp, 0, 0x51, true, true),
              WARDEL_SUCCESS);
    EXPECT_EQ(words(), std::tuple(0x11, 0x2B'0000'0000));

    MachineClearLog();
    for (const auto& [id, status] : {std::pair{15, WARDEL_BAD_HMC_FUNCTION},
                                     {16, WARDEL_BAD_POINTER},
                                     {46, WARDEL_BAD_POINTER},
                                     {47, WARDEL_BAD_HMC_FUNCTION}}) {
        EXPECT_EQ(wardel_sc_init_iw_hmc(bench.Dev, id), status) << id;
        EXPECT_EQ(wardel_sc_configure_iw_fpm(bench.Dev, id), status) << id;
        EXPECT_EQ(wardel_pf_init_vfhmc(bench.Dev, id, nullptr), status) << id;
    }
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});
}

TEST(WardelHmc, SdsAroundOneThatExistsAreSetAndCleared) {
    HMC_BENCH bench;
    bench.Objects[0] = {0, 20, 20, WARDEL_SD_BYTES};
    bench.Dev->hmc_info = nullptr;  // another function's description gets no pages
    bench.AddDirectSd(1);
    EXPECT_EQ(bench.Create(1, 2, WARDEL_SD_DIRECT), WARDEL_NO_MEMORY);
    MachineClearLog();
    ASSERT_EQ(bench.Create(0, 14, WARDEL_SD_PAGED), WARDEL_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Commands().Rows.size(), 3u);  // SD 0; 2 to 12; 13
    EXPECT_EQ(bench.Known(), 14u);
    ASSERT_EQ(bench.Delete(0, 14), WARDEL_SUCCESS);
    EXPECT_EQ(bench.Known(), 1u);

    MachineClearLog();
    for (const auto& [start, count, status] : {std::tuple{20u, 0u, WARDEL_BAD_OBJECT_INDEX},
                                               {1, 20, WARDEL_BAD_OBJECT_COUNT},
                                               {1, UINT32_MAX, WARDEL_BAD_OBJECT_COUNT},
                                               {1, 16, WARDEL_BAD_SD_INDEX},
                                               {0, 0, WARDEL_BAD_SD_INDEX}}) {
        EXPECT_EQ(bench.Create(start, count, WARDEL_SD_PAGED), status);
        EXPECT_EQ(bench.Delete(start, count), status);
    }
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});
    EXPECT_EQ(bench.Delete(1, 1), WARDEL_SUCCESS);
    EXPECT_EQ(bench.Hmc.sd_table.use_count, 0u);
}

TEST(WardelHmc, MoreSdsThanTheListHoldsAreRefused) {
    HMC_BENCH bench;
    std::vector<sd_entry> sds(5000);
    bench.Hmc.sd_table = {{}, 5000, 0, sds.data()};
    bench.Objects[0] = {0, 5000, 5000, WARDEL_SD_BYTES};
    EXPECT_EQ(bench.Create(1, 4097, WARDEL_SD_DIRECT), WARDEL_BAD_SD_INDEX);
    EXPECT_EQ(bench.Delete(1, 4097), WARDEL_BAD_SD_INDEX);
    EXPECT_EQ(bench.Delete(1, 4096), WARDEL_SUCCESS);
}

TEST(WardelHmc, AFailedCreationLeavesThePagesOfItsNeighbour) {
    FailEachStep({MACHINE_ALLOCATION}, [](FAILING_STEP& step) {
        HMC_BENCH bench;
        bench.Objects[0] = {0x1F'E000, 256, 256, 64};  // two pages in each of two SDs
        ASSERT_EQ(bench.Create(0, 1, WARDEL_SD_PAGED), WARDEL_SUCCESS);
        MachineClearLog();
        step.Arm();
        const wardel_status status = bench.Create(1, 255, WARDEL_SD_PAGED);
        step.ExpectReported(status == WARDEL_SUCCESS);
        if (status == WARDEL_SUCCESS) {
            EXPECT_EQ(LoggedWritesTo(0xC0300),
                      (std::vector<uint32_t>{0x1FF'8000, 0x8001, 0x1'8001}));
            EXPECT_EQ(bench.Known(), 6u);
            EXPECT_EQ(bench.Delete(1, 255), WARDEL_SUCCESS);
        }
        EXPECT_EQ(bench.Known(), 2u);
        EXPECT_EQ(bench.Delete(0, 1), WARDEL_SUCCESS);
        EXPECT_EQ(bench.Known() + bench.Hmc.sd_table.use_count, 0u);
    });
}

TEST(WardelHmc, AnSdThatCannotBeClearedKeepsItsPage) {
    HMC_BENCH bench;
    bench.Objects[0] = {0, 1, 1, 64};
    bench.AddDirectSd(0);
    MachineFail(MACHINE_COMMAND, 1);
    EXPECT_EQ(bench.Delete(0, 1), WARDEL_ENGINE_ERROR);
    EXPECT_EQ(bench.Known(), 1u);
    ASSERT_EQ(_VekBrenqDestroyPeControlQueuePair(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(_VekBrenqInitializePeControlQueuePair(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(bench.Delete(0, 1), WARDEL_SUCCESS);
}

TEST(WardelPble, EveryChunkLiesWhereItsIndexSays) {
    // A direct SD; pages from an unaligned base on, into an SD whose 2 MB cannot be had.
    for (const uint64_t base : {0x20'0000, 0x1F'3800}) {
        HMC_BENCH bench;
        bench.Objects[WARDEL_PBLE_TYPE] = {base, 12'288, 12'288, 8};
        ASSERT_EQ(wardel_sc_pf_hmc_init_pble(bench.Dev), WARDEL_SUCCESS);
        const bool aligned = base % 4096 == 0;
        if (aligned) bench.AddDirectSd(1);
        uint32_t next = aligned ? 0 : 256;
        for (const auto& [row, chunks, size] :
             {std::tuple{1u, aligned ? 12u : 11u, 512u}, {0, 192, 32}}) {
            for (uint32_t expected = 0; expected < chunks; ++expected, next += size) {
                uint32_t index, first;
                void* address;
                ASSERT_EQ(wardel_sc_pf_hmc_alloc_pble(bench.Dev, row, &index), WARDEL_SUCCESS);
                ASSERT_EQ(wardel_sc_pf_hmc_pble_get_va(bench.Dev, row, index, &address),
                          WARDEL_SUCCESS);
                ASSERT_EQ(wardel_sc_pf_hmc_pble_get_first_fpm_idx(bench.Dev, row, index, &first),
                          WARDEL_SUCCESS);
                const uint64_t place = base + 8 * next;
                const sd_entry& sd = bench.Sds[place >> 21];
                void* there =
                    aligned ? wardel_at(sd.bp.addr.address, place % WARDEL_SD_BYTES)
                            : wardel_at(sd.pds[(place >> 12) % 512].bp.addr.address, place % 4096);
                ASSERT_EQ(std::tuple(index, first, address), std::tuple(expected, next, there));
            }
            uint32_t index;
            EXPECT_EQ(wardel_sc_pf_hmc_alloc_pble(bench.Dev, row, &index), WARDEL_NO_FREE_CHUNK);
            EXPECT_EQ(wardel_sc_pfvf_hmc_free_pble(bench.Dev, row, chunks), WARDEL_BAD_PBLE_INDEX);
            EXPECT_EQ(wardel_sc_pfvf_hmc_free_pble(bench.Dev, row, 5), WARDEL_SUCCESS);
            EXPECT_EQ(wardel_sc_pf_hmc_alloc_pble(bench.Dev, row, &index), WARDEL_SUCCESS);
            EXPECT_EQ(index, 5u);
        }
        EXPECT_EQ(wardel_sc_pf_hmc_alloc_pble(bench.Dev, 3, nullptr), WARDEL_BAD_POINTER);
        EXPECT_EQ(wardel_sc_pfvf_hmc_free_pble(bench.Dev, 3, 0), WARDEL_BAD_PBLE_INDEX);
        EXPECT_EQ(bench.Known(), aligned ? 1u : 25u);
        EXPECT_EQ(wardel_sc_pf_hmc_del_pble_objects(bench.Dev, 0), WARDEL_SUCCESS);
        EXPECT_EQ(bench.Known(), 0u);
        bench.Objects[WARDEL_PBLE_TYPE].count = 1000;
        EXPECT_EQ(wardel_sc_pf_hmc_init_pble(bench.Dev), WARDEL_BAD_SIZE);
    }
}

TEST(WardelPble, AVirtualFunctionBringsItsOwnPages) {
    HMC_BENCH bench;
    bench.Objects[WARDEL_PBLE_TYPE] = {0x20'1000, 12'288, 12'288, 8};
    ASSERT_EQ(wardel_sc_pf_hmc_init_pble(bench.Dev), WARDEL_SUCCESS);
    wardel_dma_mem page;
    ASSERT_EQ(wardel_alloc_dma_mem(bench.Dev->hw, &page, 4096, 4096), WARDEL_SUCCESS);
    uint32_t pd, first, index;
    void* address;
    ASSERT_EQ(wardel_vf_hmc_add_bp(bench.Dev, &page, WARDEL_SD_PAGED, 0, &pd), WARDEL_SUCCESS);
    EXPECT_EQ(pd, 0x20Du);
    EXPECT_EQ(wardel_vf_hmc_add_bp(bench.Dev, &page, WARDEL_SD_DIRECT, 1, &index),
              WARDEL_BAD_PBLE_INDEX);
    for (uint32_t i = 0; i < 16; ++i) {
        ASSERT_EQ(wardel_vf_hmc_alloc_pble(bench.Dev, 0, &first, &address, &index), WARDEL_SUCCESS);
        EXPECT_EQ(std::tuple(first, address, index),
                  std::tuple(6144 + 32 * i, wardel_at(page.address, 256 * i), i));
    }
    EXPECT_EQ(wardel_vf_hmc_alloc_pble(bench.Dev, 0, &first, &address, &index), WARDEL_BAD_BACKING);
    wardel_vf_free_pbl_chunk_bp(bench.Dev);

    // The physical function's side.
    const auto configure = [&](WARDEL_SD_TYPE type, uint32_t at) {
        return wardel_pf_configure_vf_bp_for_pbles(bench.Dev, 0, type, at, 0x7000);
    };
    EXPECT_EQ(configure(WARDEL_SD_PAGED, 16 * 512), WARDEL_BAD_SD_INDEX);
    EXPECT_EQ(configure(WARDEL_SD_DIRECT, 16), WARDEL_BAD_SD_INDEX);
    EXPECT_EQ(configure(WARDEL_SD_PAGED, pd), WARDEL_SUCCESS);
    EXPECT_EQ(std::tuple(bench.Engine.LastCommand[0], bench.Engine.LastCommand[1]),
              std::tuple(0x8000'8001, 0x7801));
    EXPECT_EQ(configure(WARDEL_SD_PAGED, pd), WARDEL_BAD_PD_INDEX);
    EXPECT_EQ(configure(WARDEL_SD_DIRECT, 1), WARDEL_BAD_SD_INDEX);
    MachineClearLog();
    EXPECT_EQ(wardel_pf_unconfigure_vf_pble_bp(bench.Dev, 0), WARDEL_SUCCESS);
    EXPECT_EQ(LoggedWritesTo(0xC0300), std::vector<uint32_t>{0xD'8001});
    EXPECT_EQ(bench.Known(), 0u);
    wardel_free_pd_records(bench.Dev->hw, &bench.Sds[1]);
}

}  // namespace
