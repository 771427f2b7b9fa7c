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

void CheckIndexCount(std::size_t count, std::size_t maxCount) {
    if (count % 3 != 0 || count > maxCount) throw CorruptDataError();
}

}  // namespace

// Reads what Write() has written. Throws if the file is damaged, because invalid indices would crash the
// renderer. Both lists of indices begin with the object's body, and end with its decorations: small parts
// such as ribs and handles, which aren't drawn from afar.
std::shared_ptr<Mesh> Mesh::Read(std::string_view bytes) {
    auto mesh = std::make_shared<Mesh>();
    ByteReader in(bytes);
    mesh->vertices = in.ReadList<Vertex>();
    mesh->indices = in.ReadList<std::uint32_t>();
    mesh->decorationIndexCount = in.Read<std::uint32_t>();  // the rest is the body
    mesh->lowDetailIndices = in.ReadList<std::uint32_t>();
    mesh->lowDetailBodyIndexCount = in.Read<std::uint32_t>();  // the rest are decorations
    mesh->occluders = in.ReadList<Occluder>();
    in.ExpectEnd();
    CheckTriangleIndices(mesh->indices, mesh->vertices.size());
    CheckTriangleIndices(mesh->lowDetailIndices, mesh->vertices.size());
    CheckIndexCount(mesh->decorationIndexCount, mesh->indices.size());
    CheckIndexCount(mesh->lowDetailBodyIndexCount, mesh->lowDetailIndices.size());
    return mesh;
}

REGISTER_ASSET("mesh", Mesh)

}  // namespace engine
