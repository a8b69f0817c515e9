import type { ResolveHook } from 'node:module'

/** Runs in the loader's own thread: the application's `import 'electron'` finds the stand-in. */
export const resolve: ResolveHook = (specifier, context, next) =>
  specifier === 'electron'
    ? { url: new URL('electron.mjs', import.meta.url).href, shortCircuit: true }
    : next(specifier, context)
