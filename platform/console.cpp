// The console's screen, keyboard and signals.
#include "machine/system/console.h"

#include <conio.h>

#include <utility>

#include "platform/handles.h"

namespace {

// Only the addresses of these two matter: they are the handles that GetStdHandle gives out and the
// other services recognise.
char g_input;
char g_output;

// Null, with the last error set, when the service fails.
MACHINE_CONSOLE* Screen(HANDLE output, const char* service) {
    // The refusal is asked for before the handle is checked, so a service made to fail does so
    // with any handle.
    if (PlatformRefuses(service)) return nullptr;
    if (output == &g_output) return &MachineConsole();
    SetLastError(ERROR_INVALID_HANDLE);
    return nullptr;
}

// Unlike the screen services, the mode calls take either handle. Each path asks PlatformRefuses
// once: here for the input, inside Screen for the rest.
uint32_t* Mode(HANDLE handle, const char* service) {
    if (handle == &g_input) return PlatformRefuses(service) ? nullptr : &MachineConsole().InputMode;
    MACHINE_CONSOLE* console = Screen(handle, service);
    return console != nullptr ? &console->OutputMode : nullptr;
}

// Measures against the full cell array, not against the current BufferColumns, so a place that
// passes can index Cells.
bool IsInBuffer(COORD place) {
    return place.X >= 0 && place.X < MACHINE_CONSOLE_COLUMNS && place.Y >= 0 &&
           place.Y < MACHINE_CONSOLE_ROWS;
}

}  // namespace

HANDLE GetStdHandle(DWORD which) {
    if (PlatformRefuses(__func__)) return INVALID_HANDLE_VALUE;
    if (which == STD_INPUT_HANDLE) return &g_input;
    return which == STD_OUTPUT_HANDLE ? &g_output : INVALID_HANDLE_VALUE;
}

BOOL GetConsoleMode(HANDLE console, LPDWORD mode) {
    const uint32_t* word = Mode(console, __func__);
    if (word == nullptr) return FALSE;
    *mode = *word;
    return TRUE;
}

BOOL SetConsoleMode(HANDLE console, DWORD mode) {
    uint32_t* word = Mode(console, __func__);
    if (word == nullptr) return FALSE;
    *word = mode;
    return TRUE;
}

BOOL GetConsoleScreenBufferInfo(HANDLE output, CONSOLE_SCREEN_BUFFER_INFO* information) {
    const MACHINE_CONSOLE* console = Screen(output, __func__);
    if (console == nullptr) return FALSE;
    // The width is the current one, while the number of rows is fixed.
    const COORD size = {static_cast<SHORT>(console->BufferColumns), MACHINE_CONSOLE_ROWS};
    *information = {size,
                    {static_cast<SHORT>(console->Column), static_cast<SHORT>(console->Row)},
                    console->Attribute,
                    {0, 0, static_cast<SHORT>(console->WindowColumns - 1),
                     static_cast<SHORT>(console->WindowRows - 1)},
                    size};
    return TRUE;
}

// The buffer is never smaller than the window.
BOOL SetConsoleScreenBufferSize(HANDLE output, COORD size) {
    MACHINE_CONSOLE* console = Screen(output, __func__);
    if (console == nullptr) return FALSE;
    // This check comes first, so a size below the window is an invalid parameter even though it
    // would also be unsupported.
    if (size.X < console->WindowColumns || size.Y < console->WindowRows) {
        return PlatformFail(ERROR_INVALID_PARAMETER);
    }
    // Only the full size is accepted; a buffer that was set narrower elsewhere can be widened here
    // but not narrowed.
    if (size.X != MACHINE_CONSOLE_COLUMNS || size.Y != MACHINE_CONSOLE_ROWS) {
        return PlatformFail(ERROR_NOT_SUPPORTED);
    }
    console->BufferColumns = size.X;
    return TRUE;
}

