#include "rof/keyboard.h"

#include <conio.h>

#include <cstdio>
#include <cstdlib>

#include "vek/os.h"
#include "windows/drawing.h"

namespace {

constexpr int kExtendedPrefix = 0xE0;  // or 0
constexpr uint32_t kPlaybackPauseMs = 200;

enum FILE_USE { NONE, RECORDING, PLAYBACK };

ROF_HOT_KEY g_hot_keys[25];
std::FILE* g_file;
FILE_USE g_file_use = NONE;

bool IsF1(const ROF_KEY& key) { return key.Code == ROF_KEY_F1 && key.Ordinary == 0; }

// Ends also when the handler leaves by an exception.
struct HANDLER_RUN {
    bool& Running;
    ~HANDLER_RUN() { Running = false; }
};

// True: it is a hot key, with or without a handler. While the handler runs, which may read keys
// itself, the key is one like any other; else, held down, it would open help pages without end.
// `key` is a copy, since the handler may read into the caller's.
bool FireHotKey(ROF_KEY key) {
    static bool running[UINT8_MAX + 1];
    if (key.Code == 0 || key.Ordinary != 0 || running[key.Code]) return false;
    for (const ROF_HOT_KEY& entry : g_hot_keys) {
        if (static_cast<uint8_t>(entry.Code) != key.Code) continue;
        if (entry.Handler == nullptr) return true;
        running[key.Code] = true;
        const HANDLER_RUN run{running[key.Code]};
        entry.Handler(entry.Context);
        return true;
    }
    return false;
}

ROF_STATUS HoldFile(const char* path, FILE_USE use) {
    std::FILE* file = path != nullptr ? std::fopen(path, use == RECORDING ? "w" : "r") : nullptr;
    if (file == nullptr) return VEK_INVALID_PARAMETER;
    (void)RofStopKeyRecording();
    g_file = file;
    g_file_use = use;
    return VEK_SUCCESS;
}

bool ReadNumber(int32_t* value) {
    char word[32];
    if (std::fscanf(g_file, "%31s", word) != 1) return false;
    char* end = nullptr;
    *value = static_cast<int32_t>(std::strtoll(word, &end, 10));
    return end != word;
}

}  // namespace

ROF_STATUS RofReadKey(ROF_KEY* key) {
    if (key == nullptr) return VEK_SUCCESS;
    const int first = _getch();
    if (first == 0 || first == kExtendedPrefix) {
        *key = {static_cast<uint8_t>(_getch()), 0};
    } else {
        *key = {static_cast<uint8_t>(first), first != ROF_KEY_ESC};
    }
    return VEK_SUCCESS;
}

ROF_STATUS RofReadKeyIfAny(ROF_KEY* key) {
    if (key == nullptr) return RofReport(ROF_NO_KEYSTROKE);
    *key = {};
    return _kbhit() ? RofReadKey(key) : RofReport(ROF_NO_KEYSTROKE);
}

ROF_STATUS RofGetKey(ROF_KEY* key) {
    ROF_KEY unwanted;
    if (key == nullptr) key = &unwanted;
    for (;;) {
        if (g_file_use == PLAYBACK) {
            if (RofReadPlaybackKey(key) != VEK_SUCCESS) continue;
        } else {
            (void)RofReadKey(key);
            if (g_file_use == RECORDING && IsF1(*key)) return RofStopKeyRecording();
            if (g_file_use == RECORDING) (void)RofRecordKey(key);
        }
        if (!FireHotKey(*key)) return VEK_SUCCESS;
    }
}

ROF_STATUS RofPollKey(ROF_KEY* key) {
    ROF_STATUS status = RofReadKeyIfAny(key);
    if (status == VEK_SUCCESS && IsF1(*key)) (void)RofStopKeyRecording();
    if (g_file_use == PLAYBACK) status = RofReadPlaybackKey(key);
    if (status == VEK_SUCCESS) FireHotKey(*key);
    return status;
}

ROF_STATUS RofRegisterHotKey(char code, ROF_HOT_KEY_HANDLER* handler, void* context) {
    for (ROF_HOT_KEY& entry : g_hot_keys) {
        if (entry.Code != 0 && entry.Code != code) continue;
        entry = {code, handler, context};
        return VEK_SUCCESS;
    }
    return RofReport(ROF_OUT_OF_RANGE);
}

ROF_STATUS RofUnregisterHotKey(char code) {
    for (ROF_HOT_KEY& entry : g_hot_keys) {
        if (entry.Code != code) continue;
        entry = {};
        return VEK_SUCCESS;
    }
    return RofReport(ROF_OUT_OF_RANGE);
}

ROF_STATUS RofStartKeyRecording(const char* path) { return HoldFile(path, RECORDING); }

ROF_STATUS RofStartKeyPlayback(const char* path) { return HoldFile(path, PLAYBACK); }

ROF_STATUS RofStopKeyRecording() {
    if (g_file != nullptr) std::fclose(g_file);
    g_file = nullptr;
    g_file_use = NONE;
    return VEK_SUCCESS;
}

ROF_STATUS RofRecordKey(const ROF_KEY* key) {
    if (g_file == nullptr || key == nullptr) return VEK_INVALID_PARAMETER;
    std::fprintf(g_file, "%d\n", key->Ordinary * 256 + key->Code);
    std::fflush(g_file);  // the same file may be opened anew before this one is closed
    return VEK_SUCCESS;
}

ROF_STATUS RofReadPlaybackKey(ROF_KEY* key) {
    if (g_file == nullptr || key == nullptr) return RofReport(ROF_NO_KEYSTROKE);
    int32_t value = 0;
    const bool is_number = ReadNumber(&value);
    if (value != 0) {
        *key = {static_cast<uint8_t>(value), static_cast<uint8_t>(value / 256)};
        VekDelayMilliseconds(kPlaybackPauseMs);
    }
    if (!is_number || std::feof(g_file)) (void)RofStopKeyRecording();
    return value != 0 ? VEK_SUCCESS : RofReport(ROF_NO_KEYSTROKE);
}
