// The current directory, and new directories.
#pragma once

char* _getcwd(char* buffer, int size);  // null when the path does not fit
int _chdir(const char* path);           // these two answer 0, or -1
int _mkdir(const char* path);
