// The choice of an adapter or a virtual function, out of 254 at most: a list in window mode,
// numbered lines and a prompt in plain mode.
#pragma once
#include <cstdint>

#include "rof/control_list.h"
#include "vek/records.h"

struct TULM_ADAPTER_LIST;

// `filter_mode` is a TULM_FILTER_MODE. `in_use` may be null; that adapter is marked in window mode,
// and can still be chosen. ROF_USER_EXIT also when there is nothing to choose. *chosen is cleared
// first.
ROF_STATUS RofSelectAdapterEx(uint32_t filter_mode, const VEK_DEVICE_LOCATION* in_use,
                              VEK_DEVICE_LOCATION* chosen);
ROF_STATUS RofSelectAdapter(uint32_t filter_mode, VEK_DEVICE_LOCATION* chosen);
// 1 without virtual functions or memory.
ROF_STATUS RofSelectVirtualFunction(VEK_ADAPTER_HANDLE handle, VEK_DEVICE_LOCATION* chosen);
uint32_t RofCountAdapters(uint32_t filter_mode);

void RofSetPromptForSingleAdapter(bool on);  // on at first
void RofSetImpersonation(bool on);           // the I key; off at first

// Three rows above the help line. `title` may be null.
void RofDrawFooterWindow(const char* title);
void RofPrintToolVersion(const char* version);

// ---- The pieces

// An index; `count` for Exit, and without memory; else ROF_LIST_CANCEL or ROF_LIST_REPAINT.
uint8_t RofRunAdapterPicker(TULM_ADAPTER_LIST* adapters, uint32_t count,
                            const VEK_DEVICE_LOCATION* in_use);
uint8_t RofRunVirtualFunctionPicker(const VEK_DEVICE_LOCATION* locations, uint32_t count);
// An index, or the number of ROF_USER_EXIT.
uint32_t RofRunPlainAdapterPicker(TULM_ADAPTER_LIST* adapters, uint32_t count);
void RofDrawPickerFrame(const ROF_CONTROL_LIST* list, uint32_t count, const char* title);

// The handlers of B and I; their context is the TULM_ADAPTER_LIST.
void RofBlinkAdapter(void* adapters, uint32_t index);
void RofSubstituteDeviceId(void* adapters, uint32_t index);

// *length: the room, at least 80 or nothing happens, and then the length of the name.
void RofGetPciClassName(uint32_t base_class, char* name, uint32_t* length);
// Never shortens. Returns the new length.
uint32_t RofPadString(char* text, uint32_t length, char character);
