/*
 * Runs both ends of the channel in one process. The VF's send operation passes its message
 * straight to the PF's receive function, runs the work the PF has put off and only then returns;
 * the PF's send operation records the answer and hands it to the VF's receive function. Tests
 * either start a VF and use its calls, or give raw bytes to the PF with Ask, after which put-off
 * work waits until RunWhatWaits is called.
 */
#include "module5/rdma/wardel_channel.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "machine/kit/inspect.h"
#include "module5/rdma/brenq_iwarp_fixture.h"
#include "testing/log_fixture.h"

namespace {

using MESSAGE = std::vector<uint8_t>;

// Plays the platform: carries the messages, and runs what the physical function has put off.
struct CHANNEL : RDMA_BENCH {
    CHANNEL() {
        current = this;
        RequireSuccess(BringUp(), "the bring-up");
        Dev->send = [](wardel_sc_dev*, uint32_t vf_id, const uint8_t* answer, uint16_t length) {
            current->Answers.emplace_back(answer, answer + length);
            return wardel_vchnl_recv_vf(&current->Vf, 0, answer, length);
        };
    }
    ~CHANNEL() {
        for (wardel_dma_mem& buffer : Dev->vf_fpm_buffers)
            (void)wardel_free_dma_mem(Dev->hw, &buffer);
        // The table's address is kept inside the record, so the table has to be freed before the
        // record is.
        for (vf_dev* vf : Dev->vfs) {
            if (vf != nullptr) VekFreeMemory(vf->hmc.sd_table.memory.address);
            VekFreeMemory(vf);
        }
    }
    void RunWhatWaits() {
        for (vf_dev* vf : Dev->vfs) {
            if (vf == nullptr || vf->busy == 0) continue;
            const wardel_cqp_compl_info completion = {nullptr, 0, 16u + vf->slot, 0,
                                                      0,       0, RefuseFunctions};
            // The opcode's low byte comes first in the saved message, and an opcode other than 1
            // or 2 is taken for a delete. A failed function command frees the record, so vf must
            // not be used after this choice.
            const uint8_t opcode = vf->message[0];
            opcode == 1   ? wardel_vchnl_hmc_fcn_done(Dev, vf, &completion)
            : opcode == 2 ? wardel_vchnl_add_objs_work(vf)
                          : wardel_vchnl_del_objs_work(vf);
        }
    }
    wardel_status StartVf() {
        wardel_device_params params{};
        params.hw = Dev->hw;
        params.register_base = Dev->hw->register_base;
        params.send = [](wardel_sc_dev*, uint32_t, const uint8_t* message, uint16_t length) {
            // The PF knows this VF as number 7. The status tells only how the receive went; the
            // outcome of put-off work comes in the answer.
            const wardel_status status = wardel_vchnl_recv_pf(current->Dev, 7, message, length);
            current->RunWhatWaits();
            return status;
        };
        return wardel_device_init(&Vf, &params);
    }
    // The same buffer tells the limits and the bases: 4 SDs, 1,024 objects of type 1 at 0x1200.
    void SupplyFpmBuffer() {
        ASSERT_EQ(wardel_alloc_dma_mem(Dev->hw, &Dev->vf_fpm_buffers[0], 128, 4), WARDEL_SUCCESS);
        // Sixteen words fill the 128 bytes. The upper half of the first holds the 4 SDs; in the
        // others 0x400 is the 1,024 objects, and 9 times 512 gives the base 0x1200.
        for (uint32_t i = 0; i < 16; ++i)
            wardel_write_qword(Dev->vf_fpm_buffers[0].address, 8 * i,
                               i == 0 ? 0x4'0000'0000 : 0x9'0000'0400);
    }
    // The result in the answer; 1 for no answer.
    int Ask(uint32_t vf_id, const MESSAGE& message, wardel_status expected = WARDEL_SUCCESS) {
        Answers.clear();
        EXPECT_EQ(wardel_vchnl_recv_pf(Dev, vf_id, message.data(), message.size()), expected);
        // After the 8-byte context and the 2-byte length, the result takes bytes 10 and 11, low
        // byte first. The cast restores the sign: 0xFFD2 becomes -46.
        return Answers.empty() ? 1 : static_cast<int16_t>(Answers[0][10] | Answers[0][11] << 8);
    }

