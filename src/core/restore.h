// A variable that has its value back at the end of the block, however that is left.
#pragma once

namespace qorvun {

template <class T>
class Restore {
public:
    explicit Restore(T& variable) : variable_(variable), value_(variable) {}
    ~Restore() { variable_ = value_; }
    Restore(const Restore&) = delete;
    Restore& operator=(const Restore&) = delete;

private:
    T& variable_;
    T value_;
};

}  // namespace qorvun
