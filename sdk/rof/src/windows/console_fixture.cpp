#include "sdk/rof/src/windows/console_fixture.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <random>
#include <sstream>
#include <stdexcept>

#include "machine/system/console.h"
#include "machine/system/drive.h"
#include "rof/keyboard.h"
#include "rof/window.h"

namespace {

void Queue(const std::string& keys) {
    auto& queue = MachineConsole().Keys;
    queue.insert(queue.end(), keys.begin(), keys.end());
}

template <typename View>
std::string Cells(int row, int column, int length, View view) {
    std::string text;
    const auto& cells = MachineConsole().Cells[row];
    for (int i = column; i < column + length && i < MACHINE_CONSOLE_COLUMNS; ++i) {
        text += view(cells[i]);
    }
    return text;
}

char Digit(int color) { return "0123456789abcdef"[color & 0xF]; }

}  // namespace

std::string FunctionKey(int number) { return {'\0', static_cast<char>(ROF_KEY_F1 + number - 1)}; }

std::string Times(int count, const std::string& keys) {
    std::string all;
    while (count-- > 0) all += keys;
    return all;
}

std::string RandomKeys(uint32_t seed, int count) {
    const std::string special[] = {kEnter,  kEnter,  kEsc,    kTab,     kBackspace, kUp,
                                   kDown,   kDown,   kLeft,   kRight,   kHome,      kEnd,
                                   kInsert, kDelete, kPageUp, kPageDown};
    const std::string likely = "0101234589abcdefABCDEFRix%sn./\\: ";
    std::mt19937 random(seed);
    std::string keys;
    while (count-- > 0) {
        const uint32_t kind = random() % 16;
        if (kind < 8) {
            keys += special[random() % std::size(special)];
        } else if (kind < 14) {
            keys += likely[random() % likely.size()];
        } else if (kind == 14) {
            keys += FunctionKey(1 + random() % 10);
        } else {
            keys += static_cast<char>(random());
            if (keys.back() == '\0' || keys.back() == '\xE0') keys += static_cast<char>(random());
        }
    }
    return keys;
}

CONSOLE::CONSOLE(MODE mode) : Folder(std::filesystem::temp_directory_path() / "drive.XXXXXX") {
    if (mkdtemp(Folder.data()) == nullptr) throw std::runtime_error("no folder for the drive");
    MachineMountDrive(Folder);
    MachineConsole() = {};
    MachineConsole().NoKeyLeft = [this] {
        while (MachineConsole().Keys.empty() && !Script.empty()) {
            const std::function<void()> step = std::move(Script.front());
            Script.pop_front();
            step();
        }
        if (!MachineConsole().Keys.empty()) return;
        throw std::runtime_error(Screen().insert(0, "No key is left for this screen:\n"));
    };
    EXPECT_EQ(RofInitConsole(mode == ROWS_50, mode != PLAIN), VEK_SUCCESS);
    RofShowCursor(true);
}

CONSOLE::~CONSOLE() {
    EXPECT_EQ(MachineConsole().Keys.size(), 0u) << "keys were not read";
    EXPECT_EQ(Script.size(), 0u) << "keys or looks were not reached";
    (void)RofStopKeyRecording();
    (void)RofClearBackgroundPainter();
    (void)RofRestoreConsole(false);
    RofResetScreenStyle();
    *RofGetScreenStyle() = {};  // a reset alone leaves some colours to the next test
    MachineConsole().NoKeyLeft = nullptr;
    MachineMountDrive("");
    std::error_code ignored;
    std::filesystem::remove_all(Folder, ignored);
}

CONSOLE& CONSOLE::Press(const std::string& keys) {
    if (!Script.empty()) return Then([keys] { Queue(keys); });
    Queue(keys);
    return *this;
}

CONSOLE& CONSOLE::Then(std::function<void()> look) {
    Script.push_back(std::move(look));
    return *this;
}

void CONSOLE::Survive(const std::string& keys, const std::string& way_out,
                      const std::function<void()>& screen) {
    Press(keys);
    for (int i = 0; i < 1000; ++i) Then([way_out] { Queue(way_out); });
    screen();
    Script.clear();
    MachineConsole().Keys.clear();
}

std::string CONSOLE::Text(int row, int column, int length) const {
    return Cells(row, column, length, [](MACHINE_CELL cell) { return cell.Character; });
}

std::string CONSOLE::Foregrounds(int row, int column, int length) const {
    return Cells(row, column, length, [](MACHINE_CELL cell) { return Digit(cell.Attribute); });
}

