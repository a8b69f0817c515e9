/** Returns the value that a script gets as `$VslInput`. */
export function scriptInput(script: string): unknown {
  const encoded = /FromBase64String\('([^']+)'\)/.exec(script)![1]!
  return JSON.parse(Buffer.from(encoded, 'base64').toString())
}
