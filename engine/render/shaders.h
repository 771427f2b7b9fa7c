// The shaders for all that cameras see. The same texts serve OpenGL 3.3 and ES 3.0.
// SceneRenderer::FindOrCompileShader() compiles the variants that a scene needs. For each variant, it defines
// some of the names in capitals, like TEXTURED.
#pragma once

namespace engine {

// For all objects that aren't in the static batch. Light is calculated for each vertex, which is enough for
// small and flat surfaces. The functions of the class Lighting do the same calculation in C++, so both have
// to be changed together.
inline constexpr char kSurfaceVertexShader[] = R"(
uniform mat4 worldToClip;
uniform mat4 worldToShadowMap;
uniform float shadowTexelSize;  // the size of a pixel of the shadow map in the world, in metres
uniform vec3 cameraPosition;
uniform vec3 upDirection;
uniform vec3 sunSideDirection;  // horizontal, at a right angle to the sunlight
uniform vec3 directionToSun;
uniform vec3 sunColour;
uniform vec3 extraAmbientLight;
uniform float rimStrength;
#ifdef VIEW_MODEL
uniform sampler2DShadow shadowMap;
uniform vec3 viewerShadowPosition;  // where the player is in the shadow map
#else
uniform vec4 pointLights[12];  // xyz: position, w: 1 / range
uniform vec3 pointLightColours[12];
#endif

layout(location = 0) in vec3 position;
layout(location = 1) in vec3 normal;
layout(location = 2) in vec2 textureUv;
layout(location = 3) in vec4 vertexColour;
// The members of DrawList::Instance:
layout(location = 4) in vec4 matrixRowX;  // from the mesh to the world
layout(location = 5) in vec4 matrixRowY;
layout(location = 6) in vec4 matrixRowZ;
layout(location = 7) in vec4 instanceColour;
layout(location = 8) in vec4 instanceHighlight;
layout(location = 9) in vec3 instanceStyle;  // shading, additive, depthFadeDistance

out vec3 colourInShadow;   // what the surface looks like in a shadow
out vec3 sunContribution;  // what the sun adds where no shadow falls
out vec3 shadowPosition;   // in the shadow map
out vec3 fromCamera;
#ifdef TEXTURED
out vec2 uv;
out vec4 tint;
out vec4 highlight;
out vec3 style;
#endif

// With an uneven scale, normals need another matrix than positions.
vec3 WorldNormal() {
    vec3 x = vec3(matrixRowX.x, matrixRowY.x, matrixRowZ.x);
    vec3 y = vec3(matrixRowX.y, matrixRowY.y, matrixRowZ.y);
    vec3 z = vec3(matrixRowX.z, matrixRowY.z, matrixRowZ.z);
    return normalize(x * (normal.x / max(dot(x, x), 1e-9)) + y * (normal.y / max(dot(y, y), 1e-9)) +
                     z * (normal.z / max(dot(z, z), 1e-9)));
}

#ifdef VIEW_MODEL
// In a shadow, the player's hands and weapon are equally dark everywhere. How dark depends on five samples
// around the player, so that it changes gradually at the edge of the shadow.
float CountSunlitSamples() {
    float sum = 0.0;
    for (int i = 0; i < 5; ++i) {
        vec2 offset = 0.0015 * vec2(i == 1 ? 1.0 : i == 2 ? -1.0 : 0.0, i == 3 ? 1.0 : i == 4 ? -1.0 : 0.0);
        sum += textureLod(shadowMap, viewerShadowPosition + vec3(offset, 0.0), 0.0);
    }
    return sum;
}
#else
// Always includes all 12 lights, of which unused ones are black. Drivers take much longer to compile a loop
// of unknown length, and to run it.
void AddPointLights(inout vec3 light, vec3 worldPosition, vec3 worldNormal) {
    for (int i = 0; i < 12; ++i) {
        vec3 toLight = pointLights[i].xyz - worldPosition;
        float squaredDistance = max(dot(toLight, toLight), 1e-8);
        float inverseDistance = inversesqrt(squaredDistance);
        float closeness = max(1.0 - squaredDistance * inverseDistance * pointLights[i].w, 0.0);
        float facing = 0.35 + 0.65 * max(dot(worldNormal, toLight) * inverseDistance, 0.0);
        light += pointLightColours[i] * (closeness * closeness * facing);
    }
}
#endif

// The position is moved away from the surface, so that the surface doesn't cast a shadow on itself.
vec3 ShadowMapPosition(vec3 worldPosition, vec3 worldNormal) {
    vec3 shiftedPosition = worldPosition + worldNormal * shadowTexelSize * 1.5;
    vec4 clipPosition = worldToShadowMap * vec4(shiftedPosition, 1.0);
    return clipPosition.xyz * 0.5 + 0.5 - vec3(0.0, 0.0, 0.0002);
}

void main() {
    vec4 meshPosition = vec4(position, 1.0);
    vec3 worldPosition =
        vec3(dot(matrixRowX, meshPosition), dot(matrixRowY, meshPosition), dot(matrixRowZ, meshPosition));
    vec3 worldNormal = WorldNormal();
    float fromAbove = dot(worldNormal, upDirection), fromTheSide = dot(worldNormal, sunSideDirection);
    vec3 light = vec3(0.5 + 0.14 * fromAbove + 0.07 * fromTheSide) +
                 vec3(0.0, 0.0, 0.03) + extraAmbientLight;
#ifndef VIEW_MODEL
    AddPointLights(light, worldPosition, worldNormal);
#endif
    // The rim light is brightest at the outline, where the surface is seen at a grazing angle.
    fromCamera = worldPosition - cameraPosition;
    float grazing = 1.0 - abs(dot(worldNormal, fromCamera)) / max(length(fromCamera), 1e-4);
    light += rimStrength * grazing * grazing * grazing * (0.6 + 0.4 * dot(worldNormal, upDirection));

    vec3 sunlight = sunColour * max(dot(worldNormal, directionToSun), 0.0);
    light += 0.25 * sunlight;  // see Lighting::kSunFractionInShadow
    sunlight *= 0.75;
    bool isUnlit = instanceStyle.x < 0.5;
    if (isUnlit) {
        light = vec3(1.0);
        sunlight = vec3(0.0);
    }
#ifdef VIEW_MODEL
    light += sunlight * CountSunlitSamples() * 0.2;
    sunlight = vec3(0.0);
#endif
    shadowPosition = ShadowMapPosition(worldPosition, worldNormal);
#ifdef TEXTURED
    colourInShadow = light;
    sunContribution = sunlight;
    uv = textureUv;
    tint = vertexColour * instanceColour;
    highlight = instanceHighlight;
    style = instanceStyle;
#else
    vec3 colour = vertexColour.rgb * instanceColour.rgb;
    colourInShadow = mix(colour * light, instanceHighlight.rgb, instanceHighlight.a);
    sunContribution = colour * sunlight * (1.0 - instanceHighlight.a);
#endif
    gl_Position = worldToClip * vec4(worldPosition, 1.0);
})";

