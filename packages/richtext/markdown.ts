import DOMPurify from 'dompurify'
import { Marked, type Tokens } from 'marked'
import { safeLinkUrl } from './links'
import { drawnOrPlain, limitedNesting } from './nesting'

const parser = new Marked(limitedNesting, {
  gfm: true,
  breaks: true,
  async: false,
  walkTokens(token) {
    // The source is already escaped. Without these two lines, the parser would escape code and bare addresses again,
    // and a command copied from a message would contain "&amp;&amp;".
    if (token.type === 'code') token.escaped = true
    if (token.type === 'link') token.autolink = false
    // The parser adds cells to short rows, up to 160,000 in all. Only text is shown, so empty cells are removed.
    if (token.type === 'table')
      token.rows = (token as Tokens.Table).rows.map((row) => row.filter(({ text }) => text))
  },
  renderer: { codespan: ({ text }) => `<code>${text}</code>` },
})

const forbidden = [
  'img',
  'svg',
  'math',
  'iframe',
  'object',
  'embed',
  'video',
  'audio',
  'script',
  'style',
  'form',
  'input',
  'button',
]

const policy = {
  ALLOWED_TAGS: [
    'p',
    'br',
    'strong',
    'em',
    'b',
    'i',
    'del',
    's',
    'ul',
    'ol',
    'li',
    'code',
    'pre',
    'blockquote',
    'a',
  ],
  ALLOWED_ATTR: ['href'],
  ALLOW_DATA_ATTR: false,
  ALLOW_ARIA_ATTR: false,
  FORBID_TAGS: forbidden,
  // With its default list, the sanitiser would remove a table's head together with its text.
  FORBID_CONTENTS: forbidden,
  FORBID_ATTR: ['style', 'src', 'srcset', 'class', 'id', 'onclick', 'onerror'],
}

/** Converts Markdown that other people wrote to HTML that is safe to show. */
export function renderMarkdown(text: string): string {
  if (!text.trim()) return ''
  const escaped = text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
  const content = drawnOrPlain(text, () => {
    const html = parser.parse(escaped) as string
    return DOMPurify.sanitize(html, { ...policy, RETURN_DOM_FRAGMENT: true }) ?? ''
  })
  for (const element of content.querySelectorAll(forbidden.join())) element.remove()
  for (const link of content.querySelectorAll('a')) {
    if (safeLinkUrl(link.getAttribute('href') ?? '')) {
      link.target = '_blank'
      link.rel = 'noopener noreferrer'
    } else {
      link.removeAttribute('href')
    }
  }
  return content.innerHTML.trim()
}
