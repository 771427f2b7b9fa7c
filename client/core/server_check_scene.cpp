// The scene that shows while the servers are closed for maintenance. Its button tries to log in again.
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "engine/scene/class_info.h"

class ServerCheckScene : public engine::Component {
public:
    void TryAgain() { Define::QivClient()->ReturnToLogin(); }
    HAS_FIELDS(ServerCheckScene)
};

FIELDS(ServerCheckScene, void)
METHODS(ServerCheckScene, TryAgain)
REGISTER_COMPONENT(ServerCheckScene)
