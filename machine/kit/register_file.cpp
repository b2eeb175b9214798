// The register file of model.h.
#include <sys/mman.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "machine/bus/pci_bus.h"
#include "machine/model.h"

struct MACHINE_REGISTERS {
    std::atomic<uint32_t>* Cells = nullptr;
    uint64_t Size = 0;
};

namespace {

constexpr auto kRelaxed = std::memory_order_relaxed;

// Fresh pages of zeros, at `address` if that is not null.
void* MapZeros(void* address, uint64_t size) {
    // MAP_FIXED swaps new pages in for those already at the address, and MAP_NORESERVE lets a
    // large space cost only the pages that are touched.
    const int flags = MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | (address ? MAP_FIXED : 0);
    void* pages = mmap(address, size, PROT_READ | PROT_WRITE, flags, -1, 0);
    if (pages != MAP_FAILED) return pages;
    std::perror("machine: no memory for registers");
    std::abort();
}

void Replace(std::atomic<uint32_t>& cell, uint32_t mask, uint32_t bits) {
    uint32_t old = cell.load(kRelaxed);
    // A failed exchange loads the cell into `old` again, so bytes that another thread changed
    // meanwhile are kept.
    while (!cell.compare_exchange_weak(old, (old & ~mask) | (bits & mask), kRelaxed)) {
    }
}

// `lanes` masks the bytes that the access covers.
uint32_t LoadCell(MACHINE_REGISTERS& registers, uint64_t index, uint32_t lanes) {
    if (index >= registers.Size / 4) return lanes;
    return registers.Cells[index].load(kRelaxed) & lanes;
}

void StoreCell(MACHINE_REGISTERS& registers, uint64_t index, uint32_t lanes, uint32_t value) {
    if (index >= registers.Size / 4) return;
    std::atomic<uint32_t>& cell = registers.Cells[index];
    return lanes == UINT32_MAX ? cell.store(value, kRelaxed) : Replace(cell, lanes, value);
}

// Calls visit(index, lanes, shift within the register, shift within the value) for each register
// that an access touches.
template <typename VISIT>
void ForEachCell(uint64_t offset, uint32_t bytes, VISIT visit) {
    // Offset 3 with 2 bytes gives two visits: register 0 with lanes 0xFF00'0000 and shifts 24 and
    // 0, then register 1 with lanes 0xFF and shifts 0 and 8.
    for (uint32_t done = 0; done < bytes;) {
        const uint32_t skipped = (offset + done) % 4;
        const uint32_t count = std::min(bytes - done, 4 - skipped);
        visit((offset + done) / 4, MachineAllOnes(count) << 8 * skipped, 8 * skipped, 8 * done);
        done += count;
    }
}

}  // namespace

MACHINE_REGISTERS* MachineNewRegisters(uint64_t size) {
    auto* registers = new MACHINE_REGISTERS;
    registers->Cells = static_cast<std::atomic<uint32_t>*>(MapZeros(nullptr, size));
    registers->Size = size;
    return registers;
}

void MachineFreeRegisters(MACHINE_REGISTERS* registers) {
    if (registers == nullptr) return;
    munmap(registers->Cells, registers->Size);
    delete registers;
}

// The cells keep their address, so references from MachineCell stay valid. All of them become 0,
// so any other power-on value has to be stored afterwards.
void MachineResetRegisters(MACHINE_REGISTERS* registers) {
    MapZeros(registers->Cells, registers->Size);
}

uint64_t MachineLoad(MACHINE_REGISTERS* registers, uint64_t offset, uint32_t bytes) {
    // An aligned dword is one atomic load. An access of 8 bytes takes several, and another
    // thread's store can fall between them.
    if (bytes == 4 && offset % 4 == 0) return LoadCell(*registers, offset / 4, UINT32_MAX);
    uint64_t value = 0;
    ForEachCell(offset, bytes, [&](uint64_t index, uint32_t lanes, int in_cell, int in_value) {
        // Widened before the shift, because the upper half of 8 bytes moves up by 32.
        value |= uint64_t{LoadCell(*registers, index, lanes) >> in_cell} << in_value;
    });
    return value;
}

void MachineStore(MACHINE_REGISTERS* registers, uint64_t offset, uint32_t bytes, uint64_t value) {
    ForEachCell(offset, bytes, [&](uint64_t index, uint32_t lanes, int in_cell, int in_value) {
        // Bits above the register fall away in the conversion to 32 bits, and Replace masks off
        // those outside the lanes.
        StoreCell(*registers, index, lanes, value >> in_value << in_cell);
    });
}

std::atomic<uint32_t>& MachineCell(MACHINE_REGISTERS* registers, uint64_t offset) {
    // Any byte of a register leads to its cell, 10 to cell 2. Beyond the end there is no cell to
    // refer to, so unlike a load this ends the program.
    if (offset / 4 < registers->Size / 4) return registers->Cells[offset / 4];
    std::fprintf(stderr, "machine: a model has no register 0x%llX\n",
                 static_cast<unsigned long long>(offset));
    std::abort();
}
