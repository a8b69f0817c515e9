// Ships on their way through a strait, by the light of a lighthouse and the moon.
const vec3 MOON = normalize(vec3(0.02, 0.29, 1.0));
const vec3 TOWER = vec3(-21.0, 0.0, 52.0);

float swell(vec2 p) {
  float h = 0.0, part = 0.22;
  vec2 q = p * 0.35;
  for (int i = 0; i < 5; i++) {
    h += part * (1.0 - abs(2.0 * noise(q) - 1.0));
    q = q * turn(0.9) * 1.9 + 3.0;
    part *= 0.46;
  }
  return h;
}

float land(vec3 p) {
  // Steep islands on both sides, the lighthouse's rock among them.
  float far = smoothstep(40.0, 170.0, p.z);
  float h = 26.0 * noise(p.xz * 0.035 + 8.0) + 8.0 * noise(p.xz * 0.12) + 2.5 * noise(p.xz * 0.4);
  float strait = smoothstep(8.0, 46.0, abs(p.x - 6.0 + 10.0 * sin(p.z * 0.03)));
  h = h * strait * far - 3.0;
  vec2 rock = p.xz - TOWER.xz;
  h = max(h, 6.0 - 0.1 * dot(rock, rock) - 2.0 * noise(p.xz * 0.6));
  return (p.y - h) * 0.55;
}

// x: distance, y: 1 hull, 2 sail, 3 lamp, 4 stone, 5 roof, 6 land
vec2 nearer(vec2 a, vec2 b) {
  return a.x < b.x ? a : b;
}

vec2 ship(vec3 p, float size, float heading) {
  p.xz *= turn(heading);
  p /= size;
  float bounds = length(p - vec3(0, 3, 0)) - 5.5;
  if (bounds > 1.0) return vec2(bounds * size, 1);
  // The hull rises towards both ends and narrows to the bow.
  float rise = 0.05 * p.z * p.z;
  float wide = 1.05 * sqrt(max(1.0 - pow(abs(p.z) / 4.1, 3.0), 0.0)) * smoothstep(-1.2, 1.0, p.y - rise);
  float hull = max(max(abs(p.x) - wide, p.y - 1.05 - rise), -p.y - 0.6) * 0.6;
  vec2 d = vec2(max(hull, -max(abs(p.x) - wide + 0.14, 0.7 + rise - p.y)), 1);
  d = nearer(d, vec2(min(capsule(p, vec3(0, 0, 0.3), vec3(0, 7.6, 0.3), 0.08), capsule(p, vec3(0, 0, -2.1), vec3(0, 6.1, -2.1), 0.07)), 1));
  d = nearer(d, vec2(capsule(p, vec3(0, 1.6, 3.4), vec3(0, 2.7, 5.6), 0.06), 1));
  for (int i = 0; i < 4; i++) {
    vec3 q = p - (i < 2 ? vec3(0, i == 0 ? 3.2 : 5.7, 0.3) : vec3(0, i == 2 ? 2.8 : 4.8, -2.1));
    float tall = i == 0 ? 1.25 : i == 1 ? 0.95 : i == 2 ? 1.0 : 0.75;
    float broad = (i == 0 ? 2.0 : i == 1 ? 1.5 : i == 2 ? 1.6 : 1.2) * (1.0 - 0.12 * q.y);
    q.z -= 0.55 * (1.0 - q.y * q.y / (tall * tall)) * (1.0 - 0.2 * q.x * q.x);
    d = nearer(d, vec2(box(q, vec3(broad, tall, 0.03)) * 0.7, 2));
  }
  d = nearer(d, vec2(min(length(p - vec3(0, 2.3, -3.9)), length(p - vec3(0.5, 1.9, 3.2))) - 0.17, 3));
  return vec2(d.x * size, d.y);
}

