// The test patterns of the embedded controllers: of their internal PHY, behind the sideband, and of
// the external one on I2C.
#include "ieee/brenq_services.h"
#include "ieee/link_modes.h"
#include "ieee/set_ups.h"
#include "ieee/steps.h"

namespace {

// ---- The internal PHY of port 0

constexpr uint32_t kSecondPort = 0x4000;

constexpr IEEE_REGISTER LINK_CONTROL = Sideband(0x420C);
constexpr IEEE_REGISTER LINK_OVERRIDES = Sideband(0x4224);
constexpr IEEE_REGISTER SQUARE_WAVE = Sideband(0x43EC);
// Test 35 puts 8 in this field; the rest of the register is kept.
constexpr uint32_t SQUARE_WAVE_LENGTH = 0x7F;
constexpr IEEE_REGISTER TRANSMIT_CONTROL = Sideband(0x4E08);
constexpr uint32_t TRANSMIT_SQUARE_WAVE = 0x100'0000;
constexpr IEEE_REGISTER GENERATOR = Sideband(0x4E50);
constexpr uint32_t GENERATOR_WORDS_ON = 0x100;
constexpr uint32_t GENERATOR_SEQUENCE_ON = 0x10;
constexpr uint32_t GENERATOR_SEQUENCE = 0x7;
// The words lie at 0x4EA8 to 0x4ED0, four bytes apart.
constexpr uint32_t kPatternWords = 11;
constexpr IEEE_REGISTER PatternWord(uint32_t n) { return Sideband(0x4EA8 + 4 * n); }

// The second write to LINK_CONTROL differs from the first only in bit 31, and the override bit is
// set after each of the two.
constexpr IEEE_STEP kForceKr[] = {
    Put(LINK_CONTROL, 0x4000'0400),
    Set(LINK_OVERRIDES, 0x40'0000),
    Put(LINK_CONTROL, 0xC000'0400),
    Set(LINK_OVERRIDES, 0x40'0000),
};
// 0x114 is GENERATOR_WORDS_ON, GENERATOR_SEQUENCE_ON and the top bit of GENERATOR_SEQUENCE. The
// field's two lower bits are replaced when SendSequence selects a kind.
constexpr IEEE_STEP kGeneratorsOff[] = {
    Clear(SQUARE_WAVE, SQUARE_WAVE_LENGTH),
    Clear(TRANSMIT_CONTROL, TRANSMIT_SQUARE_WAVE),
    Clear(GENERATOR, 0x114),
};
// Read from the highest bit on, the words are runs of five zeros and five ones. Ten bits fit a
// whole number of times into no fewer than five words (160 bits, 16 periods), so the pattern
// repeats without a break. The generator is turned on last, when all the words are there.
constexpr IEEE_STEP kTest33[] = {
    Set(GENERATOR, 0x2800),            //
    Put(PatternWord(0), 0x07C1'F07C),  //
    Put(PatternWord(1), 0x1F07'C1F0),  //
    Put(PatternWord(2), 0x7C1F'07C1),  //
    Put(PatternWord(3), 0xF07C'1F07),  //
    Put(PatternWord(4), 0xC1F0'7C1F),  //
    Set(GENERATOR, GENERATOR_WORDS_ON),
};
// Alternating ones and zeros repeat within a single word. The others stay at the zero that the
// set-up wrote.
constexpr IEEE_STEP kTest34[] = {
    Set(GENERATOR, 0x800),
    Put(PatternWord(0), 0xAAAA'AAAA),
    Set(GENERATOR, GENERATOR_WORDS_ON),
};
constexpr IEEE_STEP kTest35[] = {
    Change(SQUARE_WAVE, SQUARE_WAVE_LENGTH, 8),
    Set(TRANSMIT_CONTROL, TRANSMIT_SQUARE_WAVE),
};

constexpr uint32_t kStopTarget = 2;
// Register 0x104 goes from 0 to 0xF000 and back to 0, a pulse on its bits 15:12, after the other
// three registers have been zeroed.
constexpr IEEE_STEP kSidebandStop[] = {
    Put(Sideband(0x6C, kStopTarget), 0),        //
    Put(Sideband(0x10C, kStopTarget), 0),       //
    Put(Sideband(0x104, kStopTarget), 0),       //
    Put(Sideband(0x100, kStopTarget), 0),       //
    Put(Sideband(0x104, kStopTarget), 0xF000),  //
    Put(Sideband(0x104, kStopTarget), 0),
};

// The kind is selected before the generator is turned on, so no other sequence goes out first.
void SendSequence(IEEE_PLAYER* player, uint32_t kind) {
    player->Play({
        Set(Sideband(0x4264), 0x100),
        Put(Sideband(0x4294), 0x12'0100),
        Change(GENERATOR, GENERATOR_SEQUENCE, kind),
        Set(GENERATOR, GENERATOR_SEQUENCE_ON),
    });
}

// ---- The external PHY

constexpr uint8_t kI2cAddresses[] = {0xBE, 0xB0};  // the first that answers counts
constexpr IEEE_REGISTER IDENTIFIER = I2cPhy(0);
constexpr uint32_t OWN_IDENTIFIER = 0x03E5;
constexpr IEEE_STEP kI2cPhyReset = Put(I2cPhy(13), 0xDEAD);
constexpr IEEE_REGISTER LINE_MODE = I2cPhy(0x1298);
constexpr IEEE_REGISTER PATTERN_CONTROL = I2cPhy(0x188E);
constexpr IEEE_STEP kPatternOn = Put(PATTERN_CONTROL, 0x0019);
constexpr IEEE_REGISTER PATTERN_KIND = I2cPhy(0x1896);

constexpr uint32_t kAfterI2cWriteMs = 50;
constexpr uint32_t kI2cPhySettleMs = 1000;

// PATTERN_CONTROL is written with bit 0 clear and then with it set, after the pattern words and
// PATTERN_KIND have their values.
constexpr IEEE_STEP kSquareWave[] = {
    Put(LINE_MODE, 0x0B04),        //
    Put(I2cPhy(0x1892), 0x0022),   //
    Put(PATTERN_KIND, 0x2000),     //
    Put(I2cPhy(0x1898), 0xFF00),   //
    Put(I2cPhy(0x1899), 0xFF00),   //
    Put(I2cPhy(0x189A), 0),        //
    Put(I2cPhy(0x189B), 0),        //
    Put(I2cPhy(0x189C), 1),        //
    Put(PATTERN_KIND, 0x2002),     //
    Put(PATTERN_CONTROL, 0x0018),  //
    kPatternOn,
};

// Used where registers are written, in set-up and stop. The search for the PHY only reads and
// builds players without this pause.
IEEE_PLAYER I2cPhyWriter(const TULM_ADAPTER_NODE* adapter, uint8_t address) {
    return {
        .Handle = adapter->VekHandle, .PauseAfterAccess = kAfterI2cWriteMs, .I2cAddress = address};
}

}  // namespace

// Everything an earlier test may have turned on goes off before the new pattern is loaded. A test
// without a pattern here, such as 36, thus ends with the generators off and still gives the
// player's status.
VEK_STATUS IeeeSetupSidebandTest(TULM_ADAPTER_NODE* adapter, uint32_t test,
                                 TULM_IEEE_TEST_RECORD* record) {
    IEEE_PLAYER player{.Handle = adapter->VekHandle,
                       .SidebandBase = IeeeGetPort(adapter) == 1 ? kSecondPort : 0};
    if (record->LinkMode == IEEE_LINK_MODE_KR) player.Play(kForceKr);
    player.Play(kGeneratorsOff);
    // Test 34 writes only the first word, so words 1 to 4 of an earlier test 33 would otherwise
    // remain.
    for (uint32_t n = 0; n < kPatternWords; ++n) player.Write(PatternWord(n), 0);
    if (test == 33) player.Play(kTest33);
    if (test == 34) player.Play(kTest34);
    if (test == 35) player.Play(kTest35);
    if (test == 37) SendSequence(&player, 0);
    if (test == 38) SendSequence(&player, 1);
    if (test == 40) SendSequence(&player, 3);
    player.Play({Set(LINK_OVERRIDES, 0x20'0000)});
    return player.Status;
}

// The result is success whatever the writes gave. The player gets no SidebandBase, so the writes
// are the same for either port.
VEK_STATUS IeeeStopSidebandTest(TULM_ADAPTER_NODE* adapter) {
    IEEE_PLAYER{adapter->VekHandle}.Play(kSidebandStop);
    return VEK_SUCCESS;
}

// If no PHY answers with the identifier, `address` is not written and the result is
// VEK_NOT_IMPLEMENTED.
VEK_STATUS IeeeFindI2cPhyAddress(TULM_ADAPTER_NODE* adapter, uint8_t* address) {
    VEK_STATUS status = VEK_NOT_IMPLEMENTED;
    for (const uint8_t candidate : kI2cAddresses) {
        IEEE_PLAYER player{.Handle = adapter->VekHandle, .I2cAddress = candidate};
        // Both addresses are probed even when the first one matches; the check of the status keeps
        // the second from replacing it.
        if (player.Read(IDENTIFIER) == OWN_IDENTIFIER && status != VEK_SUCCESS) {
            *address = candidate;
            status = VEK_SUCCESS;
        }
    }
    return status;
}

// Needs the address that IeeeFindI2cPhyAddress put in the record beforehand.
VEK_STATUS IeeeSetupI2cPhyTest(TULM_ADAPTER_NODE* adapter, uint32_t test,
                               TULM_IEEE_TEST_RECORD* record) {
    IEEE_PLAYER player = I2cPhyWriter(adapter, record->I2cPhyAddress);
    player.Play({Pause(kI2cPhySettleMs)});
    const bool sequence = test == 37 || test == 40;
    // Other tests get nothing but the pause and count as set up.
    if (!sequence && test != 35 && test != 48) return VEK_SUCCESS;

    // The sequence tests start from the square wave as well and then change the line mode and the
    // kind.
    player.Play(kSquareWave);
    (void)IeeeSetPhyDebugMode(adapter->VekHandle, IEEE_PHY_DEBUG_ON);
    if (sequence) {
        // The kind is written first without and then with bit 0: for test 37 first 0x2044, then
        // 0x2045.
        const uint32_t kind = test == 37 ? 0x2044 : 0x2004;
        player.Play({
            Pause(kI2cPhySettleMs),
            Put(LINE_MODE, 0x0B00),
            Put(I2cPhy(0x1892), 0x0022),
            kPatternOn,
            Put(PATTERN_KIND, kind),
            kPatternOn,
            Put(PATTERN_KIND, kind | 1),
            kPatternOn,
        });
    }
    return player.Status;
}

// Has no record to take the address from, so it searches again. Without a PHY nothing is reset and
// the caller gets the failure of the search.
VEK_STATUS IeeeStopI2cPhyTest(TULM_ADAPTER_NODE* adapter) {
    uint8_t address = 0;
    const VEK_STATUS status = IeeeFindI2cPhyAddress(adapter, &address);
    if (status != VEK_SUCCESS) return status;
    IEEE_PLAYER player = I2cPhyWriter(adapter, address);
    player.Play({kI2cPhyReset});
    return player.Status;
}
