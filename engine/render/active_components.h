// A list of all running components of one class, for code that goes through them in each frame.
#pragma once

#include <vector>

namespace engine {

template <class T>
class ActiveComponents {
public:
    static const std::vector<T*>& All() { return all_; }
    static void Add(T* component) { all_.push_back(component); }
    static void Remove(T* component) { std::erase(all_, component); }

private:
    static inline std::vector<T*> all_;
};

}  // namespace engine
