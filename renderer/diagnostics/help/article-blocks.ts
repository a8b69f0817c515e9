type ArticleBlock = { items: string[] } | { text: string }

/** The mark of a list item. A point before a digit belongs to a number: "1.20 版" isn't a first item. */
const marker = /^(?:[-*]|\d+(?:、|\.(?!\d)))\s*/

/** Splits an article's plain text into paragraphs and lists. */
export function helpArticleBlocks(body: string): ArticleBlock[] {
  return body.split(/(?:\r?\n){2,}/).flatMap((block): ArticleBlock[] => {
    const lines = block
      .split('\n')
      .map((line) => line.trim())
      .filter(Boolean)
    if (lines.length === 0) return []
    if (lines.every((line) => marker.test(line)))
      return [{ items: lines.map((line) => line.replace(marker, '')) }]
    return [{ text: lines.join('\n') }]
  })
}