// For the static batch, whose light is baked. The inputs are the members of StaticGeometry::Vertex.
inline constexpr char kStaticBatchVertexShader[] = R"(
uniform mat4 worldToClip;
uniform mat4 worldToShadowMap;
uniform float shadowTexelSize;  // the size of a pixel of the shadow map in the world, in metres
uniform vec3 cameraPosition;
uniform vec4 haze;       // rgb: colour, a: how much of a surface the thickest haze hides
// x: metres from the camera to where the haze starts, y: 1 / metres from there to where it is thickest
uniform vec2 hazeRange;
layout(location = 0) in vec3 position;
layout(location = 1) in vec4 normal;
layout(location = 2) in vec4 halfColourInShadow;
layout(location = 3) in vec4 halfSunContribution;
out vec3 colourInShadow;
out vec3 sunContribution;
out vec3 shadowPosition;
#ifdef GROUND
uniform vec4 lightMapArea;  // xy: the corner with the lowest x and z in the world, zw: 1 / size
out vec2 lightMapUv;
out vec3 fromCamera;
#endif
#ifdef GROUND_LINES
uniform vec3 groundColourInShadow;
uniform vec3 groundSunContribution;
uniform vec2 halfViewportSize;  // pixels
#endif

// The position is moved away from the surface, so that the surface doesn't cast a shadow on itself.
vec3 ShadowMapPosition(vec3 worldPosition, vec3 worldNormal) {
    vec3 shiftedPosition = worldPosition + worldNormal * shadowTexelSize * 1.5;
    vec4 clipPosition = worldToShadowMap * vec4(shiftedPosition, 1.0);
    return clipPosition.xyz * 0.5 + 0.5 - vec3(0.0, 0.0, 0.0002);
}

