#pragma once

// A growable array that grows by steps of its own choice.

#include <cstddef>
#include <vector>

namespace vireo {

template<class T>
class Vector {
public:
    using Iterator = typename std::vector<T>::iterator;

    Vector(size_t capacity, size_t step) : step_(step) { elements_.reserve(capacity); }

    void push_back(const T& element) {
        if (elements_.size() == elements_.capacity()) elements_.reserve(elements_.size() + step_);
        elements_.push_back(element);
    }
    Iterator erase(Iterator position) { return elements_.erase(position); } // the element behind it, or `end`
    void clear() { elements_.clear(); }

    Iterator begin() { return elements_.begin(); }
    Iterator end() { return elements_.end(); }
    size_t size() const { return elements_.size(); }
    bool empty() const { return elements_.empty(); }
    T& operator[](size_t index) { return elements_[index]; }

private:
    size_t step_;
    std::vector<T> elements_;
};

} // namespace vireo