vec2 scene(vec3 p) {
  vec2 d = vec2(land(p), 6);
  d = nearer(d, ship(p - vec3(-3.6, 0.1, 22.0), 1.0, 2.35));
  d = nearer(d, ship(p - vec3(-19.0, 0.0, 33.0), 1.0, 2.6));
  d = nearer(d, ship(p - vec3(4.5, 0.0, 45.0), 1.0, 2.5));
  d = nearer(d, ship(p - vec3(-3.0, 0.0, 72.0), 1.0, 2.7));
  vec3 q = p - TOWER - vec3(0, 10.0, 0);
  float shaft = cylinder(q, 1.5 - 0.06 * q.y, 5.5) * 0.9;
  d = nearer(d, vec2(shaft, 4));
  d = nearer(d, vec2(cylinder(q - vec3(0, 5.6, 0), 1.75, 0.15), 5));
  d = nearer(d, vec2(cylinder(q - vec3(0, 6.5, 0), 0.8, 0.8), 3));
  d = nearer(d, vec2(cylinder(q - vec3(0, 7.8, 0), 1.2 - 0.7 * (q.y - 7.4), 0.5) * 0.7, 5));
  return d;
}

vec2 march(vec3 eye, vec3 way, float far) {
  float t = 0.1;
  for (int i = 0; i < 130; i++) {
    vec2 d = scene(eye + way * t);
    if (d.x < 0.0012 * t) return vec2(t, d.y);
    t += d.x;
    if (t > far) break;
  }
  return vec2(far, 0);
}

vec3 sky(vec3 way) {
  float up = max(way.y, 0.0), near = max(dot(way, MOON), 0.0);
  vec3 c = mix(vec3(0.05, 0.17, 0.22), vec3(0.004, 0.012, 0.04), smoothstep(0.0, 0.5, up));
  c += vec3(0.2, 0.42, 0.5) * (0.35 * pow(near, 14.0) + 0.5 * pow(near, 120.0));
  float disc = smoothstep(0.9981, 0.99835, near);
  c = mix(c, vec3(1.7, 1.75, 1.6) * (0.75 + 0.35 * noise(way.xy * 60.0)), disc);
  vec2 p = way.xz / (way.y + 0.1);
  float cloud = smoothstep(0.45, 0.9, fbm(p * vec2(0.45, 1.0) + 1.0)) * smoothstep(0.02, 0.2, up);
  c = mix(c, vec3(0.1, 0.2, 0.25) * (0.25 + 2.2 * pow(near, 10.0)), cloud * 0.8);
  vec2 q = way.xy / way.z * 210.0, cell = floor(q);
  float star = smoothstep(0.25, 0.0, length(fract(q) - 0.5)) * step(0.985, hash(cell));
  return c + star * (1.0 - cloud) * (1.0 - disc) * smoothstep(0.03, 0.3, up) * hash(cell + 4.0);
}