#ifdef GROUND_LINES
// How much wider a line has to be drawn, so that it isn't narrower than a pixel. Otherwise it would flicker.
float LineWidening(vec3 toEdge) {
    vec4 edge = worldToClip * vec4(position + toEdge, 1.0);
    vec4 oppositeEdge = worldToClip * vec4(position - toEdge, 1.0);
    float widthInPixels = 9.0;
    if (min(edge.w, oppositeEdge.w) > 0.1)  // both are in front of the camera
        widthInPixels = length((edge.xy / edge.w - oppositeEdge.xy / oppositeEdge.w) * halfViewportSize);
    return max(1.25 / max(widthInPixels, 0.02), 1.0);
}
#endif

void main() {
#ifdef GROUND_LINES
    // The more a thin line is widened, the more transparent it gets, so that it doesn't look too strong from
    // afar.
    vec3 toEdge = normal.xyz * normal.w * 0.4;  // see StaticGeometry::kMaxLineHalfWidth
    float widening = LineWidening(toEdge);
    vec3 worldPosition = position + toEdge * widening;
    vec3 worldNormal = vec3(0.0, 1.0, 0.0);
    colourInShadow = mix(groundColourInShadow, halfColourInShadow.rgb, 1.0 / widening) * 2.0;
    sunContribution = mix(groundSunContribution, halfSunContribution.rgb, 1.0 / widening) * 2.0;
#else
    vec3 worldPosition = position;
    vec3 worldNormal = normal.xyz;
    colourInShadow = halfColourInShadow.rgb * 2.0;
    sunContribution = halfSunContribution.rgb * 2.0;
#endif
    shadowPosition = ShadowMapPosition(worldPosition, worldNormal);
#ifdef GROUND
    lightMapUv = (worldPosition.xz - lightMapArea.xy) * lightMapArea.zw;
    fromCamera = worldPosition - cameraPosition;
#else
    float distanceInHaze = distance(worldPosition, cameraPosition) - hazeRange.x;
    float hazeAmount = clamp(distanceInHaze * hazeRange.y, 0.0, 1.0) * haze.a;
    colourInShadow = mix(colourInShadow, haze.rgb, hazeAmount);
    sunContribution *= 1.0 - hazeAmount;
#endif
    gl_Position = worldToClip * vec4(worldPosition, 1.0);
})";

// The fragment shader for kSurfaceVertexShader and kStaticBatchVertexShader.
inline constexpr char kSurfaceFragmentShader[] = R"(
in vec3 colourInShadow;
in vec3 sunContribution;
in vec3 shadowPosition;
out vec4 pixel;

