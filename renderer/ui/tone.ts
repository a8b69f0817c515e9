/** The colour families of `packages/tokens/tokens.css`: put one in `data-tone`, and styles read `--tone`. */
export type Tone = 'neutral' | 'brand' | 'success' | 'info' | 'warning' | 'danger' | 'idle'
