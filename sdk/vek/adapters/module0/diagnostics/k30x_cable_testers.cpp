/*
 * Runs the cable testers built into several kinds of 1 GbE PHY and hands back what they found on
 * each pair. The testers in the first half return one word per pair, with the status in bits 14
 * and 13; the LSI and Ath testers in the second half fill separate arrays of statuses and
 * distances through FINDINGS. Each run starts the tester, polls until its busy bit clears,
 * collects the results and ends with a reset. The returned bool says whether the test delivered
 * valid results, and *good whether the cable is free of faults, so a caller has to look at the
 * former first.
 */
#include "module0/diagnostics/k30x_cable_testers.h"

#include <algorithm>
#include <optional>

#include "entry/test_frame.h"
#include "families/cable_quality.h"
#include "ieee/steps.h"
#include "vek/registers.h"

namespace {

constexpr IEEE_STEP kPhyReset = Set(Phy(0), 0x8000);

void Trace(const char* line) { VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s\n", line); }

// Whether the step has reached its register.
bool Takes(IEEE_PLAYER& phy, const IEEE_STEP& step) {
    phy.Play({step});
    return phy.Status == VEK_SUCCESS;
}

// Over says that the awaited bits were seen. Pauses counts the readings without them, and Last
// keeps the final reading, or 0 if that read failed.
struct WAIT {
    bool Over = false;
    uint32_t Pauses = 0;
    uint32_t Last = 0;  // reading
};

// A failed read counts as a miss, although its value is taken as 0. Most callers wait for a busy
// bit to become 0, and a lost read would otherwise look like a finished test.
WAIT WaitForBits(IEEE_PLAYER& phy, IEEE_REGISTER reg, uint32_t mask, uint32_t bits, uint32_t reads,
                 uint32_t pause_us) {
    WAIT wait;
    wait.Over = VekPoll(POLL_ORDER::READ_THEN_PAUSE, reads, pause_us, [&] {
        const std::optional<uint32_t> value = phy.Read(reg);
        wait.Last = value.value_or(0);
        if (value && (*value & mask) == bits) return true;
        ++wait.Pauses;
        return false;
    });
    return wait;
}

// ---- One word for each pair

constexpr BIT_FIELD WORD_STATUS = Bits(14, 13);
// The mask of WORD_STATUS, for testing all the words at once.
constexpr uint32_t WORD_ANY_STATUS = 0x6000;
// All bits except RUNNING, so a word with no status but some other bit set counts as a finding
// too.
constexpr uint32_t WORD_ANY_FINDING = 0x7FFF;
constexpr uint32_t RUNNING = 0x8000;  // written to start

constexpr IEEE_REGISTER M88_PAIR = Phy(22);
constexpr IEEE_REGISTER M88_TESTER = Phy(28);

constexpr IEEE_REGISTER PHY_POWER = Mac(0xE14);
constexpr uint32_t PHY_POWER_SMART_DOWN = 0x1;
// The words of the four pairs lie in registers 16 to 19, just below the codes in 20 and the
// control register in 21.
constexpr IEEE_REGISTER PAGE7_WORDS = Phy(7, 16);
constexpr IEEE_REGISTER PAGE7_CODES = Phy(7, 20);
constexpr IEEE_REGISTER PAGE7_CONTROL = Phy(7, 21);

constexpr IEEE_REGISTER PAGE5_WORDS = Phy(5, 16);
constexpr IEEE_REGISTER PAGE5_CONTROL = Phy(5, 23);
constexpr uint32_t PAGE5_CONTROL_VALID = 0x4000;
constexpr IEEE_REGISTER K390_WORDS = Phy(0xB0);  // the first is the control register as well

// The testers with four bits of verdict for each pair have the same control register, too.
constexpr uint32_t CODED_START = 0x8400;
constexpr uint32_t CODED_BUSY = 0x0800;
// Numbered differently from TULM_CABLE_STATUS, so a code has to be translated before it goes into
// a word or a status array.
enum PAIR_CODE : uint32_t {
    CODE_INVALID = 0,
    CODE_GOOD = 1,
    CODE_OPEN = 2,
    CODE_SHORT = 3,
    CODE_SHORT_TO_OTHER_PAIR = 4,
    CODE_BUSY = 9,
};

constexpr uint32_t kWordPollUs = 100'000;
constexpr uint32_t kStepMs = 10;
constexpr uint32_t kM88RunMs = 3000;
// After the fixed 3000 ms, 70 polls of 100 ms add 7 seconds, which makes the 10 seconds named in
// the trace line of WaitForM88.
constexpr uint32_t kM88Polls = 70;
constexpr uint32_t kM88PairMs = 20;
constexpr uint32_t kSettleMs = 1000;
constexpr uint32_t kPage5RunMs = 4000;
constexpr uint32_t kPage5Polls = 130;

// Played in this order before each M88 run, with 10 ms after every write. The last one selects
// pair 0.
constexpr IEEE_STEP kM88Preparation[] = {
    // clang-format off
    Put(Phy(29), 0x001E), Pause(kStepMs),
    Put(Phy(30), 0xCC00), Pause(kStepMs),
    Put(Phy(30), 0xC800), Pause(kStepMs),
    Put(Phy(30), 0xC400), Pause(kStepMs),
    Put(Phy(30), 0xC000), Pause(kStepMs),
    Put(Phy(30), 0xC100), Pause(kStepMs),
    Put(M88_PAIR, 0),     Pause(kStepMs),
    // clang-format on
};

// Pair 0 has the lowest four bits. Codes of 0x1321 mean good, open, short and good for pairs 0 to
// 3.
PAIR_CODE CodeOf(uint32_t codes, uint32_t pair) { return PAIR_CODE{codes >> 4 * pair & 0xF}; }

// Called first by the testers that return words, so that a run which ends early leaves zeros and
// "not good" instead of the caller's old values.
void ClearResults(uint32_t* words, bool* good) {
    std::fill_n(words, TULM_CABLE_PAIRS, 0);
    *good = false;
}

bool ReadWord(IEEE_PLAYER& phy, IEEE_REGISTER reg, uint32_t* word) {
    const std::optional<uint32_t> value = phy.Read(reg);
    *word = value.value_or(0);
    return value.has_value();
}

// reg is a copy, so stepping its number does not touch the caller's constant. After a failed read
// the remaining words keep the zeros of ClearResults.
bool ReadWords(IEEE_PLAYER& phy, IEEE_REGISTER reg, uint32_t* words) {
    for (uint32_t pair = 0; pair < TULM_CABLE_PAIRS; ++pair, ++reg.Number) {
        if (!ReadWord(phy, reg, &words[pair])) return false;
    }
    return true;
}

// The words are joined first, so each gets its trace line even if the first is bad already. For
// example, 0, 0x40A0, 0x203D and 0 give 0x60BD, and with the mask 0x6000 the cable is bad. With
// that mask the lower bits have no say.
bool AreWordsGood(const uint32_t* words, uint32_t fault_bits) {
    uint32_t all = 0;
    for (uint32_t pair = 0; pair < TULM_CABLE_PAIRS; ++pair) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "TDR test results - %08X\n", words[pair]);
        all |= words[pair];
    }
    if ((all & fault_bits) != 0) Trace("TDR results indicate bad CAT-5 cable");
    return (all & fault_bits) == 0;
}

