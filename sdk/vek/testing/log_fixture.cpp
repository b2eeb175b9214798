/*
 * Copies the machine's log once and works on that copy. Each narrowing step gives a new view with
 * the remaining rows in their old order, so steps can be chained and a view can be used for
 * several questions. The closing call turns the rows into numbers, pairs or text.
 */
#include "testing/log_fixture.h"

#include <algorithm>

#include "vek/os.h"

namespace {

// The view comes by value, so the caller's rows stay as they are. `keep` names the rows to hold on
// to, hence the negation for erase_if.
template <typename Keep>
LOG_VIEW Narrowed(LOG_VIEW view, Keep keep) {
    std::erase_if(view.Rows, [&](const MACHINE_LOG_ROW& row) { return !keep(row); });
    return view;
}

bool IsRegisterAccess(const MACHINE_LOG_ROW& row) {
    return row.Event == MACHINE_READ || row.Event == MACHINE_WRITE;
}

void Append(std::string& text, const MACHINE_LOG_ROW& row) {
    // Indexed by the event's value, so the order must follow MACHINE_EVENT. The assertion notices
    // a missing name but not two that are swapped.
    constexpr const char* kNames[] = {"alloc", "req", "r", "w", "cmd", "cfgr", "cfgw", "in", "out"};
    static_assert(std::size(kNames) == MACHINE_EVENT_COUNT);
    // Completion events are logged as commands with MACHINE_COMPLETION added to their place. It is
    // taken off again, so the text shows the bare event number.
    const bool completes = row.Event == MACHINE_COMMAND && row.Place >= MACHINE_COMPLETION;
    const unsigned long long place = row.Place - (completes ? MACHINE_COMPLETION : 0);
    char word[32];
    // The blank stands before each word but the first, so the text never ends in one.
    FormatText(word, "%s%s%llX", text.empty() ? "" : " ", completes ? "event" : kNames[row.Event],
               place);
    text += word;
}

}  // namespace

LOG_VIEW::LOG_VIEW() {
    const MACHINE_LOG_ROW* rows = nullptr;
    const uint32_t count = MachineLog(&rows);
    Rows.assign(rows, rows + count);
}

LOG_VIEW LOG_VIEW::Of(const MACHINE_DEVICE* device) const {
    return Narrowed(*this, [&](auto& row) { return row.Device == device; });
}

LOG_VIEW LOG_VIEW::Only(MACHINE_EVENT event) const {
    return Narrowed(*this, [&](auto& row) { return row.Event == event; });
}

LOG_VIEW LOG_VIEW::In(uint32_t resource) const {
    return Narrowed(*this,
                    [&](auto& row) { return IsRegisterAccess(row) && row.Resource == resource; });
}

// Compares the place whatever the event is: At({8}) keeps a read of offset 8 as well as command 8.
// Narrow by event first when that matters.
LOG_VIEW LOG_VIEW::At(std::initializer_list<uint64_t> places) const {
    return Narrowed(*this, [&](auto& row) { return std::ranges::count(places, row.Place) != 0; });
}

std::vector<uint64_t> LOG_VIEW::Places() const {
    std::vector<uint64_t> places;
    for (const MACHINE_LOG_ROW& row : Rows) places.push_back(row.Place);
    return places;
}

std::vector<uint64_t> LOG_VIEW::Values() const {
    std::vector<uint64_t> values;
    for (const MACHINE_LOG_ROW& row : Rows) values.push_back(row.Value);
    return values;
}

std::vector<uint32_t> LOG_VIEW::Dwords() const {
    const std::vector<uint64_t> values = Values();
    // Each value is cut to 32 bits on the way: 0x100000005 becomes 5.
    return {values.begin(), values.end()};
}

REGISTER_WRITES LOG_VIEW::Pairs() const {
    REGISTER_WRITES pairs;
    for (const MACHINE_LOG_ROW& row : Rows) pairs.emplace_back(row.Place, row.Value);
    return pairs;
}

std::string LOG_VIEW::Order(std::initializer_list<uint32_t> registers) const {
    std::string text;
    for (const MACHINE_LOG_ROW& row : Rows) {
        // Accesses count whatever their device or resource; use Of or In first to tell equal
        // offsets apart. With an empty list just commands and completions remain.
        const bool named = IsRegisterAccess(row) && std::ranges::count(registers, row.Place) != 0;
        if (named || row.Event == MACHINE_COMMAND) Append(text, row);
    }
    return text;
}

std::string LOG_VIEW::Text() const {
    std::string text;
    for (const MACHINE_LOG_ROW& row : Rows) {
        Append(text, row);
        char value[24];
        FormatText(value, "=%llX", static_cast<unsigned long long>(row.Value));
        text += value;
    }
    return text;
}
