// The flash controller of the second generation and of the 100 GbE family: transfers of up to 64
// bytes, and sector erases.
#include <deque>

#include "machine/models/brenq/core/flash_part.h"

namespace brenq_model {
namespace {

// A write with bit 31 set starts the transfer that TRANSFER_KIND, TRANSFER_OFFSET and
// TRANSFER_BYTES describe at that moment, so they have to be written first.
constexpr uint32_t TRANSFER_CONTROL = 0xB'7020;
constexpr uint32_t TRANSFER_RUNNING = Bit(31);
constexpr BITS TRANSFER_WORDS_TO_READ = {15, 8};

constexpr uint32_t TRANSFER_RESULT = 0xB'7024;
constexpr uint32_t RESULT_ERROR = Bit(31);
constexpr uint32_t RESULT_SIZE_MISMATCH = Bit(30);

constexpr uint32_t TRANSFER_KIND = 0xB'70F4;
constexpr uint32_t KIND_ERASE = 0x4'1000;
constexpr uint32_t KIND_WRITE = 0x2'1000;
constexpr uint32_t KIND_READ = 0x1'1000;

constexpr uint32_t TRANSFER_OFFSET = 0xB'70F8;
constexpr uint32_t TRANSFER_BYTES = 0xB'70FC;
constexpr uint32_t WRITE_FIFO = 0xB'7100;
constexpr uint32_t READ_FIFO = 0xB'7300;

constexpr uint32_t FIFO_WORDS = 16;
constexpr uint64_t TRANSFER_TIME = 10;

// One record serves all functions of the controller. ToFlash fills before a write starts,
// FromFlash while a read is carried out.
struct TRANSFER {
    std::deque<uint32_t> ToFlash;
    std::deque<uint32_t> FromFlash;
    uint64_t DoneAt = 0;
};

TRANSFER& TransferOf(FUNCTION& function) { return function.Controller->State.Of<TRANSFER>(); }

// Either clock keeps the controller running: DoneAt for the transfer, or the part's own busy
// state.
bool IsRunning(FUNCTION& function) {
    return MachineTime() < TransferOf(function).DoneAt || IsFlashBusy(*function.Controller);
}

uint32_t ReadWords(FUNCTION& function, uint32_t address, uint32_t bytes, uint32_t words) {
    // The word count comes from the control register and the byte count from its own: 64 bytes
    // need 16 words, and with 15 the read fails and queues nothing.
    if (words > FIFO_WORDS || bytes != 4 * words) return RESULT_SIZE_MISMATCH;
    const uint8_t* flash = FlashBytes(*function.Controller).data();
    for (uint32_t i = 0; i < bytes; i += 4) {
        TransferOf(function).FromFlash.push_back(Get(flash, {address + i, 4}));
    }
    return 0;
}

uint32_t WriteWords(FUNCTION& function, uint32_t address, uint32_t bytes) {
    const auto& words = TransferOf(function).ToFlash;
    if (words.size() > FIFO_WORDS || bytes != 4 * words.size()) return RESULT_SIZE_MISMATCH;
    MACHINE_SERIAL_FLASH* part = FlashPartToChange(*function.Controller);
    for (uint32_t i = 0; i < bytes; i++) {
        // The lowest byte of a word goes to the lowest address: byte 5 is bits 15 to 8 of
        // words[1].
        const auto byte = static_cast<uint8_t>(words[i / 4] >> 8 * (i % 4));
        if (!MachineSerialFlashProgram(part, address + i, byte)) return RESULT_ERROR;
    }
    return 0;
}

uint32_t Run(FUNCTION& function, uint32_t control) {
    CONTROLLER& controller = *function.Controller;
    const uint32_t address = Cell(function, TRANSFER_OFFSET);
    const uint32_t bytes = Cell(function, TRANSFER_BYTES);
    // The sum is made in 64 bits, for 0xFFFF'FFFC + 8 would wrap to 4 in 32 bits and pass.
    if (uint64_t{address} + bytes > FlashBytes(controller).size()) return RESULT_ERROR;
    switch (Cell(function, TRANSFER_KIND)) {
        case KIND_READ:
            return ReadWords(function, address, bytes, TRANSFER_WORDS_TO_READ.Of(control));
        case KIND_WRITE:
            return WriteWords(function, address, bytes);
        case KIND_ERASE:
            // A failed erase leaves the switch and ends as RESULT_ERROR, as an unknown kind does.
            if (MachineSerialFlashEraseSector(FlashPartToChange(controller), address)) return 0;
    }
    return RESULT_ERROR;
}

uint32_t ReadControl(FUNCTION& function, uint32_t offset) {
    return Cell(function, offset) | (IsRunning(function) ? TRANSFER_RUNNING : 0);
}

void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    if (IsRunning(function)) return;
    // The cell never keeps the running bit from the host; ReadControl adds it from the clock.
    Cell(function, offset) = value & ~TRANSFER_RUNNING;
    if (!(value & TRANSFER_RUNNING)) return;
    TRANSFER& transfer = TransferOf(function);
    // ReadWords appends, so words that nobody fetched from an earlier read have to go first.
    transfer.FromFlash.clear();
    // The work is done at once. DoneAt only makes it look unfinished: until then ReadControl shows
    // the running bit and PopWord gives nothing.
    Cell(function, TRANSFER_RESULT) = Run(function, value);
    transfer.ToFlash.clear();
    transfer.DoneAt = MachineTime() + TRANSFER_TIME;
}

void WriteKind(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value;
    // Words pushed before the kind is written are lost, so the kind comes before the data.
    TransferOf(function).ToFlash.clear();
}

// One word too many is kept, to make the next transfer fail.
void PushWord(FUNCTION& function, uint32_t offset, uint32_t value) {
    auto& words = TransferOf(function).ToFlash;
    if (words.size() <= FIFO_WORDS) words.push_back(value);
}

uint32_t PopWord(FUNCTION& function, uint32_t offset) {
    auto& words = TransferOf(function).FromFlash;
    // A read that comes too early gives 0 and leaves the word in the queue.
    if (words.empty() || IsRunning(function)) return 0;
    const uint32_t word = words.front();
    words.pop_front();
    return word;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = TRANSFER_CONTROL, .Shared = true, .Read = ReadControl, .Write = WriteControl},
    {.Offset = TRANSFER_RESULT, .Shared = true, .ReadOnly = ALL_BITS},
    {.Offset = TRANSFER_KIND, .Shared = true, .Write = WriteKind},
    {.Offset = TRANSFER_OFFSET, .Shared = true},
    {.Offset = TRANSFER_BYTES, .Shared = true},
    {.Offset = WRITE_FIFO, .Write = PushWord},
    {.Offset = READ_FIFO, .Read = PopWord},
};

// WriteControl is not listed here, so the running bit starts nothing.
constexpr REGISTER kDeadRegisters[] = {
    {.Offset = TRANSFER_CONTROL, .ReadOnly = ALL_BITS},
    {.Offset = TRANSFER_RESULT, .ReadOnly = ALL_BITS},
};

void Reset(FUNCTION& function, RESET kind) {
    // The record is shared, so one function clears it for all; lesser resets leave queued words
    // alone.
    if (kind == RESET::POWER && IsFirst(function)) TransferOf(function) = {};
}

}  // namespace

extern const TOPIC kIntegratedFlashTopic = {.Registers = kRegisters, .Reset = Reset};
extern const TOPIC kNoIntegratedFlashTopic = {.Registers = kDeadRegisters};

}  // namespace brenq_model
