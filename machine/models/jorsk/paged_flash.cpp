/*
 * Plays a serial flash part byte by byte: Exchange gathers a four-byte header and answers reads at
 * once, while programming, erasing and the change of page size wait for Deselect. Deselect also
 * clears the header, the count and the data, so a command has to be ended before the next begins.
 * Programming and erasing set a time until which the part is busy.
 */
#include "machine/models/jorsk/paged_flash.h"

#include "machine/kit/fields.h"
#include "machine/machine.h"

namespace jorsk_model {
namespace {

using namespace kit;

constexpr uint32_t HEADER_BYTES = 4;
constexpr BITS OPCODE = {31, 24};
constexpr uint8_t READ = 0x03;
constexpr uint8_t ERASE_BLOCK = 0x50;
constexpr uint8_t PROGRAM_PAGE = 0x82;
constexpr uint8_t READ_ID = 0x9F;
constexpr uint8_t READ_STATUS = 0xD7;
constexpr uint32_t USE_BINARY_PAGES = 0x3D2A'80A6;

constexpr uint8_t STATUS_READY = 0x80;
constexpr uint8_t STATUS_DENSITY = 0x34;
constexpr uint8_t STATUS_BINARY_PAGES = 0x01;
constexpr uint8_t SILENCE = 0xFF;
constexpr uint32_t PAGES_PER_BLOCK = 8;

constexpr uint64_t kProgramUs = 3'000;
constexpr uint64_t kEraseUs = 45'000;

}  // namespace

// With header 0x03000405, pages of 528 bytes give page 1, byte 5, and pages of 512 give page 2,
// byte 5.
uint32_t PAGED_FLASH::Page() const { return BITS{23, HasBinaryPages ? 9u : 10u}.Of(header_); }
uint32_t PAGED_FLASH::InPage() const { return BITS{HasBinaryPages ? 8u : 9u, 0}.Of(header_); }

uint8_t PAGED_FLASH::Exchange(uint8_t byte) {
    const uint32_t position = count_++;
    if (position < HEADER_BYTES) header_ |= uint32_t{byte} << 8 * (HEADER_BYTES - 1 - position);
    const uint32_t opcode = OPCODE.Of(header_);
    // Decided at the first byte for the whole command: if the part gets ready midway, the rest is
    // still ignored.
    if (position == 0) ignoring_ = MachineTime() < busy_until_ && opcode != READ_STATUS;
    if (position == 0 || ignoring_) return SILENCE;

    if (opcode == READ_STATUS) {
        return (MachineTime() < busy_until_ ? 0 : STATUS_READY) | STATUS_DENSITY |
               (HasBinaryPages ? STATUS_BINARY_PAGES : 0);
    }
    // The highest byte comes first: 0xABCDEF is sent as AB, CD, EF, then zeros.
    if (opcode == READ_ID) return position <= 3 ? Id >> 8 * (3 - position) : 0;
    if (position < HEADER_BYTES) return SILENCE;
    if (opcode == READ) return At(Page(), InPage() + position - HEADER_BYTES);
    data_.push_back(byte);
    return SILENCE;
}

void PAGED_FLASH::Deselect() {
    const bool whole = !ignoring_ && count_ >= HEADER_BYTES;
    if (whole && OPCODE.Of(header_) == PROGRAM_PAGE) {
        // Programming can only clear bits, 0xF0 with 0x3C giving 0x30, and data past the end of
        // the page goes on at its start.
        for (uint32_t i = 0; i < data_.size(); i++)
            At(Page(), (InPage() + i) % PageSize()) &= data_[i];
        busy_until_ = MachineTime() + kProgramUs;
    } else if (whole && OPCODE.Of(header_) == ERASE_BLOCK && data_.empty()) {
        // Page 13 gives 13 / 8 * 8 = 8, so pages 8 to 15 are erased.
        const uint32_t first = Page() / PAGES_PER_BLOCK * PAGES_PER_BLOCK;
        const uint32_t size = PAGES_PER_BLOCK * PageSize();
        for (uint32_t i = 0; i < size; i++) At(first, i) = 0xFF;
        busy_until_ = MachineTime() + kEraseUs;
    } else if (whole && header_ == USE_BINARY_PAGES) {
        ToldBinaryPages = true;
    }
    count_ = header_ = 0;
    data_.clear();
}

void PAGED_FLASH::PowerOn() {
    // Makes Deselect throw away a half-sent command instead of carrying it out.
    ignoring_ = true;
    Deselect();
    busy_until_ = 0;
    HasBinaryPages |= ToldBinaryPages;
}

}  // namespace jorsk_model
