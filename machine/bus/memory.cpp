/*
 * Provides three kinds of memory: a counted heap, DMA blocks that also have an invented bus
 * address, and one zeroed mebibyte of low physical memory. A driver reaches a DMA block through
 * its pointer, a device through the bus address in MachineDmaRead and MachineDmaWrite, and both
 * end up at the same bytes. Two maps, changed together under one mutex, translate in either
 * direction. Accesses by a bus-mastering device that miss the blocks are counted instead of
 * carried out.
 */
#include "machine/bus/memory.h"

#include <malloc.h>

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>
#include <unordered_set>
#include <vector>

#include "machine/bus/pci_bus.h"
#include "machine/events.h"
#include "machine/model.h"

namespace {

constexpr uint64_t kPage = 4096;
constexpr size_t kLowMemoryBytes = 1 << 20;
constexpr size_t kLargestAllocation = size_t{1} << 31;
constexpr int kKeptHeapBytes = 32 << 20;
constexpr uint8_t kUnsetPattern = 0xBA;

struct ADDRESS_RANGE {
    uint64_t Begin;
    uint64_t End;
};
// Begins above 4 GiB. A bus address cut to 32 bits, such as 0x4000'0000 for a block at the
// beginning, then hits no block of this range.
constexpr ADDRESS_RANGE kHighDma = {0x2'4000'0000, 0x100'0000'0000};
constexpr ADDRESS_RANGE kLowDma = {0x1000'0000, 0x8000'0000};

struct HEAP {
    // Freed pages stay with the process. The C library would return them at once, and fetching a
    // page anew costs many times what a program does with it.
    HEAP() {
        mallopt(M_TRIM_THRESHOLD, kKeptHeapBytes);
        mallopt(M_MMAP_THRESHOLD, kKeptHeapBytes);
    }

    std::mutex Mutex;
    // Complemented addresses, which don't hide a lost block from the leak sanitizer.
    std::unordered_set<uintptr_t> Blocks;
};

struct DMA_BLOCK {
    uint8_t* Bytes;
    size_t Size;
};

struct DMA_MEMORY {
    ~DMA_MEMORY() {
        for (const auto& [address, block] : Blocks) std::free(block.Bytes);
    }

