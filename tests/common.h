// The precompiled header of the tests; see engine/common.h.
#pragma once

#include <gtest/gtest.h>

#include "client/common.h"
#include "tests/test_app.h"