    static inline CHANNEL* current;
    wardel_sc_dev Vf{};
    std::vector<MESSAGE> Answers;
    bool RefuseFunctions = false;
};

MESSAGE Request(uint8_t opcode, size_t length, uint8_t type = 0) {
    MESSAGE message(length);
    message[0] = opcode;
    if (length > 16) message[16] = type;
    return message;
}

TEST(WardelChannel, AVirtualFunctionGetsItsFunctionObjectsAndStatistics) {
    CHANNEL channel;
    channel.RefuseFunctions = true;
    // The refusal makes the start fail and frees the record, so the second start finds slot 0
    // empty and gets function 16 + 0.
    EXPECT_EQ(channel.StartVf(), WARDEL_ENGINE_ERROR);
    EXPECT_EQ(channel.Dev->vfs[0], nullptr);
    channel.RefuseFunctions = false;
    ASSERT_EQ(channel.StartVf(), WARDEL_SUCCESS);
    EXPECT_EQ(channel.Vf.hmc_fn_id, 16);

    EXPECT_EQ(wardel_vchnl_vf_add_hmc_objs(&channel.Vf, 1, 0, 8), WARDEL_BAD_POINTER);
    channel.SupplyFpmBuffer();
    EXPECT_EQ(wardel_vchnl_vf_add_hmc_objs(&channel.Vf, 1, 0, 1025), WARDEL_BAD_OBJECT_COUNT);
    // A direct SD is more than the kernel driver hands out.
    EXPECT_EQ(wardel_vchnl_vf_add_hmc_objs(&channel.Vf, 1, 0, 8), WARDEL_NO_MEMORY);
    const sd_entry& sd = channel.Dev->vfs[0]->hmc.sd_table.entries[0];
    EXPECT_EQ(wardel_vchnl_vf_add_hmc_objs(&channel.Vf, 14, 0, 8), WARDEL_SUCCESS);
    EXPECT_EQ(sd.type, WARDEL_SD_PAGED);
    // Nine is one more than the VF has added; the refused delete leaves the eight in place for the
    // next one.
    EXPECT_EQ(wardel_vchnl_vf_del_hmc_obj(&channel.Vf, 14, 0, 9), WARDEL_BAD_OBJECT_COUNT);
    EXPECT_EQ(wardel_vchnl_vf_del_hmc_obj(&channel.Vf, 14, 0, 8), WARDEL_SUCCESS);
    EXPECT_FALSE(sd.valid);
    uint64_t statistics[WARDEL_STATS] = {};
    ModelSetRegister(channel.Device, 0x18700, 12);
    EXPECT_EQ(wardel_vchnl_vf_get_pe_stats(&channel.Vf, statistics), WARDEL_SUCCESS);
    EXPECT_EQ(statistics[1], 12u);
}

TEST(WardelChannel, AVirtualFunctionBacksItsPblesAndTellsThePhysicalOne) {
    CHANNEL channel;
    ASSERT_EQ(channel.StartVf(), WARDEL_SUCCESS);
    channel.SupplyFpmBuffer();
    wardel_hmc_obj_info objects[WARDEL_OBJECT_TYPES] = {};
    objects[WARDEL_PBLE_TYPE] = {0, 1024, 1024, 8};
    sd_entry own{};
    wardel_hmc_info hmc = {WARDEL_HMC_SIGNATURE, 16, 0, objects, {{}, 1, 0, &own}, {}};
    chunk_info small[16] = {}, large[1] = {};
    wardel_pble_rsrc pool{};
    pool.type_info[WARDEL_SMALL_CHUNKS].chunks = small;
    pool.type_info[WARDEL_LARGE_CHUNKS].chunks = large;
    channel.Vf.hmc_info = &hmc;
    channel.Vf.pble = &pool;
    ASSERT_EQ(wardel_sc_pf_hmc_init_pble(&channel.Vf), WARDEL_SUCCESS);

    MachineClearLog();
    ASSERT_EQ(wardel_sc_pf_hmc_alloc_pble(&channel.Vf, WARDEL_LARGE_CHUNKS, nullptr),
              WARDEL_SUCCESS);
    const wardel_hmc_info& at_pf = channel.Dev->vfs[0]->hmc;
    EXPECT_EQ(std::tuple(own.type, own.pd_count, at_pf.sd_table.use_count,
                         at_pf.objects[WARDEL_PBLE_TYPE].count),
              std::tuple(WARDEL_SD_PAGED, 1, 1, 512));
    // The VF's delete reaches the PF as well: the 512 objects that the allocation added there are
    // taken back, and both SD tables end up empty.
    wardel_del_obj_req request = {&hmc, WARDEL_PBLE_TYPE, 0, 512, 0, false};
    EXPECT_EQ(wardel_sc_del_hmc_obj(&channel.Vf, &request), WARDEL_SUCCESS);
    EXPECT_EQ(std::tuple(own.valid, at_pf.sd_table.use_count), std::tuple(false, 0));
    // The page came and went.
    EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0xC8300, 0}, {0xC8300, 0}}));
}

