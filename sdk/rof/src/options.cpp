#include "rof/options.h"

#include <cstdlib>
#include <cstring>

namespace {

using ROW = ROF_COMMAND_OPTION_TABLE;

constexpr uint32_t kTokenSlots = 256;
constexpr size_t kTokenSize = 192;
constexpr size_t kLongestNumber = 16;

// An empty slot ends the tokens; the one behind the last slot is always empty.
char tokens[kTokenSlots + 1][kTokenSize];

struct LAST_ERROR {
    int32_t Row = ROF_NO_ROW;
    int32_t SecondRow = ROF_NO_ROW;
    const char* Token = nullptr;
} last_error;

struct {
    ROF_STATUS Status;
    const char* Text;
} constexpr kStatusTexts[] = {
    {ROF_TABLE_MALFORMED, "ROF command parse list malformed"},
    {ROF_CONFLICT, "ROF conflict detected in command list"},
    {ROF_INVALID_OPTION, "ROF invalid command parse option"},
    {ROF_VALUE_MISSING, "ROF no additional parameters"},
    {ROF_DUPLICATE_OPTION, "ROF duplicate parameter"},
    {ROF_OUT_OF_RANGE, "ROF Out of range error"},
};

ROF_STATUS Registered(ROF_STATUS status) {
    for (const auto& row : kStatusTexts) {
        if (row.Status == status) return VekRegisterStatus(status, row.Text);
    }
    return status;
}

bool IsOptionSign(char c) { return c == '/' || c == '-'; }

// The row of exactly that name, else the end row.
uint32_t FindRow(const char* name, const ROW* rows) {
    uint32_t i = 0;
    while (rows[i].Type != ROF_OPTION_END && RofStrCmpNoCase(name, rows[i].Name) != 0) ++i;
    return i;
}

// ---- Tokens

void StoreToken(uint32_t slot, const char* text, size_t length) {
    memcpy(tokens[slot], text, length < kTokenSize ? length : kTokenSize - 1);
}

// *count is the number of tokens stored, after a failure too.
ROF_STATUS RofTokenizeCommandLine(int argument_count, const char* const* arguments,
                                  uint32_t* count) {
    memset(tokens, 0, sizeof tokens);
    // The path is no argument: it is neither split nor taken for an option.
    if (argument_count > 0) StoreToken(0, arguments[0], strlen(arguments[0]));
    *count = 1;

    bool takes_equals_sign = false;  // only directly behind an option
    for (int i = 1; i < argument_count; ++i) {
        for (const char* next = arguments[i]; *next != '\0';) {
            const size_t length = strcspn(next, ",=");
            if (length >= kTokenSize) return ROF_INVALID_OPTION;
            if (length == 0) {
                if (*next == '=' && !takes_equals_sign) return ROF_INVALID_OPTION;
                takes_equals_sign = false;
                ++next;
                continue;
            }
            StoreToken(*count, next, length);
            takes_equals_sign = RofIsOptionToken(tokens[*count], nullptr);
            if (++*count == kTokenSlots) return ROF_INVALID_OPTION;
            next += length;
        }
    }
    return VEK_SUCCESS;
}

bool RofIsEndOfValues(uint32_t index) { return !RofIsValueToken(tokens[index], nullptr); }

ROF_STATUS ExpectEndOfValues(uint32_t index) {
    return RofIsEndOfValues(index) ? VEK_SUCCESS : ROF_INVALID_OPTION;
}

// ---- The table

uint32_t Minimum(const ROW& row) { return static_cast<uint32_t>(row.Minimum); }

bool IsFresh(const ROW& row) {
    return row.Present == 0 && (row.Maximum == 0 || Minimum(row) <= row.Maximum);
}

bool RofValidateSubTable(const ROW& list) {
    if (list.SubTable == nullptr) return false;
    for (const ROW* row = list.SubTable; row->Type != ROF_OPTION_END; ++row) {
        const bool fits = list.Type == ROF_OPTION_FLAG_LIST
                              ? row->Type == ROF_OPTION_FLAG && RofIsValueToken(row->Name, nullptr)
                              : row->Type >= ROF_ITEM_DECIMAL && row->Type <= ROF_ITEM_STRING;
        if (!IsFresh(*row) || !fits) return false;
    }
    return true;
}

bool RofValidateOptionTable(const ROW* table) {
    for (const ROW* row = table; row->Type != ROF_OPTION_END; ++row) {
        if (row->Name == nullptr || row->Name[0] == '\0') return false;
        if (strpbrk(row->Name, "=-,/") != nullptr) return false;
        if (!IsFresh(*row) || row->Type > ROF_OPTION_FLAG_LIST) return false;
        if (row->Type >= ROF_OPTION_VALUE_LIST && !RofValidateSubTable(*row)) return false;
    }
    return true;
}

// The present row that excludes `row`, or ROF_NO_ROW.
int32_t RofCheckConflicts(const ROW* table, const ROW& row) {
    for (int32_t i = 0; table[i].Type != ROF_OPTION_END; ++i) {
        if (table[i].Present == 1 && (table[i].ConflictMask & row.ConflictMask) != 0) return i;
    }
    return ROF_NO_ROW;
}

// ---- Values. *index is the token to read; after a failure, the one at fault.

ROF_STATUS RofCheckRange(const ROW& row, uint64_t value) {
    const bool above = row.Maximum != 0 && value > row.Maximum;
    return value < Minimum(row) || above ? ROF_OUT_OF_RANGE : VEK_SUCCESS;
}

ROF_STATUS StoreNumber(ROW* row, const char* token) {
    const bool decimal = (row->Type == ROF_OPTION_NUMBER || row->Type == ROF_ITEM_DECIMAL) &&
                         RofIsDecimalString(token);
    const bool hexadecimal = row->Type != ROF_ITEM_DECIMAL && RofIsHexString(token);
    if ((!decimal && !hexadecimal) || strlen(token) > kLongestNumber) return ROF_INVALID_OPTION;

    const uint64_t value = decimal ? strtoull(token, nullptr, 10) : RofHexToUint64(token);
    if (decimal && value > UINT32_MAX) return ROF_OUT_OF_RANGE;
    const ROF_STATUS status = RofCheckRange(*row, value);
    if (status == VEK_SUCCESS) row->Maximum = value;
    return status;
}

ROF_STATUS ParseNumber(ROW* row, uint32_t* index) {
    if (RofIsEndOfValues(*index)) return ROF_VALUE_MISSING;
    const ROF_STATUS status = StoreNumber(row, tokens[*index]);
    return status != VEK_SUCCESS ? status : ExpectEndOfValues(++*index);
}

void StoreText(ROW* row, const char* text) { row->Maximum = reinterpret_cast<uintptr_t>(text); }

// A string may look like an option, as long as the table does not know it.
ROF_STATUS ParseString(const ROW* table, ROW* row, uint32_t* index) {
    StoreText(row, nullptr);
    if (!RofIsValueToken(tokens[*index], table)) {
        return row->Type == ROF_OPTION_STRING ? ROF_VALUE_MISSING : VEK_SUCCESS;
    }
    StoreText(row, tokens[(*index)++]);
    return RofIsValueToken(tokens[*index], table) ? ROF_INVALID_OPTION : VEK_SUCCESS;
}

ROF_STATUS ParseListItem(ROW* list, uint32_t position, const char* token) {
    if (list->Type == ROF_OPTION_FLAG_LIST) position = FindRow(token, list->SubTable);
    ROW* item = &list->SubTable[position];
    if (item->Type == ROF_OPTION_END) return ROF_INVALID_OPTION;
    if (item->Present == 1) return ROF_DUPLICATE_OPTION;
    if (item->Type == ROF_ITEM_STRING) {
        StoreText(item, token);
    } else if (item->Type != ROF_OPTION_FLAG) {
        const ROF_STATUS status = StoreNumber(item, token);
        if (status != VEK_SUCCESS) return status;
    }
    item->Present = 1;
    return VEK_SUCCESS;
}

ROF_STATUS ParseList(ROW* list, uint32_t* index) {
    uint32_t count = 0;
    for (; !RofIsEndOfValues(*index); ++*index, ++count) {
        const ROF_STATUS status = ParseListItem(list, count, tokens[*index]);
        if (status != VEK_SUCCESS) return status;
    }
    if (count < Minimum(*list)) return ROF_VALUE_MISSING;
    const ROF_STATUS status = RofCheckRange(*list, count);
    if (status == VEK_SUCCESS) list->Maximum = count;
    return status;
}

ROF_STATUS ParseValue(const ROW* table, ROW* row, uint32_t* index) {
    switch (row->Type) {
        case ROF_OPTION_FLAG:
            return ExpectEndOfValues(*index);
        case ROF_OPTION_NUMBER:
        case ROF_OPTION_HEX_NUMBER:
            return ParseNumber(row, index);
        case ROF_OPTION_STRING:
        case ROF_OPTION_OPTIONAL_STRING:
            return ParseString(table, row, index);
        case ROF_OPTION_VALUE_LIST:
        case ROF_OPTION_FLAG_LIST:
            return ParseList(row, index);
        case ROF_OPTION_END:
        case ROF_ITEM_DECIMAL:
        case ROF_ITEM_HEX:
        case ROF_ITEM_STRING:
            break;
    }
    return ROF_INVALID_OPTION;
}

// ---- Options

ROF_STATUS ParseOption(ROW* table, uint32_t* index, LAST_ERROR* error) {
    if (!RofIsOptionToken(tokens[*index], table)) return ROF_INVALID_OPTION;
    error->Row = static_cast<int32_t>(RofFindOption(tokens[*index], table));
    ROW* row = &table[error->Row];
    if (row->Present == 1) {
        error->SecondRow = error->Row;
        return ROF_DUPLICATE_OPTION;
    }
    error->SecondRow = RofCheckConflicts(table, *row);
    if (error->SecondRow != ROF_NO_ROW) return ROF_CONFLICT;

    ++*index;
    const ROF_STATUS status = ParseValue(table, row, index);
    if (status == VEK_SUCCESS) row->Present = 1;
    return status;
}

ROF_STATUS RofParseTokens(ROW* table, uint32_t* index) {
    for (*index = 1; tokens[*index][0] != '\0';) {
        LAST_ERROR error;
        const ROF_STATUS status = ParseOption(table, index, &error);
        if (status != VEK_SUCCESS) {
            last_error = error;
            return status;
        }
    }
    return VEK_SUCCESS;
}

}  // namespace

