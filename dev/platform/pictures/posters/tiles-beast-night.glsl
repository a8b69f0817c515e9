// Tiles on a lacquer table, under a golden moon over painted mountains.
const vec3 KEY = normalize(vec3(0.55, 0.75, -0.55));
const vec3 INK_RED = vec3(0.55, 0.02, 0.015), INK_GREEN = vec3(0.01, 0.16, 0.08), INK_BLUE = vec3(0.015, 0.05, 0.2);

float ring(vec2 p, float r, float wide) {
  return abs(length(p) - r) - wide;
}

/** What is cut into a tile's face: the colour, and how deep. */
vec4 face(vec2 p, int kind) {
  float d = 1e3, e = 1e3, f = 1e3;
  if (kind == 0) {
    // One great coin.
    d = min(ring(p, 0.56, 0.035), ring(p, 0.16, 0.03));
    float a = atan(p.y, p.x) * 12.0 / (2.0 * PI);
    e = max(abs(fract(a) - 0.5) * 0.22 - 0.05, abs(length(p) - 0.36) - 0.1);
    f = length(p) - 0.08;
  } else if (kind == 1) {
    // The middle: a frame and a stroke through it.
    f = min(abs(rect(p - vec2(0, 0.16), vec2(0.42, 0.25))) - 0.055, rect(p, vec2(0.06, 0.78)));
  } else if (kind == 2) {
    d = min(abs(rect(p, vec2(0.5, 0.78))) - 0.035, abs(rect(p, vec2(0.38, 0.66))) - 0.02);
  } else if (kind == 3) {
    // Nine coins.
    vec2 q = vec2(p.x - clamp(round(p.x / 0.42), -1.0, 1.0) * 0.42, p.y - clamp(round(p.y / 0.56), -1.0, 1.0) * 0.56);
    float all = min(ring(q, 0.14, 0.025), length(q) - 0.055);
    if (abs(p.y) < 0.28) f = all;
    else if (p.y > 0.0) d = all;
    else e = all;
  } else {
    // Bamboo.
    vec2 q = vec2(abs(p.x) - 0.3, abs(p.y) - 0.42);
    float stick = rect(q, vec2(0.06, 0.26)) - 0.03;
    stick = min(stick, rect(vec2(q.x, abs(q.y) - 0.26), vec2(0.1, 0.02)) - 0.02);
    e = max(stick, 0.02 - abs(q.y));
    f = max(rect(p, vec2(0.06, 0.26)) - 0.03, 0.02 - abs(p.y));
  }
  float all = min(d, min(e, f));
  vec3 ink = all == f ? INK_RED : all == e ? INK_GREEN : INK_BLUE;
  return vec4(ink, smoothstep(0.012, -0.012, all));
}

const int COUNT = 9;
// The place of each tile (x, z), its turn, and the number of its face.
vec4 tile(int i) {
  if (i == 0) return vec4(-1.55, 0.0, 0.42, 0);
  if (i == 1) return vec4(-3.5, 0.9, 0.2, 1);
  if (i == 2) return vec4(-5.4, 1.2, 0.02, 3);
  if (i == 3) return vec4(0.35, 2.3, 0.62, 4);
  if (i == 4) return vec4(-7.3, 1.1, -0.16, 2);
  if (i == 5) return vec4(1.1, 5.6, 0.8, 1);
  if (i == 6) return vec4(-3.0, 5.2, 0.25, 2);
  if (i == 7) return vec4(-6.2, 5.4, -0.1, 0);
  return vec4(-9.3, 2.6, -0.4, 4);
}

vec3 local(vec3 p, int i) {
  vec4 at = tile(i);
  vec3 q = p - vec3(at.x, 1.12, at.y);
  q.xz *= turn(at.z);
  return q;
}

const vec3 HALF = vec3(0.8, 1.12, 0.5);

vec3 die(vec3 p, int i) {
  vec3 q = p - (i == 0 ? vec3(-0.35, 0.34, -1.75) : vec3(0.75, 0.34, -1.1));
  q.xz *= turn(i == 0 ? 0.4 : 1.1);
  return q;
}

