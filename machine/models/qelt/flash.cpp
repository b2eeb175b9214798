/*
 * Keeps the NVM of a controller: the flash image, the shadow RAM over its first bank, and the
 * window through which the host reads the flash. The shadow RAM is the flash itself until
 * something detaches it; from then on it is a copy, until SaveShadowRam writes it back or a
 * firmware or power reset drops it. Create maps the image and stores the settings, and a power
 * reset applies them to the registers and decides whether the NVM counts as blank. This state
 * belongs to the controller, so the first function sets it up for all.
 */
#include "machine/models/qelt/flash.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <string_view>

#include "machine/models/qelt/qelt_model.h"

namespace qelt_model {
namespace {

constexpr uint32_t FLASH_DEBUG = 0x7'3254;
constexpr uint32_t DEBUG_ON = Bit(0);

constexpr uint32_t WINDOW_CONTROL = 0x9'CE78;
// Three bits, for windows of SMALLEST_WINDOW << 0 to << 7, that is 64 KiB to 8 MiB.
constexpr BITS WINDOW_SIZE = {8, 6};
constexpr uint32_t WINDOW_VISIBLE = Bit(3);
constexpr uint32_t SMALLEST_WINDOW = 0x1'0000;

constexpr uint32_t NVM_GEOMETRY = 0xB'6100;
constexpr BITS NVM_SIZE = {7, 5};  // 512 words times two to this power

constexpr uint32_t NVM_MODE = 0xB'6108;
constexpr uint32_t NVM_VALID = Bit(6);

constexpr BITS BANK_MARK = {7, 6};  // of word 0
constexpr uint32_t MARK_VALID = 1;
// Words that hold the start of an area which the checksum leaves out. In the factory image these
// areas are words 0x400 to 0x5FF and 0xF00 to 0x10FF.
constexpr uint32_t kUnsummedPointers[] = {0x2F, 0x3E};
constexpr uint32_t UNSUMMED_WORDS = 512;
constexpr uint32_t CHECKSUM_WORD = 0x3F;
constexpr uint16_t CHECKSUM_TOTAL = 0xBABA;

constexpr uint32_t MEGABYTE = 0x10'0000;
constexpr uint32_t kPartNumberBlock = 0x100;

// Word numbers and values; words not listed stay 0xFFFF. In the part number block, the count 6
// covers its own word and five of text, with the earlier character in the high byte.
constexpr struct {
    uint32_t Number;
    uint32_t Value;
} kFactoryWords[] = {
    {0x00, BANK_MARK.With(MARK_VALID)},
    {0x15, 0xFAFA},  // there is a part number
    {0x16, kPartNumberBlock},
    {0x18, 0x1020},  // versions
    {0x29, 0x2003},
    {0x2D, 0x0A17},
    {0x2E, 0x8000},
    {0x2F, 0x0400},
    {0x3E, 0x0F00},
    {MODULE_13_POINTER, POINTER_IN_SECTORS | QELT_MODEL_MODULE_13_START / SECTOR_BYTES},
    {MODULE_13_POINTER + 1, QELT_MODEL_MODULE_13_SIZE / SECTOR_BYTES},
    {MODULE_7_POINTER, POINTER_IN_SECTORS | QELT_MODEL_MODULE_7_START / SECTOR_BYTES},
    {MODULE_7_POINTER + 1, QELT_MODEL_MODULE_7_SIZE / SECTOR_BYTES},
    {kPartNumberBlock, 6},
    {kPartNumberBlock + 1, 'Q' << 8 | '1'},
    {kPartNumberBlock + 2, '0' << 8 | '0'},
    {kPartNumberBlock + 3, '4' << 8 | '7'},
    {kPartNumberBlock + 4, '-' << 8 | '0'},
    {kPartNumberBlock + 5, '0' << 8 | '2'},
};

struct NVM {
    uint32_t PowerOnWindow = 0;
    bool AlwaysBlank = false;
    bool Debug = false;
    bool Blank = false;
    std::vector<uint8_t> ShadowRam;  // empty: not detached
};

NVM& NvmOf(CONTROLLER& controller) { return controller.State.Of<NVM>(); }

// Gives the value that word 0x3F must have for all summed words, itself included, to add up to
// 0xBABA modulo 0x10000. The stored checksum is skipped, so the result does not depend on it.
uint16_t Checksum(const uint8_t* bank, uint32_t words) {
    uint16_t checksum = CHECKSUM_TOTAL;
    for (uint32_t word = 0; word < words; word++) {
        const bool unsummed = std::ranges::any_of(kUnsummedPointers, [&](uint32_t pointer) {
            // One unsigned comparison covers both ends: for a pointer of 0x400, word 0x3FF wraps
            // to a huge number and is summed, 0x400 to 0x5FF are not.
            return word - Get(bank, Word(pointer)) < UNSUMMED_WORDS;
        });
        if (!unsummed && word != CHECKSUM_WORD) checksum -= Get(bank, Word(word));
    }
    return checksum;
}

// No two sectors get the same bytes.
void FillModule(uint8_t* flash, uint32_t start, uint32_t size) {
    for (uint32_t at = start; at < start + size; at++) flash[at] = static_cast<uint8_t>(at % 251);
}

void WriteFactoryImage(MACHINE_DEVICE* device, uint8_t* flash, size_t size) {
    std::memset(flash, 0xFF, size);
    for (const auto& word : kFactoryWords) Put(flash, Word(word.Number), word.Value);
    // After the words and pointers it depends on, and before the modules, which therefore must lie
    // outside the summed words.
    Put(flash, Word(CHECKSUM_WORD), Checksum(flash, QELT_MODEL_SHADOW_RAM_WORDS));
    FillModule(flash, QELT_MODEL_MODULE_7_START, QELT_MODEL_MODULE_7_SIZE);
    FillModule(flash, QELT_MODEL_MODULE_13_START, QELT_MODEL_MODULE_13_SIZE);
}

// The read-only ones are closed to the host alone; Reset sets their cells directly. WINDOW_CONTROL
// stays writable, so the host can open, close or resize the window.
constexpr REGISTER kRegisters[] = {
    {.Offset = FLASH_DEBUG, .Shared = true, .ReadOnly = ALL_BITS},
    {.Offset = WINDOW_CONTROL, .Shared = true},
    {.Offset = NVM_GEOMETRY,
     .PowerOnValue = NVM_SIZE.With(6),
     .Shared = true,
     .ReadOnly = ALL_BITS},
    {.Offset = NVM_MODE, .Shared = true, .ReadOnly = ALL_BITS},
};

uint32_t WindowSetting(MACHINE_DEVICE* device, uint32_t flash_size) {
    // For a power of two, the number of doublings from 64 KiB: 4 MiB is 64 times as much and gives
    // 6. Create has refused other sizes before this.
    const uint32_t fitting = std::countr_zero(flash_size / SMALLEST_WINDOW);
    // Compared as text first, since "none" is no number. The window keeps its fitting size but is
    // not visible.
    if (std::string_view(MachineTextSetting(device, "window", "")) == "none") {
        return WINDOW_SIZE.With(fitting);
    }
    return WINDOW_VISIBLE | WINDOW_SIZE.With(MachineNumberSetting(device, "window", fitting, 7));
}

bool Create(FUNCTION& function) {
    if (!IsFirst(function)) return true;
    MACHINE_DEVICE* device = function.Device;
    const uint32_t megabytes = MachineNumberSetting(device, "flash", 4, 8);
    // Catches 0, 3, 5, 6 and 7, which the range lets through.
    if (!std::has_single_bit(megabytes)) return MachineRefuse("flash= is 1, 2, 4 or 8");

    brenq_model::FLASH_PART& flash = brenq_model::FlashPartOf(*function.Controller);
    flash.Part.Size = megabytes * MEGABYTE;
    flash.Part.ProgramTime = 0;  // the controller's own transfer time covers it
    flash.Part.Bytes = MachineMapImage(device, "image", flash.Part.Size, WriteFactoryImage);
    // The copy is taken while the flash still has its old words, so the shadow RAM does not change
    // along with the flash.
    flash.BeforeChange = [](CONTROLLER& controller) { DetachShadowRam(controller); };

    NVM& nvm = NvmOf(*function.Controller);
    nvm.PowerOnWindow = WindowSetting(device, flash.Part.Size);
    nvm.AlwaysBlank = MachineNumberSetting(device, "blank", 0, 1) != 0;
    nvm.Debug = MachineNumberSetting(device, "debug", 0, 1) != 0;
    return flash.Part.Bytes != nullptr;
}

void Reset(FUNCTION& function, RESET kind) {
    if (kind < RESET::FIRMWARE || !IsFirst(function)) return;
    CONTROLLER& controller = *function.Controller;
    NVM& nvm = NvmOf(controller);
    // Unsaved changes are lost, and the shadow RAM is the flash again. This must precede the read
    // of word 0 below, which has to come from the flash.
    nvm.ShadowRam.clear();
    if (kind != RESET::POWER) return;
    brenq_model::FlashPartOf(controller).Part.State = {};
    const uint32_t control = Get(ShadowRam(controller), Word(0));
    // Decided at power-on alone; a later change of word 0 shows after the next one. Erased flash
    // has 3 in these bits and so counts as blank, 0x0040 has the valid 1.
    nvm.Blank = nvm.AlwaysBlank || BANK_MARK.Of(control) != MARK_VALID;
    Cell(function, NVM_MODE) = nvm.Blank ? 0 : NVM_VALID;
    Cell(function, FLASH_DEBUG) = nvm.Debug ? DEBUG_ON : 0;
    Cell(function, WINDOW_CONTROL) = nvm.PowerOnWindow;
}

}  // namespace

extern const TOPIC kFlashTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};

