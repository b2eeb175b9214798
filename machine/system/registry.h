// The computer's registry below the local machine's key. Paths have backslashes between their
// parts; case does not matter. Keys and values are listed in the order of their creation.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

constexpr uint32_t MACHINE_REGISTRY_TEXT = 1;
constexpr uint32_t MACHINE_REGISTRY_BINARY = 3;
constexpr uint32_t MACHINE_REGISTRY_NUMBER = 4;
constexpr uint32_t MACHINE_REGISTRY_TEXT_LIST = 7;
constexpr uint32_t MACHINE_REGISTRY_RESOURCE_LIST = 8;

struct MACHINE_REGISTRY_VALUE {
    std::string Name;
    uint32_t Type;
    std::string Data;  // texts in UTF-8, with their terminating zeros
};

// These create the key and those above it.
void MachineCreateRegistryKey(std::string_view path);
void MachineSetRegistryValue(std::string_view path, MACHINE_REGISTRY_VALUE value);
void MachineSetRegistryNumber(std::string_view path, std::string_view name, uint32_t number);
void MachineSetRegistryText(std::string_view path, std::string_view name, std::string_view text);

void MachineDeleteRegistryKey(std::string_view path);  // with all below it
void MachineDeleteRegistryValue(std::string_view path, std::string_view name);

bool MachineRegistryKeyExists(std::string_view path);
std::optional<MACHINE_REGISTRY_VALUE> MachineRegistryValue(std::string_view path,
                                                           std::string_view name);
std::vector<MACHINE_REGISTRY_VALUE> MachineRegistryValues(std::string_view path);
std::vector<std::string> MachineRegistrySubkeys(std::string_view path);
