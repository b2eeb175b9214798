/*
 * Checks what the driver reads from and sets in a running QLX PHY: temperature, loopbacks, FEC,
 * statistics, link training and link status. The tests preset the modelled PHY, call the driver
 * and compare both its answer and the registers afterwards. BrenqModelTakePhyWrites hands over the
 * writes logged since it was last called, so its place in a test decides which calls it covers.
 * Several tests lose a frame on purpose, to see what a function leaves behind when it fails half
 * way.
 */
#include "module5/phy/brenq_qlx.h"

#include "module5/phy/brenq_phy_fixture.h"

namespace {

TEST(QlxTemperature, IsMeasuredAfreshAndComesWithTheThreshold) {
    BRENQ_PHY_BENCH bench(kQlxAdapter);
    bench.Qlx().Temperature = 15;
    bench.Phy(31, 0xF706) = 0x4123;
    EXPECT_EQ(_VekBrenqQlxSetPhyTemperatureThreshold(bench.Handle, -10), VEK_SUCCESS);
    EXPECT_EQ(_VekBrenqQlxSetPhyTemperatureThreshold(bench.Handle, -76), VEK_INVALID_PARAMETER);
    // The 99 marks byte 0, which the read must leave alone; the temperature goes into byte 1 and
    // the threshold into byte 2.
    std::array<int8_t, 12> record = {99};
    const auto read = [&] { return VekReadThermalData(bench.Handle, record.data()); };
    EXPECT_EQ(read(), VEK_SUCCESS);
    EXPECT_EQ(record, (std::array<int8_t, 12>{99, 15, -10}));
    // Both bytes carry an offset of 75: 0x41 is 65, the threshold -10 + 75, and 0x5A is 90, the
    // temperature 15 + 75. A threshold of -76 would fall below zero, and is refused above.
    EXPECT_EQ(bench.Phy(31, 0xF707), 0x415A);
    EXPECT_EQ(bench.Phy(31, 0xF706), 0x4123);

    uint32_t not_restored = 0;
    // std::exchange puts 0x4123 back after each run, so a register left changed is counted once
    // and does not spoil the next run.
    bench.StallEachFrame(
        read, [&] { not_restored += std::exchange(bench.Phy(31, 0xF706), 0x4123) != 0x4123; });
    EXPECT_EQ(not_restored, 2u);  // the frames of the restoring write itself
}

TEST(QlxLoopback, ChangesOneBitOfEveryLaneAndAnswersWhetherItIsOn) {
    struct {
        // The setters return whether the loopback is on, not a status.
        uint8_t (*set)(VEK_ADAPTER_HANDLE, uint8_t);
        uint32_t device, last_register;
        uint16_t on;
        size_t registers;
    } const cases[] = {
        {_VekBrenqQlxSetPcsLoopback, 3, 0x3600, 0x4040, 10},
        {_VekBrenqQlxSetPmaLoopback, 1, 0x6000, 0x0041, 4},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.device);
        BRENQ_PHY_BENCH bench(kQlxAdapter);
        // Refers to the register itself, preset with a bit that has to survive: 0x0040 becomes
        // 0x4040 or 0x0041 and then 0x0040 again.
        uint16_t& last = bench.Phy(c.device, c.last_register) = 0x0040;
        // Lets the first call fail, which therefore answers 0. The number of writes below shows
        // that it did not touch a register.
        BrenqModelAnswer(bench.Device, 0x0622, BRENQ_MODEL_BROKEN, 1);
        EXPECT_EQ(c.set(bench.Handle, 1), 0);
        EXPECT_EQ(c.set(bench.Handle, 1), 1);
        EXPECT_EQ(BrenqModelTakePhyWrites(bench.Device).size(), c.registers);
        EXPECT_EQ(last, c.on);
        EXPECT_EQ(BrenqModelLink(bench.Device).PhyDebugFlags, 0x10);

        // Switching off fails at the lost frame and answers 1, still on. The second try completes
        // it and gives link management back.
        BrenqModelStallMdioFrame(bench.Device, 5);
        EXPECT_EQ(c.set(bench.Handle, 0), 1);
        EXPECT_EQ(c.set(bench.Handle, 0), 0);
        EXPECT_EQ(last, 0x0040);
        EXPECT_TRUE(bench.FirmwareIsInCharge());
    }
}

TEST(QlxLoopback, TheLineLoopbackIsThePhys) {
    BRENQ_PHY_BENCH bench(kQlxAdapter);
    bench.Phy(3, 0xF010) = 0x0123;
    EXPECT_EQ(VekSetLineLoopback(bench.Handle, 1), VEK_SUCCESS);
    EXPECT_EQ(VekSetLineLoopback(bench.Handle, 0), VEK_SUCCESS);
    EXPECT_EQ(BrenqModelTakePhyWrites(bench.Device),
              (PHY_WRITES{{3, 0xF010, 0xF123}, {3, 0xF010, 0x0123}}));

    EXPECT_EQ(VekSetLineLoopback(bench.Handle, 1), VEK_SUCCESS);
    // The attempt to end the loopback fails, so it is still on when Close has to deal with it.
    BrenqModelStallMdioFrame(bench.Device, 1);
    EXPECT_NE(VekSetLineLoopback(bench.Handle, 0), VEK_SUCCESS);
    bench.Close();
    EXPECT_EQ(bench.Phy(3, 0xF010), 0x0123) << "the release ends it";
}