float dice(vec3 q) {
  return max(box(q, vec3(0.25)) - 0.09, length(q) - 0.47);
}

// x: distance, y: 0 table, 1 dice, 2 and more: the tiles
vec2 scene(vec3 p) {
  vec2 d = vec2(p.y, 0);
  float both = min(dice(die(p, 0)), dice(die(p, 1)));
  if (both < d.x) d = vec2(both, 1);
  for (int i = 0; i < COUNT; i++) {
    float t = box(local(p, i), HALF - 0.12) - 0.12;
    if (t < d.x) d = vec2(t, 2 + i);
  }
  return d;
}

vec3 backdrop(vec3 way) {
  vec2 p = way.xy / way.z * 1.35 + vec2(0, 0.17);
  vec2 moon = p - vec2(-0.13, 0.28);
  vec3 c = mix(vec3(0.1, 0.01, 0.014), vec3(0.012, 0.004, 0.012), smoothstep(-0.1, 0.75, p.y));
  c += vec3(0.5, 0.16, 0.03) * exp(-6.0 * max(length(moon) - 0.23, 0.0)) * 0.6;
  c = mix(c, vec3(1.1, 0.56, 0.13) * (0.72 + 0.3 * fbm(p * 9.0)), smoothstep(0.231, 0.229, length(moon)));
  // Ranges of paper mountains, each with a thread of gold along its edge.
  for (int i = 0; i < 4; i++) {
    float f = float(i), x = p.x * (2.2 + f * 0.7) + f * 5.3;
    float h = 0.29 - 0.09 * f + (0.3 - 0.045 * f) * (noise(vec2(x, f)) - 0.5) + 0.07 * (noise(vec2(x * 3.7, f)) - 0.5) + 0.016 * noise(vec2(x * 14.0, f));
    float below = h - p.y;
    vec3 hill = mix(vec3(0.1, 0.018, 0.016), vec3(0.012, 0.006, 0.01), f / 3.0);
    hill = mix(hill, vec3(0.34, 0.09, 0.025), 0.6 * exp(-below * 14.0) * (1.0 - f * 0.2));
    c = mix(c, hill, smoothstep(0.0, 0.002, below));
    c += vec3(1.4, 0.75, 0.22) * smoothstep(0.0035, 0.0, abs(below)) * (0.75 - 0.12 * f);
    // Clouds drawn as bands with round ends.
    vec2 q = p - vec2(0.55 - 0.42 * f, 0.4 - 0.1 * f);
    q.y = mod(q.y, 0.034) - 0.017 + step(0.051, abs(q.y)) * 9.0;
    float band = abs(rect(q, vec2(0.12 + 0.05 * sin(f * 9.0 + floor((p.y - 0.4) / 0.034) * 4.0), 0.0)) - 0.0125) - 0.0016;
    c += vec3(1.1, 0.58, 0.18) * smoothstep(0.0012, -0.0008, band) * 0.4;
  }
  return c;
}

vec3 lanterns(vec2 p) {
  // Blurred lights above the table.
  vec3 c = vec3(0);
  for (int i = 0; i < 9; i++) {
    float f = float(i);
    vec2 at = vec2(fract(f * 0.618 + 0.1) * 2.2 - 1.1, 0.2 + 0.3 * fract(f * 0.37));
    float r = 0.02 + 0.03 * fract(f * 0.73);
    float d = length(p - at);
    c += vec3(1.5, 0.3, 0.06) * smoothstep(r, r * 0.82, d) * (0.3 + 0.25 * smoothstep(0.5 * r, r, d)) * 0.55;
  }
  return c;
}

