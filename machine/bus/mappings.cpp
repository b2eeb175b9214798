/*
 * Hands out process addresses for physical ranges and routes accesses through them. Device ranges
 * and configuration space get windows in one reserved, inaccessible stretch of addresses, and
 * g_windows says what stands behind a window; low memory is passed on as a plain pointer.
 * MachineMap fills windows and MachineUnmap clears them, both under the mutex. The access
 * functions turn an address into a position in the stretch, look up its window without a lock and
 * go on to the bus, so a mapping has to outlive the accesses made through it.
 */
#include "machine/bus/mappings.h"

#include <signal.h>
#include <sys/mman.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <vector>

#include "machine/bus/memory.h"
#include "machine/bus/pci_bus.h"

namespace {

constexpr uint64_t kPage = 4096;
constexpr uint64_t kWindowBytes = 16 << 20;
constexpr uint32_t kWindowCount = 256;
constexpr uint64_t kReservedBytes = kWindowBytes * kWindowCount;
constexpr uint64_t kConfigWindowBytes = 256 << 20;

struct WINDOW {
    MACHINE_DEVICE* Device = nullptr;  // null: configuration space
    uint32_t Resource = 0;
    uint64_t Offset = 0;  // of the window's first byte, in the resource or configuration window
    uint64_t Length = 0;  // 0: the window is free
};

// No address of the process lies in the range until it is reserved.
std::atomic<uintptr_t> g_reserved = uintptr_t{1} << 63;
WINDOW g_windows[kWindowCount];
struct sigaction g_earlier_handler;

struct MAPPING {
    void* Address;
    uint64_t Physical;
    uint64_t Length;
    uint32_t Users;  // the same range mapped again shares the windows
};

// The window table is global and outlives this object, so the destructor empties it; otherwise
// windows would keep pointing at devices that are gone.
struct MAPPINGS {
    ~MAPPINGS() { std::ranges::fill(g_windows, WINDOW{}); }

