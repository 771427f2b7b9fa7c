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

    // SvgPathReader::LineTo() marks straight lines by giving them a second control point at their end.
    bool IsLine() const { return control2 == end; }
};

// A part of a path that is drawn without lifting the pen.
struct SubPath {
    glm::vec2 start;
    std::vector<Curve> curves;
    bool isClosed = false;
};

// Reads the commands of an SVG path like "M2 2 L9 2 A7 7 0 0 1 2 9 Z", and turns all lines and arcs into
// Bézier curves.
class SvgPathReader {
public:
    explicit SvgPathReader(std::string_view text) : text_(text) {}

    // Reads one command after the other. Some depend on the previous command: a repeated letter can be left
    // out, and a smooth curve continues the previous curve.
    std::vector<SubPath> Read() {
        char previousCommand = 0;
        SkipSeparators();
        while (position_ < text_.size()) {
            const char command = ReadOrRepeatCommand(previousCommand);
            ReadAndAddSegment(command, previousCommand);
            previousCommand = command;
            SkipSeparators();
        }
        return std::move(subPaths_);
    }

private:
    // Reads the letter of the next command. In SVG, the letter can be left out if the command is the same as
    // the one before: "L5 5 9 9" has two lines.
    char ReadOrRepeatCommand(char previousCommand) {
        const char next = text_[position_];
        if (!std::isalpha(static_cast<unsigned char>(next))) return ImpliedCommand(previousCommand, next);
        ++position_;
        return next;
    }

    // Returns the command of numbers that follow the previous command's numbers without a letter. `next` is
    // their first character.
    static char ImpliedCommand(char previousCommand, char next) {
        const bool hasNoNumbers = previousCommand == 'Z' || previousCommand == 'z';
        if (hasNoNumbers) ThrowBadCommand(next);
        if (previousCommand == 'M') return 'L';  // further points after a "move to" are lines
        if (previousCommand == 'm') return 'l';
        return previousCommand;
    }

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

    float ReadCoordinate(bool isRelative, float currentCoordinate) {
        const float number = ReadNumber();
        return isRelative ? currentCoordinate + number : number;
    }

    glm::vec2 ReadPoint(bool isRelative) {
        const float x = ReadCoordinate(isRelative, currentPoint_.x);
        const float y = ReadCoordinate(isRelative, currentPoint_.y);
        return {x, y};
    }

    void MoveTo(const glm::vec2& start) {
        currentPoint_ = start;
        subPaths_.push_back({currentPoint_, {}, false});
    }

    void CubicCurveTo(const glm::vec2& control1, const glm::vec2& control2, const glm::vec2& end) {
        if (subPaths_.empty() || subPaths_.back().isClosed) MoveTo(currentPoint_);
        subPaths_.back().curves.push_back({control1, control2, end});
        lastControl_ = control2;
        currentPoint_ = end;
    }

    void LineTo(const glm::vec2& end) { CubicCurveTo(currentPoint_, end, end); }

    // Appends a quadratic curve as a cubic curve. Each control point of the cubic curve lies two thirds of
    // the way from an end to the single control point of the quadratic curve.
    void QuadraticCurveTo(const glm::vec2& control, const glm::vec2& end) {
        CubicCurveTo(currentPoint_ + (control - currentPoint_) * (2 / 3.0f),
                     end + (control - end) * (2 / 3.0f), end);
    }

    // Closes the sub-path with a line to its start.
    void ClosePath() {
        subPaths_.back().isClosed = true;
        currentPoint_ = subPaths_.back().start;
    }

    // Returns the first control point for a curve that continues the previous one smoothly: the last control
    // point of the previous curve, mirrored at the current point. After other commands, the control point is
    // the current point.
    glm::vec2 ReflectedControlPoint(char previousCommand) const {
        constexpr std::string_view kCurveCommands = "CcSs";
        const bool followsCurve = kCurveCommands.find(previousCommand) != kCurveCommands.npos;
        return followsCurve ? currentPoint_ * 2.0f - lastControl_ : currentPoint_;
    }

    [[noreturn]] static void ThrowBadCommand(char letter) {
        throw std::runtime_error("a path can't have the command " + std::string(1, letter));
    }

