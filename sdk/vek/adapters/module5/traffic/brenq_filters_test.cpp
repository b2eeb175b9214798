/*
 * Checks the filters by their effect on traffic: a frame sent to the model device loops back, and
 * arrives only if the main VSI lets it in. BrenqModelAnswer makes chosen firmware commands fail,
 * to show what a refusal leaves behind. Where traffic cannot tell, the tests read the model's VSI
 * and registers directly.
 */
#include "module5/traffic/brenq_filters.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <span>

#include "adapter.h"
#include "module5/brenq_log_fixture.h"
#include "module5/link/brenq_loopback.h"
#include "module5/traffic/brenq_traffic_fixture.h"
#include "testing/log_fixture.h"

namespace {

using ADDRESS = std::array<uint8_t, 6>;
// The lowest bit of the first byte marks a group address: 2 is a single station, 1 a group.
constexpr ADDRESS kStranger = {2, 9, 9, 9, 9, 9};
constexpr ADDRESS kGroup = {1, 9, 9, 9, 9, 9};
constexpr ADDRESS kEverybody = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};

ADDRESS AddressOf(VEK_ADAPTER_HANDLE handle) {
    ADDRESS address{};
    // EXPECT, because ASSERT would need a function that returns void.
    EXPECT_EQ(VekReadAdapterMacAddress(handle, address.data()), VEK_SUCCESS);
    return address;
}

TEST_FRAME FrameTo(const ADDRESS& address, uint16_t vlan = 0) {
    TEST_FRAME frame = TestFrame(100);
    std::ranges::copy(address, frame.begin());
    // The tag goes behind the two addresses, 12 bytes in: the type 0x8100, then the VLAN with its
    // high byte first, so 900 becomes 03 84. VLAN 0 stands for no tag at all.
    const uint8_t tag[] = {0x81, 0, static_cast<uint8_t>(vlan >> 8), static_cast<uint8_t>(vlan)};
    if (vlan != 0) frame.insert(frame.begin() + 12, tag, tag + 4);
    return frame;
}

// An empty frame means that nothing arrived on queue 0, which is how the tests see a frame being
// filtered out.
TEST_FRAME Echo(VEK_ADAPTER_HANDLE handle, const TEST_FRAME& frame, uint32_t* flags = nullptr) {
    EXPECT_EQ(SendTestFrame(handle, frame), VEK_SUCCESS);
    return ReceiveTestFrame(handle, 0, flags);
}

TEST(BrenqFilters, TheAddressComesFromTheNvmWhenTheFirmwareCannotTell) {
    BRENQ_OPEN_BENCH bench;
    const ADDRESS address = AddressOf(bench.Handle);
    EXPECT_NE(address, ADDRESS{});
    BrenqModelAnswer(bench.Device, 0x0107, BRENQ_MODEL_BROKEN);
    ADDRESS unread;
    // A firmware that should know the address but refuses is an error; the NVM is not tried
    // instead.
    EXPECT_EQ(VekReadAdapterMacAddress(bench.Handle, unread.data()), VEK_HARDWARE_FAILURE);

    // Version 4.0 is just too old to tell the address, and the adapter is opened again to meet it.
    // The NVM has to give the same address.
    BrenqModelSwitches(bench.Device).FirmwareMajor = 4;
    BrenqModelSwitches(bench.Device).FirmwareMinor = 0;
    ASSERT_EQ(bench.Open(), VEK_SUCCESS);
    EXPECT_EQ(AddressOf(bench.Handle), address);
    EXPECT_TRUE(IsBrenqToolsQueueFree(bench.Device));
}

