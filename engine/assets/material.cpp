#include "engine/assets/material.h"

#include <simdjson.h>

#include "engine/assets/asset_kind.h"

namespace engine {

namespace {

template <class T>
void ReadValue(const JsonValue& json, T& value) {
    FieldTypeOf<T>::Read(&value, json);
}

template <class T>
void ReadNamedValues(const JsonValue& json, std::map<std::string, T>& values) {
    simdjson::dom::object object;
    if (json.get(object)) throw JsonError("named values must be an object");
    for (const auto& [name, value] : object) ReadValue(value, values[std::string(name)]);
}

}  // namespace

// Reads the fields of a material by their names. "numbers", "colours" and "textures" contain the parameters
// of the shader. An unknown field is an error, because it is a spelling mistake.
std::shared_ptr<Material> Material::Read(std::string_view json) {
    auto material = std::make_shared<Material>();
    simdjson::dom::parser parser;
    simdjson::dom::object object;
    if (auto error = parser.parse(json.data(), json.size()).get(object))
        throw JsonError(simdjson::error_message(error));
    for (const auto& [key, value] : object) {
        if (key == "shader")
            ReadValue(value, material->shader);
        else if (key == "texture")
            ReadValue(value, material->texture);
        else if (key == "colour")
            ReadValue(value, material->colour);
        else if (key == "queue")
            ReadValue(value, material->renderQueue);
        else if (key == "numbers")
            ReadNamedValues(value, material->floats);
        else if (key == "colours")
            ReadNamedValues(value, material->colours);
        else if (key == "textures")
            ReadNamedValues(value, material->textures);
        else
            throw JsonError("unknown field: " + std::string(key));
    }
    return material;
}

REGISTER_ASSET("material", Material)

}  // namespace engine
