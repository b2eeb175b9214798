/*
 * Collects the percentages of a progress callback in one list for the whole process; the remainder
 * is dropped.
 */
#include "testing/progress_fixture.h"

void RecordProgress(uint64_t percent, uint64_t remainder) { RecordedProgress().push_back(percent); }

std::vector<uint64_t>& RecordedProgress() {
    static std::vector<uint64_t> percentages;
    return percentages;
}
