// The machine's log since MachineClearLog, narrowed down and in forms that a test can compare:
// LOG_VIEW().Of(device).Writes().At({0x80240}).Dwords().
#pragma once
#include <cstdint>
#include <initializer_list>
#include <string>
#include <utility>
#include <vector>

#include "machine/machine.h"

using REGISTER_WRITES = std::vector<std::pair<uint32_t, uint32_t>>;  // offset, value

// A copy of the log as it was when the view was made.
struct LOG_VIEW {
    LOG_VIEW();

    LOG_VIEW Of(const MACHINE_DEVICE* device) const;
    LOG_VIEW Only(MACHINE_EVENT event) const;
    LOG_VIEW Reads() const { return Only(MACHINE_READ); }
    LOG_VIEW Writes() const { return Only(MACHINE_WRITE); }
    LOG_VIEW Commands() const { return Only(MACHINE_COMMAND); }  // with their completion events
    LOG_VIEW In(uint32_t resource) const;                        // register accesses only
    LOG_VIEW At(std::initializer_list<uint64_t> places) const;   // offsets, opcodes or ports

    std::vector<uint64_t> Places() const;
    std::vector<uint64_t> Values() const;
    std::vector<uint32_t> Dwords() const;  // the low halves of the values
    REGISTER_WRITES Pairs() const;         // place and low half of the value

    // Separated by blanks and in hexadecimal: every command ("cmd8") and completion event
    // ("event703"), and the reads ("r80240") and writes ("w80240") of these registers.
    std::string Order(std::initializer_list<uint32_t> registers = {}) const;
    // Every row with its value: "w80240=1 outCF8=80001804 cfgr4=406 inCFC=406".
    std::string Text() const;

    std::vector<MACHINE_LOG_ROW> Rows;
};

// The most frequent questions, for all devices.
inline REGISTER_WRITES LoggedWrites() { return LOG_VIEW().Writes().Pairs(); }
inline std::vector<uint32_t> LoggedWritesTo(uint32_t offset) {
    return LOG_VIEW().Writes().At({offset}).Dwords();
}
inline std::string LoggedOrder(std::initializer_list<uint32_t> registers = {}) {
    return LOG_VIEW().Order(registers);
}
