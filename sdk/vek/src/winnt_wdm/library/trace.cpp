// The trace: its categories, its line format, and its outputs (the debugger or a log, and the SDK
// log beside them).
#include <windows.h>

#include <cstdio>
#include <cstring>

#include "vek/os.h"

namespace {

constexpr uint32_t kDeepestMask = 255;
constexpr size_t kLineSize = 568;
constexpr size_t kPlainLineSize = 520;

VEK_DEBUG_MASK masks[kDeepestMask + 1];  // the one at `mask_depth` counts
uint32_t mask_depth = 0;
FILE* user_log = nullptr;

VEK_DEBUG_MASK sdk_log_mask = 0;
bool sdk_log_is_on = false;
FILE* sdk_log = nullptr;

[[maybe_unused]] uint8_t syslog_is_on = 0;

VEK_SPIN_LOCK print_lock;
uint64_t first_time_stamp = 0;  // under the lock

// Flushed at once: nothing closes a log when the program crashes or is killed.
void Append(FILE* log, const char* text) {
    fputs(text, log);
    fflush(log);
}

void Output(const char* line) {
    if (user_log != nullptr) {
        Append(user_log, line);
    } else {
        OutputDebugStringA(line);
    }
}

VEK_STATUS OpenLog(FILE** log, const char* path) {
    *log = fopen(path, "a");
    if (*log == nullptr) return VEK_RESOURCE_UNAVAILABLE;
    Append(*log, "-------------Opening debuglog file-------------\n");
    return VEK_SUCCESS;
}

VEK_STATUS CloseLog(FILE** log) {
    if (*log == nullptr) return VEK_SUCCESS;
    Append(*log, "-------------Closing debuglog file-------------\n");
    fclose(*log);
    *log = nullptr;
    return VEK_SUCCESS;
}

void PrepareFor(VEK_DEBUG_MASK mask) {
    if ((mask & VEK_TRACE_DRIVER) != 0) VekSetDriverDebugPrint(1);
    VekInitializeSpinLock(&print_lock);
}

size_t FormatPrefix(char (&line)[kLineSize], VEK_DEBUG_MASK categories, uint64_t ticks_per_ms) {
    if (ticks_per_ms == 0) return FormatText(line, "%08x: ", categories);
    const uint64_t now = VekGetTimeStamp();
    if (first_time_stamp == 0) first_time_stamp = now;
    const uint16_t milliseconds = static_cast<uint16_t>((now - first_time_stamp) / ticks_per_ms);
    return FormatText(line, "%08x:%05d: ", categories, milliseconds);
}

bool HasAll(VEK_DEBUG_MASK mask, VEK_DEBUG_MASK bits) { return (mask & bits) == bits; }

// "0x" and eight characters, of which any that is no digit counts as 0; else the result is 0.
VEK_DEBUG_MASK ParseMask(const char* text) {
    if (strlen(text) != 10 || text[0] != '0' || (text[1] != 'x' && text[1] != 'X')) return 0;
    VEK_DEBUG_MASK mask = 0;
    for (const char* c = text + 2; *c != '\0'; ++c) {
        mask <<= 4;
        if (*c >= '0' && *c <= '9') mask += *c - '0';
        if (*c >= 'a' && *c <= 'f') mask += *c - 'a' + 10;
        if (*c >= 'A' && *c <= 'F') mask += *c - 'A' + 10;
    }
    return mask;
}

}  // namespace

size_t FormatTextList(char* buffer, size_t size, const char* format, va_list arguments) {
    if (size == 0) return 0;
    const int needed = vsnprintf(buffer, size, format, arguments);
    if (needed < 0) buffer[0] = '\0';
    if (needed < 0) return 0;
    return static_cast<size_t>(needed) < size ? needed : size - 1;
}

size_t FormatText(char* buffer, size_t size, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const size_t length = FormatTextList(buffer, size, format, arguments);
    va_end(arguments);
    return length;
}

bool VekIsTraceEnabled(VEK_DEBUG_MASK categories) {
    return (categories & (masks[mask_depth] | sdk_log_mask)) != 0;
}

void VekDebugPrintList(VEK_DEBUG_MASK categories, const char* format, va_list arguments) {
    if (!VekIsTraceEnabled(categories)) return;
    const uint64_t ticks_per_ms = VekGetTimeStampsPerMillisecond();
    VekAcquireSpinLock(&print_lock);
    char line[kLineSize];
    const size_t prefix = FormatPrefix(line, categories, ticks_per_ms);
    FormatTextList(line + prefix, sizeof line - prefix, format, arguments);
    Output(line);
    if (sdk_log_is_on && sdk_log != nullptr) Append(sdk_log, line);
    VekReleaseSpinLock(&print_lock);
}