// control and busy differ between the M88 and page 7, while the timing is the same. The time is
// measured for the trace only and has no part in the result.
bool WaitForM88(IEEE_PLAYER& phy, IEEE_REGISTER control, uint32_t busy) {
    const uint64_t start = VekGetTimeStamp();
    VekDelayMilliseconds(kM88RunMs);
    const WAIT wait = WaitForBits(phy, control, busy, 0, kM88Polls, kWordPollUs);
    const uint64_t elapsed = VekGetTimeStamp() - start;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "TDR time was: 3000 + (%d * 100) milliseconds.\n",
                  wait.Pauses);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "TDR delta timestamps: 0x%08X'%08X\n",
                  static_cast<uint32_t>(elapsed >> 32), static_cast<uint32_t>(elapsed));
    if (!wait.Over) Trace("TDR function did not complete in 10 sec.");
    return wait.Over;
}

bool ReadM88Words(IEEE_PLAYER& phy, uint32_t* words) {
    for (uint32_t pair = 0; pair < TULM_CABLE_PAIRS; ++pair) {
        // If the selection is lost, the tester register would still show the previous pair, and
        // its word would be taken for this one.
        if (!Takes(phy, Put(M88_PAIR, pair))) return false;
        VekDelayMilliseconds(kM88PairMs);
        if (!ReadWord(phy, M88_TESTER, &words[pair])) return false;
    }
    return true;
}

