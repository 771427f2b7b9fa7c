// How the local player moves: running, jumping, falling, climbing and ducking.
//
// This is client-side prediction: the player moves at once, and the server and the other clients are told
// where he is.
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
    PLAYER_LADDER_IN_TRIGGER_STATE,  // near a ladder and looking at it, but not climbing
    PLAYER_LADDER_AIR_STATE,         // climbing up or down
    PLAYER_LADDER_ESCAPE             // stepping off at the upper end
};

class PlayerMovement {
public:
    explicit PlayerMovement(GamePlayer& player) : _player(player) {}

    // ---- input, which is collected anew in every frame ----

    void ClearInput();
    // Adds a direction: x is to the right, z is forward, and any y is a jump. `power` is 0 to 1.
    void AddInputDir(const glm::vec3& dir, float power);
    void OnCommandOn_Jump();
    void OnCommandDuck();
    void OnCommandWalk();
    void SetNormalMoveType();  // stands up, and runs or, while aiming, walks
    bool GetIsMoved() const { return _movePower != 0; }

    // ---- the frame ----

    void UpdateMovement(float frameTime);
    void PlaySound(float dt);  // footsteps
    void OnIsGroundChange(bool isOnGround);
    void SendPosition();  // also called before each attack, which the server judges from that position
    void ForceNextPositionUpdate();  // sends the next position even if the player hasn't moved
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
    glm::vec3 UpdateVelocityAndAirState(const WEAPONINFO& weapon, glm::vec3 velocity, float dt);
    bool HandleJumpAndLadder(const glm::quat& heading, glm::vec3& velocity);
    bool MoveOrHalt(const WEAPONINFO& weapon, glm::vec3& velocity, float dt);
    bool ApplyMoveInput(const WEAPONINFO& weapon, glm::vec3& velocity, float dt);
    void MoveBody(const glm::vec3& offset, float dt);
    void FollowGround(float startHeight, float verticalOffset, float dt);
    void MoveCameraAfterStep(float frameTime);
    void AnimateArms();
    float GetMoveRatio() const;
    float UpdateSpeedFactor(const WEAPONINFO& weapon);
    glm::quat Heading() const;
    glm::vec3 VelocityChange(const glm::vec3& dir, const glm::vec3& velocity, const glm::quat& heading,
                             float dt, float speedFactor) const;

    bool IsRising() const;   // in the first part of a jump
    bool IsJumping() const;  // rising, or falling after a jump
    bool IsDucking() const;  // also in the air, where the player keeps his height
    bool StartJump(const glm::quat& heading, glm::vec3& velocity);
    bool CanPushOffGround() const;
    void ShowJumpToOthers();
    void RememberJumpStart(const glm::quat& heading, float startSpeed);
    void UpdateJump(float dt, glm::vec3& velocity);
    void EndRise(glm::vec3& velocity);
    float HeightAboveJumpStart() const;
    bool DetectCeiling(float dt);
    void CheckLandingPos(glm::vec3& velocity, float dt);
    void UpdateAirState(glm::vec3& velocity, float dt);
    void Land();
    void Fall(glm::vec3& velocity, float dt);
    void SlowJumpStart(glm::vec3& velocity, float dt) const;
    void DetectStuckFall(float dt);

    void TryGrabLadder();
    bool StaysOnGround() const;
    bool CanGrabLadder() const;
    void JumpOffLadder();
    void ReleaseLadder();  // the player can't grab a ladder again until he has landed
    void DetectLadderEnd(glm::vec3& velocity);
    bool IsClimbing() const;
    bool IsWallInReach() const;
    void Climb(const glm::quat& heading, glm::vec3& velocity);

    void StartSitDown(bool isSit);
    void StandUp();
    bool UpdateDuckStandUp() const;
    void UpdatePosRot();
    void SendViewDirection();
    bool MakesFootsteps() const;
    bool IsStepAudible() const;
    void PlayFootSound(bool isLeft);

    GamePlayer& _player;
    float _movePower = 0;   // input of this frame: how far the stick is pulled, 0 to 1
    glm::vec3 _moveDir{0};  // input of this frame, see AddInputDir
    MOVE_TYPE _moveType = MOVETYPE_RUN;
    PLAYER_IN_AIR_STATE m_ePlayerInAirState = PLAYER_INAIR_NONE_STATE,
                        Prev_PlayerInAirState = PLAYER_INAIR_NONE_STATE;  // the state in the previous step
    PLAYER_LADDER_STATE m_eLadderState = PLAYER_LADDER_NONE_STATE;
    bool _hasReleasedLadder = false;  // the player has let go of a ladder, and hasn't landed since
    bool m_bInAirDuck = false;        // the player has ducked in this jump, which is possible only once
    glm::vec3 _prevPos{0};            // the player's position in the previous frame
    // How far the camera is below the player's eyes. His feet take a step of a staircase at once, and the
    // camera follows smoothly.
    float _stepSmoothingOffset = 0;

    // ---- the current jump ----

    bool m_bJumpFirstMoment = false;  // the jump has just begun, see DetectCeiling
    // The last result of GetMoveRatio(). While a jump rises, this keeps the value from before the jump.
    float m_fRatioBeforeJump = 0;
    float m_fJumpFirstVelocityY = 0;     // upward speed at the start of the jump
    float m_fJumpBeforeHeight = 0;       // height of the player's feet in the world, in the previous step
    glm::vec3 m_vJumpedPos{0};           // where the jump began
    glm::quat m_rJumpedRot{1, 0, 0, 0};  // the direction of the jump

    // ---- the current fall, see DetectStuckFall ----

    glm::vec3 _lastProgressPosition{0};  // the position near which _secondsWithoutProgress counts
    float _secondsWithoutProgress = 0;   // how long the player has been falling near _lastProgressPosition

    bool _isLeftFoot = false;
    float _curMoveSoundTime = 0;  // seconds since the last footstep

    // ---- what was sent last, and when ----

    glm::vec3 _lastSendMyPos{0}, _lastSendMyVelocity{0};
    glm::quat _lastSendMyRot{1, 0, 0, 0};
    double LastSendVelTime = 0, LastSendRotTime = 0;
};
