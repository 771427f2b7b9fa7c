// Base class of singletons. The instance is created at the first call of Instance(), and deleted when the
// process state is reset.
//
//     class MyInfo : public Singleton<MyInfo> { ... };      MyInfo::Instance().UKey
#pragma once

#include "engine/core/process_state.h"

template <class T>
class Singleton : public engine::Object {
public:
    static T& Instance() { return engine::ProcessState::Get<T>(); }
};
