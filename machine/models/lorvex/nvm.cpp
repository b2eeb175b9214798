// The configuration memory. V128 and V129 have a serial EEPROM, whose lines are lent to one
// function at a time; later ones a shadow RAM that is committed to the flash. The word registers
// reach both.
#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "machine/models/lorvex/controller.h"
#include "machine/models/lorvex/flash.h"
#include "machine/models/lorvex/lorvex_model.h"
#include "machine/parts/serial_eeprom.h"

namespace lorvex_model {
namespace {

// Keeps the configuration words of a controller and offers them to the host over serial lines or
// word registers. One NVM object on the controller serves its functions, and ReadNvm and WriteNvm
// work on the same cells whether these are a mapped EEPROM image or the shadow RAM. Create sets up
// the storage from the device's settings, Arbitrate lends the serial lines, and StartCommit copies
// the shadow RAM to the flash. Steps along these paths ask StepFails, through which a test can
// make one of them hang or be refused.
constexpr uint32_t EEPROM_CONTROL = 0x10010;
constexpr uint32_t MOVED_EEPROM_CONTROL = 0x15FF8;
constexpr uint32_t COMMIT_DONE = Bit(26);
constexpr uint32_t SECOND_BANK = Bit(25);
constexpr uint32_t COMMIT = Bit(23);
constexpr BITS SIZE_CODE = {14, 11};
constexpr uint32_t WIDE_ADDRESS = Bit(10);
constexpr uint32_t LOAD_DONE = Bit(9);
constexpr uint32_t PRESENT = Bit(8);
constexpr uint32_t GRANT = Bit(7);
constexpr uint32_t REQUEST = Bit(6);
constexpr uint32_t OUTPUT = Bit(3);
constexpr uint32_t INPUT = Bit(2);
constexpr uint32_t DESELECT = Bit(1);
constexpr uint32_t CLOCK = Bit(0);
// ReadControl works these bits out afresh, so they must not be stored from a host's write.
constexpr uint32_t NOT_WRITABLE = COMMIT_DONE | SECOND_BANK | COMMIT | BITS{14, 7}.Mask() | OUTPUT;

constexpr uint32_t WORD_READ = 0x10014;
constexpr uint32_t WORD_WRITE = 0x10018;
constexpr BITS WORD_DATA = {31, 16};
constexpr BITS WORD_ADDRESS = {15, 2};
constexpr uint32_t WORD_DONE = Bit(1);
constexpr uint32_t WORD_START = Bit(0);

constexpr uint64_t kWordUs = 3;
constexpr uint64_t kCommitUs = 20 * MILLISECOND;
constexpr uint32_t kFewestWords = 128;
constexpr uint32_t kMostWords = 0x8000;
constexpr uint32_t kFewestFlashKb = 64;
constexpr uint32_t kMostFlashKb = 8192;

struct NVM {
    MACHINE_SERIAL_EEPROM Part;  // with a shadow RAM only its Cells count
    // Null while the lines are free.
    FUNCTION* Owner = nullptr;   // of the serial lines

    // The flash begins with two banks of the shadow RAM's size; a commit writes both.
    uint8_t* Flash = nullptr;
    uint32_t FlashBytes = 0;
    std::vector<uint8_t> ShadowRam;
    bool SecondBank = false;
    // In the future while a commit runs, NEVER when it hangs, and otherwise the commit counts as
    // done.
    uint64_t CommitDoneAt = 0;

