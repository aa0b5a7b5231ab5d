#pragma once

#include <cstdio>
#include <stdexcept>
#include <string>

/// Writes a built-in table as it lies in memory. Throws when it can't.
template <typename Table>
void writeTable(const char* path, const Table& table) {
    std::FILE* const output = std::fopen(path, "wb");
    const bool written = output && std::fwrite(&table, sizeof table, 1, output) == 1;
    if (!output || std::fclose(output) != 0 || !written)
        throw std::runtime_error(std::string("Can't write ") + path);
}