TEST(WardelChannel, EveryKindOfMessageGetsItsAnswer) {
    CHANNEL channel;
    ASSERT_EQ(channel.Ask(7, Request(1, 17)), 1);
    // While the function request waits, these messages are dropped with success and no answer,
    // even the one of 3 bytes. The version request below is answered all the same.
    for (const MESSAGE& message : {Request(4, 296), Request(2, 20), Request(2, 3)})
        EXPECT_EQ(channel.Ask(7, message), 1);
    EXPECT_EQ(channel.Ask(7, Request(0, 17)), 0);
    EXPECT_EQ(channel.Dev->vfs[0]->busy, 1u);
    channel.RunWhatWaits();
    // A range request takes 16 + 12 = 28 bytes, so 27 is one short; 15 is one less than a header.
    // The repeated function request is answered at once, with nothing put off. VF 8 has no record:
    // its well-sized requests get no answer, and its oversized function request gets an error
    // without creating a record.
    const struct {
        uint32_t vf_id;
        MESSAGE message;
        int result;
        wardel_status status = WARDEL_SUCCESS;
    } cases[] = {
        {7, Request(1, 17), 0},
        {7, Request(7, 17), -46},
        {7, Request(1, 15), 1, WARDEL_BAD_PARAMETER},
        {7, Request(2, 27), -16},
        {7, Request(2, 529), -16},
        {7, Request(3, 28, 15), -16},
        {7, Request(4, 296), 0},
        {8, Request(2, 28), 1},
        {8, Request(4, 296), 1},
        {8, Request(1, 529), -16},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(channel.Ask(c.vf_id, c.message, c.status), c.result) << &c - cases;
        EXPECT_EQ(channel.Dev->vfs[0]->busy, 0u);
        EXPECT_EQ(channel.Dev->vfs[1], nullptr);
    }
    // VF 7 holds one slot and ids 100 to 130 take 31 more, which makes 32; id 131 finds none left.
    for (uint32_t vf_id = 100; vf_id < 132; ++vf_id)
        EXPECT_EQ(channel.Ask(vf_id, Request(1, 17)), vf_id < 131 ? 1 : -9);
    channel.Dev->send = nullptr;
    channel.Ask(7, Request(0, 17), WARDEL_NOT_READY);
}

TEST(WardelChannel, RandomMessagesDoNoHarmAtEitherEnd) {
    CHANNEL channel;
    ASSERT_EQ(channel.StartVf(), WARDEL_SUCCESS);
    channel.SupplyFpmBuffer();
    std::mt19937 random(2);
    for (int i = 0; i < 3000; ++i) {
        MESSAGE message(1 + random() % (i % 2 ? 40 : 600));
        for (uint8_t& byte : message) byte = random() % 4 != 0 ? 0 : random() % (i % 3 ? 16 : 256);
        message[0] = random() % 6;
        const wardel_status status =
            wardel_vchnl_recv_pf(channel.Dev, 7 + random() % 2, message.data(), message.size());
        ASSERT_EQ(status, message.size() < 16 ? WARDEL_BAD_PARAMETER : WARDEL_SUCCESS);
        // Leaves no record busy; a busy one would drop the next short message with success instead
        // of WARDEL_BAD_PARAMETER.
        channel.RunWhatWaits();

        auto answer = std::make_unique<uint16_t>(0xDEAD);
        wardel_vchnl_pending pending = {&channel.Vf, nullptr, answer.get(), 2, 0};
        const wardel_vchnl_pending* context = channel.Vf.pending = &pending;
        // The context of an answer is the address of the pending record, of which a message under
        // 8 bytes holds only a part. Only 18 bytes, a 16-byte header and the 2 bytes awaited, may
        // change the output.
        std::memcpy(message.data(), &context, std::min<size_t>(message.size(), 8));
        ASSERT_EQ(wardel_vchnl_recv_vf(&channel.Vf, 0, message.data(), message.size()),
                  WARDEL_SUCCESS);
        ASSERT_EQ(*answer != 0xDEAD, message.size() == 18);
        channel.Vf.pending = nullptr;
    }
    wardel_hmc_info& hmc = channel.Dev->vfs[0]->hmc;
    ASSERT_NE(hmc.sd_table.count, 0u);
    // The destructor frees the table but not what its entries hold, which random adds may have
    // left behind.
    for (uint32_t i = 0; i < hmc.sd_table.count; ++i)
        (void)wardel_free_sd(channel.Dev->hw, &hmc.sd_table.entries[i]);
}

}  // namespace
