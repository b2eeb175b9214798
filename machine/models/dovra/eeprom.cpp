// The serial EEPROM: its lines in the control register, request and grant, the word registers.
// K363, K364 and K333 may have a flash in its place, whose words they keep in a shadow RAM.
#include <algorithm>
#include <bit>
#include <cstring>
#include <string_view>
#include <utility>

#include "machine/models/dovra/controller.h"
#include "machine/models/dovra/dovra_model.h"
#include "machine/models/dovra/flash.h"
#include "machine/parts/serial_eeprom.h"

namespace dovra_model {
namespace {

constexpr uint32_t EEPROM_CONTROL = 0x10;
constexpr uint32_t FLASH_WRITABLE = Bit(25);
constexpr uint32_t AUTONOMOUS_UPDATE = Bit(20);
constexpr uint32_t COMMIT = Bit(19);
constexpr uint32_t DETECTED = Bit(19);  // K475 and K476
constexpr uint32_t IS_FLASH = Bit(16) | Bit(15);
constexpr uint32_t CLEAR_ERRORS = Bit(18);  // K475
constexpr BITS ERRORS = {17, 15};
constexpr uint32_t BLOCKED = Bit(15);  // K330; cleared by writing it
constexpr BITS SIZE_CODE = {14, 11};
constexpr uint32_t IS_SPI = Bit(13);  // K301 to K307B, which have no size code
constexpr uint32_t WIDE_ADDRESS = Bit(10);
constexpr uint32_t LOAD_DONE = Bit(9);
constexpr uint32_t LARGE_MICROWIRE = Bit(9);  // K300 to K306B
constexpr uint32_t PRESENT = Bit(8);
constexpr uint32_t GRANT = Bit(7);
constexpr uint32_t REQUEST = Bit(6);
constexpr uint32_t OUTPUT = Bit(3);
constexpr uint32_t INPUT = Bit(2);
constexpr uint32_t SELECT = Bit(1);
constexpr uint32_t CLOCK = Bit(0);
// Size code, address width, load done, present, grant and the output line are answers of the
// model, so a write must not change them.
constexpr uint32_t NOT_WRITABLE = BITS{14, 7}.Mask() | OUTPUT;

constexpr uint32_t EXTENDED_CONTROL = 0x18;
constexpr uint32_t RELOAD = Bit(13);

constexpr uint32_t WORD_READ = 0x14;
constexpr uint32_t WORD_WRITE = 0x102C;
constexpr BITS WORD_DATA = {31, 16};
constexpr BITS WORD_ADDRESS = {15, 2};
constexpr uint32_t WORD_DONE = Bit(1);
constexpr uint32_t WORD_START = Bit(0);

constexpr uint32_t FLASH_OPCODES = 0x103C;

// K361 and K362 lock their size word while it has the signature.
constexpr uint32_t SIZE_WORD = 0x12;
constexpr BITS SIGNATURE = {15, 14};
constexpr uint32_t PATCH_POINTER_WORD = 0xF8;
constexpr uint32_t PATCH_WORDS = 68;
constexpr uint32_t SOFTWARE_SEMAPHORE = 0x5B50;
constexpr uint32_t WAKE_FIRMWARE = Bit(2);
constexpr uint32_t FIRMWARE_STATE = 0x5B54;
constexpr uint32_t FIRMWARE_HAS_EEPROM = Bit(0);

constexpr uint64_t kPatchUs = 30 * MILLISECOND;
constexpr uint64_t kLoadUs = 1'500;
constexpr uint64_t kWordReadUs = 12;
constexpr uint64_t kCommitUs = 40 * MILLISECOND;
constexpr uint32_t kShadowWords = 2048;
constexpr uint32_t kSectionWords = 0x40;
constexpr uint16_t kSectionSum = 0xBABA;
constexpr uint32_t kMostWords = 0x8000;

// There is one for each controller, shared by its functions; Owner says whose pins reach the part.
// Times are compared with MachineTime(), and NEVER stands for a step that was made to fail.
struct EEPROM {
    MACHINE_SERIAL_EEPROM Part;
    FUNCTION* Owner = nullptr;
    // 0 means that no failure is due.
    uint32_t StepsToFailure = 0;
    bool Failed = false;
    // Stays set once the grant step has failed, until DovraModelFailEepromStep is called again.
    bool RefusesGrant = false;
    std::vector<uint8_t> Shadow;  // empty unless the cells are a flash
    uint64_t WordWrittenAt = 0;
    uint64_t CommittedAt = 0;
};

EEPROM& EepromOf(FUNCTION& function) { return function.Controller->State.Of<EEPROM>(); }

bool IsSpi(const EEPROM& eeprom) { return eeprom.Part.Protocol == MACHINE_EEPROM_PROTOCOL::SPI; }

// Earlier types have no request and grant, so Arbitrate gives them the part without asking.
bool HasGrant(const FUNCTION& function) { return TypeOf(function) >= K300; }

// Each call uses up a step, so call it only where a step really begins. With n = 2 the first call
// counts down to 1 and passes, the second reaches 0 and fails, and later ones pass again.
bool StepFails(EEPROM& eeprom) {
    if (eeprom.StepsToFailure == 0 || --eeprom.StepsToFailure != 0) return false;
    return eeprom.Failed = true;
}

// Turns a word number into its place in bytes: word 0x12 is the two bytes from 0x24 on.
BYTES Word(uint32_t word) { return {2 * word, 2}; }

uint16_t ReadNvm(FUNCTION& function, uint32_t word) {
    const EEPROM& eeprom = EepromOf(function);
    const MACHINE_EEPROM& cells = eeprom.Part.Cells;
    // A flash is read through its shadow RAM, so words that are not committed yet are seen here.
    // Word numbers beyond the part wrap around.
    return Get(eeprom.Shadow.empty() ? cells.Bytes : eeprom.Shadow.data(),
               Word(word % cells.Words));
}

// K301 to K307B learn the size of an SPI part from the part.
void NoteSize(uint8_t* section, uint32_t words) {
    const uint16_t wide_address = words > 256 ? Bit(9) : 0;
    // For 4096 words this is 5 << 10 with bit 9, 0x1600; for 256 it is 0x0400. The max is for 64
    // words, which would give -1.
    SetFactoryWord(section, SIZE_WORD,
                   std::max(std::countr_zero(words) - 7, 0) << 10 | wide_address);
}

// Without configured=1 a part comes as from its maker: valid, but not signed off for a product.
void NoteSignature(FUNCTION& function, uint8_t* section, uint32_t words) {
    if (MachineNumberSetting(function.Device, "configured", 0, 1) == 0) return;
    // 4096 words give 6 << 10, or 0x1800, which with the signature makes 0x5800.
    const uint16_t size = (std::countr_zero(words) - 6) << 10;
    if (TypeOf(function) <= K307B) {
        SetFactoryWord(section, 0x0A, SIGNATURE.With(1));
    } else {
        SetFactoryWord(section, SIZE_WORD,
                       IsType(function, K363, K333) ? 0x7E00 : SIGNATURE.With(1) | size);
    }
}

// Where each range of types keeps the size code of its flash: the word, the shift within it and
// the largest code it takes.
constexpr struct {
    uint32_t LastType;
    uint32_t Word;
    uint32_t Shift;
    uint32_t LargestCode;
    uint32_t Others;  // what a board with a flash has besides
} kFlashSizeWords[] = {
    {K307B, 0x0F, 9, 3, 0},
    {K366, 0x0F, 8, UINT32_MAX, 0},
    {K330, 0x0F, 8, UINT32_MAX, Bit(5)},
    {K476, 0x28, 1, UINT32_MAX, Bit(0)},
};

void NoteFlashSize(FUNCTION& function, uint8_t* section) {
    const auto& row = RowOfType(kFlashSizeWords, TypeOf(function));
    const uint32_t code = std::min(FlashSizeCode(function), row.LargestCode);
    // The bits that the word has already are kept: code 2 at shift 9 turns the 0x3000 of
    // FillNvmSection into 0x3400.
    SetFactoryWord(section, row.Word,
                   Get(section, Word(row.Word)) | code << row.Shift | row.Others);
}

// The order matters. The section has to be filled, checksum included, before the Note functions
// change words in it, because SetFactoryWord only corrects a checksum that is already right.
void FillAtFactory(MACHINE_DEVICE* device, uint8_t* bytes, size_t size) {
    std::memset(bytes, 0xFF, size);
    FillNvmSection(bytes, device->Place, 0);
    FUNCTION& function = FunctionOf(device);
    if (IsType(function, K301, K307B) && IsSpi(EepromOf(function))) NoteSize(bytes, size / 2);
    NoteSignature(function, bytes, size / 2);
    if (FlashBytes(function) != 0) NoteFlashSize(function, bytes);
    if (!IsType(function, K330, K476)) return;
    // Ports 1 to 3 have their sections at words 0x80, 0xC0 and 0x100; words 0x40 to 0x7F stay
    // erased. The bound leaves out a section that does not fit whole: 256 words have room for
    // ports 1 and 2 but not for 3.
    for (uint8_t port = 1; port < 4 && 2 * kSectionWords * (port + 2) <= size; port++) {
        FillNvmSection(bytes + 2 * kSectionWords * (port + 1), device->Place, port);
    }
}

// What the control register tells of the part.
struct GEOMETRY_BITS {
    uint32_t LastType;
    uint32_t Present;
    uint32_t Wide;
    uint32_t Spi;
    bool HasSizeCode;
};

constexpr GEOMETRY_BITS kGeometryBits[] = {
    {K304, 0, 0, 0, false},
    {K306B, PRESENT, LARGE_MICROWIRE, 0, false},
    {K307B, PRESENT, WIDE_ADDRESS, IS_SPI, false},
    {K476, PRESENT, WIDE_ADDRESS, 0, true},
};

uint32_t Geometry(FUNCTION& function) {
    const EEPROM& eeprom = EepromOf(function);
    // Wide means 16 address bits with SPI, but 8 with Microwire, where the small part has 6.
    const bool wide = eeprom.Part.AddressBits == (IsSpi(eeprom) ? 16 : 8);
    const GEOMETRY_BITS& bits = RowOfType(kGeometryBits, TypeOf(function));
    const uint32_t value = bits.Present | (wide ? bits.Wide : 0) | (IsSpi(eeprom) ? bits.Spi : 0);
    if (!bits.HasSizeCode) return value;
    const uint32_t words =
        eeprom.Shadow.empty() ? eeprom.Part.Cells.Words : FlashPartOf(function).Bytes.size() / 2;
    // The code is the power of two less 6: 64 words give 0 and 4096 give 6. With a flash it tells
    // the size of the whole flash, not of the shadow RAM.
    return value | SIZE_CODE.With(std::countr_zero(words) - 6);
}

void Deselect(EEPROM& eeprom) {
    // The select line of SPI is active low and that of Microwire active high, so the level that
    // deselects depends on the protocol.
    MachineSerialEepromSetPins(&eeprom.Part, IsSpi(eeprom), false, false);
}

// A request that found the part taken is granted when its function looks again.
void Arbitrate(FUNCTION& function) {
    // Reads and writes of the control register both come here. The owner keeps the part until it
    // drops its request or is reset; nothing is handed over by itself, so a waiting function has
    // to poll.
    EEPROM& eeprom = EepromOf(function);
    const bool wanted = !HasGrant(function) || (Cell(function, EEPROM_CONTROL) & REQUEST);
    if (!wanted && eeprom.Owner == &function) {
        eeprom.Owner = nullptr;
        Deselect(eeprom);
    }
    // Returning here for the owner as well makes the steps below count once for a grant, and not
    // at each later access.
    if (!wanted || eeprom.Owner != nullptr) return;
    if (HasGrant(function)) {
        if (StepFails(eeprom)) eeprom.RefusesGrant = true;
        if (eeprom.RefusesGrant || IsHeldByAnotherAgent(function, "nvm")) return;
        // The grant still comes, but the part stays busy, so the failure shows only when its
        // status is polled.
        if (IsSpi(eeprom) && StepFails(eeprom)) eeprom.Part.Cells.BusyUntil = NEVER;
    }
    eeprom.Owner = &function;
}

uint32_t ReadControl(FUNCTION& function, uint32_t offset) {
    // A read can therefore change the owner, which is how a polling function gets its grant.
    Arbitrate(function);
    const EEPROM& eeprom = EepromOf(function);
    const bool owns = eeprom.Owner == &function;
    uint32_t value = Cell(function, offset) | Geometry(function);
    if (owns && HasGrant(function)) value |= GRANT;
    if (IsType(function, K475, K476)) value |= DETECTED;
    if (!eeprom.Shadow.empty()) {
        // The stored COMMIT bit is replaced by whether a commit is still under way. After a failed
        // one CommittedAt is NEVER, and the bit stays set.
        value = (value & ~COMMIT) | IS_FLASH | (MachineTime() < eeprom.CommittedAt ? COMMIT : 0);
        if (FlashPartOf(function).Access != FLASH_ACCESS::SHARED) value |= FLASH_WRITABLE;
    }
    // Without ownership the line reads high, whatever the part puts out for another function.
    if (!owns || MachineSerialEepromOutput(&eeprom.Part)) value |= OUTPUT;
    return value;
}

// With the wrong opcodes nothing is erased, and the words are programmed over the old ones.
void Commit(FUNCTION& function) {
    EEPROM& eeprom = EepromOf(function);
    // A commit during another one is ignored, and after a failed one this holds until the test
    // ends the failure.
    if (eeprom.Shadow.empty() || MachineTime() < eeprom.CommittedAt) return;
    eeprom.CommittedAt = StepFails(eeprom) ? NEVER : MachineTime() + kCommitUs;
    // A failed commit leaves the flash as it was.
    if (eeprom.CommittedAt == NEVER) return;
    uint8_t* bank = eeprom.Part.Cells.Bytes;
    if (CanEraseForCommit(function)) std::fill_n(bank, eeprom.Shadow.size(), 0xFF);
    // Programming can only clear bits, hence the AND. After an erase 0xFF & byte is the byte
    // itself; without it an old 0x0F and a new 0xF0 leave 0x00. The bytes change at once, and only
    // the COMMIT bit takes kCommitUs.
    for (const uint8_t byte : eeprom.Shadow) *bank++ &= byte;
}

// Only a test sets the error bits.
uint32_t WithErrors(FUNCTION& function, uint32_t value) {
    const uint32_t before = Cell(function, EEPROM_CONTROL);
    // The bit survives only if it was set and the write has 0 there; writing 1 clears it, and a
    // write cannot set it.
    if (TypeOf(function) == K330) return (value & ~BLOCKED) | (before & ~value & BLOCKED);
    if (TypeOf(function) != K475) return value;
    // CLEAR_ERRORS drops all the error bits together and is not stored itself. Without it they
    // stay, whatever the write has in their place.
    const uint32_t errors = value & CLEAR_ERRORS ? 0 : before & ERRORS.Mask();
    return (value & ~(CLEAR_ERRORS | ERRORS.Mask())) | errors;
}

void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    // WithErrors needs the old value, so it runs before the store, and Arbitrate needs the new
    // request bit, so it runs after. A request that is granted at once lets the pins of the same
    // write through.
    Store(function, offset, WithErrors(function, value));
    Arbitrate(function);
    EEPROM& eeprom = EepromOf(function);
    // Stands before the check of the owner, as a commit needs no grant.
    if (value & COMMIT) Commit(function);
    if (eeprom.Owner != &function) return;
    // The pins give no direct sign that a write has begun; a change of BusyUntil across the call
    // shows it.
    const uint64_t busy_before = eeprom.Part.Cells.BusyUntil;
    const uint16_t size_word = Get(eeprom.Part.Cells.Bytes, Word(SIZE_WORD));
    MachineSerialEepromSetPins(&eeprom.Part, value & SELECT, value & CLOCK, value & INPUT);
    // The size word is put back after the pins have moved, which undoes a serial write to it. The
    // old word decides, so an unsigned word can still be signed, but a signed one cannot be
    // unsigned this way.
    if (IsType(function, K361, K362) && SIGNATURE.Of(size_word) == 1)
        Put(eeprom.Part.Cells.Bytes, Word(SIZE_WORD), size_word);
    const bool write_began = eeprom.Part.Cells.BusyUntil != busy_before;
    // With SPI the busy step was counted at the grant, so only Microwire counts one here.
    if (write_began && !IsSpi(eeprom) && StepFails(eeprom)) eeprom.Part.Cells.BusyUntil = NEVER;
}

// The controller waits for a write that is under way.
void StartWordRead(FUNCTION& function, uint32_t offset, uint32_t value) {
    // Drops the old data and WORD_DONE, so that a poll cannot take the last result for the new
    // one.
    Cell(function, offset) = value & WORD_ADDRESS.Mask();
    EEPROM& eeprom = EepromOf(function);
    const uint64_t free_at = std::max(eeprom.Part.Cells.BusyUntil, MachineTime());
    // WORD_DONE then never comes for this read. StepFails stands after the start bit, so that a
    // write without it does not use up a step.
    if (!(value & WORD_START) || StepFails(eeprom) || free_at == NEVER) return;
    // A part that is busy for 3000 more microseconds answers after 3012. The word is fetched at
    // that time, so it has what the write left.
    After(function, free_at - MachineTime() + kWordReadUs, [&function, offset, value] {
        const auto read = PortOf(function).ReadNvm;
        const uint16_t word = read ? read(function, WORD_ADDRESS.Of(value)) : 0xFFFF;
        Cell(function, offset) = (value & WORD_ADDRESS.Mask()) | WORD_DATA.With(word) | WORD_DONE;
    });
}

uint32_t ReadWordWrite(FUNCTION& function, uint32_t offset) {
    // WORD_DONE is worked out on reading and not stored. WordWrittenAt begins at 0, so the
    // register shows done before its first write.
    return Cell(function, offset) |
           (MachineTime() >= EepromOf(function).WordWrittenAt ? WORD_DONE : 0);
}

// A word that comes before the last one is done gets lost.
void StartWordWrite(FUNCTION& function, uint32_t offset, uint32_t value) {
    EEPROM& eeprom = EepromOf(function);
    if (MachineTime() < eeprom.WordWrittenAt) return;
    Cell(function, offset) = value & ~(WORD_DONE | WORD_START);
    if (!(value & WORD_START)) return;
    MACHINE_EEPROM& cells = eeprom.Part.Cells;
    const uint32_t word = WORD_ADDRESS.Of(value) % cells.Words;
    if (StepFails(eeprom)) {
        // WORD_DONE stays clear, and the check at the top drops the words that follow until the
        // test ends the failure.
        eeprom.WordWrittenAt = NEVER;
    } else if (eeprom.Shadow.empty()) {
        MachineEepromWrite(&cells, word, WORD_DATA.Of(value));
        eeprom.WordWrittenAt = cells.BusyUntil;
    } else {
        // Only the shadow RAM changes; the flash gets the word with the next commit.
        Put(eeprom.Shadow.data(), Word(word), WORD_DATA.Of(value));
        eeprom.WordWrittenAt = MachineTime() + kWordReadUs;
    }
}

void LoadShadowRam(FUNCTION& function, RESET kind) {
    EEPROM& eeprom = EepromOf(function);
    // Other resets keep the shadow RAM, with words that were not committed.
    if (kind != RESET::POWER || eeprom.Shadow.empty()) return;
    std::copy_n(eeprom.Part.Cells.Bytes, eeprom.Shadow.size(), eeprom.Shadow.begin());
    Cell(function, EEPROM_CONTROL) |= AUTONOMOUS_UPDATE;
    WriteRegister(function, EXTENDED_CONTROL, RELOAD);  // the MAC's reset came first
}

void LoadFlashOpcodes(FUNCTION& function) {
    if (EepromOf(function).Shadow.empty()) return;
    const bool large_sectors = BITS{3, 2}.Of(ReadNvm(function, 0x12)) == 1;
    // Bit 16 tells of the large sectors, the next byte is the high byte of word 0x11 and the
    // lowest that of word 0x4A. Words 0x7E94, 0x2000 and 0x6000, as FillFlashOfK363 writes them
    // for 0x20, give 0x12060.
    Cell(function, FLASH_OPCODES) = (large_sectors ? Bit(16) : 0) |
                                    (ReadNvm(function, 0x11) & 0xFF00) |
                                    ReadNvm(function, 0x4A) >> 8;
}

bool Create(FUNCTION& function) {
    PortOf(function).ReadNvm = ReadNvm;
    // Each function needs the reader in its own port, but the part is shared and is set up once,
    // by the first.
    if (!IsFirst(function)) return true;

    MACHINE_DEVICE* device = function.Device;
    const std::string_view kind =
        MachineTextSetting(device, "nvm", TypeOf(function) <= K306B ? "microwire" : "spi");
    const bool flash = kind == "flash" && IsType(function, K363, K333);
    const bool spi = kind == "spi" || flash;
    if (flash && FlashBytes(function) == 0) return MachineRefuse("nvm=flash needs one") != nullptr;
    // nvm=flash on a type outside K363 to K333 is refused here too, as it counts as neither.
    if (!spi && kind != "microwire") return MachineRefuse("nvm is spi or microwire") != nullptr;
    const uint32_t usual_words = !spi ? 64 : TypeOf(function) <= K307B ? 256 : 4096;
    const uint32_t words =
        flash ? kShadowWords
              : MachineNumberSetting(device, "words", usual_words, spi ? kMostWords : 256);
    // The factory fill writes a whole section, so a smaller part would be overrun, and the size
    // codes count trailing zeros, which is exact only for a power of two.
    if (words < kSectionWords || !std::has_single_bit(words)) {
        return MachineRefuse("words is a power of two from 64 on") != nullptr;
    }

    MACHINE_SERIAL_EEPROM& part = EepromOf(function).Part;
    part.Protocol = spi ? MACHINE_EEPROM_PROTOCOL::SPI : MACHINE_EEPROM_PROTOCOL::MICROWIRE;
    part.AddressBits = spi ? (words <= 256 ? 8 : 16) : (words == 64 ? 6 : 8);
    part.PageBytes = words <= 256 ? 8 : words < kMostWords ? 32 : 128;
    part.Cells.Words = words;
    // With a flash the cells are its first 4096 bytes themselves, not a copy, so a commit lands in
    // the flash directly.
    part.Cells.Bytes = flash ? FlashPartOf(function).Bytes.data()
                             : MachineMapImage(device, "eeprom", 2 * words, FillAtFactory);
    // A shadow RAM that is not empty is the mark of a flash in the rest of the code here.
    if (flash) EepromOf(function).Shadow.resize(2 * words);
    return part.Cells.Bytes != nullptr;
}

void Reset(FUNCTION& function, RESET kind) {
    EEPROM& eeprom = EepromOf(function);
    // A function that is reset gives up only its own hold; another one keeps the part.
    if (eeprom.Owner == &function) {
        eeprom.Owner = nullptr;
        Deselect(eeprom);
    }
    LoadShadowRam(function, kind);
    // Reads its words from the shadow RAM, so that has to be loaded first.
    LoadFlashOpcodes(function);
    // On the Microwire types up to K306B bit 9 is LARGE_MICROWIRE and must not be set as
    // LOAD_DONE.
    if (TypeOf(function) <= K306B) return;
    After(function, kind == RESET::POWER ? 0 : kLoadUs,
          [&function] { Cell(function, EEPROM_CONTROL) |= LOAD_DONE; });
}

constexpr REGISTER kRegisters[] = {
    {.Offset = EEPROM_CONTROL,
     .ReadOnly = NOT_WRITABLE,
     .Read = ReadControl,
     .Write = WriteControl},
};

constexpr REGISTER kWordWriteRegisters[] = {
    {.Offset = WORD_WRITE, .Read = ReadWordWrite, .Write = StartWordWrite},
};

constexpr REGISTER kWordRegisters[] = {
    {.Offset = WORD_READ, .Write = StartWordRead},
};

}  // namespace

