// The outside vendors' PHYs as this family reaches them.
#include <algorithm>

#include "module5/phy/brenq_phy_fixture.h"
#include "testing/computer_fixture.h"
#include "testing/trace_fixture.h"

namespace {

using BYTES = std::vector<uint8_t>;

// The reference leads into the model itself, so a test can prepare this flash before a call and
// look afterwards at the bytes that really arrived there.
MACHINE_PHY_FLASH& FlashOfPort0() { return BrenqModelPhyFlash(MachineDevice("0:3:0.0")); }

// The address must be 13 again, so a search at other ports that left another address in the handle
// shows up here. The tests with device 0x37D3 expect address 0xBE and therefore ask for the
// firmware's state alone.
bool AllIsGivenBack(BRENQ_PHY_BENCH& bench) {
    return bench.FirmwareIsInCharge() && BrenqModelPhysHaveTheirFlash(bench.Device) &&
           VekGetPhyAddress(bench.Handle) == 13;
}

TEST(BrenqAquantia, TheFlashIsFoundAndUsedAtAnotherPortsPhy) {
    struct {
        const char* settings;
        bool held;
    } const cases[] = {{"device=0x1586", false}, {"device=0x1589", true}, {"device=0x37D2", false}};
    // The same calls run once inside an ownership that the test holds and twice with each call
    // left to take its own.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        BRENQ_PHY_BENCH bench(c.settings);
        const VEK_ADAPTER_HANDLE handle = bench.Handle;
        if (c.held) {
            ASSERT_EQ(VekAcquirePhyFlashOwnership(handle), VEK_SUCCESS);
        }
        const BYTES image = {1, 2, 3, 4, 5};
        EXPECT_EQ(VekWritePhyFlashImage(handle, image.data(), 5, 1, nullptr), VEK_SUCCESS);
        // The word goes out high byte first: offset 5 gets 6 and offset 8 gets 9, right behind the
        // five bytes of the image.
        EXPECT_EQ(VekWritePhyFlash32(handle, 5, 0x0607'0809), VEK_SUCCESS);
        BYTES read(10);
        EXPECT_EQ(handle->Table.ReadPhyFlashImage(handle, read.data(), 10, nullptr), VEK_SUCCESS);
        // The tenth byte was not written and still reads as erased, 0xFF.
        EXPECT_EQ(read, (BYTES{1, 2, 3, 4, 5, 6, 7, 8, 9, 0xFF}));
        uint32_t value = 0;
        EXPECT_EQ(VekReadPhyFlash32(handle, 1, &value), VEK_SUCCESS);
        // Offset 1 is not aligned: bytes 2, 3, 4 and 5 give 0x02030405.
        EXPECT_EQ(value, 0x0203'0405u);
        // Reading back through the handle would not tell whose flash was used, so the byte is
        // looked up at port 0.
        EXPECT_EQ(FlashOfPort0().Bytes[8], 9);
        EXPECT_EQ(VekErasePhyFlash(handle), VEK_SUCCESS);
        EXPECT_EQ(FlashOfPort0().Bytes[8], 0xFF);
        EXPECT_EQ(FlashOfPort0().Violations, 0u);

        // This stands before the release: an ownership held by the test still shows as 0x30, while
        // calls that took their own must have put the flags back to 0.
        EXPECT_EQ(BrenqModelLink(bench.Device).PhyDebugFlags, c.held ? 0x30 : 0);
        if (c.held) {
            EXPECT_EQ(VekReleasePhyFlashOwnership(handle), VEK_SUCCESS);
        }
        EXPECT_TRUE(AllIsGivenBack(bench));
    }
}

// Three ends of the search: a flash at the own port is used without a message, a machine without
// one costs four messages, and a busy PHY stops the search at once with its own status.
TEST(BrenqAquantia, TheSearchEndsAtTheOwnPortAtAFailureOrInVain) {
    struct {
        const char* what;
        void (*set_up)(MACHINE_DEVICE* own);
        VEK_STATUS status;
        size_t ports_in_vain;
    } const cases[] = {
        {"own port", [](MACHINE_DEVICE* own) { BrenqModelPhyFlash(own) = {}; }, VEK_SUCCESS, 0},
        {"no flash", [](MACHINE_DEVICE*) { FlashOfPort0().Bytes.clear(); }, VEK_NO_FLASH, 4},
        {"port 0 is busy",
         [](MACHINE_DEVICE*) {
             BrenqModelForcePhyBits(MachineDevice("0:3:0.0"), 30, 0x100, 0x100, 0x100);
         },
         VEK_TIMEOUT, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BRENQ_PHY_BENCH bench(kCopperAdapter);
        // The bench must exist first, since the set-up changes the device that belongs to it.
        c.set_up(bench.Device);
        // Recording starts after the set-up, so the count covers the write alone.
        const TRACE_RECORDER trace(VEK_TRACE_FLASH);
        EXPECT_EQ(VekWritePhyFlash8(bench.Handle, 0, 0x42), c.status);
        EXPECT_EQ(trace.Count("Can't detect PHY flash on PHY port"), c.ports_in_vain);
        if (c.status == VEK_SUCCESS) {
            EXPECT_EQ(BrenqModelPhyFlash(bench.Device).Bytes[0], 0x42);
        }
        EXPECT_TRUE(AllIsGivenBack(bench));
    }
}

TEST(BrenqAquantia, AFailedAcquisitionLeavesNothingTaken) {
    BRENQ_PHY_BENCH bench(kCopperAdapter);
    const auto stall = [&](uint32_t n) { return BrenqModelStallMdioFrame(bench.Device, n); };
    // The first two frames are a poll, which asks again.
    FailEachStep({.PassedOver = {1, 2}, .Switch = stall}, [&](FAILING_STEP& step) {
        // Both registers are cleared before the fault is armed, so that each round starts alike,
        // whatever the last one left in them.
        bench.Phy(30, 0xC006) = bench.Phy(30, 0) = 0;
        step.Arm();
        const bool taken = VekAcquirePhyFlashOwnership(bench.Handle) == VEK_SUCCESS;
        step.ExpectReported(taken);
        // Nothing is released after a failed acquisition: the check below then proves that the
        // acquisition cleaned up by itself.
        if (taken) {
            EXPECT_EQ(VekReleasePhyFlashOwnership(bench.Handle), VEK_SUCCESS);
        }
        EXPECT_TRUE(AllIsGivenBack(bench));
    });
}

TEST(BrenqAquantia, NoLostRequestKeepsThePhyFromItsFlashOrTheFirmware) {
    BRENQ_PHY_BENCH bench(kCopperAdapter, kDriverMode);
    FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
        step.Arm();
        // Either result will do here; what counts is the state afterwards.
        if (VekAcquirePhyFlashOwnership(bench.Handle) == VEK_SUCCESS) {
            (void)VekReleasePhyFlashOwnership(bench.Handle);
        }
        // The fault is disarmed before the check, so that it cannot strike the accesses that the
        // check makes.
        step.Disarm();
        EXPECT_TRUE(AllIsGivenBack(bench));
    });
}

TEST(BrenqAquantia, AByteLeavesItsPageAloneWhicheverAccessIsLost) {
    struct {
        const char* more;
        FAILURE_PLAN plan;
    } const cases[] = {
        {kDriverMode, {.Event = MACHINE_REQUEST, .Stride = 331}},
        {"", {.Event = MACHINE_WRITE, .Stride = 97}},
    };
    for (const auto& c : cases) {
        BRENQ_PHY_BENCH bench(kCopperAdapter, c.more);
        FlashOfPort0().Id = MACHINE_BUFFERED_PHY_FLASH;
        BYTES before(256);
        // As 7 is odd, the 256 values all differ, and a byte that lands in the wrong place is
        // noticed. Offset 0xFE holds 0xF2 at first, so 0x5A there can only come from the write.
        for (size_t i = 0; i < before.size(); i++) before[i] = static_cast<uint8_t>(7 * i);
        FailEachStep(c.plan, [&](FAILING_STEP& step) {
            // A round that failed may have changed the page, so each one starts from the full
            // pattern.
            std::ranges::copy(before, FlashOfPort0().Bytes.begin());
            step.Arm();
            const VEK_STATUS status = VekWritePhyFlash8(bench.Handle, 0xFE, 0x5A);
            // A failing status is accepted only if Disarm gives true.
            EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
            BYTES found(FlashOfPort0().Bytes.begin(), FlashOfPort0().Bytes.begin() + before.size());
            // Success promises the new byte; after a failure the target may hold anything.
            EXPECT_TRUE(found[0xFE] == 0x5A || status != VEK_SUCCESS);
            // With the target put back to its old value, one comparison covers its 255 neighbours.
            found[0xFE] = before[0xFE];
            EXPECT_EQ(found, before);
        });
    }
}

TEST(BrenqAquantia, APhyOfClause22HasNoFlashAndLeavesI2CAlone) {
    BRENQ_PHY_BENCH bench("device=0x37D1");
    uint8_t byte = 0;
    // The refusal must come without any waiting, hence the 0 ms around both calls.
    EXPECT_EQ(MillisecondsOf([&] {
                  EXPECT_EQ(VekErasePhyFlash(bench.Handle), VEK_NOT_IMPLEMENTED);
                  EXPECT_EQ(VekReadPhyFlash8(bench.Handle, 0, &byte), VEK_NOT_IMPLEMENTED);
              }),
              0u);
    EXPECT_EQ(VekReadI2CByte(bench.Handle, 0, 0xA0, &byte), VEK_SUCCESS);
    // Neither the refused flash calls nor the I2C read may have written to the PHY.
    EXPECT_EQ(BrenqModelTakePhyWrites(bench.Device), PHY_WRITES{});
    EXPECT_TRUE(AllIsGivenBack(bench));
    EXPECT_EQ(VekResetPhy(bench.Handle), VEK_SUCCESS);
}

TEST(BrenqAquantia, TheResetWaitsForThePhy) {
    BRENQ_PHY_BENCH bench(kCopperAdapter);
    uint16_t version = 0;
    EXPECT_EQ(VekGetExternalPhyFirmwareVersion(bench.Handle, &version), VEK_SUCCESS);
    EXPECT_EQ(version, 0x0402);
    bench.Phy(1, 0) = 0x2040;
    const TRACE_RECORDER trace(VEK_TRACE_FLASH);
    EXPECT_EQ(VekResetPhy(bench.Handle), VEK_SUCCESS);
    // One write, which adds bit 15 and keeps the rest: 0x2040 becomes 0xA040.
    EXPECT_EQ(BrenqModelTakePhyWrites(bench.Device), (PHY_WRITES{{1, 0, 0xA040}}));
    EXPECT_TRUE(trace.Has("PHY reset is done after 200 ms.\n"));
    bench.StallEachFrame([&] { return VekResetPhy(bench.Handle); }, [] {});

    // With bit 15 held at 1 the reset never looks finished, and the call has to give up after 1500
    // ms.
    BrenqModelForcePhyBits(bench.Device, 1, 0, 0x8000, 0x8000);
    EXPECT_EQ(MillisecondsOf([&] { EXPECT_EQ(VekResetPhy(bench.Handle), VEK_TIMEOUT); }), 1500u);
}

TEST(BrenqCortina, ThePhyAndItsEepromAreReachedOverI2C) {
    BRENQ_PHY_BENCH bench("device=0x37D3");
    const VEK_ADAPTER_HANDLE handle = bench.Handle;
    EXPECT_EQ(VekGetPhyAddress(handle), 0xBEu);
    EXPECT_EQ(VekResetPhy(handle), VEK_NOT_IMPLEMENTED);
    uint16_t version = 0;
    EXPECT_EQ(VekGetExternalPhyFirmwareVersion(handle, &version), VEK_SUCCESS);
    EXPECT_EQ(version, MACHINE_PHY_EEPROM_FIRMWARE_VERSION);

    const BYTES image = {1, 2, 3};
    EXPECT_EQ(VekWritePhyEepromImage(handle, image.data(), 3, 0, nullptr), VEK_SUCCESS);
    // The three bytes of the image cost one reload, not one for each byte.
    EXPECT_EQ(BrenqModelPhyEeprom(bench.Device).Reloads, 1u);
    EXPECT_EQ(VekWritePhyEeprom8(handle, 3, 4), VEK_SUCCESS);
    BYTES read(6);
    EXPECT_EQ(handle->Table.ReadPhyEepromImage(handle, read.data(), 5, nullptr), VEK_SUCCESS);
    // Five bytes are asked for: offset 4 was not written and reads 0xFF, and the sixth element
    // keeps its 0, which shows that nothing was stored past the count.
    EXPECT_EQ(read, (BYTES{1, 2, 3, 4, 0xFF, 0}));
    EXPECT_EQ(VekErasePhyEeprom(handle), VEK_SUCCESS);
    EXPECT_EQ(VekReadPhyEeprom8(handle, 0, &read[0]), VEK_SUCCESS);
    // Erasing leaves 0 here, unlike the flash in the tests above, which reads 0xFF.
    EXPECT_EQ(read[0], 0);
    EXPECT_EQ(BrenqModelI2cCollisions(bench.Device), 0u);
    EXPECT_TRUE(bench.FirmwareIsInCharge());
}

TEST(BrenqCortina, NoLostRequestGivesAnotherValue) {
    BRENQ_PHY_BENCH bench("device=0x37D3", kDriverMode);
    const VEK_ADAPTER_HANDLE handle = bench.Handle;
    // The address is asked for and the ownership taken before any fault is armed, so the faults
    // meet only the register read.
    ASSERT_EQ(VekGetPhyAddress(handle), 0xBEu);
    ASSERT_EQ(VekAcquirePhyFlashOwnership(handle), VEK_SUCCESS);
    FailEachStep({.Event = MACHINE_REQUEST, .Stride = 3}, [&](FAILING_STEP& step) {
        step.Arm();
        uint16_t id = 0;
        const VEK_STATUS status = VekReadPhyRegister16(handle, 0, &id);
        // A lost request may cost the read its success, but a wrong value must not come with
        // VEK_SUCCESS.
        EXPECT_TRUE(id == 0x03E5 || status != VEK_SUCCESS);
    });
}

TEST(BrenqCortina, NoPhyIsLookedForWhileAnotherAgentHoldsTheNvm) {
    BRENQ_PHY_BENCH bench("device=0x37D3");
    BrenqModelOtherAgentHoldsNvm(bench.Device, UINT32_MAX);
    uint8_t byte = 0;
    EXPECT_LE(MillisecondsOf([&] {
                  EXPECT_EQ(VekReadPhyEeprom8(bench.Handle, 0, &byte), VEK_ADMINQ_COMMAND_FAILED);
              }),
              20'000u);
    // The same handle must work once the NVM is free, so the failed search may not be remembered
    // as a lack of a PHY.
    BrenqModelOtherAgentHoldsNvm(bench.Device, 0);
    EXPECT_EQ(VekReadPhyEeprom8(bench.Handle, 0, &byte), VEK_SUCCESS);
}

}  // namespace
