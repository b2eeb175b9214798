#include "module5/flash/brenq_module_transfer.h"

#include "module5/brenq_adapter.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/flash/brenq_flash_image_fixture.h"
#include "module5/link/brenq_loopback.h"
#include "module5/traffic/brenq_traffic_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/progress_fixture.h"

namespace {

constexpr uint32_t kSmall = 0x2000;
constexpr uint32_t kLarge = 0x12'2000;

// "pointer word:offset+length", and "!" behind a last command.
std::string Transfers(const BRENQ_IMAGE_BENCH& bench, uint16_t opcode) {
    std::string text;
    for (const auto& command : bench.Commands(opcode)) {
        const auto field = [&](uint32_t at, uint32_t size) {
            return static_cast<uint32_t>(command.Request.Get(at, size));
        };
        char row[32];
        FormatText(row, "%X:%X+%X%s ", field(17, 1), field(20, 4), field(18, 2),
                   field(16, 1) ? "!" : "");
        text += row;
    }
    return text;
}

TEST(BrenqModuleRead, GoesPageByPageAndLeavesTheCallersLockAlone) {
    for (const uint32_t lock : {0, 1, 2}) {
        SCOPED_TRACE(lock);
        BRENQ_IMAGE_BENCH bench;
        const FLASH_BYTES content = FlashPattern(0x3000);
        std::ranges::copy(content, &bench.Flash[StartOf(bench.Flash, 0x05)]);
        if (lock != 0) {
            ASSERT_EQ(VekAcquireFlashOwnership(bench.Handle, lock == 2), VEK_SUCCESS);
        }
        FLASH_BYTES buffer(5000);
        EXPECT_EQ(VekReadFlashModule(bench.Handle, 7, 0xF00, buffer.data(), 5000), VEK_SUCCESS);
        EXPECT_TRUE(std::equal(buffer.begin(), buffer.end(), &content[0xF00]));
        EXPECT_EQ(Transfers(bench, 0x0701), "5:F00+100 5:1000+1000 5:2000+288! ");
        EXPECT_EQ(BrenqModelNvmAccess(bench.Device), lock);
        EXPECT_EQ(IsBrenqToolsQueueFree(bench.Device), lock == 0);
    }
}

TEST(BrenqModuleRead, TakesTheShadowRamFromTheValidBankAndRefusesWhatLiesOutside) {
    BRENQ_IMAGE_BENCH bench;
    ASSERT_EQ(VekWriteETrackId(bench.Handle, 0x1122'3344), VEK_SUCCESS);
    ASSERT_EQ(BrenqModelBank(bench.Device), 0x1'0000u);
    BrenqModelForgetCommands(bench.Device);
    uint8_t bytes[4] = {};
    EXPECT_EQ(VekReadFlashModule(bench.Handle, 0, 0x5A, bytes, 4), VEK_SUCCESS);
    EXPECT_EQ(Transfers(bench, 0x0701), "0:1005A+4! ");
    EXPECT_EQ(bytes[3], 0x11);

    for (const uint32_t offset : {kSmall - 3, kSmall, 0xFFFF'FFFE}) {
        EXPECT_EQ(VekReadFlashModule(bench.Handle, 3, offset, bytes, 4), VEK_INVALID_PARAMETER);
    }
    BrenqModelAnswer(bench.Device, 0x0701, BRENQ_MODEL_BROKEN);
    EXPECT_EQ(VekReadFlashModule(bench.Handle, 3, 0, bytes, 4), VEK_FLASH_READ_FAILED);
    EXPECT_EQ(bytes[3], 0xFF);
    bench.ExpectAllGivenBack();
}

TEST(BrenqFlashImageRead, NamesTheRoomItNeedsAndFillsIt) {
    BRENQ_IMAGE_BENCH bench("window=1");
    uint32_t length = 0x1'FFFF;
    FLASH_BYTES buffer(0x2'0000);
    EXPECT_EQ(VekReadFlashImage(bench.Handle, buffer.data(), &length, nullptr),
              VEK_NOT_ENOUGH_SPACE);
    ASSERT_EQ(length, 0x2'0000u);
    bench.Flash[0x1'FFFF] = 0x5A;
    EXPECT_EQ(VekReadFlashImage(bench.Handle, buffer.data(), &length, RecordProgress), VEK_SUCCESS);
    EXPECT_TRUE(bench.FlashEquals(buffer));
    EXPECT_EQ(RecordedProgress().size(), 14u);

    ModelForceBits(bench.Device, 0xB6108, 0x4000'0030, 0x4000'0030);
    EXPECT_EQ(VekReadFlashImage(bench.Handle, buffer.data(), &length, nullptr),
              VEK_FLASH_READ_FAILED);
}

TEST(BrenqModuleUpdate, ErasesTheFpaAreaAndLeavesTheRestOfAShortModuleErased) {
    BRENQ_IMAGE_BENCH bench;
    std::ranges::fill(bench.Flash.subspan(StartOf(bench.Flash, 0x46), kSmall), 0);
    FLASH_BYTES data = FlashPattern(5000);
    EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 3, data.data(), 5000), VEK_SUCCESS);
    EXPECT_EQ(Transfers(bench, 0x0702), "46:0+FFFF! ");
    EXPECT_EQ(Transfers(bench, 0x0703), "9:0+1000 9:1000+388! ");
    data.resize(kSmall, 0xFF);
    EXPECT_TRUE(ModuleOf(bench.Flash, 0x09, kSmall) == data);
    EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
    bench.ExpectAllGivenBack();
}

TEST(BrenqModuleUpdate, RefusesBadArgumentsBeforeItErasesAFlatModule) {
    struct {
        uint32_t module;
        uint32_t offset;
        uint32_t length;
    } const cases[] = {
        {7, 0, 0xA'F001}, {7, 0xA'F000, 1}, {7, 2, 0xFFFF'FFFF}, {7, 0, 0}, {0, 0, 2}, {15, 0, 2},
    };
    BRENQ_IMAGE_BENCH bench("nvm=flat");
    for (const auto& c : cases) {
        EXPECT_EQ(_VekBrenqUpdateFlashModule(bench.Handle, c.module, c.offset, bench.Image.data(),
                                             c.length),
                  VEK_STATUS{0xC86A'2F00 + c.module});
    }
    EXPECT_EQ(_VekBrenqUpdateFlashModule(bench.Handle, 7, 0, nullptr, 2), VEK_STATUS{0xC86A'2F07});
    EXPECT_EQ(_VekBrenqEraseFlashModule(bench.Handle, 0), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekBrenqWriteFlashModule(bench.Handle, 7, bench.Image.data(), 0xA'F001),
              VEK_INVALID_PARAMETER);
    EXPECT_TRUE(bench.FlashEquals(bench.Image));
}

TEST(BrenqModuleUpdate, LeavesTheOldModuleOrTheWholeNewOneWhicheverStepFails) {
    const std::pair<MACHINE_EVENT, BRENQ_MODEL_FAILURE> kinds[] = {
        {MACHINE_COMMAND, BRENQ_MODEL_FAILURE::ERROR},
        {MACHINE_COMMAND, BRENQ_MODEL_FAILURE::SILENCE},
        {MACHINE_ALLOCATION, BRENQ_MODEL_FAILURE::ERROR},
    };
    for (const auto& [event, failure] : kinds) {
        BRENQ_IMAGE_BENCH bench;
        bench.Switches.Failure = failure;
        FailEachStep({event}, [&](FAILING_STEP& step) {
            const FLASH_BYTES before = ModuleOf(bench.Flash, 0x09, kSmall);
            FLASH_BYTES patch(0x20, step.Number);
            FLASH_BYTES after = before;
            std::ranges::copy(patch, &after[0xFF0]);

            step.Arm();
            const VEK_STATUS status =
                _VekBrenqUpdateFlashModule(bench.Handle, 3, 0xFF0, patch.data(), 0x20);
            const bool failed = step.Disarm();

            const FLASH_BYTES now = ModuleOf(bench.Flash, 0x09, kSmall);
            EXPECT_TRUE(now == after || (now == before && status != VEK_SUCCESS));
            EXPECT_TRUE(status == VEK_SUCCESS || (failed && status == VEK_STATUS{0xC86A'2F03}));
            bench.ExpectAllGivenBack(status != VEK_SUCCESS);
        });
    }
}

TEST(BrenqModuleUpdate, RenewsTheLockBeforeItLapsesAlsoAcrossAWrapOfTheTimer) {
    struct {
        const char* what;
        uint32_t lock_ms;
        uint64_t piece_us;
        uint32_t timer;
        size_t requests;
    } const cases[] = {
        {"time enough", 180'000, 1'000, 0, 1},
        {"slow", 180'000, 30'000'000, 0, 3},
        {"slow, and the timer wraps", 180'000, 30'000'000, 0xFFF0'0000, 3},
        {"lapses during each piece", 20'000, 30'000'000, 0, 11},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BRENQ_IMAGE_BENCH bench;
        bench.Switches.LockMilliseconds = c.lock_ms;
        bench.Switches.EventLatency = c.piece_us;
        bench.Switches.TimerOffset = c.timer - static_cast<uint32_t>(MachineTime());
        const FLASH_BYTES data = FlashPattern(10 * 4096);
        EXPECT_EQ(_VekBrenqWriteFlashModule(bench.Handle, 7, data.data(), 10 * 4096), VEK_SUCCESS);
        EXPECT_TRUE(ModuleOf(bench.Flash, 0x05, 10 * 4096) == data);
        EXPECT_EQ(std::ranges::count_if(bench.Commands(0x0008),
                                        [](const auto& r) { return r.Request.Get(18, 2) == 2; }),
                  c.requests);
    }
}

// Another agent has the NVM for 50 ms when the lock is asked for: for the update, for each of three
// pieces, and no more.
TEST(BrenqModuleUpdate, GoesOnAfterAnotherAgentThatHasLeftTheDataAlone) {
    const std::pair<const char*, uint32_t> places[] = {{"", 0x40}, {"nvm=flat", 0x44}};
    for (const auto& [settings, pointer_word] : places) {
        for (uint32_t turn = 1; turn <= 5; ++turn) {
            for (const bool changes : {false, true}) {
                SCOPED_TRACE(testing::Message() << settings << turn << changes);
                BRENQ_IMAGE_BENCH bench(settings);
                bench.Switches.LockMilliseconds = 70'000;
                uint8_t* const place = &bench.Flash[StartOf(bench.Flash, pointer_word)];
                uint32_t requests = 0;
                bench.Switches.Intercept = [&](const BRENQ_MODEL_COMMAND& command) {
                    const bool asks_to_write =
                        command.Request.Opcode() == 0x0008 && command.Request.Get(18, 2) == 2;
                    if (!asks_to_write || ++requests != turn) return false;
                    BrenqModelOtherAgentHoldsNvm(bench.Device, 50);
                    if (changes) place[turn % 2 * 4096 + 1] = 0;
                    return false;
                };
                FLASH_BYTES data = FlashPattern(3 * 4096);
                const bool fails = changes && turn > 1 && turn < 5;
                EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 7, data.data(), 3 * 4096),
                          VEK_STATUS{fails ? 0xC86A'2F07 : 0});
                EXPECT_EQ(ModuleOf(bench.Flash, settings[0] ? 0x44 : 0x05, 3 * 4096) == data,
                          !fails);
                bench.ExpectAllGivenBack();
            }
        }
    }
}

// Before one of this port's steps the other one updates the module that this one changes a part of.
TEST(BrenqModuleUpdate, OnePortAtATimeWritesToTheSpareArea) {
    static VEK_ADAPTER_HANDLE other;
    static uint32_t until_turn;
    for (uint32_t step = 1; until_turn == 0; ++step) {
        BRENQ_IMAGE_BENCH bench;
        FLASH_BYTES expected = ModuleOf(bench.Flash, 0x09, kSmall);
        other = bench.OpenAnother("0:3:0.1", kBrenqToolsFlags);
        bench.Handle->Table.AcquireFlashOwnership = [](VEK_ADAPTER_HANDLE handle, uint8_t mode) {
            if (mode == VEK_FLASH_OWNERSHIP_WRITE && until_turn != 0 && --until_turn == 0) {
                FLASH_BYTES others(kSmall, 0x5A);
                EXPECT_EQ(VekUpdateFlashModule(other, 3, others.data(), kSmall), VEK_SUCCESS);
            }
            return other->Table.AcquireFlashOwnership(handle, mode);
        };
        FLASH_BYTES part = FlashPattern(0x20);
        until_turn = step;
        EXPECT_EQ(_VekBrenqUpdateFlashModule(bench.Handle, 3, 0xFF0, part.data(), 0x20),
                  VEK_SUCCESS);
        if (until_turn == 0) std::ranges::fill(expected, 0x5A);
        std::ranges::copy(part, &expected[0xFF0]);
        EXPECT_TRUE(ModuleOf(bench.Flash, 0x09, kSmall) == expected) << step;
    }
}

TEST(BrenqModuleUpdate, TheBodyOfAFlatNvmIsCompleteOnlyWithItsSecondEvent) {
    BRENQ_IMAGE_BENCH bench("nvm=flat");
    FLASH_BYTES data = FlashPattern(4096);
    MachineClearLog();
    ASSERT_EQ(VekUpdateFlashModule(bench.Handle, 13, data.data(), 4096), VEK_SUCCESS);
    EXPECT_TRUE(ModuleOf(bench.Flash, 0x42, 4096) == data);

    bench.Switches.Intercept = [](BRENQ_MODEL_COMMAND& command) {
        if (command.Request.Opcode() == 0x0703) MachineFail(MACHINE_COMMAND, 2);
        return false;
    };
    EXPECT_EQ(_VekBrenqWriteFlashModule(bench.Handle, 13, data.data(), 4096),
              VEK_FLASH_WRITE_FAILED);
    bench.ExpectAllGivenBack();
}

TEST(BrenqModuleUpdate, AFirmwareThatFinishesOnlyWithTheNvmReleasedIsNotWaitedForInVain) {
    BRENQ_IMAGE_BENCH bench("nvm=flat");
    bench.Switches.Failure = BRENQ_MODEL_FAILURE::SILENCE;
    bool written = false;
    bench.Switches.Intercept = [&](const BRENQ_MODEL_COMMAND& command) {
        if (command.Request.Opcode() == 0x0703) {
            MachineFail(MACHINE_COMMAND, 2);  // the second event
            written = true;
        } else if (command.Request.Opcode() == 0x0009 && std::exchange(written, false)) {
            BRENQ_MODEL_DESCRIPTOR event;
            event.Put(2, 2, 0x0703);
            EXPECT_TRUE(BrenqModelPostEvent(bench.Device, true, event));
        }
        return false;
    };
    FLASH_BYTES data = FlashPattern(4096);
    for (const bool held : {false, true}) {
        if (held) {
            ASSERT_EQ(VekAcquireFlashOwnership(bench.Handle, VEK_FLASH_OWNERSHIP_WRITE), 0);
        }
        EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 13, data.data(), 4096), VEK_SUCCESS);
        bench.ExpectAllGivenBack();
    }
}

TEST(BrenqFirmwareUpdate, TheAdapterWorksOnAfterTheReset) {
    for (const VEK_INIT_FLAGS flags : {kBrenqToolsFlags, kBrenqOwnQueueFlags}) {
        BRENQ_IMAGE_BENCH bench("", flags);
        FLASH_BYTES data = FlashPattern(kLarge);
        ASSERT_EQ(_VekBrenqAcquireToolsAdminQ(bench.Handle), VEK_SUCCESS);
        ASSERT_EQ(VekUpdateFlashModule(bench.Handle, 15, data.data(), kLarge), VEK_SUCCESS);
        EXPECT_EQ(bench.Commands(0x0001).size(), 1u) << "one start of the admin queue";
        EXPECT_EQ(IsBrenqToolsQueueFree(bench.Device), flags == kBrenqOwnQueueFlags);

        FLASH_BYTES read(kLarge);
        EXPECT_EQ(VekReadFlashModule(bench.Handle, 15, 0, read.data(), kLarge), VEK_SUCCESS);
        EXPECT_TRUE(read == data);
        (void)_VekBrenqReleaseToolsAdminQ(bench.Handle);
        bench.ExpectAllGivenBack();
    }
}

TEST(BrenqFirmwareUpdate, FramesTravelAgainAfterTheReset) {
    BRENQ_LOOPBACK_BENCH bench("", "", kTrafficFlags | VEK_INIT_FLASH);
    FLASH_BYTES data = FlashPattern(4096);
    ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(64)), VEK_SUCCESS);
    ASSERT_EQ(VekUpdateFlashModule(bench.Handle, 15, data.data(), 4096), VEK_SUCCESS);

    // The firmware has forgotten its filters.
    ASSERT_EQ(VekSetPromiscuousMode(bench.Handle, 7), VEK_SUCCESS);
    ASSERT_TRUE(_VekBrenqSetLoopbackMode(bench.Handle, VEK_LOOPBACK_MAC));
    const TEST_FRAME frame = TestFrame(200, 1);
    EXPECT_EQ(SendTestFrame(bench.Handle, frame), VEK_SUCCESS);
    EXPECT_TRUE(ReceiveTestFrame(bench.Handle) == frame);
}

TEST(BrenqFirmwareUpdate, AFirmwareThatDoesNotComeBackIsReported) {
    const FLASH_BYTES data = FlashPattern(4096);
    {
        BRENQ_IMAGE_BENCH bench;
        ModelForceBits(bench.Device, 0xB6008, 0x18, 0);
        EXPECT_EQ(_VekBrenqWriteFlashModule(bench.Handle, 15, data.data(), 4096), VEK_TIMEOUT);
        uint16_t word = 0;
        EXPECT_EQ(VekReadEeprom16(bench.Handle, 0, &word), VEK_SUCCESS);
        bench.ExpectAllGivenBack();
    }
    BRENQ_IMAGE_BENCH bench;
    bench.Switches.ApiMajor = 2;
    EXPECT_EQ(_VekBrenqWriteFlashModule(bench.Handle, 15, data.data(), 4096),
              VEK_ADMINQ_API_UNSUPPORTED);
    bench.ExpectAllGivenBack();
}

}  // namespace
