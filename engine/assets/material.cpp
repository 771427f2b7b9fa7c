#include "engine/assets/material.h"

#include <simdjson.h>

#include "engine/assets/asset_kind.h"

namespace engine {

namespace {

template <class T>
void ReadValues(const JsonValue& json, std::map<std::string, T>& values) {
    simdjson::dom::object all;
    if (json.get(all)) throw JsonError("values stand in an object");
    for (const auto& [key, value] : all) FieldTypeOf<T>::Read(&values[std::string(key)], value);
}

}  // namespace

std::shared_ptr<Material> Material::Read(std::string_view json) {
    auto material = std::make_shared<Material>();
    simdjson::dom::parser parser;
    simdjson::dom::object all;
    if (auto error = parser.parse(json.data(), json.size()).get(all))
        throw JsonError(simdjson::error_message(error));
    for (const auto& [key, value] : all) {
        const auto read = [&, value = value](auto& field) {
            FieldTypeOf<std::remove_cvref_t<decltype(field)>>::Read(&field, value);
        };
        if (key == "shader")
            read(material->shader);
        else if (key == "texture")
            read(material->texture);
        else if (key == "colour")
            read(material->colour);
        else if (key == "queue")
            read(material->queue);
        else if (key == "numbers")
            ReadValues(value, material->numbers);
        else if (key == "colours")
            ReadValues(value, material->colours);
        else if (key == "textures")
            ReadValues(value, material->textures);
        else
            throw JsonError("no such field: " + std::string(key));
    }
    return material;
}

REGISTER_ASSET("material", Material)

}  // namespace engine
