/*
 * Writes text into an array of cells, hands out queued key bytes and calls signal handlers, all on
 * one MACHINE_CONSOLE. MachineWriteConsole offers each character to Process if the output mode
 * asks for it, and what that refuses goes to Put as a plain cell. Both can reach NewLine, which
 * moves the cursor down or scrolls.
 */
#include "machine/system/console.h"

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "machine/model.h"

namespace {

constexpr int kTabWidth = 8;

void ClearRow(MACHINE_CONSOLE& console, int row) {
    std::ranges::fill(console.Cells[row], MACHINE_CELL{' ', console.Attribute});
}

void NewLine(MACHINE_CONSOLE& console) {
    console.Column = 0;
    if (console.Row + 1 < MACHINE_CONSOLE_ROWS) {
        ++console.Row;
        return;
    }
    // Copies from the top down, so each row is read before it is overwritten; the top one is lost.
    for (int row = 0; row < console.Row; ++row) {
        std::ranges::copy(console.Cells[row + 1], console.Cells[row]);
    }
    ClearRow(console, console.Row);
}

void Put(MACHINE_CONSOLE& console, char character) {
    console.Cells[console.Row][console.Column] = {character, console.Attribute};
    if (console.Column + 1 < MACHINE_CONSOLE_COLUMNS) {
        ++console.Column;
    } else if ((console.OutputMode & MACHINE_CONSOLE_WRAPS) != 0) {
        // The wrap comes with the 80th character, not before the 81st, so a line feed right after
        // a full row leaves an empty one.
        NewLine(console);
    }
}

// False: it is no control character that the console knows.
bool Process(MACHINE_CONSOLE& console, char character) {
    if (character == '\n') {
        NewLine(console);
    } else if (character == '\r') {
        console.Column = 0;
    } else if (character == '\b') {
        console.Column = std::max(console.Column - 1, 0);
    } else if (character == '\t') {
        // Fills up to the next multiple of 8 and writes at least one space: column 10 gets 6,
        // column 16 gets 8.
        for (int n = kTabWidth - console.Column % kTabWidth; n > 0; --n) Put(console, ' ');
    } else {
        return character == '\a';
    }
    return true;
}

}  // namespace

MACHINE_CONSOLE& MachineConsole() { return MachinePart<MACHINE_CONSOLE>(); }

void MachineWriteConsole(std::string_view text) {
    MACHINE_CONSOLE& console = MachineConsole();
    const bool processes = (console.OutputMode & MACHINE_CONSOLE_PROCESSES) != 0;
    for (const char character : text) {
        if (!processes || !Process(console, character)) Put(console, character);
    }
}

void MachineClearConsole() {
    MACHINE_CONSOLE& console = MachineConsole();
    for (int row = 0; row < MACHINE_CONSOLE_ROWS; ++row) ClearRow(console, row);
    console.Row = console.Column = 0;
}

uint8_t MachineReadKey() {
    MACHINE_CONSOLE& console = MachineConsole();
    // The callback may fill the queue, hence the second look at it.
    if (console.Keys.empty() && console.NoKeyLeft) console.NoKeyLeft();
    if (console.Keys.empty()) {
        std::fputs("The program waits for a key, and none is left.\n", stderr);
        std::abort();
    }
    const uint8_t key = console.Keys.front();
    console.Keys.pop_front();
    return key;
}

bool MachineRaiseSignal(int number) {
    MACHINE_SIGNAL_HANDLER*& installed = MachineConsole().SignalHandlers[number];
    // SIG_IGN stays installed and is no function to call, so it is tested before the exchange.
    if (installed == SIG_IGN) return true;
    // Cleared before the call, so that a handler that installs itself again stays installed.
    MACHINE_SIGNAL_HANDLER* handler = std::exchange(installed, nullptr);
    if (handler != nullptr) handler(number);
    return handler != nullptr;
}
