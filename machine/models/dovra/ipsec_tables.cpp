// The K366: the tables of IPsec associations, and what the engines of the two directions do with
// them.
#include <algorithm>
#include <array>
#include <vector>

#include "machine/models/dovra/ipsec_model.h"
#include "machine/models/dovra/traffic.h"
#include "machine/parts/ipsec.h"

namespace dovra_model {
namespace {

constexpr uint32_t ENTRIES = 256;
constexpr BITS INDEX = {7, 0};

// From the salt to the end of the address, the registers are a copy of one entry.
constexpr uint32_t RECEIVE_INDEX = 0xB400;
constexpr uint32_t LOAD = Bit(31);
constexpr uint32_t RECEIVE_SALT = 0xB404;
constexpr uint32_t COMMAND = 0xB408;
constexpr uint32_t BUSY = Bit(31);
constexpr uint32_t ADD = Bit(30);
// Nine bits, because the count runs from 0 to 256 and a full table would not fit in eight.
constexpr BITS USED = {16, 8};
constexpr uint32_t IPV6 = Bit(4);
constexpr uint32_t ESP = Bit(2);
constexpr uint32_t RECEIVE_SPI = 0xB40C;
constexpr uint32_t RECEIVE_KEY = 0xB410;
constexpr uint32_t RECEIVE_ADDRESS = 0xB420;  // of IPv4 in the last dword
// The first offset behind the copy, where IPSEC_CONTROL already begins; loops over an entry must
// stop before it.
constexpr uint32_t RECEIVE_END = 0xB430;

constexpr uint32_t IPSEC_CONTROL = 0xB430;
constexpr uint32_t CLEAR = Bit(2);
constexpr uint32_t RECEIVE_ENABLE = Bit(1);
constexpr uint32_t TRANSMIT_ENABLE = Bit(0);

constexpr uint32_t TRANSMIT_INDEX = 0xB450;
constexpr uint32_t TRANSMIT_SALT = 0xB454;
constexpr uint32_t TRANSMIT_KEY = 0xB460;
constexpr uint32_t TRANSMIT_END = 0xB470;

constexpr uint64_t kLoadUs = 20;
constexpr uint64_t kCommandUs = 250;

// Eleven words in the order of the registers, so that a register's offset finds its word:
// RECEIVE_SPI gives (0xB40C - 0xB404) / 4 = 2. At expects an offset from RECEIVE_SALT up to, but
// not including, RECEIVE_END.
struct RECEIVE_ENTRY {
    std::array<uint32_t, (RECEIVE_END - RECEIVE_SALT) / 4> Words;

