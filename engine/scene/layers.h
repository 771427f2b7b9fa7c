// What objects belong to: 32 layers, their names, and which of them touch each other. The program fills the
// table at start; code may change pairs later.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

namespace engine {

using LayerMask = std::uint32_t;  // a bit for each layer
inline constexpr LayerMask kAllLayers = ~LayerMask{0};

class Layers {
public:
    static constexpr int kCount = 32;

    std::array<std::string, kCount> names{"Default"};

    Layers() { meets_.fill(kAllLayers); }

    std::string& operator[](std::size_t layer) { return names.at(layer); }
    int Number(std::string_view name) const {  // below zero if there is no such layer
        for (int layer = 0; layer < kCount; ++layer)
            if (!name.empty() && names[layer] == name) return layer;
        return -1;
    }
    // Unknown names add nothing.
    LayerMask Mask(std::initializer_list<std::string_view> layers) const {
        LayerMask mask = 0;
        for (const auto name : layers)
            if (const int layer = Number(name); layer >= 0) mask |= LayerMask{1} << layer;
        return mask;
    }

    // Numbers outside the table meet nothing, and setting them does nothing.
    LayerMask MetBy(int layer) const { return IsLayer(layer) ? meets_[layer] : 0; }
    bool CanCollide(int one, int other) const { return IsLayer(other) && MetBy(one) >> other & 1; }
    void SetCollision(int one, int other, bool meet) {
        if (!IsLayer(one) || !IsLayer(other)) return;
        for (const auto& [a, b] : {std::pair(one, other), std::pair(other, one)})
            meets_[a] = meet ? meets_[a] | LayerMask{1} << b : meets_[a] & ~(LayerMask{1} << b);
    }

private:
    static bool IsLayer(int layer) { return layer >= 0 && layer < kCount; }

    std::array<LayerMask, kCount> meets_;
};

}  // namespace engine
