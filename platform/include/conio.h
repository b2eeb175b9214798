// The keyboard without buffer and echo. An extended key is two bytes, of which the first is 0 or
// 0xE0.
#pragma once

int _getch();
int _kbhit();
