/** Numbers that look random and are the same at every start, so that pictures and figures don't change. */
export function seededRandom(seed: string): () => number {
  let state = 2_166_136_261
  for (const char of seed) state = Math.imul(state ^ (char.codePointAt(0) ?? 0), 16_777_619)
  return () => {
    state =
      Math.imul(state ^ (state >>> 15), 2_246_822_519) ^ Math.imul(state ^ (state >>> 13), 3_266_489_917)
    return ((state ^= state >>> 16) >>> 0) / 2 ** 32
  }
}
