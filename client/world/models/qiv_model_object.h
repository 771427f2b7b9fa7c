// A model from a pool: a character, first-person arms or a weapon. The model forwards the events of its
// animation clips to the code that uses it.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "engine/animation/animator.h"
#include "engine/render/renderer.h"

enum class eAnimationSoundEvent : int;

// Events of animation clips. The clips store the events as numbers, so the order of these values must not
// change.
enum class KeyType : int {
    None,
    KnifeOn,       // from here until KnifeOff, the blade hits what it touches
    ThrowGrenade,  // the grenade leaves the hand
    GV_FootL,      // the left foot touches the ground
    GV_FootR,
    ThrowGrenadeEnd,
    Reload,
    ZoomAction,
    JumpDrop,
    GunFireSound,
    C4Sound,
    KnifeOff,
    WeaponAction,
    DoneFire
};

// Marks a position on a model where effects and other models are attached.
class ModelSocket : public engine::Component {
public:
    std::string _SocketName;
    HAS_FIELDS(ModelSocket)
};

class QivModelObject : public engine::Component {
public:
    template <class T>
    using Ref = engine::Ref<T>;
    HAS_FIELDS(QivModelObject)

    int _itemID = 0;                  // the item that the model shows
    std::string AssetBundleFileName;  // the asset from which the model was copied

    // Handlers for the events of the animation clips. The code that uses the model sets them.
    engine::Handler<QivModelObject&, KeyType> _OnModelKeyFunc;
    engine::Handler<QivModelObject&, eAnimationSoundEvent> _onAnimationSoundEvent;

    const Ref<engine::Animator>& GetAnimator() const {
        return _Animator;
    }  // null if the model isn't animated
    void SetAnimatorController(const std::shared_ptr<engine::AnimationController>& controller);
    void PlayAnimState(engine::NameHash state, int layer, double start = 0);
    void RebindAnimator();  // restarts all animations

    void Show() { SetVisible(true); }
    void Hide() { SetVisible(false); }
    void SetOpacity(float opacity);  // 0 is invisible, 1 opaque
    void SetShadowCastingMode(engine::Renderer::Shadows mode);
    bool IsVisible() const;  // whether any camera sees the model
    const std::vector<Ref<engine::Renderer>>& Renderers() const { return _renderers; }
    Ref<engine::SceneObject> GetSocket(const std::string& name) const;  // null if no socket has that name

    void SetSuperMode(float time);                // highlights the model of an invulnerable player
    virtual void ModelClear() { SetOpacity(1); }  // resets the model before it is used again

protected:
    void OnCreated() override;

private:
    void SetVisible(bool visible);
    void SetHighlight(bool on);
    void ChangeMaterials(const std::function<void(engine::Material&)>& change);
    engine::Coroutine StartHighlight(float waitTime);

    Ref<engine::Animator> _Animator;
    std::vector<Ref<engine::Renderer>> _renderers;
    engine::CoroutineHandle _highlight;
    float _opacity = 1;
};

// Receives the events of an animator's clips, which call its methods by name. Has to be on the animator's
// object.
class QivAnimKey : public engine::Component {
public:
    engine::Ref<QivModelObject> _qivModel;
    HAS_FIELDS(QivAnimKey)

    void OnAnimKey(KeyType key);
    void ReloadFinished() { OnAnimKey(KeyType::Reload); }
    void ThrowGrenade() { OnAnimKey(KeyType::ThrowGrenade); }
    void ThrowGrenadeDone() { OnAnimKey(KeyType::ThrowGrenadeEnd); }
    void ZoomAction() { OnAnimKey(KeyType::ZoomAction); }
    void KnifeOn() { OnAnimKey(KeyType::KnifeOn); }
    void KnifeOff() { OnAnimKey(KeyType::KnifeOff); }
    void SpecialEffect() { OnAnimKey(KeyType::WeaponAction); }
    void DoneFire() { OnAnimKey(KeyType::DoneFire); }
    void PlaySoundEvent(eAnimationSoundEvent event);
    void PlayPVWeaponAnimation(const std::string& name);
};

// Puts an object and all its descendants on the layer of this name.
void SetObjectLayer(engine::SceneObject& object, const char* layer);
