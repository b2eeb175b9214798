#include "rof/screen_events.h"

namespace {

uint16_t pending_event;

}  // namespace

uint16_t RofGetPendingEvent() { return pending_event; }
void RofSetPendingEvent(uint16_t event) { pending_event = event; }

void RofOnEscEvent(ROF_CONTROL* control) { pending_event = ROF_EVENT_ESC; }
void RofOnF5Button(ROF_CONTROL* control) { pending_event = RofKeyEvent(ROF_EDIT_F5); }
void RofOnF6Button(ROF_CONTROL* control) { pending_event = RofKeyEvent(ROF_EDIT_F6); }
void RofOnF7Button(ROF_CONTROL* control) { pending_event = RofKeyEvent(ROF_EDIT_F7); }
void RofOnPageDownButton(ROF_CONTROL* control) { pending_event = RofKeyEvent(ROF_EDIT_PAGE_DOWN); }
void RofOnPageUpButton(ROF_CONTROL* control) { pending_event = RofKeyEvent(ROF_EDIT_PAGE_UP); }
void RofOnExitEvent(ROF_CONTROL* control) { pending_event = ROF_EVENT_EXIT; }

void RofOnFunctionKeyEvent(ROF_CONTROL* control, ROF_EDIT_RESULT key) {
    pending_event = RofKeyEvent(key);
}

void RofOnScreenKeyButton(ROF_CONTROL* control) {
    const auto* key = static_cast<const ROF_SCREEN_KEY*>(control->UserPointer);
    if (key != nullptr) pending_event = RofKeyEvent(key->Key);
}

void RofOnRowFunctionKey(ROF_CONTROL* control, ROF_EDIT_RESULT key) {
    pending_event = RofRowKeyEvent(key);
}
