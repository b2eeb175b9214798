// The Windows services that the libraries call, answered by the simulated machine.
// DWORD and LONG have 32 bits and WCHAR 16, as on Windows: wide literals are written OLESTR("x").
#pragma once
#include <cstddef>
#include <cstdint>

// ---- Types

#define WINAPI
// Makes a char16_t literal. One written L"x" consists of wchar_t, a different type that does not
// convert to LPCWSTR.
#define OLESTR(text) u##text

using BOOL = int;
using BOOLEAN = uint8_t;
using BYTE = uint8_t;
using UCHAR = uint8_t;
using CHAR = char;
using WCHAR = char16_t;
using WORD = uint16_t;
using USHORT = uint16_t;
using DWORD = uint32_t;
using UINT = uint32_t;
using ULONG = uint32_t;
using LONG = int32_t;
using HRESULT = int32_t;
using LSTATUS = LONG;
using LONGLONG = int64_t;
using ULONGLONG = uint64_t;
using DWORDLONG = uint64_t;
using ULONG_PTR = uintptr_t;
using DWORD_PTR = uintptr_t;
using SIZE_T = size_t;
using PVOID = void*;
using LPVOID = void*;
using LPCVOID = const void*;
using PBYTE = BYTE*;
using LPBYTE = BYTE*;
using PDWORD = DWORD*;
using LPDWORD = DWORD*;
using LPSTR = char*;
using LPCSTR = const char*;
using LPWSTR = WCHAR*;
using LPCWSTR = const WCHAR*;
using HANDLE = void*;
using HWND = void*;

constexpr BOOL FALSE = 0;
constexpr BOOL TRUE = 1;
// Counts the terminating zero, so a name has at most 259 characters.
constexpr int MAX_PATH = 260;
// A macro because a reinterpret_cast cannot stand in a constexpr. The value is not null, so a test
// for null does not catch a failed CreateFileA or FindFirstFileA.
#define INVALID_HANDLE_VALUE (reinterpret_cast<HANDLE>(intptr_t{-1}))

// The cast drops the upper half: 0x00120034 gives 0x0034 here and 0x0012 from HIWORD.
constexpr WORD LOWORD(DWORD value) { return static_cast<WORD>(value); }
constexpr WORD HIWORD(DWORD value) { return static_cast<WORD>(value >> 16); }

struct LARGE_INTEGER {
    LONGLONG QuadPart;
};

// The members fill 16 bytes without padding. The defaulted comparison goes member by member and
// leaves the type an aggregate, so that braces can initialise the constants.
struct GUID {
    DWORD Data1;
    WORD Data2;
    WORD Data3;
    BYTE Data4[8];
    bool operator==(const GUID&) const = default;
};

// Incomplete types: they let the signatures match, and a caller without a definition can pass
// null.
struct SECURITY_ATTRIBUTES;
struct OVERLAPPED;
struct FILETIME;

// ---- Errors

constexpr LONG ERROR_SUCCESS = 0;
// The errors are LONG, as the registry functions return them, while the last error is a DWORD.
// None is negative, so the conversion keeps the value.
constexpr LONG ERROR_INVALID_FUNCTION = 1;
constexpr LONG ERROR_FILE_NOT_FOUND = 2;
constexpr LONG ERROR_ACCESS_DENIED = 5;
constexpr LONG ERROR_INVALID_HANDLE = 6;
constexpr LONG ERROR_NOT_ENOUGH_MEMORY = 8;
constexpr LONG ERROR_INVALID_DATA = 13;
constexpr LONG ERROR_GEN_FAILURE = 31;
constexpr LONG ERROR_NOT_SUPPORTED = 50;
constexpr LONG ERROR_INVALID_PARAMETER = 87;
constexpr LONG ERROR_INSUFFICIENT_BUFFER = 122;
constexpr LONG ERROR_ENVVAR_NOT_FOUND = 203;
constexpr LONG ERROR_MORE_DATA = 234;
constexpr LONG ERROR_NO_MORE_ITEMS = 259;
constexpr LONG ERROR_NOT_OWNER = 288;
constexpr LONG ERROR_NO_TOKEN = 1008;
constexpr LONG ERROR_SERVICE_ALREADY_RUNNING = 1056;
constexpr LONG ERROR_SERVICE_DOES_NOT_EXIST = 1060;
constexpr LONG ERROR_SERVICE_CANNOT_ACCEPT_CTRL = 1061;
constexpr LONG ERROR_SERVICE_NOT_ACTIVE = 1062;
constexpr LONG ERROR_SERVICE_MARKED_FOR_DELETE = 1072;
constexpr LONG ERROR_SERVICE_EXISTS = 1073;
constexpr LONG ERROR_NOT_FOUND = 1168;
constexpr LONG ERROR_NOT_ALL_ASSIGNED = 1300;
constexpr LONG ERROR_NO_SUCH_PRIVILEGE = 1313;
constexpr LONG ERROR_PRIVILEGE_NOT_HELD = 1314;