bool NvmStepFails(FUNCTION& function) { return StepFails(EepromOf(function)); }

void FillNvmSection(uint8_t* section, const MACHINE_PLACE& place, uint8_t port) {
    std::memset(section, 0, 2 * kSectionWords);
    // 0x02 marks a locally administered address; bus, device and port keep the addresses of
    // different ports apart.
    const uint8_t address[] = {0x02, 0x54, 0x56, place.Bus, place.Device, port};
    std::memcpy(section, address, sizeof address);
    Put(section, Word(0x08), 0xA123);  // board number
    Put(section, Word(0x09), 0x4506);
    Put(section, Word(0x0F), 0x3000);  // flow control in both directions
    for (uint32_t pointer : {0x37, 0x3C, 0x3D}) Put(section, Word(pointer), 0xFFFF);
    // The last word is still 0 here, so the loop may include it. What remains goes there, and the
    // 64 words then add up to 0xBABA modulo 0x10000.
    uint16_t rest = kSectionSum;
    for (uint32_t word = 0; word < kSectionWords; word++) rest -= Get(section, Word(word));
    Put(section, Word(kSectionWords - 1), rest);
}

void SetFactoryWord(uint8_t* section, uint32_t word, uint16_t value) {
    const BYTES checksum = Word(kSectionWords - 1);
    // The checksum takes up the difference: a word that goes from 0 to 0x000C lowers it by 12.
    // Words from 0x40 on are outside the sum and leave it alone.
    if (word < kSectionWords)
        Put(section, checksum, Get(section, checksum) + Get(section, Word(word)) - value);
    Put(section, Word(word), value);
}

