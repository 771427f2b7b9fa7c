// What the graphics card runs for what cameras see. The same texts serve OpenGL 3.3 and ES 3.0; what a scene
// lacks is left out of them: see Painter::Program for the names in capitals.
#pragma once

namespace engine {

// Light is worked out by corner: surfaces are flat and small, or cut where it changes. Lighting knows the
// same.
inline constexpr char kSurfaceVertexShader[] = R"(
uniform mat4 toClip;
uniform mat4 toSun;
uniform float sunPixel;  // metres
uniform vec3 eye;
uniform vec3 up;
uniform vec3 aside;
uniform vec3 sunWay;
uniform vec3 sunColour;
uniform vec3 around;  // more light from everywhere
uniform float rim;
#ifdef HELD
uniform sampler2DShadow shadows;
uniform vec3 holder;
#else
uniform vec4 lamps[12];  // places, and what part of the range a metre is
uniform vec3 lampColours[12];
#endif

layout(location = 0) in vec3 position;
layout(location = 1) in vec3 normal;
layout(location = 2) in vec2 texel;
layout(location = 3) in vec4 colour;
layout(location = 4) in vec4 rowX;
layout(location = 5) in vec4 rowY;
layout(location = 6) in vec4 rowZ;
layout(location = 7) in vec4 tint;
layout(location = 8) in vec4 shine;
layout(location = 9) in vec3 style;  // lit, adds, soft

out vec3 shade;  // what is seen without the sun, and what the sun adds
out vec3 sunny;
out vec3 spot;   // its place in the sun's picture
out vec3 way;
#ifdef PICTURE
out vec2 at;
out vec4 ink;
out vec4 gloss;
out vec3 kind;
#endif

void main() {
    vec4 own = vec4(position, 1.0);
    vec3 place = vec3(dot(rowX, own), dot(rowY, own), dot(rowZ, own));
    vec3 x = vec3(rowX.x, rowY.x, rowZ.x), y = vec3(rowX.y, rowY.y, rowZ.y), z = vec3(rowX.z, rowY.z, rowZ.z);
    vec3 n = normalize(x * (normal.x / max(dot(x, x), 1e-9)) + y * (normal.y / max(dot(y, y), 1e-9)) +
                       z * (normal.z / max(dot(z, z), 1e-9)));
    vec3 light = vec3(0.5 + 0.14 * dot(n, up) + 0.07 * dot(n, aside)) + vec3(0.0, 0.0, 0.03) + around;
#ifndef HELD
    // All of them, there or not: drivers take much longer to make a loop of unknown length, and to run it.
    for (int i = 0; i < 12; ++i) {
        vec3 toLamp = lamps[i].xyz - place;
        float square = max(dot(toLamp, toLamp), 1e-8), inverse = inversesqrt(square);
        float near = max(1.0 - square * inverse * lamps[i].w, 0.0);
        light += lampColours[i] * (near * near * (0.35 + 0.65 * max(dot(n, toLamp) * inverse, 0.0)));
    }
#endif
    vec3 sun = sunColour * max(dot(n, sunWay), 0.0);
    way = place - eye;
    float across = 1.0 - abs(dot(n, way)) / max(length(way), 1e-4);
    light += rim * across * across * across * (0.6 + 0.4 * dot(n, up));
    light += 0.25 * sun;
    sun *= 0.75;
    if (style.x < 0.5) {
        light = vec3(1.0);
        sun = vec3(0.0);
    }
#ifdef HELD
    float lit = 0.0;
    for (int i = 0; i < 5; ++i) {
        vec2 beside = 0.0015 * vec2(i == 1 ? 1.0 : i == 2 ? -1.0 : 0.0, i == 3 ? 1.0 : i == 4 ? -1.0 : 0.0);
        lit += textureLod(shadows, holder + vec3(beside, 0.0), 0.0);
    }
    light += sun * lit * 0.2;
    sun = vec3(0.0);
#endif
    spot = (toSun * vec4(place + n * sunPixel * 1.5, 1.0)).xyz * 0.5 + 0.5 - vec3(0.0, 0.0, 0.0002);
#ifdef PICTURE
    shade = light;
    sunny = sun;
    at = texel;
    ink = colour * tint;
    gloss = shine;
    kind = style;
#else
    vec3 base = colour.rgb * tint.rgb;
    shade = mix(base * light, shine.rgb, shine.a);
    sunny = base * sun * (1.0 - shine.a);
#endif
    gl_Position = toClip * vec4(place, 1.0);
})";

