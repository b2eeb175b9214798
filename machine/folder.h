// What a computer keeps: small files, and the images and marks of model.h. With a folder they lie
// there and all processes share them; without one they lie in memory.
#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

// The small files. No image may have one of these names.
constexpr char MACHINE_DESCRIPTION_FILE[] = "machine.txt";
constexpr char MACHINE_SERVICE_FILE[] = "service";
constexpr char MACHINE_DEBUGGER_FILE[] = "debugger.log";

// Gives a new computer its folder, which is created if need be. Answers nothing, or a message.
std::string MachineUseFolder(const char* path);
bool MachineHasFolder();

// Nothing: there is no such file, or it cannot be read.
std::optional<std::string> MachineReadFile(const char* name);
// `change` gets what MachineReadFile gives and answers whether to keep what it made of it. No
// other thread or process changes a file meanwhile, and a reader sees the old or the new content.
// False: the file could not be written.
bool MachineChangeFile(const char* name,
                       const std::function<bool(std::optional<std::string>& content)>& change);
void MachineAppendToFile(const char* name, std::string_view text);  // in a folder only

bool MachineHoldsMark(const char* name);  // this process
// Marks whose name begins so, held by any process.
uint32_t MachineCountMarks(std::string_view prefix);