TEST(BrenqFilters, EachPromiscuousModeAndEachFilterLetsItsFramesIn) {
    BRENQ_LOOPBACK_BENCH bench;
    const auto arrives = [&](const ADDRESS& to) {
        return !Echo(bench.Handle, FrameTo(to)).empty();
    };
    // Each mode alone lets in one kind of frame, which also shows that the next call clears the
    // mode before it. The final 0 leaves only the adapter's own address.
    for (const uint32_t modes : {1, 2, 4, 0}) {
        SCOPED_TRACE(modes);
        ASSERT_EQ(VekSetPromiscuousMode(bench.Handle, modes), VEK_SUCCESS);
        EXPECT_EQ(arrives(kStranger), modes == 1);
        EXPECT_EQ(arrives(kGroup), modes == 2);
        EXPECT_EQ(arrives(kEverybody), modes == 4);
        EXPECT_TRUE(arrives(AddressOf(bench.Handle)));
    }
    ASSERT_EQ(VekWriteReceiveAddress(bench.Handle, 3, kStranger.data()), VEK_SUCCESS);
    EXPECT_TRUE(arrives(kStranger));
    // The added filter holds for any VLAN, so a tag makes no difference.
    EXPECT_FALSE(Echo(bench.Handle, FrameTo(kStranger, 900)).empty());
    EXPECT_FALSE(arrives(kGroup));

    // The multicast mode is set last, so a refusal before it keeps group frames out.
    BrenqModelAnswer(bench.Device, 0x0254, BRENQ_MODEL_BROKEN, 1);
    EXPECT_EQ(VekSetPromiscuousMode(bench.Handle, 7), VEK_ADMINQ_COMMAND_FAILED);
    EXPECT_FALSE(arrives(kGroup));

    ASSERT_EQ(VekSetPromiscuousMode(bench.Handle, 7), VEK_SUCCESS);
    ASSERT_EQ(VekSetStoreBadPacket(bench.Handle, 1), VEK_SUCCESS);
    // Closing has to undo both settings without being asked to.
    bench.Close();
    EXPECT_EQ(BrenqModelSwitch(bench.Device).Vsis[0].Promiscuous, 0) << "the next program has none";
    EXPECT_EQ(ModelRegister(bench.Device, 0x256BE0), 0u) << "and would get damaged frames";
}

TEST(BrenqFilters, TheVlanFilterTakesVlans1To127AndStripsTheirTags) {
    BRENQ_LOOPBACK_BENCH bench;
    const ADDRESS own = AddressOf(bench.Handle);
    ASSERT_EQ(VekSetVlanFilter(bench.Handle, 1), VEK_SUCCESS);
    // The last VLAN inside the range and the first one outside it, with one more on each side.
    for (const uint16_t vlan : {1, 127, 128, 200}) {
        SCOPED_TRACE(vlan);
        uint32_t flags = 0;
        const bool enabled = vlan < 128;
        EXPECT_EQ(VekIsVlanEnabled(bench.Handle, vlan), enabled);
        // The tag is taken out of the frame, and its VLAN is found in the upper half of the flags:
        // 127 gives 0x7F0000.
        EXPECT_EQ(Echo(bench.Handle, FrameTo(own, vlan), &flags),
                  enabled ? FrameTo(own) : TEST_FRAME{});
        EXPECT_EQ(flags >> 16, enabled ? vlan : 0u);
    }
    ASSERT_EQ(VekSetVlanFilter(bench.Handle, 0), VEK_SUCCESS);
    EXPECT_EQ(VekIsVlanEnabled(bench.Handle, 1), 0);
    // VLAN 200 was filtered out before; now it arrives with its tag still in place.
    EXPECT_EQ(Echo(bench.Handle, FrameTo(own, 200)), FrameTo(own, 200));
}