// Both kinds of short become one status. Codes without a meaning here, invalid and busy among
// them, become an error, whose status bits are not zero, so AreWordsGood does not pass such a
// pair.
uint32_t StatusOfPage7Code(uint32_t pair, PAIR_CODE code) {
    if (code == CODE_GOOD) return TULM_CABLE_GOOD;
    if (code == CODE_OPEN) return TULM_CABLE_OPEN;
    if (code == CODE_SHORT || code == CODE_SHORT_TO_OTHER_PAIR) return TULM_CABLE_SHORT;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Pair #%d is invalid, busy or wrong TDR codewas returned: 0x%04X\n", pair, code);
    return TULM_CABLE_TEST_ERROR;
}

bool ReadPage7Words(IEEE_PLAYER& phy, uint32_t* words) {
    const std::optional<uint32_t> codes = phy.Read(PAGE7_CODES);
    if (!codes || !ReadWords(phy, PAGE7_WORDS, words)) return false;
    for (uint32_t pair = 0; pair < TULM_CABLE_PAIRS; ++pair) {
        // Puts the translated code where the M88 words have their status, so both kinds can be
        // evaluated alike. An open pair has code 2 and status 2, which adds 0x4000.
        words[pair] |= PutBits(0u, WORD_STATUS, StatusOfPage7Code(pair, CodeOf(*codes, pair)));
    }
    return true;
}

bool StartOnPage5(IEEE_PLAYER& phy, IEEE_REGISTER control) {
    (void)VekResetAdapter(phy.Handle);
    Trace("Reset the adapter..");
    // The order matters: the PHY gets a second to recover from its reset, and the bit in register
    // 28 is set only after that, just before the start.
    phy.Play({kPhyReset, Pause(kSettleMs), Set(Phy(5, 28), 0x80)});
    return Takes(phy, Put(control, RUNNING));
}

WAIT WaitOnPage5(IEEE_PLAYER& phy, IEEE_REGISTER control) {
    VekDelayMilliseconds(kPage5RunMs);
    const WAIT wait = WaitForBits(phy, control, RUNNING, 0, kPage5Polls, kWordPollUs);
    if (!wait.Over) Trace("TDR function did not complete in 20 sec.");
    return wait;
}

// Judges the same reading that showed the end of the run. If the wait ran out, the valid bit means
// nothing, so that case is turned down first.
bool HasValidData(const WAIT& wait) {
    if (!wait.Over) return false;
    const bool valid = (wait.Last & PAGE5_CONTROL_VALID) != 0;
    Trace(valid ? "PHY says TDR data is valid." : "PHY says TDR data is not valid.");
    return valid;
}

// ---- The PHYs of the chipsets and of the K330

