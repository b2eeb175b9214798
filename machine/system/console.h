// The computer's console: a field of cells with a cursor, a queue of key bytes, and the handlers of
// its signals. Nothing appears on a real terminal. One thread uses it.
#pragma once
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <string_view>

constexpr int MACHINE_CONSOLE_COLUMNS = 80;
constexpr int MACHINE_CONSOLE_ROWS = 50;

// Bits of the output mode.
constexpr uint32_t MACHINE_CONSOLE_PROCESSES = 1;  // bell, backspace, tab, line feed, return
constexpr uint32_t MACHINE_CONSOLE_WRAPS = 2;      // else the cursor stays in the last column

struct MACHINE_CELL {
    char Character = ' ';
    uint8_t Attribute = 7;  // text colour + 16 * background
};

using MACHINE_SIGNAL_HANDLER = void(int number);

struct MACHINE_CONSOLE {
    MACHINE_CELL Cells[MACHINE_CONSOLE_ROWS][MACHINE_CONSOLE_COLUMNS];
    int BufferColumns = 120;  // as found; a program gets those of the cells by asking for them
    int WindowColumns = 120;  // that the user sees
    int WindowRows = 30;
    int Row = 0;
    int Column = 0;
    bool CursorVisible = true;
    uint32_t CursorSize = 25;  // per cent of a cell
    uint8_t Attribute = 7;
    uint32_t InputMode = 7;  // processed, by lines, with echo
    uint32_t OutputMode = MACHINE_CONSOLE_PROCESSES | MACHINE_CONSOLE_WRAPS;

    std::deque<uint8_t> Keys;
    // Called in place of waiting for a key. It adds keys or throws; else the program ends.
    std::function<void()> NoKeyLeft;
    std::map<int, MACHINE_SIGNAL_HANDLER*> SignalHandlers;  // null: the default
};
MACHINE_CONSOLE& MachineConsole();

// At the cursor. Going beyond the last row scrolls.
void MachineWriteConsole(std::string_view text);
void MachineClearConsole();
uint8_t MachineReadKey();
// The handling falls back to the default before a handler is called. False: the signal was neither
// handled nor ignored, and a real program would have ended.
bool MachineRaiseSignal(int number);
