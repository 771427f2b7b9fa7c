#include "engine/assets/mesh.h"

#include <algorithm>

#include "engine/assets/asset_kind.h"
#include "engine/core/bytes.h"

namespace engine {

const Aabb& Mesh::Bounds() const {
    if (measuredRevision_ == revision_) return bounds_;
    measuredRevision_ = revision_;
    bounds_ = vertices.empty() ? Aabb() : Aabb{vertices[0].position, vertices[0].position};
    for (const Vertex& vertex : vertices) bounds_.Include(vertex.position);
    return bounds_;
}

// Returns the bytes with which a bundle stores the mesh. Read() reads them in the same order.
std::string Mesh::Write() const {
    ByteWriter out;
    out.WriteList(vertices);
    out.WriteList(indices);
    out.Write(decorationIndexCount);  // how many of the last `indices` belong to decorations
    out.WriteList(lowDetailIndices);
    out.Write(lowDetailBodyIndexCount);  // how many of the first low-detail indices are enough from afar
    out.WriteList(occluders);
    return out.bytes;
}

namespace {

// Throws if drawing these triangles, which have three indices each, would read beyond the list of vertices.
void CheckTriangleIndices(const std::vector<std::uint32_t>& indices, std::size_t vertexCount) {
    const auto isValidIndex = [&](std::uint32_t index) { return index < vertexCount; };
    if (indices.size() % 3 != 0 || !std::ranges::all_of(indices, isValidIndex)) throw CorruptDataError();
}

// Throws if one of the mesh's parts doesn't consist of whole triangles, or is larger than the whole.
void CheckPartIndexCount(std::size_t partIndexCount, std::size_t indexCount) {
    if (partIndexCount % 3 != 0 || partIndexCount > indexCount) throw CorruptDataError();
}

// Throws if the mesh has invalid indices, because they would crash the renderer.
void CheckIndices(const Mesh& mesh) {
    CheckTriangleIndices(mesh.indices, mesh.vertices.size());
    CheckTriangleIndices(mesh.lowDetailIndices, mesh.vertices.size());
    CheckPartIndexCount(mesh.decorationIndexCount, mesh.indices.size());
    CheckPartIndexCount(mesh.lowDetailBodyIndexCount, mesh.lowDetailIndices.size());
}

}  // namespace

// Reads what Write() has written. Throws if the file is damaged.
std::shared_ptr<Mesh> Mesh::Read(std::string_view bytes) {
    auto mesh = std::make_shared<Mesh>();
    ByteReader in(bytes);
    mesh->vertices = in.ReadList<Vertex>();
    mesh->indices = in.ReadList<std::uint32_t>();
    mesh->decorationIndexCount = in.Read<std::uint32_t>();
    mesh->lowDetailIndices = in.ReadList<std::uint32_t>();
    mesh->lowDetailBodyIndexCount = in.Read<std::uint32_t>();
    mesh->occluders = in.ReadList<Occluder>();
    in.ExpectEnd();
    CheckIndices(*mesh);
    return mesh;
}

REGISTER_ASSET("mesh", Mesh)

}  // namespace engine
