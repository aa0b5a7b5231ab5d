#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <fstream>
#include <sstream>
#include <string>

/// A file on the disk for as long as this exists. Other runs of the tests have names of their own.
class TemporaryFile {
public:
    explicit TemporaryFile(const std::string& bytes = "") {
        std::ofstream(name_, std::ios::binary) << bytes;
    }
    ~TemporaryFile() { std::remove(path()); }
    TemporaryFile(const TemporaryFile&) = delete;
    TemporaryFile& operator=(const TemporaryFile&) = delete;

    const char* path() const { return name_.c_str(); }
    std::string bytes() const {
        return (std::ostringstream() << std::ifstream(name_, std::ios::binary).rdbuf()).str();
    }

private:
    static inline std::atomic<int> count_ = 0;

    const std::string name_ =
        testing::TempDir() + "halvet-" + std::to_string(getpid()) + "-" + std::to_string(++count_);
};