void FillFlashOfK363(FUNCTION& function, std::span<uint8_t> flash) {
    const uint8_t sector_erase = SectorEraseOpcode(function);
    const uint8_t chip_erase = sector_erase == 0xDB ? 0 : sector_erase == 0x20 ? 0x60 : 0xC7;
    FillNvmSection(flash.data(), function.Device->Place, 0);
    if (TypeOf(function) == K364) SetFactoryWord(flash.data(), 0x10, 0x000C);  // runs KXB
    SetFactoryWord(flash.data(), 0x11, sector_erase << 8);
    // The two values differ in bit 2, from which LoadFlashOpcodes tells large sectors.
    SetFactoryWord(flash.data(), 0x12, sector_erase == 0xDB ? 0x7E90 : 0x7E94);
    SetFactoryWord(flash.data(), 0x4A, chip_erase << 8);
}

// Only a whole patch runs: one whose words add up to 0.
void RunEepromPatch(FUNCTION& function) {
    // An erased pointer of 0xFFFF does no harm: the reads wrap around, and the check of the start
    // turns it down.
    const uint32_t start = ReadNvm(function, PATCH_POINTER_WORD);
    uint16_t sum = 0;
    for (uint32_t i = 0; i < PATCH_WORDS; i++) sum += ReadNvm(function, start + i);
    if (!(Cell(function, SOFTWARE_SEMAPHORE) & WAKE_FIRMWARE) || start != 0x200 || sum != 0) return;
    Cell(function, FIRMWARE_STATE) |= FIRMWARE_HAS_EEPROM;
    // The bit is set before this, so a patch that fails holds the EEPROM for good, as seen in
    // FIRMWARE_STATE.
    if (NvmStepFails(function)) return;
    After(function, kPatchUs, [&function] {
        // Copies word 0x3F into the size word. It goes straight to the cells, past the lock in
        // WriteControl.
        Put(EepromOf(function).Part.Cells.Bytes, Word(SIZE_WORD),
            ReadNvm(function, kSectionWords - 1));
        Cell(function, FIRMWARE_STATE) &= ~FIRMWARE_HAS_EEPROM;
    });
}

