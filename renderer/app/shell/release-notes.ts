import { DOMPurify, marked } from '@vostrala/richtext'

/** The notes of a release, written in Markdown, as HTML that may stand in the page. */
export function renderReleaseNotes(markdown: string): string {
  if (!markdown.trim()) return ''
  const html = marked.parse(markdown, { gfm: true, breaks: true, async: false })
  const content = document.createElement('div')
  content.append(
    DOMPurify.sanitize(html, {
      USE_PROFILES: { html: true },
      FORBID_TAGS: ['img', 'input', 'button', 'form', 'style'],
      FORBID_ATTR: ['style'],
      ALLOW_DATA_ATTR: false,
      RETURN_DOM_FRAGMENT: true,
    }) ?? '',
  )
  // Opened in the page itself, a link would take the client away.
  for (const link of content.querySelectorAll<HTMLAnchorElement>('a[href]')) {
    link.target = '_blank'
    link.rel = 'noopener noreferrer'
  }
  return content.innerHTML.trim()
}
