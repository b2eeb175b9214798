// The tables of IPsec security associations and their staging registers, and what the two engines
// do with them. A command takes what is staged when it ends, and one that is given while another
// runs is lost.
#include <algorithm>
#include <map>

#include "machine/models/lorvex/data_path.h"
#include "machine/models/lorvex/memory_model.h"

namespace lorvex_model {
namespace {

// Software moves entries in and out of the security tables through staging registers, by a command
// in an index register that takes effect 3 us later. Both data paths read the result from the
// TABLES in the function's state. Check, which Create hooks into arriving frames, finds a key by
// SPI and destination and marks the descriptor; ProtectFrame takes the entry whose index its
// caller names. Each engine runs only while bit 0 of its own index register is set, and since a
// command replaces the whole register, it must carry that bit to keep the engine on.
constexpr uint32_t TRANSMIT_INDEX = 0x8900;
constexpr uint32_t RECEIVE_INDEX = 0x8E00;
constexpr uint32_t STORE = Bit(31);
constexpr uint32_t LOAD = Bit(30);
// Ten bits, 0 to 1023: the transmit command 0x80000028 stores at index 5.
constexpr BITS INDEX = {12, 3};
constexpr BITS RECEIVE_TABLE = {2, 1};  // 0: none
constexpr uint32_t ENGINE_ENABLE = Bit(0);

constexpr uint32_t SECURITY_TRANSMIT_CONTROL = 0x8800;
constexpr uint32_t STORE_AND_FORWARD = Bit(2);  // an AH check value stands in front of the payload

// Of an entry of each table.
constexpr uint32_t TRANSMIT_SALT = 0;  // in front of the key
constexpr uint32_t SPI = 0;
constexpr uint32_t SPI_ADDRESS = 1;  // index
constexpr uint32_t KEY_MODE = 5;     // behind key and salt
constexpr uint32_t MODE_IPV6 = Bit(4);
constexpr uint32_t MODE_ESP = Bit(2);
constexpr uint32_t MODE_VALID = Bit(0);

// In an advanced receive descriptor, words 0 and 2.
constexpr uint32_t TYPE_AH = Bit(13);
constexpr uint32_t TYPE_ESP = Bit(12);
constexpr uint32_t STATUS_CHECK_WRONG = Bit(28) | Bit(27);
constexpr uint32_t STATUS_SECURITY_PROCESSED = Bit(17);

// By LORVEX_MODEL_IPSEC_TABLE.
constexpr struct {
    uint32_t Staging;
    uint32_t Words;
    uint32_t Entries;
} kTables[] = {{0x8904, 5, 1024}, {0x8E04, 4, 128}, {0x8E14, 2, 1024}, {0x8E1C, 6, 1024}};

constexpr uint64_t kCommandUs = 3;

using TABLE_ENTRY = std::array<uint32_t, 6>;

// The maps are sparse. An index without an entry counts as all zeros, which At returns without
// inserting anything.
struct TABLES {
    std::map<uint32_t, TABLE_ENTRY> Entries[std::size(kTables)];

