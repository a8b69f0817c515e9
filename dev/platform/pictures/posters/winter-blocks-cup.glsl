// A town of blocks in the snow, an hour after sunset.
const vec3 SUN = normalize(vec3(-0.55, 0.16, 0.62));

float ground(vec2 p) {
  float hills = 9.0 * noise(p * 0.04) + 4.0 * noise(p * 0.11) + 1.5;
  hills += smoothstep(45.0, 130.0, p.y) * (50.0 * noise(p * 0.026 + 4.0) + 16.0 * noise(p * 0.08));
  float town = smoothstep(34.0, 16.0, length(p - vec2(8, 30)));
  hills = mix(hills, 5.0 + 2.0 * noise(p * 0.15), smoothstep(26.0, 8.0, p.y) * smoothstep(36.0, 28.0, p.x));
  return floor(mix(hills, 6.0, town));
}

// 0 air, 1 snow, 2 stone, 3 wood, 4 roof, 5 window, 6 ice, 7 leaves
int house(vec3 p, vec3 at, vec3 half_, float seed) {
  vec3 q = p - at;
  vec2 a = abs(q.xz);
  if (q.y < 0.0 || a.x > half_.x + 1.0 || a.y > half_.z + 1.0) return 0;
  if (q.y >= half_.y) {
    float up = q.y - half_.y;
    if (a.x + up <= half_.x + 1.0) return a.x + up > half_.x ? 1 : 4;
    return 0;
  }
  if (a.x > half_.x || a.y > half_.z) return 0;
  bool corner = a.x == half_.x && a.y == half_.z;
  if (corner) return 3;
  bool side = a.x == half_.x || a.y == half_.z;
  float along = a.x == half_.x ? q.z : q.x;
  if (side && mod(q.y, 4.0) >= 1.0 && mod(q.y, 4.0) <= 2.0 && mod(along + seed, 3.0) == 0.0) return 5;
  return mod(q.y, 4.0) == 3.0 ? 3 : 2;
}

int tower(vec3 p, vec2 at, float r, float h) {
  vec2 q = p.xz - at;
  float d = max(abs(q.x), abs(q.y));
  float up = p.y - 6.0;
  if (up < 0.0 || d > r + 2.0) return 0;
  if (up < h) {
    if (d > r || (abs(q.x) == r && abs(q.y) == r)) return 0;
    if (mod(up, 6.0) >= 2.0 && mod(up, 6.0) <= 4.0 && (q.x == 0.0 || q.y == 0.0)) return 5;
    return mod(up, 6.0) == 0.0 ? 3 : 2;
  }
  if (up < h + 2.0) return d <= r + 1.0 ? (up == h ? 3 : (mod(q.x + q.y, 2.0) == 0.0 && d > r ? 2 : 0)) : 0;
  float roof = (up - h - 2.0) * 0.5;
  return d + roof <= r ? (d + roof > r - 0.6 ? 1 : 4) : 0;
}

int tree(vec3 p) {
  vec2 cell = floor(p.xz / 9.0);
  if (hash(cell + 7.0) < 0.45) return 0;
  vec2 at = cell * 9.0 + 2.0 + floor(hash(cell) * 5.0);
  float d = abs(p.x - at.x) + abs(p.z - at.y);
  if (d > 4.0 || length(at - vec2(8, 30)) < 27.0 || at.y < (at.x < 4.0 ? 2.0 : 14.0)) return 0;
  float up = p.y - ground(at);
  float tall = 8.0 + floor(hash(cell + 3.0) * 5.0);
  if (up < 1.0 || up > tall) return 0;
  if (d == 0.0 && up < tall - 1.0) return 3;
  float wide = floor((tall - up) * 0.45 + mod(up, 2.0));
  return up > 2.0 && d <= wide ? (mod(up, 2.0) == 0.0 ? 7 : 1) : 0;
}

int block(vec3 p) {
  float g = ground(p.xz);
  if (p.y <= g) return p.y == g ? 1 : 2;
  if (p.y > 62.0) return 0;
  int m = tree(p);
  if (m > 0 || length(p.xz - vec2(8, 30)) > 34.0) return m;
  m = tower(p, vec2(12, 36), 4.0, 32.0);
  if (m == 0) m = tower(p, vec2(2, 44), 3.0, 20.0);
  if (m == 0) m = tower(p, vec2(26, 42), 3.0, 15.0);
  if (m == 0) m = house(p, vec3(14, 7, 24), vec3(4, 7, 3), 0.0);
  if (m == 0) m = house(p, vec3(3, 7, 29), vec3(3, 4, 4), 1.0);
  if (m == 0) m = house(p, vec3(23, 7, 31), vec3(3, 8, 4), 0.0);
  if (m == 0) m = house(p, vec3(-6, 7, 36), vec3(4, 6, 3), 2.0);
  if (m == 0) m = house(p, vec3(30, 7, 24), vec3(3, 4, 3), 1.0);
  if (m == 0) m = house(p, vec3(5, 7, 17), vec3(3, 3, 2), 1.0);
  if (m == 0) m = house(p, vec3(-8, 7, 24), vec3(3, 4, 3), 0.0);
  return m;
}

struct Hit {
  float far;
  int kind;
  vec3 cell;
  vec3 normal;
};

