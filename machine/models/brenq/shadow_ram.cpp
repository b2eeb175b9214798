/*
 * Serves the NVM's shadow RAM out of two flash banks and one private copy. Reads take the current
 * flash bank until a write or a save detaches the copy, which then answers until the next save or
 * a reset of firmware level or above. The register pair moves one 16-bit word per command, at once
 * or after a set latency. SaveShadowRam writes the copy into the bank not in use and moves the
 * mark. All of it shares the controller's SHADOW_RAM, whose flash pointer Reset must have filled
 * first.
 */
#include "machine/models/brenq/shadow_ram.h"

#include <cstring>

#include "machine/models/brenq/flash.h"

namespace brenq_model {
namespace {

constexpr uint32_t NVM_STATE = 0xB'6100;
constexpr uint32_t NVM_LOADED = Bit(25) | Bit(0);
constexpr BITS NVM_SIZE = {7, 5};  // 512 words times two to this power

constexpr uint32_t WORD_CONTROL = 0xB'6110;
constexpr uint32_t WORD_DONE = Bit(31);
constexpr uint32_t WORD_START = Bit(30);
constexpr uint32_t WORD_STORE = Bit(29);
constexpr BITS WORD_NUMBER = {28, 14};

constexpr uint32_t WORD_DATA = 0xB'6114;
constexpr BITS WORD_READ = {31, 16};
constexpr BITS WORD_TO_STORE = {15, 0};

constexpr uint16_t CHECKSUM_TOTAL = 0xBABA;

struct SHADOW_RAM {
    // Start of the first bank; the second follows BANK_BYTES later. The memory is not owned here.
    uint8_t* Flash = nullptr;
    std::vector<uint8_t> Copy;  // empty: not detached
};

bool IsValid(const uint8_t* bank) { return BANK_MARK.Of(WordAt(bank, CONTROL_WORD)) == MARK_VALID; }

// Replaces only the mark field and keeps the other bits of the control word.
uint16_t Marked(uint16_t control, uint32_t mark) {
    return static_cast<uint16_t>((control & ~BANK_MARK.Mask()) | BANK_MARK.With(mark));
}

// The first bank wins when both are valid, the second when none is.
uint32_t CurrentBank(const SHADOW_RAM& ram) { return IsValid(ram.Flash) ? 0 : BANK_BYTES; }

// Carries out one command. A store goes to the detached copy, so the flash keeps its old word
// until a save. Without Blank a store changes nothing, yet still reports done.
void MoveWord(FUNCTION& function, uint32_t control) {
    CONTROLLER& controller = *function.Controller;
    auto& data = Cell(function, WORD_DATA);
    const uint32_t word = WORD_NUMBER.Of(control);
    const uint32_t to_store = WORD_TO_STORE.Of(data);
    if (!(control & WORD_STORE)) {
        data.store(WORD_READ.With(ShadowWord(controller, word)) | to_store,
                   std::memory_order_relaxed);
    } else if (NvmModeOf(controller).Blank) {
        PutWord(DetachShadowRam(controller), word, to_store);
    }
    // Done is published last and with release order, so a thread that acquires it also sees the
    // word in the data register.
    Cell(function, WORD_CONTROL)
        .store(WORD_DONE | WORD_NUMBER.With(word), std::memory_order_release);
}

void WriteWordControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    if (!(value & WORD_START)) return;
    const uint64_t latency = SwitchesOf(*function.Controller).WordLatency;
    if (latency == 0) return MoveWord(function, value);
    // Done stays clear until the delayed move sets it, so a polling driver waits.
    Cell(function, offset) = value & ~WORD_DONE;
    After(function, latency, [&function, value] { MoveWord(function, value); });
}

void WriteWordData(FUNCTION& function, uint32_t offset, uint32_t value) {
    auto& data = Cell(function, offset);
    // Only the low half can be written; the high half keeps the last word read. With 0x1234'0000
    // in the register, writing 0xFFFF'5678 leaves 0x1234'5678.
    data = (data & WORD_READ.Mask()) | WORD_TO_STORE.Of(value);
}

// The size field starts as 6, which announces 512 * 64 = 32768 words.
constexpr REGISTER kRegisters[] = {
    {.Offset = NVM_STATE,
     .PowerOnValue = NVM_LOADED | NVM_SIZE.With(6),
     .Shared = true,
     .ReadOnly = ALL_BITS},
    {.Offset = WORD_CONTROL, .Write = WriteWordControl},
    {.Offset = WORD_DATA, .Write = WriteWordData},
};

void Reset(FUNCTION& function, RESET kind) {
    Cell(function, WORD_CONTROL) = WORD_DONE;
    // Relies on the order of RESET's values. From here on unsaved words are dropped, and only by
    // the first function, as the state belongs to the whole controller.
    if (kind < RESET::FIRMWARE || !IsFirst(function)) return;
    CONTROLLER& controller = *function.Controller;
    SHADOW_RAM& ram = controller.State.Of<SHADOW_RAM>();
    ram = {FlashBytes(controller).data(), {}};
    if (kind != RESET::POWER) return;
    // CurrentBank falls back to the second bank, so testing the bank it picks is enough to learn
    // that neither is valid.
    NvmModeOf(controller).Blank = MachineNumberSetting(function.Device, "blank", 0, 1) != 0 ||
                                  !IsValid(ram.Flash + CurrentBank(ram));
}

}  // namespace

