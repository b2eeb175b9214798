// A serial flash part that needs no write enable, tells its status on 0xD7, programs a page on 0x82
// and erases eight on 0x50. It leaves the factory with pages of 528 bytes, whose addresses lie 1024
// apart. It takes no lock.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

namespace jorsk_model {

struct PAGED_FLASH {
    uint8_t Exchange(uint8_t byte);  // selects the part
    void Deselect();                 // a command takes effect here
    void PowerOn();

    std::span<uint8_t> Bytes;  // page after page; addresses wrap
    uint32_t Id = 0;
    bool HasBinaryPages = true;
    bool ToldBinaryPages = false;  // counts from the next power-on

private:
    uint32_t PageSize() const { return HasBinaryPages ? 512 : 528; }
    uint32_t Page() const;
    uint32_t InPage() const;
    uint8_t& At(uint32_t page, uint32_t byte) {
        return Bytes[(page * PageSize() + byte) % Bytes.size()];
    }

    uint32_t count_ = 0;   // of the bytes since it was selected
    uint32_t header_ = 0;  // the first four of them, the opcode highest
    bool ignoring_ = false;
    std::vector<uint8_t> data_;
    uint64_t busy_until_ = 0;
};

}  // namespace jorsk_model
