import DOMPurify from 'dompurify'
import { Marked, type Tokens } from 'marked'
import { safeLinkUrl } from './links'
import { drawnOrPlain, limitedNesting } from './nesting'

const parser = new Marked(limitedNesting, {
  gfm: true,
  breaks: true,
  async: false,
  walkTokens(token) {
    // The source comes in escaped. Code and bare addresses are taken to the letter, so the parser would escape
    // them once more, and a command copied from a message would hold "&amp;&amp;".
    if (token.type === 'code') token.escaped = true
    if (token.type === 'link') token.autolink = false
    // Short rows are filled up to the header's width: one message can make 160,000 cells. Only their text is shown.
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
  // By its own list the sanitiser would drop the head of a table together with its text.
  FORBID_CONTENTS: forbidden,
  FORBID_ATTR: ['style', 'src', 'srcset', 'class', 'id', 'onclick', 'onerror'],
}

/** Markdown that other people wrote, as HTML that may stand in the page. */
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