    uint32_t StepsToFailure = 0;
    bool Failed = false;
    bool RefusesGrant = false;
};

// Held by the controller and not by the function, since its functions share one memory.
NVM& NvmOf(FUNCTION& function) { return function.Controller->State.Of<NVM>(); }

bool IsSerial(const FUNCTION& function) { return TypeOf(function) <= V129; }

bool StepFails(NVM& nvm) {
    // 0 means that nothing is armed; 1 makes the next step fail. The count then stays at 0, so one
    // arming fails one step.
    if (nvm.StepsToFailure == 0 || --nvm.StepsToFailure != 0) return false;
    return nvm.Failed = true;
}

BYTES Word(uint32_t word) { return {2 * word, 2}; }

void TakeLinesBack(NVM& nvm, const FUNCTION& function) {
    // A function that does not own the lines must not disturb the one that does. For the owner,
    // the part is also deselected, which ends a command left half sent.
    if (nvm.Owner != &function) return;
    nvm.Owner = nullptr;
    MachineSerialEepromSetPins(&nvm.Part, true, false, false);
}

// A request that found the lines taken is granted when its function looks again.
void Arbitrate(NVM& nvm, FUNCTION& function, uint32_t control) {
    if (!(control & REQUEST)) return TakeLinesBack(nvm, function);
    // The owner also returns here, so its repeated writes while it clocks bits do not count as
    // steps to a failure.
    if (nvm.Owner != nullptr || !IsSerial(function)) return;
    // A grant has two steps that can fail: the first refuses the lines for good, the second grants
    // them but leaves the part busy for ever.
    if (StepFails(nvm)) nvm.RefusesGrant = true;
    if (nvm.RefusesGrant || IsHeldByAnotherAgent(function, "nvm")) return;
    if (StepFails(nvm)) nvm.Part.Cells.BusyUntil = NEVER;
    nvm.Owner = &function;
}

uint32_t ReadControl(FUNCTION& function, uint32_t offset) {
    NVM& nvm = NvmOf(function);
    uint32_t value = Cell(function, offset);
    // Arbitrating on a read as well lets a waiting function obtain the lines by polling, without
    // writing REQUEST again.
    Arbitrate(nvm, function, value);
    // The code is the binary logarithm of the words less 6: 128 words give 1 and 8192 give 7. This
    // is why Create insists on a power of two.
    value |= PRESENT | LOAD_DONE | SIZE_CODE.With(std::countr_zero(nvm.Part.Cells.Words) - 6);
    if (nvm.Part.AddressBits == 16) value |= WIDE_ADDRESS;
    if (nvm.Owner == &function) value |= GRANT;
    // The line reads high for a function that does not own it.
    if (nvm.Owner != &function || MachineSerialEepromOutput(&nvm.Part)) value |= OUTPUT;
    if (nvm.SecondBank) value |= SECOND_BANK;
    if (nvm.CommitDoneAt <= MachineTime()) value |= COMMIT_DONE;
    return value;
}

void StartCommit(NVM& nvm, FUNCTION& function) {
    // A commit is ignored on a serial part and while another one is under way.
    if (IsSerial(function) || nvm.CommitDoneAt > MachineTime()) return;
    // The copy is made at once and only its completion is delayed by 20 ms. A failed commit copies
    // nothing and does not report its end.
    nvm.CommitDoneAt = StepFails(nvm) ? NEVER : MachineTime() + kCommitUs;
    if (nvm.CommitDoneAt != NEVER) CommitShadowRam(function);
}

void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    NVM& nvm = NvmOf(function);
    Cell(function, offset) = value & ~NOT_WRITABLE;
    // Looks at the written value, as COMMIT has already been masked out of the cell.
    if (value & COMMIT) StartCommit(nvm, function);
    Arbitrate(nvm, function, value);
    if (nvm.Owner != &function) return;
    MachineSerialEepromSetPins(&nvm.Part, value & DESELECT, value & CLOCK, value & INPUT);
}

// The controller waits for a write of the serial part that is under way.
void StartWordAccess(FUNCTION& function, uint32_t offset, uint32_t value) {
    if (!(value & WORD_START)) return;
    // DONE is cleared before the failure check, so a failed access leaves the host waiting for it.
    Cell(function, offset) = value & ~WORD_DONE;
    NVM& nvm = NvmOf(function);
    // Waits for whichever is later, the end of the part's own write or now, and then adds 3 us for
    // the word.
    const uint64_t free_at = std::max(nvm.Part.Cells.BusyUntil, MachineTime());
    if (StepFails(nvm) || free_at == NEVER) return;
    After(function, free_at - MachineTime() + kWordUs, [&function, offset, value] {
        const uint32_t word = WORD_ADDRESS.Of(value);
        if (offset == WORD_WRITE) WriteNvm(function, word, WORD_DATA.Of(value));
        // Both registers end with the word as it now stands. Starting a read of word 5 with 0x15
        // yields 0xABCD'0016 if the word is 0xABCD.
        Cell(function, offset) =
            WORD_DATA.With(ReadNvm(function, word)) | WORD_ADDRESS.With(word) | WORD_DONE;
    });
}

void FillAtFactory(MACHINE_DEVICE* device, uint8_t* bytes, size_t size) {
    FUNCTION& function = FunctionOf(device);
    std::vector<uint16_t> words(NvmWords(function));
    FillNvmAtFactory(function, words);
    std::memset(bytes, 0xFF, size);
    // Types with a shadow RAM get two identical banks, and the modulo below starts the words over
    // for the second. Bytes behind the copies stay erased unless FillFlashAtFactory sets them.
    const uint32_t copies = IsSerial(function) ? 1 : 2;
    for (uint32_t i = 0; i < copies * words.size(); i++) {
        Put(bytes, Word(i), words[i % words.size()]);
    }
    if (!IsSerial(function)) FillFlashAtFactory(function, words, {bytes, size});
}

void LeaveErased(MACHINE_DEVICE* device, uint8_t* bytes, size_t size) {
    std::memset(bytes, 0xFF, size);
}

bool Create(FUNCTION& function) {
    // The memory is shared, so only the controller's first function may build it.
    if (!IsFirst(function)) return true;
    MACHINE_DEVICE* device = function.Device;
    const uint32_t words = MachineNumberSetting(
        device, "words", TypeOf(function) == V344 ? 0x800 : 0x2000, kMostWords);
    // Counted in words, which is why half the largest page is the limit here and the size is
    // doubled when it is stored.
    const uint32_t page = MachineNumberSetting(device, "page", words <= 256 ? 4 : 32,
                                               MACHINE_EEPROM_LARGEST_PAGE / 2);
    if (words < kFewestWords || !std::has_single_bit(words) || !std::has_single_bit(page)) {
        return MachineRefuse("words and page are powers of two, words from 128 on") != nullptr;
    }
    const uint32_t flash_kb =
        MachineNumberSetting(device, "flash", IsSerial(function) ? 512 : 2048, kMostFlashKb);
    // Two banks of 2 * words bytes must fit: 0x2000 words need 32 KB, while 0x8000 need 128 KB and
    // are refused with a flash of 64.
    if (flash_kb < kFewestFlashKb || !std::has_single_bit(flash_kb) ||
        (!IsSerial(function) && flash_kb * 1024 < 4 * words)) {
        return MachineRefuse("flash is a power of two from 64 on, and holds two banks") != nullptr;
    }

    NVM& nvm = NvmOf(function);
    nvm.FlashBytes = flash_kb * 1024;
    nvm.Part.AddressBits = words <= 256 ? 8 : 16;
    nvm.Part.PageBytes = 2 * page;
    nvm.Part.Cells.Words = words;
    if (IsSerial(function)) {
        nvm.Part.Cells.Bytes = MachineMapImage(device, "eeprom", 2 * words, FillAtFactory);
        nvm.Flash = MachineMapImage(device, "image", nvm.FlashBytes, LeaveErased);
        return nvm.Part.Cells.Bytes != nullptr && nvm.Flash != nullptr;
    }
    nvm.ShadowRam.resize(2 * words);
    // Points into the vector's own storage, so ShadowRam must not be resized after this.
    nvm.Part.Cells.Bytes = nvm.ShadowRam.data();
    nvm.Flash = MachineMapImage(device, "image", nvm.FlashBytes, FillAtFactory);
    return nvm.Flash != nullptr;
}

void Reset(FUNCTION& function, RESET kind) {
    NVM& nvm = NvmOf(function);
    TakeLinesBack(nvm, function);
    // Only power-on reloads the shadow RAM, and uncommitted changes are lost then. Other resets
    // keep them. The first bank will do, because a commit writes the same words to both.
    if (kind == RESET::POWER && IsFirst(function) && !IsSerial(function)) {
        std::copy_n(nvm.Flash, nvm.ShadowRam.size(), nvm.ShadowRam.begin());
    }
}

// The two registers are neighbours and share a handler, which tells them apart by offset.
constexpr REGISTER kWordRegisters[] = {
    {.Offset = WORD_READ, .Count = 2, .PowerOnValue = WORD_DONE, .Write = StartWordAccess},
};

constexpr REGISTER kControlRegister[] = {
    {.Offset = EEPROM_CONTROL,
     .PowerOnValue = DESELECT,
     .Read = ReadControl,
     .Write = WriteControl},
};

constexpr REGISTER kMovedControlRegister[] = {
    {.Offset = MOVED_EEPROM_CONTROL,
     .PowerOnValue = DESELECT,
     .Read = ReadControl,
     .Write = WriteControl},
};

}  // namespace

