#include "client/core/qiv_log.h"

#include "engine/core/log.h"

void QivLog::Log(const std::string& text) { engine::Log("[Info] " + text); }
void QivLog::LogWarning(const std::string& text) { engine::Log("warning: [Info] " + text); }
void QivLog::LogError(const std::string& text) { engine::Log("error: [Info] " + text); }
