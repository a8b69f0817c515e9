// Greenhouses on a small world, its neighbour rising behind them.
const vec3 SUN = normalize(vec3(-0.7, 0.4, -0.3));
const float WORLD = 140.0;

vec2 nearer(vec2 a, vec2 b) {
  return a.x < b.x ? a : b;
}

/** Centre and radius of each dome, on the ground of the little world. */
vec4 dome(int i) {
  vec3 at = i == 0 ? vec3(-4.5, 0, 25.0) : i == 1 ? vec3(-15.5, 0, 31.0) : i == 2 ? vec3(5.0, 0, 36.0) : i == 3 ? vec3(-8.5, 0, 46.0) : vec3(15.0, 0, 29.0);
  float r = i == 0 ? 5.6 : i == 1 ? 4.6 : i == 2 ? 4.0 : i == 3 ? 5.0 : 2.8;
  at.y = sqrt(WORLD * WORLD - dot(at.xz, at.xz)) - WORLD - 0.25;
  return vec4(at, r);
}

float crater(vec2 p) {
  float h = 0.0;
  for (int i = 0; i < 2; i++) {
    float scale = i == 0 ? 0.11 : 0.33;
    vec2 q = p * scale, cell = floor(q);
    float r = length(fract(q) - 0.5 - 0.2 * (vec2(hash(cell), hash(cell + 4.0)) - 0.5)) / (0.16 + 0.18 * hash(cell + 2.0));
    h += (smoothstep(0.6, 1.0, r) * smoothstep(1.35, 1.0, r) - 0.9 * smoothstep(0.95, 0.4, r)) * 0.09 / scale * step(0.4, hash(cell + 6.0));
  }
  return h;
}

// 1 ground, 2 crops, 3 metal, 4 lamp, 5 rail, 6 hull
vec2 scene(vec3 p) {
  float ground = length(p + vec3(0, WORLD, 0)) - WORLD;
  float clear = 1.0;
  vec2 d = vec2(1e3, 0);
  for (int i = 0; i < 5; i++) {
    vec4 at = dome(i);
    vec3 q = p - at.xyz;
    float r = length(q.xz);
    clear = min(clear, smoothstep(at.w + 0.5, at.w + 3.0, r));
    if (r > at.w + 2.0) {
      d = nearer(d, vec2(r - at.w - 1.0, 3));
      continue;
    }
    // A ring of metal, rows of leaves inside, a lamp above them.
    d = nearer(d, vec2((length(vec2(r - at.w, q.y - 0.35)) - 0.3) * 0.9, 3));
    float row = abs(fract(r * 0.85) - 0.5) / 0.85;
    float leaves = max(length(vec2(row, max(q.y - 0.75, 0.0) * 0.6)) - 0.36 - 0.2 * noise(p * 5.0), r - at.w + 0.6);
    d = nearer(d, vec2(max(leaves, -q.y) * 0.55, 2));
    d = nearer(d, vec2(max(cylinder(q, 0.16, at.w * 0.6), -1.0), 3));
    d = nearer(d, vec2(length(q - vec3(0, at.w * 0.66, 0)) - 0.3, 4));
  }
  ground -= clear * (crater(p.xz) + 0.3 * noise(p.xz * 0.5) + 0.06 * noise(p.xz * 3.0));
  d = nearer(d, vec2(ground * 0.7, 1));
  // A ship on its pad.
  vec3 q = p - vec3(-22.0, -7.0, 42.0);
  float wide = 1.5 * sqrt(max(1.0 - pow(max(q.y - 5.0, 0.0) / 8.5, 2.0), 0.0));
  float hull = max(length(q.xz) - wide, max(-q.y + 1.2, q.y - 13.5)) * 0.7;
  float fin = max(rect(vec2(length(q.xz) - 1.8, q.y - 2.0 + 0.8 * (length(q.xz) - 1.5)), vec2(1.1, 1.5)), min(abs(q.x + q.z), abs(q.x - q.z)) * 0.707 - 0.1);
  d = nearer(d, vec2(min(hull, fin * 0.7), 6));
  d = nearer(d, vec2(cylinder(q, 4.0, 0.3), 3));
  // The railway, on posts, with its train.
  vec3 t = p - vec3(0, 0, 19.0);
  t.z -= 0.012 * t.x * t.x;
  float bed = sqrt(WORLD * WORLD - min(dot(p.xz, p.xz), 15000.0)) - WORLD + 1.7;
  d = nearer(d, vec2(rect(vec2(t.z, p.y - bed), vec2(0.32, 0.07)) * 0.8, 5));
  vec3 post = vec3(mod(t.x, 5.0) - 2.5, p.y - bed + 1.2, t.z);
  d = nearer(d, vec2(box(post, vec3(0.1, 1.2, 0.1)) * 0.8, 5));
  float car = t.x + 3.0;
  float index = clamp(round(car / 2.6), -3.0, 1.0);
  vec3 c = vec3(car - index * 2.6, p.y - bed - 0.72, t.z);
  d = nearer(d, vec2((box(c, vec3(1.05, 0.4, 0.32)) - 0.14) * 0.8, index == -3.0 ? 6.0 : 3.0));
  if (index > -3.0) d = nearer(d, vec2((length(vec3(max(abs(c.x) - 0.7, 0.0), c.y - 0.4, c.z)) - 0.42) * 0.7, 2));
  return d;
}

