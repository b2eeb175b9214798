// From the text of a register script to its lines. The text may be anything.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <span>
#include <string_view>

#include "entry/test_frame.h"
#include "scripts/register_script.h"

namespace {

constexpr size_t kMaxLineLength = 255;
constexpr char kWhiteSpace[] = " \t\n\v\f\r";

struct KEYWORD {
    std::string_view Word;
    uint32_t Code;
};

constexpr KEYWORD kCommands[] = {
    {"read", TULM_SCRIPT_READ},
    {"compare", TULM_SCRIPT_COMPARE},
    {"write", TULM_SCRIPT_WRITE},
};

constexpr KEYWORD kMemoryTypes[] = {
    {"csr", TULM_MEMORY_CSR},       {"phy", TULM_MEMORY_PHY},     {"fifo", TULM_MEMORY_FIFO},
    {"eeprom", TULM_MEMORY_EEPROM}, {"flash", TULM_MEMORY_FLASH}, {"pci", TULM_MEMORY_PCI},
    {"msix", TULM_MEMORY_MSIX},
};

struct TEXT_LINE {
    char Text[kMaxLineLength + 1];  // with its line feed, if that fits
    size_t Length;                  // a damaged file may have zero bytes before it
    uint32_t Number;
};

// How far a line keeps to the form "command memory offset value word mask".
enum FIELD_COUNT {
    NO_FIELD,
    UP_TO_COMMAND,
    UP_TO_MEMORY,
    UP_TO_OFFSET,
    UP_TO_VALUE,
    UP_TO_WORD,
    UP_TO_MASK
};

struct FIELDS {
    std::string_view Command;
    std::string_view Memory;  // of a delay: the microseconds
    uint32_t Offset = 0;
    uint32_t Value = 0;
    uint32_t Mask = TULM_WHOLE_VALUE;
};

// False at the end of the file. What does not fit is dropped, so that it cannot pass for a command.
bool ReadLine(std::FILE* file, TEXT_LINE* line) {
    line->Length = 0;
    for (int character; (character = std::getc(file)) != EOF;) {
        if (line->Length < kMaxLineLength)
            line->Text[line->Length++] = static_cast<char>(character);
        if (character == '\n') break;
    }
    line->Text[line->Length] = '\0';
    ++line->Number;
    return line->Length != 0 && std::ferror(file) == 0;
}

bool IsComment(const TEXT_LINE& line) {
    return std::string_view("#\n\r ").find(line.Text[0]) != std::string_view::npos;
}

bool TakeWord(const char** text, std::string_view* word) {
    const char* start = *text + std::strspn(*text, kWhiteSpace);
    *word = {start, std::strcspn(start, kWhiteSpace)};
    *text = start + word->size();
    return !word->empty();
}

// A number beyond 32 bits is none: cut, it would name another register. -1 is all ones.
bool TakeNumber(const char** text, int base, uint32_t* number) {
    char* end;
    const long long value = std::strtoll(*text, &end, base);
    if (end == *text || value < INT32_MIN || value > UINT32_MAX) return false;
    *text = end;
    *number = static_cast<uint32_t>(value);
    return true;
}

FIELD_COUNT SplitLine(const char* text, FIELDS* fields) {
    std::string_view any_word;
    if (!TakeWord(&text, &fields->Command)) return NO_FIELD;
    if (!TakeWord(&text, &fields->Memory)) return UP_TO_COMMAND;
    if (!TakeNumber(&text, 16, &fields->Offset)) return UP_TO_MEMORY;
    if (!TakeNumber(&text, 16, &fields->Value)) return UP_TO_OFFSET;
    if (!TakeWord(&text, &any_word)) return UP_TO_VALUE;
    if (!TakeNumber(&text, 16, &fields->Mask)) return UP_TO_WORD;
    return UP_TO_MASK;
}

const KEYWORD* Find(std::span<const KEYWORD> keywords, std::string_view word) {
    const auto found = std::ranges::find(keywords, word, &KEYWORD::Word);
    return found != keywords.end() ? &*found : nullptr;
}

VEK_STATUS UnknownWord(const char* kind, std::string_view word, const TEXT_LINE& line) {
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "Unknown %s '%.*s' at line %d\n", kind,
                  static_cast<int>(word.size()), word.data(), line.Number);
    return _TulmMakeStatus(TULM_SCRIPT_SYNTAX_ERROR);
}

VEK_STATUS GeneralError(const TEXT_LINE& line) {
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "General syntax error at line %d: '%s'\n", line.Number,
                  line.Text);
    return _TulmMakeStatus(TULM_SCRIPT_SYNTAX_ERROR);
}

VEK_STATUS AddDelay(TULM_ADAPTER_NODE* adapter, const FIELDS& fields, const TEXT_LINE& line) {
    if (fields.Command != "delay") return UnknownWord("command", fields.Command, line);
    const char* text = fields.Memory.data();
    uint32_t microseconds;
    std::string_view rest;
    if (*text == '-' || !TakeNumber(&text, 10, &microseconds) || TakeWord(&text, &rest)) {
        return GeneralError(line);
    }
    return _TulmAddRegisterScriptLine(adapter, TULM_SCRIPT_DELAY, TULM_MEMORY_CSR, 0, microseconds,
                                      TULM_WHOLE_VALUE, line.Number);
}

VEK_STATUS AddAccess(TULM_ADAPTER_NODE* adapter, const FIELDS& fields, const TEXT_LINE& line) {
    const KEYWORD* command = Find(kCommands, fields.Command);
    if (command == nullptr) return UnknownWord("command", fields.Command, line);
    const KEYWORD* memory = Find(kMemoryTypes, fields.Memory);
    if (memory == nullptr) return UnknownWord("memory type", fields.Memory, line);
    return _TulmAddRegisterScriptLine(adapter, command->Code, memory->Code, fields.Offset,
                                      fields.Value, fields.Mask, line.Number);
}

VEK_STATUS ParseLine(TULM_ADAPTER_NODE* adapter, const TEXT_LINE& line) {
    if (IsComment(line)) return VEK_SUCCESS;
    if (std::strlen(line.Text) != line.Length) return GeneralError(line);
    FIELDS fields;
    const FIELD_COUNT count = SplitLine(line.Text, &fields);
    if (count == UP_TO_COMMAND) return _TulmMakeStatus(TULM_SCRIPT_SYNTAX_ERROR);
    if (count == UP_TO_MEMORY) return AddDelay(adapter, fields, line);
    if (count == UP_TO_VALUE || count == UP_TO_MASK) return AddAccess(adapter, fields, line);
    return GeneralError(line);
}

}  // namespace

VEK_STATUS _TulmParseRegisterScript(TULM_ADAPTER_NODE* adapter, std::FILE* file,
                                    uint32_t* error_line) {
    TEXT_LINE line{};
    VEK_STATUS status = VEK_SUCCESS;
    while (status == VEK_SUCCESS && ReadLine(file, &line)) status = ParseLine(adapter, line);
    if (std::ferror(file) != 0) status = _TulmMakeStatus(TULM_SCRIPT_SYNTAX_ERROR);
    if (status != VEK_SUCCESS && error_line != nullptr) *error_line = line.Number;
    return status;
}
