import { DOMPurify, drawnOrPlain, limitedNesting, Marked, safeRichTextHref } from '@vostrala/richtext'

const parser = new Marked(limitedNesting, { gfm: true, breaks: true })

// Only these tags and attributes are kept. A list of forbidden ones would never be complete, because HTML has too many
// ways to load something or to lead elsewhere. A `class` could make the notes look like any part of the client.
const policy = {
  ALLOWED_TAGS: `h1 h2 h3 h4 h5 h6 p div section center br hr blockquote pre details summary ul ol li dl dt dd
    table caption thead tbody tfoot tr th td a strong b em i u ins del s mark small code kbd sub sup`.split(
    /\s+/,
  ),
  ALLOWED_ATTR: ['href', 'title', 'start', 'align', 'colspan', 'rowspan', 'open'],
  ALLOW_DATA_ATTR: false,
  ALLOW_ARIA_ATTR: false,
}

/** Converts the notes of a release from Markdown to safe HTML. */
export function renderReleaseNotes(markdown: string): string {
  if (!markdown.trim()) return ''
  const content = drawnOrPlain(markdown, () => {
    const html = parser.parse(markdown, { async: false })
    return DOMPurify.sanitize(html, { ...policy, RETURN_DOM_FRAGMENT: true }) ?? ''
  })
  for (const element of content.querySelectorAll('[href]')) {
    const address = safeRichTextHref(element.getAttribute('href'))
    // Notes have no anchors. An address that begins with "#" would open a page of the client.
    if (element instanceof HTMLAnchorElement && address && !address.startsWith('#')) {
      // Without a new window, the link would open in place of the client.
      element.target = '_blank'
      element.rel = 'noopener noreferrer'
    } else {
      element.removeAttribute('href')
    }
  }
  return content.innerHTML.trim()
}
