interface OutputFile {
  type: 'chunk' | 'asset'
  code?: string
}

/**
 * For the bundler: gives every script file a debug id, and a last line that registers it once the file has
 * loaded. The error service finds a minified file's source map by this id, wherever the file was installed.
 */
export function debugIdPlugin() {
  return {
    name: 'vostrala:debug-ids',
    outputOptions: <Options extends object>(options: Options) => ({ ...options, sourcemapDebugIds: true }),
    generateBundle(_options: unknown, bundle: Record<string, OutputFile>) {
      for (const file of Object.values(bundle)) {
        if (file.type !== 'chunk') continue
        // At the end of the file, so that the lines of its source map stay where they are.
        file.code = file.code?.replace(
          /^\/\/# debugId=([\da-f-]+)$/m,
          ';(globalThis.vostralaDebugIds??={})[new Error().stack]="$1";\n$&',
        )
      }
    },
  }
}
