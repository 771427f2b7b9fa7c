// A model that waits in a pool: a figure, arms, a weapon. It passes on what its clips say.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "engine/animation/animator.h"
#include "engine/render/renderer.h"

enum class eAnimationSoundEvent : int;

// What happens at a moment of a clip. The numbers stand in the clips.
enum class KeyType : int {
    None,
    KnifeOn,  // until KnifeOff the blade hits
    ThrowGrenade,
    GV_FootL,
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

// A place on a model where effects and other models start.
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

    int _itemID = 0;                  // what it shows
    std::string AssetBundleFileName;  // what it was copied from

    // Whoever takes it from its pool listens.
    engine::Handler<QivModelObject&, KeyType> _OnModelKeyFunc;
    engine::Handler<QivModelObject&, eAnimationSoundEvent> _onAnimationSoundEvent;

    const Ref<engine::Animator>& GetAnimator() const { return _Animator; }  // none, if nothing of it moves
    void SetAnimatorController(const std::shared_ptr<engine::AnimationController>& controller);
    void PlayAnimState(engine::NameHash state, int layer, double start = 0);
    void RebindAnimator();  // all starts anew

    void Show() { SetVisible(true); }
    void Hide() { SetVisible(false); }
    void SetOpacity(float part);  // below 1 one sees through it
    void SetShadowCastingMode(engine::Renderer::Shadows mode);
    bool IsVisible() const;  // to any camera
    const std::vector<Ref<engine::Renderer>>& Renderers() const { return _renderers; }
    Ref<engine::SceneObject> GetSocket(const std::string& name) const;  // none if there is no such one

    void SetSuperMode(float time);                // it gleams: nothing can hurt its player
    virtual void ModelClear() { SetOpacity(1); }  // before another one takes it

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

// Stands beside an animator, whose clips call it.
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

// Puts an object and all below it on a layer, by the layer's name.
void SetObjectLayer(engine::SceneObject& object, const char* layer);