    TABLE_ENTRY At(LORVEX_MODEL_IPSEC_TABLE table, uint32_t index) const {
        const auto& entries = Entries[static_cast<int>(table)];
        const auto found = entries.find(index);
        return found == entries.end() ? TABLE_ENTRY{} : found->second;
    }
};

// The transmit index register reaches table 0 only, while bits 2 and 1 of the receive index choose
// table 1, 2 or 3. With both command bits set, STORE wins.
void Run(FUNCTION& function, uint32_t offset, uint32_t command) {
    const uint32_t table = offset == RECEIVE_INDEX ? RECEIVE_TABLE.Of(command) : 0;
    if (offset == RECEIVE_INDEX && table == 0) return;
    const auto& shape = kTables[table];
    // An index beyond a smaller table wraps, so 130 in the table of 128 entries is entry 2. A
    // missing entry is created as zeros, so loading it zeroes the staging cells.
    auto& entry = function.State.Of<TABLES>().Entries[table][INDEX.Of(command) % shape.Entries];
    for (uint32_t i = 0; i < shape.Words; i++) {
        std::atomic<uint32_t>& staged = Cell(function, shape.Staging + 4 * i);
        if (command & STORE) {
            entry[i] = staged;
        } else {
            staged = entry[i];
        }
    }
}

void WriteIndex(FUNCTION& function, uint32_t offset, uint32_t value) {
    // While a command bit still stands, the whole write is dropped, the enable bit included.
    if (Cell(function, offset) & (STORE | LOAD)) return;
    Cell(function, offset) = value;
    if (!(value & (STORE | LOAD))) return;
    After(function, kCommandUs, [&function, offset] {
        // fetch_and returns the value from before the bits fell, so Run can still tell a store
        // from a load.
        Run(function, offset, Cell(function, offset).fetch_and(~(STORE | LOAD)));
    });
}

// The entry of the keys that belongs to the header's SPI and destination.
std::optional<TABLE_ENTRY> FindKey(const TABLES& tables, const MACHINE_IPSEC_HEADER& header) {
    using TABLE = LORVEX_MODEL_IPSEC_TABLE;
    // An SPI and its key share an index. A mismatch moves on to the next entry, because the same
    // SPI may stand there again for another destination or protocol; the lowest matching index
    // wins.
    for (const auto& [index, entry] : tables.Entries[static_cast<int>(TABLE::SPIS)]) {
        if (entry[SPI] != header.Spi) continue;
        const TABLE_ENTRY key = tables.At(TABLE::KEYS, index);
        const TABLE_ENTRY address = tables.At(TABLE::ADDRESSES, entry[SPI_ADDRESS]);
        // An IPv4 address stands in the fourth word behind three zero words. All six words are
        // compared, and the last two stay zero because an address fills only four.
        if (address == TABLE_ENTRY{0, 0, 0, header.Destination} &&
            (key[KEY_MODE] & (MODE_VALID | MODE_IPV6)) == MODE_VALID &&
            ((key[KEY_MODE] & MODE_ESP) != 0) == header.Esp) {
            return key;
        }
    }
    return {};
}

// A frame without a matching key goes on unmarked. One with a wrong check value is not dropped
// here: it keeps the processed bit and gets both error bits too.
void Check(FUNCTION& function, ARRIVAL& arrival) {
    if (!(Cell(function, RECEIVE_INDEX) & ENGINE_ENABLE)) return;
    const auto header = MachineFindIpSec(arrival.Frame);
    if (!header) return;
    const auto entry = FindKey(function.State.Of<TABLES>(), *header);
    if (!entry) return;
    MACHINE_IPSEC_KEY key;
    std::copy_n(entry->begin(), key.size(), key.begin());
    arrival.PacketType |= header->Esp ? TYPE_ESP : TYPE_AH;
    arrival.Status |= STATUS_SECURITY_PROCESSED;
    if (MachineIsIpSecCheckWrong(arrival.Frame, *header, key)) arrival.Status |= STATUS_CHECK_WRONG;
}

bool Create(FUNCTION& function) {
    WatchersOf(function).Arriving.push_back(Check);
    return true;
}

// Every kind of reset empties the tables. The fault that a test has set is separate state and is
// not touched here.
void Reset(FUNCTION& function, RESET kind) { function.State.Of<TABLES>() = {}; }

constexpr REGISTER kRegisters[] = {
    {.Offset = TRANSMIT_INDEX, .Write = WriteIndex},
    {.Offset = RECEIVE_INDEX, .Write = WriteIndex},
};

}  // namespace

// Returns true and leaves the frame alone when there is nothing to protect: engine or
// store-and-forward off, no IPsec header, or an all-zero entry, which is how an index never stored
// looks.
bool ProtectFrame(FUNCTION& function, uint32_t association, std::span<uint8_t> frame) {
    if (!(Cell(function, TRANSMIT_INDEX) & ENGINE_ENABLE) ||
        !(Cell(function, SECURITY_TRANSMIT_CONTROL) & STORE_AND_FORWARD)) {
        return true;
    }
    const TABLE_ENTRY entry =
        function.State.Of<TABLES>().At(LORVEX_MODEL_IPSEC_TABLE::TRANSMIT, association);
    const auto header = MachineFindIpSec(frame);
    if (!header || entry == TABLE_ENTRY{}) return true;
    // The salt is the first word of a transmit entry but the last of the key, where a receive
    // entry already has it.
    const MACHINE_IPSEC_KEY key = {entry[1], entry[2], entry[3], entry[4], entry[TRANSMIT_SALT]};
    return MachineProtectWithIpSec(frame, *header, key, function.State.Of<MACHINE_IPSEC_FAULT>());
}

extern const TOPIC kIpSecTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};

}  // namespace lorvex_model

using namespace lorvex_model;

// An entry never stored reads as zeros, and so do the words beyond the table's width.
std::array<uint32_t, 6> LorvexModelIpSecEntry(MACHINE_DEVICE* device,
                                              LORVEX_MODEL_IPSEC_TABLE table, uint32_t index) {
    const ENTRY entry(device);
    return entry.Function.State.Of<TABLES>().At(table, index);
}

MACHINE_IPSEC_FAULT& LorvexModelIpSecFault(MACHINE_DEVICE* device) {
    return ENTRY(device).Function.State.Of<MACHINE_IPSEC_FAULT>();
}
