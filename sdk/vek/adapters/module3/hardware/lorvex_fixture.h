// A record of the 10 GbE hardware code on a simulated function, without the module's opening.
//
//     LORVEX_BENCH bench("device=0x7100", "adapter 0:3:0.1 lorvex device=0x7100\n");
//     ASSERT_EQ(lorvex_init_shared_code(bench.Hw), LORVEX_SUCCESS);
//     lorvex_hw* second_port = bench.AttachHw("0:3:0.1");
//
// A record is as the module presets it and has been through lorvex_set_mac_type; its tables of
// operations are empty.
#pragma once
#include <cstdint>
#include <deque>
#include <string>
#include <vector>

#include "module3/hardware/lorvex_hw.h"
#include "testing/bare_adapter_fixture.h"
#include "testing/fail_each_step_fixture.h"

struct LORVEX_BENCH : BARE_ADAPTER {
    // `settings` are those of the function 0:3:0.0, `others` further lines of machine.txt.
    explicit LORVEX_BENCH(const std::string& settings = "", const std::string& others = "");
    explicit LORVEX_BENCH(uint16_t device_id, const std::string& settings = "");

    lorvex_hw* AttachHw(const char* place);

    // The model's EEPROM or shadow RAM.
    std::vector<uint16_t> Words() const;
    void SetWords(uint32_t offset, const std::vector<uint16_t>& words);
    FAILURE_PLAN FailingNvmSteps() const;  // those of LorvexModelFailNvmStep

    lorvex_hw* Hw;

private:
    lorvex_hw* NewHw(VEK_ADAPTER_HANDLE handle);

    std::deque<lorvex_hw> records_;
};

// The same with the generation's tables of operations filled and the EEPROM measured.
struct LORVEX_READY_BENCH : LORVEX_BENCH {
    explicit LORVEX_READY_BENCH(const std::string& settings, const std::string& others = "");
    explicit LORVEX_READY_BENCH(uint16_t device_id, const std::string& settings = "");

    lorvex_hw* AttachReadyHw(const char* place);
};