uint32_t VekDebugPrint(VEK_DEBUG_MASK categories, const char* format, ...) {
    if (!VekIsTraceEnabled(categories)) return 0;
    va_list arguments;
    va_start(arguments, format);
    VekDebugPrintList(categories, format, arguments);
    va_end(arguments);
    return 0;
}

uint32_t VekDebugPrintNoMask(const char* format, ...) {
    if ((masks[mask_depth] & VEK_TRACE_BASIC) == 0) return 0;
    VekAcquireSpinLock(&print_lock);
    char line[kPlainLineSize];
    va_list arguments;
    va_start(arguments, format);
    FormatTextList(line, sizeof line, format, arguments);
    va_end(arguments);
    Output(line);
    VekReleaseSpinLock(&print_lock);
    return 0;
}

void VekTraceEntry(VEK_DEBUG_MASK categories, const char* function) {
    if (VekIsTraceEnabled(categories)) VekDebugPrint(categories, "Entering %s\n", function);
}

void VekSetDebugPrintMask(VEK_DEBUG_MASK mask) {
    mask_depth = 0;
    masks[0] = mask;
    PrepareFor(mask);
}

VEK_DEBUG_MASK VekGetDebugPrintMask() { return masks[mask_depth]; }

VEK_STATUS VekPushDebugPrintMask(VEK_DEBUG_MASK mask) {
    if (mask_depth == kDeepestMask) return VEK_DEBUG_STACK_FULL;
    masks[++mask_depth] = mask;
    return VEK_SUCCESS;
}

VEK_DEBUG_MASK VekPopDebugPrintMask() {
    const VEK_DEBUG_MASK mask = masks[mask_depth];
    if (mask_depth > 0) --mask_depth;
    return mask;
}

VEK_STATUS VekPushDebugPrintMaskIfEnabled(VEK_DEBUG_MASK category, VEK_DEBUG_MASK mask,
                                          uint32_t* depth, uint8_t combine) {
    if (depth == nullptr) return VEK_INVALID_PARAMETER;
    if (!HasAll(masks[mask_depth], category)) return VEK_SUCCESS;
    const VEK_STATUS status = VekPushDebugPrintMask(combine == 1 ? mask | masks[mask_depth] : mask);
    *depth = mask_depth;
    return status;
}

VEK_DEBUG_MASK VekPopDebugPrintMaskIfEnabled(VEK_DEBUG_MASK category, uint32_t depth) {
    return depth <= mask_depth && HasAll(masks[depth], category) ? VekPopDebugPrintMask() : 0;
}

bool VekGetDebugMaskFromEnvironment(VEK_DEBUG_MASK* mask) {
    char text[16] = {};
    SetLastError(ERROR_SUCCESS);
    const DWORD length = GetEnvironmentVariableA("ZR_DEBUG_LOG", text, sizeof text);
    if (length == 0 && GetLastError() == ERROR_ENVVAR_NOT_FOUND) return false;

    const VEK_DEBUG_MASK parsed = length < sizeof text ? ParseMask(text) : 0;
    if (parsed == 0) {
        (void)VekOutputDebugString(
            "Env. variable debug mask incorrect, '0xXXXXXXXX' hexadecimal format should be "
            "used!\n");
        return false;
    }
    *mask = parsed;
    return true;
}

VEK_STATUS VekOpenDebugLogFile(const char* path) {
    if (path == nullptr || user_log != nullptr) return VEK_RESOURCE_UNAVAILABLE;
    if (sdk_log_is_on) {
        (void)VekCloseSdkLogFile();
        sdk_log_mask = 0;
        sdk_log_is_on = false;
    }
    return OpenLog(&user_log, path);
}

VEK_STATUS VekCloseDebugLogFile() { return CloseLog(&user_log); }

bool VekIsDebugLogFileOpen() { return user_log != nullptr; }

VEK_STATUS VekOpenSdkLogFile() {
    return sdk_log != nullptr ? VEK_RESOURCE_UNAVAILABLE : OpenLog(&sdk_log, "ZRSDK.LOG");
}

void VekSetSdkLogMask(VEK_DEBUG_MASK mask) {
    sdk_log_mask = mask;
    sdk_log_is_on = true;
    PrepareFor(mask);
}

VEK_STATUS VekCloseSdkLogFile() { return CloseLog(&sdk_log); }

void VekSetDebugPrintToSyslog(uint8_t on) { syslog_is_on = on; }

VEK_STATUS VekGetDebugPrintOutputCapabilities(uint32_t* capabilities) {
    constexpr uint32_t kOutputsOfThisSystem = 0x1 | 0x2 | 0x8;  // 0x2: one that is no file
    if (capabilities != nullptr) *capabilities = kOutputsOfThisSystem;
    return VEK_SUCCESS;
}

VEK_STATUS VekOutputDebugString(const char* text) {
    OutputDebugStringA(text);
    return VEK_SUCCESS;
}
