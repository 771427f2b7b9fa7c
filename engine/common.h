// The precompiled header: headers that most files include, compiled only once. Each file still has to include
// what it uses, so that it also compiles without this header.
#pragma once

#include <algorithm>
#include <array>
#include <charconv>
#include <chrono>
#include <cmath>
#include <coroutine>
#include <cstdint>
#include <cstring>
#include <deque>
#include <filesystem>
#include <functional>
#include <future>
#include <glm/geometric.hpp>
#include <glm/gtc/quaternion.hpp>
#include <glm/matrix.hpp>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <glm/vec4.hpp>
#include <map>
#include <memory>
#include <optional>
#include <random>
#include <set>
#include <span>
#include <sstream>
#include <stdexcept>
#include <string>
#include <string_view>
#include <tuple>
#include <unordered_map>
#include <utility>
#include <variant>
#include <vector>

#include "engine/core/coroutine.h"
#include "engine/core/fields.h"
#include "engine/core/maths.h"
#include "engine/core/ref.h"
#include "engine/core/signal.h"
#include "engine/scene/class_info.h"
#include "engine/scene/component.h"
#include "engine/scene/scene_object.h"