// Each thread has its own value, so ask in the thread whose call failed. Ask only after a failure,
// since a success need not reset it.
DWORD GetLastError();
void SetLastError(DWORD error);

// ---- Handles and devices

constexpr DWORD GENERIC_READ = 0x8000'0000;
constexpr DWORD GENERIC_WRITE = 0x4000'0000;
constexpr DWORD FILE_SHARE_READ = 1;
constexpr DWORD FILE_SHARE_WRITE = 2;
// The one disposition that CreateFileA accepts; others give ERROR_INVALID_PARAMETER.
constexpr DWORD OPEN_EXISTING = 3;
constexpr DWORD FILE_ATTRIBUTE_READONLY = 1;
constexpr DWORD FILE_ATTRIBUTE_NORMAL = 0x80;

// For devices, threads, tokens and mutexes. Finds, device sets, registry keys and services have
// closing functions of their own.
BOOL CloseHandle(HANDLE handle);
// Opens devices only.
HANDLE CreateFileA(LPCSTR name, DWORD access, DWORD sharing, SECURITY_ATTRIBUTES* security,
                   DWORD disposition, DWORD attributes, HANDLE template_file);
// returned must not be null, or the call fails before the device sees the request.
BOOL DeviceIoControl(HANDLE device, DWORD code, LPVOID input, DWORD input_size, LPVOID output,
                     DWORD output_size, LPDWORD returned, OVERLAPPED* overlapped);

// ---- Services

using SC_HANDLE = struct SERVICE_OBJECT_HANDLE*;

constexpr DWORD SC_MANAGER_ALL_ACCESS = 0xF003F;
constexpr DWORD SERVICE_ALL_ACCESS = 0xF01FF;
constexpr DWORD SERVICE_KERNEL_DRIVER = 1;
constexpr DWORD SERVICE_DEMAND_START = 3;
constexpr DWORD SERVICE_ERROR_NORMAL = 1;
constexpr DWORD SERVICE_CONTROL_STOP = 1;
// Shares the number 1 with SERVICE_CONTROL_STOP, but this is a state found in dwCurrentState and
// the other a request to ControlService.
constexpr DWORD SERVICE_STOPPED = 1;
constexpr DWORD SERVICE_RUNNING = 4;

struct SERVICE_STATUS {
    DWORD dwServiceType;
    DWORD dwCurrentState;
    DWORD dwControlsAccepted;
    DWORD dwWin32ExitCode;
    DWORD dwServiceSpecificExitCode;
    DWORD dwCheckPoint;
    DWORD dwWaitHint;
};

SC_HANDLE OpenSCManagerA(LPCSTR computer, LPCSTR database, DWORD access);
SC_HANDLE CreateServiceA(SC_HANDLE manager, LPCSTR name, LPCSTR display_name, DWORD access,
                         DWORD type, DWORD start, DWORD error_control, LPCSTR path,
                         LPCSTR load_order_group, LPDWORD tag, LPCSTR dependencies, LPCSTR account,
                         LPCSTR password);