std::string CONSOLE::Backgrounds(int row, int column, int length) const {
    return Cells(row, column, length, [](MACHINE_CELL cell) { return Digit(cell.Attribute >> 4); });
}

std::string CONSOLE::Screen() const {
    std::string text;
    for (int row = 0; row < MachineConsole().WindowRows; ++row) text.append(Text(row)) += '\n';
    return text;
}

std::string CONSOLE::Snapshot() const {
    std::string text = Screen();
    for (int row = 0; row < MachineConsole().WindowRows; ++row) {
        text.append(Foregrounds(row)).append(" ").append(Backgrounds(row)) += '\n';
    }
    text += "Cursor at " + std::to_string(Cursor().Row) + ", " + std::to_string(Cursor().Column);
    return text + (CursorIsVisible() ? "\n" : ", hidden\n");
}

bool CONSOLE::Shows(const std::string& text) const { return Find(text).Row >= 0; }

CONSOLE::PLACE CONSOLE::Find(const std::string& text) const {
    for (int row = 0; row < MachineConsole().WindowRows; ++row) {
        const size_t column = Text(row).find(text);
        if (column != std::string::npos) return {row, static_cast<int>(column)};
    }
    return {-1, -1};
}

CONSOLE::PLACE CONSOLE::BrokenFrame() const {
    const auto& cells = MachineConsole().Cells;
    const auto is = [&](int row, int column, char line) {
        return row < MachineConsole().WindowRows && column < MACHINE_CONSOLE_COLUMNS &&
               cells[row][column].Character == line;
    };
    for (int top = 0; top < MachineConsole().WindowRows; ++top) {
        for (int left = 0; left < MACHINE_CONSOLE_COLUMNS; ++left) {
            if (!is(top, left, '\xC9')) continue;
            int bottom = top + 1;
            while (is(bottom, left, '\xBA')) ++bottom;
            int right = left + 1;
            while (is(bottom, right, '\xCD')) ++right;
            bool whole = is(bottom, left, '\xC8') && is(bottom, right, '\xBC');
            whole &= is(top, right, '\xBB');  // between these corners stands the title
            for (int row = top + 1; row < bottom; ++row) whole &= is(row, right, '\xBA');
            if (!whole) return {top, left};
        }
    }
    return {-1, -1};
}

CONSOLE::PLACE CONSOLE::Cursor() const { return {MachineConsole().Row, MachineConsole().Column}; }

bool CONSOLE::CursorIsVisible() const { return MachineConsole().CursorVisible; }

void CONSOLE::Scribble() {
    const int32_t text = RofGetForeground();
    const int32_t background = RofGetBackground();
    for (int cell = 0; cell < RofGetScreenRows() * ROF_SCREEN_COLUMNS; ++cell) {
        (void)RofSetForeground(cell % 13);
        (void)RofSetBackground(cell % 7 + 8);
        (void)RofPrintAt(cell / ROF_SCREEN_COLUMNS, cell % ROF_SCREEN_COLUMNS, "%c",
                         '!' + cell % 89);
    }
    (void)RofSetForeground(text);
    (void)RofSetBackground(background);
    (void)RofSetCursorPos(0, 0);
}

std::string CONSOLE::PrintedBy(const std::function<void()>& action) {
    struct DIVERSION {  // ends also when the action runs out of keys
        DIVERSION() {
            std::fflush(stdout);
            dup2(fileno(File), STDOUT_FILENO);
        }
        ~DIVERSION() {
            std::fflush(stdout);
            dup2(Original, STDOUT_FILENO);
            close(Original);
            std::fclose(File);
        }
        std::FILE* File = std::tmpfile();
        int Original = dup(STDOUT_FILENO);
    } diversion;
    action();
    std::fflush(stdout);
    std::rewind(diversion.File);
    std::string text;
    for (int c; (c = std::fgetc(diversion.File)) != EOF;) text += static_cast<char>(c);
    return text;
}

void CONSOLE::WriteFile(const std::string& path, const std::string& content) {
    const auto file = std::filesystem::path(Folder) / path;
    std::filesystem::create_directories(file.parent_path());
    std::ofstream(file) << content;
}

void CONSOLE::MakeFolder(const std::string& path) {
    std::filesystem::create_directories(std::filesystem::path(Folder) / path);
}

bool CONSOLE::HasFile(const std::string& path) const {
    return std::filesystem::exists(std::filesystem::path(Folder) / path);
}

std::string CONSOLE::ReadFile(const std::string& path) const {
    std::ostringstream content;
    content << std::ifstream(std::filesystem::path(Folder) / path).rdbuf();
    return content.str();
}