extern const TOPIC kSerialEepromTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};
extern const TOPIC kWordReadTopic = {.Registers = kWordRegisters};
extern const TOPIC kWordWriteTopic = {.Registers = kWordWriteRegisters};

}  // namespace dovra_model

using namespace dovra_model;

uint32_t DovraModelEepromWords(MACHINE_DEVICE* device) {
    return EepromOf(ENTRY(device).Function).Part.Cells.Words;
}

uint16_t DovraModelEepromWord(MACHINE_DEVICE* device, uint32_t word) {
    const ENTRY entry(device);
    const MACHINE_EEPROM& cells = EepromOf(entry.Function).Part.Cells;
    // Reads the cells and not the shadow RAM, so a word that is not committed yet does not show.
    return Get(cells.Bytes, Word(word % cells.Words));
}

void DovraModelSetEepromWord(MACHINE_DEVICE* device, uint32_t word, uint16_t value) {
    const ENTRY entry(device);
    EEPROM& eeprom = EepromOf(entry.Function);
    const BYTES place = Word(word % eeprom.Part.Cells.Words);
    Put(eeprom.Part.Cells.Bytes, place, value);
    if (!eeprom.Shadow.empty()) Put(eeprom.Shadow.data(), place, value);
}

bool DovraModelFailEepromStep(MACHINE_DEVICE* device, uint32_t n) {
    const ENTRY entry(device);
    EEPROM& eeprom = EepromOf(entry.Function);
    eeprom.StepsToFailure = n;
    eeprom.RefusesGrant = false;
    // Only times of NEVER are reset; a write or commit that is properly under way still takes its
    // time.
    if (eeprom.Part.Cells.BusyUntil == NEVER) eeprom.Part.Cells.BusyUntil = 0;
    if (eeprom.WordWrittenAt == NEVER) eeprom.WordWrittenAt = 0;
    if (eeprom.CommittedAt == NEVER) eeprom.CommittedAt = 0;
    // Answers for the countdown set by the call before and forgets it, so the same failure is
    // reported once.
    return std::exchange(eeprom.Failed, false);
}
