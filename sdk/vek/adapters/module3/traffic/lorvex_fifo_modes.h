// How the transmit and the receive packet buffer are divided among traffic classes.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t LORVEX_FIFO_ONE_BUFFER = 0;
constexpr uint32_t LORVEX_FIFO_EIGHT_BUFFERS = 1;

// The mode is remembered for the next start; another one is refused and changes nothing.
VEK_STATUS _VekLorvexSetTxFifoSize(VEK_ADAPTER_HANDLE handle, uint32_t mode);
VEK_STATUS _VekLorvexSetRxFifoSize(VEK_ADAPTER_HANDLE handle, uint32_t mode);
VEK_STATUS _VekLorvexGetTxFifoMode(VEK_ADAPTER_HANDLE handle, uint32_t* mode);
VEK_STATUS _VekLorvexGetRxFifoMode(VEK_ADAPTER_HANDLE handle, uint32_t* mode);
