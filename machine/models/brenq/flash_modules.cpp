/*
 * Carries out the firmware commands that erase and write modules of the NVM. A module's pointer
 * word in the shadow RAM leads to its area in the flash; the host erases the spare area, sends the
 * pieces through WriteModule, and the last piece makes FinishModule swap the two pointers and save
 * the shadow RAM. A flat NVM is its own spare, so there the pointers stay put. Bytes change inside
 * the callbacks given to CompleteWithEvent, after the checks that can refuse a command.
 */
#include "machine/models/brenq/flash_modules.h"

#include <algorithm>
#include <optional>

#include "machine/models/brenq/core/reset.h"
#include "machine/models/brenq/flash.h"
#include "machine/models/brenq/shadow_ram.h"

namespace brenq_model {
namespace {

constexpr uint16_t FIRST_FLAT_STRUCTURE = 0x4000;

constexpr uint8_t FIRMWARE_POINTER = 0x0B;
constexpr uint8_t FLAT_BODY_POINTER = 0x42;

// Time for the host to fetch the last event and to give the lock back.
constexpr uint64_t RESET_NOTICE = 250 * MILLISECOND;

// Metadata inside the shadow RAM leave no area behind. The one that the factory keeps for them,
// right behind the banks, becomes the spare one.
constexpr uint16_t RESERVE_AREA = POINTER_COUNTS_SECTORS | 2 * BANK_BYTES / SECTOR_BYTES;

// By pointer words.
struct SPARE_OF_MODULE {
    uint8_t Module;
    uint8_t Spare;
};
// Several modules share one spare area, so an update must be finished before another module with
// the same spare is begun.
constexpr SPARE_OF_MODULE kSpares[] = {
    {0x03, 0x46}, {0x04, 0x46}, {0x09, 0x46}, {0x0E, 0x46}, {0x0F, 0x46}, {0x3D, 0x46},
    {0x53, 0x46}, {0x05, 0x40}, {0x0B, 0x40}, {0x0C, 0x40}, {0x4D, 0x44}, {0x4F, 0x44},
};
constexpr uint8_t kSparePointers[] = {0x40, 0x42, 0x44, 0x46};

bool IsFlat(CONTROLLER& controller) {
    const uint16_t structure = ShadowWord(controller, STRUCTURE_VERSION_WORD);
    // 0xFFFF is what an erased word reads as; without the first test a blank NVM would pass for a
    // flat one.
    return structure != 0xFFFF && structure >= FIRST_FLAT_STRUCTURE;
}

// 0 for a word that points to nothing that the host may erase.
uint32_t ErasableBytes(CONTROLLER& controller, uint8_t pointer_word) {
    if (IsFlat(controller)) {
        if (pointer_word == FLAT_BODY_POINTER) return 0x20'0000;
        return pointer_word == 0x44 ? 0xA'F000 : 0;
    }
    if (std::ranges::count(kSparePointers, pointer_word) == 0) return 0;
    // The word after a spare's pointer holds its size in sectors: 3 stands for 0x3000 bytes.
    return ShadowWord(controller, pointer_word + 1) * SECTOR_BYTES;
}

// Empty unless it lies in the flash, behind the banks.
std::span<uint8_t> ErasableArea(CONTROLLER& controller, uint8_t pointer_word) {
    const std::span<uint8_t> flash = FlashBytes(controller);
    // Pointers count 16-bit words, hence the doubling. The sum below is done in 64 bits, so a wild
    // pointer can't wrap round to a valid place.
    const uint64_t start = uint64_t{PointedWord(ShadowWord(controller, pointer_word))} * 2;
    const uint32_t size = ErasableBytes(controller, pointer_word);
    if (start < 2 * BANK_BYTES || start + size > flash.size()) return {};
    return flash.subspan(start, size);
}

std::optional<uint8_t> SpareOf(CONTROLLER& controller, uint8_t module) {
    if (IsFlat(controller)) return module;
    const auto* row = std::ranges::find(kSpares, module, &SPARE_OF_MODULE::Module);
    if (row == std::end(kSpares)) return std::nullopt;
    return row->Spare;
}

// The checksum stays as right, or as wrong, as it was.
void SetPointer(uint8_t* shadow_ram, uint8_t word, uint16_t pointer) {
    // The sum of the words must not change. If a pointer grows from 0x0100 to 0x0180, the checksum
    // word falls by 0x80; 16-bit wrapping makes this work for a smaller pointer too.
    const uint16_t change = pointer - WordAt(shadow_ram, word);
    PutWord(shadow_ram, word, pointer);
    PutWord(shadow_ram, CHECKSUM_WORD, WordAt(shadow_ram, CHECKSUM_WORD) - change);
}

void SwitchOver(CONTROLLER& controller, uint8_t module, uint8_t spare) {
    uint8_t* shadow_ram = DetachShadowRam(controller);
    // Read before the first SetPointer overwrites it, as the spare takes over this place.
    const uint16_t old_place = WordAt(shadow_ram, module);
    // Only a pointer in sectors stands for an area that can be reused. Anything else is replaced
    // by RESERVE_AREA, or the spare would point into the shadow RAM or nowhere.
    const bool leaves_an_area = (old_place & POINTER_COUNTS_SECTORS) && !PointsNowhere(old_place);
    SetPointer(shadow_ram, module, WordAt(shadow_ram, spare));
    SetPointer(shadow_ram, spare, leaves_an_area ? old_place : RESERVE_AREA);
    SaveShadowRam(controller);
}

void FinishModule(FUNCTION& function, const COMMAND& command, const NVM_TRANSFER& event,
                  uint8_t module) {
    CONTROLLER& controller = *function.Controller;
    if (IsFlat(controller)) {
        // The event for the last piece has been asked for in WriteModule; this is a further one,
        // with no work attached, for the body alone.
        if (module == FLAT_BODY_POINTER) CompleteWithEvent(function, command, event, [] {});
        return;
    }
    // event.Module is the spare that WriteModule put there, not the module that the host named.
    SwitchOver(controller, module, event.Module);
    if (module == FIRMWARE_POINTER) {
        // The wait starts after the event's own latency, so that the host still gets the full
        // notice.
        AnnounceReset(function, RESET::FIRMWARE,
                      SwitchesOf(controller).EventLatency + RESET_NOTICE);
    }
}

uint16_t Erase(FUNCTION& function, COMMAND& command) {
    if (const uint16_t refusal = CheckNvmAccess(function, NVM_ACCESS::WRITE)) return refusal;
    const NVM_TRANSFER transfer = TransferOf(command);
    const std::span<uint8_t> area = ErasableArea(*function.Controller, transfer.Module);
    if (area.empty()) return BRENQ_MODEL_NOT_FOUND;
    CompleteWithEvent(function, command, transfer, [&] { std::ranges::fill(area, 0xFF); });
    return BRENQ_MODEL_DONE;
}

constexpr FIRMWARE_COMMAND kCommands[] = {
    Command<Erase>(0x0702),
};

}  // namespace

extern const TOPIC kFlashModulesTopic = {.Commands = kCommands};

uint16_t WriteModule(FUNCTION& function, COMMAND& command, const NVM_TRANSFER& transfer) {
    const std::optional<uint8_t> spare = SpareOf(*function.Controller, transfer.Module);
    if (!spare) return BRENQ_MODEL_NOT_FOUND;
    const std::span<uint8_t> area = ErasableArea(*function.Controller, *spare);
    // An area that ErasableArea refused has size 0, so any piece with data ends here as well. The
    // sum is widened so that a large offset can't wrap past the check.
    if (uint64_t{transfer.Offset} + transfer.Length > area.size()) return BRENQ_MODEL_NO_ROOM;

    NVM_TRANSFER event = transfer;
    event.Module = *spare;
    bool programmed = false;
    CompleteWithEvent(function, command, event, [&] {
        // Programming can clear bits but not set them: 0x3C written over 0xF0 leaves 0x30. The
        // area has to be erased first for the data to arrive intact.
        for (uint32_t i = 0; i < transfer.Length; i++) area[transfer.Offset + i] &= command.Data[i];
        programmed = true;
    });
    // The pointers move only if the callback has run; otherwise they would lead to an area without
    // the new data.
    if (programmed && transfer.Last) FinishModule(function, command, event, transfer.Module);
    return BRENQ_MODEL_DONE;
}

}  // namespace brenq_model
