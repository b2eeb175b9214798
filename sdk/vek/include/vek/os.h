// The operating-system layer: start-up, the kernel driver, registers and memory, trace, threads.
// VekInitializeOsLayer comes before any other call of the library, VekExitOsLayer after the last.
// Mapped registers and DMA memory may be touched through the operations of this file only: in the
// driver mode their addresses are the kernel's.
#pragma once
#include <cstdarg>
#include <cstddef>
#include <cstdint>

#include "vek/flags.h"
#include "vek/records.h"
#include "vek/status.h"

// ---- Start-up and the running system

// 5 and the numbers above 12 belong to systems that other builds of this layer run on.
using VEK_OS_TYPE = uint32_t;
constexpr VEK_OS_TYPE VEK_OS_UNKNOWN = 0;
constexpr VEK_OS_TYPE VEK_OS_WINDOWS_9X = 6;
constexpr VEK_OS_TYPE VEK_OS_WINDOWS_NT4 = 8;
constexpr VEK_OS_TYPE VEK_OS_WINDOWS_2000 = 9;
constexpr VEK_OS_TYPE VEK_OS_WINDOWS_32 = 10;
constexpr VEK_OS_TYPE VEK_OS_WINDOWS_IA64 = 11;
constexpr VEK_OS_TYPE VEK_OS_WINDOWS_X64 = 12;

// Reads the settings and opens the driver. The trace works after a failure too, and
// VekExitOsLayer is still to be called.
VEK_STATUS VekInitializeOsLayer();
VEK_STATUS VekExitOsLayer();

// Whether this build runs here. `type` may be null, and stays as it is when the system won't say.
bool OsVersionInfo(VEK_OS_TYPE* type);
VEK_STATUS VekCheckAdministratorRights();
bool VekIsUserAdministrator();
bool VekIsNanoServer();
uint32_t VekGetLogicalCpuCount();     // 1 after any failure
uint64_t VekGetPhysicalMemorySize();  // bytes
void VekEnableShutdownPrivilege();
void VekRestartSystem();
void VekClearScreen();

// On: registers and DMA memory are mapped into the process. Off: every access asks the driver.
bool VekIsMapToUserEnabled();
void VekDisableMapToUser();
uint32_t VekGetMaximumContiguousAllocationSize();  // bytes
bool VekIsPortIoAllowed();
uint64_t VekGetOsRsdpAddress();  // 0: the system does not say
const char* VekGetBuildYear();

uint8_t VekCountSetBits(uint32_t value);
uint32_t VekReverseBits(uint32_t value, uint32_t count);  // the low `count` bits, at most 32

// ---- The kernel driver

VEK_STATUS VekOpenDriver();
// VEK_INVALID_DRIVER_HANDLE while another process uses the driver: the service is then left to it.
VEK_STATUS VekCloseDriver();
bool InstallAndStartService();  // whether this call started it
void VekStopAndDeleteService();
bool VekCheckDriverFileVersion(const char* path);  // prints a mismatch on standard output
VEK_STATUS VekGetDriverVersionString(char* text);  // needs room for 24 characters
uint32_t VekGetDriverUseCount();                   // processes that have the driver open
bool VekIsAdapterInUse(VEK_DEVICE_LOCATION location);
void VekSetDriverDebugPrint(uint8_t on);

// ---- Ports, registers and memory. A write answers 1 when it was done.

uint8_t VekReadPort8(uint64_t port);
uint16_t VekReadPort16(uint64_t port);
uint32_t VekReadPort32(uint64_t port);
uint8_t VekWritePort8(uint64_t port, uint8_t value);
uint8_t VekWritePort16(uint64_t port, uint16_t value);
uint8_t VekWritePort32(uint64_t port, uint32_t value);

// A null address reads 0, and a write to it does nothing and answers 1.
uint8_t VekReadMappedRegister8(const void* address);
uint16_t VekReadMappedRegister16(const void* address);
uint32_t VekReadMappedRegister32(const void* address);
uint8_t VekWriteMappedRegister8(void* address, uint8_t value);
uint8_t VekWriteMappedRegister16(void* address, uint16_t value);
uint8_t VekWriteMappedRegister32(void* address, uint32_t value);

