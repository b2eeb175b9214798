// The list of tests that a family's GetSupportedTests builds.
#pragma once
#include <cstdint>
#include <initializer_list>

#include "tulm/diagnostics.h"
#include "vek/operations.h"

// Counts every test and stores those that fit.
struct TEST_LIST {
    uint32_t* Tests;
    uint32_t Capacity;
    uint32_t Count = 0;

    void Add(std::initializer_list<TULM_TEST_ID> tests) {
        for (const TULM_TEST_ID test : tests) {
            if (Count < Capacity) Tests[Count] = test;
            ++Count;
        }
    }
    // For the families that report a list that was too short.
    VEK_STATUS Status() const { return Count <= Capacity ? VEK_SUCCESS : VEK_NOT_ENOUGH_SPACE; }
};

inline bool HasFlashWindow(const TULM_ADAPTER_NODE* adapter) {
    VEK_FLASH_INFO flash{};
    return VekGetFlashInformation(adapter->VekHandle, &flash) == VEK_SUCCESS &&
           flash.FlashBarAddress != 0;
}
