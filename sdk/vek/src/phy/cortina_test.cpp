/*
 * Runs the EEPROM functions of an external PHY against a model of that part: finding it, single
 * bytes, whole images, and runs in which a chosen command or access fails. The tests set the
 * part's fields through BENCH::Eeprom, call the library through Handle, then look into the part
 * and at the locks still held. Progress reports collect in one list, which is cleared between two
 * operations whose reports are compared.
 */
#include "phy/cortina.h"

#include <gtest/gtest.h>

#include <utility>

#include "adapter.h"
#include "machine/models/lorvex/phy_model.h"
#include "module3/lorvex_adapter_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/progress_fixture.h"
#include "testing/trace_fixture.h"

namespace {

using BYTES = std::vector<uint8_t>;
using PERCENTS = std::vector<uint64_t>;

constexpr uint16_t kOnI2C = 0x15AC;
constexpr uint16_t kOnMdio = 0x15CE;
constexpr char kGivenBack[] = "Entering: _VekLorvexReleasePhyFlashOwnership\n";

// Calls go through Handle, while Stored looks straight into the modelled part, so a test compares
// what arrived there and not what the library says about it.
struct BENCH : LORVEX_OPEN_BENCH {
    explicit BENCH(uint16_t device = kOnMdio) : LORVEX_OPEN_BENCH(device, 0) {}

    BYTES Stored(size_t count) { return BYTES(Eeprom.Bytes.begin(), Eeprom.Bytes.begin() + count); }
    // Both sides have to agree: the model counts no held lock, and the handle does not take the
    // flash for its own.
    bool HoldsNothing() { return LorvexModelHeldLocks(Device) == 0 && !Handle->PhyFlash.Owned; }
    VEK_STATUS Write(const BYTES& image) {
        return VekWritePhyEepromImage(Handle, image.data(), image.size(), 0, RecordProgress);
    }

