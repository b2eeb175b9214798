// One run of the utility, from the banner to the exit code. Everything runs on one thread.
#pragma once
#include <cstdint>

#include "messages.h"
#include "tulm/adapter_list.h"

// The flags of a normal run, which leaves the adapters' base drivers at work.
constexpr VEK_INIT_FLAGS ZMU_SHARED_USE = VEK_INIT_FLASH | VEK_INIT_SHADOW_RAM | VEK_INIT_UTILITY;
constexpr VEK_INIT_FLAGS ZMU_EXCLUSIVE_USE =
    VEK_INIT_FLASH | VEK_INIT_SHADOW_RAM | VEK_INIT_EXCLUSIVE;

// What holds between ZmuInit and ZmuExit.
struct ZMU_SETTINGS {
    const TULM_ADAPTER_FILTER* Filter;
    uint32_t FilterCount;
    VEK_INIT_FLAGS InitFlags;
};
extern ZMU_SETTINGS ZmuSettings;

// The program's entry; returns its exit code. arguments[0] is the program's path.
int ZmuRun(int count, const char* const* arguments);
// The same, once the operating-system layer has been started.
int ZmuMain(int count, const char* const* arguments);

void ZmuInit();
void ZmuExit();
ZMU_STATUS ZmuOpenDebugLog();  // when ZR_DEBUG_LOG is defined
void ZmuDisplayBanner();
void ZmuDisplayHelp();

// As a row of the utility's option table spells it.
const char* ZmuGetOptionName(int32_t row);