BOOL SetConsoleWindowInfo(HANDLE output, BOOL absolute, const SMALL_RECT* window) {
    MACHINE_CONSOLE* console = Screen(output, __func__);
    if (console == nullptr) return FALSE;
    // Right and Bottom are the last column and row inside the window, so they must be below the
    // buffer's size.
    if (window->Right < 0 || window->Right >= console->BufferColumns || window->Bottom < 0 ||
        window->Bottom >= MACHINE_CONSOLE_ROWS) {
        return PlatformFail(ERROR_INVALID_PARAMETER);
    }
    // Only a window that starts at the buffer's first cell can be represented, as the console
    // stores just its width and height.
    if (!absolute || window->Left != 0 || window->Top != 0) {
        return PlatformFail(ERROR_NOT_SUPPORTED);
    }
    // Inclusive edges become counts: Right 79 gives 80 columns. GetConsoleScreenBufferInfo
    // subtracts the one again.
    console->WindowColumns = window->Right + 1;
    console->WindowRows = window->Bottom + 1;
    return TRUE;
}

BOOL SetConsoleTextAttribute(HANDLE output, WORD attribute) {
    MACHINE_CONSOLE* console = Screen(output, __func__);
    if (console == nullptr) return FALSE;
    // Only the low byte is kept: 0x011F is stored as 0x1F.
    console->Attribute = static_cast<uint8_t>(attribute);
    return TRUE;
}

BOOL SetConsoleCursorPosition(HANDLE output, COORD position) {
    MACHINE_CONSOLE* console = Screen(output, __func__);
    if (console == nullptr) return FALSE;
    // Checked before anything is stored, so a refused position leaves the cursor where it was.
    if (!IsInBuffer(position)) return PlatformFail(ERROR_INVALID_PARAMETER);
    console->Row = position.Y;
    console->Column = position.X;
    return TRUE;
}

BOOL GetConsoleCursorInfo(HANDLE output, CONSOLE_CURSOR_INFO* cursor) {
    const MACHINE_CONSOLE* console = Screen(output, __func__);
    if (console == nullptr) return FALSE;
    *cursor = {console->CursorSize, console->CursorVisible};
    return TRUE;
}

BOOL SetConsoleCursorInfo(HANDLE output, const CONSOLE_CURSOR_INFO* cursor) {
    MACHINE_CONSOLE* console = Screen(output, __func__);
    if (console == nullptr) return FALSE;
    // The size is a percentage of the cell; 0 is refused, and hiding the cursor goes through
    // bVisible.
    if (cursor->dwSize < 1 || cursor->dwSize > 100) return PlatformFail(ERROR_INVALID_PARAMETER);
    console->CursorSize = cursor->dwSize;
    console->CursorVisible = cursor->bVisible != FALSE;
    return TRUE;
}

// The cells keep their colours, and the filling ends with the buffer.
BOOL FillConsoleOutputCharacterA(HANDLE output, CHAR character, DWORD length, COORD start,
                                 LPDWORD written) {
    MACHINE_CONSOLE* console = Screen(output, __func__);
    if (console == nullptr) return FALSE;
    if (!IsInBuffer(start)) return PlatformFail(ERROR_INVALID_PARAMETER);
    // Numbers the cells row by row, so a filling that reaches the end of a row goes on in the
    // next. The cursor does not move.
    int cell = start.Y * MACHINE_CONSOLE_COLUMNS + start.X;
    // `written` is the loop's counter and must not be null; it ends below `length` when the buffer
    // runs out.
    for (*written = 0; *written < length && cell < MACHINE_CONSOLE_ROWS * MACHINE_CONSOLE_COLUMNS;
         ++*written, ++cell) {
        console->Cells[cell / MACHINE_CONSOLE_COLUMNS][cell % MACHINE_CONSOLE_COLUMNS].Character =
            character;
    }
    return TRUE;
}

BOOL WriteConsoleA(HANDLE output, LPCVOID text, DWORD length, LPDWORD written, LPVOID reserved) {
    // Called only for its checks of refusal and handle; the writing itself goes through
    // MachineWriteConsole.
    if (Screen(output, __func__) == nullptr) return FALSE;
    // The length travels with the text, which needs no terminating zero.
    MachineWriteConsole({static_cast<const char*>(text), length});
    if (written != nullptr) *written = length;
    return TRUE;
}

int _getch() { return MachineReadKey(); }

// Only looks: the key stays in the queue for _getch.
int _kbhit() { return !MachineConsole().Keys.empty(); }

// The linker sends every call of signal() here. SIG_DFL is null.
extern "C" MACHINE_SIGNAL_HANDLER* __wrap_signal(int number, MACHINE_SIGNAL_HANDLER* handler) {
    // Returns the handler that was set before, as signal() does. The new one is only recorded in
    // the console and not installed in the process.
    return std::exchange(MachineConsole().SignalHandlers[number], handler);
}