    // Reads the numbers of an SVG command, and appends the command's line or curve to the path. Commands in
    // lower case have coordinates relative to the current point. SVG's command "T" isn't supported.
    void ReadAndAddSegment(char command, char previousCommand) {
        const bool isRelative = std::islower(static_cast<unsigned char>(command));
        switch (std::toupper(command)) {
            case 'M':
                return MoveTo(ReadPoint(isRelative));
            case 'L':
                return LineTo(ReadPoint(isRelative));
            case 'H':  // a horizontal line
                return LineTo({ReadCoordinate(isRelative, currentPoint_.x), currentPoint_.y});
            case 'V':  // a vertical line
                return LineTo({currentPoint_.x, ReadCoordinate(isRelative, currentPoint_.y)});
            case 'C': {  // a cubic Bézier curve
                const glm::vec2 control1 = ReadPoint(isRelative);
                const glm::vec2 control2 = ReadPoint(isRelative);
                const glm::vec2 end = ReadPoint(isRelative);
                return CubicCurveTo(control1, control2, end);
            }
            case 'S': {  // a cubic Bézier curve that continues the previous one smoothly, if there is one
                const glm::vec2 control1 = ReflectedControlPoint(previousCommand);
                const glm::vec2 control2 = ReadPoint(isRelative);
                const glm::vec2 end = ReadPoint(isRelative);
                return CubicCurveTo(control1, control2, end);
            }
            case 'Q': {  // a quadratic Bézier curve
                const glm::vec2 control = ReadPoint(isRelative);
                const glm::vec2 end = ReadPoint(isRelative);
                return QuadraticCurveTo(control, end);
            }
            case 'A':
                return ReadAndAddArc(isRelative);
            case 'Z':
                if (subPaths_.empty()) ThrowBadCommand(command);  // no path has begun yet
                return ClosePath();
            default:
                ThrowBadCommand(command);
        }
    }

    // Reads the numbers of an arc of an ellipse, and appends the arc to the path.
    void ReadAndAddArc(bool isRelative) {
        const float radiusX = ReadNumber(), radiusY = ReadNumber(), ellipseRotationDegrees = ReadNumber();
        const bool isLargeArc = ReadFlag(), isClockwise = ReadFlag();
        const glm::vec2 end = ReadPoint(isRelative);
        ArcTo({radiusX, radiusY}, ellipseRotationDegrees, isLargeArc, isClockwise, end);
    }

    // Returns the centre of a circle with radius 1 on which an arc goes from `start` to the opposite point
    // -start. Two such circles pass through both points, and their centres lie on opposite sides of the line
    // between the points. The arc's length and direction say which of the two is meant.
    static glm::vec2 UnitArcCentre(const glm::vec2& start, bool isLargeArc, bool isClockwise) {
        // The origin, the start and the centre form a right triangle whose longest side is the radius 1. The
        // ratio is the centre's distance from the origin, divided by the start's distance from the origin.
        const float distanceRatio = std::sqrt(std::max(0.0f, 1 / glm::dot(start, start) - 1));
        const float side = isLargeArc == isClockwise ? -1.0f : 1.0f;
        const glm::vec2 perpendicular(start.y, -start.x);
        return perpendicular * (distanceRatio * side);
    }

    // Returns by which angle an arc turns from its start to its end. Both directions lead to the end, so the
    // sign of the angle has to fit the direction: clockwise arcs have a positive angle, because y points
    // down.
    static float SweepAngle(float startAngle, float endAngle, bool isClockwise) {
        constexpr float kFullCircle = 2 * std::numbers::pi_v<float>;
        const float sweepAngle = endAngle - startAngle;
        if (isClockwise && sweepAngle < 0) return sweepAngle + kFullCircle;
        if (!isClockwise && sweepAngle > 0) return sweepAngle - kFullCircle;
        return sweepAngle;
    }

    // Coordinates in which an ellipse of the path is a circle with the radius 1, because arcs are easier to
    // compute there.
    struct UnitCircleSpace {
        glm::vec2 origin;        // where in the path the point (0, 0) is
        glm::vec2 xAxis, yAxis;  // directions of the ellipse's axes in the path
        glm::vec2 radii;         // along these axes

