// The platform's flash with the two NVM banks of a chipset LAN, and the controller in front of it.
#include <algorithm>
#include <bit>
#include <cstring>
#include <optional>
#include <utility>

#include "machine/models/dovra/chipset_model.h"
#include "machine/models/dovra/controller.h"
#include "machine/models/dovra/flash.h"

namespace dovra_model {
namespace {

constexpr uint32_t STRAPS = 0xC;
constexpr BITS STRAPS_SECTORS = {5, 1};

constexpr uint32_t NVM_STATE = 0x10;  // up to the ZWB2
constexpr BITS NVM_STATE_BANK = {22, 22};
constexpr uint32_t NVM_STATE_LOADED = Bit(9);
constexpr uint32_t NVM_STATE_PRESENT = Bit(8);

// The controller's registers, from its base.
constexpr uint32_t RQK_BASE = 0xE000;
constexpr uint32_t REGION = 0x00;
constexpr BITS REGION_LAST = {28, 16};
constexpr uint32_t CYCLE = 0x04;  // control in the upper half, status in the lower
constexpr BITS CYCLE_LAST_BYTE = {25, 24};
constexpr BITS CYCLE_KIND = {18, 17};
constexpr uint32_t CYCLE_GO = Bit(16);
constexpr uint32_t CYCLE_DESCRIPTOR_VALID = Bit(14);
constexpr uint32_t CYCLE_BUSY = Bit(5);
constexpr BITS CYCLE_ERASE_SIZE = {4, 3};
constexpr uint32_t CYCLE_ACCESS_ERROR = Bit(2);
constexpr uint32_t CYCLE_ERROR = Bit(1);
constexpr uint32_t CYCLE_DONE = Bit(0);
constexpr uint32_t CYCLE_RESULTS = CYCLE_ACCESS_ERROR | CYCLE_ERROR | CYCLE_DONE;
constexpr uint32_t ADDRESS = 0x08;
constexpr BITS ADDRESS_BITS = {23, 0};
constexpr uint32_t DATA = 0x10;

constexpr uint32_t READ = 0;
constexpr uint32_t WRITE = 2;
constexpr uint32_t ERASE = 3;

constexpr uint32_t SECTOR = 4096;
constexpr uint32_t ERASE_SIZES[] = {256, 4096, 8192, 65536};
// The upper byte of word 0x13. Its top two bits must be 10 for the bank to count: the factory's
// 0x80 gives 2, an erased 0xFF gives 3.
constexpr uint32_t SIGNATURE_BYTE = 0x27;

constexpr uint64_t kTransferUs = 3;
constexpr uint64_t kEraseUs = 400;

struct REQUEST {
    uint32_t Kind;
    uint32_t Address;
    uint32_t Size;
    bool operator==(const REQUEST&) const = default;
};

// A failure that a test has ordered. Request is empty until the failing cycle comes and then
// remembers it, to know its repeats and to answer whether it came.
struct FAILURE {
    uint32_t CyclesLeft = 0;
    uint32_t Times = 0;
    std::optional<REQUEST> Request = {};
};

// One for the controller, so its functions work on the same bytes. Region is a view of the flash
// part or of an image, not a copy.
struct FLASH {
    std::span<uint8_t> Region;
    uint32_t Start = 0;  // of the region in the flash
    uint32_t EraseCode = 0;
    FAILURE Failure;
    bool Hangs = false;
};

FLASH& FlashOf(FUNCTION& function) { return function.Controller->State.Of<FLASH>(); }

uint32_t BaseOf(const FUNCTION& function) {
    return TypeOf(function) == ZWBR ? RQK_BASE : CHIPSET_FLASH_REGISTERS;
}

std::span<uint8_t> Bank(const FLASH& flash, uint32_t bank) {
    return flash.Region.subspan(bank * flash.Region.size() / 2, flash.Region.size() / 2);
}

// Bank 0 wins if both are valid. The region must not be empty, which Create sees to.
std::optional<uint32_t> ValidBank(const FLASH& flash) {
    for (const uint32_t bank : {0, 1}) {
        if (Bank(flash, bank)[SIGNATURE_BYTE] >> 6 == 2) return bank;
    }
    return {};
}

uint16_t ReadNvm(FUNCTION& function, uint32_t word) {
    const std::optional<uint32_t> bank = ValidBank(FlashOf(function));
    // The bank is looked up at each read, so a changed signature takes effect with the next word.
    // Without a valid bank each word reads as erased flash.
    return bank ? Get(Bank(FlashOf(function), *bank).data(), {2 * word, 2}) : 0xFFFF;
}

uint32_t ReadNvmState(FUNCTION& function, uint32_t offset) {
    const std::optional<uint32_t> bank = ValidBank(FlashOf(function));
    return Cell(function, offset) | NVM_STATE_LOADED |
           (bank ? NVM_STATE_PRESENT | NVM_STATE_BANK.With(*bank) : 0);
}

// With n = 2 and times = 2 the first cycle only lowers CyclesLeft to 1. The second brings it to 0,
// is remembered and fails; its first repeat fails too, and the next one passes. A different
// request after the failure sets Times to 0, so the failed one then passes as well. With n = 0
// Request stays empty and nothing fails.
bool Fails(FAILURE& failure, const REQUEST& request) {
    if (failure.CyclesLeft != 0 && --failure.CyclesLeft == 0) failure.Request = request;
    if (!failure.Request) return false;
    if (failure.Request != request) failure.Times = 0;
    if (failure.Times == 0) return false;
    --failure.Times;
    return true;
}

// Gives the error bits. An erase takes the whole block that holds its address.
uint32_t RunCycle(FUNCTION& function, const REQUEST& request) {
    FLASH& flash = FlashOf(function);
    if (Fails(flash.Failure, request)) return CYCLE_ERROR;
    const uint32_t size = request.Kind == ERASE ? ERASE_SIZES[flash.EraseCode] : request.Size;
    // Rounds down to the block, which works because every erase size is a power of two: 0x1234
    // with 4096 gives 0x1000.
    const uint32_t address =
        request.Kind == ERASE ? request.Address & ~(size - 1) : request.Address;
    // Addresses count from the start of the flash, not of the region. They have 24 bits, so the
    // sum cannot overflow.
    if (address < flash.Start || address + size > flash.Start + flash.Region.size()) {
        return CYCLE_ERROR | CYCLE_ACCESS_ERROR;
    }

    uint8_t* const bytes = &flash.Region[address - flash.Start];
    std::atomic<uint32_t>& data = Cell(function, BaseOf(function) + DATA);
    if (request.Kind == READ) {
        // A short read replaces only the low bytes: with size 1 the mask is 0xFF, and the upper
        // three bytes keep what they held.
        const uint32_t stale = data & ~BITS{8 * size - 1, 0}.Mask();
        data = stale | static_cast<uint32_t>(Get(bytes, {0, size}));
    } else if (request.Kind == WRITE) {
        // Programming flash can clear bits but not set them: 0xF0 written with 0x3C gives 0x30.
        // Only an erase brings the ones back.
        Put(bytes, {0, size}, Get(bytes, {0, size}) & data);
    } else if (request.Kind == ERASE) {
        std::memset(bytes, 0xFF, size);
    } else {
        return CYCLE_ERROR;
    }
    return 0;
}

// No cycle starts while one runs, or before the result of the last one has been cleared.
void WriteCycle(FUNCTION& function, uint32_t offset, uint32_t value) {
    // Stored first, so that one write can clear the old results and start the next cycle.
    Store(function, offset, value);
    std::atomic<uint32_t>& cycle = Cell(function, offset);
    // The start bit is read-only in the register, so it is taken from the written value, and only
    // if the write covered its byte.
    if (!(value & function.Lanes & CYCLE_GO) || (cycle & (CYCLE_BUSY | CYCLE_RESULTS))) return;
    cycle |= CYCLE_BUSY;
    if (FlashOf(function).Hangs) return;
    // Kind, address and size are fixed here, so later register writes do not change a running
    // cycle; the data register is used only when it ends. The length field counts from 0: 3 means
    // four bytes.
    const REQUEST request = {CYCLE_KIND.Of(value),
                             ADDRESS_BITS.Of(Cell(function, BaseOf(function) + ADDRESS)),
                             CYCLE_LAST_BYTE.Of(value) + 1};
    After(function, request.Kind == ERASE ? kEraseUs : kTransferUs, [&function, &cycle, request] {
        const uint32_t errors = RunCycle(function, request);
        // One store ends busy and shows the result, so a polling driver does not find both
        // missing. Done is set after an error too.
        cycle = (cycle & ~CYCLE_BUSY) | CYCLE_DONE | errors;
    });
}

void FillAtFactory(MACHINE_DEVICE* device, uint8_t* bytes, size_t size) {
    // Checksum valid (the later and the earlier place), signature, K1 enabled.
    constexpr std::pair<uint32_t, uint16_t> kWords[] = {
        {0x03, 0x0001}, {0x19, 0x0040}, {0x13, 0x8000}, {0x1B, 0x0001}};
    std::memset(bytes, 0xFF, size);
    // Only bank 0 gets a section; bank 1 stays erased and so invalid. The four words lie among the
    // 64 that FillNvmSection fills, so they have to come after it.
    FillNvmSection(bytes, device->Place, 0);
    for (const auto& [word, value] : kWords) SetFactoryWord(bytes, word, value);
}

uint32_t RegionSectors(MACHINE_DEVICE* device) {
    return MachineNumberSetting(device, "sectors", 2, 32);
}

uint32_t RegionStart(MACHINE_DEVICE* device) {
    return SECTOR * MachineNumberSetting(device, "first_sector", 16, 0x800);
}

// Empty when it does not lie inside.
std::span<uint8_t> RegionIn(MACHINE_DEVICE* device, std::span<uint8_t> flash) {
    const uint32_t size = SECTOR * RegionSectors(device);
    if (RegionStart(device) + size > flash.size()) return {};
    return flash.subspan(RegionStart(device), size);
}

bool Create(FUNCTION& function) {
    PortOf(function).ReadNvm = ReadNvm;
    // The flash belongs to the controller, so only the first function sets it up, while each one
    // enters its NVM routine above.
    if (!IsFirst(function)) return true;
    MACHINE_DEVICE* device = function.Device;
    FLASH& flash = FlashOf(function);
    const uint32_t sectors = RegionSectors(device);
    if (sectors == 0) return MachineRefuse("sectors is 1 to 32") != nullptr;
    flash.Start = TypeOf(function) == ZWBR ? 0 : RegionStart(device);
    flash.EraseCode = MachineNumberSetting(device, "erase", 1, 3);
    if (!FlashPartOf(function).Bytes.empty()) {
        flash.Region = RegionIn(device, FlashPartOf(function).Bytes);
        return !flash.Region.empty() || MachineRefuse("the region lies outside the flash");
    }
    uint8_t* const bytes = MachineMapImage(device, "image", sectors * SECTOR, FillAtFactory);
    if (bytes != nullptr) flash.Region = {bytes, sectors * SECTOR};
    return bytes != nullptr;
}

void Reset(FUNCTION& function, RESET kind) {
    const FLASH& flash = FlashOf(function);
    const uint32_t first = flash.Start / SECTOR;
    const uint32_t sectors = flash.Region.size() / SECTOR;
    // With the region at 0x10000 and two sectors, the first is 16 and the last 17, which gives
    // 0x0011'0010.
    Cell(function, BaseOf(function) + REGION) = first | REGION_LAST.With(first + sectors - 1);
    // Overwrites the whole register: busy and old results go, and a descriptor that a test had
    // invalidated is valid again.
    Cell(function, BaseOf(function) + CYCLE) =
        CYCLE_DESCRIPTOR_VALID | CYCLE_ERASE_SIZE.With(flash.EraseCode);
    if (kind == RESET::POWER && TypeOf(function) == ZWBR)
        Cell(function, STRAPS) = STRAPS_SECTORS.With(sectors - 1);
}

template <uint32_t BASE>
constexpr REGISTER kRegisters[] = {
    {.Offset = STRAPS, .Shared = true, .ReadOnly = ALL_BITS},
    {.Offset = BASE + REGION, .ReadOnly = ALL_BITS},
    {.Offset = BASE + CYCLE,
     .ReadOnly = CYCLE_GO | BITS{15, 3}.Mask(),
     .ClearOnOne = CYCLE_RESULTS,
     .Write = WriteCycle},
};

constexpr REGISTER kStateRegisters[] = {
    {.Offset = NVM_STATE,
     .ReadOnly = NVM_STATE_BANK.Mask() | NVM_STATE_LOADED | NVM_STATE_PRESENT,
     .Read = ReadNvmState},
};

}  // namespace

// The descriptor: its signature, where its component section lies, and there the size.
void FillFlashOfChipset(FUNCTION& function, std::span<uint8_t> flash) {
    // The lowest byte comes first, so byte 4 is the 3 that points to 0x30 in units of 16 bytes.
    Put(flash.data(), {0, 5}, 0x03'0FF0'A55A);
    // Counts the doublings above 512 KiB: 8 MiB is 2^23 and gives 4. A smaller flash is held at 0.
    flash[0x30] = std::max(std::countr_zero(flash.size()) - 19, 0);
    const std::span<uint8_t> region = RegionIn(function.Device, flash);
    if (!region.empty()) FillAtFactory(function.Device, region.data(), region.size());
}

extern const TOPIC kChipsetFlashTopic = {
    .Registers = kRegisters<CHIPSET_FLASH_REGISTERS>, .Create = Create, .Reset = Reset};
extern const TOPIC kRqkFlashTopic = {
    .Registers = kRegisters<RQK_BASE>, .Create = Create, .Reset = Reset};
extern const TOPIC kChipsetNvmStateTopic = {.Registers = kStateRegisters};

}  // namespace dovra_model

using namespace dovra_model;

std::span<uint8_t> DovraModelChipsetFlash(MACHINE_DEVICE* device) {
    return FlashOf(ENTRY(device).Function).Region;
}

bool DovraModelFailChipsetCycle(MACHINE_DEVICE* device, uint32_t n, uint32_t times) {
    const ENTRY entry(device);
    // The new order replaces the old one and starts with an empty Request; the answer comes from
    // the old one.
    return std::exchange(FlashOf(entry.Function).Failure, {n, times}).Request.has_value();
}

void DovraModelHangChipsetFlash(MACHINE_DEVICE* device) {
    const ENTRY entry(device);
    FlashOf(entry.Function).Hangs = true;
}

void DovraModelInvalidateFlashDescriptor(MACHINE_DEVICE* device) {
    const ENTRY entry(device);
    Cell(entry.Function, BaseOf(entry.Function) + CYCLE) &= ~CYCLE_DESCRIPTOR_VALID;
}
