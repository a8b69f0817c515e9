/** Splits the arguments that the user has typed. Quotes may enclose blanks, or nothing for an empty argument. */
export function splitCoreArgs(text: string): string[] {
  const words: string[] = []
  let word = ''
  let inWord = false
  let quote = ''
  for (let i = 0; i < text.length; i += 1) {
    const char = text.charAt(i)
    if (char === quote) {
      quote = ''
    } else if (quote) {
      const escaped = quote === '"' && char === '\\' && text[i + 1] === '"'
      word += escaped ? '"' : char
      if (escaped) i += 1
    } else if (/\s/.test(char)) {
      if (inWord) words.push(word)
      word = ''
      inWord = false
    } else {
      inWord = true
      if (char === '"' || char === "'") quote = char
      else word += char
    }
  }
  return inWord ? [...words, word] : words
}

function quoteForWindows(arg: string): string {
  return arg && !/[\s"&|<>^%]/.test(arg) ? arg : `"${arg.replaceAll('"', '\\"')}"`
}

function quoteForShell(arg: string): string {
  return /^[a-z0-9_@%+=:,./-]+$/i.test(arg) ? arg : `'${arg.replaceAll("'", String.raw`'\''`)}'`
}

/** Joins arguments into one line that can be pasted into a terminal of this platform. */
export const quoteCommandLine = (argv: string[], platform: NodeJS.Platform) =>
  argv.map(platform === 'win32' ? quoteForWindows : quoteForShell).join(' ')
