/*
 * Turns a description into a computer, line by line, and later answers questions about the
 * settings of its functions. MachineBuild gives each line to ReadLine, which finds the statement's
 * reader in a table; the reader acts at once and answers with an empty message or with the
 * complaint that ends the build. An adapter line becomes a record, and t_line points to it while
 * the model's Create runs, so that MachineNewDevice and MachineRefuse know which function they are
 * called for. The records are a part of the computer, because settings are looked up in them by
 * device.
 */
#include "machine/description.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdarg>
#include <cstdio>
#include <list>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "machine/bus/pci_bus.h"
#include "machine/model.h"
#include "machine/models/models.h"
#include "machine/system/registry.h"

namespace {

using WORDS = std::span<const std::string_view>;
using MESSAGE = std::string;  // empty: all is well

// The \r lets lines that end in \r\n read like those that end in \n.
constexpr std::string_view kBlanks = " \t\r";
// Accepted for every family, besides the names that its model lists.
constexpr std::string_view kCommonSettings =
    "vendor device subvendor subsystem revision class image eeprom hold";

// The line of one function.
struct ADAPTER_LINE {
    MACHINE_PLACE Place = {};
    const MACHINE_MODEL* Model = nullptr;
    std::string Text;
    std::map<std::string, std::string, std::less<>> Settings;
    // Null until MachineNewDevice fills it in; settings are found by it from then on.
    const MACHINE_DEVICE* Device = nullptr;
    // The first reason given while Create ran. Empty means that the function is accepted.
    MESSAGE Refusal;
};

struct DESCRIPTION {
    // A list, because t_line and AddFunction hold on to a record while Create runs. If that adds
    // another line, a vector could move the first one away.
    std::list<ADAPTER_LINE> Lines;
};

thread_local ADAPTER_LINE* t_line = nullptr;  // while its model's Create runs

std::string Quoted(std::string_view text) {
    std::string quoted(1, '"');
    return quoted.append(text).append(1, '"');
}

std::vector<std::string_view> SplitWords(std::string_view text) {
    std::vector<std::string_view> words;
    // The words are views into text and must not outlive it. After the last word end may be npos;
    // substr then takes the rest, and the next search finds nothing, which ends the loop.
    for (size_t begin = text.find_first_not_of(kBlanks); begin != text.npos;) {
        const size_t end = text.find_first_of(kBlanks, begin);
        words.push_back(text.substr(begin, end - begin));
        begin = text.find_first_not_of(kBlanks, end);
    }
    return words;
}

// Puts one blank between words whatever stood there before, so a run of blanks in a registry path
// shrinks to one.
std::string JoinWords(WORDS words) {
    std::string text;
    for (const std::string_view word : words) text.append(text.empty() ? "" : " ").append(word);
    return text;
}

// Compares whole words, so "imag" is not found beside "image". SplitWords yields no empty words,
// so an empty name is not found either, and "=1" becomes an unknown setting.
bool HasWord(std::string_view text, std::string_view word) {
    return std::ranges::count(SplitWords(text), word) != 0;
}

std::optional<uint64_t> ParseDigits(std::string_view text, int base, uint64_t most) {
    uint64_t value = 0;
    const char* end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data(), end, value, base);
    // from_chars takes no sign for an unsigned type and stops at the first foreign character, so
    // the whole text must be used up. "-1", "7.1" and an empty text give nothing, and so does a
    // number too big for 64 bits.
    if (error != std::errc() || stop != end || value > most) return std::nullopt;
    return value;
}

std::optional<uint64_t> ParseNumber(std::string_view text, uint64_t most) {
    const bool hexadecimal = text.starts_with("0x") || text.starts_with("0X");
    // A leading zero alone does not change the base: "010" is ten. A bare "0x" leaves no digits
    // and fails.
    return hexadecimal ? ParseDigits(text.substr(2), 16, most) : ParseDigits(text, 10, most);
}