constexpr IEEE_REGISTER LSI_ADDRESS = Phy(16);
constexpr IEEE_REGISTER LSI_DATA = Phy(17);
constexpr uint32_t LSI_AT_CONTROL = 0xBA1B, LSI_AT_CODES = 0xBA1C, LSI_AT_DISTANCES = 0xBA1D;
constexpr IEEE_STEP kLsiAskForStandby = Set(Phy(18), 0x0004);
constexpr IEEE_REGISTER LSI_DIAGNOSTICS = Phy(23);
constexpr IEEE_REGISTER LSI_STATUS = Phy(26);
constexpr uint32_t LSI_STATUS_STANDBY = 0x8000;
constexpr IEEE_REGISTER LSI_CONTROL = Phy(30);
constexpr uint32_t LSI_CONTROL_VALID = 0x4000;  // also written to start
constexpr IEEE_REGISTER LSI_RESULT = Phy(31);   // another pair with each read
// Together with the next two fields, 0x8052 reads as verdict 2, distance 20 and pair 2: open or
// short at 20 on pair 2.
constexpr BIT_FIELD LSI_RESULT_VERDICT = Bits(15, 14);
constexpr BIT_FIELD LSI_RESULT_DISTANCE = Bits(9, 2);
constexpr BIT_FIELD LSI_RESULT_PAIR = Bits(1, 0);
constexpr uint32_t LSI_GOOD = 0, LSI_MISMATCH = 1, LSI_INVALID = 3;  // 2: open or short

constexpr IEEE_REGISTER ATH_CONTROL = Phy(22);
constexpr BIT_FIELD ATH_CONTROL_PAIR = Bits(9, 8);
constexpr uint32_t ATH_CONTROL_RUNNING = 0x1;
constexpr IEEE_REGISTER ATH_RESULT = Phy(28);
constexpr BIT_FIELD ATH_RESULT_STATUS = Bits(9, 8);  // a TULM_CABLE_STATUS
constexpr BIT_FIELD ATH_RESULT_DISTANCE = Bits(7, 0);

// 10,000 polls of 1 ms, so each of these waits can take 10 seconds.
constexpr uint32_t kPairPolls = 10'000;
constexpr uint32_t kPairPollUs = 1000;
constexpr uint32_t kPartnerMs = 10'000;
constexpr uint32_t kAthAttempts = 3;

// Points into the caller's arrays and owns nothing, which is why const methods can write through
// it. Both arrays need TULM_CABLE_PAIRS entries. Begin assumes a good cable, and NoteFault takes
// that back pair by pair; neither touches the distances.
struct FINDINGS {
    void Begin() const {
        std::fill_n(Statuses, TULM_CABLE_PAIRS, TULM_CABLE_GOOD);
        *Good = true;
    }
    void NoteFault(uint32_t pair, uint32_t status) const {
        Statuses[pair] = status;
        *Good = false;
    }

    uint32_t* Statuses;
    uint32_t* Distances;
    bool* Good;
};

// Frames a tester with adapter resets, so the second one follows whatever the run returned. Good
// is false from the outset, because a run can end before it calls Begin.
bool BetweenResets(const TULM_ADAPTER_NODE* adapter, bool (*run)(IEEE_PLAYER&, const FINDINGS&),
                   const FINDINGS& findings) {
    *findings.Good = false;
    IEEE_PLAYER phy{adapter->VekHandle};
    (void)VekResetAdapter(phy.Handle);
    const bool valid = run(phy, findings);
    (void)VekResetAdapter(phy.Handle);
    return valid;
}

bool Fails(const char* line) {
    Trace(line);
    return false;
}

// Blocks for 10 seconds and returns false, so that a caller can end with it in one line.
bool WaitsForPartner() {
    Trace(
        "The TDR test results were invalid, delaying 10 seconds for link to stabilize at the link "
        "partner");
    VekDelayMilliseconds(kPartnerMs);
    return false;
}

// The second argument holds the bits to clear in the diagnostics register, and these differ
// between the two LSI testers. Standby is polled for up to 10 seconds.
bool EnterStandby(IEEE_PLAYER& phy, uint32_t diagnostics_off) {
    phy.Play({Clear(LSI_DIAGNOSTICS, diagnostics_off), kLsiAskForStandby});
    const WAIT wait = WaitForBits(phy, LSI_STATUS, LSI_STATUS_STANDBY, LSI_STATUS_STANDBY,
                                  kPairPolls, kPairPollUs);
    if (wait.Over) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Standby entered on attempt %d\n", wait.Pauses);
    }
    return wait.Over;
}

