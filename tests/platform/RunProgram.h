#pragma once

#include <sys/wait.h>

#include <cstdlib>
#include <iomanip>
#include <sstream>
#include <string>
#include <vector>

/// Runs a program with its arguments, and returns its exit status. What it prints to the standard
/// output isn't shown.
inline int runProgram(const std::vector<std::string>& command) {
    std::ostringstream line;
    for (const std::string& word : command) line << std::quoted(word) << ' ';
    return WEXITSTATUS(std::system((line.str() + "> /dev/null").c_str()));
}
