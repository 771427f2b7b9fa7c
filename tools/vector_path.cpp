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

// A cubic Bézier curve from the end of the previous curve, or a straight line.
struct Curve {
    glm::vec2 control1, control2, end;

    bool IsLine() const { return control2 == end; }  // see PathReader::LineTo()
};

// A part of a path that is drawn without lifting the pen.
struct SubPath {
    glm::vec2 start;
    std::vector<Curve> curves;
    bool isClosed = false;
};

// Reads the commands of an SVG path, and turns all lines and arcs into Bézier curves.
class PathReader {
public:
    explicit PathReader(std::string_view text) : text_(text) {}

    // Reads the whole path. In SVG, a command that is the same as the one before can be left out.
    std::vector<SubPath> Read() {
        char command = 0;
        SkipSeparators();
        while (position_ < text_.size()) {
            if (std::isalpha(static_cast<unsigned char>(text_[position_]))) command = text_[position_++];
            ExecuteCommand(command);
            // Further points after a "move to" are lines.
            if (command == 'M') command = 'L';
            if (command == 'm') command = 'l';
            SkipSeparators();
        }
        return std::move(subPaths_);
    }

private:
    void SkipSeparators() {
        constexpr std::string_view kSeparators = " ,\n";
        while (position_ < text_.size() && kSeparators.find(text_[position_]) != kSeparators.npos)
            ++position_;
    }

    float ReadNumber() {
        SkipSeparators();
        float number = 0;
        const char* end = text_.data() + text_.size();
        const auto result = std::from_chars(text_.data() + position_, end, number);
        if (result.ec != std::errc())
            throw std::runtime_error("a number is missing in the path " + std::string(text_));
        position_ = static_cast<std::size_t>(result.ptr - text_.data());
        return number;
    }

    // Reads a 0 or 1, which may stand directly before the next number.
    bool ReadFlag() {
        SkipSeparators();
        return position_ < text_.size() && text_[position_++] == '1';
    }

    glm::vec2 ReadPoint(bool isRelative) {
        const float x = ReadNumber(), y = ReadNumber();
        return isRelative ? pen_ + glm::vec2(x, y) : glm::vec2(x, y);
    }

    void MoveTo(const glm::vec2& start) {
        pen_ = start;
        subPaths_.push_back({pen_, {}, false});
    }

    void CurveTo(const glm::vec2& control1, const glm::vec2& control2, const glm::vec2& end) {
        if (subPaths_.empty() || subPaths_.back().isClosed) MoveTo(pen_);
        subPaths_.back().curves.push_back({control1, control2, end});
        lastControl_ = control2;
        pen_ = end;
    }

    void LineTo(const glm::vec2& end) { CurveTo(pen_, end, end); }

    // Draws a quadratic curve as a cubic one. Each control point of the cubic curve lies two thirds of the
    // way from an end to the single control point of the quadratic curve.
    void QuadraticCurveTo(const glm::vec2& control, const glm::vec2& end) {
        CurveTo(pen_ + (control - pen_) * (2 / 3.0f), end + (control - end) * (2 / 3.0f), end);
    }

