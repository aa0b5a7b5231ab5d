#pragma once

namespace QevHQ {

/// What the voice renderer's operations return. The C interface hands the numbers on.
enum Status : int {
    kSuccess = 0,
    kInvalidParameter = 2001,
    kNotInitialised = 2005,
    kOperationFailed = 2018,
};

} // namespace QevHQ