    std::mutex Mutex;
    ADDRESS_RANGE Range = kHighDma;
    uint64_t Next = kHighDma.Begin;
    std::map<uint64_t, DMA_BLOCK> Blocks;  // by bus address
    std::map<const uint8_t*, uint64_t> BusAddresses;
    uint32_t StrayAccesses = 0;
};

struct LOW_MEMORY {
    std::vector<uint8_t> Bytes = std::vector<uint8_t>(kLowMemoryBytes);
};

uintptr_t Disguise(const void* block) { return ~reinterpret_cast<uintptr_t>(block); }

bool AllocationFails(size_t size) {
    // The event comes first, so that an attempt which is too large is reported too.
    return MachineEventFails(MACHINE_ALLOCATION, nullptr, 0, size) || size > kLargestAllocation;
}

uint64_t RoundUp(uint64_t value, uint64_t step) { return (value + step - 1) / step * step; }

// The first place from `from` on with a free page on both sides; 0: none.
uint64_t FindBusAddress(const DMA_MEMORY& dma, uint64_t from, uint64_t size, uint64_t step) {
    uint64_t address = RoundUp(from, step);
    auto neighbour = dma.Blocks.lower_bound(address);
    // The block before the starting point may still reach into it, so the search begins one block
    // earlier.
    if (neighbour != dma.Blocks.begin()) --neighbour;
    for (; neighbour != dma.Blocks.end(); ++neighbour) {
        if (address + size + kPage <= neighbour->first) break;
        // Behind a block of 0x100 bytes at 0x2'4000'0000 the next place is 0x2'4000'1100, rounded
        // up to 0x2'4000'2000 for a step of one page. The gap makes an overrun miss its neighbour
        // too.
        const uint64_t behind = neighbour->first + neighbour->second.Size + kPage;
        address = std::max(address, RoundUp(behind, step));
    }
    return address + size <= dma.Range.End ? address : 0;
}

// Calls `move` with the bytes, which cannot be freed meanwhile.
template <typename MOVE>
bool ReachDma(MACHINE_DEVICE* device, uint64_t address, size_t length, MOVE move) {
    // A device that may not master the bus fails here without counting as a stray access.
    if (!MachineMastersBus(device)) return false;
    if (length == 0) return true;
    DMA_MEMORY& dma = MachinePart<DMA_MEMORY>();
    const std::lock_guard lock(dma.Mutex);
    if (auto found = dma.Blocks.upper_bound(address); found != dma.Blocks.begin()) {
        const auto& [begin, block] = *--found;
        const uint64_t offset = address - begin;
        // The whole access must lie in one block. Comparing with the remaining size avoids an
        // overflow: 0x20 bytes at offset 0xF0 of a 0x100-byte block fail, as 0x10 are left.
        if (offset < block.Size && length <= block.Size - offset) {
            move(block.Bytes + offset);
            return true;
        }
    }
    ++dma.StrayAccesses;
    return false;
}

template <typename WORD>
bool IsAligned(const void* address) {
    return reinterpret_cast<uintptr_t>(address) % sizeof(WORD) == 0;
}

// Copies as many whole WORDs as there are and moves on behind them.
template <typename WORD>
void CopyUnits(uint8_t*& to, const uint8_t*& from, size_t& length) {
    // The references carry the progress on to the next smaller WORD. Acquire loads paired with
    // release stores let a reader that sees a new descriptor word also see what was written before
    // it.
    for (; length >= sizeof(WORD); to += sizeof(WORD), from += sizeof(WORD)) {
        WORD word;
        if (IsAligned<WORD>(from)) {
            word = __atomic_load_n(reinterpret_cast<const WORD*>(from), __ATOMIC_ACQUIRE);
        } else {
            std::memcpy(&word, from, sizeof word);
        }
        if (IsAligned<WORD>(to)) {
            __atomic_store_n(reinterpret_cast<WORD*>(to), word, __ATOMIC_RELEASE);
        } else {
            std::memcpy(to, &word, sizeof word);
        }
        length -= sizeof(WORD);
    }
}

}  // namespace

void* MachineAllocate(size_t size, bool zeroed) {
    if (AllocationFails(size)) return nullptr;
    // Size 0 still yields a distinct block that is not null and must be freed.
    void* block = std::calloc(1, std::max<size_t>(size, 1));
    if (block == nullptr) return nullptr;
    // Overwrites calloc's zeros, so that code which needs zeros without asking for them shows up.
    if (!zeroed) std::memset(block, kUnsetPattern, size);
    HEAP& heap = MachinePart<HEAP>();
    const std::lock_guard lock(heap.Mutex);
    heap.Blocks.insert(Disguise(block));
    return block;
}

void MachineFree(void* block) {
    HEAP& heap = MachinePart<HEAP>();
    const std::lock_guard lock(heap.Mutex);
    // Forgotten before it is freed: otherwise another thread could receive the same address in
    // between, and its entry would be the one erased.
    heap.Blocks.erase(Disguise(block));
    std::free(block);
}

uint32_t MachineAllocations() {
    HEAP& heap = MachinePart<HEAP>();
    DMA_MEMORY& dma = MachinePart<DMA_MEMORY>();
    const std::scoped_lock lock(heap.Mutex, dma.Mutex);
    return static_cast<uint32_t>(heap.Blocks.size() + dma.Blocks.size());
}

void MachineLimitDmaTo32Bits() {
    DMA_MEMORY& dma = MachinePart<DMA_MEMORY>();
    const std::lock_guard lock(dma.Mutex);
    dma.Range = kLowDma;
    // Blocks that exist keep their high addresses and stay reachable; only later ones come from
    // the low range.
    if (dma.Next > kLowDma.End) dma.Next = kLowDma.Begin;
}