inline constexpr char kStaticBatchVertexShader[] = R"(
uniform mat4 toClip;
uniform mat4 toSun;
uniform float sunPixel;
uniform vec3 eye;
uniform vec4 haze;
uniform vec2 hazeRange;
layout(location = 0) in vec3 middle;
layout(location = 1) in vec4 normal;
layout(location = 2) in vec4 inShade;
layout(location = 3) in vec4 inSun;
out vec3 shade;
out vec3 sunny;
out vec3 spot;
#ifdef GROUND
uniform vec4 area;
out vec2 at;
out vec3 way;
#endif
#ifdef LINE
uniform vec3 groundShade;
uniform vec3 groundSunny;
uniform vec2 pixels;  // half the picture's size
#endif
void main() {
#ifdef LINE
    // Never narrower than a pixel; instead it fades into the ground.
    vec3 across = normal.xyz * normal.w * 0.4;
    vec4 one = toClip * vec4(middle + across, 1.0), other = toClip * vec4(middle - across, 1.0);
    float own = min(one.w, other.w) > 0.1 ? length((one.xy / one.w - other.xy / other.w) * pixels) : 9.0;
    float width = max(1.25 / max(own, 0.02), 1.0);
    vec3 place = middle + across * width;
    shade = mix(groundShade, inShade.rgb, 1.0 / width) * 2.0;
    sunny = mix(groundSunny, inSun.rgb, 1.0 / width) * 2.0;
    vec3 upright = vec3(0.0, 1.0, 0.0);
#else
    vec3 place = middle, upright = normal.xyz;
    shade = inShade.rgb * 2.0;
    sunny = inSun.rgb * 2.0;
#endif
    spot = (toSun * vec4(place + upright * sunPixel * 1.5, 1.0)).xyz * 0.5 + 0.5 - vec3(0.0, 0.0, 0.0002);
#ifdef GROUND
    at = (place.xz - area.xy) * area.zw;
    way = place - eye;
#else
    float hidden = clamp((distance(place, eye) - hazeRange.x) * hazeRange.y, 0.0, 1.0) * haze.a;
    shade = mix(shade, haze.rgb, hidden);
    sunny *= 1.0 - hidden;
#endif
    gl_Position = toClip * vec4(place, 1.0);
})";

inline constexpr char kSurfaceFragmentShader[] = R"(
in vec3 shade;
in vec3 sunny;
in vec3 spot;
out vec4 pixel;

#ifdef SHADOWS
uniform sampler2DShadow shadows;
uniform vec2 step;
float Sunlit() {
#ifdef SOFT
    return 0.25 * (texture(shadows, spot + vec3(-step, 0.0)) + texture(shadows, spot + vec3(step.x, -step.y, 0.0)) +
                   texture(shadows, spot + vec3(-step.x, step.y, 0.0)) + texture(shadows, spot + vec3(step, 0.0)));
#else
    return texture(shadows, spot);
#endif
}
#else
float Sunlit() { return 1.0; }
#endif

#if defined(GROUND) || !defined(STATIC_BATCH)
uniform vec4 haze;
uniform vec2 hazeRange;
in vec3 way;
float Hidden() { return clamp((length(way) - hazeRange.x) * hazeRange.y, 0.0, 1.0) * haze.a; }
#endif

#if defined(GROUND)
#ifdef EVEN
uniform vec3 evenLight;
vec3 Light() { return evenLight; }
#else
uniform sampler2D groundLight;
in vec2 at;
vec3 Light() { return texture(groundLight, at).rgb; }
#endif
void main() {
    vec3 colour = shade * Light() * 2.0 + sunny * Sunlit();
    pixel = vec4(mix(colour, haze.rgb, Hidden()), 1.0);
}
#elif defined(STATIC_BATCH)
void main() { pixel = vec4(shade + sunny * Sunlit(), 1.0); }
#elif !defined(PICTURE)
void main() { pixel = vec4(mix(shade + sunny * Sunlit(), haze.rgb, Hidden()), 1.0); }
#else
uniform sampler2D picture;
uniform sampler2D behind;
uniform vec2 sight;  // the nearest and farthest that is seen
uniform float solid;
uniform float knowsBehind;
in vec2 at;
in vec4 ink;
in vec4 gloss;
in vec3 kind;

float Metres(float depth) {
    return 2.0 * sight.x * sight.y / (sight.y + sight.x - (depth * 2.0 - 1.0) * (sight.y - sight.x));
}

