// Each object belongs to one of 32 layers. The layers decide which objects collide, what a camera shows, and
// what searches for objects find. The program sets the layers' names when it starts.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

namespace engine {

using LayerMask = std::uint32_t;  // has a bit for each layer
inline constexpr LayerMask kAllLayers = ~LayerMask{0};

class Layers {
public:
    static constexpr int kCount = 32;

    std::array<std::string, kCount> names{"Default"};

    Layers() { collisions_.fill(kAllLayers); }

    std::string& operator[](std::size_t layer) { return names.at(layer); }

    // Returns -1 if there is no such layer.
    int IndexOf(std::string_view name) const {
        for (int layer = 0; layer < kCount; ++layer)
            if (!name.empty() && names[layer] == name) return layer;
        return -1;
    }
    // Returns a mask of several layers. Unknown names are ignored.
    LayerMask Mask(std::initializer_list<std::string_view> layers) const {
        LayerMask mask = 0;
        for (const auto name : layers)
            if (const int layer = IndexOf(name); layer >= 0) mask |= Bit(layer);
        return mask;
    }

    // At first all layers collide with each other. Numbers that are no layer never collide.
    bool CanCollide(int layer, int other) const {
        return IsLayer(layer) && IsLayer(other) && (collisions_[layer] & Bit(other)) != 0;
    }
    void SetCollision(int layer, int other, bool canCollide) {
        if (!IsLayer(layer) || !IsLayer(other)) return;
        if (canCollide) {
            collisions_[layer] |= Bit(other);
            collisions_[other] |= Bit(layer);
        } else {
            collisions_[layer] &= ~Bit(other);
            collisions_[other] &= ~Bit(layer);
        }
    }

private:
    static bool IsLayer(int layer) { return layer >= 0 && layer < kCount; }
    static LayerMask Bit(int layer) { return LayerMask{1} << layer; }

    std::array<LayerMask, kCount> collisions_;  // for each layer, those that it collides with
};

}  // namespace engine