    // Reads the numbers after an SVG command, and draws what the command demands. Commands in lower case have
    // relative coordinates.
    void ExecuteCommand(char command) {
        const bool isRelative = std::islower(static_cast<unsigned char>(command));
        const char previous = lastCommand_;
        lastCommand_ = static_cast<char>(std::toupper(command));
        switch (lastCommand_) {
            case 'M':
                return MoveTo(ReadPoint(isRelative));
            case 'L':
                return LineTo(ReadPoint(isRelative));
            case 'H': {  // a horizontal line
                const float x = ReadNumber();
                return LineTo({isRelative ? pen_.x + x : x, pen_.y});
            }
            case 'V': {  // a vertical line
                const float y = ReadNumber();
                return LineTo({pen_.x, isRelative ? pen_.y + y : y});
            }
            case 'C': {  // a cubic Bézier curve
                const glm::vec2 control1 = ReadPoint(isRelative), control2 = ReadPoint(isRelative);
                return CurveTo(control1, control2, ReadPoint(isRelative));
            }
            case 'S': {  // continues the previous curve smoothly
                const bool followsCurve = previous == 'C' || previous == 'S';
                const glm::vec2 control1 = followsCurve ? pen_ * 2.0f - lastControl_ : pen_;
                const glm::vec2 control2 = ReadPoint(isRelative);
                return CurveTo(control1, control2, ReadPoint(isRelative));
            }
            case 'Q': {  // a quadratic Bézier curve
                const glm::vec2 control = ReadPoint(isRelative);
                return QuadraticCurveTo(control, ReadPoint(isRelative));
            }
            case 'A': {  // an arc of an ellipse
                const float radiusX = ReadNumber(), radiusY = ReadNumber(), rotation = ReadNumber();
                const bool isLarge = ReadFlag(), isClockwise = ReadFlag();
                return ArcTo({radiusX, radiusY}, rotation, isLarge, isClockwise, ReadPoint(isRelative));
            }
            case 'Z':  // closes the sub-path with a line to its start
                if (subPaths_.empty()) break;
                subPaths_.back().isClosed = true;
                pen_ = subPaths_.back().start;
                return;
        }
        throw std::runtime_error("a path can't have the command " + std::string(1, command));
    }

    // Returns the centre of a circle with radius 1 on which an arc goes from `start` to the opposite point
    // -start. Two such circles pass through both points, and their centres lie on opposite sides of the line
    // between the points. The arc's length and direction say which of the two is meant.
    static glm::vec2 UnitArcCentre(const glm::vec2& start, bool isLarge, bool isClockwise) {
        // The origin, the start and the centre form a right triangle whose longest side is the radius 1. The
        // ratio is the centre's distance from the origin, divided by the start's distance from the origin.
        const float distanceRatio = std::sqrt(std::max(0.0f, 1 / glm::dot(start, start) - 1));
        const float side = isLarge == isClockwise ? -1.0f : 1.0f;
        const glm::vec2 perpendicular(start.y, -start.x);
        return perpendicular * (distanceRatio * side);
    }

    // Returns by which angle an arc turns from its start to its end. Both directions lead to the end, so the
    // sign of the angle has to fit the direction: clockwise arcs have a positive angle, because y points
    // down.
    static float SweepAngle(float startAngle, float endAngle, bool isClockwise) {
        constexpr float kFullCircle = 2 * std::numbers::pi_v<float>;
        const float sweep = endAngle - startAngle;
        if (isClockwise && sweep < 0) return sweep + kFullCircle;
        if (!isClockwise && sweep > 0) return sweep - kFullCircle;
        return sweep;
    }

    // An ellipse on which an arc of a path lies. Arcs are easier to compute on a circle of radius 1, so this
    // converts between points of the path and "unit points", for which the ellipse is such a circle. The
    // origin of the unit points is `origin` in the path.
    struct Ellipse {
        glm::vec2 origin;
        glm::vec2 xAxis, yAxis;  // directions of the ellipse's axes in the path
        glm::vec2 radius;        // along these axes

        glm::vec2 OffsetToUnit(const glm::vec2& offset) const {
            return glm::vec2(glm::dot(offset, xAxis), glm::dot(offset, yAxis)) / radius;
        }
        glm::vec2 ToPath(const glm::vec2& unitPoint) const {
            const glm::vec2 scaled = unitPoint * radius;
            return origin + xAxis * scaled.x + yAxis * scaled.y;
        }
    };

