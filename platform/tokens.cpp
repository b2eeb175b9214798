#include "platform/tokens.h"

#include <strings.h>

#include <algorithm>
#include <cstring>
#include <new>
#include <vector>

#include "machine/bus/memory.h"
#include "machine/machine.h"
#include "platform/handles.h"

namespace {

constexpr BYTE kMostSubAuthorities = 8;
constexpr LUID kShutdownPrivilege = {19, 0};

struct SID {
    BYTE Revision;
    BYTE Count;
    SID_IDENTIFIER_AUTHORITY Authority;
    DWORD SubAuthorities[kMostSubAuthorities];  // 0 from Count on
};

struct GROUP {
    SID Sid;
    DWORD Attributes;
};

GROUP BuiltInGroup(DWORD number, DWORD attributes) {
    return {{1, 2, SECURITY_NT_AUTHORITY, {SECURITY_BUILTIN_DOMAIN_RID, number}}, attributes};
}

std::vector<GROUP> GroupsOfUser() {
    constexpr DWORD kMandatory = 0x1;
    constexpr DWORD kEnabled = kMandatory | SE_GROUP_ENABLED;
    std::vector<GROUP> groups = {BuiltInGroup(DOMAIN_ALIAS_RID_USERS, kEnabled)};
    const MACHINE_USER user = MachineSystem().User;
    if (user == MACHINE_USER::ORDINARY) return groups;
    const bool elevated = user == MACHINE_USER::ADMINISTRATOR;
    groups.push_back(
        BuiltInGroup(DOMAIN_ALIAS_RID_ADMINS, elevated ? kEnabled : SE_GROUP_USE_FOR_DENY_ONLY));
    return groups;
}

BOOL OpenToken(DWORD access, HANDLE* token) {
    *token = PlatformNewHandle(std::make_shared<PLATFORM_TOKEN>(access));
    return TRUE;
}

bool Allows(HANDLE handle, DWORD access) {
    const auto token = PlatformObject<PLATFORM_TOKEN>(handle);
    return token && ((token->Access & access) == access || PlatformFail(ERROR_ACCESS_DENIED));
}

}  // namespace

BOOL AllocateAndInitializeSid(SID_IDENTIFIER_AUTHORITY* authority, BYTE count, DWORD sub0,
                              DWORD sub1, DWORD sub2, DWORD sub3, DWORD sub4, DWORD sub5,
                              DWORD sub6, DWORD sub7, PSID* sid) {
    if (PlatformRefuses(__func__)) return FALSE;
    if (count > kMostSubAuthorities) return PlatformFail(ERROR_INVALID_PARAMETER);
    void* block = MachineAllocate(sizeof(SID), true);
    if (block == nullptr) return PlatformFail(ERROR_NOT_ENOUGH_MEMORY);
    const DWORD given[] = {sub0, sub1, sub2, sub3, sub4, sub5, sub6, sub7};
    SID* made = new (block) SID{1, count, *authority, {}};
    std::copy_n(given, count, made->SubAuthorities);
    *sid = made;
    return TRUE;
}

PVOID FreeSid(PSID sid) {
    MachineFree(sid);
    return nullptr;
}

BOOL EqualSid(PSID first, PSID second) { return std::memcmp(first, second, sizeof(SID)) == 0; }

BOOL CheckTokenMembership(HANDLE token, PSID sid, BOOL* is_member) {
    if (PlatformRefuses(__func__)) return FALSE;
    if (token != nullptr && !Allows(token, TOKEN_QUERY)) return FALSE;
    *is_member = std::ranges::any_of(GroupsOfUser(), [&](GROUP group) {
        return EqualSid(&group.Sid, sid) && (group.Attributes & SE_GROUP_ENABLED) != 0;
    });
    return TRUE;
}

BOOL OpenThreadToken(HANDLE thread, DWORD access, BOOL as_self, HANDLE* token) {
    if (PlatformRefuses(__func__)) return FALSE;
    if (thread != GetCurrentThread()) return PlatformFail(ERROR_INVALID_HANDLE);
    if (!MachineSystem().ThreadHasToken) return PlatformFail(ERROR_NO_TOKEN);
    return OpenToken(access, token);
}

BOOL OpenProcessToken(HANDLE process, DWORD access, HANDLE* token) {
    if (PlatformRefuses(__func__)) return FALSE;
    if (process != GetCurrentProcess()) return PlatformFail(ERROR_INVALID_HANDLE);
    return OpenToken(access, token);
}

// The identifiers lie behind the list, in the caller's buffer.
BOOL GetTokenInformation(HANDLE token, TOKEN_INFORMATION_CLASS kind, LPVOID information, DWORD size,
                         PDWORD needed) {
    if (PlatformRefuses(__func__) || !Allows(token, TOKEN_QUERY)) return FALSE;
    if (kind != TokenGroups) return PlatformFail(ERROR_INVALID_PARAMETER);
    const std::vector<GROUP> groups = GroupsOfUser();
    const size_t list_offset = offsetof(TOKEN_GROUPS, Groups);
    const size_t sids_offset = list_offset + groups.size() * sizeof(SID_AND_ATTRIBUTES);
    *needed = sids_offset + groups.size() * sizeof(SID);
    if (information == nullptr || size < *needed) return PlatformFail(ERROR_INSUFFICIENT_BUFFER);

    auto* bytes = static_cast<BYTE*>(information);
    auto* list = reinterpret_cast<SID_AND_ATTRIBUTES*>(bytes + list_offset);
    auto* sids = reinterpret_cast<SID*>(bytes + sids_offset);
    static_cast<TOKEN_GROUPS*>(information)->GroupCount = groups.size();
    for (size_t i = 0; i < groups.size(); ++i) {
        sids[i] = groups[i].Sid;
        list[i] = {&sids[i], groups[i].Attributes};
    }
    return TRUE;
}

BOOL LookupPrivilegeValueA(LPCSTR computer, LPCSTR name, LUID* luid) {
    if (PlatformRefuses(__func__)) return FALSE;
    if (strcasecmp(name, "SeShutdownPrivilege") != 0) return PlatformFail(ERROR_NO_SUCH_PRIVILEGE);
    *luid = kShutdownPrivilege;
    return TRUE;
}

// Succeeds also for a privilege that the user lacks; the last error tells.
BOOL AdjustTokenPrivileges(HANDLE token, BOOL disable_all, TOKEN_PRIVILEGES* wanted, DWORD size,
                           TOKEN_PRIVILEGES* previous, PDWORD needed) {
    if (PlatformRefuses(__func__) || !Allows(token, TOKEN_ADJUST_PRIVILEGES)) return FALSE;
    if (previous != nullptr) return PlatformFail(ERROR_NOT_SUPPORTED);
    SetLastError(ERROR_SUCCESS);
    if (disable_all) {
        MachineSystem().ShutdownPrivilege = false;
        return TRUE;
    }
    const LUID_AND_ATTRIBUTES* privileges = wanted->Privileges;
    for (DWORD i = 0; i < wanted->PrivilegeCount; ++i) {
        if (std::memcmp(&privileges[i].Luid, &kShutdownPrivilege, sizeof(LUID)) != 0) {
            SetLastError(ERROR_NOT_ALL_ASSIGNED);
            continue;
        }
        MachineSystem().ShutdownPrivilege = (privileges[i].Attributes & SE_PRIVILEGE_ENABLED) != 0;
    }
    return TRUE;
}
