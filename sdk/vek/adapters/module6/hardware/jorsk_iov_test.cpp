/*
 * Runs a physical function and one of its virtual functions against a modelled device, and checks
 * both ends: the registers that the first writes and what the second makes of them. The pool tests
 * call the operations directly and look at queues, moderators, rates and resets. The message tests
 * send requests through the mailbox, let pair.Exchange carry them over, and compare what reaches
 * the switch manager. The function under test has index 1 unless a test changes it, so that it has
 * a neighbour below. ManagerGot empties its list, so each comparison covers what came since the
 * last one.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <set>

#include "module6/hardware/jorsk_pair_fixture.h"
#include "module6/hardware/jorsk_stats.h"

namespace {

constexpr uint8_t kAddress[6] = {0x02, 0x11, 0x22, 0x33, 0x44, 0x55};
constexpr uint8_t kGroup[6] = {0x01, 0x00, 0x5E, 0x00, 0x00, 0x07};

// The top half of a header word holds the length in bytes from bit 20 up, so 0x0081 announces 8
// bytes. The low half of the last word is the glort, 0x7000 + 5.
const WORDS kPortUp = {0x0081'0200, 0x0040'000C, 0x0001'7005};
const WORDS kPortDown = {0x0081'0201, 0x0040'000C, 0x0001'7005};
WORDS XcastMode(uint32_t mode) { return {0x0081'0001, 0x0040'0002, mode << 16 | 0x7005}; }

using MESSAGES = std::vector<WORDS>;

// ---- Resources

TEST(JorskPools, AVirtualFunctionFindsItsQueuesAddressAndVlan) {
    // All columns describe function 1; `stride` is the number of map entries for each function.
    // The third case has few functions but many pools, so it combines 4 queues with 256 entries.
    struct {
        uint16_t vfs, pools;
        uint32_t queues, first_queue, stride, moderators;
    } const cases[] = {
        {8, 8, 16, 144, 256, 32},
        {9, 9, 8, 192, 32, 32},
        {2, 17, 4, 252, 256, 16},
        {64, 64, 2, 130, 32, 8},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.pools);
        JORSK_PAIR pair(c.vfs, c.pools, "generation=1");
        // The last real queue sits at entry queues - 1, and the last entry of the share repeats
        // the first queue.
        EXPECT_EQ(pair.Register(0x2800 + c.stride + c.queues - 1), c.first_queue + c.queues - 1);
        EXPECT_EQ(pair.Register(0x3000 + 2 * c.stride - 1), c.first_queue);
        // The owner word is 0x104 for function 1, 0x100 for function 0 and 0xFC for the physical
        // function. Queue 128 goes to function 0 only when the pools fill all 128 queues, as 8 *
        // 16 and 64 * 2 do.
        EXPECT_EQ(pair.Register(0x4006 + 64 * c.first_queue), 0x104u);
        EXPECT_EQ(pair.Register(0x4006 + 64 * 128), c.vfs * c.queues < 128 ? 0xFCu : 0x100u);
        // Register 0 of the links names the last function's first moderator, and the first one of
        // function 1 leads to 256, past the unused ones of function 0.
        EXPECT_EQ(pair.Register(0x12800), 256 + (c.vfs - 1) * c.moderators);
        EXPECT_EQ(pair.Register(0x12800 + 2 * (256 + c.moderators)), 256u);
        // The chain also covers moderators that no function has.
        EXPECT_EQ(pair.Register(0x12800 + 2 * 767), 766u);
        // No address is planted yet, so there is none to read.
        EXPECT_EQ(jorsk_call_read_mac_addr(pair.Vf), JORSK_FAIL_MAC_ADDRESS);

        std::memcpy(pair.Info.address, kAddress, 6);
        pair.Info.software_vlan = 7;
        pair.Info.pf_vlan = 0xABC;
        ASSERT_EQ(pair.Pf->iov.ops.assign_vf_default_mac_vlan(pair.Pf, &pair.Info), JORSK_SUCCESS);
        // Bytes 3 to 5 stand in the low word, shifted up by 8; bytes 0 to 2 stand in the high word
        // under 0xFF.
        EXPECT_EQ(pair.Register(0x8000 + 64 * c.first_queue), 0x3344'5500u);
        EXPECT_EQ(pair.Register(0x8001 + 64 * c.first_queue), 0xFF02'1122u);
        // The last queue gets the VLAN too, though the address goes to the first alone. The flag
        // for an imposed VLAN does not show in this word.
        EXPECT_EQ(pair.Register(0x8007 + 64 * (c.first_queue + c.queues - 1)), 0x0ABC'0441u);

        // init_hw counts the queues through the repeating map, and no mailbox is connected at this
        // point.
        ASSERT_EQ(jorsk_call_init_hw(pair.Vf), JORSK_SUCCESS);
        ASSERT_EQ(jorsk_call_read_mac_addr(pair.Vf), JORSK_SUCCESS);
        EXPECT_EQ(pair.Vf->mac.queue_count, c.queues);
        EXPECT_EQ(pair.Vf->mac.default_vlan, 0xABC);
        EXPECT_EQ(pair.Vf->mac.timer_scale, 2);
        EXPECT_EQ(std::memcmp(pair.Vf->mac.address, kAddress, 6), 0);

        const uint32_t last = 64 * (c.first_queue + c.queues - 1);
        // The function's own reset writes the address and the timer scale back, as far as its last
        // queue.
        ASSERT_EQ(jorsk_call_reset_hw(pair.Vf), JORSK_SUCCESS);
        EXPECT_EQ(pair.Register(0x4000 + last), 0x3344'5500u);
        EXPECT_EQ(pair.Register(0x8002 + last), 2u << 9);
        EXPECT_EQ(pair.Register(0x18846), 2u);

        jorsk_queue_stats stats[16] = {};
        // The first reading sets the base and the second adds 8 - 5 = 3. Both functions read the
        // same counter, each with its own base.
        for (const uint32_t packets : {5, 8}) {
            pair.SetRegister(0x8009 + last, packets);
            ASSERT_EQ(pair.Pf->iov.ops.update_vf_stats(pair.Pf, stats, 1), JORSK_SUCCESS);
            ASSERT_EQ(VekGetAdapterStatisticsEx(pair.Vf->adapter, 1, 1), VEK_SUCCESS);
        }
        EXPECT_EQ(stats[c.queues - 1].tx_packets.count, 3u);
        EXPECT_EQ(JorskOf(pair.Vf->adapter)->Statistics.queues[c.queues - 1].tx_packets.count, 3u);
    }
}

TEST(JorskPools, RefusalsWriteNothing) {
    JORSK_PAIR pair;
    const jorsk_iov_ops& ops = pair.Pf->iov.ops;
    // Makes 8 functions one too many, so the last pair below fails on this limit alone.
    pair.Pf->iov.total_vfs = 7;
    pair.Info.index = 2;
    MachineClearLog();
    // In turn: no functions, no functions with valid pools, fewer pools than functions, more pools
    // than 64, and more functions than the device has.
    for (const auto& [vfs, pools] : REGISTER_WRITES{{0, 0}, {0, 4}, {3, 2}, {2, 65}, {8, 8}}) {
        EXPECT_EQ(ops.assign_vf_resources(pair.Pf, vfs, pools), JORSK_FAIL_PARAMETER);
    }
    EXPECT_EQ(ops.configure_vf_rate(pair.Pf, 2, 0), JORSK_FAIL_PARAMETER);
    EXPECT_EQ(ops.configure_vf_rate(pair.Pf, 1, 100'001), JORSK_FAIL_PARAMETER);
    EXPECT_EQ(ops.assign_vf_interrupt_moderator(pair.Pf, 2), JORSK_FAIL_PARAMETER);
    EXPECT_EQ(ops.assign_vf_default_mac_vlan(pair.Pf, &pair.Info), JORSK_FAIL_PARAMETER);
    EXPECT_EQ(ops.reset_vf_resources(pair.Pf, &pair.Info), JORSK_FAIL_PARAMETER);
    EXPECT_EQ(ops.set_vf_lport(pair.Pf, &pair.Info, 0, 0), JORSK_FAIL_PARAMETER);  // no map yet
    EXPECT_EQ(jorsk_call_get_fault(pair.Vf, 8, nullptr), JORSK_NOT_SUPPORTED);
    EXPECT_TRUE(pair.Writes().empty());
}

TEST(JorskPools, QueuesThatRunOnOrAreGoneAreReported) {
    JORSK_PAIR pair;
    std::memcpy(pair.Info.address, kAddress, 6);
    pair.Info.software_vlan = 7;
    // Holds the enable bit of queue 240, the first of function 1, so the wait for it to stop runs
    // out.
    pair.ForceBits(0x8006 + 64 * 240, 0x4000, 0x4000);
    EXPECT_EQ(pair.Pf->iov.ops.assign_vf_default_mac_vlan(pair.Pf, &pair.Info),
              JORSK_FAIL_DMA_BUSY);
    // The address is missing, but the VLAN and the map entry are in place.
    EXPECT_EQ(pair.Register(0x8001 + 64 * 240), 0u);
    EXPECT_EQ(pair.Register(0x8007 + 64 * 240), 0x0007'0441u);
    EXPECT_EQ(pair.Register(0x2800 + 256), 240u);

    EXPECT_EQ(jorsk_call_init_hw(pair.Vf), JORSK_FAIL_QUEUES_RUNNING);
    EXPECT_EQ(pair.Vf->mac.queue_count, 0);
    // init_hw left the count at 0; with one queue to stop, the reset meets the running one, goes
    // through all the same and is counted as forced.
    pair.Vf->mac.queue_count = 1;
    EXPECT_EQ(jorsk_call_reset_hw(pair.Vf), JORSK_SUCCESS);
    EXPECT_EQ(pair.Vf->mac.forced_resets, 1u);
    ModelForceBits(RequireDevice("0:3:0.2"), 0, 8, 8);
    EXPECT_EQ(jorsk_call_reset_hw(pair.Vf), JORSK_FAIL_RESET);

    // After the physical function's reset the map no longer gives the virtual one any queues.
    ASSERT_EQ(jorsk_call_reset_hw(pair.Pf), JORSK_SUCCESS);
    EXPECT_EQ(jorsk_call_init_hw(pair.Vf), JORSK_FAIL_NO_QUEUES);
}

TEST(JorskPools, TheRateBecomesIntervalAndCredit) {
    // At 1000 the refill is 1000 * 128 / 125 = 1024 and the interval doubles from 0x8'0000 to
    // 0x10'0000. On the test platform the refill is five times that, 5120, with 0x4'0000 doubled
    // to 0x8'0000.
    struct {
        const char* settings;
        uint32_t rate, word;
    } const cases[] = {
        {"", 0, 0x8'FFFF},
        {"", 4000, 0x8'0000 | 2048},
        {"", 1000, 0x10'0000 | 1024},
        {"generation=1", 100'000, 0x2'0000 | 51'200},
        {"generation=2 platform=1", 1000, 0x8'0000 | 5120},
    };
    for (const auto& c : cases) {
        JORSK_PAIR pair(2, 2, c.settings);
        MachineClearLog();
        EXPECT_EQ(pair.Pf->iov.ops.configure_vf_rate(pair.Pf, 1, c.rate), JORSK_SUCCESS);
        // The order counts as well: refill, most credit, credit.
        EXPECT_EQ(pair.Writes(),
                  (REGISTER_WRITES{{0x2081, c.word}, {0x2041, 0x1'0000}, {0x2001, 0x1'0000}}));
    }
}

// Function 1 of three has queues 224 to 239 and moderators 288 to 319.
TEST(JorskPools, AResetClearsTheFunctionsTablesAndNoOthers) {
    JORSK_PAIR pair(3, 3);
    pair.BringUp(0);
    std::memcpy(pair.Info.address, kAddress, 6);
    const REGISTER_WRITES tables = {
        {0x14100, 128}, {0x1040, 32}, {0x820, 10}, {0x2102, 1}, {0x18010, 16}};
    for (const auto& [first, count] : tables) {
        // Fills one word before and one behind each table as well, to catch a clear that begins
        // too early or runs too far.
        for (uint32_t reg = first - 1; reg <= first + count; ++reg) pair.SetRegister(reg, 9);
    }
    pair.SetRegister(0x11003 + 4 * 260, 0);  // in use by the function before it
    pair.SetRegister(0x11003 + 4 * 300, 0);
    // As if the function had used its moderators up to 300.
    pair.SetRegister(0x12800 + 2 * 320, 300);

    ASSERT_EQ(pair.Pf->iov.ops.reset_vf_resources(pair.Pf, &pair.Info), JORSK_SUCCESS);
    for (const auto& [first, count] : tables) {
        for (uint32_t reg = first - 1; reg <= first + count; ++reg) {
            // For the word before the table the unsigned difference wraps to a huge number, so it
            // counts as outside and must still be 9.
            ASSERT_EQ(pair.Register(reg), reg - first < count ? 0u : 9u) << std::hex << reg;
        }
    }
    EXPECT_EQ(pair.Info.mailbox.state, jorsk_mbx_state::CLOSED);
    EXPECT_EQ(pair.Register(0x2001), 0x1F'FFFFu);
    // The function's first moderator again names the last one in use below it, and the next
    // function's first goes back from 300 to 288, even though 300 is still marked as in use.
    EXPECT_EQ(pair.Register(0x12800 + 2 * 288), 260u);
    EXPECT_EQ(pair.Register(0x12800 + 2 * 320), 288u);
    EXPECT_EQ(pair.Register(0x8001 + 64 * 239), 0xFF02'1122u);
    EXPECT_EQ(jorsk_call_init_hw(pair.Vf), JORSK_SUCCESS);
    EXPECT_EQ(pair.Vf->mac.queue_count, 16);

    // Function 0 has no function below it, so its first moderator, 256, must link to the physical
    // function's last one in use, 17. Register 0 still names the first moderator of the last
    // function.
    pair.Info.index = 0;
    pair.SetRegister(0x11003 + 4 * 17, 0);
    ASSERT_EQ(pair.Pf->iov.ops.reset_vf_resources(pair.Pf, &pair.Info), JORSK_SUCCESS);
    EXPECT_EQ(pair.Register(0x12A00), 17u);
    EXPECT_EQ(pair.Register(0x12800), 320u);
}

// ---- Messages

TEST(JorskVfMessages, ALogicalPortComesUpIsUsedAndGoesDown) {
    JORSK_PAIR pair;
    jorsk_hw* vf = pair.Vf;
    pair.Info.rate = 4000;
    pair.BringUp(0x2);
    EXPECT_EQ(pair.ManagerGot(), MESSAGES{kPortUp});
    // The upper 8 is bit 3 of the current modes, so the port is up in mode 3. The lower 0xA allows
    // modes 1 and 3.
    EXPECT_EQ(pair.Info.flags, 0x8A);
    EXPECT_EQ(vf->mac.dglort_map, 0xFFFF'0000u);
    // The rate from the record takes effect when the port comes up: 4000 gives 0x8'0000 with a
    // refill of 2048.
    EXPECT_EQ(pair.Register(0x2081), 0x8'0800u);

    std::memcpy(pair.Info.address, kAddress, 6);
    pair.Info.pf_vlan = 100;
    // The mailbox is connected now, so the function learns address and VLAN from the message,
    // without init_hw.
    ASSERT_EQ(pair.Pf->iov.ops.assign_vf_default_mac_vlan(pair.Pf, &pair.Info), JORSK_SUCCESS);
    pair.Exchange();
    EXPECT_EQ(std::memcmp(vf->mac.address, kAddress, 6), 0);
    EXPECT_EQ(vf->mac.default_vlan, 100);
    EXPECT_TRUE(vf->mac.vlan_override);

    // Marks the fourth moderator of function 1 as in use, 288 + 3. It is the last function, so
    // link register 0 has to name 291.
    pair.SetRegister(0x11003 + 4 * 291, 0);
    EXPECT_EQ(vf->mac.ops.update_interrupt_moderator(vf), JORSK_SUCCESS);
    EXPECT_EQ(jorsk_call_update_vlan_table(vf, 0, 0, true), JORSK_SUCCESS);
    EXPECT_EQ(jorsk_call_update_uc_addr(vf, 0x7000, kAddress, 0, true, 9), JORSK_SUCCESS);
    // Mode 2 is not among the allowed ones and ends as mode 1. The next request then changes
    // nothing, so the manager gets one message for both.
    EXPECT_EQ(vf->mac.ops.update_xcast_mode(vf, 0, 2), JORSK_SUCCESS);
    EXPECT_EQ(vf->mac.ops.update_xcast_mode(vf, 0, 1), JORSK_SUCCESS);
    EXPECT_EQ(jorsk_call_update_mc_addr(vf, 0, kGroup, 100, false), JORSK_SUCCESS);
    // One exchange for each of the six requests above.
    pair.Exchange(6);
    EXPECT_EQ(pair.Register(0x12800), 291u);
    // VLAN 0 stands for the imposed one here: 100 is bit 4 of word 3, as 3 * 32 + 4.
    EXPECT_EQ(pair.Register(0x14100 + 3), 1u << 4);
    // The glort is the sender's own 0x7005, not the 0x7000 that was passed in, and 0x0100 in the
    // last word marks a removal.
    EXPECT_EQ(pair.ManagerGot(),
              (MESSAGES{{0x0101'0002, 0x00C0'0003, 0x2233'4455, 0x0064'0211, 0x0000'7005},
                        XcastMode(1),
                        {0x0101'0002, 0x00C0'0003, 0x5E00'0007, 0x0064'0100, 0x0100'7005}}));

    // Bringing up a port that is already up takes it down first.
    EXPECT_EQ(vf->mac.ops.update_lport_state(vf, 0, 1, true), JORSK_SUCCESS);
    pair.Exchange();
    EXPECT_EQ(pair.ManagerGot(), (MESSAGES{XcastMode(3), kPortDown, kPortUp}));
    EXPECT_EQ(vf->mac.ops.update_lport_state(vf, 0, 1, false), JORSK_SUCCESS);
    pair.Exchange();
    EXPECT_EQ(pair.ManagerGot(), (MESSAGES{XcastMode(3), kPortDown}));
    // Only the current mode is gone; the allowed ones stay, so the function can ask again.
    EXPECT_EQ(pair.Info.flags, 0x0A);
    EXPECT_EQ(vf->mac.dglort_map, 0xFFFFu);

    EXPECT_EQ(vf->mac.ops.update_lport_state(vf, 0, 1, true), JORSK_SUCCESS);
    pair.Exchange();
    // Here the physical function takes the port back. The other side hears of it, and the grant
    // itself is gone: flags are 0, not 0x0A.
    pair.Pf->iov.ops.reset_vf_lport(pair.Pf, &pair.Info);
    pair.Exchange();
    EXPECT_EQ(pair.ManagerGot(), (MESSAGES{kPortUp, XcastMode(3), kPortDown}));
    EXPECT_EQ(pair.Info.flags, 0);
    EXPECT_EQ(vf->mac.dglort_map, 0xFFFFu);
    EXPECT_EQ(pair.Info.mailbox.counters.rx_parse_errors, 0u);
}

TEST(JorskVfMessages, AVirtualFunctionSendsNothingThatCannotBeGranted) {
    JORSK_PAIR pair;
    pair.Connect();
    jorsk_hw* vf = pair.Vf;
    // With an address of its own, the function refuses to ask for another one.
    std::memcpy(vf->mac.address, kAddress, 6);
    const uint8_t other[6] = {2, 0, 0, 0, 0, 1};
    for (const jorsk_status status : {
             jorsk_call_update_vlan_table(vf, 5, 1, true),
             jorsk_call_update_vlan_table(vf, 0x8005, 0, true),
             jorsk_call_update_vlan_table(vf, 0x1000'0005, 0, true),
             jorsk_call_update_uc_addr(vf, 0, kAddress, 4096, true, 0),
             jorsk_call_update_uc_addr(vf, 0, other, 0, true, 0),
             jorsk_call_update_mc_addr(vf, 0, kAddress, 0, true),
             jorsk_call_update_mc_addr(vf, 0, kGroup, 4096, true),
             vf->mac.ops.update_xcast_mode(vf, 0, 4),
         }) {
        EXPECT_EQ(status, JORSK_FAIL_PARAMETER);
    }
    // The refusals came before anything was queued, not from the physical function.
    EXPECT_TRUE(vf->mailbox.ops.tx_is_empty(&vf->mailbox));
}

TEST(JorskVfMessages, ThePhysicalFunctionRefusesWhatIsNotTheSenders) {
    const auto vlans = [](uint32_t word) { return WORDS{0x0081'0002, 0x0040'0000, word}; };
    // The first four address bytes go in with the lowest first, so 0x3322'1102 is 02:11:22:33. A
    // last digit of 6 makes it somebody else's address, and 1 makes it a group address.
    const auto address = [](uint32_t id, uint32_t first_bytes, uint32_t vlan) {
        return WORDS{0x00C1'0002, 0x0060'0000 | id, first_bytes, vlan << 16 | 0x5544};
    };
    struct {
        const char* what;
        uint8_t flags;
        uint16_t pf_vlan;
        WORDS message;
    } const cases[] = {
        {"port not up", 0x0F, 0, vlans(5)},
        {"range into the next table", 0x88, 0, vlans(0x0FFF'0001)},
        {"VLAN above 4095", 0x88, 0, vlans(0x1000)},
        {"range beside an imposed VLAN", 0x88, 9, vlans(0x1'0009)},
        {"other than the imposed VLAN", 0x88, 9, vlans(0x8008)},
        {"somebody else's address", 0x88, 0, address(2, 0x3322'1106, 0)},
        {"own address in another VLAN", 0x88, 9, address(2, 0x3322'1102, 8)},
        {"own address in VLAN 4096", 0x88, 0, address(2, 0x3322'1102, 4096)},
        {"multicast in mode 3", 0x8F, 0, address(4, 0x3322'1101, 0)},
        {"unicast as multicast", 0x1F, 0, address(4, 0x3322'1106, 0)},
        {"flag with data", 0x88, 0, {0x0081'0003, 0x0040'0000, 0}},
        {"no logical port given", 0x07, 0, {0x0001'0003}},
    };
    JORSK_PAIR pair;
    pair.BringUp(0);
    pair.ManagerGot();
    std::memcpy(pair.Info.address, kAddress, 6);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // Flags, VLAN and counters are set anew for each case, so none depends on the one before.
        pair.Info.flags = c.flags;
        pair.Info.pf_vlan = c.pf_vlan;
        pair.Info.mailbox.counters = {};
        MachineClearLog();
        ASSERT_EQ(jorsk_send(pair.Vf, c.message.data()), JORSK_SUCCESS);
        pair.Exchange();
        EXPECT_EQ(pair.Info.mailbox.counters.rx_parse_errors, 1u);
        EXPECT_EQ(pair.Info.flags, c.flags);
        EXPECT_EQ(pair.ManagerGot(), MESSAGES());
        // Registers from 0x18000 up include the mailboxes, which have to be written to carry the
        // message. A write below that would mean that a refused request took effect.
        for (const auto& write : pair.Writes()) ASSERT_GE(write.first, 0x18000u);
    }
}

TEST(JorskVfMessages, APortIsNotUpUnlessTheSwitchManagerWasTold) {
    JORSK_PAIR pair;
    ConnectManager(pair);
    pair.Connect();
    ASSERT_EQ(pair.Pf->iov.ops.set_vf_lport(pair.Pf, &pair.Info, 5, 0), JORSK_SUCCESS);
    JorskModelManager(pair.Device).Listens = false;
    // Fills the queue to the silent manager until a request is refused, so the port message that
    // follows finds no room.
    while (jorsk_request_lport_map_pf(pair.Pf) == JORSK_SUCCESS) {
    }
    ASSERT_EQ(pair.Vf->mac.ops.update_lport_state(pair.Vf, 0, 1, true), JORSK_SUCCESS);
    pair.Exchange();
    // The grant stays, but the current mode is still 0, and the request counts as an error.
    EXPECT_EQ(pair.Info.flags, 0x08);
    EXPECT_EQ(pair.Info.mailbox.counters.rx_parse_errors, 1u);
}

// Well-formed enough to reach the handlers, with any content.
WORDS RandomRequest(std::mt19937& random) {
    const auto pick = [&](uint32_t count) { return static_cast<uint32_t>(random() % count); };
    WORDS words = {0x1'0000 | pick(5)};
    for (uint32_t attributes = pick(3); attributes > 0; --attributes) {
        constexpr uint32_t kHeaders[] = {0x40'0000, 0x0, 0x10'0001, 0x60'0002, 0x60'0004};
        // Seven times in eight the header is one of the listed ones; otherwise length and
        // identifier are arbitrary, up to 19 bytes and identifier 39.
        const uint32_t header = pick(8) != 0 ? kHeaders[pick(5)] : pick(20) << 20 | pick(40);
        words.push_back(header);
        for (uint32_t n = 1; n < jorsk_tlv_words(header); ++n) {
            // The narrower masks make small numbers, VLANs and ranges likely, so that part of the
            // requests passes the checks.
            constexpr uint32_t kMasks[] = {0x3, 0x8FFF, 0x0FFF'8FFF, 0x8FFF'FFFF, 0xFFFF'FFFF};
            words.push_back(random() & kMasks[pick(5)]);
        }
    }
    // Words become bytes at bit 20, hence the shift by 22: three words behind the header give
    // 0x00C0'0000.
    words[0] |= static_cast<uint32_t>(words.size() - 1) << 22;
    return words;
}

TEST(JorskVfMessages, RandomRequestsReachOnlyTheSendersOwnEntries) {
    JORSK_PAIR pair(3, 3);
    pair.BringUp(0x7);
    // A fixed seed sends the same requests in each run.
    std::mt19937 random(2);
    std::set<uint32_t> written;
    uint32_t forwarded = 0;
    pair.Info.mailbox.counters = {};
    constexpr uint32_t kRequests = 3000;
    for (uint32_t n = 0; n < kRequests; ++n) {
        MachineClearLog();
        ASSERT_EQ(jorsk_send(pair.Vf, RandomRequest(random).data()), JORSK_SUCCESS);
        pair.Exchange(3);
        for (const auto& write : pair.Writes()) written.insert(write.first);
        for (const WORDS& message : pair.ManagerGot()) {
            // Whatever the request contained, a message to the manager must name the sender's own
            // port.
            ASSERT_EQ(message.back() & 0xFFFF, 0x7005u);
            ++forwarded;
        }
    }
    EXPECT_EQ(pair.Info.mailbox.counters.rx_messages, kRequests);
    // This and the next check prove that requests were granted, as refusing all of them would
    // satisfy the rest of the test.
    EXPECT_GT(forwarded, 300u);
    EXPECT_TRUE(written.contains(0x14160));
    // VLAN table, limiter, link to its moderators, and the two mailboxes.
    const REGISTER_WRITES own = {{0x14100, 128}, {0x2001, 1},    {0x2041, 1},
                                 {0x2081, 1},    {0x12A80, 1},   {0x18010, 8},
                                 {0x18801, 1},   {0x18600, 512}, {0x18842, 1}};
    for (const auto& [first, count] : own) {
        written.erase(written.lower_bound(first), written.lower_bound(first + count));
    }
    // What is left after the function's own ranges are removed would be a write that touched
    // someone else.
    EXPECT_EQ(written, std::set<uint32_t>());
}

}  // namespace
