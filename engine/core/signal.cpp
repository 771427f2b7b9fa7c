/*
 * Compiles the members of both templates for an empty argument list.
 */
#include "engine/core/signal.h"

namespace engine {

template class Handler<>;
template class Signal<>;

}  // namespace engine
