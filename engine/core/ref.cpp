/*
 * Names the type in the error for a missing object, and ends an object's link with its control_ on
 * destruction.
 */
#include "engine/core/ref.h"

#include <cxxabi.h>

#include <cstdlib>

namespace engine {

MissingObject::MissingObject(const std::type_info& type)
    : std::runtime_error("missing object: " + NameOf(type)) {}

std::string MissingObject::NameOf(const std::type_info& type) {
    // The demangled name is allocated with malloc, so free releases it; null means failure.
    const std::unique_ptr<char, void (*)(void*)> name(
        abi::__cxa_demangle(type.name(), nullptr, nullptr, nullptr), std::free);
    return name ? name.get() : type.name();
}

void ThrowMissing(const std::type_info& type) { throw MissingObject(type); }

Object::~Object() {
    MarkDestroyed();
    Release(control_);
}

}  // namespace engine
