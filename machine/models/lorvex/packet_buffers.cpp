// The windows to a port's packet buffers and FIFO memories. The buffers outlast a reset.
#include <set>

#include "machine/models/lorvex/controller.h"
#include "machine/models/lorvex/memory_model.h"

namespace lorvex_model {
namespace {

// Serves the registers through which a driver looks into a port's packet buffers and FIFO
// memories. A write to an address register moves one line at once between the window cells behind
// it and a vector of dwords, which LorvexModelPacketBufferDword reads directly. The FIFO registers
// answer later: a write selects a line or a word, and a delayed callback copies it from
// LorvexModelFifoDword to read-only data cells. Whether a buffer line reads back as it was stored
// depends on the ECC state both at the store and at the read.
constexpr uint32_t RECEIVE_ADDRESS = 0x3600;
constexpr uint32_t TRANSMIT_ADDRESS = 0xC600;
constexpr uint32_t COMMIT = Bit(31);
constexpr uint32_t LINE = BITS{19, 4}.Mask();
constexpr uint32_t WINDOW = 0x10;  // behind the address register
constexpr uint32_t RECEIVE_ECC = 0x3F70;
constexpr uint32_t TRANSMIT_ECC = 0xCF70;

constexpr uint32_t RECEIVE_FIFO_OF_V128 = 0x2F08;
constexpr uint32_t TRANSMIT_FIFO_OF_V128 = 0x7F08;
constexpr uint32_t BUSY = Bit(23);
constexpr BITS RECEIVE_LINE = {22, 11};
constexpr BITS TRANSMIT_LINE = {21, 11};
constexpr uint32_t LINE_DATA_OF_V128 = 8;  // behind the control register

// The word's field also holds the memory's type, so the receive FIFO shows only odd words.
constexpr uint32_t MEMORY_SELECT = 0x2F30;
constexpr BITS SELECT_WORD = {10, 9};
constexpr BITS SELECT_ROW = {8, 0};
constexpr uint32_t MEMORY_DATA = 0x2F34;

constexpr uint32_t TRANSMIT_FIFO = 0x82CC;
constexpr uint32_t READY = Bit(31);
constexpr uint32_t TRANSMIT_FIFO_DATA = 0x82B0;

struct BUFFER_FORM {
    uint32_t Kb;
    uint32_t LineDwords;
    uint32_t AddressStep;  // from dword to dword
};

// The step turns a register address into a dword. Address 0x20 is dword 4 in V129's transmit
// buffer, where each dword takes eight addresses, but dword 8 in all the other forms.
constexpr struct {
    uint32_t LastType;
    BUFFER_FORM Receive;
    BUFFER_FORM Transmit;
} kBufferForms[] = {
    {V128, {512, 4, 4}, {320, 4, 4}},
    {V129, {512, 8, 4}, {160, 4, 8}},
    {V345A, {384, 8, 4}, {160, 4, 4}},
};

constexpr uint64_t kFifoUs = 8;

struct BUFFERS {
    std::vector<uint32_t> Dwords[2];  // receive, transmit; made at their first use
    std::set<uint32_t> Checked[2];    // the first dwords of the lines that were stored with ECC
};

// As the two registers read, so that a test can make one of them stick.
bool IsEccOn(FUNCTION& function) {
    // The type is tested before the registers are read, so V128 never has ECC. Both directions
    // must read 1 for either of them to have it.
    return Cell(function, RECEIVE_ECC) == 1 && TypeOf(function) != V128 &&
           ReadRegister(function, RECEIVE_ECC) == 1 && ReadRegister(function, TRANSMIT_ECC) == 1;
}

const BUFFER_FORM& FormOf(const FUNCTION& function, bool transmit) {
    const auto& row = RowOfType(kBufferForms, TypeOf(function));
    return transmit ? row.Transmit : row.Receive;
}

std::vector<uint32_t>& BufferOf(FUNCTION& function, bool transmit) {
    std::vector<uint32_t>& dwords = function.State.Of<BUFFERS>().Dwords[transmit];
    // A kilobyte is 256 dwords, so 512 KB make 131072. The first call fills the buffer with zeros;
    // later ones find the size unchanged and keep the contents.
    dwords.resize(256 * FormOf(function, transmit).Kb);
    return dwords;
}

// A commit stores the window in its line; any other write fills the window from there. ECC
// corrects a line that was stored without it to zeros.
void WriteAddress(FUNCTION& function, uint32_t offset, uint32_t value) {
    // The commit bit is not kept, so a read of the register shows the line's address alone.
    Cell(function, offset) = value & LINE;
    const bool transmit = offset == TRANSMIT_ADDRESS;
    const uint32_t width = FormOf(function, transmit).LineDwords;
    const uint32_t dword = (value & LINE) / FormOf(function, transmit).AddressStep;
    // Rounds down to the start of the line. With eight dwords a line, address 0x30 is dword 12 and
    // the line starts at 8.
    const uint32_t first = dword / width * width;
    std::vector<uint32_t>& buffer = BufferOf(function, transmit);
    std::set<uint32_t>& checked = function.State.Of<BUFFERS>().Checked[transmit];
    const bool ecc = IsEccOn(function);
    if ((value & COMMIT) && ecc) checked.insert(first);
    // A store without ECC takes away the mark of an earlier store with it, or a later read under
    // ECC would show the new data instead of zeros.
    if ((value & COMMIT) && !ecc && !checked.empty()) checked.erase(first);
    const bool corrected = ecc && !checked.contains(first);
    // The address field reaches beyond the buffers. Past the end nothing is stored, and the window
    // keeps what it held.
    for (uint32_t i = 0; i < width && first + i < buffer.size(); i++) {
        std::atomic<uint32_t>& window = Cell(function, offset + WINDOW + 4 * i);
        if (value & COMMIT) {
            buffer[first + i] = window;
        } else {
            window = corrected ? 0 : buffer[first + i];
        }
    }
}

void ShowLine(FUNCTION& function, uint32_t data, bool transmit, uint32_t line) {
    for (uint32_t i = 0; i < 4; i++) {
        Cell(function, data + 4 * i) = LorvexModelFifoDword(transmit, 4 * line + i);
    }
}

void WriteFifoOfV128(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value;
    // Without the busy bit the value is only kept, and the data registers do not change.
    if (!(value & BUSY)) return;
    // The callback uses the value as written, not the register as it stands by then. Until it has
    // run, the busy bit reads as set and the data registers hold the previous line.
    After(function, kFifoUs, [&function, offset, value] {
        const bool transmit = offset == TRANSMIT_FIFO_OF_V128;
        ShowLine(function, offset + LINE_DATA_OF_V128, transmit,
                 (transmit ? TRANSMIT_LINE : RECEIVE_LINE).Of(value));
        Cell(function, offset) &= ~BUSY;
    });
}

void WriteMemorySelect(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value;
    After(function, kFifoUs, [&function, value] {
        // Four words make a row: 0x203 selects row 3 and word 1, which is dword 13. No bit tells
        // when the data is there, so a reader has to wait out the delay.
        Cell(function, MEMORY_DATA) =
            LorvexModelFifoDword(false, 4 * SELECT_ROW.Of(value) + SELECT_WORD.Of(value));
    });
}

void WriteTransmitFifo(FUNCTION& function, uint32_t offset, uint32_t value) {
    // Ready goes off at once and comes back only after the data, so a poll cannot take the
    // previous line for the new one. This is the reverse of V128's busy bit.
    Cell(function, offset) = value & ~READY;
    After(function, kFifoUs, [&function, value] {
        ShowLine(function, TRANSMIT_FIFO_DATA, true, value & ~READY);
        Cell(function, TRANSMIT_FIFO) |= READY;
    });
}

constexpr REGISTER kRegisters[] = {
    {.Offset = RECEIVE_ADDRESS, .Write = WriteAddress},
    {.Offset = TRANSMIT_ADDRESS, .Write = WriteAddress},
};

constexpr REGISTER kFifosOfV128[] = {
    {.Offset = RECEIVE_FIFO_OF_V128, .Write = WriteFifoOfV128},
    {.Offset = RECEIVE_FIFO_OF_V128 + LINE_DATA_OF_V128, .Count = 4, .ReadOnly = ALL_BITS},
    {.Offset = TRANSMIT_FIFO_OF_V128, .Write = WriteFifoOfV128},
    {.Offset = TRANSMIT_FIFO_OF_V128 + LINE_DATA_OF_V128, .Count = 4, .ReadOnly = ALL_BITS},
};

constexpr REGISTER kFifosFromV129[] = {
    {.Offset = MEMORY_SELECT, .Write = WriteMemorySelect},
    {.Offset = MEMORY_DATA, .ReadOnly = ALL_BITS},
    {.Offset = TRANSMIT_FIFO, .Write = WriteTransmitFifo},
    {.Offset = TRANSMIT_FIFO_DATA, .Count = 4, .ReadOnly = ALL_BITS},
};

}  // namespace

extern const TOPIC kPacketBufferTopic = {.Registers = kRegisters};
extern const TOPIC kFifosOfV128Topic = {.Registers = kFifosOfV128};
extern const TOPIC kFifosFromV129Topic = {.Registers = kFifosFromV129};

}  // namespace lorvex_model

using namespace lorvex_model;

uint32_t LorvexModelPacketBufferDword(MACHINE_DEVICE* device, bool transmit, uint32_t dword) {
    const ENTRY entry(device);
    // Shows the stored dword whatever ECC would make of it in the window. A dword past the end of
    // the buffer throws std::out_of_range.
    return BufferOf(entry.Function, transmit).at(dword);
}
