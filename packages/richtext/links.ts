const longestAddress = 2048

function isPlainText(text: string): boolean {
  // Browsers remove control characters from an address, so they would open a different address than the checked one.
  const hasInvisible = Array.from(text).some((character) => character <= ' ' || character === '\x7f')
  return text.length > 0 && text.length <= longestAddress && !hasInvisible
}

function hasScheme(text: string, schemes: readonly string[]): boolean {
  if (!URL.canParse(text)) return false
  const { protocol, username, password } = new URL(text)
  return schemes.includes(protocol) && !username && !password
}

/** Returns the address unchanged if it leads to a web page, else undefined. */
export function safeLinkUrl(text: string): string | undefined {
  return isPlainText(text) && hasScheme(text, ['http:', 'https:']) ? text : undefined
}

/** Like `safeLinkUrl`, but for links in documents, which may also be `mailto:` links or lead to a place in the page. */
export function safeRichTextHref(value: unknown): string | undefined {
  if (typeof value !== 'string' || !isPlainText(value)) return undefined
  return value.startsWith('#') || hasScheme(value, ['http:', 'https:', 'mailto:']) ? value : undefined
}

const assetId = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i

/** Returns the address of a document's picture or attachment, or undefined if `base` or `id` isn't valid. */
export function richTextAssetUrl(base: unknown, id: unknown): string | undefined {
  if (typeof id !== 'string' || !assetId.test(id)) return undefined
  if (typeof base !== 'string' || !/^(?:\/|https?:\/\/)/i.test(base)) return undefined
  const address = `${base.replace(/\/$/, '')}/${encodeURIComponent(id)}`
  // In a page from a file, "//host" is a network share. Browsers treat "/\host" and "/<tab>/host" like "//host".
  return /^\/\s*[/\\]/.test(address) ? undefined : address
}
