// The numbers in a TULM_CABLE_QUALITY and its grade, and how four pairs become one verdict.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// Of a pair and of the cable.
enum TULM_CABLE_STATUS : uint32_t {
    TULM_CABLE_GOOD = 0,
    TULM_CABLE_SHORT = 1,
    TULM_CABLE_OPEN = 2,
    TULM_CABLE_TEST_ERROR = 3,   // the tester gave no valid result
    TULM_CABLE_MISMATCH = 4,     // of the impedance
    TULM_CABLE_SERIAL_LINK = 5,  // graded from the signal
};

// Serial links have grades of their own, 0 to 5.
enum TULM_CABLE_GRADE : uint32_t {
    TULM_GRADE_FAULT = 0,     // open, short or test error
    TULM_GRADE_MISMATCH = 7,  // less the number of such pairs
    TULM_GRADE_GOOD = 9,
};

constexpr uint32_t TULM_CABLE_PAIRS = 4;
// The record's distance while the tester runs, and after one that did not finish.
constexpr uint32_t TULM_NO_FAULT_DISTANCE = 300;

// Writes grade and record after a completed run. With the tester's verdict `good` the four `pairs`
// are not read. Otherwise the nearest short or open pair decides, and a cable without one is good.
// A test error before any such pair ends the walk and gives TULM_CABLE_DIAGNOSTIC_FAILED.
VEK_STATUS _TulmFoldCablePairs(bool good, const TULM_CABLE_PAIR* pairs, uint32_t* grade,
                               TULM_CABLE_QUALITY* quality);
