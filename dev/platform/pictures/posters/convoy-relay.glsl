// Trucks run before a wall of dust, into the last light.
const vec3 SUN = normalize(vec3(-0.02, 0.1, 1.0));

float dune(vec2 p) {
  float road = smoothstep(3.5, 14.0, abs(p.x + 0.0006 * p.y * p.y));
  return road * (2.6 * noise(p * 0.05) + 0.8 * noise(p * 0.21) + 14.0 * smoothstep(60.0, 200.0, abs(p.x) + 0.35 * p.y) * noise(p * 0.02 + 2.0)) + 0.03 * noise(p * 3.0);
}

vec2 nearer(vec2 a, vec2 b) {
  return a.x < b.x ? a : b;
}

// 1 body, 2 lamp, 3 tyre, 4 glass, 5 sand, 6 load, 7 tail lamp
vec2 truck(vec3 p, float kind) {
  float bounds = box(p - vec3(0, 2.2, 1.2), vec3(1.9, 2.6, 5.0));
  if (bounds > 1.0) return vec2(bounds, 1);
  vec3 m = vec3(abs(p.x), p.yz);
  // Cab with a leaning windscreen, bonnet, bumper.
  float cab = max(box(m - vec3(0, 2.3, -1.5), vec3(1.15, 1.05, 1.0)) - 0.06, dot(m - vec3(0, 2.4, -2.25), normalize(vec3(0, 0.35, -1))));
  float d = min(cab, box(m - vec3(0, 1.55, -2.9), vec3(1.05, 0.5, 0.75)) - 0.06);
  d = min(d, box(m - vec3(0, 0.95, -3.8), vec3(1.3, 0.22, 0.14)) - 0.03);
  d = min(d, box(m - vec3(0, 0.95, 0.6), vec3(0.8, 0.18, 4.2)));
  // A ram of bars in front, a rack with lamps on the roof, exhausts behind the cab.
  d = min(d, capsule(m, vec3(0.0, 2.15, -3.95), vec3(1.15, 1.9, -3.9), 0.06));
  d = min(d, capsule(m, vec3(0.6, 0.8, -4.0), vec3(0.6, 2.1, -3.95), 0.06));
  d = min(d, capsule(m, vec3(0.0, 3.55, -2.0), vec3(1.1, 3.55, -2.0), 0.05));
  d = min(d, capsule(m, vec3(1.25, 1.2, -0.25), vec3(1.25, 4.3, -0.25), 0.1));
  vec2 r = vec2(d, 1);
  r = nearer(r, vec2(box(m - vec3(0, 2.65, -2.5), vec3(0.95, 0.42, 0.06)), 4));
  r = nearer(r, vec2(box(m - vec3(1.2, 2.65, -1.55), vec3(0.03, 0.38, 0.5)), 4));
  // A box of ribbed steel, or a tank.
  float load = box(m - vec3(0, 2.6, 2.3), vec3(1.25 + 0.035 * sin(p.z * 16.0), 1.45, 2.4)) - 0.03;
  if (kind > 0.5) load = max(length(vec2(p.x, p.y - 2.55)) - 1.3, abs(p.z - 2.3) - 2.5);
  r = nearer(r, vec2(load * 0.8, 6));
  vec3 w = m - vec3(1.15, 0.62, p.z < -1.0 ? -2.7 : p.z < 2.6 ? 1.7 : 3.3);
  r = nearer(r, vec2(max(length(w.yz) - 0.62, abs(w.x) - 0.24) - 0.03, 3));
  r = nearer(r, vec2(max(abs(length(w.yz) - 0.3) - 0.05, abs(w.x) - 0.3), 1));
  r = nearer(r, vec2(length(w * vec3(0.45, 1, 1)) - 0.15, 1));
  r = nearer(r, vec2(min(length(m - vec3(0.78, 1.45, -3.68)) - 0.19, length(vec3(abs(m.x - 0.45) - 0.22, m.yz - vec2(3.75, -2.0))) - 0.13), 2));
  return r;
}

vec3 place(int i) {
  if (i == 0) return vec3(-3.6, 0, 15.5);
  if (i == 1) return vec3(-0.9, 0, 32.0);
  if (i == 2) return vec3(-2.9, 0, 50.0);
  return vec3(-1.5, 0, 72.0);
}

vec2 scene(vec3 p) {
  vec2 d = vec2((p.y - dune(p.xz)) * 0.7, 5);
  for (int i = 0; i < 4; i++) {
    vec3 q = p - place(i);
    q.xz *= turn(i == 0 ? -0.3 : 0.06 * float(i) - 0.16);
    d = nearer(d, truck(q, mod(float(i), 2.0)));
  }
  // Wrecked pylons along the road.
  vec3 q = p - vec3(15.0, 0, 0);
  float cell = clamp(floor(q.z / 34.0), 1.0, 5.0);
  q.z -= cell * 34.0 + 17.0;
  q.xy *= turn(0.1 * sin(cell * 5.0));
  float leg = 1.5 - 0.1 * q.y;
  float pylon = capsule(vec3(abs(q.x), q.y, abs(q.z)), vec3(1.5, 0, 1.5), vec3(0.15, 15.0, 0.15), 0.09);
  pylon = min(pylon, capsule(vec3(abs(q.x), q.yz), vec3(0, 11.6, 0), vec3(3.6, 11.2, 0), 0.09));
  pylon = min(pylon, capsule(vec3(abs(q.x), q.yz), vec3(0, 13.6, 0), vec3(2.6, 13.2, 0), 0.08));
  pylon = min(pylon, max(abs(abs(mod(q.y, 2.4) - 1.2) * 1.25 - abs(q.x) / max(leg, 0.2) * 1.5) * 0.5, max(abs(abs(q.z) - leg) - 0.05, max(abs(q.x) - leg, q.y - 12.0))));
  return nearer(d, vec2(pylon * 0.8, 1));
}

