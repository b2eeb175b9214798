#include "program.h"

#ifdef _WIN32
// The compiler's start-up code would take /? for a file name with a wildcard.
extern "C" {
int _dowildcard = 0;
}
#endif

int main(int count, char** arguments) { return ZmuRun(count, arguments); }
