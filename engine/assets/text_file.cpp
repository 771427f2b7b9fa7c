/*
 * Turns an asset's bytes into text unchanged, without looking at their encoding.
 */
#include "engine/assets/text_file.h"

#include "engine/assets/asset_kind.h"

namespace engine {

std::shared_ptr<TextFile> TextFile::Read(std::string_view bytes) {
    auto file = std::make_shared<TextFile>();
    file->text = bytes;
    return file;
}

REGISTER_ASSET("text", TextFile)

}  // namespace engine
