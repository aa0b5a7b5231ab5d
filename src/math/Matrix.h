#pragma once

#include <algorithm>

#include "platform/Allocator.h"
#include "platform/PODArray.h"

namespace qeva::math {

/// A dense matrix of floats, or of band vectors, whose size is known only at run time. Elements lie
/// column by column at a 16-byte boundary: (i, j) is data()[j × rows() + i].
template <typename T>
class Matrix {
public:
    /// 0 × 0.
    Matrix() = default;
    /// The elements are not initialised.
    Matrix(size_t rows, size_t cols) { resize(rows, cols); }
    /// Converts each element: a float becomes a band vector that holds it in every band.
    template <typename U>
    explicit Matrix(const Matrix<U>& other) : Matrix(other.rows(), other.cols()) {
        std::copy_n(other.data(), other.size(), data());
    }

    /// New elements are not initialised.
    void resize(size_t rows, size_t cols) { columns_.resize(cols, rows); }

    size_t rows() const { return columns_.extent(1); }
    size_t cols() const { return columns_.extent(0); }
    size_t size() const { return columns_.size(); }
    bool isEmpty() const { return size() == 0; }

    T& operator()(size_t i, size_t j) { return column(j)[i]; }
    const T& operator()(size_t i, size_t j) const { return column(j)[i]; }
    T* column(size_t j) { return columns_.row(j); }
    const T* column(size_t j) const { return columns_.row(j); }
    T* data() { return columns_.data(); }
    const T* data() const { return columns_.data(); }

    Matrix transpose() const {
        Matrix result(cols(), rows());
        for (size_t j = 0; j < cols(); ++j)
            for (size_t i = 0; i < rows(); ++i) result(j, i) = (*this)(i, j);
        return result;
    }

    /// Empty when the inner dimensions differ.
    Matrix operator*(const Matrix& b) const {
        if (cols() != b.rows()) return {};
        Matrix product(rows(), b.cols());
        // Each element sums its products in order, but a whole column advances together, so that
        // memory is read in one go and several rows share a register.
        for (size_t j = 0; j < b.cols(); ++j) {
            T* sums = product.column(j);
            std::fill_n(sums, rows(), T(0.0f));
            for (size_t k = 0; k < cols(); ++k) {
                const T* factors = column(k);
                const T factor = b(k, j);
                for (size_t i = 0; i < rows(); ++i) sums[i] = sums[i] + factors[i] * factor;
            }
        }
        return product;
    }

private:
    PODArray<T, 2, size_t, AlignedAllocator<16>> columns_;
};

} // namespace qeva::math
