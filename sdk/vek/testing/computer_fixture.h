// A simulated computer with the library started on it, for the life of one test.
#pragma once
#include <cstdint>
#include <string>

#include "machine/machine.h"
#include "vek/records.h"

struct COMPUTER {
    // `text` as in machine.txt. Ends the program when the library does not start.
    explicit COMPUTER(const std::string& text = "");
    // Closes the driver and switches the trace off.
    ~COMPUTER();
    COMPUTER(const COMPUTER&) = delete;
};

// The line of machine.txt that makes every register access a request to the kernel driver.
constexpr char kDriverMode[] = "registry Software\\Tavro\\SDK MapToUser 0\n";

// A location that did not come from the operating system's enumeration.
constexpr VEK_DEVICE_LOCATION BareLocation(uint32_t bus, uint32_t device = 0, uint32_t function = 0,
                                           uint32_t segment = 0) {
    return {bus | device << 8 | function << 13 | segment << 24, {}, 0};
}

// The machine's milliseconds that `action` takes.
template <typename Action>
uint64_t MillisecondsOf(Action action) {
    const uint64_t start = MachineTime();
    action();
    return (MachineTime() - start) / 1000;
}