TEST(QlxFec, SetsWhatTheLaneIsAbleToDo) {
    // Mode bit 0x08 needs ability bit 0 and becomes bit 0 of base_r; 0x10 becomes bit 1, but not
    // without bit 0. So 0x1C gives 3 with ability 3 and reads back as 0x18, gives 1 with ability 1
    // and reads back as 0x08, and gives nothing with ability 2. 0x14 lacks 0x08 and gives nothing
    // either.
    struct {
        uint32_t mode;
        uint16_t ability, base_r, rs;
        uint32_t read_back;
    } const cases[] = {
        {0x01, 3, 0, 6, 0x01}, {0x07, 3, 0, 5, 0x07}, {0x1C, 3, 3, 0, 0x18},
        {0x1C, 1, 1, 0, 0x08}, {0x1C, 2, 0, 0, 0x00}, {0x14, 3, 0, 0, 0x00},
    };
    BRENQ_PHY_BENCH bench(kQlxAdapter);
    uint32_t mode = 0;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        bench.Phy(1, 0x90AA) = c.ability;  // lane 4, second side
        // Preset again for each case, because the call clears bit 0.
        bench.Phy(1, 0xD900) = 0x0081;
        EXPECT_EQ(VekSetFecMode(bench.Handle, 4, 1, c.mode), VEK_SUCCESS);
        EXPECT_EQ(BrenqModelTakePhyWrites(bench.Device),
                  (PHY_WRITES{{1, 0xD900, 0x0080}, {1, 0x90AB, c.base_r}, {1, 0x90C8, c.rs}}));
        EXPECT_EQ(VekGetFecMode(bench.Handle, 4, 1, &mode), VEK_SUCCESS);
        EXPECT_EQ(mode, c.read_back);
    }
    EXPECT_EQ(VekSetFecMode(bench.Handle, 5, 0, 1), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekGetFecMode(bench.Handle, 5, 0, &mode), VEK_INVALID_PARAMETER);
}

TEST(QlxStatistics, ComeFromTheBlockOfTheLinksSpeed) {
    BRENQ_PHY_BENCH bench(kQlxAdapter);
    // The values tell their place: 0x311 is word 17 of the block on device 3.
    for (uint16_t i = 17; i < 26; i++) {
        bench.Phy(3, 0xA010 + i) = 0x300 + i;
        bench.Phy(4, 0xA010 + i) = 0x400 + i;
    }
    for (uint16_t reg = 0xF600; reg < 0xF690; reg++) bench.Phy(31, reg) = reg - 0xF600;
    bench.Phy(31, 0xF645) = 0xFFFF;
    bench.Phy(3, 0xA010) = 0x0012;
    bench.Phy(4, 0xA010) = 0x0003;
    const VEK_EXTERNAL_PHY_STATISTICS& counts = bench.Handle->ExternalPhyStatistics;

    EXPECT_EQ(_VekBrenqQlxGetTxRxStatistics(bench.Handle, 1, 1), VEK_SUCCESS);  // at 40 Gb/s
    EXPECT_EQ(counts.TransmitCounterA, 0u);

    BrenqModelLink(bench.Device).Configured.Speeds = 0x08;
    EXPECT_EQ(_VekBrenqQlxGetTxRxStatistics(bench.Handle, 1, 0), VEK_SUCCESS);
    // Sets bit 0 and clears bit 1 of 0x0012. The 0x0003 on device 4 has bit 0 set already and is
    // not written.
    EXPECT_EQ(BrenqModelTakePhyWrites(bench.Device), (PHY_WRITES{{3, 0xA010, 0x0011}}));
    EXPECT_EQ(counts.ReceiveCounterA, 0u);
    EXPECT_EQ(_VekBrenqQlxGetTxRxStatistics(bench.Handle, 0, 1), VEK_SUCCESS);
    using COUNTS = std::vector<uint64_t>;
    // A counter is three registers, the lowest first: 0x411, 0x412, 0x413. The F60x counts are 16
    // times their register, so 0x0A in F60A gives 0xA0, while F646 is taken as it is. F644 and
    // F645 are added with the carry kept: 0x44 + 0xFFFF = 0x10043.
    EXPECT_EQ((COUNTS{counts.TransmitCounterA, counts.TransmitCounterB, counts.TransmitF60A,
                      counts.TransmitF603, counts.TransmitF604, counts.TransmitF607,
                      counts.TransmitF646, counts.TransmitF644AndF645}),
              (COUNTS{0x0413'0412'0411, 0x0416'0415'0414, 0xA0, 0x30, 0x40, 0x70, 0x46, 0x10043}));
    EXPECT_EQ((COUNTS{counts.ReceiveCounterA, counts.ReceiveCounterB, counts.ReceiveCounterC,
                      counts.ReceiveF60B, counts.ReceiveF605, counts.ReceiveF684AndF685}),
              (COUNTS{0x0313'0312'0311, 0x0316'0315'0314, 0x0319'0318'0317, 0xB0, 0x50, 0x109}));

    // Counter A is replaced and shows the new 0. Counter B loses a frame and keeps its old value
    // whole, not a mix of old and new words.
    bench.Phy(4, 0xA010 + 17) = bench.Phy(4, 0xA010 + 20) = 0;
    BrenqModelStallMdioFrame(bench.Device, 17);  // in counter B; the link state takes some too
    EXPECT_EQ(_VekBrenqQlxGetTxRxStatistics(bench.Handle, 1, 1), VEK_INVALID_PHY_REGISTER);
    EXPECT_EQ((COUNTS{counts.TransmitCounterA, counts.TransmitCounterB, counts.ReceiveF605}),
              (COUNTS{0x0413'0412'0000, 0x0416'0415'0414, 0x50}));
}