ROF_STATUS RofParseCommandLine(int count, const char* const* arguments,
                               ROF_COMMAND_OPTION_TABLE* table) {
    last_error = {};
    if (table == nullptr || arguments == nullptr) return VEK_INVALID_PARAMETER;

    uint32_t index = 0;
    ROF_STATUS status = RofTokenizeCommandLine(count, arguments, &index);
    if (status == VEK_SUCCESS) {
        if (!RofValidateOptionTable(table)) return Registered(ROF_TABLE_MALFORMED);
        status = RofParseTokens(table, &index);
    }
    // A failure behind the last token is blamed on that token, but not on the program's path.
    if (tokens[index][0] == '\0') --index;
    if (status != VEK_SUCCESS && index > 0) last_error.Token = tokens[index];
    return Registered(status);
}

ROF_STATUS RofGetLastParseError(int32_t* row, int32_t* second_row, const char** token) {
    if (row == nullptr || second_row == nullptr || token == nullptr) return VEK_SUCCESS;
    *row = last_error.Row;
    *second_row = last_error.SecondRow;
    *token = last_error.Token;
    return VEK_SUCCESS;
}

uint32_t RofFindOption(const char* name, const ROF_COMMAND_OPTION_TABLE* table) {
    if (name == nullptr || table == nullptr) return 0;
    if (IsOptionSign(name[0]) && name[1] != '\0') ++name;
    return FindRow(name, table);
}

bool RofIsOptionPresent(const char* name, const ROF_COMMAND_OPTION_TABLE* table, uint32_t* row) {
    const uint32_t index = RofFindOption(name, table);
    if (row != nullptr) *row = index;
    if (name == nullptr || table == nullptr) return false;
    return table[index].Type != ROF_OPTION_END && table[index].Present == 1;
}

bool RofIsOptionToken(const char* token, const ROF_COMMAND_OPTION_TABLE* table) {
    if (token == nullptr || !IsOptionSign(token[0])) return false;
    if (token[1] == '\0' || IsOptionSign(token[1])) return false;
    return table == nullptr || table[RofFindOption(token, table)].Type != ROF_OPTION_END;
}

bool RofIsValueToken(const char* token, const ROF_COMMAND_OPTION_TABLE* table) {
    return token != nullptr && token[0] != '\0' && !RofIsOptionToken(token, table);
}
