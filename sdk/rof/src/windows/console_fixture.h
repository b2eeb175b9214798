// Keys in, cells out: the interface started on the simulated console, with an empty drive C:.
//
//     COMPUTER computer;  // or a bench; it comes first, since a new computer has a new console
//     CONSOLE console;
//     console.Press(kRight).Then([&] { EXPECT_TRUE(console.Shows("Sure?")); }).Press(kEnter);
//     EXPECT_EQ(RofMessageBox("Sure?", ROF_BOX_KIND_YES_NO, 0), ROF_BOX_NO);
//
// Reading a key when none is left ends the test as failed; so do keys and looks left at the end.
#pragma once
#include <cstdint>
#include <deque>
#include <functional>
#include <string>
#include <vector>

// Keys as the console delivers them; a character stands for itself.
inline const std::string kEnter = "\r", kEsc = "\x1B", kTab = "\t", kBackspace = "\b";
inline const std::string kUp = "\xE0H", kDown = "\xE0P", kLeft = "\xE0K", kRight = "\xE0M";
inline const std::string kHome = "\xE0G", kEnd = "\xE0O", kPageUp = "\xE0I", kPageDown = "\xE0Q";
inline const std::string kInsert = "\xE0R", kDelete = "\xE0S";
std::string FunctionKey(int number);  // 1 to 10
std::string Times(int count, const std::string& keys);
// Keys of every kind, the special ones often; the same for the same seed.
std::string RandomKeys(uint32_t seed, int count);

struct CONSOLE {
    enum MODE { ROWS_25, ROWS_50, PLAIN };
    explicit CONSOLE(MODE mode = ROWS_25);
    // Ends recording, painter and use of the console, and removes the drive.
    ~CONSOLE();
    CONSOLE(const CONSOLE&) = delete;

    // ---- Keys

    CONSOLE& Press(const std::string& keys);
    // `look` runs when the keys before it are used up and the program waits for the next one.
    CONSOLE& Then(std::function<void()> look);
    // Runs `screen` on `keys` and then on `way_out` again and again; a screen that has not ended
    // after 1000 of those fails the test. Keys that it leaves are dropped.
    void Survive(const std::string& keys, const std::string& way_out,
                 const std::function<void()>& screen);

    // ---- Cells, of the console itself and not of the library's copy

    std::string Text(int row, int column = 0, int length = 80) const;
    // A hexadecimal digit for each cell: "77f".
    std::string Foregrounds(int row, int column = 0, int length = 80) const;
    std::string Backgrounds(int row, int column = 0, int length = 80) const;
    // The text of all rows, a line each.
    std::string Screen() const;
    // Text and both colours of all rows, and the cursor, to be compared with an earlier one.
    std::string Snapshot() const;
    bool Shows(const std::string& text) const;

    struct PLACE {
        int Row;
        int Column;
        bool operator==(const PLACE&) const = default;
    };
    PLACE Find(const std::string& text) const;  // the first from the top; {-1, -1}: nowhere
    // The corner of the first frame, from the top, that something has been printed on; {-1, -1}.
    PLACE BrokenFrame() const;
    PLACE Cursor() const;
    bool CursorIsVisible() const;
    // Gives every cell a character and colours of its own, so that a missed one shows afterwards.
    void Scribble();

    // What `action` writes to standard output. GoogleTest's own capture cannot work here, since
    // its file does not lie on the drive.
    static std::string PrintedBy(const std::function<void()>& action);

    // ---- The drive, which is all that fopen reaches. Paths begin at its root: "logs/a.txt".

    void WriteFile(const std::string& path, const std::string& content = "");  // and its folders
    void MakeFolder(const std::string& path);
    bool HasFile(const std::string& path) const;
    std::string ReadFile(const std::string& path) const;

    std::string Folder;  // where the drive lies on the real computer
    std::deque<std::function<void()>> Script;
};
