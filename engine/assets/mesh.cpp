#include "engine/assets/mesh.h"

#include <algorithm>

#include "engine/assets/asset_kind.h"
#include "engine/core/bytes.h"

namespace engine {

const Box& Mesh::Bounds() const {
    if (std::exchange(measured_, changes_) == changes_) return bounds_;
    bounds_ = corners.empty() ? Box() : Box{corners[0].position, corners[0].position};
    for (const Corner& corner : corners) bounds_.Include(corner.position);
    return bounds_;
}

std::string Mesh::Write() const {
    ByteWriter out;
    out.PutList(corners);
    out.PutList(triangles);
    out.Put(trimCount);
    out.PutList(coarse);
    out.Put(farCount);
    out.PutList(blocks);
    return out.bytes;
}

std::shared_ptr<Mesh> Mesh::Read(std::string_view bytes) {
    auto mesh = std::make_shared<Mesh>();
    ByteReader in(bytes);
    mesh->corners = in.TakeList<Corner>();
    mesh->triangles = in.TakeList<std::uint32_t>();
    mesh->trimCount = in.Take<std::uint32_t>();
    mesh->coarse = in.TakeList<std::uint32_t>();
    mesh->farCount = in.Take<std::uint32_t>();
    mesh->blocks = in.TakeList<Block>();
    in.End();
    const auto isCorner = [&](std::uint32_t corner) { return corner < mesh->corners.size(); };
    for (const auto* triangles : {&mesh->triangles, &mesh->coarse})
        if (triangles->size() % 3 != 0 || !std::ranges::all_of(*triangles, isCorner)) throw DamagedBytes();
    for (const auto& [count, all] :
         {std::pair(mesh->trimCount, mesh->triangles.size()), {mesh->farCount, mesh->coarse.size()}})
        if (count % 3 != 0 || count > all) throw DamagedBytes();
    return mesh;
}

REGISTER_ASSET("mesh", Mesh)

}  // namespace engine
