import { parseStackFrames } from './stack'

declare global {
  /** The debug id of each loaded script file, by a stack taken in that file. The file's last line adds the entry. */
  var vostralaDebugIds: Record<string, string> | undefined
}

/** Returns the debug ids of all script files that have loaded so far, by the file's address. */
export function collectDebugIds(): Record<string, string> {
  const ids: [string, string][] = []
  for (const [stack, id] of Object.entries(globalThis.vostralaDebugIds ?? {})) {
    const file = parseStackFrames(stack).at(-1)?.filename
    if (file) ids.push([file, id])
  }
  return Object.fromEntries(ids)
}