    std::mutex Mutex;
    std::vector<MAPPING> List;
    uint32_t NextWindow = 0;  // goes round, so that a stale address stays dead for long
};

// Below kReservedBytes for an address in the reserved range.
uint64_t Position(const volatile void* address) {
    // The subtraction is unsigned: an address below the range wraps to a huge position, so one
    // comparison with kReservedBytes checks both ends.
    return reinterpret_cast<uintptr_t>(address) - g_reserved.load(std::memory_order_relaxed);
}

bool IsReserved(const volatile void* address) { return Position(address) < kReservedBytes; }

void Complain(uint64_t position, const char* what) {
    const WINDOW& window = g_windows[position / kWindowBytes];
    const unsigned long long offset = window.Offset + position % kWindowBytes;
    if (window.Length == 0) {
        std::fprintf(stderr, "machine: an address that is not mapped any more was touched\n");
    } else if (window.Device == nullptr) {
        std::fprintf(stderr, "machine: byte 0x%llX of the configuration window %s\n", offset, what);
    } else {
        const MACHINE_PLACE& place = window.Device->Place;
        std::fprintf(stderr, "machine: register 0x%llX in resource %u of %u:%u:%u.%u %s\n", offset,
                     window.Resource, place.Segment, place.Bus, place.Device, place.Function, what);
    }
}

// The access is then made again, and the fault goes to whoever had it before.
void ExplainFault(int signal_number, siginfo_t* fault, void* context) {
    if (IsReserved(fault->si_addr)) {
        Complain(Position(fault->si_addr), "was touched without the access primitives");
    }
    // With the earlier handler back in place, returning repeats the faulting instruction, and this
    // time that handler or the default action gets the signal.
    sigaction(SIGSEGV, &g_earlier_handler, nullptr);
    if (fault->si_code <= 0) raise(SIGSEGV);  // sent by somebody, so it would not come again
}

bool ReserveRange() {
    void* range = mmap(nullptr, kReservedBytes, PROT_NONE,
                       MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (range == MAP_FAILED) return false;
    // The handler uses g_reserved to recognise addresses, so it is stored before the handler is
    // installed.
    g_reserved = reinterpret_cast<uintptr_t>(range);
    struct sigaction handler = {};
    handler.sa_sigaction = ExplainFault;
    handler.sa_flags = SA_SIGINFO | SA_ONSTACK;
    sigaction(SIGSEGV, &handler, &g_earlier_handler);
    return true;
}

// Like a real mapping, it reaches to the end of its last page.
uint64_t ReachableLength(uint64_t physical, uint64_t length) {
    // For physical 0x1010 and length 0x20 the end 0x1030 is rounded up to 0x2000, which leaves
    // 0xFF0 bytes reachable.
    return (physical + length + kPage - 1) / kPage * kPage - physical;
}

uint32_t WindowsFor(uint64_t reachable) { return (reachable + kWindowBytes - 1) / kWindowBytes; }

void* OpenWindows(MAPPINGS& mappings, const MACHINE_REGISTER_ADDRESS& target, uint64_t reachable) {
    // The static makes this happen once per process; later calls reuse the range, or fail again if
    // it could not be reserved.
    static const bool reserved = ReserveRange();
    if (!reserved) return nullptr;
    const uint32_t count = WindowsFor(reachable);
    for (uint32_t tried = 0; tried < kWindowCount; ++tried) {
        const uint32_t first = (mappings.NextWindow + tried) % kWindowCount;
        // A mapping needs adjacent windows, and a run cannot continue from the last window to the
        // first.
        if (first + count > kWindowCount) continue;
        const std::span windows(g_windows + first, count);
        if (std::ranges::any_of(windows, [](const WINDOW& w) { return w.Length != 0; })) continue;

        for (uint32_t i = 0; i < count; ++i) {
            const uint64_t before = i * kWindowBytes;
            // Length counts to the end of the whole mapping, not of the window. 40 MiB gives 40,
            // 24 and 8 MiB in three windows, so an access may cross a window border, and
            // MachineUnmap can tell the number of windows from the first.
            windows[i] = {target.Device, target.Resource, target.Offset + before,
                          reachable - before};
        }
        mappings.NextWindow = first + count;
        // The address starts at a window border even if the physical one is not aligned. Its low
        // bits therefore say nothing about alignment on the device's side; see StepAt.
        return reinterpret_cast<void*>(g_reserved + first * kWindowBytes);
    }
    return nullptr;
}

void* MapAnew(MAPPINGS& mappings, uint64_t physical, uint64_t length) {
    const uint64_t reachable = ReachableLength(physical, length);
    // Configuration space is tried first and leaves Device null, which is how the access functions
    // recognise it. The unsigned difference is also too large for addresses below the base.
    if (const uint64_t offset = physical - MACHINE_CONFIG_WINDOW_BASE;
        offset < kConfigWindowBytes) {
        return OpenWindows(mappings, {.Offset = offset},
                           std::min(reachable, kConfigWindowBytes - offset));
    }
    const MACHINE_REGISTER_ADDRESS target = MachineDecodeMemory(physical);
    // The range may reach past the resource's end, because of the page rounding for instance. The
    // bus answers there with all ones and drops writes.
    if (target.Device != nullptr) return OpenWindows(mappings, target, reachable);
    return MachineMemory(physical, length);
}

const WINDOW& WindowOf(uint64_t position, uint32_t bytes) {
    const WINDOW& window = g_windows[position / kWindowBytes];
    // A free window has length 0, so a stale address fails the same check.
    if (position % kWindowBytes + bytes > window.Length) [[unlikely]] {
        Complain(position, "lies behind the end of its mapping");
        std::abort();
    }
    return window;
}

MACHINE_DEVICE* FunctionInConfigWindow(uint64_t offset) {
    // Offset 0x10'A000 selects bus 1, device 1, function 2. The result is null where no function
    // is, and the configuration accessors accept that.
    return MachineDeviceAt({.Segment = 0,
                            .Bus = static_cast<uint8_t>(offset >> 20),
                            .Device = static_cast<uint8_t>(offset >> 15 & 0x1F),
                            .Function = static_cast<uint8_t>(offset >> 12 & 0x7)});
}

uint64_t ReadConfigWindow(uint64_t offset, uint32_t bytes) {
    if (bytes <= 4) {
        return MachineReadConfig(FunctionInConfigWindow(offset), offset % MACHINE_CONFIG_BYTES,
                                 bytes);
    }
    // Configuration accesses are at most a dword wide, so eight bytes become two reads, the low
    // half first.
    const uint64_t low = ReadConfigWindow(offset, 4);
    return low | ReadConfigWindow(offset + 4, 4) << 32;
}

void WriteConfigWindow(uint64_t offset, uint32_t bytes, uint64_t value) {
    MachineWriteConfig(FunctionInConfigWindow(offset), offset % MACHINE_CONFIG_BYTES,
                       std::min(bytes, 4u), value);
    if (bytes > 4) WriteConfigWindow(offset + 4, 4, value >> 32);
}

// The widest access, up to a dword, that is aligned on the device's side.
uint32_t StepAt(const void* address, uint64_t left) {
    const uint64_t position = Position(address);
    const uint64_t offset = g_windows[position / kWindowBytes].Offset + position % kWindowBytes;
    // Seven bytes from offset 2 go as 2, 4 and 1 bytes.
    if (left >= 4 && offset % 4 == 0) return 4;
    return left >= 2 && offset % 2 == 0 ? 2 : 1;
}

}  // namespace

void* MachineMap(uint64_t physical, uint64_t length) {
    if (length == 0 || length > kReservedBytes) return nullptr;
    MAPPINGS& mappings = MachinePart<MAPPINGS>();
    const std::lock_guard lock(mappings.Mutex);
    for (MAPPING& mapping : mappings.List) {
        // Only the identical range is shared. One that merely overlaps gets a mapping of its own.
        if (mapping.Physical != physical || mapping.Length != length) continue;
        ++mapping.Users;
        return mapping.Address;
    }
    void* address = MapAnew(mappings, physical, length);
    if (address != nullptr) mappings.List.push_back({address, physical, length, 1});
    return address;
}

bool MachineUnmap(const void* address) {
    MAPPINGS& mappings = MachinePart<MAPPINGS>();
    const std::lock_guard lock(mappings.Mutex);
    const auto mapping = std::ranges::find(mappings.List, address, &MAPPING::Address);
    if (mapping == mappings.List.end()) return false;
    // The windows stay open until the last user has unmapped them. The address must be the one
    // that MachineMap returned, not one inside the mapping.
    if (--mapping->Users != 0) return true;
    if (IsReserved(address)) {
        WINDOW* first = &g_windows[Position(address) / kWindowBytes];
        std::fill_n(first, WindowsFor(first->Length), WINDOW{});
    }
    mappings.List.erase(mapping);
    return true;
}

uint32_t MachineMappings() {
    MAPPINGS& mappings = MachinePart<MAPPINGS>();
    const std::lock_guard lock(mappings.Mutex);
    uint32_t count = 0;
    // Counts users, not ranges: a range mapped twice and unmapped once still counts as one.
    for (const MAPPING& mapping : mappings.List) count += mapping.Users;
    return count;
}

uint64_t MachineReadMapped(const volatile void* address, uint32_t bytes) {
    const uint64_t position = Position(address);
    if (position >= kReservedBytes) {
        // Starts at zero because just `bytes` bytes are copied in, at most eight; the rest of the
        // result stays clear.
        uint64_t value = 0;
        MachineCopyWords(&value, const_cast<const void*>(address), bytes);
        return value;
    }
    const WINDOW& window = WindowOf(position, bytes);
    const uint64_t offset = window.Offset + position % kWindowBytes;
    if (window.Device == nullptr) return ReadConfigWindow(offset, bytes);
    return MachineReadRegister(window.Device, window.Resource, offset, bytes);
}

void MachineWriteMapped(volatile void* address, uint32_t bytes, uint64_t value) {
    const uint64_t position = Position(address);
    if (position >= kReservedBytes) {
        return MachineCopyWords(const_cast<void*>(address), &value, bytes);
    }
    const WINDOW& window = WindowOf(position, bytes);
    const uint64_t offset = window.Offset + position % kWindowBytes;
    if (window.Device == nullptr) return WriteConfigWindow(offset, bytes, value);
    MachineWriteRegister(window.Device, window.Resource, offset, bytes, value);
}

void MachineCopyMapped(void* destination, const void* source, uint64_t length) {
    const bool to_device = IsReserved(destination);
    if (!to_device && !IsReserved(source)) return MachineCopyWords(destination, source, length);
    auto* to = static_cast<uint8_t*>(destination);
    const auto* from = static_cast<const uint8_t*>(source);
    for (uint64_t done = 0; done < length;) {
        // The device's side sets the width of the step. If both sides are devices, the destination
        // does.
        const uint32_t step = StepAt(to_device ? to + done : from + done, length - done);
        MachineWriteMapped(to + done, step, MachineReadMapped(from + done, step));
        done += step;
    }
}

void MachineFillMapped(void* destination, uint8_t value, uint64_t length) {
    alignas(uint64_t) uint8_t pattern[256];
    std::memset(pattern, value, sizeof pattern);
    // 600 bytes go out as pieces of 256, 256 and 88.
    for (uint64_t done = 0; done < length; done += sizeof pattern) {
        MachineCopyMapped(static_cast<uint8_t*>(destination) + done, pattern,
                          std::min<uint64_t>(sizeof pattern, length - done));
    }
}