extern const TOPIC kShadowRamTopic = {.Registers = kRegisters, .Reset = Reset};

// Gives the value that brings the 16-bit sum of all summed words to CHECKSUM_TOTAL. If those words
// were 0x0001 and 0xBABA, the result would be 0xFFFF.
uint16_t BankChecksum(const uint8_t* bank) {
    const uint32_t product_data = WordAt(bank, PRODUCT_DATA_POINTER);
    const uint32_t autoload = WordAt(bank, AUTOLOAD_POINTER);
    uint16_t checksum = CHECKSUM_TOTAL;
    for (uint32_t word = 0; word < BANK_WORDS; word++) {
        // The differences are unsigned, so a word before a block wraps to a huge number and one
        // comparison checks both ends.
        const bool left_out = word == CHECKSUM_WORD || word - product_data < UNSUMMED_BLOCK_WORDS ||
                              word - autoload < UNSUMMED_BLOCK_WORDS;
        if (!left_out) checksum -= WordAt(bank, word);
    }
    return checksum;
}

// Fetch the pointer anew after a write, save or reset, as each can change which memory is current.
const uint8_t* ShadowRam(CONTROLLER& controller) {
    const SHADOW_RAM& ram = controller.State.Of<SHADOW_RAM>();
    return ram.Copy.empty() ? ram.Flash + CurrentBank(ram) : ram.Copy.data();
}

uint16_t ShadowWord(CONTROLLER& controller, uint32_t word) {
    return word < BANK_WORDS ? WordAt(ShadowRam(controller), word) : 0xFFFF;
}

uint8_t* DetachShadowRam(CONTROLLER& controller) {
    SHADOW_RAM& ram = controller.State.Of<SHADOW_RAM>();
    if (ram.Copy.empty()) {
        const uint8_t* bank = ram.Flash + CurrentBank(ram);
        // Starting from the current bank keeps the words that are never written.
        ram.Copy.assign(bank, bank + BANK_BYTES);
    }
    return ram.Copy.data();
}

void SaveShadowRam(CONTROLLER& controller) {
    uint8_t* words = DetachShadowRam(controller);
    SHADOW_RAM& ram = controller.State.Of<SHADOW_RAM>();
    uint8_t* old_bank = ram.Flash + CurrentBank(ram);
    // Takes the other bank: 0 becomes BANK_BYTES, and BANK_BYTES becomes 0. Both pointers are
    // fixed before any mark changes, since CurrentBank depends on the marks.
    uint8_t* new_bank = ram.Flash + (BANK_BYTES - CurrentBank(ram));
    const uint16_t control = WordAt(words, CONTROL_WORD);

    // The fences keep this order for a process that is killed in between.
    PutWord(new_bank, CONTROL_WORD, Marked(control, 0));
    std::atomic_signal_fence(std::memory_order_seq_cst);
    // The first word is skipped, because the control word is written separately and may turn valid
    // only after the rest is in place.
    std::memcpy(new_bank + 2, words + 2, BANK_BYTES - 2);
    std::atomic_signal_fence(std::memory_order_seq_cst);
    PutWord(new_bank, CONTROL_WORD, Marked(control, MARK_VALID));
    std::atomic_signal_fence(std::memory_order_seq_cst);
    // Until this write both banks are valid and the first one wins, be it the old or the new; both
    // are complete by then.
    PutWord(old_bank, CONTROL_WORD, Marked(WordAt(old_bank, CONTROL_WORD), 0));
    ram.Copy.clear();
}

}  // namespace brenq_model

using namespace brenq_model;

// A byte offset into the flash, 0 or BANK_BYTES, not an index.
uint32_t BrenqModelBank(MACHINE_DEVICE* device) {
    return CurrentBank(ENTRY(device).Controller.State.Of<SHADOW_RAM>());
}

uint16_t BrenqModelWord(MACHINE_DEVICE* device, uint32_t word) {
    return ShadowWord(ENTRY(device).Controller, word);
}

std::vector<uint16_t> BrenqModelShadowRam(MACHINE_DEVICE* device) {
    std::vector<uint16_t> words(BANK_WORDS);
    std::memcpy(words.data(), ShadowRam(ENTRY(device).Controller), BANK_BYTES);
    return words;
}

void BrenqModelSetWord(MACHINE_DEVICE* device, uint32_t word, uint16_t value) {
    const ENTRY entry(device);
    SHADOW_RAM& ram = entry.Controller.State.Of<SHADOW_RAM>();
    // A lost valid mark must not swap the shadow RAM for the other bank.
    if (word == CONTROL_WORD) DetachShadowRam(entry.Controller);
    PutWord(ram.Flash + CurrentBank(ram), word, value);
    // A detached copy has to change as well, or reads would miss the value and the next save would
    // write the old word back. The word must lie below BANK_WORDS.
    if (!ram.Copy.empty()) PutWord(ram.Copy.data(), word, value);
}

uint16_t BrenqModelChecksum(MACHINE_DEVICE* device) {
    return BankChecksum(ShadowRam(ENTRY(device).Controller));
}
