// Everybody of a class who is running, for those who go through all of them in each frame.
#pragma once

#include <vector>

namespace engine {

template <class T>
class ActiveList {
public:
    static const std::vector<T*>& All() { return all_; }
    static void Add(T* who) { all_.push_back(who); }
    static void Remove(T* who) { std::erase(all_, who); }

private:
    static inline std::vector<T*> all_;
};

}  // namespace engine