bool AnalyseLsiResult(IEEE_PLAYER& phy, uint32_t pass, const FINDINGS& findings) {
    const std::optional<uint32_t> result = phy.Read(LSI_RESULT);
    if (!result) return false;
    // Each read moves the register on to another pair, so the pair number is taken from the word
    // itself and not from the pass. For the same reason the register is read just once per call.
    const uint32_t pair = GetBits(*result, LSI_RESULT_PAIR);
    const uint32_t verdict = GetBits(*result, LSI_RESULT_VERDICT);
    findings.Distances[pair] = GetBits(*result, LSI_RESULT_DISTANCE);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Analysis pass %d of 4, looking at pair %d\n", pass, pair);
    if (verdict == LSI_INVALID) return Fails("Analysis says test was invalid");
    if (verdict == LSI_GOOD) {
        Trace("Analysis pair is good");
        findings.Statuses[pair] = TULM_CABLE_GOOD;
        return true;
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Analysis pair is %s at %d meters\n",
                  verdict == LSI_MISMATCH ? "mismatched" : "open/short", findings.Distances[pair]);
    findings.NoteFault(pair, verdict == LSI_MISMATCH ? TULM_CABLE_MISMATCH : TULM_CABLE_OPEN);
    return true;
}

bool RunLsiTester(IEEE_PLAYER& phy, const FINDINGS& findings) {
    // The result is not used here: this tester is started even if standby was not reached, unlike
    // the indirect one.
    EnterStandby(phy, 0x6000);
    const bool started = Takes(phy, Set(LSI_CONTROL, RUNNING | LSI_CONTROL_VALID));
    const WAIT wait = WaitForBits(phy, LSI_CONTROL, RUNNING, 0, kPairPolls, kPairPollUs);
    // Looks at the valid bit of the last reading before anything else. Without it the run ends in
    // the long wait, even if the tester has stopped running.
    if ((wait.Last & LSI_CONTROL_VALID) == 0) return WaitsForPartner();
    if (!wait.Over || !started) return Fails("The TDR test did not complete");

    findings.Begin();
    bool valid = true;
    for (uint32_t pass = 1; pass <= TULM_CABLE_PAIRS; ++pass) {
        // An invalid pair does not end the loop, since the remaining reads still deliver the other
        // pairs. The &= keeps the failure.
        valid &= AnalyseLsiResult(phy, pass, findings);
    }
    return valid;
}

bool ReadIndirect(IEEE_PLAYER& phy, uint32_t address, uint32_t* value) {
    // The read depends on the address having arrived; otherwise it would return the register
    // chosen before.
    return Takes(phy, Put(LSI_ADDRESS, address)) && ReadWord(phy, LSI_DATA, value);
}

bool AnalyseCode(uint32_t pair, PAIR_CODE code, const FINDINGS& findings) {
    if (code == CODE_INVALID || code == CODE_BUSY) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Analysis pair (%d) is %s\n", pair,
                      code == CODE_BUSY ? "busy" : "invalid");
        findings.Statuses[pair] = TULM_CABLE_TEST_ERROR;
        return false;
    }
    if (code == CODE_GOOD) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Analysis pair (%d) is well terminated\n", pair);
    } else if (code <= CODE_SHORT_TO_OTHER_PAIR) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Analysis pair (%d) is %s at %d meters\n", pair,
                      code == CODE_OPEN ? "open" : "short", findings.Distances[pair]);
        // Codes 0, 1 and 9 are dealt with above, so 2, 3 and 4 get here, and the last two count as
        // shorts.
        findings.NoteFault(pair, code == CODE_OPEN ? TULM_CABLE_OPEN : TULM_CABLE_SHORT);
    }
    return true;
}

