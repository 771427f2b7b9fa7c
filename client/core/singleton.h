// One instance for the process, made when it is first asked for:
//
//     class MyInfo : public Singleton<MyInfo> { ... };      MyInfo::Instance().UKey
#pragma once

#include "engine/core/process_state.h"

template <class T>
class Singleton : public engine::Object {
public:
    static T& Instance() { return engine::ProcessState::Of<T>(); }
};
