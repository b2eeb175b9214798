/*
 * Checks how firmware gets into the three processors of the QLX PHY and how the driver talks to
 * them afterwards. Apart from the test of the buffer parser, each test sets up a bench with a
 * modelled adapter, calls the driver and then looks at the model: the programs in its master and
 * lanes, its RAM and the PHY writes it logged. Programs come bare or inside the PHY module that
 * PhyModule builds. A rule that recurs is that a failed upload still gives link management back to
 * the adapter's firmware.
 */
#include "module5/phy/brenq_qlx_firmware.h"

#include <numeric>

#include "module5/phy/brenq_phy_fixture.h"
#include "testing/log_fixture.h"
#include "testing/progress_fixture.h"

namespace {

using WORDS = std::vector<uint16_t>;

// Two instructions and their check.
const WORDS kProgram = {0x0002, 0x0001, 0x0000, 0x8000, 0xFFFE, 0x7FFE};
// An instruction is two words, the low one first: 0x0002, 0x0001 become 0x00010002. The three
// values add up to 0 modulo 2^32, since 0x00010002 + 0x7FFEFFFE is 0x80000000.
const std::vector<uint32_t> kInstructions = {0x00010002, 0x80000000, 0x7FFEFFFE};

VEK_STATUS Upload(BRENQ_PHY_BENCH& bench, uint32_t kind, const WORDS& words) {
    // The length is in bytes, two for each word.
    return VekUploadFirmwareModule(bench.Handle, kind, words.data(), 2 * words.size(),
                                   RecordProgress);
}

// The NVM's PHY module: kProgram for the master, three instructions of zeros for the lanes, and
// two words for the KAXO processor.
WORDS PhyModule(BRENQ_PHY_BENCH& bench) {
    uint32_t size = 0;
    EXPECT_EQ(VekGetFlashModuleSize(bench.Handle, 9, &size), VEK_SUCCESS);
    // Words 1 to 3 are pointers that count from their own position: 1 + 3 = 4, 2 + 11 = 13, 3 + 19
    // = 22. The word found there is a length in words that includes itself: 9 is three words of
    // header and six of program, 4 is two of header and two of data.
    WORDS module = {0, 3, 11, 19, 9, 0xAAAA, 0xAAAA};
    module.insert(module.end(), kProgram.begin(), kProgram.end());
    module.insert(module.end(), {9, 0xAAAA, 0xAAAA, 0, 0, 0, 0, 0, 0, 4, 0xAAAA, 0x1111, 0x2222});
    module.resize(size / 2);
    return module;
}

TEST(QlxReset, ResetsByRegisterOrByPin) {
    BRENQ_PHY_BENCH bench(kQlxAdapter);
    EXPECT_EQ(VekResetPhy(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(_VekBrenqQlxResetPhyEx(bench.Handle, 2), VEK_SUCCESS);
    EXPECT_EQ(_VekBrenqQlxResetPhyEx(bench.Handle, 0), VEK_INVALID_PARAMETER);
    EXPECT_EQ(BrenqModelTakePhyWrites(bench.Device),
              (PHY_WRITES{{31, 0xF404, 0xE000}, {31, 0xF404, 0x8000}}));

    MachineClearLog();
    EXPECT_EQ(_VekBrenqQlxResetPhyEx(bench.Handle, 8), VEK_SUCCESS);
    EXPECT_EQ(bench.Qlx().ResetsByPin, 1u);
    _VekBrenqHw(bench.Handle)->function_capabilities.mdio_port_number = 2;
    EXPECT_EQ(_VekBrenqQlxResetPhyEx(bench.Handle, 8), VEK_SUCCESS);
    for (const uint32_t unusable : {0x00, 0x90}) {
        ModelSetRegister(bench.Device, 0x88100 + 4 * 17, unusable);
        EXPECT_EQ(_VekBrenqQlxResetPhyEx(bench.Handle, 8), VEK_ADAPTER_RESET_FAILED);
    }
    // Two writes for each reset that worked: 0x50 then 0x70, and with port number 2 0x51 then
    // 0x71. The two failed resets must not add any.
    EXPECT_EQ(LoggedWritesTo(0x88184), (std::vector<uint32_t>{0x50, 0x70, 0x51, 0x71}));
}

TEST(QlxFirmware, TakesEachProgramOutOfThePhyModule) {
    BRENQ_PHY_BENCH bench(kQlxAdapter);
    const WORDS module = PhyModule(bench);
    for (uint32_t kind = 0; kind < 3; kind++) EXPECT_EQ(Upload(bench, kind, module), VEK_SUCCESS);
    EXPECT_EQ(Upload(bench, 3, module), VEK_INVALID_PARAMETER);
    const BRENQ_MODEL_QLX& qlx = bench.Qlx();
    EXPECT_EQ(qlx.Master.Program, kInstructions);
    EXPECT_EQ(qlx.Lanes.back().Program, std::vector<uint32_t>(3));
    EXPECT_TRUE(qlx.Master.Running && qlx.Lanes.back().Running);
    // The header stays out of the RAM: the data starts at address 0, and the word behind it is
    // still 0.
    EXPECT_EQ(WORDS(&qlx.Ram[0], &qlx.Ram[3]), (WORDS{0x1111, 0x2222, 0}));
    EXPECT_EQ(bench.Phy(31, 0xF404), 0);
    EXPECT_TRUE(bench.FirmwareIsInCharge());
}

TEST(QlxFirmware, RefusesAProgramOutsideItsBuffer) {
    // The KAXO pointer is word 3 and counts from there: 3 + 1 = 4, where a length of 3 covers
    // words 4 to 6, the last of the buffer. Length 4 would need word 7, length 1 has no room for
    // the two header words, and pointer 4 leads to word 7 itself.
    struct {
        const char* what;
        WORDS buffer;
        VEK_STATUS status;
    } const cases[] = {
        {"ends with the buffer", {0, 0, 0, 1, 3, 0, 7}, VEK_SUCCESS},
        {"one word longer", {0, 0, 0, 1, 4, 0, 7}, VEK_INVALID_PARAMETER},
        {"shorter than its header", {0, 0, 0, 1, 1, 0, 7}, VEK_INVALID_PARAMETER},
        {"starts behind the buffer", {0, 0, 0, 4, 3, 0, 7}, VEK_INVALID_PARAMETER},
        {"no pointer", {0, 0, 0}, VEK_INVALID_PARAMETER},
    };
    for (const auto& c : cases) {
        const uint16_t* words = nullptr;
        uint32_t count = 0;
        EXPECT_EQ(_VekBrenqQlxGetUcodeModuleFromBuffer(nullptr, QLX_PROCESSOR_KAXO, c.buffer.data(),
                                                       2 * c.buffer.size(), &words, &count),
                  c.status)
            << c.what;
    }
}

TEST(QlxFirmware, ABareProgramGoesUpUnlessItsCrcIsWrong) {
    BRENQ_PHY_BENCH bench(kQlxAdapter);
    WORDS damaged = kProgram;
    // Turns the second instruction into 0x80000001, so the sum is 1 instead of 0.
    damaged[2] ^= 1;
    for (const uint32_t kind : {QLX_PROCESSOR_SBUS_MASTER, QLX_PROCESSOR_SERDES}) {
        EXPECT_EQ(Upload(bench, kind, damaged), VEK_FIRMWARE_CHECKSUM_CALCULATION_FAILED) << kind;
        EXPECT_TRUE(bench.FirmwareIsInCharge());
        EXPECT_EQ(Upload(bench, kind, kProgram), VEK_SUCCESS);
    }
    EXPECT_EQ(bench.Qlx().Lanes[0].Program, kInstructions);
    // WORDS(1) is a single zero word, half an instruction.
    EXPECT_EQ(Upload(bench, QLX_PROCESSOR_SERDES, WORDS(1)),
              VEK_FIRMWARE_CHECKSUM_CALCULATION_FAILED);
}

TEST(QlxSbus, AnUnexpectedAnswerOutweighsABusyProcessor) {
    // The answer is masked with 0x00FF before the comparison, so 0x1055 matches 0x55. A stopped
    // lane answers 0: if 0x55 was expected, the mismatch is reported, and the timeout comes out
    // only where 0 was expected.
    struct {
        bool running;
        uint16_t expected;
        VEK_STATUS status;
    } const cases[] = {
        {true, 0x55, VEK_SUCCESS},
        {true, 0x00, VEK_IO_FAILURE},
        {false, 0x55, VEK_IO_FAILURE},
        {false, 0x00, VEK_TIMEOUT},  // a busy lane shows 0
    };
    BRENQ_PHY_BENCH bench(kQlxAdapter);
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        bench.Qlx().Lanes[0].Running = c.running;
        const QLX_SBUS_INTERRUPT version = {QLX_PROCESSOR_SERDES, 0, 0x00FF, c.expected};
        // A value that neither answer has, so the check below shows that the result is written on
        // failure too.
        uint16_t result = 7;
        EXPECT_EQ(QlxSbusInterrupt(bench.Handle, QLX_SBUS_FIRST_LANE, version, 0, &result),
                  c.status);
        EXPECT_EQ(result, c.running ? 0x1055 : 0);
    }
}

TEST(QlxFirmware, GoesUpOnlyWhileLinkManagementIsStopped) {
    BRENQ_PHY_BENCH bench(kQlxAdapter);
    // Makes admin command 0x0622 fail once. The upload has to give up there, before its first PHY
    // write.
    BrenqModelAnswer(bench.Device, 0x0622, BRENQ_MODEL_BROKEN, 1);
    EXPECT_EQ(Upload(bench, QLX_PROCESSOR_KAXO, kProgram), VEK_ADMINQ_COMMAND_FAILED);
    EXPECT_EQ(BrenqModelTakePhyWrites(bench.Device), PHY_WRITES{});

    // Static because the callback captures nothing. It is assigned separately so that a repeated
    // run of the test starts from 0 again.
    static uint8_t flags_meanwhile;
    flags_meanwhile = 0;
    const auto look = [](uint64_t, uint64_t) {
        flags_meanwhile = BrenqModelLink(MachineDevice("0:3:0.1")).PhyDebugFlags;
    };
    EXPECT_EQ(VekUploadFirmwareModule(bench.Handle, QLX_PROCESSOR_KAXO, kProgram.data(), 2, look),
              VEK_SUCCESS);
    EXPECT_EQ(flags_meanwhile, 0x30);
}

TEST(QlxFirmware, NoLostFrameOfAnUploadGoesUnreported) {
    BRENQ_PHY_BENCH bench(kQlxAdapter);
    for (uint32_t kind = 0; kind < 3; kind++) {
        // Whichever frame is lost, the upload has to give link management back on its way out.
        bench.StallEachFrame([&] { return Upload(bench, kind, kProgram); },
                             [&] { EXPECT_TRUE(bench.FirmwareIsInCharge()); });
    }
}

TEST(QlxFirmware, FillsAndReadsTheWholeKaxoRam) {
    BRENQ_PHY_BENCH bench(kQlxAdapter);
    // One word more than the RAM holds. Counting from 0x7000 ends at 0xF000 without wrapping, so
    // no two words are equal and a misplaced one shows.
    WORDS image(32769);
    std::iota(image.begin(), image.end(), 0x7000);
    const auto upload = [&] {
        return _VekBrenqQlxUploadKaxoFirmware(bench.Handle, image.data(), image.size(), 1,
                                              RecordProgress);
    };
    EXPECT_EQ(upload(), VEK_FLASH_IMAGE_BAD);
    image.pop_back();
    ASSERT_EQ(upload(), VEK_SUCCESS);
    EXPECT_TRUE(bench.Qlx().Ram == image);
    EXPECT_EQ(RecordedProgress().size(), 164u);

    // The download is not told a size: count goes in as 0 and comes out as the words read, so the
    // buffer must hold the whole RAM.
    WORDS read(32768);
    uint32_t count = 0;
    EXPECT_EQ(_VekBrenqQlxDownloadKaxoFirmware(bench.Handle, read.data(), &count), VEK_SUCCESS);
    EXPECT_EQ(count, 32768u);
    EXPECT_TRUE(read == image);

    // With this bit held at 1 the upload times out, and even then 0xF404 has to end up at 0.
    BrenqModelForcePhyBits(bench.Device, 31, 0xF843, 2, 2);
    EXPECT_EQ(upload(), VEK_TIMEOUT);
    EXPECT_EQ(bench.Phy(31, 0xF404), 0);
}

TEST(QlxFirmware, AsksEachProcessorForItsVersion) {
    BRENQ_PHY_BENCH bench(kQlxAdapter);
    const uint32_t expected[] = {0x101A0001, 0x10552043, 0x02030000};
    uint32_t version = 0;
    const auto ask = [&](uint32_t kind) {
        return _VekBrenqQlxGetFirmwareVersionEx(bench.Handle, kind, &version);
    };
    for (uint32_t kind = 0; kind < 3; kind++) {
        EXPECT_EQ(ask(kind), VEK_SUCCESS);
        EXPECT_EQ(version, expected[kind]);
    }
    EXPECT_EQ(ask(3), VEK_INVALID_PARAMETER);
    bench.Qlx().Master.Running = false;
    EXPECT_EQ(ask(QLX_PROCESSOR_SBUS_MASTER), VEK_TIMEOUT);
    BrenqModelForcePhyBits(bench.Device, 31, 0xF443, 1, 1);
    EXPECT_EQ(ask(QLX_PROCESSOR_SERDES), VEK_TIMEOUT);
}

}  // namespace
