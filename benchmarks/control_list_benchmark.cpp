// The longest list of the text-mode interface, from the empty screen to its first key.
#include <benchmark/benchmark.h>

#include "rof/control_list.h"
#include "sdk/rof/src/windows/console_fixture.h"
#include "testing/computer_fixture.h"

namespace {

// Limit: 10 ms. The last item is selected, so that the list is drawn a second time.
void DrawList(benchmark::State& state) {
    const COMPUTER computer;
    CONSOLE console(CONSOLE::ROWS_50);
    const std::string text(75, 'x');
    for (auto _ : state) {
        ROF_CONTROL_LIST list;
        (void)RofPaintBackground();
        (void)RofInitControlList(&list);
        (void)RofSetListLayout(&list, 40, 0);
        for (uint32_t i = 0; i < ROF_MAX_LIST_CHOICES; ++i) {
            (void)RofAddListItem(&list, text.c_str(), true, 0, nullptr);
        }
        console.Press(kEnter);
        uint8_t result = 0;
        (void)RofRunList(&list, &result);
        if (result != ROF_MAX_LIST_CHOICES - 1) state.SkipWithError("items are missing");
        (void)RofDestroyControlList(&list);
    }
}
BENCHMARK(DrawList)->Unit(benchmark::kMillisecond);

}  // namespace