    uint32_t& At(uint32_t offset) { return Words[(offset - RECEIVE_SALT) / 4]; }
};

struct TABLES {
    // An index is a position and not a lasting name: when an entry goes, those behind it move
    // down.
    std::vector<RECEIVE_ENTRY> Receive;  // without gaps
    // Seven words for each entry, of which the registers reach the salt at 0 and the key at 3 to
    // 6.
    uint32_t Transmit[ENTRIES][(TRANSMIT_END - TRANSMIT_SALT) / 4] = {};
};

TABLES& TablesOf(FUNCTION& function) { return function.State.Of<TABLES>(); }

// Address and SPI alone identify an entry. Key, salt and flags are not compared, so a command can
// replace them.
bool IsAddressed(FUNCTION& function, RECEIVE_ENTRY& entry) {
    for (uint32_t offset = RECEIVE_ADDRESS; offset < RECEIVE_END; offset += 4) {
        if (entry.At(offset) != Cell(function, offset)) return false;
    }
    return entry.At(RECEIVE_SPI) == Cell(function, RECEIVE_SPI);
}

// It reads the registers when it ends, so whoever changes them too early spoils the entry.
void RunCommand(FUNCTION& function) {
    std::vector<RECEIVE_ENTRY>& table = TablesOf(function).Receive;
    // This comes before the copy below, so that the stored COMMAND word does not carry BUSY.
    Cell(function, COMMAND) &= ~BUSY;
    // Each command first removes what has this address and SPI. Without ADD that is a deletion;
    // with ADD it is a replacement, which finds room even if the table held 256 entries. A new
    // entry for a full table is dropped without a sign.
    std::erase_if(table, [&](RECEIVE_ENTRY& entry) { return IsAddressed(function, entry); });
    if (!(Cell(function, COMMAND) & ADD) || table.size() == ENTRIES) return;
    RECEIVE_ENTRY& entry = table.emplace_back();
    for (uint32_t offset = RECEIVE_SALT; offset < RECEIVE_END; offset += 4) {
        entry.At(offset) = Cell(function, offset);
    }
}

uint32_t ReadCommand(FUNCTION& function, uint32_t offset) {
    // The count is put in when the host reads, and WriteCommand keeps these bits out of the cell,
    // so no old count can mix with it. Three entries read as 0x300.
    return Cell(function, offset) | USED.With(TablesOf(function).Receive.size());
}

void WriteCommand(FUNCTION& function, uint32_t offset, uint32_t value) {
    // A write during a command is lost whole, so the host must wait until BUSY is gone. This also
    // keeps a second RunCommand from being scheduled meanwhile.
    if (Cell(function, offset) & BUSY) return;
    Cell(function, offset) = (value & ~USED.Mask()) | BUSY;
    After(function, kCommandUs, [&function] { RunCommand(function); });
}

void WriteReceiveIndex(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value & ~LOAD;
    if (!(value & LOAD)) return;
    // The index is taken now, so a later write to the register does not change which entry is
    // loaded. Until the time is over the host still reads the old words.
    After(function, kLoadUs, [&function, index = INDEX.Of(value)] {
        const std::vector<RECEIVE_ENTRY>& table = TablesOf(function).Receive;
        // Behind the last entry the host reads zeros. The entry is copied, so the table itself is
        // not touched.
        RECEIVE_ENTRY entry = index < table.size() ? table[index] : RECEIVE_ENTRY{};
        for (uint32_t at = RECEIVE_SALT; at < RECEIVE_END; at += 4) {
            Cell(function, at) = entry.At(at);
        }
    });
}

void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value & ~CLEAR;
    // Empties the receive table at once; the transmit table keeps its entries.
    if (value & CLEAR) TablesOf(function).Receive.clear();
}

uint32_t& TransmitWord(FUNCTION& function, uint32_t offset) {
    // The index is looked up at each access, so the host must write it before the salt and the
    // key. Its eight bits cannot go beyond the 256 entries.
    const uint32_t index = INDEX.Of(Cell(function, TRANSMIT_INDEX));
    return TablesOf(function).Transmit[index][(offset - TRANSMIT_SALT) / 4];
}

uint32_t ReadTransmit(FUNCTION& function, uint32_t offset) {
    return TransmitWord(function, offset);
}

void WriteTransmit(FUNCTION& function, uint32_t offset, uint32_t value) {
    TransmitWord(function, offset) = value;
}

// ---- The engines

bool ProtectFrame(FUNCTION& port, uint32_t association, std::span<uint8_t> frame) {
    // True also means that there was nothing to do: the engine is off, the frame has no IPsec
    // header or the key is zero. The frame is then left unchanged. The association is used as an
    // index without a check and must be below ENTRIES.
    if (!(Cell(port, IPSEC_CONTROL) & TRANSMIT_ENABLE)) return true;
    const auto header = MachineFindIpSec(frame);
    const uint32_t* entry = TablesOf(port).Transmit[association];
    const uint32_t* key = entry + (TRANSMIT_KEY - TRANSMIT_SALT) / 4;
    if (!header || std::all_of(key, key + 4, [](uint32_t word) { return word == 0; })) return true;
    return MachineProtectWithIpSec(frame, *header, {key[0], key[1], key[2], key[3], entry[0]},
                                   port.State.Of<MACHINE_IPSEC_FAULT>());
}

bool Belongs(RECEIVE_ENTRY& entry, const MACHINE_IPSEC_HEADER& header) {
    const uint32_t* address = &entry.At(RECEIVE_ADDRESS);
    // Matches IPv4 entries only: the first three address words must be zero and the last one the
    // destination. An entry without ESP matches only a header that is not ESP.
    return entry.At(RECEIVE_SPI) == header.Spi && !(entry.At(COMMAND) & IPV6) &&
           ((entry.At(COMMAND) & ESP) != 0) == header.Esp &&
           (address[0] | address[1] | address[2]) == 0 && address[3] == header.Destination;
}

IPSEC_VERDICT CheckProtection(FUNCTION& port, MACHINE_FRAME frame) {
    if (!(Cell(port, IPSEC_CONTROL) & RECEIVE_ENABLE)) return {};
    const auto header = MachineFindIpSec(frame);
    if (!header) return {};
    // At most one entry can belong to the frame, since RunCommand removes an equal address and SPI
    // before it adds. If none does, the empty verdict says that the engine has not processed the
    // frame.
    for (RECEIVE_ENTRY& entry : TablesOf(port).Receive) {
        if (!Belongs(entry, *header)) continue;
        const uint32_t* key = &entry.At(RECEIVE_KEY);
        return {.Processed = true,
                .Esp = header->Esp,
                .CheckIsWrong = MachineIsIpSecCheckWrong(
                    frame, *header, {key[0], key[1], key[2], key[3], entry.At(RECEIVE_SALT)})};
    }
    return {};
}

bool Create(FUNCTION& port) {
    TrafficOf(port).ProtectFrame = ProtectFrame;
    TrafficOf(port).CheckProtection = CheckProtection;
    return true;
}

// A reset of whatever kind empties both tables.
void Reset(FUNCTION& function, RESET kind) { TablesOf(function) = {}; }

constexpr REGISTER kRegisters[] = {
    {.Offset = RECEIVE_INDEX, .Write = WriteReceiveIndex},
    {.Offset = COMMAND, .Read = ReadCommand, .Write = WriteCommand},
    {.Offset = IPSEC_CONTROL, .Write = WriteControl},
    {.Offset = TRANSMIT_SALT, .Read = ReadTransmit, .Write = WriteTransmit},
    {.Offset = TRANSMIT_KEY, .Count = 4, .Read = ReadTransmit, .Write = WriteTransmit},
};

}  // namespace

extern const TOPIC kIpSecTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};

}  // namespace dovra_model

using namespace dovra_model;

MACHINE_IPSEC_FAULT& DovraModelIpSecFault(MACHINE_DEVICE* device) {
    // The same object that ProtectFrame hands on, so what a test sets here applies to the next
    // frame that gets protected.
    return ENTRY(device).Function.State.Of<MACHINE_IPSEC_FAULT>();
}