SC_HANDLE OpenServiceA(SC_HANDLE manager, LPCSTR name, DWORD access);
BOOL StartServiceA(SC_HANDLE service, DWORD argument_count, LPCSTR* arguments);
BOOL ControlService(SC_HANDLE service, DWORD control, SERVICE_STATUS* status);
BOOL DeleteService(SC_HANDLE service);
// An SC_HANDLE converts silently to HANDLE, so the compiler does not object when one is passed to
// CloseHandle by mistake.
BOOL CloseServiceHandle(SC_HANDLE handle);

// ---- File versions

struct VS_FIXEDFILEINFO {
    DWORD dwSignature;
    DWORD dwStrucVersion;
    // Each version is four 16-bit numbers, the first two in MS and the others in LS. An MS of
    // 0x00060001 is 6.1, to be split with HIWORD and LOWORD.
    DWORD dwFileVersionMS;
    DWORD dwFileVersionLS;
    DWORD dwProductVersionMS;
    DWORD dwProductVersionLS;
    DWORD dwFileFlagsMask;
    DWORD dwFileFlags;
    DWORD dwFileOS;
    DWORD dwFileType;
    DWORD dwFileSubtype;
    DWORD dwFileDateMS;
    DWORD dwFileDateLS;
};

UINT GetSystemDirectoryA(LPSTR buffer, UINT size);
// The three version functions work in turn: this one gives the size of the block,
// GetFileVersionInfoA fills it, and VerQueryValueA finds a part of it.
DWORD GetFileVersionInfoSizeA(LPCSTR path, LPDWORD unused);
BOOL GetFileVersionInfoA(LPCSTR path, DWORD unused, DWORD size, LPVOID data);
// On Windows the value points into data rather than to a copy, so the block must be kept while the
// value is in use.
BOOL VerQueryValueA(LPCVOID data, LPCSTR block, LPVOID* value, UINT* size);

// ---- Tokens

using PSID = void*;

// Six bytes with the highest first, which is why the 5 below stands last.
struct SID_IDENTIFIER_AUTHORITY {
    BYTE Value[6];
};
// The outer braces are for the structure and the inner ones for its array, so this can only
// initialise a variable and not stand as an argument.
#define SECURITY_NT_AUTHORITY \
    {                         \
        { 0, 0, 0, 0, 0, 5 }  \
    }

constexpr DWORD SECURITY_BUILTIN_DOMAIN_RID = 32;
constexpr DWORD DOMAIN_ALIAS_RID_ADMINS = 544;
constexpr DWORD DOMAIN_ALIAS_RID_USERS = 545;
constexpr DWORD TOKEN_QUERY = 0x8;
constexpr DWORD TOKEN_ADJUST_PRIVILEGES = 0x20;
constexpr DWORD TOKEN_WRITE = 0x200E0;
constexpr DWORD SE_GROUP_ENABLED = 0x4;
// Such a group is listed in the token but counts only where access is denied. Finding the SID is
// therefore not enough to prove membership; the attributes matter too.
constexpr DWORD SE_GROUP_USE_FOR_DENY_ONLY = 0x10;
constexpr DWORD SE_PRIVILEGE_ENABLED = 0x2;

enum TOKEN_INFORMATION_CLASS { TokenGroups = 2 };

struct SID_AND_ATTRIBUTES {
    PSID Sid;
    DWORD Attributes;
};

// The array is declared with one element and runs on past the structure. With 64-bit pointers an
// element has 16 bytes and the array starts at 8, so three groups need 8 + 3 * 16 = 56 bytes, not
// sizeof.
struct TOKEN_GROUPS {
    DWORD GroupCount;
    SID_AND_ATTRIBUTES Groups[1];  // GroupCount of them
};

struct LUID {
    DWORD LowPart;
    LONG HighPart;
};

struct LUID_AND_ATTRIBUTES {
    LUID Luid;
    DWORD Attributes;
};

