#include "module3/eeprom/lorvex_address_moves.h"

#include <algorithm>

#include "adapter.h"
#include "module3/eeprom/lorvex_eeprom_access.h"
#include "module3/hardware/common/lorvex_words.h"
#include "module3/lorvex_adapter.h"
#include "storage/keeping.h"

namespace {

constexpr uint32_t PER_PORT_BLOCK_POINTER = 40;

// The adapter's addresses: a pointer word, and where behind it one or two of them lie.
struct ADDRESS_PLACE {
    uint32_t PointerWord;
    uint32_t Distance;
    uint32_t WordCount;
    VEK_MAC_TYPE FirstType;
    VEK_MAC_TYPE LastType;
};

constexpr ADDRESS_PLACE kPlaces[LORVEX_ADDRESS_PLACES] = {
    {LORVEX_PORT0_POINTER, 1, LORVEX_ADDRESS_WORDS, VEK_MAC_V128, VEK_MAC_V345EM_A},
    {LORVEX_PORT1_POINTER, 1, LORVEX_ADDRESS_WORDS, VEK_MAC_V128, VEK_MAC_V345EM_A},
    {LORVEX_WORD6_POINTER, LORVEX_WORD6_ADDRESS, LORVEX_ADDRESS_WORDS, VEK_MAC_V129, VEK_MAC_V344},
    {LORVEX_WORD6_POINTER, LORVEX_WORD6_ADDRESS_V345, LORVEX_ADDRESS_WORDS, VEK_MAC_V345,
     VEK_MAC_V345},
    {LORVEX_STORAGE_COPY_POINTER, LORVEX_STORAGE_COPY, LORVEX_WORDS_FOR_BOTH_PORTS, VEK_MAC_V129,
     VEK_MAC_V345EM_A},
    {PER_PORT_BLOCK_POINTER, 0, LORVEX_WORDS_FOR_BOTH_PORTS, VEK_MAC_V129, VEK_MAC_V345EM_A},
};

constexpr uint32_t kMostMoves = 8;  // of an address that is being read

LORVEX_ADDRESS_MOVE FindInImage(VEK_ADAPTER_HANDLE handle, std::span<const uint16_t> image,
                                const ADDRESS_PLACE& place) {
    if (handle->MacType < place.FirstType || handle->MacType > place.LastType) return {};
    if (place.PointerWord >= image.size()) return {};
    const uint16_t pointer = image[place.PointerWord];
    const uint32_t first = pointer + place.Distance;
    if (lorvex_is_pointer_unset(pointer) || first >= image.size()) return {};
    const uint32_t room = image.size() - first;
    return {place.PointerWord, first, std::min(place.WordCount, room), 0, false};
}

VEK_STATUS FindMove(VEK_ADAPTER_HANDLE handle, std::span<const uint16_t> image,
                    const ADDRESS_PLACE& place, LORVEX_ADDRESS_MOVE* move) {
    *move = FindInImage(handle, image, place);
    if (move->WordCount == 0) return VEK_SUCCESS;
    uint16_t pointer = 0;
    const VEK_STATUS status = _VekLorvexReadEepromIfPresent(handle, place.PointerWord, &pointer);
    if (!lorvex_is_pointer_unset(pointer)) move->From = pointer + place.Distance;
    return status;
}

// Another port's image may move the addresses while they are read. It changes their pointer before
// it writes over their old place, so they are good if the pointer still leads there.
VEK_STATUS ReadAddresses(VEK_ADAPTER_HANDLE handle, std::span<const uint16_t> image,
                         const ADDRESS_PLACE& place, LORVEX_ADDRESS_MOVE* move,
                         uint16_t* addresses) {
    VEK_STATUS status = FindMove(handle, image, place, move);
    for (uint32_t tries = 0; tries < kMostMoves && status == VEK_SUCCESS; tries++) {
        if (move->From == 0) return VEK_SUCCESS;
        std::copy_n(&image[move->To], move->WordCount, addresses);
        for (uint32_t i = 0; i < move->WordCount && status == VEK_SUCCESS; i++) {
            status = _VekLorvexReadEepromIfPresent(handle, move->From + i, &addresses[i]);
        }
        const uint32_t from = move->From;
        if (status == VEK_SUCCESS) status = FindMove(handle, image, place, move);
        if (status == VEK_SUCCESS && move->From == from) return VEK_SUCCESS;
    }
    return VekFirstFailure(status, VEK_EEPROM_READ_FAILED);
}

// Leaves an address alone for which there is none.
void TakeAddresses(const uint16_t* from, uint16_t* to, uint32_t word_count) {
    for (uint32_t i = 0; i < word_count; i += LORVEX_ADDRESS_WORDS) {
        const uint32_t count = std::min(LORVEX_ADDRESS_WORDS, word_count - i);
        if (IsOwnValue(from + i, to + i, count)) std::copy_n(from + i, count, to + i);
    }
}

// Whether this move would write over an address that has yet to move.
bool MustWait(const LORVEX_ADDRESS_MOVE& move, const LORVEX_ADDRESS_MOVES& moves) {
    return std::ranges::any_of(moves, [&](const LORVEX_ADDRESS_MOVE& other) {
        return &other != &move && other.From != 0 && !other.Done &&
               move.To < other.From + other.WordCount && other.From < move.To + move.WordCount;
    });
}

VEK_STATUS MoveAddress(VEK_ADAPTER_HANDLE handle, std::span<const uint16_t> image,
                       const LORVEX_ADDRESS_MOVE& move) {
    if (move.WordCount == 0) return VEK_SUCCESS;
    for (uint32_t word = move.To; word < move.To + move.WordCount; word++) {
        const VEK_STATUS status = _VekLorvexWriteUnlessStored(handle, word, image[word]);
        if (status != VEK_SUCCESS) return status;
    }
    return _VekLorvexWriteUnlessStored(handle, move.PointerWord, image[move.PointerWord]);
}

}  // namespace