Hit walk(vec3 eye, vec3 way, int steps) {
  vec3 cell = floor(eye), stride = sign(way), per = 1.0 / abs(way);
  vec3 next = (cell - eye + 0.5 + stride * 0.5) / way;
  vec3 side = vec3(0);
  for (int i = 0; i < steps; i++) {
    side = step(next.xyz, next.yzx) * step(next.xyz, next.zxy);
    float far = dot(next, side);
    next += side * per;
    cell += side * stride;
    if (cell.y > 90.0 && way.y > 0.0) break;
    int kind = block(cell);
    if (kind > 0) return Hit(far, kind, cell, -side * stride);
  }
  return Hit(1e3, 0, cell, vec3(0));
}

vec3 sky(vec3 way) {
  float up = max(way.y, 0.0);
  float near = max(dot(way, SUN), 0.0);
  vec3 c = mix(vec3(0.2, 0.13, 0.26), vec3(0.012, 0.03, 0.11), smoothstep(0.0, 0.45, up));
  c += vec3(0.95, 0.3, 0.12) * pow(near, 7.0) * 0.8 + vec3(1.6, 0.8, 0.35) * pow(near, 80.0);
  vec2 p = way.xz / (way.y + 0.12);
  float cloud = smoothstep(0.42, 0.85, fbm(p * vec2(0.5, 1.2) + 4.0));
  c = mix(c, vec3(0.6, 0.2, 0.2) * (0.2 + near * near), cloud * 0.6 * smoothstep(0.0, 0.12, up));
  vec2 star = floor(way.xy / max(way.z, 0.1) * 260.0);
  c += step(0.9975, hash(star)) * smoothstep(0.2, 0.6, up) * hash(star + 9.0);
  return c;
}

float openness(vec3 p, vec3 n) {
  // How much of the sky the neighbours of a block's face leave open.
  vec3 u = n.yzx, v = n.zxy, f = fract(p) - 0.5, at = floor(p + n * 0.5);
  float shut = 0.0;
  for (int x = -1; x <= 1; x++)
    for (int y = -1; y <= 1; y++) {
      if (x == 0 && y == 0) continue;
      if (block(at + u * float(x) + v * float(y)) == 0) continue;
      vec2 near = abs(vec2(dot(f, abs(u)) * sign(dot(u, vec3(1))), dot(f, abs(v)) * sign(dot(v, vec3(1)))) - vec2(x, y) * 0.5);
      vec2 d = vec2(x == 0 ? 0.0 : near.x, y == 0 ? 0.0 : near.y);
      shut = max(shut, 1.0 - smoothstep(0.0, 0.9, length(d)));
    }
  return 1.0 - 0.6 * shut;
}

vec3 paint(vec2 uv) {
  vec3 eye = view == 0 ? vec3(24.3, 15.2, -23.0) : vec3(34.0, 40.0, 2.0);
  vec3 at = view == 0 ? vec3(19.5, 21.5, 30.0) : vec3(6, 8, 34);
  vec3 way = ray(uv, eye, at, view == 0 ? 1.15 : 1.3);
  Hit hit = walk(eye, way, 260);
  vec3 c = sky(way);
  if (hit.kind > 0) {
    vec3 p = eye + way * hit.far;
    vec3 n = hit.normal;
    float grain = hash(hit.cell + n) * 0.16 + hash(floor(p * 8.0 - n * 0.01)) * 0.1 + 0.82;
    vec3 albedo = vec3(0.82, 0.88, 1.0);
    if (hit.kind == 2) albedo = vec3(0.34, 0.32, 0.36);
    if (hit.kind == 3) albedo = vec3(0.3, 0.17, 0.1);
    if (hit.kind == 4) albedo = vec3(0.42, 0.13, 0.11);
    if (hit.kind == 7) albedo = vec3(0.08, 0.2, 0.17);
    albedo *= grain;
    float sun = max(dot(n, SUN), 0.0);
    if (sun > 0.0 && walk(p + n * 0.02, SUN, 70).kind > 0) sun = 0.0;
    vec3 light = vec3(0.09, 0.15, 0.36) * (0.6 + 0.4 * n.y) * openness(p - n * 0.01, n) + vec3(2.2, 0.85, 0.36) * sun;
    // The town's lamps warm what stands around them.
    vec3 lamp = p - vec3(9, 9, 26);
    light += vec3(1.3, 0.55, 0.16) * 26.0 / (30.0 + dot(lamp, lamp)) * (0.6 + 0.4 * max(dot(n, -normalize(lamp)), 0.0));
    c = albedo * light;
    if (hit.kind == 5) {
      vec3 q = abs(fract(p) - 0.5);
      float frame = max(max(q.x * (1.0 - abs(n.x)), q.y * (1.0 - abs(n.y))), q.z * (1.0 - abs(n.z)));
      c = frame > 0.4 ? vec3(0.2, 0.09, 0.04) : vec3(3.2, 1.5, 0.42) * (0.7 + 0.6 * hash(hit.cell));
    }
    float fog = 1.0 - exp(-pow(hit.far / 130.0, 1.7));
    c = mix(c, sky(normalize(vec3(way.x, 0.03, way.z))) * 0.75, fog);
  }
  // Snow in three depths.
  for (int i = 0; i < 4; i++) {
    float scale = 14.0 + 12.0 * float(i);
    vec2 q = uv * turn(0.3 + 0.1 * float(i)) * scale + float(i) * 17.0;
    vec2 cell = floor(q);
    vec2 off = fract(q) - 0.25 - 0.5 * vec2(hash(cell), hash(cell + 5.0));
    c += vec3(0.7, 0.75, 0.9) * smoothstep(0.09, 0.02, length(off)) * step(0.55, hash(cell + 2.0)) * (0.55 - 0.1 * float(i));
  }
  return c * (1.0 - 0.35 * dot(uv * vec2(0.7, 1.0), uv * vec2(0.7, 1.0)));
}
