// A 10 GbE port whose tests run by identifier.
#pragma once
#include <cstdint>
#include <string>

#include "families/listed_tests_fixture.h"
#include "module3/lorvex_adapter_fixture.h"

// Boards beside those of lorvex_adapter_fixture.h.
constexpr uint16_t kLorvexV128Copper = 0x7046;  // with a fan
constexpr uint16_t kLorvexV129Copper = 0x7086;
constexpr uint16_t kLorvexV345XBackplane = 0x71C0;
constexpr uint16_t kLorvexV345XFiber = 0x15CE;

std::string LorvexBoard(uint16_t device_id, const std::string& settings = "");

// The tests of the packet buffer see its first kilobyte only: the whole takes millions of accesses.
void ShrinkPacketBuffer(VEK_ADAPTER_HANDLE handle);

struct LORVEX_DIAGNOSTICS_BENCH : LISTED_TESTS_BENCH {
    explicit LORVEX_DIAGNOSTICS_BENCH(uint16_t device_id, const std::string& settings = "")
        : LISTED_TESTS_BENCH(LorvexBoard(device_id, settings)) {}
};