    // Draws an arc of an ellipse whose x axis is rotated by so many degrees. An SVG path only says where the
    // arc ends, so the ellipse's centre has to be found first.
    void ArcTo(const glm::vec2& radius, float degrees, bool isLarge, bool isClockwise, const glm::vec2& end) {
        const glm::vec2 start = pen_;
        if (start == end) return;
        if (radius.x == 0 || radius.y == 0) return LineTo(end);
        const float rotation = degrees * std::numbers::pi_v<float> / 180;
        const glm::vec2 xAxis(std::cos(rotation), std::sin(rotation)), yAxis(-xAxis.y, xAxis.x);
        // The origin is halfway between start and end, so the arc goes from a unit point to its opposite.
        Ellipse ellipse{(start + end) / 2.0f, xAxis, yAxis, radius};
        const glm::vec2 givenUnitStart = ellipse.OffsetToUnit((start - end) / 2.0f);
        // An ellipse that is too small to reach both points is enlarged until it does, as SVG demands.
        const float enlargement = std::sqrt(std::max(glm::dot(givenUnitStart, givenUnitStart), 1.0f));
        ellipse.radius *= enlargement;
        const glm::vec2 unitStart = givenUnitStart / enlargement, unitEnd = -unitStart;
        const glm::vec2 unitCentre = UnitArcCentre(unitStart, isLarge, isClockwise);

        const float startAngle = std::atan2(unitStart.y - unitCentre.y, unitStart.x - unitCentre.x);
        const float endAngle = std::atan2(unitEnd.y - unitCentre.y, unitEnd.x - unitCentre.x);
        AddArcCurves(ellipse, unitCentre, startAngle, SweepAngle(startAngle, endAngle, isClockwise), end);
    }

    // Adds an arc as Bézier curves, each for a quarter of the ellipse or less. The angles and the centre are
    // those of a circle with radius 1, which `ellipse` converts to the path. The last curve ends exactly at
    // `end`.
    void AddArcCurves(const Ellipse& ellipse, const glm::vec2& unitCentre, float startAngle, float sweep,
                      const glm::vec2& end) {
        constexpr float kQuarter = std::numbers::pi_v<float> / 2;
        constexpr float kTolerance = 1e-3f;  // in quarters, so that a rounding error doesn't add a curve
        const int count = std::max(1, static_cast<int>(std::ceil(std::abs(sweep) / kQuarter - kTolerance)));
        const float step = sweep / static_cast<float>(count);
        // With control points at this distance along the tangents, a Bézier curve comes closest to an arc.
        const float controlLength = std::tan(step / 4) * 4 / 3;
        for (int i = 0; i < count; ++i) {
            const float from = startAngle + step * static_cast<float>(i), to = from + step;
            const glm::vec2 first(std::cos(from), std::sin(from)), last(std::cos(to), std::sin(to));
            const glm::vec2 firstTangent(-first.y, first.x), lastTangent(-last.y, last.x);
            const bool isLastCurve = i + 1 == count;
            CurveTo(ellipse.ToPath(unitCentre + first + firstTangent * controlLength),
                    ellipse.ToPath(unitCentre + last - lastTangent * controlLength),
                    isLastCurve ? end : ellipse.ToPath(unitCentre + last));
        }
    }

    std::string_view text_;
    std::size_t position_ = 0;
    char lastCommand_ = 0;                     // in upper case
    glm::vec2 pen_{0, 0}, lastControl_{0, 0};  // end of the last curve, and its second control point
    std::vector<SubPath> subPaths_;
};

// An outline in FreeType's format. FreeType fills the outlines of letters, and fills ours as well.
class Outline {
public:
    FT_Outline outline{};
    std::vector<FT_Vector> points;
    std::vector<std::decay_t<decltype(*outline.tags)>> tags;  // the types depend on FreeType's version
    std::vector<std::decay_t<decltype(*outline.contours)>> contourEnds;

    // Lets FreeType's struct point to the vectors. To be called after they have changed their size, because
    // that can move them in memory.
    void PointToVectors() {
        outline.points = points.data();
        outline.tags = tags.data();
        outline.contours = contourEnds.data();
        outline.n_points = static_cast<short>(points.size());
        outline.n_contours = static_cast<short>(contourEnds.size());
    }
};

