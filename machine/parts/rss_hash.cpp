#include "machine/parts/rss_hash.h"

namespace {

constexpr uint32_t PORTS_BYTES = 4;

// What `input` adds to the hash when `at` bytes have gone before it.
uint32_t Toeplitz(std::span<const uint8_t> key, std::span<const uint8_t> input, size_t at) {
    uint64_t window = 0;  // the key from the input's byte on, 40 bits of it
    const auto slide = [&] {
        window = window << 8 | (at < key.size() ? key[at] : 0);
        at++;
    };
    for (int i = 0; i < 4; i++) slide();
    uint32_t hash = 0;
    for (const uint8_t byte : input) {
        slide();
        for (uint32_t bit = 0; bit < 8; bit++) {
            if (byte >> bit & 1) hash ^= static_cast<uint32_t>(window >> (bit + 1));
        }
    }
    return hash;
}

}  // namespace

uint32_t MachineRssHash(std::span<const uint8_t> key, std::span<const uint8_t> frame,
                        const MACHINE_HEADERS& headers, bool ports) {
    const auto addresses = MachineIpAddresses(frame, headers);
    const uint32_t hash = Toeplitz(key, addresses, 0);
    if (!ports || headers.Transport == MACHINE_TRANSPORT::OTHER) return hash;
    return hash ^ Toeplitz(key, frame.subspan(headers.TransportAt, PORTS_BYTES), addresses.size());
}
