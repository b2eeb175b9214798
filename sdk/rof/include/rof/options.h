// The command-line parser. A program describes its options in a table, has the arguments parsed,
// and reads the results from the same table, which therefore serves for one parse.
// Options begin with '/' or '-' and match in any case; values follow after '=', ',' or as
// arguments of their own. One parse at a time: tokens and last error belong to the process.
#pragma once
#include <cstdint>

#include "rof/status.h"
#include "rof/text.h"

constexpr ROF_STATUS ROF_TABLE_MALFORMED{0xC86C1001};
constexpr ROF_STATUS ROF_CONFLICT{0xC86C1002};
constexpr ROF_STATUS ROF_INVALID_OPTION{0xC86C1003};
constexpr ROF_STATUS ROF_VALUE_MISSING{0xC86C1004};
constexpr ROF_STATUS ROF_DUPLICATE_OPTION{0xC86C1005};

enum ROF_OPTION_TYPE : uint32_t {
    ROF_OPTION_END = 0,
    ROF_OPTION_FLAG = 1,    // also the rows of a flag list
    ROF_OPTION_NUMBER = 2,  // decimal when it has only decimal digits, else hexadecimal
    ROF_OPTION_HEX_NUMBER = 3,
    ROF_OPTION_STRING = 4,
    ROF_OPTION_OPTIONAL_STRING = 5,
    ROF_OPTION_VALUE_LIST = 6,  // one value for each row of the sub-table, in its order
    ROF_OPTION_FLAG_LIST = 7,   // names of the sub-table's rows, in any order
    ROF_ITEM_DECIMAL = 8,       // these three: rows of a value list
    ROF_ITEM_HEX = 9,
    ROF_ITEM_STRING = 10,
};

// One row; a table ends with a row of the type ROF_OPTION_END.
struct ROF_COMMAND_OPTION_TABLE {
    const char* Name = nullptr;  // without its '/' or '-'
    ROF_OPTION_TYPE Type = ROF_OPTION_END;
    uint32_t Present = 0;  // the parser sets it to 1
    uint64_t Minimum = 0;  // of the number or the item count; the low 32 bits count; 0: none
    uint64_t Maximum = 0;  // 0: none. After the parse: the number, item count or string's address
    uint64_t ConflictMask = 0;  // two options whose masks share a bit exclude each other
    ROF_COMMAND_OPTION_TABLE* SubTable = nullptr;
    uint64_t Reserved = 0;
};

// The string that a parse left in the row, or null; valid until the next parse.
inline const char* RofGetOptionText(const ROF_COMMAND_OPTION_TABLE& row) {
    return reinterpret_cast<const char*>(static_cast<uintptr_t>(row.Maximum));
}

constexpr int32_t ROF_NO_ROW = -1;

// arguments[0] is the program's path. Rows that were parsed before a failure stay marked.
ROF_STATUS RofParseCommandLine(int count, const char* const* arguments,
                               ROF_COMMAND_OPTION_TABLE* table);

// Where the last parse failed: the option's row, the row that it repeats or conflicts with, and
// the token (null: none). Writes nothing unless all three outputs are given.
ROF_STATUS RofGetLastParseError(int32_t* row, int32_t* second_row, const char** token);

// The row of that name, which may carry its '/' or '-'; else the end row.
uint32_t RofFindOption(const char* name, const ROF_COMMAND_OPTION_TABLE* table);
// `row` may be null.
bool RofIsOptionPresent(const char* name, const ROF_COMMAND_OPTION_TABLE* table, uint32_t* row);

// With a table, only the options that it knows are option tokens.
bool RofIsOptionToken(const char* token, const ROF_COMMAND_OPTION_TABLE* table);
bool RofIsValueToken(const char* token, const ROF_COMMAND_OPTION_TABLE* table);
