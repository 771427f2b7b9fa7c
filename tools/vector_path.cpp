#include "tools/vector_path.h"

#include <ft2build.h>

#include <algorithm>
#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include FT_STROKER_H

#include <charconv>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/vec3.hpp>
#include <numbers>
#include <stdexcept>

using namespace engine;

namespace tools {

namespace {

struct Curve {
    glm::vec2 towards, from, end;  // two pulls and where it ends; straight lines are curves too
};
struct Line {
    glm::vec2 start;
    std::vector<Curve> curves;
    bool closed = false;
};

class PathReader {
public:
    explicit PathReader(std::string_view path) : path_(path) {}

    std::vector<Line> Read() {
        for (char command = 0; Skip(), at_ < path_.size();) {
            if (std::isalpha(static_cast<unsigned char>(path_[at_]))) command = path_[at_++];
            Do(command);
            if (command == 'M') command = 'L';  // more pairs are lines
            if (command == 'm') command = 'l';
        }
        return std::move(lines_);
    }

private:
    void Skip() {
        while (at_ < path_.size() && (path_[at_] == ' ' || path_[at_] == ',' || path_[at_] == '\n')) ++at_;
    }
    float Number() {
        Skip();
        float number = 0;
        const char* end = path_.data() + path_.size();
        const auto read = std::from_chars(path_.data() + at_, end, number);
        if (read.ec != std::errc())
            throw std::runtime_error("a number is missing in the path " + std::string(path_));
        at_ = static_cast<std::size_t>(read.ptr - path_.data());
        return number;
    }
    bool Flag() {  // may stand right before the next number
        Skip();
        return at_ < path_.size() && path_[at_++] == '1';
    }
    glm::vec2 Point(bool relative) {
        const float x = Number(), y = Number();
        return relative ? now_ + glm::vec2(x, y) : glm::vec2(x, y);
    }

    void CurveTo(const glm::vec2& towards, const glm::vec2& from, const glm::vec2& end) {
        if (lines_.empty() || lines_.back().closed) lines_.push_back({now_, {}, false});
        lines_.back().curves.push_back({towards, from, end});
        pull_ = from;
        now_ = end;
    }
    void LineTo(const glm::vec2& end) { CurveTo(now_, end, end); }

    void Do(char command) {
        const bool relative = std::islower(static_cast<unsigned char>(command));
        const char last = std::exchange(last_, static_cast<char>(std::toupper(command)));
        switch (last_) {
            case 'M':
                now_ = Point(relative);
                lines_.push_back({now_, {}, false});
                return;
            case 'L':
                return LineTo(Point(relative));
            case 'H': {
                const float x = Number();
                return LineTo({relative ? now_.x + x : x, now_.y});
            }
            case 'V': {
                const float y = Number();
                return LineTo({now_.x, relative ? now_.y + y : y});
            }
            case 'C': {
                const glm::vec2 towards = Point(relative), from = Point(relative);
                return CurveTo(towards, from, Point(relative));
            }
            case 'S': {
                const glm::vec2 towards = last == 'C' || last == 'S' ? now_ * 2.0f - pull_ : now_;
                const glm::vec2 from = Point(relative);
                return CurveTo(towards, from, Point(relative));
            }
            case 'Q': {
                const glm::vec2 pull = Point(relative), end = Point(relative);
                return CurveTo(now_ + (pull - now_) * (2 / 3.0f), end + (pull - end) * (2 / 3.0f), end);
            }
            case 'A': {
                const float x = Number(), y = Number(), turn = Number();
                const bool large = Flag(), clockwise = Flag();
                return Arc({x, y}, turn, large, clockwise, Point(relative));
            }
            case 'Z':
                if (lines_.empty()) break;
                lines_.back().closed = true;
                now_ = lines_.back().start;
                return;
        }
        throw std::runtime_error("no such command in a path: " + std::string(1, command));
    }