void main() {
    vec4 base = texture(picture, at) * vec4(ink.rgb * ink.a, ink.a);
    if (solid > 0.5 && base.a < 0.5) discard;
    float lit = Sunlit();
    if (kind.x > 1.5) {  // glass that shows shadows only
        pixel = base * (1.0 - lit);
        return;
    }
    vec3 colour = base.rgb * (shade + sunny * lit);
    colour = mix(colour, gloss.rgb * base.a, gloss.a);
    float alpha = solid > 0.5 ? 1.0 : base.a * (1.0 - kind.y);
    pixel = vec4(mix(colour, haze.rgb * alpha, Hidden()), alpha);
    if (kind.z * knowsBehind > 0.0) {
        float room = Metres(texelFetch(behind, ivec2(gl_FragCoord.xy), 0).r) - Metres(gl_FragCoord.z);
        pixel *= clamp(room / kind.z, 0.0, 1.0);
    }
}
#endif
)";

inline constexpr char kDepthVertexShader[] = R"(
uniform mat4 toClip;
layout(location = 0) in vec3 position;
#ifdef STATIC_BATCH
void main() { gl_Position = toClip * vec4(position, 1.0); }
#else
layout(location = 4) in vec4 rowX;
layout(location = 5) in vec4 rowY;
layout(location = 6) in vec4 rowZ;
void main() {
    vec4 own = vec4(position, 1.0);
    gl_Position = toClip * vec4(dot(rowX, own), dot(rowY, own), dot(rowZ, own), 1.0);
}
#endif
)";
inline constexpr char kDepthFragmentShader[] = "void main() {}";

// Parts of the sun's picture become what they were without all that moves.
inline constexpr char kRestoreShadowsVertexShader[] = R"(
uniform vec4 parts[32];  // two corners of each
uniform vec2 pixels;     // of the picture
void main() {
    int corner = gl_VertexID % 6;
    vec4 part = parts[gl_VertexID / 6];
    vec2 low = floor(part.xy * pixels) - 1.0, high = ceil(part.zw * pixels) + 1.0;
    vec2 at = vec2(corner == 1 || corner == 2 || corner == 4 ? high.x : low.x,
                   corner == 2 || corner > 3 ? high.y : low.y);
    gl_Position = vec4(at / pixels * 2.0 - 1.0, 0.0, 1.0);
})";
inline constexpr char kRestoreShadowsFragmentShader[] = R"(
uniform sampler2D standing;
void main() { gl_FragDepth = texelFetch(standing, ivec2(gl_FragCoord.xy), 0).r; }
)";

// The sky changes slowly, so a net of points knows its colours. It lies behind everything.
inline constexpr char kSkyVertexShader[] = R"(
uniform vec3 right;
uniform vec3 up;
uniform vec3 forward;
uniform vec3 top;
uniform float rise;
uniform vec3 horizon;
uniform vec3 haze;
uniform vec3 sunWay;
uniform vec3 sunColour;
uniform ivec2 net;  // rectangles across and up
out vec3 colour;
#ifdef SUN
out vec3 way;
#endif
void main() {
    int cell = gl_VertexID / 6, corner = gl_VertexID % 6;
    ivec2 at = ivec2(cell % net.x, cell / net.x) +
               ivec2(corner == 1 || corner == 2 || corner == 4 ? 1 : 0, corner == 2 || corner > 3 ? 1 : 0);
    vec2 place = vec2(at) / vec2(net) * 2.0 - 1.0;
    vec3 to = normalize(forward + right * place.x + up * place.y);
    colour = mix(horizon, top, pow(clamp(to.y * rise, 0.0, 1.0), 0.65));
    colour = mix(colour, haze, smoothstep(0.03, -0.06, to.y));
    float near = max(dot(to, sunWay), 0.0);
    colour += sunColour * vec3(1.0, 0.85, 0.6) * (pow(near, 12.0) * 0.12 + pow(near, 160.0) * 0.2);
#ifdef SUN
    way = forward + right * place.x + up * place.y;
#endif
    gl_Position = vec4(place, 1.0, 1.0);
})";
inline constexpr char kSkyFragmentShader[] = R"(
in vec3 colour;
out vec4 pixel;
#ifdef SUN
uniform vec3 sunWay;
uniform vec3 sunColour;
in vec3 way;
void main() {
    float near = dot(normalize(way), sunWay);
    pixel = vec4(mix(colour, vec3(1.0, 0.96, 0.84), smoothstep(0.9988, 0.9992, near) * min(sunColour.r, 1.0)), 1.0);
}
#else
void main() { pixel = vec4(colour, 1.0); }
#endif
)";