uint32_t NvmWords(FUNCTION& function) { return NvmOf(function).Part.Cells.Words; }

uint32_t FlashBytes(const FUNCTION& function) {
    return function.Controller->State.Of<NVM>().FlashBytes;
}

uint8_t* FlashCells(FUNCTION& function) { return NvmOf(function).Flash; }

bool IsSecondBankActive(FUNCTION& function) { return NvmOf(function).SecondBank; }

uint16_t ReadNvm(FUNCTION& function, uint32_t word) {
    const MACHINE_EEPROM& cells = NvmOf(function).Part.Cells;
    // An address beyond the end wraps around: with 8192 words, word 8193 is word 1.
    return Get(cells.Bytes, Word(word % cells.Words));
}

void WriteNvm(FUNCTION& function, uint32_t word, uint16_t value) {
    const MACHINE_EEPROM& cells = NvmOf(function).Part.Cells;
    Put(cells.Bytes, Word(word % cells.Words), value);
}

void CommitShadowRam(FUNCTION& function) {
    NVM& nvm = NvmOf(function);
    std::ranges::copy(nvm.ShadowRam, nvm.Flash + nvm.ShadowRam.size());
    std::ranges::copy(nvm.ShadowRam, nvm.Flash);
    // The active bank changes with each commit, so a driver can tell from the bit that one took
    // place.
    nvm.SecondBank = !nvm.SecondBank;
}