    // Finds the ellipse's middle, then goes round it in quarters at most.
    void Arc(glm::vec2 radius, float degrees, bool large, bool clockwise, const glm::vec2& end) {
        const glm::vec2 start = now_;
        if (start == end) return;
        if (radius.x == 0 || radius.y == 0) return LineTo(end);
        const float turn = degrees * std::numbers::pi_v<float> / 180;
        const glm::vec2 along(std::cos(turn), std::sin(turn)), across(-along.y, along.x);
        const glm::vec2 half = (start - end) / 2.0f;
        const glm::vec2 unit = glm::vec2(glm::dot(half, along), glm::dot(half, across)) / radius;
        const float length = glm::dot(unit, unit);
        if (length > 1) radius *= std::sqrt(length);
        const glm::vec2 from = unit / std::sqrt(std::max(length, 1.0f));
        const float rest =
            std::sqrt(std::max(0.0f, 1 / glm::dot(from, from) - 1)) * (large == clockwise ? -1.0f : 1.0f);
        const glm::vec2 middle = glm::vec2(from.y, -from.x) * rest;  // of the circle of radius 1
        const auto outside = [&](const glm::vec2& point) {
            const glm::vec2 scaled = point * radius;
            return (start + end) / 2.0f + along * scaled.x + across * scaled.y;
        };
        const float first = std::atan2(from.y - middle.y, from.x - middle.x);
        float sweep = std::atan2(-from.y - middle.y, -from.x - middle.x) - first;
        constexpr float kRound = 2 * std::numbers::pi_v<float>;
        if (clockwise && sweep < 0) sweep += kRound;
        if (!clockwise && sweep > 0) sweep -= kRound;
        const int parts = std::max(1, static_cast<int>(std::ceil(std::abs(sweep) / (kRound / 4) - 1e-3f)));
        const float step = sweep / static_cast<float>(parts), pull = std::tan(step / 4) * 4 / 3;
        for (int i = 0; i < parts; ++i) {
            const float a = first + step * static_cast<float>(i), b = a + step;
            const glm::vec2 p(std::cos(a), std::sin(a)), q(std::cos(b), std::sin(b));
            CurveTo(outside(middle + p + glm::vec2(-p.y, p.x) * pull),
                    outside(middle + q - glm::vec2(-q.y, q.x) * pull),
                    i + 1 == parts ? end : outside(middle + q));
        }
    }

    std::string_view path_;
    std::size_t at_ = 0;
    char last_ = 0;
    glm::vec2 now_{0, 0}, pull_{0, 0};
    std::vector<Line> lines_;
};

// FreeType draws letters out of such lines; ours are no different.
class Outline {
public:
    FT_Outline outline{};
    std::vector<FT_Vector> points;
    std::vector<std::decay_t<decltype(*outline.tags)>> tags;  // their types differ from version to version
    std::vector<std::decay_t<decltype(*outline.contours)>> ends;

