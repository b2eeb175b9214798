/*
 * Plays the cable testers of several PHY families by watching register traffic. AfterPhyWrite
 * hands each write to the watcher for the tester's kind, which recognises a start and, through
 * Start, stores the registers' future values with a time. BeforePhyRead copies them into the PHY
 * at the first read after that time, so a driver that polls sees the run end. Two kinds differ:
 * YAL answers within the write itself, and PULSE sends its result as received frames. The verdicts
 * and distances come from the cable described in CABLE_TESTER.
 */
#include "machine/models/dovra/cable_tester.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "machine/models/dovra/traffic.h"

namespace dovra_model {
namespace {

using enum DOVRA_MODEL_PAIR;

constexpr uint32_t PAIRS = 4;
constexpr uint16_t RUNNING = Bit(15);
constexpr uint16_t VALID = Bit(14);
// Both bits must be written together to start a coded test; one alone does nothing.
constexpr uint16_t CODED_START = Bit(15) | Bit(10);
constexpr uint16_t CODED_BUSY = Bit(11);

constexpr uint32_t PHY_CONTROL = 0;
constexpr uint16_t CONTROL_RESET = Bit(15);
constexpr uint32_t PAGE_SELECT = MachinePhyPlace(DOVRA_MODEL_PAGE_SELECTS, 22);

constexpr uint32_t PAGE_5_WORDS = MachinePhyPlace(5, 16);
constexpr uint32_t PAGE_5_CONTROL = MachinePhyPlace(5, 23);
constexpr uint32_t PAGE_7_WORDS = MachinePhyPlace(7, 16);
constexpr uint32_t PAGE_7_CODES = MachinePhyPlace(7, 20);
constexpr uint32_t PAGE_7_CONTROL = MachinePhyPlace(7, 21);

constexpr uint32_t LSI_MODE = 18;
constexpr uint16_t LSI_MODE_STANDBY = Bit(2);
constexpr uint32_t LSI_STATUS = 26;
constexpr uint16_t LSI_STATUS_STANDBY = Bit(15);
constexpr uint32_t LSI_CONTROL = 30;
constexpr uint32_t LSI_RESULT = 31;
constexpr uint32_t INDIRECT_CONTROL = MachinePhyPlace(DOVRA_MODEL_DEBUG_WINDOW, 0xBA1B);
constexpr uint32_t INDIRECT_CODES = INDIRECT_CONTROL + 1;
constexpr uint32_t INDIRECT_DISTANCES = INDIRECT_CONTROL + 2;

constexpr uint32_t ATH_CONTROL = 22;
constexpr uint16_t ATH_RUNNING = Bit(0);
constexpr BITS ATH_PAIR = {9, 8};
constexpr uint32_t ATH_RESULT = 28;

constexpr uint32_t YAL_CROSSOVER = 28;
constexpr uint16_t YAL_OTHER_PAIR = Bit(6);
constexpr uint32_t YAL_TESTER = 29;
constexpr uint16_t YAL_START = 0xA000;

// Splits a flat offset into a page and one of its 32 registers: 0xB9 is page 5, register 25.
constexpr uint32_t OvqPlace(uint32_t offset) { return MachinePhyPlace(offset >> 5, offset & 31); }
constexpr uint32_t PULSE = OvqPlace(0xB9);
constexpr uint16_t PULSE_ARMED = Bit(0);
constexpr BITS PULSE_PAIR = {6, 5};
constexpr uint32_t RESTART = OvqPlace(0x1F33);
constexpr uint16_t RESTART_GO = 2;
constexpr uint32_t STATE = OvqPlace(0x1FB6);
constexpr uint16_t STATE_READY = 0x7000;
constexpr uint32_t SAMPLER = OvqPlace(0x4010);
constexpr uint16_t SAMPLER_HELD = Bit(7);
constexpr uint32_t SOURCE = OvqPlace(0x4012);
constexpr uint16_t SOURCE_CABLE = 0xA000;

// The testers of the M88 kind take longer than their drivers sleep before they begin to poll.
constexpr uint64_t kSlowRunUs = 4250 * MILLISECOND;
// For the kinds other than the M88 family and page 7; YAL needs no time at all.
constexpr uint64_t kQuickRunUs = 30 * MILLISECOND;

// By DOVRA_MODEL_PAIR.
constexpr uint16_t kTwoBitVerdicts[] = {0, 1, 2, 0, 3, 3};
// Four bits for each pair, packed by Codes.
constexpr uint16_t kCodes[] = {1, 3, 2, 1, 0, 9};
constexpr uint16_t kLsiVerdicts[] = {0, 2, 2, 1, 3, 3};
constexpr uint16_t kYalVerdicts[] = {0, 2, 1, 0, 3, 3};
// What SendReflection adds to one sample, so the sign tells the kinds of fault apart and 0 leaves
// the trace flat.
constexpr int kReflections[] = {0, -120, 100, 10, 0, 0};

uint16_t& Stored(CABLE_TESTER& tester, uint32_t place) { return tester.Phy->Registers[place]; }

// The array type demands six entries, one for each state, so a table that is too short does not
// compile.
template <typename T>
T OfPair(const T (&table)[6], const CABLE_TESTER& tester, uint32_t pair) {
    return table[static_cast<uint32_t>(tester.Cable.Pairs[pair].State)];
}

uint16_t Metres(const CABLE_TESTER& tester, uint32_t pair) {
    return tester.Cable.Pairs[pair].Metres;
}

// Turns metres into the tester's steps, rounded up; a pair whose verdict is 0 has no distance. At
// 50 m, (50 + 28.751) / 0.8018 is 98.2, hence 99.
uint16_t Steps(const CABLE_TESTER& tester, uint32_t pair, double offset = 28.751) {
    if (OfPair(kTwoBitVerdicts, tester, pair) == 0) return 0;
    return std::ceil((Metres(tester, pair) + offset) / 0.8018);
}

// Verdict in bits 14 and 13, steps below: verdict 1 at 50 m gives 0x2000 | 99 = 0x2063.
uint16_t M88Word(const CABLE_TESTER& tester, uint32_t pair) {
    return OfPair(kTwoBitVerdicts, tester, pair) << 13 | Steps(tester, pair);
}

// Steps whose low four bits are 0 would stand for a good pair.
uint16_t Ec022Word(const CABLE_TESTER& tester, uint32_t pair) {
    // At 4 m this gives 16, which is reported as 17.
    const uint16_t steps = Steps(tester, pair, 8.751);
    const bool open = tester.Cable.Pairs[pair].State == OPEN;
    return open << 15 | (steps != 0 && steps % 16 == 0 ? steps + 1 : steps);
}

uint16_t Codes(const CABLE_TESTER& tester) {
    uint16_t codes = 0;
    // The first pair takes the lowest four bits: if it has state 1 and the others state 0, the
    // codes are 0x1113.
    for (uint32_t pair = 0; pair < PAIRS; ++pair) codes |= OfPair(kCodes, tester, pair) << 4 * pair;
    return codes;
}

bool HasInvalidPair(const CABLE_TESTER& tester) {
    // Relies on INVALID and whatever follows it being the last states of the enumeration.
    return std::ranges::any_of(tester.Cable.Pairs, [](auto pair) { return pair.State >= INVALID; });
}

// Replaces the results of an earlier run, finished or not. A tester that hangs gets a time that
// never comes, so its registers stay as the start left them.
void Start(CABLE_TESTER& tester, uint64_t time, std::map<uint32_t, uint16_t> results) {
    tester.Results = std::move(results);
    tester.ReadyAt = tester.Cable.TesterHangs ? UINT64_MAX : MachineTime() + time;
    tester.ResultsRead = 0;
}

// Must follow Start, which would throw these entries away.
void AddWords(CABLE_TESTER& tester, uint32_t first, uint32_t stride, auto word) {
    for (uint32_t pair = 0; pair < PAIRS; ++pair) {
        tester.Results[first + stride * pair] = word(tester, pair);
    }
}

void WatchM88(CABLE_TESTER& tester, uint32_t place, uint16_t value) {
    // Only after a test does the reset put the page select back to 0 and drop results that are
    // still due.
    if (place == PHY_CONTROL && (value & CONTROL_RESET) && tester.HasPageSelect) {
        Stored(tester, PAGE_SELECT) = 0;
        tester.Forget();
    }
    if (place != M88_CABLE_TESTER || !(value & RUNNING)) return;
    Start(tester, kSlowRunUs, {});
    // The stride is one page, so each pair's word is register 28 of its own page, and the driver
    // picks a pair through the page select.
    AddWords(tester, M88_CABLE_TESTER, MachinePhyPlace(1, 0), M88Word);
    tester.HasPageSelect = true;
}

void WatchPage7(CABLE_TESTER& tester, uint32_t place, uint16_t value) {
    if (place != PAGE_7_CONTROL || (value & CODED_START) != CODED_START) return;
    // The busy bit stays until the result 0 for this register replaces it.
    Stored(tester, place) |= CODED_BUSY;
    Start(tester, kSlowRunUs, {{place, 0}, {PAGE_7_CODES, Codes(tester)}});
    // Steps has a default argument, which a plain function pointer would lose; hence the lambda.
    AddWords(tester, PAGE_7_WORDS, 1, [](auto& t, uint32_t pair) { return Steps(t, pair); });
}

void WatchPage5(CABLE_TESTER& tester, uint32_t place, uint16_t value) {
    // The K390 is started through the register that later holds the first pair's word; the other
    // two have a control register of their own.
    const uint32_t control = tester.Kind == TESTER_KIND::K390 ? PAGE_5_WORDS : PAGE_5_CONTROL;
    if (place != control || !(value & RUNNING)) return;
    Start(tester, kSlowRunUs, {{place, HasInvalidPair(tester) ? 0 : VALID}});
    AddWords(tester, PAGE_5_WORDS, 1, tester.Kind == TESTER_KIND::EC022 ? Ec022Word : M88Word);
}

void WatchLsi(CABLE_TESTER& tester, uint32_t place, uint16_t value) {
    // Standby is reported at once, without a run.
    if (place == LSI_MODE && (value & LSI_MODE_STANDBY)) {
        Stored(tester, LSI_STATUS) |= LSI_STATUS_STANDBY;
    }
    if (tester.Kind == TESTER_KIND::LSI) {
        // Only the control register changes at the end; the distances are made one by one in
        // BeforePhyRead.
        if (place == LSI_CONTROL && (value & RUNNING)) Start(tester, kQuickRunUs, {{place, VALID}});
    } else if (place == INDIRECT_CONTROL && (value & CODED_START) == CODED_START) {
        Stored(tester, place) |= CODED_BUSY;
        Start(tester, kQuickRunUs, {{place, 0}, {INDIRECT_CODES, Codes(tester)}});
        AddWords(tester, INDIRECT_DISTANCES, 1, Metres);
    }
}

void WatchAth(CABLE_TESTER& tester, uint32_t place, uint16_t value) {
    if (place != ATH_CONTROL || !(value & ATH_RUNNING)) return;
    // Tests only the pair named in the written value, so a driver starts it once for each pair.
    // Verdict 2 at 50 m gives 0x0232.
    const uint32_t pair = ATH_PAIR.Of(value);
    const uint16_t result = OfPair(kTwoBitVerdicts, tester, pair) << 8 | Metres(tester, pair);
    Start(tester, kQuickRunUs, {{place, value & ~ATH_RUNNING}, {ATH_RESULT, result}});
}

void WatchYal(CABLE_TESTER& tester, uint32_t place, uint16_t value) {
    if (place != YAL_TESTER || value != YAL_START) return;
    const uint32_t pair = Stored(tester, YAL_CROSSOVER) & YAL_OTHER_PAIR ? 1 : 0;
    // Rounds up to units of 0.8 m: 50 m gives 5079 / 80 = 63. The result replaces the start value
    // at once.
    Stored(tester, place) =
        OfPair(kYalVerdicts, tester, pair) << 9 | (Metres(tester, pair) * 100 + 79) / 80;
}

// A short frame of idle bytes, then one with marker, DC level and samples. An invalid pair has no
// marker.
void SendReflection(CABLE_TESTER& tester, uint32_t pair) {
    constexpr uint8_t kDcLevel = 3, kMarker = 0x7F;
    constexpr uint32_t kMarkerAt = 20, kSamplesAt = kMarkerAt + 19, kSamples = 251;
    std::vector<uint8_t> frame(SHORTEST_FRAME, kDcLevel);
    ReceiveFrame(*tester.Port, frame, false);

    frame.resize(kSamplesAt + kSamples, kDcLevel);
    if (tester.Cable.Pairs[pair].State < INVALID) frame[kMarkerAt] = kMarker;
    // At 50 m this is 2 + 62 = 64, so the changed byte is at 39 + 64 = 103 of the 290.
    const uint32_t sample = 2 + std::ceil(Metres(tester, pair) / 0.8144);
    // The byte wraps: 3 - 120 is stored as 139, which a reader of signed samples sees as -117.
    frame[kSamplesAt + sample] += OfPair(kReflections, tester, pair);
    ReceiveFrame(*tester.Port, frame, false);
}

void WatchPulse(CABLE_TESTER& tester, uint32_t place, uint16_t value) {
    if (place == RESTART && value == RESTART_GO) Start(tester, kQuickRunUs, {{STATE, STATE_READY}});
    // The pulse goes out when the sampler is released, not when it is armed. STATE becomes ready
    // only through BeforePhyRead, so the driver must have read a register after the restart has
    // run its time.
    if (place != SAMPLER || (value & SAMPLER_HELD) || Stored(tester, STATE) != STATE_READY) return;
    const uint16_t pulse = Stored(tester, PULSE);
    const uint32_t pair = PULSE_PAIR.Of(pulse);
    // Source and pulse must name the same pair: for pair 2 the source has to read 0xA800.
    if (!(pulse & PULSE_ARMED) || Stored(tester, SOURCE) != (SOURCE_CABLE | pair << 10)) return;
    // Each arming is good for one reflection.
    Stored(tester, PULSE) &= ~PULSE_ARMED;
    SendReflection(tester, pair);
}

}  // namespace

void BeforePhyRead(CABLE_TESTER& tester, uint32_t place) {
    // Empty results mean that no run is pending; clearing them after the copy keeps later reads
    // from overwriting what the driver has written since.
    if (!tester.Results.empty() && MachineTime() >= tester.ReadyAt) {
        for (const auto& [at, value] : tester.Results) Stored(tester, at) = value;
        tester.Results.clear();
    }
    // The control register equals VALID only once a run has ended, so earlier reads do not use up
    // a pair.
    if (tester.Kind == TESTER_KIND::LSI && place == LSI_RESULT &&
        Stored(tester, LSI_CONTROL) == VALID) {
        // Successive reads give pairs 3, 2, 1, 0 and then 3 again; Start begins the count anew.
        const uint32_t pair = PAIRS - 1 - tester.ResultsRead++ % PAIRS;  // pair D comes first
        // The pair's number is in the lowest bits: verdict 2 at 50 m on pair 3 gives 0x80CB.
        Stored(tester, place) =
            OfPair(kLsiVerdicts, tester, pair) << 14 | Metres(tester, pair) << 2 | pair;
    }
}

// Expects the value to be in the register already, as some watchers add bits to it there.
void AfterPhyWrite(CABLE_TESTER& tester, uint32_t place, uint16_t value) {
    switch (tester.Kind) {
        case TESTER_KIND::M88:
            return WatchM88(tester, place, value);
        case TESTER_KIND::PAGE_7:
            return WatchPage7(tester, place, value);
        case TESTER_KIND::K273:
        case TESTER_KIND::K390:
        case TESTER_KIND::EC022:
            return WatchPage5(tester, place, value);
        case TESTER_KIND::LSI:
        case TESTER_KIND::INDIRECT_LSI:
            return WatchLsi(tester, place, value);
        case TESTER_KIND::ATH:
            return WatchAth(tester, place, value);
        case TESTER_KIND::YAL:
            return WatchYal(tester, place, value);
        case TESTER_KIND::PULSE:
            return WatchPulse(tester, place, value);
    }
}

}  // namespace dovra_model
