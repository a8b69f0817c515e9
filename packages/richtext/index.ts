import './rich-text.css'

export { default as DOMPurify } from 'dompurify'
export { marked } from 'marked'
export { normalizeColor } from './colors'
export { hasRichTextContent } from './content'
export { richTextAssetUrl, safeLinkUrl, safeRichTextHref } from './links'
export { renderMarkdown } from './markdown'
export { RichTextContent } from './RichTextContent'