        // Converts an offset from `origin` in the path.
        glm::vec2 OffsetToCircle(const glm::vec2& offset) const {
            return glm::vec2(glm::dot(offset, xAxis), glm::dot(offset, yAxis)) / radii;
        }
        glm::vec2 ToPath(const glm::vec2& circlePoint) const {
            const glm::vec2 scaled = circlePoint * radii;
            return origin + xAxis * scaled.x + yAxis * scaled.y;
        }
    };

    // Returns the factor by which an ellipse has to grow so that it touches both ends of its arc. SVG demands
    // this if the path's radii are too small (SVG 1.1, appendix F.6.6). `start` is the arc's start in the
    // coordinates in which the ellipse is the unit circle, and the arc's end is at -start.
    static float RadiiScaleToReachEnds(const glm::vec2& start) {
        return std::sqrt(std::max(glm::dot(start, start), 1.0f));
    }

    // An arc of an ellipse. The centre and the angles are those of the circle.
    struct Arc {
        UnitCircleSpace circleSpace;
        glm::vec2 circleCentre;
        float startAngle, sweepAngle;
    };

    // Appends an arc of an ellipse. `radii` are the ellipse's radii along its own axes, and
    // `ellipseRotationDegrees` is how far these axes are rotated.
    void ArcTo(const glm::vec2& radii, float ellipseRotationDegrees, bool isLargeArc, bool isClockwise,
               const glm::vec2& end) {
        const glm::vec2 start = currentPoint_;
        if (start == end) return;
        if (radii.x == 0 || radii.y == 0) return LineTo(end);
        AddArcCurves(ArcFromEndpoints(start, end, radii, ellipseRotationDegrees, isLargeArc, isClockwise),
                     end);
    }

    static UnitCircleSpace MakeUnitCircleSpace(const glm::vec2& origin, const glm::vec2& radii,
                                               float degrees) {
        const float rotation = degrees * std::numbers::pi_v<float> / 180;
        const glm::vec2 xAxis(std::cos(rotation), std::sin(rotation)), yAxis(-xAxis.y, xAxis.x);
        return {origin, xAxis, yAxis, radii};
    }

    static float AngleFromXAxis(const glm::vec2& direction) { return std::atan2(direction.y, direction.x); }

    // Finds the centre of an arc and its angles, because an SVG path only has the arc's two ends (SVG 1.1,
    // appendix F.6.5). Uses coordinates in which the ellipse is a circle with the radius 1.
    static Arc ArcFromEndpoints(const glm::vec2& start, const glm::vec2& end, const glm::vec2& radii,
                                float ellipseRotationDegrees, bool isLargeArc, bool isClockwise) {
        // The origin is halfway between start and end, so their coordinates only differ in the sign.
        const glm::vec2 origin = (start + end) / 2.0f, startFromOrigin = (start - end) / 2.0f;
        UnitCircleSpace circleSpace = MakeUnitCircleSpace(origin, radii, ellipseRotationDegrees);
        const glm::vec2 unscaledStart = circleSpace.OffsetToCircle(startFromOrigin);
        const float radiiScale = RadiiScaleToReachEnds(unscaledStart);  // 1 unless the radii are too small
        circleSpace.radii *= radiiScale;
        const glm::vec2 circleStart = unscaledStart / radiiScale, circleEnd = -circleStart;

        const glm::vec2 circleCentre = UnitArcCentre(circleStart, isLargeArc, isClockwise);
        const float startAngle = AngleFromXAxis(circleStart - circleCentre);
        const float endAngle = AngleFromXAxis(circleEnd - circleCentre);
        return {circleSpace, circleCentre, startAngle, SweepAngle(startAngle, endAngle, isClockwise)};
    }

    // Adds an arc as Bézier curves, each for a quarter of the ellipse or less, because a single curve can't
    // follow a longer arc closely. The last curve ends exactly at `arcEnd`, without rounding errors.
    void AddArcCurves(const Arc& arc, const glm::vec2& arcEnd) {
        constexpr float kQuarterTurn = std::numbers::pi_v<float> / 2;
        constexpr float kQuarterCountTolerance = 1e-3f;  // keeps rounding errors from adding a curve
        const float quarterCount = std::abs(arc.sweepAngle) / kQuarterTurn;
        const int curveCount =
            std::max(1, static_cast<int>(std::ceil(quarterCount - kQuarterCountTolerance)));
        const float anglePerCurve = arc.sweepAngle / static_cast<float>(curveCount);
        for (int i = 0; i < curveCount; ++i) {
            const float startAngle = arc.startAngle + anglePerCurve * static_cast<float>(i);
            const Curve curve = ArcCurve(arc, startAngle, anglePerCurve);
            const bool isLastCurve = i + 1 == curveCount;
            CubicCurveTo(curve.control1, curve.control2, isLastCurve ? arcEnd : curve.end);
        }
    }