// Four decimal numbers with these three separators between them.
std::optional<std::array<uint16_t, 4>> ParseFour(std::string_view text, std::string_view separators,
                                                 std::array<uint16_t, 4> most) {
    std::array<uint16_t, 4> numbers;
    for (size_t i = 0; i < numbers.size(); ++i) {
        // The last number takes all that is left. "1.3.2" fails because its third dot is missing,
        // and "1.3.2.7.1" because "7.1" remains for the fourth number.
        const size_t end = i < separators.size() ? text.find(separators[i]) : text.size();
        if (end == text.npos) return std::nullopt;
        const auto number = ParseDigits(text.substr(0, end), 10, most[i]);
        if (!number) return std::nullopt;
        numbers[i] = *number;
        // After the last number end is the size of the text, and end + 1 would be more than there
        // is to remove.
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return numbers;
}

std::optional<MACHINE_PLACE> ParsePlace(std::string_view text) {
    // PCI has 32 devices on a bus and 8 functions in a device, hence 31 and 7.
    const auto numbers = ParseFour(text, "::.", {255, 255, 31, 7});
    if (!numbers) return std::nullopt;
    const auto [segment, bus, device, function] = *numbers;
    return MACHINE_PLACE(segment, bus, device, function);
}

MESSAGE ReadSettings(ADAPTER_LINE& line) {
    for (const std::string_view word : SplitWords(line.Text)) {
        const std::string_view name = word.substr(0, word.find('='));
        if (!HasWord(kCommonSettings, name) && !HasWord(line.Model->Settings, name)) {
            return "unknown setting " + Quoted(name);
        }
        // Catches both forms without a value: "device" has no "=", so the name is the whole word
        // (6 <= 7), and "image=" ends right after it (6 <= 6).
        if (word.size() <= name.size() + 1) return "setting " + Quoted(name) + " needs a value";
        const std::string_view value = word.substr(name.size() + 1);
        // Numbers are not checked here but in NumberFrom, when they are asked for.
        if (name == "hold" && !HasWord("tools-queue nvm", value)) {
            return "bad value " + Quoted(value) + " of setting " + Quoted(name);
        }
        if (!line.Settings.emplace(name, value).second) {
            return "setting " + Quoted(name) + " is given twice";
        }
    }
    return {};
}

// The functions of a controller have one flash part and one EEPROM.
void CheckSameParts(const MACHINE_DEVICE* device) {
    const MACHINE_DEVICE* sibling = MachineSibling(device);
    if (sibling == nullptr) return;
    for (const char* part : {"image", "eeprom"}) {
        // A setting that is absent on both sides counts as equal; one that only one side gives is
        // a difference.
        const std::string_view own = MachineTextSetting(device, part, "");
        if (own == MachineTextSetting(sibling, part, "")) continue;
        MachineRefuse("setting \"%s\" differs from that of %s, the same controller", part,
                      MachinePlaceText(sibling->Place).c_str());
    }
}

MESSAGE AddFunction(MACHINE_PLACE place, const MACHINE_MODEL* model, std::string settings) {
    // Listed before Create runs, because lookups during creation search this list.
    ADAPTER_LINE& line = MachinePart<DESCRIPTION>().Lines.emplace_back();
    line.Place = place;
    line.Model = model;
    line.Text = std::move(settings);
    if (MESSAGE wrong = ReadSettings(line); !wrong.empty()) return wrong;

    // Put back afterwards rather than set to null: if Create adds another function, the outer one
    // must still be able to refuse once the inner one is done.
    ADAPTER_LINE* const outer = std::exchange(t_line, &line);
    MACHINE_DEVICE* device = model->Create(line.Text.c_str());
    // Has no effect if Create has already given a reason of its own, since the first refusal is
    // kept.
    if (device == nullptr) MachineRefuse("family \"%s\" cannot be created", model->Family);
    t_line = outer;
    // The refusal decides, not the pointer: MachineNewDevice returns a device even when one of its
    // settings was bad.
    if (line.Refusal.empty()) MachineInsertFunction(device);
    return line.Refusal;
}

MESSAGE Adapter(WORDS words) {
    if (words.size() < 2) return "expected: adapter SEGMENT:BUS:DEVICE.FUNCTION FAMILY SETTINGS";
    const auto place = ParsePlace(words[0]);
    if (!place) return "bad place " + Quoted(words[0]);
    if (MachineDeviceAt(*place) != nullptr) return "place " + Quoted(words[0]) + " is taken";
    const MACHINE_MODEL* model = MachineFindModel(words[1]);
    if (model == nullptr) return "unknown family " + Quoted(words[1]);
    return AddFunction(*place, model, JoinWords(words.subspan(2)));
}

MESSAGE Administrator(WORDS words) {
    if (words.size() != 1 || !HasWord("yes no", words[0])) {
        return "expected: administrator yes, or administrator no";
    }
    MachineSystem().User = words[0] == "yes" ? MACHINE_USER::ADMINISTRATOR : MACHINE_USER::ORDINARY;
    return {};
}

MESSAGE Driver(WORDS words) {
    if (words.size() != 1) return "expected: driver VERSION, or driver none";
    // With "none" the version stays untouched, and the word never reaches ParseFour, which would
    // reject it.
    MachineSystem().DriverInstalled = words[0] != "none";
    if (words[0] == "none") return {};
    const auto version = ParseFour(words[0], "...", {0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF});
    if (!version) return "bad version " + Quoted(words[0]);
    std::ranges::copy(*version, MachineSystem().DriverVersion);
    return {};
}

// The key's path may have blanks.
MESSAGE Registry(WORDS words) {
    if (words.size() < 3) return "expected: registry KEY NAME NUMBER";
    const auto number = ParseNumber(words.back(), UINT32_MAX);
    if (!number) return "bad number " + Quoted(words.back());
    // Counted from the end, as only the path may have blanks. "Software\Two Words Name 0x10" is
    // four words: the first two are the path, word 2 is the name and word 3 the number.
    const size_t name = words.size() - 2;
    MachineSetRegistryNumber(JoinWords(words.first(name)), words[name], *number);
    return {};
}

// The readers get the words after the statement's name. A new statement needs its reader and a row
// here.
constexpr struct {
    std::string_view Name;
    MESSAGE (*Read)(WORDS words);
} kStatements[] = {
    {"adapter", Adapter},
    {"administrator", Administrator},
    {"driver", Driver},
    {"registry", Registry},
};

MESSAGE ReadLine(std::string_view line) {
    // Messages quote the line's words and leave as C strings, which a zero byte would cut short.
    if (line.find('\0') != line.npos) return "this is not text";
    // A "#" starts a comment even inside a word, so no value can contain one.
    const std::vector<std::string_view> words = SplitWords(line.substr(0, line.find('#')));
    if (words.empty()) return {};
    for (const auto& statement : kStatements) {
        if (statement.Name == words[0]) return statement.Read(WORDS(words).subspan(1));
    }
    return "unknown statement " + Quoted(words[0]);
}

const char* FindSetting(const ADAPTER_LINE& line, const char* name) {
    const auto found = line.Settings.find(name);
    return found != line.Settings.end() ? found->second.c_str() : nullptr;
}

// A bad value also yields otherwise, so that creation can run on to its end; the refusal is kept
// aside in the record. Outside a Create nothing is recorded, and the caller just gets otherwise.
uint64_t NumberFrom(const char* text, const char* name, uint64_t otherwise, uint64_t most) {
    if (text == nullptr) return otherwise;
    const auto number = ParseNumber(text, most);
    if (!number) MachineRefuse("bad value \"%s\" of setting \"%s\"", text, name);
    return number.value_or(otherwise);
}

MACHINE_IDENTITY IdentityOfLine(const ADAPTER_LINE& line, MACHINE_IDENTITY identity) {
    const auto set = [&](const char* name, auto& field, uint64_t most) {
        // The field is its own default, so what the model gave stands where the line is silent.
        field = NumberFrom(FindSetting(line, name), name, field, most);
    };
    set("vendor", identity.VendorId, 0xFFFF);
    set("device", identity.DeviceId, 0xFFFF);
    set("subvendor", identity.SubsystemVendorId, 0xFFFF);
    set("subsystem", identity.SubsystemId, 0xFFFF);
    set("revision", identity.Revision, 0xFF);
    set("class", identity.Class, 0xFF'FFFF);
    return identity;
}

}  // namespace

std::string MachineBuild(std::string_view text) {
    for (uint32_t number = 1; !text.empty(); ++number) {
        const std::string_view line = text.substr(0, text.find('\n'));
        const MESSAGE wrong = ReadLine(line);
        if (!wrong.empty()) return "machine.txt:" + std::to_string(number) + ": " + wrong;
        // The last line may lack its newline; then size + 1 is one more than there is left.
        text.remove_prefix(std::min(line.size() + 1, text.size()));
    }
    return {};
}

MACHINE_DEVICE* MachineDevice(const char* place) {
    const auto parsed = ParsePlace(place);
    return parsed ? MachineDeviceAt(*parsed) : nullptr;
}

MACHINE_DEVICE* MachinePlug(MACHINE_PLACE place, const MACHINE_MODEL* model, const char* settings) {
    const MACHINE_DEVICE* present = MachineDeviceAt(place);
    // A place can be used again once the device there has lost its power.
    if (present != nullptr && MachineHasPower(present)) return nullptr;
    return AddFunction(place, model, settings).empty() ? MachineDeviceAt(place) : nullptr;
}

// Works only within a Create that AddFunction runs, because place, model and settings come from
// t_line.
MACHINE_DEVICE* MachineNewDevice(const MACHINE_IDENTITY& identity) {
    ADAPTER_LINE& line = *t_line;
    MACHINE_DEVICE* device =
        MachineMakeFunction(line.Place, line.Model, IdentityOfLine(line, identity));
    device->Settings = line.Text.c_str();
    // Must be set before CheckSameParts, which finds this function's own settings by it.
    line.Device = device;
    CheckSameParts(device);
    return device;
}

// Keeps the first reason and ignores later ones, which often follow from it. The result is null in
// every case, so that a model can return it directly. A message too long for the buffer is cut.
MACHINE_DEVICE* MachineRefuse(const char* format, ...) {
    if (t_line == nullptr || MachineIsRefused()) return nullptr;
    char message[512];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(message, sizeof message, format, arguments);
    va_end(arguments);
    t_line->Refusal = message;
    return nullptr;
}

bool MachineIsRefused() { return t_line != nullptr && !t_line->Refusal.empty(); }

const char* MachineTextSetting(const MACHINE_DEVICE* device, const char* name,
                               const char* otherwise) {
    const std::list<ADAPTER_LINE>& lines = MachinePart<DESCRIPTION>().Lines;
    const auto line = std::ranges::find(lines, device, &ADAPTER_LINE::Device);
    const char* text = line != lines.end() ? FindSetting(*line, name) : nullptr;
    return text != nullptr ? text : otherwise;
}

uint64_t MachineNumberSetting(const MACHINE_DEVICE* device, const char* name, uint64_t otherwise,
                              uint64_t most) {
    return NumberFrom(MachineTextSetting(device, name), name, otherwise, most);
}
