type ArticleBlock = { items: string[] } | { text: string }

/** After a digit the point may belong to a number: "1.20 版" is no first item. */
const marker = /^(?:[-*]|\d+(?:、|\.(?!\d)))\s*/

/** The paragraphs and lists of an article's plain text. */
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