TEST(QlxStatistics, AreClearedInEveryBlock) {
    constexpr uint32_t kBlocks[] = {0x8100, 0x9010, 0xA010, 0xA610, 0xB010, 0xB610};
    BRENQ_PHY_BENCH bench(kQlxAdapter);
    for (const uint32_t block : kBlocks) bench.Phy(3, block + 17) = 5;
    bench.Phy(3, 0x9010) = 0x8001;
    bench.Phy(31, 0xF684) = 5;
    EXPECT_EQ(_VekBrenqQlxClearStatiscs(bench.Handle), VEK_SUCCESS);
    for (const uint32_t block : kBlocks) EXPECT_EQ(bench.Phy(3, block + 17), 0) << block;
    EXPECT_EQ(bench.Phy(3, 0x9010), 0x0001);
    EXPECT_EQ(bench.Phy(31, 0xF684), 0);

    BrenqModelForcePhyBits(bench.Device, 3, 0x9010, 0x40, 0x40);
    EXPECT_EQ(_VekBrenqQlxClearStatiscs(bench.Handle), VEK_TIMEOUT);
}

TEST(QlxTraining, PutsEachAnswerOfTheLaneInItsPlace) {
    // Entry i is the question whose answer belongs in Words[i]. Place 10 has no question and stays
    // 0; as answers[0] is set to 11, asking question 0 would show up there as 0x0B3D.
    const uint16_t questions[37] = {
        0xD300, 0xD301, 0xD302, 0xD303, 0xD304, 0xD305, 0xD306, 0xD307, 0xD002, 0xD006,
        0,      0xD00A, 0xD10A, 0xD20A, 0xD00B, 0xD10B, 0xD20B, 0xD00F, 0xD10F, 0xD20F,
        0xD00E, 0xD10E, 0xD20E, 0xD005, 0xD004, 0xD008, 0xD108, 0xD208, 0xD009, 0xD109,
        0xD209, 0xD00D, 0xD10D, 0xD20D, 0xD00C, 0xD10C, 0xD20C,
    };
    BRENQ_PHY_BENCH bench(kQlxAdapter);
    auto& answers = bench.Qlx().Lanes[2].TrainingLog;
    for (int i = 0; i < 37; i++) answers[questions[i]] = i + 1;
    answers[0xD003] = 0x77;
    QLX_KR_TRAINING_LOG log = {};
    EXPECT_EQ(_VekBrenqQlxGetKrTrainingLogs(bench.Handle, 2, &log), VEK_SUCCESS);
    EXPECT_EQ(log.Summary, 0x773D);
    for (int i = 0; i < 37; i++) EXPECT_EQ(log.Words[i], i == 10 ? 0 : (i + 1) << 8 | 0x3D) << i;

    bench.Qlx().Lanes[2].Running = false;  // no earlier answer passes for a new one
    // log still holds the earlier answers, so the 0 has to come from this call.
    EXPECT_EQ(_VekBrenqQlxGetKrTrainingLogs(bench.Handle, 2, &log), VEK_SUCCESS);
    EXPECT_EQ(log.Summary, 0);
}

TEST(QlxTraining, GathersTwoBitsOfEachStatusRegister) {
    BRENQ_PHY_BENCH bench(kQlxAdapter);
    bench.Phy(1, 0x0008) = 0x0800;
    // Has every bit set except 10 and 11, the two that are gathered, so it must add nothing to the
    // result.
    bench.Phy(3, 0x9001) = 0xF3FF;
    bench.Phy(3, 0xA602) = 0x0400;
    uint64_t bits = 0;
    const auto read = [&] { return _VekBrenqQlxGetLinkStatusBits(bench.Handle, &bits); };
    bench.StallEachFrame(read, [&] { EXPECT_EQ(bits, 0u); });
    // read is not called again, so this value comes from a run that StallEachFrame made without a
    // lost frame.
    EXPECT_EQ(bits, uint64_t{1} << 37 | 1);
}

}  // namespace