// Large enough as it stands for a single privilege, with PrivilegeCount 1.
struct TOKEN_PRIVILEGES {
    DWORD PrivilegeCount;
    LUID_AND_ATTRIBUTES Privileges[1];
};

// count says how many of the eight numbers belong to the SID. The administrators' group takes 2:
// SECURITY_BUILTIN_DOMAIN_RID, then DOMAIN_ALIAS_RID_ADMINS. The result is given back with
// FreeSid.
BOOL AllocateAndInitializeSid(SID_IDENTIFIER_AUTHORITY* authority, BYTE count, DWORD sub0,
                              DWORD sub1, DWORD sub2, DWORD sub3, DWORD sub4, DWORD sub5,
                              DWORD sub6, DWORD sub7, PSID* sid);
PVOID FreeSid(PSID sid);
// A PSID is a bare pointer, so == would compare addresses and miss equal SIDs stored in two
// places.
BOOL EqualSid(PSID first, PSID second);
BOOL CheckTokenMembership(HANDLE token, PSID sid, BOOL* is_member);
BOOL OpenThreadToken(HANDLE thread, DWORD access, BOOL as_self, HANDLE* token);
BOOL OpenProcessToken(HANDLE process, DWORD access, HANDLE* token);
// The size is not known beforehand, so the usual way is a first call that yields needed and a
// second with a buffer of that size.
BOOL GetTokenInformation(HANDLE token, TOKEN_INFORMATION_CLASS kind, LPVOID information, DWORD size,
                         PDWORD needed);
BOOL LookupPrivilegeValueA(LPCSTR computer, LPCSTR name, LUID* luid);
// On Windows this returns TRUE even when a privilege was not granted, and the last error is then
// ERROR_NOT_ALL_ASSIGNED. Check both.
BOOL AdjustTokenPrivileges(HANDLE token, BOOL disable_all, TOKEN_PRIVILEGES* wanted, DWORD size,
                           TOKEN_PRIVILEGES* previous, PDWORD needed);

// ---- Heap

constexpr DWORD HEAP_ZERO_MEMORY = 8;

HANDLE GetProcessHeap();
// Without HEAP_ZERO_MEMORY the contents are undefined. The block belongs to HeapFree, not to
// free() or delete.
LPVOID HeapAlloc(HANDLE heap, DWORD flags, SIZE_T size);
BOOL HeapFree(HANDLE heap, DWORD flags, LPVOID block);

// ---- Registry

using HKEY = struct REGISTRY_KEY_HANDLE*;
using REGSAM = DWORD;
// A fixed number and not a pointer to follow. Sign extension makes it 0xFFFFFFFF80000002 with
// 64-bit pointers.
#define HKEY_LOCAL_MACHINE (reinterpret_cast<HKEY>(intptr_t{-0x7FFF'FFFE}))

constexpr REGSAM KEY_QUERY_VALUE = 1;
// Contains the bit of KEY_QUERY_VALUE, so a key opened for reading can also be queried.
constexpr REGSAM KEY_READ = 0x20019;
constexpr REGSAM KEY_ALL_ACCESS = 0xF003F;
constexpr DWORD REG_SZ = 1;
constexpr DWORD REG_BINARY = 3;
constexpr DWORD REG_DWORD = 4;
// Several texts, each with its own zero, and one more zero after the last.
constexpr DWORD REG_MULTI_SZ = 7;
constexpr DWORD REG_RESOURCE_LIST = 8;

// The registry functions return the error itself instead of a BOOL, so 0 is success and a bare if
// on the result is true after a failure.
LSTATUS RegOpenKeyExA(HKEY key, LPCSTR path, DWORD options, REGSAM access, HKEY* result);
LSTATUS RegOpenKeyExW(HKEY key, LPCWSTR path, DWORD options, REGSAM access, HKEY* result);
// size goes in as the room in data and comes back as the length of the value, so it must be set
// again before each call.
LSTATUS RegQueryValueExA(HKEY key, LPCSTR name, LPDWORD reserved, LPDWORD type, LPBYTE data,
                         LPDWORD size);
