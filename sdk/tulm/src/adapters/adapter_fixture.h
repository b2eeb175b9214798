// A 40 GbE adapter of a simulated computer as the test library opens it, and a way to watch what
// entry points do with it.
#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "adapter.h"
#include "module5/brenq_fixture.h"
#include "tulm/adapter_list.h"

struct LISTED_ADAPTER {
    // `settings` as for BRENQ_BENCH. Adapter is the record of function 0, not yet open.
    explicit LISTED_ADAPTER(const std::string& settings = "");
    ~LISTED_ADAPTER();
    VEK_STATUS Open(VEK_INIT_FLAGS flags = kBrenqToolsFlags) {
        return TulmInitializeAdapter(flags, Adapter);
    }

    BRENQ_BENCH Bench;
    TULM_ADAPTER_LIST* List = nullptr;
    TULM_ADAPTER_NODE* Adapter;
};

// An open adapter with an empty diagnostics table, whose operations for preparing a test only note
// their call in Calls: "reset stop link(MODE) tx(QUEUE) rx(QUEUE) clear offloads(MASK)". A watched
// slot notes "test", or "TEST" while the test state says so, and its numbers in parentheses.
struct WATCHED_ADAPTER : LISTED_ADAPTER {
    WATCHED_ADAPTER();
    ~WATCHED_ADAPTER();
    static WATCHED_ADAPTER& Current();

    void Note(const std::string& call);
    std::string TakeCalls();

    std::string Calls;
    VEK_STATUS ResetStatus = VEK_SUCCESS;
    VEK_LINK_SETTINGS AdapterSettings{};  // what the adapter reports

    // What watched slots were handed; null settings count as all zero.
    std::vector<TULM_TXRX_PARAMETERS> Parameters;
    VEK_LINK_SETTINGS Settings{};
    TULM_STOP_WORD* Stop = nullptr;
    std::function<VEK_STATUS()> Answer = [] { return VEK_SUCCESS; };

    // Each notes one argument of a slot and gives the text for a number.
    std::string See(TULM_TXRX_PARAMETERS* parameters);
    std::string See(VEK_LINK_SETTINGS* settings);
    std::string See(TULM_STOP_WORD* stop);
    std::string See(uint32_t number) { return "(" + std::to_string(number) + ")"; }
    std::string See(uint16_t data_length) { return ""; }
    std::string See(bool flag) { return flag ? "(true)" : "(false)"; }
    std::string See(const void* input) { return ""; }
    template <typename T>
    requires(!std::is_const_v<T>) std::string See(T* output) {
        return output != nullptr ? "" : "(null)";
    }

private:
    VEK_ADAPTER_FUNCTION_TABLE table_;
};

constexpr uint32_t kWatchedFrameSize = 9000;

// Fills one slot of the watched adapter: Watch<&TULM_DIAGNOSTICS_FUNCTION_TABLE::TestFifo>().
template <auto SLOT>
void Watch() {
    WATCHED_ADAPTER::Current().Adapter->Functions.*
        SLOT = [](TULM_ADAPTER_NODE* adapter, auto... arguments) -> VEK_STATUS {
        WATCHED_ADAPTER& watched = WATCHED_ADAPTER::Current();
        std::string call = adapter->TestState == TULM_STATE_TESTING ? "TEST" : "test";
        ((call += watched.See(arguments)), ...);
        watched.Note(call);
        return watched.Answer();
    };
}
