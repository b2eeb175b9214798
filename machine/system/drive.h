// Drive C: of the computer, which is a real folder that a test names. Paths are written as on
// Windows, with either separator and in any case. None leads out of the folder.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct MACHINE_DIRECTORY_ENTRY {
    std::string Name;
    bool IsDirectory;
};

// The root becomes the current directory. Empty: no drive, as on a new computer.
void MachineMountDrive(const std::string& folder);
bool MachineHasDrive();

// Where the file lies or would lie. None: no drive, another drive, or a name that Windows refuses.
std::optional<std::string> MachineRealPath(std::string_view path);
// "." and ".." first, except in the root; the others in no order.
std::optional<std::vector<MACHINE_DIRECTORY_ENTRY>> MachineListDirectory(std::string_view path);
bool MachineCreateDirectory(std::string_view path);
bool MachineChangeDirectory(std::string_view path);
std::string MachineCurrentDirectory();  // "C:\work"; only the root ends in a backslash
