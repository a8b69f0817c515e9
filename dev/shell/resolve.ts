import type { ResolveHook } from 'node:module'

/** Makes the application's `import 'electron'` load the stand-in. Node.js runs this in a thread of its own. */
export const resolve: ResolveHook = (specifier, context, next) =>
  specifier === 'electron'
    ? { url: new URL('electron.mjs', import.meta.url).href, shortCircuit: true }
    : next(specifier, context)