    // Returns the Bézier curve that comes closest to a piece of an arc, which is a quarter of the ellipse or
    // less. The curve leaves and reaches the piece's ends in the direction of the tangents there.
    static Curve ArcCurve(const Arc& arc, float startAngle, float sweepAngle) {
        const float endAngle = startAngle + sweepAngle;
        const glm::vec2 startOffset(std::cos(startAngle), std::sin(startAngle));  // from the centre
        const glm::vec2 endOffset(std::cos(endAngle), std::sin(endAngle));
        const glm::vec2 startTangent(-startOffset.y, startOffset.x), endTangent(-endOffset.y, endOffset.x);
        const float controlDistance = std::tan(sweepAngle / 4) * 4 / 3;  // from the ends, along the tangents
        const glm::vec2 start = arc.circleCentre + startOffset, end = arc.circleCentre + endOffset;
        return {.control1 = arc.circleSpace.ToPath(start + startTangent * controlDistance),
                .control2 = arc.circleSpace.ToPath(end - endTangent * controlDistance),
                .end = arc.circleSpace.ToPath(end)};
    }

    std::string_view text_;
    std::size_t position_ = 0;
    glm::vec2 currentPoint_{0, 0}, lastControl_{0, 0};  // end of the last curve, and its second control point
    std::vector<SubPath> subPaths_;
};

// The outline of an area, as points for FreeType. That library draws letters by filling their outlines, and
// can fill any other outline as well.
struct Outline {
    std::vector<FT_Vector> points;
    // The types of these elements depend on FreeType's version.
    std::vector<std::remove_pointer_t<decltype(FT_Outline::tags)>> tags;  // the kind of each point
    std::vector<std::remove_pointer_t<decltype(FT_Outline::contours)>> contourEnds;
    int flags = 0;  // FreeType's FT_OUTLINE_…