// The size counts bytes here too: a text of 5 characters with its zero takes 12.
LSTATUS RegQueryValueExW(HKEY key, LPCWSTR name, LPDWORD reserved, LPDWORD type, LPBYTE data,
                         LPDWORD size);
// To list all keys, count index up from 0 until ERROR_NO_MORE_ITEMS. name_length is overwritten
// with the length of the name, so restore it for each index.
LSTATUS RegEnumKeyExA(HKEY key, DWORD index, LPSTR name, LPDWORD name_length, LPDWORD reserved,
                      LPSTR class_name, LPDWORD class_length, FILETIME* written);
LSTATUS RegEnumValueA(HKEY key, DWORD index, LPSTR name, LPDWORD name_length, LPDWORD reserved,
                      LPDWORD type, LPBYTE data, LPDWORD size);
LSTATUS RegCloseKey(HKEY key);

// ---- Text; both code pages are UTF-8 here

constexpr UINT CP_ACP = 0;
constexpr UINT CP_UTF8 = 65001;

// Sizes count units of the text they belong to, and the two differ: a character of 4 bytes in
// UTF-8 becomes 2 WCHARs. A length of -1 means up to and including the terminating zero.
int MultiByteToWideChar(UINT code_page, DWORD flags, LPCSTR text, int length, LPWSTR wide,
                        int wide_size);
int WideCharToMultiByte(UINT code_page, DWORD flags, LPCWSTR wide, int length, LPSTR text,
                        int text_size, LPCSTR default_character, BOOL* used_default);

// ---- Threads and time

using LPTHREAD_START_ROUTINE = DWORD (*)(LPVOID parameter);

constexpr DWORD INFINITE = 0xFFFF'FFFF;
// An ordinary number that a thread can also return, so an exit code of 259 does not prove that the
// thread still runs.
constexpr DWORD STILL_ACTIVE = 259;
constexpr DWORD WAIT_OBJECT_0 = 0;
constexpr DWORD WAIT_TIMEOUT = 258;
// The same bits as INFINITE, which is an argument of the wait while this is its result.
constexpr DWORD WAIT_FAILED = 0xFFFF'FFFF;

HANDLE GetCurrentProcess();
DWORD GetCurrentProcessId();
HANDLE GetCurrentThread();
// The routine may start before this call returns and may run long after it, so whatever parameter
// points to must be ready now and live long enough.
HANDLE CreateThread(SECURITY_ATTRIBUTES* security, SIZE_T stack_size,
                    LPTHREAD_START_ROUTINE routine, LPVOID parameter, DWORD flags, LPDWORD id);
BOOL GetExitCodeThread(HANDLE thread, LPDWORD exit_code);
// The thread goes no further than its next delay.
BOOL TerminateThread(HANDLE thread, DWORD exit_code);
// Named ones only, not owned at first. They keep other processes out, not other threads.
HANDLE CreateMutexA(SECURITY_ATTRIBUTES* security, BOOL owned, LPCSTR name);
BOOL ReleaseMutex(HANDLE mutex);
DWORD WaitForSingleObject(HANDLE thread_or_mutex, DWORD milliseconds);
void Sleep(DWORD milliseconds);
// One tick is 100 ns: a difference of 25,000 ticks is 2.5 ms. Single counts mean nothing, only
// differences do.
BOOL QueryPerformanceCounter(LARGE_INTEGER* count);
BOOL QueryPerformanceFrequency(LARGE_INTEGER* frequency);  // 10 MHz

