#include "testing/trace_fixture.h"

#include <string_view>

#include "machine/machine.h"
#include "vek/os.h"

TRACE_RECORDER::TRACE_RECORDER(VEK_DEBUG_MASK categories) {
    VekSetDebugPrintMask(categories);
    MachineClearDebuggerText();
}

TRACE_RECORDER::~TRACE_RECORDER() { VekSetDebugPrintMask(0); }

std::string TRACE_RECORDER::Text() const { return MachineDebuggerText(); }

size_t TRACE_RECORDER::Count(const std::string& text) const {
    const std::string_view all = MachineDebuggerText();
    size_t count = 0;
    for (size_t at = all.find(text); at != all.npos; at = all.find(text, at + 1)) ++count;
    return count;
}
