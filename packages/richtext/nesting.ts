import { Lexer, type MarkedExtension, type Token, type TokensList } from 'marked'

const deepestNesting = 32

/** Limits the depth. With thousands of levels, the lexer would block the page for a minute, then overflow the stack. */
class ShallowLexer extends Lexer {
  private depth = 0

  private descend<Tokens>(read: () => Tokens): Tokens {
    if (this.depth > deepestNesting) throw new RangeError('Nested too deep')
    this.depth++
    const tokens = read()
    this.depth--
    return tokens
  }

  override blockTokens(text: string, tokens?: Token[], isClipped?: boolean) {
    return this.descend(() => super.blockTokens(text, tokens, isClipped) as TokensList)
  }

  override inlineTokens(text: string, tokens?: Token[]) {
    return this.descend(() => super.inlineTokens(text, tokens))
  }
}

/** Makes a parser throw an error immediately if a text is nested too deeply. */
export const limitedNesting: MarkedExtension = {
  hooks: { provideLexer: () => (text, options) => new ShallowLexer(options).lex(text) },
}

/** Returns an element with the result of `draw`, or with the plain Markdown text if the parser throws an error. */
export function drawnOrPlain(text: string, draw: () => Node | string): HTMLElement {
  const content = document.createElement('div')
  try {
    content.append(draw())
  } catch {
    // `textContent` would lose the line breaks.
    content.appendChild(document.createElement('p')).innerText = text.trim()
  }
  return content
}