extern const TOPIC kNvmTopic = {.Registers = kWordRegisters, .Create = Create, .Reset = Reset};
extern const TOPIC kEepromControlTopic = {.Registers = kControlRegister};
extern const TOPIC kMovedEepromControlTopic = {.Registers = kMovedControlRegister};

}  // namespace lorvex_model

using namespace lorvex_model;

uint32_t LorvexModelNvmWords(MACHINE_DEVICE* device) { return NvmWords(ENTRY(device).Function); }

uint16_t LorvexModelNvmWord(MACHINE_DEVICE* device, uint32_t word) {
    return ReadNvm(ENTRY(device).Function, word);
}

void LorvexModelSetNvmWord(MACHINE_DEVICE* device, uint32_t word, uint16_t value) {
    WriteNvm(ENTRY(device).Function, word, value);
}

uint16_t LorvexModelNvmChecksum(MACHINE_DEVICE* device) {
    const ENTRY entry(device);
    std::vector<uint16_t> words(NvmWords(entry.Function));
    for (uint32_t i = 0; i < words.size(); i++) words[i] = ReadNvm(entry.Function, i);
    return ChecksumOf(TypeOf(entry.Function), words);
}

uint16_t LorvexModelCommittedWord(MACHINE_DEVICE* device, uint32_t word) {
    const ENTRY entry(device);
    // A serial part has no commit; what is written to its cells already counts as kept.
    if (IsSerial(entry.Function)) return ReadNvm(entry.Function, word);
    return Get(NvmOf(entry.Function).Flash, Word(word % NvmWords(entry.Function)));
}

bool LorvexModelFailNvmStep(MACHINE_DEVICE* device, uint32_t n) {
    const ENTRY entry(device);
    NVM& nvm = NvmOf(entry.Function);
    nvm.StepsToFailure = n;
    nvm.RefusesGrant = false;
    // Releases what an earlier failure left hanging, so that the controller can be used again
    // without a reset. Times that are not NEVER are left as they are.
    if (nvm.Part.Cells.BusyUntil == NEVER) nvm.Part.Cells.BusyUntil = 0;
    if (nvm.CommitDoneAt == NEVER) nvm.CommitDoneAt = 0;
    Cell(entry.Function, WORD_WRITE) |= WORD_DONE;
    // Tells whether the failure armed before this call took place, and forgets it.
    return std::exchange(nvm.Failed, false);
}
