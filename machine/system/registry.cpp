/*
 * Keeps the registry as a tree of keys in memory, guarded by one mutex. Each public function walks
 * its path through a LOCKED_KEY, which holds the mutex until the function is done, and readers
 * return copies that stay valid afterwards. The mutex is not recursive, so none of these functions
 * may be called while a LOCKED_KEY is alive in the same thread.
 */
#include "machine/system/registry.h"

#include <strings.h>

#include <algorithm>
#include <mutex>

#include "machine/model.h"

namespace {

// Vectors keep the order of creation, but adding or erasing a subkey can move its siblings, so a
// pointer to a key is good only under the lock.
struct KEY {
    std::string Name;
    std::vector<KEY> Subkeys;
    std::vector<MACHINE_REGISTRY_VALUE> Values;
};

struct REGISTRY {
    std::mutex Mutex;
    KEY Root;
};

// The result refers to the caller's text, which must outlive it. Sizes are compared first because
// a view has no terminating zero, and an empty name skips the comparison as its data may be null.
auto IsNamed(std::string_view name) {
    return [name](const auto& entry) {
        return entry.Name.size() == name.size() &&
               (name.empty() || strncasecmp(entry.Name.data(), name.data(), name.size()) == 0);
    };
}

// The key at a path, with the registry locked for as long as this lives.
struct LOCKED_KEY {
    explicit LOCKED_KEY(std::string_view path, bool create = false)
        : Lock(MachinePart<REGISTRY>().Mutex), Key(&MachinePart<REGISTRY>().Root) {
        while (Key != nullptr && !path.empty()) {
            const std::string_view name = path.substr(0, path.find('\\'));
            // The last part has no backslash after it, so the step is limited to what is left.
            path.remove_prefix(std::min(name.size() + 1, path.size()));
            // Leading, doubled and trailing backslashes give empty parts, which are skipped; an
            // empty path is the root.
            if (!name.empty()) Descend(name, create);
        }
    }

    void Descend(std::string_view name, bool create) {
        const auto found = std::ranges::find_if(Key->Subkeys, IsNamed(name));
        if (found != Key->Subkeys.end()) {
            Key = &*found;
        } else {
            Key = create ? &Key->Subkeys.emplace_back(KEY{std::string(name), {}, {}}) : nullptr;
        }
    }

    // Declared before Key, so the mutex is taken before the root is looked up.
    std::lock_guard<std::mutex> Lock;
    KEY* Key;  // null: there is none
};

}  // namespace

void MachineCreateRegistryKey(std::string_view path) { const LOCKED_KEY created(path, true); }

void MachineSetRegistryValue(std::string_view path, MACHINE_REGISTRY_VALUE value) {
    const LOCKED_KEY locked(path, true);
    std::vector<MACHINE_REGISTRY_VALUE>& values = locked.Key->Values;
    // A value of the same name is replaced where it stands and keeps its place in the order.
    const auto found = std::ranges::find_if(values, IsNamed(value.Name));
    (found != values.end() ? *found : values.emplace_back()) = std::move(value);
}

void MachineSetRegistryNumber(std::string_view path, std::string_view name, uint32_t number) {
    // Four bytes in the machine's own byte order.
    const std::string data(reinterpret_cast<const char*>(&number), sizeof number);
    MachineSetRegistryValue(path, {std::string(name), MACHINE_REGISTRY_NUMBER, data});
}

void MachineSetRegistryText(std::string_view path, std::string_view name, std::string_view text) {
    MachineSetRegistryValue(path,
                            {std::string(name), MACHINE_REGISTRY_TEXT, std::string(text) + '\0'});
}

// Trailing backslashes go first, or the last part would be empty and match no key.
void MachineDeleteRegistryKey(std::string_view path) {
    while (path.ends_with('\\')) path.remove_suffix(1);
    const size_t name_begin = path.rfind('\\') + 1;  // 0 without a parent
    const LOCKED_KEY parent(path.substr(0, name_begin));
    if (parent.Key != nullptr) std::erase_if(parent.Key->Subkeys, IsNamed(path.substr(name_begin)));
}

void MachineDeleteRegistryValue(std::string_view path, std::string_view name) {
    const LOCKED_KEY locked(path);
    if (locked.Key != nullptr) std::erase_if(locked.Key->Values, IsNamed(name));
}

// The temporary holds the lock until the comparison is done.
bool MachineRegistryKeyExists(std::string_view path) { return LOCKED_KEY(path).Key != nullptr; }

std::optional<MACHINE_REGISTRY_VALUE> MachineRegistryValue(std::string_view path,
                                                           std::string_view name) {
    const LOCKED_KEY locked(path);
    if (locked.Key == nullptr) return std::nullopt;
    const auto found = std::ranges::find_if(locked.Key->Values, IsNamed(name));
    if (found == locked.Key->Values.end()) return std::nullopt;
    return *found;
}

std::vector<MACHINE_REGISTRY_VALUE> MachineRegistryValues(std::string_view path) {
    const LOCKED_KEY locked(path);
    if (locked.Key == nullptr) return {};
    return locked.Key->Values;
}

std::vector<std::string> MachineRegistrySubkeys(std::string_view path) {
    const LOCKED_KEY locked(path);
    if (locked.Key == nullptr) return {};
    std::vector<std::string> names;
    for (const KEY& subkey : locked.Key->Subkeys) names.push_back(subkey.Name);
    return names;
}
