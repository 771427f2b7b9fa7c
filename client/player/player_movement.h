// The local player's feet: running, jumping, falling, climbing and ducking.
//
// This is client-side prediction: he moves at once, and the others are told where he is.
#pragma once

#include <glm/gtc/quaternion.hpp>
#include <glm/vec3.hpp>

class GamePlayer;
class GamePlayerObject;
struct WEAPONINFO;

enum MOVE_TYPE : int { MOVETYPE_RUN, MOVETYPE_WALK, MOVETYPE_DUCKWALK, MOVETYPE_DASH, MOVETYPE_DASHOUT };
enum PLAYER_IN_AIR_STATE : int {
    PLAYER_INAIR_NONE_STATE,
    PLAYER_JUMP_STATE,      // rising
    PLAYER_JUMPFALL_STATE,  // falling after a jump
    PLAYER_FALL_STATE       // falling without one
};
enum PLAYER_LADDER_STATE : int {
    PLAYER_LADDER_NONE_STATE,
    PLAYER_LADDER_IN_TRIGGER_STATE,
    PLAYER_LADDER_AIR_STATE,
    PLAYER_LADDER_ESCAPE
};

class PlayerMovement {
public:
    explicit PlayerMovement(GamePlayer& me) : _player(me) {}

    // ---- what he wants, anew in every frame ----

    void ClearInput();
    void AddInputDir(const glm::vec3& dir, float power);  // right, up is a jump, ahead; 0 to 1
    void OnCommandOn_Jump();
    void OnCommandDuck();
    void OnCommandWalk();
    void SetNormalMoveType();
    bool GetIsMoved() const { return _movePower != 0; }

    // ---- what comes of it ----

    void UpdateMovement(float frame);
    void PlaySound(float dt);
    void OnIsGroundChange(bool isOnGround);
    void SendPosition();             // also before each attack: the servers judge it from there
    void ForceNextPositionUpdate();  // even if he stands still
    float StepSmoothingOffset() const { return _stepSmoothingOffset; }

    void SetMovementType(MOVE_TYPE type);
    MOVE_TYPE GetMovementType() const { return _moveType; }
    void SetInAirState(PLAYER_IN_AIR_STATE state) { m_ePlayerInAirState = state; }
    PLAYER_IN_AIR_STATE GetInAirState() const { return m_ePlayerInAirState; }
    bool IsInAir() const { return m_ePlayerInAirState != PLAYER_INAIR_NONE_STATE; }
    void SetLadderState(PLAYER_LADDER_STATE state) { m_eLadderState = state; }
    PLAYER_LADDER_STATE GetLadderState() const { return m_eLadderState; }

private:
    GamePlayerObject& Body() const;

    void Step(const WEAPONINFO& weapon, float dt);
    void ApplyMoveInput(const WEAPONINFO& weapon, glm::vec3& velocity, float dt);
    float GetMoveRatio() const;
    glm::vec3 NewUpdateMovement(const glm::vec3& dir, const glm::vec3& velocity, const glm::quat& heading,
                                float dt, float ratio) const;

    void StartJump(const glm::quat& heading, glm::vec3& velocity);
    void UpdateJump(float dt, glm::vec3& velocity);
    void CheckLandingPos(glm::vec3& velocity, float dt);
    void CheckRising(glm::vec3& velocity, const glm::vec3& place, float dt) const;
    void DetectStuckFall(const glm::vec3& place, float dt);

    void TryGrabLadder();
    void ReleaseLadder();  // until he has landed
    bool IsClimbing() const;
    bool IsWallInReach() const;
    void Climb(const glm::quat& heading, glm::vec3& velocity);

    void StartSitDown(bool isSit);
    bool UpdateDuckStandUp() const;
    void UpdatePosRot();
    void PlayFootSound(bool isLeft);

    GamePlayer& _player;
    float _movePower = 0;
    glm::vec3 _moveDir{0};
    MOVE_TYPE _moveType = MOVETYPE_RUN;
    PLAYER_IN_AIR_STATE m_ePlayerInAirState = PLAYER_INAIR_NONE_STATE,
                        Prev_PlayerInAirState = PLAYER_INAIR_NONE_STATE;
    PLAYER_LADDER_STATE m_eLadderState = PLAYER_LADDER_NONE_STATE;
    bool _hasReleasedLadder = false;  // of a ladder, and hasn't landed yet
    bool m_bInAirDuck = false;
    glm::vec3 _prevPos{0};           // before this frame
    float _stepSmoothingOffset = 0;  // their place: feet take a step at once, eyes follow

    // the jump that he is in
    bool m_bJumpFirstMoment = false;
    float m_fRatioBeforeJump = 0, m_fJumpFirstVelocityY = 0;
    float m_fJumpBeforeHeight = 0;  // one step ago
    glm::vec3 m_vJumpedPos{0};
    glm::quat m_rJumpedRot{1, 0, 0, 0};

    // the fall
    glm::vec3 _fallCheckPosition{0};  // or hangs there
    float _fallTime = 0;              // since then

    bool _isLeftFoot = false;
    float _curMoveSoundTime = 0;  // since the last footstep

    // what the others were told last, and when
    glm::vec3 _lastSendMyPos{0}, _lastSendMyVelocity{0};
    glm::quat _lastSendMyRot{1, 0, 0, 0};
    double LastSendVelTime = 0, LastSendRotTime = 0;
};
