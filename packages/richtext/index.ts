import './rich-text.css'

export { default as DOMPurify } from 'dompurify'
export { Marked } from 'marked'
export { hasRichTextContent } from './content'
export { safeLinkUrl, safeRichTextHref } from './links'
export { renderMarkdown } from './markdown'
export { drawnOrPlain, limitedNesting } from './nesting'
export { RichTextContent } from './RichTextContent'