struct FreeType {
    FT_Library library = nullptr;
    FT_Stroker stroker = nullptr;

    FreeType() {
        if (FT_Init_FreeType(&library) || FT_Stroker_New(library, &stroker))
            throw std::runtime_error("can't start FreeType");
    }
    ~FreeType() {
        FT_Stroker_Done(stroker);
        FT_Done_FreeType(library);
    }
    static FreeType& Instance() {
        static FreeType instance;
        return instance;
    }
};

// Converts points of a path to FreeType's units, which are 64ths of a pixel with y pointing up.
struct ToFreeType {
    int pixelsPerUnit, height;

    FT_Vector operator()(const glm::vec2& point) const {
        const auto scale = [&](float value) {
            return std::lround(value * static_cast<float>(pixelsPerUnit) * 64);
        };
        return {scale(point.x), height * 64 - scale(point.y)};
    }
};

// Passes a line to FreeType's stroker, which computes the outline around it, because FreeType can only draw
// filled areas.
void AddStroke(FT_Stroker stroker, const SubPath& subPath, const ToFreeType& convert) {
    FT_Vector start = convert(subPath.start);
    const auto isAtStart = [&](const glm::vec2& point) {
        const FT_Vector converted = convert(point);
        return converted.x == start.x && converted.y == start.y;
    };
    const auto hasLength = [&](const Curve& curve) {
        return !isAtStart(curve.end) || !isAtStart(curve.control2);
    };
    if (std::ranges::none_of(subPath.curves, hasLength)) return;  // FreeType can't stroke a single point
    FT_Stroker_BeginSubPath(stroker, &start, !subPath.isClosed);
    for (const Curve& curve : subPath.curves) {
        FT_Vector control1 = convert(curve.control1), control2 = convert(curve.control2),
                  end = convert(curve.end);
        if (curve.IsLine())
            FT_Stroker_LineTo(stroker, &end);
        else
            FT_Stroker_CubicTo(stroker, &control1, &control2, &end);
    }
    FT_Stroker_EndSubPath(stroker);
}

// Returns the outline of lines with this width along the path. FreeType first counts the points of that
// outline, so that there is room for them.
Outline MakeStrokeOutline(const std::vector<SubPath>& subPaths, const ToFreeType& convert, float lineWidth) {
    FT_Stroker stroker = FreeType::Instance().stroker;
    constexpr float kHalfPixel = 32;  // in FreeType's units
    const long radius = std::lround(lineWidth * static_cast<float>(convert.pixelsPerUnit) * kHalfPixel);
    FT_Stroker_Set(stroker, radius, FT_STROKER_LINECAP_ROUND, FT_STROKER_LINEJOIN_ROUND, 0);
    for (const SubPath& subPath : subPaths) AddStroke(stroker, subPath, convert);

    FT_UInt pointCount = 0, contourCount = 0;
    FT_Stroker_GetCounts(stroker, &pointCount, &contourCount);
    Outline stroke;
    stroke.points.resize(pointCount);
    stroke.tags.resize(pointCount);
    stroke.contourEnds.resize(contourCount);
    stroke.PointToVectors();
    // FreeType appends to the outline, so the outline has to be empty, although its vectors aren't.
    stroke.outline.n_points = stroke.outline.n_contours = 0;
    FT_Stroker_Export(stroker, &stroke.outline);
    return stroke;
}