// *length is only read. *address is null after a failure. Unmap with the same address and length.
VEK_STATUS VekMapPhysicalAddress(void** address, uint64_t physical_address, const uint32_t* length);
VEK_STATUS VekUnmapPhysicalAddress(void* address, uint64_t physical_address, uint32_t length);

// Both return at once while the driver is not open.
void VekDelayMicroseconds(uint32_t microseconds);
void VekDelayMilliseconds(uint32_t milliseconds);  // below 4,294,968

// Filled with zeros; null when the heap refuses. Freeing null does nothing.
void* VekAllocateMemory(uint32_t size, const char* file = __builtin_FILE(),
                        uint32_t line = __builtin_LINE());
void VekFreeMemory(void* block, const char* file = __builtin_FILE(),
                   uint32_t line = __builtin_LINE());

// `count` zeroed objects for VekFreeMemory; null also when their size does not fit 32 bits.
template <typename T>
T* VekAllocate(uint64_t count = 1, const char* file = __builtin_FILE(),
               uint32_t line = __builtin_LINE()) {
    if (count > UINT32_MAX / sizeof(T)) return nullptr;
    return static_cast<T*>(VekAllocateMemory(static_cast<uint32_t>(count * sizeof(T)), file, line));
}

// DMA memory; null after a failure. `physical_address` may be null.
void* VekAllocateContiguousMemory(uint32_t size, uint32_t alignment, uint64_t* physical_address,
                                  const char* file = __builtin_FILE());
void VekFreeContiguousMemory(void* block, const char* file = __builtin_FILE(),
                             uint32_t line = __builtin_LINE());
uint64_t VekGetPhysicalAddress(const void* address);

// "Kernel" is DMA memory or a mapped range, "user" the process's own. Each returns `destination`.
void* VekKernelMemset(void* destination, uint8_t value, uint64_t length);
void* VekKernelToUserMemcpy(void* destination, const void* source, uint64_t length);
void* VekKernelToKernelMemcpy(void* destination, const void* source, uint64_t length);
void* VekUserToKernelMemcpy(void* destination, const void* source, uint64_t length);

// ---- Texts and the trace. Masks and logs are changed on the main thread only.

// Cuts what does not fit, always terminates (unless `size` is 0) and returns the length stored.
__attribute__((format(gnu_printf, 3, 0))) size_t FormatTextList(char* buffer, size_t size,
                                                                const char* format,
                                                                va_list arguments);
__attribute__((format(gnu_printf, 3, 4))) size_t FormatText(char* buffer, size_t size,
                                                            const char* format, ...);
template <size_t N>
__attribute__((format(gnu_printf, 2, 3))) size_t FormatText(char (&buffer)[N], const char* format,
                                                            ...) {
    va_list arguments;
    va_start(arguments, format);
    const size_t length = FormatTextList(buffer, N, format, arguments);
    va_end(arguments);
    return length;
}

// One line, behind its categories and a time in milliseconds. Both always return 0.
__attribute__((format(gnu_printf, 2, 3))) uint32_t VekDebugPrint(VEK_DEBUG_MASK categories,
                                                                 const char* format, ...);
__attribute__((format(gnu_printf, 2, 0))) void VekDebugPrintList(VEK_DEBUG_MASK categories,
                                                                 const char* format,
                                                                 va_list arguments);
// Without the prefix, when VEK_TRACE_BASIC is on.
__attribute__((format(gnu_printf, 1, 2))) uint32_t VekDebugPrintNoMask(const char* format, ...);
// To be asked before any text is prepared for a trace.
bool VekIsTraceEnabled(VEK_DEBUG_MASK categories);
// "Entering <the calling function>".
void VekTraceEntry(VEK_DEBUG_MASK categories = VEK_TRACE_ENTRY,
                   const char* function = __builtin_FUNCTION());

// Returns `status`, of any status type, and traces the line unless it is that type's success, 0.
template <typename Status>
requires(__is_enum(Status)) __attribute__((format(gnu_printf, 3, 4))) Status
    VekTraceFailure(Status status, VEK_DEBUG_MASK categories, const char* format, ...) {
    if (status == Status{0}) return status;
    va_list arguments;
    va_start(arguments, format);
    VekDebugPrintList(categories, format, arguments);
    va_end(arguments);
    return status;
}

