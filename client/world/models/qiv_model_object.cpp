#include "client/world/models/qiv_model_object.h"

#include "client/core/qiv_log.h"
#include "client/world/models/qiv_pv_model_object.h"
#include "engine/core/maths.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(QivModelObject, void, _itemID, AssetBundleFileName)
FIELDS(ModelSocket, void, _SocketName)
FIELDS(QivAnimKey, void, _qivModel)
METHODS(QivAnimKey, OnAnimKey, ReloadFinished, ThrowGrenade, ThrowGrenadeDone, ZoomAction, KnifeOn, KnifeOff,
        SpecialEffect, DoneFire, PlaySoundEvent, PlayPVWeaponAnimation)
REGISTER_COMPONENT(QivModelObject)
REGISTER_COMPONENT(ModelSocket)
REGISTER_COMPONENT(QivAnimKey)

void SetObjectLayer(SceneObject& object, const char* layer) {
    const int layerNumber = World::current->layers.IndexOf(layer);
    object.VisitTree([&](SceneObject& descendant) {
        descendant.layer = layerNumber;
        return false;
    });
}

// ---- models ----

void QivModelObject::OnCreated() {
    _Animator = Owner().FindInDescendants<Animator>();
    _renderers = Owner().FindAllInDescendants<Renderer>();
}

void QivModelObject::SetAnimatorController(const std::shared_ptr<AnimationController>& controller) {
    if (!_Animator) return;
    _Animator->SetController(controller);
    if (_Animator->IsRunning()) _Animator->UpdateNow(0);  // updates the pose in this frame already
}

void QivModelObject::PlayAnimState(NameHash state, int layer, double start) {
    if (!_Animator) return;
    _Animator->SetEnabled(true);
    _Animator->Play(state, layer, start);
}

void QivModelObject::RebindAnimator() {
    if (!_Animator) return;
    _Animator->Owner().SetActive(true);
    _Animator->Rebind();
    if (_Animator->IsRunning()) _Animator->UpdateNow(0);  // updates the pose in this frame already
}

void QivModelObject::SetVisible(bool visible) {
    for (const auto& renderer : _renderers)
        if (renderer) renderer->SetEnabled(visible);
}

void QivModelObject::SetShadowCastingMode(Renderer::Shadows mode) {
    for (const auto& renderer : _renderers)
        if (renderer) renderer->shadows = mode;
}

bool QivModelObject::IsVisible() const {
    return !_renderers.empty() && _renderers[0] && _renderers[0]->IsVisible();
}

QivModelObject::Ref<SceneObject> QivModelObject::GetSocket(const std::string& name) const {
    for (const auto& socket : Owner().FindAllInDescendants<ModelSocket>())
        if (socket->_SocketName == name) return &socket->Owner();
    return nullptr;
}

// Changes the materials of this model only, although other models can share them.
void QivModelObject::ChangeMaterials(const std::function<void(Material&)>& change) {
    for (const auto& renderer : _renderers)
        for (std::size_t i = 0; renderer && i < renderer->materials.size(); ++i)
            if (const auto material = renderer->MakeMaterialUnique(i)) change(*material);
}

void QivModelObject::SetHighlight(bool on) {
    ChangeMaterials([on](Material& material) { material.floats["_HighlightedOn"] = on ? 1.0f : 0.0f; });
}

void QivModelObject::SetOpacity(float opacity) {
    if (_opacity == opacity) return;
    _opacity = opacity;
    ChangeMaterials([opacity](Material& material) { material.colour.a = opacity; });
}

void QivModelObject::SetSuperMode(float time) {
    _highlight.Stop();
    _highlight = RunCoroutine(StartHighlight(time));
}

Coroutine QivModelObject::StartHighlight(float waitTime) {
    SetHighlight(true);
    co_await Seconds(waitTime);
    SetHighlight(false);
}

// ---- events of animation clips ----

void QivAnimKey::OnAnimKey(KeyType key) {
    if (_qivModel) _qivModel->_OnModelKeyFunc(*_qivModel, key);
}

// Called by a clip when a sound has to start. The code that has set _onAnimationSoundEvent chooses the sound.
void QivAnimKey::PlaySoundEvent(eAnimationSoundEvent event) {
    if (_qivModel)
        _qivModel->_onAnimationSoundEvent(*_qivModel, event);
    else
        QivLog::LogError("***[ QivAnimKey.PlaySound ] qivModel Is null Run Resource Setting Again : " +
                         Owner().name);
}

void QivAnimKey::PlayPVWeaponAnimation(const std::string& name) {
    if (auto* const arms = dynamic_cast<QivPVModelObject*>(_qivModel.Get()))
        arms->_onPlayWeaponAnimation(name);
}
