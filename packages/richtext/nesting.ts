import { Lexer, type MarkedExtension, type Token, type TokensList } from 'marked'

const deepestNesting = 32

/** The lexer calls itself for each level: thousands of them hold the page for a minute, then overflow the stack. */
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

/** Makes a parser throw at once at a text that is nested deeper than anybody reads. */
export const limitedNesting: MarkedExtension = {
  hooks: { provideLexer: () => (text, options) => new ShallowLexer(options).lex(text) },
}

/** A box with what `draw` makes of a Markdown text, or with the text as it stands when the parser gives up. */
export function drawnOrPlain(text: string, draw: () => Node | string): HTMLElement {
  const content = document.createElement('div')
  try {
    content.append(draw())
  } catch {
    // Unlike `textContent` it keeps the line breaks.
    content.appendChild(document.createElement('p')).innerText = text.trim()
  }
  return content
}