// Returns the outline of the area that the path encloses. With `evenOdd`, an area that is enclosed twice is a
// hole, like with SVG's fill rule "evenodd". Each point has a tag that says whether the outline passes
// through it ("on") or it is a control point of a curve.
Outline MakeFillOutline(const std::vector<SubPath>& subPaths, const ToFreeType& convert, bool evenOdd) {
    Outline area;
    const auto add = [&](const glm::vec2& point, char tag) {
        area.points.push_back(convert(point));
        area.tags.push_back(tag);
    };
    for (const SubPath& subPath : subPaths) {
        add(subPath.start, FT_CURVE_TAG_ON);
        for (const Curve& curve : subPath.curves) {
            if (!curve.IsLine()) {
                add(curve.control1, FT_CURVE_TAG_CUBIC);
                add(curve.control2, FT_CURVE_TAG_CUBIC);
            }
            add(curve.end, FT_CURVE_TAG_ON);
        }
        area.contourEnds.push_back(static_cast<short>(area.points.size() - 1));
    }
    area.PointToVectors();
    area.outline.flags = evenOdd ? FT_OUTLINE_EVEN_ODD_FILL : 0;
    return area;
}

// Computes how much of each pixel an outline covers, from 0 to 255. Returns false if FreeType can't do that.
bool Rasterise(Outline& outline, const glm::ivec2& size, std::vector<unsigned char>& coverage) {
    FT_Bitmap bitmap{};
    bitmap.rows = static_cast<unsigned>(size.y);
    bitmap.width = static_cast<unsigned>(size.x);
    bitmap.pitch = size.x;
    bitmap.buffer = coverage.data();
    bitmap.num_grays = 256;
    bitmap.pixel_mode = FT_PIXEL_MODE_GRAY;
    return FT_Outline_Get_Bitmap(FreeType::Instance().library, &outline.outline, &bitmap) == 0;
}

}  // namespace

VectorCanvas::VectorCanvas(const glm::ivec2& sizeInUnits, int pixelsPerUnit)
    : size_(sizeInUnits * pixelsPerUnit),
      pixelsPerUnit_(pixelsPerUnit),
      pixels_(static_cast<std::size_t>(size_.x * size_.y), glm::vec4(0)) {}

// Converts the path to an outline, lets FreeType compute which pixels it covers, and colours these.
void VectorCanvas::Draw(std::string_view path, const Colour& colour, float lineWidth, bool evenOdd) {
    const auto subPaths = PathReader(path).Read();
    const ToFreeType convert{pixelsPerUnit_, size_.y};
    const bool isStroked = lineWidth > 0;  // otherwise, the path's area is filled
    Outline outline = isStroked ? MakeStrokeOutline(subPaths, convert, lineWidth)
                                : MakeFillOutline(subPaths, convert, evenOdd);
    std::vector<unsigned char> coverage(pixels_.size());
    if (!Rasterise(outline, size_, coverage))
        throw std::runtime_error("FreeType can't draw the path " + std::string(path));
    Blend(coverage, colour);
}

// Draws the colour over the canvas. `coverage` says for each pixel how much of it the shape fills, up to 255.
// A pixel's new colour is the average of the old and the drawn one, weighted by how much is seen of each.
void VectorCanvas::Blend(const std::vector<unsigned char>& coverage, const Colour& colour) {
    for (std::size_t i = 0; i < pixels_.size(); ++i) {
        const float alpha = static_cast<float>(coverage[i]) / 255 * colour.a;
        if (alpha <= 0) continue;
        glm::vec4& pixel = pixels_[i];
        const float oldWeight = pixel.a * (1 - alpha), newAlpha = oldWeight + alpha;
        const glm::vec3 drawnColour(colour.r, colour.g, colour.b);
        pixel = {(glm::vec3(pixel) * oldWeight + drawnColour * alpha) / newAlpha, newAlpha};
    }
}

std::shared_ptr<Texture> VectorCanvas::ToTexture() const {
    std::vector<std::uint8_t> bytes;
    bytes.reserve(pixels_.size() * 4);
    for (const glm::vec4& pixel : pixels_)
        for (int i = 0; i < 4; ++i) bytes.push_back(static_cast<std::uint8_t>(std::lround(pixel[i] * 255)));
    auto texture = std::make_shared<Texture>(size_);
    texture->WritePixels({0, 0}, size_, bytes);
    return texture;
}

}  // namespace tools