    FT_Outline* Get() {
        outline.points = points.data();
        outline.tags = tags.data();
        outline.contours = ends.data();
        outline.n_points = static_cast<short>(points.size());
        outline.n_contours = static_cast<short>(ends.size());
        return &outline;
    }
};

struct Letters {
    FT_Library library = nullptr;
    FT_Stroker stroker = nullptr;
    Letters() {
        if (FT_Init_FreeType(&library) || FT_Stroker_New(library, &stroker))
            throw std::runtime_error("FreeType does not start");
    }
    ~Letters() {
        FT_Stroker_Done(stroker);
        FT_Done_FreeType(library);
    }
};

}  // namespace

VectorCanvas::VectorCanvas(const glm::ivec2& size, int scale)
    : size_(size * scale),
      scale_(scale),
      pixels_(static_cast<std::size_t>(size_.x * size_.y), glm::vec4(0)) {}

void VectorCanvas::Draw(std::string_view path, const Colour& colour, float width, bool evenOdd) {
    static Letters letters;
    const auto place = [&](const glm::vec2& point) {
        const auto fixed = [&](float value) { return std::lround(value * static_cast<float>(scale_) * 64); };
        return FT_Vector{fixed(point.x), size_.y * 64 - fixed(point.y)};
    };
    Outline all;
    const auto lines = PathReader(path).Read();
    if (width > 0) {
        FT_Stroker_Set(letters.stroker, std::lround(width * static_cast<float>(scale_) * 32),
                       FT_STROKER_LINECAP_ROUND, FT_STROKER_LINEJOIN_ROUND, 0);
        for (const Line& line : lines) {
            FT_Vector start = place(line.start);
            const auto leads = [&](const Curve& curve) {
                const FT_Vector end = place(curve.end), from = place(curve.from);
                return end.x != start.x || end.y != start.y || from.x != start.x || from.y != start.y;
            };
            if (std::ranges::none_of(line.curves, leads)) continue;  // FreeType falls over a mere point
            FT_Stroker_BeginSubPath(letters.stroker, &start, !line.closed);
            for (const Curve& curve : line.curves) {
                FT_Vector towards = place(curve.towards), from = place(curve.from), end = place(curve.end);
                if (curve.from == curve.end)
                    FT_Stroker_LineTo(letters.stroker, &end);
                else
                    FT_Stroker_CubicTo(letters.stroker, &towards, &from, &end);
            }
            FT_Stroker_EndSubPath(letters.stroker);
        }
        FT_UInt points = 0, ends = 0;
        FT_Stroker_GetCounts(letters.stroker, &points, &ends);
        all.points.resize(points), all.tags.resize(points), all.ends.resize(ends);
        all.Get();
        all.outline.n_points = all.outline.n_contours = 0;  // it adds to what is there
        FT_Stroker_Export(letters.stroker, &all.outline);
    } else {
        for (const Line& line : lines) {
            const auto add = [&](const glm::vec2& point, char tag) {
                all.points.push_back(place(point));
                all.tags.push_back(tag);
            };
            add(line.start, FT_CURVE_TAG_ON);
            for (const Curve& curve : line.curves) {
                if (curve.from != curve.end)
                    add(curve.towards, FT_CURVE_TAG_CUBIC), add(curve.from, FT_CURVE_TAG_CUBIC);
                add(curve.end, FT_CURVE_TAG_ON);
            }
            all.ends.push_back(static_cast<short>(all.points.size() - 1));
        }
        all.Get();
        all.outline.flags = evenOdd ? FT_OUTLINE_EVEN_ODD_FILL : 0;
    }

    std::vector<unsigned char> covered(pixels_.size());
    FT_Bitmap bitmap{};
    bitmap.rows = static_cast<unsigned>(size_.y);
    bitmap.width = static_cast<unsigned>(size_.x);
    bitmap.pitch = size_.x;
    bitmap.buffer = covered.data();
    bitmap.num_grays = 256;
    bitmap.pixel_mode = FT_PIXEL_MODE_GRAY;
    if (FT_Outline_Get_Bitmap(letters.library, &all.outline, &bitmap))
        throw std::runtime_error("can't be drawn: " + std::string(path));
    for (std::size_t i = 0; i < pixels_.size(); ++i) {
        const float alpha = static_cast<float>(covered[i]) / 255 * colour.a;
        if (alpha <= 0) continue;
        glm::vec4& pixel = pixels_[i];
        const float below = pixel.a * (1 - alpha), sum = below + alpha;
        pixel = {(glm::vec3(pixel) * below + glm::vec3(colour.r, colour.g, colour.b) * alpha) / sum, sum};
    }
}

std::shared_ptr<Texture> VectorCanvas::Picture() const {
    std::vector<std::uint8_t> bytes;
    bytes.reserve(pixels_.size() * 4);
    for (const glm::vec4& pixel : pixels_)
        for (int i = 0; i < 4; ++i) bytes.push_back(static_cast<std::uint8_t>(std::lround(pixel[i] * 255)));
    auto picture = std::make_shared<Texture>(size_);
    picture->Write({0, 0}, size_, bytes);
    return picture;
}

}  // namespace tools