TEST(BrenqFilters, TheMainVsiGetsItsVlanPropertiesBack) {
    // The last byte, 0x1C, differs from the port VLAN flags of both modes, 0x03 and 0x1F, so
    // values left over from the filtering would show.
    constexpr uint8_t kOwnPortVlan[] = {0x07, 0x01, 0, 0, 0x1C};
    enum END { DISABLED, REFUSED, RELEASED };
    for (const uint8_t mode : {BRENQ_VLAN_RANGE, BRENQ_VLAN_PORT}) {
        for (const END end : {DISABLED, REFUSED, RELEASED}) {
            // The trace tells mode and end apart: 12 is the port mode, ended by release.
            SCOPED_TRACE(10 * mode + end);
            BRENQ_LOOPBACK_BENCH bench;
            BRENQ_MODEL_VSI& vsi = BrenqModelSwitch(bench.Device).Vsis.front();
            std::ranges::copy(kOwnPortVlan, &vsi.Properties[8]);
            const uint8_t security = vsi.Properties[6];
            // The second round would save the wrong properties if the reset had left those of the
            // first in place.
            for (int times = 0; times < 2; ++times) {
                ASSERT_EQ(_VekBrenqSetupVlanFilteringEx(bench.Handle, 1, mode, 350), VEK_SUCCESS);
                ASSERT_EQ(_VekBrenqChangeVlanTag(bench.Handle, 351), VEK_SUCCESS);
                ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
            }
            // The properties are written before the filters are added, so this refusal comes when
            // there is already something to restore.
            if (end == REFUSED) BrenqModelAnswer(bench.Device, 0x0250, BRENQ_MODEL_BROKEN);
            if (end == RELEASED) {
                bench.Close();
            } else {
                // The comparison serves as the enable argument: 1 to provoke the refusal, 0 to
                // disable.
                EXPECT_EQ(_VekBrenqSetupVlanFilteringEx(bench.Handle, end == REFUSED, mode, 350),
                          end == REFUSED ? VEK_ADMINQ_COMMAND_FAILED : VEK_SUCCESS);
            }
            EXPECT_TRUE(std::ranges::equal(kOwnPortVlan, std::span(&vsi.Properties[8], 5)));
            EXPECT_EQ(vsi.Properties[6], security);
            EXPECT_TRUE(vsi.AddressFilters.empty());
        }
    }
}

TEST(BrenqFilters, ThePortVlanTagsWhatIsSentAndAChangedTagIsFilteredOut) {
    BRENQ_OPEN_BENCH bench("", kTrafficFlags);
    StartTraffic(bench.Handle);
    const ADDRESS own = AddressOf(bench.Handle);
    ASSERT_TRUE(_VekBrenqSetLoopbackMode(bench.Handle, VEK_LOOPBACK_SWITCH));
    // Without promiscuous modes, the filters alone decide what comes back.
    ASSERT_EQ(VekSetPromiscuousMode(bench.Handle, 0), VEK_SUCCESS);
    ASSERT_EQ(_VekBrenqSetupVlanFilteringEx(bench.Handle, 1, BRENQ_VLAN_PORT, 350), VEK_SUCCESS);
    EXPECT_EQ(Echo(bench.Handle, FrameTo(own)), FrameTo(own, 350));
    // One command reads the VSI and the other updates it; if either is refused, frames go on
    // getting the old tag.
    for (const uint16_t opcode : {0x0212, 0x0211}) {
        BrenqModelAnswer(bench.Device, opcode, BRENQ_MODEL_BROKEN, 1);
        EXPECT_EQ(_VekBrenqChangeVlanTag(bench.Handle, 351), VEK_ADMINQ_COMMAND_FAILED);
        EXPECT_EQ(Echo(bench.Handle, FrameTo(own)), FrameTo(own, 350));
    }
    ASSERT_EQ(_VekBrenqChangeVlanTag(bench.Handle, 351), VEK_SUCCESS);
    // Frames now leave with tag 351, while the only filter still names 350.
    EXPECT_TRUE(Echo(bench.Handle, FrameTo(own)).empty());
    // Names 350, the VLAN of the filter, and not the changed tag.
    ASSERT_EQ(_VekBrenqSetupVlanFilteringEx(bench.Handle, 0, BRENQ_VLAN_PORT, 350), VEK_SUCCESS);
    EXPECT_EQ(Echo(bench.Handle, FrameTo(own)), FrameTo(own));
}

TEST(BrenqFilters, ARefusedCommandLeavesVlanFilteringOffAndSaysSo) {
    for (const uint16_t opcode : {0x0211, 0x0250, 0x0251}) {
        BRENQ_OPEN_BENCH bench("", kTrafficFlags);
        BrenqModelAnswer(bench.Device, opcode, BRENQ_MODEL_BROKEN);
        VEK_STATUS status = VekSetVlanFilter(bench.Handle, 1);
        // Removing filters is refused only when disabling, so here the enabling went through
        // first.
        if (opcode == 0x0251) status = VekSetVlanFilter(bench.Handle, 0);
        EXPECT_EQ(status, VEK_ADMINQ_COMMAND_FAILED);
        EXPECT_EQ(VekIsVlanEnabled(bench.Handle, 1), 0);
    }
}

}  // namespace