bool RunIndirectLsiTester(IEEE_PLAYER& phy, const FINDINGS& findings) {
    if (!EnterStandby(phy, 0x2000)) return Fails("PHY can not enter standby mode.");
    // Without the address the start would go to whichever register was chosen before.
    if (!Takes(phy, Put(LSI_ADDRESS, LSI_AT_CONTROL)) || !Takes(phy, Set(LSI_DATA, CODED_START)) ||
        !WaitForBits(phy, LSI_DATA, CODED_BUSY, 0, kPairPolls, kPairPollUs).Over) {
        return Fails("The TDR test did not complete");
    }

    findings.Begin();
    uint32_t codes = 0;
    // One register holds the codes of all four pairs, while each distance has an address of its
    // own, from 0xBA1D for pair 0 to 0xBA20 for pair 3.
    if (!ReadIndirect(phy, LSI_AT_CODES, &codes)) return false;
    bool valid = true;
    for (uint32_t pair = 0; pair < TULM_CABLE_PAIRS; ++pair) {
        // Has to come before AnalyseCode, which prints the distance of a faulty pair.
        valid &= ReadIndirect(phy, LSI_AT_DISTANCES + pair, &findings.Distances[pair]);
        valid &= AnalyseCode(pair, CodeOf(codes, pair), findings);
    }
    return valid;
}

bool AttemptAthPair(IEEE_PLAYER& phy, uint32_t pair, uint32_t attempt, const FINDINGS& findings) {
    // The pair goes in beside the start bit, so pair 2 is started with 0x201.
    const uint32_t control = PutBits(ATH_CONTROL_RUNNING, ATH_CONTROL_PAIR, pair);
    const bool started = Takes(phy, Put(ATH_CONTROL, control));
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Control register %d\n", control);
    uint32_t result = 0;
    if (!started ||
        !WaitForBits(phy, ATH_CONTROL, ATH_CONTROL_RUNNING, 0, kPairPolls, kPairPollUs).Over ||
        !ReadWord(phy, ATH_RESULT, &result)) {
        return Fails("The TDR test did not complete, will try again");
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Status register %d\n", result);
    // The two status bits already are a TULM_CABLE_STATUS and need no translation. A result of
    // 0x114 is status 1, a short, at distance 20.
    const uint32_t status = GetBits(result, ATH_RESULT_STATUS);
    // Returning false makes RunAthTester try the pair again, after the 10 seconds of waiting.
    if (status == TULM_CABLE_TEST_ERROR) return WaitsForPartner();

    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Analysis pass %d of 3, looking at pair %d\n", attempt,
                  pair + 1);
    findings.Distances[pair] = GetBits(result, ATH_RESULT_DISTANCE);
    if (status == TULM_CABLE_GOOD) {
        Trace("Analysis pair is good");
        findings.Statuses[pair] = status;
    } else {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Analysis pair is %s at %d meters\n",
                      status == TULM_CABLE_OPEN ? "open" : "short", findings.Distances[pair]);
        findings.NoteFault(pair, status);
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Test completed for pair %d\n", pair + 1);
    return true;
}

// Unlike the LSI testers, this one measures pair by pair, with up to three attempts each. A pair
// that uses them up ends the run, and the statuses and distances not reached keep what the caller
// had put there.
bool RunAthTester(IEEE_PLAYER& phy, const FINDINGS& findings) {
    *findings.Good = true;
    for (uint32_t pair = 0; pair < TULM_CABLE_PAIRS; ++pair) {
        uint32_t attempt = 0;
        while (attempt < kAthAttempts && !AttemptAthPair(phy, pair, attempt, findings)) ++attempt;
        if (attempt < kAthAttempts) continue;
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "The TDR test didnot succeed for pair %d\n", pair);
        *findings.Good = false;
        return false;
    }
    return true;
}

}  // namespace

// Status in bits 14 and 13: 0x40A0 gives 2, an open pair, and 0x203D gives 1, a short.
uint32_t _TulmM88StatusOfWord(uint32_t word) { return GetBits(word, WORD_STATUS); }