VEK_STATUS _VekLorvexKeepAddresses(VEK_ADAPTER_HANDLE handle, std::span<uint16_t> image) {
    VEK_STATUS status = VEK_SUCCESS;
    for (const ADDRESS_PLACE& place : kPlaces) {
        LORVEX_ADDRESS_MOVE move;
        uint16_t addresses[LORVEX_WORDS_FOR_BOTH_PORTS];
        const VEK_STATUS read = ReadAddresses(handle, image, place, &move, addresses);
        status = VekFirstFailure(status, read);
        if (read != VEK_SUCCESS || move.From == 0) continue;
        TakeAddresses(addresses, &image[move.To], move.WordCount);
    }
    return status;
}

VEK_STATUS _VekLorvexMoveAddresses(VEK_ADAPTER_HANDLE handle, std::span<const uint16_t> image,
                                   LORVEX_ADDRESS_MOVES* moves) {
    for (uint32_t i = 0; i < moves->size(); i++) {
        const VEK_STATUS status = FindMove(handle, image, kPlaces[i], &(*moves)[i]);
        if (status != VEK_SUCCESS) return status;
    }
    for (uint32_t i = 0; i < moves->size(); i++) {
        auto next = std::ranges::find_if(*moves, [&](const LORVEX_ADDRESS_MOVE& move) {
            return !move.Done && !MustWait(move, *moves);
        });
        if (next == moves->end()) {
            next = std::ranges::find(*moves, false, &LORVEX_ADDRESS_MOVE::Done);
        }
        const VEK_STATUS status = MoveAddress(handle, image, *next);
        if (status != VEK_SUCCESS) return status;
        next->Done = true;
    }
    return VEK_SUCCESS;
}

void _VekLorvexRestoreAddresses(VEK_ADAPTER_HANDLE handle, std::span<uint16_t> image,
                                std::span<uint16_t> original) {
    for (const ADDRESS_PLACE& place : kPlaces) {
        const LORVEX_ADDRESS_MOVE found = FindInImage(handle, original, place);
        uint16_t* const merged = image.data() + found.To;
        uint16_t* const own = original.data() + found.To;
        TakeAddresses(merged, own, found.WordCount);
        std::copy_n(own, found.WordCount, merged);
    }
}
