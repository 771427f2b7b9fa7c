// What nearly every file reads, compiled once. Files still include what they use: nothing may lean on this one.
#pragma once

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <coroutine>
#include <cstdint>
#include <cstring>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <tuple>
#include <unordered_map>
#include <utility>
#include <variant>
#include <vector>

#include <glm/geometric.hpp>
#include <glm/gtc/quaternion.hpp>
#include <glm/matrix.hpp>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <glm/vec4.hpp>

#include "engine/core/fields.h"
#include "engine/core/maths.h"
#include "engine/core/ref.h"
#include "engine/core/routine.h"
#include "engine/core/signal.h"
#include "engine/scene/class_info.h"
#include "engine/scene/component.h"
#include "engine/scene/scene_object.h"
