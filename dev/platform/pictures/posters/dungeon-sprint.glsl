// A stair winds down an endless shaft.
const float R = 9.0, PITCH = 9.0, STEPS = 30.0;
const vec3 HERO = vec3(-7.2, -4.2, 0.7);

vec2 nearer(vec2 a, vec2 b) {
  return a.x < b.x ? a : b;
}

float turns(vec2 p) {
  return atan(p.y, p.x) / (2.0 * PI);
}

// 1 wall, 2 stair, 3 flame, 4 iron, 5 cloak, 6 lantern, 7 banner
vec2 scene(vec3 p) {
  float r = length(p.xz), a = turns(p.xz);
  // Courses of stone, every other one moved by half.
  float course = floor(p.y / 1.1);
  vec2 brick = vec2(fract(a * 26.0 + 0.5 * mod(course, 2.0)) - 0.5, fract(p.y / 1.1) - 0.5);
  float joint = smoothstep(0.5, 0.43, abs(brick.x)) * smoothstep(0.5, 0.4, abs(brick.y));
  float rough = 0.25 * hash(vec2(floor(a * 26.0 + 0.5 * mod(course, 2.0)), course));
  vec2 d = vec2((R - r - joint * (0.16 + rough)) * 0.7, 1);
  // Each step is a wedge of the ring; the nearest turn of the stair counts.
  float step_ = floor(a * STEPS) / STEPS;
  float y = p.y + step_ * PITCH;
  float own = y - PITCH * round(y / PITCH);
  float stair = max(max(abs(own + 0.45) - 0.45, R - 3.1 - r), r - R);
  d = nearer(d, vec2(stair * 0.45, 2));
  // Torches, two to a turn.
  float place = (floor(a * 2.0 + 0.25) + 0.25) / 2.0;
  vec3 q = vec3(p);
  q.xz *= turn(place * 2.0 * PI);
  float h = p.y + place * PITCH - 3.4;
  h -= PITCH * round(h / PITCH);
  vec3 t = vec3(q.x - R + 0.9, h, q.z);
  d = nearer(d, vec2(capsule(t, vec3(0.5, -0.7, 0), vec3(0), 0.09), 4));
  d = nearer(d, vec2((length(t - vec3(0, 0.35, 0)) - 0.24) * 0.8, 3));
  // The figure in a cloak, with its lantern.
  vec3 m = (p - HERO) / 1.5;
  float cloak = length(vec3(m.x, max(abs(m.y - 0.75) - 0.5, 0.0), m.z)) - (0.48 - 0.2 * m.y);
  d = nearer(d, vec2(cloak, 5));
  d = nearer(d, vec2((length(m - vec3(0, 1.75, 0)) - 0.32) * 1.5, 8));
  return nearer(d, vec2((length(m - vec3(0.85, 0.95, -0.35)) - 0.2) * 1.5, 6));
}

vec3 torch(vec3 p) {
  float a = turns(p.xz), place = (floor(a * 2.0 + 0.25) + 0.25) / 2.0;
  float y = p.y + place * PITCH - 3.4;
  float turn_ = place * 2.0 * PI;
  return vec3(cos(turn_) * (R - 0.9), p.y - (y - PITCH * round(y / PITCH)) + 0.35, sin(turn_) * (R - 0.9));
}

vec3 paint(vec2 uv) {
  vec3 eye = vec3(2.5, 6.5, -3.6);
  vec3 way = ray(uv, eye, vec3(1.6, -10.0, 2.6), 0.72);
  float t = 0.1, kind = 0.0, dust = 0.0;
  for (int i = 0; i < 190; i++) {
    vec3 p = eye + way * t;
    vec2 d = scene(p);
    vec3 off = p - torch(p);
    dust += min(d.x, 1.0) / (0.6 + dot(off, off)) * 0.06;
    if (d.x < 0.0015 * t) {
      kind = d.y;
      break;
    }
    t += d.x;
    if (t > 90.0) break;
  }
  vec3 p = eye + way * t;
  float depth = smoothstep(-3.0, -42.0, p.y);
  vec3 abyss = mix(vec3(0.1, 0.03, 0.3), vec3(0.75, 0.28, 1.5), smoothstep(-16.0, -52.0, p.y));
  vec3 c = abyss;
  if (kind > 0.0) {
    vec2 e = vec2(0.004, 0);
    vec3 n = normalize(vec3(scene(p + e.xyy).x - scene(p - e.xyy).x, scene(p + e.yxy).x - scene(p - e.yxy).x, scene(p + e.yyx).x - scene(p - e.yyx).x));
    vec3 albedo = kind == 5.0 ? vec3(0.75, 0.03, 0.05) : kind == 8.0 ? vec3(0.6, 0.42, 0.3) : kind == 2.0 ? vec3(0.36, 0.32, 0.4) : vec3(0.26, 0.22, 0.33);
    albedo *= 0.75 + 0.5 * noise(p * 2.3);
    float open = clamp(scene(p + n * 0.6).x / 0.5, 0.15, 1.0);
    c = albedo * vec3(0.1, 0.08, 0.22) * open;
    c += albedo * abyss * 0.5 * max(-n.y * 0.6 + 0.4, 0.0) * smoothstep(2.0, -25.0, p.y);
    for (int i = 0; i < 2; i++) {
      vec3 lamp = i == 0 ? torch(p) : HERO + vec3(1.25, 1.4, -0.5);
      vec3 to = lamp - p;
      float far = dot(to, to);
      to *= inversesqrt(far);
      c += albedo * (i == 0 ? vec3(7.0, 2.5, 0.6) : vec3(7.0, 4.4, 1.6)) * max(dot(n, to) * 0.8 + 0.2, 0.0) * open / (0.7 + 0.4 * far);
    }
    if (kind == 3.0) c = vec3(5.0, 2.2, 0.5);
    if (kind == 6.0) c = vec3(5.0, 4.0, 2.0);
    c = mix(c, abyss, depth * 0.85);
  }
  c += vec3(1.2, 0.42, 0.1) * dust + vec3(1.0, 0.6, 0.2) * 0.06 * glow(eye, way, t, HERO + vec3(1.25, 1.4, -0.5));
  // Sparks rise from below.
  for (int i = 0; i < 3; i++) {
    vec2 q = uv * (9.0 + 5.0 * float(i)) + float(i) * 3.7, cell = floor(q);
    vec2 off = fract(q) - 0.2 - 0.6 * vec2(hash(cell), hash(cell + 3.0));
    c += vec3(0.8, 0.4, 1.6) * step(length(off), 0.035 + 0.01 * float(i)) * step(0.9, hash(cell + 8.0));
  }
  c *= 1.0 - 0.45 * dot(uv * vec2(0.7, 1.0), uv * vec2(0.7, 1.0));
  // Reduces the picture to few colours. Neighbouring pixels alternate between two of them, in a fixed pattern.
  ivec2 at = ivec2(floor(uv * size.y)) & 3;
  const float order[16] = float[16](0.0, 8.0, 2.0, 10.0, 12.0, 4.0, 14.0, 6.0, 3.0, 11.0, 1.0, 9.0, 15.0, 7.0, 13.0, 5.0);
  c = pow(max(c, 0.0), vec3(0.4545)) * 13.0 + order[at.y * 4 + at.x] / 16.0;
  return pow(floor(c) / 13.0, vec3(2.2));
}