bool _TulmM88PerformTdr(TULM_ADAPTER_NODE* adapter, uint32_t* words, bool* good) {
    ClearResults(words, good);
    IEEE_PLAYER phy{adapter->VekHandle};
    phy.Play(kM88Preparation);
    const bool started = Takes(phy, Put(M88_TESTER, RUNNING));
    // The wait comes first in the condition, so it takes place even if the start was lost. The
    // words are read only when the tester was started and has finished.
    const bool completed =
        WaitForM88(phy, M88_TESTER, RUNNING) && started && ReadM88Words(phy, words);
    *good = completed && AreWordsGood(words, WORD_ANY_STATUS);
    phy.Play({kPhyReset});
    return completed;
}

bool _TulmM88PerformTdrPage7(TULM_ADAPTER_NODE* adapter, uint32_t* words, bool* good) {
    ClearResults(words, good);
    IEEE_PLAYER phy{adapter->VekHandle};
    // If the register cannot be read, it is neither changed nor restored, since there would be no
    // value to go back to.
    const std::optional<uint32_t> power = phy.Read(PHY_POWER);
    if (power) phy.Write(PHY_POWER, *power & ~PHY_POWER_SMART_DOWN);
    const bool started = Takes(phy, Set(PAGE7_CONTROL, CODED_START));
    VekDelayMilliseconds(kStepMs);
    const bool completed =
        WaitForM88(phy, PAGE7_CONTROL, CODED_BUSY) && started && ReadPage7Words(phy, words);
    *good = completed && AreWordsGood(words, WORD_ANY_STATUS);
    phy.Play({kPhyReset});
    // Writes back the whole value read at the start instead of setting the bit, so smart power
    // down stays off if it was off before.
    if (power) phy.Write(PHY_POWER, *power);
    return completed;
}

// The strictest of the word testers: the control register must also declare the data valid, and
// any bit below RUNNING in a word makes the cable bad.
bool _TulmK30xPerformTdrPage5(TULM_ADAPTER_NODE* adapter, uint32_t* words, bool* good) {
    ClearResults(words, good);
    IEEE_PLAYER phy{adapter->VekHandle};
    const bool started = StartOnPage5(phy, PAGE5_CONTROL);
    const bool completed = HasValidData(WaitOnPage5(phy, PAGE5_CONTROL)) && started &&
                           ReadWords(phy, PAGE5_WORDS, words);
    *good = completed && AreWordsGood(words, WORD_ANY_FINDING);
    phy.Play({kPhyReset});
    return completed;
}

// The first word doubles as the control register, so the words can be read only after RUNNING has
// cleared. Bit 14 belongs to the status of pair 0 here, so there is no check for valid data as on
// page 5.
bool _TulmK30xPerformTdrK390(TULM_ADAPTER_NODE* adapter, uint32_t* words, bool* good) {
    ClearResults(words, good);
    IEEE_PLAYER phy{adapter->VekHandle};
    const bool started = StartOnPage5(phy, K390_WORDS);
    VekDelayMilliseconds(kStepMs);
    const bool completed =
        WaitOnPage5(phy, K390_WORDS).Over && started && ReadWords(phy, K390_WORDS, words);
    *good = completed && AreWordsGood(words, WORD_ANY_STATUS);
    phy.Play({kPhyReset});
    return completed;
}

bool _TulmPymLsiPerformTdrCheck(TULM_ADAPTER_NODE* adapter, uint32_t* statuses, uint32_t* distances,
                                bool* good) {
    return BetweenResets(adapter, RunLsiTester, {statuses, distances, good});
}

bool _TulmPymLsiPerformTdrCheckIndirect(TULM_ADAPTER_NODE* adapter, uint32_t* statuses,
                                        uint32_t* distances, bool* good) {
    return BetweenResets(adapter, RunIndirectLsiTester, {statuses, distances, good});
}

bool _TulmPymAthPerformTdrCheck(TULM_ADAPTER_NODE* adapter, uint32_t* statuses, uint32_t* distances,
                                bool* good) {
    return BetweenResets(adapter, RunAthTester, {statuses, distances, good});
}