    // A reference into the model, so assigning a fresh value to it resets the part that the device
    // sees.
    MACHINE_PHY_EEPROM& Eeprom = LorvexModelPhyEeprom(Device);
};

BYTES Pattern(size_t length) {
    BYTES bytes(length);
    // i * 7 alone repeats after 256 bytes; i / 256 makes neighbouring blocks differ. Byte 0 is 1
    // and byte 256 is 2, so a block that lands in the wrong place shows.
    for (size_t i = 0; i < length; i++) bytes[i] = static_cast<uint8_t>(i * 7 + i / 256 + 1);
    return bytes;
}

TEST(CortinaPhy, IsFoundAtAnyAddress) {
    struct {
        uint16_t device;
        uint8_t address;
        bool found;
    } const cases[] = {
        {kOnI2C, 0xBE, true}, {kOnI2C, 0xFE, true}, {kOnI2C, 0x21, false},
        {kOnMdio, 31, true},  {kOnMdio, 4, true},   {kOnMdio, 32, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(std::pair(c.device, +c.address)));
        BENCH bench(c.device);
        if (c.device == kOnI2C) LorvexModelI2cBus(bench.Device).Combined->Address = c.address;
        if (c.device == kOnMdio) LorvexModelPhy(bench.Device).Address = c.address;
        EXPECT_EQ(VekGetExternalPhyKind(bench.Handle), 1u);

        // Nobody has asked for a detection before the erase.
        EXPECT_EQ(VekErasePhyEeprom(bench.Handle), c.found ? VEK_SUCCESS : VEK_INVALID_PARAMETER);
        // An erase shows in the first byte, which becomes 0, while the second keeps 0xFF. Where
        // the PHY is not found, neither byte changes.
        EXPECT_EQ(bench.Stored(2), (c.found ? BYTES{0, 0xFF} : BYTES{0xFF, 0xFF}));
        EXPECT_EQ(bench.Handle->PhyEeprom.Detected, c.found);
        EXPECT_TRUE(bench.HoldsNothing());
        if (!c.found) continue;
        EXPECT_EQ(bench.Handle->PhyEeprom.Size, 0xFFFFu);
        EXPECT_EQ(VekGetPhyAddress(bench.Handle), c.address);
        EXPECT_EQ(VekSetPhyAddress(bench.Handle, 9), VEK_SUCCESS);
        uint16_t version = 0;
        EXPECT_EQ(VekGetExternalPhyFirmwareVersion(bench.Handle, &version), VEK_SUCCESS);
        EXPECT_EQ(version, MACHINE_PHY_EEPROM_FIRMWARE_VERSION);
    }
}

TEST(CortinaPhy, AByteWaitsHalfASecondForItsCommand) {
    for (const uint16_t device : {kOnI2C, kOnMdio}) {
        SCOPED_TRACE(device);
        BENCH bench(device);
        // Just under half a second in microseconds, so both commands are slow but must still
        // succeed.
        bench.Eeprom.ReadTime = bench.Eeprom.WriteTime = 499'000;
        EXPECT_EQ(VekWritePhyEeprom8(bench.Handle, 0xFFFE, 0x42), VEK_SUCCESS);
        EXPECT_EQ(bench.Eeprom.Bytes[0xFFFE], 0x42);
        uint8_t value = 0;
        EXPECT_EQ(VekReadPhyEeprom8(bench.Handle, 0xFFFE, &value), VEK_SUCCESS);

        // Makes the next command hang. The failed read must leave value at the 0x42 of the good
        // one.
        bench.Eeprom.CommandsUntilHang = 1;
        EXPECT_EQ(VekReadPhyEeprom8(bench.Handle, 0, &value), VEK_EEPROM_READ_FAILED);
        EXPECT_EQ(value, 0x42);
        bench.Eeprom.CommandsUntilHang = 1;
        EXPECT_EQ(VekWritePhyEeprom8(bench.Handle, 0, 0), VEK_EEPROM_WRITE_FAILED);
        EXPECT_TRUE(bench.HoldsNothing());
    }
}

TEST(CortinaPhy, AnImageLetsTheFirmwareInUnlessTheCallerHoldsTheEeprom) {
    for (const bool held : {false, true}) {
        SCOPED_TRACE(held);
        BENCH bench;
        bench.Eeprom.WriteTime = 0;
        if (held) {
            ASSERT_EQ(VekAcquirePhyFlashOwnership(bench.Handle), VEK_SUCCESS);
        }
        const BYTES image = Pattern(600);
        const TRACE_RECORDER trace(VEK_TRACE_ENTRY);
        EXPECT_EQ(bench.Write(image), VEK_SUCCESS);
        EXPECT_EQ(bench.Stored(600), image);
        EXPECT_EQ(bench.Eeprom.Bytes[600], 0xFF);
        // Reports come after blocks of 256 bytes: 256 of 600 is 42 percent, 512 is 85, and the
        // rest makes 100. The reading below reports ahead of its blocks, hence 0, 42 and 85.
        EXPECT_EQ(RecordedProgress(), (PERCENTS{42, 85, 100}));
        EXPECT_EQ(bench.Eeprom.Updating, 0);
        EXPECT_EQ(bench.Eeprom.EndMark, 0xD232);
        EXPECT_EQ(bench.Eeprom.Reloads, 1u);
        // When the caller already owns the flash, _VekBorrowPhyFlash takes nothing and
        // _VekReturnPhyFlash releases nothing, so the count stays 0.
        EXPECT_EQ(trace.Count(kGivenBack), held ? 0u : 2u);

        RecordedProgress().clear();
        BYTES read(600);
        EXPECT_EQ(_VekCortinaReadPhyEepromImage(bench.Handle, read.data(), 600, RecordProgress),
                  VEK_SUCCESS);
        EXPECT_EQ(read, image);
        EXPECT_EQ(RecordedProgress(), (PERCENTS{0, 42, 85}));
        EXPECT_EQ(VekErasePhyEeprom(bench.Handle), VEK_SUCCESS);
        // The count runs on from the write: its 2 releases, and 4 more for the reading and the
        // erase together.
        EXPECT_EQ(trace.Count(kGivenBack), held ? 0u : 6u);
        EXPECT_EQ(bench.HoldsNothing(), !held);
    }
}

TEST(CortinaPhy, NoImageGoesBeyondTheEeprom) {
    BENCH bench;
    BYTES buffer(0x1'0001, 0x77);
    // The EEPROM has 0xFFFF bytes, so 0x1'0000 is one too many. An empty image is refused as well.
    for (const uint32_t length : {0, 0x1'0000}) {
        EXPECT_EQ(_VekCortinaWritePhyEepromImage(bench.Handle, buffer.data(), length, 0, nullptr),
                  VEK_INVALID_PARAMETER);
    }
    // Straight to the part: with a token for every access the whole EEPROM takes 20 s.
    static MACHINE_PHY_EEPROM* part;
    // The slots take plain function pointers, whose lambdas cannot capture anything; they reach
    // the part through this static.
    part = &bench.Eeprom;
    bench.Handle->Table.ReadPhyRegister16 = [](VEK_ADAPTER_HANDLE, uint32_t reg, uint16_t* value) {
        *value = MachinePhyEepromLoad(part, reg).value();
        return VEK_SUCCESS;
    };
    bench.Handle->Table.WritePhyRegister16 = [](VEK_ADAPTER_HANDLE, uint32_t reg, uint16_t value) {
        return MachinePhyEepromStore(part, reg, value) ? VEK_SUCCESS : VEK_INVALID_PHY_REGISTER;
    };
    bench.Eeprom.Bytes[0xFFFE] = 0x42;
    EXPECT_EQ(VekReadPhyEepromImage(bench.Handle, buffer.data(), buffer.size(), nullptr),
              VEK_SUCCESS);
    EXPECT_EQ(buffer[0], 0xFF);
    // The last three bytes of the buffer have indexes 0xFFFE to 0x1'0000: the last byte of the
    // EEPROM, then two that the reading must leave at 0x77 although the buffer was offered as
    // longer.
    EXPECT_EQ(BYTES(buffer.end() - 3, buffer.end()), (BYTES{0x42, 0x77, 0x77}));
}

TEST(CortinaPhy, AnUnfinishedImageIsNotValidAndNotLoaded) {
    BENCH bench;
    const BYTES image = Pattern(4);
    // Sets the counter to n and tells whether it had run down to 0 before.
    const auto hang = [&](uint32_t n) {
        return std::exchange(bench.Eeprom.CommandsUntilHang, n) == 0;
    };
    FailEachStep({.PassedOver = {1}, .Switch = hang}, [&](FAILING_STEP& step) {
        // Resets CommandsUntilHang along with the contents, so it has to come before the step is
        // armed.
        bench.Eeprom = {};
        RecordedProgress().clear();
        step.Arm();
        const bool written = bench.Write(image) == VEK_SUCCESS;
        step.ExpectReported(written);
        // After a failure the first byte is 0 and not the 1 that Pattern starts with, so what was
        // written cannot pass for the image.
        EXPECT_EQ(bench.Stored(written ? 4 : 1), written ? image : BYTES{0});
        EXPECT_EQ(bench.Eeprom.Updating, !written);
        EXPECT_EQ(bench.Eeprom.Reloads, written);
        EXPECT_EQ(RecordedProgress().size(), written);
        EXPECT_TRUE(bench.HoldsNothing());
    });
}

TEST(CortinaPhy, ALostAccessIsReportedOrTheImageIsLoaded) {
    BENCH bench;
    const BYTES image = Pattern(3);
    ASSERT_EQ(bench.Write(image), VEK_SUCCESS);
    const auto fail = [&](uint32_t n) { return LorvexModelFailMdioCycle(bench.Device, n); };
    FailEachStep({.Switch = fail}, [&](FAILING_STEP& step) {
        // Starts each run from an empty part, so a success cannot be owed to the image of an
        // earlier run.
        bench.Eeprom = {.WriteTime = 0};
        step.Arm();
        const bool written = bench.Write(image) == VEK_SUCCESS;
        step.Disarm();
        EXPECT_EQ(bench.Eeprom.Reloads, written);
        // A lost access may end in success here, which is why nothing demands a report. A success
        // then has to be complete: image, end mark and reload.
        if (written) {
            EXPECT_EQ(bench.Stored(3), image);
            EXPECT_EQ(bench.Eeprom.Updating, 0);
            EXPECT_EQ(bench.Eeprom.EndMark, 0xD232);
        }
        EXPECT_TRUE(bench.HoldsNothing());
    });
}

}  // namespace