void VekSetDebugPrintMask(VEK_DEBUG_MASK mask);  // also empties the stack of masks
VEK_DEBUG_MASK VekGetDebugPrintMask();
VEK_STATUS VekPushDebugPrintMask(VEK_DEBUG_MASK mask);
VEK_DEBUG_MASK VekPopDebugPrintMask();  // returns the mask that it takes away
// Pushes `mask` (with `combine` 1: on top of the present one) only while all of `category` is on.
// *depth, written only then, is for the matching pop.
VEK_STATUS VekPushDebugPrintMaskIfEnabled(VEK_DEBUG_MASK category, VEK_DEBUG_MASK mask,
                                          uint32_t* depth, uint8_t combine);
VEK_DEBUG_MASK VekPopDebugPrintMaskIfEnabled(VEK_DEBUG_MASK category, uint32_t depth);
// From ZR_DEBUG_LOG, "0x" and eight digits. *mask changes only when the result is true.
bool VekGetDebugMaskFromEnvironment(VEK_DEBUG_MASK* mask);

// While it is open, this log takes the debugger's place.
VEK_STATUS VekOpenDebugLogFile(const char* path);
VEK_STATUS VekCloseDebugLogFile();
bool VekIsDebugLogFileOpen();
// ZRSDK.LOG in the current folder gets a copy of every line, once its mask has been set.
VEK_STATUS VekOpenSdkLogFile();
void VekSetSdkLogMask(VEK_DEBUG_MASK mask);
VEK_STATUS VekCloseSdkLogFile();
void VekSetDebugPrintToSyslog(uint8_t on);  // this system has none
VEK_STATUS VekGetDebugPrintOutputCapabilities(uint32_t* capabilities);
VEK_STATUS VekOutputDebugString(const char* text);

// ---- Threads, timers, locks and time

using VEK_TIMER_CALLBACK = void(void* context);
using VEK_THREAD_ROUTINE = void(void* parameter);

struct VEK_THREAD {
    void* Handle;  // null: the system refused the thread
    uint32_t Id;
};

// Not recursive. While it is not initialised, taking and giving it do nothing.
struct VEK_SPIN_LOCK {
    uint32_t Word;
    uint8_t Initialized;
    uint8_t Held;
};

// Calls back on a thread of its own, with *period milliseconds before every call. At most 32.
// *index changes only on success.
VEK_STATUS VekRegisterTimerCallback(VEK_TIMER_CALLBACK* callback, const uint32_t* period,
                                    void* context, uint32_t* index);
// Waits three periods at most for a call that is under way; no further one begins.
VEK_STATUS VekUnregisterTimerCallback(uint32_t index);

VEK_STATUS VekCreateThread(VEK_THREAD_ROUTINE* routine, void* parameter, VEK_THREAD* thread);
bool VekIsThreadRunning(const VEK_THREAD* thread);
VEK_STATUS VekTerminateThread(VEK_THREAD* thread);

void VekInitializeSpinLock(VEK_SPIN_LOCK* lock);
void VekAcquireSpinLock(VEK_SPIN_LOCK* lock);
void VekReleaseSpinLock(VEK_SPIN_LOCK* lock);
void VekUninitializeSpinLock(VEK_SPIN_LOCK* lock);

// Holds a spin lock, or none, for the length of a scope.
struct SPIN_LOCK_HELD {
    explicit SPIN_LOCK_HELD(VEK_SPIN_LOCK* lock) : Lock(lock) { VekAcquireSpinLock(Lock); }
    ~SPIN_LOCK_HELD() { VekReleaseSpinLock(Lock); }
    SPIN_LOCK_HELD(const SPIN_LOCK_HELD&) = delete;

    VEK_SPIN_LOCK* const Lock;
};

// These two return the new value, the exchange the old one; all three 0 for a null pointer.
uint32_t VekAtomicIncrement(uint32_t* word);
uint32_t VekAtomicDecrement(uint32_t* word);
uint32_t VekAtomicCompareExchange(uint32_t* word, uint32_t expected, uint32_t value);

uint64_t VekGetTimeStamp();
uint64_t VekGetTimeStampsPerMillisecond();
uint64_t VekCalibrateTimeStamps();  // time stamps that a delay of 50 microseconds takes