vec3 shade(vec3 eye, vec3 way, vec2 hit) {
  if (hit.y < 0.0) return backdrop(way);
  vec3 p = eye + way * hit.x;
  vec2 e = vec2(0.0008 * hit.x, 0);
  vec3 n = normalize(vec3(scene(p + e.xyy).x - scene(p - e.xyy).x, scene(p + e.yxy).x - scene(p - e.yxy).x, scene(p + e.yyx).x - scene(p - e.yyx).x));
  float sun = 1.0, s = 0.06;
  for (int i = 0; i < 28; i++) {
    float d = scene(p + n * 0.01 + KEY * s).x;
    sun = min(sun, 10.0 * d / s);
    s += clamp(d, 0.04, 0.5);
    if (sun < 0.01 || s > 9.0) break;
  }
  sun = clamp(sun, 0.0, 1.0);
  float open = clamp(0.35 + 0.65 * scene(p + n * 0.35).x / 0.35, 0.0, 1.0);
  vec3 albedo = vec3(0.035, 0.008, 0.007);
  float gloss = 60.0, shine = 0.35;
  if (hit.y == 1.0) {
    vec3 q = die(p, dice(die(p, 0)) < dice(die(p, 1)) ? 0 : 1), a = abs(q);
    bool top = a.y > max(a.x, a.z), side = a.x > a.z;
    vec2 dots = top ? q.xz : side ? q.yz : q.xy;
    float dot_ = top ? length(dots) - 0.1 : length(abs(dots) - 0.13) - 0.05;
    if (!top && !side) dot_ = min(dot_, length(dots) - 0.05);
    albedo = mix(vec3(0.85, 0.8, 0.7), top || side ? INK_RED : INK_BLUE, smoothstep(0.008, -0.008, dot_));
  }
  if (hit.y >= 2.0) {
    int i = int(hit.y) - 2;
    vec3 q = local(p, i);
    // The front half of a tile is bone, the back half is jade.
    albedo = q.z > 0.12 ? vec3(0.02, 0.23, 0.13) * (0.8 + 0.4 * fbm(q.xy * 3.0 + float(i))) : vec3(0.86, 0.76, 0.58) * (0.93 + 0.1 * noise(q.xy * vec2(3.0, 22.0)));
    if (q.z < -HALF.z + 0.03) {
      vec4 cut = face(vec2(-q.x, q.y) * 1.08, int(tile(i).w));
      albedo = mix(albedo, cut.rgb, cut.a);
      sun *= 1.0 - 0.35 * cut.a;
    }
  }
  vec3 c = albedo * (vec3(2.7, 1.75, 0.95) * max(dot(n, KEY), 0.0) * sun + vec3(0.2, 0.09, 0.1) * open * (0.7 + 0.3 * n.y));
  // The moon lights the edges from behind.
  c += vec3(1.3, 0.6, 0.16) * pow(1.0 - max(dot(n, -way), 0.0), 3.5) * open * (hit.y >= 1.0 ? 0.8 : 0.0);
  c += vec3(1.5, 1.1, 0.7) * pow(max(dot(reflect(way, n), KEY), 0.0), gloss) * shine * sun;
  return mix(c, vec3(0.06, 0.012, 0.012), 1.0 - exp(-pow(hit.x / 26.0, 3.0)));
}

vec2 march(vec3 eye, vec3 way) {
  float t = 0.02;
  for (int i = 0; i < 110; i++) {
    vec2 d = scene(eye + way * t);
    if (d.x < 0.0006 * t) return vec2(t, d.y);
    t += d.x;
    if (t > 40.0) break;
  }
  return vec2(40.0, -1);
}

vec3 paint(vec2 uv) {
  vec3 eye = vec3(0.2, 1.95, -9.0);
  vec3 way = ray(uv, eye, vec3(0.1, 1.15, 0), 1.5);
  vec2 hit = march(eye, way);
  vec3 c = shade(eye, way, hit);
  if (hit.y == 0.0) {
    vec3 p = eye + way * hit.x;
    vec3 back = reflect(way, normalize(vec3(0.012 * (noise(p.xz * 3.0) - 0.5), 1, 0.02 * (noise(p.xz * 2.0 + 9.0) - 0.5))));
    vec2 other = march(p + vec3(0, 0.01, 0), back);
    c += shade(p, back, other) * (0.12 + 0.7 * pow(1.0 - max(back.y, 0.0), 4.0));
  }
  if (hit.y < 0.0) c += lanterns(uv);
  return c * (1.0 - 0.5 * dot(uv * vec2(0.7, 1.0), uv * vec2(0.7, 1.0)));
}
