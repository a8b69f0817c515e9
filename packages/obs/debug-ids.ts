import { parseStackFrames } from './stack'

declare global {
  /** Filled by the last line of each built script file: a stack taken there, and the debug id of the file. */
  var vostralaDebugIds: Record<string, string> | undefined
}

/** Script file address to debug id, for every file that has loaded so far. */
export function collectDebugIds(): Record<string, string> {
  const ids: [string, string][] = []
  for (const [stack, id] of Object.entries(globalThis.vostralaDebugIds ?? {})) {
    const file = parseStackFrames(stack).at(-1)?.filename
    if (file) ids.push([file, id])
  }
  return Object.fromEntries(ids)
}
