#include "engine/assets/mesh.h"

#include <algorithm>

#include "engine/assets/asset_kind.h"
#include "engine/core/bytes.h"

namespace engine {

const Aabb& Mesh::Bounds() const {
    if (std::exchange(measured_, changes_) == changes_) return bounds_;
    bounds_ = vertices.empty() ? Aabb() : Aabb{vertices[0].position, vertices[0].position};
    for (const Vertex& corner : vertices) bounds_.Include(corner.position);
    return bounds_;
}

std::string Mesh::Write() const {
    ByteWriter out;
    out.WriteList(vertices);
    out.WriteList(triangles);
    out.Write(trimIndexCount);
    out.WriteList(lowDetailTriangles);
    out.Write(farIndexCount);
    out.WriteList(occluders);
    return out.bytes;
}

std::shared_ptr<Mesh> Mesh::Read(std::string_view bytes) {
    auto mesh = std::make_shared<Mesh>();
    ByteReader in(bytes);
    mesh->vertices = in.ReadList<Vertex>();
    mesh->triangles = in.ReadList<std::uint32_t>();
    mesh->trimIndexCount = in.Read<std::uint32_t>();
    mesh->lowDetailTriangles = in.ReadList<std::uint32_t>();
    mesh->farIndexCount = in.Read<std::uint32_t>();
    mesh->occluders = in.ReadList<Occluder>();
    in.End();
    const auto isCorner = [&](std::uint32_t corner) { return corner < mesh->vertices.size(); };
    for (const auto* triangles : {&mesh->triangles, &mesh->lowDetailTriangles})
        if (triangles->size() % 3 != 0 || !std::ranges::all_of(*triangles, isCorner)) throw DamagedBytes();
    for (const auto& [count, all] : {std::pair(mesh->trimIndexCount, mesh->triangles.size()),
                                     {mesh->farIndexCount, mesh->lowDetailTriangles.size()}})
        if (count % 3 != 0 || count > all) throw DamagedBytes();
    return mesh;
}

REGISTER_ASSET("mesh", Mesh)

}  // namespace engine