#ifdef SHADOWS
uniform sampler2DShadow shadowMap;
uniform vec2 shadowBlur;  // half a pixel of the shadow map
float SunVisibility() {
#ifdef SOFT_SHADOWS
    vec2 blur = shadowBlur;
    return 0.25 * (texture(shadowMap, shadowPosition + vec3(-blur, 0.0)) +
                   texture(shadowMap, shadowPosition + vec3(blur.x, -blur.y, 0.0)) +
                   texture(shadowMap, shadowPosition + vec3(-blur.x, blur.y, 0.0)) +
                   texture(shadowMap, shadowPosition + vec3(blur, 0.0)));
#else
    return texture(shadowMap, shadowPosition);
#endif
}
#else
float SunVisibility() { return 1.0; }
#endif

#if defined(GROUND) || !defined(STATIC_BATCH)
uniform vec4 haze;
uniform vec2 hazeRange;
in vec3 fromCamera;
float HazeAmount() { return clamp((length(fromCamera) - hazeRange.x) * hazeRange.y, 0.0, 1.0) * haze.a; }
#endif

#if defined(GROUND)
#ifdef CONSTANT_GROUND_LIGHT
uniform vec3 constantGroundLight;
vec3 GroundLight() { return constantGroundLight; }
#else
uniform sampler2D groundLightMap;
in vec2 lightMapUv;
vec3 GroundLight() { return texture(groundLightMap, lightMapUv).rgb; }
#endif
void main() {
    vec3 colour = colourInShadow * GroundLight() * 2.0 + sunContribution * SunVisibility();
    pixel = vec4(mix(colour, haze.rgb, HazeAmount()), 1.0);
}
#elif defined(STATIC_BATCH)
void main() { pixel = vec4(colourInShadow + sunContribution * SunVisibility(), 1.0); }
#elif !defined(TEXTURED)
void main() {
    vec3 colour = colourInShadow + sunContribution * SunVisibility();
    pixel = vec4(mix(colour, haze.rgb, HazeAmount()), 1.0);
}
#else
uniform sampler2D surfaceTexture;
uniform sampler2D depthTexture;  // depths of all opaque objects
uniform vec2 nearAndFarPlane;      // distances of the near and the far clipping plane
uniform float isOpaque;
uniform float hasDepthTexture;
in vec2 uv;
in vec4 tint;
in vec4 highlight;
in vec3 style;  // shading, additive, depthFadeDistance

float DistanceFromDepth(float depth) {
    float near = nearAndFarPlane.x, far = nearAndFarPlane.y;
    return 2.0 * near * far / (far + near - (depth * 2.0 - 1.0) * (far - near));
}

void main() {
    vec4 base = texture(surfaceTexture, uv) * vec4(tint.rgb * tint.a, tint.a);
    if (isOpaque > 0.5 && base.a < 0.5) discard;
    float sunVisibility = SunVisibility();
    bool isShadowCatcher = style.x > 1.5;
    if (isShadowCatcher) {
        pixel = base * (1.0 - sunVisibility);
        return;
    }
    vec3 colour = base.rgb * (colourInShadow + sunContribution * sunVisibility);
    colour = mix(colour, highlight.rgb * base.a, highlight.a);
    float alpha = isOpaque > 0.5 ? 1.0 : base.a * (1.0 - style.y);
    pixel = vec4(mix(colour, haze.rgb * alpha, HazeAmount()), alpha);
    float depthFadeDistance = style.z;
    if (depthFadeDistance * hasDepthTexture > 0.0) {
        float surfaceDistance = DistanceFromDepth(texelFetch(depthTexture, ivec2(gl_FragCoord.xy), 0).r);
        float distanceBeforeSurface = surfaceDistance - DistanceFromDepth(gl_FragCoord.z);
        pixel *= clamp(distanceBeforeSurface / depthFadeDistance, 0.0, 1.0);
    }
}
#endif
)";