// Answers the new value: 5 becomes 6 and 6 is returned.
inline LONG InterlockedIncrement(volatile LONG* value) {
    return __atomic_add_fetch(value, 1, __ATOMIC_SEQ_CST);
}
// Also answers the new value, so exactly one thread sees 0 when a count of users runs out.
inline LONG InterlockedDecrement(volatile LONG* value) {
    return __atomic_sub_fetch(value, 1, __ATOMIC_SEQ_CST);
}
// Answers the old value, unlike the two above: adding 3 to 5 stores 8 and returns 5.
inline LONG InterlockedExchangeAdd(volatile LONG* value, LONG addend) {
    return __atomic_fetch_add(value, addend, __ATOMIC_SEQ_CST);
}
inline LONG InterlockedExchange(volatile LONG* value, LONG replacement) {
    return __atomic_exchange_n(value, replacement, __ATOMIC_SEQ_CST);
}
// Answers the value found, whether or not it was replaced. The exchange took place exactly when
// the answer equals the expected argument.
inline LONG InterlockedCompareExchange(volatile LONG* value, LONG replacement, LONG expected) {
    // On a mismatch the builtin writes the value it found into expected; on a match the two are
    // equal already. The false asks for the strong form, as a weak one may fail on a match and the
    // answer would then look like success.
    __atomic_compare_exchange_n(value, &expected, replacement, false, __ATOMIC_SEQ_CST,
                                __ATOMIC_SEQ_CST);
    return expected;
}

// ---- The system

constexpr DWORD VER_PLATFORM_WIN32_WINDOWS = 1;
constexpr DWORD VER_PLATFORM_WIN32_NT = 2;
constexpr WORD PROCESSOR_ARCHITECTURE_IA64 = 6;
constexpr WORD PROCESSOR_ARCHITECTURE_AMD64 = 9;
constexpr WORD PROCESSOR_ARCHITECTURE_IA32_ON_WIN64 = 10;
constexpr UINT EWX_REBOOT = 2;

struct OSVERSIONINFOA {
    // On Windows the caller sets this to the size of the structure before the call, as with
    // dwLength in MEMORYSTATUSEX.
    DWORD dwOSVersionInfoSize;
    DWORD dwMajorVersion;
    DWORD dwMinorVersion;
    DWORD dwBuildNumber;
    DWORD dwPlatformId;
    CHAR szCSDVersion[128];
};

// Has fewer fields than on Windows, so go by the names and not by offsets or the size.
struct SYSTEM_INFO {
    WORD wProcessorArchitecture;
    DWORD dwPageSize;
    DWORD dwNumberOfProcessors;
};

struct MEMORYSTATUSEX {
    DWORD dwLength;
    DWORD dwMemoryLoad;
    DWORDLONG ullTotalPhys;
    DWORDLONG ullAvailPhys;
    // Keeps the structure at 64 bytes, its size on Windows: 4 + 4 + 8 + 8 + 40.
    DWORDLONG Unused[5];
};

// The values are fixed by the interface and have gaps, so they must stay written out.
enum LOGICAL_PROCESSOR_RELATIONSHIP {
    RelationProcessorCore = 0,
    RelationProcessorPackage = 3,
};

struct SYSTEM_LOGICAL_PROCESSOR_INFORMATION {
    // One bit for each logical processor of the core or package: a core with mask 0x3 runs two of
    // them.
    ULONG_PTR ProcessorMask;
    LOGICAL_PROCESSOR_RELATIONSHIP Relationship;
    ULONGLONG Reserved[2];
};

BOOL GetVersionExA(OSVERSIONINFOA* version);
void GetSystemInfo(SYSTEM_INFO* information);
BOOL GlobalMemoryStatusEx(MEMORYSTATUSEX* status);
// size is in bytes, both ways. Divide it by the size of a record to get their number.
BOOL GetLogicalProcessorInformation(SYSTEM_LOGICAL_PROCESSOR_INFORMATION* records, PDWORD size);
// Returns the full size of the table even when the buffer is null or too small, and 0 on failure.
// Data are valid only if the answer is not above size.
UINT GetSystemFirmwareTable(DWORD provider, DWORD table, PVOID buffer, DWORD size);
DWORD GetEnvironmentVariableA(LPCSTR name, LPSTR buffer, DWORD size);
void OutputDebugStringA(LPCSTR text);
BOOL ExitWindowsEx(UINT flags, DWORD reason);