    // Returns the struct that FreeType needs. The struct points to the vectors, so the struct is valid until
    // one of the vectors changes.
    FT_Outline ForFreeType() {
        FT_Outline outline{};
        outline.points = points.data();
        outline.tags = tags.data();
        outline.contours = contourEnds.data();
        outline.n_points = static_cast<short>(points.size());
        outline.n_contours = static_cast<short>(contourEnds.size());
        outline.flags = flags;
        return outline;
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
struct FreeTypeConverter {
    int pixelsPerUnit, height;

    FT_Vector operator()(const glm::vec2& point) const {
        const auto scale = [&](float value) {
            return std::lround(value * static_cast<float>(pixelsPerUnit) * 64);
        };
        return {scale(point.x), height * 64 - scale(point.y)};
    }
};

// Returns whether a sub-path is only a point: all ends of its curves, and the control points before them, are
// at its start after rounding to FreeType's units.
bool IsSinglePoint(const SubPath& subPath, const FreeTypeConverter& toFreeType) {
    const FT_Vector start = toFreeType(subPath.start);
    const auto isAtStart = [&](const glm::vec2& point) {
        const FT_Vector converted = toFreeType(point);
        return converted.x == start.x && converted.y == start.y;
    };
    return std::ranges::all_of(subPath.curves, [&](const Curve& curve) {
        return isAtStart(curve.end) && isAtStart(curve.control2);
    });
}

// Passes a sub-path to FreeType's stroker, which computes the outline around the line, because FreeType can
// only draw filled areas. Leaves out single points, which FreeType can't stroke.
void AddStroke(FT_Stroker stroker, const SubPath& subPath, const FreeTypeConverter& toFreeType) {
    if (IsSinglePoint(subPath, toFreeType)) return;
    FT_Vector start = toFreeType(subPath.start);
    FT_Stroker_BeginSubPath(stroker, &start, !subPath.isClosed);
    for (const Curve& curve : subPath.curves) {
        FT_Vector control1 = toFreeType(curve.control1), control2 = toFreeType(curve.control2),
                  end = toFreeType(curve.end);
        if (curve.IsLine())
            FT_Stroker_LineTo(stroker, &end);
        else
            FT_Stroker_CubicTo(stroker, &control1, &control2, &end);
    }
    FT_Stroker_EndSubPath(stroker);
}

// Returns the outline that the stroker has computed. The vectors get their size first, because FreeType only
// writes to memory that exists.
Outline ExportStroke(FT_Stroker stroker) {
    FT_UInt pointCount = 0, contourCount = 0;
    FT_Stroker_GetCounts(stroker, &pointCount, &contourCount);
    Outline outline;
    outline.points.resize(pointCount);
    outline.tags.resize(pointCount);
    outline.contourEnds.resize(contourCount);
    FT_Outline exported = outline.ForFreeType();
    exported.n_points = exported.n_contours = 0;  // FreeType appends, and has to begin at the vectors' start
    FT_Stroker_Export(stroker, &exported);
    return outline;
}

// Returns the outline of lines with this width along the path. The width is in the path's units.
Outline MakeStrokeOutline(const std::vector<SubPath>& subPaths, const FreeTypeConverter& toFreeType,
                          float lineWidth) {
    FT_Stroker stroker = FreeType::Instance().stroker;
    constexpr float kHalfPixel = 32;  // FreeType counts in 64ths of a pixel
    const long radius = std::lround(lineWidth * static_cast<float>(toFreeType.pixelsPerUnit) * kHalfPixel);
    // FT_Stroker_Set() also removes the lines of the previous path from the stroker.
    FT_Stroker_Set(stroker, radius, FT_STROKER_LINECAP_ROUND, FT_STROKER_LINEJOIN_ROUND, 0);
    for (const SubPath& subPath : subPaths) AddStroke(stroker, subPath, toFreeType);
    return ExportStroke(stroker);
}

// Converts a path to an outline that FreeType can fill. With `usesEvenOddRule`, an area that the path
// encloses twice is a hole, like with SVG's fill rule "evenodd".
Outline MakeFillOutline(const std::vector<SubPath>& subPaths, const FreeTypeConverter& toFreeType,
                        bool usesEvenOddRule) {
    Outline outline;
    const auto addPoint = [&](const glm::vec2& point, char tag) {
        outline.points.push_back(toFreeType(point));
        outline.tags.push_back(tag);
    };
    for (const SubPath& subPath : subPaths) {
        addPoint(subPath.start, FT_CURVE_TAG_ON);
        for (const Curve& curve : subPath.curves) {
            if (!curve.IsLine()) {
                addPoint(curve.control1, FT_CURVE_TAG_CUBIC);
                addPoint(curve.control2, FT_CURVE_TAG_CUBIC);
            }
            addPoint(curve.end, FT_CURVE_TAG_ON);
        }
        outline.contourEnds.push_back(static_cast<short>(outline.points.size() - 1));
    }
    outline.flags = usesEvenOddRule ? FT_OUTLINE_EVEN_ODD_FILL : 0;
    return outline;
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
    FT_Outline freeTypeOutline = outline.ForFreeType();
    return FT_Outline_Get_Bitmap(FreeType::Instance().library, &freeTypeOutline, &bitmap) == 0;
}

}  // namespace

VectorCanvas::VectorCanvas(const glm::ivec2& sizeInUnits, int pixelsPerUnit)
    : size_(sizeInUnits * pixelsPerUnit),
      pixelsPerUnit_(pixelsPerUnit),
      pixels_(static_cast<std::size_t>(size_.x * size_.y), glm::vec4(0)) {}

// Converts the path to an outline, lets FreeType compute which pixels the outline covers, and colours these
// pixels.
void VectorCanvas::Draw(std::string_view path, const Colour& colour, float lineWidth, bool usesEvenOddRule) {
    const auto subPaths = SvgPathReader(path).Read();
    const FreeTypeConverter toFreeType{pixelsPerUnit_, size_.y};
    const bool isStroked = lineWidth > 0;  // otherwise, the path's area is filled
    Outline outline = isStroked ? MakeStrokeOutline(subPaths, toFreeType, lineWidth)
                                : MakeFillOutline(subPaths, toFreeType, usesEvenOddRule);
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
