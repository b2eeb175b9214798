// The tables of IPsec security associations and their staging registers. A command takes what is
// staged when it ends, and one that is given while another runs is lost.
#include <map>

#include "machine/models/lorvex/controller.h"
#include "machine/models/lorvex/memory_model.h"

namespace lorvex_model {
namespace {

constexpr uint32_t TRANSMIT_INDEX = 0x8900;
constexpr uint32_t RECEIVE_INDEX = 0x8E00;
constexpr uint32_t STORE = Bit(31);
constexpr uint32_t LOAD = Bit(30);
constexpr BITS INDEX = {12, 3};
constexpr BITS RECEIVE_TABLE = {2, 1};  // 0: none

// By LORVEX_MODEL_IPSEC_TABLE.
constexpr struct {
    uint32_t Staging;
    uint32_t Words;
    uint32_t Entries;
} kTables[] = {{0x8904, 5, 1024}, {0x8E04, 4, 128}, {0x8E14, 2, 1024}, {0x8E1C, 6, 1024}};

constexpr uint64_t kCommandUs = 3;

struct TABLES {
    std::map<uint32_t, std::array<uint32_t, 6>> Entries[std::size(kTables)];
};

void Run(FUNCTION& function, uint32_t offset, uint32_t command) {
    const uint32_t table = offset == RECEIVE_INDEX ? RECEIVE_TABLE.Of(command) : 0;
    if (offset == RECEIVE_INDEX && table == 0) return;
    const auto& shape = kTables[table];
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
    if (Cell(function, offset) & (STORE | LOAD)) return;
    Cell(function, offset) = value;
    if (!(value & (STORE | LOAD))) return;
    After(function, kCommandUs, [&function, offset] {
        Run(function, offset, Cell(function, offset).fetch_and(~(STORE | LOAD)));
    });
}

void Reset(FUNCTION& function, RESET kind) { function.State.Of<TABLES>() = {}; }

constexpr REGISTER kRegisters[] = {
    {.Offset = TRANSMIT_INDEX, .Write = WriteIndex},
    {.Offset = RECEIVE_INDEX, .Write = WriteIndex},
};

}  // namespace

extern const TOPIC kIpSecTopic = {.Registers = kRegisters, .Reset = Reset};

}  // namespace lorvex_model

using namespace lorvex_model;

std::array<uint32_t, 6> LorvexModelIpSecEntry(MACHINE_DEVICE* device,
                                              LORVEX_MODEL_IPSEC_TABLE table, uint32_t index) {
    const ENTRY entry(device);
    return entry.Function.State.Of<TABLES>().Entries[static_cast<int>(table)][index];
}