vec3 sky(vec3 way) {
  vec2 p = way.xy / way.z;
  vec3 c = vec3(0.004, 0.014, 0.022) + vec3(0.0, 0.13, 0.12) * pow(fbm(p * 2.2 + 3.0), 3.0) * 1.6 + vec3(0.14, 0.04, 0.12) * pow(fbm(p * 1.7 + 11.0), 4.0) * 2.0;
  for (int i = 0; i < 2; i++) {
    vec2 q = p * (i == 0 ? 130.0 : 52.0), cell = floor(q);
    vec2 off = fract(q) - 0.3 - 0.4 * vec2(hash(cell), hash(cell + 3.0));
    c += smoothstep(0.22, 0.0, length(off)) * step(0.965, hash(cell + 5.0)) * (i == 0 ? 0.6 : 1.4) * mix(vec3(0.7, 0.9, 1.0), vec3(1.0, 0.8, 0.6), hash(cell + 8.0));
  }
  // The neighbour, banded, with its ring before and behind it.
  vec2 m = p - vec2(-0.1, 0.095);
  float r = 0.17, d = length(m);
  vec2 q = m * turn(0.36);
  float orbit = length(vec2(q.x, q.y * 4.2)), band = 0.5 + 0.5 * noise(vec2(orbit * 70.0, 1));
  vec3 ring = vec3(0.95, 0.75, 0.5) * band * smoothstep(0.225, 0.235, orbit) * smoothstep(0.4, 0.37, orbit) * (0.25 + 0.75 * smoothstep(0.0, 0.007, abs(orbit - 0.31)));
  if (d < r) {
    vec3 n = vec3(m / r, -sqrt(1.0 - d * d / (r * r)));
    float light = max(dot(n, normalize(vec3(-0.8, 0.45, -0.3))), 0.0);
    float lat = dot(n.xy, vec2(sin(0.36), cos(0.36)));
    vec3 gas = mix(vec3(0.75, 0.36, 0.18), vec3(1.0, 0.76, 0.48), fbm(vec2(lat * 9.0 + 0.5 * fbm(m * 14.0), 2.0)));
    c = gas * (light * 1.25 + 0.012) + vec3(0.3, 0.55, 0.6) * pow(1.0 - abs(n.z), 4.0) * light;
    if (q.y > 0.0) ring = vec3(0);
  } else c += vec3(0.12, 0.2, 0.2) * exp(-(d - r) * 30.0) * 0.5;
  return c * (1.0 - 0.5 * min(dot(ring, vec3(1)), 1.0)) + ring * 0.7;
}