vec3 haze(vec3 way) {
  float up = max(way.y, 0.0), near = max(dot(way, SUN), 0.0);
  vec3 c = mix(vec3(0.36, 0.095, 0.035), vec3(0.03, 0.014, 0.035), smoothstep(0.0, 0.45, up));
  return c + vec3(1.3, 0.42, 0.08) * (0.35 * pow(near, 10.0) + 0.5 * pow(near, 70.0));
}

vec3 sky(vec3 way) {
  float up = max(way.y, 0.0), near = max(dot(way, SUN), 0.0);
  vec3 c = haze(way);
  c = mix(c, vec3(3.2, 1.6, 0.55), smoothstep(0.99555, 0.9959, near));
  // The storm stands over the horizon like a range of hills.
  float wall = 0.1 + 0.34 * smoothstep(0.2, -1.1, way.x / way.z) + 0.02 * sin(way.x * 9.0);
  float puff = fbm(vec2(way.x / way.z * 5.0, way.y * 9.0) + 1.5 * fbm(way.xy * 7.0));
  float storm = smoothstep(0.03, -0.06, up - wall * (0.5 + puff));
  vec3 dust = mix(vec3(0.07, 0.022, 0.02), vec3(0.6, 0.19, 0.06), pow(puff, 2.2) * (0.35 + 1.2 * pow(near, 6.0)) * 1.7);
  return mix(c, dust, storm * (1.0 - 0.75 * smoothstep(0.985, 0.998, near)));
}

vec3 paint(vec2 uv) {
  vec3 eye = vec3(1.9, 1.75, 0);
  vec3 way = ray(uv, eye, vec3(-0.3, 1.7, 20.0), 1.2);
  float t = 0.1, kind = 0.0;
  for (int i = 0; i < 150; i++) {
    vec2 d = scene(eye + way * t);
    if (d.x < 0.0012 * t) {
      kind = d.y;
      break;
    }
    t += d.x;
    if (t > 300.0) break;
  }
  vec3 air = haze(normalize(vec3(way.x, 0.04, way.z))), c = sky(way);
  if (kind > 0.0) {
    vec3 p = eye + way * t;
    vec2 e = vec2(0.0015 * t, 0);
    vec3 n = normalize(vec3(scene(p + e.xyy).x - scene(p - e.xyy).x, scene(p + e.yxy).x - scene(p - e.yxy).x, scene(p + e.yyx).x - scene(p - e.yyx).x));
    float shade = 1.0, s = 0.3;
    for (int i = 0; i < 24; i++) {
      float d = scene(p + n * 0.03 + SUN * s).x;
      shade = min(shade, 9.0 * d / s);
      s += max(d, 0.15);
      if (shade < 0.02 || s > 24.0) break;
    }
    vec3 albedo = kind == 5.0 ? vec3(0.42, 0.22, 0.11) * (0.75 + 0.5 * noise(p.xz * vec2(9.0, 2.0))) : kind == 6.0 ? vec3(0.2, 0.17, 0.12) : kind == 3.0 ? vec3(0.03) : vec3(0.22, 0.09, 0.05);
    if (kind == 5.0) albedo *= 1.0 - 0.45 * smoothstep(0.22, 0.1, abs(abs(p.x + 1.6 + 0.0006 * p.z * p.z) - 1.1));
    float rust = fbm(p.xy * 3.0 + p.z * 2.0);
    if (kind == 1.0 || kind == 6.0) albedo *= 0.5 + rust;
    c = albedo * (vec3(0.13, 0.06, 0.07) * (0.6 + 0.4 * n.y) + vec3(4.2, 1.4, 0.36) * max(dot(n, SUN), 0.0) * max(shade, 0.0));
    float rim = pow(1.0 - max(dot(n, -way), 0.0), 3.0);
    c += vec3(1.3, 0.45, 0.12) * rim * (kind == 5.0 ? 0.12 : 0.6) * max(dot(way, SUN), 0.0);
    if (kind == 4.0) c = vec3(0.05, 0.03, 0.03) + sky(reflect(way, n)) * 0.35;
    if (kind == 2.0) c = vec3(7.0, 5.2, 3.0);
    // Each truck lights the road ahead of it.
    if (kind == 5.0)
      for (int i = 0; i < 4; i++) {
        vec3 q = p - place(i);
        c += albedo * vec3(1.6, 1.1, 0.6) * smoothstep(0.0, 5.0, -q.z - 4.0) * exp(0.13 * (q.z + 4.0)) * exp(-q.x * q.x * 0.12);
      }
    c = mix(c, air * 0.9, 1.0 - exp(-pow(t / 75.0, 1.4)));
  }
  for (int i = 0; i < 4; i++) {
    float a = i == 0 ? -0.3 : 0.06 * float(i) - 0.16;
    for (int s = -1; s <= 1; s += 2) {
      vec3 lamp = vec3(0.78 * float(s), 1.45, -3.8);
      lamp.xz *= turn(-a);
      c += vec3(1.0, 0.66, 0.34) * 0.05 * glow(eye, way, t + 0.5, place(i) + lamp) * (i == 0 ? 0.6 : 1.0 + 0.6 * float(i));
    }
  }
  // Dust drives low across the road.
  float low = exp(-9.0 * max(way.y + 0.02, 0.0)) * smoothstep(4.0, 40.0, t);
  c += vec3(0.7, 0.22, 0.06) * 0.28 * low * fbm(vec2(way.x / way.z * 7.0 + 2.0, way.y * 30.0));
  return c * (1.0 - 0.45 * dot(uv * vec2(0.7, 1.0), uv * vec2(0.7, 1.0)));
}
