/** The colour families of `packages/tokens/tokens.css`. `data-tone` chooses one, and styles read it from `--tone`. */
export type Tone = 'neutral' | 'brand' | 'success' | 'info' | 'warning' | 'danger' | 'idle'
