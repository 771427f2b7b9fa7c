// Base class of singletons. The instance is created at the first call of Instance(), and deleted when the
// global objects are destroyed.
//
//     class MyInfo : public Singleton<MyInfo> { ... };      MyInfo::Instance().UKey
#pragma once

#include "engine/core/global_objects.h"

template <class T>
class Singleton : public engine::Object {
public:
    static T& Instance() { return engine::GlobalObjects::Get<T>(); }
};
