#include "module3/hardware/vf/lorvex_vf.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

#include "machine/models/lorvex/lorvex_model.h"
#include "machine/models/lorvex/mailbox_model.h"
#include "module3/hardware/common/lorvex_mailbox.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/lorvex_fixture.h"
#include "module3/hardware/vf/lorvex_vf_offsets.h"
#include "testing/log_fixture.h"

namespace {

using BYTES = std::vector<uint8_t>;
using MESSAGE = std::vector<uint32_t>;
using DRIVER = LORVEX_MODEL_PORT_DRIVER;

constexpr uint16_t kNumber = 5;
constexpr uint8_t kAddress[6] = {0x02, 0x11, 0x22, 0x33, 0x44, 0x55};
const BYTES kPermanentAddress = {0x02, 0x54, 0x80 + kNumber, 3, 0, 0};

struct VF_BENCH : LORVEX_BENCH {
    explicit VF_BENCH(const std::string& port = "0x10FB", const std::string& vf = "0x10ED")
        : LORVEX_BENCH("device=" + port,
                       "adapter 0:4:0.0 lorvex port=0:3:0.0 vf=5 device=" + vf + "\n"),
          Vf(AttachHw("0:4:0.0")) {
        EXPECT_EQ(lorvex_init_shared_code(Vf), LORVEX_SUCCESS);
    }
    void Start() {
        ASSERT_EQ(lorvex_reset_hw(Vf), LORVEX_SUCCESS);
        ASSERT_EQ(lorvex_init_hw(Vf), LORVEX_SUCCESS);
        LorvexModelTakeMessages(Device);
    }
    lorvex_hw* Vf;
};

BYTES Bytes(const uint8_t* address) { return {address, address + 6}; }

TEST(VirtualFunction, OfEveryGenerationGetsItsAddressFromThePort) {
    const char* const pairs[][2] = {{"0x10FB", "0x152E"},
                                    {"0x7100", "0x1515"},
                                    {"0x1306", "0x7240"},
                                    {"0x71C0", "0x7280"},
                                    {"0x7200", "0x72C0"}};
    for (const auto& [port, vf] : pairs) {
        SCOPED_TRACE(vf);
        VF_BENCH bench(port, vf);
        bench.Start();
        EXPECT_EQ(Bytes(bench.Vf->mac.addr), kPermanentAddress);
        EXPECT_EQ(bench.Vf->mac.mta_hash_mode, LORVEX_MODEL_FILTER_TYPE);
        EXPECT_FALSE(bench.Vf->adapter_stopped);
    }
}

TEST(VirtualFunction, StopsAndClearsOnlyItsOwnQueues) {
    VF_BENCH bench;
    ModelSetRegister(MachineDevice("0:4:0.0"), 0x1028, 0x0200'0001);
    MachineClearLog();
    ASSERT_EQ(lorvex_reset_hw(bench.Vf), LORVEX_SUCCESS);
    REGISTER_WRITES expected = {
        {0x10C, 7}, {0x2028, 0x0400'0000}, {0x1028, 1}, {0x300, 0}, {0x300, 0}};
    for (const uint32_t base : {0x00, 0x40, 0x80, 0xC0}) {
        for (const auto& [reg, value] : REGISTER_WRITES{{0x1010, 0},
                                                        {0x1018, 0},
                                                        {0x1028, 0},
                                                        {0x1014, 0x402},
                                                        {0x2010, 0},
                                                        {0x2018, 0},
                                                        {0x2028, 0},
                                                        {0x203C, 0},
                                                        {0x2038, 0},
                                                        {0x100C, 0xA200},
                                                        {0x200C, 0x2A00}}) {
            expected.emplace_back(reg + base, value);
        }
    }
    expected.insert(expected.end(), {{0x2FC, 4}, {0x200, 1}, {0x2FC, 1}, {0x2FC, 4}, {0x2FC, 2}});
    EXPECT_EQ(LoggedWrites(), expected);
    EXPECT_EQ(lorvex_reset_hw(bench.Vf), LORVEX_FAIL_RESET);  // nobody has reset it since
}

TEST(VirtualFunction, TakesNoAddressFromAResetThatWentWrong) {
    struct {
        const char* what;
        DRIVER driver;
        MESSAGE answer;
        lorvex_status status;
        uint32_t filter_type;
    } const cases[] = {
        {"refused", DRIVER::REFUSES, {}, LORVEX_SUCCESS, LORVEX_MODEL_FILTER_TYPE},
        {"another answer", DRIVER::ACCEPTS, {0xA000'0001, 1, 1, 1}, LORVEX_FAIL_ADDRESS, 0},
        {"no answer", DRIVER::ONLY_ACKNOWLEDGES, {}, LORVEX_FAIL_MAILBOX, 0},
        {"no driver", DRIVER::ABSENT, {}, LORVEX_FAIL_MAILBOX, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        VF_BENCH bench;
        LorvexModelSetPortDriver(bench.Device, c.driver);
        LorvexModelSetNextAnswer(bench.Device, c.answer);
        EXPECT_EQ(lorvex_reset_hw(bench.Vf), c.status);
        EXPECT_EQ(Bytes(bench.Vf->mac.perm_addr), BYTES(6));
        EXPECT_EQ(bench.Vf->mac.mta_hash_mode, c.filter_type);
    }
}

TEST(VirtualFunction, SendsItsRequestsAndTellsEachRefusal) {
    struct {
        std::function<lorvex_status(lorvex_hw*)> request;
        MESSAGE message;
        lorvex_status refused;
    } const cases[] = {
        {[](lorvex_hw* hw) { return lorvex_set_rar(hw, 7, kAddress, 1, 1); },
         {2, 0x3322'1102, 0x5544},
         LORVEX_FAIL_MAILBOX},
        {[](lorvex_hw* hw) { return lorvex_set_vfta(hw, 100, 1, true, true); },
         {0x1'0004, 100},
         lorvex_status{0x4000'0000}},
        {[](lorvex_hw* hw) { return lorvex_set_vfta(hw, 100, 1, false, true); },
         {4, 100},
         lorvex_status{0x4000'0000}},
        {[](lorvex_hw* hw) { return lorvex_set_max_frame_vf(hw, 9000); },
         {5, 9000},
         LORVEX_FAIL_MAILBOX},
        {[](lorvex_hw* hw) { return hw->mac.ops.set_uc_addr(hw, 0x123, kAddress); },
         {0x123'0006, 0x3322'1102, 0x5544},
         lorvex_status{-34}},
        {[](lorvex_hw* hw) { return hw->mac.ops.set_uc_addr(hw, 0, nullptr); },
         {6, 0, 0},
         lorvex_status{-34}},
        {[](lorvex_hw* hw) { return lorvex_negotiate_api_version_vf(hw, 3); },
         {8, 3, 0},
         LORVEX_FAIL_ARGUMENT},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.message[0]);
        VF_BENCH bench;
        bench.Start();
        std::copy_n(kAddress, 6, bench.Vf->mac.addr);
        LorvexModelSetPortDriver(bench.Device, DRIVER::ONLY_ACKNOWLEDGES);
        EXPECT_EQ(c.request(bench.Vf), LORVEX_FAIL_MAILBOX);
        LorvexModelSetPortDriver(bench.Device, DRIVER::REFUSES);
        EXPECT_EQ(c.request(bench.Vf), c.refused);
        EXPECT_EQ(Bytes(bench.Vf->mac.addr),
                  c.message[0] == 2 ? kPermanentAddress : Bytes(kAddress));
        EXPECT_EQ(bench.Vf->mbx_api_version, 0u);
        LorvexModelSetPortDriver(bench.Device, DRIVER::ACCEPTS);
        EXPECT_EQ(c.request(bench.Vf), LORVEX_SUCCESS);
        EXPECT_EQ(bench.Vf->mbx_api_version, c.message[0] == 8 ? 3u : 0u);
        MESSAGE message = LorvexModelTakeMessages(bench.Device).back();
        message.resize(c.message.size());
        EXPECT_EQ(message, c.message);
    }

    VF_BENCH bench;
    bench.Start();
    LorvexModelSetNextAnswer(bench.Device, {0x1'0004, 100});  // neither granted nor refused
    EXPECT_NE(lorvex_set_vfta(bench.Vf, 100, 1, true, true), LORVEX_SUCCESS);
}

TEST(VirtualFunction, SendsTheHashesOfThirtyMulticastAddressesAtMost) {
    VF_BENCH bench;
    bench.Start();
    bench.Vf->mac.mta_hash_mode = 0;  // the last byte above the high half of the one before
    BYTES list(45 * 6);
    for (uint8_t i = 0; i < 45; ++i) list[6 * i + 5] = i + 1;
    const auto next = [](lorvex_hw*, const uint8_t** cursor, uint32_t*) {
        return (*cursor += 6) - 6;
    };
    for (const uint32_t count : {45, 3, 0})
        EXPECT_EQ(lorvex_update_mc_addr_list(bench.Vf, list.data(), count, next, true),
                  LORVEX_SUCCESS);
    const std::vector<MESSAGE> messages = LorvexModelTakeMessages(bench.Device);
    ASSERT_EQ(messages.size(), 3u);
    EXPECT_EQ(messages[0][0], 30u << 16 | 3);
    EXPECT_EQ(messages[0][15], 0x01E0'01D0u);
    EXPECT_EQ(messages[1],
              (MESSAGE{0x3'0003, 0x0020'0010, 0x0030, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}));
    EXPECT_EQ(messages[2][0], 3u);
}

TEST(VirtualFunction, HasALinkOnceItsPortHasOneAndIsReady) {
    struct {
        const char* what;
        bool started;
        uint32_t megabits;
        uint32_t last_message;
        lorvex_status status;
        uint32_t speed;
        bool up;
    } const cases[] = {
        {"10 Gb/s", true, 10'000, 0x2000'0000, LORVEX_SUCCESS, 0x80, true},
        {"1 Gb/s", true, 1'000, 0x6000'0000, LORVEX_SUCCESS, 0x20, true},
        {"not ready yet", true, 100, 0x8000'0001, LORVEX_SUCCESS, 0x8, false},
        {"not ready, and it refuses", true, 100, 0x4000'0001, lorvex_status{-1}, 0x8, false},
        {"before the reset", false, 100, 0x2000'0000, lorvex_status{-1}, 0x8, false},
        {"no link", true, 0, 0x2000'0000, LORVEX_SUCCESS, 7, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        VF_BENCH bench;
        if (c.started) bench.Start();
        ASSERT_EQ(VekWriteMacRegister32(bench.Vf->adapter, 0x0, 1u << 26), VEK_SUCCESS);
        MachineDelay(1000);
        LorvexModelSetLink(bench.Device, c.megabits);
        ModelSetRegister(bench.Device, 0x13000 + 64 * kNumber, c.last_message);
        uint32_t speed = 7;
        bool up = !c.up;
        EXPECT_EQ(lorvex_check_link(bench.Vf, &speed, &up, true), c.status);
        EXPECT_EQ(speed, c.speed);
        EXPECT_EQ(up, c.up);

        LorvexModelSetLink(bench.Device, 0);  // it does not look again
        EXPECT_EQ(lorvex_check_link(bench.Vf, &speed, &up, false), LORVEX_SUCCESS);
        EXPECT_EQ(up, c.up);
    }
}

TEST(VirtualFunction, OfAV129ReadsTheLinkForHalfAMillisecond) {
    for (const char* vf : {"0x10ED", "0x1515"}) {
        VF_BENCH bench("0x10FB", vf);
        uint32_t speed = 0;
        bool up = false;
        const uint64_t start = MachineTime();
        EXPECT_EQ(lorvex_check_link(bench.Vf, &speed, &up, false), LORVEX_SUCCESS);
        EXPECT_EQ((MachineTime() - start) / 100,
                  bench.Vf->mac.type == lorvex_mac_V129_vf ? 5u : 0u);
    }
}

TEST(VirtualFunction, FindsItsRegistersInThePortsSpace) {
    struct {
        uint32_t reg;
        uint32_t vf;
        uint32_t in_port;
    } const cases[] = {
        {0x0000, 20, 0x0350}, {0x0008, 20, 0x0008}, {0x0010, 20, 0x42A4}, {0x0100, 1, 0x0B04},
        {0x0110, 1, 0x0F04},  {0x0114, 1, 0x4D04},  {0x0140, 1, 0x4E04},  {0x0200, 2, 0x13080},
        {0x023C, 2, 0x130BC}, {0x0240, 2, 0x0240},  {0x0202, 2, 0x0202},  {0x02FC, 2, 0x4C08},
        {0x0300, 2, 0xEA08},  {0x101C, 2, 0x109C},  {0x1024, 2, 0xD0A0},  {0x1034, 2, 0xD09C},
        {0x105C, 2, 0x105C},  {0x2024, 2, 0x8414},  {0x1010, 20, 0xD410}, {0x10E8, 15, 0x1FE8},
        {0x1000, 16, 0xD000}, {0x1100, 1, 0x1100},  {0x20FC, 20, 0x74FC}, {0x2014, 1, 0x2014},
        {0x3000, 1, 0x3000},
    };
    for (const auto& c : cases)
        EXPECT_EQ(lorvex_get_pf_reg_offset_vf(c.reg, c.vf), c.in_port) << std::hex << c.reg;
}

}  // namespace