// ---- The console, whose buffer has 80 x 50 cells and no other size

using SHORT = int16_t;

// The negative number wraps to 0xFFFFFFF6, as the parameter of GetStdHandle is unsigned.
constexpr DWORD STD_INPUT_HANDLE = static_cast<DWORD>(-10);
constexpr DWORD STD_OUTPUT_HANDLE = static_cast<DWORD>(-11);
constexpr DWORD ENABLE_LINE_INPUT = 2;
constexpr DWORD ENABLE_ECHO_INPUT = 4;
// The same bit as ENABLE_LINE_INPUT. Which one is meant depends on whether the mode is that of the
// input or the output.
constexpr DWORD ENABLE_WRAP_AT_EOL_OUTPUT = 2;
#define SIGBREAK 21  // on Windows it comes with <csignal>

// Counted from 0, so the buffer's 80 x 50 cells run from 0, 0 to 79, 49. As a size the same type
// holds 80 and 50.
struct COORD {
    SHORT X;
    SHORT Y;
};

// Right and Bottom belong to the rectangle: the full width is Left 0 and Right 79, and the width
// is Right - Left + 1.
struct SMALL_RECT {
    SHORT Left;
    SHORT Top;
    SHORT Right;
    SHORT Bottom;
};

struct CONSOLE_SCREEN_BUFFER_INFO {
    COORD dwSize;
    COORD dwCursorPosition;
    WORD wAttributes;
    SMALL_RECT srWindow;
    COORD dwMaximumWindowSize;
};

struct CONSOLE_CURSOR_INFO {
    DWORD dwSize;
    BOOL bVisible;
};

HANDLE GetStdHandle(DWORD which);
BOOL GetConsoleMode(HANDLE console, LPDWORD mode);
// Replaces the whole mode, so read the old one with GetConsoleMode, change single bits and keep it
// for restoring.
BOOL SetConsoleMode(HANDLE console, DWORD mode);
BOOL GetConsoleScreenBufferInfo(HANDLE output, CONSOLE_SCREEN_BUFFER_INFO* information);
BOOL SetConsoleScreenBufferSize(HANDLE output, COORD size);
// Absolute windows only, at the top left corner and of the full width.
BOOL SetConsoleWindowInfo(HANDLE output, BOOL absolute, const SMALL_RECT* window);
BOOL SetConsoleTextAttribute(HANDLE output, WORD attribute);
BOOL SetConsoleCursorPosition(HANDLE output, COORD position);
BOOL GetConsoleCursorInfo(HANDLE output, CONSOLE_CURSOR_INFO* cursor);
BOOL SetConsoleCursorInfo(HANDLE output, const CONSOLE_CURSOR_INFO* cursor);
// The run continues on the next row, so a length of 4000 from 0, 0 covers the whole buffer.
BOOL FillConsoleOutputCharacterA(HANDLE output, CHAR character, DWORD length, COORD start,
                                 LPDWORD written);
BOOL WriteConsoleA(HANDLE output, LPCVOID text, DWORD length, LPDWORD written, LPVOID reserved);

// ---- Finding files

constexpr LONG ERROR_PATH_NOT_FOUND = 3;
// The normal end of a search by FindNextFileA. Another last error means that the search failed.
constexpr LONG ERROR_NO_MORE_FILES = 18;
constexpr DWORD FILE_ATTRIBUTE_DIRECTORY = 0x10;

struct WIN32_FIND_DATAA {
    DWORD dwFileAttributes;
    CHAR cFileName[MAX_PATH];
};

// The pattern is a directory, a separator and "*".
HANDLE FindFirstFileA(LPCSTR pattern, WIN32_FIND_DATAA* data);
// Goes on after the entry that FindFirstFileA has already delivered, so use that one before the
// first call.
BOOL FindNextFileA(HANDLE find, WIN32_FIND_DATAA* data);
BOOL FindClose(HANDLE find);
