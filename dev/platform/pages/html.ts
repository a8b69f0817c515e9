import { Reply } from '../http/call'

const escapes: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
}

export const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (char) => escapes[char] ?? char)

/** A small page that stands in for a partner's. `body` is markup, so the caller must escape the texts in it. */
export function page(title: string, body: string): Reply {
  const markup = `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<title>${escapeHtml(title)}</title>
<style>
  body { font: 16px/1.6 system-ui, sans-serif; max-width: 34rem; margin: 4rem auto; padding: 0 1.5rem; color: #1d2733 }
  button { font: inherit; padding: .5rem 1.4rem; margin: .3rem .5rem .3rem 0; border: 0; border-radius: .5rem; background: #1677ff; color: #fff; cursor: pointer }
  button.quiet { background: #e6ebf1; color: inherit }
</style>
<h1>${escapeHtml(title)}</h1>
${body}
</html>`
  return new Reply(200, { 'Content-Type': 'text/html; charset=utf-8' }, markup)
}

/** A form whose only content is its button. */
export function button(label: string, action: string, quiet = false): string {
  const look = quiet ? ' class="quiet"' : ''
  return `<form method="post" action="${escapeHtml(action)}" style="display:inline"><button${look}>${escapeHtml(label)}</button></form>`
}

export const redirect = (location: string) => new Reply(303, { Location: location })
