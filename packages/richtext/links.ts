const longestAddress = 2048

function isPlainText(text: string): boolean {
  // Browsers drop control characters from an address, so what is tested would not be what opens.
  const hasInvisible = Array.from(text).some((character) => character <= ' ' || character === '\x7f')
  return text.length > 0 && text.length <= longestAddress && !hasInvisible
}

function hasScheme(text: string, schemes: readonly string[]): boolean {
  if (!URL.canParse(text)) return false
  const { protocol, username, password } = new URL(text)
  return schemes.includes(protocol) && !username && !password
}

/** The address as it is when it leads to a web page, else nothing. */
export function safeLinkUrl(text: string): string | undefined {
  return isPlainText(text) && hasScheme(text, ['http:', 'https:']) ? text : undefined
}

/** The same for links of documents, which may also write a mail or point into the page. */
export function safeRichTextHref(value: unknown): string | undefined {
  if (typeof value !== 'string' || !isPlainText(value)) return undefined
  return value.startsWith('#') || hasScheme(value, ['http:', 'https:', 'mailto:']) ? value : undefined
}

const assetId = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i

/** Where a document's picture or attachment lies. */
export function richTextAssetUrl(base: unknown, id: unknown): string | undefined {
  if (typeof id !== 'string' || !assetId.test(id)) return undefined
  if (typeof base !== 'string' || !/^(?:\/|https?:\/\/)/i.test(base)) return undefined
  const address = `${base.replace(/\/$/, '')}/${encodeURIComponent(id)}`
  // In a page from a file, "//host" is a share of that machine. Browsers read "/\host" and "/<tab>/host" the same.
  return /^\/\s*[/\\]/.test(address) ? undefined : address
}
