/*
 * Drives the host interface through the public calls against a modelled machine and compares what
 * comes back with the registers, mappings and allocations left behind. A bench builds the device
 * from a settings string such as "generation=2 lanes=4"; JORSK_OPEN_BENCH also opens it. Many
 * cases empty the machine's log just before a call, so that the log then shows the accesses of
 * that call alone. Tables of cases either take a new bench for each row or run on one bench, where
 * a row starts from the state the last one left.
 */
#include <gtest/gtest.h>

#include <memory>

#include "machine/model.h"
#include "module6/jorsk_fixture.h"
#include "module6/jorsk_offloads.h"
#include "module6/jorsk_vpd.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/trace_fixture.h"
#include "testing/traffic_fixture.h"
#include "vek/link.h"

namespace {

using namespace std::string_literals;

// Bit 31 of a register number picks the switch's window; the bits below it count within that
// window.
constexpr uint32_t kBar4 = 0x8000'0000;

// ---- Opening and release

TEST(JorskOpening, WithoutPacketsOnlyLooks) {
    // The setting gives the endpoint number 12, which is expected back further down.
    JORSK_BENCH bench("pep=12");
    MachineClearLog();
    ASSERT_EQ(bench.Open(0x2000'0800), VEK_SUCCESS);
    // Exactly two registers of the first window are read, words 0 and 0x1886A, each number times 4
    // giving the byte offset. Together with the empty list of writes this shows that such an
    // opening changes nothing in the device.
    EXPECT_EQ(LOG_VIEW().Reads().In(0).Places(), (std::vector<uint64_t>{0, 4 * 0x1886A}));
    EXPECT_TRUE(LOG_VIEW().Writes().Rows.empty());
    // The adapter's own registers, the MSI-X table and the switch's window. A fourth would be one
    // that the opening forgot to unmap.
    EXPECT_EQ(MachineMappings(), 3u);
    EXPECT_EQ(JorskOf(bench.Handle)->TxQueueCount, 0u);
    EXPECT_EQ(bench.Handle->Eeprom.Kind, VEK_EEPROM_KIND_NONE);
    EXPECT_EQ(bench.Hw()->mac.msix_vector_count, 256);
    EXPECT_EQ(bench.Hw()->mac.bus.payload, 2u);
    EXPECT_EQ(bench.Hw()->mac.bus_capabilities.payload, 3u);
    uint8_t pep = 0;
    // Whatever its name says, this call hands back the endpoint's number; the 0 in pep is
    // overwritten with 12.
    EXPECT_EQ(VekSetSwitchPortMode(bench.Handle, &pep), VEK_SUCCESS);
    EXPECT_EQ(pep, 12);

    // Neither start nor stop may write a register here, since both skip the hardware when the
    // adapter has no packets to move.
    MachineClearLog();
    EXPECT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(VekStopAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_TRUE(bench.Writes().empty());

    // Both are refused before a private area is allocated, because registers are reached through
    // mapped memory alone.
    EXPECT_EQ(bench.Open(VEK_INIT_REGISTERS_BY_PORTS), VEK_INVALID_PARAMETER);
    EXPECT_EQ(bench.Open(VEK_INIT_REGISTERS_BY_CONFIG_SPACE), VEK_INVALID_PARAMETER);
}

TEST(JorskOpening, ForPacketsLetsTheSwitchRunOnce) {
    JORSK_BENCH bench;
    // The same device is opened twice. At first its control word is 0, which gives the writes 0
    // and 8; the second opening finds bit 3 set and must write nothing.
    for (const std::vector<uint32_t>& writes : {std::vector<uint32_t>{0, 8}, {}}) {
        MachineClearLog();
        ASSERT_EQ(bench.Open(kTrafficFlags), VEK_SUCCESS);
        EXPECT_EQ(LOG_VIEW().Writes().In(4).At({4 * 3}).Dwords(), writes);
    }
    EXPECT_EQ(VekGetAdapterCapabilities(bench.Handle), 0x0100'20DDu);
    EXPECT_EQ(bench.Handle->MaxFrameSize, 15'360u);
    EXPECT_EQ(bench.Handle->LinkSettings.ForcedSpeedDuplex, 8192u);
}

// Counts the windows that the handle still knows of, 0 to 3. A null handle has none, which happens
// if the opening failed before there was one.
uint32_t MappedWindows(VEK_ADAPTER_HANDLE handle) {
    if (handle == nullptr) return 0;
    return (handle->Registers.Address != nullptr) + (handle->Auxiliary.Address != nullptr) +
           (handle->ThirdRegion.Address != nullptr);
}

TEST(JorskOpening, SurvivesEveryRefusedAllocationAndMapping) {
    // First the allocations are refused in turn, then the requests to the system. Whichever step
    // fails, release must leave no memory behind and no window that the handle knew of.
    for (const FAILURE_PLAN& plan :
         {FAILURE_PLAN{MACHINE_ALLOCATION}, FAILURE_PLAN{.Event = MACHINE_REQUEST, .Last = 200}}) {
        // Gathered over all runs of one plan: at least one refused request must hit the switch's
        // window, and no refused allocation may.
        bool lost_switch_window = false;
        FailEachStep(plan, [&](FAILING_STEP& step) {
            JORSK_BENCH bench;
            // Failures are confined to the opening. The bench's own setup and the release below
            // run undisturbed.
            step.Arm();
            VEK_ADAPTER_HANDLE handle = nullptr;
            const VEK_DEVICE_LOCATION location = LocationOfFunction(bench.Device);
            const VEK_STATUS status =
                VekInitializeAdapter(&location, nullptr, &handle, VEK_INIT_TRANSMIT_RECEIVE);
            step.Disarm();
            // An opening may succeed without the switch's window. Writing to that window is then
            // refused with VEK_NOT_ENABLED and not sent through a null address.
            if (status == VEK_SUCCESS) {
                const bool mapped = handle->ThirdRegion.Address != nullptr;
                lost_switch_window |= !mapped;
                EXPECT_EQ(VekWriteMacRegister32(handle, kBar4 | 3, 8),
                          mapped ? VEK_SUCCESS : VEK_NOT_ENABLED);
            }
            // Has to be counted before the release, which takes these windows away.
            const uint32_t own_windows = MappedWindows(handle);
            // The request that was refused may have been one to unmap the configuration space.
            const uint32_t stray_windows = MachineMappings() - own_windows;
            (void)VekReleaseAdapter(handle);
            EXPECT_EQ(MachineMappings(), stray_windows);
            EXPECT_EQ(MachineAllocations(), 0u);
            // One leftover mapping is excused, and just when requests were being refused; any
            // other count still fails the bench.
            bench.ExpectLeftovers = stray_windows == 1 && plan.Event == MACHINE_REQUEST;
        });
        EXPECT_EQ(lost_switch_window, plan.Event == MACHINE_REQUEST);
    }
}

TEST(JorskOpening, ReleaseWithoutPrivateAreaStillUnmaps) {
    // Opened without packets, so there are no queue arrays that would be lost when the private
    // area is freed by hand.
    JORSK_OPEN_BENCH bench("", "", VEK_INIT_FLASH);
    VekFreeMemory(bench.Handle->PrivateData);
    bench.Handle->PrivateData = nullptr;
    // With this flag set, the null private area is the one thing that keeps the release away from
    // queues and hardware.
    bench.Handle->InitFlags |= VEK_INIT_TRANSMIT_RECEIVE;
    bench.Close();
    EXPECT_EQ(MachineMappings(), 0u);
}

// Checks the edges of both windows. Word 0xF'FFFF lies at 0x3F'FFFC, the last of 4 MiB, and
// 0x10'0000 is one too far; the switch's window ends in the same way at 64 MiB.
TEST(JorskRegisters, AreNumberedByWordsWithinTheirWindows) {
    struct {
        const char* settings;
        // 0x4000'0000 times 4 is 0 in 32 bits, and 0x4000'0003 gives 12, so a range check made
        // after the multiplication would let both through.
        uint32_t index;
        VEK_STATUS status;
        // Normally the number times 4. With platform=1 the switch's registers are numbered by
        // bytes: 0x443 stays 0x443, and 0x3FF'FFFD is refused because four bytes from there would
        // pass the end at 0x400'0000.
        uint64_t offset;
    } const cases[] = {
        {"", 0xF'FFFF, VEK_SUCCESS, 0x3F'FFFC},
        {"", 0x10'0000, VEK_INVALID_MAC_REGISTER, 0},
        {"", 0x4000'0000, VEK_INVALID_MAC_REGISTER, 0},
        {"", kBar4 | 0xFF'FFFF, VEK_SUCCESS, 0x3FF'FFFC},
        {"", kBar4 | 0x100'0000, VEK_INVALID_MAC_REGISTER, 0},
        {"", kBar4 | 0x4000'0003, VEK_INVALID_MAC_REGISTER, 0},
        {"bar4=0", kBar4, VEK_NOT_ENABLED, 0},
        {"device=0xA003", kBar4, VEK_NOT_ENABLED, 0},
        {"platform=1", kBar4 | 0x443, VEK_SUCCESS, 0x443},
        {"platform=1", kBar4 | 0x3FF'FFFD, VEK_INVALID_MAC_REGISTER, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.settings << " " << std::hex << c.index);
        JORSK_OPEN_BENCH bench(c.settings);
        uint32_t value = 0;
        EXPECT_EQ(VekWriteMacRegister32(bench.Handle, c.index, 5), c.status);
        EXPECT_EQ(VekReadMacRegister32(bench.Handle, c.index, &value), c.status);
        // One write and one read at the same place if the number is valid. A refused number must
        // not reach the device at all, so the list is empty.
        EXPECT_EQ(LOG_VIEW().Of(bench.Device).Places(),
                  std::vector<uint64_t>(c.status == VEK_SUCCESS ? 2 : 0, c.offset));
    }
}

TEST(JorskRegisters, AVectorSendsItsMessageUnlessMasked) {
    JORSK_OPEN_BENCH bench;
    uint32_t vectors = 0, table_offset = 0, capability = 0;
    uint64_t table = 0, physical = 0;
    uint8_t found = 0;
    ASSERT_EQ(bench.Handle->Table.GetMsixInformation(bench.Handle, &vectors, &table, &table_offset,
                                                     &capability, &found),
              VEK_SUCCESS);
    // Bit 31 of the capability's first word is the MSI-X enable bit; without it the function sends
    // no such messages.
    MachineWriteConfig(bench.Device, capability, 4, 0x8000'0000);
    auto* word = static_cast<uint32_t*>(MachineAllocateDma(4, 4, &physical));
    // Entry 9 of the MSI-X table, four words long: lower address, upper address, data and vector
    // control. The message is to write 77 into the word allocated above.
    bench.SetRegister(0x11000 + 4 * 9, static_cast<uint32_t>(physical));
    bench.SetRegister(0x11001 + 4 * 9, static_cast<uint32_t>(physical >> 32));
    bench.SetRegister(0x11002 + 4 * 9, 77);
    bench.SetRegister(0x12000, 0x400 + 9);
    // The same write is made twice. In the first round the entry is still masked and the word
    // stays 0; in the second 77 arrives.
    for (const uint32_t arrives : {0u, 77u}) {
        EXPECT_EQ(VekWriteMacRegister32(bench.Handle, 0x12400 + 9, 0x9000'0000), VEK_SUCCESS);
        EXPECT_EQ(*word, arrives);
        // Clears the vector control word and with it the mask bit, ready for the second round.
        bench.SetRegister(0x11003 + 4 * 9, 0);
    }
    MachineFreeDma(word);
}

// ---- Start, stop, reset

TEST(JorskLife, StartsOnlyWhenStoppedAndResetEndsTheLoopback) {
    JORSK_OPEN_BENCH bench("", "", kTrafficFlags);
    // Bits set beforehand show that the start adds to the register and does not overwrite it: 0x11
    // becomes 0x91, with bit 7 new.
    bench.SetRegister(0x20C7, 0x11);
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(bench.Register(0x20C7), 0x91u);
    EXPECT_TRUE(VekIsVlanEnabled(bench.Handle, 4095));
    // A second start finds Stopped clear and the transmit mode unchanged, so no register may be
    // written.
    MachineClearLog();
    EXPECT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_TRUE(bench.Writes().empty());

    EXPECT_EQ(VekSetVlanFilter(bench.Handle, 0), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekSetVlanFilter(bench.Handle, 1), VEK_SUCCESS);
    // The filter call has emptied words 1 and 127 of the table. VLANs 32 and 63 fall into word 1,
    // as 63 / 32 is 1, and 4064 is the first of word 127; their neighbours 31, 64 and 4063 stay
    // enabled.
    for (const uint32_t vlan : {5, 31, 32, 63, 64, 4063, 4064}) {
        EXPECT_EQ(VekIsVlanEnabled(bench.Handle, vlan), vlan / 32 != 1 && vlan < 4064) << vlan;
    }

    // Bit 2 is the loopback. The reset must take it away and keep the two bits below, so 7 becomes
    // 3.
    bench.SetRegister(1, 0x7);
    EXPECT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(bench.Register(1), 0x3u);
    // VLAN 40 lies in word 1, which the filter had emptied; the start within the reset fills the
    // table again.
    EXPECT_TRUE(VekIsVlanEnabled(bench.Handle, 40));
    EXPECT_TRUE(bench.Hw()->mac.transmit_ready);
}

TEST(JorskLife, ResetNamesTheStepThatFailed) {
    struct {
        // The bits under the mask read as given here whatever is written, so the hardware seems
        // stuck at this point.
        uint32_t reg, mask, bits;
        VEK_STATUS status;
        const char* trace;
        // The second row is the one that succeeds: the reset gets past the stuck queue by force
        // and counts that once.
        uint64_t forced_resets;
    } const cases[] = {
        {0x4006 + 64 * 127, 1, 1, VEK_ADAPTER_STOP_FAILED, "Failed to stop HW: -4\n", 0},
        {0x8006 + 64 * 255, 0x4000, 0x4000, VEK_SUCCESS, "VekResetAdapter completed", 1},
        {0x20C3, 0x08, 0x08, VEK_ADAPTER_RESET_FAILED, "Failed to reset HW: -6\n", 0},
        {0x20C3, 0x80, 0x80, VEK_ADAPTER_RESET_FAILED, "Failed to reset HW: -6\n", 0},
        {0x13000, 0x100, 0, VEK_ADAPTER_RESET_FAILED, "Failed to reset HW: -7\n", 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.trace);
        JORSK_OPEN_BENCH bench("", "", kTrafficFlags);
        bench.ForceBits(c.reg, c.mask, c.bits);
        // Made after the opening, so that just the reset's own messages are searched.
        const TRACE_RECORDER trace(VEK_TRACE_START);
        EXPECT_EQ(VekResetAdapter(bench.Handle), c.status);
        EXPECT_TRUE(trace.Has(c.trace));
        EXPECT_EQ(bench.Hw()->mac.forced_resets, c.forced_resets);
        // An empty mask lets go of the register, so the stop within the bench's release is not
        // held up as well.
        bench.ForceBits(c.reg, 0, 0);
    }
}

// ---- Link

TEST(JorskLink, IsAsFastAsTheBus) {
    struct {
        const char* settings;
        // The code expected for this bus, or 0 where the width or generation has none.
        uint32_t speed;
    } const cases[] = {
        {"", 8192},
        {"generation=3 lanes=1", 2048},
        {"generation=2 lanes=4", 128},
        {"generation=2 lanes=8", 4096},
        {"generation=1 lanes=1", 32},
        {"generation=1 lanes=2", 1024},
        {"lanes=16", 0},
        {"generation=4", 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        JORSK_OPEN_BENCH bench(c.settings);
        // Starts at 1, so that the 0 of a failed call must really have been written.
        uint32_t speed = 1;
        EXPECT_EQ(VekGetLinkCapabilities(bench.Handle, &speed),
                  c.speed != 0 ? VEK_SUCCESS : VEK_PCI_CAPABILITY_NOT_FOUND);
        EXPECT_EQ(speed, c.speed);
        VEK_LINK_STATE state = {};
        // A bus without a known speed is no error here: the call succeeds and reports the link as
        // down.
        EXPECT_EQ(VekGetLinkState(bench.Handle, &state), VEK_SUCCESS);
        EXPECT_EQ(state.LinkEstablished, c.speed != 0);
        EXPECT_EQ(state.LinkSpeedDuplex, c.speed);
        EXPECT_EQ(bench.Hw()->mac.ops.is_slot_appropriate(bench.Hw()), c.speed == 8192);
    }
}

TEST(JorskLink, ResetSetsTheLoopbackUnlessTheSpeedIsRefused) {
    // The rows build on each other, since all run on one bench. The loopback set in the first row
    // lasts through the refused ones until the sixth turns it off.
    struct {
        uint8_t negotiates;
        // Which speed counts depends on negotiates: the sixth row passes with 8192 advertised
        // although 32 is forced, while the fifth fails because 32 is among the advertised ones.
        uint32_t advertised, forced, loopback;
        VEK_STATUS status;
        uint32_t after;
        // A refused speed stays in the adapter's settings, so repeating the reset with them fails
        // too, as in rows four and five. After a refused loopback mode the repetition succeeds.
        VEK_STATUS stored;  // of a reset with the settings that the adapter has then
    } const steps[] = {
        {0, 0, 32, VEK_LOOPBACK_SWITCH, VEK_SUCCESS, 6, VEK_SUCCESS},
        {0, 0, 32, VEK_LINK_SETTING_UNUSED, VEK_SUCCESS, 6, VEK_SUCCESS},
        {0, 0, 32, VEK_LOOPBACK_PHY, VEK_INVALID_PARAMETER, 6, VEK_SUCCESS},
        {0, 8192, 32, VEK_LOOPBACK_NONE, VEK_INVALID_PARAMETER, 6, VEK_INVALID_PARAMETER},
        {1, 8192 | 32, 8192, VEK_LOOPBACK_NONE, VEK_INVALID_PARAMETER, 6, VEK_INVALID_PARAMETER},
        {1, 8192, 32, VEK_LOOPBACK_NONE, VEK_SUCCESS, 0, VEK_SUCCESS},
        {1, 8192, 32, VEK_LOOPBACK_PHY, VEK_INVALID_PARAMETER, 0, VEK_SUCCESS},
        {0, 0xFFFF, 0xFFFF, VEK_LOOPBACK_SWITCH, VEK_SUCCESS, 6, VEK_SUCCESS},
        {0, 0xFFFF, 0xFFFF, VEK_LOOPBACK_NONE, VEK_SUCCESS, 0, VEK_SUCCESS},
    };
    JORSK_OPEN_BENCH bench;
    for (const auto& s : steps) {
        VEK_LINK_SETTINGS settings = {32, s.negotiates, s.advertised, 0, s.forced, s.loopback, 0,
                                      {}};
        VEK_LINK_STATE state = {};
        EXPECT_EQ(VekResetLink(bench.Handle, &settings, &state), s.status);
        EXPECT_EQ(state.LoopbackMode, s.after);
        // Any loopback that is on shows as bit 2 of register 1, the same bit that a reset of the
        // adapter clears.
        EXPECT_EQ(bench.Register(1), s.after != 0 ? 4u : 0u);
        // Without settings of its own, the call falls back on those the adapter has stored.
        EXPECT_EQ(VekResetLink(bench.Handle, nullptr, &state), s.stored);
        EXPECT_EQ(state.LoopbackMode, s.after);
    }
    EXPECT_STREQ(VekGetLinkModeName(VekGetLinkMode(bench.Handle)), "Copper");
    EXPECT_EQ(VekSetLinkMode(bench.Handle, 1), VEK_INVALID_PARAMETER);
}

// ---- Offloads

TEST(JorskOffloads, OnlyScalingTouchesRegisters) {
    JORSK_OPEN_BENCH bench("", "", kTrafficFlags);
    EXPECT_EQ(VekSetChecksumOffload(bench.Handle, 0x11), VEK_SUCCESS);
    EXPECT_EQ(VekSetChecksumOffload(bench.Handle, 0x01), VEK_SUCCESS);
    // 0x20 is not among the adapter's capabilities, 0x0100'20DD, and this one bit is enough to
    // refuse the whole request, although 0x01 is supported.
    EXPECT_EQ(_VekJorskSetChecksumOffload(bench.Handle, 0x21), VEK_FEATURE_NOT_SUPPORTED);
    EXPECT_TRUE(bench.Writes().empty());

    EXPECT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_RSS), VEK_SUCCESS);
    std::vector<uint8_t> key;
    // Ten registers hold four bytes each, the lowest first: byte 5 comes from register 0x801,
    // shifted down by 8, and the conversion to uint8_t drops the rest.
    for (uint32_t n = 0; n < 40; ++n) key.push_back(bench.Register(0x800 + n / 4) >> n % 4 * 8);
    EXPECT_EQ(key,
              (std::vector<uint8_t>{0x6D, 0x5A, 0x56, 0xDA, 0x25, 0x5B, 0x0E, 0xC2, 0x41, 0x67,
                                    0x25, 0x3D, 0x43, 0xA3, 0x8F, 0xB0, 0xD0, 0xCA, 0x2B, 0xCB,
                                    0xAE, 0x7B, 0x30, 0xB4, 0x77, 0xCB, 0x2D, 0xA3, 0x80, 0x30,
                                    0xF2, 0x0C, 0x6A, 0x42, 0xB7, 0x3B, 0xBE, 0xAC, 0x01, 0xFA}));
    EXPECT_EQ(bench.Register(0x3F), 0x0700'0000u);
    EXPECT_EQ(bench.Register(0x2100), 0x33u);
    // The table has 128 entries, so the upper half of the hashes repeats the lower: 128 leads to
    // queue 0 again.
    for (uint32_t hash = 0; hash < 256; ++hash) {
        ASSERT_EQ(VekReadRetaEntry(bench.Handle, hash), hash % 128);
    }
    MachineClearLog();
    // Turning scaling off takes a single write. The key and the table stay in place.
    EXPECT_EQ(VekSetChecksumOffload(bench.Handle, 0x04), VEK_SUCCESS);
    EXPECT_EQ(bench.Writes(), (REGISTER_WRITES{{0x2100, 0}}));
}

// Covers checksum and segmentation requests for several packet types, with sizes on both sides of
// the limits.
TEST(JorskOffloads, TheDescriptorAsksForWhatThePacketNeeds) {
    constexpr uint16_t kSctp = 0x32;
    struct {
        uint32_t enabled;
        uint16_t packet, l4_length;
        uint32_t segment;
        bool accepted;
        // In the first row the lower half, 0x05B4, is the segment size 1460, and 0xA8 above it is
        // the length of all headers: 14 + 20 + 134 = 168. One byte more is refused, as is a
        // segment of 64.
        uint32_t flags;
    } const cases[] = {
        {0x2004, 0x12, 134, 1460, true, 0x6CA8'05B4}, {0x2004, 0x12, 135, 1460, false, 0x6000'0000},
        {0x2004, 0x12, 20, 64, false, 0x6000'0000},   {0x2008, 0x22, 8, 1460, true, 0x6400'0000},
        {0x0004, 0x12, 20, 0, true, 0x6400'0000},     {0x0004, 0x22, 8, 0, true, 0x6000'0000},
        {0x0001, 0x01, 0, 0, true, 0x6400'0000},      {0x100'0000, 0x12, 20, 0, true, 0x6000'0000},
        {0x2000, kSctp, 12, 0, true, 0x6000'0000},
    };
    JORSK_OPEN_BENCH bench("", "", kTrafficFlags);
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ASSERT_EQ(VekSetChecksumOffload(bench.Handle, c.enabled), VEK_SUCCESS);
        VEK_ADAPTER_CONFIGURATION packet = {};
        packet.MacHeaderLength = 14;
        packet.IpHeaderLength = 20;
        packet.L4HeaderLength = c.l4_length;
        packet.SegmentSize = c.segment;
        packet.L4Protocol = c.packet == kSctp ? 2 : 1;
        ASSERT_EQ(VekSetAdapterConfiguration(bench.Handle, &packet), VEK_SUCCESS);
        // Neighbouring rows differ in a header length, so each first call brings a change. A new
        // row has to keep to this.
        EXPECT_TRUE(bench.Handle->Configuration.Changed);
        packet.Packet = c.packet;
        packet.PayloadLength = 100;
        ASSERT_EQ(VekSetAdapterConfiguration(bench.Handle, &packet), VEK_SUCCESS);
        // The packet's type and payload length may vary from packet to packet without counting as
        // a change.
        EXPECT_FALSE(bench.Handle->Configuration.Changed);

        // Starts with the flags of a plain packet. A refused request must leave them untouched, as
        // the rows with 0x6000'0000 and false show.
        VEK_JORSK_TX_DESCRIPTOR descriptor = {0, 0, 0x6000'0000};
        EXPECT_EQ(_VekJorskSetupChecksumOffloadContext(bench.Handle, 0, &descriptor),
                  c.accepted ? VEK_SUCCESS : VEK_INVALID_PARAMETER);
        EXPECT_EQ(descriptor.Flags, c.flags);
    }
}

// ---- The endpoint's number

TEST(JorskVpd, GivesTheNumberOrSaysWhyNot) {
    // Elements of 256 bytes, 3 of header and 0xFD of text, up to 0x8000 bytes and without an end
    // tag. The search has to give up by itself.
    std::string endless;
    while (endless.size() < 0x8000) endless += "\x82\xFD\0"s + std::string(0xFD, 'x');
    struct {
        // The literals end in s because they contain zero bytes, at which a plain one would be cut
        // off. They are split after \2 because a digit right behind it would be read as part of
        // the octal escape.
        std::string bytes;
        // One or two digits are accepted and a zero byte may end them early, so "7\0" is 7. The
        // characters in "1:" and "/1" are the direct neighbours of the digits 9 and 0.
        int number;  // -1: none
        const char* trace;
    } const cases[] = {
        {"\x82\2\0ab\x90\x0D\0PN\1xEC\1yVP\2"s + "12\x78", 12, ""},
        {"\x90\4\0PN\1x\x91\5\0VP\2"s + "7\0\x78"s, 7, ""},
        {"\x90\3\0PN\2xx\x91\5\0VP\2"s + "31\x78", 31, ""},  // an entry longer than its section
        {"\x90\4\0PN\1x\x78"s, -1, "Structure element containing PEP number not found\n"},
        {"\x90\6\0VP\3"s + "123\x78", -1, "PCI VPD capability corrupted\n"},
        {"\x90\5\0VP\2"s + "1:\x78", -1, "structure element is corrupted\n"},
        {"\x90\5\0VP\2"s + "/1\x78", -1, "structure element is corrupted\n"},
        {endless, -1, "PCI VPD capability corrupted\n"},
    };
    JORSK_OPEN_BENCH bench;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        JorskModelVpd(bench.Device).Bytes.assign(c.bytes.begin(), c.bytes.end());
        const TRACE_RECORDER trace(VEK_TRACE_INIT);
        // A value that no row expects: after a failure it must still be there, which is why the
        // opening can preset its own variable to "unknown".
        uint8_t number = 0xEE;
        EXPECT_EQ(VekGetPepNumber(bench.Handle, &number),
                  c.number >= 0 ? VEK_SUCCESS : VEK_NOT_SUPPORTED_IN_MODE);
        EXPECT_EQ(number, c.number >= 0 ? c.number : 0xEE);
        EXPECT_TRUE(c.number >= 0 ? trace.Text().empty() : trace.Has(c.trace)) << trace.Text();
    }
}

TEST(JorskVpd, AnAdapterOpensWithoutIt) {
    for (const char* settings : {"device=0xA003", ""}) {
        JORSK_BENCH bench(settings);
        // The device never completes a read of this data, so the opening gets no number and must
        // succeed all the same.
        JorskModelVpd(bench.Device).Answers = false;
        ASSERT_EQ(bench.Open(), VEK_SUCCESS);
        uint8_t byte = 0;
        EXPECT_EQ(VekSetSwitchPortMode(bench.Handle, &byte), VEK_NOT_SUPPORTED_IN_MODE);
        // The wait for an answer is bounded: the read gives up after 10 milliseconds.
        EXPECT_EQ(MillisecondsOf([&] {
                      EXPECT_EQ(_VekJorskReadVpdBytes(bench.Handle->Location, 0xE0, 0, 1, &byte),
                                VEK_PCI_CAPABILITY_NOT_FOUND);
                  }),
                  10u);
    }
}

// ---- Statistics

TEST(JorskStatistics, CountDifferencesOfTheSameOwner) {
    JORSK_OPEN_BENCH bench;
    // Each queue has a block of 64 registers, so queue 127 begins at 0x9FC0 for transmitting and
    // at 0x5FC0 for receiving.
    constexpr uint32_t kTx = 0x8000 + 64 * 127;
    constexpr uint32_t kRx = 0x4000 + 64 * 127;
    // Sets all counters in one go. Byte counts take two registers, the lower half first, and the
    // third receive counter runs twice as fast, so that a mix-up would show.
    const auto set = [&](uint32_t packets, uint64_t bytes) {
        for (const uint32_t reg : {kTx + 9, kRx + 10, 0x3807u}) bench.SetRegister(reg, packets);
        bench.SetRegister(kRx + 11, 2 * packets);
        for (const uint32_t reg : {kTx + 10, kRx + 12}) {
            bench.SetRegister(reg, static_cast<uint32_t>(bytes));
            bench.SetRegister(reg + 1, static_cast<uint32_t>(bytes >> 32));
        }
    };
    using COUNTS = std::vector<uint64_t>;
    // One byte less than the record needs is refused. The record is over 10 KB, so it is kept on
    // the heap.
    const auto counts = [&] {
        const auto stats = std::make_unique<jorsk_hw_stats>();
        EXPECT_EQ(VekGetAdapterStatistics(bench.Handle, stats.get(), 10'367), VEK_NOT_ENOUGH_SPACE);
        EXPECT_EQ(VekGetAdapterStatistics(bench.Handle, stats.get(), 10'368), VEK_SUCCESS);
        const jorsk_queue_stats& q = stats->queues[127];
        return COUNTS{q.tx_packets.count, q.tx_bytes.count, q.rx_packets.count,
                      q.rx_bytes.count,   q.rx_third.count, stats->global[7].count};
    };
    set(0xFFFF'FFF0, 0xFFFF'FFFF'FFF0);
    // The first reading merely sets the starting point, however high the registers stand. The
    // parentheses make this six zeros.
    EXPECT_EQ(counts(), COUNTS(6, 0));
    set(0x10, 0x1'0000'0010);
    // Every counter has wrapped. Packets go from 0xFFFF'FFF0 to 0x10, which is 0x20 in 32 bits;
    // bytes wrap at 48 bits, which gives 0x1'0000'0020.
    EXPECT_EQ(counts(), (COUNTS{0x20, 0x1'0000'0020, 0x20, 0x1'0000'0020, 0x40, 0x20}));

    // A new owner of the transmit queue: what was counted in between is not added, so its counts
    // stay at 0x20 while the receive side moves on by 1 packet and 0x40 bytes.
    bench.SetRegister(kTx + 7, 0x41);
    bench.SetRegister(kRx + 6, 0x03);  // no bit of the owner
    set(0x11, 0x1'0000'0050);
    EXPECT_EQ(counts(), (COUNTS{0x20, 0x1'0000'0020, 0x21, 0x1'0000'0060, 0x42, 0x21}));
    // Now the receive queue changes hands and the transmit queue keeps its owner, so the roles are
    // reversed.
    bench.SetRegister(kRx + 6, 0x100);
    // The same register of queue 0. Its change holds back the global counter, which stays at 0x21.
    bench.SetRegister(0x8007, 0x40);
    set(0x12, 0x1'0000'0051);
    EXPECT_EQ(counts(), (COUNTS{0x21, 0x1'0000'0021, 0x21, 0x1'0000'0060, 0x42, 0x21}));

    EXPECT_EQ(VekClearAdapterStatistics(bench.Handle), VEK_SUCCESS);
    set(0x13, 0x1'0000'0091);
    // Just the step since the last values counts: 1 packet, 0x91 - 0x51 = 0x40 bytes, and 2 for
    // the counter that runs at double speed.
    EXPECT_EQ(counts(), (COUNTS{1, 0x40, 1, 0x40, 2, 1}));
}

}  // namespace
