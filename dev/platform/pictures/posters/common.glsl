#version 300 es
precision highp float;
precision highp int;

uniform vec2 size;
uniform vec2 corner;
uniform int samples;
uniform int view;
out vec4 result;

const float PI = 3.14159265;

float hash(vec2 p) {
  vec3 q = fract(vec3(p.xyx) * 0.1031);
  q += dot(q, q.yzx + 33.33);
  return fract((q.x + q.y) * q.z);
}

float hash(vec3 p) {
  p = fract(p * 0.1031);
  p += dot(p, p.zyx + 31.32);
  return fract((p.x + p.y) * p.z);
}

float noise(vec2 p) {
  vec2 i = floor(p), f = fract(p);
  f = f * f * (3.0 - 2.0 * f);
  return mix(
    mix(hash(i), hash(i + vec2(1, 0)), f.x),
    mix(hash(i + vec2(0, 1)), hash(i + vec2(1, 1)), f.x),
    f.y
  );
}

float noise(vec3 p) {
  vec3 i = floor(p), f = fract(p);
  f = f * f * (3.0 - 2.0 * f);
  vec2 e = vec2(0, 1);
  return mix(
    mix(mix(hash(i), hash(i + e.yxx), f.x), mix(hash(i + e.xyx), hash(i + e.yyx), f.x), f.y),
    mix(mix(hash(i + e.xxy), hash(i + e.yxy), f.x), mix(hash(i + e.xyy), hash(i + e.yyy), f.x), f.y),
    f.z
  );
}

float fbm(vec2 p) {
  float sum = 0.0, part = 0.5;
  for (int i = 0; i < 6; i++) {
    sum += part * noise(p);
    p = mat2(1.6, 1.2, -1.2, 1.6) * p + 7.3;
    part *= 0.5;
  }
  return sum;
}

float box(vec3 p, vec3 b) {
  vec3 q = abs(p) - b;
  return length(max(q, 0.0)) + min(max(q.x, max(q.y, q.z)), 0.0);
}

float rect(vec2 p, vec2 b) {
  vec2 q = abs(p) - b;
  return length(max(q, 0.0)) + min(max(q.x, q.y), 0.0);
}

float capsule(vec3 p, vec3 a, vec3 b, float r) {
  vec3 pa = p - a, ba = b - a;
  return length(pa - ba * clamp(dot(pa, ba) / dot(ba, ba), 0.0, 1.0)) - r;
}

float cylinder(vec3 p, float r, float h) {
  vec2 d = abs(vec2(length(p.xz), p.y)) - vec2(r, h);
  return min(max(d.x, d.y), 0.0) + length(max(d, 0.0));
}

mat2 turn(float a) {
  return mat2(cos(a), sin(a), -sin(a), cos(a));
}

/** A ray through the picture at `uv`, which is 1 high. */
vec3 ray(vec2 uv, vec3 eye, vec3 at, float zoom) {
  vec3 forward = normalize(at - eye);
  vec3 side = normalize(cross(forward, vec3(0, 1, 0)));
  return normalize(uv.x * side + uv.y * cross(side, forward) + zoom * forward);
}

/** Light that a lamp at `lamp` spreads in the dust along a ray, in front of what the ray hits. */
float glow(vec3 eye, vec3 way, float far, vec3 lamp) {
  float along = clamp(dot(lamp - eye, way), 0.0, far);
  vec3 off = eye + way * along - lamp;
  return 1.0 / (0.02 + dot(off, off));
}

vec3 paint(vec2 uv);

void main() {
  vec3 sum = vec3(0);
  for (int y = 0; y < samples; y++)
    for (int x = 0; x < samples; x++) {
      vec2 at = gl_FragCoord.xy + corner + (vec2(x, y) + 0.5) / float(samples) - 0.5;
      // Each sample is toned before they are averaged. Otherwise the edges of bright things would be jagged.
      vec3 colour = paint((at - 0.5 * size) / size.y);
      sum += pow((colour * (2.51 * colour + 0.03)) / (colour * (2.43 * colour + 0.59) + 0.14), vec3(1.0 / 2.2));
    }
  result = vec4(sum / float(samples * samples), 1);
}