// A flash brightens what is drawn already. Where that stands, its distance tells. What is drawn is a box
// around all that it reaches: only what stands before the box's far sides is looked at.
inline constexpr char kFlashVertexShader[] = R"(
uniform mat4 toClip;
uniform vec3 eye;
uniform vec4 flash;  // its place from the eye, and its range
out vec3 way;
const int kCorners[36] = int[36](0, 1, 3, 0, 3, 2, 4, 5, 7, 4, 7, 6, 0, 1, 5, 0, 5, 4, 2, 3, 7, 2, 7, 6, 0, 2, 6, 0, 6, 4, 1, 3, 7, 1, 7, 5);
void main() {
    int corner = kCorners[gl_VertexID];
    way = flash.xyz + (vec3(corner & 1, corner >> 1 & 1, corner >> 2) * 2.0 - 1.0) * flash.w;
    gl_Position = toClip * vec4(eye + way, 1.0);
})";
inline constexpr char kFlashFragmentShader[] = R"(
uniform sampler2D behind;
uniform vec2 sight;
uniform vec3 forward;
uniform vec4 flash;
uniform vec3 colour;
in vec3 way;
out vec4 pixel;
void main() {
    float depth = texelFetch(behind, ivec2(gl_FragCoord.xy), 0).r;
    float metres = 2.0 * sight.x * sight.y / (sight.y + sight.x - (depth * 2.0 - 1.0) * (sight.y - sight.x));
    vec3 place = way * (metres / dot(way, forward));
    vec3 n = cross(dFdx(place), dFdy(place));
    n *= -sign(dot(n, place)) / max(length(n), 1e-9);
    vec3 to = flash.xyz - place;
    float distance = max(length(to), 1e-3);
    float near = max(1.0 - distance / flash.w, 0.0);
    pixel = vec4(colour * near * near * (0.3 + 0.7 * max(dot(n, to / distance), 0.0)), 0.0);
})";

// From the world's picture to the screen: smooth edges, the tone, and its size.
inline constexpr char kPostProcessVertexShader[] = R"(
out vec2 at;
void main() {  // one triangle around the whole picture
    vec2 place = vec2(gl_VertexID == 1 ? 2.0 : 0.0, gl_VertexID == 2 ? 2.0 : 0.0);
    at = place;
    gl_Position = vec4(place * 2.0 - 1.0, 0.0, 1.0);
})";
inline constexpr char kPostProcessFragmentShader[] = R"(
uniform sampler2D picture;
uniform vec2 texel;  // how large one is
in vec2 at;
out vec4 pixel;

#ifdef SMOOTH
// Edges run across where brightness jumps: there the picture is mixed along them.
vec3 Colour() {
    const vec3 kBright = vec3(0.35, 0.55, 0.1);
    ivec2 here = ivec2(at / texel);
    vec3 left = texelFetch(picture, here - ivec2(1, 0), 0).rgb, right = texelFetch(picture, here + ivec2(1, 0), 0).rgb;
    vec3 low = texelFetch(picture, here - ivec2(0, 1), 0).rgb, high = texelFetch(picture, here + ivec2(0, 1), 0).rgb;
    float across = abs(dot(right - left, kBright)), up = abs(dot(high - low, kBright));
    vec3 along = mix(left + right, low + high, across / max(across + up, 0.004));
    return texelFetch(picture, here, 0).rgb * 0.5 + along * 0.25;
}
#elif defined(SCALED)
vec3 Colour() { return texture(picture, at).rgb; }
#else
vec3 Colour() { return texelFetch(picture, ivec2(at / texel), 0).rgb; }
#endif

void main() {
    vec3 colour = Colour();
#ifdef TONE
    float grey = dot(colour, vec3(0.3, 0.59, 0.11));
    float curved = mix(grey, grey * grey * (3.0 - 2.0 * grey), 0.3);
    colour = mix(vec3(curved), colour * (curved / max(grey, 0.01)), 1.1);
    colour = clamp(colour * mix(vec3(1.0), vec3(1.03, 1.0, 0.95), curved), 0.0, 1.0);
#endif
    pixel = vec4(colour, 1.0);
})";

}  // namespace engine
