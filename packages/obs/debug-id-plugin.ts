interface OutputFile {
  type: 'chunk' | 'asset'
  code?: string
}

/**
 * A plugin for the bundler that gives every script file a debug id. The file's last line registers the id when the file
 * has loaded. The error service finds the source map of a minified file by this id, wherever the file is installed.
 */
export function debugIdPlugin() {
  return {
    name: 'vostrala:debug-ids',
    outputOptions: <Options extends object>(options: Options) => ({ ...options, sourcemapDebugIds: true }),
    generateBundle(_options: unknown, bundle: Record<string, OutputFile>) {
      for (const file of Object.values(bundle)) {
        if (file.type !== 'chunk') continue
        // The new line is added at the end of the file, so that the line numbers in the source map stay correct.
        file.code = file.code?.replace(
          /^\/\/# debugId=([\da-f-]+)$/m,
          ';(globalThis.vostralaDebugIds??={})[new Error().stack]="$1";\n$&',
        )
      }
    },
  }
}