// Draws only depths, for the shadow map.
inline constexpr char kDepthVertexShader[] = R"(
uniform mat4 worldToClip;
layout(location = 0) in vec3 position;
#ifdef STATIC_BATCH
void main() { gl_Position = worldToClip * vec4(position, 1.0); }
#else
layout(location = 4) in vec4 matrixRowX;
layout(location = 5) in vec4 matrixRowY;
layout(location = 6) in vec4 matrixRowZ;
void main() {
    vec4 meshPosition = vec4(position, 1.0);
    vec3 worldPosition =
        vec3(dot(matrixRowX, meshPosition), dot(matrixRowY, meshPosition), dot(matrixRowZ, meshPosition));
    gl_Position = worldToClip * vec4(worldPosition, 1.0);
}
#endif
)";
// The body is empty because the rasterizer supplies the depth itself, and there is no colour to
// write. That also keeps the offset from EnableDepthBias(): glPolygonOffset() changes only the
// depth that comes from the triangle, so a shader that wrote gl_FragDepth would lose it, and
// surfaces would cast shadows on themselves again. Both variants of kDepthVertexShader share this
// text, so static and moving casters get their depths in the same way. It reads no texture and
// discards nothing, so a caster's triangles throw their full shadow, even where the surface shader
// would discard pixels of a cut-out texture.
inline constexpr char kDepthFragmentShader[] = "void main() {}";

// Copies areas of the static shadow map into the shadow map, so that the shadows of moving objects disappear
// there. Draws six vertices, which are two triangles, for each area.
inline constexpr char kCopyShadowsVertexShader[] = R"(
uniform vec4 areas[32];  // xy: the lower corner, zw: the upper corner, from 0 to 1
uniform vec2 mapSize;    // pixels
void main() {
    int corner = gl_VertexID % 6;
    vec4 area = areas[gl_VertexID / 6];
    vec2 low = floor(area.xy * mapSize) - 1.0, high = ceil(area.zw * mapSize) + 1.0;
    vec2 pixelPosition = vec2(corner == 1 || corner == 2 || corner == 4 ? high.x : low.x,
                              corner == 2 || corner > 3 ? high.y : low.y);
    gl_Position = vec4(pixelPosition / mapSize * 2.0 - 1.0, 0.0, 1.0);
})";
// Replaces the depth of the flat triangles, whose z of 0 would give 0.5 everywhere, with the
// stored one. Pixels are fetched by their own coordinates, so both maps need the same size, which
// ResizeStaticShadowMap() ensures. The sampler is a plain one, so the texture must have its
// comparison mode off, or the result is undefined. The vertex shader adds the same margin as
// PixelsAround(): in a map 1000 pixels wide, an area from 0.25 to 0.5 covers pixels 249 to 501. It
// needs no clamping, because clipping cuts off what lies outside. Change both margins together, or
// rests of old shadows stay.
inline constexpr char kCopyShadowsFragmentShader[] = R"(
uniform sampler2D staticShadowMap;
void main() { gl_FragDepth = texelFetch(staticShadowMap, ivec2(gl_FragCoord.xy), 0).r; }
)";

