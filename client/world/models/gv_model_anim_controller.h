// Which animation state shows what a player does.
#pragma once

struct GVModelAnimController {
    static void Init();
};
