// What the libraries trace. One recorder at a time: each forgets what was traced before it.
#pragma once
#include <cstddef>
#include <string>

#include "vek/flags.h"
#include "vek/records.h"

// Switches these categories on, and the trace off at its end.
struct TRACE_RECORDER {
    explicit TRACE_RECORDER(VEK_DEBUG_MASK categories);
    ~TRACE_RECORDER();
    TRACE_RECORDER(const TRACE_RECORDER&) = delete;

    std::string Text() const;
    size_t Count(const std::string& text) const;
    bool Has(const std::string& text) const { return Count(text) != 0; }
};

// The messages of a family's hardware code while `action` runs.
template <typename Action>
std::string HardwareTraceOf(Action action) {
    const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
    action();
    return trace.Text();
}