// The sky is drawn as a grid of rectangles at the greatest depth. The sky's colours change slowly, so they
// are calculated for each vertex. Only the disc of the sun is calculated for each pixel.
inline constexpr char kSkyVertexShader[] = R"(
uniform vec3 right;  // the camera's axes; `right` and `up` reach to the edges of the view
uniform vec3 up;
uniform vec3 forward;
uniform vec3 topColour;
uniform float gradientSteepness;
uniform vec3 horizonColour;
uniform vec3 hazeColour;
uniform vec3 directionToSun;
uniform vec3 sunColour;
uniform ivec2 gridSize;  // rectangles across and up
out vec3 colour;
#ifdef SUN_DISC
out vec3 viewDirection;
#endif
void main() {
    int cell = gl_VertexID / 6, corner = gl_VertexID % 6;
    ivec2 cornerOffset =
        ivec2(corner == 1 || corner == 2 || corner == 4 ? 1 : 0, corner == 2 || corner > 3 ? 1 : 0);
    ivec2 gridPosition = ivec2(cell % gridSize.x, cell / gridSize.x) + cornerOffset;
    vec2 clipPosition = vec2(gridPosition) / vec2(gridSize) * 2.0 - 1.0;
    vec3 direction = normalize(forward + right * clipPosition.x + up * clipPosition.y);
    colour = mix(horizonColour, topColour, pow(clamp(direction.y * gradientSteepness, 0.0, 1.0), 0.65));
    colour = mix(colour, hazeColour, smoothstep(0.03, -0.06, direction.y));
    float closenessToSun = max(dot(direction, directionToSun), 0.0);
    float glow = pow(closenessToSun, 12.0) * 0.12 + pow(closenessToSun, 160.0) * 0.2;
    colour += sunColour * vec3(1.0, 0.85, 0.6) * glow;
#ifdef SUN_DISC
    viewDirection = forward + right * clipPosition.x + up * clipPosition.y;
#endif
    gl_Position = vec4(clipPosition, 1.0, 1.0);
})";
// The disc is too small for the grid's vertices, so it is calculated here. viewDirection arrives
// without normalization because it changes linearly across the screen, so interpolation gives the
// exact direction; normalized at the vertices, it would bend the disc's outline. The limits are
// cosines: the disc is full within about 2.3 degrees of the sun and gone at about 2.8, and a
// cosine of 0.999 gives half its strength. A sunColour with a red of 0.4 limits the disc to 40
// percent, and one of 0 hides it. The min() keeps mix() from going beyond the disc's colour.
inline constexpr char kSkyFragmentShader[] = R"(
in vec3 colour;
out vec4 pixel;
#ifdef SUN_DISC
uniform vec3 directionToSun;
uniform vec3 sunColour;
in vec3 viewDirection;
void main() {
    float closenessToSun = dot(normalize(viewDirection), directionToSun);
    float sunDisc = smoothstep(0.9988, 0.9992, closenessToSun) * min(sunColour.r, 1.0);
    pixel = vec4(mix(colour, vec3(1.0, 0.96, 0.84), sunDisc), 1.0);
}
#else
void main() { pixel = vec4(colour, 1.0); }
#endif
)";

// Brightens the surfaces around a flash. The position of each pixel's surface comes from the depth texture.
// Draws a box around the flash with a depth test that skips all pixels behind the box.
inline constexpr char kFlashVertexShader[] = R"(
uniform mat4 worldToClip;
uniform vec3 cameraPosition;
uniform vec4 flash;  // xyz: position relative to the camera, w: range
out vec3 fromCamera;
// Two triangles for each side. The bits of a corner's number are its x, y and z.
const int kBoxCorners[36] = int[36](0, 1, 3, 0, 3, 2, 4, 5, 7, 4, 7, 6, 0, 1, 5, 0, 5, 4,
                                    2, 3, 7, 2, 7, 6, 0, 2, 6, 0, 6, 4, 1, 3, 7, 1, 7, 5);
