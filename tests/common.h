// What nearly every test reads, compiled once; see engine/common.h.
#pragma once

#include <gtest/gtest.h>

#include "client/common.h"
#include "tests/test_app.h"
