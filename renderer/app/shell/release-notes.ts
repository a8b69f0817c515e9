import { DOMPurify, drawnOrPlain, limitedNesting, Marked, safeRichTextHref } from '@vostrala/richtext'

const parser = new Marked(limitedNesting, { gfm: true, breaks: true })

// What isn't named here is dropped: HTML has more ways to load or to lead somewhere than a list could forbid, and a
// class would give them the look and the size of anything in the client.
const policy = {
  ALLOWED_TAGS: `h1 h2 h3 h4 h5 h6 p div section center br hr blockquote pre details summary ul ol li dl dt dd
    table caption thead tbody tfoot tr th td a strong b em i u ins del s mark small code kbd sub sup`.split(
    /\s+/,
  ),
  ALLOWED_ATTR: ['href', 'title', 'start', 'align', 'colspan', 'rowspan', 'open'],
  ALLOW_DATA_ATTR: false,
  ALLOW_ARIA_ATTR: false,
}

/** The notes of a release, written in Markdown, as HTML that may stand in the page. */
export function renderReleaseNotes(markdown: string): string {
  if (!markdown.trim()) return ''
  const content = drawnOrPlain(markdown, () => {
    const html = parser.parse(markdown, { async: false })
    return DOMPurify.sanitize(html, { ...policy, RETURN_DOM_FRAGMENT: true }) ?? ''
  })
  for (const element of content.querySelectorAll('[href]')) {
    const address = safeRichTextHref(element.getAttribute('href'))
    // Notes have no anchors: after "#" comes a route of the client.
    if (element instanceof HTMLAnchorElement && address && !address.startsWith('#')) {
      // Opened in the page itself, a link would take the client away.
      element.target = '_blank'
      element.rel = 'noopener noreferrer'
    } else {
      element.removeAttribute('href')
    }
  }
  return content.innerHTML.trim()
}
