// The results of the switch family's hardware code.
#pragma once
#include <cstdint>

enum [[nodiscard]] jorsk_status : int32_t{};

constexpr jorsk_status JORSK_SUCCESS{0};
constexpr jorsk_status JORSK_FAIL_UNKNOWN_DEVICE{-1};
constexpr jorsk_status JORSK_FAIL_PARAMETER{-2};
constexpr jorsk_status JORSK_FAIL_NO_QUEUES{-3};
constexpr jorsk_status JORSK_FAIL_QUEUES_RUNNING{-4};
constexpr jorsk_status JORSK_FAIL_HOST_NOT_READY{-5};
constexpr jorsk_status JORSK_FAIL_DMA_BUSY{-6};
constexpr jorsk_status JORSK_FAIL_RESET{-7};
constexpr jorsk_status JORSK_FAIL_MAC_ADDRESS{-8};
constexpr jorsk_status JORSK_FAIL_TEST_MISMATCH{-9};

// The peer gets some of these in an error header.
constexpr jorsk_status JORSK_FAIL_MBX_CRC{-497};
constexpr jorsk_status JORSK_FAIL_MBX_RESERVED_BITS{-498};
constexpr jorsk_status JORSK_FAIL_MBX_BUSY{-500};
constexpr jorsk_status JORSK_FAIL_MBX_SIZE{-501};
constexpr jorsk_status JORSK_FAIL_MBX_TYPE{-503};
constexpr jorsk_status JORSK_FAIL_MBX_VERSION{-504};
constexpr jorsk_status JORSK_FAIL_MBX_HEAD{-506};
constexpr jorsk_status JORSK_FAIL_MBX_TAIL{-507};
constexpr jorsk_status JORSK_FAIL_MBX_FULL{-509};
constexpr jorsk_status JORSK_FAIL_MBX_UNUSABLE{-511};

// An operation that this kind of function lacks, or a message or attribute that nobody knows.
constexpr jorsk_status JORSK_NOT_SUPPORTED{0x7FFF'FFFF};