vec3 paint(vec2 uv) {
  vec3 eye = vec3(0.5, 8.0, 0);
  vec3 way = ray(uv, eye, vec3(0.0, 4.6, 26.0), 1.15);
  float t = 0.1, kind = 0.0;
  for (int i = 0; i < 170; i++) {
    vec2 d = scene(eye + way * t);
    if (d.x < 0.001 * t) {
      kind = d.y;
      break;
    }
    t += d.x;
    if (t > 140.0) break;
  }
  vec3 c = sky(way);
  if (kind > 0.0) {
    vec3 p = eye + way * t;
    vec2 e = vec2(0.0015 * t, 0);
    vec3 n = normalize(vec3(scene(p + e.xyy).x - scene(p - e.xyy).x, scene(p + e.yxy).x - scene(p - e.yxy).x, scene(p + e.yyx).x - scene(p - e.yyx).x));
    float sun = 1.0, s = 0.2;
    for (int i = 0; i < 26; i++) {
      float d = scene(p + n * 0.03 + SUN * s).x;
      sun = min(sun, 12.0 * d / s);
      s += clamp(d, 0.1, 3.0);
      if (sun < 0.01 || s > 40.0) break;
    }
    vec3 albedo = kind == 1.0 ? vec3(0.17, 0.14, 0.145) * (0.7 + 0.5 * fbm(p.xz * 0.8)) : kind == 2.0 ? mix(vec3(0.07, 0.3, 0.06), vec3(0.5, 0.42, 0.08), noise(p * 2.0)) : kind == 6.0 ? vec3(0.75, 0.72, 0.68) : vec3(0.32, 0.34, 0.37);
    if (kind == 6.0 && mod(p.y + 0.3, 5.0) < 0.9) albedo = vec3(0.75, 0.2, 0.05);
    c = albedo * (vec3(0.03, 0.07, 0.085) * (0.6 + 0.4 * n.y) + vec3(2.6, 2.0, 1.45) * max(dot(n, SUN), 0.0) * clamp(sun, 0.0, 1.0));
    for (int i = 0; i < 5; i++) {
      vec4 at = dome(i);
      vec3 to = at.xyz + vec3(0, at.w * 0.66, 0) - p;
      float far = dot(to, to);
      c += albedo * vec3(2.6, 1.7, 0.8) * max(dot(n, to * inversesqrt(far)) * 0.7 + 0.3, 0.0) * at.w / (2.0 + far) * 1.7;
    }
    if (kind == 4.0) c = vec3(5.0, 4.0, 2.2);
  }
  // The glass domes, the nearest last: each has a bright edge, ribs, and the sun's reflection.
  for (int i = 0; i < 5; i++) {
    vec4 at = dome(i == 0 ? 3 : i == 1 ? 2 : i == 2 ? 1 : i == 3 ? 4 : 0);
    vec3 off = eye - at.xyz;
    float b = dot(off, way), h = b * b - dot(off, off) + at.w * at.w;
    if (h < 0.0) continue;
    for (int side = 0; side < 2; side++) {
      float far = -b + (side == 0 ? sqrt(h) : -sqrt(h));
      vec3 q = (off + way * far) / at.w;
      if (far < 0.0 || far > t || q.y < 0.02) continue;
      float edge = pow(1.0 - abs(dot(q, way)), 3.0);
      float a = atan(q.z, q.x) / (2.0 * PI) * 14.0, up = asin(clamp(q.y, 0.0, 1.0)) / (0.5 * PI) * 5.0;
      float rib = max(smoothstep(0.045, 0.03, abs(fract(a + 0.5 * mod(floor(up), 2.0)) - 0.5) * (1.02 - q.y)), smoothstep(0.045, 0.03, abs(fract(up) - 0.5)));
      c = mix(c, vec3(0.1, 0.13, 0.14) + vec3(0.9, 0.7, 0.45) * max(dot(q, SUN), 0.0), rib * (side == 0 ? 0.5 : 0.85));
      c += vec3(0.3, 0.62, 0.6) * edge * 0.4 + vec3(0.1, 0.08, 0.04) * 0.4;
      c += vec3(2.4, 2.1, 1.7) * pow(max(dot(reflect(way, q), SUN), 0.0), 90.0) * float(side);
    }
  }
  return c * (1.0 - 0.4 * dot(uv * vec2(0.7, 1.0), uv * vec2(0.7, 1.0)));
}