void main() {
    int corner = kBoxCorners[gl_VertexID];
    fromCamera = flash.xyz + (vec3(corner & 1, corner >> 1 & 1, corner >> 2) * 2.0 - 1.0) * flash.w;
    gl_Position = worldToClip * vec4(cameraPosition + fromCamera, 1.0);
})";
// The depth gives a distance along `forward`, not along the pixel's ray: 0 becomes the near plane
// and 1 the far plane. Dividing by dot(fromCamera, forward) therefore stretches the ray to the
// surface, for which `forward` needs length 1. The normal comes from the differences between
// neighbouring pixels, and its sign is turned towards the camera. Light falls off to 0 at the
// range, so the box misses no lit surface. At half the range, a surface that faces the flash gets
// 0.25 of `colour`, one that faces away 0.075. With premultiplied alpha, the alpha of 0 means that
// light is only added.
inline constexpr char kFlashFragmentShader[] = R"(
uniform sampler2D depthTexture;
uniform vec2 nearAndFarPlane;
uniform vec3 forward;
uniform vec4 flash;
uniform vec3 colour;
in vec3 fromCamera;
out vec4 pixel;
void main() {
    float depth = texelFetch(depthTexture, ivec2(gl_FragCoord.xy), 0).r;
    float near = nearAndFarPlane.x, far = nearAndFarPlane.y;
    float surfaceDistance = 2.0 * near * far / (far + near - (depth * 2.0 - 1.0) * (far - near));
    vec3 surfacePosition = fromCamera * (surfaceDistance / dot(fromCamera, forward));
    vec3 normal = cross(dFdx(surfacePosition), dFdy(surfacePosition));
    normal *= -sign(dot(normal, surfacePosition)) / max(length(normal), 1e-9);  // towards the camera
    vec3 toFlash = flash.xyz - surfacePosition;
    float flashDistance = max(length(toFlash), 1e-3);
    float closeness = max(1.0 - flashDistance / flash.w, 0.0);
    float facing = 0.3 + 0.7 * max(dot(normal, toFlash / flashDistance), 0.0);
    pixel = vec4(colour * closeness * closeness * facing, 0.0);
})";

// Copies the rendered world to the screen, with anti-aliasing, scaling and colour grading as needed.
inline constexpr char kPostProcessVertexShader[] = R"(
out vec2 uv;
void main() {  // a single triangle that covers the whole screen
    uv = vec2(gl_VertexID == 1 ? 2.0 : 0.0, gl_VertexID == 2 ? 2.0 : 0.0);
    gl_Position = vec4(uv * 2.0 - 1.0, 0.0, 1.0);
})";
inline constexpr char kPostProcessFragmentShader[] = R"(
uniform sampler2D worldImage;
uniform vec2 texelSize;  // 1 / size of the image
in vec2 uv;
out vec4 pixel;

#ifdef ANTI_ALIASING
// Smoothes edges by blurring the image along them. An edge is perpendicular to the direction in which the
// brightness changes.
vec3 Colour() {
    const vec3 kBrightness = vec3(0.35, 0.55, 0.1);
    ivec2 centre = ivec2(uv / texelSize);
    vec3 left = texelFetch(worldImage, centre - ivec2(1, 0), 0).rgb;
    vec3 right = texelFetch(worldImage, centre + ivec2(1, 0), 0).rgb;
    vec3 below = texelFetch(worldImage, centre - ivec2(0, 1), 0).rgb;
    vec3 above = texelFetch(worldImage, centre + ivec2(0, 1), 0).rgb;
    float horizontalChange = abs(dot(right - left, kBrightness));
    float verticalChange = abs(dot(above - below, kBrightness));
    float verticality = horizontalChange / max(horizontalChange + verticalChange, 0.004);
    vec3 neighbours = mix(left + right, below + above, verticality);
    return texelFetch(worldImage, centre, 0).rgb * 0.5 + neighbours * 0.25;
}
#elif defined(SCALED_IMAGE)
vec3 Colour() { return texture(worldImage, uv).rgb; }
#else
vec3 Colour() { return texelFetch(worldImage, ivec2(uv / texelSize), 0).rgb; }
#endif

void main() {
    vec3 colour = Colour();
#ifdef COLOUR_GRADING
    float brightness = dot(colour, vec3(0.3, 0.59, 0.11));
    float contrasted = mix(brightness, brightness * brightness * (3.0 - 2.0 * brightness), 0.3);
    vec3 contrastedColour = colour * (contrasted / max(brightness, 0.01));
    colour = mix(vec3(contrasted), contrastedColour, 1.1);  // more saturation
    colour = clamp(colour * mix(vec3(1.0), vec3(1.03, 1.0, 0.95), contrasted), 0.0, 1.0);  // warmer light
#endif
    pixel = vec4(colour, 1.0);
})";

}  // namespace engine