vec3 lit(vec3 eye, vec3 way, vec2 hit) {
  vec3 air = sky(normalize(vec3(way.x, 0.02, way.z)));
  if (hit.y == 0.0) return sky(way);
  vec3 p = eye + way * hit.x;
  vec2 e = vec2(0.002 * hit.x, 0);
  vec3 n = normalize(vec3(scene(p + e.xyy).x - scene(p - e.xyy).x, scene(p + e.yxy).x - scene(p - e.yxy).x, scene(p + e.yyx).x - scene(p - e.yyx).x));
  vec3 albedo = hit.y == 1.0 ? vec3(0.1, 0.055, 0.035) : hit.y == 2.0 ? vec3(0.75, 0.7, 0.6) : hit.y == 4.0 ? vec3(0.7) : hit.y == 5.0 ? vec3(0.35, 0.07, 0.05) : vec3(0.07, 0.1, 0.09);
  if (hit.y == 4.0 && mod(p.y, 4.4) < 2.2) albedo = vec3(0.45, 0.07, 0.05);
  vec3 c = albedo * (vec3(0.05, 0.11, 0.17) * (0.6 + 0.4 * n.y) + vec3(0.4, 0.75, 0.9) * max(dot(n, MOON), 0.0));
  if (hit.y == 1.0) c *= 0.6 + 0.5 * step(0.25, fract(p.y * 4.0));
  // Sails let the moon through, and hold the lamps' light.
  if (hit.y == 2.0) c = c * 0.6 + (vec3(0.08, 0.16, 0.19) + vec3(0.9, 0.36, 0.08) * 0.5 * smoothstep(6.5, 0.5, p.y)) * (0.75 + 0.25 * smoothstep(0.0, 0.1, abs(fract(p.y * 0.9) - 0.5)));
  if (hit.y == 1.0) c += vec3(0.5, 0.19, 0.045) * 0.3 * smoothstep(0.9, 1.5, p.y) * smoothstep(3.2, 1.6, p.y) * (0.6 + 0.4 * n.y);
  if (hit.y == 3.0) c = vec3(5.0, 2.6, 0.8);
  return mix(c, air, 1.0 - exp(-hit.x / 110.0));
}

vec3 beams(vec3 eye, vec3 way, float far) {
  vec3 lamp = TOWER + vec3(0, 16.5, 0), c = vec3(0);
  for (int i = 0; i < 2; i++) {
    // Each beam is a line in the air: the closer the ray passes to it, the brighter.
    vec3 beam = normalize(i == 0 ? vec3(1.0, 0.02, -0.32) : vec3(-1.0, -0.02, 0.32));
    vec3 across = cross(way, beam);
    float off = abs(dot(lamp - eye, across)) / length(across);
    vec3 from = lamp - eye;
    float b = dot(way, beam), along = (b * dot(way, from) - dot(beam, from)) / (1.0 - b * b);
    float t = dot(way, from) + along * b;
    float wide = 0.25 + 0.05 * along;
    if (along > 0.0 && t > 0.0 && t < far) c += vec3(1.0, 0.82, 0.5) * exp(-off * off / (wide * wide)) * 0.85 / (1.0 + 0.035 * along);
  }
  return c + vec3(1.0, 0.75, 0.4) * 1.2 * glow(eye, way, far, lamp);
}

vec3 paint(vec2 uv) {
  vec3 eye = vec3(3.0, 3.4, 0.0);
  vec3 way = ray(uv, eye, vec3(1.5, 4.4, 30.0), 1.25);
  vec2 hit = march(eye, way, 400.0);
  vec3 c;
  float water = way.y < 0.0 ? -eye.y / way.y : 1e4;
  if (water < hit.x) {
    vec3 p = eye + way * water;
    float e = 0.02 + 0.002 * water;
    float h = swell(p.xz), flat_ = 1.0 / (1.0 + 0.012 * water);
    vec3 n = normalize(vec3((h - swell(p.xz + vec2(e, 0))) / e * flat_, 1.0, (h - swell(p.xz + vec2(0, e))) / e * flat_));
    vec3 back = reflect(way, n);
    back.y = abs(back.y);
    vec3 mirror = lit(p, back, march(p + vec3(0, 0.05, 0), back, 120.0));
    float fresnel = 0.03 + 0.97 * pow(1.0 - max(dot(-way, n), 0.0), 5.0);
    c = mix(vec3(0.004, 0.025, 0.035), mirror, fresnel);
    c += vec3(0.7, 0.95, 1.0) * pow(max(dot(back, MOON), 0.0), 180.0) * 1.3;
    c = mix(c, sky(normalize(vec3(way.x, 0.02, way.z))), 1.0 - exp(-water / 160.0));
  } else c = lit(eye, way, hit);
  float far = min(water, hit.x);
  c += beams(eye, way, far);
  return c * (1.0 - 0.4 * dot(uv * vec2(0.7, 1.0), uv * vec2(0.7, 1.0)));
}
