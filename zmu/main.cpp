#include "program.h"

int main(int count, char** arguments) { return ZmuRun(count, arguments); }