bool IsBlank(CONTROLLER& controller) { return NvmOf(controller).Blank; }

// Ask again after a detach, save or reset instead of keeping the pointer, since the bytes may have
// moved between flash and copy.
const uint8_t* ShadowRam(CONTROLLER& controller) {
    const std::vector<uint8_t>& copy = NvmOf(controller).ShadowRam;
    return copy.empty() ? FlashBytes(controller).data() : copy.data();
}

uint8_t* DetachShadowRam(CONTROLLER& controller) {
    std::vector<uint8_t>& copy = NvmOf(controller).ShadowRam;
    const uint8_t* bank = FlashBytes(controller).data();
    // A copy that exists is kept, so repeated calls do not undo changes made in it.
    if (copy.empty()) copy.assign(bank, bank + BANK_BYTES);
    return copy.data();
}

void SaveShadowRam(CONTROLLER& controller) {
    std::vector<uint8_t>& copy = NvmOf(controller).ShadowRam;
    // Goes straight into the image, without BeforeChange. With nothing detached the copy is empty
    // and the flash stays as it is.
    std::ranges::copy(copy, FlashBytes(controller).begin());
    copy.clear();
}

// All or nothing: a read that passes the window's end, or comes while the window is hidden or the
// flash busy, gives 0xFF in all its bytes. With size 6, 4 bytes at 0x3FFFFC are answered, at
// 0x3FFFFE not.
uint64_t ReadFlashWindow(FUNCTION& function, uint64_t address, uint32_t bytes) {
    const uint32_t control = Cell(function, WINDOW_CONTROL);
    const bool answers = (control & WINDOW_VISIBLE) &&
                         address + bytes <= SMALLEST_WINDOW << WINDOW_SIZE.Of(control) &&
                         !brenq_model::IsFlashBusy(*function.Controller);
    const std::span<const uint8_t> flash = FlashBytes(*function.Controller);
    uint64_t value = 0;
    for (uint32_t i = 0; i < bytes; i++) {
        // A window larger than the flash shows it repeatedly.
        value |= uint64_t{answers ? flash[(address + i) % flash.size()] : 0xFFu} << 8 * i;
    }
    return value;
}

}  // namespace qelt_model

using namespace qelt_model;

std::span<uint8_t> QeltModelFlash(MACHINE_DEVICE* device) {
    return FlashBytes(ENTRY(device).Controller);
}

// Reads the shadow RAM, so it shows changes that are not yet saved.
uint16_t QeltModelWord(MACHINE_DEVICE* device, uint32_t word) {
    return static_cast<uint16_t>(Get(ShadowRam(ENTRY(device).Controller), Word(word)));
}

// Writes the flash and, if there is one, the detached copy, so that the two agree on this word.
// The checksum is not adjusted; QeltModelChecksum computes the fitting one.
void QeltModelSetWord(MACHINE_DEVICE* device, uint32_t word, uint16_t value) {
    const ENTRY entry(device);
    Put(FlashBytes(entry.Controller).data(), Word(word), value);
    std::vector<uint8_t>& copy = NvmOf(entry.Controller).ShadowRam;
    if (!copy.empty()) Put(copy.data(), Word(word), value);
}

uint16_t QeltModelChecksum(MACHINE_DEVICE* device, uint32_t words) {
    return Checksum(ShadowRam(ENTRY(device).Controller), words);
}
