#include "link_mode.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <set>

#include "adapter.h"
#include "inventory.h"
#include "machine/events.h"
#include "machine/models/brenq/brenq_model.h"
#include "metadata.h"
#include "program.h"
#include "program_fixture.h"
#include "testing/computer_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"

namespace {

constexpr uint32_t kChecksumWord = 0x3F;
constexpr uint32_t kToolsSendLength = 0x80240;
constexpr uint32_t kToolsReceiveLength = 0x802C0;
constexpr uint16_t kCodeOf4x10 = 0x0103;
constexpr uint16_t kWriteConfiguration = 0x0705;
constexpr uint16_t kWriteNvm = 0x0703;
constexpr uint16_t kRequestLock = 0x0008;
constexpr uint16_t kReleaseLock = 0x0009;
constexpr uint16_t kSetContext = 0x0004;

const std::string kChanging = "\nChanging the configuration...\n";
const std::string kDone = kChanging + "Done.\nRestart the system to apply the changes.\n";
const std::string kNoAccess = "\nError: Cannot access the device.\n";
const std::string kNotModifiable =
    "\nQSFP+ Configuration modification is not supported by this adapter.\n";
const std::string kNotSupported =
    "\nError: The chosen configuration is not supported by this adapter.\n";

std::string Info(const std::string& current,
                 const std::string& modes = " 2x40 GbE\n 4x10 GbE\n 1x40 GbE\n") {
    return "\nAdapter supports QSFP+ Configuration modification.\nCurrent Configuration: " +
           current + "\n\nSupported Configurations: \n" + modes + "\n";
}

MACHINE_DEVICE* First() { return MachineDevice("0:3:0.0"); }

uint32_t SelectionWord(const std::vector<uint16_t>& words) {
    uint32_t entry = words[0x49] & 0x8000 ? (words[0x49] - 0x8000) * 2048 + 1 : words[0x49] + 1;
    while (words.at(entry) != 0xFFF1) entry += 2;
    return entry + 1;
}

// Apart from the selection and the checksum.
bool IsUntouched(const std::vector<uint16_t>& before, MACHINE_DEVICE* device) {
    std::vector<uint16_t> after = BrenqModelShadowRam(device);
    for (const uint32_t word : {SelectionWord(before), kChecksumWord}) after[word] = before[word];
    return after == before;
}

// As the adapter will come up.
void ExpectSaved(uint16_t code) {
    MachineRestart();
    EXPECT_EQ(BrenqModelWord(First(), SelectionWord(BrenqModelShadowRam(First()))), code);
    EXPECT_EQ(BrenqModelWord(First(), kChecksumWord), BrenqModelChecksum(First()));
}

// A queue whose length is 0 is free for other tools.
void ExpectToolsQueueFree() {
    for (const char* function : {"0:3:0.0", "0:3:0.1"}) {
        EXPECT_EQ(ModelRegister(MachineDevice(function), kToolsSendLength), 0u);
        EXPECT_EQ(ModelRegister(MachineDevice(function), kToolsReceiveLength), 0u);
    }
}

TEST(SetLinkMode, ChangesTheChosenAdapterAndNothingElse) {
    const struct {
        const char* what;
        std::string computer;
        std::vector<std::string> words;
    } cases[] = {
        {"by the first word", kTwoAdapters, {"/SET=4X10", "/NIC=1"}},
        {"by the whole name", kTwoAdapters, {"/NIC=1", "/SET", "4x10 gbe"}},
        {"on the adapter's own queue", kTwoAdapters, {"/SET=4x10", "/NIC=1", "/debug_zr_driver"}},
        {"through the kernel driver",
         std::string(kTwoAdapters) + kDriverMode,
         {"/SET=4x10", "/NIC=1"}},
        {"with the metadata in the flash",
         "adapter 0:3:0.0 brenq nvm=far-metadata\nadapter 0:5:0.0 brenq\n",
         {"/SET=4x10", "/NIC=1"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        MachineStart(c.computer.c_str());
        const std::vector<uint16_t> before = BrenqModelShadowRam(First());
        EXPECT_EQ(RunUtility({"/INFO", "/NIC=1"}).Output, Info("2x40 GbE"));
        const RUN run = RunUtility(c.words);
        EXPECT_EQ(run.ExitCode, 0);
        EXPECT_EQ(run.Output, kDone);
        EXPECT_EQ(MachineAllocations(), 0u);
        ExpectSaved(kCodeOf4x10);
        EXPECT_TRUE(IsUntouched(before, First()));
        EXPECT_EQ(RunUtility({"/INFO", "/NIC=1"}).Output, Info("4x10 GbE"));
        EXPECT_EQ(RunUtility({"/INFO", "/NIC=2"}).Output, Info("2x40 GbE"));
    }
}

TEST(SetLinkMode, SendsExactlyWhatIsNeeded) {
    MachineStart(kTwoAdapters);
    MachineClearLog();
    ASSERT_EQ(RunUtility({"/SET=4x10", "/NIC=1"}).Output, kDone);

    const LOG_VIEW commands = LOG_VIEW().Commands();
    std::vector<uint64_t> from_write_lock;
    for (const MACHINE_LOG_ROW& row : commands.Rows) {
        const bool write_lock = row.Place == kRequestLock && (row.Value >> 16 & 0xFFFF) == 2;
        if (write_lock || !from_write_lock.empty()) from_write_lock.push_back(row.Place);
    }
    EXPECT_EQ(from_write_lock,
              (std::vector<uint64_t>{kRequestLock, kWriteConfiguration, kWriteNvm,
                                     kWriteNvm + BRENQ_MODEL_EVENT, kReleaseLock}));
    for (const BRENQ_MODEL_COMMAND& command : BrenqModelCommands(First())) {
        if (command.Request.Opcode() == kWriteConfiguration) {
            EXPECT_EQ(command.Data, (std::vector<uint8_t>{0xF1, 0xFF, 0, 0, 0x03, 0x01}));
        }
    }
    EXPECT_EQ(BrenqModelNvmAccess(First()), 0u);
    ExpectToolsQueueFree();
    for (const uint32_t head_or_tail : {0x80340, 0x803C0, 0x80440, 0x804C0}) {
        EXPECT_EQ(ModelRegister(First(), head_or_tail), 0u);
    }
}

TEST(SetLinkMode, WritesNothingWhenThereIsNothingToWrite) {
    const std::string early = Info("Invalid", " 4x10 GbE\n") + kNotSupported;
    const struct {
        const char* settings;
        const char* name;
        int exit_code;
        std::string output;
    } cases[] = {
        {"", "2x40", 0, "\nNo change needed.\n"},
        {"", "4x1", 4, Info("2x40 GbE") + kNotSupported},
        {"", "GbE", 4, Info("2x40 GbE") + kNotSupported},
        {"revision=1", "1x40", 4, early},
        {"hold=nvm", "4x10", 5, kNotModifiable},
        {"hold=tools-queue", "4x10", 5, kNotModifiable},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.settings) + c.name);
        MachineStart((std::string("adapter 0:3:0.0 brenq ") + c.settings).c_str());
        const std::vector<uint16_t> before = BrenqModelShadowRam(First());
        const RUN run = RunUtility({"/SET", c.name, "/NIC=1"});
        EXPECT_EQ(run.ExitCode, c.exit_code);
        EXPECT_EQ(run.Output, c.output);
        EXPECT_TRUE(BrenqModelShadowRam(First()) == before);
    }
}

TEST(SetLinkMode, AFirstWordDoesNotHideARefusedMode) {
    char name[] = "Dual 40 GbE";
    ZMU_LINK_MODE_OPTION option = {0x0501, 6, name};
    ZMU_ADAPTER_STRUCTURE record = {};
    record.MacType = 0x50001;
    record.RevisionId = 1;
    record.Options = &option;
    record.OptionCount = 1;
    EXPECT_EQ(ZmuDeviceSetLinkMode(nullptr, nullptr, &record, "dual"), ZMU_MODE_NOT_SUPPORTED);
}

TEST(SetLinkMode, AnAdapterThatCannotWriteConfigurationsAsksForANewerDriver) {
    const COMPUTER computer(kTwoAdapters);
    ZmuInit();
    TULM_ADAPTER_LIST* list = nullptr;
    TULM_ADAPTER_NODE* entry = nullptr;
    ZMU_ADAPTER_STRUCTURE record;
    ASSERT_EQ(ZmuSelectDevice(0, &list, &entry, &record), ZMU_SUCCESS);
    EXPECT_EQ(ZmuParseAnvm(entry, &record), ZMU_SUCCESS);
    TulmGetAdapterHandle(entry)->Table.WriteNvmFeatureConfig = nullptr;
    EXPECT_EQ(ZmuGetExitCode(ZmuDeviceSetLinkMode(entry, list, &record, "4x10")), 9);
    EXPECT_EQ(BrenqModelNvmAccess(First()), 0u);
    ZmuReleaseDevice(&list, entry, &record);
    ZmuExit();
}

// A word read hangs from the moment of the configuration write on, so that no checksum comes about.
bool HangWordReads(BRENQ_MODEL_COMMAND& command) {
    if (command.Request.Opcode() == kWriteConfiguration)
        ModelForceBits(First(), 0xB6110, 1u << 31, 0);
    return false;
}

bool RefuseWriteLock(BRENQ_MODEL_COMMAND& command) {
    if (command.Request.Opcode() != kRequestLock || command.Request.Get(18, 2) != 2) return false;
    command.Answer.Put(6, 2, BRENQ_MODEL_BUSY);
    return true;
}

TEST(SetLinkMode, NamesTheStepThatFailed) {
    const struct {
        const char* what;
        void (*prepare)();
        int exit_code;
        std::string output;
    } cases[] = {
        {"the lock", [] { BrenqModelSwitches(First()).Intercept = RefuseWriteLock; }, 2, kNoAccess},
        {"the configuration",
         [] { BrenqModelAnswer(First(), kWriteConfiguration, BRENQ_MODEL_BROKEN); }, 5,
         kChanging + kNotModifiable},
        {"the sum", [] { BrenqModelSwitches(First()).Intercept = HangWordReads; }, 2,
         kChanging + kNoAccess},
        {"its write", [] { BrenqModelAnswer(First(), kWriteNvm, BRENQ_MODEL_BROKEN); }, 2,
         kChanging + kNoAccess},
        {"a bad event", [] { BrenqModelSwitches(First()).CompletionReturnValue = 5; }, 2,
         kChanging + kNoAccess},
        {"a lost event", [] { BrenqModelSwitches(First()).LoseCompletionEvents = true; }, 2,
         kChanging + kNoAccess},
        {"a refused context does not matter",
         [] { BrenqModelAnswer(First(), kSetContext, BRENQ_MODEL_BROKEN); }, 0, kDone},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        MachineStart(kTwoAdapters);
        c.prepare();
        const RUN run = RunUtility({"/SET=4x10", "/NIC=1"});
        EXPECT_EQ(run.ExitCode, c.exit_code);
        EXPECT_EQ(run.Output, c.output);
        EXPECT_EQ(BrenqModelNvmAccess(First()), 0u);
        ExpectToolsQueueFree();
    }
}

TEST(SetLinkMode, TheRepeatFinishesAChangeThatMissedTheFlash) {
    MachineStart(kTwoAdapters);
    BrenqModelAnswer(First(), kWriteNvm, BRENQ_MODEL_BROKEN, 1);
    ASSERT_EQ(RunUtility({"/SET=4x10", "/NIC=1"}).Output, kChanging + kNoAccess);
    EXPECT_EQ(RunUtility({"/SET=4x10", "/NIC=1"}).Output, kDone);
    ExpectSaved(kCodeOf4x10);
}

TEST(SetLinkMode, ARefusedLookAtTheChecksumIsNoReasonToWrite) {
    const COMPUTER computer(kTwoAdapters);
    ZmuInit();
    TULM_ADAPTER_LIST* list = nullptr;
    TULM_ADAPTER_NODE* entry = nullptr;
    ZMU_ADAPTER_STRUCTURE record;
    ASSERT_EQ(ZmuSelectDevice(0, &list, &entry, &record), ZMU_SUCCESS);
    EXPECT_EQ(ZmuParseAnvm(entry, &record), ZMU_SUCCESS);
    BrenqModelAnswer(First(), kRequestLock, BRENQ_MODEL_BROKEN);
    EXPECT_EQ(ZmuDeviceSetLinkMode(entry, list, &record, "2x40"), ZMU_SUCCESS);
    EXPECT_EQ(std::ranges::count(BrenqModelOpcodes(First()), kWriteConfiguration), 0);
    ZmuReleaseDevice(&list, entry, &record);
    ZmuExit();
}

struct FAULT {
    const char* Name;
    MACHINE_EVENT Event;
    BRENQ_MODEL_FAILURE Kind;
};

struct SetLinkModeFaults : testing::TestWithParam<FAULT> {};

const std::string kSmallAdapter = "adapter 0:3:0.0 brenq flash=1\nadapter 0:3:0.1 brenq flash=1\n";

// What must hold after any /SET=4x10, however it went.
void ExpectHonestOutcome(const RUN& run, const std::vector<uint16_t>& before) {
    ExpectToolsQueueFree();
    EXPECT_TRUE(IsUntouched(before, First()));
    EXPECT_EQ(MachineStrayAccesses(), 0u);
    if (run.ExitCode == 0) {
        EXPECT_EQ(run.Output, kDone);
        ExpectSaved(kCodeOf4x10);
        return;
    }
    EXPECT_EQ(run.Output.find("Done."), std::string::npos);
    EXPECT_NE(run.Output, "");
    MachineRestart();
    EXPECT_EQ(BrenqModelWord(First(), kChecksumWord), BrenqModelChecksum(First()));
}

TEST_P(SetLinkModeFaults, NoFailureLooksLikeSuccess) {
    uint32_t failed_runs = 0;
    FailEachStep({GetParam().Event}, [&](FAILING_STEP& step) {
        MachineStart(kSmallAdapter.c_str());
        const std::vector<uint16_t> before = BrenqModelShadowRam(First());
        BrenqModelSwitches(First()).Failure = GetParam().Kind;
        step.Arm();
        const RUN run = RunUtility({"/SET=4x10", "/NIC=1"});
        if (!step.Disarm()) return;

        // Only the very last release may leave the lock to run out by itself.
        const std::vector<uint16_t> opcodes = BrenqModelOpcodes(First());
        if (BrenqModelNvmAccess(First()) != 0) {
            EXPECT_EQ(opcodes.back(), kReleaseLock);
        }
        EXPECT_EQ(MachineAllocations(), 0u);
        ExpectHonestOutcome(run, before);
        if (run.ExitCode != 0) ++failed_runs;
    });
    EXPECT_GT(failed_runs, 10u);
}

INSTANTIATE_TEST_SUITE_P(
    EachStepInTurn, SetLinkModeFaults,
    testing::Values(FAULT{"Refused", MACHINE_COMMAND, BRENQ_MODEL_FAILURE::ERROR},
                    FAULT{"Unanswered", MACHINE_COMMAND, BRENQ_MODEL_FAILURE::SILENCE},
                    FAULT{"NoMemory", MACHINE_ALLOCATION, BRENQ_MODEL_FAILURE::ERROR}),
    [](const testing::TestParamInfo<FAULT>& fault) { return fault.param.Name; });

// The numbers of the accesses around the write lock, the configuration write and the checksum
// write, and a few from the sum between them. There are too many for a run each.
std::set<uint32_t> AccessesThatMatter(const std::string& computer, MACHINE_EVENT event) {
    MachineStart(computer.c_str());
    const auto so_far = [event] { return UINT32_MAX - MachineEventsUntilFailure(event); };
    std::map<uint16_t, uint32_t> last_sent;
    BrenqModelSwitches(First()).Intercept = [&](BRENQ_MODEL_COMMAND& command) {
        last_sent[command.Request.Opcode()] = so_far();
        return false;
    };
    MachineFail(event, UINT32_MAX);
    EXPECT_EQ(RunUtility({"/SET=4x10", "/NIC=1"}).Output, kDone);
    BrenqModelSwitches(First()).Intercept = nullptr;

    std::set<uint32_t> numbers;
    const auto add = [&](uint32_t first, uint32_t last, uint32_t step) {
        for (uint32_t n = first; n <= std::min(last, so_far()); n += step) numbers.insert(n);
    };
    add(last_sent[kRequestLock] - 12, last_sent[kWriteConfiguration] + 12, 1);
    add(last_sent[kWriteConfiguration], last_sent[kWriteNvm], 9001);
    add(last_sent[kWriteNvm] - 12, last_sent[kReleaseLock] + 12, 1);
    return numbers;
}

struct SetLinkModeLosses : testing::TestWithParam<MACHINE_EVENT> {};

TEST_P(SetLinkModeLosses, NoLostAccessLooksLikeSuccess) {
    const MACHINE_EVENT event = GetParam();
    const std::string computer = kSmallAdapter + (event == MACHINE_REQUEST ? kDriverMode : "");
    for (const uint32_t n : AccessesThatMatter(computer, event)) {
        SCOPED_TRACE(n);
        MachineStart(computer.c_str());
        const std::vector<uint16_t> before = BrenqModelShadowRam(First());
        MachineFail(event, n);
        const RUN run = RunUtility({"/SET=4x10", "/NIC=1"});
        ASSERT_TRUE(MachineFailed());
        if (run.ExitCode != 0) {
            EXPECT_EQ(BrenqModelNvmAccess(First()), 0u);
        }
        ExpectHonestOutcome(run, before);
    }
}

INSTANTIATE_TEST_SUITE_P(OneAtATime, SetLinkModeLosses,
                         testing::Values(MACHINE_READ, MACHINE_WRITE, MACHINE_REQUEST));

}  // namespace
