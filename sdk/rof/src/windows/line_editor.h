// What the line editor shares with the buttons.
#pragma once
#include "rof/keyboard.h"

// The result that a key stands for; false for a key without one.
bool RofGetKeyResult(const ROF_KEY& key, ROF_EDIT_RESULT* result);