void* MachineAllocateDma(uint32_t size, uint32_t alignment, uint64_t* bus_address) {
    *bus_address = 0;
    if (AllocationFails(size) || size == 0) return nullptr;
    // posix_memalign demands a power of two, so an alignment of 100 becomes 128.
    const uint64_t step = std::bit_ceil(std::max<uint64_t>(alignment, alignof(std::max_align_t)));

    DMA_MEMORY& dma = MachinePart<DMA_MEMORY>();
    const std::lock_guard lock(dma.Mutex);
    uint64_t address = FindBusAddress(dma, dma.Next, size, std::max(step, kPage));
    // The first search continues behind the latest block, which keeps freed bus addresses unused
    // for a while. Only when that finds nothing does it start over.
    if (address == 0) address = FindBusAddress(dma, dma.Range.Begin, size, std::max(step, kPage));
    void* block = nullptr;
    if (address == 0 || posix_memalign(&block, step, size) != 0) return nullptr;

    auto* bytes = static_cast<uint8_t*>(std::memset(block, 0, size));
    dma.Blocks[address] = {bytes, size};
    dma.BusAddresses[bytes] = address;
    dma.Next = address + size + kPage;
    *bus_address = address;
    return block;
}

void MachineFreeDma(void* block) {
    DMA_MEMORY& dma = MachinePart<DMA_MEMORY>();
    const std::lock_guard lock(dma.Mutex);
    const auto found = dma.BusAddresses.find(static_cast<uint8_t*>(block));
    if (found == dma.BusAddresses.end()) {
        // Freeing a pointer that is not the start of a live block counts as a stray access; null
        // is ignored.
        if (block != nullptr) ++dma.StrayAccesses;
        return;
    }
    dma.Blocks.erase(found->second);
    dma.BusAddresses.erase(found);
    std::free(block);
}

uint64_t MachineBusAddress(const void* address) {
    DMA_MEMORY& dma = MachinePart<DMA_MEMORY>();
    const std::lock_guard lock(dma.Mutex);
    auto found = dma.BusAddresses.upper_bound(static_cast<const uint8_t*>(address));
    if (found == dma.BusAddresses.begin()) return 0;
    const auto& [bytes, bus_address] = *--found;
    const uint64_t offset =
        reinterpret_cast<uintptr_t>(address) - reinterpret_cast<uintptr_t>(bytes);
    // The address just behind a block's last byte no longer belongs to it and gives 0.
    return offset < dma.Blocks.at(bus_address).Size ? bus_address + offset : 0;
}

bool MachineDmaRead(MACHINE_DEVICE* device, uint64_t address, void* destination, size_t length) {
    return ReachDma(device, address, length,
                    [&](const uint8_t* bytes) { MachineCopyWords(destination, bytes, length); });
}

bool MachineDmaWrite(MACHINE_DEVICE* device, uint64_t address, const void* source, size_t length) {
    return ReachDma(device, address, length,
                    [&](uint8_t* bytes) { MachineCopyWords(bytes, source, length); });
}

uint32_t MachineStrayAccesses() {
    DMA_MEMORY& dma = MachinePart<DMA_MEMORY>();
    const std::lock_guard lock(dma.Mutex);
    return dma.StrayAccesses;
}

uint8_t* MachineMemory(uint64_t physical, size_t length) {
    // The second test cannot wrap, because the first has bounded `physical`. 0x20 bytes from
    // 0xF'FFF0 would cross the end and give null.
    if (physical >= kLowMemoryBytes || length > kLowMemoryBytes - physical) return nullptr;
    return &MachinePart<LOW_MEMORY>().Bytes[physical];
}

void MachineCopyWords(void* destination, const void* source, size_t length) {
    auto* to = static_cast<uint8_t*>(destination);
    const auto* from = static_cast<const uint8_t*>(source);
    // 15 bytes are copied as 8, 4, 2 and 1.
    CopyUnits<uint64_t>(to, from, length);
    CopyUnits<uint32_t>(to, from, length);
    CopyUnits<uint16_t>(to, from, length);
    CopyUnits<uint8_t>(to, from, length);
}
